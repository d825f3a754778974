// The list of render nodes.
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/packet.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/device_time.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/cluster/cluster.h"
#include "programs/ovserver/scheduler/scheduler.h"
#include "shared/daemon/discovery.h"
#include "shared/daemon/rpc_service.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace {

constexpr const char* configuration = "SlaveConfig";

std::string expectedProduct()
{
    const std::optional<OEMINFO> info = KXGetOEMInfo();
    return info ? info->product + " Cluster Node" : std::string();
}

bool isLocal(const PRODUCTINFO& entry) { return entry.host == "localhost"; }

// The stored entries, without those that are another product. One without a product was entered by hand.
std::vector<PRODUCTINFO> readConfiguredNodes()
{
    if (KXGetFirstDBFileId(TYPE_PRODUCTINFO) == 0)
        KXPutNewDBFile<TYPE_PRODUCTINFO>(
            configuration,
            {{.host = "localhost", .node_flags = NODE_ENABLED | NODE_IMAGE | NODE_RENDER | NODE_STARTS_ONLINE}});
    const int id = KXDBFindIdFromName(TYPE_PRODUCTINFO, configuration);
    std::vector<PRODUCTINFO> entries = KXGetDBFileUsingId<TYPE_PRODUCTINFO>(id).value_or(std::vector<PRODUCTINFO>());
    const std::string expected = expectedProduct();
    if (expected.empty()) return entries;
    const auto isForeign = [&](const PRODUCTINFO& entry) {
        if (isLocal(entry) || entry.product.empty() || entry.product == expected) return false;
        KXLOG(LOG_LEVEL_WARNING, "%s is taken off the list of nodes: it is a %s, and no %s", entry.host.c_str(),
              entry.product.c_str(), expected.c_str());
        return true;
    };
    if (std::erase_if(entries, isForeign) > 0) KXPutDBFileUsingId<TYPE_PRODUCTINFO>(id, entries);
    return entries;
}

// What the entry leaves out, the node has said itself.
void complete(PRODUCTINFO& entry, const std::optional<PRODUCTINFO>& answer)
{
    if (!answer) return;
    if (entry.node_name.empty()) entry.node_name = answer->node_name;
    if (entry.cpus == 0) entry.cpus = answer->cpus;
    if (entry.speed <= 0) entry.speed = answer->speed;
    if (entry.image_limit == 0) entry.image_limit = answer->image_limit;
    if (entry.render_limit == 0) entry.render_limit = answer->render_limit;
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

void setLimits(CLUSTERNODE& node)
{
    const unsigned most = 2 * std::clamp(node.product.cpus, 1u, 4096u);
    const struct {
        SLAVESLOTS& table;
        unsigned limit;
    } kinds[] = {{node.image, node.product.image_limit},
                 {node.render, node.product.render_limit},
                 {node.asset, node.product.asset_limit}};
    for (const auto& [table, limit] : kinds) {
        if (table.slots.size() < most) table.slots.resize(most);  // jobs hold those that are there, which stay in place
        table.limit = std::clamp(limit, 1u, most);
    }
}

void setLocal(PRODUCTINFO entry)
{
    entry.node_flags |= NODE_ENABLED | NODE_ASSET;
    if (entry.node_name.empty()) entry.node_name = entry.host;
    local_server.product = std::move(entry);
}

void sortBySpeed()
{
    slave_list.sort([](const auto& a, const auto& b) {
        return std::floor(a->product.speed + 0.5) > std::floor(b->product.speed + 0.5);
    });
}

constexpr std::chrono::seconds between_rounds(30), longest_answer(2);

// Empty: it is a node that prints as this server does.
std::string whyNoNode(const PRODUCTINFO& answer)
{
    if (answer.product != expectedProduct()) return "it is a " + answer.product + ", and no node";
    if (answer.version != exactVersion()) return "it was built from other sources than this server";
    return {};
}

// Under all locks. It may have been mended since it was last here.
void beginAnew(CLUSTERNODE& node)
{
    node.lacks.clear();
    node.failures.clear();
    node.trouble.clear();
    node.image.closed_until = node.render.closed_until = {};
}

// At the start those are logged that don't answer, later those that come and go.
void askNode(CLUSTERNODE& node, const PRODUCTINFO& entry, bool at_start)
{
    const auto asked = std::chrono::steady_clock::now();
    std::optional<PRODUCTINFO> answer;
    for (int times = 0; !answer && times < 2; ++times)  // a datagram may get lost
        answer = KX_getProductInfo(entry.host, clusterPortOf(entry), longest_answer);
    const std::string fault = answer ? whyNoNode(*answer) : "";
    const bool is_node = answer && fault.empty();
    bool was_online = false, is_news = false;
    {
        const ALLSCHEDULERLOCKS locks;
        // Those who have given it a job notice by themselves that it has gone, and it may have come back meanwhile.
        if (!answer && (node.image.running + node.render.running > 0 || node.last_answer > asked)) return;
        was_online = std::exchange(node.online, is_node);
        is_news = node.trouble != fault;
        if (answer) node.last_answer = std::chrono::steady_clock::now();
        if (is_node) {
            if (!was_online || node.answer->broadcast_id != answer->broadcast_id) beginAnew(node);
            node.answer = answer;
            complete(node.product, answer);
            setLimits(node);
            sortBySpeed();
        } else {
            node.trouble = fault;
        }
    }
    const char* const name = nodeNameOf(entry).c_str();
    if (!fault.empty()) {
        if (is_news) KXLOG(LOG_LEVEL_WARNING, "Cluster Node %s gets no jobs: %s", name, fault.c_str());
    } else if (!is_node) {
        if (was_online || at_start) KXLOG(LOG_LEVEL_SERVER, "Cluster Node %s has gone offline", name);
    } else if (!was_online) {
        if (!at_start) KXLOG(LOG_LEVEL_SERVER, "Cluster Node %s is now online", name);
        KXJOBNotifyQueueListeners();
    }
}

// Each in a task of its own: a node that is there doesn't wait for those that aren't.
void askNodes(bool at_start)
{
    const ALLSCHEDULERLOCKS locks;
    for (const auto& node : slave_list)
        threadpoolExecute([node, entry = node->product, at_start](ABORTFLAG&) { askNode(*node, entry, at_start); });
}

// Under all locks. Nodes that were listed before keep their slots and what is known of them.
void listNodes(std::vector<PRODUCTINFO> entries, bool all_offline)
{
    const std::list<std::shared_ptr<CLUSTERNODE>> before = std::exchange(slave_list, {});
    for (PRODUCTINFO& entry : entries) {
        if (isLocal(entry)) {
            setLocal(std::move(entry));
            continue;
        }
        const auto known = std::ranges::find_if(before, [&](const auto& node) {
            return node->product.host == entry.host && node->product.port == entry.port;
        });
        const auto node = known == before.end() ? std::make_shared<CLUSTERNODE>() : *known;
        node->online = !all_offline && node->online;
        node->product = std::move(entry);
        complete(node->product, node->answer);
        setLimits(*node);
        slave_list.push_back(node);
    }
    sortBySpeed();
}

std::string countOf(unsigned jobs, const char* step)
{
    return jobs == 0 ? "" : std::to_string(jobs) + (jobs == 1 ? " job " : " jobs ") + step;
}

// In a few words. Under all locks.
std::string stateOf(const CLUSTERNODE& node)
{
    const unsigned flags = node.product.node_flags;
    if (!(flags & NODE_ENABLED)) return "switched off in the list of nodes";
    if (!(flags & (NODE_IMAGE | NODE_RENDER)))
        return "takes no jobs: neither imaging nor rendering is allowed, or its pool is gone";
    if (!node.online) return node.trouble.empty() ? "offline" : "gets no jobs: " + node.trouble;
    std::string state;
    const auto add = [&](const std::string& text, const char* between = ", ") {
        if (!text.empty()) state += (state.empty() ? "" : between) + text;
    };
    add(countOf(node.image.running, "in imaging"));
    add(countOf(node.render.running, "in rendering"));
    if (state.empty()) state = "idle";
    if (!node.trouble.empty()) add(node.trouble, "; ");
    std::set<std::string> missing;
    for (const auto& [jobs, what] : node.lacks) missing.insert(what);
    for (const std::string& what : missing) add("gets no jobs that need " + what, "; ");
    return state;
}

}  // namespace

void KXFetchAndUpdateSlaveList(bool force)
{
    static std::mutex reloading;  // the last change of the configuration is the one that stays
    static bool started = false;  // the start makes the first list
    const std::lock_guard one_at_a_time(reloading);
    started = started || force;
    if (!started) return;
    std::vector<PRODUCTINFO> entries = readConfiguredNodes();
    for (PRODUCTINFO& entry : entries) loadPool(entry);
    const SYSTEMSETTINGS settings = KXGetSystemSettings().value_or(SYSTEMSETTINGS());
    {
        const ALLSCHEDULERLOCKS locks;
        listNodes(std::move(entries), force);
        setLocalLimits(settings);
    }
    askNodes(force);  // who has just changed the list shouldn't wait for the next round
    KXJOBNotifyQueueListeners();
}

void watchClusterNodes(const ABORTFLAG& abort)
{
    while (!KX_sleepCancelAllowed(deviceTime(between_rounds), &abort)) askNodes(false);
}

std::vector<PRODUCTINFO> clusterNodes()
{
    const ALLSCHEDULERLOCKS locks;
    std::vector<PRODUCTINFO> nodes;
    for (const auto& node : slave_list) {
        nodes.push_back(node->product);
        nodes.back().node_name = nodeNameOf(node->product);
        nodes.back().node_state = stateOf(*node);
    }
    return nodes;
}

unsigned clusterPortOf(const PRODUCTINFO& node) { return node.port ? node.port : clusterPort(); }
const std::string& nodeNameOf(const PRODUCTINFO& node) { return node.node_name.empty() ? node.host : node.node_name; }
