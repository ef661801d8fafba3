#include "construction/cross_sections.h"

#include <algorithm>
#include <array>
#include <map>
#include <utility>

#include "application/tolerances.h"
#include "events/followers.h"
#include "events/node_changes.h"
#include "geometry/curves/pieces.h"
#include "geometry/meshes.h"
#include "geometry/transforms.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/region.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/meeting/sections.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using qxLinear::Plane;
using qxLinear::Point;

namespace {

void keep(zq_spline* curve, XSection::Curves& curves) {
    if (!curve) return;
    zq_bs_chv_ln01(curve);
    curves.emplace_back(curve);
}

// ---- Surfaces

/// The stretches of a curve in the parameter plane that lie in the face. Between two places where it meets the boundaries it
/// does or doesn't all along.
std::vector<std::pair<double, double>> partsInside(const zq_curve* curve, const zq_spline& merged,
                                                   const zq_face* face) {
    std::vector<double> cuts{merged.start(), merged.end()};
    zq_for_ring(face->outer, [&](const zq_boundary* boundary) {
        zq_for_ring(boundary->first, [&](const zq_tedge* edge) {
            const auto meetings = zq_bld_ccxh(curve, edge->pedge);
            if (!meetings || zq_x_crv_crv(meetings.get()) != 0) return;
            for (const zq_ccxd& hit : meetings->hits) {
                cuts.push_back(hit.t1);
                if (hit.overlap) cuts.push_back(hit.end1);
            }
        });
    });
    std::ranges::sort(cuts);
    const nurbs::Region region(face);
    std::vector<std::pair<double, double>> parts;
    double from = cuts.front();
    for (const double to : cuts) {
        if (to - from <= ZQ_tol_knot) continue;
        double uv[2];
        const bool isInside =
            zq_eval_bs_0((from + to) / 2, &merged, uv) == 0 && region.contains(uv[0], uv[1], ZQ_tol_knot);
        if (isInside && !parts.empty() && parts.back().second == from)
            parts.back().second = to;
        else if (isInside)
            parts.emplace_back(from, to);
        from = to;
    }
    return parts;
}

/// The surface stands in the world already. Without a face it is cut whole.
void cutSurface(const zq_surface* surface, const zq_face* face, const Plane& plane, double tolerance,
                XSection::Curves& curves) {
    zq_Hsegs found;
    if (zq_srf_contour_2crv(surface, plane.point().data(), plane.normal().data(), tolerance, &found) != 0)
        return;
    for (const zq_xseg& branch : found.segments) {
        zq_spline* whole = branch.space ? MC_merge_to_single_bspline(branch.space) : nullptr;
        if (!whole || !face || !face->outer) {
            keep(whole, curves);
            continue;
        }
        if (zq_spline* inParameters = MC_merge_to_single_bspline(branch.curve1)) {
            for (const auto& [from, to] : partsInside(branch.curve1, *inParameters, face))
                keep(zq_bs_trim(from, to, whole), curves);
            zq_delete(&inParameters);
        }
        zq_delete(&whole);
    }
}

void cutSurfaces(const DagNodeInstance& instance, const Plane& plane, double tolerance,
                 XSection::Curves& curves) {
    double matrix[4][4];
    instance.worldMatrixArray(matrix);
    const auto cut = [&](const zq_surface* surface, const zq_face* face) {
        zq_surface* inWorld = zq_copy(surface);
        if (!inWorld) return;
        MO_transform_zq_surface(matrix, inWorld);
        cutSurface(inWorld, face, plane, tolerance, curves);
        zq_delete(&inWorld);
    };
    const zq_face* faces = DAG_get_first_trim_region(instance.node());
    if (!faces) cut(DAG_get_zq_surface(instance.node()), nullptr);
    zq_for_ring(faces, [&](const zq_face* face) { cut(face->surface, face); });
}

// ---- Meshes

/// Where a plane crosses an edge between two vertices, which stand for it whichever triangle asks.
using Crossing = std::pair<int, int>;

/// Vertices of triangles that meet don't have to be the same ones: those in one place count as one.
std::vector<int> joinedVertices(const std::vector<Point>& places) {
    std::map<std::array<double, 3>, int> first;
    std::vector<int> joined;
    for (const Point& p : places)
        joined.push_back(
            first.try_emplace({p[0], p[1], p[2]}, static_cast<int>(joined.size())).first->second);
    return joined;
}

void cutMesh(const qxGeom::CompactMesh& mesh, const qxLinear::AffineMatrix& toWorld, const Plane& plane,
             double tolerance, XSection::Curves& curves) {
    std::vector<Point> places;
    std::vector<double> heights;
    for (const qxGeom::Float3& v : mesh.vertices) {
        places.push_back(Point(v[0], v[1], v[2]) * toWorld);
        heights.push_back(plane.eval(places.back()));
    }
    const std::vector<int> joined = joinedVertices(places);

    // A vertex in the plane counts as above it, so each triangle is crossed at two edges or none. A line runs on into the
    // triangle on the other side of the edge.
    std::map<Crossing, Crossing> next, prev;
    for (const qxGeom::Triangle& triangle : mesh.triangles) {
        Crossing down, up;
        bool isCut = false;
        for (int i = 0; i < 3; ++i) {
            const int a = joined[triangle[i]], b = joined[triangle[(i + 1) % 3]];
            if ((heights[a] < 0) == (heights[b] < 0)) continue;
            (heights[a] < 0 ? up : down) = std::minmax({a, b});
            isCut = true;
        }
        if (isCut && down != up && next.try_emplace(down, up).second) prev.try_emplace(up, down);
    }

    while (!next.empty()) {
        Crossing at = next.begin()->first;
        const Crossing first = at;
        for (auto before = prev.find(at); before != prev.end() && next.contains(before->second);
             before = prev.find(at))
            if ((at = before->second) == first) break;
        zq_cpl line;
        const auto add = [&](const Crossing& edge) {
            const auto& [a, b] = edge;
            const Point p = places[a] + heights[a] / (heights[a] - heights[b]) * (places[b] - places[a]);
            zq_cpl_app_pt(&line, p.data());
        };
        add(at);
        for (auto step = next.find(at); step != next.end(); step = next.find(at)) {
            at = step->second;
            next.erase(step);
            add(at);
        }
        zq_cpl_rem_red(&line, tolerance);
        keep(zq_bs_linear(&line), curves);
    }
}

}  // namespace

// ---- Sections

const DagNodeInstance& XSection::instance() const {
    return m_object.instance();
}

const XSection::Curves& XSection::computeSections(double tolerance) {
    const bool isFine = tolerance <= 0 || m_tolerance <= tolerance;
    if (!m_curves.empty() && isFine) return m_curves;
    m_curves.clear();
    if (!instance().isValid()) return m_curves;
    m_tolerance = tolerance > 0 ? tolerance : get_crv_fit_tolerance();
    const DagNodeInstance& node = instance();
    if (node.isSurface() || node.type() == DAG_SHELL)
        cutSurfaces(node, m_plane, m_tolerance, m_curves);
    else if (const MO_Mesh* mesh = DAG_get_mesh(node.node()))
        cutMesh(mesh->mesh, node.worldMatrix(), m_plane, m_tolerance, m_curves);
    return m_curves;
}

// ---- Objects

/// Never freed: whoever holds an object may live to the end of the process.
static Followers<XSectionObject>& cutObjects() {
    static auto& all = *new Followers<XSectionObject>;
    return all;
}

XSectionObject::XSectionObject(DagNodeInstance instance) : m_instance(std::move(instance)) {
    cutObjects().add(m_instance.node(), this);
}
XSectionObject::~XSectionObject() {
    cutObjects().remove(m_instance.node(), this);
}

void MO_sections_listen() {
    NodeChanges<[](Dag_node* node) {
        cutObjects().forEach(node, [](XSectionObject* object) { object->dropCurves(); });
    }>::connect();
    MSG_connect_dag_destroyed([](int, Dag_node* node) {
        cutObjects().forEach(node, [=](XSectionObject* object) {
            cutObjects().remove(node, object);
            object->m_instance = {};
            object->dropCurves();
        });
    });
}

XSection* XSectionObject::find(const Plane& plane) const {
    const auto found = std::ranges::find_if(
        m_sections, [&](const auto& section) { return equivalent(section->plane(), plane); });
    return found == m_sections.end() ? nullptr : found->get();
}

XSection& XSectionObject::findOrAdd(const Plane& plane) {
    if (XSection* section = find(plane)) return *section;
    return *m_sections.emplace_back(std::make_unique<XSection>(*this, plane));
}

void XSectionObject::dropCurves() {
    for (const auto& section : m_sections) section->dropCurves();
}
