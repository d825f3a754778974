#pragma once

#include "kxlib/draw/calcheck.h"
#include "kxlib/draw/painter.h"
#include "kxlib/items/attached.h"
#include "kxlib/items/job.h"
#include "kxlib/plugins/input_filter.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class CHECKCHART {
public:
    CHECKCHART(const KXPAINTER& chart, double x_resolution, double y_resolution, PEN paper);
    unsigned width() const, height() const;
    void readLine(unsigned* lab, unsigned line) const;
private:
    PAINTERRASTER raster_;
};
class CHECKCHARTLABEL {
public:
    CHECKCHARTLABEL(const KXPAINTER& label, double x_resolution, double y_resolution);
    unsigned width() const, height() const;
    void readLine(std::uint8_t* grey, unsigned line) const;
private:
    PAINTERRASTER raster_;
};

// Loads the measuring plug-in that the page set-up names and has it lay out the chart: whoever measures a chart draws it.
std::unique_ptr<KXPAINTER> paintCheckchart(const CALCHECKCHART&, const PAGESETUP&, unsigned job_id);

// An L*a*b* chart as chart lines for KXCMSLabToLine; a failure shows in Init only.
std::unique_ptr<CHECKCHART> CheckchartInit(const CALCHECKCHART&, const PAGESETUP&, unsigned job_id, double xdpi, double ydpi);

// At most 130 mm wide and 38 mm high: chart, date, instrument, score, delta table
// "PASS" or "FAIL"; 0 is black.
std::unique_ptr<CHECKCHARTLABEL> CheckchartLabelInit(const CALCHECKCHART&, const CALCHECKRESULTS&, const PAGESETUP&, double xdpi, double ydpi);

// `to`: black plane plus x. Inks 255 - grey, 8 or 16 bits; light: grey into all three planes; screened: a dot below 128
// set in each of the plate's bit planes.
void CheckchartLabelConvertScanline(void* to, const std::uint8_t* grey, unsigned width, unsigned bytes_per_plane_line, SERVER_COLOURSPACE, bool screened, unsigned bits);

// A device-colour chart as a page.
void* calcheckChart_InputFilterOpen(KXJOB& job, PAGESETUP& pagesetup, INPUTFILTER* filter, InputFilterObject& object,
                                    double x_resolution, double y_resolution);
int   calcheckChart_InputFilterGetNextPageInfo(void* handle, KXJOB& job, PAGESETUP& pagesetup, InputFilterObject& object, RIPJOBPAGE& page);
int   calcheckChart_InputFilterReadScanline(void* handle, SCANLINEBUF& line, unsigned number);
void  calcheckChart_InputFilterClose(void* handle);

// Patches paired in order, empty when the counts differ. Delta E by the chart's formula, delta H, delta Ch: mean of
// each patch kind, average, maximum, deviation. Score: percent of patches within the tolerance of a single patch.
std::optional<CALCHECKRESULTS> calcheckResults(const CALCHECKCHART&, const std::vector<KXCOMBOCOLOUR>& measured, std::string_view instrument, SPECTRO_ILLUMINATION_CONDITION);

// Against the record's own tolerances; all records present pass. Set at measuring (paper, average, single patch): delta
// E 3, 2.5, 5 (CIE 1976: 3, 3, 6), delta H 0, 1.5, 0, delta Ch 0, 2, 0.
bool calcheckDeltaPasses(const CALCHECKDELTAS&);
bool calcheckPasses(const CALCHECKRESULTS&);

// 48 L*a*b* patches: paper, solids and half tones of C, M, Y, K, R, G, B, grey steps.
CALCHECKCHART getDefaultCheckchart();

// The imaged page's spots with L*a*b* that the chart lacks; values relative to the profile's paper.
int CheckchartAppendSpotsFromKXJOB(CALCHECKCHART&, const KXJOB&, const PAGESETUP&);
void CheckchartToRelative(CALCHECKCHART&, const std::string& output_profile);
