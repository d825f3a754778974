/*
 * Makes the calls to a master over one connection. Each goes through call(), which sends the
 * procedure number and the arguments, waits for a status word, and reads the rest only if that is
 * RPC_OK. The methods turn the result into an empty optional, an empty string or a nonzero number.
 * Whether the master refused or the connection ended is then for the caller to find out with
 * reachable(), as KEPTFILES::use does.
 */
#include "programs/ovslave/master.h"

#include "kxlib/log/log.h"

// What `read` answers; RPC_ERROR: the master refuses; -1: the connection has ended.
template <class Write, class Read> int MASTER::call(unsigned procedure, Write write, Read read)
{
    // Held until the answer is read, so that calls of several threads don't mix on the connection.
    const std::lock_guard lock(connection_.call());
    unsigned word = 0;
    connection_.WriteCall(procedure);
    write();
    if (connection_.WriteFlush() || connection_.ReadULong(word)) return -1;
    return word == RPC_OK ? read() : static_cast<int>(RPC_ERROR);
}

// For calls whose whole answer is the status word.
static int nothing() { return 0; }

std::optional<MASTER::ITEM> MASTER::item(const ITEMNAME& wanted, const COPIES& here)
{
    const auto [type, key] = wanted;
    ITEM item;
    PACKETITEM sent;
    const auto write = [&] {
        connection_.WriteULong(wanted.type);
        connection_.WriteULong(storageclassFlags(wanted.type));
        connection_.WriteKXKEY(wanted.key);
        // Only the digests of the copies held here are sent, not their contents.
        for (const auto& copy : here) connection_.WriteString(copy.first);
    };
    const auto read = [&] {  // the numbers are those of the message
        if (connection_.ReadPacketable(sent)) return 4;
        return connection_.ReadString(item.name) || connection_.ReadString(item.digest) ? 5 : 0;
    };
    // A lost connection, -1, is logged as error 1; the other numbers are logged as they are.
    if (const int error = call(SLAVEPROC_GET_DBITEM, write, read)) {
        KXLOG(LOG_LEVEL_ERROR, "error %d, while fetching dbitem key: %x %x type: %u", error < 0 ? 1 : error, key.low,
              key.high, type);
        return std::nullopt;
    }
    // If the digest in the answer is that of a copy held here, that copy is taken and the packet
    // just read is not used. Otherwise the packet becomes the content.
    const auto had = here.find(item.digest);
    item.content = had != here.end() ? had->second : std::make_shared<const PACKETITEM>(std::move(sent));
    // Checked for a copy from here as well as for a new packet, so callers can rely on the type
    // they asked for.
    if (item.content->type() == type) return item;
    KXLOG(LOG_LEVEL_ERROR, "type mismatch while fetching dbitem key: %x %x type: %u", key.low, key.high, type);
    return std::nullopt;
}

std::optional<std::string> MASTER::path(unsigned selector)
{
    std::string directory;
    const int result = call(
        SLAVEPROC_GET_PATH, [&] { connection_.WriteULong(selector); },
        [&] { return connection_.ReadString(directory); });
    // A refusal and a lost connection both give nullopt.
    return result ? std::nullopt : std::optional(directory);
}

std::optional<std::string> MASTER::fileDigest(const std::string& path)
{
    std::string digest;
    const int result = call(
        SLAVEPROC_GET_FILE_DIGEST, [&] { connection_.WriteString(path); },
        [&] { return connection_.ReadString(digest); });
    return result ? std::nullopt : std::optional(digest);
}

std::vector<std::string> MASTER::dataFiles(const std::string& path)
{
    std::vector<std::string> files;
    call(
        SLAVEPROC_LIST_DATA, [&] { connection_.WriteString(path); },
        [&] {
            // The answer has no count: names are read until a read fails. The list may therefore
            // be short, which fetchPageData notices by the digest of the tree.
            for (std::string file; connection_.ReadString(file) == 0;) files.push_back(file);
            return 0;
        });
    return files;
}

int MASTER::getFile(const std::string& path, const std::string& to)
{
    if (call(
            SLAVEPROC_GET_FILE, [&] { connection_.WriteString(path); }, [&] { return connection_.GetFile(to); }) == 0)
        return 0;
    KXLOG(LOG_LEVEL_ERROR, "Failed to retrieve file %s from master", path.c_str());
    return -1;
}

std::string MASTER::putFile(const std::string& path)
{
    std::string there;
    // Once the master agrees it first names the place where it puts the file, and then the content
    // follows. So the sending happens in the reading half of call().
    const auto send = [&] { return connection_.ReadString(there) ? -1 : connection_.WriteFile(path); };
    if (call(
            SLAVEPROC_PUT_FILE, [&] { connection_.WriteString(path); }, send) == 0)
        return there;
    KXLOG(LOG_LEVEL_ERROR, "Error sending file %s to master", path.c_str());
    return {};
}

int MASTER::tell(unsigned procedure, std::initializer_list<unsigned> words)
{
    // Returns 0 when the master agreed, RPC_ERROR when it refused, and -1 when the connection
    // ended.
    return call(
        procedure,
        [&] {
            for (const unsigned word : words) connection_.WriteULong(word);
        },
        nothing);
}

int MASTER::tell(unsigned procedure, const KXJOB& job)
{
    return call(
        procedure, [&] { connection_.WritePacketable(PACKETITEM::make<TYPE_KXJOB>(job)); }, nothing);
}
