// The Game of Life. A pattern that repeats gets new cells; one that has died or stands still gives way to a new one.
#include "libs/libkxled/life.h"

#include "libs/libkxled/effect.h"

#include "kxlib/system/random.h"

#include <algorithm>

namespace led {

// Adds up three columns of three cells and takes off the cell itself. So the cells must be 0 or 1,
// and next must be another vector than cells, whose old values are read until the end.
void nextGeneration(const CELLS& cells, int width, CELLS& next)
{
    const int size = int(cells.size());
    for (int row = 0; row < size; row += width) {
        // Here row is the index of a row's first cell: with 42 cells in rows of 7, row 0 has 35
        // below and 7 above.
        const int below = (row + size - width) % size, above = (row + width) % size;
        const auto column = [&](int x) { return cells[below + x] + cells[row + x] + cells[above + x]; };
        for (int x = 0; x < width; ++x) {
            const int neighbours =
                column(x == 0 ? width - 1 : x - 1) + column(x) + column(x + 1 == width ? 0 : x + 1) - cells[row + x];
            next[row + x] = neighbours == 3 || (neighbours == 2 && cells[row + x]);
        }
    }
}

namespace {

class GameOfLifeEffect final : public WledEffect {
public:
    explicit GameOfLifeEffect(LEDFramebuffer& frame) : WledEffect(frame, 10), next_(frame.pixels().size()) {}

private:
    void start(TIME now) override
    {
        colour_ = hsv2rgb({random8(), 240, 240});
        cells_.assign(next_.size(), 0);
        // Empty, it equals no grid, so the first check after a start finds no repetition.
        checked_.clear();
        generation_ = 0;
        last_change_ = now;
        sow();
    }

    void step(TIME now) override
    {
        for (int y = 0; y < frame.height; ++y)
            for (int x = 0; x < frame.width; ++x) frame.at(x, y) = cells_[y * frame.width + x] ? colour_ : CRGB{};
        const bool extinct = std::ranges::find(cells_, 1) == cells_.end();
        // Asked in every second generation only, this compares with the cells of two generations
        // ago and so finds patterns with a period of 1 or 2. It must come before the swap, while
        // cells_ is still the generation just drawn.
        const bool repeating = generation_++ % 2 == 0 && repeats();
        nextGeneration(cells_, frame.width, next_);
        const bool changed = cells_ != next_;
        cells_.swap(next_);
        if (changed) {
            if (repeating) sow();
            last_change_ = now;
        } else if (extinct || now - last_change_ > std::chrono::seconds(1)) {
            // This also forgets the time of the last frame, so the next draw shows the new cells
            // without waiting for the interval.
            setup(now);
        }
    }

    // Whether the cells are as they were when this was last asked.
    bool repeats()
    {
        const bool same = cells_ == checked_;
        checked_ = cells_;
        return same;
    }

    void sow()
    {
        // From one throw up to as many as there are cells; throws that hit a living cell add
        // nothing.
        for (std::size_t count = KX_random32() % cells_.size() + 1; count > 0; --count) {
            const int x = random16(frame.width), y = random16(frame.height);
            cells_[y * frame.width + x] = 1;
        }
    }

    CELLS cells_, next_, checked_;
    unsigned generation_ = 0;
    CRGB colour_;
    TIME last_change_;
};

}  // namespace

std::unique_ptr<WledEffect> makeLife(LEDFramebuffer& frame) { return std::make_unique<GameOfLifeEffect>(frame); }

}  // namespace led
