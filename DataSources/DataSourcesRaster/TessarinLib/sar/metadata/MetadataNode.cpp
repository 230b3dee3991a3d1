/*
 * Builds the keys under which a metadata node stores the status of its values: parts joined by
 * colons, with the node's group in front only for single keys.
 */
#include "sar/metadata/MetadataNode.h"

inline namespace tessarin {

namespace MetadataUtil {

namespace {

// The colon depends on position, not content, so empty parts still count: {"a", "", "b"} gives
// "a::b".
std::string join(const std::vector<std::string>& parts) {
    std::string result;
    for (const std::string& part : parts) result += (&part == parts.data() ? "" : ":") + part;
    return result;
}

}

void AbstractMetadataNode::set_group(std::vector<std::string> parts) {
    if (!parts.empty()) group = join(parts);
}

void AbstractMetadataNode::set_status(std::string key, bool flag, int number) {
    status[group.empty() ? std::move(key) : group + ":" + key] = {flag, number};
}

void AbstractMetadataNode::set_status(const wchar_t* first, const wchar_t* second, bool flag, int number) {
    set_status({String(first).ToUtf8(), String(second).ToUtf8()}, flag, number);
}

void AbstractMetadataNode::set_status(const std::vector<std::string>& parts, bool flag, int number) {
    status[join(parts)] = {flag, number};
}

}

}
