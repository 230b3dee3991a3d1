// Members of metadata trees, each declared once: its type, the name of its getter and its key. They are read while their node is
// constructed, in the order of their declarations:
//
//     class TESSARIN_API CapellaWindow : public MetadataNode<Typed> {
//         METADATA_NODE(CapellaWindow, IJSONObjectEx)
//         METADATA(double, BroadeningFactor, L"broadening_factor")
//         METADATA(std::string, Name, L"name")
//     };
//
// METADATA_MEMBER takes any expression instead of the key. A member may use those declared above it, such as `BroadeningFactor_`.
#pragma once
#include <cmath>
#include <memory>
#include "sar/foundation/SARSysCnst.h"
#include "sar/metadata/MetadataNode.h"
#include "sar/metadata/MetadataReaders.h"

inline namespace tessarin {

namespace MetadataUtil {

// Child nodes, destroyed with their parent: `const Node*`, a list of such pointers, or a map of either.
template <class Nodes> class Owned {
public:
    Owned() = default;
    Owned(Nodes nodes) : nodes(std::move(nodes)) {}
    Owned(Owned&& other) noexcept : nodes(std::exchange(other.nodes, {})) {}
    Owned& operator=(Owned other) noexcept { std::swap(nodes, other.nodes); return *this; }
    ~Owned() { release(nodes); }

    const Nodes& get() const { return nodes; }
    Nodes& edit() { return nodes; }

private:
    template <class Node> static void release(const Node* node) { delete node; }
    template <class Node> static void release(const std::vector<Node>& list) { for (const auto& node : list) release(node); }
    template <class Key, class Node> static void release(const std::map<Key, Node>& map) {
        for (const auto& [key, node] : map) release(node);
    }

    Nodes nodes{};
};

template <class Type> struct Member {
    using Result = std::conditional_t<std::is_arithmetic_v<Type>, Type, const Type&>;
    static Result get(const Type& value) { return value; }
};
template <class Nodes> struct Member<Owned<Nodes>> {
    using Result = const Nodes&;
    static Result get(const Owned<Nodes>& value) { return value.get(); }
};
template <class Node> struct Member<Owned<const Node*>> {
    using Child = Node;
    using Result = const Node*;
    static Result get(const Owned<const Node*>& value) { return value.get(); }
};
template <class Node> struct Member<Owned<std::vector<const Node*>>> {
    using Item = Node;
    using Result = const std::vector<const Node*>&;
    static Result get(const Owned<std::vector<const Node*>>& value) { return value.get(); }
};

// Numbers, flags and lists of numbers are parsed from strings (lists separated by spaces); Typed tries values of their own type first.
enum Reading { FromText, Typed };
// Required values that cannot be read are recorded in the status.
enum Need { Required, Optional };

// Base is AbstractMetadataNode or AbstractMetadata. In the status, the group precedes all keys except those of JSON objects and arrays.
template <class Base, Reading reading> class TESSARIN_API MetadataFields : public Base {
protected:
    using Fields = MetadataFields;

    MetadataFields() = default;  // members keep their defaults: NaN, 0, false, empty, null
    explicit MetadataFields(IRadarSupportData* properties, const wchar_t* group = nullptr)
        : source{Source::Properties, properties, nullptr, group} {}
    explicit MetadataFields(IJSONObjectEx* object, const wchar_t* group = nullptr) : source{Source::Object, nullptr, object, group} {}
    void endReading() { source = {}; }

    // Returns the default for a null key, and if the value cannot be read.
    template <class Type> Type read(const wchar_t* key, Need need = Required) {
        Type value{};
        if constexpr (requires { typename Member<Type>::Child; }) {
            ComPtr<IJSONObjectEx> object;
            attempt(key, need, nullptr, [&](auto* from, int16_t& found) { return TryGetJSONObject(from, key, &object, found); });
            if (object) value = new typename Member<Type>::Child(object.get());
        }
        else if constexpr (requires { typename Member<Type>::Item; }) {
            readEach<typename Member<Type>::Item>(key, need, [&](auto node) {
                value.edit().push_back(node.get());
                node.release();
            });
        }
        else {
            constexpr bool isArray = reading == Typed && std::is_same_v<Type, std::vector<double>>;
            if constexpr (std::is_same_v<Type, double>) value = SARSysCnst::DOUBLE_NAN;
            attempt(key, need, isArray ? nullptr : source.group,
                    [&](auto* from, int16_t& found) { return readValue(from, key, value, found); });
        }
        return value;
    }

    // Selects one of two keys, for nodes that are read either from a JSON object or from the properties of the product.
    template <class Choice> Choice either(Choice ofObject, Choice ofProperties) const {
        return source.kind == Source::Object ? ofObject : ofProperties;
    }

    double readOrZero(const wchar_t* key) {
        const double value = read<double>(key);
        return std::isnan(value) ? 0 : value;
    }

    bool readArray(const wchar_t* key, Need need, ComPtr<IJSONArray>& array) {
        attempt(key, need, nullptr, [&](auto* from, int16_t& found) { return TryGetJSONArray(from, key, &array, found); });
        return bool(array);
    }

    // Calls add(std::unique_ptr<const Node>) for each object of a JSON array.
    template <class Node, class Add> void readEach(const wchar_t* key, Need need, Add&& add) {
        ComPtr<IJSONArray> array;
        int32_t count = 0;
        if (!readArray(key, need, array) || FAILED(array->get_Count(&count))) return;
        for (int32_t i = 0; i < count; ++i) {
            Variant item;
            VARIANT_BOOL found = VARIANT_FALSE;
            if (SUCCEEDED(array->GetValue(i, item.Out(), &found)) && item.vt == VT_UNKNOWN && item.punkVal)
                add(std::make_unique<const Node>(query<IJSONObjectEx>(item.punkVal).get()));
        }
    }

    // Reads the objects of a JSON array into a map. Its keys are the strings that `name` returns; a later node replaces an earlier one.
    template <class Node> Owned<std::map<std::string, const Node*>> readByName(const wchar_t* key, const std::string& (Node::*name)() const,
                                                                               Need need = Required) {
        Owned<std::map<std::string, const Node*>> nodes;
        readEach<Node>(key, need, [&](auto node) {
            const Node*& entry = nodes.edit()[(node.get()->*name)()];
            delete std::exchange(entry, node.release());
        });
        return nodes;
    }

    // Creates a child node that reads from the same JSON object or properties as this node.
    template <class Node> const Node* readPart() {
        if (source.kind == Source::None) return nullptr;
        if constexpr (std::is_constructible_v<Node, IRadarSupportData*>) return new Node(source.properties);
        else return new Node(source.object);
    }

    // Calls read(source, found), and records a failure in the status.
    template <class Read> void attempt(const wchar_t* key, Need need, const wchar_t* group, Read&& read) {
        if (source.kind == Source::None || !key) return;
        int16_t found = 0;
        const HRESULT result = source.object ? read(source.object, found) : read(source.properties, found);
        if (need == Optional || (SUCCEEDED(result) && found)) return;
        if constexpr (requires { this->set_status(group, key, false, 0); })
            if (group) return this->set_status(group, key, false, found ? 1 : 0);
        this->set_status(key, false, found ? 1 : 0);
    }

private:
    template <class From, class Type> static HRESULT readValue(From* from, const wchar_t* key, Type& value, int16_t& found) {
        constexpr bool isFlag = requires { TryGetValueAsBoolean(from, key, value, found); };
        constexpr bool isList = requires { TryGetValueFromString(from, key, value, found, " "); };
        if constexpr (reading == Typed) {
            if constexpr (std::is_same_v<Type, double>) return TryGetValueAsDouble(from, key, value, found);
            else if constexpr (std::is_same_v<Type, int>) return TryGetValueAsInteger(from, key, value, found);
            else if constexpr (std::is_same_v<Type, std::vector<double>>) return TryGetValueAsDoubleArray(from, key, value, found);
            else if constexpr (isFlag) return TryGetValueAsBoolean(from, key, value, found);
        }
        if constexpr (isList) return TryGetValueFromString(from, key, value, found, " ");
        else return TryGetValueFromString(from, key, value, found);
    }

    struct Source {  // borrowed while the node is constructed
        enum { None, Properties, Object } kind = None;
        IRadarSupportData* properties = nullptr;
        IJSONObjectEx* object = nullptr;
        const wchar_t* group = nullptr;
    };
    Source source;
};

template <Reading reading> using MetadataNode = MetadataFields<AbstractMetadataNode, reading>;

template <class Root, Reading reading> class TESSARIN_API MetadataRoot : public MetadataFields<AbstractMetadata, reading> {
public:
    // Reads everything again. Without support data, or if that has no product type, the tree is left unchanged.
    HRESULT Init(IRasterDataset* dataset, std::string name) {
        std::string path;
        ComPtr<IRadarSupportData> properties;
        Variant productType;
        RETURN_IF_FAILED(TryGetSupportData(dataset, std::move(name), path, &properties));
        RETURN_IF_FAILED(properties->GetProperty(L"SAR_Product_ProductType"_bstr, productType.Out()));
        if constexpr (std::is_constructible_v<Root, IRadarSupportData*, const std::string&>)
            static_cast<Root&>(*this) = Root(properties.get(), path);
        else static_cast<Root&>(*this) = Root(properties.get());
        return S_OK;
    }

    bool GetAbstractMetadata(IRasterDataset* dataset, std::map<std::string, AbstractMetadata*>& trees, std::vector<std::string> names,
                             std::vector<std::string>*) const override {
        for (const std::string& name : names) {
            auto tree = std::make_unique<Root>(dataset, name);
            if (trees.try_emplace(name, tree.get()).second) tree.release();
        }
        return trees.size() == names.size();
    }

protected:
    using Fields = MetadataRoot;
    using MetadataFields<AbstractMetadata, reading>::MetadataFields;
};

#define METADATA_NODE(Class, From, ...)                                                       \
public:                                                                                       \
    Class() = default;                                                                        \
    explicit Class(From* from) : Fields(from __VA_OPT__(, ) __VA_ARGS__) { endReading(); }

#define METADATA_ROOT(Class, sensor)                                                          \
    METADATA_NODE(Class, IRadarSupportData)                                                   \
    Class(IRasterDataset* dataset, std::string name) { Init(dataset, std::move(name)); }      \
    std::string GetSensorName() const override { return sensor; }

#define METADATA_MEMBER(Type, Name, ...)                                                      \
private:                                                                                      \
    Type Name##_ = __VA_ARGS__;                                                               \
public:                                                                                       \
    Member<Type>::Result Get##Name() const { return Member<Type>::get(Name##_); }

#define METADATA(Type, Name, ...) METADATA_MEMBER(Type, Name, read<Type>(__VA_ARGS__))

}

}
