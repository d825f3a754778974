/*
 * Keeps the jobs in an SQLite database: a row for each job, its encoded record, and the big copies
 * that records share, stored once by digest with a count of their users. open reads the rows;
 * after that, write puts a set of changes into one transaction, and read fetches single records.
 * Writing, reading and moving the log each have a connection. The last two have a mutex as well,
 * while callers of write must take turns by themselves. A second file merely takes up space, and
 * gives way when a start or a write that must not fail finds the disk full.
 */
#include "kxlib/jobs/queue_file.h"

#include "kxlib/files/files.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/jobs/copies.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/log/log.h"
#include "kxlib/store/sqlite.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <openssl/evp.h>
#include <unistd.h>

KXDIGEST sha256(const KXMEMBUF& bytes)
{
    KXDIGEST digest{};
    EVP_Digest(bytes.ptr(), bytes.size(), digest.data(), nullptr, EVP_sha256(), nullptr);
    return digest;
}

namespace {

// 16 MiB in pieces of 1 MiB. Writes that must not fail can borrow the upper eight pieces one by
// one; the lower 8 MiB stay for the next start.
constexpr std::int64_t reserve_size = 16 << 20, reserve_piece = 1 << 20;
constexpr std::int64_t reserve_for_start = reserve_size / 2;
constexpr const char* reserve_ending = ".reserve";
constexpr int log_pages = 1000;  // 4 MB; what a start after a kill reads again

// rows and put_job go by the order of the columns, not by name. ALTER TABLE appends, so a new
// column belongs at the end here too, or upgraded and new files would differ. The counts stand
// apart from the blobs, so that one more use doesn't rewrite the bytes.
constexpr const char* schema = R"(
CREATE TABLE IF NOT EXISTS jobs (
  id INTEGER PRIMARY KEY, queue INTEGER NOT NULL, position INTEGER NOT NULL, status INTEGER NOT NULL, printer INTEGER NOT NULL,
  flags INTEGER NOT NULL, uid INTEGER NOT NULL, gid INTEGER NOT NULL, mask INTEGER NOT NULL,
  done INTEGER NOT NULL, received TEXT NOT NULL, document INTEGER NOT NULL,
  page INTEGER NOT NULL, cancelled INTEGER NOT NULL
) STRICT;
CREATE TABLE IF NOT EXISTS records (id INTEGER PRIMARY KEY, record BLOB NOT NULL) STRICT;
CREATE TABLE IF NOT EXISTS blobs (digest BLOB PRIMARY KEY, bytes BLOB NOT NULL) STRICT;
CREATE TABLE IF NOT EXISTS uses  (digest BLOB PRIMARY KEY, uses INTEGER NOT NULL) STRICT, WITHOUT ROWID;
PRAGMA user_version = 3)";

// Version 1 knew the pages of a document by its received file.
constexpr const char* from_version_1 = R"(
BEGIN IMMEDIATE;
ALTER TABLE jobs ADD COLUMN document INTEGER NOT NULL DEFAULT 0;
ALTER TABLE jobs ADD COLUMN page INTEGER NOT NULL DEFAULT 0;
UPDATE jobs SET document = id;
UPDATE jobs SET document = shared.first
  FROM (SELECT received, min(id) AS first FROM jobs WHERE received <> '' GROUP BY received) AS shared
  WHERE jobs.received = shared.received;
PRAGMA user_version = 2;
COMMIT)";

// Stands for an empty `cancelled`. The upgrade below gives older jobs the same number.
constexpr int not_cancelled = -1;
// Column and version change in one transaction: after a kill the file is at 2 without the column
// or at 3 with it, so the next start doesn't add it twice.
constexpr const char* from_version_2 = R"(
BEGIN IMMEDIATE;
ALTER TABLE jobs ADD COLUMN cancelled INTEGER NOT NULL DEFAULT -1;
PRAGMA user_version = 3;
COMMIT)";

using DIGESTS = std::vector<KXDIGEST>;  // sorted, each once

// set_difference in writeUses needs them sorted, and uses count jobs, not places: a job that names
// b twice gives {b, a, b}, which becomes {a, b} and one use of b.
DIGESTS sorted(DIGESTS digests)
{
    std::ranges::sort(digests);
    digests.erase(std::unique(digests.begin(), digests.end()), digests.end());
    return digests;
}

// False: nothing is left of it.
bool halveReserve(const std::string& queue)
{
    // Called again and again, it leaves 8, 4, 2, 1 and then half a MiB of a full reserve. That is
    // less than a piece, so the next call gives false, as it does for a missing file.
    const std::string reserve = queue + reserve_ending;
    std::error_code error;
    const std::uintmax_t size = std::filesystem::file_size(reserve, error);
    if (error || size < reserve_piece) return false;
    std::filesystem::resize_file(reserve, size / 2, error);
    return !error;
}

}  // namespace

struct QUEUEFILE::STATE {
    std::string path;
    ATTACHEDCOPIES copies;

    // Each connection has statements of its own, which end before it. Declared in that order.
    SQLCONNECTION writer;
    SQLSTATEMENT put_job, put_record, remove_job, remove_record, old_record, use, unuse, forget_use, put_use, put_blob,
        remove_blob;

    std::mutex reading;
    SQLCONNECTION reader;
    SQLSTATEMENT record, blob;

    std::mutex moving;
    SQLCONNECTION mover;         // moves the write-ahead log into the file, which waits for the disk
    std::atomic<int> pages = 0;  // in the log

    SQLLOGSYNC log;

    bool failing = false;  // said already

    // Starts from 0 at each open, whatever size the file has; fillReserve then goes over the
    // existing part again.
    std::int64_t reserve = 0;  // bytes of the file that keeps space

    int begin();
    int rows(std::vector<JOBROW>& rows);
    DIGESTS storedCopies(unsigned id);  // that the job's record names as it is on disk
    bool write(unsigned id, const JOBCHANGE& change);
    bool writeRecord(unsigned id, const KXJOB& job);
    bool writeUses(const DIGESTS& before, const DIGESTS& after,
                   const std::map<KXDIGEST, std::function<void(KXMEMBUF&)>>& bytes);
    int writeAll(const std::map<unsigned, JOBCHANGE>& changes);
    bool fillReserve();  // false: there is no room for all of it
    bool lendReserve();  // a piece; false: the rest is for the next start
    void end();
};

QUEUEFILE::QUEUEFILE() : state_(std::make_unique<STATE>()) {}
QUEUEFILE::~QUEUEFILE() = default;

// The writer comes first, since it creates or upgrades the tables that the reader's statements
// need. open may call this again after end, with less reserve or a fresh file.
int QUEUEFILE::STATE::begin()
{
    int result = writer.open(path);
    if (result != SQLITE_OK) return result;
    SQLSTATEMENT version = writer.prepare("PRAGMA user_version");
    const std::int64_t stored = version.row() ? version.number(0) : 0;
    // Ends the read that the statement holds open before an upgrade changes the tables.
    version = {};
    // open takes this code neither for a full disk nor for damage, so it gives up and leaves the
    // file in place.
    if (stored > 3) {
        KXLOG(LOG_LEVEL_ERROR, "Job queue %s was written by a newer version", path.c_str());
        return SQLITE_CANTOPEN;
    }
    // `stored` keeps its first value: version 1 goes through both upgrades, then through the
    // schema, which adds just the tables that are missing.
    if (stored == 1 && (result = writer.run(from_version_1)) != SQLITE_OK) return result;
    if ((stored == 1 || stored == 2) && (result = writer.run(from_version_2)) != SQLITE_OK) return result;
    if (stored < 3 && (result = writer.run(schema)) != SQLITE_OK) return result;  // else nothing needs room on the disk
    if ((result = writer.run("PRAGMA journal_size_limit = 67108864")) != SQLITE_OK ||
        (result = reader.open(path)) != SQLITE_OK || (result = mover.open(path)) != SQLITE_OK)
        return result;
    // SQLite's automatic checkpoint is such a hook itself, and a connection has room for one, so
    // this turns it off. A commit just notes the length of the log, and tidy moves it. Calling
    // sqlite3_wal_autocheckpoint on the writer would remove this hook.
    sqlite3_wal_hook(
        writer.get(),
        [](void* pages, sqlite3*, const char*, int count) {
            *static_cast<std::atomic<int>*>(pages) = count;
            // Another value would be reported as an error of the commit, although the commit
            // stands.
            return SQLITE_OK;
        },
        &pages);
    put_job = writer.prepare("REPLACE INTO jobs VALUES (?,?,?,?,?,?,?,?,?,?,?,?,?,?)");
    put_record = writer.prepare("REPLACE INTO records VALUES (?,?)");
    remove_job = writer.prepare("DELETE FROM jobs WHERE id=?");
    remove_record = writer.prepare("DELETE FROM records WHERE id=?");
    old_record = writer.prepare("SELECT record FROM records WHERE id=?");
    use = writer.prepare("UPDATE uses SET uses=uses+1 WHERE digest=?");
    unuse = writer.prepare("UPDATE uses SET uses=uses-1 WHERE digest=?");
    // Matches nothing while another job uses the copy, so writer.changes() tells whether the last
    // use is gone.
    forget_use = writer.prepare("DELETE FROM uses WHERE digest=? AND uses<1");
    put_use = writer.prepare("INSERT INTO uses VALUES (?,1)");
    put_blob = writer.prepare("REPLACE INTO blobs VALUES (?,?)");
    remove_blob = writer.prepare("DELETE FROM blobs WHERE digest=?");
    record = reader.prepare("SELECT record FROM records WHERE id=?");
    blob = reader.prepare("SELECT bytes FROM blobs WHERE digest=?");
    return SQLITE_OK;
}

// SQLITE_DONE means that all rows were read; after any other result `rows` may hold a part of
// them.
int QUEUEFILE::STATE::rows(std::vector<JOBROW>& rows)
{
    SQLSTATEMENT all = writer.prepare("SELECT * FROM jobs ORDER BY queue, position");
    int result;
    while ((result = all.step()) == SQLITE_ROW) {
        rows.push_back({.id = static_cast<unsigned>(all.number(0)),
                        .queue = static_cast<KXQUEUE>(all.number(1)),
                        .position = all.number(2),
                        .status = static_cast<JOBSTATUS>(all.number(3)),
                        .printer = static_cast<int>(all.number(4)),
                        .flags = static_cast<unsigned>(all.number(5)),
                        .owner = {static_cast<int>(all.number(6)), static_cast<int>(all.number(7)),
                                  static_cast<unsigned>(all.number(8))},
                        .done = all.number(9),
                        .received = all.text(10),
                        .document = static_cast<unsigned>(all.number(11)),
                        .page = static_cast<unsigned>(all.number(12))});
        if (all.number(13) != not_cancelled) rows.back().cancelled = static_cast<KXCANCELSCOPE>(all.number(13));
    }
    return result;
}

void QUEUEFILE::STATE::end()
{
    for (SQLSTATEMENT* statement : {&put_job, &put_record, &remove_job, &remove_record, &old_record, &use, &unuse,
                                    &forget_use, &put_use, &put_blob, &remove_blob, &record, &blob})
        *statement = {};
    reader.close();
    mover.close();
    writer.close();
}

int QUEUEFILE::open(const std::string& path, std::vector<JOBROW>& rows)
{
    STATE& s = *state_;
    s.path = path;
    s.reserve = 0;
    int result = s.begin();
    // Others may take what a start has freed before it gets here.
    while (((result & 0xff) == SQLITE_FULL || (result & 0xff) == SQLITE_IOERR) && halveReserve(path)) {
        s.end();
        result = s.begin();
    }
    if (result == SQLITE_OK) result = s.rows(rows);
    // Extended codes carry the general one in their low byte: 267 & 0xff is 11, SQLITE_CORRUPT.
    if ((result & 0xff) == SQLITE_CORRUPT || (result & 0xff) == SQLITE_NOTADB) {
        const std::string aside = path + ".damaged-" + std::to_string(std::time(nullptr));
        KXLOG(LOG_LEVEL_ERROR, "Job queue %s is damaged and was moved to %s. The queues are empty", path.c_str(),
              aside.c_str());
        // The connections close before the files move. The log goes along, since it may hold
        // commits that the main file lacks and must not lie beside a new database of the same
        // name.
        s.end();
        rows.clear();
        for (const char* companion : {"", "-wal", "-shm"})
            std::rename((path + companion).c_str(), (aside + companion).c_str());
        result = s.begin();
        if (result == SQLITE_OK) result = SQLITE_DONE;
    }
    if (result != SQLITE_DONE) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open job queue %s: %s", path.c_str(), sqlite3_errstr(result));
        s.end();
        return -1;
    }
    // A start succeeds without a full reserve, but ordinary writes are refused until it is there.
    s.fillReserve();
    return 0;
}

void QUEUEFILE::close()
{
    // Waits for a running read and a running checkpoint. The writer has no lock, so no write may
    // run meanwhile.
    const std::scoped_lock lock(state_->reading, state_->moving);
    state_->end();
}

// Asks the disk, not memory, because the counts follow the stored records. Without a record the
// list is empty, and all copies of the job count as new.
DIGESTS QUEUEFILE::STATE::storedCopies(unsigned id)
{
    DIGESTS digests;
    KXJOB job;
    if (old_record.with(id).row())
        decode(old_record.bytes(0), job, [&](const KXDIGEST& digest, auto&) {
            digests.push_back(digest);
            return true;
        });
    old_record.reset();
    return sorted(std::move(digests));
}

// Touches just the difference: from {a, b} to {b, c}, c gains a use, a loses one and b stays as it
// is. Both lists must come from sorted().
bool QUEUEFILE::STATE::writeUses(const DIGESTS& before, const DIGESTS& after,
                                 const std::map<KXDIGEST, std::function<void(KXMEMBUF&)>>& bytes)
{
    DIGESTS changed;
    std::ranges::set_difference(after, before, std::back_inserter(changed));
    for (const KXDIGEST& digest : changed) {
        if (use.with(digest).run() != SQLITE_DONE) return false;
        // A count was raised, so the bytes are stored already. Otherwise the copy is new, and only
        // now is it encoded.
        if (writer.changes() > 0) continue;
        KXMEMBUF buffer;
        bytes.at(digest)(buffer);
        const std::span content(buffer.ptr(), buffer.size());
        if (put_blob.with(digest, content).run() != SQLITE_DONE || put_use.with(digest).run() != SQLITE_DONE)
            return false;
    }
    changed.clear();
    std::ranges::set_difference(before, after, std::back_inserter(changed));
    for (const KXDIGEST& digest : changed) {
        // The order matters, since changes() speaks of the last statement: 2 uses become 1 and
        // nothing is deleted; 1 becomes 0, the count goes, and the blob with it.
        if (unuse.with(digest).run() != SQLITE_DONE || forget_use.with(digest).run() != SQLITE_DONE) return false;
        if (writer.changes() > 0 && remove_blob.with(digest).run() != SQLITE_DONE) return false;
    }
    return true;
}

bool QUEUEFILE::STATE::writeRecord(unsigned id, const KXJOB& job)
{
    DIGESTS after;
    std::map<KXDIGEST, std::function<void(KXMEMBUF&)>> bytes;
    KXMEMBUF buffer;
    encode(job, buffer, [&](auto copy) {
        const KXDIGEST digest = copies.keep(copy);
        bytes[digest] = [copy](KXMEMBUF& to) { encode(*copy, to); };
        after.push_back(digest);
        return digest;
    });
    const std::span content(buffer.ptr(), buffer.size());
    // storedCopies has to read the old record before put_record replaces it.
    return writeUses(storedCopies(id), sorted(std::move(after)), bytes) &&
           put_record.with(id, content).run() == SQLITE_DONE;
}

// Without a row the job is removed. A row without a record leaves record and copies alone, which
// keeps a mere move cheap.
bool QUEUEFILE::STATE::write(unsigned id, const JOBCHANGE& change)
{
    if (change.row) {
        const JOBROW& row = *change.row;
        if (change.record && !writeRecord(id, *change.record)) return false;
        return put_job
                   .with(id, row.queue, row.position, row.status, row.printer, row.flags, row.owner.uid, row.owner.gid,
                         row.owner.mask, row.done, row.received, row.document, row.page,
                         row.cancelled ? int{*row.cancelled} : not_cancelled)
                   .run() == SQLITE_DONE;
    }
    return writeUses(storedCopies(id), {}, {}) && remove_record.with(id).run() == SQLITE_DONE &&
           remove_job.with(id).run() == SQLITE_DONE;
}

int QUEUEFILE::STATE::writeAll(const std::map<unsigned, JOBCHANGE>& changes)
{
    const SQLROLLBACK unless_committed(writer);
    if (const int result = writer.run("BEGIN IMMEDIATE"); result != SQLITE_OK) return result;
    // The code is never below SQLITE_ERROR, so a failure can't pass for SQLITE_OK. Leaving early
    // rolls back the whole set.
    for (const auto& [id, change] : changes)
        if (!write(id, change)) return std::max(sqlite3_errcode(writer.get()), SQLITE_ERROR);
    return writer.run("COMMIT");
}

bool QUEUEFILE::write(const std::map<unsigned, JOBCHANGE>& changes, bool must_not_fail)
{
    // An ordinary write needs the full reserve first and otherwise fails without touching the
    // database. One that must not fail skips this and gets another try for each piece lent, at
    // most eight.
    int result = must_not_fail || state_->fillReserve() ? state_->writeAll(changes) : SQLITE_FULL;
    while (result != SQLITE_OK && must_not_fail && state_->lendReserve()) result = state_->writeAll(changes);
    if (result != SQLITE_OK && !state_->failing)
        KXLOG(LOG_LEVEL_ERROR, "Cannot write job queue %s: %s", state_->path.c_str(), sqlite3_errstr(result));
    // Only the first failure of a series is logged; a success ends the series.
    state_->failing = result != SQLITE_OK;
    state_->log.wrote();
    return result == SQLITE_OK;
}

bool QUEUEFILE::sync()
{
    if (state_->log.sync(state_->path, state_->log.lastWrite())) return true;
    KXLOG(LOG_LEVEL_ERROR, "Cannot write job queue %s: %s", state_->path.c_str(), std::strerror(errno));
    return false;
}

// Null when the job has no record, or when the record or one of its copies can't be read. Copies
// already in memory are shared instead of read again.
std::shared_ptr<KXJOB> QUEUEFILE::read(unsigned id)
{
    STATE& s = *state_;
    const std::lock_guard lock(s.reading);
    // Not make_shared: its memory would stay as long as a weak pointer.
    std::shared_ptr<KXJOB> job(new KXJOB);
    // The record's statement is open until the copies are there, so all is from one moment.
    const bool good = s.record.with(id).row() &&
                      decode(s.record.bytes(0), *job, [&]<class T>(const KXDIGEST& digest, KXATTACHED<T>& copy) {
                          if (s.copies.find(digest, copy)) return true;
                          const std::shared_ptr<T> read(new T);
                          const bool whole = s.blob.with(digest).row() && decode(s.blob.bytes(0), *read) == 0;
                          s.blob.reset();
                          if (!whole) return false;
                          copy = KXATTACHED<T>(std::shared_ptr<const T>(read));
                          s.copies.keep(digest, copy);
                          return true;
                      }) == 0;
    // An open statement would hold on to its old view of the database and keep checkpoints from
    // finishing.
    s.record.reset();
    return good ? job : nullptr;
}

// `reading` is held during the calls, so `use` must not call read, readAll or close. The jobs come
// without their attached copies, and records that can't be decoded are passed over.
bool QUEUEFILE::readAll(const std::function<void(const KXJOB& job)>& use)
{
    const std::lock_guard lock(state_->reading);
    SQLSTATEMENT all = state_->reader.prepare("SELECT record FROM records");
    int result;
    while ((result = all.step()) == SQLITE_ROW) {
        KXJOB job;
        if (decode(all.bytes(0), job, [](const KXDIGEST&, auto&) { return true; }) == 0) use(job);
    }
    return result == SQLITE_DONE;
}

void QUEUEFILE::share(KXJOB& job)
{
    const auto keep = [this](auto& copy) {
        if (copy) state_->copies.keep(copy);
    };
    keep(job.pagesetup);
    keep(job.media);
    keep(job.jobticket);
    keep(job.kept_pagesetup);
    for (auto* pages : {&job.input_pages, &job.output_pages})
        for (RIPJOBPAGE& page : *pages) keep(page.icc_profile);
}

void QUEUEFILE::tidy()
{
    STATE& s = *state_;
    if (s.pages < log_pages) return;
    // If another thread is moving the log or closing the file, there is nothing to wait for.
    const std::unique_lock lock(s.moving, std::try_to_lock);
    if (!lock || !s.mover.get()) return;
    // Before the checkpoint, so that it doesn't wipe out the count of a commit that comes
    // meanwhile. If pages are left over, the next commit reports them and tidy tries again.
    s.pages = 0;
    sqlite3_wal_checkpoint_v2(s.mover.get(), nullptr, SQLITE_CHECKPOINT_PASSIVE, nullptr, nullptr);
}

// Must run before open, as it shortens the file without telling an open queue's `reserve`. With 3
// MiB free and a full reserve, 8 MiB are released.
void KXUseReserveToStart()
{
    const std::string queue = KXGetVariables()->database_path + ".jobs";
    const std::string directory = std::filesystem::path(queue).parent_path();
    // The other half is for the queue itself and for the next start, should somebody else take this one.
    if (GetFreeDiskSpace(directory.empty() ? "." : directory) < reserve_size) halveReserve(queue);
}

void QUEUEFILE::renewReserve() { state_->fillReserve(); }

bool QUEUEFILE::STATE::fillReserve()
{
    if (reserve == reserve_size) return true;
    const UniqueFd file(::open((path + reserve_ending).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0660));
    // posix_fallocate really claims the blocks, where a longer file alone could be a hole. Pieces
    // gained before the disk is full stay counted, and the next call goes on from there.
    while (file && reserve < reserve_size && ::posix_fallocate(file.get(), reserve, reserve_piece) == 0)
        reserve += reserve_piece;
    return reserve == reserve_size;
}

bool QUEUEFILE::STATE::lendReserve()
{
    // With 8 MiB or less nothing is lent. The count falls only after the file was cut, so the two
    // stay in step.
    if (reserve <= reserve_for_start || ::truncate((path + reserve_ending).c_str(), reserve - reserve_piece) != 0)
        return false;
    reserve -= reserve_piece;
    return true;
}
