// Paths, folder listings and row copies compared with the obvious way to do the same.
#include <benchmark/benchmark.h>
#include <fstream>
#include <sqlite3.h>
#include "Modules/testing/testing.h"
#include "paths/CloudRecognition.h"
#include "paths/FolderIterator.h"
#include "paths/PathGrammar.h"
#include "paths/PathStrings.h"
#include "paths/RowCopy.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// The five samples mix a plain path, a quoted path inside a NETCDF name, a /vsis3/ path, a path
// with backslashes and an https address. Both path benchmarks loop over this list, so their rates
// describe the same input.
constexpr const wchar_t* names[]{L"/data/scenes/2024/a.tif", LR"(NETCDF:"C:\d\a.nc":temp)", L"/vsis3/bucket/dir/x.tif",
                                 LR"(C:\data\sub\b.img)", L"https://h.example/a/b.tif"};

void TakePathsApart(benchmark::State& state) {
    // Both strings live outside the timed loop, so constructing them is not measured and each call
    // overwrites the last result.
    String folder, name;
    for (auto _ : state)
        for (const wchar_t* path : names) SplitPath(ExtractFileName(path), folder, name);
    // One iteration handles all five names, so counting names makes the reported rate one per
    // path, not per pass.
    state.SetItemsProcessed(state.iterations() * int64_t(std::size(names)));
}

void RecogniseCloudPaths(benchmark::State& state) {
    for (auto _ : state)
        for (const wchar_t* path : names) benchmark::DoNotOptimize(RasterUtil::IsCloudStorage(path));
    state.SetItemsProcessed(state.iterations() * int64_t(std::size(names)));
}

const std::filesystem::path& tree() {  // 100,000 files in 100 folders
    // The statics are filled on the first call and shared by PlainWalk and ListRasters, so the
    // files are created once per run. The folder must be declared before the flag, whose
    // initializer writes into it.
    static const TemporaryFolder folder;
    static const bool isFilled = [] {
        for (int i = 0; i < 100; ++i) {
            const auto subfolder = folder / std::to_string(i);
            std::filesystem::create_directory(subfolder);
            // Odd numbers become .tif, so each folder holds 500 of them and the tree 100 * 500 =
            // 50000, the count ListRasters insists on. The unnamed stream creates an empty file
            // and closes it at once.
            for (int k = 0; k < 1000; ++k) std::ofstream(subfolder / (std::to_string(k) + (k % 2 ? ".tif" : ".txt")));
        }
        return true;
    }();
    (void)isFilled;
    return folder.path();
}

void PlainWalk(benchmark::State& state) {
    // Fetching the tree before the loop keeps the creation of 100,000 files out of the timing.
    const auto& root = tree();
    for (auto _ : state) {
        int64_t count = 0;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(root)) count += entry.is_regular_file();
        benchmark::DoNotOptimize(count);
    }
}

void ListRasters(benchmark::State& state) {
    const auto folders = createObject<IStringArray>(CLSID_StringArray);
    folders->Add(BString(String(tree().c_str())));
    for (auto _ : state) {
        // Next runs the iterator to its end, so every pass starts with a new one, and its setup is
        // part of the measured time.
        FolderIterator iterator;
        iterator.Reset(folders.get(), nullptr, true);
        String path;
        int64_t count = 0;
        while (iterator.Next(path) == S_OK) ++count;
        if (count != 50000) state.SkipWithError("wrong count");
    }
}

constexpr int64_t rowCount = 1000000;

void PlainInsertSelect(benchmark::State& state) {
    const TemporaryFolder folder;
    sqlite3* database;
    sqlite3_open((folder / "plain.sqlite").c_str(), &database);
    // The recursive query counts from 1 and stops once i reaches rowCount, which gives exactly
    // 1000000 rows in a, while b starts empty.
    const std::string fill =
        "CREATE TABLE a(id INTEGER PRIMARY KEY, number INTEGER, size REAL, name TEXT); WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < "
        + std::to_string(rowCount)
        + ") INSERT INTO a SELECT i, i, i * 0.5, 'name ' || i FROM n; CREATE TABLE b(id INTEGER PRIMARY KEY, number INTEGER, size REAL, name TEXT);";
    sqlite3_exec(database, fill.c_str(), nullptr, nullptr, nullptr);
    // SELECT * copies the primary keys too, so b must be emptied first or the second pass would
    // clash with the ids of the first. The DELETE is therefore timed along with the insert.
    for (auto _ : state) sqlite3_exec(database, "DELETE FROM b; INSERT INTO b SELECT * FROM a", nullptr, nullptr, nullptr);
    sqlite3_close(database);
}

void CopyRows(benchmark::State& state) {
    const TemporaryFolder folder;
    const auto workspace = makeGeodatabase(folder.path());
    const std::vector<std::pair<const wchar_t*, norvFieldType>> fields{{L"number", norvFieldInteger},
                                                                       {L"size", norvFieldDouble},
                                                                       {L"name", norvFieldText}};
    std::vector<std::vector<Variant>> values;
    for (int32_t i = 0; i < rowCount; ++i)
        values.push_back({Variant(i), Variant(i * 0.5), Variant((L"name " + std::to_wstring(i)).c_str())});
    const auto source = makeTable(workspace.get(), L"a", fields, values);
    // The table has been made from these values, so a million rows of variants are released before
    // the timing starts.
    values.clear();
    int copy = 0;
    for (auto _ : state) {
        // Creating the target stays off the clock. The rising number names the tables b0, b1 and
        // so on, so no pass meets the rows or the name of an earlier one.
        state.PauseTiming();
        const auto target = makeTable(workspace.get(), (L"b" + std::to_wstring(copy++)).c_str(), fields);
        state.ResumeTiming();
        ComPtr<ICursor> cursor;
        source->Search(nullptr, VARIANT_TRUE, &cursor);
        if (RasterUtil::CopyRows(cursor.get(), target.get()) != S_OK) state.SkipWithError("not copied");
    }
}

BENCHMARK(TakePathsApart);
BENCHMARK(RecogniseCloudPaths);
BENCHMARK(PlainWalk)->Unit(benchmark::kMillisecond);
BENCHMARK(ListRasters)->Unit(benchmark::kMillisecond);
BENCHMARK(PlainInsertSelect)->Unit(benchmark::kMillisecond);
BENCHMARK(CopyRows)->Unit(benchmark::kMillisecond);

}

}
