/*
 * Finds the place of a curve, surface, shell face or curve on a surface that is nearest to a given
 * place, and makes or moves points there. The search runs on copies in world space, which View may
 * flatten along a direction; the parameters found are then used on the original shape. Creating a
 * point, moving one and the measure's follow() share the same search helpers. The measure keeps
 * its two ends from follow(), and its readers settle it before they look at them.
 */
#include "display/measures/closest_points.h"

#include <algorithm>
#include <cmath>

#include "base/report.h"
#include "display/entities/curve_points.h"
#include "display/entities/shape_points.h"
#include "display/entities/surface_points.h"
#include "geometry/transforms.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/edits.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "system/user_messages.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// By its parameters. Curves have the first one.
struct Place {
    double u = 0, v = 0;
    int face = 1;  ///< of a shell
};

/// Lays things into the plane through the origin that the direction looks at.
class View {
 public:
    // The matrix is the identity less the share along the direction. For (0, 0, 2) the entry
    // [2][2] is 1 - 4 / 4 = 0, so (3, 4, 5) is seen at (3, 4, 0). Without a direction, or with one
    // of length 0, it stays the identity and lay() leaves things alone.
    explicit View(const std::optional<Vector>& along) {
        const double length = along ? along->length() : 0;
        m_isFlat = length > 0;
        for (int i = 0; i < 4; ++i)
            for (int j = 0; j < 4; ++j) {
                m_matrix[i][j] = i == j;
                if (m_isFlat && i < 3 && j < 3)
                    m_matrix[i][j] -= (*along)[i] * (*along)[j] / (length * length);
            }
    }
    Point operator()(const Point& place) const {
        Point seen;
        for (int i = 0; i < 3; ++i)
            for (int k = 0; k < 3; ++k) seen[i] += place[k] * m_matrix[k][i];
        return seen;
    }
    void lay(zq_spline* spline) const {
        if (m_isFlat && spline) MO_transform_zq_spline(m_matrix, spline);
    }
    void lay(zq_surface* surface) const {
        if (m_isFlat && surface) MO_transform_zq_surface(m_matrix, surface);
    }
    void lay(zq_face* face) const {
        if (!m_isFlat) return;
        lay(face->surface);
        MO_transform_face_list_curves(m_matrix, face, true);
    }

 private:
    bool m_isFlat;
    double m_matrix[4][4];
};

// Takes the copy over, since laying it flat changes it for good. A linear map moves the control
// points but not the parameters, so u holds for the original curve as well.
std::optional<Place> nearestOnCurve(ZqOwned<zq_spline> curve, const Point& place, const View& view) {
    Place found;
    view.lay(curve.get());
    if (!zq_cls_pt_bs(curve.get(), view(place).data(), &found.u)) return std::nullopt;
    return found;
}

std::optional<Place> nearestOnSurface(const DagNodeInstance& on, const Point& place, const View& view) {
    const Dag_node* node = on.node();
    const Point seen = view(place);
    double uv[2];
    // Without a trim region the node is searched as one whole surface, unless trims have taken all
    // of it; face then stays 1.
    if (!DAG_get_first_trim_region(node)) {
        const ZqOwned<zq_surface> surface = MO_copy_world_surface(node, on.path());
        view.lay(surface.get());
        if (DAG_is_trimmed_away(node) || !zq_cls_pt_srf(surface.get(), seen.data(), uv)) return std::nullopt;
        return Place{.u = uv[0], .v = uv[1]};
    }
    std::optional<Place> nearest;
    double least2 = HUGE_VAL;
    // Goes on until there is no face with the next number. A face without a result is passed over,
    // and the others still count.
    for (int n = 0; const ZqOwnedFaces face = MO_copy_world_face(node, n, on.path()); ++n) {
        view.lay(face.get());
        Point found;
        if (!zq_cls_pt_face(face.get(), seen.data(), uv) ||
            zq_eval_srf_0(uv[0], uv[1], face->surface, found.data()) != 0)
            continue;
        // Distances are compared as seen through the view. On a tie the earlier face stays. Faces
        // count from 0 here and from 1 in Place, so n = 2 gives face 3.
        if (const double away2 = (found - seen).length2(); away2 < least2)
            least2 = away2, nearest = Place{uv[0], uv[1], n + 1};
    }
    return nearest;
}

/// The curve in space has the parameters of that on the surface.
std::optional<Place> nearestOnCurveOnSurface(const MO_Curve_on_Surface* curve, const Dag_path* path,
                                             const Point& place, const View& view) {
    const ZqOwned<zq_curve> drawn = MO_copy_world_curve_on_surface(curve, path);
    if (!drawn || !drawn->first) return std::nullopt;
    zq_spline* piece = drawn->first;
    // The pieces form a ring: the first one is laid before the test, as being back at it is what
    // ends the walk.
    do view.lay(piece);
    while ((piece = piece->next) != drawn->first);
    Place found;
    if (!zq_cls_pt_crv(drawn.get(), view(place).data(), &found.u)) return std::nullopt;
    // The point is made on the curve in parameters, so u is held within its range: where that ends
    // at 2, a result of 2.001 becomes 2.
    found.u = std::clamp(found.u, curve->spline->start(), curve->spline->end());
    return found;
}

// Templated nodes are refused here for every use: no point is made on them or moved along them,
// and a measure to them finds no place.
bool canHaveOne(const Dag_node* node) {
    return node && !DAG_get_templated(node) &&
           (DAG_get_zq_spline(node) || DAG_get_zq_surface(node) || DAG_get_shell_first_face(node));
}

std::optional<Place> nearestOn(const DagNodeInstance& on, const Point& place, const View& view) {
    if (!canHaveOne(on.node())) return std::nullopt;
    return DAG_get_zq_spline(on.node())
               ? nearestOnCurve(MO_copy_world_spline(on.node(), on.path()), place, view)
               : nearestOnSurface(on, place, view);
}

// The place has to come from a search on the same node. A curve reads just u from it, a surface v
// and the face too.
std::unique_ptr<VO_Displayable> pointAt(const DagNodeInstance& on, const Place& place) {
    return DAG_get_zq_spline(on.node())
               ? DISP_create_curve_point(on.node(), place.u, 1, on.path())
               : DISP_create_surface_point(on.node(), place.u, place.v, place.face, on.path());
}

}  // namespace

std::unique_ptr<VO_Displayable> DISP_create_point_on(const qxDMD::PickItem& item, const Point& place,
                                                     const std::optional<Vector>& along) {
    const DagNodeInstance on = item.instance();
    if (!on.isValid()) return nullptr;
    const View view(along);
    std::unique_ptr<VO_Displayable> point;
    // Asked for first, since the other branch would search the node as a whole instead of the
    // picked curve. Where this search fails, the other one isn't tried.
    if (MO_Curve_on_Surface* curve = item.asCurveOnSurface()) {
        if (const auto nearest =
                canHaveOne(on.node()) ? nearestOnCurveOnSurface(curve, on.path(), place, view) : std::nullopt)
            point = DISP_create_cos_point(curve, nearest->u, on.path());
    } else if (const auto nearest = nearestOn(on, place, view)) {
        point = pointAt(on, *nearest);
    }
    if (!point) api_prompt_printf("Invalid object selected.");
    return point;
}

bool DISP_move_point_towards(VO_Displayable* point, const Point& place, const std::optional<Vector>& along) {
    if (!point || !canHaveOne(point->node)) return false;
    const View view(along);
    const DagNodeInstance on = DISP_ground_instance(point);
    switch (point->kind()) {
        case DISP_CURVE_POINT: {
            // The point may lie on any of the node's curves, so its own is fetched by number. That
            // copy is in the node's space and has to be brought into the world, where the place is
            // given.
            ZqOwned<zq_spline> curve(zq_copy(DAG_get_spline_n(point->node, DISP_curve_point_number(point))));
            double matrix[4][4];
            on.worldMatrixArray(matrix);
            if (curve) MO_transform_zq_spline(matrix, curve.get());
            const auto nearest = nearestOnCurve(std::move(curve), place, view);
            // Nothing is set where the point is at the nearest place already; that still counts as
            // success.
            if (nearest && nearest->u != DISP_curve_point_parameter(point))
                DISP_curve_point_set_parameter(point, nearest->u);
            return nearest.has_value();
        }
        case DISP_COS_POINT: {
            const auto nearest = nearestOnCurveOnSurface(point->curve, on.path(), place, view);
            if (nearest && nearest->u != DISP_curve_point_parameter(point))
                DISP_curve_point_set_parameter(point, nearest->u);
            return nearest.has_value();
        }
        case DISP_SURFACE_POINT: {
            const auto nearest = nearestOnSurface(on, place, view);
            const bool isOnShell = DAG_get_type(point->node) == DAG_SHELL;
            double u = 0, v = 0;
            DISP_surface_point_uv(point, &u, &v);
            // Parameters belong to one face, so a change of face hands over the number together
            // with u and v.
            if (nearest && isOnShell && nearest->face != DISP_surface_point_face_number(point))
                DISP_surface_point_move_to_face(point, nearest->face, nearest->u, nearest->v);
            else if (nearest && (nearest->u != u || nearest->v != v))
                DISP_surface_point_set_uv(point, nearest->u, nearest->v);
            return nearest.has_value();
        }
        default:
            return false;
    }
}

// ---- The measure

bool DISP_ClosestPoint::isSupported() const {
    return node && supports.size() == 1 && support(0) && DISP_is_point(support(0)->kind());
}

void DISP_ClosestPoint::follow() {
    // Both ends are dropped first, so an early return leaves the measure without a place. They are
    // also set together, which is why way() needs to test just one of them.
    m_from.reset(), m_to.reset();
    Point from, to;
    if (!isSupported() || !support(0)->position(from.data())) return;
    // A direction of 0 arrives in View as a given one, and its length test turns that into a
    // search by true distance.
    const auto nearest = nearestOn(DagNodeInstance(node), from, View(direction));
    // A passing point on the original node turns the parameters into a place. The searched copy
    // can't give it, as it may have been laid flat.
    if (!nearest || !pointAt(DagNodeInstance(node), *nearest)->position(to.data())) return;
    m_from = from, m_to = to;
}

bool DISP_ClosestPoint::position(double point[3]) const {
    DISP_settle(this);
    if (m_to) std::copy_n(m_to->data(), 3, point);
    return m_to.has_value();
}
bool DISP_ClosestPoint::way(Vector& way) const {
    DISP_settle(this);
    if (m_to) way = *m_to - *m_from;
    return m_to.has_value();
}

std::unique_ptr<DISP_ClosestPoint> DISP_create_closest_point(VO_Displayable* point, Dag_node* shape,
                                                             bool isTrue,
                                                             const std::optional<Vector>& along) {
    Point place;
    if (!point || !DISP_is_point(point->kind()) || !point->position(place.data()) || !canHaveOne(shape)) {
        rptError("Cannot create a closest point measure with those points!\n");
        return nullptr;
    }
    // Unlike the failure above, a missing direction is not reported.
    if (!isTrue && !along) return nullptr;
    auto measure = std::make_unique<DISP_ClosestPoint>();
    measure->node = shape, measure->supports = {{point}};
    measure->isTrue = isTrue, measure->direction = along.value_or(Vector());
    measure->offset.show(30, place);
    return measure;
}
