// Names in the product family's XML documents, as wide strings (c_xml_type_X, c_xml_element_X) and as BSTR (c_bstr_xml_type_X,
// c_bstr_xml_element_X). The string is X itself, except for the names at the end of each list.
#pragma once
#include "com/bstr.h"

// The strings belong to the format of the documents, the C++ names do not: a constant can be
// renamed together with its uses, but with another string it no longer matches documents that
// contain the old one. Upper and lower case count in XML and here. RPC and RPc, for example, are
// two elements that differ only in the case of one letter, and so are their constants.
inline namespace tessarin {

// `text` must be the string literal itself, not a constant or a macro that stands for one, because
// ## pastes the suffix onto the token as it is written: L"Raster" becomes L"Raster"_bstr. Both
// constants are inline, so all source files that include this header share one definition. The
// BSTR form exists for calls that need a real BSTR, which has its length stored in front of the
// characters; a plain wide string has none. It is a compile-time constant and does not come from
// SysAllocString, so nobody may pass it to SysFreeString.
#define XML_NAME(kind, name, text)                             \
    inline constexpr const wchar_t* c_xml_##kind##_##name = text; \
    inline constexpr BSTR c_bstr_xml_##kind##_##name = text##_bstr;
// TYPE(Raster) becomes XML_NAME(type, Raster, L"Raster") and so defines c_xml_type_Raster and
// c_bstr_xml_type_Raster. The literal is complete before XML_NAME is expanded, which is why the
// suffix can be pasted there. If a header included earlier defines a macro with the same name as
// an entry, the C++ name would contain the macro's replacement while the string would keep the
// name as written here. These short macro names are undefined at the end of the header so that
// they do not reach the files that include it.
#define TYPE(name) XML_NAME(type, name, L## #name)
// The kind is part of the C++ name, so one name can be in both lists: SpatialReference gives
// c_xml_type_SpatialReference and c_xml_element_SpatialReference. Listing a name twice under the
// same kind is a redefinition and does not compile. CAMERA_ELEMENT(rows) defines
// c_xml_element_CXFrows with the string "rows"; the prefix is only in the C++ name and never gets
// into a document.
#define ELEMENT(name) XML_NAME(element, name, L## #name)
// Names of elements of camera transforms: the string is X without "CXF".
#define CAMERA_ELEMENT(name) XML_NAME(element, CXF##name, L## #name)

// A new name goes into these lists if its string equals its C++ name; otherwise it needs its own
// XML_NAME line, as UniqueValues does with "RasterUniqueValues". Similar names do not always
// follow one pattern, so look up the string before relying on it: CCNuRasterCols keeps its "Nu" in
// the document, but CCNuRasterRows is written as "CCRasterRows". Among the camera elements,
// CXFrelativeAzimuth is "relativeAzimuth", but CXFrelativeDip is "RelativeDip" with a capital
// letter.
TYPE(GeodataXform) TYPE(AdjustXform) TYPE(ApproximationXform) TYPE(CompositeXform) TYPE(CoordinateXform) TYPE(GCSShiftXform)
TYPE(GeometricXform) TYPE(IdentityXform) TYPE(PolynomialXform) TYPE(RPCXform) TYPE(PushbroomXform) TYPE(RDXform) TYPE(SplineXform)
TYPE(FrameXform) TYPE(PictometryXform) TYPE(LSRXform) TYPE(ProjectiveXform) TYPE(RasterColormap) TYPE(RasterStatistics)
TYPE(RasterHistogram) TYPE(RasterDatasetName) TYPE(QuvRasterDatasetName) TYPE(PloxRasterDatasetName) TYPE(RasterBandCollectionName)
TYPE(Raster) TYPE(MosaicDatasetName) TYPE(SPOT5Xform) TYPE(Formosat2Xform) TYPE(CameraXform) TYPE(CameraXform2) TYPE(ADSXform)
TYPE(EpipolarXform) TYPE(DistortionXform) TYPE(RasterSensorXform) TYPE(ImageFeaturePoint) TYPE(ImageMatchPoint) TYPE(TiePoint)
TYPE(TiePointCollection) TYPE(ColorCorrectionParameters) TYPE(ImageCoordinateSystem) TYPE(Transform3DXform) TYPE(WorkspaceName)
TYPE(SpatialReference) TYPE(Geometry) TYPE(Point) TYPE(Multipoint) TYPE(Envelope) TYPE(PropertySet) TYPE(ArrayOfDouble) TYPE(ArrayOfInt)
TYPE(ArrayOfString) TYPE(ArrayOfRasterBandCollectionName) TYPE(ArrayOfTiePoint) TYPE(RasterLODInfos) TYPE(GCPSet) TYPE(EnumRaster)
TYPE(MultidimensionalDefinition) TYPE(MosaicRaster) TYPE(MultidimensionalGeometry)
XML_NAME(type, UniqueValues, L"RasterUniqueValues")
XML_NAME(type, ArrayOfVariant, L"ArrayOfAnyType")

ELEMENT(GeodataXform) ELEMENT(SpatialReference) ELEMENT(CCDatasetIndex) ELEMENT(CCNuBands) ELEMENT(CCNuRasterCols) ELEMENT(CCErrorMsg)
ELEMENT(CCIncremental) ELEMENT(CCIncOIDs) ELEMENT(CCNeedTargetSurface) ELEMENT(CCNuTargetRows) ELEMENT(CCNuTargetCols)
ELEMENT(CCPxlTypeRange) ELEMENT(CCNormalCellSize) ELEMENT(CCStretchType) ELEMENT(CCSurfaceType) ELEMENT(CCClrNuColors) ELEMENT(CCClrMinV)
ELEMENT(CCClrMaxV) ELEMENT(CCClrData) ELEMENT(CCLocalMeans) ELEMENT(CCLocalStds) ELEMENT(CCMinMaxInclusive) ELEMENT(CCMinMax)
ELEMENT(CCMeanStdv) ELEMENT(CCSourceRasterMaskOIDs) ELEMENT(CCTargetExtent) ELEMENT(CCRasterInTargetWinRowCol)
ELEMENT(CCRasterInTargetWinHist) ELEMENT(CCStretchLowerUpperCutVs) ELEMENT(CCTarMinMaxPxlVs) ELEMENT(CCTarMeanStdPxlVs)
ELEMENT(NaturalNeighbor) ELEMENT(PolynomialXform) ELEMENT(PolynomialApproximation) ELEMENT(Approximation) ELEMENT(RecalculateTolerance)
ELEMENT(Tolerance) ELEMENT(GridSize) ELEMENT(LeftLongitude) ELEMENT(ReverseShift) ELEMENT(PolynomialOrder) ELEMENT(SourceGCPs)
ELEMENT(TargetGCPs) ELEMENT(CoeffX) ELEMENT(CoeffY) ELEMENT(InverseCoeffX) ELEMENT(InverseCoeffY) ELEMENT(ForwardXform) ELEMENT(RPC)
ELEMENT(InputSpatialReference) ELEMENT(ConstantZ) ELEMENT(ZFactor) ELEMENT(ZOffset) ELEMENT(CorrectGeoid) ELEMENT(RequireDEM) ELEMENT(DEM)
ELEMENT(InteriorOrientation) ELEMENT(Konrady) ELEMENT(KonradyParameters) ELEMENT(KonradyType) ELEMENT(CurvatureAndRefraction)
ELEMENT(EarthRadius) ELEMENT(AverageZ) ELEMENT(PrincipalPoint) ELEMENT(Clockwise) ELEMENT(ExteriorOrientation) ELEMENT(ImageTopAngle)
ELEMENT(FocalLength) ELEMENT(CameraAxisAzimuth) ELEMENT(CameraAxisElevation) ELEMENT(Polarity) ELEMENT(LSR) ELEMENT(SensorPosition)
ELEMENT(MinimumZ) ELEMENT(MaximumZ) ELEMENT(DistortionDirection) ELEMENT(UniqueValuesSize) ELEMENT(Values) ELEMENT(Counts)
ELEMENT(ImageFile) ELEMENT(PerspectiveCenter) ELEMENT(RotationMatrix) ELEMENT(Flattening) ELEMENT(EquatorialRadius) ELEMENT(Transformation)
ELEMENT(Coefficients) ELEMENT(ProjectiveParameters) ELEMENT(CellsizeRatio) ELEMENT(ColormapSize) ELEMENT(Colors) ELEMENT(Min) ELEMENT(Max)
ELEMENT(Mean) ELEMENT(StandardDeviation) ELEMENT(Median) ELEMENT(Mode) ELEMENT(SkipX) ELEMENT(SkipY) ELEMENT(Ignores) ELEMENT(Covariances)
ELEMENT(Size) ELEMENT(Bins) ELEMENT(Name) ELEMENT(Description) ELEMENT(PixelType) ELEMENT(Names) ELEMENT(WorkspaceName) ELEMENT(NameString)
ELEMENT(Category) ELEMENT(RasterName) ELEMENT(RasterFieldName) ELEMENT(OID) ELEMENT(DatasetName) ELEMENT(BandIDs) ELEMENT(DataType)
ELEMENT(RasterBandCollectionNames) ELEMENT(PixelFilter) ELEMENT(X) ELEMENT(Y) ELEMENT(Z) ELEMENT(Location) ELEMENT(Signature) ELEMENT(V1)
ELEMENT(V2) ELEMENT(From) ELEMENT(To) ELEMENT(Score) ELEMENT(PointID) ELEMENT(ImageID) ELEMENT(TiePoints) ELEMENT(Px) ELEMENT(Py)
ELEMENT(Pz) ELEMENT(Vx) ELEMENT(Vy) ELEMENT(Vz) ELEMENT(PVTime) ELEMENT(Rolls) ELEMENT(Pitches) ELEMENT(Yaws) ELEMENT(AttTimes) ELEMENT(DPc)
ELEMENT(DLc) ELEMENT(RPc) ELEMENT(RLc) ELEMENT(CornerLons) ELEMENT(CornerLats) ELEMENT(PsiX0) ELEMENT(PsiY0) ELEMENT(PsiXDiff)
ELEMENT(PsiYDiff) ELEMENT(jDay0) ELEMENT(psiNumIntervals) ELEMENT(psiPtsPerInterval) ELEMENT(centerTime) ELEMENT(sceneCenterLine)
ELEMENT(linePeriod) ELEMENT(SPOTcolumns) ELEMENT(SPOTrows) ELEMENT(SPOTbands) ELEMENT(numAttTimes) ELEMENT(numPVTimes) ELEMENT(colOffset)
ELEMENT(rowOffset) ELEMENT(numDetectors) ELEMENT(isPanBand) ELEMENT(maxIterations) ELEMENT(interpolationThreshold) ELEMENT(sunElevation)
ELEMENT(sunAzimuth) ELEMENT(cameraLook) ELEMENT(platformOrientation) ELEMENT(platformPosition) ELEMENT(imageDimensions) ELEMENT(cameraFOV)
ELEMENT(terrainExtent) ELEMENT(digitalElevationModel) ELEMENT(imageToEcef) ELEMENT(ecefToImage) ELEMENT(platformLongLatAlt)
ELEMENT(referenceTime) ELEMENT(referenceLine) ELEMENT(psiX) ELEMENT(psiY) ELEMENT(losToPip) ELEMENT(polyXform) ELEMENT(angleAlongTrack)
ELEMENT(angleAcrossTrack) ELEMENT(Alias) ELEMENT(Abbreviation) ELEMENT(Remarks) ELEMENT(Extent) ELEMENT(NativeExtent) ELEMENT(Dx)
ELEMENT(Dy) ELEMENT(Resolutions) ELEMENT(Levels) ELEMENT(Dpi) ELEMENT(Sup) ELEMENT(Cam) ELEMENT(Odf) ELEMENT(Adj) ELEMENT(GCP)
ELEMENT(GCPType) ELEMENT(XYAccuracy) ELEMENT(ZAccuracy) ELEMENT(ImagePoints) ELEMENT(MdRaster) ELEMENT(MdDef)
XML_NAME(element, CCNuRasterRows, L"CCRasterRows")
XML_NAME(element, RasterSensorState, L"State")
XML_NAME(element, RasterSensorProviderName, L"IntersectionProvider")
XML_NAME(element, EpipolarCenterPoint, L"CenterPoint")
XML_NAME(element, EpipolarResolution, L"PlaneResolution")
XML_NAME(element, EpipolarElevationResolution, L"ElevationResolution")
XML_NAME(element, EpipolarBaseline, L"BaselineLength")
XML_NAME(element, EpipolarTransformMatrix, L"TransformationMatrix")
XML_NAME(element, EpipolarFrameMatrixReady, L"FrameMatrixReady")
XML_NAME(element, EpipolarAffineTransform, L"AffineTransformation")
XML_NAME(element, EpipolarDomain, L"Domain")

CAMERA_ELEMENT(columns) CAMERA_ELEMENT(rows) CAMERA_ELEMENT(ppx) CAMERA_ELEMENT(ppy) CAMERA_ELEMENT(horizontalFOV)
CAMERA_ELEMENT(verticalFOV) CAMERA_ELEMENT(relativeAzimuth) CAMERA_ELEMENT(platformLongitude) CAMERA_ELEMENT(platformLatitude)
CAMERA_ELEMENT(platformAltitude) CAMERA_ELEMENT(platformHeading) CAMERA_ELEMENT(platformRoll) CAMERA_ELEMENT(platformPitch)
CAMERA_ELEMENT(demInterpolationInterval) CAMERA_ELEMENT(demName) CAMERA_ELEMENT(cameraSet) CAMERA_ELEMENT(frameSet)
CAMERA_ELEMENT(platformSet) CAMERA_ELEMENT(usingRadialDistortion) CAMERA_ELEMENT(degToRad) CAMERA_ELEMENT(radToDeg)
CAMERA_ELEMENT(colOrigin) CAMERA_ELEMENT(rowOrigin) CAMERA_ELEMENT(platformZOffset) CAMERA_ELEMENT(cosHeading) CAMERA_ELEMENT(sinHeading)
CAMERA_ELEMENT(cosRoll) CAMERA_ELEMENT(sinRoll) CAMERA_ELEMENT(cosPitch) CAMERA_ELEMENT(sinPitch) CAMERA_ELEMENT(cosRelAzim)
CAMERA_ELEMENT(sinRelAzim) CAMERA_ELEMENT(cosRelDip) CAMERA_ELEMENT(sinRelDip) CAMERA_ELEMENT(cosLonRotation) CAMERA_ELEMENT(sinLonRotation)
CAMERA_ELEMENT(cosLatRotation) CAMERA_ELEMENT(sinLatRotation) CAMERA_ELEMENT(cosDeflectionRotation) CAMERA_ELEMENT(sinDeflectionRotation)
CAMERA_ELEMENT(ENUzOffset) CAMERA_ELEMENT(ENUvalid) CAMERA_ELEMENT(imageExtent) CAMERA_ELEMENT(radialDistortionsIn)
CAMERA_ELEMENT(radialDistortionsOut) CAMERA_ELEMENT(acEcefX) CAMERA_ELEMENT(acEcefY) CAMERA_ELEMENT(acEcefZ) CAMERA_ELEMENT(demHorizonDip)
CAMERA_ELEMENT(maskTopRow) CAMERA_ELEMENT(demDip) CAMERA_ELEMENT(demRange)
XML_NAME(element, CXFhorizontalFocalLength, L"horizFocalLength")
XML_NAME(element, CXFverticalFocalLength, L"vertFocalLength")
XML_NAME(element, CXFrelativeDip, L"RelativeDip")

inline constexpr const wchar_t* c_xml_element_DistortionProperties = L"DistortionProperties";
// This pair is written without XML_NAME because the macro builds both C++ names from the same
// parts and could not give them different spellings. The string is the same in both, so the
// spelling has no effect on documents.
inline constexpr BSTR c_bstr_xml_elment_DistortionProperties = L"DistortionProperties"_bstr;  // its callers use this spelling

#undef XML_NAME
#undef TYPE
#undef ELEMENT
#undef CAMERA_ELEMENT

}
