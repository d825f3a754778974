#pragma once

#include "kxlib/raster/scanlinebuf.h"

#include <functional>
#include <memory>
#include <vector>

using READLINE = std::function<int(SCANLINEBUF&, unsigned line)>;

// Area average when reducing, linear when enlarging, each direction on its own; alpha and colour averaged
// premultiplied. Ordered. Push form: whoever has the lines feeds them, and gets the output lines that have become
// complete.
class RESAMPLER {
public:
    struct SETUP {
        unsigned source_width = 0, source_height = 0, width = 0, height = 0;
        SCANLINEBUF format = {};  // depth, channels, fill and alpha of the output
        bool quick = false;       // one source line for each output line
        double blur = 0;          // least width of the filter, in source pixels
    };
    explicit RESAMPLER(const SETUP&);
    bool needs(unsigned line) const;              // false: the line may be left out
    int put(const SCANLINEBUF&, unsigned line);   // any depth; in order, gaps only where needs() is false
    bool get(SCANLINEBUF& out);                   // the next output line, once it is complete
    int pull(SCANLINEBUF& out, const READLINE&);  // the same, reading what it takes

private:
    // The neighbouring samples that one output is made of.
    struct SPAN {
        unsigned first = 0;
        std::vector<float> weights;       // they add up to 1
        std::vector<std::int16_t> parts;  // the same, of 256
    };
    // One direction of the scaling.
    struct AXIS {
        unsigned source, target;
        double blur;
        bool single;  // one sample for each output
        unsigned firstOf(unsigned output) const;
        void spanOf(unsigned output, SPAN& span) const;
    };
    // The spans of all columns. Those of the rows are made as they are needed, since a page may have millions.
    struct COLUMNS {
        explicit COLUMNS(const AXIS&);
        std::vector<unsigned> first;
        unsigned most = 1, taps = 4;  // the longest span; the distance from a column's weights to the next one's
        std::vector<float> weights;
        std::vector<std::int16_t> parts;
    };
    // An output line before its columns are made.
    struct ROW {
        SPAN span;
        std::vector<float> sums;
        std::vector<std::uint16_t> whole_sums;
    };
    void filter(const ROW& row, SCANLINEBUF& result) const;

    SETUP setup_;
    COLUMNS columns_;
    AXIS rows_;
    bool whole_numbers_;                // bytes need no fractions, unless they must be premultiplied
    std::vector<ROW> waiting_, spare_;  // begun, in order; given back
    unsigned next_in_ = 0, next_out_ = 0, begun_ = 0;
};
// Null after logging: a size is 0, or the lines are stretched so far that too many would be in work at a time.
std::unique_ptr<RESAMPLER> resampleInit(const RESAMPLER::SETUP&);

// Pull form; hands on the reader's result. The reader gets a line of the output's depth; it may set the depth of what
// it fills in, or point the line at pixels of its own.
int resampleGetNextScanline(RESAMPLER&, SCANLINEBUF& out, const READLINE&);
