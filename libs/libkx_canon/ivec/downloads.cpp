// Brings the media library of a printer's model up to date, and keeps users' requests for that. An
// update looks at the stored library first. If its list isn't fresh, the printer is asked for its
// formats and its list, each offered paper's record comes from the library or the printer, and the
// new list is saved before missing profiles are fetched. Other threads can follow the progress in
// a map by model, guarded by a mutex. A request is an empty file named after the printer's
// address, which one call puts down and another removes.
#define KX_LOG_SOURCE "ivec-http"
#include "libs/libkx_canon/ivec/downloads.h"

#include "kxlib/files/content.h"
#include "kxlib/files/files.h"
#include "kxlib/items/output.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "libs/libkx_canon/ivec/medialib.h"
#include "libs/libovserver/network.h"
#include "libs/libovserver/status_monitor.h"

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <map>
#include <mutex>

using namespace std::chrono_literals;

namespace canon {

namespace {

// A list stored 86399 seconds ago is still used; at 86400 the printer is asked again.
constexpr std::int64_t seconds_a_list_is_fresh = 86400;
// Printers name this profile but may have nothing to send for it.
constexpr const char* profile_that_may_be_empty = "CN_IJPrinter_Profile2015.icc";

// The resources that hold a medium's print modes, in the order in which they are stored.
// clang-format off
constexpr struct PRINTMODES {
    const char *format, *type, *described;
    bool black_and_white;  // only those modes are kept, and there may be none
} print_modes[] = {
    // format  type        described     black and white
    {"hmi1",  "abwp",     "monochrome", true},
    {"hmi2",  "contone",  "contone",    false},
    {"hmi3",  "halftone", "halftone",   false},
};
// clang-format on

std::string fetch(HTTP_KX& link, const char* format, const std::string& media_id, const std::string& icc_name = {})
{
    std::string resource = ivecGetResource(link, format, media_id, icc_name);
    KX_sleepCancelAllowed(5ms, link.abortFlag);  // the printer needs a pause between two transfers
    return resource;
}

// The text is compared without its line ends, so "ON" followed by CR and LF counts as visible too.
bool isOffered(const XMLELEMENT& media)
{
    return !media.attribute("id").empty() && withoutLineEnds(media.child("ivec:visible").text) == "ON";
}

// A record that isn't there gives an empty checksum, on which assembleList relies.
std::string checksumOf(const XMLELEMENT& media) { return withoutLineEnds(media.child("ivec:checksum").text); }

// Appends a medium's name and print modes to its entry of the printer's list.
int ivecGetMediaInfo(HTTP_KX& link, XMLELEMENT& record, const std::string& formats)
{
    const std::string id = record.attribute("id");
    XMLELEMENT name = KXXmlRead(fetch(link, "media_name", id));
    if (link.aborted()) return -1;
    if (link.error) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to retrieve resource data from printer for media %s", id.c_str());
        return -1;
    }
    // A refused transfer gives an empty text but leaves link.error false, so it is only noticed
    // here, by the missing element.
    if (name.name != "medianame") {
        KXLOG(LOG_LEVEL_ERROR, "No medianame tag found in record for %s", id.c_str());
        return -1;
    }
    record.append(std::move(name));

    for (const PRINTMODES& modes : print_modes) {
        // The formats are one text in which the name is searched. If it holds hmi1 and hmi3 but
        // not hmi2, the contone modes are skipped without an error.
        if (formats.find(modes.format) == formats.npos) continue;
        XMLELEMENT medium = KXXmlRead(fetch(link, modes.format, id));
        if (link.aborted()) return -1;
        if (link.error) {
            KXLOG(LOG_LEVEL_ERROR, "Failed to retrieve %s printmode data from printer for media %s", modes.described,
                  id.c_str());
            return -1;
        }
        const bool found = medium.name == "medium";
        // Without black and white modes the record is merely stored without them. For the other
        // two kinds a missing medium fails the whole record, as the test below shows.
        if (modes.black_and_white && !(found && IVECMedialib::extractABWPMode(medium))) continue;
        if (!found) {
            KXLOG(LOG_LEVEL_ERROR, "No %s medium tag found in record for %s", modes.described, id.c_str());
            return -1;
        }
        record.append(std::move(medium)).set("type", modes.type);
    }
    return 0;
}

// The papers that are on their way, by the model of their printer.
struct ARRIVALS {
    std::mutex mutex;
    std::map<std::string, IVECARRIVALS> models;
};
// The static object is made on the first call, which the language makes safe for several threads
// at once.
ARRIVALS& arrivals()
{
    static ARRIVALS arrivals;
    return arrivals;
}

// Counts the papers of a model as long as it lives.
class ARRIVALCOUNT {
public:
    ARRIVALCOUNT(std::string model, std::size_t expected) : model_(std::move(model))
    {
        const std::lock_guard lock(arrivals().mutex);
        // This starts the count at 0 received, also if the model already had an entry.
        arrivals().models[model_] = {.expected = static_cast<unsigned>(expected)};
    }
    // Runs however assembleList is left, so a model has no entry once its papers are through and
    // ivecArrivingPapers gives 0 and 0 again.
    ~ARRIVALCOUNT()
    {
        const std::lock_guard lock(arrivals().mutex);
        arrivals().models.erase(model_);
    }
    ARRIVALCOUNT(const ARRIVALCOUNT&) = delete;
    void addOne()
    {
        const std::lock_guard lock(arrivals().mutex);
        ++arrivals().models[model_].received;
    }

private:
    const std::string model_;
};

struct ASSEMBLED {
    XMLELEMENT list;
    bool complete, cut_off;  // papers that can't be had leave it incomplete; after a cut-off the others lack as well
};

// The printer's list with whole records: the stored ones where they are up to date, else fetched ones.
ASSEMBLED assembleList(HTTP_KX& link, const XMLELEMENT& entries, const std::string& formats,
                       const IVECMedialib& library, const std::string& model, const std::function<bool()>& goes_on)
{
    // An entry needs a checksum as well, since without one there is no telling whether the stored
    // record is up to date.
    const auto offered = [](const XMLELEMENT& entry) { return isOffered(entry) && !checksumOf(entry).empty(); };
    auto papers = entries.all("ivec:papertype_info");  // a view of them
    ARRIVALCOUNT count(model, static_cast<std::size_t>(std::ranges::count_if(papers, offered)));
    // Records stored under another paperinfo version are not reused, whatever their checksums:
    // record stays empty below, and every offered paper is fetched again.
    const bool reusable = library.paperinfoVersion() == IVECMedialib::paperinfoCurrentVersion();
    XMLELEMENT list{"papertype_info_list"};
    list.set("xmlns:ivec", ivecNamespace());
    // Keeps the id of a paper in the list though there is no record to show for it. An entry
    // without an id is dropped.
    const auto addWithoutRecord = [&](const std::string& id) {
        if (!id.empty()) list.add(HIDDEN_MEDIUM).set("id", id);
    };
    bool connected = true, complete = true;
    for (const XMLELEMENT& entry : papers) {
        if (!offered(entry)) {
            addWithoutRecord(entry.attribute("id"));
            continue;
        }
        XMLELEMENT record = reusable ? library.findMediabyId(entry.attribute("id")) : XMLELEMENT{};
        // An offered entry's checksum is never empty, so a paper without a stored record always
        // differs here and is fetched, just like one whose checksum has changed.
        if (checksumOf(record) != checksumOf(entry)) {
            if (record && connected)
                KXLOG(LOG_LEVEL_JOB, "Updated version of media %s exists on printer. Downloading a new copy",
                      IVECMedialib::medianame(record).c_str());
            // The name and modes are added to a copy. If the transfer fails halfway, the copy is
            // dropped and record still holds what was stored.
            XMLELEMENT fetched = entry;
            // Once connected is false, the printer isn't asked again, but the loop goes on, so
            // that the remaining papers still get their stored records.
            const bool has_come = connected && ivecGetMediaInfo(link, fetched, formats) == 0;
            if (has_come) record = std::move(fetched);
            complete &= has_come;
            // goes_on is asked only after an attempt that left the link usable. Papers taken from
            // the library don't lead to a call.
            connected = connected && !link.error && !link.aborted() && goes_on();
        }
        // An outdated record is kept if no new one came, since the checksum stored with it still
        // differs and makes the next update fetch it.
        if (record) list.append(std::move(record));
        else addWithoutRecord(entry.attribute("id"));
        // Papers that were reused or couldn't be had count too, so received reaches expected at
        // the end: both cover exactly the offered entries.
        count.addOne();
    }
    // Say three papers have changed, the first comes, and goes_on then answers false: complete is
    // false and cut_off true. If the printer merely refuses the second and sends the third,
    // complete is false but cut_off is false too. If goes_on answers false after the last one has
    // come, the list is complete and not cut off.
    return {std::move(list), complete, !complete && !connected};
}

void ivecGetICCProfile(HTTP_KX& link, const std::string& name, const std::string& media_id, const std::string& model)
{
    const std::string profile = fetch(link, "icc_profile", media_id, name);
    if (link.aborted()) return;
    if (link.error) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to retrieve resource data from printer for icc %s", name.c_str());
    } else if (!profile.empty()) {
        // A profile that is empty without link.error falls through to the last branch. It is
        // stored only under the one name that may be empty; for others nothing is saved, so a
        // later update tries again.
        if (IVECMedialib::saveICC(name, model, profile) != 0)
            KXLOG(LOG_LEVEL_ERROR, "Failed to save icc profile %s", name.c_str());
    } else if (name == profile_that_may_be_empty && IVECMedialib::saveICC(name, model, "") != 0) {
        KXLOG(LOG_LEVEL_WARNING, "Failed to save icc %s", name.c_str());
    }
}

void ivecUpdateICCProfiles(HTTP_KX& link, const XMLELEMENT& list, const std::string& model,
                           const std::function<bool()>& goes_on)
{
    // The map makes each profile be fetched once, however many media and qualities name it. If two
    // media name the same one, it is asked for with the id of the later medium, whose assignment
    // replaces the first.
    std::map<std::string, std::string> media_of_profile;
    for (const XMLELEMENT& media : list.all("ivec:papertype_info")) {
        if (!isOffered(media)) continue;
        for (const std::string& kind : IVECMedialib::availablePrintQualityTypes())
            for (const XMLELEMENT* quality : media.descendants(kind))
                media_of_profile[withoutLineEnds(quality->child("output_icc").text)] = media.attribute("id");
    }
    for (const auto& [name, media_id] : media_of_profile)
        if (!name.empty() && !link.aborted() && !IVECMedialib::hasICC(name, model) && goes_on())
            ivecGetICCProfile(link, name, media_id, model);
}

// The file that asks for a printer's papers. It survives a restart, and is empty for an address that is no file name.
std::string requestPath(const std::string& address)
{
    const std::string name = addressAsFileName(address);
    return name.empty() ? "" : std::string(MEDIA_DIRECTORY) + '/' + name + ".wanted";
}

// A printer without media of its own, or at a new address, is asked at once, however new the file of its model is.
bool isFresh(const IVECMedialib& library, const std::string& serial_number, const std::string& address)
{
    // After an incomplete update the stored time is 0, which makes the age far larger than a day.
    // A negative age arises if the clock was set back, and doesn't count as fresh either.
    const std::int64_t age = std::time(nullptr) - library.lastUpdated(serial_number);
    return library.serialNumberAt(address) == serial_number && age >= 0 && age < seconds_a_list_is_fresh;
}

}  // namespace

int ivecUpdateMediaLibrary(HTTP_KX& link, const std::string& model, const std::string& serial_number, MEDIALIST age,
                           const std::function<bool()>& goes_on)
{
    // The path is tested before anything is sent, so a model name that can't be used costs no
    // exchange with the printer.
    const std::string path = IVECMedialib::medialibPath(model);
    if (path.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "The printer at address %s has the unusable model name %s", link.host.c_str(),
              model.c_str());
        return -1;
    }
    const std::string address = addressAsFileName(link.host);
    IVECMedialib library;
    library.setSerialNumber(serial_number);
    library.open(path);
    if (age == MEDIALIST::FRESH_FOR_A_DAY && isFresh(library, serial_number, address)) {
        // A fresh list doesn't mean that all its profiles came, so the missing ones are looked for
        // on this path as well. Failing to get them doesn't change the result.
        ivecUpdateICCProfiles(link, library.findPapertypeInfoList(serial_number), model, goes_on);
        return 0;
    }

    KXLOG(LOG_LEVEL_JOB, "Updating media library for %s serial number %s", model.c_str(), serial_number.c_str());
    // The text is copied out of the reply, which is a temporary and ends with this statement.
    const std::string formats =
        ivecGetMediaFormats(link).child("ivec:ReceiveData").child("ivec:support_data_format").text;
    // Without formats the printer isn't asked for its list, and the empty element leads to the
    // error below. Otherwise entries is a copy that outlives the reply.
    const XMLELEMENT entries =
        formats.empty() ? XMLELEMENT{} : ivecGetMedialist(link).child("ivec:papertype_info_list");
    if (!entries) {
        if (!link.aborted())
            KXLOG(LOG_LEVEL_ERROR, "The printer at address %s did not list its media", link.host.c_str());
        return -1;
    }
    const auto [list, complete, cut_off] = assembleList(link, entries, formats, library, model, goes_on);
    const std::string listed_by = cut_off ? "" : address;  // a part of its papers doesn't stand for all of them
    // Saved even if incomplete, so that the records that came needn't be fetched again. The time 0
    // makes the next call ask the printer instead of taking the list as fresh.
    if (IVECMedialib::save(list, model, serial_number, complete ? std::time(nullptr) : 0, listed_by) != 0) return -1;
    ivecUpdateICCProfiles(link, list, model, goes_on);
    if (!complete) return -1;
    KXLOG(LOG_LEVEL_JOB, "Finished updating media library for %s serial number %s", model.c_str(),
          serial_number.c_str());
    return 0;
}

IVECARRIVALS ivecArrivingPapers(const std::string& model)
{
    const std::lock_guard lock(arrivals().mutex);
    // find is used rather than the index operator, which would add an entry for a model that is
    // sending nothing. The result is a copy made under the lock.
    const auto found = arrivals().models.find(model);
    return found == arrivals().models.end() ? IVECARRIVALS() : found->second;
}

int ivecRequestMedia(int printer_id)
{
    const auto printer = KXPeekDBFile<TYPE_PRINTER>(printer_id);
    if (printer && !(printer->flags & PRINTER_STATUS_MONITOR)) {
        KXLOG(LOG_LEVEL_ERROR, "The server asks this printer for nothing, as its status_monitor is off");
        return -1;
    }
    std::string address;
    // The request must be on disk before the monitor is woken, or the monitor could look for it
    // too early and find nothing.
    if (extractTCPIPAddressFromPrinterid(printer_id, address) != 0 || ivecPutMediaRequest(address) != 0) return -1;
    STATUSMONITOR::askNow(address);
    return 0;
}

int ivecPutMediaRequest(const std::string& address)
{
    const std::string path = requestPath(address);
    // The file's existence is the whole message, so several requests made before the monitor takes
    // one amount to a single request.
    if (!path.empty() && KXReplaceFile(path, "") == 0) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot ask for the papers of the printer at address %s", address.c_str());
    return -1;
}

bool ivecTakeMediaRequest(const std::string& address)
{
    const std::string path = requestPath(address);
    std::error_code ignored;
    // remove gives true only if it deleted a file, so each request is taken once. With the error
    // code it reports a failure as false instead of throwing.
    return !path.empty() && std::filesystem::remove(path, ignored);
}

}  // namespace canon
