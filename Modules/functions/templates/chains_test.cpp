/*
 * Tests chains of function templates from end to end, over small files whose result can be worked
 * out by hand. A function defined here adds two rasters, which gives the chains a second input.
 * The helpers build a nested template with variables and bind it to files, and the tests then
 * compare the pixels with one expected text. They do so after saving the dataset and opening it in
 * another process, after binding to a table row and after removing the templates. The last test
 * checks that a changed source property reaches the top of a chain with shared inputs.
 */
#include <gtest/gtest.h>
#include <set>
#include <spawn.h>
#include <sys/wait.h>
#include "Modules/testing/testing.h"
#include "functions/functions.h"

extern char** environ;

inline namespace tessarin {

namespace {

using namespace testing_support;

constexpr GUID CLSID_SumFunction = "{0F7A2A60-9C7B-4E0E-8E0B-6D1B7B1E5F21}"_guid;

class SumFunction final : public ComObject<SumFunction, BasicFunction> {  // of two rasters
public:
    SumFunction() : ComObject(norvVeltisVersion(4)) { m_name = L"SumFunction"; }
    HRESULT GetClassID(GUID* clsid) override { return answer(CLSID_SumFunction, clsid); }

    // The first raster goes to the helper as the regular input, which BasicFunction::Read delivers
    // later. The second is opened here and kept in a field, because Read has to fetch its pixels
    // itself.
    HRESULT Bind(IUnknown* arguments) override {
        ComPtr<IRasterFunctionArguments> values;
        ComPtr<IRaster> first;
        ComPtr<IUnknown> other;
        RETURN_IF_FAILED(BasicFunction::Bind(arguments));
        RETURN_IF_FAILED(PrepareArguments(arguments, &values));
        RETURN_IF_FAILED(Open(values.get(), &first));
        RETURN_IF_FAILED(TryGetValueAsObject(values.get(), L"Other", &other));
        RETURN_IF_FAILED(Open(other.get(), &second));
        return m_helper->BindInput(first.get());
    }
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override {
        ComPtr<IPixelBlock> otherPixels;
        ComPtr<IEnvelope> extent;
        int32_t width = 0, height = 0;
        // The second raster takes over the extent and size of the requested grid. Without that,
        // the same topLeft could mean another place or cell size in it.
        const auto from = query<IRasterProps>(grid), to = query<IRasterProps>(second);
        from->get_Extent(&extent);
        to->put_Extent(extent.get());
        from->get_Width(&width);
        to->put_Width(width);
        from->get_Height(&height);
        to->put_Height(height);
        // The block now holds the pixels of the first raster, and its clone receives those of the
        // second.
        RETURN_IF_FAILED(BasicFunction::Read(topLeft, grid, block));
        RETURN_IF_FAILED(CloneAs(block, &otherPixels));
        RETURN_IF_FAILED(second->Read(topLeft, otherPixels.get()));
        const PixelPlane sum = planeOf(block, 0), more = planeOf(otherPixels.get(), 0);
        // Adds the first plane only and wraps at 256, so 200 + 100 would give 44. The sums in
        // these tests stay at 125 or below.
        for (size_t i = 0; i < sum.count(); ++i) sum.as<uint8_t>()[i] = uint8_t(sum.as<uint8_t>()[i] + more.as<uint8_t>()[i]);
        return S_OK;
    }

private:
    ComPtr<IRaster> second;
};
// Templates name the function by its class id, so it has to be registered before one is built or
// loaded. The other process runs the same program and therefore registers it too.
const RegisterClass<SumFunction> registration{CLSID_SumFunction, L"SumFunction"};

// The text shows one band with rows split by a slash and a dot for NoData.
constexpr const char* chained = ". 111 115 / 31 121 125";

ComPtr<IRasterFunctionVariable> fieldVariable(const wchar_t* name, const Variant& value, bool isDataset) {  // also of a row
    const auto variable = makeVariable(name, value, isDataset);
    ComPtr<IStringArray> aliases;
    check(variable->get_Aliases(&aliases));
    // The alias lets a row supply the value from its field of the same name, while plain arguments
    // still match the name itself. For "First" it is "@Field.First".
    check(aliases->Add(BString(String(L"@Field.") + name)));
    return variable;
}

// Templates in templates, over the datasets "First" and "Second".
ComPtr<IFunctionTemplate> makeChain(const std::filesystem::path& folder) {
    // The second band of a.tif is 1 101 102 / 11 111 112. Adding b.tif gives 6 111 115 / 31 121
    // 125, and the mask turns the 6 into NoData because it lies between 0 and 10. The identity and
    // the last extraction, of the single band that is left, change nothing but make the chain
    // deeper.
    makeFile(folder / "a.tif", {.columns = 3, .rows = 2, .bands = 2, .values = {0, 0, 0, 0, 0, 0, 1, 101, 102, 11, 111, 112}});
    makeFile(folder / "b.tif", {.columns = 3, .rows = 2, .values = {5, 10, 13, 20, 10, 13}});
    const auto nest = [](const GUID& function, NamedValues values) { return makeTemplate(function, makeArguments(values).get()); };
    const auto first = fieldVariable(L"First", {}, true), second = fieldVariable(L"Second", {}, true);
    // These two have defaults, so arguments that name just the files are enough to bind the chain.
    const auto bands = fieldVariable(L"Bands", longs({1}), false), range = fieldVariable(L"Range", doubles({0, 10}), false);
    const auto band = nest(CLSID_ExtractBandFunction, {{L"Raster", Variant(first)}, {L"Bands", Variant(bands)}});
    const auto sum = nest(CLSID_SumFunction, {{L"Raster", Variant(band)}, {L"Other", Variant(second)}});
    const auto mask = nest(CLSID_MaskFunction, {{L"Raster", Variant(sum)}, {L"NoDataRange", Variant(range)}});
    const auto same = nest(CLSID_IdentityFunction, {{L"Raster", Variant(mask)}});
    return nest(CLSID_ExtractBandFunction, {{L"Raster", Variant(same)}, {L"Bands", longs({0})}});
}

ComPtr<IFunctionRasterDataset> overFiles(const ComPtr<IFunctionTemplate>& chain, const std::filesystem::path& folder) {
    const auto dataset = create<IFunctionRasterDataset>(CLSID_FunctionRasterDataset);
    // The file names given to Init are relative, so the folder has to be known before that call
    // opens them.
    check(need<IBasePathSupport>(dataset)->put_BasePath(BString(String(folder.wstring()))));
    check(dataset->Init(need<IRasterFunction>(chain).get(),
                        makeArguments({{L"First", Variant(L"a.tif")}, {L"Second", Variant(L"b.tif")}}).get()));
    return dataset;
}

// Serves as the body of the process that the next test starts. It is disabled because it needs
// CHAIN_FILE, which that test sets.
TEST(FunctionChain, DISABLED_OpensInAnotherProcess) {
    ComPtr<IDataset> dataset;
    ASSERT_EQ(OpenDatasetFromLocation(String(std::getenv("CHAIN_FILE")), &dataset), S_OK);
    EXPECT_EQ(pixels(dataset.get()), chained);
}

TEST(FunctionChain, OverTwoFilesOutlivesItsProcessAndItsFolder) {
    const TemporaryFolder folder;
    const std::filesystem::path first = folder / "first", moved = folder / "moved";
    std::filesystem::create_directory(first);
    const auto dataset = overFiles(makeChain(first), first);
    EXPECT_EQ(pixels(dataset.get()), chained);
    {
        // The stream objects live in this inner block, so they are released before the folder is
        // renamed and another process reads the file.
        const auto file = create<IFileStream>(CLSID_FileStream);
        const auto stream = create<IObjectStream>(CLSID_ObjectStream);
        check(file->Open(BString(String((first / "chain.wvf").wstring())), 2));
        check(stream->putref_Stream(need<IStream>(file).get()));
        ASSERT_EQ(need<IPersistStream>(dataset)->Save(stream.get(), 1), S_OK);
    }
    // After the move, an absolute path to the old folder would lead nowhere. The saved dataset
    // must find its inputs from its own new location.
    std::filesystem::rename(first, moved);
    // On Linux this link names the running program, so the child is this same test binary.
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    std::string filter = "--gtest_filter=*DISABLED_OpensInAnotherProcess", disabled = "--gtest_also_run_disabled_tests";
    char* arguments[]{const_cast<char*>(program.c_str()), filter.data(), disabled.data(), nullptr};
    // Has to precede the spawn, which hands the current environment to the child.
    setenv("CHAIN_FILE", (moved / "chain.wvf").c_str(), 1);
    pid_t process = 0;
    int status = -1;
    ASSERT_EQ(posix_spawn(&process, program.c_str(), nullptr, nullptr, arguments, environ), 0);
    waitpid(process, &status, 0);
    // A status of 0 means a normal exit with code 0. The starting value of -1 makes the test fail
    // if waitpid delivers nothing.
    EXPECT_EQ(status, 0);
}

// Works for both queries, as a member may be an open dataset or just the name of one. The std::set
// sorts the names and drops duplicates, so the text depends neither on the order of the members
// nor on a file being found twice.
std::string filesOf(HRESULT (*queryMembers)(IUnknown*, int16_t, ISet*), IUnknown* root) {
    const auto members = create<ISet>(CLSID_Set);
    ComPtr<IUnknown> member;
    std::set<std::string> files;
    std::string text;
    check(queryMembers(root, 0, members.get()));
    for (members->Reset(); members->Next(&member) == S_OK && member;) {
        BString name;
        if (const auto dataset = query<IDataset>(member)) check(dataset->get_Name(&name));
        else check(need<IDatasetName>(member)->get_Name(&name));
        files.insert(String(name).ToUtf8());
    }
    for (const std::string& file : files) text += file + ' ';
    return text;
}

// Given by path, and by a row whose fields hold paths and lists.
TEST(FunctionChain, NamesItsFilesAndStaysTheSameWithoutTemplates) {
    const TemporaryFolder folder;
    const auto chain = makeChain(folder.path());
    const auto path = [&](const char* name) { return Variant(String((folder / name).wstring())); };
    ComPtr<IRow> row;
    ComPtr<IFunctionRasterDataset> ofRow;
    // The row gives bands and range as text, "1" and "0;10", with the same meaning as the defaults
    // in the chain. Both ways of binding must therefore give the same pixels.
    check(makeTable(memoryWorkspace().get(), L"chains", {{L"First", norvFieldText}, {L"Second", norvFieldText}, {L"Bands", norvFieldText},
                                                         {L"Range", norvFieldText}},
                    {{path("a.tif"), path("b.tif"), L"1", L"0;10"}})->GetRow(1, &row));
    check(CreateFunctionDataset(chain.get(), row.get(), nullptr, &ofRow));
    for (const auto& dataset : {overFiles(chain, folder.path()), ofRow})
        for (const bool isSimple : {false, true}) {
            SCOPED_TRACE(isSimple);
            ComPtr<IStringArray> files;
            ComPtr<IRasterFunction> function;
            std::vector<std::string> names;
            int32_t count = 0;
            // The loop takes false first because Simplify changes the dataset in place. Each
            // dataset is checked with its templates and then again without them.
            EXPECT_EQ(isSimple ? Simplify(dataset.get()) : S_OK, S_OK);
            check(dataset->get_Function(&function));
            EXPECT_EQ(bool(query<IFunctionTemplate>(function)), !isSimple);
            EXPECT_EQ(pixels(dataset.get()), chained);
            EXPECT_EQ(filesOf(QueryMemberDatasets, dataset.get()), "a.tif b.tif ");
            EXPECT_EQ(filesOf(QueryMemberDatasetNames, dataset.get()), "a.tif b.tif ");
            check(need<IRasterDatasetInfo>(dataset)->get_FileList(&files));
            files->get_Count(&count);
            EXPECT_EQ(count, 2);
        }
    EXPECT_EQ(pixels(overFiles(chain, folder.path()).get()), chained);  // the template serves others as before
}

// Both inputs of the sum are the same function, which has another one as input.
TEST(FunctionChain, RefreshesSharedInputsFromBelow) {
    const TemporaryFolder folder;
    const auto file = makeFile(folder / "a.tif");
    const auto over = [](const GUID& function, NamedValues inputs) {
        ComPtr<IFunctionRasterDataset> dataset;
        check(CreateFunctionDataset(function, makeArguments(inputs).get(), nullptr, &dataset));
        return dataset;
    };
    // The file feeds bottom, bottom feeds shared, and shared reaches the sum both directly and
    // through branch.
    const auto bottom = over(CLSID_IdentityFunction, {{L"Raster", Variant(file)}});
    const auto shared = over(CLSID_IdentityFunction, {{L"Raster", Variant(fullRaster(bottom.get()))}});
    const auto branch = over(CLSID_IdentityFunction, {{L"Raster", Variant(shared)}});
    const auto sum = over(CLSID_SumFunction, {{L"Raster", Variant(fullRaster(shared.get()))}, {L"Other", Variant(branch)}});
    Variant noData;
    // The change comes after the chain was built. For the 7 to arrive at the sum, bottom has to be
    // refreshed before shared, and shared before the sum; in another order an upper function would
    // take over the old properties.
    check(need<IRasterProps>(bandOf(file))->put_NoDataValue(Variant(7)));
    ASSERT_EQ(need<IFunctionRasterDatasetRefresh>(sum)->Refresh(), S_OK);
    need<IRasterProps>(bandOf(sum))->get_NoDataValue(noData.Out());
    EXPECT_EQ(double(noData), 7);
}

}

}
