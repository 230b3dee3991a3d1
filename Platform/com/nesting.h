#pragma once

inline namespace tessarin {

// How deep documents, sets and lists may hold one another. What comes from outside, or holds itself, must not exhaust the stack.
inline constexpr int NestingLimit = 256;

}
