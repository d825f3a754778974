#include "kxlib/raster/screen_matrix.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <deque>
#include <mutex>
#include <numbers>
#include <numeric>
#include <tuple>

namespace {

constexpr long most_cells = 512 * 512;

struct VECTOR {
    long x = 0, y = 0;
};
long area(VECTOR a, VECTOR b) { return std::labs(a.x * b.y - a.y * b.x); }

// A square of n x n dots, its corners on whole pixels.
struct SQUARE {
    VECTOR right, down;
    long dots = 0;
};

// The smallest square whose rounded corners keep ruling and angle, with enough pixels for all tones.
SQUARE fitSquare(double x_size, double y_size, double angle)
{
    const double c = std::cos(angle), s = std::sin(angle);
    constexpr double good = 0.0015;
    constexpr long enough = 4096;
    SQUARE best;
    double best_error = 1e9;
    for (long n = 1; n <= 512; ++n) {
        const SQUARE one{{std::lround(n * x_size * c), std::lround(-n * y_size * s)},
                         {std::lround(n * x_size * s), std::lround(n * y_size * c)},
                         n};
        const long pixels = area(one.right, one.down);
        if (pixels > most_cells && best.dots) break;
        if (pixels == 0) continue;
        const auto error = [&](VECTOR corner, double x, double y) {
            return std::hypot((corner.x - n * x_size * x) / x_size, (corner.y - n * y_size * y) / y_size) / n;
        };
        const double worst = std::max(error(one.right, c, -s), error(one.down, s, c));
        if (worst < best_error || (worst < good && area(best.right, best.down) < enough)) {
            best = one;
            best_error = worst;
        }
        if (best_error < good && area(best.right, best.down) >= enough) break;
    }
    return best;
}

// Grows with the distance from the centre of the dot; -1 to 1 each way.
double spot(unsigned shape, double x, double y)
{
    x = std::fabs(x);
    y = std::fabs(y);
    switch (shape) {
    case 0: return x * x + y * y;
    case 1: return x * x * 0.7 + y * y;
    case 2: return std::max(x, y);
    case 4: return x + y;
    case 5: return y;
    default: return x + y <= 1 ? x * x + y * y : 2 - (1 - x) * (1 - x) - (1 - y) * (1 - y);
    }
}

SCREENMATRIX makeClusteredDots(double x_resolution, double y_resolution, double ruling, double angle,
                               unsigned dot_shape)
{
    // of a dot, in pixels
    const double x_size = std::clamp(x_resolution / ruling, 1.0, 256.0),
                 y_size = std::clamp(y_resolution / ruling, 1.0, 256.0);
    const SQUARE square = fitSquare(x_size, y_size, angle * std::numbers::pi / 180);
    const VECTOR a = square.right, b = square.down;
    const long pixels = area(a, b);

    // The squares cover the plane as rectangles do that lie one below the other with a shift.
    SCREENMATRIX matrix;
    matrix.height = static_cast<unsigned>(std::gcd(std::labs(a.y), std::labs(b.y)));
    matrix.width = static_cast<unsigned>(pixels / matrix.height);
    const long width = matrix.width;
    for (long i = 0, found = 0; !found && i <= std::labs(b.y) + 1; ++i) {  // i * a + j * b goes down by one rectangle
        for (const long sign : {1L, -1L}) {
            const long rest = matrix.height - sign * i * a.y;
            if (b.y == 0 ? rest != 0 : rest % b.y != 0) continue;
            const long x = sign * i * a.x + (b.y ? rest / b.y : 0) * b.x;
            matrix.shift = static_cast<unsigned>(((-x) % width + width) % width);
            found = 1;
            break;
        }
    }

    struct PIXEL {
        double order;
        unsigned dot, cell;
    };
    std::vector<PIXEL> order(static_cast<std::size_t>(pixels));
    const double determinant = static_cast<double>(a.x * b.y - a.y * b.x) / static_cast<double>(square.dots);
    for (unsigned y = 0, cell = 0; y < matrix.height; ++y)
        for (unsigned x = 0; x < matrix.width; ++x, ++cell) {
            const double px = x + 0.5, py = y + 0.5;
            const double u = (px * b.y - py * b.x) / determinant, v = (py * a.x - px * a.y) / determinant;  // in dots
            const double column = std::round(u), row = std::round(v);
            const auto wrap = [&](double value) {
                return static_cast<unsigned>(std::fmod(std::fmod(value, square.dots) + square.dots, square.dots));
            };
            // Of pixels as far from the centre the upper left one comes first in every dot, also in those that the
            // matrix cuts.
            const double turn = 1e-6 * (3 * (v - row) + (u - column));
            order[cell] = {spot(dot_shape, 2 * (u - column), 2 * (v - row)) + turn,
                           wrap(row) * static_cast<unsigned>(square.dots) + wrap(column), cell};
        }

    // All dots grow alike: each gets its next pixel in turn, and the turns are spread over the square.
    std::sort(order.begin(), order.end(), [](const PIXEL& p, const PIXEL& q) {
        return p.dot != q.dot ? p.dot < q.dot : p.order != q.order ? p.order < q.order : p.cell < q.cell;
    });
    for (auto first = order.begin(); first != order.end();) {
        const unsigned dot = first->dot;
        const auto last = std::find_if(first, order.end(), [&](const PIXEL& pixel) { return pixel.dot != dot; });
        const double column = dot % square.dots, row = std::floor(double(dot) / square.dots);
        double turn = column * 0.7548776662466927 + row * 0.5698402909980532;
        turn -= std::floor(turn);
        const double count = static_cast<double>(last - first);
        for (double i = turn; first != last; ++first, ++i) first->order = i / count;
    }
    std::sort(order.begin(), order.end(),
              [](const PIXEL& p, const PIXEL& q) { return p.order != q.order ? p.order < q.order : p.cell < q.cell; });
    matrix.cells.resize(order.size());
    for (std::size_t i = 0; i < order.size(); ++i)
        matrix.cells[order[i].cell] = static_cast<std::uint8_t>(1 + i * 255 / order.size());
    return matrix;
}

}  // namespace

std::shared_ptr<const SCREENMATRIX> clusteredDots(double x_resolution, double y_resolution, double ruling, double angle,
                                                  unsigned dot_shape)
{
    using KEY = std::tuple<double, double, double, double, unsigned>;
    constexpr std::size_t most = 24;  // of at most 256 KB each
    static std::mutex mutex;          // held while one is made, so that it is made once
    static std::deque<std::pair<KEY, std::shared_ptr<const SCREENMATRIX>>> kept;

    const KEY key{x_resolution, y_resolution, ruling, angle, dot_shape};
    const std::lock_guard lock(mutex);
    const auto found = std::find_if(kept.begin(), kept.end(), [&](const auto& each) { return each.first == key; });
    if (found != kept.end()) return found->second;
    kept.emplace_front(key, std::make_shared<const SCREENMATRIX>(
                                makeClusteredDots(x_resolution, y_resolution, ruling, angle, dot_shape)));
    if (kept.size() > most) kept.pop_back();
    return kept.front().second;
}
