/*
 * Turns bytes or wide text into pugixml documents and back, and reads and writes whole files for
 * that. Parsing first settles the encoding, then loads the tree, then checks its depth and that it
 * has a root element; a document that fails anywhere comes back as null. The depth check is what
 * allows other code to walk the trees recursively.
 */
#include "objects/xml/XmlParser.h"
#include <algorithm>
#include <cerrno>
#include <cpl_string.h>
#include <cpl_vsi.h>
#include <filesystem>
#include <unistd.h>
#include "halvex/text.h"
#include "os/encoding.h"
#include "os/filePermissions.h"
#include "os/files.h"

inline namespace tessarin {

namespace {

// Walks the tree in document order, going down to first children and climbing when there are no
// more siblings. Children of the document count as depth 0, so in "<a><b/></a>" b is at depth 1.
bool isSound(const pugi::xml_document& document) {
    size_t depth = 0;
    for (pugi::xml_node node = document.first_child(); node;) {   // no recursion: depth is what is tested
        if (const pugi::xml_node child = node.first_child()) {
            if (++depth > maxXmlDepth) return false;
            node = child;
            continue;
        }
        // Climbs to the nearest ancestor that has a next sibling. At depth 0 the parent is the
        // document itself, which means that the walk is complete.
        while (node && !node.next_sibling()) {
            node = node.parent();
            if (depth > 0) --depth;
            else return bool(document.document_element());
        }
        node = node.next_sibling();
    }
    return bool(document.document_element());
}

// pugixml copies the buffer here, so the bytes need not outlive the call.
std::shared_ptr<pugi::xml_document> parse(std::string_view bytes, unsigned options, pugi::xml_encoding encoding) {
    const auto document = std::make_shared<pugi::xml_document>();
    return document->load_buffer(bytes.data(), bytes.size(), options, encoding) && isSound(*document) ? document : nullptr;
}

// Parses only the part up to the first "?>", since the rest may hold bytes that are not UTF-8.
// Without a declaration or an encoding in it the result is empty.
std::string declaredEncoding(std::string_view bytes) {
    const size_t end = bytes.find("?>");
    pugi::xml_document declaration;
    if (end == std::string_view::npos) return {};
    declaration.load_buffer(bytes.data(), end + 2, pugi::parse_declaration | pugi::parse_fragment, pugi::encoding_utf8);
    return declaration.first_child().attribute("encoding").value();
}

}

bool isUtf8(std::string_view bytes) {
    // Zero bytes are valid UTF-8 but point to UTF-16 or UTF-32 here, where plain letters contain
    // them. The length is capped because CPLIsUTF8 takes an int.
    return bytes.find('\0') == std::string_view::npos && CPLIsUTF8(bytes.data(), int(std::min<size_t>(bytes.size(), INT32_MAX)));
}

std::shared_ptr<pugi::xml_document> parseXml(std::string_view bytes, unsigned options) {
    // Valid UTF-8 wins over the declaration, so a plain ASCII file that declares another encoding
    // is read without conversion. The declaration counts only for the last case.
    if (isUtf8(bytes)) return parse(bytes, options, pugi::encoding_utf8);
    if (bytes.find('\0') != std::string_view::npos) return parse(bytes, options, pugi::encoding_auto);  // UTF-16 or UTF-32
    return parse(fromEncoding(bytes, declaredEncoding(bytes)), options, pugi::encoding_utf8);
}
std::shared_ptr<pugi::xml_document> parseXml(const wchar_t* text, unsigned options) {
    return text ? parse(String816Helper::convert(text), options, pugi::encoding_utf8) : nullptr;
}

std::string treeText(const pugi::xml_node& tree, const char* indent) {
    // Readers turn a bare carriage return into a line feed.
    struct Text final : pugi::xml_writer {
        void write(const void* data, size_t size) override {
            for (const char character : std::string_view(static_cast<const char*>(data), size))
                character == '\r' ? bytes += "&#13;" : bytes += character;
        }
        std::string bytes;
    } text;
    const unsigned format = (indent ? pugi::format_indent : pugi::format_raw) | pugi::format_no_declaration;
    if (tree.type() == pugi::node_document)
        for (const pugi::xml_node& child : tree.children()) child.print(text, indent ? indent : "", format, pugi::encoding_utf8);
    else tree.print(text, indent ? indent : "", format, pugi::encoding_utf8);
    return std::move(text.bytes);
}

bool isXmlName(std::string_view name) {
    if (name.empty() || std::string_view("0123456789-.").find(name[0]) != std::string_view::npos) return false;
    return std::none_of(name.begin(), name.end(), [](char character) {
        // The cast keeps bytes above 127 from being negative where char is signed, so letters in
        // UTF-8 pass. A colon is allowed: "rdf:RDF" is a name, "a b" and "1a" are not.
        return uint8_t(character) <= ' '
               || std::string_view("<>&\"'/=!?;,()[]{}@#$%^*+~`|\\\x7F").find(character) != std::string_view::npos;
    });
}
std::string xmlName(const wchar_t* name) { return name ? String816Helper::convert(name) : std::string(); }
std::string_view localName(std::string_view qualifiedName) {
    const size_t colon = qualifiedName.find(':');
    return colon == std::string_view::npos ? qualifiedName : qualifiedName.substr(colon + 1);
}

bool readWholeFile(const wchar_t* path, std::string& bytes) {
    const std::string hostPath = HostPath(path);
    VSIStatBufL info{};
    // Directories are refused first, as opening one may succeed on some systems.
    if (VSIStatL(hostPath.c_str(), &info) == 0 && VSI_ISDIR(info.st_mode)) return false;
    VSILFILE* file = VSIFOpenL(hostPath.c_str(), "rb");
    if (!file) return false;
    bytes.clear();
    char buffer[65536];
    while (const size_t bytesRead = VSIFReadL(buffer, 1, sizeof buffer, file)) bytes.append(buffer, bytesRead);
    VSIFCloseL(file);
    // Fewer bytes than the reported size mean that reading broke off. If the size could not be
    // found, it is 0 and any length is accepted.
    return bytes.size() >= size_t(info.st_size);
}

// Writes a new file beside the target and renames it over the target at the end, so a failed write
// leaves the old content alone. Being in the same folder keeps the rename within one file system.
HRESULT writeWholeFile(const wchar_t* path, const std::string& bytes) {
    const auto failure = [](int reason) {
        return reason == ENOSPC || reason == EDQUOT                     ? STG_E_MEDIUMFULL
               : reason == EACCES || reason == EPERM || reason == EROFS ? STG_E_ACCESSDENIED
               : reason == ENOENT || reason == ENOTDIR                  ? STG_E_FILENOTFOUND
                                                                        : STG_E_WRITEFAULT;
    };
    std::error_code error;
    const std::filesystem::path target = std::filesystem::weakly_canonical(HostPath(path), error);   // replaces a link's target
    if (error || target.empty()) return STG_E_FILENOTFOUND;
    // The thread id keeps threads that write the same file at once from sharing a temporary file.
    const std::filesystem::path newPath = target.string() + "." + std::to_string(gettid()) + ".new";
    FILE* file = std::fopen(newPath.c_str(), "wb");
    if (!file) return failure(errno);
    HRESULT result = std::fwrite(bytes.data(), 1, bytes.size(), file) == bytes.size() ? S_OK : failure(errno);
    // Buffered bytes may reach the disk only on closing, so a full disk can show up here first. An
    // earlier failure keeps its code.
    if (std::fclose(file) != 0 && result >= 0) result = failure(errno);
    if (result >= 0 && !RenameOver(newPath, target)) result = failure(errno);
    if (result < 0) std::filesystem::remove(newPath, error);
    return result;
}

}
