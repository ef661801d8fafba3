// Where a cloud is shown, and what is found there.
#include <algorithm>
#include <array>
#include <cmath>
#include <mutex>

#include "base/finite.h"
#include "base/os/tasks.h"
#include "clouds/clouds.h"
#include "events/events.h"
#include "meshes/scans/scan_tree.h"
#include "scene/places/transform.h"

using qxGeom::Float3;
using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Range3d;
using qxLinear::Vector;

AffineMatrix CD_matrix(const CD_Cloud& cloud) {
    return cloud.basis * DAG_transform_to_matrix(cloud.transform);
}

std::vector<Float3> CD_points(const CD_Cloud& cloud) {
    const AffineMatrix matrix = CD_matrix(cloud);
    if (matrix == AffineMatrix()) return cloud.points;
    std::vector<Float3> shown(cloud.points.size());
    qxUtil::parallelFor(shown.size(), 10'000, [&](size_t i) {
        const Point at = Point(cloud.points[i].data()) * matrix;
        shown[i] = {float(at[0]), float(at[1]), float(at[2])};
    });
    return shown;
}

// ---- The box

namespace {

Range3d boxOf(const std::vector<Float3>& points) {
    constexpr size_t kShare = 100'000;
    std::vector<Range3d> parts(points.size() / kShare + 1);
    qxUtil::parallelFor(parts.size(), 1, [&](size_t part) {
        for (size_t i = part * kShare; i < std::min(points.size(), (part + 1) * kShare); ++i)
            parts[part].include(Point(points[i].data()));
    });
    Range3d box;
    for (const Range3d& each : parts) box.include(each);
    return box.isEmpty() ? Range3d({0, 0, 0}, {0, 0, 0}) : box;
}

Range3d moved(const Range3d& box, const AffineMatrix& matrix) {
    Range3d result;
    for (int corner = 0; corner < 8; ++corner)
        result.include(Point((corner & 1 ? box.max() : box.min())[0], (corner & 2 ? box.max() : box.min())[1],
                             (corner & 4 ? box.max() : box.min())[2]) *
                       matrix);
    return result;
}

bool keepsAxes(const AffineMatrix& m) {
    constexpr double kNothing = 1e-12;
    for (int i = 0; i < 3; ++i)
        for (int k = 0; k < 3; ++k)
            if (i != k && std::abs(m[i][k]) > kNothing * m.axis(i).length()) return false;
    return true;
}

}  // namespace

void CD_set_points(CD_Cloud& cloud, std::vector<Float3> points, std::optional<Range3d> box) {
    cloud.points = std::move(points);
    cloud.numbers.clear();
    cloud.sorted.reset();
    cloud.skin.reset();
    cloud.box = box ? *box : boxOf(cloud.points);
    cloud.basis = {};
    cloud.transform = {};
    CD_set_pivots(cloud, cloud.box->mid());
}

const Range3d& CD_box(CD_Cloud& cloud) {
    if (!cloud.box) cloud.box = boxOf(CD_points(cloud));
    return *cloud.box;
}

// ---- Moving

namespace {

void apply(CD_Cloud& cloud, const DagTransform& transform) {
    const AffineMatrix before = CD_matrix(cloud);
    cloud.transform = transform;
    const AffineMatrix after = CD_matrix(cloud);
    const std::optional<AffineMatrix> back = before.inverse();
    const AffineMatrix step = back ? *back * after : after;
    if (cloud.points.empty() || (back && cloud.box && keepsAxes(step)))
        cloud.box = moved(CD_box(cloud), step);
    else
        cloud.box.reset();
    cloud.sorted.reset();
    MSG_send_cloud_modified(&cloud);
}

}  // namespace

void CD_move_to(CD_Cloud& cloud, const Point& pivot) {
    if (!qx::areFinite(pivot.data(), 3)) return;
    DagTransform transform = cloud.transform;
    for (int k = 0; k < 3; ++k) transform.translation[k] = pivot[k] - transform.rotatePivotPlusTranslation[k];
    apply(cloud, transform);
}
void CD_set_rotation(CD_Cloud& cloud, const Vector& degrees) {
    if (!qx::areFinite(degrees.data(), 3)) return;
    DagTransform transform = cloud.transform;
    std::copy_n(degrees.data(), 3, transform.rotation);
    apply(cloud, transform);
}
void CD_set_scale(CD_Cloud& cloud, const Vector& factors) {
    constexpr double kLeast = 1e-6;
    if (!qx::areFinite(factors.data(), 3)) return;
    DagTransform transform = cloud.transform;
    for (int k = 0; k < 3; ++k)
        transform.scale[k] = std::abs(factors[k]) < kLeast
                                 ? std::copysign(kLeast, factors[k] == 0 ? 1 : factors[k])
                                 : factors[k];
    apply(cloud, transform);
}

void CD_set_pivots(CD_Cloud& cloud, const Point& pivot) {
    DAG_transform_set_rotate_pivot(cloud.transform, pivot);
    DAG_transform_set_scale_pivot(cloud.transform, pivot);
}

void CD_freeze(CD_Cloud& cloud) {
    const Point rotatePivot = DAG_get_rotate_pivot(cloud.transform),
                scalePivot = DAG_get_scale_pivot(cloud.transform);
    cloud.basis = CD_matrix(cloud);
    cloud.transform = {};
    DAG_transform_set_rotate_pivot(cloud.transform, rotatePivot);
    DAG_transform_set_scale_pivot(cloud.transform, scalePivot);
}

// ---- Questions

/// The points as they came, or, when the cloud is stretched or squeezed, where they are shown: there distances are true.
struct CD_Cloud::Sorted {
    qxGeom::ScanTree tree;
    AffineMatrix toScene, fromScene;
    double scale;
};

namespace {

std::optional<double> scaleOf(const AffineMatrix& m) {
    constexpr double kNothing = 1e-9;
    const double scale = m.axis(0).length();
    for (int i = 0; i < 3; ++i) {
        if (std::abs(m.axis(i).length() - scale) > kNothing * scale) return std::nullopt;
        if (std::abs(dot(m.axis(i), m.axis((i + 1) % 3))) > kNothing * scale * scale) return std::nullopt;
    }
    return scale;
}

const CD_Cloud::Sorted& sort(CD_Cloud& cloud) {
    if (cloud.sorted) return *cloud.sorted;
    const AffineMatrix matrix = CD_matrix(cloud);
    const std::optional<double> scale = scaleOf(matrix);
    const auto inverse = matrix.inverse();
    auto made = std::make_shared<CD_Cloud::Sorted>();
    if (scale && inverse)
        *made = {qxGeom::ScanTree(cloud.points), matrix, *inverse, *scale};
    else
        *made = {qxGeom::ScanTree(CD_points(cloud)), {}, {}, 1};
    cloud.sorted = std::move(made);
    return *cloud.sorted;
}

Point shown(const CD_Cloud::Sorted& sorted, int32_t place) {
    return Point(sorted.tree.points()[place].data()) * sorted.toScene;
}

}  // namespace

std::optional<Point> CD_nearest_point(CD_Cloud& cloud, const Point& to) {
    const CD_Cloud::Sorted& sorted = sort(cloud);
    const int32_t found = sorted.tree.nearest(to * sorted.fromScene);
    if (found < 0) return std::nullopt;
    return shown(sorted, found);
}

std::vector<Point> CD_points_within(CD_Cloud& cloud, const Point& to, double radius) {
    const CD_Cloud::Sorted& sorted = sort(cloud);
    std::vector<Point> found;
    for (const int32_t place : sorted.tree.within(to * sorted.fromScene, radius / sorted.scale))
        found.push_back(shown(sorted, place));
    return found;
}

std::optional<Point> CD_hit(CD_Cloud& cloud, const Point& origin, const Vector& direction, double most) {
    const CD_Cloud::Sorted& sorted = sort(cloud);
    const qxLinear::Normal along(direction * sorted.fromScene);
    const Point from = origin * sorted.fromScene;
    const auto hit = sorted.tree.onRay(from, along, most / sorted.scale);
    if (hit.place < 0) return std::nullopt;
    return (from + hit.along * along) * sorted.toScene;
}
