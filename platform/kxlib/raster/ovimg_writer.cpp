/*
 * Cuts incoming lines into rows of tiles, packs the rows in tasks, appends them to the file and
 * builds each smaller level from the one before. A row goes from `spare` to `filling`, to
 * `packing` and back. While it is packed, its tiles are also halved into a row of the next level,
 * which starts once the rows that fill it have ended. Only the thread that calls write() and
 * flush() moves rows between these queues. flush() has to follow the last lines, since the
 * destructor starts no rows that are still filling.
 */
#include "kxlib/raster/ovimg_writer.h"

#include "kxlib/raster/kernels.h"
#include "kxlib/raster/ovimg_tiles.h"

#include <algorithm>
#include <cstring>

namespace {

using u8 = std::uint8_t;

constexpr std::size_t most_waiting = 48U << 20;  // bytes of samples; a single row may have more
constexpr std::size_t most_rows = 6;             // enough to keep the cores busy, and few enough for their cache
constexpr unsigned tiles_a_task = 4;

// Of the samples, and of what they are packed to.
std::size_t rowBytes(const OVIMGLEVEL& level, unsigned bits, unsigned planes)
{
    return 2 * level.tileBytes(bits) * level.columns() * planes;
}

std::size_t mostRows(std::size_t row_bytes)
{
    // The 1 is for the row being filled. At 20 MiB a row, 96 / 20 allows 4 more, thus 5 in all;
    // rows beyond 96 MiB still get 2. Both sides of the division count samples and packed bytes.
    return 1 + std::clamp<std::size_t>(2 * most_waiting / row_bytes, 1, most_rows);
}

}  // namespace

// A row of tiles, by planes and then columns.
struct OVIMGWRITER::ROW {
    ROW(OVIMGLEVEL& level, unsigned bits, unsigned planes)
        : level(level), count(level.columns() * planes), tile_bytes(level.tileBytes(bits)),
          memory(std::make_unique_for_overwrite<u8[]>(rowBytes(level, bits, planes))), blank(count), stored(count)
    {
    }

    u8* samples(unsigned tile) const { return memory.get() + tile * tile_bytes; }
    // The second half of the memory, with one slot per tile. A slot as large as the samples is
    // enough, as ovimgPack() accepts only what is smaller.
    u8* packed(unsigned tile) const { return samples(count + tile); }
    unsigned left(unsigned tile) const { return tile % level.columns() * level.tile_width; }
    unsigned width(unsigned tile) const { return std::min(level.tile_width, level.width - left(tile)); }
    OVIMGTILE& entry(unsigned tile) const { return level.tiles[std::size_t{number} * count + tile]; }
    unsigned height() const { return std::min(level.tile_height, level.height - number * level.tile_height); }

    OVIMGLEVEL& level;
    const unsigned count;  // of tiles
    const std::size_t tile_bytes;
    const std::unique_ptr<u8[]> memory;
    unsigned number = 0, lines = 0;
    std::vector<std::optional<u8>> blank;       // a tile with nothing but 0 or 255 so far has no samples yet
    ROW* smaller = nullptr;                     // the row that this one fills half of
    std::vector<std::span<const u8>> stored;    // what goes into the file
    // Two counters, because the task that takes the last tile need not be the last to finish.
    std::atomic<unsigned> taken = 0, done = 0;  // tiles
    KXTASKGROUP tasks;                          // last: it waits for them
};

OVIMGWRITER::OVIMGWRITER(OVIMGFILE& file, std::span<OVIMGLEVEL> levels, const OVIMGHEADER& header)
    : file_(file), bits_(header.bits), planes_(OVIMG_Planes(header)), compression_(header.compression),
      memory_(rowBytes(levels[0], bits_, planes_), mostRows(rowBytes(levels[0], bits_, planes_))),
      levels_(levels.size())
{
    for (std::size_t i = 0; i < levels.size(); ++i) {
        levels_[i].tiles = &levels[i];
        levels_[i].most_packing = std::min(memory_.rows() - 1, i ? std::size_t{1} : most_rows);
    }
}

OVIMGWRITER::~OVIMGWRITER()
{
    for (LEVEL& level : levels_) level.packing.clear();  // their tasks write to rows of the next level
}

// Ends the oldest rows while more than `most_packing` are in the queue; this is where a caller
// that is faster than the packing has to wait.
OVIMGWRITER::ROW& OVIMGWRITER::beginRow(std::size_t level, unsigned number)
{
    LEVEL& own = levels_[level];
    while (own.packing.size() > own.most_packing) endOldestRow(level);
    if (own.spare.empty()) own.spare.push_back(std::make_unique<ROW>(*own.tiles, bits_, planes_));
    ROW& row = *own.filling.emplace_back(std::move(own.spare.back()));
    own.spare.pop_back();
    row.number = number;
    // halveTile() does not count the lines it writes, so rows of smaller levels get their full
    // height at once. height() depends on `number`, which must be set before.
    row.lines = level ? row.height() : 0;
    row.smaller = nullptr;
    return row;
}

void OVIMGWRITER::write(const u8* lines, unsigned count)
{
    LEVEL& first = levels_[0];
    OVIMGLEVEL& level = *first.tiles;
    const std::size_t line_bytes = (std::size_t{level.width} * bits_ + 7) / 8 * planes_;
    while (count) {
        // A row is begun only when none is filling, so the lines so far give its number: 512 lines
        // with tiles 256 high make it row 2.
        ROW& row = first.filling.empty() ? beginRow(0, level.lines / level.tile_height) : *first.filling.front();
        const unsigned now = std::min(count, row.height() - row.lines);
        take(row, lines, now);
        level.lines += now;
        lines += now * line_bytes;
        count -= now;
        // height() is less for a last row that is cut off by the picture's end, so that one starts
        // too.
        if (row.lines == row.height()) startFullRow(0);
    }
}

void OVIMGWRITER::take(ROW& row, const u8* lines, unsigned count)
{
    const std::size_t plane_bytes = (std::size_t{row.level.width} * bits_ + 7) / 8,
                      tile_line = row.level.lineBytes(bits_);
    for (; count; --count, ++row.lines)
        for (unsigned plane = 0, tile = 0; plane < planes_; ++plane, lines += plane_bytes)
            for (std::size_t at = 0; at < plane_bytes; at += tile_line, ++tile) {
                const u8* const from = lines + at;
                const std::size_t bytes = std::min(tile_line, plane_bytes - at);
                std::optional<u8>& blank = row.blank[tile];
                // The first byte only proposes a value. A 7 proposes 0xFF, fails the test below at
                // once, and the memset then has zero lines to fill.
                if (row.lines == 0) blank = *from ? 0xFF : 0;
                if (blank) {
                    if (allBytesAre(*blank, from, bytes)) continue;
                    // The lines skipped until now were never written, so they are made up for
                    // before the first one that differs is copied.
                    std::memset(row.samples(tile), *blank, row.lines * tile_line);
                    blank.reset();
                }
                std::memcpy(row.samples(tile) + row.lines * tile_line, from, bytes);
            }
}

void OVIMGWRITER::startFullRow(std::size_t level)
{
    LEVEL& own = levels_[level];
    ROW& row = *own.filling.front();
    // An even row begins the next level's row and the odd one after it joins; that row is still
    // the newest, as it can't start before the odd one has ended. This must precede start(), whose
    // tasks read `smaller`.
    if (level + 1 < levels_.size())
        row.smaller = row.number % 2 ? levels_[level + 1].filling.back().get() : &beginRow(level + 1, row.number / 2);
    own.packing.push_back(std::move(own.filling.front()));
    own.filling.pop_front();
    // Those of level 0 were counted in write().
    if (level) own.tiles->lines += row.lines;
    start(row);
}

// A row of the next level is full when the lower of its two has ended.
void OVIMGWRITER::endOldestRow(std::size_t level)
{
    LEVEL& own = levels_[level];
    ROW& row = *own.packing.front();
    row.tasks.wait();
    own.spare.push_back(std::move(own.packing.front()));
    own.packing.pop_front();
    // Rows end in order, so the one now full is at the front of the next level's `filling`. An
    // even last row has no partner and completes it alone. `row` stays valid, as only its owning
    // pointer moved to `spare`.
    if (row.smaller && (row.number % 2 || row.number + 1 == row.level.rows())) startFullRow(level + 1);
}

void OVIMGWRITER::flush()
{
    // From the largest level on, because ending a row can start one in the next level.
    for (std::size_t level = 0; level < levels_.size(); ++level)
        while (!levels_[level].packing.empty()) endOldestRow(level);
    if (levels_[0].filling.empty()) return;
    ROW& begun = *levels_[0].filling.front();  // it is written again when it is full
    // `smaller` is still null, so nothing is halved yet. Padding below the present lines is
    // overwritten as take() adds more.
    start(begun);
    begun.tasks.wait();
}

void OVIMGWRITER::start(ROW& row)
{
    row.taken = row.done = 0;
    const auto with_samples = static_cast<unsigned>(std::count(row.blank.begin(), row.blank.end(), std::nullopt));
    // Ten tiles with samples give 10 / 4 + 1 = 3 tasks, and a row of blank tiles gets one. Each
    // task goes on until no tile is left.
    for (unsigned task = 0; task <= with_samples / tiles_a_task; ++task)
        row.tasks.run([this, &row] { packTiles(row); });
}

void OVIMGWRITER::packTiles(ROW& row)
{
    for (unsigned tile; (tile = row.taken++) < row.count;) {
        if (row.smaller) halveTile(row, tile);
        if (const std::optional<u8> blank = row.blank[tile]) {
            // The same values as constantOf() gives: for 0xFF that is 1, 255 or 65535, depending
            // on the bits.
            row.entry(tile) = {.place = *blank ? (1U << bits_) - 1 : 0, .coding = OVIMGTILE::CONSTANT};
            row.stored[tile] = {};
        } else {
            row.stored[tile] = ovimgPack({row.samples(tile), row.width(tile), row.lines}, row.level, bits_,
                                         compression_, row.packed(tile), row.entry(tile));
        }
        // Just one task sees the full count, and by then each tile's `stored` is set. As this
        // happens inside a task, waiting for the tasks also waits for the file.
        if (++row.done == row.count) store(row);
    }
}

void OVIMGWRITER::halveTile(const ROW& row, unsigned tile) const
{
    const OVIMGLEVEL& half = row.smaller->level;
    // With tiles 256 wide in both levels, column 3 starts at 768, so x = 384: column 1, 128
    // samples in. Odd rows fill the lower half. Tiles have separate targets, so their tasks need
    // no lock.
    const unsigned x = row.left(tile) / 2, y = row.number % 2 * half.tile_height / 2, width = row.width(tile);
    const unsigned plane = tile / row.level.columns(), sample_bytes = bits_ / 8;
    const std::size_t from_line = row.level.lineBytes(bits_), to_line = half.lineBytes(bits_);
    u8* to = row.smaller->samples(plane * half.columns() + x / half.tile_width) + y * to_line +
             x % half.tile_width * sample_bytes;
    for (unsigned line = 0; line < row.lines; line += 2, to += to_line) {
        const u8* const above = row.samples(tile) + line * from_line;
        // A blank tile has no samples to read. (width + 1) / 2 is as many as ovimgHalve() would
        // write; it gets a last line without a partner twice.
        if (row.blank[tile]) std::memset(to, *row.blank[tile], (width + 1) / 2 * sample_bytes);
        else ovimgHalve(above, line + 1 < row.lines ? above + from_line : above, to, width, bits_);
    }
}

void OVIMGWRITER::store(ROW& row)
{
    // The spans lie one after another from `place`. Constants are passed over, since their own
    // `place` holds the value.
    std::uint64_t place = file_.append(row.stored);
    for (unsigned tile = 0; tile < row.count; ++tile) {
        if (row.stored[tile].empty()) continue;
        row.entry(tile).place = place;
        place += row.stored[tile].size();
    }
}
