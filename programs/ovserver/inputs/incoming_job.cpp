/*
 * Makes the job record for an arrived document and takes from the document what it tells about
 * itself: a name from its first bytes, options from its file name, and its ticket. The
 * makeIncomingJob for an input picks owner, flags and copies and leaves the rest to the general
 * one. takeOptionsAndTicket works on a finished record and relies on the page set-up key in it.
 */
#include "programs/ovserver/inputs/incoming_job.h"

#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/inputs/filename_options.h"
#include "programs/ovserver/inputs/inputs.h"
#include "shared/render/job/job_pagesetup.h"

#include <QRegularExpression>
#include <algorithm>
#include <array>
#include <cctype>
#include <filesystem>

KXJOB makeIncomingJob(const std::string& name, const JOBORIGIN& from, const std::string& spool_path, std::uint64_t size,
                      KXKEY_ELEMENT pagesetup, const OWNERSHIP& owner)
{
    KXJOB job;
    // The page set-up's read bits narrow this mask below. Of a set-up with 0740 they are 0440;
    // divided by 4 and times 7 that is 0770, so a mask of 0774 becomes 0770 and others lose their
    // access. The 0700 keeps the owner's bits whatever the set-up has.
    job.ownership = owner;
    // Who can't see a page set-up doesn't see its jobs either.
    if (const std::optional<DBASEFILEINFO> info = KXGetDBFINFO(KXDBFindIdFromKey(pagesetup)))
        job.ownership->mask &= 0700 | (info->ownership.value_or(OWNERSHIP()).mask & 0444) / 4 * 7;
    job.name = name;
    job.id = AllocateJobNo();
    job.source = from.source;
    job.sender = from.sender;
    job.user = from.user;
    job.size = size;
    job.pagesetup_key = pagesetup;
    job.input_pages.emplace_back().received_files.push_back({.path = spool_path, .size = size});
    return job;
}

KXJOB makeIncomingJob(const KXINPUT& input, const std::string& name, const JOBORIGIN& from,
                      const std::string& spool_path, std::uint64_t size)
{
    if (input.key == ASSETDROP_KEY) {
        KXJOB job = makeIncomingJob(name, from, spool_path, size, {}, createOwnershipUsingSystemSettings());
        job.flags |= JOB_DELETE_INPUT_FILES;
        job.flags2 |= JOB2_WITHOUT_LOGIN;
        return job;
    }
    KXJOB job = makeIncomingJob(name, from, spool_path, size, input.key, createOwnershipUsingDBId(input.item_id));
    job.flags |= KXGetJobFlagsForPagesetup(input.key) | (isJ4DBFile(input.item_id) ? unsigned(JOB_J4) : 0u);
    job.flags2 |= KXGetJobFlags2ForPagesetup(input.key) | JOB2_WITHOUT_LOGIN;
    job.copies = KXGetCopiesForPagesetup(input.key);
    return job;
}

std::string nameOfDocument(const std::string& spool_path, const std::string& source)
{
    // ANYCRLF lets a line end at a lone CR too, as in some PostScript files. The possessive "*+"
    // gives no blank back; otherwise the look-ahead could be tried before the blank, and "(atend)"
    // would pass as a title. Whichever of the two forms comes first in the data wins, so a PJL
    // header goes before the title of the document behind it.
    static const QRegularExpression title(R"x((*ANYCRLF)^%%Title: *+(?!\(atend\))\(?([^\x00-\x1f]+?)\)? *$)x"
                                          R"x(|@PJL +(?:JOB +NAME|SET +JOBNAME) *= *"([^"\x00-\x1f]+)")x",
                                          QRegularExpression::MultilineOption |
                                              QRegularExpression::CaseInsensitiveOption);
    std::array<char, 4096> beginning;
    const KXFILE file = KX_fopen(spool_path, "rb");
    const int size = file ? static_cast<int>(std::fread(beginning.data(), 1, beginning.size(), file.get())) : 0;
    // Latin-1 maps each byte to one character, so binary data can be searched and the match turned
    // back into its exact bytes. Without a match the captured index is -1, which yields an empty
    // name and so the fallback at the end.
    const QRegularExpressionMatch found = title.match(QString::fromLatin1(beginning.data(), size));
    const QByteArray bytes = found.captured(found.lastCapturedIndex()).toLatin1();
    QString name = QString::fromUtf8(bytes);
    if (name.contains(QChar::ReplacementCharacter)) name = QString::fromLatin1(bytes);
    constexpr int longest_name = 200;
    const std::string text = StripTrailingFileExtensions(name.left(longest_name).trimmed().toStdString());
    return text.empty() ? "Document from " + source : text;
}

std::string spoolEndingFor(const std::string& file_name, const char* usual)
{
    // Counts the dot: ".plt" is kept, while a bare "." or anything with more than seven characters
    // after the dot gets the usual ending.
    constexpr std::size_t longest = 8;
    const std::string ending = std::filesystem::path(file_name).extension();
    const bool plain = ending.size() > 1 && ending.size() <= longest &&
                       std::all_of(ending.begin() + 1, ending.end(), [](unsigned char c) { return std::isalnum(c); });
    return plain ? ending : usual;
}

int fixJobTicket(KXJOB& job)
{
    if (imagingSettings().fixed_jobtickets && loadJobticketIntoKXJOB(job) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to resolve jobticket");
        return -1;
    }
    keepPagesetup(job);
    return 0;
}

// A pool reads them where one of its page set-ups does: which of them will print the job isn't known yet.
static bool readsFilenameOptions(KXKEY_ELEMENT key)
{
    const auto asks = [](KXKEY_ELEMENT pagesetup) {
        const auto reference = findPagesetupRef(pagesetup);
        return reference && reference->options2 & OPTION2_FILENAME_OPTIONS;
    };
    // A key that belongs to no pool is taken as that of a page set-up. An unknown page set-up, or
    // a pool without members, reads no options.
    const auto pool = KXGetDBFileUsingKey(KXKEYTO<TYPE_PAGESETUPPOOL>(key));
    return pool ? std::ranges::any_of(pool->members, asks, &PAGESETUPREF::key) : asks(key);
}

int takeOptionsAndTicket(KXJOB& job)
{
    if (!job.pagesetup_key.isSet()) return 0;
    // Kept because parsing the options may change the name. It is put back when either step fails;
    // the ticket isn't tried after options that failed.
    const std::string whole_name = job.name;
    if ((!readsFilenameOptions(job.pagesetup_key) || parseFilenameMetadata(job) == 0) && fixJobTicket(job) == 0)
        return 0;
    job.name = whole_name;
    return -1;
}
