#include "kxlib/raster/ovimg_tiles.h"

#include "kxlib/raster/kernel_table.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <zstd.h>

namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;

// One of each for a thread.
template <class Context, Context* (*create)(), std::size_t (*destroy)(Context*)> Context* context()
{
    static thread_local std::unique_ptr<Context, decltype(destroy)> own(nullptr, destroy);
    if (!own) own.reset(create());
    if (!own) throw std::bad_alloc();
    return own.get();
}

// The length in `packed`; 0 when that would be more than `most`.
std::size_t compress(const u8* from, std::size_t size, int level, u8* packed, std::size_t most)
{
    const std::size_t length = ZSTD_compressCCtx(context<ZSTD_CCtx, ZSTD_createCCtx, ZSTD_freeCCtx>(), packed, most, from, size, level);
    return ZSTD_isError(length) ? 0 : length;
}

std::optional<unsigned> constantOf(const u8* samples, std::size_t size, unsigned bits)
{
    const std::size_t sample = (bits + 7) / 8;
    if (std::memcmp(samples, samples + sample, size - sample) != 0) return std::nullopt;
    if (bits == 16) return *reinterpret_cast<const u16*>(samples);
    if (bits == 8) return *samples;
    return *samples == 0 || *samples == 0xFF ? std::optional<unsigned>(*samples & 1) : std::nullopt;
}

template <class Sample> void differences(const u8* from, u8* to, unsigned width)
{
    const Sample* __restrict source = reinterpret_cast<const Sample*>(from);
    Sample* __restrict target = reinterpret_cast<Sample*>(to);
    target[0] = source[0];
    for (unsigned x = 1; x < width; ++x) target[x] = static_cast<Sample>(source[x] - source[x - 1]);
}

// Four lines at a time, since each sample waits for the one before. In place: single bytes are stored fast only where the cache has them.
template <class Sample> void sums(u8* lines, std::size_t stride, unsigned width, unsigned height)
{
    const auto line = [&](unsigned y) { return reinterpret_cast<Sample*>(lines + y * stride); };
    unsigned y = 0;
    for (; y + 4 <= height; y += 4) {
        Sample *__restrict a = line(y), *__restrict b = line(y + 1), *__restrict c = line(y + 2), *__restrict d = line(y + 3);
        Sample one = 0, two = 0, three = 0, four = 0;
        for (unsigned x = 0; x < width; ++x) {
            a[x] = one = static_cast<Sample>(one + a[x]);
            b[x] = two = static_cast<Sample>(two + b[x]);
            c[x] = three = static_cast<Sample>(three + c[x]);
            d[x] = four = static_cast<Sample>(four + d[x]);
        }
    }
    for (; y < height; ++y) {
        Sample sum = 0;
        for (unsigned x = 0; x < width; ++x) line(y)[x] = sum = static_cast<Sample>(sum + line(y)[x]);
    }
}

template <class Sample> void repeatLast(u8* line, unsigned from, unsigned to)
{
    Sample* samples = reinterpret_cast<Sample*>(line);
    std::fill(samples + from, samples + to, samples[from - 1]);
}
void repeatLastBit(u8* line, unsigned from, unsigned to)
{
    const u8 last = static_cast<u8>(-((line[(from - 1) / 8] >> (7 - (from - 1) % 8)) & 1));
    if (from % 8) line[from / 8] = static_cast<u8>((line[from / 8] & (0xFF00 >> (from % 8))) | (last & (0xFF >> (from % 8))));
    std::memset(line + (from + 7) / 8, last, to / 8 - (from + 7) / 8);
}

void pad(const OVIMGPIXELS& pixels, const OVIMGLEVEL& level, unsigned bits)
{
    const std::size_t line = level.lineBytes(bits);
    const auto repeat = bits == 1 ? repeatLastBit : bits == 8 ? repeatLast<u8> : repeatLast<u16>;
    if (pixels.width < level.tile_width)
        for (unsigned y = 0; y < pixels.height; ++y) repeat(pixels.samples + y * line, pixels.width, level.tile_width);
    for (unsigned y = pixels.height; y < level.tile_height; ++y) std::memcpy(pixels.samples + y * line, pixels.samples + (y - 1) * line, line);
}

// As in a photograph: hardly any sample is like its neighbours. The quick compression finds only repetitions, and would look in vain.
bool isGrainy(const OVIMGPIXELS& pixels, std::size_t line, unsigned sample_bytes)
{
    const unsigned bytes = (pixels.width - 1) * sample_bytes;
    unsigned looked = 0, like_left = 0, like_above = 0;
    for (unsigned y = 1; y < pixels.height; y += 7, looked += bytes) {
        const u8 *const here = pixels.samples + y * line + sample_bytes, *const left = here - sample_bytes, *const above = here - line;
        for (std::size_t x = 0; x < bytes; ++x) {
            like_left += here[x] == left[x];
            like_above += here[x] == above[x];
        }
    }
    return 3 * std::max(like_left, like_above) < looked;
}

} // namespace

std::span<const u8> ovimgPack(const OVIMGPIXELS& pixels, const OVIMGLEVEL& level, unsigned bits, unsigned compression, u8* packed, OVIMGTILE& tile)
{
    const std::size_t line = level.lineBytes(bits), size = level.tileBytes(bits);
    pad(pixels, level, bits);
    if (const auto constant = constantOf(pixels.samples, size, bits)) {
        tile = {.place = *constant, .coding = OVIMGTILE::CONSTANT};
        return {};
    }
    const bool quick = compression == OVIMG_COMPRESS_QUICK;
    const OVIMGTILE raw{.length = static_cast<std::uint32_t>(size), .coding = OVIMGTILE::RAW};
    if (quick && bits > 1 && isGrainy(pixels, line, bits / 8)) {
        tile = raw;
        return {pixels.samples, size};
    }
    SCRATCH scratch;
    u8* source = pixels.samples;
    tile = {.coding = OVIMGTILE::PACKED};
    if (bits > 1 && !quick) {
        tile.coding = OVIMGTILE::PACKED_DIFFERENCES;
        source = scratch.bytes(size);
        for (std::size_t at = 0; at < size; at += line) (bits == 8 ? differences<u8> : differences<u16>)(pixels.samples + at, source + at, level.tile_width);
    }
    tile.length = static_cast<std::uint32_t>(compress(source, size, quick ? -3 : 1, packed, size - 1));
    if (tile.length) return {packed, tile.length};
    tile = raw;
    return {pixels.samples, size};
}

int ovimgUnpack(const OVIMGFILE& file, const OVIMGTILE& tile, const OVIMGLEVEL& level, unsigned bits, u8* samples)
{
    const std::size_t size = level.tileBytes(bits);
    if (tile.coding == OVIMGTILE::RAW) return file.read(tile.place, samples, size);
    if (tile.length > ZSTD_compressBound(size)) return -1;
    SCRATCH scratch;
    u8* const packed = scratch.bytes(tile.length);
    if (file.read(tile.place, packed, tile.length) != 0) return -1;
    if (ZSTD_decompressDCtx(context<ZSTD_DCtx, ZSTD_createDCtx, ZSTD_freeDCtx>(), samples, size, packed, tile.length) != size) return -1;
    if (tile.coding == OVIMGTILE::PACKED_DIFFERENCES) (bits == 8 ? sums<u8> : sums<u16>)(samples, level.lineBytes(bits), level.tile_width, level.tile_height);
    return 0;
}

void ovimgHalve(const u8* above, const u8* below, u8* to, unsigned width, unsigned bits)
{
    const unsigned pairs = width / 2, last = width - 1;
    if (bits == 8) {
        kxKernels.halve(above, below, to, pairs);
        if (width % 2) to[pairs] = static_cast<u8>((above[last] + below[last] + 1) / 2);
        return;
    }
    const u16 *__restrict a = reinterpret_cast<const u16*>(above), *__restrict b = reinterpret_cast<const u16*>(below);
    u16* __restrict means = reinterpret_cast<u16*>(to);
    for (std::size_t x = 0; x < pairs; ++x) means[x] = static_cast<u16>((a[2 * x] + a[2 * x + 1] + b[2 * x] + b[2 * x + 1] + 2) / 4);
    if (width % 2) means[pairs] = static_cast<u16>((a[last] + b[last] + 1) / 2);
}
