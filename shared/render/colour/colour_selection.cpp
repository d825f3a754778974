// Which profiles, transform and converters lead from the colours of a page to those of its printer.

#include "kxlib/colour/lists.h"
#include "kxlib/colour/icc.h"
#include "kxlib/colour/lut.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/output/paperprofile.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "shared/render/colour/colourspace.h"
#include "shared/render/colour/page_colours.h"
#include "shared/render/job/job_pagesetup.h"

#include <algorithm>
#include <iterator>
#include <lcms2.h>
#include <span>
#include <utility>

namespace {

// Stands for "no fixed signature": either the number of plates decides, or the source gets no
// transform. ICC signatures are four ASCII characters, so none has this value.
constexpr unsigned NO_SIGNATURE = 0xFFFFFFFF;
// Makes a set with one bit for each colour space: values 1 and 3 give binary 1010. A value has to
// be below the number of bits in an unsigned.
constexpr unsigned to(std::initializer_list<SERVER_COLOURSPACE> spaces)
{
    unsigned bits = 0;
    for (const SERVER_COLOURSPACE space : spaces) bits |= 1u << space;
    return bits;
}
// The spaces a printer can have. Lab, separated plates and CMYK with a second set occur as sources
// alone.
constexpr unsigned ANY =
    to({CS_BLACK, CS_RGB, CS_CMYK, CS_SIX_COLOUR, CS_HEXACHROME, CS_NCOLOUR, CS_CMYKRGB, CS_GREY, CS_CMYKNCOLOUR});
// Between these, plainLine can convert without a profile, so black, grey and RGB pages need a
// transform here only under colour management.
constexpr unsigned LIGHT = to({CS_BLACK, CS_RGB, CS_GREY});

// Which colour spaces a page can be printed in. Between like ones only colour management converts; others have a
// transform always.
struct SOURCEROW {
    SERVER_COLOURSPACE source;
    unsigned signature;  // of the transform's side; of plates it follows from their number
    // Which profile of the page set-up describes the source. A profile embedded in the document
    // takes the same place. NONE stands for Lab, which needs no profile, and for inks that go to
    // the same inks.
    enum { NONE, RGB_SIDE, PRESS } profile;
    unsigned destinations;  // bit of each
    // CMYK for a CMYK printer stays as it is while the option is off; CMYK for an n-colour printer
    // gets a transform either way.
    unsigned only_managed;  // of these, those that need the colour-management option
    const char* refusal;    // of other destinations; null: "Unknown dst colourspace"
};
// clang-format off
constexpr SOURCEROW sources[] = {
    {CS_BLACK,               cmsSigGrayData, SOURCEROW::RGB_SIDE, ANY, LIGHT, nullptr},
    {CS_GREY,                cmsSigGrayData, SOURCEROW::RGB_SIDE, ANY, LIGHT, nullptr},
    {CS_RGB,                 cmsSigRgbData,  SOURCEROW::RGB_SIDE, ANY, LIGHT, nullptr},
    {CS_CMYK,                cmsSigCmykData, SOURCEROW::PRESS,    ANY, to({CS_CMYK, CS_SIX_COLOUR, CS_HEXACHROME, CS_CMYKRGB}), nullptr},
    {CS_LAB,                 cmsSigLabData,  SOURCEROW::NONE,     ANY, 0, nullptr},
    {CS_SEPARATIONS,         NO_SIGNATURE,   SOURCEROW::PRESS,    ANY, 0, nullptr},
    {CS_RGB_SEPARATIONS,     cmsSigRgbData,  SOURCEROW::RGB_SIDE, ANY, 0, nullptr},
    {CS_CMYK_AND_CMYK,       cmsSigCmykData, SOURCEROW::PRESS,    to({CS_CMYK, CS_SIX_COLOUR, CS_CMYKRGB, CS_HEXACHROME, CS_CMYKNCOLOUR}),
                                                                  to({CS_CMYK, CS_SIX_COLOUR, CS_CMYKRGB}), nullptr},
    {CS_HEXACHROME,          NO_SIGNATURE,   SOURCEROW::NONE,     to({CS_HEXACHROME}), 0, "Hexachrome input is only available when output is also hexachrome"},
    {CS_CMYKRGB,             NO_SIGNATURE,   SOURCEROW::NONE,     to({CS_CMYKRGB}), 0, "CMYKRGB input is only available when output is also CMYKRGB"},
    {CS_CMYK_AND_HEXACHROME, cmsSigCmykData, SOURCEROW::PRESS,    to({CS_HEXACHROME}), 0, "Encounterd CMYK + CMYKOG input when output is not hexachrome"},
    {CS_CMYK_AND_CMYKRGB,    cmsSigCmykData, SOURCEROW::PRESS,    to({CS_CMYKRGB}), 0, "Encounterd CMYK + CMYKRGB input when output is not CMYKRGB"},
    {CS_CMYK_AND_NCOLOUR,    cmsSigCmykData, SOURCEROW::PRESS,    to({CS_CMYKNCOLOUR, CS_NCOLOUR}), 0, "Encounterd CMYK+Ncolour input when output is not CMYK+Ncolour"},
};
// clang-format on

// The row of a source and whether it leads to the destination; null after logging.
const SOURCEROW* findRow(SERVER_COLOURSPACE source, SERVER_COLOURSPACE destination)
{
    const auto row = std::find_if(std::begin(sources), std::end(sources),
                                  [&](const SOURCEROW& each) { return each.source == source; });
    if (row == std::end(sources)) {
        KXLOG(LOG_LEVEL_ERROR, "Unknown src colourspace %s", colourspaceHumanReadableName(source));
        return nullptr;
    }
    // The comparison stands first to keep the shift within the bits of the mask.
    if (destination <= CS_CMYKNCOLOUR && row->destinations & 1u << destination) return row;
    if (row->refusal)
        KXLOG(LOG_LEVEL_ERROR, "%s. Save the document in CMYK or RGB, or print it with a set-up for these inks",
              row->refusal);
    else
        KXLOG(LOG_LEVEL_ERROR, "Unknown dst colourspace %s->%s", colourspaceHumanReadableName(source),
              colourspaceHumanReadableName(destination));
    return nullptr;
}

// `bands` counts for the n-colour spaces alone. CS_SIX_COLOUR falls to the default because its
// profile ends at CMYK and the driver makes the six inks from that.
unsigned signatureOf(SERVER_COLOURSPACE destination, unsigned bands)
{
    switch (destination) {
    case CS_BLACK:
    case CS_GREY: return cmsSigGrayData;
    case CS_RGB: return cmsSigRgbData;
    case CS_HEXACHROME: return cmsSigMCH6Data;
    case CS_CMYKRGB: return cmsSig7colorData;
    case CS_NCOLOUR:
    case CS_CMYKNCOLOUR: return nclrSignature(bands);
    default: return cmsSigCmykData;
    }
}

// Whether one side of a device link has the colours of the page, or of its printer.
bool fitsDevicelink(unsigned signature, SERVER_COLOURSPACE space, bool output)
{
    // ICC has two signatures for six channels, and profiles for six inks come with either.
    const bool six = signature == cmsSig6colorData || signature == cmsSigMCH6Data;
    switch (space) {
    case CS_BLACK:
    case CS_GREY: return signature == cmsSigGrayData;
    case CS_RGB: return signature == cmsSigRgbData;
    case CS_CMYK:
    case CS_SIX_COLOUR:
    case CS_CMYK_AND_CMYK: return signature == cmsSigCmykData;
    case CS_HEXACHROME: return six;
    case CS_CMYKRGB: return signature == cmsSig7colorData;
    // The source side of a link describes the four CMYK planes; the second set doesn't pass
    // through the link.
    case CS_CMYK_AND_HEXACHROME: return output ? six : signature == cmsSigCmykData;
    case CS_CMYK_AND_CMYKRGB: return signature == (output ? unsigned{cmsSig7colorData} : unsigned{cmsSigCmykData});
    case CS_SEPARATIONS:
    case CS_NCOLOUR:
    case CS_CMYKNCOLOUR:
    case CS_CMYK_AND_NCOLOUR:
    case CS_RGB_SEPARATIONS:
        // Turning a signature into its channel count and back gives the same signature just for
        // those that nclrSignature itself makes, so this accepts n-colour of any count. The number
        // of plates is compared later, in makeTransform.
        return signature == cmsSigCmykData || signature == cmsSigMCH6Data ||
               signature == nclrSignature(numActualsChannelsFromIccColourspace(signature));
    default: return false;
    }
}

// Builds one COLOURSPACEOBJECT and is then used up, since make() moves the object out. The steps
// of make() pass their results on in the fields below, so their order matters. A step that fails
// ends the selection with null. On the way the page set-up and the stage of the caller are
// changed: profile names, the colour-management option, the stage's flags and its paper profile.
class SELECTION {
public:
    SELECTION(RENDEROBJECT& stage, const RENDEROBJECT& producer, const KXJOB& job, PAGESETUP& pagesetup)
        : stage_(stage), producer_(producer), job_(job), pagesetup_(pagesetup), source_(producer.colourspace),
          destination_(pagesetup.colourspace), chart_flags_(job.flags & (JOB_ICC_TARGET | JOB_NO_SEPARATIONS)),
          chart_job_(isCalcheckChart(job) && !haveDevicecolourCalcheckChart(pagesetup))
    {
    }

    std::unique_ptr<COLOURSPACEOBJECT> make()
    {
        // An impossible pair of colour spaces is turned down before any profile is read.
        const SOURCEROW* const row = findRow(source_, destination_);
        if (!row) return nullptr;
        const SYSTEMSETTINGS settings = KXGetSystemSettings().value_or(SYSTEMSETTINGS());
        // The usual names have to be in the page set-up before the object is created from it and
        // before paths and checks read them.
        nameUsualProfiles(pagesetup_.press_profile, pagesetup_.rgb_profile, settings);
        if (pagesetup_.output_profile.empty()) pagesetup_.output_profile = usualOutputProfile(destination_, settings);
        // The plates of a profiling target are meant for the printer's inks as they stand, so a
        // profile in the document isn't used for it.
        embedded_ = producer_.icc_profile && !(job_.flags & JOB_ICC_TARGET);
        chooseDevicelink();
        object_ = CreateDefaultColourSpaceObject(stage_, job_, pagesetup_, stage_.input.bits);
        if (!object_) return nullptr;
        describe();
        // checkTarget needs the plate and coating counts of describe(). An embedded profile
        // replaces a path, so it is adopted before the signatures are read from the paths below.
        if (!checkTarget() || !checkOutputProfile(*row) || (embedded_ && !adoptEmbeddedProfile(*row))) return nullptr;
        if (!press_path_.empty()) object_->source_signature = ICCColourspaceFromFile(press_path_);
        if (!output_path_.empty()) object_->output_signature = ICCColourspaceFromFile(output_path_);
        // The driver has to be open before its separations and tables are asked for, and the plate
        // renderer has to be there before makeTransform looks at it.
        if (!makePlateRenderer() || !openDriver() || !makeSeparations() || !mergeDriverTables()) return nullptr;
        if ((needsTransform(*row) && !makeTransform(*row)) || !limitInk()) return nullptr;
        const auto printed = static_cast<unsigned>(stage_.paper_profile->bands.size());
        // Planes that the stage's paper profile has beyond those of the object: 8 bands and 6
        // planes leave 2. The minimum makes it 0, not a huge number, if there are fewer bands.
        // printChannels empties these planes.
        object_->extra_planes = printed - std::min(printed, object_->planes);
        return ColourSpaceFindOwnSpots(*object_, stage_) ? nullptr : std::move(object_);
    }

private:
    void chooseDevicelink()
    {
        const std::string& name = pagesetup_.devicelink_profile;
        if (name.empty()) return;
        // A link starts from the page's own colours. It can't serve a page with an embedded
        // profile, which has to be honoured, nor a check chart in Lab on the same page. A chart of
        // device colours doesn't stand in its way.
        if (!embedded_ &&
            (!(pagesetup_.options2 & OPTION2_CALCHECK_CHART) || haveDevicecolourCalcheckChart(pagesetup_)))
            if (const auto link = GetICCProfileInfoFromFile(name))
                devicelink_ = !chart_job_ && fitsDevicelink(link->colourspace, source_, false) &&
                              fitsDevicelink(link->output_colourspace, destination_, true);
        // Reached also if the link's file gives no information. The job goes on with the single
        // profiles.
        if (!devicelink_)
            KXLOG(LOG_LEVEL_WARNING,
                  "Warning: You have an devicelink profile selected in your media, however it does not match the job "
                  "so the individual icc profiles from the jobticket and media were used");
    }

    void describe()
    {
        COLOURSPACEOBJECT& object = *object_;
        object.first_separation_table_key = pagesetup_.first_separation_table_key;
        object.second_separation_table_key = pagesetup_.second_separation_table_key;
        object.driver_options_key = pagesetup_.driver_options_key;
        object.paper_profile_key = pagesetup_.paper_profile_key;
        object.media_key = pagesetup_.media_key;
        object.source_colourspace = source_;
        object.destination_colourspace = destination_;
        // Light and ink output differ in what an empty pixel is and in how spots are added, so
        // each has a converter of its own.
        object.convert = isLightOrBlack(destination_) ? ColourSpaceConvertToLight : ColourSpaceConvertToInks;
        // Alpha is no colour and isn't counted. A producer with 7 channels, one of them alpha, has
        // 6 source channels; with 2 device spots that leaves 4 plates.
        object.source_channels = producer_.channels - scanlinebufHaveAlpha(producer_.output);
        object.device_spots = static_cast<unsigned>(stage_.device_spots.size());
        plates_ = object.source_channels - object.device_spots;
        object.channels = numberofBandsFromColourSpaceAndPaperprofile(destination_, object.colourspace_paper_profile);
        if (destination_ == CS_SIX_COLOUR) object.channels = 4;  // the driver makes six of them
        if (destination_ == CS_NCOLOUR) findCoatings();

        // How many of the leading plates the profile reads; plates behind them are spots for the
        // renderer. adoptEmbeddedProfile replaces the number if the document brings a profile.
        if (destination_ == CS_BLACK || destination_ == CS_GREY) object.profile_channels = 1;
        else if (source_ == CS_RGB_SEPARATIONS) object.profile_channels = 3;
        else
            object.profile_channels =
                numChannelsICCProfile(devicelink_ ? pagesetup_.devicelink_profile : pagesetup_.press_profile);
        // separated plates of RGB go by the intent for inks
        const bool as_rgb = isLightOrBlack(source_) && source_ != CS_RGB_SEPARATIONS;
        // The page set-up's own count is kept in `intent_` for the tweaks, and the ICC number goes
        // to the object for transforms and masks.
        intent_ = static_cast<int>(as_rgb ? pagesetup_.intent_rgb : pagesetup_.intent);
        object.icc_intent = toIccIntent(intent_);
        rgb_path_ = iccPath(pagesetup_.rgb_profile);
        press_path_ = iccPath(pagesetup_.press_profile);
        output_path_ = iccPath(pagesetup_.output_profile);
    }

    // The index of a band is also that of its plane. They are collected in rising order, which
    // leaveOutCoatings depends on.
    void findCoatings()
    {
        const std::vector<PAPERPROFILEBAND>& bands = object_->colourspace_paper_profile.bands;
        for (unsigned i = 0; i < bands.size(); ++i)
            if (isCoating(bands[i].band_type)) object_->coatings.push_back(i);
    }
    // Grey and black pages have no other black than the black ink of the document.
    bool retainsBlack() const
    {
        return retainBlackFromPagesetup(pagesetup_) || destination_ == CS_BLACK || destination_ == CS_GREY;
    }
    unsigned blackChannel() const  // of the output profile
    {
        // Counts the bands before the first black one. Cyan, coating, magenta, yellow, black gives
        // 3 for an n-colour printer, because its profile has no channel for the coating. Without a
        // black band the result is one past the last channel.
        unsigned channel = 0;
        for (const PAPERPROFILEBAND& band : object_->colourspace_paper_profile.bands) {
            if (band.band_type == BAND_BLACK) break;
            channel += !(destination_ == CS_NCOLOUR && isCoating(band.band_type));
        }
        return channel;
    }
    unsigned profiledChannels() const { return object_->channels - static_cast<unsigned>(object_->coatings.size()); }

    // A chart for making a profile has a plate for each channel of the printer.
    bool checkTarget() const
    {
        // A target that also has JOB_NO_SEPARATIONS set isn't counted, and neither is an ordinary
        // job.
        if (chart_flags_ != JOB_ICC_TARGET) return true;
        const unsigned wanted =
            numberofBandsFromColourSpaceAndPaperprofile(CS_NCOLOUR, object_->colourspace_paper_profile) -
            static_cast<unsigned>(object_->coatings.size());
        if (plates_ == wanted) return true;
        KXLOG(LOG_LEVEL_ERROR, "Submitted ICC target has %u channels, printer requires %u channels", plates_, wanted);
        return false;
    }

    // The installation has no usual profile for inks beyond CMYK. Charts for making one print without it.
    bool checkOutputProfile(const SOURCEROW& row) const
    {
        // A device link contains the way to the inks, so no output profile is needed beside it.
        if (devicelink_ || !needsTransform(row)) return true;
        if (!pagesetup_.output_profile.empty()) return hasChannelForEachInk();
        KXLOG(LOG_LEVEL_ERROR,
              "The colour space %s needs an output profile of your own, made for this printer's inks; the media set-up "
              "names none",
              colourspaceHumanReadableName(destination_));
        return false;
    }

    bool hasChannelForEachInk() const
    {
        // Other spaces have a fixed number of channels, which addProfiles compares. Here the
        // number depends on the printer: six bands with one coating need a profile with five
        // channels.
        if (destination_ != CS_NCOLOUR && destination_ != CS_CMYKNCOLOUR) return true;
        const unsigned channels = numChannelsICCProfile(pagesetup_.output_profile);
        if (channels == 0 || channels == profiledChannels()) return true;  // one that can't be read fails later
        // The message names the inks in band order without the coatings, so that the user can see
        // which profile to make or choose.
        std::string inks;
        const std::vector<CMYKCOLOUR> colours = PaperprofileToColourList(object_->colourspace_paper_profile);
        for (unsigned i = 0; i < colours.size(); ++i)
            if (std::ranges::count(object_->coatings, i) == 0) inks += (inks.empty() ? "" : ", ") + colours[i].name;
        KXLOG(LOG_LEVEL_ERROR, "The colour space %s needs an output profile with %u channels (%s); %s has %u",
              colourspaceHumanReadableName(destination_), profiledChannels(), inks.c_str(),
              pagesetup_.output_profile.c_str(), channels);
        return false;
    }

    bool adoptEmbeddedProfile(const SOURCEROW& row)
    {
        // The document's profile decides how many plates are read, whatever profile the page
        // set-up names.
        embedded_signature_ = ICCColourspaceMembased(*producer_.icc_profile);
        object_->profile_channels = numActualsChannelsFromIccColourspace(embedded_signature_);
        // Profiles are read by path, so the embedded one is written to a file. The member keeps it
        // until the selection is done; an empty path means that writing failed.
        embedded_profile_.emplace(*producer_.icc_profile);
        if (embedded_profile_->path.empty()) return false;
        // A page with its own profile is converted even if the set-up leaves colour management
        // off. needsTransform reads this bit later, so RGB to RGB gets a transform as well.
        pagesetup_.options2 |= OPTION2_COLOUR_MANAGEMENT;
        stage_.flags |= RENDER_PROFILE_USED;
        (row.profile == SOURCEROW::RGB_SIDE ? rgb_path_ : press_path_) = embedded_profile_->path;
        return true;
    }

    // Spot colours among separated plates. In light or black alone the renderer paints every plate, in inks those
    // behind the profile's.
    bool paintsAll() const { return isLightOrBlack(destination_); }
    bool makePlateRenderer()
    {
        const bool all = paintsAll();
        if (source_ != CS_RGB_SEPARATIONS && (source_ != CS_SEPARATIONS || job_.flags & JOB_ICC_TARGET)) return true;
        // For inks, four plates with a CMYK profile have no spots among them, and the transform
        // alone is enough.
        if (!all && plates_ == object_->profile_channels) return true;
        // The renderer finds each plate's colour by position, so the list must match the plates
        // one to one.
        if (producer_.colours.size() != plates_) {
            KXLOG(LOG_LEVEL_ERROR, "Number of input seps is different to the colour list");
            return false;
        }
        PLATESREQUEST request{.rgb_profile = rgb_path_,
                              .press_profile = press_path_,
                              .output_profile = output_path_,
                              .cmyk_profile = cmykProfileOf(pagesetup_),
                              .intent = object_->icc_intent,
                              .bits = object_->bits,
                              .retain_black = retainsBlack(),
                              .black_point = (pagesetup_.options2 & OPTION2_BLACK_POINT) != 0,
                              .rgb_plates = source_ == CS_RGB_SEPARATIONS,
                              .paint_over = !all,
                              .white_point = ICCTweakGetWhitepointUsingKey(pagesetup_.icc_tweak_key)};
        // With 6 plates and a profile for 4, the colours of plates 4 and 5 are passed, the same
        // ones that ColourSpaceConvertToInks hands over. If there are fewer plates than profile
        // channels, the minimum gives an empty list.
        request.colours.assign(producer_.colours.begin() + (all ? 0 : std::min(plates_, object_->profile_channels)),
                               producer_.colours.end());
        // Press inks are looked up just where the renderer paints separated ink plates in full.
        if (all && !request.rgb_plates && !findPressInks(request.press_inks)) return false;
        if (!loadDotgainCurves(request)) return false;
        // It paints as many planes as the output profile has channels.
        if (numActualsChannelsFromIccColourspace(object_->output_signature) == profiledChannels())
            object_->plate_renderer = KX_PlatesRendererInitCMYKCOLOUR(request);
        // This also covers an output profile whose channel count differs from the inks to be
        // painted, for which no renderer was tried.
        if (!object_->plate_renderer) KXLOG(LOG_LEVEL_ERROR, "Cannot create spot colour renderer");
        return object_->plate_renderer != nullptr;
    }

    bool findPressInks(std::vector<KXCOMBOCOLOUR>& inks) const
    {
        // An embedded profile for more than four inks goes before a stored ink set, and that
        // before the inks named in the press profile.
        if (embedded_ && object_->profile_channels > 4) {  // the document's plates, in their order
            for (unsigned i = 0; i < object_->profile_channels; ++i)
                inks.push_back({.name = producer_.colours[i].name});
            return true;
        }
        if (pagesetup_.press_inks_key.isSet()) {
            const auto stored = KXGetDBFileUsingKey(pagesetup_.press_inks_key);
            if (stored) inks = *stored;
            else KXLOG(LOG_LEVEL_ERROR, "Cannot load press ink set from pagesetup");
            // A set that was chosen but can't be loaded ends the job; the press profile doesn't
            // step in for it.
            return stored.has_value();
        }
        // Finding no inks here is no failure, and the list stays empty.
        if (!press_path_.empty())
            if (auto profile = GetICCProfileInfoFromFile(press_path_)) inks = std::move(profile->colorants);
        return true;
    }

    bool openDriver()
    {
        object_->driver = CreatePrinterDriverObject(pagesetup_);
        if (!object_->driver) {
            KXLOG(LOG_LEVEL_ERROR, "No printer callbacks found");
            return false;
        }
        if (destination_ != CS_SIX_COLOUR) return true;
        if (!object_->driver->OutputDriverInit6Colour) {
            KXLOG(LOG_LEVEL_ERROR, "No 6 colour callbacks found in printer driver");
            return false;
        }
        // sixColours writes six planes, so a printer with fewer gets no transform and the
        // selection ends below.
        if (object_->planes >= 6)
            object_->six_colour = object_->driver->OutputDriverInit6Colour(pagesetup_, CS_CMYK, CS_SIX_COLOUR);
        if (!object_->six_colour) KXLOG(LOG_LEVEL_ERROR, "Failed to initialise 6 colour transform");
        return object_->six_colour != nullptr;
    }

    // The stage's paper profile is that of its output: the driver's own where it separates, else the host's.
    bool makeSeparations()
    {
        // This stands until a driver that separates puts its own profile here, so it has to come
        // first.
        if (!stage_.paper_profile) stage_.paper_profile = object_->paper_profile;
        if (!(job_.flags & JOB_NO_SEPARATIONS)) {
            // A custom separation is made by the host. The driver's then follows only if it
            // accepts n-colour planes, and it reads those the host has made. Without a custom one
            // the driver separates straight from the printer's colour space or from CMYK.
            const bool custom = object_->paper_profile.flags & PAPERPROFILE_CUSTOM_SEPARATION;
            const bool takes_ncolour = object_->driver->info->flags & OUTPUTDRIVER_NCOLOUR_SEPS;
            if (custom && !makeCustomSeparation()) return false;
            if ((!custom || takes_ncolour) &&
                !makeDriverSeparation(custom ? CS_NCOLOUR : separationSource(takes_ncolour)))
                return false;
        }
        // Comes last, when it is settled whose paper profile the stage keeps.
        UpdatePaperProfileForContoneDevices(*stage_.paper_profile, *object_->driver->info, object_->bits);
        return true;
    }
    bool makeCustomSeparation()
    {
        COLOURSPACEOBJECT& object = *object_;
        // Leads from the bands that the profile's colours have to those that are printed, with the
        // device spots beside them.
        object.custom_seps = colourSepsInitFromPaperprofile(object.colourspace_paper_profile, object.paper_profile,
                                                            object.bits, stage_.device_spots);
        if (!object.custom_seps) KXLOG(LOG_LEVEL_ERROR, "Failed to initialise custom colour separation");
        return object.custom_seps != nullptr;
    }
    bool makeDriverSeparation(SERVER_COLOURSPACE from)
    {
        const PRINTERDRIVEROBJECT& driver = *object_->driver;
        // A driver needn't separate; the object then keeps the host's paper profile.
        if (!driver.OutputDriverColourSepsInit) return true;
        ColourSepsInfo*& seps = object_->driver_seps;
        seps = driver.OutputDriverColourSepsInit(from, pagesetup_, object_->bits, stage_.device_spots,
                                                 stage_.paper_profile);
        // Success takes both a handle and a paper profile.
        if (!seps || !stage_.paper_profile) {
            KXLOG(LOG_LEVEL_ERROR, "Failed to initialise printer dll colour transform, dst colourspace was %s",
                  colourspaceHumanReadableName(destination_));
            return false;
        }
        // For these it was asked for its profile alone.
        if (destination_ == CS_RGB || destination_ == CS_SIX_COLOUR)
            driver.OutputDriverColourSepsFree(std::exchange(seps, nullptr));
        return true;
    }
    // The colours the driver is told to expect. RGB and six-colour output ask as CMYK, and so does
    // n-colour if the driver doesn't take it.
    SERVER_COLOURSPACE separationSource(bool takes_ncolour) const
    {
        switch (destination_) {
        case CS_BLACK:
        case CS_HEXACHROME:
        case CS_CMYKRGB:
        case CS_GREY:
        case CS_CMYKNCOLOUR: return destination_;
        case CS_NCOLOUR: return takes_ncolour ? CS_NCOLOUR : CS_CMYK;
        default: return CS_CMYK;
        }
    }

    // The driver's tables come behind the curves of the same channels, so both become one.
    bool mergeDriverTables()
    {
        COLOURSPACEOBJECT& object = *object_;
        if (!object.driver->OutputDriverGetLuts) return true;
        // The driver's tables have 256 entries of one byte and can't serve deeper samples.
        if (object.bits != 8) {
            KXLOG(LOG_LEVEL_ERROR, "This printer driver is only supported when using 8 bit per pixel processing");
            return false;
        }
        // The tables start as identities, each value leading to itself, so one that the driver
        // leaves alone changes nothing. The comparison below then shows whether it filled in any.
        for (auto& table : object.driver_luts)
            for (unsigned i = 0; i < 256; ++i) table[i] = static_cast<std::uint8_t>(i);
        const DRIVERLUTS identities = object.driver_luts;
        object.driver->OutputDriverGetLuts(pagesetup_, object.driver_luts);
        object.driver_luts_active = object.driver_luts != identities;
        // For six colours the tables belong to the inks behind the driver's conversion, and
        // sixColours applies them there.
        if (!object.driver_luts_active || destination_ == CS_SIX_COLOUR) return true;

        // Which driver table belongs to which channel: the fifth and sixth channels take tables 8
        // and 9, and grey or black output takes the table of black, 3. RGB uses the first three
        // entries and CMYK the first four.
        static constexpr unsigned of_inks[] = {0, 1, 2, 3, 8, 9}, of_black[] = {3};
        std::span<const unsigned> tables;
        if (destination_ == CS_BLACK || destination_ == CS_GREY) tables = of_black;
        else if (destination_ == CS_RGB || destination_ == CS_CMYK || destination_ == CS_HEXACHROME)
            tables = std::span(of_inks).first(object.channels);
        for (std::size_t i = 0; i < std::min(tables.size(), object.channel_luts.size()); ++i) {
            const auto& table = object.driver_luts[tables[i]];
            if (mergeLUTs(object.curves[i], {.table = {table.begin(), table.end()}}, 8)) return false;
            // The pointer is fetched again because the merge has changed the curve behind it.
            object.channel_luts[i] = curveTable(object.curves[i], 8);
        }
        return true;
    }

    bool needsTransform(const SOURCEROW& row) const
    {
        // These sources are printed in the same inks, as their rows in the table demand, so there
        // is nothing to convert.
        if (source_ == CS_HEXACHROME || source_ == CS_CMYKRGB) return false;
        if (job_.flags & JOB_ICC_TARGET && plates_ == profiledChannels()) return false;  // the printer's own inks
        // For like spaces the option decides, and adoptEmbeddedProfile may have set it.
        if (row.only_managed & 1u << destination_) return pagesetup_.options2 & OPTION2_COLOUR_MANAGEMENT;
        const bool plates = source_ == CS_SEPARATIONS || source_ == CS_RGB_SEPARATIONS;
        // Separated plates of a chart, or of a job without separations, reach the inks
        // unconverted. Six colours are the exception, because the driver there needs CMYK.
        return !plates || !chart_flags_ || destination_ == CS_SIX_COLOUR;
    }

    unsigned sourceSignature(const SOURCEROW& row) const
    {
        if (source_ != CS_SEPARATIONS) return row.signature;
        // Where everything is painted, the plates don't pass through the transform, so the press
        // profile's own signature serves.
        if (paintsAll()) return object_->source_signature;
        // An embedded profile that covers all plates keeps its exact signature, which may differ
        // from the n-colour one for the same count. Otherwise the number of profiled channels
        // decides.
        return embedded_ && object_->profile_channels == plates_ ? embedded_signature_
                                                                 : nclrSignature(object_->profile_channels);
    }

    // The way through a source profile and the printer's, where no device link leads it.
    bool addProfiles(CMSREQUEST& request, const SOURCEROW& row)
    {
        COLOURSPACEOBJECT& object = *object_;
        request.destination_profile = output_path_;
        request.black_point = pagesetup_.options2 & OPTION2_BLACK_POINT;
        // Several signatures can stand for the same number of inks. If the count is right, the
        // profile's own is taken in place of the one that signatureOf made.
        if (destination_ == CS_NCOLOUR &&
            numActualsChannelsFromIccColourspace(object.output_signature) == profiledChannels())
            request.destination = object.output_signature;
        const unsigned wanted = numActualsChannelsFromIccColourspace(request.destination),
                       found = numActualsChannelsFromIccColourspace(object.output_signature);
        // A count of 0 means that the signature wasn't understood, and KXCMSInit is left to deal
        // with it. A profile for 6 inks on a CMYK printer ends here with 6 against 4.
        if (found && found != wanted) {
            KXLOG(
                LOG_LEVEL_ERROR,
                "The output profile %s is for %u inks or colours, but the printer has %u here. Name another one in the "
                "media set-up",
                pagesetup_.output_profile.c_str(), found, wanted);
            return false;
        }

        const bool press = row.profile == SOURCEROW::PRESS;
        if (row.profile != SOURCEROW::NONE) request.source_profile = press ? press_path_ : rgb_path_;
        // Lab ends here without a source profile, and so without tweaks, which belong to a pair of
        // profiles.
        if (request.source_profile.empty()) return true;
        object.source_signature = ICCColourspaceFromFile(request.source_profile);
        // Grey pages come with the profile of RGB ones, as a rule: their grey is the one that three equal channels
        // make.
        object.grey_as_rgb = request.source == cmsSigGrayData && object.source_signature == cmsSigRgbData;
        if (chart_job_ || object.grey_as_rgb) request.source = object.source_signature;
        // Tweak sets are compared by the names in the page set-up, not by the paths made from
        // them; an embedded profile has just its path.
        if (!pagesetup_.icc_tweak_key.isSet()) return true;
        return addTweaks(request, embedded_ ? embedded_profile_->path
                                  : press   ? pagesetup_.press_profile
                                            : pagesetup_.rgb_profile);
    }

    bool makeTransform(const SOURCEROW& row)
    {
        COLOURSPACEOBJECT& object = *object_;
        CMSREQUEST request{.source = sourceSignature(row),
                           .destination = signatureOf(destination_, profiledChannels()),
                           .intent = object.icc_intent,
                           .bits = object.bits,
                           .retain_black = retainsBlack(),
                           .black_channel = blackChannel()};
        // addProfiles may change both signatures of the request, so it comes before they are
        // checked and used.
        if (!devicelink_ && !addProfiles(request, row)) return false;
        if (devicelink_) request.devicelink_profile = iccPath(pagesetup_.devicelink_profile);
        if (devicelink_ && retainBlackFromPagesetup(pagesetup_))
            KXLOG(LOG_LEVEL_WARNING,
                  "retain_black has no effect beside a device link profile, which mixes black itself");
        // Asks whether the transform reads the page's planes directly. It doesn't for a check
        // chart, for grey repeated three times, or where the renderer paints every plate.
        const bool reads_plates = !chart_job_ && !object.grey_as_rgb && !(object.plate_renderer && paintsAll());
        // A transform that reads more planes than the line has would run into what lies behind
        // them. More plates than it reads are fine: of 6 plates a CMYK profile reads 4, and the
        // others are spots.
        if (const unsigned read = numActualsChannelsFromIccColourspace(request.source);
            reads_plates && read > plates_) {
            KXLOG(LOG_LEVEL_ERROR, "The page has %u plates, its profile has %u", plates_, read);
            return false;
        }
        object.transform = KXCMSInit(request);
        if (!object.transform) KXLOG(LOG_LEVEL_ERROR, "Cannot Initialise CMS");
        return object.transform != nullptr;
    }

    // A set of tweaks belongs to one pair of profiles.
    bool addTweaks(CMSREQUEST& request, const std::string& source) const
    {
        // A chosen set that can't be loaded ends the job, so that it isn't printed without its
        // corrections.
        const auto set = KXGetDBFileUsingKey(pagesetup_.icc_tweak_key);
        if (!set) {
            KXLOG(LOG_LEVEL_ERROR, "Could not load selected ICC tweakset");
            return false;
        }
        // Both names have to be equal, since corrections made for one pair of profiles would spoil
        // the colours of another.
        if (set->source_profile != source || set->destination_profile != pagesetup_.output_profile) {
            KXLOG(LOG_LEVEL_ERROR, "Selected tweak set is for %s -> %s", set->source_profile.c_str(),
                  set->destination_profile.c_str());
            KXLOG(LOG_LEVEL_ERROR, "You are using %s -> %s", source.c_str(), pagesetup_.output_profile.c_str());
            return false;
        }
        // Here the job goes on without tweaks. The test also keeps the index below within the
        // stored intents.
        if (intent_ < 0 || intent_ > 3) {
            KXLOG(LOG_LEVEL_WARNING, "Unsupported rendering intent %d ignoring icc tweakset", intent_);
            return true;
        }
        // Intent 3 has no entry of its own: it takes that of intent 1 and adds the set's white
        // point. Intents 0 to 2 use their own entry.
        request.tweak = set->tweaks[intent_ == 3 ? 1 : static_cast<unsigned>(intent_)];
        if (intent_ == 3) request.white_point = set->white_point;
        return true;
    }

    bool limitInk()
    {
        COLOURSPACEOBJECT& object = *object_;
        constexpr unsigned limited =
            to({CS_CMYK, CS_SIX_COLOUR, CS_HEXACHROME, CS_NCOLOUR, CS_CMYKRGB, CS_CMYKNCOLOUR});
        // Light output has no ink to limit, and a job without separations is printed with its
        // values as they are.
        if (job_.flags & JOB_NO_SEPARATIONS || !(limited & 1u << destination_)) return true;
        const PAPERPROFILE& profile = object.paper_profile;
        double all = 0;
        // The predicate adds 100 at each step, so the limits are compared in order with 100, 200,
        // 300 and so on. If all are equal nothing is limited and no limiter is made; 100, 200, 280
        // differs at the third step and gets one.
        if (std::all_of(profile.ink_limits.begin(), profile.ink_limits.end(),
                        [&](double limit) { return limit == (all += 100); }))
            return true;
        object.ink_limiter = InkLimitInit(profile, object.bits);
        // Such a limiter keeps the object from being replaced by interpolation tables.
        if (profile.ink_limit_mode == 4 && profile.ink_limit_parameter < 1) object.tables_allowed = false;
        return object.ink_limiter != nullptr;
    }

    // References to what the caller owns; they are needed while make() runs, and the finished
    // object doesn't get them from here.
    RENDEROBJECT& stage_;
    const RENDEROBJECT& producer_;
    const KXJOB& job_;
    PAGESETUP& pagesetup_;
    const SERVER_COLOURSPACE source_, destination_;
    // Equal to JOB_ICC_TARGET if the job is a target with separations, and 0 if it has neither
    // flag.
    const unsigned chart_flags_;
    const bool chart_job_;
    unsigned plates_ = 0;  // of the source, without those of device spots
    int intent_ = 0;       // as page set-ups count them
    // The two are never true together, since a device link is refused for a page with an embedded
    // profile.
    bool embedded_ = false, devicelink_ = false;
    unsigned embedded_signature_ = NO_SIGNATURE;
    // Files behind the names in the page set-up. One of the first two may be the embedded profile
    // instead.
    std::string rgb_path_, press_path_, output_path_;
    std::optional<SCRATCHPROFILE> embedded_profile_;  // whoever uses it has read it in the end
    // Moved out at the end of make(); after a failure it goes with the selection, along with what
    // it holds by then.
    std::unique_ptr<COLOURSPACEOBJECT> object_;
};

}  // namespace

// Returns null if a step fails. `stage` and `pagesetup` may be changed even then, so they
// shouldn't be taken for untouched after a failure.
std::unique_ptr<COLOURSPACEOBJECT> CreateColourSpaceObject(RENDEROBJECT& stage, const RENDEROBJECT& producer,
                                                           const KXJOB& job, PAGESETUP& pagesetup)
{
    return SELECTION(stage, producer, job, pagesetup).make();
}
