#pragma once
// What every stand-in does: it reads its data, records the calls that it gets, and plays failures and delays.
//
// The data are "<name>.json" beside the module. A file of that name in the directory that KX_KIT_DATA names replaces
// those of their keys that it has. These keys mean the same to all stand-ins:
//   "record": "DIR"    writes a line for each call to DIR/<name>.jsonl; DIR counts from the data file's directory
//   "discard": true    leaves the rows out of the pictures, for benchmarks
//   "play": [{"call": "NAME", "nth": 1, "times": 1, "delay_ms": 0, "result": 7}]
// A row of "play" concerns `times` calls (0: all) from the nth on. They wait, and with a result they do nothing else.
// Calls are counted from the moment when changed data were read.

#include <QJsonArray>
#include <QJsonObject>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#define STANDIN_EXPORT extern "C" __attribute__((visibility("default")))

namespace standin {

// A number of the data, which may be written as a text like "0x520".
std::int64_t number(const QJsonValue& value, std::int64_t otherwise = 0);

// The directory of the stand-in's module, by the name under which it was first loaded.
std::filesystem::path moduleDirectory();

// A stand-in has one of these. Any thread may call it, and no lock is held while a call waits or works.
class KIT {
public:
    explicit KIT(std::string name) : name_(std::move(name)) {}

    // Reads the data afresh. Within lib/epson/plugins the file is also looked for in the directories above.
    void reload(const std::filesystem::path& directory = moduleDirectory());
    QJsonObject data() const;
    QJsonValue operator[](const char* key) const { return data().value(key); }
    bool discardsPictures() const { return (*this)["discard"].toBool(); }
    // The content of a file that the data name, from KX_KIT_DATA's directory or else from beside the data.
    std::optional<std::string> file(const std::string& name) const;

    // Does the work of a call, unless a result is played, and records it with its arguments and its result. The work
    // may take the arguments as a QJsonObject& and add what it answers. A played pointer is null.
    template <class WORK> auto call(std::string_view name, QJsonObject arguments, WORK work);

    // The two halves of call(), for calls that come too often to be recorded one by one. A call that has to wait first
    // records {"waiting": NAME}.
    std::optional<std::int64_t> play(std::string_view name);
    void record(std::string_view name, QJsonObject fields);

    // Describes bytes for the record by "length" and "sha256", and keeps up to 1 MiB as the "file" <n>.bin.
    QJsonObject bytes(const void* data, std::size_t length);
    // Makes the next empty <n>.bin beside the record. The path is empty when nothing is recorded.
    std::filesystem::path newRecordFile();

    // False when the wait was cancelled.
    bool wait(std::chrono::milliseconds time);
    // Turning it on ends all waits, played ones too; until it is turned off, later ones end at once.
    void cancel(bool on);

private:
    std::filesystem::path recordDirectory() const;
    void append(const QJsonObject& line);

    const std::string name_;
    mutable std::mutex mutex_;
    std::condition_variable woken_;
    QJsonObject data_;
    QJsonArray play_;
    std::vector<std::filesystem::path> directories_;  // where the data were found, the strongest first
    std::filesystem::path record_;
    std::map<std::string, std::int64_t, std::less<>> counts_;
    unsigned files_ = 0;
    unsigned cancels_ = 0;
    bool cancelled_ = false;
};

template <class WORK> auto KIT::call(std::string_view name, QJsonObject arguments, WORK work)
{
    const auto run = [&] {
        if constexpr (std::is_invocable_v<WORK, QJsonObject&>) return work(arguments);
        else return work();
    };
    using RESULT = decltype(run());

    const std::optional<std::int64_t> played = play(name);
    if constexpr (std::is_void_v<RESULT>) {
        if (!played) run();
        record(name, arguments);
    } else if constexpr (std::is_pointer_v<RESULT>) {
        const RESULT result = played ? nullptr : run();
        arguments["result"] = result ? 1 : 0;
        record(name, arguments);
        return result;
    } else {
        const RESULT result = played ? static_cast<RESULT>(*played) : run();
        arguments["result"] = static_cast<double>(result);
        record(name, arguments);
        return result;
    }
}

}  // namespace standin
