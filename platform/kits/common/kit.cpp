#include "kits/common/kit.h"

#include <QCryptographicHash>
#include <QFile>
#include <QJsonDocument>
#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>

namespace fs = std::filesystem;

namespace standin {
namespace {

constexpr std::size_t largest_kept_file = 1 << 20;

std::optional<QByteArray> contentOf(const fs::path& path)
{
    QFile file(path.c_str());
    if (!file.open(QIODevice::ReadOnly)) return std::nullopt;
    return file.readAll();
}

// Epson's modules lie deep in their tree and share one file further up.
fs::path directoryWith(const std::string& file, const fs::path& start)
{
    // The climb ends at the first directory that has the file or once the path no longer contains
    // the tree's name; then the start is used.
    std::error_code error;
    for (fs::path up = start; up.string().find("lib/epson/plugins") != std::string::npos; up = up.parent_path())
        if (fs::exists(up / file, error)) return up;
    return start;
}

QString text(std::string_view name) { return QString::fromUtf8(name.data(), static_cast<int>(name.size())); }

}  // namespace

std::int64_t number(const QJsonValue& value, std::int64_t otherwise)
{
    // Base 0 reads the prefix: "0x520" gives 1312 and "010" gives 8. A text that is no number
    // gives 0, not the default.
    if (value.isString()) return value.toString().toLongLong(nullptr, 0);
    return value.isDouble() ? static_cast<std::int64_t>(value.toDouble()) : otherwise;
}

fs::path moduleDirectory()
{
    Dl_info info{};
    ::dladdr(reinterpret_cast<void*>(&moduleDirectory), &info);
    return fs::path(info.dli_fname).parent_path();
}

void KIT::reload(const fs::path& directory)
{
    const std::string file = name_ + ".json";
    std::vector<fs::path> directories{directoryWith(file, directory)};
    // Placed in front, its keys win in the merge below and its files are found first by file().
    if (const char* const chosen = std::getenv("KX_KIT_DATA")) directories.insert(directories.begin(), chosen);

    QJsonObject data;
    fs::path record;
    for (const fs::path& place : directories) {
        const std::optional<QByteArray> content = contentOf(place / file);
        if (!content) continue;
        QJsonParseError error;
        const QJsonObject found = QJsonDocument::fromJson(*content, &error).object();
        if (error.error) std::fprintf(stderr, "%s: %s\n", (place / file).c_str(), qPrintable(error.errorString()));
        // A relative path counts from the directory of the file that names it, so it is resolved
        // here, before the merge loses that origin.
        if (found.contains("record") && record.empty()) record = place / found["record"].toString().toStdString();
        // The first file with a key settles it whole: two "play" lists are not joined.
        for (const QString& key : found.keys())
            if (!data.contains(key)) data[key] = found[key];
    }

    const std::lock_guard lock(mutex_);
    // Reading unchanged data again keeps the counts, so a reload before each call does not restart
    // "nth".
    if (data != data_ || record != record_) counts_.clear();
    data_ = data;
    play_ = data.value("play").toArray();
    directories_ = directories;
    record_ = record;
}

QJsonObject KIT::data() const
{
    const std::lock_guard lock(mutex_);
    return data_;
}

std::optional<std::string> KIT::file(const std::string& name) const
{
    const std::lock_guard lock(mutex_);
    for (const fs::path& directory : directories_)
        if (const std::optional<QByteArray> content = contentOf(directory / name)) return content->toStdString();
    return std::nullopt;
}

std::optional<std::int64_t> KIT::play(std::string_view name)
{
    std::optional<std::int64_t> result;
    std::chrono::milliseconds delay{};
    {
        const std::lock_guard lock(mutex_);
        if (play_.isEmpty()) return std::nullopt;
        // Each call counts, whether or not a row matches it.
        const std::int64_t count = ++counts_[std::string(name)];
        for (const QJsonValue& value : std::as_const(play_)) {
            const QJsonObject row = value.toObject();
            const std::int64_t first = number(row["nth"], 1);
            const std::int64_t times = number(row["times"], 1);
            // With "nth" 2 and "times" 2 the row covers calls 2 and 3, as 4 reaches 2 + 2. With
            // "times" 0 there is no upper end.
            if (row["call"].toString() != text(name) || count < first || (times && count >= first + times)) continue;
            // The delays of all matching rows add up, while the first result among them wins.
            delay += std::chrono::milliseconds(number(row["delay_ms"]));
            if (!result && row.contains("result")) result = number(row["result"]);
        }
    }
    if (delay.count() > 0) {
        // Written before the wait, this line lets another thread or process see that the call has
        // begun. The lock is released by now, as append() and wait() take it themselves.
        append({{"waiting", text(name)}});
        wait(delay);
    }
    return result;
}

void KIT::record(std::string_view name, QJsonObject fields)
{
    fields["call"] = text(name);
    append(fields);
}

fs::path KIT::recordDirectory() const
{
    const std::lock_guard lock(mutex_);
    // With an error code a failure does not throw. Only the last level is created, so a missing
    // parent stays missing.
    std::error_code error;
    // A process may outlive a test, whose directory is gone then and stays so.
    if (!record_.empty()) fs::create_directory(record_, error);
    return record_;
}

// One write for each line keeps those of several threads and processes apart.
void KIT::append(const QJsonObject& line)
{
    const fs::path directory = recordDirectory();
    if (directory.empty()) return;
    QFile file((directory / (name_ + ".jsonl")).c_str());
    if (file.open(QIODevice::Append | QIODevice::Unbuffered))
        file.write(QJsonDocument(line).toJson(QJsonDocument::Compact) + '\n');
}

fs::path KIT::newRecordFile()
{
    // This locks the mutex itself and so has to come before the lock below.
    const fs::path directory = recordDirectory();
    if (directory.empty()) return {};
    const std::lock_guard lock(mutex_);
    for (;;) {
        const fs::path path = directory / (std::to_string(++files_) + ".bin");
        QFile file(path.c_str());
        // NewOnly fails on an existing file, so a number that another process took is skipped. If
        // the file does not exist after the failure, it cannot be created at all, and the empty
        // path ends the search.
        if (file.open(QIODevice::NewOnly)) return path;
        if (!file.exists()) return {};
    }
}

QJsonObject KIT::bytes(const void* data, std::size_t length)
{
    if (recordDirectory().empty()) return {};
    // The bytes are not copied; they need to stay valid only until this method returns.
    const QByteArray content = QByteArray::fromRawData(static_cast<const char*>(data), static_cast<int>(length));
    QJsonObject described{{"length", content.size()},
                          {"sha256", QCryptographicHash::hash(content, QCryptographicHash::Sha256).toHex().data()}};
    if (length > largest_kept_file) return described;
    const fs::path path = newRecordFile();
    QFile file(path.c_str());
    // The name is recorded only after all bytes were written. Without a path the open fails and
    // "file" is left out.
    if (file.open(QIODevice::WriteOnly) && file.write(content) == content.size())
        described["file"] = path.filename().c_str();
    return described;
}

bool KIT::wait(std::chrono::milliseconds time)
{
    std::unique_lock lock(mutex_);
    // If cancel(true) is soon followed by cancel(false), a waiter may wake to find cancelled_
    // false again; the changed count still ends its wait.
    const unsigned before = cancels_;
    return !woken_.wait_for(lock, time, [&] { return cancelled_ || cancels_ != before; });
}

void KIT::cancel(bool on)
{
    const std::lock_guard lock(mutex_);
    cancelled_ = on;
    if (on) ++cancels_;
    woken_.notify_all();
}

}  // namespace standin
