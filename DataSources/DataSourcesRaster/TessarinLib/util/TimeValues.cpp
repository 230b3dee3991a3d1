/*
 * Converts between time strings, day numbers, file times and SQL literals, and handles recurring
 * periods and interval lengths. Parsing runs from StringToTime to parseTime, which tries the time
 * object's own parser first, then the fixed formats chosen by formsOf, and last a picture built by
 * pictureOf. In the other direction, file times pass through toDate and day numbers through
 * timeText. Throughout, a negative day number has its time of day as an unsigned fraction, so
 * plain addition is wrong there.
 */
#include "util/TimeValues.h"
#include <algorithm>
#include <cmath>

inline namespace tessarin {

namespace {

constexpr double recurring = -657434;  // the earliest date; lower values recur every year

int32_t countOf(const String& text, wchar_t character) { return int32_t(std::count(text + 0, text + text.Length(), character)); }

// The range of formats that can match, by the separators and the length of the string. None can if last < first.
struct Forms { int32_t first, last; };

// Narrows the formats to try by separators and length, so that a string is not matched by an
// unsuitable one. "2021/07/14 03:15:00" has 19 characters and two slashes, which gives 1 to 4;
// "2021-07-14" gives 8 to 10.
Forms formsOf(const String& text) {
    const int32_t length = text.Length();
    const bool hasT = text.Find(L'T') >= 0;
    const int32_t finest = (length < 17) + (length < 20);
    if (text.Find(L'/') >= 0) return {finest, std::max(finest, hasT ? 3 : countOf(text, L'/') == 2 ? 4 : 5)};
    if (text.Find(L'-') < 0) return {length < 16 ? 13 : 12, 18};
    const int32_t blank = text.Find(L' ');
    const DelimitedList parts(blank < 0 ? text : text.Left(blank), L'-');
    int32_t last = 11;
    if (parts.Count() == 3) {
        const int32_t a = parts.Item(0).Length(), b = parts.Item(1).Length(), c = parts.Item(2).Length();
        const bool endsInT = text.Find(L'T') == length - 1 && hasT;
        // An empty range: parseTime then skips its loop and goes straight on to the picture.
        if (endsInT ? !(a == 4 || b == 2 || c == 3) : !(a == 4 && b == 2 && c == 2)) return {1, 0};
        last = 10;
    }
    if (hasT || length > 10) last = length == 13 ? 9 : length == 16 ? 8 : length == 19 ? 7 : last;
    return {6 + finest, last};
}

// Takes the widths from the string itself, so "21-7-4 3:15" gives "yy-M-d h:mm". The result is
// empty unless there are exactly two date separators.
String pictureOf(String text) {  // "yyyy-MM-dd hh:mm:ss" for a string of that form
    text.Replace(L'/', L'-');
    const int32_t first = text.Find(L'-'), second = first < 0 ? -1 : text.Find(L'-', first + 1);
    if (countOf(text, L'-') != 2) return {};
    String picture(L"yy");
    for (int32_t i = 2; i < first; ++i) picture += L'y';
    picture += L'-';
    for (int32_t i = first + 1; i < second; ++i) picture += L'M';
    picture += L'-';
    int32_t i = second + 1;
    for (; i < text.Length() && text[i] != L' '; ++i) picture += L'd';
    // The number of separators seen so far tells what a digit means: after the blank it is an
    // hour, after the first colon a minute, and later a second.
    int32_t separators = 0;
    for (; i < text.Length(); ++i) {
        if (text[i] < L'0' || text[i] > L'9') { picture += text[i]; ++separators; }
        else if (separators) picture += separators == 1 ? L'h' : separators == 2 ? L'm' : L's';
    }
    return picture;
}

HRESULT parseTime(ITime* time, const String& text, int32_t& offset) {
    if (SUCCEEDED(time->Parse(BString(text), &offset))) return S_OK;
    String dashedText = text;
    dashedText.Replace(L'/', L'-');
    dashedText.Replace(L'\\', L'-');
    HRESULT hr = time->Parse(BString(dashedText), &offset);
    if (SUCCEEDED(hr)) return S_OK;
    // A failed Parse may have left a value here, and the caller would shift the time by it.
    offset = 0;
    // The attempts below yield no offset. A third dash, as in "2021-07-14T03:15:00-05:00", or a Z
    // marks a zone that would be lost, so such strings fail instead.
    if (countOf(text, L'-') >= 3 || text.FindNoCase(L"Z") >= 0) return E_FAIL;
    hr = E_FAIL;
    const Forms forms = formsOf(text);
    for (int32_t form = forms.first; form <= forms.last; ++form)
        if (SUCCEEDED(hr = time->ParseFormat(BString(text), norvTimeStringFormat(form)))) return S_OK;
    const String picture = pictureOf(text);
    // The picture is written with dashes, so it has to be applied to the dashed text.
    return picture.IsEmpty() ? hr : time->ParsePicture(BString(dashedText), BString(picture));
}

bool isInUtc(const String& text) {  // these offsets are 0, like that of a string without one
    return text.Right(1).CompareNoCase(L"Z") == 0 || text.Right(6) == L"+00:00";
}

}

HRESULT StringToTime(const wchar_t* text, int16_t toUtc, ITime** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    if (!text) return E_INVALIDARG;
    const ComPtr<ITime> time = createObject<ITime>(CLSID_Time);
    if (!time) return E_FAIL;
    int32_t offset = 0;
    RETURN_IF_FAILED(parseTime(time.get(), text, offset));
    // An offset of 120 minutes is undone by a shift of -120. An offset of 0 is ambiguous, so
    // isInUtc must rule out UTC strings before the local time zone is applied.
    if (toUtc && !isInUtc(text)) if (const int32_t bias = offset ? -offset : GetTimeZoneBias()) RETURN_IF_FAILED(time->ShiftMinutes(bias));
    return time.copyTo(result);
}

HRESULT StringToTime(const wchar_t* text, ITime** time) { return StringToTime(text, 0, time); }

// No shift is made here: toUtc is 0, so an offset in the string does not change the result.
HRESULT StringToTime(const wchar_t* text, double* date) {
    if (!date) return E_POINTER;
    ComPtr<ITime> time;
    RETURN_IF_FAILED(StringToTime(text, 0, &time));
    return time ? time->get_Value(date) : E_FAIL;
}

namespace {

String timeText(double date, int32_t form) {
    const ComPtr<ITime> time = createObject<ITime>(CLSID_Time);
    BString text;
    return time && SUCCEEDED(time->put_Value(date)) && SUCCEEDED(time->ToText(form, &text)) ? String(text) : String();
}

bool toDate(const FILETIME& time, double& date) {
    SYSTEMTIME system;
    if (!FileTimeToSystemTime(&time, &system) || !SystemTimeToVariantTime(&system, &date)) return false;
    // SystemTimeToVariantTime ignores the milliseconds, so they are added as a fraction of a day.
    // For negative dates the fraction grows away from zero, hence the subtraction.
    const double milliseconds = system.wMilliseconds / 86'400'000.0;
    date += date < 0 ? -milliseconds : milliseconds;
    return true;
}

}

String TimeToString(double date) { return timeText(date, 0); }

String TimeToString(FILETIME* time) {
    double date;
    return time && toDate(*time, date) ? TimeToString(date) : String();
}

String TimeToSqlString(double date, double offset, IWorkspace* workspace) {
    double sum = date + offset;
    if (date <= 0) {  // -1.25 is 6:00 on day -1: the time of day has no sign
        // Splits the date into a day and an unsigned time, adds the offset to the time and carries
        // whole days over. For -1.25 and an offset of 0.5, the time is 0.75 and the result -1.75,
        // which is 18:00 on the same day; plain addition would give -0.75, a day later.
        double day = std::trunc(date), time = day - date + offset;
        // Rounding down keeps the time from 0 to below 1 for negative offsets too: -1.25 with -0.5
        // becomes -2.75.
        const double wholeDays = std::floor(time);
        day += wholeDays;
        time -= wholeDays;
        sum = day > 0 ? day + time : day - time;
    }
    if (const auto syntax = query<ISQLSyntax>(workspace)) {
        VARIANT value{};
        value.vt = VT_DATE;
        value.date = sum;
        BString literal;
        // If the workspace gives no literal, the generic form below is used.
        if (syntax->get_Literal(value, 3, &literal) == S_OK) return String(literal);
    }
    const String text = timeText(sum, 7);
    return text.IsEmpty() ? text : String().Format(L"date '%s'", text);
}

// Encoding and decoding mirror each other: 1 becomes -657435 and back. The value must be at least
// 1, because 0 gives the limit itself, which RECURRING does not accept.
double EncodeRecurringTime(int32_t day) { return recurring - day; }
int32_t DecodeRecurringTime(double date) { return saturated<int32_t>(recurring - date); }
bool RECURRING(double date) { return date < recurring; }
// The order is not checked, so a range across the new year, such as 350 to 10, is accepted.
bool RECURRING(double first, double second) { return first > 0 && first <= 366 && second > 0 && second <= 366; }

bool InTimeRange(norvTimeUnits units, double date, int32_t period) {
    const ComPtr<ITime> time = createObject<ITime>(CLSID_Time);
    if (!time || FAILED(time->put_Value(date))) return false;
    // Stays -1 for units that are not handled, so no valid period matches them.
    int32_t month = 0, day = 0, number = -1;
    time->get_Month(&month);
    time->get_Day(&day);
    switch (units) {
        case norvTimeUnitsQuarters: number = (month - 1) / 3 + 1; break;
        // The third dekad takes the rest of the month: 31 March gives 9 - 2 + 2 = 9. Without the
        // limit it would count as the first of April.
        case norvTimeUnitsDekads: number = month * 3 - 2 + std::min((day - 1) / 10, 2); break;
        // Likewise the sixth pentad runs from day 26 to the end of the month, so 31 January is in
        // pentad 6.
        case norvTimeUnitsPentads: number = month * 6 - 5 + std::min((day - 1) / 5, 5); break;
        case norvTimeUnitsMonths: number = month; break;
        case norvTimeUnitsWeeks: time->GetWeek(1, &number); break;
        case norvTimeUnitsDays: time->get_DayOfYear(&number); break;
        default: break;
    }
    return number == period;
}

HRESULT ConvertTimeInterval(norvTimeUnits units, double amount, double& days) {
    // Set first, so that the amount is also what remains when the unit is unknown or no duration
    // object can be created.
    days = amount;
    const ComPtr<ITimeDuration> duration = createObject<ITimeDuration>(CLSID_TimeDuration);
    if (!duration) return E_FAIL;
    switch (units) {
        case norvTimeUnitsMilliseconds: duration->put_Milliseconds(amount); break;
        case norvTimeUnitsSeconds: duration->put_Seconds(amount); break;
        case norvTimeUnitsMinutes: duration->put_Minutes(amount); break;
        case norvTimeUnitsHours: duration->put_Hours(amount); break;
        case norvTimeUnitsDays: duration->put_Days(amount); break;
        case norvTimeUnitsWeeks: duration->put_Weeks(amount); break;
        case norvTimeUnitsMonths: duration->put_Days(amount * 31); break;
        case norvTimeUnitsYears: duration->put_Days(amount * 365); break;
        // Decades and centuries include leap days, years do not: one decade is 3652 days, but ten
        // years are 3650. Results for different units therefore do not add up exactly.
        case norvTimeUnitsDecades: duration->put_Days(amount * 3652); break;
        case norvTimeUnitsCenturies: duration->put_Days(amount * 36524); break;
        case norvTimeUnitsQuarters: duration->put_Days(amount * 91.25); break;
        case norvTimeUnitsDekads: duration->put_Days(amount * 10); break;
        case norvTimeUnitsPentads: duration->put_Days(amount * 5); break;
        default: return S_FALSE;
    }
    return duration->get_Days(&days);
}

HRESULT GetTimeStamp(const wchar_t* file, int16_t latest, double* date) {
    if (!date) return E_POINTER;
    FILETIME time;
    if (!file || !*file) GetSystemTimeAsFileTime(&time);
    else {
        FILETIME creation;
        if (!GetFileTime(file, &creation, nullptr, &time)) return E_FAIL;
        // The high half must be widened before the shift; the two halves then compare as one
        // number.
        const auto ticks = [](const FILETIME& t) { return uint64_t(t.dwHighDateTime) << 32 | t.dwLowDateTime; };
        // A copied file often keeps its modification time but gets a new creation time, which is
        // then the later one.
        if (latest && ticks(creation) > ticks(time)) time = creation;
    }
    if (toDate(time, *date)) return S_OK;
    *date = 0;
    return E_FAIL;
}

// Fields are padded with zeros, so the strings sort by time: "20210714T031500250", or
// "2021-07-14T03:15:00.250" when extended.
String GetFormattedTime(int16_t extended) {
    SYSTEMTIME t;
    GetLocalTime(&t);
    return String().Format(extended ? L"%04lu-%02lu-%02luT%02lu:%02lu:%02lu.%03lu" : L"%04lu%02lu%02luT%02lu%02lu%02lu%03lu", t.wYear,
                           t.wMonth, t.wDay, t.wHour, t.wMinute, t.wSecond, t.wMilliseconds);
}

}
