/*
 * Draws numbers straight from getrandom, without a generator or state of its own, and forms
 * doubles and UUIDs from them.
 */
#include "kxlib/system/random.h"

#include <cstdio>
#include <random>
#include <sys/random.h>

template <class Number> static Number drawn()
{
    Number number;
    // So few bytes are never cut short once the system's source is ready, which getrandom waits for.
    while (::getrandom(&number, sizeof number, 0) != sizeof number) {}
    return number;
}

std::uint32_t KX_random32() { return drawn<std::uint32_t>(); }
std::uint64_t KX_random64() { return drawn<std::uint64_t>(); }

double KX_randomDoubleInRange(double low, double high)
{
    // A double holds 53 bits exactly. Dividing by the largest such number makes both ends
    // possible: for 0 to 10, a draw of 0 gives 0 and the highest gives 10.
    return low + (high - low) * (static_cast<double>(KX_random64() >> 11) / static_cast<double>((1ull << 53) - 1));
}

std::string KX_UUIDgen()
{
    const std::uint64_t a = KX_random64(), b = KX_random64();
    char text[37];
    // The fixed 4 is the version; 0x8000 with 14 random bits makes the fourth group begin with 8,
    // 9, a or b.
    std::snprintf(text, sizeof text, "%08x-%04x-4%03x-%04x-%012llx", static_cast<unsigned>(a >> 32),
                  static_cast<unsigned>(a >> 16 & 0xffff), static_cast<unsigned>(a & 0xfff),
                  static_cast<unsigned>(0x8000 | (b >> 48 & 0x3fff)),
                  static_cast<unsigned long long>(b & 0xffffffffffff));
    return text;
}
