/*
 * Opens datasets by name, retrying at a repaired path when the stored one fails, collects the
 * objects held by containers, and starts statistics at the first function on a branch that can
 * compute them. OpenDataset turns to Repair only after Open has failed, and Repair changes a clone
 * of the name. StatisticsWalk goes down through inputs, names, rasters, arguments and arrays, with
 * OpenDataset and ObjectsIn supplying the next nodes and one WalkPath shared by the whole walk.
 */
#include "functions/tree/Maintenance.h"
#include "functions/Values.h"
#include "functions/base/NamedValues.h"
#include "functions/tree/WalkPath.h"
#include "objects/property/ValueObject.h"
#include "util/RasterInputs.h"

inline namespace tessarin {

namespace {

// Plain values count as success, so a number or text among the arguments does not end the caller's
// loop.
HRESULT addObject(IArray* objects, const Variant& value) { return value.vt == VT_UNKNOWN ? objects->Add(value.punkVal) : S_OK; }

class StatisticsWalk {
public:
    HRESULT visit(IUnknown* node) {
        return path.enter(node, [&](IUnknown* child) { return visitNode(child); });
    }

private:
    HRESULT visitNode(IUnknown* node) {
        if (const auto value = path.inputOf(node)) return visit(value.get());
        if (const auto name = query<IName>(node)) {
            ComPtr<IUnknown> dataset;
            // A name that cannot be opened is no failure of the walk; there is just nothing to
            // visit below it.
            return FAILED(OpenDataset(name.get(), &dataset)) ? S_OK : visit(dataset.get());
        }
        if (const auto raster = query<IRaster2>(node)) {
            ComPtr<IRasterDataset> dataset;
            raster->get_RasterDataset(&dataset);
            return visit(dataset.get());
        }
        if (const auto dataset = query<IFunctionRasterDataset>(node)) {
            ComPtr<IRasterFunction> function;
            ComPtr<IUnknown> arguments;
            dataset->get_Function(&function);
            // The walk ends here with the function's own result, even a failure. What the function
            // reads is visited only if it lacks this interface.
            if (const auto functionImpl = query<IRasterFunctionImpl>(function)) return functionImpl->ComputeStatsHistogram();
            dataset->get_Arguments(&arguments);
            return visit(arguments.get());
        }
        const ComPtr<IArray> children = ObjectsIn(node);
        int32_t count = 0;
        if (children) children->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {  // a failure does not affect the other children
            ComPtr<IUnknown> child;
            if (SUCCEEDED(children->get_Element(i, &child))) visit(child.get());
        }
        return S_OK;
    }

    WalkPath path;
};

}

HRESULT Repair(FileSystemPath& path) {
    const auto service = createObject<IPathRepair>(CLSID_PathRepair);
    if (!service) return E_OUTOFMEMORY;
    BString newPath;
    if (service->Repair(BString(path.Text()), &newPath) != S_OK) return S_FALSE;
    path = FileSystemPath(newPath);
    return S_OK;
}

HRESULT Repair(IUnknown* name, IUnknown** object) {
    RETURN_IF_FAILED(answer(nullptr, object));
    const auto datasetName = query<IDatasetName>(name);
    if (!datasetName) return S_FALSE;
    const auto service = createObject<IPathRepair>(CLSID_PathRepair);
    if (!service) return E_OUTOFMEMORY;
    ComPtr<IWorkspaceName> workspace;
    BString path, newPath;
    if (FAILED(datasetName->get_WorkspaceName(&workspace)) || !workspace) return E_FAIL;
    workspace->get_PathName(&path);
    if (service->Repair(path, &newPath) != S_OK) return S_FALSE;

    ComPtr<IUnknown> copy;
    // The new path goes into a clone, because the caller keeps `name` and may still need the
    // stored path.
    if (FAILED(CloneObject(name, &copy))) return E_FAIL;
    const auto newDatasetName = query<IDatasetName>(copy);
    const auto newName = query<IName>(copy);
    if (!newDatasetName || !newName || FAILED(newDatasetName->get_WorkspaceName(&workspace)) || !workspace) return E_FAIL;
    RETURN_IF_FAILED(workspace->put_PathName(newPath));
    // Setting the workspace name again makes the new path count even if the getter handed out a
    // copy.
    RETURN_IF_FAILED(newDatasetName->putref_WorkspaceName(workspace.get()));
    return newName->Open(object);
}

HRESULT OpenDataset(IName* name, IUnknown** object) {
    RETURN_IF_FAILED(answer(nullptr, object));
    if (!name) return E_INVALIDARG;
    const HRESULT result = name->Open(object);
    if (SUCCEEDED(result)) return result;
    ComPtr<IUnknown> repairedObject;
    // A failed repair is not reported. The caller gets the error of the first Open, which belongs
    // to the path it asked for.
    if (Repair(name, &repairedObject) != S_OK) return result;
    // The first Open may have left an error object on this thread, which would otherwise outlast
    // the success.
    SetErrorInfo(0, nullptr);
    return repairedObject.copyTo(object);
}

String GetFullPath(IDatasetName* name) {
    ComPtr<IWorkspaceName> workspace;
    if (!name || FAILED(name->get_WorkspaceName(&workspace)) || !workspace) return L"";
    BString folder, dataset;
    workspace->get_PathName(&folder);
    name->get_Name(&dataset);
    FileSystemPath path(folder);
    path.AppendFile(dataset);
    return path.Text();
}

HRESULT GetObjects(IRasterFunctionArguments* arguments, IArray** objects) {
    // Without arguments, `objects` keeps what the caller put there; it is set to null only after
    // this check.
    if (!arguments) return S_OK;
    RETURN_IF_FAILED(answer(nullptr, objects));
    const auto list = createObject<IArray>(CLSID_ObjectArray);
    if (!list) return E_OUTOFMEMORY;
    const auto values = ValuesWithInputs(arguments);
    int32_t count = 0;
    if (values) values->get_Count(&count);
    for (int32_t i = 0; i < count; ++i) {
        Variant value;
        // Factor = 2.5, A = object, Text = "x", B = object gives a list of two, A before B. A
        // value that cannot be read is left out.
        if (SUCCEEDED(values->get_Element(i, value.Out()))) RETURN_IF_FAILED(addObject(list.get(), value));
    }
    return list.copyTo(objects);
}

HRESULT GetObjects(IPropertySet* properties, IArray** objects) {
    if (!properties) return S_OK;
    RETURN_IF_FAILED(answer(nullptr, objects));
    const auto list = createObject<IArray>(CLSID_ObjectArray);
    if (!list) return E_OUTOFMEMORY;
    // Here a failure while going through the values is returned and no list is handed out.
    RETURN_IF_FAILED(EachNamedValue(properties, [&](BSTR, const Variant& value) { return addObject(list.get(), value); }));
    return list.copyTo(objects);
}

ComPtr<IArray> ObjectsIn(IUnknown* node) {
    ComPtr<IArray> objects = query<IArray>(node);
    // An argument set can be a property set as well, so it is tested first to get the list built
    // from ValuesWithInputs.
    if (const auto arguments = query<IRasterFunctionArguments>(node)) GetObjects(arguments.get(), &objects);
    else if (const auto properties = query<IPropertySet>(node)) GetObjects(properties.get(), &objects);
    return objects;
}

HRESULT PreComputeStatsHistogram(IUnknown* node, int16_t) {
    return guarded([&] { return StatisticsWalk().visit(node); });
}

}
