#include "shapes/fillets/surface_blends.h"

#include <Eigen/Dense>
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "shapes/curves/rail_ways.h"
#include "shapes/curves/value_law.h"
#include "shapes/fillets/blend_ways.h"
#include "shapes/fillets/fillet_fit.h"
#include "shapes/fillets/ring_sections.h"
#include "shapes/joints/edge_rows.h"
#include "shapes/joints/joint_shares.h"
#include "shapes/reading/pinches.h"
#include "shapes/sweeps/rail_way.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr int kMostPoints = 10;
using Row = std::array<Point, kMostPoints>;
using Moves = std::array<Vector, kMostPoints>;

/// Turns along a blend as its sections do.
struct SectionAxes {
    Vector across, along, up;  ///< of length 1; 0 where both lines touch

    Vector world(const Vector& own) const { return own[0] * across + own[1] * along + own[2] * up; }
    Vector own(const Vector& world) const { return {dot(world, across), dot(world, along), dot(world, up)}; }
};

/// The sections of a blend as a function of the share along both lines.
class BlendRows {
 public:
    BlendRows(const Joint& first, const Joint& second, const BlendOptions& options, bool isRing)
        : m_ways(first, second, options, isRing),
          m_options(options),
          m_isRing(isRing),
          m_degree(MS_section_degree(order(0) > order(1) ? order(0) : order(1))) {
        (m_lean = leanBetween()).buildSpline(false);
        m_upSide = sideOfNormals();
        m_wedge = shareOfWedge();
        if (m_wedge <= 0) return;
        const std::vector<double> leaps = MS_leaps_along(std::array{&first, &second}, options);
        if (partAt(leaps))
            m_wedge = 0;
        else
            easeLengths(leaps);
    }

    int degree() const { return m_degree; }
    SectionOrder order(int side) const { return static_cast<SectionOrder>(m_options.orders[side]); }
    bool isRing() const { return m_isRing; }

    SectionAxes axesAt(double share) const {
        constexpr double kStep = 1e-5;
        const auto before = m_ways.groundsAt(within(share - kStep)),
                   after = m_ways.groundsAt(within(share + kStep));
        if (!before || !after) return {};
        SectionAxes axes;
        for (const BlendWays::Grounds* const its : {&*before, &*after})
            axes.across += its->at(1).place - its->at(0).place;
        if (!axes.across.normalize()) return {};
        // Where one line slows down beside the other, as in a corner, the sum of their ways would turn at once.
        for (const int i : {0, 1})
            if (Vector way = after->at(i).place - before->at(i).place; way.normalize()) axes.along += way;
        axes.along -= dot(axes.along, axes.across) * axes.across;
        axes.along.normalize();
        axes.up = cross(axes.across, axes.along);
        return axes;
    }

    bool at(double share, Point* points) const {
        const auto grounds = m_ways.groundsAt(share);
        if (!grounds) return false;
        const Point &from = grounds->at(0).place, &to = grounds->at(1).place;
        if (from == to) {  // lines may touch where they end
            std::fill_n(points, m_degree + 1, from);
            return share <= 0 || share >= 1;
        }
        if (order(0) == SectionOrder::Position && order(1) == SectionOrder::Position) {
            const Vector up = hasCrown() ? m_upSide * axesAt(share).up : Vector();
            return MS_crowned_section(from, to, up, m_options.crown, points);
        }
        SectionEnd ends[2];
        if (!leaveSides(share, *grounds, ends)) return false;
        const auto shape = [&](int i) { return m_options.shapes[i] * std::exp(m_lengths[i].at(share)); };
        return MS_blend_section(ends, {order(0), order(1)}, {shape(0), shape(1)}, m_options.form, m_wedge,
                                m_degree, points);
    }

 private:
    bool leaveSides(double share, const BlendWays::Grounds& grounds, SectionEnd (&ends)[2]) const {
        for (const int i : {0, 1}) ends[i].at = grounds[i].place;
        for (const int i : {0, 1}) {
            if (order(i) == SectionOrder::Position) continue;
            const JointGround& ground = grounds[i];
            const auto into = m_ways.from(i, share, grounds);
            if (!into) return false;
            ends[i].normal = ground.normal, ends[i].into = *into;
            ends[i].bend = dot(ground.height.second(*into), *into);
            ends[i].change = dot(ground.height.third(*into), *into);
            if (!m_options.staysBetween) continue;
            // Of the way: right below it there would be no room to turn. A plane between two seams leaves some.
            constexpr double kLeast = 0.03, kLeastBetween = 1e-3;
            const Vector way = ends[1 - i].at - ends[i].at;
            double lean = 0;
            const zq_spline* leans = i == 0 ? m_lean.spline() : nullptr;
            if (leans) zq_eval_bs_0(share, leans, &lean);
            const Vector across = std::cos(lean) * *into + std::sin(lean) * ground.normal;
            ends[i].reach =
                std::max(std::abs(dot(way, across)), (leans ? kLeastBetween : kLeast) * way.length());
        }
        return true;
    }

    /// How much sections keep between the sides' tangent planes. Where one of them can't, or would be an edge, all go as they would by
    /// themselves: else they'd swing from one way to the other.
    double shareOfWedge() const {
        if (!m_options.staysInWedge || order(0) == SectionOrder::Position ||
            order(1) == SectionOrder::Position)
            return 0;
        constexpr int kPlaces = 64;
        constexpr double kEnough = 0.09;  // of the way across
        double room = 1;
        for (int k = 0; k <= kPlaces && room > 0; ++k) {
            const double share = double(k) / kPlaces;
            const auto grounds = m_ways.groundsAt(share);
            SectionEnd ends[2];
            if (!grounds || !leaveSides(share, *grounds, ends)) return 0;
            if (ends[0].at != ends[1].at) room = std::min(room, MS_room_in_wedge(ends) / kEnough);
        }
        return room * room * (3 - 2 * room);
    }

    /// Where walls meet at a corner of a line, the room between the planes may be another one on either side of it: sections that go by that
    /// would part there.
    bool partAt(const std::vector<double>& leaps) const {
        constexpr double kBeside = 1e-7;
        const auto part = [&](double share, double next) {
            Row before, behind;
            if (!at(share, before.data()) || !at(next, behind.data())) return false;
            double most = 0;
            for (int i = 1; i < m_degree; ++i) most = std::max(most, distance(before[i], behind[i]));
            const double ends =
                std::max(distance(before[0], behind[0]), distance(before[m_degree], behind[m_degree]));
            return ends < m_options.tolerances.gap && most > m_options.tolerances.gap + ends;
        };
        return part(1 - kBeside, kBeside) || std::ranges::any_of(leaps, [&](double share) {
                   return part(share - kBeside, share + kBeside);
               });
    }

    /// Where a side's planes turn at another speed all at once, so would the room between them change, and lengths with it. Where a line
    /// changes its own speed, nothing shows that.
    void easeLengths(const std::vector<double>& leaps) {
        Easing easings[] = {Easing(leaps, m_isRing), Easing(leaps, m_isRing)};
        for (size_t k = 0; k < easings[0].stops.size(); ++k) {
            const double share = easings[0].stops[k].share;
            if (share == 0 || share == 1) continue;
            const auto before = speedsBeside(share, -1), behind = speedsBeside(share, 1);
            const auto runsOn = [&](int i) {
                constexpr double kSame = 1e-3;
                return (behind->along[i] - before->along[i]).length() < kSame * before->along[i].length();
            };
            if (!before || !behind || !runsOn(0) || !runsOn(1)) continue;
            for (const int i : {0, 1}) {
                const double leap = behind->length[i] - before->length[i];
                easings[i].stops[k].before = leap / 2, easings[i].stops[k].behind = -leap / 2;
            }
        }
        for (const int i : {0, 1})
            if (order(i) != SectionOrder::Position) m_lengths[i] = std::move(easings[i]);
    }
    struct Speeds {
        Vector along[2];               ///< both lines
        std::array<double, 2> length;  ///< of how far sections run along their sides, as a share of that
    };
    std::optional<Speeds> speedsBeside(double share, int direction) const {
        constexpr double kStep = 1e-5, kSlope[] = {-2.5, 4, -1.5};  // at 0, of a parabola through 1, 2 and 3
        Speeds speeds{};
        for (int k = 0; k < 3; ++k) {
            Row row;
            if (!at(share + (k + 1) * direction * kStep, row.data())) return std::nullopt;
            for (const int i : {0, 1}) {
                const Point &end = row[i ? m_degree : 0], &next = row[i ? m_degree - 1 : 1];
                speeds.along[i] += kSlope[k] * direction / kStep * Vector(end);
                speeds.length[i] += kSlope[k] * direction / kStep * std::log(distance(end, next));
            }
        }
        return speeds;
    }

    /// A plane through the second line keeps sections apart from those that come from across. It stands upright on both sides; where
    /// these lie at an angle, there is a choice. This is how far it turns from the first side's upright.
    MO_ValueLaw leanBetween() const {
        MO_ValueLaw leans;
        constexpr int kPlaces = 8;
        for (int k = 0; m_options.across && k <= kPlaces; ++k) {
            const double share = double(k) / kPlaces;
            const auto own = m_ways.groundsAt(share);
            const auto other = m_options.across->at(share, JointOrder::Tangent);
            if (!own) return {};
            if (!other) continue;
            const auto& [here, there] = *own;
            const auto into = m_ways.plainWay(0, *own), back = m_ways.plainWay(0, {*other, there});
            if (!into || !back) continue;
            // Sections may slant, as between lines that don't end together: that's no part of the angle.
            const Vector along = cross(own->at(0).normal, *into);
            const auto acrossLine = [&](const Vector& way) { return way - dot(way, along) * along; };
            Vector from = acrossLine(here.place - there.place), to = acrossLine(other->place - there.place);
            if (!from.normalize() || !to.normalize()) continue;
            const auto leanOf = [&](const Vector& across) {
                return std::atan2(dot(across, own->at(0).normal), dot(across, *into));
            };
            constexpr double kRoom = 0.75;  // of the way from the middle to either side
            const double middle = leanOf(to - from), others = leanOf(-*back),
                         room = kRoom * angle(from, to) / 2;
            const double upright = std::clamp(middle, std::min(0., others), std::max(0., others));
            leans.add(share, std::clamp(upright, middle - room, middle + room));
        }
        return leans;
    }

    bool hasCrown() const { return m_options.crown.share != 0 || m_options.crown.height != 0; }
    /// Up is where the first side's normals point, whichever way the second one's do. 1 between lines in space.
    double sideOfNormals() const {
        constexpr double kMiddle = 0.5 + 1e-3;  // not in the corner of a symmetric drawing
        const auto grounds = hasCrown() ? m_ways.groundsAt(kMiddle) : std::nullopt;
        const Vector up = grounds ? axesAt(kMiddle).up : Vector();
        for (int i = 0; grounds && i < 2; ++i)
            if (const double its = dot(grounds->at(i).normal, up); std::abs(its) > 1e-3)
                return its > 0 ? 1 : -1;
        return 1;
    }
    double within(double share) const {
        return m_isRing ? share - std::floor(share) : std::clamp(share, 0., 1.);
    }

    const BlendWays m_ways;
    const BlendOptions& m_options;
    const bool m_isRing;
    const int m_degree;
    MO_ValueLaw m_lean;
    double m_upSide = 1;
    double m_wedge = 0;
    Easing m_lengths[2];  ///< of how far sections run along their sides
};

/// The same Bezier curve with more points.
void raise(Row& row, int from, int to) {
    for (int degree = from; degree < to; ++degree)
        for (int i = degree + 1; i > 0; --i) {
            const Point& after = i > degree ? row[degree] : row[i];
            row[i] = after + double(i) / (degree + 1) * (row[i - 1] - after);
        }
}

/// How an end of a section may change without leaving its side otherwise: its tangent gets longer or shorter, and what bends it with that
/// moves along the tangent.
struct EndStretch {
    Vector tangent, bend;  ///< to the second point and the third, as they were
    double length = 1, along = 0;

    Vector second() const { return length * tangent; }
    Vector third() const { return length * length * bend + along * tangent; }
};

/// Where the lines that count are nearest to the profile, and how far away from it, squared.
struct NearProfile {
    double share = 0, distance2 = HUGE_VAL;
};
NearProfile nearestTo(const zq_spline& profile, const BlendRows& rows, bool countsFirst, bool countsSecond) {
    constexpr int kLooks = 100;
    const nurbs::CurveSearch search(&profile);
    const auto away = [&](double share) {
        Row row;
        nurbs::CurvePoint first, last;
        if (!rows.at(share, row.data()) || (countsFirst && !search.closest(row[0].data(), first)) ||
            (countsSecond && !search.closest(row[rows.degree()].data(), last)))
            return HUGE_VAL;
        return (countsFirst ? first.distance * first.distance : 0) +
               (countsSecond ? last.distance * last.distance : 0);
    };
    double best = 0, least = HUGE_VAL;
    for (int i = 0; i <= kLooks; ++i)
        if (const double its = away(double(i) / kLooks); its < least) least = its, best = double(i) / kLooks;
    for (double step = 0.5 / kLooks; step > 1e-9; step /= 2)
        for (double share : {best - step, best + step}) {
            if (rows.isRing()) share -= std::floor(share);  // it may lie just before where the ring begins
            if (share >= 0 && share <= 1)
                if (const double its = away(share); its < least) least = its, best = share;
        }
    return {best, least};
}
double nearestShare(const BlendRows& rows, const zq_spline& profile) {
    return nearestTo(profile, rows, true, true).share;
}

/// Sections leave their sides as the profiles do, where these lie. Those that run along a side rather than off it don't lead.
BlendOptions ledBy(std::span<const zq_spline* const> profiles, const BlendRows& rows,
                   const BlendOptions& options) {
    BlendOptions led = options;
    for (const zq_spline* profile : profiles) {
        constexpr double kAtEnd = 1e-5, kStep = 1e-4, kOff = 0.5;
        const double nearest = nearestShare(rows, *profile), share = nearest < kAtEnd       ? 0
                                                                     : nearest > 1 - kAtEnd ? 1
                                                                                            : nearest;
        const nurbs::CurveSearch search(profile);
        const int last = rows.degree();
        Row row, beside;
        nurbs::CurvePoint ends[2];
        if (!rows.at(share, row.data()) ||
            !rows.at(share < 0.5 ? share + kStep : share - kStep, beside.data()) ||
            !search.closest(row[0].data(), ends[0]) || !search.closest(row[last].data(), ends[1]))
            continue;
        for (const int i : {0, 1}) {
            const auto ahead = ends[i].t < ends[1 - i].t ? nurbs::Side::Right : nurbs::Side::Left;
            const Vector way = MC_way_beside(*profile, ends[i].t, ahead),
                         along = beside[i * last] - row[i * last];
            if (cross(way, along).length() > kOff * along.length())
                led.leads[i].insert(led.leads[i].begin(), {share, way});
        }
    }
    return led;
}

/// What profiles change about the sections where they lie: the points that the sides leave free move, and tangents stretch where no changes
/// of curvature are met.
class ProfileMoves {
 public:
    static constexpr int kDegree = 9;  ///< so that curvatures leave some points free

    ProfileMoves(const BlendRows& rows, std::span<const zq_spline* const> profiles)
        : m_degree(profiles.empty() ? rows.degree() : kDegree),
          m_first(std::min(3, static_cast<int>(rows.order(0)) + 1)),
          m_last(m_degree - std::min(3, static_cast<int>(rows.order(1)) + 1)),
          m_stretches{stretchesOf(rows.order(0)), stretchesOf(rows.order(1))} {
        for (const zq_spline* profile : profiles) {
            add(rows, *profile);
            for (const bool isSecond : {false, true})
                m_off = std::max(m_off, std::sqrt(nearestTo(*profile, rows, !isSecond, isSecond).distance2));
        }
        std::ranges::sort(m_knots, {}, &Knot::share);
        fitSlopes(rows.isRing());
        if (m_knots.size() < 2 || !rows.isRing()) return;
        Knot before = m_knots.back(), after = m_knots.front();
        before.share -= 1, after.share += 1;
        m_knots.insert(m_knots.begin(), before), m_knots.push_back(after);
    }

    int degree() const { return m_degree; }
    /// How far a profile stays away from one of the sides.
    double off() const { return m_off; }

    /// A section as the sides would have it becomes one of the degree above.
    void apply(const BlendRows& rows, double share, Row& points) const {
        raise(points, rows.degree(), m_degree);
        if (m_knots.empty()) return;
        const SectionAxes axes = rows.axesAt(share);
        const auto after = std::ranges::upper_bound(m_knots, share, {}, &Knot::share);
        const Knot& next = after == m_knots.end() ? m_knots.back() : *after;
        const Knot& last = after == m_knots.begin() ? next : after[-1];
        const double step = next.share - last.share, x = step > 0 ? (share - last.share) / step : 0,
                     y = 1 - x;
        Moves moves;
        for (int i = 1; i < m_degree; ++i)
            moves[i] = step > 0 ? y * y * (1 + 2 * x) * last.moves[i] + x * x * (1 + 2 * y) * next.moves[i] +
                                      step * x * y * (y * last.slopes[i] - x * next.slopes[i])
                                : next.moves[i];
        for (int i = m_first; i <= m_last; ++i) points[i] += axes.world(moves[i]);
        for (const int end : {0, 1}) {
            if (m_stretches[end] == 0) continue;
            EndStretch stretch = stretchAt(points, end);
            stretch.length += moves[pointOf(end, 1)][0];
            if (m_stretches[end] > 1) stretch.along = moves[pointOf(end, 2)][0];
            place(stretch, end, points);
        }
    }

 private:
    struct Knot {
        double share;
        Moves moves, slopes;  ///< in the section's axes; of what stretches, the first numbers count
    };

    /// How many numbers tell how an end of that order stretches.
    static int stretchesOf(SectionOrder order) {
        return order == SectionOrder::Tangent ? 1 : order == SectionOrder::Curvature ? 2 : 0;
    }
    int pointOf(int end, int number) const { return end ? m_degree - number : number; }
    EndStretch stretchAt(const Row& row, int end) const {
        const Point& from = row[pointOf(end, 0)];
        return {row[pointOf(end, 1)] - from, row[pointOf(end, 2)] - from};
    }
    void place(const EndStretch& stretch, int end, Row& row) const {
        const Point& from = row[pointOf(end, 0)];
        row[pointOf(end, 1)] = from + stretch.second();
        if (m_stretches[end] > 1) row[pointOf(end, 2)] = from + stretch.third();
    }

    /// The section is drawn onto the profile by least squares.
    void add(const BlendRows& rows, const zq_spline& profile) {
        const double share = nearestShare(rows, profile);
        Row row;
        if (!rows.at(share, row.data())) return;
        raise(row, rows.degree(), m_degree);
        const int degree = m_degree;
        EndStretch stretches[] = {stretchAt(row, 0), stretchAt(row, 1)};
        // Three numbers for each free point, and those of the ends that stretch.
        const int free = 3 * (m_last - m_first + 1), columns[] = {free, free + m_stretches[0]},
                  count = columns[1] + m_stretches[1];
        constexpr int kPlaces = 40;
        Knot knot{share, {}, {}};
        const SectionAxes axes = rows.axesAt(share);
        const nurbs::CurveSearch search(&profile);
        // It may be drawn longer than the gap is wide.
        nurbs::CurvePoint first, last;
        if (!search.closest(row[0].data(), first) || !search.closest(row[degree].data(), last)) return;
        const double size = distance(row[0], row[degree]);
        for (int round = 0; round < 40; ++round) {
            Eigen::MatrixXd equations = Eigen::MatrixXd::Zero(3 * kPlaces + count, count);
            Eigen::VectorXd wanted = Eigen::VectorXd::Zero(3 * kPlaces + count);
            for (int k = 0; k < kPlaces; ++k) {
                const double t = (k + 0.5) / kPlaces;
                const auto put = [&](int column, const Vector& way) {
                    for (int c = 0; c < 3; ++c) equations(3 * k + c, column) += way[c];
                };
                Vector at;
                double factor = std::pow(1 - t, degree);
                for (int i = 0; i <= degree; ++i) {  // Bernstein's
                    at += factor * (row[i] - row[0]);
                    if (i >= m_first && i <= m_last)
                        for (int c = 0; c < 3; ++c) equations(3 * k + c, 3 * (i - m_first) + c) = factor;
                    for (const int end : {0, 1}) {
                        const EndStretch& its = stretches[end];
                        if (m_stretches[end] > 0 && i == pointOf(end, 1))
                            put(columns[end], factor * its.tangent);
                        if (m_stretches[end] > 1 && i == pointOf(end, 2))
                            put(columns[end], 2 * factor * its.length * its.bend),
                                put(columns[end] + 1, factor * its.tangent);
                    }
                    factor *= t / (1 - t) * (degree - i) / (i + 1);
                }
                const Point place = row[0] + at;
                nurbs::CurvePoint nearest;
                double target[4], along = std::lerp(first.t, last.t, t);
                if (round > 0 && search.closest(place.data(), nearest)) along = nearest.t;
                zq_eval_bs_0(along, &profile, target);
                for (int c = 0; c < 3; ++c) wanted[3 * k + c] = target[c] - place[c];
            }
            constexpr double kCalm = 1e-3;  // steps that change nearly nothing stay short
            for (int i = 0; i < count; ++i) equations(3 * kPlaces + i, i) = kCalm * (i < free ? 1 : size);
            const Eigen::VectorXd move = equations.colPivHouseholderQr().solve(wanted);
            for (int i = m_first; i <= m_last; ++i) {
                const Vector by(move[3 * (i - m_first)], move[3 * (i - m_first) + 1],
                                move[3 * (i - m_first) + 2]);
                row[i] += by, knot.moves[i] += axes.own(by);
            }
            for (const int end : {0, 1}) {
                if (m_stretches[end] == 0) continue;
                EndStretch& its = stretches[end];
                constexpr double kShortest = 0.1;  // a tangent never turns back
                its.length = std::max(its.length + move[columns[end]], kShortest);
                knot.moves[pointOf(end, 1)][0] = its.length - 1;
                if (m_stretches[end] > 1)
                    knot.moves[pointOf(end, 2)][0] = its.along += move[columns[end] + 1];
                place(its, end, row);
            }
            if (move.cwiseAbs().maxCoeff() < 1e-9 * size) break;
        }
        m_knots.push_back(knot);
    }

    /// Of a cubic through the moves: a natural one, or one that runs on round a ring.
    void fitSlopes(bool isRing) {
        const int count = static_cast<int>(m_knots.size());
        if (count < 2) return;
        Eigen::MatrixXd left = Eigen::MatrixXd::Zero(count, count),
                        right = Eigen::MatrixXd::Zero(count, 3 * kMostPoints);
        for (int k = 0; k < count; ++k)
            for (const int side : {-1, 1}) {
                const int beside = k + side, other = (beside + count) % count;
                if (beside != other && !isRing) continue;
                const double turns = beside == other ? 0 : side,
                             step = std::max(1e-9, side * (m_knots[other].share + turns - m_knots[k].share));
                left(k, k) += 2 / step, left(k, other) += 1 / step;
                for (int i = 0; i < kMostPoints; ++i)
                    for (int c = 0; c < 3; ++c)
                        right(k, 3 * i + c) +=
                            side * 3 * (m_knots[other].moves[i][c] - m_knots[k].moves[i][c]) / (step * step);
            }
        const Eigen::MatrixXd slopes = left.partialPivLu().solve(right);
        for (int k = 0; k < count; ++k)
            for (int i = 0; i < kMostPoints; ++i)
                m_knots[k].slopes[i] = Vector(slopes(k, 3 * i), slopes(k, 3 * i + 1), slopes(k, 3 * i + 2));
    }

    const int m_degree;
    const int m_first, m_last;  ///< the points that may move
    const int m_stretches[2];
    std::vector<Knot> m_knots;
    double m_off = 0;
};

/// What is left of what a side asks, at so many places of each span. Where the edge rests, as in a corner that its sections leave like a fan,
/// it has no direction that could turn.
JointDeviation leftBeside(const zq_surface& surface, const Joint& side, bool isSecond,
                          const BlendOptions& options, int perSpan) {
    const JointOrder order = options.orders[isSecond];
    if (order == JointOrder::Position) return {};
    const auto shareOfSide = [&](const Eigen::Vector3d&, double share) {
        return std::lerp(options.from[isSecond], options.to[isSecond], share);
    };
    std::vector<EdgePlace> places =
        EdgeRows(surface, {false, isSecond}).places(side, order, perSpan, shareOfSide);
    const double rests = options.tolerances.gap / (surface.v.end() - surface.v.start());
    std::erase_if(places, [=](const EdgePlace& place) { return place.along.norm() <= rests; });
    return largestFault(places, order, isSecond);
}

/// In the line's own parameters. Null where that isn't exact.
SectionFit fitOnLine(const Sections& byLength, const zq_spline& line, double gap) {
    const RailWays ways(line);
    const Sections sections{
        .section = byLength.section,
        .at = [&](double t, double* points) { return byLength.at(ways.shareAt(t), points); },
        .rail = &line};
    constexpr double kExact = 1e-3;  // of the gap
    SectionFit fit = fitSections(sections, {.gap = kExact * gap}, line.spans);
    if (fit.deviation > kExact * gap) fit.surface.reset();
    return fit;
}

}  // namespace

/// Of what is left, as a share of what is allowed: up to 1 where all is met. What has no tolerance is free.
static double shareOfAllowed(const JointDeviation& left, const JointDeviation& allowed) {
    const auto shareOf = [](double its, double most) { return most > 0 ? its / most : 0; };
    return std::max({shareOf(left.angle, allowed.angle), shareOf(left.curvature, allowed.curvature),
                     shareOf(left.change, allowed.change)});
}

bool SurfaceBlend::isWithin(const JointDeviation& tolerances) const {
    return deviation <= tolerances.gap && shareOfAllowed(left, tolerances) <= 1;
}

/// Between lines that follow each other in one straight line there is nothing to close.
static bool hasWidth(const zq_surface& surface) {
    constexpr int kPlaces = 9;
    constexpr double kLeast = 1e-6;
    for (int k = 0; k < kPlaces; ++k) {
        const double v = std::lerp(surface.v.start(), surface.v.end(), (k + 0.5) / kPlaces);
        double P[2][4];
        Vector across, along[2];
        for (const int i : {0, 1})
            zq_eval2_1(i ? surface.u.end() : surface.u.start(), v, &surface, P[i], across.data(),
                       along[i].data());
        const Vector way = Point(P[1]) - Point(P[0]);
        for (const Vector& line : along)
            if (cross(way, line).length() > kLeast * way.length() * line.length()) return true;
    }
    return false;
}

/// What lies between the control points of both edges points one way in each span, and so does all between these.
static bool areEdgesApart(const zq_surface& surface, double gap) {
    if (surface.rational) return false;
    const int last = surface.u.cvCount() - 1;
    for (int span = 0; span < surface.v.spans; ++span) {
        const auto acrossAt = [&](int k) {
            return nurbs::controlPoint(surface, last, span + k) - nurbs::controlPoint(surface, 0, span + k);
        };
        Vector way;
        for (int k = 0; k <= surface.v.degree; ++k) way += acrossAt(k);
        way.normalize();
        for (int k = 0; k <= surface.v.degree; ++k)
            if (dot(acrossAt(k), way) <= gap) return false;
    }
    return true;
}

/// Both lines touch on their way, where their sides are at an angle: nothing is left of a section to turn in. Ends may be points.
static bool turnsWithoutWidth(const zq_surface& surface, double gap, double angle) {
    if (areEdgesApart(surface, gap)) return false;
    constexpr int kLooks = 256;
    const double edges[] = {surface.u.start(), surface.u.end()};
    int lastWide = kLooks;
    for (int i = 0; i <= kLooks; ++i) {
        const double v = std::lerp(surface.v.start(), surface.v.end(), double(i) / kLooks);
        Point places[2];
        Vector normals[2];
        for (const int side : {0, 1})
            zq_eval2_0normal(edges[side], v, &surface, places[side].data(), normals[side].data());
        if (distance(places[0], places[1]) <= gap) continue;
        const bool turns = dot(normals[0], normals[1]) < std::cos(angle);
        if (turns && lastWide + 1 < i) return true;
        lastWide = i;
    }
    return false;
}
/// `angle`: 0 where sections may leave their sides anyhow.
static bool isPinched(const zq_surface& blend, double gap, double angle) {
    return MS_is_pinched(blend) || MS_twists_over(blend) ||
           (angle > 0 && turnsWithoutWidth(blend, gap, angle));
}

/// Through sections that are known wherever the lines are, which begin together.
static SurfaceBlend blendAlong(std::span<const Joint* const> lines, const zq_spline& section,
                               const std::function<bool(double share, double* points)>& at,
                               const BlendOptions& options, bool isRing) {
    const bool isClosed =
        isRing && std::ranges::none_of(lines, [](const Joint* line) { return hasCornerAtSeam(*line); });
    const std::vector<double> joints = MS_leaps_along(lines, options);
    // Right on a corner, rounding would tell for each side by itself whether it lies before or behind that.
    const auto offCorners = [&](double share) {
        constexpr double kBehind = 1e-10;
        const auto next = std::ranges::lower_bound(joints, share - kBehind);
        return next != joints.end() && *next <= share + kBehind ? *next + kBehind : share;
    };
    Sections sections = remembered({section, [&](double share, double* points) {
                                        if (isClosed) share -= std::floor(share);
                                        return at(std::clamp(offCorners(share), 0., 1.), points);
                                    }});
    sections.closed = isClosed, sections.joints = joints;
    sections.leavesJointsExactly = true;
    JointDeviation tolerances = options.tolerances;
    if (options.orders[0] == JointOrder::Position && options.orders[1] == JointOrder::Position)
        tolerances.angle = 0;
    if (options.firstLine)
        if (SectionFit exact = fitOnLine(sections, *options.firstLine, tolerances.gap); exact.surface) {
            const bool isFolded = isPinched(*exact.surface, tolerances.gap, tolerances.angle);
            return {.surface = std::move(exact.surface),
                    .deviation = exact.deviation,
                    .left = {},
                    .isPinched = isFolded};
        }
    const auto fitOn = [&](int even) {
        const auto rail = even > 0 ? MS_even_rail(0, 1, even) : nullptr;
        sections.rail = rail.get();
        return fitSections(sections, tolerances, rail ? even : options.mostSpans);
    };
    SectionFit fit = fitOn(options.evenSpans);
    // An edge that is near enough may still sway, and turn the joint.
    const auto leftAt = [&](const SectionFit& made, int perSpan) {
        const JointDeviation both[] = {leftBeside(*made.surface, *lines.front(), false, options, perSpan),
                                       leftBeside(*made.surface, *lines.back(), true, options, perSpan)};
        return largest(both);
    };
    const auto leftBy = [&](const SectionFit& made) {
        constexpr int kFew = 4, kMany = 16;
        constexpr double kFar = 0.5;  // between few places it may be off by twice as much
        if (!made.surface || tolerances.angle == 0) return JointDeviation{};
        const JointDeviation left = leftAt(made, kFew);
        const double off = shareOfAllowed(left, tolerances);
        return off < kFar || off > 1 ? left : leftAt(made, kMany);
    };
    JointDeviation left = leftBy(fit);
    double off = shareOfAllowed(left, tolerances);
    constexpr int kTries = 3;
    for (int i = 0; i < kTries && options.evenSpans == 0 && off > 1; ++i) {
        const double gap = tolerances.gap;
        SectionFit nearer;
        // Where that takes too many spans, something in between may do.
        constexpr double kWorthIt = 0.6;
        for (double share = std::pow(std::clamp(0.5 / off, 0.01, 0.5), 1.2);
             !nearer.surface && share < kWorthIt; share = std::sqrt(share)) {
            tolerances.gap = gap * share;
            nearer = fitOn(0);
        }
        if (!nearer.surface) break;
        fit = std::move(nearer), left = leftBy(fit);
        // Where a side's curvature leaps, it stays off however near the surface comes.
        constexpr double kHelps = 0.8;
        const double before = std::exchange(off, shareOfAllowed(left, tolerances));
        if (left.angle <= tolerances.angle && off > kHelps * before) break;
    }
    const bool isRough = !fit.surface && options.isShownRough;
    if (isRough) fit = fitOn(options.mostSpans), left = leftBy(fit);
    if (fit.surface && !hasWidth(*fit.surface)) return {};
    const bool isFolded = fit.surface && isPinched(*fit.surface, options.tolerances.gap, tolerances.angle);
    return {std::move(fit.surface), fit.deviation, left, isRough, isFolded};
}

SurfaceBlend MS_blend_joints(const Joint& first, const Joint& second, const BlendOptions& options,
                             std::span<const zq_spline* const> profiles, bool isClosed) {
    if (!first || !second) return {};
    const BlendOptions led =
        profiles.empty() ? options : ledBy(profiles, BlendRows(first, second, options, isClosed), options);
    const BlendRows rows(first, second, led, isClosed);
    const ProfileMoves moves(rows, profiles);
    const auto section = MS_empty_section(moves.degree());
    const auto at = [&](double share, double* points) {
        Row row;
        if (!rows.at(share, row.data())) return false;
        moves.apply(rows, share, row);
        for (int i = 0; i <= moves.degree(); ++i) std::copy_n(row[i].data(), 3, points + 3 * i);
        return true;
    };
    const Joint* const lines[] = {&first, &second};
    SurfaceBlend blend = blendAlong(lines, *section, at, options, isClosed);
    blend.offProfiles = moves.off();
    return blend;
}

SurfaceBlend MS_blend_rings(std::span<const Joint> rings, const BlendOptions& options, bool isEven) {
    const RingSections sections(rings, options, isEven);
    if (!sections) return {};
    std::vector<const Joint*> lines;
    for (const Joint& ring : rings) lines.push_back(&ring);
    const auto at = [&](double share, double* points) { return sections.at(share, points); };
    return blendAlong(lines, sections.section(), at, options, true);
}
