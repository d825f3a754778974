// Writes the dispersed-dot threshold matrix, as the numbers of an array. The build runs it.
//
// Each cell gets a rank: where the next dot goes as the tone darkens. That is always the middle of the largest gap,
// measured by how much of all dots, each spread like a bell, lies on a cell. The matrix meets itself at its edges.
// Ranks become thresholds by the share of the paper that each tone covers.
#include "shared/render/screening/threshold_matrix.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <random>
#include <vector>

namespace {

constexpr int size = static_cast<int>(THRESHOLD_MATRIX_SIZE), cells = size * size;
constexpr int reach = 9;  // of a dot's bell, in cells

struct POINT {
    int tone;
    double percent;
};
constexpr POINT covered[] = {{0, 0},       {16, 3.35},   {32, 6.52},   {64, 13.04},  {96, 20.75},    {128, 29.25},
                             {160, 40.52}, {192, 53.15}, {224, 72.01}, {240, 80.43}, {254, 94.8044}, {255, 100}};

int dotsAt(int tone)
{
    const auto next =
        std::find_if(std::begin(covered), std::end(covered), [tone](const POINT& point) { return point.tone >= tone; });
    if (next->tone == tone) return static_cast<int>(std::lround(next->percent / 100 * cells));
    const POINT before = next[-1];
    return static_cast<int>(std::lround(
        (before.percent + (next->percent - before.percent) * (tone - before.tone) / (next->tone - before.tone)) / 100 *
        cells));
}

int wrapped(int place) { return (place + size) % size; }
int neighbour(int cell, int right, int down)
{
    return wrapped(cell / size + down) * size + wrapped(cell % size + right);
}

class DOTS {
public:
    DOTS() : set(cells), crowding(cells), touched(cells)
    {
        for (int y = -reach; y <= reach; ++y)
            for (int x = -reach; x <= reach; ++x)
                bell_[y + reach][x + reach] = static_cast<float>(std::exp(-(x * x + y * y) / (2 * 1.9 * 1.9)));
    }
    void change(int cell, bool dot)
    {
        set[cell] = dot;
        const float sign = dot ? 1 : -1;
        for (int y = -reach; y <= reach; ++y) {
            float* const row = &crowding[wrapped(cell / size + y) * size];
            for (int x = -reach; x <= reach; ++x) row[wrapped(cell % size + x)] += sign * bell_[y + reach][x + reach];
        }
        for (const auto& [right, down] : {std::pair(1, 0), std::pair(-1, 0), std::pair(0, 1), std::pair(0, -1)})
            touched[neighbour(cell, right, down)] += dot ? 1 : -1;
    }
    int largestGap(bool apart) const  // apart: beside no dot
    {
        int best = -1;
        for (int cell = 0; cell < cells; ++cell)
            if (!set[cell] && (!apart || !touched[cell]) && (best < 0 || crowding[cell] < crowding[best])) best = cell;
        return best;
    }
    int tightest() const
    {
        int best = -1;
        for (int cell = 0; cell < cells; ++cell)
            if (set[cell] && (best < 0 || crowding[cell] > crowding[best])) best = cell;
        return best;
    }

    std::vector<char> set;
    std::vector<float> crowding;
    std::vector<int> touched;  // dots beside each cell

private:
    float bell_[2 * reach + 1][2 * reach + 1];
};

}  // namespace

int main(int argc, char** argv)
{
    if (argc != 2) return 2;
    const int apart = dotsAt(128);  // so many lie without touching each other
    DOTS dots;
    std::mt19937 random(1);
    int first = 0;
    for (; first < cells / 16;) {
        const int cell = static_cast<int>(random() % cells);
        if (dots.set[cell]) continue;
        dots.change(cell, true);
        ++first;
    }
    for (;;) {  // dots move from crowds into gaps until none gains by it
        const int from = dots.tightest();
        dots.change(from, false);
        const int to = dots.largestGap(true);
        dots.change(to, true);
        if (to == from) break;
    }

    std::vector<int> rank(cells);
    DOTS fewer = dots;
    for (int i = first; i-- > 0;) {
        const int cell = fewer.tightest();
        fewer.change(cell, false);
        rank[cell] = i;
    }
    for (int i = first; i < cells; ++i) {
        const int cell = dots.largestGap(i < apart);
        if (cell < 0) return 1;  // no room for dots that don't touch
        dots.change(cell, true);
        rank[cell] = i;
    }

    std::FILE* const file = std::fopen(argv[1], "w");
    if (!file) return 1;
    std::vector<int> threshold;  // of each rank
    for (int tone = 1; tone < 256; ++tone) threshold.resize(dotsAt(tone), tone);
    for (int cell = 0; cell < cells; ++cell)
        std::fprintf(file, "%d,%c", threshold[rank[cell]], cell % size == size - 1 ? '\n' : ' ');
    return std::fclose(file) ? 1 : 0;
}
