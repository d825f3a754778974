/*
 * Paints a picture over the lines of a page, in that page's colours. `load` hands the file to a
 * decoder, whose first answer is the size of the whole picture, and settles how the logo's colours
 * map to the page's planes. `choose` narrows it to a part before the first line is read. Each
 * `paint` then pulls one decoded line for every line it is given: `readLine` converts it and keeps
 * its alpha as the last plane, and `paintLine` blends it in. Lines come once and in order, so a
 * page is painted from top to bottom.
 */
#include "kxlib/draw/logo.h"

#include "kxlib/colour/icc.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/files/allowed.h"
#include "kxlib/files/held_path.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <sstream>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// The path must pass twice: as it was given, and as `held.real()` says where it leads, so that a
// link can't point to a place that isn't allowed. Anything but a regular file gives an empty
// descriptor, as does a failed open.
UniqueFd openPicture(const std::string& path)
{
    const HELDPATH held(allowedPath(path));
    std::error_code error;
    if (!std::filesystem::is_regular_file(held.path(), error) || allowedPath(held.real()).empty()) return {};
    return UniqueFd(::open(held.path().c_str(), O_RDONLY | O_CLOEXEC));
}

// Puts the bytes into a file that exists in memory only, since the decoder takes a descriptor. If
// it can't be made or written as a whole, the result is empty, and `load` treats it like a picture
// that can't be opened.
UniqueFd asFile(const std::vector<unsigned char>& picture)
{
    UniqueFd file(::memfd_create("logo", MFD_CLOEXEC));
    if (::write(file.get(), picture.data(), picture.size()) != ssize_t(picture.size())) file.reset();
    return file;
}

std::unique_ptr<KXCMS> transformFor(const PAGESETUP& pagesetup, unsigned destination, const std::string& cmyk_profile)
{
    const SERVERVARIABLES& server = *KXGetVariables();
    // The set-up's profile counts only if it really is one for RGB; otherwise the server's monitor
    // profile stands in. For L*a*b* no destination profile is named.
    const std::string chosen = iccPath(pagesetup.rgb_profile);
    const bool usable = ICCColourspaceFromFile(chosen) == ICC_RGB;
    return KXCMSInit({.source = ICC_RGB,
                      .destination = destination,
                      .source_profile = usable ? chosen : server.icc_monitor_dir + "/" + server.monitor_profile,
                      .destination_profile = destination == ICC_CMYK ? cmyk_profile : "",
                      .intent = toIccIntent(int(pagesetup.intent_rgb)),
                      .black_point = (pagesetup.options2 & OPTION2_BLACK_POINT) != 0});
}

// Black text in four films would need them to meet exactly.
void keepGreysInBlack(const std::uint8_t* rgb, const SCANLINEBUF& cmyk)
{
    for (unsigned x = 0; x < cmyk.width; ++x) {
        // The three colours lie one after the other, `width` bytes each. A grey of 64 in all three
        // gives black 191 and no other ink; one that differs by a single step keeps its converted
        // inks.
        if (rgb[x] != rgb[cmyk.width + x] || rgb[x] != rgb[2 * cmyk.width + x]) continue;
        for (unsigned ink = 0; ink < 3; ++ink) cmyk.plane(ink)[x] = 0;
        cmyk.plane(3)[x] = std::uint8_t(255 - rgb[x]);
    }
}

}  // namespace

KXSHAREDBYTES readLogo(const std::string& path)
{
    constexpr off_t largest = 8 << 20;
    const UniqueFd file = openPicture(path);
    struct stat facts {};
    // The size is asked of the open descriptor, so it belongs to the file that is read next.
    // Exactly 8 MiB still passes; an empty file doesn't.
    if (!file || ::fstat(file.get(), &facts) != 0 || facts.st_size == 0 || facts.st_size > largest) return {};
    std::vector<unsigned char> bytes(std::size_t(facts.st_size));
    if (::read(file.get(), bytes.data(), bytes.size()) != facts.st_size) return {};
    return bytes;
}

KXSHAREDBYTES keptLogoOf(const KXJOB& job, const std::string& path)
{
    // The kept picture is used only if the job's kept set-up names the very same path, compared
    // letter by letter.
    const auto& kept = job.kept_pagesetup;
    return kept && kept->logo_path == path ? kept->logo_picture : KXSHAREDBYTES();
}

std::unique_ptr<LOGOPICTURE> LOGOPICTURE::load(const LOGO& logo, const PAGESETUP& pagesetup,
                                               const std::string& cmyk_profile, const SCANLINEBUF& page,
                                               const std::vector<CMYKCOLOUR>& planes, double x_resolution,
                                               double y_resolution, const LOGOLOOK& look, const ABORTFLAG* abort)
{
    auto result = std::make_unique<LOGOPICTURE>();
    std::ostringstream task;
    // 17 digits bring a double through text unchanged, so the decoder scales by exactly these
    // sizes and resolutions.
    task.precision(17);
    task << "logo " << logo.width << ' ' << logo.height << ' ' << x_resolution << ' ' << y_resolution << ' '
         << look.turned << ' ' << look.mirrored;
    // Blending knows samples of 8 and 16 bits. For fewer no decoder is started, and the call ends
    // in the error below.
    if (const UniqueFd file = look.picture ? asFile(*look.picture) : openPicture(logo.path); file && page.bits >= 8)
        result->decoder_ = KXDECODER::start(task.str(), file.get(), abort);
    if (!result->decoder_ || result->decoder_->read(result->part_) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot place the logo %s", logo.path.c_str());
        return nullptr;
    }
    return result->chooseColours(pagesetup, cmyk_profile, page, planes, look) ? std::move(result) : nullptr;
}

// A page that lacks some of its colours shows how dark the logo is. The film of one ink of a page has that ink's share.
bool LOGOPICTURE::chooseColours(const PAGESETUP& pagesetup, const std::string& cmyk_profile, const SCANLINEBUF& page,
                                const std::vector<CMYKCOLOUR>& planes, const LOGOLOOK& look)
{
    negative_ = look.negative;
    is_on_film_ = look.is_on_film;
    // On a negative film what is empty must come out full: with a fill of 0, planes without a
    // colour of the logo get 255.
    empty_ = negative_ && is_on_film_ ? 255 - page.fill : page.fill;
    is_ink_ = !isAdditiveColourspace(page.colourspace);
    const SERVER_COLOURSPACE space = page.colourspace == CS_LAB ? CS_LAB : is_ink_ ? CS_CMYK : CS_RGB;
    const bool separated =
        look.is_on_film || page.colourspace == CS_SEPARATIONS || page.colourspace == CS_RGB_SEPARATIONS;
    // Finds the page's plane for each of the logo's colours. Separations that hold black, then
    // cyan, give 1, -1, -1, 0 for cyan, magenta, yellow and black. The film of magenta alone gives
    // -1, 0, -1, -1, and keeps these gaps, as the logo must still be separated into all four inks.
    for (int colour = 0; colour < int(NumberofBandsFromColourSpace(space)); ++colour) {
        const BANDTYPE band = bandTypeFromColourspaceAndChannel(space, unsigned(colour));
        const auto plane = std::ranges::find(planes, band, &CMYKCOLOUR::band_type);
        planes_.push_back(!separated ? colour : plane == planes.end() ? -1 : int(plane - planes.begin()));
    }
    if (!look.is_on_film && (scanlinebufColours(page) == 1 || std::ranges::count(planes_, -1) > 0)) {
        planes_ = {separated ? std::max(0, planes_.back()) : 0};  // black, if there is some
        return true;
    }
    // An RGB page takes the decoder's pixels as they are, so a missing transform is a failure in
    // the other spaces only.
    if (space != CS_RGB) transform_ = transformFor(pagesetup, space == CS_LAB ? ICC_LAB : ICC_CMYK, cmyk_profile);
    return space == CS_RGB || transform_;
}

int LOGOPICTURE::choose(const LOGOPART& part)
{
    // `part_.width` sets how many bytes `readLine` takes for a line, so it must change together
    // with what the decoder is told.
    part_ = part;
    return decoder_->answer(&part, sizeof part);
}

int LOGOPICTURE::paint(SCANLINEBUF& lines, unsigned x)
{
    SCRATCH scratch;
    // One plane for each entry of `planes_`, then alpha. If a line fails to come, those above it
    // stay painted.
    SCANLINEBUF line{.width = part_.width, .channels = unsigned(planes_.size()) + 1, .flags = SCANLINE_ALPHA};
    line.pixels = scratch.bytes(line.bytes_per_line());
    for (unsigned i = 0; i < lines.lines; ++i) {
        if (readLine(line) != 0) return -1;
        paintLine(line, lines.line(i), x);
    }
    return 0;
}

int LOGOPICTURE::readLine(SCANLINEBUF& line)
{
    SCRATCH scratch;
    const unsigned width = line.width;
    std::uint8_t* const pixels = scratch.bytes(std::size_t{width} * 4);
    std::uint8_t* const rgb = scratch.bytes(std::size_t{width} * 4);
    if (decoder_->read(pixels, std::size_t{width} * 4) != 0) return -1;
    // The decoder sends four bytes a pixel; from here on red, green, blue and alpha are planes of
    // `width` bytes.
    KX_pixelToInterleavedLine(pixels, rgb, width, 1, 4, 8);
    std::memcpy(line.plane(scanlinebufColours(line)), rgb + std::size_t{3} * width, width);
    // A negative page inverts the light before conversion. A film inverts its inks after it, when
    // greys have already moved into black.
    if (negative_ && !is_on_film_) bufNegative(rgb, rgb, std::size_t{width} * 3);
    if (transform_) {
        if (KXCMSConvert(*transform_, rgb, line.pixels, width) != 0) return -1;
        if (is_on_film_) keepGreysInBlack(rgb, line);
        if (negative_ && is_on_film_) scanlinebufNegative(line);
    } else if (planes_.size() == 3) {
        std::memcpy(line.pixels, rgb, std::size_t{width} * 3);
    } else {
        for (unsigned x = 0; x < width; ++x) {
            // The weights add up to 256, so white stays 255. Pure red gives 76, or 179 where the
            // plane is ink.
            const unsigned light = (rgb[x] * 77 + rgb[width + x] * 151 + rgb[2 * width + x] * 28) >> 8;
            line.pixels[x] = std::uint8_t(is_ink_ ? 255 - light : light);
        }
    }
    return 0;
}

// As in pictures, paper shines through what is faint on a transparent page, and only what is clear stays so.
void LOGOPICTURE::paintLine(const SCANLINEBUF& from, const SCANLINEBUF& to, unsigned x) const
{
    // Cuts off what passes the right edge. `x` must not be beyond the line's width, since the
    // subtraction is unsigned.
    const unsigned width = std::min(from.width, to.width - x);
    const std::uint8_t* const alpha = from.plane(scanlinebufColours(from));
    SCRATCH scratch;
    // On an opaque page this is the line itself. On a transparent one it becomes a copy laid on
    // empty paper, and every pixel that the logo touches turns opaque.
    SCANLINEBUF below = to;
    if (scanlinebufHaveAlpha(to)) {
        below.flags = 0;
        --below.channels;
        below.pixels = scratch.bytes(below.bytes_per_line());
        scanlinebufClear(below);
        scanlinebufCompose(below, to);
        const std::size_t bytes = to.bytes_per_sample();
        for (unsigned p = 0; p < width; ++p)
            if (alpha[p]) std::memset(to.plane(below.channels) + (x + p) * bytes, 0xFF, bytes);
    }
    for (unsigned plane = 0; plane < below.channels; ++plane) {
        const auto own = std::ranges::find(planes_, int(plane));
        const std::uint8_t* const colour = own == planes_.end() ? nullptr : from.plane(unsigned(own - planes_.begin()));
        const auto blend = [&](auto* samples, unsigned full) {
            // The background is read from `below`, so pixels that the logo leaves alone keep their
            // own value and transparency.
            const auto* const under = reinterpret_cast<decltype(samples)>(below.plane(plane)) + x;
            for (unsigned p = 0; p < width; ++p) {
                if (!alpha[p]) continue;
                // For 16 bits the factor is 257, which takes 255 to 65535. Adding 127 rounds the
                // division: 200 over 100 with an alpha of 128 gives 150.
                const unsigned value = (colour ? colour[p] : empty_) * (full / 255);
                samples[p] = std::remove_reference_t<decltype(samples[p])>(
                    (std::uint64_t{value} * alpha[p] + std::uint64_t{under[p]} * (255 - alpha[p]) + 127) / 255);
            }
        };
        if (to.bits == 16) blend(reinterpret_cast<std::uint16_t*>(to.plane(plane)) + x, 65535);
        else blend(to.plane(plane) + x, 255);
    }
}
