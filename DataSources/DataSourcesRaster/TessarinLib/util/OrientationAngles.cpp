/*
 * Determines the directions of up and north in an image, and the azimuth of the satellite that
 * took it. With a transform, two points on a vertical or northward line in map coordinates are
 * carried into the image, and bearing turns their difference into degrees. For a dataset without
 * such a result, GetTopAngle falls back on the satellite's azimuth, from properties or text files
 * beside the image, and then on a NITF property. An azimuth of 0 also stands for unknown, so
 * GetSatelliteAzimuth goes on searching while it is 0.
 */
#include "util/OrientationAngles.h"
#include <algorithm>
#include <cmath>
#include <numbers>
#include <sstream>
#include "frame/frame.h"
#include "paths/FileAdapter.h"
#include "paths/FileSearch.h"
#include "paths/PathGrammar.h"
#include "util/GeometryTransforms.h"
#include "util/ProjectedTransforms.h"
#include "util/SensorTransforms.h"

inline namespace tessarin {

namespace {

// Lies between -90 and 270 and is not normalised: (0, 1) gives 0, (1, 0) gives 90, (-1, 1) gives
// 90 - 135 = -45 and (-1, -1) gives 90 + 135 = 225.
double bearing(double dx, double dy) { return 90 - std::atan2(dy, dx) * 180 / std::numbers::pi; }

// The number after "=" or ":" in a line, independent of the locale.
double numberAfter(const std::string& line, char separator) {
    const size_t start = line.find(separator);
    double value = 0;
    if (start != line.npos) ParseDouble(String816(line.substr(start + 1, 64)), &value);
    return value;
}

// True means that the file could be read, not that it holds an azimuth: without a matching line
// the azimuth stays as it was, and ReadSatelliteAzimuth still looks no further.
bool azimuthFromImd(const FileSystemPath& file, double& azimuth) {
    std::istringstream text;
    if (!file.IsFile() || FAILED(RasterUtil::GetTextBuffer(file, text))) return false;
    for (std::string line; std::getline(text, line);) {
        // Both spellings are needed because find is case-sensitive: "satAz" does not occur in
        // "meanSatAz".
        if (line.find("satAz") == line.npos && line.find("meanSatAz") == line.npos) continue;
        azimuth = numberAfter(line, '=');
        break;
    }
    return true;
}

// "po_123456_pan_0000000.tif" belongs to "po_123456_metadata.txt", which lists many images by the last part of their names.
void azimuthFromMetadata(const wchar_t* path, double& azimuth) {
    FileSystemPath file(path);
    const String name = file.GetBaseName();
    // In the example the search from index 4 skips the underscore at 2 and finds the one at 9, so
    // the prefix is "po_123456". The last underscore is at 13, and the three characters after it
    // give the image "000".
    const int32_t cut = name.Find(L'_', 4), last = name.ReverseFind(L'_');
    if (cut < 0) return;
    const String image = name.Mid(last + 1, 3);
    file.SetBaseName(name.Left(cut) + L"_metadata");
    file.SetExtension(L"txt");
    std::istringstream text;
    if (const String found = FindFileNoCase(file); found.IsEmpty() || FAILED(RasterUtil::GetTextBuffer(found, text))) return;
    const std::string mark = "Product Image ID: ";
    bool found = false;
    for (std::string line; std::getline(text, line);) {
        // Skips everything up to the identifier of this image, then takes the next azimuth line,
        // so the azimuths of images listed earlier are passed over.
        if (!found) {
            const size_t start = line.find(mark);
            if (start == line.npos) continue;
            String identifier = String816(line.substr(start + mark.size(), 64));
            found = identifier.Trim().CompareNoCase(image) == 0;
        } else if (line.find("Nominal Collection Azimuth:") != line.npos) {
            azimuth = numberAfter(line, ':');
            return;
        }
    }
}

HRESULT nitfAngle(const VARIANT& value, double& angle) {
    Variant text;
    // S_FALSE leaves the angle untouched, so that GetTopAngle can try its next source.
    if (value.vt == VT_EMPTY || FAILED(VariantToText(&text, &value))) return S_FALSE;
    const String digits = text.Text();
    if (digits.IsEmpty()) return S_FALSE;
    angle = ToDouble(digits);
    return S_OK;
}

// North is the direction in the image of a vertical line in map coordinates.
HRESULT northFrom(IImageCoordinateSystem* system, double x, double y0, double y1, double* angle) {
    ComPtr<IGeodataXform> xform;
    system->get_GeodataXform(&xform);
    if (!xform) return E_FAIL;
    // y0 must be the southern end and y1 the northern one; swapped, they would turn the angle by
    // 180 degrees. The reverse transform goes from map to image and overwrites the array.
    WKSPoint ends[]{{x, y0}, {x, y1}};
    RETURN_IF_FAILED(xform->Transform(norvTransformReverse, 2, ends));
    *angle = bearing(ends[1].x - ends[0].x, ends[1].y - ends[0].y);
    return S_OK;
}

// The part of the ground that an extent in image or map coordinates shows; without an extent all of it.
HRESULT groundWithin(IImageCoordinateSystem* system, IEnvelope* extent, ComPtr<IEnvelope>& ground) {
    RETURN_IF_FAILED(system->get_GroundExtent(&ground));
    if (!ground) return E_FAIL;
    ComPtr<IGeometry> geometry;
    // Cloned because Intersect changes the envelope in place; the caller's extent is cloned below
    // for the same reason, as it may be transformed to the map.
    RETURN_IF_FAILED(CloneAs(ground.get(), &geometry));
    ground = query<IEnvelope>(geometry);
    if (!extent) return S_OK;
    RETURN_IF_FAILED(CloneAs(extent, &geometry));
    ComPtr<ISpatialReference> reference;
    extent->get_SpatialReference(&reference);
    if (const auto image = query<IImageCoordinateSystem>(reference)) RETURN_IF_FAILED(image->Transform(1, geometry.get()));
    ComPtr<IEnvelope> box = query<IEnvelope>(geometry);
    if (!box) RETURN_IF_FAILED(geometry->get_Envelope(&box));
    return ground->Intersect(box.get());
}

}

// Looks for the IMD file with the image's own name, then for one without the part between
// underscore and dash, and last for the metadata text file.
HRESULT ReadSatelliteAzimuth(const wchar_t* path, double* azimuth) {
    RETURN_IF_FAILED(answer(0, azimuth));
    if (!path || !*path) return S_OK;
    FileSystemPath file(IsSubDataset(path) ? ExtractFileName(path) : String(path));
    file.SetExtension(L"IMD");
    if (azimuthFromImd(file, *azimuth)) return S_OK;
    const String name = file.GetBaseName();  // "X_P001-TILE" shares the file of "X-TILE"
    if (const int32_t dash = name.ReverseFind(L'-'); dash > 0)
        if (const int32_t underscore = name.Left(dash).ReverseFind(L'_'); underscore >= 0) {
            file.SetBaseName(name.Left(underscore) + name.Mid(dash));
            file.SetExtension(L"IMD");
            if (azimuthFromImd(file, *azimuth)) return S_OK;
        }
    azimuthFromMetadata(path, *azimuth);
    return S_OK;
}

HRESULT GetSatelliteAzimuth(IRasterDataset* dataset, double* azimuth) {
    RETURN_IF_FAILED(answer(0, azimuth));
    if (!dataset) return E_INVALIDARG;
    if (const auto properties = query<IRasterKeyProperties>(dataset)) {
        Variant value;
        if (properties->GetProperty(L"SensorAzimuth"_bstr, &value) == S_OK) *azimuth = ToDouble(value, 0);
        if (*azimuth != 0) return S_OK;
    }
    // A dataset made of others takes the azimuth of its first member that has one; members that
    // cannot be opened are skipped. Its own path is not tried, even if no member has an azimuth.
    if (const auto members = query<IRasterSources>(dataset)) {
        ComPtr<IArray> list;
        members->get_Sources(&list);
        int32_t count = 0;
        if (list) list->get_Count(&count);
        for (int32_t i = 0; i < count && *azimuth == 0; ++i) {
            ComPtr<IUnknown> item, member;
            list->get_Element(i, &item);
            ComPtr<IName> name;
            if (const auto source = query<IRasterSourceItem>(item)) source->get_DatasetName(&name);
            BString path;
            if (name && SUCCEEDED(name->Open(&member)))
                if (const auto memberDataset = query<IRasterDataset>(member)) memberDataset->get_CompleteName(&path);
            if (!path.IsEmpty()) ReadSatelliteAzimuth(path, azimuth);
        }
        return S_OK;
    }
    BString path;
    if (SUCCEEDED(dataset->get_CompleteName(&path))) ReadSatelliteAzimuth(path, azimuth);
    return S_OK;
}

namespace RasterUtil {

HRESULT ComputeTopAngle(IGeodataXform* xform, IPoint* ground, ISpatialReference* reference, double* angle) {
    RETURN_IF_FAILED(answer(0, angle));
    if (!ground) return E_INVALIDARG;
    const auto xform2 = query<IGeodataXform2>(xform);
    ComPtr<IGeodataXform> sensor;
    if (!xform2 || GetSensorXform(xform, &sensor) != S_OK || !sensor) return S_FALSE;

    double x = 0, y = 0, height = 1001;  // the top of a vertical line of a kilometre
    RETURN_IF_FAILED(ground->QueryCoords(&x, &y));
    if (const auto frame = query<IFrameXform>(sensor)) {  // a point above the camera would not be in the image
        ComPtr<IPoint> camera;
        double altitude = NAN;
        if (SUCCEEDED(frame->get_CameraPosition(&camera)) && camera) camera->get_Z(&altitude);
        // Replaces the kilometre whenever the camera's height is known: a camera at 600 gives a
        // line from 1 to 300, where 1001 would lie above it.
        if (std::isfinite(altitude)) height = altitude / 2;
    }
    WKSPointZ line[]{{x, y, 1}, {x, y, height}};
    if (xform2->Transform3D(norvTransformReverse, 2, line) != S_OK) return S_FALSE;
    // The ends are now in image coordinates, where the angle is measured if the reference is null
    // or unknown. Otherwise they go forward to the map and from there, one by one, into the
    // reference.
    if (reference && !query<IUnknownSpatialReference>(reference)) {
        if (xform2->Transform3D(norvTransformForward, 2, line) != S_OK) return S_FALSE;
        ComPtr<ISpatialReference> xformReference;
        RETURN_IF_FAILED(xform->get_SpatialReference(&xformReference));
        for (WKSPointZ& end : line) {
            const auto point = makePoint(end.x, end.y, xformReference.get());
            if (!point) return E_FAIL;
            RETURN_IF_FAILED(Project(reference, point.get()));  // also to image coordinates
            RETURN_IF_FAILED(point->QueryCoords(&end.x, &end.y));
        }
    }
    const double dx = line[1].x - line[0].x, dy = line[1].y - line[0].y;
    // If foot and top coincide there is no direction, but bearing would still return 90, as
    // atan2(0, 0) is 0. A NaN or infinity in either difference makes the sum non-finite, so one
    // test covers both.
    if ((dx == 0 && dy == 0) || !std::isfinite(dx + dy)) return S_FALSE;
    *angle = bearing(dx, dy);
    if (std::abs(*angle) < 1e-06) *angle = 0;
    return S_OK;
}

HRESULT ComputeTopAngle(IGeodataXform* xform, IGeometry* ground, ISpatialReference* reference, double* angle) {
    RETURN_IF_FAILED(answer(0, angle));
    const auto area = query<IArea>(ground);
    ComPtr<IPoint> centre;
    if (!area || FAILED(area->get_Centroid(&centre)) || !centre) return S_FALSE;
    return ComputeTopAngle(xform, centre.get(), reference, angle);
}

HRESULT GetTopAngle(ISpatialReference* imageSystem, IEnvelope* extent, double* angle) {
    RETURN_IF_FAILED(answer(0, angle));
    const auto system = query<IImageCoordinateSystem>(imageSystem);
    if (!system) return S_FALSE;
    ComPtr<IGeodataXform> xform;
    RETURN_IF_FAILED(system->get_GeodataXform(&xform));
    if (!extent) {
        ComPtr<IEnvelope> ground;
        RETURN_IF_FAILED(system->get_GroundExtent(&ground));
        // The cast selects the overload that takes the centroid. With a null reference the angle
        // is measured in the image.
        return ComputeTopAngle(xform.get(), static_cast<IGeometry*>(ground.get()), nullptr, angle);
    }
    ComPtr<IGeometry> mapArea;
    RETURN_IF_FAILED(ImageCoordinateSystemToMap(extent, &mapArea));
    if (!mapArea) return S_FALSE;
    ComPtr<ISpatialReference> mapReference, extentReference;
    system->get_MapSpatialReference(&mapReference);
    // ComputeTopAngle needs its ground point in map coordinates, so the area is projected first;
    // the angle is still measured in the reference of the caller's extent.
    RETURN_IF_FAILED(mapArea->Project(mapReference.get()));
    extent->get_SpatialReference(&extentReference);
    return ComputeTopAngle(xform.get(), mapArea.get(), extentReference.get(), angle);
}

HRESULT GetTopAngle(IRasterDataset* dataset, IEnvelope* extent, double* angle) {
    RETURN_IF_FAILED(answer(0, angle));
    if (!dataset) return S_FALSE;
    if (const auto helper = createObject<IImageCoordinateSystemHelper>(CLSID_ImageCoordinateSystemHelper)) {
        helper->putref_RasterDataset(dataset);
        // Anything but S_OK moves on to the next source, so a value that the helper may have left
        // is cleared.
        if (helper->GetTopAngle(extent, angle) == S_OK) return S_OK;
        *angle = 0;
    }
    double azimuth = 0;
    // Tops lean away from the satellite, so up is the opposite direction: 90 gives 270, 200 gives
    // 20, and 180 gives 360 rather than 0.
    if (GetSatelliteAzimuth(dataset, &azimuth) == S_OK && azimuth != 0) {
        *angle = azimuth <= 180 ? azimuth + 180 : azimuth - 180;
        return S_OK;
    }
    const BSTR field = L"NITF_USE00A_ANGLE_TO_NORTH"_bstr;
    if (const auto properties = query<IRasterKeyProperties>(dataset)) {
        Variant value;
        if (properties->GetProperty(field, &value) == S_OK && nitfAngle(value, *angle) == S_OK) return S_OK;
    }
    if (const auto dataset2 = query<IDataset>(dataset)) {
        ComPtr<IPropertySet> properties;
        Variant value;
        if (SUCCEEDED(dataset2->get_PropertySet(&properties)) && properties && properties->GetProperty(field, &value) == S_OK
            && nitfAngle(value, *angle) == S_OK)
            return S_OK;
    }
    return S_FALSE;
}

HRESULT GetNorthAngle(ISpatialReference* imageSystem, IEnvelope* extent, double* angle) {
    RETURN_IF_FAILED(answer(0, angle));
    const auto system = query<IImageCoordinateSystem>(imageSystem);
    if (!system) return S_FALSE;
    ComPtr<IEnvelope> ground;
    RETURN_IF_FAILED(groundWithin(system.get(), extent, ground));
    WKSEnvelope box;
    RETURN_IF_FAILED(ground->QueryWKSEnvelope(&box));
    // The line runs up the middle of the box: with x from 10 to 30 it lies at 20.
    return northFrom(system.get(), (box.xmax - box.xmin) * 0.5 + box.xmin, box.ymin, box.ymax, angle);
}

HRESULT GetNorthAngle(IRasterProps* properties, ISpatialReference* imageSystem, IPoint* point, double* angle) {
    if (!properties || !imageSystem || !point || !angle) return E_POINTER;
    *angle = 0;
    const auto system = query<IImageCoordinateSystem>(imageSystem);
    if (!system) return S_FALSE;
    ComPtr<IEnvelope> ground;
    RETURN_IF_FAILED(groundWithin(system.get(), nullptr, ground));
    WKSEnvelope box;
    RETURN_IF_FAILED(ground->QueryWKSEnvelope(&box));
    ComPtr<IPnt> cell;
    RETURN_IF_FAILED(properties->MeanCellSize(&cell));
    double width = 0, height = 0, x = 0, y = 0;
    RETURN_IF_FAILED(cell->QueryCoords(&width, &height));
    RETURN_IF_FAILED(point->QueryCoords(&x, &y));
    // A line one cell high gives the direction at the point itself. It goes down unless that
    // leaves the ground extent: with y = 100, height = 10 and ymin = 95, 90 is outside, so 110 is
    // used.
    double neighbour = y - height;
    if (neighbour < box.ymin || neighbour > box.ymax) neighbour = y + height;
    // Sorted because northFrom needs the southern end first, whichever neighbour was chosen.
    return northFrom(system.get(), x, std::min(y, neighbour), std::max(y, neighbour), angle);
}

}

}
