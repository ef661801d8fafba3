#include "nurbs/meeting/curve_search.h"

#include <algorithm>

#include "nurbs/closest/closest_search.h"
#include "nurbs/numbers/approach.h"

namespace nurbs {

double approachCurves(const SplineView& a, const SplineView& b, const double* from, const double* to,
                      double* st) {
    const int dim = a.dim;
    const auto difference = [&](const double* x, double* r, double(*columns)[3]) {
        double p[2 * 3], q[2 * 3];
        if (!evaluate(a, x[0], 1, p, x[0] >= to[0] ? Side::Left : Side::Right) ||
            !evaluate(b, x[1], 1, q, x[1] >= to[1] ? Side::Left : Side::Right))
            return false;
        for (int c = 0; c < 3; ++c) {
            r[c] = c < dim ? p[c] - q[c] : 0;
            // What rounding leaves is no difference, and not worth another step.
            if (std::abs(r[c]) <= 4e-16 * std::abs(p[c])) r[c] = 0;
            columns[0][c] = c < dim ? p[dim + c] : 0;
            columns[1][c] = c < dim ? -q[dim + c] : 0;
        }
        return true;
    };
    return approach<2>(difference, from, to, st);
}

namespace {

class CurvePartner : public Partner {
 public:
    CurvePartner(const CurveView& curve, bool isItself, double tolerance)
        : m_curve(curve),
          m_tolerance(tolerance),
          m_isItself(isItself),
          m_isClosed(curve.isClosed(tolerance)) {
        m_parameters[0] = {curve.start(), curve.end(), m_isClosed && !isItself};
    }

    Vector3 at(const Place& place) const override { return m_curve.at(place[0]); }

    bool nearest(const Vector3& point, const Place& from, const Place& to, Way way, Place& place,
                 double& distance) const override {
        const double low = std::min(from[0], to[0]), high = std::max(from[0], to[0]);
        CurvePoint best{0, 1e300};
        if (way == Way::Direct || !isOverJoint(from, to)) {
            m_curve.comesNearer(point, low, high, best);
        } else {
            m_curve.comesNearer(point, m_curve.start(), low, best);
            m_curve.comesNearer(point, high, m_curve.end(), best);
        }
        place = {best.t, 0}, distance = best.distance;
        return best.distance < 1e300;
    }

    double rise(const Place& place, const Vector3& direction) const override {
        return length(cross(unit(m_curve.at(place[0], 1)), direction));
    }

    bool endsAt(const Place& place) const override {
        return !m_isClosed && (place[0] == m_curve.start() || place[0] == m_curve.end());
    }

    bool isCurve() const override { return true; }
    bool isCurveItself() const override { return m_isItself; }

    int senseOf(const Place& from, const Place& to) const override {
        if (length(m_curve.at(to[0]) - m_curve.at(from[0])) <= m_tolerance) return 0;
        return (from[0] < to[0]) != isOverJoint(from, to) ? 1 : -1;
    }

 private:
    const CurveView& m_curve;
    const double m_tolerance;
    const bool m_isItself, m_isClosed;
};

/// Only curves that keep the tolerance's distance over long stretches need more steps than this.
constexpr int kMostSteps = 200000;

class CurveMeeting {
 public:
    CurveMeeting(const CurveView& a, const CurveView& b, bool isSelf, double tolerance)
        : m_a(a),
          m_b(b),
          m_partner(b, isSelf, tolerance),
          m_tolerance(tolerance),
          m_findings(a, m_partner, tolerance),
          m_isSelf(isSelf) {}

    CurveMeetings run() {
        const std::vector<Arc> arcs = m_a.arcs(), others = m_b.arcs();
        const ArcTree tree(others);
        m_mostSteps = kMostSteps + 64 * (arcs.size() + others.size());
        for (const Arc& arc : arcs) meet(arc, tree.near(arc, m_tolerance, 0, others.size()));
        return outcome();
    }

    /// Every arc with all that follow. Neighbours always meet where they join, which is no crossing.
    CurveMeetings runSelf() {
        const std::vector<Arc> arcs = m_a.arcs();
        const ArcTree tree(arcs);
        // Folds and sharp corners are searched down to the tolerance.
        m_mostSteps = kMostSteps + 1024 * arcs.size();
        for (size_t i = 0; i < arcs.size(); ++i) {
            meetSelf(arcs[i]);
            const bool isClosed = i == 0 && arcs.size() > 2 && joins(arcs.back(), arcs[0]);
            meet(arcs[i], tree.near(arcs[i], m_tolerance, i + 2, arcs.size() - isClosed));
            if (i + 1 < arcs.size()) meetNeighbour(arcs[i], arcs[i + 1]);
            if (isClosed) meetNeighbour(arcs.back(), arcs[0]);
        }
        return outcome();
    }

 private:
    /// What a search found that was given up is of no use, and may be endless.
    CurveMeetings outcome() {
        if (m_steps >= m_mostSteps) return {{}, false};
        return {m_findings.result(), true};
    }

    bool isSmall(const Arc& arc) const { return arc.size() <= 0.25 * m_tolerance || !arc.canHalve(); }

    using Arcs = std::vector<const Arc*>;

    void meet(const Arc& a, Arcs near) {
        if (near.empty() || ++m_steps >= m_mostSteps) return;
        std::erase_if(near, [&](const Arc* b) { return areApart(a, *b); });
        // Short ones could run side by side all along.
        const auto isCrossing = [&](const Arc* b, double leastAngle = 0) {
            const double angle = angleBetween(a, *b);
            return angle > leastAngle && angle * std::min(a.size(), b->size()) > m_tolerance;
        };
        const bool isSteep = std::ranges::all_of(near, [&](const Arc* b) { return isCrossing(b, kSteep); });
        if (!isSteep) dropFollowed(a, near);
        std::erase_if(near, [&](const Arc* b) {
            if (!isCrossing(b)) return false;
            solve(a, *b);
            return true;
        });
        std::erase_if(near, [&](const Arc* b) { return areEndToEnd(a, *b); });
        if (near.empty() || isSmall(a)) return;
        Arcs parts;
        std::vector<std::array<Arc, 2>> halved;
        halved.reserve(near.size());
        for (const Arc* b : near) {
            if (b->size() <= 0.75 * a.size() || isSmall(*b))
                parts.push_back(b);
            else
                for (const Arc& half : halved.emplace_back(b->halves())) parts.push_back(&half);
        }
        for (const Arc& half : a.halves()) meet(half, parts);
    }

    bool areApart(const Arc& a, const Arc& b) const {
        const double reach = reachOf(m_tolerance);
        for (int c = 0; c < 3; ++c)
            if (a.min[c] - b.max[c] > reach || b.min[c] - a.max[c] > reach) return true;
        // Arcs side by side are told apart across the direction of either.
        const Vector3 chord = a.points.back() - a.points.front(), other = b.points.back() - b.points.front();
        const Vector3 way = 0.5 * (b.min + b.max) - 0.5 * (a.min + a.max);
        const auto isGap = [&](const Vector3& axis) {
            return gapAlong(axis, a.points, b.points) > reach * length(axis);
        };
        const auto isGapAcross = [&](const Vector3& along) {
            return isGap(dot(along, along) * way - dot(way, along) * along);
        };
        if (isGapAcross(chord) || isGapAcross(other)) return true;
        return a.spline->dim == 2 ? isGap({-chord[1], chord[0], 0}) || isGap({-other[1], other[0], 0})
                                  : isGap(cross(chord, other));
    }

    /// Notes the place of arcs that have no more in common than where one of them ends. Halving would come to the same
    /// in many steps.
    bool areEndToEnd(const Arc& a, const Arc& b) {
        if (std::min(a.size(), b.size()) <= 16 * m_tolerance) return false;
        for (int c = 0; c < 3; ++c)
            if (std::min(a.max[c], b.max[c]) - std::max(a.min[c], b.min[c]) > m_tolerance) return false;
        for (const double t : {a.from, a.to}) {
            CurvePoint found;
            if (closestOnSpline(*b.spline, a.at(t).data(), found, m_tolerance, b.from, b.to)) {
                m_findings.addPlace(t, {found.t, 0}, found.distance);
                return true;
            }
        }
        return false;
    }

    /// The least that any chord of one is turned against any chord of the other; 0 or less when some may be parallel.
    static double angleBetween(const Arc& a, const Arc& b) {
        const Vector3 &d = a.directions.axis, &e = b.directions.axis;
        return std::atan2(length(cross(d, e)), std::abs(dot(d, e))) - a.directions.angle - b.directions.angle;
    }

    void solve(const Arc& a, const Arc& b) {
        const double from[2] = {a.from, b.from}, to[2] = {a.to, b.to};
        double st[2] = {0.5 * (a.from + a.to), 0.5 * (b.from + b.to)};
        double distance = approachCurves(*a.spline, *b.spline, from, to, st);
        if (!(distance <= m_tolerance)) return;
        // The nearest place may lie just beyond: then the neighbours find the same.
        const auto domain = [](const SplineView& s) {
            return std::array{s.knots[s.degree - 1], s.knots[s.degree - 1 + s.spans]};
        };
        const auto [startA, endA] = domain(*a.spline);
        const auto [startB, endB] = domain(*b.spline);
        const double start[2] = {startA, startB}, end[2] = {endA, endB};
        const bool isInside = from[0] < st[0] && st[0] < to[0] && from[1] < st[1] && st[1] < to[1];
        if (!isInside) distance = approachCurves(*a.spline, *b.spline, start, end, st);
        // Next to a corner a curve slips into it, where it only meets itself.
        if (m_isSelf && a.spline == b.spline && !(st[0] < st[1])) return;
        // Ends are told exactly.
        for (int i = 0; i < 2; ++i)
            for (const double edge : {start[i], end[i]})
                if (std::abs(st[i] - edge) <= 1e-12 * (end[i] - start[i])) st[i] = edge;
        m_findings.addPlace(st[0], {st[1], 0}, distance);
    }

    /// A curve may run along one part of the other while another part turns back or crosses both.
    void dropFollowed(const Arc& a, Arcs& near) {
        std::vector<Arcs> strands;
        for (const Arc* arc : near) {
            if (strands.empty() || !runsOn(strands.back(), *arc)) strands.emplace_back();
            strands.back().push_back(arc);
        }
        const bool isOverJoint = strands.size() > 1 && strands[0][0]->from == m_b.start() &&
                                 strands.back().back()->to == m_b.end() &&
                                 runsOn(strands.back(), *strands[0][0]);
        if (isOverJoint) {
            strands.back().insert(strands.back().end(), strands[0].begin(), strands[0].end());
            strands.erase(strands.begin());
        }
        near.clear();
        for (const Arcs& strand : strands)
            if (canReturn(a.directions) || canReturn(strand[0]->directions) || !follows(a, strand))
                near.insert(near.end(), strand.begin(), strand.end());
    }

    /// Whether an arc goes on where others end, and leads on the same way: then no place is passed twice. A curve may also
    /// come by the same place again later.
    bool runsOn(const Arcs& strand, const Arc& next) const {
        const Arc& last = *strand.back();
        if (next.from - last.to > roundingOf(*next.spline) || !joins(last, next)) return false;
        const Cone &way = strand[0]->directions, &turned = next.directions;
        const double angle = std::atan2(length(cross(way.axis, turned.axis)), dot(way.axis, turned.axis));
        return angle + turned.angle <= kMostTurn;
    }

    /// Notes an arc that keeps within the tolerance of its neighbours.
    bool follows(const Arc& a, const Arcs& near) {
        const int samples = 2 * (a.spline->degree + near[0]->spline->degree) + 2;
        std::vector<Stretch::End> places(samples + 1);
        for (int i = 0; i <= samples; ++i) {
            // Both ends first: they fail most often.
            const int k = i == 0 ? 0 : i == 1 ? samples : i - 1;
            const double t = k == samples ? a.to : a.from + (a.to - a.from) * k / samples;
            const Vector3 point = a.at(t);
            CurvePoint best{0, std::nextafter(m_tolerance, HUGE_VAL)};
            bool any = false;
            for (const Arc* b : near) {
                CurvePoint found;
                if (closestOnSpline(*b->spline, point.data(), found, best.distance, b->from, b->to))
                    best = found, any = true;
            }
            if (!any) return false;
            places[k] = {t, {best.t, 0}};
        }
        // Where the others come by twice, the nearest places leap from one passage to the other.
        for (int i = 1; i <= samples; ++i) {
            const Stretch::End &last = places[i - 1], &next = places[i];
            const Vector3 from = a.at(last.t),
                          between = m_partner.at(m_partner.between(last.other, next.other, 0.39));
            if (length(between - from) > length(a.at(next.t) - from) + 4 * m_tolerance) return false;
        }
        m_findings.addStretch(places);
        return true;
    }

    bool joins(const Arc& a, const Arc& b) const {
        return length(a.points.back() - b.points.front()) <= m_tolerance;
    }

    /// Without a turn of a right angle a curve can't come back to itself.
    static constexpr double kMostTurn = 1.5;
    static bool canReturn(const Cone& directions) { return directions.angle > kMostTurn; }
    static bool canReturn(const Arc& a, const Arc& b) {
        Vector3 steps[2 * kMaxDegree];
        size_t count = 0;
        for (const Arc* arc : {&a, &b})
            for (size_t i = 1; i < arc->points.size(); ++i)
                steps[count++] = arc->points[i] - arc->points[i - 1];
        if (!canReturn(coneOf({steps, count}))) return false;
        // A long step leads the others' axis astray: past a right angle, a short one seems to turn back.
        for (size_t i = 0; i < count; ++i) steps[i] = unit(steps[i]);
        return canReturn(coneOf({steps, count}));
    }

    void meetSelf(const Arc& a) {
        if (!canReturn(a.directions) || a.size() <= 4 * m_tolerance || !a.canHalve()) return;
        if (++m_steps >= m_mostSteps) return;
        const auto halves = a.halves();
        meetSelf(halves[0]);
        meetSelf(halves[1]);
        meetNeighbour(halves[0], halves[1]);
    }

    /// b goes on where a ends.
    void meetNeighbour(const Arc& a, const Arc& b) {
        if (!canReturn(a, b) || std::min(a.size(), b.size()) <= 4 * m_tolerance) return;
        if (++m_steps >= m_mostSteps || !a.canHalve() || !b.canHalve()) return;
        const auto first = a.halves(), second = b.halves();
        const bool isSeam = a.from > b.from;
        const auto ordered = [&](const Arc& x, const Arc& y) { isSeam ? meet(y, {&x}) : meet(x, {&y}); };
        ordered(first[0], second[0]);
        ordered(first[0], second[1]);
        ordered(first[1], second[1]);
        meetNeighbour(first[1], second[0]);
    }

    const CurveView &m_a, &m_b;
    const CurvePartner m_partner;
    const double m_tolerance;
    Findings m_findings;
    const bool m_isSelf;
    size_t m_steps = 0, m_mostSteps = 0;
};

/// What a curve's search with itself finds, without what only shows that the curve hangs together.
class SelfPlaces {
 public:
    SelfPlaces(const CurveView& curve, double tolerance)
        : m_curve(curve), m_tolerance(tolerance), m_isClosed(curve.isClosed(tolerance)) {}

    void sort(std::vector<Stretch>& found) const {
        std::erase_if(found, [&](const Stretch& s) {
            const double t = s.from.t, other = s.from.other[0];
            if (s.isOverlap) return false;
            return isBesideCorner(t, other) ||
                   (m_isClosed && staysTogether(t, other, m_curve.start(), m_curve.end()));
        });
        if (!m_isClosed) return;
        // What lies on the joint comes from both sides of it, as (start, t) and as (t, end).
        const std::vector<Stretch> all = found;
        std::erase_if(found, [&](const Stretch& s) {
            const double t = s.from.t, other = s.from.other[0];
            if (s.isOverlap) return false;
            if (isAt(other, m_curve.end())) return hasEnd(all, m_curve.start(), t, Among::All);
            return isAt(t, m_curve.start()) && hasEnd(all, other, m_curve.end(), Among::Overlaps);
        });
    }

 private:
    bool isAt(double t, double place) const {
        return std::ranges::all_of(std::array{0., 0.31, 0.5}, [&](double run) {
            return length(m_curve.at(t + run * (place - t)) - m_curve.at(place)) <= 4 * m_tolerance;
        });
    }

    enum class Among { All, Overlaps };
    bool hasEnd(const std::vector<Stretch>& found, double t, double other, Among among) const {
        return std::ranges::any_of(found, [&](const Stretch& s) {
            return (s.isOverlap || among == Among::All) &&
                   ((isAt(s.from.t, t) && isAt(s.from.other[0], other)) ||
                    (isAt(s.to.t, t) && isAt(s.to.other[0], other)));
        });
    }

    /// Both sides of a sharp corner come close before they join. The tip is the farthest place between: golden section.
    bool isBesideCorner(double s, double t) const {
        constexpr double kGolden = 0.381966011250105;
        struct Place {
            double t;
            Vector3 point;
        };
        const auto placeAt = [&](double at) { return Place{at, m_curve.at(at)}; };
        Place low = placeAt(s), high = placeAt(t);
        const Vector3 place = low.point;
        const auto towards = [&](const Place& from, const Place& to) {
            return placeAt(from.t + kGolden * (to.t - from.t));
        };
        Place a = towards(low, high), b = towards(high, low);
        for (int i = 0; i < 60; ++i) {
            if (length(a.point - place) < length(b.point - place))
                low = a, a = b, b = towards(high, low);
            else
                high = b, b = a, a = towards(low, high);
            // Loops are told from corners long before their tip is known well.
            const double known = length(high.point - low.point);
            if (i % 4 == 3 && !staysTogether(s, t, low.t, high.t, 2 * known)) return false;
        }
        return staysTogether(s, t, low.t, high.t);
    }

    /// Whether the way from two places to where the curve hangs together never opens.
    bool staysTogether(double s, double t, double joinS, double joinT, double unknown = 0) const {
        for (const int i : {4, 2, 6, 1, 3, 5, 7})
            if (length(m_curve.at(s + (joinS - s) * i / 8) - m_curve.at(t + (joinT - t) * i / 8)) >
                4 * m_tolerance + unknown)
                return false;
        return true;
    }

    const CurveView& m_curve;
    const double m_tolerance;
    const bool m_isClosed;
};

}  // namespace

CurveMeetings findMeetings(const CurveView& a, const CurveView& b, double tolerance) {
    return CurveMeeting(a, b, false, tolerance).run();
}

CurveMeetings findSelfMeetings(const CurveView& curve, double tolerance) {
    CurveMeetings meetings = CurveMeeting(curve, curve, true, tolerance).runSelf();
    SelfPlaces(curve, tolerance).sort(meetings.found);
    return meetings;
}

}  // namespace nurbs
