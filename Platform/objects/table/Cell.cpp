/*
 * Translates table values between the VARIANT that callers use, the Cell that holds a value in
 * between, and the values of an SQLite statement. On the way in, toCell checks a value against its
 * field and marks the cell as changed, and bindCell passes it to a statement. On the way out,
 * readCell fills a cell and clears the mark, and toVariant converts it to the field's type. Shapes
 * and rasters are kept as packed bytes, while a blob is either bytes or a reference to a stream,
 * which then takes precedence. Tables with fixed column widths get stricter checks.
 */
#include "objects/table/Cell.h"
#include <cmath>
#include <sqlite3.h>
#include "com/factory.h"
#include "halvex/text.h"
#include "objects/raster/rasterDataset.h"
#include "objects/spatialref/Projection.h"
#include "objects/streams/streams.h"
#include "objects/table/DbaseFile.h"
#include "objects/table/RasterField.h"
#include "objects/table/ShapeBytes.h"
#include "objects/table/SqlText.h"
#include "objects/table/TableSchema.h"
#include "objects/table/copies.h"
#include "os/encoding.h"

inline namespace tessarin {

namespace tables {
namespace {

std::string utf8(const wchar_t* text) {  // nearly all strings in tables are plain ASCII
    std::string narrow;
    for (const wchar_t* c = text; *c; ++c) {
        // The first character beyond ASCII discards the partial copy and converts the whole text
        // again.
        if (uint32_t(*c) >= 0x80) return String816Helper::convert(text);
        narrow += char(*c);
    }
    return narrow;
}

// Allocates one character per byte, which is right only for ASCII. Any other byte, or a zero,
// frees the string and leaves the whole text to the general converter. The caller owns the result,
// which is null if memory runs out.
BSTR wide(const std::string& text) {
    const BSTR result = SysAllocStringLen(nullptr, uint32_t(text.size()));
    if (!result) return nullptr;
    for (size_t i = 0; i < text.size(); ++i) {
        if (uint8_t(text[i]) >= 0x80 || text[i] == '\0') {
            SysFreeString(result);
            return String816(std::string_view(text)).ToBSTR();
        }
        result[i] = text[i];
    }
    return result;
}

// Converts a value to the given type; false if that is impossible, or it does not fit.
bool convert(const VARIANT& value, VARTYPE type, VARIANT* convertedValue) {
    // VariantChangeTypeEx clears its target before storing the result, so the target must be a
    // valid variant.
    VariantInit(convertedValue);
    return SUCCEEDED(VariantChangeTypeEx(convertedValue, &value, LOCALE_USER_DEFAULT, 0, type));
}

bool toInteger(const VARIANT& value, int64_t& result) {
    switch (value.vt) {
        case VT_I4: result = value.lVal; break;
        case VT_I2: result = value.iVal; break;
        case VT_UI1: result = value.bVal; break;
        default: {
            // Holds a plain number after the conversion, so there is nothing to clear.
            VARIANT convertedValue;
            if (!convert(value, VT_I8, &convertedValue)) return false;
            result = convertedValue.llVal;
        }
    }
    return true;
}

bool toReal(const VARIANT& value, double& result) {
    if (value.vt == VT_R8) { result = value.dblVal; return true; }
    if (value.vt == VT_I4) { result = value.lVal; return true; }
    VARIANT convertedValue;
    if (!convert(value, VT_R8, &convertedValue)) return false;
    result = convertedValue.dblVal;
    return true;
}

bool toDate(const VARIANT& value, double& date) {
    if (value.vt == VT_DATE) { date = value.date; return true; }
    // Text is accepted only as a timestamp and is never read as a number; values of other types
    // are taken as the number inside a date.
    if (value.vt == VT_BSTR) return parseTimestamp(utf8(value.bstrVal ? value.bstrVal : L""), &date);
    return toReal(value, date);
}

bool fits(int64_t value, const FieldInfo& field, const TableSchema& schema) {
    // The width counts characters, including the sign: -1000 needs a length of 5.
    if (schema.fixedWidth) return std::to_string(value).size() <= size_t(field.length);
    // Narrowing and comparing detects overflow: 40000 becomes -25536 as int16_t and is refused for
    // a small integer.
    return field.isLong || value == (field.type == norvFieldSmallInteger ? int16_t(value) : int32_t(value));
}

HRESULT takeBytes(const VARIANT& value, Cell& cell) {
    if (value.vt == (VT_ARRAY | VT_UI1)) {
        void* data = nullptr;
        // These bounds describe an empty array, so the length below is 0 if they are not replaced.
        int32_t lower = 0, upper = -1;
        if (!value.parray || SafeArrayGetDim(value.parray) != 1) return TABLE_E_VALUE_REFUSED;
        SafeArrayGetLBound(value.parray, 1, &lower);
        SafeArrayGetUBound(value.parray, 1, &upper);
        RETURN_IF_FAILED(SafeArrayAccessData(value.parray, &data));
        // Both bounds are inclusive: 0 to 2 are 3 bytes. The subtraction uses 64 bits because the
        // difference may not fit in 32.
        cell.bytes.assign(static_cast<const char*>(data), size_t(int64_t(upper) - lower + 1));
        SafeArrayUnaccessData(value.parray);
        // A stream left here would hide the new bytes, as readers of the cell prefer it.
        cell.stream.reset();
    } else {
        auto stream = query<IStream>(value.vt == VT_UNKNOWN ? value.punkVal : nullptr);
        if (!stream) return TABLE_E_VALUE_REFUSED;
        // Keeps a reference, not a copy. Changes to the stream still show until the cell is bound
        // or returned. Old bytes may remain in the cell but are ignored.
        cell.stream = value.punkVal;
    }
    cell.kind = Cell::Blob;
    return S_OK;
}

// The whole content, whatever the position, which is restored.
HRESULT readStream(IStream* stream, std::string& bytes) {
    uint64_t position = 0, size = 0;
    RETURN_IF_FAILED(stream->Seek(0, 1, &position));
    RETURN_IF_FAILED(stream->Seek(0, 2, &size));
    RETURN_IF_FAILED(stream->Seek(0, 0, nullptr));
    // Sizes are passed on as int32_t to blobs and SQLite, so larger content is refused before
    // memory is allocated.
    if (size > INT32_MAX) return STG_E_MEDIUMFULL;
    bytes.resize(size);
    // With null for the count, a stream that ends before its reported size is an error instead of
    // leaving zeros at the end.
    const HRESULT result = HxStreamRead(stream, bytes.data(), uint32_t(size), nullptr);
    stream->Seek(int64_t(position), 0, nullptr);
    return result;
}

// The caller receives a new memory blob with a copy of the bytes, so writing to it does not change
// the cell.
HRESULT returnBlob(const Cell& cell, VARIANT* value) {
    ComPtr<IMemoryBlobStream> blob;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_MemoryBlobStream, blob));
    std::string streamBytes;
    if (cell.stream) RETURN_IF_FAILED(readStream(query<IStream>(cell.stream).get(), streamBytes));
    const std::string& bytes = cell.stream ? streamBytes : cell.bytes;
    RETURN_IF_FAILED(blob->ImportMemory(bytes.data(), int32_t(bytes.size())));
    value->vt = VT_UNKNOWN;
    // Hands the only reference to the caller, who has to release it.
    value->punkVal = blob.detach();
    return S_OK;
}

HRESULT returnObject(ComPtr<IUnknown> object, VARIANT* value) {  // damaged bytes are read as null
    // The type must be chosen before detach empties the pointer.
    value->vt = object ? VT_UNKNOWN : VT_NULL;
    value->punkVal = object.detach();
    return S_OK;
}

// Whether both are the same shape, in any of its stored forms, or both have none.
bool isShapeOf(const Cell& cell, const VARIANT& value, int32_t srid) {
    const auto shape = query<IGeometry>(value.vt == VT_UNKNOWN || value.vt == VT_DISPATCH ? value.punkVal : nullptr);
    const auto cellShape = cell.kind == Cell::Blob ? unpackShape(cell.bytes, nullptr) : ComPtr<IGeometry>();
    // Packing both again with the same srid makes different stored forms comparable. If only one
    // side has a shape, they differ; a value that is no shape counts as none.
    return shape && cellShape ? packShape(shape.get(), srid) == packShape(cellShape.get(), srid) : !shape && !cellShape;
}

ComPtr<ISpatialReference> referenceOf(const FieldInfo& shapes) {
    ComPtr<ISpatialReference> reference;
    if (shapes.geometry) shapes.geometry->get_SpatialReference(&reference);
    return reference;
}

bool isSameReference(ISpatialReference* from, ISpatialReference* to) {  // or one is unknown
    Projection projection;
    return Projection::find(from, to, nullptr, false, projection) == S_OK && projection.isIdentity();
}

// The stored form of a shape, in the spatial reference of the table's shapes; empty if nothing of the shape can be projected.
std::string packProjected(const ComPtr<IGeometry>& shape, const FieldInfo& field, int32_t srid) {
    const ComPtr<ISpatialReference> to = referenceOf(field);
    ComPtr<ISpatialReference> from;
    VARIANT_BOOL isEmpty = VARIANT_FALSE;
    shape->get_SpatialReference(&from);
    shape->get_IsEmpty(&isEmpty);
    // Empty shapes and shapes that need no projection are packed directly, which saves the copy.
    if (isEmpty || isSameReference(from.get(), to.get())) return packShape(shape.get(), srid);
    // Project changes the shape in place, and the caller's shape must stay as it is.
    const auto copy = copyOf(shape);
    // Projecting can succeed and still leave an empty shape. The result is then an empty string,
    // which toCell refuses.
    const bool isProjected = copy->Project(to.get()) == S_OK && copy->get_IsEmpty(&isEmpty) == S_OK && !isEmpty;
    return isProjected ? packShape(copy.get(), srid) : std::string();
}

}

// Only the type and the spatial reference count; fields that differ in length or scale still pass.
bool haveSameCells(const FieldInfo& a, const FieldInfo& b) {
    return a.type == b.type && isSameReference(referenceOf(a).get(), referenceOf(b).get());
}

// Every check precedes the assignment to the cell, so a refused value leaves the cell and its
// changed mark as they were. Some values are accepted without effect: object identifiers, and an
// equal shape in a table with fixed widths.
HRESULT toCell(const VARIANT& value, const FieldInfo& field, const TableSchema& schema, Cell& cell) {
    if (schema.fixedWidth && field.type == norvFieldGeometry)  // files of shapes are never written, but copying a row sets all values
        return isShapeOf(cell, value, schema.srid) ? S_OK : TABLE_E_VALUE_REFUSED;
    const bool isObject = value.vt == VT_UNKNOWN || value.vt == VT_DISPATCH;
    // Null pointers count as null values too, so the cases below can use the object or string
    // without checking it again.
    if (value.vt == VT_NULL || value.vt == VT_EMPTY || (isObject && !value.punkVal) || (value.vt == VT_BSTR && !value.bstrVal)) {
        cell.setNull();
        cell.changed = true;
        return S_OK;
    }
    int64_t integer;
    double real;
    // dBase columns for integers that may need more than 32 bits are shown as doubles
    switch (schema.fixedWidth && field.type == norvFieldDouble && field.scale == 0 ? norvFieldInteger : field.type) {
        case norvFieldSmallInteger: case norvFieldInteger:
            // In a table with fixed widths, a double column without decimals also gets here. Its
            // limit is the width: 123456789012 fits in 12 characters although it exceeds 32 bits.
            if (!toInteger(value, integer) || !fits(integer, field, schema)) return TABLE_E_VALUE_REFUSED;
            cell.setInteger(integer);
            break;
        case norvFieldSingle: case norvFieldDouble:
            if (!toReal(value, real)) return TABLE_E_VALUE_REFUSED;
            // An empty text means that the number cannot be written with this length and scale.
            if (schema.fixedWidth && numberText(real, field.length, field.scale).empty()) return TABLE_E_VALUE_REFUSED;
            // 1e39 is finite as a double but infinite as a float, so it is refused; a value that
            // was already infinite passes this check.
            if (field.type == norvFieldSingle && std::isfinite(real) && std::isinf(float(real))) return TABLE_E_VALUE_REFUSED;
            // Rounds to single precision now, so that the cell shows the same value before and
            // after it is stored.
            cell.setReal(field.type == norvFieldSingle ? float(real) : real);
            break;
        case norvFieldText: {
            VARIANT convertedValue;
            const bool isText = value.vt == VT_BSTR;
            if (!isText && !convert(value, VT_BSTR, &convertedValue)) return TABLE_E_VALUE_REFUSED;
            std::string text = utf8(isText ? value.bstrVal : convertedValue.bstrVal);
            // Only the converted string belongs to this function; the one in value is the
            // caller's.
            if (!isText) VariantClear(&convertedValue);
            if (schema.fixedWidth) {
                std::string bytes;
                // The encoded bytes serve only for measuring, because the limit applies to them
                // and not to characters. The cell keeps the UTF-8 text. Without fixed widths, the
                // length is not checked here.
                if (!toEncoding(text, schema.encoding, bytes) || int32_t(bytes.size()) > field.length) return TABLE_E_VALUE_REFUSED;
            }
            cell.kind = Cell::Text;
            cell.bytes.swap(text);
            break;
        }
        case norvFieldDate: {
            // Both a value that is no date and a date without a text form end up as an empty
            // string.
            std::string text = toDate(value, real) ? timestampText(real) : std::string();
            if (text.empty()) return TABLE_E_VALUE_REFUSED;
            // Keeps only the part before the T. This relies on timestampText always writing one,
            // as resize would throw if find failed.
            if (field.isDay) text.resize(text.find('T'));
            cell.kind = Cell::Text;
            cell.bytes.swap(text);
            break;
        }
        case norvFieldObjectId:
            return S_OK;  // the table assigns it, but copying a row sets all its values
        case norvFieldGeometry: {
            auto shape = query<IGeometry>(isObject ? value.punkVal : nullptr);
            // Stays empty for anything that is not a shape, and for shapes of which nothing can be
            // projected.
            std::string bytes = shape ? packProjected(shape, field, schema.srid) : std::string();
            if (bytes.empty()) return TABLE_E_VALUE_REFUSED;
            cell.kind = Cell::Blob;
            cell.bytes.swap(bytes);
            break;
        }
        case norvFieldBlob:
            RETURN_IF_FAILED(takeBytes(value, cell));
            break;
        case norvFieldRaster: {
            std::string bytes = isObject ? packRaster(value.punkVal) : std::string();
            if (bytes.empty()) return TABLE_E_VALUE_REFUSED;
            cell.kind = Cell::Blob;
            cell.bytes.swap(bytes);
            break;
        }
    }
    cell.changed = true;
    return S_OK;
}

// Converts by the kind of the cell first and by the type of the field second, since SQLite may
// return a kind that does not match the column. The caller owns the result and must clear it.
HRESULT toVariant(const Cell& cell, const FieldInfo& field, VARIANT* value) {
    *value = {};
    if (cell.kind == Cell::Real && field.type == norvFieldDouble) {  // most values of most tables
        value->vt = VT_R8;
        value->dblVal = cell.real;
        return S_OK;
    }
    // Leaves VT_EMPTY, which lets callers tell an absent value from a null one.
    if (cell.kind == Cell::Absent) return S_OK;
    value->vt = VT_NULL;
    if (cell.kind == Cell::Null) return S_OK;

    if (field.type == norvFieldGeometry && cell.kind == Cell::Blob)
        return returnObject(unpackShape(cell.bytes, referenceOf(field).get()), value);
    if (field.type == norvFieldRaster && cell.kind == Cell::Blob) return returnObject(unpackRaster(cell.bytes), value);
    // Blobs in columns of all other types are returned as streams, even where the field calls for
    // text or numbers.
    if (cell.kind == Cell::Blob) return returnBlob(cell, value);

    if (cell.kind == Cell::Text) {
        double date;
        // Text in a date column that is no timestamp is not lost: it continues below as a string.
        if (field.type == norvFieldDate && parseTimestamp(cell.bytes, &date)) {
            value->vt = VT_DATE;
            value->date = date;
            return S_OK;
        }
        value->bstrVal = wide(cell.bytes);
        // The type is still VT_NULL here, so the caller can clear the variant safely after the
        // failure.
        if (!value->bstrVal) return E_OUTOFMEMORY;
        value->vt = VT_BSTR;
    } else if (cell.kind == Cell::Integer && cell.integer != int32_t(cell.integer)) {  // ids beyond 32 bits, or a column of another program
        value->vt = VT_I8;
        value->llVal = cell.integer;
    } else if (cell.kind == Cell::Integer) {
        value->vt = VT_I4;
        value->lVal = int32_t(cell.integer);
    } else {
        value->vt = VT_R8;
        value->dblVal = cell.real;
    }
    // A double cannot hold every large integer: 2^53 + 1 would become 2^53. Such values stay
    // VT_I8.
    const bool isExact = field.type == norvFieldDouble && value->vt == VT_I8 && exceedsDoublePrecision(value->llVal);
    const VARTYPE type = isExact ? value->vt : variantType(field.type);
    // a value that cannot be converted stays unchanged
    if (value->vt != type && type != VT_UNKNOWN) VariantChangeTypeEx(value, value, LOCALE_USER_DEFAULT, 0, type);
    return S_OK;
}

void readCell(sqlite3_stmt* statement, int column, Cell& cell) {
    sqlite3_value* value = sqlite3_column_value(statement, column);  // one call instead of three: the connection has no mutex of its own
    cell.changed = false;
    // Cells are reused, and a stream from an earlier value would take precedence over the bytes
    // read now.
    if (cell.stream) cell.stream.reset();
    const int type = sqlite3_value_type(value);
    switch (type) {
        // Only the member that belongs to the kind is set; the others may keep old values and must
        // not be read.
        case SQLITE_INTEGER: cell.kind = Cell::Integer; cell.integer = sqlite3_value_int64(value); break;
        case SQLITE_FLOAT: cell.kind = Cell::Real; cell.real = sqlite3_value_double(value); break;
        case SQLITE_TEXT: case SQLITE_BLOB: {
            cell.kind = type == SQLITE_TEXT ? Cell::Text : Cell::Blob;
            // The pointer has to be fetched before the size, as fetching it may convert the value.
            // It is null for an empty blob.
            const auto* bytes = static_cast<const char*>(sqlite3_value_blob(value));
            cell.bytes.assign(bytes ? bytes : "", size_t(sqlite3_value_bytes(value)));
            break;
        }
        default: cell.kind = Cell::Null;
    }
}

// Returns an SQLite result code, not an HRESULT.
int bindCell(sqlite3_stmt* statement, int parameter, const Cell& cell) {
    switch (cell.kind) {
        case Cell::Integer: return sqlite3_bind_int64(statement, parameter, cell.integer);
        case Cell::Real: return sqlite3_bind_double(statement, parameter, cell.real);
        // SQLITE_STATIC means that SQLite does not copy the bytes, so the cell must stay alive and
        // unchanged until the statement has run or is bound anew.
        case Cell::Text: return sqlite3_bind_text(statement, parameter, cell.bytes.data(), int(cell.bytes.size()), SQLITE_STATIC);
        case Cell::Blob: {
            if (!cell.stream) return sqlite3_bind_blob(statement, parameter, cell.bytes.data(), int(cell.bytes.size()), SQLITE_STATIC);
            void* data = nullptr;
            int32_t size = 0;
            // Memory blobs are bound without a copy, so the stream may not change before the
            // statement has run.
            if (auto memory = query<IMemoryBlobStream>(cell.stream)) {
                if (FAILED(memory->GetMemory(&data, &size))) return SQLITE_NOMEM;
                // A null pointer would bind NULL; the empty string makes it a blob of length 0.
                return sqlite3_bind_blob(statement, parameter, data ? data : "", size, SQLITE_STATIC);
            }
            std::string bytes;
            if (FAILED(readStream(query<IStream>(cell.stream).get(), bytes))) return SQLITE_IOERR;
            // The local bytes are gone after the return, so SQLite has to make its own copy.
            return sqlite3_bind_blob(statement, parameter, bytes.data(), int(bytes.size()), SQLITE_TRANSIENT);
        }
        // Null and absent cells are both stored as NULL.
        default: return sqlite3_bind_null(statement, parameter);
    }
}

size_t bytesOf(const Cell& cell) {
    void* data = nullptr;
    int32_t size = 0;
    if (const auto memory = query<IMemoryBlobStream>(cell.stream)) memory->GetMemory(&data, &size);
    // A stream that is not a memory blob counts as 0, because its size is not queried.
    return cell.stream ? size_t(size) : cell.bytes.size();
}

}

}
