#include "programs/ovserver/inputs/incoming_job.h"
#include "programs/ovserver/inputs/ipp_printer.h"

#include "kxlib/store/settings.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/inputs/ipp.h"
#include "programs/ovserver/inputs/zeroconf.h"
#include "shared/daemon/discovery.h"

#include <QByteArray>
#include <algorithm>
#include <climits>

namespace {

// Writes an attribute when the request asks for it, for its set or for all.
class ASKED {
public:
    ASKED(IPPREPLY& reply, const IPPREQUEST& request, std::string_view set)
        : reply_(reply), requested_(request.requested), all_(requested_.empty() || names("all") || names(set))
    {
    }

    void texts(const char* name, std::uint8_t tag, std::initializer_list<std::string_view> values)
    {
        if (wants(name)) reply_.texts(tag, name, values);
    }
    void numbers(const char* name, std::uint8_t tag, std::initializer_list<int> values)
    {
        if (wants(name)) reply_.numbers(tag, name, values);
    }
    void boolean(const char* name, bool value)
    {
        if (wants(name)) reply_.boolean(name, value);
    }
    void range(const char* name, int lower, int upper)
    {
        if (wants(name)) reply_.range(name, lower, upper);
    }
    void sheetSize(const char* name, int width, int height)
    {
        if (wants(name)) reply_.sheetSize(name, width, height);
    }

private:
    bool names(std::string_view name) const { return std::ranges::find(requested_, name) != requested_.end(); }
    bool wants(std::string_view name) const { return all_ || names(name); }

    IPPREPLY& reply_;
    const std::vector<std::string>& requested_;
    const bool all_;
};

void describeService(ASKED& asked)
{
    constexpr int get_ppd = 0x400F, idle = 3;
    asked.texts("uri-security-supported", IPP_KEYWORD, {"none"});
    asked.texts("uri-authentication-supported", IPP_KEYWORD, {"requesting-user-name"});
    asked.texts("ipp-versions-supported", IPP_KEYWORD, {"1.0", "1.1"});
    asked.texts("auth-info-required", IPP_KEYWORD, {"none"});
    asked.numbers("operations-supported", IPP_ENUM,
                  {IPP_PRINT_JOB, IPP_VALIDATE_JOB, IPP_GET_JOB_ATTRIBUTES, IPP_GET_PRINTER_ATTRIBUTES, get_ppd});
    asked.texts("charset-configured", IPP_CHARSET, {"utf-8"});
    asked.texts("charset-supported", IPP_CHARSET, {"utf-8"});
    asked.texts("natural-language-configured", IPP_LANGUAGE, {"en"});
    asked.texts("generated-natural-language-supported", IPP_LANGUAGE, {"en"});
    asked.texts("pdl-override-supported", IPP_KEYWORD, {"not-attempted"});
    asked.texts("compression-supported", IPP_KEYWORD, {"none"});
    asked.boolean("printer-is-accepting-jobs", true);
    asked.numbers("printer-state", IPP_ENUM, {idle});
    asked.texts("printer-state-message", IPP_TEXT, {"Idle"});
    asked.texts("printer-state-reasons", IPP_KEYWORD, {"none"});
    asked.numbers("printer-up-time", IPP_INTEGER, {1024});
    asked.numbers("queued-job-count", IPP_INTEGER, {0});
    asked.texts("document-format-supported", IPP_MIMETYPE,
                {"application/octet-stream", "application/pdf", "application/postscript", "image/urf", "image/jpeg",
                 "image/png", "image/tiff", "application/vnd.cups-raw"});
    asked.texts("document-format-default", IPP_MIMETYPE, {"application/octet-stream"});
    asked.boolean("color-supported", true);
    for (const char* const limit : {"pdf-k-octets-supported", "jpeg-k-octets-supported", "job-k-octets-supported"})
        asked.range(limit, 0, INT_MAX);
    for (const char* const margin : {"media-bottom-margin-supported", "media-left-margin-supported",
                                     "media-right-margin-supported", "media-top-margin-supported"})
        asked.numbers(margin, IPP_INTEGER, {0});
}

void describePrinter(ASKED& asked, const IPPREQUEST& request, const KXINPUT* input)
{
    const std::string host = getHostname(), product = KXGetOEMInfo().value_or(OEMINFO()).product;
    asked.texts("printer-info", IPP_TEXT, {product + " version 9.1"});
    asked.texts("printer-location", IPP_TEXT, {product + " version 9.1"});
    asked.texts("printer-make-and-model", IPP_TEXT, {product});
    asked.texts("printer-more-info", IPP_URI,
                {"http://" + host + ':' + std::to_string(KXGetVariables()->http_port) + '/'});
    if (!input) return;
    const std::string queue = QByteArray::fromStdString(input->name).toPercentEncoding().toStdString();
    const std::string uri = "ipp://" + host + ':' + std::to_string(IPPPort()) + "/printers/" + queue;
    asked.texts("printer-name", IPP_NAME, {input->name});
    asked.texts("printer-dns-sd-name", IPP_NAME, {zeroconfInstanceName(input->name)});
    asked.texts("printer-uri-supported", IPP_URI, {request.printer_uri.empty() ? uri : request.printer_uri});
    asked.texts("device-uri", IPP_URI, {uri});
}

void describeJobs(ASKED& asked)
{
    constexpr int high_quality = 5, no_finishing = 3;
    asked.range("job-priority-supported", 1, 100);
    asked.range("copies-supported", 1, most_copies);
    asked.boolean("page-ranges-supported", false);
    asked.numbers("print-quality-supported", IPP_ENUM, {high_quality});
    asked.numbers("finishings-supported", IPP_ENUM, {no_finishing});
    asked.texts("print-color-mode-supported", IPP_KEYWORD, {"color"});
    asked.sheetSize("media-col-default", 21000, 29700);
    asked.texts("media-supported", IPP_KEYWORD,
                {"default", "iso-a4-white", "iso-a3-white", "na-letter-white", "na-legal-white", "auto-white",
                 "auto-fixed-size-white", "auto-synchro-white"});
}

}  // namespace

void appendIPPPrinterGroup(IPPREPLY& reply, const IPPREQUEST& request, const KXINPUT* input)
{
    reply.group(IPP_GROUP_PRINTER);
    ASKED description(reply, request, "printer-description"), job_template(reply, request, "job-template");
    describeService(description);
    describePrinter(description, request, input);
    describeJobs(job_template);
}
