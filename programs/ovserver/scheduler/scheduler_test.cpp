/*
 * Checks which machine gets a waiting job, with render nodes that exist only as entries in
 * slave_list and a submit call that just notes who was asked. The tests queue a job, run one pass
 * of KXScheduleNextJob and look at what was taken. Slots on such nodes stay occupied until the
 * test frees them, since no work is done there. The server, the node list and the calls are
 * globals, so a test initialises the scheduler first and clears the nodes and calls at its end.
 */
#include "programs/ovserver/scheduler/scheduler.h"

#include "tests/support/render_fixture.h"
#include "tests/support/sanitizer.h"

#include <thread>

class Scheduler : public Installation {};

// Render nodes that only say which jobs they got.
TEST_F(Scheduler, asksMachinesInOrder)
{
    KXInitialiseJobScheduler();
    std::string taken;
    bool fast_refuses = false;
    // A refusal leaves `taken` as it was. The scheduler then waits a second, sets the job back to
    // waiting, frees the slot and asks the next machine.
    cluster_calls.submit = [&](const std::shared_ptr<CLUSTERNODE>& node, const KXJOB&, ABORTFLAG&) {
        if (fast_refuses && node->product.node_name == "fast") return false;
        taken = node->product.node_name;
        return true;
    };
    const KXKEY_ELEMENT poster = pagesetups.at("contone"), banner = pagesetups.at("levels");
    const auto node = [&](const char* name, KXKEY_ELEMENT only) {
        const auto made = std::make_shared<CLUSTERNODE>();
        made->product.node_name = name;
        made->product.node_flags = NODE_ENABLED | NODE_IMAGE;
        if (only.isSet()) {
            // A set pool key makes the scheduler compare a job's page set-up with the members;
            // without one a node takes them all.
            made->product.pool_key = KXKEY_ELEMENT{1, 1};
            made->product.members = {{.key = only}};
        }
        made->online = true;
        // The limit, not the number of slots, decides when a node is full: going beyond it is for
        // the local server alone.
        made->image.slots.resize(4);
        slave_list.push_back(made);
        return made;
    };
    const auto fast = node("fast", {}), slow = node("slow", {}), banners = node("banners", banner);
    fast->image.limit = slow->image.limit = 1;
    local_server.product.node_flags = NODE_ENABLED | NODE_LOCAL_LAST;  // it takes no image jobs itself

    unsigned id = 0;
    // Makes one scheduling pass for a new job and tells which node took it, or an empty string.
    // The ids count from 1, and the calls that free slots below rely on that.
    const auto next = [&](KXKEY_ELEMENT pagesetup, KXQUEUE queue = QUEUE_IMAGE) {
        taken.clear();
        KXJobAddToQueue(
            {.name = "job", .id = ++id, .status = JOBSTATUS_WAITING, .queue = queue, .pagesetup_key = pagesetup});
        KXScheduleNextJob(queue);
        return taken;
    };
    EXPECT_EQ(next(poster), "fast");
    EXPECT_EQ(next(poster), "slow") << "fast has one slot";
    EXPECT_EQ(next(poster), "") << "the third node takes only its own page set-ups";
    EXPECT_EQ(KXJobFindByJobIDReadonly(id)->status, JOBSTATUS_WAITING);
    const unsigned waiting = id;
    EXPECT_EQ(next(banner), "banners") << "the job before it holds up no other";
    // Left in the queue, this job could take the slots that are freed next.
    KXJobRemove(waiting);
    removeJobFromNode(*fast, QUEUE_IMAGE, 1);
    removeJobFromNode(*slow, QUEUE_IMAGE, 2);
    fast_refuses = true;
    EXPECT_EQ(next(poster), "slow");
    // The slot reserved before the refusal must have been given back.
    EXPECT_EQ(fast->image.running, 0u);
    slow->online = false;
    removeJobFromNode(*slow, QUEUE_IMAGE, id);
    fast_refuses = false;
    EXPECT_EQ(next(poster), "fast");
    // Neither the nodes nor the local server have NODE_RENDER among their flags here.
    EXPECT_EQ(next(poster, QUEUE_RENDER), "") << "no node renders";
    EXPECT_FALSE(hasMachineFor(*KXJobFindByJobIDReadonly(id)));

    // What the fast node can't do, the slow one tries, and nobody after it. Without another one the fast node tries
    // again.
    slow->online = true;
    // Frees whatever the two still hold; an id that a node doesn't have is passed over.
    for (const auto& machine : {fast, slow})
        for (unsigned taken_by = 1; taken_by <= id; ++taken_by) removeJobFromNode(*machine, QUEUE_IMAGE, taken_by);
    EXPECT_EQ(next(poster), "fast");
    const KXJOB hard = *KXJobFindByJobIDReadonly(id);
    removeJobFromNode(*fast, QUEUE_IMAGE, id);
    // Queues the same job under the same id, because the scheduler remembers a failed try by the
    // job's id.
    const auto again = [&] {
        taken.clear();
        KXJobSetStatus(id, JOBSTATUS_WAITING);
        KXScheduleNextJob(QUEUE_IMAGE);
        return taken;
    };
    slow->online = false;
    // This records fast as the first to fail. Slow is offline and the third node doesn't take this
    // page set-up, so the next pass falls back on fast.
    EXPECT_EQ(tryJobElsewhere(*fast, hard), OTHERS::ARE_NONE);
    EXPECT_EQ(again(), "fast");
    removeJobFromNode(*fast, QUEUE_IMAGE, id);
    slow->online = true;
    EXPECT_EQ(tryJobElsewhere(*fast, hard), OTHERS::CAN_TRY);
    EXPECT_EQ(again(), "slow");
    // The record still names fast, so a failure on a second node ends the search.
    EXPECT_EQ(tryJobElsewhere(*slow, hard), OTHERS::HAVE_TRIED);
    slave_list.clear();
    cluster_calls = {};
}

TEST_F(Scheduler, letsSlowDocumentsHoldUpNobody)
{
    using namespace std::chrono_literals;
    // Also gives the local server back its image and render flags, which the test above replaces.
    KXInitialiseJobScheduler();
    const auto node = std::make_shared<CLUSTERNODE>();
    node->product.node_flags = NODE_ENABLED | NODE_IMAGE | NODE_RENDER;
    for (SLAVESLOTS* const slots : {&node->image, &node->render}) slots->slots.resize(slots->limit = 1);
    slave_list.push_back(node);
    cluster_calls.submit = [](const auto&, const KXJOB&, ABORTFLAG&) { return true; };
    for (const auto& [queue, table] : {std::pair<KXQUEUE, SLAVESLOTS&>{QUEUE_IMAGE, local_server.image},
                                       std::pair<KXQUEUE, SLAVESLOTS&>{QUEUE_RENDER, local_server.render}}) {
        ASSERT_GE(table.slots.size(), 2u);
        // The server is now full by its limit, so one more job can begin there only because the
        // page in slot 0 is slow.
        table.limit = table.running = 1;
        table.slots[0].job_id = 1000;
        table.slots[0].sender = "10.0.0.1";
        // Sets how long the page in slot 0 has been in work, queues one job and tells whether any
        // machine took it. Ages are set back instead of waited for.
        const auto takesOneMore = [&, queue = queue, &table = table](const char* sender, std::chrono::seconds age) {
            table.slots[0].begun = std::chrono::steady_clock::now() - age;
            KXJobAddToQueue({.name = "job", .id = 1, .status = JOBSTATUS_WAITING, .queue = queue, .sender = sender});
            const bool taken = KXScheduleNextJob(queue) == 1;
            const auto running = [&] {
                const std::lock_guard lock(jobschedulerLock(queue));
                return table.running;
            };
            // A thread of the pool frees the slot, so the count is read under the lock. Waiting up
            // to 5 seconds brings it back to 1 for the next check.
            for (int i = 0; i < 500 && running() > 1; ++i)  // the job has no pages, and fails
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
            KXJobRemove(1);
            return taken;
        };
        // For a sender with a page in work here, another counts as slow after 60 seconds; for a
        // new sender, after one.
        EXPECT_FALSE(takesOneMore("10.0.0.1", 5s)) << queue;
        if (!has_sanitizer) {  // else the process is too large for that
            EXPECT_TRUE(takesOneMore("10.0.0.1", 2min)) << queue;
        }
        EXPECT_FALSE(takesOneMore("10.0.0.2", 0s)) << queue;
        EXPECT_TRUE(takesOneMore("10.0.0.2", 5s)) << "somebody else's job in queue " << queue;
        node->online = true;
        EXPECT_TRUE(takesOneMore("10.0.0.2", 5s));
        // A server at its limit is asked last, so the node gets the job. Nothing frees that slot,
        // and the count stays 1.
        EXPECT_EQ((queue == QUEUE_IMAGE ? node->image : node->render).running, 1u)
            << "first a node that has nothing to do";
        node->online = false;

        // What thousands of jobs take that have just begun, no machine has.
        const std::size_t usual = table.slots.size();
        table.slots.resize(20'000);
        const auto now = std::chrono::steady_clock::now();
        // `running` stays 1, so the limit doesn't refuse the job: 10,000 slow pages raise it to
        // 10,001. They are also younger than 10 seconds, and memory for 10,001 drawings at 1 GiB
        // apiece is asked for.
        for (std::size_t i = 1; i < 10'000; ++i) table.slots[i].job_id = 1000, table.slots[i].begun = now - 5s;
        EXPECT_FALSE(takesOneMore("10.0.0.3", 5s)) << "from many senders in queue " << queue;
        table.slots.resize(usual);
        for (JOBSLOT& slot : table.slots) slot.job_id = 0;
        table.running = 0;
    }
    slave_list.clear();
    cluster_calls = {};
}
