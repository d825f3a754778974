#include "plugins/meters/common/messages.h"

#include <cstdio>

namespace meters {

void MESSAGES::send(SPECTRO_MESSAGE_TYPE type, const char* format, std::va_list arguments) const
{
    if (!callback_) return;
    char text[1024];
    std::vsnprintf(text, sizeof text, format, arguments);
    callback_(user_, type, description.source, function_, "%s", text);
}

void MESSAGES::inform(const char* format, ...) const
{
    std::va_list arguments;
    va_start(arguments, format);
    send(SPECTRO_INFORMATION, format, arguments);
    va_end(arguments);
}

int MESSAGES::error(const char* format, ...) const
{
    std::va_list arguments;
    va_start(arguments, format);
    send(SPECTRO_ERROR, format, arguments);
    va_end(arguments);
    return -1;
}

int MESSAGES::cancelled() const
{
    inform("Reading cancelled by user");
    return 0;
}

std::string errorText(std::span<const ERRORTEXT> texts, int code)
{
    if (code == 0) return {};
    for (const ERRORTEXT& row : texts)
        if (row.code == code) return row.text;
    return "Unknown error " + std::to_string(code);
}

}  // namespace meters
