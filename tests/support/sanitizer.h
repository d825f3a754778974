#pragma once
// A build with a sanitizer takes many times the memory and the time, and its own tables are beyond any limit of memory.

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool has_sanitizer = true;
#else
constexpr bool has_sanitizer = false;
#endif
