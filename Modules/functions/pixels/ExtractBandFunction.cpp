#include "Modules/functions/pixels/PixelFunction.h"

inline namespace tessarin {

namespace {

class ExtractBandFunction final : public StoredByClass<ExtractBandFunction, PixelFunction> {
public:
    static constexpr GUID classId = CLSID_ExtractBandFunction;
    ExtractBandFunction() {
        m_keyPropertySource = 1;  // the properties of a band move with it
        m_invalidKeyProperties.clear();
    }

protected:
    HRESULT openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) override;
};

// Properties that were put stay as they are when the bands change.
HRESULT pinPlace(IRaster* raster) {
    const auto props = query<IRasterProps>(raster);
    const auto placed = query<IRaster2>(raster);
    ComPtr<IGeodataXform> xform;
    ComPtr<IEnvelope> extent;
    int32_t columns = 0, rows = 0;
    if (!props || !placed) return E_NOINTERFACE;
    RETURN_IF_FAILED(props->get_Extent(&extent));
    RETURN_IF_FAILED(props->get_Width(&columns));
    RETURN_IF_FAILED(props->get_Height(&rows));
    RETURN_IF_FAILED(placed->get_GeodataXform(&xform));
    RETURN_IF_FAILED(placed->put_GeodataXform(xform.get()));
    RETURN_IF_FAILED(props->put_Extent(extent.get()));
    RETURN_IF_FAILED(props->put_Width(columns));
    return props->put_Height(rows);
}

// The raster is given the chosen bands in place of its own, so that no other is ever read.
HRESULT ExtractBandFunction::openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) {
    ComPtr<IRaster> source;
    std::vector<double> indexes;
    int32_t count = 0;
    RETURN_IF_FAILED(PixelFunction::openInput(values, source));
    if (!values.numbers(L"Bands", indexes)) return invalid(L"Bands");
    RETURN_IF_FAILED(CloneAs(source.get(), &input));
    RETURN_IF_FAILED(pinPlace(input.get()));
    const auto bands = query<IRasterBandCollection>(input);
    RETURN_IF_FAILED(bands->get_Count(&count));
    for (const double index : indexes) {
        ComPtr<IRasterBand> band;
        if (!(index >= 0 && index < count) || FAILED(bands->Item(int32_t(index), &band))) return invalid(L"Bands");
        RETURN_IF_FAILED(bands->AppendBand(band.get()));
    }
    for (; count > 0; --count) RETURN_IF_FAILED(bands->Remove(count - 1));
    return S_OK;
}

const RegisterClass<ExtractBandFunction> registration{CLSID_ExtractBandFunction, L"ExtractBandFunction"};

}

}
