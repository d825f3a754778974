#include "libs/libkx_hplfp/settings.h"

#include "kxlib/log/log.h"
#include "kxlib/output/page_data.h"
#include "kxlib/system/random.h"
#include "kxlib/usergui/options.h"

#include <QDateTime>
#include <algorithm>
#include <cmath>

namespace hplfp {
namespace {

using PAGESETTINGS = HPLFPSDK::IPacker::IPageSettings;

// The SDK's numbers.
enum : int { SWITCH_DEFAULT = 2, COLLATE_BY_DOCUMENT = 1, FIRST_PAGE_ON_TOP = 0 };
enum : int { LAYOUT_STANDARD = 0, LAYOUT_CLIP_INSIDE = 2, BORDERLESS_CROP = 1 };
enum : int { AREA_FULL = 0, AREA_INKED = 1, SPACE_SRGB = 0, SPACE_DEVICE = 1 };
enum : int { INTENT_RELATIVE = 1, DRYING_NORMAL = 1, TRIMMER_ON = 0, TRIMMER_OFF = 1 };
enum : int { DESTINATION_BIN = 1, SOURCE_MANUAL_FEED = 8 };

// The choices in the order of the SDK's numbers, which begin with 0 for destinations and with 1 for sources.
constexpr std::string_view destinations[] = {
    "Auto", "Bin", "Roll", "Stacker", "Folder", "High Capacity Stacker", "Generic Accessory"};
constexpr std::string_view sources[] = {"", "Roll1", "Roll2", "Roll3", "Roll4", "Roll5", "Roll6", "Roll"};

int numberOf(const std::string& choice, std::span<const std::string_view> names, int otherwise)
{
    const auto found = std::ranges::find(names, choice);
    return choice.empty() || found == names.end() ? otherwise : int(found - names.begin());
}

int marginTypeOf(MARGINKIND kind)
{
    switch (kind) {
    case MARGINKIND::EXTENDED: return 1;
    case MARGINKIND::SMALL: return 2;
    case MARGINKIND::BORDERLESS: return 3;
    default: return 0;
    }
}

int setPrintmode(PAGESETTINGS& settings, const CAPABILITIES& printer, const PRINTMODE& mode)
{
    if (printer.hasPageSetting("RenderingResolution")) {
        const double dpi = std::trunc(mode.resolution.x);
        if (dpi != 1200 && dpi != 600 && dpi != 300) {
            KXLOG(LOG_LEVEL_ERROR, "Unsupported render resolution %f x %f dpi", mode.resolution.x, mode.resolution.y);
            return -1;
        }
        if (failed(settings.setRenderingResolution(int(dpi)), "while configuring render resolution")) return -1;
    }
    for (const XMLELEMENT& selectors : mode.element.all("printmodeList:Selectors")) {
        for (const XMLELEMENT& selector : selectors.all("SelectorList:Selector")) {
            const char* const key = selector.attribute("key").c_str();
            const char* const value = selector.attribute("value").c_str();
            if (const unsigned result = settings.setSelector(key, value)) {
                KXLOG(LOG_LEVEL_ERROR, "%s while trying to set %s to %s", errcodeToString(result), key, value);
                return -1;
            }
        }
    }
    return 0;
}

void setGeometry(PAGESETTINGS& settings, const CAPABILITIES& printer, const SELECTION& selection, unsigned width,
                 unsigned height)
{
    const USERGUI* const options = &selection.options;
    const auto has = [&](const char* name) { return printer.hasPageSetting(name); };
    if (has("MarginLayout"))
        settings.setMarginLayout(optionValue(options, CLIP_CONTENT, 0) ? LAYOUT_CLIP_INSIDE : LAYOUT_STANDARD);
    const MARGINKIND kind = has("MarginType") ? getMarginKind(options) : MARGINKIND::NORMAL;
    if (has("MarginType")) settings.setMarginType(marginTypeOf(kind));

    const auto distance = [](double units) { return HPLFPSDK::Types::MetricDistance{units, hp::UNITS_PER_INCH}; };
    const auto [left, top, right, bottom] = printer.getMargins(selection.source, kind);
    const hp::RESOLUTION dpi = selection.mode.resolution;
    if (has("LeftMargin")) settings.setLeftMargin(distance(left));
    if (has("RightMargin")) settings.setRightMargin(distance(right));
    if (has("TopMargin")) settings.setTopMargin(distance(top));
    if (has("BottomMargin")) settings.setBottomMargin(distance(bottom));
    if (has("Width")) settings.setWidth(distance(width * hp::UNITS_PER_INCH / dpi.x + left + right));
    if (has("Length")) settings.setLength(distance(height * hp::UNITS_PER_INCH / dpi.y + top + bottom));
    if (kind == MARGINKIND::BORDERLESS && has("BorderlessMethod")) settings.setBorderlessMethod(BORDERLESS_CROP);
    if (has("PrintArea")) settings.setPrintArea(optionValue(options, PRINT_AREA, 0) ? AREA_INKED : AREA_FULL);
}

void setColourAndPaperPath(PAGESETTINGS& settings, const CAPABILITIES& printer, const SELECTION& selection)
{
    const USERGUI* const options = &selection.options;
    const auto has = [&](const char* name) { return printer.hasPageSetting(name); };
    const auto oneOfFour = [&](OPTIONID id, int otherwise) {
        return optionChoice(options, id, 4, otherwise, otherwise);
    };

    if (has("OutputRenderIntent")) settings.setOutputRenderIntent(oneOfFour(RENDERING_INTENT, INTENT_RELATIVE));
    const bool srgb = declaredNumbers(options, selection.numbers) == hp::RGBNUMBERS::SRGB;
    if (has("ColorSpace")) settings.setColorSpace(srgb ? SPACE_SRGB : SPACE_DEVICE);
    if (has("PageCopies")) settings.setCopies(1);
    if (has("DryTimeMode")) settings.setDryTimeMode(oneOfFour(DRYING_TIME, DRYING_NORMAL));
    // The first choice of the side and of the policy leaves them to the printer.
    if (const int side = oneOfFour(DOUBLE_SIDED, 0); side && has("DualSide")) settings.setDualSide(side - 1);
    if (has("MediaDestination"))
        settings.setMediaDestination(numberOf(optionText(options, DESTINATION_TRAY), destinations, DESTINATION_BIN));
    if (has("MediaId")) settings.setMediaId(selection.mode.media_id.c_str());
    if (has("MediaSource"))
        settings.setMediaSource(numberOf(optionText(options, PAPER_SOURCE), sources, SOURCE_MANUAL_FEED));
    if (const int policy = oneOfFour(ROLL_SWITCHING, 0); policy && has("AutomaticRollSwitchPolicy"))
        settings.setAutomaticRollSwitchPolicy(policy - 1);
    if (const int trimmer = optionValue(options, V_TRIMMER, KNIFE_OFF);
        trimmer != KNIFE_PRINTERS_DEFAULT && has("YCutter"))
        settings.setYCutter(trimmer == KNIFE_ON ? TRIMMER_ON : TRIMMER_OFF);
}

}  // namespace

void fillJobSettings(HPLFPSDK::IPacker::IJobSettings& settings, const CAPABILITIES& printer, const USERGUI& options,
                     const std::string& job_name)
{
    const MAKERVALUES configured = KXMakerValues();
    const auto has = [&](const char* name) { return printer.hasJobSetting(name); };
    if (has("PartnerId")) settings.setPartnerId(configured.hp_partner_id.c_str());
    if (has("ApplicationName")) settings.setApplicationName("Kelvaro Orvane");
    if (has("ApplicationVersion")) settings.setApplicationVersion("9.1");
    if (has("ApplicationUuid")) settings.setApplicationUuid(configured.hp_application_uuid.c_str());
    if (has("JobName")) settings.setJobName(job_name.c_str());
    if (has("JobUuid")) settings.setJobUuid(KX_UUIDgen().c_str());
    if (has("UserName")) settings.setUserName("orvane");
    if (has("TimeStamp")) settings.setTimeStamp(QDateTime::currentDateTime().toString("yyyyMMddHHmmss").toUtf8());

    // The system has nothing to say about these, but some printers insist on them.
    const auto needs = [&](const char* name) { return printer.needsJobSetting(name); };
    if (needs("AccountId")) settings.setAccountId("165");
    if (needs("ProjectId")) settings.setProjectId("165");
    if (needs("AttendedMode")) settings.setAttendedMode(SWITCH_DEFAULT);
    if (needs("FMBillable")) settings.setFMBillable(SWITCH_DEFAULT);
    if (needs("FMToken")) settings.setFMToken(configured.hp_fm_token.c_str());
    if (needs("JobCollate")) settings.setJobCollate(COLLATE_BY_DOCUMENT);
    if (needs("JobCopies")) settings.setJobCopies(1);
    if (needs("PrintingOrder")) settings.setPrintingOrder(FIRST_PAGE_ON_TOP);

    const int cutter = optionValue(&options, CUTTER, KNIFE_ON);
    if (has("Cutter") && cutter != KNIFE_PRINTERS_DEFAULT) settings.setCutter(cutter != KNIFE_OFF);
}

int fillPageSettings(PAGESETTINGS& settings, const CAPABILITIES& printer, const SELECTION& selection, unsigned width,
                     unsigned height)
{
    if (setPrintmode(settings, printer, selection.mode) != 0) return -1;
    setGeometry(settings, printer, selection, width, height);
    setColourAndPaperPath(settings, printer, selection);
    return 0;
}

}  // namespace hplfp
