/*
 * Turns a multidimensional definition into the where clause that selects the matching rows of a
 * table. gather first groups the items by variable and then by dimension, so that Clause::write
 * can join the entries of a dimension by OR, the dimensions of a variable by AND, and the
 * variables by OR again. The constructor of Clause settles how ranges are written and whether
 * there is a field for the variable. A dimension that cannot be expressed is left out, which
 * widens the selection instead of failing.
 */
#include "paths/QueryExpressions.h"
#include <map>
#include "frame/Conversions.h"
#include "functions/Values.h"
#include "paths/PathStrings.h"
#include "paths/SqlNames.h"
#include "util/RasterDB.h"
#include "util/TimeValues.h"

inline namespace tessarin {

namespace {

constexpr double tolerance = 1.1920928955078125e-07;  // in the dimension's unit

// One requested value or interval of a dimension; a single value has lower equal to upper.
struct Entry {
    double lower, upper;
    bool isSlice;
};
using Dimensions = std::map<String, std::vector<Entry>, StringLess>;
using Variables = std::map<String, Dimensions, StringLess>;

enum class Kind { None, Number, Time, ObjectId };

bool valuesOf(IDimensionalDefinition* item, std::vector<Entry>& entries) {  // false if the numbers of lower and upper values differ
    ComPtr<IDoubleArray> values, uppers;
    ComPtr<IPropertySet> properties;
    int32_t count = 0, upperCount = 0;
    bool isSlice = false;
    item->get_MinimumValues(&values);
    if (values) values->get_Count(&count);
    // Having no values is not an error: the dimension is then recorded without entries and
    // restricts nothing.
    if (count == 0) return true;
    item->get_Properties(&properties);
    GetPropertyAsBool(properties.get(), RasterDB::c_name_MdInfo_Dimension_Definition_IsSlice, &isSlice);
    item->get_MaximumValues(&uppers);
    // Checked before the loop, so entries is unchanged whenever the result is false.
    if (uppers && (FAILED(uppers->get_Count(&upperCount)) || upperCount != count)) return false;
    for (int32_t i = 0; i < count; ++i) {
        Entry entry{0, 0, isSlice};
        values->get_Element(i, &entry.lower);
        entry.upper = entry.lower;
        if (uppers) uppers->get_Element(i, &entry.upper);
        entries.push_back(entry);
    }
    return true;
}

Variables gather(IMultidimensionalDefinition* definition, int32_t count) {
    Variables variables;
    for (int32_t i = 0; i < count; ++i) {
        ComPtr<IDimensionalDefinition> item;
        BString variable, dimension;
        if (FAILED(definition->get_Item(i, &item)) || !item) continue;
        item->get_VariableName(&variable);
        item->get_DimensionName(&dimension);
        if (variable.IsEmpty() && dimension.IsEmpty()) continue;
        std::vector<Entry> entries;
        if (!dimension.IsEmpty() && !valuesOf(item.get(), entries)) continue;
        // The variable is entered even if there are no entries, so an item that names only a
        // variable still selects it. Items for the same dimension are merged here, wherever they
        // stand in the definition.
        auto& dimensionEntries = variables[String(variable)][String(dimension)];
        dimensionEntries.insert(dimensionEntries.end(), entries.begin(), entries.end());
    }
    return variables;
}

// Keeps plain pointers without references, so the caller's objects must outlive it. Without
// fields, the kind of a dimension is taken from its name.
class Clause {
public:
    Clause(IMultidimensionalInfo* info, IWorkspace* workspace, IFields* fields, IPropertySet* options)
        : info(info), workspace(workspace), fields(fields), options(options) {
        ComPtr<IWorkspaceFactory> factory;
        ComPtr<IUID> identifier;
        GUID clsid{};
        if (workspace && SUCCEEDED(workspace->get_WorkspaceFactory(&factory)) && factory && SUCCEEDED(factory->get_ClassID(&identifier))
            && identifier && SUCCEEDED(identifier->GetGuid(&clsid, 0)))
            usesBetween = clsid != CLSID_InMemoryWorkspaceFactory;
        hasVariableField = !fields || indexOf(RasterDB::c_name_Variable) >= 0;
        // Read last, so that the options prevail over what the workspace and the fields suggest.
        GetPropertyAsBool(options, L"UseBetweenOperator", &usesBetween);
        GetPropertyAsBool(options, L"VariableFieldExists", &hasVariableField);
    }

    String write(const Variables& variables) const {
        String result(L"");
        const bool isBracketed = variables.size() > 1;
        for (const auto& [variable, dimensions] : variables) {
            String terms(L"");
            for (const auto& [dimension, entries] : dimensions) {
                const String text = dimension.IsEmpty() ? String(L"") : writeDimension(dimension, variable, entries);
                if (text.IsEmpty()) continue;
                if (!terms.IsEmpty()) terms += L" AND ";
                // Several entries need brackets because AND binds more tightly than OR. A single
                // entry comes with its own.
                terms += entries.size() > 1 ? L"( " + text + L" )" : text;
            }
            String name(L"");
            // The name "*" and a missing variable field give no condition on the variable.
            if (!variable.IsEmpty() && variable != L"*" && hasVariableField)
                name.Format(L"%s = '%s'", RasterDB::c_name_Variable, quoted(variable));
            if (!result.IsEmpty()) result += L" OR ";
            if (isBracketed) result += L"( ";
            result += name;
            if (!name.IsEmpty() && !terms.IsEmpty()) result += L" AND ";
            result += terms;
            if (isBracketed) result += L" )";
        }
        return result;
    }

private:
    int32_t indexOf(const wchar_t* name) const {
        int32_t index = -1;
        return SUCCEEDED(fields->FindField(BString(name), &index)) ? index : -1;
    }
    // Doubles each single quote, as SQL requires inside a literal: "it's" becomes "it''s".
    static String quoted(const String& text) {
        String result(L"");
        for (int32_t i = 0; i < text.Length(); ++i) {
            if (text[i] == L'\'') result += L'\'';
            result += text[i];
        }
        return result;
    }
    String fieldFor(const String& name) const {  // the options may specify another field for the dimension
        Variant value;
        return options && options->GetProperty(BString(name), &value) == S_OK && value.IsText() ? value.Text() : name;
    }
    Kind kindOf(const String& dimension) const {
        if (!fields)
            return dimension.CompareNoCase(RasterDB::c_name_StdTime) == 0 ? Kind::Time
                   : dimension.CompareNoCase(L"OBJECTID") == 0            ? Kind::ObjectId
                                                                          : Kind::Number;
        ComPtr<IField> field;
        norvFieldType type = norvFieldText;
        const int32_t index = indexOf(dimension);
        if (index < 0 || FAILED(fields->get_Field(index, &field)) || FAILED(field->get_Type(&type))) return Kind::None;
        // The last comparison relies on the order of the enumeration: whatever comes up to
        // norvFieldDouble, and is not handled before, counts as a number.
        return type == norvFieldDate       ? Kind::Time
               : type == norvFieldObjectId ? Kind::ObjectId
               : type <= norvFieldDouble   ? Kind::Number
                                           : Kind::None;
    }
    bool hasRanges(const String& dimension, const String& variable, const String& maximumName) const {
        ComPtr<IPropertySet> properties;
        bool result = false;
        if (!info || FAILED(info->GetDimensionInfo(BString(dimension), BString(variable), &properties))) return false;
        GetPropertyAsBool(properties.get(), RasterDB::c_name_MdInfo_Dimension_HasRanges, &result);
        // Ranges need a second field for the upper end; without it only the minimum field is
        // compared.
        return result && (!fields || indexOf(maximumName) >= 0);
    }
    // The shift moves a bound by the tolerance, so that a stored value which differs from the
    // requested one only by rounding still matches.
    String bound(Kind kind, double value, double shift) const {
        return kind == Kind::Time ? TimeToSqlString(value, shift, workspace) : ToString(L"%0.16lg", value + shift);
    }
    // Rows without a value in the field are selected as well. The result has an OR at its top
    // level, so the caller has to bracket it.
    String range(const String& field, const String& from, const String& to) const {
        if (usesBetween) return String().Format(L"%s BETWEEN %s AND %s OR %s IS NULL", field, from, to, field);
        return String().Format(L"(%s >= %s AND %s <= %s) OR %s IS NULL", field, from, field, to, field);
    }

    String writeDimension(const String& dimension, const String& variable, const std::vector<Entry>& entries) const {
        const String maximumName = dimension + L"_Max", minimum = fieldFor(dimension), maximum = fieldFor(maximumName);
        const Kind kind = kindOf(dimension);
        const bool usesRanges = hasRanges(dimension, variable, maximumName);
        // The names go into the clause without quotes, also those from the options, so they have
        // to be valid SQL names. Otherwise the dimension is left out.
        if (kind == Kind::None || !isSqlName(minimum) || (usesRanges && !isSqlName(maximum))) return String(L"");
        String text(L"");
        // With ranges, a slice must match both ends of the row's range, while another entry
        // selects the rows that lie within it: 0 to 10 takes a row from 2 to 5, but not one from 5
        // to 12. Without ranges, a slice is compared by its lower value alone.
        for (const Entry& entry : entries) {
            const String lowest = bound(kind, entry.lower, -tolerance), aboveLower = bound(kind, entry.lower, tolerance);
            const String belowUpper = bound(kind, entry.upper, -tolerance), highest = bound(kind, entry.upper, tolerance);
            // Comes before the OR is written, so a skipped entry leaves no dangling operator.
            if (lowest.IsEmpty() || aboveLower.IsEmpty() || belowUpper.IsEmpty() || highest.IsEmpty()) continue;
            if (!text.IsEmpty()) text += L" OR ";
            if (kind == Kind::ObjectId) {
                // Object identifiers are whole numbers and are compared without the tolerance.
                const int32_t first = saturated<int32_t>(entry.lower), last = saturated<int32_t>(entry.upper);
                text += entry.lower == entry.upper ? String().Format(L"( %s = %d )", minimum, first)
                                                   : String().Format(L"( %s >= %d AND %s <= %d )", minimum, first, minimum, last);
            } else if (!usesRanges) text += L"( " + range(minimum, lowest, entry.isSlice ? aboveLower : highest) + L" )";
            else if (entry.isSlice)
                text += L"( ( " + range(minimum, lowest, aboveLower) + L" ) AND ( " + range(maximum, belowUpper, highest) + L" ) )";
            else
                text += String().Format(L"( ( %s <= %s OR %s IS NULL ) AND ( %s >= %s OR %s IS NULL ) )", maximum, highest, maximum,
                                        minimum, lowest, minimum);
        }
        return text;
    }

    IMultidimensionalInfo* info;
    IWorkspace* workspace;
    IFields* fields;
    IPropertySet* options;
    bool usesBetween = true, hasVariableField = true;
};

}

namespace RasterUtil {

HRESULT ConstructQueryExpression(IMultidimensionalDefinition* definition, IMultidimensionalInfo* info, IWorkspace* workspace,
                                 IFields* fields, IPropertySet* options, BSTR* whereClause) {
    if (!whereClause) return E_POINTER;
    int32_t count = 0;
    if (!definition || FAILED(definition->get_Count(&count))) return E_INVALIDARG;
    *whereClause = (count ? Clause(info, workspace, fields, options).write(gather(definition, count)) : String(L"")).ToBSTR();
    // S_FALSE depends on the number of items alone. If there are items but all of them drop out,
    // the result is S_OK with an empty string.
    return count ? S_OK : S_FALSE;
}

HRESULT ConstructQueryExpression(IMultidimensionalDefinition* definition, IMultidimensionalInfo* info, IWorkspace* workspace,
                                 IFields* fields, BSTR* whereClause) {
    return ConstructQueryExpression(definition, info, workspace, fields, nullptr, whereClause);
}
}

}
