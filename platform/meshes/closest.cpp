/*
 * Finds the point of a mesh that is closest to a given one. A tree of boxes around the triangles
 * narrows the search, and an exact test against single triangles gives the distances it compares.
 * The winning triangle is then measured once more for the weights of its corners, from which the
 * point itself is made.
 */
#include "meshes/closest.h"

#include <algorithm>
#include <cmath>

#include "base/finite.h"

namespace qxGeom {

qx::BoxTree meshOctree(const CompactMesh& mesh) {
    return {mesh.triangles.size(), [&mesh](int32_t triangle) {
                qx::Box box;
                for (const int32_t corner : mesh.triangles[triangle]) {
                    const Float3& vertex = mesh.vertices[corner];
                    // A triangle with an infinite or NaN corner gets an empty box instead of one
                    // that spoils the boxes around it.
                    if (!qx::areFinite(vertex)) return qx::Box();
                    box.include(qxLinear::Point(vertex.data()));
                }
                return box;
            }};
}

namespace {

double dot(const double* a, const double* b) {
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

}  // namespace

// The first corner is the origin, and b, c and p are relative to it. The weights are for the
// origin, b and c in that order and add up to 1; the distance is squared.
TrianglePlace nearestOnTriangle(const double* b, const double* c, const double* p) {
    const auto placeAt = [&](double s, double t) {
        const double away[] = {p[0] - s * b[0] - t * c[0], p[1] - s * b[1] - t * c[1],
                               p[2] - s * b[2] - t * c[2]};
        return TrianglePlace{{1 - s - t, s, t}, dot(away, away)};
    };
    const double bb = dot(b, b), bc = dot(b, c), cc = dot(c, c), bp = dot(b, p), cp = dot(c, p);
    const double area = bb * cc - bc * bc;
    const double s = cc * bp - bc * cp, t = bb * cp - bc * bp;
    // s and t are still multiplied by `area` here, so the test needs no division, and an area of 0
    // never gets as far as one.
    if (area > 0 && s >= 0 && t >= 0 && s + t <= area) return placeAt(s / area, t / area);
    // Else on one of the sides; triangles without an area have nothing else.
    const auto share = [](double along, double length2) {
        // A side without length counts as its starting point.
        return length2 > 0 ? std::clamp(along / length2, 0.0, 1.0) : 0;
    };
    const double onB = share(bp, bb), onC = share(cp, cc),
                 between = share(cp - bp + bb - bc, bb - 2 * bc + cc);
    const TrianglePlace sides[] = {placeAt(onB, 0), placeAt(0, onC), placeAt(1 - between, between)};
    return *std::ranges::min_element(sides, {}, &TrianglePlace::distance2);
}

bool meshClosestPoint(const CompactMesh& mesh, const qx::BoxTree& octree, const double* point,
                      double maxDistance, MeshCoordinate& nearest) {
    // Turns away NaN as well as negative distances.
    if (!(maxDistance >= 0)) return false;
    const auto placeOn = [&](int32_t triangle) {
        const Triangle& t = mesh.triangles[triangle];
        const Float3& a = mesh.vertices[t[0]];
        double b[3], c[3], p[3];
        for (int k = 0; k < 3; ++k) {
            // Made double before subtracting, so that small triangles far from the origin lose no
            // digits.
            b[k] = double(mesh.vertices[t[1]][k]) - a[k];
            c[k] = double(mesh.vertices[t[2]][k]) - a[k];
            p[k] = point[k] - a[k];
        }
        return nearestOnTriangle(b, c, p);
    };
    // Squared, like the distances from placeOn. The search leaves the best one found in it, hence
    // the root below.
    double best = maxDistance * maxDistance;
    const int32_t found = octree.nearest(qxLinear::Point(point), best,
                                         [&](int32_t triangle) { return placeOn(triangle).distance2; });
    if (found < 0) return false;
    nearest.triangle = found;
    nearest.distance = std::sqrt(best);
    std::ranges::copy(placeOn(found).weights, nearest.weights);
    for (int k = 0; k < 3; ++k) {
        nearest.point[k] = 0;
        for (int corner = 0; corner < 3; ++corner)
            nearest.point[k] += nearest.weights[corner] * mesh.vertices[mesh.triangles[found][corner]][k];
    }
    return true;
}

}  // namespace qxGeom
