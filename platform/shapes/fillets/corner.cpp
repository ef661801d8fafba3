// Where two blends' edges cross, both lie on the same face. A cut that leaves one of them as the other's edge would go on has the face's
// own bend and twist there, and so has the cut of the other. What the patch between the cuts is asked for in its corners then agrees.
#include "shapes/fillets/corner.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>

#include "nurbs/closest/closest.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/curves/nearest_pair.h"
#include "shapes/fillets/face_side.h"
#include "shapes/joints/corner_patch.h"
#include "shapes/reading/pinches.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// A place on the border of a blend or of the base, and how a line leads from there into it.
struct Door {
    // Parameters on the surface that the door belongs to, whereas way and bend are vectors in
    // space.
    double uv[2] = {};
    Vector way;   ///< of length 1
    Vector bend;  ///< the line's curvature
};

// Holds the surface by reference, so that has to outlive it. Edges are numbered round the border:
// 0 at the start of v, 1 at the end of u, 2 at the end of v, 3 at the start of u. Opposite edges
// thus differ by 2, and odd ones run in v.
class Blend {
 public:
    explicit Blend(const zq_surface& surface) : surface(surface), m_side(std::array{SideFace{&surface}}) {
        for (int e = 0; e < 4; ++e) edges[e].reset(zq_bs_srf_e(&surface, e));
    }
    std::optional<Foot> footAt(const double uv[2]) const {
        Foot foot;
        return m_side.footAt(0, uv, foot) ? std::optional(foot) : std::nullopt;
    }
    void placeOn(int edge, double t, double uv[2]) const {
        // The edge curve's parameter is used unchanged as the free one of u and v. On edge 1, t =
        // 4 gives u at its end and v = 4.
        const bool constantU = edge % 2, atEnd = edge == 1 || edge == 2;
        const auto& fixed = constantU ? surface.u : surface.v;
        uv[!constantU] = atEnd ? fixed.end() : fixed.start(), uv[constantU] = t;
    }
    /// Upright on an edge, into the blend.
    Vector inwards(int edge, const Foot& foot) const {
        // The derivative across the edge may lean, so its share along the edge is taken off. On
        // edge 1 with du = (2, 1, 0) and dv = (0, 4, 0), the start is (-2, -1, 0), what remains is
        // (-2, 0, 0), and the result is (-1, 0, 0).
        const Vector along = edge % 2 ? foot.dv : foot.du;
        Vector in = (edge % 2 ? foot.du : foot.dv) * (edge == 1 || edge == 2 ? -1. : 1.);
        in -= along * (dot(in, along) / dot(along, along));
        in.normalize();
        return in;
    }

    const zq_surface& surface;
    ZqOwned<zq_spline> edges[4];

 private:
    FaceSide m_side;
};

struct Line {
    Point place;
    Vector tangent, bend;
};
Line lineAt(const zq_spline& curve, double t) {
    Line line;
    Vector d1, d2;
    zq_eval_bs_2(t, &curve, line.place.data(), d1.data(), d2.data());
    const double speed = d1.length();
    line.tangent = d1 / speed;
    // Dividing by the squared speed makes this the curvature, whatever the parameters are. On a
    // circle of radius 2 passed at speed 6, the second derivative is 18 long, and 18 / 36 = 0.5.
    // Turning the line round doesn't change it.
    line.bend = (d2 - line.tangent * dot(line.tangent, d2)) / (speed * speed);
    return line;
}

/// Two blends next to each other: which of their edges cross, and where.
struct Meeting {
    // The first edge is the one over which a blend is left, the second the one over which the next
    // blend is entered. at.t1 and at.t2 belong to them in the same order.
    int edges[2] = {};
    NearestPair at;
    Point place() const {
        const Point first(at.places[0]);
        return first + (Point(at.places[1]) - first) * 0.5;
    }
};

/// In a ring: each blend meets the next one.
struct Ring {
    // order[k] is an index into the blends, and meetings[k] lies between order[k] and the one
    // after it, the last being followed by the first.
    std::vector<int> order;
    std::vector<Meeting> meetings;
};

/// How far two blends are from meeting on one face there: contact lines that begin in one point of its border don't.
double apart(const Blend& a, int e, const Blend& b, int f, const NearestPair& pair, double reach) {
    double uv[2][2];
    a.placeOn(e, pair.t1, uv[0]), b.placeOn(f, pair.t2, uv[1]);
    const auto first = a.footAt(uv[0]), second = b.footAt(uv[1]);
    if (pair.distance < 0 || !first || !second) return HUGE_VAL;
    // The sine of the angle between the normals is weighed with reach: faces at right angles count
    // as much as a further gap of one reach. Pairs without a foot or with a negative distance are
    // infinitely far apart, so no ring can use them.
    return pair.distance + reach * cross(first->normal, second->normal).length();
}

/// The ring whose edges pass each other most closely. Each blend is left over the edge opposite to the one it is entered by.
Ring nearestRing(const std::vector<Blend>& blends, double reach) {
    // All pairs of edges are measured once and entered both ways round, with parameters and places
    // swapped. Entries of a blend with itself keep distance 0; they are not looked up, since
    // neighbours in a ring of three or four are different blends.
    const int n = int(blends.size());
    std::vector<NearestPair> pairs(n * n * 16);
    std::vector<double> distances(pairs.size());
    const auto at = [n](int i, int e, int j, int f) { return ((i * n + j) * 4 + e) * 4 + f; };
    for (int i = 0; i < n; ++i)
        for (int j = i + 1; j < n; ++j)
            for (int e = 0; e < 4; ++e)
                for (int f = 0; f < 4; ++f) {
                    const NearestPair found = MC_nearest_pair(*blends[i].edges[e], *blends[j].edges[f]);
                    pairs[at(i, e, j, f)] = found;
                    NearestPair& turned = pairs[at(j, f, i, e)] = found;
                    std::swap(turned.t1, turned.t2);
                    std::swap(turned.places[0], turned.places[1]);
                    distances[at(i, e, j, f)] = distances[at(j, f, i, e)] =
                        apart(blends[i], e, blends[j], f, found, reach);
                }
    std::vector<int> order(n);
    std::iota(order.begin(), order.end(), 0);
    Ring best;
    double least = HUGE_VAL;
    do {
        if (n == 4 && order[1] > order[3]) continue;  // the same ring, the other way round
        // Two bits for each place in the ring name the edge over which it is left, so three blends
        // have 64 choices and four have 256. For exits = 54 these are edges 2, 1 and 3; the blend
        // left over edge 1 is entered over edge 3.
        for (int exits = 0; exits < 1 << 2 * n; ++exits) {
            const auto exit = [&](int k) { return exits >> 2 * (k % n) & 3; };
            double sum = 0;
            for (int k = 0; k < n && sum < least; ++k)
                sum += distances[at(order[k], exit(k), order[(k + 1) % n], (exit(k + 1) + 2) % 4)];
            // Where all rings have an infinite sum, none gets past this, and best stays without an
            // order. findSides relies on that.
            if (!(sum < least)) continue;
            least = sum, best = {order, {}};
            for (int k = 0; k < n; ++k) {
                const int entry = (exit(k + 1) + 2) % 4;
                best.meetings.push_back(
                    {{exit(k), entry}, pairs[at(order[k], exit(k), order[(k + 1) % n], entry)]});
            }
        }
    } while (std::next_permutation(order.begin() + 1, order.end()) && n == 4);
    return best;
}

/// How a line through a door runs in the parameters: its first two derivatives by length.
std::pair<std::array<double, 2>, std::array<double, 2>> runOf(const Foot& foot, const Door& door) {
    // The second derivative in space is du * u'' + dv * v'' + duu * u'² + 2 * duv * u'v' + dvv *
    // v'². By length it equals the door's bend, so the terms of the surface's own bending are
    // taken off before solving for u'' and v''.
    const auto d = foot.along(door.way);
    return {d, foot.along(door.bend - foot.duu * (d[0] * d[0]) - foot.duv * (2 * d[0] * d[1]) -
                          foot.dvv * (d[1] * d[1]))};
}

/// From one side of a blend to the other: even across, and a quintic along it.
bool cutAcross(const Blend& blend, const Door& first, const Door& last, CornerCut& cut) {
    // The cut is written as a function: the parameter along the blend over the one across it.
    // Evenly spaced control points across make that parameter linear, so slope and bend at the
    // ends fix the three control points nearest to each.
    const int along = cut.runsInV, across = !along;
    const double width = last.uv[across] - first.uv[across];
    const auto& domain = across ? blend.surface.v : blend.surface.u;
    cut.line.reset(zq_bld_bs_kn(2, nullptr, nullptr, 0, 5, 1, 0, ZQ_FORM_OPEN, 1));
    for (const bool isLast : {false, true}) {
        const Door& door = isLast ? last : first;
        const auto foot = blend.footAt(door.uv);
        if (!foot) return false;
        const auto [d, dd] = runOf(*foot, door);
        const double slope = d[along] / d[across],
                     bend = (dd[along] - slope * dd[across]) / (d[across] * d[across]);
        // A line that doesn't move across the blend divides by 0, and no cut of this kind can
        // follow it.
        if (!std::isfinite(bend)) return false;
        // The ends are filed by the side of the domain that they are nearer to, not by first and
        // last, because a ring may pass the blend either way. In that case width is negative, and
        // the formulas still hold.
        const int side =
            std::abs(door.uv[across] - domain.start()) > std::abs(door.uv[across] - domain.end());
        cut.end.at[side] = door.uv[along], cut.end.slope[side] = slope, cut.end.bend[side] = bend;
        const int from = isLast ? 5 : 0, step = isLast ? -1 : 1;
        // For a quintic, the next control point is a fifth of the first derivative away, and the
        // second derivative adds a twentieth to the one after. Beginning at 3 with width 10, slope
        // 0.5 and bend 0.1, they are 3, 4 and 3 + 2 + 0.5 = 5.5.
        const double rise = step * slope * width / 5;
        for (const int k : {0, 1, 2}) {
            cut.line->cv(from + k * step)[across] = door.uv[across] + k * step * width / 5;
            cut.line->cv(from + k * step)[along] =
                door.uv[along] + k * rise + (k == 2 ? bend * width * width / 20 : 0);
        }
    }
    return true;
}

/// A quintic in the parameters, from door to door.
ZqOwned<zq_spline> cutBetween(const Blend& blend, const Door& first, const Door& last) {
    const auto a = blend.footAt(first.uv), b = blend.footAt(last.uv);
    if (!a || !b) return nullptr;
    // As long as the arc that turns like this
    const double turn = std::min(2.5, std::acos(std::clamp(-dot(first.way, last.way), -1., 1.))) / 2,
                 length = (b->at - a->at).length() * (turn < 1e-3 ? 1 : turn / std::sin(turn));
    ZqOwned<zq_spline> cut(zq_bld_bs_kn(2, nullptr, nullptr, 0, 5, 1, 0, ZQ_FORM_OPEN, 1));
    // Both ways lead inwards, so the same formula serves both ends, counting control points up
    // from 0 or down from 5. First and second derivatives by length become those by the curve's
    // parameter when multiplied by length and its square. For ways at right angles, length is 1.11
    // times the chord.
    const auto lead = [&](const Foot& foot, const Door& door, int from, int step) {
        const auto [d, dd] = runOf(foot, door);
        for (const int c : {0, 1}) {
            cut->cv(from)[c] = door.uv[c];
            cut->cv(from + step)[c] = door.uv[c] + length * d[c] / 5;
            cut->cv(from + 2 * step)[c] = door.uv[c] + 2 * length * d[c] / 5 + length * length * dd[c] / 20;
        }
    };
    lead(*a, first, 0, 1);
    lead(*b, last, 5, -1);
    return cut;
}

/// The line leaves the surface over that end of u or v, by more than a rounding.
bool passesEnd(const zq_surface& surface, const zq_spline& line, bool inV, bool atEnd) {
    constexpr int kPlaces = 32;
    constexpr double kRounding = 1e-6;
    const zq_surface::Direction& way = inV ? surface.v : surface.u;
    const double room = kRounding * (way.end() - way.start());
    for (int k = 0; k <= kPlaces; ++k) {
        double uv[3];
        zq_eval_bs_0(std::lerp(line.start(), line.end(), double(k) / kPlaces), &line, uv);
        // Written as a negation so that NaN counts as having left the surface too.
        if (!((atEnd ? uv[inV] - way.end() : way.start() - uv[inV]) < room)) return true;
    }
    return false;
}

bool staysOn(const zq_surface& surface, const zq_spline& line) {
    return !passesEnd(surface, line, false, false) && !passesEnd(surface, line, false, true) &&
           !passesEnd(surface, line, true, false) && !passesEnd(surface, line, true, true);
}

// close() runs the steps in order: findSides puts the blends into a ring and gives each its two
// doors, standOnBase adds the base as a fourth side if there is one, and the patch is fitted
// between the four cuts. The sides are appended to m_sides, so an object serves for one call.
// Surfaces and options are held by reference.
class Corner {
 public:
    Corner(std::span<const zq_surface* const> surfaces, const zq_surface* base, const CornerOptions& options)
        : m_options(options) {
        for (const zq_surface* surface : surfaces) m_blends.emplace_back(*surface);
        if (base) m_base.emplace(*base);
    }
    ClosedCorner close();

 private:
    struct Side {
        int blend;  ///< -1: the base
        Door first, last;
        // For a blend, 1 or -1 in the parameter along it and 0 in the other, which is how close()
        // learns the direction it runs in. For the base, a difference in both parameters.
        double towards[2] = {};  ///< leads from the middle into the corner
    };
    bool findSides();
    bool standOnBase();
    std::optional<Door> doorAt(int ring, bool atExit) const;
    bool leadOff(Side& side, int ring) const;
    const Blend& on(const Side& side) const { return side.blend < 0 ? *m_base : m_blends[side.blend]; }

    const CornerOptions& m_options;
    std::vector<Blend> m_blends;
    std::optional<Blend> m_base;
    Ring m_ring;
    std::vector<Side> m_sides;
    CornerFault m_fault = CornerFault::None;
};

/// Into a blend, as its neighbour's edge would go on.
std::optional<Door> Corner::doorAt(int ring, bool atExit) const {
    const int n = int(m_blends.size());
    // Meeting ring is where this blend is left, the one before it where it is entered. Its own
    // edge and parameter are therefore the first of the meeting at the exit and the second at the
    // entry, and the neighbour's are the others.
    const Meeting& meeting = m_ring.meetings[atExit ? ring : (ring + n - 1) % n];
    const Blend &own = m_blends[m_ring.order[ring]],
                &other = m_blends[m_ring.order[(ring + (atExit ? 1 : n - 1)) % n]];
    const int edge = meeting.edges[!atExit];
    Door door;
    own.placeOn(edge, atExit ? meeting.at.t1 : meeting.at.t2, door.uv);
    const auto foot = own.footAt(door.uv);
    if (!foot) return std::nullopt;
    const Line line = lineAt(*other.edges[meeting.edges[atExit]], atExit ? meeting.at.t2 : meeting.at.t1);
    const double into = dot(line.tangent, own.inwards(edge, *foot));
    if (!(std::abs(into) > 0.05)) return std::nullopt;  // they touch
    // The neighbour's edge may run either way, so its tangent is turned to lead inwards. Its bend
    // stays, being the same in both directions.
    door.way = line.tangent * (into > 0 ? 1. : -1.), door.bend = line.bend;
    return door;
}

/// The corner lies where the neighbours do.
bool Corner::leadOff(Side& side, int ring) const {
    const int n = int(m_blends.size()), edge = m_ring.meetings[ring].edges[0];
    double towards[2];
    for (const bool atExit : {false, true}) {
        const int next = (ring + (atExit ? 1 : n - 1)) % n;
        const Meeting& meeting = m_ring.meetings[atExit ? ring : next];
        const Blend& other = m_blends[m_ring.order[next]];
        double uv[2];
        other.placeOn(meeting.edges[atExit], atExit ? meeting.at.t2 : meeting.at.t1, uv);
        const auto foot = other.footAt(uv), own = on(side).footAt(atExit ? side.last.uv : side.first.uv);
        if (!foot || !own) return false;
        towards[atExit] = dot(other.inwards(meeting.edges[atExit], *foot), edge % 2 ? own->dv : own->du);
    }
    // Both neighbours have to lie towards the same end of the blend: 0.9 and 0.7 give 1, while 0.9
    // and -0.2 leave no end that could be the corner's.
    if (!(towards[0] * towards[1] > 0)) return false;
    side.towards[edge % 2] = towards[0] > 0 ? 1 : -1;
    return true;
}

bool Corner::findSides() {
    m_ring = nearestRing(m_blends, m_options.reach);
    // Set beforehand, so that each early return below reports it.
    m_fault = CornerFault::Apart;
    if (m_ring.order.empty()) return false;
    // The plain gap counts here. The angle between the faces had a say in choosing the ring, but
    // doesn't make it fail.
    for (const Meeting& meeting : m_ring.meetings)
        if (!(meeting.at.distance <= m_options.reach)) return false;
    for (int k = 0; k < int(m_blends.size()); ++k) {
        const auto first = doorAt(k, false), last = doorAt(k, true);
        if (!first || !last) return false;
        Side side{m_ring.order[k], *first, *last};
        if (!leadOff(side, k)) return false;
        m_sides.push_back(side);
    }
    m_fault = CornerFault::None;
    return true;
}

/// The two blends that cross on the base end before that, and leave a fourth side between them.
bool Corner::standOnBase() {
    m_fault = CornerFault::NoBase;
    int crossing = -1;
    // Starting from reach, the search takes the meeting nearest to the base and passes over those
    // further away than that.
    double least = m_options.reach, there[2] = {};
    for (int k = 0; k < 3; ++k) {
        double uv[2], P[3];
        const Point place = m_ring.meetings[k].place();
        if (zq_cls_pt_srf(&m_base->surface, place.data(), uv) != 1) continue;
        zq_eval_srf_0(uv[0], uv[1], &m_base->surface, P);
        const double distance = (place - Point(P)).length();
        if (distance <= least) least = distance, crossing = k, std::copy_n(uv, 2, there);
    }
    if (crossing < 0) return false;

    // As far as half the width of the narrower one
    double setback = m_options.setback;
    // A setback of 0 asks for one to be chosen: widths of 8 and 6 at the doors give 3.
    if (setback == 0) {
        setback = HUGE_VAL;
        for (const int k : {crossing, (crossing + 1) % 3}) {
            const auto a = on(m_sides[k]).footAt(m_sides[k].first.uv),
                       b = on(m_sides[k]).footAt(m_sides[k].last.uv);
            setback = std::min(setback, (a->at - b->at).length() / 2);
        }
    }
    double setbacks[2] = {setback, setback};
    const Side &before = m_sides[crossing], &after = m_sides[(crossing + 1) % 3],
               &third = m_sides[(crossing + 2) % 3];
    const auto a = on(third).footAt(third.first.uv), b = on(third).footAt(third.last.uv);
    // This is the sine of half the angle between the two ways, 0.707 at a right angle. It divides
    // the setback below, so ways that nearly agree are turned away.
    const double halfTurn = std::sqrt(std::max(0., (1 - dot(before.last.way, after.first.way)) / 2));
    if (!a || !b || !(halfTurn > 0.01)) return false;
    for (const bool isNext : {false, true}) {
        // The caller's first blend takes ballShares[0], the others ballShares[1]. A share of 1
        // beside a third blend 4 wide, at a right angle, sets back by 4 / 2 / 0.707 = 2.83. Shares
        // of 0 or less keep the setback from above.
        const double share = m_options.ballShares[(isNext ? after : before).blend != 0];
        if (share > 0) setbacks[isNext] = share * (b->at - a->at).length() / 2 / halfTurn;
    }

    Side side{-1, {}, {}};
    for (const bool isNext : {false, true}) {
        Side& own = m_sides[(crossing + isNext) % 3];
        Door& door = isNext ? own.first : own.last;
        const int edge = m_ring.meetings[crossing].edges[isNext], along = edge % 2;
        const Blend& blend = on(own);
        double t = door.uv[along];
        constexpr int kSteps = 16;
        // Walks back along the edge by length, away from the corner. With a setback of 8, each
        // step is 0.5 long, which at speed 2 moves t by 0.25.
        for (int i = 0; i < kSteps; ++i) {  // half way tells how to go
            const auto speedAt = [&](double at) {
                double P[3];
                Vector d;
                zq_eval_bs_1(at, blend.edges[edge].get(), P, d.data());
                return d.length();
            };
            const double step = -own.towards[along] * setbacks[isNext] / kSteps;
            t += step / speedAt(t + step / speedAt(t) / 2);
        }
        blend.placeOn(edge, t, door.uv);
        const auto foot = blend.footAt(door.uv);
        if (!foot) return false;
        // The neighbour's edge no longer crosses here, so the blend's cut starts upright on its
        // edge and without a bend. On the base, the cut goes on from the blend's own edge instead,
        // with its direction and curvature.
        door.way = blend.inwards(edge, *foot), door.bend = {};
        const Line line = lineAt(*blend.edges[edge], t);
        Door& onBase = isNext ? side.last : side.first;
        if (zq_cls_pt_srf(&m_base->surface, line.place.data(), onBase.uv) != 1) return false;
        onBase.way = line.tangent * own.towards[along], onBase.bend = line.bend;
    }
    for (const int c : {0, 1}) side.towards[c] = there[c] - (side.first.uv[c] + side.last.uv[c]) / 2;
    // The base goes between the two that cross, which keeps the ring's order. Inserting may move
    // the sides, so before, after and third must not be used from here on. After turning the ring
    // for planar rows, the base is side 3 and the third blend side 1.
    m_sides.insert(m_sides.begin() + crossing + 1, side);
    // Planar rows lead from the base to the third blend, whichever was picked first
    if (m_options.planarRows) std::rotate(m_sides.begin(), m_sides.begin() + crossing + 2, m_sides.end());
    m_fault = CornerFault::None;
    return true;
}

ClosedCorner Corner::close() {
    ClosedCorner made;
    if (!findSides() || (m_base && !standOnBase())) {
        made.fault = m_fault;
        return made;
    }
    // From here on, an early return means this, unless a cut that runs over the corner's end of
    // its blend has set Apart.
    made.fault = CornerFault::NoPatch;
    // Cuts are kept in the order of the caller's blends, not of the ring, with the base's last.
    // The size is fixed before the loop, which keeps references into them.
    made.cuts.resize(m_blends.size() + m_base.has_value());
    constexpr int kDegree = 7;  // one piece closes most corners; of degree 5 it takes four
    PatchTask task;
    ZqOwned<zq_surface> start(zq_bld_srf_Bez(3, kDegree, kDegree, 0));
    Point corners[4];
    for (int k = 0; k < 4; ++k) {
        const Side& side = m_sides[k];
        const Blend& ground = on(side);
        CornerCut& cut = made.cuts[side.blend < 0 ? m_blends.size() : side.blend];
        if (side.blend < 0) {
            cut.line = cutBetween(ground, side.first, side.last);
        } else {
            cut.runsInV = side.towards[1] != 0, cut.atEnd = side.towards[cut.runsInV] > 0;
            if (!cutAcross(ground, side.first, side.last, cut)) return made;
        }
        if (cut.line && side.blend >= 0 && MS_passes_end(ground.surface, cut, true))
            made.fault = CornerFault::Apart;
        if (!cut.line || !staysOn(ground.surface, *cut.line)) return made;
        // The place behind lies on the part of the surface away from the corner. On a blend that
        // is half way from the cut to the far end: with v from 0 to 10, a cut at 7 and the corner
        // towards the end, it is 3.5.
        double middle[2];
        zq_eval_bs_0(0.5, cut.line.get(), middle);
        for (const int c : {0, 1}) {
            const auto& domain = c ? ground.surface.v : ground.surface.u;
            const double end = side.towards[c] > 0 ? domain.start() : domain.end();
            cut.behind[c] = side.blend < 0
                                ? std::clamp(middle[c] - side.towards[c] / 4, domain.start(), domain.end())
                            : side.towards[c] != 0 ? (middle[c] + end) / 2
                                                   : middle[c];
        }
        // The joint reads the cut through a reference, so made has to keep the line until the
        // patch is fitted.
        task.neighbours[k].joint = jointOn(
            ground.surface, [&line = *cut.line](double share, double* uv) { zq_eval_bs_0(share, &line, uv); },
            side.towards);
        task.neighbours[k].order =
            side.blend >= 0 || m_options.meetsBase ? m_options.order : JointOrder::Position;
        // Side k runs from corner k to the next one, which makes the sides the patch's edges in
        // the order v = 0, u = 1, v = 1, u = 0. The start below relies on this: its corner at u =
        // 1, v = 1 is corners[2].
        zq_eval_srf_0(side.first.uv[0], side.first.uv[1], &ground.surface, corners[k].data());
    }
    for (int i = 0; i <= kDegree; ++i)
        for (int j = 0; j <= kDegree; ++j) {
            const double u = double(i) / kDegree, v = double(j) / kDegree;
            for (int c = 0; c < 3; ++c)
                start->cv(i, j)[c] = std::lerp(std::lerp(corners[0][c], corners[1][c], u),
                                               std::lerp(corners[3][c], corners[2][c], u), v);
        }
    task.tolerances = m_options.tolerances, task.planarRows = m_options.planarRows,
    task.mostSpans = m_options.mostSpans;
    CornerPatch patch = MS_fit_corner_patch(start.get(), task);
    // Beside blends that lean far apart, rows in planes would cross
    if (task.planarRows && patch.surface && MS_is_pinched(*patch.surface)) {
        task.planarRows = false;
        patch = MS_fit_corner_patch(start.get(), task);
    }
    if (!patch.surface) return made;
    // The worst of each measure over all joints; the three may come from different ones.
    for (const JointDeviation& joint : patch.joints) {
        made.left.gap = std::max(made.left.gap, joint.gap),
        made.left.angle = std::max(made.left.angle, joint.angle);
        made.left.curvature = std::max(made.left.curvature, joint.curvature);
    }
    // A patch that isn't closed is handed over all the same, and left tells how far off it is.
    made.isClosed = patch.closed;
    made.surface = std::move(patch.surface);
    made.fault = CornerFault::None;
    return made;
}

}  // namespace

// Takes three blends with a base or four without. Anything else, or a surface that isn't sound,
// three-dimensional and of an allowed kind, is answered with Apart before a Corner is made.
ClosedCorner MS_close_corner(std::span<const zq_surface* const> blends, const zq_surface* base,
                             const CornerOptions& options) {
    ClosedCorner made;
    made.fault = CornerFault::Apart;
    const auto isUsable = [](const zq_surface* s) {
        return nurbs::isSound(s) && s->dim == 3 && s->rational >= 0;
    };
    if (blends.size() != (base ? 3 : 4) || !std::ranges::all_of(blends, isUsable) ||
        (base && !isUsable(base)))
        return made;
    return Corner(blends, base, options).close();
}

bool MS_passes_end(const zq_surface& blend, const CornerCut& cut, bool atCorner) {
    // With atCorner this asks about the end where the corner lies, otherwise about the opposite
    // one. For a cut with atEnd false, the corner's end is the start of the domain. The cut needs
    // its line.
    return passesEnd(blend, *cut.line, cut.runsInV, cut.atEnd == atCorner);
}

ZqOwned<zq_surface> MS_shortened_to_corner(const zq_surface& blend, const CornerCut& cut,
                                           const JointDeviation& tolerances) {
    ZqOwned<zq_surface> whole(zq_srf_copy(&blend));
    // What follows takes the blend to run in v. One that runs in u is transposed as a copy and
    // turned back afterwards, so the result has u and v as the blend has.
    if (!cut.runsInV) zq_srf_trns(whole.get());
    const double rest = cut.atEnd ? whole->v.start() : whole->v.end();
    const FilletEnd far = FilletEnd::straight(*whole, rest, rest);
    FilletOptions options;
    options.gap = tolerances.gap, options.angle = tolerances.angle;
    FilletEnd end = cut.end;
    MS_lay_end_on(end, *whole, *whole, options);
    // The end with the smaller v comes first, so the far end leads if the corner lies at the end
    // of v, and follows otherwise.
    auto part = MS_fillet_between(*whole, cut.atEnd ? far : end, cut.atEnd ? end : far, options);
    if (!part) return nullptr;
    if (!cut.runsInV) zq_srf_trns(part.get());
    // Sections that run aslant are only near. Where the patch begins they have to be on the line, and to leave it as they did.
    const SurfaceEdge edge{cut.runsInV, cut.atEnd};
    // The line is taken on the blend as it was given, not on the transposed copy, because the
    // cut's parameters belong to that one.
    const Joint line = jointOn(blend, [&](double share, double* uv) {
        zq_eval_bs_0(std::lerp(cut.line->start(), cut.line->end(), share), cut.line.get(), uv);
    });
    const JointTask task{edge, jointBeside(line, *part, edge, JointFit::Whole), JointOrder::Tangent};
    alignEdges(*part, {&task, 1}, tolerances, options.mostSpans);
    return part;
}
