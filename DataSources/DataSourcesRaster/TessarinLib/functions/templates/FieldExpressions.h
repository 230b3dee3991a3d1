// Values that the rows of a table hold: "@Field.X" stands for the row's field X, and numbers and fields may be combined with + - * / and
// brackets. Operators do not bind as in school: "-" first, then "+", "/" and "*", each from the left. 2+3*4 is 20.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

constexpr double fieldExpressionError = -999999.999;  // divisions by zero, unmatched brackets, fields that refer to themselves

TESSARIN_API int32_t FindReferencedField(IRow* row, const wchar_t* reference);  // -1: none. "@Field." may be missing
TESSARIN_API HRESULT ReadReferencedField(IRow* row, const wchar_t* reference, Variant& value);  // E_INVALIDARG: there is no such field
TESSARIN_API bool NumberOf(const VARIANT& value, double& number);  // false: no number. Texts are none
TESSARIN_API String VariantToFieldText(const VARIANT& value);  // numbers with six decimals, booleans as "T" and "F"
TESSARIN_API HRESULT GetFieldText(IRow* row, const wchar_t* reference, String& text);  // trimmed
TESSARIN_API bool HasFieldMark(const wchar_t* text);  // "@Field.", in any letter case
TESSARIN_API bool IsFieldReferenceInRow(IRow* row, const wchar_t* text);  // with "@Field."
// A list of which at least one element is a field or, with allowArithmetic, several terms.
TESSARIN_API bool IsValueExpression(const wchar_t* text, int32_t allowArithmetic);
TESSARIN_API double EvaluateFieldExpression(IRow* row, const wchar_t* expression);  // texts that are no numbers count 0

// "(a+b)*c" becomes "a b + c *", a sign "_". Here "^" binds like "+", and all operators from the left.
TESSARIN_API HRESULT ConvertToPostfix(const wchar_t* infix, BSTR* postfix);
TESSARIN_API HRESULT IsOperator(char character, VARIANT_BOOL* isOperator);

}
