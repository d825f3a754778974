/*
 * Merges the pages and logos of a list into one page that is read in bands of lines.
 * KXDisplayListInit opens the readers, settles the resolution by the first, and wraps the lines of
 * each in layers that crop, turn, scale and, where the sheet cuts them, watch them. It then places
 * the items in pixels and computes the box round them. KXDisplayListReadScanline lays them over
 * the band in list order, converting their planes where needed. A watched source finds out about
 * lost ink as it is read, so KXDisplayListIsCutOff gives its final answer after the last line.
 */
#include "kxlib/draw/displaylist.h"

#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/draw/line_source.h"
#include "kxlib/draw/logo.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/system/units.h"
#include "kxlib/threads/parallel.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

// What an opened item needs until its last line is read. It lives behind a shared pointer, so its
// address stays the same when the item is copied or moved, and references to its members stay
// valid.
struct DISPLAYSOURCE {
    InputFilterObject object;
    void* handle = nullptr;
    decltype(&::InputFilterClose) close = nullptr;
    LINESOURCEPTR lines;
    std::unique_ptr<PAGEPLANES> planes;  // null: the lines are taken as they are
    std::unique_ptr<LOGOPICTURE> logo;
    bool loses_ink = true;  // where the sheet cuts the item off
    ~DISPLAYSOURCE()
    {
        // The lines read through the handle, so they go before it is closed.
        lines.reset();
        if (handle) close(handle);
    }
};

namespace {

// The line that the item's reader fills.
SCANLINEBUF lineFormat(const RIPJOBPAGE& page)
{
    SCANLINEBUF format;
    format.width = page.width;
    // Depths below 8 mean a screened page, which is read as separate planes of one bit.
    format.bits = page.bits.empty() ? 8 : page.bits[0] < 8 ? 1 : page.bits[0];
    format.colourspace = page.files.empty() ? CS_SEPARATIONS : canonicalServerColourspace(page.files[0]);
    format.fill = fillcharFromColourspace(format.colourspace);
    // Four plates of 2 bits become 2 + 2 + 2 + 2 = 8 planes of one bit, while four of 8 bits stay
    // 4 channels. Without depths the colour space decides, with at least one channel.
    format.channels = page.bits.empty()  ? std::max(1u, NumberofBandsFromColourSpace(format.colourspace))
                      : format.bits == 1 ? std::accumulate(page.bits.begin(), page.bits.end(), 0u)
                                         : unsigned(page.bits.size());
    // Alpha is one channel on top of the colours, and makeOpaque relies on its being the last.
    if (!page.files.empty() && (page.files[0].flags & PAGEFILE_ALPHA)) {
        format.flags |= page.files[0].flags & PAGEFILE_ALPHA_KIND ? SCANLINE_PREMULTIPLIED_ALPHA : SCANLINE_ALPHA;
        ++format.channels;
    }
    return format;
}

constexpr double FARTHEST = 1e9;  // pixels; well inside an int, and beyond every page
// Clamps before the cast, because converting a double outside the target's range to an integer is
// undefined. A negative length becomes 0, whereas placeOf keeps negative places for items that
// begin left of or above the page's corner.
unsigned pixels(double inches, double resolution)
{
    return unsigned(std::clamp(std::round(inches * resolution), 0., FARTHEST));
}
int placeOf(double inches, double resolution)
{
    return int(std::clamp(std::round(inches * resolution), -FARTHEST, FARTHEST));
}

// Clockwise. On a sheet a lying page has its head at the left edge, where sheets are bound and punched.
constexpr double TURNED_BY_SHEET = 270;
double quarterTurn(const CUTSHEET& sheet) { return sheet.isKnown() ? TURNED_BY_SHEET : 90; }

// Clockwise. A page without a rotation of its own lies as its sheet does, or as it fits on its roll. One that is turned
// as it fits also lies upright on a roll.
double turnOf(const PAGESETUP& pagesetup, const CUTSHEET& sheet, PICTURESIZE size, double paper_stretch)
{
    const auto [width, height] = size;
    switch (rotationOf(pagesetup)) {
    // Even a page set to no rotation is turned if its sheet turns it.
    case ROTATION_NONE: return sheet.turns(width, height / paper_stretch) ? TURNED_BY_SHEET : 0;
    case ROTATION_90: return 90;
    case ROTATION_180: return 180;
    case ROTATION_270: return 270;
    case ROTATION_FREE: return pagesetup.rotation_angle;
    case ROTATION_AUTO:
        // A known sheet decides about turning; without one, the page's own shape does.
        return (sheet.isKnown() ? sheet.turns(width, height) : isLying(width, height)) ? quarterTurn(sheet) : 0;
    default: return 0;
    }
}

double positive(double value, double otherwise) { return value > 0 ? value : otherwise; }

int openItem(const DISPLAYLIST& list, DISPLAYITEM& item)
{
    auto source = std::make_shared<DISPLAYSOURCE>();
    // These may still be 0 here, since KXDisplayListInit settles an open resolution by the first
    // page after it has been opened.
    source->object.x_resolution = list.x_resolution;
    source->object.y_resolution = list.y_resolution;
    source->object.abort = list.abort;
    // Set before the open, so that a source dropped by the early return below can close its
    // handle.
    source->close = item.close;
    source->handle = item.open(item.job, item.pagesetup, nullptr, source->object, list.x_resolution, list.y_resolution);
    if (!source->handle ||
        item.getNextPageInfo(source->handle, item.job, item.pagesetup, source->object, item.page) != 0)
        return -1;
    // With a single plate its code describes the whole item; otherwise separation_type is left as
    // it was.
    if (item.page.files.size() == 1 && item.page.files[0].plates.size() == 1)
        item.separation_type = item.page.files[0].plates[0].code;
    // Captures copies instead of the item, so it doesn't depend on where the item lies. Changing
    // mirrored or negative after this has no effect on the lines.
    const auto read = [read = item.readScanline, handle = source->handle, abort = list.abort, mirrored = item.mirrored,
                       negative = item.negative](SCANLINEBUF& to, unsigned line) {
        if (abort && *abort) return -1;  // a page that is turned is read whole, which takes a while
        if (const int result = read(handle, to, line)) return result;
        if (mirrored) scanlinebufMirrorTo(to, to);
        if (negative) scanlinebufNegative(to);
        return 0;
    };
    source->lines = readLines(lineFormat(item.page), item.page.height, read);
    // Handed over at the end: after a failure above, the local pointer is the last owner and
    // closes the reader.
    item.source = std::move(source);
    return 0;
}

// Where one side is drawn as long as it is wanted, and the other one follows it in proportion, rounding alone can make
// that a few pixels longer or shorter. To scale the page by so little would only soften its text.
void keepWhatIsDrawnToSize(DISPLAYITEM& item, const LINESOURCE& lines)
{
    // Half a pixel of rounding in the other side amounts to drawn / other / 2 in this one, and one
    // pixel more is allowed for this side itself. A page drawn 1000 x 1414 and wanted 1000 x 1415
    // is off by 1, within 1 + 0.707, and keeps 1414; wanted at 1416 it would be scaled.
    const auto keep = [](unsigned& side, unsigned drawn, unsigned other) {
        if (std::abs(double(side) - drawn) <= 1 + double(drawn) / other / 2) side = drawn;
    };
    if (item.width == lines.format.width) keep(item.height, lines.height, item.width);
    else if (item.height == lines.height) keep(item.width, lines.format.width, item.height);
}

// Somebody has chosen both sides, mostly for pages of another shape.
void warnOfStretching(PICTURESIZE own, PICTURESIZE printed)
{
    // 1 means that the shape is kept. A page of 210 x 297 printed at 210 x 210 gives 0.71, whose
    // inverse 1.41 is above 1.1, so the larger of the two catches a change in either direction.
    const double stretch = printed.height / printed.width * own.width / own.height;
    if (std::max(stretch, 1 / stretch) > 1.1)
        KXLOG(LOG_LEVEL_WARNING,
              "The page is stretched to %.0f x %.0f mm. To keep its shape, choose only one of image_width and "
              "image_height",
              InchesToMillimetres(printed.width), InchesToMillimetres(printed.height));
}

// Cropped, scaled, turned; the size of a page is that of its pixels at its own resolution.
int shapeItem(DISPLAYLIST& list, DISPLAYITEM& item)
{
    const PAGESETUP& pagesetup = item.pagesetup;
    const double own_x = positive(item.page.x_resolution, list.x_resolution),
                 own_y = positive(item.page.y_resolution, list.y_resolution);
    // Enlarging lowers the resolution at which the pixels are printed: 3000 pixels at 300 with a
    // scale of 2 count as 150 an inch and come out 20 inches wide.
    const double printed_x = own_x / positive(pagesetup.x_scale, 1), printed_y = own_y / positive(pagesetup.y_scale, 1);
    LINESOURCEPTR& lines = item.source->lines;
    // The crop is multiplied by the printed resolution, so it is measured in inches of the scaled
    // page, not of the original.
    lines = cropLines(std::move(lines), pixels(item.crop[0], printed_x), pixels(item.crop[1], printed_y),
                      pixels(item.crop[2], printed_x), pixels(item.crop[3], printed_y));
    if (!lines) return -1;
    PICTURESIZE size{lines->format.width / printed_x, lines->height / printed_y};
    // This and the warning need the size before it is replaced by the one to fill.
    const bool fills_turned = isTurnedToFill(pagesetup, size);
    warnOfStretching(size, sizeToFill(pagesetup, size));
    size = sizeToFill(pagesetup, size);
    // A copy, so that leaving out the roll for this item doesn't take it from the list's sheet, by
    // which the item is placed below.
    CUTSHEET sheet = list.sheet;
    if (lines->format.bits < 8) sheet.roll_width = 0;  // a screened page can't be turned
    const double turn = fills_turned ? quarterTurn(sheet) : turnOf(pagesetup, sheet, size, item.paper_stretch);
    const PAGEROTATION rotation = rotationOf(pagesetup);
    // A turn that the page set-up asks for by itself doesn't count, nor does one without a known
    // sheet. addLogo reads this to turn the logo along with its page.
    item.turned_by_sheet = turn != 0 && (rotation == ROTATION_NONE || (rotation == ROTATION_AUTO && sheet.isKnown()));
    // Applied while the sides are still those of the unturned page; they are swapped further down.
    if (item.turned_by_sheet) size = {size.width * item.paper_stretch, size.height / item.paper_stretch};
    if (std::fmod(turn, 90) != 0) {  // needs pixels as wide as high
        // The finer resolution serves both directions, 1200 for 600 x 1200, so that neither loses
        // detail before the turn. Turning by a free angle makes a new box, so the size is then
        // taken from its pixels again.
        const double square = std::max(list.x_resolution, list.y_resolution);
        lines = scaleLines(std::move(lines), std::max(1u, pixels(size.width, square)),
                           std::max(1u, pixels(size.height, square)));
        if (lines) lines = turnLines(std::move(lines), turn);
        if (!lines) return -1;
        size = {lines->format.width / square, lines->height / square};
    } else {
        lines = turnLines(std::move(lines), turn);
        if (!lines) return -1;
        if (std::fmod(turn, 180) != 0) std::swap(size.width, size.height);
    }
    // At least one pixel, so that the scaling below has something to make of a tiny page.
    item.width = std::max(1u, pixels(size.width, list.x_resolution));
    item.height = std::max(1u, pixels(size.height, list.y_resolution));
    if (pagesetup.image_width > 0 || pagesetup.image_height > 0) keepWhatIsDrawnToSize(item, *lines);
    lines = scaleLines(std::move(lines), item.width, item.height);
    if (!lines) return -1;
    // Tells the sheet where it ends on a roll before it is asked where the item starts.
    list.sheet.endWithRoll(pagesetup.image_x, item.width / list.x_resolution);
    item.x = list.sheet.across.startOf(item.width, list.x_resolution) + placeOf(pagesetup.image_x, list.x_resolution);
    item.y = list.sheet.down.startOf(item.height, list.y_resolution) + placeOf(pagesetup.image_y, list.y_resolution);
    return 0;
}

// A logo lies on its page, wherever the page begins that isn't moved, and is mirrored and inverted with it and turned
// with it by the sheet, whose margins it avoids.
int addLogo(const DISPLAYLIST& list, DISPLAYITEM& item, const DISPLAYITEM& page, const std::string& cmyk_profile)
{
    // Without a logo the item keeps no source, and the loops that read or watch items pass it
    // over.
    if (!item.pagesetup.logo || item.pagesetup.logo->path.empty()) return 0;
    const LOGO& logo = *item.pagesetup.logo;
    auto source = std::make_shared<DISPLAYSOURCE>();
    // The logo is made in the format and colours of the finished page, so KXDisplayListInit has to
    // fill these in first.
    source->logo = LOGOPICTURE::load(logo, item.pagesetup, cmyk_profile, list.format, list.colours.colours,
                                     list.x_resolution, list.y_resolution,
                                     {.mirrored = item.mirrored,
                                      .turned = page.turned_by_sheet,
                                      .negative = item.negative,
                                      .is_on_film = (item.job.flags & JOB_SEPARATED) != 0,
                                      .picture = keptLogoOf(item.job, logo.path)},
                                     list.abort);
    if (!source->logo) return -1;
    item.width = source->logo->width();
    item.height = source->logo->height();
    const auto place = [](const SHEETEXTENT& sheet, double resolution, unsigned whole, unsigned size, double distance,
                          bool from_end) {
        // A logo of 200 pixels set 50 from the edge of a page of 1000 starts at 50, or at 1000 -
        // 200 - 50 = 750 when it is counted from the far end.
        const int on_page = placeOf(distance, resolution);
        const int start = sheet.startOf(whole, resolution) + (from_end ? int(whole) - int(size) - on_page : on_page);
        return sheet.startBetweenMargins(start, size, resolution);
    };
    const bool turned = page.turned_by_sheet;
    // The sheet's turn of 270 degrees brings the page's head to the left and its left edge to the
    // bottom. The distance from the head therefore counts across, and the one from the left edge
    // counts up from the bottom, unless mirroring has swapped left and right.
    item.x = place(list.sheet.across, list.x_resolution, page.width, item.width, turned ? logo.y : logo.x,
                   !turned && item.mirrored);
    item.y = place(list.sheet.down, list.y_resolution, page.height, item.height, turned ? logo.x : logo.y,
                   turned && !item.mirrored);
    item.source = std::move(source);
    return 0;
}

// The part of the item that lies on that width of the page.
LOGOPART partOn(unsigned page_width, const DISPLAYLIST& list, const DISPLAYITEM& item)
{
    // Gives the offset into the item and the length shared with the page, in 64 bits so that the
    // sums can't overflow. An item of 100 at -10 on a page of 50 at 0 gives 10 and 50. Without an
    // overlap the length is 0.
    const auto overlap = [](std::int64_t start, unsigned length, std::int64_t page_start, unsigned page_length) {
        const std::int64_t first = std::max(start, page_start),
                           end = std::min(start + length, page_start + page_length);
        return std::pair(std::uint32_t(first - start), std::uint32_t(std::max<std::int64_t>(end - first, 0)));
    };
    const auto [x, width] = overlap(item.x, item.width, list.left, page_width);
    const auto [y, height] = overlap(item.y, item.height, list.top, list.height);
    return {x, y, width, height};
}

LOGOPART partOnPage(const DISPLAYLIST& list, const DISPLAYITEM& item) { return partOn(list.format.width, list, item); }

// A page on a roll can be wider than that.
LOGOPART partOnPaper(const DISPLAYLIST& list, const DISPLAYITEM& item)
{
    // 0 means that there is no roll, and then the page's whole width counts.
    const unsigned roll = pixels(list.sheet.roll_width, list.x_resolution);
    return partOn(roll ? std::min(roll, list.format.width) : list.format.width, list, item);
}

// What lies outside the page isn't made.
int chooseLogoPart(const DISPLAYLIST& list, const DISPLAYITEM& item)
{
    // A logo with no part on the page is left unmade; KXDisplayListReadScanline passes over it by
    // its bounds.
    const LOGOPART part = partOnPage(list, item);
    return part.width && part.height ? item.source->logo->choose(part) : 0;
}

bool endsWithSheet(const DISPLAYLIST& list, const DISPLAYITEM& item)
{
    // On a roll the width alone can cut an item off, measured from the left edge of the finished
    // page. Otherwise both directions are asked.
    const double end = double(std::int64_t{item.x} + item.width - list.left) / list.x_resolution;
    if (list.sheet.roll_width > 0) return list.sheet.isTooWideForRoll(end);
    return list.sheet.across.cutsOff(item.x, item.width, list.x_resolution) ||
           list.sheet.down.cutsOff(item.y, item.height, list.y_resolution);
}

void watchWhatIsCutOff(const DISPLAYLIST& list, const DISPLAYITEM& item)
{
    if (!endsWithSheet(list, item) || list.spots == NEGATIVE_MADE) return;  // a negative's blank edges are all ink
    const auto [x, y, width, height] = partOnPaper(list, item);
    if (!width || !height) return;
    DISPLAYSOURCE& source = *item.source;
    // The watcher gets this flag by reference and can raise it as lines pass through. The
    // reference holds because the source stays in its place and its destructor drops the lines
    // first.
    source.loses_ink = false;
    // On a roll it may be a poster's pale ground, and a panel costs more than a release.
    const bool shade_counts = list.sheet.roll_width > 0;
    source.lines = watchEdges(std::move(source.lines), x, y, width, height, source.loses_ink, shade_counts);
}

// An item without alpha is opaque on a page with it.
void makeOpaque(const SCANLINEBUF& page, unsigned x, unsigned width)
{
    for (unsigned i = 0; i < page.lines; ++i) {
        // x * bits / 8 turns the column into bytes: column 3 at 16 bits is 6 bytes in.
        std::uint8_t* const alpha = page.line(i).plane(page.channels - 1) + std::size_t{x} * page.bits / 8;
        // x must lie inside the page, which the caller has checked, or page.width - x would wrap
        // round.
        SCANLINEBUF covered{.width = std::min(width, page.width - x), .bits = page.bits, .fill = 255, .pixels = alpha};
        scanlinebufClear(covered);
    }
}

// Lines of an item from `first` on and its columns from `left` on, which belong at `x` of those of the page.
int placeLines(const DISPLAYITEM& item, SCANLINEBUF& page, unsigned x, unsigned first, unsigned left)
{
    LINESOURCE& source = *item.source->lines;
    const PAGEPLANES* const planes = item.source->planes.get();
    const bool whole = x == 0 && left == 0 && source.format.width == page.width;
    // The shortest way: an item as wide as the page whose colours need no change is read straight
    // into the band, without a buffer.
    if (whole && !planes) {
        for (unsigned i = 0; i < page.lines; ++i) {
            SCANLINEBUF line = source.format;
            line.pixels = page.line(i).pixels;
            if (const int result = source.read(line, first + i)) return result;
        }
        return 0;
    }
    SCRATCH scratch;
    SCANLINEBUF raw = source.format;
    raw.lines = page.lines;
    raw.pixels = scratch.bytes(raw.bytes_per_line() * raw.lines);
    // The reader is called from this thread alone and in rising order. Converting and copying
    // below work on separate lines and can therefore run in parallel.
    for (unsigned i = 0; i < page.lines; ++i) {
        SCANLINEBUF line = raw.line(i);
        if (const int result = source.read(line, first + i)) return result;
    }
    // Atomic, since several threads may report a failure; whichever is stored last is returned.
    std::atomic<int> result = 0;
    KXParallelFor(page.lines, 4, [&](std::size_t i, std::size_t end) {
        for (; i < end; ++i) {
            SCRATCH own;
            SCANLINEBUF to = page.line(unsigned(i)), line = raw.line(unsigned(i));
            if (planes) {
                SCANLINEBUF converted = planes->format;
                converted.width = line.width;
                // An item that fills the line is converted straight into the page, which saves the
                // copy.
                converted.pixels = whole ? to.pixels : own.bytes(converted.bytes_per_line());
                if (const int failed = planes->convert(line, converted)) result = failed;
                line = converted;
            }
            if (!whole) copyColumns(line, left, to, x);
        }
    });
    return result;
}

}  // namespace

int KXDisplayListInit(DISPLAYLIST& list, const PAPERPROFILE* colourspace_profile)
{
    // The first reader in the list, from which the format and colours of the finished page are
    // taken.
    DISPLAYITEM* main = nullptr;
    for (DISPLAYITEM& item : list.items) {
        if (item.kind != DISPLAYITEM::READER) continue;
        if (openItem(list, item) != 0) return -1;
        if (!main) main = &item;
    }
    if (!main) return 0;
    // An open resolution comes from the main page, else it is 72, and y falls back on x. This has
    // to stand between the two loops: the pages must be open, and shapeItem divides by these
    // values.
    list.x_resolution = positive(list.x_resolution, positive(main->page.x_resolution, 72));
    list.y_resolution = positive(list.y_resolution, positive(main->page.y_resolution, list.x_resolution));
    for (DISPLAYITEM& item : list.items) {
        if (item.kind != DISPLAYITEM::READER) continue;
        DISPLAYSOURCE& source = *item.source;
        // Null is a failure at this point, while further down the pointer is reset where a
        // conversion would change nothing. That must wait until the main item's planes have given
        // the list its format and the logos their profile.
        source.planes =
            PAGEPLANES::make(item.page, source.lines->format, item.pagesetup, colourspace_profile, list.spots);
        if (!source.planes || shapeItem(list, item) != 0) return -1;
    }
    PAGEPLANES& planes = *main->source->planes;
    list.format = planes.format;
    list.colours = planes.colours;
    for (DISPLAYITEM& item : list.items)
        if (item.kind == DISPLAYITEM::LOGO_PICTURE && addLogo(list, item, *main, planes.cmykProfile()) != 0) return -1;

    // The box around the page's corner and all items, as far as the sheet reaches.
    std::int64_t left = 0, top = 0, right = 0, bottom = 0;
    // A lone item from -20 to 80 moves the left edge to -20 and makes the page 100 wide. Column 0
    // of the output is then -20, which list.left keeps for the readers.
    for (const DISPLAYITEM& item : list.items) {
        left = std::min<std::int64_t>(left, item.x);
        top = std::min<std::int64_t>(top, item.y);
        right = std::max(right, std::int64_t{item.x} + item.width);
        bottom = std::max(bottom, std::int64_t{item.y} + item.height);
    }
    const SHEETEXTENT &across = list.sheet.across, &down = list.sheet.down;
    // Both assignments belong to the condition. A sheet of known length starts at 0 and ends with
    // its room, so what lies beyond is cut off instead of widening the page.
    if (across.length > 0) left = 0, right = std::min<std::int64_t>(right, across.room(list.x_resolution));
    if (down.length > 0) top = 0, bottom = std::min<std::int64_t>(bottom, down.room(list.y_resolution));
    // Checked in 64 bits, before the sizes are narrowed.
    if (!isPageSize(right - left, bottom - top)) return -1;
    list.format.width = unsigned(right - left);
    list.height = unsigned(bottom - top);
    list.left = int(left);
    list.top = int(top);
    for (DISPLAYITEM& item : list.items) {
        if (item.source && item.source->planes && !item.source->planes->changes()) item.source->planes.reset();
        if (item.source && item.source->logo && chooseLogoPart(list, item) != 0) return -1;
        if (item.source && item.source->lines) watchWhatIsCutOff(list, item);
    }
    const auto reachesOver = [](std::int64_t start, unsigned length, std::int64_t from, unsigned extent) {
        return start <= from && start + length >= from + extent;
    };
    // One item with lines has to cover the page by itself. Two that cover it together don't count,
    // nor does a logo, and the band is then cleared before it is painted.
    list.filled = std::ranges::any_of(list.items, [&](const DISPLAYITEM& item) {
        return item.source && item.source->lines && reachesOver(item.x, item.width, list.left, list.format.width) &&
               reachesOver(item.y, item.height, list.top, list.height);
    });
    return 0;
}

int KXDisplayListReadScanline(DISPLAYLIST& list, SCANLINEBUF& to, unsigned line)
{
    if (!list.filled) scanlinebufClear(to);
    for (const DISPLAYITEM& item : list.items) {
        if (!item.source) continue;
        const int start = item.y - list.top, end = start + int(item.height);
        const int first = std::max(int(line), start), last = std::min(int(line + to.lines), end);
        // At most one of these is above 0: left skips the item's columns before the page, and x is
        // the gap before an item that begins further in.
        const unsigned left = unsigned(std::max(0, list.left - item.x)), x = unsigned(std::max(0, item.x - list.left));
        if (first >= last || left >= item.width || x >= list.format.width) continue;
        SCANLINEBUF lines = to.line(unsigned(first) - line);
        lines.lines = unsigned(last - first);
        const unsigned top = unsigned(first - start);
        if (scanlinebufHaveAlpha(to) && item.source->lines && !scanlinebufHaveAlpha(item.source->lines->format))
            makeOpaque(lines, x, item.width - left);
        if (const int result =
                item.source->logo ? item.source->logo->paint(lines, x) : placeLines(item, lines, x, top, left))
            return result;
    }
    return 0;
}

bool KXDisplayListIsCutOff(const DISPLAYLIST& list, const DISPLAYITEM& item)
{
    // An item without a source has nobody to watch its edges, so being cut off is enough.
    return endsWithSheet(list, item) && (!item.source || item.source->loses_ink);
}

PICTURESIZE KXDisplayListPrintedSize(const DISPLAYLIST& list, const DISPLAYITEM& item)
{
    const LOGOPART part = partOnPaper(list, item);
    return {part.width / list.x_resolution, part.height / list.y_resolution};
}
