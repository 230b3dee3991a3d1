/*
 * Walks a function tree and collects datasets, names or functions from it. MemberWalk supplies the
 * recursion: visit enters a node through the WalkPath of the walk and calls visitNode of the
 * subclass, which adds the node to the caller's set or list, visits what lies below it, or both.
 * The order of the interface tests in visitNode decides the outcome, since one object can answer
 * to several of them. Each Query function runs one walk, and the Find functions filter what
 * QueryMemberFunctions lists.
 */
#include "functions/tree/Members.h"
#include "functions/tree/Maintenance.h"
#include "functions/tree/TemplateRemoval.h"
#include "functions/tree/WalkPath.h"
#include "paths/ObjectGraph.h"

inline namespace tessarin {

namespace {

// A dataset with such a function is a member itself, so the dataset and name walks do not look at
// what it reads.
bool makesMembers(const ComPtr<IRasterFunction>& function) { return query<IMemberFunction>(function) || query<IMemberFunction2>(function); }

class MemberWalk {
public:
    HRESULT visit(IUnknown* node) {
        // Null is an empty branch. Callers can therefore pass on what a getter gave them without
        // testing it.
        return node ? path.enter(node, [&](IUnknown* child) { return visitNode(child); }) : S_OK;
    }

protected:
    virtual HRESULT visitNode(IUnknown* node) = 0;
    // Protected instead of virtual: a walk is used as an object of its final class and cannot be
    // deleted through this base from outside.
    ~MemberWalk() = default;

    HRESULT visitOpened(IName* name) {
        ComPtr<IUnknown> dataset;
        // The result is not checked, as a name that cannot be opened leaves nothing to visit and
        // must not end the walk.
        OpenDataset(name, &dataset);
        return visit(dataset.get());
    }
    template <class Pixels> HRESULT visitDatasetOf(Pixels* pixels) {  // of a raster or a band
        ComPtr<IRasterDataset> dataset;
        pixels->get_RasterDataset(&dataset);
        return visit(dataset.get());
    }
    // Argument sets, property sets and arrays; false for anything else. A failure at one element does not affect the others.
    bool visitElements(IUnknown* node) {
        const ComPtr<IArray> elements = ObjectsIn(node);
        if (elements) eachElement(elements.get(), [&](int32_t, IUnknown* element) { visit(element); });
        // What counts is that there is a list. An empty container gives true as well, so the
        // caller does not go on to treat it as something else.
        return bool(elements);
    }

    // Function and arguments of a dataset or its name. Templates are replaced by their content.
    struct Content {
        ComPtr<IRasterFunction> function;
        ComPtr<IUnknown> arguments;
    };
    template <class T> Content contentOf(T* source) {
        Content content;
        source->get_Function(&content.function);
        source->get_Arguments(&content.arguments);
        // The content of a template can be a template again, so this repeats until removeTemplate
        // has nothing more to do. A function that makes members ends the loop, because its dataset
        // is taken as it stands.
        while (!makesMembers(content.function) && templates.removeTemplate(content.function, content.arguments)) {}
        return content;
    }

    WalkPath path;

private:
    TemplateRemoval templates;
};

class DatasetMembers final : public MemberWalk {
public:
    DatasetMembers(bool expandLeaves, bool principalOnly, ISet& members) : expandLeaves(expandLeaves), principalOnly(principalOnly),
        members(members) {}

private:
    HRESULT visitNode(IUnknown* node) override {
        if (const auto value = path.inputOf(node)) return visit(value.get());
        if (const auto name = query<IName>(node)) return visitOpened(name.get());
        if (const auto raster = query<IRaster2>(node)) return visitDatasetOf(raster.get());
        if (const auto band = query<IRasterBand>(node)) return visitDatasetOf(band.get());
        // Has to come before the test for IRasterDataset at the end, which would add a function
        // dataset as stored data instead of looking into it.
        if (const auto functionDataset = query<IFunctionRasterDataset>(node)) return visitFunctionDataset(node, functionDataset.get());
        // With principalOnly, the arguments of a sensor model lead to their principal member
        // alone. If there is none, the walk falls back to all elements below.
        const auto sensor = principalOnly && query<IRasterFunctionArguments>(node) ? query<ISensorModelArguments>(node) : nullptr;
        ComPtr<IUnknown> principal;
        if (sensor) sensor->get_PrincipalMember(&principal);  // null if it is a path
        if (principal) return visit(principal.get());
        // A container is finished once its elements were visited, and an object that is no dataset
        // is ignored. A dataset that gets this far has no function to look into and is added.
        return visitElements(node) || !query<IRasterDataset>(node) ? S_OK : members.Add(node);
    }

    HRESULT visitFunctionDataset(IUnknown* node, IFunctionRasterDataset* dataset) {
        const auto [function, arguments] = contentOf(dataset);
        if (makesMembers(function)) return members.Add(node);
        // Without expandLeaves a leaf is passed through like other functions, so a leaf over a.tif
        // gives the dataset of a.tif.
        if (!expandLeaves || !query<ILeafFunction>(function)) return visit(arguments.get());
        if (!query<ILeafFunctionOptions>(function)) return members.Add(node);

        ComPtr<ILeafFunctionOptions> options;  // the member describes the current state of the stored dataset
        ComPtr<IFunctionRasterDataset> member;
        ComPtr<IPropertySet> properties;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_LeafFunction, options));
        RETURN_IF_FAILED(options->put_UseStoredRasterInfo(VARIANT_FALSE));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_FunctionRasterDataset, member));
        // The new leaf gets the same arguments, and the dataset in the tree stays as it is. The
        // member is therefore another object than the node that was visited.
        RETURN_IF_FAILED(member->Init(query<IRasterFunction>(options).get(), arguments.get()));
        dataset->get_Properties(&properties);
        // The result is not checked, so the member is added even if it could not take over the
        // properties.
        member->put_Properties(properties.get());
        return members.Add(query<IUnknown>(member).get());
    }

    const bool expandLeaves, principalOnly;
    ISet& members;
};

class NameMembers final : public MemberWalk {
public:
    NameMembers(bool leavesAsMembers, ISet& members) : leavesAsMembers(leavesAsMembers), members(members) {}

private:
    HRESULT visitNode(IUnknown* node) override {
        // A dataset is exchanged for its name, and the walk goes on from there. A function dataset
        // thus arrives at the test for IFunctionRasterDatasetName below.
        if (const auto dataset = query<IDataset>(node)) {
            ComPtr<IName> name;
            dataset->get_FullName(&name);
            return visit(name.get());
        }
        if (const auto value = path.inputOf(node)) return visit(value.get());
        if (const auto datasetName = query<IFunctionRasterDatasetName>(node)) {
            const auto [function, arguments] = contentOf(datasetName.get());
            // For a leaf over a.tif, leavesAsMembers gives the name of the leaf; otherwise the
            // walk goes on to the arguments and gives the name of a.tif.
            const bool isMember = !function || makesMembers(function) || (leavesAsMembers && query<ILeafFunction>(function));
            return isMember ? members.Add(node) : visit(arguments.get());  // without a function, the name only points to a file
        }
        if (visitElements(node)) return S_OK;
        if (query<IRaster2>(node)) {
            // A source that is no IRasterSourceItem leaves `name` null, which visit ignores.
            if (const auto sources = membersOf(node)) eachElement(sources.get(), [&](int32_t, IUnknown* source) {
                ComPtr<IName> name;
                if (const auto item = query<IRasterSourceItem>(source)) item->get_DatasetName(&name);
                visit(name.get());
            });
            return S_OK;
        }
        // Plain names come last, because a function dataset name is a name too and would be added
        // here without a look at its function.
        return query<IName>(node) ? members.Add(node) : S_OK;
    }

    const bool leavesAsMembers;
    ISet& members;
};

class FunctionMembers final : public MemberWalk {
public:
    FunctionMembers(bool followFiles, bool withTemplates, IArray* functions, IArray* arguments)
        : followFiles(followFiles), withTemplates(withTemplates), functions(functions), arguments(arguments) {}

private:
    HRESULT visitNode(IUnknown* node) override {
        // There is no return in this block. A node can be template and variable at once, so it is
        // listed and the walk still goes on to its input.
        if (const auto functionTemplate = withTemplates ? query<IFunctionTemplate>(node) : nullptr) {
            ComPtr<IUnknown> templateArguments;
            functionTemplate->get_Arguments(&templateArguments);
            add(node, templateArguments.get());
        }
        if (const auto value = path.inputOf(node)) return visit(value.get());
        // A name that carries a function can be read without opening it. Other names fall through
        // to the next test, where followFiles decides.
        if (const auto name = query<IFunctionRasterDatasetName>(node); hasFunction(name)) return visitContent(name.get(), withTemplates);
        if (const auto name = query<IName>(node)) return followFiles
            && isFunctionFile(query<IDatasetName>(node).get()) ? visitOpened(name.get()) : S_OK;
        // For an opened dataset the template itself is not listed, even with withTemplates, only
        // the function inside it.
        if (const auto dataset = query<IFunctionRasterDataset>(node)) return visitContent(dataset.get(), false);
        if (visitElements(node)) return S_OK;
        const auto raster = query<IRaster2>(node);
        return raster ? visitDatasetOf(raster.get()) : S_OK;
    }

    template <class T> HRESULT visitContent(T* dataset, bool listsTemplate) {
        ComPtr<IRasterFunction> function;
        ComPtr<IUnknown> functionArguments;
        dataset->get_Function(&function);
        dataset->get_Arguments(&functionArguments);
        // Function and arguments of the template take the place of those of the dataset, and the
        // walk goes on in the template's arguments. With listsTemplate, a template around a
        // stretch function gives two entries, the template first.
        if (const auto functionTemplate = query<IFunctionTemplate>(function)) {
            if (listsTemplate) add(function.get(), functionArguments.get());
            functionTemplate->get_Function(&function);
            functionTemplate->get_Arguments(&functionArguments);
        }
        add(function.get(), functionArguments.get());
        return visit(functionArguments.get());
    }

    static bool hasFunction(const ComPtr<IFunctionRasterDatasetName>& name) {  // without one, the name only points to a file
        ComPtr<IRasterFunction> function;
        if (name) name->get_Function(&function);
        return bool(function);
    }

    static bool isFunctionFile(IDatasetName* name) {
        BString text;
        if (name) name->get_Name(&text);
        const String file(text);
        // In "inner.wvf" the last dot is at 5, and Mid(5) is ".wvf". Without a name or a dot the
        // position is -1 and the answer is false.
        const int32_t dot = file.ReverseFind(L'.');
        return dot >= 0 && (file.Mid(dot).CompareNoCase(L".wvf") == 0 || file.Mid(dot).CompareNoCase(L".wvm") == 0);
    }

    // Both lists get their entry in the same call, which keeps function and arguments at the same
    // index.
    void add(IUnknown* function, IUnknown* functionArguments) {
        if (functions) functions->Add(function);
        if (arguments) arguments->Add(functionArguments);
    }

    const bool followFiles, withTemplates;
    IArray *const functions, *const arguments;
};

// All functions, or all their arguments, that pass the test.
template <class Test> HRESULT findMembers(IUnknown* root, bool ofArguments, IArray** out, Test&& passes) {
    return guarded([&]() -> HRESULT {
        ComPtr<IArray> members, matches;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, members));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, matches));
        // Only one list is filled, so `passes` sees either functions or arguments. Function files
        // are followed, and templates are left out in favour of their content.
        RETURN_IF_FAILED(QueryMemberFunctions(root, -1, 0, ofArguments ? nullptr : members.get(), ofArguments ? members.get() : nullptr));
        eachElement(members.get(), [&](int32_t, IUnknown* member) {
            if (passes(member)) matches->Add(member);
        });
        // If nothing passes, the caller gets an empty array and not null.
        return matches.copyTo(out);
    });
}

HRESULT findByClass(IUnknown* root, IUID* classId, bool ofArguments, IArray** out) {
    if (!out) return E_POINTER;
    GUID clsid{};
    if (!classId) return E_INVALIDARG;
    RETURN_IF_FAILED(classId->GetGuid(&clsid, 0));
    return findMembers(root, ofArguments, out, [&](IUnknown* member) {
        GUID memberClass{};
        const auto persist = query<IPersist>(member);
        // An object that cannot tell its class does not match and does not stop the search.
        return persist && SUCCEEDED(persist->GetClassID(&memberClass)) && memberClass == clsid;
    });
}

}

HRESULT QueryMemberDatasets(IUnknown* root, int16_t expandLeaves, int16_t principalOnly, ISet* members) {
    if (!members) return E_INVALIDARG;
    // A flag counts as set if it is not zero, so -1 and 1 mean the same. The walk adds to the set
    // and does not empty it first.
    return guarded([&] { return DatasetMembers(expandLeaves != 0, principalOnly != 0, *members).visit(root); });
}

HRESULT QueryMemberDatasetNames(IUnknown* root, int16_t leavesAsMembers, ISet* members) {
    if (!members) return E_INVALIDARG;
    return guarded([&] { return NameMembers(leavesAsMembers != 0, *members).visit(root); });
}

HRESULT QueryMemberFunctions(IUnknown* root, int16_t followFiles, int16_t withTemplates, IArray* functions, IArray* arguments) {
    return guarded([&] { return FunctionMembers(followFiles != 0, withTemplates != 0, functions, arguments).visit(root); });
}

HRESULT FindMemberFunctionsByCLSID(IUnknown* root, IUID* functionClass,
                                   IArray** functions) { return findByClass(root, functionClass, false, functions); }
HRESULT FindMemberFunctionsArgumentsByCLSID(IUnknown* root, IUID* argumentsClass, IArray** arguments) {
    return findByClass(root, argumentsClass, true, arguments);
}

HRESULT FindMemberFunctionsByName(IUnknown* root, const wchar_t* name, IArray** functions) {
    if (!functions) return E_POINTER;
    // Finding all skips the name test, so functions without a name are listed too, while the
    // filter below drops them.
    if (!name || CompareText(name, L"*") == 0) {
        ComPtr<IArray> members;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, members));
        RETURN_IF_FAILED(QueryMemberFunctions(root, -1, 0, members.get(), nullptr));
        return members.copyTo(functions);
    }
    return findMembers(root, false, functions, [&](IUnknown* member) {
        BString functionName;
        const auto function = query<IRasterFunction>(member);
        // The whole name must match: "mask ONE" finds "Mask one", but "mask" alone does not.
        return function && SUCCEEDED(function->get_Name(&functionName)) && !functionName.IsNull() && CompareNoCase(functionName, name) == 0;
    });
}

}
