#pragma once

inline namespace tessarin {

// Maximum nesting depth of documents, property sets and lists. Neither untrusted input nor cycles may exhaust the stack.
inline constexpr int NestingLimit = 256;

}
