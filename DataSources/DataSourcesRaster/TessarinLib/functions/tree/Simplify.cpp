/*
 * Walks a function tree depth first and rewrites it in place. Simplification::simplify lets a node
 * through once and hands it to simplifyNode, which picks the treatment by the interface that the
 * node answers to. Children are replaced first and then walked, because a dataset that takes the
 * place of a reference has to be simplified as well. The visited nodes, the depth and the budget
 * for template removals are shared by the whole walk, so one Simplification serves one tree.
 */
#include "functions/tree/Simplify.h"
#include <array>
#include <set>
#include "functions/tree/TemplateRemoval.h"
#include "paths/ObjectGraph.h"

inline namespace tessarin {

namespace {

HRESULT openReference(IUnknown* node, ComPtr<IFunctionRasterDataset>& dataset) {  // a template that names a stored dataset
    const auto name = query<IName>(valueOf(query<IRasterFunctionVariable>(node).get()));
    ComPtr<IUnknown> object;
    if (!name) return E_FAIL;
    RETURN_IF_FAILED(name->Open(&object));
    dataset = query<IFunctionRasterDataset>(object);
    return dataset ? S_OK : E_FAIL;
}

// `object` changes only on success. Otherwise the caller still holds the template that it passed
// in and can go on with it.
bool replaceReference(ComPtr<IUnknown>& object) {
    ComPtr<IFunctionRasterDataset> dataset;
    if (!query<IFunctionTemplate>(object) || openReference(object.get(), dataset) != S_OK) return false;
    object = query<IUnknown>(dataset);
    return true;
}

// Hides the functions that an argument set applies to its rasters: they must not be simplified.
class ScopedArgumentRemoval {
public:
    explicit ScopedArgumentRemoval(IRasterFunctionArguments* set) : set(set) {
        if (!query<IAggregationFunctionArguments>(set)) return;
        isShielding = true;
        for (size_t i = 0; i < names.size(); ++i) {
            // The value has to be saved before its name is removed, as the set could not supply it
            // afterwards.
            set->GetValue(names[i], values[i].Out());
            set->Remove(names[i]);
        }
    }
    ScopedArgumentRemoval(const ScopedArgumentRemoval&) = delete;
    // Runs on every way out of simplifyArguments, also after its early return. For sets of other
    // kinds `isShielding` is false, and nothing is written.
    ~ScopedArgumentRemoval() {
        for (size_t i = 0; isShielding && i < names.size(); ++i) set->PutValue(names[i], values[i]);
    }

private:
    static constexpr std::array<BSTR, 3> names{L"AggregationFunction"_bstr, L"ItemFunction"_bstr, L"ProcessingFunction"_bstr};
    const ComPtr<IRasterFunctionArguments> set;
    std::array<Variant, 3> values;
    bool isShielding = false;
};

class Simplification {
public:
    bool simplify(IUnknown* node) {  // true: something changed
        // Different interface pointers can belong to one object, but its IUnknown is always the
        // same and so can serve as the key. The depth is tested before the insertion: a node met
        // too deep is not marked, and can still be simplified if a shorter path leads to it.
        const ComPtr<IUnknown> identity = query<IUnknown>(node);
        if (!identity || depth == deepest || !visitedObjects.insert(identity).second) return false;  // each node once
        ++depth;
        const bool isChanged = simplifyNode(identity.get());
        --depth;
        return isChanged;
    }

private:
    static constexpr int32_t deepest = 1000;
    struct Order {
        bool operator()(const ComPtr<IUnknown>& a, const ComPtr<IUnknown>& b) const { return std::less<>()(a.get(), b.get()); }
    };

    bool simplifyNode(IUnknown* node) {
        if (const auto dataset = query<IFunctionRasterDataset>(node)) return simplifyContent(*dataset, true);
        if (const auto name = query<IFunctionRasterDatasetName>(node)) return simplifyContent(*name, true);
        // Has to come before the test for variables, since a template that names a stored dataset
        // answers to both interfaces.
        if (const auto functionTemplate = query<IFunctionTemplate>(node)) return simplifyContent(*functionTemplate, false);
        if (const auto variable = query<IRasterFunctionVariable>(node)) {
            ComPtr<IUnknown> value = valueOf(variable.get());
            if (!value) return false;
            // The order matters: replaceReference may exchange `value`, and simplify then has to
            // walk the opened dataset rather than the reference.
            const bool isReplaced = replaceReference(value), isChanged = simplify(value.get());
            variable->put_Value(Variant(value));
            return isReplaced || isChanged;
        }
        if (const auto arguments = query<IRasterFunctionArguments>(node)) return simplifyArguments(arguments.get());
        if (const auto values = query<IVariantArray>(node)) return simplifyValues(*values);
        const auto array = query<IArray>(node);
        return array && simplifyElements(*array);
    }

    // Only what could be read is written back.
    template <class T> bool simplifyContent(T& node, bool flattens) {
        ComPtr<IRasterFunction> function;
        ComPtr<IUnknown> arguments;
        const bool hasFunction = SUCCEEDED(node.get_Function(&function)), hasArguments = SUCCEEDED(node.get_Arguments(&arguments));
        // Each round peels off one template. With template A around template B around function f,
        // the first round leaves B with the arguments of A filled from the dataset's, the second
        // leaves f with those of B filled from the first result. The loop ends at a function that
        // is no template, at a failure, or when the budget is used up.
        while (flattens && hasArguments && templates.removeTemplate(function, arguments)) {}
        // the values of a template that has to stay are defaults, which the dataset's arguments may replace
        const bool keepsTemplate = flattens && query<IFunctionTemplate>(function);
        const bool isFunctionChanged = hasFunction && !keepsTemplate && simplify(function.get());
        if (hasArguments) replaceReference(arguments);
        const bool areArgumentsChanged = hasArguments && simplify(arguments.get());
        // Function and arguments go back as a pair: after a removal, the new arguments fit only
        // the new function.
        if (hasFunction) node.put_Function(function.get());
        if (hasArguments) node.put_Arguments(arguments.get());
        return isFunctionChanged || areArgumentsChanged;
    }

    bool simplifyArguments(IRasterFunctionArguments* arguments) {
        // Must exist before get_Values, so that the hidden functions are not in the list that is
        // simplified. They return when the method ends, after the loop below has written its
        // values.
        const ScopedArgumentRemoval removal(arguments);
        ComPtr<IVariantArray> values;
        ComPtr<IStringArray> names;
        int32_t count = 0;
        if (FAILED(arguments->get_Values(&values)) || !values || !simplifyValues(*values)) return false;
        arguments->get_Names(&names);
        if (names) names->get_Count(&count);
        // Names and values correspond by index. The simplified list is written back by name; an
        // entry that cannot be read keeps its old value in the set.
        for (int32_t i = 0; i < count; ++i) {
            BString name;
            Variant value;
            if (SUCCEEDED(names->get_Element(i, &name)) && SUCCEEDED(values->get_Element(i, value.Out()))) arguments->PutValue(name, value);
        }
        return true;
    }

    // Takes values of any type: a variable at index 2 that holds the number 5 is replaced by 5
    // itself, and the list counts as changed.
    bool simplifyValues(IVariantArray& values) {
        return eachChild(values, [&](int32_t i, const Variant& value) { values.put_Element(i, value); }, [&](int32_t i) {
            Variant value;
            values.get_Element(i, value.Out());
            return value.Object();
        }, false);
    }

    bool simplifyElements(IArray& array) {
        const auto replacer = query<IArrayReplace>(&array);
        // `punkVal` may be read here because eachChild, called with takesOnlyObjects, puts nothing
        // but objects. Without a replacer the elements stay in place, but are still simplified
        // themselves.
        return eachChild(array, [&](int32_t i, const Variant& value) { if (replacer) replacer->Replace(i, value.punkVal); },
            [&](int32_t i) {
            ComPtr<IUnknown> element;
            array.get_Element(i, &element);
            return element;
        }, true);
    }

    template <class Array, class Put, class Get> bool eachChild(Array& array, Put&& put, Get&& get, bool takesOnlyObjects) {
        int32_t count = 0;
        bool isChanged = false;
        if (FAILED(array.get_Count(&count))) return false;
        for (int32_t i = 0; i < count; ++i) {
            ComPtr<IUnknown> child = get(i);
            if (!child) continue;
            // Templates come first here, too, since a reference to a stored dataset is also a
            // variable.
            if (query<IFunctionTemplate>(child)) {
                isChanged |= replaceReference(child);
                put(i, Variant(child));
            }
            else if (const auto variable = query<IRasterFunctionVariable>(child)) {
                Variant value;
                variable->get_Value(value.Out());
                child = value.Object();
                // The variable gets the opened dataset as well, so that other holders of the same
                // variable see it. A variable without a value stays in the list, since there is
                // nothing to put in its place.
                if (replaceReference(child)) variable->put_Value(value = Variant(child));
                if (!value.IsEmpty() && (child || !takesOnlyObjects)) put(i, value);
                isChanged |= takesOnlyObjects || !value.IsEmpty();
            }
            isChanged |= simplify(child.get());
        }
        return isChanged;
    }

    // Holds references, not bare addresses: a visited object that is replaced stays alive, so that
    // no new object can get its address and be taken for visited.
    std::set<ComPtr<IUnknown>, Order> visitedObjects;
    TemplateRemoval templates;
    int32_t depth = 0;
};

}

HRESULT Simplify(IUnknown* root) {
    if (!root) return E_INVALIDARG;
    return guarded([&] { return Simplification().simplify(root) ? S_OK : S_FALSE; });
}

}
