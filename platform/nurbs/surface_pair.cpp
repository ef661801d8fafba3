/*
 * Follows the curves in which two surfaces meet. A place is four parameters, u and v on the first
 * surface and then on the second, and it counts as common when the two points lie within the
 * tolerance. The tracer steps along the tangent, lets join pull the guess back onto both surfaces,
 * and judges the result by its frame before keeping it. Where the surfaces touch, the normals give
 * no tangent, and second derivatives tell the directions instead. A branch is walked both ways
 * from its start and put together as one list of points.
 */
#include "nurbs/surface_pair.h"

#include <algorithm>

#include "nurbs/approach.h"
#include "nurbs/build.h"
#include "nurbs/records.h"

namespace nurbs {

SurfacePair::SurfacePair(const zq_surface& first, const zq_surface& second, double tolerance)
    : m_surfaces{SurfaceView(first), SurfaceView(second)},
      m_from{first.u.start(), first.v.start(), second.u.start(), second.v.start()},
      m_to{first.u.end(), first.v.end(), second.u.end(), second.v.end()},
      m_tolerance(tolerance) {
    // The size is the smaller of the two box diagonals: boxes with diagonals 5 and 12 give 5. It
    // stays HUGE_VAL when neither surface yields a box.
    m_size = HUGE_VAL;
    for (const zq_surface* s : {&first, &second}) {
        zq_mmbox box;
        if (zq_box_get(s, &box) != 0) continue;
        m_size = std::min(m_size, length(Vector3{box.max[0] - box.min[0], box.max[1] - box.min[1],
                                                 box.max[2] - box.min[2]}));
    }
}

// Writes the point to out[0..2], the u derivative to out[3..5] and the v derivative to out[6..8];
// order 2 adds uu, uv and vv up to out[17]. At the upper end of a range or beyond it, derivatives
// are taken from the left, where the surface still is.
bool SurfacePair::evaluateAt(int i, const PairPlace& x, int order, double* out) const {
    return evaluate(m_surfaces[i], x[2 * i], x[2 * i + 1], order, out,
                    x[2 * i] >= m_to[2 * i] ? Side::Left : Side::Right,
                    x[2 * i + 1] >= m_to[2 * i + 1] ? Side::Left : Side::Right);
}

// Moves the place on surface i towards the middle of its domain until the two derivatives span a
// plane, so that a normal exists. In a range from 0 to 1 the last try takes 0 to 0.005. The other
// surface's parameters stay, and the last try is returned even if it fails the test.
PairPlace SurfacePair::besidePole(int i, const PairPlace& x) const {
    PairPlace beside = x;
    for (const double inwards : {0.0, 1e-6, 1e-4, 1e-2}) {
        for (int k = 2 * i; k < 2 * i + 2; ++k)
            beside[k] = x[k] + inwards * (0.5 * (m_from[k] + m_to[k]) - x[k]);
        double d[9] = {};
        evaluateAt(i, beside, 1, d);
        const Vector3 u = {d[3], d[4], d[5]}, v = {d[6], d[7], d[8]};
        if (length(cross(u, v)) > 1e-9 * std::max(dot(u, u), dot(v, v))) break;
    }
    return beside;
}

// The points come from x itself and only the normals from beside a pole. The sine is that of the
// angle between the normals, so it falls to zero where the surfaces touch.
SurfacePair::Frame SurfacePair::frameAt(const PairPlace& x) const {
    Frame frame;
    frame.x = x;
    Vector3 places[2];
    for (int i = 0; i < 2; ++i) {
        double d[9] = {};
        evaluateAt(i, x, 1, d);
        places[i] = {d[0], d[1], d[2]};
        evaluateAt(i, besidePole(i, x), 1, d);
        frame.normals[i] = unit(cross(Vector3{d[3], d[4], d[5]}, Vector3{d[6], d[7], d[8]}));
    }
    frame.place = 0.5 * (places[0] + places[1]);
    frame.distance = length(places[0] - places[1]);
    const Vector3 direction = cross(frame.normals[0], frame.normals[1]);
    frame.sine = length(direction);
    frame.direction = unit(direction);
    return frame;
}

// Changes x within the given limits until the surfaces' points coincide. With a plane, a fourth
// equation holds the midpoint of the two points on it, which fixes the place along the curve;
// without one that row is zero. Answers the remaining gap alone, without the plane's share, or
// HUGE_VAL on failure.
double SurfacePair::join(PairPlace& x, const PairPlace& from, const PairPlace& to, const Vector3* plane,
                         const Vector3& across) const {
    double distance = 0;
    const auto difference = [&](const double* at, double* r, double(*columns)[4]) {
        double p[9], q[9];
        const PairPlace place = {at[0], at[1], at[2], at[3]};
        if (!evaluateAt(0, place, 1, p) || !evaluateAt(1, place, 1, q)) return false;
        double square = 0;
        r[3] = 0;
        for (int i = 0; i < 4; ++i) columns[i][3] = 0;
        for (int c = 0; c < 3; ++c) {
            r[c] = p[c] - q[c];
            square += r[c] * r[c];
            // The residual is first point minus second, so the second surface's derivatives enter
            // negated here, but not in the plane's row, which measures the midpoint.
            columns[0][c] = p[3 + c], columns[1][c] = p[6 + c];
            columns[2][c] = -q[3 + c], columns[3][c] = -q[6 + c];
            if (!plane) continue;
            r[3] += (0.5 * (p[c] + q[c]) - (*plane)[c]) * across[c];
            columns[0][3] += 0.5 * p[3 + c] * across[c], columns[1][3] += 0.5 * p[6 + c] * across[c];
            columns[2][3] += 0.5 * q[3 + c] * across[c], columns[3][3] += 0.5 * q[6 + c] * across[c];
        }
        distance = std::sqrt(square);
        return true;
    };
    if (!(approach<4, 4>(difference, from.data(), to.data(), x.data()) < HUGE_VAL)) return HUGE_VAL;
    double r[4], columns[4][4];
    // Evaluated once more so that the distance belongs to the final x, whatever place was tried
    // last.
    return difference(x.data(), r, columns) ? distance : HUGE_VAL;
}

// Parameter change per unit of way along a direction, by least squares in each tangent plane. With
// u = (2,0,0), v = (0,1,0) and direction (1,0,0), det is 4 and the change is 2 / 4 = 0.5 in u and
// 0 in v. Where both derivatives vanish the change stays zero.
PairPlace SurfacePair::along(const PairPlace& x, const Vector3& direction) const {
    PairPlace change = {};
    for (int i = 0; i < 2; ++i) {
        double d[9] = {};
        evaluateAt(i, x, 1, d);
        const Vector3 u = {d[3], d[4], d[5]}, v = {d[6], d[7], d[8]};
        const double uu = dot(u, u), uv = dot(u, v), vv = dot(v, v), du = dot(u, direction),
                     dv = dot(v, direction);
        const double det = uu * vv - uv * uv;
        if (det > 1e-12 * uu * vv) {
            change[2 * i] = (vv * du - uv * dv) / det;
            change[2 * i + 1] = (uu * dv - uv * du) / det;
        } else if (uu > vv) {  // at a pole only one parameter moves the point
            change[2 * i] = du / uu;
        } else if (vv > 0) {
            change[2 * i + 1] = dv / vv;
        }
    }
    return change;
}

// Compares the second-order bend of both surfaces over their common tangent plane, so it is meant
// for places where they touch. The rates are second derivatives of the gap: after a way s it has
// grown by rate * s * s / 2.
SurfacePair::Parting SurfacePair::partingAt(const Frame& frame) const {
    const Vector3 normal = frame.normals[0];
    // An axis well away from the normal keeps the cross product from vanishing: if the x part is
    // 0.7 or more, the y part of a unit normal is at most about 0.71.
    const Vector3 any = std::abs(normal[0]) < 0.7 ? Vector3{1, 0, 0} : Vector3{0, 1, 0};
    const Vector3 e = unit(cross(normal, any)), f = cross(normal, e);
    // How fast the surfaces part along a direction.
    const auto parting = [&](const Vector3& direction) {
        double heights[2];
        for (int i = 0; i < 2; ++i) {
            const PairPlace x = besidePole(i, frame.x), d = along(x, direction);
            double s[18] = {};
            evaluateAt(i, x, 2, s);
            Vector3 bend;
            for (int c = 0; c < 3; ++c)
                bend[c] = s[9 + c] * d[2 * i] * d[2 * i] + 2 * s[12 + c] * d[2 * i] * d[2 * i + 1] +
                          s[15 + c] * d[2 * i + 1] * d[2 * i + 1];
            // Each surface bends along its own normal: near poles the other one's would see the parameters turn.
            const Vector3 own = unit(cross(Vector3{s[3], s[4], s[5]}, Vector3{s[6], s[7], s[8]}));
            heights[i] = dot(own, bend) * (dot(own, normal) < 0 ? -1 : 1);
        }
        return heights[0] - heights[1];
    };
    // The mixed term comes from the form's value on e + f, which is ee + 2 * ef + ff: values 5, 1
    // and 2 give ef = 1.
    const double ee = parting(e), ff = parting(f), ef = 0.5 * (parting(e + f) - ee - ff);
    // Principal directions of the quadratic form, and where it vanishes.
    const double angle = 0.5 * std::atan2(2 * ef, ee - ff), c = std::cos(angle), s = std::sin(angle);
    const double first = ee * c * c + 2 * ef * c * s + ff * s * s, second = ee + ff - first;
    return {{c * e + s * f, -s * e + c * f}, {first, second}};
}

double SurfacePair::reach(const Frame& frame) const {
    const Parting parting = partingAt(frame);
    const double fastest = std::max(std::abs(parting.rates[0]), std::abs(parting.rates[1]));
    return std::sqrt(2 * m_tolerance / std::max(fastest, 1e-300));
}

// The gap stays zero where the quadratic form vanishes. One rate near zero gives a single
// direction, and equal signs give none. Rates 2 and -0.5 give slope 2, since 2 - 0.5 * 2 * 2 = 0,
// and so two directions. If both rates are zero, the first test holds and q is returned.
std::vector<Vector3> SurfacePair::touchingDirections(const Frame& frame) const {
    const Parting parting = partingAt(frame);
    const auto& [p, q] = parting.directions;
    const double first = parting.rates[0], second = parting.rates[1];
    if (std::abs(second) <= 1e-3 * std::abs(first)) return {q};
    if (std::abs(first) <= 1e-3 * std::abs(second)) return {p};
    if (first * second > 0) return {};
    const double slope = std::sqrt(-first / second);
    return {unit(p + slope * q), unit(p - slope * q)};
}

zq_xseg::Point SurfacePair::pointAt(const Frame& frame, const Vector3& direction) const {
    zq_xseg::Point point;
    const PairPlace change = along(frame.x, direction);
    std::copy_n(frame.x.data(), 2, point.uv1);
    std::copy_n(frame.x.data() + 2, 2, point.uv2);
    std::copy_n(change.data(), 2, point.duv1);
    std::copy_n(change.data() + 2, 2, point.duv2);
    std::copy_n(frame.place.data(), 3, point.place);
    std::copy_n(direction.data(), 3, point.direction);
    return point;
}

namespace {

/// Below this sine the normals' cross product is no direction any more.
constexpr double kTouching = 1e-5;
constexpr int kMostPoints = 20000;

// Steps are lengths in space, at most a twentieth of the pair's size. The pair is held by
// reference and has to outlive the tracer.
class Tracer {
 public:
    explicit Tracer(const SurfacePair& pair) : m_pair(pair), m_longest(0.05 * pair.size()) {}

    enum class End { Edge, Closed, Lost };

    // Appends the start and then each accepted place. A refused step is halved and tried again
    // from the same place, and one that turned little lets the next grow by 1.6. Reaching
    // kMostPoints counts as lost.
    End run(const SurfacePair::Frame& start, Vector3 direction, std::vector<zq_xseg::Point>& points) {
        SurfacePair::Frame here = start;
        double step = 0.1 * m_longest;
        points.push_back(m_pair.pointAt(here, direction));
        while (points.size() < kMostPoints) {
            SurfacePair::Frame next;
            const int edge = advance(here, direction, step, next);
            if (edge >= 0 && leadsIn(here, direction, edge) && step > m_pair.tolerance()) {
                // It comes in here, but the whole step lies beyond its end: a short arc across a corner or an edge.
                step *= 0.5;
                continue;
            }
            const Vector3 turned = directionAt(next, here, direction, step);
            const double cosine = dot(turned, direction);
            const double moved = length(next.place - here.place);
            // Refuses a place off the surfaces, a turn of more than about 14 degrees, or a jump
            // much longer than the step.
            if (next.distance > m_pair.tolerance() || cosine < 0.97 || moved > 1.5 * step ||
                isRough(here, next, step)) {
                step *= 0.5;
                if (step < 1e-3 * m_pair.tolerance()) return End::Lost;
                continue;
            }
            // Halving closes in on the exit. Once the step is below four tolerances the branch
            // ends at the last accepted place, without the one beyond the gap.
            if (edge < 0 && strays(here, direction, next, turned)) {
                if (step < 4 * m_pair.tolerance()) return End::Edge;
                step *= 0.5;
                continue;
            }
            // The closing point is an exact copy of the first one. Asking for more than two points
            // keeps the start from being found again at once.
            if (points.size() > 2 && passes(start, here, next)) {
                points.push_back(points.front());
                return End::Closed;
            }
            if (moved > 1e-9 * m_pair.size()) points.push_back(m_pair.pointAt(next, turned));
            if (edge >= 0) return End::Edge;
            here = next, direction = turned;
            if (cosine > 0.995) step = std::min(1.6 * step, m_longest);
        }
        return End::Lost;
    }

 private:
    /// One step, shortened where it meets an edge. Answers the parameter whose edge that is, or -1.
    int advance(const SurfacePair::Frame& here, const Vector3& direction, double step,
                SurfacePair::Frame& next) const {
        // The guess goes straight along the tangent; join then corrects it within the plane that
        // lies one step ahead, so that it cannot slide back along the curve.
        const PairPlace change = m_pair.along(here.x, direction);
        PairPlace x = here.x;
        for (int i = 0; i < 4; ++i) x[i] += step * change[i];
        const PairPlace &from = m_pair.from(), &to = m_pair.to();
        // A little room beyond the edges shows that the curve goes on there.
        PairPlace low, high;
        for (int i = 0; i < 4; ++i) {
            const double room = 2 * step * std::abs(change[i]) + 1e-3 * (to[i] - from[i]);
            low[i] = from[i] - room, high[i] = to[i] + room;
        }
        const Vector3 plane = here.place + step * direction;
        m_pair.join(x, low, high, &plane, direction);
        int edge = -1;
        double share = 1;
        for (int i = 0; i < 4; ++i) {
            const double limit = x[i] < from[i] ? from[i] : to[i];
            if (x[i] >= from[i] && x[i] <= to[i]) continue;
            // Share of the step at which this parameter meets its limit: from 0.9 to 1.1 with
            // limit 1 it is 0.5. The smallest share is the edge met first.
            const double part = x[i] != here.x[i] ? (limit - here.x[i]) / (x[i] - here.x[i]) : 0;
            // Along an edge rounding alone leads out.
            const double slack = 0.1 * m_pair.tolerance() * std::abs(x[i] - here.x[i]) / step;
            if (std::abs(x[i] - limit) <= std::max(slack, 1e-10 * (to[i] - from[i]))) {
                x[i] = limit;
                continue;
            }
            if (part < share) share = part, edge = i;
        }
        if (edge >= 0) {
            const double limit = x[edge] < from[edge] ? from[edge] : to[edge];
            for (int i = 0; i < 4; ++i)
                x[i] = std::clamp(here.x[i] + share * (x[i] - here.x[i]), from[i], to[i]);
            x[edge] = limit;
            // With one parameter pinned to the edge, three unknowns remain for the three equations
            // of the gap, so no plane is needed.
            PairPlace lowEdge = from, highEdge = to;
            lowEdge[edge] = highEdge[edge] = limit;
            m_pair.join(x, lowEdge, highEdge);
        }
        next = m_pair.frameAt(x);
        return edge;
    }

    /// Whether a branch that stands on an edge goes into the domain from there.
    bool leadsIn(const SurfacePair::Frame& here, const Vector3& direction, int edge) const {
        const double from = m_pair.from()[edge], to = m_pair.to()[edge], near = 1e-9 * (to - from);
        const double change = m_pair.along(here.x, direction)[edge];
        return (here.x[edge] <= from + near && change > near) ||
               (here.x[edge] >= to - near && change < -near);
    }

    /// Whether the curve leaves the domain between two places inside and comes back. It ends where it leaves.
    bool strays(const SurfacePair::Frame& here, const Vector3& direction, const SurfacePair::Frame& next,
                const Vector3& turned) const {
        const double length = nurbs::length(next.place - here.place);
        // Checks the cubic through both places with these end slopes. With both places at 0,
        // slopes -1 and 1 and length 0.1, its middle lies at -0.025, outside a range that begins
        // at 0.
        const PairPlace a = m_pair.along(here.x, direction), b = m_pair.along(next.x, turned);
        for (int i = 0; i < 4; ++i) {
            const double from = m_pair.from()[i], to = m_pair.to()[i];
            const double slack =
                2 * m_pair.tolerance() * std::max(std::abs(a[i]), std::abs(b[i])) + 1e-9 * (to - from);
            for (const double s : {0.2, 0.5, 0.8}) {
                const double r = 1 - s;
                const double x = r * r * (1 + 2 * s) * here.x[i] + s * s * (1 + 2 * r) * next.x[i] +
                                 length * s * r * (r * a[i] - s * b[i]);
                if (x < from - slack || x > to + slack) return true;
            }
        }
        return false;
    }

    /// The way on. The normals' cross product keeps its side along a branch, so that a step that landed on the way back
    /// shows; it changes only where branches cross, which short steps pass straight. Between touching surfaces the way
    /// so far tells the direction.
    Vector3 directionAt(const SurfacePair::Frame& next, const SurfacePair::Frame& here,
                        const Vector3& direction, double step) const {
        const Vector3 chord = unit(next.place - here.place);
        if (chord == Vector3{}) return direction;
        // The sign that related the cross product to the way at the last place is carried over. It
        // is reversed only if a short step went straight on while the product turned almost right
        // round.
        if (next.sine > kTouching && here.sine > kTouching) {
            const Vector3 turned = dot(here.direction, direction) < 0 ? -1 * next.direction : next.direction;
            const bool isCrossing =
                step < 0.02 * m_longest && dot(turned, direction) < -0.97 && dot(chord, direction) > 0.99;
            return isCrossing ? -1 * turned : turned;
        }
        if (next.sine > kTouching)
            return dot(next.direction, direction) < 0 ? -1 * next.direction : next.direction;
        // On an arc the tangent turns as far behind the chord as before it.
        return unit(2 * dot(chord, direction) * chord - direction);
    }

    /// A step that jumped to another branch leaves the direction it took.
    static bool isRough(const SurfacePair::Frame& here, const SurfacePair::Frame& next, double step) {
        // Normals that turn by more than about 26 degrees count as a jump, unless the place moved
        // by at most a hundredth of the step, as one cut short at an edge may. Zero normals are
        // not compared.
        for (int i = 0; i < 2; ++i)
            if (dot(here.normals[i], next.normals[i]) < 0.9 && here.normals[i] != Vector3{} &&
                next.normals[i] != Vector3{})
                return length(next.place - here.place) > 0.01 * step;
        return false;
    }

    /// Whether the branch comes back to its start between two places.
    bool passes(const SurfacePair::Frame& start, const SurfacePair::Frame& here,
                const SurfacePair::Frame& next) const {
        // The start has to lie beside the chord, at most a fifth of its length away. A chord of no
        // length makes run not a number, which the negated test refuses.
        const Vector3 chord = next.place - here.place, way = start.place - here.place;
        const double run = dot(way, chord) / dot(chord, chord);
        if (!(run >= 0 && run <= 1 + 1e-9) || length(way - run * chord) > 0.2 * length(chord)) return false;
        PairPlace x;
        for (int i = 0; i < 4; ++i) x[i] = here.x[i] + run * (next.x[i] - here.x[i]);
        const Vector3 across = unit(chord);
        m_pair.join(x, m_pair.from(), m_pair.to(), &start.place, across);
        // On the other side of a seam the branch only comes to its edge.
        for (int i = 0; i < 4; ++i)
            if (std::abs(x[i] - start.x[i]) > 0.1 * (m_pair.to()[i] - m_pair.from()[i])) return false;
        return length(m_pair.frameAt(x).place - start.place) <= 2 * m_pair.tolerance() + 1e-3 * length(chord);
    }

    const SurfacePair& m_pair;
    const double m_longest;
};

}  // namespace

// Without a given direction the start's cross product is used, and a zero one answers false with
// no points. Also false when either way was lost or fewer than two points remain. The tangent flag
// is judged at the start alone.
bool trace(const SurfacePair& pair, const PairPlace& start, const Vector3* given, zq_xseg& branch) {
    const SurfacePair::Frame frame = pair.frameAt(start);
    const Vector3 direction = given ? *given : frame.direction;
    if (direction == Vector3{}) return false;
    branch.tangent = frame.sine <= kTouching;

    Tracer tracer(pair);
    std::vector<zq_xseg::Point> ahead, back;
    const auto end = tracer.run(frame, direction, ahead);
    branch.closed = end == Tracer::End::Closed;
    bool isWhole = end != Tracer::End::Lost;
    if (!branch.closed) isWhole &= tracer.run(frame, -1 * direction, back) != Tracer::End::Lost;

    // The way back is turned round and put before the way ahead.
    for (auto p = back.rbegin(); p != back.rend() && back.size() > 1; ++p) {
        // The first point of the way back is the start, which the way ahead also holds: back S, A,
        // B and ahead S, C become B, A, S, C. Slopes and directions are negated because these
        // points were walked the other way.
        if (p + 1 == back.rend()) break;
        for (double* d : {p->duv1, p->duv2}) d[0] = -d[0], d[1] = -d[1];
        for (double& d : p->direction) d = -d;
        branch.points.push_back(*p);
    }
    branch.points.insert(branch.points.end(), ahead.begin(), ahead.end());
    return isWhole && branch.points.size() > 1;
}

}  // namespace nurbs
