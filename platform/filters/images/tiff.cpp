#include "picture.h"

#include "filters/common/jpeg_damage.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/log/step.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/threads/parallel.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstdarg>
#include <cstring>
#include <optional>
#include <strings.h>
#include <tiffio.h>

namespace {

// Bytes of lines that are decoded at a time, twice: few enough to stay in the cache, unless each reader needs more for
// one strip.
constexpr std::size_t LEAST_AHEAD = 4 << 20, MOST_AHEAD = 24 << 20;
constexpr unsigned MOST_READERS = 8, MOST_PLANES = 64;

// Whoever meets it says as an error what that means for the picture.
int logError(TIFF*, void*, const char*, const char* format, va_list arguments)
{
    char text[300];
    std::vsnprintf(text, sizeof text, format, arguments);
    KXLOG(LOG_LEVEL_WARNING, "%s", text);
    return 1;
}

// The strip or tile in work, whose JPEG data end with a marker of two bytes.
bool endsInFilling(TIFF* file, int count)
{
    const std::uint32_t strip = TIFFIsTiled(file) ? TIFFCurrentTile(file) : TIFFCurrentStrip(file);
    const std::uint64_t end = TIFFGetStrileOffset(file, strip) + TIFFGetStrileByteCount(file, strip);
    return isJpegFilling(TIFFFileno(file), off_t(end) - 2, count);
}

// Some decoders only warn of what is missing, and go on.
int hearWarning(TIFF* file, void* damaged, const char*, const char* format, va_list arguments)
{
    char text[300];
    std::vsnprintf(text, sizeof text, format, arguments);
    int extraneous = 0;
    if (std::sscanf(text, "Corrupt JPEG data: %d extraneous", &extraneous) == 1 &&
        (extraneous <= HARMLESS_JPEG_REST || endsInFilling(file, extraneous)))
        return 1;
    constexpr std::string_view losses[] = {"Corrupt JPEG data", "Premature end of JPEG", "Premature EOF",
                                           "Improper JPEG strip/tile size", "Only decoded"};
    const bool lost = std::ranges::any_of(
        losses, [said = std::string_view(text)](std::string_view loss) { return said.starts_with(loss); });
    if (lost && !static_cast<std::atomic<bool>*>(damaged)->exchange(true)) KXLOG(LOG_LEVEL_WARNING, "%s", text);
    return 1;
}

using TIFFPTR = std::unique_ptr<TIFF, void (*)(TIFF*)>;
TIFFPTR openFile(const std::string& path, std::atomic<bool>& damaged)
{
    TIFFOpenOptions* const options = TIFFOpenOptionsAlloc();
    TIFFOpenOptionsSetErrorHandlerExtR(options, logError, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options, hearWarning, &damaged);
    TIFFPTR file(TIFFOpenExt(path.c_str(), "rm", options), TIFFClose);
    TIFFOpenOptionsFree(options);
    return file;
}

template <class Value> Value field(TIFF* file, unsigned tag, Value missing)
{
    Value value = missing;
    return TIFFGetFieldDefaulted(file, tag, &value) ? value : missing;
}

std::uint16_t compressionOf(TIFF* file) { return field<std::uint16_t>(file, TIFFTAG_COMPRESSION, COMPRESSION_NONE); }
// Their decoders say nothing when rows are missing.
bool isFax(unsigned compression)
{
    return compression == COMPRESSION_CCITTRLE || compression == COMPRESSION_CCITTRLEW ||
           compression == COMPRESSION_CCITTFAX3 || compression == COMPRESSION_CCITTFAX4;
}

// How the samples of a directory lie in the file.
struct LAYOUT {
    unsigned width = 0, height = 0, samples = 1, bits = 8;
    unsigned photometric = PHOTOMETRIC_MINISBLACK;
    bool planes = false, tiles = false;  // one plane after the other; in tiles
    unsigned tile_width = 0, rows = 1;   // of a strip or tile
    std::vector<unsigned> taken;         // samples that are delivered, in order
    bool alpha = false;                  // the last of them is no colour
    unsigned negative = 0;               // leading planes that are delivered the other way round
    std::vector<std::uint8_t> palette;   // red, green, blue of each value
    std::uint16_t compression = COMPRESSION_NONE;
    bool converted = false;  // by the library, to 8 bits of RGB
    std::size_t rowSize() const { return (std::size_t{width} * bits * (planes ? 1 : samples) + 7) / 8; }
};

// `count` packed samples of 1, 2 or 4 bits to bytes; scaled to full range, or as the palette's numbers.
void widen(const std::uint8_t* from, std::uint8_t* to, std::size_t count, unsigned bits, bool scale)
{
    const unsigned mask = (1u << bits) - 1, factor = scale ? 255 / mask : 1, in_byte = 8 / bits;
    for (std::size_t i = 0; i < count; ++i)
        to[i] = std::uint8_t((from[i / in_byte] >> (8 - bits - bits * (i % in_byte)) & mask) * factor);
}

// To L* from 0 to full scale, a* and b* with 128 in the middle, as in our lines.
void convertLab(SCANLINEBUF& line, bool signed_ab)
{
    const std::size_t count = line.width;
    if (line.bits == 8) {
        for (unsigned plane = 1; signed_ab && plane < 3; ++plane)
            for (std::uint8_t *sample = line.plane(plane), *end = sample + count; sample < end; ++sample)
                *sample ^= 0x80;
        return;
    }
    for (unsigned plane = 0; plane < 3; ++plane) {
        auto* const samples = reinterpret_cast<std::uint16_t*>(line.plane(plane));
        if (plane == 0 && signed_ab) continue;
        for (std::size_t i = 0; i < count; ++i)
            samples[i] = std::uint16_t(
                std::min<std::uint32_t>(65535, (signed_ab ? samples[i] ^ 0x8000u : samples[i]) * 257u / 256));
    }
}

// One row of the file, or a plane's row each, as a line.
void convertRow(const LAYOUT& layout, const std::uint8_t* row, std::size_t plane_distance, SCANLINEBUF& to)
{
    SCRATCH scratch;
    const std::size_t plane = to.bytes_per_plane_line();
    bool whole = layout.samples == layout.taken.size() && layout.palette.empty();
    for (unsigned i = 0; whole && i < layout.samples; ++i) whole = layout.taken[i] == i;
    std::uint8_t* const all = whole ? to.pixels : scratch.bytes(plane * layout.samples);
    if (layout.planes) {
        for (unsigned s = 0; s < layout.samples; ++s)
            if (layout.bits < 8)
                widen(row + s * plane_distance, all + s * plane, layout.width, layout.bits, layout.palette.empty());
            else std::memcpy(all + s * plane, row + s * plane_distance, plane);
    } else if (layout.bits < 8) {
        if (layout.samples == 1) {
            widen(row, all, layout.width, layout.bits, layout.palette.empty());
        } else {
            std::uint8_t* const wide = scratch.bytes(std::size_t{layout.width} * layout.samples);
            widen(row, wide, std::size_t{layout.width} * layout.samples, layout.bits, true);
            KX_pixelToInterleavedLine(wide, all, layout.width, 1, layout.samples, 8);
        }
    } else {
        KX_pixelToInterleavedLine(row, all, layout.width, 1, layout.samples, layout.bits);
    }
    if (!layout.palette.empty()) {
        for (unsigned c = 0; c < 3; ++c)
            for (unsigned x = 0; x < layout.width; ++x) to.plane(c)[x] = layout.palette[3 * all[x] + c];
        if (layout.alpha) std::memcpy(to.plane(3), all + layout.taken.back() * plane, plane);
    } else if (!whole) {
        for (unsigned i = 0; i < layout.taken.size(); ++i)
            std::memcpy(to.plane(i), all + layout.taken[i] * plane, plane);
    }
    if (layout.negative) bufNegative(to.pixels, to.pixels, layout.negative * plane);
    if (layout.photometric == PHOTOMETRIC_CIELAB || layout.photometric == PHOTOMETRIC_ICCLAB)
        convertLab(to, layout.photometric == PHOTOMETRIC_CIELAB);
}

// A colour as image editors note it: its space, then four numbers of 16 bits.
void readEditorColour(const std::uint8_t* noted, CMYKCOLOUR& colour)
{
    enum { RGB = 0, HSB = 1, CMYK = 2, LAB = 7, GREY = 8 };
    const auto value = [noted](unsigned i) { return bigEndian(noted + 2 + 2 * i, 2); };
    const auto set = [&colour](double red, double green, double blue) {
        colour.flags = COLOUR_RGB;
        colour.device = {0, std::uint16_t(std::lround(255 * red)), std::uint16_t(std::lround(255 * green)),
                         std::uint16_t(std::lround(255 * blue))};
    };
    switch (bigEndian(noted, 2)) {
    case RGB: return set(value(0) / 65535., value(1) / 65535., value(2) / 65535.);
    case HSB: {
        const auto light = [&](double sector) {  // of red 5, green 3, blue 1
            const double place = std::fmod(sector + value(0) / 65535. * 6, 6);
            return value(2) / 65535. * (1 - value(1) / 65535. * std::clamp(std::min(place, 4 - place), 0., 1.));
        };
        return set(light(5), light(3), light(1));
    }
    case CMYK:  // 0 = full ink
        colour.flags = 0;
        for (unsigned c = 0; c < 4; ++c) colour.device[(c + 1) % 4] = std::uint8_t(255 - value(c) / 257);
        return;
    case LAB:  // in hundredths
        colour.L = value(0) / 100.;
        colour.a = std::int16_t(value(1)) / 100.;
        colour.b = std::int16_t(value(2)) / 100.;
        return;
    case GREY: {
        const double grey = std::min(1., value(0) / 10000.);
        return set(grey, grey, grey);
    }
    default: return;  // the number of a colour in a maker's book
    }
}

// The further channels that image editors note, in their order; empty where one is no ink but a saved selection.
std::vector<std::optional<CMYKCOLOUR>> editorChannels(TIFF* file)
{
    constexpr unsigned size_of_one = 14, place_of_kind = 12, kind_ink = 2;
    std::vector<std::optional<CMYKCOLOUR>> channels;
    std::uint32_t size = 0;
    const std::uint8_t* data = nullptr;
    if (!TIFFGetField(file, TIFFTAG_PHOTOSHOP, &size, &data)) return channels;
    const std::span<const std::uint8_t> names = editorBlock({data, size}, 1006),
                                        values = editorBlock({data, size}, 1007);
    for (std::size_t name = 0; size_of_one * (channels.size() + 1) <= values.size();) {
        const std::uint8_t* const one = &values[size_of_one * channels.size()];
        CMYKCOLOUR colour{.name = "Spot " + std::to_string(channels.size() + 1), .flags = COLOUR_LAB};
        if (name < names.size() && names[name] && name + 1 + names[name] <= names.size())
            colour.name.assign(reinterpret_cast<const char*>(&names[name]) + 1, names[name]);
        if (name < names.size()) name += 1 + names[name];
        readEditorColour(one, colour);
        channels.push_back(one[place_of_kind] == kind_ink ? std::optional(std::move(colour)) : std::nullopt);
    }
    return channels;
}

// An ink by its name: a usual one has its usual colour, any other an unknown one.
CMYKCOLOUR inkOfName(const std::string& name)
{
    for (unsigned type = BAND_CYAN; type <= BAND_NEON_PINK; ++type)
        if (const auto ink = KXBandTypeToColour(BANDTYPE(type));
            ink && ::strcasecmp(ink->name.c_str(), name.c_str()) == 0)
            return *ink;
    return {.name = name, .flags = COLOUR_LAB};
}

class TIFFFILE final : public PICTUREFILE {
public:
    explicit TIFFFILE(const std::string& path) : path_(path) { readers_.push_back(openFile(path, warned_)); }
    explicit operator bool() const { return readers_[0] != nullptr; }

    int next(PICTURE& picture) override
    {
        if (const int result = skip()) return result;
        picture = {};
        if (understand(picture) != 0) return -1;
        format_ = picture.format;
        reading_ = false;
        return 0;
    }

    int skip() override
    {
        ahead_.wait();
        releaseLines();
        TIFF* const file = readers_[0].get();
        do {
            if (begun_ && TIFFLastDirectory(file)) return 1;
            if (begun_ && !TIFFReadDirectory(file)) {
                KXLOG(LOG_LEVEL_ERROR, "The file names a further picture, which can't be read");
                KXNoteFailureCause(FAILURE_OF_DOCUMENT);  // nobody finds those behind it
                return -1;
            }
            begun_ = true;
        } while (field<std::uint32_t>(file, TIFFTAG_SUBFILETYPE, 0) & (FILETYPE_REDUCEDIMAGE | FILETYPE_MASK));
        return 0;
    }

    int readLine(SCANLINEBUF& to) override
    {
        if (!reading_) startLines();
        if (!in_blocks_) return readRow(to) == 0 && !warned_ ? 0 : damagedLine();
        if (line_ == current_->first + current_->lines) {
            ahead_.wait();
            std::swap(current_, other_);
            fetch(*other_, current_->first + current_->lines);
        }
        if (current_->damaged) return damagedLine();
        std::memcpy(to.pixels, current_->pixels.get() + (line_ - current_->first) * format_.bytes_per_line(),
                    format_.bytes_per_line());
        ++line_;
        return 0;
    }

private:
    struct LINES {  // decoded ahead
        unsigned first = 0, lines = 0;
        std::unique_ptr<std::uint8_t[]> pixels;
        std::atomic<bool> damaged = false;
    };

    static int refuse(const std::string& what,
                      const char* remedy = "Save it as RGB or CMYK with 8 or 16 bits a channel")
    {
        KXLOG(LOG_LEVEL_ERROR, "The picture %s. %s, and send it again", what.c_str(), remedy);
        return -1;
    }
    int damagedLine() const
    {
        KXLOG(LOG_LEVEL_ERROR,
              "The picture is damaged, or a part of it is missing, from about line %u on. Send it again",
              (in_blocks_ ? current_->first : line_) + 1);
        return -1;
    }

    int understand(PICTURE& picture)
    {
        TIFF* const file = readers_[0].get();
        LAYOUT& layout = layout_ = {};
        layout.width = field<std::uint32_t>(file, TIFFTAG_IMAGEWIDTH, 0);
        layout.height = field<std::uint32_t>(file, TIFFTAG_IMAGELENGTH, 0);
        layout.samples = field<std::uint16_t>(file, TIFFTAG_SAMPLESPERPIXEL, 1);
        layout.bits = field<std::uint16_t>(file, TIFFTAG_BITSPERSAMPLE, 1);
        layout.photometric = photometricOf(file, layout.samples);
        layout.planes = layout.samples > 1 &&
                        field<std::uint16_t>(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG) == PLANARCONFIG_SEPARATE;
        layout.tiles = TIFFIsTiled(file);
        layout.rows =
            field<std::uint32_t>(file, layout.tiles ? TIFFTAG_TILELENGTH : TIFFTAG_ROWSPERSTRIP, layout.height);
        layout.rows = std::clamp(layout.rows, 1u, std::max(1u, layout.tiles ? layout.rows : layout.height));
        layout.tile_width = layout.tiles ? field<std::uint32_t>(file, TIFFTAG_TILEWIDTH, 0) : layout.width;
        if (!layout.width || layout.width > OVIMG_WIDEST || !layout.tile_width || layout.tile_width > OVIMG_WIDEST)
            return refuse("has an impossible width, " + std::to_string(layout.width) + " pixels", SAVE_AGAIN);
        if (!layout.height || layout.height > OVIMG_HIGHEST || (layout.tiles && layout.rows > 4096))
            return refuse("has an impossible height, " + std::to_string(layout.height) + " pixels", SAVE_AGAIN);
        if (!layout.samples || layout.samples > MOST_PLANES)
            return refuse("has " + std::to_string(layout.samples) + " channels, more than can be printed");
        const unsigned kind = field<std::uint16_t>(file, TIFFTAG_SAMPLEFORMAT, SAMPLEFORMAT_UINT);
        if (kind == SAMPLEFORMAT_IEEEFP) return refuse("has floating-point channels");
        if (layout.bits != 1 && layout.bits != 2 && layout.bits != 4 && layout.bits != 8 && layout.bits != 16)
            return refuse("has " + std::to_string(layout.bits) + " bits a channel");
        // Only the a* and b* of L*a*b* have a meaning with a sign.
        const bool signed_lab = kind == SAMPLEFORMAT_INT && layout.photometric == PHOTOMETRIC_CIELAB;
        if (kind != SAMPLEFORMAT_UINT && kind != SAMPLEFORMAT_VOID && !signed_lab)
            return refuse("has numbers with a sign or complex numbers, as scientific programs write them");

        const unsigned compression = layout.compression = compressionOf(file);
        if (!TIFFIsCODECConfigured(layout.compression))
            return refuse("is compressed by the method " + std::to_string(compression) + ", which can't be read",
                          "Save it with LZW compression, or without any");
        if (compression == COMPRESSION_JPEG && layout.photometric == PHOTOMETRIC_YCBCR) {
            TIFFSetField(file, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
            layout.photometric = PHOTOMETRIC_RGB;
        }
        if (layout.photometric == PHOTOMETRIC_YCBCR || compression == COMPRESSION_OJPEG) {
            if (convertByLibrary(file) != 0) return -1;
        }
        if (readColours(picture) != 0) return -1;

        picture.height = layout.height;
        picture.orientation = field<std::uint16_t>(file, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
        picture.format.width = layout.width;
        picture.format.bits = layout.bits == 16 ? 16 : 8;
        picture.format.channels = layout.palette.empty() ? unsigned(layout.taken.size()) : 3 + layout.alpha;
        const double inch =
            field<std::uint16_t>(file, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH) == RESUNIT_CENTIMETER ? 2.54 : 1;
        if (field<std::uint16_t>(file, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH) != RESUNIT_NONE) {
            picture.x_resolution = field<float>(file, TIFFTAG_XRESOLUTION, 0) * inch;
            picture.y_resolution = field<float>(file, TIFFTAG_YRESOLUTION, 0) * inch;
        }
        std::uint32_t size = 0;
        const unsigned char* profile = nullptr;
        if (TIFFGetField(file, TIFFTAG_ICCPROFILE, &size, &profile) && size < 16 << 20)
            picture.icc_profile.assign(profile, profile + size);
        return 0;
    }

    // What the samples behind the colours are. For a file that doesn't name its colour model the library takes all but
    // the first one for such samples.
    static std::vector<std::uint16_t> extraSamples(TIFF* file)
    {
        std::uint16_t photometric = 0, count = 0;
        const std::uint16_t* kinds = nullptr;
        TIFFGetFieldDefaulted(file, TIFFTAG_EXTRASAMPLES, &count, &kinds);
        const std::uint16_t* const end = kinds + count;
        if (!TIFFGetField(file, TIFFTAG_PHOTOMETRIC, &photometric))
            kinds = std::find_if(kinds, end, [](std::uint16_t kind) { return kind != EXTRASAMPLE_UNSPECIFIED; });
        return {kinds, end};
    }

    // A file that doesn't name its colour model has the usual one for its number of colours.
    static unsigned photometricOf(TIFF* file, unsigned samples)
    {
        std::uint16_t photometric = 0;
        if (TIFFGetField(file, TIFFTAG_PHOTOMETRIC, &photometric)) return photometric;
        const std::size_t colours = samples - std::min<std::size_t>(extraSamples(file).size(), samples);
        if (colours >= 3) return colours == 3 ? PHOTOMETRIC_RGB : PHOTOMETRIC_SEPARATED;
        return isFax(compressionOf(file)) ? PHOTOMETRIC_MINISWHITE : PHOTOMETRIC_MINISBLACK;
    }

    int convertByLibrary(TIFF* file)
    {
        char reason[1024] = "";
        if (!TIFFRGBAImageOK(file, reason)) return refuse(std::string("can't be converted to RGB: ") + reason);
        layout_.converted = true;
        layout_.planes = false;
        layout_.samples = 3;
        layout_.bits = 8;
        layout_.photometric = PHOTOMETRIC_RGB;
        return 0;
    }

    // Which samples are delivered, and what they are.
    int readColours(PICTURE& picture)
    {
        TIFF* const file = readers_[0].get();
        LAYOUT& layout = layout_;
        const std::vector<std::uint16_t> kinds = layout.converted ? std::vector<std::uint16_t>() : extraSamples(file);
        const unsigned extras = std::min(unsigned(kinds.size()), layout.samples - 1);
        const unsigned colours = layout.samples - extras;
        std::optional<unsigned> alpha;
        for (unsigned i = 0; i < extras && !alpha; ++i)
            if (kinds[i] == EXTRASAMPLE_ASSOCALPHA || kinds[i] == EXTRASAMPLE_UNASSALPHA) {
                alpha = colours + i;
                picture.format.flags =
                    kinds[i] == EXTRASAMPLE_ASSOCALPHA ? SCANLINE_PREMULTIPLIED_ALPHA : SCANLINE_ALPHA;
            }
        const auto take = [&layout](unsigned count) {
            for (unsigned i = 0; i < count; ++i) layout.taken.push_back(i);
        };
        switch (layout.photometric) {
        case PHOTOMETRIC_MINISWHITE:
        case PHOTOMETRIC_MINISBLACK:
            take(1);
            picture.type = SEP_GREY;
            layout.negative = layout.photometric == PHOTOMETRIC_MINISWHITE;
            break;
        case PHOTOMETRIC_PALETTE:
            if (readPalette(file) != 0) return -1;
            take(1);
            picture.type = layout.palette.empty() ? SEP_GREY : SEP_RGB;
            break;
        case PHOTOMETRIC_RGB:
        case PHOTOMETRIC_CIELAB:
        case PHOTOMETRIC_ICCLAB:
            if (layout.samples < 3)
                return refuse("has " + std::to_string(layout.samples) + " of the three channels of its colour model",
                              SAVE_AGAIN);
            take(3);
            picture.type = layout.photometric == PHOTOMETRIC_RGB ? SEP_RGB : SEP_LAB;
            if (picture.type == SEP_RGB && !layout.converted) addSpots(picture, colours, alpha);
            break;
        case PHOTOMETRIC_SEPARATED: readInks(picture, colours, alpha); break;
        default: return refuse("has an unusual colour model, number " + std::to_string(layout.photometric));
        }
        if (alpha) layout.taken.push_back(*alpha);
        layout.alpha = alpha.has_value();
        picture.black_and_white = layout.bits == 1 && layout.samples == 1 && picture.type == SEP_GREY;
        return 0;
    }

    int readPalette(TIFF* file)
    {
        const std::uint16_t* map[3] = {};
        if (layout_.bits > 8 || (layout_.samples != 1 && layout_.bits != 8) ||
            !TIFFGetField(file, TIFFTAG_COLORMAP, &map[0], &map[1], &map[2]))
            return refuse("has a colour table that can't be read");
        // Some programs write a table of 8 bits a colour, where 16 are prescribed.
        const unsigned count = 1u << layout_.bits;
        const bool wide = std::ranges::any_of(
            map, [count](const std::uint16_t* values) { return *std::max_element(values, values + count) > 255; });
        for (unsigned i = 0; i < count; ++i)
            for (const std::uint16_t* colour : map)
                layout_.palette.push_back(std::uint8_t(wide ? colour[i] >> 8 : colour[i]));
        if (layout_.bits == 1 && layout_.samples == 1) takeBlackAndWhite();
        if (!layout_.palette.empty()) layout_.palette.resize(3 * 256);
        return 0;
    }

    // Line art needs no table for its two colours.
    void takeBlackAndWhite()
    {
        for (const std::uint8_t first : {0, 255})
            if (std::all_of(layout_.palette.begin(), layout_.palette.begin() + 3, [=](auto c) { return c == first; }) &&
                std::all_of(layout_.palette.begin() + 3, layout_.palette.end(),
                            [=](auto c) { return c + first == 255; })) {
                layout_.negative = first == 255;
                layout_.palette.clear();
                return;
            }
    }

    // The inks that image editors add to the `colours` of a picture, as samples without a meaning in the file itself.
    std::vector<CMYKCOLOUR> takeSpots(unsigned colours, std::optional<unsigned> alpha)
    {
        std::vector<CMYKCOLOUR> spots;
        std::vector<std::optional<CMYKCOLOUR>> channels = editorChannels(readers_[0].get());
        const bool lists_alpha = channels.size() >= layout_.samples - colours;
        for (unsigned sample = colours, channel = 0; sample < layout_.samples && channel < channels.size(); ++sample) {
            const bool is_alpha = sample == alpha;
            if (!is_alpha && channels[channel]) {
                layout_.taken.push_back(sample);
                spots.push_back(std::move(*channels[channel]));
            }
            channel += !is_alpha || lists_alpha;
        }
        return spots;
    }

    void addSpots(PICTURE& picture, unsigned colours, std::optional<unsigned> alpha)
    {
        std::vector<CMYKCOLOUR> spots = takeSpots(colours, alpha);
        if (spots.empty()) return;
        for (const BANDTYPE light : {BAND_RED, BAND_RGB_GREEN, BAND_BLUE}) {
            picture.colours.push_back(KXBandTypeToColour(light).value_or(CMYKCOLOUR{}));
            picture.colours.back().channel = KXBandTypeToSepType(light);
        }
        picture.colours.insert(picture.colours.end(), spots.begin(), spots.end());
        picture.type = SEP_NONE;
    }

    void readInks(PICTURE& picture, unsigned colours, std::optional<unsigned> alpha)
    {
        TIFF* const file = readers_[0].get();
        std::vector<CMYKCOLOUR> inks;
        const char* names = nullptr;
        if (field<std::uint16_t>(file, TIFFTAG_INKSET, INKSET_CMYK) != INKSET_CMYK) {
            // the library takes those after the fourth for extras
            colours = alpha.value_or(layout_.samples);
            if (TIFFGetField(file, TIFFTAG_INKNAMES, &names) && names)
                for (; inks.size() < colours && *names; names += std::strlen(names) + 1)
                    inks.push_back(inkOfName(names));
        }
        for (const BANDTYPE ink : {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK})
            if (inks.size() < colours && inks.size() == ink - BAND_CYAN + 0u)
                inks.push_back(KXBandTypeToColour(ink).value_or(CMYKCOLOUR{}));
        while (inks.size() < colours) inks.push_back(inkOfName("Ink " + std::to_string(inks.size() + 1)));
        for (unsigned i = 0; i < colours; ++i) layout_.taken.push_back(i);
        const std::vector<CMYKCOLOUR> spots = takeSpots(colours, alpha);
        inks.insert(inks.end(), spots.begin(), spots.end());
        const bool cmyk =
            inks.size() == 4 &&
            std::equal(inks.begin(), inks.end(), std::begin({BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK}),
                       [](const CMYKCOLOUR& ink, BANDTYPE type) { return ink.band_type == type; });
        picture.type = cmyk ? SEP_CMYK : SEP_NONE;
        if (!cmyk) picture.colours = std::move(inks);
    }

    void releaseLines()
    {
        blocks_.clear();
        for (LINES& lines : lines_) lines.pixels.reset();
    }

    void startLines()
    {
        reading_ = true;
        line_ = 0;
        const std::size_t block = layout_.rowSize() * (layout_.planes ? layout_.samples : 1) * layout_.rows;
        in_blocks_ =
            layout_.tiles || layout_.converted || layout_.compression == COMPRESSION_JBIG || block <= MOST_AHEAD / 4;
        const std::size_t decoded = format_.bytes_per_line() * layout_.rows;
        const std::size_t group =
            std::max<std::size_t>(1, std::clamp(MOST_READERS * decoded, LEAST_AHEAD, MOST_AHEAD) / decoded);
        group_lines_ = unsigned(std::min<std::size_t>(
            group * layout_.rows, (layout_.height + layout_.rows - 1) / layout_.rows * std::size_t{layout_.rows}));
        const unsigned readers = in_blocks_       ? std::min(MOST_READERS, group_lines_ / layout_.rows)
                                 : layout_.planes ? layout_.samples
                                                  : 1;
        block_size_ = layout_.converted ? std::size_t{layout_.width} * layout_.rows * 4 : block;
        tile_size_ = layout_.tiles && !layout_.converted ? std::size_t(TIFFTileSize(readers_[0].get())) : 0;
        readers_.erase(readers_.begin() + 1, readers_.end());
        for (unsigned i = 1; i < readers; ++i) {
            TIFFPTR more = openFile(path_, warned_);
            if (!more || !TIFFSetSubDirectory(more.get(), TIFFCurrentDirOffset(readers_[0].get()))) break;
            if (int mode = 0; TIFFGetField(readers_[0].get(), TIFFTAG_JPEGCOLORMODE, &mode))
                TIFFSetField(more.get(), TIFFTAG_JPEGCOLORMODE, mode);
            readers_.push_back(std::move(more));
        }
        if (in_blocks_) {
            for (LINES& lines : lines_)
                lines.pixels = std::make_unique_for_overwrite<std::uint8_t[]>(group_lines_ * format_.bytes_per_line());
            constexpr std::size_t large = 16 << 20;  // the threads' own memory outlives the picture
            for (std::size_t i = 0; i < readers_.size() && block_size_ + tile_size_ > large; ++i)
                blocks_.push_back(std::make_unique_for_overwrite<std::uint8_t[]>(block_size_ + tile_size_));
            fetch(*other_, 0);
            current_->first = current_->lines = 0;
        }
    }

    // Decodes the lines from `first` on, beside the caller's work.
    void fetch(LINES& lines, unsigned first)
    {
        lines.first = first;
        lines.lines = std::min(group_lines_, layout_.height - std::min(first, layout_.height));
        lines.damaged = false;
        if (!lines.lines) return;
        ahead_.run([this, &lines] {
            const std::size_t blocks = (lines.lines + layout_.rows - 1) / layout_.rows;
            KXParallelFor(readers_.size(), 1, [&](std::size_t reader, std::size_t end) {
                for (; reader < end; ++reader)
                    for (std::size_t block = reader; block < blocks && !lines.damaged; block += readers_.size())
                        if (decode(reader, lines, unsigned(block) * layout_.rows) != 0 || warned_) lines.damaged = true;
            });
        });
    }

    // Decodes a strip or tile. A fax that ends early leaves its last row as it was, and counts as decoded: whether the
    // row only looks like that shows with another content.
    template <class Decode>
    bool decodeRows(std::uint8_t* to, std::size_t size, std::size_t row_size, const Decode& decode) const
    {
        if (!isFax(layout_.compression)) return decode();
        std::uint8_t* const last = to + size - row_size;
        for (const std::uint8_t unlikely : {0x5B, 0xA4}) {
            std::fill_n(last, row_size, unlikely);
            if (!decode()) return false;
            if (std::any_of(last, last + row_size, [unlikely](std::uint8_t byte) { return byte != unlikely; }))
                return true;
        }
        return false;
    }

    // As `decode`, of rows that the library converts.
    int convert(TIFF* file, std::uint32_t* pixels, const LINES& lines, unsigned start, unsigned row,
                unsigned rows) const
    {
        char reason[1024] = "";
        TIFFRGBAImage image{};
        if (!TIFFRGBAImageBegin(&image, file, 1, reason)) return -1;
        image.req_orientation = image.orientation;  // as it is stored
        image.row_offset = int(row);
        const bool read = TIFFRGBAImageGet(&image, pixels, layout_.width, rows);
        TIFFRGBAImageEnd(&image);
        for (unsigned y = 0; read && y < rows; ++y) {
            SCANLINEBUF line = format_;
            line.pixels = lines.pixels.get() + (start + y) * format_.bytes_per_line();
            const std::uint32_t* const from = pixels + std::size_t{y} * layout_.width;
            for (unsigned plane = 0; plane < 3; ++plane)
                for (unsigned x = 0; x < layout_.width; ++x) line.plane(plane)[x] = std::uint8_t(from[x] >> 8 * plane);
        }
        return read ? 0 : -1;
    }

    // One row of strips or tiles, whose first line is the `start`th of `lines`. What a decoder leaves out is empty, and
    // never what was in memory before.
    int decode(std::size_t reader, LINES& lines, unsigned start) const
    {
        TIFF* const file = readers_[reader].get();
        SCRATCH scratch;
        std::uint8_t* const block = blocks_.empty() ? scratch.bytes(block_size_ + tile_size_) : blocks_[reader].get();
        std::memset(block, 0, block_size_);
        const unsigned row = lines.first + start, rows = std::min(layout_.rows, layout_.height - row);
        const std::size_t row_size = layout_.rowSize(), plane_size = row_size * layout_.rows;
        if (layout_.converted) return convert(file, reinterpret_cast<std::uint32_t*>(block), lines, start, row, rows);
        for (unsigned sample = 0; sample < (layout_.planes ? layout_.samples : 1); ++sample) {
            std::uint8_t* const to = block + sample * plane_size;
            if (!layout_.tiles) {
                const tmsize_t size = tmsize_t(row_size * rows);
                const std::uint32_t strip = TIFFComputeStrip(file, row, std::uint16_t(sample));
                if (!decodeRows(to, std::size_t(size), row_size,
                                [&] { return TIFFReadEncodedStrip(file, strip, to, size) == size; }))
                    return -1;
                continue;
            }
            const std::size_t tile_row = std::size_t(TIFFTileRowSize(file));
            const tmsize_t size = TIFFTileSize(file);
            std::uint8_t* const tile = block + block_size_;
            for (unsigned x = 0; x < layout_.width; x += layout_.tile_width) {
                std::memset(tile, 0, std::size_t(size));
                const std::uint32_t number = TIFFComputeTile(file, x, row, 0, std::uint16_t(sample));
                if (!decodeRows(tile, std::size_t(size), tile_row,
                                [&] { return TIFFReadEncodedTile(file, number, tile, size) == size; }))
                    return -1;
                const std::size_t at = std::size_t{x} * layout_.bits * (layout_.planes ? 1 : layout_.samples) / 8;
                for (unsigned y = 0; y < rows; ++y)
                    std::memcpy(to + y * row_size + at, tile + y * tile_row, std::min(tile_row, row_size - at));
            }
        }
        for (unsigned y = 0; y < rows; ++y) {
            SCANLINEBUF line = format_;
            line.pixels = lines.pixels.get() + (start + y) * format_.bytes_per_line();
            convertRow(layout_, block + y * row_size, plane_size, line);
        }
        return 0;
    }

    // Pictures in one large strip; with planes apart, each has a reader of its own.
    int readRow(SCANLINEBUF& to)
    {
        SCRATCH scratch;
        const std::size_t size = layout_.rowSize();
        std::uint8_t* const rows = scratch.bytes(size * readers_.size());
        std::memset(rows, 0, size * readers_.size());
        constexpr std::uint8_t unlikely = 0x5B;  // all over a line of this length
        if (isFax(layout_.compression)) std::fill_n(rows, size, unlikely);
        for (std::size_t i = 0; i < readers_.size(); ++i)
            if (TIFFReadScanline(readers_[i].get(), rows + i * size, line_, std::uint16_t(i)) < 0) return -1;
        if (isFax(layout_.compression) &&
            std::all_of(rows, rows + size, [](std::uint8_t byte) { return byte == unlikely; }))
            return -1;
        convertRow(layout_, rows, size, to);
        ++line_;
        return 0;
    }

    static constexpr const char* SAVE_AGAIN = "Save it again in an image editor";

    std::string path_;
    std::atomic<bool> warned_ = false;  // of missing content
    std::vector<TIFFPTR> readers_;
    std::size_t block_size_ = 0, tile_size_ = 0;  // bytes that a reader needs: a row of strips or tiles, and one tile
    std::vector<std::unique_ptr<std::uint8_t[]>> blocks_;  // of each reader, where they are large
    LAYOUT layout_;
    SCANLINEBUF format_;
    bool begun_ = false, reading_ = false, in_blocks_ = false;
    unsigned line_ = 0, group_lines_ = 0;
    LINES lines_[2];
    LINES *current_ = &lines_[0], *other_ = &lines_[1];
    KXTASKGROUP ahead_;  // last: it ends before what it uses
};

}  // namespace

std::unique_ptr<PICTUREFILE> openTiff(const std::string& path)
{
    auto file = std::make_unique<TIFFFILE>(path);
    if (*file) return file;
    KXLOG(LOG_LEVEL_ERROR, "The picture is damaged, or its end is missing. Send it again");
    return nullptr;
}
