/*
 * Turns the stored options of a driver into settings of the chosen printer model's media library,
 * and the library's choices back into options. The decoded PRINTER_MODEL gives the library's name.
 * refreshOptions fills the options from the library, storeOptions saves them and, where the
 * printer screens, sets up the ICC profile, and chosenQuality reads them back as the print quality
 * of a page. When the stored paper is out of date, chosenQuality runs refreshOptions on its own
 * copy, so printing doesn't change what is stored.
 */
#include "plugins/drivers/canon/ivec/common/media.h"

#include "libs/libkx_canon/ivec/downloads.h"
#include "libs/libkx_canon/ivec/medialib.h"

#include "kxlib/log/log.h"
#include "kxlib/usergui/settings.h"

namespace ivec {
namespace {

using canon::IVECMedialib;

// The media library of a printer has this name.
std::string modelName(const SETTINGS& settings)
{
    // The sum moves a C string pointer past the 13 characters of "imagePROGRAF ", so what is left
    // is the bare model name. It holds only for names that begin with that prefix, a condition
    // that usable() tests.
    return model.series.printers[std::size_t(settings[PRINTER_MODEL])] + printer_prefix.size();
}

canon::IVEC_MEDIALIB_PRINTMODETYPE printmodeType(const SETTINGS& settings, SERVER_COLOURSPACE colourspace)
{
    // The order matters: screened pages are halftone whatever their colour space, and CMYK wins
    // over a stored monochrome choice, which counts for RGB alone.
    if (model.inks) return canon::IVEC_MEDIALIB_PRINTMODE_HALFTONE;
    if (colourspace == CS_CMYK) return canon::IVEC_MEDIALIB_PRINTMODE_CMYK;
    return settings[MONOCHROME] ? canon::IVEC_MEDIALIB_PRINTMODE_MONOCHROME : canon::IVEC_MEDIALIB_PRINTMODE_RGB;
}

// The result is 0 for a depth that rows can't have.
unsigned printerBits(unsigned of_quality, SERVER_COLOURSPACE colourspace)
{
    // Screened rows have 1 or 2 bits. Any other depth becomes 0, which chosenQuality treats as a
    // failure.
    if (model.inks) return of_quality == 1 || of_quality == 2 ? of_quality : 0;
    // The library's depth is ignored here, so a quality of 12 bits still gives 8 for CMYK.
    if (colourspace == CS_CMYK || !model.deep_rgb) return 8;
    return of_quality == 8 || of_quality == 10 || of_quality == 12 ? of_quality : 0;
}

const USERGUIGADGET* paperOption(const USERGUI* options)
{
    return KXUserGuiFindGadget(canon::IVEC_GADGET_PAPERTYPE, options);
}

// The chosen paper as the printer lists it now, where a paper that was made again has another id. Nothing, after
// logging, if the printer has removed it: it can't print on it any more, though the options carry its record.
std::optional<LISTEDPAPER> presentPaper(const IVECMedialib& chosen, const std::string& model_name,
                                        const USERGUI* options, const std::string& printer_address)
{
    const LISTEDPAPER paper{chosen.mediaid(), chosen.medianame()};
    IVECMedialib present;
    // Without a library, or without media for the serial number below, nothing can show that the
    // paper is gone, so the chosen one is passed on as it was.
    if (present.open(model_name) != 0) return paper;
    const std::string own_number = present.serialNumberAt(printer_address);
    // The printer found at the address takes precedence; the serial number in the options serves
    // only when none is found there.
    present.setSerialNumber(own_number.empty() ? optionText(options, canon::IVEC_GADGET_SERIALNUMBER) : own_number);
    if (!present.hasMedia()) return paper;
    const std::vector<LISTEDPAPER> papers = present.listedPapers();
    // The entry may have another id than the chosen paper; chosenQuality compares the two to see
    // whether the options need a refresh.
    if (const LISTEDPAPER* const listed = findListed(paper, papers)) return *listed;
    refuseGonePaper(paper.name);
    return std::nullopt;
}

// A paper that was made again may lack what was chosen for it, and another printer's paper of the same name, too.
void warnOfLostChoices(const USERGUI& stored, const USERGUI& present)
{
    for (const unsigned id :
         {canon::IVEC_GADGET_PRINTQUALITY, canon::IVEC_GADGET_PRINTPURPOSE, canon::IVEC_GADGET_BLACKINK}) {
        const std::string before = optionText(&stored, id), now = optionText(&present, id);
        // An empty text on either side gives no warning; only a change from one named choice to
        // another does.
        if (!before.empty() && !now.empty() && before != now)
            KXLOG(LOG_LEVEL_WARNING, "The printer's paper no longer has the %s \"%s\"; \"%s\" takes its place",
                  KXUserGuiFindGadget(id, &stored)->label.c_str(), before.c_str(), now.c_str());
    }
}

// A new printer can't print until it has handed out its media, and one of them has been chosen.
void explainMissingMedia(const std::string& model_name, const USERGUI* options)
{
    const USERGUIGADGET* const paper = paperOption(options);
    // With a paper that is still there the cause lies elsewhere, and the caller's own message has
    // to do.
    if (paper && !isPaperGone(paper)) return;
    const canon::IVECARRIVALS papers = canon::ivecArrivingPapers(model_name);
    // A temporary library is opened just to learn whether the model has one; the cases below
    // depend on that and on the number of papers expected.
    const bool is_known = IVECMedialib().open(model_name) == 0;
    if (is_known && paper) refuseGonePaper(chosenPaper(paper).name);
    else if (is_known)
        KXLOG(LOG_LEVEL_ERROR, "No paper type is chosen: choose one in the driver options of the media set-up");
    else if (papers.expected != 0)
        KXLOG(LOG_LEVEL_ERROR, "The media of the %s are still arriving: %u of %u have come", model_name.c_str(),
              papers.received, papers.expected);
    else
        KXLOG(LOG_LEVEL_ERROR,
              "The media of the %s are not known yet (%s). The server fetches them from the printer: it must be of "
              "that model, switched on, and have a network destination with status monitoring",
              model_name.c_str(), IVECMedialib::medialibPath(model_name).c_str());
}

}  // namespace

std::string mediaLibraryOf(KXKEYTO<TYPE_USERGUI> key)
{
    return IVECMedialib::medialibPath(modelName(decodeOptions(key, model.options)));
}

std::optional<PRINTQUALITY> chosenQuality(const SETTINGS& settings, const USEROPTIONS& chosen,
                                          SERVER_COLOURSPACE colourspace, const std::string& printer_address,
                                          const char* failure)
{
    const std::string model_name = modelName(settings);
    // The lambdas below capture this pointer by reference, so once refresh() has moved it to the
    // copy, open() and select() use the copy too.
    const USERGUI* options = chosen;
    USERGUI refreshed;
    // The pointer moves only if refreshOptions succeeds, and after the warnings, which need the
    // old choices beside the new. After a failure the former options stay in use.
    const auto refresh = [&] {
        refreshed = *options;
        if (refreshOptions(refreshed, colourspace, printer_address) != 0) return;
        warnOfLostChoices(*options, refreshed);
        options = &refreshed;
    };
    if (isPaperGone(paperOption(options))) refresh();  // the model's papers came after the options had been stored
    IVECMedialib library;
    // The type comes from the page's colour space and is set before the library is opened, as in
    // refreshOptions.
    library.setPrintmodeType(printmodeType(settings, colourspace));
    const auto open = [&] { return options && library.open(options, model_name) == 0; };
    // Each call opens the library again, because the options may have been replaced since the last
    // one.
    const auto select = [&] { return open() && library.setPrintquality(options) == 0; };
    bool selected = select();
    if (selected) {
        const auto paper = presentPaper(library, model_name, options, printer_address);
        // presentPaper has already logged the reason.
        if (!paper) return std::nullopt;
        // A different id means that the paper was made again: if the options hold id A and the
        // printer now lists B, they are refilled and the quality is selected a second time from
        // them.
        if (paper->id != library.mediaid()) {
            refresh();
            selected = select();
        }
    }
    // This has to follow the last select(), which may have changed the library's depth.
    const unsigned bits = printerBits(library.bitsPerPixel, colourspace);
    if (!selected || bits == 0) {
        explainMissingMedia(model_name, options);
        // Opening once more tells the two failures apart: a library that opens lacks a usable
        // quality or depth, and one that doesn't is itself the trouble.
        KXLOG(LOG_LEVEL_ERROR, "%s", open() ? failure : "Failed to initialise media library");
        return std::nullopt;
    }
    return PRINTQUALITY{.media_id = library.mediaid(),
                        .name = library.printqualityType,
                        .purpose = library.printPurpose,
                        .bits = bits,
                        .x_resolution = library.xResolution,
                        .y_resolution = library.yResolution,
                        .matte_black = library.useMatteBlack(),
                        .brightness = library.brightness,
                        .contrast = library.contrast,
                        .tone_x = library.toneX,
                        .tone_y = library.toneY};
}

int refreshOptions(USERGUI& options, SERVER_COLOURSPACE colourspace, const std::string& printer_address)
{
    const bool has_colour_mode = model.offers(MONOCHROME);
    // The gadget is reset before the options are decoded, so that the settings, the print mode
    // type and the message at the end all see colour.
    if (has_colour_mode && colourspace == CS_CMYK) {
        // Only RGB pages can be printed in monochrome.
        USERGUIGADGET* const mode = KXUserGuiFindGadget(optionId(model.options, MONOCHROME), &options);
        if (mode) mode->value = 0;
    }

    const SETTINGS settings = decodeOptions(&options, model.options);
    const std::string model_name = modelName(settings);
    IVECMedialib library;
    library.setPrintmodeType(printmodeType(settings, colourspace));
    // A model whose media haven't arrived is no error, but papers left from another model must not
    // stay selectable.
    if (library.open(model_name) != 0) {
        IVECMedialib::removePapersOfOtherModel(options, model_name);
        return 0;
    }
    // Positions count from 0: the printer model is at 0 and the colour mode, if offered, at 1, so
    // the media options start at 2 or at 1.
    int position = has_colour_mode ? 2 : 1;  // behind the printer model and the colour mode
    if (library.updateUSERGUI(options, position, printer_address) == 0) {
        IVECMedialib::notePapersOfModel(options, model_name);
        return 0;
    }
    KXLOG(LOG_LEVEL_ERROR, "The %s has listed no media for %s", model_name.c_str(),
          settings[MONOCHROME] ? "monochrome photos" : "this driver");
    return -1;
}

int storeOptions(int media_id, USERGUI& options)
{
    const std::string model_name = modelName(decodeOptions(&options, model.options));
    // This may change the options, so it runs before they are stored.
    if (!model.inks) IVECMedialib::checkICC(options, model_name);
    // The former options must be read before the new ones overwrite them; setupICC is told whether
    // colour management was on until now.
    const std::optional<USERGUI> former = KXOutputDriverGetCustomData(media_id);
    const bool was_wanted = former && optionValue(&*former, canon::IVEC_GADGET_COLOURMANAGEMENT, 0) != 0;
    if (KXOutputDriverPutCustomData(media_id, options) != 0) return -1;
    return model.inks ? 0 : IVECMedialib::setupICC(media_id, &options, model_name, was_wanted);
}

}  // namespace ivec
