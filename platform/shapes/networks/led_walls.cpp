// Walls between two outlines, one above the other, where a corner has no line of its own.
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <map>
#include <numbers>
#include <optional>
#include <ranges>
#include <set>
#include <vector>

#include "base/groups.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/networks/edge_measure.h"
#include "shapes/networks/field_ends.h"
#include "shapes/networks/led_lines.h"
#include "shapes/networks/levels.h"
#include "shapes/networks/tilt.h"
#include "shapes/networks/turning_outline.h"
#include "shapes/networks/unsure_walls.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// Of both outlines, at the ends of a step.
struct Speeds {
    std::array<double, 2> low, high;
};

/// Of a wall, between angles at which it begins and ends.
struct Step {
    Stretch low, high;
    double from, to;
    std::array<Weight, 2> weights{};
    std::optional<Speeds> speeds{};               ///< where it doesn't go by angles
    std::array<std::vector<Vector>, 2> shifts{};  ///< of control points of the lines at its ends

    bool isRound() const { return to > from; }
    /// On a flat side, along which lines only slide.
    bool slides() const {
        return !speeds && (weights[0].across == weights[1].across) != (weights[0].along == weights[1].along);
    }
};

struct Wall {
    std::vector<Face> parts;
    std::vector<Edge> lines;     ///< between these
    std::map<int, Vector> ways;  ///< by the edges at its ends: how it runs there
};

/// Which places of both outlines lie beside each other.
enum class Beside {
    SameWays,  ///< Those where they run the same way: so the wall is smooth wherever one of them is, and round a corner it is a cone.
    SameShares,  ///< From line to line both go on together, whichever way they run.
    SameTurns,  ///< Those up to which both have turned as far since the line, as where one outline stands turned above the other.
    SameSpeeds  ///< Likewise, where lines divide flat sides unlike: then both outlines go on equally fast.
};

/// Makes what lies between two lines.
class WallMaker {
 public:
    /// `ups`: across the outline between the lines, and across the other one. `firstLine`: the number that the first line between its parts will have
    /// among the graph's edges.
    WallMaker(const Graph& graph, const Face& face, const std::array<int, 2>& lines,
              const std::array<Vector, 2>& ups, double gap, size_t firstLine)
        : m_face(face),
          m_left(face.sides[lines[0]].turned()),
          m_right(face.sides[lines[1]]),
          m_low(graph, sidesBelow(face, lines), startOf(graph, m_left), ups[0]),
          m_high(graph, sidesAbove(face, lines), startOf(graph, face.sides[lines[0]]), ups[1]),
          m_up(ups[0]),
          m_tilt(ups[0], ups[1]),
          m_gap(gap),
          m_firstLine(firstLine) {}
    /// Nothing where an outline turns to the right, or lines don't rise alike.
    std::optional<Wall> made(const Graph& graph, Beside beside) {
        if (!m_low.isUsable() || !m_high.isUsable()) return std::nullopt;
        const bool areBothTurning = !m_low.isPoint() && !m_high.isPoint();
        const Vector start = m_low.startWay(), other = m_tilt.back(m_high.startWay());
        const double turn =
            areBothTurning ? std::atan2(dot(m_up, cross(start, other)), dot(start, other)) : 0;
        m_isTurned = (beside == Beside::SameTurns || beside == Beside::SameSpeeds) &&
                     std::abs(turn) > TurningOutline::kSameWay;
        m_isEquallyFast = beside == Beside::SameSpeeds;
        if (!m_isTurned) m_high.turnBy(turn);
        m_firstWay = m_isTurned ? unit(start + other) : m_low.isPoint() ? other : start;
        if (!findLines(graph) || !(beside == Beside::SameShares ? buildEvenly() : build()))
            return std::nullopt;
        addWays(m_left, *m_wall.parts.front().woven, 0);
        addWays(m_right, *m_wall.parts.back().woven, 1);
        return std::move(m_wall);
    }

 private:
    static Point startOf(const Graph& graph, const Side& side) {
        return graph.groundAt(side, 0, JointOrder::Position).place;
    }
    static std::vector<Side> sidesBelow(const Face& face, const std::array<int, 2>& lines) {
        return {face.sides.begin() + lines[0] + 1, face.sides.begin() + lines[1]};
    }
    static std::vector<Side> sidesAbove(const Face& face, const std::array<int, 2>& lines) {
        std::vector<Side> sides;
        const int count = static_cast<int>(face.sides.size());
        for (int i = lines[0] + count - 1; i > lines[1]; --i) sides.push_back(face.sides[i % count].turned());
        return sides;
    }
    static bool goesOnBehind(const Graph& graph, const TurningOutline& outline) {
        return std::ranges::any_of(
            outline.sides(), [&](const Side& side) { return !graph.edges[side.parts[0].edge].isRim(); });
    }
    /// If both lines go alike, the one that leads further aside tells more. Between tilted outlines only straight ones tell how others go.
    bool findLines(const Graph& graph) {
        const ZqOwned<zq_spline> left = graph.curveOf(m_left), right = graph.curveOf(m_right);
        const auto aside = [&](const zq_spline& line) {
            return cross(derivativesAt(line, 1)[0] - derivativesAt(line, 0)[0], m_up).length();
        };
        const auto leadsBoth = [&] {
            return m_lines->areSteady() && m_lines->leads(*left, 0, m_gap) &&
                   m_lines->leads(*right, 1, m_gap);
        };
        if (!m_tilt.isNone()) {
            const Vector start = derivativesAt(*left, 0)[0], end = derivativesAt(*left, 1)[0];
            const ZqOwned<zq_spline> line(zq_bld_bs_kn(3, nullptr, nullptr, 0, 2, 1, 0, ZQ_FORM_OPEN, 1));
            for (int k = 0; k <= 2; ++k) std::copy_n((start + k / 2. * (end - start)).data(), 3, line->cv(k));
            m_lines.emplace(*line, *line, m_up);
            return leadsBoth();
        }
        if (std::max(aside(*left), aside(*right)) <= m_gap) {
            const ZqOwned<zq_spline> line =
                calmLine(m_up, m_firstWay, {goesOnBehind(graph, m_low), goesOnBehind(graph, m_high)});
            m_lines.emplace(*line, *line, m_up);
            return leadsBoth();
        }
        const zq_spline& further = aside(*right) > aside(*left) ? *right : *left;
        m_lines.emplace(further, further, m_up);
        if (leadsBoth()) return true;
        m_unlike = {ZqOwned<zq_spline>(zq_bs_copy(left.get())), ZqOwned<zq_spline>(zq_bs_copy(right.get()))};
        const auto [first, last] = inStep(*left, *right, m_gap / 10);
        if (!first) return false;
        m_lines.emplace(*first, *last, m_up);
        return leadsBoth();
    }
    /// Where outlines lie tilted, straight lines beside each other would meet in a kink wherever one outline goes on and the other one doesn't. These
    /// bow beside such a place, so that the way across it is the same on both sides. Answers how soon, by how the outlines go on there.
    Vector bowBeside(const Vector& low, const Vector& high) const {
        return (m_tilt.there(low) - low + m_tilt.back(high) - high) / 2;
    }
    Stretch stretchOf(const TurningOutline& outline, const TurningOutline::Place& from,
                      const TurningOutline::Place& to) const {
        return {from, to, distance(outline.at(from), outline.at(to)) <= m_gap};
    }
    bool build() {
        std::vector<double> angles;
        m_low.addAngles(angles), m_high.addAngles(angles);
        std::ranges::sort(angles);
        const auto isSame = [](double a, double b) { return b - a <= TurningOutline::kSameWay; };
        angles.erase(std::unique(angles.begin(), angles.end(), isSame), angles.end());
        if (angles.back() - angles[0] > 2 * std::numbers::pi - TurningOutline::kSameWay) return false;
        std::vector<Step> steps;
        for (size_t k = 0; k < angles.size(); ++k) {
            const double angle = angles[k];
            const auto along = [&](const TurningOutline& its) {
                return stretchOf(its, its.before(angle), its.behind(angle));
            };
            steps.push_back({along(m_low), along(m_high), angle, angle});
            if (k + 1 == angles.size()) break;
            const double next = angles[k + 1];
            const auto round = [&](const TurningOutline& its) {
                return stretchOf(its, its.behind(angle), its.before(next));
            };
            steps.push_back({round(m_low), round(m_high), angle, next});
        }
        std::erase_if(steps, [](const Step& its) { return its.low.isPlace && its.high.isPlace; });
        if (steps.empty()) return false;
        if (m_isTurned && !goOnTogether(steps)) return false;
        weigh(steps);
        if (m_unlike[0]) leadEachSide(steps);
        if (!std::ranges::all_of(steps, [&](const Step& its) { return add(its); })) return false;
        return true;
    }
    /// Turned outlines would leave a kink wherever one of them hurries or stops at once. Along flat sides both go on evenly, so that these stay
    /// flat, and round corners as fast as beside them. At a line both have to go on.
    bool goOnTogether(std::vector<Step>& steps) const {
        const auto isPassedAlone = [](const Step& its) { return its.low.isPlace || its.high.isPlace; };
        if (isPassedAlone(steps.front()) || isPassedAlone(steps.back())) return false;
        const auto lengthsOf = [&](const Step& its) {
            return std::array{lengthOf(m_low, its.low), lengthOf(m_high, its.high)};
        };
        const auto speedsBetween = [&](const Step& one, const Step& next) {
            std::array<double, 2> speeds{1, 1};
            const auto isFlat = [&](const Step& its) { return !isPassedAlone(its) && !its.isRound(); };
            if (!m_isEquallyFast && (isFlat(one) || isFlat(next)))
                speeds = lengthsOf(isFlat(one) ? one : next);
            if (one.low.isPlace || next.low.isPlace) speeds[0] = 0;
            if (one.high.isPlace || next.high.isPlace) speeds[1] = 0;
            return speeds;
        };
        for (size_t k = 0; k < steps.size(); ++k) {
            Step& its = steps[k];
            const std::array<double, 2> lengths = lengthsOf(its);
            its.speeds.emplace();
            for (const int end : {0, 1}) {
                std::array<double, 2> speeds =
                    end ? speedsBetween(its, steps[std::min(k + 1, steps.size() - 1)])
                        : speedsBetween(steps[k - (k > 0)], its);
                double pace = std::numeric_limits<double>::max();
                for (const int i : {0, 1})
                    if (speeds[i] > 0) pace = std::min(pace, lengths[i] / speeds[i]);
                its.speeds->low[end] = pace * speeds[0], its.speeds->high[end] = pace * speeds[1];
            }
        }
        return true;
    }
    /// From line to line both outlines go on together. The sharp one slows down towards its corners, so that the wall stays smooth beside them.
    bool buildEvenly() {
        const bool isLowSharp = m_low.sides().size() > 1;
        const TurningOutline &sharp = isLowSharp ? m_low : m_high, &smooth = isLowSharp ? m_high : m_low;
        // Between two corners there would be a fold, and without any the wall is calmer if it is woven.
        if (smooth.sides().size() != 1 || sharp.sides().size() < 2) return false;
        std::vector<double> cuts{0};  // of the smooth one, beside corners
        for (const std::array<double, 2>& corner : sharp.corners())
            cuts.push_back(smooth.placeBeside(corner));
        cuts.push_back(1);
        std::vector<Step> steps;
        const int last = static_cast<int>(sharp.sides().size()) - 1;
        for (int k = 0; k <= last; ++k) {
            const Stretch side = stretchOf(sharp, {k, 0}, {k, 1}),
                          beside = stretchOf(smooth, {0, cuts[k]}, {0, cuts[k + 1]});
            if (side.isPlace || beside.isPlace) return false;
            // At a line both go on equally fast, as they do in the next wall.
            const double speed = std::min(lengthOf(sharp, side), lengthOf(smooth, beside));
            const std::array<double, 2> even{speed, speed}, slow{k > 0 ? 0 : speed, k < last ? 0 : speed};
            steps.push_back(isLowSharp ? Step{side, beside, 0, 0, {}, Speeds{slow, even}}
                                       : Step{beside, side, 0, 0, {}, Speeds{even, slow}});
        }
        weigh(steps);
        if (!std::ranges::all_of(steps, [&](const Step& its) { return add(its); })) return false;
        return true;
    }
    static double lengthOf(const TurningOutline& outline, const Stretch& its) {
        return distance(outline.at(its.from), outline.at(its.to));
    }
    /// Lines go over into each other round corners: a flat side beside one has to end as it began, or it would fold there. Between folds they do
    /// so along the sides.
    void weigh(std::vector<Step>& steps) const {
        const bool isAnyRound = std::ranges::any_of(steps, &Step::isRound);
        double sum = 0;
        std::vector<double> sums{0};
        for (const Step& its : steps) {
            sum += isAnyRound ? its.to - its.from : lengthOf(m_low, its.low) + lengthOf(m_high, its.high);
            sums.push_back(sum);
        }
        for (size_t k = 0; k < steps.size(); ++k)
            for (const int end : {0, 1}) steps[k].weights[end] = {sums[k + end] / sum, sums[k + end] / sum};
    }
    /// Between flat sides with a line on each, round one corner, either keeps the section that its own line shows: else the longer way of one
    /// would fold over the other. So it is round two corners, with a side between them that has what both lines have in common. Only along a side
    /// places slide.
    void leadEachSide(std::vector<Step>& steps) {
        if (steps.size() < 2 || steps.front().isRound() || steps.back().isRound()) return;
        const auto isFlat = [](const Step& its) { return !its.isRound(); };
        const auto last = steps.end() - 1, between = std::find_if(steps.begin() + 1, last, isFlat);
        const bool hasSideBetween = between != last;
        constexpr double kTurns = 0.3;
        const std::array sides{wayAt(steps.front().from), wayAt(between->from)};
        if (cross(sides[0], sides[1]).length() < kTurns) return;
        if (hasSideBetween &&
            (between->low.isPlace || between->high.isPlace || std::any_of(between + 1, last, isFlat) ||
             cross(sides[0], wayAt(last->from)).length() > TurningOutline::kSameWay))
            return;
        const auto [first, other] = inStepUpwards(*m_unlike[0], *m_unlike[1], m_up, m_gap / 10);
        if (!first) return;
        LedLines lines(*first, *other, m_up, sides);
        if (!lines.areSteady()) return;
        m_lines.emplace(std::move(lines));
        if (m_isTurned && !m_isEquallyFast && areCornersRound(steps)) return slideSides(steps);
        const double common = hasSideBetween ? 0.5 : 1;
        const Weight start{0, 0}, corner{0, common}, nextCorner{hasSideBetween ? 1. : 0., common}, end{1, 1};
        std::for_each(steps.begin(), between, [&](Step& its) { its.weights = {corner, corner}; });
        std::for_each(between, steps.end(), [&](Step& its) { its.weights = {nextCorner, nextCorner}; });
        steps.front().weights[0] = start, between->weights[0] = corner, steps.back().weights[1] = end;
    }
    static bool areCornersRound(const std::vector<Step>& steps) {
        for (size_t k = 0; k < steps.size(); ++k)
            if (steps[k].isRound() != (k % 2 == 1)) return false;
        return steps.size() % 2 == 1;
    }
    /// Between turned outlines a flat side runs another way at each height. Round a corner one line goes over into the other one, and leads farther or
    /// less far aside: by that both sides beside it slide along themselves, and so stay flat.
    void slideSides(std::vector<Step>& steps) const {
        for (Step& its : steps) its.shifts.fill(std::vector<Vector>(m_lines->count()));
        for (size_t corner = 1; corner < steps.size(); corner += 2) {
            Step &before = steps[corner - 1], &its = steps[corner], &behind = steps[corner + 1];
            const Vector aside = halfway(m_high, its.high) - halfway(m_low, its.low);
            for (int k = 0; k < m_lines->count(); ++k) {
                const Vector gained = m_lines->between(Vector(), aside, its.weights[1], k) -
                                      m_lines->between(Vector(), aside, its.weights[0], k),
                             way = unit(runOf(before, k)), next = unit(runOf(behind, k)),
                             slide = dot(m_up, cross(gained, next)) / dot(m_up, cross(way, next)) * way;
                for (Vector* shift : {&before.shifts[1][k], &its.shifts[0][k]}) *shift += slide;
                for (Vector* shift : {&its.shifts[1][k], &behind.shifts[0][k]}) *shift += slide - gained;
            }
        }
        for (size_t side = 0; side < steps.size(); side += 2) keepForwards(steps[side]);
    }
    /// A side that slides back goes on more slowly at its ends, or it would turn back between them.
    void keepForwards(Step& its) const {
        double left = 1;  // of its length
        for (int k = 0; k < m_lines->count(); ++k) {
            const Vector run = runOf(its, k);
            left = std::min(left, 1 + dot(its.shifts[1][k] - its.shifts[0][k], run) / run.length2());
        }
        constexpr double kLeast = 0.01;
        const double pace = std::clamp(2 * left, kLeast, 1.);
        for (auto* speeds : {&its.speeds->low, &its.speeds->high})
            for (double& speed : *speeds) speed *= pace;
    }
    /// How a side goes on between the lines at its ends, by their control points.
    Vector runOf(const Step& its, int k) const {
        const auto at = [&](const TurningOutline::Place& low, const TurningOutline::Place& high) {
            return m_lines->between(Vector(m_low.at(low)), Vector(m_high.at(high)), its.weights[0], k);
        };
        return at(its.low.to, its.high.to) - at(its.low.from, its.high.from);
    }
    static Vector halfway(const TurningOutline& outline, const Stretch& its) {
        const double last = its.isPlace ? its.from.share : its.to.share;
        return Vector(outline.at({its.from.side, (its.from.share + last) / 2}));
    }
    Vector wayAt(double angle) const {
        return std::cos(angle) * m_firstWay + std::sin(angle) * cross(m_up, m_firstWay);
    }
    bool add(const Step& its) {
        for (const Stretch* stretch : {&its.low, &its.high})
            if (!stretch->isPlace && stretch->from.side != stretch->to.side) return false;
        std::shared_ptr<const zq_surface> surface = surfaceOn(its);
        if (!surface) return false;
        Face part;
        part.loop = m_face.loop, part.sidesBefore = static_cast<int>(m_face.sides.size());
        part.turns.assign(4, std::numbers::pi / 2);
        part.woven = std::move(surface);
        part.isDrawnOut = its.speeds.has_value();  // from a corner it turns as sharply as that does
        part.sides = {sideOf(m_low, its.low), m_right, sideOf(m_high, its.high).turned(), m_left.turned()};
        if (!m_wall.parts.empty()) part.sides[3] = addLine(its);
        m_wall.parts.push_back(std::move(part));
        m_lastAngle = its.to;
        return true;
    }
    /// Between outlines that run different ways there it matters how fast either goes on.
    void addWays(const Side& line, const zq_surface& surface, double u) {
        Vector place, up, low, high;
        zq_eval2_1(u, 0, &surface, place.data(), low.data(), up.data());
        zq_eval2_1(u, 1, &surface, place.data(), high.data(), up.data());
        for (const Part& its : line.parts) m_wall.ways[its.edge] = unit(low + m_tilt.back(high));
    }
    static Side sideOf(const TurningOutline& outline, const Stretch& its) {
        return its.isPlace ? Side() : outline.sides()[its.from.side].between(its.from.share, its.to.share);
    }
    /// The last part ends there. Answers what the next one begins with.
    Side addLine(const Step& next) {
        const bool isFold = next.from - m_lastAngle > TurningOutline::kSameWay;
        const Vector low(m_low.at(next.low.from)), high(m_high.at(next.high.from));
        Edge line;
        ZqOwned<zq_spline> curve = m_lines->lineBetween(low, high, next.weights[0]);
        for (int k = 0; k < std::ssize(next.shifts[0]); ++k)
            std::copy_n((Vector(curve->cv(k)) + next.shifts[0][k]).data(), 3, curve->cv(k));
        line.curve = {curve.release(), ZqDelete()};
        const int number = static_cast<int>(m_firstLine + m_wall.lines.size());
        m_wall.lines.push_back(line);
        if (isFold) m_wall.lines.push_back(line);  // as along any crease, each part has its own
        m_wall.parts.back().sides[1] = {{{number, false}}};
        return {{{number + isFold, true}}};
    }
    /// Straight from line to line: where these lead far aside, others would pass each other.
    std::shared_ptr<const zq_surface> flatSurfaceOn(const Step& its) const {
        const auto endOf = [](const TurningOutline& outline, const Stretch& stretch) {
            return Vector(outline.at(stretch.isPlace ? stretch.from : stretch.to));
        };
        const std::array<Vector, 2> low{Vector(m_low.at(its.low.from)), endOf(m_low, its.low)},
            high{Vector(m_high.at(its.high.from)), endOf(m_high, its.high)};
        const zq_spline& line = m_lines->first();
        ZqOwned<zq_surface> surface(
            zq_bld_srf(3, 1, line.degree, 1, line.spans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        surface->u.knots = {0, 1}, surface->v.knots = line.knots;
        for (const int end : {0, 1})
            for (int k = 0; k < line.cvCount(); ++k)
                std::copy_n(m_lines->between(low[end], high[end], its.weights[end], k).data(), 3,
                            surface->cv(end, k));
        return {surface.release(), ZqDelete()};
    }
    std::shared_ptr<const zq_surface> surfaceOn(const Step& its) const {
        if (its.slides()) return flatSurfaceOn(its);
        if (its.speeds)
            return surfaceBetween(its, PacedPassage(m_low, its.low, its.speeds->low),
                                  PacedPassage(m_high, its.high, its.speeds->high), {});
        const bool areBothRound = !its.low.isPlace && !its.high.isPlace && its.isRound();
        const double last = areBothRound ? its.to : its.from;
        const EvenTurn below(m_low, its.low, its.from, last), above(m_high, its.high, its.from, last);
        const auto bowAt = [&](bool atEnd) { return bowBeside(below.slope(atEnd), above.slope(atEnd)); };
        return surfaceBetween(its, below, above, {bowAt(false), bowAt(true)});
    }
    template <class Way>
    std::shared_ptr<const zq_surface> surfaceBetween(const Step& its, const Way& below, const Way& above,
                                                     const std::array<Vector, 2>& bows) const {
        constexpr int kMiddle = 1;  // of straight lines that may bow
        nurbs::FittedFunction all;  // control points of the line at each place
        all.size = 3 * m_lines->count(), all.degree = 5;
        all.value = [&](double t, double* out) {
            const Vector ends[] = {Vector(below.at(t)), Vector(above.at(t))};
            const double smooth = t * t * t * (10 - 15 * t + 6 * t * t),
                         across = std::lerp(its.weights[0].across, its.weights[1].across, smooth),
                         along = std::lerp(its.weights[0].along, its.weights[1].along, smooth);
            const Cubic cubic(t);
            for (int k = 0; k < m_lines->count(); ++k) {
                Vector place = m_lines->between(ends[0], ends[1], {across, along}, k);
                if (k == kMiddle) place += cubic.value[1] * bows[0] + cubic.value[3] * bows[1];
                if (!its.shifts[0].empty())
                    place += its.shifts[0][k] + (its.isRound() ? smooth : cubic.value[2]) *
                                                    (its.shifts[1][k] - its.shifts[0][k]);
                std::copy_n(place.data(), 3, out + 3 * k);
            }
            return true;
        };
        // What lies beside it goes on that way.
        const auto slopeAt = [&](bool atEnd) {
            const Vector slopes[] = {below.slope(atEnd), above.slope(atEnd)};
            std::vector<double> slope;
            for (int k = 0; k < m_lines->count(); ++k) {
                Vector across = m_lines->between(slopes[0], slopes[1], its.weights[atEnd], k);
                if (k == kMiddle) across += bows[atEnd];
                slope.insert(slope.end(), across.data(), across.data() + 3);
            }
            return slope;
        };
        const std::vector<double> start = slopeAt(false), end = slopeAt(true);
        all.startDerivative = start.data(), all.endDerivative = end.data();
        constexpr int kMostSpans = 100;
        const std::optional<nurbs::Polygon> fitted = nurbs::fitFunction(all, m_gap / 10, kMostSpans);
        if (!fitted) return nullptr;
        const zq_spline& line = m_lines->first();
        ZqOwned<zq_surface> surface(zq_bld_srf(3, fitted->degree, line.degree, fitted->spans, line.spans, 0,
                                               ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        surface->u.knots = fitted->knots, surface->v.knots = line.knots;
        for (int a = 0; a < fitted->cvCount(); ++a)
            for (int b = 0; b < line.cvCount(); ++b) std::copy_n(fitted->cv(a) + 3 * b, 3, surface->cv(a, b));
        return {surface.release(), ZqDelete()};
    }

    const Face& m_face;
    Side m_left, m_right;  ///< upwards
    TurningOutline m_low, m_high;
    Vector m_up;
    Tilt m_tilt;
    double m_gap;
    size_t m_firstLine;
    std::optional<LedLines> m_lines;
    std::array<ZqOwned<zq_spline>, 2> m_unlike;  ///< lines, if no other one leads both
    Vector m_firstWay;                           ///< from where angles are counted
    bool m_isTurned = false;                     ///< and from there for each outline
    bool m_isEquallyFast = false;                ///< then both go on like that
    double m_lastAngle = 0;
    Wall m_wall;
};

/// Of all faces of a sheet, or none.
std::vector<Wall> wallsOf(const Graph& graph, const std::vector<int>& faces, const Levels& levels, double gap,
                          double angle, Beside beside) {
    std::vector<Wall> walls;
    std::map<int, Vector> ways;
    size_t line = graph.edges.size();
    for (const int f : faces) {
        const Face& face = graph.faces[f];
        const std::array<int, 2> lines = *linesOf(graph, face, levels, gap);
        const std::array<Vector, 2> ups = *upsOf(graph, face, lines, levels, gap);
        std::optional<Wall> wall = WallMaker(graph, face, lines, ups, gap, line).made(graph, beside);
        if (!wall) wall = WallMaker(graph, face, lines, {-ups[0], -ups[1]}, gap, line).made(graph, beside);
        if (!wall) return {};
        const Tilt toFirst(ups[0], levels[0].up);
        for (const auto& [edge, way] : wall->ways)
            if (const auto [at, isNew] = ways.insert({edge, toFirst.there(way)});
                !isNew && cross(at->second, toFirst.there(way)).length() > angle)
                return {};
        line += wall->lines.size();
        walls.push_back(std::move(*wall));
    }
    return walls;
}

std::vector<Wall> wallsOf(const Graph& graph, const std::vector<int>& faces, double gap, double angle) {
    const Levels levels = levelsOf(graph, faces, gap);
    if (levels.empty() || !needsLeading(graph, faces, levels, gap, angle)) return {};
    for (const Beside beside :
         {Beside::SameWays, Beside::SameTurns, Beside::SameSpeeds, Beside::SameShares}) {
        if (beside == Beside::SameSpeeds && areSurelyWoven(graph, faces)) continue;
        if (std::vector<Wall> walls = wallsOf(graph, faces, levels, gap, angle, beside); !walls.empty())
            return walls;
    }
    return {};
}

void giveWalls(Graph& graph, const std::vector<int>& faces, std::vector<Wall> walls) {
    for (size_t i = 0; i < walls.size(); ++i) {
        for (Edge& edge : graph.edges)
            if (edge.neighbour && edge.neighbour == graph.faces[faces[i]].woven.get())
                edge.neighbour = nullptr;
        std::ranges::move(walls[i].lines, std::back_inserter(graph.edges));
        graph.faces[faces[i]] = std::move(walls[i].parts[0]);
        std::move(walls[i].parts.begin() + 1, walls[i].parts.end(), std::back_inserter(graph.faces));
    }
}

/// Among what is woven in these faces.
double largestKink(const Graph& graph, const std::vector<int>& faces) {
    std::set<int> loops;
    for (const int f : faces) loops.insert(graph.faces[f].loop);
    std::vector<NetworkFace> surfaces(graph.faces.size());
    for (size_t f = 0; f < surfaces.size(); ++f)
        if (loops.contains(graph.faces[f].loop) && graph.faces[f].woven)
            surfaces[f].surface.reset(zq_srf_copy(graph.faces[f].woven.get()));
    double kink = 0;
    for (const NetworkEdge& edge : measureEdges(graph, surfaces))
        if (edge.isJoint && !edge.isCrease) kink = std::max(kink, edge.left.angle);
    return kink;
}

}  // namespace

void leadWalls(Graph& graph, double gap, double angle) {
    qx::Groups<int> groups(graph.faces.size());
    std::map<const zq_surface*, int> woven;
    for (int f = 0; f < static_cast<int>(graph.faces.size()); ++f) {
        if (graph.faces[f].woven) woven[graph.faces[f].woven.get()] = f;
        if (graph.faces[f].holeIn >= 0) groups.join(f, graph.faces[f].holeIn);
    }
    std::vector<char> isHeld(graph.faces.size());
    const auto isWall = [&](int f) { return f >= 0 && !graph.faces[f].isFloor; };
    for (const Edge& edge : graph.edges) {
        if (isWall(edge.faces[0]) && isWall(edge.faces[1])) groups.join(edge.faces[0], edge.faces[1]);
        for (const int f : edge.faces)
            if (f >= 0) isHeld[f] |= edge.neighbour && !woven.contains(edge.neighbour);
    }
    // Along a crease each face has an edge of its own, but the curve is the same.
    std::map<const zq_spline*, int> uses;
    for (const Edge& edge : graph.edges) uses[edge.curve.get()] += edge.faces[1] < 0 ? 1 : 2;
    const auto isAlone = [&](const Face& face) {
        return std::ranges::all_of(face.sides, [&](const Side& side) {
            return std::ranges::all_of(
                side.parts, [&](const Part& its) { return uses[graph.edges[its.edge].curve.get()] == 1; });
        });
    };
    std::map<int, std::vector<int>> sheets;
    for (int f = 0; f < static_cast<int>(graph.faces.size()); ++f)
        if (isWall(f)) sheets[groups.of(f)].push_back(f);
    for (const auto& [name, faces] : sheets) {
        if (std::ranges::any_of(faces, [&](int f) { return isHeld[f] || graph.faces[f].holeIn >= 0; }))
            continue;
        if (faces.size() == 1 && isAlone(graph.faces[faces[0]]))
            continue;  // its outline is all that is drawn
        std::vector<Wall> walls = wallsOf(graph, faces, gap, angle);
        if (walls.empty()) continue;
        // Above a ring between them walls go on smoothly only if lines tell the same of it from both sides. A grid does anyway.
        const bool areWoven =
            std::ranges::all_of(faces, [&](int f) { return graph.faces[f].woven != nullptr; });
        const Graph before = areWoven ? graph : Graph();
        giveWalls(graph, faces, std::move(walls));
        if (areWoven && largestKink(graph, faces) > std::max(angle, largestKink(before, faces)))
            graph = before;
    }
}

}  // namespace curvenet
