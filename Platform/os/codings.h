#pragma once
#include <string>
#include <string_view>

inline namespace tessarin {

// Texts in the codings of other programs, by the names that files give them ("CP1251", "windows-1251", "ISO-8859-1"). An empty or unknown
// name changes nothing.
std::string fromCoding(std::string_view text, const std::string& coding);  // as UTF-8
bool toCoding(std::string_view utf8, const std::string& coding, std::string& text);  // false: the coding lacks one of the letters

}
