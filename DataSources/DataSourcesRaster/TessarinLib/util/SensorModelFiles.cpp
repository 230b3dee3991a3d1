/*
 * Reads numbers from text files that accompany an image, and builds polynomial transforms from six
 * coefficients. The two readers derive the file names from the image path and succeed only if the
 * expected count is reached: 90 values for ReadAsciiRPC, 12 for ReadAsciiGCP. The caller's array
 * must have room for that many, and it may be partly filled after a failure. CreatePolynomialXform
 * is separate and passes its coefficients in arrays from CreateCoefficients.
 */
#include "util/SensorModelFiles.h"
#include <sstream>
#include "frame/Conversions.h"
#include "paths/FileAdapter.h"
#include "paths/FileSearch.h"

inline namespace tessarin {

namespace {

constexpr int rpcCount = 90, bandGroupCount = 12;

bool read(const wchar_t* path, std::istringstream& text) { return SUCCEEDED(RasterUtil::GetTextBuffer(path, text)); }

bool number(const std::string& text, double& value) { return ParseDouble(String816(text), &value); }

// "lineOffset = 2199.5;" and blocks of twenty lines after "lineNumCoef = (". Keys before lineOffset describe the image, not the model.
int readKeywords(std::istringstream& text, double* values) {
    int count = 0;
    for (std::string line; count < rpcCount && std::getline(text, line);) {
        const size_t equals = line.find('=');
        double value = 0;
        if (equals != line.npos && number(line.substr(equals + 1), value)) {
            values[count] = value;
            // Until lineOffset is found the count stays 0, so each earlier number is overwritten
            // in the first element. A missing key gives npos, which is never less than the
            // position of the equals sign.
            if (count > 0 || line.find("lineOffset") < equals) ++count;
        }
        if (line.find("Coef") == line.npos) continue;
        // The count is tested before the next line is fetched, so nothing is stored beyond the
        // 90th value. A line without a number ends the block early.
        for (int i = 0; i < 20 && count < rpcCount && std::getline(text, line) && number(line, values[count]); ++i) ++count;
    }
    return count;
}

int readLines(std::istringstream& text, double* values) {  // a key and its value; the first other line ends it
    int count = 0;
    for (std::string line; count < rpcCount && std::getline(text, line); ++count) {
        std::istringstream words(line);
        std::string key, value;
        if (!(words >> key >> value) || !number(value, values[count])) break;
    }
    return count;
}

bool keyAndValue(const std::string& line, String& key, String& value) {
    String text = String816(line);
    text.Trim().TrimRight(L";");
    const DelimitedList parts(text, L"=", true);
    // A line without exactly one equals sign is rejected, which also ends the block of values in
    // ReadAsciiGCP.
    if (parts.Count() != 2) return false;
    key = parts.Item(0);
    value = parts.Item(1);
    return true;
}

}

bool ReadAsciiRPC(const wchar_t* path, double* values) {
    if (!path || !values) return false;
    FileSystemPath file(path);
    file.SetExtension(L"rpb");
    std::istringstream text;
    // If the rpb file can be read, its result is final: an incomplete one gives false and the
    // other file is not tried.
    if (read(file, text)) return readKeywords(text, values) == rpcCount;
    file.SetExtension(L"");
    // For "scene.tif" this is "scene_rpc.txt". The path is tried as built if the search finds
    // nothing.
    const String rpcPath = file.Text() + L"_rpc.txt", found = FindFileNoCase(rpcPath);
    return read(found.IsEmpty() ? rpcPath : found, text) && readLines(text, values) == rpcCount;
}

bool ReadAsciiGCP(const wchar_t* path, double* values) {
    if (!path || !values) return false;
    FileSystemPath file(path);
    file.SetExtension(L"imd");
    std::istringstream text;
    if (!read(file, text)) return false;
    int count = 0;
    String key, value;
    for (std::string line; std::getline(text, line);) {
        if (!keyAndValue(line, key, value) || key != L"BEGIN_GROUP" || value.Left(5) != L"BAND_") continue;
        // Each band group starts again at 0 and overwrites the values of the one before, so the
        // last group decides both the values and the result.
        for (count = 0; count < bandGroupCount && std::getline(text, line) && keyAndValue(line, key, value); ++count)
            values[count] = ToDouble(value);
    }
    return count == bandGroupCount;
}

HRESULT CreateCoefficients(int32_t count, VARIANT* coefficients) {
    if (!coefficients) return E_POINTER;
    // One row for each term and one column for each of the two axes; a negative count gives an
    // empty array. The caller owns the array through the variant.
    const SAFEARRAYBOUND bounds[]{{uint32_t(std::max(count, 0)), 0}, {2, 0}};
    SAFEARRAY* const array = SafeArrayCreate(VT_R8, 2, bounds);
    if (!array) return E_OUTOFMEMORY;
    coefficients->vt = VT_ARRAY | VT_R8;
    coefficients->parray = array;
    return S_OK;
}

HRESULT CreatePolynomialXform(double c0, double c1, double c2, double c3, double c4, double c5, norvTransformDirection direction,
                              IPolynomialXform** xform) {
    if (!xform) return E_POINTER;
    Matrix matrix(3, 3), inverse(3, 3);
    // As a matrix on (1, x, y), the first row keeps the constant 1, so that offsets take part in
    // the inversion.
    const double rows[3][3]{{1, 0, 0}, {c0, c1, c2}, {c3, c4, c5}};
    const bool isForward = direction == norvTransformForward;
    for (int i = 0; i < 3; ++i)
        for (int k = 0; k < 3; ++k) {  // rows count downwards, image space upwards
            // Forward, the row is an input, so its factors c2 and c5 change sign: c5 = -30 becomes
            // 30. Otherwise the row is the output, so all of c3, c4 and c5 change sign. Zeros are
            // left alone to avoid -0.
            const bool isNegated = isForward ? i > 0 && k == 2 : i == 2;
            matrix(i, k) = isNegated && rows[i][k] != 0 ? -rows[i][k] : rows[i][k];
        }
    if (!matrix.Inverse(inverse)) return E_FAIL;
    Variant coefficients[2];
    for (int i = 0; i < 2; ++i) {
        // The first set is the forward one for either direction: it comes from the given matrix if
        // that is forward, otherwise from its inverse.
        const Matrix& source = (i == 0) == isForward ? matrix : inverse;
        RETURN_IF_FAILED(CreateCoefficients(3, &coefficients[i]));
        for (int32_t axis = 0; axis < 2; ++axis)
            for (int32_t term = 0; term < 3; ++term) {
                const int32_t index[]{term, axis};
                // Row 0 holds just the constant, so axis 0 is found in row 1 and axis 1 in row 2.
                const double value = source(axis + 1, term);
                SafeArrayPutElement(coefficients[i].parray, index, &value);
            }
    }
    const auto result = createObject<IPolynomialXform>(CLSID_PolynomialXform);
    return result && SUCCEEDED(result->DefineFromCoefficients(coefficients[0], coefficients[1], 1)) ? result.copyTo(xform) : E_FAIL;
}
}
