#include "programs/ovserver/inputs/inputs.h"

#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "kxlib/store/settings.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/inputs/drop_folder.h"
#include "programs/ovserver/inputs/smb_printer.h"
#include "programs/ovserver/inputs/tcp_port.h"
#include "programs/ovserver/inputs/zeroconf.h"
#include "programs/ovserver/polling/polling.h"
#include "shared/render/process.h"

#include <algorithm>
#include <charconv>
#include <list>
#include <mutex>
#include <shared_mutex>
#include <strings.h>

namespace {

const INPUTKIND kxinput_table[] = {
    {INPUT_DROP_FOLDER, DropFolderAdd, nullptr, "Drop Folder"},
    {INPUT_TCP, TcpipPortAdd, TcpipPortRemove, "Tcpip Port"},
    {INPUT_SAMBA, SMBAddPrinter, SMBRemovePrinter, "Samba printer"},
    {INPUT_BONJOUR, ZeroconfPrinterAdd, ZeroconfPrinterRemove, "Bonjour Printer"},
};

struct INPUTSINFO {
    std::atomic<bool> started = false;
    std::mutex restart_mutex;          // held for a whole restart
    std::atomic<bool> restart_pending = false, restart_held_back = false;
    std::shared_mutex lock;
    std::list<std::shared_ptr<KXINPUT>> inputs;   // published
} inputsinfo;

// What an item asks of the inputs, the same for page set-ups and pools.
struct PUBLICATION {
    DBASEFILEINFO item;
    unsigned kinds = 0, port = 0;
    std::string drop_folder;
    std::vector<PAGESETUPREF> members;
};

void publish(const PUBLICATION& wanted)
{
    for (const INPUTKIND& kind : kxinput_table) {
        if (!(kind.kind & wanted.kinds)) continue;
        const auto input = std::make_shared<KXINPUT>();
        input->name = wanted.item.name;
        input->kind = kind.kind;
        input->item_id = wanted.item.id;
        input->port = wanted.port;
        input->key = wanted.item.key;
        input->members = wanted.members;
        input->drop_folder = wanted.drop_folder;
        if (kind.add(input) < 0) continue;
        const std::lock_guard lock(inputsinfo.lock);
        inputsinfo.inputs.push_back(input);
    }
}

// A Bonjour printer always brings a raw TCP port, on a free one unless another is asked for.
void completeKinds(PUBLICATION& wanted)
{
    if (wanted.kinds & INPUT_BONJOUR_TOO) wanted.kinds |= INPUT_BONJOUR;
    if (wanted.kinds & INPUT_TCP) return;
    wanted.port = 0;
    if (wanted.kinds & INPUT_BONJOUR) wanted.kinds |= INPUT_TCP;
}

void publishAssetDrop()
{
    const std::optional<SYSTEMSETTINGS> settings = KXGetSystemSettings();
    if (!settings || settings->options & SETTING_NO_ASSET_DROP) return;
    const SERVERVARIABLES* const variables = KXGetVariables();
    publish({{.name = "asset drop", .key = ASSETDROP_KEY}, INPUT_DROP_FOLDER | INPUT_TCP | INPUT_BONJOUR, variables->port + 4u, variables->asset_drop_dir, {}});
}

void publishPagesetup(const DBASEFILEINFO& item)
{
    const auto pagesetup = KXPeekDBFile<TYPE_PAGESETUP>(item.id);
    if (!pagesetup) {
        KXLOG(LOG_LEVEL_ERROR, "Unable to get pagesetup %s", item.name.c_str());
        return;
    }
    PUBLICATION wanted{item, pagesetup->options2, pagesetup->tcp_port, pagesetup->drop_folder, {}};
    if (!(wanted.kinds & INPUT_ALL)) return;
    if (!pagesetup->media_key.isSet()) {
        KXLOG(LOG_LEVEL_WARNING, "Pagesetup %s cannot be published as it has no media attached", item.name.c_str());
        return;
    }
    completeKinds(wanted);
    publish(wanted);
}

void publishPool(const DBASEFILEINFO& item)
{
    const auto pool = KXPeekDBFile<TYPE_PAGESETUPPOOL>(item.id);
    if (!pool) {
        KXLOG(LOG_LEVEL_ERROR, "Unable to get pagesetup_pool %s", item.name.c_str());
        return;
    }
    PUBLICATION wanted{item, pool->inputs, pool->tcp_port, pool->drop_folder, pool->members};
    if (!(wanted.kinds & INPUT_ALL)) return;
    if (wanted.members.empty()) {
        KXLOG(LOG_LEVEL_WARNING, "No pagesetup list for pool %s. Aborting publishing", item.name.c_str());
        return;
    }
    completeKinds(wanted);
    publish(wanted);
}

using INPUTS = std::list<std::shared_ptr<KXINPUT>>;

INPUTS stopInputs()
{
    INPUTS inputs;
    {
        const std::lock_guard lock(inputsinfo.lock);
        inputs.swap(inputsinfo.inputs);
    }
    for (const auto& input : inputs)
        if (input->task) input->task->abort();
    for (const auto& input : inputs) {
        if (input->task) input->task->join();
        for (const INPUTKIND& kind : kxinput_table)
            if (kind.kind == input->kind && kind.remove) kind.remove(*input);
    }
    return inputs;
}

void tidy(const INPUTS& stopped)
{
    for (const auto& input : stopped)
        if (input->kind == INPUT_DROP_FOLDER) DropFolderTidy(*input);
}

void restartInputs(ABORTFLAG& abort)
{
    const std::lock_guard restart(inputsinfo.restart_mutex);
    inputsinfo.restart_pending = false;
    const INPUTS before = stopInputs();
    const auto stopped = [&] { return abort || server_shutting_down; };
    SMBUpdateConfFile();
    if (!stopped()) publishAssetDrop();
    for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_PAGESETUP))
        if (!stopped()) publishPagesetup(item);
    for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_PAGESETUPPOOL))
        if (!stopped()) publishPool(item);
    tidy(before);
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
        if (inputPoller().locked()) return;    // else the lock ended between the two lines
    }
    if (!inputsinfo.started || server_shutting_down || inputsinfo.restart_pending.exchange(true)) return;
    if (!threadpoolExecute(restartInputs)) inputsinfo.restart_pending = false;
}

void KXInputsReleased()
{
    if (inputsinfo.restart_held_back.exchange(false)) KXRestartInputs();
}

void KXInputsItemChanged(int id, unsigned storage_class)
{
    const auto asksForInputs = [&] {
        if (storage_class == TYPE_PAGESETUP) {
            const auto pagesetup = KXPeekDBFile<TYPE_PAGESETUP>(id);
            return pagesetup && pagesetup->options2 & INPUT_ALL;
        }
        const auto pool = KXPeekDBFile<TYPE_PAGESETUPPOOL>(id);
        return pool && pool->inputs & INPUT_ALL;
    };
    const auto isPublished = [&] {
        const std::shared_lock lock(inputsinfo.lock);
        return std::any_of(inputsinfo.inputs.begin(), inputsinfo.inputs.end(), [&](const auto& input) { return input->item_id == id; });
    };
    if (isPublished() || asksForInputs()) KXRestartInputs();
}

void KXStopInputs()
{
    const std::lock_guard restart(inputsinfo.restart_mutex);
    tidy(stopInputs());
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
    const std::shared_lock lock(inputsinfo.lock);
    for (const auto& input : inputsinfo.inputs) {
        std::string published = input->name;
        std::ranges::replace(published, ' ', '_');
        if (published == wanted) return input;
    }
    return nullptr;
}
