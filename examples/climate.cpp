// From a cube of daily data: the values at one position (series.csv), all July days (month.nc), and their mean (month.tif).
//     climate [cube variable x y]     cube: a NetCDF file or a Zarr folder; without arguments: two years of generated temperatures
#include "sample.h"
#include "util/TimeValues.h"

// In days since 30 December 1899, whatever unit and reference date the file uses.
std::vector<double> timesOf(const ComPtr<IRaster>& cube, const BString& variable) {
    ComPtr<IMultidimensionalInfo> info;
    ComPtr<IDoubleArray> times;
    const double* values = nullptr;
    int32_t count = 0;
    check(need<IMultidimensionalRaster2>(cube)->get_MultidimensionalInfo(&info));
    if (info) check(info->GetDimensionValues(L"StdTime"_bstr, variable, &times, nullptr));  // the time dimension has this name in all files
    if (!times) throw std::runtime_error("there is no such variable, or it has no times; gdalmdiminfo lists the variables of the file");
    check(times->GetData(&values, &count));
    return {values, values + count};
}

// Selects the slices of these times. Reading then returns the first of them; saveSlices() saves all.
void select(const ComPtr<IRaster>& cube, const BString& variable, const std::vector<double>& times) {
    const auto list = create<IDoubleArray>(CLSID_DoubleArray);
    const auto dimension = create<IDimensionalDefinition>(CLSID_DimensionalDefinition);
    const auto selection = create<IMultidimensionalDefinition>(CLSID_MultidimensionalDefinition);
    for (const double time : times) check(list->Add(time));
    check(dimension->put_VariableName(variable));
    check(dimension->put_DimensionName(L"StdTime"_bstr));
    check(dimension->put_MinimumValues(list.get()));
    check(selection->Add(dimension.get()));
    check(need<IMultidimensionalRaster>(cube)->putref_MultidimensionalDefinition(selection.get()));
}

double valueAt(const ComPtr<IRaster>& raster, double x, double y) {
    const double period = GetFullTurn(referenceOf(raster).get());  // 360 for longitudes, which start at -180 in some cubes, at 0 in others
    if (period > 0) x -= std::floor((x - boxOf(raster).xmin) / period) * period;
    int32_t column = 0, row = 0;
    Variant value, scale, offset;
    check(need<IRaster2>(raster)->MapToPixel(x, y, &column, &row));
    check(need<IRaster2>(raster)->GetPixelValue(0, column, row, value.Out()));
    if (value.IsEmpty()) return NAN;  // the pixel is missing
    const auto properties = need<IRasterKeyProperties>(raster);  // many archives store integers with a scale and an offset
    properties->GetBandProperty(L"Scale"_bstr, 0, scale.Out());
    properties->GetBandProperty(L"Offset"_bstr, 0, offset.Out());
    return double(value) * (scale.IsEmpty() ? 1 : double(scale)) + double(offset);
}

void saveMean(const ComPtr<IRaster>& cube, const BString& variable, const std::vector<double>& times, const fs::path& folder) {
    const RasterSize size = sizeOf(cube);
    std::vector<double> sums(size_t(size.columns) * size_t(size.rows)), counts(sums.size());
    check(need<IRasterProps>(cube)->put_PixelType(rstPixelF32));  // the pixel type of blocks and copies, whatever the file has
    for (const double time : times) {
        select(cube, variable, {time});
        const auto block = readBlock(cube, 0, 0, size.columns, size.rows);  // one day fits in memory
        const PixelPlane day = planeOf(block.get(), 0);
        for (size_t pixel = 0; pixel < sums.size(); ++pixel)
            if (day.isValid(pixel)) sums[pixel] += day.as<float>()[pixel], ++counts[pixel];
    }
    setPixels(fullRaster(save(cube, folder / "month.tif")), [&](int32_t column, int32_t row, int32_t) {  // the means replace the last day
        const size_t pixel = size_t(row) * size_t(size.columns) + size_t(column);
        return counts[pixel] > 0 ? sums[pixel] / counts[pixel] : NAN;
    });
}

void saveSlices(const ComPtr<IRaster>& cube, const fs::path& folder) {
    const auto options = create<IPropertySet>(CLSID_PropertySet);
    ComPtr<IRasterDataset> result;
    check(options->SetProperty(L"ProcessAsMultidimensional"_bstr, Variant(true)));
    check(need<ISaveAsImpl>(cube)->SaveAsRasterDatasetEx(L"month.nc"_bstr, openFolder(folder).get(), L"NetCDF"_bstr,
                                                         create<IRasterStorageDef>(CLSID_RasterStorageDef).get(), options.get(), &result));
}

int main(int count, char** arguments) {
    try {
        const bool isSample = count == 1;
        if (!isSample && count < 5) throw std::runtime_error("a variable and a position are needed");
        const ResultFolder results("climate");
        const auto cube = fullRaster(isSample ? makeCube(results.path / "cube.zarr") : openRaster(arguments[1]));
        const BString variable(String(isSample ? "temperature" : arguments[2]));
        const double x = isSample ? 12.5 : numberOf(arguments[3]), y = isSample ? 47.5 : numberOf(arguments[4]);
        std::vector<double> times = timesOf(cube, variable);
        std::ofstream series(results.path / "series.csv");
        for (const double time : times) {
            select(cube, variable, {time});
            series << TimeToString(time).ToUtf8() << ',' << valueAt(cube, x, y) << '\n';
        }
        std::erase_if(times, [](double time) { return !InTimeRange(norvTimeUnitsMonths, time, 7); });  // 7: July
        if (times.empty()) throw std::runtime_error("the cube has no days in July");
        select(cube, variable, times);
        saveSlices(cube, results.path);
        saveMean(cube, variable, times, results.path);
        std::printf("the July mean at this position is %.4g; the results are in %s\n",
                    valueAt(fullRaster(openRaster(results.path / "month.tif")), x, y), results.path.c_str());
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "climate: %s\n", error.what());
        return 1;
    }
}
