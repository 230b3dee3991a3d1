/*
 * Computes the six numbers that place a raster on the map and writes them as a small text file
 * beside it. For an identity transform they follow from the dataset's native extent; otherwise
 * they are the coefficients of a first-order polynomial, taken from the transform itself or fitted
 * to the four corners of the image. The name of the raster, an existing .jpw file and a machine
 * setting decide the extension. saveText then picks the way of writing that suits the storage.
 */
#include "util/WorldFiles.h"
#include "frame/RasterRegistry.h"
#include "paths/CloudFiles.h"
#include "paths/CloudRecognition.h"
#include "paths/FileAdapter.h"
#include "paths/ScopedDataSources.h"
#include "util/Helpers.h"
#include "util/ReplaceFile.h"

inline namespace tessarin {

namespace {

// The six numbers of the file: the position of the upper left pixel's centre, and one step along columns and rows.
struct WorldNumbers { double xByColumn, yByColumn, xByRow, yByRow, x, y; };

using Corners = WKSPoint[4];  // clockwise from the upper left

// Points are paired by index, so both arrays must list the corners in the same order. Four pairs
// face three unknowns per axis; corners that no affine transform can produce are therefore met
// approximately.
bool fitAffine(const Corners& source, const Corners& target, ComPtr<IPolynomialXform>& xform) {
    const auto from = createObject<IPointCollection>(CLSID_Multipoint), to = createObject<IPointCollection>(CLSID_Multipoint);
    xform = createObject<IPolynomialXform>(CLSID_PolynomialXform);
    return from && to && xform && SUCCEEDED(from->SetPoints(4, source)) && SUCCEEDED(to->SetPoints(4, target))
           && SUCCEEDED(xform->DefineFromControlPoints(from.get(), to.get(), 1));
}

HRESULT numbersOf(IPolynomialXform* affine, WorldNumbers& numbers) {
    Variant coefficients;
    RETURN_IF_FAILED(affine->get_Coefficients(norvTransformForward, &coefficients));
    // Filled with the three terms of x, then the three of y: constant, factor of the image x,
    // factor of the image y.
    double c[6]{};
    for (int32_t axis = 0; axis < 2; ++axis)
        for (int32_t term = 0; term < 3; ++term) {
            const int32_t index[]{term, axis};
            RETURN_IF_FAILED(SafeArrayGetElement(coefficients.Array(), index, &c[3 * axis + term]));
        }
    // Image y grows upwards while rows are counted downwards, so the factors of image y change
    // sign: a c[5] of 10 becomes a row step of -10. The constants are the map position of image
    // point (0, 0), the centre of the upper left pixel.
    numbers = {c[1], c[4], -c[2], -c[5], c[0], c[3]};
    return S_OK;
}

HRESULT saveText(const String& path, const std::string& text) {
    if (path.Left(8) == L"/vsimem/") {
        RasterUtil::FileAdapter file(path);
        // A short write counts as a failure, as does a failed Close.
        return file.Open(0, 0) && file.Write(text.data(), int32_t(text.size())) == int32_t(text.size()) && file.Close() ? S_OK : E_FAIL;
    }
    if (!RasterUtil::IsCloudStorage(path)) return replaceFile(path, text);
    wchar_t folder[1024]{};
    // For cloud storage the file is completed in the user's temporary folder first and then copied
    // to its destination.
    if (!GetUserTempDir(folder, uint32_t(std::size(folder)))) return E_FAIL;
    RasterUtil::ScratchFileHelper local;
    local.path = FileSystemPath(GenerateFileName(folder, L"world", L".tmp"));
    RETURN_IF_FAILED(replaceFile(local.path.Text(), text));
    return RasterUtil::CopyFileHelper(local.path.Text(), path, false) ? S_OK : E_FAIL;
}

}

String CreateWorldFileExtension(const FileSystemPath& raster) {
    const String extension = raster.GetExtension();
    // An existing .jpw file keeps its extension in use. Without one, ".jpg" follows the general
    // rule below and gives ".jgw".
    if (extension.CompareNoCase(L".jpg") == 0) {
        FileSystemPath jpwPath = raster;
        jpwPath.SetExtension(L".jpw");
        if (RasterUtil::FileExistsHelper(jpwPath)) return L".jpw";
    }
    const int32_t length = extension.Length();
    if (length == 0) return L"wld";
    if (length == 1) return L".wld";
    // Lengths include the dot. ".tiff" has five characters and gives ".t" + "f" + "w", while the
    // shorter ".jp" just gets a "w" appended.
    return length < 4 ? extension + L"w" : extension.Left(2) + extension.Right(1) + L"w";
}

bool FavorWorldFile() {
    return RasterRegistry(L"Raster\\Preferences").GetString(L"filepref.favor_world_file", L"").CompareNoCase(L"true") == 0;
}

HRESULT CreateWorldFile(IRasterDataset* dataset, IGeodataXform* xform, bool extended) {
    if (!dataset || !xform) return E_INVALIDARG;
    const auto bands = query<IRasterBandCollection>(dataset);
    const auto source = query<IRasterDatasetImpl>(dataset);
    const auto geoDataset = query<IGeoDataset2>(dataset);
    ComPtr<IRasterBand> band;
    if (!bands || FAILED(bands->Item(0, &band)) || !band || !source || !geoDataset) return E_FAIL;
    int32_t width = 0, height = 0;
    const auto grid = query<IRasterProps>(band);
    // Width and height are divisors below, so an empty raster is refused here.
    if (!grid || FAILED(grid->get_Width(&width)) || FAILED(grid->get_Height(&height)) || width < 1 || height < 1) return E_FAIL;
    ComPtr<IEnvelope> extent;
    WKSEnvelope box;
    if (SUCCEEDED(geoDataset->get_NativeExtent(&extent)) && extent) extent->QueryWKSEnvelope(&box);
    VARIANT_BOOL isIdentity = VARIANT_FALSE, isGeoreferenced = VARIANT_FALSE;
    xform->get_IsIdentity(&isIdentity);
    source->get_IsGeoreferenced(&isGeoreferenced);

    WorldNumbers numbers;
    if (isIdentity) {
        if (!isGeoreferenced) return S_FALSE;
        const double cellWidth = (box.xmax - box.xmin) / width, cellHeight = (box.ymax - box.ymin) / height;
        // With an extent from 0 to 100 and 10 columns, the cell width is 10 and x is 5, the centre
        // of the first pixel. -0.0 is also what numbersOf yields for a zero term.
        numbers = {cellWidth, 0, -0.0, -cellHeight, box.xmin + cellWidth / 2, box.ymax - cellHeight / 2};
    } else {
        // Pixel centres have whole coordinates, so the outer corners lie half a pixel further out.
        // For 4 columns and 3 rows the lower right corner is (3.5, -2.5).
        const Corners image{{-0.5, 0.5}, {width - 0.5, 0.5}, {width - 0.5, 0.5 - height}, {-0.5, 0.5 - height}};
        ComPtr<IGeodataXform> imageToMap = xform;
        if (isGeoreferenced) {  // the caller's transform is applied after the dataset's own georeferencing
            const Corners nativeCorners{{box.xmin, box.ymax}, {box.xmax, box.ymax}, {box.xmax, box.ymin}, {box.xmin, box.ymin}};
            ComPtr<IPolynomialXform> nativeXform;
            const auto chain = createObject<IXformChain>(CLSID_XformChain);
            if (!chain || !fitAffine(image, nativeCorners, nativeXform)) return E_FAIL;
            RETURN_IF_FAILED(chain->Append(nativeXform.get()));
            RETURN_IF_FAILED(chain->Append(xform));
            imageToMap = chain;
        }
        int32_t order = 0;
        ComPtr<IPolynomialXform> affine = query<IPolynomialXform>(imageToMap);
        // A first-order polynomial supplies its coefficients directly. Any other transform is
        // sampled at the corners and replaced by a fit, which is exact if the transform is affine.
        if (!affine || FAILED(affine->get_Order(&order)) || order != 1) {
            Corners mapCorners;
            std::copy(std::begin(image), std::end(image), mapCorners);
            // Corners are transformed in place, hence the copy: the fit below still needs the
            // untouched image corners.
            for (WKSPoint& corner : mapCorners) RETURN_IF_FAILED(imageToMap->Transform(norvTransformForward, 1, &corner));
            if (!fitAffine(image, mapCorners, affine)) return E_FAIL;
            extended = true;
        }
        RETURN_IF_FAILED(numbersOf(affine.get(), numbers));
    }

    BString name;
    RETURN_IF_FAILED(dataset->get_CompleteName(&name));
    FileSystemPath path{static_cast<const wchar_t*>(name)};
    path.SetExtension(CreateWorldFileExtension(path) + (extended && !FavorWorldFile() ? L"x" : L""));
    // A double needs at most 17 significant digits to be read back unchanged. The order of the six
    // lines is fixed by the world file format.
    const String text = String().Format(L"%.18g\r\n%.18g\r\n%.18g\r\n%.18g\r\n%.18g\r\n%.18g\r\n", numbers.xByColumn, numbers.yByColumn,
                                        numbers.xByRow, numbers.yByRow, numbers.x, numbers.y);
    return SUCCEEDED(saveText(path.Text(), text.ToUtf8())) ? S_OK : S_FALSE;
}

}
