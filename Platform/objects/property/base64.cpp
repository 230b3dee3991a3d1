#include "objects/property/base64.h"
#include "com/stream.h"
#include "objects/property/fields.h"
#include "objects/streams/streams.h"

inline namespace tessarin {

std::string toBase64(const void* data, size_t size) {
    static constexpr char digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    const uint8_t* bytes = static_cast<const uint8_t*>(data);
    std::string text;
    text.reserve((size + 2) / 3 * 4);
    for (size_t i = 0; i < size; i += 3) {
        const size_t left = size - i;
        const uint32_t three = uint32_t(bytes[i]) << 16 | (left > 1 ? uint32_t(bytes[i + 1]) << 8 : 0) | (left > 2 ? bytes[i + 2] : 0);
        text += digits[three >> 18];
        text += digits[three >> 12 & 63];
        text += left > 1 ? digits[three >> 6 & 63] : '=';
        text += left > 2 ? digits[three & 63] : '=';
    }
    return text;
}

HRESULT objectToBase64(IUnknown* object, std::string& text) {
    const auto form = persistableForm(object);
    if (!form) return E_NOINTERFACE;
    ComPtr<IObjectStream> stream;
    RETURN_IF_FAILED(CreateMemoryStream(nullptr, &stream, 1));
    RETURN_IF_FAILED(SaveObject(form.get(), stream.get(), 0));
    const auto blob = query<IMemoryBlobStream>(stream);
    void* data = nullptr;
    int32_t size = 0;
    if (!blob) return E_UNEXPECTED;
    RETURN_IF_FAILED(blob->GetMemory(&data, &size));
    text = toBase64(data, size_t(size));
    return S_OK;
}

HRESULT objectFromBase64(const wchar_t* text, ComPtr<IUnknown>& object) {
    ComPtr<IObjectStream> stream;
    RETURN_IF_FAILED(CreateMemoryStream(nullptr, &stream, 1));
    RETURN_IF_FAILED(StrmUtil::DecodeStreamFromBase64(text, stream.get()));
    RETURN_IF_FAILED(stream->Seek(0, 0, nullptr));
    return LoadObject(stream.get(), IUnknown::iid, nullptr, reinterpret_cast<void**>(&object));
}

}
