#include "libs/libkx_hplfp/printer.h"

#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "kxlib/usergui/options.h"
#include "libs/libkx_hplfp/options.h"

#include <QByteArray>
#include <algorithm>
#include <filesystem>

using namespace std::chrono_literals;

namespace hplfp {
namespace {

// In the order of QUERY.
constexpr const char* query_names[] = {"getPrinterConfiguration", "getInkSystemStatus", "getPrinterStatus",
                                       "getAlertStatus", "getMediaInformation"};

// One attempt. There is no result if the device has no manager for that kind of document.
std::optional<unsigned> askOnce(HPLFPSDK::IDevice& device, QUERY document, unsigned char** text, unsigned long* size)
{
    constexpr int alert_filter = 2;
    if (document == QUERY::MEDIA) {
        HPLFPSDK::IMediaManager* const media = device.getMediaManager();
        if (!media) return std::nullopt;
        return media->getMediaInformation("", text, size);
    }
    HPLFPSDK::IInfoManager* const info = device.getInfoManager();
    if (!info) return std::nullopt;
    switch (document) {
    case QUERY::CONFIGURATION: return info->getPrinterConfiguration(text, size);
    case QUERY::INK_SYSTEM: return info->getInkSystemStatus(text, size);
    case QUERY::PRINTER_STATUS: return info->getPrinterStatus(text, size);
    default: return info->getAlertStatus(alert_filter, "", text, size);
    }
}

}  // namespace

std::unique_ptr<HPLFPSDKlib> HPLFPSDKlib::open(const std::string& model, const std::string& host, const ABORTFLAG* stop)
{
    return create(model, openMedialibrary(model, addressAsFileName(host)), host, stop);
}

std::unique_ptr<HPLFPSDKlib> HPLFPSDKlib::openForOptions(const std::string& model, const std::string& address)
{
    return create(model, openMedialibrary(model, address));
}

std::unique_ptr<HPLFPSDKlib> HPLFPSDKlib::openForJob(const USERGUI* options, const std::string& model,
                                                     const std::string& address)
{
    const QByteArray kept = QByteArray::fromStdString(optionText(options, CURRENT_PRINTMODE));
    XMLELEMENT media = KXXmlRead(QByteArray::fromBase64(kept).toStdString());
    if (!kept.isEmpty() && !media) {
        KXLOG(LOG_LEVEL_ERROR, "The print mode in the printer options is damaged");
        return nullptr;
    }
    if (kept.isEmpty()) return openForOptions(model, address);
    auto printer = create(model, std::move(media));
    if (!printer) return nullptr;
    const MEDIALIBRARY present_media(openMedialibrary(model, address));
    const std::vector<LISTEDPAPER> carried = printer->media().supportedMedia(), listed = present_media.supportedMedia();
    if (carried.empty() || listed.empty()) return printer;
    const LISTEDPAPER* const present = findListed(carried[0], listed);
    if (!present) {
        refuseGonePaper(carried[0].name);
        return nullptr;
    }
    const bool has_mode = present_media.getPrintmode(present->name, optionText(options, PRINT_MODE));
    if (present->id != carried[0].id || !has_mode) return openForOptions(model, address);
    return printer;
}

std::unique_ptr<HPLFPSDKlib> HPLFPSDKlib::create(const std::string& model, XMLELEMENT media, const std::string& host,
                                                 const ABORTFLAG* stop)
{
    if (model.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "Null printer model");
        return nullptr;
    }
    std::unique_ptr<HPLFPSDKlib> printer(new HPLFPSDKlib(model, host, std::move(media)));
    printer->device_ = DEVICE::getPrinter(host, model, stop);
    if (!printer->device_) return nullptr;

    const SDKANSWER answer =
        printer->device().ask([](HPLFPSDK::IDevice& device, unsigned char** text,
                                 unsigned long* size) { return device.getCapabilities(text, size); },
                              stop);
    if (answer.result != SDK_OK) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot retrieve capabilities for %s", model.c_str());
        return nullptr;
    }
    auto capabilities = CAPABILITIES::read(KXXmlRead(answer.text));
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
        const auto question = [document](HPLFPSDK::IDevice& device, unsigned char** text, unsigned long* size) {
            return askOnce(device, document, text, size);
        };
        const SDKANSWER answer = device().ask(question, &abort);
        if (abort) return {};
        if (!answer.result) {
            if (document == QUERY::PRINTER_STATUS || document == QUERY::ALERTS)
                KXLOG(LOG_LEVEL_ERROR, "Could not get IInfoManager object");
            return {};
        }
        if (*answer.result == SDK_OK) return KXXmlRead(answer.text);
        if (*answer.result != SDK_NOT_YET_INITIALISED || clock.now() > give_up) {
            KXLOG(LOG_LEVEL_ERROR, "%s, failed to fetch %s", errcodeToString(*answer.result),
                  query_names[int(document)]);
            return {};
        }
        if (clock.sleep(2s, abort)) return {};
    }
}

int HPLFPSDKlib::updateMediaLibrary(const ABORTFLAG& abort, CLOCK& clock, std::chrono::seconds oldest) const
{
    const std::string address = addressAsFileName(host_);
    std::error_code missing;
    const auto written = std::filesystem::last_write_time(papersOf(model_, address).of_printer, missing);
    if (!missing && std::filesystem::file_time_type::clock::now() - written <= oldest) return 0;
    const XMLELEMENT document = query(QUERY::MEDIA, abort, clock);
    return document ? saveMedialibrary(document, model_, address) : -1;
}

}  // namespace hplfp
