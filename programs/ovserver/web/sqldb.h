#pragma once
// The history: SQLite files in lib/databases that everybody on the machine may read. A file holds one or more tables.

#include "kxlib/items/packet.h"
#include "kxlib/store/sqlite.h"

#include <cstdint>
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

// A table in use. From its making to its end no other thread has an object of the same file, so a thread makes one at a
// time and does no long work meanwhile. Nothing but open() is called before that has succeeded.
class SqlDB {
public:
    explicit SqlDB(const SQLTABLE& table);

    // Makes what is missing and brings an older table up to date. When that fails, the table stays as it was and can be
    // used as far as its columns go; the next call tries again. False, after logging: there is no table.
    bool open();

    // Columns that the row doesn't name are NULL, but for those of the owner. False: see error()
    bool insert(const std::optional<OWNERSHIP>& ownership, std::vector<SQLFIELD> row);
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
};

std::vector<std::uint8_t> packItem(const PACKETITEM& item);  // as a table keeps it
SQLVALUE textOrNull(const std::string& text);                // an empty text is NULL

bool isAscii(std::string_view text);
std::string validText(std::string_view text);  // UTF-8 that XML can hold: what is no character becomes U+FFFD
