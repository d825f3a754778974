/*
 * Turns the tiles of one level back into lines. A call first looks for a newer directory if its
 * line is not there yet, and answers a line that is still absent as empty. Otherwise row() finds
 * or begins the row of tiles, has tasks unpack it and waits, and the line is copied out. The rows
 * form a small cache that drops the one used longest ago. Tasks touch only their tile's pixels,
 * the row's damage marks and the log mark; all other state belongs to the calling thread.
 */
#include "kxlib/raster/ovimg_reader.h"

#include "kxlib/log/log.h"
#include "kxlib/raster/ovimg_tiles.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <cstring>
#include <tuple>

namespace {

constexpr std::size_t most_ahead = 32U << 20;  // bytes, but at least one row

// `width` pixels from pixel `first` on; the spare bits become 0.
void copyBits(const std::uint8_t* from, unsigned first, std::uint8_t* to, unsigned width)
{
    const std::size_t bytes = (width + 7) / 8;
    const unsigned shift = first % 8;
    from += first / 8;
    if (!shift) {
        std::memcpy(to, from, bytes);
    } else {
        // With shift 3 and width 10 the pixels end in source byte 1: `both` is 1, so to[0] joins
        // two bytes and to[1] takes the rest of byte 1 without reading byte 2.
        const std::size_t both = (shift + width + 7) / 8 - 1;  // bytes that have another behind them
        for (std::size_t i = 0; i < both; ++i)
            to[i] = static_cast<std::uint8_t>(from[i] << shift | from[i + 1] >> (8 - shift));
        if (both < bytes) to[both] = static_cast<std::uint8_t>(from[both] << shift);
    }
    // Width 10 gives 0xFF00 >> 2, whose low byte 0xC0 keeps the two pixels of the last byte.
    if (width % 8) to[bytes - 1] &= static_cast<std::uint8_t>(0xFF00 >> (width % 8));
}

void fill(std::uint8_t* to, std::size_t bytes, unsigned sample, unsigned bits)
{
    // A 16-bit sample with two equal bytes is a multiple of 257, such as 0xABAB, and can be set
    // bytewise like one of 8 bits.
    if (bits == 16 && sample % 257)
        std::fill_n(reinterpret_cast<std::uint16_t*>(to), bytes / 2, static_cast<std::uint16_t>(sample));
    else std::memset(to, static_cast<std::uint8_t>(bits == 1 ? sample * 255 : sample), bytes);
}

}  // namespace

OVIMGREADER::OVIMGREADER(const std::string& path, unsigned smallest_width) : file_(path, OVIMGFILE::READ)
{
    auto directory = file_.readDirectory(finished_);
    if (!directory) return;
    directory_ = std::move(*directory);
    level_ = &directory_.levels[0];
    // Levels shrink, so the last match is the smallest that is wide enough: of 1025, 513 and 257 a
    // wish for 300 takes 513. With 0, or a wish beyond the page, level 0 stays.
    for (OVIMGLEVEL& level : directory_.levels)
        if (smallest_width && level.width >= smallest_width) level_ = &level;

    header_ = directory_.header;
    // Must come before width and height are replaced, since it divides by those of the page.
    header_.x_resolution *= double(level_->width) / header_.width;
    header_.y_resolution *= double(level_->height) / header_.height;
    header_.width = level_->width;
    header_.height = level_->height;
    planes_ = OVIMG_Planes(header_);
    columns_ = level_->columns();
    plane_ = (std::size_t{header_.width} * header_.bits + 7) / 8;
    tile_bytes_ = level_->tileBytes(header_.bits);
    const std::size_t row = tile_bytes_ * columns_ * planes_;
    ahead_ = static_cast<unsigned>(std::clamp<std::size_t>(most_ahead / row, 1, 2));
    memory_.emplace(row, ahead_ + 2);
    // row() keeps a reference to its row while it begins the next ones. With fewer of those than
    // rows in memory, begin() never has to evict that row. If only one row was granted, nothing is
    // read ahead.
    ahead_ = std::min(ahead_, static_cast<unsigned>(memory_->rows() - 1));
}

// A growing file has level 0 alone. The reader stays with it when the writer has added others.
void OVIMGREADER::lookForMore(unsigned line)
{
    if (line < level_->lines || finished_ || !file_.hasNewDirectory()) return;
    auto directory = file_.readDirectory(finished_);
    if (!directory) return;
    OVIMGLEVEL& grown = directory->levels[0];
    const auto layout = [](const OVIMGLEVEL& level) {
        return std::tie(level.width, level.height, level.tile_width, level.tile_height, level.first_x, level.first_y);
    };
    // The buffers, columns_ and tile_bytes_ were derived from this layout, so only a directory
    // that agrees with it can be taken over.
    if (layout(grown) != layout(*level_) || OVIMG_Planes(directory->header) != planes_ ||
        directory->header.bits != header_.bits)
        return;  // another page was written into the file
    // Rows go before the level is replaced: their tasks look up tiles in it, and their pixels come
    // from its old entries.
    rows_.clear();
    *level_ = std::move(grown);
}

std::uint8_t OVIMGREADER::empty(unsigned plane) const
{
    const bool alpha = header_.alpha_flags & SCANLINE_ALPHA && plane + 1 == planes_;
    return alpha ? 0 : static_cast<std::uint8_t>(OVIMG_Format(header_).fill);
}

// Runs as a task. A damaged tile becomes empty paper, and its plane is marked for the whole row of
// tiles, so that each line read from there returns -1.
void OVIMGREADER::unpack(ROW& row, unsigned plane, unsigned column)
{
    std::uint8_t* const to = samples(row, plane, column);
    if (ovimgUnpack(file_, tile(row.number, plane, column), *level_, header_.bits, to) == 0) return;
    std::memset(to, empty(plane), tile_bytes_);
    row.damaged[plane] = true;
    if (!logged_.exchange(true))
        KXLOG(LOG_LEVEL_ERROR, "Cannot read imaged page %s: it is damaged near line %u", file_.path().c_str(),
              row.number * level_->tile_height);
}

// Finds or sets up the row and queues the tiles of planes not asked for before, but starts no
// task. Reading plane 0 and then plane 1 of a row thus unpacks each tile once.
OVIMGREADER::ROW& OVIMGREADER::begin(unsigned number, unsigned first_plane, unsigned planes)
{
    auto found = std::find_if(rows_.begin(), rows_.end(), [&](const auto& row) { return row->number == number; });
    if (found == rows_.end()) {
        if (rows_.size() < memory_->rows()) {
            auto row = std::make_unique<ROW>();
            row->pixels = std::make_unique_for_overwrite<std::uint8_t[]>(tile_bytes_ * columns_ * planes_);
            row->damaged = std::make_unique<std::atomic<bool>[]>(planes_);
            found = rows_.insert(rows_.end(), std::move(row));
        } else {
            // Tiles not yet started are dropped, but running tasks still write into these pixels
            // and must end before the buffer is used again.
            found = std::min_element(rows_.begin(), rows_.end(),
                                     [](const auto& a, const auto& b) { return a->used < b->used; });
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
        // Missing and constant tiles need no task; copyBytes fills them in from the directory.
        for (unsigned column = 0; column < columns_; ++column)
            if (tile(number, plane, column).coding >= OVIMGTILE::RAW) row.waiting.emplace_back(plane, column);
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

// The row comes back with the planes asked for unpacked. The reference holds only until a later
// call evicts the row or a new directory clears them all.
const OVIMGREADER::ROW& OVIMGREADER::row(unsigned line, unsigned first_plane, unsigned planes)
{
    const unsigned number = (level_->first_y + line) / level_->tile_height;
    ROW& wanted = begin(number, first_plane, planes);
    if (wanted.ready) {
        // A few tiles with each line: all of a row at once would keep every core from what is done with the lines.
        const auto next =
            std::find_if(rows_.begin(), rows_.end(), [](const auto& row) { return !row->waiting.empty(); });
        // Enough for two rows of tiles within the lines of one: 98 columns, 3 planes and 64 lines
        // give 588 / 64 + 1 = 10 tiles with each line.
        if (next != rows_.end()) start(**next, 2 * columns_ * planes / level_->tile_height + 1);
        return wanted;
    }
    start(wanted, wanted.waiting.size());
    // Forwards from the first row on, or backwards: the rows that come next.
    const unsigned present = (level_->first_y + level_->lines + level_->tile_height - 1) / level_->tile_height;
    // After a jump to some other row the direction is unknown, and nothing is read ahead.
    const int step = number == last_row_ + 1 || number == 0 ? 1 : number + 1 == last_row_ ? -1 : 0;
    // Going backwards past row 0 wraps `next` to a huge number, which ends the loop as well.
    for (unsigned i = 1, next = number + step; step && i <= ahead_ && next < present; ++i, next += step) {
        ROW& row = begin(next, first_plane, planes);
        // The nearest row starts at once; a second one only queues its tiles, for the branch above
        // to hand out.
        if (i == 1) start(row, row.waiting.size());
    }
    last_row_ = number;
    wanted.tasks.wait();
    wanted.ready = true;
    return wanted;
}

// Bytes of a line, counted from the left edge of its first tile.
void OVIMGREADER::copyBytes(const ROW& row, unsigned plane, unsigned line, std::size_t first, std::size_t count,
                            std::uint8_t* to) const
{
    const std::size_t tile_line = level_->lineBytes(header_.bits),
                      line_start = (level_->first_y + line) % level_->tile_height * tile_line;
    const OVIMGTILE* const tiles = &tile(row.number, plane, 0);
    for (unsigned column = 0; count; ++column, first = 0) {
        const OVIMGTILE& own = tiles[column];
        const std::size_t bytes = std::min(count, tile_line - first);
        if (own.coding >= OVIMGTILE::RAW) std::memcpy(to, samples(row, plane, column) + line_start + first, bytes);
        else
            fill(to, bytes, own.coding == OVIMGTILE::CONSTANT ? static_cast<unsigned>(own.place) : emptySample(plane),
                 header_.bits);
        to += bytes;
        count -= bytes;
    }
}

void OVIMGREADER::copy(const ROW& row, unsigned plane, unsigned line, std::uint8_t* to) const
{
    if (header_.bits > 1)
        return copyBytes(row, plane, line, std::size_t{level_->first_x} * header_.bits / 8, plane_, to);
    SCRATCH scratch;
    // A crop may begin in the middle of a byte, so the line is gathered from the tile's edge and
    // then shifted.
    const std::size_t bytes = (std::size_t{level_->first_x} + header_.width + 7) / 8;
    std::uint8_t* const whole = scratch.bytes(bytes);
    copyBytes(row, plane, line, 0, bytes, whole);
    copyBits(whole, level_->first_x, to, header_.width);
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

bool OVIMGREADER::planeIsBlank(unsigned plane, unsigned line, bool negative)
{
    lookForMore(line);
    // Absent lines are empty paper: blank as a positive, full as a negative.
    if (line >= level_->lines) return !negative;
    const unsigned full = (1U << header_.bits) - 1, blank = emptySample(plane) ^ (negative ? full : 0);
    bool known = true;  // from the directory alone
    for (unsigned column = 0; column < columns_; ++column) {
        const OVIMGTILE& own = tile((level_->first_y + line) / level_->tile_height, plane, column);
        // A constant tile covers every line of its row, so one with another sample settles the
        // answer without unpacking.
        if (own.coding == OVIMGTILE::CONSTANT && own.place != blank) return false;
        if (own.coding != OVIMGTILE::CONSTANT) known = false;
    }
    if (known) return true;
    SCRATCH scratch;
    const SCANLINEBUF one{
        .width = header_.width, .bits = header_.bits, .fill = blank ? 255U : 0U, .pixels = scratch.bytes(plane_)};
    // A damaged plane does not count as blank.
    return readPlane(plane, line, one.pixels) == 0 && scanlinebufIsBlank(one);
}
