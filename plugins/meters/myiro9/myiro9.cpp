// The Konica Minolta MYIRO-9 takes in a whole chart, photographs it, finds the patches and measures them.

#include "plugins/meters/common/settings.h"
#include "plugins/meters/myiro9/chart.h"
#include "plugins/meters/myiro9/errors.h"
#include "plugins/meters/myiro9/instruments.h"

namespace myiro9 {
namespace {

using namespace meters;

enum STATUS : int {
    DISCONNECTED = 0,
    IDLE = 1,
    NO_CHART = 2,
    CHART_READY = 3,
    CAPTURING = 4,
    CAPTURED = 5,
    RECOGNISING = 6,
    RECOGNISED = 7,
    MEASURING = 8,
    MEASURED = 9,
    STOPPED = 10,
    PROGRESS = 11
};
enum : int { FAILED_BY_EVENT = -1, OTHER_ERROR = 1999 };
enum OPTION : int { OPTION_CONDITION = 0, OPTION_ILLUMINANT = 1, OPTION_OBSERVER = 2, OPTION_DATA = 3 };
enum : int { DATA_LAB = 0, DATA_SPECTRUM = 11 };
constexpr int condition_codes[] = {0, 2, 15};  // M0, M1, M2

bool isFault(int status)
{
    return (status >= 101 && status <= 103) || (status >= 201 && status <= 206) || status == 301;
}

// What the library's thread has reported.
struct EVENTS {
    bool chart_ready = false, captured = false, recognised = false, measured = false, failed = false;
    bool stopped = false;  // on the instrument; no step ends after that
    bool disconnected = false;
    bool left = false;  // the measurement; another read begins it again
    int patches_measured = 0;
    int status = DISCONNECTED;
};

// They belong to no handle and are never destroyed, so a late event finds nothing freed.
REPORTED<EVENTS>& reported()
{
    static auto* const events = new REPORTED<EVENTS>;
    return *events;
}

void exitMeasurement()
{
    int zero = 0;
    const bool leaves = succeeded(fd9()->ExitMeasurement(&zero, 0));
    reported().change([&](EVENTS& events) {
        events.left = true;
        if (!leaves) events.status = IDLE;  // The library won't report it, so closing needn't wait for it.
    });
}

void Myiro9EventHandler(int status, int, int, int patches_measured)
{
    reported().set(&EVENTS::status, status);
    if (status == STOPPED || isFault(status)) exitMeasurement();
    reported().change([&](EVENTS& events) {
        events.disconnected = status == DISCONNECTED;
        switch (status) {
        case DISCONNECTED:
        case IDLE: break;
        case NO_CHART:
        case CHART_READY: events.chart_ready = status == CHART_READY; break;
        case CAPTURING:
        case CAPTURED: events.captured = status == CAPTURED; break;
        case RECOGNISING:
        case RECOGNISED: events.recognised = status == RECOGNISED; break;
        case MEASURING:
        case MEASURED: events.measured = status == MEASURED; break;
        case STOPPED:
            events.measured = false;
            events.stopped = true;
            break;
        case PROGRESS: events.patches_measured = patches_measured; break;
        default: events.failed = true;
        }
    });
}

// The steps of reading one chart. A step answers false when the read has ended with a message.
class CHARTREAD {
public:
    CHARTREAD(const READ& read, const ROWS& rows, std::vector<char>& image) : read_(read), rows_(rows), image_(image) {}

    int run(SPECTRO_ILLUMINATION_CONDITION condition, unsigned skip)
    {
        reported().change([](EVENTS& events) { events.disconnected = events.left = false; });
        const bool complete = waitForChart() && capture() && recognise() && measure() && report(condition, skip);
        // Closing waits for an instrument that still measures.
        if (!reported().now().left) exitMeasurement();
        return complete || cancelled_ ? 0 : -1;
    }

private:
    void prompt(const char* step) const { read_.messages.from(nullptr).inform("%s %s", step, description.name); }
    bool goesOn();
    bool check(int result, const char* complaint) const;
    bool waitFor(bool EVENTS::*done, const char* complaint);
    bool waitForChart();
    bool capture();
    bool recognise();
    bool measure();
    int setOption(int option, int value) const { return kit_.SetOption(&option, &value); }
    int fetch(unsigned patch, int data, std::span<float> values) const;
    bool report(SPECTRO_ILLUMINATION_CONDITION condition, unsigned skip);

    const Fd9Kit& kit_ = *fd9();
    const READ& read_;
    const ROWS rows_;
    std::vector<char>& image_;
    bool cancelled_ = false;
};

bool CHARTREAD::goesOn()
{
    cancelled_ = read_.cancel;
    if (cancelled_) read_.messages.cancelled();
    return !cancelled_;
}

// The instrument's name and the library's reason follow the complaint. Without one, the reason stands alone.
bool CHARTREAD::check(int result, const char* complaint) const
{
    if (succeeded(result)) return true;
    const std::string reason = Myiro9ErrorCodeToString(result);
    if (complaint) read_.messages.error("%s %s, %s", complaint, description.name, reason.c_str());
    else read_.messages.error("%s", reason.c_str());
    return false;
}

bool CHARTREAD::waitFor(bool EVENTS::*done, const char* complaint)
{
    const bool has_chart = done != &EVENTS::chart_ready;  // Until then there is nothing to be stopped.
    const auto broken = [&](const EVENTS& now) { return now.failed || now.disconnected || (has_chart && now.stopped); };
    const std::optional<EVENTS> events =
        reported().waitFor([&](const EVENTS& now) { return now.*done || broken(now); }, &read_.cancel);
    if (!goesOn() || !events) return false;
    if (!broken(*events)) return true;
    if (events->disconnected) {
        read_.messages.error("instrument has been disconnected");
        return false;
    }
    reported().set(&EVENTS::failed, false);
    return check(FAILED_BY_EVENT, complaint);
}

bool CHARTREAD::waitForChart()
{
    prompt("Insert chart into");
    return waitFor(&EVENTS::chart_ready, nullptr);
}

bool CHARTREAD::capture()
{
    constexpr char starting[] = "error while starting chart capture on the";
    constexpr char fetching[] = "error while fetching capture from";
    reported().change([](EVENTS& events) { events.captured = events.stopped = false; });
    prompt("Capturing chart on");
    if (!check(kit_.StartCapture(), starting) || !waitFor(&EVENTS::captured, starting)) return false;

    int request = 1, size = 0;
    FD9CAPTURE information{};
    if (!check(kit_.GetCaptureResult(&request, &information, &size, nullptr), fetching)) return false;
    if (size <= 0) return check(OTHER_ERROR, fetching);
    image_.assign(size, 0);
    FD9IMAGE image{.buffer = image_.data(), .size = size};
    return check(kit_.GetCaptureResult(&request, &information, &size, &image), fetching);
}

bool CHARTREAD::recognise()
{
    constexpr char recognising[] = "error while fetching patch recognition data from";
    prompt("Recognising chart on");
    reported().set(&EVENTS::recognised, false);
    int zero = 0, rows = int(rows_.count()), per_row = int(rows_.length(0));
    if (!check(kit_.StartPatchRecognition(&zero, nullptr, nullptr, &rows, &per_row), recognising) ||
        !waitFor(&EVENTS::recognised, recognising))
        return false;

    int unused = 0;
    FD9RECOGNITION found{};
    if (!check(kit_.GetPatchRecognitionResult2(&unused, nullptr, &found),
               "error while fetching patch recognition results from"))
        return false;
    if (found.patches >= int(rows_.patches)) return true;
    read_.messages.error("Chart recognition failed, expected %u patches but got %d instead", rows_.patches,
                         found.patches);
    return false;
}

bool CHARTREAD::measure()
{
    prompt("Measuring chart on");
    reported().change([](EVENTS& events) {
        events.patches_measured = 0;
        events.measured = events.failed = false;
    });
    int one = 1, another = 1;
    if (!check(kit_.StartMeasurement2(&one, &another), "error while starting patch measurement on") ||
        !waitFor(&EVENTS::measured, "error while reading patches on"))
        return false;

    const int measured = reported().now().patches_measured;
    if (measured >= int(rows_.patches)) return true;
    stripOfWrongLength(read_.messages, rows_.patches, measured);
    return false;
}

int CHARTREAD::fetch(unsigned patch, int data, std::span<float> values) const
{
    if (const int result = setOption(OPTION_DATA, data); !succeeded(result)) return result;
    FD9STATUS status{};
    int kind = int(values.size());
    int address[] = {0, int(patch / rows_.per_row), int(patch % rows_.per_row)};
    return kit_.GetData(&status, values.data(), &kind, address);
}

bool CHARTREAD::report(SPECTRO_ILLUMINATION_CONDITION condition, unsigned skip)
{
    constexpr char no_spectrum[] = "error fetching spectral data from";
    if (!check(setOption(OPTION_OBSERVER, 0), no_spectrum) || !check(setOption(OPTION_ILLUMINANT, 2), no_spectrum) ||
        !check(setOption(OPTION_CONDITION, condition_codes[conditionNumber(condition)]), no_spectrum))
        return false;
    for (unsigned patch = skip; patch < rows_.patches; ++patch) {
        float spectrum[36] = {}, lab[3] = {};
        if (!goesOn() || !check(fetch(patch, DATA_SPECTRUM, spectrum), no_spectrum) ||
            !check(fetch(patch, DATA_LAB, lab), "error fetching Lab data from"))
            return false;
        read_.report(makeMeasurement<float>(lab, spectrum, 380));
    }
    return true;
}

class MYIRO9 final : public CHARTREADER {
public:
    ~MYIRO9() override;
    bool open(const USERGUI* settings, const MESSAGES& messages);

    // Another instrument is connected at the next open.
    int apply(const USERGUI* settings) override
    {
        condition_ = chosenCondition(settings, m0_to_m2, SPECTRO_M2);
        return 0;
    }

    int readChart(const READ& read, const CHARTREQUEST& chart) override
    {
        const std::optional<ROWS> rows = rowsToRead(chart, longest_row, read.messages);
        return rows ? CHARTREAD(read, *rows, image_).run(condition_, chart.skip) : -1;
    }

private:
    SOLEUSE sole_use_;
    const Fd9Kit* kit_ = nullptr;  // is set while the event handler is installed
    std::vector<char> image_;      // The library may go on using it after a read has ended.
};

MYIRO9::~MYIRO9()
{
    if (!kit_) return;
    const auto idle = [](const EVENTS& events) { return events.status <= IDLE; };
    if (const EVENTS events = reported().now(); !idle(events)) {
        char one = 1;
        if (events.status != MEASURED) kit_->StopMeasurement(&one);
        reported().waitFor(idle, nullptr, 11s);
    }
    kit_->Disconnect();
    kit_->RegisterDeviceEventHandler(nullptr);
}

bool MYIRO9::open(const USERGUI* settings, const MESSAGES& messages)
{
    if (!sole_use_) {
        METER_LOG("Konica Minolta MYIRO-9 is being used by another application or window");
        return false;
    }
    apply(settings);
    reported().reset();
    kit_ = fd9();
    if (kit_) kit_->RegisterDeviceEventHandler(Myiro9EventHandler);

    const std::optional<FD9DEVICE> device = attached.choose(gadgetText(settings, instrument_gadget_id));
    if (!kit_ || !device) {
        messages.error("There is no Konica Minolta MYIRO-9 connected");
        return false;
    }
    const int result = kit_->Connect(&*device, "Kelvaro");
    if (succeeded(result)) return true;
    attached.forget();  // another one may have taken its place
    messages.error("Could not connect to Konica Minolta MYIRO-9, %s", Myiro9ErrorCodeToString(result).c_str());
    return false;
}

USERGUI defaultSettings() { return makeSettings(4, {conditionGadget(m0_to_m2, SPECTRO_M2), attached.gadget()}); }

}  // namespace
}  // namespace myiro9

const meters::DESCRIPTION meters::description{"meter-minolta-myiro9", "Konica Minolta MYIRO-9", "1.01",
                                              INSTRUMENT_CHARTS};
const meters::CHARTFUNCTIONS meters::chart_functions{.standard_condition = SPECTRO_M2,
                                                     .settings = myiro9::defaultSettings,
                                                     .open = meters::openReader<myiro9::MYIRO9>,
                                                     .paint = myiro9::paint};

// Hosts call these two; nothing outlasts a handle here.
int KXplugin_init() { return 0; }
void KXplugin_cleanup() {}
