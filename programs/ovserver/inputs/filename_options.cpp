/*
 * Splits a job's name at its "#" signs and compares the pieces behind the first sign with the
 * prefixes in a table. The matching entry's function gets the rest of the piece, writes straight
 * into the job and tells whether the value was taken, not understood or refused. Pieces are
 * handled from left to right, so of two valid "copies=" the later one counts. A refusal doesn't
 * end the loop: the remaining pieces are still applied.
 */
#include "programs/ovserver/inputs/filename_options.h"

#include "kxlib/items/job.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/inputs/incoming_job.h"

#include <QRegularExpression>
#include <QString>
#include <charconv>
#include <string>
#include <string_view>
#include <vector>

namespace {

enum OPTIONRESULT { TAKEN, NOT_UNDERSTOOD, REFUSED };  // a refusal is logged, and fails the job

OPTIONRESULT setCopies(KXJOB& job, std::string_view value)
{
    unsigned copies = 0;
    const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), copies);
    // An overflowing number leaves `copies` at 0, so the error must be tested here. Otherwise
    // "copies=99999999999" would pass for text without a number and cause a mere warning.
    if (error == std::errc::result_out_of_range || copies > unsigned{most_copies}) {
        KXLOG(LOG_LEVEL_ERROR, "%s copies are too many: a job can have %d", std::string(value).c_str(), most_copies);
        return REFUSED;
    }
    // Both "many" and "0" end here. Text behind the digits doesn't matter: "3 (2)" gives 3.
    if (copies == 0) return NOT_UNDERSTOOD;
    job.copies = copies;
    return TAKEN;
}

OPTIONRESULT setRotation(KXJOB& job, std::string_view)
{
    job.flags |= JOB_ROTATE_90;
    return TAKEN;
}

OPTIONRESULT setPages(KXJOB& job, std::string_view value)
{
    // What tells files of one name apart may follow, such as " (2)", "_v2", " - Copy" or a date; behind a range also
    // "-1" and "-final".
    static const QRegularExpression pages(
        R"(^(\d{1,5})(?:[-–](\d{1,5})(?:-\d+|-\pL.*)?)?(?:[ _]*$|[ _]\d| ?[([]|[ _.](?:- )?\pL))");
    const QRegularExpressionMatch found = pages.match(QString::fromUtf8(value.data(), static_cast<int>(value.size())));
    // For "3" the last group that captured is the first one, so both numbers are 3. Without a
    // match both texts are empty and give 0, which the check below refuses.
    const unsigned first = found.captured(1).toUInt(), last = found.captured(found.lastCapturedIndex()).toUInt();
    if (first < 1 || last < first || last > 0xFFFF) {
        KXLOG(LOG_LEVEL_ERROR,
              "\"pages=%s\" in the file name is neither a page nor a range such as 3-5. For several, hand the file in "
              "once for each",
              std::string(value).c_str());
        return REFUSED;
    }
    // The first page is in the upper 16 bits and the last in the lower, hence the limit of 0xFFFF
    // above: 2-5 gives 2 * 65536 + 5 = 131077. The job must already have an input page.
    job.input_pages.front().page_number = first << 16 | last;
    job.flags2 |= JOB2_PAGE_RANGE;
    return TAKEN;
}

// Some systems write an umlaut in a file name as a letter and its dots.
QString composed(std::string_view name)
{
    return QString::fromUtf8(name.data(), static_cast<int>(name.size())).normalized(QString::NormalizationForm_C);
}

template <unsigned Class> OPTIONRESULT setItem(KXKEYTO<Class>& key, std::string_view name, const char* kind)
{
    key = KXDBFindKeyFromId(KXDBFindIdFromName(Class, std::string(name)));
    if (key.isSet()) return TAKEN;
    // The name as written had no match, so both sides are compared in composed form.
    for (const DBASEFILEINFO& info : KXGetDBListNonPacket(Class))
        if (composed(info.name) == composed(name)) {
            key = info.key;
            return TAKEN;
        }
    KXLOG(LOG_LEVEL_ERROR, "Cannot find %s %s", kind, std::string(name).c_str());
    return REFUSED;
}

OPTIONRESULT setMedia(KXJOB& job, std::string_view name) { return setItem(job.media_key, name, "media"); }
OPTIONRESULT setJobticket(KXJOB& job, std::string_view name) { return setItem(job.jobticket_key, name, "jobticket"); }

// clang-format off
constexpr struct { std::string_view name; OPTIONRESULT (*set)(KXJOB& job, std::string_view value); } options[] = {
    {"copies=",    setCopies},
    {"rotate",     setRotation},
    {"pages=",     setPages},
    {"media=",     setMedia},
    {"jobticket=", setJobticket},
};
// clang-format on

}  // namespace

int parseFilenameMetadata(KXJOB& job)
{
    const std::string text = job.name;
    std::size_t at = text.find('#');
    const std::string name = text.substr(0, at);
    int result = 0;
    std::vector<std::string> others;
    bool has_options = false;
    while (at != text.npos) {
        const std::size_t start = at + 1;
        at = text.find('#', start);
        const std::string_view piece = std::string_view(text).substr(start, at == text.npos ? at : at - start);
        OPTIONRESULT taken = NOT_UNDERSTOOD;
        // A prefix is enough, so "rotated" also rotates. No name in the table begins with another,
        // so at most one entry fits a piece.
        for (const auto& option : options)
            if (piece.starts_with(option.name)) {
                // Set whatever the value is worth: "poster#copies=many" still becomes "poster".
                has_options = true;
                taken = option.set(job, piece.substr(option.name.size()));
            }
        if (taken == REFUSED) result = -1;
        if (taken == NOT_UNDERSTOOD) others.emplace_back(piece);
    }
    if (has_options && !name.empty()) job.name = name;
    for (const std::string& piece : others)
        if (has_options || piece.find('=') != piece.npos)  // else it belongs to the name, as in "Invoice #12"
            KXLOG(LOG_LEVEL_WARNING,
                  "\"%s\" in the file name is no option; there are copies=N, rotate, pages=N, pages=FIRST-LAST, "
                  "media=NAME and jobticket=NAME",
                  piece.c_str());
    return result;
}
