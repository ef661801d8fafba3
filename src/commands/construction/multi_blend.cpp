/*
 * Closes an opening with a network of surfaces built from the curves of the picked contacts. `run`
 * hands over the curves, with their surfaces where the blend is to run on, then judges the faces
 * and edges that come back, shows the faces and groups them. Before they are shown, `findStar`
 * looks for the corner shared by the faces of the first opening without four sides.
 */
#include "commands/construction/multi_blend.h"

#include <algorithm>

#include "commands/plain_surfaces.h"
#include "commands/registry.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/networks/curve_network.h"

using qxLinear::Point;

namespace {

const CommandRow row(MultiBlend::kNumber, kPlainCommand, makeCommand<MultiBlend>);

// Tries the four corners of the surface's range. `normal` is overwritten at each, so it belongs to
// `place` only if the result is true.
bool reaches(const zq_surface& surface, const Point& place, double tolerance, qxLinear::Vector* normal) {
    for (const double u : {surface.u.start(), surface.u.end()})
        for (const double v : {surface.v.start(), surface.v.end()}) {
            Point corner;
            zq_eval2_0normal(u, v, &surface, corner.data(), normal->data());
            if (distance(corner, place) <= tolerance) return true;
        }
    return false;
}

}  // namespace

template class CommandOf<MultiBlend>;

/// The corner that all have in common.
void MultiBlend::findStar(const std::vector<const zq_surface*>& around) {
    hasStar = false;
    // Also ends here when all openings have four sides, as `around` is empty then.
    if (around.size() < 3) return;
    for (const bool atEndU : {false, true})
        for (const bool atEndV : {false, true}) {
            const zq_surface& first = *around[0];
            Point corner;
            zq_eval_srf_0(atEndU ? first.u.end() : first.u.start(), atEndV ? first.v.end() : first.v.start(),
                          &first, corner.data());
            qxLinear::Vector normal;
            // Each call overwrites `normal`, so the one kept is that of the last surface in
            // `around`.
            if (!std::ranges::all_of(around, [&](const zq_surface* s) {
                    return reaches(*s, corner, tolerances.gap, &normal);
                }))
                continue;
            hasStar = true, star = corner, starNormal = normal;
            return;
        }
}

int MultiBlend::run() {
    std::vector<NetworkCurve> sides;
    for (const MoContact& contact : contacts) {
        const zq_spline* curve = contact.xyzCurve(true);
        if (!curve) return NoOpening;
        sides.push_back({curve, runsOn && contact.isOnSurface() ? contact.surface(true) : nullptr});
    }
    NetworkOptions options;
    options.gap = tolerances.gap, options.angle = tolerances.angle, options.curvature = tolerances.curvature;
    options.mostSpans = tolerances.mostSpans;
    double missed = 0;
    int open = 0;
    std::vector<NetworkEdge> edges;
    std::vector<NetworkFace> faces = MS_curve_network(sides, options, &missed, &edges, &open);
    if (faces.empty()) return NoOpening;
    const bool isFolded = std::ranges::any_of(faces, &NetworkFace::foldsBack);
    bool isSmooth = std::ranges::none_of(faces, &NetworkFace::hasKink) &&
                    std::ranges::all_of(edges, [&](const NetworkEdge& edge) {
                        return edge.left.gap <= tolerances.gap &&
                               (!edge.isJoint || edge.isCrease || edge.left.angle <= tolerances.angle);
                    });
    for (const NetworkFace& face : faces) {
        // With `&=` the call is made for each face, even after one has failed; `&&` would skip the
        // rest.
        isSmooth &=
            MO_make_plain(face.surface.get(), command()->surfaces, {tolerances.gap, tolerances.angle});
        isSmooth &= face.left.gap <= tolerances.gap && face.left.angle <= tolerances.angle;
    }

    std::vector<const zq_surface*> around;
    const auto divided = std::ranges::find_if(faces, [](const NetworkFace& face) { return face.sides != 4; });
    // An opening with three sides takes three faces in a row. The test for the end comes first, as
    // `divided` can't be read when none was found.
    for (auto face = divided; face != faces.end() && face < divided + divided->sides; ++face)
        around.push_back(face->surface.get());
    findStar(around);
    std::vector<ZqOwned<zq_surface>> made;
    for (NetworkFace& face : faces) made.push_back(std::move(face.surface));
    showAll(surfaces, std::move(made), "blend");
    gather(group, {surfaces.begin(), surfaces.end()}, "multiblend", 1);
    // The gravest finding wins: an open place hides a fold, and a fold hides a kink.
    return missed > 0 || open > 0 ? StaysOpen : isFolded ? FoldsBack : isSmooth ? 0 : NotSmooth;
}
