/*
 * Copies the planes of each line from the order of the job's paper profile into the order of the
 * driver's default one. open pairs the bands of both profiles by type and notes for each output
 * ink where its planes start and how many there are; ReadScanline then copies these runs one after
 * another. The reordered profile becomes the stage's paper_profile, so that bands and planes stay
 * in step.
 */
#include "kxlib/log/log.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/stages/stages.h"

#include <algorithm>

namespace {

// Brings the planes of an N-colour page into the order in which the driver has its inks.
class InkOrder final : public PURESTAGE {
public:
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned) const override
    {
        const std::size_t plane = input.bytes_per_plane_line();
        std::uint8_t* to = output.pixels;
        // copy_n returns the end of what it wrote, so the runs follow each other without gaps.
        for (const PLATE& plate : plates_) to = std::copy_n(input.plane(plate.first), plate.planes * plane, to);
        return scanlinebufHaveAlpha(input) ? scanlinebufCopyAlpha(output, input) : 0;
    }

    bool open(PAGESETUP& pagesetup)
    {
        const auto driver = CreatePrinterDriverObject(pagesetup);
        if (!driver) return false;
        PAGESETUP without = pagesetup;
        // Changed in a copy, so that the caller's set-up keeps its key.
        without.paper_profile_key = {};
        const auto own = GetPaperProfileFromOutputDriver(*driver, pagesetup, input.bits);
        auto ordered = GetPaperProfileFromOutputDriver(*driver, without, input.bits);
        if (!own || !ordered) return false;
        if (own->bands.size() != ordered->bands.size()) {
            KXLOG(LOG_LEVEL_ERROR,
                  "Number of plates in paper profile is not the same as the default for the outputdriver");
            return false;
        }
        const bool screened = input.bits < 8;
        // A band can be taken once, so two bands of the same type pair up in the order in which
        // they stand.
        std::vector<bool> taken(own->bands.size());
        unsigned planes = 0;
        for (std::size_t i = 0; i < ordered->bands.size(); ++i) {
            std::size_t place = 0;
            unsigned first = 0;
            // first grows by the planes of the bands passed over. With screened bands of 2, 1 and
            // 2 bits the third starts at plane 3; at 8 bits it starts at plane 2.
            for (; place < own->bands.size(); first += screened ? own->bands[place].bits : 1, ++place)
                if (!taken[place] && own->bands[place].band_type == ordered->bands[i].band_type) break;
            if (place == own->bands.size()) {
                KXLOG(LOG_LEVEL_ERROR, "Printer ink for plate %u could not be found in paperprofile",
                      static_cast<unsigned>(i));
                return false;
            }
            taken[place] = true;
            ordered->bands[i] = own->bands[place];
            plates_.push_back({first, screened ? own->bands[place].bits : 1u});
            planes += plates_.back().planes;
        }
        const unsigned alpha = scanlinebufHaveAlpha(input);
        // Alpha is counted apart: 4 inks of 8 bits with alpha need 5 channels. ReadScanline
        // doesn't check again, so a mismatch has to end here.
        if (!planes || planes + alpha != input.channels) {
            KXLOG(LOG_LEVEL_ERROR, "Job contains %u planes, the printer takes %u", input.channels - alpha, planes);
            return false;
        }
        paper_profile = std::move(ordered);
        return true;
    }

private:
    struct PLATE {
        unsigned first, planes;
    };
    std::vector<PLATE> plates_;  // in the driver's order
};

}  // namespace

STAGE_INIT(NColourShuffleInit)
{
    auto stage = std::make_unique<InkOrder>();
    CopyRenderPipelineParameters(*stage, producer);
    return stage->open(pagesetup) ? std::move(stage) : nullptr;
}
