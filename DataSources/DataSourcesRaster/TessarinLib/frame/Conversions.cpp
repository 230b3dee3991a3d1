#include "frame/Conversions.h"

inline namespace tessarin {

String ToString(const wchar_t* format, double value) { return String().Format(format, value); }
String ToString(double value) { return ToString(L"%0.16lg", value); }

double ToDouble(String text) {
    if (text.Find(L'.', 1) < 0) text.Replace(L',', L'.');
    return StringToValue(text);
}

double ToDouble(const VARIANT& value, double fallback) {
    if (value.vt == VT_R8) return value.dblVal;
    Variant text;
    return VariantToText(&text, &value) == S_OK ? ToDouble(text.Text()) : fallback;
}

HRESULT VariantToText(VARIANT* text, const VARIANT* value) {
    // Days since 30 December 1899: those just outside the years 100 to 9999, and the first of 1601, before which FormatDate has no result.
    constexpr double firstDay = -657435, afterLastDay = 2958466, year1601 = -109205;
    if (!text || !value) return E_INVALIDARG;
    if (value->vt != VT_DATE || (value->date > firstDay && value->date < year1601))
        return VariantChangeTypeEx(text, value, LOCALE_USER_DEFAULT, 0, VT_BSTR);

    String dateText = L"<?>";
    if (value->date > firstDay && value->date < afterLastDay) {
        SYSTEMTIME time;
        if (!VariantTimeToSystemTime(value->date, &time)) return E_FAIL;
        dateText = FormatDate(time);
        if (time.wHour || time.wMinute || time.wSecond) dateText += String(L" ") + FormatTime(time);
    }
    const Variant result(dateText);
    return VariantCopy(text, &result);
}

String FormatString(const wchar_t* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    String text;
    text.FormatV(format, arguments);
    va_end(arguments);
    return text;
}

bool StringLess::operator()(const String& a, const String& b) const { return !a.IsNull() && !b.IsNull() && a.CompareNoCase(b) < 0; }
bool WStringLess::operator()(const std::wstring& a, const std::wstring& b) const { return CompareNoCase(a.c_str(), b.c_str()) < 0; }

}
