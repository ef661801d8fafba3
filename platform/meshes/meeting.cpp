#include "meshes/meeting.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <unordered_map>

#include "base/os/tasks.h"
#include "base/progress.h"
#include "meshes/grid_triangles.h"
#include "meshes/places.h"

namespace qxGeom {

namespace {

using qx::Box;
using qx::BoxTree;
using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;
using Corners = std::array<Point, 3>;

struct Segment {
    std::array<Piercing, 2> ends;
    int32_t first, second;  ///< the triangles that it lies on
};

double meanSide(const CompactMesh& mesh) {
    double sum = 0;
    int count = 0;
    const size_t step = mesh.triangles.size() / 500 + 1;
    for (size_t i = 0; i < mesh.triangles.size(); i += step, ++count)
        sum += distance(Point(mesh.vertices[mesh.triangles[i][0]].data()),
                        Point(mesh.vertices[mesh.triangles[i][1]].data()));
    return count > 0 ? sum / count : 0;
}

/// Whether a triangle reaches into a box; triangles that only touch it count.
bool reaches(const Corners& triangle, const Box& box) {
    const Point middle = box.mid();
    const Vector half = box.max() - middle;
    Vector v[3], e[3];
    for (int i = 0; i < 3; ++i) v[i] = triangle[i] - middle;
    for (int i = 0; i < 3; ++i) e[i] = v[(i + 1) % 3] - v[i];
    constexpr double kRounding = 1 - 1e-12;
    const auto isApart = [&](const Vector& axis) {
        const double reach =
            std::abs(axis[0]) * half[0] + std::abs(axis[1]) * half[1] + std::abs(axis[2]) * half[2];
        const auto [low, high] = std::minmax({dot(axis, v[0]), dot(axis, v[1]), dot(axis, v[2])});
        return low * kRounding > reach || high * kRounding < -reach;
    };
    if (isApart(cross(e[0], e[1]))) return false;
    for (int k = 0; k < 3; ++k) {
        if (isApart(Vector::axis(k))) return false;
        for (const Vector& side : e)
            if (isApart(cross(Vector::axis(k), side))) return false;
    }
    return true;
}

/// Triangles that run alike, no corner of one on the other, lie on each other where several of their sides cross, as in a cross of bars.
bool areCrossed(const Vector* a, const Vector* b, double tolerance) {
    int crossings = 0;
    for (int i = 0; i < 3; ++i)
        for (int k = 0; k < 3; ++k) {
            const Vector u = a[(i + 1) % 3] - a[i], v = b[(k + 1) % 3] - b[k], between = b[k] - a[i],
                         up = cross(u, v);
            const double size = up.length2(), onA = dot(cross(between, v), up),
                         onB = dot(cross(between, u), up), apart = dot(between, up);
            crossings += onA > 0 && onA < size && onB > 0 && onB < size &&
                         apart * apart <= tolerance * tolerance * size;
        }
    return crossings > 2;  // they pierce each other in two places at most
}

/// Which corners of the second triangle lie on the first one, a bit for each; all where one of the first lies on the second, or they
/// lie across each other. Only triangles that run alike lie on each other.
int cornersOn(const GridTriangle& first, const GridTriangle& second, double tolerance) {
    Vector a[3], b[3];
    for (int i = 0; i < 3; ++i)
        for (int k = 0; k < 3; ++k) {
            a[i][k] = double(first.corners[i].at[k] - first.corners[0].at[k]);
            b[i][k] = double(second.corners[i].at[k] - first.corners[0].at[k]);
        }
    const Vector mine = cross(a[1] - a[0], a[2] - a[0]), its = cross(b[1] - b[0], b[2] - b[0]);
    const double cosine = dot(mine, its);
    if (cosine * cosine < 0.9 * mine.length2() * its.length2()) return 0;
    const auto isOn = [&](const Vector* triangle, const Vector& point) {
        const Vector u = triangle[1] - triangle[0], v = triangle[2] - triangle[0], p = point - triangle[0];
        return nearestOnTriangle(u.data(), v.data(), p.data()).distance2 <= tolerance * tolerance;
    };
    int found = 0;
    for (int i = 0; i < 3; ++i)
        if (isOn(a, b[i])) found |= 1 << i;
    for (int i = 0; i < 3 && found != 7; ++i)
        if (isOn(b, a[i])) found = 7;
    return found == 0 && areCrossed(a, b, tolerance) ? 7 : found;
}

class Meeting {
 public:
    Meeting(const SortedMesh& first, const SortedMesh& second, const AffineMatrix& toFirst, double tolerance,
            qxUtil::Progress* progress)
        : m_first(first), m_second(second), m_toFirst(toFirst), m_tolerance(tolerance), m_progress(progress) {
        const double factor = std::cbrt(std::abs(toFirst.det3x3()));
        m_tolerance = std::min({std::max(tolerance, 0.0), meanSide(first.mesh) / 50,
                                factor > 0 ? meanSide(second.mesh) / 50 * factor : tolerance});
    }

    std::vector<MeshChain> run() {
        if (!layGrid()) return {};
        std::vector<Found> found = search();
        size_t lying = 0;
        for (const Found& each : found) lying += each.lying.size();
        if (lying > 0) {
            lift(found);
            found = search();
        }
        return chain(found);
    }
    /// Some of the second mesh lay on the first one.
    bool hasLifted() const { return !m_lifts.empty(); }

 private:
    struct Pair {
        int32_t first, second;  ///< cells of both trees
    };
    struct Found {
        std::vector<Segment> segments;
        struct Lying {
            int32_t vertex, on;  ///< one of the second mesh on a triangle of the first
        };
        std::vector<Lying> lying;
    };

    const Box& firstBox(int32_t cell) const { return m_first.tree.cells()[cell].box; }
    Box secondBox(int32_t cell) const { return widened(m_second.tree.cells()[cell].box * m_toFirst); }
    Box widened(const Box& box) const {
        const Vector by(m_reach, m_reach, m_reach);
        return {box.min() - by, box.max() + by};
    }

    /// 2^40 steps over both meshes.
    bool layGrid() {
        if (m_first.tree.isEmpty() || m_second.tree.isEmpty()) return false;
        m_reach = 2.01 * m_tolerance;
        Box all = firstBox(0);
        all.include(secondBox(0));
        const Vector size = all.max() - all.min();
        const double largest = std::max({size[0], size[1], size[2]});
        if (!(largest > 0 && std::isfinite(largest))) return false;
        m_step = std::exp2(std::ceil(std::log2(largest * 1.001)) - 40);
        m_reach += 2 * m_step;
        // A middle on round numbers: what lies on a lattice does so on the grid, too.
        const double coarse = m_step * 1024;
        for (int k = 0; k < 3; ++k) m_middle[k] = std::round(all.mid()[k] / coarse) * coarse;
        return true;
    }

    Point placeOfSecond(int32_t vertex) const {
        const Point at = Point(m_second.mesh.vertices[vertex].data()) * m_toFirst;
        return m_lifts.empty() ? at : at + m_lifts[vertex];
    }
    Corners ofFirst(int32_t triangle) const {
        const Triangle& t = m_first.mesh.triangles[triangle];
        const auto at = [&](int k) { return Point(m_first.mesh.vertices[t[k]].data()); };
        return {at(0), at(1), at(2)};
    }
    Corners ofSecond(int32_t triangle) const {
        const Triangle& t = m_second.mesh.triangles[triangle];
        return {placeOfSecond(t[0]), placeOfSecond(t[1]), placeOfSecond(t[2])};
    }
    GridTriangle onGrid(const Corners& corners, int32_t number, bool isOfSecond) const {
        GridTriangle triangle;
        triangle.number = number;
        for (int i = 0; i < 3; ++i) {
            for (int k = 0; k < 3; ++k)
                triangle.corners[i].at[k] = std::llrint((corners[i][k] - m_middle[k]) / m_step);
            triangle.corners[i].isOfSecond = isOfSecond;
        }
        triangle.close();
        return triangle;
    }

    bool isEnd(Pair pair) const {
        return m_first.tree.cells()[pair.first].isLeaf && m_second.tree.cells()[pair.second].isLeaf;
    }
    /// The larger cell gives way to those in it. Where the other one has come to its triangles, and these are longer than what they
    /// are compared with, their box says little: they are asked themselves.
    void descend(Pair pair, std::vector<Pair>& next) const {
        const BoxTree::Cell &a = m_first.tree.cells()[pair.first], &b = m_second.tree.cells()[pair.second];
        const Box boxB = secondBox(pair.second);
        const auto sizeOf = [](const Box& box) {
            const Vector size = box.max() - box.min();
            return std::max({size[0], size[1], size[2]});
        };
        const double sizeA = sizeOf(a.box), sizeB = sizeOf(boxB);
        const auto anyReaches = [&](const BoxTree& tree, const BoxTree::Cell& cell, auto&& cornersOf,
                                    const Box& box) {
            for (int32_t i = cell.first; i < cell.first + cell.count; ++i)
                if (reaches(cornersOf(tree.order()[i]), box)) return true;
            return false;
        };
        if (!a.isLeaf && (b.isLeaf || sizeA >= sizeB)) {
            const bool isLong = b.isLeaf && sizeB > sizeA;
            const auto corners = [&](int32_t triangle) { return ofSecond(triangle); };
            for (int32_t i = a.first; i < a.first + a.count; ++i)
                if (firstBox(i).overlaps(boxB) &&
                    (!isLong || anyReaches(m_second.tree, b, corners, widened(firstBox(i)))))
                    next.push_back({i, pair.second});
            return;
        }
        const bool isLong = a.isLeaf && sizeA > sizeB;
        const auto corners = [&](int32_t triangle) { return ofFirst(triangle); };
        for (int32_t i = b.first; i < b.first + b.count; ++i) {
            const Box box = secondBox(i);
            if (a.box.overlaps(box) && (!isLong || anyReaches(m_first.tree, a, corners, box)))
                next.push_back({pair.first, i});
        }
    }

    std::vector<Found> search() const {
        constexpr size_t kTasks = 512;
        std::vector<Pair> open, next, ends;
        if (firstBox(0).overlaps(secondBox(0))) open.push_back({0, 0});
        while (!open.empty() && open.size() < kTasks) {
            next.clear();
            for (const Pair pair : open) isEnd(pair) ? ends.push_back(pair) : descend(pair, next);
            open.swap(next);
        }
        open.insert(open.end(), ends.begin(), ends.end());
        std::vector<Found> found(open.size());
        qxUtil::parallelFor(open.size(), 1, [&](size_t i) {
            std::vector<Pair> stack{open[i]};
            std::vector<GridTriangle> ofFirst, ofSecond;
            while (!stack.empty() && !(m_progress && m_progress->cancelled())) {
                const Pair pair = stack.back();
                stack.pop_back();
                if (!isEnd(pair)) {
                    descend(pair, stack);
                    continue;
                }
                gather(pair, ofFirst, ofSecond);
                for (const GridTriangle& a : ofFirst)
                    for (const GridTriangle& b : ofSecond) compare(a, b, found[i]);
            }
            constexpr double kShare = 0.5;  // where meshes lie on each other this comes twice
            if (m_progress) m_progress->advance(kShare / double(open.size()));
        });
        return found;
    }

    void gather(Pair pair, std::vector<GridTriangle>& first, std::vector<GridTriangle>& second) const {
        first.clear(), second.clear();
        const BoxTree::Cell &a = m_first.tree.cells()[pair.first], &b = m_second.tree.cells()[pair.second];
        for (int32_t i = a.first; i < a.first + a.count; ++i) {
            const int32_t number = m_first.tree.order()[i];
            first.push_back(onGrid(ofFirst(number), number, false));
        }
        for (int32_t i = b.first; i < b.first + b.count; ++i) {
            const int32_t number = m_second.tree.order()[i];
            second.push_back(onGrid(ofSecond(number), number, true));
        }
        std::erase_if(first, std::mem_fn(&GridTriangle::isPoint));
        std::erase_if(second, std::mem_fn(&GridTriangle::isPoint));
    }

    void compare(const GridTriangle& a, const GridTriangle& b, Found& found) const {
        const double near = m_lifts.empty() ? m_tolerance / m_step : 0;
        const int64_t reach = int64_t(std::ceil(near));
        for (int k = 0; k < 3; ++k)
            if (a.high[k] + reach < b.low[k] || b.high[k] + reach < a.low[k]) return;
        if (const auto ends = piercings(a, b)) found.segments.push_back({*ends, a.number, b.number});
        if (near == 0) return;
        if (const int lying = cornersOn(a, b, near))
            for (int k = 0; k < 3; ++k)
                if (lying >> k & 1) found.lying.push_back({m_second.mesh.triangles[b.number][k], a.number});
    }

    /// What of the second mesh lies on the first moves out by twice the tolerance, or, where that has no inside, into the first. So chains
    /// run around an area in common.
    void lift(const std::vector<Found>& found) {
        const MeshPlaces places(m_second.mesh);
        const bool isOpen = std::ranges::any_of(
            places.across, [](const auto& sides) { return std::ranges::count(sides, -1) > 0; });
        std::vector<Vector> ways(m_second.mesh.vertices.size());
        for (const Found& each : found)
            for (const auto& [vertex, on] : each.lying) {
                const int32_t place = places.first[vertex];
                const Corners corners = ofFirst(on);
                Vector into = cross(corners[2] - corners[0], corners[1] - corners[0]);
                if (!isOpen)
                    ways[place] = Vector(places.outward[place].data()) * m_toFirst;
                else if (into.normalize())
                    ways[place] += into;
            }
        m_lifts.resize(ways.size());
        for (size_t i = 0; i < m_lifts.size(); ++i)
            if (Vector way = ways[places.first[i]]; way.normalize()) m_lifts[i] = way * (2 * m_tolerance);
    }

    MeshChain::Point pointAt(const Segment& segment, int end) const {
        const Piercing& piercing = segment.ends[end];
        Point at;
        for (int k = 0; k < 3; ++k) at[k] = piercing.at[k] * m_step + m_middle[k];
        const auto placeOn = [&at](const CompactMesh& mesh, int32_t triangle, const Corners& corners) {
            const Vector u = corners[1] - corners[0], v = corners[2] - corners[0], p = at - corners[0];
            MeshCoordinate place;
            place.triangle = triangle;
            std::ranges::copy(nearestOnTriangle(u.data(), v.data(), p.data()).weights, place.weights);
            for (int k = 0; k < 3; ++k)
                for (int i = 0; i < 3; ++i)
                    place.point[k] += place.weights[i] * mesh.vertices[mesh.triangles[triangle][i]][k];
            return place;
        };
        return {placeOn(m_first.mesh, segment.first, ofFirst(segment.first)),
                placeOn(m_second.mesh, segment.second, ofSecond(segment.second)), piercing.isSideOfFirst};
    }

    std::vector<MeshChain> chain(const std::vector<Found>& found) const;

    const SortedMesh &m_first, &m_second;
    const AffineMatrix& m_toFirst;
    double m_tolerance;
    qxUtil::Progress* const m_progress;
    Point m_middle;
    double m_step = 0, m_reach = 0;
    std::vector<Vector> m_lifts;  ///< of the second mesh's vertices, once some were found to lie on the first
};

std::vector<MeshChain> Meeting::chain(const std::vector<Found>& found) const {
    std::vector<const Segment*> segments;
    for (const Found& each : found)
        for (const Segment& segment : each.segments) segments.push_back(&segment);

    // An end is twice its segment's number, and one more for the second. Those in one place go together in pairs.
    struct Hash {
        size_t operator()(const Piercing* piercing) const { return piercing->hash(); }
    };
    struct Same {
        bool operator()(const Piercing* a, const Piercing* b) const { return a->isSame(*b); }
    };
    std::vector<int32_t> partner(2 * segments.size(), -1);
    std::unordered_map<const Piercing*, int32_t, Hash, Same> single(segments.size());
    for (int32_t end = 0; end < int32_t(partner.size()); ++end) {
        const auto [known, isNew] = single.try_emplace(&segments[end / 2]->ends[end % 2], end);
        if (isNew) continue;
        partner[end] = known->second;
        partner[known->second] = end;
        single.erase(known);
    }

    std::vector<MeshChain> chains;
    std::vector<char> isUsed(segments.size());
    const auto follow = [&](int32_t start) {
        MeshChain& chain = chains.emplace_back();
        chain.points.push_back(pointAt(*segments[start / 2], start % 2));
        for (int32_t end = start; end >= 0 && !isUsed[end / 2];) {
            isUsed[end / 2] = 1;
            const int32_t far = end ^ 1;
            chain.points.push_back(pointAt(*segments[far / 2], far % 2));
            end = partner[far];
            chain.isClosed = end == start;
        }
        if (!chain.isClosed) return;
        // To the last digit
        std::ranges::copy(chain.points.front().first.point, chain.points.back().first.point);
        std::ranges::copy(chain.points.front().second.point, chain.points.back().second.point);
    };
    for (int32_t end = 0; end < int32_t(partner.size()); ++end)
        if (partner[end] < 0 && !isUsed[end / 2]) follow(end);
    // Rings begin at a side of the first mesh, whichever triangles the second one has there and in which order they were found.
    const auto startOf = [&](int32_t start) {
        std::vector<int32_t> ends;  // on sides of the ring's first triangle
        int32_t least = std::numeric_limits<int32_t>::max();
        int32_t end = start;
        do {
            const Segment& segment = *segments[end / 2];
            for (const int32_t its : {end, end ^ 1}) {
                if (!segment.ends[its % 2].isSideOfFirst || segment.first > least) continue;
                if (segment.first < least) ends.clear(), least = segment.first;
                ends.push_back(its);
            }
            end = partner[end ^ 1];
        } while (end != start);
        if (ends.size() < 2) return ends.empty() ? start : ends[0];
        return *std::ranges::min_element(ends, {}, [&](int32_t its) {
            const MeshCoordinate at = pointAt(*segments[its / 2], its % 2).first;
            const auto far = std::ranges::min_element(at.weights) - std::begin(at.weights);
            return std::pair(far, at.weights[(far + 1) % 3]);
        });
    };
    for (int32_t i = 0; i < int32_t(segments.size()); ++i)
        if (!isUsed[i]) follow(startOf(2 * i));
    return chains;
}

}  // namespace

double roundingOf(const SortedMesh& mesh) {
    constexpr double kRoundings = 0x1p-21;
    const Box& box = mesh.tree.cells()[0].box;
    return kRoundings * std::max(Vector(box.min()).length(), Vector(box.max()).length());
}

std::vector<MeshChain> meetMeshes(const SortedMesh& first, const SortedMesh& second,
                                  const AffineMatrix& secondToFirst, double tolerance,
                                  qxUtil::Progress* progress) {
    return Meeting(first, second, secondToFirst, tolerance, progress).run();
}

double lengthOf(const std::vector<MeshChain>& chains) {
    double length = 0;
    for (const MeshChain& chain : chains)
        for (size_t i = 1; i < chain.points.size(); ++i)
            length += distance(Point(chain.points[i].first.point), Point(chain.points[i - 1].first.point));
    return length;
}

std::vector<MeshChain> meetMeshesEitherWay(const SortedMesh& first, const SortedMesh& second,
                                           const AffineMatrix& secondToFirst, double tolerance,
                                           qxUtil::Progress* progress) {
    qxUtil::Progress ways[2];
    if (progress) progress->subPhase(0.5, ways[0]);
    Meeting meeting(first, second, secondToFirst, tolerance, &ways[0]);
    std::vector<MeshChain> chains = meeting.run();
    if (!chains.empty() && !meeting.hasLifted()) return chains;
    const std::optional<AffineMatrix> firstToSecond = secondToFirst.inverse();
    if (!firstToSecond) return chains;
    const double scale = std::cbrt(std::abs(firstToSecond->det3x3()));
    if (progress) progress->subPhase(0.5, ways[1]);
    std::vector<MeshChain> others = meetMeshes(second, first, *firstToSecond, tolerance * scale, &ways[1]);
    for (MeshChain& chain : others)
        for (MeshChain::Point& point : chain.points) {
            std::swap(point.first, point.second);
            point.isOnSideOfFirst = !point.isOnSideOfFirst;
        }
    constexpr double kCrumbs = 0.01, kShorter = 1 - 1e-3;  // of the others' length
    const double length = lengthOf(chains), its = lengthOf(others);
    const bool areShorter = its > kCrumbs * length && its < kShorter * length;
    return chains.empty() || areShorter ? others : chains;
}

}  // namespace qxGeom
