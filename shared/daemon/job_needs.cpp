/*
 * Works out what a page job needs besides itself: stored items, profiles, logos and files, and the
 * programs, driver files and fonts of the installation. The first half walks a job or item and
 * hands out the names, keys and paths in it, so that callers can read or replace them. The second
 * half digests files, so that two machines can compare them without sending them. pageNeedsOf
 * collects the needs of a job, and addNeed divides them into data, which may be sent, and code,
 * which digestOfCode condenses to one value. writePageNeeds and readPageNeeds carry the lists over
 * a connection and must agree on the order of fields.
 */
#include "shared/daemon/job_needs.h"

#include "kxlib/colour/colours.h"
#include "kxlib/files/membuf.h"
#include "kxlib/files/stream.h"
#include "kxlib/files/files.h"
#include "kxlib/items/server.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/system/crypto.h"
#include "kxlib/system/process.h"
#include "kxlib/system/start.h"
#include "libs/libovserver/network.h"
#include "shared/render/hosts/input_filters.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/job/job_pagesetup.h"

#include <QStandardPaths>
#include <algorithm>
#include <chrono>
#include <filesystem>
#include <map>
#include <mutex>
#include <set>
#include <sstream>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// itemsNamedBy drops a reference to a class that is missing here, so a new class that rendering
// depends on has to be added.
constexpr unsigned needed_classes[] = {
    TYPE_PAGESETUP,      TYPE_PRINTER,         TYPE_KXCOMBOCOLOUR,    TYPE_INPUTFILTER, TYPE_USERGUI,
    TYPE_REPLACECOLOURS, TYPE_SEPARATIONTABLE, TYPE_COLOURADJUSTMENT, TYPE_ICCTWEAKSET, TYPE_PAPERPROFILE,
    TYPE_KXDOTGAINCURVE, TYPE_CALCHECKCHART,   TYPE_MEDIASETUP,       TYPE_JOBTICKET};

// The change is made on a copy in a PACKETITEM, and the result then replaces the attached item.
// Where nothing is attached, change isn't called.
template <unsigned Type>
void changeAttached(KXATTACHED<ItemOf<Type>>& copy, const std::function<void(PACKETITEM&)>& change)
{
    if (!copy) return;
    PACKETITEM item = PACKETITEM::make<Type>(*copy);
    change(item);
    copy = std::move(*item.get<Type>());
}

}  // namespace

// The page set-up of a job is added by hand, besides what references() gives; changeKeys treats it
// separately too. Unset keys are dropped, but a name may occur twice.
std::vector<ITEMNAME> itemsNamedBy(const PACKETITEM& item)
{
    std::vector<ITEMNAME> names;
    if (const KXJOB* const job = item.get<TYPE_KXJOB>()) names.push_back({TYPE_PAGESETUP, job->pagesetup_key});
    for (const PACKETREFERENCE& reference : item.references()) names.push_back({reference.type, reference.key});
    std::erase_if(names, [](const ITEMNAME& name) {
        return !name.key.isSet() || std::ranges::count(needed_classes, name.type) == 0;
    });
    return names;
}

// The pointers lead into the item, so they are good only while it lives and isn't replaced. Empty
// names are left out: one that nameUsualProfile is to fill in appears here only if that ran first.
std::vector<ICCFILE*> profilesOf(PACKETITEM& item)
{
    std::vector<ICCFILE*> fields;
    if (auto* const setup = item.get<TYPE_PAGESETUP>())
        fields = {&setup->press_profile, &setup->rgb_profile, &setup->output_profile, &setup->devicelink_profile};
    if (auto* const media = item.get<TYPE_MEDIASETUP>()) fields = {&media->output_profile, &media->devicelink_profile};
    if (auto* const ticket = item.get<TYPE_JOBTICKET>()) fields = {&ticket->press_profile, &ticket->rgb_profile};
    if (auto* const tweaks = item.get<TYPE_ICCTWEAKSET>())
        fields = {&tweaks->source_profile, &tweaks->destination_profile};
    // for previews
    if (auto* const settings = item.get<TYPE_SYSTEMSETTINGS>()) fields.push_back(&settings->match_profile);
    std::erase_if(fields, [](const ICCFILE* name) { return name->empty(); });
    return fields;
}

void nameUsualProfile(PACKETITEM& item, const SYSTEMSETTINGS& settings)
{
    if (MEDIASETUP* const media = item.get<TYPE_MEDIASETUP>(); media && media->output_profile.empty())
        media->output_profile = usualOutputProfile(media->colourspace, settings);
    if (PAGESETUP* const setup = item.get<TYPE_PAGESETUP>())
        nameUsualProfiles(setup->press_profile, setup->rgb_profile, settings);
    if (JOBTICKET* const ticket = item.get<TYPE_JOBTICKET>())
        nameUsualProfiles(ticket->press_profile, ticket->rgb_profile, settings);
}

// Null unless the logo is switched on, attached and has a path. The pointer leads into the item,
// so the caller can put another path in its place.
std::string* logoOf(PACKETITEM& item)
{
    const auto pathIn = [](auto* setup) -> std::string* {
        const bool printed = setup && setup->options2 & OPTION2_LOGO && setup->logo && !setup->logo->path.empty();
        return printed ? &setup->logo->path : nullptr;
    };
    return item.type() == TYPE_PAGESETUP ? pathIn(item.get<TYPE_PAGESETUP>()) : pathIn(item.get<TYPE_JOBTICKET>());
}

void eachAttachedItem(KXJOB& job, const std::function<void(PACKETITEM& item)>& change)
{
    changeAttached<TYPE_JOBTICKET>(job.jobticket, change);
    changeAttached<TYPE_PAGESETUP>(job.pagesetup, change);
    changeAttached<TYPE_MEDIASETUP>(job.media, change);
    // The kept page set-up sits inside a larger record, so the record is copied, its page set-up
    // changed, and the whole put back.
    if (!job.kept_pagesetup) return;
    KEPTPAGESETUP kept = *job.kept_pagesetup;
    PACKETITEM pagesetup = PACKETITEM::make<TYPE_PAGESETUP>(std::move(kept.pagesetup));
    change(pagesetup);
    kept.pagesetup = std::move(*pagesetup.get<TYPE_PAGESETUP>());
    job.kept_pagesetup = std::move(kept);
}

// The job is moved into the item while its own keys are changed, so change must not look at the
// job itself. The attached copies follow once it is back.
void changeKeys(KXJOB& job, const std::function<void(unsigned storage_class, KXKEY_ELEMENT& key)>& change)
{
    PACKETITEM item = PACKETITEM::make<TYPE_KXJOB>(std::move(job));
    item.changeKeys(change);
    job = std::move(*item.get<TYPE_KXJOB>());
    change(TYPE_PAGESETUP, job.pagesetup_key);
    eachAttachedItem(job, [&](PACKETITEM& copy) { copy.changeKeys(change); });
}

// The pointers lead into the job's strings and page lists; adding or removing pages or files makes
// them invalid.
std::vector<std::string*> pathsOf(KXJOB& job)
{
    std::vector<std::string*> paths{&job.imaged_preview, &job.rendered_preview};
    for (auto* const pages : {&job.input_pages, &job.output_pages})
        for (RIPJOBPAGE& page : *pages)
            for (auto* const files : {&page.received_files, &page.files, &page.further_files})
                for (PAGEFILE& file : *files) paths.push_back(&file.path);
    std::erase_if(paths, [](const std::string* path) { return path->empty(); });
    return paths;
}

std::string digestOf(const PACKETITEM& item)
{
    KXMEMBUF bytes;
    MakePacketDataFromItem(item, bytes);
    return sha256Hex({reinterpret_cast<const char*>(bytes.ptr()), bytes.size()});
}

namespace {

// The digest of the digests of its blocks, so that a large file needs no memory.
std::optional<std::string> readDigest(const std::string& path)
{
    std::error_code error;
    const KXFILE file = std::filesystem::is_regular_file(path, error) ? KX_fopen(path, "rb") : nullptr;
    if (!file) return std::nullopt;
    // A file of 600 KiB is read as blocks of 256, 256 and 88 KiB, and the three digests joined are
    // digested again. The block size is thus part of the result: machines that compare digests
    // must use the same one. An empty file has a digest too, that of no blocks.
    std::string block(256 << 10, '\0'), digests;
    while (const std::size_t got = std::fread(block.data(), 1, block.size(), file.get()))
        digests += sha256Hex({block.data(), got});
    // After a read error there is no digest, since one of the part read would pass for that of a
    // whole file.
    return std::ferror(file.get()) ? std::nullopt : std::optional(sha256Hex(digests));
}

// Tells whether a file is the one digested before, without reading it. The times are those of the
// inode's last change, which the system sets itself on a write or a rename.
struct FILESTATE {
    std::uint64_t device = 0, number = 0;
    std::int64_t size = 0, seconds = 0, nanoseconds = 0;
    auto operator<=>(const FILESTATE&) const = default;
};

// Only these are sent to nodes. All else that drivers name is code.
bool isData(const std::string& path)
{
    constexpr const char* directories[] = {"lib/media/", "lib/canon/", "lib/epson/resources/"};
    // A path that isn't in normal form is no data: "lib/media/../x" begins rightly but normalises
    // to "lib/x", so the comparison fails.
    return std::filesystem::path(path).lexically_normal() == path &&
           std::ranges::any_of(directories, [&](const char* directory) { return path.starts_with(directory); });
}

void addNeed(PAGENEEDS& needs, PAGENEEDS::ENTRY entry)
{
    if (isData(entry.path)) needs.data.push_back(std::move(entry));
    // what the master lacks, it can't compare
    else if (!entry.digest.empty()) needs.code.push_back(std::move(entry));
}

// With the set-ups that the job is rendered with.
std::optional<PAGESETUP> pagesetupOf(const KXJOB& job)
{
    std::optional<PAGESETUP> pagesetup = storedPagesetupOf(job);
    // A result other than 0 means that the media could not be loaded; then there is no page set-up
    // at all rather than half of one.
    if (pagesetup && loadMediaIntoPagesetupUsingKXJOB(*pagesetup, job)) pagesetup.reset();
    return pagesetup;
}

// The files of the fonts that Ghostscript finds: fontconfig's, and those in folders of its own.
std::vector<std::string> systemFonts()
{
    std::string list;
    const std::unique_ptr<KXCHILD> program =
        KXCHILD::start({.path = "fc-list", .arguments = {"--format", "%{file}\n", ":outline:scalable"}});
    char block[4096];
    // Reads until the program closes its output. If it could not be started, the list stays empty
    // and just the folders below count.
    for (ssize_t got; program && (got = ::read(program->output(), block, sizeof block)) > 0;)
        list.append(block, std::size_t(got));
    std::vector<std::string> fonts;
    std::istringstream lines(list);
    for (std::string file; std::getline(lines, file);) fonts.push_back(file);

    std::vector<std::string> folders{"/usr/share/ghostscript/fonts", "/var/lib/ghostscript/fonts"};
    std::error_code error;
    for (const auto& release : std::filesystem::directory_iterator("/usr/share/ghostscript", error))
        folders.push_back(release.path() / "Resource/Font");
    for (const std::string& folder : folders)
        for (std::string& file : filesIn(folder)) fonts.push_back(std::move(file));
    return fonts;
}

// By names and sizes, since reading them all would take long.
std::string digestOfFonts()
{
    constexpr std::chrono::seconds good_for(5);  // many waiting jobs may ask at once
    static std::mutex mutex;
    static std::string digest;
    static std::chrono::steady_clock::time_point found;
    // Held during the whole search, so that jobs asking meanwhile wait for this result instead of
    // each starting a search.
    const std::lock_guard lock(mutex);
    if (!digest.empty() && std::chrono::steady_clock::now() - found < good_for) return digest;
    // A set puts the fonts in order and drops doubles, and folders are left out of the entries,
    // such as "a.ttf/1024". So machines that keep the same fonts in different places get the same
    // digest.
    std::set<std::string> fonts;
    for (const std::filesystem::path file : systemFonts()) {
        std::error_code gone;
        fonts.insert(file.filename().string() + '/' + std::to_string(std::filesystem::file_size(file, gone)));
    }
    std::string all;
    for (const std::string& font : fonts) all += font + '\n';
    found = std::chrono::steady_clock::now();
    return digest = sha256Hex(all);
}

// Documents that were found to use fonts of the system, by the number that their pages share.
std::mutex fonts_mutex;
std::set<unsigned> documents_with_system_fonts;

// Both writePageNeeds and readPageNeeds go through this list, so its order is the order on the
// connection. Changing it on one side alone would mix up the values.
constexpr std::string MAKERVALUES::*maker_values[] = {
    &MAKERVALUES::canon_application_key, &MAKERVALUES::canon_namespace_host, &MAKERVALUES::hp_default_pin,
    &MAKERVALUES::hp_partner_id,         &MAKERVALUES::hp_fm_token,          &MAKERVALUES::hp_application_uuid};

}  // namespace

std::optional<std::string> digestOfFile(const std::string& path)
{
    static std::mutex mutex;
    static std::map<FILESTATE, std::string> known;
    struct stat facts {};
    if (::stat(path.c_str(), &facts) != 0) return std::nullopt;
    // Taken before the file is read: if the file changes meanwhile, its state changes too, and the
    // digest stored under the old state isn't found for the new one.
    const FILESTATE state{facts.st_dev, facts.st_ino, facts.st_size, facts.st_ctim.tv_sec, facts.st_ctim.tv_nsec};
    {
        const std::lock_guard lock(mutex);
        if (const auto found = known.find(state); found != known.end()) return found->second;
    }
    std::optional<std::string> digest = readDigest(path);
    constexpr std::time_t settled = 2;  // seconds: two changes soon after each other may bear the same time
    // A file changed at second 100 and digested at 101 is not remembered, as 1 is not above 2; at
    // 103 it is. The digest is returned either way.
    if (digest && std::time(nullptr) - facts.st_ctim.tv_sec > settled) {
        constexpr std::size_t most_known = 10'000;
        const std::lock_guard lock(mutex);
        if (known.size() >= most_known) known.clear();
        known[state] = *digest;
    }
    return digest;
}

std::vector<std::string> filesIn(const std::string& path)
{
    namespace fs = std::filesystem;
    std::error_code error;
    // A path to a single file gives that file, and one that doesn't exist gives an empty list.
    if (!fs::is_directory(path, error)) return fs::exists(path, error) ? std::vector{path} : std::vector<std::string>{};
    std::vector<std::string> files;
    for (fs::recursive_directory_iterator entry(path, error), end; !error && entry != end; entry.increment(error))
        if (std::error_code gone; entry->is_regular_file(gone)) files.push_back(entry->path());
    // Directories are read in no fixed order, but digestOfTree needs the same order on each
    // machine.
    std::ranges::sort(files);
    return files;
}

// Names count from the tree's root, so "lib/x/a" in "lib/x" enters as "/a". The zero bytes keep
// name and digest apart. An empty result means that no file was found, which addNeed takes as
// lacking.
std::string digestOfTree(const std::string& path)
{
    std::string digests;
    for (const std::string& file : filesIn(path))
        digests += file.substr(path.size()) + '\0' + digestOfFile(file).value_or("") + '\0';
    return digests.empty() ? "" : sha256Hex(digests);
}

// A name without a slash is a program on the search path. For it only its presence is compared,
// not its contents.
std::string digestOfNeed(const std::string& path)
{
    if (path == system_fonts) return digestOfFonts();
    if (path.find('/') != path.npos) return digestOfTree(path);
    return QStandardPaths::findExecutable(QString::fromStdString(path)).isEmpty() ? "" : "installed";
}

PAGENEEDS pageNeedsOf(const KXJOB& job)
{
    PAGENEEDS needs{.makers = KXMakerValues()};
    const std::optional<PAGESETUPREF> stored = findPagesetupRef(job.pagesetup_key);
    const std::string driver = job.driver_file_name.empty() && stored ? stored->driver_file_name : job.driver_file_name;
    const std::optional<PAGESETUP> pagesetup = pagesetupOf(job);
    // Without a driver or a page set-up the needs can't be worked out, and just the makers' values
    // are returned.
    if (driver.empty() || !pagesetup) return needs;
    const int printer = KXJobPrinterId(job);
    if (isNetworkDestinationFromPrinterid(printer)) extractTCPIPAddressFromPrinterid(printer, needs.printer_address);
    // Made fit for a file name before neededOfInstallation gets it. It stays in this form in the
    // needs, so the reader receives it so as well.
    needs.printer_address = addressAsFileName(needs.printer_address);
    for (std::string& path : neededOfInstallation(driver, *pagesetup, needs.printer_address))
        if (!path.empty()) addNeed(needs, {path, digestOfNeed(path)});
    if (job.queue != QUEUE_RENDER && kxinputfilters.find(job.inputfilter_file_name)) {
        const std::vector<std::string> programs = programsOfInputFilter(job.inputfilter_file_name);
        for (const std::string& program : programs) addNeed(needs, {program, digestOfNeed(program)});
        if (!programs.empty()) needs.fonts = digestOfFonts();
        const std::lock_guard lock(fonts_mutex);
        // Fonts become a need of their own only for documents that noteUseOfSystemFonts has
        // recorded. For others their digest stands just in needs.fonts.
        if (documents_with_system_fonts.contains(job.document)) addNeed(needs, {system_fonts, needs.fonts});
    }
    return needs;
}

void noteUseOfSystemFonts(const KXJOB& job)
{
    constexpr std::size_t most_known = 10'000;  // one that was forgotten is found out again
    const std::lock_guard lock(fonts_mutex);
    if (documents_with_system_fonts.size() >= most_known) documents_with_system_fonts.clear();
    documents_with_system_fonts.insert(job.document);
}

// The entries count in the order of the list, which writing and reading keep. Data doesn't enter,
// so a difference there leaves this digest as it is.
std::string digestOfCode(const PAGENEEDS& needs)
{
    std::string all;
    for (const PAGENEEDS::ENTRY& entry : needs.code) all += entry.path + '\0' + entry.digest + '\0';
    return sha256Hex(all);
}

int writePageNeeds(KXRPC& peer, const PAGENEEDS& needs)
{
    peer.WriteString(needs.printer_address);
    peer.WriteString(needs.fonts);
    for (const auto value : maker_values) peer.WriteString(needs.makers.*value);
    // The entries go out without a count or a mark between code and data, since the reader divides
    // them again by path. Nothing may be written after them that isn't an entry.
    for (const auto* const entries : {&needs.code, &needs.data})
        for (const PAGENEEDS::ENTRY& entry : *entries) {
            peer.WriteString(entry.path);
            peer.WriteString(entry.digest);
        }
    return peer.alive() ? 0 : -1;
}

// A program's name, or a path that doesn't lead out of the installation.
static bool isNeed(const std::filesystem::path& path)
{
    // Refuses "/a" as absolute, "a/../b" because it normalises to "b", and "../a" because it
    // begins with "..".
    return !path.empty() && path.is_relative() && path.lexically_normal() == path && *path.begin() != "..";
}

int readPageNeeds(KXRPC& peer, PAGENEEDS& needs)
{
    // Nothing to read at the very start is no error and leaves the needs without entries; breaking
    // off later, among the fixed fields, is one.
    if (peer.ReadString(needs.printer_address)) return 0;
    if (peer.ReadString(needs.fonts)) return -1;
    for (const auto value : maker_values)
        if (peer.ReadString(needs.makers.*value)) return -1;
    // The list ends where no further path can be read. A path without its digest, or one that
    // isNeed refuses, makes the whole reading fail.
    for (PAGENEEDS::ENTRY entry; peer.ReadString(entry.path) == 0;) {
        if (peer.ReadString(entry.digest) || !isNeed(entry.path)) return -1;
        addNeed(needs, std::move(entry));
    }
    return 0;
}
