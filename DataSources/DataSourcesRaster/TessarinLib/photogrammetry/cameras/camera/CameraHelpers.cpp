/*
 * Turns the text of camera files and the metadata items of images into strings, numbers and
 * angles. Metadata passes through readItem, where an empty item counts as missing, then through
 * readText, and readPosition hands the text and its sign to ParseDMSAngle. readPosition and
 * VariantToDouble leave the number alone when there is nothing to convert, so callers set a
 * default first.
 */
#include "photogrammetry/cameras/camera/CameraHelpers.h"
#include "frame/Conversions.h"
#include "paths/CloudRecognition.h"
#include "paths/FileAdapter.h"
#include "paths/PathGrammar.h"

inline namespace tessarin {

namespace {

// Blanks take the place of the parentheses, so that "(47)(30)" still falls into two fields.
String withoutParentheses(String text) {
    text.Replace(L'(', L' ');
    text.Replace(L')', L' ');
    return text;
}

}

HRESULT openTextFile(const wchar_t* path, std::istringstream& text) {
    if (!path || (!RasterUtil::IsCloudStorage(path) && !FileSystemPath(path).IsFile())) return E_INVALIDARG;
    RETURN_IF_FAILED(RasterUtil::GetTextBuffer(path, text));
    char mark[3]{};
    // A file shorter than three bytes makes the read fail. That state must be cleared before the
    // seek, which would fail otherwise.
    if (!text.read(mark, 3) || std::string_view(mark, 3) != "\xEF\xBB\xBF") {
        text.clear();
        text.seekg(0);
    }
    return S_OK;
}

String ReadTrimmedLine(std::istream& text) {
    std::string line;
    std::getline(text, line);
    return String(line.c_str()).Trim();
}

bool isCommentMark(const String& field) {
    for (const wchar_t* mark : {L"#", L"!", L"/*", L"//"})
        if (field.BeginsWithNoCase(mark)) return true;
    return false;
}

int32_t FindFieldIndex(const DelimitedList& header, const wchar_t* aliases) {
    const DelimitedList names(aliases, L',');
    int32_t index = 0;
    for (const String& field : header) {
        // In "# photo y x" the mark is a field of its own, so photo has index 0, as in the data
        // lines, which have no mark.
        if (isCommentMark(field)) continue;
        // The order of the header decides, not that of the aliases. The alias "y" must not take a
        // column "yaw".
        for (const String& name : names)
            if (field.BeginsWithNoCase(name) && !(name.CompareNoCase(L"y") == 0 && field.BeginsWithNoCase(L"yaw"))) return index;
        ++index;
    }
    return -1;
}

HRESULT ParseDMSAngle(const wchar_t* text, const wchar_t* reference, double& angle) {
    const DelimitedList fields(withoutParentheses(text), L' ');
    if (fields.Count() == 0) return E_INVALIDARG;
    double sum = 0, unit = 1;
    // "(47) (30) (36)" gives 47 + 30/60 + 36/3600 = 47.51. Fields after the third are ignored.
    for (int32_t i = 0; i < std::min(fields.Count(), 3); ++i, unit *= 60) sum += ToDouble(fields.Item(i)) / unit;
    const String hemisphere(reference);
    angle = hemisphere.CompareNoCase(L"W") == 0 || hemisphere.CompareNoCase(L"S") == 0 ? -sum : sum;
    return S_OK;
}

HRESULT VariantToDouble(const VARIANT& value, double& number) {
    const Variant copy(value);
    if (copy.IsNumeric()) number = double(copy);
    else if (copy.vt == VT_BSTR) number = ToDouble(withoutParentheses(copy.Text()));
    else return S_FALSE;
    return S_OK;
}

bool readItem(IRasterKeyProperties* properties, const wchar_t* name, Variant& value) {
    value.Clear();
    if (properties && properties->GetProperty(BString(name), &value) == S_OK && !value.IsEmpty()) return true;
    value.Clear();
    return false;
}

String readText(IRasterKeyProperties* properties, const wchar_t* name) {
    Variant value;
    return readItem(properties, name, value) && value.vt == VT_BSTR ? value.Text() : String(L"");
}

void readPosition(IRasterKeyProperties* properties, const wchar_t* name, double& angle) {
    const String text = readText(properties, name);
    // An item that is a number reads as an empty string here and so counts as missing.
    if (!text.IsEmpty()) ParseDMSAngle(text, readText(properties, String(name) + L"Ref"), angle);
}

HRESULT useMainFile(ComPtr<IRasterDataset>& dataset) {
    BString name;
    if (!query<IGdalDataset>(dataset) || dataset->get_CompleteName(&name) < 0 || !IsSubDataset(name)) return S_OK;
    ComPtr<IGdalConfiguration> scope;
    ComPtr<IGdalDataset> file;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_GdalConfigurationScope, scope));
    RETURN_IF_FAILED(scope->SetOption(L"OPEN_SUBDATASETS"_bstr, L"NO"_bstr));
    RETURN_IF_FAILED(HxCreateInstance(CLSID_GdalRasterDataset, file));
    RETURN_IF_FAILED(file->Open(BString(ExtractFileName(name)), 0));
    // A failure before this point leaves the caller's dataset in place.
    dataset = query<IRasterDataset>(file);
    return dataset ? S_OK : E_NOINTERFACE;
}

void queryImageSize(IRasterDataset* dataset, int32_t& columns, int32_t& rows) {
    columns = rows = 0;
    ComPtr<IRasterInfo> info;
    if (const auto source = query<IRawBlocks>(dataset)) source->get_RasterInfo(&info);
    // If one size fails, the other is dropped too, so that both are known or both are 0.
    if (!info || info->get_Columns(&columns) < 0 || info->get_Rows(&rows) < 0) columns = rows = 0;
}

}
