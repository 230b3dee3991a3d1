// Random edits through several rasters over the same bands, compared with arrays in memory that receive the same edits: after each step,
// every raster shows the contents of the arrays. TESSARIN_EDIT_SEEDS=from,to runs other seeds than the few default ones.
#include <cstdlib>
#include <deque>
#include <random>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"
#include "raster/raster.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// Not round numbers, so that every position is computed with a rounding error.
constexpr double gridLeft = 1234567.89, gridTop = 765432.1, cell = 300.04;

struct Layer {  // a band as it should be
    int32_t left, top, columns, rows;  // in cells of the grid that all datasets share
    std::vector<double> pixels;  // NaN: invalid
    // Takes grid coordinates, not positions within the band, and returns null outside of the band.
    // In a layer with left 2, top 1 and 5 columns, cell 4 3 is pixel 2 * 5 + 2 = 12. The pointer
    // is also used for writing and is valid until pixels is replaced.
    double* find(int32_t column, int32_t row) {
        column -= left, row -= top;
        const bool inside = column >= 0 && row >= 0 && column < columns && row < rows;
        return inside ? &pixels[size_t(row) * size_t(columns) + size_t(column)] : nullptr;
    }
};
using Layers = std::vector<Layer>;

// left and top are grid cells, but columns and rows count the pixels of the view, so it spans
// columns * factor by rows * factor cells.
struct View {
    ComPtr<IRaster> raster;
    int32_t left, top, columns, rows, factor;  // factor × factor cells of the grid are one of its pixels
};

// Keeps the expected contents in present and applies each random operation both to it and to the
// rasters. The views show the same datasets and share one history of edits, so an operation
// through one of them must show in all. The log collects what a seed did and is printed when it
// fails.
class Model {
public:
    explicit Model(uint32_t seed) : random(seed) {
        const int32_t datasetCount = pick(1, 3);
        type = std::vector{rstPixelU8, rstPixelS16, rstPixelS32, rstPixelF32, rstPixelF64}[size_t(pick(0, 4))];
        // 77 lies within the range of pickValue, so an ordinary draw can hit it and has to be read
        // back as invalid.
        noData = pick(0, 1) ? 77 : NAN;
        log = "seed " + std::to_string(seed) + ", type " + std::to_string(type) + (std::isnan(noData) ? "" : ", NoData") + '\n';
        for (int32_t i = 0; i < datasetCount; ++i) addDataset(i, pick(0, 1) != 0);
        addViews();
        for (const View& view : views) check(query<ITransactionalRasterEdit>(view.raster)->Enable(levels));
    }

    // Half of the steps are edits; undo, redo, commit, discard and save get a tenth each.
    void step() {
        switch (pick(0, 9)) {
            case 0: return undo(pick(1, 4));
            case 1: return redo(pick(1, 4));
            case 2: return commit();
            case 3: return discard();
            case 4: return save();
            default: return edit();
        }
    }

    void compare() {
        for (size_t i = 0; i < views.size(); ++i) {
            const View& view = views[i];
            // The block starts inside the view and its size is limited by what remains to the
            // right and below, so it never leaves the view. Its first pixel is then also read
            // alone, through GetPixelValue.
            const int32_t left = pick(0, view.columns - 1), top = pick(0, view.rows - 1);
            const std::string name = "view " + std::to_string(i);
            compare(view, view.raster.get(), left, top, pick(1, view.columns - left), pick(1, view.rows - top), name);
            const int32_t band = pick(0, int32_t(present.size()) - 1);
            Variant value;
            ASSERT_GE(query<IRaster2>(view.raster)->GetPixelValue(band, left, top, value.Out()), 0);
            const double expected = pixelOf(view, size_t(band), left, top);
            // GetPixelValue reports an invalid pixel as an empty value, where readPixels gives
            // NaN.
            ASSERT_TRUE(std::isnan(expected) ? value.IsEmpty() : value.IsNumeric() && double(value) == expected)
                << name << ", band " << band << ", value at " << left << ' ' << top << " instead of " << expected;
        }
    }

    std::string log;

private:
    static constexpr int32_t levels = 3;

    // Both ends are included, and high must not be below low. Each call takes one number from the
    // generator, so adding, removing or moving a call changes what a given seed does from there
    // on.
    int32_t pick(int32_t low, int32_t high) { return low + int32_t(random() % uint32_t(high - low + 1)); }
    // One value in six is invalid. The others are whole numbers up to 100, which every one of the
    // pixel types holds exactly, so the comparisons need no tolerance.
    double pickValue() { return pick(0, 5) ? pick(1, 100) : NAN; }
    // If noData is NaN, the comparison is false for any value, and the value stays as it is.
    double seen(double value) const { return value == noData ? NAN : value; }

    void addDataset(int32_t index, bool onDisk) {
        RasterSpec spec{.columns = pick(3, 40), .rows = pick(3, 40), .bands = pick(1, 2), .type = type, .noData = noData, .cellSize = cell};
        const int32_t left = pick(0, 9), top = pick(0, 9);
        spec.left = gridLeft + left * cell;
        // Rows count downwards and map coordinates upwards: with top 2 and 5 rows, the bottom is 7
        // cells below gridTop.
        spec.bottom = gridTop - (top + spec.rows) * cell;
        for (int32_t i = 0; i < spec.columns * spec.rows * spec.bands; ++i) spec.values.push_back(pickValue());
        datasets.push_back(onDisk ? makeFile(folder / (std::to_string(index) + ".tif"), spec) : makeDataset(spec));
        const size_t size = size_t(spec.columns) * size_t(spec.rows);
        for (size_t band = 0; band < size_t(spec.bands); ++band) {
            // The values are in the order band, row, column, so each band is one contiguous piece
            // of them. The dataset receives the raw values, the layer what a reader should see of
            // them.
            const auto first = spec.values.begin() + ptrdiff_t(band * size);
            Layer layer{left, top, spec.columns, spec.rows, {first, first + ptrdiff_t(size)}};
            for (double& value : layer.pixels) value = seen(value);
            present.push_back(layer);
        }
        log += (onDisk ? "file " : "memory ") + std::to_string(left) + ' ' + std::to_string(top) + ' ' + std::to_string(spec.columns) + 'x'
             + std::to_string(spec.rows) + ' ' + std::to_string(spec.bands) + " bands\n";
        stored = present;
    }

    void addViews() {
        // The start values lie beyond all possible positions (left and top are at most 9, right
        // and bottom at least 3), so the first layer replaces them.
        int32_t left = 99, top = 99, right = 0, bottom = 0;
        for (const Layer& layer : present)
            left = std::min(left, layer.left), top = std::min(top, layer.top), right = std::max(right, layer.left + layer.columns),
            bottom = std::max(bottom, layer.top + layer.rows);
        addView({{}, left, top, right - left, bottom - top, 1});
        addView({{}, left, top, (right - left) / 2, (bottom - top) / 2, 2});
        for (int32_t factor = 1; factor <= 3; ++factor) {
            // Needs at least factor cells in both directions. That holds because a dataset has 3
            // or more columns and rows and factor ends at 3; the view then has room for at least
            // one pixel.
            const int32_t x = pick(left, right - factor), y = pick(top, bottom - factor);
            addView({{}, x, y, pick(1, (right - x) / factor), pick(1, (bottom - y) / factor), factor});
        }
    }

    void addView(View view) {
        view.raster = fullRaster(datasets[0].get());
        // The bands are appended in the order in which addDataset added the layers to present, so
        // a band index means the same in both.
        for (size_t i = 1; i < datasets.size(); ++i)
            check(query<IRasterBandCollection>(view.raster)->AppendBands(query<IRasterBandCollection>(datasets[i]).get()));
        check(query<IRasterDefaultProps>(view.raster)->ResetToDefault());
        const auto properties = query<IRasterProps>(view.raster);
        if (!views.empty()) {  // the first one keeps the default grid
            const double x = gridLeft + view.left * cell, y = gridTop - view.top * cell;
            check(properties->put_Width(view.columns));
            check(properties->put_Height(view.rows));
            check(properties->put_Extent(
                makeEnvelope(x, y - view.rows * view.factor * cell, x + view.columns * view.factor * cell, y).get()));
        }
        log += "view " + std::to_string(views.size()) + ": " + std::to_string(view.left) + ' ' + std::to_string(view.top) + ' '
             + std::to_string(view.columns) + 'x' + std::to_string(view.rows) + " factor " + std::to_string(view.factor) + '\n';
        views.push_back(view);
    }

    // Takes the cell in the middle of the pixel, as nearest neighbor resampling does. For a view
    // at left 4 with factor 3, column 2 is cell 4 + 6 + 1 = 11; with factor 2 the middle is an
    // edge between cells, and the cell right of and below it counts. A band that does not reach
    // this cell gives NaN.
    double pixelOf(const View& view, size_t band, int32_t column, int32_t row) {
        const double* pixel = present[band].find(view.left + column * view.factor + view.factor / 2,
                                                 view.top + row * view.factor + view.factor / 2);
        return pixel ? *pixel : NAN;
    }

    void compare(const View& view, IRaster* raster, int32_t left, int32_t top, int32_t columns, int32_t rows, const std::string& what) {
        const std::vector<double> found = readPixels(raster, left, top, columns, rows);
        size_t i = 0;
        for (size_t band = 0; band < present.size(); ++band)
            for (int32_t row = top; row < top + rows; ++row)
                for (int32_t column = left; column < left + columns; ++column, ++i) {
                    const double expected = pixelOf(view, band, column, row);
                    // NaN is not equal to itself and needs the second test. The call of at throws
                    // if fewer pixels came back than expected.
                    ASSERT_TRUE(found.at(i) == expected || (std::isnan(found[i]) && std::isnan(expected)))
                        << what << ", band " << band << ", column " << column << ", row " << row << " (block at " << left << ' ' << top
                        << "): " << found[i] << " instead of " << expected;
                }
    }

    void edit() {
        const size_t index = size_t(pick(0, int32_t(views.size()) - 1));
        const View& view = views[index];
        log += "edit through view " + std::to_string(index) + '\n';
        const auto transaction = query<ITransactionalRasterEdit>(view.raster);
        ASSERT_EQ(transaction->Begin(), S_OK);
        // The model opens its step together with Begin, so an edit counts as one step in the
        // history even if none of its changes meets a pixel.
        beginStep();
        for (int32_t i = pick(1, 4); i > 0; --i) {
            // Undo may also come while the edit is open. It can then take back the open step
            // itself, and moved makes the next change begin another one.
            if (pick(0, 9) == 0) undo(pick(1, 2));
            else if (pick(0, 2)) setPixel(view, *transaction);
            else paste(view, *transaction);
        }
        ASSERT_EQ(transaction->End(), S_OK);
    }

    // Saves the state before the step. Only as many states are kept as were passed to Enable, so a
    // fourth step drops the oldest, and a new step ends the possibility to redo.
    void beginStep() {
        past.push_back(present);
        if (past.size() > size_t(levels)) past.pop_front();
        undone.clear();
        moved = false;
    }

    void setPixel(const View& view, ITransactionalRasterEdit& transaction) {
        // The range reaches one pixel beyond each edge, so that misses occur, too.
        const int32_t column = pick(-1, view.columns), row = pick(-1, view.rows);
        const double value = pickValue();
        const HRESULT result = transaction.SetPixelValue(column, row, Variant(value));
        log += "  pixel " + std::to_string(column) + ' ' + std::to_string(row) + " = " + std::to_string(value) + ": "
             + std::to_string(result) + '\n';
        const bool inside = column >= 0 && row >= 0 && column < view.columns && row < view.rows;
        // A pixel outside is accepted without effect by any view; one inside only by a view with
        // the resolution of the grid, as the others would need resampling.
        ASSERT_EQ(result == S_OK, view.factor == 1 || !inside);
        if (moved && inside && result == S_OK) beginStep();
        // An accepted pixel inside implies factor 1, so view pixels are grid cells here. The value
        // goes into each band that covers the cell.
        for (Layer& layer : present)
            if (double* pixel = layer.find(view.left + column, view.top + row); pixel && inside && result == S_OK) *pixel = seen(value);
    }

    void paste(const View& view, ITransactionalRasterEdit& transaction) {
        RasterSpec spec{.columns = pick(1, 12), .rows = pick(1, 12), .bands = int32_t(present.size()), .type = type, .cellSize = cell};
        const int32_t left = pick(view.left - 5, view.left + view.columns), top = pick(view.top - 5, view.top + view.rows);
        // Shifts the source by up to 0.3 cells. The model goes on with whole cells, so CopyFrom
        // has to snap to the nearest one.
        spec.left = gridLeft + (left + pick(-3, 3) * 0.1) * cell;
        spec.bottom = gridTop - (top + spec.rows + pick(-3, 3) * 0.1) * cell;
        for (int32_t i = 0; i < spec.columns * spec.rows * spec.bands; ++i) spec.values.push_back(pickValue());
        // Sometimes the source has another pixel type than the bands and its values must be
        // converted.
        if (pick(0, 3) == 0) spec.type = rstPixelF32;
        const HRESULT result = transaction.CopyFrom(makeRaster(spec).get());
        log += "  paste " + std::to_string(left) + ' ' + std::to_string(top) + ' ' + std::to_string(spec.columns) + 'x'
             + std::to_string(spec.rows) + " type " + std::to_string(spec.type) + ": " + std::to_string(result) + '\n';
        ASSERT_EQ(result == S_OK, view.factor == 1);
        const bool meets = left < view.left + view.columns && top < view.top + view.rows && left + spec.columns > view.left
                           && top + spec.rows > view.top;
        // A paste that misses the view succeeds without beginning a step, like a pixel outside.
        if (moved && meets && result == S_OK) beginStep();
        size_t i = 0;
        for (Layer& layer : present)
            for (int32_t row = top; row < top + spec.rows; ++row)
                for (int32_t column = left; column < left + spec.columns; ++column, ++i) {
                    const bool inside = column >= view.left && row >= view.top && column < view.left + view.columns
                                        && row < view.top + view.rows;
                    if (double* pixel = layer.find(column, row); pixel && inside && result == S_OK) *pixel = seen(spec.values[i]);
                }
    }

    ITransactionalRasterEdit& any() {
        const size_t index = size_t(pick(0, int32_t(views.size()) - 1));
        log += "through view " + std::to_string(index) + ": ";
        return *query<ITransactionalRasterEdit>(views[index].raster);  // the view keeps it
    }

    void undo(int32_t count) {
        ITransactionalRasterEdit& transaction = any();
        int32_t done = 0, expected = 0;
        log += "undo " + std::to_string(count) + '\n';
        // Counts the steps that can really be undone: with two in the past, undo(4) must succeed
        // and report 2. The state that is left moves to undone, where redo fetches it from the
        // back.
        for (; expected < count && !past.empty(); ++expected) {
            moved = true;
            undone.push_back(std::exchange(present, past.back()));
            past.pop_back();
        }
        ASSERT_EQ(transaction.Undo(count, &done), S_OK);
        ASSERT_EQ(done, expected);
    }
    void redo(int32_t count) {
        ITransactionalRasterEdit& transaction = any();
        int32_t done = 0, expected = 0;
        log += "redo " + std::to_string(count) + '\n';
        for (; expected < count && !undone.empty(); ++expected) {
            past.push_back(std::exchange(present, undone.back()));
            undone.pop_back();
        }
        ASSERT_EQ(transaction.Redo(count, &done), S_OK);
        ASSERT_EQ(done, expected);
    }
    void commit() {
        ITransactionalRasterEdit& transaction = any();
        log += "commit\n";
        ASSERT_EQ(transaction.Commit(), S_OK);
        // The committed state is what discard returns to from now on. The history is gone, so an
        // undo that follows must report 0 steps.
        stored = present;
        past.clear(), undone.clear();
    }
    void discard() {
        ITransactionalRasterEdit& transaction = any();
        log += "discard\n";
        ASSERT_EQ(transaction.Discard(), S_OK);
        // Goes back to the last commit, even across steps that the limited history has already
        // dropped.
        present = stored;
        past.clear(), undone.clear();
    }
    void save() {
        const size_t index = size_t(pick(0, int32_t(views.size()) - 1));
        const View& view = views[index];
        log += "save view " + std::to_string(index) + '\n';
        ComPtr<IDataset> saved;
        // Saving includes edits that are not yet committed, and it uses the same name each time,
        // so a later save has to replace the file of an earlier one.
        ASSERT_EQ(query<ISaveAs>(view.raster)->SaveAs(L"saved.tif"_bstr, openFolder(folder.path()).get(), L"TIFF"_bstr, &saved), S_OK);
        compare(view, fullRaster(saved.get()).get(), 0, 0, view.columns, view.rows, "saved view " + std::to_string(index));
    }

    std::mt19937 random;
    // Declared before the datasets and views and therefore destroyed after them, when they have
    // released their files.
    const TemporaryFolder folder;
    rstPixelType type;
    double noData;
    std::vector<ComPtr<IRasterDataset>> datasets;
    std::vector<View> views;
    Layers present, stored;
    // The most recent state is at the back of both.
    std::deque<Layers> past, undone;
    bool moved = false;  // back within an open step: the next edit begins another one
};

}

TEST(EditingModel, ShowsWhatAnArrayWouldHold) {
    unsigned from = 1, to = 20;
    // "7,7" runs seed 7 alone; "7" without a second number runs from 7 to the default end.
    if (const char* seeds = std::getenv("TESSARIN_EDIT_SEEDS")) std::sscanf(seeds, "%u,%u", &from, &to);
    for (uint32_t seed = from; seed <= to; ++seed) {
        Model model(seed);
        model.compare();
        // A failed ASSERT only leaves the function it is in, so the loop itself must stop before
        // model and rasters drift further apart.
        for (int32_t i = 0; i < 30 && !testing::Test::HasFailure(); ++i) {
            model.step();
            if (!testing::Test::HasFailure()) model.compare();
        }
        ASSERT_FALSE(testing::Test::HasFailure()) << model.log;
    }
}

}
