/*
 * Asks Canon's media library for the names of its media and for the print mode that a page's
 * settings lead to. Both entry points open the library for one printer and one colour mode, and it
 * closes itself when they return. A mode is built in a fixed order of medium, selector,
 * resolutions and, on request, tables, because each step passes the library what earlier ones
 * found. A failed step is logged and ends the query without a result. The finished mode owns its
 * tables, so it outlives the library.
 */
#include "plugins/drivers/canon/garo/common/ipfm.h"

#include "kxlib/log/log.h"
#include "kxlib/output/page_data.h"
#include "platform/kits/ipfmlib/ipfmlib.h"

#include <memory>

namespace garo {
namespace {

using U16 = IpfmKit::U16;
using U64 = IpfmKit::U64;

// Success is 1 and not 0, so a status must be compared with this constant.
constexpr U16 success = 1;
constexpr std::size_t longest_text = 1024;
enum COLOURMODE : int { MODE_RGB = 1, MODE_CMYK = 2 };
enum OPTIMIZEBIT : U16 { FOR_OFFICE = 1, FOR_LINES = 2, FOR_IMAGES = 4 };
// These bits stand in the first word of a medium's optimize-mode option and of its resolution option.
enum : U16 { HAS_PRECISE_LINES = 0x8000 };
// HAS_HIGHEST has the same value as HAS_PRECISE_LINES, so each must be tested against the word of
// its own option.
enum : U16 { HAS_ECONOMY = 0x0100, HAS_PRECISE_PHOTOGRAPHS = 0x1000, HAS_HIGHEST = 0x8000 };

// The first of these that the medium supports wins. For a mask of 3 that is 2; for 9 it is 1,
// since 8 is the last resort.
constexpr U16 preferred_resolution_bits[] = {4, 2, 1, 8};
// The library answers with places in this table and the next: page 2 is 600 dpi, printer 1 is 2400
// by 1200. Their order must not change.
constexpr int page_resolutions[] = {150, 300, 600};
constexpr RESOLUTION printer_resolutions[] = {{1200, 1200}, {2400, 1200}, {2400, 2400}};
constexpr int intents[] = {0x83, 0x80, 0x82, 0x81};  // for the choices of "Printer CMS"

// An open library. Its handle is memory of ours.
struct LIBRARY {
    const IpfmKit& kit;
    const COLOURMODE colour_mode;
    const std::unique_ptr<std::byte[]> memory;

    // The body of a destructor runs before the members are destroyed, so Terminate still finds the
    // handle's memory, which is freed after it.
    ~LIBRARY() { kit.Terminate(handle()); }
    void* handle() const { return memory.get(); }
    // Calls one of the functions that begin with the handle and the colour mode.
    template <class Function, class... Arguments> U16 ask(Function function, Arguments... arguments) const
    {
        return function(handle(), colour_mode, arguments...);
    }
};

// Create is called twice: without memory it reports the size of the handle, and then it builds the
// handle in a buffer of that size. The result is null after any failure.
std::unique_ptr<LIBRARY> openCanonMediaLibrary(const SETTINGS& settings, SERVER_COLOURSPACE colourspace)
{
    const IpfmKit* const kit = ipfmlib();
    const std::string data = KXPageDataPath(model.series.data_directory);
    U64 size = 0;
    const auto create = [&](void* memory) {
        char text[longest_text] = {};
        U64 text_size = sizeof text;
        const char* const printer = model.series.printers[settings[PRINTER_MODEL]].name;
        // A missing library takes the same path as a failed Create, so both log what has to be
        // installed.
        if (kit && kit->Create(printer, data.c_str(), memory, &size, nullptr, text, &text_size) == success) return true;
        KXLOG(LOG_LEVEL_ERROR, "Could not create Canon media library");
        KXLOG(LOG_LEVEL_ERROR, "The %s needs Canon's library, Frameworks/libipfmlib.so, and its data in %s", printer,
              model.series.data_directory);
        return false;
    };
    if (!create(nullptr)) return nullptr;
    auto memory = std::make_unique<std::byte[]>(size);
    if (!create(memory.get())) return nullptr;
    if (kit->Init(memory.get()) != success) {
        KXLOG(LOG_LEVEL_ERROR, "Could not initialise Canon media library");
        return nullptr;
    }
    // A LIBRARY exists only from here on, so Terminate is never called for a handle that Init has
    // refused.
    return std::make_unique<LIBRARY>(*kit, hasInkPlanes(colourspace) ? MODE_CMYK : MODE_RGB, std::move(memory));
}

std::nullopt_t failure(const char* message)
{
    KXLOG(LOG_LEVEL_ERROR, "%s", message);
    return std::nullopt;
}

bool succeeded(U16 status, const char* message)
{
    // The status is logged as a signed number: 0xFFFF appears as -1.
    if (status != success) KXLOG(LOG_LEVEL_ERROR, "%s, err = %d", message, int(std::int16_t(status)));
    return status == success;
}

// Works out one print mode. Each step is false after logging why.
class MODEQUERY {
public:
    MODEQUERY(const LIBRARY& library, const SETTINGS& settings) : library_(library), settings_(settings) {}

    bool findMedium();
    bool chooseSelector();
    bool findResolutions();
    bool fetchTables();

    PRINTMODE mode;

private:
    bool supports(PRIORITY priority) const;
    SPECIALQUALITY specialQuality(U16 resolution_option) const;
    int lutSet() const;
    template <class Fetch> bool fetchGroup(std::size_t count, const Fetch& fetch, const char* message);

    const LIBRARY& library_;
    // This is initialised from library_, which must therefore stay declared before it.
    const IpfmKit& kit_ = library_.kit;
    const SETTINGS& settings_;
    IPFMMEDIAID medium_{};
    U16 selector_[2] = {};  // a quality bit and a resolution bit
    U16 input_gamma_ = 0;
};

// Lines and images stand in for each other: a medium that has either bit serves both priorities.
// Office documents need their own bit.
bool MODEQUERY::supports(PRIORITY priority) const
{
    const auto has = [&](U16 bit) { return library_.ask(kit_.FilterOptimizeMode, &medium_, bit) == success; };
    switch (priority) {
    case PRIORITY_LINES: return has(FOR_LINES) || has(FOR_IMAGES);
    case PRIORITY_OFFICE: return has(FOR_OFFICE);
    default: return has(FOR_IMAGES) || has(FOR_LINES);
    }
}

bool MODEQUERY::findMedium()
{
    // The option counts media from 0 and the library from 1, so choice 0 is medium 1.
    // canonMediaNames() lists them in the same order.
    if (!succeeded(library_.ask(kit_.MediaID, U16(settings_[MEDIA_TYPE] + 1), &medium_),
                   "Cannot fetch media information"))
        return false;
    mode.media_class = std::uint8_t(medium_.word[0]);
    // One word holds two values: 0x010E is flag 1 and code 14.
    mode.media_flag = std::uint8_t(medium_.word[1] >> 8);
    mode.media_code = std::uint8_t(medium_.word[1]);

    // Highest quality overrules the chosen priority, so the medium is checked for images.
    const PRIORITY priority = settings_[HIGHEST_QUALITY] ? PRIORITY_IMAGE : PRIORITY(settings_[PRINT_PRIORITY]);
    if (!supports(priority)) {
        constexpr const char* names[] = {"Image", "Line Drawing / Text", "Office Document"};
        KXLOG(LOG_LEVEL_ERROR, "%s print priority is not avialable for selected media.", names[priority]);
        return false;
    }
    // This comes after the check, which is made for the priority before precise photographs turn
    // it into lines.
    mode.priority = settings_[PRECISE_PHOTOGRAPHS] ? PRIORITY_LINES : priority;

    U16 option[4] = {};
    const U16 status = library_.ask(kit_.OptimizeModeOption, &medium_, option);
    mode.offers_precise_lines = option[0] & HAS_PRECISE_LINES;
    return succeeded(status, "Cannot get media options for required print mode");
}

bool MODEQUERY::chooseSelector()
{
    // The grade becomes a single bit, so grade 2 asks for 4. The same bit then limits the question
    // about resolutions to this quality.
    const U16 quality_bit = U16(1 << gradeOf(settings_[PRINT_QUALITY]));
    U16 qualities = 0, resolutions = 0;
    if (!succeeded(library_.ask(kit_.SupportedPrintQuality, &medium_, &qualities),
                   "Cannot fetch supported print quality"))
        return false;
    if (!(qualities & quality_bit)) {
        KXLOG(LOG_LEVEL_ERROR, "Configured print quality is not supported on selected media");
        return false;
    }
    if (!succeeded(library_.ask(kit_.SupportedResolution, &medium_, quality_bit, &resolutions),
                   "Cannot fetch supported resolution"))
        return false;
    for (const U16 bit : preferred_resolution_bits) {
        if (!(resolutions & bit)) continue;
        // Both words are set together, once the medium is known to support the pair.
        // findResolutions() and fetchTables() pass them on.
        selector_[0] = quality_bit;
        selector_[1] = bit;
        return true;
    }
    KXLOG(LOG_LEVEL_ERROR, "Unsupported media and print quality combination selected");
    return false;
}

// The order of the tests is the precedence. A wish that the medium doesn't offer falls through to
// the next test and is no error. It needs offers_precise_lines from findMedium().
SPECIALQUALITY MODEQUERY::specialQuality(U16 resolution_option) const
{
    const int quality = settings_[PRINT_QUALITY];
    if (settings_[PRECISE_PHOTOGRAPHS] && resolution_option & HAS_PRECISE_PHOTOGRAPHS) return SPECIAL_PHOTOGRAPHS;
    if (settings_[PRECISE_LINES] && mode.offers_precise_lines) return SPECIAL_LINES;
    if (settings_[HIGHEST_QUALITY] && quality == HIGH && resolution_option & HAS_HIGHEST) return SPECIAL_HIGHEST;
    if (quality == ECONOMY && resolution_option & HAS_ECONOMY) return SPECIAL_ECONOMY;
    return SPECIAL_NONE;
}

bool MODEQUERY::findResolutions()
{
    constexpr const char* message = "Cannot fetch resolution information";
    U16 option[2] = {}, parameters[4] = {};
    if (!succeeded(library_.ask(kit_.ResolutionOption, &medium_, selector_, option), message) ||
        !succeeded(library_.ask(kit_.SupportedResoParam, &medium_, selector_, parameters), message))
        return false;
    const U16 page = parameters[0], printer = parameters[2];
    // The numbers come from the library and are used as indices, so they are checked first. They
    // are unsigned, which makes the upper bound enough.
    if (page >= std::size(page_resolutions)) {
        KXLOG(LOG_LEVEL_ERROR, "Unsupported resolution %d encountered", page);
        return false;
    }
    if (printer >= std::size(printer_resolutions)) {
        KXLOG(LOG_LEVEL_ERROR, "Unsupported printer resolution %d encountered", printer);
        return false;
    }
    // Kept for fetchTables(), which asks for the input gamma table by this number.
    input_gamma_ = parameters[1];
    mode.page = {page_resolutions[page], page_resolutions[page]};
    mode.printer = printer_resolutions[printer];
    mode.ten_bits = input_gamma_ == 1;
    mode.special = specialQuality(option[0]);
    return true;
}

// Precise lines have no set of their own and share set 1 with ordinary printing.
int MODEQUERY::lutSet() const
{
    switch (mode.special) {
    case SPECIAL_ECONOMY: return 2;
    case SPECIAL_HIGHEST: return 4;
    case SPECIAL_PHOTOGRAPHS: return 5;
    default: return 1;
    }
}

// Asks for the sizes of `count` tables, then for their bytes. `fetch` takes a table's place in the group.
template <class Fetch> bool MODEQUERY::fetchGroup(std::size_t count, const Fetch& fetch, const char* message)
{
    std::vector<U64> sizes(count);
    // A size that can't be had becomes 0, and a 0 fails the whole group below. An empty table is
    // thus a failure too, and no bytes are fetched unless all sizes are known.
    for (std::size_t i = 0; i < count; ++i)
        if (fetch(i, nullptr, &sizes[i]) != success) sizes[i] = 0;
    bool complete = std::ranges::count(sizes, 0u) == 0;
    for (std::size_t i = 0; complete && i < count; ++i) {
        std::string& table = mode.tables.emplace_back(sizes[i], '\0');
        // The second call may report fewer bytes than the first, and the table shrinks to them:
        // 1000 announced and 900 delivered leave 900. More than the buffer holds is a failure.
        complete = fetch(i, table.data(), &sizes[i]) == success && sizes[i] <= table.size();
        if (complete) table.resize(sizes[i]);
    }
    if (!complete) KXLOG(LOG_LEVEL_ERROR, "%s", message);
    return complete;
}

// The order in mode.tables is fixed. RGB has six, with input gamma and colour conversion in front;
// CMYK has just the four of the inks.
bool MODEQUERY::fetchTables()
{
    const auto rgb_table = [&](std::size_t i, void* buffer, U64* size) {
        if (i == 0) return kit_.TableInputGamma(library_.handle(), input_gamma_, buffer, size);
        return kit_.TableCSC(library_.handle(), lutSet(), 1, intents[settings_[PRINTER_CMS]], &medium_, selector_,
                             buffer, size);
    };
    if (library_.colour_mode == MODE_RGB && !fetchGroup(2, rgb_table, "Cannot extract RGB LUTS from media library"))
        return false;

    // The array's order is the order of the tables in the mode. Its type is deduced, so the four
    // functions must have one signature.
    const std::array functions{kit_.TableOutputGamma, kit_.TableResConv, kit_.TableED, kit_.TableIndexData};
    const auto ink_table = [&](std::size_t i, void* buffer, U64* size) {
        return library_.ask(functions[i], lutSet(), &medium_, selector_, buffer, size);
    };
    return fetchGroup(functions.size(), ink_table, "Cannot extract LUTS from media library");
}

}  // namespace

// A name's place plus one is the number of its medium. One unreadable name therefore drops the
// whole list, since leaving it out would shift the rest.
std::optional<std::vector<std::string>> canonMediaNames(const SETTINGS& settings, SERVER_COLOURSPACE colourspace)
{
    const auto library = openCanonMediaLibrary(settings, colourspace);
    if (!library) return std::nullopt;
    U16 count = 0;
    if (library->ask(library->kit.MediaCount, &count) != success) return failure("Cannot fetch media count");

    std::vector<std::string> names;
    // The counter is wider than U16, which would wrap at a count of 65535 and never end the loop.
    for (unsigned number = 1; number <= count; ++number) {
        IPFMMEDIAID medium{};
        if (library->ask(library->kit.MediaID, U16(number), &medium) != success)
            return failure("Cannot fetch media information");
        char name[longest_text] = {};
        U64 length = sizeof name;
        const U16 status = library->ask(library->kit.MediaString, &medium, "EN", name, &length);
        // The length is taken to include the closing zero, so 11 characters give 12. A length of 0
        // or above the buffer's size would put the write below outside the buffer.
        if (status != success || length == 0 || length > sizeof name) return failure("Cannot fetch media name");
        name[length - 1] = '\0';
        names.emplace_back(name);
    }
    return names;
}

std::optional<PRINTMODE> openCanonPrintMode(const SETTINGS& settings, SERVER_COLOURSPACE colourspace, TABLES tables)
{
    const auto library = openCanonMediaLibrary(settings, colourspace);
    if (!library) return std::nullopt;
    MODEQUERY query(*library, settings);
    if (!query.findMedium() || !query.chooseSelector() || !query.findResolutions()) return std::nullopt;
    // Tables are fetched only on request; without them mode.tables stays empty.
    if (tables == TABLES::WITH && !query.fetchTables()) return std::nullopt;
    return std::move(query.mode);
}

}  // namespace garo
