#include "construction/cross_sections.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <map>
#include <utility>

#include "application/tolerances.h"
#include "base/os/tasks.h"
#include "events/followers.h"
#include "events/node_changes.h"
#include "geometry/meshes.h"
#include "geometry/transforms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/points.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/regions/plane_sections.h"

using qxLinear::Plane;
using qxLinear::Point;

namespace {

/// On their way to a section; any thread may make them.
using Splines = std::vector<ZqOwned<zq_spline>>;

// ---- Surfaces

/// On all cores, and only what the plane can meet. False when a part couldn't be cut.
bool cutSurfaces(const DagNodeInstance& instance, const Plane& plane, double tolerance, Splines& curves) {
    struct Part {
        const zq_surface* surface;
        const zq_face* face;
        Splines curves;
        bool isCut = true;
    };
    std::vector<Part> parts;
    const qxLinear::AffineMatrix toWorld = instance.worldMatrix();
    const auto add = [&](const zq_surface* surface, const zq_face* face) {
        if (surface && MS_can_meet_plane(*surface, toWorld, plane, tolerance))
            parts.push_back({surface, face, {}});
    };
    const zq_face* faces = DAG_get_first_trim_region(instance.node());
    if (!faces) add(DAG_get_zq_surface(instance.node()), nullptr);
    zq_for_ring(faces, [&](const zq_face* face) { add(face->surface, face); });

    double matrix[4][4];
    toWorld.get(matrix);
    qxUtil::parallelFor(parts.size(), 1, [&](size_t i) {
        const ZqOwned<zq_surface> inWorld(zq_copy(parts[i].surface));
        MO_transform_zq_surface(matrix, inWorld.get());
        parts[i].isCut = MS_cut_with_plane(inWorld.get(), parts[i].face, plane, tolerance, parts[i].curves);
    });
    for (Part& part : parts)
        curves.insert(curves.end(), std::make_move_iterator(part.curves.begin()),
                      std::make_move_iterator(part.curves.end()));
    return std::ranges::all_of(parts, &Part::isCut);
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
             double tolerance, Splines& curves) {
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
        if (zq_spline* curve = zq_bs_linear(&line)) curves.emplace_back(curve);
    }
}

}  // namespace

// ---- Sections

const DagNodeInstance& XSection::instance() const {
    return m_object.instance();
}

const XSection::Curves& XSection::computeSections(double tolerance) {
    if (m_isComputed && (tolerance <= 0 || m_tolerance <= tolerance)) return m_curves;
    m_curves.clear();
    const DagNodeInstance& node = instance();
    if (!node.isValid()) return m_curves;
    m_isComputed = true;
    m_tolerance = tolerance > 0 ? tolerance : get_crv_fit_tolerance();
    Splines found;
    m_isWhole = true;
    if (node.isSurface() || node.type() == DAG_SHELL)
        m_isWhole = cutSurfaces(node, m_plane, m_tolerance, found);
    else if (const MO_Mesh* mesh = DAG_get_mesh(node.node()))
        cutMesh(mesh->mesh, node.worldMatrix(), m_plane, m_tolerance, found);
    if (!m_isWhole) return m_curves;
    for (ZqOwned<zq_spline>& curve : found) {
        zq_bs_chv_ln01(curve.get());
        m_curves.emplace_back(curve.release());
    }
    return m_curves;
}
void XSection::dropCurves() {
    m_curves.clear();
    m_isComputed = false;
}

// ---- Objects

/// Never freed: whoever holds an object may live to the end of the process.
static Followers<XSectionObject>& cutObjects() {
    static auto& all = *new Followers<XSectionObject>;
    return all;
}

/// The node, and the groups that say which of its appearances is meant.
template <class Visit>
static void forEachNode(const DagNodeInstance& instance, Visit visit) {
    visit(instance.node());
    if (instance.path()) std::ranges::for_each(instance.path()->nodes, visit);
}

XSectionObject::XSectionObject(DagNodeInstance instance) : m_instance(std::move(instance)) {
    forEachNode(m_instance, [this](const Dag_node* node) { cutObjects().add(node, this); });
}
XSectionObject::~XSectionObject() {
    leaveNode();
}

void XSectionObject::leaveNode() {
    forEachNode(m_instance, [this](const Dag_node* node) { cutObjects().remove(node, this); });
    m_instance = {};
}

static void onChanged(Dag_node* node) {
    cutObjects().forEach(node, [](XSectionObject* object) { object->dropCurves(); });
}
static void onTrimmed(int, Dag_node* node, int) {
    onChanged(node);
}

void MO_sections_listen() {
    NodeChanges<onChanged>::connect();
    MSG_connect_dag_trim_surface(onTrimmed);
    MSG_connect_dag_untrim_surface(onTrimmed);
    MSG_connect_dag_destroyed([](int, Dag_node* node) {
        cutObjects().forEach(node, [](XSectionObject* object) {
            object->leaveNode();
            object->dropCurves();
        });
    });
}

/// Equivalent planes lie nearly as far from the origin, so only those have to be looked at.
XSection* XSectionObject::find(const Plane& plane) const {
    const double reach =
        4 * qxLinear::epsilonTol * (1 + distance(plane.point(), Point()));  // the normal may tilt, too
    const double height = plane.constant();
    const auto end = m_sections.upper_bound(height + reach);
    for (auto at = m_sections.lower_bound(height - reach); at != end; ++at)
        if (equivalent(at->second->plane(), plane)) return at->second.get();
    return nullptr;
}

XSection& XSectionObject::findOrAdd(const Plane& plane) {
    if (XSection* section = find(plane)) return *section;
    return *m_sections.emplace(plane.constant(), std::make_unique<XSection>(*this, plane))->second;
}

void XSectionObject::dropCurves() {
    for (const auto& [height, section] : m_sections) section->dropCurves();
}
