/*
 * Turns inotify events and changes of the mount table into plain answers about one folder tree.
 * wait() drives the rest: it polls both descriptors, lets read() empty the event queue, and calls
 * watch() again when the folder has come back or been replaced. read() keeps two maps in step with
 * the events: watched_ leads from a watch descriptor to the folder's present path, and writers_
 * holds what writerOf() answers. A folder without an entry in watched_ counts as lost, so stale
 * entries have to go.
 */
#include "kxapp/folderwatch.h"

#include "kxlib/log/log.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <sys/inotify.h>
#include <unistd.h>

namespace {

using std::chrono::steady_clock;
constexpr auto latency = std::chrono::seconds(2);
constexpr std::uint32_t events = IN_CREATE | IN_MODIFY | IN_CLOSE_WRITE | IN_MOVED_FROM | IN_MOVED_TO | IN_DELETE |
                                 IN_ATTRIB | IN_DELETE_SELF | IN_MOVE_SELF | IN_ONLYDIR;

std::chrono::milliseconds untilThen(steady_clock::time_point then)
{
    // Rounded up: with 0.4 ms left, rounding down would give 0 and wait() would spin until the
    // time is reached.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(then - steady_clock::now());
    return std::max(left, std::chrono::milliseconds(0));
}

}  // namespace

std::unique_ptr<FolderWatch> FolderWatch::open(const std::string& folder)
{
    const int descriptor = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    if (descriptor < 0) {
        KXLOG(LOG_LEVEL_WARNING, "Cannot watch folders: %s", std::strerror(errno));
        return nullptr;
    }
    std::unique_ptr<FolderWatch> made(new FolderWatch(folder, descriptor));
    // A folder that doesn't exist yet is no failure, since wait() sets the watch once it is there.
    return made->watch(folder) || errno == ENOENT ? std::move(made) : nullptr;
}

// A change of the mount table makes its file ready; nothing needs to be read.
FolderWatch::FolderWatch(std::string folder, int descriptor)
    : folder_(std::move(folder)), descriptor_(descriptor), mounts_(::open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC))
{
}

FolderWatch::WRITER FolderWatch::writerOf(const std::string& path) const
{
    const auto writer = writers_.find(path);
    return writer == writers_.end() ? UNKNOWN : writer->second;
}

bool FolderWatch::isReplaced()
{
    // inotify gives the same number again for a folder it already watches, so an unknown number
    // means another folder at this path. A failure gives -1, which is never a key, and so also
    // counts as replaced.
    const int id = inotify_add_watch(descriptor_.get(), folder_.c_str(), events);
    return !watched_.contains(id);
}

bool FolderWatch::watch(const std::string& folder)
{
    const int id = inotify_add_watch(descriptor_.get(), folder.c_str(), events);
    if (id < 0) {
        if (errno != ENOENT)  // it has gone again
            KXLOG(LOG_LEVEL_WARNING, "Cannot watch folder %s: %s", folder.c_str(), std::strerror(errno));
        return false;
    }
    // A folder that was renamed keeps its number, so this overwrites the old path.
    watched_[id] = folder;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        std::error_code none;
        // Links are passed over, so the walk can't leave the tree or run in circles.
        if (entry->is_directory(none) && !entry->is_symlink(none) && !watch(entry->path().string()) && errno == ENOSPC)
            return false;
    }
    return true;
}

bool FolderWatch::read()
{
    alignas(inotify_event) char buffer[16 * 1024];
    bool any = false;
    // The descriptor doesn't block, so an empty queue ends the loop with -1.
    for (ssize_t size; (size = ::read(descriptor_.get(), buffer, sizeof buffer)) > 0;) {
        any = true;
        for (ssize_t at = 0; at < size;) {
            const auto& event = *reinterpret_cast<const inotify_event*>(buffer + at);
            // Events vary in length: the name "file" is padded to 16 bytes after a header of 16,
            // so the next event starts 32 bytes on.
            at += static_cast<ssize_t>(sizeof event + event.len);
            if (event.mask & IN_Q_OVERFLOW) {  // new subfolders and writers may have gone untold
                writers_.clear();
                watch(folder_);
            }
            const auto folder = watched_.find(event.wd);
            // The overflow event ends here too, as its watch descriptor is -1.
            if (folder == watched_.end()) continue;
            // The kernel has dropped this watch. Erasing the entry is what lets wait() notice that
            // the folder itself is lost.
            if (event.mask & IN_IGNORED) {
                watched_.erase(folder);
                continue;
            }
            // Files may lie in a new subfolder before its watch does, so it counts as a change of its own.
            if (event.mask & IN_ISDIR && event.mask & (IN_CREATE | IN_MOVED_TO))
                watch(folder->second + '/' + event.name);
            // One that was renamed inside the folder stands here under its new name already.
            else if (event.mask & IN_MOVE_SELF &&
                     inotify_add_watch(descriptor_.get(), folder->second.c_str(), events) != event.wd)
                inotify_rm_watch(descriptor_.get(), event.wd);
            if (event.len == 0 || event.mask & IN_ISDIR) continue;
            const std::string file = folder->second + '/' + event.name;
            // A rename from a to b erases a and enters b as CLOSED. A file that was only created
            // stays UNKNOWN.
            if (event.mask & IN_MODIFY) writers_[file] = WRITING;
            else if (event.mask & (IN_CLOSE_WRITE | IN_MOVED_TO)) writers_[file] = CLOSED;
            else if (event.mask & (IN_DELETE | IN_MOVED_FROM)) writers_.erase(file);
        }
    }
    return any;
}

bool FolderWatch::wait(std::chrono::milliseconds atMost, const ABORTFLAG* abort)
{
    // Adding a huge limit to the present time could overflow, so more than a day counts as
    // endless.
    const auto end = atMost > std::chrono::hours(24) ? steady_clock::time_point::max() : steady_clock::now() + atMost;
    for (;;) {
        // A folder that was deleted or moved away is watched again once it is back.
        std::error_code error;
        const bool lost =
            std::none_of(watched_.begin(), watched_.end(), [&](const auto& w) { return w.second == folder_; });
        if (lost && std::filesystem::is_directory(folder_, error)) changed_ = watch(folder_) || changed_;

        const auto now = steady_clock::now();
        if (abort && *abort) return false;
        // With an answer given at 10 s and a change at 10.5 s, the next answer comes at 12 s.
        // read() first takes in what arrived meanwhile, so one burst gives one answer.
        if (changed_ && now >= told_ + latency) {
            read();
            changed_ = false;
            told_ = steady_clock::now();
            return true;
        }
        if (now >= end) return false;
        auto until = changed_ ? std::min(end, told_ + latency) : end;
        // No event tells of a lost folder's return, so it is looked for every 2 seconds.
        if (lost) until = std::min(until, now + latency);
        const auto time = until == steady_clock::time_point::max() ? std::chrono::hours(24) : untilThen(until);
        if (changed_) {
            // Sleeps instead of polling, because events still queued would make each poll return
            // at once.
            if (KX_sleepCancelAllowed(time, abort)) return false;
        } else {
            std::array<pollfd, 2> descriptors{{{descriptor_.get(), POLLIN, 0}, {mounts_.get(), POLLPRI, 0}}};
            if (KXPoll(descriptors, time, abort) < 0) return false;
            changed_ = read();
            // Mounts elsewhere wake this too, so the folder itself is compared.
            if (descriptors[1].revents && isReplaced()) {
                // Without this the old folder's entry would hide that the path is lost if the new
                // watch fails.
                std::erase_if(watched_, [&](const auto& watched) { return watched.second == folder_; });
                changed_ = watch(folder_) || changed_;
            }
        }
    }
}
