// The Konica Minolta MYIRO-1, a hand-held instrument for strips, spots, densities and displays.

#include "kxlib/colour/measure.h"
#include "kxlib/plugins/display_measurement.h"
#include "plugins/meters/common/settings.h"
#include "plugins/meters/myiro1/chart.h"
#include "plugins/meters/myiro1/connection.h"
#include "plugins/meters/myiro1/errors.h"
#include "plugins/meters/myiro1/instruments.h"

namespace myiro1 {
namespace {

using namespace meters;

// setMeasuring() hands these numbers to the library as they are.
enum MEASURING : int { SPOTS = 0, STRIPS = 1, AMBIENT = 2, DISPLAY = 3 };

// A kind of data that the library makes of a measurement.
struct DATAKIND {
    int code;
    int values;        // for each patch
    const char* name;  // in messages
};
constexpr DATAKIND lab_data{0, 3, "Lab"};
constexpr DATAKIND density_data{9, 4, "density"};
constexpr DATAKIND spectral_data{10, 36, "spectral"};
// The 75 values start at 360 nm and go up in steps of 5, so the last one is at 360 + 74 * 5 = 730
// nm. readXYZ() relies on this layout for ambient and display data alike.
constexpr DATAKIND ambient_data{12, 75, "spectral"};
constexpr DATAKIND display_data{13, 75, "spectral"};

// The position is the density standard and the value is the status that goes into the request.
// readDensities() uses 0 for a standard outside the table.
constexpr int density_statuses[] = {0, 2, 1, 3, 0};  // for each density standard
// fetch() reports this when the call succeeded but filled fewer patches than were asked for.
constexpr int no_measurement_data = -9985;
constexpr auto ready_limit = 10s;
constexpr char not_ready[] = "timeout while waiting for Konica Minolta MYIRO-1 to become ready";
constexpr char ready_prompt[] = "Konica Minolta MYIRO-1 ready";

using VALUES = std::vector<float>;

void reportUnretrieved(const MESSAGES& messages, const DATAKIND& kind, int result)
{
    messages.error("Could not retrieve %s data from Konica Minolta MYIRO-1, %s", kind.name,
                   Myiro1ErrorCodeToString(result).c_str());
}

// This judges the result of a call that starts a measurement, and says why it failed.
bool started(int result, const MESSAGES& messages)
{
    if (result >= 0) return true;
    messages.error("Could not start measurement on Konica Minolta MYIRO-1, %s",
                   Myiro1ErrorCodeToString(result).c_str());
    return false;
}

// Both vectors hold their patches one after the other and must reach to the end of this one. Patch
// 2 takes its Lab from value 6 and its spectrum from value 72; 380 is the first wavelength in nm.
SPECTROMEASUREMENT measurementOf(const VALUES& labs, const VALUES& spectra, unsigned patch)
{
    return makeMeasurement<float>(&labs[patch * lab_data.values],
                                  std::span(spectra).subspan(patch * spectral_data.values, spectral_data.values), 380);
}

// One handle on the instrument, for charts as well as displays. open() must have succeeded before
// anything is read, because the reading methods use kit_ without checking it. Events and
// calibrations live in connection(), so a new handle finds them as the last one left them. A
// reading sets the measuring mode, forgets old events, waits for a flag from the library's thread
// and then fetches the values.
class Myiro1Info final : public CHARTREADER, public DISPLAYMETER {
public:
    // Stops a measurement but leaves the connection up for the next handle. After a failed open
    // kit_ is null and there is nothing to stop.
    ~Myiro1Info() override
    {
        if (kit_) kit_->StopMeasurement();
    }

    bool open(const USERGUI* settings, const MESSAGES& messages);
    void useForDisplay(int display_kind);

    // Another instrument is connected at the next open.
    int apply(const USERGUI* settings) override
    {
        // Only the measuring condition is taken over here; requestFor() uses it from the next
        // fetch on.
        condition_ = chosenCondition(settings, m0_to_m3, SPECTRO_M2);
        return 0;
    }

    int readChart(const READ& read, const CHARTREQUEST& chart) override;
    int readSpots(const READ& read) override;
    int readDensities(const DENSITYREAD& densities) override;

    bool needsCalibration(std::string& prompt) override;
    int calibrate(const ABORTFLAG& cancel, const MESSAGES& messages) override;
    std::optional<XYZ> readXYZ(const MESSAGES& messages) override;

private:
    int setMeasuring(MEASURING measuring);
    void forgetEvents();
    FDXREQUEST requestFor(const DATAKIND& kind, int density_status = 0) const;
    std::optional<VALUES> fetch(const DATAKIND& kind, int patches, const MESSAGES& messages, int density_status = 0);
    int calibrateInstrument(const READ& read);
    STRIP scanStrip(const READ& read, unsigned row, int length);
    int forEachSpot(const READ& read, const std::function<bool()>& report);
    bool waitDuringDisplayReading(bool EVENTS::*event, const MESSAGES& messages);
    CALIBRATION displayCalibration() const { return ambient_ ? AMBIENT_LIGHT : DISPLAY_LIGHT; }
    MEASURING displayMeasuring() const { return ambient_ ? AMBIENT : DISPLAY; }

    SOLEUSE sole_use_;
    const FdxKit* kit_ = nullptr;  // is set once the instrument is connected
    // The reference stays valid because the connection is never destroyed.
    REPORTED<EVENTS>& events_ = connection().events;
    // Decides on the calibration, the measuring mode and the kind of data for display readings.
    // useForDisplay() sets it.
    bool ambient_ = false;
};

bool Myiro1Info::open(const USERGUI* settings, const MESSAGES& messages)
{
    if (!sole_use_) {
        METER_LOG("Konica Minolta MYIRO-1 is being used by another application or window");
        return false;
    }
    apply(settings);
    // A failed connect leaves kit_ null, which makes open() answer false.
    if (connection().connect(gadgetText(settings, instrument_gadget_id), messages)) kit_ = fdx();
    return kit_;
}

int Myiro1Info::setMeasuring(MEASURING measuring)
{
    const FDXCONDITION condition{measuring, 0};
    return kit_->SetMeasureCondition(&condition);
}

// Call this before the step whose event is awaited, or an old event would end the wait at once.
// ready and disconnected are kept, as they describe a state that still holds.
void Myiro1Info::forgetEvents()
{
    events_.change([](EVENTS& events) {
        events.forgetTrouble();
        events.measured = events.calibration_begun = events.calibration_done = false;
    });
}

// The library has no M3.
FDXREQUEST Myiro1Info::requestFor(const DATAKIND& kind, int density_status) const
{
    // A chosen M3 is therefore requested with condition 0.
    return {.condition = condition_ == SPECTRO_M3 ? 0 : conditionNumber(condition_),
            .two = 2,
            .densityStatus = density_status,
            .kind = kind.code};
}

// This answers the values of the last measurement, patch after patch, or nothing after a message.
std::optional<VALUES> Myiro1Info::fetch(const DATAKIND& kind, int patches, const MESSAGES& messages, int density_status)
{
    VALUES values(patches * kind.values);
    std::vector<FDXDESCRIPTOR> descriptors;
    // The descriptors point into values, which must not be resized before the library has filled
    // it.
    for (int patch = 0; patch < patches; ++patch) descriptors.push_back({&values[patch * kind.values], kind.values});
    const FDXREQUEST request = requestFor(kind, density_status);
    int filled = 0, status = 0;
    const int result = kit_->GetMeasureData(descriptors.data(), &filled, &status, patches, &request);
    // Too few filled patches count as a failure even when the call itself succeeded, so the caller
    // never gets a partly filled vector.
    if (result >= 0 && filled >= patches) return values;
    reportUnretrieved(messages, kind, result < 0 ? result : no_measurement_data);
    return std::nullopt;
}

// The user measures the white tile, once for each connection. A cancel answers 0, and is left to the read.
int Myiro1Info::calibrateInstrument(const READ& read)
{
    // This refers to the connection's own flag, so a later handle on the same connection skips the
    // calibration.
    bool& calibrated = connection().calibrated[WHITE_TILE];
    if (calibrated || read.cancel) return 0;
    const MESSAGES messages = read.messages.from(__func__);
    const auto prompt = [&] {
        messages.inform("Place the Konica Minolta MYIRO-1 on the white tile and measure the calibration target");
    };

    // A calibration that a cancelled read left behind may have failed since.
    bool& failed = connection().white_tile_failed;
    // This has to come before forgetEvents(), which would erase the failure. Once it is noted,
    // being ready no longer passes for being calibrated.
    if (events_.now().calibration_failed) failed = true;
    forgetEvents();
    if (const int result = kit_->SetCalibration(WHITE_TILE); result < 0)
        return messages.error("Konica Minolta MYIRO-1 calibration failed, %s", Myiro1ErrorCodeToString(result).c_str());
    prompt();

    const auto happened = [&](const EVENTS& events) {
        return events.calibration_begun || events.troubled() || events.calibration_done || (events.ready && !failed);
    };
    // A cancel makes the wait answer nothing and ends the loop. The callers then look at
    // read.cancel, since the 0 below doesn't tell a cancel from success.
    while (const std::optional<EVENTS> events = events_.waitFor(happened, &read.cancel)) {
        // The beginning is handled first and only its flag is cleared. If the calibration has
        // already ended or failed by then, the next turn finds that flag still set.
        if (events->calibration_begun) {
            events_.set(&EVENTS::calibration_begun, false);
            messages.inform("Calibrating, please wait.");
        } else if (events->troubled()) {
            // The shared flags are cleared, but the message below still reads the trouble from the
            // copy in events. Unless the instrument is gone, the user is prompted to try again.
            events_.change(std::mem_fn(&EVENTS::forgetTrouble));
            messages.error("%s", events->trouble().c_str());
            if (events->disconnected) return -1;
            failed = true;
            prompt();
        } else {
            calibrated = true;
            break;
        }
    }
    return 0;
}

// Waits up to ten seconds for the instrument to be ready, prompts, and then waits for the strip
// with no time limit. AGAIN means that the strip's data could not be had, FAILED that the
// instrument was lost or didn't become ready.
STRIP Myiro1Info::scanStrip(const READ& read, unsigned row, int length)
{
    std::optional<EVENTS> events =
        events_.waitFor([](const EVENTS& now) { return now.ready || now.disconnected; }, &read.cancel, ready_limit);
    if (events && !events->disconnected) {
        // Old events go before the prompt, so the strip before this one can't pass for the new one
        // and a quick scan after the prompt isn't erased.
        forgetEvents();
        promptForStrip(read.messages, row);
        events = events_.waitFor([](const EVENTS& now) { return now.measured || now.disconnected; }, &read.cancel);
    }
    // The cancel must be looked at first, because a cancelled wait and one that ran out both
    // answer nothing. In the other order a cancel would be reported as a timeout.
    if (read.cancel) return {STRIP::CANCELLED};
    if (!events || events->disconnected) {
        read.messages.error("%s", events ? events->trouble().c_str() : not_ready);
        return {STRIP::FAILED};
    }

    const FDXREQUEST request = requestFor(lab_data);
    int patches = 0, status = 0;
    // Without descriptors the call only tells how many patches were recognised. That is compared
    // with the row's length before any values are fetched.
    if (const int result = kit_->GetMeasureData(nullptr, &patches, &status, 0, &request); result < 0) {
        reportUnretrieved(read.messages, spectral_data, result);
        return {STRIP::AGAIN};
    }
    if (patches != length) return stripOfWrongLength(read.messages, length, patches);
    const std::optional<VALUES> labs = fetch(lab_data, length, read.messages);
    if (!labs) return {STRIP::AGAIN};
    const std::optional<VALUES> spectra = fetch(spectral_data, length, read.messages);
    if (!spectra) return {STRIP::AGAIN};

    STRIP strip{STRIP::SCANNED};
    for (int patch = 0; patch < length; ++patch) strip.patches.push_back(measurementOf(*labs, *spectra, patch));
    return strip;
}

int Myiro1Info::readChart(const READ& read, const CHARTREQUEST& chart)
{
    const std::optional<ROWS> rows = rowsToRead(chart, longest_row, read.messages);
    // The rows are checked first, so that a chart that can't be read fails before the user is sent
    // to the white tile.
    if (!rows || calibrateInstrument(read) < 0) return -1;
    if (read.cancel) return read.messages.cancelled();
    if (!started(setMeasuring(STRIPS), read.messages)) return -1;
    read.messages.from(nullptr).inform(ready_prompt);
    return readStrips(read, *rows, chart.skip, [&](unsigned row) { return scanStrip(read, row, rows->length(row)); });
}

// Reads spots until the user cancels or the instrument is lost, so it has no ending that means
// success. report fetches and passes on one spot, and answers whether that worked.
int Myiro1Info::forEachSpot(const READ& read, const std::function<bool()>& report)
{
    if (calibrateInstrument(read) < 0) return -1;
    if (read.cancel) return read.messages.cancelled();
    if (!started(setMeasuring(SPOTS), read.messages)) return -1;
    forgetEvents();
    read.messages.from(nullptr).inform(ready_prompt);

    const auto happened = [](const EVENTS& events) { return events.measured || events.disconnected; };
    while (const std::optional<EVENTS> events = events_.waitFor(happened, &read.cancel)) {
        if (events->disconnected) return read.messages.error("%s", events->trouble().c_str());
        // Forgetting before the report, not after it, keeps a spot that is measured meanwhile: its
        // event is found on the next turn.
        forgetEvents();
        if (!report()) pause(1s, &read.cancel);
    }
    return read.messages.cancelled();
}

int Myiro1Info::readSpots(const READ& read)
{
    // Lab and spectrum must both arrive before anything is reported. If either is missing, false
    // makes forEachSpot() pause for a second before it waits again.
    return forEachSpot(read, [&] {
        const std::optional<VALUES> spectrum = fetch(spectral_data, 1, read.messages);
        if (!spectrum) return false;
        const std::optional<VALUES> lab = fetch(lab_data, 1, read.messages);
        if (lab) read.report(measurementOf(*lab, *spectrum, 0));
        return lab.has_value();
    });
}

int Myiro1Info::readDensities(const DENSITYREAD& densities)
{
    // The cast turns a negative standard into a huge number, so this one comparison catches both
    // ends: only 0 to 4 are known.
    const bool known = unsigned(densities.standard) < std::size(density_statuses);
    const int status = known ? density_statuses[densities.standard] : 0;
    return forEachSpot(densities.read, [&] {
        const std::optional<VALUES> cmyk = fetch(density_data, 1, densities.read.messages, status);
        if (cmyk) densities.report({(*cmyk)[0], (*cmyk)[1], (*cmyk)[2], (*cmyk)[3]});
        return cmyk.has_value();
    });
}

// Needs a successful open(), as setMeasuring() uses kit_. The result can be passed over here
// because readXYZ() sets the mode again and reports a failure.
void Myiro1Info::useForDisplay(int display_kind)
{
    ambient_ = display_kind == DISPLAYKIND_AMBIENT;
    setMeasuring(displayMeasuring());
}

// Ambient light and displays have a calibration flag each, so changing from one to the other may
// ask for another calibration.
bool Myiro1Info::needsCalibration(std::string& prompt)
{
    if (connection().calibrated[displayCalibration()]) return false;
    prompt = "Place the  Konica Minolta MYIRO-1 on the white tile and click OK to calibrate";
    return true;
}

int Myiro1Info::calibrate(const ABORTFLAG& cancel, const MESSAGES& messages)
{
    const CALIBRATION type = displayCalibration();
    // Cleared up front, so that after a failure or a cancel needsCalibration() asks again.
    connection().calibrated[type] = false;
    // Old trouble would end the wait below at once. It is forgotten before the first call, so that
    // no event caused by the calls is lost.
    forgetEvents();
    if (const int result = kit_->SetCalibration(type); result < 0)
        return messages.error("Konica Minolta MYIRO-1 set calibration failed, %s",
                              Myiro1ErrorCodeToString(result).c_str());
    if (const int result = kit_->Calibration(type); result < 0)
        return messages.error("Konica Minolta MYIRO-1 start calibration failed, %s",
                              Myiro1ErrorCodeToString(result).c_str());
    messages.inform("Calibrating, please wait.");

    const std::optional<EVENTS> events =
        events_.waitFor([](const EVENTS& now) { return now.troubled() || now.calibration_done; }, &cancel);
    if (!events) return messages.cancelled();
    if (events->troubled()) return messages.error("%s", events->trouble().c_str());
    connection().calibrated[type] = true;
    // Returns from calibrating to the measuring mode for readings. A failure here shows up in
    // readXYZ(), which sets the mode too.
    setMeasuring(displayMeasuring());
    return 0;
}

// Waits for the one flag that the member pointer names, such as &EVENTS::measured. Trouble wins if
// both are set, and ten seconds without either count as a failure.
bool Myiro1Info::waitDuringDisplayReading(bool EVENTS::*event, const MESSAGES& messages)
{
    const std::optional<EVENTS> events =
        events_.waitFor([&](const EVENTS& now) { return now.*event || now.troubled(); }, nullptr, ready_limit);
    if (events && !events->troubled()) return true;
    messages.error("%s", events ? events->trouble().c_str() : not_ready);
    // Clears the reported trouble so that it doesn't fail the next reading as well. A lost
    // connection stays on record and keeps failing until a new connect().
    forgetEvents();
    return false;
}

// Takes one colour from start to end: ready, mode, start, measured, spectrum, XYZ. There is no
// cancel flag, so each of the two waits has its own limit of ten seconds.
std::optional<XYZ> Myiro1Info::readXYZ(const MESSAGES& messages)
{
    if (!waitDuringDisplayReading(&EVENTS::ready, messages)) return std::nullopt;
    if (!started(setMeasuring(displayMeasuring()), messages)) return std::nullopt;
    forgetEvents();  // The colour before this one must not pass for measured.
    if (!started(kit_->StartMeasurement(), messages)) return std::nullopt;
    if (!waitDuringDisplayReading(&EVENTS::measured, messages)) return std::nullopt;

    const std::optional<VALUES> spectrum = fetch(ambient_ ? ambient_data : display_data, 1, messages);
    if (!spectrum) return std::nullopt;
    double xyz[3];
    if (!KXCMS_spectralToXYZ(std::vector<double>(spectrum->begin(), spectrum->end()), 360, 5, xyz)) {
        messages.error("Could not convert spectral data to XYZ");
        return std::nullopt;
    }
    // The converted values are scaled up by 100, so 0.5 becomes 50.
    return XYZ{100 * xyz[0], 100 * xyz[1], 100 * xyz[2]};
}

std::unique_ptr<DISPLAYMETER> openForDisplay(const USERGUI* settings, int display_kind, const MESSAGES& messages)
{
    auto instrument = std::make_unique<Myiro1Info>();
    if (!instrument->open(settings, messages.from("SpectrophotometerOpen"))) return nullptr;
    // This comes after open() because it already talks to the instrument. The mode it chooses
    // decides which calibration the handle asks for.
    instrument->useForDisplay(display_kind);
    return instrument;
}

USERGUI defaultSettings() { return makeSettings(4, {conditionGadget(m0_to_m3, SPECTRO_M2), attached.gadget()}); }

}  // namespace
}  // namespace myiro1

const meters::DESCRIPTION meters::description{"meter-minolta-myiro1", "Konica Minolta MYIRO-1", "1.03",
                                              INSTRUMENT_CHARTS | INSTRUMENT_SPOT_LAB | INSTRUMENT_SPOT_DENSITY |
                                                  INSTRUMENT_DISPLAY | INSTRUMENT_DISPLAY_CALIBRATION |
                                                  INSTRUMENT_DISPLAY_SETTINGS};
const meters::CHARTFUNCTIONS meters::chart_functions{.standard_condition = SPECTRO_M2,
                                                     .settings = myiro1::defaultSettings,
                                                     .open = meters::openReader<myiro1::Myiro1Info>,
                                                     .paint = myiro1::paint};
const meters::DISPLAYFUNCTIONS meters::display_functions{
    .open = myiro1::openForDisplay,
    .checks_display_type = false,
    .without_handle = {.needs_calibration = -1, .calibrate = -1, .white_point = 0, .black_point = 0}};

int KXplugin_init() { return 0; }
// The handles leave the connection up, so it is ended here. If nothing was connected, the library
// isn't called.
void KXplugin_cleanup() { myiro1::connection().disconnect(); }

// Charts and displays share their settings.
std::optional<USERGUI> MonitorCal_GetCustomData(void* instrument, const KXRegistry& store)
{
    return SpectrophotometerGetCustomData(instrument, store);
}

int MonitorCal_PutCustomData(KXRegistry& store, const USERGUI& settings)
{
    return SpectrophotometerPutCustomData(store, settings);
}

int MonitorCal_SetCustomData(void* instrument, const USERGUI* settings)
{
    return SpectrophotometerSetCustomData(instrument, settings);
}
