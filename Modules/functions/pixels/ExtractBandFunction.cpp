/*
 * Selects bands of a raster by the numbers in its Bands argument. The work happens while the input
 * is opened: the raster with the chosen bands takes its place, and reading is left to the base
 * class.
 */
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

HRESULT ExtractBandFunction::openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) {
    ComPtr<IRaster> source;
    std::vector<double> indexes;
    RETURN_IF_FAILED(PixelFunction::openInput(values, source));
    // A missing list and one that chooseBands refuses are reported alike.
    return values.numbers(L"Bands", indexes) && SUCCEEDED(chooseBands(source.get(), indexes, input)) ? S_OK : invalid(L"Bands");
}

const RegisterClass<ExtractBandFunction> registration{CLSID_ExtractBandFunction, L"ExtractBandFunction"};

}

}
