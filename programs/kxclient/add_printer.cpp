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
#include "kxlib/system/units.h"
#include "kxlib/usergui/papers.h"
#include "kxlib/plugins/model_names.h"
#include "programs/kxclient/settings.h"

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <functional>
#include <optional>
#include <set>
#include <sstream>
#include <thread>

namespace {

using namespace std::chrono_literals;

constexpr int usual_screening = 7;
// A printer that is busy is asked for its papers again after a minute.
constexpr auto time_to_answer = 20s, time_for_next_paper = 90s, time_between_news = 10s;
constexpr auto time_for_first_status = 10s;

struct RESOLUTION {
    double x = 0, y = 0;
    double distanceTo(RESOLUTION other) const
    {
        return std::abs(std::log(x / other.x)) + std::abs(std::log(y / other.y));
    }
};

constexpr RESOLUTION usual_resolution{600, 600};

struct WISHES {
    std::string name, model, address, driver, colours;
    ARGUMENTS settings;
    std::optional<RESOLUTION> resolution;
    std::string serial_number = {};  // the printer's own, once its papers are there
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
        throw USAGEERROR(
            "A name, a model and at most an address are needed; a model of several words stands in quotes");
    wishes.name = arguments[0];
    wishes.model = arguments[1];
    if (arguments.size() > 2) wishes.address = arguments[2];
    return wishes;
}

// ---- the driver

struct CHOSENDRIVER {
    OUTPUTDRIVERINFO info;
    std::optional<DRIVERMODEL> model = {};       // none: the user has named the driver's file
    std::vector<DRIVERMODEL> other_widths = {};  // models that the name fits as well
    std::vector<std::string> other_files = {};   // drivers of the same model
    std::vector<OUTPUTDRIVERINFO> all = {};
};

void refuseUnknownModel(const std::vector<OUTPUTDRIVERINFO>& drivers, const std::string& typed)
{
    const std::vector<std::string> like = namesLike(drivers, typed);
    throw SERVERERROR("There is no driver for \"" + typed + "\"" +
                      (like.empty() ? "; `bin/kxclient plugins drivers` lists them all"
                                    : ". These are like it:\n    " + joined(like, "\n    ")));
}

// Many models have two drivers. The one for which the server screens the page needs least from the printer's maker; of
// several, the one that was made for the fewest models.
CHOSENDRIVER findDriver(SERVERCONNECTION& server, const WISHES& wishes)
{
    std::vector<OUTPUTDRIVERINFO> drivers = server.askForAll<TYPE_OUTPUTDRIVERINFO>(
        KXLP_GET_PLUGIN_INFO, one<TYPE_PLUGINREQUEST>({.kind = TYPE_OUTPUTDRIVERINFO}));
    const auto isFile = [](const std::string& name) {
        return [&name](const OUTPUTDRIVERINFO& driver) {
            return driver.file_name == name || driver.file_name == name + ".so";
        };
    };
    if (const auto file = std::ranges::find_if(drivers, isFile(wishes.model)); file != drivers.end())
        return {std::move(*file)};
    const std::vector<OUTPUTDRIVERINFO> all = drivers;
    if (!wishes.driver.empty()) std::erase_if(drivers, std::not_fn(isFile(wishes.driver)));
    if (drivers.empty())
        throw SERVERERROR("There is no driver " + wishes.driver + "; `bin/kxclient plugins drivers` lists them");
    const std::vector<DRIVEROFMODEL> found = modelsNamed(drivers, wishes.model);
    if (found.empty()) refuseUnknownModel(drivers, wishes.model);

    const auto rank = [](const DRIVEROFMODEL& each) {
        const bool server_screens = each.driver->flags & OUTPUTDRIVER_SCREENED;
        return std::pair(!server_screens, each.driver->models.size());
    };
    const DRIVEROFMODEL best = *std::ranges::min_element(found, {}, rank);
    const auto isOther = [&](const DRIVEROFMODEL& each) {
        return !isSameButForWidth(each.model->name, best.model->name);
    };
    if (std::ranges::any_of(found, isOther)) {
        std::set<std::string> names;
        for (const DRIVEROFMODEL& each : found) names.insert(each.model->name);
        throw SERVERERROR("Several models are named \"" + wishes.model + "\":\n    " + joined(names, "\n    "));
    }
    CHOSENDRIVER chosen{.info = *best.driver, .model = *best.model, .all = all};
    for (const DRIVEROFMODEL& other : found) {
        if (other.driver == best.driver && other.model != best.model) chosen.other_widths.push_back(*other.model);
        if (other.driver != best.driver) chosen.other_files.push_back(other.driver->file_name);
    }
    return chosen;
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

// Items of one name. The server removes them again unless they are kept, also when the user ends this program.
class NEWITEMS {
public:
    NEWITEMS(SERVERCONNECTION& server, std::string name) : server_(server), name_(std::move(name))
    {
        server_.ask(KXLP_BEGIN_TRIAL);
    }
    NEWITEMS(const NEWITEMS&) = delete;
    ~NEWITEMS()
    {
        try {
            if (!kept_) server_.ask(KXLP_END_TRIAL, one<TYPE_DBREQUEST>({.value = 0}));
        } catch (const SERVERERROR&) {  // the connection has ended, and the trial with it
        }
    }

    template <unsigned Type> DBASEFILEINFO add(ItemOf<Type> item, const char* suffix = "")
    {
        return storeNew(server_, name_ + suffix, PACKETITEM::make<Type>(std::move(item)));
    }
    void keep()
    {
        server_.ask(KXLP_END_TRIAL, one<TYPE_DBREQUEST>({.value = 1}));
        kept_ = true;
    }

private:
    SERVERCONNECTION& server_;
    const std::string name_;
    bool kept_ = false;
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
    MEDIAOPTIONS(SERVERCONNECTION& server, int media_id, const CHOSENDRIVER& driver)
        : server_(server), id_(media_id), driver_(driver)
    {
    }

    // The driver's defaults for the model, then what the user has set, and the print mode for his resolution. The
    // answer has a sentence for each choice that the driver has changed.
    std::vector<std::string> choose(const WISHES& wishes, SERVER_COLOURSPACE colourspace)
    {
        beginWithModel(wishes, colourspace);
        USERGUIGADGET* const numbers = optionWithId(driver_.info.serial_option);
        if (numbers && !wishes.serial_number.empty()) {
            numbers->value = int(std::ranges::find(numbers->choices, wishes.serial_number) - numbers->choices.begin());
            updateDriverOptions(server_, id_, colourspace_, options_);
        }
        std::vector<SETTINGWISH> set;
        for (const std::string& setting : wishes.settings) {
            if (lacksPapers() && !choosesModel(setting)) break;  // another model may have some
            set.push_back(assignSetting(options_, setting));
            updateDriverOptions(server_, id_, colourspace_, options_);
        }
        if (!lacksPapers() && driver_.info.flags & OUTPUTDRIVER_RESOLUTION && !hasSetPrintMode(set))
            choosePrintMode(wishes);
        store();
        return unfulfilled(set, options_);
    }

    // The driver's defaults for the model.
    void beginWithModel(const WISHES& wishes, SERVER_COLOURSPACE colourspace)
    {
        colourspace_ = colourspace;
        options_ =
            server_.askFor<TYPE_USERGUI>(KXLP_GET_NEW_DRIVER_CUSTOM_DATA, one<TYPE_PLUGINREQUEST>({.item_id = id_}));
        if (USERGUIGADGET* const model = optionWithId(driver_.info.model_option); model && driver_.model)
            if (driver_.model->choice >= 0) model->value = driver_.model->choice;
        for (const std::string& setting : wishes.settings)
            if (choosesModel(setting)) assignSetting(options_, setting);
        updateDriverOptions(server_, id_, colourspace_, options_);
    }

    void store()
    {
        options_ =
            server_.askFor<TYPE_USERGUI>(KXLP_PUT_DRIVER_CUSTOM_DATA, {PACKETITEM::make<TYPE_DBREQUEST>({.id = id_}),
                                                                       PACKETITEM::make<TYPE_USERGUI>(options_)});
    }

    // Whether the papers on offer are those of the printer with that serial number.
    bool hasPapersOf(const std::string& serial_number)
    {
        if (const USERGUIGADGET* const numbers = optionWithId(driver_.info.serial_option))
            return !serial_number.empty() && std::ranges::count(numbers->choices, serial_number) > 0;
        const USERGUIGADGET* const paper = optionWithId(driver_.info.paper_option);
        return !paper || !(paper->flags & GADGET_OTHERS_PAPERS);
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

    // Some printers list their papers themselves.
    std::size_t papers()
    {
        const USERGUIGADGET* const paper = optionWithId(driver_.info.paper_option);
        return paper ? paper->choices.size() : 0;
    }
    bool lacksPapers() { return driver_.info.paper_option >= 0 && papers() == 0; }

    // The options that choose the inks and a model, as --set takes them.
    std::string inkSets()
    {
        const USERGUIGADGET* const inks = optionWithId(driver_.info.ink_option);
        return inks ? '\'' + inks->label + '=' + joined(inks->choices, " | ") + '\'' : "";
    }
    std::string settingOf(const DRIVERMODEL& model)
    {
        const USERGUIGADGET* const option = optionWithId(driver_.info.model_option);
        return option ? '\'' + option->label + '=' + option->choices.at(std::size_t(model.choice)) + '\'' : "";
    }

    // The name of the chosen sheet size; empty where the driver has no option for it.
    std::string sheetSize() const
    {
        const auto size = std::ranges::find(options_.gadgets, UGD_SHEET_SIZE, &USERGUIGADGET::display);
        return size == options_.gadgets.end() ? "" : size->choices.at(std::size_t(size->value));
    }

    // The name of the model that is stored; the driver's own where it has no option for it.
    std::string model()
    {
        const USERGUIGADGET* const option = optionWithId(driver_.info.model_option);
        const auto isStored = [&](const DRIVERMODEL& model) { return !option || model.choice == option->value; };
        if (driver_.model && isStored(*driver_.model)) return driver_.model->name;
        const auto stored = std::ranges::find_if(driver_.info.models, isStored);
        const bool is_certain = option || driver_.info.models.size() == 1;
        return is_certain && stored != driver_.info.models.end() ? stored->name : driver_.info.file_name;
    }

private:
    USERGUIGADGET* optionWithId(int id)
    {
        const auto option = std::ranges::find_if(options_.gadgets, [&](const USERGUIGADGET& gadget) {
            return id >= 0 && gadget.id == static_cast<unsigned>(id);
        });
        return option == options_.gadgets.end() ? nullptr : &*option;
    }
    bool choosesModel(const std::string& setting)
    {
        const USERGUIGADGET* const model = optionWithId(driver_.info.model_option);
        return model && readsAs(model->label, setting.substr(0, setting.find('=')), true);
    }
    bool hasSetPrintMode(const std::vector<SETTINGWISH>& set) const
    {
        return std::ranges::any_of(options_.gadgets, [&](const USERGUIGADGET& gadget) {
            return gadget.display == UGD_PRINT_MODE && std::ranges::count(set, gadget.id, &SETTINGWISH::gadget) > 0;
        });
    }
    void choosePrintMode(const WISHES& wishes)
    {
        const RESOLUTION wanted = wishes.resolution.value_or(RESOLUTION());
        const MEDIASETUP media{.driver_file_name = driver_.info.file_name,
                               .x_resolution = wanted.x,
                               .y_resolution = wanted.y,
                               .colourspace = colourspace_};
        const DBREQUEST request{.id = id_, .value = static_cast<int>(colourspace_)};
        options_ =
            server_.askFor<TYPE_USERGUI>(KXLP_UPDATE_DRIVER_CUSTOM_DATA, {PACKETITEM::make<TYPE_DBREQUEST>(request),
                                                                          PACKETITEM::make<TYPE_USERGUI>(options_),
                                                                          PACKETITEM::make<TYPE_MEDIASETUP>(media)});
    }

    SERVERCONNECTION& server_;
    const int id_;
    const CHOSENDRIVER& driver_;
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
    std::string model;
    std::vector<std::string> other_widths = {};  // the settings that make it another one
    std::size_t papers = 0;                      // of which the printer or the driver offers so many
    std::string sheet_size = {};
    std::vector<std::string> missing_files = {};
    std::vector<CMYKCOLOUR> profile_colours = {};  // empty: it needs no profile of the user's
};

// Gives the media set-up the first of the colour spaces in which the driver takes all of the user's choices, its
// options, and the resolution that they bring. Without the printer's papers nothing comes back.
std::optional<COMPLETEDMEDIA> completeMedia(SERVERCONNECTION& server, int id, const CHOSENDRIVER& driver,
                                            const std::vector<COLOURWORD>& colours, const WISHES& wishes)
{
    MEDIAOPTIONS options(server, id, driver);
    const bool has_options = driver.info.flags & OUTPUTDRIVER_CUSTOM_DATA;
    if (!has_options && !wishes.settings.empty()) throw SERVERERROR("The driver has no options");
    std::string refusal;
    const auto takesChoices = [&](const COLOURWORD& word) {
        changeItem<TYPE_MEDIASETUP>(server, id, [&](MEDIASETUP& media) { media.colourspace = word.colourspace; });
        if (!has_options) return true;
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
        const std::vector<COLOURWORD> all = coloursFor(driver.info, "");
        const auto other = wishes.colours.empty() ? all.end() : std::ranges::find_if(all, takesChoices);
        if (other != all.end()) text += std::string("; --colours ") + other->word + " allows it";
        throw SERVERERROR(text);
    }
    if (has_options && options.lacksPapers()) return std::nullopt;
    const OUTCOME outcome = options.outcome();
    COMPLETEDMEDIA done{.colours = chosen->word,
                        .model = options.model(),
                        .papers = options.papers(),
                        .sheet_size = options.sheetSize(),
                        .missing_files = outcome.missing_files,
                        .profile_colours = coloursOfOwnProfile(chosen->colourspace, outcome.inks)};
    for (const DRIVERMODEL& other : driver.other_widths) done.other_widths.push_back(options.settingOf(other));
    constexpr std::size_t cmyk = 4;
    if (chosen->colourspace == CS_CMYKNCOLOUR && done.profile_colours.size() == cmyk)
        throw SERVERERROR(
            "Nothing was added. With these options the printer has no colour inks beyond CMYK\n    --set " +
            options.inkSets());
    changeItem<TYPE_MEDIASETUP>(server, id, [&](MEDIASETUP& media) {
        media.x_resolution = outcome.resolution().x;
        media.y_resolution = outcome.resolution().y;
        done.media = media;
    });
    return done;
}

// ---- the printer itself

// Empty if the printer takes a connection now, else what is wrong.
std::string whyUnreachable(SERVERCONNECTION& server, int destination_id)
{
    return server.askFor<TYPE_PATHENTRY>(KXLP_TEST_DESTINATION, one<TYPE_DBREQUEST>({.id = destination_id})).path;
}

struct NEWPRINTER {
    DBASEFILEINFO printer, destination;
    bool monitored = false;
};

// The monitor fetches the papers of the model that is stored, so that one comes first.
void beginMonitoring(SERVERCONNECTION& server, int printer_id, int media_id, const CHOSENDRIVER& driver,
                     const COLOURWORD& colours, const WISHES& wishes)
{
    if (driver.info.paper_option >= 0) {
        MEDIAOPTIONS options(server, media_id, driver);
        options.beginWithModel(wishes, colours.colourspace);
        options.store();
    }
    changeItem<TYPE_PRINTER>(server, printer_id, [](PRINTER& printer) { printer.flags |= PRINTER_STATUS_MONITOR; });
}

// What the printer has told of itself, if it has by now. Another model than the named one is refused, but not a name
// that no driver knows, as printers don't always call themselves by the one that stands on them.
std::optional<PRINTERSTATUS> statusOfRightModel(SERVERCONNECTION& server, const CHOSENDRIVER& driver,
                                                const WISHES& wishes, const NEWPRINTER& items)
{
    const std::vector<PRINTERSTATUS> told =
        server.askForAll<TYPE_PRINTERSTATUS>(KXLP_GET_PRINTER_STATUS, one<TYPE_DBREQUEST>({.id = items.printer.id}));
    if (told.empty()) return std::nullopt;
    if (driver.model && !isNameOf(told[0].model, *driver.model, driver.info) &&
        !modelsNamed(driver.all, told[0].model).empty())
        throw SERVERERROR("Nothing was added. The printer at " + wishes.address + " is no " + driver.model->name +
                          "; it calls itself " + plain(told[0].model));
    return told[0];
}

// False: the printer has told nothing in time; some never do.
bool waitForStatus(SERVERCONNECTION& server, const CHOSENDRIVER& driver, const WISHES& wishes, const NEWPRINTER& items)
{
    const auto end = std::chrono::steady_clock::now() + time_for_first_status;
    for (bool told = false; !statusOfRightModel(server, driver, wishes, items); std::this_thread::sleep_for(200ms)) {
        if (std::chrono::steady_clock::now() >= end) return false;
        if (!std::exchange(told, true))
            std::fprintf(stderr, "kxclient: asking %s for its status\n", wishes.address.c_str());
    }
    return true;
}

// Waits until the printer has handed out its papers, which its status monitor fetches. Without them its driver knows no
// print mode. While they come, the driver's reasons go on changing.
class PAPERWAIT {
public:
    PAPERWAIT(SERVERCONNECTION& server, const CHOSENDRIVER& driver, const WISHES& wishes, const NEWPRINTER& items)
        : server_(server), driver_(driver), wishes_(wishes), items_(items)
    {
    }

    // Throws when they won't come.
    void goOn(int media_id)
    {
        if (!items_.monitored)
            throw SERVERERROR(
                "Nothing was added. The printer lists its papers itself: add it with its address, while it is on");
        statusOfRightModel(server_, driver_, wishes_, items_);
        const std::string reasons = reasonsOf(media_id);
        const auto now = CLOCK::now();
        const bool was_unreachable = !unreachable_.empty();
        if (was_unreachable) unreachable_ = whyUnreachable(server_, items_.destination.id);
        if (was_unreachable && unreachable_.empty()) end_ = now + time_for_next_paper;
        if (reasons != reasons_) {
            if (reasons_.empty())
                std::fprintf(stderr, "kxclient: waiting for %s to list its papers\n", wishes_.address.c_str());
            else end_ = now + time_for_next_paper;
            reasons_ = reasons;
        }
        if (now >= end_) {
            if (!unreachable_.empty()) throw SERVERERROR("Nothing was added. " + unreachable_);
            throw SERVERERROR("Nothing was added. " + driver_.info.file_name + " says", 0, reasons_);
        }
        if (now >= next_news_) {
            std::istringstream lines(reasons_);
            std::string first;  // it counts the papers
            std::getline(lines >> std::ws, first);
            if (first != news_) std::fprintf(stderr, "kxclient: %s\n", first.c_str());
            news_ = first;
            next_news_ = now + time_between_news;
        }
        std::this_thread::sleep_for(1s);
    }

private:
    using CLOCK = std::chrono::steady_clock;

    std::string reasonsOf(int media_id)
    {
        try {
            server_.ask(KXLP_GET_NEW_DENSITY_LUT, one<TYPE_DBREQUEST>({.id = media_id}));
            return {};  // they have just come
        } catch (const SERVERERROR& error) {
            if (error.code == KXLP_ERR_PERMISSION || error.reasons.empty()) throw;
            return error.reasons;
        }
    }

    SERVERCONNECTION& server_;
    const CHOSENDRIVER& driver_;
    const WISHES& wishes_;
    const NEWPRINTER& items_;
    std::string unreachable_ = "Nobody has asked it yet", reasons_, news_;
    CLOCK::time_point end_ = CLOCK::now() + time_to_answer, next_news_ = CLOCK::now() + time_between_news;
};

// Printers of one model can have papers of their own. Where others have listed papers before, this waits for those of
// the new printer. The answer is its serial number, or empty when its papers don't come in time or the driver doesn't
// need it; there is none while nobody has listed papers.
std::optional<std::string> numberWithPapers(SERVERCONNECTION& server, int media_id, const CHOSENDRIVER& driver,
                                            SERVER_COLOURSPACE colourspace, const WISHES& wishes,
                                            const NEWPRINTER& items)
{
    if (!items.monitored || driver.info.paper_option < 0) return "";
    MEDIAOPTIONS options(server, media_id, driver);
    const auto begun = std::chrono::steady_clock::now();
    for (bool told = false;; std::this_thread::sleep_for(200ms)) {
        options.beginWithModel(wishes, colourspace);
        if (options.lacksPapers()) return std::nullopt;
        const std::string own =
            statusOfRightModel(server, driver, wishes, items).value_or(PRINTERSTATUS()).serial_number;
        if (options.hasPapersOf(own)) return own;
        const auto waited = std::chrono::steady_clock::now() - begun;
        if (waited > (own.empty() ? time_to_answer : time_for_next_paper) ||
            (own.empty() && !whyUnreachable(server, items.destination.id).empty())) {
            std::fprintf(stderr, "kxclient: %s hasn't listed its papers yet; those of other printers are offered\n",
                         wishes.address.c_str());
            return "";
        }
        if (!std::exchange(told, true))
            std::fprintf(stderr, "kxclient: waiting for %s to list its papers\n", wishes.address.c_str());
    }
}

std::string wholePathOf(const std::string& folder)  // as far as the client knows the server's installation
{
    const std::filesystem::path& root = KXGetVariables()->root;
    return root.empty() ? folder + " of the server" : (root / folder).string();
}

}  // namespace

int addPrinter(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    WISHES wishes = wishesIn(std::move(arguments));
    const CHOSENDRIVER driver = findDriver(server, wishes);
    const std::vector<COLOURWORD> colours = coloursFor(driver.info, wishes.colours);
    if (std::ranges::count(itemsOf(server, TYPE_PRINTER), wishes.name, &DBASEFILEINFO::name) > 0)
        throw SERVERERROR("There is a printer named \"" + wishes.name + "\"; `bin/kxclient removeprinter '" +
                          wishes.name + "'` removes it");
    for (const unsigned storage_class : {TYPE_DESTINATION, TYPE_MEDIASETUP, TYPE_PAGESETUP})
        checkNameIsFree(server, storage_class, wishes.name);

    NEWITEMS items(server, wishes.name);
    NEWPRINTER added{.monitored = !wishes.address.empty() && driver.info.flags & OUTPUTDRIVER_STATUS_MONITOR};
    added.destination = items.add<TYPE_DESTINATION>(destinationFor(server, items, wishes.address));
    added.printer = items.add<TYPE_PRINTER>({.flags = PRINTER_ENABLED,
                                             .destination_key = added.destination.key,
                                             .driver_file_name = driver.info.file_name});
    // Without an output profile it prints with the installation's profile for its colours.
    const RESOLUTION listed = listedResolution(driver.info, wishes.resolution.value_or(usual_resolution));
    const DBASEFILEINFO paper = items.add<TYPE_MEDIASETUP>(
        {.driver_file_name = driver.info.file_name,
         .x_resolution = listed.x,
         .y_resolution = listed.y,
         .colourspace = colours.at(0).colourspace,
         .screening_method = driver.info.flags & OUTPUTDRIVER_SCREENED ? usual_screening : 0});
    // It tells the driver whose papers the media set-up can have.
    const DBASEFILEINFO pagesetup = items.add<TYPE_PAGESETUP>(
        {.x_resolution = listed.x,
         .colourspace = colours.at(0).colourspace,
         .printer_key = added.printer.key,
         .press_profile = "match/cmyk.icc",
         .rgb_profile = "monitors/sRGB.icc",
         .intent = 1,
         .options2 = OPTION2_COLOUR_MANAGEMENT | OPTION2_BLACK_POINT | OPTION2_FILENAME_OPTIONS | INPUT_DROP_FOLDER1,
         .y_resolution = listed.y,
         .options3 = OPTION3_EMBEDDED_ICC,
         .media_key = paper.key});
    const INPUTSTATE inputs = inputsOf(server, pagesetup);
    if (!inputs.idle.empty()) throw SERVERERROR("Nothing was added. Its hot folder isn't possible", 0, inputs.warnings);
    if (!inputs.warnings.empty()) std::fprintf(stderr, "kxclient: about its hot folder:%s\n", inputs.warnings.c_str());
    std::optional<COMPLETEDMEDIA> done;
    try {
        if (added.monitored) beginMonitoring(server, added.printer.id, paper.id, driver, colours.at(0), wishes);
        for (PAPERWAIT papers(server, driver, wishes, added);; papers.goOn(paper.id)) {
            const auto number = numberWithPapers(server, paper.id, driver, colours.at(0).colourspace, wishes, added);
            wishes.serial_number = number.value_or("");
            done = completeMedia(server, paper.id, driver, colours, wishes);
            if (done && number) break;  // papers may also have come between the two questions
        }
    } catch (const SERVERERROR& error) {
        if (!error.code || error.reasons.empty()) throw;
        throw SERVERERROR("Nothing was added. " + driver.info.file_name + " says", 0, error.reasons);
    }
    const std::string unreachable = wishes.address.empty() ? "" : whyUnreachable(server, added.destination.id);
    const bool is_silent = added.monitored && unreachable.empty() && !waitForStatus(server, driver, wishes, added);
    const MEDIASETUP& media = done->media;
    changeItem<TYPE_PAGESETUP>(server, pagesetup.id, [&](PAGESETUP& stored) {
        stored.x_resolution = media.x_resolution;
        stored.y_resolution = media.y_resolution;
        stored.colourspace = media.colourspace;
    });
    items.keep();

    const char* const name = wishes.name.c_str();
    std::printf("Added %s: %s, %s, %.0f x %.0f dpi\n", name, done->model.c_str(), done->colours, media.x_resolution,
                media.y_resolution);
    for (const std::string& setting : done->other_widths)
        std::printf("If yours has another width: bin/kxclient settings media '%s' %s\n", name, setting.c_str());
    if (added.monitored && done->papers > 0)
        std::printf("It has %zu papers; `bin/kxclient settings media '%s'` lists and chooses them\n", done->papers,
                    name);
    if (media.cut_sheet_width > 0 && media.cut_sheet_height > 0 && !done->sheet_size.empty())
        std::printf("Its sheet size is %s, %.0f x %.0f mm; `bin/kxclient settings media '%s'` changes it\n",
                    done->sheet_size.c_str(), InchesToMillimetres(media.cut_sheet_width),
                    InchesToMillimetres(media.cut_sheet_height), name);
    for (const std::string& file : done->missing_files)
        std::printf("%s is missing; get it from the printer's maker, or jobs may fail\n", file.c_str());
    if (!done->profile_colours.empty())
        std::printf("It prints once it has a profile with %zu channels (%s):\n"
                    "    bin/kxclient set media '%s' output_profile=printers/NAME.icc\n",
                    done->profile_colours.size(), joined(done->profile_colours, ", ", &CMYKCOLOUR::name).c_str(), name);
    for (const std::string& file : driver.other_files)
        std::printf("The model's other driver, %s, is chosen with --driver\n", file.c_str());
    std::printf("Drop files into %s\n", wholePathOf(inputs.hot_folder).c_str());
    if (wishes.address.empty()) std::puts("It prints to the prints folder");
    else if (unreachable.empty())
        std::printf("It prints to %s, which answers%s\n", wishes.address.c_str(),
                    is_silent ? ", but has given no status yet" : "");
    else
        std::printf("It prints to %s, once that can be reached: %s\n"
                    "If the address is wrong: bin/kxclient set destination '%s' address=ADDRESS\n",
                    wishes.address.c_str(), unreachable.c_str(), name);
    return 0;
}
