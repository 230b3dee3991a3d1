// Stores scenes in a geodatabase with a table about them, and exports those that show a position in sufficient detail.
//     sceneCatalogue [longitude latitude largest-cell scene...]     degrees and metres
#include "sample.h"
#include "util/CellSizeProjection.h"

ComPtr<IWorkspace> makeGeodatabase(const fs::path& folder) {  // creates scenes.jov
    ComPtr<IWorkspaceName> name;
    ComPtr<IUnknown> geodatabase;
    check(create<IWorkspaceFactory>(CLSID_FileJOVWorkspaceFactory)
              ->Create(BString(String(folder.c_str())), L"scenes"_bstr, nullptr, 0, &name));
    check(need<IName>(name)->Open(&geodatabase));
    return need<IWorkspace>(geodatabase);
}

void add(const ComPtr<IWorkspace>& geodatabase, const ComPtr<ITable>& catalogue, const fs::path& path, size_t number) {
    const auto scene = openRaster(path);
    if (!isOnMap(scene)) throw std::runtime_error(path.string() + " has no spatial reference");
    const BString name(String((path.stem().string() + "_" + std::to_string(number)).c_str()));  // names may repeat across folders
    ComPtr<IDataset> copy;
    check(need<ISaveAs>(scene)->SaveAs(name, geodatabase.get(), L""_bstr, &copy));

    ComPtr<IEnvelope> extent;
    ComPtr<IPnt> cell;
    double cellSize = 0, cellHeight = 0;
    check(need<IGeoDataset>(scene)->get_Extent(&extent));
    check(need<IRasterProps>(fullRaster(scene))->MeanCellSize(&cell));
    check(cell->QueryCoords(&cellSize, &cellHeight));
    check(ProjectCellSize(extent.get(), referenceOf(6933).get(), cellSize, cellHeight));  // a world map in metres
    addRow(catalogue, {Variant(name), Variant(cellSize), Variant(extent)});  // the table projects the extent to degrees
}

std::vector<fs::path> makeSampleScenes(const fs::path& folder) {  // two neighbours in detail, and the whole region
    const auto value = [](int32_t column, int32_t row, int32_t) { return column + row; };
    makeScene(folder / "west.tif", {.left = 500000, .cellSize = 10}, value);
    makeScene(folder / "east.tif", {.left = 504000, .cellSize = 10}, value);
    makeScene(folder / "region.tif", {.left = 500000, .cellSize = 30}, value);
    return {folder / "west.tif", folder / "east.tif", folder / "region.tif"};
}

int main(int count, char** arguments) {
    try {
        const bool isSample = count == 1;
        if (!isSample && count < 5) throw std::runtime_error("a position, the largest cell size and scenes are needed");
        const ResultFolder results("sceneCatalogue");
        const auto geodatabase = makeGeodatabase(results.path);
        const auto catalogue =
            makeTable(geodatabase, L"About", {{L"Name", norvFieldText}, {L"CellSize", norvFieldDouble}, {L"Outline", norvFieldGeometry}});
        const auto scenes = isSample ? makeSampleScenes(results.path) : std::vector<fs::path>(arguments + 4, arguments + count);
        for (size_t i = 0; i < scenes.size(); ++i) add(geodatabase, catalogue, scenes[i], i + 1);

        // The position for the sample scenes is 1 m east of the western scene, but inside its extent in degrees.
        const double x = isSample ? 15.05258 : numberOf(arguments[1]), y = isSample ? 46.955 : numberOf(arguments[2]);
        const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
        check(filter->putref_Geometry(makePoint(x, y, referenceOf(4326).get()).get()));
        check(filter->put_WhereClause(BString(String().Format(L"CellSize <= %g", isSample ? 10.0 : numberOf(arguments[3])))));
        ComPtr<ICursor> rows;
        int32_t foundCount = 0;
        check(catalogue->Search(filter.get(), VARIANT_TRUE, &rows));
        for (ComPtr<IRow> row; rows->NextRow(&row) == S_OK;) {
            Variant name;
            double pixel = 0;
            check(row->get_Value(0, name.Out()));
            const auto scene = openRaster(results.path / "scenes.jov" / name.Text().ToUtf8());
            // The extent in degrees is larger than the scene: only scenes with a valid pixel at this position are exported.
            if (need<IElevation>(fullRaster(scene))->GetZ(makePoint(x, y, referenceOf(4326).get()).get(), &pixel) != S_OK) continue;
            ++foundCount;
            const fs::path outputPath = results.path / (name.Text().ToUtf8() + ".tif");
            save(scene, outputPath);
            std::printf("%s\n", outputPath.c_str());
        }
        if (foundCount == 0) std::puts("no scene with such small cells covers this position");
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "sceneCatalogue: %s\n", error.what());
        return 1;
    }
}
