// Conversion of enumerations to strings of XML and JSON documents, and back. An unknown string gives the default: no compression, nearest
// neighbour, generic data, maximum, plus, first raster.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

TESSARIN_API BString ConvertPixelTypeToXMLString(rstPixelType type);
TESSARIN_API rstPixelType ConvertXMLStringToPixelType(const wchar_t* name);  // -1 when unknown
TESSARIN_API BString ConvertKonradyTypeToXMLString(norvRasterKonradyType type);
TESSARIN_API norvRasterKonradyType ConvertXMLStringToKonradyType(const wchar_t* name);
TESSARIN_API BString ConvertCompressionTypeToXMLString(norvRasterCompressionType type);
TESSARIN_API norvRasterCompressionType ConvertXMLStringToCompressionType(const wchar_t* name);
TESSARIN_API BString ConvertResamplingTypeToXMLString(rstResamplingTypes type);
TESSARIN_API rstResamplingTypes ConvertXMLStringToResamplingType(const wchar_t* name);  // also accepts numbers
TESSARIN_API BString ConvertDataTypeToXMLString(norvRasterDataType type);
TESSARIN_API norvRasterDataType ConvertXMLStringToDataType(String name);
TESSARIN_API norvArgStatisticsType StringToArgStatisticsType(String name);
TESSARIN_API norvRasterArithmeticOperation StringToRasterArithmeticOperation(String name);
TESSARIN_API rstMosaicOperatorType StringToMosaicOperatorType(String name);
TESSARIN_API BString AsJSONName(const wchar_t* name);  // "PixelType" becomes "pixelType"; "ID" is unchanged
TESSARIN_API String GetImageServiceIsNotForAnalysisErrMsg(const wchar_t* service);

}
