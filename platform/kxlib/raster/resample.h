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
    struct FILTER {  // what one direction's outputs take from the source
        FILTER(unsigned source, unsigned target, double blur, bool single);
        std::vector<unsigned> first, count;  // of each output: the samples that it is made of
        unsigned most = 1, taps = 4;      // the largest count; the distance from an output's weights to the next one's
        std::vector<float> weights;       // those of an output add up to 1
        std::vector<std::int16_t> parts;  // the same, of 256
    };
    // an output line before its columns are made
    struct ROW {
        unsigned number = 0;
        std::vector<float> sums;
        std::vector<std::uint16_t> whole_sums;
    };
    void filter(const ROW& row, SCANLINEBUF& result) const;

    SETUP setup_;
    FILTER columns_, rows_;
    bool whole_numbers_;                // bytes need no fractions, unless they must be premultiplied
    std::vector<ROW> waiting_, spare_;  // begun, in order; given back
    unsigned next_in_ = 0, next_out_ = 0, begun_ = 0;
};
std::unique_ptr<RESAMPLER> resampleInit(const RESAMPLER::SETUP&);  // null: a size is 0

// Pull form; hands on the reader's result. The reader gets a line of the output's depth; it may set the depth of what
// it fills in, or point the line at pixels of its own.
int resampleGetNextScanline(RESAMPLER&, SCANLINEBUF& out, const READLINE&);
