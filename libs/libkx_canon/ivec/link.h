#pragma once
// The HTTP link to one IVEC printer. A command is posted to a path, which is then asked until the answer is ready.
// Queries and resource transfers have a path and a connection each; both open on first use and stay open. One thread
// uses a link at a time.

#include "kxlib/files/unique_fd.h"
#include "kxlib/net/http_answer.h"
#include "libs/libkx_canon/ivec/command.h"

#include <optional>

namespace canon {

class HTTP_KX {
public:
    HTTP_KX(std::string address, const ABORTFLAG* abort) : host(std::move(address)), abortFlag(abort) {}

    const std::string host;
    const ABORTFLAG* const abortFlag;  // ends every wait
    // How long the answers to one command may take.
    std::chrono::milliseconds queryTime{20'000}, resourceTime{120'000};
    // The last command failed because the printer was unreachable, silent or hung up, not because it refused.
    bool error = false;

    bool aborted() const { return abortFlag && *abortFlag; }
    // Opens the connection for queries. False, without a message, if the printer can't be reached.
    bool connect() { return connect(management_); }

    // The body of the answer; nothing if the exchange failed.
    std::optional<std::string> query(IVECCOMMAND command);
    std::optional<std::string> transfer(IVECCOMMAND command);

private:
    struct CHANNEL {
        const char *name, *path;
        std::size_t largest_body;
        UniqueFd socket;
        HTTPREADER reader;
    };

    bool connect(CHANNEL& channel);
    std::optional<std::string> chmpExec(CHANNEL& channel, std::chrono::milliseconds time, IVECCOMMAND command);
    std::optional<HTTPANSWER> request(CHANNEL& channel, const std::string& text, const HTTPLIMITS& limits);

    CHANNEL management_{"management", "/canon/ij/command2/port1", HTTP_LARGEST_STATUS};
    CHANNEL resource_{"resource", "/canon/ij/command2/port2", HTTP_LARGEST_RESOURCE};
};

// The queries give the reply's ivec:param_set. It is the missing element if the exchange failed, if the reply is about
// another service, or if the printer didn't say "OK" (which the two about media needn't).
XMLELEMENT ivecGetDeviceInfo(HTTP_KX& link);
XMLELEMENT ivecGetPrinterInfo(HTTP_KX& link);
XMLELEMENT ivecGetCounterStatus(HTTP_KX& link);
XMLELEMENT ivecGetStatus(HTTP_KX& link);
XMLELEMENT ivecGetMediaFormats(HTTP_KX& link);
XMLELEMENT ivecGetMedialist(HTTP_KX& link);

// The model in the reply of ivecGetDeviceInfo, without the words that follow it.
std::string modelOfDevice(const XMLELEMENT& device_info);

// One of a medium's resources, as the printer sends it; empty if the transfer failed.
std::string ivecGetResource(HTTP_KX& link, const std::string& format, const std::string& media_id,
                            const std::string& icc_name = {});

}  // namespace canon
