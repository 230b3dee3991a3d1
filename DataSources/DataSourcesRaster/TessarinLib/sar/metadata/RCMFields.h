// Functions that read the lists of RCM products: tables of values by beam or polarisation, and strings.
#pragma once
#include <optional>
#include "sar/metadata/MetadataFields.h"

inline namespace tessarin {

namespace MetadataUtil {

template <class Value> using ByText = std::map<std::string, Value>;
template <class Value> using ByBeamAndPole = std::map<std::pair<std::string, std::string>, Value>;

// Members that a product may lack: their getters return pointers, which are then null.
template <class Type> struct Member<std::optional<Type>> {
    using Result = std::remove_reference_t<typename Member<Type>::Result>*;
    static Result get(const std::optional<Type>& value) { return value ? &Member<Type>::get(*value) : nullptr; }
};

// One record of a list while it is read.
struct RCMRecord {
    explicit RCMRecord(IJSONObjectEx* object) : object(object) {}

    template <class Value> bool read(const wchar_t* member, Value& value, int16_t& found) const {
        return SUCCEEDED(TryGetValueFromString(object, member, value, found));
    }
    template <class Value> bool read(const wchar_t* member, Value& value) const {
        int16_t found = 0;
        return read(member, value, found);
    }
    bool readKey(std::string& key, const wchar_t* member) const { return read(member, key); }
    bool readKey(std::pair<std::string, std::string>& key, const wchar_t* first, const wchar_t* second) const {
        return read(first, key.first) && read(second, key.second);
    }
    // Adds nothing if a member is missing, or the value cannot be parsed.
    template <class Map, class... Names> void addTo(Map& table, Names... names) const {
        typename Map::key_type key;
        typename Map::mapped_type value{};
        if (readKey(key, names...) && read(L"value", value)) table[std::move(key)] = std::move(value);
    }

    IJSONObjectEx* object;
};

template <class Base> class TESSARIN_API RCMFields : public Base {
protected:
    using Fields = RCMFields;
    using Base::Base;

    // Reads the member "value" of each record into a map, whose keys are the members `names`.
    template <class Map, class... Names> Map readTable(const wchar_t* key, Names... names) {
        Map table;
        this->template readEach<RCMRecord>(key, Required, [&](auto record) { record->addTo(table, names...); });
        return table;
    }

    // One member of each record that has it.
    std::vector<std::string> readTexts(const wchar_t* key, const wchar_t* member, Need need) {
        std::vector<std::string> texts;
        this->template readEach<RCMRecord>(key, need, [&](auto record) {
            if (std::string text; record->read(member, text)) texts.push_back(std::move(text));
        });
        return texts;
    }

    // A later node replaces an earlier one.
    template <class Map, class Node> static void put(Owned<Map>& nodes, const typename Map::key_type& key, std::unique_ptr<Node> node) {
        auto& entry = nodes.edit()[key];
        delete std::exchange(entry, node.release());
    }
};

using RCMNode = RCMFields<MetadataNode<FromText>>;

}

}
