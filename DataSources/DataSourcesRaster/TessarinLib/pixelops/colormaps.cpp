/*
 * Reads band colormaps with their remapped colours, looks for valid pixels in a raster, and sets
 * up the coordinate domain of a spatial reference. The functions share no state and don't call
 * each other. Each queries its COM arguments for optional interfaces and takes a simpler path
 * where one is missing.
 */
#include "pixelops/colormaps.h"

inline namespace tessarin {

HRESULT GetColormap(IRasterBand* band, IRasterColormap** colormap) {
    RETURN_IF_FAILED(answer(nullptr, colormap));
    if (!band) return E_INVALIDARG;
    VARIANT_BOOL hasColormap = VARIANT_FALSE;
    // A failed query counts as having no colormap, so it isn't reported as an error.
    if (band->HasColormap(&hasColormap) < 0 || !hasColormap) return S_OK;
    ComPtr<IRasterColormap> found, remapped;
    RETURN_IF_FAILED(band->get_Colormap(&found));
    const auto remapping = query<IRasterColormapRemap>(found);
    Variant colors;
    // Without remapped colours the band's own colormap is returned; otherwise they go into a new
    // one, and the band's stays unchanged.
    if (!remapping || remapping->get_RemappedColors(colors.Out()) != S_OK) return found.copyTo(colormap);
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterColormap, remapped));
    RETURN_IF_FAILED(remapped->put_Colors(colors));
    return remapped.copyTo(colormap);
}

HRESULT GetRemappedColors(IRasterColormap* colormap, VARIANT* colors) {
    if (!colormap) return E_INVALIDARG;
    const auto remapping = query<IRasterColormapRemap>(colormap);
    return remapping ? remapping->get_RemappedColors(colors) : colormap->get_Colors(colors);
}

int32_t HasData(IRaster* raster) {
    const auto source = query<IRaster2>(raster);
    ComPtr<IRasterCursor> cursor;
    if (!source || source->CreateCursorEx(nullptr, &cursor) < 0 || !cursor) return 0;
    // The block is read before Next is called, since a new cursor already stands on its first
    // block.
    do {
        ComPtr<IPixelBlock> block;
        cursor->get_PixelBlock(&block);
        VARIANT_BOOL hasData = VARIANT_FALSE;
        if (const auto state = query<IPixelBlockState>(block); state && state->get_HasData(&hasData) == S_OK && hasData) return 1;
    } while (cursor->Next(0) == S_OK);
    return 0;
}

HRESULT InitializeSpatialDomain(ISpatialReference* reference, IEnvelope* envelope) {
    VARIANT_BOOL isEmpty = VARIANT_TRUE;
    if (!reference || !envelope || envelope->get_IsEmpty(&isEmpty) < 0 || isEmpty) return S_FALSE;
    double xmin = 0, ymin = 0, xmax = 0, ymax = 0;
    RETURN_IF_FAILED(envelope->QueryCoords(&xmin, &ymin, &xmax, &ymax));
    if (xmax > xmin && ymax > ymin) {
        ComPtr<IPlaceholderTest> test;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PlaceholderTest, test));
        if (test->Test(xmin, ymax, nullptr) == S_OK || test->Test(xmax - xmin, ymax - ymin, nullptr) == S_OK) return S_FALSE;
    }
    constexpr double minSize = 0.001;  // for points and lines
    const double width = std::max(xmax - xmin, minSize), height = std::max(ymax - ymin, minSize);
    // The tolerance scales with the extent: at a width of 360 it is 0.036, so -180.03 is still
    // accepted.
    if (const auto horizon = query<IGeographicHorizon>(reference); horizon && (xmin < -180 - 0.0001 * width || xmax > 180 + 0.0001 * width))
        horizon->FitLongitudeRange(xmin, ymin, xmax, ymax);

    const auto precision = query<IPrecisionSwitch>(reference);
    if (precision) precision->put_HighPrecision(VARIANT_TRUE);
    // The margin is twice the size on each side: x from 0 to 10 gives a domain from -20 to 30.
    if (!precision || query<IOwnPrecision>(reference))
        return reference->PutXYDomain(xmin - 2 * width, xmax + 2 * width, ymin - 2 * height, ymax + 2 * height);
    RETURN_IF_FAILED(reference->SetDefaultXYResolution());
    return reference->SetDefaultXYTolerance();
}

}
