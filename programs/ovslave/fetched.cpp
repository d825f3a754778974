/*
 * Brings what one job needs from its master to this machine and makes the job name the local
 * copies. SlaveFetchAllReferences asks for the master's directories first, then follows the items
 * from one to the next, fetches the job's files, and exchanges the item keys last. Profiles and
 * logos go through kept_files_, which jobs share, while job files and page data go into
 * directory_, which the destructor removes. A failed profile or logo is only noted in complete_ on
 * the way and ends the fetch after the items are through.
 */
#include "programs/ovslave/fetched.h"

#include "kxlib/draw/logo.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"
#include "shared/render/job/job_step.h"

#include <algorithm>
#include <filesystem>

namespace fs = std::filesystem;

namespace {

// A path of another machine as one below a directory of ours. The files of a document keep their places to each other.
fs::path withoutRoot(const std::string& path, const std::string& directory)
{
    fs::path relative = fs::path(path).lexically_normal();
    const fs::path inside = relative.lexically_relative(fs::path(directory).lexically_normal());
    // With "/srv/spool" as the directory, "/srv/spool/a/b.tif" becomes "a/b.tif". "/srv/other/c"
    // would be "../other/c", so it goes on below and becomes "srv/other/c".
    if (!inside.empty() && *inside.begin() != "..") return inside;
    fs::path below;
    // After normalising, ".." can only stand at the front of a relative path. As "_" it can't lead
    // out of the local directory: "../x" becomes "_/x".
    for (const fs::path& part : relative.relative_path()) below /= part == ".." ? "_" : part;
    return below;
}

// Looks from the value back to its key, by going through the map; empty when no entry has that
// value.
std::string keyOf(const std::map<std::string, std::string>& map, const std::string& value)
{
    const auto found = std::ranges::find_if(map, [&](const auto& entry) { return entry.second == value; });
    return found == map.end() ? "" : found->first;
}

}  // namespace

// Errors are ignored, as an exception must not leave a destructor. The directory is made on first
// need, so there may be none.
FETCHED::~FETCHED()
{
    std::error_code ignored;
    if (!directory_.empty()) fs::remove_all(directory_, ignored);
}

// Profiles and logos get the names of their copies here. A logo that came with the job needs none.
void FETCHED::localise(PACKETITEM& item, const KXJOB& job)
{
    const auto copyOf = [this](const std::string& master_path) {
        // The reference points into the map, so the name is remembered for the next item that
        // wants the same file. A failed transfer leaves it empty and the next mention tries again,
        // but complete_ stays false.
        std::string& name = kept_names_[master_path];
        if (name.empty()) name = kept_files_.use(master_, master_path);
        complete_ = complete_ && !name.empty();
        return name;
    };
    // Profiles are written as names below lib/icc, logos with that directory in front.
    for (ICCFILE* const profile : profilesOf(item)) *profile = copyOf(master_icc_ + *profile);
    if (std::string* const logo = logoOf(item); logo && !keptLogoOf(job, *logo)) *logo = "lib/icc/" + copyOf(*logo);
}

// The job's items, and all that they name. One that the master lacks is missed by the step that wants it, as it would
// be there.
JOBITEMS FETCHED::fetchItems(KXJOB& job, const SYSTEMSETTINGS& settings)
{
    std::vector<ITEMNAME> wanted = itemsNamedBy(PACKETITEM::make<TYPE_KXJOB>(job));
    // The usual profile is entered before localise, so that it is exchanged for a local copy like
    // the others.
    const auto follow = [&](PACKETITEM& item) {
        for (const ITEMNAME& name : itemsNamedBy(item)) wanted.push_back(name);
        nameUsualProfile(item, settings);
        localise(item, job);
    };
    eachAttachedItem(job, follow);
    JOBITEMS items;
    while (!wanted.empty() && master_.reachable()) {
        const ITEMNAME name = wanted.back();
        wanted.pop_back();
        // An item named twice, or items that name each other, are asked for once. For one that
        // can't be had the entry stays, with empty content of type 0.
        const auto [entry, is_new] = items.try_emplace(name);
        const std::optional<MASTER::ITEM> item = is_new ? fetchItem(master_, name) : std::nullopt;
        if (!item) continue;
        // The content is copied because the one received is shared with the cache in
        // kept_items.cpp, and localise changes it.
        entry->second = {item->name, *item->content};
        follow(entry->second.content);
    }
    // When the connection was lost the map may be incomplete. The caller has to ask reachable()
    // before it uses it.
    return items;
}

int FETCHED::makeDirectory()
{
    // Makes the directory on the first call; later calls find it and return 0.
    if (directory_.empty()) directory_ = GetScratchDirectory(KXGetVariables()->spool_dir + "/ripjob", ".job");
    return directory_.empty() ? -1 : 0;
}

std::shared_ptr<const PAGEDATA> FETCHED::fetchPageData(const PAGENEEDS& needs, const SYSTEMSETTINGS& settings,
                                                       const ABORTFLAG& abort)
{
    PAGEDATA data{.settings = settings, .printer_address = needs.printer_address, .makers = needs.makers};
    for (const auto& [path, digest] : needs.data) {
        // Where this installation has the same data, its own is used and nothing is sent.
        if (digestOfTree(path) == digest) continue;
        if (makeDirectory()) return nullptr;
        // A path that the master lacks is listed too, with no files behind it, so the list also
        // tells which local data doesn't count.
        data.sent.push_back(path);
        if (digest.empty()) continue;  // the master has none
        for (const std::string& file : master_.dataFiles(path)) {
            // After an abort the name stays empty, which ends the fetch a few lines below.
            const std::string kept = abort ? "" : kept_files_.use(master_, file);
            const fs::path local = fs::path(directory_) / withoutRoot(file, "");
            std::error_code error;
            fs::create_directories(local.parent_path(), error);
            // The kept copy carries a digest in its name, so the page gets another copy under the
            // name that the file has on the master.
            if (!error) fs::copy_file("lib/icc/" + kept, local, error);
            if (kept.empty() || error) return nullptr;
        }
        // The files were sent one by one. Comparing the whole tree again finds a change in
        // between, and also a list that came incomplete.
        if (digestOfTree(fs::path(directory_) / path) == digest) continue;
        KXLOG(LOG_LEVEL_ERROR, "%s has changed while it was sent", path.c_str());
        return nullptr;
    }
    data.directory = directory_;
    // An empty digest of fonts means that there is nothing to compare.
    data.fonts_differ = !needs.fonts.empty() && digestOfNeed(system_fonts) != needs.fonts;
    return std::make_shared<const PAGEDATA>(std::move(data));
}

int FETCHED::fetchFile(std::string& path)
{
    if (!job_files_.contains(path)) {
        if (makeDirectory()) return -1;
        const fs::path below = withoutRoot(path, master_spool_);
        fs::path local = directory_ / below;
        std::error_code error;
        // Two paths of the master can end at the same place: with the spool at "/srv/spool", both
        // "/srv/spool/a/b" and "/a/b" become "a/b". The second one goes below a directory with a
        // unique number.
        if (fs::exists(local, error)) local = fs::path(directory_) / std::to_string(AllocateUniqueNumber()) / below;
        fs::create_directories(local.parent_path(), error);
        if (error) KXLOG(LOG_LEVEL_ERROR, "Failed to create directory %s", local.parent_path().c_str());
        if (error || master_.getFile(path, local)) return -1;
        // Entered only after the transfer, so masterPath knows no file that failed, and a file
        // named twice is sent once.
        job_files_[path] = local;
    }
    path = job_files_[path];
    return 0;
}

int FETCHED::fetchFiles(KXJOB& job, const ABORTFLAG& abort)
{
    if (job.queue == QUEUE_RENDER && !imagedPageOf(job)) return -1;
    // The pointers lead into the job itself, so fetchFile changes its paths in place. The address
    // also tells below which field a path belongs to.
    for (std::string* const path : pathsOf(job)) {
        if (!abort && fetchFile(*path) == 0) continue;
        if (abort || path != &job.imaged_preview) return -1;
        path->clear();  // the page prints without its thumbnail
    }
    return 0;
}

int FETCHED::SlaveFetchAllReferences(KXJOB& job, SYSTEMSETTINGS& settings, const ABORTFLAG& abort)
{
    // Null stands for a reason that was logged already. An abort doesn't count as a failure to be
    // reported.
    const auto failed = [&](const char* what) {
        if (what) KXLOG(LOG_LEVEL_ERROR, "Could not %s for job %s", what, job.name.c_str());
        if (!abort) KXLOG(LOG_LEVEL_ERROR, "Failed to fetch all references for job %s", job.name.c_str());
        return -1;
    };
    const auto spool = master_.path(RPCPATH_SPOOL), icc = master_.path(RPCPATH_ICC);
    if (!spool || !icc) return failed("fetch spool path");
    // Needed before anything is fetched: withoutRoot cuts off the spool directory, and localise
    // puts the profile directory in front of each profile.
    master_spool_ = *spool;
    master_icc_ = *icc + '/';

    JOBITEMS items = fetchItems(job, settings);
    // The settings travel as a packet for a moment, since localise works on packets.
    PACKETITEM local_settings = PACKETITEM::make<TYPE_SYSTEMSETTINGS>(settings);
    localise(local_settings, job);
    settings = std::move(*local_settings.get<TYPE_SYSTEMSETTINGS>());
    if (!complete_ || !master_.reachable()) return failed(nullptr);
    // The job still has the master's key here, under which the items are sorted. After
    // kept_items_.use this lookup would miss.
    if (items[{TYPE_PAGESETUP, job.pagesetup_key}].content.type() == 0) return failed("load pagesetup");
    if (fetchFiles(job, abort)) return failed(nullptr);
    return kept_items_.use(std::move(items), job) ? failed(nullptr) : 0;
}

std::string FETCHED::masterPath(const std::string& path) const { return keyOf(job_files_, path); }
