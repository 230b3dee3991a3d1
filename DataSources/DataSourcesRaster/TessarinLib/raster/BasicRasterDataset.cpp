/*
 * Datasets get their common behaviour here: they answer questions about bands, pyramids,
 * georeferencing and storage from their fields, and build rasters over their bands. State that may
 * change while others read it is copied or replaced under one lock, which is released before
 * longer work or calls into other objects. The CreateRaster overloads all end in the one that
 * takes a range of bands, and CreateFullRaster and CreateRasters build on it. Operations that
 * depend on a particular kind of storage answer E_NOTIMPL.
 */
#include "raster/BasicRasterDataset.h"

#include <algorithm>
#include <cmath>
#include "pixelops/copying.h"
#include "raster/DatasetSupport.h"
#include "util/StatisticsCopy.h"

inline namespace tessarin {

using namespace rasterobject;

// The results of these calls are not checked, so members may stay null; put_MinimumSize and the
// destructor test for that.
BasicRasterDataset::BasicRasterDataset() {
    makePnt(1024.0, 1024.0, minimumSize);
    HxCreateInstance(CLSID_Envelope, nativeExtent);
    HxCreateInstance(CLSID_RasterFormatCatalogue, formatCatalogue);
    HxCreateInstance(CLSID_AttributeTableRegistry, tableRegistry);
}

BasicRasterDataset::~BasicRasterDataset() {
    // The table is unregistered while it still exists, since members are only released after this
    // body.
    if (attributeTable && tableRegistry) tableRegistry->Unregister(attributeTable.get());
}

// An index out of range gives null, which lets callers pass one on without checking it first.
ComPtr<IRasterBand> BasicRasterDataset::bandAt(int32_t index) const { return index >= 0 && index < bands.Count() ? bands[index] : nullptr; }

// IDataset

HRESULT BasicRasterDataset::get_Name(BSTR* text) { return answer(name, text); }

// The copy is made under the lock, so put_BrowseName on another thread cannot change the string
// while it is read.
HRESULT BasicRasterDataset::get_BrowseName(BSTR* text) { return answer(lock.copy(browseName), text); }
HRESULT BasicRasterDataset::put_BrowseName(BSTR text) { lock.replace(browseName, text); return S_OK; }

HRESULT BasicRasterDataset::get_Type(norvDatasetType* type) { return answer(norvDatasetTypeRaster, type); }

HRESULT BasicRasterDataset::get_Subsets(IEnumDataset** subsets) {
    RETURN_IF_FAILED(answer(nullptr, subsets));
    ComPtr<IEnumRasterBand> allBands;
    // Every failure of the enumeration is reported as E_FAIL, whatever its own code was.
    if (FAILED(get_Bands(&allBands))) return E_FAIL;
    return answer(query<IEnumDataset>(allBands), subsets);
}

HRESULT BasicRasterDataset::get_Workspace(IWorkspace** result) {
    RETURN_IF_FAILED(answer(workspace, result));
    // A missing workspace is an error here, although the output is validly null.
    return *result ? S_OK : E_FAIL;
}

HRESULT BasicRasterDataset::put_Workspace(IWorkspace*) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::CanCopy(VARIANT_BOOL* can) { return answer(VARIANT_TRUE, can); }

HRESULT BasicRasterDataset::makePropertySet(ComPtr<IPropertySet>& properties) {
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, properties));
    ComPtr<ITable> table;
    GetVAT(&table);
    properties->SetProperty(L"KIND"_bstr, Variant(L"IMAGE"));
    properties->SetProperty(L"BAND_COUNT"_bstr, Variant(bandCount));
    properties->SetProperty(L"HAS_TABLE"_bstr, Variant(bool(table)));
    // One copy serves both tests, so they see the same transformation even if it is replaced
    // meanwhile. An identity counts as no transformation.
    const auto xform = lock.copy(geodataXform);
    properties->SetProperty(L"HAS_XFORM"_bstr, Variant(xform && !isIdentity(xform.get())));
    return S_OK;
}

HRESULT BasicRasterDataset::get_PropertySet(IPropertySet** properties) {
    if (!properties) return E_POINTER;
    // The set is made on the first call and then handed to later callers, so its values are those
    // of that moment.
    if (const auto existingSet = lock.copy(propertySet)) return answer(existingSet, properties);
    ComPtr<IPropertySet> newSet;
    // This happens before the lock is taken, because makePropertySet uses the lock itself. Two
    // threads may thus both build a set, but only the first one is kept and given to both.
    RETURN_IF_FAILED(makePropertySet(newSet));
    const std::lock_guard guard(lock);
    if (!propertySet) propertySet = newSet;  // unless another thread was faster
    return answer(propertySet, properties);
}

// IRasterDataset3, IRasterDataset4

HRESULT BasicRasterDataset::get_Format(BSTR* format) { return answer(L"", format); }
HRESULT BasicRasterDataset::get_SensorType(BSTR* type) { return answer(L"", type); }
HRESULT BasicRasterDataset::get_CompressionType(BSTR* type) { return answer(L"Unknown", type); }
HRESULT BasicRasterDataset::get_CompleteName(BSTR* text) { return answer(completeName, text); }
HRESULT BasicRasterDataset::get_IsEmpty(VARIANT_BOOL* empty) { return answer(asVariantBool(IsEmpty()), empty); }
HRESULT BasicRasterDataset::get_BlockWidth(int32_t* columns) { return answer(blockWidth, columns); }
HRESULT BasicRasterDataset::get_BlockHeight(int32_t* rows) { return answer(blockHeight, rows); }
HRESULT BasicRasterDataset::get_MaximumPyramidLevel(int32_t* level) { return answer(maximumPyramidLevel, level); }
HRESULT BasicRasterDataset::get_FirstPyramidLevel(int32_t* level) { return answer(firstPyramidLevel, level); }
HRESULT BasicRasterDataset::get_LODInfos(IRasterLODInfos** infos) { return answer(nullptr, infos); }
HRESULT BasicRasterDataset::get_PixelType(rstPixelType* type) { return answer(pixelType, type); }
HRESULT BasicRasterDataset::RenameTo(IName*, IDataset**) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::put_Shared(VARIANT_BOOL) { return E_NOTIMPL; }

// Rasters over the bands

HRESULT BasicRasterDataset::CreateRaster(int32_t first, int32_t count, IRaster** raster) {
    RETURN_IF_FAILED(answer(nullptr, raster));
    ComPtr<IRasterBandCollection> newRaster;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_Raster, newRaster));
    // A count of 0 gives a raster without bands. Otherwise the range is cut at the last band: of 5
    // bands, first 3 and count 3 give 2 bands. CreateDefaultRaster relies on this when it asks for
    // 3 bands of a dataset that has fewer.
    if (count > 0) {
        if (first < 0 || first >= bandCount) return E_FAIL;
        count = std::min(count, bandCount - first);
        // The declared number of bands may exceed those present, and indexing past the end has to
        // be avoided.
        if (first + count > bands.Count()) return E_FAIL;
        if (const auto settings = query<IRasterPrivate>(newRaster)) settings->put_Update(VARIANT_FALSE);  // ResetToDefault updates once
        for (int32_t i = first; i < first + count; ++i) RETURN_IF_FAILED(newRaster->AppendBand(bands[i].get()));
        if (const auto defaults = query<IRasterDefaultProps>(newRaster)) defaults->ResetToDefault();
    }
    const auto properties = query<IRasterProps>(newRaster);
    if (!properties) return E_NOINTERFACE;
    // This comes after ResetToDefault, so that the pixel type of the dataset has the last word.
    properties->put_PixelType(pixelType);
    // QueryInterface adds the caller's reference; the one held by newRaster ends with the method.
    return newRaster->QueryInterface(IRaster::iid, reinterpret_cast<void**>(raster));
}

HRESULT BasicRasterDataset::CreateRaster(int32_t band, IRaster** raster) { return CreateRaster(band, 1, raster); }
HRESULT BasicRasterDataset::CreateRaster(IRaster** raster) { return CreateRaster(0, 0, raster); }
HRESULT BasicRasterDataset::CreateDefaultRaster(IRaster** raster) { return CreateRaster(0, 3, raster); }

HRESULT BasicRasterDataset::CreateFullRaster(IRaster** raster) {
    RETURN_IF_FAILED(CreateRaster(0, bandCount, raster));
    std::unique_lock guard(lock);  // read together, since the dataset may be growing
    // The tuple holds copies, including a reference to the envelope, so all three values belong
    // together and stay valid after unlocking.
    const auto [columns, rows, box] = std::tuple(width, height, extent);
    // The raster is called without the lock, as its setters might come back to this dataset.
    guard.unlock();
    if (const auto properties = query<IRasterProps>(*raster)) {
        properties->put_Width(columns);
        properties->put_Height(rows);
        if (box) properties->put_Extent(box.get());
    }
    return S_OK;
}

HRESULT BasicRasterDataset::CreateRasters(IMultidimensionalInfo* info, IArray** rasters) {
    RETURN_IF_FAILED(answer(nullptr, rasters));
    const auto info2 = query<IMultidimensionalInfo2>(info);
    ComPtr<IArray> slices, sliceRasters;
    if (!info2 || info2->GetAllSlices(&slices) != S_OK || !slices) return E_INVALIDARG;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, sliceRasters));
    int32_t count = 0;
    slices->get_Count(&count);
    // Without slices there is still one raster, which gets no definition: a count of 0 gives one
    // round, a count of 3 gives three. A failure on the way leaves the output null, as set at the
    // start.
    for (int32_t i = 0; i < std::max(count, 1); ++i) {
        ComPtr<IRaster> raster;
        RETURN_IF_FAILED(CreateFullRaster(&raster));
        ComPtr<IUnknown> slice;
        if (i < count) slices->get_Element(i, &slice);
        if (const auto multidimensionalRaster = query<IMultidimensionalRaster>(raster); multidimensionalRaster && slice)
            multidimensionalRaster->putref_MultidimensionalDefinition(query<IMultidimensionalDefinition>(slice).get());
        RETURN_IF_FAILED(sliceRasters->Add(raster.get()));
    }
    return answer(sliceRasters, rasters);
}

HRESULT BasicRasterDataset::RemoveVariableProperty(const wchar_t* variable, const wchar_t* property) {
    // The dataset asks itself for the interface, because not every dataset is multidimensional.
    // One that is not answers S_FALSE, which is no failure.
    const auto dataset = query<IMultidimensionalDataset>(this);
    ComPtr<IMultidimensionalInfo> info;
    if (!dataset || FAILED(dataset->get_MultidimensionalInfo(&info)) || !info) return S_FALSE;
    const auto removeFrom = [&](const BString& variableName) {
        ComPtr<IPropertySet> properties;
        info->GetVariableInfo(variableName, &properties);
        // A variable without properties is passed over, so S_OK does not mean that something was
        // removed.
        if (properties) properties->RemoveProperty(BString(property));
    };
    // A null or empty name stands for all variables.
    if (variable && *variable) {
        removeFrom(variable);
        return S_OK;
    }
    ComPtr<IStringArray> names;
    int32_t count = 0;
    if (SUCCEEDED(info->GetVariableNames(&names)) && names) names->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        BString variableName;
        names->get_Element(i, &variableName);
        removeFrom(variableName);
    }
    return S_OK;
}

// Pyramids

HRESULT BasicRasterDataset::get_Present(VARIANT_BOOL* present) {
    const std::lock_guard guard(lock);
    // Level 0 means that there are no pyramids.
    return answer(asVariantBool(pyramidLevel > 0), present);
}

HRESULT BasicRasterDataset::put_MinimumSize(IPnt* size) {
    if (!size || !minimumSize) return E_INVALIDARG;
    double columns = 0, rows = 0;
    RETURN_IF_FAILED(size->QueryCoords(&columns, &rows));
    // Only the coordinates are taken over, so later changes to the caller's point have no effect
    // here.
    return minimumSize->PutCoords(columns, rows);
}

HRESULT BasicRasterDataset::get_MinimumSize(IPnt** size) { return answer(minimumSize, size); }

HRESULT BasicRasterDataset::get_PyramidLevel(int32_t* level) {
    const std::lock_guard guard(lock);
    return answer(pyramidLevel, level);
}

HRESULT BasicRasterDataset::get_PyramidResamplingMethod(rstResamplingTypes* method) {
    const std::lock_guard guard(lock);
    // Asking has a side effect: an unknown method becomes nearest neighbour and is stored as such.
    // A null output leaves it unknown.
    if (method && pyramidResamplingMethod == rstResampleUnknown) pyramidResamplingMethod = rstResampleNearest;
    return answer(pyramidResamplingMethod, method);
}

HRESULT BasicRasterDataset::Create() {
    rstResamplingTypes method = rstResampleNearest;
    get_PyramidResamplingMethod(&method);
    const auto isContinuous = [](const ComPtr<IRasterBand>& band) {
        rstRepresentationType type = rstRepresentationUnknown;
        band->get_RepresentationType(&type);
        return type == rstRepresentationContinuous;
    };
    // Interpolation would invent values between classes, such as 3 between 2 and 4. One band that
    // is not continuous is therefore enough to switch to nearest neighbour for the whole dataset.
    if ((method == rstResampleBilinear || method == rstResampleCubic) && !std::all_of(bands.begin(), bands.end(), isContinuous))
        method = rstResampleNearest;
    return BuildPyramid(-1, method);
}

HRESULT BasicRasterDataset::BuildPyramid(int32_t, rstResamplingTypes) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::BuildPyramid(IPropertySet*) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::DeletePyramid() { return E_NOTIMPL; }

// Georeferencing

HRESULT BasicRasterDataset::get_SpatialReference(ISpatialReference** reference) {
    RETURN_IF_FAILED(answer(nullptr, reference));
    const auto xform = lock.copy(geodataXform);
    // Without a transformation the call succeeds with a null reference, whereas
    // get_NativeSpatialReference gives an unknown one.
    return xform ? xform->get_SpatialReference(reference) : S_OK;
}

// Callers get a clone, so they can change the envelope without moving the dataset.
HRESULT BasicRasterDataset::get_Extent(IEnvelope** result) { return CloneAs(lock.copy(extent).get(), result); }
HRESULT BasicRasterDataset::get_GeodataXform(IGeodataXform** xform) { return answer(lock.copy(geodataXform), xform); }

HRESULT BasicRasterDataset::get_NativeSpatialReference(ISpatialReference** reference) {
    RETURN_IF_FAILED(answer(nullptr, reference));
    const HRESULT hr = nativeSpatialReference(lock.copy(geodataXform).get(), reference);
    // S_FALSE means that no reference was found, and an unknown one takes its place. Other results
    // are passed on unchanged.
    return hr == S_FALSE ? makeUnknownReference(reference) : hr;
}

HRESULT BasicRasterDataset::get_NativeExtent(IEnvelope** result) { return CloneAs(lock.copy(nativeExtent).get(), result); }
HRESULT BasicRasterDataset::get_CanAlterSpatialReference(VARIANT_BOOL* can) { return answer(VARIANT_TRUE, can); }

HRESULT BasicRasterDataset::get_IsGeoreferenced(VARIANT_BOOL* georeferenced) {
    // Without a first band nothing can be compared, and the dataset counts as georeferenced.
    bool onMap = true;
    if (const auto band = query<IRasterProps>(bandAt(0))) {
        int32_t columns = 0, rows = 0;
        band->get_Width(&columns);
        band->get_Height(&rows);
        const WKSEnvelope box = cornersOf(lock.copy(nativeExtent).get());
        const auto equal = [](double a, double b) { return std::abs(a - b) <= 1e-10; };
        // An image without a place on the map has units of one pixel and the centre of its first
        // pixel at the origin. With 100 columns and 50 rows that is x from -0.5 to 99.5 and y from
        // -49.5 to 0.5; any other extent counts as georeferenced.
        onMap = !(equal(box.xmin, -0.5) && equal(box.ymax, 0.5) && equal(box.xmax - box.xmin, columns) && equal(box.ymax - box.ymin, rows));
    }
    // The output may be null, since the result code carries the answer too.
    if (georeferenced) *georeferenced = asVariantBool(onMap);
    return onMap ? S_OK : S_FALSE;
}

// S_FALSE means no here, but it passes a test with SUCCEEDED; callers have to compare with S_OK.
HRESULT BasicRasterDataset::CanProject(ISpatialReference*) { return S_FALSE; }
HRESULT BasicRasterDataset::CanResample() { return S_FALSE; }

// Descriptions

HRESULT BasicRasterDataset::get_PixelConverter(IPixelConverter** converter) { return answer(lock.copy(pixelConverter), converter); }
HRESULT BasicRasterDataset::putref_PixelConverter(IPixelConverter* converter) { lock.replace(pixelConverter, converter); return S_OK; }

HRESULT BasicRasterDataset::get_StorageDef(IRasterStorageDef** definition) {
    RETURN_IF_FAILED(answer(nullptr, definition));
    ComPtr<IRasterStorageDef> newDefinition;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterStorageDef, newDefinition));
    int32_t level = 0;
    rstResamplingTypes method = rstResampleNearest;
    BString compression;
    // The getters are used instead of the fields, since they take the lock and turn an unknown
    // resampling method into nearest neighbour.
    get_PyramidLevel(&level);
    get_PyramidResamplingMethod(&method);
    get_CompressionType(&compression);
    newDefinition->put_PyramidLevel(level);
    newDefinition->put_PyramidResamplingMethod(method);
    newDefinition->put_CompressionType(ConvertToRasterCompressionType(compression));
    // Blocks narrower than the raster are tiles: 128 of 512 columns, for instance. Blocks of full
    // width are strips and do not count as tiled.
    newDefinition->put_Tiled(asVariantBool(blockWidth < width));
    return answer(newDefinition, definition);
}

HRESULT BasicRasterDataset::get_FileList(IStringArray** files) {
    RETURN_IF_FAILED(answer(nullptr, files));
    ComPtr<IStringArray> paths;
    BString path;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_StringArray, paths));
    RETURN_IF_FAILED(get_CompleteName(&path));
    // The complete name is the only entry, so a dataset made of several files needs its own list.
    RETURN_IF_FAILED(paths->Add(path));
    return answer(paths, files);
}

HRESULT BasicRasterDataset::get_RasterInfo(IRasterInfo** info) {
    RETURN_IF_FAILED(answer(nullptr, info));
    RETURN_IF_FAILED(describe(asUnknown(), info));
    BString format;
    get_Format(&format);
    (*info)->put_Format(format);
    return S_OK;
}

// Pixel blocks

HRESULT BasicRasterDataset::CreatePixelBlock(IPixelBlock** block) {
    RETURN_IF_FAILED(answer(nullptr, block));
    ComPtr<IPixelBlock> newBlock;
    // The block has the size of one storage block and a plane for each band.
    if (FAILED(makeBlock(bandCount, blockWidth, blockHeight, pixelType, newBlock))) return E_FAIL;
    return answer(newBlock, block);
}

HRESULT BasicRasterDataset::AdjustPixeBlock(IPixelBlock* block, int32_t columns, int32_t rows, IPixelBlock** adjustedBlock) {
    RETURN_IF_FAILED(answer(nullptr, adjustedBlock));
    if (!block) return E_INVALIDARG;
    const BlockShape shape = shapeOf(block);
    // A block that is large enough is returned itself, so the caller may hold the same object
    // twice and must not treat the result as a copy.
    if (shape.width >= columns && shape.height >= rows) return answer(ComPtr(block), adjustedBlock);
    ComPtr<IPixelBlock> newBlock;
    // Neither dimension shrinks: a block of 100 by 50 adjusted to 80 by 60 becomes 100 by 60.
    // Number of planes and pixel type stay the same.
    if (FAILED(makeBlock(shape.planes, std::max(shape.width, columns), std::max(shape.height, rows), shape.type, newBlock))) return E_FAIL;
    // The old pixels keep their place at the upper left; the added columns and rows are not filled
    // here.
    RETURN_IF_FAILED(::Copy(0, 0, block, newBlock.get()));
    return answer(newBlock, adjustedBlock);
}

HRESULT BasicRasterDataset::ReadBlock(int32_t, int32_t, int32_t, IPixelBlock*) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::WriteBlock(int32_t, int32_t, int32_t, IPixelBlock*) { return E_NOTIMPL; }

HRESULT BasicRasterDataset::Flush() {
    HRESULT result = S_OK;
    for (int32_t i = 0; i < bandCount; ++i) {
        const auto band = query<IRawBlocks>(bandAt(i));
        // A band that is missing or has no raw blocks ends the loop, so the bands after it are not
        // flushed.
        if (!band) return E_NOTIMPL;
        // A failing band does not keep the others from being flushed; the first error is the one
        // reported.
        if (const HRESULT hr = band->Flush(); FAILED(hr) && SUCCEEDED(result)) result = hr;
    }
    return result;
}

// Only supported by some datasets

HRESULT BasicRasterDataset::BuildAttributeTable(VARIANT_BOOL) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::BuildAttributeTableFromUVCM(IUnknown*) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::BuildAttributeTableFromUniqueValues(IUniqueValues*) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::MergeAttributeTable(ITable*) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::get_InnerItem(int32_t, IUnknown**) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::Init(IRasterDataset*, IWorkspace*) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::Inner(IRasterDataset**) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::InnerItem(int32_t, IRasterBand**) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::Close() { return E_NOTIMPL; }
HRESULT BasicRasterDataset::Reopen() { return E_NOTIMPL; }
HRESULT BasicRasterDataset::get_Permanent(VARIANT_BOOL*) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::put_Permanent(VARIANT_BOOL) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::get_Changed(VARIANT_BOOL*) { return E_NOTIMPL; }
HRESULT BasicRasterDataset::put_Changed(VARIANT_BOOL) { return E_NOTIMPL; }

}
