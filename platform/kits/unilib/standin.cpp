// The stand-in of UniLib. Its data give the answers as "counter" and "media". With a "port" it asks the host instead,
// through the caller's callbacks: it sends a line and takes all that comes back as the answer.

#include "kits/common/kit.h"
#include "kits/unilib/unilib.h"

#include <cstdlib>
#include <cstring>

namespace {

constexpr int success = 1, failure = 0;
constexpr int seconds_to_connect = 30;

standin::KIT kit("unilib");

struct CONTEXT {
    std::string host;
    UNILIBOPEN open;
    UNILIBCLOSE close;
    UNILIBSEND send;
    UNILIBRECV receive;
};

// A host that closes the connection without a word hasn't answered.
std::optional<std::string> askHost(const CONTEXT& context, int port, const std::string& line)
{
    void* connection = nullptr;
    if (context.open(&connection, context.host.c_str(), port, seconds_to_connect, 0, 0) != success) return std::nullopt;
    bool sound = context.send(connection, line.data(), 0, unsigned(line.size())) == success;
    std::string answer;
    for (unsigned received = 1; sound && received > 0;) {
        char piece[4096];
        sound = context.receive(connection, piece, sizeof piece, &received) == success;
        answer.append(piece, received);
    }
    context.close(&connection);
    return sound && !answer.empty() ? std::optional(answer) : std::nullopt;
}

int answer(void* context, const std::string& question, const QString& from_data, void** buffer, unsigned* length)
{
    const int port = int(standin::number(kit["port"]));
    const std::optional<std::string> text =
        port ? askHost(*static_cast<CONTEXT*>(context), port, question + '\n') : from_data.toStdString();
    if (!text) return failure;
    // It is allocated without a terminator, so that a caller who reads beyond the length is found out.
    *buffer = std::malloc(text->size());
    if (*buffer) std::memcpy(*buffer, text->data(), text->size());
    *length = unsigned(text->size());
    return success;
}

}  // namespace

STANDIN_EXPORT int createContext(const char* host, const char* model, const char* language, UNILIBOPEN open,
                                 UNILIBCLOSE close, UNILIBSEND send, UNILIBRECV receive, void** context)
{
    kit.reload();
    return kit.call(__func__, {{"host", host}, {"model", model}, {"language", language}}, [&] {
        *context = new CONTEXT{host, open, close, send, receive};
        return success;
    });
}

STANDIN_EXPORT int getMediaInformationCounter(void* context, void** buffer, unsigned* length)
{
    return kit.call(__func__, {},
                    [&] { return answer(context, "counter", kit["counter"].toString("17"), buffer, length); });
}

STANDIN_EXPORT int getMediaInformation(void* context, const char*, void** buffer, unsigned* length)
{
    return kit.call(__func__, {},
                    [&] { return answer(context, "media", kit["media"].toString("settings"), buffer, length); });
}

STANDIN_EXPORT int triggerCalibration(void* context, const char* type, void** buffer, unsigned* length)
{
    return kit.call(__func__, {{"type", type}},
                    [&] { return answer(context, std::string("calibrate ") + type, "accepted", buffer, length); });
}

STANDIN_EXPORT int deleteBuffer(void** buffer)
{
    return kit.call(__func__, {}, [&] {
        std::free(std::exchange(*buffer, nullptr));
        return success;
    });
}

STANDIN_EXPORT int deleteContext(void** context)
{
    return kit.call(__func__, {}, [&] {
        delete static_cast<CONTEXT*>(std::exchange(*context, nullptr));
        return success;
    });
}
