#include "photogrammetry/cameras/camera/OrientationFiles.h"
#include <algorithm>
#include <array>
#include <set>
#include "frame/Conversions.h"
#include "frame/ScopedHelpers.h"
#include "photogrammetry/cameras/camera/CameraHelpers.h"

inline namespace tessarin {

namespace {

enum Column { Image, Latitude, Longitude, Altitude, Roll, Pitch, Yaw, Omega, Phi, Kappa, CameraID, ColumnCount };
constexpr const wchar_t* aliases[ColumnCount]{
    L"image,photo,name", L"lat,y", L"lon,x", L"alt,z", L"roll", L"pitch", L"yaw", L"omega", L"phi", L"kappa", L"cameraid"};
constexpr const wchar_t* keys[ColumnCount]{nullptr, L"lat",   L"lon", L"alt",   L"roll",    L"pitch",
                                           L"yaw",  L"omega", L"phi", L"kappa", L"cameraid"};

struct Columns {
    std::array<int32_t, ColumnCount> at;
    int32_t titles = 0;
    wchar_t separator = L'\t';      // of the titles
    int32_t lastTitle = INT32_MAX;  // where it begins, if the titles are aligned with the values

    Columns() { at.fill(-1); }
    explicit Columns(const DelimitedList& header) : titles(header.Count()) {
        for (int column = 0; column < ColumnCount; ++column) at[column] = FindFieldIndex(header, aliases[column]);
    }
    bool areComplete() const { return at[Image] >= 0 && at[Latitude] >= 0 && at[Longitude] >= 0; }
    bool haveAttitude() const { return at[Omega] > 0 || at[Roll] > 0; }
    int32_t last() const { return *std::max_element(at.begin(), at.end()); }
};

// Where the last title begins, if the titles are aligned with the values; otherwise INT32_MAX. Gaps between aligned titles have at least
// three different widths. Others have one, or two with a superfluous space.
int32_t findLastTitle(String titles) {
    const std::wstring text(titles.TrimRight());
    std::set<size_t> gaps;
    for (size_t gap = text.find(L' '), title; gap != text.npos; gap = text.find(L' ', title)) {
        title = text.find_first_not_of(L' ', gap);
        gaps.insert(title - gap);
    }
    return gaps.size() > 2 ? int32_t(text.rfind(L' ')) + 1 : INT32_MAX;
}

Columns findColumns(const String& line) {  // incomplete unless the line holds the titles
    String header(line);
    if (isCommentMark(header)) header.TrimLeft(L"#!/*\t, ");
    for (const String separator : {L"\t", L",", L" ", L"  "}) {
        String headerLines(header);
        headerLines.Replace(separator, L"\n");
        // Columns without a title are ignored, unless the first column has none: the lines below then have a field for each column.
        const DelimitedList titles(headerLines, L"\n", true, separator[0] == L' ' || !header.BeginsWithNoCase(separator));
        Columns columns(titles);
        const int32_t unit = separator == L" " ? FindFieldIndex(titles, L"(,[") : -1;  // single spaces would split "Latitude [deg]"
        if (!columns.areComplete() || (unit >= 0 && unit < columns.last())) continue;
        columns.separator = separator[0];
        columns.lastTitle = findLastTitle(line);
        return columns;
    }
    return {};
}

bool isSkipped(String line) { return line.Trim().IsEmpty() || line.BeginsWithNoCase(L"---"); }

bool isNumber(String field) {  // "520m" is one; a date and the end of "IMG 1.jpg" are not
    double number = 0;
    const wchar_t* unit = nullptr;
    field.Replace(L',', L'.');
    return ParseDouble(field, &number, &unit) && (!*unit || (unit[-1] != L'.' && !std::wcspbrk(unit, L"0123456789")));
}

// Whether the columns from the latitude to the given one contain numbers, where they are not empty.
bool holdNumbers(const DelimitedList& fields, const Columns& columns, Column last) {
    const auto isValid = [&](int32_t at) { return at < 0 || fields.Item(at).IsEmpty() || isNumber(fields.Item(at)); };
    return fields.Count() > columns.last() && !fields.Item(columns.at[Image]).IsEmpty() &&
           std::all_of(&columns.at[Latitude], &columns.at[last] + 1, isValid);
}

// Only the last column may be empty or contain several words. Otherwise a value is missing, it is unknown which one, and those after it
// would be assigned to the wrong columns: the line gives no fields.
DelimitedList splitAtSpaces(String line, const Columns& columns) {
    const DelimitedList values(line, L" ");
    if (values.Count() == columns.titles) return values;
    const bool endsInWords = values.Count() > columns.titles, endsEarly = line.TrimRight().Length() <= columns.lastTitle;
    if ((endsInWords || endsEarly) && holdNumbers(values, columns, Kappa)) return values;
    const DelimitedList fields(line.Trim(), L" ", true, false);  // with single spaces, a missing value leaves an empty field
    return fields.Count() == columns.titles ? fields : DelimitedList(L"", L" ");
}

DelimitedList fieldsOf(const String& line, const Columns& columns) {  // none for a line without a photograph
    for (const wchar_t separator : {columns.separator, L'\t', L',', L' '}) {
        const DelimitedList fields =
            separator == L' ' ? splitAtSpaces(line, columns) : DelimitedList(line, String(&separator, 1), true, false);
        if (holdNumbers(fields, columns, Longitude)) return fields;
    }
    return DelimitedList(L"", L" ");
}

ComPtr<IPropertySet> readOrientation(const Columns& columns, const DelimitedList& fields) {
    ComPtr<IPropertySet> orientation;
    if (const HRESULT result = HxCreateInstance(CLSID_PropertySet, orientation); result < 0) throw ComError(result);
    for (int column = Latitude; column < ColumnCount; ++column) {
        if (columns.at[column] < 0 || (column >= Roll && column <= Kappa && !columns.haveAttitude())) continue;
        const String& field = fields.Item(columns.at[column]);
        if (column <= Altitude && !std::wcspbrk(field, L"0123456789")) continue;  // 0 would be a valid position
        put(orientation.get(), keys[column], column == CameraID ? Variant(field) : Variant(ToDouble(field)));
    }
    return orientation;
}

}

namespace CameraUtil {

HRESULT LoadOrientationInfo(const wchar_t* path, const wchar_t* header, IPropertySet** orientations) {
    if (!orientations) return E_POINTER;
    return guarded([&]() -> HRESULT {
        const LocaleC locale;
        std::istringstream text;
        RETURN_IF_FAILED(openTextFile(path, text));
        Columns columns;
        if (header) {
            columns = Columns(DelimitedList(header, L','));
            columns.at[CameraID] = -1;
        }
        ComPtr<IPropertySet> result;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, result));
        for (std::string bytes; std::getline(text, bytes);) {
            const String line(bytes.c_str());
            if (isSkipped(line)) continue;
            if (!columns.areComplete()) {
                columns = findColumns(line);
                continue;
            }
            const DelimitedList fields = fieldsOf(line, columns);
            if (fields.Count() > 0) put(result.get(), fields.Item(columns.at[Image]), readOrientation(columns, fields));
        }
        return columns.areComplete() ? result.copyTo(orientations) : E_INVALIDARG;
    });
}

HRESULT QueryOrientationFieldIndexes(const wchar_t* path, BaseArray<int32_t>& indexes, String& delimiter) {
    return guarded([&]() -> HRESULT {
        const LocaleC locale;
        std::istringstream text;
        RETURN_IF_FAILED(openTextFile(path, text));
        for (int count = 0; count < 20 && text.good(); ++count) {
            const String line = ReadTrimmedLine(text);
            if (isSkipped(line)) continue;
            const Columns columns = findColumns(line);
            if (!columns.areComplete()) continue;
            delimiter = String(&columns.separator, 1);
            for (const Column column : {Image, Longitude, Latitude, Altitude, Omega, Phi, Kappa, Roll, Pitch, Yaw})
                indexes.Append(columns.at[column]);
            return S_OK;
        }
        return E_FAIL;
    });
}

}

}
