/*
 * Evaluates arithmetic expressions whose terms may be fields of a table row, marked with
 * "@Field.". An Evaluation splits the text into tokens and combines them recursively, one operator
 * per level; a field that contains text is evaluated in turn as an expression of its own. Field
 * lookup and the conversion of variants to numbers or text are shared with the exported helpers.
 * ConvertToPostfix is independent of this: it only rewrites an expression, using its own table of
 * precedences.
 */
#include "functions/templates/FieldExpressions.h"
#include "functions/Values.h"

inline namespace tessarin {

namespace {

// The second list also contains the brackets and "_", with which ConvertToPostfix writes a minus
// sign that has no left operand.
constexpr const wchar_t *arithmetic = L"+-*/", *operators = L"-+*/()_^";
constexpr HRESULT EXPRESSION_E_PARENTHESES = HRESULT(0x800482AC);

// wcschr also finds the terminating zero, so without the first test the end of a text would count
// as one of the characters.
bool isOneOf(wchar_t character, const wchar_t* characters) { return character && wcschr(characters, character); }
bool isDigit(wchar_t character) { return character >= L'0' && character <= L'9'; }

constexpr int32_t markLength = 7;

const wchar_t* findMark(const wchar_t* text) {  // "@Field.", case-insensitive; called for every value of every row
    for (const wchar_t* at = wcschr(text, L'@'); at; at = wcschr(at + 1, L'@')) {
        // The "@" is already matched. Setting bit 0x20 turns ASCII capitals into small letters and
        // leaves "." alone; the terminating zero becomes a space, which matches nothing, so the
        // comparison stops at the end of the text.
        int32_t length = 1;
        while (length < markLength && (at[length] | 0x20) == L"@field."[length]) ++length;
        if (length == markLength) return at;
    }
    return nullptr;
}

// Removes every mark, not just a leading one: "@Field.Population" becomes "Population".
String withoutMarks(String reference) {
    while (const wchar_t* at = findMark(reference)) reference.Remove(int32_t(at - static_cast<const wchar_t*>(reference)), markLength);
    return reference.Trim();
}

// Gives -1 without fields, for an empty name and for a failed lookup. The mark is not required
// here, so a plain name is found as well.
int32_t findField(IFields* fields, const wchar_t* reference) {
    const String name = withoutMarks(reference);
    int32_t index = -1;
    return fields && !name.IsEmpty() && SUCCEEDED(fields->FindField(BString(name), &index)) ? index : -1;
}

// One evaluation, including expressions in the fields to which it refers. Their content is untrusted.
class Evaluation {
public:
    // Without a row, fields stays null and each lookup gives -1, so the row is not used further
    // on.
    explicit Evaluation(IRow* row) : row(row) {
        if (row) row->get_Fields(&fields);
    }
    double run(const String& expression) {
        const double value = evaluate(expression);
        // A failure deep inside would otherwise be lost in the arithmetic around it, so the flag
        // overrides the number.
        return isFailed ? fieldExpressionError : value;
    }

private:
    // isNegative applies to operands and opening brackets; end is an index into the token list and
    // lets combine jump over a whole group.
    struct Token {
        enum Kind { operand, opening, closing, sign } kind;
        wchar_t symbol;  // of an operator
        bool isNegative;
        String text;
        size_t end;  // of a group: its closing bracket
    };
    using Tokens = std::vector<Token>;
    // Both limits are needed. Depth alone would not help against a field that mentions itself
    // twice, since the work doubles at each level, up to 2^32 evaluations.
    static constexpr int32_t deepestField = 32, maxFields = 10000;
    // Each nested group adds several calls of combine and operand to the stack.
    static constexpr size_t deepestGroup = 200;

    double fail() { isFailed = true; return fieldExpressionError; }

    double evaluate(const String& expression) {
        Tokens tokens;
        if (!split(expression, tokens)) return fail();
        // An empty expression has no tokens, and combine makes 0 of it.
        if (tokens.size() != 1 || tokens[0].isNegative) return combine(tokens, 0, tokens.size(), 0);
        // A single term without a mark is read as a literal. In a longer expression, valueOf looks
        // up unmarked names too, so "Width" is text here, while "Width*2" reads the field.
        if (!HasFieldMark(tokens[0].text)) return StringToValue(tokens[0].text);
        Variant value;  // a single field is read as a number, not as an expression
        double number = 0;
        const int32_t index = findField(fields.get(), tokens[0].text);
        if (index < 0) return StringToValue(tokens[0].text);
        if (FAILED(row->get_Value(index, value.Out()))) return 0;
        return TryGetNumber(value, number) ? number : StringToValue(VariantToFieldText(value).Trim());
    }

    // The "-" of 1e-5 belongs to the number.
    static bool isExponentSign(const wchar_t* start, const wchar_t* at) {
        // In "2.5E+3" the text before the "E" consists of digits and a point, and a digit follows
        // the sign. In "Rate-5" the "R" fails the test, so the minus there is an operator.
        if (at - start < 2 || (at[-1] != L'e' && at[-1] != L'E') || !isDigit(at[1])) return false;
        return std::all_of(start, at - 1, [](wchar_t character) { return isDigit(character) || character == L'.'; });
    }

    static bool split(const String& expression, Tokens& tokens) {  // false: unmatched or too many nested parentheses
        std::vector<size_t> openGroups;
        // needsOperand tells a sign from an operator. In "2--3" the first minus becomes a token
        // and the second negates the 3, which gives 5.
        bool needsOperand = true, isNegative = false;
        tokens.reserve(8);
        for (const wchar_t* at = expression; *at;) {
            if (iswspace(wint_t(*at))) { ++at; continue; }
            if (*at == L'(') {
                if (openGroups.size() == deepestGroup) return false;
                openGroups.push_back(tokens.size());
                // The sign before a group is stored with its bracket and cleared, so that it does
                // not affect the first term inside.
                tokens.push_back({Token::opening, 0, std::exchange(isNegative, false), {}, 0});
                needsOperand = true;
                ++at;
            }
            else if (*at == L')') {
                if (openGroups.empty()) return false;
                tokens[openGroups.back()].end = tokens.size();
                openGroups.pop_back();
                tokens.push_back({Token::closing, 0, false, {}, 0});
                needsOperand = false;
                ++at;
            }
            else if (isOneOf(*at, arithmetic)) {
                // A sign toggles the flag, so two of them cancel out: "--5" is 5.
                if (needsOperand && (*at == L'-' || *at == L'+')) isNegative ^= *at == L'-';
                else tokens.push_back({Token::sign, *at, false, {}, 0});
                needsOperand = true;
                ++at;
            }
            else {
                // Spaces are skipped only between tokens, so a field name may contain them; those
                // at its end are trimmed. The current character is no operator, bracket or space,
                // so at least one character is consumed.
                const wchar_t* const start = at;
                while (*at && !isOneOf(*at, L"*/()") && (!isOneOf(*at, L"+-") || isExponentSign(start, at))) ++at;
                tokens.push_back({Token::operand, 0, std::exchange(isNegative, false), String(start, int32_t(at - start)).Trim(), 0});
                needsOperand = false;
            }
        }
        return openGroups.empty();
    }

    // Splits at the operator of the level, from "*" (lowest precedence) to "-". Operators without a term on one side are skipped.
    double combine(const Tokens& tokens, size_t first, size_t last, int32_t level) {
        // All operators have been split off, and what is left must be a single term.
        if (level == 4) return operand(tokens, first, last);
        const wchar_t symbol = L"*/+-"[level];
        double result = 0;
        bool isFirst = true;
        // The round with at == last closes the final term, which has no operator after it. By the
        // order of levels, "1+2*3" is split at "*" first and gives (1+2) * 3 = 9.
        for (size_t start = first, at = first; at <= last; ++at) {
            // Operators inside a group belong to that group, so the search goes on at its closing
            // bracket.
            if (at < last && tokens[at].kind == Token::opening) at = tokens[at].end;
            if (at < last && (tokens[at].kind != Token::sign || tokens[at].symbol != symbol)) continue;
            if (at > start) {
                // The first term sets the result and later ones are applied from left to right, so
                // "8/4/2" is 1. A zero divisor sets the result to fieldExpressionError without
                // setting isFailed.
                const double value = combine(tokens, start, at, level + 1);
                if (std::exchange(isFirst, false)) result = value;
                else if (symbol == L'*') result *= value;
                else if (symbol == L'/') result = value == 0 ? fieldExpressionError : result / value;
                else result += symbol == L'+' ? value : -value;
            }
            start = at + 1;
        }
        return result;
    }

    double operand(const Tokens& tokens, size_t first, size_t last) {
        const Token& token = tokens[first];
        const bool isGroup = token.kind == Token::opening;
        // In "2(3)" the range holds four tokens, but the operand 2 covers just one, so the
        // expression fails.
        if (last != (isGroup ? token.end : first) + 1) return fail();  // two terms side by side
        const double value = isGroup ? combine(tokens, first + 1, token.end, 0) : valueOf(token.text);
        return token.isNegative ? -value : value;
    }

    double valueOf(const String& text) {
        double number = 0;
        const wchar_t* end = nullptr;
        // The number must use up the whole text: a name such as "2ndFloor" goes on to the field
        // lookup.
        if (isDigit(text[0]) && ParseDouble(text, &number, &end) && !*end) return number;  // even if a field has that name
        const int32_t index = findField(fields.get(), text);
        if (index < 0) return StringToValue(text);
        Variant value;
        // ParseDouble may have stored the leading digits of a name, and the value below must
        // default to 0.
        number = 0;
        if (FAILED(row->get_Value(index, value.Out()))) return 0;
        // Numbers are returned at once and do not count towards maxFields. A value that is neither
        // number nor text, such as a null, gives 0.
        if (TryGetNumber(value, number) || !value.IsText()) return number;
        if (isFailed || depth == deepestField || ++fieldsRead > maxFields) return fail();
        ++depth;
        // The text is evaluated on its own, as if in brackets: if field A contains "1-2", then
        // "5-@Field.A" is 5 - (-1) = 6.
        number = evaluate(value.Text());
        --depth;
        return number;
    }

    IRow* const row;
    ComPtr<IFields> fields;
    int32_t depth = 0, fieldsRead = 0;
    bool isFailed = false;
};

// Used only by ConvertToPostfix. The bracket has the lowest rank, so no operator removes it from
// the stack, and the sign "_" has the highest, so it binds to the operand right after it.
int32_t precedenceOf(wchar_t symbol) {
    switch (symbol) {
        case L'(': return 1;
        case L'+': case L'-': case L'^': return 2;
        case L'*': return 3;
        case L'/': return 4;
        case L'_': return 5;
        default: return -1;
    }
}

}

int32_t FindReferencedField(IRow* row, const wchar_t* reference) {
    ComPtr<IFields> fields;
    if (row) row->get_Fields(&fields);
    return findField(fields.get(), reference);
}

HRESULT ReadReferencedField(IRow* row, const wchar_t* reference, Variant& value) {
    const int32_t index = FindReferencedField(row, reference);
    // A valid index implies a row, since FindReferencedField gives -1 without one.
    return index < 0 ? E_INVALIDARG : row->get_Value(index, value.Out());
}

// On false, number is left untouched, and valueOf relies on this for its default of 0. Booleans
// and text are not numbers here.
bool TryGetNumber(const VARIANT& value, double& number) {
    switch (value.vt) {
        case VT_I1: number = value.cVal; return true;
        case VT_UI1: number = value.bVal; return true;
        case VT_I2: number = value.iVal; return true;
        case VT_UI2: number = value.uiVal; return true;
        case VT_I4: case VT_INT: number = value.lVal; return true;
        case VT_UI4: case VT_UINT: number = value.ulVal; return true;
        case VT_I8: number = double(value.llVal); return true;
        case VT_UI8: number = double(value.ullVal); return true;
        case VT_R4: number = value.fltVal; return true;
        case VT_R8: number = value.dblVal; return true;
        default: return false;
    }
}

String VariantToFieldText(const VARIANT& value) {
    double number = 0;
    if (value.vt == VT_BSTR) return String(value.bstrVal ? value.bstrVal : L"");
    if (value.vt == VT_BOOL) return value.boolVal ? L"T" : L"F";
    // The zeros imitate "%lf", which prints six decimals, so 5 becomes "5.000000" whatever its
    // integer type.
    if (value.vt == VT_I8) return String().Format(L"%lld.000000", value.llVal);  // a double cannot represent every 64-bit integer
    if (value.vt == VT_UI8) return String().Format(L"%llu.000000", value.ullVal);
    return TryGetNumber(value, number) ? String().Format(L"%lf", number) : String(L"");
}

HRESULT GetFieldText(IRow* row, const wchar_t* reference, String& text) {
    // Cleared first, so that a failed read leaves an empty text.
    text = L"";
    Variant value;
    RETURN_IF_FAILED(ReadReferencedField(row, reference, value));
    text = VariantToFieldText(value).Trim();
    return S_OK;
}

bool HasFieldMark(const wchar_t* text) { return text && findMark(text); }
bool IsFieldReferenceInRow(IRow* row, const wchar_t* text) { return HasFieldMark(text) && FindReferencedField(row, text) >= 0; }

bool IsValueExpression(const wchar_t* text, int32_t allowArithmetic) {
    const bool hasField = HasFieldMark(text);
    // A list in which a field is marked counts as an expression even if arithmetic is not allowed.
    if (hasField && DelimitedList(text, L";|").Count() > 1) return true;
    return allowArithmetic && (DelimitedList(text, arithmetic).Count() > 1 || (hasField && String(text).Trim()[0] == L'-'));
}

double EvaluateFieldExpression(IRow* row, const wchar_t* expression) { return Evaluation(row).run(String(expression).Trim()); }

// Uses a stack for operators that wait for their right operand: "a+b*c" becomes "a b c * +", and
// "-a*b" becomes "a _ b *". The tokens are separated by single spaces.
HRESULT ConvertToPostfix(const wchar_t* infix, BSTR* postfix) {
    if (!postfix) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        const String text = RemoveSpaces(infix ? infix : L"");
        String output = L"";
        std::vector<wchar_t> stack;
        // True at the start and after everything but an operand or ")", where a "-" is a sign. The
        // sign is pushed without removing waiting operators, so "a*-b" gives "a b _ *".
        bool expectsSign = true;
        const auto write = [&](const String& token) { output += token; output += L' '; };
        const auto pop = [&] {
            write(String(&stack.back(), 1));
            stack.pop_back();
        };
        for (const wchar_t* at = text; *at;) {
            const wchar_t* const start = at;
            while (*at && !isOneOf(*at, operators)) ++at;
            if (at > start) {
                write(String(start, int32_t(at - start)));
                expectsSign = false;
                continue;
            }
            const wchar_t symbol = *at++;
            if (symbol == L')') {
                while (!stack.empty() && stack.back() != L'(') pop();
                // The stack ran out before an opening bracket was found, so this ")" has no
                // partner.
                if (stack.empty()) return EXPRESSION_E_PARENTHESES;
                stack.pop_back();
            }
            else if (symbol == L'-' && expectsSign) stack.push_back(L'_');
            else {
                while (symbol != L'(' && !stack.empty() && precedenceOf(stack.back()) >= precedenceOf(symbol)) pop();
                stack.push_back(symbol);
            }
            expectsSign = symbol != L')';
        }
        while (!stack.empty()) {
            // An opening bracket that is still waiting at the end was not closed.
            if (stack.back() == L'(') return EXPRESSION_E_PARENTHESES;
            pop();
        }
        return answer(output.TrimRight(), postfix);
    });
}

HRESULT IsOperator(char character, VARIANT_BOOL* isOperator) {
    // The cast through uint8_t keeps characters from 0x80 upwards from being sign-extended into
    // other wide characters.
    return answer(isOneOf(wchar_t(uint8_t(character)), operators), isOperator);
}

}
