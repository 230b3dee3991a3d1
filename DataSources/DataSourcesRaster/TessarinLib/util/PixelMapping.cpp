/*
 * Moves feature points between map and pixel space, reads the band values under a map position,
 * and estimates whether a raster holds data. Both conversions run through one helper that copies
 * the point, and differ only in the small function they pass to it. The value reader and the
 * emptiness test share one notion of a missing pixel and one way to count bands. The last function
 * hands out a dataset in image coordinates and reopens function datasets for that.
 */
#include "util/PixelMapping.h"

inline namespace tessarin {

namespace {

// The transformed point, with the attribute of the original one.
template <class Move> HRESULT convertPoint(IRaster* raster, IImageFeaturePoint* point, IImageFeaturePoint** result, Move&& move) {
    const auto raster2 = query<IRaster2>(raster);
    if (!raster2 || !point) return E_INVALIDARG;
    if (!result) return E_POINTER;
    ComPtr<IPoint> position;
    double x = 0, y = 0;
    RETURN_IF_FAILED(point->get_Point(&position));
    if (!position) return E_INVALIDARG;
    RETURN_IF_FAILED(position->QueryCoords(&x, &y));
    // move replaces x and y in place. A failure here returns before result is written, and the
    // caller's point is only read.
    RETURN_IF_FAILED(move(raster2.get(), x, y));
    const auto newPoint = makePoint(x, y);
    const auto feature = createObject<IImageFeaturePoint>(CLSID_ImageFeaturePoint);
    Variant attribute;
    if (!newPoint || !feature) return E_FAIL;
    RETURN_IF_FAILED(feature->putref_Point(newPoint.get()));
    RETURN_IF_FAILED(point->get_Attribute(&attribute));
    RETURN_IF_FAILED(feature->put_Attribute(attribute));
    return feature.copyTo(result);
}

int32_t bandCount(IRaster* raster) {
    // Stays 0 if the raster offers neither interface; GetPixelValues then appends nothing and
    // fails, and IsEmptyRaster finds no empty pixel.
    int32_t count = 0;
    if (const auto rasterImpl = query<IRasterImpl>(raster)) rasterImpl->get_BandCount(&count);
    else if (const auto bands = query<IRasterBandCollection>(raster)) bands->get_Count(&count);
    return count;
}

// The value of a missing pixel is empty.
bool hasValue(IRaster2* raster2, int32_t band, int32_t column, int32_t row, Variant& value) {
    // Only S_OK counts, so a read that ends with another success code such as S_FALSE is a missing
    // pixel, too.
    return raster2->GetPixelValue(band, column, row, value.Out()) == S_OK && !value.IsEmpty();
}

}

HRESULT MapToPixel(IRaster* raster, IImageFeaturePoint* point, IImageFeaturePoint** result) {
    return convertPoint(raster, point, result, [](IRaster2* raster2, double& x, double& y) -> HRESULT {
        int32_t column = 0, row = 0;
        RETURN_IF_FAILED(raster2->MapToPixel(x, y, &column, &row));
        x = column;
        y = row;
        return S_OK;
    });
}

HRESULT PixelToMap(IRaster* raster, IImageFeaturePoint* point, IImageFeaturePoint** result) {
    return convertPoint(raster, point, result, [](IRaster2* raster2, double& x, double& y) {
        return raster2->PixelToMap(saturated<int32_t>(x), saturated<int32_t>(y), &x, &y);
    });
}

HRESULT GetPixelValues(IRaster* raster, double x, double y, BaseArray<double>& values) {
    const auto raster2 = query<IRaster2>(raster);
    if (!raster2) return E_INVALIDARG;
    int32_t column = 0, row = 0;
    RETURN_IF_FAILED(raster2->MapToPixel(x, y, &column, &row));
    // One band with a value is enough for success. Bands without one still add an entry, so the
    // appended values keep the band order.
    HRESULT result = E_FAIL;
    for (int32_t band = 0, count = bandCount(raster); band < count; ++band) {
        Variant value, number;
        if (hasValue(raster2.get(), band, column, row, value)) result = S_OK;
        // An empty variant converts to 0 without an error; a value that cannot be converted
        // becomes 0 as well.
        values.Append(SUCCEEDED(VariantChangeTypeEx(&number, &value, 0, 0, VT_R8)) ? number.dblVal : 0);
    }
    return result;
}

// A raster without the needed interfaces counts as empty, and a pixel is empty as soon as one band
// lacks a value there.
bool IsEmptyRaster(IRaster* raster) {
    const auto raster2 = query<IRaster2>(raster);
    const auto grid = query<IRasterProps>(raster);
    if (!raster2 || !grid) return true;
    int32_t width = 0, height = 0;
    grid->get_Width(&width);
    grid->get_Height(&height);
    const int32_t bands = bandCount(raster);
    const auto isEmpty = [&](int32_t column, int32_t row) {
        for (int32_t band = 0; band < bands; ++band) {
            Variant value;
            if (!hasValue(raster2.get(), band, column, row, value)) return true;
        }
        return false;
    };
    // For 100 by 80 pixels the corners lie in columns 0 and 99 of rows 0 and 79, and the centre is
    // (50, 40). A rotated image can have empty corners and still hold data, so the centre must be
    // empty as well; it is read only if at least two corners are empty.
    const int emptyCorners = isEmpty(width - 1, height - 1) + isEmpty(0, height - 1) + isEmpty(width - 1, 0) + isEmpty(0, 0);
    return emptyCorners >= 2 && isEmpty(width / 2, height / 2);
}

HRESULT EnableImageCoordinateSystem(IRaster* raster, IRasterDataset** dataset) {
    if (!dataset) return E_POINTER;
    const auto raster2 = query<IRaster2>(raster);
    if (!raster2) return E_INVALIDARG;
    *dataset = nullptr;
    ComPtr<IRasterDataset> rasterDataset;
    raster2->get_RasterDataset(&rasterDataset);
    if (const auto functionDataset = query<IFunctionRasterDataset>(rasterDataset) ? query<IDataset>(rasterDataset) : nullptr) {
        ComPtr<IName> name;  // opened again, since the bands of the caller's dataset would be in image coordinates, too
        ComPtr<IUnknown> object;
        RETURN_IF_FAILED(functionDataset->get_FullName(&name));
        RETURN_IF_FAILED(name->Open(&object));
        rasterDataset = query<IRasterDataset>(object);
    }
    if (const auto helper = createObject<IImageCoordinateSystemHelper>(CLSID_ImageCoordinateSystemHelper)) {
        helper->putref_RasterDataset(rasterDataset.get());
        helper->put_Enabled(VARIANT_TRUE);
        helper->get_RasterDataset(dataset);
    }
    return S_OK;
}

}
