// The metadata of a Capella product.
#pragma once
#include "sar/metadata/CapellaRecords.h"

inline namespace tessarin {

namespace MetadataUtil {

// Holds the image part of a collect. Its fields come from the flat "SAR_Product_" properties of
// IRadarSupportData, so nothing groups them but this class. Several getters differ from their
// keys: GetScaleFactor answers from "SAR_Product_CalibrationFactor", and the resolutions use the
// short forms "AzResolution" and "RgResolution". To find where a value comes from, follow the key,
// not the getter.
class TESSARIN_API CapellaImage : public MetadataNode<Typed> {
    using TerrainModelMap = std::map<std::string, const CapellaTerrainModel*>;  // by type

    // Calibration and Radiometry are easy to mix up: Radiometry reads "SAR_Product_Calibration",
    // while Calibration reads "SAR_Product_CalibrationCollect". MultilookingAlgorithm is the one
    // field here marked Optional. TerrainModels has no plain key read, as its list is turned into
    // a map by each model's GetType; a std::map holds one entry per key, so two models of the same
    // type can't both be in it.
    METADATA_NODE(CapellaImage, IRadarSupportData)
    METADATA(bool, AzimuthBeamPatternCorrected, L"SAR_Product_AzimuthBeamPatternCorrected")
    METADATA(bool, ElevationBeamPatternCorrected, L"SAR_Product_ElevationBeamPatternCorrected")
    METADATA(double, AzimuthLooks, L"SAR_Product_AzimuthLooks")
    METADATA(double, AzimuthResolution, L"SAR_Product_AzResolution")
    METADATA(double, Enl, L"SAR_Product_ENL")
    METADATA(double, GroundRangeResolution, L"SAR_Product_GroundRangeResolutionImage")
    METADATA(double, NeszPeak, L"SAR_Product_NeszPeak")
    METADATA(double, PixelSpacingColumn, L"SAR_Product_PixelSpacingColumn")
    METADATA(double, PixelSpacingRow, L"SAR_Product_PixelSpacingRow")
    METADATA(double, ProcessedAzimuthBandwidth, L"SAR_Product_ProcessedAzimuthBandwidth")
    METADATA(double, ProcessedRangeBandwidth, L"SAR_Product_ProcessedRangeBandwidth")
    METADATA(double, RangeLooks, L"SAR_Product_RangeLooks")
    METADATA(double, RangeResolution, L"SAR_Product_RgResolution")
    METADATA(double, ScaleFactor, L"SAR_Product_CalibrationFactor")
    METADATA(int, NumberOfCols, L"SAR_Product_Cols")
    METADATA(int, NumberOfRows, L"SAR_Product_Rows")
    METADATA(std::string, Algorithm, L"SAR_Product_Algorithm")
    METADATA(std::string, Calibration, L"SAR_Product_CalibrationCollect")
    METADATA(std::string, CalibrationID, L"SAR_Product_CalibrationId")
    METADATA(std::string, DataType, L"SAR_Product_DataType")
    METADATA(std::string, MultilookingAlgorithm, L"SAR_Product_MultilookingAlgorithm", Optional)
    METADATA(std::string, Radiometry, L"SAR_Product_Calibration")
    METADATA(Owned<const CapellaWindow*>, AzimuthWindow, L"SAR_Product_AzimuthWindow")
    METADATA(Owned<const CapellaWindow*>, RangeWindow, L"SAR_Product_RangeWindow")
    METADATA(Owned<const CapellaPolynomial*>, FrequencyDopplerCentroidPolynomial, L"SAR_Product_FreqDopplerCentroidPolynomial")
    METADATA(Owned<const CapellaPolynomial*>, NeszPolynomial, L"SAR_Product_NeszPolynomial")
    METADATA(Owned<const CapellaCenterPixel*>, CenterPixel, L"SAR_Product_CenterPixel")
    METADATA(Owned<const CapellaQuantization*>, Quantization, L"SAR_Product_Quantization")
    METADATA_MEMBER(Owned<TerrainModelMap>, TerrainModels,
                    readByName<CapellaTerrainModel>(L"SAR_Product_TerrainModels", &CapellaTerrainModel::GetType))
    METADATA(Owned<const CapellaImageGeometry*>, ImageGeometry, L"SAR_Product_ImageGeometry")
};

// Holds the radar part of a collect. The order of the last two fields matters: the key of Prf is
// chosen by looking in the status for "SAR_Product_TimeVaryingParams", which is there only after
// the TimeVaryingParameters field has been read and has left a record. With Prf declared first,
// the status would not have that entry yet and the key would be chosen wrongly.
class TESSARIN_API CapellaRadar : public MetadataNode<Typed> {
    // Two names recur elsewhere with other keys. CenterFrequency reads the "...Collect" property
    // here and the "...Properties" one in CapellaProperties. Pointing is a single text from
    // "SAR_Product_PointingRadar", whereas CapellaCollect's Pointing is a list of timed records
    // from "SAR_Product_Pointing".
    METADATA_NODE(CapellaRadar, IRadarSupportData)
    METADATA(double, CenterFrequency, L"SAR_Product_CenterFrequencyCollect")
    METADATA(double, SamplingFrequency, L"SAR_Product_SamplingFrequency")
    METADATA(int, Rank, L"SAR_Product_Rank")
    METADATA(std::string, Pointing, L"SAR_Product_PointingRadar")
    METADATA(std::string, ReceivePolarization, L"SAR_Product_ReceivePolarization")
    METADATA(std::string, TransmitPolarization, L"SAR_Product_TransmitPolarization")
    METADATA(Owned<std::vector<const CapellaTimeVaryingParameters*>>, TimeVaryingParameters, L"SAR_Product_TimeVaryingParams")
    // Not read from products without TimeVaryingParameters.
    METADATA(Owned<std::vector<const CapellaPrf*>>, Prf,
             GetStatus().contains("SAR_Product_TimeVaryingParams") ? nullptr : L"SAR_Product_Prf")
};

// Holds the orbit part of a collect. Each element of OrbitList is a CapellaStateVector, which
// reads itself in its own Init and reports an unusable time under the same property name that is
// used here, "SAR_Product_OrbitStateVectors". If the key changes in one place, it has to change in
// the other too.
class TESSARIN_API CapellaState : public MetadataNode<Typed> {
    METADATA_NODE(CapellaState, IRadarSupportData)
    METADATA(std::string, Direction, L"SAR_Product_Direction")
    METADATA(std::string, Source, L"SAR_Product_Source")
    METADATA(Owned<std::vector<const CapellaStateVector*>>, OrbitList, L"SAR_Product_OrbitStateVectors")
    METADATA(Owned<const CapellaCoordinateSystem*>, CoordinateSystem, L"SAR_Product_CoordinateSystem")
};

// Joins the description of one acquisition with its image, radar and state parts. Those three are
// made by readPart without a key, because they are not JSON records of their own: each takes an
// IRadarSupportData and looks up its fields by their own property names. The antennas and
// pointings, in contrast, are JSON records found under a key.
class TESSARIN_API CapellaCollect : public MetadataNode<Typed> {
    // The two antennas share the record type CapellaAntenna and differ only in the property they
    // are read from. StartTimestamp and StopTimestamp stay text, as do StartTime and StopTime in
    // CapellaProperties, which have keys of their own.
    METADATA_NODE(CapellaCollect, IRadarSupportData)
    METADATA(std::string, CollectID, L"SAR_Product_CollectIdCollect")
    METADATA(std::string, Mode, L"SAR_Product_Mode")
    METADATA(std::string, Platform, L"SAR_Product_Platform")
    METADATA(std::string, StartTimestamp, L"SAR_Product_StartTimestamp")
    METADATA(std::string, StopTimestamp, L"SAR_Product_StopTimestamp")
    METADATA(Owned<std::vector<const CapellaPointing*>>, Pointing, L"SAR_Product_Pointing")
    METADATA(Owned<const CapellaAntenna*>, AntennaReceive, L"SAR_Product_AntennaReceive")
    METADATA(Owned<const CapellaAntenna*>, AntennaTransmit, L"SAR_Product_AntennaTransmit")
    METADATA_MEMBER(Owned<const CapellaImage*>, Image, readPart<CapellaImage>())
    METADATA_MEMBER(Owned<const CapellaRadar*>, Radar, readPart<CapellaRadar>())
    METADATA_MEMBER(Owned<const CapellaState*>, State, readPart<CapellaState>())
};

// Holds the summary values of the product. Many of them resemble fields of CapellaImage but have
// separate keys: LooksAzimuth reads "SAR_Product_LooksAzimuth" and AzimuthLooks there reads
// "SAR_Product_AzimuthLooks"; ResolutionRange and RangeResolution are likewise two properties.
// Nothing here checks that such pairs agree, so one can't simply stand in for the other.
class TESSARIN_API CapellaProperties : public MetadataNode<Typed> {
    // Platform is the exception among the repeated names: CapellaCollect reads it from the very
    // same key. CollectId has its own "...Properties" key, apart from the "...Collect" key behind
    // CollectID.
    METADATA_NODE(CapellaProperties, IRadarSupportData)
    METADATA(double, BillableArea, L"SAR_Product_BillableArea")
    METADATA(double, CenterFrequency, L"SAR_Product_CenterFrequencyProperties")
    METADATA(double, IncidenceAngle, L"SAR_Product_IncidenceAngle")
    METADATA(double, LookAngle, L"SAR_Product_LookAngle")
    METADATA(double, LooksAzimuth, L"SAR_Product_LooksAzimuth")
    METADATA(double, LooksEquivalentNumber, L"SAR_Product_LooksEquivalentNumber")
    METADATA(double, LooksRange, L"SAR_Product_LooksRange")
    METADATA(double, PixelSpacingAzimuth, L"SAR_Product_PixelSpacingAzimuth")
    METADATA(double, PixelSpacingRange, L"SAR_Product_PixelSpacingRange")
    METADATA(double, ResolutionAzimuth, L"SAR_Product_ResolutionAzimuth")
    METADATA(double, ResolutionRange, L"SAR_Product_ResolutionRange")
    METADATA(double, ResolutionGroundRange, L"SAR_Product_ResolutionGroundRange")
    METADATA(double, SquintAngle, L"SAR_Product_SquintAngle")
    METADATA(int, OrbitalPlane, L"SAR_Product_OrbitalPlane")
    METADATA(std::string, CollectId, L"SAR_Product_CollectIdProperties")
    METADATA(std::string, Constellation, L"SAR_Product_Constellation")
    METADATA(std::string, Created, L"SAR_Product_Created")
    METADATA(std::string, FrequencyBand, L"SAR_Product_FrequencyBand")
    METADATA(std::string, InstrumentMode, L"SAR_Product_InstrumentMode")
    METADATA(std::string, MissionID, L"SAR_Product_MissionId")
    METADATA(std::string, ObservationDirection, L"SAR_Product_ObservationDirection")
    METADATA(std::string, OrbitState, L"SAR_Product_OrbitState")
    METADATA(std::string, Platform, L"SAR_Product_Platform")
    METADATA(std::string, ProductCategory, L"SAR_Product_ProductCategory")
    METADATA(std::string, ProductType, L"SAR_Product_ProductType")
    METADATA(std::string, StartTime, L"SAR_Product_StartTime")
    METADATA(std::string, StopTime, L"SAR_Product_StopTime")
    METADATA(std::string, Updated, L"SAR_Product_Updated")
    METADATA(Owned<const CapellaGeometry*>, Geometry, L"SAR_Product_Geometry")
};

// Root of the tree: it holds the product-wide values and owns the collect and properties parts,
// and the collect in turn holds image, radar and state. A caller thus reaches the number of rows
// through the collect and then its image. All of these nodes take the flat properties as their
// source; the JSON records hang below them.
class TESSARIN_API CapellaMetadata : public MetadataRoot<CapellaMetadata, Typed> {
    // ProductType reads "SAR_Product_TypeOfProduct", since "SAR_Product_ProductType" already
    // belongs to the field of the same name in CapellaProperties. Type and GeometryType are two
    // further properties, so four similar names must be kept apart.
    METADATA_ROOT(CapellaMetadata, "capella-radar-2")
    METADATA(double, ProductVersion, L"SAR_Product_ProductVersion")
    METADATA(std::string, Collection, L"SAR_Product_Collection")
    METADATA(std::string, Copyright, L"SAR_Product_Copyright")
    METADATA(std::string, GeometryType, L"SAR_Product_GeometryType")
    METADATA(std::string, ID, L"SAR_Product_ID")
    METADATA(std::string, License, L"SAR_Product_License")
    METADATA(std::string, ProcessingDeployment, L"SAR_Product_ProcessingDeployment")
    METADATA(std::string, ProcessingTime, L"SAR_Product_ProcessingTime")
    METADATA(std::string, ProductType, L"SAR_Product_TypeOfProduct")
    METADATA(std::string, SoftwareRevision, L"SAR_Product_SoftwareRevision")
    METADATA(std::string, SoftwareVersion, L"SAR_Product_SoftwareVersion")
    METADATA(std::string, StacVersion, L"SAR_Product_StacVersion")
    METADATA(std::string, Type, L"SAR_Product_Type")
    METADATA(std::vector<double>, BBox, L"SAR_Product_BBox")
    METADATA(std::vector<std::string>, Instruments, L"SAR_Product_Instruments")
    METADATA(std::vector<std::string>, Polarizations, L"SAR_Product_Polarisations")
    METADATA(std::vector<std::string>, StacExtensions, L"SAR_Product_StacExtensions")
    METADATA_MEMBER(Owned<const CapellaCollect*>, CapellaCollect, readPart<CapellaCollect>())
    METADATA_MEMBER(Owned<const CapellaProperties*>, CapellaProperties, readPart<CapellaProperties>())
};

}

}
