#include "programs/kxclient/paper_use.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/output/cut_sheet.h"
#include "kxlib/system/units.h"
#include "programs/kxclient/commands.h"
#include "programs/kxclient/jobs.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <optional>
#include <span>

namespace {

struct PRINTEDSIZE {  // mm
    double width, height;
};

// Empty: it isn't known yet, or the page isn't printed so.
std::optional<PRINTEDSIZE> printedSize(const KXJOB& job)
{
    // Where pages share a sheet, each has a size of its own, and that of the sheet says nothing.
    const RIPJOBPAGE* const shared = KXFindRipJobPageOfType(job.output_pages, PAGE_NEST);
    if ((shared && shared->files.empty()) || job.flags2 & JOB2_DRAXEL_NEST) return {};  // the job is the sheet
    const RIPJOBPAGE* const page = shared ? shared : KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT);
    if (!page || !(page->x_resolution > 0 && page->y_resolution > 0) || waitsForMedia(job) || cancelled(job)) return {};
    return PRINTEDSIZE{InchesToMillimetres(page->width / page->x_resolution),
                       InchesToMillimetres(page->height / page->y_resolution)};
}

// Lying banners, mostly. False: the name of the page's paper can't be told.
bool tellOfUnknownRoll(SERVERCONNECTION& server, const std::string& file, const KXJOB& job, double width)
{
    const std::vector<DBASEFILEINFO> papers = itemsOf(server, TYPE_MEDIASETUP);
    const auto paper = std::ranges::find(papers, paperOf(job), &DBASEFILEINFO::key);
    if (paper == papers.end()) return false;
    std::fprintf(stderr,
                 "%s gets %.0f mm wide, and a narrower roll cuts it off. Tell the server how wide the roll is, and "
                 "it turns such pages, also this one while it waits:\nbin/kxclient set media %s sheet_width=610mm\n",
                 file.c_str(), width, shellWord(paper->name).c_str());
    return true;
}

// Of a page that gets `width` x `height` mm, also if it was turned.
std::string ownSizeIfOther(const KXJOB& job, double width, double height)
{
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    if (!page || !(page->x_resolution > 0 && page->y_resolution > 0 && page->x_scale > 0 && page->y_scale > 0))
        return {};
    double own_width = InchesToMillimetres(page->width / page->x_resolution / page->x_scale),
           own_height = InchesToMillimetres(page->height / page->y_resolution / page->y_scale);
    if ((width > height) != (own_width > own_height)) std::swap(own_width, own_height);
    // One that is cropped by a roll of its own width, or has white before it, isn't scaled.
    const bool is_moved = job.pagesetup && job.pagesetup->image_x > 0;
    if (is_moved || std::abs(width - own_width) < 1 || std::abs(height - own_height) < 1) return {};
    char text[100];
    std::snprintf(text, sizeof text, "its own size is %.0f x %.0f mm", own_width, own_height);
    return text;
}

// Banners, mostly, pictures that name too few dots an inch, and what a page set-up makes larger or smaller. False: it
// is none of these.
bool tellOfLargePage(SERVERCONNECTION& server, const std::string& file, const KXJOB& job)
{
    constexpr double large = 1000;  // mm
    const std::optional<PRINTEDSIZE> size = printedSize(job);
    if (!size || (job.media && job.media->cut_sheet_width > 0)) return false;
    const auto [width, height] = *size;
    const double supply = job.media ? InchesToMillimetres(job.media->supply_length) : 0,
                 length = height * std::max(1u, job.copies);
    if (supply > 0 && length > supply) {
        std::fprintf(stderr, "%s takes %.1f m of a roll that had %.1f m when it was new\n", file.c_str(), length / 1000,
                     supply / 1000);
        return true;
    }
    const bool is_roll_known = job.media && job.media->sheet_width > 0;
    if (!is_roll_known && width > large && tellOfUnknownRoll(server, file, job, width)) return true;
    const auto& setup = job.pagesetup;  // whoever prints a part of a page knows what size that gets
    if (setup && std::max({setup->crop_left, setup->crop_top, setup->crop_right, setup->crop_bottom}) > 0) return false;
    const std::string own = ownSizeIfOther(job, width, height);
    if (own.empty() && !(is_roll_known && std::max(width, height) > large)) return false;
    std::fprintf(stderr, "%s gets %.0f x %.0f mm; %s\n", file.c_str(), width, height,
                 own.empty() ? "`bin/kxclient help print` tells how to print another size" : own.c_str());
    return true;
}

// How often the size fits there. Sizes in documents are rounded.
unsigned timesIn(double inches, double size)
{
    constexpr double rounding = 1;  // mm
    return unsigned(std::max(0.0, (InchesToMillimetres(inches) + rounding) / size));
}

// How many such pages lie side by side on the roll, or on the sheet, whose margins may be theirs.
unsigned fittingBeside(const CUTSHEET& paper, PRINTEDSIZE page)
{
    const SHEETEXTENT &across = paper.across, &down = paper.down;
    if (!paper.isKnown()) return timesIn(paper.roll_width - across.before - across.after, page.width);
    return std::max(timesIn(across.length, page.width) * timesIn(down.length, page.height),
                    timesIn(across.length, page.height) * timesIn(down.length, page.width));
}

// Whether the manual's command that lays such pages side by side leaves them as large as they are.
bool keepsSizeBeside(PRINTEDSIZE page, bool on_roll)
{
    constexpr PRINTEDSIZE for_sheets[] = {{148, 210}, {105, 148}, {74, 105}}, for_rolls[] = {{420, 594}, {297, 420}};
    const auto [narrow, wide] = std::minmax(page.width, page.height);
    for (const PRINTEDSIZE& size : on_roll ? std::span<const PRINTEDSIZE>(for_rolls) : for_sheets)
        if (std::abs(narrow - size.width) < 2 && std::abs(wide - size.height) < 2) return true;
    return false;
}

}  // namespace

// Each page and copy gets a sheet or a piece of the roll for itself.
bool PAPERUSE::tellOfRoomBeside(const KXJOB& job)
{
    constexpr unsigned many_sheets = 5;
    constexpr double much_of_roll = 1000;  // mm
    const std::optional<PRINTEDSIZE> size = printedSize(job);
    const CUTSHEET paper = cutSheetOf(job);
    if (!size || paper.shared || job.flags2 & JOB2_DUPLEX || !counted_.insert(job.id).second) return false;
    const auto [width, height] = *size;
    unsigned& printed = printed_[{std::lround(width), std::lround(height)}];
    printed += std::max(1u, job.copies);
    const unsigned fitting = fittingBeside(paper, *size);
    if (fitting < 2) return false;
    const unsigned spared = printed - (printed + fitting - 1) / fitting;
    const bool on_roll = !paper.isKnown(), is_one_page = job.copies > 1;
    if (on_roll ? spared * height < much_of_roll : spared < many_sheets) return false;
    std::fprintf(stderr, is_one_page ? "%u copies" : "The first %u pages", printed);
    std::fprintf(stderr, " of %.0f x %.0f mm take ", width, height);
    if (on_roll) std::fprintf(stderr, "%.1f m of the roll", printed * height / 1000);
    else std::fputs("a sheet each", stderr);
    std::fprintf(stderr, ", and %u fit side by side: see \"%s\" in docs/printing.md\n", fitting,
                 is_one_page                        ? "Business cards, labels, signs"
                 : !keepsSizeBeside(*size, on_roll) ? "Names from a list"
                 : on_roll                          ? "Different posters side by side on the roll"
                                                    : "Two or more pages on a sheet");
    return true;
}

void PAPERUSE::tell(SERVERCONNECTION& server, const std::string& file, const KXJOB& job)
{
    told_of_size_ = told_of_size_ || tellOfLargePage(server, file, job);
    told_of_room_ = told_of_room_ || tellOfRoomBeside(job);
}
