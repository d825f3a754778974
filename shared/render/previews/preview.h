#pragma once
// Small pictures of pages for clients, and the colours that show a page's plates on a screen.

#include "kxlib/colour/plates.h"
#include "kxlib/colour/transform.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/raster/resample.h"
#include "shared/render/pipeline/stage.h"

struct PREVIEWSIZE {
    unsigned width = 1, height = 1;
    double x_resolution = 0, y_resolution = 0;
};
// fits 512 x 384 square pixels
PREVIEWSIZE thumbnailSize(unsigned width, unsigned height, double x_resolution, double y_resolution);

// What the planes of a page's lines are, once a second set of CMYK plates is joined with the first.
struct PREVIEWPLATES {
    SERVER_COLOURSPACE colourspace = CS_BLACK;
    std::vector<CMYKCOLOUR> colours;  // one a plate; empty where the colour space says it all
    bool two_sets = false;
    bool printer_inks = false;  // lighter ones are tints of the others
};
// Empty after logging: these plates can't be shown. `as_black`: a plate that stands alone counts as black, whatever its
// colour.
std::optional<PREVIEWPLATES> previewPlates(const RENDEROBJECT& page, const KXJOB& job, bool as_black);

// Turns lines of 8 bits into RGB for the screen. Any thread may use it.
class SCREENCOLOURS {
public:
    // `profile`: the document's, if the numbers belong to it, or empty. Null after logging.
    static std::unique_ptr<SCREENCOLOURS> create(const PREVIEWPLATES& plates, const PAGESETUP& pagesetup,
                                                 std::span<const std::uint8_t> profile = {});
    int convert(const SCANLINEBUF& line, SCANLINEBUF& rgb) const;

private:
    int convertColours(const SCANLINEBUF& line, SCANLINEBUF& rgb) const;

    SERVER_COLOURSPACE colourspace_ = CS_BLACK;
    std::vector<CMYKCOLOUR> joined_inks_;  // of the plates, if they are the printer's
    std::unique_ptr<KXCMS> transform_;
    std::unique_ptr<PLATESRENDERER> plates_;
};

// Makes the smaller picture of a page whose lines come by in order.
class PREVIEWFILE {
public:
    // `format`: of the lines. Without `screen` the file keeps the page's plates. Null after logging.
    static std::unique_ptr<PREVIEWFILE> create(const std::string& path, const OVIMGHEADER& header,
                                               const SCANLINEBUF& format, unsigned height, const PREVIEWPLATES& plates,
                                               std::unique_ptr<SCREENCOLOURS> screen);
    int put(const SCANLINEBUF& lines, unsigned first);
    int close();
    SCANLINEBUF rowFormat() const;  // of the smaller lines, before they are turned into RGB
    unsigned height() const;

    std::unique_ptr<PREVIEWFILE> smaller;  // made from those lines

private:
    PREVIEWFILE() = default;
    int writeRow();

    std::unique_ptr<OVIMG> file_;
    std::unique_ptr<RESAMPLER> resampler_;
    std::unique_ptr<SCREENCOLOURS> screen_;
    std::unique_ptr<SCANLINEBUF> row_, rgb_;
    std::vector<unsigned> first_set_;  // for each ink of the first of two sets: its plane in the second
    bool is_thumbnail_ = false;        // clients watch it grow
    unsigned line_step_ = 1;           // one of so many lines is looked at
    unsigned rows_ = 0;
};

OVIMGHEADER thumbnailHeader(const KXJOB& job, const PREVIEWSIZE& size, unsigned alpha_flags);
// without the image type
OVIMGHEADER printPreviewHeader(const KXJOB& job, const PREVIEWSIZE& size, unsigned alpha_flags);

// The place for a job's thumbnail: a new file, which the job names in place of an older one.
std::string newThumbnail(KXJOB& job, bool rendered);

// The thumbnail of a job whose imaged page has changed, or was made without a pipeline. -1: the job keeps naming the
// file, which is gone. On the thread that owns the job.
int KXGeneratePreview(KXJOB& job, const PAGESETUP& pagesetup);
int generatePreviewAndCountInk(KXJOB& job, const PAGESETUP& pagesetup);
