/*
 * Stores values as records of a 32-bit ID, a 32-bit length and the data, between a header with the
 * magic number and an end record. Writing sends each record straight to the stream. Reading keeps
 * one header in pendingId and pendingLength: find moves forward until the requested ID or a higher
 * one is pending, and the Read methods then consume the data. Since the stream is not rewound
 * between records, IDs have to be requested in increasing order. InitCheck comes first, and End,
 * also called by the destructor, leaves the stream behind the end record if the records can be
 * read.
 */
#include "raster/RasterIO.h"

#include <algorithm>
#include <cstring>
#include <string>

inline namespace tessarin {

namespace {

constexpr int32_t endRecord = -1;
constexpr int32_t objectLength = -1;  // only the object knows its length

}

int32_t RasterIO::InitCheck(int32_t magic) {
    if (writing) return open = write_tag(magic, 0);
    // Seek origin 1 is the current position, so start is where this header begins; origin 0 below
    // returns there.
    uint64_t start = 0;
    int32_t id = 0, length = 0;
    open = succeeded(stream->Seek(0, 1, &start)) && read_tag(&id, &length) && id == magic;
    if (!open) stream->Seek(int64_t(start), 0, nullptr);
    return open;
}

int32_t RasterIO::End() {
    if (open && writing) write_tag(endRecord, endRecord);
    else if (open) while (pendingId != endRecord && (pendingId == 0 || skip()) && advance()) {}
    // Makes a second call, such as the one from the destructor, do nothing. After a failed
    // InitCheck it is false already, so End does not touch the stream.
    open = false;
    return 1;
}

int32_t RasterIO::write_tag(int32_t id, int32_t length) {
    return succeeded(HxStreamWrite(stream, id)) && succeeded(HxStreamWrite(stream, length));
}

int32_t RasterIO::read_tag(int32_t* id, int32_t* length) {
    *id = *length = -1;
    return succeeded(HxStreamRead(stream, *id)) && succeeded(HxStreamRead(stream, *length));
}

int32_t RasterIO::WriteBase(int32_t id, int32_t size, const void* data) {
    // Passing the error through succeeded stores it for GetLastResult and gives 0. Nothing has
    // been written yet.
    if (size < 0) return succeeded(E_INVALIDARG);
    return write_tag(id, size) && succeeded(HxStreamWrite(stream, data, uint32_t(size)));
}

int32_t RasterIO::Write(int32_t id, double value) { return WriteBase(id, sizeof value, &value); }
int32_t RasterIO::Write(int32_t id, float value) { return WriteBase(id, sizeof value, &value); }
int32_t RasterIO::Write(int32_t id, int32_t value) { return WriteBase(id, sizeof value, &value); }
int32_t RasterIO::Write(int32_t id, int16_t value) { return WriteBase(id, sizeof value, &value); }
int32_t RasterIO::Write(int32_t id, uint8_t value) { return WriteBase(id, sizeof value, &value); }
int32_t RasterIO::WriteBytes(int32_t id, const uint8_t* bytes, int32_t count) { return WriteBase(id, count, bytes); }

int32_t RasterIO::Write(int32_t id, const wchar_t* text) {
    const std::u16string units = ToUtf16(text ? text : L"");
    // The length is in bytes and includes the terminating null: "AB" takes 6. A null text is
    // stored like an empty one.
    return WriteBase(id, int32_t(2 * (units.size() + 1)), units.c_str());
}

int32_t RasterIO::Write(int32_t id, const double* values, int32_t count) {
    // From 268435456 values on, the byte count would not fit 32 bits; -1 makes WriteBase refuse
    // it.
    return WriteBase(id, count <= INT32_MAX / 8 ? 8 * count : -1, values);
}

int32_t RasterIO::WriteObj(int32_t id, IUnknown* object) {
    // An object that the document version of the stream does not support is replaced by its
    // converted form, under the same ID. The recursion checks the substitute again and stops
    // converting if the conversion returns the object itself.
    if (const auto versions = query<IDocumentVersionSupportGEN>(object)) {
        const norvVeltisVersion version = HxStreamGetDocumentVersion(stream);
        VARIANT_BOOL supported = VARIANT_FALSE;
        if (FAILED(versions->IsSupportedAtVersion(version, &supported)) || !supported) {
            ComPtr<IUnknown> substitute;
            versions->ConvertToSupportedObject(version, &substitute);
            if (!sameObject(substitute.get(), object)) return WriteObj(id, substitute.get());
        }
    }
    if (!write_tag(id, objectLength)) return 0;
    const auto persistent = query<IPersistStream>(object);
    // Stays all zero for an object without IPersistStream; get_obj reads that as a null object.
    GUID classId{};
    if (persistent) succeeded(persistent->GetClassID(&classId));
    if (succeeded(HxStreamWrite(stream, classId)) && persistent) succeeded(persistent->Save(stream, false));
    return 1;
}

bool RasterIO::advance() {
    pendingId = 0;
    int32_t id, length;
    if (!read_tag(&id, &length)) return false;
    pendingId = id > 0 ? id : endRecord;  // there are no records with other ids
    pendingLength = length;
    return true;
}

bool RasterIO::find(int32_t id) {
    // With records 2, 5 and 7, asking for 5 skips 2. Asking for 6 then reads the header of 7 and
    // fails, but 7 stays pending and the next request can find it.
    while (pendingId != endRecord && pendingId < id)
        if ((pendingId != 0 && !skip()) || !advance()) pendingId = endRecord;  // where the next record begins is not known
    // The test of id keeps 0 and -1 from matching the states "none" and "end".
    return pendingId == id && id > 0;
}

int32_t RasterIO::skip() {
    if (pendingLength == objectLength) {
        // An object record has no stored length, so the object is created and loaded just to move
        // the stream past its data, then released.
        ComPtr<IUnknown> object;
        return get_obj(&object);
    }
    if (pendingLength < 0) return succeeded(E_UNEXPECTED);
    char piece[4096];
    for (int32_t left = pendingLength; left > 0; left -= std::min<int32_t>(left, sizeof piece))
        if (!get_ptr(piece, std::min<int32_t>(left, sizeof piece))) return 0;
    return 1;
}

int32_t RasterIO::seek_tag(int32_t id) {
    if (!find(id)) return 0;
    // From here on the data count as consumed; the next find expects a header at the stream
    // position.
    pendingId = 0;
    return 1;
}

int32_t RasterIO::get_ptr(void* buffer, int32_t count) { return succeeded(HxStreamRead(stream, buffer, uint32_t(count), nullptr)); }

int32_t RasterIO::get_obj(IUnknown** object) {
    *object = nullptr;
    GUID classId;
    if (!succeeded(HxStreamRead(stream, classId))) return 0;
    if (classId == GUID_NULL) return 1;
    ComPtr<IPersistStream> persistent;
    if (!succeeded(HxCreateInstance(classId, persistent))) {
        pendingId = endRecord;  // only the object knows where its data end
        return 0;
    }
    *object = persistent.get();
    // The caller owns the object even if Load fails, and then has to release it.
    return succeeded(persistent.detach()->Load(stream));
}

int32_t RasterIO::ReadBase(int32_t id, int32_t size, void* buffer) {
    if (!find(id)) return 0;
    // The record stays pending after this error, so it can still be read with a fitting type or
    // skipped.
    if (pendingLength < 0 || pendingLength > size) return succeeded(E_UNEXPECTED);
    pendingId = 0;
    return get_ptr(buffer, pendingLength);
}

int32_t RasterIO::Read(int32_t id, int32_t* value) { return ReadBase(id, sizeof *value, value); }
int32_t RasterIO::Read(int32_t id, double* value) { return ReadBase(id, sizeof *value, value); }
int32_t RasterIO::Read(int32_t id, double* values, int32_t count) {
    return ReadBase(id, int32_t(std::min<int64_t>(8 * int64_t(count), INT32_MAX)), values);
}
int32_t RasterIO::Read(int32_t id, int16_t* value) { return ReadBase(id, sizeof *value, value); }
int32_t RasterIO::Read(int32_t id, uint8_t* value) { return ReadBase(id, sizeof *value, value); }

int32_t RasterIO::Read(int32_t id, wchar_t* text, int32_t capacity) {
    if (!find(id)) return 0;
    // Rounded up, so that an odd length also fits the buffer.
    const int64_t units = (int64_t(pendingLength) + 1) / 2;
    // Checked before allocating, so the caller's capacity and not the stream limits the buffer.
    if (pendingLength < 0 || units > 2 * int64_t(capacity)) return succeeded(E_UNEXPECTED);  // a character has at most two units
    std::u16string utf16(units, u'\0');
    // Finds the same record again at once, because its header is still pending.
    if (!ReadBase(id, pendingLength, utf16.data())) return 0;
    const String wide = FromUtf16(utf16.c_str(), uint32_t(std::char_traits<char16_t>::length(utf16.c_str())));
    // There must be room for the null: "AB" needs a capacity of 3. With 2, its three units pass
    // the check above and fail here.
    if (wide.Length() >= capacity) return succeeded(E_UNEXPECTED);
    std::memcpy(text, static_cast<const wchar_t*>(wide), (wide.Length() + 1) * sizeof(wchar_t));
    return 1;
}

int32_t RasterIO::ReadObj(int32_t id, IUnknown** object) {
    *object = nullptr;
    if (!find(id)) return 0;
    if (pendingLength != objectLength) return succeeded(E_UNEXPECTED);
    // Before get_obj, which may set pendingId to endRecord; the other order would lose that.
    pendingId = 0;
    return get_obj(object);
}

}
