/*
 * Checks how template variables take values from table rows, from the bottom layer up: evaluating
 * expressions, reading fields as a wanted type, resolving variables in argument sets, creating
 * datasets, and updating arguments from a template. Rows come from small tables in a memory
 * workspace, and several tests share the fields of numbersRow, so changing one of its values
 * alters expectations in several places. Resolution writes into the variable objects themselves,
 * so the tests keep a pointer to a variable and read it with valueHeld after the call. Arrays and
 * rasters are turned into text, which makes the expected results short strings.
 */
#include <gmock/gmock.h>
#include "functions/tree/TreeFixture.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Splits the fields into column definitions and one record in the same order, makes a table from
// them and fetches its first row. Row numbers start at 1.
ComPtr<IRow> makeRow(const std::vector<std::tuple<const wchar_t*, norvFieldType, Variant>>& fields) {
    std::vector<std::pair<const wchar_t*, norvFieldType>> columns;
    std::vector<Variant> values;
    for (const auto& [name, type, value] : fields) {
        columns.emplace_back(name, type);
        values.push_back(value);
    }
    ComPtr<IRow> row;
    // The counter lives across calls, so the tables are named row1, row2 and so on, and no two
    // calls ask for the same name.
    static int32_t count = 0;
    check(makeTable(memoryWorkspace().get(), String().Format(L"row%d", ++count), columns, {values})->GetRow(1, &row));
    return row;
}

// Some texts are themselves references: C evaluates to 6*2 = 12, Texts pulls in the list in More,
// and Self and Loop refer to themselves to test that evaluation ends. Empty exists as a column but
// has no value, which differs from a field that is not there.
ComPtr<IRow> numbersRow() {
    return makeRow({{L"A", norvFieldInteger, Variant(6)}, {L"B", norvFieldDouble, Variant(4.0)},
                    {L"C", norvFieldText, Variant(L"@Field.A*2")},
                    {L"Cell", norvFieldDouble, Variant(0.00027777778)}, {L"Small", norvFieldText, Variant(L"1e-5")},
                    {L"Self", norvFieldText, Variant(L"@Field.Self+@Field.Self+1")}, {L"List", norvFieldText, Variant(L"1; 2|3 ;4")},
                    {L"Texts", norvFieldText, Variant(L"a;@Field.More;b")}, {L"More", norvFieldText, Variant(L"x;y")},
                    {L"Loop", norvFieldText, Variant(L"@Field.Loop;@Field.Loop")}, {L"Flag", norvFieldText, Variant(L"TRUE")},
                    {L"Empty", norvFieldInteger, Variant()}});
}

// Joins the items with spaces, whether the array holds integers or strings. Strings pass through
// VariantToFieldText, as field values do.
std::string itemsOf(IUnknown* array) {
    std::string text;
    int32_t count = 0;
    const auto append = [&](const Variant& value) { text += (text.empty() ? "" : " ") + String(VariantToFieldText(value)).ToUtf8(); };
    if (const auto longs = query<ILongArray>(array)) {
        longs->get_Count(&count);
        for (int32_t i = 0, value = 0; i < count; ++i) longs->get_Element(i, &value), text += (i ? " " : "") + std::to_string(value);
    }
    if (const auto texts = query<IStringArray>(array)) {
        texts->get_Count(&count);
        for (int32_t i = 0; i < count; ++i)
            if (BString value; SUCCEEDED(texts->get_Element(i, &value))) append(Variant(value));
    }
    return text;
}

// Reads the value afresh from the variable, so a test sees what the last resolution left there.
Variant valueHeld(const ComPtr<IRasterFunctionVariable>& variable) {
    Variant value;
    check(variable->get_Value(value.Out()));
    return value;
}

std::string pixelsOf(const ComPtr<IFunctionRasterDataset>& dataset) { return pixels(query<IUnknown>(dataset).get()); }

}

// Fixes operator order, signs, precision and the error value -999999.999. An error takes part in
// the rest of the calculation: 1/0/2 gives -999999.999 / 2 = -499999.9995. Text that is empty or a
// plain word counts as 0, whereas unbalanced parentheses give the error value.
TEST(FieldExpressions, ComputeWithTheFieldsOfARow) {
    const auto row = numbersRow();
    // C holds the text @Field.A*2, so @Field.C + 1 is 12 + 1 = 13. The minus in 1e-5 belongs to
    // the number and must not become a subtraction. Cell and 0.0000001 have digits beyond the
    // sixth decimal; passing them through text with six decimals would give 0.000278 and 0.
    const std::pair<const wchar_t*, double> cases[] = {
        {L"@Field.A + @Field.B", 10}, {L"@Field.A / @Field.B", 1.5}, {L"@Field.A - @Field.B * 2", 4}, {L"(@Field.A - @Field.B) * 2", 4},
        {L"@Field.C + 1", 13}, {L"@field.a", 6}, {L"2+3*4", 20}, {L"8/2*2", 8}, {L"2*3/4", 1.5}, {L"10-2-3", 5}, {L"1/0", -999999.999},
        {L"1/0/2", -499999.9995}, {L"(1+2", -999999.999}, {L"1+2)", -999999.999}, {L"", 0}, {L"water", 0},
        {L"-5-3", -8}, {L"10-(3-5)", 12}, {L"-@Field.A", -6}, {L"2*-(1+1)", -4}, {L"@Field.Small*1", 0.00001}, {L"1e-5+0", 0.00001},
        {L"@Field.Cell*1", 0.00027777778}, {L"(0.0000001)*1", 0.0000001}, {L"@Field.Self+1", -999999.999}};
    for (const auto& [text, expected] : cases) EXPECT_DOUBLE_EQ(EvaluateFieldExpression(row.get(), text), expected)
        << String(text).ToUtf8();
    // A million open parentheses must end in the error value; one level of recursion for each of
    // them could exhaust the stack.
    EXPECT_EQ(EvaluateFieldExpression(row.get(), String(std::wstring(1000000, L'('))), -999999.999);

    // A list separated by ; or | is an expression even when arithmetic is not allowed. A single
    // field is not one even when it is, because it is a plain reference.
    const std::tuple<const wchar_t*, int32_t, bool> expressions[] = {{L"@Field.A;@Field.B", 0, true}, {L"@Field.A|5", 0, true},
        {L"@Field.A", 1, false}, {L"3*4", 0, false}, {L"3*4", 1, true}};
    for (const auto& [text, arithmetic, expected] : expressions) EXPECT_EQ(IsValueExpression(text, arithmetic), expected)
        << String(text).ToUtf8();
}

TEST(FieldExpressions, ReadIntegersAsWhatTheyAre) {
    // Writes raw bits under a chosen type, so that the type alone decides how they are read. The
    // result starts at 0.5, which no case expects, so a conversion that writes nothing shows up as
    // a failure.
    const auto number = [](VARTYPE type, uint64_t bits) {
        Variant value;
        value.vt = type;
        value.ullVal = bits;
        double result = 0.5;
        TryGetNumber(value, result);
        return result;
    };
    // 40000 lies above the signed 16-bit maximum of 32767; read as signed, the same bits would
    // give -25536.
    EXPECT_EQ(number(VT_UI2, 40000), 40000);
    EXPECT_EQ(number(VT_UI4, 0xFFFFFFFF), 4294967295.0);
    // The opposite case: this type is signed, so the byte 0xFF is -1 and not 255.
    EXPECT_EQ(number(VT_I1, 0xFF), -1);
    EXPECT_EQ(number(VT_I8, uint64_t(-5)), -5);
    // This is 2^53 + 1, the first whole number that a double cannot hold. Text made by way of a
    // double would end in 992.
    EXPECT_EQ(VariantToFieldText(Variant(int64_t(9007199254740993))), String(L"9007199254740993.000000"));
    EXPECT_EQ(VariantToFieldText(Variant(3)), String(L"3.000000"));
}

// An underscore stands for the minus sign of a single operand, so -a+b becomes a _ b +. Division
// is grouped before multiplication: a*b/c becomes a b c / *, that is a*(b/c). A null expectation
// marks input with unbalanced parentheses, which must return the error code and no text.
TEST(FieldExpressions, BecomePostfix) {
    const std::pair<const wchar_t*, const wchar_t*> cases[] = {{L"a+b*c", L"a b c * +"}, {L"a*b+c", L"a b * c +"}, {L"a*b/c", L"a b c / *"},
        {L"-a+b", L"a _ b +"}, {L"a*-b", L"a b _ *"}, {L"(a + b)*c", L"a b + c *"}, {L"2^3*4", L"2 3 4 * ^"}, {L"", L""},
            {L"a+b)", nullptr},
        {L"(a+b", nullptr}};
    for (const auto& [infix, expected] : cases) {
        // Declared inside the loop, so a failing case cannot pass or fail on text left by the case
        // before.
        BString postfix;
        EXPECT_EQ(ConvertToPostfix(infix, &postfix), expected ? S_OK : HRESULT(0x800482AC));
        EXPECT_EQ(String(postfix), String(expected));
    }
}

// Reads the same row through the typed getters. Besides the values, the return codes matter: an
// unknown field is E_INVALIDARG, while too few numbers for statistics is S_FALSE.
TEST(RowValues, ReadFieldsAsTheTypeThatIsWanted) {
    const auto row = numbersRow();
    double number = 0;
    int32_t integer = 0;
    VARIANT_BOOL flag = VARIANT_FALSE;
    ComPtr<ILongArray> longs;
    ComPtr<IStringArray> texts;
    ComPtr<IArray> statistics;
    BString text;
    EXPECT_EQ(GetDouble(row.get(), L"@Field.Cell", &number), S_OK);
    EXPECT_EQ(number, 0.00027777778);
    EXPECT_EQ(GetDouble(row.get(), L"@Field.A * @Field.B", &number), S_OK);
    EXPECT_EQ(number, 24);
    EXPECT_EQ(GetDouble(row.get(), L"@Field.None", &number), E_INVALIDARG);
    // 6 * 1000000000000 does not fit into 32 bits; the result is limited to the largest integer
    // instead of wrapping around.
    EXPECT_EQ(GetLong(row.get(), L"@Field.A*1000000000000", &integer), S_OK);
    EXPECT_EQ(integer, INT32_MAX);
    EXPECT_EQ(GetBoolean(row.get(), L"@Field.Flag", &flag), S_OK);
    EXPECT_EQ(flag, VARIANT_TRUE);
    EXPECT_EQ(GetString(row.get(), L"@Field.B", &text), S_OK);
    EXPECT_EQ(text, BString(L"4.000000"));
    // Both ; and | separate items, and spaces around them are ignored. The offset 10 is added to
    // each number, so 1 2 3 4 becomes 11 12 13 14.
    EXPECT_EQ(GetLongArray(row.get(), L"@Field.List", 10, &longs), S_OK);
    EXPECT_EQ(itemsOf(longs.get()), "11 12 13 14");
    // The reference in the middle of the list is replaced by the items of More at its place,
    // giving four items from three.
    EXPECT_EQ(GetStringArray(row.get(), L"@Field.Texts", &texts), S_OK);
    EXPECT_EQ(itemsOf(texts.get()), "a x y b");
    // Loop names itself twice, so unlimited expansion would double the list at each level. It must
    // fail instead.
    EXPECT_EQ(GetStringArray(row.get(), L"@Field.Loop", &texts), E_INVALIDARG);
    // B holds one number, which does not make statistics. S_FALSE is a success code, so a caller
    // that tests only for failure would go on without them.
    EXPECT_EQ(GetStatistics(row.get(), L"@Field.B", &statistics), S_FALSE);
    EXPECT_EQ(GetStatistics(row.get(), L"@Field.List", &statistics), S_OK);
    ComPtr<IUnknown> band;
    check(statistics->get_Element(0, &band));
    check(need<IRasterStatistics>(band)->get_Mean(&number));
    // The mean is the third number of the list. It is not computed from the four numbers, whose
    // average would be 2.5.
    EXPECT_EQ(number, 3);
}

// A number after | selects a band, counted from 1. In a file with three bands, 2 gives Band_2, 9
// is limited to the last band, and 0 stands for the whole dataset.
TEST(RowValues, OpenDatasetsAndTheirBands) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 2, .rows = 1, .bands = 3, .left = 5});
    const String path((folder / "a.tif").c_str());
    const auto row = makeRow({{L"Path", norvFieldText, Variant(path)}, {L"Second", norvFieldText, Variant(L"@Field.Path|2")},
                              {L"Last", norvFieldText, Variant(path + L"|9")}, {L"Whole", norvFieldText, Variant(path + L"|0")},
                              {L"Loop", norvFieldText, Variant(L"@Field.Loop")},
                              {L"Several", norvFieldText, Variant(L"/nowhere/b.tif;@Field.Path|3")}});
    // Reduces the outcome to one word or band name: an invalid reference is told apart from a
    // dataset that fails to open, and an object that is not a band reads as dataset.
    const auto bandOf = [&](const wchar_t* reference) -> std::string {
        ComPtr<IUnknown> object;
        BString name;
        const HRESULT result = GetDataset(row.get(), reference, &object);
        if (FAILED(result)) return result == E_INVALIDARG ? "invalid" : "failed";
        const auto band = query<IRasterBand>(object);
        return band && SUCCEEDED(query<IDataset>(band)->get_Name(&name)) ? String(name).ToUtf8() : "dataset";
    };
    EXPECT_EQ(bandOf(L"@Field.Second"), "Band_2");
    EXPECT_EQ(bandOf(L"@Field.Last"), "Band_3");
    EXPECT_EQ(bandOf(L"@Field.Whole"), "dataset");
    EXPECT_EQ(bandOf(L"@Field.Loop"), "invalid");

    ComPtr<IArray> datasets;
    ComPtr<IUnknown> missing, band;
    // One file that cannot be opened does not fail the list. Its entry is a dataset name, so the
    // band that follows stays at index 1.
    ASSERT_EQ(GetDatasets(row.get(), L"@Field.Several", &datasets), S_OK);
    check(datasets->get_Element(0, &missing));
    check(datasets->get_Element(1, &band));
    EXPECT_TRUE(query<IDatasetName>(missing));  // keeps its place in the list
    EXPECT_TRUE(query<IRasterBand>(band));

    ComPtr<IGeometry> extent;
    // Text that is a path yields the extent of the raster: it starts at x = 5 and is 2 columns
    // wide, hence 5 to 7.
    ASSERT_EQ(GetGeometry(row.get(), L"@Field.Path", 0, &extent), S_OK);
    EXPECT_EQ(extentText(query<IEnvelope>(extent).get()), "5 0 7 1");
}

// Covers the places where a reference can stand: in the name, in an alias, or in a variable nested
// as the value. It also covers names that must not count as references.
TEST(TemplateResolution, PutsTheValueOfTheRowEverywhere) {
    const auto row = numbersRow();
    const auto values = create<IPropertySet>(CLSID_PropertySet);
    const auto sum = makeVariable(L"@Field.A + @Field.B"), outer = makeVariable(L"Outer", Variant(makeVariable(L"@Field.A"))),
        scale = makeVariable(L"Scale");
    // All three start with 3, which shows the difference between a variable that is left alone and
    // one that is emptied because its field has no value.
    const auto hyphen = makeVariable(L"Sea-Level", Variant(3)), other = makeVariable(L"@Field.None", Variant(3)),
        empty = makeVariable(L"@Field.Empty", Variant(3));
    ComPtr<IStringArray> aliases;
    // The returned array belongs to the variable, so adding to it changes the variable. The
    // reference is added second, so the search must go past Factor.
    scale->get_Aliases(&aliases);
    aliases->Add(L"Factor"_bstr);
    aliases->Add(L"@Field.B"_bstr);
    const auto arguments = makeArguments({{L"Sum", Variant(sum)}, {L"Outer", Variant(outer)}, {L"Scale", Variant(scale)},
                                          {L"Hyphen", Variant(hyphen)},
                                          {L"Other", Variant(other)}, {L"Empty", Variant(empty)}});
    Variant value;
    for (const wchar_t* name : {L"Sum", L"Scale", L"Hyphen", L"Other", L"Empty"})
        ResolveAndUpdate_ValueTypeDouble(arguments.get(), name, row.get(), values.get());
    // Resolved as an integer, so the expected value below is 6 and not 6.0 as for the others; the
    // variants are compared with their type.
    ResolveAndUpdate_ValueTypeLong(arguments.get(), L"Outer", row.get(), values.get());
    EXPECT_EQ(valueHeld(sum), Variant(10.0));
    check(arguments->GetValue(L"Sum"_bstr, value.Out()));
    // The argument must still hold the same variable, now with a value, and not the bare number.
    EXPECT_TRUE(sameObject(value.punkVal, sum.get()));
    check(values->GetProperty(L"@Field.A + @Field.B"_bstr, value.Out()));
    EXPECT_EQ(value, Variant(10.0));
    BString name;
    outer->get_Name(&name);
    // The outer variable has taken over the reference of the variable nested in it.
    EXPECT_EQ(name, BString(L"@Field.A"));
    EXPECT_EQ(valueHeld(outer), Variant(6));
    EXPECT_EQ(valueHeld(scale), Variant(4.0));
    // The value is stored under the alias that matched, not under the name Scale.
    check(values->GetProperty(L"@Field.B"_bstr, value.Out()));
    EXPECT_EQ(value, Variant(4.0));
    EXPECT_EQ(valueHeld(hyphen), Variant(3));  // no subtraction
    EXPECT_EQ(valueHeld(other), Variant(3));  // no field
    EXPECT_TRUE(valueHeld(empty).IsEmpty());  // a field without a value

    const auto twoFields = makeVariable(L"@Field.A + @Field.B");
    // Two fields joined by a plus sign need mode 2; neither a plain field nor a list covers them.
    for (const auto& [mode, expected] : {std::pair(2, 1), {1, 0}, {0, 0}})
        EXPECT_EQ(CanResolve(twoFields.get(), row.get(), mode, &name), expected);
    ComPtr<IRasterFunctionVariable> found;
    // A name is either a plain field or an expression, so the two flags are not 1 together, and
    // their combination is what CanResolve returns. The variable is handed out only on a match.
    for (const auto& [argument, isField, isExpression] : {std::tuple(L"Sum", 0, 1), {L"Outer", 1, 0}, {L"Other", 0, 0}, {L"None", 0, 0}}) {
        EXPECT_EQ(DoesReferenceFieldInRow(arguments.get(), argument, row.get(), &found, &name), isField);
        EXPECT_EQ(IsRFVNameAValueExpression(arguments.get(), argument, row.get(), 1, &found, &name), isExpression);
        EXPECT_EQ(CanResolve(arguments.get(), argument, row.get(), 2, &found, &name), isField | isExpression);
        EXPECT_EQ(bool(found), isField | isExpression);
    }

    const auto number = makeVariable(L"@Field.A", {}, true);
    arguments->PutValue(L"Raster"_bstr, Variant(number));
    // With this property among the values, the number in field A reaches the dataset variable as
    // an array of doubles instead of being opened as a dataset.
    values->SetProperty(L"acceptsScalar"_bstr, Variant(0));
    ResolveAndUpdate_ValueTypeDataset(arguments.get(), L"Raster", row.get(), values.get());
    EXPECT_TRUE(query<IDoubleArray>(valueHeld(number).Object()));
}

TEST(TemplateResolution, TakesWhatTheArgumentHolds) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 2, .rows = 1, .left = 5});
    const auto row = makeRow({{L"Path", norvFieldText, Variant(String((folder / "a.tif").c_str()))},
                              {L"Size", norvFieldDouble, Variant(2.5)}, {L"List", norvFieldText, Variant(L"1;2;3;4")}});
    // Fixes the extra parameter of the function, here the offset 10, so that it fits the common
    // signature Resolve. The lambda captures nothing and can therefore become a function pointer,
    // which also determines its parameter types.
    const auto numbers = [](auto* arguments, auto* name, auto* from, auto* values) {
        ResolveAndUpdate_ValueTypeLongArray(arguments, name, from, values, 10);
    };
    const auto shape = [](auto* arguments, auto* name, auto* from, auto* values) {
        ResolveAndUpdate_ValueTypeGeometry(arguments, name, from, values, 0);
    };
    // Asks the object for its interfaces one after the other. Only an IArray fills first, so lists
    // of numbers or texts reach itemsOf at the end.
    const auto show = [](const ComPtr<IUnknown>& object) -> std::string {
        double x = 0, y = 0;
        BString path;
        ComPtr<IUnknown> first;
        if (const auto extent = query<IEnvelope>(object)) return extentText(extent.get());
        if (const auto size = query<IPnt>(object)) {
            size->QueryCoords(&x, &y);
            return std::to_string(int(x)) + "x" + std::to_string(int(y));
        }
        // Keeps the last five characters, the length of a.tif, because the temporary folder before
        // them varies.
        if (const auto folder = query<IWorkspaceName>(object)) { folder->get_PathName(&path); return String(path).Right(5).ToUtf8(); }
        if (const auto list = query<IArray>(object)) list->get_Element(0, &first);
        if (const auto statistics = query<IRasterStatistics>(first)) { statistics->get_Mean(&x); return "mean " + std::to_string(int(x)); }
        return first ? pixels(first.get()) : itemsOf(object.get());
    };
    using Resolve = void (*)(IRasterFunctionArguments*, const wchar_t*, IRow*, IPropertySet*);
    // Each entry pairs a field with the resolver for one argument type. For the cell size, the
    // single number 2.5 * 2 = 5 is used for both x and y.
    const std::tuple<const wchar_t*, Resolve, const char*> cases[] = {
        {L"@Field.List", numbers, "11 12 13 14"},
        {L"@Field.List", ResolveAndUpdate_ValueTypeStringArray, "1 2 3 4"},
        {L"@Field.List", ResolveAndUpdate_ValueTypeStatistics, "mean 3"},
        {L"@Field.Size * 2", ResolveAndUpdate_ValueTypeCellsize, "5x5"},
        {L"@Field.Path", ResolveAndUpdate_ValueTypeDatasets, "0 1"},
        {L"@Field.Path", ResolveAndUpdate_ValueTypeCacheWorkspaceName, "a.tif"},
        {L"@Field.Path", shape, "5 0 7 1"}};
    for (const auto& [field, resolve, expected] : cases) {
        const auto variable = makeVariable(field);
        // The argument set is temporary and goes away after the call, and no property set receives
        // the values. The result is visible only because the variable itself was changed.
        resolve(makeArguments({{L"A", Variant(variable)}}).get(), L"A", row.get(), nullptr);
        EXPECT_EQ(show(valueHeld(variable).Object()), expected) << String(field).ToUtf8();
    }
    const auto size = makeVariable(L"@Field.Size");
    // Set is not a reference; its value is an argument set, and the variable to resolve lies
    // inside that.
    const auto nested = makeVariable(L"Set", Variant(makeArguments({{L"Gain", Variant(size)}})));
    ResolveAndUpdate_ValueTypeRFxArguments(makeArguments({{L"A", Variant(nested)}}).get(), L"A", row.get(), nullptr);
    EXPECT_EQ(valueHeld(size), Variant(2.5));
}

// One call on the outer set must reach variables in a nested set, in the arguments of a template
// and in an array.
TEST(TemplateResolution, ReachesNestedSetsTemplatesAndLists) {
    const auto row = numbersRow();
    const auto inSet = makeVariable(L"@Field.A"), inTemplate = makeVariable(L"@Field.B"), inList = makeVariable(L"@Field.A - @Field.B");
    const auto nested = makeTemplate(CLSID_IdentityFunction, makeArguments({{L"Gain", Variant(inTemplate)}}).get());
    const auto arguments = makeArguments({{L"Set", Variant(makeArguments({{L"Gain", Variant(inSet)}}))}, {L"Raster", Variant(nested)},
                                          {L"Rasters", Variant(makeArray({query<IUnknown>(inList)}))}});
    // The set now contains itself, so resolution has to notice sets it is already working on, or
    // it would not end.
    arguments->PutValue(L"Self"_bstr, Variant(arguments));
    EXPECT_EQ(arguments->Resolve(row.get(), nullptr), S_OK);
    // Without a specified type the number arrives as a double, although A is an integer field.
    EXPECT_EQ(valueHeld(inSet), Variant(6.0));
    EXPECT_EQ(valueHeld(inTemplate), Variant(4.0));
    EXPECT_EQ(valueHeld(inList), Variant(2.0));
    // Breaks the cycle of references made by Self; otherwise the set would keep itself alive.
    arguments->RemoveAll();
}

// An argument without a specified type gets all numbers in the row's list.
TEST(TemplateResolution, TakesListsFromARow) {
    const auto row = makeRow({{L"Red", norvFieldInteger, Variant(2)}, {L"Green", norvFieldInteger, Variant(1)},
                              {L"Both", norvFieldText, Variant(L"2; 1")}, {L"One", norvFieldText, Variant(L"2")},
                              {L"Note", norvFieldText, Variant(L"2;red")}});
    // The bands hold 10, 11 and 12, and band numbers in the argument count from 0, so the list 2,
    // 1 selects 12 and then 11.
    const auto input = makeDataset({.columns = 1, .rows = 1, .bands = 3, .values = {10, 11, 12}});
    for (const auto& [name, expected] : {std::pair{L"@Field.Red;@Field.Green", "12 | 11"}, {L"@Field.Green * 2 | 1", "12 | 11"},
                                         {L"@Field.Both", "12 | 11"}, {L"@Field.One", "12"}}) {
        const auto bands = makeTemplate(CLSID_ExtractBandFunction,
                                        makeArguments({{L"Raster", Variant(input)}, {L"Bands", Variant(makeVariable(name))}}).get());
        ComPtr<IFunctionRasterDataset> dataset;
        ASSERT_EQ(CreateFunctionDataset(bands.get(), row.get(), nullptr, &dataset), S_OK) << String(name).ToUtf8();
        EXPECT_EQ(pixelsOf(dataset), expected) << String(name).ToUtf8();
    }
    // One item is not a number, so the field is taken as a single string and not split.
    const auto note = makeVariable(L"@Field.Note");
    check(makeArguments({{L"Note", Variant(note)}})->Resolve(row.get(), nullptr));
    EXPECT_EQ(valueHeld(note), Variant(L"2;red"));
}

// Binds one nested template to four rows and checks that the resulting datasets stay independent
// of each other and of later rows.
TEST(TemplateResolution, BindsOneTemplateToEveryRowOfATable) {
    const TemporaryFolder folder;
    const auto live = makeRaster({.columns = 2, .rows = 1, .values = {7, 8}});
    std::vector<std::vector<Variant>> rows;
    for (int32_t i = 0; i < 3; ++i) {
        const auto path = folder / (std::to_string(i) + ".tif");
        makeFile(path, {.columns = 2, .rows = 1, .values = {10.0 * i, 10.0 * i + 1}});
        rows.push_back({Variant(String(path.c_str())), Variant(10 * i), Variant(L"@Field.Low + 1")});
    }
    // The path leads nowhere, so this row must fail even though the template was bound
    // successfully just before.
    rows.push_back({Variant(L"/nowhere/3.tif"), Variant(0), Variant(L"0")});
    const auto table = makeTable(memoryWorkspace().get(), L"items",
                                 {{L"Path", norvFieldText}, {L"Low", norvFieldInteger}, {L"Note", norvFieldText}}, rows);

    // The output range moves with the row: for Low = 10 it runs from 10 to 110, so the pixels 10
    // and 11 become 10 and 110.
    const auto inner = makeTemplate(CLSID_StretchFunction, makeArguments({{L"Raster", Variant(makeVariable(L"@Field.Path", {}, true))},
        {L"OutputMinimum", Variant(makeVariable(L"@Field.Low"))}, {L"OutputMaximum", Variant(makeVariable(L"@Field.Low + 100"))}}).get());
    const auto outer = makeTemplate(CLSID_IdentityFunction, makeArguments({{L"Raster", Variant(inner)}, {L"Other", Variant(live)}}).get());
    // All datasets are kept until the last row is bound, so that a later binding which changed an
    // earlier dataset would be noticed.
    std::vector<ComPtr<IFunctionRasterDataset>> datasets(4);
    std::vector<std::string> results;
    for (int32_t i = 0; i < 4; ++i) {
        ComPtr<IRow> row;
        check(table->GetRow(i + 1, &row));
        const HRESULT result = CreateFunctionDataset(outer.get(), row.get(), nullptr, &datasets[size_t(i)]);
        EXPECT_EQ(SUCCEEDED(result), i < 3) << i;  // a raster that is not there does not show the one of the row before
    }
    for (int32_t i = 0; i < 3; ++i) {
        // Refreshing after all rows were bound makes the dataset use its arguments again.
        // Variables shared with the template would now show the values of another row.
        check(need<IFunctionRasterDatasetRefresh>(datasets[size_t(i)])->Refresh());
        results.push_back(pixelsOf(datasets[size_t(i)]));
    }
    EXPECT_THAT(results, testing::ElementsAre("0 100", "10 110", "20 120"));
}

namespace {

// Stands in for the function that tries out the new arguments. It reports the identity class, the
// one the test updates, and refuses to bind.
struct RefusingFunction : ComObject<RefusingFunction, BasicFunction> {  // returns a given code
    RefusingFunction() : ComObject(norvVeltisVersion(4)) {}
    HRESULT GetClassID(GUID* clsid) override { return answer(CLSID_IdentityFunction, clsid); }
    HRESULT Bind(IUnknown*) override { return result; }
    // S_FALSE passes a SUCCEEDED test, so the update must compare with S_OK to notice this
    // refusal.
    HRESULT result = S_FALSE;
};

}

// Each step changes the control properties and repeats the same update. The order matters, since
// later steps build on the names and arguments left by earlier ones.
TEST(TemplateUpdate, ChangesOnlyWhatCanBeBound) {
    const auto row = numbersRow();
    const auto names = create<IStringArray>(CLSID_StringArray);
    const auto controls = create<IPropertySet>(CLSID_PropertySet);
    const auto raster = makeRaster();
    const auto function = makeObject<RefusingFunction>();
    const auto arguments = makeArguments({{L"Raster", Variant(raster)}, {L"Gain", Variant(1)}, {L"Offset", Variant(2)}});
    const auto source = makeArguments({{L"Gain", Variant(makeVariable(L"@Field.A"))}, {L"Offset", Variant(makeVariable(L"Offset"))}});
    const auto update = [&] { return UpdateFromTemplateArg(arguments.get(), CLSID_IdentityFunction, row.get(), controls.get(),
                                                           source.get()); };
    // An argument may hold a plain value or a variable; for a variable, its inner value is
    // returned.
    const auto valueOf = [&](BSTR name) {
        Variant value;
        arguments->GetValue(name, value.Out());
        const auto variable = query<IRasterFunctionVariable>(value.Object());
        return variable ? valueHeld(variable) : value;
    };
    // Without a list of the names to update the call is invalid, but with an empty list there is
    // nothing to do and it succeeds.
    EXPECT_EQ(update(), E_INVALIDARG);
    check(PutRFxArgParamsToUpdate(controls.get(), names.get()));
    EXPECT_EQ(update(), S_OK);
    // The names go into the array that the controls already hold, so the next update sees them
    // without another put.
    names->Add(L"Gain"_bstr);
    names->Add(L"Offset"_bstr);
    check(PutCopyOfBindingRFx(controls.get(), function.get()));
    // The refusal is passed on to the caller, and both arguments keep their old values.
    EXPECT_EQ(update(), S_FALSE);
    EXPECT_EQ(valueOf(L"Gain"_bstr), Variant(1));
    EXPECT_EQ(valueOf(L"Offset"_bstr), Variant(2));
    check(PutCopyOfBindingRFx(controls.get(), nullptr));  // one of the class: it reads the raster, which has no stored form
    EXPECT_EQ(update(), S_OK);
    EXPECT_EQ(valueOf(L"Gain"_bstr), Variant(6.0));
    // The variable for Offset refers to no field, so the argument is emptied and does not keep its
    // 2.
    EXPECT_TRUE(valueOf(L"Offset"_bstr).IsEmpty());
    // Column 0 is A. Resolving the source again sets its own variable to 9; the updated arguments
    // must hold a copy that stays at 6.
    row->put_Value(0, Variant(9));
    check(source->Resolve(row.get(), nullptr));
    EXPECT_EQ(valueOf(L"Gain"_bstr), Variant(6.0));  // the template's next row is not this one's

    // The controls still name Gain and Offset; for this other class of arguments the update must
    // return an error.
    const auto constant = create<IRasterFunctionArguments>(CLSID_ConstantFunctionArguments);
    EXPECT_EQ(UpdateFromTemplateArg(constant.get(), CLSID_ConstantFunction, row.get(), controls.get(), source.get()), E_INVALIDARG);
}

}
