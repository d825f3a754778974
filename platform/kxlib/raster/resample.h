#pragma once

#include "kxlib/raster/scanlinebuf.h"

#include <functional>
#include <memory>

// Area average when reducing, linear when enlarging, each direction on its own; alpha and colour averaged premultiplied. Ordered.
// Push form: whoever has the lines feeds them. No task, ring or copy for a line: this is the form for previews.
class RESAMPLER {
public:
    struct SETUP {
        unsigned source_width = 0, source_height = 0, width = 0, height = 0;
        SCANLINEBUF format = {};         // depth, channels, fill and alpha of the output
        bool quick = false;              // one source line for each output line
        double blur = 0;                 // least width of the filter, in source pixels
    };
    bool needs(unsigned line) const;          // false: the line may be left out
    int  put(const SCANLINEBUF&, unsigned line);  // any depth; in order, gaps only where needs() is false
    bool get(SCANLINEBUF& out);          // the next output line, once it is complete
};
std::unique_ptr<RESAMPLER> resampleInit(const RESAMPLER::SETUP&);    // null: a size is 0
using READLINE = std::function<int(SCANLINEBUF&, unsigned line)>;
int resampleGetNextScanline(RESAMPLER&, SCANLINEBUF& out, const READLINE&);  // pull form; hands on the reader's result
