// Turns and mirrors pictures as their orientation tag says.
#include "picture.h"

#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/jobs/causes.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"

#include <cerrno>
#include <sys/mman.h>
#include <unistd.h>

namespace {

// How the stored lines are walked to give the upright ones.
struct WALK {
    bool columns;     // an upright line is a stored column
    bool from_right;  // the stored columns count from the right
    bool from_bottom;
};
constexpr unsigned first_turned = 2;
// clang-format off
constexpr WALK walks[] = {  // columns, from right, from bottom; for the orientations 2 to 8
    {false, true,  false},
    {false, true,  true},
    {false, false, true},
    {true,  false, false},
    {true,  false, true},
    {true,  true,  true},
    {true,  true,  false},
};
// clang-format on

// All lines of a picture. They lie in a nameless file, so that a large one needs no memory of its own.
class WHOLEPICTURE {
public:
    WHOLEPICTURE() = default;
    WHOLEPICTURE(const WHOLEPICTURE&) = delete;
    ~WHOLEPICTURE()
    {
        if (pixels_ != MAP_FAILED) ::munmap(pixels_, size_);
    }

    int read(PICTUREFILE& from, const SCANLINEBUF& format, unsigned height, const ABORTFLAG* abort)
    {
        const std::string path = GetScratchFile(KXGetVariables()->temp_dir + "/picture", ".raw");
        const KXFILE file = path.empty() ? nullptr : KX_fopen(path, "w+b");
        if (!path.empty()) ::unlink(path.c_str());
        const auto line = scanlinebufAlloc(format);
        bool written = file != nullptr;
        for (unsigned y = 0; written && y < height; ++y) {
            if ((abort && *abort) || from.readLine(*line) != 0) return -1;
            written = std::fwrite(line->pixels, line->bytes_per_line(), 1, file.get()) == 1;
        }
        size_ = line->bytes_per_line() * height;
        if (written && std::fflush(file.get()) == 0)
            pixels_ = ::mmap(nullptr, size_, PROT_READ, MAP_SHARED, ::fileno(file.get()), 0);
        if (pixels_ != MAP_FAILED) return 0;
        KXNoteWriteError(errno);
        KXLOG(LOG_LEVEL_ERROR, "Cannot turn the picture: Error writing to file, Disk full?");
        return -1;
    }
    const void* pixels() const { return pixels_; }

private:
    void* pixels_ = MAP_FAILED;
    std::size_t size_ = 0;
};

class UPRIGHTFILE final : public PICTUREFILE {
public:
    UPRIGHTFILE(std::unique_ptr<PICTUREFILE> file, const ABORTFLAG* abort) : file_(std::move(file)), abort_(abort) {}

    int next(PICTURE& picture) override
    {
        whole_.reset();
        if (const int result = file_->next(picture)) return result;
        const unsigned row = picture.orientation - first_turned;
        walk_ = row < std::size(walks) ? &walks[row] : nullptr;
        stored_ = picture.format;
        stored_height_ = picture.height;
        line_ = 0;
        if (walk_ && walk_->columns) {
            std::swap(picture.format.width, picture.height);
            std::swap(picture.x_resolution, picture.y_resolution);
        }
        return 0;
    }

    int readLine(SCANLINEBUF& to) override
    {
        if (!walk_) return file_->readLine(to);
        if (!whole_) {
            auto whole = std::make_unique<WHOLEPICTURE>();
            if (whole->read(*file_, stored_, stored_height_, abort_) != 0) return -1;
            whole_ = std::move(whole);
        }
        if (line_ >= (walk_->columns ? stored_.width : stored_height_)) return -1;
        stored_.bits == 16 ? gather<std::uint16_t>(to) : gather<std::uint8_t>(to);
        ++line_;
        return 0;
    }

private:
    template <class Sample> void gather(const SCANLINEBUF& to) const
    {
        const std::ptrdiff_t width = stored_.width, height = stored_height_, row = width * stored_.channels;
        const std::ptrdiff_t across = walk_->from_right ? -1 : 1, down = walk_->from_bottom ? -row : row;
        const std::ptrdiff_t corner =
            (walk_->from_right ? width - 1 : 0) + (walk_->from_bottom ? (height - 1) * row : 0);
        const std::ptrdiff_t first = corner + line_ * (walk_->columns ? across : down);
        const std::ptrdiff_t step = walk_->columns ? down : across, count = walk_->columns ? height : width;
        for (unsigned channel = 0; channel < stored_.channels; ++channel) {
            const Sample* const from = static_cast<const Sample*>(whole_->pixels()) + first + channel * width;
            Sample* const samples = reinterpret_cast<Sample*>(to.plane(channel));
            for (std::ptrdiff_t x = 0; x < count; ++x) samples[x] = from[x * step];
        }
    }

    const std::unique_ptr<PICTUREFILE> file_;
    const ABORTFLAG* const abort_;
    const WALK* walk_ = nullptr;  // null: the picture is stored upright
    SCANLINEBUF stored_;
    unsigned stored_height_ = 0, line_ = 0;
    std::unique_ptr<WHOLEPICTURE> whole_;
};

}  // namespace

std::unique_ptr<PICTUREFILE> turnUpright(std::unique_ptr<PICTUREFILE> file, const ABORTFLAG* abort)
{
    return file ? std::make_unique<UPRIGHTFILE>(std::move(file), abort) : nullptr;
}
