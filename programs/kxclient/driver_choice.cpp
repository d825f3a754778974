/*
 * Finds the output driver for a printer model as the user typed it, and settles which colour
 * spaces and which resolution to use with it. chooseDriver() fetches the list of drivers from the
 * server, narrows it step by step and returns copies of what it chose. The other two functions
 * work on such a driver description alone and ask the server nothing. A wish that can't be met
 * ends in a SERVERERROR that names the alternatives, except for a resolution, which is moved to
 * the nearest possible one.
 */
#include "programs/kxclient/driver_choice.h"

#include "kxlib/plugins/model_names.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <set>

namespace {

constexpr COLOURWORD colour_words[] = {
    {CS_CMYK, "cmyk"},       {CS_RGB, "rgb"}, {CS_GREY, "grey"}, {CS_BLACK, "black"}, {CS_CMYKNCOLOUR, "extended"},
    {CS_NCOLOUR, "ncolour"},
};

// Doesn't return. chooseDriver() relies on that, since it takes the best of a list that must not
// be empty.
void refuseUnknownModel(const std::vector<OUTPUTDRIVERINFO>& drivers, const std::string& typed)
{
    const std::vector<std::string> like = namesLike(drivers, typed);
    throw SERVERERROR("There is no driver for \"" + typed + "\"" +
                      (like.empty()
                           ? "; `bin/kxclient plugins drivers` lists them all"
                           : ". These are like it, but may be other printers:\n    " + joined(like, "\n    ")));
}

// Compares ratios, not differences: from 600, both 300 and 1200 are 0.69 away on each axis. The
// values must be above 0.
double distance(RESOLUTION a, RESOLUTION b) { return std::abs(std::log(a.x / b.x)) + std::abs(std::log(a.y / b.y)); }

}  // namespace

CHOSENDRIVER chooseDriver(SERVERCONNECTION& server, const std::string& model, const std::string& file_name)
{
    std::vector<OUTPUTDRIVERINFO> drivers = server.askForAll<TYPE_OUTPUTDRIVERINFO>(
        KXLP_GET_PLUGIN_INFO, one<TYPE_PLUGINREQUEST>({.kind = TYPE_OUTPUTDRIVERINFO}));
    const auto isFile = [](const std::string& name) {
        return [&name](const OUTPUTDRIVERINFO& driver) {
            return driver.file_name == name || driver.file_name == name + ".so";
        };
    };
    // A file name wins over a model name, with or without ".so". Then only `info` is filled in,
    // and `file_name` plays no part.
    if (const auto file = std::ranges::find_if(drivers, isFile(model)); file != drivers.end())
        return {std::move(*file)};
    // Copied before the list is narrowed, so that the result still names the drivers that
    // `file_name` excludes.
    const std::vector<OUTPUTDRIVERINFO> all = drivers;
    if (!file_name.empty()) std::erase_if(drivers, std::not_fn(isFile(file_name)));
    if (drivers.empty())
        throw SERVERERROR("There is no driver " + file_name + "; `bin/kxclient plugins drivers` lists them");
    const std::vector<DRIVEROFMODEL> found = modelsNamed(drivers, model);
    if (found.empty()) refuseUnknownModel(drivers, model);

    // Pairs compare by their first part, and false comes before true: a driver with server
    // screening for 40 models beats one without it for 2. The number of models decides only
    // between equals.
    const auto rank = [](const DRIVEROFMODEL& each) {
        const bool server_screens = each.driver->flags & OUTPUTDRIVER_SCREENED;
        return std::pair(!server_screens, each.driver->models.size());
    };
    const DRIVEROFMODEL best = *std::ranges::min_element(found, {}, rank);
    const auto isOther = [&](const DRIVEROFMODEL& each) {
        return !isSameButForWidth(each.model->name, best.model->name);
    };
    // Names that differ only in width count as one model; anything else is for the user to decide.
    // The set names a model once, even if two drivers have it.
    if (std::ranges::any_of(found, isOther)) {
        std::set<std::string> names;
        for (const DRIVEROFMODEL& each : found) names.insert(each.model->name);
        throw SERVERERROR("Several models are named \"" + model + "\":\n    " + joined(names, "\n    "));
    }
    CHOSENDRIVER chosen{.info = *best.driver, .model = *best.model, .all = all};
    for (const DRIVEROFMODEL& other : found) {
        if (other.driver == best.driver && other.model != best.model) chosen.other_widths.push_back(*other.model);
        if (other.driver != best.driver) chosen.other_files.push_back(other.driver->file_name);
    }
    return chosen;
}

std::vector<COLOURWORD> coloursFor(const OUTPUTDRIVERINFO& driver, const std::string& wanted)
{
    // The position in the driver's own list stands for its preference; a colour space that it
    // lacks is at the end.
    const auto place = [&](SERVER_COLOURSPACE colourspace) {
        return std::ranges::find(driver.colourspaces, colourspace);
    };
    std::vector<COLOURWORD> offered;
    std::ranges::copy_if(colour_words, std::back_inserter(offered),
                         [&](const COLOURWORD& row) { return place(row.colourspace) != driver.colourspaces.end(); });
    if (wanted.empty() && !offered.empty()) {
        // A driver with RGB and no CMYK passes as well, since the missing one counts as last. From
        // cmyk, rgb, grey this makes rgb, cmyk, grey, and the filter below then leaves rgb, cmyk.
        if (!(driver.flags & OUTPUTDRIVER_SCREENED) && place(CS_RGB) < place(CS_CMYK))
            std::ranges::stable_partition(offered, [](const COLOURWORD& row) { return row.colourspace == CS_RGB; });
        std::vector<COLOURWORD> usual;
        std::ranges::copy_if(offered, std::back_inserter(usual), [](const COLOURWORD& row) {
            return row.colourspace == CS_RGB || row.colourspace == CS_CMYK;
        });
        // A driver with neither of the two gets its first word in the order of the table, so grey
        // goes before black.
        return usual.empty() ? std::vector{offered[0]} : usual;
    }
    for (const COLOURWORD& row : offered)
        if (wanted == row.word) return {row};
    throw SERVERERROR("The driver's colours can't be \"" + wanted + "\"; they can be " +
                      joined(offered, " | ", &COLOURWORD::word));
}

RESOLUTION listedResolution(const OUTPUTDRIVERINFO& driver, RESOLUTION wanted)
{
    std::vector<RESOLUTION> listed;
    // Where the list for y is shorter, the x value serves for both directions.
    for (std::size_t i = 0; i < driver.x_resolutions.size(); ++i)
        listed.push_back({driver.x_resolutions[i],
                          i < driver.y_resolutions.size() ? driver.y_resolutions[i] : driver.x_resolutions[i]});
    if (!listed.empty()) return std::ranges::min(listed, {}, [&](RESOLUTION r) { return distance(r, wanted); });
    if (driver.maximum_resolution <= 0) return wanted;
    // Each direction is limited by itself: in a range from 100 to 600, a wish for 1200 x 300
    // becomes 600 x 300.
    return {std::clamp(wanted.x, driver.minimum_resolution, driver.maximum_resolution),
            std::clamp(wanted.y, driver.minimum_resolution, driver.maximum_resolution)};
}
