// Sets up a printer from what its driver says of itself.
#include "kxlib/colour/lists.h"
#include "kxlib/files/files.h"
#include "kxlib/items/job.h"
#include "kxlib/items/output.h"
#include "kxlib/items/setup.h"
#include "kxlib/output/paperprofile.h"
#include "kxlib/plugins/plugin_info.h"
#include "kxlib/plugins/printer_status.h"
#include "kxlib/system/start.h"
#include "programs/kxclient/settings.h"

#include <QRegularExpression>
#include <algorithm>
#include <cmath>
#include <filesystem>
#include <functional>
#include <optional>
#include <sstream>
#include <thread>

namespace {

using namespace std::chrono_literals;

constexpr int usual_screening = 7;
constexpr auto time_for_next_paper = 20s, time_between_news = 10s;

struct RESOLUTION {
    double x = 0, y = 0;
    double distanceTo(RESOLUTION other) const
    {
        return std::abs(std::log(x / other.x)) + std::abs(std::log(y / other.y));
    }
};

constexpr RESOLUTION usual_resolution{600, 600};  // of a fair print; below it is a draft

struct WISHES {
    std::string name, model, address, driver, colours;
    ARGUMENTS settings;
    std::optional<RESOLUTION> resolution;
};

WISHES wishesIn(ARGUMENTS arguments)
{
    WISHES wishes{.driver = takeOption(arguments, "--driver"), .colours = takeOption(arguments, "--colours")};
    while (std::ranges::count(arguments, "--set") > 0) wishes.settings.push_back(takeOption(arguments, "--set"));
    if (const std::string dpi = takeOption(arguments, "--resolution"); !dpi.empty()) {
        const std::size_t times = dpi.find('x');
        const double x = number(dpi.substr(0, times), "resolution");
        const double y = times == std::string::npos ? x : number(dpi.substr(times + 1), "resolution");
        if (x == 0 || y == 0) throw USAGEERROR("\"" + dpi + "\" is no resolution");
        wishes.resolution = RESOLUTION{x, y};
    }
    if (arguments.size() < 2 || arguments.size() > 3)
        throw USAGEERROR("A name and a model are needed, and at most an address beside them");
    wishes.name = arguments[0];
    wishes.model = arguments[1];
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

// Whether the text names the model, by all words of it. Some drivers write "iPF83x" and "SC-F63xx" for a series.
bool names(const std::string& text, const std::string& model)
{
    const auto isNamed = [&](const QString& word) {
        std::string name = word.toStdString();
        for (std::size_t digits = 0; digits < 3 && digits < name.size(); ++digits) {
            if (holdsWord(text, name)) return true;
            name[name.size() - 1 - digits] = 'x';
        }
        return false;
    };
    const QStringList words = QString::fromStdString(model).split(' ', Qt::SkipEmptyParts);
    return !words.isEmpty() && std::ranges::all_of(words, isNamed);
}

struct CHOSENDRIVER {
    OUTPUTDRIVERINFO info;
    std::vector<PLUGINENTRY> others = {};  // which fit the model as well
};

// Many models have two drivers. The one for which the server screens the page needs least from the printer's maker.
CHOSENDRIVER findDriver(SERVERCONNECTION& server, const WISHES& wishes)
{
    std::vector<PLUGINENTRY> drivers =
        server.askForAll<TYPE_PLUGINENTRY>(KXLP_LIST_PLUGINS, one<TYPE_PLUGINREQUEST>({.kind = TYPE_OUTPUTDRIVERINFO}));
    const auto isFile = [&](const std::string& name) {
        return
            [&name](const PLUGINENTRY& driver) { return driver.file_name == name || driver.file_name == name + ".so"; };
    };
    if (const auto file = std::ranges::find_if(drivers, isFile(wishes.model)); file != drivers.end())
        return {describeDriver(server, file->file_name)};
    if (!wishes.driver.empty()) std::erase_if(drivers, std::not_fn(isFile(wishes.driver)));
    if (drivers.empty())
        throw SERVERERROR("There is no driver " + wishes.driver + "; `kxclient plugins drivers` lists them");
    std::erase_if(drivers, [&](const PLUGINENTRY& driver) { return !names(driver.text, wishes.model); });
    if (drivers.empty())
        throw SERVERERROR("No driver fits \"" + wishes.model + "\"; `kxclient plugins drivers` lists them all");
    if (drivers.size() == 1) return {describeDriver(server, drivers[0].file_name)};

    std::vector<OUTPUTDRIVERINFO> screened;
    for (const PLUGINENTRY& driver : drivers)
        if (OUTPUTDRIVERINFO info = describeDriver(server, driver.file_name); info.flags & OUTPUTDRIVER_SCREENED)
            screened.push_back(std::move(info));
    if (screened.size() != 1) {
        std::string text = "Several drivers fit \"" + wishes.model + "\"; choose one with --driver:";
        for (const PLUGINENTRY& driver : drivers) text += "\n    " + driver.file_name + "  " + driver.text;
        throw SERVERERROR(text);
    }
    std::erase_if(drivers, isFile(screened[0].file_name));
    return {std::move(screened[0]), std::move(drivers)};
}

struct COLOURWORD {
    SERVER_COLOURSPACE colourspace;
    const char* word;
};
constexpr COLOURWORD colour_words[] = {
    {CS_CMYK, "cmyk"},       {CS_RGB, "rgb"}, {CS_GREY, "grey"}, {CS_BLACK, "black"}, {CS_CMYKNCOLOUR, "extended"},
    {CS_NCOLOUR, "ncolour"},
};

// The colour spaces to try. Without a wish: RGB first where a printer that does its own screening lists it before CMYK,
// else CMYK; the other one follows, since an option such as white ink may exist in one of them only.
std::vector<COLOURWORD> coloursFor(const OUTPUTDRIVERINFO& driver, const std::string& wanted)
{
    const auto place = [&](SERVER_COLOURSPACE colourspace) {
        return std::ranges::find(driver.colourspaces, colourspace);
    };
    std::vector<COLOURWORD> offered;
    std::ranges::copy_if(colour_words, std::back_inserter(offered),
                         [&](const COLOURWORD& row) { return place(row.colourspace) != driver.colourspaces.end(); });
    if (wanted.empty() && !offered.empty()) {
        if (!(driver.flags & OUTPUTDRIVER_SCREENED) && place(CS_RGB) < place(CS_CMYK))
            std::ranges::stable_partition(offered, [](const COLOURWORD& row) { return row.colourspace == CS_RGB; });
        std::vector<COLOURWORD> usual;
        std::ranges::copy_if(offered, std::back_inserter(usual), [](const COLOURWORD& row) {
            return row.colourspace == CS_RGB || row.colourspace == CS_CMYK;
        });
        return usual.empty() ? std::vector{offered[0]} : usual;
    }
    for (const COLOURWORD& row : offered)
        if (wanted == row.word) return {row};
    throw SERVERERROR("The driver's colours can't be \"" + wanted + "\"; they can be " +
                      joined(offered, " | ", &COLOURWORD::word));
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

// What the driver makes of its options.
struct OUTCOME {
    PAPERPROFILE inks;
    std::vector<std::string> missing_files;
    RESOLUTION resolution() const { return {inks.x_resolution, inks.y_resolution}; }
};

// The driver options of a stored media set-up. What the driver refuses is thrown.
class MEDIAOPTIONS {
public:
    MEDIAOPTIONS(SERVERCONNECTION& server, int media_id) : server_(server), id_(media_id) {}

    // The driver's defaults for the model that the user has named, then what he has set. A sentence for each choice
    // that the driver has changed.
    std::vector<std::string> choose(const WISHES& wishes, SERVER_COLOURSPACE colourspace)
    {
        colourspace_ = colourspace;
        options_ =
            server_.askFor<TYPE_USERGUI>(KXLP_GET_NEW_DRIVER_CUSTOM_DATA, one<TYPE_PLUGINREQUEST>({.item_id = id_}));
        chooseModel(wishes.model);
        update();
        std::vector<SETTINGWISH> set;
        for (const std::string& setting : wishes.settings) {
            set.push_back(assign(setting));
            update();
        }
        store();
        return unfulfilled(set, options_);
    }

    // The first of those that come nearest to the resolution, unless the user has set one. Without a resolution the
    // driver's own mode stays, but for a draft, which is coarser than usual.
    void choosePrintMode(const WISHES& wishes)
    {
        const RESOLUTION wanted = wishes.resolution.value_or(usual_resolution), present = outcome().resolution();
        if (!wishes.resolution && present.x >= wanted.x && present.y >= wanted.y) return;
        const auto mode = std::ranges::find_if(options_.gadgets, [](const USERGUIGADGET& gadget) {
            return gadget.kind == UG_CHOICE && gadget.display == UGD_PRINT_MODE;
        });
        if (mode == options_.gadgets.end()) return;
        for (const std::string& setting : wishes.settings)
            if (setting.starts_with(mode->label + '=')) return;
        const auto place = static_cast<std::size_t>(mode - options_.gadgets.begin());
        const USERGUI before = options_;
        USERGUI best = before;
        double least = present.distanceTo(wanted);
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
    OUTCOME outcome()
    {
        OUTCOME outcome;
        for (const PACKETITEM& item : server_.ask(KXLP_GET_NEW_DENSITY_LUT, one<TYPE_DBREQUEST>({.id = id_}))) {
            if (const PAPERPROFILE* const profile = item.get<TYPE_PAPERPROFILE>()) outcome.inks = *profile;
            if (const LOGMESSAGE* const file = item.get<TYPE_LOGMESSAGE>())
                outcome.missing_files.push_back(plain(file->text));
        }
        return outcome;
    }

    // The options that tell which inks are in the printer, as --set takes them.
    std::string inkSets() const
    {
        std::string text;
        for (const USERGUIGADGET& gadget : options_.gadgets) {
            if (gadget.kind != UG_CHOICE || !gadget.label.starts_with("Ink")) continue;
            text += "\n    --set '" + gadget.label + "=" + joined(gadget.choices, " | ") + '\'';
        }
        return text;
    }

    // Those that have come from the printer.
    std::size_t papers() const
    {
        const auto papers = std::ranges::find_if(options_.gadgets, [](const USERGUIGADGET& gadget) {
            return gadget.flags & GADGET_MAINTAINED && holdsWord(gadget.label, "Paper type");
        });
        return papers == options_.gadgets.end() ? 0 : papers->choices.size();
    }

private:
    SETTINGWISH assign(const std::string& setting)
    {
        try {
            return assignSetting(options_, setting);
        } catch (const SERVERERROR&) {
            store();
            outcome();  // a printer whose papers are missing has few options yet, and says so here
            throw;
        }
    }
    void chooseModel(const std::string& model)
    {
        for (USERGUIGADGET& gadget : options_.gadgets) {
            if (gadget.kind != UG_CHOICE || !holdsWord(gadget.label, "Printer model")) continue;
            const auto fits = [&](const std::string& choice) { return names(choice, model); };
            if (std::ranges::count_if(gadget.choices, fits) == 1)
                gadget.value = static_cast<int>(std::ranges::find_if(gadget.choices, fits) - gadget.choices.begin());
        }
    }
    double distanceOfOptions(RESOLUTION wanted)
    {
        try {
            update();
            store();
            return outcome().resolution().distanceTo(wanted);
        } catch (const SERVERERROR& error) {
            if (!error.code) throw;
            return HUGE_VAL;  // the driver refuses this print mode
        }
    }
    void update() { updateDriverOptions(server_, id_, colourspace_, options_); }
    void store()
    {
        options_ =
            server_.askFor<TYPE_USERGUI>(KXLP_PUT_DRIVER_CUSTOM_DATA, {PACKETITEM::make<TYPE_DBREQUEST>({.id = id_}),
                                                                       PACKETITEM::make<TYPE_USERGUI>(options_)});
    }

    SERVERCONNECTION& server_;
    const int id_;
    SERVER_COLOURSPACE colourspace_ = CS_CMYK;
    USERGUI options_;
};

// The colours of the output profile that the printer's inks need; empty where the general profiles will do.
std::vector<CMYKCOLOUR> coloursOfOwnProfile(SERVER_COLOURSPACE colourspace, const PAPERPROFILE& inks)
{
    if (colourspace != CS_CMYKNCOLOUR && colourspace != CS_NCOLOUR) return {};
    std::optional<PAPERPROFILE> channels = inks;
    if (colourspace == CS_CMYKNCOLOUR)
        channels = defaultColourspacePaperProfileFromPagesetup({.colourspace = colourspace}, 8, 256, &inks);
    if (!channels) return {};
    std::erase_if(channels->bands, [](const PAPERPROFILEBAND& band) { return isCoating(band.band_type); });
    return PaperprofileToColourList(*channels);
}

struct COMPLETEDMEDIA {
    MEDIASETUP media;
    const char* colours = "";
    std::size_t papers = 0;  // of which the printer offers so many; 0: the driver has its own
    std::vector<std::string> missing_files = {};
    std::vector<CMYKCOLOUR> profile_colours = {};  // empty: it needs no profile of the user's
};

// Gives the media set-up the first of the colour spaces in which the driver takes all of the user's choices, its
// options, and the resolution that they bring.
COMPLETEDMEDIA completeMedia(SERVERCONNECTION& server, int id, const OUTPUTDRIVERINFO& driver,
                             const std::vector<COLOURWORD>& colours, const WISHES& wishes)
{
    MEDIAOPTIONS options(server, id);
    if (!(driver.flags & OUTPUTDRIVER_CUSTOM_DATA) && !wishes.settings.empty())
        throw SERVERERROR("The driver has no options");
    std::string refusal;
    const auto takesChoices = [&](const COLOURWORD& word) {
        changeItem<TYPE_MEDIASETUP>(server, id, [&](MEDIASETUP& media) { media.colourspace = word.colourspace; });
        if (!(driver.flags & OUTPUTDRIVER_CUSTOM_DATA)) return true;
        try {
            const std::vector<std::string> refused = options.choose(wishes, word.colourspace);
            if (!refused.empty()) refusal = refused[0];
            return refused.empty();
        } catch (const SERVERERROR& error) {
            if (error.code) throw;
            refusal = error.what();  // the options of this colour space lack the choice
            return false;
        }
    };
    const auto chosen = std::ranges::find_if(colours, takesChoices);
    if (chosen == colours.end()) {
        std::string text = "Nothing was added. " + refusal;
        const std::vector<COLOURWORD> all = coloursFor(driver, "");
        const auto other = wishes.colours.empty() ? all.end() : std::ranges::find_if(all, takesChoices);
        if (other != all.end()) text += std::string("; --colours ") + other->word + " allows it";
        throw SERVERERROR(text);
    }
    if (driver.flags & OUTPUTDRIVER_RESOLUTION) options.choosePrintMode(wishes);
    const OUTCOME outcome = options.outcome();
    COMPLETEDMEDIA done{.colours = chosen->word,
                        .papers = options.papers(),
                        .missing_files = outcome.missing_files,
                        .profile_colours = coloursOfOwnProfile(chosen->colourspace, outcome.inks)};
    constexpr std::size_t cmyk = 4;
    if (chosen->colourspace == CS_CMYKNCOLOUR && done.profile_colours.size() == cmyk)
        throw SERVERERROR("Nothing was added. With these options the printer has no colour inks beyond CMYK" +
                          options.inkSets());
    changeItem<TYPE_MEDIASETUP>(server, id, [&](MEDIASETUP& media) {
        media.x_resolution = outcome.resolution().x;
        media.y_resolution = outcome.resolution().y;
        done.media = media;
    });
    return done;
}

// Some drivers know neither papers nor print modes until their status monitor has fetched them from the printer. While
// they come, the driver's reasons go on changing.
COMPLETEDMEDIA completeMediaInTime(SERVERCONNECTION& server, int id, const OUTPUTDRIVERINFO& driver,
                                   const std::vector<COLOURWORD>& colours, const WISHES& wishes, bool monitored)
{
    std::string reasons;
    auto end = std::chrono::steady_clock::now(), next_news = end + time_between_news;
    for (;; std::this_thread::sleep_for(1s)) {
        try {
            return completeMedia(server, id, driver, colours, wishes);
        } catch (const SERVERERROR& error) {
            if (error.code == KXLP_ERR_PERMISSION || error.reasons.empty()) throw;
            const auto now = std::chrono::steady_clock::now();
            if (monitored && holdsWord(error.reasons, "media") && error.reasons != reasons) {
                if (reasons.empty())
                    std::fprintf(stderr, "kxclient: waiting for %s to list its papers\n", wishes.address.c_str());
                reasons = error.reasons;
                end = now + time_for_next_paper;
            }
            if (now >= end) throw SERVERERROR("Nothing was added. " + driver.file_name + " says", 0, error.reasons);
            if (now >= next_news) {
                std::istringstream lines(reasons);
                std::string first;  // it counts the papers
                std::getline(lines >> std::ws, first);
                std::fprintf(stderr, "kxclient: %s\n", first.c_str());
                next_news = now + time_between_news;
            }
        }
    }
}

// Printers of one model can have papers of their own. Where the options tell them apart by their serial numbers, the
// new set-up gets the papers of its printer, as soon as that has told its number and listed them.
void chooseOwnPapers(SERVERCONNECTION& server, int media_id, int printer_id)
{
    constexpr const char* label = "Serial Number";
    USERGUI options = server.askFor<TYPE_USERGUI>(KXLP_GET_DRIVER_CUSTOM_DATA, one<TYPE_DBREQUEST>({.id = media_id}));
    const auto numbers = std::ranges::find(options.gadgets, label, &USERGUIGADGET::label);
    if (numbers == options.gadgets.end() || numbers->kind != UG_CHOICE || numbers->value != 0) return;
    for (const PRINTERSTATUS& status :
         server.askForAll<TYPE_PRINTERSTATUS>(KXLP_GET_PRINTER_STATUS, one<TYPE_DBREQUEST>({.id = printer_id})))
        for (const PRINTERSTATUSLINE& line : status.infos)
            for (std::size_t i = 1; i < numbers->choices.size(); ++i)
                if (line.text == label + (" : " + numbers->choices[i])) numbers->value = static_cast<int>(i);
    if (numbers->value == 0) return;
    try {
        server.ask(KXLP_PUT_DRIVER_CUSTOM_DATA,
                   {PACKETITEM::make<TYPE_DBREQUEST>({.id = media_id}), PACKETITEM::make<TYPE_USERGUI>(options)});
    } catch (const SERVERERROR& error) {
        if (error.code != KXLP_ERR_SETTINGS_REFUSED) throw;  // else the user has chosen another printer's paper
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
    const auto [driver, other_drivers] = findDriver(server, wishes);
    const std::vector<COLOURWORD> colours = coloursFor(driver, wishes.colours);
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
    const RESOLUTION listed = listedResolution(driver, wishes.resolution.value_or(usual_resolution));
    const DBASEFILEINFO paper =
        items.add<TYPE_MEDIASETUP>({.driver_file_name = driver.file_name,
                                    .x_resolution = listed.x,
                                    .y_resolution = listed.y,
                                    .colourspace = colours.at(0).colourspace,
                                    .screening_method = driver.flags & OUTPUTDRIVER_SCREENED ? usual_screening : 0});
    const auto [media, colour_word, papers, missing_files, profile_colours] =
        completeMediaInTime(server, paper.id, driver, colours, wishes, monitored);
    if (monitored && driver.flags & OUTPUTDRIVER_CUSTOM_DATA) chooseOwnPapers(server, paper.id, printer.id);
    items.add<TYPE_PAGESETUP>(
        {.x_resolution = media.x_resolution,
         .colourspace = media.colourspace,
         .printer_key = printer.key,
         .press_profile = "match/cmyk.icc",
         .rgb_profile = "monitors/sRGB.icc",
         .intent = 1,
         .options2 = OPTION2_COLOUR_MANAGEMENT | OPTION2_BLACK_POINT | OPTION2_FILENAME_OPTIONS | INPUT_DROP_FOLDER1,
         .y_resolution = media.y_resolution,
         .options3 = OPTION3_EMBEDDED_ICC,
         .media_key = paper.key});
    items.keep();

    std::printf("Added %s: %s, %s, %.0f x %.0f dpi\n", wishes.name.c_str(), driver.file_name.c_str(), colour_word,
                media.x_resolution, media.y_resolution);
    std::printf("It prints to %s\n", wishes.address.empty() ? "the prints folder" : wishes.address.c_str());
    if (monitored && papers > 0)
        std::printf("It has %zu papers; `kxclient settings media '%s'` lists and chooses them\n", papers,
                    wishes.name.c_str());
    for (const std::string& file : missing_files)
        std::printf("%s is missing; get it from the printer's maker, or jobs may fail\n", file.c_str());
    if (!profile_colours.empty())
        std::printf("It prints once it has a profile with %zu channels (%s):\n"
                    "    kxclient set media '%s' output_profile=printers/NAME.icc\n",
                    profile_colours.size(), joined(profile_colours, ", ", &CMYKCOLOUR::name).c_str(),
                    wishes.name.c_str());
    for (const PLUGINENTRY& other : other_drivers)
        std::printf("The model's other driver, %s, is chosen with --driver\n", other.file_name.c_str());
    std::printf("Drop files into %s\n", hotFolder(wishes.name).c_str());
    return 0;
}
