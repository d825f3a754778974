#pragma once
// A calibration-check chart that is printed with a job: below its page, or alone.

#include "kxlib/draw/calcheck.h"
#include "shared/render/colour/colourspace.h"

#include <memory>
#include <optional>

struct CHARTPLACE {  // pixels of the page
    unsigned y = 0, width = 0, height = 0;
};

// The chart of the page set-up, with the job's spots where it wants them. Empty after logging.
std::optional<CALCHECKCHART> chartOf(const KXJOB& job, const PAGESETUP& pagesetup);

// Enters the chart in the job, for whoever measures it. Warns if the sheet cuts it off.
void listChart(KXJOB& job, const PAGESETUP& pagesetup, const RENDEROBJECT& page, CALCHECKCHART chart, CHARTPLACE place);

// The way of colours from `producer` to the inks, for a page or for a chart that stands alone.
std::unique_ptr<COLOURSPACEOBJECT> createColoursOf(RENDEROBJECT& stage, const RENDEROBJECT& producer, const KXJOB& job,
                                                   PAGESETUP& pagesetup);

// A chart of device colours below a page has a way of its own to the inks: its numbers belong to the profiles of the
// page set-up, whatever the document brings. Any thread may read its lines.
class DEVICECHART {
public:
    // Null after logging.
    static std::unique_ptr<DEVICECHART> open(const RENDEROBJECT& page, KXJOB& job, PAGESETUP pagesetup);
    DEVICECHART() = default;
    DEVICECHART(const DEVICECHART&) = delete;
    ~DEVICECHART();
    unsigned width() const { return source_.width; }
    unsigned height() const { return source_.height; }
    int readLine(SCANLINEBUF& to, unsigned line) const;  // as wide as the chart

private:
    void* reader_ = nullptr;
    RENDEROBJECT source_;
    std::unique_ptr<COLOURSPACEOBJECT> colours_;
};
