#pragma once
// What makes the bodies of answers.

#include "programs/ovserver/web/httpd.h"

#include <string>

// Appends a formatted text.
[[gnu::format(printf, 2, 3)]] void Httpd_sprintf(std::string& body, const char* format, ...);

// Appends the template with its tag lines replaced.
void Httpd_ProcessHtmlWithTagReplacement(std::string_view text, const HttpRequest& request, std::string& body);

using HTTPDTAG = void (*)(const HttpRequest& request, std::string& body, const std::string& next_line);
struct OVWEBTAG {
    std::string_view text;  // of the whole line
    HTTPDTAG write;
    bool takes_next_line = false;  // the template's next line is an argument and isn't copied
};
const OVWEBTAG* findWebTag(std::string_view line);  // or null

constexpr const char* html_type = "text/html; charset=utf-8";
// `fields`: further ones, each with its line end. A body that goes on has no length: it ends with the connection.
HttpAnswer httpdAnswer(const std::string& status, const char* type, std::string body, const std::string& fields = {},
                       std::function<std::optional<std::string>()> more = {});
HttpAnswer answerApiRequest(const HttpRequest& request);  // below "/api"
