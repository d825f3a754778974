#include "kxlib/raster/ovimg_tiles.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <zstd.h>

namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;

struct FREE {
    void operator()(ZSTD_CCtx* context) const { ZSTD_freeCCtx(context); }
    void operator()(ZSTD_DCtx* context) const { ZSTD_freeDCtx(context); }
};

// Grows, and keeps its bytes between two calls of a thread.
class BUFFER {
public:
    u8* bytes(std::size_t size)
    {
        if (size > size_) {
            bytes_ = std::make_unique_for_overwrite<u8[]>(size);
            size_ = size;
        }
        return bytes_.get();
    }

private:
    std::unique_ptr<u8[]> bytes_;
    std::size_t size_ = 0;
};

struct THREAD {
    std::unique_ptr<ZSTD_CCtx, FREE> packer{ZSTD_createCCtx()};
    std::unique_ptr<ZSTD_DCtx, FREE> unpacker{ZSTD_createDCtx()};
    BUFFER plain, packed;
};
THREAD& thread()
{
    static thread_local THREAD own;
    return own;
}

bool same(const u8* bytes, std::size_t size, std::size_t sample) { return std::memcmp(bytes, bytes + sample, size - sample) == 0; }

bool constant(const OVIMGWINDOW& window, unsigned bits)
{
    const std::size_t sample = bits / 8, line = window.width * sample;
    for (unsigned y = 0; y < window.height; ++y) {
        const u8* at = window.first + y * window.stride;
        if (std::memcmp(at, window.first, sample) != 0 || !same(at, line, sample)) return false;
    }
    return true;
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

} // namespace

std::span<const u8> ovimgPack(const OVIMGWINDOW& window, const OVIMGLEVEL& level, unsigned bits, unsigned compression, OVIMGTILE& tile)
{
    const std::size_t line = level.lineBytes(bits), size = level.tileBytes(bits);
    if (bits > 1 && constant(window, bits)) {
        tile.coding = OVIMGTILE::CONSTANT;
        tile.place = bits == 8 ? *window.first : *reinterpret_cast<const u16*>(window.first);
        return {};
    }
    THREAD& own = thread();
    u8* const plain = own.plain.bytes(2 * size);       // and a second half for the differences
    for (unsigned y = 0; y < level.tile_height; ++y) {
        u8* to = plain + y * line;
        if (y >= window.height) {
            std::memcpy(to, to - line, line);
            continue;
        }
        std::memcpy(to, window.first + y * window.stride, (std::size_t{window.width} * bits + 7) / 8);
        if (window.width == level.tile_width) continue;
        if (bits == 1) repeatLastBit(to, window.width, level.tile_width);
        else if (bits == 8) repeatLast<u8>(to, window.width, level.tile_width);
        else repeatLast<u16>(to, window.width, level.tile_width);
    }
    if (bits == 1 && (plain[0] == 0 || plain[0] == 0xFF) && same(plain, size, 1)) {
        tile.coding = OVIMGTILE::CONSTANT;
        tile.place = plain[0] & 1;
        return {};
    }

    const bool quick = compression == OVIMG_COMPRESS_QUICK;
    const u8* source = plain;
    tile.coding = OVIMGTILE::PACKED;
    if (bits > 1 && !quick) {
        tile.coding = OVIMGTILE::PACKED_DIFFERENCES;
        source = plain + size;
        for (unsigned y = 0; y < level.tile_height; ++y)
            bits == 8 ? differences<u8>(plain + y * line, plain + size + y * line, level.tile_width)
                      : differences<u16>(plain + y * line, plain + size + y * line, level.tile_width);
    }
    const std::size_t most = ZSTD_compressBound(size);
    u8* const packed = own.packed.bytes(most);
    const std::size_t length = ZSTD_compressCCtx(own.packer.get(), packed, most, source, size, quick ? -3 : 1);
    if (ZSTD_isError(length) || length >= size) {
        tile.coding = OVIMGTILE::RAW;
        return {plain, size};
    }
    return {packed, length};
}

int ovimgUnpack(std::span<const u8> packed, const OVIMGTILE& tile, const OVIMGLEVEL& level, unsigned bits, u8* to, std::size_t stride)
{
    const std::size_t line = level.lineBytes(bits), size = level.tileBytes(bits);
    if (tile.coding == OVIMGTILE::CONSTANT) {
        for (unsigned y = 0; y < level.tile_height; ++y, to += stride)
            if (bits == 16) std::fill_n(reinterpret_cast<u16*>(to), level.tile_width, static_cast<u16>(tile.place));
            else std::memset(to, bits == 1 ? -static_cast<int>(tile.place) : static_cast<int>(tile.place), line);
        return 0;
    }
    const u8* plain = packed.data();
    if (tile.coding != OVIMGTILE::RAW) {
        THREAD& own = thread();
        u8* const target = own.plain.bytes(size);
        if (ZSTD_decompressDCtx(own.unpacker.get(), target, size, packed.data(), packed.size()) != size) return -1;
        if (tile.coding == OVIMGTILE::PACKED_DIFFERENCES)
            bits == 8 ? sums<u8>(target, line, level.tile_width, level.tile_height) : sums<u16>(target, line, level.tile_width, level.tile_height);
        plain = target;
    }
    for (unsigned y = 0; y < level.tile_height; ++y) std::memcpy(to + y * stride, plain + y * line, line);
    return 0;
}
