// Metadata of a file: statistics, colours and key properties, in the file or in its .aux.xml (in the items that GDAL's own tools use, if
// there are such), and the attribute table.
#include "Modules/raster/FileRasterDataset.h"
#include "Modules/raster/gdal/GdalSideCar.h"
#include "Modules/raster/gdal/ImageTags.h"
#include "frame/frame.h"
#include "functions/base/NamedValues.h"
#include "os/filePermissions.h"
#include "paths/PathStrings.h"
#include "pixelops/pixelops.h"
#include "util/RasterDB.h"

// Reads what a raster file tells about itself when it is asked for, and writes back what was
// changed. Reading goes through inspect and writing through alter, which choose between the file
// and its side car. Changes gather as flags in the bands and as names in changedProperties until
// storeAll has takeChanges collect the values, compares them with the file and writes them; after
// a failure restoreChanges puts flags and names back. writesSeen holds the count of writes this
// object knows of, so that outdated statistics are dropped. Where both are needed, storeMutex is
// taken before lock.
inline namespace tessarin {

namespace {

// Gives no set at all, rather than an empty one, for a null or empty list or if the object cannot
// be created. GetMetadata answers that with S_FALSE.
ComPtr<IPropertySet> setOf(char** items) {
    ComPtr<IPropertySet> set;
    if (!items || !*items || FAILED(HxCreateInstance(CLSID_PropertySet, set))) return {};
    for (; *items; ++items) {
        char* key = nullptr;
        const char* value = CPLParseNameValue(*items, &key);
        // CPLParseNameValue returns null for an item without a separator, which is then left out.
        // The key is a copy that belongs to the caller, hence CPLFree for each item.
        if (key && value) set->SetProperty(BString(String(key)), Variant(String(value)));
        CPLFree(key);
    }
    return set;
}

// Scale and offset of a band, which GDAL stores itself, if one of them was set.
std::optional<std::pair<double, double>> changedPacking(const DatasetChanges& changes, int32_t band) {
    // No result means that the packing stays as it is, while 1 and 0 mean that there is none any
    // more. Both numbers are given even if only one was changed: a scale of 0.1 without an offset
    // gives (0.1, 0). The values come from changes.properties, so takeChanges has to clone the set
    // first.
    const auto& names = changes.propertyNames;
    // A change to the list of band properties as a whole may concern any band, so it counts for
    // each of them.
    const bool isListChanged = names.Has(RasterDB::c_name_BandProperties, PropertyChanges::ofDataset);
    if (!isListChanged && !names.Has(RasterDB::c_name_Scale, band) && !names.Has(RasterDB::c_name_Offset, band)) return {};
    Variant scale, offset;
    if (const auto properties = propertiesOfBand(changes.properties.get(), band, false)) {
        properties->GetProperty(BString(RasterDB::c_name_Scale), scale.Out());
        properties->GetProperty(BString(RasterDB::c_name_Offset), offset.Out());
    }
    return std::pair(scale.IsNumeric() ? double(scale) : 1, offset.IsNumeric() ? double(offset) : 0);
}

// The file may still contain a unit that was removed: an empty one hides it.
void hideUnit(const DatasetChanges& changes, GDALRasterBand& band) {
    // Puts the empty unit only into the copy that is about to be written, not into the set that
    // users see. When the file is read again, get_PropertySet finds the empty text and removes the
    // property. GetBand counts from 1 and propertiesOfBand from 0.
    const BString name(RasterDB::c_name_Units);
    const auto properties = propertiesOfBand(changes.properties.get(), band.GetBand() - 1, false);
    Variant unit;
    if (properties && properties->GetProperty(name, unit.Out()) != S_OK && *band.GetUnitType()) properties->SetProperty(name, Variant(L""));
}

}

// Slices have their metadata in the side car. An image that was found in multidimensional data is
// read through the file like other rasters.
HRESULT FileRasterDataset::inspect(const std::function<HRESULT(GDALDataset&)>& visit) {
    return slices && !slices->isImage ? file->InspectSideCar(sliceShape(), visit) : file->Inspect(visit);
}

// Unlike inspect, this does not ask about isImage, so changes to an image in multidimensional data
// go to the side car, too. The storage counts only for files without slices.
HRESULT FileRasterDataset::alter(const std::function<CPLErr(GDALDataset&)>& edit, ItemStorage storage) {
    return slices ? file->AlterSideCar(sliceShape(), edit) : file->Alter(edit, storage);
}

// Other threads may have held the locks, and do not exist here.
void FileRasterDataset::ResetAfterFork() {
    // The locks are built anew in place, without running their destructors, because destroying a
    // mutex that a thread holds is undefined. Clearing the marks of pending changes keeps the
    // child from storing what the parent still has to store.
    new (&lock) ObjectLock;
    new (&storeMutex) std::recursive_mutex;
    for (StoredRasterBand* band : storedBands) band->ResetAfterFork();
    hasChanges = canTakeSupportData = false;
    changedProperties = {};
}

// The file may have been replaced by one with fewer bands.
void FileRasterDataset::inspectBand(int32_t band, const std::function<void(GDALRasterBand*)>& visit) {
    // Bands count from 0 here and from 1 in GDAL. Failures are not reported: visit is then not
    // called, and what the caller passed in stays as it was.
    if (!file) return;
    inspect([&](GDALDataset& dataset) -> HRESULT {
        if (band >= dataset.GetRasterCount()) return E_FAIL;
        visit(dataset.GetRasterBand(band + 1));
        return S_OK;
    });
}

// This loader and the next two differ only in the reader they call. Each leaves its argument alone
// if there is no file or no such band.
void FileRasterDataset::LoadStatistics(int32_t band, ComPtr<IRasterStatistics>& statistics) {
    inspectBand(band, [&](GDALRasterBand* gdalBand) { statistics = readStatistics(gdalBand); });
}

void FileRasterDataset::LoadHistogram(int32_t band, ComPtr<IRasterHistogram>& histogram) {
    inspectBand(band, [&](GDALRasterBand* gdalBand) { histogram = readHistogram(gdalBand); });
}

void FileRasterDataset::LoadColormap(int32_t band, ComPtr<IRasterColormap>& colormap) {
    inspectBand(band, [&](GDALRasterBand* gdalBand) { colormap = readColormap(gdalBand); });
}

// New NoData values go to the file object first, and the base class then handles the change like
// any other.
HRESULT FileRasterDataset::BandChanged(int32_t band, uint32_t change) {
    if (change & StoredRasterBand::NoDataChange) passNoDataToFile();
    return StoredRasterDataset::BandChanged(band, change);
}

// Passes one entry for each band, in their order, with an empty one where a band has no numeric
// NoData, so that positions in the list remain band numbers.
void FileRasterDataset::passNoDataToFile() {
    std::vector<std::optional<double>> values;
    for (StoredRasterBand* band : storedBands) {
        const Variant value = band->StoredNoData();
        values.push_back(value.IsNumeric() ? std::optional(double(value)) : std::nullopt);
    }
    if (file) file->SetNoData(values);
}

void FileRasterDataset::StoreChanges() { guarded([this] { return storeAll(); }); }  // callers continue even if this fails

// Collects all that is pending into one object that can be written without asking the bands again.
// The marks are taken away in doing so, hence the caller has to give them to restoreChanges if the
// write fails.
DatasetChanges FileRasterDataset::takeChanges() {
    DatasetChanges changes;
    changes.type = pixelType;
    for (StoredRasterBand* band : storedBands) {
        BandChanges& entry = changes.bands.emplace_back();
        entry.flags = band->TakeChanges();
        BString bandName;
        if (entry.flags & StoredRasterBand::NameChange && SUCCEEDED(band->get_Bandname(&bandName))) entry.name = String(bandName);
        if (!band->HasPendingEdits()) {  // statistics that include pending edits are not stored: those in the file are deleted instead
            if (entry.flags & StoredRasterBand::StatisticsChange) band->get_Statistics(&entry.statistics);
            if (entry.flags & StoredRasterBand::HistogramChange) band->get_Histogram(&entry.histogram);
        }
        if (entry.flags & StoredRasterBand::ColormapChange) band->get_Colormap(&entry.colormap);
        // Representation and NoData are noted whether or not the flags say that they changed.
        band->get_RepresentationType(&entry.representation);
        if (const Variant value = band->StoredNoData(); value.IsNumeric()) entry.noData = double(value);
    }
    std::lock_guard guard(lock);
    // Names and values are taken under one lock so that they belong together. The copy keeps later
    // edits out of what is being written, and hideUnit can change it without users seeing that.
    changes.propertyNames = std::exchange(changedProperties, {});
    if (!changes.propertyNames.IsEmpty()) CloneAs(propertySet.get(), &changes.properties);
    for (size_t i = 0; i < changes.bands.size(); ++i) {
        changes.bands[i].packing = changedPacking(changes, int32_t(i));
        if (changes.propertyNames.Has(RasterDB::c_name_Units, int32_t(i)))
            inspectBand(int32_t(i), [&](GDALRasterBand* band) { hideUnit(changes, *band); });
    }
    // Support data have no flag of their own: their saved text is compared with the text stored
    // last, and only a difference is written. Where they cannot be taken, the stored text is
    // compared with itself and nothing happens.
    const String radar = canTakeSupportData && supportData ? static_cast<RadarSupportData*>(supportData.get())->Save() : storedSupportData;
    if (radar != storedSupportData) changes.supportData = radar;
    return changes;
}

std::vector<Variant> FileRasterDataset::storedNoData(GDALDataset& dataset) const {
    // One entry for each band of this object. It stays empty for a band that the file lacks or
    // that has no NoData.
    std::vector<Variant> values(storedBands.size());
    for (size_t i = 0; i < std::min(values.size(), size_t(dataset.GetRasterCount())); ++i) {
        GDALRasterBand* const band = dataset.GetRasterBand(int(i) + 1);
        // Without the item, slices keep the NoData value that came with them.
        if (slices && !band->GetMetadataItem("NoData", ownDomain)) values[i] = slices->noData;
        else if (const auto value = readNoData(band)) MakeNoData(*value, pixelType, values[i]);
    }
    return values;
}

void FileRasterDataset::refreshMetadata() {
    // Taken before the file is read: a version from afterwards could belong to a change that the
    // values read here do not include.
    const uint64_t version = MetadataVersion();
    std::vector<Variant> noData(storedBands.size());
    bool isWritten = false;
    const HRESULT status = inspect([&](GDALDataset& dataset) -> HRESULT {
        // If the file now has fewer bands, nothing is adopted and the object keeps what it knows.
        if (size_t(dataset.GetRasterCount()) < noData.size()) return E_FAIL;
        noData = storedNoData(dataset);
        const int64_t writes = file->WritesSeen();
        // Remembers the new count and tells whether it moved. Going from 4 to 6 gives true once;
        // the next call finds 6 again and leaves the statistics alone.
        isWritten = writesSeen.exchange(writes) != writes;
        return S_OK;
    });
    if (FAILED(status)) return;
    AdoptMetadata(noData, version);
    if (isWritten)
        for (StoredRasterBand* band : storedBands) band->DiscardOutdatedStatistics();
    passNoDataToFile();
}

// Tells the bands, the base class and then the file about new pixels. Statistics and histogram are
// marked as changed even if none are loaded, so that the next storing deals with those in the
// file. The base class's BandChanged is called directly, as this class adds something only for
// NoData.
void FileRasterDataset::PixelsWritten(std::span<const int32_t> bandIndexes) {
    const int64_t writes = file->WritesSeen();  // includes writes of others until the file was opened for update
    if (writesSeen.exchange(writes) != writes)  // first: bands then load what others have stored, which is to be discarded, too
        for (StoredRasterBand* band : storedBands) band->DiscardOutdatedStatistics();
    StoredRasterDataset::PixelsWritten(bandIndexes);
    for (const int32_t band : bandIndexes)  // others may have stored statistics since this object read the file
        StoredRasterDataset::BandChanged(band, StoredRasterBand::StatisticsChange | StoredRasterBand::HistogramChange);
    file->NotifyPixelsChanged(this, bandIndexes);
}

// Does the base class's part alone. Telling the file from here, as PixelsWritten does, would send
// the news round again.
void FileRasterDataset::PixelsChanged(std::span<const int32_t> bands) { StoredRasterDataset::PixelsWritten(bands); }

void FileRasterDataset::restoreChanges(DatasetChanges&& changes) {
    // Only the marks come back, not the collected values, which the bands and the property set
    // still have for the next takeChanges. Names that were changed in the meantime are kept, as
    // the old ones are added to them.
    for (size_t i = 0; i < std::min(storedBands.size(), changes.bands.size()); ++i) storedBands[i]->AddChanges(changes.bands[i].flags);
    std::lock_guard guard(lock);
    changedProperties.Add(std::move(changes.propertyNames));
}

// What could not be stored is tried again with the next changes.
HRESULT FileRasterDataset::storeAll() {
    // Held during the whole write, so that one thread at a time stores changes, while lock is held
    // only for single steps.
    const std::lock_guard storeGuard(storeMutex);
    const MetadataUpdate update(*this);
    // A failure here does not keep the rest from being stored; its status is returned at the end.
    const HRESULT slicesStatus = slices ? storeSlices() : S_OK;
    {
        std::lock_guard guard(lock);
        // hasChanges is cleared before the changes are taken, so one that comes later can set it
        // again. Support data that can be taken are looked at even without that mark.
        if (!file || (!std::exchange(hasChanges, false) && !canTakeSupportData)) return slicesStatus;
    }
    DatasetChanges changes = takeChanges();
    if (changes.IsEmpty()) return slicesStatus;
    bool hidesOthers = false;
    const HRESULT status = guarded([&] {
        return alter(
            [&](GDALDataset& dataset) {
                // Compared within the edit, against the NoData values that the file has at this
                // moment. The result decides below whether the levels are built anew.
                hidesOthers = changes.Compare(storedNoData(dataset), file->CountWritesOfOthers() != writesSeen);
                return changes.Write(dataset);
            },
            changes.Storage());
    });
    if (SUCCEEDED(status)) {
        if (hidesOthers) rebuildLevels();
        if (changes.supportData) storedSupportData = *changes.supportData;
        return slicesStatus;
    }
    // Computing statistics succeeds even if there is no permission to store them. Other failures are returned.
    const bool isOnlyMeasured = changes.HasOnlyStatistics() && status == STG_E_ACCESSDENIED;
    // isOnlyMeasured has to be known before this line moves the changes away. In that case
    // put_Changed is skipped, so statistics alone do not ask for another attempt.
    restoreChanges(std::move(changes));
    if (isOnlyMeasured) return slicesStatus;
    put_Changed(VARIANT_TRUE);
    return FAILED(slicesStatus) ? slicesStatus : status;
}

// Rebuilds the pyramid after a change of NoData values: averaged levels include pixels that are missing now.
void FileRasterDataset::rebuildLevels() {
    int32_t levels = 0;
    rstResamplingTypes method = rstResampleUnknown;
    inspect([&](GDALDataset& dataset) {
        FilePixels pixels;  // other processes may build them, too
        pixels.Describe(dataset);
        levels = pixels.FindLevel(30);
        method = pyramidMethodOf(dataset);
        return S_OK;
    });
    // Levels made by nearest neighbour hold pixels of the file and stay right. If mixed ones
    // cannot be built again they are deleted, because reading without levels is slower but not
    // wrong.
    const bool areMixed = method != rstResampleNearest && method != rstResampleUnknown;
    if (levels > 0 && areMixed && FAILED(BuildPyramid(levels, method))) DeletePyramid();
}

// Key properties

HRESULT FileRasterDataset::get_PropertySet(IPropertySet** properties) {
    std::lock_guard guard(lock);
    // The base class creates the set on the first call, so this has to be asked before. The
    // sources then follow each other: radar properties, key properties stored in the file, which
    // overwrite them, and last what GDAL tells of the bands, of which units and colours only fill
    // gaps.
    const bool isFresh = !propertySet;
    RETURN_IF_FAILED(StoredRasterDataset::get_PropertySet(properties));
    if (!isFresh || !file) return S_OK;
    for (const auto& [name, value] : radarProperties) (*properties)->SetProperty(name, value);
    std::string propertyText;
    struct Meaning { double scale, offset; String units; GDALColorInterp color; };
    std::vector<Meaning> meanings;  // of the bands
    inspect([&](GDALDataset& dataset) {
        const char* text = dataset.GetMetadataItem("KeyProperties", ownDomain);
        for (GDALRasterBand* band : dataset.GetBands())
            meanings.push_back({band->GetScale(), band->GetOffset(), String(band->GetUnitType()), band->GetColorInterpretation()});
        // Copied, since the text belongs to the dataset and need not outlast this visit.
        propertyText = text ? text : ""; return S_OK;
    });
    const auto putMeanings = [&] {
        const bool isUsual = pixelType == rstPixelU8 && !meanings.empty() && meanings[0].color == GCI_RedBand;  // default for 3 bands
        for (size_t i = 0; i < std::min(meanings.size(), storedBands.size()); ++i) {
            const auto& [scale, offset, units, color] = meanings[i];
            // Scale and offset replace a stored value because GDAL keeps the current ones. Units
            // and colours give way to it, and an empty text stands for a unit that was removed:
            // with m in the file and an empty unit stored, the property vanishes.
            const auto put = [&](const wchar_t* key, const Variant& value, bool isNewest) {
                ComPtr<IPropertySet> bandSet;
                Variant storedValue;
                if (bandProperties(int32_t(i), bandSet, true) != S_OK) return;
                if (isNewest || bandSet->GetProperty(BString(key), storedValue.Out()) != S_OK) bandSet->SetProperty(BString(key), value);
                else if (storedValue == Variant(L"")) bandSet->RemoveProperty(BString(key));
            };
            // 1 and 0 are what GDAL reports for a band without packing, which gets no such
            // properties.
            if (scale != 1 || offset != 0)
                put(RasterDB::c_name_Scale, Variant(scale), true), put(RasterDB::c_name_Offset, Variant(offset), true);
            if (!units.IsEmpty()) put(RasterDB::c_name_Units, Variant(units), false);  // GDAL does not know those set on the raster
            if (color == GCI_AlphaBand || (isPrimary(color) && !isUsual))
                put(RasterDB::c_name_ColorInterpretation, Variant(int32_t(color)), false);
        }
        return S_OK;
    };
    if (const auto keyProperties = query<IPropertySet>(loadFromText(propertyText.empty() ? nullptr : propertyText.c_str())))
        RETURN_IF_FAILED(EachNamedValue(keyProperties.get(), [&](BSTR name, const Variant& value) {
            return (*properties)->SetProperty(name, value);
        }));
    return putMeanings();
}

// Properties that were set take precedence over the metadata items of an image.
HRESULT FileRasterDataset::GetProperty(BSTR key, VARIANT* value) {
    const HRESULT result = StoredRasterDataset::GetProperty(key, value);
    if (result == S_OK || !file || !value || !key) return result;
    const String name(key);
    // The prefix chooses the source, and only two of them are cut off: FLIR:Emissivity is looked
    // up as Emissivity and XMP:Rating as Rating, whereas names with EXIF_ or NITF_ are looked up
    // in full.
    const bool isThermal = name.BeginsWithNoCase(L"FLIR:"), isPacketItem = name.BeginsWithNoCase(L"XMP:"),
               isHeaderItem = name.BeginsWithNoCase(L"NITF_");
    std::string packet;
    String text;
    // Kept apart from the text because an item may be present and empty.
    bool hasItem = false;
    file->Inspect([&](GDALDataset& dataset) {
        if (isThermal || isHeaderItem || name.BeginsWithNoCase(L"EXIF_")) {
            const CPLStringList tags = readImageTags(dataset, isThermal ? "FLIR" : isHeaderItem ? "" : "EXIF");
            const char* tag = tags.FetchNameValue((isThermal ? name.Mid(5) : name).ToUtf8().c_str());
            if (tag) text = String(tag), hasItem = true;
        } else if (CSLConstList packets = isPacketItem ? dataset.GetMetadata("xml:XMP") : nullptr; packets && *packets)
            packet = *packets;
        return S_OK;
    });
    // Searched after the visit, in a copy, so that the dataset is not in use while the packet is
    // parsed.
    if (!packet.empty()) hasItem = findPacketItem(packet, name.Mid(4), text);
    if (!hasItem) return result;
    *value = Variant(text).Detach();
    return S_OK;
}

HRESULT FileRasterDataset::GetMetadata(BSTR domain, IPropertySet** items) {
    RETURN_IF_FAILED(answer(nullptr, items));
    if (!file) return E_PENDING;
    const std::string name = String(domain).ToUtf8();
    ComPtr<IPropertySet> set;
    file->Inspect([&](GDALDataset& dataset) {
        // Such a domain holds a whole document instead of names with values. It becomes a single
        // property with the domain as its name.
        if (STARTS_WITH(name.c_str(), "xml:")) {
            const CSLConstList list = dataset.GetMetadata(name.c_str());
            if (list && *list && SUCCEEDED(HxCreateInstance(CLSID_PropertySet, set))) set->SetProperty(domain, Variant(String(*list)));
            return S_OK;
        }
        set = setOf(readImageTags(dataset, name).List());
        return S_OK;
    });
    *items = set.detach();
    return *items ? S_OK : S_FALSE;
}

// Attribute table: a dBase file next to the raster

bool FileRasterDataset::HasAttributeTable() const { return lock.copy(hasTable); }

void FileRasterDataset::lookForTable() {
    // For a.tif the table is a.tif.vat.dbf. Only its presence is noted here; GetVAT opens it.
    std::lock_guard guard(lock);
    hasTable = CanVAT() && FileSystemPath(String(completeName) + L".vat.dbf").IsFile();
}

HRESULT FileRasterDataset::GetVAT(ITable** table) {
    RETURN_IF_FAILED(answer(nullptr, table));
    std::lock_guard guard(lock);
    // Opened on the first request and kept. If opening fails the answer is S_FALSE, and the next
    // request tries again.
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

// The old table is kept until the new one is complete.
HRESULT FileRasterDataset::AlterAttributeTable(ITable* table) {
    // A null table deletes the present one. Setting the table that is already in use succeeds
    // without copying anything.
    return guarded([&]() -> HRESULT {
        if (!CanVAT() || !file) return E_NOTIMPL;
        ComPtr<ITable> oldTable;
        GetVAT(&oldTable);
        if (table && sameObject(table, oldTable.get())) return S_OK;
        BString tableName, folderPath;
        ComPtr<IWorkspace> folder;
        RETURN_IF_FAILED(CreateAttributeTableName(&tableName, &folder));
        RETURN_IF_FAILED(folder->get_PathName(&folderPath));
        if (table) {
            const String newName = String(tableName) + L".new";
            const auto pathOf = [&](const String& file) { return ExactHostPath(AppendFile(folderPath, file)); };
            const auto removeFiles = [&] { for (const wchar_t* ending : {L".cpg", L".dbf"}) VSIUnlink(pathOf(newName + ending).c_str()); };
            removeFiles();  // of a process that was killed
            RETURN_IF_FAILED(::CopyVAT(table, newName, L"", folder.get(), nullptr, true));
            for (const wchar_t* ending : {L".cpg", L".dbf"}) {
                const std::string from = pathOf(newName + ending), to = pathOf(String(tableName) + ending);
                // A file that was not written needs no renaming. Any other failure removes the new
                // files and names the one that could not be replaced.
                if (RenameOver(from, to) || !FileSystemPath(String(from.c_str())).IsFile()) continue;
                removeFiles();
                return reportFailure(STG_E_ACCESSDENIED, String(to.c_str()));
            }
        }
        else if (const auto dataset = query<IDataset>(oldTable)) RETURN_IF_FAILED(dataset->Delete());
        // Taken only now because copying may be slow. The open table is closed so that GetVAT
        // opens the new one.
        std::lock_guard guard(lock);
        closeAttributeTable();
        hasTable = table != nullptr;
        return S_OK;
    });
}

// Radar support data, which is also stored in saved copies

HRESULT FileRasterDataset::get_SupportData(IRadarSupportData** data) {
    RETURN_IF_FAILED(answer(nullptr, data));
    return supportData ? supportData.copyTo(data) : E_FAIL;
}

HRESULT FileRasterDataset::CreateSupportData(IRadarSupportData** data) {
    if (!data) return E_POINTER;
    // The old object is dropped first, so none is left if creating the new one fails.
    supportData.reset();
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RadarSupportData, supportData));
    return supportData.copyTo(data);
}

}
