/*
 * Compares two scenes and reports in lines of text how they differ. The nodes of both are gathered
 * into lists sorted by name, which must be unique within a scene, and are then paired by name: a
 * node without a partner gets a line, a pair is compared from type, visibility, transformation and
 * parent down to its contents. What contents are depends on the type: splines, surfaces, faces,
 * curves on surfaces or meshes. The helpers add their lines to one shared list, and some also
 * answer whether they found nothing, which decides if a further comparison follows.
 */
#include "checks/scene_comparison.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <string_view>

#include "base/linear.h"
#include "checks/named_pairs.h"
#include "geometry/meshes/meshes.h"
#include "geometry/world_copies.h"
#include "meshes/closest.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "scene/flags.h"
#include "scene/look/render_info.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shading/combined_shaders.h"
#include "shading/render_info.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"

using qxLinear::Point;

namespace {

// Passed for each of the three tolerances of the spline and surface comparisons; faces use those
// from the options instead.
constexpr double kExact = 1e-14;

bool isCameraPart(const Dag_node* node) {
    const uint32_t type = DAG_get_type(node);
    return type == DAG_CAMERA_EYE || type == DAG_CAMERA_VIEW || type == DAG_CAMERA_UP;
}
/// A part of one, or the group of its three.
bool isCamera(const Dag_node* node) {
    // A group counts only with exactly three children, all of them camera parts. An empty group
    // gets past the loop but fails at the count.
    if (DAG_get_type(node) != DAG_GROUP) return isCameraPart(node);
    int count = 0;
    for (const Dag_node* child = DAG_get_first_child(node); child; child = DAG_get_next(child), ++count)
        if (!isCameraPart(child)) return false;
    return count == 3;
}

// Serves for one comparison, as run moves the lines out. The scenes are held by their first nodes,
// which must stay in place until then.
class Comparison {
 public:
    Comparison(const ComparedScene& a, const ComparedScene& b, const ComparisonOptions& options)
        : m_scenes{a, b}, m_options(options) {}

    std::vector<std::string> run() {
        NamedList<Dag_node> nodes[2];
        // Pairing needs unique names, so a repeated name ends the comparison with this one line.
        // The second scene isn't gathered if the first fails.
        if (!collect(m_scenes[0].first, nodes[0]) || !collect(m_scenes[1].first, nodes[1])) {
            add("[DAG]: Duplicate Dag_node name found. Comparison impossible.");
            return std::move(m_lines);
        }
        // A difference in number doesn't end it: the lines for lonely nodes then tell which ones
        // they are.
        if (nodes[0].size() != nodes[1].size())
            add("[DAG]: Node count differs: {} in '{}', {} in '{}'.", nodes[0].size(), m_scenes[0].name,
                nodes[1].size(), m_scenes[1].name);
        eachByName(
            nodes, [&](int side, const Dag_node* node) { addLonely(node, m_scenes[side].name); },
            [&](std::string_view name, const Dag_node* x, const Dag_node* y) { compare(name, x, y); });
        return std::move(m_lines);
    }

 private:
    // The format is checked against the arguments when compiling. It returns nothing, which lets
    // the void methods below write return add(...) to report and stop.
    template <class... Arguments>
    void add(fmt::format_string<Arguments...> text, Arguments&&... arguments) {
        m_lines.push_back(fmt::format(text, std::forward<Arguments>(arguments)...));
    }

    /// False where two have the same name.
    bool collect(const Dag_node* first, NamedList<Dag_node>& nodes) const {
        for (const Dag_node* top = first; top; top = top->next) {
            // Instances after the first are passed over, here and below, so a shared node is
            // listed once.
            if (top->prevInstance) continue;
            DAG_for_each_below(const_cast<Dag_node*>(top), [&](const Dag_node* node) {
                // isWorld holds for a node with neither parent nor predecessor. Returning skips
                // just the node at hand, and a camera group and its parts are each recognised on
                // their own.
                const bool isWorld = !DAG_get_parent(node) && !node->prev;
                if (isWorld || node->prevInstance || (!m_options.withCameras && isCamera(node))) return;
                nodes.push_back({node->name, node});
            });
        }
        std::ranges::sort(nodes, {}, &Named<Dag_node>::name);
        // Sorting brings equal names together, so looking at neighbours is enough to find a
        // repeated one.
        return std::ranges::adjacent_find(nodes, {}, &Named<Dag_node>::name) == nodes.end();
    }

    void addLonely(const Dag_node* node, const std::string& scene) {
        if (const Dag_node* parent = DAG_get_parent(node))
            add("[DAG]: Node '{}' with parent '{}' found only in '{}'.", node->name, parent->name, scene);
        else
            add("[DAG]: Node '{}' with no parent found only in '{}'.", node->name, scene);
    }

    // ---- Two nodes of one name

    void compare(std::string_view name, const Dag_node* a, const Dag_node* b) {
        if (DAG_get_type(a) != DAG_get_type(b)) return add("[DAG]: Node '{}' differs in type.", name);
        // Camera parts, which get here only with withCameras, are compared no further than their
        // type.
        if (isCameraPart(a)) return;
        if (DAG_get_disp_invisible(a) != DAG_get_disp_invisible(b))
            add("[DAG]: Node '{}' differs in visibility.", name);
        constexpr double kSamePlace = 1e-4;
        if (!equivalent(DAG_transform_to_matrix(DAG_transform_get(a)),
                        DAG_transform_to_matrix(DAG_transform_get(b)), kSamePlace))
            add("[DAG]: Node '{}' differs in transformation.", name);
        compareParents(name, DAG_get_parent(a), DAG_get_parent(b));
        if (DAG_get_type(a) != DAG_GROUP) compareContents(name, a, b);
    }

    void compareParents(std::string_view name, const Dag_node* a, const Dag_node* b) {
        // Parents are compared by name, since the scenes have separate nodes. Where neither has a
        // parent, there is nothing to tell.
        const std::string &first = m_scenes[0].name, &second = m_scenes[1].name;
        if (a && b && a->name != b->name)
            add("[DAG]: Node '{}' has parent '{}' in '{}' but parent '{}' in '{}'", name, a->name, first,
                b->name, second);
        if (a && !b)
            add("[DAG]: Node '{}' has parent '{}' in '{}' but no parent in '{}'", name, a->name, first,
                second);
        if (!a && b)
            add("[DAG]: Node '{}' has no parent in '{}' but parent '{}' in '{}'", name, first, b->name,
                second);
    }

    static std::vector<std::string> materialsOf(const Dag_node* node) {
        std::vector<std::string> names;
        const AR_ObjectInfo* info = DAG_get_render_info(const_cast<Dag_node*>(node), false);
        if (!info) return names;
        for (const AR_ShaderSlot& slot : info->shaders) {
            const IR_ShaderEntry* entry = slot.shader() ? slot.shader()->entry : nullptr;
            // Later choices win: a layered shader over a switched one, and that over the slot's
            // own.
            if (slot.switched) entry = slot.switched->entry;
            if (slot.layered) entry = slot.layered->entry;
            if (entry) names.emplace_back(Ir_get_entry_name(entry));
        }
        // Only neighbours are merged: A, A, B, A becomes A, B, A. The order of the slots thus
        // still counts in the comparison.
        const auto repeated = std::ranges::unique(names);  // the members of a layered shader
        names.erase(repeated.begin(), repeated.end());
        return names;
    }

    void compareContents(std::string_view name, const Dag_node* a, const Dag_node* b) {
        if (DAG_get_layer_id(a) != DAG_get_layer_id(b)) add("[DAG]: Node '{}' differs in layer.", name);
        if (m_options.withMaterials && materialsOf(a) != materialsOf(b))
            add("[DAG (material)]: Node '{}' differs in material assignment.", name);
        switch (DAG_get_type(a)) {
            case DAG_POLYSET:
                return compareMeshes(name, a, b);
            case DAG_CURVE:
            case DAG_FACE:
            case DAG_CURVE_2:
                return compareCurves(name, a, b);
            case DAG_SURFACE:
                compareSurfaces(name, a, b);
                return;
            case DAG_SURFACE_WITH_CURVES:
                if (!m_options.withTrims) return (void)compareSurfaces(name, a, b);
                // The curves on a surface are compared only when the face or surface has shown no
                // difference, so a node that differs there gets no further lines about its curves.
                if (DAG_get_first_trim_region(a) ? compareFaces(name, a, b) : compareSurfaces(name, a, b))
                    compareCurvesOn(name, a, b);
                return;
            case DAG_SURFACE_TRIMMED:
                if (!m_options.withTrims) return (void)compareSurfaces(name, a, b);
                return compareTrimmed(name, a, b);
            default:
                return;
        }
    }

    void compareCurves(std::string_view name, const Dag_node* a, const Dag_node* b) {
        const zq_spline *first = DAG_get_zq_spline(a), *second = DAG_get_zq_spline(b);
        if (!first || !second)
            return add("[DAG]: compareZqSplineNodes: Encountered node containing no spline.");
        if (const int code = zq_bs_compare(first, second, kExact, kExact, kExact))
            add("[DAG] Node: '{}' differs in ZQ data with Message: '{}'.", name, zq_message(first, code));
    }

    // These answer true where there is nothing to tell.

    bool compareSurfaces(std::string_view name, const Dag_node* a, const Dag_node* b) {
        const zq_surface *first = DAG_get_zq_surface(a), *second = DAG_get_zq_surface(b);
        if (!first || !second)
            return add("[DAG]: compareZqSurfaceNodes: Encountered node containing no surface."), false;
        const int code = zq_srf_compare(first, second, kExact, kExact, kExact);
        if (code)
            add("[DAG] Node: '{}' differs in ZQ data with Message: '{}'.", name, zq_message(first, code));
        return code == 0;
    }

    static std::vector<zq_tedge*> edgesOf(const Dag_node* surface) {
        std::vector<zq_tedge*> edges;
        zq_for_face_edges(DAG_get_first_trim_region(surface), [&](zq_tedge* edge) { edges.push_back(edge); });
        return edges;
    }

    bool compareFaces(std::string_view name, const Dag_node* a, const Dag_node* b) {
        const zq_face *first = DAG_get_first_trim_region(a), *second = DAG_get_first_trim_region(b);
        const int code = zq_face_compare(first, second, m_options.knotTolerance, m_options.distanceTolerance,
                                         m_options.weightTolerance);
        if (code == 0) return true;
        // Codes from 200 on concern boundary curves and those from 100 to 199 the surface below;
        // the face itself has the lower ones. Just 3 and the boundary codes get a second look at
        // the edges, so 105 is reported at once while 204 may still pass as equal.
        constexpr int kOfSurface = 100, kOfCurve = 200, kOtherPieces = 3;
        const auto addFace = [&] {
            const char* of = code >= kOfCurve     ? "boundary curve: "
                             : code >= kOfSurface ? "underlying surface: "
                                                  : "";
            add("[DAG (extended surface checks)]: Node '{}' differs in face data with message "
                "'{}{}' (error = {})\n",
                name, of, zq_message(first, code), code);
        };
        if (code < kOfCurve && code != kOtherPieces) return addFace(), false;
        // Edges that are drawn otherwise may run the same way.
        const std::vector<zq_tedge*> edges = edgesOf(a), others = edgesOf(b);
        if (edges.size() != others.size())
            return add("[DAG (extended surface checks)]: Node '{}' differs in number of TEdges.", name),
                   false;
        // Edges are paired by index, so both walks must meet them in the same order. Written as a
        // negation, the test also reports a deviation that is NaN.
        for (size_t i = 0; i < edges.size(); ++i)
            if (!(deviation(*edges[i], *others[i]) <= m_options.edgeTolerance)) return addFace(), false;
        return true;
    }

    /// Of one edge from another, both ways, in space.
    static double deviation(const zq_tedge& a, const zq_tedge& b) {
        const zq_curve* curves[] = {zq_edge_of_te(&a), zq_edge_of_te(&b)};
        if (!curves[0] || !curves[1]) return HUGE_VAL;
        double most = 0;
        // Both ways are needed: a short edge lying on a long one has no deviation from it, but the
        // long one does from the short.
        for (const int side : {0, 1})
            zq_for_ring(curves[side]->first, [&](const zq_spline* piece) {
                constexpr int kSteps = 40;
                // Takes 41 points on each piece, ends included, evenly spread over its parameters
                // rather than its length. The result is the largest deviation among these samples.
                for (int i = 0; i <= kSteps; ++i) {
                    double point[4] = {}, t = 0;
                    zq_eval_bs_0(std::lerp(piece->start(), piece->end(), i / double{kSteps}), piece, point);
                    most = std::max(most, distanceFrom(*curves[1 - side], point, t));
                }
            });
        return most;
    }
    static double distanceFrom(const zq_curve& curve, const double* point, double t) {
        double least = HUGE_VAL;
        zq_for_ring(curve.first, [&](const zq_spline* piece) {
            double nearest[4] = {};
            // A piece for which the search gives no positive result is left out. If that goes for
            // all of them, the distance stays infinite and the edges count as different.
            if (zq_cls_pt_bs(piece, point, &t) <= 0) return;
            zq_eval_bs_0(t, piece, nearest);
            least = std::min(least, distance(Point(point), Point(nearest)));
        });
        return least;
    }

    void compareTrimmed(std::string_view name, const Dag_node* a, const Dag_node* b) {
        const bool haveFaces[] = {DAG_get_first_trim_region(a) != nullptr,
                                  DAG_get_first_trim_region(b) != nullptr};
        if (haveFaces[0] && haveFaces[1]) return (void)compareFaces(name, a, b);
        // The flag doubles as an index to the scene without a face: if a has one, true picks scene
        // 1, which is b; if not, false picks scene 0.
        if (haveFaces[0] != haveFaces[1])
            return add("[DAG (extended surface checks)]: Trimmed surface '{}' contains no face in '{}'.",
                       name, m_scenes[haveFaces[0]].name);
        // Told even where the surfaces turn out equal, since there were no trims to compare.
        add("[DAG (extended surface checks)]: Trimmed surface '{}' contains no face in either scene.", name);
        compareSurfaces(name, a, b);
    }

    static std::vector<const MO_Curve_on_Surface*> curvesOn(const Dag_node* surface) {
        std::vector<const MO_Curve_on_Surface*> curves;
        for (const MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve;
             curve = curve->next)
            if (!MO_cos_is_trim_boundary(curve)) curves.push_back(curve);
        return curves;
    }

    /// Their order doesn't matter, but most are in the same one.
    void compareCurvesOn(std::string_view name, const Dag_node* a, const Dag_node* b) {
        const auto curves = curvesOn(a);
        auto others = curvesOn(b);
        if (curves.size() != others.size())
            return add("[DAG (extended surface checks)] Node '{}' differs in number of Curve on Surface(s).",
                       name);
        size_t next = 0;
        for (const MO_Curve_on_Surface* curve : curves) {
            const auto isSame = [=](const MO_Curve_on_Surface* other) {
                return curve->flags == other->flags &&
                       zq_bs_compare(curve->spline, other->spline, kExact, kExact, kExact) == 0;
            };
            // Entries before from are already matched. The swap brings each match there, so none
            // is used twice: for A, B, C against B, A, C, finding A swaps the first two, and B is
            // then met at once. Equal counts keep from within the list.
            const auto from = others.begin() + static_cast<ptrdiff_t>(next++);
            const auto match = std::find_if(from, others.end(), isSame);
            if (match == others.end())
                return add("[DAG (extended surface checks)] Node '{} differs in curve on surface data.",
                           name);
            std::iter_swap(from, match);
        }
    }

    void compareMeshes(std::string_view name, const Dag_node* a, const Dag_node* b) {
        const MO_Mesh *first = DAG_get_mesh(a), *second = DAG_get_mesh(b);
        if (!first || !second)
            return add(
                "[DAG]: Node '{}' contains an old style Polyset for which no comparison function "
                "is available -- consider the data untested.",
                name);
        if (first->mesh.vertices.size() != second->mesh.vertices.size())
            return add("[DAG] Mesh in Node '{}' differs in vertex count.", name);
        if (first->mesh.triangles.size() != second->mesh.triangles.size())
            return add("[DAG]: Mesh in node '{}' differs in triangle count.", name);
        constexpr double kSamePlace = 0.01;
        // Both meshes are compared in world coordinates, a by way of a copy and b vertex by
        // vertex, so a difference in the transformations above them shows here too.
        const auto original = MO_copy_world_mesh(a);
        const qx::BoxTree tree = qxGeom::meshOctree(*original);
        const qxLinear::AffineMatrix toWorld = MO_true_global_affine(b, true);
        for (size_t i = 0; i < second->mesh.vertices.size(); ++i) {
            const Point vertex = Point(second->mesh.vertices[i].data()) * toWorld;
            qxGeom::MeshCoordinate nearest;
            // Looks for any place on the mesh of a within the distance, not for the vertex of the
            // same number, so another order of vertices makes no difference. It goes one way only,
            // from b to a, and each vertex that is too far off gets a line.
            if (!qxGeom::meshClosestPoint(*original, tree, vertex.data(), kSamePlace, nearest))
                add("[DAG]: Mesh in node '{}' differs in position of vertex {} by more than 0.01 units.",
                    name, i);
        }
    }

    const ComparedScene m_scenes[2];
    const ComparisonOptions m_options;
    std::vector<std::string> m_lines;
};

}  // namespace

// An empty list means that no difference was found under the chosen options.
std::vector<std::string> MO_compare_scenes(const ComparedScene& a, const ComparedScene& b,
                                           const ComparisonOptions& options) {
    return Comparison(a, b, options).run();
}
