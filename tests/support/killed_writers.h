/*
 * Checks that finished changes survive a SIGKILL. A forked child opens the store, makes changes
 * without end and reports them through a pipe; the parent kills it after a random pause, opens the
 * store itself and compares what is there with what was reported. The base class does the killing
 * and the bookkeeping, while the derived classes say how to write a thing and how to read its
 * state back. The states are carried from one run() to the next, so later kills also test what
 * earlier ones left.
 */
#pragma once
// For tests and benchmarks: a process changes items or jobs and tells each change before and after its call. It is
// killed at any moment; what it told as done must be there afterwards, and whole. Run in an installation directory with
// nothing open.

#include "kxlib/jobs/jobs.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/usergui.h"

#include <algorithm>
#include <csignal>
#include <map>
#include <random>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

// Each thing that is written has an id and a state: a number above 0, or `gone`.
class KILLEDWRITER {
public:
    virtual ~KILLEDWRITER() = default;

    std::string run()  // one kill. What was lost, else an empty text
    {
        const std::optional<CHANGE> interrupted = writeUntilKilled();
        if (!interrupted) return "the writer failed";
        if (!open()) return "it doesn't open";
        std::string lost;
        for (auto& [id, told] : states_) {
            const int is = stateOf(id);
            // The change that was under way may have happened or not: if 5 was reported as done
            // and 6 as begun, both 5 and 6 are right, and anything else is a loss.
            if (is != told && !(id == interrupted->id && is == interrupted->state))
                lost +=
                    std::to_string(id) + " is in state " + std::to_string(is) + ", not " + std::to_string(told) + "\n";
            // What was found is the starting point of the next run, so the same loss isn't
            // reported again.
            told = is;
        }
        close();
        return lost;
    }
    int stored() const
    {
        return static_cast<int>(std::ranges::count_if(states_, [](const auto& known) { return known.second != gone; }));
    }

protected:
    static constexpr int gone = 0, not_whole = -1;
    virtual bool open() = 0;
    virtual void close() = 0;
    virtual int stateOf(int id) = 0;
    virtual void write(int round) = 0;  // in the process that is killed, with rounds from 1

    template <class Call> void change(int id, int state, Call call)  // call() answers 0
    {
        // The first report tells the parent which change may be half done, the second that it must
        // last. A failed call exits with 1, which run() reports as a failed writer.
        tell({id, state, false});
        if (call() != 0) ::_exit(1);
        tell({id, state, true});
    }
    // Deleted ids stay in the map and so aren't given out again. In the child the map is the copy
    // from the fork and doesn't grow, which is why write() adds its round.
    int unusedId() const { return states_.empty() ? 1 : states_.rbegin()->first + 1; }

private:
    struct CHANGE {
        int id = 0, state = gone, done = false;
    };

    void tell(const CHANGE& change) const
    {
        // A record this small goes into a pipe whole or not at all, so the kill can't leave half
        // of one.
        if (::write(pipe_[1], &change, sizeof change) != sizeof change) ::_exit(1);
    }
    std::optional<CHANGE> writeUntilKilled()  // the change that it was at
    {
        if (::pipe(pipe_) != 0) return std::nullopt;
        const pid_t child = ::fork();
        if (child == 0) {
            if (!open()) ::_exit(1);
            for (int round = 1;; ++round) write(round);
        }
        ::close(pipe_[1]);
        CHANGE last;
        const auto listen = [&] {
            if (::read(pipe_[0], &last, sizeof last) != sizeof last) return false;
            // An id that was announced but not finished is entered as gone, so that run() looks at
            // it too.
            states_.try_emplace(last.id, gone);
            if (last.done) states_[last.id] = last.state;
            return true;
        };
        // Waits for the first finished change, so that the time for opening doesn't count towards
        // the pause. If the child ends early, the pipe ends and so does the loop.
        while (listen() && !last.done) {}  // it works
        ::usleep(std::uniform_int_distribution<unsigned>(0, 15000)(random_));
        int status = 0;
        if (child > 0) ::kill(child, SIGKILL);
        // Reports sent before the kill are still in the pipe and count. At its end read() leaves
        // `last` alone, so it holds the final report.
        while (listen()) {}
        if (child > 0) ::waitpid(child, &status, 0);
        ::close(pipe_[0]);
        return WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL ? std::optional(last) : std::nullopt;
    }

    int pipe_[2] = {};
    std::map<int, int> states_;
    // The fixed seed repeats the same pauses in every program run, though where the kill lands
    // still depends on timing.
    std::mt19937 random_{4711};
};

class KILLEDITEMWRITER : public KILLEDWRITER {
    static KXKEYTO<TYPE_USERGUI> keyOf(int id) { return KXKEY_ELEMENT{static_cast<unsigned>(id), 1}; }
    static USERGUI content(int state)
    {
        // The state determines the whole content: state 6 has a title of 5982 % 5000 = 982 times
        // 'g' and one gadget.
        USERGUI item{.title =
                         std::string(static_cast<std::size_t>(state * 997 % 5000), static_cast<char>('a' + state % 26)),
                     .version = state};
        item.gadgets.resize(static_cast<std::size_t>(state % 5));
        return item;
    }
    bool open() override { return KXInitDB("lib/defaultkx", KXDB_OWNER, {}) == 0; }
    void close() override { KXCloseDB(); }
    int stateOf(int id) override
    {
        if (!KXDBFileExists(keyOf(id), TYPE_USERGUI)) return gone;
        const auto item = KXGetDBFileUsingKey(keyOf(id));
        // The stored version says which content to expect; a new version with an old title, or an
        // item that can't be read, isn't whole.
        return item && *item == content(item->version) ? item->version : not_whole;
    }
    void write(int round) override
    {
        const int id = unusedId() + round;
        change(id, round, [&] { return KXPutNewDBFileWithKey("item", content(round), keyOf(id)); });
        change(id, round + 1, [&] { return KXPutDBFileUsingKey(keyOf(id), content(round + 1)); });
        // In round 3 this deletes the item of round 2, which was complete by then.
        if (round % 3 == 0) change(id - 1, gone, [&] { return KXDeleteDBFileUsingKey(keyOf(id - 1), TYPE_USERGUI); });
    }
};

class KILLEDJOBWRITER : public KILLEDWRITER {
    enum { ADDED = 1, UPDATED, MOVED };
    static std::vector<RIPJOBPAGE> pagesOf(int id, bool updated)  // some jobs share their profile
    {
        // Jobs 8 to 11 are added with bytes of 2 and updated to 3, which is also what jobs 12 to
        // 15 are added with.
        return {{.icc_profile = std::vector<unsigned char>(20000, static_cast<unsigned char>(id / 4 + updated))}};
    }
    bool open() override { return KXInitialiseJobQueue({}) == 0; }
    void close() override { KXShutdownJobQueue(); }
    int stateOf(int id) override
    {
        const auto job = KXJobFindByJobIDReadonly(static_cast<unsigned>(id));
        if (!job) return gone;
        const bool updated = job->name == "updated";
        // it was active
        if (job->status != JOBSTATUS_WAITING || job->input_pages != pagesOf(id, updated)) return not_whole;
        // The name tells whether the update happened, and for an updated job the queue tells
        // whether it has moved on.
        return !updated ? ADDED : job->queue == QUEUE_IMAGE ? UPDATED : MOVED;
    }
    void write(int round) override
    {
        const int id = unusedId() + round;
        KXJOB job{.name = "added", .id = static_cast<unsigned>(id), .status = JOBSTATUS_ACTIVE, .queue = QUEUE_IMAGE};
        job.input_pages = pagesOf(id, false);
        change(id, ADDED, [&] { return KXJobAddToQueue(job); });
        // Name and pages change in one call; if just one of them were saved, stateOf() would find
        // the job not whole.
        const auto update = [id](KXJOB& added) {
            added.name = "updated";
            added.input_pages = pagesOf(id, true);
        };
        change(id, UPDATED, [&] { return KXJobUpdate(job.id, update); });
        change(id, MOVED, [&] { return KXJobPushNextQueue(job.id); });
        if (round % 3 == 0) change(id - 1, gone, [&] { return KXJobRemove(job.id - 1); });
    }
};
