/*
 * Checks how argument lists share their values and what the three listing getters return. A list
 * built from another one sees values put into the original later, until RemoveAll separates the
 * two. The listing getters report an empty list with S_FALSE and a null result.
 */
#include <gtest/gtest.h>
#include "functions/arguments/TestArguments.h"

inline namespace tessarin {

using namespace testing_support;

TEST(FunctionArguments, CopiesShareTheListUntilRemoveAll) {
    const auto arguments = makeObject<TestArguments>();
    const auto copy = makeObject<TestArguments>(*arguments);
    arguments->put(L"a", Variant(1));
    int32_t value = 0;
    EXPECT_EQ(copy->GetValue(L"a", &value, 0), S_OK);
    // RemoveAll empties only the object it is called on, so the copy still finds "a" afterwards.
    EXPECT_EQ(arguments->RemoveAll(), S_OK);
    EXPECT_EQ(arguments->GetValue(L"a", &value, 0), S_FALSE);
    EXPECT_EQ(copy->GetValue(L"a", &value, 0), S_OK);
}

TEST(FunctionArguments, Lists) {
    const TemporaryFolder folder;
    const auto arguments = makeObject<TestArguments>();
    ComPtr<IStringArray> names, files;
    ComPtr<IVariantArray> values;
    EXPECT_EQ(arguments->get_Names(&names), S_FALSE);
    EXPECT_EQ(arguments->get_Values(&values), S_FALSE);
    EXPECT_EQ(arguments->get_FileList(&files), S_FALSE);
    EXPECT_FALSE(names || values || files);

    const auto dataset = makeFile(folder / "a.tif");
    ComPtr<IName> name;
    check(need<IDataset>(makeFile(folder / "b.tif"))->get_FullName(&name));
    arguments->put(L"z", Variant(L"text"));
    EXPECT_EQ(arguments->get_FileList(&files), S_OK);
    // Text is no file, yet the result is an array without elements: "" here, where a null array
    // would read "-".
    EXPECT_EQ(elements(files.get()), "");
    arguments->put(L"dataset", Variant(dataset));
    arguments->put(L"name", Variant(name));
    EXPECT_EQ(arguments->get_Names(&names), S_OK);
    EXPECT_EQ(elements(names.get()), "'z' 'dataset' 'name'");
    EXPECT_EQ(arguments->get_FileList(&files), S_OK);
    // Paths are collected both from a dataset and from a name that has not been opened.
    EXPECT_EQ(elements(files.get()), "'" + (folder / "a.tif").string() + "' '" + (folder / "b.tif").string() + "'");
}

}
