// The pixels of a raster dataset inside a geodatabase, in the tiles of its table.
#pragma once
#include <memory>
#include <mutex>
#include <vector>
#include "Modules/raster/PixelStore.h"
#include "objects/table/TableLocks.h"
#include "storage/geodatabase/geodatabase.h"

inline namespace tessarin {

// Position and grid of a dataset in its stored raster, which others may enlarge meanwhile: pixels keep their map coordinates.
struct StoredGrid {
    double x = 0, y = 0;  // centre of the dataset's upper left pixel
    double cellWidth = 1, cellHeight = 1;
    int32_t width = 0, height = 0;
    int32_t pixelType = 0;  // of the storage engine
    bool operator==(const StoredGrid&) const = default;
};

struct WrittenPixels;

// Each read returns one consistent state of the raster, even while it is being written. Decoded tiles are cached until the geodatabase
// changes.
class TileStore final : public PixelStore {
public:
    // useLock: prevents the raster from being deleted. Once it is released, the store returns E_PENDING.
    TileStore(IWorkspace* workspace, const wchar_t* name, const StoredGrid& grid, const std::shared_ptr<tables::TableLock>& useLock);
    ~TileStore() override;
    const StoredGrid& Grid() const { return grid; }
    bool IsFor(const StoredGrid& other, const std::shared_ptr<tables::TableLock>& lock) const {
        return grid == other && useLock.lock() == lock;
    }

    HRESULT Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) override;
    // Writes the pixels, updates the pyramid levels and deletes the old statistics atomically.
    HRESULT Write(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) override;
    StorageBlock Block() const override;
    int32_t FindLevel(int32_t level) const override;
    LevelGrid FindGrid(int32_t columns, int32_t rows, int32_t level) const override;  // on the tile grid: may begin outside the dataset

    // For many small writes in one transaction: buffers what this thread writes until Store, or until there are more than 64 MB, and then
    // changes each tile once.
    class WriteBatch {
    public:
        explicit WriteBatch(TileStore& tiles);
        ~WriteBatch();  // what was not stored is lost
        WriteBatch(const WriteBatch&) = delete;
        HRESULT Store();
    private:
        friend class TileStore;
        void add(WrittenPixels&& piece);
        void store();
        TileStore& tiles;
        std::vector<WrittenPixels> pieces;
        size_t bytes = 0;
    };

    // ID of the only row in the table "fras_ras_N" of a raster.
    static constexpr int32_t rasterId = 1;
    static std::unique_ptr<PloxRasterAttr> OpenRaster(IWorkspace* workspace, const wchar_t* name);  // as it is stored now; throws

private:
    struct State;
    std::shared_ptr<State> load(PloxRasterAttr& raster, int64_t version) const;
    std::shared_ptr<State> stateOf(int64_t version) const;
    std::shared_ptr<State> newestState() const;  // null: it cannot be read
    std::shared_ptr<State> anyState() const;  // the last known state, otherwise the newest; null: it cannot be read
    void checkLock() const;
    void write(std::span<const WrittenPixels> pieces) const;

    const ComPtr<IWorkspace> workspace;
    const String name;
    const StoredGrid grid;
    const std::weak_ptr<tables::TableLock> useLock;
    mutable std::mutex mutex;
    mutable std::shared_ptr<State> cachedState;
};

}
