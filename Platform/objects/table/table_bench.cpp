// Inserts a million rows through a cursor inside a transaction, compared with plain SQLite.
#include <benchmark/benchmark.h>
#include <gdal.h>
#include <ogr_api.h>
#include <sqlite3.h>
#include <vector>
#include "Modules/testing/testing.h"
#include "platform.h"

inline namespace tessarin {

namespace {

// The benchmarks that fill a table write this many rows, with a running from 0 to 999999.
// PlainSqlite and fill store the same values, so that their times can be compared.
constexpr int32_t rows = 1000000;

// The list is built at the first call and never freed, so the references and character pointers
// that fill takes from it stay valid until the process ends.
const std::vector<std::wstring>& names() {
    static const auto* instance = [] {
        auto* newNames = new std::vector<std::wstring>;
        for (int32_t i = 0; i < rows; ++i) newNames->push_back(L"name " + std::to_wstring(i));
        return newNames;
    }();
    return *instance;
}

// The baseline for InsertCursor: the same rows go straight into SQLite. The names are narrowed
// character by character, which keeps them intact because they hold only ASCII letters, digits and
// a space. This happens before the timed loop.
void PlainSqlite(benchmark::State& state) {
    std::vector<std::string> texts;
    for (const auto& name : names()) texts.emplace_back(name.begin(), name.end());
    for (auto _ : state) {
        const testing_support::TemporaryFolder folder;
        sqlite3* database;
        sqlite3_stmt* insert;
        sqlite3_open((folder / "plain.sqlite").c_str(), &database);
        // BEGIN puts all inserts into one transaction. Without it, SQLite would commit after each
        // sqlite3_step, and the benchmark would mostly measure commits.
        sqlite3_exec(database, "CREATE TABLE t(id INTEGER PRIMARY KEY, a INTEGER, b REAL, c TEXT, d REAL); BEGIN", nullptr, nullptr,
                     nullptr);
        sqlite3_prepare_v2(database, "INSERT INTO t(a, b, c, d) VALUES (?, ?, ?, ?)", -1, &insert, nullptr);
        for (int32_t i = 0; i < rows; ++i) {
            sqlite3_bind_int(insert, 1, i);
            sqlite3_bind_double(insert, 2, i * 0.5);
            // SQLITE_STATIC makes SQLite use the text in place, without a copy. That is allowed
            // because texts outlives the statement and does not change.
            sqlite3_bind_text(insert, 3, texts[size_t(i)].data(), int(texts[size_t(i)].size()), SQLITE_STATIC);
            sqlite3_bind_double(insert, 4, i);
            sqlite3_step(insert);
            // A statement must be reset before its parameters can be bound again for the next row.
            sqlite3_reset(insert);
        }
        sqlite3_finalize(insert);
        sqlite3_exec(database, "COMMIT", nullptr, nullptr, nullptr);
        sqlite3_close(database);
    }
}

// The order of the fields matters: fill and search address a, b, c and d by the indexes 0 to 3,
// and SearchWithOgr reads b as field 1.
ComPtr<ITable> makeTable(ITableWorkspace* workspace, const wchar_t* tableName) {
    ComPtr<IFieldsEdit> fields;
    HxCreateInstance(CLSID_Fields, fields);
    for (const auto& [name, type] :
         {std::pair{L"a", norvFieldInteger}, {L"b", norvFieldDouble}, {L"c", norvFieldText}, {L"d", norvFieldDouble}}) {
        ComPtr<IFieldEdit> field;
        HxCreateInstance(CLSID_Field, field);
        field->put_Name(BString(name));
        field->put_Type(type);
        fields->AddField(field.get());
    }
    ComPtr<ITable> table;
    workspace->CreateTable(BString(tableName), fields.get(), nullptr, nullptr, nullptr, &table);
    return table;
}

ComPtr<IWorkspace> openPackage(const std::filesystem::path& path) {
    ComPtr<IWorkspaceFactory> factory;
    ComPtr<IWorkspace> workspace;
    HxCreateInstance(CLSID_SqlWorkspaceFactory, factory);
    factory->OpenFromFile(BString(String(path.c_str())), 0, &workspace);
    return workspace;
}

// Stores all rows in one transaction. The result is true only if each insert and the commit
// returned S_OK. A failed insert ends the loop, but the rows stored before it are still committed.
bool fill(IWorkspace* workspace, ITable* table) {
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    query<ITransactions>(workspace)->StartTransaction();
    table->Insert(VARIANT_TRUE, &cursor);
    table->CreateRowBuffer(&buffer);
    // One buffer and four values serve all rows: the types are set once, and the loop changes only
    // the contents. A plain VARIANT has no destructor, so the text stays the property of names().
    VARIANT number{}, half{}, text{}, whole{};
    number.vt = VT_I4;
    half.vt = whole.vt = VT_R8;
    text.vt = VT_BSTR;
    bool done = true;
    for (int32_t i = 0; i < rows && done; ++i) {
        number.lVal = i;
        half.dblVal = i * 0.5;
        text.bstrVal = const_cast<BSTR>(names()[size_t(i)].c_str());
        whole.dblVal = i;
        buffer->put_Value(0, number);
        buffer->put_Value(1, half);
        buffer->put_Value(2, text);
        buffer->put_Value(3, whole);
        done = cursor->InsertRow(buffer.get(), nullptr) == S_OK;
    }
    // The insert cursor is released before the commit, so that it is no longer open when the
    // transaction ends.
    cursor.reset();
    return query<ITransactions>(workspace)->CommitTransaction() == S_OK && done;
}

void InsertCursor(benchmark::State& state) {
    // Builds the texts before the timed loop. Otherwise the first iteration would also pay for a
    // million string allocations.
    names();
    for (auto _ : state) {
        const testing_support::TemporaryFolder folder;
        auto workspace = openPackage(folder / "rows.gpkg");
        auto table = makeTable(query<ITableWorkspace>(workspace).get(), L"t");
        // SkipWithError does not leave the loop body: the table and workspace are still released
        // below, and the loop ends afterwards.
        if (!fill(workspace.get(), table.get())) state.SkipWithError("insert failed");
        table.reset();
        workspace.reset();  // closing is part of the time
    }
}

// a takes the values 0 to 999999, so 50000 of 1000000 rows match, which is 5 percent. The text is
// used both as a where clause and as an OGR attribute filter.
constexpr const char* oneInTwenty = "a < 50000";

// The table is filled once per run, before the timed loop. An iteration covers opening a cursor,
// reading all four values of the matching rows, and releasing the cursor.
void search(benchmark::State& state, const char* condition) {
    const testing_support::TemporaryFolder folder;
    auto workspace = openPackage(folder / "rows.gpkg");
    auto table = makeTable(query<ITableWorkspace>(workspace).get(), L"t");
    fill(workspace.get(), table.get());
    ComPtr<IQueryFilter> filter;
    HxCreateInstance(CLSID_QueryFilter, filter);
    filter->put_WhereClause(BString(String(condition)));
    for (auto _ : state) {
        ComPtr<ICursor> cursor;
        ComPtr<IRow> row;
        double sum = 0;
        table->Search(filter.get(), VARIANT_TRUE, &cursor);
        // The end of the rows is S_FALSE, which is a success code, so the loop must compare with
        // S_OK. With recycling, the same row object comes back each time, so its values are read
        // before the next call.
        while (cursor->NextRow(&row) == S_OK) {
            for (int32_t i = 0; i < 4; ++i) {
                Variant value;
                row->get_Value(i, value.Out());
                // Only b and d are doubles. a and c are fetched too, so that their cost is
                // measured, but they do not enter the sum.
                if (value.vt == VT_R8) sum += value.dblVal;
            }
        }
        benchmark::DoNotOptimize(sum);
    }
}
void SearchCursor(benchmark::State& state) { search(state, ""); }
void SearchWithCondition(benchmark::State& state) { search(state, oneInTwenty); }

void PlainSelect(benchmark::State& state) {
    const testing_support::TemporaryFolder folder;
    {
        // The block releases the workspace and the table before SQLite opens the same file through
        // a connection of its own.
        auto workspace = openPackage(folder / "rows.gpkg");
        fill(workspace.get(), makeTable(query<ITableWorkspace>(workspace).get(), L"t").get());
    }
    sqlite3* database;
    sqlite3_open((folder / "rows.gpkg").c_str(), &database);
    for (auto _ : state) {
        sqlite3_stmt* select;
        double sum = 0;
        size_t bytes = 0;
        sqlite3_prepare_v2(database, "SELECT a, b, c, d FROM t", -1, &select, nullptr);
        while (sqlite3_step(select) == SQLITE_ROW) {
            sum += sqlite3_column_int(select, 0) + sqlite3_column_double(select, 1) + sqlite3_column_double(select, 3);
            // Using the first byte of the text makes the loop really fetch column c, as the cursor
            // benchmarks do.
            bytes += size_t(sqlite3_column_text(select, 2)[0]);
        }
        sqlite3_finalize(select);
        benchmark::DoNotOptimize(sum);
        benchmark::DoNotOptimize(bytes);
    }
    sqlite3_close(database);
}

void SearchWithOgr(benchmark::State& state) {
    const testing_support::TemporaryFolder folder;
    {
        auto workspace = openPackage(folder / "rows.gpkg");
        fill(workspace.get(), makeTable(query<ITableWorkspace>(workspace).get(), L"t").get());
    }
    GDALAllRegister();
    GDALDatasetH file = GDALOpenEx((folder / "rows.gpkg").c_str(), GDAL_OF_VECTOR, nullptr, nullptr, nullptr);
    OGRLayerH layer = GDALDatasetGetLayerByName(file, "t");
    // The filter stays set on the layer, so it is needed only once. ResetReading then starts each
    // iteration at the first matching row; without it, later iterations would find no rows.
    if (OGR_L_SetAttributeFilter(layer, oneInTwenty) != OGRERR_NONE) state.SkipWithError("no such layer");
    for (auto _ : state) {
        double sum = 0;
        OGR_L_ResetReading(layer);
        while (OGRFeatureH row = OGR_L_GetNextFeature(layer)) {
            sum += OGR_F_GetFieldAsDouble(row, 1);
            // The caller owns each feature that OGR_L_GetNextFeature returns, and has to destroy
            // it.
            OGR_F_Destroy(row);
        }
        benchmark::DoNotOptimize(sum);
    }
    GDALClose(file);
}

// All rows of one table into another one of the same geodatabase.
void CopyRows(benchmark::State& state, bool throughCursors) {
    for (auto _ : state) {
        state.PauseTiming();
        const testing_support::TemporaryFolder folder;
        auto workspace = openPackage(folder / "rows.gpkg");
        auto tableWorkspace = query<ITableWorkspace>(workspace);
        auto source = makeTable(tableWorkspace.get(), L"t"), target = makeTable(tableWorkspace.get(), L"copy");
        fill(workspace.get(), source.get());
        state.ResumeTiming();
        if (!throughCursors) workspace->ExecuteSQL(L"INSERT INTO copy(a, b, c, d) SELECT a, b, c, d FROM t"_bstr);
        else {
            ComPtr<IRowLoader> loader;
            HxCreateInstance(CLSID_RowLoader, loader);
            // By default the loader skips rows that fail. With false, the first failure ends the
            // load, so an incomplete copy shows up as an error instead of a good time.
            loader->put_SkipFailedRows(VARIANT_FALSE);
            if (loader->Load(source.get(), target.get()) != S_OK) state.SkipWithError("load failed");
        }
        // Closing is left out of the time here, unlike in InsertCursor. The tables are released
        // before their workspace.
        state.PauseTiming();
        source.reset();
        target.reset();
        tableWorkspace.reset();
        workspace.reset();
        state.ResumeTiming();
    }
}
void PlainInsertSelect(benchmark::State& state) { CopyRows(state, false); }
void RowLoader(benchmark::State& state) { CopyRows(state, true); }

// Benchmarks with Iterations(3) write a complete file in each iteration. For the others, the
// library chooses the number of iterations, and they prepare their file once per run.
BENCHMARK(PlainSqlite)->Unit(benchmark::kMillisecond)->Iterations(3);
BENCHMARK(InsertCursor)->Unit(benchmark::kMillisecond)->Iterations(3);
BENCHMARK(PlainSelect)->Unit(benchmark::kMillisecond);
BENCHMARK(SearchCursor)->Unit(benchmark::kMillisecond);
BENCHMARK(SearchWithOgr)->Unit(benchmark::kMillisecond);
BENCHMARK(SearchWithCondition)->Unit(benchmark::kMillisecond);
BENCHMARK(PlainInsertSelect)->Unit(benchmark::kMillisecond)->Iterations(3);
BENCHMARK(RowLoader)->Unit(benchmark::kMillisecond)->Iterations(3);

}

}
