/*
 * Tests property sets, arrays, shared stores and dates through their COM interfaces, with objects
 * created by class identifier. Several tests save an object to a memory stream, load it again and
 * compare, so they cover the stream format together with the object. Others pin down what callers
 * rely on at the edges: which error comes back, whether an output changes on failure, and which
 * interfaces a class answers. The threaded tests let workers use the same data at once and join
 * them before that data goes away.
 */
#include <gtest/gtest.h>
#include <cmath>
#include <thread>
#include "Modules/testing/testing.h"
#include "objects/property/fields.h"
#include "platform.h"

inline namespace tessarin {

namespace {

using testing_support::create;

// Uses EXPECT rather than ASSERT because ASSERT can only be used in functions that return void.
// After a failure the result may therefore be null.
template <class T> ComPtr<T> saveAndLoad(IUnknown* object) {
    ComPtr<IObjectStream> stream;
    EXPECT_EQ(CreateMemoryStream(nullptr, &stream, 1), S_OK);
    EXPECT_EQ(SaveObject(object, stream.get(), 0), S_OK);
    // Loading starts at the current position, which is behind the saved bytes until the stream is
    // rewound.
    stream->Seek(0, 0, nullptr);
    ComPtr<T> loaded;
    EXPECT_EQ(LoadObject(stream.get(), loaded), S_OK);
    return loaded;
}
// Drops the HRESULT, so a missing property simply shows up as an empty value.
Variant get(IPropertySet* set, const wchar_t* name) {
    Variant value;
    set->GetProperty(const_cast<BSTR>(name), value.Out());
    return value;
}

TEST(PropertySet, KeepsOrderSpellingAndTypes) {
    const auto set = create<IPropertySet>(CLSID_PropertySet);
    // One value for each type whose exact VARTYPE or content is checked below, and a property
    // whose name is the empty string.
    const std::pair<const wchar_t*, Variant> values[] = {{L"Unit", L"Amplitude"}, {L"Swath", int32_t(3)}, {L"Zero", 0.0},
                                                         {L"Flag", true},         {L"Half", 0.5f},        {L"", L""}};
    for (const auto& [name, value] : values) ASSERT_EQ(set->SetProperty(const_cast<BSTR>(name), value), S_OK);
    // Replaces the value of Swath, and its type from number to text, but must keep its position
    // and its first spelling. It adds no entry, hence 6 + 100 = 106 properties below.
    ASSERT_EQ(set->SetProperty(L"SWATH"_bstr, Variant(L"IW1")), S_OK);
    // long enough for the hash table
    for (int i = 0; i < 100; ++i) ASSERT_EQ(set->SetProperty(BString((L"n" + std::to_wstring(i)).c_str()), Variant(int32_t(i))), S_OK);

    // The same checks run on the original and on a saved and loaded set, so the stream must
    // preserve order, spelling and types too.
    for (const ComPtr<IPropertySet>& each : {set, saveAndLoad<IPropertySet>(set.get())}) {
        int32_t count = 0;
        each->get_Count(&count);
        EXPECT_EQ(count, 106);
        Variant names, all;
        ASSERT_EQ(each->GetAllProperties(names.Out(), all.Out()), S_OK);
        BString second;
        const int32_t index = 1;
        SafeArrayGetElement(names.parray, &index, &second);
        EXPECT_EQ(second, L"Swath");
        EXPECT_EQ(get(each.get(), L"sWaTh"), Variant(L"IW1"));
        EXPECT_EQ(get(each.get(), L"zero").vt, VT_R8);
        EXPECT_EQ(get(each.get(), L"half").vt, VT_R4);
        EXPECT_EQ(get(each.get(), L"flag").vt, VT_BOOL);
        // A null name stands for the empty name.
        EXPECT_EQ(get(each.get(), nullptr), Variant(L""));
        EXPECT_EQ(get(each.get(), L"N77"), Variant(int32_t(77)));
        // Starts with a text, so that the check for an empty value cannot pass by accident.
        Variant missing(L"x");
        EXPECT_EQ(each->GetProperty(L"missing"_bstr, missing.Out()), E_FAIL);
        EXPECT_TRUE(missing.IsEmpty());
    }
    EXPECT_EQ(set->RemoveProperty(L"SWATH"_bstr), S_OK);
    EXPECT_EQ(set->RemoveProperty(L"SWATH"_bstr), S_FALSE);
    // n99 stands behind the removed entry, so lookup by name must still work after a removal
    // further ahead.
    EXPECT_EQ(get(set.get(), L"n99"), Variant(int32_t(99)));
}

// The copy must have its own inner set but share the pixel block, which is not among the kinds of
// object that deepCopy copies.
TEST(PropertySet, CopiesNestedSetsAndSharesOtherObjects) {
    const auto set = create<IPropertySet>(CLSID_PropertySet), inner = create<IPropertySet>(CLSID_PropertySet);
    const auto block = create<IPixelBlock>(CLSID_PixelBlock);
    inner->SetProperty(L"a"_bstr, Variant(int32_t(1)));
    set->SetProperty(L"inner"_bstr, Variant(inner));
    set->SetProperty(L"block"_bstr, Variant(block));
    ComPtr<IClone> copy;
    ASSERT_EQ(query<IClone>(set)->Clone(&copy), S_OK);
    VARIANT_BOOL equal = 0;
    set->IsEqual(query<IPropertySet>(copy).get(), &equal);
    EXPECT_TRUE(equal);
    // Changes the original's inner set only. If the copy shared it, the two would still be equal.
    inner->SetProperty(L"a"_bstr, Variant(int32_t(2)));
    set->IsEqual(query<IPropertySet>(copy).get(), &equal);
    EXPECT_FALSE(equal);
    EXPECT_TRUE(sameObject(get(query<IPropertySet>(copy).get(), L"block").punkVal, block.get()));
    // A block cannot be saved: it is read back as a null object.
    const Variant saved = get(saveAndLoad<IPropertySet>(set.get()).get(), L"block");
    EXPECT_EQ(saved.vt, VT_UNKNOWN);
    EXPECT_EQ(saved.punkVal, nullptr);
}

// The set is reached again inside its own Clone before any copy has been kept, so the nesting
// limit has to end the descent with an error.
TEST(PropertySet, ThatHoldsItselfFailsInsteadOfDescendingForEver) {
    const auto set = create<IPropertySet>(CLSID_PropertySet);
    set->SetProperty(L"self"_bstr, Variant(set));
    ComPtr<IClone> copy;
    EXPECT_LT(query<IClone>(set)->Clone(&copy), 0);
    // Breaks the reference cycle; the set would otherwise hold itself and never be released.
    set->RemoveProperty(L"self"_bstr);
}

// Forty levels stand for 2^40 elements.
TEST(PropertySet, ListsThatHoldOneAnotherTwiceAreCopiedAndCompared) {
    // Each new list holds the previous one twice, starting with two null elements. Forty objects
    // are enough, but a walk that forgets what it has seen doubles its work at each level.
    const auto made = [] {
        ComPtr<IArray> list;
        for (int level = 0; level < 40; ++level) {
            const auto outer = create<IArray>(CLSID_PersistableArray);
            for (int i = 0; i < 2; ++i) outer->Add(list.get());
            list = outer;
        }
        return list;
    };
    const auto set = create<IPropertySet>(CLSID_PropertySet);
    set->SetProperty(L"list"_bstr, Variant(made()));
    ComPtr<IPropertySet> copy;
    // Copying, comparing and saving can finish in reasonable time only if each shared list is
    // handled once.
    ASSERT_EQ(CloneAs(set.get(), &copy), S_OK);
    VARIANT_BOOL equal = VARIANT_FALSE;
    EXPECT_EQ(set->IsEqual(copy.get(), &equal), S_OK);
    EXPECT_TRUE(equal);
    EXPECT_TRUE(saveAndLoad<IPropertySet>(set.get()));
    ComPtr<IRasterJSONConverter> json;
    ASSERT_EQ(HxCreateInstance(CLSID_RasterJSONConverter, json), S_OK);
    const auto object = create<IJSONObject>(CLSID_JSONObject);
    // JSON text has no references, so shared lists would have to be written out again at each
    // place. An error is expected instead.
    EXPECT_LT(json->WriteObject(query<IJSONObjectEx>(object).get(), L"list"_bstr, made().get()), 0);
}

// Workers 0 and 1 write while 2 and 3 read. The results are not checked, as they depend on timing;
// the test is that nothing crashes or hangs.
TEST(PropertySet, IsReadWhileOthersWrite) {
    const auto set = create<IPropertySet>(CLSID_PropertySet);
    std::vector<std::thread> threads;
    for (int worker = 0; worker < 4; ++worker)
        threads.emplace_back([&, worker] {
            for (int i = 0; i < 20000; ++i) {
                const BString name((L"n" + std::to_wstring(i % 30)).c_str());
                // One round in seven removes. As 7 and 30 have no common factor, each of the 30
                // names is both set and removed in the course of 210 rounds.
                if (worker < 2) i % 7 ? set->SetProperty(name, Variant(String(L"text") + String(name))) : set->RemoveProperty(name);
                else if (i % 100) get(set.get(), name);
                else {
                    Variant names, values;
                    set->GetAllProperties(names.Out(), values.Out());
                }
            }
        });
    // The workers refer to the local set, so they must end before it goes out of scope. Destroying
    // a thread that was not joined would also end the program.
    for (std::thread& thread : threads) thread.join();
}

TEST(Arrays, OutsideTheArrayTheTargetStays) {
    const auto texts = create<IStringArray>(CLSID_StringArray);
    const auto numbers = create<IDoubleArray>(CLSID_DoubleArray);
    const auto objects = create<IArray>(CLSID_ObjectArray);
    // With one element in numbers and none in texts, index 1 is just past the end of the first and
    // -1 is before both.
    numbers->Add(7.5);
    double number = 1;
    BSTR text = nullptr;
    for (const int32_t index : {-1, 1}) {
        EXPECT_EQ(numbers->get_Element(index, &number), E_INVALIDARG);
        EXPECT_EQ(texts->get_Element(index, &text), E_INVALIDARG);
    }
    EXPECT_EQ(number, 1);
    // Unlike the numbers above, an object output is set to null on failure. The pointer is
    // borrowed and holds no reference, so get_Element must overwrite it without releasing it.
    IUnknown* object = numbers.get();
    EXPECT_EQ(objects->get_Element(0, &object), E_INVALIDARG);
    EXPECT_EQ(object, nullptr);
}

TEST(Arrays, PersistWithNestedContent) {
    const auto list = create<IArray>(CLSID_PersistableArray);
    const auto numbers = create<ILongArray>(CLSID_LongArray);
    // The values run from -5 to 99994. The count is above the 65536 elements that readField for
    // vectors reads in its first part.
    for (int32_t i = 0; i < 100000; ++i) numbers->Add(i - 5);
    const auto values = create<IVariantArray>(CLSID_VariantArray);
    values->Add(Variant(L"100"));
    values->Add(Variant(numbers));
    list->Add(values.get());
    list->Add(nullptr);
    // The same object as inside values, so the stream meets it twice.
    list->Add(numbers.get());
    const auto loaded = saveAndLoad<IArray>(list.get());
    // none starts with an object, so the check for null cannot pass because the pointer was never
    // written.
    ComPtr<IUnknown> first, none(numbers.get()), third;
    loaded->get_Element(0, &first);
    loaded->get_Element(1, &none);
    loaded->get_Element(2, &third);
    EXPECT_FALSE(none);
    Variant text, nested;
    query<IVariantArray>(first)->get_Element(0, text.Out());
    query<IVariantArray>(first)->get_Element(1, nested.Out());
    EXPECT_EQ(text, Variant(L"100"));
    EXPECT_TRUE(sameObject(nested.punkVal, third.get()));   // one object stays one
    const int32_t* data = nullptr;
    int32_t count = 0;
    ASSERT_EQ(query<ILongArray>(third)->GetData(&data, &count), S_OK);
    ASSERT_EQ(count, 100000);
    EXPECT_EQ(data[99999], 99994);
}

TEST(Arrays, ADamagedCountFailsWithoutTakingMemory) {
    const auto stream = create<IMemoryBlobStream>(CLSID_MemoryBlobStream);
    // A count of 4294967280, followed by only eight bytes of data. As doubles that many elements
    // would need about 34 GB.
    HxStreamWrite(stream.get(), uint32_t(0xFFFFFFF0));
    HxStreamWrite(stream.get(), 1.0);
    for (const GUID& clsid :
         {CLSID_DoubleArray, CLSID_LongArray, CLSID_StringArray, CLSID_VariantArray, CLSID_ObjectArray, CLSID_UniqueValues}) {
        stream->Seek(0, 0, nullptr);
        EXPECT_LT(create<IPersistStream>(clsid)->Load(stream.get()), 0);
    }
}

// Callers distinguish them by their interfaces.
TEST(Arrays, AnswerOnlyTheirOwnInterfaces) {
    // Code that chooses by interface depends on these answers. In areEqual, for example, whatever
    // answers IPropertySet is compared as a property set, so an added interface can change how an
    // object is treated.
    EXPECT_FALSE(query<IArray>(create<IPropertySet>(CLSID_PropertySet)));
    EXPECT_FALSE(query<IVariantArray>(create<IPropertySet>(CLSID_PropertySet)));
    EXPECT_FALSE(query<IRasterArray>(create<IArray>(CLSID_ObjectArray)));
    EXPECT_FALSE(query<IPersistableArray>(create<IArray>(CLSID_ObjectArray)));
    EXPECT_TRUE(query<IArrayReplace>(create<IArray>(CLSID_PersistableArray)));
    EXPECT_FALSE(query<IArray>(create<IStringArray>(CLSID_StringArray)));
    EXPECT_FALSE(query<IPersistStream>(create<ISet>(CLSID_Set)));
    EXPECT_FALSE(query<IPropertySet>(create<IValueHolder>(CLSID_ValueHolder)));
}

TEST(Stores, AreSharedByAllObjectsOfAClassAndByThreads) {
    const auto cache = create<IRasterObjectCache>(CLSID_RasterObjectCache), commands = create<IRasterObjectCache>(CLSID_CommandCache);
    const auto object = create<IValueHolder>(CLSID_ValueHolder);
    ASSERT_EQ(cache->Add(Variant(L"property_test"), object.get()), S_OK);
    ComPtr<IUnknown> found;
    // A second cache object finds what the first one stored, so the content belongs to the class
    // and not to the object.
    EXPECT_EQ(create<IRasterObjectCache>(CLSID_RasterObjectCache)->Get(Variant(L"property_test"), &found), S_OK);
    EXPECT_TRUE(sameObject(found.get(), object.get()));
    // The command cache has its own content, and the next check shows that keys are
    // case-sensitive.
    EXPECT_EQ(commands->Get(Variant(L"property_test"), &found), S_FALSE);
    EXPECT_EQ(cache->Get(Variant(L"PROPERTY_test"), &found), S_FALSE);
    // Adding null takes the entry out, which is why Remove then finds nothing. It also keeps the
    // object from staying in the shared cache after the test.
    cache->Add(Variant(L"property_test"), nullptr);
    EXPECT_EQ(cache->Remove(Variant(L"property_test")), S_FALSE);

    std::vector<std::thread> threads;
    for (int32_t i = 0; i < 4; ++i)
        threads.emplace_back([i] {
            const auto store = create<ISharedPropertyStore>(CLSID_SharedPropertyStore);
            for (int32_t round = 0; round < 500; ++round) {
                Variant value;
                // The four threads rotate through the same four names, and every third round
                // stores an empty value.
                store->SetValue(BString((L"property_test" + std::to_wstring((i + round) % 4)).c_str()),
                                round % 3 ? Variant(int32_t(round)) : Variant());
                // Must succeed even if no thread has set this name yet or its value has just been
                // made empty.
                EXPECT_EQ(store->GetValue(L"PROPERTY_TEST1"_bstr, value.Out()), S_OK);
            }
        });
    for (std::thread& thread : threads) thread.join();
}

double valueOf(ITime* time) {
    // If get_Value fails, NaN remains, and it compares unequal to any expected date.
    double value = NAN;
    time->get_Value(&value);
    return value;
}

TEST(Time, ParsesFreeTexts) {
    // NaN in days marks a text that must be refused.
    struct Case { const wchar_t* text; double days; int32_t offset; };
    const double day = 44381;   // 4 July 2021
    const Case cases[] = {{L"2021-07-04", day, 0},
                          {L" 2021/7/4 ", day, 0},
                          {L"7/4/2021", day, 0},
                          {L"2021-07-04T06:00", day + 0.25, 0},
                          {L"2021-07-04  18:00:00Z", day + 0.75, 0},
                          {L"7/4/2021 6:00:00 PM", day + 0.75, 0},
                          {L"7/4/2021 12:00 AM", day, 0},
                          {L"2021-07-04T06:00:00.000000+02:00", day + 0.25, 120},
                          {L"2021-07-04T06:00:00 -0330", day + 0.25, -210},
                          {L"2021-07-04T", NAN, 0},
                          {L"2021-07-04Z", NAN, 0},
                          {L"20210704", NAN, 0},
                          {L"2021-02-29", NAN, 0},
                          {L"2021-07-04 25:00", NAN, 0},
                          {L"2021-07/04", NAN, 0},
                          {L"", NAN, 0},
                          {L"2021-07-04 13:00 PM", NAN, 0},
                          {L"2021-07-04x", NAN, 0},
                          {L"2021-07-04T06:00:00.", NAN, 0}};
    for (const Case& test : cases) {
        const auto time = create<ITime>(CLSID_Time);
        // A value that no case expects, so Parse must write the offset even when it refuses the
        // text.
        int32_t offset = 99;
        const HRESULT parsed = time->Parse(const_cast<BSTR>(test.text), &offset);
        EXPECT_EQ(parsed, std::isnan(test.days) ? E_INVALIDARG : S_OK) << test.text;
        // A refused text leaves the time at its initial value, 0.
        EXPECT_EQ(valueOf(time.get()), std::isnan(test.days) ? 0 : test.days) << test.text;
        EXPECT_EQ(offset, test.offset) << test.text;
    }
}

TEST(Time, ReadsAndWritesStandardFormsAndPictures) {
    // Each text must survive parsing and writing in the same form unchanged.
    struct Case { int32_t form; const wchar_t* text; };
    const Case cases[] = {{6, L"2021-07-04 17:05:10.25"},
                          {7, L"2021-07-04 17:05:10"},
                          {2, L"2021/07/04 17:05"},
                          {10, L"2021-07-04"},
                          {11, L"2021-07"},
                          {12, L"20210704170510.25"},
                          {15, L"2021070417"},
                          {18, L"2021"}};
    for (const Case& test : cases) {
        const auto time = create<ITime>(CLSID_Time);
        ASSERT_EQ(time->ParseFormat(const_cast<BSTR>(test.text), norvTimeStringFormat(test.form)), S_OK) << test.text;
        BString written;
        ASSERT_EQ(time->ToText(test.form, &written), S_OK);
        EXPECT_EQ(written, test.text);
    }
    const auto time = create<ITime>(CLSID_Time);
    // Reading is more lenient than writing: a T is accepted after the date or between date and
    // time. A month of one digit is still refused where the form has two.
    EXPECT_EQ(time->ParseFormat(L"2021-07-04T"_bstr, norvTimeDashedDay), S_OK);
    EXPECT_EQ(time->ParseFormat(L"20210704T1705"_bstr, norvTimeCompactMinute), S_OK);
    EXPECT_EQ(time->ParseFormat(L"2021-7-04"_bstr, norvTimeDashedDay), E_INVALIDARG);
    // Single letters in the picture take one digit or two: M reads 7 and d reads 14. The standard
    // form below pads the month and the hour to two digits again.
    EXPECT_EQ(time->ParsePicture(L"2021-7-14 3:15"_bstr, L"yyyy-M-dd h:mm"_bstr), S_OK);
    BString text;
    time->ToText(0, &text);
    EXPECT_EQ(text, L"2021-07-14T03:15:00");
}

TEST(Time, CountsDaysBeforeTheStartAndKeepsMicroseconds) {
    const auto time = create<ITime>(CLSID_Time);
    EXPECT_EQ(valueOf(time.get()), 0);
    // The whole part counts days and the fraction is the time of day even for negative values. So
    // -1.25 is 29 December at 6:00, not 30 hours before the start.
    ASSERT_EQ(time->put_Value(-1.25), S_OK);
    BString text;
    time->ToText(0, &text);
    EXPECT_EQ(text, L"1899-12-29T06:00:00");
    EXPECT_EQ(valueOf(time.get()), -1.25);
    // The first two values lie one day outside the range of an automation date, the years 100 to
    // 9999. A refused value must leave the previous one in place.
    for (const double outside : {-657435.0, 2958466.0, double(NAN), double(INFINITY)}) EXPECT_EQ(time->put_Value(outside), E_INVALIDARG);
    EXPECT_EQ(valueOf(time.get()), -1.25);
    ASSERT_EQ(time->Parse(L"2021-07-04T17:05:10.123456"_bstr, nullptr), S_OK);
    const auto again = create<ITime>(CLSID_Time);
    // Near 44381 neighbouring doubles are about 0.6 microseconds apart, so the digits come back
    // only if the time is rounded to the nearest microsecond rather than cut.
    again->put_Value(valueOf(time.get()));
    again->ToText(0, &text);
    EXPECT_EQ(text, L"2021-07-04T17:05:10.123456");
    // 18 hours before 17:05:10 is 23:05:10 on the previous day, so the shift must carry into the
    // date.
    time->ShiftMinutes(-18 * 60);
    time->ToText(7, &text);
    EXPECT_EQ(text, L"2021-07-03 23:05:10");
}

TEST(Time, TellsWeeksAndRefusesDaysThatDoNotExist) {
    const auto time = create<ITime>(CLSID_Time);
    struct Case { const wchar_t* date; int32_t week, day; };
    // ISO weeks can belong to the neighbouring year: 3 January 2021 is a Sunday in week 53 of
    // 2020, and 31 December 2018 is a Monday in week 1 of 2019. Day 366 occurs because 2020 is a
    // leap year.
    for (const Case& test : {Case{L"2021-01-03", 53, 3}, {L"2021-01-04", 1, 4}, {L"2018-12-31", 1, 365}, {L"2020-12-31", 53, 366}}) {
        int32_t week = 0, day = 0;
        ASSERT_EQ(time->Parse(const_cast<BSTR>(test.date), nullptr), S_OK);
        time->GetWeek(1, &week);
        time->get_DayOfYear(&day);
        EXPECT_EQ(week, test.week) << test.date;
        EXPECT_EQ(day, test.day) << test.date;
    }
    double value = 0;
    // The loop left 31 December 2020, so this makes it 31 February. The setters accept that, and
    // the error comes only when the value is read; day 3 makes the date valid again.
    time->put_Month(2);
    time->put_Day(31);
    EXPECT_EQ(time->get_Value(&value), E_INVALIDARG);
    time->put_Day(3);
    EXPECT_EQ(time->get_Value(&value), S_OK);
}

}

}
