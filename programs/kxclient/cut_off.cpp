/*
 * Collects the print jobs whose pages are too large for their paper and then prints, for a person
 * at a terminal, the commands that get them printed. Each add() folds one job into a few running
 * values: the smallest percentage, whether all pages would fit on A3, the numbers, and a copy of
 * the last job. tellHowTheyGoOn() reads those values, so it belongs after the last add(). It
 * offers A3 first, then shrinking, then a print of what fits. The advice is only text with
 * commands to copy, with names quoted for the shell.
 */
#include "programs/kxclient/cut_off.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/output/cut_sheet.h"
#include "kxlib/system/units.h"
#include "programs/kxclient/commands.h"
#include "programs/kxclient/jobs.h"
#include "programs/kxclient/settings.h"

#include <algorithm>
#include <cstdio>
#include <unistd.h>

namespace {

// How large a page may be to fit on its cut sheet, in percent. 0: somebody has chosen its size or paper, or how it
// lies.
int percentThatFits(const KXJOB& job)
{
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    const CUTSHEET sheet = cutSheetOf(job);
    // The zero checks must come before the divisions below, and the one for a page set-up before
    // it is dereferenced. A job with a paper of its own or a nesting flag is left alone, as its
    // size on the sheet isn't simply that of the page.
    if (!page || !page->width || !page->height || !(page->x_resolution > 0 && page->y_resolution > 0) ||
        !sheet.isKnown() || !job.pagesetup || job.media_key.isSet() || job.flags2 & JOB2_DRAXEL_NEST)
        return 0;
    const PAGESETUP& setup = *job.pagesetup;
    const bool has_own_size =
        setup.image_width > 0 || setup.image_height > 0 || setup.x_scale != 1 || setup.y_scale != 1;
    if (has_own_size || setup.edited || setup.options1 & OPTION1_ROTATION) return 0;
    // What is left of the sheet in one direction, without the margins at both ends.
    const auto room = [](const SHEETEXTENT& extent) { return extent.length - extent.before - extent.after; };
    // Sorting both pairs compares narrow side with narrow side, so a page that lies across its
    // sheet is measured as if it were turned. The braces matter: this form of std::minmax returns
    // copies, while the one with two arguments would return references to temporaries.
    const auto [narrow, wide] = std::minmax({page->width / page->x_resolution, page->height / page->y_resolution});
    const auto [narrow_room, wide_room] = std::minmax({room(sheet.across), room(sheet.down)});
    // The tighter side decides, and the cast rounds down so that the page doesn't grow past the
    // room. With a page of 11.7 x 16.5 and room for 8 x 11.2, the ratios are 0.683 and 0.678,
    // which gives 67.
    const int percent = static_cast<int>(100 * std::min(narrow_room / narrow, wide_room / wide));
    return percent < 100 ? percent : 0;
}

bool fitsOnA3(const KXJOB& job)
{
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    if (!page || !(page->x_resolution > 0 && page->y_resolution > 0)) return false;
    const auto [narrow, wide] = std::minmax({page->width / page->x_resolution, page->height / page->y_resolution});
    // A3 is 297 x 420 mm; the limits leave about a millimetre for pages that were rounded up to
    // whole dots.
    return InchesToMillimetres(narrow) < 298 && InchesToMillimetres(wide) < 421;
}

bool isThere(SERVERCONNECTION& server, const std::string& pagesetup)
{
    return std::ranges::count(itemsOf(server, TYPE_PAGESETUP), pagesetup, &DBASEFILEINFO::name) > 0;
}

}  // namespace

void PAGESCUTOFF::add(const KXJOB& job)
{
    // One percentage can only be offered for one page set-up. A job with another set-up than the
    // one before brings 0, and the minimum never rises again: 71, 68 and then a foreign job give
    // 0. The comparison needs the key of the previous job, so this line must stay ahead of the
    // next one and of the push_back.
    percent_ = std::min(percent_, ids_.empty() || job.pagesetup_key == pagesetup_key_ ? percentThatFits(job) : 0);
    pagesetup_key_ = job.pagesetup_key;
    media_key_ = paperOf(job);
    // A job without a known medium counts as one on a roll.
    on_roll_ = !(job.media && job.media->cut_sheet_width > 0);
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    by_frame_ = by_frame_ || (page && page->flags & PAGEFLAG_CUT_BY_FRAME);
    all_fit_on_a3_ = all_fit_on_a3_ && fitsOnA3(job);
    ids_.push_back(job.id);
    // The whole job is kept since chosenFor() later reads its flags and its page set-up.
    last_ = job;
}

void PAGESCUTOFF::tellHowTheyGoOn(SERVERCONNECTION& server) const
{
    // A script that catches the error output gets no advice.
    if (ids_.empty() || !::isatty(STDERR_FILENO)) return;
    const std::string numbers = numbersToType(ids_);
    // Output that is still buffered would otherwise appear after the advice, because stderr isn't
    // buffered.
    std::fflush(stdout);
    // Slides and the like are nearly as large on A4.
    if (percent_ > 0 && percent_ < 75 && all_fit_on_a3_) tellOfA3(server, numbers);
    if (percent_ > 0) tellHowTheyFit(server, numbers);
    // These jobs get neither the advice for rolls nor the one for other sizes.
    if (by_frame_) {
        std::fprintf(stderr, "To print what its template shows:\n    bin/kxclient release %s\n", numbers.c_str());
        return;
    }
    // There is one roll in a printer, but sheets of all sizes.
    if (on_roll_)
        std::fprintf(stderr,
                     "With another roll in the printer, first tell its width:\n"
                     "    bin/kxclient set media %s sheet_width=914mm\nThen, or to",
                     shellWord(nameOfKey(server, media_key_)).c_str());
    else std::fputs("To", stderr);
    // Continues the sentence that either branch above has begun with "To" or "Then, or to". The
    // numbers stay unquoted, as the shell has to expand ranges such as {12..15}.
    std::fprintf(stderr,
                 " print what fits:\n    bin/kxclient release %s\n"
                 "For another size, strips, or other sheets (\"A3 and envelopes\" in docs/network.md), make a page "
                 "set-up, and then:\n    bin/kxclient move %s NAME\n",
                 numbers.c_str(), numbers.c_str());
}

// Many office printers take it, but begin with A4.
void PAGESCUTOFF::tellOfA3(SERVERCONNECTION& server, const std::string& numbers) const
{
    // A positive percentage rules out an edited page set-up, so chosenFor() returns nothing here
    // but " duplex=on" or an empty text. That is why the word "duplex" in the new name is enough
    // to tell the copies apart, as in "Plain A3 duplex".
    const std::string media = nameOfKey(server, media_key_), name = nameOfKey(server, pagesetup_key_),
                      sides = chosenFor(server, last_), copy_name = name + " A3" + (sides.empty() ? "" : " duplex"),
                      copy = shellWord(copy_name);
    const std::optional<USERGUI> options =
        media.empty() ? std::nullopt : offeredSettings(server, findItem(server, TYPE_MEDIASETUP, media));
    if (!options) return;
    const auto size = std::ranges::find(options->gadgets, UGD_SHEET_SIZE, &USERGUIGADGET::display);
    // Without A3 among the choices of this paper's sheet size, nothing is told.
    if (size == options->gadgets.end() || std::ranges::count(size->choices, "A3") == 0) return;
    std::string make;
    // The paper and the page set-up both get the copy's name. The commands hang together by &&, so
    // a failure in one of them keeps the jobs from being moved. If the page set-up is there
    // already, the move alone is told.
    if (!isThere(server, copy_name))
        make = "bin/kxclient copy media " + shellWord(media) + ' ' + copy + " &&\n    bin/kxclient settings media " +
               copy + ' ' + shellWord(size->label + "=A3") + " &&\n    bin/kxclient copy pagesetup " + shellWord(name) +
               ' ' + copy + " &&\n    bin/kxclient set pagesetup " + copy + " media_key=" + copy + sides + " &&\n    ";
    std::fprintf(stderr, "To print all of it on A3:\n    %sbin/kxclient move %s %s\n", make.c_str(), numbers.c_str(),
                 copy.c_str());
}

void PAGESCUTOFF::tellHowTheyFit(SERVERCONNECTION& server, const std::string& numbers) const
{
    // The percentage is part of the name, such as "Plain 67", so that copies for different sizes
    // can exist side by side.
    const std::string name = nameOfKey(server, pagesetup_key_), percent = std::to_string(percent_),
                      sides = chosenFor(server, last_),
                      copy_name = name + ' ' + percent + (sides.empty() ? "" : " duplex"), copy = shellWord(copy_name);
    std::string make;
    if (!isThere(server, copy_name))
        make = "bin/kxclient copy pagesetup " + shellWord(name) + ' ' + copy + " &&\n    bin/kxclient set pagesetup " +
               copy + " x_scale=" + percent + "% y_scale=" + percent + '%' + sides + " &&\n    ";
    std::fprintf(stderr, "To print all of it, at %s %%:\n    %sbin/kxclient move %s %s\n", percent.c_str(),
                 make.c_str(), numbers.c_str(), copy.c_str());
}
