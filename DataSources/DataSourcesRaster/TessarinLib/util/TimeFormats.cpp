/*
 * Picks a time format from the separators and length of a string, and rewrites slashed dates with
 * four-digit years and two-digit months and days.
 */
#include "util/TimeFormats.h"

inline namespace tessarin {

norvTimeStringFormat GetTimeValueFormat(const wchar_t* text) {
    const bool hasSlashes = DelimitedList(text, L"/", true).Count() >= 2, hasDashes = DelimitedList(text, L"-", true).Count() >= 2;
    const int32_t length = String(text).Length();
    if ((hasSlashes && hasDashes) || length < 5) return norvTimeYear;
    // With 19 characters one part is missing, with 10 four. From 25 on the division would turn
    // negative, hence the limit.
    const int32_t missingParts = length >= 20 ? 0 : (22 - length) / 3;  // one part less for every three missing characters
    return norvTimeStringFormat((hasSlashes ? norvTimeSlashedFraction : norvTimeDashedFraction) + missingParts);
}

String ValidateTimeValue(const wchar_t* text) {
    const DelimitedList parts(text, L" ", true);
    if (parts.Count() == 0) return String(text);
    const DelimitedList date(parts.Item(0), L"/", true);
    if (date.Count() == 0) return String();
    const auto twoDigits = [](const String& number) { return number.Length() == 2 ? number : L"0" + number; };
    String result = date.Item(0).Length() == 4 ? date.Item(0) : L"20" + date.Item(0);
    if (date.Count() == 1) return result;
    // At most three date parts and two further parts, such as a time and "PM", are kept. A year
    // alone has already returned without its time.
    for (int32_t i = 1; i < std::min(date.Count(), 3); ++i) result += L"/" + twoDigits(date.Item(i));
    for (int32_t i = 1; i < std::min(parts.Count(), 3); ++i) result += L" " + parts.Item(i);
    return result;
}

}
