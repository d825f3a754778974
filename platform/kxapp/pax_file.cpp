/*
 * Writes, checks and unpacks tar archives with libarchive, whether gzip has compressed them or
 * not. Writing takes openForWrite(), then add() for each tree, then finish(); they share writer_
 * and file_. Reading runs through forEachEntry(), which hands each entry to a callback and then
 * makes sure that the archive is complete. extract() goes over the archive twice: ENTRYCHECK first
 * looks at the names and links, and only when it objects to none does the second pass write to the
 * disk.
 */
#include "kxapp/files.h"
#include "kxapp/gzip_reader.h"
#include "kxlib/log/log.h"

#include <algorithm>
#include <archive.h>
#include <archive_entry.h>
#include <fcntl.h>
#include <functional>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

constexpr std::size_t block_size = 1 << 16;

// A warning tells of a name that the locale cannot write; its bytes are then kept as they are.
bool succeeded(int result) { return result == ARCHIVE_OK || result == ARCHIVE_WARN; }

// Gives -1 so that callers can log and return in one step. The reason may be null, as libarchive
// has no text for some failures.
int fail(const char* action, const std::string& path, const char* reason)
{
    KXLogMessageWithLine(KX_LOG_SOURCE, __LINE__, "paxFile", LOG_LEVEL_ERROR, "Cannot %s %s: %s", action, path.c_str(),
                         reason ? reason : "it is damaged");
    return -1;
}

// Why something could not be written. The library's own text says only that a write has failed.
const char* writeProblem(archive* writer)
{
    // libarchive also stores codes of its own here: -1 for various failures and, on Linux, EILSEQ
    // for a bad format. The system's text would mislead for those.
    const int error = archive_errno(writer);
    return error > 0 && error != EILSEQ ? std::strerror(error) : archive_error_string(writer);
}

// libarchive calls this for more data: a positive length, 0 at the end, -1 after an error. The
// block belongs to the source and holds until the next read.
la_ssize_t readBlock(archive* reader, void* file, const void** block)
{
    GZIPREADER& source = *static_cast<GZIPREADER*>(file);
    const int length = source.read();
    if (length < 0) archive_set_error(reader, EIO, "%s", source.problem().c_str());
    *block = source.block();
    return length;
}

// Calls `visit` for each entry until it fails. An archive without its end mark is incomplete.
int forEachEntry(const std::string& path, const std::function<int(archive*, archive_entry*)>& visit)
{
    GZIPREADER source(path);  // the library's own filter for gzip passes over the checksum
    const std::shared_ptr<archive> owner(archive_read_new(), archive_read_free);
    archive* const reader = owner.get();
    archive_read_support_format_tar(reader);
    int result = archive_read_open(reader, &source, nullptr, readBlock, nullptr);
    archive_entry* entry = nullptr;
    // Data that the callback leaves unread is skipped by the next header call.
    while (succeeded(result) && succeeded(result = archive_read_next_header(reader, &entry)))
        if (visit(reader, entry) != 0) return -1;
    // Asked first, because a read error of the source is the cause of whatever libarchive reports
    // after it.
    if (!source.problem().empty()) return fail("read", path, source.problem().c_str());
    if (result != ARCHIVE_EOF) return fail("read", path, archive_error_string(reader));
    // Says whether anything followed the last entry. With one entry of 512 bytes header and 512
    // bytes data, a file cut off at 1024 has both numbers at 1024; an end mark takes the first
    // beyond that.
    if (archive_filter_bytes(reader, 0) <= archive_read_header_position(reader))
        return fail("read", path, "it is incomplete");
    int rest = 0;
    // gzip keeps its checksum at the very end, so the rest must be read for damage to show.
    while ((rest = source.read()) > 0) {}
    return rest == 0 ? 0 : fail("read", path, source.problem().c_str());
}

// The path without "." and a closing slash.
fs::path normal(const fs::path& path)
{
    // "a/./b/" becomes "a/b/" and then "a/b", so one entry has one spelling in the sets.
    const fs::path result = path.lexically_normal();
    return result.has_filename() ? result : result.parent_path();
}

// A name that can't be given becomes the empty path, which leadsDownwards() refuses.
fs::path nameOf(archive_entry* entry)
{
    const char* name = archive_entry_pathname(entry);
    return name ? name : "";
}

// Judges the text alone: "a/../b" is refused too, although it would end up inside.
bool leadsDownwards(const fs::path& path)
{
    return !path.empty() && path.is_relative() && std::ranges::find(path, "..") == path.end();
}

bool isWanted(const fs::path& name, const std::vector<std::string>& onlyBelow)
{
    // Against "data", the name "data/x" gives "x" and "data" gives ".", which both count.
    // "database" gives "../database" and doesn't, as whole path elements are compared.
    const auto holds = [&](const std::string& item) { return leadsDownwards(name.lexically_relative(item)); };
    return leadsDownwards(name) && (onlyBelow.empty() || std::ranges::any_of(onlyBelow, holds));
}

// Looks at the entries of an archive in their order, before any is written.
class ENTRYCHECK {
public:
    explicit ENTRYCHECK(const std::vector<std::string>& onlyBelow) : only_below_(onlyBelow) {}

    // Null if the entry does no harm.
    const char* objectionTo(archive_entry* entry)
    {
        // The name is tested as it stands, because normal() would fold "a/../b" into "b" and hide
        // the "..".
        if (!leadsDownwards(nameOf(entry))) return "its name leads out of the directory";
        const fs::path name = normal(nameOf(entry));
        // For "a/b/c" this looks up "a/b" and "a". An entry behind a link would be written
        // wherever the link points.
        for (fs::path above = name.parent_path(); !above.empty(); above = above.parent_path())
            if (links_.contains(above)) return "it lies behind a link";
        // extract() doesn't write these, so their kind doesn't matter.
        if (!isWanted(name, only_below_)) return nullptr;
        // The target must be a wanted regular file that came earlier in the archive, otherwise the
        // link could catch a file that was on the disk before.
        if (const char* original = archive_entry_hardlink(entry))
            return leadsDownwards(original) && files_.contains(normal(original)) ? nullptr
                                                                                 : "it is a link that leads out";
        // A later entry of the same name takes the place of the earlier one, so a file that became
        // a link is no longer a valid target.
        files_.erase(name);
        switch (archive_entry_filetype(entry)) {
        case AE_IFDIR: return nullptr;
        case AE_IFREG: files_.insert(name); return nullptr;
        case AE_IFLNK:
            links_.insert(name);
            return staysInside(name, archive_entry_symlink(entry)) ? nullptr : "it is a link that leads out";
        default: return "it is a device or a pipe";
        }
    }

private:
    // ".." may stand only at the start of the target: after another link it could lead anywhere.
    bool staysInside(const fs::path& link, const char* target) const
    {
        // For the link "a/b/l" the target "../c" gives "a/c", which stays inside; "../../../c"
        // gives "../c" and is refused. A null target leaves the rest empty and is refused before
        // it is used.
        std::string_view rest = target ? target : "";
        while (rest.starts_with("../")) rest.remove_prefix(3);
        return leadsDownwards(rest) && isWanted(normal(link.parent_path() / target), only_below_);
    }

    // Refers to the caller's list, which must outlive this object.
    const std::vector<std::string>& only_below_;
    std::set<fs::path> files_, links_;
};

}  // namespace

int paxFile::openForWrite(const std::string& archive)
{
    // The old writer goes first, since freeing it may still write to the descriptor that the next
    // line replaces.
    writer_.reset();
    file_ = UniqueFd(::open(archive.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    if (!file_) return fail("create", archive, std::strerror(errno));
    writer_.reset(archive_write_new(), archive_write_free);
    archive_write_set_format_pax(writer_.get());
    return archive_write_open_fd(writer_.get(), file_.get()) == ARCHIVE_OK
               ? 0
               : fail("create", archive, writeProblem(writer_.get()));
}

// Fails unless openForWrite() came before. The empty list marks the top of the tree.
int paxFile::add(const std::string& path, const GOON& go_on) { return writer_ ? addTree(path, {}, go_on) : -1; }

// `above` holds the directories on the way here, so that a link to one of them ends the descent.
int paxFile::addTree(const fs::path& path, std::vector<fs::path> above, const GOON& go_on)
{
    // Follows links, so what they lead to is archived in their place.
    struct stat status {};
    // A child may vanish after its directory was listed and is then passed over; a missing top
    // path is a failure.
    if (::stat(path.c_str(), &status) != 0)
        return errno == ENOENT && !above.empty() ? 0 : fail("archive", path, std::strerror(errno));
    // Pipes, sockets and devices are left out before the open, which could block on a pipe.
    if (!S_ISDIR(status.st_mode) && !S_ISREG(status.st_mode)) return 0;
    const UniqueFd source(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!source) return fail("archive", path, std::strerror(errno));

    archive* const writer = writer_.get();
    const std::shared_ptr<archive_entry> entry(archive_entry_new(), archive_entry_free);
    archive_entry_copy_stat(entry.get(), &status);
    // Drops the leading slash: "/srv/data" is stored as "srv/data", a name that extract() accepts.
    archive_entry_copy_pathname(entry.get(), path.relative_path().c_str());
    if (!succeeded(archive_write_header(writer, entry.get()))) return fail("archive", path, writeProblem(writer));

    if (S_ISDIR(status.st_mode)) {
        std::error_code error;
        const fs::path directory = fs::canonical(path, error);
        // The header is already written, so a link back to a directory above appears as an empty
        // directory.
        if (std::ranges::find(above, directory) != above.end()) return 0;
        above.push_back(directory);
        for (const fs::directory_entry& child : KXDir::entrylist(path))
            if (addTree(child.path(), above, go_on) != 0) return -1;
        return 0;
    }
    std::vector<char> buffer(block_size);
    for (;;) {
        if (go_on && !go_on()) return -1;
        const ssize_t length = ::read(source.get(), buffer.data(), buffer.size());
        if (length <= 0) return length == 0 ? 0 : fail("archive", path, std::strerror(errno));
        // The header has fixed the size, so a file that grew meanwhile gives a short count and
        // fails.
        if (archive_write_data(writer, buffer.data(), static_cast<std::size_t>(length)) != length)
            return fail("archive", path, writeProblem(writer));
    }
}

int paxFile::finish()
{
    // Moved out, so that a second finish() or a later add() fails instead of using a closed
    // archive.
    const std::shared_ptr<archive> writer = std::move(writer_);
    if (!writer) return -1;
    // Closing writes the end mark that forEachEntry() asks for, so it must come before fsync().
    if (archive_write_close(writer.get()) != ARCHIVE_OK)
        return fail("finish", "the archive", writeProblem(writer.get()));
    return ::fsync(file_.get()) == 0 ? 0 : fail("finish", "the archive", std::strerror(errno));
}

int paxFile::verify(const std::string& path, const GOON& go_on)
{
    // Reads no contents itself; stepping over them already makes the source decompress and check
    // everything.
    return forEachEntry(path, [&](archive*, archive_entry*) { return go_on && !go_on() ? -1 : 0; });
}

int paxFile::extract(const std::string& path, const std::string& directory, const std::vector<std::string>& onlyBelow,
                     const GOON& go_on)
{
    ENTRYCHECK check(onlyBelow);
    // An empty list wants everything, so even an archive without entries passes then.
    bool any_wanted = onlyBelow.empty();
    const auto examine = [&](archive*, archive_entry* entry) {
        const char* objection = check.objectionTo(entry);
        any_wanted |= isWanted(normal(nameOf(entry)), onlyBelow);
        return objection ? fail("extract", nameOf(entry), objection) : 0;
    };
    if (forEachEntry(path, examine) != 0) return -1;
    if (!any_wanted) return fail("extract", path, "it holds none of the expected files");

    std::error_code error;
    fs::create_directories(directory, error);
    // Made absolute here, because the names of the entries are joined to it.
    const fs::path root = fs::canonical(directory, error);
    if (error) return fail("extract into", directory, error.message().c_str());
    const std::shared_ptr<archive> disk(archive_write_disk_new(), archive_write_free);
    archive_write_disk_set_options(disk.get(),
                                   ARCHIVE_EXTRACT_TIME | ARCHIVE_EXTRACT_PERM | ARCHIVE_EXTRACT_SECURE_NODOTDOT);
    const auto write = [&](archive* reader, archive_entry* entry) {
        if (go_on && !go_on()) return -1;
        const fs::path name = normal(nameOf(entry));
        // The root itself exists already and keeps its rights and times.
        if (name == ".") return 0;
        const bool is_directory = archive_entry_filetype(entry) == AE_IFDIR;
        if (!isWanted(name, onlyBelow)) {
            if (!is_directory) LogError(KX_LOG_SOURCE, "extract", LOG_LEVEL_WARNING, "Passing over " + name.string());
            return 0;
        }
        archive_entry_copy_pathname(entry, (root / name).c_str());
        // A hard link names its target by the path in the archive, so it needs the root as well.
        // Symbolic links stay relative to their own place.
        if (const char* original = archive_entry_hardlink(entry))
            archive_entry_copy_hardlink(entry, (root / normal(original)).c_str());
        // Drops the setuid, setgid and sticky bits: 04755 becomes 0755. A directory of 0555
        // becomes 0755, so that its contents can be written.
        archive_entry_set_perm(entry, (archive_entry_perm(entry) & 0777) | (is_directory ? S_IRWXU : 0));
        // A write that a full disk refuses is only a warning here.
        return archive_read_extract2(reader, entry, disk.get()) == ARCHIVE_OK
                   ? 0
                   : fail("extract", name, writeProblem(reader));
    };
    if (forEachEntry(path, write) != 0) return -1;
    // libarchive sets the final times and rights of directories only on closing, so this can fail
    // as well.
    return archive_write_close(disk.get()) == ARCHIVE_OK ? 0 : fail("extract", path, writeProblem(disk.get()));
}
