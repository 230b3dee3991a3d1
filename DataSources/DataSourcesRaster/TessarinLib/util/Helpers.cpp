/*
 * Small services around rasters, mostly independent of each other: text for sizes and messages,
 * unique names, clipping, progress and default value ranges. The cloning functions belong
 * together: CloneMDHelper holds a CloningMark while it works, and IsCloningMD looks for the entry
 * which that mark keeps in the object cache. The mark's counter and mutex are the state that
 * outlives a call. Both name generators build on newIdentifier, and ClipDataset relies on
 * RasterUtil::Project to bring the clip box into the raster's reference.
 */
#include "util/Helpers.h"
#include <cfloat>
#include <mutex>
#include "frame/ErrorChain.h"
#include "functions/Values.h"
#include "paths/CloudFiles.h"
#include "paths/CloudRecognition.h"
#include "paths/PathStrings.h"
#include "util/GeometryTransforms.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

namespace {

// Marks in the process-wide object cache that a mosaic dataset is being cloned.
class CloningMark {
public:
    // Clonings may overlap, so they are counted: the first adds the entry and the last removes it.
    // If two run at once, the entry stays until both have ended, and it holds the mosaic of the
    // first.
    explicit CloningMark(IUnknown* mosaic) {
        // The lock spans the counter and the cache together. Otherwise a cloning that starts while
        // another ends could have its new entry removed.
        const std::lock_guard lock(guard());
        if (count()++ == 0)
            if (const auto table = createObject<IRasterObjectCache>(CLSID_RasterObjectCache)) table->Add(Variant(key), mosaic);
    }
    ~CloningMark() {
        const std::lock_guard lock(guard());
        if (--count() == 0)
            if (const auto table = createObject<IRasterObjectCache>(CLSID_RasterObjectCache)) table->Remove(Variant(key));
    }
    // A copy would lower the counter a second time without having raised it.
    CloningMark(const CloningMark&) = delete;
    CloningMark& operator=(const CloningMark&) = delete;
    static constexpr const wchar_t* key = L"__CloneMD__";

private:
    static std::mutex& guard() {
        static std::mutex mutex;
        return mutex;
    }
    static int& count() {
        static int clonings = 0;
        return clonings;
    }
};

// Turns a GUID such as {XXXXXXXX-XXXX-...} into lower case with underscores. The dashes are
// replaced before the braces, so a dash passed as opening or closing survives.
String newIdentifier(const wchar_t* opening, const wchar_t* closing) {
    GUID guid;
    CoCreateGuid(&guid);
    String text = StringFromGUID(guid);
    text.Replace(L"-", L"_");
    text.Replace(L"{", opening);
    text.Replace(L"}", closing);
    return text.MakeLower();
}

struct ValueRange { double low, high; };

// Covers the 8-bit unsigned type and unknown types by the default case. The floating-point limits
// are divided by 3 so that high - low, two thirds of the maximum, still fits the type.
ValueRange defaultRange(rstPixelType type) {
    switch (type) {
        case rstPixelU1: return {0, 1};
        case rstPixelU2: return {0, 3};
        case rstPixelU4: return {0, 15};
        case rstPixelS8: return {-128, 127};
        case rstPixelU16: return {0, 65535};
        case rstPixelS16: return {-32768, 32767};
        case rstPixelU32: return {0, 4294967295.0};
        case rstPixelS32: return {-2147483648.0, 2147483647.0};
        case rstPixelF32: return {-double(FLT_MAX) / 3, double(FLT_MAX) / 3};
        case rstPixelF64: return {-DBL_MAX / 3, DBL_MAX / 3};
        default: return {0, 255};
    }
}

}

bool GetUserTempDir(wchar_t* buffer, uint32_t length) {
    String folder;
    for (const wchar_t* variable : {L"%TEMP%", L"%TMP%"}) {
        const String text = ExpandEnvironmentStringsW(variable);
        // Windows returns the text unchanged if the variable is not defined, so an equal text
        // means that the next one must be tried.
        if (!text.IsEmpty() && text != variable) {
            folder = text;
            break;
        }
    }
    if (folder.IsEmpty()) folder = GetTempPath();
    CheckTrailingSlash(folder, nullptr);
    // The length includes the terminating null: a folder of 10 characters needs a buffer of 11.
    if (!buffer || folder.IsEmpty() || uint32_t(folder.Length()) >= length) return false;
    std::copy_n(static_cast<const wchar_t*>(folder), folder.Length() + 1, buffer);
    return true;
}

// Picks the largest unit that fits at least once, and drops the decimals if the size is an exact
// multiple: 2048 gives "2 KB", 1536 gives "1.50 KB".
void ConvertFileSizeToString(int64_t size, BSTR* text) {
    if (!text) return;
    String result;
    if (size == 0) result = L"0 B";
    else if (size != -1) {
        static constexpr const wchar_t* units[]{L"B", L"KB", L"MB", L"GB", L"TB", L"PB"};
        int unit = 5;
        while (unit > 0 && uint64_t(size) >> (10 * unit) == 0) --unit;
        const int64_t divisor = int64_t(1) << (10 * unit);
        const double value = double(size) / double(divisor);
        if (uint64_t(size) % uint64_t(divisor) == 0) result.Format(L"%ld %s", saturated<int32_t>(value), units[unit]);
        else result.Format(L"%.2f %s", value, units[unit]);
    }
    *text = result.ToBSTR();
}

String FormatMessageText(const wchar_t* format, ...) {
    if (!format || !*format) return String();
    va_list arguments;
    va_start(arguments, format);
    const String text = FormatMessageV(format, arguments);
    va_end(arguments);
    return text;
}

String GetUniqueName() { return L"s" + newIdentifier(L"", L""); }

String GetFRDNameURI(wchar_t opening, wchar_t closing) {
    // A null character makes an empty string, which removes the brace without a replacement.
    const wchar_t open[]{opening, 0}, close[]{closing, 0};
    return GetTempName(newIdentifier(open, close), L"wvf");
}

HRESULT CloneMDHelper(IMosaicDataset* mosaic, IMosaicDataset** copy) {
    if (!mosaic) return E_INVALIDARG;
    if (!copy) return E_POINTER;
    // Must exist before the cloning starts. Its destructor clears the mark on every return path,
    // including failures.
    const CloningMark mark(mosaic);
    ComPtr<IUnknown> clone;
    RETURN_IF_FAILED(CloneObject(mosaic, &clone));
    return clone ? clone->QueryInterface(IMosaicDataset::iid, reinterpret_cast<void**>(copy)) : E_FAIL;
}

// Asks the cache rather than the counter, and takes no lock. If the cache cannot be created, the
// answer is false.
bool IsCloningMD() {
    ComPtr<IUnknown> object;
    const auto table = createObject<IRasterObjectCache>(CLSID_RasterObjectCache);
    return table && table->Get(Variant(CloningMark::key), &object) == S_OK;
}

// Brings the bounding box of the shape into the raster's reference, cuts it to the raster's extent
// and passes it to the clip function along with the shape itself, which is not projected here.
HRESULT ClipDataset(IRasterDataset* dataset, IGeometry* clip, IFunctionRasterDataset** result) {
    if (!dataset || !clip) return E_INVALIDARG;
    if (!result) return E_POINTER;
    const auto geoDataset = query<IGeoDataset>(dataset);
    if (!geoDataset) return E_INVALIDARG;
    ComPtr<IEnvelope> box, extent;
    ComPtr<ISpatialReference> reference, clipReference;
    RETURN_IF_FAILED(clip->get_Envelope(&box));  // a new object, which may be changed
    RETURN_IF_FAILED(geoDataset->get_Extent(&extent));
    extent->get_SpatialReference(&reference);
    box->get_SpatialReference(&clipReference);
    // Without two valid references the box is taken to be in the raster's coordinates already.
    // This Project overload also handles image coordinates and returns an error if it fails.
    if (IsValidSpatialReference(clipReference.get()) && IsValidSpatialReference(reference.get()))
        RETURN_IF_FAILED(RasterUtil::Project(reference.get(), box.get()));
    if (const auto longitudes = query<IGeographicHorizon>(reference)) {  // an area across the grid's edge lies at both of its ends
        WKSEnvelope clipBox, grid, world;
        RETURN_IF_FAILED(box->QueryWKSEnvelope(&clipBox));
        RETURN_IF_FAILED(extent->QueryWKSEnvelope(&grid));
        RETURN_IF_FAILED(longitudes->QueryHorizon(&world));
        const double fullTurn = world.xmax - world.xmin, tolerance = fullTurn * 1e-9;
        // The box is widened to the full width if it passes one edge and its part beyond reappears
        // at the other. For a grid from 0 to 360 and a clip from -10 to 10, -10 + 360 = 350 lies
        // inside, so x runs from 0 to 360. The tolerance keeps a box that merely touches the edge
        // from being widened.
        if ((clipBox.xmax > grid.xmax + tolerance && clipBox.xmax - fullTurn > grid.xmin + tolerance)
            || (clipBox.xmin < grid.xmin - tolerance && clipBox.xmin + fullTurn < grid.xmax - tolerance))
            RETURN_IF_FAILED(box->PutCoords(grid.xmin, clipBox.ymin, grid.xmax, clipBox.ymax));
    }
    RETURN_IF_FAILED(box->Intersect(extent.get()));
    VARIANT_BOOL isEmpty = VARIANT_FALSE;
    if (box->get_IsEmpty(&isEmpty) == S_OK && isEmpty)
        return RasterUtil::ChainError(E_INVALIDARG, IGeometry::iid, L"ClipDataset", L"The shape lies outside of the raster", nullptr);
    ComPtr<IRasterFunctionArguments> arguments;
    RETURN_IF_FAILED(CreateFunctionArguments({{L"Extent", Variant(box)},
                                              {L"ClippingGeometry", Variant(clip)},
                                              {L"Raster", Variant(dataset)},
                                              {L"ClippingType", Variant(1)}},
                                             &arguments));
    return CreateFunctionDataset(CLSID_ClipFunction, arguments.get(), nullptr, result);
}

// Prepares for as many single steps as given, starting at 0. A null message leaves the present one
// in place.
HRESULT ResetStepProgressor(IStepProgressor* progressor, int32_t steps, const wchar_t* message) {
    if (!progressor) return E_INVALIDARG;
    if (message) progressor->put_Message(BString(message));
    progressor->put_MinRange(0);
    progressor->put_MaxRange(steps);
    progressor->put_StepValue(1);
    progressor->put_Position(0);
    progressor->Show();
    return S_OK;
}

// With neither prefix nor suffix the path is added without a check that the file exists, and the
// extension is ignored.
HRESULT AddFilePath(IStringArray* list, const wchar_t* path, const wchar_t* prefix, const wchar_t* suffix, const wchar_t* extension) {
    if (!list) return E_INVALIDARG;
    if (!prefix && !suffix) return list->Add(BString(path));
    String file;
    if (RasterUtil::IsCloudStorage(path)) {  // names in stores keep their extension
        const String fullPath(path);
        const int32_t slash = fullPath.ReverseFind(L'/');
        // With prefix "p_", suffix "_s" and extension "ovr", "a/b.tif" becomes "a/p_b.tif_s.ovr"
        // here, whereas a local file becomes "p_b_s.ovr". Without a slash ReverseFind gives -1,
        // and the whole path counts as the name.
        file = fullPath.Left(slash + 1) + String(prefix) + fullPath.Mid(slash + 1) + String(suffix);
        if (extension && *extension) file += L"." + String(extension);
    } else {
        FileSystemPath localPath(path);
        localPath.SetBaseName(String(prefix) + localPath.GetBaseName() + String(suffix));
        if (extension && *extension) localPath.SetExtension(extension);
        file = localPath.Text();
    }
    return RasterUtil::FileExistsHelper(file) ? list->Add(BString(file)) : S_FALSE;
}

namespace RasterUtil {

// Both arrays have one entry per band, in band order. They are handed out after the loop, so a
// failure while filling them leaves the caller's pointers alone.
HRESULT QueryRasterCheckerboardValues(IRasterInfo* info, IDoubleArray** lows, IDoubleArray** highs) {
    if (!info) return E_INVALIDARG;
    if (!lows || !highs) return E_POINTER;
    const auto low = createObject<IDoubleArray>(CLSID_DoubleArray), high = createObject<IDoubleArray>(CLSID_DoubleArray);
    if (!low || !high) return E_FAIL;
    rstPixelType type = rstPixelUnknown;
    int32_t bands = 0;
    info->get_PixelType(&type);
    info->get_BandCount(&bands);
    for (int32_t band = 0; band < bands; ++band) {
        // Set anew for each band, so that a band without valid statistics does not inherit the
        // range of the one before.
        ValueRange range = defaultRange(type);
        ComPtr<IRasterStatistics> statistics;
        VARIANT_BOOL isValid = VARIANT_FALSE;
        if (SUCCEEDED(info->get_Statistics(band, &statistics)) && statistics && SUCCEEDED(statistics->get_IsValid(&isValid)) && isValid) {
            statistics->get_Minimum(&range.low);
            statistics->get_Maximum(&range.high);
        }
        RETURN_IF_FAILED(low->Add(range.low));
        RETURN_IF_FAILED(high->Add(range.high));
    }
    low.copyTo(lows);
    return high.copyTo(highs);
}

}

}
