// Small radar products, and blocks to test calibrators with.
#pragma once
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "pixelops/pixelTypes.h"
#include "sar/calibration/calibration.h"

inline namespace tessarin {

using namespace testing_support;

// The folder is declared first and so destroyed last, after the pointers to the dataset inside it
// have been released.
struct RadarProduct {
    TemporaryFolder folder;
    ComPtr<IRasterDataset> dataset;
    ComPtr<IRadarSupportData> supportData;

    // One band is created for each name in `bands`. A null `unit` leaves the Unit key unset, in
    // which case a calibrator keeps the unit it already has, amplitude at first.
    RadarProduct(const char* json, std::vector<const wchar_t*> bands = {L"VV"}, const wchar_t* unit = L"Amplitude",
                 rstPixelType type = rstPixelU16) {
        dataset = makeFile(folder / "product.tif", {.columns = 200, .rows = 20, .bands = int32_t(bands.size()), .type = type});
        for (size_t i = 0; i < bands.size(); ++i)
            check(need<IRasterKeyProperties>(dataset)->SetBandProperty(L"BandName"_bstr, int32_t(i), Variant(bands[i])));
        if (unit) SetKey(L"Unit", unit);
        check(need<IRadarDataset>(dataset)->CreateSupportData(&supportData));
        check(Data().Load(String816(json)));
    }
    RadarSupportData& Data() { return *static_cast<RadarSupportData*>(supportData.get()); }
    void SetKey(const wchar_t* name, const wchar_t* value) {
        check(need<IRasterKeyProperties>(dataset)->SetProperty(BString(name), Variant(value)));
    }
    void Remove(const wchar_t* name) { check(supportData->SetProperty(BString(name), Variant())); }
    ComPtr<IRaster> Raster() const { return fullRaster(dataset.get()); }
};

struct Block {
    double column = 0, row = 0;
    int32_t columns = 1, rows = 1;
    std::vector<double> values = {};  // for complex pixels: real, imaginary, real, …
    rstPixelType type = rstPixelU16, output = rstPixelF64;
    int mask = 0xFF;  // the mask byte for every eight pixels
};

// Writes from the start of the plane without a bounds check, so `values` must not hold more
// numbers than the plane has parts. With fewer, the remaining pixels keep their content.
inline void fillPlane(const PixelPlane& plane, const std::vector<double>& values) {
    visitElementType(ComplexPartType(plane.type), [&](auto zero) { std::copy(values.begin(), values.end(), plane.as<decltype(zero)>()); });
}

// The result code, and all pixels of the output, valid or not. Pixels that the calibrator does not write are 77.
struct Calibrated {
    HRESULT result = S_OK;
    std::vector<double> values = {};
    bool operator==(const Calibrated&) const = default;
    friend void PrintTo(const Calibrated& one, std::ostream* out) {
        *out << std::hex << uint32_t(one.result) << " " << testing::PrintToString(one.values);
    }
};

template <class Calibrator> Calibrated calibrate(Calibrator& calibrator, IRaster* raster, const Block& block, CalibrationType type) {
    const auto input = makeBlock(1, block.columns, block.rows, block.type), output = makeBlock(1, block.columns, block.rows, block.output);
    const PixelPlane from = planeOf(input.get(), 0), to = planeOf(output.get(), 0);
    fillPlane(from, block.values);
    // The highest bit of the byte belongs to the first of eight pixels, so 0x80 makes pixels 0, 8,
    // 16 and so on valid.
    std::fill_n(from.mask, from.maskBytes(), uint8_t(block.mask));
    fillPlane(to, std::vector<double>(to.count(), 77));
    Calibrated calibrated;
    calibrated.result = calibrator.Calibrate(makePnt(block.column, block.row).get(), raster, input.get(), output.get(), type);
    visitElementType(to.type, [&](auto zero) { calibrated.values.assign(to.as<decltype(zero)>(), to.as<decltype(zero)>() + to.count()); });
    // Also runs for failed calls. A call that returns before the mask is copied passes this check
    // only if the new output block already had the same mask as the input.
    EXPECT_TRUE(std::equal(from.mask, from.mask + from.maskBytes(), to.mask));
    return calibrated;
}

// Compares the result code exactly and the values with an absolute tolerance of 1e-12. Pointwise
// also requires equal lengths, so `values` must list the invalid pixels too, as 77.
MATCHER_P2(Gives, result, values, "") {
    const auto near = testing::Pointwise(testing::DoubleNear(1e-12), values);
    return arg.result == HRESULT(result) && testing::ExplainMatchResult(near, arg.values, result_listener);
}

}
