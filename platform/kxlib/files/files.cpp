/*
 * Hands out numbers, makes scratch files with them, checks names and paths, measures disk space
 * and copies files. The numbers come from text files under "etc" that processes share by a lock,
 * and the scratch names are built on one of these sequences. The space functions combine what the
 * file system reports with the user's quota. Whether a file is in use is found out with a lease
 * and, on local disks, a lock. Several functions report failure through errno, so it has to be
 * read before another call changes it.
 */
#include "kxlib/files/files.h"

#include "kxlib/files/stream.h"
#include "kxlib/log/step.h"
#include "kxlib/log/log.h"
#include "kxlib/system/text.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <limits>
#include <linux/btrfs.h>
#include <linux/magic.h>
#include <mutex>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/quota.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// A file with the next free number as text. A process takes a hundred at a time.
class SEQUENCE {
public:
    explicit SEQUENCE(const char* path) : path_(path) {}

    // Both bounds start at 0, so the first call takes a block. The mutex covers the threads of
    // this process, the lock in `take` the other processes.
    unsigned next()
    {
        const std::lock_guard lock(mutex_);
        if (next_ == end_ && !take()) {
            // Without its file a number from the clock still differs from those of this process and most likely others.
            next_ = static_cast<unsigned>((::getpid() * 1009u + static_cast<unsigned>(std::time(nullptr)) * 100u) %
                                          highest) +
                    1;
            end_ = next_ + amount;
        }
        return next_++;
    }

private:
    static constexpr unsigned highest = 0x7fffffff, amount = 100;

    bool take()
    {
        std::error_code error;
        fs::create_directories(fs::path(path_).parent_path(), error);
        const UniqueFd file(::open(path_, O_RDWR | O_CREAT | O_CLOEXEC, 0660));
        // Waits until no other process holds the lock. It ends when `file` is closed on return,
        // after the new number is written.
        if (!file || ::flock(file.get(), LOCK_EX) != 0) {
            KXLOG(LOG_LEVEL_ERROR, "Cannot open sequence file %s: %s", path_, std::strerror(errno));
            return false;
        }
        char text[16] = {};
        // An empty file gives 1, and text that is no number gives 0, which becomes 1 below. From
        // "0000000301" this process gets 301 to 400 and leaves 401 in the file. Too near the
        // highest number, counting starts again at 1.
        unsigned long first = ::pread(file.get(), text, sizeof text - 1, 0) > 0 ? std::strtoul(text, nullptr, 10) : 1;
        if (first < 1 || first > highest - amount) first = 1;
        // One write of a fixed length: a kill leaves the old number or the new one.
        std::snprintf(text, sizeof text, "%010lu\n", first + amount);
        // After a power cut, too, the next number must be above those that stored jobs have.
        const bool written = ::pwrite(file.get(), text, 11, 0) == 11 && ::fdatasync(file.get()) == 0;
        if (!written) KXLOG(LOG_LEVEL_ERROR, "Cannot write sequence file %s: %s", path_, std::strerror(errno));
        next_ = static_cast<unsigned>(first);
        end_ = next_ + amount;
        return written;
    }

    // Just the pointer is kept, so the text must outlive the object; both sequences pass a
    // literal.
    const char* path_;
    std::mutex mutex_;
    unsigned next_ = 0, end_ = 0;
};

// `make` must fail with EEXIST when the path exists and leave the reason in errno. The base
// "prints/a:b" with ".tif" and the number 7 gives "prints/a_b_kxfile7.tif".
template <class Make> std::string makeScratch(const std::string& base, const std::string& extension, Make make)
{
    const std::size_t slash = base.rfind('/');
    const std::string folder = slash == std::string::npos ? "" : base.substr(0, slash + 1);
    const std::string name = nameForAnyDisk(base.substr(folder.size()));
    for (int tries = 0; tries < 100; ++tries) {
        const std::string end = SCRATCH_MARK + std::to_string(AllocateUniqueNumber()) + extension;
        // A name on disk may have 255 bytes. The base is what gets cut, since mark, number and
        // extension must stay whole: an end of 12 bytes leaves 243 for it.
        const std::string path = folder + cutText(name, end.size() < 255 ? 255 - end.size() : 0) + end;
        if (make(path)) return path;
        if (errno == ENOENT && !folder.empty()) {
            std::error_code error;
            fs::create_directories(folder, error);
            if (make(path)) return path;
        }
        // EEXIST takes the next number and tries again. Any other error would come back with each
        // name, so it ends the search. After a second `make` its errno is the one that counts.
        if (errno != EEXIST) {
            KXNoteWriteError(errno, folder);
            KXLOG(LOG_LEVEL_ERROR, "Cannot create scratch file %s: %s", path.c_str(), std::strerror(errno));
            return {};
        }
    }
    return {};
}

struct DISKQUOTA {  // of this user, in bytes
    // The largest signed number stands for no limit: it never lowers a minimum with the disk's own
    // figures, and it survives the casts to int64_t.
    std::uint64_t most = std::numeric_limits<std::int64_t>::max(), left = most;
};

DISKQUOTA quotaOn(const std::string& path)
{
    DISKQUOTA quota;
    struct dqblk of_user {};
    const UniqueFd place(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    // Any failure here, as on a disk without quotas, means no limit.
    if (::syscall(SYS_quotactl_fd, place.get(), QCMD(Q_GETQUOTA, USRQUOTA), ::geteuid(), &of_user) != 0) return quota;
    // The limit counts blocks of 1024 bytes, the usage bytes: 1000 blocks with 1000000 bytes used
    // leave 24000. The inner minimum keeps the unsigned difference from wrapping when more is used
    // than allowed. A limit of 0 is none.
    if (const std::uint64_t hard_limit = of_user.dqb_bhardlimit * QIF_DQBLKSIZE)
        quota = {.most = hard_limit, .left = hard_limit - std::min(hard_limit, std::uint64_t{of_user.dqb_curspace})};
    const auto end_of_grace = static_cast<std::time_t>(of_user.dqb_btime);  // 0: he is below his soft limit
    // Once the grace period is over, the soft limit binds like a hard one and nothing more can be
    // written.
    if (end_of_grace != 0 && end_of_grace <= std::time(nullptr)) quota.left = 0;
    return quota;
}

unsigned fileSystemOf(const std::string& path)  // 0: it can't be read
{
    struct statfs info;
    // The cast keeps the low 32 bits, in which the magic numbers are compared.
    return ::statfs(path.c_str(), &info) == 0 ? static_cast<unsigned>(info.f_type) : 0;
}

// Without the cast, bytes of UTF-8 letters could be negative and count as control characters.
bool isControl(char c) { return static_cast<unsigned char>(c) < 0x20 || c == 0x7f; }

}  // namespace

unsigned AllocateUniqueNumber()
{
    static SEQUENCE sequence("etc/mktmp.seq");
    return sequence.next();
}

unsigned AllocateJobNo()
{
    static SEQUENCE sequence("etc/jobid.seq");
    return sequence.next();
}

std::string GetScratchFile(const std::string& base, const std::string& extension)
{
    return makeScratch(base, extension, [](const std::string& path) {
        // O_EXCL gives the EEXIST that `makeScratch` relies on. The descriptor is closed at once
        // and an empty file stays, which holds the name.
        return bool(UniqueFd(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0660)));
    });
}

std::string GetScratchDirectory(const std::string& base, const std::string& extension)
{
    return makeScratch(base, extension, [](const std::string& path) { return ::mkdir(path.c_str(), 0770) == 0; });
}

std::string MakeValidFilename(const std::string& name)
{
    std::string valid = cutText(name, 200);
    for (char& c : valid)
        if (c == '/' || c == '\\' || isControl(c)) c = '_';
    if (valid.empty()) return "_";
    // Rules out "." and ".." as well as hidden files: "../x" becomes "_._x". Different names can
    // end up the same, as "a/b" and "a_b" do.
    if (valid[0] == '.') valid[0] = '_';
    return valid;
}

std::string nameForAnyDisk(std::string name)
{
    std::ranges::replace_if(
        name, [](char c) { return std::string_view("\"*:<>?|").find(c) != std::string_view::npos; }, '_');
    return name;
}

bool isPlainFileName(const std::string& name)
{
    return !name.empty() && name != "." && name != ".." &&
           std::none_of(name.begin(), name.end(), [](char c) { return c == '/' || c == '\\' || isControl(c); });
}

std::string addressAsFileName(const std::string& address)
{
    constexpr const char* allowed = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789.:-_%";
    // The characters alone would let ".." through, so `isPlainFileName` is asked too.
    // "fe80::1%eth0" passes as it is.
    return isPlainFileName(address) && address.find_first_not_of(allowed) == address.npos ? address : std::string();
}

std::string KXResolveInside(const std::string& path, std::span<const std::string> directories)
{
    if (path.empty() || path.find('\0') != std::string::npos) return {};
    std::error_code error;
    fs::path real = fs::canonical(path, error);
    if (error) {  // a file that is yet to be made counts by its directory
        const fs::path wanted(path);
        // A link to nowhere exists by its own status and is refused, because a file made through
        // it would lie at the link's goal. A path that ends in a slash or ".." has no plain name.
        if (fs::symlink_status(wanted, error).type() != fs::file_type::not_found || !isPlainFileName(wanted.filename()))
            return {};
        real = fs::canonical(wanted.has_parent_path() ? wanted.parent_path() : fs::path("."), error);
        if (error) return {};
        real /= wanted.filename();
    }
    for (const std::string& directory : directories) {
        if (directory.empty()) continue;
        const fs::path root = fs::canonical(directory, error);
        // The directory itself is not inside, and one that can't be resolved is passed over.
        if (error || root == real) continue;
        // Compares whole components, so "/data/in" does not hold "/data/inbox/a" as a comparison
        // of text would say.
        if (std::mismatch(root.begin(), root.end(), real.begin(), real.end()).first == root.end()) return real;
    }
    return {};
}

std::string StripTrailingFileExtensions(std::string name)
{
    const auto strip = [&name](auto fits) {
        const std::size_t dot = name.rfind('.');
        if (dot == std::string::npos || dot == 0 || name[dot - 1] == '/' ||
            !fits(std::string_view(name).substr(dot + 1)))
            return false;
        name.resize(dot);
        return true;
    };
    const auto isExtension = [](std::string_view text) {
        return text.size() >= 1 && text.size() <= 5 &&
               std::all_of(text.begin(), text.end(), [](unsigned char c) { return std::isalnum(c); }) &&
               std::any_of(text.begin(), text.end(), [](unsigned char c) { return std::isalpha(c); });
    };
    // "a.tar.gz" becomes "a", and "page.1.pdf" becomes "page.1". "report.2024" stays, as an
    // extension needs a letter, and so does ".profile", whose dot comes first.
    if (strip(isExtension)) strip([](std::string_view text) { return text == "tar"; });
    return name;
}

std::vector<DIRENTRY> KXGetDirList(const std::string& directory)
{
    std::vector<DIRENTRY> entries;
    const std::unique_ptr<DIR, int (*)(DIR*)> open(::opendir(directory.c_str()), [](DIR* d) { return ::closedir(d); });
    if (!open) return entries;
    while (const dirent* entry = ::readdir(open.get())) {
        const std::string name = entry->d_name;
        struct stat info;
        // An entry may vanish between `readdir` and this call; it is then left out.
        if (name == "." || name == ".." ||
            ::fstatat(::dirfd(open.get()), entry->d_name, &info, AT_SYMLINK_NOFOLLOW) != 0)
            continue;
        entries.push_back({.name = name,
                           .mode = info.st_mode,
                           .size = static_cast<std::uint64_t>(info.st_size),
                           .modified_time = info.st_mtime});
    }
    std::sort(entries.begin(), entries.end(), [](const DIRENTRY& a, const DIRENTRY& b) { return a.name < b.name; });
    return entries;
}

std::int64_t GetFreeDiskSpace(const std::string& path)
{
    struct statvfs info;
    if (::statvfs(path.c_str(), &info) != 0) return 0;
    constexpr fsfilcnt_t files_of_a_page = 100;  // more than a step makes, with those of its programs
    // Room for bytes is no use where no file can be made. Some file systems, such as Btrfs, count
    // no inodes and report 0 for `f_files`, which must not look like a full disk.
    const bool takes_files = !(info.f_flag & ST_RDONLY) && (info.f_files == 0 || info.f_favail > files_of_a_page);
    return takes_files ? static_cast<std::int64_t>(std::min(info.f_bavail * info.f_frsize, quotaOn(path).left)) : 0;
}

std::int64_t KXFreeAfterRemovals(const std::string& path, std::uint64_t wanted)
{
    const std::int64_t free = GetFreeDiskSpace(path);
    if (static_cast<std::uint64_t>(free) >= wanted) return free;
    const UniqueFd place(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    __u64 commit = 0;                                                           // its number
    // Starts a commit and gets its number; the next call waits until that commit is on disk, and
    // then the space is measured anew.
    if (::ioctl(place.get(), BTRFS_IOC_START_SYNC, &commit) != 0) return free;  // another file system
    ::ioctl(place.get(), BTRFS_IOC_WAIT_SYNC, &commit);
    return GetFreeDiskSpace(path);
}

std::int64_t GetTotalDiskSpace(const std::string& path)
{
    struct statvfs info;
    if (::statvfs(path.c_str(), &info) != 0) return 0;
    return static_cast<std::int64_t>(std::min(info.f_blocks * info.f_frsize, quotaOn(path).most));
}

std::int64_t KXLeftOfQuota(const std::string& path) { return static_cast<std::int64_t>(quotaOn(path).left); }

bool isPathOnNetworkDrive(const std::string& path)
{
    constexpr std::array<unsigned, 13> local{
        EXT4_SUPER_MAGIC,      XFS_SUPER_MAGIC, BTRFS_SUPER_MAGIC, F2FS_SUPER_MAGIC,  0x2fc12fc1 /* ZFS */,
        OVERLAYFS_SUPER_MAGIC, TMPFS_MAGIC,     RAMFS_MAGIC,       MSDOS_SUPER_MAGIC, EXFAT_SUPER_MAGIC,
        0x7366746e /* NTFS */, UDF_SUPER_MAGIC, ISOFS_SUPER_MAGIC};
    const unsigned type = fileSystemOf(path);
    // Every type outside the list counts as a network drive, FUSE included. A path that can't be
    // read does not.
    return type != 0 && std::find(local.begin(), local.end(), type) == local.end();
}

FILEUSE KXFileUse(const UniqueFd& file)
{
    const std::string path = "/proc/self/fd/" + std::to_string(file.get());
    const bool on_network = isPathOnNetworkDrive(path);
    // A write lease is refused while anybody else has the file open. It is given back at once.
    if (::fcntl(file.get(), F_SETLEASE, F_WRLCK) == 0) {
        ::fcntl(file.get(), F_SETLEASE, F_UNLCK);
        // Only these ask the other side. The folders that a virtual machine has of its host don't, nor does sshfs.
        constexpr std::array<unsigned, 3> asking{NFS_SUPER_MAGIC, 0xff534d42 /* CIFS */, 0xfe534d42 /* SMB2 */};
        return !on_network || std::ranges::count(asking, fileSystemOf(path)) > 0 ? FILE_FREE : FILE_USE_UNKNOWN;
    }
    // NFS and CIFS refuse a lease in the same way when their server hasn't granted one. A lock could disturb a writer
    // on another machine there.
    const bool in_use = errno == EAGAIN;
    if (on_network) return FILE_USE_UNKNOWN;
    // A lease can be refused for other reasons, such as a file of another user. Then a lock that
    // somebody holds still shows use. If the lock is granted, it stays with the caller's
    // descriptor until that is closed.
    return in_use || ::flock(file.get(), LOCK_EX | LOCK_NB) != 0 ? FILE_IN_USE : FILE_USE_UNKNOWN;
}

FILEUSE kxopen_excl(const std::string& path, UniqueFd& file)
{
    // O_NONBLOCK keeps a named pipe from halting the open, and O_NOFOLLOW refuses a link. Such a
    // link, or a file that is gone, is reported as in use.
    file.reset(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK));
    if (!file) return errno == EACCES || errno == EPERM ? FILE_NOT_ALLOWED : FILE_IN_USE;
    return KXFileUse(file);
}

int LockFileNonBlocking_KX(int descriptor) { return ::flock(descriptor, LOCK_EX | LOCK_NB); }

int KXCopyContent(int from, int to)
{
    ssize_t copied;
    while ((copied = ::copy_file_range(from, nullptr, to, nullptr, std::size_t(1) << 30, 0)) > 0) {}
    // Both calls move the file positions, so `sendfile` goes on where the first one stopped.
    if (copied < 0 && (errno == EXDEV || errno == EINVAL || errno == ENOSYS || errno == EOPNOTSUPP))
        while ((copied = ::sendfile(to, from, nullptr, std::size_t(1) << 30)) > 0) {}
    return copied == 0 ? 0 : -1;
}

int KX_CopyFile(const std::string& source, const std::string& destination)
{
    const UniqueFd from(::open(source.c_str(), O_RDONLY | O_CLOEXEC));
    if (!from) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot read %s: %s", source.c_str(), std::strerror(errno));
        return -1;
    }
    const std::string beside = destination + ".part";
    ::unlink(beside.c_str());  // in a folder that others write to, it may be a link
    UniqueFd to(::open(beside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0660));
    // `close` comes before the rename because some file systems report a failed write only then.
    // Until the rename, the destination keeps its old content.
    if (to && KXCopyContent(from.get(), to.get()) == 0 && ::close(to.release()) == 0 &&
        std::rename(beside.c_str(), destination.c_str()) == 0)
        return 0;
    // Logging and `unlink` may change errno.
    const int reason = errno;
    KXNoteWriteError(reason);
    ::unlink(beside.c_str());
    errno = reason;  // for the caller, too
    KXLOG(LOG_LEVEL_ERROR, "Cannot copy %s to %s: %s", source.c_str(), destination.c_str(), std::strerror(errno));
    return -1;
}

std::string getOSTempDirectory()
{
    const char* const directory = std::getenv("TMPDIR");
    // An empty TMPDIR counts as unset.
    return directory && *directory ? directory : "/tmp";
}
