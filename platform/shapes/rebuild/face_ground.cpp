/*
 * Lays points onto a ring of faces: each gets the nearest place there, with the face's number, the
 * parameters and the normal. The constructor prepares a search, a region and a domain for each
 * face, and a tree over their boxes. `lay` first follows the surface from the place it was given,
 * and goes through the tree only where that fails. Both ways end in `set`, which evaluates the
 * place anew.
 */
#include "shapes/rebuild/face_ground.h"

#include <algorithm>
#include <cmath>

#include "base/rounding.h"
#include "nurbs/boxes.h"
#include "nurbs/build.h"
#include "nurbs/closest/projection.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/rings.h"

using qxLinear::Normal;
using qxLinear::Point;

FaceGround::FaceGround(const zq_face* ring) {
    zq_for_ring(ring, [&](const zq_face* face) {
        m_faces.push_back({face, nurbs::SurfaceSearch(face->surface), nurbs::Region(face), {}});
        zq_domain(face->surface, m_faces.back().domain);
    });
    m_tree = qx::BoxTree(m_faces.size(), [&](int32_t i) {
        const zq_mmbox* box = zq_box(m_faces[i].face);
        return box ? qx::Box(Point(box->min), Point(box->max)) : qx::Box();
    });
}

/// Not on its border either: there a neighbour may be nearer.
bool FaceGround::Face::holds(double u, double v) const {
    const double marginU = qx::kNothing * (domain[2] - domain[0]),
                 marginV = qx::kNothing * (domain[3] - domain[1]);
    return u > domain[0] + marginU && u < domain[2] - marginU && v > domain[1] + marginV &&
           v < domain[3] - marginV && region.contains(u, v, 0);
}

bool FaceGround::set(GroundPlace& place, int face, double u, double v, Normal& normal) const {
    double point[3], n[3];
    // A place that can't be evaluated leaves the old one as it was. Where only the normal fails,
    // the place has moved already.
    if (zq_eval2_0normal(u, v, m_faces[face].face, point, n) != 0) return false;
    place = {face, u, v, Point(point)};
    return normal.set(n);
}

bool FaceGround::normalAt(const GroundPlace& place, Normal& normal) const {
    GroundPlace same;
    return set(same, place.face, place.u, place.v, normal);
}

bool FaceGround::lay(const Point& point, GroundPlace& place, Normal& normal) const {
    if (place.face >= 0) {
        const Face& face = m_faces[place.face];
        SurfaceFoot foot{place.u, place.v};
        const double reach = std::max(face.domain[2] - face.domain[0], face.domain[3] - face.domain[1]);
        // A foot outside its face sends the search on to all of them. A lone face has no
        // neighbours, so its foot may lie beyond its borders.
        if (MS_project_point_local(face.face->surface, point.data(), reach, qx::kNothing, foot) &&
            (m_faces.size() == 1 || face.holds(foot.u, foot.v)))
            return set(place, place.face, foot.u, foot.v, normal);
    }
    double least2 = HUGE_VAL;
    nurbs::SurfacePoint found;
    const int nearest = m_tree.nearest(point, least2, [&](int32_t i) {
        const Face& face = m_faces[i];
        const nurbs::SurfaceSearch::Accept isInside = [&](double u, double v) {
            return face.region.contains(u, v, 1e-6);
        };
        nurbs::SurfacePoint here, inside;
        // Only what beats the best face so far is of use. 1e300 stands for no limit, as long as
        // there is none.
        const double most = std::isfinite(least2) ? std::sqrt(least2) : 1e300;
        // Where the surface is nearest, the face mostly is, too: edges take far longer.
        if (!face.search.closest(point.data(), here, most)) return HUGE_VAL;
        if (!isInside(here.u, here.v)) {
            // The surface's foot lies where the face is cut away, so the nearest place is on an
            // edge or at another foot inside. The edges go first, as their distance then limits
            // the second search.
            here = {};
            here.distance = most;
            const bool isOnEdge = nurbs::closestOnEdges(*face.face, point.data(), here);
            if (face.search.closest(point.data(), inside, here.distance, nullptr, &isInside))
                here = inside;
            else if (!isOnEdge)
                return HUGE_VAL;
        }
        const double away2 = here.distance * here.distance;
        // The tree tells only the face's number, so the parameters are kept here, and only those
        // of a face that is nearer than the best so far.
        if (away2 < least2) found = here;
        return away2 < least2 ? away2 : HUGE_VAL;
    });
    return nearest >= 0 && set(place, nearest, found.u, found.v, normal);
}
