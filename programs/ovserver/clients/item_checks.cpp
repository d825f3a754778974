/*
 * Decides whether an item or a driver's options may be stored, by gathering sentences about what
 * jobs would fail on and logging those that remain. areJobsPossible runs objectionsTo on the new
 * item and on the stored one and strikes out the texts that both have. Only when nothing is left
 * does checkChange compare old and new, which can go as far as asking the driver. askDriver tries
 * out a wanted media set-up and takes the driver's error messages as objections; the paper profile
 * check and areOptionsPossible build on it. An empty list means that there is no objection.
 */
#include "programs/ovserver/clients/item_checks.h"

#include "kxlib/colour/colourspace.h"
#include "kxlib/colour/icc.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/items/output.h"
#include "kxlib/items/server.h"
#include "kxlib/items/setup.h"
#include "kxlib/items/user.h"
#include "kxlib/log/filter.h"
#include "kxlib/log/log.h"
#include "kxlib/net/machine.h"
#include "kxlib/net/raw_address.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/plugins/plugin_info.h"
#include "kxlib/store/backup.h"
#include "kxlib/store/earlier_items.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/system/plain_text.h"
#include "programs/ovserver/inputs/incoming_job.h"
#include "programs/ovserver/inputs/inputs.h"
#include "programs/ovserver/reactions.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/job/driver_fit.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cctype>
#include <filesystem>
#include <string>
#include <vector>

namespace {

using OBJECTIONS = std::vector<std::string>;

// The files to look for come from item.references(), so this serves page set-ups, job tickets,
// media set-ups and system settings alike. A file that isn't a whole profile gets the same text as
// one that is missing.
void checkProfiles(const PACKETITEM& item, OBJECTIONS& objections)
{
    for (const PACKETREFERENCE& reference : item.references())
        if (reference.type == TYPE_ICCPROFILEDATA &&
            (iccPath(reference.file).empty() || !isWholeICCProfile("lib/icc/" + reference.file)))
            objections.push_back("There is no profile " + reference.file + " in lib/icc");
}

// Only these two have a known number of colours, whatever the driver's options say.
void checkProfileFits(const MEDIASETUP& media, OBJECTIONS& objections)
{
    if (media.output_profile.empty() || (media.colourspace != CS_RGB && media.colourspace != CS_CMYK)) return;
    // A count of 0 means that the profile gave no number to compare, so it raises no objection
    // here; a missing file is reported by checkProfiles. With CS_CMYK and a profile of three
    // colours, 3 is compared with 4 and the pair is refused.
    const unsigned colours = numChannelsICCProfile(media.output_profile),
                   wanted = NumberofBandsFromColourSpace(media.colourspace);
    if (colours != 0 && colours != wanted)
        objections.push_back("The profile " + media.output_profile + " is for " + std::to_string(colours) +
                             " inks or colours, but " + colourspaceHumanReadableName(media.colourspace) + " has " +
                             std::to_string(wanted) + "; output_profile and colourspace change together");
}

// For profiles whose field says what they are for.
void checkProfileIs(SERVER_COLOURSPACE wanted, const ICCFILE& profile, const char* field, OBJECTIONS& objections)
{
    // An empty field counts as 0 colours and passes, like a profile whose number isn't known.
    const unsigned colours = profile.empty() ? 0 : numChannelsICCProfile(profile);
    if (colours != 0 && colours != NumberofBandsFromColourSpace(wanted))
        objections.push_back("The profile " + profile + " is for " + std::to_string(colours) +
                             " inks or colours, but " + field + " is for " + colourspaceHumanReadableName(wanted));
}

// Some presses have more inks than CMYK.
void checkPressProfile(const ICCFILE& profile, OBJECTIONS& objections)
{
    // A profile of seven inks, for example, passes without a look at its number. The others have
    // to be CMYK, so an RGB profile is refused here.
    if (!isMulticolourICCProfile(profile)) checkProfileIs(CS_CMYK, profile, "press_profile", objections);
}

void checkIntent(unsigned intent, OBJECTIONS& objections)
{
    // The highest number that is allowed, not how many there are: 3 passes and 4 is refused.
    constexpr unsigned last_intent = 3;
    if (intent > last_intent)
        objections.push_back("There is no rendering intent " + std::to_string(intent) +
                             "; they are 0 (perceptual), 1 (relative), 2 (saturation) and 3 (absolute)");
}

void checkCopies(unsigned copies, OBJECTIONS& objections)
{
    if (copies > unsigned{most_copies})
        objections.push_back(std::to_string(copies) + " copies are too many; " + std::to_string(most_copies) +
                             " are the most");
}

// 0 passes, so it can stand for a resolution that isn't set. For page set-ups, objectionsTo hands
// over 0 as y and has only x checked.
void checkResolution(double x, double y, OBJECTIONS& objections)
{
    if (x < 0 || y < 0) objections.push_back("A resolution can't be below 0");
}

void checkSizes(const PAGESETUP& pagesetup, OBJECTIONS& objections)
{
    // The least of the six values tells whether one of them is negative, so several bad ones still
    // give a single objection.
    if (std::min({pagesetup.image_width, pagesetup.image_height, pagesetup.crop_left, pagesetup.crop_top,
                  pagesetup.crop_right, pagesetup.crop_bottom}) < 0)
        objections.push_back("A crop, a width or a height can't be below 0");
}

// What only the driver knows. A new set-up may still lack it, as may one that has just got another driver.
void checkWithDriver(const MEDIASETUP& media, const MEDIASETUP& before, OBJECTIONS& objections)
{
    // Each check below looks only at a field that differs from the stored set-up, so an old misfit
    // doesn't keep somebody from changing something else. After a change of driver none of them
    // runs, as the remaining fields still belong to the former one.
    const OUTPUTDRIVERINFO* const driver = GetOutputDriverInfoByDllname(media.driver_file_name);
    if (!driver || before.driver_file_name != media.driver_file_name) return;
    // Such a driver gets no objection to the resolution fields here, whatever they say.
    const bool decides = driver->flags & OUTPUTDRIVER_RESOLUTION;
    if (!decides && (media.x_resolution != before.x_resolution || media.y_resolution != before.y_resolution))
        if (std::string objection = objectionToResolution(*driver, media.x_resolution, media.y_resolution);
            !objection.empty())
            objections.push_back(std::move(objection));
    // Taking the profile away is no new profile, so that stays possible with a driver that takes
    // none.
    const bool has_new_profile = media.paper_profile_key.isSet() && media.paper_profile_key != before.paper_profile_key;
    if (has_new_profile && !(driver->flags & OUTPUTDRIVER_PAPER_PROFILE))
        objections.push_back("The driver " + media.driver_file_name + " takes no paper profile");
    // Only zero or not zero is compared. If the usual method is 5, a change to 3 passes and a
    // change to 0 is refused; if it is 0, a change to anything else is refused.
    const int usual = usualScreening(*driver);
    if (media.screening_method != before.screening_method && (usual != 0) != (media.screening_method != 0))
        objections.push_back(
            "The driver " + media.driver_file_name +
            (usual ? " takes dots, so screening_method can't be 0; it is " + std::to_string(usual) + " as a rule"
                   : " screens by itself, so screening_method is 0. Films get their dots by "
                     "simulated_screening_method in the page set-up"));
    if (media.colourspace != before.colourspace && std::ranges::count(driver->colourspaces, media.colourspace) == 0) {
        // The list gives number and name of each space, parted by commas, because the field is set
        // by number.
        std::string possible;
        for (const SERVER_COLOURSPACE colourspace : driver->colourspaces)
            possible += (possible.empty() ? "" : ", ") + std::to_string(colourspace) + " (" +
                        colourspaceHumanReadableName(colourspace) + ')';
        objections.push_back("The driver " + media.driver_file_name +
                             " doesn't print in this colour space; it can be " + possible);
    }
}

// A media set-up as a client wants it, with options in place of the stored ones.
struct WANTEDMEDIA {
    // The key is that of the stored media set-up, even though the values differ from what is
    // stored there. With options left empty, the driver is asked with those that
    // media.driver_options_key names.
    KXKEY_ELEMENT key;
    MEDIASETUP media;
    std::optional<USERGUI> options = {};
};

struct DRIVERSANSWER {
    OBJECTIONS objections;
    bool lacks_file = false;  // such as the papers that the printer is still to list; only told with objections
};

// What the driver says against pages on that paper, whose resolution and inks it is asked for. It isn't logged.
DRIVERSANSWER askDriver(WANTEDMEDIA wanted)
{
    DRIVERSANSWER answer;
    // Lower levels are the graver ones, so this gathers errors and whatever is worse, while
    // warnings are dropped. The filter has to exist before the driver is created, since creating
    // it can already fail with a message.
    const KXLOGFILTER unlogged([&](const LOGMESSAGE& message) {
        if (message.level <= LOG_LEVEL_ERROR) answer.objections.push_back(message.text);
        return false;
    });
    MEDIASETUP& media = wanted.media;
    KXEARLIERITEMS::ITEMS items;
    if (wanted.options) {
        if (!media.driver_options_key.isSet())
            media.driver_options_key = wanted.key;  // of another class, so it is free
        items.emplace_back(media.driver_options_key,
                           std::make_shared<PACKETITEM>(PACKETITEM::make<TYPE_USERGUI>(*wanted.options)));
    }
    // This comes after the options, because media may have got its driver_options_key just above
    // and the copy made here has to carry it.
    items.emplace_back(wanted.key, std::make_shared<PACKETITEM>(PACKETITEM::make<TYPE_MEDIASETUP>(media)));
    // It has to live until the driver has answered, so it is a local of the whole function and not
    // of a block. The driver object is made after it and so is destroyed before it.
    const KXEARLIERITEMS as_wanted(std::move(items));
    PAGESETUP pagesetup = createPagesetupFromMedia(media);
    pagesetup.media_key = wanted.key;
    const auto driver = CreatePrinterDriverObjectUsingDll(&pagesetup, media.driver_file_name);
    if (driver && GetPaperProfileFromOutputDriver(*driver, pagesetup, 8, PROFILEBANDS::AS_DESCRIBED)) return {};
    std::error_code error;
    const auto exists = [&](const std::string& path) { return std::filesystem::exists(path, error); };
    // Only reached when the driver has failed. One needed file that doesn't exist is enough to set
    // this. The overload with an error code keeps exists from throwing on a path that can't be
    // examined.
    answer.lacks_file = !std::ranges::all_of(neededOfInstallation(media.driver_file_name, pagesetup, ""), exists);
    return answer;
}

bool isPossible(const WANTEDMEDIA& wanted) { return askDriver(wanted).objections.empty(); }

// Empty unless the paper profile is all that the driver objects to.
std::string objectionToPaperProfile(WANTEDMEDIA wanted)
{
    std::string profile, media;
    // Looked up first, so that a set-up without a stored paper profile costs no question to the
    // driver.
    const bool has_profile = KXDBFindIdFromKey(wanted.media.paper_profile_key, TYPE_PAPERPROFILE, &profile) > 0;
    if (!has_profile || isPossible(wanted)) return {};
    wanted.media.paper_profile_key = {};
    if (!isPossible(wanted)) return {};
    KXDBFindIdFromKey(wanted.key, TYPE_MEDIASETUP, &media);
    return "The paper profile " + profile + " was made for another resolution, colour space or inks, so jobs on " +
           media + " would fail. To print without it: bin/kxclient set media " + KXShellWord(media) +
           " paper_profile_key=";
}

// A new colour space is let through: the profile for it is made from the media set-up afterwards.
void checkPaperProfile(int id, const MEDIASETUP& media, const MEDIASETUP& before, OBJECTIONS& objections)
{
    // The profile depends on these fields, so a change of any of the three calls for a new look.
    // Others, such as a margin, don't make the driver be asked.
    if (media.paper_profile_key == before.paper_profile_key && media.x_resolution == before.x_resolution &&
        media.y_resolution == before.y_resolution)
        return;
    const KXKEY_ELEMENT key = KXDBFindKeyFromId(id);
    std::string objection = objectionToPaperProfile({key, media});
    // If the stored set-up fails as well, this change isn't what breaks the jobs and it passes.
    // That second question is put only when there is an objection to weigh.
    if (!objection.empty() && isPossible({key, before})) objections.push_back(std::move(objection));
}

bool isHost(const std::string& host)  // an IP address, or a name that can be looked up
{
    // Only the result of inet_pton counts and the bytes are thrown away; this type is large enough
    // for both families.
    in6_addr bytes;
    if (::inet_pton(AF_INET, host.c_str(), &bytes) == 1) return true;
    // inet_pton knows no zones, so a % and the interface name after it are cut off first. Without
    // a % find gives npos, and substr keeps the whole text.
    if (::inet_pton(AF_INET6, host.substr(0, host.find('%')).c_str(), &bytes) == 1) return true;
    // Digits and dots alone that inet_pton has refused are a mistyped address and no name, so
    // 12.34 fails here. An empty text fails too, as it has no other character. Bytes above 127
    // pass for names that aren't ASCII, and the unsigned char keeps them in the range that isalnum
    // takes.
    const bool has_letters = host.find_first_not_of("0123456789.") != host.npos;
    return has_letters && std::ranges::all_of(host, [](unsigned char c) {
               return std::isalnum(c) || c == '-' || c == '_' || c == '.' || c > 127;
           });
}

void checkPrinterAddress(const std::string& written, OBJECTIONS& objections)
{
    using namespace std::chrono_literals;
    constexpr int datagram_socket = 2;  // connecting it sends nothing
    constexpr const char* possible = "; their address is HOST, HOST:PORT or socket://HOST:PORT";
    const std::size_t scheme = written.find("://");
    const RAWADDRESS address = parseRawAddress(written);
    if (scheme != written.npos && !written.starts_with("socket:")) {
        objections.push_back("Printers aren't reached by " + written.substr(0, scheme) + possible);
    } else if (!isHost(address.host)) {
        objections.push_back("Printers aren't reached at \"" + written + '"' + possible);
    } else {
        // The connected socket shows which way this machine would take to the address, which
        // KXLeadsBackHere then judges. Jobs sent to an input of this server would come in again as
        // new ones.
        const UniqueFd socket(KX_connect(address.host, address.port, datagram_socket, 5s));
        if (KXLeadsBackHere(socket.get()))
            objections.push_back(written + " is an input of this server, and no printer");
    }
}

// Empty for other classes, which makes checkChange skip its question whether the driver exists.
std::string driverOf(const PACKETITEM& item)
{
    if (const auto* const printer = item.get<TYPE_PRINTER>()) return printer->driver_file_name;
    if (const auto* const media = item.get<TYPE_MEDIASETUP>()) return media->driver_file_name;
    return {};
}

void checkMedia(const PAGESETUP& pagesetup, OBJECTIONS& objections)
{
    const auto media = KXGetDBFileUsingKey<TYPE_MEDIASETUP>(pagesetup.media_key);
    const auto printer = KXGetDBFileUsingKey<TYPE_PRINTER>(pagesetup.printer_key);
    // Both keys have to lead to an item, and a media set-up without a driver fits any printer. A
    // key that leads nowhere isn't objected to here.
    if (media && printer && !media->driver_file_name.empty() && media->driver_file_name != printer->driver_file_name)
        objections.push_back("The media set-up was made for the driver " + media->driver_file_name +
                             ", but the printer has " + printer->driver_file_name +
                             "; media_key and printer_key change together");
}

void checkDuplex(const PAGESETUP& pagesetup, OBJECTIONS& objections)
{
    const auto printer = KXGetDBFileUsingKey<TYPE_PRINTER>(pagesetup.printer_key);
    const OUTPUTDRIVERINFO* const driver = printer ? GetOutputDriverInfoByDllname(printer->driver_file_name) : nullptr;
    // A printer or driver that can't be found raises no objection, since nothing is known about
    // it.
    if (driver && !(driver->flags & OUTPUTDRIVER_PAGE_API))
        objections.push_back("The driver " + driver->file_name + " doesn't print on both sides");
}

// An instrument's plug-in measures charts of any printer.
void checkInstrument(const PAGESETUP& pagesetup, OBJECTIONS& objections)
{
    // Both conditions are needed: the page set-up has to print a chart for checking, and the
    // printer itself has to be named as the one that measures it.
    if (!(pagesetup.options2 & OPTION2_CALCHECK_CHART) || pagesetup.measuring_file_name != "printer.so") return;
    const auto printer = KXGetDBFileUsingKey<TYPE_PRINTER>(pagesetup.printer_key);
    const OUTPUTDRIVERINFO* const driver = printer ? GetOutputDriverInfoByDllname(printer->driver_file_name) : nullptr;
    if (driver && !(driver->flags & OUTPUTDRIVER_MEASURES_CHARTS))
        objections.push_back("The driver " + driver->file_name +
                             " doesn't measure charts; measuring_file_name can name an instrument's plug-in");
}

// Typed in octal, as kxclient takes masks, 700 would close a user's jobs to himself and open them to all others. Larger
// numbers are left alone, since clients may set higher bits; those don't count. A stored mask stays until somebody
// changes it.
void checkMasks(const std::vector<USERACCOUNT>& users, int id, OBJECTIONS& objections)
{
    const auto stored = KXPeekDBFile<TYPE_USERACCOUNT>(id);
    for (const USERACCOUNT& user : users) {
        const auto has_it = [&](const USERACCOUNT& other) { return other.uid == user.uid && other.mask == user.mask; };
        // 0777 is 511, so exactly the numbers from 512 to 777 are suspicious. 448 lies below and
        // passes, 700 lies between and is refused, and 0100000 | 0770 is 33272 and passes. A
        // stored mask is recognised by uid and mask together, so renaming the user keeps it, while
        // giving the same mask to another uid doesn't.
        if (user.mask <= 0777 || user.mask > 777 || (stored && std::ranges::any_of(*stored, has_it))) continue;
        objections.push_back("The mask of " + user.name + " can't be " + std::to_string(user.mask) +
                             "; it is a decimal number: 448 is 700, 480 is 740 and 504 is 770");
    }
}

void checkSuperusers(const std::vector<USERACCOUNT>& users, OBJECTIONS& objections)
{
    // Either number being 0 is enough. An empty list has nobody who fits, so secure mode refuses
    // it as well.
    const auto may_do_all = [](const USERACCOUNT& user) { return user.uid == 0 || user.gid == 0; };
    if (secure_mode_enabled && std::ranges::none_of(users, may_do_all))
        objections.push_back("Nobody could change anything any more: no user of that list has the group 0");
}

void checkHotFolder(const std::string& folder, int item_id, OBJECTIONS& objections)
{
    // An empty field means no hot folder and is never looked up. Otherwise the result names the
    // item whose folder is in the way, or is empty.
    const std::string in_way = folder.empty() ? "" : hotFolderInWayOf(folder, item_id);
    if (!in_way.empty()) objections.push_back("The hot folder of " + in_way + " is there");
}

// Judges an item by itself, without regard to what was stored before; get is null for all classes
// but the item's own, so the other blocks are passed over. areJobsPossible compares the texts of
// two such runs, so a check added here has to word the same fault in the same way each time. What
// should depend on the change belongs in checkChange.
OBJECTIONS objectionsTo(const PACKETITEM& item, int id)
{
    OBJECTIONS objections;
    if (const auto* const pagesetup = item.get<TYPE_PAGESETUP>()) {
        checkProfiles(item, objections);
        checkPressProfile(pagesetup->press_profile, objections);
        checkProfileIs(CS_RGB, pagesetup->rgb_profile, "rgb_profile", objections);
        checkIntent(pagesetup->intent, objections);
        checkIntent(pagesetup->intent_rgb, objections);
        checkCopies(pagesetup->copies, objections);
        checkResolution(pagesetup->x_resolution, 0, objections);
        checkSizes(*pagesetup, objections);
        checkMedia(*pagesetup, objections);
        checkInstrument(*pagesetup, objections);
        checkHotFolder(pagesetup->drop_folder, id, objections);
    }
    if (const auto* const pool = item.get<TYPE_PAGESETUPPOOL>()) checkHotFolder(pool->drop_folder, id, objections);
    if (const auto* const ticket = item.get<TYPE_JOBTICKET>()) {
        checkProfiles(item, objections);
        checkPressProfile(ticket->press_profile, objections);
        checkProfileIs(CS_RGB, ticket->rgb_profile, "rgb_profile", objections);
        checkIntent(ticket->intent, objections);
        checkIntent(ticket->intent_rgb, objections);
    }
    if (const auto* const media = item.get<TYPE_MEDIASETUP>()) {
        checkProfiles(item, objections);
        checkProfileFits(*media, objections);
        checkResolution(media->x_resolution, media->y_resolution, objections);
    }
    if (const auto* const destination = item.get<TYPE_DESTINATION>())
        if (destination->plugin_file_name == "rawsocket.so" && !destination->address.empty())
            checkPrinterAddress(destination->address, objections);
    if (const auto* const settings = item.get<TYPE_SYSTEMSETTINGS>()) {
        checkProfiles(item, objections);
        checkProfileIs(CS_CMYK, settings->printer_profile, "printer_profile", objections);
        checkProfileIs(CS_CMYK, settings->match_profile, "match_profile", objections);
        checkProfileIs(CS_RGB, settings->rgb_profile, "rgb_profile", objections);
    }
    if (const auto* const users = item.get<TYPE_USERACCOUNT>()) {
        checkMasks(*users, id, objections);
        checkSuperusers(*users, objections);
    }
    return objections;
}

bool areNone(const OBJECTIONS& objections)  // false after logging them
{
    // The text goes in as an argument and not as the format, since it holds names and addresses
    // that may contain a percent sign.
    for (const std::string& objection : objections) KXLOG(LOG_LEVEL_ERROR, "%s", objection.c_str());
    return objections.empty();
}

// The item before has to be of the same class as the new one, because its get is dereferenced
// without a look; areJobsPossible loads it by item.type() for that reason.
void checkChange(const PACKETITEM& item, int id, const PACKETITEM& before, OBJECTIONS& objections)
{
    const std::string driver = driverOf(item);
    // A driver that was stored already isn't looked up, so a set-up whose driver has been removed
    // can still be edited.
    if (!driver.empty() && driver != driverOf(before) && !GetOutputDriverInfoByDllname(driver))
        objections.push_back("There is no driver " + driver);
    if (const auto* const media = item.get<TYPE_MEDIASETUP>()) {
        checkWithDriver(*media, *before.get<TYPE_MEDIASETUP>(), objections);
        // This asks the driver up to three times, so it waits until the cheaper checks have found
        // nothing.
        if (objections.empty()) checkPaperProfile(id, *media, *before.get<TYPE_MEDIASETUP>(), objections);
    }
    if (const auto* const pagesetup = item.get<TYPE_PAGESETUP>()) {
        const PAGESETUP& former = *before.get<TYPE_PAGESETUP>();
        // Printing on both sides is new when it has just been switched on, or when it was on and
        // now meets another printer. A set-up that had both already isn't checked again.
        const bool is_new = !(former.job_flags2 & JOB2_DUPLEX) || pagesetup->printer_key != former.printer_key;
        if (pagesetup->job_flags2 & JOB2_DUPLEX && is_new) checkDuplex(*pagesetup, objections);
    }
    if (const auto* const destination = item.get<TYPE_DESTINATION>())
        if (destination->plugin_file_name == "folder.so" && !destination->address.empty() &&
            destination->address != before.get<TYPE_DESTINATION>()->address)
            objections.push_back("folder.so prints to no address; plugin_file_name=rawsocket.so does");
}

}  // namespace

bool areJobsPossible(const PACKETITEM& item, int stored_id)
{
    OBJECTIONS objections = objectionsTo(item, stored_id);
    if (const auto stored = KXPeekDBItem(stored_id, item.type())) {
        const OBJECTIONS before = objectionsTo(*stored, stored_id);
        // Texts are compared whole, values included. If the stored item named one missing profile
        // and the new one names another, the two sentences differ and the new one stays.
        std::erase_if(objections, [&](const std::string& text) { return std::ranges::count(before, text) > 0; });
        // Without a stored item this is passed over, so a new item is judged by objectionsTo
        // alone.
        if (objections.empty()) checkChange(item, stored_id, *stored, objections);
    }
    return areNone(objections);
}

bool areOptionsPossible(int media_id, const PLUGINSETTINGS& driver, USERGUI options)
{
    const auto media = KXPeekDBFile<TYPE_MEDIASETUP>(media_id);
    if (!media || (driver.update && driver.update(options) != 0)) return true;  // the driver refuses them itself
    // Both have the same stored media and differ in the options alone; before has none of its own,
    // so the driver finds the stored ones by their key.
    const WANTEDMEDIA before{KXDBFindKeyFromId(media_id), *media}, wanted{before.key, *media, std::move(options)};
    const DRIVERSANSWER answer = askDriver(wanted);
    // The stored options are tried only after the wanted ones have failed. If they fail as well,
    // the fault was there before and the new options may be stored.
    if (answer.objections.empty() || !isPossible(before)) return true;
    // This comes ahead of the driver's own messages because it tells how to get rid of the fault.
    if (const std::string profile = objectionToPaperProfile(wanted); !profile.empty()) return areNone({profile});
    // With a needed file still missing the failure says little about the options, so they pass
    // without a line in the log.
    return answer.lacks_file || areNone(answer.objections);
}
