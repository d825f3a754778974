// Polls one printer over SNMP and hands what it says to the monitor that runs the poller. A poll
// passes the reply through a STATUSREADER and copies the result out only when it brings news,
// while upkeep fetches calibration data when that is due. What has been fetched is remembered
// outside the poller, in data that the factory at the end shares among successive pollers.
#define KX_LOG_SOURCE "status"
#include "libs/libkx_epson/status.h"

#include "libs/libkx_epson/snmp.h"
#include "libs/libkx_epson/status_reply.h"

#include "kxlib/files/content.h"
#include "kxlib/files/files.h"

using namespace std::chrono_literals;

namespace epson {
namespace {

// Whose calibration data a monitor has fetched, or tried to. It outlasts the pollers, since a printer that is away for
// a moment gets a new one.
struct CALIBRATIONDATA {
    std::string address, serial_number;
    CHORE fetching;
};

class POLLER final : public PRINTERPOLLER {
public:
    POLLER(const std::string& address, const STATUSMODEL& model, const STATUSHOOKS& hooks,
           CALIBRATIONDATA& calibration_data)
        : hooks_(hooks), address_(address), reader_(model, hooks_.media_name), calibration_data_(calibration_data)
    {
    }

    POLLRESULT poll(PRINTERSTATUS& status, const ABORTFLAG& stop) override
    {
        if (!snmp_.isOpen() && !snmp_.open(address_, stop)) return POLLRESULT::UNREACHABLE;
        identity = snmp_.text(DEVICE_DESCRIPTION, stop);
        // An empty answer leaves the former text in place. The reader picks warnings and capacity
        // by this text, so it has to be set before read().
        if (!identity.empty()) reader_.model_text = identity;
        if (reader_.firmware.empty()) reader_.firmware = snmp_.text(FIRMWARE_VERSION, stop);

        const REPLY reply = reader_.read(snmp_.get(PRINTER_STATUS, stop));
        if (reply == REPLY::BROKEN) return POLLRESULT::SILENT;
        // The reader keeps the media data without counting it as news, so this must also run for a
        // reply that is NO_NEWS.
        saveMediaData();
        if (reply == REPLY::NEWS) {
            // The reader's record doesn't know this number, and copying the whole record would
            // overwrite it.
            const int printer_id = status.printer_id;
            status = reader_.status;
            status.printer_id = printer_id;
            status.model = reader_.model_text;
        }
        return POLLRESULT::ANSWERED;
    }

    UPKEEP upkeep(const ABORTFLAG& stop) override
    {
        const std::string name = addressAsFileName(address_);
        if (!hooks_.fetch_calibration_data || name.empty()) return UPKEEP::NOTHING_DUE;
        const std::string& told = reader_.serial_number;
        // A serial number that isn't told yet is no sign of another printer; otherwise a new
        // poller, whose reader starts empty, would throw away the rest time.
        if (calibration_data_.address != name || (!told.empty() && calibration_data_.serial_number != told))
            calibration_data_ = {.address = name, .serial_number = told};  // another printer
        if (!calibration_data_.fetching.due()) return UPKEEP::NOTHING_DUE;
        const bool fetched = hooks_.fetch_calibration_data(name, stop, poll_meanwhile) == 0;
        calibration_data_.fetching.restFor(fetched ? 24h : 10min);
        return fetched ? UPKEEP::DONE : UPKEEP::FAILED;
    }

private:
    void saveMediaData()
    {
        const std::string& record = reader_.media_data;
        const std::string name = addressAsFileName(address_);
        if (hooks_.media_data_directory.empty() || record.empty() || name.empty()) return;
        KXReplaceFile(hooks_.media_data_directory + '/' + name, record);
    }

    // This has to stand before reader_, whose initializer takes media_name from it.
    const STATUSHOOKS hooks_;
    const std::string address_;
    SNMPCLIENT snmp_;
    STATUSREADER reader_;
    CALIBRATIONDATA& calibration_data_;
};

}  // namespace

std::unique_ptr<STATUSMONITOR> epsonStatusMonitorCreate(int printer_id, PRINTERSTATUSCALLBACK callback,
                                                        const STATUSMODEL& model, STATUSHOOKS hooks)
{
    // The model is held by reference and has to outlive the monitor, as the constants in status_of
    // do.
    return STATUSMONITOR::start(
        printer_id, callback,
        [&model, hooks = std::move(hooks), data = std::make_shared<CALIBRATIONDATA>()](const std::string& address) {
            return std::make_unique<POLLER>(address, model, hooks, *data);
        });
}

}  // namespace epson
