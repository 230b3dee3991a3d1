/*
 * Turns radar settings into text and property sets, unifies NoData values and encodes streams. The
 * functions share no state. The processing history takes its filter and kernel names from the two
 * functions for speckle names, so a change to those texts also changes what is stored in the
 * history.
 */
#include "sar/foundation/RadarUtil.h"
#include "objects/property/base64.h"

inline namespace tessarin {

namespace {

// The enum value is used directly as the index, so the names must stand in the order of the enum
// values. The array size is deduced from the list; with three names, index 2 gives the last one,
// while -1 and 3 give "None".
template<size_t count> String nameAt(const wchar_t* const (&names)[count], int32_t index) {
    return index >= 0 && size_t(index) < count ? names[index] : L"None";
}

}

String RadarUtil::CalibrationToString(norvRadarCalibration calibration) {
    return nameAt({L"Beta nought", L"Sigma nought", L"Gamma nought"}, calibration);
}

String RadarUtil::SpeckleFilterTypeToString(norvSpeckleFilterType type) {
    return nameAt({L"Lee", L"Enhanced Lee", L"Frost", L"Kuan", L"Gamma MAP", L"Refined Lee"}, type);
}

String RadarUtil::SpeckleKernelSizeToString(norvSpeckleFilterKernel size) {
    return nameAt({L"3x3", L"5x5", L"7x7", L"9x9", L"11x11"}, size);
}

HRESULT RadarUtil::GetDespeckleProcessingHistory(norvSpeckleFilterType type, norvSpeckleFilterKernel size, int32_t looks,
    double dampingFactor, double noiseVariance, double additiveNoiseMean, double multiplicativeNoiseMean,
    norvSpeckleNoiseModel noiseModel, IPropertySet** history) {
    RETURN_IF_FAILED(answer(nullptr, history));
    return guarded([&]() -> HRESULT {
        ComPtr<IPropertySet> set;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, set));
        HRESULT result = S_OK;
        // Keeps the first failure and skips the writes after it, so one check at the end is enough
        // and an incomplete set is not handed out.
        const auto write = [&](BSTR name, const Variant& value) {
            if (SUCCEEDED(result)) result = set->SetProperty(name, value);
        };
        const bool isLee = type == norvSpeckleLee;
        // The noise model counts only for the Lee filter; for other types all three flags are
        // false and the argument has no effect.
        const bool isMixed = isLee && noiseModel == norvSpeckleAdditiveAndMultiplicative;
        const bool isAdditive = isLee && noiseModel == norvSpeckleAdditive;
        const bool isMultiplicative = isLee && noiseModel == norvSpeckleMultiplicative;

        write(L"FilterType"_bstr, Variant(SpeckleFilterTypeToString(type)));
        write(L"FilterSize"_bstr, Variant(SpeckleKernelSizeToString(size)));
        if (isMultiplicative || type == norvSpeckleEnhancedLee || type == norvSpeckleKuan || type == norvSpeckleGammaMAP)
            write(L"NLooks"_bstr, Variant(looks));
        if (type == norvSpeckleEnhancedLee || type == norvSpeckleFrost) write(L"DampFactor"_bstr, Variant(dampingFactor));
        if (isLee)
            write(L"NoiseModel"_bstr,
                  Variant(isMixed ? L"AdditiveAndMultiplicativeNoise" : isAdditive ? L"AdditiveNoise" : L"MultiplicativeNoise"));
        // The variance describes additive noise, so a purely multiplicative model omits it. The
        // additive mean is written only for the mixed model.
        if (isMixed || isAdditive) write(L"NoiseVar"_bstr, Variant(noiseVariance));
        if (isMixed) write(L"AdditiveNoiseMean"_bstr, Variant(additiveNoiseMean));
        if (isMixed || isMultiplicative) write(L"MultiplicativeNoiseMean"_bstr, Variant(multiplicativeNoiseMean));
        return SUCCEEDED(result) ? answer(set, history) : result;
    });
}

HRESULT RadarUtil::SetRadarNoDataValue(IRasterInfo* info) {
    if (!info) return S_OK;
    Variant value;
    if (FAILED(info->get_NoData(value.Out())) || value.IsEmpty()) return S_OK;
    rstPixelType type = rstPixelUnknown;
    info->get_PixelType(&type);
    // The literal is a float or a double to match the width of the pixel's real components.
    if (type == rstPixelF32 || type == rstPixelC64) value = Variant(-9999.0f);
    if (type == rstPixelF64 || type == rstPixelC128) value = Variant(-9999.0);
    info->put_NoData(value);
    return S_OK;
}

HRESULT RadarUtil::EncodeStreamAsBase64(IStream* stream, String& text, size_t capacity) {
    if (!stream) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        std::string base64;
        base64.reserve(capacity);
        uint8_t buffer[3 * 1024];  // a multiple of 3: only the end is padded
        // The initial value only lets the loop start. A block that is not full marks the end of
        // the stream; after exactly 3072 bytes, a second pass reads nothing and ends the loop.
        for (uint32_t byteCount = sizeof buffer; byteCount == sizeof buffer;) {
            byteCount = 0;
            // A read may return fewer bytes than requested, so reading repeats until the buffer is
            // full or a read returns 0. Encoding each short read by itself would put padding in
            // the middle of the text: a read of 7 bytes would already end in "==".
            for (uint32_t bytesRead = 1; bytesRead > 0 && byteCount < sizeof buffer; byteCount += bytesRead)
                RETURN_IF_FAILED(HxStreamRead(stream, buffer + byteCount, uint32_t(sizeof buffer) - byteCount, &bytesRead));
            base64 += toBase64(buffer, byteCount);
        }
        // Reached only after the whole stream has been read, so a failed read leaves the caller's
        // text alone.
        text += String(base64.c_str());
        return S_OK;
    });
}

}
