/*
 * Lays a triangle mesh out in the plane: border vertices get the places they are given, and the
 * others go to weighted means of their neighbours. A net checks the input, fills holes and turns
 * the triangles into rows of weights. Large systems are solved roughly through ever coarser groups
 * of vertices, then smoothed on the way back. Where triangles still come out folded over, the
 * surroundings are solved exactly, in patches that grow from round to round. Input that makes no
 * sense and a failed solver both give an empty result.
 */
#include <Eigen/SparseLU>
#include <algorithm>
#include <cmath>
#include <numeric>
#include <unordered_map>

#include "base/finite.h"
#include "base/os/tasks.h"
#include "meshes/flat.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace qxGeom {

namespace {

constexpr size_t kGrain = 8192;

/// Each vertex that is free lies at the mean of its neighbours, by weights that are all positive.
struct Means {
    // Row i has its free neighbours in `to` and `weights`, from `first[i]` up to but not including
    // `first[i + 1]`.
    std::vector<int32_t> first, to;
    std::vector<float> weights;
    std::vector<FlatPoint> held;  ///< what neighbours on the border add, times their weights
    std::vector<double> sums;     ///< of all weights, those of the border too

    int32_t size() const { return int32_t(sums.size()); }
};

// ---- A net with its weights

class Net {
 public:
    // Points and triangles are copied because closing holes appends to both.
    explicit Net(const FlatTask& task)
        : m_points(task.points.begin(), task.points.end()),
          m_triangles(task.triangles.begin(), task.triangles.end()) {}

    /// False where it makes no sense.
    bool prepare(std::span<const std::pair<int, FlatPoint>> border) {
        const auto count = int32_t(m_points.size());
        for (const Triangle& triangle : m_triangles)
            for (const int32_t corner : triangle)
                if (corner < 0 || corner >= count) return false;
        if (!std::ranges::all_of(m_points, [](const Point& p) { return qx::areFinite(p.data(), 3); }))
            return false;
        places.assign(count, {});
        m_isHeld.assign(count, false);
        for (const auto& [vertex, place] : border) {
            if (vertex < 0 || vertex >= count || !qx::areFinite(place)) return false;
            places[vertex] = place, m_isHeld[vertex] = true;
        }
        // The lists around vertices have to exist before holes are looked for, as both the weights
        // and the border test read them.
        sortByVertex();
        closeHoles();
        return border.size() >= 3;
    }

    /// Of the vertices that hang together with the border.
    Means means() {
        numberFree();
        Means means;
        const size_t count = m_free.size();
        means.first.assign(count + 1, 0);
        means.held.resize(count), means.sums.resize(count);
        // Rows are read twice: this pass counts the free neighbours, the next one fills them in.
        // Counts go one place further on, so that adding up turns them into starts: 2 and 3 become
        // 0, 2, 5. Each row then has its own range, and rows can be filled in parallel.
        qxUtil::parallelFor(count, kGrain, [&](size_t i) {
            Row row;
            read(m_free[i], row);
            means.first[i + 1] =
                int32_t(std::ranges::count_if(row, [&](const Weight& w) { return m_number[w.vertex] >= 0; }));
        });
        std::partial_sum(means.first.begin(), means.first.end(), means.first.begin());
        means.to.resize(means.first.back()), means.weights.resize(means.first.back());
        qxUtil::parallelFor(count, kGrain, [&](size_t i) {
            Row row;
            read(m_free[i], row);
            int32_t at = means.first[i];
            for (const auto& [vertex, weight, _] : row) {
                means.sums[i] += weight;
                // A neighbour without a number is on the border here: whatever hangs together with
                // a free vertex was reached as well. Its place is known, so it goes into the
                // constant part, while its weight still counts in the sum.
                if (const int32_t number = m_number[vertex]; number >= 0)
                    means.to[at] = number, means.weights[at++] = float(weight);
                else
                    for (const int k : {0, 1}) means.held[i][k] += weight * places[vertex][k];
            }
        });
        return means;
    }

    // Expects the places in the order of the numbers among the means.
    void take(const std::vector<FlatPoint>& found) {
        for (size_t i = 0; i < found.size(); ++i) places[m_free[i]] = found[i];
    }

    /// The free vertices of triangles that lie the other way round than all together, by their numbers among the means.
    std::vector<int32_t> folded() const {
        // The sign of the sum tells which way round the net as a whole lies, so a mirrored border
        // is no fold.
        double sum = 0;
        std::vector<double> areas(m_triangles.size());
        qxUtil::parallelFor(m_triangles.size(), kGrain, [&](size_t i) {
            const Triangle& t = m_triangles[i];
            const FlatPoint &a = places[t[0]], &b = places[t[1]], &c = places[t[2]];
            areas[i] = (b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0]);
        });
        for (const double area : areas) sum += area;
        double size = 0;
        for (const FlatPoint& place : places) size = std::max({size, std::abs(place[0]), std::abs(place[1])});
        // An area this small beside the coordinates it comes from has no reliable sign. With
        // coordinates up to 1 and side differences that add up to 4, the limit is 4e-15.
        const auto isRounding = [&](size_t i) {
            const Triangle& t = m_triangles[i];
            const FlatPoint &a = places[t[0]], &b = places[t[1]], &c = places[t[2]];
            const double sides =
                std::abs(b[0] - a[0]) + std::abs(b[1] - a[1]) + std::abs(c[0] - a[0]) + std::abs(c[1] - a[1]);
            return std::abs(areas[i]) <= 1e-15 * size * sides;
        };
        std::vector<int32_t> found;
        // A vertex may be found several times, once for each folded triangle around it;
        // `addAround` drops the repeats.
        for (size_t i = 0; i < areas.size(); ++i)
            if (areas[i] * sum < 0 && !isRounding(i))
                for (const int32_t corner : m_triangles[i])
                    if (m_number[corner] >= 0) found.push_back(m_number[corner]);
        return found;
    }

    std::vector<FlatPoint> places;

 private:
    struct Weight {
        int32_t vertex;
        double weight;
        int triangles;  ///< beside the way to it: one on a border
    };
    using Row = std::vector<Weight>;

    // Counts the triangles at each vertex, adds the counts up to starts, then puts the triangle
    // numbers in place. Has to run again whenever triangles or vertices are added.
    void sortByVertex() {
        m_firstAround.assign(m_points.size() + 1, 0);
        for (const Triangle& triangle : m_triangles)
            for (const int32_t corner : triangle) ++m_firstAround[corner + 1];
        std::partial_sum(m_firstAround.begin(), m_firstAround.end(), m_firstAround.begin());
        m_around.resize(m_firstAround.back());
        std::vector<int32_t> next(m_firstAround.begin(), m_firstAround.end() - 1);
        for (size_t i = 0; i < m_triangles.size(); ++i)
            for (const int32_t corner : m_triangles[i]) m_around[next[corner]++] = int32_t(i);
    }

    /// A neighbour's weight: the tangents of half the angles beside the way to it, divided by the way's length. All are measured by the
    /// mean of these lengths, so that rows can be added up.
    void read(int32_t vertex, Row& row) const {
        constexpr double kLeast = 1e-6;
        row.clear();
        const Point& here = m_points[vertex];
        double sum = 0;
        const int32_t begin = m_firstAround[vertex], end = m_firstAround[vertex + 1];
        for (int32_t i = begin; i < end; ++i) {
            const Triangle& t = m_triangles[m_around[i]];
            const int k = t[0] == vertex ? 0 : t[1] == vertex ? 1 : 2;
            const int32_t ends[2] = {t[(k + 1) % 3], t[(k + 2) % 3]};
            // A triangle with the same corner twice has no angle here.
            if (ends[0] == vertex || ends[1] == vertex || ends[0] == ends[1]) continue;
            const Vector a = m_points[ends[0]] - here, b = m_points[ends[1]] - here;
            const double lengths[2] = {a.length(), b.length()};
            // The tangent of half an angle is sin / (1 + cos), here with both parts multiplied by
            // the two lengths. Ways (1,0) and (0,1) give 1 / (1 + 0) = 1, the tangent of 45
            // degrees. The clamp keeps weights above zero for very narrow angles and bounded for
            // nearly straight ones.
            const double beside = lengths[0] * lengths[1] + dot(a, b);
            const double tangent = std::clamp(cross(a, b).length() / beside, kLeast, 1 / kLeast);
            for (const int side : {0, 1}) {
                sum += lengths[side];
                // A neighbour at the same place makes the tangent 0 / 0. Its weight becomes
                // infinite here and is cut down to the limit at the end.
                const double weight = std::isfinite(tangent) ? tangent / lengths[side] : HUGE_VAL;
                // Two triangles share an inner way, so its neighbour is met twice and both
                // tangents add up.
                const auto known = std::ranges::find(row, ends[side], &Weight::vertex);
                if (known == row.end())
                    row.push_back({ends[side], weight, 1});
                else
                    known->weight += weight, ++known->triangles;
            }
        }
        // Vertices on top of each other weigh much, but not all.
        const double mean = sum / (2 * (end - begin));
        for (Weight& each : row) each.weight = mean > 0 ? std::min(each.weight * mean, 1 / kLeast) : 1;
    }

    /// A hole's edge has neighbours on one side only, and would fold over: a vertex in its middle stands for what is missing.
    void closeHoles() {
        std::vector<char> isOpen(m_points.size());
        // Held vertices are passed over, so an outer border that is held entirely is not taken for
        // a hole.
        qxUtil::parallelFor(m_points.size(), kGrain, [&](size_t begin, size_t end) {
            Row row;
            for (size_t i = begin; i < end; ++i) {
                if (m_isHeld[i]) continue;
                read(int32_t(i), row);
                isOpen[i] = std::ranges::any_of(row, [](const Weight& w) { return w.triangles == 1; });
            }
        });
        std::unordered_multimap<int32_t, int32_t> next;
        for (int32_t i = 0; i < int32_t(isOpen.size()); ++i) {
            if (!isOpen[i]) continue;
            // Collects the border sides that start at the vertex, in the direction in which their
            // one triangle runs. Several may start at one vertex where holes touch, hence the
            // multimap.
            const auto addWays = [&](int32_t vertex) {
                for (int32_t k = m_firstAround[vertex]; k < m_firstAround[vertex + 1]; ++k) {
                    const Triangle& t = m_triangles[m_around[k]];
                    const int at = t[0] == vertex ? 0 : t[1] == vertex ? 1 : 2;
                    const int32_t to = t[(at + 1) % 3];
                    if (trianglesBeside(vertex, to) == 1) next.emplace(vertex, to);
                }
            };
            addWays(i);
        }
        const size_t before = m_triangles.size();
        // Follows sides from end to start until none leads on. Each side is erased when taken, so
        // the loop ends. The chain may also stop at a held vertex, which has no sides in the map;
        // the last vertex is then joined to the first.
        while (!next.empty()) {
            std::vector<int32_t> ring{next.begin()->first};
            for (auto way = next.begin(); way != next.end(); way = next.find(ring.back())) {
                ring.push_back(way->second);
                next.erase(way);
            }
            if (ring.front() == ring.back()) ring.pop_back();
            // Two corners enclose no area to fill.
            if (ring.size() < 3) continue;
            Vector sum;
            for (const int32_t vertex : ring) sum += Vector(m_points[vertex]) / double(ring.size());
            const auto middle = int32_t(m_points.size());
            // The new vertex is free and is solved for like the others. It goes to the end, so the
            // vertices of the task keep their numbers.
            m_points.push_back(Point(sum));
            places.push_back({}), m_isHeld.push_back(false);
            for (size_t i = 0; i < ring.size(); ++i)
                m_triangles.push_back({ring[(i + 1) % ring.size()], ring[i], middle});
        }
        if (m_triangles.size() > before) sortByVertex();
    }

    int trianglesBeside(int32_t a, int32_t b) const {
        int count = 0;
        for (int32_t i = m_firstAround[a]; i < m_firstAround[a + 1]; ++i)
            count += std::ranges::count(m_triangles[m_around[i]], b) > 0;
        return count;
    }

    /// What nothing connects with the border goes to its middle.
    void numberFree() {
        constexpr int32_t kUnseen = -1, kSeen = -2;
        m_number.assign(m_points.size(), kUnseen);
        std::vector<int32_t> reached;
        FlatPoint middle{};
        for (int32_t i = 0; i < int32_t(m_points.size()); ++i)
            if (m_isHeld[i]) reached.push_back(i), m_number[i] = kSeen;
        // `reached` still holds nothing but the border vertices here, so this has to come before
        // the search adds others.
        for (const int32_t i : reached)
            for (const int k : {0, 1}) middle[k] += places[i][k] / double(reached.size());
        // The list grows while it is walked, so it is read by index and its size is asked for anew
        // each time.
        for (size_t i = 0; i < reached.size(); ++i)
            for (int32_t k = m_firstAround[reached[i]]; k < m_firstAround[reached[i] + 1]; ++k)
                for (const int32_t corner : m_triangles[m_around[k]])
                    if (m_number[corner] == kUnseen) m_number[corner] = kSeen, reached.push_back(corner);
        // In their own order: neighbours lie close together in memory as they did.
        m_free.clear();
        for (int32_t i = 0; i < int32_t(m_points.size()); ++i) {
            if (m_number[i] == kUnseen) places[i] = middle;
            const bool isFree = m_number[i] == kSeen && !m_isHeld[i];
            // The marks of the search are replaced by the final numbers: a free vertex gets its
            // row, all others -1.
            m_number[i] = isFree ? int32_t(m_free.size()) : -1;
            if (isFree) m_free.push_back(i);
        }
    }

    std::vector<Point> m_points;
    std::vector<Triangle> m_triangles;
    std::vector<char> m_isHeld;
    std::vector<int32_t> m_firstAround, m_around;  ///< the triangles around each vertex
    std::vector<int32_t> m_number, m_free;         ///< a free vertex' place among the means, and back
};

// ---- Solving

std::vector<FlatPoint> solved(const Means& means) {
    const int32_t count = means.size();
    if (count == 0) return {};
    std::vector<Eigen::Triplet<double>> entries;
    Eigen::MatrixX2d held(count, 2);
    for (int32_t i = 0; i < count; ++i) {
        entries.emplace_back(i, i, 1);
        for (int32_t k = means.first[i]; k < means.first[i + 1]; ++k)
            entries.emplace_back(i, means.to[k], -double(means.weights[k]) / means.sums[i]);
        for (const int k : {0, 1}) held(i, k) = means.held[i][k] / means.sums[i];
    }
    Eigen::SparseMatrix<double> matrix(count, count);
    matrix.setFromTriplets(entries.begin(), entries.end());
    const Eigen::SparseLU<Eigen::SparseMatrix<double>> solver(matrix);
    if (solver.info() != Eigen::Success) return {};
    const Eigen::MatrixX2d places = solver.solve(held);
    std::vector<FlatPoint> result(count);
    for (int32_t i = 0; i < count; ++i) result[i] = {places(i, 0), places(i, 1)};
    return result;
}

/// A vertex and those around it, as one. Answers how many groups there are.
int32_t makeGroups(const Means& means, std::vector<int32_t>& groupOf) {
    groupOf.assign(means.size(), -1);
    int32_t groups = 0;
    const auto around = [&](int32_t i) {
        return std::span(means.to).subspan(means.first[i], means.first[i + 1] - means.first[i]);
    };
    // First pass: a vertex starts a group only if neither it nor a neighbour has one yet, and then
    // takes all its neighbours in.
    for (int32_t i = 0; i < means.size(); ++i) {
        if (groupOf[i] >= 0 || std::ranges::any_of(around(i), [&](int32_t j) { return groupOf[j] >= 0; }))
            continue;
        groupOf[i] = groups;
        for (const int32_t j : around(i)) groupOf[j] = groups;
        ++groups;
    }
    // Second pass: those left over join the group of the neighbour that weighs most. Looking at a
    // copy from before the pass keeps groups from growing on through vertices that have just
    // joined.
    const std::vector<int32_t> first = groupOf;
    for (int32_t i = 0; i < means.size(); ++i) {
        if (first[i] >= 0) continue;
        float most = 0;
        for (int32_t k = means.first[i]; k < means.first[i + 1]; ++k)
            if (first[means.to[k]] >= 0 && means.weights[k] > most)
                most = means.weights[k], groupOf[i] = first[means.to[k]];
        // Left without a grouped neighbour of positive weight, the vertex is a group of its own.
        if (groupOf[i] < 0) groupOf[i] = groups++;
    }
    return groups;
}

// Adds up the rows of all members into one row for the group, as if they shared one place.
// `members` lists the vertices group by group, with starts in `first`.
Means ofGroups(const Means& means, const std::vector<int32_t>& groupOf, int32_t groups) {
    std::vector<int32_t> first(groups + 1), members(means.size());
    for (const int32_t group : groupOf) ++first[group + 1];
    std::partial_sum(first.begin(), first.end(), first.begin());
    std::vector<int32_t> next(first.begin(), first.end() - 1);
    for (int32_t i = 0; i < means.size(); ++i) members[next[groupOf[i]]++] = i;

    Means result;
    result.first.push_back(0);
    result.held.resize(groups), result.sums.resize(groups);
    std::vector<int32_t> placeOf(groups, -1);
    for (int32_t group = 0; group < groups; ++group) {
        const int32_t begin = result.first.back();
        for (int32_t m = first[group]; m < first[group + 1]; ++m) {
            const int32_t i = members[m];
            for (const int k : {0, 1}) result.held[group][k] += means.held[i][k];
            result.sums[group] += means.sums[i];
            for (int32_t k = means.first[i]; k < means.first[i + 1]; ++k) {
                const int32_t other = groupOf[means.to[k]];
                if (other == group) {
                    // Weights between members pull the group nowhere, so they leave the sum. Two
                    // members with sums of 4 that weigh 1 for each other make a group with the sum
                    // 8 - 2 = 6.
                    result.sums[group] -= means.weights[k];
                    continue;
                }
                // `placeOf` is not cleared between groups: a position before `begin` belongs to an
                // earlier group's row, and this row needs a new entry.
                if (placeOf[other] < begin) {
                    placeOf[other] = int32_t(result.to.size());
                    result.to.push_back(other), result.weights.push_back(0);
                }
                result.weights[placeOf[other]] += means.weights[k];
            }
        }
        result.first.push_back(int32_t(result.to.size()));
    }
    return result;
}

/// Moves all towards the means of their neighbours, again and again.
void settle(const Means& means, std::vector<FlatPoint>& places, int times) {
    constexpr double kShare = 0.8;  // all the way, and neighbours would swing
    // New places go into a second array, so that all vertices of a round see the places of the
    // round before and can be computed in parallel.
    std::vector<FlatPoint> next(places.size());
    for (int i = 0; i < times; ++i) {
        qxUtil::parallelFor(places.size(), kGrain, [&](size_t at) {
            double x = means.held[at][0], y = means.held[at][1];
            for (int32_t k = means.first[at]; k < means.first[at + 1]; ++k) {
                const FlatPoint& other = places[means.to[k]];
                x += means.weights[k] * other[0], y += means.weights[k] * other[1];
            }
            // With the old place at 0 and the mean at 10, the vertex goes to 8.
            next[at] = {std::lerp(places[at][0], x / means.sums[at], kShare),
                        std::lerp(places[at][1], y / means.sums[at], kShare)};
        });
        places.swap(next);
    }
}

/// Groups of neighbours find their places first, and groups of these before them. What is left to do for each vertex concerns only
/// those around it.
std::vector<FlatPoint> approached(const Means& means) {
    constexpr int32_t kFew = 3000;
    constexpr int kTimes = 12;
    if (means.size() <= kFew) return solved(means);
    std::vector<int32_t> groupOf;
    const int32_t groups = makeGroups(means, groupOf);
    // Each level has fewer vertices than the one above, which ends the recursion. If grouping
    // joins nothing, the system is solved directly at this size.
    const std::vector<FlatPoint> theirs =
        groups < means.size() ? approached(ofGroups(means, groupOf, groups)) : solved(means);
    // At this size an empty answer can only mean that the solver failed.
    if (theirs.empty()) return {};
    std::vector<FlatPoint> places(means.size());
    // All members start at their group's place; the rounds that follow pull them apart.
    for (int32_t i = 0; i < means.size(); ++i) places[i] = theirs[groupOf[i]];
    settle(means, places, kTimes);
    return places;
}

/// Adds those that are no more than so many steps away.
void addAround(const Means& means, int steps, std::vector<int32_t>& vertices) {
    std::vector<char> isIn(means.size());
    // Marks the given vertices and drops repeats in one go; `solveFor` needs each vertex once, as
    // one row stands for one unknown.
    std::erase_if(vertices, [&](int32_t i) { return std::exchange(isIn[i], true); });
    for (size_t begin = 0; steps > 0; --steps)
        for (const size_t end = vertices.size(); begin < end; ++begin)
            for (int32_t k = means.first[vertices[begin]]; k < means.first[vertices[begin] + 1]; ++k)
                if (!std::exchange(isIn[means.to[k]], true)) vertices.push_back(means.to[k]);
}

/// Leaves all others where they are.
bool solveFor(const Means& means, const std::vector<int32_t>& vertices, std::vector<FlatPoint>& places) {
    std::vector<int32_t> number(means.size(), -1);
    for (size_t i = 0; i < vertices.size(); ++i) number[vertices[i]] = int32_t(i);
    Means part;
    part.first.push_back(0);
    for (const int32_t i : vertices) {
        part.held.push_back(means.held[i]), part.sums.push_back(means.sums[i]);
        for (int32_t k = means.first[i]; k < means.first[i + 1]; ++k) {
            const int32_t other = means.to[k];
            if (number[other] >= 0)
                part.to.push_back(number[other]), part.weights.push_back(means.weights[k]);
            else
                for (const int c : {0, 1}) part.held.back()[c] += means.weights[k] * places[other][c];
        }
        part.first.push_back(int32_t(part.to.size()));
    }
    const std::vector<FlatPoint> found = solved(part);
    for (size_t i = 0; i < found.size(); ++i) places[vertices[i]] = found[i];
    return !found.empty();
}

}  // namespace

std::vector<FlatPoint> meshSpread(const FlatTask& task, std::span<const std::pair<int, FlatPoint>> border) {
    Net net(task);
    if (!net.prepare(border)) return {};
    const Means means = net.means();
    std::vector<FlatPoint> found = approached(means);
    // Compares sizes instead of testing for empty: with no free vertex an empty answer is right,
    // and the border places are still returned.
    if (found.size() != size_t(means.size())) return {};
    net.take(found);
    // Groups tell too little at corners and where much is pressed together: there the means have to be exact.
    constexpr size_t kMostAtOnce = 200'000;  // more take minutes
    // Folds are searched again in each round, and those that remain get a wider patch: 8 steps
    // around them, then 32, then 128. Ends when nothing is folded, when the steps reach the number
    // of free vertices, or when a patch gets too large; the places found so far then stand.
    for (int steps = 8; steps < means.size(); steps *= 4) {
        std::vector<int32_t> near = net.folded();
        if (near.empty()) break;
        addAround(means, steps, near);
        if (near.size() > kMostAtOnce) break;
        if (!solveFor(means, near, found)) return {};
        net.take(found);
    }
    // Cuts off the vertices that stand in the middle of holes, so the result matches the points of
    // the task.
    net.places.resize(task.points.size());
    return std::move(net.places);
}

}  // namespace qxGeom
