/*
 * Fills the records through which a module learns about a job, from the model, the laid-out page
 * and the print job. The RECORDS constructor runs the fill functions in a fixed order: job,
 * adjustments, texts and paths first, then the pointers between them, then the model's amendment,
 * and the page last. The page comes last because it depends on the job's mode flags. Texts and
 * paths that the records point to are kept as members of RECORDS, so that the pointers hold as
 * long as the object does.
 */
#include "plugins/drivers/epson_modules/emodule/common/records.h"

#include "plugins/drivers/common/charts.h"
#include "plugins/drivers/epson_modules/common/job.h"

#include <cmath>

using epson_modules::cutToBytes;

namespace emodule {
namespace {

enum : std::uint32_t { FORMAT_CMYK = 4, FORMAT_RGB = 7, FORMAT_16_BITS = 0x80 };
enum : std::uint32_t { COLOUR_UNMANAGED = 4, COLOUR_BLACK_AND_WHITE = 7 };

std::uint32_t modeFlags(const RECORDFORMAT& format, const PAGE& page)
{
    // Bits add up from the print mode and from the printer's format for this colour; neither can
    // clear a bit that the other sets.
    std::uint32_t flags = page.config.printmode.flags | format.mode_flags.of(page.rgb);
    if (page.config.settings[BIDIRECTIONAL]) flags |= MODE_BIDIRECTIONAL;
    return flags;
}

std::uint32_t jobFlags(const MODEL& model, const PAGE& page, const KXJOB& job)
{
    const SETTINGS& settings = page.config.settings;
    // The cutter setting goes in unchanged, so its values have to be bits of the job flags
    // themselves.
    std::uint32_t flags = JOB_ALWAYS | unsigned(settings[CUTTER]);
    if (page.isBorderless()) flags |= model.records.borderless_flags;
    else if (settings[BOTTOM_MARGIN_MINIMUM]) flags |= JOB_LEAST_MARGIN;
    if (page.config.source.feed == FEED::BANNER) flags |= JOB_BANNER;
    if (settings[PAPER_SAVE]) flags |= JOB_PAPER_SAVE;
    if ((model.flags & OUTPUTDRIVER_MEASURES_CHARTS) && isMeasuredByPrinter(job)) flags |= JOB_MEASURED;
    return flags;
}

void fillJob(const MODEL& model, const PAGE& page, const KXJOB& printed, _tagPRTSTRUCT3& job)
{
    const PRINTMODE& mode = page.config.printmode;
    job.version = model.records.job_version.of(page.rgb);
    // A black page goes as RGB too, since layOutPage sets `rgb` for both. With 16 bits the formats
    // become 0x87 for RGB and 0x84 for CMYK.
    job.format = page.rgb ? FORMAT_RGB : FORMAT_CMYK;
    if (page.bits == 16) job.format |= FORMAT_16_BITS;
    job.output = job.output2 = model.records.output_code;
    job.xdpi = page.x_dpi;
    job.ydpi = page.y_dpi;
    job.modeXdpi = mode.x_dpi;
    job.modeYdpi = mode.y_dpi;
    job.paperWidth = std::uint32_t(page.paper_width);
    job.paperLength = std::uint32_t(page.paper_length);
    job.width = job.width2 = std::uint32_t(page.printable_width);
    job.length = job.length2 = std::uint32_t(page.printable_length);
    job.bottom = model.records.bottom(page);
    job.media = page.config.paper.media_code;
    job.bits = mode.bits;
    job.modeFlags = modeFlags(model.records, page);
    job.jobFlags = jobFlags(model, page, printed);
    job.source = page.config.source.code;
    job.sheet = page.sheet_code;
    job.allOnes = 0xFFFF;
    job.extra = mode.extra;
    job.identifier = mode.identifier;
}

void fillAdjustments(const RECORDFORMAT& format, const SETTINGS& settings, tagMEDIAADJUST& adjust)
{
    // A setting at its neutral value leaves its field and its mask bit at 0, so the mask names
    // just the adjustments that differ from neutral.
    const auto set = [&]<class Field>(Field& field, std::uint32_t bit, SETTING setting, int neutral = 0) {
        if (settings[setting] == neutral) return;
        field = Field(settings[setting]);
        adjust.mask |= bit;
    };
    adjust.version = format.adjustment_version;
    set(adjust.inkDuty, ADJUST_INK_DUTY, INK_DUTY, NEUTRAL_INK_DUTY);
    set(adjust.dryPerPass, ADJUST_PASS_DRYING_TIME, PASS_DRYING_TIME);
    set(adjust.thickness, ADJUST_THICKNESS, THICKNESS, DEFAULT_THICKNESS);
    set(adjust.suction, ADJUST_SUCTION, SUCTION);
    set(adjust.dryTime, ADJUST_DRYING_TIME, DRYING_TIME);
    set(adjust.platenGap, ADJUST_PLATEN_GAP, PLATEN_GAP);
    set(adjust.rollTension, ADJUST_ROLL_TENSION, ROLL_TENSION);
    if (const double percent = settings.number(FEED_ADJUSTMENT); std::abs(percent) > 0) {
        // A feed of 0.7 percent makes 128 units, and fractions of a unit are cut off. Negative
        // values wrap into 16 bits: -0.7 percent makes -128, stored as 65408.
        adjust.feed = std::uint16_t(int(percent / 0.7 * 128));
        adjust.mask |= ADJUST_FEED;
    }
    if (format.neutral_channels) std::ranges::fill(adjust.channelDuty, NEUTRAL_INK_DUTY);
}

// The result points to the given characters and copies none, so they have to outlive the record: a
// literal, a text of the model or a member of RECORDS, but not a local string.
EMODULETEXT textOf(std::string_view text) { return {text.data(), std::uint32_t(text.size())}; }

void fillInfo(const MODEL& model, const PAGE& page, const KXJOB& printed, RECORDS& records)
{
    const JOBTEXTS& texts = model.records.texts;
    tagJOBINFO& info = records.info;
    info.version = texts.version;
    if (texts.leading_one) info.one = textOf("\x01");
    info.application = textOf(texts.application);
    records.document = cutToBytes(printed.name, texts.longest_document);
    info.document = textOf(records.document);
    if (texts.job_id) info.jobId = printed.id;
    if (texts.maker) {
        info.host = textOf("localhost");
        info.maker = textOf(texts.maker);
        // The module gets the system's name, with its NUL, in a field of spaces.
        records.system = std::string(texts.system) + '\0';
        // The buffer is always 64 bytes long, whatever the name's length. c_str() ends the counted
        // text at the NUL, so a name of 10 letters gives a length of 10, with the NUL and the
        // spaces lying behind it.
        records.system.resize(64, ' ');
        info.system = textOf(records.system.c_str());
        records.paper = cutToBytes(page.config.paper.name, 10);
        info.paper = textOf(records.paper);
    }
    // A printer without this option leaves info.output empty, which differs from an option that is
    // switched off.
    if (optionOf(model.options, STORE_JOB)) {
        const bool store = page.config.settings[STORE_JOB];
        // Storing gives the bytes 1, 1, 0, 0, and not storing gives 0, 1, 0, 1.
        records.output_method = {store, 1, 0, !store};
        info.output = {records.output_method.data(), std::uint32_t(records.output_method.size())};
    }
}

void fillPaths(unsigned version, const MODULEPATHS& paths, tagPATHINFO& info)
{
    // An absent module becomes a null pointer here, not an empty string.
    const auto orNull = [](const std::string& path) { return path.empty() ? nullptr : path.c_str(); };
    info.version = version;
    info.module4 = orNull(paths.modules[3]);
    info.module5 = orNull(paths.modules[4]);
    // Below version 3 the address and the folder stay null.
    if (version < 3) return;
    info.address = paths.address.empty() ? "127.0.0.1" : paths.address.c_str();
    info.folder = paths.media_folder.c_str();
}

void fillPage(const RECORDFORMAT& format, const PAGE& layout, RECORDS& records)
{
    const SETTINGS& settings = layout.config.settings;
    tagHTSTRUCT3& page = records.page;
    page.version = format.page_version;
    // A print mode's own page word goes before the printer's, unless it is 0.
    page.page = layout.config.printmode.page_word ? layout.config.printmode.page_word : format.page_word;
    page.intent = 220;
    // The flag is read from the job record, so the job has to be filled and amended before this
    // runs.
    if (!(records.job.modeFlags & MODE_BLACK_AND_WHITE)) {
        // Managed colour needs both the setting and a page in sRGB; with either missing the
        // colours go unmanaged.
        page.colour = settings[PRINTER_COLOUR_MANAGEMENT] && layout.srgb ? format.managed_colour : COLOUR_UNMANAGED;
        return;
    }
    page.colour = COLOUR_BLACK_AND_WHITE;
    records.abwp = {.one = 1,
                    .x = settings[ABWP_X],
                    .y = settings[ABWP_Y],
                    .gamma = settings[ABWP_GAMMA],
                    .brightness = settings[ABWP_BRIGHTNESS],
                    .contrast = settings[ABWP_CONTRAST],
                    .shadow = settings[ABWP_SHADOW],
                    .highlight = settings[ABWP_HIGHLIGHT],
                    .density = settings[ABWP_DENSITY],
                    .highlightPoint = settings[ABWP_HIGHLIGHT_POINT]};
    page.abwp = &records.abwp;
}

}  // namespace

RECORDS::RECORDS(const MODEL& model, const PAGE& layout, MODULEPATHS files, const KXJOB& printed)
    : paths(std::move(files))
{
    const RECORDFORMAT& format = model.records;
    fillJob(model, layout, printed, job);
    fillAdjustments(format, layout.config.settings, adjust);
    fillInfo(model, layout, printed, *this);
    // This passes the member, because `files` has been moved from and the record keeps pointers
    // into the strings.
    fillPaths(format.paths_version, paths, path_info);
    job.adjust = &adjust;
    job.job = &info;
    // With version 0 the record is filled all the same, but the job doesn't point to it.
    if (format.paths_version) job.paths = &path_info;
    if (format.borderless_record && layout.isBorderless()) job.borderless = &borderless;
    // An absent module gives an empty string here, not null; an amendment can change that.
    option.module2 = paths.modules[1].c_str();
    option.module3 = paths.modules[2].c_str();
    option.kind = format.colour_kind.of(layout.rgb);
    // The amendment comes after the pointers, so that it can replace them, and before fillPage, so
    // that a change to the mode flags still reaches the page record.
    if (format.amend) format.amend(layout, *this);
    fillPage(format, layout, *this);
}

void printBlackAndWhiteWithoutEscP3(const PAGE&, RECORDS& records)
{
    // The black-and-white bit itself stays set, so fillPage still attaches the ABWP record.
    if (records.job.modeFlags & MODE_BLACK_AND_WHITE) records.job.modeFlags &= ~MODE_ESCP3;
}

}  // namespace emodule
