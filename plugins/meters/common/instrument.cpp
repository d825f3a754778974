/*
 * Keeps an instrument to one user at a time and passes readings to the host's callbacks, dropping
 * them if there is none.
 */
#include "plugins/meters/common/instrument.h"

namespace meters {

static std::atomic<bool> in_use;

// The exchange tests and claims in one step, so of two threads only one becomes the sole user.
SOLEUSE::SOLEUSE() : sole_(!in_use.exchange(true)) {}

SOLEUSE::~SOLEUSE()
{
    // A loser must not free the winner's claim.
    if (sole_) in_use = false;
}

void READ::report(const SPECTROMEASUREMENT& measurement) const
{
    if (measured) measured(user, measurement);
}

void DENSITYREAD::report(const std::array<double, 4>& cmyk) const
{
    const auto [cyan, magenta, yellow, black] = cmyk;
    SPECTRO_DENSITY reading{int(channel.load()), black, black, cyan, magenta, yellow};
    // A channel not listed here keeps black as its density.
    switch (reading.channel) {
    case 1:
    case 5: reading.density = cyan; break;
    case 2:
    case 7: reading.density = magenta; break;
    case 3: reading.density = yellow; break;
    }
    if (measured) measured(read.user, reading);
}

}  // namespace meters
