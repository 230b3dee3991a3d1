#include "photogrammetry/cameras/camera/OrientationFiles.h"
#include <algorithm>
#include <array>
#include <functional>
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

    Columns() { at.fill(-1); }
    explicit Columns(const DelimitedList& header) {
        for (int column = 0; column < ColumnCount; ++column) at[column] = FindFieldIndex(header, aliases[column]);
        titles = int32_t(std::count_if(header.begin(), header.end(), std::not_fn(isCommentMark)));
    }
    bool areComplete() const { return at[Image] >= 0 && at[Latitude] >= 0 && at[Longitude] >= 0; }
    bool haveAttitude() const { return at[Omega] > 0 || at[Roll] > 0; }
    int32_t last() const { return *std::max_element(at.begin(), at.end()); }
};

const wchar_t* separatorOf(const String& header) {
    if (DelimitedList(header, L"\t").Count() >= 3) return L"\t";
    const bool hasBlanksBehindCommas = header.Find(L", ") >= 0 && Columns(DelimitedList(header, L",")).areComplete();
    return DelimitedList(header, L" ").Count() >= 3 && !hasBlanksBehindCommas ? L" " : L",";
}

// Columns without a title are left out, but for those in front of the first: the lines below have a place for them.
DelimitedList titlesOf(const String& header, const wchar_t* separator) {
    return DelimitedList(header, separator, true, *separator == L' ' || !header.BeginsWithNoCase(separator));
}

bool isSkipped(String line) { return line.Trim().IsEmpty() || line.BeginsWithNoCase(L"---"); }

bool hasPlace(const String& line) { return DelimitedList(line, L" ").Count() >= 3; }  // else these are words below the table

// The places that any line fills, where these are a table's columns: each has one value a line, and all of them begin or end below each
// other. Else none: the lines are not aligned.
std::vector<bool> findColumns(StringArray lines, int32_t count) {
    std::vector<bool> filled;
    std::erase_if(lines, std::not_fn(hasPlace));
    for (const String& line : lines) {
        filled.resize(std::max(filled.size(), size_t(line.Length())));
        for (int32_t at = 0; at < line.Length(); ++at)
            if (line[at] > L' ') filled[size_t(at)] = true;
    }
    for (auto begin = filled.begin(), end = begin; count > 0; --count) {
        begin = std::find(end, filled.end(), true);
        end = std::find(begin, filled.end(), false);
        bool beginTogether = begin != end, endTogether = beginTogether;
        for (const String& line : lines) {
            const String place = line.Mid(int32_t(begin - filled.begin()), int32_t(end - begin)), value = String(place).Trim();
            if (value.Find(L' ') >= 0) return {};
            beginTogether &= value.IsEmpty() || place[0] > L' ';
            endTogether &= value.IsEmpty() || (place.Length() == end - begin && place[place.Length() - 1] > L' ');
        }
        if (!beginTogether && !endTogether) return {};
    }
    return filled;
}

DelimitedList cutAtColumns(String line, const std::vector<bool>& filled) {  // a missing value leaves an empty field
    std::wstring parted(line.TrimRight());
    for (size_t at = 1; at < parted.size(); ++at)
        if (filled[at - 1] && !filled[at]) parted[at] = L'\n';
    return DelimitedList(parted.c_str(), L"\n", true, false);
}

DelimitedList fieldsOf(const String& line, const wchar_t* separator, int32_t titles, const std::vector<bool>& filled) {
    if (*separator != L' ') return DelimitedList(line, separator, true, false);
    const DelimitedList fields(String(line).Trim(), separator, true, false);  // blanks at its ends separate nothing
    if (fields.Count() <= titles) return fields;
    return filled.empty() || !hasPlace(line) ? DelimitedList(line, separator) : cutAtColumns(line, filled);
}

// Of a table whose header came from the caller, and so says nothing about the lines.
const wchar_t* separatorOfData(const String& line, int32_t lastColumn) {
    for (const wchar_t* separator : {L"\t", L","})
        if (DelimitedList(line, separator, true, false).Count() > lastColumn) return separator;
    return L" ";
}

ComPtr<IPropertySet> readOrientation(const Columns& columns, const DelimitedList& fields) {
    ComPtr<IPropertySet> orientation;
    if (const HRESULT result = HxCreateInstance(CLSID_PropertySet, orientation); result < 0) throw ComError(result);
    for (int column = Latitude; column < ColumnCount; ++column) {
        if (columns.at[column] < 0 || (column >= Roll && column <= Kappa && !columns.haveAttitude())) continue;
        const String& field = fields.Item(columns.at[column]);
        if (column <= Altitude && field.IsEmpty()) continue;  // 0 would be a place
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
        StringArray lines;
        for (std::string bytes; std::getline(text, bytes);)
            if (const String line(bytes.c_str()); !isSkipped(line)) lines.push_back(line);
        const wchar_t* separator = nullptr;
        size_t first = 0;
        for (; first < lines.size() && !columns.areComplete(); ++first) {
            separator = separatorOf(lines[first]);
            columns = Columns(titlesOf(lines[first], separator));
        }
        const auto data = lines.begin() + ptrdiff_t(first);
        std::vector<bool> filled = findColumns({data - (first > 0), lines.end()}, columns.last() + 1);
        lines.erase(lines.begin(), data);
        if (filled.empty()) filled = findColumns(lines, columns.last() + 1);  // the titles alone are not aligned
        ComPtr<IPropertySet> all;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PropertySet, all));
        for (const String& line : lines) {
            const wchar_t* const own = separator ? separator : separatorOfData(line, columns.last());
            const DelimitedList fields = fieldsOf(line, own, columns.titles, filled);
            if (fields.Count() > columns.last() && !fields.Item(columns.at[Image]).IsEmpty())
                put(all.get(), fields.Item(columns.at[Image]), readOrientation(columns, fields));
        }
        return columns.areComplete() ? all.copyTo(orientations) : E_INVALIDARG;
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
            delimiter = separatorOf(line);
            const Columns columns{titlesOf(line, delimiter)};
            if (!columns.areComplete()) continue;
            for (const Column column : {Image, Longitude, Latitude, Altitude, Omega, Phi, Kappa, Roll, Pitch, Yaw})
                indexes.Append(columns.at[column]);
            return S_OK;
        }
        return E_FAIL;
    });
}

}

}
