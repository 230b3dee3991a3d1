/*
 * Resolves an operation's dataset arguments: OpenDataset yields an existing dataset, CreateDataset
 * one to write into, made first if the argument is only a location. Both read the argument from
 * m_arguments, accept objects, names or text, and store a dataset name back where they derived
 * one. For a new dataset, makeOutput fills an Output in a fixed order (extent, location, format,
 * storage, workspace), since later helpers read what earlier steps stored. It then creates the
 * dataset, sets NoData unless the format is a cache, and checks that blocks can be written one by
 * one. The raster info supplies extent, cell size and block size, and may have its format changed.
 */
#include "functions/operations/BasicOperation.h"
#include "functions/operations/CellCount.h"
#include "functions/templates/RasterValues.h"
#include "paths/CloudRecognition.h"
#include "paths/Opening.h"
#include "paths/PathGrammar.h"
#include "pixelops/noData.h"
#include "pixelops/pixelTypes.h"
#include "util/RasterKeyPropertiesHelper.h"
#include "util/TableNames.h"

inline namespace tessarin {

namespace {

// makeOutput fills this step by step, so a helper that takes it by const reference may rely only
// on the members set before its call.
struct Output {  // the dataset to create, and its location
    // For a folder workspace, name is just the file name; for cloud storage it is the whole
    // location. openOutputWorkspace sets it.
    String location, name, format;
    rstPixelType type = rstPixelUnknown;
    int32_t columns = 0, rows = 0, bands = 0;
    double cellWidth = 0, cellHeight = 0;
    // Lower left corner of the adjusted extent, not of the extent that the raster info first
    // reported.
    ComPtr<IPoint> origin;
    ComPtr<ISpatialReference> reference;
    ComPtr<IRasterStorageDef> storage;
    ComPtr<IWorkspace> workspace;
};

// Anything that is not a name is returned unchanged. The result of Open is not reported, so
// callers have to query the interface they need and cope with null.
ComPtr<IUnknown> objectOf(IUnknown* nameOrObject) {
    ComPtr<IUnknown> object = nameOrObject;
    if (const auto name = query<IName>(nameOrObject)) name->Open(&object);
    return object;
}

// Stored flow partitions are opened as a computed dataset. Returns the stored dataset that it reads; null for all other datasets.
ComPtr<IDataset> flowPartition(IDataset* dataset) {
    ComPtr<IUnknown> arguments, input;
    Variant type;
    // Goes from the function dataset to its arguments, from there to the raster they name, and
    // finally to that raster's key properties. A missing link leaves type empty, and the last line
    // then returns null.
    if (const auto functionDataset = query<IFunctionRasterDataset>(dataset)) functionDataset->get_Arguments(&arguments);
    if (const auto nameArguments = query<IRasterNameArguments>(arguments)) nameArguments->get_RasterName(&input);
    input = objectOf(input.get());
    if (const auto properties = query<IRasterKeyProperties>(input)) properties->GetProperty(L"DataType"_bstr, type.Out());
    return type.IsText() && type.Text() == L"Flow-Partition" ? query<IDataset>(input) : nullptr;
}

// A null dataset counts as success and leaves name untouched, so callers test the name before they
// use it.
HRESULT fullNameOf(IDataset* dataset, ComPtr<IUnknown>& name) {
    ComPtr<IName> fullName;
    if (!dataset) return S_OK;
    RETURN_IF_FAILED(dataset->get_FullName(&fullName));
    name = query<IUnknown>(fullName);
    return S_OK;
}

ComPtr<IDataset> wholeDataset(const ComPtr<IDataset>& dataset) {  // of a band that is the only one of its dataset
    const auto band = query<IRasterBand>(dataset);
    ComPtr<IRasterDataset> owner;
    int32_t count = 0;
    // Whatever is not a band, or has no reachable owner, comes back as it was passed in.
    if (!band || FAILED(band->get_RasterDataset(&owner)) || !owner) return dataset;
    const auto bands = query<IRasterBandCollection>(owner);
    if (bands) bands->get_Count(&count);
    // A band of a three-band dataset stays a band, because replacing it would bring in the two
    // others. With one band, or no band collection to count, the owner is returned.
    return count < 2 ? query<IDataset>(owner) : dataset;
}

// Also fills cell size, cell counts, origin and spatial reference of the output. Fails with
// E_INVALIDARG if the pixel type is unknown or extent or cell size is missing.
HRESULT squareExtent(IRasterInfo* info, Output& output) {  // adjusts the extent to whole cells, keeping the upper left corner
    ComPtr<IEnvelope> extent;
    ComPtr<IPnt> cellSize;
    double left = 0, bottom = 0, right = 0, top = 0;
    info->get_Extent(&extent);
    info->get_CellSize(&cellSize);
    if (!extent || !cellSize || output.type == rstPixelUnknown) return E_INVALIDARG;
    RETURN_IF_FAILED(cellSize->QueryCoords(&output.cellWidth, &output.cellHeight));
    RETURN_IF_FAILED(extent->QueryCoords(&left, &bottom, &right, &top));
    RETURN_IF_FAILED(countCells(right - left, output.cellWidth, output.columns));
    RETURN_IF_FAILED(countCells(top - bottom, output.cellHeight, output.rows));
    // Only the right and bottom edges move. With left 100, top 200, cells of 30 and counts of 4
    // columns and 3 rows, the right edge becomes 220 and the bottom 110.
    RETURN_IF_FAILED(extent->PutCoords(left, top - output.rows * output.cellHeight, left + output.columns * output.cellWidth, top));
    info->get_SpatialReference(&output.reference);
    // The extent's own reference is the fallback when the raster info has none.
    if (!output.reference) extent->get_SpatialReference(&output.reference);
    // Must follow PutCoords: the lower left corner moves with the bottom edge, and the dataset is
    // created from this point.
    return extent->get_LowerLeft(&output.origin);
}

// Takes over the block and packet size of the raster info unchanged, so that the stored tiles
// match the blocks in which the operation writes.
HRESULT putCacheStorage(IRasterInfo* info, const Output& output) {
    const auto tiles = query<IRasterInfoStorage>(info);
    int32_t width = 0, height = 0, packet = 0;
    if (!tiles) return E_INVALIDARG;
    RETURN_IF_FAILED(info->get_BlockWidth(&width));
    RETURN_IF_FAILED(info->get_BlockHeight(&height));
    RETURN_IF_FAILED(tiles->get_PacketSize(&packet));
    RETURN_IF_FAILED(output.storage->put_TileWidth(width));
    RETURN_IF_FAILED(output.storage->put_TileHeight(height));
    RETURN_IF_FAILED(output.storage->put_CreationOptions(BString(String().Format(L"PACKETSIZE=%d", packet))));
    // Other pixel types leave here and keep the compression that the storage definition already
    // has; only floating-point pixels are set to LERC with quality 0.
    if (output.type != rstPixelF32 && output.type != rstPixelF64) return S_OK;
    RETURN_IF_FAILED(output.storage->put_CompressionType(norvCompressionLERC));
    return output.storage->put_CompressionQuality(0);
}

// Without tiles each block rewrites rows across the whole raster.
HRESULT putFileStorage(IRasterInfo* info, const Output& output) {
    int32_t width = 0, height = 0;
    // Geodatabase workspaces keep the tile settings of the storage definition.
    if (query<IGeodatabaseRasterWorkspace>(output.workspace)) return S_OK;
    RETURN_IF_FAILED(info->get_BlockWidth(&width));
    RETURN_IF_FAILED(info->get_BlockHeight(&height));
    // Tiles are square, with the shorter block side limited to 64 to 512. Blocks of 256 x 128 give
    // 128, 2048 x 1024 give 512, and 5000 x 1 give 64.
    const int32_t side = std::clamp(std::min(width, height), 64, 512);
    RETURN_IF_FAILED(output.storage->put_TileWidth(side));
    RETURN_IF_FAILED(output.storage->put_TileHeight(side));
    return output.storage->put_Tiled(VARIANT_TRUE);
}

// Both comparisons rely on the order of the pixel type enumeration. For files the limit depends on
// format and band count, so bands must be final and the workspace open before this is called.
bool canHold(const Output& output) {
    if (query<IGeodatabaseRasterWorkspace>(output.workspace)) return output.type <= rstPixelF64;
    const auto catalogue = createObject<IRasterFormatRegistration>(CLSID_RasterFormatCatalogue);
    // A location without extension is looked up as GRID.
    const String extension = FileSystemPath(output.location).GetExtension();
    rstPixelType highest = rstPixelUnknown;
    if (catalogue)
        catalogue->GetHighestPixelType(BString(extension.IsEmpty() ? String(L"GRID") : extension), output.bands, VARIANT_FALSE, &highest);
    return output.type <= highest;
}

// Many file extensions stand for grid folders, which are not written here; the catalogue may know another format.
String writableFormat(const Output& output) {
    const auto catalogue = createObject<IRasterFormatRegistration>(CLSID_RasterFormatCatalogue);
    VARIANT_BOOL can = VARIANT_FALSE;
    ComPtr<IRasterFormat> format;
    BString title;
    // Only GRID that the catalogue cannot save is reconsidered. In each other case, and when a
    // later lookup fails, the derived format is kept.
    if (!catalogue || output.format != L"GRID" || FAILED(catalogue->CanSaveAs(BString(output.format), &can)) || can) return output.format;
    if (FileSystemPath(output.name).GetExtension().IsEmpty() || catalogue->FindFormat(BString(output.name), &format) != S_OK || !format)
        return output.format;
    return SUCCEEDED(format->get_Title(&title)) && !title.IsEmpty() ? String(title) : output.format;
}

// The extended interface is tried first because it alone accepts the storage definition. Through
// the plain file interface, tile size, compression and pyramid settings are not passed on.
HRESULT create(const Output& output, ComPtr<IRasterDataset>& dataset) {
    const BString name(output.name), format(writableFormat(output));
    if (const auto workspace = query<IExtendedRasterWorkspace>(output.workspace))
        return workspace->CreateRasterDataset(name, format, output.origin.get(), output.columns, output.rows, output.cellWidth,
                                              output.cellHeight, output.bands, output.type, output.reference.get(), VARIANT_TRUE,
                                              output.storage.get(), L"Defaults"_bstr, &dataset);
    if (const auto workspace = query<IFileRasterWorkspace>(output.workspace))
        return workspace->CreateRasterDataset(name, format, output.origin.get(), output.columns, output.rows, output.cellWidth,
                                              output.cellHeight, output.bands, output.type, output.reference.get(), VARIANT_TRUE, &dataset);
    return E_INVALIDARG;
}

// Allows other processes to write while this one keeps the dataset open. E_NOTIMPL for formats that can only be written as a whole, unless
// the output is a single block.
HRESULT allowConcurrentWriting(IRasterDataset* dataset, IRasterInfo* info, const Output& output) {
    const auto file = query<IRasterDataset3>(dataset);
    const auto storage = query<IRasterInfoStorage>(info);
    BString path;
    int32_t width = 0, height = 0, packet = 0;
    VARIANT_BOOL editable = VARIANT_FALSE;
    // Only GDAL datasets are tested; the rest are accepted as they are.
    if (!query<IGdalDataset>(dataset) || !file || !storage) return S_OK;
    info->get_BlockWidth(&width);
    info->get_BlockHeight(&height);
    storage->get_PacketSize(&packet);
    // A packet size of 0 would make the block limits below 0, and no output would count as a
    // single block.
    packet = std::max(packet, 1);
    RETURN_IF_FAILED(dataset->get_CompleteName(&path));
    // A file not yet on disk is accepted if one block covers it. With blocks of 256 and a packet
    // size of 8, that is up to 2048 x 2048 cells. The 64-bit product avoids overflow.
    if (!FileExists(path) && output.columns <= int64_t(width) * packet && output.rows <= int64_t(height) * packet) return S_OK;
    const HRESULT status = file->RefreshRasterBlocks();
    if (FAILED(status) && status != E_NOTIMPL) return status;
    // E_NOTIMPL: the format cannot store which pixels are still missing. That matters only if it cannot be opened before all are written.
    ComPtr<IRasterDataset> newDataset;
    // Being able to open the unfinished dataset a second time shows that it is readable before all
    // pixels exist, so E_NOTIMPL is then tolerated.
    if (status == E_NOTIMPL && FAILED(RasterUtil::OpenRasterDataset(String(path), &newDataset))) return E_NOTIMPL;
    RETURN_IF_FAILED(file->get_IsEditable(&editable));
    return editable ? S_OK : E_NOTIMPL;
}

// For example, -9999 is outside for unsigned 8-bit pixels. Non-integer values, floating-point
// pixel types and types without a known range give false, which leaves the value accepted.
bool isOutside(const Variant& value, rstPixelType type) {  // an integer that pixels of an integer type cannot have
    double smallest = 0, largest = 0;
    if (!value.IsInteger() || type > rstPixelS32 || FAILED(QueryMinMax(type, &smallest, &largest))) return false;
    const double number(value);
    return number < smallest || number > largest;
}

}

// Created on first use and then shared by the methods here. Null means that creation failed; the
// next call tries again.
IDatasetOpener* BasicOperation::datasetOpener() {
    if (!m_datasetOpener) m_datasetOpener = createObject<IDatasetOpener>(CLSID_DatasetOpener);
    return m_datasetOpener.get();
}

// Returns S_FALSE if the argument is not set, so that callers can tell an omitted argument from
// one that cannot be opened. Objects, names and text are accepted; other values give E_INVALIDARG.
HRESULT BasicOperation::OpenDataset(const wchar_t* name, IDataset** result) {
    if (!result) return E_POINTER;
    if (!m_arguments) return E_PENDING;
    Variant value;
    if (m_arguments->GetProperty(BString(name), value.Out()) != S_OK) return S_FALSE;
    ComPtr<IDataset> dataset;
    ComPtr<IUnknown> datasetName;
    if (const auto object = value.Object()) {
        if (const auto raster = query<IRaster2>(object)) {
            ComPtr<ITable> table;
            ComPtr<IRasterDataset> owner;
            raster->get_AttributeTable(&table);
            raster->get_RasterDataset(&owner);
            // Returns at once: the dataset is neither unwrapped nor is the argument replaced by a
            // name.
            if (query<IAttributeTableKind>(table)) return queryTo(owner, result);
            dataset = query<IDataset>(owner);
        }
        else dataset = query<IDataset>(object);
        // Unwrapping comes first, since flowPartition examines the dataset and not its band.
        dataset = wholeDataset(dataset);
        if (const auto partition = flowPartition(dataset.get())) dataset = partition;
        if (dataset) RETURN_IF_FAILED(fullNameOf(dataset.get(), datasetName));
        else {
            // The object was no dataset, so it has to be a name. It is opened here, and the name
            // itself is kept for the argument.
            const auto source = query<IName>(object);
            ComPtr<IUnknown> target;
            if (!source || source->Open(&target) != S_OK) return E_INVALIDARG;
            dataset = query<IDataset>(target);
            datasetName = object;
        }
    }
    else if (value.IsText()) {
        RETURN_IF_FAILED(OpenDatasetFromLocation(value.Text(), &dataset));
        RETURN_IF_FAILED(fullNameOf(dataset.get(), datasetName));
    }
    else return E_INVALIDARG;

    if (datasetName) {
        IDatasetOpener* const opener = datasetOpener();
        BString location;
        ComPtr<IUnknown> newName;
        if (!opener) return E_FAIL;
        // Turns the name into a location and back into a new name. If either step fails, the first
        // name is still good enough and is stored instead.
        if (opener->get_Location(Variant(datasetName), &location) == S_OK && SUCCEEDED(opener->CreateName(location, &newName)) && newName)
            datasetName = newName;
        RETURN_IF_FAILED(m_arguments->SetProperty(BString(name), Variant(datasetName)));
    }
    return answer(dataset, result);
}

// type and bandCount matter only if a dataset has to be created; one that the argument already
// refers to is used with the pixel type and bands it has. Returns S_FALSE if the argument is not
// set.
HRESULT BasicOperation::CreateDataset(const wchar_t* name, rstPixelType type, int32_t bandCount, IPropertySet* keyProperties,
                                      IDataset** result) {
    if (!result) return E_POINTER;
    if (!m_arguments || !m_rasterInfo) return E_PENDING;
    Variant value;
    if (m_arguments->GetProperty(BString(name), value.Out()) != S_OK) return S_FALSE;
    ComPtr<IUnknown> datasetName;
    auto dataset = query<IDataset>(value.Object());
    if (dataset) RETURN_IF_FAILED(fullNameOf(dataset.get(), datasetName));
    else {
        String location = value.IsText() ? value.Text() : String();
        if (const auto source = query<IName>(value.Object())) {
            ComPtr<IUnknown> target;
            if (source->Open(&target) != S_OK) return E_INVALIDARG;
            dataset = query<IDataset>(target);
        }
        // Reached with a null dataset also when the opened name gave no dataset; the object may
        // then still supply a location.
        if (const auto locationSource = dataset ? nullptr : query<ILocation>(value.Object())) {
            BString text;
            RETURN_IF_FAILED(locationSource->get_Location(&text));
            location = text;
        }
        if (!dataset) {
            if (location.IsEmpty()) return E_INVALIDARG;
            RETURN_IF_FAILED(makeOutput(location, type, bandCount, dataset));
            // After opening by name, datasetName stays null, and the argument keeps the name it
            // already holds.
            RETURN_IF_FAILED(fullNameOf(dataset.get(), datasetName));
            BString address;
            RasterUtil::GetCompleteName(query<IName>(datasetName).get(), &address);
            CommandCache::Remove(Variant(address));  // an aborted run may have left the previous dataset of this name in the cache
        }
    }
    if (const auto properties = keyProperties ? query<IRasterKeyProperties>(dataset) : nullptr) {
        const HRESULT status = RasterKeyPropertiesHelper::SetProperties(properties.get(), keyProperties);
        RETURN_IF_FAILED(status);
        // Blocks are refreshed only on S_OK; other success codes skip this.
        if (const auto reader = status == S_OK ? query<IRasterDataset3>(dataset) : nullptr) reader->RefreshRasterBlocks();
    }
    if (datasetName) RETURN_IF_FAILED(m_arguments->SetProperty(BString(name), Variant(datasetName)));
    return answer(dataset, result);
}

HRESULT BasicOperation::makeOutput(const wchar_t* location, rstPixelType type, int32_t bandCount, ComPtr<IDataset>& dataset) {
    Output output;
    output.location = location;
    output.type = type;
    output.bands = bandCount;
    // Has to come first: it rejects an unknown pixel type and supplies the origin, size and
    // reference used further down.
    RETURN_IF_FAILED(squareExtent(m_rasterInfo.get(), output));
    // A count below 1 asks for as many bands as the raster info has.
    if (output.bands < 1) m_rasterInfo->get_BandCount(&output.bands);
    if (output.bands < 1) return E_INVALIDARG;

    if (RasterUtil::InsideRasterStore(output.location)) {
        if (!m_createHelper) m_createHelper = createObject<ICloudPathClassifier>(CLSID_CloudPathClassifier);
        BString mappedLocation;
        if (!m_createHelper) return E_FAIL;
        if (const HRESULT status = m_createHelper->MapRasterStoreLocation(BString(output.location), &mappedLocation); FAILED(status))
            return chain(status);
        // An empty mapping means that the location stays as given. Format and workspace are
        // derived from the mapped one.
        if (!mappedLocation.IsEmpty()) output.location = mappedLocation;
    }

    const auto info = query<IRasterInfoStorage>(m_rasterInfo);
    BString format, infoFormat;
    if (!info) return E_INVALIDARG;
    RETURN_IF_FAILED(DeriveRasterFormat(output.location, &format));
    output.format = format.IsEmpty() ? String(L"CACHE") : String(format);
    info->get_Format(&infoFormat);
    // A specific format already in the raster info is left alone; only an empty one or the general
    // CACHE gives way to the derived format.
    if (infoFormat.IsEmpty() || CompareText(infoFormat, L"CACHE") == 0) RETURN_IF_FAILED(info->put_Format(BString(output.format)));

    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterStorageDef, output.storage));
    RETURN_IF_FAILED(output.storage->put_Origin(output.origin.get()));
    // Pyramids are on unless the argument turns them off, which is passed on as level 0.
    if (!True(m_arguments.get(), L"BuildPyramids", true)) RETURN_IF_FAILED(output.storage->put_PyramidLevel(0));
    // Must precede the storage choice, because canHold and putFileStorage ask which kind of
    // workspace it is.
    RETURN_IF_FAILED(openOutputWorkspace(output.location, output.name, output.workspace));

    // Cache formats skip both the pixel type check and NoData; their tiles follow the raster info
    // exactly, while files get limited square tiles.
    const bool isCache = RasterUtil::IsVRK(output.format);
    if (isCache) RETURN_IF_FAILED(putCacheStorage(m_rasterInfo.get(), output));
    else if (!canHold(output)) return chain(RASTER_E_PIXELTYPE);
    else RETURN_IF_FAILED(putFileStorage(m_rasterInfo.get(), output));
    ComPtr<IRasterDataset> rasterDataset;
    RETURN_IF_FAILED(create(output, rasterDataset));
    if (!isCache) RETURN_IF_FAILED(putNoData(rasterDataset.get(), type, output.bands));
    dataset = query<IDataset>(rasterDataset);
    if (!dataset) return E_FAIL;
    const HRESULT status = allowConcurrentWriting(rasterDataset.get(), m_rasterInfo.get(), output);
    if (SUCCEEDED(status)) return S_OK;
    // A dataset that cannot be written in blocks is removed again, and the caller gets null
    // instead of an unusable output. Only E_NOTIMPL gets the explanatory message.
    dataset->Delete();
    dataset.reset();
    return status == E_NOTIMPL ? chain(status, L"This format cannot be written block by block.", output.name) : status;
}

// A plain file name such as out.tif has no folder, so the current directory "." is opened and the
// name stays out.tif.
HRESULT BasicOperation::openOutputWorkspace(const String& location, String& name, ComPtr<IWorkspace>& workspace) {
    if (!RasterUtil::IsCloudStorage(location)) {
        const FileSystemPath path(location);
        const String folder = path.GetPath(false);
        name = path.GetFile();
        return RasterUtil::OpenRasterWorkspace(folder.IsEmpty() ? String(L".") : folder, &workspace);
    }
    ComPtr<IUnknown> target, workspaceObject;
    ComPtr<IWorkspaceName> folder;
    // Called for its side effect too: it fills m_datasetOpener, which the next line uses directly.
    if (!datasetOpener()) return E_FAIL;
    RETURN_IF_FAILED(m_datasetOpener->CreateName(BString(location), &target));
    if (const auto datasetName = query<IDatasetName>(target)) RETURN_IF_FAILED(datasetName->get_WorkspaceName(&folder));
    const auto source = query<IName>(folder);
    if (!source) return E_FAIL;
    RETURN_IF_FAILED(source->Open(&workspaceObject));
    workspace = query<IWorkspace>(workspaceObject);
    // In cloud storage the full location serves as the dataset name, unlike in folders.
    name = location;
    return workspace ? S_OK : E_FAIL;
}

// Works band by band, as the operation may supply a different NoData value for each. A value that
// is missing or does not fit the pixel type is replaced by a default.
HRESULT BasicOperation::putNoData(IRasterDataset* dataset, rstPixelType type, int32_t bandCount) {
    const auto bands = query<IRasterBandCollection>(dataset);
    Variant noData;
    get_NoData(noData.Out());
    for (int32_t i = 0; i < bandCount; ++i) {
        ComPtr<IRasterBand> band;
        Variant value;
        if (!bands) return E_INVALIDARG;
        RETURN_IF_FAILED(bands->Item(i, &band));
        RETURN_IF_FAILED(GetNoDataElement(noData, i, value));
        if (value.IsEmpty() || isOutside(value, type)) {
            // Minimum above maximum is an empty range, which remains if QueryMinimumMaximum sets
            // nothing.
            double minimum = 1, maximum = 0;
            QueryMinimumMaximum(&minimum, &maximum);
            // Types up to unsigned 16-bit get a value computed from the data range; for the wider
            // ones it depends on the type alone.
            if (type <= rstPixelU16) ComputeNoDataValue(type, minimum, maximum, &value);
            else GetNoDataValue(type, &value);
        }
        // If there is still no numeric value, the band is left as created.
        if (const auto properties = value.IsNumeric() ? query<IRasterProps>(band) : nullptr)
            RETURN_IF_FAILED(properties->put_NoDataValue(value));
    }
    return S_OK;
}

}
