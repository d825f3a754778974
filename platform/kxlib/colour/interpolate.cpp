/*
 * Replaces a costly colour chain by a grid of its answers. TableInterpolatorInit settles the
 * grid's size, then gets the grid from the cache or has it filled through the chain;
 * TableInterpolatorConvertRect interpolates lines in it. Interpolators with the same cache name
 * can share one grid, which is const and held by shared pointers.
 */
#include "kxlib/colour/interpolate.h"

#include "kxlib/colour/grid.h"
#include "kxlib/log/log.h"

#include <algorithm>
#include <string>
#include <vector>

class TABLEINTERPOLATOR {
public:
    std::shared_ptr<const GRID> grid;
};
void std::default_delete<TABLEINTERPOLATOR>::operator()(TABLEINTERPOLATOR* table) const { delete table; }

std::unique_ptr<TABLEINTERPOLATOR> TableInterpolatorInit(unsigned inputs, unsigned outputs, unsigned grid,
                                                         unsigned bits, const CHAIN& chain, const std::string& key,
                                                         std::uint64_t content)
{
    const unsigned points = fittingPoints(inputs, outputs, grid);
    if (!points || (bits != 8 && bits != 16)) {
        KXLOG(LOG_LEVEL_ERROR, "No table of %u inputs, %u outputs and %u bits fits", inputs, outputs, bits);
        return nullptr;
    }
    // The chain works at the table's depth; the grid is filled at 16 bits.
    const auto sample = [&](const std::uint16_t* from, std::uint16_t* to, unsigned pixels) {
        if (bits == 16) return chain(from, to, pixels);
        std::vector<std::uint8_t> narrow(std::size_t{pixels} * inputs), answer(std::size_t{pixels} * outputs);
        for (std::size_t i = 0; i < narrow.size(); ++i) narrow[i] = static_cast<std::uint8_t>(from[i] >> 8);
        const int result = chain(narrow.data(), answer.data(), pixels);
        for (std::size_t i = 0; i < answer.size(); ++i) to[i] = static_cast<std::uint16_t>(answer[i] * 257);
        return result;
    };
    // Both lambdas hold references to this call's arguments, so they must not be kept after it
    // returns.
    const auto make = [&] { return makeGrid(inputs, outputs, points, bits, sample); };
    std::string name = "table " + std::to_string(inputs);
    // The name uses the points that fit and not the number asked for, so requests that end at the
    // same size share a table. The free text of `key` comes last, where it cannot be confused with
    // the numbers.
    for (const std::uint64_t number : {std::uint64_t{outputs}, std::uint64_t{points}, std::uint64_t{bits}, content})
        name += ' ' + std::to_string(number);
    std::shared_ptr<const GRID> table = cachedGrid(name + ' ' + key, make);
    // No second message here: a null grid is simply passed on to the caller.
    if (!table) return nullptr;
    return std::unique_ptr<TABLEINTERPOLATOR>(new TABLEINTERPOLATOR{std::move(table)});
}

int TableInterpolatorConvertRect(const TABLEINTERPOLATOR& table, const void* from, std::size_t from_plane, void* to,
                                 std::size_t to_plane, unsigned width)
{
    convertLine(*table.grid, from, from_plane, to, to_plane, width);
    // Interpolating has no failure to report, so the result is 0 in every case.
    return 0;
}
