// Conditions on rasters: "BandCount = 3 AND (CloudCover < 10 OR NOT SensorName = 'X')". Names are Columns, Rows, BandCount, PixelType,
// CellSize, Format and every key property; they are case-insensitive.
#include <algorithm>
#include <cwctype>
#include <functional>
#include <memory>
#include <vector>
#include "objects/property/ValueObject.h"
#include "platform.h"

inline namespace tessarin {

namespace {

using Condition = std::function<bool(IUnknown* raster)>;

// Takes a raster, a dataset or the value of a raster field. The result is empty if there is no
// raster or it lacks the property, and compare treats that as not met.
Variant valueOf(IUnknown* object, const String& name) {
    ComPtr<IRaster> raster = query<IRaster>(object);
    if (const auto dataset = query<IRasterDataset2>(object); dataset && !raster) dataset->CreateFullRaster(&raster);
    if (const auto value = query<IRasterFieldValue>(object); value && !raster) value->get_Raster(&raster);
    const auto props = query<IRasterProps>(raster);
    int32_t number = 0;
    if (!props) return {};
    if (CompareNoCase(name, L"Columns") == 0) { props->get_Width(&number); return Variant(number); }
    if (CompareNoCase(name, L"Rows") == 0) { props->get_Height(&number); return Variant(number); }
    if (CompareNoCase(name, L"BandCount") == 0) { query<IRasterBandCollection>(raster)->get_Count(&number); return Variant(number); }
    if (CompareNoCase(name, L"PixelType") == 0) {
        rstPixelType type = rstPixelUnknown;
        props->get_PixelType(&type);
        return Variant(int32_t(type));
    }
    if (CompareNoCase(name, L"CellSize") == 0) {
        ComPtr<IPnt> size;
        double width = 0, height = 0;
        if (FAILED(props->MeanCellSize(&size))) return {};
        size->QueryCoords(&width, &height);
        // Only the width of the mean cell counts for comparisons.
        return Variant(width);
    }
    if (CompareNoCase(name, L"Format") == 0) {
        ComPtr<IRasterDataset> dataset;
        BString format;
        query<IRaster2>(raster)->get_RasterDataset(&dataset);
        return dataset && dataset->get_Format(&format) == S_OK ? Variant(format) : Variant();
    }
    // Only names that match none of the above get here, so a key property called Rows cannot be
    // queried.
    Variant value;
    const auto properties = query<IRasterKeyProperties>(raster);
    return properties && properties->GetProperty(BString(name), value.Out()) == S_OK ? value : Variant();
}

// Numbers are compared as numbers, strings case-insensitively. A raster without the property meets no condition on it.
bool compare(const Variant& value, const String& sign, const Variant& constant) {
    int32_t order = 0;
    Variant number;
    if (value.IsEmpty()) return false;
    // The constant decides how to compare, not the property. With 10 the text "9" is converted and
    // is less; with '10' both are compared as text. A value that cannot be converted to a number
    // meets no condition.
    if (constant.IsNumeric()) {
        if (FAILED(VariantChangeTypeEx(&number, &value, 0, 0, VT_R8))) return false;
        const double a = double(number), b = double(constant);
        order = a < b ? -1 : a > b ? 1 : 0;
    }
    else order = CompareNoCase(value.Text(), constant.Text());
    // The last case stands for >= without a check, because single lets only the six known signs
    // through.
    return sign == L"="    ? order == 0
           : sign == L"<>" ? order != 0
           : sign == L"<"  ? order < 0
           : sign == L">"  ? order > 0
           : sign == L"<=" ? order <= 0
                           : order >= 0;
}

// Descends from parseOr through parseAnd to single, so AND binds more tightly: A = 1 OR B = 2 AND
// C = 3 means A = 1 OR (B = 2 AND C = 3). An empty Condition stands for a syntax error and is
// handed up by every level. The text has to outlive the parser but not the conditions, which keep
// their own copies of names and constants.
class Parser {
public:
    explicit Parser(const wchar_t* text) : at(text) {}
    Condition parse() {
        Condition condition = parseOr(0);
        skip();
        // Anything left after a complete condition makes the whole text invalid, as in "Rows = 1
        // Columns".
        return *at ? Condition() : condition;
    }

private:
    // Limits the nesting of NOT and parentheses, each of which calls single again, so that a long
    // text cannot exhaust the stack.
    static constexpr int maxDepth = 200;
    void skip() { while (std::iswspace(wint_t(*at))) ++at; }
    String word() {  // a name, a number or a sign; empty at anything else
        skip();
        const wchar_t* first = at;
        // Colons and plus signs are accepted only after the first character, as in 1e+5. Signs are
        // words of their own, so "Rows<=-5" is read as Rows, <= and -5 without any spaces.
        if (std::iswalnum(wint_t(*at)) || *at == L'_' || *at == L'-' || *at == L'.')
            while (std::iswalnum(wint_t(*at)) || *at == L'_' || *at == L'-' || *at == L'.' || *at == L':' || *at == L'+') ++at;
        else while (*at == L'<' || *at == L'>' || *at == L'=') ++at;
        return String(first, int32_t(at - first));
    }
    // Compares a whole word, so ORDER is not taken for OR. Any other word is left in place for the
    // next attempt.
    bool take(const wchar_t* keyword) {
        const wchar_t* start = at;
        if (CompareNoCase(word(), keyword) == 0) return true;
        at = start;
        return false;
    }
    bool take(wchar_t character) {
        skip();
        return *at == character ? ++at, true : false;
    }

    Condition parseOr(int depth) { return chain(depth, L"OR", &Parser::parseAnd, true); }
    Condition parseAnd(int depth) { return chain(depth, L"AND", &Parser::single, false); }
    Condition chain(int depth, const wchar_t* link, Condition (Parser::*next)(int), bool decisive) {  // the first such result decides
        // Shared, because a std::function is copied along with what it captures, and the parts
        // need not be.
        const auto parts = std::make_shared<std::vector<Condition>>();
        do {
            parts->push_back((this->*next)(depth));
            if (!parts->back()) return {};
        } while (take(link));
        if (parts->size() == 1) return parts->front();
        return [parts, decisive](IUnknown* raster) {
            // OR is met if some part is true. For AND the search is for a part that is false:
            // finding one gives true == false, so not met, and finding none gives false == false,
            // so met. The search stops at the first such part.
            return std::any_of(parts->begin(), parts->end(), [&](const Condition& part) { return part(raster) == decisive; }) == decisive;
        };
    }
    Condition single(int depth) {
        if (depth > maxDepth) return {};
        // Applies only to the next comparison or parenthesis: NOT A = 1 AND B = 2 means (NOT A =
        // 1) AND B = 2.
        if (take(L"NOT")) {
            const Condition inner = single(depth + 1);
            return inner ? Condition([inner](IUnknown* raster) { return !inner(raster); }) : inner;
        }
        if (take(L'(')) {
            const Condition inner = parseOr(depth + 1);
            return inner && take(L')') ? inner : Condition();
        }
        const String name = word(), sign = word();
        const bool isComparison = sign == L"=" || sign == L"<>" || sign == L"<" || sign == L">" || sign == L"<=" || sign == L">=";
        Variant constant;
        if (name.IsEmpty() || !isComparison) return {};
        if (take(L'\'')) {
            String text;
            // Two quotes in a row stand for one in the text, so 'it''s' gives it's. A single one
            // ends the string, and a string without an end is refused below.
            for (; *at && (*at != L'\'' || at[1] == L'\''); ++at) {
                if (*at == L'\'') ++at;
                text += *at;
            }
            if (!*at) return {};
            ++at;
            constant = Variant(text);
        }
        else {
            const String text = word();
            const wchar_t* end = nullptr;
            double number = 0;
            // The number has to take up the whole word, so 10m is refused.
            if (!ParseDouble(text, &number, &end) || *end) return {};
            constant = Variant(number);
        }
        // The name is looked up only when a raster is tested. An unknown one is therefore no
        // syntax error, but its comparison is not met.
        return [name, sign, constant](IUnknown* raster) { return compare(valueOf(raster, name), sign, constant); };
    }

    const wchar_t* at;
};

class RasterQueryParser final : public ComObject<RasterQueryParser, IRasterQueryParser> {
public:
    HRESULT Parse(BSTR text) override {
        return guarded([&] {
            // A text that cannot be parsed also replaces the former condition, so that Test
            // accepts nothing afterwards. Null counts as an empty text, which is invalid.
            condition = Parser(text ? text : L"").parse();
            return condition ? S_OK : E_INVALIDARG;
        });
    }
    HRESULT Test(IUnknown* raster) override {
        return guarded([&] { return raster && condition && condition(raster) ? S_OK : S_FALSE; });
    }
private:
    Condition condition;  // accepts nothing until a string has been parsed
};

const RegisterClass<RasterQueryParser> registration{CLSID_RasterQueryParser, L"RasterQueryParser"};

}

}
