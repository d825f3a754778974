// Login, and what a client asks about the server as a whole.
#define KX_LOG_SOURCE "security"
#include "kxlib/files/content.h"
#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "kxlib/net/budget.h"
#include "kxlib/system/crypto.h"
#include "kxlib/system/random.h"
#include "kxlib/system/start.h"
#include "kxlib/system/text.h"
#include "libs/libovserver/server_lock.h"
#include "programs/ovserver/clients/commands.h"
#include "programs/ovserver/cluster/cluster.h"
#include "programs/ovserver/security.h"
#include "shared/daemon/daemon.h"
#include "shared/daemon/discovery.h"

#include <algorithm>
#include <openssl/crypto.h>

namespace {

// Atomic, so that two clients asking at once get different numbers. It is raised before it is
// read, so the first one gets 1.
std::atomic<int> serversessionidinfo = 0;

// Two kinds of digest are told apart by their length: 32 hex digits are MD5, the other kind is
// SHA-256 with 64. The account is a copy, so changes to it here don't reach the caller;
// setUserPassword stores them.
bool passwordFits(USERACCOUNT user, const std::string& password)
{
    if (user.password_digest.empty()) {  // counts as the empty password
        user.password_digest = sha256Hex("");
        setUserPassword(user, user.password_digest);
    }
    const bool old = user.password_digest.size() == 32;
    const std::string digest = old ? md5Hex(password) : sha256Hex(password);
    // The lengths must be equal first, since CRYPTO_memcmp reads that many bytes from both. A
    // stored digest of 40 characters is measured against a SHA-256 of 64 and so fits no password.
    // The comparison takes the same time wherever the first difference is.
    if (digest.size() != user.password_digest.size() ||
        CRYPTO_memcmp(digest.data(), user.password_digest.data(), digest.size()) != 0)
        return false;
    // Only now is the password known in plain text and known to be right, so this is the moment to
    // replace the old digest. If storing it fails, the login still succeeds, and the next one
    // tries again.
    if (old) {
        KXLOG(LOG_LEVEL_JOB, "Automatically upgrading old style password for user %s", user.name.c_str());
        if (setUserPassword(user, sha256Hex(password)) != 0)
            KXLOG(LOG_LEVEL_WARNING, "Failed to upgrade old style password for user %s", user.name.c_str());
    }
    return true;
}

// In safe mode the installation's owner logs in with the key that he can read.
std::optional<USERACCOUNT> accountOf(const DBREQUEST& login)
{
    // An id from 0 up is a user's number and wins over the name; a negative one means that the
    // name counts.
    if (login.id >= 0) return GetUserWithUID(login.id);
    if (!safemode || login.name != owners_key_file) return GetUserWithName(login.name);
    const std::optional<std::string> key = KXReadFile(owners_key_file);
    if (!key) return std::nullopt;
    // The path of the key file serves as the user name and its content as the password. The digest
    // is made in the new style, so passwordFits neither upgrades nor stores anything for this
    // account, which exists only for the login.
    return USERACCOUNT{.uid = 0, .gid = 0, .name = login.name, .password_digest = sha256Hex(*key)};
}

REPLY getSessionId(REQUEST&) { return data<TYPE_INTVALUE>({++serversessionidinfo}); }
REPLY getServerId(REQUEST&) { return data<TYPE_PATHENTRY>({KXHex64(serverid)}); }
// The server itself, then its nodes.
REPLY getProductInfo(REQUEST&)
{
    std::vector<PRODUCTINFO> machines{KXGetProductInfo()};
    std::ranges::move(clusterNodes(), std::back_inserter(machines));
    return data<TYPE_PRODUCTINFO>(machines);
}

REPLY listAccessTypes(REQUEST&)
{
    std::vector<ACCESSTYPE> types;
    // A code without a name of its own is called after its number, as in "Module 5". The same text
    // fills both text fields.
    for (int code = 1; code <= 27; ++code) {
        const std::string name = code == ACCESS_DRAXEL      ? "Draxel"
                                 : code == ACCESS_NEW_ITEMS ? "New items"
                                                            : "Module " + std::to_string(code);
        types.push_back({code, name, name});
    }
    return dataList<TYPE_ACCESSTYPE>(std::move(types));
}

REPLY getDiskSpace(REQUEST&)
{
    // Free space comes before total space, first for the spool folder and then for the print
    // folder.
    const SERVERVARIABLES* const variables = KXGetVariables();
    const auto bytes = [](std::int64_t number) { return static_cast<std::uint64_t>(number); };
    return data<TYPE_DISKSPACEINFO>(
        {bytes(GetFreeDiskSpace(variables->spool_dir)), bytes(GetTotalDiskSpace(variables->spool_dir)),
         bytes(GetFreeDiskSpace(variables->print_dir)), bytes(GetTotalDiskSpace(variables->print_dir))});
}

REPLY ProcessLogin(REQUEST& request)
{
    // Without an id and a name no password is asked for. The user then stays empty, and the
    // connection keeps the uid and gid that it has.
    const bool anonymous = request.db.id < 0 && request.db.name.empty();  // sets nickname and J4 mark only
    std::optional<USERACCOUNT> user;
    if (!anonymous) {
        // A password that can't be decoded gives no value and is treated like a wrong one below.
        const std::optional<std::string> password = KXDecodePassword(
            {reinterpret_cast<const char*>(request.db.data.data()), request.db.data.size()}, broadcastid);
        user = accountOf(request.db);
        // A name that isn't known counts under the empty account name, so wrong guesses at names
        // are counted for the address as well.
        const std::string account = user ? user->name : "";
        const std::string& address = request.connection->client.address;
        const bool may_try = mayTryPassword(address, account);
        // The order matters: whoever has used up his tries is turned away before passwordFits
        // runs, so even the right password doesn't help then. The log tells the two cases apart,
        // the reply doesn't.
        if (!may_try || !user || !password || !passwordFits(*user, *password)) {
            KXLOG(LOG_LEVEL_WARNING, "%s for user %s from %s",
                  may_try ? "Wrong name or password" : "Too many wrong passwords: a login is refused",
                  user ? account.c_str() : request.db.name.substr(0, 100).c_str(), address.c_str());
            // A try that was refused for their number isn't counted again.
            if (may_try) countWrongPassword(address, account);
            // The pause slows down guessing, and the abort flag can cut it short. It comes before
            // the lock is taken, so that other connections don't wait along.
            KX_sleepCancelAllowed(std::chrono::seconds(1), &request.abort);
            return refused(KXLP_ERR_PERMISSION);
        }
    }
    // From here on the shared connection is changed, so the lock is held until the reply is made.
    const std::unique_lock lock(cmdportinfo().lock);
    CMDCONNECTION& connection = *request.connection;
    if (user) {
        connection.uid = user->uid;
        connection.gid = user->gid;
        connection.client.username = user->name;
        renewLogin(connection);  // the users may have changed since the password was checked
    }
    constexpr std::size_t longest_nickname = 255;
    if (const PATHENTRY* const nickname = request.item<TYPE_PATHENTRY>())
        connection.client.nickname = cutText(nickname->path, longest_nickname);
    connection.client.j4 = request.db.value != 0;
    // Only a client that sends an integer along asks for an attach number. For others the
    // connection keeps what it had.
    if (!request.item<TYPE_INTVALUE>()) return {};
    // The client keeps the tools of others from acting for it, who may share its address.
    connection.attach_number = static_cast<int>(KX_random32() >> 1 | 1);
    return data<TYPE_INTVALUE>({connection.attach_number});
}

}  // namespace

std::span<const COMMAND> sessionCommands()
{
    // ANYBODY is needed for what a client asks before it has logged in. For those commands no item
    // is looked up, so their handlers can't count on request.info.
    static constexpr COMMAND commands[] = {
        {KXLP_LOGIN, ANYBODY, ProcessLogin},
        {KXLP_GET_SESSION_ID, ANYBODY, getSessionId},
        {KXLP_GET_SERVER_ID, ANYBODY, getServerId},
        {KXLP_LIST_ACCESS_TYPES, ANYBODY, listAccessTypes},
        {KXLP_GET_DISK_SPACE, LOGGED_IN, getDiskSpace},
        {KXLP_GET_PRODUCT_INFO, ANYBODY, getProductInfo},
    };
    return commands;
}
