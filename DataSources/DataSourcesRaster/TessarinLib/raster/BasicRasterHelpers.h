// Functions shared by the source files of the raster object.
#pragma once
#include "frame/ErrorChain.h"
#include "pixelops/noData.h"
#include "platform.h"
#include "raster/FilteredRaster.h"

inline namespace tessarin {

namespace rasterobject {

inline WKSEnvelope cornersOf(IEnvelope* envelope) {
    WKSEnvelope box;
    if (envelope) envelope->QueryCoords(&box.xmin, &box.ymin, &box.xmax, &box.ymax);
    return box;
}

// Returns the code, and adds an error message that describes what was wrong with the call.
inline HRESULT refuse(HRESULT code, const wchar_t* why) { return RasterUtil::ChainError(code, IRaster::iid, L"BasicRaster", why, nullptr); }
inline HRESULT refusePlanes(int32_t planes, int32_t bands) {
    return refuse(E_INVALIDARG, String().Format(L"The pixel block has %d planes, the raster %d bands.", planes, bands));
}

inline bool isIdentity(IGeodataXform* xform) { return bool(query<IIdentityXform>(xform)); }
inline bool isUnknown(ISpatialReference* reference) { return bool(query<IUnknownSpatialReference>(reference)); }

// The three names stand for the same format.
inline bool isConnectionFormat(const wchar_t* format) {
    return CompareText(format, L"QVR") == 0 || CompareText(format, L"VUR") == 0 || CompareText(format, L"QUR") == 0;
}

// Number of cells that cover a length. A remainder of less than a hundredth of a cell is ignored.
inline int32_t cellsAcross(double length, double cell) { return saturated<int32_t>(length / cell + 0.99); }

// Converts a position to a column or row, rounded towards zero. NaN (a position outside the map) becomes INT32_MIN, outside every raster.
inline int32_t pixelAt(double position) { return std::isnan(position) ? INT32_MIN : saturated<int32_t>(position); }

inline HRESULT makePnt(double x, double y, ComPtr<IPnt>& point) {
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, point));
    return point->PutCoords(x, y);
}

struct BlockShape {  // size and pixel type of a pixel block
    int32_t planes = 0, width = 0, height = 0;
    rstPixelType type = rstPixelUnknown;  // of plane 0
    bool operator==(const BlockShape&) const = default;
};

template <class Block> BlockShape shapeOf(Block* block) {  // IPixelBlock or IPixelBlock3
    BlockShape shape;
    if (!block) return shape;
    block->get_Planes(&shape.planes);
    block->get_Width(&shape.width);
    block->get_Height(&shape.height);
    if (shape.planes > 0) block->get_PixelType(0, &shape.type);
    return shape;
}

// Keeps the block if it has this shape, otherwise reinitialises it or creates a new one.
inline HRESULT reuseBlock(const BlockShape& shape, ComPtr<IPixelBlock>& block) {
    if (block && shapeOf(block.get()) == shape) return S_OK;
    if (auto init = query<IPixelBlockInit>(block)) {
        const HRESULT hr = init->Initialize(shape.planes, shape.width, shape.height, shape.type);
        if (FAILED(hr)) block.reset();
        return hr;
    }
    return makeBlock(shape.planes, shape.width, shape.height, shape.type, block);
}

inline ComPtr<IEnvelope> copyOf(IEnvelope* envelope) {  // null if the envelope is null or cannot be cloned
    ComPtr<IEnvelope> copy;
    CloneAs<IEnvelope>(envelope, &copy);
    return copy;
}

inline ComPtr<IRasterDataset> datasetOf(IRasterBand* band) {
    ComPtr<IRasterDataset> dataset;
    if (band) band->get_RasterDataset(&dataset);
    return dataset;
}

inline Variant noDataOf(IRasterBand* band) {
    Variant value;
    if (auto properties = query<IRasterProps>(band)) properties->get_NoDataValue(value.Out());
    if (!value.IsArray()) return value;
    Variant element;
    GetNoDataElement(value, 0, element);
    return element;
}

inline ComPtr<IGeodataXform> makeIdentityXform() {
    ComPtr<IGeodataXform> xform;
    HxCreateInstance(CLSID_IdentityXform, xform);
    return xform;
}

}

}
