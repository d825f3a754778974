#include "black_on_black.h"

#include "preload/no_text.h"

#include "kxlib/colour/icc.h"
#include "kxlib/colour/transform.h"

#include <algorithm>
#include <cstring>

namespace {

// What a pixel is. The ground is black ink alone too, but no letter. TEXT + 1 and so on: a letter that begins on paper
// has had black on both sides for so many lines.
enum MARK : std::uint8_t { OTHER, AREA, GROUND, TEXT = 4 };

// Of 255. The rendering intents have different blacks, and a picture's is uneven.
constexpr int TOLERANCE = 12;

// Black ink that is wider may be the ground of a page, a headline or a silhouette, and must stay even. It is only
// hidden where an area is above all of it.
constexpr double WIDEST_LETTER = 0.25;  // inches

// Of the black lines that cross letters on plans, on squared paper and in hatched places. What is thicker is an area.
constexpr double THICKEST_LINE = 0.5 / 25.4;  // inches

// With the inks beside it: they are the area's own, whichever black it has. The plates of spot colours stay as they
// are, since varnish, white or a cut contour may lie there.
template <class Sample> void fill(const SCANLINEBUF& line, unsigned first, unsigned end, unsigned beside)
{
    for (unsigned plate = 0; plate < 4; ++plate) {
        auto* const samples = reinterpret_cast<Sample*>(line.plane(plate));
        std::fill(samples + first, samples + end, samples[beside]);
    }
}

bool isArea(std::uint8_t mark) { return mark == AREA; }

}  // namespace

BLACKONBLACK::BLACKONBLACK(const std::string& rgb_profile, const std::string& press_profile, unsigned intent,
                           bool black_point, double x_resolution, double y_resolution)
    : widest_letter_(unsigned(std::min(WIDEST_LETTER * x_resolution, 1e6))),
      thickest_line_(unsigned(std::clamp(THICKEST_LINE * y_resolution + 1, 1., 200.)))
{
    const auto colours = KXCMSInit({.source = ICC_RGB,
                                    .destination = ICC_CMYK,
                                    .source_profile = rgb_profile,
                                    .destination_profile = press_profile,
                                    .intent = intent,
                                    .black_point = black_point});
    const std::uint8_t black[3] = {};
    std::uint8_t inks[4] = {};
    if (colours) KXCMSConvert(*colours, black, inks, 1);
    std::ranges::copy(inks, area_.begin());
}

template <class Sample> bool BLACKONBLACK::mark(const SCANLINEBUF& line)
{
    constexpr int full = Sample(~Sample{}), unit = full / 255;
    constexpr int trace = 2 * unit;  // more than NO_TEXT leaves, however it has blended
    const unsigned width = line.width;
    auto* const inks = reinterpret_cast<Sample*>(line.pixels);
    const Sample *const c = inks, *const m = c + width, *const y = m + width, *const k = y + width;
    std::uint8_t* __restrict marks = marks_.data();
    Sample least[4], most[4];
    for (unsigned ink = 0; ink < 4; ++ink) {
        least[ink] = Sample(std::max(area_[ink] - TOLERANCE, 0) * unit);
        most[ink] = Sample(std::min(area_[ink] + TOLERANCE, 255) * unit);
    }
    std::uint8_t all = 0;
    for (unsigned x = 0; x < width; ++x) {
        const bool text = (k[x] == full) & ((c[x] | m[x] | y[x]) == 0);
        const bool area = (c[x] >= least[0]) & (c[x] <= most[0]) & (m[x] >= least[1]) & (m[x] <= most[1]) &
                          (y[x] >= least[2]) & (y[x] <= most[2]) & (k[x] >= least[3]) & (k[x] <= most[3]);
        marks[x] = std::uint8_t(text * TEXT | area * AREA);
        all |= marks[x];
    }
    Sample* __restrict const cyan = inks;
    for (unsigned x = 0; x < width; ++x) cyan[x] = (cyan[x] < trace) & ((m[x] | y[x]) == 0) ? Sample{} : cyan[x];
    return all & TEXT;
}

void BLACKONBLACK::hideText(const SCANLINEBUF& line)
{
    marks_.resize(line.width, GROUND);  // above the first line
    above_.resize(line.width);
    std::swap(marks_, above_);
    if (!(line.bits == 16 ? mark<std::uint16_t>(line) : mark<std::uint8_t>(line))) return;
    if (area_ == std::array<int, 4>{}) return;  // the profiles can't be read
    const unsigned width = line.width;
    std::uint8_t *const marks = marks_.data(), *const above = above_.data();
    for (unsigned end = 0; end < width;) {
        const void* const next = std::memchr(marks + end, TEXT, width - end);
        if (!next) return;
        const unsigned first = unsigned(static_cast<const std::uint8_t*>(next) - marks);
        for (end = first; end < width && marks[end] == TEXT;) ++end;
        const bool is_letter = first && end < width && end - first <= widest_letter_;
        const bool is_covered = std::all_of(above + first, above + end, isArea);
        // A black page may show between photographs with black edges, and must stay even there. What has the area above
        // all of it is no such page, however wide: in some scripts a whole word hangs on one line.
        if (std::memchr(above + first, GROUND, end - first) || (!is_letter && !is_covered)) {
            std::memset(marks + first, GROUND, end - first);
            continue;
        }
        if (!first || end == width) continue;
        const bool begins_there = marks[first - 1] == AREA, ends_there = marks[end] == AREA;
        if (!begins_there && !ends_there) continue;
        if (begins_there && ends_there && !is_covered) {
            // Its upper part is on paper. So this may be an area, or only a line across the letter.
            const unsigned lines = std::max<unsigned>(*std::max_element(above + first, above + end), TEXT) + 1 - TEXT;
            if (lines < thickest_line_) {
                std::memset(marks + first, int(TEXT + lines), end - first);
                continue;
            }
        }
        // A letter may reach beyond the area, whose edge is where it is above.
        unsigned from = first, to = end;
        if (!ends_there) to = unsigned(std::find_if_not(above + first, above + end, isArea) - above);
        if (!begins_there)
            for (from = end; from > first && isArea(above[from - 1]);) --from;
        const unsigned beside = begins_there ? first - 1 : end;
        if (line.bits == 16) fill<std::uint16_t>(line, from, to, beside);
        else fill<std::uint8_t>(line, from, to, beside);
        std::memset(marks + from, AREA, to - from);
    }
}
