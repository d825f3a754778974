#pragma once
// Picture files as planar lines from top to bottom, at their own size. Only images.decode reads them, in a process of
// its own for each file.

#include "kxlib/items/job.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/raster/scanlinebuf.h"

#include <memory>
#include <span>
#include <string>
#include <vector>

struct PICTURE {
    SCANLINEBUF format;  // of a line, alpha included; without pixels
    unsigned height = 0;
    double x_resolution = 0, y_resolution = 0;  // dots per inch; 0: the file names none
    unsigned orientation = 1;                   // 1 to 8, as in TIFF; 1: the lines are upright
    bool black_and_white = false;               // line art of type SEP_GREY: nothing in between
    SEPTYPE type = SEP_RGB;                     // SEP_NONE: separations, one plate for each of `colours`
    std::vector<CMYKCOLOUR> colours;
    std::vector<unsigned char> icc_profile;
};

// How a picture reaches the server: this, its colours and profile as an item of TYPE_RIPJOBPAGE, then its lines.
struct PICTUREHEAD {
    std::uint32_t width = 0, height = 0, bits = 0, channels = 0, flags = 0;  // width 0: there is no further picture
    std::uint32_t type = SEP_NONE, black_and_white = 0;
    std::uint32_t item_size = 0;
    double x_resolution = 0, y_resolution = 0;
};

class PICTUREFILE {
public:
    virtual ~PICTUREFILE() = default;
    virtual int next(PICTURE&) = 0;             // 0 a picture, 1 no further one, -1 a failure that was logged
    virtual int skip() { return 1; }            // as next(), for a picture that nobody wants; most files have only one
    virtual int readLine(SCANLINEBUF& to) = 0;  // the next one; non-zero: it is missing or damaged
};
std::unique_ptr<PICTUREFILE> openTiff(const std::string& path);  // null after logging
std::unique_ptr<PICTUREFILE> openJpeg(const std::string& path);
std::unique_ptr<PICTUREFILE> openPng(const std::string& path);
// The same pictures, turned and mirrored as their orientation says. Null for null.
std::unique_ptr<PICTUREFILE> turnUpright(std::unique_ptr<PICTUREFILE> file);

// Programs that know no resolution write 1 dpi, which nobody means.
constexpr double LEAST_RESOLUTION = 2;

// The orientation as cameras and editors note it in a small TIFF directory, and the resolution unless it is known.
// Cameras write 72 dpi without knowing, so these count as none, also where the file repeats them as its own.
void readCameraNotes(std::span<const std::uint8_t> directory, PICTURE&);

// What image editors note in the files of other formats: blocks "8BIM", id, name, length, data. Empty: there is none of
// that id.
std::span<const std::uint8_t> editorBlock(std::span<const std::uint8_t> blocks, unsigned id);
std::uint32_t bigEndian(const std::uint8_t* bytes, unsigned count);
