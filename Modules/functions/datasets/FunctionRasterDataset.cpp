// Function raster datasets: their content, binding of the function, and properties derived from its description of the output.
#include "Modules/functions/datasets/FunctionRasterDataset.h"
#include <mutex>
#include <set>
#include "Modules/functions/templates/BoundArguments.h"
#include "Modules/transforms/imageCoordinates.h"
#include "objects/raster/RasterInfoObject.h"
#include "paths/ObjectGraph.h"
#include "paths/paths.h"
#include "pixelops/noData.h"
#include "util/RasterDB.h"
#include "util/util.h"

inline namespace tessarin {

static const RegisterClass<FunctionRasterDataset> registration{CLSID_FunctionRasterDataset, L"FunctionRasterDataset"};

namespace {

constexpr int32_t blockSide = 512;  // unless the function specifies a block size

struct Flag {  // set while the object exists
    explicit Flag(bool& flag) : flag(flag) { flag = true; }
    ~Flag() { flag = false; }
    Flag(const Flag&) = delete;
    Flag& operator=(const Flag&) = delete;
    bool& flag;
};

// Calls a getter once the dataset is bound. Objects and strings are null after a failure.
template <class T, class Getter> HRESULT whenBound(FunctionRasterDataset& dataset, T* out, Getter&& getter) {
    if (!out) return E_POINTER;
    // Cleared before binding, so that a caller never finds an old pointer after a failure. Numbers
    // are left as they were.
    if constexpr (std::is_pointer_v<T>) *out = nullptr;
    RETURN_IF_FAILED(dataset.EnsureBound());
    return getter();
}

}

// The functions in use. Each is held by its user, so that no other function gets the same address.
static auto& functionsInUse() {
    struct Functions { std::mutex lock; std::set<IUnknown*> identities; };
    // Never destroyed, so that a claim released while the program ends still finds the set and its
    // lock.
    static auto* const functions = new Functions;
    return *functions;
}

bool FunctionClaim::take(IRasterFunction* function) {
    // COM guarantees that an object returns the same IUnknown pointer whichever interface is
    // asked, so these pointers can be compared as identities.
    const auto identity = query<IUnknown>(function);
    if (!identity) return false;
    // Binding the same function again keeps the claim.
    if (identity.get() == claimedFunction.get()) return true;
    // The old function is given up even if the new one turns out to be taken: after a false result
    // from below, the dataset claims nothing.
    release();
    auto& functions = functionsInUse();
    const std::lock_guard guard(functions.lock);
    // The insertion fails if another dataset has claimed the function. Test and entry are one step
    // under the lock, so two threads cannot both succeed.
    if (!functions.identities.insert(identity.get()).second) return false;
    claimedFunction = identity;
    return true;
}

void FunctionClaim::release() {
    if (!claimedFunction) return;
    auto& functions = functionsInUse();
    {
        const std::lock_guard guard(functions.lock);
        functions.identities.erase(claimedFunction.get());
    }
    // The reference is dropped after the entry is erased. In the opposite order, the function
    // could be freed and a new one at the same address would be refused as already in use.
    claimedFunction.reset();
}

bool FunctionRasterDataset::answers(const GUID& iid) const {
    // The two multidimensional interfaces are offered only if the current output describes a cube;
    // all others are unaffected.
    return (iid != IMultidimensionalDataset::iid && iid != IMultidimensionalRasterDataset::iid) || cubeInfo();
}

// Content

void FunctionRasterDataset::CopyDefinition(const FunctionRasterDatasetName& other) { content = other.Copy(); }

// Binds at once, so that unsuitable arguments are reported here and not at the first use.
HRESULT FunctionRasterDataset::Init(IRasterFunction* function, IUnknown* arguments) {
    if (!function) return E_INVALIDARG;
    content->put_Function(function);
    content->put_Arguments(arguments);
    return EnsureBound();
}

HRESULT FunctionRasterDataset::get_Function(IRasterFunction** function) { return content->get_Function(function); }
HRESULT FunctionRasterDataset::put_Function(IRasterFunction* function) { return content->put_Function(function); }
HRESULT FunctionRasterDataset::get_Arguments(IUnknown** arguments) { return content->get_Arguments(arguments); }
HRESULT FunctionRasterDataset::put_Arguments(IUnknown* arguments) { return content->put_Arguments(arguments); }
HRESULT FunctionRasterDataset::get_Properties(IPropertySet** properties) { return content->get_Properties(properties); }
HRESULT FunctionRasterDataset::put_Properties(IPropertySet* properties) { return content->put_Properties(properties); }

HRESULT FunctionRasterDataset::get_BasePath(BSTR* folder) { return answer(basePath, folder); }

// Takes effect with the next binding: the raised revision no longer equals boundRevision, so
// EnsureBound calls bind, which hands the folder on.
HRESULT FunctionRasterDataset::put_BasePath(BSTR folder) {
    basePath = folder;
    ++content->revision;  // inputs must be found again
    return S_OK;
}

HRESULT FunctionRasterDataset::put_ImageCoordinates(VARIANT_BOOL enabled) {
    // Waits until no other thread binds or computes, because the grid must not change under it.
    // The guard is empty if waiting would deadlock.
    const ComputingLock::Guard guard(computing);
    if (!guard) return E_UNEXPECTED;
    imageCoordinates = enabled != VARIANT_FALSE;
    gridLevel = -1;  // the native grid changes
    return S_OK;
}
HRESULT FunctionRasterDataset::get_ImageCoordinates(VARIANT_BOOL* enabled) { return answer(asVariantBool(imageCoordinates), enabled); }

HRESULT FunctionRasterDataset::GetClassID(GUID* clsid) { return answer(CLSID_FunctionRasterDataset, clsid); }
// S_OK means changed in IPersistStream, so the dataset always asks to be saved.
HRESULT FunctionRasterDataset::IsDirty() { return S_OK; }
HRESULT FunctionRasterDataset::GetSizeMax(ULARGE_INTEGER*) { return E_NOTIMPL; }

HRESULT FunctionRasterDataset::Save(IStream* stream, BOOL clearDirty) {
    if (!stream) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        // Determined first because the version number, which precedes the content in the stream,
        // depends on it.
        const String inputFolder = content->InputFolderFor(stream);
        RETURN_IF_FAILED(HxStreamWrite(stream, FunctionRasterDatasetName::VersionWith(inputFolder)));
        return content->SaveContent(stream, inputFolder, clearDirty);
    });
}

HRESULT FunctionRasterDataset::Load(IStream* stream) {
    if (!stream) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        int16_t version = 0;
        // The version comes first, as Save writes it, and tells LoadContent how to read the rest.
        // Nothing is bound here.
        RETURN_IF_FAILED(HxStreamRead(stream, version));
        return content->LoadContent(stream, version);
    });
}

HRESULT FunctionRasterDataset::OpenFromFile(BSTR path) {
    if (!path || !*path) return E_INVALIDARG;
    ComPtr<IFileStream> file;
    ComPtr<IObjectStream> stream;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_FileStream, file));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectStream, stream));
    RETURN_IF_FAILED(file->Open(path, 1));
    RETURN_IF_FAILED(stream->putref_Stream(query<IStream>(file).get()));
    RETURN_IF_FAILED(Load(stream.get()));
    RETURN_IF_FAILED(content->put_Path(BString(RasterUtil::GetAbsolutePath(path, nullptr))));
    // A base path that was set on the dataset takes precedence over the folder of the content.
    content->PassBasePath(basePath.IsEmpty() ? content->Folder() : basePath);
    return S_OK;
}

// Binding

HRESULT FunctionRasterDataset::EnsureBound() {
    // One thread binds at a time. The mutex is recursive, so a call from within the dataset's own
    // binding gets past this line and is caught by isBinding below.
    const ComputingLock::Guard guard(computing);
    if (!guard) return E_UNEXPECTED;
    // Bound and unchanged since then. A failed binding leaves output null, so the next call tries
    // again.
    if (output && boundRevision == content->revision) return S_OK;
    if (!content->function) return E_PENDING;
    if (isBinding) return E_UNEXPECTED;  // called by its own function: the dataset is among its own inputs
    static thread_local int depth = 0;  // files that refer to each other in a cycle open as new datasets every time
    // isBinding cannot detect such a cycle, as each new dataset has its own flag. The counter
    // belongs to the thread and grows with nesting: 200 nested bindings are possible, and the next
    // one fails.
    if (depth == 200) return E_FAIL;
    ++depth;
    const HRESULT status = guarded([&] { return bind(); });
    --depth;
    return status;
}

HRESULT FunctionRasterDataset::bind() {
    // Cleared on every way out, including the early returns below.
    const Flag binding(isBinding);
    // A bound function keeps the state of its binding, so two datasets must not share one. If
    // another dataset has claimed it, this one goes on with a copy.
    if (!claim.take(content->function.get())) {
        const auto copy = copyFunction(content->function.get());
        if (!claim.take(copy.get())) return E_NOINTERFACE;  // a function that cannot be copied serves one dataset only
        // From now on the content holds the copy, so later bindings find it already claimed and do
        // not copy again.
        content->function = copy;
    }
    // Local references keep the function and its arguments alive if the content is given others
    // while Bind runs.
    const ComPtr<IRasterFunction> function = content->function;
    const ComPtr<IUnknown> arguments = content->arguments;
    const uint32_t revision = content->revision;
    const OpenedInputs::Scope scope(inputs);
    // The old output goes before anything can fail, so a failed binding does not leave the dataset
    // looking bound.
    output.reset();
    sources.reset();
    inputs.Clear();
    // The folder must be known before Bind, during which the inputs are looked up. The function,
    // its arguments and the arguments inside a template each get it.
    if (!basePath.IsEmpty()) {
        if (const auto pathSupport = query<IBasePathSupport>(function)) pathSupport->put_BasePath(BString(basePath));
        ComPtr<IUnknown> templateArguments;
        if (const auto functionTemplate = query<IFunctionTemplate>(function)) functionTemplate->get_Arguments(&templateArguments);
        // The first query lets only argument sets through: another object that supports base paths
        // keeps its own.
        for (const auto& set : {arguments, templateArguments})
            if (const auto target = query<IBasePathSupport>(query<IRasterFunctionArguments>(set))) target->put_BasePath(BString(basePath));
    }
    const HRESULT bindStatus = function->Bind(arguments.get());
    // Success codes such as S_FALSE count as failure too, since only S_OK promises a usable
    // output.
    if (bindStatus != S_OK) return FAILED(bindStatus) ? bindStatus : E_FAIL;
    RETURN_IF_FAILED(function->get_RasterInfo(&output));
    const HRESULT status = output ? describe() : E_FAIL;
    // Without a complete description the output is useless, and EnsureBound must not take it for a
    // finished binding.
    if (FAILED(status)) output.reset();
    // This is the revision read before Bind. If it was raised in the meantime, the numbers differ
    // and the next EnsureBound binds again.
    boundRevision = revision;
    return status;
}

// Renews the sources first, then the function, and binds last, so that the new binding sees the
// current state of the inputs.
HRESULT FunctionRasterDataset::Refresh() {
    const ComputingLock::Guard guard(computing);
    if (!guard) return E_UNEXPECTED;
    if (!content->function) return E_PENDING;
    ComPtr<IArray> sourceDatasets;
    get_SourceDatasets(&sourceDatasets);
    if (sourceDatasets)
        eachElement(sourceDatasets.get(), [](int32_t, IUnknown* dataset) {
            const auto dataset3 = query<IRasterDataset3>(dataset);
            // Raising the revision is enough for a source that is itself a function raster
            // dataset: it binds again at its next use.
            if (auto* const functionDataset = dynamic_cast<FunctionRasterDataset*>(dataset3.get())) ++functionDataset->content->revision;
            else if (dataset3) dataset3->RefreshRasterBlocks();  // another program may have replaced a file
        });
    if (!query<IFunctionTemplate>(content->function)) content->function->Update();  // a template does that by binding
    // Without a new revision, EnsureBound would return at once with the old output.
    ++content->revision;
    return EnsureBound();
}

HRESULT FunctionRasterDataset::RefreshRasterBlocks() { return Refresh(); }

ComPtr<IRasterInfo> FunctionRasterDataset::Output() {
    const ComputingLock::Guard guard(computing);  // another thread may be binding
    // While binding, EnsureBound would fail, so the output is returned as it stands. describe
    // depends on this: describeBands calls GetVAT, which calls Output.
    return guard && (isBinding || SUCCEEDED(EnsureBound())) ? output : nullptr;
}

HRESULT FunctionRasterDataset::get_RasterInfo(IRasterInfo** result) {
    return whenBound(*this, result, [&] { return answer(output, result); });
}

// Copies the function's description of its output to the dataset.
HRESULT FunctionRasterDataset::describe() {
    ComPtr<IEnvelope> outputExtent, gridExtent;
    ComPtr<ISpatialReference> reference;
    ComPtr<IGeodataXform> xform;
    int32_t columns = 0, rows = 0, count = 0;
    rstPixelType type = rstPixelUnknown;
    output->get_Extent(&outputExtent);
    output->get_SpatialReference(&reference);
    output->get_Columns(&columns);
    output->get_Rows(&rows);
    output->get_BandCount(&count);
    output->get_PixelType(&type);
    // Each of these is needed for a grid of pixels. A missing spatial reference is allowed.
    if (!outputExtent || columns < 1 || rows < 1 || count < 1 || type == rstPixelUnknown) return E_FAIL;
    // A copy, because the spatial reference is set on it below and the function's own envelope
    // must not change.
    RETURN_IF_FAILED(CloneAs(outputExtent.get(), &gridExtent));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_IdentityXform, xform));
    if (reference) {
        RETURN_IF_FAILED(xform->putref_SpatialReference(reference.get()));
        RETURN_IF_FAILED(gridExtent->putref_SpatialReference(reference.get()));
    }
    RETURN_IF_FAILED(area.putRaster(gridExtent.get(), columns, rows));
    // Applies only to this library's own class of raster information; other implementations are
    // left alone.
    if (auto* rasterInfo = dynamic_cast<RasterInfo*>(output.get())) rasterInfo->resamplesItself = true;  // so rasters need not resample

    {
        const std::lock_guard guard(lock);
        width = columns;
        height = rows;
        bandCount = count;
        pixelType = type;
        spatialReference = reference;
        geodataXform = xform;
        extent = nativeExtent = gridExtent;
        // Both were derived from the previous output, so they are discarded here.
        propertySet.reset();
        itemDescription.reset();
    }
    output->get_BlockWidth(&blockWidth);
    output->get_BlockHeight(&blockHeight);
    // One unusable side replaces both: 256 by 0 becomes 512 by 512, not 256 by 512.
    if (blockWidth < 1 || blockHeight < 1) blockWidth = blockHeight = blockSide;
    image.reset();
    source.reset();
    grid.reset();
    // No level has a grid now; those cached for the old output are invalid.
    gridLevel = -1;
    RETURN_IF_FAILED(describeVariables());
    return describeBands(xform.get(), gridExtent.get());
}

// Removes scale, offset and unit of the input if the function does not pass them on: they do not apply to computed values.
HRESULT FunctionRasterDataset::describeVariables() {
    const auto properties = query<IRasterKeyProperties>(content->function);
    const ComPtr<IMultidimensionalInfo> info = cubeInfo();
    std::vector<BString> names{RasterDB::c_name_Scale, RasterDB::c_name_Offset, RasterDB::c_name_Units};
    // What remains in the list will be removed from the variables. A name leaves the list, and the
    // property stays, if there is no cube, if the function says nothing about it, or if the
    // function repeats the value of the first variable. If the input has a scale of 0.1, an answer
    // of 0.1 keeps it, while an empty or different answer removes it.
    std::erase_if(names, [&](const BString& name) {
        Variant value;
        return !info || !properties || properties->GetBandProperty(name, 0, value.Out()) != S_OK
               || (!value.IsEmpty() && value == firstVariableProperty(name));
    });
    const auto infoCopy = names.empty() ? nullptr : cloneOf(info);  // that of the input remains unchanged
    // Either no property has to go, or there is no copy to change.
    if (!infoCopy) return S_OK;
    ComPtr<IStringArray> variables;
    int32_t count = 0;
    RETURN_IF_FAILED(infoCopy->GetVariableNames(&variables));
    RETURN_IF_FAILED(variables->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        BString variable;
        ComPtr<IPropertySet> description;
        RETURN_IF_FAILED(variables->get_Element(i, &variable));
        RETURN_IF_FAILED(infoCopy->GetVariableInfo(variable, &description));
        for (const BString& name : names) description->RemoveProperty(name);
    }
    // From here on cubeInfo returns the changed copy. The interface exists, since the original
    // came from it.
    return query<IRasterInfoStorage>(output)->put_MultidimensionalInfo(infoCopy.get());
}

HRESULT FunctionRasterDataset::describeBands(IGeodataXform* xform, IEnvelope* gridExtent) {
    Variant noData;
    ComPtr<IRasterColormap> colormap;
    ComPtr<ITable> table;
    output->get_NoData(noData.Out());
    if (const auto details = query<IRasterInfoBands>(output)) details->get_Colormap(&colormap);
    // Leaves the pointer null if the function has no table, which is not an error.
    GetVAT(&table);
    fitBands(bandCount);
    std::set<std::wstring> usedNames;
    for (int32_t i = 0; i < bandCount; ++i) {
        // The names already given are collected in the set, so that no two bands of the dataset
        // get the same one.
        const String name = uniqueBandName(nameOfBand(i), i, usedNames);
        Variant bandNoData;
        if (!noData.IsEmpty()) RETURN_IF_FAILED(GetNoDataElement(noData, i, bandNoData));
        // A table makes all bands thematic, a colormap only the first. With three bands, a
        // colormap and no table, band 0 is thematic and bands 1 and 2 are continuous.
        const bool isThematic = table || (colormap && i == 0);
        const auto representation = isThematic ? rstRepresentationThematic : rstRepresentationContinuous;
        // The position in allBands is the band's index, and the bands in use are always the first
        // ones, so this reaches the same objects as the band collection.
        allBands[size_t(i)]->Describe({name, pixelType, bandNoData, representation, width, height, xform, gridExtent});
    }
    // The values of the old output must go first; new ones are then computed if the function has a
    // NoData value.
    noDataValues.Clear();
    return noData.IsEmpty() ? S_OK : ComputeNoDataValue();
}

// Changes the number of bands without destroying any, because rasters may still refer to them.
// Bands are retired from the end and return in the opposite order: going from 4 to 2 retires 3,
// then 2, and going back to 3 takes 2 again. So each band returns to the position that equals its
// index.
void FunctionRasterDataset::fitBands(int32_t count) {
    while (bands.Count() > count) {
        retiredBands.push_back(bands[bands.Count() - 1]);
        bands.Remove(bands.Count() - 1);
    }
    while (bands.Count() < count) {
        if (retiredBands.empty()) {
            // allBands never shrinks, so its size is the next free index. It holds plain pointers;
            // the references are in bands or retiredBands.
            allBands.push_back(new FunctionRasterBand(*this, int32_t(allBands.size())));
            // Takes over the reference that the new object starts with, without adding another.
            bands.Append(ComPtr<IRasterBand>::adopt(allBands.back()));
        } else {
            bands.Append(retiredBands.back());
            retiredBands.pop_back();
        }
    }
}

// Georeferencing

HRESULT FunctionRasterDataset::get_SpatialReference(ISpatialReference** reference) {
    // The base class answers from the members that describe fills, so here and in the getters
    // below the function has to be bound first.
    return whenBound(*this, reference, [&] { return BasicRasterDataset::get_SpatialReference(reference); });
}

HRESULT FunctionRasterDataset::get_Extent(IEnvelope** result) {
    return whenBound(*this, result, [&] { return BasicRasterDataset::get_Extent(result); });
}

HRESULT FunctionRasterDataset::get_GeodataXform(IGeodataXform** xform) {
    return whenBound(*this, xform, [&] {
        output->get_GeodataXform(xform);
        // whenBound has cleared the pointer, so it is null if the function has no transformation
        // of its own. Then the one that describe has set applies.
        return *xform ? S_OK : BasicRasterDataset::get_GeodataXform(xform);
    });
}

HRESULT FunctionRasterDataset::get_NativeSpatialReference(ISpatialReference** reference) {
    return whenBound(*this, reference, [&] {
        output->get_NativeSpatialReference(reference);
        return *reference ? S_OK : BasicRasterDataset::get_NativeSpatialReference(reference);
    });
}

HRESULT FunctionRasterDataset::get_NativeExtent(IEnvelope** result) {
    return whenBound(*this, result, [&] {
        ComPtr<IEnvelope> outputExtent;
        output->get_NativeExtent(&outputExtent);
        // The caller gets a copy and can change it without affecting the function's description.
        return outputExtent ? CloneAs(outputExtent.get(), result) : BasicRasterDataset::get_NativeExtent(result);
    });
}

// Georeferencing follows from the function and its inputs, so it cannot be altered on the dataset.
HRESULT FunctionRasterDataset::get_CanAlterSpatialReference(VARIANT_BOOL* can) { return answer(VARIANT_FALSE, can); }
HRESULT FunctionRasterDataset::AlterSpatialReference(ISpatialReference*) { return E_NOTIMPL; }
HRESULT FunctionRasterDataset::AlterGeodataXform(IGeodataXform*) { return E_NOTIMPL; }
HRESULT FunctionRasterDataset::CanProject(ISpatialReference*) { return S_OK; }
HRESULT FunctionRasterDataset::CanResample() { return S_OK; }

HRESULT FunctionRasterDataset::get_IsGeoreferenced(VARIANT_BOOL* georeferenced) {
    RETURN_IF_FAILED(EnsureBound());
    return BasicRasterDataset::get_IsGeoreferenced(georeferenced);
}

// Bands and rasters

HRESULT FunctionRasterDataset::get_Count(int32_t* count) {
    return whenBound(*this, count, [&] { return BasicRasterDataset::get_Count(count); });
}

HRESULT FunctionRasterDataset::Item(int32_t index, IRasterBand** band) {
    return whenBound(*this, band, [&] { return BasicRasterDataset::Item(index, band); });
}

HRESULT FunctionRasterDataset::get_BandIndex(BSTR bandName, int32_t* index) {
    return whenBound(*this, index, [&] { return BasicRasterDataset::get_BandIndex(bandName, index); });
}

HRESULT FunctionRasterDataset::PrepareRaster(IRaster* raster) const {
    // The dataset computes its pixels for the grid that is requested, so the raster must not
    // resample them again. A raster without this interface is left as it is.
    const auto settings = query<IRasterPrivate>(raster);
    return settings ? settings->put_Resampling(VARIANT_FALSE) : S_OK;
}

HRESULT FunctionRasterDataset::CreateRaster(int32_t first, int32_t count, IRaster** raster) {
    return whenBound(*this, raster, [&] {
        RETURN_IF_FAILED(BasicRasterDataset::CreateRaster(first, count, raster));
        return PrepareRaster(*raster);
    });
}

HRESULT FunctionRasterDataset::CreateFullRaster(IRaster** raster) {
    return whenBound(*this, raster, [&] {
        RETURN_IF_FAILED(BasicRasterDataset::CreateFullRaster(raster));
        // The switch is applied when the raster is created.
        return imageCoordinates ? PutImageCoordinates(static_cast<IRasterDataset3*>(this), *raster) : S_OK;
    });
}

HRESULT FunctionRasterDataset::get_PixelType(rstPixelType* type) {
    return whenBound(*this, type, [&] { return BasicRasterDataset::get_PixelType(type); });
}

HRESULT FunctionRasterDataset::get_IsEmpty(VARIANT_BOOL* empty) {
    return whenBound(*this, empty, [&] { return BasicRasterDataset::get_IsEmpty(empty); });
}

HRESULT FunctionRasterDataset::get_BlockWidth(int32_t* columns) {
    return whenBound(*this, columns, [&] { return BasicRasterDataset::get_BlockWidth(columns); });
}

HRESULT FunctionRasterDataset::get_BlockHeight(int32_t* rows) {
    return whenBound(*this, rows, [&] { return BasicRasterDataset::get_BlockHeight(rows); });
}

HRESULT FunctionRasterDataset::CreatePixelBlock(IPixelBlock** block) {
    return whenBound(*this, block, [&] { return BasicRasterDataset::CreatePixelBlock(block); });
}

HRESULT FunctionRasterDataset::get_StorageDef(IRasterStorageDef** definition) {
    return whenBound(*this, definition, [&] { return BasicRasterDataset::get_StorageDef(definition); });
}

HRESULT FunctionRasterDataset::get_PropertySet(IPropertySet** result) {
    return whenBound(*this, result, [&] { return BasicRasterDataset::get_PropertySet(result); });
}

HRESULT FunctionRasterDataset::GetVAT(ITable** table) {  // the function's table, set up by the dataset that it belongs to
    // Refuses a null pointer and clears the result, so that the code below can test it.
    RETURN_IF_FAILED(answer(nullptr, table));
    ComPtr<IUnknown> tableObject;
    if (const auto details = query<IRasterInfoBands>(Output())) details->get_AttributeTable(&tableObject);
    // Having no table is S_FALSE, a success code: callers must test the pointer and not just the
    // status.
    answer(query<ITable>(tableObject), table); return *table ? S_OK : S_FALSE;
}

HRESULT FunctionRasterDataset::CopyRasterDataset(IRasterDataset* target) {
    RETURN_IF_FAILED(EnsureBound());
    return BasicRasterDataset::CopyRasterDataset(target);
}

HRESULT FunctionRasterDataset::Synchronize(IPropertySet* document, norvMetadataSyncAction action, int32_t interval) {
    RETURN_IF_FAILED(EnsureBound());
    // The content owns the names. The members are brought up to date before the base class runs.
    get_Name(&name);
    get_BrowseName(&browseName);
    return BasicRasterDataset::Synchronize(document, action, interval);
}

// the function's value applies; another one can be set on a raster
HRESULT FunctionRasterDataset::AlterNoDataValue(VARIANT) { return E_NOTIMPL; }
HRESULT FunctionRasterDataset::put_Changed(VARIANT_BOOL) { return S_OK; }
HRESULT FunctionRasterDataset::get_InnerItem(int32_t index, IUnknown** item) {
    // The dataset is its own single inner item.
    return index == 0 ? answer(ComPtr(asUnknown()), item) : E_INVALIDARG;
}

// Multidimensional data

ComPtr<IMultidimensionalInfo> FunctionRasterDataset::cubeInfo() const {
    // Looks at the current output and does not bind, so that it can also be called while binding.
    // The result is null if the output describes no cube.
    ComPtr<IMultidimensionalInfo> info;
    if (const auto storage = query<IRasterInfoStorage>(output)) storage->get_MultidimensionalInfo(&info);
    return info;
}

Variant FunctionRasterDataset::firstVariableProperty(BSTR name) const {
    const ComPtr<IMultidimensionalInfo> info = cubeInfo();
    ComPtr<IStringArray> variables;
    ComPtr<IPropertySet> description;
    BString variableName;
    Variant value;
    // Each step needs the result of the one before. If one does not return S_OK, for example
    // because there are no variables, the value stays empty.
    if (info && info->GetVariableNames(&variables) == S_OK && variables->get_Element(0, &variableName) == S_OK
        && info->GetVariableInfo(variableName, &description) == S_OK)
        description->GetProperty(name, value.Out());
    return value;
}

// The cube is described by the function and cannot be replaced from outside.
HRESULT FunctionRasterDataset::putref_MultidimensionalInfo(IMultidimensionalInfo*) { return E_NOTIMPL; }
HRESULT FunctionRasterDataset::get_MultidimensionalInfo(IMultidimensionalInfo** info) { return answer(cubeInfo(), info); }
HRESULT FunctionRasterDataset::get_IsMultidimensional(VARIANT_BOOL* is) { return answer(asVariantBool(bool(cubeInfo())), is); }
HRESULT FunctionRasterDataset::ConstructQueryExpression(IMultidimensionalDefinition*, BSTR*) { return E_NOTIMPL; }
HRESULT FunctionRasterDataset::CreateRasters(IArray** rasters) { return CreateRasters(cubeInfo().get(), rasters); }

// Identity

HRESULT FunctionRasterDataset::get_Name(BSTR* text) { return content->get_Name(text); }
HRESULT FunctionRasterDataset::get_BrowseName(BSTR* text) { return answer(content->BrowseName(), text); }
HRESULT FunctionRasterDataset::put_BrowseName(BSTR text) { return content->put_BrowseName(text); }
// This is the content itself and not a copy, so changes made through the name reach this dataset.
HRESULT FunctionRasterDataset::get_FullName(IName** fullName) { return answer(ComPtr<IName>(content), fullName); }
HRESULT FunctionRasterDataset::get_Category(BSTR* category) { return content->get_Category(category); }

HRESULT FunctionRasterDataset::get_Workspace(IWorkspace** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    ComPtr<IWorkspaceName> folder;
    ComPtr<IUnknown> workspaceObject;
    content->get_WorkspaceName(&folder);
    if (const auto name = query<IName>(folder)) name->Open(&workspaceObject);
    answer(query<IWorkspace>(workspaceObject), result);
    // The status of opening is not passed on: a dataset without a folder and one whose folder
    // cannot be opened both give E_FAIL.
    return *result ? S_OK : E_FAIL;
}

HRESULT FunctionRasterDataset::get_CompleteName(BSTR* text) {
    const String path = content->Path();
    // A dataset that has no path is identified by its name alone.
    return path.IsEmpty() ? get_Name(text) : answer(path, text);
}

HRESULT FunctionRasterDataset::Copy(BSTR copyName, IWorkspace* target, IDataset** copy) {
    RETURN_IF_FAILED(SaveAs(copyName, target, copyFormat, copy));
    // Runs only after SaveAs has succeeded, so the copy exists. It then gets the estimated
    // statistics and histograms, which need not be computed again for it.
    return CopyEstimatedStatsHistograms(query<IRasterDataset>(*copy).get());
}

HRESULT FunctionRasterDataset::CanDelete(VARIANT_BOOL* can) { return answer(asVariantBool(FileSystemPath(content->Path()).IsFile()), can); }

HRESULT FunctionRasterDataset::Delete() {
    const String path = content->Path();
    // Only a dataset stored in a file can be deleted, the same condition as in CanDelete. The
    // inputs of the function are not touched.
    if (!FileSystemPath(path).IsFile()) return E_NOTIMPL;
    return DeleteFileW(path) ? S_OK : STG_E_ACCESSDENIED;
}

// Renaming is refused even for a dataset stored in a file, unlike deleting.
HRESULT FunctionRasterDataset::CanRename(VARIANT_BOOL* can) { return answer(VARIANT_FALSE, can); }
HRESULT FunctionRasterDataset::Rename(BSTR) { return E_NOTIMPL; }

}
