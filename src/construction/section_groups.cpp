#include "construction/section_groups.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "application/tolerances.h"
#include "construction/points/section_planes.h"
#include "construction/section_cutting.h"
#include "nurbs/curves/knots.h"
#include "references/boxes.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/look/display_modes.h"
#include "scene/places/box_manager.h"
#include "scene/places/construction_plane.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/walks/walkers.h"
#include "shapes/drawn/polylines.h"
#include "universe/universe.h"

using qxLinear::Normal;
using qxLinear::Plane;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr double kMost = 100'000;  // planes that anybody can look at

/// From the frame that users work in.
Plane placed(const Plane& plane) {
    const Point point = MO_cplane_to_local_point(plane.point());
    return {point, Normal(MO_cplane_to_local_point(plane.point() + plane.normal()) - point)};
}

}  // namespace

SectionPlanes xsec_planes_across(int axis, double from, double to, double step) {
    const double count = from == to ? 1 : std::floor((to - from) / step + qxLinear::epsilonTol) + 1;
    if (axis < 0 || axis > 2 || !(step >= 0 && count >= 1 && count <= kMost)) return {};
    SectionPlanes planes;
    for (int i = 0; i < int(count); ++i) {
        Point point;
        point[axis] = from + i * step;
        planes.push_back(placed({point, Normal::axis(axis)}));
    }
    return planes;
}

SectionPlanes xsec_planes_around(int axis, const Point& centre, double degrees) {
    const double count = std::ceil(180 / degrees - qxLinear::epsilonTol);
    if (axis < 0 || axis > 2 || !(degrees > 0 && count <= kMost)) return {};
    SectionPlanes planes;
    for (int i = 0; i < int(count); ++i)
        planes.push_back(placed({centre, Normal(rotate(Vector::axis((axis + 1) % 3), Normal::axis(axis),
                                                       qxLinear::toRadians(i * degrees)))}));
    return planes;
}

SectionPlanes xsec_planes_in_row(const Plane& first, double step, int count) {
    SectionPlanes planes;
    for (int i = 0; i < count && count <= kMost; ++i)
        planes.push_back({first.point() + i * step * first.normal(), first.normal()});
    return planes;
}

SectionPlanes xsec_planes_in_fan(const Plane& first, const Normal& axis, double angle, int count) {
    SectionPlanes planes;
    for (int i = 0; i < count && count <= kMost; ++i)
        planes.push_back({first.point(), Normal(rotate(Vector(first.normal()), axis, i * angle))});
    return planes;
}

/// Round the corners of a box, for the user's frame may be turned.
template <class Corner>
static qxLinear::Range3d inUsersFrame(Corner corner) {
    qxLinear::Range3d box;
    for (int i = 0; i < 8; ++i) box.include(MO_cplane_to_world_point(corner(i & 1, i & 2, i & 4)));
    return box;
}

qxLinear::Range3d xsec_node_range(const DagNodeInstance& node) {
    const auto& kept = qxDMD::BBmgr::instance()->withoutCameras(node.node());
    if (!kept.hasBox) return {};
    return inUsersFrame([&](bool x, bool y, bool z) {
        return Point(kept.box.corner(x)[0], kept.box.corner(y)[1], kept.box.corner(z)[2]) *
               node.worldMatrix();
    });
}

qxLinear::Range3d xsec_ref_range(const qxDMD::RefObject& object) {
    const qxLinear::Range3d range = qxDMD::REF_object_range(object, true);
    if (range.isEmpty()) return {};
    return inUsersFrame([&](bool x, bool y, bool z) {
        return Point((x ? range.max() : range.min())[0], (y ? range.max() : range.min())[1],
                     (z ? range.max() : range.min())[2]);
    });
}

qxLinear::Range3d xsec_section_range(const qxLinear::Range3d& box, const Vector& steps) {
    if (box.isEmpty()) return {};
    Point low, high;
    for (int k = 0; k < 3; ++k) {
        const double step = steps[k] > 0 ? steps[k] : 1,
                     half = std::floor(box.side(k).length() / 2 / step) * step;
        low[k] = box.mid()[k] - half, high[k] = box.mid()[k] + half;
    }
    return {low, high};
}

const char* xsec_curve_name(int axis) {
    constexpr const char* kNames[] = {"arbit", "xsecX", "xsecY", "xsecZ"};
    return kNames[axis + 1];
}

std::vector<NamedPlanes> xsec_planes_of(const XSectionData& settings, const DagNodeInstance& node) {
    constexpr int kFromMiddle = 1;
    std::vector<NamedPlanes> all;
    const auto range = xsec_section_range(
        xsec_node_range(node), {settings.axes[0].step, settings.axes[1].step, settings.axes[2].step});
    for (int i = 0; i < 3; ++i) {
        const XSectionAxis& axis = settings.axes[i];
        if (!axis.on) continue;
        double from = axis.min, to = axis.max;
        if (settings.mode == kFromMiddle) from = range.min()[i], to = range.max()[i];
        // Whole multiples of the step that the node may reach.
        if (axis.fromOrigin)
            from = std::floor(range.min()[i] / axis.step - 1) * axis.step, to = range.max()[i] + axis.step;
        all.push_back({xsec_curve_name(i), xsec_planes_across(i, from, to, axis.step)});
    }
    if (settings.arbitraryOn) all.push_back({xsec_curve_name(-1), settings.arbitrary});
    if (settings.radialOn) all.push_back({xsec_curve_name(-1), settings.radial});
    return all;
}

Dag_node* xsec_make_group(const DagNodeInstance& node, std::span<const NamedPlanes> planes,
                          qxUtil::Progress* progress) {
    SectionPlanes all;
    for (const NamedPlanes& each : planes) all.insert(all.end(), each.planes.begin(), each.planes.end());
    std::vector<NodeSection> sections = MO_cut_with_planes(node, all, get_crv_fit_tolerance(), progress);
    if (std::ranges::all_of(sections, [](const NodeSection& section) { return section.curves.empty(); }))
        return nullptr;

    Dag_node* group = DAG_new_node("xsec_group");
    Dag_node* last = nullptr;
    auto section = sections.begin();
    for (const NamedPlanes& each : planes)
        for (size_t i = 0; i < each.planes.size(); ++i, ++section)
            for (PlaneSection& its : section->curves) {
                Dag_node* made = DAG_new_spline_node(its.curve.release(), each.name);
                DU_hide_control_points(made);  // there are too many
                last ? DAG_insert_beside(last, made) : DAG_insert_below(group, made);
                last = made;
            }
    DAG_insert_beside(VO_getWorld(), group);
    return group;
}

void xsec_curves_to_polylines(Dag_node* group, double tolerance) {
    for (DagEachNodeOnceWalker walk(group); walk.notAtEnd(); walk.next()) {
        Dag_node* node = walk.current();
        const zq_spline* curve = DAG_get_zq_spline(node);
        if (!curve) continue;
        if (curve->degree > 1) {
            zq_spline* polyline = MC_polyline_within(curve, tolerance);
            if (!polyline) continue;
            DAG_replace_zq_spline(node, polyline);
        }
        DAG_set_scan_data(node, true);
    }
}
