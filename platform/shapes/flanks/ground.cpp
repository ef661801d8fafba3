/*
 * Finds the smooth surface that a noisy mesh stands for along a line on it. The constructor
 * samples 50 places of the line for the size of the triangles, their noise and the angle of sharp
 * edges; later reading takes its distances from these. along() chooses stops and, at each, gathers
 * samples from the triangles to the left and fits parabolas over them, narrower or wider, until
 * the mesh bends otherwise. The free functions work between two neighbouring results, to turn a
 * normal or to move the line onto the ground.
 */
#include "shapes/flanks/ground.h"

#include <Eigen/Cholesky>
#include <algorithm>
#include <cmath>
#include <cstddef>
#include <unordered_set>

#include "base/os/tasks.h"
#include "nurbs/numbers/median.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// How far the mesh is read, by the triangles' sides: so much noise cancels out. What it is shows within less.
constexpr double kReach = 15, kNear = 4;

Vector unit(Vector v) {
    v.normalize();
    return v;
}

/// A place between two at which the ground is known.
struct Between {
    const Ground &before, &behind;
    double share;  ///< of the way from one to the other
};
// Needs at least two grounds in rising order of way, which is what along() gives if it gives any.
// With ways of 0, 10 and 20, a way of 12 lands between the second and the third with a share of
// 0.2. Before the first or behind the last the share stays at 0 or 1. The result refers into the
// vector and must not outlive it.
Between between(const std::vector<Ground>& ground, double way) {
    const size_t next = std::clamp<size_t>(
        std::ranges::upper_bound(ground, way, {}, &Ground::way) - ground.begin(), 1, ground.size() - 1);
    const Ground &a = ground[next - 1], &b = ground[next];
    return {a, b, std::clamp((way - a.way) / (b.way - a.way), 0., 1.)};
}

/// Of a triangle, as seen from where somebody stands.
struct Piece {
    std::array<Vector, 3> corners;
    Vector normal;
    double width;  ///< of the triangle
    double away = 0, longest = 0;
};

/// None is much longer than it is far away, or wide: else a narrow bend between long triangles would hardly show.
void divide(Piece piece, std::vector<Piece>& pieces) {
    constexpr double kLong = 2.5;
    const auto& [a, b, c] = piece.corners;
    const Vector second = b - a, third = c - a, back = -a;
    const double sides[3] = {second.length2(), (c - b).length2(), third.length2()};
    const size_t k = std::ranges::max_element(sides) - sides;
    piece.longest = std::sqrt(sides[k]);
    piece.away = std::sqrt(qxGeom::nearestOnTriangle(second.data(), third.data(), back.data()).distance2);
    // The width is that of the whole triangle and is handed down unchanged, so halving comes to an
    // end: 1 wide, 8 long and right under the viewer, it is split until no side is over 2.5. With
    // a width of 0 that might not end, so samplesAround() leaves such triangles out.
    if (piece.longest <= kLong * std::max(piece.width, piece.away)) {
        pieces.push_back(piece);
        return;
    }
    const Vector middle = (piece.corners[k] + piece.corners[(k + 1) % 3]) / 2.;
    for (const size_t end : {k, (k + 1) % 3}) {
        Piece half = piece;
        half.corners[end] = middle;
        divide(half, pieces);
    }
}

}  // namespace

Vector MS_normal_at(const std::vector<Ground>& ground, double way) {
    const auto [a, b, share] = between(ground, way);
    return unit(a.normal + (b.normal - a.normal) * share);
}

// Coordinates are in units of reach, as lay() fitted them; the result is a length again. It is
// measured along up, not along the normal: with a reach of 10 and only heights[0] = 0.1, the place
// itself gets 1.
double Ground::heightOver(const Point& point) const {
    const Vector away = (point - at) / reach;
    const double x = dot(away, along), y = dot(away, left);
    const double its = heights[0] + heights[1] * x + heights[2] * y + heights[3] * x * x +
                       heights[4] * x * y + heights[5] * y * y;
    return (its - dot(away, up)) * reach;
}

BorderLine MS_line_on_ground(const BorderLine& line, const std::vector<Ground>& ground, double noise) {
    std::vector<Point> points = line.points();
    double sum = 0, squares = 0;
    for (size_t i = 0; i < points.size(); ++i) {
        const auto [a, b, share] = between(ground, line.wayTo(i));
        const double height = std::lerp(a.heightOver(points[i]), b.heightOver(points[i]), share);
        // So far up is no noise: there the ground bends otherwise.
        constexpr double kMost = 4;
        // Small heights are taken almost whole, large ones fade out: at four times the noise half
        // of the height remains, at eight times a seventeenth. Without noise the step is 0, or not
        // a number for a height of 0, which the next line skips.
        const double by = height / (1 + std::pow(height / (kMost * noise), 4));
        if (!std::isfinite(by)) continue;
        sum += by, squares += by * by;
        points[i] += unit(a.up * (1 - share) + b.up * share) * by;
    }
    constexpr double kToOneSide = 0.5;
    const double count = double(points.size());
    // Noise goes up about as often as down. Steps of 0.1 and -0.1 have a mean of 0 and are taken;
    // if all were 0.1, the mean would equal the root mean square, and the line is returned as it
    // was.
    if (std::abs(sum / count) > kToOneSide * std::sqrt(squares / count)) return line;
    // Both ends of a closed line were moved over different grounds and could drift apart, but they
    // have to stay one point.
    if (line.isClosed()) points.back() = points.front();
    return BorderLine(std::move(points), !line.isRing());
}

GroundReader::GroundReader(const qxGeom::SortedMesh& mesh, const qxGeom::MeshPlaces& places,
                           const BorderLine& line)
    : m_mesh(mesh), m_places(places) {
    constexpr int kPlaces = 50;
    constexpr double kSharp = 0.6;
    std::vector<double> turns;
    const auto wayOf = [&](int place) { return line.length() * (place + 0.5) / kPlaces; };
    for (int i = 0; i < kPlaces; ++i) {
        qxGeom::MeshCoordinate foot;
        if (!meshClosestPoint(mesh.mesh, mesh.tree, line.at(wayOf(i)).data(), HUGE_VAL, foot)) return;
        // Cuts leave narrow triangles beside them: by their areas they hardly count.
        double sum = 0, squares = 0, most = 0;
        int32_t largest = foot.triangle;
        for (const int32_t each : trianglesNear(foot.triangle)) {
            const double area = areaOf(each);
            sum += area, squares += area * area;
            if (area > most) most = area, largest = each;
        }
        constexpr double kSideOfArea = 1.6;
        // The squares over the sum are a mean area in which each triangle counts by its own: one
        // of 100 among ten of 1 gives 91, where the plain mean would be 10. An equilateral
        // triangle with sides of 1 comes out at 1.05.
        if (sum > 0) m_side += kSideOfArea * std::sqrt(squares / sum) / kPlaces;
        turns.push_back(turnAt(largest));
    }
    // Noise turns each triangle against all its neighbours. Those of exact solids go on flat in one of them: what a parabola leaves over
    // there is the form itself.
    const double turn = nurbs::median(turns);
    m_sharp = kSharp + 3 * turn;
    std::vector<double> rests;
    for (int i = 0; i < kPlaces; ++i) {
        const Point at = line.at(wayOf(i));
        const Vector way = line.directionAt(wayOf(i), std::min(m_side, line.length() / 20));
        const int32_t first = triangleBeside(at, way);
        const double reach = kNear * m_side;
        if (const auto form = formOf(samplesAround(at, first, reach), way, reach))
            rests.push_back(form->rest);
    }
    constexpr double kOfTurn = 2;
    m_noise = std::min(nurbs::median(rests), kOfTurn * turn * m_side);
    constexpr double kEnough = 3000, kMost = 50;
    // Noisier meshes are read farther. With a side of 1 the reach is 15 up to a noise of 0.075, 30
    // at 0.3 and 50 from about 0.83 on.
    m_reach = std::clamp(std::sqrt(kEnough * m_noise * m_side), kReach * m_side, kMost * m_side);
}

Point GroundReader::corner(int32_t triangle, int k) const {
    return Point(m_mesh.mesh.vertices[m_mesh.mesh.triangles[triangle][k]].data());
}
Vector GroundReader::normalOf(int32_t triangle) const {
    const Point from = corner(triangle, 0);
    return unit(cross(corner(triangle, 1) - from, corner(triangle, 2) - from));
}
double GroundReader::areaOf(int32_t triangle) const {
    const Point from = corner(triangle, 0);
    return cross(corner(triangle, 1) - from, corner(triangle, 2) - from).length() / 2;
}
double GroundReader::widthOf(int32_t triangle) const {
    double longest = 0;
    for (int k = 0; k < 3; ++k)
        longest = std::max(longest, distance(corner(triangle, k), corner(triangle, (k + 1) % 3)));
    return longest > 0 ? 2 * areaOf(triangle) / longest : 0;
}
std::vector<int32_t> GroundReader::trianglesNear(int32_t first) const {
    constexpr size_t kEnough = 80;
    std::vector<int32_t> found{first};
    for (size_t i = 0; i < found.size() && found.size() < kEnough; ++i)
        for (const int32_t next : m_places.across[found[i]])
            if (next >= 0 && std::ranges::find(found, next) == found.end()) found.push_back(next);
    return found;
}
double GroundReader::distance2To(int32_t triangle, const Point& at) const {
    const Point from = corner(triangle, 0);
    const Vector second = corner(triangle, 1) - from, third = corner(triangle, 2) - from, away = at - from;
    return qxGeom::nearestOnTriangle(second.data(), third.data(), away.data()).distance2;
}
/// Against the neighbour that is most like it.
double GroundReader::turnAt(int32_t triangle) const {
    double least = HUGE_VAL;
    for (const int32_t next : m_places.across[triangle])
        if (next >= 0) least = std::min(least, angle(normalOf(triangle), normalOf(next)));
    return least < HUGE_VAL ? least : 0;
}

/// Of those that the place lies on. Two sides of a box meet in a line.
int32_t GroundReader::triangleBeside(const Point& at, const Vector& way) const {
    qxGeom::MeshCoordinate foot;
    if (!meshClosestPoint(m_mesh.mesh, m_mesh.tree, at.data(), HUGE_VAL, foot)) return -1;
    // A little more than the nearest distance, so that on a shared side or corner all triangles
    // there are compared, not just the one that the search came upon.
    const double near = foot.distance + 1e-3 * m_side;
    qx::Box box;
    for (const double off : {-near, near}) box.include(at + Vector(off, off, off));
    int32_t best = foot.triangle;
    double mostLeft = -HUGE_VAL;
    const auto look = [&](int32_t triangle) {
        if (distance2To(triangle, at) > near * near) return false;
        const Vector middle =
            (corner(triangle, 0) - at + (corner(triangle, 1) - at) + (corner(triangle, 2) - at)) / 3.;
        // The normal crossed with the way points left within the triangle's own plane, and the
        // triangle whose middle lies most in that direction wins. Along the edge of a box this
        // picks the face to the left of the line.
        const double left = dot(unit(middle), cross(normalOf(triangle), way));
        if (left > mostLeft) mostLeft = left, best = triangle;
        return false;
    };
    m_mesh.tree.find([&](const qx::Box& cell) { return distance2(cell, box) <= 0; }, look);
    return best;
}

/// All that hangs together with the triangle, as far as the next sharp edge. Triangles that are large for how near they are give
/// many samples.
std::vector<GroundReader::Sample> GroundReader::samplesAround(const Point& at, int32_t first,
                                                              double reach) const {
    if (first < 0) return {};
    std::vector<int32_t> found{first};
    std::unordered_set<int32_t> known{first};
    const auto hangTogether = [&](int32_t a, int32_t b) {
        constexpr double kNarrow = 0.02;  // they turn with any noise
        return std::min(areaOf(a), areaOf(b)) < kNarrow * m_side * m_side ||
               angle(normalOf(a), normalOf(b)) <= m_sharp;
    };
    // The list grows while it is walked, so it goes by index. A triangle is marked as known before
    // it is judged: the first neighbour to reach it decides.
    for (size_t i = 0; i < found.size(); ++i)
        for (const int32_t next : m_places.across[found[i]])
            if (next >= 0 && known.insert(next).second && distance2To(next, at) <= reach * reach &&
                hangTogether(found[i], next))
                found.push_back(next);
    std::vector<Piece> pieces;
    for (const int32_t triangle : found) {
        const Piece whole{{corner(triangle, 0) - at, corner(triangle, 1) - at, corner(triangle, 2) - at},
                          normalOf(triangle),
                          widthOf(triangle)};
        if (whole.width > 0) divide(whole, pieces);
    }
    constexpr size_t kFew = 60;
    constexpr double kLeast = 12, kMost = 40, kDense = 3;
    std::vector<Sample> samples;
    for (const Piece& piece : pieces) {
        const Vector from = piece.corners[0], second = piece.corners[1] - from,
                     third = piece.corners[2] - from;
        const double near = std::max(piece.away, std::min(m_side / kDense, piece.width));
        // Samples lie about a third as far apart as the piece is away. With a side of 3, a piece 3
        // long, 2.6 wide and 6 away gets one step and three samples. Among fewer than 60 pieces it
        // gets at least 12 steps, which make 91 samples, more than the 24 that lay() wants.
        const int steps =
            int(std::clamp(kDense * piece.longest / near, pieces.size() < kFew ? kLeast : 1., kMost));
        // The cross product is twice the area and the divisor twice the number of samples, so a
        // piece weighs as much as its area, however finely it is sampled.
        const double weight = cross(second, third).length() / double((steps + 1) * (steps + 2));
        for (int i = 0; i <= steps; ++i)
            for (int j = 0; i + j <= steps; ++j) {
                const Vector away = from + second * (double(i) / steps) + third * (double(j) / steps);
                samples.push_back({away, piece.normal, weight, away.length2()});
            }
    }
    // Nearest first: lay() and formOf() stop at the first sample beyond their reach, and one list
    // serves all the reaches that groundBeside() tries.
    std::ranges::sort(samples, {}, &Sample::distance2);
    return samples;
}

/// A parabola in both directions over the form's normal, which turns to its own.
bool GroundReader::lay(const std::vector<Sample>& samples, const Vector& way, double reach, Form& form) {
    const Vector left = unit(cross(form.normal, way)), along = cross(left, form.normal);
    using Row = Eigen::Matrix<double, 6, 1>;
    Eigen::Matrix<double, 6, 6> matrix = Eigen::Matrix<double, 6, 6>::Zero();
    Row heights = Row::Zero();
    double squares = 0, sum = 0;
    int count = 0;
    for (const Sample& sample : samples) {
        constexpr double kAside = 0.02, kSameSide = 0.6;
        if (sample.distance2 > reach * reach) break;
        const double x = dot(sample.away, along) / reach, y = dot(sample.away, left) / reach,
                     z = dot(sample.away, form.normal) / reach;
        if (y < -kAside || dot(sample.normal, form.normal) < kSameSide) continue;
        const Row row{1, x, y, x * x, x * y, y * y};
        matrix += sample.weight * row * row.transpose();
        heights += sample.weight * z * row;
        squares += sample.weight * z * z, sum += sample.weight, ++count;
    }
    constexpr int kFewest = 24;
    constexpr double kCalm = 1e-9;
    if (count < kFewest || !(sum > 0)) return false;
    // Keeps the equations solvable where the samples lie so that some of the six terms can't be
    // told apart, and is too small to shift the others.
    matrix.diagonal().array() += kCalm * sum;
    const Row found = matrix.ldlt().solve(heights);
    if (!found.allFinite()) return false;
    form.along = along, form.left = left, form.up = form.normal, form.reach = reach;
    std::copy_n(found.data(), 6, form.heights.begin());
    // A surface z = f(x, y) has the normal (-fx, -fy, 1) at the origin. The next round starts from
    // this one, while up stays the direction over which these heights hold.
    form.normal = unit(form.normal - along * found[1] - left * found[2]);
    // In units of reach this is curvature times reach: a ball with a radius of 10, read over 2,
    // gives 0.2.
    form.bend = 2 * std::max(std::abs(found[5]), std::abs(found[3]));
    form.rest = reach * std::sqrt(std::max(squares - found.dot(heights), 0.) / sum);
    return true;
}

std::optional<GroundReader::Form> GroundReader::formOf(const std::vector<Sample>& samples, const Vector& way,
                                                       double reach) const {
    Form form;
    // Beyond a few triangles it may be another side of the body.
    const double near = std::min(reach, 2 * m_side);
    for (const Sample& sample : samples) {
        if (sample.distance2 > near * near && form.normal.length2() > 0) break;
        form.normal += sample.normal * sample.weight;
    }
    constexpr int kRounds = 2;
    if (!form.normal.normalize()) return {};
    for (int round = 0; round < kRounds; ++round)
        if (!lay(samples, way, reach, form)) return {};
    return form;
}

/// The wider it is read, the less noise counts, until the mesh bends otherwise.
std::optional<Ground> GroundReader::groundBeside(const Point& at, const Vector& way) const {
    const int32_t first = triangleBeside(at, way);
    if (first < 0) return {};
    const std::vector<Sample> samples = samplesAround(at, first, m_reach);
    constexpr double kLeast = 0.25, kNarrow = 0.02, kWider = 1.5, kMostBend = 0.3, kFlat = 3e-5,
                     kMoreNoise = 1.25;
    const auto bendsMore = [&](const Form& form, double reach) {
        constexpr double kOfNoise = 80;  // that bends what is read from few places
        return form.bend > kMostBend + kOfNoise * m_noise * m_side / (reach * reach);
    };
    // Another side of the body, or several at once
    const auto isElse = [&](const Form& form, double reach) {
        constexpr double kOfNoise = 4, kOfSide = 0.006;
        const double off = std::max(form.rest, std::abs(form.heights[0]) * reach);
        return bendsMore(form, reach) || off > kOfNoise * m_noise + kOfSide * std::min(reach, m_side);
    };
    const double least = std::clamp(2 * widthOf(first), kNarrow * m_side, kLeast * m_side);
    double reach = kNear * m_side;
    std::optional<Form> best = formOf(samples, way, reach);
    // With a side of 1 and a least of 0.25 the reach goes 4, 2.67, 1.78 and so on, down to 0.23 at
    // the latest. A failed fit leaves the form before it in place.
    while ((!best || isElse(*best, reach)) && reach > least)
        if (const auto next = formOf(samples, way, reach /= kWider)) best = next;
    if (!best) return {};
    // Widens from where it has settled. The first reach that fits worse ends it, as a still wider
    // one would only take in more of the other ground.
    while (reach < m_reach) {
        reach = std::min(kWider * reach, m_reach);
        const std::optional<Form> next = formOf(samples, way, reach);
        if (!next || isElse(*next, reach) || next->rest > kMoreNoise * m_noise + kFlat * reach) break;
        best = next;
    }
    best->at = at;
    return *best;
}

std::vector<Ground> GroundReader::along(const BorderLine& line) const {
    constexpr double kTurn = 0.1, kFewest = 12, kMost = 1500;
    const std::vector<Point>& points = line.points();
    // Five sides apart, but at least twelve steps to a line and at most 1500: a length of 100 has
    // steps of 5 with a side of 1, and of 8.33 with a side of 3.
    const double length = line.length(),
                 step = std::max(std::min(5 * m_side, length / kFewest), length / kMost), least = step / 30,
                 inset = line.isRing() ? 0 : std::min(m_side / 50, length / 100), end = length - inset;
    std::vector<double> stops{inset};
    Vector last = points[1] - points[0];
    for (size_t i = 1; i < points.size(); ++i) {
        const Vector way = points[i] - points[i - 1];
        if (line.wayTo(i - 1) - stops.back() > least && angle(way, last) > kTurn)
            stops.push_back(line.wayTo(i - 1)), last = way;
        const double from = stops.back(), left = std::min(line.wayTo(i), end) - from;
        if (left <= step) continue;
        // From 0 to a point at 12 with steps of 5, int(2.4) + 1 = 3 parts put stops at 4, 8 and
        // 12. Shorter ways add up over several points until they exceed a step.
        const int parts = int(left / step) + 1;
        for (int k = 1; k <= parts; ++k) stops.push_back(from + left * k / parts);
        last = way;
    }
    if (end - stops.back() > least) stops.push_back(end);

    std::vector<std::optional<Ground>> found(stops.size());
    // Each call writes its own slot, so the stops keep their order whichever thread finishes
    // first; between() needs it.
    qxUtil::parallelFor(stops.size(), 4, [&](size_t i) {
        // Its direction over some triangles: borders may be ragged.
        const Vector way = line.directionAt(stops[i], std::min(m_side, length / 20));
        found[i] = groundBeside(line.at(stops[i]), way);
        if (found[i]) found[i]->way = stops[i];
    });
    std::vector<Ground> ground;
    for (const std::optional<Ground>& each : found)
        if (each) ground.push_back(*each);
    // Of 20 stops 15 must have ground; with fewer, too much would have to be guessed between them.
    if (ground.size() < 2 || ground.size() < stops.size() * 3 / 4) return {};
    return ground;
}
