/*
 * Opens output driver plug-ins, binds their entry points and answers questions about resolution,
 * paper profile and bits per plate. CreatePrinterDriverObjectUsingDll makes the bound driver
 * objects; it also lets the driver set the resolution in the page set-up, which is why
 * GetResolutionFromOutputDriver makes an object and drops it again. Paper profiles come from the
 * driver or from a default, with the job ticket and the media merged into the page set-up
 * beforehand. The global kxdrivers has to be filled first.
 */
#include "shared/render/hosts/printer_driver.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/items/output.h"
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/output/paperprofile.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "shared/render/hosts/plugin_entry.h"
#include "shared/render/hosts/plugin_list.h"

#include <algorithm>
#include <utility>

namespace {

// Either part is enough: a known directory that holds no drivers counts as initialised.
bool driversKnown()
{
    if (!kxdrivers.directory.empty() || !kxdrivers.infos.empty()) return true;
    KXLOG(LOG_LEVEL_ERROR, "NULL kxdrivers structure. Drivers not initialised?");
    return false;
}

// Binds what every driver has, then what the flags promise. The first entry point that is missing ends it.
bool bindAll(PRINTERDRIVEROBJECT& driver, PAGESETUP* pagesetup)
{
#define BIND(NAME) bindEntry(driver.handle, driver.NAME, #NAME)
    // The chain stops at the first failure, so the log names one missing entry point and the ones
    // after it stay unbound.
    if (!BIND(OutputDriverInit) || !BIND(OutputDriverClose) || !BIND(OutputDriverWriteScanline) ||
        !BIND(OutputDriverCleanup) || !BIND(OutputDriverGetImagingModel))
        return false;

    // True only when all the wanted bits are set: a screened driver without
    // OUTPUTDRIVER_SCREEN_LEVELS needn't have OutputDriverGetScreenLevels, and defaultPaperProfile
    // tests for that.
    const auto has = [flags = driver.info->flags](unsigned wanted) { return (flags & wanted) == wanted; };
    if (has(OUTPUTDRIVER_SIX_COLOUR) &&
        !(BIND(OutputDriverInit6Colour) && BIND(OutputDriverConvert6Colour) && BIND(OutputDriverFree6Colour)))
        return false;
    if (has(OUTPUTDRIVER_SCREENED | OUTPUTDRIVER_SCREEN_LEVELS) && !BIND(OutputDriverGetScreenLevels)) return false;
    if (has(OUTPUTDRIVER_PAPER_PROFILE) && !BIND(OutputDriverGetPaperProfile)) return false;
    if (has(OUTPUTDRIVER_RESOLUTION)) {
        // Used once while the driver is bound and not kept: the driver writes the resolution into
        // the page set-up, and a non-zero result makes the whole creation fail. Without a page
        // set-up there is nothing to ask about, though the entry point must still exist.
        decltype(&::OutputDriverGetResolution) get_resolution = nullptr;
        if (!bindEntry(driver.handle, get_resolution, "OutputDriverGetResolution")) return false;
        if (pagesetup && get_resolution(*pagesetup)) {
            KXLOG(LOG_LEVEL_ERROR, "Could not get resolution from printer driver");
            return false;
        }
    }
    if (has(OUTPUTDRIVER_LUTS) && !BIND(OutputDriverGetLuts)) return false;
    if (has(OUTPUTDRIVER_PAGE_API) &&
        !(BIND(OutputDriverBeginJob) && BIND(OutputDriverBeginFrontPage) && BIND(OutputDriverBeginBackPage) &&
          BIND(OutputDriverEndPage) && BIND(OutputDriverEndJob)))
        return false;
    if (has(OUTPUTDRIVER_COLOUR_SEPS) &&
        !(BIND(OutputDriverColourSepsInit) && BIND(OutputDriverColourSepsConvert) && BIND(OutputDriverColourSepsFree)))
        return false;
    if (has(OUTPUTDRIVER_NOZZLE_CHECK) && !BIND(OutputDriverCreateNozzleCheckJob)) return false;
    if (!driver.info->printer_functions.empty() && !BIND(OutputDriverCreatePrinterFunctionJob)) return false;
    return !has(OUTPUTDRIVER_DOWNLOAD_EXTRAS) || BIND(OutputDriverDownloadExtrasPath);
#undef BIND
}

void squareWhenUnset(PAGESETUP& pagesetup)
{
    // The negated test takes in zero and negative values: 600 by 0 becomes 600 by 600.
    if (!(pagesetup.y_resolution > 0)) pagesetup.y_resolution = pagesetup.x_resolution;
}

bool mergeSetups(PAGESETUP& pagesetup)
{
    // Both loaders return zero on success. The job ticket goes first, and when it fails the media
    // isn't loaded.
    return !loadJobticketIntoPagesetupUsingKey(pagesetup, pagesetup.jobticket_key) &&
           !loadMediaIntoPagesetupUsingKey(pagesetup, pagesetup.media_key);
}

std::string driverFileOf(const PAGESETUP& pagesetup)
{
    const auto printer = KXPeekDBFile<TYPE_PRINTER>(KXDBFindIdFromKey(pagesetup.printer_key, TYPE_PRINTER));
    return printer ? printer->driver_file_name : "";
}

}  // namespace

void PRINTERDRIVEROBJECT::cleanup()
{
    // The pointer is cleared as it is handed over, so the destructor's own call does nothing after
    // an earlier cleanup.
    if (object && object->private_data) OutputDriverCleanup(std::exchange(object->private_data, nullptr));
}

// The plug-in is closed last because OutputDriverCleanup is code inside it. The handle is null
// when it never opened.
PRINTERDRIVEROBJECT::~PRINTERDRIVEROBJECT()
{
    cleanup();
    if (object) DestroyOutputDriverObject(std::move(object), true);
    if (handle) KXDllClose(handle);
}

std::unique_ptr<PRINTERDRIVEROBJECT> CreatePrinterDriverObjectUsingDll(PAGESETUP* pagesetup,
                                                                       const std::string& file_name)
{
    if (!driversKnown()) return nullptr;
    auto driver = std::make_unique<PRINTERDRIVEROBJECT>();
    driver->info = GetOutputDriverInfoByDllname(file_name);
    if (!driver->info) {
        KXLOG(LOG_LEVEL_ERROR, "Could not find printer info");
        return nullptr;
    }
    driver->path = kxdrivers.directory + "/" + driver->info->file_name;
    driver->handle = KXDllOpen(kxdrivers, driver->info->file_name);
    // On failure the destructor of the half-made object closes the handle.
    if (!driver->handle || !bindAll(*driver, pagesetup)) return nullptr;
    if (pagesetup) {
        // Has to follow bindAll, where the driver may have set the resolution; only what is left
        // unset then is made square.
        squareWhenUnset(*pagesetup);
        driver->x_resolution = pagesetup->x_resolution;
        driver->y_resolution = pagesetup->y_resolution;
    }
    return driver;
}

std::unique_ptr<PRINTERDRIVEROBJECT> CreatePrinterDriverObject(PAGESETUP& pagesetup)
{
    const std::string file_name = driverFileOf(pagesetup);
    if (file_name.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "Could not find printer for pagesetup");
        return nullptr;
    }
    return CreatePrinterDriverObjectUsingDll(&pagesetup, file_name);
}

std::vector<std::string> neededOfInstallation(const std::string& driver_file_name, const PAGESETUP& pagesetup,
                                              const std::string& address)
{
    // Opened without binding the other entry points, and closed on return. A driver that can't be
    // opened and one without this entry point give the same empty list.
    const PLUGIN driver(KXDllOpen(kxdrivers, driver_file_name));
    if (!driver) return {};
    const auto needs = KXDllSymbol<decltype(::OutputDriverNeeds)>(driver.get(), "OutputDriverNeeds");
    return needs ? needs(pagesetup, address) : std::vector<std::string>();
}

int GetResolutionFromOutputDriver(PAGESETUP& pagesetup)
{
    const OUTPUTDRIVERINFO* const info = GetOutputDriverInfoByPagesetup(pagesetup);
    // A driver that doesn't choose its own resolution needn't be loaded. When no driver is found,
    // creating it below fails too and gives -1.
    if (info && !(info->flags & OUTPUTDRIVER_RESOLUTION)) {
        squareWhenUnset(pagesetup);
        return 0;
    }
    return CreatePrinterDriverObject(pagesetup) ? 0 : -1;
}

void GetResolutionFromOutputDriverUsingMediasetup(MEDIASETUP& media)
{
    const OUTPUTDRIVERINFO* const info = GetOutputDriverInfoByDllname(media.driver_file_name);
    if (!info || !(info->flags & OUTPUTDRIVER_RESOLUTION)) return;
    // The driver works on a page set-up made for this purpose, so the media keeps its resolution
    // unless the driver could be made.
    PAGESETUP pagesetup = createPagesetupFromMedia(media);
    if (const auto driver = CreatePrinterDriverObjectUsingDll(&pagesetup, media.driver_file_name)) {
        media.x_resolution = driver->x_resolution;
        media.y_resolution = driver->y_resolution;
    }
}

// Made from the driver's description alone.
static PAPERPROFILE defaultPaperProfile(const PRINTERDRIVEROBJECT& driver, const PAGESETUP& pagesetup,
                                        const MEDIASETUP& media, unsigned bits)
{
    PAPERPROFILE profile;
    profile.colourspace = pagesetup.colourspace;
    profile.x_resolution = pagesetup.x_resolution;
    profile.y_resolution = pagesetup.y_resolution;

    PAPERPROFILEBAND band;
    band.flags = PAPERBAND_HOST_DEFAULT;
    const bool screened = driver.info->flags & OUTPUTDRIVER_SCREENED;
    if (screened) {
        // Two levels in one bit apply when the driver has no entry point for its screen levels.
        int levels = 2, screen_bits = 1;
        if (driver.OutputDriverGetScreenLevels) driver.OutputDriverGetScreenLevels(pagesetup, levels, screen_bits);
        band.bits = static_cast<std::uint16_t>(screen_bits);
        band.levels = static_cast<std::uint16_t>(levels);
    } else {
        band.bits = static_cast<std::uint16_t>(bits);
        // 8 bits give 1 << 8 = 256 levels. 16 bits would give 65536, one more than the field can
        // hold, so 65535 is stored.
        band.levels = static_cast<std::uint16_t>(bits < 16 ? 1u << bits : 0xFFFFu);
    }
    for (unsigned i = 0; i < NumberofBandsFromColourSpace(pagesetup.colourspace); ++i) {
        if (!screened) band.band_type = bandTypeFromColourspaceAndChannel(media.colourspace, i);
        profile.bands.push_back(band);
    }
    return profile;
}

std::optional<PAPERPROFILE> GetPaperProfileFromOutputDriver(PRINTERDRIVEROBJECT& driver, PAGESETUP& pagesetup,
                                                            unsigned bits, PROFILEBANDS bands)
{
    if (!mergeSetups(pagesetup)) return {};
    const auto media = KXGetDBFileUsingKey(pagesetup.media_key);
    if (!media) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot load mediasetup");
        return {};
    }

    std::optional<PAPERPROFILE> profile;
    if (!driver.OutputDriverGetPaperProfile) profile = defaultPaperProfile(driver, pagesetup, *media, bits);
    else if (!(profile = driver.OutputDriverGetPaperProfile(pagesetup))) {
        KXLOG(LOG_LEVEL_ERROR, "Could not retrieve paper profile");
        return {};
    }
    const bool contone = bands != PROFILEBANDS::AS_DESCRIBED && bits >= 8;
    if (contone) UpdatePaperProfileForContoneDevices(*profile, *driver.info, bits);
    RepairPaperProfile(*profile, *media);
    EnsurePaperProfileHasLInklimitArray(*profile);

    if (bands == PROFILEBANDS::SEPARATED && driver.OutputDriverColourSepsInit &&
        !(pagesetup.options2 & OPTION2_SCREENPRINT)) {
        const bool ncolour = pagesetup.colourspace == CS_NCOLOUR && driver.info->flags & OUTPUTDRIVER_NCOLOUR_SEPS;
        // The separations are set up only for what they do to the profile, so the handle is freed
        // at once, ahead of the test that may return. The profile is tested again because the call
        // may have emptied it.
        ColourSepsInfo* const seps =
            driver.OutputDriverColourSepsInit(ncolour ? CS_NCOLOUR : CS_CMYK, pagesetup, 8, {}, profile);
        if (seps) driver.OutputDriverColourSepsFree(seps);
        if (!seps || !profile) {
            KXLOG(LOG_LEVEL_ERROR, "Could not setup seps transform in printer driver");
            return {};
        }
        // Once more, as the separations may have changed the bands.
        if (contone) UpdatePaperProfileForContoneDevices(*profile, *driver.info, bits);
    }
    return profile;
}

std::optional<PAPERPROFILE> paperProfileOfPlates(PRINTERDRIVEROBJECT& driver, PAGESETUP& pagesetup, unsigned bits,
                                                 const std::vector<CMYKCOLOUR>& plates)
{
    auto profile = GetPaperProfileFromOutputDriver(driver, pagesetup, bits, PROFILEBANDS::SEPARATED);
    // The plates' order can be applied only when each band goes to one plate; with another count
    // the profile stays as it is.
    if (!profile || plates.size() != profile->bands.size()) return profile;
    std::vector<PAPERPROFILEBAND> left = profile->bands, ordered;
    for (const CMYKCOLOUR& plate : plates) {
        // Each band found is taken out of left, so two plates of one type get two different bands:
        // bands K, C, C for plates C, K, C come out as the first C, K, the second C. A plate
        // without a band returns the profile in its old order, as the new one is kept apart until
        // it is complete.
        const auto band = std::ranges::find(left, plate.band_type, &PAPERPROFILEBAND::band_type);
        if (band == left.end()) return profile;
        ordered.push_back(std::move(*band));
        left.erase(band);
    }
    profile->bands = std::move(ordered);
    return profile;
}

std::optional<PAPERPROFILE> GetPaperProfileForPagesetup(PAGESETUP& pagesetup)
{
    // first: the media set-up holds the options by which the driver chooses the resolution
    if (!mergeSetups(pagesetup)) return {};
    const auto driver = CreatePrinterDriverObject(pagesetup);
    return driver ? GetPaperProfileFromOutputDriver(*driver, pagesetup, 8) : std::nullopt;
}

std::optional<PAPERPROFILE> getColourspacePaperProfileForPagesetup(PAGESETUP& pagesetup)
{
    const unsigned bits = pagesetup.screening_method ? 1 : 8, levels = pagesetup.screening_method ? 2 : 256;
    if (pagesetup.colourspace == CS_CMYKNCOLOUR || pagesetup.colourspace == CS_NCOLOUR) {
        auto printer = GetPaperProfileForPagesetup(pagesetup);
        // CS_NCOLOUR without custom separation takes the printer's profile as it stands, and an
        // empty result is passed on too. Otherwise that profile is handed on to the making of the
        // default one.
        if (!printer || (pagesetup.colourspace == CS_NCOLOUR && !(printer->flags & PAPERPROFILE_CUSTOM_SEPARATION)))
            return printer;
        return defaultColourspacePaperProfileFromPagesetup(pagesetup, bits, levels, &*printer);
    }
    if (!(pagesetup.options2 & OPTION2_SCREENPRINT))
        return defaultColourspacePaperProfileFromPagesetup(pagesetup, bits, levels, nullptr);
    // A copy, so that the caller's page set-up keeps its colour space while the profile is made
    // for black alone.
    PAGESETUP black = pagesetup;
    black.colourspace = CS_BLACK;
    return defaultColourspacePaperProfileFromPagesetup(black, bits, levels, nullptr);
}

const OUTPUTDRIVERINFO* GetOutputDriverInfoByPagesetup(const PAGESETUP& pagesetup)
{
    return GetOutputDriverInfoByDllname(driverFileOf(pagesetup));
}

std::vector<PLUGINENTRY> GetOutputDriverInfoList()
{
    return driversKnown() ? pluginList(kxdrivers.infos) : std::vector<PLUGINENTRY>{};
}

// Nothing means an item that can't be read or is of another type; an empty string means that the
// item was found but its driver isn't in the table.
std::optional<std::string> getOutputdriverDllnameFromItemid(int item_id)
{
    std::string file_name;
    switch (KXGetPackettypeFromId(item_id)) {
    case TYPE_PAGESETUP:
        if (const auto reference = findPagesetupRef(KXDBFindKeyFromId(item_id)))
            file_name = reference->driver_file_name;
        else {
            KXLOG(LOG_LEVEL_ERROR, "Cannot find pagesetup id = %d", item_id);
            return {};
        }
        break;
    case TYPE_PRINTER:
        if (const auto printer = KXGetDBFileUsingId<TYPE_PRINTER>(item_id)) file_name = printer->driver_file_name;
        else {
            KXLOG(LOG_LEVEL_ERROR, "Cannot load ouput id = %d", item_id);
            return {};
        }
        break;
    case TYPE_MEDIASETUP:
        if (const auto media = KXGetDBFileUsingId<TYPE_MEDIASETUP>(item_id)) file_name = media->driver_file_name;
        else {
            KXLOG(LOG_LEVEL_ERROR, "Cannot load mediasetup id = %d", item_id);
            return {};
        }
        break;
    default: return {};
    }
    const OUTPUTDRIVERINFO* const info = GetOutputDriverInfoByDllname(file_name);
    return info ? kxdrivers.directory + "/" + info->file_name : "";
}

int printerGetBPPandScreenlevels(const PAPERPROFILE& profile, unsigned plates, std::vector<unsigned>& bits,
                                 std::vector<unsigned>& levels)
{
    // Surplus bands are allowed and left out: with six bands and four plates the first four are
    // reported. On failure both vectors keep their old contents.
    if (profile.bands.size() < plates) {
        KXLOG(LOG_LEVEL_ERROR, "Number of plates in paper profile is less than number of plates in pipeline");
        return -1;
    }
    bits.clear();
    levels.clear();
    for (unsigned i = 0; i < plates; ++i) {
        bits.push_back(profile.bands[i].bits);
        levels.push_back(profile.bands[i].levels);
    }
    return 0;
}
