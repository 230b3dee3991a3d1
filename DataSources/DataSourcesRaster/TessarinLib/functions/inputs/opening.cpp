/*
 * Turns whatever a raster function gets as an input into a raster, a dataset or a table.
 * Dereference first strips arguments, variables and object references, names are then opened, and
 * the result is tried as one kind of object after another until one fits. OpenRaster and
 * ResetRaster build on this and switch a dataset between image space and the ground. The switch
 * acts on the dataset, so they create the raster after it.
 */
#include <bit>
#include "functions/base/BasicFunction.h"
#include "functions/tree/Maintenance.h"
#include "util/ArrayConversions.h"
#include "util/RasterInputs.h"

inline namespace tessarin {

namespace {

HRESULT openNamed(ComPtr<IUnknown>& object) {  // replaces a name by the object that it identifies
    // Holds a reference of its own, so the name lives on while object is overwritten with what it
    // opens.
    const auto name = query<IName>(object);
    return name ? OpenDataset(name.get(), &object) : S_OK;
}

// Null for an empty list and for one with two or more elements; Open then goes on with the list
// itself.
ComPtr<IUnknown> onlyElement(IUnknown* object) {
    const auto array = query<IArray>(object);
    int32_t count = 0;
    ComPtr<IUnknown> element;
    if (array && array->get_Count(&count) == S_OK && count == 1) array->get_Element(0, &element);
    return element;
}

// Rasters without bands rebuild them when their sources are set.
void rebuildBands(IRasterImpl* raster) {
    int32_t bands = 0;
    const auto holder = query<IRasterSources>(raster);
    ComPtr<IArray> sources;
    if (!holder || FAILED(raster->get_BandCount(&bands)) || bands != 0) return;
    // The raster gets its own sources back unchanged, as it is the act of setting them that
    // counts.
    if (SUCCEEDED(holder->get_Sources(&sources))) holder->put_Sources(sources.get());
}

ComPtr<IRaster> rasterOf(IJSONObject* json) {
    const auto reader = createObject<IJSONRasterReader>(CLSID_JSONRasterReader);
    return json && reader && reader->Read(json) == S_OK ? query<IRaster>(reader) : nullptr;
}

// Any missing link gives null: the name of the table, its attachment manager or the identifier.
ComPtr<IEnumAttachment> attachmentsOf(IPropertySet* properties) {  // of the row that "Catalog" and "AttachmentID" specify
    Variant catalog, identifier;
    if (properties->GetProperty(L"Catalog"_bstr, &catalog) != S_OK) return {};
    const auto name = query<IName>(catalog.Object());
    ComPtr<IUnknown> table;
    ComPtr<IAttachmentManager> manager;
    ComPtr<IEnumAttachment> attachments;
    if (!name || OpenDataset(name.get(), &table) != S_OK) return {};
    const auto access = query<IAttachmentAccess>(table);
    if (!access || access->get_AttachmentManager(&manager) != S_OK || !manager) return {};
    if (properties->GetProperty(L"AttachmentID"_bstr, &identifier) != S_OK) return {};
    const auto ids = createObject<IFIDSet>(CLSID_FIDSet);
    // The identifier may be text or another integer type. It is converted in place, because llVal
    // may be read for VT_I8 only.
    if (!ids || FAILED(VariantChangeTypeEx(&identifier, &identifier, LOCALE_USER_DEFAULT, 0, VT_I8))) return {};
    ids->Add(identifier.llVal);
    manager->Query(ids.get(), &attachments);
    return attachments;
}

ComPtr<IRasterDataset2> attachedDataset(IPropertySet* properties) {  // the first attachment that is an image
    const auto attachments = attachmentsOf(properties);
    ComPtr<IAttachment> attachment;
    while (attachments && attachments->Next(&attachment) == S_OK && attachment) {
        ComPtr<IUnknown> data;
        Variant bytes;
        if (FAILED(attachment->get_Data(&data))) continue;
        const auto blob = query<IBlobExport>(data);
        const auto file = createObject<IGdalDataset>(CLSID_GdalRasterDataset);
        // Opening the bytes decides whether an attachment is an image. If it fails, the loop goes
        // on to the next one.
        if (blob && file && SUCCEEDED(blob->Export(&bytes)) && file->OpenBytes(bytes, nullptr, nullptr) == S_OK)
            return query<IRasterDataset2>(file);
    }
    return {};
}

// The values of a constant raster: the value of an IValueHolder, or one number per band.
HRESULT constantOf(IUnknown* object, Variant& value) {
    if (const auto holder = query<IValueHolder>(object)) return holder->get_Value(value.Out());
    ComPtr<IDoubleArray> numbers = query<IDoubleArray>(object);
    // Integers are converted only if the object does not offer doubles itself.
    if (const auto integers = query<ILongArray>(object); integers && !numbers)
        RETURN_IF_FAILED(LongArrayToDoubleArray(integers.get(), &numbers));
    if (numbers) value = Variant(numbers);
    // An object of no known kind also ends here, with the value still empty, so the caller has to
    // test for that.
    return S_OK;
}

// The grid gives the constant its place. It may be a raster, or another object that is passed on
// as "RasterInfo"; without one the call fails.
HRESULT putConstant(IConstantFunctionArguments* arguments, const Variant& value, IUnknown* grid) {
    if (const auto raster = query<IRaster>(grid)) return arguments->PutRasterAndValue(raster.get(), value);
    const auto functionArguments = query<IRasterFunctionArguments>(arguments);
    if (!grid || !functionArguments) return E_FAIL;
    RETURN_IF_FAILED(arguments->put_Value(value));
    return functionArguments->PutValue(L"RasterInfo"_bstr, Variant(grid));
}

// Null unless the dataset can be used in image space.
ComPtr<IImageCoordinateSystemHelper> imageSpaceOf(IRasterDataset* dataset) {
    const auto helper = createObject<IImageCoordinateSystemHelper>(CLSID_ImageCoordinateSystemHelper);
    ComPtr<ISpatialReference> native;
    if (!helper || FAILED(helper->put_IncludePlainImages(VARIANT_FALSE)) || FAILED(helper->putref_RasterDataset(dataset))) return {};
    return helper->get_SpatialReference(&native) == S_OK && query<IImageCoordinateSystem>(native) ? helper : nullptr;
}

}

// Follows a chain of variables to the first value that is not a variable; text is turned into a
// dataset name with the help of the folder. The object is written only when one was found, yet the
// result is S_OK also for a number or a value that cannot be read.
HRESULT BasicFunction::GetValue(IRasterFunctionVariable* variable, IUnknown** object, const wchar_t* folder) {
    if (!object) return E_POINTER;
    ComPtr<IRasterFunctionVariable> current = variable, checkpoint;
    for (uint32_t step = 1; current; ++step) {
        if (sameObject(current.get(), checkpoint.get())) return E_FAIL;  // the chain is circular
        // The checkpoint moves at steps 1, 2, 4, 8 and so on, so in the end it lies inside the
        // loop with enough steps ahead to get round it. A variable that holds itself is caught at
        // step 2, and three in a circle at step 7, against the checkpoint of step 4.
        if (std::has_single_bit(step)) checkpoint = current;
        Variant value;
        if (FAILED(current->get_Value(&value))) return S_OK;
        if (value.IsText())
            if (const auto input = DatasetNameAt(value.Text(), folder)) return input.copyTo(object);
        if (value.vt != VT_UNKNOWN) return S_OK;
        current = query<IRasterFunctionVariable>(value.Object());
        if (!current) return value.Object().copyTo(object);
    }
    return S_OK;
}

// Takes off the layers in a fixed order: the "Raster" value of arguments, then variables, then an
// object reference. An object of none of these kinds comes back as it is.
HRESULT BasicFunction::Dereference(IUnknown* input, IUnknown** object) {
    if (!object) return E_POINTER;
    ComPtr<IUnknown> current = input;
    Variant raster;
    // Taken from the input itself, before current moves on to what lies inside it.
    const BString folder = BasePathOf(input);
    if (const auto arguments = query<IRasterFunctionArguments>(current))
        if (arguments->GetValue(L"Raster"_bstr, &raster) == S_OK)
            if (const auto rasterInput = InputOf(raster, folder)) current = rasterInput;
    if (const auto variable = query<IRasterFunctionVariable>(current)) GetValue(variable.get(), &current, folder);
    if (const auto reference = query<IObjectReference>(current)) reference->get_Object(&current);
    return current.copyTo(object);
}

HRESULT BasicFunction::Open(IName* name, IUnknown** object) { return object ? OpenDataset(name, object) : E_POINTER; }

HRESULT BasicFunction::Open(IUnknown* input, IRaster** raster) {
    RETURN_IF_FAILED(answer(nullptr, raster));
    if (!input) return E_INVALIDARG;
    ComPtr<IUnknown> object;
    Dereference(input, &object);
    // The element is not dereferenced again; only a name is still opened.
    if (const auto element = onlyElement(object.get())) object = element;
    RETURN_IF_FAILED(openNamed(object));
    // Asked for before IRasterDataset, because a dataset with both interfaces should give its full
    // raster and not the default one.
    if (const auto dataset = query<IRasterDataset2>(object)) return dataset->CreateFullRaster(raster);
    if (const auto dataset = query<IRasterDataset>(object)) return dataset->CreateDefaultRaster(raster);
    if (const auto rasterImpl = query<IRasterImpl>(object)) {
        rebuildBands(rasterImpl.get());
        // The result is the raster that was found and not a copy, so the caller shares it with its
        // other holders.
        return answer(query<IRaster>(object), raster);
    }
    if (const auto jsonRaster = rasterOf(query<IJSONObject>(object).get())) return jsonRaster.copyTo(raster);
    // If no attachment opens as an image, the object is still tried as a raster field.
    if (const auto properties = query<IPropertySet>(object))
        if (const auto dataset = attachedDataset(properties.get())) return dataset->CreateFullRaster(raster);
    const auto field = query<IRasterFieldValue>(object);
    return field ? field->get_Raster(raster) : E_FAIL;
}

HRESULT BasicFunction::Open(IUnknown* input, IRasterDataset** dataset) {
    RETURN_IF_FAILED(answer(nullptr, dataset));
    if (!input) return E_INVALIDARG;
    ComPtr<IUnknown> object;
    Dereference(input, &object);
    RETURN_IF_FAILED(openNamed(object));
    // Narrower than the overload for rasters: a list is not unwrapped, and a raster is not traced
    // back to its dataset.
    if (const auto found = query<IRasterDataset>(object)) return found.copyTo(dataset);
    const auto field = query<IRasterFieldValue>(object);
    return field ? field->get_RasterDataset(dataset) : E_FAIL;
}

HRESULT BasicFunction::Open(IUnknown* input, ITable** table) {
    if (!table) return E_POINTER;
    ComPtr<IUnknown> object;
    Dereference(input, &object);
    RETURN_IF_FAILED(openNamed(object));
    const auto found = query<ITable>(object);
    return found ? found.copyTo(table) : E_FAIL;
}

// Makes a constant raster by running the constant function over arguments that hold the value and
// the grid.
HRESULT BasicFunction::Open(IUnknown* value, IUnknown* grid, IRaster** raster) {
    RETURN_IF_FAILED(answer(nullptr, raster));
    Variant constant;
    const auto arguments = createObject<IConstantFunctionArguments>(CLSID_ConstantFunctionArguments);
    if (!arguments || FAILED(constantOf(value, constant)) || constant.IsEmpty()) return E_FAIL;
    // Compared with S_OK, so a mere S_FALSE is refused as well.
    if (putConstant(arguments.get(), constant, grid) != S_OK) return E_FAIL;
    ComPtr<IFunctionRasterDataset> dataset;
    RETURN_IF_FAILED(CreateFunctionDataset(CLSID_ConstantFunction, arguments.get(), nullptr, &dataset));
    const auto dataset2 = query<IRasterDataset2>(dataset);
    return dataset2 ? dataset2->CreateFullRaster(raster) : E_NOINTERFACE;
}

HRESULT BasicFunction::OpenRaster(IUnknown* input, bool plain, IRaster** raster) {
    if (plain) return Open(input, raster);
    RETURN_IF_FAILED(answer(nullptr, raster));
    ComPtr<IRasterDataset> dataset;
    RETURN_IF_FAILED(Open(input, &dataset));
    if (!dataset) return E_FAIL;
    const auto dataset2 = query<IRasterDataset2>(dataset);
    if (!dataset2) return dataset->CreateDefaultRaster(raster);
    // Image space has to be on before the raster is created, or the raster would get the extent on
    // the ground. An image of 100 by 80 pixels then opens as -0.5 -79.5 99.5 0.5.
    if (const auto imageSpace = imageSpaceOf(dataset.get())) RETURN_IF_FAILED(imageSpace->put_Enabled(VARIANT_TRUE));
    return dataset2->CreateFullRaster(raster);
}

// Undoes the switch of OpenRaster. A raster whose dataset has no image space is handed back
// itself; otherwise the dataset is reset and a new raster is made from it, so the caller must go
// on with the result and not with the raster passed in.
HRESULT BasicFunction::ResetRaster(IRaster* raster, IRaster** reset) {
    RETURN_IF_FAILED(answer(nullptr, reset));
    if (!raster) return E_INVALIDARG;
    ComPtr<IRasterDataset> dataset;
    if (const auto source = query<IRaster2>(raster)) source->get_RasterDataset(&dataset);
    const auto dataset2 = query<IRasterDataset2>(dataset);
    const auto imageSpace = dataset2 ? imageSpaceOf(dataset.get()) : nullptr;
    if (!imageSpace) return ComPtr<IRaster>(raster).copyTo(reset);
    RETURN_IF_FAILED(imageSpace->Reset());
    return dataset2->CreateFullRaster(reset);
}

}
