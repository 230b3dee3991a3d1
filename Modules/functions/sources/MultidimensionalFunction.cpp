/*
 * Serves slices of scientific file variables as pixels, in one of two ways. Binding opens the
 * file, selects the wanted variables and, if dimensions are disabled, lists the slices that become
 * bands. A read then either carries the selection of the requesting raster over to the input
 * raster, or steps through the slices and fills one plane from each. Both ways change the
 * selection of the same input raster and remember it to skip needless changes, so reads of one
 * function must not overlap.
 */
#include <numeric>
#include "Modules/functions/pixels/PixelFunction.h"
#include "Modules/functions/sources/BandwiseFunction.h"
#include "Modules/functions/sources/PathArguments.h"
#include "Modules/multidimensional/selections.h"
#include "paths/ScientificFiles.h"

inline namespace tessarin {

namespace {

class MultidimensionalFunctionArguments final : public PathArguments<MultidimensionalFunctionArguments> {
public:
    static constexpr GUID classId = CLSID_MultidimensionalFunctionArguments, functionId = CLSID_MultidimensionalFunction;
    static constexpr ArgumentType types[] = {{L"Raster", ResolveAndUpdate_ValueTypeString},
                                             {L"Variables", ResolveAndUpdate_ValueTypeStringArray},
                                             {L"DisableND", ResolveAndUpdate_ValueTypeBoolean},
                                             {L"SpatialReference", ResolveAndUpdate_ValueTypeString}};
};

// Variables of a scientific file. The requesting raster selects a slice; without dimensions each slice is a band.
class MultidimensionalFunction final : public StoredByClass<MultidimensionalFunction, PixelFunction, IBandwiseFunction> {
public:
    MultidimensionalFunction() { m_invalidKeyProperties.clear(); }
    static constexpr GUID classId = CLSID_MultidimensionalFunction;
    // The bandwise interface is offered only while there are band slices, because ReadBands would
    // reject every index without them. The answer can therefore change with each binding.
    bool answers(const GUID& iid) const { return PixelFunction::answers(iid) && (iid != IBandwiseFunction::iid || !bandSlices.empty()); }
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override;
    HRESULT ReadBands(IPnt* topLeft, IRaster* grid, std::span<const int32_t> bands, IPixelBlock* block) override;

protected:
    HRESULT openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) override;
    HRESULT define(RasterFunctionArguments& values, IRasterInfo* info) override;

private:
    HRESULT selectSliceOf(IRaster* grid);
    HRESULT selectSlice(IMultidimensionalDefinition* slice);

    ComPtr<IMultidimensionalInfo> info;  // of the selected variables; empty for plain data
    // The first is null if no variables were named or one was opened by name. inputSelection is
    // what the input raster was last given; it must change together with that raster, or
    // selectSlice would skip a change that is needed.
    ComPtr<IMultidimensionalDefinition> variables, lastSelection, inputSelection;  // lastSelection: that of the last requesting raster
    // The position is the band index. Empty unless DisableND is set and the input lists its
    // slices.
    std::vector<ComPtr<IMultidimensionalDefinition>> bandSlices;
};

// A null array gives no names.
std::vector<BString> namesIn(IStringArray* array) {
    int32_t count = 0;
    if (array) array->get_Count(&count);
    std::vector<BString> names(size_t(std::max(count, 0)));
    for (int32_t i = 0; i < count; ++i) array->get_Element(i, &names[size_t(i)]);
    return names;
}

// Returns an empty string if there is no location to be had, which openInput reports as invalid
// variables.
String locationOf(RasterFunctionArguments& values) {  // of the file, given as a path or as a name
    Variant raster;
    BString location;
    values.GetDereferencedValue(L"Raster", raster.Out());
    if (raster.IsText()) return raster.Text();
    if (const auto opener = createObject<IDatasetOpener>(CLSID_DatasetOpener)) opener->get_Location(raster, &location);
    return location;
}

// Each entry carries only a variable name, without any dimension values.
HRESULT addVariables(const std::vector<BString>& names, IMultidimensionalDefinition* definition) {
    for (const BString& name : names) {
        ComPtr<IDimensionalDefinition> variable;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_DimensionalDefinition, variable));
        RETURN_IF_FAILED(variable->put_VariableName(name));
        RETURN_IF_FAILED(definition->Add(variable.get()));
    }
    return S_OK;
}

// Appends to what the target already holds; a null source adds nothing.
HRESULT addItems(IMultidimensionalDefinition* from, IMultidimensionalDefinition* to) {
    int32_t count = 0;
    if (from) RETURN_IF_FAILED(from->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IDimensionalDefinition> item;
        RETURN_IF_FAILED(from->get_Item(i, &item));
        RETURN_IF_FAILED(to->Add(item.get()));
    }
    return S_OK;
}

// Leaves out entries that apply to all variables, so an empty result tells selectSliceOf that no
// particular variable was asked for. A variable with several entries is listed several times,
// which does not matter to hasVariables.
std::vector<BString> variablesIn(IMultidimensionalDefinition* definition) {
    std::vector<Selection> selections;
    std::vector<BString> names;
    readSelections(definition, selections);
    for (const Selection& selection : selections)
        if (!meansAll(selection.variable)) names.emplace_back(selection.variable);
    return names;
}

// Null if the raster has no multidimensional interface or no such information.
ComPtr<IMultidimensionalInfo> infoOf(IRaster* raster) {
    const auto source = query<IMultidimensionalRaster2>(raster);
    ComPtr<IMultidimensionalInfo> info;
    if (source) source->get_MultidimensionalInfo(&info);
    return info;
}

// One unknown name makes the whole list fail. An empty list would pass, so callers test for that
// first.
bool hasVariables(IMultidimensionalInfo* info, const std::vector<BString>& names) {
    return info && std::all_of(names.begin(), names.end(), [&](const BString& name) {
        ComPtr<IPropertySet> description;
        return info->GetVariableInfo(name, &description) == S_OK;
    });
}

// A variable on a grid of its own, or the only one of a plain file: GDAL opens it by name, with one band per slice.
HRESULT openSingleVariable(const String& path, const wchar_t* variable, ComPtr<IRaster>& raster) {
    // For the variable t, C:\d\a.nc becomes NETCDF:"C:\d\a.nc":t, while a Zarr store gets a slash
    // before the variable. The quotes keep the colon of the drive apart from the one that
    // separates the variable.
    String name;
    if (RasterUtil::IsZarr(path)) name.Format(L"ZARR:\"%s\":/%s", path, variable);
    else if (RasterUtil::IsNetCDF(path)) name.Format(L"NETCDF:\"%s\":%s", path, variable);
    else return E_INVALIDARG;
    const auto dataset = createObject<IGdalDataset>(CLSID_GdalRasterDataset);
    const auto dataset2 = query<IRasterDataset2>(dataset);
    if (!dataset2) return E_FAIL;
    RETURN_IF_FAILED(dataset->Open(BString(name), 0));
    return dataset2->CreateFullRaster(&raster);
}

// Appends to the list, so the caller has to clear it first.
HRESULT slicesOf(IMultidimensionalInfo* info, std::vector<ComPtr<IMultidimensionalDefinition>>& slices) {
    const auto info2 = query<IMultidimensionalInfo2>(info);
    ComPtr<IArray> list;
    int32_t count = 0;
    if (!info2) return S_OK;  // a plain file
    RETURN_IF_FAILED(info2->GetAllSlices(&list));
    RETURN_IF_FAILED(list->get_Count(&count));
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IUnknown> slice;
        RETURN_IF_FAILED(list->get_Element(i, &slice));
        slices.push_back(query<IMultidimensionalDefinition>(slice));
    }
    return S_OK;
}

// Replaces the spatial reference of the file; its coordinates remain unchanged.
HRESULT putReference(IRaster* raster, BSTR text) {
    const auto factory = createObject<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment);
    const auto identity = createObject<IGeodataXform>(CLSID_IdentityXform);
    const auto raster2 = query<IRaster2>(raster);
    const auto properties = query<IRasterProps>(raster);
    ComPtr<ISpatialReference> reference;
    ComPtr<IEnvelope> extent;
    if (!factory || !identity || !raster2 || !properties) return E_FAIL;
    RETURN_IF_FAILED(factory->CreateFromText(text, &reference));
    // The identity transformation carries the new reference without moving anything. The extent is
    // then relabelled in the same way: a left edge at 10 stays at 10.
    RETURN_IF_FAILED(identity->putref_SpatialReference(reference.get()));
    RETURN_IF_FAILED(raster2->put_GeodataXform(identity.get()));
    RETURN_IF_FAILED(properties->get_Extent(&extent));
    RETURN_IF_FAILED(extent->putref_SpatialReference(reference.get()));
    return properties->put_Extent(extent.get());
}

HRESULT MultidimensionalFunction::openInput(RasterFunctionArguments& values, ComPtr<IRaster>& input) {
    // These belong to the previous input; a selection kept from it could make the first read skip
    // its own.
    variables.reset();
    lastSelection.reset();
    bandSlices.clear();
    RETURN_IF_FAILED(PixelFunction::openInput(values, input));

    ComPtr<IStringArray> list;
    values.GetValue(L"Variables", &list);
    const std::vector<BString> names = namesIn(list.get());
    // If the opened file knows all the names, they are selected on its raster. Otherwise a single
    // name can still be opened through GDAL, which replaces the input.
    if (!names.empty() && hasVariables(infoOf(input.get()).get(), names)) {
        RETURN_IF_FAILED(HxCreateInstance(CLSID_MultidimensionalDefinition, variables));
        RETURN_IF_FAILED(addVariables(names, variables.get()));
        RETURN_IF_FAILED(query<IMultidimensionalRaster>(input)->putref_MultidimensionalDefinition(variables.get()));
    }
    else if (!names.empty()) {
        const String path = locationOf(values);
        if (names.size() > 1 || path.IsEmpty() || FAILED(openSingleVariable(path, names[0], input))) return invalid(L"Variables");
    }

    // The input now has exactly this selection, or none if it is null. The information is fetched
    // only here because the branch above may have replaced the raster.
    inputSelection = variables;
    info = infoOf(input.get());
    int16_t isPlain = 0;
    values.GetValue(L"DisableND", &isPlain, 0);
    if (isPlain) RETURN_IF_FAILED(slicesOf(info.get(), bandSlices));
    BString reference;
    values.GetValue(L"SpatialReference", &reference, L"");
    return reference.IsEmpty() || SUCCEEDED(putReference(input.get(), reference)) ? S_OK : invalid(L"SpatialReference");
}

// Relies on the slices that openInput has listed. With 12 slices the output has 12 bands; color
// map, statistics and histograms of the input do not describe these, and without the
// multidimensional information the output counts as plain.
HRESULT MultidimensionalFunction::define(RasterFunctionArguments&, IRasterInfo* output) {
    if (bandSlices.empty()) return S_OK;
    RETURN_IF_FAILED(RemoveColormapStatsHistograms(output));
    if (const auto dimensions = query<IRasterInfoStorage>(output)) RETURN_IF_FAILED(dimensions->put_MultidimensionalInfo(nullptr));
    return output->put_BandCount(int32_t(bandSlices.size()));
}

// Selects the slice of the requesting raster among the selected variables. The selection of a raster with other data is ignored.
HRESULT MultidimensionalFunction::selectSliceOf(IRaster* grid) {
    // The selected variables are the fallback, used if the raster has no selection or names
    // variables that are not in the input.
    ComPtr<IMultidimensionalDefinition> definition, selection = variables;
    // For plain data the definition stays null, equals the null lastSelection, and the function
    // returns before it touches the input.
    if (const auto cube = info ? query<IMultidimensionalRaster>(grid) : nullptr) cube->get_MultidimensionalDefinition(&definition);
    // Compares objects, not contents. Since lastSelection holds a reference, a new definition
    // cannot turn up at the address of the old one.
    if (definition.get() == lastSelection.get()) return S_OK;
    const std::vector<BString> names = variablesIn(definition.get());
    if (definition && !names.empty() && hasVariables(info.get(), names)) selection = definition;
    else if (definition && names.empty()) {
        // The raster gives only dimension values, so they are joined with the variables chosen in
        // the arguments: an entry for a time plus an entry for the variable t. A new object is
        // filled because the definition belongs to the requesting raster.
        RETURN_IF_FAILED(HxCreateInstance(CLSID_MultidimensionalDefinition, selection));
        RETURN_IF_FAILED(addItems(definition.get(), selection.get()));
        RETURN_IF_FAILED(addItems(variables.get(), selection.get()));
    }
    RETURN_IF_FAILED(selectSlice(selection.get()));
    // Set only after success, so that a failed selection is tried again at the next read.
    lastSelection = definition;
    return S_OK;
}

// The one place that changes the selection while reading. A null slice takes the input back to
// having none.
HRESULT MultidimensionalFunction::selectSlice(IMultidimensionalDefinition* slice) {
    if (slice == inputSelection.get()) return S_OK;
    ComPtr<IUnknown> input;
    RETURN_IF_FAILED(m_helper->get_InputRaster(&input));
    const auto raster = query<IMultidimensionalRaster>(input);
    if (!raster) return E_NOINTERFACE;
    RETURN_IF_FAILED(raster->putref_MultidimensionalDefinition(slice));
    inputSelection = slice;
    return S_OK;
}

HRESULT MultidimensionalFunction::Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) {
    if (!m_arguments) return E_PENDING;
    if (bandSlices.empty()) {
        RETURN_IF_FAILED(selectSliceOf(grid));
        return PixelFunction::Read(topLeft, grid, block);
    }
    // A full read is a bandwise read of all bands in order: three slices give the indexes 0, 1 and
    // 2.
    std::vector<int32_t> bandIndexes(bandSlices.size());
    std::iota(bandIndexes.begin(), bandIndexes.end(), 0);
    return ReadBands(topLeft, grid, bandIndexes, block);
}

// The position in the request chooses the plane, the value chooses the slice: for bands 4 and 2,
// slice 4 goes to plane 0 and slice 2 to plane 1. Indexes are checked one by one, so planes before
// a bad index are already filled.
HRESULT MultidimensionalFunction::ReadBands(IPnt* topLeft, IRaster* grid, std::span<const int32_t> bands, IPixelBlock* block) {
    for (size_t i = 0; i < bands.size(); ++i) {
        if (bands[i] < 0 || size_t(bands[i]) >= bandSlices.size()) return E_INVALIDARG;
        ComPtr<IPixelBlock> pixels;
        // Must come before readInput, which reads whatever the input has selected.
        RETURN_IF_FAILED(selectSlice(bandSlices[size_t(bands[i])].get()));
        RETURN_IF_FAILED(readInput(topLeft, grid, block, &pixels));
        // A selected slice is read as a single band, hence plane 0. Its pixels may differ in type
        // from the block and are converted; the mask is copied separately so that missing pixels
        // stay missing.
        const PixelPlane from = planeOf(pixels.get(), 0), to = planeOf(block, int32_t(i));
        if (!from || !to) return E_INVALIDARG;
        RETURN_IF_FAILED(Convert(from.data, to.data, from.type, to.type, int32_t(from.count()), 0, from.values, to.values));
        copyMask(from, to);
    }
    return S_OK;
}

const RegisterClass<MultidimensionalFunctionArguments> argumentsRegistration{CLSID_MultidimensionalFunctionArguments,
                                                                             L"MultidimensionalFunctionArguments"};
const RegisterClass<MultidimensionalFunction> registration{CLSID_MultidimensionalFunction, L"MultidimensionalFunction"};

}

}
