#pragma once
#include <algorithm>
#include <atomic>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <vector>
#include <gdal_priv.h>
#include "Modules/raster/FileAxes.h"
#include "Modules/raster/gdal/GdalFile.h"
#include "Modules/raster/gdal/Georeferencing.h"
#include "Modules/raster/PixelStore.h"

inline namespace tessarin {

// Multidimensional data in a file: variables on one grid, each with a slice for every combination of its other dimensions. Read only.
class SliceStore final : public PixelStore {
public:
    struct Dimension {
        BString name;
        std::vector<double> values, storedValues;  // storedValues: the same positions in the file's own unit
        bool isTime = false;
        size_t index = 0;  // among those of the array
        bool isRising = false;
    };
    struct Variable {
        std::string path;  // within the file
        BString name;
        std::vector<std::string> positions;  // paths of the arrays with the positions, one per dimension; empty: there is none
        std::vector<Dimension> dimensions;  // without rows and columns
        size_t x = 0, y = 0;
        bool isEven = false;  // rows and columns are evenly spaced; otherwise the file may contain other georeferencing
        bool isBottomUp = false;  // the first row is the lowest
        Variant noData;
        std::vector<double> otherNoData;
        double validMinimum = 0, validMaximum = 0;  // the range of valid data
        int32_t firstSlice = 0, slices = 1;
        ComPtr<IPropertySet> properties;

        const Dimension* FindDimension(const BString& dimension) const {  // null: there is none
            const auto found = std::ranges::find(dimensions, dimension, &Dimension::name);
            return found == dimensions.end() ? nullptr : &*found;
        }
    };

    // For reading the same windows in one slice after the other: while this object exists, the following slices are cached. Many files
    // store a hundred slices or more in each storage block.
    class ReadAhead {
    public:
        explicit ReadAhead(const std::shared_ptr<SliceStore>& store) : store(store) { ++store->readAheads; }
        ~ReadAhead();
        ReadAhead(const ReadAhead&) = delete;
        ReadAhead& operator=(const ReadAhead&) = delete;
    private:
        const std::shared_ptr<SliceStore> store;
    };
    // bytes of all cached windows, and of a single one
    static constexpr size_t maxCachedBytes = 64 << 20, maxWindowBytes = maxCachedBytes / 2;

    // S_FALSE: GDAL reads the file as an image instead. part: the name of an image in the file (in: the first one; out: the one to open),
    // or empty for the file itself.
    static HRESULT Open(const std::shared_ptr<GdalFile>& file, std::string& part, std::shared_ptr<SliceStore>& store);

    HRESULT Read(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) override;
    HRESULT Write(const PixelWindow& window, std::span<const BandPlane> bands, int32_t x, int32_t y) override;
    int32_t FindLevel(int32_t level) const override;

    int32_t FindSlice(IMultidimensionalDefinition* definition) const;  // the first one selected; -1: none
    const Variable* FindVariable(const BString& name) const;  // null: there is none
    size_t SlicesTogether(const Variable& variable) const;  // after so many slices, the storage blocks of the first are no longer needed
    GdalHandles::ArrayReader Visit() const { return file->Visit(); }
    String Name() const { return file->Name(); }
    HRESULT MakeInfo(ComPtr<IMultidimensionalInfo>& info) const;
    // Adapts georeferencing from the side-car if its native extent is not that of `fileGeoref`, as when it was set while GDAL read the file
    // as an image. An identity gets the extent of `fileGeoref`. Another transform is kept if isImage, and the rows are then read in GDAL's
    // order; otherwise the transform of `fileGeoref` replaces it. The spatial reference is always kept.
    void AdaptGeoreferencing(Georeferencing& georeferencing);

    int32_t columns = 0, rows = 0, blockColumns = 0, blockRows = 0;
    rstPixelType type = rstPixelUnknown;
    Variant noData;  // empty unless all variables have the same
    Georeferencing fileGeoref;
    FileAxes::Centres centres;
    // The file contains a single map that GDAL reads as an image, maybe in another position or upside down, but with all of its metadata.
    bool isImage = false;

private:
    struct Box {  // a window of several slices
        std::string path;
        rstPixelType type = rstPixelUnknown;
        std::vector<GUInt64> start;
        std::vector<size_t> count;
        std::vector<GPtrDiff_t> stride;
        std::vector<uint8_t> pixels;
    };

    void collect(const GDALGroup& group, std::vector<std::shared_ptr<GDALMDArray>>& arrays) const;
    HRESULT readGrid(const GDALMDArray& mainArray, FileAxes& axes, Variable& mainVariable);  // for all variables
    HRESULT locate(const GDALMDArray& array, FileAxes& axes, Variable& variable, Georeferencing& georeferencing,
                   FileAxes::Centres& arrayCentres) const;  // S_FALSE: the array has another size
    bool isOnGrid(const WKSEnvelope& native) const;
    bool isFlippedByGdal() const { return format == "netCDF"; }  // GDAL takes the first row for the lowest if it finds no georeferencing
    HRESULT add(const std::shared_ptr<GDALMDArray>& array, FileAxes& axes);
    HRESULT readPlane(GDALMDArray& array, const Variable& variable, const PixelWindow& window, const PixelPlane& plane, int32_t x,
                      int32_t y);
    std::shared_ptr<const Box> findBox(GDALMDArray& array, const Variable& variable, const std::vector<GUInt64>& start,
                                       const std::vector<size_t>& count, rstPixelType type);

    std::shared_ptr<GdalFile> file;
    std::string format;
    std::vector<Variable> variables;
    std::atomic<int32_t> readAheads = 0;
    std::mutex boxesMutex;
    std::list<std::shared_ptr<const Box>> boxes;  // the latest first
};

}
