/*
 * Saves a raster with several slices as one new netCDF or Zarr file, through GDAL's
 * multidimensional interface. saveSlices checks the workspace and the name, then runs
 * SliceWriter::Inspect, which gathers the grid, the pixel type and the variables with their
 * slices, and SliceWriter::Write, which copies the pixels part by part. Both share the writer's
 * members: pixel type, NoData value and storage blocks must be settled before the arrays are
 * created, and these must exist before pixels are written. If Inspect, Write or the final opening
 * fails, saveSlices deletes whatever lies under the path.
 */
#include "Modules/formats/SliceWriter.h"
#include <algorithm>
#include <cerrno>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <limits>
#include <sstream>
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>
#include "Modules/formats/SliceAxes.h"
#include "Modules/raster/FileRasterDataset.h"
#include "Modules/raster/gdal/GdalErrors.h"
#include "frame/frame.h"
#include "paths/CreationOptions.h"
#include "paths/ObjectGraph.h"
#include "paths/PathStrings.h"
#include "pixelops/pixelops.h"
#include "raster/BasicRasterHelpers.h"
#include "util/RasterDB.h"

inline namespace tessarin {

namespace {

using Stores = std::vector<std::shared_ptr<SliceStore>>;

// Looks at the raster's own dataset first and then at the sources of a function dataset. The order
// matters: createArrays takes the texts of the whole file from the first store, and chooseParts
// uses the first one that knows a variable.
Stores storesBelow(IRaster* raster) {  // also through functions
    ComPtr<IRasterDataset> dataset;
    ComPtr<IArray> sources;
    Stores stores;
    const auto add = [&](IUnknown* source) {
        const auto dataset3 = query<IRasterDataset3>(source);
        const auto* const file = dynamic_cast<FileRasterDataset*>(dataset3.get());
        if (file && file->Slices()) stores.push_back(file->Slices());
    };
    if (const auto raster2 = query<IRaster2>(raster)) raster2->get_RasterDataset(&dataset);
    add(dataset.get());
    if (const auto functionDataset = query<IFunctionRasterDataset>(dataset)) functionDataset->get_SourceDatasets(&sources);
    if (sources) eachElement(sources.get(), [&](int32_t, IUnknown* source) { add(source); });
    return stores;
}

void copyTexts(SliceStore& source, GDALGroup& root) {  // of the file as a whole
    auto visitor = source.Visit();
    visitor.Keep();
    for (const char* const name : {"title", "source", "institution"})
        if (visitor.Dataset()) putText(root, name, textOf(*visitor.Dataset()->GetRootGroup(), name));
}

// Inspect has to succeed before Write. Write uses up the collected variables, because it must
// release their arrays to close the file.
class SliceWriter {
public:
    SliceWriter(const GdalFormat& format, const std::string& path) : format(format), path(path) {}
    HRESULT Inspect(IRaster* source, IRasterStorageDef* definition);  // collects what is to be written
    HRESULT Write();

private:
    struct Variable {
        BString name;
        std::string path;  // the name in UTF-8
        std::vector<ComPtr<IMultidimensionalDefinition>> slices;
        // writePixels derives the position of a slice from its index alone, so these sizes have to
        // multiply to the number of slices and follow their order.
        std::vector<std::pair<BString, std::vector<double>>> dimensions;  // the last one varies fastest
        int32_t columns = 0, rows = 0;  // read and written at a time
        SliceAxes::Array array;
        bool isBottomUp = false;  // its first row is the lowest
    };

    HRESULT refuse(const char* reason) const { return reportFailure(E_INVALIDARG, String(path.c_str()), reason); }
    HRESULT inspectVariable(const BString& name);
    void chooseBlocks(IRasterStorageDef* definition);
    void chooseParts(Variable& variable) const;
    template <class Visitor> HRESULT eachPart(const Variable& variable, Visitor&& visit);  // visit(plane, column, row, slice)
    HRESULT findNoData();
    GDALDatasetUniquePtr create() const;
    bool reserveDiskSpace(size_t bytes) const;
    HRESULT tryName() const;
    std::string sharedGroup() const;  // "a/b/"; empty: the root
    HRESULT createArrays(GDALDatasetUniquePtr& file);
    HRESULT describe(const Variable& variable) const;
    HRESULT writePixels(const Variable& variable);
    HRESULT finishMetadata() const;

    const GdalFormat& format;
    const std::string path;
    // A clone made by Inspect, because reading changes the selected slice and findNoData may
    // change the pixel type.
    ComPtr<IRaster> raster;  // shows one slice after the other
    ComPtr<IMultidimensionalInfo> info;
    Stores sources;
    std::vector<Variable> variables;
    SliceAxes::Grid grid;
    rstPixelType type = rstPixelUnknown;
    // Empty means that findNoData has to search for a value. It can stay empty after the search,
    // and then the arrays get no NoData value.
    Variant noData;
    CPLStringList options;
    bool hasBlocks = false;
    int32_t blockColumns = 1, blockRows = 1;
    RasterStatusHelper progress;
    // Runs on from findNoData to writePixels, as the progress range set by Write covers both
    // passes.
    int32_t position = 0;
    size_t bytesWritten = 0;  // bytes of pixels that were written
};

HRESULT SliceWriter::Inspect(IRaster* source, IRasterStorageDef* definition) {
    RETURN_IF_FAILED(CloneAs(source, &raster));
    const auto properties = query<IRasterProps>(raster);
    ComPtr<IEnvelope> box;
    ComPtr<ISpatialReference> spatialReference;
    ComPtr<IStringArray> names;
    Variant rasterNoData;
    int32_t bands = 0, count = 0;
    query<IRasterBandCollection>(raster)->get_Count(&bands);
    if (bands != 1) return refuse("a slice can only have one band: save each band separately");
    RETURN_IF_FAILED(properties->get_Width(&grid.columns));
    RETURN_IF_FAILED(properties->get_Height(&grid.rows));
    RETURN_IF_FAILED(properties->get_PixelType(&type));
    RETURN_IF_FAILED(properties->get_Extent(&box));
    RETURN_IF_FAILED(properties->get_SpatialReference(&spatialReference));
    RETURN_IF_FAILED(properties->get_NoDataValue(rasterNoData.Out()));
    RETURN_IF_FAILED(GetNoDataElement(rasterNoData, 0, noData));
    if (!canHold(format, type)) return RASTER_E_PIXELTYPE;
    // Sixteen bytes hold even a complex number of two doubles. If the value does not fit the pixel
    // type, types below rstPixelF32 start with an empty one, and the others use NaN.
    uint8_t element[16];
    if (!noData.IsNumeric() || !NoDataAs(noData, type, element)) noData = type < rstPixelF32 ? Variant() : Variant(NAN);
    grid.extent = rasterobject::cornersOf(box.get());
    OGRSpatialReference reference;
    // GDAL otherwise follows the axis order of the authority, which puts latitude before longitude
    // for many geographic references.
    reference.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    if (const std::string text = textOf(spatialReference.get()); !text.empty() && reference.importFromWkt(text.c_str()) == OGRERR_NONE)
        grid.reference = reference;
    sources = storesBelow(raster.get());
    // Has to come before the variables are inspected, since chooseParts rounds to the blocks
    // chosen here, and after the grid size and the pixel type are known.
    chooseBlocks(definition);
    RETURN_IF_FAILED(query<IMultidimensionalRaster2>(raster)->get_MultidimensionalInfo(&info));
    RETURN_IF_FAILED(info->GetVariableNames(&names));
    RETURN_IF_FAILED(names->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        BString name;
        RETURN_IF_FAILED(names->get_Element(i, &name));
        RETURN_IF_FAILED(inspectVariable(name));
    }
    return S_OK;
}

HRESULT SliceWriter::inspectVariable(const BString& name) {
    Variable variable;
    variable.name = name;
    variable.path = String(name).ToUtf8();
    ComPtr<IArray> slices;
    ComPtr<IStringArray> names;
    int32_t count = 0;
    RETURN_IF_FAILED(query<IMultidimensionalInfo3>(info)->GetVariableSlices(name, 0, &slices));
    eachElement(slices.get(), [&](int32_t, IUnknown* slice) { variable.slices.push_back(query<IMultidimensionalDefinition>(slice)); });
    RETURN_IF_FAILED(info->GetDimensionNames(name, &names));
    RETURN_IF_FAILED(names->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        BString dimension;
        ComPtr<IDoubleArray> list;
        const double* values = nullptr;
        int32_t size = 0;
        RETURN_IF_FAILED(names->get_Element(i, &dimension));
        RETURN_IF_FAILED(info->GetDimensionValues(dimension, name, &list, nullptr));
        RETURN_IF_FAILED(list->GetData(&values, &size));
        variable.dimensions.emplace_back(dimension, std::vector<double>(values, values + size));
    }
    chooseParts(variable);
    variables.push_back(std::move(variable));
    return S_OK;
}

// Storage blocks contain a part of one slice. Unless the caller specifies tiles, they divide it evenly, and uncompressed netCDF files have
// none.
void SliceWriter::chooseBlocks(IRasterStorageDef* definition) {
    VARIANT_BOOL isTiled = VARIANT_FALSE;
    int32_t width = 0, height = 0;
    BString definitionOptions;
    options = creationOptions(format, type, 1, definition);
    definition->get_Tiled(&isTiled);
    definition->get_CreationOptions(&definitionOptions);
    if (isTiled) definition->get_TileWidth(&width), definition->get_TileHeight(&height);
    bool isSize = false;
    for (const String& item : DelimitedList(definitionOptions, L";,")) {  // "BLOCKSIZE=1,256,512": rows and columns are the last ones
        const int32_t equals = item.Find(L'=');
        if (equals >= 0) isSize = item.Left(equals).CompareNoCase(L"BLOCKSIZE") == 0;
        // The height takes the previous width before the width is replaced, so the last two
        // numbers win: in the example, width and height are first 1 and 0, then 256 and 1, then
        // 512 and 256. Items without an equals sign belong to BLOCKSIZE until another option
        // starts. A single number leaves the height at 0, which means that none is given.
        if (isSize) height = equals < 0 ? width : 0, width = item.Mid(equals + 1).AsLong();
    }
    hasBlocks = width > 0 || format.traits.isFolder || !EQUAL(options.FetchNameValueDef("COMPRESS", "NONE"), "NONE");
    if (!hasBlocks) return;
    // A given size is only limited to the grid. Otherwise the grid is divided into the fewest
    // blocks of at most 256: 1000 pixels make 4 blocks of 250, and 257 make one of 129 and one of
    // 128.
    const auto chooseSize = [](int32_t size, int32_t tile) {
        return tile > 0 ? std::min(size, tile) : int32_t(std::ceil(size / std::ceil(size / 256.0)));
    };
    blockColumns = chooseSize(grid.columns, width);
    blockRows = chooseSize(grid.rows, height);
}

// Parts consist of whole storage blocks of both files, if all slices that share a block of the source fit into memory: each block is then
// unpacked and packed once.
void SliceWriter::chooseParts(Variable& variable) const {
    int32_t sourceColumns = 1, sourceRows = 1;
    size_t slicesTogether = 1;
    for (const auto& source : sources)
        if (const auto* const sourceVariable = source->FindVariable(variable.name)) {
            sourceColumns = source->blockColumns, sourceRows = source->blockRows;
            slicesTogether = std::min(source->SlicesTogether(*sourceVariable), variable.slices.size());
            break;
        }
    const int64_t maxPixels = int64_t(SliceStore::maxWindowBytes / size_t(bytesPerPixel(type)) / slicesTogether);  // in pixels
    // A source block that does not fit into memory is no longer respected, and the parts follow
    // the output blocks alone.
    if (int64_t(sourceColumns) * sourceRows > maxPixels) sourceColumns = sourceRows = 1;
    // The unit is the smallest multiple of the output block that covers a source block, and at
    // least one unit is taken even if it exceeds the limit. With source blocks of 300, output
    // blocks of 256 and a limit of 2000, the unit is 512 and the result 1536, or the grid size if
    // that is smaller.
    const auto wholeBlocks = [](int64_t limit, int32_t sourceBlock, int32_t outputBlock, int32_t size) {
        const int32_t unit = (sourceBlock + outputBlock - 1) / outputBlock * outputBlock;
        return int32_t(std::min<int64_t>(size, std::max<int64_t>(limit / unit, 1) * unit));
    };
    // Columns come first, with room for one row of the taller blocks, and the rows take what
    // remains. If 1,000,000 pixels fit and output blocks are 250 by 250, up to 4000 columns are
    // possible; a grid of 1000 columns then leaves 1000 rows.
    variable.columns = wholeBlocks(maxPixels / std::max(sourceRows, blockRows), sourceColumns, blockColumns, grid.columns);
    variable.rows = wholeBlocks(maxPixels / variable.columns, sourceRows, blockRows, grid.rows);
}

// Reads the slices one after the other for one part of the grid before it moves to the next part,
// so that a source block shared by several slices is still at hand. Parts at the right and lower
// edges can be smaller. The visitor may change the pixels but must not keep the plane, because the
// block is reused for the next read. The number of visits has to match the sum in Write.
template <class Visitor> HRESULT SliceWriter::eachPart(const Variable& variable, Visitor&& visit) {
    const auto cube = query<IMultidimensionalRaster>(raster);
    ComPtr<IPixelBlock> block;
    for (int32_t row = 0; row < grid.rows; row += variable.rows)
        for (int32_t column = 0; column < grid.columns; column += variable.columns) {
            const int32_t width = std::min(variable.columns, grid.columns - column), height = std::min(variable.rows, grid.rows - row);
            ComPtr<IPnt> corner;
            RETURN_IF_FAILED(rasterobject::makePnt(column, row, corner));
            RETURN_IF_FAILED(rasterobject::reuseBlock({1, width, height, type}, block));
            for (size_t slice = 0; slice < variable.slices.size(); ++slice) {
                // A success code other than S_OK also stops the save.
                if (progress.FirePosition(++position) != S_OK) return RASTER_E_CANCELLED;
                RETURN_IF_FAILED(cube->putref_MultidimensionalDefinition(variable.slices[slice].get()));
                RETURN_IF_FAILED(raster->Read(corner.get(), block.get()));
                RETURN_IF_FAILED(visit(planeOf(block.get(), 0), column, row, slice));
            }
        }
    return S_OK;
}

// Missing pixels need a value that no valid one has: the lowest of a signed type, the highest of an unsigned one, or one near it. 32-bit
// values are searched in blocks of 65,536. If all are used, missing pixels require a wider type. Zarr omits blocks of zeros, and always
// needs a value.
HRESULT SliceWriter::findNoData() {
    HRESULT result = S_OK;
    visitElementType(type, [&](auto pixel) {
        using Pixel = decltype(pixel);
        if constexpr (std::is_integral_v<Pixel>) {
            constexpr int64_t first = std::is_signed_v<Pixel> ? std::numeric_limits<Pixel>::min() : std::numeric_limits<Pixel>::max();
            constexpr int shift = sizeof(Pixel) > 2 ? 16 : 0;
            // Index 0 stands for `first`, and the index grows with the distance from it. A signed
            // 16-bit value of -32766 marks entry 2, and so does an unsigned byte of 253; a 32-bit
            // value that is 70,000 away from `first` marks entry 1.
            std::vector<bool> used(size_t(1) << std::min<size_t>(16, 8 * sizeof(Pixel)));
            bool isAnyMissing = false;
            const auto collect = [&](const PixelPlane& plane, int32_t, int32_t, size_t) {
                for (size_t i = 0; i < plane.count(); ++i)
                    if (plane.isValid(i)) used[size_t(std::abs(plane.as<Pixel>()[i] - first) >> shift)] = true;
                    else isAnyMissing = true;
                return S_OK;
            };
            // One value and one type serve all variables, so the pixels of each are searched
            // before the choice is made.
            for (size_t i = 0; i < variables.size() && SUCCEEDED(result); ++i) result = eachPart(variables[i], collect);
            const int64_t freeOffset = (std::ranges::find(used, false) - used.begin()) << shift;
            // If 255 and 254 are used and 253 is not, unsigned bytes get 255 - 2 = 253. In 32
            // bits, a free entry stands for 65,536 unused values, of which the one nearest to
            // `first` is taken; a double holds it exactly.
            if (std::ranges::find(used, false) != used.end()) noData = Variant(double(first < 0 ? first + freeOffset : first - freeOffset));
            else if (isAnyMissing || format.traits.isFolder) {
                // The new value lies outside the range of the old type, or is NaN, so no valid
                // pixel can equal it.
                type = sizeof(Pixel) == 1 ? rstPixelS16 : sizeof(Pixel) == 2 ? rstPixelS32 : rstPixelF64;
                noData = Variant(sizeof(Pixel) == 1 ? -32768.0 : sizeof(Pixel) == 2 ? -2147483648.0 : double(NAN));
            }
        }
    });
    // From now on the raster itself delivers the type with which the arrays are created.
    return FAILED(result) ? result : query<IRasterProps>(raster)->put_PixelType(type);
}

// Deletes whatever exists under the path and starts with an empty file. This happens twice in a
// save: tryName makes a trial file, and createArrays replaces it. Only the three options listed
// here are passed on; createArrays gives the full list to the arrays.
GDALDatasetUniquePtr SliceWriter::create() const {
    std::filesystem::remove_all(path);
    CPLStringList subset;
    for (const char* const name : {"FORMAT", "CONVENTIONS", "CREATE_ZMETADATA"}) subset.SetNameValue(name, options.FetchNameValue(name));
    GDALDriver* const driver = GetGDALDriverManager()->GetDriverByName(format.driver);
    return GDALDatasetUniquePtr(driver->CreateMultiDimensional(path.c_str(), nullptr, subset.List()));
}

// HDF5 terminates the program if it cannot close a file, and buffers some of the data: it must never meet a full disk or a quota. False:
// there is no space for `bytes` more.
bool SliceWriter::reserveDiskSpace(size_t bytes) const {
    if (format.traits.isFolder) return true;
    constexpr off_t maxBuffered = 32 << 20, ahead = 32 << 20;
    const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666);
    if (file < 0) return errno != ENOSPC && errno != EDQUOT;  // otherwise GDAL will report the reason
    struct stat fileInfo{};
    fstat(file, &fileInfo);
    // A file of 100 MiB that is to take 10 MiB more needs 100 + 32 + 10 MiB and 64 KiB; a new one
    // needs only the bytes and 64 KiB.
    const off_t newSize = fileInfo.st_size + std::min(fileInfo.st_size, maxBuffered) + off_t(bytes) + 65536;
    rlimit sizeLimit;
    // The size limit of the process needs its own check, because a write beyond it raises SIGXFSZ,
    // which ends the program by default.
    const auto isAllowed = [&](off_t end) { return getrlimit(RLIMIT_FSIZE, &sizeLimit) != 0 || rlim_t(end) < sizeLimit.rlim_cur; };
    const auto reserve = [&](off_t end) {  // fallocate checks all blocks of the file: it reserves space in advance, and is called rarely
        // The flag leaves the visible length of the file alone, so the library that writes it sees
        // no difference. Errors other than the two listed, such as a file system without
        // fallocate, do not count as a lack of space.
        return isAllowed(end) && (fallocate(file, FALLOC_FL_KEEP_SIZE, 0, end) == 0 || (errno != ENOSPC && errno != EDQUOT));
    };
    // st_blocks counts units of 512 bytes. If they cover the new size, no reservation is needed;
    // otherwise 32 MiB more are requested to spare the next calls the work, and the bare size only
    // if that fails.
    const bool isReserved = off_t(fileInfo.st_blocks) * 512 >= newSize ? isAllowed(newSize) : reserve(newSize + ahead) || reserve(newSize);
    close(file);
    return isReserved;
}

// The group in which other programs look for the positions and times of pixels.
std::string SliceWriter::sharedGroup() const {
    // Shortens the first name to the beginning that it shares with the others, and cuts it after
    // the last slash. The names a/bc and a/bd share a/b, which gives a/. Without a slash the
    // result is empty, as npos + 1 is 0.
    std::string prefix = variables.empty() ? "" : variables[0].path;
    for (const Variable& variable : variables) prefix.erase(std::ranges::mismatch(prefix, variable.path).in1, prefix.end());
    return prefix.substr(0, prefix.rfind('/') + 1);
}

HRESULT SliceWriter::createArrays(GDALDatasetUniquePtr& file) {
    const GdalErrors errors;
    file = create();
    const auto root = file ? file->GetRootGroup() : nullptr;
    if (!root) return errors.Failure(path);
    if (!sources.empty()) copyTexts(*sources[0], *root);
    const std::string folder = sharedGroup();
    std::string rest = folder;
    const auto group = makeGroups(root, rest, format.traits.isFolder);
    if (!group) return errors.Failure(path);
    std::set<std::string> names;
    for (const Variable& variable : variables) names.insert(variable.path.substr(folder.size()));
    SliceAxes axes(group, format.traits.isFolder, grid, sources, names);
    for (const Variable& variable : variables) {  // first those with coordinates for each pixel, which others may share
        SliceAxes::GridAxes gridAxes;
        ComPtr<IPropertySet> variableInfo;
        Variant coordinates;
        RETURN_IF_FAILED(info->GetVariableInfo(variable.name, &variableInfo));
        variableInfo->GetProperty(L"coordinates"_bstr, coordinates.Out());
        if (coordinates.IsText()) RETURN_IF_FAILED(axes.MakeGridAxes(variable.name, gridAxes));
    }
    for (Variable& variable : variables) {
        SliceAxes::GridAxes gridAxes;
        SliceAxes::Dimensions dimensions;
        RETURN_IF_FAILED(axes.MakeGridAxes(variable.name, gridAxes));
        for (const auto& [name, values] : variable.dimensions) dimensions.push_back(axes.MakeDimension(variable.name, name, values));
        std::string block;
        for (size_t i = 0; i < dimensions.size(); ++i) block += "1,";
        // Each block belongs to a single slice: two dimensions and blocks of 250 by 250 give
        // 1,1,250,250, with rows before columns. Without blocks, the null pointer removes the
        // option from the list.
        options.SetNameValue("BLOCKSIZE", hasBlocks ? CPLSPrintf("%s%d,%d", block.c_str(), blockRows, blockColumns) : nullptr);
        dimensions.insert(dimensions.end(), {gridAxes.rows, gridAxes.columns});
        variable.isBottomUp = gridAxes.isBottomUp;
        variable.array = axes.MakeArray(variable.path.substr(folder.size()), dimensions,
                                        GDALExtendedDataType::Create(gdalPixels(type).type), options.List());
        if (!variable.array) return errors.Failure(path);
        putText(*variable.array, "coordinates", gridAxes.coordinates);
        putText(*variable.array, "grid_mapping", gridAxes.mapping);
        if (!axes.PutReference(*variable.array)) return errors.Failure(path);
        RETURN_IF_FAILED(describe(variable));  // netCDF only accepts the NoData value before anything else is written
    }
    return S_OK;
}

HRESULT SliceWriter::describe(const Variable& variable) const {
    ComPtr<IPropertySet> variableInfo;
    RETURN_IF_FAILED(info->GetVariableInfo(variable.name, &variableInfo));
    const auto get = [&](const wchar_t* name) {
        Variant value;
        variableInfo->GetProperty(BString(name), value.Out());
        return value;
    };
    for (const char* const name : {"units", "long_name", "standard_name", "cell_methods"})
        if (const Variant text = get(String(name)); text.IsText()) putText(*variable.array, name, String(text.Text()).ToUtf8());
    if (const Variant scale = get(RasterDB::c_name_Scale); scale.IsNumeric()) variable.array->SetScale(double(scale));
    if (const Variant offset = get(RasterDB::c_name_Offset); offset.IsNumeric()) variable.array->SetOffset(double(offset));
    if (noData.IsNumeric()) putNoData(*variable.array, double(noData), format.traits.isFolder);
    return S_OK;
}

HRESULT SliceWriter::writePixels(const Variable& variable) {
    const size_t pixel = size_t(bytesPerPixel(type));
    // Without blocks the final size of the array is known, so its space is reserved once before
    // the first write. With blocks, space is reserved again before each write.
    if (!hasBlocks && !reserveDiskSpace(size_t(variable.array->GetTotalElementsCount()) * pixel)) return STG_E_MEDIUMFULL;
    const size_t maxBuffered = variables.size() * (64 << 20);  // bytes of storage blocks that are not compressed yet
    return eachPart(variable, [&](const PixelPlane& plane, int32_t column, int32_t row, size_t slice) -> HRESULT {
        // If the first row of the file is the lowest, a part lands at the mirrored place: of 100
        // rows, the upper 30 start at row 70.
        std::vector<GUInt64> start{GUInt64(variable.isBottomUp ? grid.rows - row - plane.height : row), GUInt64(column)};
        std::vector<size_t> count(variable.dimensions.size(), 1);
        // Splits the index into one position for each dimension, from the last to the first. With
        // sizes 4 and 2, slice 5 gives 5 % 2 = 1, then 5 / 2 = 2 and 2 % 4 = 2, so the write
        // starts at 2, 1, row, column.
        for (size_t i = variable.dimensions.size(); i-- > 0; slice /= variable.dimensions[i].second.size())
            start.insert(start.begin(), slice % variable.dimensions[i].second.size());
        count.insert(count.end(), {size_t(plane.height), size_t(plane.width)});
        // Has to happen before the rows are swapped, because the mask is not turned along with the
        // pixels.
        if (noData.IsNumeric()) Mask(plane.mask, plane.data, type, noData, int32_t(plane.count()));
        const size_t line = size_t(plane.width) * pixel;
        uint8_t* const pixels = plane.as<uint8_t>();
        for (size_t top = 0, bottom = size_t(plane.height) - 1; variable.isBottomUp && top < bottom; ++top, --bottom)
            std::swap_ranges(pixels + top * line, pixels + (top + 1) * line, pixels + bottom * line);
        bytesWritten += line * size_t(plane.height);
        if (hasBlocks && !reserveDiskSpace(std::min(bytesWritten, maxBuffered))) return STG_E_MEDIUMFULL;
        const GdalErrors errors;
        const bool isWritten = variable.array->Write(start.data(), count.data(), nullptr, nullptr, variable.array->GetDataType(), pixels);
        return isWritten ? errors.WriteResult(path) : errors.Failure(path);
    });
}

// Detects names that GDAL would identify as another format, before any pixels are written.
HRESULT SliceWriter::tryName() const {
    // Without a reference, two positions for each pixel are assumed. A grid of 1000 by 500 counts
    // 1500 positions with a reference and 1,000,000 without.
    const int64_t positions = grid.reference ? grid.columns + grid.rows : 2 * int64_t(grid.columns) * grid.rows;  // maybe of each pixel
    // Only tests whether there is space: create deletes this file again, together with its
    // reservation.
    if (!reserveDiskSpace(size_t(positions) * sizeof(double))) return STG_E_MEDIUMFULL;
    const GdalErrors errors;
    create().reset();
    const GDALDriverH found = GDALIdentifyDriverEx(path.c_str(), GDAL_OF_MULTIDIM_RASTER, nullptr, nullptr);
    if (errors.Any()) return errors.Failure(path);
    return found && EQUAL(GDALGetDescription(found), format.driver)
               ? S_OK
               : refuse("it could not be opened under this name: use the extension .nc for netCDF, or .zarr for Zarr");
}

// In Zarr, GDAL does not notice text that is cut off on a full disk, and other programs only read ASCII.
HRESULT SliceWriter::finishMetadata() const {
    for (const auto& entry : std::filesystem::recursive_directory_iterator(path)) {
        if (!entry.path().filename().native().starts_with(".z")) continue;
        std::stringstream json;
        json << std::ifstream(entry.path()).rdbuf();
        // Text that was cut off is no longer valid JSON, so parsing detects it.
        if (!CPLJSONDocument().LoadMemory(json.str())) return STG_E_MEDIUMFULL;
        std::ofstream file(entry.path());
        for (const char16_t unit : ToUtf16(String(json.str().c_str())))
            if (unit < 128) file << char(unit);
            else file << CPLSPrintf("\\u%04x", unsigned(unit));
        if (!file.flush()) return STG_E_MEDIUMFULL;
    }
    return S_OK;
}

HRESULT SliceWriter::Write() {
    std::vector<std::unique_ptr<SliceStore::ReadAhead>> readAheads;
    for (const auto& source : sources) readAheads.push_back(std::make_unique<SliceStore::ReadAhead>(source));
    double parts = 0;
    // Counts the visits of eachPart, rounded up: 1000 rows in parts of 300 give 999 / 300 + 1 = 4.
    // The search for a NoData value reads everything once more, hence the doubled range below.
    for (const Variable& variable : variables)
        parts += double(variable.slices.size()) * ((grid.rows - 1) / variable.rows + 1) * ((grid.columns - 1) / variable.columns + 1);
    progress.FireStart(0, saturated<int32_t>(noData.IsEmpty() ? 2 * parts : parts));
    // Comes first, so that a refused name does not cost a pass over the pixels. The search follows
    // before the arrays are created, because it settles their type and NoData value.
    RETURN_IF_FAILED(tryName());
    if (noData.IsEmpty()) RETURN_IF_FAILED(findNoData());
    GDALDatasetUniquePtr file;
    RETURN_IF_FAILED(createArrays(file));
    for (const Variable& variable : variables) RETURN_IF_FAILED(writePixels(variable));
    const GdalErrors errors;
    // The arrays hold on to the file, so resetting `file` alone would not close it.
    variables.clear();
    file.reset();  // the last bytes are written here
    keepZeros(format, type, path);
    RETURN_IF_FAILED(errors.WriteResult(path));
    if (format.traits.isFolder) return finishMetadata();
    std::filesystem::resize_file(path, std::filesystem::file_size(path));  // releases the space reserved beyond its end
    return S_OK;
}

}

bool savesAllSlices(IRaster* raster, const GdalFormat* format, IRasterStorageDef* definition) {
    BString options;
    ComPtr<IMultidimensionalInfo> info;
    const auto cube = query<IMultidimensionalRaster2>(raster);
    return cube && format && format->traits.hasVariables && definition && definition->get_CreationOptions(&options) == S_OK
           && RasterUtil::GetOption(options, L"ProcessAsMultidimensional", 0) != 0 && cube->get_MultidimensionalInfo(&info) == S_OK;
}

HRESULT saveSlices(IRaster* raster, const GdalFormat& format, const String& name, IRasterStorageDef* definition, IWorkspace* workspace,
                   bool isPermanent, IRasterDataset** dataset) {
    norvWorkspaceType workspaceType = norvWorkspaceLocalDatabase;
    BString folder;
    const auto opener = query<IRasterWorkspace>(workspace);
    if (!opener || workspace->get_Type(&workspaceType) < 0 || workspaceType != norvWorkspaceFolder)
        return reportFailure(E_NOTIMPL, name, "files with several slices can only be saved in a folder");
    RETURN_IF_FAILED(workspace->get_PathName(&folder));
    prepareGdal();
    const std::string path = ExactHostPath(PathIsRelativeW(name) ? AppendFile(folder, name) : name);
    // Protects existing data, since create starts by deleting the path, and a failed save ends by
    // doing so.
    if (std::filesystem::exists(path)) return DATASET_E_EXISTS;
    const LibraryMessages messages;  // also what GDAL reports about a file that is then deleted
    SliceWriter writer(format, path);
    HRESULT result = writer.Inspect(raster, definition);
    if (SUCCEEDED(result)) result = writer.Write();
    if (SUCCEEDED(result)) result = opener->OpenRasterDataset(BString(name), dataset);
    const auto file = SUCCEEDED(result) && !isPermanent ? query<IRasterDatasetPrivate>(*dataset) : nullptr;
    if (file) file->put_Permanent(VARIANT_FALSE);
    // Keeps remove_all from throwing, so that the caller still learns why the save failed.
    std::error_code ignored;
    if (FAILED(result)) std::filesystem::remove_all(path, ignored);
    return result;
}

}
