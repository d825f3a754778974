#include "programs/ovslave/fetched.h"

#include "kxlib/colour/colours.h"
#include "kxlib/files/files.h"
#include "kxlib/items/setup.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <deque>
#include <filesystem>
#include <mutex>

namespace fs = std::filesystem;

namespace {

constexpr const char* cache = "_slave_icc_dir_";       // below lib/icc
constexpr unsigned needed_classes[] = {
    TYPE_PAGESETUP, TYPE_PRINTER, TYPE_KXCOMBOCOLOUR, TYPE_INPUTFILTER, TYPE_USERGUI, TYPE_REPLACECOLOURS, TYPE_SEPARATIONTABLE,
    TYPE_COLOURADJUSTMENT, TYPE_ICCTWEAKSET, TYPE_PAPERPROFILE, TYPE_KXDOTGAINCURVE, TYPE_CALCHECKCHART, TYPE_MEDIASETUP, TYPE_JOBTICKET};

// What running jobs use together. One job at a time fetches or releases, so nothing is sent twice.
std::mutex database_mutex;
struct USE {
    std::string master, master_path;
    unsigned count = 0;
};
std::map<KXKEY_ELEMENT, USE> items_in_use;
std::map<std::string, USE> slave_file_reference;       // by local path

std::vector<ICCFILE*> profilesOf(PACKETITEM& item)
{
    if (auto* const setup = item.get<TYPE_PAGESETUP>()) return {&setup->press_profile, &setup->rgb_profile, &setup->output_profile, &setup->devicelink_profile};
    if (auto* const media = item.get<TYPE_MEDIASETUP>()) return {&media->output_profile, &media->devicelink_profile};
    if (auto* const ticket = item.get<TYPE_JOBTICKET>()) return {&ticket->press_profile, &ticket->rgb_profile};
    if (auto* const tweaks = item.get<TYPE_ICCTWEAKSET>()) return {&tweaks->source_profile, &tweaks->destination_profile};
    return {};
}

LOGO* logoOf(PACKETITEM& item)
{
    std::optional<LOGO>* logo = nullptr;
    if (auto* const setup = item.get<TYPE_PAGESETUP>(); setup && setup->options2 & OPTION2_LOGO) logo = &setup->logo;
    if (auto* const ticket = item.get<TYPE_JOBTICKET>(); ticket && ticket->options2 & OPTION2_LOGO) logo = &ticket->logo;
    return logo && *logo && !(*logo)->path.empty() ? &**logo : nullptr;
}

// A path of another machine as one below a directory of ours.
fs::path withoutRoot(const std::string& path, const std::string& directory)
{
    fs::path relative = fs::path(path).lexically_normal();
    const fs::path inside = relative.lexically_relative(fs::path(directory).lexically_normal());
    if (!inside.empty() && *inside.begin() != "..") return inside;
    relative = relative.relative_path();
    return !relative.empty() && *relative.begin() == ".." ? relative.filename() : relative;
}

}  // namespace

FETCHED::~FETCHED()
{
    std::error_code ignored;
    if (!directory_.empty()) fs::remove_all(directory_, ignored);
    const std::lock_guard lock(database_mutex);
    for (const auto& [type, key] : items_) {
        KXDeleteDBFileUsingKey(key, type);
        const auto use = items_in_use.find(key);
        if (--use->second.count == 0) items_in_use.erase(use);
    }
    for (const std::string& path : shared_files_) {
        const auto use = slave_file_reference.find(path);
        if (--use->second.count > 0) continue;
        fs::remove(path, ignored);
        slave_file_reference.erase(use);
    }
}

void FETCHED::hold(const std::string& local_path)
{
    const auto use = slave_file_reference.find(local_path);
    if (use == slave_file_reference.end()) return;
    ++use->second.count;
    shared_files_.push_back(local_path);
}

// The local path of a file that several jobs may use; the wanted one, unless that belongs to another master's file.
std::string FETCHED::shared(const std::string& master_path, const std::string& local_path)
{
    const auto same = std::ranges::find_if(slave_file_reference, [&](const auto& entry) {
        return entry.second.master == master_name_ && entry.second.master_path == master_path;
    });
    std::string path = same == slave_file_reference.end() ? local_path : same->first;
    if (same == slave_file_reference.end()) {
        while (slave_file_reference.contains(path)) path = local_path + '_' + std::to_string(AllocateUniqueNumber());
        if (master_.getFile(master_path, path)) return path;           // a missing file is one for the step that wants it
        slave_file_reference[path] = {master_name_, master_path, 0};
    }
    hold(path);
    return path;
}

// Profiles and pictures get the names of their local copies.
void FETCHED::localise(PACKETITEM& item)
{
    for (ICCFILE* const profile : profilesOf(item)) {
        if (profile->empty()) continue;
        std::string name = *profile + '_' + master_.address();
        std::ranges::replace_if(name, [](char c) { return c == '/' || c == '\\'; }, '_');
        *profile = shared(master_icc_ + '/' + *profile, std::string("lib/icc/") + cache + '/' + name).substr(8);
    }
    if (LOGO* const logo = logoOf(item)) {
        const std::string name = std::to_string(AllocateUniqueNumber()) + '_' + MakeValidFilename(fs::path(logo->path).filename());
        logo->path = shared(logo->path, KXGetVariables()->spool_dir + '/' + name);
    }
}

int FETCHED::fetchItem(unsigned type, KXKEY_ELEMENT key)
{
    USE& use = items_in_use[key];
    const bool ours = use.count > 0 && use.master == master_name_;
    if (ours && KXPeekDBItemAddingReference(key, type)) {
        PACKETITEM stored = *KXPeekDBItemUsingKey(key, type);
        for (const ICCFILE* const profile : profilesOf(stored)) hold("lib/icc/" + *profile);
        if (const LOGO* const logo = logoOf(stored)) hold(logo->path);
    } else {
        std::string name;
        std::optional<PACKETITEM> item = master_.item(type, key, name);
        if (item) localise(*item);
        const bool taken = item && use.count > 0 && !ours && !(*item == *KXPeekDBItemUsingKey(key, type));
        if (taken) KXLOG(LOG_LEVEL_ERROR, "Item %s is in use by a job of another server", name.c_str());
        if (!item || taken || KXPutNewDBFileWithKey(name, *item, key) != 0) {
            if (item && !taken) KXLOG(LOG_LEVEL_ERROR, "could not save dbitem key: %x %x type: %u", key.low, key.high, type);
            if (use.count == 0) items_in_use.erase(key);
            return taken ? -1 : 0;                     // who needs the item will miss it
        }
        use.master = master_name_;
    }
    ++use.count;
    items_.emplace(type, key);
    return 0;
}

// The job's items, and all that they refer to.
int FETCHED::fetchItems(KXJOB& job)
{
    std::error_code error;
    fs::create_directories(std::string("lib/icc/") + cache, error);
    std::deque<PACKETREFERENCE> wanted{{.type = TYPE_PAGESETUP, .key = job.pagesetup_key, .file = {}}};
    std::set<KXKEY_ELEMENT> seen;
    const auto want = [&](const PACKETITEM& item) {
        for (PACKETREFERENCE& reference : item.references()) wanted.push_back(std::move(reference));
    };
    if (job.jobticket) {
        PACKETITEM ticket = PACKETITEM::make<TYPE_JOBTICKET>(*job.jobticket);
        localise(ticket);
        want(ticket);
        job.jobticket = *ticket.get<TYPE_JOBTICKET>();
    }
    want(PACKETITEM::make<TYPE_KXJOB>(job));
    for (; !wanted.empty(); wanted.pop_front()) {
        const auto [type, key, file] = wanted.front();
        if (!key.isSet() || std::ranges::find(needed_classes, type) == std::end(needed_classes) || !seen.insert(key).second) continue;
        if (fetchItem(type, key)) return -1;
        if (const auto item = KXPeekDBItemUsingKey(key, type)) want(*item);
    }
    if (KXDBFileExists(job.pagesetup_key, TYPE_PAGESETUP)) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Could not load pagesetup for job %s", job.name.c_str());
    return -1;
}

int FETCHED::fetchFile(std::string& path)
{
    if (directory_.empty()) directory_ = GetScratchDirectory(KXGetVariables()->spool_dir + "/ripjob", ".job");
    if (directory_.empty()) return -1;
    const std::string local = fs::path(directory_) / withoutRoot(path, master_spool_);
    std::error_code error;
    fs::create_directories(fs::path(local).parent_path(), error);
    if (error) KXLOG(LOG_LEVEL_ERROR, "Failed to create directory %s", fs::path(local).parent_path().c_str());
    if (error || master_.getFile(path, local)) return -1;
    files_[local] = std::exchange(path, local);
    return 0;
}

int FETCHED::fetchAll(KXJOB& job)
{
    const auto failed = [&job] {
        KXLOG(LOG_LEVEL_ERROR, "Failed to fetch all references for job %s", job.name.c_str());
        return -1;
    };
    const auto root = master_.path(RPCPATH_ROOT), spool = master_.path(RPCPATH_SPOOL), icc = master_.path(RPCPATH_ICC);
    if (!root || !spool || !icc) {
        KXLOG(LOG_LEVEL_ERROR, "Could not fetch spool path for job %s", job.name.c_str());
        return failed();
    }
    master_name_ = *root + '@' + master_.address();
    master_spool_ = *spool;
    master_icc_ = *icc;
    job.pagesetup.reset();
    job.media.reset();
    {
        const std::lock_guard lock(database_mutex);
        if (fetchItems(job)) return failed();
    }
    if (job.queue == QUEUE_RENDER) {
        RIPJOBPAGE* const imaged = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
        return imaged && !imaged->files.empty() && !fetchFile(imaged->files.front().path) ? 0 : failed();
    }
    for (RIPJOBPAGE& page : job.input_pages)
        for (auto* const files : {&page.received_files, &page.files, &page.further_files})
            for (PAGEFILE& file : *files)
                if (fetchFile(file.path)) return failed();
    return 0;
}

std::string FETCHED::masterPath(const std::string& path) const
{
    const auto file = files_.find(path);
    return file == files_.end() ? "" : file->second;
}
