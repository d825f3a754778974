#include "programs/ovserver/inputs/filename_options.h"

#include "kxlib/items/job.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/inputs/incoming_job.h"

#include <QString>
#include <charconv>
#include <string>
#include <string_view>

namespace {

// A number that takes the whole text; 0 for anything else.
unsigned wholeNumber(std::string_view text)
{
    unsigned number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return error == std::errc() && end == text.data() + text.size() ? number : 0;
}

int setCopies(KXJOB& job, std::string_view value)
{
    unsigned copies = 0;
    const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), copies);
    if (error == std::errc::result_out_of_range || copies > unsigned{most_copies}) {
        KXLOG(LOG_LEVEL_ERROR, "%s copies are too many: a job can have %d", std::string(value).c_str(), most_copies);
        return -1;
    }
    if (copies) job.copies = copies;
    return 0;
}

int setRotation(KXJOB& job, std::string_view)
{
    job.flags |= JOB_ROTATE_90;
    return 0;
}

int setPages(KXJOB& job, std::string_view value)
{
    const std::size_t dash = value.find('-');
    if (dash == value.npos) return 0;
    const unsigned first = wholeNumber(value.substr(0, dash)), last = wholeNumber(value.substr(dash + 1));
    if (first < 1 || last < first || last > 0xFFFF) return 0;
    job.input_pages.front().page_number = first << 16 | last;
    job.flags2 |= JOB2_PAGE_RANGE;
    return 0;
}

// Some systems write an umlaut in a file name as a letter and its dots.
QString composed(std::string_view name)
{
    return QString::fromUtf8(name.data(), static_cast<int>(name.size())).normalized(QString::NormalizationForm_C);
}

template <unsigned Class> int setItem(KXKEYTO<Class>& key, std::string_view name, const char* kind)
{
    key = KXDBFindKeyFromId(KXDBFindIdFromName(Class, std::string(name)));
    if (key.isSet()) return 0;
    for (const DBASEFILEINFO& info : KXGetDBListNonPacket(Class))
        if (composed(info.name) == composed(name)) {
            key = info.key;
            return 0;
        }
    KXLOG(LOG_LEVEL_ERROR, "Cannot find %s %s", kind, std::string(name).c_str());
    return -1;
}

int setMedia(KXJOB& job, std::string_view name) { return setItem(job.media_key, name, "media"); }
int setJobticket(KXJOB& job, std::string_view name) { return setItem(job.jobticket_key, name, "jobticket"); }

// clang-format off
constexpr struct { std::string_view name; int (*set)(KXJOB& job, std::string_view value); } options[] = {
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
    while (at != text.npos) {
        const std::size_t start = at + 1;
        at = text.find('#', start);
        const std::string_view piece = std::string_view(text).substr(start, at == text.npos ? at : at - start);
        for (const auto& option : options)
            if (piece.starts_with(option.name)) {
                if (!name.empty()) job.name = name;
                if (option.set(job, piece.substr(option.name.size())) != 0) result = -1;
            }
    }
    return result;
}
