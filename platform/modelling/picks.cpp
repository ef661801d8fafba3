/*
 * Tests shapes one at a time against a box, a ray or a sphere and gathers what is met. The base
 * drops a curve or surface early if its box, moved by the current matrix, is out of reach, and
 * otherwise hands a copy in world coordinates to the derived pick. Meshes are searched through
 * their tree instead, with a reach test for its boxes. Hits carry the item that is set at that
 * moment and pile up from shape to shape, so item and matrix must be set before the shape they
 * belong to.
 */
#include "modelling/picks.h"

#include <algorithm>
#include <cmath>

#include "modelling/box_search.h"
#include "modelling/trims.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/meeting/patches.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/transform.h"
#include "shapes/faces.h"

namespace qxDGA {

// ---- Shapes, put where they stand

namespace {

template <class Object>
ZqOwned<Object> placed(const Object& object, const qxLinear::AffineMatrix& toWorld) {
    double matrix[4][4];
    toWorld.get(matrix);
    ZqOwned<Object> copy(zq_copy(&object));
    zq_transform(copy.get(), matrix);
    return copy;
}

}  // namespace

bool PickBase::evalCurve(const zq_spline* curve) {
    const zq_mmbox* box = zq_box(curve);
    if (!box || curve->dim != 3 || curve->spans < 1) return false;
    return !reaches(moved(*box, m_toWorld)) || testCurve(*placed(*curve, m_toWorld));
}

// True means that the test could be made, not that something was met. The box comes first, so a
// surface out of reach gives true even where isMeetable would refuse it.
bool PickBase::evalSurface(const zq_surface* surface, zq_face* faces) {
    const zq_mmbox* box = zq_box(surface);
    if (!box) return false;
    if (!reaches(moved(*box, m_toWorld))) return true;
    if (!nurbs::isMeetable(surface)) return false;
    const ZqOwned<zq_surface> there = placed(*surface, m_toWorld);
    // The faces are copied too, since they have to refer to the moved surface while the caller's
    // ring stays on its own.
    const ZqOwnedFaces left(TR_face_list_copy(faces));
    TR_setFaceSurface(left.get(), there.get());
    return testSurface(*there, left.get());
}

bool PickBase::evalMesh(const qxGeom::CompactMesh& mesh, const qx::BoxTree& octree) {
    if (octree.isEmpty()) return false;
    testMesh(PlacedMesh(mesh, octree, m_toWorld));
    return true;
}

// ---- Boxes

BoxPick::BoxPick(const double* corner, const double* opposite) : m_box() {
    for (int c = 0; c < 3; ++c) std::tie(m_box.min[c], m_box.max[c]) = std::minmax(corner[c], opposite[c]);
}

bool BoxPick::reaches(const zq_mmbox& box) const {
    return zq_box_Xover(&m_box, &box, 3, ZQ_tol_dist);
}

bool BoxPick::testCurve(const zq_spline& curve) {
    if (boxMeets(m_box, curve)) m_hits.insert(item());
    return true;
}

bool BoxPick::testSurface(const zq_surface& surface, const zq_face* faces) {
    if (boxMeets(m_box, surface, faces)) m_hits.insert(item());
    return true;
}

void BoxPick::testMesh(const PlacedMesh& mesh) {
    mesh.find([this](const zq_mmbox& box) { return reaches(box); },
              [this](const PlacedTriangle& triangle) {
                  const bool isMet = boxMeets(m_box, triangle);
                  if (isMet) m_hits.insert(item());
                  return isMet;
              });
}

// ---- Rays

RayPick::RayPick(const double* origin, const double* direction) {
    const double length = zq_v_len(direction, 3);
    // With length 1, a parameter along the ray is a distance in the world and can be compared with
    // ZQ_tol_dist.
    for (int c = 0; c < 3; ++c) m_origin[c] = origin[c], m_direction[c] = direction[c] / length;
}

bool RayPick::reaches(const zq_mmbox& box) const {
    return zq_is_box_on_ray(&box, m_origin, m_direction, ZQ_tol_dist);
}

namespace {

/// Where the ray runs along a surface, it may reach what is left of it later than the surface, or come out of a hole.
bool findEntry(const double* origin, const double* direction, const ZqRayHit& overlap,
               const zq_surface& surface, const Trims& trims, double* point) {
    const auto isLeftAt = [&](double t) {
        double uv[2];
        zq_V_ApbB(origin, t, direction, point, 3);
        return zq_cls_pt_srf(&surface, point, uv) && trims.leave(uv[0], uv[1]);
    };
    constexpr int kSteps = 256;
    const double step = (overlap.end - overlap.t) / kSteps;
    // Samples the overlap from its start and narrows down the first one that is left. For an
    // overlap from 2 to 4.56 the step is 0.01: if sample 3 is the first, the edge is sought
    // between 2.02 and 2.03.
    for (int i = 0; i <= kSteps; ++i) {
        double left = overlap.t + i * step, cut = left - step;
        if (!isLeftAt(left)) continue;
        while (i > 0 && left - cut > ZQ_tol_dist) {
            const double middle = 0.5 * (cut + left);
            // Far along the ray, neighbouring doubles can lie further apart than the tolerance;
            // then no middle remains and the halving has to end.
            if (middle <= cut || middle >= left) break;
            (isLeftAt(middle) ? left : cut) = middle;
        }
        // Asked again for its side effect: the last middle tried may have been on the cut side,
        // and point must belong to left.
        return isLeftAt(left);
    }
    return false;
}

}  // namespace

bool RayPick::testSurface(const zq_surface& surface, const zq_face* faces) {
    std::vector<ZqRayHit> places;
    if (zq_x_ray_srf_eps(m_origin, m_direction, &surface, 1, ZQ_tol_dist, &places) != 0) return false;
    if (places.empty()) return true;
    const Trims trims(faces);
    for (const ZqRayHit& place : places) {
        double point[3];
        if (trims.leave(place.uv[0], place.uv[1]))
            add(place.point);
        else if (place.overlap && findEntry(m_origin, m_direction, place, surface, trims, point))
            add(point);
    }
    return true;
}

namespace {

/// How far along the ray a triangle is met; negative when it isn't, and when it is seen edge-on.
double distanceAlong(const nurbs::Vector3& origin, const nurbs::Vector3& direction,
                     const PlacedTriangle& triangle) {
    using namespace nurbs;
    constexpr double kRounding = 1e-9;  // rays don't slip through between two triangles
    const Vector3 b = triangle[1] - triangle[0], c = triangle[2] - triangle[0], from = origin - triangle[0];
    const Vector3 normal = cross(b, c), turned = cross(from, direction);
    const double slope = -dot(direction, normal);
    // Measured against the normal, so the size of the triangle doesn't matter. One without area
    // has a zero normal and ends here too, before the division.
    if (std::abs(slope) <= 1e-12 * length(normal)) return -1;
    // Shares of b and c at the place that is met. For corners (0,0,0), (1,0,0), (0,1,0) and a ray
    // from (0.25,0.5,2) along (0,0,-1), slope is 1, inB 0.25, inC 0.5 and the distance 2. From the
    // other side slope is negative, and the signs cancel out.
    const double inB = dot(c, turned) / slope, inC = -dot(b, turned) / slope;
    if (inB < -kRounding || inC < -kRounding || inB + inC > 1 + kRounding) return -1;
    return dot(from, normal) / slope;
}

}  // namespace

void RayPick::testMesh(const PlacedMesh& mesh) {
    using namespace nurbs;
    const Vector3 origin = {m_origin[0], m_origin[1], m_origin[2]},
                  direction = {m_direction[0], m_direction[1], m_direction[2]};
    std::vector<double> distances;
    mesh.find([this](const zq_mmbox& box) { return reaches(box); },
              [&](const PlacedTriangle& triangle) {
                  const double distance = distanceAlong(origin, direction, triangle);
                  if (distance >= 0) distances.push_back(distance);
                  return false;
              });
    // The tree yields triangles in its own order, but hits are promised in that of the ray.
    std::ranges::sort(distances);
    double last = -HUGE_VAL;
    for (const double distance : distances) {
        // Compared with the previous distance, not with the last hit: 1, 1 + 0.8 and 1 + 1.6
        // tolerances give a single hit, at 1.
        if (distance - last > ZQ_tol_dist) add((origin + distance * direction).data());
        last = distance;  // triangles that meet there have one place
    }
}

// ---- Spheres

SpherePick::SpherePick(const double* centre, double radius) : m_radius(radius) {
    std::copy_n(centre, 3, m_centre);
}

bool SpherePick::reaches(const zq_mmbox& box) const {
    double away[3];
    // Per axis, how far the centre is outside the box, 0 within. For a box from (0,0,0) to (2,2,2)
    // and a centre at (5,6,1) that is 3, 4 and 0, so a radius of 5 reaches it.
    for (int c = 0; c < 3; ++c) away[c] = std::max({box.min[c] - m_centre[c], m_centre[c] - box.max[c], 0.0});
    return zq_v_len(away, 3) <= m_radius + ZQ_tol_dist;
}

void SpherePick::addNearest(const double* point) {
    const double distance = zq_v_dist(point, m_centre, 3);
    if (distance <= m_radius + ZQ_tol_dist)
        m_hits.push_back({item(), {point[0], point[1], point[2]}, distance});
}

bool SpherePick::testCurve(const zq_spline& curve) {
    double t, point[3];
    if (!zq_cls_pt_bs(&curve, m_centre, &t) || zq_eval_bs_0(t, &curve, point) != 0) return false;
    addNearest(point);
    return true;
}

bool SpherePick::testSurface(const zq_surface& surface, const zq_face* faces) {
    const nurbs::SurfaceSearch search(&surface, nurbs::SurfaceSearch::Use::Once);
    if (!search.isUsable()) return false;
    nurbs::SurfacePoint nearest;
    // The limit is a little wider than that of addNearest, which decides. If the whole surface is
    // out of reach, so is what trims leave of it.
    if (!search.closest(m_centre, nearest, m_radius + 2 * ZQ_tol_dist)) return true;
    double point[3];
    zq_eval_srf_0(nearest.u, nearest.v, &surface, point);
    if (Trims(faces).leave(nearest.u, nearest.v)) return addNearest(point), true;

    // The nearest place was cut away, so the nearest of each face is compared instead. Faces that
    // fail are passed over, and if none succeeds, nothing is added.
    double least = HUGE_VAL;
    zq_for_ring(faces, [&](const zq_face* face) {
        double uv[2], its[3];
        if (!zq_cls_pt_face(face, m_centre, uv) || zq_eval_srf_0(uv[0], uv[1], &surface, its) != 0) return;
        if (zq_v_dist(its, m_centre, 3) >= least) return;
        least = zq_v_dist(its, m_centre, 3);
        std::copy_n(its, 3, point);
    });
    if (least < HUGE_VAL) addNearest(point);
    return true;
}

void SpherePick::testMesh(const PlacedMesh& mesh) {
    using namespace nurbs;
    const Vector3 centre = {m_centre[0], m_centre[1], m_centre[2]};
    double least = m_radius + ZQ_tol_dist;
    Vector3 point;
    bool isMet = false;
    // The sphere shrinks to the best distance so far: once a triangle is found at 3, boxes further
    // off than that and the tolerance are skipped.
    mesh.find([&](const zq_mmbox& box) { return SpherePick(m_centre, least).reaches(box); },
              [&](const PlacedTriangle& triangle) {
                  const Vector3 b = triangle[1] - triangle[0], c = triangle[2] - triangle[0],
                                from = centre - triangle[0];
                  const qxGeom::TrianglePlace place =
                      qxGeom::nearestOnTriangle(b.data(), c.data(), from.data());
                  const double distance = std::sqrt(place.distance2);
                  // Written as a negation so that a distance that is not a number is turned down
                  // as well.
                  if (!(distance <= least)) return false;
                  least = distance, isMet = true;
                  point = triangle[0] + place.weights[1] * b + place.weights[2] * c;
                  return false;
              });
    if (isMet) addNearest(point.data());
}

}  // namespace qxDGA
