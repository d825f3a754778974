#pragma once
// The history: SQLite files in lib/databases that everybody on the machine may read. A file holds one or more tables.

#include "kxlib/items/packet.h"
#include "kxlib/store/sqlite.h"

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

struct SQLCOLUMN {
    const char* name;
    const char* type;
};
struct SQLRENAMED {
    const char* before;
    const char* now;
};
struct SQLTABLE {
    const char* file;
    const char* name;
    double version;                      // of these columns: a stored table of a lower one is rebuilt with them
    std::span<const SQLCOLUMN> columns;  // id, uid, gid and pmask are the first
    const char* searched;                // columns that rows are looked for by
    std::span<const SQLRENAMED> renamed = {};
};
using SQLVALUE = std::variant<std::monostate, std::int64_t, double, std::string, std::vector<std::uint8_t>>;
struct SQLFIELD {
    const char* column;
    SQLVALUE value;
};
struct SQLROW {
    std::optional<OWNERSHIP> ownership;
    std::vector<SQLFIELD> fields;  // columns that it doesn't name are NULL, but for those of the owner
};

// A table in use. From its making to its end no other thread has an object of the same file, so a thread makes one at a
// time and does no long work meanwhile. Nothing but open() is called before that has succeeded.
class SqlDB {
public:
    explicit SqlDB(const SQLTABLE& table);

    // Makes what is missing and brings an older table up to date. When that fails, the table stays as it was and can be
    // used as far as its columns go; the next call tries again. False, after logging: there is no table.
    bool open();

    // False: see error()
    bool insert(SQLROW row);
    // All that the steps do, or nothing when they answer false or it can't be written. The error, else an empty text.
    std::string change(const std::function<bool()>& steps);
    // After open() or change() has failed:
    bool refused() const;       // the table doesn't take such rows, so a later try fails, too
    bool replaceDamagedFile();  // true: it was damaged, and open() makes a new one beside it
    SQLSTATEMENT select(const std::string& columns, const std::string& condition = {});
    bool failed() const;  // the last statement, or the last step to a row
    std::string error() const { return database_.error(); }

    bool deleteRowsWithRowIDs(const std::vector<unsigned>& ids);
    // One for each id; of a row that isn't there one that permits nothing.
    std::vector<OWNERSHIP> getOwnershipsForRowIDs(const std::vector<unsigned>& ids);

    // The items that a column holds packed, in the order of the ids; those of missing and damaged rows are left out.
    std::vector<PACKETITEM> itemsOfRows(const std::vector<unsigned>& ids, const char* column, unsigned type);

private:
    bool run(const std::string& statement, const char* message);
    bool exists(const std::string& name);
    double storedVersion();
    bool makeTable();
    void upgradeTable();

    const SQLTABLE& table_;
    const std::unique_lock<std::mutex> file_;
    SQLCONNECTION database_;
    int failure_ = SQLITE_OK;  // of the last open() or change()
};

// Writes to a table. While another program reads the file, or the disk is full, the steps are kept and run later, in
// the order of the calls: false. `what` stands in the log.
bool writeHistory(const SQLTABLE& table, const std::string& what, std::function<bool(SqlDB& history)> steps);
void writeKeptHistory();  // every 30 seconds, and before the server ends

std::vector<std::uint8_t> packItem(const PACKETITEM& item);  // as a table keeps it
SQLVALUE textOrNull(const std::string& text);                // an empty text is NULL

bool isAscii(std::string_view text);
std::string validText(std::string_view text);  // UTF-8 that XML can hold: what is no character becomes U+FFFD
