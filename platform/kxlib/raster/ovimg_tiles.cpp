/*
 * Turns the samples of one tile into the bytes that a file keeps and back, and halves pairs of
 * lines for smaller levels. Packing pads the tile, tries for a constant, then lets Zstandard
 * compress the samples or their differences along each line, and falls back to the raw samples
 * when that saves nothing. The coding noted in the tile tells unpacking which steps to undo.
 * Zstandard's contexts are kept per thread and used again for the next tile.
 */
#include "kxlib/raster/ovimg_tiles.h"

#include "kxlib/raster/kernel_table.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <cstring>
#include <memory>
#define ZSTD_STATIC_LINKING_ONLY  // for the name of one parameter
#include <zstd.h>

namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;

// One of each for a thread.
template <class Context, Context* (*create)(), std::size_t (*destroy)(Context*)> Context* context()
{
    // Each instantiation has its own pointer, so a thread that both packs and unpacks holds two
    // contexts until it ends.
    static thread_local std::unique_ptr<Context, decltype(destroy)> own(nullptr, destroy);
    if (!own) own.reset(create());
    if (!own) throw std::bad_alloc();
    return own.get();
}

// Zstandard's levels. It looks for repetitions and then gives frequent bytes short codes; the lowest level all but
// skips the first.
enum METHOD { REPETITIONS_ONLY = -3, CODES_ONLY = -1000, BOTH = 1 };

// The length in `packed`; 0 when that would be more than `most`.
std::size_t compress(const u8* from, std::size_t size, METHOD method, u8* packed, std::size_t most)
{
    ZSTD_CCtx* const packer = context<ZSTD_CCtx, ZSTD_createCCtx, ZSTD_freeCCtx>();
    // Drops what an earlier call left unfinished, such as a frame that did not fit. Parameters
    // survive this, so both are set anew for each tile.
    ZSTD_CCtx_reset(packer, ZSTD_reset_session_only);
    ZSTD_CCtx_setParameter(packer, ZSTD_c_compressionLevel, method);
    // By default Zstandard leaves literals uncompressed at negative levels, which would leave
    // CODES_ONLY with next to nothing to do.
    ZSTD_CCtx_setParameter(packer, ZSTD_c_literalCompressionMode,
                           method == REPETITIONS_ONLY ? ZSTD_ps_disable : ZSTD_ps_enable);
    const std::size_t length = ZSTD_compress2(packer, packed, most, from, size);
    return ZSTD_isError(length) ? 0 : length;
}

// Compares the tile with itself moved on by one sample: if each equals the next, all are equal.
// For 1 bit the unit is a byte, so a repeated 0x55 passes that test and is refused at the end. The
// tile must be padded first, or leftovers outside the picture would count.
std::optional<unsigned> constantOf(const u8* samples, std::size_t size, unsigned bits)
{
    const std::size_t sample = (bits + 7) / 8;
    if (std::memcmp(samples, samples + sample, size - sample) != 0) return std::nullopt;
    if (bits == 16) return *reinterpret_cast<const u16*>(samples);
    if (bits == 8) return *samples;
    return *samples == 0 || *samples == 0xFF ? std::optional<unsigned>(*samples & 1) : std::nullopt;
}

// Wraps around: of the bytes 5, 3 the second becomes 254, and sums() turns 5 + 254 = 259 back into
// 3.
template <class Sample> void differences(const u8* from, u8* to, unsigned width)
{
    const Sample* __restrict source = reinterpret_cast<const Sample*>(from);
    Sample* __restrict target = reinterpret_cast<Sample*>(to);
    target[0] = source[0];
    for (unsigned x = 1; x < width; ++x) target[x] = static_cast<Sample>(source[x] - source[x - 1]);
}

// Moves bytes to higher places and fills with zeros. For `bytes` = 2 the indexes run from 14 to
// 29; those below 16 pick from the zero vector, the others bytes 0 to 13 of `samples`.
template <int bytes, class Vector> Vector shifted(Vector samples)
{
    using BYTES [[gnu::vector_size(16)]] = u8;
    constexpr BYTES places{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
    return Vector(__builtin_shuffle(BYTES{}, BYTES(samples), places + u8{16 - bytes}));
}

// In place. A sample would wait for the one before, so those of a vector are added up in steps of 1, 2, 4 and 8 places.
template <class Sample> void sums(u8* line, unsigned width)
{
    using VECTOR [[gnu::vector_size(16)]] = Sample;
    constexpr unsigned lanes = 16 / sizeof(Sample);
    Sample* const samples = reinterpret_cast<Sample*>(line);
    Sample before = 0;
    unsigned x = 0;
    for (; x + lanes <= width; x += lanes) {
        VECTOR some;
        std::memcpy(&some, samples + x, sizeof some);
        // For 16 bits a shift by two bytes is already one sample. There 1, 1, 1, 1 becomes 1, 2,
        // 2, 2 and then 1, 2, 3, 4.
        if constexpr (sizeof(Sample) == 1) some += shifted<1>(some);
        some += shifted<2>(some);
        some += shifted<4>(some);
        some += shifted<8>(some);
        const VECTOR all = some + before;
        std::memcpy(samples + x, &all, sizeof all);
        // Taken from `some`, which lacks the carry, so that the old `before` is added just once.
        before = static_cast<Sample>(before + some[lanes - 1]);
    }
    for (; x < width; ++x) samples[x] = before = static_cast<Sample>(before + samples[x]);
}

template <class Sample> void repeatLast(u8* line, unsigned from, unsigned to)
{
    Sample* samples = reinterpret_cast<Sample*>(line);
    std::fill(samples + from, samples + to, samples[from - 1]);
}
// With `from` = 11 the last bit is the third highest of byte 1: the mask 0xE0 keeps three bits,
// the low five are filled, and whole bytes follow from byte 2. `to` has to be a multiple of 8.
void repeatLastBit(u8* line, unsigned from, unsigned to)
{
    const u8 last = static_cast<u8>(-((line[(from - 1) / 8] >> (7 - (from - 1) % 8)) & 1));
    if (from % 8)
        line[from / 8] = static_cast<u8>((line[from / 8] & (0xFF00 >> (from % 8))) | (last & (0xFF >> (from % 8))));
    std::memset(line + (from + 7) / 8, last, to / 8 - (from + 7) / 8);
}

// Widens the lines first, so that the copies below them fill the corner too. The picture's part
// must have at least one column and one line to repeat.
void pad(const OVIMGPIXELS& pixels, const OVIMGLEVEL& level, unsigned bits)
{
    const std::size_t line = level.lineBytes(bits);
    const auto repeat = bits == 1 ? repeatLastBit : bits == 8 ? repeatLast<u8> : repeatLast<u16>;
    if (pixels.width < level.tile_width)
        for (unsigned y = 0; y < pixels.height; ++y) repeat(pixels.samples + y * line, pixels.width, level.tile_width);
    for (unsigned y = pixels.height; y < level.tile_height; ++y)
        std::memcpy(pixels.samples + y * line, pixels.samples + (y - 1) * line, line);
}

// As in a photograph: too few samples are like their neighbours for repetitions to be worth the search.
bool isGrainy(const OVIMGPIXELS& pixels, std::size_t line, unsigned sample_bytes)
{
    const unsigned bytes = (pixels.width - 1) * sample_bytes;
    unsigned looked = 0, like_left = 0, like_above = 0;
    for (unsigned y = 1; y < pixels.height; y += 7, looked += bytes) {
        const u8 *const here = pixels.samples + y * line + sample_bytes, *const left = here - sample_bytes,
                        *const above = here - line;
        for (std::size_t x = 0; x < bytes; ++x) {
            like_left += here[x] == left[x];
            like_above += here[x] == above[x];
        }
    }
    // With a single line or column nothing was looked at; 0 < 0 is false, and the tile counts as
    // not grainy.
    return 2 * std::max(like_left, like_above) < looked;
}

}  // namespace

std::span<const u8> ovimgPack(const OVIMGPIXELS& pixels, const OVIMGLEVEL& level, unsigned bits, unsigned compression,
                              u8* packed, OVIMGTILE& tile)
{
    const std::size_t line = level.lineBytes(bits), size = level.tileBytes(bits);
    pad(pixels, level, bits);
    if (const auto constant = constantOf(pixels.samples, size, bits)) {
        tile = {.place = *constant, .coding = OVIMGTILE::CONSTANT};
        return {};
    }
    const bool quick = compression == OVIMG_COMPRESS_QUICK;
    const METHOD method = !quick ? BOTH : bits > 1 && isGrainy(pixels, line, bits / 8) ? CODES_ONLY : REPETITIONS_ONLY;
    SCRATCH scratch;
    u8* source = pixels.samples;
    tile = {.coding = OVIMGTILE::PACKED};
    if (bits > 1 && method != REPETITIONS_ONLY) {
        tile.coding = OVIMGTILE::PACKED_DIFFERENCES;
        // The differences go elsewhere because the samples themselves are still needed if the tile
        // ends up RAW.
        source = scratch.bytes(size);
        for (std::size_t at = 0; at < size; at += line)
            (bits == 8 ? differences<u8> : differences<u16>)(pixels.samples + at, source + at, level.tile_width);
    }
    // The limit of size - 1 makes a tile that would not shrink come back as 0, which leads to RAW.
    tile.length = static_cast<std::uint32_t>(compress(source, size, method, packed, size - 1));
    if (tile.length) return {packed, tile.length};
    tile = {.length = static_cast<std::uint32_t>(size), .coding = OVIMGTILE::RAW};
    return {pixels.samples, size};
}

int ovimgUnpack(const OVIMGFILE& file, const OVIMGTILE& tile, const OVIMGLEVEL& level, unsigned bits, u8* samples)
{
    const std::size_t size = level.tileBytes(bits);
    if (tile.coding == OVIMGTILE::RAW) return file.read(tile.place, samples, size);
    // No frame that Zstandard makes from `size` bytes needs more than this bound, so a greater
    // length is refused before memory is asked for.
    if (tile.length > ZSTD_compressBound(size)) return -1;
    SCRATCH scratch;
    u8* const packed = scratch.bytes(tile.length);
    if (file.read(tile.place, packed, tile.length) != 0) return -1;
    // Error codes are huge values of size_t, so this one comparison catches failures as well as a
    // wrong size.
    if (ZSTD_decompressDCtx(context<ZSTD_DCtx, ZSTD_createDCtx, ZSTD_freeDCtx>(), samples, size, packed, tile.length) !=
        size)
        return -1;
    if (tile.coding == OVIMGTILE::PACKED_DIFFERENCES)
        for (std::size_t at = 0; at < size; at += level.lineBytes(bits))
            (bits == 8 ? sums<u8> : sums<u16>)(samples + at, level.tile_width);
    return 0;
}

void ovimgHalve(const u8* above, const u8* below, u8* to, unsigned width, unsigned bits)
{
    // A width of 5 gives two pairs and `last` = 4, which goes to to[2]; (width + 1) / 2 samples
    // are written.
    const unsigned pairs = width / 2, last = width - 1;
    if (bits == 8) {
        kxKernels.halve(above, below, to, pairs);
        if (width % 2) to[pairs] = static_cast<u8>((above[last] + below[last] + 1) / 2);
        return;
    }
    const u16* __restrict a = reinterpret_cast<const u16*>(above), * __restrict b = reinterpret_cast<const u16*>(below);
    u16* __restrict means = reinterpret_cast<u16*>(to);
    // The sum is an int, so four 16-bit samples fit. Adding 2 rounds halves up: 1, 2, 2, 1 gives 8
    // / 4 = 2.
    for (std::size_t x = 0; x < pairs; ++x)
        means[x] = static_cast<u16>((a[2 * x] + a[2 * x + 1] + b[2 * x] + b[2 * x + 1] + 2) / 4);
    if (width % 2) means[pairs] = static_cast<u16>((a[last] + b[last] + 1) / 2);
}
