// Expressions with fields of a table row: "@Field.X" stands for field X; numbers and fields can be combined with + - * / and parentheses.
// The precedence is unusual, highest first: "-", "+", "/", "*", each from left to right. 2+3*4 is 20, 8/2*3+1 is 16.
#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

constexpr double fieldExpressionError = -999999.999;  // for division by zero, unmatched parentheses, fields that refer to themselves

TESSARIN_API int32_t FindReferencedField(IRow* row, const wchar_t* reference);  // -1: no such field. "@Field." can be omitted
TESSARIN_API HRESULT ReadReferencedField(IRow* row, const wchar_t* reference, Variant& value);  // E_INVALIDARG: there is no such field
TESSARIN_API bool TryGetNumber(const VARIANT& value, double& number);  // false: not a number; strings are not converted
TESSARIN_API String VariantToFieldText(const VARIANT& value);  // numbers with six decimals, booleans as "T" and "F"
TESSARIN_API HRESULT GetFieldText(IRow* row, const wchar_t* reference, String& text);  // trimmed
TESSARIN_API bool HasFieldMark(const wchar_t* text);  // whether the text contains "@Field.", case-insensitive
TESSARIN_API bool IsFieldReferenceInRow(IRow* row, const wchar_t* text);  // whether it contains "@Field." and names a field in the row
// True for a list, separated by ";" or "|", that contains a field; with allowArithmetic, also for an expression of several terms.
TESSARIN_API bool IsValueExpression(const wchar_t* text, int32_t allowArithmetic);
TESSARIN_API double EvaluateFieldExpression(IRow* row, const wchar_t* expression);  // strings that are not numeric are treated as 0

// "(a+b)*c" becomes "a b + c *", a negative sign "_". Its precedence differs, highest first: the sign, "/", "*", then "+", "-" and "^".
TESSARIN_API HRESULT ConvertToPostfix(const wchar_t* infix, BSTR* postfix);
TESSARIN_API HRESULT IsOperator(char character, VARIANT_BOOL* isOperator);

}
