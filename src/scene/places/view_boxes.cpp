#include "scene/places/view_boxes.h"

#include <algorithm>
#include <array>
#include <limits>

#include "base/linear.h"
#include "nurbs/build.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/shells.h"

using qxLinear::HPoint;
using qxLinear::Point;
using qxLinear::ProjMatrix;

namespace {

class Around {
 public:
    void add(const double* point) {
        for (int i = 0; i < 3; ++i) {
            m_box.min[i] = std::min(m_box.min[i], point[i]);
            m_box.max[i] = std::max(m_box.max[i], point[i]);
        }
        m_isEmpty = false;
    }
    void add(const zq_mmbox* box) {
        if (!box || !(box->min[0] <= box->max[0])) return;
        add(box->min);
        add(box->max);
    }
    std::optional<MO_Box> box() const { return m_isEmpty ? std::nullopt : std::optional(m_box); }

 private:
    static constexpr double kFar = std::numeric_limits<double>::max();
    MO_Box m_box = {{kFar, kFar, kFar}, {-kFar, -kFar, -kFar}};
    bool m_isEmpty = true;
};

std::array<HPoint, 8> cornersInView(const ProjMatrix& toView, const MO_Box& box) {
    std::array<HPoint, 8> corners;
    for (int i = 0; i < 8; ++i)
        corners[i] = HPoint(Point(box.corner(i & 1)[0], box.corner(i & 2)[1], box.corner(i & 4)[2])) * toView;
    return corners;
}

}  // namespace

// ---- In the node's own space

std::optional<MO_Box> MO_node_kernel_box(const Dag_node* node, bool trimmed) {
    Around around;
    const zq_face* faces = trimmed ? DAG_get_first_trim_region(node) : nullptr;
    zq_for_ring(faces, [&](const zq_face* face) {
        zq_surface* surface = zq_copy(face->surface);
        MS_shrink_to_trim_box(surface, face);
        around.add(zq_box(surface));
        zq_delete(&surface);
    });
    if (!faces)
        for (const Spline_surface* each = DAG_get_spline_surface(node); each; each = each->next)
            around.add(each->geometry ? zq_box(each->geometry) : nullptr);
    return around.box();
}

void MO_clear_node_kernel_boxes(const Dag_node* node) {
    for (const Spline_surface* each = DAG_get_spline_surface(node); each; each = each->next)
        if (each->geometry) zq_boxdel(each->geometry);
}

// ---- In a view

unsigned MO_sides_beyond(const ProjMatrix& toView, const MO_Box& box) {
    unsigned beyond = 0x3F;
    for (const HPoint& p : cornersInView(toView, box))
        for (int axis = 0; axis < 3; ++axis) {
            if (!(p[axis] < -p[3])) beyond &= ~(1U << 2 * axis);
            if (!(p[axis] > p[3])) beyond &= ~(2U << 2 * axis);
        }
    return beyond;
}

bool MO_box_outside_view(const ProjMatrix& toView, const Dag_node* node) {
    const std::optional<MO_Box> box = MO_node_kernel_box(node);
    return box && MO_sides_beyond(toView, *box);
}

std::optional<MO_Box> MO_project_box(const ProjMatrix& toView, const MO_Box& box) {
    constexpr double kEye = 1e-6;  // what lies nearer to the eye's plane has no place in the view
    Around around;
    const auto add = [&](const HPoint& p) {
        const double seen[] = {p[0] / p[3], p[1] / p[3], p[2] / p[3]};
        around.add(seen);
    };
    const std::array<HPoint, 8> corners = cornersInView(toView, box);
    for (int i = 0; i < 8; ++i) {
        const HPoint& a = corners[i];
        if (a[3] >= kEye) add(a);
        // An edge that passes the plane ends there.
        for (const int axis : {1, 2, 4}) {
            const HPoint& b = corners[i ^ axis];
            if (!(a[3] >= kEye && b[3] < kEye)) continue;
            const double part = (a[3] - kEye) / (a[3] - b[3]);
            HPoint at;
            for (int c = 0; c < 4; ++c) at[c] = a[c] + part * (b[c] - a[c]);
            at[3] = kEye;
            add(at);
        }
    }
    return around.box();
}

std::optional<double> MO_node_projected_size(const ProjMatrix& toView, const Dag_node* node,
                                             std::span<const double> weights) {
    const std::optional<MO_Box> own = MO_node_kernel_box(node);
    const std::optional<MO_Box> seen = own ? MO_project_box(toView, *own) : std::nullopt;
    if (!seen) return {};
    double size = 0;
    for (size_t axis = 0; axis < 3; ++axis) {
        const double side = std::min(seen->max[axis], 1.0) - std::max(seen->min[axis], -1.0);
        if (side < 0) return {};
        if (axis < weights.size()) size = std::max(size, side * weights[axis]);
    }
    return size / 2;
}
