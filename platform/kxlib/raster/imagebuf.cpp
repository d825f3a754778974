/*
 * Keeps a whole side in a shared mapping of a nameless file, so that rows can be put and fetched
 * in any order. KX_ImageBufInit works out the size, reserves the disk space, maps the file and
 * hands the mapping to a MAPPED, which unmaps it when it goes. Rows are copied in as they come; a
 * rotation only flips a flag that getRows obeys, while putRows and all keep to the unturned order.
 */
#include "kxlib/raster/imagebuf.h"

#include "kxlib/files/nameless_file.h"
#include "kxlib/log/step.h"
#include "kxlib/log/log.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace {

class MAPPED final : public KX_IMAGEBUF {
public:
    MAPPED(const SCANLINEBUF& all, std::size_t size) : all_(all), size_(size) {}
    ~MAPPED() override { ::munmap(all_.pixels, size_); }

    int putRows(unsigned first, unsigned count, const void* rows) override
    {
        // Compared by subtraction, because first + count could wrap round.
        if (first > all_.lines || count > all_.lines - first) return -1;
        std::memcpy(all_.line(first).pixels, rows, all_.bytes_per_line() * count);
        return 0;
    }
    int getRows(unsigned first, unsigned count, void* rows) override
    {
        if (first > all_.lines || count > all_.lines - first) return -1;
        if (!turned_) {
            std::memcpy(rows, all_.line(first).pixels, all_.bytes_per_line() * count);
            return 0;
        }
        SCANLINEBUF to = all_.line(0);
        to.pixels = static_cast<std::uint8_t*>(rows);
        for (unsigned i = 0; i < count; ++i, to.pixels += to.bytes_per_line())
            scanlinebufMirrorTo(to, all_.line(all_.lines - 1 - first - i));
        return 0;
    }
    void rotate180() override { turned_ = !turned_; }
    const SCANLINEBUF& all() const override { return all_; }

private:
    const SCANLINEBUF all_;
    const std::size_t size_;
    bool turned_ = false;
};

}  // namespace

std::unique_ptr<KX_IMAGEBUF> KX_ImageBufInit(const SCANLINEBUF& format, unsigned height)
{
    SCANLINEBUF all = format;
    all.lines = height;
    all.memory.reset();
    const std::size_t size = all.bytes_per_line() * height;
    const UniqueFd file = KXNamelessFile();
    // The space is taken now: a full disk found later, through the mapping, would end the process. What never fits
    // takes none, since others would find the disk full meanwhile.
    struct statvfs disk {};
    // posix_fallocate returns its error and leaves errno alone, hence the assignment; 0 lets the
    // mapping go ahead. A size of exactly the free blocks is refused too.
    if (file)
        errno = ::fstatvfs(file.get(), &disk) == 0 && size / disk.f_frsize >= disk.f_bavail
                    ? ENOSPC
                    : ::posix_fallocate(file.get(), 0, static_cast<off_t>(size));
    void* const memory =
        file && !errno ? ::mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file.get(), 0) : MAP_FAILED;
    if (memory == MAP_FAILED) {
        KXNoteWriteError(errno);
        KXLOG(LOG_LEVEL_ERROR, "Cannot keep a side of %u x %u pixels: %s", all.width, height, std::strerror(errno));
        return nullptr;
    }
    all.pixels = static_cast<std::uint8_t*>(memory);
    if (all.fill) scanlinebufClear(all);  // else the file's zeros will do
    return std::make_unique<MAPPED>(all, size);
}
