#pragma once
// The web server: status pages made of the templates in lib/htdocs, files from there, and the statistics of finished
// jobs. It answers GET alone and changes nothing.

#include <functional>
#include <optional>
#include <string>
#include <string_view>

int KXInitialiseHttpdPorts();  // 0, or -1. Its tasks end with the others

struct HttpRequest {
    std::string path;
    std::optional<std::string> query, host, content_type;
    bool closes = false;  // the connection is to end behind the answer, which some programs read until then
};
// The request that the text begins with, read up to its empty line. None: no line of it is a GET.
std::optional<HttpRequest> readHttpRequest(std::string_view text);

struct HttpAnswer {
    std::string header, body;
    // What follows a long body's first part, one part a call; an empty one ends it, and none says that it broke off.
    std::function<std::optional<std::string>()> more = {};
};
HttpAnswer answerHttpRequest(const HttpRequest& request);
// A page that says that the requested "page" or "operation" of that name was not found.
HttpAnswer httpErrorPage(const std::string& status, const char* kind, const std::string& name);

// For texts between tags and in attributes; at most 1023 bytes come out.
std::string Httpd_EscapeHtml(std::string_view text);
