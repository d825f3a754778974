// The Techkon SpectroDens, a hand-held instrument for strips, spots and densities.

#include "plugins/meters/common/charts.h"
#include "plugins/meters/common/settings.h"
#include "plugins/meters/common/waits.h"
#include "plugins/meters/techkon/transport.h"

#include <charconv>

namespace spectrodens {
namespace {

using namespace meters;

constexpr unsigned longest_row = 70;  // 420 mm of patches
constexpr unsigned address_id = 1;
enum : int { MODE_DENSITIES = 1, MODE_SPOTS = 10, MODE_STRIPS = 27 };
constexpr int density_filters[] = {3, 0, 4, 2, 3};  // for each density standard
constexpr char not_connected[] = "There is no Techkon Spectrodens connected";

struct EVENTS {
    bool spot = false, strip = false, error = false;
};

double toThreeDecimals(double value)
{
    char text[32];
    const auto [end, error] = std::to_chars(text, std::end(text), value, std::chars_format::fixed, 3);
    if (error == std::errc()) std::from_chars(text, end, value);
    return value;
}

int failedOrCancelled(const READ& read) { return read.cancel ? read.messages.cancelled() : -1; }

class TechkonInfo final : public CHARTREADER {
public:
    ~TechkonInfo() override
    {
        if (transport_) transport_->set(SETTING::MODE, MODE_SPOTS, nullptr);
    }

    bool open(const USERGUI* settings, const MESSAGES& messages);

    // A changed address counts from the next open on.
    int apply(const USERGUI* settings) override
    {
        condition_ = chosenCondition(settings, m0_to_m3, SPECTRO_M2);
        return 0;
    }

    int readChart(const READ& read, const CHARTREQUEST& chart) override;
    int readSpots(const READ& read) override;
    int readDensities(const DENSITYREAD& densities) override;

private:
    enum class WAIT { MEASURED, CANCELLED, LOST };

    void noteEvent(int event);
    // These three fail with a message, or silently after a cancel.
    bool configure(SETTING setting, int code, const char* what, const MESSAGES& messages,
                   const ABORTFLAG* cancel = nullptr);
    bool configureCondition(const MESSAGES& messages, const ABORTFLAG* cancel = nullptr);
    bool prepare(int mode, const READ& read);
    WAIT waitFor(bool EVENTS::*measured, const READ& read);
    STRIP scanStrip(const READ& read, unsigned row, unsigned length);
    int forEachSpot(const READ& read, int mode, const std::function<void()>& report);

    SOLEUSE sole_use_;
    SPECTRO_ILLUMINATION_CONDITION instruments_condition_ = SPECTRO_NONE;
    REPORTED<EVENTS> events_;
    std::unique_ptr<TechkonTransport> transport_;
};

bool TechkonInfo::open(const USERGUI* settings, const MESSAGES& messages)
{
    if (!sole_use_) {
        METER_LOG("Techkon Spectrodens is being used by another application or window");
        return false;
    }
    apply(settings);
    const EVENTHANDLER handler = [this](int event) { noteEvent(event); };
    const std::string address = gadgetText(settings, address_id);
    transport_ = address.empty() ? densInit_framework(handler) : densInit_wifi(handler, address);
    if (!transport_ || !transport_->isConnected()) {
        messages.error(not_connected);
        return false;
    }
    const MESSAGES step = messages.from("configureInstrument");
    return configureCondition(step) && configure(SETTING::ILLUMINANT, 2, "illuminant", step) &&
           configure(SETTING::OBSERVER, 0, "observer", step) &&
           configure(SETTING::WHITE_REFERENCE, 2, "white reference", step);
}

void TechkonInfo::noteEvent(int event)
{
    if (event == EVENT_ERROR) events_.set(&EVENTS::error, true);
    if (event == EVENT_SPOT) events_.set(&EVENTS::spot, true);
    if (event == EVENT_STRIP) events_.set(&EVENTS::strip, true);
}

bool TechkonInfo::configure(SETTING setting, int code, const char* what, const MESSAGES& messages,
                            const ABORTFLAG* cancel)
{
    events_.set(&EVENTS::error, false);
    if (transport_->set(setting, code, cancel) && !events_.now().error) return true;
    if (cancel && *cancel) return false;
    messages.error("Error %s while configuring %s", transport_->lastError().c_str(), what);
    return false;
}

// The host labels measurements with the condition of the settings, so the instrument has to follow them.
bool TechkonInfo::configureCondition(const MESSAGES& messages, const ABORTFLAG* cancel)
{
    if (instruments_condition_ == condition_) return true;
    instruments_condition_ = SPECTRO_NONE;
    if (!configure(SETTING::CONDITION, conditionNumber(condition_), "measurement condition", messages, cancel))
        return false;
    instruments_condition_ = condition_;
    return true;
}

bool TechkonInfo::prepare(int mode, const READ& read)
{
    return !read.cancel && configureCondition(read.messages, &read.cancel) &&
           configure(SETTING::MODE, mode, "measurement mode", read.messages, &read.cancel);
}

TechkonInfo::WAIT TechkonInfo::waitFor(bool EVENTS::*measured, const READ& read)
{
    const auto happened = [&](const EVENTS& events) { return events.*measured || events.error; };
    while (const std::optional<EVENTS> events = events_.waitFor(happened, &read.cancel)) {
        if ((*events).*measured) {
            events_.set(measured, false);
            return WAIT::MEASURED;
        }
        events_.set(&EVENTS::error, false);
        read.messages.error("%s", transport_->lastError().c_str());
        if (!transport_->isConnected()) {
            read.messages.error(not_connected);
            return WAIT::LOST;
        }
    }
    return WAIT::CANCELLED;
}

// Strips are scanned from right to left.
STRIP TechkonInfo::scanStrip(const READ& read, unsigned row, unsigned length)
{
    promptForStrip(read.messages, row);
    const WAIT wait = waitFor(&EVENTS::strip, read);
    if (wait != WAIT::MEASURED) return {wait == WAIT::LOST ? STRIP::FAILED : STRIP::CANCELLED};
    const int samples = transport_->scanSampleCount();
    if (samples < int(length)) return stripOfWrongLength(read.messages, length, samples);

    STRIP strip{STRIP::SCANNED};
    for (int sample = int(length) - 1; sample >= 0; --sample) strip.patches.push_back(transport_->scanSample(sample));
    return strip;
}

int TechkonInfo::readChart(const READ& read, const CHARTREQUEST& chart)
{
    const std::optional<ROWS> rows = rowsToRead(chart, longest_row, read.messages);
    if (!rows) return -1;
    if (!prepare(MODE_STRIPS, read)) return failedOrCancelled(read);
    events_.set(&EVENTS::strip, false);
    read.messages.from(nullptr).inform("Techkon SpectroDens ready");
    return readStrips(read, *rows, chart.skip, [&](unsigned row) { return scanStrip(read, row, rows->length(row)); });
}

int TechkonInfo::forEachSpot(const READ& read, int mode, const std::function<void()>& report)
{
    if (!prepare(mode, read)) return failedOrCancelled(read);
    events_.set(&EVENTS::spot, false);
    read.messages.from(nullptr).inform("Techkon Spectrodens ready");
    for (;;) {
        const WAIT wait = waitFor(&EVENTS::spot, read);
        if (wait != WAIT::MEASURED) return wait == WAIT::LOST ? -1 : read.messages.cancelled();
        report();
    }
}

int TechkonInfo::readSpots(const READ& read)
{
    return forEachSpot(read, MODE_SPOTS, [&] {
        const SPECTROMEASUREMENT spot = transport_->spot();
        if (spot.flags & SPECTRO_HAS_LAB) read.report(spot);
    });
}

int TechkonInfo::readDensities(const DENSITYREAD& densities)
{
    if (unsigned(densities.standard) < std::size(density_filters) &&
        !configure(SETTING::DENSITY_FILTER, density_filters[densities.standard], "density standard",
                   densities.read.messages.from("setInstrumentDensityStandard"), &densities.read.cancel))
        return failedOrCancelled(densities.read);
    return forEachSpot(densities.read, MODE_DENSITIES, [&] {
        std::optional<std::array<double, 4>> cmyk = transport_->densities();
        if (!cmyk) return;
        for (double& density : *cmyk) density = toThreeDecimals(density);
        densities.report(*cmyk);
    });
}

USERGUI defaultSettings()
{
    return makeSettings(
        4, {conditionGadget(m0_to_m3, SPECTRO_M2), {.kind = UG_TEXT, .id = address_id, .label = "Wifi Address"}});
}

std::unique_ptr<KXPAINTER> paint(const USERGUI*, const std::vector<KXCOMBOCOLOUR>& colours, unsigned wanted_per_row,
                                 bool one_plane)
{
    constexpr double left = 20, width = 6, height = 15, gap = 1, bar = 0.5, arrow = 5;
    const std::optional<ROWS> rows = rowsToPaint(colours.size(), wanted_per_row, longest_row);
    if (!rows) return nullptr;
    const auto frame = CHARTFRAME::create(colours, one_plane);

    for (unsigned row = 0; row < rows->count(); ++row) {
        const double top = row * (height + gap);
        double x = left;
        for (unsigned column = 0; column < rows->length(row); ++column) {
            const KXCOMBOCOLOUR& colour = colours[rows->first(row) + column];
            frame->bar(column > 0 && isLight(colour) ? x : x + bar, top, bar, height);
            frame->patch(colour, x + gap, top, width, height);
            x += gap + width;
        }
        x += rows->length(row) == rows->length(0) ? gap + bar : gap;
        frame->painter().drawArrowLeft(frame->black(), MillimetresToInches(x), MillimetresToInches(top + height / 2),
                                       MillimetresToInches(arrow), hairline);
        frame->text(getSpectrophotometerLabelForRow(row), x + arrow, top + 8.75);
    }
    numberColumns(*frame, *rows, left + 2, -2, gap + width);
    frame->footer(description.name, left);
    frame->painter().translateOriginToXY(0, MillimetresToInches(15));
    drawCropMarks(*frame, 10, 10);
    return frame->finish();
}

}  // namespace
}  // namespace spectrodens

const meters::DESCRIPTION meters::description{"meter-techkon", "Techkon SpectroDens", "2.02",
                                              INSTRUMENT_CHARTS | INSTRUMENT_SPOT_LAB | INSTRUMENT_SPOT_DENSITY};
const meters::CHARTFUNCTIONS meters::chart_functions{.standard_condition = SPECTRO_M2,
                                                     .settings = spectrodens::defaultSettings,
                                                     .open = meters::openReader<spectrodens::TechkonInfo>,
                                                     .paint = spectrodens::paint};
