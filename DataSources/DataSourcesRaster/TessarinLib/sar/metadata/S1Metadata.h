// The metadata of a Sentinel-1 product.
#pragma once
#include "sar/metadata/S1GeneralAnnotation.h"
#include "sar/metadata/S1Measurements.h"
#include "sar/metadata/S1QualityInformation.h"

inline namespace tessarin {

namespace MetadataUtil {

class TESSARIN_API S1AdsHeader : public MetadataNode<FromText> {
    METADATA_NODE(S1AdsHeader, IRadarSupportData)
    S1AdsHeader(IRadarSupportData* properties, const wchar_t* productPath) : S1AdsHeader(properties) { Init(productPath); }
    // Finds the names of the product's image files: those in its .SAFE folder, without extension, or names composed from the header, one
    // per polarisation. E_FAIL if the folder has none, or if the data take ID is not a number.
    HRESULT Init(const wchar_t* productPath);

    METADATA(int, AbsoluteOrbitNumber, L"SAR_Product_AbsoluteOrbitNumber")
    METADATA(std::string, ImageNumber, L"SAR_Product_ImageNumber")
    METADATA(std::string, MissionDataTakeID, L"SAR_Product_MissionDataTakeId")
    METADATA(std::string, MissionID, L"SAR_Product_MissionId")
    METADATA(std::string, Mode, L"SAR_Product_Mode")
    METADATA(std::string, ProductType, L"SAR_Product_ProductType")
    METADATA(std::string, StartTime, L"SAR_Product_StartTime")
    METADATA(std::string, StopTime, L"SAR_Product_StopTime")
    METADATA(std::string, Swath, L"SAR_Product_Swath")
    METADATA(std::vector<std::string>, Polarizations, L"SAR_Product_Polarisations")
    METADATA_MEMBER(std::string, FileName, {})  // of the product, without extension
    METADATA_MEMBER(std::string, FileExtension, {})  // ".tiff"
    METADATA_MEMBER(std::vector<std::string>, Images, {})
};

class TESSARIN_API Sentinel1Metadata : public MetadataRoot<Sentinel1Metadata, FromText> {
    METADATA_ROOT(Sentinel1Metadata, "SENTINEL-1")
    Sentinel1Metadata(IRadarSupportData* properties, const std::string& datasetPath);
    std::string GetProductRootFolder() const { return {}; }  // not known here

    METADATA_MEMBER(Owned<const S1AdsHeader*>, AdsHeader, readPart<S1AdsHeader>())
    METADATA_MEMBER(Owned<const S1AntennaPatterns*>, AntennaPattern, readPart<S1AntennaPatterns>())
    METADATA_MEMBER(Owned<const S1CoordConversion*>, CoordinateConversion, readPart<S1CoordConversion>())
    METADATA_MEMBER(Owned<const S1DopplerCentroid*>, DopplerCentroid, readPart<S1DopplerCentroid>())
    METADATA_MEMBER(Owned<const S1GeneralAnnotation*>, GeneralAnnotation, readPart<S1GeneralAnnotation>())
    METADATA_MEMBER(Owned<const S1GeolocationGrid*>, GeolocationGrid, readPart<S1GeolocationGrid>())
    METADATA_MEMBER(Owned<const S1ImageAnnotation*>, ImageAnnotation, readPart<S1ImageAnnotation>())
    METADATA_MEMBER(Owned<const S1Manifest*>, Manifest, readPart<S1Manifest>())
    METADATA_MEMBER(Owned<const S1QualityInformation*>, QualityInformation, readPart<S1QualityInformation>())
    METADATA_MEMBER(Owned<const S1SwathMerging*>, SwathMerging, readPart<S1SwathMerging>())
    METADATA_MEMBER(Owned<const S1SwathTiming*>, SwathTiming, readPart<S1SwathTiming>())
};

}

}
