/*
 * Samples the common edges of neighbouring faces and keeps the places where the normals on both
 * sides differ by more than `kFolded`. `missedBy` then measures from these places to the nearest
 * of the given surfaces and returns the largest distance. The sampling happens once, in the
 * constructor, so one object can judge several sets of surfaces for the same faces.
 */
#include "modelling/face_folds.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "base/box_tree.h"
#include "modelling/face_layout.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/faces/trim_curve.h"
#include "nurbs/rings.h"

using namespace qxDGA;
using qxLinear::Point;

// Where either normal can't be had, nothing counts as folded. The comparison takes unit normals:
// cos 10° is about 0.985, so 12° (0.978) is a fold and 5° (0.996) isn't.
static bool isFoldedBetween(const zq_face& face, const double* uv, const zq_face& beside, const double* its) {
    double normals[2][3];
    return zq_eval2_normal(uv[0], uv[1], &face, ZQ_AFTER, normals[0]) == 0 &&
           zq_eval2_normal(its[0], its[1], &beside, ZQ_AFTER, normals[1]) == 0 &&
           dot(qxLinear::Vector(normals[0]), qxLinear::Vector(normals[1])) < std::cos(kFolded);
}

FaceFolds::FaceFolds(const zq_face* faces) {
    constexpr int kAlong = 64;
    const auto addEdge = [&](const zq_tedge* edge) {
        const zq_tedge* const twin = edge->twin;
        if (!twin || twin < edge) return;  // once for both
        const nurbs::TrimCurve curve(edge), other(twin);
        if (!curve || !other) return;
        for (int i = 0; i <= kAlong; ++i) {
            double uv[2], its[2];
            Point point, beside;
            if (!curve.at(std::lerp(curve.start(), curve.end(), double(i) / kAlong), uv, point.data()) ||
                !other.at(other.nearest(point.data(), other.start(), other.end()), its, beside.data()) ||
                !isFoldedBetween(*edge->boundary->face, uv, *twin->boundary->face, its))
                continue;
            // Twins may run a little apart: 0.02 between them gives the point halfway, and 0.01
            // from it to either.
            m_places.push_back({point + 0.5 * (beside - point), 0.5 * distance(point, beside)});
        }
    };
    zq_for_ring(faces, [&](const zq_face* face) {
        zq_for_ring(face->outer, [&](const zq_boundary* border) { zq_for_ring(border->first, addEdge); });
    });
}

double FaceFolds::missedBy(std::span<const qxZQ::zqCompactSurface> surfaces) const {
    if (m_places.empty()) return 0;
    const qx::BoxTree tree(surfaces.size(), [&](int32_t i) {
        qx::Box box;
        const qxZQ::zqCompactSurface& surface = surfaces[i];
        // A surface lies in the convex hull of its control points, so their box holds it without
        // any evaluation.
        for (size_t k = 0; k + 3 <= surface.cvs.size(); k += 3) box.include(Point(&surface.cvs[k]));
        return box;
    });
    struct Search {
        ZqOwned<zq_surface> surface;
        nurbs::SurfaceSearch its{surface.get(), nurbs::SurfaceSearch::Use::Once};
    };
    std::vector<std::optional<Search>> searches(surfaces.size());  // few surfaces lie on folds
    double most = 0;
    for (const Place& place : m_places) {
        double least2 = HUGE_VAL;
        tree.nearest(place.middle, least2, [&](int32_t i) {
            if (!searches[i]) searches[i].emplace(ZqOwned<zq_surface>(surfaces[i].toZQ()));
            nurbs::SurfacePoint found;
            // `least2` is squared, and infinite until a first surface is found.
            const double within = std::isfinite(least2) ? std::sqrt(least2) : 1e300;
            const bool isNearer = searches[i]->its.closest(place.middle.data(), found, within);
            return isNearer ? found.distance * found.distance : HUGE_VAL;
        });
        // Half the gap is forgiven: 0.03 from the middle with a gap of 0.01 is a miss of 0.02. A
        // surface nearer than the gap adds nothing, as `most` starts at 0.
        if (std::isfinite(least2)) most = std::max(most, std::sqrt(least2) - place.gap);
    }
    return most;
}
