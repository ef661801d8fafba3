/*
 * Gathers the curves and faces for a model check and readies them for reading. First the scene is
 * walked, from the picked nodes or from the world; each shape is copied into world space, and
 * damaged ones are dropped with a message. Only then are the copies spread over the cores, where
 * missing outer boundaries are built and edges are cut at corners and measured. That second step
 * works on the copies, each task on its own shape, so nothing may be added once it has begun.
 */
#include "checks/checked_shapes.h"

#include <unordered_set>

#include "base/finite.h"
#include "base/os/tasks.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/measure.h"
#include "nurbs/curves/queries.h"
#include "nurbs/faces/drawn_edge.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_forms.h"
#include "picking/pick_lists.h"
#include "scene/look/display_modes.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/walks/walkers.h"
#include "system/user_messages.h"
#include "universe/universe.h"

std::string McheckShape::title() const {
    return topology < 0 ? name : std::to_string(topology) + ": " + name;
}

namespace {

// Collected before any edge is cut: a walk still under way could meet the new parts, and the
// numbers would no longer be those of the node's own edges.
std::vector<zq_tedge*> edgesOf(const zq_face& face) {
    std::vector<zq_tedge*> edges;
    zq_for_face_edges(&face, [&](zq_tedge* edge) { edges.push_back(edge); });
    return edges;
}

/// Closed curves that a surface was trimmed with are one edge, whatever their shape. Neighbours meet a side of it.
std::vector<zq_tedge*> cutAtCorners(zq_tedge* edge) {
    std::vector<zq_tedge*> parts{edge};
    if (!edge->pedge || !edge->pedge->first) return parts;
    // Directions that differ by more than about 14 degrees make a corner.
    constexpr double kCorner = 0.97;  // cosine
    std::vector<double> corners;
    zq_for_ring(edge->pedge->first, [&](const zq_spline* piece) {
        const std::vector<double> kinks = nurbs::kinks(piece, kCorner);
        corners.insert(corners.end(), kinks.begin(), kinks.end());
    });
    // Each cut is made in the last part, the one behind the cut before, so the corners must come
    // in the order of the edge. A cut that yields nothing leaves that part whole for the next
    // corner.
    for (const double corner : corners)
        if (zq_tedge* behind = zq_te_divide(parts.back(), corner)) parts.push_back(behind);
    return parts;
}

class Collection {
 public:
    explicit Collection(const McheckSettings& settings) : m_settings(settings) {}

    /// Of instances below the top the first one alone: they hold the same.
    void addAll(Dag_node* top, bool withSiblings) {
        // Instances are skipped only after a step, so the top itself is taken even where it is a
        // later instance, as a picked one may be.
        for (DagWalker walk(top, withSiblings); walk.notAtEnd(); walk.next(), walk.skipNonFirstInstances())
            add(walk.currentInstance());
    }

    std::vector<McheckShape> take() {
        constexpr double kDrawn = 2e-7;
        qxUtil::parallelFor(m_shapes.size(), 4, [&](size_t i) {
            McheckShape& shape = m_shapes[i];
            zq_face* face = shape.face.get();
            if (!face) {
                zq_get_form_bs(shape.spline.get());
                return;
            }
            zq_set_formuv(face->surface);
            if (!face->outer && (face->outer = zq_bld_srf_bnd(face->surface, 1))) face->outer->face = face;
            const std::vector<zq_tedge*> edges = edgesOf(*face);
            for (size_t number = 0; number < edges.size(); ++number)
                for (const zq_tedge* edge : cutAtCorners(edges[number])) {
                    // Parts of one edge share its number: an edge cut at two corners gives three
                    // entries numbered alike. Without a curve the length stays 0, and the entry is
                    // dropped below.
                    McheckEdge drawn{edge, static_cast<int>(number),
                                     nurbs::splineOf(nurbs::DrawnEdge(*edge, kDrawn))};
                    if (drawn.curve) drawn.length = zq_len_bs(drawn.curve.get(), kDrawn);
                    if (drawn.length > ZQ_tol_dist) shape.edges.push_back(std::move(drawn));
                }
            zq_face_join_seams(face, ZQ_tol_dist10);
        });
        return std::move(m_shapes);
    }

 private:
    void add(const DagNodeInstance& instance) {
        Dag_node* const node = instance.node();
        if (m_settings.scope == McheckSettings::Scope::Visible && !DU_is_selectable(node)) return;
        const uint32_t type = DAG_get_type(node);
        if (type == DAG_CURVE && m_settings.curves) {
            McheckShape& shape = start(instance, DAG_CURVE);
            shape.spline = MO_copy_world_spline(node, instance.path());
            const zq_spline* spline = shape.spline.get();
            keepIf(spline && zq_check(spline) == 0 && qx::areFinite(spline->cvs));
        }
        const bool isSurface =
            type == DAG_SURFACE || type == DAG_SURFACE_WITH_CURVES || type == DAG_SURFACE_TRIMMED;
        if (!isSurface || !m_settings.surfaces || DAG_is_trimmed_away(node)) return;
        std::vector<zq_face*> faces;
        MO_copy_world_faces(instance, faces);
        std::vector<ZqOwnedFaces> owned(faces.begin(), faces.end());
        const bool isTrimmed = DAG_get_first_trim_region(node) != nullptr;
        for (size_t i = 0; i < owned.size(); ++i) {
            McheckShape& shape = start(instance, isTrimmed ? DAG_SURFACE_TRIMMED : DAG_SURFACE);
            // Counted before damaged regions are left out, so the numbers that remain may have
            // gaps.
            shape.region = static_cast<int>(i);
            shape.face = std::move(owned[i]);
            shape.isFlipped = shape.face->flipNormal != 0;
            // The flip is remembered and taken off the copy, so that every face is handed on in
            // the same state, whichever side users see.
            shape.face->flipNormal = 0;
            const zq_surface* surface = shape.face->surface;
            keepIf(surface && zq_check(surface) == 0 && qx::areFinite(surface->cvs));
        }
    }

    McheckShape& start(const DagNodeInstance& instance, int type) {
        McheckShape& shape = m_shapes.emplace_back();
        shape.at = instance;
        shape.type = type;
        shape.name = instance.node()->name;
        if (instance.symmetrySide() == 2) shape.name += "[Symmetric]";
        return shape;
    }
    // Judges the shape that `start` has just appended, and takes it off again if it is damaged. No
    // other may be started in between, and a reference to a dropped one ends here.
    void keepIf(bool isSound) {
        if (isSound) return;
        api_prompt_printf("Check Model: %s is damaged and can't be checked.\n", m_shapes.back().name.c_str());
        m_shapes.pop_back();
    }

    const McheckSettings& m_settings;
    std::vector<McheckShape> m_shapes;
};

}  // namespace

std::vector<McheckShape> mcheckCollect(const McheckSettings& settings) {
    Collection all(settings);
    if (settings.scope == McheckSettings::Scope::Active) {
        // What lies in a picked group and is picked itself, too, is one thing.
        const std::vector<Dag_node*> nodes = PK_active_nodes();
        const std::unordered_set<const Dag_node*> picked(nodes.begin(), nodes.end());
        // Asks all ancestors, not the parent alone. With a group and a curve deep inside it both
        // picked, the walk below the group meets the curve; starting from it again would list it
        // twice.
        const auto liesInPicked = [&](const Dag_node* node) {
            while ((node = DAG_get_parent(node)))
                if (picked.contains(node)) return true;
            return false;
        };
        for (Dag_node* node : nodes)
            if (!liesInPicked(node)) all.addAll(node, false);
    } else if (Dag_node* world = VO_getWorld()) {
        all.addAll(world, true);
    }
    return all.take();
}
