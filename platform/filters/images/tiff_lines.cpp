/*
 * Hands out the lines of a TIFF directory one by one in the caller's format, while other threads
 * decode the lines that follow. The first read() after begin() calls start(), which picks one of
 * two ways: groups of strips or tiles decoded into two buffers that swap roles, or one scanline at
 * a time through readRow(). For groups, fetch() spreads the blocks over several handles on the
 * same file, since a handle can serve only one thread at a time, and decode() brings them into
 * shape with convertRow() or convert(). The handles share the flag warned_, which makes later
 * reads fail once content is lost. end() has to come before the file moves to another directory,
 * because work in the background still uses handles and buffers.
 */
#include "tiff_lines.h"

#include "filters/common/jpeg_damage.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>

namespace {

// Bytes of lines that are decoded at a time, twice: few enough to stay in the cache, unless each reader needs more for
// one strip.
constexpr std::size_t LEAST_AHEAD = 4 << 20, MOST_AHEAD = 24 << 20;
// Also sets the size of a group in start(): that many blocks, as far as the two limits above
// allow.
constexpr unsigned MOST_READERS = 8;

// Whoever meets it says as an error what that means for the picture.
int logError(TIFF*, void*, const char*, const char* format, va_list arguments)
{
    char text[300];
    std::vsnprintf(text, sizeof text, format, arguments);
    KXLOG(LOG_LEVEL_WARNING, "%s", text);
    // Non-zero tells the library that the message is dealt with; after 0 it would go on to its
    // global handler.
    return 1;
}

// The strip or tile in work, whose JPEG data end with a marker of two bytes.
bool endsInFilling(TIFF* file, int count)
{
    const std::uint32_t strip = TIFFIsTiled(file) ? TIFFCurrentTile(file) : TIFFCurrentStrip(file);
    // Offset plus length is the first byte behind the data: 500 bytes at 1000 end at 1500, so the
    // marker is at 1498.
    const std::uint64_t end = TIFFGetStrileOffset(file, strip) + TIFFGetStrileByteCount(file, strip);
    return isJpegFilling(TIFFFileno(file), off_t(end) - 2, count);
}

// Some decoders only warn of what is missing, and go on.
int hearWarning(TIFF* file, void* damaged, const char*, const char* format, va_list arguments)
{
    char text[300];
    std::vsnprintf(text, sizeof text, format, arguments);
    int extraneous = 0;
    // The file is looked at only when the count is above the harmless limit. Returning here leaves
    // the picture undamaged, although the text also matches the first of the losses below.
    if (std::sscanf(text, "Corrupt JPEG data: %d extraneous", &extraneous) == 1 &&
        (extraneous <= HARMLESS_JPEG_REST || endsInFilling(file, extraneous)))
        return 1;
    constexpr std::string_view losses[] = {"Corrupt JPEG data", "Premature end of JPEG", "Premature EOF",
                                           "Improper JPEG strip/tile size", "Only decoded"};
    const bool lost = std::ranges::any_of(
        losses, [said = std::string_view(text)](std::string_view loss) { return said.starts_with(loss); });
    // Several readers may warn at once; exchange() lets only the first of them log, and later
    // losses stay silent. Warnings that match no entry are dropped.
    if (lost && !static_cast<std::atomic<bool>*>(damaged)->exchange(true)) KXLOG(LOG_LEVEL_WARNING, "%s", text);
    return 1;
}

// The handle keeps a pointer to `damaged`, so the flag must outlive it; TIFFLINES declares warned_
// before readers_ for that. The "m" in the mode turns memory mapping off. The options can go right
// after opening, as the library copies the handlers from them.
TIFFPTR openFile(const std::string& path, std::atomic<bool>& damaged)
{
    TIFFOpenOptions* const options = TIFFOpenOptionsAlloc();
    TIFFOpenOptionsSetErrorHandlerExtR(options, logError, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options, hearWarning, &damaged);
    TIFFPTR file(TIFFOpenExt(path.c_str(), "rm", options), TIFFClose);
    TIFFOpenOptionsFree(options);
    return file;
}

// A strip or tile that isn't in the file, as in maps with empty areas. The library would read the file's head in its
// place where nothing is compressed.
bool isLeftOut(TIFF* file, std::uint32_t strile) { return TIFFGetStrileOffset(file, strile) == 0; }

// `count` packed samples of 1, 2 or 4 bits to bytes; scaled to full range, or as the palette's numbers.
void widen(const std::uint8_t* from, std::uint8_t* to, std::size_t count, unsigned bits, bool scale)
{
    // The first sample is in the highest bits. With 2 bits the mask is 3, the factor 85 and a byte
    // holds 4 samples: 0xB1 gives 2, 3, 0, 1, or scaled 170, 255, 0, 85.
    const unsigned mask = (1u << bits) - 1, factor = scale ? 255 / mask : 1, in_byte = 8 / bits;
    for (std::size_t i = 0; i < count; ++i)
        to[i] = std::uint8_t((from[i / in_byte] >> (8 - bits - bits * (i % in_byte)) & mask) * factor);
}

// To L* from 0 to full scale, a* and b* with 128 in the middle, as in our lines.
void convertLab(SCANLINEBUF& line, bool signed_ab)
{
    const std::size_t count = line.width;
    if (line.bits == 8) {
        // Flipping the top bit moves -128..127 to 0..255, so that a signed 0 becomes 128. Unsigned
        // samples of 8 bits already lie that way.
        for (unsigned plane = 1; signed_ab && plane < 3; ++plane)
            for (std::uint8_t *sample = line.plane(plane), *end = sample + count; sample < end; ++sample)
                *sample ^= 0x80;
        return;
    }
    // Encoded with 16 bits, unsigned L* reaches its top at 0xFF00 and the middle of a* and b* is
    // 0x8000. Times 257/256 these become 0xFFFF and 0x8080, which is 128 * 257. Values above
    // 0xFF00 would overflow and are held at 65535.
    for (unsigned plane = 0; plane < 3; ++plane) {
        auto* const samples = reinterpret_cast<std::uint16_t*>(line.plane(plane));
        // With signed a* and b*, L* already uses the full range up to 65535.
        if (plane == 0 && signed_ab) continue;
        for (std::size_t i = 0; i < count; ++i)
            samples[i] = std::uint16_t(
                std::min<std::uint32_t>(65535, (signed_ab ? samples[i] ^ 0x8000u : samples[i]) * 257u / 256));
    }
}

// One row of the file, or a plane's row each, as a line.
void convertRow(const LAYOUT& layout, const std::uint8_t* row, std::size_t plane_distance, SCANLINEBUF& to)
{
    if (to.bits == 1) {  // a mask
        std::memcpy(to.pixels, row, to.bytes_per_line());
        return;
    }
    SCRATCH scratch;
    const std::size_t plane = to.bytes_per_plane_line();
    // If all samples are delivered in their stored order, they are unpacked straight into the
    // target. Otherwise they go to scratch memory first: of four samples with 0, 1 and 2 taken,
    // all four are unpacked and three copied.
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
    // Here the samples are numbers into the palette: value 5 takes its bytes 15, 16 and 17. With 8
    // bits the palette therefore needs 768 bytes.
    if (!layout.palette.empty()) {
        for (unsigned c = 0; c < 3; ++c)
            for (unsigned x = 0; x < layout.width; ++x) to.plane(c)[x] = layout.palette[3 * all[x] + c];
        if (layout.alpha) std::memcpy(to.plane(3), all + layout.taken.back() * plane, plane);
    } else if (!whole) {
        for (unsigned i = 0; i < layout.taken.size(); ++i)
            std::memcpy(to.plane(i), all + layout.taken[i] * plane, plane);
    }
    // Counts delivered planes, so it has to follow the copying above. They lie one behind the
    // other, which makes the leading ones a single stretch of bytes.
    if (layout.negative) bufNegative(to.pixels, to.pixels, layout.negative * plane);
    if (layout.photometric == PHOTOMETRIC_CIELAB || layout.photometric == PHOTOMETRIC_ICCLAB)
        convertLab(to, layout.photometric == PHOTOMETRIC_CIELAB);
}

}  // namespace

LAYOUT layoutOf(TIFF* file)
{
    LAYOUT layout;
    layout.width = field<std::uint32_t>(file, TIFFTAG_IMAGEWIDTH, 0);
    layout.height = field<std::uint32_t>(file, TIFFTAG_IMAGELENGTH, 0);
    layout.samples = field<std::uint16_t>(file, TIFFTAG_SAMPLESPERPIXEL, 1);
    layout.bits = field<std::uint16_t>(file, TIFFTAG_BITSPERSAMPLE, 1);
    // With a single sample both arrangements are the same, so the tag doesn't matter.
    layout.planes = layout.samples > 1 &&
                    field<std::uint16_t>(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG) == PLANARCONFIG_SEPARATE;
    layout.tiles = TIFFIsTiled(file);
    layout.rows = field<std::uint32_t>(file, layout.tiles ? TIFFTAG_TILELENGTH : TIFFTAG_ROWSPERSTRIP, layout.height);
    // A missing ROWSPERSTRIP reads as 4294967295, meaning one strip for everything; a height of
    // 1000 makes it 1000. The result is at least 1 because start() and fetch() divide by it, and
    // the inner max keeps the bounds in order when the height is 0.
    layout.rows = std::clamp(layout.rows, 1u, std::max(1u, layout.tiles ? layout.rows : layout.height));
    layout.tile_width = layout.tiles ? field<std::uint32_t>(file, TIFFTAG_TILEWIDTH, 0) : layout.width;
    layout.compression = compressionOf(file);
    return layout;
}

TIFFLINES::TIFFLINES(const std::string& path) : path_(path) { readers_.push_back(openFile(path, warned_)); }

// Decodes nothing yet: start() runs with the first read(), so a JPEG colour mode set on file()
// until then still reaches the other readers.
void TIFFLINES::begin(LAYOUT layout, const SCANLINEBUF& format)
{
    layout_ = std::move(layout);
    format_ = format;
    reading_ = false;
}

void TIFFLINES::end()
{
    // The tasks write to the blocks and lines freed below, so they have to be finished first.
    ahead_.wait();
    blocks_.clear();
    for (LINES& lines : lines_) lines.pixels.reset();
}

int TIFFLINES::read(std::uint8_t* to)
{
    if (!reading_) start();
    // A decoder may return a row and merely warn that data were missing; such a row counts as
    // damaged too.
    if (!in_blocks_) return readRow(to) == 0 && !warned_ ? 0 : -1;
    // Also true at the very first line, as start() leaves the current group empty at 0. The wait
    // must precede the swap, since the other group may still be in work; after it, the buffer just
    // used up is free for the next group.
    if (line_ == current_->first + current_->lines) {
        ahead_.wait();
        std::swap(current_, other_);
        fetch(*other_, current_->first + current_->lines);
    }
    // One bad block condemns its whole group. line_ stays where it is, so further calls fail as
    // well.
    if (current_->damaged) return -1;
    std::memcpy(to, current_->pixels.get() + (line_ - current_->first) * format_.bytes_per_line(),
                format_.bytes_per_line());
    ++line_;
    return 0;
}

void TIFFLINES::start()
{
    reading_ = true;
    line_ = 0;
    const std::size_t block = layout_.rowSize() * (layout_.planes ? layout_.samples : 1) * layout_.rows;
    // Up to 6 MiB a block is decoded whole. Tiles, converted pictures and JBIG are at any size, as
    // the library can't give them out by scanline.
    in_blocks_ =
        layout_.tiles || layout_.converted || layout_.compression == COMPRESSION_JBIG || block <= MOST_AHEAD / 4;
    const std::size_t decoded = format_.bytes_per_line() * layout_.rows;
    // Blocks of 1 MiB make a group of 8, those of 10 MiB one of 2, and those of 64 KiB one of 64.
    const std::size_t group =
        std::max<std::size_t>(1, std::clamp(MOST_READERS * decoded, LEAST_AHEAD, MOST_AHEAD) / decoded);
    // No more than the picture needs, in whole blocks: 1000 lines in strips of 64 give at most
    // 1024.
    group_lines_ = unsigned(std::min<std::size_t>(group * layout_.rows, (layout_.height + layout_.rows - 1) /
                                                                            layout_.rows * std::size_t{layout_.rows}));
    // More readers than blocks in a group would idle. Row by row, each plane gets a handle,
    // because a single one would have to change strips at every line.
    const unsigned readers = in_blocks_       ? std::min(MOST_READERS, group_lines_ / layout_.rows)
                             : layout_.planes ? layout_.samples
                                              : 1;
    block_size_ = layout_.converted ? std::size_t{layout_.width} * layout_.rows * 4 : block;
    tile_size_ = layout_.tiles && !layout_.converted ? std::size_t(TIFFTileSize(readers_[0].get())) : 0;
    // The first handle is the one file() gives out and stays; the others may stand at an earlier
    // directory.
    readers_.erase(readers_.begin() + 1, readers_.end());
    for (unsigned i = 1; i < readers; ++i) {
        TIFFPTR more = openFile(path_, warned_);
        // Goes by offset, because the first handle may stand at a directory outside the main
        // chain, such as a SubIFD.
        if (!more || !TIFFSetSubDirectory(more.get(), TIFFCurrentDirOffset(readers_[0].get()))) break;
        // This mode is a setting of the handle and not a tag in the file, so a newly opened one
        // doesn't have it.
        if (int mode = 0; TIFFGetField(readers_[0].get(), TIFFTAG_JPEGCOLORMODE, &mode))
            TIFFSetField(more.get(), TIFFTAG_JPEGCOLORMODE, mode);
        readers_.push_back(std::move(more));
    }
    if (in_blocks_) {
        for (LINES& lines : lines_)
            lines.pixels = std::make_unique_for_overwrite<std::uint8_t[]>(group_lines_ * format_.bytes_per_line());
        constexpr std::size_t large = 16 << 20;  // the threads' own memory outlives the picture
        // The size is part of the loop's condition: smaller blocks leave blocks_ empty, which
        // tells decode() to take scratch memory.
        for (std::size_t i = 0; i < readers_.size() && block_size_ + tile_size_ > large; ++i)
            blocks_.push_back(std::make_unique_for_overwrite<std::uint8_t[]>(block_size_ + tile_size_));
        fetch(*other_, 0);
        current_->first = current_->lines = 0;
    }
}

void TIFFLINES::fetch(LINES& lines, unsigned first)
{
    lines.first = first;
    // The inner min keeps the subtraction from wrapping. With 1000 lines in groups of 384, the
    // third has 232 and a fourth has none, so nothing is started.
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
bool TIFFLINES::decodeRows(std::uint8_t* to, std::size_t size, std::size_t row_size, const Decode& decode) const
{
    if (!isFax(layout_.compression)) return decode();
    std::uint8_t* const last = to + size - row_size;
    // The two fillings differ in every bit. A last row that is really all 0x5B survives the first
    // check but shows against 0xA4; one untouched both times is missing. `decode` must therefore
    // be repeatable.
    for (const std::uint8_t unlikely : {0x5B, 0xA4}) {
        std::fill_n(last, row_size, unlikely);
        if (!decode()) return false;
        if (std::any_of(last, last + row_size, [unlikely](std::uint8_t byte) { return byte != unlikely; })) return true;
    }
    return false;
}

// As `decode`, of rows that the library converts.
int TIFFLINES::convert(TIFF* file, std::uint32_t* pixels, const LINES& lines, unsigned start, unsigned row,
                       unsigned rows) const
{
    // The library expects room for 1024 characters here.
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
        // The library packs red into the lowest byte: 0xFF302010 gives 0x10, 0x20 and 0x30, and
        // the alpha on top is dropped.
        for (unsigned plane = 0; plane < 3; ++plane)
            for (unsigned x = 0; x < layout_.width; ++x) line.plane(plane)[x] = std::uint8_t(from[x] >> 8 * plane);
    }
    return read ? 0 : -1;
}

// One row of strips or tiles, whose first line is the `start`th of `lines`. What a decoder leaves out is empty, and
// never what was in memory before.
int TIFFLINES::decode(std::size_t reader, LINES& lines, unsigned start) const
{
    TIFF* const file = readers_[reader].get();
    SCRATCH scratch;
    std::uint8_t* const block = blocks_.empty() ? scratch.bytes(block_size_ + tile_size_) : blocks_[reader].get();
    std::memset(block, 0, block_size_);
    // The last block may be shorter: of 1000 lines in strips of 64, the one at 960 has 40.
    // plane_size still counts full blocks, so planes keep their distance.
    const unsigned row = lines.first + start, rows = std::min(layout_.rows, layout_.height - row);
    const std::size_t row_size = layout_.rowSize(), plane_size = row_size * layout_.rows;
    if (layout_.converted) return convert(file, reinterpret_cast<std::uint32_t*>(block), lines, start, row, rows);
    for (unsigned sample = 0; sample < (layout_.planes ? layout_.samples : 1); ++sample) {
        std::uint8_t* const to = block + sample * plane_size;
        if (!layout_.tiles) {
            const tmsize_t size = tmsize_t(row_size * rows);
            const std::uint32_t strip = TIFFComputeStrip(file, row, std::uint16_t(sample));
            if (isLeftOut(file, strip) || !decodeRows(to, std::size_t(size), row_size, [&] {
                    return TIFFReadEncodedStrip(file, strip, to, size) == size;
                }))
                return -1;
            continue;
        }
        const std::size_t tile_row = std::size_t(TIFFTileRowSize(file));
        const tmsize_t size = TIFFTileSize(file);
        std::uint8_t* const tile = block + block_size_;
        for (unsigned x = 0; x < layout_.width; x += layout_.tile_width) {
            std::memset(tile, 0, std::size_t(size));
            const std::uint32_t number = TIFFComputeTile(file, x, row, 0, std::uint16_t(sample));
            if (isLeftOut(file, number) || !decodeRows(tile, std::size_t(size), tile_row, [&] {
                    return TIFFReadEncodedTile(file, number, tile, size) == size;
                }))
                return -1;
            const std::size_t at = std::size_t{x} * layout_.bits * (layout_.planes ? 1 : layout_.samples) / 8;
            // The last tile can reach beyond the picture. For 300 pixels of 8-bit RGB in tiles of
            // 256, the second starts at byte 768 and only 132 of its 768 bytes are copied.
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
int TIFFLINES::readRow(std::uint8_t* to)
{
    SCRATCH scratch;
    const std::size_t size = layout_.rowSize();
    std::uint8_t* const rows = scratch.bytes(size * readers_.size());
    std::memset(rows, 0, size * readers_.size());
    constexpr std::uint8_t unlikely = 0x5B;  // all over a line of this length
    // Tried only once, unlike in decodeRows(): going back a line would mean decoding the strip
    // again from its start.
    if (isFax(layout_.compression)) std::fill_n(rows, size, unlikely);
    // The reader's number is also the plane's; with interleaved samples there is one reader, and
    // it gets the whole row.
    for (std::size_t i = 0; i < readers_.size(); ++i)
        if (TIFFReadScanline(readers_[i].get(), rows + i * size, line_, std::uint16_t(i)) < 0) return -1;
    if (isFax(layout_.compression) &&
        std::all_of(rows, rows + size, [](std::uint8_t byte) { return byte == unlikely; }))
        return -1;
    SCANLINEBUF line = format_;
    line.pixels = to;
    convertRow(layout_, rows, size, line);
    ++line_;
    return 0;
}
