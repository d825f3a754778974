#include "kxlib/raster/ovimg_writer.h"

#include "kxlib/raster/ovimg_tiles.h"

#include <algorithm>
#include <cstring>

namespace {
constexpr std::size_t most_waiting = 64U << 20;        // bytes; a single row may have more
}

OVIMGLEVELWRITER::OVIMGLEVELWRITER(OVIMGFILE& file, OVIMGLEVEL& level, const OVIMGHEADER& header)
    : file_(file), level_(level), bits_(header.bits), planes_(OVIMG_Planes(header)), compression_(header.compression),
      plane_((std::size_t{level.width} * bits_ + 7) / 8), line_(plane_ * planes_)
{
}

OVIMGLEVELWRITER::ROW* OVIMGLEVELWRITER::freeRow()
{
    const std::size_t size = line_ * level_.tile_height, packed = level_.tileBytes(bits_) * level_.columns() * planes_;
    auto found = std::find_if(rows_.begin(), rows_.end(), [](const std::unique_ptr<ROW>& row) { return !row->busy.load(std::memory_order_acquire); });
    if (found == rows_.end() && !rows_.empty() && (rows_.size() + 1) * (size + packed) > most_waiting) {
        tasks_.wait();
        found = rows_.begin();
    }
    if (found == rows_.end()) {
        auto row = std::make_unique<ROW>();
        row->pixels = std::make_unique_for_overwrite<std::uint8_t[]>(size);
        row->packed = std::make_unique_for_overwrite<std::uint8_t[]>(packed);
        found = rows_.insert(rows_.end(), std::move(row));
    }
    (*found)->lines = 0;
    return found->get();
}

void OVIMGLEVELWRITER::packTile(ROW& row, unsigned number, unsigned plane, unsigned column)
{
    const unsigned x = column * level_.tile_width;
    const OVIMGWINDOW window{row.pixels.get() + plane * plane_ + std::size_t{x} * bits_ / 8, line_, std::min(level_.tile_width, level_.width - x), row.lines};
    OVIMGTILE& tile = level_.tiles[level_.index(number, plane, column, planes_)];
    tile = {};
    if (const auto packed = ovimgPack(window, level_, bits_, compression_, tile); !packed.empty()) {
        tile.place = row.size.fetch_add(packed.size(), std::memory_order_relaxed);
        tile.length = static_cast<std::uint32_t>(packed.size());
        std::memcpy(row.packed.get() + tile.place, packed.data(), packed.size());
    }
    if (row.waiting.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
    const std::uint64_t place = row.size ? file_.append(row.packed.get(), row.size) : 0;
    const auto first = level_.tiles.begin() + static_cast<std::ptrdiff_t>(level_.index(number, 0, 0, planes_));
    std::for_each(first, first + level_.columns() * planes_, [&](OVIMGTILE& each) {
        if (each.coding >= OVIMGTILE::RAW) each.place += place;
    });
    row.busy.store(false, std::memory_order_release);
}

void OVIMGLEVELWRITER::pack(ROW& row, unsigned number)
{
    row.busy = true;
    row.size = 0;
    row.waiting = level_.columns() * planes_;
    for (unsigned plane = 0; plane < planes_; ++plane)
        for (unsigned column = 0; column < level_.columns(); ++column) tasks_.run([this, &row, number, plane, column] { packTile(row, number, plane, column); });
}

void OVIMGLEVELWRITER::write(const std::uint8_t* lines, unsigned count)
{
    while (count) {
        if (!row_) row_ = freeRow();
        const unsigned now = std::min(count, level_.tile_height - row_->lines);
        std::memcpy(row_->pixels.get() + row_->lines * line_, lines, now * line_);
        row_->lines += now;
        level_.lines += now;
        lines += now * line_;
        count -= now;
        if (row_->lines < level_.tile_height) return;
        pack(*row_, (level_.lines - 1) / level_.tile_height);
        row_ = nullptr;
    }
}

void OVIMGLEVELWRITER::flush()
{
    if (row_) pack(*row_, (level_.lines - 1) / level_.tile_height);
    tasks_.wait();
}
