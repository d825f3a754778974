// Sets up a printer from what its driver says of itself.
#include "kxlib/files/files.h"
#include "kxlib/items/output.h"
#include "kxlib/items/setup.h"
#include "kxlib/plugins/plugin_info.h"
#include "kxlib/system/start.h"
#include "programs/kxclient/commands.h"

#include <QRegularExpression>
#include <algorithm>
#include <cmath>
#include <filesystem>
#include <thread>

namespace {

using namespace std::chrono_literals;

constexpr int usual_screening = 7;
constexpr auto time_for_media_library = 20s;

struct RESOLUTION {
    double x = 0, y = 0;
    double distanceTo(RESOLUTION other) const
    {
        return std::abs(std::log(x / other.x)) + std::abs(std::log(y / other.y));
    }
};

struct WISHES {
    std::string name, driver, address, colours;
    ARGUMENTS settings;
    RESOLUTION resolution{600, 600};
};

WISHES wishesIn(ARGUMENTS arguments)
{
    WISHES wishes{.colours = takeOption(arguments, "--colours")};
    while (std::ranges::count(arguments, "--set") > 0) wishes.settings.push_back(takeOption(arguments, "--set"));
    if (const std::string dpi = takeOption(arguments, "--resolution"); !dpi.empty()) {
        const std::size_t times = dpi.find('x');
        const double x = number(dpi.substr(0, times), "resolution");
        const double y = times == std::string::npos ? x : number(dpi.substr(times + 1), "resolution");
        if (x == 0 || y == 0) throw USAGEERROR("\"" + dpi + "\" is no resolution");
        wishes.resolution = {x, y};
    }
    if (arguments.size() < 2 || arguments.size() > 3)
        throw USAGEERROR("A name and a driver are needed, and at most an address beside them");
    wishes.name = arguments[0];
    wishes.driver = arguments[1];
    if (arguments.size() > 2) wishes.address = arguments[2];
    return wishes;
}

// ---- the driver

bool holdsWord(const std::string& text, const std::string& word)
{
    const QRegularExpression whole("(^|\\W)" + QRegularExpression::escape(QString::fromStdString(word)) + "($|\\W)",
                                   QRegularExpression::CaseInsensitiveOption);
    return QString::fromStdString(text).contains(whole);
}

OUTPUTDRIVERINFO findDriver(SERVERCONNECTION& server, const std::string& wanted)
{
    const std::vector<PLUGINENTRY> all =
        server.askForAll<TYPE_PLUGINENTRY>(KXLP_LIST_PLUGINS, one<TYPE_PLUGINREQUEST>({.kind = TYPE_OUTPUTDRIVERINFO}));
    std::vector<PLUGINENTRY> fitting;
    std::ranges::copy_if(all, std::back_inserter(fitting), [&](const PLUGINENTRY& driver) {
        return driver.file_name == wanted || driver.file_name == wanted + ".so";
    });
    if (fitting.empty() && !wanted.empty())
        std::ranges::copy_if(all, std::back_inserter(fitting),
                             [&](const PLUGINENTRY& driver) { return holdsWord(driver.text, wanted); });
    if (fitting.empty())
        throw SERVERERROR("No driver fits \"" + wanted + "\"; `kxclient plugins drivers` lists them all");
    if (fitting.size() > 1) {
        std::string text = "Several drivers fit \"" + wanted + "\"; name one by its file:";
        for (const PLUGINENTRY& driver : fitting) text += "\n    " + driver.file_name + "  " + driver.text;
        throw SERVERERROR(text);
    }
    return server.askFor<TYPE_OUTPUTDRIVERINFO>(
        KXLP_GET_PLUGIN_INFO,
        one<TYPE_PLUGINREQUEST>({.kind = TYPE_OUTPUTDRIVERINFO, .plugin_file_name = fitting[0].file_name}));
}

struct COLOURWORD {
    SERVER_COLOURSPACE colourspace;
    const char* word;
};
constexpr COLOURWORD colour_words[] = {
    {CS_CMYK, "cmyk"}, {CS_RGB, "rgb"}, {CS_GREY, "grey"}, {CS_BLACK, "black"}, {CS_NCOLOUR, "ncolour"},
};

// Without a wish: RGB where a printer that does its own screening lists it before CMYK, else the first of the table.
COLOURWORD coloursFor(const OUTPUTDRIVERINFO& driver, std::string wanted)
{
    const auto place = [&](SERVER_COLOURSPACE colourspace) {
        return std::ranges::find(driver.colourspaces, colourspace);
    };
    if (wanted.empty() && !(driver.flags & OUTPUTDRIVER_SCREENED) && place(CS_RGB) < place(CS_CMYK)) wanted = "rgb";
    std::string taken;
    for (const COLOURWORD& row : colour_words) {
        if (place(row.colourspace) == driver.colourspaces.end()) continue;
        if (wanted.empty() || wanted == row.word) return row;
        taken += (taken.empty() ? "" : " | ") + std::string(row.word);
    }
    throw SERVERERROR("The driver's colours can't be \"" + wanted + "\"; they can be " + taken);
}

// The resolution of the driver's list or range that is nearest to the wanted one.
RESOLUTION listedResolution(const OUTPUTDRIVERINFO& driver, RESOLUTION wanted)
{
    std::vector<RESOLUTION> listed;
    for (std::size_t i = 0; i < driver.x_resolutions.size(); ++i)
        listed.push_back({driver.x_resolutions[i],
                          i < driver.y_resolutions.size() ? driver.y_resolutions[i] : driver.x_resolutions[i]});
    if (!listed.empty()) return std::ranges::min(listed, {}, [&](RESOLUTION r) { return r.distanceTo(wanted); });
    if (driver.maximum_resolution <= 0) return wanted;
    return {std::clamp(wanted.x, driver.minimum_resolution, driver.maximum_resolution),
            std::clamp(wanted.y, driver.minimum_resolution, driver.maximum_resolution)};
}

// ---- the items

// Items of one name, which are removed again unless they are kept.
class NEWITEMS {
public:
    NEWITEMS(SERVERCONNECTION& server, std::string name) : server_(server), name_(std::move(name)) {}
    NEWITEMS(const NEWITEMS&) = delete;
    ~NEWITEMS()
    {
        for (; !ids_.empty(); ids_.pop_back()) {
            try {
                server_.ask(KXLP_DELETE_ITEM, one<TYPE_DBREQUEST>({.id = ids_.back()}));
            } catch (const SERVERERROR& error) {
                std::fprintf(stderr, "kxclient: item %d stays behind: %s\n", ids_.back(), error.what());
            }
        }
    }

    template <unsigned Type> DBASEFILEINFO add(ItemOf<Type> item, const char* suffix = "")
    {
        DBASEFILEINFO info = storeNew(server_, name_ + suffix, PACKETITEM::make<Type>(std::move(item)));
        ids_.push_back(info.id);
        return info;
    }
    void keep() { ids_.clear(); }

private:
    SERVERCONNECTION& server_;
    const std::string name_;
    std::vector<int> ids_;
};

DESTINATION destinationFor(SERVERCONNECTION& server, NEWITEMS& items, const std::string& address)
{
    if (!address.empty()) return {.plugin_file_name = "rawsocket.so", .address = address};
    DESTINATION folder{.plugin_file_name = "folder.so"};
    USERGUI settings = server.askFor<TYPE_USERGUI>(
        KXLP_GET_NEW_DESTINATION_CUSTOM_DATA, one<TYPE_PLUGINREQUEST>({.plugin_file_name = folder.plugin_file_name}));
    assignSetting(settings, "Folder=prints");
    folder.settings_key = items.add<TYPE_USERGUI>(settings, " folder").key;
    return folder;
}

// The driver options of a stored media set-up. What the driver refuses is thrown.
class MEDIAOPTIONS {
public:
    MEDIAOPTIONS(SERVERCONNECTION& server, int media_id) : server_(server), id_(media_id) {}

    // The driver's defaults for the model that the user has named, then what he has set.
    void choose(const WISHES& wishes)
    {
        options_ =
            server_.askFor<TYPE_USERGUI>(KXLP_GET_NEW_DRIVER_CUSTOM_DATA, one<TYPE_PLUGINREQUEST>({.item_id = id_}));
        chooseModel(wishes.driver);
        update();
        for (const std::string& setting : wishes.settings) {
            assignSetting(options_, setting);
            update();
        }
        store();
    }

    // The first of those that come nearest to the resolution, unless the user has set one.
    void choosePrintMode(const WISHES& wishes)
    {
        const RESOLUTION wanted = wishes.resolution;
        const auto mode = std::ranges::find_if(options_.gadgets, [](const USERGUIGADGET& gadget) {
            return gadget.kind == UG_CHOICE && gadget.display == UGD_PRINT_MODE;
        });
        if (mode == options_.gadgets.end()) return;
        for (const std::string& setting : wishes.settings)
            if (setting.starts_with(mode->label + '=')) return;
        const auto place = static_cast<std::size_t>(mode - options_.gadgets.begin());
        const USERGUI before = options_;
        USERGUI best = before;
        double least = resolution().distanceTo(wanted);
        for (int choice = 0; least > 0 && choice < std::ssize(before.gadgets[place].choices); ++choice) {
            options_ = before;
            options_.gadgets[place].value = choice;
            if (const double distance = distanceOfOptions(wanted); distance < least) {
                least = distance;
                best = options_;
            }
        }
        options_ = best;
        store();
    }

    // For this answer the server loads the driver as it does for a job.
    RESOLUTION resolution() const
    {
        const auto profile =
            server_.askFor<TYPE_PAPERPROFILE>(KXLP_GET_NEW_DENSITY_LUT, one<TYPE_DBREQUEST>({.id = id_}));
        return {profile.x_resolution, profile.y_resolution};
    }

private:
    void chooseModel(const std::string& word)
    {
        for (USERGUIGADGET& gadget : options_.gadgets) {
            if (gadget.kind != UG_CHOICE || !holdsWord(gadget.label, "Printer model")) continue;
            const auto fits = [&](const std::string& model) { return holdsWord(model, word); };
            if (std::ranges::count_if(gadget.choices, fits) == 1)
                gadget.value = static_cast<int>(std::ranges::find_if(gadget.choices, fits) - gadget.choices.begin());
        }
    }
    double distanceOfOptions(RESOLUTION wanted)
    {
        try {
            update();
            store();
            return resolution().distanceTo(wanted);
        } catch (const SERVERERROR& error) {
            if (!error.code) throw;
            return HUGE_VAL;  // the driver refuses this print mode
        }
    }
    void update() { updateDriverOptions(server_, TYPE_MEDIASETUP, id_, options_); }
    void store()
    {
        server_.ask(KXLP_PUT_DRIVER_CUSTOM_DATA,
                    {PACKETITEM::make<TYPE_DBREQUEST>({.id = id_}), PACKETITEM::make<TYPE_USERGUI>(options_)});
    }

    SERVERCONNECTION& server_;
    const int id_;
    USERGUI options_;
};

// Gives the media set-up its options, and the resolution that they bring.
MEDIASETUP completeMedia(SERVERCONNECTION& server, int id, const OUTPUTDRIVERINFO& driver, const WISHES& wishes)
{
    MEDIAOPTIONS options(server, id);
    if (driver.flags & OUTPUTDRIVER_CUSTOM_DATA) options.choose(wishes);
    else if (!wishes.settings.empty()) throw SERVERERROR("The driver has no options");
    if (driver.flags & OUTPUTDRIVER_RESOLUTION) options.choosePrintMode(wishes);
    const RESOLUTION resolution = options.resolution();
    MEDIASETUP media = itemOf<TYPE_MEDIASETUP>(server, id);
    media.x_resolution = resolution.x;
    media.y_resolution = resolution.y;
    storeItem<TYPE_MEDIASETUP>(server, id, media);
    return media;
}

// Some drivers know neither papers nor print modes until their status monitor has fetched them from the printer.
MEDIASETUP completeMediaInTime(SERVERCONNECTION& server, int id, const OUTPUTDRIVERINFO& driver, const WISHES& wishes,
                               bool monitored)
{
    const auto end = std::chrono::steady_clock::now() + time_for_media_library;
    for (bool first = true;; first = false) {
        try {
            return completeMedia(server, id, driver, wishes);
        } catch (const SERVERERROR& error) {
            if (error.code == KXLP_ERR_PERMISSION) throw;
            const bool lacks_media = holdsWord(error.reasons, "media") || (!error.code && !wishes.settings.empty());
            if (!monitored || !lacks_media || std::chrono::steady_clock::now() > end) {
                if (error.reasons.empty()) throw;
                throw SERVERERROR("Nothing was added. " + driver.file_name + " says", 0, error.reasons);
            }
        }
        if (first) std::fprintf(stderr, "kxclient: waiting for %s to list its papers\n", wishes.address.c_str());
        std::this_thread::sleep_for(1s);
    }
}

// In the client's own installation it is the whole path, and the folder is there when this returns.
std::string hotFolder(const std::string& name)
{
    const SERVERVARIABLES& installation = *KXGetVariables();
    const std::filesystem::path folder = std::filesystem::path(installation.drop_dir) / MakeValidFilename(name);
    if (installation.root.empty()) return folder.string() + " of the server";
    std::error_code error;
    for (int tries = 0; tries < 500 && !std::filesystem::is_directory(installation.root / folder, error); ++tries)
        std::this_thread::sleep_for(20ms);
    return installation.root / folder;
}

}  // namespace

int addPrinter(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    const WISHES wishes = wishesIn(std::move(arguments));
    const OUTPUTDRIVERINFO driver = findDriver(server, wishes.driver);
    const COLOURWORD colours = coloursFor(driver, wishes.colours);
    for (const unsigned storage_class : {TYPE_DESTINATION, TYPE_PRINTER, TYPE_MEDIASETUP, TYPE_PAGESETUP})
        checkNameIsFree(server, storage_class, wishes.name);

    NEWITEMS items(server, wishes.name);
    const bool monitored = !wishes.address.empty() && driver.flags & OUTPUTDRIVER_STATUS_MONITOR;
    const DBASEFILEINFO destination = items.add<TYPE_DESTINATION>(destinationFor(server, items, wishes.address));
    const DBASEFILEINFO printer =
        items.add<TYPE_PRINTER>({.flags = PRINTER_ENABLED | (monitored ? PRINTER_STATUS_MONITOR : 0u),
                                 .destination_key = destination.key,
                                 .driver_file_name = driver.file_name});
    // Without an output profile it prints with the installation's profile for its colours.
    const RESOLUTION listed = listedResolution(driver, wishes.resolution);
    const DBASEFILEINFO paper =
        items.add<TYPE_MEDIASETUP>({.driver_file_name = driver.file_name,
                                    .x_resolution = listed.x,
                                    .y_resolution = listed.y,
                                    .colourspace = colours.colourspace,
                                    .screening_method = driver.flags & OUTPUTDRIVER_SCREENED ? usual_screening : 0});
    const MEDIASETUP media = completeMediaInTime(server, paper.id, driver, wishes, monitored);
    items.add<TYPE_PAGESETUP>(
        {.x_resolution = media.x_resolution,
         .colourspace = media.colourspace,
         .printer_key = printer.key,
         .options1 = media.cut_sheet_width > 0 ? ROTATION_AUTO << 6 : 0u,  // landscape pages lie upright on sheets
         .press_profile = "match/cmyk.icc",
         .rgb_profile = "monitors/sRGB.icc",
         .intent = 1,
         .options2 = OPTION2_COLOUR_MANAGEMENT | OPTION2_BLACK_POINT | OPTION2_FILENAME_OPTIONS | INPUT_DROP_FOLDER1,
         .y_resolution = media.y_resolution,
         .options3 = OPTION3_EMBEDDED_ICC,
         .media_key = paper.key});
    items.keep();

    std::printf("Added %s: %s, %s, %.0f x %.0f dpi\n", wishes.name.c_str(), driver.file_name.c_str(), colours.word,
                media.x_resolution, media.y_resolution);
    std::printf("It prints to %s\n", wishes.address.empty() ? "the prints folder" : wishes.address.c_str());
    std::printf("Drop files into %s\n", hotFolder(wishes.name).c_str());
    return 0;
}
