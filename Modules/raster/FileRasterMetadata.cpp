// What a file holds beside its pixels: statistics, colours, key properties, attribute table. It lies in the file or in its .aux.xml, in the
// items that GDAL's own tools know where there are such.
#include <algorithm>
#include <cmath>
#include <cstring>
#include "Modules/raster/FileRasterDataset.h"
#include "Modules/raster/gdal/GdalPlace.h"
#include "Modules/raster/gdal/GdalSideCar.h"
#include "Modules/raster/gdal/ImageTags.h"
#include "frame/frame.h"
#include "paths/PathStrings.h"
#include "pixelops/pixelops.h"
#include "util/RasterDB.h"

inline namespace tessarin {

namespace {

constexpr const char* numberFormat = "%.17g";

bool readNumber(GDALRasterBand* band, const char* name, double& value) {
    const char* text = band->GetMetadataItem(name);
    if (text) value = CPLAtof(text);
    return text != nullptr;
}

void writeNumber(GDALRasterBand* band, const char* name, double value, bool known = true) {
    band->SetMetadataItem(name, known ? CPLSPrintf(numberFormat, value) : nullptr);
}

// Statistics

ComPtr<IRasterStatistics> readStatistics(GDALRasterBand* band) {
    double minimum, maximum, mean, deviation = -1, factorX = 1, factorY = 1;
    ComPtr<IRasterStatistics> statistics;
    if (const char* state = band->GetMetadataItem("Statistics", ownDomain); state && EQUAL(state, "none")) return {};
    if (!readNumber(band, "STATISTICS_MINIMUM", minimum) || !readNumber(band, "STATISTICS_MAXIMUM", maximum)
        || FAILED(HxCreateInstance(CLSID_RasterStatistics, statistics)))
        return {};
    const char* approximate = band->GetMetadataItem("STATISTICS_APPROXIMATE");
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

void writeStatistics(GDALRasterBand* band, IRasterStatistics* statistics) {
    VARIANT_BOOL valid = VARIANT_FALSE;
    if (statistics) statistics->get_IsValid(&valid);
    double minimum = 0, maximum = 0, mean = 0, deviation = -1;
    int32_t factorX = 1, factorY = 1;
    Variant ignored;
    if (valid) {
        statistics->get_Minimum(&minimum);
        statistics->get_Maximum(&maximum);
        statistics->get_Mean(&mean);
        statistics->get_StandardDeviation(&deviation);
        statistics->get_SkipFactorX(&factorX);
        statistics->get_SkipFactorY(&factorY);
        statistics->get_IgnoredValues(ignored.Out());
    }
    // IMAGINE files do not forget an item that is set to nothing: it is back when they are opened again. A side-car hides none of the file.
    GDALDataset* const dataset = band->GetDataset();
    const GDALDriver* driver = dataset->GetDriver();
    const bool forgets = dataset->GetAccess() == GA_Update && !(driver && EQUAL(driver->GetDescription(), "HFA"));
    if (!forgets || band->GetMetadataItem("Statistics", ownDomain))
        band->SetMetadataItem("Statistics", forgets ? nullptr : valid ? "known" : "none", ownDomain);
    const bool sampled = factorX > 1 || factorY > 1;
    writeNumber(band, "STATISTICS_MINIMUM", minimum, valid);
    writeNumber(band, "STATISTICS_MAXIMUM", maximum, valid);
    writeNumber(band, "STATISTICS_MEAN", mean, valid && deviation >= 0);
    writeNumber(band, "STATISTICS_STDDEV", deviation, valid && deviation >= 0);
    writeNumber(band, "STATISTICS_SKIPFACTORX", factorX, valid);
    writeNumber(band, "STATISTICS_SKIPFACTORY", factorY, valid);
    band->SetMetadataItem("STATISTICS_APPROXIMATE", valid && sampled ? "YES" : nullptr);
    band->SetMetadataItem("STATISTICS_VALID_PERCENT", nullptr);
    ComPtr<IPropertySet> set;
    if (!ignored.IsEmpty() && SUCCEEDED(HxCreateInstance(CLSID_PropertySet, set))) set->SetProperty(L"Values"_bstr, ignored);
    if (set || band->GetMetadataItem("IgnoredValues", ownDomain))
        band->SetMetadataItem("IgnoredValues", set ? saveToText(set.get()).c_str() : nullptr, ownDomain);
}

ComPtr<IRasterHistogram> readHistogram(GDALRasterBand* band) {
    double minimum = 0, maximum = 0;
    int count = 0;
    GUIntBig* bins = nullptr;
    std::vector<double> counts;
    if (band->GetDefaultHistogram(&minimum, &maximum, &count, &bins, FALSE, nullptr, nullptr) == CE_None && count > 0)
        counts.assign(bins, bins + count);
    else if (const char* shown = band->GetMetadataItem(GdalSideCar::histogramItem, ownDomain)) {
        const CPLStringList numbers(CSLTokenizeString(shown));
        for (int i = 0; i < numbers.size(); ++i) (i == 0 ? minimum : i == 1 ? maximum : counts.emplace_back()) = CPLAtof(numbers[i]);
    }
    CPLFree(bins);
    ComPtr<IRasterHistogram2> histogram;
    if (counts.empty() || FAILED(HxCreateInstance(CLSID_RasterHistogram, histogram))
        || FAILED(histogram->Define(int32_t(counts.size()), minimum, maximum, nullptr, counts.data())))
        return {};
    return query<IRasterHistogram>(histogram);
}

void writeHistogram(GDALRasterBand* band, IRasterHistogram* histogram) {
    const auto bins = query<IHistogramBinRanges>(histogram);
    Variant counts;
    int32_t count = 0;
    double low = 0, high = 0, unused;
    if (bins) bins->get_Count(&count);
    if (count > 0) bins->GetRange(0, &low, &unused), bins->GetRange(count - 1, &unused, &high), histogram->get_Counts(counts.Out());
    void* data = nullptr;
    if (counts.Array()) SafeArrayAccessData(counts.Array(), &data);
    std::vector<GUIntBig> whole;
    for (int32_t i = 0; data && i < count; ++i)
        whole.push_back(GUIntBig(std::llround(std::clamp(static_cast<double*>(data)[i], 0.0, 9e18))));
    if (whole.empty()) whole.push_back(0), low = 0, high = 1;  // GDAL has no way to take one away
    band->SetDefaultHistogram(low, high, int(whole.size()), whole.data());
}

// Colormaps

ComPtr<IRasterColormap> readColormap(GDALRasterBand* band) {
    if (const char* own = band->GetMetadataItem("Colormap", ownDomain))
        return *own ? query<IRasterColormap>(loadFromText(own)) : ComPtr<IRasterColormap>();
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

// GDAL's table holds a colour for each value from 0 on, of unsigned pixels up to 16 bits; whatever is more goes into an item of our own.
void writeColormap(GDALRasterBand* band, IRasterColormap* colormap, rstPixelType type) {
    Variant colors, values;
    bool complete = true;
    if (colormap) {
        colormap->get_Colors(colors.Out());
        complete = colormap->get_Values(values.Out()) != S_OK || !values.Array();
        ComPtr<IStringArray> names;
        if (const auto classes = query<IRasterColormapClasses>(colormap); classes && classes->get_ClassNames(&names) == S_OK && names)
            complete = false;
    }
    GDALColorTable table;
    int32_t last = -1;
    void *data = nullptr, *valueData = nullptr;
    if (colors.Array()) SafeArrayGetUBound(colors.Array(), 1, &last), SafeArrayAccessData(colors.Array(), &data);
    VARTYPE valueType = VT_EMPTY;
    if (values.Array()) SafeArrayGetVartype(values.Array(), &valueType), SafeArrayAccessData(values.Array(), &valueData);
    const int32_t limit = type == rstPixelU16 ? 65535 : 255;
    for (int32_t i = 0; i <= last; ++i) {
        const uint32_t color = static_cast<uint32_t*>(data)[i];
        double value = i;
        if (valueData) {
            Variant one;
            GetSafeArrayElement(values, i, one);
            value = one.IsNumeric() ? double(one) : -1;
        }
        if (value < 0 || value > limit || value != std::floor(value)) { complete = false; continue; }
        const GDALColorEntry entry{short(color & 255), short(color >> 8 & 255), short(color >> 16 & 255), short(color >> 24 & 255)};
        table.SetColorEntry(int(value), &entry);
    }
    const bool taken = type <= rstPixelU8 || type == rstPixelU16;
    if (taken) {
        const QuietGdal quiet;
        complete &= band->SetColorTable(last >= 0 ? &table : nullptr) == CE_None;
    }
    GDALDataset& dataset = *band->GetDataset();
    const GDALDriver* driver = dataset.GetDriver();
    // Some take them, and write none.
    const bool forgets = dataset.GetRasterCount() > 1 || (driver && EQUAL(driver->GetDescription(), "ENVI"));
    const bool whole = taken && complete && !forgets && dataset.GetAccess() == GA_Update;
    if (!whole || band->GetMetadataItem("Colormap", ownDomain))
        band->SetMetadataItem("Colormap", whole ? nullptr : colormap ? saveToText(colormap).c_str() : "", ownDomain);
}

ComPtr<IPropertySet> setOf(char** items) {
    ComPtr<IPropertySet> set;
    if (!items || !*items || FAILED(HxCreateInstance(CLSID_PropertySet, set))) return {};
    for (; *items; ++items) {
        char* key = nullptr;
        const char* value = CPLParseNameValue(*items, &key);
        if (key && value) set->SetProperty(BString(String(key)), Variant(String(value)));
        CPLFree(key);
    }
    return set;
}

constexpr const wchar_t* madeByBase[] = {L"KIND", L"BAND_COUNT", L"HAS_TABLE", L"HAS_XFORM"};

}

HRESULT FileRasterDataset::look(const std::function<HRESULT(GDALDataset&)>& work) {
    return slices ? file->LookBeside(sliceShape(), work) : file->Look(work);
}

HRESULT FileRasterDataset::alter(const std::function<CPLErr(GDALDataset&)>& work, bool writeAgain) {
    return slices ? file->AlterBeside(sliceShape(), work) : file->Alter(work, writeAgain);
}

// The file may have been replaced by one with fewer bands.
void FileRasterDataset::lookAtBand(int32_t band, const std::function<void(GDALRasterBand*)>& work) {
    if (!file) return;
    look([&](GDALDataset& dataset) -> HRESULT {
        if (band >= dataset.GetRasterCount()) return E_FAIL;
        work(dataset.GetRasterBand(band + 1));
        return S_OK;
    });
}

void FileRasterDataset::LoadStatistics(int32_t band, ComPtr<IRasterStatistics>& statistics) {
    lookAtBand(band, [&](GDALRasterBand* own) { statistics = readStatistics(own); });
}

void FileRasterDataset::LoadHistogram(int32_t band, ComPtr<IRasterHistogram>& histogram) {
    lookAtBand(band, [&](GDALRasterBand* own) { histogram = readHistogram(own); });
}

void FileRasterDataset::LoadColormap(int32_t band, ComPtr<IRasterColormap>& colormap) {
    lookAtBand(band, [&](GDALRasterBand* own) { colormap = readColormap(own); });
}

HRESULT FileRasterDataset::BandChanged(int32_t band, uint32_t change) {
    if (change & StoredRasterBand::NoDataChange) tellNoData();
    return StoredRasterDataset::BandChanged(band, change);
}

void FileRasterDataset::tellNoData() {
    std::vector<std::optional<double>> values;
    for (StoredRasterBand* band : storedBands) {
        const Variant value = band->StoredNoData();
        values.push_back(value.IsNumeric() ? std::optional(double(value)) : std::nullopt);
    }
    if (file) file->SetNoData(values);
}

void FileRasterDataset::StoreChanges() { guarded([this] { return storeAll(); }); }  // whoever asks goes on with his own work

HRESULT FileRasterDataset::storeAll() {
    const std::lock_guard alone(storing);
    const HRESULT slicesStored = slices ? storeSlices() : S_OK;
    {
        std::lock_guard guard(lock);
        if (!file || (!std::exchange(hasChanges, false) && !canTakeSupportData)) return slicesStored;
    }
    struct BandState {
        uint32_t changes;
        BString name;
        ComPtr<IRasterStatistics> statistics;
        ComPtr<IRasterHistogram> histogram;
        ComPtr<IRasterColormap> colormap;
        rstRepresentationType representation = rstRepresentationContinuous;
        std::optional<double> noData;
    };
    std::vector<BandState> states;
    uint32_t any = 0;
    for (StoredRasterBand* band : storedBands) {
        BandState& state = states.emplace_back();
        state.changes = band->TakeChanges();
        any |= state.changes;
        if (state.changes & StoredRasterBand::NameChange) band->get_Bandname(&state.name);
        if (state.changes & StoredRasterBand::StatisticsChange) band->get_Statistics(&state.statistics);
        if (state.changes & StoredRasterBand::HistogramChange) band->get_Histogram(&state.histogram);
        if (state.changes & StoredRasterBand::ColormapChange) band->get_Colormap(&state.colormap);
        band->get_RepresentationType(&state.representation);
        const Variant value = band->StoredNoData();
        if (value.IsNumeric()) state.noData = double(value);
    }
    std::string properties;
    std::vector<std::pair<double, double>> packing(storedBands.size(), {1, 0});
    bool storeProperties = false, storeSupportData = false;
    {
        std::lock_guard guard(lock);
        storeProperties = std::exchange(propertiesChanged, false);
        ComPtr<IPropertySet> own;
        for (size_t i = 0; storeProperties && i < packing.size(); ++i)
            if (bandProperties(int32_t(i), own, false) == S_OK) {
                Variant scale, offset;
                own->GetProperty(BString(RasterDB::c_name_Scale), scale.Out());
                own->GetProperty(BString(RasterDB::c_name_Offset), offset.Out());
                packing[i] = {scale.IsNumeric() ? double(scale) : 1, offset.IsNumeric() ? double(offset) : 0};
            }
        own.reset();
        if (storeProperties && SUCCEEDED(CloneAs(propertySet.get(), &own)) && own) {
            for (const wchar_t* name : madeByBase) own->RemoveProperty(BString(name));
            properties = saveToText(own.get());
        }
    }
    const String radar = canTakeSupportData && supportData ? static_cast<RadarSupportData*>(supportData.get())->Save() : storedSupportData;
    storeSupportData = radar != storedSupportData;
    storedSupportData = radar;
    if (!any && !storeProperties && !storeSupportData) return slicesStored;

    const auto sameNoData = [](const std::optional<double>& one, const std::optional<double>& other) {
        return one == other || (one && other && std::isnan(*one) && std::isnan(*other));
    };
    // A TIFF has one value for all bands.
    const bool sameForAll = format == L"IMAGINE Image" || std::all_of(states.begin(), states.end(), [&](const BandState& state) {
                                return sameNoData(state.noData, states[0].noData);
                            });
    const HRESULT stored = alter([&](GDALDataset& dataset) {
        CPLErr result = CE_None;
        // Each driver keeps something else beside a file that is not updated: there our own items count, and GDAL's are for other programs.
        const bool updates = dataset.GetAccess() == GA_Update, ownNoData = updates && sameForAll;
        std::optional<QuietGdal> quiet;
        if (!updates) quiet.emplace();
        for (size_t i = 0; i < states.size(); ++i) {
            const BandState& state = states[i];
            GDALRasterBand* band = dataset.GetRasterBand(int(i) + 1);
            if (!band) break;
            if (storeProperties && (band->GetScale() != packing[i].first || band->GetOffset() != packing[i].second)) {
                const QuietGdal hidden;  // where the format has no place for them they are among the properties
                band->SetScale(packing[i].first);
                band->SetOffset(packing[i].second);
            }
            if (state.changes & StoredRasterBand::NameChange) {
                const std::string text = String(state.name).ToUtf8();
                band->SetDescription(text.c_str());
                if (!updates || band->GetMetadataItem("Name", ownDomain))
                    band->SetMetadataItem("Name", updates ? nullptr : text.c_str(), ownDomain);
                if (String(state.name) == L"Alpha") band->SetColorInterpretation(GCI_AlphaBand);  // for other programs, which mask with it
            }
            if (state.changes & StoredRasterBand::StatisticsChange) writeStatistics(band, state.statistics.get());
            if (state.changes & StoredRasterBand::HistogramChange) writeHistogram(band, state.histogram.get());
            if (state.changes & StoredRasterBand::ColormapChange) writeColormap(band, state.colormap.get(), pixelType);
            if (state.changes & StoredRasterBand::RepresentationChange)
                band->SetMetadataItem("LAYER_TYPE", state.representation == rstRepresentationThematic ? "thematic" : "athematic");
            if (any & StoredRasterBand::NoDataChange) {
                band->SetMetadataItem("NoData",
                                      ownNoData      ? nullptr
                                      : state.noData ? CPLSPrintf(numberFormat, *state.noData)
                                                     : "",
                                      ownDomain);
                if (!updates && sameForAll && state.noData) band->SetNoDataValue(*state.noData);
                else if (ownNoData && state.noData) result = std::max(result, band->SetNoDataValue(*state.noData));
                else if (int has = FALSE; band->GetNoDataValue(&has), has) band->DeleteNoDataValue();
            }
        }
        if (storeProperties) dataset.SetMetadataItem("KeyProperties", properties.empty() ? nullptr : properties.c_str(), ownDomain);
        if (storeSupportData) {
            std::string text = radar.ToUtf8();
            char* items[] = {text.data(), nullptr};
            result = std::max(result, dataset.SetMetadata(text.empty() ? nullptr : items, "json:RADAR"));
        }
        return result;
    }, any & StoredRasterBand::ColormapChange);
    // Whoever measures a raster has the result, also where nothing can be stored beside it.
    const bool measured = !storeProperties && !storeSupportData
                          && !(any & ~uint32_t(StoredRasterBand::StatisticsChange | StoredRasterBand::HistogramChange));
    return FAILED(slicesStored) ? slicesStored : measured && stored == STG_E_ACCESSDENIED ? S_OK : stored;
}

// Key properties

HRESULT FileRasterDataset::get_PropertySet(IPropertySet** properties) {
    std::lock_guard guard(lock);
    const bool fresh = !propertySet;
    RETURN_IF_FAILED(StoredRasterDataset::get_PropertySet(properties));
    if (!fresh || !file) return S_OK;
    std::string stored;
    std::vector<std::pair<double, double>> packing;
    look([&](GDALDataset& dataset) {
        const char* text = dataset.GetMetadataItem("KeyProperties", ownDomain);
        for (GDALRasterBand* band : dataset.GetBands()) packing.emplace_back(band->GetScale(), band->GetOffset());
        return stored = text ? text : "", S_OK;
    });
    const auto putPacking = [&] {
        ComPtr<IPropertySet> ofBand;
        for (size_t i = 0; i < std::min(packing.size(), storedBands.size()); ++i)
            if (packing[i] != std::pair(1.0, 0.0) && bandProperties(int32_t(i), ofBand, true) == S_OK) {
                ofBand->SetProperty(BString(RasterDB::c_name_Scale), Variant(packing[i].first));
                ofBand->SetProperty(BString(RasterDB::c_name_Offset), Variant(packing[i].second));
            }
        return S_OK;
    };
    const auto own = query<IPropertySet>(loadFromText(stored.empty() ? nullptr : stored.c_str()));
    Variant names, values;
    if (!own || FAILED(own->GetAllProperties(names.Out(), values.Out())) || !names.Array()) return putPacking();
    int32_t last = -1;
    void *name = nullptr, *value = nullptr;
    SafeArrayGetUBound(names.Array(), 1, &last);
    SafeArrayAccessData(names.Array(), &name);
    SafeArrayAccessData(values.Array(), &value);
    for (int32_t i = 0; i <= last; ++i) (*properties)->SetProperty(static_cast<BSTR*>(name)[i], static_cast<VARIANT*>(value)[i]);
    return putPacking();
}

// Behind what was set, an image answers its own items.
HRESULT FileRasterDataset::GetProperty(BSTR key, VARIANT* value) {
    const HRESULT found = StoredRasterDataset::GetProperty(key, value);
    if (found == S_OK || !file || !value || !key) return found;
    const String name(key);
    const bool isThermal = name.BeginsWithNoCase(L"FLIR:"), isPacketItem = name.BeginsWithNoCase(L"XMP:");
    std::string packet;
    String text;
    bool has = false;
    file->Look([&](GDALDataset& dataset) {
        if (isThermal || name.BeginsWithNoCase(L"EXIF_")) {
            const CPLStringList tags = readImageTags(dataset, isThermal ? "FLIR" : "EXIF");
            const char* stored = tags.FetchNameValue((isThermal ? name.Mid(5) : name).ToUtf8().c_str());
            if (stored) text = String(stored), has = true;
        } else if (char** stored = isPacketItem ? dataset.GetMetadata("xml:XMP") : nullptr; stored && *stored)
            packet = *stored;
        return S_OK;
    });
    if (!packet.empty()) has = findPacketItem(packet, name.Mid(4), text);
    if (!has) return found;
    *value = Variant(text).Detach();
    return S_OK;
}

HRESULT FileRasterDataset::GetMetadata(BSTR domain, IPropertySet** items) {
    if (!items) return E_POINTER;
    *items = nullptr;
    if (!file) return E_PENDING;
    const std::string name = String(domain).ToUtf8();
    ComPtr<IPropertySet> set;
    file->Look([&](GDALDataset& dataset) {
        if (STARTS_WITH(name.c_str(), "xml:")) {
            char** list = dataset.GetMetadata(name.c_str());
            if (list && *list && SUCCEEDED(HxCreateInstance(CLSID_PropertySet, set))) set->SetProperty(domain, Variant(String(*list)));
            return S_OK;
        }
        set = setOf(readImageTags(dataset, name).List());
        return S_OK;
    });
    *items = set.detach();
    return *items ? S_OK : S_FALSE;
}

// Attribute table: a dBase file beside the raster

bool FileRasterDataset::HasAttributeTable() const { return hasTable; }

void FileRasterDataset::lookForTable() {
    std::lock_guard guard(lock);
    hasTable = CanVAT() && FileSystemPath(String(completeName) + L".vat.dbf").IsFile();
}

HRESULT FileRasterDataset::GetVAT(ITable** table) {
    if (!table) return E_POINTER;
    *table = nullptr;
    std::lock_guard guard(lock);
    if (hasTable && !attributeTable) {
        BString tableName;
        ComPtr<IWorkspace> folder;
        RETURN_IF_FAILED(CreateAttributeTableName(&tableName, &folder));
        const auto tables = query<ITableWorkspace>(folder);
        if (!tables || FAILED(tables->OpenTable(tableName, &attributeTable))) return S_FALSE;
        SetupVAT();
    }
    return StoredRasterDataset::GetVAT(table);
}

// The old table stays until the new one is whole.
HRESULT FileRasterDataset::AlterAttributeTable(ITable* table) {
    return guarded([&]() -> HRESULT {
        if (!CanVAT() || !file) return E_NOTIMPL;
        ComPtr<ITable> old;
        GetVAT(&old);
        if (table && sameObject(table, old.get())) return S_OK;
        BString tableName, folderPath;
        ComPtr<IWorkspace> folder;
        RETURN_IF_FAILED(CreateAttributeTableName(&tableName, &folder));
        RETURN_IF_FAILED(folder->get_PathName(&folderPath));
        if (table) {
            const String work = String(tableName) + L".new";
            const auto pathOf = [&](const String& file) { return ExactHostPath(AppendFile(folderPath, file)); };
            for (const wchar_t* ending : {L".cpg", L".dbf"}) VSIUnlink(pathOf(work + ending).c_str());  // of a process that was killed
            RETURN_IF_FAILED(::CopyVAT(table, work, L"", folder.get(), nullptr, true));
            for (const wchar_t* ending : {L".cpg", L".dbf"}) {
                const std::string from = pathOf(work + ending), to = pathOf(String(tableName) + ending);
                if (VSIRename(from.c_str(), to.c_str()) != 0 && FileSystemPath(String(from.c_str())).IsFile()) return STG_E_ACCESSDENIED;
            }
        }
        else if (const auto stored = query<IDataset>(old)) RETURN_IF_FAILED(stored->Delete());
        std::lock_guard guard(lock);
        if (attributeTable) tableRegistry->Unregister(attributeTable.get());
        attributeTable.reset();
        hasTable = table != nullptr;
        return S_OK;
    });
}

// Radar support data travels with saved copies

HRESULT FileRasterDataset::get_SupportData(IRadarSupportData** data) {
    if (!data) return E_POINTER;
    *data = nullptr;
    return supportData ? supportData.copyTo(data) : E_FAIL;
}

HRESULT FileRasterDataset::CreateSupportData(IRadarSupportData** data) {
    if (!data) return E_POINTER;
    supportData.reset();
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RadarSupportData, supportData));
    return supportData.copyTo(data);
}

}
