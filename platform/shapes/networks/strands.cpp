/*
 * Fits one spline in many dimensions through several curves that run side by side, so that they
 * share their knots and equal parameters face each other. Strand measures one such curve by length
 * and proposes places on it. Strands looks for a rule that gives all its strands equally many
 * places, spreads these from 0 to 1 and fits, going from particular rules to the crossings alone
 * until a fit holds. Only then can between() cut out the part from one crossing to the next.
 * Shares works on the same crossings and tells how much each of them counts in between.
 */
#include "shapes/networks/strands.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <utility>

#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/roots.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/networks/facing_rings.h"

using nurbs::Polygon;
using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// How steep the smoothest curve through values is at each of them. An end may have to be flat, and arcs are passed evenly: only so places
/// of equal direction lie beside each other.
class Slopes {
 public:
    /// `h`: the steps between their places.
    Slopes(const std::vector<double>& h, const std::vector<char>& isArc, bool isClosed, bool isFlatAtStart,
           bool isFlatAtEnd) {
        const int count = static_cast<int>(h.size()), places = isClosed ? count : count + 1;
        Eigen::MatrixXd factors = Eigen::MatrixXd::Zero(places, places);
        m_rises = Eigen::MatrixXd::Zero(places, count);
        for (int k = isClosed ? 0 : 1; k < count; ++k) {
            const int before = (k + count - 1) % count;
            // Where an arc meets a line, the slope is the mean rise of the arc's step alone. So an
            // arc of one step is passed at even speed, whatever the lines beside it do.
            if (isArc[before] != isArc[k]) {
                factors(k, k) = 1, m_rises(k, isArc[k] ? k : before) = 1;
                continue;
            }
            // Second derivatives have to agree on both sides of the place. With steps of 1 this
            // reads s0 + 4 s1 + s2 = 3 (r0 + r1): rises of 2 and 2 give slopes of 2, as 12 = 12.
            // On short closed strands the places before and behind can share a column, hence +=.
            factors(k, (k + places - 1) % places) += 1 / h[before];
            factors(k, k) += 2 / h[before] + 2 / h[k];
            factors(k, (k + 1) % places) += 1 / h[k];
            m_rises(k, before) += 3 / h[before], m_rises(k, k) += 3 / h[k];
        }
        for (const bool atEnd : {false, true}) {
            if (isClosed) break;
            const int at = atEnd ? count : 0, inwards = atEnd ? -1 : 1, step = atEnd ? count - 1 : 0;
            factors(at, at) = 1;
            // The row of rises stays zero, so the slope at a flat end comes out as 0.
            if (atEnd ? isFlatAtEnd : isFlatAtStart) continue;
            // With one step and two free ends, the rule below would give s0 + s1 = 2r twice, and
            // the system would be singular. So the start takes the rise r itself, and the end
            // follows as 2r - r.
            if (count == 1 && !atEnd && !isFlatAtEnd) {
                m_rises(at, step) = 1;
                continue;
            }
            // s0 + s1 / 2 = 1.5 r makes the second derivative 0 at the end, so the step leaves it
            // without a bend.
            if (count > 1 && isArc[step] != isArc[step + inwards]) {
                factors(at, at + inwards) = 0.5, m_rises(at, step) = 1.5;
                continue;
            }
            // s0 + s1 = 2r makes the end step a parabola. From three steps on, the end step and
            // the next share their third derivative instead: with equal steps, s0 - s2 = 2 r0 - 2
            // r1. With only two steps both ends would ask the same of them, so the parabolas stay.
            factors(at, at + inwards) = 1, m_rises(at, step) = 2;
            if (count < 3) continue;
            const double ratio = std::pow(h[step] / h[step + inwards], 2);  // one cubic over both steps
            factors(at, at + inwards) -= ratio, factors(at, at + 2 * inwards) -= ratio;
            m_rises(at, step + inwards) -= 2 * ratio;
        }
        m_solver.compute(factors);
    }
    /// By how much values rise over each step, for each unit of it.
    Eigen::VectorXd of(const Eigen::VectorXd& rises) const { return m_solver.solve(m_rises * rises); }

 private:
    Eigen::MatrixXd m_rises;
    Eigen::PartialPivLU<Eigen::MatrixXd> m_solver;
};

/// Where places of all strands come to lie, from 0 to 1. Lines have their mean share, and arcs as much room as the longest of them would
/// take: along the others lines slow down towards them.
std::vector<double> placesOf(const std::vector<std::vector<double>>& ways, const std::vector<char>& isArc) {
    constexpr double kLeast = 0.02;  // of all lines: short spans can hardly bend
    std::vector<double> places(ways[0].size());
    for (const std::vector<double>& its : ways) {
        // Shares are measured against the lines alone, whose steps add up to 1 before arcs come on
        // top. An arc with shares of 0.1 and 0.2 on two strands gets 0.2, and in the end 0.2 /
        // 1.2, a sixth of the whole. arcsAmong() leaves at least one line to divide by.
        double lines = 0;
        for (size_t k = 0; k < isArc.size(); ++k) lines += isArc[k] ? 0 : its[k + 1] - its[k];
        for (size_t k = 0; k < isArc.size(); ++k) {
            const double share = (its[k + 1] - its[k]) / lines;
            double& step = places[k + 1];
            step =
                isArc[k] ? std::max({step, share, kLeast}) : step + share / static_cast<double>(ways.size());
        }
    }
    std::partial_sum(places.begin(), places.end(), places.begin());
    for (double& its : places) its /= places.back();
    return places;
}

/// How fast each strand goes at its places. Nothing where they are too different: then a line would hardly get on somewhere. Only towards
/// arcs it may slow down.
std::vector<Eigen::VectorXd> speedsOf(const std::vector<std::vector<double>>& ways,
                                      const std::vector<double>& steps, const std::vector<char>& isArc,
                                      bool isClosed) {
    constexpr double kSlowest = 0.3;
    const Slopes smooth(steps, isArc, isClosed, false, false);
    std::vector<Eigen::VectorXd> speeds;
    for (const std::vector<double>& its : ways) {
        Eigen::VectorXd rises(steps.size());
        for (size_t k = 0; k < steps.size(); ++k) rises[k] = (its[k + 1] - its[k]) / steps[k];
        const Eigen::VectorXd& at = speeds.emplace_back(smooth.of(rises));
        for (size_t k = 0; k < steps.size(); ++k) {
            if (isArc[k]) continue;
            // Places run from 0 to 1, so its.back() is also the mean speed: a strand of length 10
            // may not go slower than 3. The mean over the step counts, and the speeds at its ends
            // unless an arc lies beyond them.
            double least = rises[k];
            if (!isArc[(k + steps.size() - 1) % steps.size()]) least = std::min(least, at[k]);
            if (!isArc[(k + 1) % steps.size()]) least = std::min(least, at[(k + 1) % at.size()]);
            if (least < kSlowest * its.back()) return {};
        }
    }
    return speeds;
}

constexpr int kSteps = 1000;  // along a piece, to add up what it does on its way

}  // namespace

Strand::Strand(const Graph& graph, const std::vector<const Side*>& sides, bool isClosed) {
    // ways[i] is where piece i begins, by length along the strand, and ways[i + 1] where it ends.
    // A side without a curve ends the work before isUsable is told.
    for (const Side* side : sides) {
        m_pieces.push_back(graph.curveOf(*side));
        if (!m_pieces.back()) return;
        constexpr double kEven = 1e-6;
        m_speeds.emplace_back(*m_pieces.back(), kEven);
        ways.push_back(ways.back() + m_speeds.back().length());
    }
    isUsable = std::ranges::all_of(m_speeds, [](const EvenSpeed& its) { return its.length() > 0; });
    for (size_t i = isClosed ? 0 : 1; i < m_pieces.size(); ++i) {
        const Vector in = derivativesAt(*m_pieces[i ? i - 1 : m_pieces.size() - 1], 1)[1],
                     out = derivativesAt(*m_pieces[i], 0)[1];
        // Fitted rings hardly close smoothly, nor do halves of a section at its nose. Such a kink is rounded within the tolerance.
        constexpr double kKink = 0.04;
        // The sine of the angle has to stay below 0.04, about 2.3 degrees. A piece that turns
        // straight back has a small sine too, so the dot product has to be positive as well.
        isUsable &= dot(in, out) > 0 && cross(in, out).length() < kKink * in.length() * out.length();
    }
}

std::array<Vector, 4> Strand::derivativesOn(double way) const {
    // The search leaves out the first and the last entry, so that i names a piece even at the
    // strand's end. With ways 0, 2, 5, a way of 2 gives the start of piece 1, and 5 gives its end.
    const auto next = std::upper_bound(ways.begin() + 1, ways.end() - 1, way);
    const size_t i = next - ways.begin() - 1;
    return derivativesAt(*m_pieces[i], m_speeds[i].parameterAt(way - ways[i]));
}

void Strand::placeAt(double way, double* out) const {
    std::copy_n(tip ? tip->data() : derivativesOn(way)[0].data(), 3, out);
}

Vector Strand::directionOn(double way) const {
    // A tip has no direction; as a zero vector it adds nothing where Strands sums up directions.
    return tip ? Vector() : unit(derivativesOn(way)[1]);
}

Vector Strand::bendOn(double way) const {
    return tip ? Vector() : bendOf(derivativesOn(way));
}

double Strand::wayTo(const Vector& place, double from) const {
    Vector start;
    placeAt(from, start.data());
    return from + wayPast(place - start, directionOn(from), bendOn(from));
}

// Takes the piece by its number, so that a share of 1 gives the direction at the end of piece i.
// At the same crossing directionOn() answers for the next piece.
Vector Strand::directionAt(size_t i, double share) const {
    if (tip) return {};
    const double way = share * (ways[i + 1] - ways[i]);
    Vector along = derivativesAt(*m_pieces[i], m_speeds[i].parameterAt(way))[1];
    along.normalize();
    return along;
}

std::vector<double> Strand::arcEnds(size_t i) const {
    const zq_spline& piece = *m_pieces[i];
    std::vector<double> ends;
    for (const Crossing& its : breaksOf(piece)) {
        const double parameter = std::lerp(piece.start(), piece.end(), its.share);
        // m_speeds leads from a length to a parameter, so the other way is found by halving. This
        // needs parameters that grow with length; 40 halvings narrow the range to less than 1e-12
        // of the piece.
        constexpr int kHalvings = 40;
        double low = 0, high = m_speeds[i].length();
        for (int k = 0; k < kHalvings; ++k) {
            const double middle = (low + high) / 2;
            (m_speeds[i].parameterAt(middle) < parameter ? low : high) = middle;
        }
        const double way = ways[i] + (low + high) / 2;
        if (arcBeside(way) != 0) ends.push_back(way);
    }
    return ends;
}

// Gives -1 where an arc ends, 1 where one begins, and 0 where neither is clear. Curvature times
// length has no unit, so the limits hold at any size. On a strand of length 100, an arc of radius
// 5 gives 20 against 0 on the line beside it. Round a full circle both sides give 6.28, so the
// answer is 0. Beyond one end it looks in from the other.
int Strand::arcBeside(double way) const {
    constexpr double kBeside = 1e-6, kHardly = 0.1, kLeast = 0.01;
    const double length = ways.back();
    const auto turnAt = [&](double at) {  // of the whole strand, if it went on like that
        const auto d = derivativesOn(at < 0 ? at + length : at > length ? at - length : at);
        return length * cross(d[1], d[2]).length() / std::pow(d[1].length(), 3);
    };
    const double before = turnAt(way - kBeside * length), behind = turnAt(way + kBeside * length);
    const auto [less, more] = std::minmax(before, behind);
    if (more < kLeast || less > kHardly * more) return 0;
    return before > behind ? -1 : 1;
}

// Nothing for a piece that turns by less than one radian in all. Else the place where half of its
// turning is done, as the mean of where 0.99 and 1.01 of that half are reached.
std::vector<double> Strand::middleOfTurn(size_t i) const {
    constexpr int kSteps = 200;
    constexpr double kLeast = 1;
    const double length = ways[i + 1] - ways[i];
    std::vector<double> turns{0};
    Vector before;
    for (int k = 0; k <= kSteps; ++k) {
        const Vector way = derivativesAt(*m_pieces[i], m_speeds[i].parameterAt(length * k / kSteps))[1];
        if (k > 0) turns.push_back(turns.back() + std::atan2(cross(before, way).length(), dot(before, way)));
        before = way;
    }
    const double half = turns.back() / 2;
    if (half < kLeast / 2) return {};
    const auto stepAt = [&](double turned) {
        // The entry found lies above `turned` and the one before it doesn't, so the difference
        // below can't be 0. Even 1.01 of the half stays below the last entry, so one is found.
        const size_t k = std::ranges::upper_bound(turns, turned) - turns.begin();
        return k - 1 + (turned - turns[k - 1]) / (turns[k] - turns[k - 1]);
    };
    constexpr double kNearly = 0.01;  // on a straight side between round corners, its middle
    return {ways[i] + length * (stepAt((1 - kNearly) * half) + stepAt((1 + kNearly) * half)) / 2 / kSteps};
}

std::vector<double> Strand::placesAcross(size_t i, const Vector& sections) const {
    constexpr double kAcross = 0.3, kBack = -0.02;
    const Vector chord = chordOf(i);
    const double length = ways[i + 1] - ways[i], up = dot(chord, sections);
    // A piece that goes less than 0.3 of its length along `sections`, the normal of their plane,
    // is measured by its way within that plane, others by their way out of it. Both follow the
    // chord, whichever way the normal points.
    const bool leadsAside = std::abs(up) < kAcross * length;
    Vector ahead = leadsAside ? chord - up * sections : up * sections;
    // The order counts: normalize() has to make `ahead` a unit vector before the products are
    // compared with their limits.
    if (!(sections.length2() > 0 && ahead.normalize()) ||
        std::min(dot(directionAt(i, 0), ahead), dot(directionAt(i, 1), ahead)) <
            (leadsAside ? kAcross : kBack))
        return {};
    return placesAhead(i, ahead);
}

std::vector<double> Strand::placesOver(size_t i, const Vector& sections) const {
    constexpr int kPlaces = 16;
    constexpr double kHardly = 1e-3;
    const Vector chord = chordOf(i), aside = unit(chord - dot(chord, sections) * sections);
    const std::array<Vector, 2> axes{aside, sections};
    std::array<double, 2> sums{};
    // Dividing by these means lets the ways aside and along `sections` count alike in all: for 30
    // aside and 3 up, one up counts as much as ten aside. Ways back count too, so the piece
    // needn't advance steadily. Where `sections` is zero, so is its sum, and no places come out.
    for (int k = 0; k < kSteps; ++k)
        for (int axis = 0; axis < 2; ++axis)
            sums[axis] += std::abs(dot(directionAt(i, (k + 0.5) / kSteps), axes[axis])) / kSteps;
    if (std::ranges::min(sums) < kHardly) return {};
    return placesBySum(i, kPlaces, [&](const Vector& way, double) {
        return std::abs(dot(way, axes[0])) / sums[0] + std::abs(dot(way, axes[1])) / sums[1];
    });
}

std::vector<double> Strand::placesInTurn(size_t i, double least) const {
    constexpr int kPlaces = 24;
    Vector before = directionAt(i, 0);
    return placesBySum(i, kPlaces, [&](const Vector& way, double step) {
        // Counts the sine of the turn since the last sample, but at least `least` for each unit of
        // length, so that straight stretches get places too. `before` is handed on from call to
        // call, so samples have to come in order.
        return std::max(least * step, cross(std::exchange(before, way), way).length());
    });
}

// Gives the count - 1 places that part the whole sum evenly, interpolated between samples. Growth
// may be 0 in places but has to add up to more than 0, or no entry would lie above the sums looked
// for.
std::vector<double> Strand::placesBySum(size_t i, int count, const Growth& growth) const {
    const double step = (ways[i + 1] - ways[i]) / kSteps;
    std::vector<double> sums{0}, places;
    for (int k = 1; k <= kSteps; ++k)
        sums.push_back(sums.back() + growth(directionAt(i, double(k) / kSteps), step));
    for (int k = 1; k < count; ++k) {
        const double sum = sums.back() * k / count;
        const size_t next = std::ranges::upper_bound(sums, sum) - sums.begin();
        const double share = (sum - sums[next - 1]) / (sums[next] - sums[next - 1]);
        places.push_back(ways[i] + step * (static_cast<double>(next - 1) + share));
    }
    return places;
}

std::vector<double> Strand::placesInStep(size_t i, const Vector& up) const {
    constexpr double kLeast = 0.05, kAhead = 0.02;
    const Vector chord = chordOf(i), rise = dot(chord, up) * up, aside = chord - rise;
    const double length = ways[i + 1] - ways[i];
    if (std::min(rise.length(), aside.length()) < kLeast * length) return {};
    // Lets the whole rise and the whole way aside count the same. For a chord of 4 aside and 3 up
    // and a length of 5, `ahead` is (1.25, 1.67), and each part gives 5 of the 10 along the chord.
    // placesAhead() divides by that 10, so `ahead` needn't be a unit vector.
    const Vector ahead = length * (rise / rise.length2() + aside / aside.length2());
    constexpr int kSteps = 16;
    // If the piece went back against `ahead`, one share could be reached at several places.
    for (int k = 0; k <= kSteps; ++k)
        if (dot(directionAt(i, double(k) / kSteps), ahead) < kAhead) return {};
    return placesAhead(i, ahead);
}

bool Strand::isSteady(const Vector& up) const {
    constexpr int kSteps = 16;
    constexpr double kSlightly = 1e-3;
    const Vector chord = derivativesOn(ways.back())[0] - derivativesOn(0)[0],
                 aside = chord - dot(chord, up) * up;
    const bool isUpright = aside.length() <= kSlightly * chord.length();
    for (int k = 0; k <= kSteps; ++k) {
        const Vector way = directionOn(ways.back() * k / kSteps), its = way - dot(way, up) * up;
        const double ahead = isUpright ? 0 : dot(its, unit(aside));
        // The difference is 0 where the sideways part points along the chord's own, and grows both
        // when the strand swerves and when it turns back. For an upright strand `ahead` is 0, so
        // hardly any sideways part is allowed.
        if (dot(way, up) * dot(chord, up) < 0 || its.length() - ahead > kSlightly) return false;
    }
    return true;
}

Vector Strand::chordOf(size_t i) const {
    return tip ? Vector() : derivativesOn(ways[i + 1])[0] - derivativesOn(ways[i])[0];
}

std::vector<double> Strand::placesAhead(size_t i, const Vector& ahead) const {
    constexpr int kPlaces = 16;
    constexpr double kSame = 1e-9;
    const Vector start = derivativesOn(ways[i])[0];
    const double length = ways[i + 1] - ways[i], rise = dot(chordOf(i), ahead);
    std::vector<double> places;
    for (int k = 1; k < kPlaces; ++k) {
        const double share = double(k) / kPlaces;
        // Gives how far a place is off its share, and how fast that changes with length: dividing
        // by the length of d[1] takes the speed of the parameter out. The rise mustn't be 0, which
        // the callers' own tests see to.
        const auto off = [&](double way) {
            const auto d = derivativesOn(way);
            return std::pair(dot(d[0] - start, ahead) / rise - share,
                             dot(d[1], ahead) / (rise * d[1].length()));
        };
        places.push_back(nurbs::rootNear(off, ways[i], ways[i + 1], std::lerp(ways[i], ways[i + 1], share),
                                         kSame * length));
    }
    return places;
}

// Mean squares and products of the distances from the strand's centre. Across the plane of a flat
// strand they vanish, and so its normal can be found.
Eigen::Matrix3d Strand::spread() const {
    Eigen::Matrix3Xd its = places();
    its.colwise() -= centre();
    return its * its.transpose() / its.cols();
}

Eigen::Matrix3Xd Strand::places() const {
    constexpr int kPlaces = 256;  // short arcs at its ends tell in which plane it lies
    Eigen::Matrix3Xd places(3, kPlaces);
    for (int k = 0; k < kPlaces; ++k) placeAt(ways.back() * (k + 0.5) / kPlaces, places.col(k).data());
    return places;
}

Strands::Strands(const Graph& graph, const Grid& grid, bool runUp) : m_isClosed(grid.isClosed[runUp]) {
    const size_t along = runUp ? grid.rows.size() : grid.rows[0].size(),
                 across = runUp ? grid.rows[0].size() : grid.rows.size();
    const auto cellAt = [&](size_t i, size_t k) -> const Cell& {
        return runUp ? grid.rows[k][i] : grid.rows[i][k];
    };
    // An open grid has one strand more than rows of cells across. The last one is the far side of
    // the last row, hence i - isLast below.
    for (size_t i = 0; i < across + !grid.isClosed[!runUp]; ++i) {
        const bool isLast = i == across;
        const Way here = runUp ? (isLast ? Right : Left) : (isLast ? Up : Down),
                  opposite = Way((here + 2) % 4);
        std::vector<const Side*> sides;
        std::optional<Point> tip;
        for (size_t k = 0; k < along; ++k) {
            const Cell& cell = cellAt(i - isLast, k);
            const bool isPoint = cell.sides[here].parts.empty();
            // A side that is a point has no curve, so the strand borrows the opposite one. It then
            // has as many pieces and ways as its neighbours, while `tip` makes placeAt() give one
            // point all along.
            sides.push_back(&cell.sides[isPoint ? opposite : here]);
            if (isPoint)
                tip = graph.groundAt(cell.sides[runUp ? Down : Left], isLast, JointOrder::Position).place;
        }
        m_strands.emplace_back(graph, sides, m_isClosed).tip = tip;
    }
}

bool Strands::haveArcs() const {
    return std::ranges::any_of(m_strands, [&](const Strand& its) {
        for (size_t k = 0; k + 1 < its.ways.size(); ++k)
            if ((its.arcBeside(its.ways[k]) != 0 && (k > 0 || m_isClosed)) || !its.arcEnds(k).empty())
                return true;
        return false;
    });
}

// Compares the strands with the first one, piece by piece: as many arc ends within, and the same
// answer at the crossing where the piece begins. An open strand's start is left out, as nothing
// lies before it. Without arcs the answer is no.
bool Strands::pairArcs() const {
    const auto areAlike = [&](const auto& arcsOf) {
        return std::ranges::all_of(m_strands,
                                   [&](const Strand& its) { return arcsOf(its) == arcsOf(m_strands[0]); });
    };
    for (size_t k = 0; k + 1 < m_strands[0].ways.size(); ++k) {
        const bool isEnd = k == 0 && !m_isClosed;
        if (!areAlike([=](const Strand& its) { return its.arcEnds(k).size(); }) ||
            !(isEnd || areAlike([=](const Strand& its) { return its.arcBeside(its.ways[k]); })))
            return false;
    }
    return haveArcs();
}

bool Strands::areFacing() const {
    return m_areFacing || pairArcs();
}

// Each try replaces m_crossings, so they belong to the last one. That is why the first fit that
// holds ends the search at once.
bool Strands::fit(double tolerance, const Strands* carried) {
    const bool areBetweenRings = carried && carried->isClosed() && carried->m_strands.size() == 2;
    if (areBetweenRings && fitOver(waysWith({placesInStep(*carried)}), tolerance)) return true;
    if (carried && fitOver(waysWith({placesIn(*carried, &Strand::placesAcross),
                                     placesIn(*carried, &Strand::placesOver)}),
                           tolerance))
        return true;
    if (!carried && (fitUnlikeRings(tolerance) || fitRoundRings(tolerance))) return true;
    // Arcs lie side by side, or else noses, wherever crossings do.
    const PlacesOf arcs = &Strand::arcEnds, noses = &Strand::middleOfTurn;
    return fitOver(waysWith({arcs, noses}), tolerance) || fitOver(waysWith({noses}), tolerance) ||
           fitOver(waysWith({}), tolerance);
}

bool Strands::fitUnlikeRings(double tolerance) {
    if (!m_isClosed || !haveArcs() || pairArcs()) return false;
    constexpr double kLeast = 2, kMost = 64;
    const PlacesOf arcs = &Strand::arcEnds;
    // `least` is the turning that a whole strand is credited with even if it is straight. Over six
    // tries from 2 to 64, places move from the bends towards even lengths.
    for (double least = kLeast; least <= kMost; least *= 2) {
        const PlacesOf turns = [=](const Strand& strand, size_t piece) {
            const bool isWide = !strand.middleOfTurn(piece).empty();
            return isWide ? strand.placesInTurn(piece, least / strand.ways.back()) : std::vector<double>();
        };
        if (fitOver(waysWith({turns, arcs}), tolerance)) return true;
    }
    return false;
}

bool Strands::fitRoundRings(double tolerance) {
    if (!m_isClosed || haveArcs()) return false;
    const FacingRings rings(m_strands);
    for (const double evenness : {0., 0.5, 1., 2., 4.})
        if (const auto ways = rings.ways(evenness); !ways.empty() && fitOver(ways, tolerance))
            return m_areFacing = true;
    return false;
}

bool Strands::fitWithNormals(double tolerance, std::vector<double> leans) {
    constexpr double kExact = 1e-3, kLeast = 0.5;
    // Normals are fitted under the same tolerance as places, so their length sets how closely they
    // are held. With a tolerance of 0.01 they get a length of 10, and an error of 0.01 is 0.001 of
    // a normal. Both fields have to be set before the first try, which reads them.
    m_normals = tolerance / kExact, m_leans = std::move(leans);
    if (fitRoundRings(tolerance)) return true;
    const double least = kLeast / shortest();
    const PlacesOf arcs = &Strand::arcEnds, turns = [=](const Strand&strand, size_t piece) {
        return strand.placesInTurn(piece, least);
    };
    return fitOver(waysWith({arcs, turns}), tolerance) || fit(tolerance);
}

double Strands::shortest() const {
    return std::ranges::min_element(m_strands, {}, [](const Strand& its) { return its.ways.back(); })
        ->ways.back();
}

bool Strands::tellSharesAlone(const Strands& rings) const {
    constexpr size_t kFew = 2;
    if (!rings.isClosed() || rings.m_strands.size() != 2 || m_strands.size() != kFew) return false;
    const auto isFlatBesideLines = [](const Strand& ring) {
        constexpr double kHardly = 0.01;
        return std::ranges::all_of(
            ring.ways, [&](double way) { return ring.bendOn(way).length() * ring.ways.back() < kHardly; });
    };
    return std::ranges::all_of(rings.m_strands, isFlatBesideLines) &&
           std::ranges::all_of(m_strands, [up = rings.up()](const Strand& its) { return its.isSteady(up); });
}

// Each spread is taken about its strand's own centre, so rings in parallel planes one above the
// other still have one common normal.
Strands::Axes Strands::axes() const {
    Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
    for (const Strand& strand : m_strands) spread += strand.spread();
    return Axes(spread);
}

// The direction in which places spread least. Its sign is arbitrary; isSteady() and placesInStep()
// use it twice in their products, so that it cancels.
Vector Strands::up() const {
    return Vector(axes().eigenvectors().col(0).data());
}

bool Strands::areFlat(double gap) const {
    const double most = exactGap(gap, shortest());
    return axes().eigenvalues()[0] <= most * most;
}

bool Strands::areLevel(double gap) const {
    constexpr double kLevel = 1e-5;
    const Eigen::Vector3d wide = axes().eigenvalues();
    // Eigenvalues are mean squares, so a ratio of 1e-5 stands for a thickness of about 0.3% of the
    // width.
    return wide[0] <= kLevel * wide[1] || areFlat(gap);
}

void Strands::placesAt(const std::vector<double>& ways, double* out) const {
    for (size_t i = 0; i < ways.size(); ++i) m_strands[i].placeAt(ways[i], out + 3 * i);
    if (m_normals == 0) return;
    const Vector along = directionOn(ways);
    // `out` needs 3 numbers for each strand and 3 more for the normal. This one is square to the
    // common direction and to the line from the first strand's place to the last one's, before it
    // leans. Both places are read back from `out`, so the loop above has to come first.
    double* const last = out + 3 * ways.size();
    const Vector normal =
        m_normals * (unit(cross(along, Vector(last - 3) - Vector(out))) + leanOn(ways[0]) * along);
    std::copy_n(normal.data(), 3, last);
}

Vector Strands::directionOn(const std::vector<double>& ways) const {
    Vector along;
    for (size_t i = 0; i < ways.size(); ++i) along += m_strands[i].directionOn(ways[i]);
    return unit(along);
}

double Strands::leanOn(double way) const {
    const std::vector<double>& ways = m_strands[0].ways;
    const size_t next = std::upper_bound(ways.begin() + 1, ways.end() - 1, way) - ways.begin();
    // The blend is level at both crossings, so the lean passes them without a kink. From 0 to 0.2,
    // a quarter of the way gives 0.03125. On closed strands the modulo leads from the last lean
    // back to the first.
    const double x = (way - ways[next - 1]) / (ways[next] - ways[next - 1]);
    return std::lerp(m_leans[next - 1], m_leans[next % m_leans.size()], x * x * (3 - 2 * x));
}

std::vector<std::vector<double>> Strands::waysWith(const std::vector<PlacesOf>& places) const {
    std::vector<std::vector<double>> ways;
    for (const Strand& strand : m_strands) ways.push_back(strand.ways);
    // Goes from the last piece to the first, so that what is inserted doesn't shift the pieces
    // still to come. The first rule that finds equally many places on all strands serves a piece;
    // without one it keeps its crossings alone. So the lists stay equally long, as fitOver()
    // needs.
    for (size_t piece = ways[0].size() - 1; piece-- > 0;)
        for (const PlacesOf& placesOf : places) {
            std::vector<std::vector<double>> found;
            for (const Strand& strand : m_strands) found.push_back(placesOf(strand, piece));
            const size_t count = found[0].size();
            if (count == 0 ||
                std::ranges::any_of(found, [=](const auto& its) { return its.size() != count; }))
                continue;
            for (size_t i = 0; i < ways.size(); ++i)
                ways[i].insert(ways[i].begin() + static_cast<std::ptrdiff_t>(piece) + 1, found[i].begin(),
                               found[i].end());
            break;
        }
    return ways;
}

Strands::PlacesOf Strands::placesIn(const Strands& sections, PlacesBy places) {
    std::vector<Eigen::Matrix3d> spreads;
    for (const Strand& section : sections.m_strands) spreads.push_back(section.spread());
    std::vector<Vector> ways;  // from each section to the next one; 0 without
    for (size_t k = 0; k < spreads.size(); ++k) {
        const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> axes(spreads[k] +
                                                                  spreads[(k + 1) % spreads.size()]);
        // Lines that lean to different sides, as round a funnel, have no plane, and rounding would choose one.
        constexpr double kFlat = 0.5, kStraight = 1e-9;
        const Eigen::Vector3d& wide = axes.eigenvalues();
        // Eigenvalues come in rising order. The least has to be at most half of the middle one, or
        // no plane stands out. The middle one mustn't vanish beside the largest, or the sections
        // lie on one straight line, which fits many planes. A zero vector makes the rules that get
        // it find no places.
        const bool isFlat = wide[0] <= kFlat * wide[1] && wide[1] >= kStraight * wide[2];
        ways.push_back(isFlat ? Vector(axes.eigenvectors().col(0).data()) : Vector());
    }
    return [=, ways = std::move(ways)](const Strand& strand, size_t piece) {
        return (strand.*places)(piece, ways[piece]);
    };
}

Strands::PlacesOf Strands::placesInStep(const Strands& sections) {
    const Vector up = sections.up();
    return [=](const Strand& strand, size_t piece) { return strand.placesInStep(piece, up); };
}

std::vector<char> Strands::arcsAmong(const std::vector<std::vector<double>>& ways) const {
    const std::vector<char> none(ways[0].size() - 1);
    std::vector<char> isArc = none;
    int first = 0, last = 0;
    for (size_t k = m_isClosed ? 0 : 1; k < isArc.size(); ++k) {
        const int side = m_strands[0].arcBeside(ways[0][k]);
        for (size_t i = 1; i < ways.size(); ++i)
            if (m_strands[i].arcBeside(ways[i][k]) != side) return none;
        if (side == 0) continue;
        if (side == last) return none;  // it goes over from a line into a bend by and by
        // The first change also settles what lies before it. With five steps, an arc that begins
        // at place 2 and ends at place 4 gives 0, 0, 1, 1, 0.
        if (first == 0) first = side, std::fill_n(isArc.begin(), k, side < 0);
        last = side;
        std::fill(isArc.begin() + static_cast<std::ptrdiff_t>(k), isArc.end(), side > 0);
    }
    // Round a ring, beginnings and ends have to alternate across its start as well.
    return m_isClosed && first == last ? none : isArc;
}

Vector Strands::turnOfNormals(const std::vector<std::vector<double>>& ways,
                              const std::vector<Eigen::VectorXd>& speeds) const {
    constexpr double kBeside = 1e-4;
    Vector normals[2];
    for (const bool isBehind : {false, true}) {
        std::vector<double> at, places(3 * ways.size() + 3);
        // Speeds turn a small step of the parameter into one of length. Those at place 0 serve
        // both sides, as a ring starts and ends there. The difference of the normals is then
        // divided by the whole step of 0.0002.
        for (size_t i = 0; i < ways.size(); ++i)
            at.push_back(isBehind ? ways[i].front() + kBeside * speeds[i][0]
                                  : ways[i].back() - kBeside * speeds[i][0]);
        placesAt(at, places.data());
        normals[isBehind] = Vector(&places[3 * ways.size()]);
    }
    return (normals[1] - normals[0]) / (2 * kBeside);
}

bool Strands::fitOver(const std::vector<std::vector<double>>& ways, double tolerance) {
    const std::vector<char> isArc = arcsAmong(ways);
    const std::vector<double> places = placesOf(ways, isArc);
    m_crossings.clear();
    // waysWith() keeps the strand's own ways among the added ones, so the search finds them
    // exactly.
    for (const double way : m_strands[0].ways)
        m_crossings.push_back(places[std::ranges::lower_bound(ways[0], way) - ways[0].begin()]);
    std::vector<double> steps;
    for (size_t k = 0; k < isArc.size(); ++k) steps.push_back(places[k + 1] - places[k]);
    constexpr double kLeastStep = 1e-3;
    if (!std::ranges::all_of(steps, [](double its) { return its >= kLeastStep; })) return false;
    const std::vector<Eigen::VectorXd> slopes = speedsOf(ways, steps, isArc, m_isClosed);
    if (slopes.empty()) return false;
    nurbs::FittedFunction function;
    function.size = 3 * static_cast<int>(ways.size() + (m_normals > 0)), function.degree = 5;
    // Where an arc ends, no smooth spline could go on.
    function.periodic = m_isPeriodic = m_isClosed && isArc.front() == isArc.back();
    std::vector<double> start;
    for (size_t i = 0; i < ways.size(); ++i) {
        const Vector way = m_strands[i].directionAt(0, 0) * slopes[i][0];
        start.insert(start.end(), way.data(), way.data() + 3);
    }
    if (m_normals > 0 && m_isClosed) {
        const Vector turn = turnOfNormals(ways, slopes);
        start.insert(start.end(), turn.data(), turn.data() + 3);
    }
    // A ring that starts where an arc meets a line isn't fitted as periodic. The same first
    // derivative at both ends still closes it without a kink. Only the address is handed over, so
    // `start` has to live until the fit is done.
    if (m_isClosed && !m_isPeriodic) function.startDerivative = function.endDerivative = start.data();
    function.knots.assign(m_crossings.begin() + 1, m_crossings.end() - 1);
    for (size_t k = 1; k < isArc.size(); ++k)
        if (isArc[k - 1] != isArc[k]) function.leaps.push_back(places[k]);
    function.value = [&](double t, double* out) {
        const size_t k = std::upper_bound(places.begin() + 1, places.end() - 1, t) - places.begin() - 1;
        const double x = (t - places[k]) / steps[k], y = 1 - x;
        std::vector<double> at(ways.size());
        for (size_t i = 0; i < ways.size(); ++i) {
            const auto next = static_cast<Eigen::Index>((k + 1) % slopes[i].size());
            // A cubic with the given ways and speeds at both ends. Halfway it gives the mean of
            // both ways and an eighth of the step times the difference of the speeds. One t leads
            // to one way on each strand, which is what makes these places face each other.
            at[i] = y * y * (1 + 2 * x) * ways[i][k] + x * x * (1 + 2 * y) * ways[i][k + 1] +
                    steps[k] * x * y * (y * slopes[i][static_cast<Eigen::Index>(k)] - x * slopes[i][next]);
        }
        placesAt(at, out);
        return true;
    };
    constexpr int kMostSpans = 400;
    auto fitted = nurbs::fitFunction(function, tolerance, kMostSpans);
    if (!fitted) return false;
    m_fitted = std::move(*fitted);
    return true;
}

// Needs a fit that held, as m_crossings and m_isPeriodic change with each try but m_fitted only
// with a good one. The cut is made on a copy, so crossings can be asked for in any order.
Polygon Strands::between(size_t crossing) const {
    constexpr double kSame = 1e-9;
    Polygon part = m_fitted;
    nurbs::cutDown(part, m_isPeriodic, m_crossings[crossing], m_crossings[crossing + 1], kSame);
    return part;
}

Shares::Shares(const Strands& along, bool isFlatAtStart, bool isFlatAtEnd) : m_places(along.crossings()) {
    std::vector<double> steps;
    for (size_t k = 0; k + 1 < m_places.size(); ++k) steps.push_back(m_places[k + 1] - m_places[k]);
    const Slopes smooth(steps, std::vector<char>(steps.size()), along.isClosed(), isFlatAtStart, isFlatAtEnd);
    m_count = static_cast<int>(steps.size()) + !along.isClosed();
    for (int i = 0; i < m_count; ++i) {
        Eigen::VectorXd rises(steps.size());
        // Share i is 1 at its own crossing and 0 at the others, so it rises over the step before
        // and falls over the one behind. Over each step the rises of all shares cancel, hence
        // their slopes do too, and the shares add up to 1 in between as well.
        for (int k = 0; k < rises.size(); ++k) rises[k] = ((i == (k + 1) % m_count) - (i == k)) / steps[k];
        m_slopes.push_back(smooth.of(rises));
    }
}

Polygon Shares::between(int crossing, const Polygon& like) const {
    const double from = m_places[crossing], to = m_places[crossing + 1], third = (to - from) / 3;
    const int next = (crossing + 1) % m_count;
    Polygon cubic{3, 1, m_count, {from, from, from, to, to, to}, std::vector<double>(4 * m_count)};
    for (int i = 0; i < m_count; ++i) {
        const double start = i == crossing, end = i == next;
        // The inner control values lie a third of the step along the slopes at the ends. For a
        // step of 0.3 and a slope of 2, the second is 0.2 above the first. onKnots() then brings
        // the cubic to the degree and knots of `like`.
        cubic.cv(0)[i] = start, cubic.cv(1)[i] = start + third * m_slopes[i][crossing];
        cubic.cv(2)[i] = end - third * m_slopes[i][next], cubic.cv(3)[i] = end;
    }
    return nurbs::onKnots(cubic, like.degree, like.knots);
}

}  // namespace curvenet
