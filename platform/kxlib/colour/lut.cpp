/*
 * Sends 8-bit or 16-bit samples through lookup tables, and builds and combines the curves that
 * hold them. A curve may have a table at one depth only; curveTable derives the other when it is
 * asked for and keeps it in the curve. It gives null for an identity, which applyLUT takes as a
 * plain copy and mergeLUTs as nothing to do. Since both depths describe one curve, a merge has to
 * drop the depth it did not update.
 */
#include "kxlib/colour/lut.h"

#include "kxlib/colour/grid.h"
#include "kxlib/log/log.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

template <class Sample> void apply(const Sample* from, Sample* to, unsigned pixels, const Sample* __restrict table)
{
    for (unsigned x = 0; x < pixels; ++x) to[x] = table[from[x]];
}

// An empty table passes as the identity, so callers check the size first.
template <class Sample> bool isIdentity(const std::vector<Sample>& table)
{
    for (std::size_t i = 0; i < table.size(); ++i)
        if (table[i] != i) return false;
    return true;
}

void widen(KXDOTGAINCURVE& curve)
{
    curve.table16.resize(65536);
    for (unsigned v = 0; v < 65536; ++v) {
        // Each 8-bit step spans 257 words. For v = 25828, i is 100 and rest 128; entries 50 and 51
        // then give 50 * 257 + 128 = 12978. At v = 65535 i is 255, and the min keeps the index
        // inside the table.
        const unsigned i = v / 257, rest = v % 257, low = curve.table[i] * 257u,
                       high = curve.table[std::min(i + 1, 255u)] * 257u;
        curve.table16[v] = static_cast<std::uint16_t>((low * (257 - rest) + high * rest + 128) / 257);
    }
}

}  // namespace

void applyLUT(const void* from, void* to, unsigned pixels, const void* table, unsigned bits)
{
    if (!table) {
        // The two buffers may overlap, which memcpy would not allow.
        if (from != to) std::memmove(to, from, std::size_t{pixels} * (bits == 16 ? 2 : 1));
    } else if (bits == 16) {
        apply(static_cast<const std::uint16_t*>(from), static_cast<std::uint16_t*>(to), pixels,
              static_cast<const std::uint16_t*>(table));
    } else {
        fastestKernels().look_up(static_cast<const std::uint8_t*>(from), static_cast<std::uint8_t*>(to), pixels,
                                 static_cast<const std::uint8_t*>(table));
    }
}

// The pointer leads into the curve's own vector, so it lasts only until that table is changed or
// the curve goes away.
const void* curveTable(KXDOTGAINCURVE& curve, unsigned bits)
{
    if (bits == 16) {
        if (curve.table16.size() != 65536) {
            if (curve.table.size() != 256 || isIdentity(curve.table)) return nullptr;
            widen(curve);
        }
        return isIdentity(curve.table16) ? nullptr : curve.table16.data();
    }
    if (curve.table.size() != 256) {
        if (curve.table16.size() != 65536) return nullptr;
        // Takes every 257th word and rounds it to the nearest byte: 65535 becomes 255.
        curve.table.resize(256);
        for (unsigned v = 0; v < 256; ++v)
            curve.table[v] = static_cast<std::uint8_t>((curve.table16[v * 257] + 128) / 257);
    }
    return isIdentity(curve.table) ? nullptr : curve.table.data();
}

int mergeLUTs(KXDOTGAINCURVE& first, const KXDOTGAINCURVE& then, unsigned bits)
{
    if (bits != 8 && bits != 16) {
        KXLOG(LOG_LEVEL_ERROR, "A curve has 8 or 16 bits, not %u", bits);
        return -1;
    }
    // A copy, because curveTable may add a table and `then` is const. It also lets a curve be
    // merged with itself.
    KXDOTGAINCURVE second = then;
    const void* const table = curveTable(second, bits);
    if (!table) return 0;
    if (!curveTable(first, bits)) {  // the identity, or nothing at all
        if (bits == 16) first.table16 = second.table16;
        else first.table = second.table;
    } else if (bits == 16) {
        // In place works because each entry is read before it is overwritten and depends on no
        // other entry of `first`.
        apply(first.table16.data(), first.table16.data(), 65536, second.table16.data());
    } else {
        apply(first.table.data(), first.table.data(), 256, second.table.data());
    }
    (bits == 16 ? first.table.clear() : first.table16.clear());  // it would tell of the curve before
    return 0;
}

KXDOTGAINCURVE createLinearLUT(unsigned bits, double percent)
{
    KXDOTGAINCURVE curve;
    // Percentages outside 0 to 100 are clamped. At 50 percent 255 gives 127.5, which lround takes
    // up to 128.
    const double part = std::clamp(percent, 0.0, 100.0) / 100;
    if (bits == 16) {
        curve.table16.resize(65536);
        for (unsigned v = 0; v < 65536; ++v) curve.table16[v] = static_cast<std::uint16_t>(std::lround(v * part));
    } else {
        curve.table.resize(256);
        for (unsigned v = 0; v < 256; ++v) curve.table[v] = static_cast<std::uint8_t>(std::lround(v * part));
    }
    return curve;
}
