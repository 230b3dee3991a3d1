/*
 * Copies trees of argument sets, variables, templates and lists, either as they are or filled with
 * values from another set. TreeCopy walks the tree recursively, picks the way of copying by the
 * interfaces of a node, and remembers finished copies, so that shared nodes stay shared and cycles
 * end. FilledCopy overrides the steps for templates, value sets and variable values to insert
 * given values and resolve paths. Errors travel as ComError exceptions, which the two exported
 * functions turn into an HRESULT through guarded.
 */
#include "functions/templates/ArgumentCopies.h"
#include <map>
#include "functions/Values.h"
#include "objects/property/fields.h"
#include "util/RasterInputs.h"

inline namespace tessarin {

namespace {

// Use one object per tree: the map of copies and the depth belong to a single walk and are not
// reset after an exception.
class TreeCopy {
public:
    ComPtr<IUnknown> copy(IUnknown* node) {
        // COM guarantees the same IUnknown pointer for the same object, whichever interface was
        // passed in, so it can serve as the key. A null node stays null in the copy.
        const ComPtr<IUnknown> identity = query<IUnknown>(node);
        if (!identity) return {};
        // Also finds a copy whose content is still being filled, which is how a cycle ends.
        if (const auto entry = copies.find(identity.get()); entry != copies.end()) return entry->second;
        // Limits the recursion, and with it the use of the stack: 1000 nested nodes are copied,
        // the next level throws.
        if (depth == deepest) throw ComError(E_FAIL);
        ++depth;
        const ComPtr<IUnknown> result = copyNode(identity);
        --depth;
        return result;
    }

protected:
    static constexpr int32_t deepest = 1000;

    static void check(HRESULT result) {
        if (FAILED(result)) throw ComError(result);
    }

    // Only a VT_UNKNOWN value is followed; a variant of another type is taken over as it is.
    Variant copy(const Variant& value) { return value.vt == VT_UNKNOWN ? Variant(copy(value.punkVal)) : value; }

    // Creates an empty object of the same class, and registers it at once, since its content may refer back to it.
    template <class T> ComPtr<T> begin(const ComPtr<IUnknown>& node) {
        GUID clsid{};
        ComPtr<T> result;
        const auto persist = query<IPersist>(node);
        // An object that cannot name its class makes the whole copy fail, as it cannot be created
        // anew.
        check(persist ? persist->GetClassID(&clsid) : E_NOINTERFACE);
        check(HxCreateInstance(clsid, result));
        copies.emplace(node.get(), query<IUnknown>(result));
        return result;
    }

    // The order of the tests matters, since an object may have several of these interfaces.
    // Templates come before plain variables, and datasets, rasters and names are shared before a
    // list or a clone is considered.
    ComPtr<IUnknown> copyNode(const ComPtr<IUnknown>& node) {
        const auto variable = query<IRasterFunctionVariable>(node);
        if (const auto functionTemplate = query<IFunctionTemplate>(node))  // a template that is also a variable names a stored dataset
            return variable ? node : copyTemplate(node, functionTemplate.get());
        if (variable) return copyVariable(node, variable.get());
        if (query<IRasterFunctionArguments>(node) || query<IFunctionProperties>(node))
            return copyValues(node, query<IPropertySet>(node).get());
        if (query<IDataset>(node) || query<IRaster>(node) || query<IName>(node)) return node;
        if (const auto array = query<IArray>(node)) return copyElements(node, array.get());
        return copies.emplace(node.get(), cloneOf(node)).first->second;
    }

    virtual ComPtr<IUnknown> copyTemplate(const ComPtr<IUnknown>& node, IFunctionTemplate* original) {
        const auto result = begin<IFunctionTemplate>(node);
        const auto from = query<IRasterFunction>(node), to = query<IRasterFunction>(result);
        ComPtr<IRasterFunction> function;
        ComPtr<IUnknown> arguments;
        BString name, description;
        rstPixelType type = rstPixelUnknown;
        // Name, description and type are carried over where both objects are raster functions;
        // failures to read them are ignored, unlike those of the function and arguments below.
        if (from && to) {
            from->get_Name(&name);
            from->get_Description(&description);
            from->get_PixelType(&type);
            to->put_Name(name);
            to->put_Description(description);
            to->put_PixelType(type);
        }
        check(original->get_Function(&function));
        check(original->get_Arguments(&arguments));
        // plain functions are copied when they are bound
        if (query<IFunctionTemplate>(function)) function = query<IRasterFunction>(copy(function.get()));
        check(result->put_Function(function.get()));
        check(result->put_Arguments(copy(arguments.get()).get()));
        return query<IUnknown>(result);
    }

    // A separate virtual step, so that FilledCopy can replace the value while copyVariable still
    // handles name, aliases and flag.
    virtual Variant copyValue(IRasterFunctionVariable* original) {
        Variant value;
        check(original->get_Value(value.Out()));
        return copy(value);
    }

    ComPtr<IUnknown> copyVariable(const ComPtr<IUnknown>& node, IRasterFunctionVariable* original) {
        const auto result = begin<IRasterFunctionVariable>(node);
        BString name;
        ComPtr<IStringArray> from, to;
        VARIANT_BOOL isDataset = VARIANT_FALSE;
        int32_t count = 0;
        original->get_Name(&name);
        original->get_IsDataset(&isDataset);
        original->get_Aliases(&from);
        check(result->put_Name(name));
        check(result->put_IsDataset(isDataset));
        check(result->put_Value(copyValue(original)));
        result->get_Aliases(&to);
        if (from && to) from->get_Count(&count);
        for (int32_t i = 0; i < count; ++i)
            if (BString alias; SUCCEEDED(from->get_Element(i, &alias))) check(to->Add(alias));
        return query<IUnknown>(result);
    }

    virtual ComPtr<IUnknown> copyValues(const ComPtr<IUnknown>& node, IPropertySet* original) {
        const auto result = begin<IPropertySet>(node);
        Variant names, values;
        std::vector<String> keys;
        // Relative paths in the set depend on this folder, so the copy needs it too.
        if (const auto from = query<IBasePathSupport>(node), to = query<IBasePathSupport>(result); from && to) {
            BString folder;
            from->get_BasePath(&folder);
            to->put_BasePath(folder);
        }
        check(original->GetAllProperties(names.Out(), values.Out()));
        // A set without properties delivers no array of names; the copy is then complete as it is.
        if (names.IsEmpty()) return query<IUnknown>(result);
        check(takeArray(names, keys));
        size_t index = 0;
        // Names and values come as parallel arrays, so index must advance by one for each value. A
        // failed check throws through eachElement and ends the whole copy.
        check(eachElement(values, [&](const VARIANT& value) -> HRESULT {
            check(result->SetProperty(BString(keys[index++]), copy(Variant(value))));
            return S_OK;
        }));
        return query<IUnknown>(result);
    }

    ComPtr<IUnknown> copyElements(const ComPtr<IUnknown>& node, IArray* original) {
        const auto result = begin<IArray>(node);
        int32_t count = 0;
        check(original->get_Count(&count));
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IUnknown> element;
            check(original->get_Element(i, &element));
            // Null elements are added as well, so the positions in the list are kept.
            check(result->Add(copy(element.get()).get()));
        }
        return query<IUnknown>(result);
    }

    // The keys are bare pointers and hold no reference, so the original tree must stay alive
    // during the walk.
    std::map<IUnknown*, ComPtr<IUnknown>> copies;  // copies by their originals
    int32_t depth = 0;
};

class FilledCopy final : public TreeCopy {
public:
    explicit FilledCopy(IUnknown* source) : source(source), folder(BasePathOf(source)) {}
    // With no source and no replaced input, the copy says the same as the original, and
    // FillArgumentTree returns the original instead.
    bool isNeeded() const { return source || hasInputs; }

private:
    // The template itself becomes the function of a new dataset, with the source as its arguments.
    // Its content is not walked here, and the dataset is not bound.
    ComPtr<IUnknown> copyTemplate(const ComPtr<IUnknown>& node, IFunctionTemplate*) override {
        ComPtr<IFunctionRasterDataset> dataset;
        check(HxCreateInstance(CLSID_FunctionRasterDataset, dataset));
        check(dataset->put_Function(query<IRasterFunction>(node).get()));
        check(dataset->put_Arguments(source.get()));
        hasInputs = true;
        return copies.emplace(node.get(), query<IUnknown>(dataset)).first->second;
    }

    ComPtr<IUnknown> copyValues(const ComPtr<IUnknown>& node, IPropertySet* original) override {
        const BString outerFolder = folder;
        // A set without a folder inherits the one around it. Below an outer "C:/a", a nested set
        // with "D:/b" uses that for its own content, and the sets after it use "C:/a" again.
        if (const BString nodeFolder = BasePathOf(node.get()); !nodeFolder.IsEmpty()) folder = nodeFolder;
        const auto result = TreeCopy::copyValues(node, original);
        // The inherited folder is stored in the copy, which can then be used apart from the outer
        // set.
        if (const auto pathSupport = query<IBasePathSupport>(result)) pathSupport->put_BasePath(folder);
        folder = outerFolder;
        return result;
    }

    Variant copyValue(IRasterFunctionVariable* original) override {
        Variant value = ValueByName(original, [&](const wchar_t* name) { return GivenValue(source.get(), name); });
        VARIANT_BOOL isDataset = VARIANT_FALSE;
        original->get_IsDataset(&isDataset);
        const bool isGiven = !value.IsEmpty();
        // Without a given value the variable keeps its own, copied with everything below it. A
        // given value is taken over uncopied, unless it is a template, which has to become a
        // dataset.
        if (!isGiven) value = TreeCopy::copyValue(original);
        else if (query<IFunctionTemplate>(value.Object())) value = copy(value);
        // A relative path belongs to the set it came from: a given one is resolved against the
        // source's folder, a default against the folder of the set being copied. Text for which
        // there is no dataset name stays text.
        const auto input = isDataset && value.IsText() ? DatasetNameAt(value.Text(), isGiven ? BasePathOf(source.get()) : folder) : nullptr;
        hasInputs |= bool(input);
        return input ? Variant(input) : value;
    }

    const ComPtr<IUnknown> source;
    BString folder;  // of the set that is being copied, else of the one around it
    bool hasInputs = false;  // some values were replaced by datasets or their names
};

}

HRESULT CopyArgumentTree(IUnknown* root, IUnknown** copy) {
    RETURN_IF_FAILED(answer(nullptr, copy));
    if (!root) return E_INVALIDARG;
    return guarded([&] { return TreeCopy().copy(root).copyTo(copy); });
}

HRESULT FillArgumentTree(IUnknown* root, IUnknown* source, IUnknown** filled) {
    RETURN_IF_FAILED(answer(nullptr, filled));
    // Without a root the source is returned itself, not as a copy.
    if (!root) return ComPtr<IUnknown>(source).copyTo(filled);
    return guarded([&] {
        FilledCopy copy(source);
        // The copy has to be made in full before isNeeded can tell whether an input was replaced.
        const auto result = copy.copy(root);
        return (copy.isNeeded() ? result : ComPtr<IUnknown>(root)).copyTo(filled);
    });
}

}
