#pragma once
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// Reads and writes tagged records on a stream, in increasing order of their IDs (above 0). A reader requests the IDs that it knows, and
// skips all others. Every method returns 1 on success, 0 on failure; GetLastResult returns the reason.
class TESSARIN_API RasterIO {
public:
    RasterIO(IStream* stream, int32_t writing) : stream(stream), writing(writing) {}  // borrows the stream
    ~RasterIO() { End(); }
    RasterIO(const RasterIO&) = delete;
    RasterIO& operator=(const RasterIO&) = delete;

    int32_t InitCheck(int32_t magic);  // writes the magic number, or checks it: on failure, the stream keeps its position
    int32_t End();  // writes the end record, or skips all remaining records and the end record
    HRESULT GetLastResult() const { return lastResult; }

    int32_t Write(int32_t id, double value);
    int32_t Write(int32_t id, float value);
    int32_t Write(int32_t id, int32_t value);
    int32_t Write(int32_t id, int16_t value);
    int32_t Write(int32_t id, uint8_t value);
    int32_t Write(int32_t id, const wchar_t* text);
    int32_t Write(int32_t id, const double* values, int32_t count);
    int32_t WriteBytes(int32_t id, const uint8_t* bytes, int32_t count);
    int32_t WriteObj(int32_t id, IUnknown* object);

    // A record shorter than the value fills its first bytes; a longer one fails with E_UNEXPECTED.
    int32_t Read(int32_t id, int32_t* value);
    int32_t Read(int32_t id, double* value);
    int32_t Read(int32_t id, double* values, int32_t count);
    int32_t Read(int32_t id, int16_t* value);
    int32_t Read(int32_t id, uint8_t* value);
    int32_t Read(int32_t id, wchar_t* text, int32_t capacity);  // capacity: in characters, including the terminating null
    int32_t ReadObj(int32_t id, IUnknown** object);

protected:
    int32_t WriteBase(int32_t id, int32_t size, const void* data);
    int32_t ReadBase(int32_t id, int32_t size, void* buffer);
    int32_t write_tag(int32_t id, int32_t length);
    int32_t read_tag(int32_t* id, int32_t* length);
    int32_t seek_tag(int32_t id);  // moves to the record's data, which the caller must read to its end
    int32_t skip();  // skips the data of the pending record
    int32_t get_obj(IUnknown** object);
    int32_t get_ptr(void* buffer, int32_t count);

private:
    bool succeeded(HRESULT result) { lastResult = result; return result >= 0; }
    bool advance();  // reads the next header
    bool find(int32_t id);  // false if the record is absent: the header of the next one is then pending

    int32_t pendingId = 0, pendingLength = 0;  // a header that was read, but not its data; 0: none, -1: the end
    bool open = false;
    IStream* stream;
    int32_t writing;
    HRESULT lastResult = S_OK;
};

}
