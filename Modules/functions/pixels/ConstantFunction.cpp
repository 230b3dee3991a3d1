/*
 * Fills each band of a block with one number, on a grid taken from a raster or from a raster info.
 * openInput decides which of the two is used, and define derives pixel type, band count and frame
 * from it and the constants. Read needs no input pixels: it writes the numbers, marks the pixels
 * valid and then lets the frame mask the cells outside the grid.
 */
#include "Modules/functions/pixels/MapArea.h"
#include "Modules/functions/pixels/PixelFunction.h"
#include "Modules/functions/pixels/TypedArguments.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

class ConstantFunctionArguments final : public TypedArguments<ConstantFunctionArguments, IConstantFunctionArguments> {
public:
    static constexpr GUID classId = CLSID_ConstantFunctionArguments, functionId = CLSID_ConstantFunction;
    static constexpr ArgumentType types[] = {{L"Raster", ResolveAndUpdate_ValueTypeDataset},
                                             {L"RasterInfo", ResolveAndUpdate_ValueTypeRasterInfo},
                                             {L"Constant", ResolveAndUpdate_ValueTypeDoubleArray}};
    HRESULT put_Value(VARIANT value) override { return PutValue(L"Constant"_bstr, value); }
    // The first parameter is stored as the Raster argument. Null is refused before anything
    // changes, but if the value is then refused, the raster stays set.
    HRESULT PutRasterAndValue(IRaster* geometry, VARIANT value) override {
        if (!geometry) return E_INVALIDARG;
        RETURN_IF_FAILED(PutValue(L"Raster"_bstr, Variant(geometry)));
        return put_Value(value);
    }
};

class ConstantFunction final : public StoredByClass<ConstantFunction, PixelFunction> {
public:
    static constexpr GUID classId = CLSID_ConstantFunction;
    ConstantFunction() { m_keyPropertySource = 0; }  // the input only defines the grid
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override;

protected:
    HRESULT openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) override;
    HRESULT define(RasterFunctionArguments& values, IRasterInfo* info) override;

private:
    std::vector<double> constants;  // one per band
    MapArea frame;
};

// Tells whether a number survives the way to float and back: 0.5 does, 0.1 does not. NaN is
// unequal to itself and needs its own test.
bool fitsSinglePrecision(double value) { return double(float(value)) == value || std::isnan(value); }

HRESULT ConstantFunction::openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) {
    // With a RasterInfo alone there is nothing to open, and input stays null; define builds the
    // grid instead. With neither argument, the base class handles the missing raster.
    return values.has(L"Raster") || !values.has(L"RasterInfo") ? PixelFunction::openInput(values, input) : S_OK;
}

HRESULT ConstantFunction::define(RasterFunctionArguments& values, IRasterInfo* info) {
    if (!values.numbers(L"Constant", constants)) return invalid(L"Constant");
    // The bands share one type, so a single 0.1 among the constants makes each band double.
    const rstPixelType type = std::all_of(constants.begin(), constants.end(), fitsSinglePrecision) ? rstPixelF32 : rstPixelF64;
    if (!values.has(L"Raster")) {
        ComPtr<IRasterInfo> grid;
        values.GetValue(L"RasterInfo", &grid);
        if (FAILED(Define(grid.get(), nullptr, type))) return invalid(L"RasterInfo");
    }
    // Read takes no pixels from the input, so none is kept bound.
    RETURN_IF_FAILED(m_helper->BindInput(nullptr));
    Variant noData;
    ComPtr<IEnvelope> extent;
    int32_t columns = 0, rows = 0;
    GetNoDataValue(type, noData.Out());
    RETURN_IF_FAILED(info->put_PixelType(type));
    RETURN_IF_FAILED(info->put_BandCount(int32_t(constants.size())));
    RETURN_IF_FAILED(info->put_NoData(noData));
    // These describe the pixels of the input, not the constants.
    RETURN_IF_FAILED(RemoveColormapStatsHistograms(info));
    const auto storage = query<IRasterInfoStorage>(info);
    ComPtr<IMultidimensionalInfo> slices;
    int32_t count = 0;
    storage->get_MultidimensionalInfo(&slices);
    if (const auto cube = query<IMultidimensionalInfo3>(slices); cube && cube->get_RasterCount(&count) == S_OK && count == 0)
        storage->put_MultidimensionalInfo(nullptr);  // no slice matches, and none is read
    RETURN_IF_FAILED(info->get_Extent(&extent));
    RETURN_IF_FAILED(putMapExtent(info, extent.get()));
    info->get_Columns(&columns);
    info->get_Rows(&rows);
    return frame.putRaster(extent.get(), columns, rows);
}

HRESULT ConstantFunction::Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) {
    if (!m_arguments) return E_PENDING;
    for (size_t band = 0; band < constants.size(); ++band) {
        const PixelPlane plane = planeOf(block, int32_t(band));
        if (!plane) return E_INVALIDARG;
        const bool isNumber = visitElementType(plane.type, [&](auto element) {
            // Converted once per band to the type of the block, which may differ from the type
            // chosen in define.
            Convert(&constants[band], &element, rstPixelF64, plane.type, 1, 0, 1, 1);
            std::fill_n(plane.as<decltype(element)>(), plane.count() * size_t(plane.values), element);
        });
        if (!isNumber) return E_NOTIMPL;
        // The frame only clears bits, so they have to be set first.
        if (plane.mask) std::memset(plane.mask, 0xFF, plane.maskBytes());
    }
    return guarded([&] { return frame.clip(true, topLeft, grid, block); });
}

const RegisterClass<ConstantFunctionArguments> argumentsRegistration{CLSID_ConstantFunctionArguments, L"ConstantFunctionArguments"};
const RegisterClass<ConstantFunction> registration{CLSID_ConstantFunction, L"ConstantFunction"};

}

}
