/*
 * Holds the settings for storing a raster, such as pyramids, compression, tiles, cell size and
 * origin, and offers two small helpers beside them. The settings are stored without range checks,
 * so whoever uses them has to check them. The preparer accepts any definition as it is, and the
 * estimator works out how many square bundles cover a raster.
 */
#include "objects/geometry/geometry.h"
#include "objects/pixels/PixelPlane.h"
#include "objects/pixels/pixelBlock.h"
#include "objects/pixels/storageDef.h"
#include "objects/pixels/storageQuality.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

class RasterStorageDef final : public ValueObject<RasterStorageDef, IRasterStorageDef, IRasterStorageQuality> {
public:
    RasterStorageDef() = default;
    // The cell size and origin are objects and are cloned, so that moving the point of a copy does
    // not move that of the original.
    RasterStorageDef(const RasterStorageDef& other)
        : ValueObject(), state(other.state), cellSize(cloneOf(other.cellSize)), origin(cloneOf(other.origin)), options(other.options) {}
    RasterStorageDef& operator=(RasterStorageDef&&) = default;
    bool equals(const RasterStorageDef& other) const {
        return state == other.state && options == other.options && sameField(cellSize, other.cellSize) && sameField(origin, other.origin);
    }

    HRESULT get_PyramidLevel(int32_t* level) override { return answer(state.pyramidLevel, level); }
    HRESULT put_PyramidLevel(int32_t level) override { state.pyramidLevel = level; return S_OK; }
    HRESULT get_PyramidResamplingMethod(rstResamplingTypes* method) override { return answer(state.resampling, method); }
    HRESULT put_PyramidResamplingMethod(rstResamplingTypes method) override { state.resampling = method; return S_OK; }
    // Any level except 0 counts as building, also the default -1.
    HRESULT get_BuildPyramids(VARIANT_BOOL* build) override {
        return answer(state.pyramidLevel != 0, build);
    }
    // Level 0 stands for no pyramids, so there is no separate flag. Switching on keeps a level
    // that was chosen, such as 3, but switching off and on again gives -1, as the 3 is then lost.
    HRESULT put_BuildPyramids(VARIANT_BOOL build) override {
        if (!build) state.pyramidLevel = 0;
        else if (state.pyramidLevel == 0) state.pyramidLevel = -1;
        return S_OK;
    }
    HRESULT get_CompressionType(norvRasterCompressionType* type) override { return answer(state.compression, type); }
    HRESULT put_CompressionType(norvRasterCompressionType type) override { state.compression = type; return S_OK; }
    HRESULT get_CompressionQuality(int32_t* quality) override { return answer(state.quality, quality); }
    // The flag lets a reader tell a quality of 75 that was asked for from the default 75. No
    // setter clears it.
    HRESULT put_CompressionQuality(int32_t quality) override { state.quality = quality; state.qualityPut = true; return S_OK; }
    HRESULT get_IsQualityPut(VARIANT_BOOL* isSet) override { return answer(state.qualityPut, isSet); }
    HRESULT get_TileWidth(int32_t* columns) override { return answer(state.tileWidth, columns); }
    HRESULT put_TileWidth(int32_t columns) override { state.tileWidth = columns; return S_OK; }
    HRESULT get_TileHeight(int32_t* rows) override { return answer(state.tileHeight, rows); }
    HRESULT put_TileHeight(int32_t rows) override { state.tileHeight = rows; return S_OK; }
    HRESULT get_CellSize(IPnt** size) override { return cellSize.copyTo(size); }
    // Keeps a reference to the caller's object, not a clone: if the caller changes the point
    // later, this definition changes too. The same holds for put_Origin.
    HRESULT put_CellSize(IPnt* size) override { cellSize = size; return S_OK; }
    HRESULT get_Origin(IPoint** point) override { return origin.copyTo(point); }
    HRESULT put_Origin(IPoint* point) override { origin = point; return S_OK; }
    HRESULT get_Tiled(VARIANT_BOOL* tiled) override { return answer(state.tiled, tiled); }
    HRESULT put_Tiled(VARIANT_BOOL tiled) override { state.tiled = tiled != 0; return S_OK; }
    // The caller owns the returned string and frees it with SysFreeString.
    HRESULT get_CreationOptions(BSTR* text) override {
        if (!text) return E_POINTER;
        *text = SysAllocString(options);
        return *text ? S_OK : E_OUTOFMEMORY;
    }
    // A null BSTR means an empty string by convention and is stored as one.
    HRESULT put_CreationOptions(BSTR text) override { return guarded([&] { options = String(text ? text : L""); }); }

private:
    // Plain values belong in here: the copy constructor and equals then cover a new one without a
    // change, whereas a new member outside has to be added to both by hand. As qualityPut is
    // compared too, a definition with the default quality differs from one where the same number
    // was put.
    struct Numbers {
        int32_t pyramidLevel = -1;   // -1: as many as needed
        rstResamplingTypes resampling = rstResampleNearest;
        norvRasterCompressionType compression = norvCompressionNone;
        int32_t quality = 75, tileWidth = 128, tileHeight = 128;
        bool tiled = false, qualityPut = false;
        friend bool operator==(const Numbers&, const Numbers&) = default;
    } state;
    ComPtr<IPnt> cellSize;
    ComPtr<IPoint> origin;
    String options = L"";
};

class StorageDefPreparer final : public ComObject<StorageDefPreparer, IStorageDefPreparer> {
public:
    // Succeeds without looking at either argument.
    HRESULT Prepare(IRaster*, IRasterStorageDef*) override { return S_OK; }
};

class BundleEstimator final : public ComObject<BundleEstimator, IBundleEstimator> {
public:
    HRESULT get_DefaultDimension(int32_t* dimension) override { return answer(512, dimension); }
    HRESULT Estimate(rstPixelType type, int32_t values, int32_t columns, int32_t rows, int32_t dimension, int32_t* bundles) override {
        if (!bundles) return E_POINTER;
        // The pixel type and the number of values are only checked; they have no influence on the
        // result.
        if (bytesPerPixel(type) == 0 || values < 1 || columns < 1 || rows < 1 || dimension < 1) return E_INVALIDARG;
        // A bundle has 8 times `dimension` pixels on a side, and partly filled ones count in full.
        // With 512 the side is 4096, so 10000 columns and 4097 rows need 3 times 2, that is 6
        // bundles. The 64-bit arithmetic keeps the sums and the product from overflowing before
        // the result is limited to the range of int32_t.
        const int64_t side = int64_t(dimension) * 8, count = ((columns + side - 1) / side) * ((rows + side - 1) / side);
        *bundles = int32_t(std::min<int64_t>(count, INT32_MAX));
        return S_OK;
    }
};

const RegisterClass<RasterStorageDef> storageDef{CLSID_RasterStorageDef, L"RasterStorageDef"};
const RegisterClass<StorageDefPreparer> preparer{CLSID_StorageDefPreparer, L"StorageDefPreparer"};
const RegisterClass<BundleEstimator> estimator{CLSID_BundleEstimator, L"BundleEstimator"};

}

}
