/*
 * Fits a page set-up to the driver of its printer and warns of inks that won't print as the
 * document names them. fitPagesetupToDriver runs the checks in order: the media set-up's driver,
 * the resolution, the document's colour names, then the inks that the printer lacks. It changes
 * the page set-up in place, so later steps see the resolution and spots that earlier ones left.
 * The colour names come from the job's imaged page and are compared with the set-up's device spots
 * and colour lists. tellOfEmptyCoatings is a separate step that looks at the finished image and
 * needs the fitted set-up.
 */
#include "shared/render/job/driver_fit.h"

#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/output/paperprofile.h"
#include "kxlib/output/preprocess.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/store/store.h"
#include "kxlib/system/plain_text.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/job/job_pagesetup.h"

#include <algorithm>
#include <cctype>
#include <iterator>
#include <sstream>
#include <utility>

// The job's own media set-up goes before the one of the page set-up. One that can't be found, or
// that names no driver, fits any driver; only a different driver name is an objection.
static bool mediaFits(const OUTPUTDRIVERINFO& driver, const PAGESETUP& pagesetup, const KXJOB& job)
{
    const KXKEYTO<TYPE_MEDIASETUP> key = job.media_key.isSet() ? job.media_key : pagesetup.media_key;
    std::string name;
    const auto media = KXPeekDBFile<TYPE_MEDIASETUP>(KXDBFindIdFromKey(key, TYPE_MEDIASETUP, &name));
    if (!media || media->driver_file_name.empty() || media->driver_file_name == driver.file_name) return true;
    KXLOG(LOG_LEVEL_ERROR, "Media set-up %s was made for the driver %s, but the printer of job %s has %s", name.c_str(),
          media->driver_file_name.c_str(), job.name.c_str(), driver.file_name.c_str());
    return false;
}

std::string objectionToResolution(const OUTPUTDRIVERINFO& driver, double x, double y)
{
    // A missing y follows x, so 300 and 0 are judged and reported as 300 x 300. The negated test
    // also catches a y that isn't a number.
    if (!(y > 0)) y = x;
    // A count of 0 stands for "no list to keep to": either the driver chooses for itself or it
    // describes no resolutions. Then listed is true from the start and only x > 0 is left to
    // check.
    const std::size_t count = driver.flags & OUTPUTDRIVER_RESOLUTION ? 0 : driver.x_resolutions.size();
    bool listed = count == 0;
    std::ostringstream objection;
    objection << "The driver " << driver.file_name << " can't print at the media set-up's resolution of " << x << " x "
              << y << " dpi";
    for (std::size_t i = 0; i < count; ++i) {
        const double its_x = driver.x_resolutions[i];
        // The y list may be shorter than the x list. With x of 100 and 200 and a single y of 100,
        // the second resolution is 200 x 200.
        const double its_y = i < driver.y_resolutions.size() ? driver.y_resolutions[i] : its_x;
        // Both values must match the same entry. A driver with 300 x 300 and 600 x 600 doesn't
        // take 300 x 600. The loop runs on after a match, but the sentence it builds is then
        // dropped.
        listed = listed || (x == its_x && y == its_y);
        objection << (i ? ", " : "; it has ") << its_x << " x " << its_y;
    }
    return x > 0 && listed ? "" : objection.str();
}

static bool resolutionFits(const OUTPUTDRIVERINFO& driver, const PAGESETUP& pagesetup)
{
    const std::string objection = objectionToResolution(driver, pagesetup.x_resolution, pagesetup.y_resolution);
    if (!objection.empty()) KXLOG(LOG_LEVEL_ERROR, "%s", objection.c_str());
    return objection.empty();
}

// A spot for an ink that the printer lacks is printed like any other colour. The job says so, if its page has that
// spot. White and clear ones print nothing then, as ColourSpaceFindOwnSpots tells.
static bool takeOutMissingInks(PAGESETUP& pagesetup, const std::vector<std::string>& colours)
{
    // Without spots there is nothing to take out, and no driver has to be loaded.
    if (pagesetup.device_spots.empty()) return true;
    const auto driver = CreatePrinterDriverObject(pagesetup);
    const auto profile =
        driver ? GetPaperProfileFromOutputDriver(*driver, pagesetup, 8, PROFILEBANDS::SEPARATED) : std::nullopt;
    // The inks can't be compared without a profile, so the whole fit fails here, whether the
    // driver or its profile couldn't be had.
    if (!profile) return false;
    // planes of light come first and are no inks
    const bool light = isAdditiveColourspace(pagesetup.colourspace);
    // With three planes of light and one white band, the search below starts at index 3 and sees
    // only the white one.
    const std::size_t first = light ? NumberofBandsFromColourSpace(pagesetup.colourspace) : 0;
    std::erase_if(pagesetup.device_spots, [&](const CMYKCOLOUR& spot) {
        // What counts is the kind of ink, not its name: a spot stays as soon as one band of the
        // profile has its type.
        for (std::size_t i = first; i < profile->bands.size(); ++i)
            if (profile->bands[i].band_type == spot.band_type) return false;
        // These stay although the printer lacks them, so that they go on being known as spots and
        // aren't mixed of other inks.
        if (spot.band_type == BAND_WHITE || spot.band_type == BAND_CLEAR) return false;
        const auto isSpot = [&](const std::string& colour) { return isSameInkName(colour, spot.name); };
        // A set-up may list spots that this document never uses. Those go without a message.
        if (std::ranges::any_of(colours, isSpot))
            KXLOG(LOG_LEVEL_WARNING,
                  "The printer has no %s ink in this mode. The colour \"%s\" is mixed of its other inks",
                  KXBandTypeToColour(spot.band_type).value_or(spot).name.c_str(), spot.name.c_str());
        return true;
    });
    return true;
}

// Whether one of the words in a colour's name is this one, as in "White_Underprint".
static bool holdsWord(const std::string& colour, const char* word)
{
    // Every ASCII character that isn't a letter becomes a space, so "White-2" leaves the word
    // "White". Bytes from 128 up are kept, else "Weiß" would be cut in two. Whole words are
    // compared, so "Black" doesn't hold "Lack".
    std::string letters = colour;
    std::ranges::replace_if(
        letters, [](unsigned char c) { return c < 128 && !std::isalpha(c); }, ' ');
    std::istringstream words(letters);
    return std::any_of(std::istream_iterator<std::string>(words), {},
                       [word](const std::string& each) { return isSameInkName(each, word); });
}

// The colours that the set-up's colour lists give values to.
static std::vector<std::string> listedColours(const PAGESETUP& pagesetup)
{
    std::vector<std::string> names;
    const auto take = [&](const auto& list, std::string KXCOMBOCOLOUR::*name) {
        if (list) std::ranges::transform(*list, std::back_inserter(names), name);
    };
    // Only one of the two replacement lists counts: the imaging one is read just when the other
    // key isn't set.
    const auto replacing =
        pagesetup.replace_colours_key.isSet() ? pagesetup.replace_colours_key : pagesetup.imaging_replace_colours_key;
    // Of a replacement the source name is taken, since that is what the document calls the colour.
    // A list that can't be read adds nothing.
    take(KXGetDBFileUsingKey(replacing), &KXCOMBOCOLOUR::source_name);
    take(KXGetDBFileUsingKey(pagesetup.special_colours_key), &KXCOMBOCOLOUR::name);
    return names;
}

// Programs write the names of colour books in several ways, such as "Red 485 C" and "Red 485C". But "Red 1.5" isn't
// "Red 15".
static void tellOfMisspeltColour(const std::string& colour, const std::vector<std::string>& listed)
{
    const auto bare = [](const std::string& name) {
        // For the first character, i - 1 wraps round to the largest value, which fails the bound
        // and so counts as no digit.
        const auto isDigit = [&](std::size_t at) { return at < name.size() && name[at] >= '0' && name[at] <= '9'; };
        std::string letters;
        for (std::size_t i = 0; i < name.size(); ++i) {
            const auto c = static_cast<unsigned char>(name[i]);
            // Other characters are dropped unless they stand between two digits. "Red 485 C" and
            // "Red 485C" both become "Red485C", while "Red 1.5" becomes "Red1.5" and stays apart
            // from "Red15".
            if (c >= 128 || std::isalnum(c) || (isDigit(i - 1) && isDigit(i + 1))) letters += name[i];
        }
        return letters;
    };
    // The caller has ruled out colours that a list names as they are, so a match here differs only
    // in the characters that were dropped.
    for (const std::string& name : listed)
        if (isSameInkName(bare(name), bare(colour)))
            KXLOG(LOG_LEVEL_WARNING,
                  "The document's colour \"%s\" isn't printed as the colour list says, since it is called \"%s\" there",
                  colour.c_str(), name.c_str());
}

// Then the line of a cutter can be tied to varnish. Printers in RGB would lose their brightest colours by a list of
// inks, which is too much for a line.
static bool leavesOutVarnish(PAGESETUP pagesetup)
{
    // The set-up is a copy of its own, since asking for the profile may merge the job ticket and
    // media set-up into it. Without a profile, varnish counts as left out.
    if (isDrawnInLight(pagesetup)) return false;
    const auto printer = GetPaperProfileForPagesetup(pagesetup);
    return !printer || !std::ranges::count(printer->bands, BAND_CLEAR, &PAPERPROFILEBAND::band_type);
}

void tellOfUntiedInks(const PAGESETUP& pagesetup, const KXJOB& job, const std::vector<std::string>& colours)
{
    constexpr struct {
        const char* name;
        BANDTYPE ink;
        bool in_names = true;      // also a word of a longer name; "Clear Blue" is a colour
        bool is_left_out = false;  // it is for a cutter
    } usual_names[] = {{"White", BAND_WHITE},
                       {"Weiss", BAND_WHITE},
                       {"Weiß", BAND_WHITE},
                       {"Underbase", BAND_WHITE},
                       {"Varnish", BAND_CLEAR},
                       {"Lack", BAND_CLEAR},
                       {"Clear", BAND_CLEAR, false},
                       {"Metallic", BAND_METALLIC, false},
                       {"CutContour", BAND_CLEAR, false, true}};
    // Plates that already hold inks aren't matched by colour name, so advice about tying names
    // would be of no use for them.
    const bool holds_inks = isDraxelNestedKXJOB(job) || hasPlatesOfItsOwn(job, pagesetup);
    if (holds_inks || pagesetup.options2 & OPTION2_SCREENPRINT) return;
    const std::vector<std::string> listed = listedColours(pagesetup);
    // A working copy that grows with each colour found. It stops double reports and later becomes
    // the value that the message suggests.
    std::vector<CMYKCOLOUR> spots = pagesetup.device_spots;
    std::string untied;
    for (const std::string& colour : colours) {
        const auto isColour = [&](const std::string& name) { return isSameInkName(name, colour); };
        if (std::ranges::any_of(listed, isColour)) continue;
        tellOfMisspeltColour(colour, listed);
        for (const auto& [name, ink, in_names, is_left_out] : usual_names) {
            // A name without in_names must match the whole colour: "Clear" is varnish, "Clear
            // Blue" isn't.
            const bool is_meant = isColour(name) || (in_names && holdsWord(colour, name));
            // "White Underbase" fits two rows of the table. The first adds it to spots, so the
            // second finds it there and it is named once.
            if (!is_meant || std::ranges::any_of(spots, isColour, &CMYKCOLOUR::name)) continue;
            if (is_left_out && !leavesOutVarnish(pagesetup)) continue;
            untied += (untied.empty() ? "" : ", ") + colour;
            spots.push_back({.name = colour, .band_type = ink});
        }
    }
    if (untied.empty()) return;

    std::string media, list;
    KXDBFindIdFromKey(job.media_key.isSet() ? job.media_key : pagesetup.media_key, TYPE_MEDIASETUP, &media);
    // The suggested value holds the spots that the set-up has already besides the new ones,
    // because the command gives the field as a whole.
    for (const CMYKCOLOUR& spot : spots)
        list += (list.empty() ? "" : ", ") + ("{\"name\": \"" + spot.name + "\", \"band_type\": ") +
                std::to_string(spot.band_type) + '}';
    KXLOG(LOG_LEVEL_WARNING,
          "The document's colour %s is printed in the colour that stands for it on the screen. If it is meant for an "
          "ink of the printer, or for a cutter: bin/kxclient set media %s %s",
          untied.c_str(), KXShellWord(media).c_str(), KXShellWord("device_spots=[" + list + ']').c_str());
}

void tellOfEmptyCoatings(PAGESETUP& pagesetup, const KXJOB& job)
{
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    const bool holds_inks = isDraxelNestedKXJOB(job) || hasPlatesOfItsOwn(job, pagesetup);
    // The first file is opened below, so an empty list must end here.
    if (!page || page->files.empty() || holds_inks || pagesetup.device_spots.empty() ||
        pagesetup.options2 & OPTION2_SCREENPRINT)
        return;
    const auto image = OVIMG_Open(page->files.front().path);
    const auto printer = GetPaperProfileForPagesetup(pagesetup);
    if (!image || !printer) return;
    // The index of a colour in the page's list is also the number of its plate in the image.
    for (unsigned plate = 0; plate < page->colours.size(); ++plate)
        for (const CMYKCOLOUR& spot : pagesetup.device_spots) {
            const std::string& name = page->colours[plate].name;
            // The plate is examined last, and so only for a coating that the set-up ties to this
            // name and the printer has.
            if (isCoating(spot.band_type) && isSameInkName(name, spot.name) &&
                std::ranges::count(printer->bands, spot.band_type, &PAPERPROFILEBAND::band_type) &&
                isBlankPlate(*image, plate, page->flags & PAGEFLAG_NEGATIVE))
                KXLOG(
                    LOG_LEVEL_WARNING,
                    "The page has the colour \"%s\", but nothing of it is printed: it is hidden, lies beside the page, "
                    "or below something that doesn't overprint. No ink is generated in its place",
                    name.c_str());
        }
}

bool fitPagesetupToDriver(PAGESETUP& pagesetup, const KXJOB& job)
{
    const OUTPUTDRIVERINFO* const driver = GetOutputDriverInfoByPagesetup(pagesetup);
    if (driver && !mediaFits(*driver, pagesetup, job)) return false;
    // This may write another resolution into the set-up, so the check against the driver's list
    // has to come after it.
    if (GetResolutionFromOutputDriver(pagesetup)) {
        KXLOG(LOG_LEVEL_ERROR, "Unable to get printer for job %s", job.name.c_str());
        return false;
    }
    if (driver && !resolutionFits(*driver, pagesetup)) return false;

    std::vector<std::string> colours;
    if (const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED))
        for (const CMYKCOLOUR& colour : page->colours) colours.push_back(colour.name);
    // Must run before missing inks are taken out. Otherwise a spot just removed, such as
    // "Metallic" on a printer without that ink, would be reported as never tied.
    tellOfUntiedInks(pagesetup, job, colours);
    return takeOutMissingInks(pagesetup, colours);
}
