#include "picture.h"

#include "kxlib/colour/lists.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/threads/parallel.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstdarg>
#include <cstring>
#include <strings.h>
#include <tiffio.h>

namespace {

// Bytes of lines that are decoded at a time, twice: few enough to stay in the cache, unless each reader needs more for
// one strip.
constexpr std::size_t LEAST_AHEAD = 4 << 20, MOST_AHEAD = 24 << 20;
constexpr unsigned MOST_READERS = 8, MOST_PLANES = 64;

int logError(TIFF*, void*, const char*, const char* format, va_list arguments)
{
    char text[300];
    std::vsnprintf(text, sizeof text, format, arguments);
    KXLOG(LOG_LEVEL_ERROR, "%s", text);
    return 1;
}

using TIFFPTR = std::unique_ptr<TIFF, void (*)(TIFF*)>;
TIFFPTR openFile(const std::string& path)
{
    TIFFOpenOptions* const options = TIFFOpenOptionsAlloc();
    TIFFOpenOptionsSetErrorHandlerExtR(options, logError, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(
        options, [](TIFF*, void*, const char*, const char*, va_list) { return 1; }, nullptr);
    TIFFPTR file(TIFFOpenExt(path.c_str(), "rm", options), TIFFClose);
    TIFFOpenOptionsFree(options);
    return file;
}

template <class Value> Value field(TIFF* file, unsigned tag, Value missing)
{
    Value value = missing;
    return TIFFGetFieldDefaulted(file, tag, &value) ? value : missing;
}

// How the samples of a directory lie in the file.
struct LAYOUT {
    unsigned width = 0, height = 0, samples = 1, bits = 8;
    unsigned photometric = PHOTOMETRIC_MINISBLACK;
    bool planes = false, tiles = false;  // one plane after the other; in tiles
    unsigned tile_width = 0, rows = 1;   // of a strip or tile
    unsigned colours = 1;                // leading samples that are delivered
    int alpha = -1;                      // sample that is delivered as the last plane
    std::vector<std::uint8_t> palette;   // red, green, blue of each value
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
    const bool whole = layout.samples == to.channels && layout.palette.empty();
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
    } else if (!whole) {
        std::memcpy(to.pixels, all, layout.colours * plane);
        if (layout.alpha >= 0) std::memcpy(to.plane(layout.colours), all + std::size_t(layout.alpha) * plane, plane);
    }
    if (layout.photometric == PHOTOMETRIC_MINISWHITE) bufNegative(to.pixels, to.pixels, plane);
    if (layout.photometric == PHOTOMETRIC_CIELAB || layout.photometric == PHOTOMETRIC_ICCLAB)
        convertLab(to, layout.photometric == PHOTOMETRIC_CIELAB);
}

// Names and values of further channels, as image editors note them.
std::vector<CMYKCOLOUR> editorChannels(TIFF* file)
{
    std::vector<CMYKCOLOUR> colours;
    std::uint32_t size = 0;
    const std::uint8_t* data = nullptr;
    if (!TIFFGetField(file, TIFFTAG_PHOTOSHOP, &size, &data)) return colours;
    const std::span<const std::uint8_t> names = editorBlock({data, size}, 1006),
                                        values = editorBlock({data, size}, 1007);
    for (std::size_t i = 0; i < names.size() && names[i] && i + 1 + names[i] <= names.size(); i += 1 + names[i])
        colours.push_back({.name = std::string(reinterpret_cast<const char*>(&names[i]) + 1, names[i])});
    for (std::size_t i = 0; i < colours.size() && 14 * (i + 1) <= values.size(); ++i) {
        const std::uint8_t* const one = &values[14 * i];
        if (bigEndian(one, 2) == 2)  // CMYK, 0 = full ink
            for (unsigned c = 0; c < 4; ++c) colours[i].device[(c + 1) % 4] = std::uint8_t(255 - one[2 + 2 * c]);
        else if (bigEndian(one, 2) == 7) {  // L*a*b*, in hundredths
            colours[i].flags |= COLOUR_LAB;
            colours[i].L = bigEndian(one + 2, 2) / 100.;
            colours[i].a = std::int16_t(bigEndian(one + 4, 2)) / 100.;
            colours[i].b = std::int16_t(bigEndian(one + 6, 2)) / 100.;
        }
    }
    return colours;
}

// An ink by its name: a usual one has its usual colour.
CMYKCOLOUR inkOfName(const std::string& name)
{
    for (unsigned type = BAND_CYAN; type <= BAND_NEON_PINK; ++type)
        if (const auto ink = KXBandTypeToColour(BANDTYPE(type));
            ink && ::strcasecmp(ink->name.c_str(), name.c_str()) == 0)
            return *ink;
    return {.name = name, .device = {128, 0, 0, 0}};
}

class TIFFFILE final : public PICTUREFILE {
public:
    explicit TIFFFILE(const std::string& path) : path_(path) { readers_.push_back(openFile(path)); }
    explicit operator bool() const { return readers_[0] != nullptr; }

    int next(PICTURE& picture) override
    {
        ahead_.wait();
        TIFF* const file = readers_[0].get();
        do {
            if (begun_ && TIFFLastDirectory(file)) return 1;
            if (begun_ && !TIFFReadDirectory(file)) {
                KXLOG(LOG_LEVEL_ERROR, "The file names a further picture, which can't be read");
                return -1;
            }
            begun_ = true;
        } while (field<std::uint32_t>(file, TIFFTAG_SUBFILETYPE, 0) & (FILETYPE_REDUCEDIMAGE | FILETYPE_MASK));
        picture = {};
        if (understand(picture) != 0) return -1;
        format_ = picture.format;
        reading_ = false;
        return 0;
    }

    int readLine(SCANLINEBUF& to) override
    {
        if (!reading_) startLines();  // only now, since the picture's size may yet be refused
        if (!in_blocks_) return readRow(to);
        if (line_ == current_->first + current_->lines) {
            ahead_.wait();
            std::swap(current_, other_);
            fetch(*other_, current_->first + current_->lines);
        }
        if (current_->damaged) return -1;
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

    int refuse(const char* what, unsigned number) const
    {
        KXLOG(LOG_LEVEL_ERROR, "TIFF pictures with %s %u can't be read", what, number);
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
        layout.photometric = field<std::uint16_t>(file, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK);
        layout.planes = layout.samples > 1 &&
                        field<std::uint16_t>(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG) == PLANARCONFIG_SEPARATE;
        layout.tiles = TIFFIsTiled(file);
        layout.rows =
            field<std::uint32_t>(file, layout.tiles ? TIFFTAG_TILELENGTH : TIFFTAG_ROWSPERSTRIP, layout.height);
        layout.rows = std::clamp(layout.rows, 1u, std::max(1u, layout.tiles ? layout.rows : layout.height));
        layout.tile_width = layout.tiles ? field<std::uint32_t>(file, TIFFTAG_TILEWIDTH, 0) : layout.width;
        if (!layout.width || layout.width > WIDEST_PICTURE || !layout.tile_width || layout.tile_width > WIDEST_PICTURE)
            return refuse("the width", layout.width);
        if (!layout.height || layout.height > HIGHEST_PICTURE || (layout.tiles && layout.rows > 4096))
            return refuse("the height", layout.height);
        if (!layout.samples || layout.samples > MOST_PLANES) return refuse("the number of samples", layout.samples);
        const unsigned kind = field<std::uint16_t>(file, TIFFTAG_SAMPLEFORMAT, SAMPLEFORMAT_UINT);
        if ((layout.bits != 1 && layout.bits != 2 && layout.bits != 4 && layout.bits != 8 && layout.bits != 16) ||
            kind == SAMPLEFORMAT_IEEEFP)
            return refuse("a depth of", layout.bits);
        // Only the a* and b* of L*a*b* have a meaning with a sign.
        const bool signed_lab = kind == SAMPLEFORMAT_INT && layout.photometric == PHOTOMETRIC_CIELAB;
        if (kind != SAMPLEFORMAT_UINT && kind != SAMPLEFORMAT_VOID && !signed_lab)
            return refuse("signed or complex samples of the format", kind);

        if (field<std::uint16_t>(file, TIFFTAG_COMPRESSION, COMPRESSION_NONE) == COMPRESSION_JPEG &&
            layout.photometric == PHOTOMETRIC_YCBCR) {
            TIFFSetField(file, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
            layout.photometric = PHOTOMETRIC_RGB;
        }
        if (readColours(picture) != 0) return -1;

        picture.height = layout.height;
        picture.orientation = field<std::uint16_t>(file, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
        picture.format.width = layout.width;
        picture.format.bits = layout.bits == 16 ? 16 : 8;
        picture.format.channels = layout.colours + (layout.alpha >= 0);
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

    // Which samples are colours, what they are, and which one is the alpha channel.
    int readColours(PICTURE& picture)
    {
        TIFF* const file = readers_[0].get();
        LAYOUT& layout = layout_;
        std::uint16_t extras = 0;
        const std::uint16_t* kinds = nullptr;
        TIFFGetFieldDefaulted(file, TIFFTAG_EXTRASAMPLES, &extras, &kinds);
        extras = std::uint16_t(std::min<unsigned>(extras, layout.samples - 1));
        const unsigned colours = layout.samples - extras;
        for (unsigned i = 0; i < extras && layout.alpha < 0; ++i)
            if (kinds[i] == EXTRASAMPLE_ASSOCALPHA || kinds[i] == EXTRASAMPLE_UNASSALPHA) {
                layout.alpha = int(colours + i);
                picture.format.flags =
                    kinds[i] == EXTRASAMPLE_ASSOCALPHA ? SCANLINE_PREMULTIPLIED_ALPHA : SCANLINE_ALPHA;
            }
        switch (layout.photometric) {
        case PHOTOMETRIC_MINISWHITE:
        case PHOTOMETRIC_MINISBLACK:
            layout.colours = 1;
            picture.type = SEP_GREY;
            return 0;
        case PHOTOMETRIC_PALETTE: {
            const std::uint16_t* map[3] = {};
            if (layout.bits > 8 || layout.samples != 1 ||
                !TIFFGetField(file, TIFFTAG_COLORMAP, &map[0], &map[1], &map[2]))
                return refuse("a palette of depth", layout.bits);
            for (unsigned i = 0; i < 1u << layout.bits; ++i)
                for (const std::uint16_t* colour : map) layout.palette.push_back(std::uint8_t(colour[i] >> 8));
            layout.palette.resize(3 * 256);
            layout.colours = 3;
            picture.type = SEP_RGB;
            return 0;
        }
        case PHOTOMETRIC_RGB:
        case PHOTOMETRIC_CIELAB:
        case PHOTOMETRIC_ICCLAB:
            if (layout.samples < 3) return refuse("the number of samples", layout.samples);
            layout.colours = 3;
            picture.type = layout.photometric == PHOTOMETRIC_RGB ? SEP_RGB : SEP_LAB;
            return 0;
        case PHOTOMETRIC_SEPARATED: return readInks(picture, colours, extras, kinds);
        default: return refuse("the colour model", layout.photometric);
        }
    }

    int readInks(PICTURE& picture, unsigned colours, unsigned extras, const std::uint16_t* kinds)
    {
        TIFF* const file = readers_[0].get();
        std::vector<CMYKCOLOUR> inks;
        const char* names = nullptr;
        if (field<std::uint16_t>(file, TIFFTAG_INKSET, INKSET_CMYK) != INKSET_CMYK) {
            // the library takes those after the fourth for extras
            colours = layout_.alpha >= 0 ? unsigned(layout_.alpha) : layout_.samples;
            if (TIFFGetField(file, TIFFTAG_INKNAMES, &names) && names)
                for (; inks.size() < colours && *names; names += std::strlen(names) + 1)
                    inks.push_back(inkOfName(names));
        }
        for (const BANDTYPE ink : {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK})
            if (inks.size() < colours && inks.size() == ink - BAND_CYAN + 0u)
                inks.push_back(KXBandTypeToColour(ink).value_or(CMYKCOLOUR{}));
        while (inks.size() < colours) inks.push_back(inkOfName("Ink " + std::to_string(inks.size() + 1)));
        // Spots of image editors follow the colours as samples without a meaning in the file itself.
        const std::vector<CMYKCOLOUR> channels = editorChannels(file);
        for (unsigned i = 0;
             i < extras && inks.size() < layout_.samples && kinds[i] == EXTRASAMPLE_UNSPECIFIED && i < channels.size();
             ++i)
            inks.push_back(channels[i]);
        layout_.colours = unsigned(inks.size());
        const bool cmyk =
            inks.size() == 4 &&
            std::equal(inks.begin(), inks.end(), std::begin({BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK}),
                       [](const CMYKCOLOUR& ink, BANDTYPE type) { return ink.band_type == type; });
        picture.type = cmyk ? SEP_CMYK : SEP_NONE;
        if (!cmyk) picture.colours = std::move(inks);
        return 0;
    }

    void startLines()
    {
        reading_ = true;
        line_ = 0;
        const std::size_t block = layout_.rowSize() * (layout_.planes ? layout_.samples : 1) * layout_.rows;
        in_blocks_ = layout_.tiles || block <= MOST_AHEAD / 4;
        const std::size_t decoded = format_.bytes_per_line() * layout_.rows;
        const std::size_t group =
            std::max<std::size_t>(1, std::clamp(MOST_READERS * decoded, LEAST_AHEAD, MOST_AHEAD) / decoded);
        group_lines_ = unsigned(std::min<std::size_t>(
            group * layout_.rows, (layout_.height + layout_.rows - 1) / layout_.rows * std::size_t{layout_.rows}));
        const unsigned readers = in_blocks_       ? std::min(MOST_READERS, group_lines_ / layout_.rows)
                                 : layout_.planes ? layout_.samples
                                                  : 1;
        readers_.erase(readers_.begin() + 1, readers_.end());
        for (unsigned i = 1; i < readers; ++i) {
            TIFFPTR more = openFile(path_);
            if (!more || !TIFFSetSubDirectory(more.get(), TIFFCurrentDirOffset(readers_[0].get()))) break;
            if (int mode = 0; TIFFGetField(readers_[0].get(), TIFFTAG_JPEGCOLORMODE, &mode))
                TIFFSetField(more.get(), TIFFTAG_JPEGCOLORMODE, mode);
            readers_.push_back(std::move(more));
        }
        if (in_blocks_) {
            for (LINES& lines : lines_)
                lines.pixels = std::make_unique_for_overwrite<std::uint8_t[]>(group_lines_ * format_.bytes_per_line());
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
                        if (decode(readers_[reader].get(), lines, unsigned(block) * layout_.rows) != 0)
                            lines.damaged = true;
            });
        });
    }

    // One row of strips or tiles, whose first line is the `start`th of `lines`.
    int decode(TIFF* file, LINES& lines, unsigned start) const
    {
        const unsigned row = lines.first + start, rows = std::min(layout_.rows, layout_.height - row);
        const std::size_t row_size = layout_.rowSize(), plane_size = row_size * layout_.rows;
        SCRATCH scratch;
        std::uint8_t* const block = scratch.bytes(plane_size * (layout_.planes ? layout_.samples : 1));
        for (unsigned sample = 0; sample < (layout_.planes ? layout_.samples : 1); ++sample) {
            std::uint8_t* const to = block + sample * plane_size;
            if (!layout_.tiles) {
                if (TIFFReadEncodedStrip(file, TIFFComputeStrip(file, row, std::uint16_t(sample)), to,
                                         tmsize_t(row_size * rows)) != tmsize_t(row_size * rows))
                    return -1;
                continue;
            }
            SCRATCH inner;
            const std::size_t tile_row = std::size_t(TIFFTileRowSize(file));
            std::uint8_t* const tile = inner.bytes(std::size_t(TIFFTileSize(file)));
            for (unsigned x = 0; x < layout_.width; x += layout_.tile_width) {
                if (TIFFReadEncodedTile(file, TIFFComputeTile(file, x, row, 0, std::uint16_t(sample)), tile,
                                        TIFFTileSize(file)) < 0)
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
        for (std::size_t i = 0; i < readers_.size(); ++i)
            if (TIFFReadScanline(readers_[i].get(), rows + i * size, line_, std::uint16_t(i)) < 0) return -1;
        convertRow(layout_, rows, size, to);
        ++line_;
        return 0;
    }

    std::string path_;
    std::vector<TIFFPTR> readers_;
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
    return *file ? std::move(file) : nullptr;
}
