// The surface of a tube is C(t) + M(t) p(u): the path, and at each place of it the profile p as M has turned it. M turns as the path
// does and never about it. It is a spline on the path's own knots, so that the surface is one: the nearest one to the true turns, by
// least squares. Where that isn't near enough, the path gets more knots. Round a circular arc it is exact.
//
// At a corner the section lies in the plane that halves the angle, and is as much wider there as the cut through a bar is. That
// only slides its points along the path, which changes nothing where the path is straight. They slide back little by little up to
// the next corner: at once, the inner side would lie in folds.
#include "shapes/sweeps/tube.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/normal_equations.h"
#include "nurbs/numbers/span_search.h"
#include "nurbs/numbers/tolerances.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// By the shortest turn that takes one direction to another.
Vector turned(const Vector& v, const Vector& from, const Vector& to) {
    const Vector about = cross(from, to), aside = cross(about, v);
    return v + aside + cross(about, aside) / (1 + dot(from, to));
}
TubeSection turned(const TubeSection& s, const Vector& from, const Vector& to) {
    return {turned(s.x, from, to), turned(s.y, from, to), turned(s.z, from, to)};
}
TubeSection turnedAbout(const TubeSection& s, const Vector& axis, double angle) {
    const qxLinear::Normal about(axis);
    return {rotate(s.x, about, angle), rotate(s.y, about, angle), rotate(s.z, about, angle)};
}

/// The cut that halves the angle between two directions, from the section before.
TubeSection mitred(const TubeSection& before, const Vector& in, const Vector& out) {
    Vector middle = in + out, fold = cross(in, out);
    if (!middle.normalize() || !fold.normalize()) return before;
    const TubeSection upright = turned(before, in, middle);
    const Vector wide = cross(fold, middle);
    const double more = 1 / dot(in, middle) - 1;
    const auto widened = [&](const Vector& v) { return v + wide * (dot(v, wide) * more); };
    return {widened(upright.x), widened(upright.y), widened(upright.z)};
}

class Tube {
 public:
    Tube(const zq_spline& path, double radius, double tolerance)
        : m_path(zq_bs_copy(&path)), m_radius(radius), m_tolerance(tolerance) {
        m_corners = nurbs::kinks(m_path.get(), ZQ_tol_parall);
        m_isClosed = zq_q_bs_clsd(m_path.get()) == 1;
        m_isPeriodic = m_path->form == ZQ_FORM_PERIODIC && m_corners.empty();
        if (!m_isPeriodic) zq_bs_mek(m_path.get(), 0);
        for (const double corner : m_corners) zq_bs_add_kn(corner, m_path->degree, m_path.get());
    }

    TubeSections run() {
        constexpr int kRounds = 16;
        for (int round = 0;; ++round) {
            walk();
            m_sections.assign(static_cast<size_t>(m_path->cvCount()), {});
            std::vector<double> cuts;
            for (const Stretch& stretch : m_stretches) fit(stretch, cuts);
            if (cuts.empty() || round == kRounds) break;
            for (const double t : cuts) zq_bs_add_kn(t, 1, m_path.get());
        }
        return {std::move(m_path), std::move(m_sections)};
    }

 private:
    struct Place {
        double t;
        Point point;
        double run;  ///< along the path so far
        Vector way;
        TubeSection section;
    };
    /// Between two corners.
    struct Stretch {
        std::vector<Place> places;   ///< with both ends
        TubeSection atStart, atEnd;  ///< as they are cut there
        int first, last;             ///< control points
    };

    Point pointAt(double t) const {
        double place[4];
        zq_eval1_0(t, m_path.get(), place);
        return Point(place);
    }
    /// Along the path, from before (-1) or behind (1) t. Nothing where it stands still.
    Vector wayAt(double t, int side) const {
        double place[4], way[4];
        zq_eval1_0tk(t, m_path.get(), side, place, way);
        Vector direction(way);
        if (direction.length() > ZQ_tol_dist && direction.normalize()) return direction;
        double beside[4];  // a point where control points coincide
        zq_eval1_0(t + side * 1e-3 * (m_path->end() - m_path->start()) / m_path->spans, m_path.get(), beside);
        direction = (Point(beside) - Point(place)) * side;
        return direction.normalize() ? direction : Vector();
    }
    /// A path that turns right back keeps its sections as they are.
    void follow(Place& at, double t, Vector way) const {
        constexpr double kBack = -0.995;
        if (way.length2() == 0) way = at.way;
        if (dot(way, at.way) < kBack) way = way * -1;
        const Point point = pointAt(t);
        at = {t, point, at.run + distance(at.point, point), way, turned(at.section, at.way, way)};
    }

    void walk() {
        m_stretches.clear();
        const double start = m_path->start(), end = m_path->end();
        std::vector<double> ends = m_corners;
        ends.push_back(end);
        Place at{start, pointAt(start), 0, wayAt(start, 1), {}};
        const Place first = at;
        m_sides[0] = at.way.orthogonalVector();
        m_sides[1] = cross(at.way, m_sides[0]);
        TubeSection cut = at.section;
        for (const double to : ends) {
            Stretch stretch;
            stretch.first = m_stretches.empty() ? 0 : m_stretches.back().last;
            stretch.last = controlPointAt(to);
            stretch.atStart = cut;
            stretch.places.push_back(at);
            const std::vector<double>& knots = m_path->knots;
            const int perSpan = 2 * m_path->degree + 2;
            for (int k = m_path->degree - 1; k < m_path->degree - 1 + m_path->spans; ++k) {
                if (knots[k] < at.t - ZQ_tol_knot || knots[k] >= to || !(knots[k + 1] > knots[k])) continue;
                for (int i = 0; i < perSpan; ++i) {
                    const double t = std::lerp(knots[k], knots[k + 1], (i + 0.5) / perSpan);
                    follow(at, t, wayAt(t, 1));
                    stretch.places.push_back(at);
                }
            }
            follow(at, to, wayAt(to, -1));
            stretch.places.push_back(at);
            const Place before = at;
            if (to < end) follow(at, to, wayAt(to, 1));
            cut = stretch.atEnd = mitred(before.section, before.way, at.way);
            m_stretches.push_back(std::move(stretch));
        }
        if (m_isClosed) close(first, at);
    }

    /// Once round, the sections may have turned about the path: each takes its share of that back.
    void close(const Place& first, Place last) {
        const TubeSection arrived = turned(last.section, last.way, first.way);
        const Vector side = first.way.orthogonalVector(), seen = arrived(side);
        const double twist = std::atan2(dot(cross(seen, side), first.way), dot(seen, side));
        const double range = m_path->end() - m_path->start();
        for (Stretch& stretch : m_stretches) {
            for (Place& place : stretch.places)
                place.section =
                    turnedAbout(place.section, place.way, twist * (place.t - m_path->start()) / range);
        }
        for (size_t i = 0; i < m_stretches.size(); ++i) {
            Stretch& stretch = m_stretches[i];
            Stretch& next = m_stretches[(i + 1) % m_stretches.size()];
            const Place& before = stretch.places.back();
            stretch.atEnd = next.atStart = mitred(before.section, before.way, next.places.front().way);
        }
    }

    /// That lies on the path at a knot as multiple as the degree.
    int controlPointAt(double t) const {
        const auto knot = std::ranges::lower_bound(m_path->knots, t - ZQ_tol_knot);
        return std::min(static_cast<int>(knot - m_path->knots.begin()), m_path->cvCount() - 1);
    }

    using Numbers = std::array<double, 9>;
    static Numbers numbers(const TubeSection& s, double weight) {
        Numbers all;
        for (int i = 0; i < 3; ++i)
            all[i] = s.x[i] * weight, all[3 + i] = s.y[i] * weight, all[6 + i] = s.z[i] * weight;
        return all;
    }
    static TubeSection section(const double* n, double weight) {
        return {Vector(n) / weight, Vector(n + 3) / weight, Vector(n + 6) / weight};
    }

    /// Finds its sections, and where the path needs more knots for them.
    void fit(const Stretch& stretch, std::vector<double>& cuts) {
        const int degree = m_path->degree, count = stretch.last - stretch.first + 1;
        const auto knots = m_path->knots.begin() + stretch.first;
        nurbs::Polygon weights{degree, count - degree, 1, {knots, knots + count + degree - 1}, {}};
        for (int i = 0; i < count; ++i) weights.cvs.push_back(m_path->weight(stretch.first + i));
        nurbs::Polygon turns{degree, count - degree, 9, weights.knots,
                             std::vector<double>(static_cast<size_t>(count) * 9)};
        const auto put = [&](int i, const TubeSection& s) {
            std::ranges::copy(numbers(s, weights.cvs[i]), turns.cv(i));
        };
        const auto weightAt = [&](double t) {
            double weight;
            nurbs::evaluatePolygon(weights, t, &weight);
            return weight;
        };
        nurbs::NormalEquations equations(turns, m_isPeriodic);
        for (const Place& place : stretch.places)
            equations.add(place.t, 0, numbers(slid(place, stretch), weightAt(place.t)).data(),
                          1. / static_cast<double>(stretch.places.size()));
        if (!m_isPeriodic) {
            put(0, stretch.atStart), put(count - 1, stretch.atEnd);
            equations.hold(0), equations.hold(count - 1);
        }
        if (count > 2) equations.solve(turns);
        for (int i = 0; i < count; ++i)
            m_sections[static_cast<size_t>(stretch.first + i)] = section(turns.cv(i), weights.cvs[i]);

        for (const Place& place : stretch.places) {
            Numbers found;
            nurbs::evaluatePolygon(turns, place.t, found.data());
            if (!isWithin(place, section(found.data(), weightAt(place.t)))) cut(place.t, cuts);
        }
    }

    /// With its share of what the corners do.
    static TubeSection slid(const Place& place, const Stretch& stretch) {
        const Place &from = stretch.places.front(), &to = stretch.places.back();
        const double share = to.run > from.run ? (place.run - from.run) / (to.run - from.run) : 0;
        TubeSection section = place.section;
        for (const auto axis : {&TubeSection::x, &TubeSection::y, &TubeSection::z}) {
            const double atStart = dot(stretch.atStart.*axis - from.section.*axis, from.way);
            const double atEnd = dot(stretch.atEnd.*axis - to.section.*axis, to.way);
            section.*axis += place.way * std::lerp(atStart, atEnd, share);
        }
        return section;
    }

    /// What lies beside the path counts. Sliding along it does no harm, and at corners that is all that happens to it.
    bool isWithin(const Place& place, const TubeSection& found) const {
        double off = 0;
        for (const Vector& side : m_sides) {
            const Vector error = found(side) - place.section(side);
            off += (error - place.way * dot(error, place.way)).length2();
        }
        return std::sqrt(off) * m_radius <= m_tolerance;
    }

    /// Halves the span, unless it is no longer than the tolerance.
    void cut(double t, std::vector<double>& cuts) const {
        const auto behind = std::ranges::upper_bound(m_path->knots, t);
        if (behind == m_path->knots.begin() || behind == m_path->knots.end()) return;
        const double middle = std::midpoint(behind[-1], *behind);
        if (!cuts.empty() && cuts.back() == middle) return;
        double from[4], to[4];
        zq_eval1_0(behind[-1], m_path.get(), from), zq_eval1_0(*behind, m_path.get(), to);
        if (distance(Point(from), Point(to)) > m_tolerance) cuts.push_back(middle);
    }

    ZqOwned<zq_spline> m_path;
    const double m_radius, m_tolerance;
    Vector m_sides[2];  ///< across the path's beginning
    std::vector<double> m_corners;
    bool m_isClosed, m_isPeriodic;
    std::vector<Stretch> m_stretches;
    std::vector<TubeSection> m_sections;
};

}  // namespace

TubeSections MO_tube_sections(const zq_spline& path, double radius, double tolerance) {
    return Tube(path, radius, tolerance).run();
}
