// An instrument for the tests of this folder. Its patches are an inch wide and high.

#include "kxlib/draw/chart.h"
#include "kxlib/plugins/instrument.h"

std::optional<SPECTROPHOTOMETERINFO> SpectrophotometerGetInfo() { return SPECTROPHOTOMETERINFO{"Heron", "1"}; }

// Places the patches row by row, in millimetres: with 4 in a row, patch 5 lies at 25.4, 25.4.
// `patches_per_row` must not be 0 when there are colours. Without a frame the loop is skipped and
// the result is null.
std::unique_ptr<KXPAINTER> SpectrophotometerGetComboColourChart(const USERGUI*,
                                                                const std::vector<KXCOMBOCOLOUR>& colours,
                                                                unsigned patches_per_row, SPECTROREADMODE,
                                                                bool one_plane)
{
    const auto frame = CHARTFRAME::create(colours, one_plane);
    for (unsigned i = 0; frame && i < colours.size(); ++i)
        frame->patch(colours[i], i % patches_per_row * 25.4, i / patches_per_row * 25.4, 25.4, 25.4);
    return frame ? frame->finish() : nullptr;
}
