/*
 * Answers what lies near a place or along a ray by searching a tree of boxes. The constructor has
 * the tree renumber its points and copies them in that order, so the numbers that searches return
 * are places in m_points, and m_numbers leads from there to the caller's array. The search for
 * several points gathers what lies within a radius and widens it until there are enough, while the
 * ray search uses its best score so far to skip boxes.
 */
#include "meshes/scans/scan_tree.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/finite.h"
#include "base/os/tasks.h"

namespace qxGeom {

ScanTree::ScanTree(std::span<const Float3> points)
    : m_boxes(
          points.size(),
          [points](int32_t i) {
              const qxLinear::Point at(points[i].data());
              return qx::Box(at, at);
          },
          16) {
    m_numbers = m_boxes.renumber();
    m_points.resize(m_numbers.size());
    qxUtil::parallelFor(m_points.size(), 10'000, [&](size_t i) { m_points[i] = points[m_numbers[i]]; });
}

int32_t ScanTree::nearest(const qxLinear::Point& to) const {
    double most2 = std::numeric_limits<double>::infinity();
    return m_boxes.nearest(to, most2, [&](int32_t i) { return distance2(pointAt(i), to); });
}

/// About as far as the points around a place lie apart from each other.
double ScanTree::radiusAround(const qxLinear::Point& to) const {
    // Follows the nearest box down to a leaf, so the tree must have a cell; `nearest` returns
    // earlier when there are no points. The two small bounds at the end keep the radius above 0
    // where points coincide, since growing by a factor never leads away from 0.
    const auto& cells = m_boxes.cells();
    const qx::BoxTree::Cell* cell = &cells[0];
    while (!cell->isLeaf) {
        const auto first = cells.begin() + cell->first;
        cell = &*std::min_element(first, first + cell->count, [&](const auto& a, const auto& b) {
            return distance2(a.box, to) < distance2(b.box, to);
        });
    }
    const double away = std::sqrt(distance2(cell->box, to));
    const double size = distance(cell->box.min(), cell->box.max());
    const double all = distance(cells[0].box.min(), cells[0].box.max());
    return std::max({away + size / 2, 1e-9 * all, std::numeric_limits<double>::min()});
}

void ScanTree::collect(const qxLinear::Point& to, double radius,
                       std::vector<std::pair<double, int32_t>>& found) const {
    const double radius2 = radius * radius;
    m_boxes.find([&](const qx::Box& box) { return distance2(box, to) < radius2; },
                 [&](int32_t i) {
                     const double away2 = distance2(pointAt(i), to);
                     if (away2 < radius2) found.emplace_back(away2, i);
                     return false;
                 });
}

std::vector<int32_t> ScanTree::within(const qxLinear::Point& to, double radius) const {
    std::vector<std::pair<double, int32_t>> found;
    collect(to, radius, found);
    std::vector<int32_t> places;
    for (const auto& [away2, place] : found) places.push_back(place);
    return places;
}

std::vector<int32_t> ScanTree::nearest(const qxLinear::Point& to, size_t count) const {
    count = std::min(count, size());
    // For a place that is no number every comparison would fail, nothing would be found and the
    // loop would not end.
    if (count == 0 || !qx::areFinite(to.data(), 3)) return {};
    std::vector<std::pair<double, int32_t>> found;
    for (double radius = radiusAround(to); found.size() < count; radius *= 1.5) {
        // collect appends, and a wider radius finds the earlier points again.
        found.clear();
        collect(to, radius, found);
    }
    // Points outside the radius are further away than those inside, so once there are enough, the
    // nearest are among them. Equal distances are ordered by place.
    std::partial_sort(found.begin(), found.begin() + count, found.end());
    std::vector<int32_t> places(count);
    for (size_t i = 0; i < count; ++i) places[i] = found[i].second;
    return places;
}

ScanTree::Hit ScanTree::onRay(const qxLinear::Point& origin, const qxLinear::Normal& direction,
                              double most) const {
    constexpr double kPerDistance =
        0.29;  // what a point has to be nearer to the ray than one that lies before it
    Hit best;
    double bestScore = std::numeric_limits<double>::infinity();
    // Puts a sphere around the box and takes the lowest score that a point inside could reach; a
    // box that can't beat the best is skipped.
    const auto reaches = [&](const qx::Box& box) {
        const qxLinear::Vector toMiddle = box.mid() - origin;
        const double radius = distance(box.min(), box.max()) / 2, along = dot(toMiddle, direction);
        if (along + radius <= 0) return false;
        const double away = std::sqrt(std::max(0.0, toMiddle.length2() - along * along)) - radius;
        return away <= most && std::max(away, 0.0) + kPerDistance * std::max(along - radius, 0.0) < bestScore;
    };
    m_boxes.find(reaches, [&](int32_t i) {
        const qxLinear::Vector toPoint = pointAt(i) - origin;
        const double along = dot(toPoint, direction);
        const double away = (toPoint - along * direction).length();
        // A point 10 along and 1 away scores 3.9 and beats one 12 along and 0.5 away with 3.98.
        // `direction` must have length 1 for this.
        const double score = away + kPerDistance * along;
        if (along <= 0 || away > most || !(score < bestScore)) return false;
        bestScore = score;
        best = {i, along, away};
        return false;
    });
    return best;
}

}  // namespace qxGeom
