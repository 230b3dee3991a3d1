/*
 * Compares spatial references with different strictness, fits their longitudes to a grid and
 * stores them in datasets and projection files. IsSameSpatialReference, HasSameCoordinates and
 * ValidateSpatialReference build on IsEqualLeftLongitudeNoNames and add their own tests of heights
 * or of the first longitude. CompareSpatialReference compares exported text instead, and
 * NeedReproject leaves the comparison to the objects themselves. Changes are made only after a
 * comparison has found a difference.
 */
#include "util/SpatialReferences.h"
#include <cmath>
#include "paths/PathStrings.h"
#include "util/ReplaceFile.h"
#include "util/VerticalSystems.h"

inline namespace tessarin {

bool IsValidSpatialReference(ISpatialReference* reference) { return reference && !query<IUnknownSpatialReference>(reference); }

bool IsSameSpatialReference(ISpatialReference* first, ISpatialReference* second) { return IsEqualLeftLongitudeNoNames(first, second); }

bool IsSameSpatialReference(ISpatialReference* first, ISpatialReference* second, int16_t checkVertical) {
    return IsEqualLeftLongitudeNoNames(first, second) && (!checkVertical || RasterUtil::IsVCSSame(first, second));
}

bool IsEqualLeftLongitudeNoNames(ISpatialReference* first, ISpatialReference* second) {
    // Comes before the test for null, so that two nulls are equal.
    if (first == second) return true;
    if (!first || !second) return false;
    // Stays false if the first reference has no interface for the comparison.
    VARIANT_BOOL equal = VARIANT_FALSE;
    const auto projected = query<IProjectedCoordinateSystem2>(first);
    // A projected system cannot equal one that is not. From here on, the kind of the first
    // reference is also that of the second.
    if (bool(projected) != bool(query<IProjectedCoordinateSystem>(second))) return false;
    if (projected) projected->IsEqualLeftLongitudeNoNames(second, &equal);
    else if (const auto comparison = query<ISpatialReferenceComparison>(first)) comparison->IsEqualNoNames(second, 0, &equal);
    return equal == VARIANT_TRUE;
}

bool HasSameCoordinates(ISpatialReference* first, ISpatialReference* second) {
    // Without longitudes the start is 0, so two projected systems do not differ in it.
    const auto leftOf = [](ISpatialReference* reference) {
        double left = 0;
        if (const auto longitudes = query<IGeographicHorizon>(reference)) longitudes->get_LeftLongitude(VARIANT_TRUE, &left);
        return left;
    };
    constexpr double rounding = 1e-6;  // grids round the world begin a little west of 180 degrees
    // Starts of -180 and 0 differ by 180 and give false; -180.0000001 and -180 differ by 1e-7 and
    // count as the same.
    return IsEqualLeftLongitudeNoNames(first, second) && (first == second || std::fabs(leftOf(first) - leftOf(second)) < rounding);
}

double GetFullTurn(ISpatialReference* reference) {
    WKSEnvelope world;
    const auto longitudes = query<IGeographicHorizon>(reference);
    // Latitudes from -90 to 90 give 2 * 180 = 360; in gradians, -100 to 100 give 400.
    return longitudes && SUCCEEDED(longitudes->QueryHorizon(&world)) ? 2 * (world.ymax - world.ymin) : 0;  // latitudes span half a turn
}

HRESULT FitLongitudes(const WKSEnvelope& grid, double cellWidth, ComPtr<ISpatialReference>& reference) {
    // With a full turn of 360 and cells of 1 degree, a grid from 0 to 361 is accepted. An image
    // with columns up to 5000 is not: it is wider than 361 and ends beyond 720.
    const double fullTurn = GetFullTurn(reference.get());
    // The last column may repeat the first one.
    const bool holdsLongitudes = grid.xmax - grid.xmin <= fullTurn + cellWidth && grid.xmin >= -2 * fullTurn && grid.xmax <= 2 * fullTurn;
    if (!(fullTurn > 0) || grid.IsEmpty() || !holdsLongitudes) return S_FALSE;
    ComPtr<ISpatialReference> newReference;
    // Changes a copy, as others may hold the same object. The caller's pointer is replaced only at
    // the end and stays as it was after a failure.
    RETURN_IF_FAILED(CloneAs(reference.get(), &newReference));
    // The interface is not tested again: a full turn above 0 shows that the original has it.
    RETURN_IF_FAILED(query<IGeographicHorizon>(newReference)->FitLongitudeRange(grid.xmin, grid.ymin, grid.xmax, grid.ymax));
    if (HasSameCoordinates(newReference.get(), reference.get())) return S_FALSE;
    reference = newReference;
    return S_OK;
}

HRESULT CompareSpatialReference(ISpatialReference* first, ISpatialReference* second) {
    BString a, b;
    // Null and unknown references have no text. Two nulls therefore give S_FALSE here, although
    // IsSameSpatialReference calls them the same.
    if (FAILED(GetPrjString(first, &a)) || FAILED(GetPrjString(second, &b)) || a.IsNull() || b.IsNull()) return S_FALSE;
    return String(a).CompareNoCase(b) == 0 ? S_OK : S_FALSE;
}

HRESULT GetPrjString(ISpatialReference* reference, BSTR* text) {
    if (!text) return E_POINTER;
    *text = nullptr;
    const auto file = query<IProjectionFileText>(reference);
    return file ? file->ExportPrj(text) : E_FAIL;
}

HRESULT RewritePrjFile(const wchar_t* gridFolder, ISpatialReference* reference) {
    const String path = AppendFile(gridFolder, L"prj.ywk");
    const auto file = query<IProjectionFileText>(reference);
    // Without a text to write, the goal is that no file remains: a missing one is a success, and
    // only a failed deletion is an error.
    if (!file) return !FileExists(path) || DeleteFileW(path) ? S_OK : E_FAIL;
    BString text;
    // Exported before the file is touched, so that a failure here leaves the old file in place.
    RETURN_IF_FAILED(file->ExportGridPrj(&text));
    return replaceFile(path, String(text).ToUtf8());
}

namespace {

// Two references without heights agree; one with and one without do not.
bool hasSameHeights(ISpatialReference* first, ISpatialReference* second) {
    const bool hasFirst = RasterUtil::HasVCS(first), hasSecond = RasterUtil::HasVCS(second);
    return hasFirst == hasSecond && (!hasFirst || RasterUtil::IsVCSSame(first, second));
}

}

HRESULT ValidateSpatialReference(IRasterDataset* dataset, ISpatialReference* reference) {
    ComPtr<ISpatialReference> current;
    if (const auto geo = query<IGeoDataset>(dataset)) geo->get_SpatialReference(&current);
    // Equal pointers include two nulls. Other names or another first longitude alone do not lead
    // to a change of the dataset.
    if (current.get() == reference
        || (current && reference && hasSameHeights(current.get(), reference) && IsEqualLeftLongitudeNoNames(current.get(), reference)))
        return S_OK;
    BString format, name;
    if (dataset) {
        dataset->get_Format(&format);
        dataset->get_CompleteName(&name);
    }
    if (format == L"GRID") RewritePrjFile(name, reference);  // for programs that look for it there
    if (const auto edit = query<IGeoDatasetSchemaEdit2>(dataset))
        if (const auto identity = createObject<IGeodataXform>(CLSID_IdentityXform)) {
            // The identity leaves coordinates as they are; it only carries the reference into the
            // dataset.
            identity->putref_SpatialReference(reference);
            edit->AlterGeodataXform(identity.get());
        }
    return S_OK;
}

HRESULT GetGeographicCoordinateSystem(ISpatialReference* reference, IGeographicCoordinateSystem** geographic) {
    ComPtr<IGeographicCoordinateSystem> system = query<IGeographicCoordinateSystem>(reference);
    if (!system)
        if (const auto projected = query<IProjectedCoordinateSystem>(reference)) projected->get_GeographicCoordinateSystem(&system);
    return system.copyTo(geographic);
}

bool CompareDatums(IGeographicCoordinateSystem* first, IGeographicCoordinateSystem* second) {
    // Two nulls are not equal here, unlike in the comparisons of references: without a datum there
    // is nothing to agree on.
    if (first == second) return first != nullptr;
    if (!first || !second) return false;
    ComPtr<IDatum> a, b;
    first->get_Datum(&a);
    second->get_Datum(&b);
    VARIANT_BOOL equal = VARIANT_FALSE;
    const auto clone = query<IClone>(a);
    return clone && SUCCEEDED(clone->IsEqual(query<IClone>(b).get(), &equal)) && equal;
}

bool NeedReproject(ISpatialReference* target, IRaster* raster) {
    ComPtr<ISpatialReference> rasterReference;
    if (const auto properties = query<IRasterProps>(raster)) properties->get_SpatialReference(&rasterReference);
    if (!IsValidSpatialReference(target) || !IsValidSpatialReference(rasterReference.get())) return false;
    VARIANT_BOOL equal = VARIANT_FALSE;
    const auto clone = query<IClone>(rasterReference);
    // If the comparison is impossible or fails, the references count as different, and the answer
    // is to reproject.
    return !clone || FAILED(clone->IsEqual(query<IClone>(target).get(), &equal)) || !equal;
}

}
