/*
 * Turns table rows into fiducial templates and picks templates by frame position and camera. Read
 * looks up the columns and the folder of photographs once, then builds a template from each usable
 * row; the photograph is opened here, but its pixels are read later by TemplatePreparation. The
 * selections for corners and sides differ only in the bit mask they pass to findTemplates, which
 * appends copies to the caller's collection.
 */
#include <algorithm>
#include <array>
#include "paths/Opening.h"
#include "paths/PathStrings.h"
#include "photogrammetry/cameras/camera/CameraHelpers.h"
#include "photogrammetry/cameras/fiducial/FiducialTypes.h"

inline namespace tessarin {

namespace FiducialUtil {

namespace {

constexpr int32_t largestTemplate = 1024;  // pixels on a side

// The folder of photographs with relative paths: that of the table, or of its database. Empty if it is not on a disk.
String folderOf(ITable* table) {
    ComPtr<IWorkspace> workspace;
    norvWorkspaceType type{};
    BString path;
    if (const auto dataset = query<IDataset>(table)) dataset->get_Workspace(&workspace);
    if (!workspace || workspace->get_Type(&type) < 0 || workspace->get_PathName(&path) < 0) return String(L"");
    if (type == norvWorkspaceFolder) return String(path);
    return type == norvWorkspaceLocalDatabase ? FileSystemPath(path).GetPath(false) : String(L"");
}

// Tries the path as it stands, then the whole path below the folder, then the bare file name in
// the folder. For \elsewhere\ring.tif the last two are folder\elsewhere\ring.tif and
// folder\ring.tif. Null if none opens.
ComPtr<IRasterDataset> openPhoto(const String& path, const String& folder) {
    ComPtr<IRasterDataset> dataset;
    if (RasterUtil::OpenRasterDataset(path, &dataset) >= 0 && dataset) return dataset;
    if (folder.IsEmpty()) return nullptr;
    const wchar_t* relative = path;
    while (*relative == L'\\' || *relative == L'/') ++relative;
    for (const String& candidate : {String(relative), ParseFile(path)}) {
        FileSystemPath fullPath(AppendFile(folder, candidate));
        fullPath.Normalize();
        if (RasterUtil::OpenRasterDataset(fullPath, &dataset) >= 0 && dataset) return dataset;
    }
    return nullptr;
}

// The fields of a template table, looked up once.
class TemplateRows {
public:
    // The order matters: it indexes both names and indexes, and isComplete takes the entries
    // before CenterRow as the required ones. A new optional field belongs after Photo to
    // PixelSize.
    enum Field { Photo, Camera, Position, PixelSize, CenterRow, CenterColumn, Width, Height };

    explicit TemplateRows(ITable* table) : folder(folderOf(table)) {
        constexpr const wchar_t* names[]{c_Field_FiducialPhoto, c_Field_CameraID, c_Field_FiducialPosition, c_Field_PixelSize,
                                         c_Field_CenterRow, c_Field_CenterColumn, c_Field_Width, c_Field_Height};
        // A result other than S_OK counts as a missing field. The index is then set to -1
        // explicitly, because has and isComplete test the sign.
        for (size_t i = 0; i < indexes.size(); ++i)
            if (table->FindField(BString(names[i]), &indexes[i]) != S_OK) indexes[i] = -1;
    }
    bool isComplete() const { return std::all_of(indexes.begin(), indexes.begin() + CenterRow, [](int32_t index) { return index >= 0; }); }

    // Null for an unusable row.
    std::unique_ptr<FiducialTemplate> read(IRow* row) const {
        Variant photo, camera, position, pixelSize, centreRow, centreColumn, width, height;
        const auto hasText = [&](Field field, Variant& value) { return has(row, field, VT_BSTR, value) && !value.Text().IsEmpty(); };
        if (!hasText(Photo, photo) || !hasText(Camera, camera) || !hasText(Position, position) || !has(row, PixelSize, VT_R8, pixelSize))
            return nullptr;
        const auto dataset = openPhoto(photo.Text(), folder);
        int32_t columns = 0, rows = 0;
        queryImageSize(dataset.get(), columns, rows);
        if (!dataset || columns < 1 || rows < 1) return nullptr;
        // Whole numbers are pixel centres, so the middle of 121 columns is 60 and that of 100 rows
        // is 49.5. The fields replace it only if row and column are both present.
        WKSPoint centre{columns * 0.5 - 0.5, rows * 0.5 - 0.5};
        if (has(row, CenterRow, VT_R8, centreRow) && has(row, CenterColumn, VT_R8, centreColumn))
            centre = {centreColumn.dblVal, centreRow.dblVal};
        // Width and height also count only as a pair; otherwise the template covers the whole
        // photograph.
        if (has(row, Width, VT_I4, width) && has(row, Height, VT_I4, height)) {
            columns = width.lVal;
            rows = height.lVal;
        }
        ComPtr<IRaster> raster;
        // The limit applies to the template, not to the photograph: one of 1100 x 10 pixels is
        // refused without a size in the row, but can serve a template of 41 x 31.
        if (columns > largestTemplate || rows > largestTemplate || dataset->CreateDefaultRaster(&raster) < 0 || !raster) return nullptr;
        return std::make_unique<FiducialTemplate>(raster.get(), centre, columns, rows, camera.Text(), position.Text(), pixelSize.dblVal,
                                                  FCS_NoChange, true);
    }

private:
    // Converts the value in place, so that the caller can read the union member of the requested
    // type, such as dblVal after VT_R8, even if the column holds integers. False for a missing
    // field, a null or a failed conversion.
    bool has(IRow* row, Field field, VARTYPE type, Variant& value) const {
        return indexes[field] >= 0 && row->get_Value(indexes[field], value.Out()) >= 0 && !value.IsEmpty() && value.vt != VT_NULL &&
               VariantChangeTypeEx(&value, &value, 0, 0, type) >= 0;
    }

    String folder;
    std::array<int32_t, 8> indexes{};
};

}

HRESULT FiducialTemplateCollection::Read(ITable* table, IQueryFilter* filter) {
    // Cleared before the arguments are checked, so a refused table leaves an empty collection, not
    // the previous templates.
    templates.clear();
    if (!table) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        const TemplateRows rows(table);
        if (!rows.isComplete()) return E_INVALIDARG;
        ComPtr<ICursor> cursor;
        if (table->Search(filter, VARIANT_TRUE, &cursor) < 0 || !cursor) return E_FAIL;
        // The end of the rows is a null row with a success code, so the error test comes first. If
        // the cursor fails midway, the templates read before it stay in the collection.
        for (;;) {
            ComPtr<IRow> row;
            const HRESULT result = cursor->NextRow(&row);
            if (result < 0) return result;
            if (!row) return S_OK;
            if (auto newTemplate = rows.read(row.get())) templates.push_back(std::move(*newTemplate));
        }
    });
}

HRESULT FiducialTemplateCollection::AddTemplate(FiducialTemplate* newTemplate) {
    if (!newTemplate) return E_INVALIDARG;
    // Copying clones the raster reference, so the stored template does not share the caller's
    // raster object.
    return guarded([&] { templates.push_back(*newTemplate); });
}
HRESULT FiducialTemplateCollection::GetTemplate(int32_t index, FiducialTemplate* copy) const {
    if (index < 0 || index >= Count()) return E_INVALIDARG;
    if (!copy) return E_POINTER;
    return guarded([&] { *copy = templates[index]; });
}
HRESULT FiducialTemplateCollection::GetCornerTemplates(const wchar_t* cameraID, FiducialTemplateCollection* found) const {
    return findTemplates(*this, cornerPositions, cameraID, found);
}
HRESULT FiducialTemplateCollection::GetMiddleTemplates(const wchar_t* cameraID, FiducialTemplateCollection* found) const {
    return findTemplates(*this, sidePositions, cameraID, found);
}

HRESULT findTemplates(const FiducialTemplateCollection& from, int32_t positions, const wchar_t* cameraID,
                      FiducialTemplateCollection* found) {
    if (!found) return E_INVALIDARG;
    return guarded([&]() -> HRESULT {
        std::vector<FiducialTemplate> matches;  // the target may be the collection itself
        for (const FiducialTemplate& candidate : from.templates) {
            BString position, camera;
            RETURN_IF_FAILED(candidate.GetFiducialPosition(&position));
            RETURN_IF_FAILED(candidate.GetCameraID(&camera));
            // UL is location 3 with bit 2, which is in the corner mask 0x0F; RM is location 0 with
            // bit 64, which is in the side mask 0xF0. Unknown codes give -1 and must be skipped
            // before the array is indexed.
            const int32_t location = locationOf(position);
            if (location < 0 || !(framePositions[location].bit & positions)) continue;
            if (!cameraID || !*cameraID || CompareNoCase(cameraID, camera) == 0) matches.push_back(candidate);
        }
        // Appending after the loop also means that an early return on an error leaves the target
        // unchanged.
        std::move(matches.begin(), matches.end(), std::back_inserter(found->templates));
        // The result describes the whole target: if it already held templates, S_OK does not prove
        // that this call found a match.
        return found->templates.empty() ? S_FALSE : S_OK;
    });
}
}

}
