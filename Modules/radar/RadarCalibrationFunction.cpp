/*
 * Applies radiometric calibration to a radar raster as a raster function, giving beta, sigma or
 * gamma nought, or passing the input through uncalibrated. When the input is opened, the mission
 * in the support data decides on a calibration callback, built on lookup tables or on a plain
 * factor. The raster is wrapped in a dataset that carries this callback, and a view of that
 * dataset becomes the input. Block reads go through a pool of helpers, so that several threads can
 * read at once. Opening must come first: it sets the type that the output definition depends on
 * and the pool that readers capture.
 */
#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>
#include <numbers>
#include "Modules/functions/pixels/PixelFunction.h"
#include "Modules/functions/sources/ConcurrentFunction.h"
#include "Modules/radar/CalibratedRasterDataset.h"
#include "raster/BasicRasterHelpers.h"
#include "sar/calibration/PixelRows.h"
#include "sar/calibration/calibration.h"
#include "sar/metadata/ICEYEMetadata.h"
#include "sar/supportdata/SupportData.h"

inline namespace tessarin {

namespace {

class RadarCalibrationFunctionArguments final
    : public StoredByClass<RadarCalibrationFunctionArguments, BasicFunctionArguments, IRadarCalibrationFunctionArguments> {
public:
    static constexpr GUID classId = CLSID_RadarCalibrationFunctionArguments;
    using BasicFunctionArguments::GetValue;

    HRESULT get_CalibrationType(norvRadarCalibration* type) override {
        if (!type) return E_POINTER;
        return guarded([&] {
            int32_t value = norvRadarBetaNought;
            GetValue(L"CalibrationType", &value, norvRadarBetaNought);
            *type = norvRadarCalibration(value);
        });
    }
    HRESULT put_CalibrationType(norvRadarCalibration type) override {
        // The range check relies on beta nought being the lowest enumerator and none the highest;
        // a new enumerator has to lie between them.
        if (type < norvRadarBetaNought || type > norvRadarNone) return E_INVALIDARG;
        return PutValue(L"CalibrationType"_bstr, Variant(int32_t(type)));
    }
    HRESULT get_Raster(IRaster** raster) override {
        RETURN_IF_FAILED(answer(nullptr, raster));
        return guarded([&] {
            ComPtr<IUnknown> value;
            GetValue(L"Raster", &value);
            // The stored value may be a dataset instead of a raster. A full raster is then created
            // from it; otherwise the value itself is asked for its raster interface.
            if (const auto dataset = query<IRasterDataset2>(value)) return dataset->CreateFullRaster(raster);
            return query<IRaster>(value).copyTo(raster);
        });
    }
    HRESULT put_Raster(IRaster* raster) override { return raster ? PutValue(L"Raster"_bstr, Variant(raster)) : E_INVALIDARG; }
};

// Gives an empty string when the property is missing, cannot be read or is not text, so callers
// need no error path. The test is for exactly S_OK: other success codes count as missing too.
String textOf(IRadarSupportData* data, const wchar_t* name) {
    Variant value;
    return data->GetProperty(BString(name), value.Out()) == S_OK && value.IsText() ? value.Text() : String();
}

// By lookup tables. Those of all bands are created here, so that afterwards any number of threads may read them.
template <class Calibrator> HRESULT calibrateByTables(IRaster* raster, int32_t type, CalibrateBlock& calibrate) {
    ComPtr<IRaster> image;
    int32_t count = 0;
    rstPixelType pixelType = rstPixelUnknown;
    const auto calibrator = std::make_shared<Calibrator>();
    RETURN_IF_FAILED(CreateImage(raster, 0, &image));
    calibrator->PutCalibrationType(CalibrateByTable);
    RETURN_IF_FAILED(calibrator->PutRaster(image));
    RETURN_IF_FAILED(calibrator->PutRadiometricCalibType(type));

    ComPtr<IPnt> corner;
    ComPtr<IPixelBlock> input, output;
    RETURN_IF_FAILED(query<IRasterProps>(image)->get_PixelType(&pixelType));
    RETURN_IF_FAILED(rasterobject::makePnt(0, 0, corner));
    // One pixel per band is enough to have the tables created. The input block takes the raster's
    // own pixel type, the output is 32-bit float.
    RETURN_IF_FAILED(makeBlock(1, 1, 1, pixelType, input));
    RETURN_IF_FAILED(makeBlock(1, 1, 1, rstPixelF32, output));
    RETURN_IF_FAILED(query<IRasterBandCollection>(raster)->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        RETURN_IF_FAILED(CreateImage(raster, i, &image));
        RETURN_IF_FAILED(calibrator->Calibrate(corner.get(), image.get(), input.get(), output.get()));
    }
    // The callback shares ownership of the calibrator, so the tables live as long as a copy of the
    // callback does.
    calibrate = [calibrator](IPnt* topLeft, IRaster* bandImage, IPixelBlock* from, IPixelBlock* to) {
        return calibrator->Calibrate(topLeft, bandImage, from, to);
    };
    return S_OK;
}

// The ratio of sigma nought to a quantity, for an incidence angle in degrees.
double sigmaShare(int32_t quantity, double angle) {
    const double radians = angle * std::numbers::pi / 180;
    return quantity == norvRadarBetaNought ? std::sin(radians) : quantity == norvRadarGammaNought ? std::cos(radians) : 1;
}

// By one factor, which gives the quantity `source`. The others follow from the incidence angles: one per column, or one for all.
HRESULT calibrateByFactor(double factor, int32_t source, int32_t target, const std::vector<double>& angles, CalibrateBlock& calibrate) {
    // Also catches a factor that was read from unusable metadata as zero or NaN.
    if (!std::isfinite(factor) || factor <= 0) return E_FAIL;
    std::vector<double> factors{factor};
    if (source != target) {
        // Angles matter only when the quantity has to change, so an image without them can still
        // be calibrated to its native quantity. The open range 0 to 90 keeps sine and cosine above
        // zero, as they are divisors below. E_NOTIMPL tells the caller that the requested type is
        // at fault, not the raster.
        if (angles.empty() || !std::ranges::all_of(angles, [](double angle) { return angle > 0 && angle < 90; })) return E_NOTIMPL;
        factors.clear();
        // Goes from source to sigma, then from sigma to target. From beta to sigma at 30 degrees
        // the factor is multiplied by 0.5 / 1; from sigma to gamma at 60 degrees by 1 / 0.5, which
        // doubles it.
        for (const double angle : angles) factors.push_back(factor * sigmaShare(source, angle) / sigmaShare(target, angle));
    }
    calibrate = [factors](IPnt* topLeft, IRaster*, IPixelBlock* input, IPixelBlock* output) {
        // Only plane 0 is calibrated, so blocks are expected to hold a single band.
        const PixelPlane from = planeOf(input, 0), to = planeOf(output, 0);
        PixelRows pixels;
        double left = 0, top = 0;
        topLeft->QueryCoords(&left, &top);
        copyMask(from, to);
        if (!pixels.Open(from.data, from.type, norvAmplitude, to)) return E_NOTIMPL;
        for (int32_t row = 0; row < pixels.rows; ++row)
            pixels.Process(row, [&](int32_t column, size_t count, double* powers) {
                // Factors are indexed by image column, while the callback's column counts from the
                // left edge of the block. With a block starting at 512, its column 3 uses
                // factors[515]. A single factor applies to the whole image.
                const double* const columnFactors = factors.size() > 1 ? &factors[size_t(left) + size_t(column)] : nullptr;
                for (size_t i = 0; i < count; ++i) powers[i] *= columnFactors ? columnFactors[i] : factors[0];
            });
        return S_OK;
    };
    return S_OK;
}

// The incidence angle of each column of an ICEYE image: a polynomial of the distance from the near edge, in metres. Empty when it is not
// known.
std::vector<double> incidenceAngles(IRaster* raster, IRadarSupportData* data) {
    const MetadataUtil::ICEYEMetadata product(data);
    const auto* polynomial = product.GetIncidenceAngleCoefficients();
    const auto &near = product.GetCoordFirstNear(), &far = product.GetCoordFirstFar();
    ComPtr<IRaster> image;
    int32_t columns = 0;
    // The empty result leads to E_NOTIMPL in calibrateByFactor if the quantity has to be
    // converted.
    if (!polynomial || FAILED(CreateImage(raster, 0, &image)) || FAILED(query<IRasterProps>(image)->get_Width(&columns))) return {};
    // If the near edge has the larger first coordinate, column 0 lies at far range. Without both
    // coordinates, column 0 is taken as the near edge.
    const bool beginsAtFarRange = !near.empty() && !far.empty() && near[0] > far[0];
    std::vector<double> angles;
    for (int32_t column = 0; column < columns; ++column) {
        // In a flipped image of 5 columns, column 0 is 4 spacings from the near edge and column 4
        // is at distance 0.
        const double distance = (beginsAtFarRange ? columns - 1 - column : column) * product.GetRangeSpacing();
        double angle = 0;
        // Term numbers start at 1, so term 1 is the constant. With the terms 20 and 0.001, a
        // distance of 1000 m gives 20 + 0.001 * 1000 = 21 degrees.
        for (const auto* term : polynomial->GetCoefficients()) angle += term->GetValue() * std::pow(distance, term->GetNumber() - 1);
        angles.push_back(angle);
    }
    return angles;
}

// Picks the method by the start of the mission name, ignoring case. E_NOTIMPL means that this
// calibration type cannot be had, while other failures are blamed on the raster; openCalibrated
// depends on this distinction.
HRESULT chooseCalibration(IRaster* raster, IRadarSupportData* data, int32_t type, CalibrateBlock& calibrate) {
    const String mission = textOf(data, L"SAR_Product_MissionId");
    const double factor = ToDouble(textOf(data, L"SAR_Product_CalibrationFactor"));
    if (mission.BeginsWithNoCase(L"S1")) return calibrateByTables<Sentinel1Calibrator>(raster, type, calibrate);
    if (mission.BeginsWithNoCase(L"RCM")) return calibrateByTables<RCMCalibrator>(raster, type, calibrate);
    if (mission.BeginsWithNoCase(L"ICEYE")) {
        // The product level decides which quantity the factor yields: beta nought for SLC, sigma
        // nought for the rest.
        const bool isComplex = textOf(data, L"SAR_Product_ProductLevel").CompareNoCase(L"SLC") == 0;
        return calibrateByFactor(factor, isComplex ? norvRadarBetaNought : norvRadarSigmaNought, type, incidenceAngles(raster, data),
                                 calibrate);
    }
    if (mission.BeginsWithNoCase(L"Capella")) {
        // The position in this list is used as the enumerator value below, so the order must stay
        // that of the enumeration.
        constexpr const wchar_t* names[] = {L"beta_nought", L"sigma_nought", L"gamma_nought"};
        const String quantity = textOf(data, L"SAR_Product_Calibration");
        const auto match = std::ranges::find_if(names, [&](const wchar_t* name) { return quantity.CompareNoCase(name) == 0; });
        if (match == std::end(names)) return E_NOTIMPL;
        // The factor is squared because it scales amplitudes, whereas calibrateByFactor multiplies
        // powers: 0.5 becomes 0.25. One incidence angle serves for the whole image.
        return calibrateByFactor(factor * factor, int32_t(match - names), type, {ToDouble(textOf(data, L"SAR_Product_IncidenceAngle"))},
                                 calibrate);
    }
    return E_FAIL;
}

// Bands of one raster, read by several threads: each read sets the grid on a raster of its own.
class SharedInput {
public:
    explicit SharedInput(ComPtr<IRaster> raster) : raster(std::move(raster)) {}

    HRESULT Read(IPnt* topLeft, IRaster* grid, std::span<const int32_t> bands, IPixelBlock* block) {
        const std::vector<int32_t> selection(bands.begin(), bands.end());
        ComPtr<IRasterFunctionHelper> helper;
        RETURN_IF_FAILED(take(selection, helper));
        // The read runs outside the lock, so threads do not wait for each other's pixels. The
        // helper has left the pool by now, so no other thread can be using it.
        const HRESULT result = helper->Read(topLeft, nullptr, grid, block);
        const std::lock_guard guard(lock);
        // The helper goes back even if the read failed. The pool therefore grows to the largest
        // number of simultaneous reads of a selection.
        idleHelpers[selection].push_back(std::move(helper));
        return result;
    }

private:
    // Hands out an idle helper for the selection or builds a new one. The lock is also held while
    // building, so the shared raster is used by one thread at a time there.
    HRESULT take(const std::vector<int32_t>& selection, ComPtr<IRasterFunctionHelper>& helper) {
        const std::lock_guard guard(lock);
        if (auto& helpers = idleHelpers[selection]; !helpers.empty()) {
            helper = std::move(helpers.back());
            helpers.pop_back(); return S_OK;
        }
        ComPtr<IRaster> bandRaster;
        RETURN_IF_FAILED(chooseBands(raster.get(), std::vector<double>(selection.begin(), selection.end()), bandRaster));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterFunctionHelper, helper));
        return helper->BindInput(bandRaster.get());
    }

    const ComPtr<IRaster> raster;
    std::mutex lock;
    // The order of bands is part of the key: {0, 1} and {1, 0} have separate helpers.
    std::map<std::vector<int32_t>, std::vector<ComPtr<IRasterFunctionHelper>>> idleHelpers;  // by the bands that they read
};

class RadarCalibrationFunction final : public StoredByClass<RadarCalibrationFunction, PixelFunction, IConcurrentFunction> {
public:
    static constexpr GUID classId = CLSID_RadarCalibrationFunction;

    Reader GetReader() override {
        // The reader holds its own reference to the pool, so it keeps working on the same input
        // even if the function is opened again. It must be requested after openInput, which
        // creates the pool.
        return [input = input](IPnt* topLeft, IRaster* grid, std::span<const int32_t> bands, IPixelBlock* block) {
            return input->Read(topLeft, grid, bands, block);
        };
    }

protected:
    HRESULT openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) override;
    HRESULT define(RasterFunctionArguments& values, IRasterInfo* info) override;

private:
    HRESULT openCalibrated(RasterFunctionArguments& values, ComPtr<IRaster>& raster);
    HRESULT keepXform(IRasterInfo* info);

    // Set by openCalibrated and read by define, which therefore has to run later.
    int32_t type = norvRadarBetaNought;
    std::shared_ptr<SharedInput> input;
};

HRESULT RadarCalibrationFunction::openInput(RasterFunctionArguments& values, ComPtr<IRaster>& raster) {
    RETURN_IF_FAILED(openCalibrated(values, raster));
    // The pool is built on the calibrated view, so concurrent readers get calibrated values as
    // well.
    input = std::make_shared<SharedInput>(raster);
    return S_OK;
}

HRESULT RadarCalibrationFunction::openCalibrated(RasterFunctionArguments& values, ComPtr<IRaster>& result) {
    ComPtr<IRaster> raster;
    ComPtr<IRadarSupportData> data;
    RETURN_IF_FAILED(PixelFunction::openInput(values, raster));
    type = values.choice(L"CalibrationType", norvRadarBetaNought);
    // Checked again here, since the value may have been stored without going through
    // put_CalibrationType.
    if (type < norvRadarBetaNought || type > norvRadarNone) return invalid(L"CalibrationType");
    // Support data is required even when no calibration is requested.
    if (FAILED(RadarUtil::FindSupportData(raster.get(), &data)) || !data) return ChainParamBindError(L"Raster", E_FAIL, nullptr);
    // Set before the early return, so that type none hands on the input raster unchanged.
    result = raster;
    if (type == norvRadarNone) return S_OK;
    CalibrateBlock calibrate;
    if (const HRESULT status = chooseCalibration(raster.get(), data.get(), type, calibrate); FAILED(status))
        return ChainParamBindError(status == E_NOTIMPL ? L"CalibrationType" : L"Raster", status, nullptr);
    const auto dataset = makeObject<CalibratedRasterDataset>();
    RETURN_IF_FAILED(dataset->Wrap(raster.get(), calibrate));
    return dataset->CreateView(raster.get(), &result);
}

// If the input is used without its transform, the output still describes it: operators in image space need it to georeference results.
HRESULT RadarCalibrationFunction::keepXform(IRasterInfo* info) {
    ComPtr<IUnknown> input;
    ComPtr<IRasterDataset> dataset;
    ComPtr<IGeodataXform> outputXform, datasetXform;
    RETURN_IF_FAILED(info->get_GeodataXform(&outputXform));
    // A transform other than the identity is already meaningful and is left alone.
    if (outputXform && !query<IIdentityXform>(outputXform)) return S_OK;
    RETURN_IF_FAILED(m_helper->get_InputRaster(&input));
    RETURN_IF_FAILED(query<IRaster2>(input)->get_RasterDataset(&dataset));
    if (const auto geoDataset2 = query<IGeoDataset2>(dataset)) RETURN_IF_FAILED(geoDataset2->get_GeodataXform(&datasetXform));
    // A dataset without a transform is no error; the output then stays as it was.
    return datasetXform ? info->put_GeodataXform(datasetXform.get()) : S_OK;
}

HRESULT RadarCalibrationFunction::define(RasterFunctionArguments&, IRasterInfo* info) {
    rstPixelType pixelType = rstPixelUnknown;
    RETURN_IF_FAILED(keepXform(info));
    // Calibrated output is marked as intensity. The mark is removed below for type none, where the
    // input may have carried it along.
    if (type != norvRadarNone) return DefineRasterKeyProperty(L"Unit"_bstr, Variant(L"Intensity"));
    if (m_keyProperties) m_keyProperties->RemoveProperty(L"Unit"_bstr);
    RETURN_IF_FAILED(info->get_PixelType(&pixelType));
    // A type that the conversion changes is complex, and is kept as it is. Other types become
    // 32-bit float, and the colormap, statistics and histograms that belonged to the former type
    // are dropped.
    if (ConvertComplexPixelType(pixelType) != pixelType) return S_OK;
    RETURN_IF_FAILED(info->put_PixelType(rstPixelF32));
    return RemoveColormapStatsHistograms(info);
}

// The identifiers repeat the classId of the classes, so both places must be changed together.
const RegisterClass<RadarCalibrationFunction> registration{CLSID_RadarCalibrationFunction, L"RadarCalibrationFunction"};
const RegisterClass<RadarCalibrationFunctionArguments> argumentsRegistration{CLSID_RadarCalibrationFunctionArguments,
                                                                             L"RadarCalibrationFunctionArguments"};

}

}
