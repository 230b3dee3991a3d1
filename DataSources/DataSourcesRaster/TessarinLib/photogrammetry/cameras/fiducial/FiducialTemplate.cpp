/*
 * Cuts the picture of one fiducial mark out of a photo and keeps it as a template for the search.
 * The constructor and the setters only record the photo, centre, size and position code;
 * TemplatePreparation does the reading, clips the size to the image and can refine the centre by
 * symmetry. The getters for the pixels and the bias call it themselves, but GetlocalFiducialCenter
 * needs it to have run. It keeps its first successful result, so everything must be set before
 * that.
 */
#include <algorithm>
#include "paths/Opening.h"
#include "photogrammetry/cameras/fiducial/FiducialTypes.h"
#include "photogrammetry/cameras/fiducial/RawImage.h"

inline namespace tessarin {

namespace FiducialUtil {

namespace {

constexpr double filmWidth = 2100;  // of a template without a given size, in micrometres
constexpr int32_t unknownWidth = 105;  // in pixels, if the pixel size is unknown too

// A null text is stored as null and not as an empty string, which copyText relies on.
HRESULT replaceText(BString& text, const wchar_t* newText) {
    if (newText == text) return S_OK;
    return guarded([&] { text = newText ? BString(newText) : BString(); });
}
HRESULT copyText(const BString& text, wchar_t** out) {
    if (!out) return E_POINTER;
    *out = text.IsNull() ? nullptr : text.Copy();
    // A null result is an error only if there was a text to copy.
    return *out || text.IsNull() ? S_OK : E_OUTOFMEMORY;
}

}

// The index into framePositions, which is also the position counted in eighths of a turn; -1 for
// an unknown code.
int32_t locationOf(const wchar_t* code) {
    for (int32_t i = 0; i < positionCount; ++i)
        if (CompareNoCase(code, framePositions[i].code) == 0) return i;
    return -1;
}

// Invalid arguments leave the object without a raster, and TemplatePreparation then returns false.
// A size of 0 is accepted only with a known pixel size, from which the default size is derived.
FiducialTemplate::FiducialTemplate(IRaster* photo, WKSPoint centre, int32_t width, int32_t height, const wchar_t* cameraID,
                                   const wchar_t* position, double pixelSize, int32_t fcs, bool allowAutoCentring) {
    const auto isMissing = [](const wchar_t* text) { return !text || !*text; };
    // Written as a negation so that a pixel size that is not a number is refused, too.
    if (!photo || centre.IsEmpty() || width < 0 || height < 0 || isMissing(cameraID) || isMissing(position) || !(pixelSize >= 0)) return;
    if ((width == 0 || height == 0) && pixelSize == 0) return;
    ComPtr<IRaster> raw;
    if (Convert2RawImageRaster(photo, &raw) != S_OK || !raw) return;
    raster = std::move(raw);
    this->centre = centre;
    this->width = width;
    this->height = height;
    this->cameraID = cameraID;
    this->position = position;
    this->pixelSize = pixelSize;
    axes = fcs;
    mayCentre = allowAutoCentring;
    useDefaultSize();
}

void FiducialTemplate::useDefaultSize() {
    // One missing side replaces both, so the default is a square: 2100 micrometres at 14 per pixel
    // give 150 pixels.
    if (width == 0 || height == 0) width = height = pixelSize == 0 ? unknownWidth : saturated<int32_t>(filmWidth / pixelSize);
}

HRESULT FiducialTemplate::SetTemplateImage(IRaster* photo) {
    ComPtr<IRaster> raw;
    const HRESULT result = Convert2RawImageRaster(photo, &raw);
    raster = std::move(raw);
    return result;
}
HRESULT FiducialTemplate::SetFiducialCenter(WKSPoint newCentre, bool allowAutoCentring) {
    centre = newCentre;
    mayCentre = allowAutoCentring;
    return S_OK;
}
HRESULT FiducialTemplate::GetFiducialCenter(WKSPoint* out) const { return answer(centre, out); }
HRESULT FiducialTemplate::GetlocalFiducialCenter(WKSPoint* out) const { return isPrepared ? answer(localCentre, out) : E_FAIL; }
HRESULT FiducialTemplate::SetTemplateSize(int32_t newWidth, int32_t newHeight) {
    width = newWidth;
    height = newHeight;
    useDefaultSize();
    return S_OK;
}
HRESULT FiducialTemplate::GetTemplateSize(int32_t* widthOut, int32_t* heightOut) const {
    return widthOut && heightOut ? (answer(width, widthOut), answer(height, heightOut)) : E_POINTER;
}
HRESULT FiducialTemplate::SetTemplateLocaID(int32_t newLocation) {
    // Values out of range are ignored without an error, and the old one stays.
    if (newLocation >= 0 && newLocation < positionCount) locationID = newLocation;
    return S_OK;
}
HRESULT FiducialTemplate::SetTemplateFCS(int32_t newFcs) {
    if (newFcs >= FCS_NoChange && newFcs <= FCS_XDownYRight) axes = newFcs;
    return S_OK;
}
HRESULT FiducialTemplate::SetCameraID(const wchar_t* id) { return replaceText(cameraID, id); }
HRESULT FiducialTemplate::GetCameraID(wchar_t** id) const { return copyText(cameraID, id); }
HRESULT FiducialTemplate::SetFiducialPosition(const wchar_t* code) { return replaceText(position, code); }
HRESULT FiducialTemplate::GetFiducialPosition(wchar_t** code) const { return copyText(position, code); }

// Goes from the raster to its dataset and on to the dataset's name; if any step yields nothing,
// the name is empty.
String FiducialTemplate::photoName() const {
    ComPtr<IRasterDataset> dataset;
    ComPtr<IName> name;
    BString text;
    if (const auto raster2 = query<IRaster2>(raster)) raster2->get_RasterDataset(&dataset);
    if (const auto dataset2 = query<IDataset>(dataset)) dataset2->get_FullName(&name);
    return name && RasterUtil::GetCompleteName(name.get(), &text) >= 0 ? String(text) : String(L"");
}

bool FiducialTemplate::TemplatePreparation() {
    if (isPrepared) return true;
    const auto grid = query<IRasterProps>(raster);
    int32_t columns = 0, rows = 0, bands = 0;
    rstPixelType type = rstPixelUnknown;
    if (!grid || grid->get_Width(&columns) < 0 || grid->get_Height(&rows) < 0 || grid->get_PixelType(&type) < 0) return false;
    useDefaultSize();
    const int32_t column = saturated<int32_t>(centre.x + 0.5), row = saturated<int32_t>(centre.y + 0.5);
    // The centre must have at least one pixel on each side, so the outermost columns and rows are
    // refused.
    if (column <= 0 || column >= columns - 1 || row <= 0 || row >= rows - 1) return false;
    // The position code has the last word: it replaces a location that was set by number.
    locationID = locationOf(position);

    // Clips the cut-out to the image. The sums are made in 64 bits, as a very large width would
    // overflow 32. With the centre at column 40 and a width of 105, columns 0 to 92 remain.
    const int32_t left = std::max(0, column - width / 2), right = std::min<int64_t>(columns - 1, int64_t(column) + width / 2);
    const int32_t top = std::max(0, row - height / 2), bottom = std::min<int64_t>(rows - 1, int64_t(row) + height / 2);
    // This close to the edge of the image, the search for the centre of symmetry would find something else.
    if (std::min(column - left, right - column) < width / 4 || std::min(row - top, bottom - row) < height / 4) mayCentre = false;
    // From here on the size is that of the clipped cut-out, 93 in this example, while the test
    // above still needed the requested one. An even width of 100 becomes 101, as the centre pixel
    // is counted as well.
    width = right - left + 1;
    height = bottom - top + 1;
    origin = {double(left), double(top)};
    // Keeps the fraction of the centre, which was rounded only to choose the pixels.
    localCentre = {centre.x - left, centre.y - top};

    const auto newBlock = createObject<IPixelBlockInit>(CLSID_PixelBlock);
    const auto corner = createObject<IPnt>(CLSID_Pnt);
    const auto collection = query<IRasterBandCollection>(raster);
    const auto pixels = query<IPixelBlock>(newBlock);
    if (!pixels || !corner || !collection || collection->get_Count(&bands) < 0 || newBlock->Initialize(bands, width, height, type) < 0 ||
        corner->PutCoords(left, top) < 0 || raster->Read(corner.get(), pixels.get()) < 0)
        return false;
    // Matching uses this first band, while GetRefinePixelBlock hands out the block with all bands.
    chip = firstBand(pixels.get());
    if (chip.isEmpty()) return false;

    if (mayCentre && !isCentred) {
        constexpr int32_t range = 3;
        WKSPoint middle = localCentre;
        // The found centre is accepted only with a good score and less than 3 pixels from the
        // given one in both directions; otherwise the given centre stays.
        isCentred = AutoCenterBySymmetry(chip, range, middle.x, middle.y) > matchingScore && std::abs(middle.x - localCentre.x) < range &&
                    std::abs(middle.y - localCentre.y) < range;
        if (isCentred) localCentre = middle;
    }
    block = pixels;
    preparedPixelSize = pixelSize;
    // Set last, so that after any failure above the next call tries again.
    return isPrepared = true;
}

IPixelBlock* FiducialTemplate::GetRefinePixelBlock(double* size) {
    if (!TemplatePreparation()) return nullptr;
    if (size) *size = preparedPixelSize;
    return block.get();
}
IPixelBlock* FiducialTemplate::GetCoarsePixelBlock(double*) {
    TemplatePreparation();
    return nullptr;
}

// Tells in which third of the cut-out the mark lies: 1 low, 2 high, 0 in the middle. With a width
// of 93 the limits are 31 and 62, so a centre at 20 gives 1 and one at 40 gives 0. Preparation
// must come first, as it sets the origin and the clipped size.
bool FiducialTemplate::GetFiducialBias(int32_t& x, int32_t& y) {
    if (!TemplatePreparation()) return false;
    const auto third = [](double at, int32_t size) { return at < size / 3 ? 1 : at > 2 * (size / 3) ? 2 : 0; };
    x = third(saturated<int32_t>(centre.x + 0.5) - origin.x, width);
    y = third(saturated<int32_t>(centre.y + 0.5) - origin.y, height);
    return true;
}

}

}
