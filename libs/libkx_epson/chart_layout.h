#pragma once
// Where chart and label lie on the sheet: what is drawn, and what the measuring library is told of it.

#include "libs/libkx_epson/spectroproofer.h"

#include "kits/epson-accel/epson_accel.h"

namespace epson {

inline constexpr const char* INSTRUMENT_NAME = "Epson SpectroProofer ILS30";

// The label's left edge in pixels of the chart page, its top in 1/100 mm of the sheet, and the lines that follow it.
struct LABELPLACE {
    unsigned x = 0;
    int top = 0;
    unsigned blank_lines = 0;
};

class CHARTLAYOUT {
public:
    // It borrows the printer, the job and its pages.
    CHARTLAYOUT(const SPECTROPROOFER& printer, const MEASURINGOPTIONS& options, const KXJOB& job,
                const CHARTPAGES& pages);

    bool printsLabel() const { return label_; }
    SPECTRO_ILLUMINATION_CONDITION illumination() const { return illumination_; }

    int rows() const;  // of patches

    ACCELDOCUMENT document(int handle) const;
    std::unique_ptr<ACCELMEASUREMENT> measurement() const;
    std::vector<ACCELSEGMENT> dryingSegments() const;
    LABELPLACE labelPlace(unsigned label_height) const;

private:
    int firstRowMiddle() const;
    bool labelFitsBeside() const;

    const SPECTROPROOFER& printer_;
    const KXJOB& job_;
    const RIPJOBPAGE& chart_;
    const RIPJOBPAGE& print_;
    bool label_ = false;
    SPECTRO_ILLUMINATION_CONDITION illumination_ = SPECTRO_M0;
    int drying_time_ = 0;  // seconds
    double skipped_ = 0;   // millimetres at the head of the page
};

}  // namespace epson
