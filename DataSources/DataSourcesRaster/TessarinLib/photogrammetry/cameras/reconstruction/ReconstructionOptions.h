// Names and values of the options for surface reconstruction.
#pragma once

// Keys (c_name_) and permitted texts (c_value_) for the property set of options. The text cannot
// be derived from the constant: c_name_SR_GSD is "cellSize", while c_name_SR_GSD_AV is
// "gsdAutoValue". Some values share a text, such as "DSM" as a product and as a processing step,
// so a value has meaning only together with its key. The constants are pointers, so == compares
// addresses and not texts. Being inline, each is one object for the whole program, however many
// sources include it. In a declaration with several names, each name needs its own asterisk, or it
// would be a single character.
inline namespace tessarin {

namespace SRUtil {

// Inputs
inline constexpr const wchar_t *c_name_SR_IMAGE = L"imagePath", *c_name_SR_ORIENTATION = L"orientationPath",
    *c_name_SR_MATCHING_IMAGE = L"matchingImagePath", *c_name_SR_USE_LIDAR_DATA = L"useLidarData",
    *c_name_SR_LIDAR_POINTCLOUD = L"lidarPointCloudPath", *c_name_SR_LIDAR_TRAJECTORY = L"lidarTrajectoryPath", *c_name_SR_SRS = L"srs";
// Processing
inline constexpr const wchar_t *c_name_SR_SCENARIO = L"scenario", *c_name_SR_PRODUCTS = L"products",
    *c_name_SR_STEPS = L"processingSteps", *c_name_SR_QUALITY = L"quality", *c_name_SR_FWD_OVERLAP = L"fwdOverlap",
    *c_name_SR_SWD_OVERLAP = L"swdOverlap", *c_name_SR_GPU_STATUS = L"gpuStatus", *c_name_SR_MERGE = L"merge",
    *c_name_SR_SPLIT = L"split";
// Cells and tiles
inline constexpr const wchar_t *c_name_SR_GSD = L"cellSize", *c_name_SR_GSD_AV = L"gsdAutoValue",
    *c_name_SR_GSD_MULTIPLICATOR = L"cellSizeMultiplicator", *c_name_SR_GSD_MULTIPLICATOR_AV = L"gsdMultiplicatorAutoValue",
    *c_name_SR_TILE_SIZE = L"tileSize", *c_name_SR_TILE_SIZE_AV = L"tileSizeAutoValue";
// Area of interest
inline constexpr const wchar_t *c_name_SR_AREA_X = L"areaX", *c_name_SR_AREA_Y = L"areaY", *c_name_SR_AREA_Z = L"areaZ",
    *c_name_SR_AREA_X_AV = L"areaXAutoValue", *c_name_SR_AREA_Y_AV = L"areaYAutoValue", *c_name_SR_AREA_Z_AV = L"areaZAutoValue";
// Features
inline constexpr const wchar_t *c_name_SR_AREA_FEATURES = L"areaFeatures", *c_name_SR_AREA_SHP = L"areaShapefile",
    *c_name_SR_CORRECTION_FEATURES = L"correctionFeatures", *c_name_SR_CORRECTION_SHP = L"correctionShapefile",
    *c_name_SR_WATERBODY_FEATURES = L"waterbodyFeatures", *c_name_SR_WATERBODY_SHP = L"waterbodyShapefile";
// Outputs
inline constexpr const wchar_t *c_name_SR_DSM_META_PRODUCTS = L"dsmMetaProducts",
    *c_name_SR_MESH_AND_TEXTURE_FORMATS = L"meshAndTextureFormats", *c_name_SR_DSM_DEPTH_BUFFER = L"dsmDepthBuffer",
    *c_name_SR_COLOR_BIT_DEPTH = L"colorBitDepth", *c_name_SR_MESH_ENHANCE_TEXTURE = L"meshEnhanceTexture",
    *c_name_SR_ORTHO_ENHANCE_TEXTURE = L"orthoEnhanceTexture", *c_name_SR_APPLY_GLOBAL_COLOR_BALANCING = L"applyGlobalColorBalancing",
    *c_name_SR_EXPORT_IMAGE_PYRAMIDS_IN_TIFFS = L"exportImagePyramidsInTIFFs",
    *c_name_SR_EXPORT_ADDITIONAL_TFWS = L"exportAdditionalTFWs", *c_name_SR_SLPK_EXPORT_IN_PCS = L"slpkExportInPCS",
    *c_name_SR_3D_TILES_EXPORT_IN_PCS = L"3dTilesExportInPCS",
    *c_name_SR_3D_TILES_OVER_IMPOSE_HEIGHTS_ON_TARGET_ELLIPSOID = L"3dTilesOverImposeHeightsOnTargetEllipsoid";

// Scenario
inline constexpr const wchar_t *c_value_SR_SCENARIO_DEFAULT = L"DEFAULT", *c_value_SR_SCENARIO_AERIAL_NADIR = L"AERIAL_NADIR",
    *c_value_SR_SCENARIO_AERIAL_OBLIQUE = L"AERIAL_OBLIQUE";
// Products
inline constexpr const wchar_t *c_value_SR_PRODUCTS_POINT_CLOUD = L"POINT_CLOUD", *c_value_SR_PRODUCTS_DSM = L"DSM",
    *c_value_SR_PRODUCTS_TRUE_ORTHO = L"TRUE_ORTHO", *c_value_SR_PRODUCTS_DSM_MESH = L"DSM_MESH", *c_value_SR_PRODUCTS_MESH = L"MESH";
// Processing steps
inline constexpr const wchar_t *c_value_SR_STEPS_ANALYSIS = L"ANALYSIS", *c_value_SR_STEPS_DENSE_MATCHING = L"DENSE_MATCHING",
    *c_value_SR_STEPS_POINT_CLOUD = L"POINT_CLOUD", *c_value_SR_STEPS_DSM = L"DSM", *c_value_SR_STEPS_TRUE_ORTHO = L"TRUE_ORTHO",
    *c_value_SR_STEPS_DSM_MESH = L"DSM_MESH", *c_value_SR_STEPS_DSM_MESH_TEXTURING = L"DSM_MESH_TEXTURING",
    *c_value_SR_STEPS_MESH = L"MESH", *c_value_SR_STEPS_MESH_TEXTURING = L"MESH_TEXTURING";
// Quality
inline constexpr const wchar_t *c_value_SR_QUALITY_LOW = L"LOW", *c_value_SR_QUALITY_MEDIUM = L"MEDIUM",
    *c_value_SR_QUALITY_HIGH = L"HIGH", *c_value_SR_QUALITY_ULTRA = L"ULTRA";
// Additional products of a surface model
inline constexpr const wchar_t *c_value_SR_DSM_META_PRODUCTS_BINARY_MASK = L"DSM_BINARY_MASK",
    *c_value_SR_DSM_META_PRODUCTS_CELL_POINT_COUNT = L"DSM_CELL_POINT_COUNT", *c_value_SR_DSM_META_PRODUCTS_CELL_SD = L"DSM_CELL_SD",
    *c_value_SR_DSM_META_PRODUCTS_DISTANCE_MAP = L"DSM_DISTANCE_MAP",
    *c_value_SR_DSM_META_PRODUCTS_HEIGHT_COLORED = L"DSM_HEIGHT_COLORED", *c_value_SR_DSM_META_PRODUCTS_POINT_COLOR = L"DSM_POINT_COLOR",
    *c_value_SR_DSM_META_PRODUCTS_POINT_COLOR_INTERPOLATED = L"DSM_POINT_COLOR_INTERPOLATED",
    *c_value_SR_DSM_META_PRODUCTS_POINT_MODEL_COUNT = L"DSM_POINT_MODEL_COUNT",
    *c_value_SR_DSM_META_PRODUCTS_ROUGHNESS = L"DSM_ROUGHNESS";
// Mesh formats
inline constexpr const wchar_t *c_value_SR_MESH_FORMATS_SLPK = L"SLPK", *c_value_SR_MESH_FORMATS_3D_TILES = L"3D_TILES",
    *c_value_SR_MESH_FORMATS_OSGB = L"OSGB", *c_value_SR_MESH_FORMATS_OBJ = L"OBJ", *c_value_SR_MESH_FORMATS_DAE = L"DAE",
    *c_value_SR_MESH_FORMATS_LOD_OBJ = L"LOD_OBJ", *c_value_SR_MESH_FORMATS_LOD_DAE = L"LOD_DAE";
// Texture formats
inline constexpr const wchar_t *c_value_SR_TEXTURE_FORMATS_JPG = L"JPG", *c_value_SR_TEXTURE_FORMATS_PNG = L"PNG",
    *c_value_SR_TEXTURE_FORMATS_DDS = L"DDS", *c_value_SR_TEXTURE_FORMATS_S3TC = L"S3TC",
    *c_value_SR_TEXTURE_FORMATS_JPG_DDS = L"JPG & DDS";

}

}
