/*
 * Finds what nodes show, brings tolerances into their own spaces and has the geometry turned into
 * meshes. The public tessellating functions all end in `meshesOf`, which collects requests for the
 * nodes that have something to show, hands them over in one go and puts the answers back beside
 * their nodes. They differ in who does the work, the cores here or servers, and in whether the
 * caller brings the matrices. How fine a mesh gets depends on the greatest stretch of the node's
 * matrix.
 */
#include "geometry/meshes/tessellation.h"

#include <algorithm>
#include <cmath>

#include "base/linear/matrix.h"
#include "geometry/meshes/servers.h"
#include "nurbs/records.h"
#include "scene/flags.h"
#include "scene/layers/layers.h"
#include "scene/look/render_info.h"
#include "scene/node.h"
#include "scene/places/instance.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/surface_curves.h"
#include "scene/walks/walkers.h"
#include "tessellation/tessellation.h"
#include "universe/universe.h"

const zq_ob* MO_shown_geometry(const Spline_surface* record) {
    const zq_ob* geometry = record ? record->geometry : nullptr;
    if (!geometry || (geometry->kind != ZqKind::Surface && geometry->kind != ZqKind::Shell)) return nullptr;
    // Without this a surface whose every part is trimmed off would look like one that has no
    // trims, and be shown whole.
    if (DAG_ss_is_trimmed_away(record)) return nullptr;
    const zq_face* trims = DAG_ss_get_first_trim_region(record);
    return trims ? static_cast<const zq_ob*>(trims) : geometry;
}

const zq_ob* MO_shown_geometry(const Dag_node* node) {
    return node ? MO_shown_geometry(DAG_get_spline_surface(node)) : nullptr;
}

std::vector<DagNodeInstance> MO_shown_appearances(Dag_node* top, bool (*accepts)(const Dag_node* node)) {
    std::vector<DagNodeInstance> found;
    Dag_node* const world = VO_getWorld();
    if (!top && !world) return found;
    for (DagWalker walk(top ? top : DAG_get_next(world), !top); walk.notAtEnd(); walk.next()) {
        const Dag_node* node = walk.current();
        // An invisible group takes everything below it along. A hidden layer further down drops
        // just the node itself, as nodes below it may be on other layers.
        if (DAG_get_disp_invisible(node) || DAG_is_trimmed_away(node))
            walk.prune();
        else if (accepts(node) && LY_layer_effectively_visible_of(DAG_get_layer_id(node)))
            found.emplace_back(walk.path());
    }
    return found;
}

VODTessParams MO_tess_params_in(const Dag_node* node, const VODTessParams& worldParams) {
    return MO_tess_params_in(MO_global_affine(node, true), worldParams);
}

/// What becomes of a length of 1 that lies in the worst direction: the root of the largest eigenvalue of matrix and transpose. A group
/// that is stretched stretches what is turned in it aslant, longer than any axis tells.
static double mostStretch(const qxLinear::AffineMatrix& matrix) {
    // The entries of the matrix times its transpose. It is symmetric, so six products are enough
    // and its eigenvalues are real, which allows the closed form with a cosine below.
    const auto product = [&](int i, int j) { return dot(matrix.axis(i), matrix.axis(j)); };
    const double mean = (product(0, 0) + product(1, 1) + product(2, 2)) / 3;
    const double a = product(0, 0) - mean, b = product(1, 1) - mean, c = product(2, 2) - mean;
    const double d = product(0, 1), e = product(1, 2), f = product(0, 2);
    const double spread = std::sqrt((a * a + b * b + c * c + 2 * (d * d + e * e + f * f)) / 6);
    // All three eigenvalues are the same, as with an even scale of 2: the products are 4, 4, 4,
    // the mean is 4 and the answer 2. Going on would divide by zero.
    if (!(spread > 0)) return std::sqrt(mean);
    const double determinant = a * (b * c - e * e) - d * (d * c - e * f) + f * (d * e - b * f);
    // Rounding can push the quotient a little past 1, where `acos` gives no number. Scales of 1,
    // 1, 3 have products 1, 1, 9: mean 11/3, spread 8/3, quotient 1, angle 0, and the root of 11/3
    // + 16/3 is 3.
    const double turn = std::acos(std::clamp(determinant / (2 * spread * spread * spread), -1.0, 1.0)) / 3;
    return std::sqrt(mean + 2 * spread * std::cos(turn));
}

VODTessParams MO_tess_params_in(const qxLinear::AffineMatrix& toWorld, const VODTessParams& worldParams) {
    const double stretch = mostStretch(toWorld);
    // A node stretched by 4 gets a tolerance of 0.0025 for 0.01 in the world. One that is
    // flattened to a point keeps the world's parameters, as there is nothing to divide by.
    return stretch > 0 ? worldParams.scaledBy(1 / stretch) : worldParams;
}

// Climbs from the node to its parents, with a stack of the places still to be visited. Each
// entry's matrix leads from the node's space to the inside of `at`, without the matrix of `at`
// itself, since every instance of it brings its own. If `top` is never met, both matrices stay as
// they were constructed.
MO_Ways MO_ways_through(const Dag_node* top, const Dag_node* node) {
    struct Open {
        const Dag_node* node;
        qxLinear::AffineMatrix below;
    };
    const qxLinear::AffineMatrix fromTop = MO_true_global_affine(top, true);
    std::vector<Open> open = {{node, {}}};
    MO_Ways ways;
    double most = -1;
    constexpr int kMost = 100'000;  // instances in instances can be more than anybody can count
    // The bound counts visited places, not finished ways. When it is reached, the best of the ways
    // found so far is the answer.
    for (int count = 0; !open.empty() && count < kMost; ++count) {
        const auto [at, below] = open.back();
        open.pop_back();
        const Dag_node* last = at;
        // `top` may be any instance of this place, so the row is searched in both directions:
        // forwards to its last member, then backwards from `at`.
        bool isTop = at == top;
        while (const Dag_node* next = DAG_get_next_instance(last)) last = next, isTop |= last == top;
        for (const Dag_node* each = at; each && !isTop;)
            each = DAG_get_prev_instance(each), isTop = each == top;
        if (!isTop) {
            // The first one comes out first.
            for (const Dag_node* each = last; each; each = DAG_get_prev_instance(each))
                if (const Dag_node* parent = DAG_get_parent(each))
                    open.push_back({parent, below * MO_local_affine(each)});
            continue;
        }
        const qxLinear::AffineMatrix way = below * fromTop;
        // The first way fills both, so `widest` is set even if no stretch is above 0. After that a
        // way has to grow lengths strictly more to replace it.
        if (most < 0) ways = {way, way}, most = 0;
        if (const double stretch = mostStretch(way); stretch > most) ways.widest = way, most = stretch;
    }
    return ways;
}

using Meshes = std::vector<std::unique_ptr<qxGeom::CompactMesh>>;

/// `tessellate` answers the mesh of each request.
template <class Tessellate>
static Meshes meshesOf(std::span<Dag_node* const> nodes, std::span<const qxLinear::AffineMatrix> toWorld,
                       const VODTessParams& worldParams, Tessellate tessellate) {
    // Requests have no gaps, nodes may: for a surface, a curve and a surface, `places` is {0, 2},
    // and the second mesh stays null. The matrices go by the node's index, so there must be one
    // for every node, even for those that are skipped.
    std::vector<qxTess::Request> requests;
    std::vector<size_t> places;
    for (size_t i = 0; i < nodes.size(); ++i)
        if (const zq_ob* geometry = MO_shown_geometry(nodes[i])) {
            requests.push_back({geometry, MO_tess_params_in(toWorld[i], worldParams)});
            places.push_back(i);
        }
    Meshes made = tessellate(requests);
    Meshes meshes(nodes.size());
    // Relies on one answer for each request, in the same order. An answer may be null.
    for (size_t k = 0; k < places.size(); ++k) {
        // The triangles follow the geometry's own normals. The node can have these turned round,
        // and then the mesh has to turn too.
        if (made[k] && DAG_get_surface_orientation(nodes[places[k]])) meshReverse(*made[k]);
        meshes[places[k]] = std::move(made[k]);
    }
    return meshes;
}

static std::vector<qxLinear::AffineMatrix> waysToWorld(std::span<Dag_node* const> nodes) {
    std::vector<qxLinear::AffineMatrix> toWorld;
    for (const Dag_node* node : nodes) toWorld.push_back(MO_global_affine(node, true));
    return toWorld;
}

Meshes MO_tessellate_nodes(std::span<Dag_node* const> nodes, const VODTessParams& worldParams,
                           qxUtil::Progress* progress) {
    return MO_tessellate_nodes(nodes, waysToWorld(nodes), worldParams, progress);
}

Meshes MO_tessellate_nodes(std::span<Dag_node* const> nodes, std::span<const qxLinear::AffineMatrix> toWorld,
                           const VODTessParams& worldParams, qxUtil::Progress* progress) {
    return meshesOf(nodes, toWorld, worldParams, [&](std::span<const qxTess::Request> requests) {
        return qxTess::tessellate(requests, progress);
    });
}

Meshes MO_tessellate_nodes_by_servers(std::span<Dag_node* const> nodes, const VODTessParams& worldParams) {
    return meshesOf(nodes, waysToWorld(nodes), worldParams, [](std::span<const qxTess::Request> requests) {
        return TessDispatcher::instance().tessellate(requests);
    });
}
