#include "programs/ovserver/inputs/inputs.h"

#include "kxlib/log/log.h"
#include "kxlib/net/socket.h"
#include "kxlib/store/store.h"
#include "kxlib/store/settings.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/complaints.h"
#include "programs/ovserver/inputs/drop_folder.h"
#include "programs/ovserver/inputs/folder_owners.h"
#include "programs/ovserver/inputs/smb_printer.h"
#include "programs/ovserver/inputs/tcp_port.h"
#include "programs/ovserver/inputs/zeroconf.h"
#include "programs/ovserver/polling/polling.h"
#include "shared/render/job/process.h"

#include <algorithm>
#include <charconv>
#include <condition_variable>
#include <filesystem>
#include <map>
#include <mutex>
#include <set>
#include <shared_mutex>
#include <strings.h>

namespace {

bool sameFolder(const KXINPUT& published, const KXINPUT& wanted)
{
    std::error_code error;
    return wanted.folder_owner.empty() && published.name == wanted.name &&
           published.drop_folder == wanted.drop_folder && std::filesystem::is_directory(dropFolderPath(wanted), error);
}
bool samePort(const KXINPUT& published, const KXINPUT& wanted) { return published.port == wanted.port; }
bool sameNameAndPort(const KXINPUT& published, const KXINPUT& wanted)
{
    return published.name == wanted.name && samePort(published, wanted);
}

struct INPUTKIND {
    unsigned kind;                                                  // INPUT_ mask: any of these bits asks for it
    int (*add)(const std::shared_ptr<KXINPUT>&);                    // starts it; negative: it can't be published
    void (*remove)(KXINPUT&);                                       // after its task has ended; may be null
    bool (*fits)(const KXINPUT& published, const KXINPUT& wanted);  // of one item: it can go on as it is
};

// A share stands on the item's drop folder and a Bonjour printer on its port, so those come first.
const INPUTKIND kxinput_table[] = {
    {INPUT_DROP_FOLDER, DropFolderAdd, DropFolderRemove, sameFolder},
    {INPUT_TCP, TcpipPortAdd, TcpipPortRemove, samePort},
    {INPUT_SAMBA, SMBAddPrinter, SMBRemovePrinter, sameFolder},
    {INPUT_BONJOUR, ZeroconfPrinterAdd, nullptr, sameNameAndPort},
};

const INPUTKIND& kindOf(const KXINPUT& input)
{
    return *std::ranges::find(kxinput_table, input.kind, &INPUTKIND::kind);
}

constexpr auto longest_start = std::chrono::seconds(30);

using INPUTS = std::vector<std::shared_ptr<KXINPUT>>;
using REASONS = std::multimap<int, LOGMESSAGE>;  // why items lack an input that they ask for, by their ids

struct INPUTSINFO {
    std::atomic<bool> started = false;
    std::mutex restart_mutex;  // held for a whole restart
    std::atomic<bool> restart_pending = false, restart_held_back = false;
    std::shared_mutex lock;
    std::condition_variable_any published;
    bool ever_published = false;
    INPUTS inputs;  // published; this and the next are replaced under both locks, when a restart ends
    REASONS reasons;
    INPUTS first;  // wanted by the first restart, which a drive that hangs can hold up for days
} inputsinfo;

// What an item asks of the inputs, the same for page set-ups and pools.
struct PUBLICATION {
    DBASEFILEINFO item;
    unsigned kinds = 0, port = 0;
    std::string drop_folder;
};

// A share always brings a drop folder, and a Bonjour printer a raw TCP port: on a free one unless another is asked for.
void completeKinds(PUBLICATION& wanted)
{
    if (wanted.kinds & INPUT_SAMBA) wanted.kinds |= INPUT_DROP_FOLDER;
    if (wanted.kinds & INPUT_BONJOUR_TOO) wanted.kinds |= INPUT_BONJOUR;
    if (wanted.kinds & INPUT_TCP) return;
    wanted.port = 0;
    if (wanted.kinds & INPUT_BONJOUR) wanted.kinds |= INPUT_TCP;
}

PUBLICATION ofAssetDrop()
{
    const std::optional<SYSTEMSETTINGS> settings = KXGetSystemSettings();
    if (!settings || settings->options & SETTING_NO_ASSET_DROP) return {};
    const SERVERVARIABLES* const variables = KXGetVariables();
    return {{.name = "asset drop", .key = ASSETDROP_KEY},
            INPUT_DROP_FOLDER | INPUT_TCP | INPUT_BONJOUR,
            variables->port + 4u,
            variables->asset_drop_dir};
}

std::set<unsigned> portsOfItems()
{
    std::set<unsigned> ports;
    for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_PAGESETUP))
        if (const auto pagesetup = KXPeekDBFile<TYPE_PAGESETUP>(item.id)) ports.insert(pagesetup->tcp_port);
    for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_PAGESETUPPOOL))
        if (const auto pool = KXPeekDBFile<TYPE_PAGESETUPPOOL>(item.id)) ports.insert(pool->tcp_port);
    return ports;
}

// The port that the item asks for. When it asks for any, it keeps the one that it has, or gets a free one for good:
// whoever prints to it must know it.
template <unsigned Class> unsigned rawPortOf(const DBASEFILEINFO& info, ItemOf<Class> item, unsigned kinds)
{
    constexpr unsigned usual_port = 9100;
    if (item.tcp_port != 0 || !(kinds & INPUT_TCP)) return item.tcp_port;
    item.tcp_port = TcpipPortOf(info.id);
    if (item.tcp_port == 0) {
        const std::set<unsigned> taken = portsOfItems();
        const auto isFree = [&](unsigned port) { return !taken.contains(port) && KXLISTENER().open(port, 1) == 0; };
        item.tcp_port = usual_port;
        while (item.tcp_port < 65535 && !isFree(item.tcp_port)) ++item.tcp_port;
    }
    // A change that was made meanwhile brings the next restart, which tries again.
    const bool stored = KXPutDBFileIfUnchanged(info.id, PACKETITEM::make<Class>(item), info.version) == 0;
    return stored ? item.tcp_port : 0;
}

PUBLICATION ofPagesetup(const DBASEFILEINFO& item)
{
    const auto pagesetup = KXPeekDBFile<TYPE_PAGESETUP>(item.id);
    if (!pagesetup) {
        KXLOG(LOG_LEVEL_ERROR, "Unable to get pagesetup %s", item.name.c_str());
        return {};
    }
    if (pagesetup->options2 & INPUT_ALL && !pagesetup->media_key.isSet()) {
        KXLOG(LOG_LEVEL_WARNING, "Pagesetup %s cannot be published as it has no media attached", item.name.c_str());
        return {};
    }
    const unsigned port = rawPortOf<TYPE_PAGESETUP>(item, *pagesetup, pagesetup->options2);
    return {item, pagesetup->options2, port, pagesetup->drop_folder};
}

PUBLICATION ofPool(const DBASEFILEINFO& item)
{
    const auto pool = KXPeekDBFile<TYPE_PAGESETUPPOOL>(item.id);
    if (!pool) {
        KXLOG(LOG_LEVEL_ERROR, "Unable to get pagesetup_pool %s", item.name.c_str());
        return {};
    }
    if (pool->inputs & INPUT_ALL && pool->members.empty()) {
        KXLOG(LOG_LEVEL_WARNING, "No pagesetup list for pool %s. Aborting publishing", item.name.c_str());
        return {};
    }
    const unsigned port = rawPortOf<TYPE_PAGESETUPPOOL>(item, *pool, pool->inputs);
    return {item, pool->inputs, port, pool->drop_folder};
}

std::vector<LOGMESSAGE> reasonsOf(int item_id)  // with one of the two locks
{
    std::vector<LOGMESSAGE> reasons;
    const auto [first, last] = inputsinfo.reasons.equal_range(item_id);
    for (auto reason = first; reason != last; ++reason) reasons.push_back(reason->second);
    return reasons;
}

void addReasons(REASONS& reasons, int item_id, const COMPLAINTS& complaints)
{
    for (const LOGMESSAGE& message : complaints.messages) reasons.emplace(item_id, message);
}

// A record for each input that the item store asks for; none is started.
INPUTS wantedInputs(REASONS& reasons)
{
    INPUTS inputs;
    const auto want = [&](PUBLICATION wanted) {
        completeKinds(wanted);
        for (const INPUTKIND& kind : kxinput_table)
            if (kind.kind & wanted.kinds)
                inputs.push_back(std::make_shared<KXINPUT>(KXINPUT{.name = wanted.item.name,
                                                                   .kind = kind.kind,
                                                                   .item_id = wanted.item.id,
                                                                   .port = wanted.port,
                                                                   .key = wanted.item.key,
                                                                   .drop_folder = wanted.drop_folder}));
    };
    const auto wantOfAll = [&](unsigned storage_class, auto publication_of) {
        for (const DBASEFILEINFO& item : KXGetDBListNonPacket(storage_class)) {
            COMPLAINTS complaints(LOG_LEVEL_WARNING, reasonsOf(item.id));
            want(publication_of(item));
            addReasons(reasons, item.id, complaints);
        }
    };
    want(ofAssetDrop());
    wantOfAll(TYPE_PAGESETUP, ofPagesetup);
    wantOfAll(TYPE_PAGESETUPPOOL, ofPool);
    return inputs;
}

void stop(const INPUTS& inputs)
{
    for (const auto& input : inputs)
        if (input->task) input->task->abort();
    for (const auto& input : inputs) {
        if (input->task) input->task->join();
        if (const auto remove = kindOf(*input).remove) remove(*input);
    }
}

// Takes the published input that does the wanted one's work out of the list. False: there is none.
bool takeOver(KXINPUT& wanted, INPUTS& published)
{
    const auto found = std::ranges::find_if(
        published, [&](const auto& input) { return input->key == wanted.key && input->kind == wanted.kind; });
    if (found == published.end()) return false;
    const KXINPUT& input = **found;
    if ((input.task && !input.task->running()) || !kindOf(input).fits(input, wanted)) return false;
    wanted.task = input.task;
    published.erase(found);
    return true;
}

bool lacksItsFolder(const KXINPUT& input, const INPUTS& published)
{
    return input.kind == INPUT_SAMBA && std::ranges::none_of(published, [&](const auto& other) {
               return other->kind == INPUT_DROP_FOLDER && other->item_id == input.item_id;
           });
}

// With the restart mutex. Until its end look-ups find the former inputs, so no print queue is unknown in between.
void publishLocked(INPUTS wanted, REASONS reasons = {})
{
    findFolderOwners(wanted);
    INPUTS unwanted = inputsinfo.inputs, missing;
    for (const auto& input : wanted)
        if (!takeOver(*input, unwanted)) missing.push_back(input);
    stop(unwanted);
    if (inputsinfo.started) beginFolderList(wanted);  // else the server stops, and its hot folders stay
    for (const auto& input : missing) {
        COMPLAINTS complaints(LOG_LEVEL_WARNING, reasonsOf(input->item_id));
        if (server_shutting_down || lacksItsFolder(*input, wanted) || kindOf(*input).add(input) < 0)
            std::erase(wanted, input);
        addReasons(reasons, input->item_id, complaints);
    }
    {
        const std::lock_guard lock(inputsinfo.lock);
        inputsinfo.inputs = std::move(wanted);
        inputsinfo.ever_published = true;
        inputsinfo.reasons = std::move(reasons);
    }
    inputsinfo.published.notify_all();
    // A stop leaves it as it is: the next start finds the shares' names there.
    if (inputsinfo.started && !server_shutting_down) SMBUpdateConfFile();
}

void restartInputsIfDue()
{
    const std::lock_guard restart(inputsinfo.restart_mutex);
    if (!inputsinfo.restart_pending.exchange(false) || !inputsinfo.started) return;
    REASONS reasons;
    INPUTS wanted = wantedInputs(reasons);
    if (!inputsinfo.ever_published) {
        const std::lock_guard lock(inputsinfo.lock);
        inputsinfo.first = wanted;
        inputsinfo.published.notify_all();
    }
    publishLocked(std::move(wanted), std::move(reasons));
}

}  // namespace

int KXStartInputs()
{
    inputsinfo.started = true;
    KXRestartInputs();
    return 0;
}

void KXRestartInputs()
{
    if (inputPoller().locked()) {
        inputsinfo.restart_held_back = true;
        if (inputPoller().locked()) return;  // else the lock ended between the two lines
    }
    if (!inputsinfo.started || server_shutting_down || inputsinfo.restart_pending.exchange(true)) return;
    if (!threadpoolExecute([](ABORTFLAG&) { restartInputsIfDue(); })) inputsinfo.restart_pending = false;
}

void KXInputsReleased()
{
    if (inputsinfo.restart_held_back.exchange(false)) KXRestartInputs();
}

void KXStopInputs()
{
    const std::lock_guard restart(inputsinfo.restart_mutex);
    if (inputsinfo.started.exchange(false)) publishLocked({});
}

INPUTSTATE KXInputStateOf(int item_id)
{
    restartInputsIfDue();
    INPUTSTATE state;
    const std::shared_lock lock(inputsinfo.lock);
    for (const auto& input : inputsinfo.inputs)
        if (input->item_id == item_id) {
            state.published |= input->kind;
            if (input->kind == INPUT_DROP_FOLDER) state.hot_folder = dropFolderPath(*input);
        }
    state.reasons = reasonsOf(item_id);
    if (inputsinfo.restart_held_back)
        state.reasons.push_back({.text = "A client program holds back all changes of the inputs"});
    return state;
}

// While the server starts it waits until they are published, unless others will do until then.
static INPUTS publishedInputs(const INPUTS& until_then = {})
{
    static const auto end = std::chrono::steady_clock::now() + longest_start;
    std::shared_lock lock(inputsinfo.lock);
    inputsinfo.published.wait_until(lock, end, [&] { return inputsinfo.ever_published || !until_then.empty(); });
    return inputsinfo.ever_published ? inputsinfo.inputs : until_then;
}

std::string hotFolderTakingFrom(const DESTINATION& destination)
{
    if (!inputsinfo.started) return {};
    for (const auto& input : publishedInputs())
        if (input->kind == INPUT_DROP_FOLDER && takesFilesOf(*input, destination)) return input->name;
    return {};
}

static std::string hotFolderInWayOf(const std::vector<std::string>& folders, int item_id)
{
    if (!inputsinfo.started) return {};
    restartInputsIfDue();
    for (const auto& input : publishedInputs())
        if (input->kind == INPUT_DROP_FOLDER && input->item_id != item_id)
            for (const std::string& folder : folders)
                if (overlaps(*input, folder)) return input->name;
    return {};
}

std::string hotFolderInWayOf(const USERGUI& destination_options)
{
    return hotFolderInWayOf(foldersIn(destination_options), 0);
}

std::string hotFolderInWayOf(const std::string& hot_folder, int item_id)
{
    return hotFolderInWayOf(std::vector{hot_folder}, item_id);
}

std::string hotFolderOf(const PACKETITEM& item, const std::string& name)
{
    if (const auto* const pagesetup = item.get<TYPE_PAGESETUP>())
        return dropFolderPath({.name = name, .drop_folder = pagesetup->drop_folder});
    if (const auto* const pool = item.get<TYPE_PAGESETUPPOOL>())
        return dropFolderPath({.name = name, .drop_folder = pool->drop_folder});
    return {};
}

// "%20" is the blank that an underscore stands for; a broken code keeps what it can.
static std::string decodeQueueName(const std::string& name)
{
    std::string text;
    for (std::size_t i = 0; i < name.size(); ++i) {
        unsigned char byte = static_cast<unsigned char>(name[i]);
        if (byte == '%') {
            const char* const code = name.data() + i + 1;
            const auto [end, error] = std::from_chars(code, std::min(code + 2, name.data() + name.size()), byte, 16);
            if (error != std::errc() || end != code + 2) continue;
            i += 2;
        }
        text += byte == ' ' ? '_' : static_cast<char>(byte);
    }
    if (text.size() > 4 && strcasecmp(text.c_str() + text.size() - 4, ".ppd") == 0) text.resize(text.size() - 4);
    return text;
}

std::shared_ptr<const KXINPUT> getInputFromName(const std::string& name)
{
    const std::string wanted = decodeQueueName(name);
    std::shared_ptr<const KXINPUT> found;
    // A print server that hears that its printer is unknown stops the queue.
    for (const auto& input : publishedInputs(inputsinfo.first)) {
        std::string published = input->name;
        std::ranges::replace(published, ' ', '_');
        if (published != wanted) continue;
        if (KXGetPackettypeFromKey(input->key) == TYPE_PAGESETUPPOOL) return input;  // it stands before its page set-up
        if (!found) found = input;
    }
    return found;
}
