/*
 * Reads camera parameters from a text file into property sets. The first line decides between two
 * formats: a calibration file with keyed lines, which describes one camera, or a comma-separated
 * table with a camera in each row. Both readers store under the same key names, and the table's
 * micrometres are divided by 1000 on the way. A single camera is returned directly, several as an
 * array under the key "cameras", so callers must be ready for either form.
 */
#include "photogrammetry/cameras/camera/CameraFiles.h"
#include <vector>
#include "frame/Conversions.h"
#include "frame/ScopedHelpers.h"
#include "photogrammetry/cameras/camera/CameraHelpers.h"

inline namespace tessarin {

namespace {

// The lines of a calibration file. Keys are in a fixed order, with other lines between them; those after a missing key are still found.
class CalibrationLines {
public:
    // Reads everything at once. The list does not change afterwards, so the pointers that find
    // returns stay valid as long as this object.
    explicit CalibrationLines(std::istream& text) {
        while (text.good()) lines.emplace_back(ReadTrimmedLine(text), L" ");
    }
    // The key need only be the beginning of the first field. Lines with too few fields are passed
    // over, and the position moves on only after a match, so keys must be asked for in the order
    // of the file.
    const DelimitedList* find(const wchar_t* key, int32_t fields) {
        for (size_t line = next; line < lines.size(); ++line)
            if (lines[line].Count() >= fields && lines[line].Item(0).Find(key) == 0) {
                next = line + 1;
                return &lines[line];
            }
        return nullptr;
    }
private:
    std::vector<DelimitedList> lines;
    size_t next = 0;
};

// Takes consecutive fields, beginning at index `first`. Callers check beforehand that there are
// enough of them.
void putNumbers(IPropertySet* camera, std::initializer_list<const wchar_t*> names, const DelimitedList& fields, int32_t first) {
    for (const wchar_t* name : names) put(camera, name, ToDouble(fields.Item(first++)));
}

HRESULT ReadCalibrationFile(std::istream& text, IPropertySet** result) {
    ComPtr<IPropertySet> camera;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, camera));
    CalibrationLines lines(text);
    const DelimitedList* const focalPlane = lines.find(L"#Focal", 1);
    const DelimitedList* const image = focalPlane ? lines.find(L"#Image", 3) : nullptr;
    if (!image) return E_INVALIDARG;
    // The sizes are written as width x height, in the last field of one line and the third of the
    // other.
    const DelimitedList millimetres(focalPlane->Item(focalPlane->Count() - 1), L"x"), pixels(image->Item(2), L"x");
    if (millimetres.Count() != 2 || pixels.Count() != 2) return E_INVALIDARG;
    const int32_t columns = pixels.Item(0).AsLong(), rows = pixels.Item(1).AsLong();
    put(camera.get(), L"columns", columns);
    put(camera.get(), L"rows", rows);
    // The mean of the pixel's width and height: 36x24 on 7200x4800 gives (0.005 + 0.005) / 2 =
    // 0.005. Without a positive image size there is no pixel size at all.
    if (columns > 0 && rows > 0)
        put(camera.get(), L"pixelsize", (ToDouble(millimetres.Item(0)) / columns + ToDouble(millimetres.Item(1)) / rows) / 2);

    constexpr const wchar_t* lengths[][2]{{L"FOCAL", L"focallength"}, {L"XPOFF", L"x0"}, {L"YPOFF", L"y0"}};
    for (const auto& [key, name] : lengths)
        if (const auto* fields = lines.find(key, 2)) putNumbers(camera.get(), {name}, *fields, 1);
    // Field 0 is the key, so four coefficients need five fields. With fewer, none of them is
    // stored rather than a part.
    if (const auto* fields = lines.find(L"SYM_DIST", 1); fields && fields->Count() >= 5)
        putNumbers(camera.get(), {L"k0", L"k1", L"k2", L"k3"}, *fields, 1);
    if (const auto* fields = lines.find(L"DEC_DIST", 1); fields && fields->Count() >= 4)
        putNumbers(camera.get(), {L"p1", L"p2", L"p3"}, *fields, 1);
    return camera.copyTo(result);
}

enum Conversion { Text, Integer, Micrometres, Radial, Tangential };
struct TableColumn { const wchar_t *header, *key; Conversion conversion; };
// Several headers can lead to the same key. Radial and Tangential have no key because one field
// holds several numbers, which putField stores under names of its own.
constexpr TableColumn tableColumns[]{{L"CameraID", L"cameraid", Text},
                                     {L"CameraMake", L"make", Text},
                                     {L"CameraMaker", L"make", Text},
                                     {L"Maker", L"make", Text},
                                     {L"CameraModel", L"model", Text},
                                     {L"PixelSize", L"pixelsize", Micrometres},
                                     {L"FocalLength", L"focallength", Micrometres},
                                     {L"PrincipalX", L"x0", Micrometres},
                                     {L"PrincipalY", L"y0", Micrometres},
                                     {L"NCols", L"columns", Integer},
                                     {L"NRows", L"rows", Integer},
                                     {L"Konrady", nullptr, Radial},
                                     {L"Radial", nullptr, Radial},
                                     {L"Decentering", nullptr, Tangential},
                                     {L"Tangential", nullptr, Tangential}};

void putField(IPropertySet* camera, const String& header, const String& field) {
    const auto* column = std::find_if(std::begin(tableColumns), std::end(tableColumns),
                                      [&](const TableColumn& candidate) { return header.CompareNoCase(candidate.header) == 0; });
    // Columns that the table does not know are kept as text under their own header.
    if (column == std::end(tableColumns)) return put(camera, header, Variant(field));
    const DelimitedList parts(field, L";");
    switch (column->conversion) {
        // Empty text is left out, so an empty Maker column does not replace a make taken from
        // CameraMake.
        case Text: if (!field.IsEmpty()) put(camera, column->key, Variant(field)); break;
        case Integer: put(camera, column->key, field.AsLong()); break;
        // A pixel size of 3.9 becomes 0.0039, and a focal length of 50000 becomes 50.
        case Micrometres: put(camera, column->key, ToDouble(field) / 1000); break;
        case Radial: if (parts.Count() >= 4) putNumbers(camera, {L"k0", L"k1", L"k2", L"k3"}, parts, 0); break;
        case Tangential:
            if (parts.Count() < 2) break;
            putNumbers(camera, {L"p1", L"p2"}, parts, 0);
            // Set so that p3 exists beside p1 and p2, as it does after a DEC_DIST line.
            put(camera, L"p3", 0.0);
    }
}

HRESULT ReadCameraTable(const String& firstLine, std::istream& text, IPropertySet** result) {
    // Nothing follows the first line, so there can be no camera.
    if (!text.good()) return E_INVALIDARG;
    const DelimitedList header(firstLine, L",", true, false);
    if (header.Count() == 0) return E_FAIL;
    StringArray names(header.begin(), header.end());
    int32_t unnamed = 0;
    for (String& name : names)
        if (name.IsEmpty()) name = FormatString(L"NoNameField%d", ++unnamed);

    ComPtr<IVariantArray> cameras;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_VariantArray, cameras));
    ComPtr<IPropertySet> camera;
    int32_t count = 0;
    while (text.good()) {
        const DelimitedList fields(ReadTrimmedLine(text), L",", true, false);
        if (fields.Count() == 0) continue;
        // Each row needs a property set of its own, as the array goes on holding the earlier ones.
        // After the loop, this variable still has the last row's camera, which is the result if
        // there was just one.
        camera = nullptr;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, camera));
        // The header determines the number of columns: missing fields at the end of a row count as
        // empty, and surplus ones are dropped.
        for (int32_t i = 0; i < int32_t(names.size()); ++i)
            putField(camera.get(), names[i], i < fields.Count() ? fields.Item(i) : String(L""));
        RETURN_IF_FAILED(cameras->Add(Variant(camera)));
        ++count;
    }
    if (count == 0) return E_FAIL;
    if (count == 1) return camera.copyTo(result);
    ComPtr<IPropertySet> cameraSet;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, cameraSet));
    put(cameraSet.get(), L"cameras", cameras);
    return cameraSet.copyTo(result);
}

}

HRESULT CameraUtil::LoadCameraInfo(const wchar_t* path, IPropertySet** cameras) {
    RETURN_IF_FAILED(answer(nullptr, cameras));
    return guarded([&]() -> HRESULT {
        const LocaleC locale;
        std::istringstream text;
        RETURN_IF_FAILED(openTextFile(path, text));
        // This line is consumed here, so the table reader gets it as an argument for its header,
        // while the calibration reader does not need it.
        const String firstLine = ReadTrimmedLine(text);
        const DelimitedList words(firstLine, L" ");
        // The count is checked first because an empty first line has no item 0; such a file goes
        // to the table reader, which refuses it.
        return words.Count() > 0 && words.Item(0) == L"camera_calibration_file" ? ReadCalibrationFile(text, cameras)
                                                                                : ReadCameraTable(firstLine, text, cameras);
    });
}

}
