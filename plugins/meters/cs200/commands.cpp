#define KX_LOG_SOURCE "minolta"

#include "plugins/meters/cs200/commands.h"

#include "kxlib/files/unique_fd.h"
#include "kxlib/system/serial.h"

#include <charconv>

namespace cs200 {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t longest_command = 127;
constexpr std::size_t longest_reply = 250;
constexpr auto reply_limit = 5s;

class SERIAL final : public MINOLTA_IO {
public:
    explicit SERIAL(UniqueFd port) : port_(std::move(port)) {}

    bool write(std::string_view bytes) override
    {
        char left_over[longest_reply];
        KX_SerialRead(port_.get(), left_over, sizeof left_over, 0);
        if (KX_SerialWrite(port_.get(), bytes.data(), int(bytes.size())) != std::ssize(bytes)) return false;
        KX_SerialFlush(port_.get());
        return true;
    }

    // The LF that is left over from the reply before is passed over.
    std::optional<std::string> read(std::size_t size, std::chrono::milliseconds limit) override
    {
        std::string line;
        while (line.size() < size) {
            const int byte = KX_SerialReadByte(port_.get(), int(limit.count()));
            if (byte < 0) return std::nullopt;
            if (byte != '\r' && byte != '\n') line += char(byte);
            else if (!line.empty()) break;
        }
        return line;
    }

private:
    UniqueFd port_;
};

std::optional<double> numberIn(std::string_view word)
{
    if (word.starts_with('+')) word.remove_prefix(1);
    double number = 0;
    if (std::from_chars(word.data(), word.data() + word.size(), number).ec != std::errc()) return std::nullopt;
    return number;
}

}  // namespace

std::unique_ptr<MINOLTA_IO> MinoltaOpenSerialPort(const std::string& name, int baud)
{
    UniqueFd port(KX_OpenSerialPort(name, baud));
    return port ? std::make_unique<SERIAL>(std::move(port)) : nullptr;
}

int MinoltaReturnCode(std::string_view reply)
{
    if (reply.size() < 4) return -1;
    if (reply.starts_with("OK")) return 0;
    int number = 0;
    std::from_chars(reply.data() + 2, reply.data() + 4, number);
    return number > 0 ? number : -1;
}

REPLY MinoltaCommand(MINOLTA_IO& io, std::string_view command)
{
    if (command.size() > longest_command) {
        KXLOG(LOG_LEVEL_ERROR, "Buffer overflow");
        return {};
    }
    if (!io.write(std::string(command) + "\r\n")) {
        KXLOG(LOG_LEVEL_ERROR, "Error writing command");
        return {};
    }
    std::optional<std::string> text = io.read(longest_reply, reply_limit);
    if (!text) {
        KXLOG(LOG_LEVEL_ERROR, "Error reading response");
        return {};
    }
    text->erase(text->find_last_not_of("\r\n") + 1);
    return {MinoltaReturnCode(*text), *text};
}

std::optional<meters::XYZ> MinoltaParseMeasurementBuffer(std::string_view reply)
{
    constexpr char separators[] = " ,\t\n\r";
    constexpr std::size_t word_of_x = 9;
    std::vector<std::string_view> words;
    for (std::size_t at = reply.find_first_not_of(separators); at != reply.npos;) {
        const std::size_t end = reply.find_first_of(separators, at);
        words.push_back(reply.substr(at, end - at));
        at = reply.find_first_not_of(separators, end);
    }
    if (words.size() < word_of_x + 3) return std::nullopt;
    const auto X = numberIn(words[word_of_x]), Y = numberIn(words[word_of_x + 1]), Z = numberIn(words[word_of_x + 2]);
    if (!X || !Y || !Z) return std::nullopt;
    return meters::XYZ{*X, *Y, *Z};
}

}  // namespace cs200
