/*
 * Translates enumeration values to the strings used in documents and back, by linear search in
 * constant tables. Tables of plain strings use the enumeration value as index, while tables of
 * Name pair a code with a text and may list several spellings of one code. textOf, codeOf and
 * indexOf do the searching, and the exported functions only choose the table and the value for a
 * failed search. Nothing here reports an error: unknown input ends in that fallback.
 */
#include "util/EnumerationNames.h"
#include "frame/ErrorChain.h"

inline namespace tessarin {

namespace {

template <class Code> struct Name { Code code; const wchar_t* text; };

// The position is the enumeration value, so U1 is 0 and F32 is 9. A name inserted in the middle
// would change the meaning of those after it.
constexpr const wchar_t* pixelTypes[]{L"U1", L"U2", L"U4", L"U8", L"S8", L"U16", L"S16", L"U32", L"S32", L"F32", L"F64", L"C64",
                                      L"C128", L"C16", L"C32", L"D8", L"D10", L"D12", L"D16", L"D20", L"D24", L"D32", L"D36"};

// norvCompressionNone has no entry: it is written as "Uncompressed" by the fallback of textOf, and
// that word is read back through the fallback of codeOf. LERC is written as "LERC2D" but read from
// both spellings.
constexpr Name<norvRasterCompressionType>
    compressions[]{{norvCompressionLZ77, L"LZ77"},         {norvCompressionJPEG, L"JPEG"},         {norvCompressionJPEG2000, L"JPEG2000"},
                   {norvCompressionPackBits, L"PACKBITS"}, {norvCompressionLZW, L"LZW"},           {norvCompressionRLE, L"RLE"},
                   {norvCompressionCCITTG3, L"CCITTFAX3"}, {norvCompressionCCITTRLE, L"CCITTRLE"}, {norvCompressionCCITTRLE, L"CCITTFAX4"},
                   {norvCompressionLERC, L"LERC2D"},       {norvCompressionLERC, L"LERC"}};

// Indexed by value like pixelTypes, so the order is fixed. The texts need the prefix RSP_, which
// ConvertXMLStringToResamplingType adds before it searches.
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

constexpr Name<norvRasterDataType>
    dataTypes[]{{norvRasterDataGeneric, L"Generic"},       {norvRasterDataElevation, L"Elevation"},
                {norvRasterDataThematic, L"Thematic"},     {norvRasterDataProcessed, L"Processed"},
                {norvRasterDataScientific, L"Scientific"}, {norvRasterDataTrajectory, L"Trajectory"}};

constexpr Name<norvArgStatisticsType>
    argumentStatistics[]{{norvArgMaximum, L"Maximum"},                   {norvArgMinimum, L"Minimum"},
                         {norvArgMedian, L"Median"},                     {norvArgDuration, L"Duration"},
                         {norvArgCount, L"Count"},                       {norvArgMaximumDimension, L"MaximumDimension"},
                         {norvArgMinimumDimension, L"MinimumDimension"}, {norvArgMedianDimension, L"MedianDimension"}};

// Used for reading only, so the order of the spellings of one operation does not matter.
constexpr Name<norvRasterArithmeticOperation>
    operations[]{{norvRasterPlus, L"Plus"},   {norvRasterPlus, L"+"},            {norvRasterMinus, L"Minus"},
                 {norvRasterMinus, L"-"},     {norvRasterMultiply, L"Multiply"}, {norvRasterMultiply, L"Time"},
                 {norvRasterMultiply, L"*"},  {norvRasterDivide, L"Divide"},     {norvRasterDivide, L"/"},
                 {norvRasterPower, L"Power"}, {norvRasterPower, L"**"},          {norvRasterMode, L"Mode"},
                 {norvRasterMode, L"%"}};

constexpr Name<rstMosaicOperatorType>
    mosaicOperators[]{{rstMosaicFirst, L"MT_FIRST"},   {rstMosaicFirst, L"FIRST"},
                      {rstMosaicLast, L"MT_LAST"},     {rstMosaicLast, L"LAST"},
                      {rstMosaicMinimum, L"MT_MIN"},   {rstMosaicMinimum, L"MIN"},
                      {rstMosaicMaximum, L"MT_MAX"},   {rstMosaicMaximum, L"MAX"},
                      {rstMosaicMean, L"MT_MEAN"},     {rstMosaicMean, L"MEAN"},
                      {rstMosaicBlend, L"MT_BLEND"},   {rstMosaicBlend, L"BLEND"},
                      {rstMosaicSum, L"MT_SUM"},       {rstMosaicSum, L"SUM"},
                      {rstMosaicCustom, L"MT_CUSTOM"}, {rstMosaicCustom, L"CUSTOM"}};

// The first entry of a code wins, so the spelling to be written has to stand before its
// alternatives.
template <class Code, size_t count> const wchar_t* textOf(const Name<Code> (&names)[count], Code code, const wchar_t* fallback) {
    for (const auto& name : names)
        if (name.code == code) return name.text;
    return fallback;
}

template <class Code, size_t count> Code codeOf(const Name<Code> (&names)[count], const wchar_t* text, Code fallback) {
    for (const auto& name : names)
        if (text && CompareNoCase(text, name.text) == 0) return name.code;
    return fallback;
}

// The fallback is -1 where callers must recognise an unknown name, as for pixel types, and 0 where
// the first entry is the default.
template <size_t count> int32_t indexOf(const wchar_t* const (&names)[count], const wchar_t* text, int32_t fallback) {
    for (size_t i = 0; i < count; ++i)
        if (text && CompareText(text, names[i]) == 0) return int32_t(i);
    return fallback;
}

constexpr bool isCapital(wchar_t c) { return c >= L'A' && c <= L'Z'; }

}

BString ConvertPixelTypeToXMLString(rstPixelType type) {
    // The range check also covers the -1 that ConvertXMLStringToPixelType gives for unknown names.
    // It becomes "UNKNOWN", which is read back as -1.
    return type >= 0 && size_t(type) < std::size(pixelTypes) ? pixelTypes[type] : L"UNKNOWN";
}
rstPixelType ConvertXMLStringToPixelType(const wchar_t* name) { return rstPixelType(indexOf(pixelTypes, name, -1)); }

BString ConvertKonradyTypeToXMLString(norvRasterKonradyType type) {
    return type == norvRasterKonradyNORV ? L"norvRasterKonradyNORV" : type == norvRasterKonradyUSGS ? L"norvRasterKonradyUSGS" : L"UNKNOWN";
}
norvRasterKonradyType ConvertXMLStringToKonradyType(const wchar_t* name) {
    // A missing name gives the value 0, while a text other than the USGS one gives
    // norvRasterKonradyNORV, "UNKNOWN" included.
    if (!name) return norvRasterKonradyType(0);
    return CompareText(name, L"norvRasterKonradyUSGS") == 0 ? norvRasterKonradyUSGS : norvRasterKonradyNORV;
}

BString ConvertCompressionTypeToXMLString(norvRasterCompressionType type) { return textOf(compressions, type, L"Uncompressed"); }
norvRasterCompressionType ConvertXMLStringToCompressionType(const wchar_t* name) { return codeOf(compressions, name, norvCompressionNone); }

BString ConvertResamplingTypeToXMLString(rstResamplingTypes type) {
    return resamplings[type >= 0 && size_t(type) < std::size(resamplings) ? type : 0];
}

rstResamplingTypes ConvertXMLStringToResamplingType(const wchar_t* name) {
    if (!name) return rstResampleNearest;
    // A leading digit means the value itself: "3" gives the same as "RSP_Majority", the entry at
    // index 3.
    if (*name >= L'0' && *name <= L'9') return rstResamplingTypes(String(name).AsLong());
    // The prefix is optional in the input: "Majority" is looked up as "RSP_Majority".
    const String text = String(name).Left(4) == L"RSP_" ? String(name) : L"RSP_" + String(name);
    return rstResamplingTypes(indexOf(resamplings, text, 0));
}

BString ConvertDataTypeToXMLString(norvRasterDataType type) { return textOf(dataTypes, type, L"Generic"); }
norvRasterDataType ConvertXMLStringToDataType(String name) { return codeOf(dataTypes, name, norvRasterDataGeneric); }
norvArgStatisticsType StringToArgStatisticsType(String name) { return codeOf(argumentStatistics, name, norvArgMaximum); }
norvRasterArithmeticOperation StringToRasterArithmeticOperation(String name) { return codeOf(operations, name, norvRasterPlus); }
rstMosaicOperatorType StringToMosaicOperatorType(String name) { return codeOf(mosaicOperators, name, rstMosaicFirst); }

BString AsJSONName(const wchar_t* name) {
    // name[1] is read only after a capital, so it is at worst the terminating zero. A single
    // letter is therefore converted, "X" to "x", while "HTTPServer" stays as it is because of its
    // second capital.
    if (!name || !isCapital(name[0]) || isCapital(name[1])) return name;  // "name", "ID", "RGB" are unchanged
    String text(1 + name);
    const wchar_t first[]{wchar_t(name[0] + (L'a' - L'A')), 0};
    return BString(first + text);
}

String GetImageServiceIsNotForAnalysisErrMsg(const wchar_t* service) {
    // The loaded text serves as the format and service is its only argument, so changes to that
    // text have to keep a matching placeholder.
    return String().Format(RasterUtil::LoadStringW(RasterUtil::NoAnalysisText), service);
}

}
