/*
 * Opens rasters, tables and workspaces by path, and finds and replaces the paths that objects hold
 * inside. Most tests write small files into a TemporaryFolder, pass their paths to the library and
 * compare result codes and pixel texts. The replacement tests share one course: build an object
 * over the folder "old", list its paths with QueryDatasetPaths, give ReplaceDatasetPaths parallel
 * lists of old and new prefixes, then read pixels to see which file is now in use. There S_FALSE
 * means that no path matched, which is not a failure. Two tests change the current folder or the
 * environment of the whole process and put it back at their end.
 */
#include <filesystem>
#include <fstream>
#include <set>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "paths/CreationOptions.h"
#include "paths/FunctionTemplates.h"
#include "paths/ModulePaths.h"
#include "paths/Opening.h"
#include "paths/QueryPaths.h"
#include "paths/ReplacePaths.h"
#include "paths/SmallUtilities.h"

inline namespace tessarin {

using namespace testing_support;

namespace {
String text(const std::filesystem::path& path) { return String(path.c_str()); }

// An empty list is useful too: texts({}) makes the output array that QueryDatasetPaths fills.
ComPtr<IStringArray> texts(std::initializer_list<String> values) {
    const auto array = createObject<IStringArray>(CLSID_StringArray);
    for (const auto& value : values) array->Add(BString(value));
    return array;
}

String at(IStringArray* array, int32_t index) {
    BString value;
    array->get_Element(index, &value);
    return String(value);
}
}

TEST(Opening, WorkspacesByPath) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif");
    // Writes "data.jov" into the folder, which is the path of the second case below. The variable
    // keeps a reference to this workspace while the same path is opened again by its text.
    const auto geodatabase = makeGeodatabase(folder.path(), "data");
    const struct {
        String path;
        norvWorkspaceType type;
    } cases[] = {{text(folder.path()), norvWorkspaceFolder}, {text(folder / "data.jov"), norvWorkspaceLocalDatabase}};
    // The same call has to tell a plain folder from a geodatabase, although both cases give it
    // nothing but a path.
    for (const auto& c : cases) {
        ComPtr<IWorkspace> workspace;
        ASSERT_EQ(RasterUtil::OpenRasterWorkspace(c.path, &workspace), S_OK) << c.path.ToUtf8();
        norvWorkspaceType type;
        workspace->get_Type(&type);
        EXPECT_EQ(type, c.type) << c.path.ToUtf8();
    }
    // "in_memory" is a word and no path on disk, yet it opens. The pointer none takes the output
    // of a call that must fail.
    ComPtr<IWorkspace> memory, none;
    EXPECT_EQ(RasterUtil::OpenRasterWorkspace(L"in_memory", &memory), S_OK);
    EXPECT_TRUE(FAILED(RasterUtil::OpenRasterWorkspace(text(folder / "missing"), &none)));
}

TEST(Opening, DatasetsAndTheirNames) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif", {.columns = 5, .rows = 2});
    ComPtr<IRasterDataset> dataset, none;
    ASSERT_EQ(RasterUtil::OpenRasterDataset(text(folder / "a.tif"), &dataset), S_OK);
    // Without given values the pixels here are 10 * row + column, so row 1, column 4 holds 14. In
    // the text a blank parts columns and " / " parts rows.
    EXPECT_EQ(pixels(dataset.get()), "0 1 2 3 4 / 10 11 12 13 14");
    ComPtr<IName> name;
    query<IDataset>(dataset)->get_FullName(&name);
    BString complete;
    // A round trip: the name taken from the open dataset must lead back to the very path that
    // opened it.
    ASSERT_EQ(RasterUtil::GetCompleteName(name.get(), &complete), S_OK);
    EXPECT_EQ(String(complete), text(folder / "a.tif"));
    EXPECT_TRUE(FAILED(RasterUtil::OpenRasterDataset(text(folder / "none.tif"), &none)));
    // The file exists, so the refusal comes from the dataset type and not from the path.
    EXPECT_EQ(RasterUtil::GetDatasetName(norvDatasetType(20), text(folder / "a.tif"), &name), E_INVALIDARG);

    // The current folder belongs to the whole process, so it is kept here and set back below. The
    // checks in between are EXPECT and not ASSERT, because a failed ASSERT would return early and
    // leave later tests with this folder as their current one.
    const auto before = std::filesystem::current_path();
    makeFile(folder / "folder.zarr", {}, L"Zarr");
    std::ofstream(folder / "a.csv") << "Name\nx\n";
    ComPtr<ITable> table;
    std::filesystem::current_path(folder.path());
    // A Zarr store is itself a folder, so its relative path may also end in a slash.
    for (const wchar_t* path : {L"a.tif", L"folder.zarr", L"folder.zarr/"})
        EXPECT_EQ(RasterUtil::OpenRasterDataset(path, &none), S_OK) << String(path).ToUtf8();
    EXPECT_EQ(RasterUtil::OpenTable(L"a.csv", &table), S_OK);
    std::filesystem::current_path(before);
}

TEST(Opening, TablesByPath) {
    const TemporaryFolder folder;
    std::ofstream(folder / "a.csv") << "Name,Value\nx,3\ny,4\n";
    ComPtr<ITable> table;
    ASSERT_EQ(RasterUtil::OpenTable(text(folder / "a.csv"), &table), S_OK);
    // Fields are parted by a blank and rows by " / ", in the order of the field names asked for.
    EXPECT_EQ(rows(table.get(), {L"Name", L"Value"}), "x 3 / y 4");
    const auto workspace = makeGeodatabase(folder.path(), "data");
    makeTable(workspace.get(), L"T", {{L"Value", norvFieldInteger}}, {{7}});
    makeTable(workspace.get(), L"T.v2", {{L"Value", norvFieldInteger}}, {{8}});
    // The full name is tried before a version ending is dropped. "T.v2" exists as a table and
    // gives its own 8, while there is no "T.v1", so that path falls back to "T" and gives 7.
    for (const auto& [name, value] : {std::pair("data.jov/T", "7"), {"data.jov/T.v2", "8"}, {"data.jov/T.v1", "7"}}) {
        ASSERT_EQ(RasterUtil::OpenTable(text(folder / name), &table), S_OK) << name;
        EXPECT_EQ(rows(table.get(), {L"Value"}), value) << name;
    }
}

TEST(ReplacePaths, Texts) {
    // Prefixes are compared as text and without case. "C:\data" matches "c:\DATA\sub\x.tif", and
    // the remaining "\sub\x.tif" takes the forward slashes of the new prefix. The match need not
    // end at a folder: "C:\database\y.tif" leaves "base\y.tif" and becomes "D:\archivebase\y.tif".
    // Without a match the path comes back unchanged with S_FALSE, and "*" replaces the whole path.
    const struct { const wchar_t *from, *to, *path, *expected; HRESULT result; } cases[] = {
        {LR"(C:\data)", L"/vsis3/bkt", LR"(c:\DATA\sub\x.tif)", L"/vsis3/bkt/sub/x.tif", S_OK},
        {LR"(C:\data)", LR"(D:\archive)", LR"(C:\database\y.tif)", LR"(D:\archivebase\y.tif)", S_OK},
        {LR"(C:\data)", LR"(D:\archive)", LR"(E:\x)", LR"(E:\x)", S_FALSE},
        {L"*", L"/new", L"/old/a.tif", L"/new", S_OK}};
    for (const auto& c : cases) {
        BString changed;
        EXPECT_EQ(ReplacePath(texts({c.from}).get(), texts({c.to}).get(), c.path, &changed, VARIANT_FALSE), c.result)
            << String(c.path).ToUtf8();
        EXPECT_EQ(String(changed), c.expected);
    }
    // Entry i of the first list belongs to entry i of the second, so lists of two and one entries
    // are refused, even though "a" has a partner.
    BString none;
    EXPECT_EQ(ReplacePath(texts({L"a", L"b"}).get(), texts({L"c"}).get(), L"a", &none, VARIANT_FALSE), E_INVALIDARG);
    // Both arrays are passed for change in place. As prefixes are replaced as plain text,
    // "C:\data\" with "D:\archive" would turn "C:\data\x.tif" into "D:\archivex.tif"; the added
    // slash prevents that.
    const auto from = texts({LR"(C:\data\)"}), to = texts({LR"(D:\archive)"});
    RasterUtil::MatchTrailingSlash(from.get(), to.get());
    EXPECT_EQ(at(from.get(), 0) + L"|" + at(to.get(), 0), LR"(C:\data\|D:\archive\)");
}

// A function that reads a file finds it again after the folder has moved.
TEST(ReplacePaths, DatasetsThatAFunctionReads) {
    const TemporaryFolder folder;
    std::filesystem::create_directories(folder / "old");
    std::filesystem::create_directories(folder / "new");
    // Both files have the same name and size but other values, so the pixels alone tell which of
    // them was read.
    makeFile(folder / "old/a.tif", {.columns = 2, .rows = 1, .values = {1, 2}});
    makeFile(folder / "new/a.tif", {.columns = 2, .rows = 1, .values = {8, 9}});
    // The first round gives function and arguments to Init separately. The second wraps both in a
    // template, which brings its own arguments, so Init gets nullptr for them.
    for (const bool inTemplate : {false, true}) {
        const auto dataset = createObject<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
        const auto function = createObject<IRasterFunction>(CLSID_IdentityFunction);
        const auto functionTemplate = createObject<IFunctionTemplate>(CLSID_RasterFunctionTemplate);
        ComPtr<IName> name;
        // The argument is the dataset's name and not the open dataset, so the function has a path
        // to open and the replacement has one to change.
        query<IDataset>(openDataset(folder / "old/a.tif"))->get_FullName(&name);
        functionTemplate->put_Function(function.get());
        functionTemplate->put_Arguments(name.get());
        ASSERT_EQ(inTemplate ? dataset->Init(query<IRasterFunction>(functionTemplate).get(), nullptr)
                             : dataset->Init(function.get(), name.get()),
                  S_OK);
        // Reading before the replacement makes sure that the old file has really been used, so the
        // later "8 9" cannot come from a first opening that was merely late.
        EXPECT_EQ(pixels(dataset.get()), "1 2");

        const auto found = texts({});
        ASSERT_TRUE(SUCCEEDED(QueryDatasetPaths(dataset.get(), found.get(), norvQueryNames)));
        EXPECT_EQ(at(found.get(), 0), text(folder / "old/a.tif"));

        ComPtr<IUnknown> replacement;
        const auto from = texts({text(folder / "old")}), to = texts({text(folder / "new")});
        ASSERT_EQ(RasterUtil::ReplaceDatasetPaths(dataset.get(), &replacement, from.get(), to.get(), VARIANT_FALSE, VARIANT_FALSE), S_OK);
        // The call may hand back a new object or change the given one and leave replacement null,
        // so the result is read from whichever applies.
        EXPECT_EQ(pixels(replacement ? replacement.get() : dataset.get()), "8 9");
    }
}

// These are not plain files whose existence could be checked.
TEST(QueryPaths, WhatOpensIsNotMissing) {
    const TemporaryFolder folder;
    auto geodatabase = makeGeodatabase(folder.path(), "data");
    // The list mixes names, an open dataset and function arguments, so one query has to deal with
    // each of these forms.
    const auto names = createObject<IArray>(CLSID_ObjectArray);
    // Adds the name in place of the dataset, so the query must judge from a name whether its
    // target is there.
    const auto add = [&](const ComPtr<IUnknown>& dataset) {
        ComPtr<IName> name;
        check(need<IDataset>(dataset)->get_FullName(&name));
        names->Add(name.get());
    };
    // Runs the query anew at each call, once with everything in place and once after the
    // deletions. With both flags set it lists just the paths that are missing. The set makes the
    // order irrelevant and merges a path that is found twice.
    const auto missing = [&] {
        const auto found = texts({});
        EXPECT_EQ(QueryDatasetPaths(names.get(), found.get(), norvQueryNames | norvQueryMissing), S_OK);
        std::set<String> paths;
        int32_t count = 0;
        found->get_Count(&count);
        for (int32_t i = 0; i < count; ++i) paths.insert(at(found.get(), i));
        return paths;
    };
    // Three tables with the same name: one in the geodatabase, one as a .dbf file in the folder
    // and one in memory, which has no file at all.
    for (const auto& workspace : {geodatabase, openTableFolder(folder.path()), memoryWorkspace()})
        add(makeTable(workspace.get(), L"queried", {{L"Value", norvFieldInteger}}));
    add(geodatabase);
    add(makeFile(folder / "a.zarr", {}, L"Zarr"));
    names->Add(makeFile(folder / "b.tif").get());
    // Paths can also be plain text in function arguments. The first points at the table made
    // above, the second at a file that was never made.
    for (const char* path : {"data.jov/queried", "none.gpkg/layer"}) {
        const auto arguments = createObject<IPathFunctionArguments>(CLSID_RasterFunctionArguments);
        arguments->put_Path(Variant(text(folder / path)));
        names->Add(arguments.get());
    }
    EXPECT_EQ(missing(), std::set<String>{text(folder / "none.gpkg/layer")});
    // Looking for a layer must not create the container as a side effect.
    EXPECT_FALSE(std::filesystem::exists(folder / "none.gpkg"));

    // Gives up the test's own reference to the workspace before its folder is deleted from under
    // it.
    geodatabase.reset();
    for (const char* name : {"data.jov", "queried.dbf", "b.tif"}) std::filesystem::remove_all(folder / name);
    // Empties the Zarr folder but leaves the folder itself, so a check for mere existence would
    // wrongly call it present.
    for (const auto& part : std::filesystem::directory_iterator(folder / "a.zarr")) std::filesystem::remove_all(part);
    // "data.jov/queried" was added as a name and as an argument but appears once in the set. The
    // .dbf table is listed without its extension, and the table in memory is not listed, as no
    // deletion touched it.
    EXPECT_EQ(missing(), (std::set<String>{text(folder / "data.jov"), text(folder / "data.jov/queried"), text(folder / "queried"),
                                           text(folder / "a.zarr"), text(folder / "b.tif"), text(folder / "none.gpkg/layer")}));
}

TEST(ReplacePaths, RastersShowTheirNewFile) {
    const TemporaryFolder folder;
    // Gives old/a.tif the pixels 1 2 and new/a.tif the pixels 8 9.
    for (const auto& [name, value] : {std::pair("old", 1.0), {"new", 8.0}}) {
        std::filesystem::create_directories(folder / name);
        makeFile(folder / name / "a.tif", {.columns = 2, .rows = 1, .values = {value, value + 1}});
    }
    const auto raster = fullRaster(openDataset(folder / "old/a.tif").get());
    const auto found = texts({}), from = texts({text(folder / "old")}), to = texts({text(folder / "new")});
    ASSERT_EQ(QueryDatasetPaths(raster.get(), found.get(), norvQueryNames), S_OK);
    EXPECT_EQ(at(found.get(), 0), text(folder / "old/a.tif"));
    ComPtr<IFunctionRasterDataset> computed;
    ComPtr<IUnknown> replacement;
    ASSERT_EQ(CreateFunctionDataset(CLSID_IdentityFunction, raster.get(), nullptr, &computed), S_OK);
    // With nullptr for the replacement there is no way to hand back a new object, so the change
    // must happen in place. It reaches through the function dataset into the raster that it was
    // built on.
    ASSERT_EQ(RasterUtil::ReplaceDatasetPaths(computed.get(), nullptr, from.get(), to.get(), VARIANT_FALSE, VARIANT_FALSE), S_OK);
    EXPECT_EQ(pixels(computed.get()), "8 9");
    EXPECT_EQ(pixels(raster.get()), "8 9");  // it shows the new file itself

    // one of two datasets, in a raster that is part of a list
    const auto two = fullRaster(openDataset(folder / "old/a.tif").get()), other = fullRaster(makeDataset({.columns = 2, .rows = 1}).get());
    // The raster now has bands from two sources; " | " parts the bands in the text.
    ASSERT_EQ(query<IRasterBandCollection>(two)->AppendBands(query<IRasterBandCollection>(other).get()), S_OK);
    EXPECT_EQ(pixels(two.get()), "1 2 | 0 1");
    const auto list = createObject<IArray>(CLSID_ObjectArray);
    list->Add(two.get());
    ASSERT_EQ(RasterUtil::ReplaceDatasetPaths(list.get(), &replacement, from.get(), to.get(), VARIANT_FALSE, VARIANT_FALSE), S_OK);
    // The call on the list changed the raster inside it. The first band follows its file to "new",
    // while the band of the other dataset keeps its pixels 0 1.
    EXPECT_EQ(pixels(two.get()), "8 9 | 0 1");
    // After the first call no path starts with the old folder any more, so a second one finds
    // nothing to do.
    EXPECT_EQ(RasterUtil::ReplaceDatasetPaths(list.get(), &replacement, from.get(), to.get(), VARIANT_FALSE, VARIANT_FALSE), S_FALSE);
}

// Their names hold the file inside a longer text, and no folder.
TEST(ReplacePaths, ImagesInsideFiles) {
    // A replacement at the start of the text would miss all of these, as "/old" stands after a
    // driver or archive prefix. In "/vsizip//old/a.zip" the second slash belongs to the path of
    // the archive. The braces and quotes must survive the change.
    const struct { const wchar_t *name, *moved, *folder;
    } cases[] = {{L"NETCDF:\"/old/a.nc\":Band2", L"NETCDF:\"/new/a.nc\":Band2", L"/old"},
                 {L"/vsizip//old/a.zip/x/y.hgt", L"/vsizip//new/a.zip/x/y.hgt", L"/old"},
                 {L"/vsizip/{/old/a.zip}/y.hgt", L"/vsizip/{/new/a.zip}/y.hgt", L"/old"}};
    // Inside this loop the binding text hides the helper function of the same name.
    for (const auto& [text, moved, folder] : cases) {
        const auto name = createObject<IDatasetName>(CLSID_RasterDatasetName);
        const auto workspace = createObject<IWorkspaceName>(CLSID_WorkspaceName);
        // The workspace is left without a path, so the whole location has to come from the name.
        workspace->put_PathName(L""_bstr);
        name->put_Name(BString(text));
        name->putref_WorkspaceName(workspace.get());
        const auto missing = texts({}), folders = texts({});
        // None of these files exists. The query reports the complete text of the name and not the
        // file inside it.
        ASSERT_EQ(QueryDatasetPaths(name.get(), missing.get(), norvQueryNames | norvQueryMissing), S_OK);
        EXPECT_EQ(at(missing.get(), 0), text);
        // Asked for folders, the query gives the one that holds the file or archive on disk:
        // "/old", without the prefix and without the parts inside the archive.
        ASSERT_EQ(QueryDatasetPaths(name.get(), folders.get(), norvQueryNames | norvQueryFolders), S_OK);
        EXPECT_EQ(at(folders.get(), 0), folder);
        ComPtr<IUnknown> replacement;
        BString complete;
        ASSERT_EQ(RasterUtil::ReplaceDatasetPaths(name.get(), &replacement, texts({L"/old"}).get(), texts({L"/new"}).get(), VARIANT_FALSE,
                                                  VARIANT_FALSE),
                  S_OK)
            << text;
        query<IDatasetName>(replacement)->get_Name(&complete);
        EXPECT_EQ(String(complete), moved);
    }
}

// Stored arguments hold function datasets as names.
TEST(ReplacePaths, OfStoredChains) {
    const TemporaryFolder folder;
    std::filesystem::create_directories(folder / "old");
    ComPtr<IFunctionRasterDataset> inner, outer;
    // Builds a chain of two levels, with the file under the inner dataset, so both query and
    // replacement must go through the outer one to reach it.
    ASSERT_EQ(CreateFunctionDataset(CLSID_IdentityFunction, makeFile(folder / "old/a.tif", {.columns = 2, .rows = 1}).get(), nullptr,
                                    &inner),
              S_OK);
    ASSERT_EQ(CreateFunctionDataset(CLSID_IdentityFunction, inner.get(), nullptr, &outer), S_OK);
    const auto moved = stored(outer);
    // Drops the datasets that have the file open, so that the stored copy has to find it by its
    // path.
    inner.reset();
    outer.reset();
    // The folder is really renamed here. The old path leads nowhere, and the pixels can be read
    // only if the replacement reached the innermost name.
    std::filesystem::rename(folder / "old", folder / "new");
    const auto found = texts({}), from = texts({text(folder / "old")}), to = texts({text(folder / "new")});
    // The query still gives the old path although nothing is there, so it need not open the file
    // to list it.
    ASSERT_EQ(QueryDatasetPaths(moved.get(), found.get(), norvQueryNames), S_OK);
    EXPECT_EQ(at(found.get(), 0), text(folder / "old/a.tif"));
    ASSERT_EQ(RasterUtil::ReplaceDatasetPaths(moved.get(), nullptr, from.get(), to.get(), VARIANT_FALSE, VARIANT_FALSE), S_OK);
    EXPECT_EQ(pixels(moved.get()), "0 1");
}

TEST(PathWalks, EndInObjectsThatContainThemselves) {
    const auto properties = createObject<IPropertySet>(CLSID_PropertySet);
    // The set holds a reference to itself. A walk that followed each value without noticing the
    // repeat would never come back.
    properties->SetProperty(L"Self"_bstr, Variant(properties));
    EXPECT_EQ(QueryDatasetPaths(properties.get(), texts({}).get(), norvQueryNames), S_OK);
    EXPECT_EQ(RasterUtil::ReplaceDatasetPaths(properties.get(), nullptr, texts({L"a"}).get(), texts({L"b"}).get(), VARIANT_FALSE,
                                              VARIANT_FALSE),
              S_FALSE);
    // Breaks the circle of references. Otherwise the count of the set could not fall to zero and
    // it would stay in memory.
    properties->RemoveProperty(L"Self"_bstr);
}

TEST(FunctionTemplates, SaveAndLoad) {
    const TemporaryFolder folder;
    ComPtr<IArray> templates;
    // The argument may be JSON text. An empty list is valid but holds nothing, hence S_FALSE.
    EXPECT_EQ(LoadFunctionTemplates(L"[]", &templates), S_FALSE);
    ComPtr<IRasterFunction> identity;
    ComPtr<IRasterFunctionArguments> arguments;
    ASSERT_EQ(RasterUtil::LoadRasterFunction(L"Identity", &identity, &arguments), S_OK);
    // A bare function is refused; it has to be wrapped in a template, as below, before it can be
    // saved.
    EXPECT_EQ(RasterUtil::SaveRasterFunction(identity.get(), L"xml", text(folder / "plain.xml")), E_INVALIDARG);
    const auto functionTemplate = createObject<IFunctionTemplate>(CLSID_RasterFunctionTemplate);
    functionTemplate->put_Function(identity.get());
    const auto function = query<IRasterFunction>(functionTemplate);
    for (const wchar_t* format : {L"xml", L"json", L"binary"}) {
        const String path = text(folder / "kept.rft.") + format;
        // The stream is a temporary that closes at the end of the statement, so these three bytes
        // are on disk before the next call.
        std::ofstream(path.ToUtf8()) << "old";
        EXPECT_EQ(RasterUtil::SaveRasterFunction(function.get(), L"nonsense", path), E_INVALIDARG);
        // An unknown format must be refused before the file is opened for writing, or the old
        // contents would be lost. The size of 3 shows that "old" is still there.
        EXPECT_EQ(std::filesystem::file_size(path.ToUtf8()), 3u);
        ASSERT_EQ(RasterUtil::SaveRasterFunction(function.get(), format, path), S_OK) << path.ToUtf8();
        ComPtr<IRasterFunction> loaded;
        // Loading gets no format, so it must tell XML, JSON and binary apart by itself.
        EXPECT_EQ(RasterUtil::LoadRasterFunction(path, &loaded, &arguments), S_OK) << path.ToUtf8();
        EXPECT_TRUE(query<IFunctionTemplate>(loaded)) << path.ToUtf8();
    }
}

TEST(FunctionTemplates, OfTheInstallationAreReadOnce) {
    const TemporaryFolder installation;
    const auto functions = installation / "Resources/Raster/Functions/Own";
    std::filesystem::create_directories(functions);
    // The library finds the installation through this variable, so it must be set before the
    // templates are loaded.
    setenv("NORV_INSTALL", installation.path().c_str(), 1);
    const auto identity = query<IRasterFunction>(makeTemplate(CLSID_IdentityFunction, nullptr));
    // The first round refreshes, as another test in the same process may have filled the list
    // before. The second adds "b" without a refresh and still sees 1 template. The third saves "b"
    // again, refreshes and sees 2.
    for (const auto& [name, refresh, expected] : {std::tuple("a", true, 1), {"b", false, 1}, {"b", true, 2}}) {
        check(RasterUtil::SaveRasterFunction(identity.get(), L"xml", text(functions / name) + L".rft.xml"));
        ComPtr<IArray> found;
        int32_t count = 0;
        EXPECT_EQ(RasterUtil::LoadSystemFunctionTemplates(&found, refresh), S_OK);
        found->get_Count(&count);
        EXPECT_EQ(count, expected);
    }
    unsetenv("NORV_INSTALL");
}

TEST(CloudOptimisedFiles, OfLargeSourcesNeedPyramids) {
    const TemporaryFolder folder;
    ComPtr<IRasterDataset> copy;
    ComPtr<IErrorInfo> error;
    BString description;
    // 520 is just above the limit of 512 on both sides, and the dataset has no pyramids.
    const auto source = makeDataset({.columns = 520, .rows = 520});
    EXPECT_EQ(RasterUtil::GenerateCOGDataset(text(folder / "a.tif"), source.get(), nullptr, nullptr, &copy), E_FAIL);
    // Takes the error object of the current thread, which also clears it, so it has to be read
    // before another call sets a new one.
    ASSERT_EQ(GetErrorInfo(0, &error), S_OK);
    error->GetDescription(&description);
    EXPECT_EQ(String(description), L"The file is greater than 512xH or Wx512, but has no overviews.");
    // The failure must not leave a partly written file behind.
    EXPECT_FALSE(std::filesystem::exists(folder / "a.tif"));
}

TEST(ModulePaths, OnlyTrustedFoldersWhenAsked) {
    const TemporaryFolder folder;
    std::ofstream(folder / "x.py") << "pass";
    // Starts with the text of the functions folder, climbs to the root and goes down to x.py.
    // Extra ".." at the root stay there, so the exact depth does not matter. A check of the prefix
    // alone would accept this path.
    const String outside = RasterUtil::GetRasterFunctionsHome() + L"/../../../../../../../../../.." + text(folder / "x.py");
    BString path;
    EXPECT_EQ(RasterUtil::GetAbsoluteModulePath(text(folder / "x.py"), true, &path), S_OK);
    for (const auto& module : {text(folder / "x.py"), outside})
        EXPECT_EQ(RasterUtil::GetAbsoluteModulePath(module, false, &path), HRESULT(0x800482A6)) << module.ToUtf8();
    // An empty path means that there is no module, which is told apart from a refused one.
    EXPECT_EQ(RasterUtil::GetAbsoluteModulePath(L"", false, &path), S_FALSE);
}

TEST(ModulePaths, OfRasterTypesMoveWithTheInstallation) {
    const String module = RasterUtil::GetRasterTypesHome() + L"/Own/x.py";
    BString kept, path;
    ASSERT_EQ(RasterUtil::GetPRTRelativeModulePath(module, &kept), S_OK);
    // The folder of the installation is replaced by the mark "[types]", so the stored text fits
    // any place it is installed in. Paths outside that folder give S_FALSE in both directions.
    EXPECT_EQ(String(kept), L"[types]Own/x.py");
    ASSERT_EQ(RasterUtil::GetPRTAbsoluteModulePath(kept, &path), S_OK);
    EXPECT_EQ(String(path), module);
    EXPECT_EQ(RasterUtil::GetPRTRelativeModulePath(L"/elsewhere/x.py", &kept), S_FALSE);
    EXPECT_EQ(RasterUtil::GetPRTAbsoluteModulePath(L"/elsewhere/x.py", &path), S_FALSE);
}

TEST(SmallUtilities, ProgramsEndWithTheirCode) {
    EXPECT_EQ(RasterUtil::Execute(L"/bin/true", L""), S_OK);
    EXPECT_TRUE(FAILED(RasterUtil::Execute(L"/bin/false", L"")));
    EXPECT_TRUE(FAILED(RasterUtil::Execute(L"/no/such/program", L"")));
    EXPECT_TRUE(FAILED(RasterUtil::Execute(L"/bin/sh", L"-c \"exit 5\"")));
    // An exit status has room for 8 bits, too few for an HRESULT. A program can therefore write
    // its result to the file descriptor whose number is in NORV_EXIT_CODE. The written 5 counts as
    // success, although the same exit status alone failed above.
    EXPECT_EQ(RasterUtil::Execute(L"/bin/sh", L"-c \"echo 5 >&$NORV_EXIT_CODE; exit 5\""), S_OK);  // a success code of 32 bits
    const TemporaryFolder folder;
    // The quoted text must arrive as one argument. Splitting at the blank would create two files,
    // and a shell would end the command at the semicolon.
    EXPECT_EQ(RasterUtil::Execute(L"/bin/touch", L"\"" + text(folder / "a b;c") + L"\""), S_OK);
    EXPECT_TRUE(std::filesystem::exists(folder / "a b;c"));
}

TEST(SmallUtilities, RastersFromText) {
    const TemporaryFolder folder;
    makeFile(folder / "a.tif");
    for (const auto& [name, result] : {std::pair("a.tif", S_OK), {"none.tif", E_INVALIDARG}}) {
        const auto paths = createObject<IJSONArray>(CLSID_JSONArray);
        paths->AddString(BString(text(folder / name)));
        ComPtr<IArray> rasters;
        EXPECT_EQ(RasterUtil::JSONToRasterArray(paths.get(), &rasters), result) << name;
        // On failure the output stays null, so callers never get a partly filled array.
        EXPECT_EQ(bool(rasters), result == S_OK) << name;
    }
}

TEST(SmallUtilities, Lists) {
    // The two calls differ in the empty entry alone. With it the answer is false, although "b",
    // which starts "bz", comes after it.
    EXPECT_FALSE(RasterUtil::MatchPrefix(texts({L"a", L"", L"b"}).get(), L"bz"));
    EXPECT_TRUE(RasterUtil::MatchPrefix(texts({L"a", L"b"}).get(), L"bz"));
    const auto target = texts({L"ab"});
    RasterUtil::AddUnique(texts({L"abc", L"x"}).get(), target.get());
    int32_t count = 0;
    target->get_Count(&count);
    // Were only equal texts duplicates, there would be 3 entries. "abc" is left out because "ab",
    // already in the target, is its prefix.
    EXPECT_EQ(count, 2);
    EXPECT_EQ(RasterUtil::ConvertPixelType(L"8_bit_unsigned"), 3);
    EXPECT_EQ(String(RasterUtil::ConvertPixelType(rstPixelType(65))), L"UNKNOWN");
    const auto first = texts({L"a"}), same = texts({L"a"}), other = texts({L"b"});
    // Compares contents and not addresses: first and same are two separate arrays.
    EXPECT_EQ(RasterUtil::CompareObject(first.get(), same.get()), S_OK);
    EXPECT_EQ(RasterUtil::CompareObject(first.get(), other.get()), S_FALSE);
    EXPECT_EQ(RasterUtil::CompareObject(first.get(), nullptr), S_FALSE);

    // The elements choose the type of the array: whole numbers give longs, one fraction turns the
    // list into doubles, and texts give strings. An empty list gives null with S_FALSE, and a mix
    // of number and text is refused.
    const struct { const wchar_t* json; HRESULT result; ComPtr<IUnknown> expected; } lists[] = {
        {L"[3, -2]", S_OK, longs({3, -2}).Object()}, {L"[0.5, 2]", S_OK, doubles({0.5, 2}).Object()},
        {LR"(["a", "b"])", S_OK, texts({L"a", L"b"})}, {L"[]", S_FALSE, nullptr}, {LR"([1, "b"])", E_INVALIDARG, nullptr}};
    for (const auto& [text, result, expected] : lists) {
        const auto json = createObject<IJSONArray>(CLSID_JSONArray);
        check(json->Parse(BString(text)));
        ComPtr<IUnknown> values;
        EXPECT_EQ(RasterUtil::JSONToValueArray(json.get(), &values), result) << String(text).ToUtf8();
        // For the last two lists both sides are null, which must count as equal.
        EXPECT_EQ(RasterUtil::CompareObject(values.get(), expected.get()), S_OK) << String(text).ToUtf8();
    }
    double minimum = 1, maximum = 0;  // an empty range
    // A minimum above the maximum stands for no values yet. The first list makes the range -1 to
    // 4, the second widens it to -1 to 7, so the call extends what it is given.
    for (const auto& more : {doubles({4, -1}), doubles({2, 7})})
        EXPECT_EQ(RasterUtil::Minmax(query<IDoubleArray>(more.Object()).get(), minimum, maximum), S_OK);
    EXPECT_EQ(minimum, -1);
    EXPECT_EQ(maximum, 7);
}

}
