// Scenes in a geodatabase with a table about them: those that show a place, in enough detail, become files again.
//     sceneCatalogue [longitude latitude largest-cell scene...]     degrees and map units; sceneCatalogue.jov is made anew
#include "sample.h"

ComPtr<IWorkspace> makeGeodatabase(const fs::path& path) {
    ComPtr<IWorkspaceName> name;
    ComPtr<IUnknown> geodatabase;
    fs::remove_all(path);
    check(create<IWorkspaceFactory>(CLSID_FileJOVWorkspaceFactory)
              ->Create(BString(String(fs::absolute(path).parent_path().c_str())), BString(String(path.stem().c_str())), nullptr, 0, &name));
    check(need<IName>(name)->Open(&geodatabase));
    return need<IWorkspace>(geodatabase);
}

void add(const ComPtr<IWorkspace>& geodatabase, const ComPtr<ITable>& about, const fs::path& path) {
    const auto scene = openRaster(path);
    const BString name(String(path.stem().c_str()));
    ComPtr<IDataset> stored;
    check(need<ISaveAs>(scene)->SaveAs(name, geodatabase.get(), L""_bstr, &stored));

    ComPtr<IEnvelope> extent;
    ComPtr<IPnt> cell;
    double cellSize = 0;
    const auto outline = create<IPolygon>(CLSID_Polygon);
    check(need<IGeoDataset>(scene)->get_Extent(&extent));
    check(need<IRectangleShape>(outline)->SetRectangle(extent.get()));
    check(outline->Project(referenceOf(4326).get()));  // that of the table
    check(need<IRasterProps>(fullRaster(scene))->MeanCellSize(&cell));
    check(cell->get_X(&cellSize));
    addRow(about, {Variant(name), Variant(cellSize), Variant(outline)});
}

std::vector<fs::path> makeSampleScenes() {  // two neighbours in detail, and the whole region
    const auto value = [](int32_t column, int32_t row, int32_t) { return column + row; };
    makeScene("west.tif", {.left = 500000, .cellSize = 10}, value);
    makeScene("east.tif", {.left = 504000, .cellSize = 10}, value);
    makeScene("region.tif", {.left = 500000, .cellSize = 30}, value);
    return {"west.tif", "east.tif", "region.tif"};
}

int main(int count, char** arguments) {
    try {
        const bool isSample = count == 1;
        if (!isSample && count < 5) throw std::runtime_error("a place, the largest cell and scenes are needed");
        const auto geodatabase = makeGeodatabase("sceneCatalogue.jov");
        const auto about =
            makeTable(geodatabase, L"About", {{L"Name", norvFieldText}, {L"CellSize", norvFieldDouble}, {L"Outline", norvFieldGeometry}});
        for (const fs::path& scene : isSample ? makeSampleScenes() : std::vector<fs::path>(arguments + 4, arguments + count))
            add(geodatabase, about, scene);

        const auto place = isSample ? makePoint(15.06, 46.96) : makePoint(numberOf(arguments[1]), numberOf(arguments[2]));
        check(place->putref_SpatialReference(referenceOf(4326).get()));
        const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
        check(filter->putref_Geometry(place.get()));
        check(filter->put_WhereClause(BString(String().Format(L"CellSize <= %g", isSample ? 10.0 : numberOf(arguments[3])))));
        ComPtr<ICursor> rows;
        check(about->Search(filter.get(), VARIANT_TRUE, &rows));
        for (ComPtr<IRow> row; rows->NextRow(&row) == S_OK;) {
            Variant name;
            check(row->get_Value(0, name.Out()));
            const fs::path exported = fs::absolute(name.Text().ToUtf8() + ".export.tif");
            save(openRaster(fs::path("sceneCatalogue.jov") / name.Text().ToUtf8()), exported);
            std::printf("%s\n", exported.c_str());
        }
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "sceneCatalogue: %s\n", error.what());
        return 1;
    }
}
