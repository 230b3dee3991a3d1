// Lets GoogleTest print strings.
#pragma once
#include <ostream>
#include "platform.h"

inline namespace tessarin {

// GoogleTest finds these overloads by argument-dependent lookup, hence their place in this
// namespace.
inline void PrintTo(const String& text, std::ostream* out) { *out << '"' << text.ToUtf8() << '"'; }
inline void PrintTo(const BString& text, std::ostream* out) { PrintTo(String(text), out); }

}
