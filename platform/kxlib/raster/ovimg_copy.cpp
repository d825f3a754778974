// New imaged-page files made of the tiles of others, and the smaller levels of one.

#include "kxlib/log/log.h"
#include "kxlib/raster/ovimg_reader.h"
#include "kxlib/raster/ovimg_writer.h"

#include <algorithm>
#include <cstdio>

namespace {

struct SOURCE {
    explicit SOURCE(const std::string& path) : file(path, OVIMGFILE::READ)
    {
        bool finished = false;
        directory = file.readDirectory(finished);
        if (!directory || finished) return;
        KXLOG(LOG_LEVEL_ERROR, "Imaged page %s is not complete", path.c_str());
        directory.reset();
    }
    OVIMGFILE file;
    std::optional<OVIMGDIRECTORY> directory;
};

// Tiles that lie one behind the other are copied at once.
void copyTiles(const OVIMGFILE& from, OVIMGFILE& to, std::vector<OVIMGTILE>& tiles)
{
    std::vector<OVIMGTILE*> order;
    for (OVIMGTILE& tile : tiles)
        if (tile.coding >= OVIMGTILE::RAW) order.push_back(&tile);
    std::sort(order.begin(), order.end(), [](const OVIMGTILE* a, const OVIMGTILE* b) { return a->place < b->place; });
    for (auto first = order.begin(); first != order.end();) {
        const std::uint64_t start = (*first)->place;
        std::uint64_t end = start;
        auto last = first;
        for (; last != order.end() && (*last)->place <= end; ++last) end = std::max(end, (*last)->place + (*last)->length);
        const std::uint64_t place = to.appendFrom(from, start, end - start);
        for (; first != last; ++first) (*first)->place = (*first)->place - start + place;
    }
}

int finish(OVIMGFILE& to, const OVIMGDIRECTORY& directory)
{
    int result = to.good() ? to.writeDirectory(directory, true) : -1;
    if (to.close() != 0) result = -1;
    if (result != 0) std::remove(to.path().c_str());
    return result;
}

// The mean of 2 x 2 samples; an odd last column stands for itself.
template <class Sample> void halve(const std::uint8_t* above, const std::uint8_t* below, std::uint8_t* to, unsigned width)
{
    const Sample* __restrict a = reinterpret_cast<const Sample*>(above);
    const Sample* __restrict b = reinterpret_cast<const Sample*>(below);
    Sample* __restrict half = reinterpret_cast<Sample*>(to);
    const unsigned pairs = width / 2;
    for (unsigned x = 0; x < pairs; ++x) half[x] = static_cast<Sample>((a[2 * x] + a[2 * x + 1] + b[2 * x] + b[2 * x + 1] + 2U) / 4);
    if (width % 2) half[pairs] = static_cast<Sample>((a[width - 1] + b[width - 1] + 1U) / 2);
}

// One level after the other: a line that two lines of the level above have made goes on to the next.
class MIPMAPS {
public:
    MIPMAPS(OVIMGFILE& file, OVIMGDIRECTORY& directory, std::size_t levels) : bits_(directory.header.bits), planes_(OVIMG_Planes(directory.header))
    {
        for (std::size_t i = directory.levels.size() - levels; i < directory.levels.size(); ++i) {
            OVIMGLEVEL& level = directory.levels[i];
            STEP& step = steps_.emplace_back();
            step.above = &directory.levels[i - 1];
            step.writer = std::make_unique<OVIMGLEVELWRITER>(file, level, directory.header);
            step.waiting.resize(lineBytes(*step.above));
            step.line.resize(lineBytes(level));
        }
    }
    void put(const std::uint8_t* line, std::size_t number = 0)
    {
        if (number == steps_.size()) return;
        STEP& step = steps_[number];
        if (++step.count % 2 == 1 && step.count < step.above->height) {
            std::copy_n(line, step.waiting.size(), step.waiting.begin());
            return;
        }
        const std::uint8_t* above = step.count % 2 == 1 ? line : step.waiting.data();      // an odd last line stands for itself
        const std::size_t from = step.waiting.size() / planes_, to = step.line.size() / planes_;
        for (unsigned plane = 0; plane < planes_; ++plane)
            bits_ == 8 ? halve<std::uint8_t>(above + plane * from, line + plane * from, step.line.data() + plane * to, step.above->width)
                       : halve<std::uint16_t>(above + plane * from, line + plane * from, step.line.data() + plane * to, step.above->width);
        step.writer->write(step.line.data(), 1);
        put(step.line.data(), number + 1);
    }
    void flush() { for (STEP& step : steps_) step.writer->flush(); }

private:
    std::size_t lineBytes(const OVIMGLEVEL& level) const { return std::size_t{level.width} * bits_ / 8 * planes_; }
    struct STEP {
        const OVIMGLEVEL* above = nullptr;
        std::unique_ptr<OVIMGLEVELWRITER> writer;
        std::vector<std::uint8_t> waiting, line;       // the even line of the level above; the one that is made
        unsigned count = 0;                            // lines taken
    };
    const unsigned bits_, planes_;
    std::vector<STEP> steps_;
};

} // namespace

int OVIMG_CropFileToFile(const std::string& from, const std::string& to, unsigned x, unsigned y, unsigned width, unsigned height)
{
    SOURCE source(from);
    if (!source.directory) return -1;
    OVIMGDIRECTORY& directory = *source.directory;
    const OVIMGLEVEL& whole = directory.levels[0];
    const unsigned planes = OVIMG_Planes(directory.header);
    if (!width || !height || x >= whole.width || y >= whole.height || width > whole.width - x || height > whole.height - y) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot trim imaged page %s to %u x %u pixels at %u, %u", from.c_str(), width, height, x, y);
        return -1;
    }
    const unsigned left = (whole.first_x + x) / whole.tile_width, top = (whole.first_y + y) / whole.tile_height;
    OVIMGLEVEL part{width, height, whole.tile_width, whole.tile_height, (whole.first_x + x) % whole.tile_width, (whole.first_y + y) % whole.tile_height,
                    std::min(height, whole.lines - std::min(whole.lines, y))};
    for (unsigned row = 0; row < part.rows(); ++row)
        for (unsigned plane = 0; plane < planes; ++plane) {
            const auto first = whole.tiles.begin() + static_cast<std::ptrdiff_t>(whole.index(top + row, plane, left, planes));
            part.tiles.insert(part.tiles.end(), first, first + part.columns());
        }
    OVIMGFILE target(to, OVIMGFILE::CREATE);
    if (!target.good()) return -1;
    copyTiles(source.file, target, part.tiles);
    directory.header.width = width;
    directory.header.height = height;
    directory.levels = {std::move(part)};
    return finish(target, directory);
}

int OVIMG_CopyPlanes(const std::string& from, const std::string& to, const std::vector<unsigned>& planes, const OVIMGHEADER& header)
{
    SOURCE source(from);
    if (!source.directory) return -1;
    const OVIMGHEADER& old = source.directory->header;
    const unsigned old_planes = OVIMG_Planes(old);
    const char* fault = ovimgFault(header);
    if (!fault && (header.width != old.width || header.height != old.height || header.bits != old.bits)) fault = "its size would change";
    if (!fault && (planes.size() != OVIMG_Planes(header) || std::any_of(planes.begin(), planes.end(), [&](unsigned plane) { return plane >= old_planes; })))
        fault = "it doesn't have these planes";
    if (fault) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot copy planes of imaged page %s: %s", from.c_str(), fault);
        return -1;
    }
    OVIMGFILE target(to, OVIMGFILE::CREATE);
    if (!target.good()) return -1;
    OVIMGDIRECTORY directory{header, source.directory->unknown, {}};
    directory.header.tiled = old.tiled;
    const OVIMGLEVEL& whole = source.directory->levels[0];
    OVIMGLEVEL& part = directory.levels.emplace_back(whole);
    part.tiles.clear();
    for (unsigned row = 0; row < whole.rows(); ++row)
        for (const unsigned plane : planes) {
            const auto first = whole.tiles.begin() + static_cast<std::ptrdiff_t>(whole.index(row, plane, 0, old_planes));
            part.tiles.insert(part.tiles.end(), first, first + whole.columns());
        }
    copyTiles(source.file, target, part.tiles);
    return finish(target, directory);
}

int OVIMG_GenerateMipmapsForFile(const std::string& path)
{
    constexpr unsigned smallest = 256;                 // longer side of the last level
    SOURCE source(path);
    if (!source.directory) return -1;
    OVIMGDIRECTORY& directory = *source.directory;
    const OVIMGHEADER& header = directory.header;
    if (header.bits == 1 || directory.levels.size() > 1 || std::max(header.width, header.height) <= smallest) return 0;

    std::size_t count = 0;
    for (unsigned width = header.width, height = header.height; std::max(width, height) > smallest; ++count) {
        width = (width + 1) / 2;
        height = (height + 1) / 2;
        auto level = ovimgLevel(width, height, header.bits, OVIMG_Planes(header), header.tiled);
        if (!level) return -1;
        directory.levels.push_back(std::move(*level));
    }
    OVIMGREADER reader(path, 0);
    OVIMGFILE target(path, OVIMGFILE::EXTEND);
    if (!reader.good() || !target.good()) return -1;
    MIPMAPS mipmaps(target, directory, count);
    std::vector<std::uint8_t> line(OVIMG_Format(header).bytes_per_line());
    for (unsigned y = 0; y < header.height; ++y) {
        if (reader.readLine(y, line.data()) != 0) return -1;
        mipmaps.put(line.data());
    }
    mipmaps.flush();
    const int result = target.good() ? target.writeDirectory(directory, true) : -1;
    return target.close() != 0 ? -1 : result;
}
