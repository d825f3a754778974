/*
 * Works out where a page lies on a sheet or roll, how much of it is lost at the edges and whether
 * it has to be turned. cutSheetOf turns a job's media set-up into two extents, one for each
 * direction, and the extents then do the arithmetic. Starts are in pixels from the first margin
 * and lengths in inches, so a start of 0 lies `before` inches from the sheet's edge. A length of 0
 * means no limit.
 */
#include "kxlib/output/cut_sheet.h"

#include <algorithm>
#include <cmath>

unsigned SHEETEXTENT::room(double resolution) const
{
    constexpr double rounding = 1e-6, most = 1e9;  // pixels
    if (!(length > 0)) return unsigned(most);
    // Without the small addition, a product just below a whole number would lose a pixel. Margins
    // larger than the sheet give 0.
    return unsigned(std::clamp((length - before - after) * resolution + rounding, 0.0, most));
}

static constexpr double point = 1 / 72.0;  // many documents round their page size to whole points

int SHEETEXTENT::startOf(unsigned pixels, double resolution) const
{
    if (!(length > 0)) return 0;
    // 900 pixels at 100 dpi on 10 inches leave 0.5 on either side; with a first margin of 0.25 the
    // start is 25.
    if (centred) return int(std::lround(((length - pixels / resolution) / 2 - before) * resolution));
    // The page lies at the same place on both sides, so the larger margin counts for both.
    const double first = turned_behind ? std::max(before, after) : before, last = turned_behind ? first : after;
    // With margins 0.25 and 0.75 on 10 inches, 920 pixels at 100 dpi have a surplus of 0.2. A
    // fifth of the margins is covered, and the start is (0.25 * 0.8 - 0.25) * 100 = -5.
    const double margins = first + last, surplus = pixels / resolution + margins - length;
    // The part of the margins that the page needs. One that reaches beyond all of an overhang stays in the middle.
    double covered = margins == 0 ? 0 : std::min(surplus / margins, 1.0);
    // A page smaller than the room has a negative surplus, and would otherwise begin behind the
    // first margin.
    if (margins > 0) covered = std::max(covered, 0.0);
    return int(std::lround((first * (1 - covered) - before) * resolution));
}

double SHEETEXTENT::lost(int start, unsigned pixels, double resolution) const
{
    const double from = before + start / resolution, to = from + pixels / resolution;
    return length > 0 ? std::max(0.0, -from) + std::max(0.0, to - length) : 0;
}

bool SHEETEXTENT::cutsOff(int start, unsigned pixels, double resolution) const
{
    // The bleed is 10 mm for both edges together, about 0.39 inches.
    return lost(start, pixels, resolution) > (before < 0 ? usual_bleed : point);
}

bool SHEETEXTENT::lacksBleed(unsigned pixels, double resolution) const
{
    return length > 0 && before < 0 && std::abs(pixels / resolution - length) <= point;
}

int SHEETEXTENT::startBetweenMargins(int start, unsigned pixels, double resolution) const
{
    const bool fits = pixels <= room(resolution) + point * resolution;
    if (!(length > 0) || !fits || cutsOff(start, pixels, resolution)) return start;
    // The far margin comes first and the near one last, so a picture a pixel wider than the room
    // begins at 0.
    if (after > 0) start = std::min(start, int(room(resolution)) - int(pixels));
    return before > 0 ? std::max(start, 0) : start;
}

bool isLying(double width, double height)
{
    constexpr double rounding = 1 / 25.4;  // both sides to whole points, pixels or half millimetres
    return width > height + rounding;
}

bool CUTSHEET::isTooWideForRoll(double width) const
{
    constexpr double on_purpose = 10 / 25.4;  // both edges
    return roll_width > 0 && width > roll_width + on_purpose;
}

// Gives the roll a length, so that startOf treats it as a sheet. On 24 inches with margins of
// 0.25, a page of 24 from 0 ends beyond the room of 23.5, but not beyond the 10 mm allowed.
void CUTSHEET::endWithRoll(double start, double width)
{
    const double room = roll_width - across.before - across.after, end = start + width;
    if (!(roll_width > 0) || end <= room || isTooWideForRoll(end)) return;
    if (start < 0) return;  // that counts on sheets only
    across.length = roll_width;
    across.centred = width > roll_width;
}

bool CUTSHEET::turns(double width, double height) const
{
    if (roll_width > 0) return isTooWideForRoll(width) && !isTooWideForRoll(height);
    const auto fits = [](const SHEETEXTENT& extent, double size) {
        return size <= extent.length - extent.before - extent.after + point;
    };
    if (!isKnown() || (shared && fits(across, width) && fits(down, height))) return false;
    // A square sheet or page lies neither way, so nothing is turned.
    return isLying(across.length, down.length) ? isLying(height, width)
                                               : isLying(down.length, across.length) && isLying(width, height);
}

static bool isBack(const KXJOB& job) { return job.document_page > 0 && job.document_page % 2 == 0; }

CUTSHEET cutSheetOf(const KXJOB& job)
{
    if (!job.media) return {};
    const MEDIASETUP& media = *job.media;
    CUTSHEET sheet{.across = {media.cut_sheet_width, media.hardware_margin_left, media.hardware_margin_right},
                   .down = {media.cut_sheet_height, media.hardware_margin_top, media.hardware_margin_bottom},
                   .shared = (job.flags & JOB_NEST) != 0};
    const bool is_on_roll = !(media.cut_sheet_width > 0 || media.cut_sheet_height > 0);
    if (is_on_roll && !(media.sheet_height > 0)) sheet.roll_width = std::max(media.sheet_width, 0.0);
    sheet.across.centred = sheet.down.centred = job.flags2 & JOB2_DUPLEX && !sheet.shared;
    if (media.flags & MEDIA_TURNS_BACKS && job.flags2 & JOB2_DUPLEX)
        for (SHEETEXTENT* const extent : {&sheet.across, &sheet.down}) {
            extent->turned_behind = true;
            // A back has its margins the other way round, while startOf counts the larger for
            // both, so front and back agree.
            if (isBack(job)) std::swap(extent->before, extent->after);
        }
    return sheet;
}
