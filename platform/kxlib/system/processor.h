#pragma once
// Some loops have faster forms for AVX2 and AVX-512. Processors other than x86-64 have neither: there CMake leaves out
// the files of these forms, and this tells so to the code that chooses between the forms.

#ifdef __x86_64__
#define KX_FOR(set) [[gnu::target(set)]]
constexpr bool kx_has_faster_forms = true;
#else
#define KX_FOR(set)
#define __builtin_cpu_init()
#define __builtin_cpu_supports(set) false
constexpr bool kx_has_faster_forms = false;
#endif
