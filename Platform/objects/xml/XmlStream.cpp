#include <algorithm>
#include <cstring>
#include "halvex/text.h"
#include "objects/property/ValueObject.h"
#include "objects/xml/XmlParser.h"
#include "objects/xml/xml.h"

inline namespace tessarin {

namespace {

class XmlStream final : public ComObject<XmlStream, IXMLStream, IStream> {
public:
    HRESULT LoadText(BSTR text) override {
        return guarded([&] {
            bytes = text ? String816Helper::convert(text) : std::string();
            position = 0;
            // The text is stored as UTF-8, whatever encoding its declaration specifies.
            const size_t end = bytes.compare(0, 5, "<?xml") == 0 ? bytes.find("?>") : std::string::npos;
            if (end != std::string::npos && bytes.substr(0, end).find("encoding") != std::string::npos)
                bytes.replace(0, end + 2, "<?xml version=\"1.0\" encoding=\"UTF-8\"?>");
        });
    }
    HRESULT LoadFile(BSTR path) override {
        return guarded([&]() -> HRESULT {
            std::string fileBytes;
            if (!path || !readWholeFile(path, fileBytes)) return OBJECT_E_FILE;
            bytes = std::move(fileBytes);
            position = 0;
            return S_OK;
        });
    }
    HRESULT SaveText(BSTR* text) override {
        if (!text) return E_POINTER;
        *text = nullptr;
        return guarded([&] {
            *text = decoded().ToBSTR();
            if (!*text) throw std::bad_alloc();
        });
    }
    HRESULT SaveFile(BSTR path) override {
        return path && *path ? guarded([&] { return writeWholeFile(path, bytes); }) : E_INVALIDARG;
    }
    HRESULT Reset() override { position = 0; return S_OK; }

    HRESULT Read(void* buffer, uint32_t count, uint32_t* read) override {
        if (!buffer && count > 0) return E_POINTER;
        const size_t size = position < bytes.size() ? std::min<size_t>(count, bytes.size() - position) : 0;
        if (size > 0) std::memcpy(buffer, bytes.data() + position, size);
        position += size;
        if (read) *read = uint32_t(size);
        return S_OK;
    }
    HRESULT Write(const void* buffer, uint32_t count, uint32_t* written) override {
        if (written) *written = 0;
        if (!buffer && count > 0) return E_POINTER;
        return guarded([&] {
            if (position + count > bytes.size()) bytes.resize(position + count);
            if (count > 0) std::memcpy(bytes.data() + position, buffer, count);
            position += count;
            if (written) *written = count;
        });
    }
    HRESULT Seek(int64_t offset, uint32_t origin, uint64_t* newPosition) override {
        if (origin > 2) return E_INVALIDARG;
        const int64_t from = origin == 0 ? 0 : origin == 1 ? int64_t(position) : int64_t(bytes.size());
        int64_t target = 0;
        if (__builtin_add_overflow(from, offset, &target) || target < 0 || target > INT32_MAX) return E_INVALIDARG;
        position = size_t(target);
        if (newPosition) *newPosition = position;
        return S_OK;
    }

private:
    String decoded() const {   // files may have other encodings, which the parser recognises
        const std::string_view view = bytes;
        if (isUtf8(view)) return String816(view.starts_with("\xEF\xBB\xBF") ? view.substr(3) : view);
        const auto document = parseXml(view, pugi::parse_full | pugi::parse_ws_pcdata);
        if (!document) return String816(view);
        return String816(std::string_view(treeText(*document)));
    }
    std::string bytes;
    size_t position = 0;
};

const RegisterClass<XmlStream> registration{CLSID_XMLStream, L"XMLStream"};

}

}
