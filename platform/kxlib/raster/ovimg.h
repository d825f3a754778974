#pragma once
// The imaged-page file: tiles of single planes, compressed on all cores. A killed writer leaves a readable file.

#include "kxlib/colour/colours.h"
#include "kxlib/items/attached.h"
#include "kxlib/items/job.h"
#include "kxlib/raster/scanlinebuf.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

enum OVIMGTYPE : unsigned {
    OVIMG_TYPE_UNKNOWN = 0,
    OVIMG_TYPE_GREY = 1,
    OVIMG_TYPE_RGB = 2,
    OVIMG_TYPE_CMYK = 3,
    OVIMG_TYPE_SEPARATIONS = 4,
    OVIMG_TYPE_SIX_COLOUR = 6,
    OVIMG_TYPE_HEXACHROME = 7,
    OVIMG_TYPE_CMYKRGB = 8,
    OVIMG_TYPE_LAB = 9,
    OVIMG_TYPE_BLACK = 10,
    OVIMG_TYPE_NCOLOUR = 11  // plates of an RGB document or of a multicolour profile
};
enum : unsigned { OVIMG_COMPRESS_QUICK = 8, OVIMG_COMPRESS_NORMAL = 10, OVIMG_COMPRESS_PREVIEW = 13 };

enum OVIMGFIELD : unsigned {  // numbers of the header's fields in the file
    OVIMG_WIDTH = 1,
    OVIMG_HEIGHT = 2,
    OVIMG_COMPRESSION = 3,
    OVIMG_IMAGETYPE = 5,
    OVIMG_XRESOLUTION = 6,
    OVIMG_YRESOLUTION = 7,
    OVIMG_PLANAR = 8,
    OVIMG_SOFTWARE = 15,
    OVIMG_DOCUMENTNAME = 17,
    OVIMG_BITS = 19,
    OVIMG_PLATEBITS = 20,
    OVIMG_COLOURS = 21,
    OVIMG_COLOURCOUNT = 22,
    OVIMG_ICCPROFILE = 26,
    OVIMG_INTENT = 27,
    OVIMG_PUBLICATION = 28,
    OVIMG_SECTION = 29,
    OVIMG_PAGENUMBER = 30,
    OVIMG_INPUTFLAG = 33,
    OVIMG_ALPHA = 34,
};

constexpr unsigned OVIMG_WIDEST = 1U << 20, OVIMG_HIGHEST = 1U << 24;  // pixels, lines: no page is larger

struct OVIMGHEADER {
    unsigned width = 0, height = 0;  // pixels, lines
    unsigned compression = OVIMG_COMPRESS_NORMAL;
    OVIMGTYPE image_type = OVIMG_TYPE_UNKNOWN;
    double x_resolution = 0, y_resolution = 0;  // dpi
    unsigned planar = 1;                        // always 1: plane after plane
    std::string software;
    std::string document_name;                       // the job's name
    unsigned bits = 8;                               // per sample: 1, 8, 16
    std::vector<unsigned> plate_bits, plate_levels;  // screened pages only
    std::vector<CMYKCOLOUR> colours;                 // the plates' colours
    unsigned colour_count = 0;                       // planes without alpha
    KXSHAREDBYTES icc_profile;                       // embedded profile
    int intent = -1;
    std::string publication, section;
    unsigned page_number = 0;  // 0 = none
    unsigned input_flag = 0;   // INPUTFILTER_MARKS_PAGES of the filter that made the page
    unsigned alpha_flags = 0;  // SCANLINE_ALPHA and SCANLINE_PREMULTIPLIED of the lines
    bool tiled = false;        // not a field: the writer makes a tiled file
    bool mipmaps = false;  // not a field: the writer makes the smaller levels on its way, far cheaper than afterwards
};

unsigned OVIMG_Planes(const OVIMGHEADER&);     // of a line, alpha included; bit planes of screened pages
SCANLINEBUF OVIMG_Format(const OVIMGHEADER&);  // of its lines, without pixels
SERVER_COLOURSPACE colourspaceFromOVIMGImagetype(OVIMGTYPE);

// What every writer sets alike, with the compression and, unless it is a preview, the mipmaps of the system settings.
OVIMGHEADER ovimgHeader(const KXJOB&, const std::string& software, unsigned width, unsigned height, double x_resolution,
                        double y_resolution, bool preview);

KX_OPAQUE(OVIMG);  // an open file: reader or writer

// Null after logging when the header contradicts itself or the file cannot be made.
std::unique_ptr<OVIMG> OVIMG_Create(const std::string& path, const OVIMGHEADER&);

// Line or block, in order from 0; copied at once. Full tile rows are compressed on other threads, with about 100 MB
// waiting at most. The first error stays and answers every later call.
int OVIMG_WriteScanlineSB(OVIMG&, const SCANLINEBUF&, unsigned line);
int OVIMG_WriteScanline(OVIMG&, const void*, unsigned line);

// Others can read what came so far.
int OVIMG_Flush(OVIMG&);

// Waits, writes the directory, reports any error since the start: callers must test it. A writer that merely goes away
// leaves the file marked unfinished.
int OVIMG_Close(std::unique_ptr<OVIMG>);

// For reading, also a growing file. With a width: the smallest level at least that wide. OVIMG_Header gives that
// level's size and resolution.
std::unique_ptr<OVIMG> OVIMG_Open(const std::string& path, unsigned smallest_width = 0);
const OVIMGHEADER& OVIMG_Header(const OVIMG&);

// Any order; in order, the next tile row is decoded ahead. Converts the depth like scanlinebufCopy. Lines not yet
// written are empty. One reader a thread.
int OVIMG_ReadScanlineSB(OVIMG&, SCANLINEBUF&, unsigned line);
int OVIMG_ReadScanline(OVIMG&, void*, unsigned line);

// It touches only that plane's tiles. In a negative a blank plane is full.
bool OVIMG_PlaneIsBlank(const OVIMG&, unsigned plane, unsigned line, bool negative = false);

// All fields kept; compressed tiles are copied as they are and the origin is noted, so trimming costs a file copy at
// most. On failure nothing stays.
int OVIMG_CropFileToFile(const std::string& from, const std::string& to, unsigned x, unsigned y, unsigned width,
                         unsigned height);

// The same for a choice of planes.
int OVIMG_CopyPlanes(const std::string& from, const std::string& to, const std::vector<unsigned>& planes,
                     const OVIMGHEADER&);

// Adds the levels to a closed file; 0 at once when it has them or holds 1-bit data.
int OVIMG_GenerateMipmapsForFile(const std::string& path);
