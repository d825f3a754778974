#pragma once
// What a plug-in says of itself, and how it talks to the user of its host.

#include "kxlib/log/log.h"
#include "kxlib/plugins/instrument.h"

#include <cstdarg>
#include <span>
#include <string>

namespace meters {

struct DESCRIPTION {
    const char* source;  // the module's name, which every message carries
    const char* name;    // is shown, printed on charts, and names the stored settings
    const char* version;
    unsigned flags;  // INSTRUMENTFLAGS
};
extern const DESCRIPTION description;  // Every plug-in defines it.

// The host's message callback, which may be null, during one entry point. Only the calling thread uses it.
class MESSAGES {
public:
    MESSAGES(SPECTRO_MESSAGE_CALLBACK callback, void* user, const char* function)
        : callback_(callback), user_(user), function_(function)
    {
    }

    // These messages name another function as their sender; prompts that open a read name none.
    MESSAGES from(const char* function) const { return {callback_, user_, function}; }

    [[gnu::format(printf, 2, 3)]] void inform(const char* format, ...) const;
    // This sends an error and answers -1, the result of an entry point that failed.
    [[gnu::format(printf, 2, 3)]] int error(const char* format, ...) const;
    // This confirms a cancel and answers 0, the result of a cancelled read.
    int cancelled() const;

private:
    void send(SPECTRO_MESSAGE_TYPE type, const char* format, std::va_list arguments) const;

    SPECTRO_MESSAGE_CALLBACK callback_;
    void* user_;
    const char* function_;
};

struct ERRORTEXT {
    int code;
    const char* text;
};
// The text of a result code of a maker's library. It is empty for 0.
std::string errorText(std::span<const ERRORTEXT> texts, int code);

}  // namespace meters

// This logs an error under the plug-in's name.
#define METER_LOG(...) \
    KXLogMessageWithLine(meters::description.source, __LINE__, __func__, LOG_LEVEL_ERROR, __VA_ARGS__)
