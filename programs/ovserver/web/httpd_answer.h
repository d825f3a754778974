#pragma once
// What makes the bodies of answers.

#include "programs/ovserver/web/httpd.h"

#include <cstdio>
#include <string>

// Appends a formatted text.
[[gnu::format(printf, 2, 3)]] void Httpd_sprintf(std::string& body, const char* format, ...);

// The template with its tag lines replaced. False: it can't be read.
bool Httpd_ProcessHtmlWithTagReplacement(const std::string& path, const HttpRequest& request, std::string& body);

using HTTPDTAG = void (*)(const HttpRequest& request, std::string& body, const std::string& next_line);
struct OVWEBTAG {
    std::string_view text;                     // of the whole line
    HTTPDTAG write;
    bool takes_next_line = false;              // the template's next line is an argument and isn't copied
};
const OVWEBTAG* findWebTag(std::string_view line);             // or null

// `fields`: each with its line end; the length of the body is added.
HttpAnswer httpdAnswer(const std::string& status, const std::string& fields, std::string body);
HttpAnswer answerApiRequest(const HttpRequest& request);       // below "/api"
