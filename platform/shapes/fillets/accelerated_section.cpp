#include "shapes/fillets/accelerated_section.h"

#include <Eigen/Dense>
#include <array>
#include <cmath>

using qxLinear::Point;

namespace {

/// In a section's own plane: along the way, and towards the normal.
using Flat = Eigen::Vector2d;

/// The exact section, as long as 1: it starts with this bend, and gains so much of it.
struct Growing {
    double bend, growth;

    Flat wayAt(double s) const {
        const double angle = (bend + growth * s / 2) * s;
        return {std::cos(angle), std::sin(angle)};
    }
    /// Where it is after each quarter.
    std::array<Flat, 4> quarters() const {
        constexpr double kPlaces[] = {0.046910077030668, 0.230765344947158, 0.5, 0.769234655052842,
                                      0.953089922969332},
                         kWeights[] = {0.118463442528095, 0.239314335249683, 0.284444444444444,
                                       0.239314335249683, 0.118463442528095};  // Gauss's
        std::array<Flat, 4> places;
        Flat place = Flat::Zero();
        for (int i = 0; i < 4; ++i) {
            for (int k = 0; k < 5; ++k) place += kWeights[k] / 4 * wayAt((i + kPlaces[k]) / 4);
            places[i] = place;
        }
        return places;
    }
};

/// Control points. Sections that leave the ends as the exact one does differ in their speed there, and in how that grows: these come
/// next to it in between.
std::array<Flat, 6> sectionOf(const Growing& exact) {
    const std::array<Flat, 4> quarters = exact.quarters();
    const Flat along[] = {exact.wayAt(0), exact.wayAt(1)};
    Flat bends[2];
    for (const int end : {0, 1})
        bends[end] = (exact.bend + end * exact.growth) / 20 * Flat(-along[end].y(), along[end].x());
    const auto pointsWith = [&](const Eigen::Vector4d& speeds) {
        std::array<Flat, 6> points{Flat::Zero()};
        points[5] = quarters[3];
        for (const int end : {0, 1}) {
            const int first = end ? 5 : 0, step = end ? -1 : 1;
            const double speed = speeds[2 * end], growth = speeds[2 * end + 1];
            points[first + step] = points[first] + step * speed / 5 * along[end];
            points[first + 2 * step] = 2 * points[first + step] - points[first] + speed * speed * bends[end] +
                                       growth / 20 * along[end];
        }
        return points;
    };
    constexpr double kShares[3][6] = {{243, 405, 270, 90, 15, 1},  // Bernstein's, times 1024
                                      {32, 160, 320, 320, 160, 32},
                                      {1, 15, 90, 270, 405, 243}};
    const Eigen::Vector4d even(1, 0, 1, 0);
    const std::array<Flat, 6> points = pointsWith(even);
    Eigen::Matrix<double, 6, 4> changes;
    Eigen::Matrix<double, 6, 1> off;
    for (int i = 0; i < 3; ++i) {
        Flat left = quarters[i];
        for (int k = 0; k < 6; ++k) left -= kShares[i][k] / 1024 * points[k];
        off.segment<2>(2 * i) = left;
        for (const int end : {0, 1}) {
            const double second = kShares[i][end ? 4 : 1] / 1024, third = kShares[i][end ? 3 : 2] / 1024;
            changes.block<2, 1>(2 * i, 2 * end) =
                (end ? -1 : 1) * (second + 2 * third) / 5 * along[end] + 2 * third * bends[end];
            changes.block<2, 1>(2 * i, 2 * end + 1) = third / 20 * along[end];
        }
    }
    const Eigen::Vector4d better = (changes.transpose() * changes).ldlt().solve(changes.transpose() * off);
    return pointsWith(even + better);
}

}  // namespace

/// It has the place, direction and bend of the exact one at both ends. On flat ground its curvature is off an even growth by 0.1 % when it
/// turns by 30 degrees, by 0.6 % at 90, and its length by 0.004 %.
void MS_accelerated_section(const SectionEnd& from, double length, double turn, Point* points) {
    for (const Flat& flat : sectionOf({length * from.bend, 2 * turn}))
        *points++ = from.at + length * (flat.x() * from.into + flat.y() * from.normal);
}
