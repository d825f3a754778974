#pragma once
// Thin classes over SQLite for the item store, the job queue and the histories. One thread at a time for a connection
// and its statements.

#include "kxlib/files/unique_fd.h"

#include <atomic>
#include <cerrno>
#include <cstdint>
#include <fcntl.h>
#include <mutex>
#include <span>
#include <sqlite3.h>
#include <string>
#include <string_view>
#include <type_traits>
#include <unistd.h>
#include <utility>

class SQLSTATEMENT {  // prepared once, run often
public:
    SQLSTATEMENT() = default;
    SQLSTATEMENT(sqlite3* database, const char* text)
    {
        sqlite3_prepare_v3(database, text, -1, SQLITE_PREPARE_PERSISTENT, &statement_, nullptr);
    }
    SQLSTATEMENT(SQLSTATEMENT&& other) noexcept : statement_(std::exchange(other.statement_, nullptr)) {}
    SQLSTATEMENT& operator=(SQLSTATEMENT&& other) noexcept
    {
        std::swap(statement_, other.statement_);
        return *this;
    }
    ~SQLSTATEMENT() { sqlite3_finalize(statement_); }

    // Begins anew with these values. Text and bytes must live until the last step.
    template <class... Values> SQLSTATEMENT& with(const Values&... values)
    {
        sqlite3_reset(statement_);
        int place = 0;
        (bind(++place, values), ...);
        return *this;
    }
    // Places count from 1; one that gets no value is NULL.
    template <class Value> void bind(int place, const Value& value)
    {
        if constexpr (std::is_integral_v<Value> || std::is_enum_v<Value>) {
            sqlite3_bind_int64(statement_, place, static_cast<std::int64_t>(value));
        } else if constexpr (std::is_floating_point_v<Value>) {
            sqlite3_bind_double(statement_, place, value);
        } else if constexpr (std::is_convertible_v<const Value&, std::string_view>) {
            const std::string_view text = value;
            sqlite3_bind_text64(statement_, place, text.data() ? text.data() : "", text.size(), SQLITE_STATIC,
                                SQLITE_UTF8);
        } else {
            const std::span<const std::uint8_t> bytes = value;
            sqlite3_bind_blob64(statement_, place, bytes.data() ? bytes.data() : static_cast<const void*>(""),
                                bytes.size(), SQLITE_STATIC);
        }
    }
    int step() { return sqlite3_step(statement_); }  // SQLITE_ROW, SQLITE_DONE or an error
    bool row() { return step() == SQLITE_ROW; }
    int run()  // SQLITE_DONE or an error; the statement holds no lock afterwards
    {
        const int result = step();
        sqlite3_reset(statement_);
        return result == SQLITE_ROW ? SQLITE_DONE : result;
    }
    void reset() { sqlite3_reset(statement_); }

    std::int64_t number(int column) const { return sqlite3_column_int64(statement_, column); }
    double real(int column) const { return sqlite3_column_double(statement_, column); }
    // SQLITE_INTEGER and so on, of this row's value
    int type(int column) const { return sqlite3_column_type(statement_, column); }
    std::span<const std::uint8_t> bytes(int column) const  // valid until the next step
    {
        const auto* data = static_cast<const std::uint8_t*>(sqlite3_column_blob(statement_, column));
        return {data, static_cast<std::size_t>(sqlite3_column_bytes(statement_, column))};
    }
    std::string text(int column) const
    {
        const auto data = bytes(column);
        return {data.begin(), data.end()};
    }

private:
    sqlite3_stmt* statement_ = nullptr;
};

class SQLCONNECTION {
public:
    SQLCONNECTION() = default;
    SQLCONNECTION(const SQLCONNECTION&) = delete;
    ~SQLCONNECTION() { close(); }

    // Opens or makes the file, for this user and group alone. SQLITE_OK or an error.
    int open(const std::string& path, const char* journal = "PRAGMA journal_mode = WAL")
    {
        close();
        // SQLite's own file would be readable by everybody. An existing one isn't touched: a close would drop other
        // connections' locks.
        const int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0660);
        if (file >= 0) ::close(file);
        const int result =
            sqlite3_open_v2(path.c_str(), &database_, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
        sqlite3_extended_result_codes(database_, 1);
        return result == SQLITE_OK
                   ? run(("PRAGMA busy_timeout = 10000; PRAGMA synchronous = NORMAL; " + std::string(journal)).c_str())
                   : result;
    }
    void close()  // after the last of its statements
    {
        sqlite3_close_v2(database_);
        database_ = nullptr;
    }
    int run(const char* text) { return sqlite3_exec(database_, text, nullptr, nullptr, nullptr); }
    SQLSTATEMENT prepare(const char* text) const { return {database_, text}; }
    int changes() const { return sqlite3_changes(database_); }
    const char* error() const { return sqlite3_errmsg(database_); }
    sqlite3* get() const { return database_; }

private:
    sqlite3* database_ = nullptr;
};

// Puts a database's write-ahead log on the disk, which SQLite leaves to the kernel: what was written outlives a kill at
// once, and a power cut from then on. Any thread may call.
class SQLLOGSYNC {
public:
    std::uint64_t wrote() { return ++writes_; }  // after each write; its number
    std::uint64_t lastWrite() const { return writes_; }
    // Returns when that write and all before it are on the disk; those who come at the same time share the wait. False:
    // errno tells why.
    bool sync(const std::string& database, std::uint64_t write)
    {
        const std::lock_guard lock(syncing_);
        if (synced_ >= write) return true;
        const std::uint64_t writes = writes_;
        // Only the log: what SQLite has moved from there into the file is synced already, also when the log is gone.
        const UniqueFd log(::open((database + "-wal").c_str(), O_RDONLY | O_CLOEXEC));
        if (log ? ::fdatasync(log.get()) != 0 : errno != ENOENT) return false;
        synced_ = writes;
        return true;
    }

private:
    std::atomic<std::uint64_t> writes_ = 0;
    std::mutex syncing_;
    std::uint64_t synced_ = 0;
};

// Takes back a transaction that is still open when the scope is left, by a failure or by an exception.
class SQLROLLBACK {
public:
    explicit SQLROLLBACK(SQLCONNECTION& connection) : connection_(connection) {}
    SQLROLLBACK(const SQLROLLBACK&) = delete;
    ~SQLROLLBACK()
    {
        if (connection_.get() && !sqlite3_get_autocommit(connection_.get())) connection_.run("ROLLBACK");
    }

private:
    SQLCONNECTION& connection_;
};
