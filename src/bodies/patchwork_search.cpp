/*
 * Answers where a patchwork is met in the world, by the nearest way from a point or along a ray.
 * Both ways sort patches by a world box first and copy a surface into the world only when its box
 * comes into question. The search object gathers the boxes once and then keeps the surface and
 * trims of a patch from the first question that reaches it, so it must be built anew when the
 * scene changes. The ray keeps nothing between calls and takes surfaces untrimmed.
 */
#include "bodies/patchwork_search.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <queue>

#include "bodies/patchworks.h"
#include "geometry/world_copies.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/region.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "scene/look/display_modes.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"

using qxDMD::MultiSurface;
using qxLinear::Point;

namespace {

/// Where the patches are when the whole appears.
class Appearances {
 public:
    explicit Appearances(const DagNodeInstance& whole) : m_whole(whole), m_toWorld(whole.worldMatrix()) {}

    // Climbs from the patch to the whole, and notes on the way whether the patch or a group
    // between them has a transform of its own. That of the whole doesn't count, as m_toWorld
    // already holds it.
    DagNodeInstance of(Dag_node* patch) {
        m_isAtOrigin = !patch->ownTransform;
        for (const Dag_node* group = DAG_get_parent(patch); group; group = DAG_get_parent(group)) {
            if (group == m_whole.node()) return DagNodeInstance(patch, m_whole.path());
            m_isAtOrigin = m_isAtOrigin && !group->ownTransform;
        }
        // The climb never met the whole, so its matrix says nothing about this patch.
        m_isAtOrigin = false;
        return DagNodeInstance(patch);
    }
    /// Of the last one. Most patches stand where the whole does.
    qxLinear::AffineMatrix toWorld(const DagNodeInstance& patch) const {
        return m_isAtOrigin ? m_toWorld : patch.worldMatrix();
    }

 private:
    // Only a reference, so the instance has to outlive this object.
    const DagNodeInstance& m_whole;
    const qxLinear::AffineMatrix m_toWorld;
    bool m_isAtOrigin = false;
};

/// A box in the world that holds the surface.
struct WorldBox {
    // Starts inside out, so that the first corner replaces both ends. Without a box to read it
    // stays so, which isEmpty() recognises.
    Point min{1e300, 1e300, 1e300}, max{-1e300, -1e300, -1e300};

    WorldBox(const Dag_node* patch, const qxLinear::AffineMatrix& toWorld) {
        const zq_mmbox* own = zq_box(DAG_get_zq_surface(patch));
        if (!own) return;
        for (int corner = 0; corner < 8; ++corner) {
            double place[3];
            // The bits of the number choose the ends: corner 5 is binary 101, so max, min, max.
            // All eight are needed because the matrix may turn the box.
            for (const int i : {0, 1, 2}) place[i] = corner >> i & 1 ? own->max[i] : own->min[i];
            const Point at = Point(place) * toWorld;
            for (const int i : {0, 1, 2}) min[i] = std::min(min[i], at[i]), max[i] = std::max(max[i], at[i]);
        }
    }
    bool isEmpty() const { return min[0] > max[0]; }
    double distanceTo(const Point& point) const {
        double away[3];
        // Zero on axes where the point lies between the ends. For a box from 0 to 2 and a
        // coordinate of 5, the largest of -5, 3 and 0 is 3. Nothing in the box is nearer than the
        // result, and find() stops early on the strength of that.
        for (const int i : {0, 1, 2}) away[i] = std::max({min[i] - point[i], point[i] - max[i], 0.});
        return std::hypot(away[0], away[1], away[2]);
    }
};

}  // namespace

struct MsfClosestPoint::Patch {
    DagNodeInstance instance;
    WorldBox box;
    // From the first time on that somebody comes near
    ZqOwned<zq_surface> surface = nullptr;
    std::unique_ptr<nurbs::SurfaceSearch> search = nullptr;
    ZqOwnedFaces faces = nullptr;
    std::vector<nurbs::Region> insides = {};

    void prepare(Trims trims) {
        surface = MO_copy_world_surface(instance.node(), instance.path());
        if (!surface) return;
        search = std::make_unique<nurbs::SurfaceSearch>(surface.get());
        if (trims == Trims::AreIgnored) return;
        // A copy, because the next line ties the faces to the world surface, and those of the
        // scene must keep their own.
        faces.reset(TR_face_list_copy(DAG_get_first_trim_region(instance.node())));
        TR_setFaceSurface(faces.get(), surface.get());
        zq_for_ring(faces.get(), [&](const zq_face* face) { insides.emplace_back(face); });
    }
    bool holds(double u, double v) const {
        // No regions means that trims are ignored or there are none, so every place counts.
        return insides.empty() || std::ranges::any_of(insides, [=](const nurbs::Region& inside) {
                   return inside.contains(u, v, ZQ_tol_knot);
               });
    }

    /// Nearer than `within`.
    std::optional<MsfPlace> closest(const Point& point, double within) const {
        nurbs::SurfacePoint found;
        if (!search || !search->isUsable() || !search->closest(point.data(), found, within)) return {};
        const auto placeAt = [&](double u, double v) {
            const Point at = nurbs::pointAt(*surface, u, v);
            return MsfPlace{instance, at, u, v, (at - point).length()};
        };
        // If the nearest place on the untrimmed surface is left by the trims, nothing on the patch
        // can be nearer. Otherwise each face has to be asked for its own nearest place.
        if (holds(found.u, found.v)) return placeAt(found.u, found.v);
        std::optional<MsfPlace> best;
        zq_for_ring(faces.get(), [&](const zq_face* face) {
            double uv[2];
            if (!zq_cls_pt_face(face, point.data(), uv)) return;
            MsfPlace its = placeAt(uv[0], uv[1]);
            // The first face has to beat the limit, later ones the best so far.
            if (its.distance < (best ? best->distance : within)) best = std::move(its);
        });
        return best;
    }
};

MsfClosestPoint::MsfClosestPoint(const DagNodeInstance& whole, Trims trims) : m_trims(trims) {
    const MultiSurface* patchwork = MultiSurface::find(whole.node());
    if (!patchwork) return;
    Appearances appearances(whole);
    m_patches.reserve(patchwork->getPatchNodes().size());
    for (Dag_node* patch : patchwork->getPatchNodes()) {
        if (trims == Trims::Count && DAG_is_trimmed_away(patch)) continue;
        const DagNodeInstance instance = appearances.of(patch);
        const WorldBox box(patch, appearances.toWorld(instance));
        if (!box.isEmpty()) m_patches.push_back({instance, box});
    }
}
MsfClosestPoint::~MsfClosestPoint() = default;

std::optional<MsfPlace> MsfClosestPoint::find(const Point& point) {
    // One NaN or infinite coordinate spoils the sum, and distances from there couldn't be put in
    // order.
    if (!std::isfinite(point[0] + point[1] + point[2])) return {};
    using Near = std::pair<double, size_t>;
    std::vector<Near> boxes;
    boxes.reserve(m_patches.size());
    for (size_t i = 0; i < m_patches.size(); ++i) boxes.emplace_back(m_patches[i].box.distanceTo(point), i);
    // The smallest pair is on top: the nearest box, and of equally near ones that of the earlier
    // patch.
    std::priority_queue<Near, std::vector<Near>, std::greater<>> nearest(std::greater<>(), std::move(boxes));

    // Places on a joint lie on both patches.
    const double equal = 1e-12 * (1 + std::hypot(point[0], point[1], point[2]));
    std::optional<MsfPlace> best;
    size_t first = 0;
    for (; !nearest.empty(); nearest.pop()) {
        const auto [distance, i] = nearest.top();
        const double slack = best ? equal : 0;
        const double least = best ? best->distance : std::numeric_limits<double>::max();
        // Boxes come in order of distance, so neither this one nor those after it can hold
        // anything better.
        if (distance > least + slack) break;
        Patch& patch = m_patches[i];
        if (!patch.surface) patch.prepare(m_trims);
        std::optional<MsfPlace> its = patch.closest(point, least + slack);
        // A later patch must be nearer by more than the slack, an earlier one may even be that
        // much farther. From (3, 4, 0) the slack is 6e-12: with the best at 5 on patch 3, patch 1
        // at 5 + 1e-12 takes over, but patch 4 at 5 - 1e-12 doesn't.
        if (!its || (i > first && best && its->distance >= least - slack)) continue;
        best = std::move(its);
        first = i;
    }
    return best;
}

std::vector<MsfPlace> MSF_ray_hits(const DagNodeInstance& whole, const Point& origin,
                                   const qxLinear::Vector& direction) {
    constexpr double kTolerance = 1e-4;
    std::vector<MsfPlace> hits;
    const MultiSurface* patchwork = MultiSurface::find(whole.node());
    if (!patchwork || !(direction.length() > 0)) return hits;
    // Narrows the stretch of the ray that lies between the box's planes, axis by axis. Leaving the
    // tolerance aside, x from 2 to 4 seen from 0 along (2, 0, 0) gives 1 to 2. As it begins at 0,
    // boxes behind the origin are missed.
    const auto meets = [&](const WorldBox& box) {
        double from = 0, to = std::numeric_limits<double>::max();
        for (const int i : {0, 1, 2}) {
            const double low = box.min[i] - kTolerance - origin[i],
                         high = box.max[i] + kTolerance - origin[i];
            // Along such an axis the ray never moves, so the origin itself has to lie between the
            // planes; dividing would fail.
            if (direction[i] == 0) {
                if (low > 0 || high < 0) return false;
                continue;
            }
            from = std::max(from, std::min(low / direction[i], high / direction[i]));
            to = std::min(to, std::max(low / direction[i], high / direction[i]));
        }
        return from <= to;
    };
    Appearances appearances(whole);
    for (Dag_node* patch : patchwork->getPatchNodes()) {
        const DagNodeInstance instance = appearances.of(patch);
        if (DU_is_unselectable(patch) || !meets(WorldBox(patch, appearances.toWorld(instance)))) continue;
        const ZqOwned<zq_surface> surface = MO_copy_world_surface(patch, instance.path());
        std::vector<ZqRayHit> met;
        if (!surface ||
            zq_x_ray_srf_eps(origin.data(), direction.data(), surface.get(), 1, kTolerance, &met) != 0 ||
            met.empty())
            continue;
        const Point at(met.front().point);
        hits.push_back({instance, at, met.front().uv[0], met.front().uv[1], (at - origin).length()});
    }
    // Stable, so that hits at the same distance stay in the order of the patches.
    std::ranges::stable_sort(hits, {}, &MsfPlace::distance);
    return hits;
}
