/*
 * Works out boxes for lights, clusters and subdivision cages. Lights get a fixed box by type,
 * except for spots, whose box follows the cone towards the target. For a cluster, joinMembers and
 * joinBranch call each other to gather vertices in world space, and MO_cluster_box then brings the
 * result into the cluster's own space. A cage is simply joined vertex by vertex.
 */
#include "scene/places/shown_boxes.h"

#include <cmath>

#include "base/linear.h"
#include "bodies/subdiv.h"
#include "nurbs/records.h"
#include "scene/asks.h"
#include "scene/item_kinds.h"
#include "scene/node.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/viewing/lights.h"
#include "shading/lights.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

void join(MO_Box& box, const Point& p) {
    // A point goes in as a box whose two corners coincide.
    box.join({{p[0], p[1], p[2]}, {p[0], p[1], p[2]}});
}

/// Around the cone that is drawn: its tip, and the rim on the way to what the light looks at.
MO_Box spotBox(const Dag_node* light, const AR_SpotLight& spot) {
    constexpr int kShowsSpread = 1, kShowsPenumbra = 2;
    constexpr double kWidest = 89, kShareOfWay = 0.75;
    const Dag_node* target = DAG_get_light_handles(light).view;
    // Without a drawn cone or a target, a spot gets the same small box as the default light.
    if (!(spot.displayBits & kShowsSpread) || !target) return {{-0.1, -0.1, -0.1}, {0.1, 0.1, 0.1}};
    // The spread is the full opening of the cone, and the radius needs half of it. A negative
    // penumbra doesn't narrow the result.
    double angle = spot.spread / 2;
    if (spot.displayBits & kShowsPenumbra) angle += std::max(spot.penumbra, 0.F);
    // The target's origin, taken to the world and then into the light's space, is the way from the
    // light to it.
    const Vector way =
        Point() * MO_true_global_affine(target, true) * MO_true_inverse_global_affine(light, true) - Point();
    // The rim lies at three quarters of the way. With a length of 4 and a spread of 90 degrees,
    // the radius is 4 * 0.75 * tan 45 = 3. The angle stops at 89 because the tangent grows without
    // bound towards 90.
    const double length = way.length(),
                 radius = length * kShareOfWay * std::tan(qxLinear::toRadians(std::min(angle, kWidest)));
    MO_Box box;
    // With the target on the light itself there is no direction, and the test on length keeps the
    // loop from dividing by 0.
    for (int i = 0; i < 3 && length > 0; ++i) {
        // The rim is a circle across the way and reaches radius * sqrt(1 - share²) along an axis.
        // For a way of (0, 0, -4) and radius 3, that is 3 in x and y and 0 in z, so the box runs
        // from (-3, -3, -3) to (3, 3, 0). The inner max catches a share that rounding has put just
        // above 1, and the outer min and max with 0 keep the tip inside.
        const double share = way[i] / length, middle = kShareOfWay * way[i],
                     reach = radius * std::sqrt(std::max(0., 1 - share * share));
        box.min[i] = std::min(0., middle - reach);
        box.max[i] = std::max(0., middle + reach);
    }
    return box;
}

}  // namespace

MO_Box MO_light_box(const Dag_node* node) {
    const AR_LightInfo* light = DAG_get_light(node);
    const AR_LightLook* look = light ? light->look : nullptr;
    // A node without a light, or a light without a look, is treated as a point light.
    switch (look ? look->type : AR_LightType::Point) {
        case AR_LightType::Spot:
            return spotBox(node, look->spot);
        case AR_LightType::Area:
            return {{0, 0, -0.1}, {2, 1, 0.1}};
        case AR_LightType::Linear:
            return {{0, -0.1, -0.1}, {2, 0.1, 0.1}};
        case AR_LightType::Volume:
            return {{-1, -1, -1}, {1, 1, 1}};
        default:
            return {{-0.1, -0.1, -0.1}, {0.1, 0.1, 0.1}};
    }
}

namespace {

void joinVertex(MO_Box& box, const double* cv, double weight, const AffineMatrix& place) {
    // The weight is divided out before the matrix is applied, as the matrix expects a plain point.
    join(box, Point(cv[0] / weight, cv[1] / weight, cv[2] / weight) * place);
}
template <class Shape>
void joinShape(MO_Box& box, const Shape& shape, const AffineMatrix& place) {
    const size_t stride = size_t(shape.stride());
    // An incomplete vertex at the end is left out: 10 numbers with a stride of 4 give the vertices
    // at 0 and 4.
    for (size_t i = 0; i + stride <= shape.cvs.size(); i += stride)
        joinVertex(box, &shape.cvs[i], shape.weightOf(&shape.cvs[i]), place);
}

// Declared ahead because clusters can hold branches with further clusters in them.
void joinMembers(MO_Box& box, const Dag_node* cluster);

void joinBranch(MO_Box& box, Dag_node* top) {
    DAG_for_each_below(top, [&](const Dag_node* node) {
        // The return ends the work for this node only. A cluster below the top adds the vertices
        // that it moves.
        if (DAG_get_type(node) == DAG_CLUSTER) return joinMembers(box, node);
        if (!DAG_get_spline_surface(node)) return;
        const AffineMatrix place = MO_true_global_affine(node, true);
        // A node can hold a chain of these. Geometry that is neither a spline nor a surface adds
        // nothing.
        for (const Spline_surface* each = DAG_get_spline_surface(node); each; each = each->next) {
            const ZqKind kind = each->geometry ? each->geometry->kind : ZqKind{};
            if (kind == ZqKind::Spline)
                joinShape(box, static_cast<const zq_spline&>(*each->geometry), place);
            else if (kind == ZqKind::Surface)
                joinShape(box, static_cast<const zq_surface&>(*each->geometry), place);
        }
    });
}

void joinMembers(MO_Box& box, const Dag_node* cluster) {
    for (const DAG_ClusterMember& member : sceneAsks.membersOfCluster(cluster)) {
        if (member.kind == ITEM_NODE) {
            for (void* node : member.items) joinBranch(box, static_cast<Dag_node*>(node));
            continue;
        }
        // All vertices of one member belong to the same node and share its matrix.
        const AffineMatrix place = MO_true_global_affine(member.node, true);
        for (const void* item : member.items) {
            int i = 0, j = 0;
            if (member.kind == ITEM_CURVE_CV) {
                const auto* vertex = static_cast<const zq_cnode*>(item);
                // A vertex that has no index on its curve is skipped, and so is one without a
                // place on its surface below.
                if ((i = zq_cv_index(vertex)) < 0) continue;
                joinVertex(box, vertex->spline->cv(i), vertex->spline->weight(i), place);
            } else if (member.kind == ITEM_SURFACE_CV) {
                const auto* vertex = static_cast<const zq_snode*>(item);
                if (!zq_cv_place(vertex, i, j)) continue;
                const double* cv = vertex->surface->cv(i, j);
                joinVertex(box, cv, vertex->surface->weightOf(cv), place);
            }
        }
    }
}

}  // namespace

std::optional<MO_Box> MO_cluster_box(const Dag_node* cluster) {
    MO_Box inWorld = MO_Box::empty();
    joinMembers(inWorld, cluster);
    // Has to come before the corners are taken, since an empty box has none that mean anything.
    if (inWorld.isEmpty()) return {};
    const AffineMatrix toOwn = MO_true_inverse_global_affine(cluster, true);
    MO_Box box = MO_Box::empty();
    // The bits of i choose the side for each axis: i = 5 asks for corner(4) in x, corner(0) in y
    // and corner(1) in z. All eight are needed, because any of them can be outermost after a turn.
    // The box can come out larger than the vertices themselves need.
    for (int i = 0; i < 8; ++i)
        join(box,
             Point(inWorld.corner(i & 4)[0], inWorld.corner(i & 2)[1], inWorld.corner(i & 1)[2]) * toOwn);
    return box;
}

std::optional<MO_Box> MO_cage_box(const Dag_node* group) {
    const qxDMD::Subdiv* body = qxDMD::Subdiv::get(group);
    if (!body) return {};
    MO_Box box = MO_Box::empty();
    const qxDMD::Subdiv::Cage& cage = body->getControlCage();
    cage.eachVertex(
        [&](int32_t v) { join(box, Point(cage.vertex(v)[0], cage.vertex(v)[1], cage.vertex(v)[2])); });
    return box;
}
