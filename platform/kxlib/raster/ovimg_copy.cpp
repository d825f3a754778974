// New imaged-page files made of the tiles of others, and the smaller levels of one.

#include "kxlib/log/log.h"
#include "kxlib/raster/ovimg_reader.h"
#include "kxlib/raster/ovimg_tiles.h"
#include "kxlib/raster/ovimg_writer.h"

#include <algorithm>
#include <cstdio>

namespace {

// Callers see an unreadable file and an unfinished one alike, as an empty directory, and give up
// before they create a target.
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
    // Codings below RAW have no bytes in the file, and a CONSTANT tile keeps its sample value in
    // place, which must not be shifted. Pointers are sorted instead of tiles because a tile's
    // position in the list gives its row, plane and column.
    std::vector<OVIMGTILE*> order;
    for (OVIMGTILE& tile : tiles)
        if (tile.coding >= OVIMGTILE::RAW) order.push_back(&tile);
    std::sort(order.begin(), order.end(), [](const OVIMGTILE* a, const OVIMGTILE* b) { return a->place < b->place; });
    for (auto first = order.begin(); first != order.end();) {
        const std::uint64_t start = (*first)->place;
        std::uint64_t end = start;
        auto last = first;
        // Tiles at 1000 (200 bytes), 1200 (300) and 2000 (100) give one run from 1000 to 1500 and
        // another for the last. If the first run lands at 64, its tiles get the places 64 and 264.
        // Entries that share the same bytes fall into one run, so these are copied once.
        for (; last != order.end() && (*last)->place <= end; ++last)
            end = std::max(end, (*last)->place + (*last)->length);
        const std::uint64_t place = to.appendFrom(from, start, end - start);
        for (; first != last; ++first) (*first)->place = (*first)->place - start + place;
    }
}

// Closing can report a late write error, so it comes before the verdict. A target with any error
// is removed.
int finish(OVIMGFILE& to, const OVIMGDIRECTORY& directory)
{
    int result = to.good() ? to.writeDirectory(directory, true) : -1;
    if (to.close() != 0) result = -1;
    if (result != 0) std::remove(to.path().c_str());
    return result;
}

}  // namespace

int OVIMG_CropFileToFile(const std::string& from, const std::string& to, unsigned x, unsigned y, unsigned width,
                         unsigned height)
{
    SOURCE source(from);
    if (!source.directory) return -1;
    OVIMGDIRECTORY& directory = *source.directory;
    const OVIMGLEVEL& whole = directory.levels[0];
    const unsigned planes = OVIMG_Planes(directory.header);
    // x and y are tested first, so that the subtractions cannot wrap below zero.
    if (!width || !height || x >= whole.width || y >= whole.height || width > whole.width - x ||
        height > whole.height - y) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot trim imaged page %s to %u x %u pixels at %u, %u", from.c_str(), width, height, x,
              y);
        return -1;
    }
    // Trimming moves the origin inside the first tile. With tiles 1024 wide and first_x 0, x =
    // 3000 gives left = 2 and a new first_x of 952. Trimming that result again works too, since
    // first_x is added first.
    const unsigned left = (whole.first_x + x) / whole.tile_width, top = (whole.first_y + y) / whole.tile_height;
    // The last value is the number of lines present: with 600 of 1000 lines written, y = 500 and
    // height = 300 leave 100.
    OVIMGLEVEL part{width,
                    height,
                    whole.tile_width,
                    whole.tile_height,
                    (whole.first_x + x) % whole.tile_width,
                    (whole.first_y + y) % whole.tile_height,
                    std::min(height, whole.lines - std::min(whole.lines, y))};
    // Entries must follow in the order that index() expects: row, then plane, then column.
    for (unsigned row = 0; row < part.rows(); ++row)
        for (unsigned plane = 0; plane < planes; ++plane) {
            const auto first =
                whole.tiles.begin() + static_cast<std::ptrdiff_t>(whole.index(top + row, plane, left, planes));
            part.tiles.insert(part.tiles.end(), first, first + part.columns());
        }
    OVIMGFILE target(to, OVIMGFILE::CREATE);
    if (!target.good()) return -1;
    copyTiles(source.file, target, part.tiles);
    directory.header.width = width;
    directory.header.height = height;
    // This frees the old levels, to which whole refers, so it must come after the last use of
    // whole. The smaller levels go as well, as they show the untrimmed page.
    directory.levels = {std::move(part)};
    return finish(target, directory);
}

int OVIMG_CopyPlanes(const std::string& from, const std::string& to, const std::vector<unsigned>& planes,
                     const OVIMGHEADER& header)
{
    SOURCE source(from);
    if (!source.directory) return -1;
    const OVIMGHEADER& old = source.directory->header;
    const unsigned old_planes = OVIMG_Planes(old);
    const char* fault = ovimgFault(header);
    if (!fault && (header.width != old.width || header.height != old.height || header.bits != old.bits))
        fault = "its size would change";
    if (!fault && (planes.size() != OVIMG_Planes(header) ||
                   std::any_of(planes.begin(), planes.end(), [&](unsigned plane) { return plane >= old_planes; })))
        fault = "it doesn't have these planes";
    if (fault) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot copy planes of imaged page %s: %s", from.c_str(), fault);
        return -1;
    }
    OVIMGFILE target(to, OVIMGFILE::CREATE);
    if (!target.good()) return -1;
    // The caller's header is taken, but the tiles keep the source's grid, so tiled has to come
    // from there.
    OVIMGDIRECTORY directory{header, source.directory->unknown, {}};
    directory.header.tiled = old.tiled;
    const OVIMGLEVEL& whole = source.directory->levels[0];
    OVIMGLEVEL& part = directory.levels.emplace_back(whole);
    part.tiles.clear();
    for (unsigned row = 0; row < whole.rows(); ++row)
        for (const unsigned plane : planes) {
            // The position in planes is the new plane number: {3, 0} makes the old plane 3 the
            // first one. The order may change and planes may repeat.
            const auto first =
                whole.tiles.begin() + static_cast<std::ptrdiff_t>(whole.index(row, plane, 0, old_planes));
            part.tiles.insert(part.tiles.end(), first, first + whole.columns());
        }
    copyTiles(source.file, target, part.tiles);
    return finish(target, directory);
}

int OVIMG_GenerateMipmapsForFile(const std::string& path)
{
    SOURCE source(path);
    if (!source.directory) return -1;
    OVIMGDIRECTORY& directory = *source.directory;
    const OVIMGHEADER& header = directory.header;
    if (directory.levels.size() > 1) return 0;
    std::ranges::move(ovimgSmallerLevels(header), std::back_inserter(directory.levels));
    // Nothing was added: the page is small enough, has 1-bit samples or allows no such levels.
    // That is no error.
    if (directory.levels.size() == 1) return 0;

    OVIMGREADER reader(path, 0);
    OVIMGFILE target(path, OVIMGFILE::EXTEND);
    if (!reader.good() || !target.good()) return -1;
    // The writer works on the entries that writeDirectory stores later, so the vector must not
    // grow or shrink from here on.
    OVIMGWRITER writer(target, std::span(directory.levels).subspan(1), header);
    SCANLINEBUF format = OVIMG_Format(header);
    const auto above = scanlinebufAlloc(format), below = scanlinebufAlloc(format);
    format.width = directory.levels[1].width;
    const auto half = scanlinebufAlloc(format);
    // An odd last line is paired with itself: 5 lines give the pairs 0-1, 2-3 and 4-4, thus the 3
    // lines that ovimgSmallerLevels computed.
    for (unsigned y = 0; y < header.height; y += 2) {
        if (reader.readLine(y, above->pixels) != 0 ||
            reader.readLine(std::min(y + 1, header.height - 1), below->pixels) != 0)
            return -1;
        for (unsigned plane = 0; plane < format.channels; ++plane)
            ovimgHalve(above->plane(plane), below->plane(plane), half->plane(plane), header.width, header.bits);
        writer.write(half->pixels, 1);
    }
    // Waiting tiles must be out before the directory lists them. Until the directory is written,
    // the file's start still points to the old one, so an earlier failure leaves the page as it
    // was.
    writer.flush();
    const int result = target.good() ? target.writeDirectory(directory, true) : -1;
    return target.close() != 0 ? -1 : result;
}
