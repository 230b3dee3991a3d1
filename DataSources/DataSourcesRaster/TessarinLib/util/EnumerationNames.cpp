#include "util/EnumerationNames.h"
#include "frame/ErrorChain.h"

inline namespace tessarin {

namespace {

template <class Code> struct Name { Code code; const wchar_t* text; };

constexpr const wchar_t* pixelTypes[]{L"U1", L"U2", L"U4", L"U8", L"S8", L"U16", L"S16", L"U32", L"S32", L"F32", L"F64", L"C64",
                                      L"C128", L"C16", L"C32", L"D8", L"D10", L"D12", L"D16", L"D20", L"D24", L"D32", L"D36"};

constexpr Name<norvRasterCompressionType>
    compressions[]{{norvCompressionLZ77, L"LZ77"},         {norvCompressionJPEG, L"JPEG"},         {norvCompressionJPEG2000, L"JPEG2000"},
                   {norvCompressionPackBits, L"PACKBITS"}, {norvCompressionLZW, L"LZW"},           {norvCompressionRLE, L"RLE"},
                   {norvCompressionCCITTG3, L"CCITTFAX3"}, {norvCompressionCCITTRLE, L"CCITTRLE"}, {norvCompressionCCITTRLE, L"CCITTFAX4"},
                   {norvCompressionLERC, L"LERC2D"},       {norvCompressionLERC, L"LERC"}};

constexpr const wchar_t* resamplings[]{L"RSP_NearestNeighbor",
                                       L"RSP_BilinearInterpolation",
                                       L"RSP_CubicConvolution",
                                       L"RSP_Majority",
                                       L"RSP_BilinearInterpolationPlus",
                                       L"RSP_BilinearGaussBlur",
                                       L"RSP_BilinearGaussBlurPlus",
                                       L"RSP_Average",
                                       L"RSP_Minimum",
                                       L"RSP_Maximum",
                                       L"RSP_VectorAverage"};

constexpr Name<int32_t> dataTypes[]{{0, L"Generic"},   {2, L"Elevation"},  {3, L"Thematic"},
                                    {4, L"Processed"}, {7, L"Scientific"}, {8, L"Trajectory"}};

constexpr Name<int32_t> argumentStatistics[]{{0, L"Maximum"}, {1, L"Minimum"}, {2, L"Median"}, {3, L"Duration"},
                                             {4, L"Count"}, {5, L"MaximumDimension"}, {6, L"MinimumDimension"}, {7, L"MedianDimension"}};

constexpr Name<int32_t> operations[]{{1, L"Plus"}, {1, L"+"}, {2, L"Minus"}, {2, L"-"}, {3, L"Multiply"}, {3, L"Time"}, {3, L"*"},
                                     {4, L"Divide"}, {4, L"/"}, {5, L"Power"}, {5, L"**"}, {6, L"Mode"}, {6, L"%"}};

constexpr Name<int32_t> mosaicOperators[]{{1, L"MT_FIRST"}, {1, L"FIRST"}, {2, L"MT_LAST"},    {2, L"LAST"},
                                          {3, L"MT_MIN"},   {3, L"MIN"},   {4, L"MT_MAX"},     {4, L"MAX"},
                                          {5, L"MT_MEAN"},  {5, L"MEAN"},  {6, L"MT_BLEND"},   {6, L"BLEND"},
                                          {7, L"MT_SUM"},   {7, L"SUM"},   {64, L"MT_CUSTOM"}, {64, L"CUSTOM"}};

template <class Code, size_t count> const wchar_t* textOf(const Name<Code> (&names)[count], Code code, const wchar_t* otherwise) {
    for (const auto& name : names)
        if (name.code == code) return name.text;
    return otherwise;
}

template <class Code, size_t count> Code codeOf(const Name<Code> (&names)[count], const wchar_t* text, Code otherwise) {
    for (const auto& name : names)
        if (text && CompareNoCase(text, name.text) == 0) return name.code;
    return otherwise;
}

template <size_t count> int32_t indexOf(const wchar_t* const (&names)[count], const wchar_t* text, int32_t otherwise) {
    for (size_t i = 0; i < count; ++i)
        if (text && CompareText(text, names[i]) == 0) return int32_t(i);
    return otherwise;
}

constexpr bool isCapital(wchar_t c) { return c >= L'A' && c <= L'Z'; }

}

BString ConvertPixelTypeToXMLString(rstPixelType type) {
    return type >= 0 && size_t(type) < std::size(pixelTypes) ? pixelTypes[type] : L"UNKNOWN";
}
rstPixelType ConvertXMLStringToPixelType(const wchar_t* name) { return rstPixelType(indexOf(pixelTypes, name, -1)); }

BString ConvertKonradyTypeToXMLString(norvRasterKonradyType type) {
    return type == 1 ? L"norvRasterKonradyNORV" : type == 2 ? L"norvRasterKonradyUSGS" : L"UNKNOWN";
}
norvRasterKonradyType ConvertXMLStringToKonradyType(const wchar_t* name) {
    return norvRasterKonradyType(!name ? 0 : CompareText(name, L"norvRasterKonradyUSGS") == 0 ? 2 : 1);
}

BString ConvertCompressionTypeToXMLString(norvRasterCompressionType type) { return textOf(compressions, type, L"Uncompressed"); }
norvRasterCompressionType ConvertXMLStringToCompressionType(const wchar_t* name) { return codeOf(compressions, name, norvCompressionNone); }

BString ConvertResamplingTypeToXMLString(rstResamplingTypes type) {
    return resamplings[type >= 0 && size_t(type) < std::size(resamplings) ? type : 0];
}

rstResamplingTypes ConvertXMLStringToResamplingType(const wchar_t* name) {
    if (!name) return rstResampleNearest;
    if (*name >= L'0' && *name <= L'9') return rstResamplingTypes(String(name).AsLong());
    const String text = String(name).Left(4) == L"RSP_" ? String(name) : L"RSP_" + String(name);
    return rstResamplingTypes(indexOf(resamplings, text, 0));
}

BString ConvertDataTypeToXMLString(norvRasterDataType type) { return textOf(dataTypes, int32_t(type), L"Generic"); }
norvRasterDataType ConvertXMLStringToDataType(String name) { return norvRasterDataType(codeOf(dataTypes, name, 0)); }
norvArgStatisticsType StringToArgStatisticsType(String name) { return norvArgStatisticsType(codeOf(argumentStatistics, name, 0)); }
norvRasterArithmeticOperation StringToRasterArithmeticOperation(String name) {
    return norvRasterArithmeticOperation(codeOf(operations, name, 1));
}
rstMosaicOperatorType StringToMosaicOperatorType(String name) { return rstMosaicOperatorType(codeOf(mosaicOperators, name, 1)); }

BString AsJSONName(const wchar_t* name) {
    if (!name || !isCapital(name[0]) || isCapital(name[1])) return name;  // "name", "ID", "RGB" stay
    String text(1 + name);
    const wchar_t first[]{wchar_t(name[0] + (L'a' - L'A')), 0};
    return BString(first + text);
}

String GetImageServiceIsNotForAnalysisErrMsg(const wchar_t* service) {
    return String().Format(RasterUtil::LoadStringW(RasterUtil::NoAnalysisText), service);
}

}
