// Searches for the marks of a scanned film: first where the frame's layout predicts them, then for missing ones where the others do.
#include <algorithm>
#include <optional>
#include "photogrammetry/cameras/fiducial/FilmFrame.h"
#include "photogrammetry/network/PmLib.h"

inline namespace tessarin {

namespace FiducialUtil {

namespace {

// Scores run up to 10000 for a perfect match, as `keep` divides them by 100 to get percent; 7000
// is thus 70 percent.
constexpr int32_t convincingScore = 7000;  // from this score on, templates for other positions are not tried

struct Window { int32_t left, top, right, bottom; };  // columns and rows, all included

// A score of 0 stands for no result: the template could not be prepared or the window could not be
// read.
struct Match { WKSPoint position{0, 0}; int32_t score = 0; };

// Rounds to the nearest pixel for positions from -0.5 on: 10.6 gives 11. Further below 0 the cast
// cuts towards 0, so -3.2 gives -2.
int32_t nearest(double position) { return int32_t(position + 0.5); }

// Reads the scan window by window.
class ScanReader {
public:
    ScanReader(IRaster* raster, int32_t columns, int32_t rows, int32_t bands) : raster(raster), columns(columns), rows(rows), bands(bands) {
        query<IRasterProps>(this->raster)->get_PixelType(&type);
    }

    // Clips the window to the image, so that near an edge it is no longer symmetric about the
    // position: column 10.6 with a half width of 20 gives columns 0 to 31.
    Window around(const WKSPoint& position, int32_t halfWidth, int32_t halfHeight) const {
        return {std::max(0, nearest(position.x) - halfWidth), std::max(0, nearest(position.y) - halfHeight),
                std::min(columns - 1, nearest(position.x) + halfWidth), std::min(rows - 1, nearest(position.y) + halfHeight)};
    }

    // Finds the mark anywhere in the window. The template may extend beyond the window, but not beyond the image.
    Match find(FiducialTemplate& pattern, int32_t quarterTurns, const Window& window) {
        // The local centre exists only after preparation, so the order of these two calls matters.
        WKSPoint centre{};
        if (!pattern.TemplatePreparation() || pattern.GetlocalFiducialCenter(&centre) < 0) return {};
        const int32_t width = pattern.pixels().width, height = pattern.pixels().height;
        // Larger templates are searched at a coarser scale. One of 30 by 30 pixels has a sum of 60
        // and keeps full resolution, 60 by 60 gives 2, and 105 by 105 gives 4.
        TemplatePlacing placing{.columns = CropSide::None, .rows = CropSide::None, .quarterTurns = quarterTurns,
                                .reduction = width + height <= 60 ? 1 : width + height <= 120 ? 2 : 4};
        // Widens the window by half a template, so that the mark's centre can lie at the window's
        // very edge. Where the image ends first, the side is noted as cropped. With 2000 columns,
        // a template 105 wide and a window from 10 to 300, the area is 0 to 352 and the low side
        // is cropped. If both sides are short, High wins, as it is tested last.
        const auto reach = [](int32_t low, int32_t high, int32_t size, int32_t margin, CropSide& side) {
            if (low < margin) side = CropSide::Low;
            if (high + margin > size - 1) side = CropSide::High;
            return std::pair{std::max(low - margin, 0), std::min(high + margin, size - 1)};
        };
        const auto [left, right] = reach(window.left, window.right, columns, width / 2, placing.columns);
        const auto [top, bottom] = reach(window.top, window.bottom, rows, height / 2, placing.rows);
        if (!read({left, top, right, bottom})) return {};
        int32_t biasX = 0, biasY = 0;
        // The area is smaller than the template here, so the window's edges say little about which
        // part is cut off. The position of the mark within its own template decides instead; the
        // cast takes the 0, 1 or 2 of GetFiducialBias as a CropSide.
        if ((pixels.width < width || pixels.height < height) && pattern.GetFiducialBias(biasX, biasY)) {
            if (placing.columns != CropSide::None) placing.columns = CropSide(biasX);
            if (placing.rows != CropSide::None) placing.rows = CropSide(biasY);
        }
        // Goes in as the offset of the mark from the template's middle: a centre at 50 in a
        // template 105 wide gives 50 - 52 = -2. The search replaces it by the position within the
        // area that was read, hence the shift by left and top afterwards.
        Match found{{centre.x - (width - 1) * 0.5, centre.y - (height - 1) * 0.5}};
        found.score = CoarseSearchCorrelation(pixels, pattern.pixels(), placing, found.position);
        found.position = {found.position.x + left, found.position.y + top};
        return found;
    }

private:
    bool read(const Window& window) {  // once for all templates that search the same window
        if (area && area->left == window.left && area->top == window.top && area->right == window.right && area->bottom == window.bottom)
            return true;
        // Cleared before reading, so that after a failure the next call does not take
        // half-replaced pixels for this window.
        area.reset();
        const auto newBlock = createObject<IPixelBlockInit>(CLSID_PixelBlock);
        const auto block = query<IPixelBlock>(newBlock);
        const auto corner = createObject<IPnt>(CLSID_Pnt);
        if (!block || !corner || newBlock->Initialize(bands, window.right - window.left + 1, window.bottom - window.top + 1, type) < 0 ||
            corner->PutCoords(window.left, window.top) < 0 || raster->Read(corner.get(), block.get()) < 0)
            return false;
        // The block holds all bands, but the correlation sees only the first.
        pixels = firstBand(block.get());
        if (pixels.isEmpty()) return false;
        area = window;
        return true;
    }

    ComPtr<IRaster> raster;
    int32_t columns, rows, bands;
    rstPixelType type = rstPixelUnknown;
    std::optional<Window> area;
    PixelBuffer pixels;
};

// The templates that may show the mark of one frame position.
class Candidates {
public:
    // Positions are counted in eighths of a turn, so the even ones are the middles of the sides
    // and the odd ones the corners.
    Candidates(std::vector<FiducialTemplate>& sides, std::vector<FiducialTemplate>& corners, int32_t location)
        : templates(location % 2 ? corners : sides), location(location) {}

    // Whether the template shows the mark at this frame position in an image with these film axes.
    bool isExact(const FiducialTemplate& pattern, int32_t axes) const {
        // Each step between axis directions is a quarter turn, which moves a mark by two
        // positions. A template at position 0 with axes 1 shows the mark at position 2 in an image
        // with axes 2. A template without a known direction is taken as it is.
        const int32_t quarters = pattern.fcs() ? (axes - pattern.fcs() + 4) % 4 : 0;
        return (pattern.location() + 2 * quarters) % positionCount == location;
    }
    int32_t turnsOf(const FiducialTemplate& pattern) const {
        // For a mark at 0 and a template at 2 this is (0 - 2 + 8) % 8 = 6 eighths, so 3 quarter
        // turns. An odd difference is no whole number of quarter turns, and the template then
        // stays unrotated.
        const int32_t eighths = (location - pattern.location() + positionCount) % positionCount;
        return pattern.GetAutoCenterDone() || eighths % 2 ? 0 : eighths / 2;  // a symmetric mark needs no rotation
    }

    // A reference to the caller's list, not const, because a template prepares itself at its first
    // use.
    std::vector<FiducialTemplate>& templates;

private:
    int32_t location;
};

// The best match near the position that the other marks predict. It must be consistent with them, as something else may look alike.
Match findMissing(ScanReader& scan, FilmFrame& frame, size_t index, const Candidates& candidates, int32_t halfWidth, int32_t halfHeight) {
    FilmMark& mark = frame.marks[index];
    const Window window = scan.around(mark.image, halfWidth, halfHeight);
    const WKSPoint expectedPosition = mark.image;
    Match best;
    for (FiducialTemplate& pattern : candidates.templates) {
        if (pattern.location() < 0) continue;
        const Match match = scan.find(pattern, candidates.turnsOf(pattern), window);
        if (match.score <= 0) break;
        // `fits` judges the mark by the position stored in the frame, so the match is put there
        // for the test. It is asked last, only for matches that beat the best one so far.
        mark.image = match.position;
        if (match.score >= matchingScore && match.score > best.score && frame.fits(index)) best = match;
    }
    // The trial position must not stay behind if no match was good enough; the caller's `keep`
    // stores the accepted one.
    mark.image = expectedPosition;
    return best;
}

}

// Works in stages, each of which can end the measurement: provide the initial orientation and
// predicted marks, search each mark around its prediction, drop inconsistent finds, search the
// rest again from those that remain, and fit the affine. S_FALSE and errors both come out as
// false.
bool AutoFiducialOrientation::RunAutoFiduMeasurement(double* parameters, tagFCSID direction) {
    return parameters && guarded([&]() -> HRESULT {
        if (!prepareTemplates()) return S_FALSE;
        // An initial orientation that rests on a pixel size guessed from the film's layout is
        // discarded once a better source is available. This must precede setAxes, which then
        // provides a new one.
        if (isInitialReady && pixelSizeSource == PixelSizeSource::FilmLayout && estimatePixelSize() &&
            pixelSizeSource != PixelSizeSource::FilmLayout)
            isInitialReady = false;
        if (!setAxes(direction) || !predictMarks()) return S_FALSE;
        // Done before the search, so that the caller has the initial orientation if a later step
        // fails.
        std::copy(orientation.begin(), orientation.end(), parameters);
        if (markCount > 4 && (sides.empty() || corners.empty())) return S_FALSE;

        std::vector<FilmMark> expected(markCount);
        int32_t borderX = 0, borderY = 0;  // the largest distance from the image's edge, of the marks near it
        const auto reachToBorder = [](double position, int32_t size, int32_t& farthest) {
            // Turns the position into a count of pixels from the low edge. With 3000 columns,
            // marks at 150 and 2840 are 151 and 159 pixels from their edges, so 159 is kept; one
            // at 1500 is in the middle third and has no effect.
            const int32_t at = int32_t(position + 1.5);
            for (const int32_t distance : {at, size - at})
                if (distance < size / 3) farthest = std::max(farthest, distance);
        };
        for (int32_t i = 0; i < markCount; ++i) {
            const WKSPoint position = predicted[i];
            // The angle about the image's centre, with rows flipped so that up is positive, in
            // eighths of a turn from the right. The bottom middle has -2, which becomes int(6.5) =
            // 6; a mark slightly below the right middle, at -0.3, gives 8 and wraps to 0.
            const double eighths = WKSPoint{position.x - columns * 0.5, rows * 0.5 - position.y}.Angle() * 4 / M_PI;
            expected[i] = {.film = film[i], .image = position, .location = int32_t(eighths + (eighths < 0 ? 8.5 : 0.5)) % positionCount};
            reachToBorder(position.x, columns, borderX);
            reachToBorder(position.y, rows, borderY);
        }
        borderX /= 2;
        borderY /= 2;
        // Allows for 2 percent of the longer side plus the difference between the sides, but at
        // most a fifth. A scan of 3000 by 3000 gives 60 pixels, 3000 by 2600 gives 460, and 3000
        // by 2000 is limited to 600.
        const int32_t longest = std::max(columns, rows), radius = std::min(longest / 5, int32_t(std::abs(rows - columns) + 0.02 * longest));

        FilmFrame frame(std::move(expected), columns, rows, pixelSize);
        ScanReader scan(image.get(), columns, rows, bands);
        const auto keep = [](FilmMark& mark, const Match& best) {
            if (best.score < matchingScore) return;
            mark.image = best.position;
            // Rounds to whole percent: 7049 becomes 70, 7050 becomes 71.
            mark.quality = (best.score + 50) / 100;
        };
        int32_t foundCount = 0;
        for (FilmMark& mark : frame.marks) {
            mark.quality = FilmMark::missing;
            const Window window = scan.around(mark.image, std::max(radius, borderX), std::max(radius, borderY));
            const Candidates candidates(sides, corners, mark.location);
            Match best;
            const auto consider = [&](FiducialTemplate& pattern) {
                const Match match = scan.find(pattern, candidates.turnsOf(pattern), window);
                if (match.score >= matchingScore && match.score > best.score) best = match;
                return match.score > 0;
            };
            // Templates made for exactly this position come first, as a convincing match among
            // them saves the trials below.
            for (FiducialTemplate& pattern : candidates.templates)
                if (candidates.isExact(pattern, direction) && !consider(pattern)) break;
            for (FiducialTemplate& pattern : candidates.templates) {
                if (best.score >= convincingScore) break;
                if (pattern.location() != mark.location) consider(pattern);
            }
            keep(mark, best);
            foundCount += mark.isFound();
        }
        // The count is replaced by the number of marks that agree with each other; below two there
        // is nothing to predict the others from.
        if (foundCount < 2 || (foundCount = frame.keepConsistent()) < 2) return S_FALSE;

        if (foundCount < markCount) {
            frame.predictMissing();
            constexpr double filmRadius = 420;  // micrometres
            // Three marks or more predict the rest to within 9 pixels. Two leave more doubt, so
            // the radius is 420 micrometres in pixels plus the first search radius: at 14
            // micrometres per pixel, 30 + `radius`.
            const int32_t searchRadius = foundCount > 2 ? 9 : std::max(9, int32_t(filmRadius / pixelSize)) + radius;
            for (size_t i = 0; i < frame.marks.size(); ++i) {
                FilmMark& mark = frame.marks[i];
                if (mark.isFound()) continue;
                const Candidates candidates(sides, corners, mark.location);
                keep(mark, findMissing(scan, frame, i, candidates, std::max(searchRadius, borderX), std::max(searchRadius, borderY)));
                foundCount += mark.isFound();
            }
        }
        // The affine has six unknowns and each mark gives two equations, so three marks are the
        // minimum.
        if (foundCount < 3 || !frame.solve(orientation, sigma)) return S_FALSE;

        std::copy(orientation.begin(), orientation.end(), parameters);
        measuredCount = foundCount;
        // The frame keeps the marks in the order of `film`, so index i means the same mark in
        // both.
        for (int32_t i = 0; i < markCount; ++i)
            measured[i] = {frame.marks[i].image.x, frame.marks[i].image.y, double(frame.marks[i].quality)};
        isFinalReady = true;
        return S_OK;
    }) == S_OK;
}

}

}
