#pragma once
#include <map>
#include "sar/foundation/Band.h"

inline namespace tessarin {

// A band that an operator computes from another band: the tiles that it fills, and the raster that receives their pixels.
class TESSARIN_API SARProduct : public Band {
public:
    // Throws std::invalid_argument when the source can't have such a product, and std::runtime_error when there is no room for its pixels.
    SARProduct(Band* source, const SARSysCnst::NoData& noData, SARSysCnst::DataType type, const std::string& operatorName,
               const std::string& productName, const std::string& unit);

    // The product whose name stands within this one: "Gamma0_HH" is ProductGamma0.
    static SARSysCnst::SARProductCode GetSARProductCode(const std::string& name);
    static SARSysCnst::SARProductCode GetRequiredSARInputProductCode(SARSysCnst::SARProductCode code);
    static SARSysCnst::RadiometricCalibration GetCalibrationType(SARSysCnst::SARProductCode code);
    static bool IsCalibratedProduct(SARSysCnst::SARProductCode code) { return code == SARSysCnst::ProductBeta0; }
    // The product that the band's name tells or, when it tells none, its calibration and polarisation.
    static SARSysCnst::SARProductCode GetSARProductCode(const Band& band);

    virtual bool AddValidOutputSARProduct(SARSysCnst::SARProductCode code);  // false for one that is there already
    virtual bool IsValidOutputSARProduct(SARSysCnst::SARProductCode code) const { return cache.contains(code); }
    virtual bool IsSupportedDataType(SARSysCnst::DataType type) const;
    virtual bool IsValidUnit(const std::string& unit) const;

    bool GetImageTiles(SARSysCnst::RadiometricCalibration calibration, const std::vector<std::pair<uint64_t, uint64_t>>& positions,
                       std::vector<ImageTile*>& tiles) override;  // of the source
    // The tiles to fill at (sample, line) positions; null for positions beyond the image. They stay with the band, which makes each once.
    virtual bool GetSARProductImageTiles(SARSysCnst::SARProductCode code, const std::vector<std::pair<uint64_t, uint64_t>>& positions,
                                         std::vector<ImageTile*>& tiles, size_t* count = nullptr);
    void ClearImageTiles();  // forgets what was filled

    IRaster* GetSARProductOutputRaster() const { return ComPtr(outputRaster).detach(); }  // with a reference for the caller
    // A large raster lies in a scratch file. Without a name, the file goes with this process even when that is killed. The raster can be
    // read and written as before, but is lost when it is refreshed or gets a pyramid: both close the file. One that was closed already
    // keeps its name.
    void UnlinkScratchFile();
    SARSysCnst::SARProductCode GetRequiredInputProduct() const { return requiredInput; }
    void GetDefaultPreferredTileSize(size_t& columns, size_t& rows) const { columns = preferredColumns, rows = preferredRows; }
    void SetDefaultPreferredTileSize(size_t columns, size_t rows) { preferredColumns = columns, preferredRows = rows; }

private:
    void InitOutputRaster();

    Band* source;  // not owned
    String scratchFile;  // empty: in memory
    ComPtr<IRaster> outputRaster;
    SARSysCnst::SARProductCode requiredInput = SARSysCnst::ProductInvalid;
    size_t preferredColumns = 0, preferredRows = 0;
    std::map<SARSysCnst::SARProductCode, std::vector<std::unique_ptr<ImageTile>>> cache;  // row after row
};

}
