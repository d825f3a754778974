#pragma once
// What mail and remote sources share of libcurl.

#include <curl/curl.h>
#include <memory>
#include <string>

struct CURLCLOSE {
    void operator()(CURL* handle) const { curl_easy_cleanup(handle); }
};
using CURLHANDLE = std::unique_ptr<CURL, CURLCLOSE>;

// For that protocol alone, past every proxy; connecting takes 30 seconds at most, and so does a pause. Null: no memory.
CURLHANDLE newTransfer(const char* protocol);

// "ftp://host:21"; the host may be a numeric address of either family and may end in ":" and a port.
std::string urlOf(const char* protocol, const std::string& host);
std::string withoutControls(std::string text);
