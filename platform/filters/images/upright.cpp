// Turns and mirrors pictures as their orientation tag says.
#include "picture.h"

#include "kxlib/raster/imagebuf.h"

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

class UPRIGHTFILE final : public PICTUREFILE {
public:
    explicit UPRIGHTFILE(std::unique_ptr<PICTUREFILE> file) : file_(std::move(file)) {}

    int next(PICTURE& picture) override
    {
        whole_.reset();
        if (const int result = file_->next(picture)) return result;
        // Orientation 1, and 0 too, wraps to a huge number here and so falls outside the table
        // like anything above 8; such pictures pass through unchanged.
        const unsigned row = picture.orientation - first_turned;
        walk_ = row < std::size(walks) ? &walks[row] : nullptr;
        // Taken before the swap below: the stored lines are still read in the file's own format,
        // while the caller sees the turned width, height and resolutions.
        stored_ = picture.format;
        stored_height_ = picture.height;
        line_ = 0;
        if (walk_ && walk_->columns) {
            std::swap(picture.format.width, picture.height);
            std::swap(picture.x_resolution, picture.y_resolution);
        }
        return 0;
    }

    int skip() override { return file_->skip(); }

    int readLine(SCANLINEBUF& to) override
    {
        if (!walk_) return file_->readLine(to);
        // Any turn needs the whole picture in memory, as the first upright line may be the last
        // stored one. It is read at the first line asked for, so a picture without requests costs
        // nothing.
        if (!whole_ && readWhole() != 0) return -1;
        if (line_ >= (walk_->columns ? stored_.width : stored_height_)) return -1;
        stored_.bits == 16 ? gather<std::uint16_t>(to) : gather<std::uint8_t>(to);
        ++line_;
        return 0;
    }

private:
    int readWhole()
    {
        auto whole = KX_ImageBufInit(stored_, stored_height_);
        if (!whole) return -1;
        for (unsigned y = 0; y < stored_height_; ++y) {
            SCANLINEBUF line = whole->all().line(y);
            if (file_->readLine(line) != 0) return -1;
        }
        // Kept only when every line has arrived, so gather() never sees a partly filled picture.
        whole_ = std::move(whole);
        return 0;
    }

    // Walks the stored samples with a start and a step, both of which may count backwards, hence
    // the signed types. Take 3 by 2 samples, 0 1 2 over 3 4 5, with orientation 6: the corner is
    // 3, lines advance by 1 and samples by -3, which gives 3 0, then 4 1, then 5 2.
    template <class Sample> void gather(const SCANLINEBUF& to) const
    {
        const std::ptrdiff_t width = stored_.width, height = stored_height_, row = width * stored_.channels;
        const std::ptrdiff_t across = walk_->from_right ? -1 : 1, down = walk_->from_bottom ? -row : row;
        const std::ptrdiff_t corner =
            (walk_->from_right ? width - 1 : 0) + (walk_->from_bottom ? (height - 1) * row : 0);
        const std::ptrdiff_t first = corner + line_ * (walk_->columns ? across : down);
        const std::ptrdiff_t step = walk_->columns ? down : across, count = walk_->columns ? height : width;
        for (unsigned channel = 0; channel < stored_.channels; ++channel) {
            // Within a stored line the channels follow each other, each `width` samples long.
            const Sample* const from = reinterpret_cast<const Sample*>(whole_->all().pixels) + first + channel * width;
            Sample* const samples = reinterpret_cast<Sample*>(to.plane(channel));
            for (std::ptrdiff_t x = 0; x < count; ++x) samples[x] = from[x * step];
        }
    }

    const std::unique_ptr<PICTUREFILE> file_;
    const WALK* walk_ = nullptr;  // null: the picture is stored upright
    SCANLINEBUF stored_;
    unsigned stored_height_ = 0, line_ = 0;
    std::unique_ptr<KX_IMAGEBUF> whole_;  // the stored lines
};

}  // namespace

std::unique_ptr<PICTUREFILE> turnUpright(std::unique_ptr<PICTUREFILE> file)
{
    return file ? std::make_unique<UPRIGHTFILE>(std::move(file)) : nullptr;
}
