// The list of render nodes.
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/packet.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "kxlib/system/machine.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/cluster.h"
#include "programs/ovserver/scheduler/scheduler.h"
#include "shared/daemon/rpc_service.h"

#include <algorithm>
#include <ctime>

namespace {

constexpr const char* configuration = "SlaveConfig";

std::string expectedProduct()
{
    const std::optional<OEMINFO> info = KXGetOEMInfo();
    return info ? info->product + " Cluster Node" : std::string();
}

bool isLocal(const PRODUCTINFO& entry) { return entry.host == "localhost"; }

// The stored entries, without those that are no render nodes of this product.
std::vector<PRODUCTINFO> readConfiguredNodes()
{
    if (KXGetFirstDBFileId(TYPE_PRODUCTINFO) == 0)
        KXPutNewDBFile<TYPE_PRODUCTINFO>(configuration, {{.host = "localhost", .node_flags = NODE_ENABLED | NODE_IMAGE | NODE_RENDER | NODE_STARTS_ONLINE}});
    const int id = KXDBFindIdFromName(TYPE_PRODUCTINFO, configuration);
    std::vector<PRODUCTINFO> entries = KXGetDBFileUsingId<TYPE_PRODUCTINFO>(id).value_or(std::vector<PRODUCTINFO>());
    const std::string expected = expectedProduct();
    if (expected.empty()) return entries;
    if (std::erase_if(entries, [&](const PRODUCTINFO& entry) { return !isLocal(entry) && entry.product != expected; }) > 0)
        KXPutDBFileUsingId<TYPE_PRODUCTINFO>(id, entries);
    return entries;
}

// Enters the page set-ups that the node may work for.
void loadPool(PRODUCTINFO& entry)
{
    entry.members.clear();
    if (!entry.pool_key.isSet()) return;
    if (const auto pool = KXGetDBFileUsingKey(entry.pool_key)) {
        entry.members = pool->members;
        return;
    }
    KXLOG(LOG_LEVEL_WARNING, "Could not load slave pagesetup pool, disabling slave %s", entry.host.c_str());
    entry.node_flags &= ~(NODE_IMAGE | NODE_RENDER);
}

class ALLSCHEDULERLOCKS {
    const std::scoped_lock<std::mutex> image{jobschedulerLock(QUEUE_IMAGE)}, render{jobschedulerLock(QUEUE_RENDER)};
};

void setLimits(CLUSTERNODE& node)
{
    const unsigned most = 2 * std::max(1u, node.product.cpus);
    const struct { SLAVESLOTS& table; unsigned limit; } kinds[] = {
        {node.image, node.product.image_limit}, {node.render, node.product.render_limit}, {node.asset, node.product.asset_limit}};
    for (const auto& [table, limit] : kinds) {
        if (table.slots.empty()) table.slots.resize(most);       // once: jobs hold them
        table.limit = std::min({std::max(1u, limit), most, static_cast<unsigned>(table.slots.size())});
    }
}

void setLocal(PRODUCTINFO entry)
{
    entry.node_flags |= NODE_ENABLED | NODE_ASSET;
    if (entry.node_name.empty()) entry.node_name = entry.host;
    local_server.product = std::move(entry);
}

void wakeSchedulers()
{
    for (const KXQUEUE queue : {QUEUE_IMAGE, QUEUE_ASSET, QUEUE_RENDER}) KXJOBNotifyQueueListeners(queue);
}

std::atomic<std::int64_t> last_slave_offline_check = 0;

void probe(bool force)
{
    std::vector<std::pair<std::shared_ptr<CLUSTERNODE>, PRODUCTINFO>> offline;
    {
        const ALLSCHEDULERLOCKS locks;
        for (const auto& node : slave_list)
            if (!node->online) offline.emplace_back(node, node->product);
    }
    const std::string expected = expectedProduct();
    for (const auto& [node, product] : offline) {
        const std::optional<PRODUCTINFO> answer = KX_getProductInfo(product.host, clusterPortOf(product), std::chrono::seconds(2));
        const bool online = answer && !expected.empty() && answer->product == expected;
        if (online) {
            const ALLSCHEDULERLOCKS locks;
            node->online = true;
            node->online_since = std::time(nullptr);
        }
        if (online != force) KXLOG(LOG_LEVEL_SERVER, online ? "Cluster Node %s is now online" : "Cluster Node %s has gone offline", product.node_name.c_str());
    }
    last_slave_offline_check = std::time(nullptr);
    wakeSchedulers();
}

}  // namespace

void KXFetchAndUpdateSlaveList(bool force)
{
    static std::mutex reloading;               // the last change of the configuration is the one that stays
    static bool started = false;               // the start makes the first list
    const std::lock_guard one_at_a_time(reloading);
    started = started || force;
    if (!started) return;
    std::vector<PRODUCTINFO> entries = readConfiguredNodes();
    for (PRODUCTINFO& entry : entries) loadPool(entry);
    const SYSTEMSETTINGS settings = KXGetSystemSettings().value_or(SYSTEMSETTINGS());
    bool added = false;
    {
        const ALLSCHEDULERLOCKS locks;
        std::list<std::shared_ptr<CLUSTERNODE>> before;
        before.swap(slave_list);
        for (PRODUCTINFO& entry : entries) {
            if (isLocal(entry)) {
                setLocal(std::move(entry));
                continue;
            }
            const auto known = std::ranges::find_if(before, [&](const auto& node) { return node->product.host == entry.host && node->product.port == entry.port; });
            const auto node = known == before.end() ? std::make_shared<CLUSTERNODE>() : *known;
            added = added || known == before.end();
            node->online = !force && (node->online || entry.node_flags & NODE_STARTS_ONLINE);
            node->product = std::move(entry);
            setLimits(*node);
            slave_list.push_back(node);
        }
        slave_list.sort([](const auto& a, const auto& b) { return static_cast<int>(a->product.speed + 0.5) > static_cast<int>(b->product.speed + 0.5); });
        const unsigned most = 2 * KX_numberOfCPUS();
        local_server.image.limit = local_server.asset.limit = std::min(settings.image_slots, most);
        local_server.render.limit = std::min(settings.render_slots, most);
    }
    if (added) threadpoolExecute([force](ABORTFLAG&) { probe(force); });
    else probeOfflineClusterNodes(force);
    wakeSchedulers();
}

void probeOfflineClusterNodes(bool force)
{
    const std::int64_t now = std::time(nullptr);
    if (!force && now - last_slave_offline_check < 120) return;
    {
        const ALLSCHEDULERLOCKS locks;
        if (std::ranges::none_of(slave_list, [](const auto& node) { return !node->online; })) return;
    }
    last_slave_offline_check = now;
    threadpoolExecute([force](ABORTFLAG&) { probe(force); });
}
