// Enhanced spectral diversity (ESD): measures the shift between two complex Sentinel-1 images to a thousandth of a line, from the overlaps
// of their bursts.
#pragma once
#include "sar/foundation/ImageTile.h"
#include "sar/foundation/ImageTileStack.h"
#include "sar/foundation/SAROperator.h"
#include "sar/spectraldiversity/SpectralDiversitySettings.h"
#include "sar/supportdata/CplxData.h"

inline namespace tessarin {

class BurstPixels;
class SARProduct;

// Works on two images, in one or more sub-swaths and polarisations. After Execute, call MeasureShifts to compare the images; otherwise, the
// first call of ComputeTileStack does it. The getters below then return the shifts: the line and sample of a ground point in the secondary
// image minus those in the reference image.
class TESSARIN_API SpectralDiversityOperator : public SAROperator, public SpectralDiversityNames {
public:
    // The images of one sub-swath. Their complex rasters are in inputRastersByName of the application parameters, named by polarisation and
    // role: "VV_reference" and "VV_secondary".
    class TESSARIN_API Parameters : public RSD::Parameters {
    public:
        Parameters() : RSD::Parameters(SARSysCnst::SAR_OPERATOR_ESD) {}
        ~Parameters() override;

        std::map<std::string, std::map<std::string, ISARSupportData*>> supportDataByRole;  // by polarisation, then role; owned
    };
    using ParameterSets = std::map<std::string, const RSD::Parameters*>;  // by sub-swath, such as "IW1"

    struct TESSARIN_API AzRnShiftData {
        double azimuthShift = NAN, rangeShift = NAN, correlation = NAN;
        int64_t first = -1, second = -1;  // image numbers, as in GetLinks

        bool IsValidAzimuthShift() const { return !std::isnan(azimuthShift) && IsValidRangeShift() && first >= 0 && second >= 0; }
        bool IsValidRangeShift() const { return !std::isnan(rangeShift) && !std::isnan(correlation); }
    };
    struct AzimuthRangeOffsets {
        double azimuth = NAN, range = NAN;
        bool IsValid() const { return !std::isnan(azimuth) && !std::isnan(range); }
    };
    struct TESSARIN_API WeightFunction {
        WeightFunction() = delete;
        // 0 up to the threshold. NaN, with *ok false, for a coherence outside 0..1 or a threshold that is not above 0.
        static double GetWeight(CplxRSD::WeightFunction kind, double coherence, double threshold, bool* ok);
    };

    // Null if the images do not belong together, or something is missing. The parameters are not changed, except that the operator takes
    // ownership of each auxiliaryObject.
    static SpectralDiversityOperator* NewSpectralDiversityOperator(const ParameterSets& parameters);
    static bool DeleteSpectralDiversityOperator(SpectralDiversityOperator** instance);  // sets the pointer to null
    static bool SetESDGenericParameters(Parameters& parameters);

    using SAROperator::Execute;
    bool Execute() override;  // succeeds only once
    bool MeasureShifts();  // keeps shifts supplied in the settings. False if the images do not show the same area.
    virtual bool ComputeTileStack(const ImageTile::Rectangle& area, const std::vector<ImageTile*>& tiles);
    double GetOverallAzimuthShift() const { return settings.azimuthShift; }
    double GetOverallRangeShift() const { return settings.rangeShift; }
    const std::map<std::string, AzimuthRangeOffsets>& GetOffsets() const { return offsets; }  // of each pair, such as "VV_IW1"
    // Pairs of images between which shifts may be measured. Images are numbered by polarisation and sub-swath, each reference before its
    // secondary.
    const std::vector<std::pair<int64_t, int64_t>>& GetLinks() const { return links; }

    // By polarisation, sub-swath and role; the default role is "reference".
    CplxRSD* GetCplxRSD(const char* polarization, const char* swath, const char* role) const override;
    RSD* GetRSD(const char* polarization, const char* swath, const char* role) const override;
    uint64_t GetNumberOfBursts(const std::string& role, const std::string& polarization, const std::string& swath) const;
    void GetTileDimension(uint64_t& height, uint64_t& width) const { height = tileHeight, width = tileWidth; }
    bool SetTileDimension(uint64_t height, uint64_t width);  // both at least 5; by default, tiles are as high as bursts
    const std::vector<std::pair<size_t, size_t>>& GetTileOrigins() const { return tileOrigins; }  // sample and line

    static bool ComputeNumOfTiles(uint64_t lines, uint64_t samples, uint64_t tileHeight, uint64_t tileWidth, uint64_t& rows,
                                  uint64_t& columns);
    static bool GetNumTileSegments(int64_t position, int64_t origin, int64_t size, int64_t& segment);
    static bool ComputeShiftPhaseArray(double shift, double* factors, uint64_t count, uint64_t length);
    static bool MultiplySpectrumByShiftFactor(double* spectrum, const double* factors, uint64_t reals);

protected:
    static constexpr uint64_t c_defaultTileSizeHeight = 1502, c_defaultTileSizeWidth = 512;
    using Images = std::vector<const CplxData*>;

    SpectralDiversityOperator();
    ~SpectralDiversityOperator() override;

    virtual bool Init(const ParameterSets& parameters);
    virtual bool Init(const RSD::Parameters& parameters, const std::string& swath);
    virtual bool MetadataInit(const Parameters& parameters, const std::string& swath);
    virtual bool SetOperatorProcessParameters(const RSD::AppParameters& parameters);  // succeeds only once

    virtual bool ConstructSourceMetadata();
    virtual bool ConstructTargetMetadata();
    virtual bool CreateTargetProduct();
    virtual bool SetTargetImages();

    virtual bool ConstructIntegrationNetworkArcs();
    virtual bool EstimateRangeOffset();
    virtual bool EstimateAzimuthOffset();
    std::unique_ptr<AzRnShiftData> CrossCorrelateDataPair(const CplxData& reference, const CplxData& secondary) const;

private:
    struct DeleteStack {
        void operator()(ImageTileStackOperator* stack) const { ImageTileStackOperator::DeleteImageTileStackOperator(&stack); }
    };

    bool addImage(const std::string& swath, const std::string& polarization, const std::string& role);
    bool addTarget(const std::string& name, const CplxData& image);
    Images GetComplexImagesVector() const;
    std::map<const CplxData*, int64_t> MapIndicesOfSortedImages(const Images& images) const;  // their ranks in time
    bool measureLinks();
    const BurstPixels* pixelsOf(const CplxData& image) const;

    SpectralDiversitySettings settings;
    bool settingsRead = false, initialized = false, tileSizeSet = false;
    bool azimuthShiftKnown = false, rangeShiftKnown = false;
    uint64_t tileHeight = c_defaultTileSizeHeight, tileWidth = c_defaultTileSizeWidth, tileRows = 0, tileColumns = 0;
    std::vector<std::pair<size_t, size_t>> tileOrigins;
    std::string date;

    // Declared in this order because later members refer to earlier ones.
    std::map<std::string, std::map<std::string, std::map<std::string, std::unique_ptr<CplxRSD>>>> complexData;  // swath, polarisation, role
    std::map<std::string, ComPtr<IRaster>> rasters;  // by swath, polarisation and role
    std::map<std::string, std::unique_ptr<CplxData>> referenceImages, secondaryImages;
    std::map<std::string, Images> pairs;  // the reference image and the secondary one
    std::map<std::string, std::unique_ptr<CplxProductContainer>> containers;
    std::map<std::string, std::map<std::string, std::unique_ptr<SARProduct>>> targets;  // by swath and band
    std::map<std::string, std::map<const SARProduct*, std::unique_ptr<ImageTileStackOperator, DeleteStack>>> tileStacks;
    mutable std::map<const CplxData*, std::unique_ptr<BurstPixels>> pixels;

    std::vector<std::pair<int64_t, int64_t>> links;  // of the images of all pairs, in their order
    std::vector<AzRnShiftData> measuredLinks;
    std::map<std::string, AzimuthRangeOffsets> offsets;
};

}
