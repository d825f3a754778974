#pragma once
// Picture files as planar lines from top to bottom, at their own size.

#include "kxlib/items/job.h"
#include "kxlib/raster/scanlinebuf.h"
#include "kxlib/threads/abort.h"

#include <memory>
#include <span>
#include <string>
#include <vector>

struct PICTURE {
    SCANLINEBUF format;  // of a line, alpha included; without pixels
    unsigned height = 0;
    double x_resolution = 0, y_resolution = 0;  // dots per inch; 0: the file names none
    unsigned orientation = 1;                   // 1 to 8, as in TIFF; 1: the lines are upright
    SEPTYPE type = SEP_RGB;                     // SEP_NONE: separations, one plate for each of `colours`
    std::vector<CMYKCOLOUR> colours;
    std::vector<unsigned char> icc_profile;
};

class PICTUREFILE {
public:
    virtual ~PICTUREFILE() = default;
    virtual int next(PICTURE&) = 0;             // 0 a picture, 1 no further one, -1 a failure that was logged
    virtual int readLine(SCANLINEBUF& to) = 0;  // the next one; non-zero: it is missing or damaged
};
std::unique_ptr<PICTUREFILE> openTiff(const std::string& path);  // null after logging
std::unique_ptr<PICTUREFILE> openJpeg(const std::string& path);
std::unique_ptr<PICTUREFILE> openPng(const std::string& path);
// The same pictures, turned and mirrored as their orientation says. Null for null.
std::unique_ptr<PICTUREFILE> turnUpright(std::unique_ptr<PICTUREFILE> file, const ABORTFLAG* abort);

constexpr unsigned WIDEST_PICTURE = 1 << 20;  // pixels, as in imaged-page files
constexpr unsigned HIGHEST_PICTURE = 1 << 24;

// What image editors note in the files of other formats: blocks "8BIM", id, name, length, data. Empty: there is none of
// that id.
std::span<const std::uint8_t> editorBlock(std::span<const std::uint8_t> blocks, unsigned id);
std::uint32_t bigEndian(const std::uint8_t* bytes, unsigned count);
