// Plain types, and the codes that methods return. RasterUtil::LoadErrorString has a message for each.
#pragma once
#include <exception>
#include <cstdint>

inline namespace tessarin {

using LONG = int32_t;
using ULONG = uint32_t;
using BOOL = int32_t;
using BYTE = uint8_t;
using USHORT = uint16_t;
using DWORD = uint32_t;
using LARGE_INTEGER = int64_t;  using ULARGE_INTEGER = uint64_t;
using VARIANT_BOOL = int16_t;  // true is -1
inline constexpr VARIANT_BOOL VARIANT_TRUE = -1, VARIANT_FALSE = 0;
using LCID = uint32_t;
inline constexpr LCID LOCALE_USER_DEFAULT = 0x400;
struct SIZE { int32_t cx, cy; };
struct POINT { int32_t x, y; };

using HRESULT = int32_t;  // negative is a failure; never int64_t, never unsigned
constexpr bool FAILED(HRESULT hr) { return hr < 0; }
constexpr bool SUCCEEDED(HRESULT hr) { return hr >= 0; }
#define RETURN_IF_FAILED(call) do { if (const HRESULT hr_ = (call); hr_ < 0) return hr_; } while (false)

inline constexpr HRESULT
    S_OK = 0,
    S_FALSE = 1,  // nothing found, nothing to do; out-parameters unchanged or null
    E_PENDING = HRESULT(0x8000000A),  // not possible yet: for example, a property is not set, or another process is writing the dataset
    E_NOTIMPL = HRESULT(0x80004001), E_NOINTERFACE = HRESULT(0x80004002), E_POINTER = HRESULT(0x80004003),
    E_ABORT = HRESULT(0x80004004),  // cancelled
    E_FAIL = HRESULT(0x80004005), E_UNEXPECTED = HRESULT(0x8000FFFF), E_OUTOFMEMORY = HRESULT(0x8007000E),
    E_INVALIDARG = HRESULT(0x80070057), DISP_E_TYPEMISMATCH = HRESULT(0x80020005), DISP_E_OVERFLOW = HRESULT(0x8002000A),
    DISP_E_BADINDEX = HRESULT(0x8002000B), CLASS_E_NOAGGREGATION = HRESULT(0x80040110), REGDB_E_CLASSNOTREG = HRESULT(0x80040154),
    CO_E_CLASSSTRING = HRESULT(0x800401F3), STG_E_FILENOTFOUND = HRESULT(0x80030002), STG_E_ACCESSDENIED = HRESULT(0x80030005),
    STG_E_WRITEFAULT = HRESULT(0x8003001D), STG_E_MEDIUMFULL = HRESULT(0x80030070);

inline constexpr HRESULT
    RASTER_E_OUTPUT          = HRESULT(0x80040334),  // an output could not be created; not returned by this library
    OBJECT_E_FILE            = HRESULT(0x80040353),  // a document or stream of objects cannot be opened
    TABLE_E_LOCKED           = HRESULT(0x8004021B),  // a table, raster or geodatabase is in use elsewhere: try again a little later
    TABLE_E_SCHEMA_LOCKED    = HRESULT(0x8004022D),  // the schema cannot change while another process uses the table: try again later
    TABLE_E_VALUE_REFUSED    = HRESULT(0x80040658),  // put_Value: the field cannot store this value; copying rows shortens or replaces it
    DATASET_E_MISSING        = HRESULT(0x80070002),  // no such workspace, dataset, table or row
    DATASET_E_EXISTS         = HRESULT(0x80048008),  // "Raster dataset already exists"
    WORKSPACE_E_CONNECT      = HRESULT(0x8004800A),  // "Failed to open a GeoDatabase connection"
    RASTER_E_OPEN            = HRESULT(0x80048018),  // "Failed to open raster dataset"
    RASTER_E_PIXELTYPE       = HRESULT(0x80048020),  // "Unsupported pixel type"
    RASTER_E_CELLSIZE        = HRESULT(0x80048025),  // "Invalid cell size"
    RASTER_E_CANCELLED       = HRESULT(0x80048026),  // "Operation cancelled by user"
    RASTER_E_CAMERA_LOCATION = HRESULT(0x80048038),  // "Missing frame camera location."
    RASTER_E_IMAGE_SIZE      = HRESULT(0x8004803E),  // "Missing image size (# of columns and rows)."
    RASTER_E_PIXEL_SIZE      = HRESULT(0x8004803F),  // "Missing pixel size (in mm)."
    RASTER_E_FOCAL_LENGTH    = HRESULT(0x80048040),  // "Missing camera focal length (in mm)."
    RASTER_E_LOCK            = HRESULT(0x80048047),  // "Cannot acquire a %1!s! lock on the specified dataset [%2!s!]"
    RASTER_E_DIMENSIONS      = HRESULT(0x80048048),  // "No common dimension or no matching variable."
    RASTER_E_FEW_POINTS      = HRESULT(0x800482CA),  // "The input dataset does not have enough data points for regression."
    RASTER_E_OLD_PRODUCT     = HRESULT(0x800482EB);  // Sentinel-1 product older than 2.34

// Forward declarations for the headers of com, halvex and os.
class String;  class BString;  class Variant;  struct VARIANT;  struct SAFEARRAY;  struct IStream;
using BSTR = wchar_t*;  // a length-prefixed string; allocated by SysAllocString
using HANDLE = void*;  using HMODULE = struct Module*;  using HINSTANCE = HMODULE;

// The exception for a failed status. Never throw a bare HRESULT: it would be caught as one of the storage engine's integer codes.
class ComError : public std::exception {
public:
    explicit ComError(HRESULT code);
    HRESULT Error() const;
    const char* what() const noexcept override;
private:
    HRESULT code;
    char text[24];
};

}
