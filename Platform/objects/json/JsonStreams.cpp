/*
 * Reads a whole stream as one text, and turns a series of write calls into UTF-8 JSON on a stream.
 * The reader collects all bytes first and then picks the encoding from the byte order mark. The
 * writer adds each piece to a JsonText, which tracks the open brackets, and hands the collected
 * bytes to the stream from time to time. Both need put_Stream first and answer E_UNEXPECTED
 * without a stream.
 */
#include "halvex/text.h"
#include "objects/json/JsonDocument.h"
#include "objects/json/json.h"

inline namespace tessarin {

namespace {

class JsonReader final : public ComObject<JsonReader, IJSONReader> {
public:
    HRESULT put_Stream(IStream* newStream) override { stream = newStream; return S_OK; }
    HRESULT get_Text(BSTR* text) override {
        if (!text) return E_POINTER;
        *text = nullptr;
        if (!stream) return E_UNEXPECTED;
        return guarded([&]() -> HRESULT {
            uint64_t start = 0, end = 0;
            // Measures what is left from the current position (origin 1) to the end (origin 2),
            // then goes back, so that too long a text is refused before reading. A stream that
            // cannot seek skips this and is limited by the check in the loop.
            if (SUCCEEDED(stream->Seek(0, 1, &start)) && SUCCEEDED(stream->Seek(0, 2, &end))) {
                RETURN_IF_FAILED(stream->Seek(int64_t(start), 0, nullptr));
                if (end > start + largestText) return E_FAIL;
            }
            std::string bytes;
            char buffer[65536];
            // The append runs after the body, so the size check sees what earlier rounds have
            // read. Reading 0 bytes marks the end.
            for (uint32_t bytesRead = 0;; bytes.append(buffer, bytesRead)) {
                RETURN_IF_FAILED(stream->Read(buffer, sizeof buffer, &bytesRead));
                if (bytesRead == 0) break;
                if (bytes.size() > largestText) return E_FAIL;
            }
            *text = decode(bytes).ToBSTR();
            return *text ? S_OK : E_OUTOFMEMORY;
        });
    }

private:
    static constexpr size_t largestText = 102400000;  // its values take up to forty times as much memory

    static String decode(const std::string& bytes) {
        const auto startsWith = [&](std::string_view mark) { return bytes.compare(0, mark.size(), mark) == 0; };
        if (startsWith("\xEF\xBB\xBF")) return String816(std::string_view(bytes).substr(3));
        // FE FF marks big-endian UTF-16 and FF FE little-endian. Bytes without a mark are taken
        // the same way as those after a UTF-8 mark.
        const bool isBig = startsWith("\xFE\xFF");
        if (!isBig && !startsWith("\xFF\xFE")) return String816(std::string_view(bytes));
        std::u16string units;
        // Starts behind the mark and drops an odd last byte. isBig swaps the two bytes: big-endian
        // 00 41 takes 41 as the low byte and 00 as the high one, giving 0x0041. Without the
        // uint8_t casts, bytes from 0x80 could turn negative and spoil the other half.
        for (size_t i = 2; i + 1 < bytes.size(); i += 2) units += char16_t(uint8_t(bytes[i + isBig]) | uint8_t(bytes[i + !isBig]) << 8);
        return FromUtf16(units.data(), uint32_t(units.size()));
    }
    ComPtr<IStream> stream;
};

// Writes to the stream whenever the outermost value is complete, and during long values, too.
class JsonWriter final : public ComObject<JsonWriter, IJSONWriter> {
public:
    HRESULT put_Stream(IStream* newStream) override { stream = newStream; return S_OK; }
    HRESULT put_Indented(VARIANT_BOOL indented) override {
        // The new JsonText knows of no open brackets, so replacing it within a value would make
        // the matching End calls fail.
        if (text.depth() > 0) return E_UNEXPECTED;
        return guarded([&] { text = JsonText(indented ? 2 : 0); });
    }
    HRESULT BeginObject(BSTR name) override { return write([&] { text.begin(name, '{'); return S_OK; }); }
    HRESULT EndObject() override { return write([&] { return text.end('{') ? S_OK : E_UNEXPECTED; }); }
    HRESULT BeginArray(BSTR name) override { return write([&] { text.begin(name, '['); return S_OK; }); }
    HRESULT EndArray() override { return write([&] { return text.end('[') ? S_OK : E_UNEXPECTED; }); }
    HRESULT WriteLong(BSTR name, int32_t value) override { return write([&] { text.literal(name, std::to_string(value)); return S_OK; }); }
    HRESULT WriteBoolean(BSTR name, VARIANT_BOOL value) override {
        return write([&] {
            text.literal(name, value ? "true" : "false");
            return S_OK;
        });
    }
    HRESULT WriteValue(BSTR name, VARIANT value) override {
        return write([&]() -> HRESULT {
            json_document::Value jsonValue;
            // Converted before anything is added, so a value without JSON form leaves the text as
            // it was.
            RETURN_IF_FAILED(json_document::Value::from(value, jsonValue));
            jsonValue.write(name, text);
            return S_OK;
        });
    }

private:
    // Runs one step, then keeps the text in memory while a bracket is open and fewer than 65536
    // bytes have collected. take() empties the buffer before the stream is written, so bytes are
    // not sent again after a failed write.
    template <class Work> HRESULT write(Work&& work) {
        if (!stream) return E_UNEXPECTED;
        return guarded([&]() -> HRESULT {
            RETURN_IF_FAILED(work());
            if (text.depth() > 0 && text.size() < 65536) return S_OK;
            const std::string bytes = text.take();
            // The length is passed as 32 bits, and a single string can be longer than that allows;
            // 2.5 GiB go out as 1, 1 and 0.5 GiB.
            for (size_t start = 0; start < bytes.size(); start += 1 << 30)
                RETURN_IF_FAILED(
                    HxStreamWrite(stream.get(), bytes.data() + start, uint32_t(std::min<size_t>(bytes.size() - start, 1 << 30))));
            return S_OK;
        });
    }
    ComPtr<IStream> stream;
    JsonText text;
};

const RegisterClass<JsonReader> reader{CLSID_JSONReader, L"JSONReader"};
const RegisterClass<JsonWriter> writer{CLSID_JSONWriter, L"JSONWriter"};

}

}
