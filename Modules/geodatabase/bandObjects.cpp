/*
 * Translates between the band records of the storage engine and the objects that callers use, in
 * pairs of functions that must agree. PutStatistics writes records that StatisticsOf and
 * HistogramOf accept, both through the filter storedStatistics. PutColormap writes what ColormapOf
 * reads, and its result says whether anything was lost. AddExtras hides the remaining properties
 * in the property sets of the bands, where TakeExtras finds them under the same names and removes
 * them. Nothing is kept here between calls: all state is in the band or the property set that is
 * passed.
 */
#include "Modules/geodatabase/bandObjects.h"
#include <algorithm>
#include <cmath>
#include <numeric>
#include "pixelops/pixelops.h"
#include "storage/geodatabase/tableRows.h"

inline namespace tessarin {

using namespace rasterRows;

namespace {

// A single bin with the count -1 means the same as no bins at all.
bool hasNoHistogram(const QvStatistics& statistics) {
    return statistics.histogram.empty() || (statistics.histogram.size() == 1 && statistics.histogram[0] == -1);
}

const QvStatistics* storedStatistics(const PloxRasterBandIO& band) {
    const QvStatistics* statistics = band.hasStats() ? band.getStatsAndHistogram() : nullptr;
    // Statistics without a histogram come from elsewhere, and have no pixel count.
    return statistics && (statistics->pixelCount > 0 || hasNoHistogram(*statistics)) ? statistics : nullptr;
}

// Copies a one-dimensional array whose lower bound is 0. T must be the type of its elements, as
// the data is cast without a check. If there is no array or it cannot be accessed, `data` stays
// null and the result is empty.
template <class T> std::vector<T> valuesOf(const Variant& array) {
    void* data = nullptr;
    int32_t last = -1;
    if (array.Array() && SUCCEEDED(SafeArrayGetUBound(array.Array(), 1, &last))) SafeArrayAccessData(array.Array(), &data);
    if (!data) return {};
    const std::vector<T> values(static_cast<T*>(data), static_cast<T*>(data) + last + 1);
    SafeArrayUnaccessData(array.Array());
    return values;
}

}

// In these values, the bits above the lowest three are the number of bits of a pixel: 65 >> 3 = 8
// and 129 >> 3 = 16. HistogramOf relies on this. Pixels of 2 bits get the same type as those of 4.
int32_t EnginePixelType(rstPixelType type) {
    switch (type) {
        case rstPixelU1: return 8;
        case rstPixelU2: case rstPixelU4: return 32;
        case rstPixelU8: return 64;
        case rstPixelS8: return 65;
        case rstPixelU16: return 128;
        case rstPixelS16: return 129;
        case rstPixelU32: return 256;
        case rstPixelS32: return 257;
        case rstPixelF32: return 258;
        case rstPixelF64: return 512;
        default: return 0;
    }
}

QV_INTERPOLATION_TYPE PyramidInterpolation(rstResamplingTypes method) {
    switch (method) {
        // Majority goes with nearest because both only give values that occur in the raster, as
        // classes need. Bilinear would mix them into new ones.
        case rstResampleUnknown: case rstResampleNearest: case rstResampleMajority: return QV_INTERPOLATION_NEAREST;
        case rstResampleCubic: return QV_INTERPOLATION_CUBIC;
        default: return QV_INTERPOLATION_BILINEAR;
    }
}

ComPtr<IRasterStatistics> StatisticsOf(const PloxRasterBandIO& band) {
    const QvStatistics* stored = storedStatistics(band);
    // The negated comparison also rejects NaN. A maximum below the minimum is what PutStatistics
    // stores when a band only has a histogram, which HistogramOf still returns.
    if (!stored || !(stored->minimum <= stored->maximum)) return nullptr;
    ComPtr<IRasterStatistics> statistics;
    check(HxCreateInstance(CLSID_RasterStatistics, statistics));
    statistics->put_Minimum(stored->minimum);
    statistics->put_Maximum(stored->maximum);
    statistics->put_Mean(stored->mean);
    statistics->put_StandardDeviation(stored->standardDeviation);
    if (stored->ignoreValues.empty()) return statistics;
    Variant values;
    const SAFEARRAYBOUND bound{uint32_t(stored->ignoreValues.size()), 0};
    values.parray = SafeArrayCreate(VT_R8, 1, &bound);
    if (!values.parray) throw ComError(E_OUTOFMEMORY);
    // From here on the variant holds an array, so it is also the one to release it if the next
    // call throws.
    values.vt = VT_ARRAY | VT_R8;
    void* data = nullptr;
    check(SafeArrayAccessData(values.parray, &data));
    std::copy(stored->ignoreValues.begin(), stored->ignoreValues.end(), static_cast<double*>(data));
    // Accessing the array locks it, and a locked array cannot be destroyed, so the lock ends
    // before the variant is passed on.
    SafeArrayUnaccessData(values.parray);
    statistics->put_IgnoredValues(values);
    return statistics;
}

ComPtr<IRasterHistogram> HistogramOf(const PloxRasterBandIO& band) {
    const QvStatistics* stored = storedStatistics(band);
    if (!stored || hasNoHistogram(*stored)) return nullptr;
    // The limits default to the stored minimum and maximum. Only unique bins and complete tables
    // give better ones.
    const int32_t count = int32_t(stored->histogram.size()), type = band.getPixelType();
    double low = stored->minimum, high = stored->maximum;
    if (stored->binFunction == QV_BIN_UNIQUE) {  // bins of small pixel types begin at the type's smallest value
        // Each bin is centred on a whole number, so the range begins half a unit below the first
        // one. With 256 bins, unsigned 8 bit pixels give -0.5 to 255.5 and signed ones -128.5 to
        // 127.5. Wider types begin at the stored minimum.
        low = (type >> 3 > 8 ? stored->minimum : type == EnginePixelType(rstPixelS8) ? -128 : 0) - 0.5;
        high = low + count;
    } else if (stored->binFunction == QV_BIN_TABLE && count > 1 && int32_t(stored->binTable.size()) == count) {
        // The table contains upper limits, evenly spaced.
        high = stored->binTable.back();
        // The lower limit of the first bin is not in the table, so it is derived from the width of
        // the others. Upper limits 10, 20, 30 and 40 give a width of (40 - 10) / 3 = 10 and a
        // range from 0 to 40. A single bin would divide by zero, hence the condition above.
        low = stored->binTable[0] - (high - stored->binTable[0]) / (count - 1);
    }
    ComPtr<IRasterHistogram2> histogram;
    check(HxCreateInstance(CLSID_RasterHistogram, histogram));
    // A histogram that the object refuses counts as none and is no error.
    return SUCCEEDED(histogram->Define(count, low, high, nullptr, stored->histogram.data())) ? query<IRasterHistogram>(histogram) : nullptr;
}

void PutStatistics(PloxRasterBandIO& band, IRasterStatistics* statistics, IRasterHistogram* histogram) {
    VARIANT_BOOL isValid = VARIANT_FALSE;
    if (statistics) statistics->get_IsValid(&isValid);
    const auto bins = query<IHistogramBinRanges>(histogram);
    Variant countArray;
    int32_t count = 0;
    if (bins) bins->get_Count(&count), histogram->get_Counts(countArray.Out());
    const std::vector<double> counts = valuesOf<double>(countArray);
    // Bins and counts that do not match cannot be assigned to each other, so the histogram is then
    // treated as missing. This also happens if the counts could not be read.
    if (count != int32_t(counts.size())) count = 0;
    if (!isValid && count < 1) {
        // With neither statistics nor a histogram, clearing the flag is enough to make the band
        // have none.
        band.record().bandFlags &= ~QV_BAND_STATISTICS;
        return;
    }
    ComPtr<IRasterStatistics> emptyStatistics;  // its maximum lies below its minimum
    check(HxCreateInstance(CLSID_RasterStatistics, emptyStatistics));
    // Also called when there is only a histogram, so that older statistics do not remain beside
    // it. StatisticsOf recognises the empty ones by their limits.
    band.setStats(isValid ? statistics : emptyStatistics.get());
    QvStatistics& stored = *band.allocStats();
    if (Variant ignored; isValid && statistics->get_IgnoredValues(ignored.Out()) == S_OK) {
        if (ignored.IsNumeric()) band.addIgnoreValue(double(ignored));
        // Ignored values come as one number or as an array. The loop needs no upper bound: it ends
        // at the first index that cannot be read, or at an element that is no number.
        for (int32_t i = 0; ignored.Array(); ++i) {
            Variant value;
            if (FAILED(GetSafeArrayElement(ignored, i, value)) || !value.IsNumeric()) break;
            band.addIgnoreValue(double(value));
        }
    }
    if (count < 1) return;
    std::vector<double> limits(counts.size());
    for (int32_t i = 0; i < count; ++i) {
        double low = 0;
        // Only the upper limits are kept. HistogramOf calculates the lowest limit from their
        // spacing, so bins of unequal width do not get their first limit back exactly.
        check(bins->GetRange(i, &low, &limits[size_t(i)]));
    }
    // The width of a bin cannot be derived from a table with one limit, so a single bin is not
    // stored as a table.
    band.setStatsHistogram(count > 1 ? QV_BIN_TABLE : QV_BIN_EQUAL, count, limits.data(), counts.data());
    // storedStatistics drops a histogram whose pixel count is 0, so even one with empty bins, or
    // with a sum of 0.4, gets 1. The cap keeps the sum within 64 bits, as converting a larger
    // double would be undefined.
    stored.pixelCount = std::max<int64_t>(1, int64_t(std::min(std::accumulate(counts.begin(), counts.end(), 0.0), 9e18)));
}

// Colours: red in the low byte, then green, blue and opacity, which is also the engine's order of bytes.

ComPtr<IRasterColormap> ColormapOf(const PloxRasterBandIO& band) {
    const RasterColormap* stored = band.hasColormap() ? band.getColormap() : nullptr;
    // `type` is the number of parts of each colour. Fewer than three are not a colour with red,
    // green and blue.
    if (!stored || stored->entries < 1 || stored->type < 3) return nullptr;
    Variant colors;
    const SAFEARRAYBOUND bound{uint32_t(stored->entries), 0};
    colors.parray = SafeArrayCreate(VT_I4, 1, &bound);
    if (!colors.parray) throw ComError(E_OUTOFMEMORY);
    colors.vt = VT_ARRAY | VT_I4;
    void* data = nullptr;
    check(SafeArrayAccessData(colors.parray, &data));
    const int32_t width = stored->dataType ? 2 : 1;  // the high byte is the second one
    for (int32_t i = 0; i < stored->entries; ++i) {
        // Begins opaque, so that colours with only three parts stay so. A fourth part replaces the
        // opacity.
        uint32_t color = 0xFF000000;
        for (int32_t part = 0; part < stored->type; ++part) {
            // Takes the high byte of each part. In entry 2 of a map with three parts of two bytes,
            // green is at (2 * 3 + 1) * 2 + 1 = 15.
            const uint32_t value = stored->data[size_t((i * stored->type + part) * width + width - 1)];
            color = (color & ~(0xFFu << 8 * part)) | value << 8 * part;
        }
        static_cast<uint32_t*>(data)[i] = color;
    }
    SafeArrayUnaccessData(colors.parray);
    ComPtr<IRasterColormap> colormap;
    check(HxCreateInstance(CLSID_RasterColormap, colormap));
    check(colormap->put_Colors(colors));
    return colormap;
}

bool PutColormap(PloxRasterBandIO& band, IRasterColormap* colormap) {
    Variant colors, values;
    ComPtr<IStringArray> names;
    if (colormap) colormap->get_Colors(colors.Out());
    const std::vector<int32_t> packed = valuesOf<int32_t>(colors);
    // Also the case if `colormap` is null. True, as there is nothing that the engine could not
    // represent.
    if (packed.empty()) {
        band.setColormap(nullptr);
        return true;
    }
    const bool hasValues = colormap->get_Values(values.Out()) == S_OK && values.Array();
    const auto classes = query<IRasterColormapClasses>(colormap);
    // Explicit values and class names have no place in the engine's colormap. Values make it
    // incomplete even if they are 0, 1, 2 and so on.
    bool isComplete = !hasValues && !(classes && classes->get_ClassNames(&names) == S_OK && names);
    quv::RasterColormap stored;
    stored.type = 4;
    for (size_t i = 0; i < packed.size(); ++i) {
        double value = double(i);
        if (hasValues) {
            Variant element;
            GetSafeArrayElement(values, int32_t(i), element);
            // -1 lets the check below skip an element that is no number.
            value = element.IsNumeric() ? double(element) : -1;
        }
        // Skips negative and fractional values, NaN and those above 65535. The limit also bounds
        // the size of the table, as that depends on the largest value and not on the number of
        // colours.
        if (!(value >= 0 && value <= 65535) || value != std::floor(value)) {
            isComplete = false;
            continue;
        }
        const size_t entry = size_t(value);
        // Grows up to this value and fills gaps with zeros, which is transparent black. A first
        // value of 5 gives 24 bytes, with entries 0 to 4 empty. If a value occurs twice, the later
        // colour wins.
        if (stored.data.size() < 4 * entry + 4) stored.data.resize(4 * entry + 4);
        for (int part = 0; part < 4; ++part) stored.data[4 * entry + size_t(part)] = uint8_t(uint32_t(packed[i]) >> 8 * part);
    }
    // If all values were skipped, one transparent entry remains, so that the colormap is not
    // empty.
    if (stored.data.empty()) stored.data.resize(4);
    stored.entries = int32_t(stored.data.size() / 4);
    band.setColormap(&stored);
    return isComplete;
}

// Extras

namespace {

constexpr BSTR bandPropertiesName = L"BandProperties"_bstr;

struct ExtraNames {
    BSTR noData = L"StoredNoData"_bstr, representation = L"StoredRepresentation"_bstr, colormap = L"StoredColormap"_bstr;
    BSTR noGrid = L"StoredWithoutGrid"_bstr;
    BSTR skipFactorX = L"StoredSkipFactorX"_bstr, skipFactorY = L"StoredSkipFactorY"_bstr;
    BSTR cellWidth = L"CellWidth"_bstr, cellHeight = L"CellHeight"_bstr;  // also read by the storage engine
};
constexpr ExtraNames names;

// Null if there are no key properties, no such property, or something in it that is not an array.
ComPtr<IArray> bandSets(IPropertySet* keyProperties) {
    Variant value;
    return keyProperties && keyProperties->GetProperty(bandPropertiesName, value.Out()) == S_OK ? query<IArray>(value.Object()) : nullptr;
}

}

std::vector<BandExtras> TakeExtras(IPropertySet* keyProperties, int32_t bands, bool isLine) {
    std::vector<BandExtras> result(size_t(std::max(bands, 0)));
    const ComPtr<IArray> sets = bandSets(keyProperties);
    int32_t count = 0, callerProperties = 0;
    if (sets) sets->get_Count(&count);
    // Also visits sets beyond the number of bands, whose extras are removed as well but go to
    // `unused`.
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> element;
        sets->get_Element(i, &element);
        const auto set = query<IPropertySet>(element);
        if (!set) continue;
        // Reads and removes in one step, so that what remains in the set afterwards belongs to the
        // caller. A missing property gives an empty variant.
        const auto take = [&](BSTR name) {
            Variant value;
            if (set->GetProperty(name, value.Out()) != S_OK) return Variant();
            set->RemoveProperty(name);
            return value;
        };
        const auto number = [&](BSTR name, double defaultValue) {
            const Variant value = take(name);
            return value.IsNumeric() ? double(value) : defaultValue;
        };
        BandExtras unused, &extras = size_t(i) < result.size() ? result[size_t(i)] : unused;
        extras.noData = take(names.noData);
        // Clamped before the cast, so that no stored number gives a value outside -1 to 1.
        extras.representation = rstRepresentationType(std::clamp(number(names.representation, -1), -1.0, 1.0));
        extras.colormap = query<IRasterColormap>(take(names.colormap).Object());
        // The property only exists if there is no grid, so rasters without extras have one.
        extras.hasGrid = take(names.noGrid).IsEmpty();
        extras.skipFactorX = int32_t(std::clamp(number(names.skipFactorX, 1), 1.0, 1e9));
        extras.skipFactorY = int32_t(std::clamp(number(names.skipFactorY, 1), 1.0, 1e9));
        if (isLine && i == 0) {  // elsewhere, properties with these names are the caller's
            extras.cellWidth = number(names.cellWidth, 0);
            extras.cellHeight = number(names.cellHeight, 0);
        }
        int32_t properties = 0;
        set->get_Count(&properties);
        callerProperties += properties;
    }
    if (sets && callerProperties == 0) keyProperties->RemoveProperty(bandPropertiesName);  // the list contained only extras
    return result;
}

std::vector<BandExtras> ExtrasOf(const PloxRasterAttr& raster) {
    ComPtr<IPropertySet> liveProperties, properties;
    raster.getKeyProps(&liveProperties);
    if (!liveProperties) return std::vector<BandExtras>(size_t(raster.getNumBands()));
    // TakeExtras removes what it reads. Without the clone, the raster itself would lose its
    // extras.
    check(CloneAs(liveProperties.get(), &properties));
    const QvRasterBand& record = raster.getRasterBand(0)->record();
    return TakeExtras(properties.get(), raster.getNumBands(), record.width == 1 || record.height == 1);
}

std::vector<Variant> noDataOf(const std::vector<BandExtras>& bands) {
    std::vector<Variant> values;
    for (const BandExtras& band : bands) values.push_back(band.noData);
    return values;
}

// Writes only values that differ from the defaults, which TakeExtras returns for missing ones. It
// does not delete older extras, so these must have been taken out before: otherwise a value that
// is back at its default would keep its old property.
void AddExtras(IPropertySet* keyProperties, const std::vector<BandExtras>& extras) {
    ComPtr<IArray> sets = bandSets(keyProperties);
    if (!sets) {
        check(HxCreateInstance(CLSID_PersistableArray, sets));
        // The list is attached first and filled below, which relies on the property holding this
        // object and not a copy.
        check(keyProperties->SetProperty(bandPropertiesName, Variant(sets)));
    }
    int32_t count = 0;
    // Appends empty sets until each band has one, as the position in the list is the band.
    // Existing sets stay, with the caller's properties in them.
    for (sets->get_Count(&count); size_t(count) < extras.size(); ++count) {
        ComPtr<IPropertySet> empty;
        check(HxCreateInstance(CLSID_PropertySet, empty));
        check(sets->Add(empty.get()));
    }
    for (size_t i = 0; i < extras.size(); ++i) {
        ComPtr<IUnknown> element;
        sets->get_Element(int32_t(i), &element);
        const auto set = query<IPropertySet>(element);
        if (!set) throw ComError(E_FAIL);
        const auto put = [&](bool isSet, BSTR name, const Variant& value) {
            if (isSet) check(set->SetProperty(name, value));
        };
        const BandExtras& band = extras[i];
        put(!band.noData.IsEmpty(), names.noData, band.noData);
        put(band.representation != rstRepresentationUnknown, names.representation, Variant(int32_t(band.representation)));
        put(bool(band.colormap), names.colormap, Variant(band.colormap));
        put(!band.hasGrid, names.noGrid, Variant(true));
        put(band.skipFactorX > 1, names.skipFactorX, Variant(band.skipFactorX));
        put(band.skipFactorY > 1, names.skipFactorY, Variant(band.skipFactorY));
        put(band.cellWidth > 0, names.cellWidth, Variant(band.cellWidth));
        put(band.cellHeight > 0, names.cellHeight, Variant(band.cellHeight));
    }
}

}
