#include "kxlib/raster/ovimg_reader.h"

#include "kxlib/log/log.h"
#include "kxlib/raster/ovimg_tiles.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr std::size_t most_ahead = 32U << 20;          // bytes, but at least one row

// `width` pixels from pixel `first` on; the spare bits become 0.
void copyBits(const std::uint8_t* from, unsigned first, std::uint8_t* to, unsigned width)
{
    const std::size_t bytes = (width + 7) / 8;
    const unsigned shift = first % 8;
    from += first / 8;
    if (!shift) {
        std::memcpy(to, from, bytes);
    } else {
        const std::size_t both = (shift + width + 7) / 8 - 1;  // bytes that have another behind them
        for (std::size_t i = 0; i < both; ++i) to[i] = static_cast<std::uint8_t>(from[i] << shift | from[i + 1] >> (8 - shift));
        if (both < bytes) to[both] = static_cast<std::uint8_t>(from[both] << shift);
    }
    if (width % 8) to[bytes - 1] &= static_cast<std::uint8_t>(0xFF00 >> (width % 8));
}

} // namespace

OVIMGREADER::OVIMGREADER(const std::string& path, unsigned smallest_width)
    : file_(path, OVIMGFILE::READ), smallest_width_(smallest_width)
{
    load(true);
}

void OVIMGREADER::load(bool first)
{
    bool finished = false;
    auto directory = file_.readDirectory(finished);
    if (!directory) return;
    if (!first && (directory->header.width != directory_.header.width || directory->header.height != directory_.header.height ||
                   OVIMG_Planes(directory->header) != planes_ || directory->header.bits != header_.bits))
        return;                                        // another file under the old name
    rows_.clear();
    finished_ = finished;
    directory_ = std::move(*directory);
    level_ = &directory_.levels[0];
    for (OVIMGLEVEL& level : directory_.levels)
        if (smallest_width_ && level.width >= smallest_width_) level_ = &level;

    header_ = directory_.header;
    header_.x_resolution *= double(level_->width) / header_.width;
    header_.y_resolution *= double(level_->height) / header_.height;
    header_.width = level_->width;
    header_.height = level_->height;
    planes_ = OVIMG_Planes(header_);
    plane_ = (std::size_t{header_.width} * header_.bits + 7) / 8;
    plane_stride_ = level_->lineBytes(header_.bits) * level_->columns();
    line_stride_ = plane_stride_ * planes_;
    ahead_ = static_cast<unsigned>(std::clamp<std::size_t>(most_ahead / (line_stride_ * level_->tile_height), 1, 2));
}

void OVIMGREADER::lookForMore(unsigned line)
{
    if (line >= level_->lines && !finished_ && file_.hasNewDirectory()) load(false);
}

std::uint8_t OVIMGREADER::empty(unsigned plane) const
{
    const bool alpha = header_.alpha_flags & 0x80 && plane + 1 == planes_;
    return alpha ? 0 : static_cast<std::uint8_t>(OVIMG_Format(header_).fill);
}

void OVIMGREADER::unpack(ROW& row, unsigned plane, unsigned column)
{
    OVIMGTILE tile = level_->tiles[level_->index(row.number, plane, column, planes_)];
    if (tile.coding == OVIMGTILE::MISSING) {
        tile.coding = OVIMGTILE::CONSTANT;
        tile.place = empty(plane) ? (std::uint64_t{1} << header_.bits) - 1 : 0;
    }
    SCRATCH scratch;
    std::span<const std::uint8_t> packed;
    int result = 0;
    if (tile.coding != OVIMGTILE::CONSTANT) {
        std::uint8_t* bytes = scratch.bytes(tile.length);
        result = file_.read(tile.place, bytes, tile.length);
        packed = {bytes, tile.length};
    }
    if (result == 0)
        result = ovimgUnpack(packed, tile, *level_, header_.bits,
                             row.pixels.get() + plane * plane_stride_ + column * level_->lineBytes(header_.bits), line_stride_);
    if (result == 0) return;
    row.damaged[plane] = true;
    if (!logged_.exchange(true))
        KXLOG(LOG_LEVEL_ERROR, "Cannot read imaged page %s: it is damaged near line %u", file_.path().c_str(), row.number * level_->tile_height);
}

OVIMGREADER::ROW& OVIMGREADER::begin(unsigned number, unsigned first_plane, unsigned planes)
{
    auto found = std::find_if(rows_.begin(), rows_.end(), [&](const auto& row) { return row->number == number; });
    if (found == rows_.end()) {
        if (rows_.size() < ahead_ + 2) {
            auto row = std::make_unique<ROW>();
            row->pixels = std::make_unique_for_overwrite<std::uint8_t[]>(line_stride_ * level_->tile_height);
            row->damaged = std::make_unique<std::atomic<bool>[]>(planes_);
            found = rows_.insert(rows_.end(), std::move(row));
        } else {
            found = std::min_element(rows_.begin(), rows_.end(), [](const auto& a, const auto& b) { return a->used < b->used; });
            (*found)->waiting.clear();
            (*found)->tasks.wait();
        }
        ROW& fresh = **found;
        fresh.number = number;
        fresh.planes.assign(planes_, false);
        for (unsigned plane = 0; plane < planes_; ++plane) fresh.damaged[plane] = false;
    }
    ROW& row = **found;
    row.used = ++clock_;
    for (unsigned plane = first_plane; plane < first_plane + planes; ++plane) {
        if (row.planes[plane]) continue;
        row.planes[plane] = true;
        row.ready = false;
        for (unsigned column = 0; column < level_->columns(); ++column) row.waiting.emplace_back(plane, column);
    }
    return row;
}

void OVIMGREADER::start(ROW& row, std::size_t tiles)
{
    for (; tiles && !row.waiting.empty(); --tiles) {
        const auto [plane, column] = row.waiting.back();
        row.waiting.pop_back();
        row.tasks.run([this, &row, plane, column] { unpack(row, plane, column); });
    }
}

const OVIMGREADER::ROW& OVIMGREADER::row(unsigned line, unsigned first_plane, unsigned planes)
{
    const unsigned number = (level_->first_y + line) / level_->tile_height;
    ROW& wanted = begin(number, first_plane, planes);
    if (wanted.ready) {
        // A few tiles with each line: all of a row at once would keep every core from what is done with the lines.
        const auto next = std::find_if(rows_.begin(), rows_.end(), [](const auto& row) { return !row->waiting.empty(); });
        if (next != rows_.end()) start(**next, 2 * level_->columns() * planes / level_->tile_height + 1);
        return wanted;
    }
    start(wanted, wanted.waiting.size());
    // Forwards from the first row on, or backwards: the rows that come next.
    const unsigned present = (level_->first_y + level_->lines + level_->tile_height - 1) / level_->tile_height;
    const int step = number == last_row_ + 1 || number == 0 ? 1 : number + 1 == last_row_ ? -1 : 0;
    for (unsigned i = 1, next = number + step; step && i <= ahead_ && next < present; ++i, next += step) {
        ROW& row = begin(next, first_plane, planes);
        if (i == 1) start(row, row.waiting.size());
    }
    last_row_ = number;
    wanted.tasks.wait();
    wanted.ready = true;
    return wanted;
}

void OVIMGREADER::copy(const ROW& row, unsigned plane, unsigned line, std::uint8_t* to) const
{
    const std::uint8_t* from = row.pixels.get() + (level_->first_y + line) % level_->tile_height * line_stride_ + plane * plane_stride_;
    if (header_.bits == 1) copyBits(from, level_->first_x, to, header_.width);
    else std::memcpy(to, from + std::size_t{level_->first_x} * header_.bits / 8, plane_);
}

int OVIMGREADER::readPlane(unsigned plane, unsigned line, std::uint8_t* to)
{
    lookForMore(line);
    if (line >= level_->lines) {
        SCANLINEBUF one{.width = header_.width, .bits = header_.bits, .fill = empty(plane), .pixels = to};
        scanlinebufClear(one);
        return 0;
    }
    const ROW& from = row(line, plane, 1);
    copy(from, plane, line, to);
    return from.damaged[plane] ? -1 : 0;
}

int OVIMGREADER::readLine(unsigned line, std::uint8_t* to)
{
    lookForMore(line);
    if (line >= level_->lines) {
        SCANLINEBUF all = OVIMG_Format(header_);
        all.pixels = to;
        scanlinebufClear(all);
        return 0;
    }
    const ROW& from = row(line, 0, planes_);
    int result = 0;
    for (unsigned plane = 0; plane < planes_; ++plane) {
        copy(from, plane, line, to + plane * plane_);
        if (from.damaged[plane]) result = -1;
    }
    return result;
}

bool OVIMGREADER::planeIsBlank(unsigned plane, unsigned line)
{
    lookForMore(line);
    if (line >= level_->lines) return true;
    const std::uint64_t none = empty(plane) ? (std::uint64_t{1} << header_.bits) - 1 : 0;
    const OVIMGTILE* tile = &level_->tiles[level_->index((level_->first_y + line) / level_->tile_height, plane, 0, planes_)];
    bool known = true;                                 // from the directory alone
    for (unsigned column = 0; column < level_->columns(); ++column, ++tile) {
        if (tile->coding == OVIMGTILE::MISSING || (tile->coding == OVIMGTILE::CONSTANT && tile->place == none)) continue;
        if (tile->coding == OVIMGTILE::CONSTANT) return false;
        known = false;
    }
    if (known) return true;
    SCRATCH scratch;
    const SCANLINEBUF one{.width = header_.width, .bits = header_.bits, .fill = empty(plane), .pixels = scratch.bytes(plane_)};
    return readPlane(plane, line, one.pixels) == 0 && scanlinebufIsBlank(one);
}
