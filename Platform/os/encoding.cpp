/*
 * Recodes text between UTF-8 and a named encoding with GDAL's CPLRecode; both directions share
 * recode, which returns ASCII text as it is.
 */
#include "os/encoding.h"
#include <algorithm>
#include <cpl_conv.h>
#include <cpl_string.h>
#include "os/gdalDrivers.h"

inline namespace tessarin {

namespace {

std::string recode(std::string_view text, const char* from, const char* to) {
    if (!*from || !*to || std::all_of(text.begin(), text.end(), [](char letter) { return uint8_t(letter) < 0x80; }))  // nearly all texts
        return std::string(text);
    const QuietErrors quiet;
    // CPLRecode allocates its result, so it is copied into a string before CPLFree.
    char* const result = CPLRecode(std::string(text).c_str(), from, to);
    const std::string copy = result;
    CPLFree(result);
    return copy;
}

}

std::string fromEncoding(std::string_view text, const std::string& encoding) { return recode(text, encoding.c_str(), CPL_ENC_UTF8); }

bool toEncoding(std::string_view utf8, const std::string& encoding, std::string& text) {
    std::string result = recode(utf8, CPL_ENC_UTF8, encoding.c_str());
    // A character that the encoding lacks does not survive the way there and back, so the texts
    // differ.
    const bool isLossless = fromEncoding(result, encoding) == utf8;  // utf8 may refer to `text`
    text = std::move(result);
    return isLossless;
}

}
