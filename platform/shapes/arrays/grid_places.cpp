#include "shapes/arrays/grid_places.h"

#include <array>
#include <cmath>
#include <cstdlib>

using qxLinear::AffineMatrix;
using qxLinear::Vector;

namespace {

/// Shares of the way to the last copy, or to the end of the period.
double shareOf(int step, int count, int period) {
    const int most = period > 1 ? period - 1 : count - 1;
    return most > 0 ? step / static_cast<double>(most) : step;
}

/// How far a copy is along its direction, in steps. Steps grow as the copies do, unless their sizes start again on the way.
double stepsTo(int step, int count, int period, double endScale, bool followsSize) {
    if (!followsSize || count < 2 || (period > 0 && period != 2)) return step;
    return step + (endScale - 1) / (2. * (count - 1)) * step * (period == 2 ? 1 : step);
}

/// The original stands on the first ring of a polar array.
bool isOnRing(const GridPlaces& grid) {
    return grid.type == GridPlaces::Polar && !grid.isAtCentre;
}

class Layout {
 public:
    explicit Layout(const GridPlaces& grid) : m_grid(grid) {
        constexpr std::array<std::array<int, 2>, 3> kAxes = {{{0, 1}, {0, 2}, {1, 2}}};
        for (const int i : {0, 1}) m_axes[i][kAxes[grid.axes][i]] = 1;
        m_normal = cross(m_axes[0], m_axes[1]);
    }

    /// `ring` is how many times as many copies its ring has.
    AffineMatrix place(int i, int j, int ring = 1) const {
        const int steps[] = {wrapped(i, 0), wrapped(j, ring)};
        double along = way(i, 0, m_grid.count[0]) + steps[1] * m_grid.shift[0] / ring;
        const double across = way(j, 1, m_grid.count[1] * ring) / ring + steps[0] * m_grid.shift[1];
        AffineMatrix matrix;
        if (m_grid.type == GridPlaces::Polar) {
            const double angle = qxLinear::toRadians(across);
            Vector centre;
            if (isOnRing(m_grid)) centre = m_axes[0] * m_grid.spacing[0], along = -i * m_grid.spacing[0];
            matrix.translate(centre + along * (std::cos(angle) * m_axes[0] + std::sin(angle) * m_axes[1]));
            if (m_grid.turnsCopies) matrix.rotate(qxLinear::Normal(m_normal), angle);
        } else {
            matrix.translate(along * m_axes[0] + across * m_axes[1]);
        }
        const int rings = m_grid.count[0] + isOnRing(m_grid);
        matrix.scale(std::lerp(1, m_grid.endScale[0], shareOf(steps[0], rings, m_grid.period[0])) *
                     std::lerp(1, m_grid.endScale[1],
                               shareOf(steps[1], m_grid.count[1] * ring, m_grid.period[1] * ring)));
        return matrix;
    }

 private:
    int wrapped(int step, int ring) const {
        const bool isSecond = ring > 0;
        const int period = m_grid.period[isSecond] * (isSecond ? ring : 1);
        return period > 0 ? (std::abs(step) + (!isSecond && isOnRing(m_grid))) % period : std::abs(step);
    }
    double way(int step, int direction, int count) const {
        const double steps = stepsTo(std::abs(step), count, m_grid.period[direction],
                                     m_grid.endScale[direction], m_grid.spacingFollowsSize);
        return std::copysign(steps, step) * m_grid.spacing[direction];
    }

    const GridPlaces& m_grid;
    Vector m_axes[2], m_normal;
};

}  // namespace

std::vector<AffineMatrix> MS_grid_places(const GridPlaces& grid, std::vector<GridSteps>* steps) {
    const Layout layout(grid);
    std::vector<AffineMatrix> places;
    const int rings = grid.count[0] + isOnRing(grid);
    const bool isPolar = grid.type == GridPlaces::Polar;
    // False where there are too many.
    const auto add = [&](int i, int j, int ring = 1) {
        const bool isOriginal = isOnRing(grid) && i == 1 && j == 0;
        if (!isOriginal && (i != 0 || (j != 0 && !isPolar))) {
            places.push_back(layout.place(i, j, ring));
            if (steps) steps->push_back({i, j});
        }
        return places.size() <= kMostCopies;
    };
    if (isPolar && grid.ringsGrow) {
        for (int i = 1; i < rings; ++i)
            for (int j = 0; int64_t{j} < int64_t{i} * grid.count[1]; ++j)
                if (!add(i, j, i)) return places;
        return places;
    }
    // Those on the other sides come last: the copies that were there before stay where they are.
    for (const int second : {1, -1})
        for (const int first : {1, -1}) {
            const auto isLeftOut = [&](int direction, int side) {
                return side < 0 && (isPolar || !grid.goesBothWays[direction]);
            };
            if (isLeftOut(0, first) || isLeftOut(1, second)) continue;
            for (int j = second < 0; j < grid.count[1]; ++j)
                for (int i = first < 0; i < rings; ++i)
                    if (!add(first * i, second * j)) return places;
        }
    return places;
}
