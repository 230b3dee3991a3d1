/*
 * Walks depth first through a function tree and calls the visitor after the children of a node,
 * for datasets and templates also before them. Control alternates between visit, which stops at
 * cycles and at lists already seen, and visitNode, in which each traversal picks the case by the
 * interfaces of the node. DatasetWalk opens names and goes on in the datasets, while NameWalk gets
 * the same content from the names. Both carry the arguments of the enclosing dataset or template
 * along, because templates further inside get their values from there.
 */
#include "functions/tree/FunctionTree.h"
#include <map>
#include <set>
#include "functions/Values.h"
#include "functions/templates/ArgumentCopies.h"
#include "functions/templates/RasterValues.h"
#include "functions/tree/Maintenance.h"
#include "functions/tree/WalkPath.h"
#include "util/RasterInputs.h"

inline namespace tessarin {

namespace {

// Common to both traversals. Children that are not available are visited as null.
class Walk {
public:
    explicit Walk(ForeachOperator& visitor) : visitor(visitor) {}
    HRESULT visit(IUnknown* node) {
        // Arguments are left out even if they are property sets: only plain lists are visited once
        // and then answered from memory.
        const bool isList = query<IArray>(node) || (query<IPropertySet>(node) && !query<IRasterFunctionArguments>(node));
        // COM guarantees equal pointers for one object only for IUnknown, so this pointer serves
        // as the key. It is null for other nodes, and null is never entered in the map.
        const ComPtr<IUnknown> identity = isList ? query<IUnknown>(node) : nullptr;
        // The visitor is not called again for a known list, but its earlier code is returned
        // again, so an E_ABORT from inside it counts wherever the list appears.
        if (const auto entry = lists.find(identity.get()); entry != lists.end()) return entry->second.second;
        const HRESULT result = path.enter(node, [&](IUnknown* child) { return visitNode(child); });
        // The entry keeps a reference to the list. Many are temporary, such as the children of
        // arguments, and a later list at the same address would otherwise be taken for this one. A
        // list that contains itself has no entry yet; the path handles that.
        if (identity) lists.emplace(identity.get(), std::pair(identity, result));
        return result;
    }

protected:
    virtual HRESULT visitNode(IUnknown* node) = 0;
    ~Walk() = default;

    HRESULT visitTemplate(IUnknown* node, IFunctionTemplate* functionTemplate) {
        RETURN_IF_FAILED(visitor.BeforeOperate(node));
        ComPtr<IRasterFunction> function;
        ComPtr<IUnknown> arguments;
        functionTemplate->get_Function(&function);
        functionTemplate->get_Arguments(&arguments);
        // A function that is not a template is no node of its own; the visitor never gets it from
        // here.
        if (const auto inner = query<IFunctionTemplate>(function)) RETURN_IF_FAILED(visitInner(inner.get(), arguments.get()));
        RETURN_IF_FAILED(visit(arguments.get()));
        return visitor.Operate(node);
    }
    HRESULT visitInner(IFunctionTemplate* inner, IUnknown* arguments) {
        const ComPtr<IUnknown> identity = query<IUnknown>(inner), outerValues = callersValues;
        ComPtr<IUnknown> filledArguments;
        // The inner template's arguments may themselves contain variables of the outer one, so
        // they are filled with the caller's values before they serve as values for the level
        // below.
        FillArgumentTree(arguments, outerValues.get(), &filledArguments);
        callersValues = filledArguments;
        // visits it once: others may hold it as an argument, too
        const bool isNew = functionTemplates.emplace(identity.get(), identity).second;
        const HRESULT result = isNew ? visit(identity.get()) : S_OK;
        // Restored before the result is examined, so that a failure does not leave the inner
        // values behind for siblings that are still visited after E_ABORT.
        callersValues = outerValues;
        // Runs even if the template was visited before, since the same template can get other
        // paths from other arguments.
        return FAILED(result) ? result : visitPaths(inner, filledArguments.get());
    }
    HRESULT visitVariable(IUnknown* node, IRasterFunctionVariable* variable) {
        // Without an input only the variable itself is reported, as with "input" in the tests.
        if (const auto value = path.inputOf(variable)) RETURN_IF_FAILED(visit(value.get()));
        return visitor.Operate(node);
    }
    template <class FunctionDataset> HRESULT visitContent(FunctionDataset* dataset) {  // or the name of one
        ComPtr<IRasterFunction> function;
        ComPtr<IUnknown> arguments;
        dataset->get_Function(&function);
        dataset->get_Arguments(&arguments);
        const auto functionTemplate = query<IFunctionTemplate>(function);
        // The template is visited with the dataset's arguments as its values. They are put back
        // below, as datasets can be nested.
        const ComPtr<IUnknown> outerValues = std::exchange(callersValues, arguments);
        HRESULT result = functionTemplate ? visit(functionTemplate.get()) : S_OK;
        if (SUCCEEDED(result)) result = visit(arguments.get());
        callersValues = outerValues;
        return FAILED(result) || !functionTemplate ? result : visitPaths(functionTemplate.get(), arguments.get());
    }
    // Only the template knows which of the other strings are paths of datasets; that of "Raster" always is one.
    HRESULT visitPaths(IFunctionTemplate* functionTemplate, IUnknown* arguments) {
        ComPtr<IArray> variables;
        Variant raster;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_ObjectArray, variables));
        QueryVariables(functionTemplate, variables.get());
        QueryVariables(arguments, variables.get());
        if (const auto values = query<IRasterFunctionArguments>(arguments)) values->GetValue(L"Raster"_bstr, raster.Out());
        // Holds the paths that need no visit here, at first that of "Raster". If two dataset
        // variables both have the value "a.tif", the first inserts it and is followed; for the
        // second, insert reports a duplicate and the variable is skipped.
        std::set<String> paths{raster.Text()};
        return eachElement(variables.get(), [&](IUnknown* element) {
            const auto variable = query<IRasterFunctionVariable>(element);
            const Variant value = ValueByName(variable.get(), [&](const wchar_t* name) { return GivenValue(arguments, name); });
            VARIANT_BOOL isDataset = VARIANT_FALSE;
            variable->get_IsDataset(&isDataset);
            if (!isDataset || !value.IsText() || !paths.insert(value.Text()).second) return S_OK;
            // Visits a name and not a dataset, which leaves it to the traversal whether to open
            // it. Relative paths start at the base path of the arguments.
            return visit(DatasetNameAt(value.Text(), BasePathOf(arguments)).get());
        });
    }
    HRESULT visitArguments(IUnknown* node, IRasterFunctionArguments* arguments) {
        ComPtr<IArray> children;
        // Asks the visitor, which can override the choice of children. The list is a node as well,
        // so the visitor gets an array before the arguments, even an empty one; if there is no
        // list, it gets null.
        visitor.GetObjects(arguments, &children);
        RETURN_IF_FAILED(visit(children.get()));
        return visitor.Operate(node);
    }
    HRESULT visitProperties(IPropertySet* properties) {
        ComPtr<IArray> values;
        // Uses the common function, not the visitor's: an override applies to arguments only.
        GetObjects(properties, &values);
        return visit(values.get());
    }
    template <class Visit> static HRESULT eachElement(IArray* array, Visit&& visitElement) {
        int32_t count = 0;
        array->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IUnknown> element;
            // An element that cannot be read stays null and is passed on, so callbacks must accept
            // null.
            array->get_Element(i, &element);
            RETURN_IF_FAILED(visitElement(element.get()));
        }
        return S_OK;
    }

    ForeachOperator& visitor;
    WalkPath path;

private:
    ComPtr<IUnknown> callersValues;  // for the variables of the templates here
    std::map<IUnknown*, ComPtr<IUnknown>> functionTemplates;  // templates that are the function of others
    std::map<IUnknown*, std::pair<ComPtr<IUnknown>, HRESULT>> lists;  // results: lists may contain one another twice, at every level
};

class DatasetWalk final : public Walk {
    using Walk::Walk;

    HRESULT visitNode(IUnknown* node) override {
        if (const auto functionTemplate = query<IFunctionTemplate>(node)) return visitTemplate(node, functionTemplate.get());
        if (const auto variable = query<IRasterFunctionVariable>(node)) return visitVariable(node, variable.get());
        if (const auto name = query<IName>(node)) {
            ComPtr<IUnknown> dataset;
            if (FAILED(OpenDataset(name.get(), &dataset))) dataset.reset();
            // Does not use visit, because visitNode calls BeforeOperate only for function
            // datasets, and here every opened dataset should get it. A name that cannot be opened
            // gets both calls with null, then the walk goes on with the name.
            RETURN_IF_FAILED(path.enter(dataset.get(), [&](IUnknown* opened) { return visitDataset(opened); }));
            return visitor.Operate(node);
        }
        if (const auto raster = query<IRaster2>(node)) {
            ComPtr<IRasterDataset> dataset;
            raster->get_RasterDataset(&dataset);
            // Through visit, a dataset that is not a function dataset gets Operate only, without
            // BeforeOperate.
            RETURN_IF_FAILED(visit(dataset.get()));
            return visitor.Operate(node);
        }
        if (query<IFunctionRasterDataset>(node)) return visitDataset(node);
        // Has to come before the test for property sets, or arguments that are also property sets
        // would be listed without asking the visitor.
        if (const auto arguments = query<IRasterFunctionArguments>(node)) return visitArguments(node, arguments.get());
        if (const auto properties = query<IPropertySet>(node)) RETURN_IF_FAILED(visitProperties(properties.get()));
        if (const auto array = query<IArray>(node)) RETURN_IF_FAILED(visitElements(array.get()));
        return visitor.Operate(node);
    }

    HRESULT visitDataset(IUnknown* dataset) {
        RETURN_IF_FAILED(visitor.BeforeOperate(dataset));
        if (const auto functionDataset = query<IFunctionRasterDataset>(dataset)) RETURN_IF_FAILED(visitContent(functionDataset.get()));
        return visitor.Operate(dataset);
    }

    // With elements 1, 2, 3 and E_ABORT at 2, element 3 is still visited and E_ABORT is returned
    // at the end. The array itself then gets no Operate, and an array around it goes on in the
    // same way. Other failures end the loop at once.
    HRESULT visitElements(IArray* array) {  // E_ABORT in one element does not end the search in the others
        bool isAborted = false;
        RETURN_IF_FAILED(eachElement(array, [&](IUnknown* element) {
            const HRESULT result = visit(element);
            isAborted |= result == E_ABORT;
            return result == E_ABORT ? S_OK : result;
        }));
        return isAborted ? E_ABORT : S_OK;
    }
};

class NameWalk final : public Walk {
    using Walk::Walk;

    HRESULT visitNode(IUnknown* node) override {
        if (const auto dataset = query<IDataset>(node)) {
            ComPtr<IName> name;
            dataset->get_FullName(&name);
            // The visitor gets the name before the children but the dataset itself after them, so
            // the two calls cannot be paired by comparing pointers.
            RETURN_IF_FAILED(visitor.BeforeOperate(query<IUnknown>(name).get()));
            if (const auto datasetName = query<IFunctionRasterDatasetName>(name)) RETURN_IF_FAILED(visitContent(datasetName.get()));
            return visitor.Operate(node);
        }
        if (const auto functionTemplate = query<IFunctionTemplate>(node)) return visitTemplate(node, functionTemplate.get());
        if (const auto variable = query<IRasterFunctionVariable>(node)) return visitVariable(node, variable.get());
        // Names of other datasets match none of the cases and get Operate alone.
        if (const auto name = query<IFunctionRasterDatasetName>(node)) {
            RETURN_IF_FAILED(visitor.BeforeOperate(node));
            RETURN_IF_FAILED(visitContent(name.get()));
            return visitor.Operate(node);
        }
        if (const auto arguments = query<IRasterFunctionArguments>(node)) return visitArguments(node, arguments.get());
        if (const auto properties = query<IPropertySet>(node)) RETURN_IF_FAILED(visitProperties(properties.get()));
        else if (const auto array = query<IArray>(node)) RETURN_IF_FAILED(visitElements(array.get()));
        else if (query<IRaster2>(node)) RETURN_IF_FAILED(visitSources(query<IRasterSources>(node).get()));
        return visitor.Operate(node);
    }

    HRESULT visitElements(IArray* array) {
        return eachElement(array, [&](IUnknown* element) { return visit(element); });
    }

    HRESULT visitSources(IRasterSources* raster) {
        ComPtr<IArray> sources;
        // A raster that cannot list its sources counts as one without any, so only the raster
        // itself is reported.
        if (!raster || FAILED(raster->get_Sources(&sources)) || !sources) return S_OK;
        return eachElement(sources.get(), [&](IUnknown* source) -> HRESULT {
            const auto item = query<IRasterSourceItem>(source);
            // Sources of other kinds are skipped without telling the visitor.
            if (!item) return S_OK;
            ComPtr<IName> name;
            item->get_DatasetName(&name);
            return visit(name.get());
        });
    }
};

template <class Kind> HRESULT walk(IUnknown* root, ForeachOperator* visitor) {
    if (!visitor) return E_INVALIDARG;
    // Each call makes a new walk, so nothing remembered in one traversal affects the next. A null
    // root is no error: the visitor gets it as a node.
    return guarded([&] { return Kind(*visitor).visit(root); });
}

}

HRESULT ForeachOperator::BeforeOperate(IUnknown*) { return S_OK; }
// The leading colons are essential: without them the name would mean this method and it would call
// itself.
HRESULT ForeachOperator::GetObjects(IRasterFunctionArguments* arguments, IArray** children) { return ::GetObjects(arguments, children); }

HRESULT ForeachDataset(IUnknown* root, ForeachOperator* visitor) { return walk<DatasetWalk>(root, visitor); }
HRESULT ForeachDatasetName(IUnknown* root, ForeachOperator* visitor) { return walk<NameWalk>(root, visitor); }

}
