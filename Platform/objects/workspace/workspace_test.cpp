/*
 * Exercises workspaces through their COM-style interfaces: factories open or create them, names
 * lead to them, and the checks look at both the returned codes and what is left on disk. Small
 * helpers build tables, names and row counts, so that the tests read as sequences of calls. Tests
 * that change the current directory, limit file sizes, hold locks or get killed run that part in
 * an OtherProcess, whose end() must give 0 where it is asked for. With tell() and await() two
 * processes hand control to one another, so the order of these calls in both bodies has to match.
 */
#include <csignal>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>
#include "Modules/testing/OtherProcess.h"
#include "Modules/testing/testing.h"
#include "platform.h"

inline namespace tessarin {

namespace {

using testing_support::TemporaryFolder, testing_support::OtherProcess;

BString text(const std::filesystem::path& path) { return BString(String(path.c_str())); }

// EXPECT is used because gtest allows ASSERT only in functions returning void. The program id is
// printed on failure, since many tests come through here with different factories.
ComPtr<IWorkspaceFactory> factoryOf(const wchar_t* progId) {
    ComPtr<IWorkspaceFactory> factory;
    EXPECT_EQ(HxCreateInstance(progId, IWorkspaceFactory::iid, reinterpret_cast<void**>(&factory)), S_OK) << String(progId).ToUtf8();
    return factory;
}
ComPtr<IWorkspace> openWorkspace(const wchar_t* progId, const BString& path) {
    ComPtr<IWorkspace> workspace;
    EXPECT_EQ(factoryOf(progId)->OpenFromFile(path, 0, &workspace), S_OK);
    return workspace;
}
constexpr const wchar_t* geodatabases = L"norvDataSourcesJOV.FileJOVWorkspaceFactory";
constexpr const wchar_t* packages = L"norvDataSourcesJOV.SqlWorkspaceFactory.1";

// One integer field is enough for these tests; insertRows fills the value at index 0 and nothing
// else.
ComPtr<ITable> makeTable(const ComPtr<IWorkspace>& workspace, const wchar_t* name) {
    return testing_support::makeTable(workspace.get(), name, {{L"Number", norvFieldInteger}});
}
ComPtr<ITable> openTable(IWorkspace* workspace, const wchar_t* name) {
    ComPtr<ITable> table;
    EXPECT_EQ(query<ITableWorkspace>(workspace)->OpenTable(BString(name), &table), S_OK);
    return table;
}
// Writes the values 0 to count - 1 through one insert cursor and one reused buffer, so a count of
// 3 gives rows 0, 1 and 2. It stops at the first failure and returns that code; it takes nothing
// back itself, so whether earlier rows stay depends on the transaction around it. The cursor is
// released on return, which matters to tests that wait for locks.
HRESULT insertRows(ITable* table, int32_t count) {
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    RETURN_IF_FAILED(table->Insert(VARIANT_FALSE, &cursor));
    table->CreateRowBuffer(&buffer);
    for (int32_t i = 0; i < count; ++i) {
        buffer->put_Value(0, Variant(i));
        RETURN_IF_FAILED(cursor->InsertRow(buffer.get(), nullptr));
    }
    return S_OK;
}
int64_t rowCount(ITable* table) {
    // A count that fails without writing leaves -1, which equals no expected count.
    int64_t rows = -1;
    table->RowCount(nullptr, &rows);
    return rows;
}

TEST(Workspaces, AnswerWhatTheirKindAnswers) {
    TemporaryFolder folder;
    ComPtr<IWorkspaceName> name;
    ASSERT_EQ(factoryOf(geodatabases)->Create(text(folder.path()), L"places"_bstr, nullptr, 0, &name), S_OK);
    // The extension makes no difference: "places" and "places.jov" mean the same geodatabase, so
    // creating the second must fail.
    EXPECT_EQ(factoryOf(geodatabases)->Create(text(folder.path()), L"places.jov"_bstr, nullptr, 0, &name), DATASET_E_EXISTS);
    // The order matters: the n-th interface belongs to the n-th digit of the answers below. A new
    // interface needs a digit at the same position in all the strings.
    const GUID interfaces[] = {IFileRasterWorkspace::iid,
                               IExtendedRasterWorkspace::iid,
                               IGeodatabaseRasterWorkspace::iid,
                               INameExistence::iid,
                               ISpatialReferenceStore::iid,
                               INativeTypeSource::iid,
                               IDatasetDeletion::iid,
                               ITableWorkspace::iid,
                               ISQLSyntax::iid,
                               ITableRules::iid,
                               ITransactions::iid,
                               ITransactionOptions::iid,
                               IFormatMappingWorkspace::iid,
                               IEngineConnection::iid,
                               IDbmsKind::iid};
    // A 1 means that QueryInterface succeeds. For the raster folder, "110000100000000" has ones at
    // positions 1, 2 and 7: IFileRasterWorkspace, IExtendedRasterWorkspace and IDatasetDeletion.
    // The last three interfaces are refused by all kinds listed here. The path of the geodatabase
    // ends in a slash on purpose, and new.gpkg does not exist yet: opening a package that is
    // missing succeeds.
    const struct { const wchar_t* factory; BString path; std::string answers; norvWorkspaceType type; } kinds[] = {
        {L"norvDataSourcesRaster.RasterWorkspaceFactory", text(folder.path()), "110000100000000", norvWorkspaceFolder},
        {L"norvDataSourcesFile.ShapefileWorkspaceFactory", text(folder.path()), "000000111000000", norvWorkspaceFolder},
        {L"norvDataSourcesFile.DravelWorkspaceFactory.1", text(folder.path()), "000000111100000", norvWorkspaceFolder},
        {L"norvDataSourcesFile.TextFileWorkspaceFactory", text(folder.path()), "000000011000000", norvWorkspaceFolder},
        {geodatabases, text(folder / "places.jov/"), "011111111011000", norvWorkspaceLocalDatabase},
        {packages, text(folder / "new.gpkg"), "011111111011000", norvWorkspaceLocalDatabase},
        {L"norvDataSourcesJOV.InMemoryWorkspaceFactory", L"GPInMemoryWorkspace", "110000111011000", norvWorkspaceLocalDatabase}};
    for (const auto& kind : kinds) {
        auto workspace = openWorkspace(kind.factory, kind.path);
        std::string answers;
        for (const GUID& iid : interfaces) {
            void* found = nullptr;
            answers += workspace->QueryInterface(iid, &found) == S_OK ? '1' : '0';
            // A successful QueryInterface hands over a reference, which has to be given back or
            // the workspace would outlive the loop.
            if (found) static_cast<IUnknown*>(found)->Release();
        }
        norvWorkspaceType type{};
        workspace->get_Type(&type);
        EXPECT_EQ(answers, kind.answers) << String(kind.factory).ToUtf8();
        EXPECT_EQ(type, kind.type);

        ComPtr<IName> full;  // opens the same workspace again
        ComPtr<IUnknown> again;
        ASSERT_EQ(query<IDataset>(workspace)->get_FullName(&full), S_OK);
        ASSERT_EQ(full->Open(&again), S_OK);
        // Opening a database again through its name must give the very same object, while a folder
        // gives another object with the same path.
        EXPECT_EQ(sameObject(again.get(), workspace.get()), kind.type != norvWorkspaceFolder);
        BString path, reopened;
        workspace->get_PathName(&path);
        query<IWorkspace>(again)->get_PathName(&reopened);
        EXPECT_EQ(path, reopened);
    }
    // Failures must tell their causes apart: an empty path is an invalid argument, an absent
    // folder or geodatabase is missing, and a connection file that cannot be used is a connection
    // error. Unlike a package, a missing .jov is not created by opening it.
    ComPtr<IWorkspace> none;
    EXPECT_EQ(factoryOf(L"norvDataSourcesRaster.RasterWorkspaceFactory")->OpenFromFile(L""_bstr, 0, &none), E_INVALIDARG);
    EXPECT_EQ(factoryOf(L"norvDataSourcesRaster.RasterWorkspaceFactory")->OpenFromFile(text(folder / "none"), 0, &none), DATASET_E_MISSING);
    EXPECT_EQ(factoryOf(L"norvDataSourcesJOV.QuvWorkspaceFactory")->OpenFromFile(L"/x.quv"_bstr, 0, &none), WORKSPACE_E_CONNECT);
    EXPECT_EQ(factoryOf(geodatabases)->OpenFromFile(text(folder / "none.jov"), 0, &none), DATASET_E_MISSING);
}

TEST(Workspaces, DeletedGeodatabasesLeaveNothingBehind) {
    TemporaryFolder folder;
    ComPtr<IWorkspaceName> name;
    factoryOf(geodatabases)->Create(text(folder.path()), L"a"_bstr, nullptr, 0, &name);
    // The geodatabase was created above, but the package comes into being by being opened.
    auto first = openWorkspace(geodatabases, text(folder / "a.jov")), second = openWorkspace(packages, text(folder / "b.gpkg"));
    auto table = makeTable(first, L"T");
    EXPECT_EQ(insertRows(table.get(), 3), S_OK);
    makeTable(second, L"T");
    // Both workspaces are deleted while they are still referenced, and a table of the first one is
    // still held as well.
    EXPECT_EQ(query<IDataset>(first)->Delete(), S_OK);
    EXPECT_EQ(query<IDataset>(second)->Delete(), S_OK);
    EXPECT_LT(insertRows(table.get(), 1), 0);  // whoever still uses a table gets failures, not a crash
    // An empty folder also proves that no side files of either database remain.
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

// Makes a dataset name of the given class. Without a workspace the name carries only its text, and
// the workspace asked to delete looks for it in its own place; with one, the name also says where
// the dataset belongs, and the tests below rely on that difference.
ComPtr<IDatasetName> nameOf(const GUID& kind, const wchar_t* text, const ComPtr<IWorkspace>& workspace = {}) {
    ComPtr<IDatasetName> name;
    ComPtr<IName> place;
    EXPECT_EQ(HxCreateInstance(kind, name), S_OK);
    name->put_Name(BString(text));
    // The full name of a workspace is an IName that also answers IWorkspaceName, which is what a
    // dataset name takes.
    if (workspace) query<IDataset>(workspace)->get_FullName(&place);
    if (workspace) name->putref_WorkspaceName(query<IWorkspaceName>(place).get());
    return name;
}

// One name serves several workspaces, each of which has such a dataset.
TEST(Workspaces, DeleteTheirOwnByANameWithoutAWorkspace) {
    TemporaryFolder folder;
    // Both names are made once, outside the loops, so a deletion that tied a name to the first
    // workspace would make the later ones fail. The colon is part of the file name.
    const auto raster = nameOf(CLSID_RasterDatasetName, L"12:30.tif"), table = nameOf(CLSID_TableName, L"T");
    for (const char* part : {"first", "second"}) {
        const std::filesystem::path place = folder / part;
        std::filesystem::create_directory(place);
        // A folder opened for tables must delete rasters as well, so the file is made anew for
        // each of the two.
        for (const auto& workspace : {testing_support::openFolder(place), testing_support::openTableFolder(place)}) {
            testing_support::makeFile(place / "12:30.tif").reset();
            EXPECT_EQ(query<IDatasetDeletion>(workspace)->DeleteByName(raster.get()), S_OK);
            EXPECT_FALSE(std::filesystem::exists(place / "12:30.tif"));
        }
        for (const auto& workspace : {testing_support::openTableFolder(place), testing_support::makeGeodatabase(place),
                                      testing_support::memoryWorkspace()}) {
            makeTable(workspace, L"T");
            ComPtr<ITable> left;
            EXPECT_EQ(query<IDatasetDeletion>(workspace)->DeleteByName(table.get()), S_OK);
            EXPECT_EQ(query<ITableWorkspace>(workspace)->OpenTable(L"T"_bstr, &left), DATASET_E_MISSING);
        }
    }
}

String pathOf(const ComPtr<IWorkspace>& workspace) {
    BString path;
    workspace->get_PathName(&path);
    return String(path);
}
// Opens the dataset through the name alone, so the pixels show which folder the name leads to.
std::string pixelsOf(const ComPtr<IDatasetName>& name) {
    ComPtr<IUnknown> dataset;
    EXPECT_EQ(query<IName>(name)->Open(&dataset), S_OK);
    return testing_support::pixels(dataset.get());
}

// Both folders have the same files, with other pixels.
TEST(Workspaces, StayWhereTheyWereOpened) {
    TemporaryFolder folder;
    // The current directory belongs to the whole process, so changing it here would disturb the
    // other tests.
    OtherProcess user([&](OtherProcess&) {
        const std::filesystem::path places[] = {folder / "first", folder / "second"};
        for (const auto& place : places) {
            std::filesystem::create_directories(place / "tiles/new");
            for (const char* file : {"tiles/a.tif", "tiles/b.tif", "tiles/c.tif", "tiles/new/d.tif"})
                testing_support::makeFile(place / file, {.columns = 1, .rows = 1, .values = {place == places[0] ? 1.0 : 2.0}}).reset();
            testing_support::makeGeodatabase(place / "tiles", "g");
            for (const wchar_t* table : {L"T", L"U"}) makeTable(testing_support::openTableFolder(place / "tiles"), table);
        }
        // From here on things are opened by relative paths, which would mean the second folder
        // once the current directory changes.
        std::filesystem::current_path(places[0]);
        const auto rasters = testing_support::openFolder("tiles"), tables = testing_support::openTableFolder("tiles"),
                   geodatabase = openWorkspace(geodatabases, L"tiles/g.jov"), memory = testing_support::memoryWorkspace();
        const String nameOfMemory = pathOf(memory);
        ComPtr<ITable> table;
        ComPtr<IRasterDataset> dataset;
        ComPtr<IName> told;
        ComPtr<IEnumDatasetName> names;
        ComPtr<IDatasetName> listed, next;
        EXPECT_EQ(query<ITableWorkspace>(tables)->OpenTable(L"U"_bstr, &table), S_OK);
        EXPECT_EQ(query<IRasterWorkspace>(rasters)->OpenRasterDataset(L"a.tif"_bstr, &dataset), S_OK);
        EXPECT_EQ(query<IDataset>(dataset)->get_FullName(&told), S_OK);
        // The enumerator is left half read; its second name is fetched only after the change of
        // directory.
        EXPECT_EQ(rasters->get_DatasetNames(norvDatasetTypeRaster, &names), S_OK);
        EXPECT_EQ(names->Next(&listed), S_OK);
        // Stored names go through a saved form and come back, so unlike the live ones they are
        // resolved again from the current directory.
        const auto saved = testing_support::stored(listed);
        const auto below = testing_support::openFolder("tiles/new");
        const auto savedBelow = testing_support::stored(nameOf(CLSID_RasterDatasetName, L"d.tif", below));
        const auto around = testing_support::openFolder("../first/tiles");  // resolves to the same folder from both
        const auto savedAround = testing_support::stored(nameOf(CLSID_RasterDatasetName, L"c.tif", around));
        dataset.reset();
        // The current directory moves along with the renamed folder, so "tiles" still leads to the
        // right place while the old absolute path does not exist. Creating a table now fails if
        // the workspace relies on that absolute path alone. The folder gets its old name back
        // before the next step.
        std::filesystem::rename(places[0], folder / "renamed");
        EXPECT_EQ(pathOf(rasters), L"tiles");
        makeTable(tables, L"New");
        std::filesystem::rename(folder / "renamed", places[0]);

        std::filesystem::current_path(places[1]);
        EXPECT_EQ(pathOf(memory), nameOfMemory);
        EXPECT_EQ(names->Next(&next), S_OK);
        // Names obtained from open objects keep to the first folder, including the one that the
        // enumerator gives only now.
        for (const auto& name : {listed, next, query<IDatasetName>(told)}) EXPECT_EQ(pixelsOf(name), "1");
        EXPECT_EQ(pixelsOf(saved), "2");  // a copied project reads its own
        // Read from here, the stored names mean files in the second folder, which do exist. The
        // workspace of the first folder must refuse them and not delete its own files of the same
        // names.
        for (const auto& name : {saved, savedBelow})
            EXPECT_EQ(query<IDatasetDeletion>(rasters)->DeleteByName(name.get()), DATASET_E_MISSING);
        openTable(tables.get(), L"New");
        // The path reported now has to work from the new directory: were it still "tiles", the
        // file would land in the second folder.
        testing_support::makeFile(std::filesystem::path(pathOf(rasters).ToUtf8()) / "new.tif").reset();
        EXPECT_TRUE(std::filesystem::exists(places[0] / "tiles/new.tif"));
        // The deletions cover the different ways to name a dataset: without a workspace, with the
        // live one, by a stored name, by the open dataset, and the geodatabase itself.
        EXPECT_EQ(query<IDatasetDeletion>(rasters)->DeleteByName(nameOf(CLSID_RasterDatasetName, L"a.tif").get()), S_OK);
        EXPECT_EQ(query<IDatasetDeletion>(rasters)->DeleteByName(nameOf(CLSID_RasterDatasetName, L"b.tif", rasters).get()), S_OK);
        // "../first/tiles" means the first folder from either directory, so this stored name is
        // accepted where the other two were not.
        EXPECT_EQ(query<IDatasetDeletion>(around)->DeleteByName(savedAround.get()), S_OK);
        EXPECT_EQ(query<IDatasetDeletion>(tables)->DeleteByName(nameOf(CLSID_TableName, L"T").get()), S_OK);
        EXPECT_EQ(query<IDatasetDeletion>(tables)->Delete(query<IDataset>(table).get()), S_OK);
        EXPECT_EQ(query<IDataset>(geodatabase)->Delete(), S_OK);
        // Each file must be gone from the first folder and untouched in the second; a path
        // resolved against the current directory would show up as the reverse.
        for (const char* file : {"tiles/a.tif", "tiles/b.tif", "tiles/c.tif", "tiles/T.dbf", "tiles/U.dbf", "tiles/g.jov"}) {
            EXPECT_FALSE(std::filesystem::exists(places[0] / file));
            EXPECT_TRUE(std::filesystem::exists(places[1] / file));
        }
    });
    EXPECT_EQ(user.end(), 0);
}

// A workspace opened through a link belongs to the geodatabase that the link led to at that time.
// When a folder on the way is swapped for another, deleting must fail and not hit the newcomer;
// when the geodatabase's own path is a link, only the link goes.
TEST(Geodatabases, StayWhereLinksToThemGo) {
    TemporaryFolder folder;
    OtherProcess user([&](OtherProcess&) {
        std::filesystem::current_path(folder.path());
        for (const char* version : {"old", "new"}) {
            std::filesystem::create_directory(version);
            testing_support::makeGeodatabase(version, "g");
        }
        std::filesystem::create_symlink("old", "current");
        // One link stands for the folder above the geodatabase, the other for the geodatabase
        // itself.
        std::filesystem::create_symlink("new/g.jov", "link.jov");
        const auto current = openWorkspace(geodatabases, L"current/g.jov"), link = openWorkspace(geodatabases, L"link.jov");
        // First the link leads nowhere, then to a folder that has a g.jov of its own. Both must
        // count as missing, and the second case would destroy the wrong data if the path were
        // simply followed again.
        for (const char* later : {"gone", "new"}) {
            std::filesystem::remove("current");
            std::filesystem::create_symlink(later, "current");
            EXPECT_EQ(query<IDataset>(current)->Delete(), DATASET_E_MISSING) << later;
        }
        std::filesystem::current_path("/");
        EXPECT_EQ(query<IDataset>(link)->Delete(), S_OK);
        EXPECT_FALSE(std::filesystem::is_symlink(folder / "link.jov"));
        // Neither deletion may have reached the data behind the links, so both databases still
        // have their file.
        for (const char* version : {"old", "new"}) EXPECT_TRUE(std::filesystem::exists(folder / version / "g.jov/geodatabase.gpkg"));
    });
    EXPECT_EQ(user.end(), 0);
}

TEST(Geodatabases, DeleteNothingForTheNamesOfOthers) {
    TemporaryFolder folder;
    OtherProcess user([&](OtherProcess&) {
        std::filesystem::current_path(folder.path());
        const auto own = openWorkspace(packages, L"own.gpkg"), other = openWorkspace(packages, L"other.gpkg");
        const auto deletion = query<IDatasetDeletion>(own);
        // Both packages get a table and a raster of the same names, so a deletion that compares
        // only the text would find a victim in the wrong one.
        for (const auto& workspace : {own, other}) {
            makeTable(workspace, L"T");
            EXPECT_EQ(CreateRasterTables(workspace.get(), L"dem"), S_OK);
        }
        const auto table = nameOf(CLSID_TableName, L"T", other), raster = nameOf(CLSID_RasterDatasetName, L"dem", other);
        for (const auto& name : {table, raster}) EXPECT_EQ(deletion->DeleteByName(name.get()), DATASET_E_MISSING);
        EXPECT_EQ(deletion->Delete(query<IDataset>(makeTable(other, L"dem")).get()), DATASET_E_MISSING);  // own has a raster of that name
        EXPECT_EQ(query<IDataset>(other)->Delete(), S_OK);
        // The name still points to the deleted package. Since opening a missing package creates
        // it, looking the raster up carelessly would bring the file back; the check after the loop
        // makes sure that it does not.
        for (const auto& workspace : {own, testing_support::memoryWorkspace(), testing_support::openFolder(folder.path())})
            EXPECT_EQ(query<IDatasetDeletion>(workspace)->DeleteByName(raster.get()), DATASET_E_MISSING);
        EXPECT_FALSE(std::filesystem::exists("other.gpkg"));

        const auto linked = nameOf(CLSID_TableName, L"T", own);
        ComPtr<IWorkspaceName> place;
        linked->get_WorkspaceName(&place);
        // The name now gives the path of a link, yet the link leads to the workspace's own file,
        // so the deletion must be accepted: places are compared by where they lead, not by
        // spelling.
        place->put_PathName(L"link.gpkg"_bstr);
        std::filesystem::create_symlink("own.gpkg", "link.gpkg");
        EXPECT_EQ(deletion->DeleteByName(linked.get()), S_OK);
        // The package was opened by a relative path, so the last two deletions must not depend on
        // the directory any more.
        std::filesystem::current_path("/");
        EXPECT_EQ(deletion->DeleteByName(nameOf(CLSID_RasterDatasetName, L"dem", own).get()), S_OK);
        EXPECT_EQ(query<IDataset>(own)->Delete(), S_OK);
        EXPECT_FALSE(std::filesystem::exists(folder / "own.gpkg"));
    });
    EXPECT_EQ(user.end(), 0);
}

TEST(WorkspaceNames, LeadToTheFolderOfTheirConnection) {
    TemporaryFolder folder;
    ComPtr<IWorkspaceName> place;
    ComPtr<IPropertySet> connection;
    testing_support::makeFile(folder / "a.tif").reset();
    const auto raster = nameOf(CLSID_RasterDatasetName, L"a.tif", testing_support::openFolder(folder.path()));
    raster->get_WorkspaceName(&place);
    // Properties read from a name are put back into it and then the path is cleared, so the
    // connection alone has to tell the folder.
    query<IWorkspaceNameConnection>(place)->get_ConnectionProperties(&connection);
    query<IWorkspaceNameConnection>(place)->putref_ConnectionProperties(connection.get());
    place->put_PathName(nullptr);
    // The root folder is asked, so the file can be found only through the workspace in the name.
    EXPECT_EQ(query<IDatasetDeletion>(testing_support::openFolder("/"))->DeleteByName(raster.get()), S_OK);
    EXPECT_FALSE(std::filesystem::exists(folder / "a.tif"));
}

// Saves a name with a connection string and loads it into a name that already stands for a folder.
// Everything must be replaced, including the type, and clearing the connection properties must
// clear the connection string with its password too.
TEST(WorkspaceNames, SurviveStreamsAndForgetSecrets) {
    ComPtr<IWorkspaceName> name;
    HxCreateInstance(CLSID_WorkspaceName, name);
    name->put_WorkspaceFactoryProgID(L"norvDataSourcesJOV.QuvWorkspaceFactory"_bstr);
    name->put_ConnectionString(L"SERVER=s;USER=u;ENCRYPTED_PASSWORD=p"_bstr);
    ComPtr<IMemoryBlobStream> stream;
    ComPtr<IName> root;
    HxCreateInstance(CLSID_MemoryBlobStream, stream);
    ASSERT_EQ(query<IPersistStream>(name)->Save(stream.get(), true), S_OK);
    // Saving leaves the stream at its end, so it has to be rewound before loading.
    stream->Seek(0, 0, nullptr);
    query<IDataset>(testing_support::openFolder("/"))->get_FullName(&root);
    const auto copy = query<IWorkspaceName>(root);
    ASSERT_EQ(query<IPersistStream>(copy)->Load(stream.get()), S_OK);
    VARIANT_BOOL equal = VARIANT_FALSE;
    query<IClone>(copy)->IsEqual(query<IClone>(name).get(), &equal);
    EXPECT_EQ(equal, VARIANT_TRUE);
    norvWorkspaceType type{};
    copy->get_Type(&type);
    EXPECT_EQ(type, norvWorkspaceRemoteDatabase);
    BString connection;
    query<IWorkspaceNameConnection>(copy)->putref_ConnectionProperties(nullptr);
    copy->get_ConnectionString(&connection);
    EXPECT_EQ(connection, L"");
}

// The writer holds an uncommitted third row in Busy while this process tries the same package.
// Reading must go on and show only committed rows, a second writer must wait, and the lock on the
// table must be gone once the writer's cursor is released.
TEST(Processes, ExcludeEachOtherTableByTable) {
    TemporaryFolder folder;
    const BString path = text(folder / "shared.gpkg");
    OtherProcess writer([&](OtherProcess& parent) {
        auto workspace = openWorkspace(packages, path);
        auto table = makeTable(workspace, L"Busy");
        makeTable(workspace, L"Free");
        insertRows(table.get(), 2);
        ComPtr<ICursor> cursor;
        ComPtr<IRowBuffer> buffer;
        // This cursor stays open on purpose: it keeps the row uncommitted and Busy locked until it
        // is reset.
        EXPECT_EQ(table->Insert(VARIANT_FALSE, &cursor), S_OK);
        table->CreateRowBuffer(&buffer);
        EXPECT_EQ(cursor->InsertRow(buffer.get(), nullptr), S_OK);
        parent.tell();
        parent.await();
        // The 0.3 seconds give the other process time to start its transaction while the cursor is
        // still open, so that it really has to wait.
        usleep(300000);
        cursor.reset();
        parent.tell();
        // Keeps the workspace and table of this process open while the other one searches Busy;
        // only the cursor is gone by then.
        parent.await();
    });
    writer.await();
    auto workspace = openWorkspace(packages, path);
    auto busy = openTable(workspace.get(), L"Busy"), open = openTable(workspace.get(), L"Free");
    ComPtr<ICursor> cursor;
    EXPECT_EQ(query<ISchemaLock>(busy)->ChangeSchemaLock(2), TABLE_E_SCHEMA_LOCKED);
    EXPECT_EQ(open->Search(nullptr, VARIANT_TRUE, &cursor), S_OK);  // while the other one writes
    cursor.reset();
    // The third row is written but not committed, so it does not count yet; it does after the wait
    // below.
    EXPECT_EQ(rowCount(busy.get()), 2);
    writer.tell();
    EXPECT_EQ(query<ITransactions>(workspace)->StartTransaction(), S_OK);  // waits until the writer is done
    EXPECT_EQ(insertRows(open.get(), 5), S_OK);
    EXPECT_EQ(query<ITransactions>(workspace)->CommitTransaction(), S_OK);
    EXPECT_EQ(rowCount(busy.get()), 3);
    writer.await();  // it releases the table after its transaction
    EXPECT_EQ(busy->Search(nullptr, VARIANT_TRUE, &cursor), S_OK);
    writer.tell();
    EXPECT_EQ(writer.end(), 0);
}

TEST(Processes, KilledOnesLeaveWholeTablesAndNoLocks) {
    TemporaryFolder folder;
    const BString path = text(folder / "killed.gpkg");
    OtherProcess victim([&](OtherProcess& parent) {
        auto workspace = openWorkspace(packages, path);
        auto table = makeTable(workspace, L"T");
        insertRows(table.get(), 10);
        query<ITransactions>(workspace)->StartTransaction();
        // Rows beyond the cache reach the disk before any commit, so the next one to open the
        // package has something to undo.
        insertRows(table.get(), 200000);  // more than the cache holds
        parent.tell();
        // The process must not return from here: leaving normally would release the objects in
        // order, and the kill is to strike in the middle of the transaction.
        pause();
    });
    victim.await();
    victim.endNow();
    auto workspace = openWorkspace(packages, path);
    auto table = openTable(workspace.get(), L"T");
    EXPECT_EQ(rowCount(table.get()), 10);
    // Inserting works only if the killed process left no lock behind.
    EXPECT_EQ(insertRows(table.get(), 1), S_OK);
}

// A limit on the size of files stands for a full disk.
TEST(Processes, LoseNothingWhenTheDiskIsFull) {
    TemporaryFolder folder;
    const BString path = text(folder / "full.gpkg");
    OtherProcess writer([&](OtherProcess&) {
        auto workspace = openWorkspace(packages, path);
        auto transactions = query<ITransactions>(workspace);
        auto table = makeTable(workspace, L"T"),
             plain = makeTable(openWorkspace(L"norvDataSourcesFile.ShapefileWorkspaceFactory", text(folder.path())), L"plain");
        EXPECT_EQ(insertRows(table.get(), 1000), S_OK);
        EXPECT_EQ(insertRows(plain.get(), 1000), S_OK);
        // By default this signal ends the process when a file grows past the limit. Ignored, it
        // lets the write fail with an error, as on a full disk.
        signal(SIGXFSZ, SIG_IGN);
        // 1 << 18 is 262144 bytes per file. The limit is set after the first 1000 rows are in, and
        // only in this process, so the checks after it are not affected.
        const rlimit most{1 << 18, 1 << 18};
        setrlimit(RLIMIT_FSIZE, &most);
        EXPECT_EQ(transactions->StartTransaction(), S_OK);
        // The insert runs before the commit, as the declarations are evaluated in order. Rows may
        // stay in the cache for a while, so the failure may show in either of the two.
        const HRESULT inserted = insertRows(table.get(), 100000), committed = transactions->CommitTransaction();
        EXPECT_TRUE(inserted < 0 || committed < 0);
        EXPECT_EQ(rowCount(table.get()), 1000);
        EXPECT_LT(insertRows(plain.get(), 100000), 0);
    });
    EXPECT_EQ(writer.end(), 0);
    EXPECT_EQ(rowCount(openTable(openWorkspace(packages, path).get(), L"T").get()), 1000);
    // Shapefile workspaces offer no transactions, so some rows of the failed insert may remain;
    // only the first 1000 are certain.
    EXPECT_GE(rowCount(
                  openTable(openWorkspace(L"norvDataSourcesFile.ShapefileWorkspaceFactory", text(folder.path())).get(), L"plain").get()),
              1000);
}

TEST(Processes, WriteOneTableTogether) {
    TemporaryFolder folder;
    const BString path = text(folder / "together.gpkg");
    std::vector<std::unique_ptr<OtherProcess>> writers;
    // The writers are started before this process opens the package, and they wait until the table
    // has been made.
    for (int i = 0; i < 4; ++i) writers.push_back(std::make_unique<OtherProcess>([&](OtherProcess& parent) {
        parent.await();
        auto workspace = openWorkspace(packages, path);
        auto table = openTable(workspace.get(), L"T");
        // Only successful inserts count, so a writer that finds the table locked tries again after
        // half a millisecond until its 50 rows are in. Any code other than the lock error fails
        // the test.
        for (int done = 0; done < 50;) {
            const HRESULT code = insertRows(table.get(), 1);
            done += code == S_OK;
            if (code != S_OK) { EXPECT_EQ(code, TABLE_E_LOCKED); usleep(500); }
        }
    }));
    auto workspace = openWorkspace(packages, path);
    auto table = makeTable(workspace, L"T");
    for (auto& writer : writers) writer->tell();
    for (auto& writer : writers) EXPECT_EQ(writer->end(), 0);
    // Four writers with 50 rows each make 200; fewer would mean that an insert reported success
    // and was lost.
    EXPECT_EQ(rowCount(table.get()), 200);
}

}

}
