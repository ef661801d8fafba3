#include "shapes/fillets/ring_sections.h"

#include <algorithm>
#include <cmath>

#include "nurbs/fitting/fit.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/span_search.h"
#include "nurbs/numbers/tolerances.h"

using nurbs::Polygon;
using qxLinear::Point, qxLinear::Vector;

namespace {

constexpr double kMostAhead =
    1.5;  ///< so many times as far as the next ring lies ahead sections run along a side
constexpr double kSteep = 0.2;  ///< that share of the way to the next ring has to lie ahead to tell anything

/// The first three derivatives of a clamped cubic at its start or its end.
std::array<Vector, 3> derivativesAt(Polygon cubic, int end) {
    if (end) nurbs::reverse(cubic);
    constexpr int kDegree = 3;
    const std::vector<double>& knots = cubic.knots;
    std::array<Vector, kDegree + 1> row;
    for (int i = 0; i <= kDegree; ++i) std::copy_n(cubic.cv(i), cubic.size, row[i].data());
    std::array<Vector, 3> found;
    for (int order = 1; order <= kDegree; ++order) {
        for (int i = 0; i <= kDegree - order; ++i)
            row[i] =
                (kDegree + 1 - order) / (knots[i + kDegree] - knots[i + order - 1]) * (row[i + 1] - row[i]);
        found[order - 1] = end && order % 2 ? -row[0] : row[0];
    }
    return found;
}

BlendOptions oneEnd(const BlendOptions& options, int end) {
    BlendOptions its;
    its.orders[end] = options.orders[end], its.orders[1 - end] = JointOrder::Position;
    its.leavesStraight = options.leavesStraight;
    return its;
}

}  // namespace

RingSections::RingSections(std::span<const Joint> rings, const BlendOptions& options, bool isEven)
    : m_rings(rings),
      m_options(options),
      m_ends{oneEnd(options, 0), oneEnd(options, 1)},
      m_ways{{rings[0], rings[1], m_ends[0], true},
             {rings[rings.size() - 2], rings.back(), m_ends[1], true}} {
    if (!spaceRings(isEven)) return;
    addYielding();
    measureEnds();
}

/// By how far they are apart all round. False where two lie in one place.
bool RingSections::spaceRings(bool isEven) {
    constexpr int kPlaces = 64;
    m_stations.assign(1, 0);
    for (size_t i = 1; i < m_rings.size(); ++i) {
        double apart = isEven ? 1 : 0;
        for (int k = 0; k < kPlaces && !isEven; ++k) {
            const double share = (k + 0.5) / kPlaces;
            const auto from = m_rings[i - 1].at(share, JointOrder::Position),
                       to = m_rings[i].at(share, JointOrder::Position);
            if (from && to) apart += distance(from->place, to->place) / kPlaces;
        }
        if (!(apart > ZQ_tol_dist)) return false;
        m_stations.push_back(m_stations.back() + apart);
    }
    for (double& station : m_stations) station /= m_stations.back();
    return true;
}

/// Evenly between an end and the ring beside it.
void RingSections::addYielding() {
    const int first = yieldingAt(0), last = yieldingAt(1), count = first + last;
    m_places = m_stations;
    const auto add = [&](int before, int yielding) {
        const double from = m_places[before], to = m_places[before + 1];
        for (int i = yielding; i > 0; --i)
            m_places.insert(m_places.begin() + before + 1, std::lerp(from, to, double(i) / (yielding + 1)));
    };
    add(static_cast<int>(m_places.size()) - 2, last), add(0, first);
    const int all = static_cast<int>(m_places.size());
    for (int i = 0; i < first; ++i) m_yielding.push_back(1 + i);
    for (int i = 0; i < last; ++i) m_yielding.push_back(all - 1 - last + i);
    Eigen::MatrixXd yields(count, count);
    for (int moved = 0; moved < count; ++moved) {
        const double still = 0;
        zq_cpl heights{1, std::vector<double>(all)};
        heights.values[m_yielding[moved]] = 1;
        const Polygon cubic = nurbs::cubicThrough(m_places, heights, false, &still, &still);
        for (int row = 0; const int end : {0, 1})
            for (int i = 0; i < yieldingAt(end); ++i)
                yields(row++, moved) = derivativesAt(cubic, end)[1 + i][0];
    }
    if (count > 0) m_yields.compute(yields);
    m_section.reset(nurbs::asSpline(nurbs::cubicThrough(m_places, {3, std::vector<double>(3 * all)}, false)));
}

bool RingSections::readPlaces(double share, zq_cpl& places) const {
    places.values.clear();
    for (const Joint& ring : m_rings) {
        const auto ground = ring.at(share, JointOrder::Position);
        if (!ground) return false;
        places.values.insert(places.values.end(), ground->place.data(), ground->place.data() + 3);
    }
    return true;
}

/// Off an end with a tangent, as fast as straight to the ring beside it.
bool RingSections::readLeave(int end, double share, const zq_cpl& places, Leave& leave) const {
    const auto grounds = m_ways[end].groundsAt(share);
    if (!grounds) return false;
    const auto into = m_ways[end].from(end, share, *grounds);
    if (!into) return false;
    leave.ground = grounds->at(end), leave.into = *into;
    const int own = end ? places.count() - 1 : 0, beside = end ? own - 1 : 1;
    const Vector way = (Point(places.point(beside)) - Point(places.point(own))) /
                       std::abs(m_stations[beside] - m_stations[own]);
    leave.speed = way.length(), leave.ahead = dot(way, *into);
    return true;
}

/// Sections run about as far along their sides as to the ring beside these, but not much farther than that lies ahead: they would turn back
/// before it. Round lines and arcs, what lies ahead changes simply, and takes few spans. Where hardly anything does, it tells nothing.
void RingSections::measureEnds() {
    constexpr int kPlaces = 32;
    zq_cpl places;
    for (const int end : {0, 1}) {
        if (orderAt(end) == 0) continue;
        double all = 0, ahead = 0;
        bool isSteep = false;
        for (int k = 0; k < kPlaces && !isSteep; ++k) {
            const double share = (k + 0.5) / kPlaces;
            Leave leave;
            if (!readPlaces(share, places) || !readLeave(end, share, places, leave)) return;
            all += leave.speed, ahead += leave.ahead;
            isSteep = leave.ahead < kSteep * leave.speed;
        }
        if (!isSteep) m_stretch[end] = std::min(all / ahead, kMostAhead);
    }
}

bool RingSections::at(double share, double* points) const {
    zq_cpl places;
    if (!readPlaces(share, places)) return false;
    const Polygon free = nurbs::cubicThrough(m_stations, places, false);
    Leave leaves[2];
    Vector slopes[] = {derivativesAt(free, 0)[0], derivativesAt(free, 1)[0]};
    for (const int end : {0, 1}) {
        if (orderAt(end) == 0) continue;
        Leave& its = leaves[end];
        if (!readLeave(end, share, places, its)) return false;
        const double speed =
            m_stretch[end] > 0 ? m_stretch[end] * std::abs(its.ahead) : kMostAhead * kSteep * its.speed;
        slopes[end] = (end ? -1 : 1) * speed * its.into;
    }
    Polygon cubic = nurbs::cubicThrough(m_stations, places, false, slopes[0].data(), slopes[1].data());
    if (!m_yielding.empty()) bendEnds(leaves, slopes, places, cubic);
    std::ranges::copy(cubic.cvs, points);
    return true;
}

/// As the sides ask, and not to the side: so they bend alike on both sides of a corner.
void RingSections::bendEnds(const Leave (&leaves)[2], const Vector (&slopes)[2], zq_cpl& places,
                            Polygon& cubic) const {
    Eigen::MatrixX3d off(m_yielding.size(), 3);
    for (int row = 0; const int end : {0, 1}) {
        if (yieldingAt(end) == 0) continue;
        const auto& [ground, into, speed, ahead] = leaves[end];
        const Vector &slope = slopes[end], bend = ground.height.second(slope);
        const std::array<Vector, 3> now = derivativesAt(cubic, end);
        const auto ask = [&](const Vector& its, double height) {
            const Vector asked = dot(its, into) * into + height * ground.normal;
            off.row(row++) = Eigen::RowVector3d((asked - its).data());
            return asked;
        };
        const Vector second = ask(now[1], dot(bend, slope));
        if (yieldingAt(end) > 1) ask(now[2], dot(ground.height.third(slope), slope) + 3 * dot(bend, second));
    }
    const Eigen::MatrixX3d moves = m_yields.solve(off);
    for (size_t i = 0; i < m_yielding.size(); ++i) {
        double place[3];
        nurbs::evaluatePolygon(cubic, m_places[m_yielding[i]], place);
        for (int c = 0; c < 3; ++c) place[c] += moves(i, c);
        places.values.insert(places.values.begin() + 3 * m_yielding[i], place, place + 3);
    }
    cubic = nurbs::cubicThrough(m_places, places, false, slopes[0].data(), slopes[1].data());
}
