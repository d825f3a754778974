#define KX_LOG_SOURCE "status"
#include "libs/libkx_epson/status.h"

#include "libs/libkx_epson/snmp.h"
#include "libs/libkx_epson/status_reply.h"
#include "libs/libovserver/network.h"

#include "kxlib/files/files.h"

#include <filesystem>

using namespace std::chrono_literals;

namespace epson {
namespace {

// Work that is tried until it succeeds, and then rests for a period.
class CHORE {
public:
    explicit CHORE(std::chrono::seconds period) : period_(printerPause(period)) {}
    bool due() const { return std::chrono::steady_clock::now() >= next_; }
    void succeeded() { next_ = std::chrono::steady_clock::now() + period_; }

private:
    const std::chrono::milliseconds period_;
    std::chrono::steady_clock::time_point next_;
};

class POLLER final : public PRINTERPOLLER {
public:
    POLLER(int printer_id, PRINTERSTATUSCALLBACK callback, const STATUSMODEL& model, STATUSHOOKS hooks)
        : callback_(callback), hooks_(std::move(hooks)), reader_(model, hooks_.media_name),
          media_data_(model.hourly_media_data ? 1h : 0h)
    {
        reader_.status.printer_id = printer_id;
    }

    POLLRESULT poll(const ABORTFLAG& stop) override
    {
        if (!snmp_.isOpen() &&
            (extractTCPIPAddressFromPrinterid(reader_.status.printer_id, address_) != 0 || !snmp_.open(address_, stop)))
            return POLLRESULT::UNREACHABLE;
        if (reader_.model_text.empty()) reader_.model_text = snmp_.text(DEVICE_DESCRIPTION, stop);
        if (reader_.firmware.empty()) reader_.firmware = snmp_.text(FIRMWARE_VERSION, stop);

        const REPLY reply = reader_.read(snmp_.get(PRINTER_STATUS, stop));
        if (reply == REPLY::BROKEN) return POLLRESULT::ASKED;
        saveMediaData();
        if (reply == REPLY::NEWS && callback_) callback_(reader_.status.printer_id, reader_.status);
        if (!stop) fetchCalibrationData();
        return POLLRESULT::ASKED;
    }

private:
    void saveMediaData()
    {
        const std::string& record = reader_.media_data;
        const std::string name = addressAsFileName(address_);
        if (hooks_.media_data_directory.empty() || record.empty() || name.empty() || !media_data_.due()) return;
        std::error_code ignored;  // the file then can't be made either
        std::filesystem::create_directories(hooks_.media_data_directory, ignored);
        KXREPLACEFILE file(hooks_.media_data_directory + '/' + name);
        if (!file.stream()) return;
        std::fwrite(record.data(), 1, record.size(), file.stream());
        if (file.commit() == 0) media_data_.succeeded();
    }

    void fetchCalibrationData()
    {
        const std::string name = addressAsFileName(address_);
        if (!hooks_.fetch_calibration_data || name.empty() || !calibration_data_.due()) return;
        if (hooks_.fetch_calibration_data(name) == 0) calibration_data_.succeeded();
    }

    const PRINTERSTATUSCALLBACK callback_;
    const STATUSHOOKS hooks_;
    std::string address_;
    SNMPCLIENT snmp_;
    STATUSREADER reader_;
    CHORE media_data_;
    CHORE calibration_data_{24h};
};

}  // namespace

std::unique_ptr<STATUSMONITOR> epsonStatusMonitorCreate(int printer_id, PRINTERSTATUSCALLBACK callback,
                                                        const STATUSMODEL& model, STATUSHOOKS hooks)
{
    return STATUSMONITOR::start(printer_id, std::make_unique<POLLER>(printer_id, callback, model, std::move(hooks)));
}

}  // namespace epson
