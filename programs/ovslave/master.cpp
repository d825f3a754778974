#include "programs/ovslave/master.h"

#include "kxlib/log/log.h"

// 0; the master's refusal, above 0; or -1: the connection has ended.
template <class Write, class Read> int MASTER::call(unsigned procedure, Write write, Read read)
{
    const std::lock_guard lock(connection_.call());
    unsigned word = 0;
    connection_.WriteCall(procedure);
    write(connection_);
    if (connection_.WriteFlush() || connection_.ReadULong(word)) return -1;
    return word == RPC_OK ? read(connection_) : static_cast<int>(RPC_ERROR);
}

static int nothing(KXRPC&) { return 0; }

std::optional<std::string> MASTER::path(unsigned selector)
{
    std::string directory;
    const int result = call(SLAVEPROC_GET_PATH, [&](KXRPC& to) { to.WriteULong(selector); }, [&](KXRPC& from) { return from.ReadString(directory); });
    return result ? std::nullopt : std::optional(directory);
}

std::optional<PACKETITEM> MASTER::item(unsigned type, KXKEY_ELEMENT key, std::string& name)
{
    PACKETITEM item;
    const int result = call(SLAVEPROC_GET_DBITEM,
        [&](KXRPC& to) {
            to.WriteULong(type);
            to.WriteULong(storageclassFlags(type));
            to.WriteKXKEY(key);
        },
        [&](KXRPC& from) { return from.ReadPacketable(item) ? 4 : from.ReadString(name) ? 5 : 0; });
    if (result) KXLOG(LOG_LEVEL_ERROR, "error %d, while fetching dbitem key: %x %x type: %u", result < 0 ? 1 : result, key.low, key.high, type);
    else if (item.type() != type) KXLOG(LOG_LEVEL_ERROR, "type mismatch while fetching dbitem key: %x %x type: %u", key.low, key.high, type);
    else return item;
    return std::nullopt;
}

int MASTER::getFile(const std::string& path, const std::string& to)
{
    const int result = call(SLAVEPROC_GET_FILE, [&](KXRPC& connection) { connection.WriteString(path); }, [&](KXRPC& from) { return from.GetFile(to); });
    if (result) KXLOG(LOG_LEVEL_ERROR, "Failed to retrieve file %s from master", path.c_str());
    return result ? -1 : 0;
}

std::string MASTER::putFile(const std::string& path)
{
    std::string there;
    const int result = call(SLAVEPROC_PUT_FILE, [&](KXRPC& to) { to.WriteString(path); },
                            [&](KXRPC& connection) { return connection.ReadString(there) ? -1 : connection.WriteFile(path); });
    if (!result) return there;
    KXLOG(LOG_LEVEL_ERROR, "Error sending file %s to master", path.c_str());
    return {};
}

int MASTER::tell(unsigned procedure, std::initializer_list<unsigned> words)
{
    return call(procedure, [&](KXRPC& to) { for (const unsigned word : words) to.WriteULong(word); }, nothing);
}

int MASTER::tell(unsigned procedure, const KXJOB& job)
{
    return call(procedure, [&](KXRPC& to) { to.WritePacketable(PACKETITEM::make<TYPE_KXJOB>(job)); }, nothing);
}
