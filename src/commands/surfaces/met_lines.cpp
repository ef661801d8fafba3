/*
 * Finds where two sets of surfaces meet and hands each surface the stretches that lie within the
 * other one's face. `MO_meet_surfaces` intersects pairs whose boxes come near, clips the curves to
 * the cutting faces, drops those that just touch an edge, and stores the rest with the side behind
 * the cutter and the cutter's number. Pairs that lie in each other go to `flush` instead. A
 * stretch is cut out by the same parameters on both curves, and the code relies on that.
 */
#include "commands/surfaces/met_lines.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "commands/surfaces/met_surfaces.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/places.h"
#include "shapes/regions/insides.h"
#include "shapes/regions/project.h"
#include "shapes/regions/uv_clip.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// How far one of them lies above the other beside a place that both have. Nothing where one of them ends there.
std::optional<double> heightBeside(const zq_surface& a, const zq_surface& b, const Point& place,
                                   const Vector& aside) {
    double inA[2], inB[2];
    if (zq_cls_pt_srf(&a, (place + aside).data(), inA) != 1) return std::nullopt;
    const Point onA = nurbs::pointAt(a, inA[0], inA[1]);
    if (zq_cls_pt_srf(&b, onA.data(), inB) != 1) return std::nullopt;
    const Point onB = nurbs::pointAt(b, inB[0], inB[1]);
    // An end shows as a closest point that isn't where it should be. With `aside` 2 long, `near`
    // is 1: if `a` ends at the place, the closest point falls back to the place itself, 0 away,
    // and there is no height.
    const double near = aside.length() / 2;
    if (distance(place, onA) < near || distance(onA, onB) > near) return std::nullopt;
    return dot(onA - onB, nurbs::normalAt(b, inB[0], inB[1]));
}

/// All along it both have one tangent plane, and each stays on one side of the other. Planes that cross at a small angle don't. The stretch
/// has the same parameters on both.
bool doOnlyTouch(const zq_surface& a, const zq_spline& onA, const zq_surface& b, const zq_spline& onB,
                 const CurveStretch& stretch, double tolerance) {
    // The cross product of two unit normals is as long as the sine of their angle, so `kSlant`
    // allows about 0.57 degrees. `kStep` is how much further along the stretch the next point lies
    // that gives its direction.
    constexpr double kSlant = 0.01, kStep = 0.01;
    const double aside = MO_look_aside(b, tolerance), flat = 0.01 * tolerance;
    for (const double share : {0.1, 0.5, 0.9}) {
        const double t = std::lerp(stretch.from, stretch.to, share);
        const Point inA = nurbs::pointAt(onA, t), inB = nurbs::pointAt(onB, t);
        const Vector normal = nurbs::normalAt(a, inA[0], inA[1]);
        if (cross(normal, nurbs::normalAt(b, inB[0], inB[1])).length() > kSlant) return false;
        const Point next = nurbs::pointAt(onA, std::lerp(stretch.from, stretch.to, share + kStep)),
                    place = nurbs::pointAt(a, inA[0], inA[1]);
        Vector left = cross(normal, nurbs::pointAt(a, next[0], next[1]) - place);
        // No direction where the step has no length in space; this place is passed over.
        if (!left.normalize()) continue;
        const auto onLeft = heightBeside(a, b, place, aside * left),
                   onRight = heightBeside(a, b, place, -aside * left);
        // One side above and the other below by more than `flat` means that they cross, however
        // small the angle. With a tolerance of 0.01, `flat` is 0.0001. A side where one of them
        // ends has no height and can't speak against touching.
        if (onLeft && onRight && std::min(*onLeft, *onRight) < -flat && std::max(*onLeft, *onRight) > flat)
            return false;
    }
    return true;
}

}  // namespace

bool MO_meet_surfaces(std::vector<MetSurface>& below, std::vector<MetSurface>& above,
                      const MeetingOptions& options, FlushPairs& flush) {
    const auto addPart = [&](const CurveStretch& part, const zq_spline& curve, MetSurface& surface,
                             const std::vector<MetSurface>& others, MetSurface& other,
                             const zq_spline& onOther) {
        ZqOwned<zq_spline> its(zq_bs_trim(part.from, part.to, &curve));
        if (!its) return;  // no more than a point of it lies within the face
        const bool doTouch =
            doOnlyTouch(*surface.its.surface, curve, *other.its.surface, onOther, part, options.tolerance);
        // Reversed only after the touching test, which goes by the parameters of the curve as it
        // came, and before the side is asked for, which has to fit the curve as it is stored.
        if (options.areTurned) zq_bs_dir_rev(its.get());
        const CosInside inside =
            MO_side_behind(*other.its.surface, other.isTurned, *surface.its.surface, *its);
        // The cutter is stored as its position in `others`, so `other` has to be an element of
        // that very vector.
        surface.lines.push_back(
            {{std::move(its), inside, other.its.surface.get()}, size_t(&other - others.data()), doTouch});
        if (!doTouch) MO_note_normals(other, onOther, part);
    };
    const double tolerance = options.tolerance;
    // A face that ends on the other surface meets it all along that edge: a spoke that was cut off at its hub, and its copies.
    // Both curves are fitted, and maybe not by one tolerance.
    const double beside = 10 * tolerance;
    bool areAllMet = true;
    for (MetSurface& a : below)
        for (MetSurface& b : above) {
            const zq_surface &onto = *a.its.surface, &cutter = *b.its.surface;
            zq_mmbox reach = *zq_box(&onto);
            for (const int axis : {0, 1, 2}) reach.min[axis] -= tolerance, reach.max[axis] += tolerance;
            if (a.its.node == b.its.node || !zq_box_box_meet(&reach, zq_box(&cutter), 3)) continue;
            UvCurves onA, onB;
            bool lieTogether = false;
            // A pair that lies in each other is noted as flush, and the result stays true only if
            // walls outline what both share. Any other failure makes it false, but the remaining
            // pairs are still met.
            if (!MO_intersect_surfaces(onto, cutter, tolerance, onA, onB, &lieTogether)) {
                areAllMet = areAllMet && lieTogether && options.haveWalls;
                if (lieTogether) flush.emplace_back(&a - below.data(), &b - above.data());
                continue;
            }
            for (size_t i = 0; i < onA.size(); ++i) {
                const zq_spline &its = *onA[i].spline, &others = *onB[i].spline;
                // `inB` holds the stretches within the cutter's face, and these become lines on
                // `a`. `inA` is the reverse for `b`, wanted when both get lines or `b` is a copy.
                std::vector<CurveStretch> inA, inB;
                if (!b.cutsNothing())
                    inB = MO_meeting_within_faces(nullptr, its, b.cutting(), others, beside);
                if ((options.isOnBoth || b.isCopy()) && b.its.node && !a.cutsNothing())
                    inA = MO_meeting_within_faces(a.cutting(), its, nullptr, others, beside);
                const auto onlyTouches = [&](const auto& parts, const zq_spline& line, const MetSurface& on) {
                    return options.areBodies && !parts.empty() &&
                           std::ranges::all_of(parts, [&](const CurveStretch& part) {
                               return MO_only_touches_edge(line, part, on, tolerance);
                           });
                };
                // If all stretches within one of the faces just touch an edge, the curve is
                // dropped for both surfaces. One stretch that does more keeps them.
                if (onlyTouches(inA, its, a) || onlyTouches(inB, others, b)) continue;
                for (const CurveStretch& part : inB) addPart(part, its, a, above, b, others);
                for (const CurveStretch& part : inA) addPart(part, others, b, below, a, its);
            }
        }
    return areAllMet;
}
