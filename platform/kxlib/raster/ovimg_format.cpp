/*
 * Turns a page's directory, which is its header fields and the tile lists of its levels, into
 * bytes and back, and does the file access beneath. writeDirectory appends the encoded directory
 * and only then rewrites the start at offset 0 to point to it; parse follows that pointer and
 * checks sizes before it allocates memory by them. New data goes to the end, so a reader can go on
 * using an older directory. The layout functions pick tile sizes within the limits that reading
 * enforces. The first write error stays in failed_ and stops later writes.
 */
#include "kxlib/raster/ovimg_format.h"

#include "kxlib/files/membuf.h"
#include "kxlib/items/packet.h"
#include "kxlib/log/step.h"
#include "kxlib/log/log.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <climits>
#include <cmath>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>
#include <utility>
#include <zlib.h>

// Numbers go to the file just as they lie in memory.
static_assert(std::endian::native == std::endian::little);

namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;

// A transfer that converts line ends changes these bytes, and parse then refuses the file.
constexpr char magic[8] = {'O', 'V', 'I', 'M', 'G', '\r', '\n', 0x1A};
constexpr u32 state_finished = 1, state_tiled = 2;
constexpr unsigned most_planes = 128, most_fields = 256, most_colours = 128, most_levels = 24, highest_tile = 64,
                   highest_strip = 16;
// In tiled files new rows of tiles stay within 32 MB, while readers accept up to 256 MB.
constexpr std::size_t largest_directory = 64U << 20, longest_text = 64U << 10, largest_profile = 16U << 20,
                      largest_row = 256U << 20, largest_new_row = 32U << 20,
                      largest_cut_row = 32U
                                        << 20;  // of a strip that is wider than the page, which is a part of another

// Written straight from memory, so the layout must have no gaps: 8 + 2 + 2 + 4 + 8 + 4 + 4 + 28 +
// 4 = 64 bytes. crc covers the 60 bytes before it, directory_crc the directory at place.
struct START {
    char magic[8];
    u16 version, size;
    u32 state;
    u64 place;
    u32 length, directory_crc;
    u8 zeros[28];
    u32 crc;
};
static_assert(sizeof(START) == 64);

// crc32_z takes a size_t, where crc32 would take only a 32-bit length.
u32 crcOf(const void* data, std::size_t size)
{
    return static_cast<u32>(crc32_z(0, static_cast<const Bytef*>(data), size));
}

// Stored with the fields in files, so the numbers must not change.
enum KIND : u16 { NUMBER = 1, REAL = 2, TEXT = 3, BYTES = 4, PAIRS = 5, RECORDS = 6 };

class OUT {
public:
    // The argument's type decides how many bytes are written, hence the explicit u16 and u32 at
    // the calls. IN must read with the same types.
    template <class Number> void number(Number value) { add(&value, sizeof value); }
    void add(const void* data, std::size_t size)
    {
        bytes.insert(bytes.end(), static_cast<const u8*>(data), static_cast<const u8*>(data) + size);
    }
    // A field is id (2 bytes), kind (2), size (4) and data; a width thus takes 12 bytes.
    void field(u16 id, u16 kind, const void* data, std::size_t size)
    {
        number(id);
        number(kind);
        number(static_cast<u32>(size));
        add(data, size);
        ++fields;
    }
    // A value equal to missing is left out. Reading starts from a fresh OVIMGHEADER, so missing
    // must be the member's default there, or the value would change on its way.
    void number(u16 id, u32 value, u32 missing)
    {
        if (value != missing) field(id, NUMBER, &value, sizeof value);
    }
    void real(u16 id, double value)
    {
        if (value != 0) field(id, REAL, &value, sizeof value);
    }
    void text(u16 id, const std::string& value)
    {
        if (!value.empty()) field(id, TEXT, value.data(), value.size());
    }

    std::vector<u8> bytes;
    u16 fields = 0;
};

std::vector<u8> encoded(const OVIMGDIRECTORY& directory)
{
    const OVIMGHEADER& header = directory.header;
    OUT out;
    // Only a placeholder; the count is known after the last field and is then copied over these
    // two bytes.
    out.number(u16{0});  // number of fields
    out.number(OVIMG_WIDTH, header.width, 0);
    out.number(OVIMG_HEIGHT, header.height, 0);
    out.number(OVIMG_COMPRESSION, header.compression, OVIMG_COMPRESS_NORMAL);
    out.number(OVIMG_IMAGETYPE, header.image_type, OVIMG_TYPE_UNKNOWN);
    out.real(OVIMG_XRESOLUTION, header.x_resolution);
    out.real(OVIMG_YRESOLUTION, header.y_resolution);
    out.number(OVIMG_PLANAR, header.planar, 1);
    out.text(OVIMG_SOFTWARE, header.software);
    out.text(OVIMG_DOCUMENTNAME, header.document_name);
    out.number(OVIMG_BITS, header.bits, 8);
    if (!header.plate_bits.empty()) {
        std::vector<u32> pairs;
        // Plates without a level count get 0, so that the pairs stay complete.
        for (std::size_t i = 0; i < header.plate_bits.size(); ++i) {
            pairs.push_back(header.plate_bits[i]);
            pairs.push_back(i < header.plate_levels.size() ? header.plate_levels[i] : 0);
        }
        out.field(OVIMG_PLATEBITS, PAIRS, pairs.data(), pairs.size() * sizeof(u32));
    }
    if (!header.colours.empty()) {
        KXMEMBUF records;
        for (const CMYKCOLOUR& colour : header.colours)
            MakePacketDataFromItem(PACKETITEM::make<TYPE_CMYKCOLOUR>(colour), records);
        out.field(OVIMG_COLOURS, RECORDS, records.ptr(), records.size());
    }
    out.number(OVIMG_COLOURCOUNT, header.colour_count, 0);
    if (header.icc_profile) out.field(OVIMG_ICCPROFILE, BYTES, header.icc_profile->data(), header.icc_profile->size());
    out.number(OVIMG_INTENT, static_cast<u32>(header.intent), static_cast<u32>(-1));
    out.text(OVIMG_PUBLICATION, header.publication);
    out.text(OVIMG_SECTION, header.section);
    out.number(OVIMG_PAGENUMBER, header.page_number, 0);
    out.number(OVIMG_INPUTFLAG, header.input_flag, 0);
    out.number(OVIMG_ALPHA, header.alpha_flags, 0);
    // Fields that readField did not know go back with their id and kind, so copying a file keeps
    // them.
    for (const auto& field : directory.unknown) out.field(field.id, field.kind, field.data.data(), field.data.size());
    std::memcpy(out.bytes.data(), &out.fields, sizeof out.fields);

    // The page itself is always listed, even while it grows. Smaller levels are listed up to the
    // first one that still lacks lines, since readers expect each level to be half of the one
    // before. The directory must hold at least one level.
    const std::span<const OVIMGLEVEL> levels(
        directory.levels.begin(), std::find_if(directory.levels.begin() + 1, directory.levels.end(),
                                               [](const OVIMGLEVEL& level) { return level.lines < level.height; }));
    out.number(static_cast<u16>(levels.size()));
    for (const OVIMGLEVEL& level : levels) {
        for (const u32 value : {level.width, level.height, level.tile_width, level.tile_height, level.first_x,
                                level.first_y, level.lines})
            out.number(value);
        out.bytes.reserve(out.bytes.size() + level.tiles.size() * 16);
        for (const OVIMGTILE& tile : level.tiles) {
            out.number(tile.place);
            out.number(tile.length);
            out.number(u32{tile.coding});
        }
    }
    return std::move(out.bytes);
}

// A cursor over the directory's bytes. A read that asks for more than is left takes nothing and
// leaves the value untouched.
class IN {
public:
    explicit IN(std::span<const u8> bytes) : left_(bytes) {}
    template <class Number> bool number(Number& value)
    {
        const auto bytes = take(sizeof value);
        if (!bytes.empty()) std::memcpy(&value, bytes.data(), sizeof value);
        return !bytes.empty();
    }
    std::span<const u8> take(std::size_t size)  // empty when too few are left
    {
        if (size > left_.size()) return {};
        const auto taken = left_.first(size);
        left_ = left_.subspan(size);
        return taken;
    }
    std::size_t left() const { return left_.size(); }

private:
    std::span<const u8> left_;
};

const char* readColours(std::span<const u8> data, std::vector<CMYKCOLOUR>& colours)
{
    while (!data.empty()) {  // each record begins with the length of its rest, OVIMG_HIGHEST byte first
        if (data.size() < 4 || colours.size() == most_colours) return "a colour list is damaged";
        // The stored length doesn't count its own four bytes: 0, 0, 0, 20 means a record of 24.
        const std::size_t size =
            4 + (std::size_t{data[0]} << 24 | std::size_t{data[1]} << 16 | std::size_t{data[2]} << 8 | data[3]);
        if (size > data.size()) return "a colour list is damaged";
        const auto item = MakeItemFromPacketData(TYPE_CMYKCOLOUR, data.first(size));
        if (!item) return "a colour is damaged";
        colours.push_back(*item->get<TYPE_CMYKCOLOUR>());
        data = data.subspan(size);
    }
    return nullptr;
}

// Returns null or the reason for the log. A repeated number or text replaces the earlier one,
// while plates and colours are added to the list; ovimgFault tests the totals later.
const char* readField(OVIMGDIRECTORY& directory, u16 id, u16 kind, std::span<const u8> data)
{
    OVIMGHEADER& header = directory.header;
    const auto number = [&](unsigned& value) {
        if (kind != NUMBER || data.size() != sizeof value) return "a number is damaged";
        std::memcpy(&value, data.data(), sizeof value);
        return static_cast<const char*>(nullptr);
    };
    const auto real = [&](double& value) {
        if (kind != REAL || data.size() != sizeof value) return "a number is damaged";
        std::memcpy(&value, data.data(), sizeof value);
        // A senseless resolution counts as not given and doesn't make the page unreadable.
        if (!std::isfinite(value) || value < 0 || value > 100'000) value = 0;
        return static_cast<const char*>(nullptr);
    };
    const auto text = [&](std::string& value) {
        if (kind != TEXT || data.size() > longest_text) return "a text is too long";
        value.assign(data.begin(), data.end());
        return static_cast<const char*>(nullptr);
    };
    switch (id) {
    case OVIMG_WIDTH: return number(header.width);
    case OVIMG_HEIGHT: return number(header.height);
    case OVIMG_COMPRESSION: return number(header.compression);
    case OVIMG_IMAGETYPE: {
        unsigned type = 0;
        const char* fault = number(type);
        header.image_type = static_cast<OVIMGTYPE>(type);
        return fault;
    }
    case OVIMG_XRESOLUTION: return real(header.x_resolution);
    case OVIMG_YRESOLUTION: return real(header.y_resolution);
    case OVIMG_PLANAR: return number(header.planar);
    case OVIMG_SOFTWARE: return text(header.software);
    case OVIMG_DOCUMENTNAME: return text(header.document_name);
    case OVIMG_BITS: return number(header.bits);
    case OVIMG_PLATEBITS:
        // With a multiple of 8 bytes both reads in the loop succeed, so their results need no
        // test.
        if (kind != PAIRS || data.size() % 8 || data.size() / 8 > most_planes) return "the list of plates is damaged";
        for (IN in(data); in.left();) {
            u32 bits = 0, levels = 0;
            in.number(bits);
            in.number(levels);
            header.plate_bits.push_back(bits);
            header.plate_levels.push_back(levels);
        }
        return nullptr;
    case OVIMG_COLOURS: return kind == RECORDS ? readColours(data, header.colours) : "a colour list is damaged";
    case OVIMG_COLOURCOUNT: return number(header.colour_count);
    case OVIMG_ICCPROFILE:
        if (kind != BYTES || data.size() > largest_profile) return "the colour profile is too large";
        header.icc_profile = KXSHAREDBYTES(std::vector<unsigned char>(data.begin(), data.end()));
        return nullptr;
    // The intent is signed but travels as an unsigned number; the cast brings negative values
    // back.
    case OVIMG_INTENT: {
        unsigned intent = 0;
        const char* fault = number(intent);
        header.intent = static_cast<int>(intent);
        return fault;
    }
    case OVIMG_PUBLICATION: return text(header.publication);
    case OVIMG_SECTION: return text(header.section);
    case OVIMG_PAGENUMBER: return number(header.page_number);
    case OVIMG_INPUTFLAG: return number(header.input_flag);
    case OVIMG_ALPHA: return number(header.alpha_flags);
    default: directory.unknown.push_back({id, kind, {data.begin(), data.end()}}); return nullptr;
    }
}

// Of pages in tiles; those without have strips as wide as they are.
unsigned widestTile(unsigned bits) { return 1024 * 8 / bits; }
// Strips of 1-bit pages end on a whole byte: 1001 pixels become 1008.
unsigned widestStrip(unsigned width, unsigned bits) { return bits == 1 ? (width + 7) & ~7U : width; }

// Everything that a reader computes from the level's numbers must hold before its tiles are read.
const char* levelFault(const OVIMGLEVEL& level, unsigned bits, unsigned planes)
{
    if (!level.width || level.width > OVIMG_WIDEST || !level.height || level.height > OVIMG_HIGHEST)
        return "the size is outside its limits";
    // The width alone tells tiles from strips, and strips may have fewer lines: 16 instead of 64.
    const bool tiles = level.tile_width <= widestTile(bits);
    if (!level.tile_width || level.tile_width > OVIMG_WIDEST || !level.tile_height ||
        level.tile_height > (tiles ? highest_tile : highest_strip))
        return "the tiles' size is outside its limits";
    if (bits == 1 && level.tile_width % 8) return "the tiles' width is odd";
    if (level.first_x >= level.tile_width || level.first_y >= level.tile_height || level.lines > level.height)
        return "the first tile lies outside";
    // Trimming keeps the strips of the larger page, so a strip can be wider than its level. Such
    // rows get the lower limit, as a small page would otherwise need the memory of a huge one.
    const bool cut = !tiles && level.tile_width > widestStrip(level.width, bits);
    if (u64{level.columns()} * level.tileBytes(bits) * planes > (cut ? largest_cut_row : largest_row))
        return "a row of tiles is too large";
    return nullptr;
}

// Writers and readers hold whole rows of tiles, so those of wide pages are flat. They are larger, too, since memory
// also holds the list of all tiles. All levels of a page have tiles of one size, but for narrow ones.
OVIMGLEVEL emptyLevel(unsigned width, unsigned height, const OVIMGHEADER& page)
{
    // Without tiles there is one strip of 16 lines across the level.
    if (!page.tiled) return {width, height, widestStrip(width, page.bits), highest_strip};
    constexpr u64 largest_usual_row = 4 << 20, largest_flat_row = 8 << 20;  // bytes
    const unsigned usual = widestTile(page.bits);
    const u64 line = u64{page.width} * page.bits / 8 * OVIMG_Planes(page);
    // At 10000 pixels and four 8-bit planes a line has 40000 bytes, and 64 lines have 2560000,
    // below 4194304: tiles are 1024 x 64.
    if (line * highest_tile <= largest_usual_row)
        return {width, height, widestStrip(std::min(width, usual), page.bits), highest_tile};
    unsigned tile_height = highest_strip;
    while (line * tile_height > largest_flat_row && tile_height > 2) tile_height /= 2;
    // Flat tiles are wider in return. At 200000 pixels and four 8-bit planes, 16 lines would take
    // 12800000 bytes, more than 8388608, so tiles get 8 lines. widest is then 8 * 1024 * 2 =
    // 16384, which makes 13 columns, and a thirteenth of the page, rounded up to a multiple of 64,
    // is 15424.
    const unsigned widest = 8 * usual * (highest_strip / tile_height), columns = (page.width + widest - 1) / widest;
    const unsigned tile_width = ((page.width + columns - 1) / columns + 63) & ~63U;
    return {width, height, widestStrip(std::min(width, tile_width), page.bits), tile_height};
}

const char* readLevel(IN& in, OVIMGLEVEL& level, unsigned bits, unsigned planes, u64 file_size)
{
    for (unsigned* value : {&level.width, &level.height, &level.tile_width, &level.tile_height, &level.first_x,
                            &level.first_y, &level.lines})
        if (!in.number(*value)) return "it ends early";
    if (const char* fault = levelFault(level, bits, planes)) return fault;
    // An entry has 16 bytes: place 8, length 4, coding 4. Comparing the count with what is left
    // keeps damaged numbers from allocating a huge list.
    const u64 count = u64{level.rows()} * level.columns() * planes;
    if (count > in.left() / 16) return "tiles are missing";
    level.tiles.resize(count);
    const std::size_t tile_size = level.tileBytes(bits);
    for (OVIMGTILE& tile : level.tiles) {
        u32 coding = 0;
        in.number(tile.place);
        in.number(tile.length);
        in.number(coding);
        tile.coding = static_cast<u8>(coding);
        // The full 32-bit coding is tested, since the stored byte would turn 257 into 1.
        // Differences don't exist for 1-bit samples.
        bool sound = coding <= (bits == 1 ? OVIMGTILE::PACKED : OVIMGTILE::PACKED_DIFFERENCES);
        // Here place is the sample value, so 8-bit pages allow 0 to 255.
        if (coding == OVIMGTILE::CONSTANT) sound = tile.place < u64{1} << bits;
        if (coding == OVIMGTILE::RAW) sound = tile.length == tile_size;
        // The length is compared with what is left after place, as a sum of the two could wrap.
        if (coding >= OVIMGTILE::RAW)
            sound = sound && tile.length && tile.place <= file_size && tile.length <= file_size - tile.place;
        if (!sound) return "a tile lies outside the file";
    }
    return nullptr;
}

}  // namespace

unsigned OVIMG_Planes(const OVIMGHEADER& header)
{
    // Summed in 64 bits, because the plates' bits come from the file and could overflow 32. The
    // result is cut to most_planes + 1, which ovimgFault still recognises as too many.
    std::uint64_t planes = header.alpha_flags & SCANLINE_ALPHA ? 1 : 0;
    if (!header.plate_bits.empty()) {
        for (const unsigned bits : header.plate_bits) planes += bits;
    } else if (header.colour_count) {
        planes += header.colour_count;
    } else {
        // Indexed by OVIMGTYPE. Separations have 0 here and types past the end count as 0, so
        // these need colour_count or plate_bits.
        constexpr u8 colours[] = {0, 1, 3, 4, 0, 0, 6, 6, 7, 3, 1};
        planes += header.image_type < std::size(colours) ? colours[header.image_type] : 0;
    }
    return static_cast<unsigned>(std::min<std::uint64_t>(planes, most_planes + 1));
}

// Applied to headers from files as well as to new ones; null means usable. The layout functions
// divide by bits, so a header has to pass here first.
const char* ovimgFault(const OVIMGHEADER& header)
{
    if (!header.width || header.width > OVIMG_WIDEST || !header.height || header.height > OVIMG_HIGHEST)
        return "the size is outside its limits";
    if (header.bits != 1 && header.bits != 8 && header.bits != 16) return "it has neither 1, 8 nor 16 bits a sample";
    // Every bit of a plate is a plane of its own: plates of 2 and 1 bits make three 1-bit planes.
    if (!header.plate_bits.empty() && header.bits != 1) return "its plates have bits, its samples too";
    if (header.planar != 1) return "its samples are not in planes";
    const unsigned planes = OVIMG_Planes(header);
    // Alpha alone is no page, so with alpha there must be two planes.
    if (planes < (header.alpha_flags & SCANLINE_ALPHA ? 2U : 1U)) return "it has no planes";
    if (planes > most_planes || header.colours.size() > most_colours) return "it has too many planes";
    for (const std::string* text : {&header.software, &header.document_name, &header.publication, &header.section})
        if (text->size() > longest_text) return "a text is too long";
    if (header.icc_profile && header.icc_profile->size() > largest_profile) return "the colour profile is too large";
    return nullptr;
}

// Lays out a level and its empty tile list, or gives nothing when readers would refuse it or when
// its entries, at 16 bytes each, would not fit into the largest directory.
std::optional<OVIMGLEVEL> ovimgLevel(unsigned width, unsigned height, const OVIMGHEADER& page)
{
    const unsigned planes = OVIMG_Planes(page);
    OVIMGLEVEL level = emptyLevel(width, height, page);
    const std::size_t in_row = std::size_t{level.columns()} * planes, tiles = level.rows() * in_row;
    if (page.tiled && in_row * level.tileBytes(page.bits) > largest_new_row) return std::nullopt;
    if (levelFault(level, page.bits, planes) || tiles > largest_directory / 16) return std::nullopt;
    level.tiles.resize(tiles);
    return level;
}

// Sizes are halved and rounded up: 1000 x 700 gives 500 x 350 and 250 x 175. Even 16777216 lines
// need just 16 steps, which stays below most_levels. If one level can't be laid out, none is
// returned. parse repeats the same rounding.
std::vector<OVIMGLEVEL> ovimgSmallerLevels(const OVIMGHEADER& header)
{
    constexpr unsigned smallest = 256;  // longer side of the last level
    std::vector<OVIMGLEVEL> levels;
    for (unsigned width = header.width, height = header.height;
         header.bits > 1 && std::max(width, height) > smallest;) {
        width = (width + 1) / 2;
        height = (height + 1) / 2;
        auto level = ovimgLevel(width, height, header);
        if (!level) return {};
        levels.push_back(std::move(*level));
    }
    return levels;
}

OVIMGFILE::OVIMGFILE(std::string path, MODE mode) : path_(std::move(path))
{
    const int access = mode == READ ? O_RDONLY : mode == EXTEND ? O_RDWR : O_RDWR | O_CREAT | O_TRUNC;
    descriptor_.reset(::open(path_.c_str(), access | O_CLOEXEC, 0666));
    if (!descriptor_) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open imaged page %s: %s", path_.c_str(), std::strerror(errno));
        return;
    }
    // Room for the start stays free until the first writeDirectory; before that, parse doesn't
    // recognise the file. An extended file grows from its present end.
    if (mode == CREATE) end_ = sizeof(START);
    if (mode == EXTEND) end_ = static_cast<u64>(::lseek(descriptor_.get(), 0, SEEK_END));
}

// errno is saved before anything can change it, so callers without a system error set one first.
// Only the first failure is logged; later ones mostly follow from it.
void OVIMGFILE::fail(const char* what)
{
    const int error = errno;
    if (!failed_.exchange(true))
        KXLOG(LOG_LEVEL_ERROR, "Cannot %s imaged page %s: %s", what, path_.c_str(), std::strerror(error));
}

// In as few calls as may be: file systems take a megabyte at once twice as fast as its tiles one by one.
bool OVIMGFILE::writeAt(u64 place, std::span<const std::span<const u8>> parts)
{
    std::vector<iovec> all;
    // Empty parts are left out: a call with nothing else would return 0, which counts below as a
    // full disk.
    for (const std::span<const u8> part : parts)
        if (!part.empty()) all.push_back({const_cast<u8*>(part.data()), part.size()});
    for (std::span<iovec> left = all; !left.empty() && !failed_;) {
        const ssize_t written =
            ::pwritev(descriptor_.get(), left.data(), static_cast<int>(std::min<std::size_t>(left.size(), IOV_MAX)),
                      static_cast<off_t>(place));
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) {
            if (written == 0) errno = ENOSPC;
            KXNoteWriteError(errno);
            fail("write");
            break;
        }
        auto done = static_cast<std::size_t>(written);
        place += done;
        // After a short write the finished parts are dropped and the next one is shortened. With
        // parts of 100, 200 and 300 bytes and 250 written, 50 bytes of the second and all of the
        // third remain.
        for (; !left.empty() && done >= left[0].iov_len; left = left.subspan(1)) done -= left[0].iov_len;
        if (done) left[0] = {static_cast<u8*>(left[0].iov_base) + done, left[0].iov_len - done};
    }
    return !failed_;
}

// The lock covers the choice of the place and the writing, so appends from several threads never
// overlap. A place comes back even after an error; callers learn of that from good() or close().
u64 OVIMGFILE::append(std::span<const std::span<const u8>> parts)
{
    const std::lock_guard lock(appending_);
    const u64 start = end_;
    for (const std::span<const u8> part : parts) end_ += part.size();
    writeAt(start, parts);
    return start;
}

// An end of file before size bytes is an error too. pread uses no shared file position, so reads
// don't disturb each other.
int OVIMGFILE::read(u64 place, void* to, std::size_t size) const
{
    for (char* at = static_cast<char*>(to); size;) {
        const ssize_t count = ::pread(descriptor_.get(), at, size, static_cast<off_t>(place));
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) return -1;
        at += count;
        place += static_cast<u64>(count);
        size -= static_cast<std::size_t>(count);
    }
    return 0;
}

u64 OVIMGFILE::appendFrom(const OVIMGFILE& from, u64 place, u64 size)
{
    const std::lock_guard lock(appending_);
    const u64 start = std::exchange(end_, end_ + size);
    off_t source = static_cast<off_t>(place), target = static_cast<off_t>(start);
    u64 left = size;
    while (left) {  // shares the blocks where the file system can
        const ssize_t count = ::copy_file_range(from.descriptor_.get(), &source, descriptor_.get(), &target, left, 0);
        if (count < 0 && errno == EINTR) continue;
        // Any refusal, such as a file system without this call, ends the fast way without an
        // error.
        if (count <= 0) break;
        left -= static_cast<u64>(count);
    }
    // The kernel has moved both offsets past what it copied, so the loop goes on from there, a
    // megabyte at a time. If the source is too short, the read fails here and is reported as EIO.
    std::vector<u8> buffer(std::min<u64>(left, 1U << 20));
    while (left && !failed_) {
        const std::size_t count = std::min<u64>(left, buffer.size());
        if (from.read(static_cast<u64>(source), buffer.data(), count) != 0) {
            errno = EIO;
            fail("copy");
            break;
        }
        writeAt(static_cast<u64>(target), {{std::span(buffer).first(count)}});
        source += static_cast<off_t>(count);
        target += static_cast<off_t>(count);
        left -= count;
    }
    return start;
}

// May be called repeatedly while a file grows; every call appends a whole new directory.
int OVIMGFILE::writeDirectory(const OVIMGDIRECTORY& directory, bool finished)
{
    const std::vector<u8> bytes = encoded(directory);
    if (bytes.size() > largest_directory) {
        errno = EFBIG;
        fail("write");
        return -1;
    }
    START start{};
    std::memcpy(start.magic, magic, sizeof magic);
    start.version = 1;
    start.size = sizeof start;
    start.state = (finished ? state_finished : 0) | (directory.header.tiled ? state_tiled : 0);
    // The directory must be in the file before the start names it. If the append fails, writeAt
    // refuses the start as well, and the old one stays in force.
    start.place = append({{bytes}});
    start.length = static_cast<u32>(bytes.size());
    start.directory_crc = crcOf(bytes.data(), bytes.size());
    // Computed last, as it covers all the fields set above.
    start.crc = crcOf(&start, offsetof(START, crc));
    return writeAt(0, {{std::span(reinterpret_cast<const u8*>(&start), sizeof start)}}) ? 0 : -1;
}

// Reports earlier failures too. The descriptor is given up first, so a second call doesn't close
// it again.
int OVIMGFILE::close()
{
    if (descriptor_ && ::close(descriptor_.release()) != 0) fail("close");
    return failed_ ? -1 : 0;
}

// Returns null or the reason for the log. finished is set before the header is tested, so it means
// something only on success.
const char* OVIMGFILE::parse(OVIMGDIRECTORY& directory, bool& finished) const
{
    START start{};
    // A start caught half written fails its checksum and is read again, at most 11 times with 100
    // microseconds between.
    for (int attempt = 0;; ++attempt) {  // its writer may be changing the start
        if (read(0, &start, sizeof start) != 0 || std::memcmp(start.magic, magic, sizeof magic) != 0)
            return "it is none";
        if (start.crc == crcOf(&start, offsetof(START, crc))) break;
        if (attempt == 10) return "its start is damaged";
        ::usleep(100);
    }
    if (start.version != 1) return "a newer version made it";
    struct stat status {};
    if (::fstat(descriptor_.get(), &status) != 0) return "it can't be read";
    const u64 size = static_cast<u64>(status.st_size);
    // place is tested before it is subtracted from size, and all of this before memory is taken
    // for the directory.
    if (start.size != sizeof start || start.length > largest_directory || start.place > size ||
        start.length > size - start.place)
        return "its directory lies outside";
    std::vector<u8> bytes(start.length);
    if (read(start.place, bytes.data(), bytes.size()) != 0 || crcOf(bytes.data(), bytes.size()) != start.directory_crc)
        return "its directory is damaged";

    IN in(bytes);
    u16 fields = 0, levels = 0;
    if (!in.number(fields) || fields > most_fields) return "it has too many fields";
    while (fields--) {
        u16 id = 0, kind = 0;
        u32 length = 0;
        if (!in.number(id) || !in.number(kind) || !in.number(length) || length > in.left()) return "a field is damaged";
        if (const char* fault = readField(directory, id, kind, in.take(length))) return fault;
    }
    OVIMGHEADER& header = directory.header;
    // Tells emptyLevel later whether new levels get tiles or strips, so it is restored from the
    // start and not from a field.
    header.tiled = start.state & state_tiled;
    finished = start.state & state_finished;
    if (const char* fault = ovimgFault(header)) return fault;

    if (!in.number(levels) || !levels || levels > most_levels) return "its levels are damaged";
    directory.levels.resize(levels);
    // The first level must have the header's size, and each further one half of the one before,
    // rounded up.
    unsigned width = header.width, height = header.height;
    for (OVIMGLEVEL& level : directory.levels) {
        if (const char* fault = readLevel(in, level, header.bits, OVIMG_Planes(header), size)) return fault;
        if (level.width != width || level.height != height) return "its levels are damaged";
        width = (width + 1) / 2;
        height = (height + 1) / 2;
    }
    // Noted only after everything was sound, for hasNewDirectory to compare with.
    directory_ = start.place;
    return nullptr;
}

// A file that could not be opened was logged by the constructor, so this gives up silently.
std::optional<OVIMGDIRECTORY> OVIMGFILE::readDirectory(bool& finished) const
{
    if (!descriptor_) return std::nullopt;
    OVIMGDIRECTORY directory;
    if (const char* fault = parse(directory, finished)) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot read imaged page %s: %s", path_.c_str(), fault);
        return std::nullopt;
    }
    return directory;
}

// Directories are appended, so a newer one has another place; reading the start is enough to
// notice it.
bool OVIMGFILE::hasNewDirectory() const
{
    START start{};
    return read(0, &start, sizeof start) == 0 && start.place != directory_;
}
