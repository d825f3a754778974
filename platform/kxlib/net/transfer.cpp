/*
 * Prepares libcurl handles with common limits, and the URLs and texts that go with them.
 */
#include "kxlib/net/transfer.h"

#include <algorithm>

CURLHANDLE newTransfer(const char* protocol)
{
    // Initialised once, even when several threads arrive together. A failed start is remembered,
    // so later calls give null too.
    static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    CURLHANDLE handle(started == CURLE_OK ? curl_easy_init() : nullptr);
    if (!handle) return handle;
    curl_easy_setopt(handle.get(), CURLOPT_PROTOCOLS_STR, protocol);
    curl_easy_setopt(handle.get(), CURLOPT_PROXY, "");
    curl_easy_setopt(handle.get(), CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(handle.get(), CURLOPT_CONNECTTIMEOUT, 30L);
    curl_easy_setopt(handle.get(), CURLOPT_SERVER_RESPONSE_TIMEOUT, 30L);
    curl_easy_setopt(handle.get(), CURLOPT_LOW_SPEED_LIMIT, 1L);
    curl_easy_setopt(handle.get(), CURLOPT_LOW_SPEED_TIME, 30L);
    return handle;
}

std::string urlOf(const char* protocol, const std::string& host)
{
    const bool bare_ipv6 = std::ranges::count(host, ':') > 1 && !host.starts_with('[');
    return std::string(protocol) + "://" + (bare_ipv6 ? "[" + host + "]" : host);
}

std::string withoutControls(std::string text)
{
    // As unsigned, bytes from 0x80 on aren't below 0x20, so UTF-8 letters stay whole.
    std::erase_if(text, [](unsigned char c) { return c < 0x20 || c == 0x7f; });
    return text;
}
