#pragma once
// The pages of a print file as pictures, whatever printer the file is for.

#include <functional>
#include <string>
#include <vector>

struct PRINTEDPAGE {
    unsigned width = 0, height = 0, planes = 1;
    // Of an ink or a colour component, from 0 for bare paper to 1.
    std::function<double(unsigned plane, unsigned x, unsigned y)> ink;

    double darkness(unsigned x, unsigned y) const;  // that of its most covered plane
};
using PRINTEDPAGES = std::vector<PRINTEDPAGE>;

// Each throws when the file is none of its printer's.
PRINTEDPAGES readEscp2Pages(const std::string& file);  // without what lies beyond the bottom margin that it tells
PRINTEDPAGES readEscprPages(const std::string& file);  // the printable area; backs as they are read
PRINTEDPAGES readOkiPages(const std::string& file);
PRINTEDPAGES readIvecPages(const std::string& file);
PRINTEDPAGES readGaroPages(const std::string& file);
PRINTEDPAGES readFlatbedPages(const std::string& file);  // of a printer with cyan, magenta, yellow and black
PRINTEDPAGES readPamPages(const std::string& file);      // what the stand-ins of makers' modules write

// Rows of `planes` samples of 8 bits a pixel, where 255 is paper.
PRINTEDPAGE pageOfPixels(std::vector<std::string> rows, unsigned planes);

// The middle of the first and the last stretch of ink on the middle lines, in pixels: of the lines of a frame.
struct INKFRAME {
    double left = -1, top = -1, right = -1, bottom = -1;
};
INKFRAME frameOn(const PRINTEDPAGE& page);
INKFRAME frameAround(const PRINTEDPAGE& page, unsigned x, unsigned y);  // on the lines through that pixel

// The mean of each plane's ink in a square, given by its middle and half its side in pixels.
std::vector<double> inksAt(const PRINTEDPAGE& page, double x, double y, double reach);
