// Barbieri's instruments, through the maker's library. Its calls block until they are done or its flag cancels them.

#include "kits/speclib/speclib.h"
#include "kxlib/system/start.h"
#include "plugins/meters/barbieri/model.h"
#include "plugins/meters/common/waits.h"

#include <cstring>

namespace barbieri {
namespace {

using namespace meters;

// In the order of the choices that defaultSettings() offers for the connection.
enum : int { CONNECTION_USB = 0, CONNECTION_NETWORK = 1 };
constexpr int standard_port = 9760;
constexpr std::size_t longest_host_name = 127;
// measureChart() also passes this as the format itself, so it mustn't contain a percent sign.
constexpr char not_measured[] = "Measurement of target failed";

// Takes any arguments and looks at none, so that one function can serve as each of the handlers in
// setCallbacks().
int ignoreCallback(...) { return 1; }

SPECTROMEASUREMENT measurementOf(const SPECLIBPATCH& patch)
{
    const double lab[] = {patch.L, patch.a, patch.b};
    return makeMeasurement<double>(lab, patch.spectrum, 380);
}

// A call of the library that fails after a cancel has failed because of it.
int failedOrCancelled(const READ& read, const char* complaint)
{
    // The complaint goes through "%s", so that its text is never taken for a format.
    return read.cancel ? read.messages.cancelled() : read.messages.error("%s", complaint);
}

// The library's description of a chart, which owns the results that a measurement leaves in it.
struct TARGET : SPECLIBTARGET {
    // The base starts out zeroed, so `results` is null until the library fills it, and the
    // destructor can tell whether there is anything to free. `patches` counts whole rows.
    TARGET(const TARGETSIZE& size, double aperture_size, SPECTRO_ILLUMINATION_CONDITION illumination) : SPECLIBTARGET{}
    {
        perRow = int(size.rows.per_row);
        rows = int(size.target_rows);
        patches = perRow * rows;
        width = size.width;
        height = size.height;
        aperture = int(aperture_size);
        condition = conditionNumber(illumination);
        std::strcpy(originator, "Kelvaro Software");

        // The library expects these; their meaning is the maker's.
        one44 = one48 = one380 = one2596 = one6244 = 1;
        ones900[0] = ones900[1] = ones900[2] = ones900[3] = 1;
        one376 = one1268 = model.hand_held ? 0 : 1;
        three = 3;
        c2612 = model.target_2612;
    }
    // A copy would share `results`, and both destructors would free them.
    TARGET(const TARGET&) = delete;
    ~TARGET()
    {
        if (results) speclib()->FreeTarget(this);
    }
};

// Drives one instrument through the library's table of functions. open() must have succeeded
// before a mode is set or anything is read, since those methods use kit_ unchecked. The read
// methods first clear the library's cancel flag and then look at read.cancel between its blocking
// calls.
class BARBIERI final : public CHARTREADER {
public:
    ~BARBIERI() override;
    bool open(const USERGUI* settings, const MESSAGES& messages);

    // A changed connection counts from the next open on.
    int apply(const USERGUI* settings) override
    {
        if (!settings) return -1;
        condition_ = chosenCondition(settings, model.conditions, SPECTRO_M0);
        aperture_ = apertureSizeFromUSERGUI(settings);
        return 0;
    }

    int readChart(const READ& read, const CHARTREQUEST& chart) override;
    int readSpots(const READ& read) override;
    int setReadMode(SPECTROREADMODE mode, const MESSAGES& messages) override;

private:
    bool connectOverNetwork(const USERGUI* settings, const MESSAGES& messages);
    bool isTheModel() const;
    void setCallbacks(SPECTROHANDLER callback) const;
    void park() const;
    bool sendCondition(const char* command) const;
    const char* configure() const;
    const char* measureOnTable(TARGET& target, const READ& read) const;
    const char* measureStrips(TARGET& target, const READ& read, unsigned strips) const;
    int measureChart(const READ& read, const CHARTREQUEST& chart) const;

    // Null until open() has asked for the library; the destructor takes null to mean that nothing
    // needs closing.
    const SpeclibKit* kit_ = nullptr;
    bool over_network_ = false;
    // Set once Init() has succeeded. Only then does the destructor send commands to the
    // instrument.
    bool started_ = false;
    double aperture_ = 0;
    // Remembered for readChart(), which restricts the measurement condition in transmission.
    SPECTROREADMODE mode_ = SPECTRO_REFLECTION;
};

// Also copes with an open() that stopped half-way. The order matters: parking needs the
// connection, so it comes before the closing calls.
BARBIERI::~BARBIERI()
{
    if (!kit_) return;
    setCallbacks(nullptr);
    if (started_) park();
    if (over_network_) kit_->CloseTcpConnection();
    kit_->Close();
}

bool BARBIERI::open(const USERGUI* settings, const MESSAGES& messages)
{
    if (apply(settings) < 0) return false;
    kit_ = speclib();
    if (kit_) {
        kit_->GetInstrument(0, 0);
        kit_->Set_s_pSpectroPath(KXGetVariables()->temp_dir.c_str());
        // Noted before the attempt to connect, so that the destructor closes the TCP side even if
        // connecting fails.
        over_network_ =
            model.network && gadgetValue(settings, model.network->connection, CONNECTION_USB) == CONNECTION_NETWORK;
        if (over_network_ && !connectOverNetwork(settings, messages)) return false;
        // Comes after the connection, over which a networked instrument has to be reached. If the
        // library itself is missing, started_ stays false and leads to the same message.
        started_ = kit_->Init(0, 0);
    }
    if (!started_) {
        messages.error("Cannot find %s", description.name);
        return false;
    }
    if (!isTheModel()) {
        messages.error("%s", model.wrong_model);
        return false;
    }
    // The flag belongs to the library, not to this reader, so an earlier interrupt() could still
    // be in force.
    kit_->Set_s_bCancel(0);
    setCallbacks(ignoreCallback);
    if (model.hand_held) park();
    return true;
}

bool BARBIERI::connectOverNetwork(const USERGUI* settings, const MESSAGES& messages)
{
    // Longer names are cut to 127 characters without a message.
    const std::string host = gadgetText(settings, model.network->host).substr(0, longest_host_name);
    const int port = gadgetValue(settings, model.network->port, standard_port);
    if (host.empty() || port == 0) {
        messages.error("You must specify a hostname and port number when using a network connection for the %s",
                       description.name);
        return false;
    }
    const bool connected = kit_->OpenTcpConnection(host.c_str(), port) == 1;
    // Set after a failure too, so that the library isn't left with its socket enabled from before.
    kit_->Set_s_nEnableSocket(connected);
    if (!connected) messages.error("Cannot connect to %s using specified network parameters", description.name);
    return connected;
}

bool BARBIERI::isTheModel() const
{
    const char* const found = kit_->Get_s_pModel();
    // Each of the model's words must occur somewhere in the reported name, in any order but with
    // the same case. No name at all counts as a wrong model.
    return found && std::ranges::all_of(model.model_words, [&](const char* word) { return std::strstr(found, word); });
}

void BARBIERI::setCallbacks(SPECTROHANDLER callback) const
{
    kit_->SetErrorHandler(callback);
    kit_->SetDebugMessageHandler(callback);
    kit_->SetProgressor(callback);
    kit_->SetDoEventsHandler(nullptr);
}

void BARBIERI::park() const
{
    if (model.hand_held) {
        kit_->SendCommand("SCREEN_HOME\r");
        return;
    }
    // Sent before the move, whereas measureOnTable() moves first and then sends its "D". Commands
    // end with a carriage return.
    kit_->SendCommand("U\r");
    kit_->moveabsxy(kit_->Get_s_nXYTableHomeX(), kit_->Get_s_nXYTableHomeY());
}

int BARBIERI::setReadMode(SPECTROREADMODE mode, const MESSAGES& messages)
{
    kit_->Set_s_bCancel(0);
    if (mode == SPECTRO_TRANSMISSION) {
        if (!kit_->SetTransmission(0)) return messages.error("Cannot configure transmissive mode");
    } else if (mode == SPECTRO_REFLECTION) {
        if (!kit_->SetReflection(0)) return messages.error("Cannot configure reflection mode");
    } else {
        return messages.error("Cannot configure requested mode");
    }
    // Reached only when the library has accepted the mode; after a failure the former one still
    // counts.
    mode_ = mode;
    return 0;
}

bool BARBIERI::sendCondition(const char* command) const
{
    // With a condition number of 2, "SMC=" becomes "SMC=2\r" and the "SPOTMODE=M" of readSpots()
    // becomes "SPOTMODE=M2\r".
    return kit_->SendCommand((command + std::to_string(conditionNumber(condition_)) + '\r').c_str());
}

// This and the next two answer null, or the complaint about the step that failed.
const char* BARBIERI::configure() const
{
    // The aperture is set only if it differs from the present one. The cast drops any fraction,
    // which the offered sizes 2.0, 6.0 and 8.0 don't have.
    if (kit_->GetAperture() != aperture_ && !kit_->SetAperture(int(aperture_))) return "Cannot configure aperture size";
    return sendCondition("SMC=") ? nullptr : "Cannot configure measurement condition";
}

const char* BARBIERI::measureOnTable(TARGET& target, const READ& read) const
{
    kit_->moveabsxy(kit_->Get_s_nXYTableMaxX() - 200, 100);
    kit_->SendCommand("D\r");
    // Cancelling is checked before each blocking step. The complaint then hardly matters, because
    // measureChart() passes it to failedOrCancelled(), which reports the cancel instead.
    if (read.cancel || !kit_->AutoPositioning(&target, 0)) return "Autodetection of target failed";
    return read.cancel || !kit_->MeasureTarget(&target) ? not_measured : nullptr;
}

const char* BARBIERI::measureStrips(TARGET& target, const READ& read, unsigned strips) const
{
    // Runs from the last strip to the first: 3 strips are asked for as 2, 1, 0. Decrementing
    // within the test keeps the unsigned counter from wrapping inside the body.
    for (unsigned strip = strips; strip-- > 0;) {
        if (read.cancel) return not_measured;
        read.messages.inform("Measure strip %s", getSpectrophotometerLabelForRow(strip).c_str());
        if (!kit_->MeasureLine(&target, int(strip))) return not_measured;
    }
    return nullptr;
}

int BARBIERI::measureChart(const READ& read, const CHARTREQUEST& chart) const
{
    if (const char* const complaint = configure()) return failedOrCancelled(read, complaint);
    if (!kit_->Calibrate()) return failedOrCancelled(read, "Calibration failed");

    const TARGETSIZE size(chart.patches, chart.wanted_per_row, aperture_);
    // Lives until the function returns, so the results are freed on every path, but only after
    // they have been reported.
    TARGET target(size, aperture_, condition_);
    if (!kit_->InitTarget(&target)) {
        METER_LOG("Cannot initialise target");
        return failedOrCancelled(read, "Cannot allocate memory");
    }
    if (const char* const complaint =
            model.hand_held ? measureStrips(target, read, size.rows.count()) : measureOnTable(target, read))
        return failedOrCancelled(read, complaint);

    SPECLIBPATCH** const rows = target.results;
    // All rows are checked before the first report, so a chart with a missing row delivers no
    // patches at all.
    if (!rows || std::count(rows, rows + size.rows.count(), nullptr)) return read.messages.error(not_measured);
    // Skipped patches are measured with their rows but not reported. With 20 patches per row,
    // patch 45 is found in row 2 at position 5.
    for (unsigned patch = chart.skip; patch < chart.patches; ++patch)
        read.report(measurementOf(rows[patch / size.rows.per_row][patch % size.rows.per_row]));
    return 0;
}

int BARBIERI::readChart(const READ& read, const CHARTREQUEST& chart)
{
    kit_->Set_s_bCancel(0);
    if (chart.skip >= chart.patches) return read.messages.error("No patches given to measure");
    if (read.cancel) return read.messages.cancelled();  // The library's flag may just have been cleared of it.
    // Overwrites the chosen condition, so M0 remains in use for later reads as well, until apply()
    // sets it again.
    if (mode_ == SPECTRO_TRANSMISSION && (model.transmission_only_m0 || condition_ == SPECTRO_M3))
        condition_ = SPECTRO_M0;
    const int result = measureChart(read, chart);
    // Done whatever the result, so that a failed or cancelled chart also ends in the parked
    // position.
    park();
    return result;
}

int BARBIERI::readSpots(const READ& read)
{
    kit_->Set_s_bCancel(0);
    if (read.cancel) return read.messages.cancelled();
    if (const char* const complaint = configure()) {
        park();
        return failedOrCancelled(read, complaint);
    }
    if (!sendCondition("SPOTMODE=M")) return failedOrCancelled(read, "Cannot enable spot measurement mode");
    // Spots have no fixed number: only a cancel or a failed setup ends the reading, so "cancelled"
    // is the normal result. A round without a spot reports nothing and tries again.
    while (!read.cancel) {
        const SPECLIBPATCH* const spot = kit_->MeasureSpotMode() ? kit_->Get_s_SpectroData() : nullptr;
        if (spot) read.report(measurementOf(*spot));
        pause(1s, &read.cancel);
    }
    return read.messages.cancelled();
}

USERGUI defaultSettings()
{
    std::vector<USERGUIGADGET> gadgets;
    if (model.network)
        gadgets.push_back({.id = model.network->connection, .label = "Connection", .choices = {"USB", "Network"}});
    gadgets.push_back(conditionGadget(model.conditions, SPECTRO_M0));
    // Hand-held models get no choice of aperture.
    if (!model.hand_held)
        gadgets.push_back({.id = aperture_id, .label = "Aperture Size", .choices = {"2.0", "6.0", "8.0"}});
    if (model.network) {
        gadgets.push_back({.kind = UG_TEXT, .id = model.network->host, .label = "Hostname/IP"});
        // The minimum of 1 agrees with connectOverNetwork(), which refuses port 0; the default is
        // also its fallback.
        gadgets.push_back({.kind = UG_INTEGER,
                           .id = model.network->port,
                           .label = "TCP Port Number",
                           .value = standard_port,
                           .minimum = 1,
                           .maximum = 65535,
                           .step = 1});
    }
    return makeSettings(model.settings_version, std::move(gadgets));
}

// Raises the library's own flag, which ends a call that is blocking; the loops in this file watch
// read.cancel instead. It needs no reader and does nothing if the library isn't there.
void interrupt()
{
    if (const SpeclibKit* const kit = speclib()) kit->Set_s_bCancel(1);
}

}  // namespace
}  // namespace barbieri

// The entry points through which the common code reaches this plug-in. The standard condition is
// the same M0 that defaultSettings() and apply() pass, so change them together.
const meters::CHARTFUNCTIONS meters::chart_functions{.standard_condition = SPECTRO_M0,
                                                     .settings = barbieri::defaultSettings,
                                                     .open = meters::openReader<barbieri::BARBIERI>,
                                                     .paint = barbieri::paint,
                                                     .interrupt = barbieri::interrupt,
                                                     .refuses_linearisation = false};
