#pragma once
#include <map>
#include "sar/foundation/Band.h"

inline namespace tessarin {

// A band that an operator computes from another band: the tiles that it fills, and the raster that receives their pixels.
class TESSARIN_API SARProduct : public Band {
public:
    // Throws std::invalid_argument if `source` is unsuitable for the product, std::runtime_error if the output raster cannot be created.
    SARProduct(Band* source, const SARSysCnst::NoData& noData, SARSysCnst::DataType type, const std::string& operatorName,
               const std::string& productName, const std::string& unit);

    // The product whose name is contained in `name`: "Gamma0_HH" gives ProductGamma0.
    static SARSysCnst::SARProductCode GetSARProductCode(const std::string& name);
    static SARSysCnst::SARProductCode GetRequiredSARInputProductCode(SARSysCnst::SARProductCode code);
    static SARSysCnst::RadiometricCalibration GetCalibrationType(SARSysCnst::SARProductCode code);
    static bool IsCalibratedProduct(SARSysCnst::SARProductCode code) { return code == SARSysCnst::ProductBeta0; }
    // The product identified by the band's name, otherwise by its calibration and polarisation.
    static SARSysCnst::SARProductCode GetSARProductCode(const Band& band);

    virtual bool AddValidOutputSARProduct(SARSysCnst::SARProductCode code);  // false if the product was added before
    virtual bool IsValidOutputSARProduct(SARSysCnst::SARProductCode code) const { return cache.contains(code); }
    virtual bool IsSupportedDataType(SARSysCnst::DataType type) const;
    virtual bool IsValidUnit(const std::string& unit) const;

    bool GetImageTiles(SARSysCnst::RadiometricCalibration calibration, const std::vector<std::pair<uint64_t, uint64_t>>& positions,
                       std::vector<ImageTile*>& imageTiles) override;  // tiles of the source
    // The tiles to fill at (sample, line) positions; null for positions outside the image. The band owns them, and creates each only once.
    virtual bool GetSARProductImageTiles(SARSysCnst::SARProductCode code, const std::vector<std::pair<uint64_t, uint64_t>>& positions,
                                         std::vector<ImageTile*>& imageTiles, size_t* count = nullptr);
    void ClearImageTiles();  // discards the filled tiles

    IRaster* GetSARProductOutputRaster() const { return ComPtr(outputRaster).detach(); }  // the caller releases it
    // Unlinks the scratch file in which a large output raster is stored, so that it is deleted even if the process is killed. The raster
    // can still be read and written, but refreshing it or building a pyramid closes the file, and the pixels are lost. A file that is
    // already closed is not unlinked.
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
    std::map<SARSysCnst::SARProductCode, std::vector<std::unique_ptr<ImageTile>>> cache;  // row-major
};

}
