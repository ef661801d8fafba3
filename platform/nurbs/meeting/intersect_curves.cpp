#include <algorithm>

#include "nurbs/closest/closest.h"
#include "nurbs/closest/closest_search.h"
#include "nurbs/curves/knots.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/meeting/meetings.h"
#include "nurbs/numbers/approach.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/records.h"

using namespace nurbs;

namespace {

using Pieces = std::vector<SplineView>;

/// Only curves that keep the tolerance's distance over long stretches need more steps than this.
constexpr int kMostSteps = 200000;

double startOf(const SplineView& s) {
    return s.knots[s.degree - 1];
}
double endOf(const SplineView& s) {
    return s.knots[s.degree - 1 + s.spans];
}

Vector3 placeOn(const Pieces& pieces, double t) {
    Vector3 place = {};
    for (const SplineView& piece : pieces)
        if (t <= endOf(piece) || &piece == &pieces.back()) {
            evaluate(piece, t, 0, place.data());
            break;
        }
    return place;
}

/// Brings two splines together between parameters. Answers the distance left.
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
            columns[0][c] = c < dim ? p[dim + c] : 0;
            columns[1][c] = c < dim ? -q[dim + c] : 0;
        }
        return true;
    };
    return approach<2>(difference, from, to, st);
}

class CurveMeeting {
 public:
    CurveMeeting(const Pieces& a, const Pieces& b, double tolerance)
        : m_b(b), m_tolerance(tolerance), m_findings(a, tolerance) {}

    /// False when the search had to be given up.
    bool run(const std::vector<Arc>& a, const std::vector<Arc>& b) {
        for (const Arc& arc : a) meet(arc, b);
        return m_steps < kMostSteps;
    }

    /// Every arc with all that follow. Neighbours always meet where they join, which is no crossing.
    bool runSelf(const std::vector<Arc>& arcs) {
        m_isSelf = true;
        for (size_t i = 0; i < arcs.size(); ++i) {
            meetSelf(arcs[i]);
            const bool isClosed = i == 0 && arcs.size() > 2 && joins(arcs.back(), arcs[0]);
            const size_t end = arcs.size() - (isClosed ? 1 : 0);
            if (i + 2 < end) meet(arcs[i], {arcs.begin() + i + 2, arcs.begin() + end});
            if (i + 1 < arcs.size()) meetNeighbour(arcs[i], arcs[i + 1]);
            if (isClosed) meetNeighbour(arcs.back(), arcs[0]);
        }
        return m_steps < kMostSteps;
    }

    std::vector<Stretch> result() {
        return m_findings.result({
            [&](const Partner::Place& place) { return placeOn(m_b, place[0]); },
            [&](const Vector3& point, const Stretch& between, Partner::Place& place, double& distance) {
                const double t0 = between.from.other[0], t1 = between.to.other[0];
                return nearest(m_b, point, std::min(t0, t1), std::max(t0, t1), place[0], distance);
            },
            [&](const Partner::Place& place) {
                return place[0] == startOf(m_b.front()) || place[0] == endOf(m_b.back());
            },
            m_isSelf,
        });
    }

 private:
    static bool nearest(const Pieces& pieces, const Vector3& point, double from, double to, double& t,
                        double& distance) {
        CurvePoint best{0, 1e300};
        for (const SplineView& piece : pieces) {
            if (from > endOf(piece) || to < startOf(piece)) continue;
            CurvePoint found;
            if (closestOnSpline(piece, point.data(), found, best.distance, from, to)) best = found;
        }
        t = best.t, distance = best.distance;
        return best.distance < 1e300;
    }

    void meet(const Arc& a, const std::vector<Arc>& others) {
        if (++m_steps >= kMostSteps) return;
        std::vector<Arc> near;
        for (const Arc& b : others)
            if (!areApart(a, b)) near.push_back(b);
        const bool isSteep =
            std::all_of(near.begin(), near.end(), [&](const Arc& b) { return crossOnce(a, b, kSteep); });
        if (near.empty() || (!isSteep && follows(a, near))) return;
        std::erase_if(near, [&](const Arc& b) {
            const bool isSolved = crossOnce(a, b);
            if (isSolved) solve(a, b);
            return isSolved;
        });
        if (near.empty() || a.size() <= 0.25 * m_tolerance || !a.canHalve()) return;
        std::vector<Arc> parts;
        for (const Arc& b : near) {
            if (b.size() <= 0.75 * a.size() || b.size() <= 0.25 * m_tolerance || !b.canHalve()) {
                parts.push_back(b);
                continue;
            }
            for (Arc& half : b.halves()) parts.push_back(std::move(half));
        }
        for (const Arc& half : a.halves()) meet(half, parts);
    }

    bool areApart(const Arc& a, const Arc& b) const {
        for (int c = 0; c < 3; ++c)
            if (a.min[c] - b.max[c] > m_tolerance || b.min[c] - a.max[c] > m_tolerance) return true;
        // Arcs side by side are told apart across their direction.
        const Vector3 chord = unit(a.points.back() - a.points.front());
        Vector3 across = 0.5 * (b.min + b.max) - 0.5 * (a.min + a.max);
        across = unit(across - dot(across, chord) * chord);
        if (gapAlong(across, a.points, b.points) > m_tolerance) return true;
        const Vector3 beside = unit(a.spline->dim == 2 ? Vector3{-chord[1], chord[0], 0}
                                                       : cross(chord, b.points.back() - b.points.front()));
        return gapAlong(beside, a.points, b.points) > m_tolerance;
    }

    /// No chord of one has the direction of any chord of the other.
    static bool crossOnce(const Arc& a, const Arc& b, double margin = 0) {
        const double spread = a.directions.angle + b.directions.angle;
        const Vector3 &d = a.directions.axis, &e = b.directions.axis;
        const double between = std::atan2(length(cross(d, e)), std::abs(dot(d, e)));
        return spread + margin < between;
    }

    void solve(const Arc& a, const Arc& b) {
        const double from[2] = {a.from, b.from}, to[2] = {a.to, b.to};
        double st[2] = {0.5 * (a.from + a.to), 0.5 * (b.from + b.to)};
        double distance = approachCurves(*a.spline, *b.spline, from, to, st);
        if (!(distance <= m_tolerance)) return;
        // The nearest place of all may lie just beyond: then both arcs find the same.
        const double start[2] = {startOf(*a.spline), startOf(*b.spline)};
        const double end[2] = {endOf(*a.spline), endOf(*b.spline)};
        double polished[2] = {st[0], st[1]};
        const double nearer = approachCurves(*a.spline, *b.spline, start, end, polished);
        if (nearer < distance && length(a.at(polished[0]) - a.at(st[0])) <= 100 * m_tolerance)
            distance = nearer, std::copy_n(polished, 2, st);
        // Ends are told exactly.
        for (int i = 0; i < 2; ++i)
            for (const double edge : {start[i], end[i]})
                if (std::abs(st[i] - edge) <= 1e-12 * (end[i] - start[i])) st[i] = edge;
        m_findings.addPlace(st[0], {st[1], 0}, distance);
    }

    /// Notes an arc that keeps within the tolerance of its neighbours.
    bool follows(const Arc& a, const std::vector<Arc>& near) {
        const int samples = 2 * (a.spline->degree + near[0].spline->degree) + 2;
        Stretch::End ends[2];
        for (int i = 0; i <= samples; ++i) {
            // Both ends first: they fail most often.
            const int k = i == 0 ? 0 : i == 1 ? samples : i - 1;
            const double t = k == samples ? a.to : a.from + (a.to - a.from) * k / samples;
            const Vector3 point = a.at(t);
            CurvePoint best{0, std::nextafter(m_tolerance, HUGE_VAL)};
            bool any = false;
            for (const Arc& b : near) {
                CurvePoint found;
                if (closestOnSpline(*b.spline, point.data(), found, best.distance, b.from, b.to))
                    best = found, any = true;
            }
            if (!any) return false;
            if (i < 2) ends[i] = {t, {best.t, 0}};
        }
        m_findings.addStretch(ends[0], ends[1]);
        return true;
    }

    bool joins(const Arc& a, const Arc& b) const {
        return length(a.points.back() - b.points.front()) <= m_tolerance;
    }

    void meetSelf(const Arc& a) {
        if (a.directions.angle < 1.5 || a.size() <= 4 * m_tolerance || !a.canHalve()) return;
        if (++m_steps >= kMostSteps) return;
        const auto halves = a.halves();
        meetSelf(halves[0]);
        meetSelf(halves[1]);
        meetNeighbour(halves[0], halves[1]);
    }

    /// b goes on where a ends. Together they can only cross when they turn by more than a right angle.
    void meetNeighbour(const Arc& a, const Arc& b) {
        std::vector<Vector3> steps;
        for (const Arc* arc : {&a, &b})
            for (size_t i = 1; i < arc->points.size(); ++i)
                steps.push_back(arc->points[i] - arc->points[i - 1]);
        if (coneOf(steps).angle < 1.5 || std::min(a.size(), b.size()) <= 4 * m_tolerance) return;
        if (++m_steps >= kMostSteps || !a.canHalve() || !b.canHalve()) return;
        const auto first = a.halves(), second = b.halves();
        const bool isSeam = a.from > b.from;
        const auto ordered = [&](const Arc& x, const Arc& y) { isSeam ? meet(y, {x}) : meet(x, {y}); };
        ordered(first[0], second[0]);
        ordered(first[0], second[1]);
        ordered(first[1], second[1]);
        meetNeighbour(first[1], second[0]);
    }

    const Pieces& m_b;
    const double m_tolerance;
    Findings m_findings;
    bool m_isSelf = false;
    int m_steps = 0;
};

/// What a curve's search with itself finds, without what only shows that the curve hangs together.
class SelfPlaces {
 public:
    SelfPlaces(const Pieces& pieces, double tolerance)
        : m_pieces(pieces),
          m_tolerance(tolerance),
          m_start(startOf(pieces.front())),
          m_end(endOf(pieces.back())),
          m_isClosed(length(placeOn(pieces, m_start) - placeOn(pieces, m_end)) <= tolerance) {}

    void sort(std::vector<Stretch>& found) const {
        std::erase_if(found, [&](const Stretch& s) {
            const double t = s.from.t, other = s.from.other[0];
            if (s.isOverlap && !parts(s)) return false;
            const double corner = farthestBetween(t, other);
            return staysTogether(t, other, corner, corner) ||
                   (m_isClosed && staysTogether(t, other, m_start, m_end));
        });
        if (!m_isClosed) return;
        // A crossing at the joint comes from both sides of it: as (start, t) and as (t, end).
        std::erase_if(found, [&](const Stretch& s) {
            return !s.isOverlap && isAt(s.from.other[0], m_end) &&
                   std::any_of(found.begin(), found.end(), [&](const Stretch& other) {
                       return &other != &s && isAt(other.from.t, m_start) &&
                              isAt(other.from.other[0], s.from.t);
                   });
        });
    }

 private:
    bool isAt(double t, double place) const {
        return length(placeOn(m_pieces, t) - placeOn(m_pieces, place)) <= 4 * m_tolerance &&
               length(placeOn(m_pieces, 0.5 * (t + place)) - placeOn(m_pieces, place)) <= 4 * m_tolerance;
    }

    /// The sides of a corner part evenly. A curve that runs back over itself doesn't.
    bool parts(const Stretch& s) const {
        const auto gap = [&](double run) {
            return length(placeOn(m_pieces, s.from.t + run * (s.to.t - s.from.t)) -
                          placeOn(m_pieces, s.from.other[0] + run * (s.to.other[0] - s.from.other[0])));
        };
        const double outer = std::max(gap(0), gap(1)), inner = std::min(gap(0), gap(1));
        return outer > 1e-3 * m_tolerance && inner < 0.9 * outer && gap(0.5) > 0.2 * outer;
    }

    /// The tip, where both sides of a sharp corner lie between two places: golden section.
    double farthestBetween(double s, double t) const {
        constexpr double kGolden = 0.381966011250105;
        const Vector3 place = placeOn(m_pieces, s);
        const auto distance = [&](double at) { return length(placeOn(m_pieces, at) - place); };
        double low = s, high = t;
        for (int i = 0; i < 60; ++i) {
            const double a = low + kGolden * (high - low), b = high - kGolden * (high - low);
            (distance(a) < distance(b) ? low : high) = distance(a) < distance(b) ? a : b;
        }
        return 0.5 * (low + high);
    }

    /// Both sides of a sharp corner come close before they join: the way from the places to the corner never opens.
    bool staysTogether(double s, double t, double cornerS, double cornerT) const {
        constexpr int kSteps = 8;
        for (int i = 1; i < kSteps; ++i)
            if (length(placeOn(m_pieces, s + (cornerS - s) * i / kSteps) -
                       placeOn(m_pieces, t + (cornerT - t) * i / kSteps)) > 4 * m_tolerance)
                return false;
        return true;
    }

    const Pieces& m_pieces;
    const double m_tolerance, m_start, m_end;
    const bool m_isClosed;
};

void store(const Pieces& a, const Pieces& b, const std::vector<Stretch>& found, zq_ccxh& header) {
    for (const Stretch& s : found) {
        zq_ccxd hit;
        hit.t1 = s.from.t, hit.t2 = s.from.other[0];
        hit.end1 = s.to.t, hit.end2 = s.to.other[0];
        hit.overlap = s.isOverlap;
        const Vector3 p = placeOn(a, hit.t1), q = placeOn(b, hit.t2);
        const Vector3 pe = placeOn(a, hit.end1), qe = placeOn(b, hit.end2);
        for (int c = 0; c < 3; ++c) {
            hit.point[c] = 0.5 * (p[c] + q[c]);
            hit.endPoint[c] = 0.5 * (pe[c] + qe[c]);
        }
        hit.distance = length(p - q);
        header.hits.push_back(hit);
    }
}

bool hasTolerance(double tolerance) {
    return tolerance > 0 && std::isfinite(tolerance);
}

}  // namespace

std::unique_ptr<zq_ccxh> zq_bld_ccxh(const zq_curve* curve1, const zq_curve* curve2) {
    return zq_bld_ccxh_eps(curve1, curve2, ZQ_tol_dist);
}

std::unique_ptr<zq_ccxh> zq_bld_ccxh_eps(const zq_curve* curve1, const zq_curve* curve2, double tolerance) {
    auto header = std::make_unique<zq_ccxh>();
    header->curve1 = curve1, header->curve2 = curve2, header->tolerance = tolerance;
    return header;
}

int zq_x_crv_crv(zq_ccxh* header) {
    if (!header) return -1;
    header->hits.clear();
    const Pieces a = piecesOf(header->curve1), b = piecesOf(header->curve2);
    if (a.empty() || b.empty() || a[0].dim != b[0].dim || !hasTolerance(header->tolerance)) return -1;
    CurveMeeting meeting(a, b, header->tolerance);
    if (!meeting.run(arcsOf(a), arcsOf(b))) return -1;
    store(a, b, meeting.result(), *header);
    return 0;
}

int zq_x_crv_crv_eps(zq_ccxh* header) {
    return zq_x_crv_crv(header);
}

int zq_x_crv_self(zq_ccxh* header) {
    if (!header) return -1;
    header->hits.clear();
    const Pieces pieces = piecesOf(header->curve1);
    if (pieces.empty() || !hasTolerance(header->tolerance)) return -1;
    CurveMeeting meeting(pieces, pieces, header->tolerance);
    if (!meeting.runSelf(arcsOf(pieces))) return -1;
    std::vector<Stretch> found = meeting.result();
    SelfPlaces(pieces, header->tolerance).sort(found);
    store(pieces, pieces, found, *header);
    return 0;
}

int zq_extr_bs_bs_it(const zq_spline* a, const zq_spline* b, double* s, double* t) {
    const Pieces first = pieceOf(a), second = pieceOf(b);
    if (first.empty() || second.empty() || first[0].dim != second[0].dim || !s || !t) return 0;
    if (!std::isfinite(*s) || !std::isfinite(*t)) return 0;
    const double from[2] = {startOf(first[0]), startOf(second[0])},
                 to[2] = {endOf(first[0]), endOf(second[0])};
    double st[2] = {std::clamp(*s, from[0], to[0]), std::clamp(*t, from[1], to[1])};
    if (!std::isfinite(approachCurves(first[0], second[0], from, to, st))) return 0;
    *s = st[0], *t = st[1];
    return 1;
}
