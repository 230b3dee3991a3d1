/*
 * Pins down the string rules with tables of inputs and expected results, above all at the edges:
 * null, empty, blank and out-of-range texts. Output variables start with a recognisable value, so
 * the tests also show whether a failed call writes to them. Memory handed out by the raw pointer
 * overloads is released with delete[], as their callers have to do.
 */
#include "sar/foundation/SARUtilString.h"
#include <gtest/gtest.h>
#include <cmath>

TEST(SARUtilString, ReadsIntegers) {
    const struct {
        const char* text;
        int expected;  // -99: refused
    } cases[] = {{" 42 ", 42}, {"+7", 7}, {"1.9", 1}, {" 12.7", 12}, {"-3.", -3}, {"-.9", 0}, {".", 0}, {"-2147483648", INT32_MIN},
                 {"\t42", -99}, {"4 2", -99}, {"7-", -99}, {"-", -99}, {"1e3", -99}, {"1.2.3", -99}, {"2147483648", -99},
                 {"  ", -99}, {"", -99}, {nullptr, -99}};
    for (const auto& [text, expected] : cases) {
        // Starting at -99 lets one table column serve both checks: a refused text must return
        // false and leave the number as it was.
        int number = -99;
        EXPECT_EQ(SARUtilString::ToInteger(text, number), expected != -99) << (text ? text : "null");
        EXPECT_EQ(number, expected) << (text ? text : "null");
    }
    int64_t large = 0;
    EXPECT_TRUE(SARUtilString::ToInt64("9223372036854775807", large));
    EXPECT_EQ(large, INT64_MAX);
    // One more than the largest int64_t must be refused, not wrapped or cut off.
    EXPECT_FALSE(SARUtilString::ToInt64("9223372036854775808", large));
}

TEST(SARUtilString, ReadsDoubles) {
    const struct {
        const char* text;
        double expected;
    } cases[] = {{"3'5", 3.5}, {"1,5", 1.5}, {"-2.5E-3", -0.0025}, {"1e5.", 100000}, {" +.5 ", 0.5}, {"1e-400", 0},
                 {"1e400", NAN}, {"e5", NAN}, {".e5", NAN},
                 {"+e5", NAN}, {"1.2.3", NAN}, {"nan", NAN}, {"5-", NAN}, {"'", NAN}, {"+", NAN}, {"5e", NAN},
                 {"--5e3", NAN}, {"+-5e3", NAN}, {" ", NAN}, {nullptr, NAN}};
    for (const auto& [text, expected] : cases) {
        double number = 7;
        EXPECT_EQ(SARUtilString::ToDouble(text, number), !std::isnan(expected)) << (text ? text : "null");
        // NaN is unequal even to itself, so it needs its own check.
        if (std::isnan(expected)) EXPECT_TRUE(std::isnan(number)) << (text ? text : "null");
        else EXPECT_EQ(number, expected) << text;
    }
}

TEST(SARUtilString, Compares) {
    EXPECT_EQ(SARUtilString::Compare(nullptr, nullptr), 0);
    EXPECT_EQ(SARUtilString::Compare(nullptr, ""), -1);
    EXPECT_EQ(SARUtilString::Compare("", nullptr), 1);
    EXPECT_LT(SARUtilString::Compare("ab", "abc"), 0);
    // 0xC3 is 195 as an unsigned byte and follows "z", which is 122. As a signed char it would be
    // negative and come first.
    EXPECT_LT(SARUtilString::Compare("z", "\xC3\xA4"), 0);  // bytes are unsigned
    EXPECT_EQ(SARUtilString::Compare(true, "Sigma0", "SIGMA0"), 0);
    EXPECT_NE(SARUtilString::Compare(false, "Sigma0", "SIGMA0"), 0);
    EXPECT_TRUE(SARUtilString::Contains("abc", ""));
    EXPECT_FALSE(SARUtilString::Contains(nullptr, ""));
    EXPECT_FALSE(SARUtilString::StartWith("", "abc"));
    EXPECT_TRUE(SARUtilString::StartWith("ab", "abc"));
    EXPECT_TRUE(SARUtilString::EndWith("abc", "abc"));
    EXPECT_FALSE(SARUtilString::EndWith("xabc", "abc"));
    EXPECT_THROW(SARUtilString::EndWith(nullptr, "abc"), std::invalid_argument);
}

TEST(SARUtilString, SplitsAndTrims) {
    // The old entry must vanish, as tokens are replaced and not appended.
    std::vector<std::string> tokens{"old"};
    EXPECT_TRUE(SARUtilString::Tokenize(",;", ",a,;b c,", tokens));
    EXPECT_EQ(tokens, (std::vector<std::string>{"a", "b c"}));
    // Delimiters alone make no token, which counts as failure and also empties the list.
    EXPECT_FALSE(SARUtilString::Tokenize(",", ",,,", tokens));
    EXPECT_TRUE(tokens.empty());

    char** list = nullptr;
    size_t count = 0;
    ASSERT_TRUE(SARUtilString::Tokenize(",", "a,b", list, count));
    ASSERT_EQ(count, 2u);
    EXPECT_STREQ(list[1], "b");
    for (size_t i = 0; i < count; ++i) delete[] list[i];
    delete[] list;

    EXPECT_EQ(SARUtilString::Trim("  a b\t"), "a b");
    EXPECT_EQ(SARUtilString::Trim(L" \n"), L"");
    EXPECT_THROW(SARUtilString::Trim(static_cast<const char*>(nullptr)), std::invalid_argument);
    // Only the right end is trimmed, and the text itself is not changed. The pointer therefore
    // still shows " a " up to its null character, while the count of 2 covers " a".
    EXPECT_STREQ(SARUtilString::Trim(" a ", count, false, true), " a ");
    EXPECT_EQ(count, 2u);
    // Tabs alone do not start the trimming; one outer space does, and then the tab at the other
    // end goes too.
    for (const auto& [text, expected] : {std::pair{"\ta\t", "\ta\t"}, {" a\t", "a"}, {" ", ""}}) {
        char* trimmed = nullptr;
        SARUtilString::Trim(text, &trimmed);
        EXPECT_STREQ(trimmed, expected);
        delete[] trimmed;
    }
}

TEST(SARUtilString, WritesNumbersAndWideTexts) {
    EXPECT_EQ(SARUtilString::ToString(0.5, false, 3), "0.500");
    EXPECT_EQ(SARUtilString::ToString(0.5, true, 2), "5.00e-01");
    EXPECT_EQ(SARUtilString::ToString(1.0, false, -1), "1.00000000000000000000");
    EXPECT_EQ(SARUtilString::ToString(std::wstring(L"classifi\u00E9")), "classifi\xC3\xA9");  // no null character at the end
    // The count ends the text before its null character does.
    EXPECT_EQ(SARUtilString::ToString(L"abc", 2), "ab");
    EXPECT_EQ(SARUtilString::ToString(L"Name"_bstr), "Name");
    EXPECT_EQ(SARUtilString::ToWString("classifi\xC3\xA9"), L"classifi\u00E9");
}
