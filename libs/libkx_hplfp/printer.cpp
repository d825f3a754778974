#include "libs/libkx_hplfp/printer.h"

#include "kxlib/log/log.h"
#include "kxlib/threads/makers.h"
#include "kxlib/usergui/options.h"
#include "libs/libkx_hplfp/options.h"

#include <QByteArray>
#include <filesystem>

using namespace std::chrono_literals;

namespace hplfp {
namespace {

// In the order of QUERY.
constexpr const char* query_names[] = {"getPrinterConfiguration", "getInkSystemStatus", "getPrinterStatus",
                                       "getAlertStatus", "getMediaInformation"};

// The SDK's result of one attempt; nothing if the device has no manager for that kind of document.
std::optional<unsigned> askOnce(const DEVICE& device, QUERY document, SDKBUFFER& answer)
{
    constexpr int alert_filter = 2;
    const std::lock_guard lock(hpLFPSDKlibMutex());
    if (document == QUERY::MEDIA) {
        HPLFPSDK::IMediaManager* const media = device->getMediaManager();
        if (!media) return std::nullopt;
        return media->getMediaInformation("", &answer.data, &answer.size);
    }
    HPLFPSDK::IInfoManager* const info = device->getInfoManager();
    if (!info) return std::nullopt;
    switch (document) {
    case QUERY::CONFIGURATION: return info->getPrinterConfiguration(&answer.data, &answer.size);
    case QUERY::INK_SYSTEM: return info->getInkSystemStatus(&answer.data, &answer.size);
    case QUERY::PRINTER_STATUS: return info->getPrinterStatus(&answer.data, &answer.size);
    default: return info->getAlertStatus(alert_filter, "", &answer.data, &answer.size);
    }
}

}  // namespace

std::unique_ptr<HPLFPSDKlib> HPLFPSDKlib::open(const std::string& model, const std::string& host)
{
    return create(model, host, openMedialibrary(model));
}

std::unique_ptr<HPLFPSDKlib> HPLFPSDKlib::open(const USERGUI* options, const std::string& model)
{
    const QByteArray kept = QByteArray::fromStdString(optionText(options, CURRENT_PRINTMODE));
    XMLELEMENT media = KXXmlRead(QByteArray::fromBase64(kept).toStdString());
    if (!kept.isEmpty() && !media) {
        KXLOG(LOG_LEVEL_ERROR, "The print mode in the printer options is damaged");
        return nullptr;
    }
    return create(model, "", std::move(media));
}

std::unique_ptr<HPLFPSDKlib> HPLFPSDKlib::create(const std::string& model, const std::string& host, XMLELEMENT media)
{
    if (model.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "Null printer model");
        return nullptr;
    }
    std::unique_ptr<HPLFPSDKlib> printer(new HPLFPSDKlib(model, std::move(media)));
    printer->device_ = DEVICE::getPrinter(host, model);
    if (!printer->device_) return nullptr;

    SDKBUFFER answer;
    if (printer->device()->getCapabilities(&answer.data, &answer.size) != SDK_OK) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot retrieve capabilities for %s", model.c_str());
        return nullptr;
    }
    auto capabilities = CAPABILITIES::read(KXXmlRead(answer.text()));
    if (!capabilities) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot parse capabilities for %s", model.c_str());
        return nullptr;
    }
    printer->capabilities_ = std::move(*capabilities);
    return printer;
}

XMLELEMENT HPLFPSDKlib::query(QUERY document, const ABORTFLAG& abort, CLOCK& clock) const
{
    const auto give_up = clock.now() + 29s;
    for (;;) {
        SDKBUFFER answer;
        const std::optional<unsigned> result = askOnce(device(), document, answer);
        if (!result) {
            if (document == QUERY::PRINTER_STATUS || document == QUERY::ALERTS)
                KXLOG(LOG_LEVEL_ERROR, "Could not get IInfoManager object");
            return {};
        }
        if (*result == SDK_OK) return KXXmlRead(answer.text());
        if (*result != SDK_NOT_YET_INITIALISED || clock.now() > give_up) {
            KXLOG(LOG_LEVEL_ERROR, "%s, failed to fetch %s", errcodeToString(*result), query_names[int(document)]);
            return {};
        }
        if (clock.sleep(2s, abort)) return {};
    }
}

void HPLFPSDKlib::updateMediaLibrary(const ABORTFLAG& abort, CLOCK& clock) const
{
    std::error_code missing;
    const auto written = std::filesystem::last_write_time(medialibPath(model_), missing);
    if (!missing && std::filesystem::file_time_type::clock::now() - written <= 900s) return;
    if (const XMLELEMENT document = query(QUERY::MEDIA, abort, clock)) saveMedialibrary(document, model_);
}

}  // namespace hplfp
