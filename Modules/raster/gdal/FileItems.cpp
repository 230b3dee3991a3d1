/*
 * Translates between the raster objects of this program and what GDAL stores for a band:
 * statistics, histogram, colours, name, scale and NoData value. What GDAL or the format cannot
 * hold goes into metadata items in ownDomain, which the reading functions prefer to GDAL's value.
 * Where a deletion would not last, such an item says "none" instead, so that the file's value does
 * not show through. DatasetChanges::Write applies collected changes to a dataset that is either
 * open for update or described by a side-car, and handles NoData first, because a new value
 * discards the statistics and histograms stored before.
 */
#include "Modules/raster/gdal/FileItems.h"
#include <algorithm>
#include <cfloat>
#include <cmath>
#include "Modules/raster/StoredRasterBand.h"
#include "Modules/raster/gdal/FilePixels.h"
#include "Modules/raster/gdal/GdalErrors.h"
#include "Modules/raster/gdal/GdalFormats.h"
#include "Modules/raster/gdal/GdalSideCar.h"
#include "pixelops/pixelops.h"
#include "util/RasterDB.h"

inline namespace tessarin {

namespace {

// 17 significant digits bring back exactly the same double: 0.1 becomes 0.10000000000000001.
constexpr const char* numberFormat = "%.17g";

// Leaves `value` alone if the item is missing, so callers can set a default beforehand.
bool readNumber(GDALRasterBand* band, const char* name, double& value) {
    const char* text = band->GetMetadataItem(name);
    if (text) value = CPLAtof(text);
    return text != nullptr;
}

// A null text deletes the item, which is what isKnown = false asks for.
void writeNumber(GDALRasterBand* band, const char* name, double value, bool isKnown = true) {
    band->SetMetadataItem(name, isKnown ? CPLSPrintf(numberFormat, value) : nullptr);
}

// Stores the statistics in GDAL's own items, where other programs find them. Null or invalid
// statistics delete what is there.
void writeStatistics(GDALRasterBand* band, IRasterStatistics* statistics) {
    VARIANT_BOOL valid = VARIANT_FALSE;
    if (statistics) statistics->get_IsValid(&valid);
    // A deviation below 0 means unknown. Mean and deviation are then both left out below, as
    // readStatistics can do without them.
    double minimum = 0, maximum = 0, mean = 0, deviation = -1;
    int32_t factorX = 1, factorY = 1;
    Variant ignoredValues;
    if (valid) {
        statistics->get_Minimum(&minimum);
        statistics->get_Maximum(&maximum);
        statistics->get_Mean(&mean);
        statistics->get_StandardDeviation(&deviation);
        statistics->get_SkipFactorX(&factorX);
        statistics->get_SkipFactorY(&factorY);
        statistics->get_IgnoredValues(ignoredValues.Out());
    }
    // With nothing to store and nothing to delete, the file stays untouched.
    if (!valid && !readStatistics(band)) return;
    // Where deleted items would come back from the file, this item records whether the statistics
    // apply, and readStatistics checks it first. Elsewhere deleting GDAL's items is enough, and an
    // earlier record is removed.
    const bool canDelete = keepsDeletions(*band->GetDataset());
    if (!canDelete || band->GetMetadataItem("Statistics", ownDomain))
        band->SetMetadataItem("Statistics", canDelete ? nullptr : valid ? "known" : noneItem, ownDomain);
    const bool sampled = factorX > 1 || factorY > 1;
    writeNumber(band, "STATISTICS_MINIMUM", minimum, valid);
    writeNumber(band, "STATISTICS_MAXIMUM", maximum, valid);
    writeNumber(band, "STATISTICS_MEAN", mean, valid && deviation >= 0);
    writeNumber(band, "STATISTICS_STDDEV", deviation, valid && deviation >= 0);
    writeNumber(band, "STATISTICS_SKIPFACTORX", factorX, valid);
    writeNumber(band, "STATISTICS_SKIPFACTORY", factorY, valid);
    band->SetMetadataItem("STATISTICS_APPROXIMATE", valid && sampled ? "YES" : nullptr);
    // This percentage belongs to the earlier statistics, and the new ones bring none to replace
    // it.
    band->SetMetadataItem("STATISTICS_VALID_PERCENT", nullptr);
    for (const char* name : {"STATISTICS_MEDIAN", "STATISTICS_MODE"})  // other programs compute these, too
        if (!valid) band->SetMetadataItem(name, nullptr);
    // The ignored values are wrapped in a property set, since saveToText needs an object.
    // readStatistics takes them out again under the same name, "Values".
    ComPtr<IPropertySet> set;
    if (!ignoredValues.IsEmpty() && SUCCEEDED(HxCreateInstance(CLSID_PropertySet, set))) set->SetProperty(L"Values"_bstr, ignoredValues);
    if (set || band->GetMetadataItem("IgnoredValues", ownDomain))
        band->SetMetadataItem("IgnoredValues", set ? saveToText(set.get()).c_str() : nullptr, ownDomain);
}

// GDAL would keep the old histograms after the new one, for callers that request their bins. IMAGINE files have their own histogram among
// the metadata items, which GDAL reads first: it ranges from the centre of the first bin to that of the last.
void replaceHistograms(GDALRasterBand* band, double low, double high, std::vector<GUIntBig>& counts) {
    auto* const pamBand = dynamic_cast<GDALPamRasterBand*>(band);
    // The exchange leaves null in GDAL's structure, so that no pointer to the destroyed tree
    // remains there.
    if (pamBand && pamBand->GetPamInfo()) CPLDestroyXMLNode(std::exchange(pamBand->GetPamInfo()->psSavedHistograms, nullptr));
    band->SetDefaultHistogram(low, high, int(counts.size()), counts.data());
    if (!band->GetMetadataItem("STATISTICS_HISTOBINVALUES")) return;
    // Half the width of a bin, for the centres: 5 bins from 0 to 10 are 2 wide, which gives 1 and
    // 9 as the outer centres. `counts` must not be empty; writeHistogram sees to that.
    const double half = (high - low) / double(counts.size()) / 2;
    std::string bins;
    for (const GUIntBig count : counts) bins += std::to_string(count) + "|";
    writeNumber(band, "STATISTICS_HISTOMIN", low + half);
    writeNumber(band, "STATISTICS_HISTOMAX", high - half);
    writeNumber(band, "STATISTICS_HISTONUMBINS", double(counts.size()));
    band->SetMetadataItem("STATISTICS_HISTOBINVALUES", bins.c_str());
}

// Replaces the stored histogram, or empties it if `histogram` is null. If null meets a band
// without one, nothing is written.
void writeHistogram(GDALRasterBand* band, IRasterHistogram* histogram) {
    if (!histogram && !readHistogram(band)) return;
    const auto bins = query<IHistogramBinRanges>(histogram);
    Variant counts;
    int32_t count = 0;
    double low = 0, high = 0, unused;
    if (bins) bins->get_Count(&count);
    // GDAL takes only both ends and the number of bins, so the limits between them are not stored:
    // bins of unequal width come back as equal ones.
    if (count > 0) bins->GetRange(0, &low, &unused), bins->GetRange(count - 1, &unused, &high), histogram->get_Counts(counts.Out());
    void* data = nullptr;
    if (counts.Array()) SafeArrayAccessData(counts.Array(), &data);
    std::vector<GUIntBig> integers;
    // Rounded to integers, as GDAL stores them. The upper limit keeps the result of llround within
    // 64 bits, whose largest signed value is about 9.22e18.
    for (int32_t i = 0; data && i < count; ++i)
        integers.push_back(GUIntBig(std::llround(std::clamp(static_cast<double*>(data)[i], 0.0, 9e18))));
    if (integers.empty()) integers.resize(2), low = 0, high = 1;  // GDAL cannot delete a histogram: an empty one is treated as none
    replaceHistograms(band, low, high, integers);
}

// Only TIFFs with JPEG compression have this item.
bool isJpegInside(GDALRasterBand* band) { return band->GetMetadataItem("JPEGTABLES", "TIFF") != nullptr; }

// Sets the colour table of a band. That of a JPEG-compressed TIFF goes into the side-car: with a colour table inside, GDAL crashes on the
// next pixels. False: the table is not in the file itself.
bool putColors(GDALRasterBand* band, GDALColorTable* colors) {
    GDALDataset& dataset = *band->GetDataset();
    const bool updates = dataset.GetAccess() == GA_Update, isJpeg = updates && isJpegInside(band);
    if (updates && !isJpeg) dataset.FlushCache(false);  // a TIFF accepts none right after pixels
    const QuietGdal quiet;
    if (!isJpeg) return band->SetColorTable(colors) == CE_None;
    // The qualified call bypasses the driver's own method, so the table gets into the side-car and
    // not into the TIFF. With several bands nothing is set, and the item that writeColormap stores
    // has to do.
    if (dataset.GetRasterCount() == 1) static_cast<GDALPamRasterBand*>(band)->GDALPamRasterBand::SetColorTable(colors);
    return false;
}

// GDAL's table has a colour for each value from 0 on, for unsigned pixels of up to 16 bits; everything else goes into an item of our own.
void writeColormap(GDALRasterBand* band, IRasterColormap* colormap, rstPixelType type) {
    Variant colors, values;
    bool isComplete = true;
    if (colormap) {
        colormap->get_Colors(colors.Out());
        // Colours without a list of values belong to 0, 1, 2 and so on, just as in GDAL's table. A
        // list of values, or class names, would be lost there and require our own item.
        isComplete = colormap->get_Values(values.Out()) != S_OK || !values.Array();
        ComPtr<IStringArray> names;
        if (const auto classes = query<IRasterColormapClasses>(colormap); classes && classes->get_ClassNames(&names) == S_OK && names)
            isComplete = false;
    }
    GDALColorTable table;
    // Stays -1 without a colour map: the loop is skipped, and putColors gets null, which removes
    // the table.
    int32_t lastIndex = -1;
    void *data = nullptr, *valueData = nullptr;
    if (colors.Array()) SafeArrayGetUBound(colors.Array(), 1, &lastIndex), SafeArrayAccessData(colors.Array(), &data);
    VARTYPE valueType = VT_EMPTY;
    if (values.Array()) SafeArrayGetVartype(values.Array(), &valueType), SafeArrayAccessData(values.Array(), &valueData);
    const int32_t limit = type == rstPixelU16 ? 65535 : 255;
    for (int32_t i = 0; i <= lastIndex; ++i) {
        const uint32_t color = static_cast<uint32_t*>(data)[i];
        double value = i;
        if (valueData) {
            Variant element;
            GetSafeArrayElement(values, i, element);
            value = element.IsNumeric() ? double(element) : -1;
        }
        // Such colours are missing from GDAL's table: for 8-bit pixels those of 300 or 1.5, and
        // those whose value is no number, which became -1. The item then keeps the whole colour
        // map.
        if (value < 0 || value > limit || value != std::floor(value)) { isComplete = false; continue; }
        // Red is in the lowest byte: 0xFF0080FF is red 255, green 128, blue 0 and alpha 255.
        // readColormap packs them the same way.
        const GDALColorEntry entry{short(color & 255), short(color >> 8 & 255), short(color >> 16 & 255), short(color >> 24 & 255)};
        table.SetColorEntry(int(value), &entry);
    }
    const bool isStored = (type <= rstPixelU8 || type == rstPixelU16) && putColors(band, lastIndex >= 0 ? &table : nullptr);
    GDALDataset& dataset = *band->GetDataset();
    // GDAL may accept a table that is gone when the file is opened again, so the item is kept in
    // addition.
    const bool losesColors = dataset.GetRasterCount() > 1 || traitsOf(dataset).losesColors;
    const bool isInFile = isStored && isComplete && !losesColors && dataset.GetAccess() == GA_Update;
    // The item is deleted only if the table in the file says everything. Without a colour map it
    // says "none", since readColormap would otherwise fall back to a table that is still in the
    // file.
    if (!isInFile || band->GetMetadataItem("Colormap", ownDomain))
        band->SetMetadataItem("Colormap", isInFile ? nullptr : colormap ? saveToText(colormap).c_str() : noneItem, ownDomain);
}

// GDAL finds the levels of an IMG by the name that their band had when they were built, case-insensitively: no other band may get it.
std::string nameInside(GDALRasterBand* band, const std::string& name) {
    GDALDataset& dataset = *band->GetDataset();
    if (!traitsOf(dataset).findsLevelsByName || name == band->GetDescription()) return name;
    const bool hasLevels = band->GetOverviewCount() > 0;
    // Former names are kept as "|Red|NIR|". The bars around each name let a search for "|b1|" pass
    // over "|b10|".
    const auto formerNames = [](GDALRasterBand* source) -> CPLString {
        const char* const names = source->GetMetadataItem("FormerNames", ownDomain);
        return names ? names : "|";
    };
    // Whether no other band has this name now or had it earlier. The band's own former names are
    // not examined, so it can get one of them back.
    const auto isFree = [&](const std::string& text) {
        for (GDALRasterBand* other : dataset.GetBands()) {
            const bool hadIt = hasLevels && formerNames(other).ifind(CPLSPrintf("|%.63s|", text.c_str())) != std::string::npos;
            if (other != band && (hadIt || EQUALN(other->GetDescription(), text.c_str(), 63))) return false;  // the rest is cut off
        }
        return true;
    };
    // Must come before the caller sets the new name, as it records the current one: "|" becomes
    // "|Red|", and after the next change "|Red|NIR|".
    if (hasLevels) band->SetMetadataItem("FormerNames", CPLSPrintf("%s%s|", formerNames(band).c_str(), band->GetDescription()), ownDomain);
    // Shortens the name so that the number survives the limit of 63 characters: for band 12, at
    // most 60 characters and "_12".
    const std::string number = CPLSPrintf("_%d", band->GetBand()), numberedName = name.substr(0, 63 - number.size()) + number;
    // If both are taken, the band keeps its name in the file, and writeName stores the wanted one
    // in an item.
    return isFree(name) ? name : isFree(numberedName) ? numberedName : band->GetDescription();
}

void writeName(GDALRasterBand* band, const String& name) {
    const std::string text = name.ToUtf8();
    const bool updates = band->GetDataset()->GetAccess() == GA_Update;
    band->SetDescription(nameInside(band, text).c_str());
    // Compares what the band really reports now, because nameInside or the driver may have changed
    // the name. If it differs, the item "Name" holds the full one.
    const bool isWhole = updates && band->GetDescription() == text;
    if (!isWhole || band->GetMetadataItem("Name", ownDomain)) band->SetMetadataItem("Name", isWhole ? nullptr : text.c_str(), ownDomain);
    if (!updates && name == L"Alpha") band->SetColorInterpretation(GCI_AlphaBand);
}

void writePacking(GDALRasterBand* band, const std::pair<double, double>& packing) {
    // Equal values are not written again, which would change the file for nothing.
    if (band->GetScale() == packing.first && band->GetOffset() == packing.second) return;
    const QuietGdal quiet;  // if the format cannot store them, they are among the properties
    band->SetScale(packing.first);
    band->SetOffset(packing.second);
}

// Two missing values are the same; a missing one differs from any number. Numbers are compared as
// NoData of this pixel type, not simply as doubles.
bool isSame(const std::optional<double>& value, const std::optional<double>& otherValue, rstPixelType type) {
    if (!value || !otherValue) return value == otherValue;
    Variant first(*value), second(*otherValue);
    return IsSameNoData(first, second, type);
}

// A NoData value that no pixel has. It is stored in the side-car if the file's own value would apply although the band has none.
double impossibleNoData(GDALRasterBand* band) { return GDALDataTypeIsFloating(band->GetRasterDataType()) ? NAN : 4294967296.0; }

// value: the band's own. gdalValue: what other programs see instead.
CPLErr putNoData(GDALRasterBand* band, const std::optional<double>& value, const std::optional<double>& gdalValue, bool asItem) {
    int hasNoData = FALSE;
    band->GetNoDataValue(&hasNoData);
    // If a deletion would not last, the item must stay in two cases: when the file's value is to
    // be hidden, and when an item exists already, which could come back with its old content.
    asItem |= !keepsDeletions(*band->GetDataset()) && ((hasNoData && !value) || band->GetMetadataItem("NoData", ownDomain));
    band->SetMetadataItem("NoData", !asItem ? nullptr : value ? CPLSPrintf(numberFormat, *value) : noneItem, ownDomain);
    // The side-car may hold a value from an earlier call, which must not remain beside the new
    // one.
    removeSideCarNoData(band);
    if (gdalValue && band->SetNoDataValue(*gdalValue) != CE_None) return CE_Failure;
    if (hasNoData && !gdalValue) band->DeleteNoDataValue();
    const bool isFloating = GDALDataTypeIsFloating(band->GetRasterDataType());  // its missing pixels are NaN
    auto* const pam = dynamic_cast<GDALPamRasterBand*>(band);
    // Other programs do not know our item, so a differing value also goes into the side-car for
    // them. If band 1 has 0, band 2 has none and the file keeps one value for both, integer band 2
    // gets 4294967296 there and its zeros stay valid. A mask already tells them which pixels are
    // missing.
    if (!pam || isSame(value, gdalValue, pixelTypeOf(band)) || isMask(band->GetMaskFlags()) || (isFloating && !gdalValue)) return CE_None;
    return pam->GDALPamRasterBand::SetNoDataValue(isFloating || !value ? impossibleNoData(band) : *value);
}

}

// Whether a deleted item stays away. Beside a file that is not updated, or with a driver that
// restores items, the file's own would reappear, and callers have to store "none" instead.
bool keepsDeletions(GDALDataset& dataset) {
    return dataset.GetAccess() == GA_Update && !traitsOf(dataset).restoresItems;
}

// Metadata items are text, so the object's bytes are encoded as Base64. The result is empty for
// null and after a failure. loadFromText is the reverse.
std::string saveToText(IUnknown* object) {
    ComPtr<IMemoryBlobStream> stream;
    void* data = nullptr;
    int32_t size = 0;
    if (!object || FAILED(HxCreateInstance(CLSID_MemoryBlobStream, stream)) || FAILED(SaveObject(object, stream.get(), 0))
        || FAILED(stream->GetMemory(&data, &size)))
        return {};
    char* encoded = CPLBase64Encode(size, static_cast<const GByte*>(data));
    std::string text = encoded;
    CPLFree(encoded);
    return text;
}

ComPtr<IUnknown> loadFromText(const char* text) {
    ComPtr<IMemoryBlobStream> stream;
    ComPtr<IUnknown> object;
    if (!text || FAILED(HxCreateInstance(CLSID_MemoryBlobStream, stream))) return {};
    // A copy, since decoding overwrites its input and `text` belongs to GDAL.
    std::string bytes = text;
    const int size = CPLBase64DecodeInPlace(reinterpret_cast<GByte*>(bytes.data()));
    if (size > 0 && SUCCEEDED(stream->ImportMemory(bytes.data(), size)))
        LoadObject(stream.get(), IUnknown::iid, nullptr, reinterpret_cast<void**>(&object));
    return object;
}

// Minimum and maximum are required, while mean, deviation and ignored values may be missing.
// Statistics marked as "none" are not returned, even if GDAL still shows their numbers.
ComPtr<IRasterStatistics> readStatistics(GDALRasterBand* band) {
    double minimum, maximum, mean, deviation = -1, factorX = 1, factorY = 1;
    ComPtr<IRasterStatistics> statistics;
    if (const char* state = band->GetMetadataItem("Statistics", ownDomain); state && isNone(state)) return {};
    if (!readNumber(band, "STATISTICS_MINIMUM", minimum) || !readNumber(band, "STATISTICS_MAXIMUM", maximum)
        || FAILED(HxCreateInstance(CLSID_RasterStatistics, statistics)))
        return {};
    const char* approximate = band->GetMetadataItem("STATISTICS_APPROXIMATE");
    // Other programs say only that they sampled, not how densely: 2 then stands for any factor
    // above 1. Exact factors, if stored, replace it in the next lines, so this must come first.
    if (approximate && CPLTestBool(approximate)) factorX = factorY = 2;
    readNumber(band, "STATISTICS_SKIPFACTORX", factorX);
    readNumber(band, "STATISTICS_SKIPFACTORY", factorY);
    statistics->put_Minimum(minimum);
    statistics->put_Maximum(maximum);
    if (readNumber(band, "STATISTICS_MEAN", mean)) statistics->put_Mean(mean);
    if (readNumber(band, "STATISTICS_STDDEV", deviation)) statistics->put_StandardDeviation(deviation);
    statistics->put_SkipFactorX(int32_t(factorX));
    statistics->put_SkipFactorY(int32_t(factorY));
    if (const auto ignored = loadFromText(band->GetMetadataItem("IgnoredValues", ownDomain))) {
        Variant values;
        if (const auto set = query<IPropertySet>(ignored); set && set->GetProperty(L"Values"_bstr, values.Out()) == S_OK)
            statistics->put_IgnoredValues(values);
    }
    return statistics;
}

ComPtr<IRasterHistogram> readHistogram(GDALRasterBand* band) {
    double minimum = 0, maximum = 0;
    int count = 0;
    GUIntBig* bins = nullptr;
    std::vector<double> counts;
    // FALSE keeps GDAL from computing a histogram from the pixels, which could take long: only a
    // stored one counts.
    if (band->GetDefaultHistogram(&minimum, &maximum, &count, &bins, FALSE, nullptr, nullptr) == CE_None && count > 0)
        counts.assign(bins, bins + count);
    else if (const char* item = band->GetMetadataItem(GdalSideCar::histogramItem, ownDomain)) {
        const CPLStringList numbers(CSLTokenizeString(item));
        // The first two numbers are the range, the others the counts: "0 10 3 0 5" means three
        // bins from 0 to 10 with 3, 0 and 5 pixels.
        for (int i = 0; i < numbers.size(); ++i) (i == 0 ? minimum : i == 1 ? maximum : counts.emplace_back()) = CPLAtof(numbers[i]);
    }
    CPLFree(bins);
    ComPtr<IRasterHistogram2> histogram;
    // Also true if there are no counts at all. Histograms with nothing but zeros are how
    // writeHistogram marks deleted ones.
    const bool isEmpty = std::all_of(counts.begin(), counts.end(), [](double count) { return count == 0; });
    if (isEmpty || FAILED(HxCreateInstance(CLSID_RasterHistogram, histogram))
        || FAILED(histogram->Define(int32_t(counts.size()), minimum, maximum, nullptr, counts.data())))
        return {};
    return query<IRasterHistogram>(histogram);
}

ComPtr<IRasterColormap> readColormap(GDALRasterBand* band) {
    // The item decides alone: if it says "none", a table in the file is ignored.
    if (const char* item = band->GetMetadataItem("Colormap", ownDomain))
        return isNone(item) ? ComPtr<IRasterColormap>() : query<IRasterColormap>(loadFromText(item));
    const GDALColorTable* table = band->GetColorTable();
    ComPtr<IRasterColormap> colormap;
    if (!table || table->GetColorEntryCount() < 1 || FAILED(HxCreateInstance(CLSID_RasterColormap, colormap))) return {};
    const SAFEARRAYBOUND bound{uint32_t(table->GetColorEntryCount()), 0};
    Variant colors;
    colors.parray = SafeArrayCreate(VT_I4, 1, &bound);
    if (!colors.parray) return {};
    colors.vt = VT_ARRAY | VT_I4;
    void* data = nullptr;
    SafeArrayAccessData(colors.parray, &data);
    for (uint32_t i = 0; i < bound.cElements; ++i) {
        GDALColorEntry entry;
        table->GetColorEntryAsRGB(int(i), &entry);
        static_cast<uint32_t*>(data)[i] = uint32_t(entry.c1 & 255) | uint32_t(entry.c2 & 255) << 8 | uint32_t(entry.c3 & 255) << 16
                                          | uint32_t(entry.c4 & 255) << 24;
    }
    colormap->put_Colors(colors);
    return colormap;
}

// Relies on GDAL numbering red, green and blue consecutively.
bool isPrimary(GDALColorInterp color) { return color >= GCI_RedBand && color <= GCI_BlueBand; }

// Many files declare a fourth band as alpha that is infrared, or a class. In real alpha, most of what is visible is opaque.
static bool holdsTransparency(GDALRasterBand& band) {
    constexpr int side = 16;
    std::vector<double> values(side * side);
    band.FlushCache(false);  // otherwise GDAL may do it below, with the lock that other threads need to finish storing the band
    for (int i = 0; i < side * side; ++i) {
        // The centres of a grid of 16 by 16 cells: in a band 1600 pixels wide, the columns 50, 150
        // and so on up to 1550. A smaller band has some pixels sampled repeatedly, but none
        // outside.
        const int x = int((i % side + 0.5) / side * band.GetXSize()), y = int((i / side + 0.5) / side * band.GetYSize());
        if (band.RasterIO(GF_Read, x, y, 1, 1, &values[size_t(i)], 1, 1, GDT_Float64, 0, 0, nullptr) != CE_None) return false;
    }
    // Invisible pixels say nothing about the rest. Of 200 other samples, at least 100 must then be
    // opaque; a band with nothing but zeros does not pass.
    std::erase(values, 0);
    const auto opaque = std::ranges::count(values, band.GetRasterDataType() == GDT_Byte ? 255 : 65535);
    return opaque > 3 && 2 * size_t(opaque) >= values.size();
}

// Tells GDAL which bands are red, green, blue and alpha. The wanted colours of all bands are
// collected first, since whether one is used depends on the others.
void writeInterpretation(GDALDataset& dataset) {
    const auto properties = query<IPropertySet>(loadFromText(dataset.GetMetadataItem("KeyProperties", ownDomain)));
    std::vector<GDALColorInterp> colors;  // names take precedence: many programs declare any three bands as red, green and blue
    for (GDALRasterBand* band : dataset.GetBands()) {
        GDALColorInterp& color = colors.emplace_back(GDALGetColorInterpretationByName(band->GetDescription()));
        if (color == GCI_AlphaBand && band->GetDescription() != std::string_view("Alpha")) color = GCI_Undefined;  // e.g. an angle
        const auto bandProperties = propertiesOfBand(properties.get(), band->GetBand() - 1, false);
        if (!bandProperties) continue;
        Variant interpretation, units;
        bandProperties->GetProperty(BString(RasterDB::c_name_ColorInterpretation), interpretation.Out());
        bandProperties->GetProperty(BString(RasterDB::c_name_Units), units.Out());
        // The property counts only if the name told nothing.
        if (color == GCI_Undefined && interpretation.IsNumeric()) color = GDALColorInterp(int(double(interpretation)));
        if (units.IsText() && String(band->GetUnitType()) != units.Text()) band->SetUnitType(String(units.Text()).ToUtf8().c_str());
    }
    const auto isThereOnce = [&](GDALColorInterp color) { return std::ranges::count(colors, color) == 1; };
    const bool isPicture = isThereOnce(GCI_RedBand) && isThereOnce(GCI_GreenBand) && isThereOnce(GCI_BlueBand)
                           && !isJpegInside(dataset.GetRasterBand(1));  // whose colours indicate the compression
    bool isFlushed = false;
    for (GDALRasterBand* band : dataset.GetBands()) {
        const GDALColorInterp color = colors[size_t(band->GetBand()) - 1];
        // A picture also changes bands that are wrongly declared as primary now: if the bands are
        // NIR, Red, Green and Blue but the file calls the first three red, green and blue, band 1
        // must stop being red. Pixels are sampled last, after the cheaper conditions for alpha.
        const bool update = band->GetDescription() == std::string_view("Alpha")
                            || (color == GCI_AlphaBand && isThereOnce(color) && colors.size() > 1 && holdsTransparency(*band))
                            || (isPicture && (isPrimary(color) || isPrimary(band->GetColorInterpretation())));
        if (!update || band->GetColorInterpretation() == color) continue;
        // Flushes once, before the first change; if all bands are right already, this flush is not
        // needed.
        if (!std::exchange(isFlushed, true)) dataset.FlushCache(false);
        band->SetColorInterpretation(color);
    }
}

// Our own item takes precedence, also when it says that there is none although GDAL reports a
// value.
std::optional<double> readNoData(GDALRasterBand* band) {
    int hasNoData = FALSE;
    double value = band->GetNoDataValue(&hasNoData);
    if (const char* item = band->GetMetadataItem("NoData", ownDomain)) hasNoData = !isNone(item), value = CPLAtof(item);
    return hasNoData ? std::optional(value) : std::nullopt;
}

// The value that GDAL reports although the band has another one or none. Empty if both agree.
std::optional<double> foreignNoData(GDALRasterBand* band) {
    int hasNoData = FALSE;
    const double gdalValue = band->GetNoDataValue(&hasNoData);
    return hasNoData && !isSame(gdalValue, readNoData(band), pixelTypeOf(band)) ? std::optional(gdalValue) : std::nullopt;
}

std::vector<double> readOtherNoData(GDALRasterBand* band) {
    if (!band->GetDataset() || !isOfDriver(*band->GetDataset(), "netCDF")) return {};
    // A band may list several values, as "{-999,-998}"; the braces and commas separate them.
    const CPLStringList listedValues(CSLTokenizeString2(band->GetMetadataItem("missing_value"), "{,}", 0));
    const bool hasFillValue = band->GetMetadataItem("_FillValue") || band->GetMetadataItem("_Unsigned");
    return otherNoData(listedValues, band->GetRasterDataType(), hasFillValue, band->GetNoDataValue());
}

// The further values that mark missing pixels, apart from `gdalValue`, which callers already know.
std::vector<double> otherNoData(const CPLStringList& listedValues, GDALDataType type, bool hasFillValue, std::optional<double> gdalValue) {
    std::vector<double> values;
    for (int i = 0; i < listedValues.size(); ++i) {
        const double value = CPLAtof(listedValues[i]);
        // Integer pixels cannot have a value such as -9.5. Values for 32-bit floats are rounded
        // like the pixels, because 0.1 as a double would equal none of them.
        const bool isStored = GDALDataTypeIsFloating(type) || value == std::floor(value);
        if (isStored && CPLGetValueType(listedValues[i]) != CPL_VALUE_STRING) values.push_back(type == GDT_Float32 ? float(value) : value);
    }
    // Without a declared fill value, pixels that were never written hold netCDF's default for
    // their type. The 64-bit ones are rounded to the nearest double.
    if (!hasFillValue)
        switch (type) {
        case GDT_Int16: values.push_back(-32767); break;
        case GDT_UInt16: values.push_back(65535); break;
        case GDT_Int32: values.push_back(-2147483647); break;
        case GDT_UInt32: values.push_back(4294967295); break;
        case GDT_Int64: values.push_back(-0x1p63); break;
        case GDT_UInt64: values.push_back(0x1p64); break;
        case GDT_Float32: case GDT_Float64: values.push_back(0x1.ep+122); break;
        default: break;  // bytes have none
        }
    if (gdalValue) std::erase(values, *gdalValue);
    return values;
}

// Restores a largest value that was stored with too few digits: -3.40282e38 becomes -FLT_MAX,
// which the pixels really have. Above 1e39 the same is done for doubles. Other values such as
// -9999 are returned as they are, and so is NaN, for which both comparisons are false.
double withFullPrecision(double noData) {
    const double largest = std::fabs(noData) < 1e39 ? FLT_MAX : DBL_MAX;
    return std::fabs(noData) > 0.99999 * largest ? std::copysign(largest, noData) : noData;
}

// Deletes the value in the side-car but not the one in the file, and returns it. The qualified
// calls reach the side-car directly, whatever the driver's own methods do.
std::optional<double> removeSideCarNoData(GDALRasterBand* band) {
    auto* const pamBand = dynamic_cast<GDALPamRasterBand*>(band);
    int hasNoData = FALSE;
    const double value = pamBand ? pamBand->GDALPamRasterBand::GetNoDataValue(&hasNoData) : 0;
    if (hasNoData) pamBand->GDALPamRasterBand::DeleteNoDataValue();
    return hasNoData ? std::optional(value) : std::nullopt;
}

// Hides values in the file that do not apply to their bands, by means of the side-car. The bands
// must be derived from GDALPamRasterBand, which the cast does not check. After a failure the other
// bands are still handled, and the worst result is returned.
CPLErr overrideFileNoData(GDALDataset& target) {
    CPLErr result = CE_None;
    for (GDALRasterBand* band : target.GetBands())
        if (foreignNoData(band))
            result = std::max(result, static_cast<GDALPamRasterBand*>(band)->GDALPamRasterBand::SetNoDataValue(impossibleNoData(band)));
    return result;
}

// Finds the one value for a format that cannot keep a value for each band. Bands that get a wrong
// one from this are corrected by putNoData.
std::optional<double> sharedNoData(const std::vector<std::optional<double>>& values, rstPixelType type) {
    if (values.empty()) return {};
    if (std::all_of(values.begin(), values.end(), [&](const auto& value) { return isSame(value, values[0], type); })) return values[0];
    uint8_t element[16];
    Variant defaultNoData;
    GetNoDataValue(type, defaultNoData.Out());
    std::optional<double> result;
    for (const std::optional<double>& value : values) {
        // These bands do not take part in the choice: those without a value, those whose value
        // does not suit the pixel type, and those with the default of the type. So 0, none and 0
        // give 0, while two different values among the rest give none.
        if (!value || !NoDataAs(Variant(*value), type, element) || *value == double(defaultNoData)) continue;
        if (result && !isSame(result, value, type)) return {};
        result = value;
    }
    return result;
}

uint32_t DatasetChanges::Flags() const {
    uint32_t result = 0;
    for (const BandChanges& band : bands) result |= band.flags;
    return result;
}

constexpr uint32_t statBits = StoredRasterBand::StatisticsChange | StoredRasterBand::HistogramChange;

// The most demanding change decides for all: a colour map first, then anything besides statistics
// and histograms. Key properties and support data do not count here.
ItemStorage DatasetChanges::Storage() const {
    const bool arePacked = std::any_of(bands.begin(), bands.end(), [](const BandChanges& band) { return band.packing.has_value(); });
    return Flags() & StoredRasterBand::ColormapChange ? ItemStorage::InPicture
           : Flags() & ~statBits || arePacked         ? ItemStorage::Inside
                                                      : ItemStorage::Beside;
}

bool DatasetChanges::HasOnlyStatistics() const {
    return propertyNames.IsEmpty() && !supportData && !(Flags() & ~statBits);
}

// Compares with the NoData values of the stored raster, and returns whether a value that was set
// here differs from it. Bands whose pixels or unchanged NoData value are no longer those of the
// raster become outdated, and Write then leaves out their new statistics and histograms.
bool DatasetChanges::Compare(const std::vector<Variant>& storedNoData, bool hasOtherPixels) {
    bool result = false;
    for (size_t i = 0; i < std::min(bands.size(), storedNoData.size()); ++i) {
        BandChanges& band = bands[i];
        const Variant& storedValue = storedNoData[i];
        const bool isSameValue = isSame(band.noData, storedValue.IsNumeric() ? std::optional(double(storedValue)) : std::nullopt, type);
        const bool isSet = band.flags & StoredRasterBand::NoDataChange;
        result |= isSet && !isSameValue;
        band.isOutdated |= (!isSet && !isSameValue) || hasOtherPixels;
    }
    return result;
}

// Next to a file that is not updated, each driver stores something else: our own item applies, and GDAL's value is for other programs.
CPLErr DatasetChanges::writeNoData(GDALDataset& dataset) const {
    const bool updates = dataset.GetAccess() == GA_Update;
    std::vector<std::optional<double>> values;  // of unchanged bands: as stored, possibly by another program
    for (size_t i = 0; i < bands.size(); ++i) {
        GDALRasterBand* const band = dataset.GetRasterBand(int(i) + 1);
        const std::optional<double> oldValue = readNoData(band);
        values.push_back(bands[i].flags & StoredRasterBand::NoDataChange ? bands[i].noData : oldValue);
        // Must be compared before putNoData stores the new value, or the old statistics would seem
        // to fit.
        if (isSame(values[i], oldValue, type)) continue;
        writeStatistics(band, nullptr);  // they cover other pixels
        writeHistogram(band, nullptr);
    }
    const bool keepsEach = !updates || traitsOf(dataset).keepsEachNoData;
    const std::optional<double> sharedValue = sharedNoData(values, type);
    CPLErr result = CE_None;
    for (size_t i = 0; i < bands.size(); ++i) {
        const std::optional<double>& gdalValue = keepsEach ? values[i] : sharedValue;
        GDALRasterBand* const band = dataset.GetRasterBand(int(i) + 1);
        const bool isSet = bands[i].flags & StoredRasterBand::NoDataChange;
        // The item is needed wherever GDAL's value is not reliably the band's own: beside a file,
        // and if the shared value differs from it.
        const bool asItem = !updates || !isSame(values[i], gdalValue, type) || (isSet && band->GetMetadataItem(photoNoDataItem, ownDomain));
        // In an updated file, bands without a change are written too, because the shared value may
        // now be another one for them.
        if (updates || isSet) result = std::max(result, putNoData(band, values[i], gdalValue, asItem));
    }
    // Beside a file, putNoData has already stored our item when GDAL refuses a value, so the
    // refusal does no harm.
    return updates ? result : CE_None;
}

CPLErr DatasetChanges::writeProperties(GDALDataset& dataset) const {
    // All properties share one item, so the stored ones are loaded first and only the named ones
    // replaced. Saving just the changes would lose the rest.
    auto keyProperties = query<IPropertySet>(loadFromText(dataset.GetMetadataItem("KeyProperties", ownDomain)));
    if (!keyProperties && FAILED(HxCreateInstance(CLSID_PropertySet, keyProperties))) return CE_Failure;
    if (FAILED(propertyNames.CarryOver(properties.get(), keyProperties.get()))) return CE_Failure;
    return dataset.SetMetadataItem("KeyProperties", saveToText(keyProperties.get()).c_str(), ownDomain);
}

// Applies all changes and returns the worst result of NoData, key properties and support data.
// Failures of the other items are not reported.
CPLErr DatasetChanges::Write(GDALDataset& dataset) const {
    std::optional<QuietGdal> quiet;
    if (dataset.GetAccess() != GA_Update) quiet.emplace();
    if (size_t(dataset.GetRasterCount()) < bands.size()) return CE_Failure;  // the file was replaced by another one
    // Must come first: writeNoData deletes statistics and histograms that cover other pixels, and
    // would also delete the new ones that the loop stores.
    CPLErr result = Flags() & StoredRasterBand::NoDataChange ? writeNoData(dataset) : CE_None;
    for (size_t i = 0; i < bands.size(); ++i) {
        const BandChanges& changes = bands[i];
        GDALRasterBand* const band = dataset.GetRasterBand(int(i) + 1);
        if (changes.packing) writePacking(band, *changes.packing);
        if (changes.flags & StoredRasterBand::NameChange) writeName(band, changes.name);
        // New statistics of an outdated band do not describe its pixels and are skipped. A request
        // to delete the old ones is still carried out.
        if (changes.flags & StoredRasterBand::StatisticsChange && !(changes.isOutdated && changes.statistics))
            writeStatistics(band, changes.statistics.get());
        if (changes.flags & StoredRasterBand::HistogramChange && !(changes.isOutdated && changes.histogram))
            writeHistogram(band, changes.histogram.get());
        if (changes.flags & StoredRasterBand::ColormapChange) writeColormap(band, changes.colormap.get(), type);
        if (changes.flags & StoredRasterBand::RepresentationChange)
            band->SetMetadataItem("LAYER_TYPE", changes.representation == rstRepresentationThematic ? "thematic" : "athematic");
    }
    if (!propertyNames.IsEmpty()) result = std::max(result, writeProperties(dataset));
    if (supportData) {
        std::string text = supportData->ToUtf8();
        // GDAL expects a list that ends with null, here with the whole text as its single entry.
        // An empty text removes the data.
        char* items[] = {text.data(), nullptr};
        result = std::max(result, dataset.SetMetadata(text.empty() ? nullptr : items, "json:RADAR"));
    }
    return result;
}

}
