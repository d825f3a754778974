/*
 * Asks HP's raster library what a printer can do, caches the answer by the file of its papers, and
 * derives papers, print modes, resolutions and raster formats from it. open() fetches the shared
 * description, which the other queries then read; getPrintmode ties them together for a job, from
 * the chosen paper to the mode and its raster format. One mutex guards calls into the library and
 * another the cache. They are never held together here.
 */
#include "libs/libkx_hp/printer.h"

#include "libs/libkx_hp/options.h"
#include "libs/libkx_hp/supplied_media.h"

#include "kxlib/log/log.h"
#include "kxlib/output/page_data.h"
#include "kxlib/threads/makers.h"
#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"

#include <algorithm>
#include <filesystem>
#include <sstream>
#include <strings.h>

namespace hpraster {
namespace {

using enum HPRASTERLIB_PRINTMODETYPE;

// printmodes() compares these words with the "type" attribute of the library's document, so their
// spelling is fixed.
const char* printmodeTypeString(HPRASTERLIB_PRINTMODETYPE type)
{
    return type == STANDARD ? "Standard" : type == CONTONE ? "Contone" : "Halftone";
}

// Printers of different ages name the same setting differently.
const std::string& eitherText(const XMLELEMENT& mode, const char* name, const char* other_name)
{
    const std::string& text = mode.child(name).text;
    return text.empty() ? mode.child(other_name).text : text;
}

// A paper without a name of its own goes by its id.
std::string paperName(const XMLELEMENT& media)
{
    if (!media.text.empty()) return media.text;
    return media.attribute("uniqueId").empty() ? "Unknown" : media.attribute("uniqueId");
}

struct KNOWNPRINTER {
    std::shared_ptr<const DESCRIPTION> description;
    std::string papers_read;  // where the file of its papers was, which on a render node comes with each job
    // Compared for equality, not for age, so a file replaced by an older one is noticed too.
    std::filesystem::file_time_type papers_written;
};
struct KNOWNPRINTERS {
    std::mutex mutex;  // never held while the library works, which may be busy with another printer's job
    std::map<std::string, KNOWNPRINTER> printers;  // by the file of their papers
};
KNOWNPRINTERS& known()
{
    static KNOWNPRINTERS printers;
    return printers;
}

// One lock spans all the steps: the library must still have this printer's papers set when it is
// queried, and another thread could otherwise set different ones in between. A result other than 0
// is the library's error, and the description is then incomplete.
int query(const HpldrlglKit& kit, const std::string& model, const std::string& papers, DESCRIPTION& description)
{
    const std::lock_guard lock(hpRasterlibMutex());
    useSuppliedMediaLocked(kit, model, papers);
    description.info.size = sizeof description.info;
    if (const int status = kit.QueryPrinterInfo(model.c_str(), &description.info, 0)) return status;
    return queryPrintmodesLocked(kit, model, description.document);
}

// Null after logging.
std::shared_ptr<const DESCRIPTION> describe(const HpldrlglKit& kit, const std::string& model, const std::string& papers)
{
    const std::string present = KXPageDataPath(papers);
    std::error_code none_supplied;
    // The error code keeps a missing file from throwing. The time is then the smallest possible
    // one, the same on each call, so a printer without such a file can still be found in the
    // cache, and a file that turns up later makes a difference.
    const auto papers_written = std::filesystem::last_write_time(present, none_supplied);
    {
        const std::lock_guard lock(known().mutex);
        // For papers not seen before, the brackets create an empty entry, whose null description
        // fails the test below. The reference may be used only under the lock; the returned
        // shared_ptr outlives it.
        const KNOWNPRINTER& last = known().printers[papers];
        if (last.description && last.papers_read == present && last.papers_written == papers_written)
            return last.description;
    }
    // The cache isn't locked during the query, so two threads may both ask for the same printer;
    // the later answer then replaces the earlier one. A failure isn't stored, and the next open()
    // asks again.
    const auto description = std::make_shared<DESCRIPTION>();
    if (const int status = query(kit, model, papers, *description)) {
        KXLOG(LOG_LEVEL_ERROR, "Error %d while querying printer info", status);
        return nullptr;
    }
    const std::lock_guard lock(known().mutex);
    // The time stored was read before the query. If the file changes while the library works, the
    // times differ at the next call and the printer is queried again.
    known().printers[papers] = {description, present, papers_written};
    return description;
}

}  // namespace

std::optional<HPRasterlib> HPRasterlib::open(const std::string& model, MODEUSE use, const std::string& address)
{
    HPRasterlib printer;
    printer.kit_ = hpldrlgl();
    printer.model_ = model;
    printer.papers_ = papersOf(model, address).present();
    printer.use_ = use;
    // Must come before describe(), which gets the dereferenced kit.
    if (!printer.kit_) {
        KXLOG(LOG_LEVEL_ERROR, "HP's raster library, Frameworks/libhpldrlgl.so, is missing");
        return std::nullopt;
    }
    printer.description_ = describe(*printer.kit_, model, printer.papers_);
    if (!printer.description_) return std::nullopt;
    return printer;
}

int HPRasterlib::startJob(void** job, const std::string& document) const
{
    const std::lock_guard lock(hpRasterlibMutex());
    // The library may still have the papers of another printer from an earlier query or job, so
    // they are set again under the same lock that covers the start.
    useSuppliedMediaLocked(*kit_, model_, papers_);
    return kit_->JobStart(job, document.c_str());
}

// Printers that are already open keep their description through their own shared_ptr; only a later
// open() queries again.
void HPRasterlib::forgetDescriptions()
{
    const std::lock_guard lock(known().mutex);
    known().printers.clear();
}

std::span<const HPPAPERSOURCE> HPRasterlib::paperSources() const
{
    // The library's count is capped at the length of the array. The span points into the
    // description and is valid only as long as that is.
    return {info().paperSources, std::min<std::size_t>(info().paperSourceCount, std::size(info().paperSources))};
}

bool HPRasterlib::has(CAPABILITY features) const
{
    // capabilities2 supplies the upper 32 bits, so its bit 3 is tested by 1 << 35. It must be
    // widened before the shift, which a 32-bit value can't take. With several features given, one
    // of them is enough for true.
    return (std::uint64_t{info().capabilities2} << 32 | info().capabilities1) & features;
}

// The pointers lead into the shared description, so they must not outlive it.
std::vector<const XMLELEMENT*> HPRasterlib::printmodes() const
{
    std::vector<const XMLELEMENT*> modes;
    for (const XMLELEMENT& list : description_->document.all("PrintModes"))
        for (const XMLELEMENT& mode : list.all("PrintMode"))
            if (mode.attribute("type") == printmodeTypeString(use_.type)) modes.push_back(&mode);
    return modes;
}

std::vector<LISTEDPAPER> HPRasterlib::supportedMedia() const
{
    std::map<std::string, LISTEDPAPER> by_text;
    for (const XMLELEMENT* mode : printmodes()) {
        const XMLELEMENT& media = mode->child("MediaTypeId");
        const std::string text = media.text.empty() ? DEFAULT_MEDIA_ID : media.text, &id = media.attribute("uniqueId");
        // Modes that share a media text make one paper, and the last of them supplies its id and
        // name. The map also puts the papers in the order of their texts.
        by_text[text] = {id.empty() ? text : id, paperName(media)};
    }
    std::vector<LISTEDPAPER> papers;
    for (const auto& [text, paper] : by_text) papers.push_back(paper);
    return papers;
}

// The name is more than a label: availablePrintmodes uses it as the key, and getPrintmode finds
// the mode by comparing it with the stored option. With a change to its parts or their order,
// settings stored earlier no longer match.
std::string HPRasterlib::printmodeString(const XMLELEMENT& mode) const
{
    constexpr std::size_t digits = 4;
    hp::MODENAME name(use_.sort_numerically);
    name.resolution(eitherText(mode, "HorizResolution", "PrinterResolution"),
                    has(HAS_VERTICAL_RESOLUTION) ? mode.child("VertResolution").text : "");
    name.passes(eitherText(mode, "Passes", "PassesNumber"));
    name.word(mode.child("Direction").text);
    name.word(mode.child("Quality").text);
    if (use_.type != CONTONE) return name.text();

    name.word(mode.child("printQuality").text);
    if (has(HAS_SPEED)) name.word(eitherText(mode, "speed", "Speed"), "Speed ", digits);
    if (has(HAS_INK_DENSITY)) name.word(mode.child("InkDensity").text, "InkDensity ", digits);
    if (has(HAS_EFFICIENCY_MODE)) name.word(mode.child("EfficiencyMode").text, "EfficiencyMode ");
    return name.text();
}

std::map<std::string, const XMLELEMENT*> HPRasterlib::availablePrintmodes(const std::string& paper_type) const
{
    std::map<std::string, const XMLELEMENT*> modes;
    for (const XMLELEMENT* mode : printmodes()) {
        const XMLELEMENT& media = mode->child("MediaTypeId");
        const std::string& colour = mode->child("color").text;
        // A mode whose media has no id fits every paper, and an empty paper type lets all modes
        // through.
        if (!paper_type.empty() && !media.attribute("uniqueId").empty() && paperName(media) != paper_type) continue;
        // Contone modes are kept if they name no colour or "color" in upper or lower case; one
        // marked "Grayscale", say, is left out.
        if (use_.type == CONTONE && !colour.empty() && ::strcasecmp(colour.c_str(), "color") != 0) continue;
        // Of several modes with the same name, the last one in the document remains.
        modes[printmodeString(*mode)] = mode;
    }
    return modes;
}

hp::RESOLUTION HPRasterlib::renderResolution(const XMLELEMENT& mode) const
{
    const XMLELEMENT &horizontal = mode.child("HorizResolution"), &both = mode.child("PrinterResolution");
    // Standard modes prefer PrinterResolution when it is there; the other types use it only when
    // HorizResolution is missing.
    const bool use_both = use_.type == STANDARD ? bool(both) : !horizontal;
    const double x = hp::number((use_both ? both : horizontal).text);
    const XMLELEMENT& vertical = mode.child("VertResolution");
    const double y = has(HAS_VERTICAL_RESOLUTION) && vertical ? hp::number(vertical.text) : x;
    if (use_.resolution == RENDERRESOLUTION::AS_PRINTED) return {x, y};
    // A mode of 1200 x 600 gives 1200 x 600 for AS_PRINTED, and 600 x 600 otherwise.
    return {std::min(x, y), std::min(x, y)};
}

const XMLELEMENT* HPRasterlib::getRasterFormat(const PRINTMODE& mode, const std::string& channels) const
{
    const XMLELEMENT &ids = mode.element.child("ValidRasterFormatIds"),
                     &formats = description_->document.child("RasterFormats");
    // Neither message ends the search. Without ids or formats the loops below find nothing, and
    // the result is null.
    if (!ids) KXLOG(LOG_LEVEL_ERROR, "Printmode does not contain any valid raster formats");
    else if (!formats) KXLOG(LOG_LEVEL_ERROR, "Printerinfo does not contain any valid raster formats");

    const auto fits = [&](const XMLELEMENT& plane) {
        return hp::planeResolutionMatchesRenderResolution(plane, mode.resolution) &&
               (use_.type == HALFTONE || plane.attribute("layout") == hp::contoneLayout(channels));
    };
    std::istringstream list(ids.text);
    // The order of the mode's id list decides, not that of the formats in the document: with
    // "3,7", a fitting format 3 wins even if 7 is listed before it. One fitting plane is enough.
    for (std::string id; std::getline(list, id, ',');)
        for (const XMLELEMENT& format : formats.all("RasterFormat"))
            if (!id.empty() && format.attribute("id") == id && hp::rasterFormatSupportsColourspace(format, channels) &&
                std::ranges::any_of(format.all("Plane"), fits))
                return &format;
    return nullptr;
}

std::optional<PRINTMODE> HPRasterlib::getPrintmode(const USERGUI* options, const std::string& channels) const
{
    const auto failure = [](const char* message) {
        KXLogMessageWithLine(KX_LOG_SOURCE, __LINE__, "setPrintmode", LOG_LEVEL_ERROR, "%s", message);
        return std::nullopt;
    };
    // Missing options, like a paper that isn't found below, end without a message from here.
    if (!options) return std::nullopt;
    if (!description_->document) return failure("No PrinterInfo available");
    const std::optional<std::string> paper = findPaper(KXUserGuiFindGadget(PAPER_TYPE, options), supportedMedia());
    if (!paper) return std::nullopt;
    const auto modes = availablePrintmodes(*paper);
    const auto chosen = modes.find(optionText(options, PRINT_MODE));
    // An empty name is refused even if a mode has one, as it can't be told from an option without
    // text.
    if (chosen == modes.end() || chosen->first.empty())
        return failure("Could not determine a printmode that matches current settings");

    PRINTMODE mode{.element = *chosen->second, .resolution = renderResolution(*chosen->second)};
    const XMLELEMENT* const raster = getRasterFormat(mode, channels);
    if (!raster) return failure("Could not determine a rasterformat that matches current settings");
    const std::optional<hp::RASTERFORMAT> format = hp::parseRasterFormat(*raster);
    if (!format) return failure("Error parsing selected rasterformat");
    mode.format = *format;
    mode.raster_element = *raster;
    // raster_element is a copy, so dropping its id leaves the shared description whole for other
    // jobs.
    std::erase_if(mode.raster_element.attributes, [](const auto& attribute) { return attribute.first == "id"; });
    return mode;
}

}  // namespace hpraster
