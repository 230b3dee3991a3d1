#pragma once
#include <string>
#include <string_view>

inline namespace tessarin {

// Text in the character encodings of other programs, by the names in files ("CP1251", "windows-1251", "ISO-8859-1"). An empty or unknown
// name leaves the text unchanged.
std::string fromEncoding(std::string_view text, const std::string& encoding);  // as UTF-8
bool toEncoding(std::string_view utf8, const std::string& encoding, std::string& text);  // false: the encoding lacks one of the characters

}
