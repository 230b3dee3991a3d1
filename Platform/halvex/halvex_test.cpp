/*
 * Tests formatting, text codings, strings, lists, arrays, matrices and saturating conversions with
 * GoogleTest. Formats are checked on two paths: the helpers formatted and message pass a "..."
 * list, whose types come from the letters, while String().Format knows the types of its arguments.
 * The tests share no data, but the locale test changes a setting of the whole process and has to
 * put it back.
 */
#include <gmock/gmock.h>
#include <clocale>
#include "com/answer.h"
#include "com/variant.h"
#include "halvex/records.h"
#include "halvex/text.h"
#include "os/modules.h"

inline namespace tessarin {

namespace {

// Arguments must match their letters here, because FormatV reads the list by the letters alone.
String formatted(const wchar_t* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    String text;
    text.FormatV(format, arguments);
    va_end(arguments);
    return text;
}

String message(const wchar_t* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const String text = FormatMessageV(format, arguments);
    va_end(arguments);
    return text;
}

TEST(Formats, WriteTheFamilysLetters) {
    EXPECT_EQ(formatted(L"%s|%S|%hs|%5s|%-4s|%.2s", L"wide", "narrow", "é", L"ab", L"c", L"xyz"), L"wide|narrow|é|   ab|c   |xy");
    // 0x80004005 does not fit an int and is passed as unsigned; -1 under "%u" shows the same 32
    // bits as 4294967295.
    EXPECT_EQ(formatted(L"%ld %lu %lli %I64d %08X %u", -1, 4294967295u, int64_t(1) << 40, int64_t(-5), 0x80004005, -1),
              L"-1 4294967295 1099511627776 -5 80004005 4294967295");
    // The star takes 4 as the width and the next argument, 9, as the value.
    EXPECT_EQ(formatted(L"%.3lf %g %8.2f %-6d| %+d %c %% %*d", 1.0 / 3, 1e20, 2.5, 7, 8, L'é', 4, 9),
              L"0.333 1e+20     2.50 7     | +8 é %    9");
    EXPECT_EQ(formatted(L"%2!s! before %1!d!", 3, L"b"), L"b before 3");
    EXPECT_EQ(formatted(L"%s %S", nullptr, nullptr), L"(null) (null)");

    // The templated form knows the types: a wrong letter is not an error.
    const String text(L"text");
    // The value's type wins over the letter: "%ld" keeps all 64 bits of 1 << 40, "%s" writes the
    // number 12, and "%f" turns the integer 3 into 3.000000.
    EXPECT_EQ(String().Format(L"%s %S %d %ld %s %f %X", text, BString(L"b"), uint8_t(200), int64_t(1) << 40, 12, 3, E_FAIL),
              L"text b 200 1099511627776 12 3.000000 80004005");
    EXPECT_EQ(String(text).Format(L"%s%s", text, std::string("ü")), L"textü");
    // Missing arguments write "(null)", and the lone "%" at the end is dropped while the space
    // before it stays.
    EXPECT_EQ(String().Format(L"%s %d %"), L"(null) (null) ");
    EXPECT_EQ(String().Format(L"%999999999d", 1).Length(), 100'000);

    EXPECT_EQ(message(L"Cannot acquire a %1!s! lock on [%2!s!], %3!ld!%n", L"schema", L"t.tif", 5),
              L"Cannot acquire a schema lock on [t.tif], 5\n");
    EXPECT_EQ(message(L"%1 and %2%0 no more", L"a", L"b"), L"a and b");
    // The closing "!" is missing, so the message is malformed and gives no text.
    EXPECT_EQ(message(L"%1!s", L"a"), L"");
}

TEST(Formats, UseAPointUnderEveryLocale) {
    // Copied into a std::string, because later setlocale calls may overwrite the returned text.
    const std::string before = std::setlocale(LC_ALL, nullptr);
    for (const char* name : {"tr_TR.UTF-8", "de_DE.UTF-8", "C.UTF-8"}) {
        // Locales that are not installed are skipped, so what gets tested depends on the machine.
        if (!std::setlocale(LC_ALL, name)) continue;
        EXPECT_EQ(String().Format(L"%.2f", 1.5), L"1.50");
        EXPECT_EQ(Variant(1.5).Text(), L"1.5");
        EXPECT_EQ(double(Variant(L"1.5")), 1.5);
        EXPECT_EQ(String(L"1.5").AsDouble(), 1.5);
        // With a decimal comma the text reads as 1.5; otherwise the number stops at the comma and
        // is 1.
        if (*std::localeconv()->decimal_point == ',') EXPECT_EQ(String(L" 1,5 m").AsDouble(), 1.5);
        else EXPECT_EQ(String(L" 1,5 m").AsDouble(), 1);
        const std::string point = std::localeconv()->decimal_point;
        // Within guarded, strtod must accept "1.5" and towlower must know "Ä", whatever the locale
        // outside. The next check makes sure that the outer locale is back afterwards.
        EXPECT_EQ(guarded([] { return std::strtod("1.5", nullptr) == 1.5 && std::towlower(L'Ä') == L'ä' ? S_OK : S_FALSE; }), S_OK);
        EXPECT_EQ(std::localeconv()->decimal_point, point);
    }
    std::setlocale(LC_ALL, before.c_str());
}

TEST(Codings, ComeBackAndKeepNamesApart) {
    for (const wchar_t* text : {L"", L"plain", L"Straße Ünïcode", L"地図", L"\U0001F5FA map"}) {
        EXPECT_EQ(String816(String816Helper::convert(text)), text);
        const std::u16string units = ToUtf16(text);
        // U+1F5FA takes two UTF-16 units, so the length has to count units, not characters.
        EXPECT_EQ(units.size(), Utf16Length(text));
        EXPECT_EQ(FromUtf16(units.data(), uint32_t(units.size())), text);
    }
    // Latin-1 bytes, an overlong form, half a character, an encoded surrogate: each byte becomes a character.
    EXPECT_EQ(String816("\xE9t\xE9"), L"été");
    // Two names that differ only in an invalid byte must stay different; one common replacement
    // character would merge them.
    EXPECT_NE(String816("a\xE9"), String816("a\xE8"));
    EXPECT_EQ(String816("\xC0\xAF").Length(), 2);
    // These are the first two of the three bytes of "地".
    EXPECT_EQ(String816("\xE5\x9C").Length(), 2);
    EXPECT_EQ(String816("\xED\xA0\x80").Length(), 3);
    EXPECT_EQ(UTF8Util::UrlEncodeValue(L"a b/é~"), L"a%20b%2F%C3%A9~");
}

TEST(Strings, FindCutAndReplace) {
    String text(L"  s1a-iw-GRD-vv_1 ");
    EXPECT_TRUE(text.FindWholeWord(L"VV"));
    EXPECT_FALSE(text.FindWholeWord(L"gr"));
    // Trim changes text itself, so the index 7 and the checks below refer to the string without
    // its outer spaces.
    EXPECT_EQ(text.Trim().FindNoCase(L"grd"), 7);
    EXPECT_EQ(text.Replace(L"-", L"--"), 3);
    EXPECT_EQ(text, L"s1a--iw--GRD--vv_1");
    // Mid(5, 2) is "iw" and Right(1) is "1"; the negative count and the start beyond the end add
    // nothing.
    EXPECT_EQ(text.Mid(5, 2) + text.Right(1) + text.Left(-3) + text.Mid(90), L"iw1");
    EXPECT_TRUE(text.BeginsWithNoCase(L"S1A") && !text.BeginsWithNoCase(L"S1A--iw--GRD--vv_123"));
    EXPECT_EQ(String(L"ÄÖ").MakeLower(), L"äö");
    EXPECT_TRUE(String().IsNull() && String(L"").IsEmpty() && !String(L"").IsNull());
    EXPECT_EQ(String(L" -12x").AsLong(), -12);
    EXPECT_EQ(String(L"99999999999").AsLong(), 0);
}

TEST(Lists, SplitInLinearTime) {
    const auto items = [](const DelimitedList& list) { return std::vector<String>(list.begin(), list.end()); };
    using testing::ElementsAre;
    EXPECT_THAT(items(DelimitedList(L" a ;; b,", L";,")), ElementsAre(L"a", L"b"));
    // Without tidying, spaces stay, and the empty items between ";;" and behind the last ";"
    // count: four in all.
    EXPECT_THAT(items(DelimitedList(L" a ;;b;", L";", false, false)), ElementsAre(L" a ", L"", L"b", L""));
    EXPECT_EQ(DelimitedList(L"", L";", false, false).Count(), 0);
    EXPECT_THROW(DelimitedList(L"a", L";").Item(1), std::out_of_range);

    std::wstring numbers;
    // Enough items that rescanning from the start for each one would be noticeably slow. The last
    // blank adds no item, since tidy drops empty ones.
    for (int i = 0; i < 200'000; ++i) numbers += std::to_wstring(i) + L" ";
    const DelimitedList list(numbers.c_str(), L' ');
    EXPECT_EQ(list.Count(), 200'000);
    EXPECT_EQ(list.Item(123'456).AsLong(), 123'456);
}

TEST(Arrays, GrowAndRefuse) {
    BaseArray<int32_t> numbers;
    numbers.Append(1);
    EXPECT_EQ(numbers.Capacity(), 16);
    for (int i = 2; i <= 17; ++i) numbers.Append(numbers[0] * i);
    EXPECT_EQ(numbers.Capacity(), 25);
    // The argument refers to an element of the same array, which the insertion itself moves. After
    // this, 17 stands before 1, and Remove(1) takes out the 1.
    numbers.Insert(0, numbers[16]);
    numbers.Remove(1);
    EXPECT_THAT(std::vector<int32_t>(numbers.begin(), numbers.begin() + 3), testing::ElementsAre(17, 2, 3));
    EXPECT_THROW(numbers.Insert(99, 0), std::out_of_range);

    int32_t room[2]{5, 0};
    // The array works in the caller's buffer: 6 lands in room[1], and with both places taken it
    // cannot grow and throws.
    BaseArray<int32_t> wrapped(room, 1, 2);
    wrapped.Append(6);
    EXPECT_EQ(room[1], 6);
    EXPECT_THROW(wrapped.Append(7), std::runtime_error);
    EXPECT_THROW(BaseArray<int32_t>().Remove(0), std::runtime_error);

    BaseArray<Variant> values;
    for (int i = 0; i < 20; ++i) values.Append(Variant(L"text"));
    // The copy must own its elements, as the original is cleared before the copy is read.
    const BaseArray<Variant> copy = values;
    values.Clear();
    EXPECT_EQ(copy[19].Text(), L"text");
}

TEST(Matrices, InvertWhateverTheScale) {
    Matrix matrix(2, 2), inverse(2, 2);
    // The determinant is 3e16 - 1e16 = 2e16, so the inverse holds 1e16 / 2e16 = 0.5 and 3 / 2e16 =
    // 1.5e-16. A fixed threshold for small pivots could fail on such a range.
    matrix(0, 0) = 1e16; matrix(0, 1) = 1;
    matrix(1, 0) = 1e16; matrix(1, 1) = 3;
    ASSERT_TRUE(matrix.Inverse(inverse));
    EXPECT_NEAR(inverse(1, 1), 0.5, 1e-12);
    EXPECT_NEAR(inverse(0, 0) * 1e16, 1.5, 1e-12);
    Matrix singular(3, 3);
    // The rows 0.1 to 0.9 are linearly dependent, but tenths are inexact in binary, so elimination
    // may leave a tiny remainder instead of 0.
    for (int i = 0; i < 9; ++i) singular(i / 3, i % 3) = (i + 1) / 10.0;
    // Source and target are the same matrix here, and a failed inversion must leave it unchanged.
    EXPECT_FALSE(singular.Inverse(singular));
    EXPECT_EQ(singular(2, 2), 0.9);
}

TEST(Numbers, Saturate) {
    // Fractions are cut toward zero, so -2.9 gives -2 and not -3.
    EXPECT_EQ(saturated<int32_t>(-2.9), -2);
    EXPECT_EQ(saturated<uint8_t>(300), 255);
    EXPECT_EQ(saturated<int64_t>(1e30), INT64_MAX);
    EXPECT_EQ(saturated<int32_t>(NAN), 0);
}

}

}
