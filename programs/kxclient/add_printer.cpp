// Sets up a printer from what its driver says of itself.
#include "kxlib/colour/lists.h"
#include "kxlib/files/files.h"
#include "kxlib/items/job.h"
#include "kxlib/items/output.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/output/paperprofile.h"
#include "kxlib/plugins/model_names.h"
#include "kxlib/plugins/printer_status.h"
#include "kxlib/system/units.h"
#include "kxlib/usergui/options.h"
#include "kxlib/usergui/papers.h"
#include "kxlib/usergui/settings.h"
#include "programs/kxclient/driver_choice.h"
#include "programs/kxclient/settings.h"

#include <algorithm>
#include <functional>
#include <thread>

namespace {

using namespace std::chrono_literals;

constexpr RESOLUTION usual_resolution{600, 600};
constexpr auto time_between_news = 10s;
constexpr const char* unfinished = " (unfinished)";  // is added to the destination's name until it has a printer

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
        throw USAGEERROR(
            "A name, a model and at most an address are needed; a model of several words stands in quotes");
    wishes.name = arguments[0];
    wishes.model = arguments[1];
    if (arguments.size() > 2) wishes.address = arguments[2];
    return wishes;
}

// The printer says that it is one of the driver's `other_widths`.
struct OTHERWIDTH {
    std::size_t place;
};

struct PLAN {  // what the user wants, and with which driver he gets it
    WISHES wishes;
    CHOSENDRIVER driver;
    std::vector<COLOURWORD> colours;  // the ones to try
};

// What the driver makes of its options.
struct OUTCOME {
    PAPERPROFILE inks;
    std::vector<std::string> missing_files;
};

// The driver options of the new media set-up. What the driver refuses is thrown.
class MEDIAOPTIONS {
public:
    MEDIAOPTIONS(SERVERCONNECTION& server, int media_id, const PLAN& plan)
        : server_(server), id_(media_id), driver_(plan.driver), wishes_(plan.wishes)
    {
    }

    // The driver's defaults for the model.
    void begin(SERVER_COLOURSPACE colourspace)
    {
        colourspace_ = colourspace;
        if (!exist()) return;
        options_ =
            server_.askFor<TYPE_USERGUI>(KXLP_GET_NEW_DRIVER_CUSTOM_DATA, one<TYPE_PLUGINREQUEST>({.item_id = id_}));
        USERGUIGADGET* const models = KXUserGuiFindGadget(unsigned(driver_.info.model_option), &options_);
        if (models && driver_.model && driver_.model->choice >= 0) models->value = driver_.model->choice;
        chooseInkSet();
        for (const std::string& setting : wishes_.settings)
            if (chooses(driver_.info.model_option, setting)) assignSetting(options_, setting);
        updateDriverOptions(server_, id_, colourspace_, options_);
    }

    // The defaults, then what the user has set, and the print mode for his resolution. The answer has a sentence for
    // each choice that the driver has changed.
    std::vector<std::string> choose(SERVER_COLOURSPACE colourspace)
    {
        begin(colourspace);
        std::vector<SETTINGWISH> set;
        for (const std::string& setting : wishes_.settings) {
            set.push_back(assignSetting(options_, setting));
            updateDriverOptions(server_, id_, colourspace_, options_);
        }
        if (driver_.info.flags & OUTPUTDRIVER_RESOLUTION && !hasSetPrintMode(set)) choosePrintMode();
        store();
        return unfulfilled(set, options_);
    }

    void store()
    {
        if (!exist()) return;
        options_ =
            server_.askFor<TYPE_USERGUI>(KXLP_PUT_DRIVER_CUSTOM_DATA, {PACKETITEM::make<TYPE_DBREQUEST>({.id = id_}),
                                                                       PACKETITEM::make<TYPE_USERGUI>(options_)});
    }

    // For this answer the server loads the driver as it does for a job.
    OUTCOME outcome() const
    {
        OUTCOME outcome;
        for (const PACKETITEM& item : server_.ask(KXLP_GET_NEW_DENSITY_LUT, one<TYPE_DBREQUEST>({.id = id_}))) {
            if (const PAPERPROFILE* const profile = item.get<TYPE_PAPERPROFILE>()) outcome.inks = *profile;
            if (const LOGMESSAGE* const file = item.get<TYPE_LOGMESSAGE>())
                outcome.missing_files.push_back(plain(file->text));
        }
        return outcome;
    }

    // The first reason why the driver can't print with them; empty if it can.
    std::string refusal() const
    {
        try {
            outcome();
            return {};
        } catch (const SERVERERROR& error) {
            const std::size_t begin = error.reasons.find_first_not_of("\n ");
            return begin == std::string::npos ? ""
                                              : error.reasons.substr(begin, error.reasons.find('\n', begin) - begin);
        }
    }

    std::size_t papers() const
    {
        const USERGUIGADGET* const paper = option(driver_.info.paper_option);
        return paper ? paper->choices.size() : 0;
    }
    // Some printers list their papers themselves. Until then there are none, or those of others of the model.
    bool lackPapers() const { return driver_.info.paper_option >= 0 && papers() == 0; }
    bool havePapersOfPrinter() const
    {
        const USERGUIGADGET* const paper = option(driver_.info.paper_option);
        return !lackPapers() && !(paper && paper->flags & GADGET_OTHERS_PAPERS);
    }

    // An ink set that is named after one of the printer's cartridges is chosen from then on.
    void noteCartridges(const std::vector<PRINTERINKINFO>& cartridges) { cartridges_ = cartridges; }

    // Whether there are several ink sets, and neither the user nor the printer has told which one it has.
    bool isInkSetGuessed() const
    {
        const USERGUIGADGET* const inks = option(driver_.info.ink_option);
        return inks && inks->choices.size() > 1 && !isLoaded(inkSet()) &&
               std::ranges::none_of(wishes_.settings, [&](const std::string& setting) {
                   return chooses(driver_.info.ink_option, setting);
               });
    }

    std::string paper() const { return optionText(&options_, unsigned(driver_.info.paper_option)); }
    std::string inkSet() const { return optionText(&options_, unsigned(driver_.info.ink_option)); }

    // The options that choose the inks and a model, as --set takes them.
    std::string inkSets() const
    {
        const USERGUIGADGET* const inks = option(driver_.info.ink_option);
        return inks ? '\'' + inks->label + '=' + joined(inks->choices, " | ") + '\'' : "";
    }
    std::string settingOf(const DRIVERMODEL& model) const
    {
        const USERGUIGADGET* const models = option(driver_.info.model_option);
        return models ? '\'' + models->label + '=' + models->choices.at(std::size_t(model.choice)) + '\'' : "";
    }

    // The name of the chosen sheet size; empty where the driver has no option for it.
    std::string sheetSize() const
    {
        const auto size = std::ranges::find(options_.gadgets, UGD_SHEET_SIZE, &USERGUIGADGET::display);
        return size == options_.gadgets.end() ? "" : size->choices.at(std::size_t(size->value));
    }

    // The name of the model that is chosen; the driver's own where that can't be told.
    std::string model() const
    {
        const USERGUIGADGET* const models = option(driver_.info.model_option);
        if (driver_.model && (!models || models->value == driver_.model->choice)) return driver_.model->name;
        const std::string chosen = chosenModel(driver_.info, options_);
        return chosen.empty() ? driver_.info.file_name : chosen;
    }

    // Inches; 0 if it takes none, or that isn't known. Of a model in several widths it is the widest one's: pages that
    // are too wide are turned.
    int widestRoll() const
    {
        const DRIVERMODEL* const chosen = findChosenModel(driver_.info, options_);
        int widest = chosen ? chosen->widest_roll : driver_.model ? driver_.model->widest_roll : 0;
        for (const DRIVERMODEL& other : otherWidths()) widest = std::max(widest, other.widest_roll);
        return widest;
    }

    // None, if the user has set the model.
    std::vector<DRIVERMODEL> otherWidths() const
    {
        const auto isModel = [&](const std::string& setting) { return chooses(driver_.info.model_option, setting); };
        return std::ranges::any_of(wishes_.settings, isModel) ? std::vector<DRIVERMODEL>() : driver_.other_widths;
    }

private:
    bool exist() const { return driver_.info.flags & OUTPUTDRIVER_CUSTOM_DATA; }
    const USERGUIGADGET* option(int id) const { return KXUserGuiFindGadget(unsigned(id), &options_); }
    bool chooses(int id, const std::string& setting) const
    {
        const USERGUIGADGET* const gadget = option(id);
        return gadget && readsAs(gadget->label, setting.substr(0, setting.find('=')), true);
    }
    bool isLoaded(const std::string& ink) const
    {
        return std::ranges::count(cartridges_, ink, &PRINTERINKINFO::name) > 0;
    }
    void chooseInkSet()
    {
        USERGUIGADGET* const inks = KXUserGuiFindGadget(unsigned(driver_.info.ink_option), &options_);
        for (std::size_t choice = 0; inks && choice < inks->choices.size(); ++choice)
            if (isLoaded(inks->choices[choice])) inks->value = int(choice);
    }
    bool hasSetPrintMode(const std::vector<SETTINGWISH>& set) const
    {
        return std::ranges::any_of(options_.gadgets, [&](const USERGUIGADGET& gadget) {
            return gadget.display == UGD_PRINT_MODE && std::ranges::count(set, gadget.id, &SETTINGWISH::gadget) > 0;
        });
    }
    void choosePrintMode()
    {
        const RESOLUTION wanted = wishes_.resolution.value_or(RESOLUTION());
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
    const WISHES& wishes_;
    SERVER_COLOURSPACE colourspace_ = CS_CMYK;
    USERGUI options_;
    std::vector<PRINTERINKINFO> cartridges_;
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

// The printer's items, which all have its name, and what its user is told of them.
class NEWPRINTER {
public:
    NEWPRINTER(SERVERCONNECTION& server, const PLAN& plan)
        : server_(server), plan_(plan), destination_(add<TYPE_DESTINATION>(destination(), unfinished)),
          printer_(addPrinterTo(destination_)), media_(add<TYPE_MEDIASETUP>(media())),
          pagesetup_(add<TYPE_PAGESETUP>(pagesetup())), options_(server, media_.id, plan)
    {
    }

    void complete()
    {
        checkHotFolder();
        options_.begin(plan_.colours[0].colourspace);
        const bool has_papers = !isMonitored() || awaitPrinter();
        if (options_.lackPapers()) explainMissingPapers();
        if (!has_papers)
            std::fprintf(stderr, "kxclient: %s hasn't listed its papers yet; those of other printers are offered\n",
                         address());
        try {
            completeMedia();
        } catch (const SERVERERROR&) {
            if (has_papers) throw;
            options_.begin(plan_.colours[0].colourspace);
            if (!options_.havePapersOfPrinter()) throw;
            completeMedia();  // its papers have just taken the place of the others
        }
        changeItem<TYPE_PAGESETUP>(server_, pagesetup_.id, [&](PAGESETUP& stored) {
            stored.x_resolution = result_.x_resolution;
            stored.y_resolution = result_.y_resolution;
            stored.colourspace = result_.colourspace;
        });
        if (*address() && unreachable_.empty()) unreachable_ = whyUnreachable();
    }

    void describe() const
    {
        const std::string quoted = shellWord(plan_.wishes.name);
        const char* const name = quoted.c_str();
        std::printf("Added %s: %s, %s, %.0f x %.0f dpi\n", plan_.wishes.name.c_str(), options_.model().c_str(),
                    colours_, result_.x_resolution, result_.y_resolution);
        for (const DRIVERMODEL& other : options_.otherWidths())
            std::printf("If yours has another width: bin/kxclient settings media %s %s\n", name,
                        options_.settingOf(other).c_str());
        if (isMonitored() && options_.papers() > 0)
            std::printf("It has %zu %s, and prints on %s; `bin/kxclient settings media %s` lists and changes that\n",
                        options_.papers(), options_.papers() == 1 ? "paper" : "papers", plain(options_.paper()).c_str(),
                        name);
        if (result_.cut_sheet_width > 0 && result_.cut_sheet_height > 0 && !options_.sheetSize().empty())
            std::printf("Its sheet size is %s, %.0f x %.0f mm; `bin/kxclient settings media %s` changes it\n",
                        options_.sheetSize().c_str(), InchesToMillimetres(result_.cut_sheet_width),
                        InchesToMillimetres(result_.cut_sheet_height), name);
        if (result_.sheet_width > 0) {
            const double width = InchesToMillimetres(result_.sheet_width), usual = 610, small = 297;
            std::printf("Its roll is taken to be %.0f mm wide; if it is narrower: "
                        "bin/kxclient set media %s sheet_width=%.0fmm\n",
                        width, name, width > usual + 1 ? usual : small);
        }
        if (options_.isInkSetGuessed())
            std::printf("Its inks are set to %s; if it has others: bin/kxclient settings media %s %s\n",
                        options_.inkSet().c_str(), name, options_.inkSets().c_str());
        for (const std::string& file : outcome_.missing_files)
            std::printf("%s is missing, and jobs may fail: makers give it to software companies only\n", file.c_str());
        if (!profile_colours_.empty())
            std::printf("It prints once it has a profile with %zu channels (%s):\n"
                        "    bin/kxclient set media %s output_profile=printers/NAME.icc\n",
                        profile_colours_.size(), joined(profile_colours_, ", ", &CMYKCOLOUR::name).c_str(), name);
        for (const std::string& file : plan_.driver.other_files)
            std::printf("The model's other driver, %s, is chosen with --driver\n", file.c_str());
        std::printf("Copy files into %s, where they vanish once the server has them\n",
                    wholePathOf(hot_folder_).c_str());
        if (!*address()) std::puts("It prints to the prints folder");
        else if (unreachable_.empty())
            std::printf("It prints to %s, which answers%s\n", address(),
                        isMonitored() && !has_told_status_ ? ", but has given no status yet" : "");
        else
            std::printf("It prints to %s, once that can be reached: %s\n"
                        "If the address is wrong: bin/kxclient set destination %s address=ADDRESS\n",
                        address(), unreachable_.c_str(), name);
        tellOfOthersAtAddress(server_, printer_);
    }

private:
    const char* address() const { return plan_.wishes.address.c_str(); }
    bool isMonitored() const { return *address() && plan_.driver.info.flags & OUTPUTDRIVER_STATUS_MONITOR; }

    // ---- its items

    template <unsigned Type> DBASEFILEINFO add(ItemOf<Type> item, const char* suffix = "")
    {
        return storeNew(server_, plan_.wishes.name + suffix, PACKETITEM::make<Type>(std::move(item)));
    }

    DBASEFILEINFO addPrinterTo(const DBASEFILEINFO& destination)
    {
        DBASEFILEINFO added = add<TYPE_PRINTER>({.flags = PRINTER_ENABLED,
                                                 .destination_key = destination.key,
                                                 .driver_file_name = plan_.driver.info.file_name});
        server_.ask(KXLP_RENAME_ITEM, one<TYPE_DBREQUEST>({.id = destination.id, .name = plan_.wishes.name}));
        return added;
    }

    DESTINATION destination()
    {
        if (*address()) return {.plugin_file_name = "rawsocket.so", .address = address()};
        DESTINATION folder{.plugin_file_name = "folder.so"};
        USERGUI settings =
            server_.askFor<TYPE_USERGUI>(KXLP_GET_NEW_DESTINATION_CUSTOM_DATA,
                                         one<TYPE_PLUGINREQUEST>({.plugin_file_name = folder.plugin_file_name}));
        assignSetting(settings, "Folder=prints");
        folder.settings_key = add<TYPE_USERGUI>(settings, " folder").key;
        return folder;
    }

    // Without an output profile it prints with the installation's profile for its colours.
    MEDIASETUP media() const
    {
        const OUTPUTDRIVERINFO& driver = plan_.driver.info;
        const RESOLUTION listed = listedResolution(driver, plan_.wishes.resolution.value_or(usual_resolution));
        return {.driver_file_name = driver.file_name,
                .x_resolution = listed.x,
                .y_resolution = listed.y,
                .colourspace = plan_.colours.at(0).colourspace,
                .screening_method = usualScreening(driver)};
    }

    // It tells the driver whose papers the media set-up can have.
    PAGESETUP pagesetup() const
    {
        const MEDIASETUP paper = media();
        return {.x_resolution = paper.x_resolution,
                .colourspace = paper.colourspace,
                .printer_key = printer_.key,
                .press_profile = "match/cmyk.icc",
                .rgb_profile = "monitors/sRGB.icc",
                .intent = 1,
                .options2 =
                    OPTION2_COLOUR_MANAGEMENT | OPTION2_BLACK_POINT | OPTION2_FILENAME_OPTIONS | INPUT_DROP_FOLDER1,
                .y_resolution = paper.y_resolution,
                .options3 = OPTION3_EMBEDDED_ICC,
                .media_key = media_.key};
    }

    void checkHotFolder()
    {
        const INPUTSTATE inputs = inputsOf(server_, pagesetup_);
        if (!inputs.idle.empty()) throw SERVERERROR("Its hot folder isn't possible", 0, inputs.warnings);
        if (!inputs.warnings.empty())
            std::fprintf(stderr, "kxclient: about its hot folder:%s\n", inputs.warnings.c_str());
        hot_folder_ = inputs.hot_folder;
    }

    // Gives the media set-up the first of the colour spaces in which the driver takes all of the user's choices, its
    // options, and the resolution that they bring.
    void completeMedia()
    {
        std::string refusal;
        const auto takesChoices = [&](const COLOURWORD& word) {
            changeItem<TYPE_MEDIASETUP>(server_, media_.id,
                                        [&](MEDIASETUP& media) { media.colourspace = word.colourspace; });
            try {
                const std::vector<std::string> refused = options_.choose(word.colourspace);
                if (!refused.empty()) refusal = refused[0];
                return refused.empty();
            } catch (const SERVERERROR& error) {
                if (error.code) throw;
                refusal = error.what();  // the options of this colour space lack the choice
                return false;
            }
        };
        const auto chosen = std::ranges::find_if(plan_.colours, takesChoices);
        if (chosen == plan_.colours.end()) {
            const std::vector<COLOURWORD> all = coloursFor(plan_.driver.info, "");
            const auto other = plan_.wishes.colours.empty() ? all.end() : std::ranges::find_if(all, takesChoices);
            if (other != all.end()) refusal += std::string("; --colours ") + other->word + " allows it";
            throw SERVERERROR(refusal);
        }
        colours_ = chosen->word;
        outcome_ = options_.outcome();
        profile_colours_ = coloursOfOwnProfile(chosen->colourspace, outcome_.inks);
        constexpr std::size_t cmyk = 4;
        if (chosen->colourspace == CS_CMYKNCOLOUR && profile_colours_.size() == cmyk)
            throw SERVERERROR("With these options the printer has no colour inks beyond CMYK\n    --set " +
                              options_.inkSets());
        changeItem<TYPE_MEDIASETUP>(server_, media_.id, [&](MEDIASETUP& media) {
            media.x_resolution = outcome_.inks.x_resolution;
            media.y_resolution = outcome_.inks.y_resolution;
            if (!(media.cut_sheet_width > 0)) media.sheet_width = rollWidth();
            result_ = media;
        });
    }

    int rollWidth() const  // inches; 0: unknown
    {
        if (const int typed = widthIn(plan_.wishes.model)) return typed;
        return told_width_ ? told_width_ : options_.widestRoll();
    }

    // ---- the printer itself

    // Empty if it takes a connection now, else what is wrong.
    std::string whyUnreachable()
    {
        return server_.askFor<TYPE_PATHENTRY>(KXLP_TEST_DESTINATION, one<TYPE_DBREQUEST>({.id = destination_.id})).path;
    }

    // Lets the server watch the printer, and waits for its status and for the papers that it lists itself, until the
    // server expects nothing more of it soon. False: the papers haven't come.
    bool awaitPrinter()
    {
        const bool needs_no_papers = options_.havePapersOfPrinter();
        options_.store();  // the papers of the model that is stored are fetched
        changeItem<TYPE_PRINTER>(server_, printer_.id,
                                 [](PRINTER& printer) { printer.flags |= PRINTER_STATUS_MONITOR; });
        if (needs_no_papers) unreachable_ = whyUnreachable();
        if (!unreachable_.empty()) return true;
        auto next_news = std::chrono::steady_clock::now();
        for (std::string news;; std::this_thread::sleep_for(200ms)) {
            const bool goes_on = askForStatus();
            options_.begin(plan_.colours[0].colourspace);
            const bool has_papers = options_.havePapersOfPrinter();
            if (!goes_on || (has_papers && has_told_status_)) return has_papers;
            if (std::chrono::steady_clock::now() < next_news) continue;
            next_news += time_between_news;
            const std::string text = news.empty() ? "waiting for its status and papers" : options_.refusal();
            if (!text.empty() && text != std::exchange(news, text))
                std::fprintf(stderr, "kxclient: %s: %s\n", address(), text.c_str());
        }
    }

    // Whether the printer is about to tell more.
    bool askForStatus()
    {
        bool goes_on = false;
        for (const PACKETITEM& item :
             server_.ask(KXLP_GET_PRINTER_STATUS, one<TYPE_DBREQUEST>({.id = printer_.id, .value = 1}))) {
            if (const INTVALUE* const value = item.get<TYPE_INTVALUE>()) goes_on = value->value;
            if (const PRINTERSTATUS* const status = item.get<TYPE_PRINTERSTATUS>()) {
                refuseOtherModel(status->model);
                told_width_ = widthIn(status->model);
                options_.noteCartridges(status->inks);
                has_told_status_ = status->silent_since == 0 && *status != PRINTERSTATUS{.printer_id = printer_.id};
            }
        }
        return goes_on;
    }

    // Printers don't always call themselves by the name that stands on them, so one that no driver knows is let pass.
    void refuseOtherModel(const std::string& told) const
    {
        const CHOSENDRIVER& driver = plan_.driver;
        if (!driver.model || isNameOf(told, *driver.model, driver.info)) return;
        for (std::size_t place = 0; place < driver.other_widths.size(); ++place)
            if (isNameOf(told, driver.other_widths[place], driver.info)) throw OTHERWIDTH{place};
        if (!modelsNamed(driver.all, told).empty())
            throw SERVERERROR(std::string("The printer at ") + address() + " is no " + driver.model->name +
                              "; it calls itself " + plain(told));
    }

    void explainMissingPapers()
    {
        if (!isMonitored())
            throw SERVERERROR("The printer lists its papers itself: add it with its address, while it is on");
        if (const std::string text = whyUnreachable(); !text.empty()) throw SERVERERROR(text);
        options_.outcome();  // throws the driver's reasons
    }

    SERVERCONNECTION& server_;
    const PLAN& plan_;
    const DBASEFILEINFO destination_, printer_, media_, pagesetup_;
    MEDIAOPTIONS options_;

    const char* colours_ = "";
    OUTCOME outcome_;
    std::vector<CMYKCOLOUR> profile_colours_;  // empty: it needs no profile of the user's
    MEDIASETUP result_;
    std::string hot_folder_;
    bool has_told_status_ = false;
    int told_width_ = 0;       // by the printer, in inches
    std::string unreachable_;  // why; empty: it takes a connection
};

int addPlanned(SERVERCONNECTION& server, PLAN& plan)
{
    const auto endTrial = [&](bool keep) { server.ask(KXLP_END_TRIAL, one<TYPE_DBREQUEST>({.value = keep})); };
    server.ask(KXLP_BEGIN_TRIAL);  // also ends without the items when the user ends this program
    try {
        NEWPRINTER printer(server, plan);
        printer.complete();
        endTrial(true);
        printer.describe();
        return 0;
    } catch (const OTHERWIDTH& other) {
        endTrial(false);
        std::swap(*plan.driver.model, plan.driver.other_widths[other.place]);
        return addPlanned(server, plan);
    } catch (const SERVERERROR& error) {
        endTrial(false);
        if (error.code && error.reasons.empty()) throw;
        if (!error.code) throw SERVERERROR(std::string("Nothing was added. ") + error.what());
        throw SERVERERROR("Nothing was added", 0, error.reasons);
    }
}

}  // namespace

int addPrinter(SERVERCONNECTION& server, ARGUMENTS arguments)
{
    PLAN plan{.wishes = wishesIn(std::move(arguments))};
    const std::string& name = plan.wishes.name;
    plan.driver = chooseDriver(server, plan.wishes.model, plan.wishes.driver);
    plan.colours = coloursFor(plan.driver.info, plan.wishes.colours);
    if (std::ranges::count(itemsOf(server, TYPE_PRINTER), name, &DBASEFILEINFO::name) > 0)
        throw SERVERERROR("There is a printer named \"" + name + "\"; `bin/kxclient removeprinter " + shellWord(name) +
                          "` removes it");
    for (const DBASEFILEINFO& destination : itemsOf(server, TYPE_DESTINATION))  // the power failed in an earlier try
        if (destination.name == name + unfinished) removeStored(server, destination);
    for (const unsigned storage_class : {TYPE_DESTINATION, TYPE_MEDIASETUP, TYPE_PAGESETUP})
        checkNameIsFree(server, storage_class, name);

    return addPlanned(server, plan);
}
