#include "shapes/fillets/turning_end.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "base/linear/points.h"
#include "nurbs/numbers/polygon.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/offsets/calm_extension.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr int kDegree = 5;

/// A place and how it moves on, by v.
struct Motion {
    Point at;
    Vector first, second;
};

/// The last line of a wall, which moves on and turns about an axis.
class TurningLine {
 public:
    TurningLine(const Motion& foot, const Motion& top) : m_foot(foot) {
        const Vector up = top.at - foot.at, change = top.first - foot.first, normal = cross(foot.first, up),
                     turned = cross(foot.second, up) + cross(foot.first, change);
        m_growth = dot(up, change) / up.length2();
        const auto unit = [](const Vector& way, const Vector& its) {
            const Vector whole = way / way.length();
            return std::array{whole, (its - dot(its, whole) * whole) / way.length()};
        };
        const auto [a, da] = unit(up, change);
        const auto [b, db] = unit(normal, turned);
        const Vector turn =
            0.5 * (cross(a, da) + cross(b, db) + cross(cross(a, b), cross(da, b) + cross(a, db)));
        m_speed = turn.length();
        if (m_speed > 0) m_axis = turn / m_speed;
    }

    double speed() const { return m_speed; }
    /// So far beyond the end, for a place of the line.
    Motion at(double far, const Point& place) const {
        const double s = m_speed * far, angle = std::atan(s), slope = m_speed / (1 + s * s),
                     bend = -2 * s * slope * slope, size = std::exp(m_growth * far);
        const Vector off = place - m_foot.at, along = dot(off, m_axis) * m_axis, across = cross(m_axis, off);
        const Vector now = size * (along + std::cos(angle) * (off - along) + std::sin(angle) * across),
                     first = m_growth * now + slope * cross(m_axis, now),
                     second = m_growth * first + bend * cross(m_axis, now) + slope * cross(m_axis, first);
        return {m_foot.at + far * m_foot.first + far * far / 2 * m_foot.second + now,
                m_foot.first + far * m_foot.second + first, m_foot.second + second};
    }

 private:
    const Motion m_foot;
    double m_growth = 0, m_speed = 0;
    Vector m_axis;
};

/// With places, slopes and bends of both ends.
void addSpan(const Motion& from, const Motion& to, double length, double* points, int size) {
    const double step = length / kDegree, bend = length * length / (kDegree * (kDegree - 1));
    const Point row[] = {from.at,
                         from.at + step * from.first,
                         from.at + 2 * step * from.first + bend * from.second,
                         to.at - 2 * step * to.first + bend * to.second,
                         to.at - step * to.first,
                         to.at};
    for (int i = 0; i <= kDegree; ++i) std::copy_n(row[i].data(), 3, points + i * size);
}

}  // namespace

void MS_turn_on(zq_surface& wall, bool atEnd, double t) {
    nurbs::Polygon polygon = nurbs::polygonOf(wall, true);
    if (wall.rational || polygon.degree < 2 || polygon.degree > kDegree) {
        MS_extend_calmly(wall, true, atEnd, t);
        return;
    }
    if (!atEnd) nurbs::reverse(polygon), t = -t;
    nurbs::clampEnd(polygon);
    while (polygon.degree < kDegree) polygon = nurbs::raised(polygon);
    const double end = polygon.end(), before = *(std::ranges::lower_bound(polygon.knots, end) - 1),
                 length = end - before;
    const nurbs::Polygon last = nurbs::part(polygon, before, end);
    const int rows = polygon.size / 3;
    const auto motionOf = [&](int row) {
        const Point p(last.cv(kDegree) + 3 * row), q(last.cv(kDegree - 1) + 3 * row),
            r(last.cv(kDegree - 2) + 3 * row);
        return Motion{p, kDegree / length * (p - q),
                      kDegree * (kDegree - 1) / (length * length) * ((p - q) - (q - r))};
    };
    const TurningLine line(motionOf(0), motionOf(rows - 1));
    constexpr double kTurn = 0.3;  // radians in a span: off by less than a millionth of the radius
    const int spans = 1 + static_cast<int>(line.speed() * (t - end) / kTurn);
    for (int i = 0; i < spans; ++i) {
        const double from = (t - end) * i / spans, to = (t - end) * (i + 1) / spans;
        nurbs::Polygon added{kDegree, 1, polygon.size, {}, {}};
        added.knots.assign(kDegree, end + from), added.knots.insert(added.knots.end(), kDegree, end + to);
        added.cvs.resize(size_t(kDegree + 1) * polygon.size);
        for (int row = 0; row < rows; ++row) {
            const Motion its = motionOf(row);
            addSpan(i == 0 ? its : line.at(from, its.at), line.at(to, its.at), to - from,
                    added.cvs.data() + 3 * row, polygon.size);
        }
        MS_join(polygon, added);
    }
    if (!atEnd) nurbs::reverse(polygon);
    nurbs::setPolygon(wall, true, std::move(polygon));
}
