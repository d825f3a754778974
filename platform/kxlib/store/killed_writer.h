/*
 * Forks a child that adds, changes and deletes items without end, kills it after a random delay
 * and compares the store with the child's reports. These are fixed-size records in a pipe: the
 * parent keeps the finished ones as a map of id to value and remembers the one still open. The
 * value is the item's version and also determines its other content, so one reading shows which
 * change survived and whether it is complete.
 */
#pragma once
// For test and benchmark: a process changes items and tells each change before and after its call. It is killed at any
// moment; what it told as done must be in the store, and whole.

#include "kxlib/store/store.h"
#include "kxlib/usergui/usergui.h"

#include <csignal>
#include <map>
#include <random>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

class KILLEDWRITER {
public:
    // In an installation directory, with no store open. Gives what was lost, else an empty text.
    std::string run()
    {
        int pipe[2];
        if (::pipe(pipe) != 0) return "no pipe";
        const pid_t child = ::fork();
        if (child == 0) write(pipe[1]);
        ::close(pipe[1]);
        CHANGE told, interrupted;
        const auto listen = [&] {
            if (::read(pipe[0], &told, sizeof told) != sizeof told) return false;
            if (told.done) items_[told.id] = told.value;
            interrupted = told.done ? CHANGE{} : told;
            return true;
        };
        listen();                                      // it works
        ::usleep(std::uniform_int_distribution<unsigned>(0, 15000)(random_));
        ::kill(child, SIGKILL);
        // Reports sent before the kill are still in the pipe. The loop ends because the parent has
        // closed its own write end, so the child's death leaves no writer.
        while (listen()) {}
        ::waitpid(child, nullptr, 0);
        ::close(pipe[0]);

        if (KXInitDB("lib/defaultkx", KXDB_OWNER, {}) != 0) return "the store doesn't open";
        std::string lost;
        for (auto& [id, value] : items_) {
            const auto item = KXPeekDBFile<TYPE_USERGUI>(id);
            const int is = item ? item->version : 0;
            // With 7 told as done and 8 announced, both 7 and 8 pass. An item that is gone counts
            // as 0.
            if (is != value && !(id == interrupted.id && is == interrupted.value))
                lost += "item " + std::to_string(id) + " is " + std::to_string(is) + ", not " + std::to_string(value) + "\n";
            if (item && !(*item == content(is))) lost += "item " + std::to_string(id) + " is not whole\n";
            // The next run on this object starts from what the store holds now, so a loss is not
            // reported twice.
            value = is;
        }
        KXCloseDB();
        return lost;
    }
    std::size_t items() const { return items_.size(); }

private:
    struct CHANGE { int id = 0, value = 0; bool done = false; };   // value 0: the item is deleted

    // Value 8 gives a title of 7976 % 5000 = 2976 times 'i', and 3 gadgets.
    static USERGUI content(int value)
    {
        USERGUI item{.title = std::string(static_cast<std::size_t>(value * 997 % 5000), static_cast<char>('a' + value % 26)), .version = value};
        item.gadgets.resize(static_cast<std::size_t>(value % 5));
        return item;
    }
    [[noreturn]] static void write(int to)
    {
        const auto tell = [to](CHANGE change) {
            if (::write(to, &change, sizeof change) != sizeof change) ::_exit(1);
        };
        if (KXInitDB("lib/defaultkx", KXDB_OWNER, {}) != 0) ::_exit(1);
        // The round of value 3 adds an item with 3, changes it to 4 and deletes the item of the
        // round before, which held 2. An addition can only be told afterwards, as its id is not
        // known earlier.
        for (int value = 1, before = 0;; value += 2) {
            const auto added = KXPutNewDBFile<TYPE_USERGUI>("item", content(value));
            if (!added) ::_exit(1);
            tell({added->id, value, true});
            tell({added->id, value + 1, false});
            KXPutDBFileUsingId<TYPE_USERGUI>(added->id, content(value + 1));
            tell({added->id, value + 1, true});
            if (before && value % 3 == 0) {
                tell({before, 0, false});
                KXDeleteDBFile(before);
                tell({before, 0, true});
            }
            before = added->id;
        }
    }

    std::map<int, int> items_;
    std::mt19937 random_{4711};
};
