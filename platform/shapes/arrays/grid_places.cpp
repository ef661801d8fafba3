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

/// How far a copy is along its direction, in steps. Steps grow as the copies do.
double stepsTo(int step, int count, double endScale, bool followsSize) {
    if (!followsSize || count < 2) return step;
    return step + (endScale - 1) / (2. * (count - 1)) * step * step;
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
        const double endScale = ring > 1 ? std::pow(m_grid.endScale[1], 1. / ring) : m_grid.endScale[1];
        double along = way(i, 0, m_grid.endScale[0]) + steps[1] * m_grid.shift[0] / ring;
        const double across = way(j, 1, endScale) / ring + steps[0] * m_grid.shift[1];
        AffineMatrix matrix;
        if (m_grid.type == GridPlaces::Polar) {
            const double angle = qxLinear::toRadians(across);
            Vector centre;
            if (!m_grid.isAtCentre) centre = m_axes[0] * m_grid.spacing[0], along = -i * m_grid.spacing[0];
            matrix.translate(centre + along * (std::cos(angle) * m_axes[0] + std::sin(angle) * m_axes[1]));
            if (m_grid.turnsCopies) matrix.rotate(qxLinear::Normal(m_normal), angle);
        } else {
            matrix.translate(along * m_axes[0] + across * m_axes[1]);
        }
        const int rings = m_grid.count[0] + (m_grid.isAtCentre ? 0 : 1);
        matrix.scale((1 - shareOf(steps[0], rings, m_grid.period[0]) * (1 - m_grid.endScale[0])) *
                     (1 - shareOf(steps[1], m_grid.count[1], m_grid.period[1]) * (1 - endScale)));
        return matrix;
    }

 private:
    int wrapped(int step, int ring) const {
        const bool isSecond = ring > 0;
        const int period = m_grid.period[isSecond] * (isSecond ? ring : 1);
        return period > 0 ? std::abs(step) % period : std::abs(step);
    }
    double way(int step, int direction, double endScale) const {
        const double steps =
            stepsTo(std::abs(step), m_grid.count[direction], endScale, m_grid.spacingFollowsSize);
        return std::copysign(steps, step) * m_grid.spacing[direction];
    }

    const GridPlaces& m_grid;
    Vector m_axes[2], m_normal;
};

}  // namespace

std::vector<AffineMatrix> MS_grid_places(const GridPlaces& grid) {
    const Layout layout(grid);
    std::vector<AffineMatrix> places;
    const auto add = [&](const AffineMatrix& place) {
        if (places.size() <= kMostCopies) places.push_back(place);
        return places.size() <= kMostCopies;
    };
    const int rings = grid.count[0] + (grid.isAtCentre ? 0 : 1);
    if (grid.type == GridPlaces::Polar) {
        for (int i = 1; i < rings; ++i) {
            const int ring = grid.ringsGrow ? i : 1;
            const bool hasOriginal = !grid.isAtCentre && i == 1;
            for (int64_t j = hasOriginal; j < int64_t{ring} * grid.count[1]; ++j)
                if (!add(layout.place(i, static_cast<int>(j), ring))) return {};
        }
        return places;
    }
    const auto firstOf = [&](int direction) {
        return grid.goesBothWays[direction] ? 1 - grid.count[direction] : 0;
    };
    for (int j = firstOf(1); j < grid.count[1]; ++j)
        for (int i = firstOf(0); i < grid.count[0]; ++i)
            if ((i != 0 || j != 0) && !add(layout.place(i, j))) return {};
    return places;
}
