#include <chrono>
#include <cmath>
#include <cwctype>
#include "objects/property/ValueObject.h"
#include "objects/property/dates.h"

inline namespace tessarin {

namespace {

using std::chrono::sys_days;

constexpr int64_t microsecondsADay = 86400LL * 1000000;
constexpr sys_days epoch{std::chrono::year(1899) / 12 / 30};

bool isDigit(wchar_t character) { return character >= L'0' && character <= L'9'; }

struct Fields {
    int32_t year = 1899, month = 12, day = 30, hour = 0, minute = 0, second = 0, microsecond = 0;
    friend bool operator==(const Fields&, const Fields&) = default;

    bool isValid() const {
        return year >= 100 && year <= 9999 && month >= 1 && month <= 12 && day >= 1 && day <= 31 && date().ok() && hour >= 0 && hour < 24
               && minute >= 0 && minute < 60 && second >= 0 && second < 60;
    }
    std::chrono::year_month_day date() const { return std::chrono::year(year) / month / day; }
    int64_t ticks() const {   // microseconds since `epoch`; the date must exist
        return (sys_days(date()) - epoch).count() * microsecondsADay + ((hour * 60 + minute) * 60LL + second) * 1000000 + microsecond;
    }
    static Fields at(int64_t ticks) {
        const int64_t days = ticks >= 0 ? ticks / microsecondsADay : -((microsecondsADay - 1 - ticks) / microsecondsADay),
                      rest = ticks - days * microsecondsADay;
        const std::chrono::year_month_day date = epoch + std::chrono::days(days);
        const int32_t seconds = int32_t(rest / 1000000);
        return {int(date.year()), int32_t(unsigned(date.month())), int32_t(unsigned(date.day())), seconds / 3600, seconds / 60 % 60,
                seconds % 60,     int32_t(rest % 1000000)};
    }
};

// Reads a text from left to right.
class Scanner {
public:
    explicit Scanner(const wchar_t* text) : position(text ? text : L"") { skipSpace(); }
    bool atEnd() { skipSpace(); return !*position; }
    bool skipSpace() {
        const wchar_t* from = position;
        while (std::iswspace(*position)) ++position;
        return position != from;
    }
    bool take(wchar_t character) { return *position == character ? ++position, true : false; }
    bool takeAny(const wchar_t* characters) { return *position && std::wcschr(characters, *position) ? ++position, true : false; }
    wchar_t next() const { return *position; }
    int32_t digits() const {   // how many follow
        int32_t count = 0;
        while (isDigit(position[count])) ++count;
        return count;
    }
    bool number(int32_t minDigits, int32_t maxDigits, int32_t& value) {
        const int32_t count = digits();
        if (count < minDigits || count > maxDigits) return false;
        return exactly(count, value);
    }
    bool exactly(int32_t count, int32_t& value) {
        if (count > 9 || digits() < count) return false;
        value = 0;
        for (; count > 0; --count) value = value * 10 + (*position++ - L'0');
        return true;
    }
    bool fraction(int32_t count, int32_t& microseconds) {   // count digits, truncated to microseconds
        if (count < 1 || digits() < count) return false;
        microseconds = 0;
        for (int32_t i = 0; i < std::max(count, 6); ++i) {
            const int32_t digit = i < count ? *position++ - L'0' : 0;
            if (i < 6) microseconds = microseconds * 10 + digit;
        }
        return true;
    }
private:
    const wchar_t* position;
};

// "17:05", "17:05:10.123456", "5:05:10 PM", each optionally followed by "Z", "+02:00" or "-0330". The offset is in minutes east of UTC.
bool parseTimeOfDay(Scanner& scan, Fields& fields, int32_t& offset) {
    if (!scan.number(1, 2, fields.hour) || !scan.take(L':') || !scan.number(2, 2, fields.minute)) return false;
    if (scan.take(L':') && !scan.number(2, 2, fields.second)) return false;
    if (scan.take(L'.') && !scan.fraction(scan.digits(), fields.microsecond)) return false;
    scan.skipSpace();
    const bool afternoon = scan.takeAny(L"Pp");
    if (afternoon || scan.takeAny(L"Aa")) {
        if (!scan.takeAny(L"Mm") || fields.hour < 1 || fields.hour > 12) return false;
        fields.hour = fields.hour % 12 + (afternoon ? 12 : 0);
        scan.skipSpace();
    }
    if (scan.takeAny(L"Zz")) return true;
    const bool west = scan.next() == L'-';
    if (!scan.takeAny(L"+-")) return true;
    int32_t hours = 0, minutes = 0;
    if (!scan.exactly(2, hours)) return false;
    scan.take(L':');
    if (!scan.number(2, 2, minutes) || hours > 14 || minutes > 59) return false;
    offset = (hours * 60 + minutes) * (west ? -1 : 1);
    return true;
}

bool parseFree(const wchar_t* text, Fields& fields, int32_t& offset) {
    Scanner scan(text);
    if (scan.digits() == 4) {
        scan.exactly(4, fields.year);
        const wchar_t separator = scan.next();
        if (!scan.takeAny(L"-/") || !scan.number(1, 2, fields.month) || !scan.take(separator) || !scan.number(1, 2, fields.day))
            return false;
    } else if (!scan.number(1, 2, fields.month) || !scan.take(L'/') || !scan.number(1, 2, fields.day) || !scan.take(L'/')
               || !scan.number(4, 4, fields.year))
        return false;
    if (scan.take(L'T') || (scan.skipSpace() && scan.next())) {   // a "T" must be followed by a time of day
        if (!parseTimeOfDay(scan, fields, offset)) return false;
    }
    return scan.atEnd();
}

// A run of y, M, d, h, m or s matches as many digits, a second run of s the fraction of the second. In the standard formats the fraction
// may have any number of digits, the hour may follow a "T", a space or, in formats without separators, nothing, and a "T" at the end is
// ignored.
bool parsePicture(const wchar_t* text, const wchar_t* picture, bool isStandard, Fields& fields) {
    Scanner scan(text);
    bool hasSecond = false;
    while (*picture) {
        const wchar_t letter = *picture;
        int32_t run = 0;
        while (*picture == letter) ++picture, ++run;
        int32_t* const field = letter == L'y'   ? &fields.year
                               : letter == L'M' ? &fields.month
                               : letter == L'd' ? &fields.day
                               : letter == L'h' ? &fields.hour
                               : letter == L'm' ? &fields.minute
                               : letter == L's' ? &fields.second
                                                : nullptr;
        if (letter == L's' && std::exchange(hasSecond, true)) {
            if (!scan.fraction(isStandard ? scan.digits() : run, fields.microsecond)) return false;
        }
        else if (field) {
            if (isStandard && letter == L'h') scan.takeAny(L"T ");   // the separator, which a space in the format only checks
            if (!scan.exactly(run, *field)) return false;
        }
        else if (isStandard && letter == L' ') {
            if (scan.next() != L'T' && scan.next() != L' ') return false;
        }
        else for (; run > 0; --run) if (!scan.take(letter)) return false;
    }
    if (isStandard) scan.take(L'T');
    return scan.atEnd();
}

constexpr const wchar_t* standardForms[] = {
    L"yyyy/MM/dd hh:mm:ss.s", L"yyyy/MM/dd hh:mm:ss", L"yyyy/MM/dd hh:mm", L"yyyy/MM/dd hh", L"yyyy/MM/dd", L"yyyy/MM",
    L"yyyy-MM-dd hh:mm:ss.s", L"yyyy-MM-dd hh:mm:ss", L"yyyy-MM-dd hh:mm", L"yyyy-MM-dd hh", L"yyyy-MM-dd", L"yyyy-MM",
    L"yyyyMMddhhmmss.s", L"yyyyMMddhhmmss", L"yyyyMMddhhmm", L"yyyyMMddhh", L"yyyyMMdd", L"yyyyMM", L"yyyy"};

std::wstring digitsOf(int32_t value, int32_t width) {
    std::wstring text(width, L'0');
    for (int32_t i = width - 1; i >= 0; --i, value /= 10) text[i] = wchar_t(L'0' + value % 10);
    return text;
}

std::wstring writePicture(const wchar_t* picture, const Fields& fields) {
    std::wstring text;
    bool hasSecond = false;
    while (*picture) {
        const wchar_t letter = *picture;
        int32_t run = 0;
        while (*picture == letter) ++picture, ++run;
        switch (letter) {
            case L'y': text += digitsOf(fields.year, run); break;
            case L'M': text += digitsOf(fields.month, run); break;
            case L'd': text += digitsOf(fields.day, run); break;
            case L'h': text += digitsOf(fields.hour, run); break;
            case L'm': text += digitsOf(fields.minute, run); break;
            case L's':
                if (std::exchange(hasSecond, true)) {
                    text += digitsOf(fields.microsecond, 6);
                    text.erase(std::max(text.find_last_not_of(L'0'), text.size() - 6) + 1);   // removes trailing zeros, but keeps one digit
                }
                else text += digitsOf(fields.second, run);
                break;
            default: text.append(run, letter);
        }
    }
    return text;
}

class Time final : public PersistentObject<Time, ITime> {
public:
    static constexpr GUID classId = CLSID_Time;
    bool equals(const Time& other) const { return fields == other.fields; }
    HRESULT save(IStream* stream) const {
        for (const int32_t value : {fields.year, fields.month, fields.day, fields.hour, fields.minute, fields.second, fields.microsecond})
            RETURN_IF_FAILED(HxStreamWrite(stream, value));
        return S_OK;
    }
    HRESULT load(IStream* stream) {
        for (int32_t* value : {&fields.year, &fields.month, &fields.day, &fields.hour, &fields.minute, &fields.second, &fields.microsecond})
            RETURN_IF_FAILED(HxStreamRead(stream, *value));
        return fields.microsecond >= 0 && fields.microsecond < 1000000 ? S_OK : E_FAIL;
    }

    HRESULT put_Year(int32_t year) override { fields.year = year; return S_OK; }
    HRESULT put_Month(int32_t month) override { fields.month = month; return S_OK; }
    HRESULT put_Day(int32_t day) override { fields.day = day; return S_OK; }
    HRESULT put_Hour(int32_t hour) override { fields.hour = hour; return S_OK; }
    HRESULT put_Minute(int32_t minute) override { fields.minute = minute; return S_OK; }
    HRESULT put_Second(int32_t second) override { fields.second = second; fields.microsecond = 0; return S_OK; }

    HRESULT get_Month(int32_t* month) override { return answer(fields.month, month); }
    HRESULT get_Day(int32_t* day) override { return answer(fields.day, day); }
    HRESULT get_DayOfYear(int32_t* day) override { return fields.isValid() ? answer(dayOfYear() + 1, day) : E_INVALIDARG; }
    HRESULT GetWeek(int32_t firstWeekday, int32_t* week) override {
        if (!fields.isValid()) return E_INVALIDARG;
        // The week belongs to the year that holds its fourth day.
        const sys_days day = fields.date();
        const int32_t weekday = int32_t(std::chrono::weekday(day).c_encoding());
        const sys_days fourthDay = day + std::chrono::days(3 - ((weekday - firstWeekday) % 7 + 7) % 7);
        const std::chrono::year_month_day date = fourthDay;
        return answer(int32_t((fourthDay - sys_days(date.year() / 1 / 1)).count() / 7 + 1), week);
    }

    HRESULT put_Value(double date) override {
        if (!(date > -657435 && date < 2958466)) return E_INVALIDARG;
        const double day = std::trunc(date);
        const int64_t ticks = int64_t(day) * microsecondsADay + std::llround(std::fabs(date - day) * microsecondsADay);
        const Fields newFields = Fields::at(ticks);
        if (!newFields.isValid()) return E_INVALIDARG;
        fields = newFields;
        return S_OK;
    }
    HRESULT get_Value(double* date) override {
        if (!date) return E_POINTER;
        if (!fields.isValid()) return E_INVALIDARG;
        const int64_t ticks = fields.ticks(), days = (sys_days(fields.date()) - epoch).count();
        const double time = double(ticks - days * microsecondsADay) / microsecondsADay;
        *date = days < 0 ? double(days) - time : double(days) + time;
        return S_OK;
    }

    HRESULT Parse(BSTR text, int32_t* offset) override {
        if (offset) *offset = 0;
        Fields newFields{1899, 1, 1};
        int32_t zone = 0;
        if (!parseFree(text, newFields, zone) || !newFields.isValid()) return E_INVALIDARG;
        fields = newFields;
        if (offset) *offset = zone;
        return S_OK;
    }
    HRESULT ParseFormat(BSTR text, norvTimeStringFormat format) override {
        return format >= 0 && size_t(format) < std::size(standardForms) ? parse(text, standardForms[format], true) : E_INVALIDARG;
    }
    HRESULT ParsePicture(BSTR text, BSTR picture) override { return parse(text, picture ? picture : L"", false); }
    HRESULT ToText(int32_t form, BSTR* text) override {
        if (!text) return E_POINTER;
        *text = nullptr;
        if (form < 0 || size_t(form) >= std::size(standardForms) || !fields.isValid()) return E_INVALIDARG;
        return guarded([&] {
            Fields outputFields = fields;
            const wchar_t* picture = form == 0 ? (fields.microsecond ? L"yyyy-MM-ddThh:mm:ss.s" : L"yyyy-MM-ddThh:mm:ss")
                                               : standardForms[form];
            const bool roundsToSecond = form == norvTimeSlashedSecond || form == norvTimeDashedSecond || form == norvTimeCompactSecond;
            if (roundsToSecond) {
                const Fields roundedFields = Fields::at(fields.ticks() + 500000);
                if (roundedFields.isValid()) outputFields = roundedFields;
            }
            *text = SysAllocString(writePicture(picture, outputFields).c_str());
            if (!*text) throw std::bad_alloc();
        });
    }
    HRESULT ShiftMinutes(int32_t minutes) override {
        if (!fields.isValid()) return E_INVALIDARG;
        const Fields newFields = Fields::at(fields.ticks() + minutes * 60000000LL);
        if (!newFields.isValid()) return E_INVALIDARG;
        fields = newFields;
        return S_OK;
    }

private:
    int32_t dayOfYear() const { return int32_t((sys_days(fields.date()) - sys_days(fields.date().year() / 1 / 1)).count()); }
    HRESULT parse(const wchar_t* text, const wchar_t* picture, bool isStandard) {
        Fields newFields{1899, 1, 1};
        if (!parsePicture(text, picture, isStandard, newFields) || !newFields.isValid()) return E_INVALIDARG;
        fields = newFields;
        return S_OK;
    }
    Fields fields;
};

class TimeDuration final : public ComObject<TimeDuration, ITimeDuration> {
public:
    HRESULT put_Milliseconds(double amount) override { days = amount / 86400000; return S_OK; }
    HRESULT put_Seconds(double amount) override { days = amount / 86400; return S_OK; }
    HRESULT put_Minutes(double amount) override { days = amount / 1440; return S_OK; }
    HRESULT put_Hours(double amount) override { days = amount / 24; return S_OK; }
    HRESULT put_Days(double amount) override { days = amount; return S_OK; }
    HRESULT put_Weeks(double amount) override { days = amount * 7; return S_OK; }
    HRESULT get_Days(double* amount) override { return answer(days, amount); }
private:
    double days = 0;
};

const RegisterClass<Time> timeClass{CLSID_Time, L"Time"};
const RegisterClass<TimeDuration> durationClass{CLSID_TimeDuration, L"TimeDuration"};

}

}
