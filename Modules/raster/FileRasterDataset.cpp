/*
 * Opens, creates, saves, copies and deletes a raster dataset that is kept in a file read through
 * GDAL. Opening turns the name into a path for GDAL, opens a GdalFile, and then describes either
 * its slices or its bands and grid to the base class, StoredRasterDataset. Several datasets can
 * share one GdalFile: each joins it when opening or creating succeeds and leaves it in Close,
 * which stores pending changes first. Methods that read or change the files as a whole, such as
 * Build, get_Files and moveTo, call storeAll beforehand. Members like pyramidLevel and the
 * attribute table are changed under the lock, because other users of the file may call this object
 * on their own threads.
 */
#include "Modules/raster/FileRasterDataset.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <cpl_vsi.h>
#include "Modules/radar/radarProduct.h"
#include "Modules/raster/gdal/GdalGuards.h"
#include "Modules/raster/gdal/Georeferencing.h"
#include "Modules/raster/gdal/ImageTags.h"
#include "Modules/raster/gdal/OwnFiles.h"
#include "Modules/raster/RasterDatasetName.h"
#include "Modules/raster/Resampling.h"
#include "frame/frame.h"
#include "objects/cloud/CloudPaths.h"
#include "objects/workspace/Workspaces.h"
#include "pixelops/pixelops.h"

inline namespace tessarin {

static const RegisterClass<FileRasterDataset> registration{CLSID_GdalRasterDataset, L"GdalRasterDataset"};

namespace {

bool isAddress(const String& path) { return path.BeginsWithNoCase(L"http://") || path.BeginsWithNoCase(L"https://"); }

// Returns the name as it is if there is no workspace, if the name is absolute, or if the workspace
// has no folder. A web address counts as relative here and gets the folder put before it, which
// Open has to undo.
String pathIn(IWorkspace* workspace, BSTR name) {
    BString folder;
    if (!workspace || !PathIsRelativeW(name) || FAILED(workspace->get_PathName(&folder)) || folder.IsEmpty()) return String(name);
    FileSystemPath path(folder);
    path.AppendFile(name);
    return path.Text();
}

// The path that GDAL opens for a web address, or for a path that contains the connection file of an object store.
HRESULT objectPath(const String& path, String& gdalPath, cloud::StoreSettingsPtr& store) {
    // This is the result for an ordinary path, and also when the connector reports that the path
    // is not in a store: both return S_OK without touching it again.
    gdalPath = path;
    if (path.FindNoCase(L".ywq") < 0 && !isAddress(path)) return S_OK;
    ComPtr<ICloudStoreConnector> connector;
    ComPtr<IUnknown> storage;
    BString part1, part2, part3, root;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_CloudStoreConnector, connector));
    if (const HRESULT status = connector->Open(BString(path), 0); FAILED(status))
        return status == DATASET_E_MISSING ? S_OK : status;  // the path is not in a store
    RETURN_IF_FAILED(connector->get_Storage(&storage));
    RETURN_IF_FAILED(connector->get_Part1(&part1));
    RETURN_IF_FAILED(connector->get_Part2(&part2));
    RETURN_IF_FAILED(connector->get_Part3(&part3));
    // A storage without this interface is no error: the root then stays empty and adds nothing to
    // the path.
    if (const auto cloud = query<IRasterCloudStorage>(storage)) RETURN_IF_FAILED(cloud->get_Root(&root));
    gdalPath = String(part2) + String(root) + String(part1) + String(part3);
    cloud::Connection connection;
    BString file;
    // A connection file that is absent or cannot be read does not fail the call. The store
    // settings stay null and the path built above is used without them.
    if (connector->get_ConnectionPath(&file) == S_OK && !String(file).IsEmpty() && SUCCEEDED(cloud::readConnection(file, connection)))
        store = connection.settings;
    return S_OK;
}

// Datasets from web addresses are cached for this thread, if it has a cache.
void offerToCache(const String& path, IUnknown* dataset) {
    ComPtr<IDataSourceContext> context;
    ComPtr<IDataSourceCache> cache;
    if (SUCCEEDED(HxCreateInstance(CLSID_DataSourceContext, context)) && context->get_Cache(&cache) == S_OK && cache)
        cache->Add(Variant(path), dataset);
}

constexpr const char* whyNotRenamed = "the files of a radar product refer to each other by name";

// Null means that no method is recorded and gives rstResampleUnknown. A text that matches none of
// the listed methods gives rstResampleNearest. The comparison ignores case, so "CUBIC" and "cubic"
// are the same.
rstResamplingTypes methodOf(const char* text) {
    for (const rstResamplingTypes method :
         {rstResampleBilinear, rstResampleCubic, rstResampleMajority, rstResampleGaussBlur, rstResampleAverage})
        if (text && EQUAL(text, gdalMethod(method))) return method;
    return text ? rstResampleNearest : rstResampleUnknown;
}

}

// Changes that are still pending are stored here too, but the status is lost. A caller who has to
// know whether storing worked must call Close first.
FileRasterDataset::~FileRasterDataset() { Close(); }

// The interfaces depend on what is open. Radar data is offered if the file has it or if the
// dataset was just made by Create, and the multidimensional interfaces only with slices. Close
// clears all three members, so the answers change with it.
bool FileRasterDataset::answers(const GUID& iid) const {
    if (iid == IRadarDataset::iid) return canTakeSupportData || supportData;
    if (iid == IMultidimensionalDataset::iid || iid == IMultidimensionalDataset2::iid || iid == IMultidimensionalDataset3::iid
        || iid == IMultidimensionalRasterDataset::iid)
        return bool(slices);
    return StoredRasterDataset::answers(iid);
}

// Opening

HRESULT FileRasterDataset::Open(IWorkspace* owner, BSTR datasetName) {
    // On failure the half-opened state is removed by Close before the error is reported, so the
    // dataset is either open completely or not at all.
    return guarded([&]() -> HRESULT {
        if (!datasetName || !*datasetName) return E_INVALIDARG;
        Close();
        workspace = owner;
        String path = pathIn(owner, datasetName);
        // Web addresses and names of subdatasets are used unchanged. A file in the current folder is neither.
        if (owner && String(datasetName).Find(L':') > 2 && !FileExists(path) && !FileExists(datasetName)) path = datasetName;
        std::string reason;
        // Must exist before openFile runs, since it is asked afterwards. Even if openFile
        // succeeds, reads that failed on the way make Open fail, then with RASTER_E_OPEN.
        const FailedReads failedReads;
        if (const HRESULT result = openFile(path, reason); FAILED(result) || failedReads) {
            Close();
            return reportFailure(FAILED(result) ? result : RASTER_E_OPEN, path, reason);
        }
        return S_OK;
    });
}

HRESULT FileRasterDataset::Open(BSTR path, int32_t) { return Open(nullptr, path); }

HRESULT FileRasterDataset::OpenFromFile(BSTR source) { return SUCCEEDED(Open(nullptr, source)) ? S_OK : E_FAIL; }

// Gives the bytes a name in GDAL's memory file system and opens that like any other file. They are
// copied, so the caller's array is not needed afterwards. The array must have the type VT_ARRAY |
// VT_UI1, and its last index gives the size: 99 means 100 bytes.
HRESULT FileRasterDataset::OpenBytes(VARIANT bytes, IUnknown*, IUnknown*) {
    return guarded([&]() -> HRESULT {
        if (bytes.vt != (VT_ARRAY | VT_UI1) || !bytes.parray) return E_INVALIDARG;
        void* data = nullptr;
        int32_t last = -1;
        SafeArrayGetUBound(bytes.parray, 1, &last);
        SafeArrayAccessData(bytes.parray, &data);
        if (last < 0 || !data) return E_INVALIDARG;
        Close();
        // Shared by all datasets of the process and atomic, so two threads that open bytes at the
        // same time get different names. The first one is /vsimem/image1.
        static std::atomic<int> number;
        const std::string name = CPLSPrintf("/vsimem/image%d", ++number);
        // Must come from VSIMalloc: the TRUE passed to VSIFileFromMemBuffer hands the buffer over
        // to the memory file, which frees it when it is unlinked.
        auto* copy = static_cast<GByte*>(VSIMalloc(size_t(last) + 1));
        if (!copy) return E_OUTOFMEMORY;
        std::memcpy(copy, data, size_t(last) + 1);
        VSILFILE* memoryFile = VSIFileFromMemBuffer(name.c_str(), copy, vsi_l_offset(last) + 1, TRUE);
        if (!memoryFile) return E_FAIL;
        VSIFCloseL(memoryFile);
        if (FAILED(Open(nullptr, BString(String(name.c_str()))))) {
            // bytesName is not set at this point, so no later Close would delete this memory file.
            VSIUnlink(name.c_str());
            return E_FAIL;
        }
        bytesName = String(name.c_str());  // only now: Open calls Close first, which deletes the file
        return S_OK;
    });
}

// The order matters: the path for GDAL comes first, then a radar product may replace it with one
// of its images, then the file is opened and described. The path as given by the caller stays the
// dataset's name throughout, whichever file GDAL opens in the end.
HRESULT FileRasterDataset::openFile(const String& path, std::string& reason) {
    String gdalPath;
    std::string part;
    cloud::StoreSettingsPtr settings;
    RETURN_IF_FAILED(objectPath(path, gdalPath, settings));
    // Lives until the function returns, so it spans the second opening, of a subdataset, as well
    // as the first one and the description.
    const cloud::StoreScope storeScope(settings);
    RadarImage radar;
    RETURN_IF_FAILED(ReadRadarProduct(gdalPath, radar));
    if (radar.supportData) gdalPath = radar.source;
    productFiles = radar.files;
    RETURN_IF_FAILED(GdalFile::Open(gdalPath, CPLStringList(), file, reason));
    // Looks for a subdataset only if the file has no bands of its own. The name is then kept only
    // if it is not a reference and belongs to this same file; otherwise part stays empty and
    // nothing else is opened in its place.
    file->Inspect([&](GDALDataset& dataset) -> HRESULT {
        format = dataset.GetDriver() ? formatOfDriver(dataset.GetDriver()->GetDescription()) : String();
        // HDF4 only returns the whole list.
        const char* first = dataset.GetRasterCount() ? nullptr : CSLFetchNameValue(dataset.GetMetadata("SUBDATASETS"), "SUBDATASET_1_NAME");
        part = first && !isReference(first) && isOwnFile(file->Name().ToUtf8(), first) ? first : "";  // a side-car may contain any name
        return S_OK;
    });
    // The call can succeed and still leave slices empty. The file is then treated as an ordinary
    // image, or as a container whose first subdataset is opened.
    if (opensSlices(path)) RETURN_IF_FAILED(SliceStore::Open(file, part, slices));
    // A file without an image of its own is opened as its first subdataset.
    if (!slices && !part.empty() && CPLTestBool(CPLGetConfigOption("OPEN_SUBDATASETS", "YES"))) {
        // The format was read from the container above and is not read again for the subdataset.
        // With OPEN_SUBDATASETS set to NO this step is skipped, and describe then fails with
        // RASTER_E_OPEN because the container has no bands.
        file.reset();
        RETURN_IF_FAILED(GdalFile::Open(String(part.c_str()), CPLStringList(), file, reason));
    }
    setName(path);
    writesSeen = file->WritesSeen();
    RETURN_IF_FAILED(slices ? describeSlices() : describe(reason));
    if (radar.supportData) {
        // Takes precedence over support data that describe may have found in the image itself.
        supportData = radar.supportData;
        format = L"TIFF";  // of its images; copies get it too
        for (const auto& [key, value] :
             {std::pair(L"Unit"_bstr, radar.unit), {L"Product Type"_bstr, radar.productType}, {L"Swath"_bstr, radar.swath}})
            if (!value.IsEmpty()) radarProperties.emplace_back(key, Variant(value));
        BString bandName;  // the dataset's name distinguishes the images of a larger product
        // Only the displayed name gets the suffix: for a path P that is not a file itself, with
        // one band VV, it becomes P-VV. completeName stays P, so that Reopen can open it again.
        if (storedBands.size() == 1 && !FileSystemPath(path).Exists() && SUCCEEDED(storedBands[0]->get_Bandname(&bandName)))
            name = BString(String(name) + L"-" + String(bandName));
    } else if (supportData) {  // of a saved copy: the tables of complex Sentinel-1 images depend on these two
        Variant swath, productType;
        supportData->GetProperty(L"SAR_Product_Swath"_bstr, swath.Out());  // no other mission has it
        supportData->GetProperty(L"SAR_Product_ProductType"_bstr, productType.Out());
        if (swath.IsText()) radarProperties = {{L"Swath"_bstr, swath}, {L"Product Type"_bstr, productType}};
    }
    // Comes after the bands, grid and radar data are set, so that a call from another thread finds
    // them complete. No later step can make the opening fail.
    file->Join(this);  // from now on, other users of the file make this one store its changes, on their threads
    if (isAddress(path)) offerToCache(path, static_cast<IRasterDataset*>(this));
    return S_OK;
}

// A file on disk is shown by its file name alone: D:\data\a.tif becomes a.tif. Names that do not
// exist on disk, and paths that start with /vsi, are shown in full, because a part of them would
// not identify the image. ownFolder is set in both cases, and pathBeside builds new paths from it.
void FileRasterDataset::setName(const String& path) {
    const FileSystemPath fullPath(path);
    const bool isOnDisk = fullPath.Exists() && String(path).Find(L"/vsi") != 0;
    completeName = BString(path);
    ownFolder = fullPath.GetPath(false);
    name = browseName = BString(isOnDisk ? fullPath.GetFile() : path);
}

HRESULT FileRasterDataset::describe(std::string& reason) {
    std::vector<BandDescription> descriptions;
    Georeferencing georeferencing;
    int32_t columns = 0, rows = 0;
    std::vector<std::optional<double>> noData;
    // Band descriptions, no-data values and georeferencing are collected in local variables and
    // handed on only after the whole inspection succeeded. A file that is refused halfway
    // therefore never gets bands or a grid.
    RETURN_IF_FAILED(file->Inspect([&](GDALDataset& dataset) -> HRESULT {
        columns = dataset.GetRasterXSize();
        rows = dataset.GetRasterYSize();
        if (!dataset.GetRasterCount() || columns < 1 || rows < 1) return RASTER_E_OPEN;
        for (int i = 1; i <= dataset.GetRasterCount(); ++i) {
            GDALRasterBand* band = dataset.GetRasterBand(i);
            BandDescription description;
            description.type = file->PixelType();
            // Sources of the name in order: the name stored by this program, GDAL's description,
            // the two spellings of the polarisation, "Alpha" for an alpha band, and finally
            // readBandName. A band without a description but with POLARISATION=VV is called VV.
            // GetDescription returns an empty string rather than null, but GetMetadataItem may
            // return null, hence the different tests.
            const char* text = band->GetDescription();
            if (const char* storedName = band->GetMetadataItem("Name", ownDomain)) text = storedName;
            if (!*text) text = band->GetMetadataItem("POLARISATION");
            if (!text) text = band->GetMetadataItem("POLARIZATION");
            if (!text && band->GetColorInterpretation() == GCI_AlphaBand) text = "Alpha";
            description.name = text && *text ? String(text) : readBandName(dataset);
            // Bands without a no-data value add an empty entry, so that the positions in the list
            // match the bands when it is passed to SetNoData.
            noData.push_back(readNoData(band));
            if (noData.back()) MakeNoData(*noData.back(), description.type, description.noData);
            const char* category = band->GetMetadataItem("LAYER_TYPE");
            if (band->GetColorTable() || (category && EQUAL(category, "thematic"))) description.representation = rstRepresentationThematic;
            descriptions.push_back(description);
        }

        readBlockSize(dataset);
        pyramidResamplingMethod = pyramidMethodOf(dataset);
        compression = compressionOf(GDALDataset::ToHandle(&dataset));
        if (CSLConstList radar = dataset.GetMetadata("json:RADAR"); radar && *radar) {
            ComPtr<IRadarSupportData> data;
            // The sign is replaced only if it stands before the first colon: {"a"="x:y"} becomes
            // {"a":"x:y"}, while in {"a":"x=y"} it is part of a value and stays. Without any
            // equals sign, find returns npos, which is not less than any position.
            std::string text = *radar;
            // TIFF files store this string as a name with a value: its first colon is read back as an equals sign.
            if (const size_t sign = text.find('='); sign < text.find(':')) text[sign] = ':';
            // Text that cannot be loaded is ignored: the image still opens, just without radar
            // data from this source.
            if (SUCCEEDED(HxCreateInstance(CLSID_RadarSupportData, data))
                && SUCCEEDED(static_cast<RadarSupportData*>(data.get())->Load(String(text.c_str()))))
                supportData = data;
        }
        // The determinant must be a normal number, which excludes zero, infinity and NaN. Cells of
        // 10 by -10 give -100 and pass; a width of 0 without rotation gives 0 and is refused. An
        // image turned by 90 degrees has geo[1] and geo[5] equal to 0 and still passes, thanks to
        // the other two terms. A file without a transformation skips this test.
        double geo[6];
        if (dataset.GetGeoTransform(geo) == CE_None
            && !(std::isfinite(geo[0]) && std::isfinite(geo[3]) && std::isnormal(geo[1] * geo[5] - geo[2] * geo[4]))) {
            reason = "its position is not a finite number, or its cell size is invalid";
            return RASTER_E_OPEN;
        }
        return readGeoreferencing(dataset, georeferencing);
    }));
    file->SetNoData(noData);
    pyramidLevel = file->LevelCount();
    permanent = file->IsPermanent();
    store = file;
    SetBands(descriptions);
    lookForTable();
    return SetGrid(columns, rows, georeferencing.xform.get(), georeferencing.native);
}

// Strips of a few rows are read together.
void FileRasterDataset::readBlockSize(GDALDataset& dataset) {
    // The height is rounded up to a multiple of the file's own strips, so that no strip is split
    // between two blocks. Strips of 1 row give (127 / 1 + 1) * 1 = 128 rows, strips of 50 give
    // (127 / 50 + 1) * 50 = 150. The image height is the limit. Strips of 128 rows or more, and
    // tiles narrower than the image, are left alone.
    constexpr int32_t minRows = 128;
    dataset.GetRasterBand(1)->GetBlockSize(&blockWidth, &blockHeight);
    if (blockWidth == dataset.GetRasterXSize() && blockHeight < minRows)
        blockHeight = std::min(dataset.GetRasterYSize(), ((minRows - 1) / blockHeight + 1) * blockHeight);
}

// Judges by the first level of the first band. The method recorded in the program's own domain
// wins over GDAL's RESAMPLING item. Without any level the result is rstResampleUnknown, even if a
// method is still recorded in the file.
rstResamplingTypes FileRasterDataset::pyramidMethodOf(GDALDataset& dataset) {
    GDALRasterBand* const band = dataset.GetRasterBand(1);
    GDALRasterBand* const level = band->GetOverviewCount() ? band->GetOverview(0) : nullptr;
    const char* const method = level ? dataset.GetMetadataItem(pyramidMethodItem, ownDomain) : nullptr;
    return methodOf(method ? method : level ? level->GetMetadataItem("RESAMPLING") : nullptr);
}

// Creating

HRESULT FileRasterDataset::Create(IWorkspace* owner, BSTR datasetName, BSTR datasetFormat, IPoint* lowerLeft, int32_t columns, int32_t rows,
                                  double cellWidth, double cellHeight, int32_t newBandCount, rstPixelType pixels,
                                  ISpatialReference* reference, VARIANT_BOOL keep, IRasterStorageDef* definition) {
    return guarded([&]() -> HRESULT {
        // The cell sizes are tested with a negated comparison because NaN fails every comparison:
        // NaN <= 0 would be false and let it through.
        if (!datasetName || !*datasetName || !lowerLeft || columns < 1 || rows < 1 || newBandCount < 1 || !(cellWidth > 0)
            || !(cellHeight > 0))
            return E_INVALIDARG;
        double x = 0, y = 0;
        lowerLeft->QueryCoords(&x, &y);
        // Tests the upper right corner: with x = 500000 and 100 columns of 30 it is 503000. An
        // infinite or NaN origin makes the sum invalid too, so it needs no test of its own.
        if (!std::isfinite(x + columns * cellWidth) || !std::isfinite(y + rows * cellHeight)) return E_INVALIDARG;
        const GdalFormat* target = findGdalFormat(datasetFormat);
        if (!target) return refuseFormat(datasetFormat);
        if (target->writing == GdalFormat::Never) return E_NOTIMPL;
        if (!canHold(*target, pixels)) return RASTER_E_PIXELTYPE;
        if (const char* reason = whyNotBands(*target, newBandCount)) return reportFailure(E_INVALIDARG, pathIn(owner, datasetName), reason);
        // Only after all checks of the arguments: a refused call leaves the dataset that is open
        // at the moment untouched.
        Close();
        workspace = owner;
        const String path = pathIn(owner, datasetName);
        GdalFile::NewFile description{path,
                                      target,
                                      columns,
                                      rows,
                                      newBandCount,
                                      pixels,
                                      creationOptions(*target, pixels, newBandCount, definition),
                                      keep != VARIANT_FALSE};
        int32_t code = 0;  // a NITF header can only store corners in WGS 1984, and this must be known in advance
        if (target->name == std::wstring_view(L"NITF") && reference && reference->get_FactoryCode(&code) == S_OK && code == 4326)
            description.options.SetNameValue("ICORDS", "G");
        std::string reason;
        if (const HRESULT result = GdalFile::Create(description, file, reason); FAILED(result)) {
            file.reset();
            return reportFailure(result, path, reason);
        }
        file->Join(this);
        completeName = BString(path);
        ownFolder = FileSystemPath(path).GetPath(false);
        name = browseName = BString(FileSystemPath(path).GetFile());
        format = target->name;
        // Makes answers offer IRadarDataset although there is no radar data yet, so that a caller
        // can add it to the new file.
        canTakeSupportData = true;
        RETURN_IF_FAILED(file->Inspect([&](GDALDataset& dataset) -> HRESULT {
            readBlockSize(dataset);
            compression = compressionOf(GDALDataset::ToHandle(&dataset));
            return S_OK;
        }));
        permanent = keep != VARIANT_FALSE;
        store = file;
        SetBands(std::vector<BandDescription>(size_t(newBandCount), {String(), pixels, Variant(), rstRepresentationContinuous}));
        // Must precede StoreGeoreferencing, which takes no arguments and writes the transformation
        // and extent that this object holds.
        RETURN_IF_FAILED(SetMapGrid(columns, rows, {x, y, x + columns * cellWidth, y + rows * cellHeight}, reference));
        return StoreGeoreferencing();
    });
}

HRESULT FileRasterDataset::StoreGeoreferencing() {
    if (!file) return E_PENDING;
    ComPtr<IGeodataXform> xform;
    get_GeodataXform(&xform);
    WKSEnvelope native;
    nativeExtent->QueryWKSEnvelope(&native);
    return alter([&](GDALDataset& dataset) { return writeGeoreferencing(dataset, xform.get(), native); }, ItemStorage::Inside);
}

// State

HRESULT FileRasterDataset::get_IsEditable(VARIANT_BOOL* editable) { return answer(file && !slices && file->CanUpdate(), editable); }

HRESULT FileRasterDataset::RefreshRasterBlocks() {
    return guarded([&]() -> HRESULT {
        if (!file) return E_PENDING;
        const FilteredRaster::PixelChange change;
        file->StoreChangesOfUsers(this);  // first: others may delete statistics that are older than those stored below
        // Flush runs even if storeAll failed, so a problem with metadata does not keep pixels from
        // being written. If both fail, the error of the flush is the one reported.
        const HRESULT status = storeAll(), flushStatus = file->Flush();
        {
            std::lock_guard guard(lock);
            pyramidLevel = slices ? 0 : file->LevelCount();
        }
        lookForTable();
        refreshMetadata();
        return FAILED(flushStatus) ? reportFailure(flushStatus, completeName) : FAILED(status) ? reportFailure(status, completeName) : S_OK;
    });
}

// If the base class fails and a band still has edits, the file drops the pixels that it could not
// write. If no band has pending edits, the file is left as it is and only the error is explained.
HRESULT FileRasterDataset::CommitBands() {
    const HRESULT result = StoredRasterDataset::CommitBands();
    const auto isPending = [](StoredRasterBand* band) { return band->HasPendingEdits(); };
    if (FAILED(result) && file && std::any_of(storedBands.begin(), storedBands.end(), isPending))
        file->DiscardRefusedPixels();  // the bands keep their edits, and may discard them
    return explainWriteFailure(result);
}

HRESULT FileRasterDataset::WriteRasterBlock(IPnt* topLeft, IRaster* raster, int32_t mode, IPixelBlock* block) {
    return guarded([&] { return explainWriteFailure(StoredRasterDataset::WriteRasterBlock(topLeft, raster, mode, block)); });
}

// Adds a reason only if access was denied although the file itself is writable: then the format is
// what prevents editing. Success and E_INVALIDARG are passed on without a report.
HRESULT FileRasterDataset::explainWriteFailure(HRESULT result) const {
    const bool isFormat = result == STG_E_ACCESSDENIED && file && !file->CanUpdate() && RasterFiles::IsWritable(file->Name().ToUtf8());
    const char* const reason = isFormat ? "files of this format cannot be edited, only written as a whole" : "";
    return FAILED(result) && result != E_INVALIDARG ? reportFailure(result, completeName, reason) : result;
}

HRESULT FileRasterDataset::Close() {
    return guarded([&]() -> HRESULT {
        HRESULT status = S_OK;
        if (file) {
            // Guarded separately, so that an exception while storing cannot keep this dataset from
            // leaving the file. Of the errors from this step only a full disk is returned, and
            // only if Leave succeeded; others are dropped.
            const HRESULT metadataStatus = guarded([this] { return storeAll(); });
            status = file->Leave(this);
            if (metadataStatus == STG_E_MEDIUMFULL && SUCCEEDED(status)) status = metadataStatus;
        }
        ResetState();
        file.reset();
        slices.reset();
        {
            std::lock_guard guard(lock);
            attributeTable.reset();
            metadata.reset();
            info.reset();
        }
        supportData.reset();
        productFiles.clear();
        radarProperties.clear();
        hasTable = canTakeSupportData = false;
        storedSupportData = String();
        // Comes after the file was released, which may still have been reading from this memory.
        // The exchange empties the name, so a second Close does not unlink it again.
        if (!bytesName.IsEmpty()) VSIUnlink(std::exchange(bytesName, String()).ToUtf8().c_str());
        return status;
    });
}

HRESULT FileRasterDataset::Reopen() {
    return guarded([&]() -> HRESULT {
        if (file) return S_OK;
        if (completeName.IsEmpty()) return E_UNEXPECTED;
        // Open replaces the workspace with the null that it is given, and setName overwrites
        // completeName, so both are copied first. No owner is passed because completeName already
        // is the full path.
        const ComPtr<IWorkspace> savedWorkspace = workspace;
        const BString path = completeName;
        RETURN_IF_FAILED(Open(nullptr, path));
        workspace = savedWorkspace;
        return S_OK;
    });
}

HRESULT FileRasterDataset::put_Permanent(VARIANT_BOOL value) {
    if (file) file->SetPermanent(value != VARIANT_FALSE);
    return StoredRasterDataset::put_Permanent(value);
}

HRESULT FileRasterDataset::get_CompressionType(BSTR* text) { return answer(compression, text); }

// Pyramids

HRESULT FileRasterDataset::BuildPyramid(int32_t level, rstResamplingTypes method) { return Build(level, method, 0, 0, VARIANT_FALSE, 0); }

HRESULT FileRasterDataset::Build(int32_t level, rstResamplingTypes method, int32_t compressionType, int32_t compressionQuality,
                                 VARIANT_BOOL, int32_t) {
    return guarded([&]() -> HRESULT {
        if (!file) return E_PENDING;
        if (slices || (format == L"NetCDF" && !file->IsOnDisk())) return E_NOTIMPL;  // the pyramid would not be found again
        if (level < 0) {
            // Finds the first level at which both sides are at most 256. If levelSize halves the
            // size per level, 1000 by 600 gives 500 by 300 and then 250 by 150, so the result is
            // 2.
            for (level = 0; levelSize(width, level) > 256 || levelSize(height, level) > 256;) ++level;
            if (level == 0 && file->LevelCount() > 0) return S_OK;  // it needs none, and keeps those that it has
            level = std::max(level, file->FindLevel(30));  // rebuilds all existing ones
        }
        if (level > 30) return E_INVALIDARG;
        // One thematic band is enough to choose the method for a thematic dataset, as a single
        // method is passed on for the whole file.
        const bool isThematic = std::any_of(storedBands.begin(), storedBands.end(),
                                            [](StoredRasterBand* band) { return band->IsThematic(); });
        method = methodFor(method, isThematic);
        CPLStringList options;
        // JPEG is only used for 8-bit pixels; other types get DEFLATE, which ignores the quality.
        // In the remaining cases levels stay uncompressed only if no compression was requested and
        // the image has none either.
        if (compressionType == norvCompressionJPEG || compressionType == norvCompressionJPEGYCbCr) {
            options.SetNameValue("COMPRESS_OVERVIEW", pixelType == rstPixelU8 ? "JPEG" : "DEFLATE");
            options.SetNameValue("JPEG_QUALITY_OVERVIEW", CPLSPrintf("%d", compressionQuality));
        }
        else if (compressionType != norvCompressionNone || compression != L"None") options.SetNameValue("COMPRESS_OVERVIEW", "DEFLATE");
        storeAll();
        const HRESULT status = file->BuildLevels(level, gdalMethod(method), options, supportData && !file->IsOnDisk());
        if (FAILED(status)) return reportFailure(status, completeName);
        refreshMetadata();
        std::lock_guard guard(lock);
        pyramidLevel = file->LevelCount();
        // Converted to GDAL's name and back, so that the value is one that methodOf can also
        // return when the file is opened again.
        pyramidResamplingMethod = methodOf(gdalMethod(method));
        return S_OK;
    });
}

// The file as a whole

HRESULT FileRasterDataset::get_Files(IStringArray** files) {
    return guarded([&]() -> HRESULT {
        RETURN_IF_FAILED(answer(nullptr, files));
        if (!file) return E_PENDING;
        // Done before the files are listed, so that a side-car created by storing is in the list.
        storeAll();
        ComPtr<IStringArray> list;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_StringArray, list));
        for (const std::string& path : file->Files()) RETURN_IF_FAILED(list->Add(BString(String(path.c_str()))));
        for (const String& productFile : productFiles) {
            RETURN_IF_FAILED(list->Add(BString(productFile)));
            for (const std::string& sideCar : RasterFiles::SideCars(productFile.ToUtf8()))
                RETURN_IF_FAILED(list->Add(BString(String(sideCar.c_str()))));
        }
        refreshMetadata();
        *files = list.detach();
        return S_OK;
    });
}

HRESULT FileRasterDataset::get_FullName(IName** fullName) {
    return guarded([&]() -> HRESULT {
        RETURN_IF_FAILED(answer(nullptr, fullName));
        // A file on disk is named by its folder and file name, so that the workspace can find it.
        // Everything else keeps its complete name and gets a workspace name without a folder.
        const FileSystemPath path(pathBeside(BString(FileSystemPath(completeName).GetFile())));
        const bool isOnDisk = path.Exists() && String(completeName).Find(L"/vsi") != 0;
        const auto folder = workspaces::makeWorkspaceName(isOnDisk ? ownFolder : workspaces::FolderPath(), CLSID_RasterWorkspaceFactory);
        const auto result = makeObject<RasterDatasetName>();
        result->put_Name(isOnDisk ? BString(path.GetFile()) : completeName);
        result->putref_WorkspaceName(folder.get());
        *fullName = ComPtr<IName>(result).detach();
        return S_OK;
    });
}

HRESULT FileRasterDataset::Copy(BSTR copyName, IWorkspace* target, IDataset** copy) {
    return guarded([&]() -> HRESULT {
        RETURN_IF_FAILED(answer(nullptr, copy));
        const auto folder = query<IFileRasterWorkspace>(target);
        norvWorkspaceType workspaceType = norvWorkspaceFolder;
        if (target) target->get_Type(&workspaceType);
        // There are three ways to copy. A name with the extension of another format is written
        // anew by SaveAs; a file on disk is copied with CopyTo and opened from the target folder;
        // the rest goes to the base class, unless there are several slices.
        const bool isForFolder = file && copyName && folder && workspaceType == norvWorkspaceFolder;
        const String path = isForFolder ? pathIn(target, copyName) : String();
        const GdalFormat* const output = formatOfName(path);
        int32_t count = 0;  // of slices
        if (const auto info3 = query<IMultidimensionalInfo3>(lock.copy(info))) info3->get_RasterCount(&count);
        // Both comparisons are needed: if a.dat is in fact a TIFF, its extension differs from that
        // of b.tif but its format does not, so the file is copied instead of converted.
        const bool isOther = output && output != formatOfName(completeName) && format != output->name && count < 2;
        if (isOther) return FileSystemPath(path).Exists() ? DATASET_E_EXISTS : SaveAs(BString(path), nullptr, BString(output->name), copy);
        if (!isForFolder || !FileSystemPath(completeName).Exists() || !file->IsOnDisk())
            return count < 2 ? StoredRasterDataset::Copy(copyName, target, copy)
                             : reportFailure(E_NOTIMPL, completeName, "only the first of its slices would be copied. Save each slice, or "
                                                                      "copy NETCDF:\"file\":variable, which has all dates as bands");
        RETURN_IF_FAILED(file->CopyTo(path));
        refreshMetadata();
        ComPtr<IRasterDataset> dataset;
        RETURN_IF_FAILED(folder->OpenRasterDataset(copyName, &dataset));
        *copy = query<IDataset>(dataset).detach();
        return S_OK;
    });
}

// The answer is set to false first, and refusing is no error: a shared file, an image inside
// another file or a radar product in several folders returns S_OK with false. The base class
// decides on the rest.
HRESULT FileRasterDataset::CanDelete(VARIANT_BOOL* can) {
    RETURN_IF_FAILED(answer(VARIANT_FALSE, can));
    const bool isWhole = productFiles.empty() ? file && file->IsOnDisk() : isOneFolder();
    return !file || file->IsShared() || !isWhole ? S_OK : StoredRasterDataset::CanDelete(can);
}

// Whether all files of a radar product are in the same folder. Other products fill several folders, with more files than are read and maybe
// with the user's own: to delete such a product, delete its folder.
bool FileRasterDataset::isOneFolder() const {
    const auto folderOf = [](const String& path) { return std::filesystem::path(HostPath(path)).parent_path(); };
    return std::all_of(productFiles.begin(), productFiles.end(),
                       [&](const String& productFile) { return folderOf(productFile) == folderOf(String(completeName)); });
}

HRESULT FileRasterDataset::Delete() {
    if (file && file->IsShared()) return guarded([this] { return reportFailure(E_PENDING, completeName); });
    return StoredRasterDataset::Delete();
}

// A workspace that deletes datasets itself is called first, and calls this again with false.
HRESULT FileRasterDataset::Delete(bool throughWorkspace) {
    return guarded([&]() -> HRESULT {
        // Checked before the workspace is involved, so that a product in several folders is
        // refused whichever way the deletion started.
        if (!productFiles.empty() && !isOneFolder())
            return reportFailure(E_NOTIMPL, completeName,
                                 "the files of this radar product are in several folders: delete the folder of the product instead");
        if (throughWorkspace && query<IDatasetDeletion>(workspace)) return StoredRasterDataset::Delete(true);
        if (!productFiles.empty()) return GdalFile::DeleteProduct(productFiles);
        return !file ? E_PENDING : file->IsOnDisk() ? file->Delete() : E_NOTIMPL;  // an image inside a file is not deleted
    });
}

HRESULT FileRasterDataset::CanRename(VARIANT_BOOL* can) { return answer(file && file->IsOnDisk(), can); }

String FileRasterDataset::pathBeside(BSTR otherName) const {
    FileSystemPath target(ownFolder.Path());
    target.AppendFile(otherName);
    return target.Text();
}

// Rename and Replace differ only in the method of GdalFile that they pass. Pending changes are
// stored first, while the files still have their old names. The names in this object are not
// changed here: FileRenamed takes them from the file.
HRESULT FileRasterDataset::moveTo(BSTR otherName, HRESULT (GdalFile::*move)(const String&)) {
    return guarded([&]() -> HRESULT {
        if (!otherName || !*otherName) return E_INVALIDARG;
        if (!file) return E_PENDING;
        if (!productFiles.empty()) return reportFailure(E_NOTIMPL, completeName, whyNotRenamed);
        storeAll();
        return (file.get()->*move)(pathBeside(otherName));
    });
}

HRESULT FileRasterDataset::Rename(BSTR newName) { return moveTo(newName, &GdalFile::Rename); }

HRESULT FileRasterDataset::Replace(BSTR oldName) { return moveTo(oldName, &GdalFile::Replace); }

void FileRasterDataset::FileRenamed() {
    // Called before the lock is taken, as in Build. The new names are then set and the attribute
    // table closed under one lock, so that no thread that holds it sees the new name with the old
    // table.
    refreshMetadata();
    std::lock_guard guard(lock);
    setName(file->Name());
    closeAttributeTable();
}

}
