#pragma once
// Charts by which a printer is checked: printed below a page or alone, measured, and judged.

#include "kxlib/draw/calcheck.h"
#include "kxlib/draw/painter.h"
#include "kxlib/items/job.h"
#include "kxlib/plugins/input_filter.h"

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class CHECKCHART {  // an L*a*b* chart at a resolution; any line, pure
public:
    CHECKCHART(const KXPAINTER& chart, double x_resolution, double y_resolution);
    unsigned width() const { return raster_.width(); }
    unsigned height() const { return raster_.height(); }
    // three codes a pixel, as KXCMSLabToLine takes them; 0: nothing is painted
    void readLine(unsigned* lab, unsigned line) const;

private:
    PAINTERRASTER raster_;
};

class CHECKCHARTLABEL {  // what came of a measurement, to be printed beside the chart; any line, pure
public:
    CHECKCHARTLABEL(const KXPAINTER& label, double x_resolution, double y_resolution);
    unsigned width() const { return raster_.width(); }
    unsigned height() const { return raster_.height(); }
    void readLine(std::uint8_t* grey, unsigned line) const;  // 0 is black
private:
    PAINTERRASTER raster_;
};

// Loads the measuring plug-in that the page set-up names and has it lay out the chart: whoever measures a chart draws
// it.
std::unique_ptr<KXPAINTER> paintCheckchart(const CALCHECKCHART&, const PAGESETUP&, unsigned job_id);

std::unique_ptr<CHECKCHART> CheckchartInit(const CALCHECKCHART&, const PAGESETUP&, unsigned job_id, double xdpi,
                                           double ydpi);

// At most 130 mm wide and 38 mm high: chart, date, instrument, score, delta table, "PASS" or "FAIL".
std::unique_ptr<CHECKCHARTLABEL> CheckchartLabelInit(const CALCHECKCHART&, const CALCHECKRESULTS&, const PAGESETUP&,
                                                     double xdpi, double ydpi);

// `to`: the black plane, from the label's place on. Inks get 255 - grey, at 8 or 16 bits; light gets the grey in all
// three planes; a screened plate gets a dot below 128, in each of its bit planes.
void CheckchartLabelConvertScanline(void* to, const std::uint8_t* grey, unsigned width, unsigned bytes_per_plane_line,
                                    SERVER_COLOURSPACE, bool screened, unsigned bits);

// The device-colour chart of the page set-up as a page.
void* calcheckChart_InputFilterOpen(KXJOB& job, PAGESETUP& pagesetup, INPUTFILTER* filter, InputFilterObject& object,
                                    double x_resolution, double y_resolution);
int calcheckChart_InputFilterGetNextPageInfo(void* handle, KXJOB& job, PAGESETUP& pagesetup, InputFilterObject& object,
                                             RIPJOBPAGE& page);
int calcheckChart_InputFilterReadScanline(void* handle, SCANLINEBUF& line, unsigned number);
void calcheckChart_InputFilterClose(void* handle);

// Patches are paired in order; empty when the counts differ. Delta E by the chart's formula, delta H and delta Ch: the
// mean of each kind of patch, average, maximum, deviation. The score is the share of patches within the tolerance of a
// single one, in percent.
std::optional<CALCHECKRESULTS> calcheckResults(const CALCHECKCHART&, const std::vector<KXCOMBOCOLOUR>& measured,
                                               std::string_view instrument, SPECTRO_ILLUMINATION_CONDITION);

// Cyan, magenta, yellow, black, gray, paper: whether the chart has patches of that kind.
std::array<bool, 6> hasPatchTypes(const CALCHECKCHART&);

// Against the record's own tolerances; a tolerance of 0 judges nothing. All records present pass.
bool calcheckDeltaPasses(const CALCHECKDELTAS&);
bool calcheckPasses(const CALCHECKRESULTS&);

// 48 L*a*b* patches: paper, solids and tints of C, M, Y, K, R, G, B, grey steps.
CALCHECKCHART getDefaultCheckchart();

// Adds the imaged page's spots with L*a*b* that the chart lacks.
int CheckchartAppendSpotsFromKXJOB(CALCHECKCHART&, const KXJOB&, const PAGESETUP&);
// Measured colours, as they look beside the paper of that profile.
void coloursToRelative(std::vector<KXCOMBOCOLOUR>&, const std::string& output_profile);
