// What random programs do with surfaces: they draw on them, trim them, and take them apart. Undo takes most of it back, and the rest
// ends the history.
#include <algorithm>
#include <cmath>
#include <list>

#include "program.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoStitchExt.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoUniverseExt.h"

namespace {

/// Within the surface's domain, at an edge now and then.
std::array<double, 2> placeOn(Program& p, const VoSurface& surface) {
    // The order is least u, least v, greatest u, greatest v, so c and c + 2 are the two ends of
    // one direction. The unit square stands in if domain() leaves the array as it is.
    double d[4] = {0, 0, 1, 1};
    VoSurfaceExt::domain(&surface, d);
    // Steps of a twentieth, with both ends included: a draw of 0 gives the start and 20 the end.
    // For a domain from 0 to 4, a draw of 5 gives 1.
    const auto between = [&](int c) {
        return std::lerp(d[c], d[c + 2], 0.05 * static_cast<double>(p.below(21)));
    };
    return {between(0), between(1)};
}

// Goes up to three curves along from the first and stays on the last if there are fewer: with two
// curves, a draw of 3 gives the second. Null if nothing is drawn on the surface. The next curve is
// fetched before reset() deletes the wrapper it was reached from.
std::unique_ptr<VoCurveOnSurface> anyDrawn(Program& p, const VoSurface& surface) {
    std::unique_ptr<VoCurveOnSurface> curve(surface.firstCurveOnSurface());
    for (size_t i = p.below(4); curve && i; --i)
        if (VoCurveOnSurface* next = curve->nextCurveOnSurface()) curve.reset(next);
    return curve;
}

// The action is a template argument, so each onAny<...> is a plain function that fits the table.
// The lambdas can't capture anything for this to work. The surface's wrapper is deleted once act
// returns, so an action mustn't hold on to the reference.
template <void (*act)(Program&, VoSurface&)>
void onAny(Program& p) {
    if (const std::unique_ptr<VoSurface> surface = p.anySurface()) act(p, *surface);
}

}  // namespace

// Entries in onAny work on the geometry of a surface, the bare lambdas on nodes.
const std::vector<Program::Action> Program::cuts = {
    // ---- Drawing
    onAny<[](Program& p, VoSurface& surface) {
        const double down[] = {0, 0, -1};
        // Draws of 1 and 2 project along the direction, 0 along the normal.
        if (const VoCurveNode* curve = p.any(&VoObject::asCurveNodePtr))
            p.below(3) ? surface.project(curve, down, p.below(2)) : surface.projectNormal(curve, p.below(2));
    }>,
    onAny<[](Program& p, VoSurface& surface) {
        // The other surface is drawn afresh, so it may turn out to be the same one.
        if (const auto other = p.anySurface()) surface.intersect(other.get(), p.below(2));
    }>,
    onAny<[](Program& p, VoSurface& surface) {
        const auto curve = anyDrawn(p, surface);
        if (!curve) return;
        double P[4];
        switch (p.below(4)) {
            case 0:
                return void(curve->reverse());
            case 1:
                // The point is read first because only two of its four numbers are replaced; on
                // failure P holds nothing worth writing back.
                if (curve->controlPoint(0, P) != kSuccess) return;
                // The array from placeOn() is a temporary, but it lasts until the copy is done.
                std::copy_n(placeOn(p, surface).begin(), 2, P);
                return void(curve->setControlPoint(0, P));
            case 2:
                // The wrapper in curve is deleted when the action ends, so the program is given
                // one of its own.
                return p.keepPart(curve->copyWrapper());
            default:
                curve->deleteObject();
        }
    }>,

    // ---- Trimming
    onAny<[](Program& p, VoSurface& surface) {
        // One point, so the addresses of u and v serve as arrays of length one.
        const auto [u, v] = placeOn(p, surface);
        surface.trim(1, &u, &v, p.below(2));
    }>,
    onAny<[](Program& p, VoSurface& surface) {
        const auto curve = anyDrawn(p, surface);
        const VoCurveOnSurface* curves[] = {curve.get()};
        if (curve) surface.trim(1, curves, p.below(2));
    }>,
    onAny<[](Program& p, VoSurface& surface) {
        // Each pass asks for the first curve again, as the former first one is gone. With three
        // curves, three passes delete and the fourth finds none. The bound ends the loop in any
        // case.
        for (int i = 0; i < 20; ++i) {  // whoever deletes what it is trimmed along gets all of it back
            const std::unique_ptr<VoCurveOnSurface> curve(surface.firstCurveOnSurface());
            if (!curve || curve->deleteObject() != kSuccess) return;
        }
    }>,

    // ---- Taking apart
    onAny<[](Program& p, VoSurface& surface) { VoSurfaceExt::extractRegions(&surface); }>,
    onAny<[](Program& p, VoSurface& surface) {
        // One draw settles both the direction and which coordinate of the place is used, so that a
        // v value is not taken for a cut in u: 0 goes with direction 1 and u, 1 with direction 2
        // and v.
        const size_t along = p.below(2);
        if (const std::unique_ptr<VoSurface> rest{
                VoSurfaceExt::divide(&surface, 1 + int(along), placeOn(p, surface)[along])})
            p.show(*rest);
    }>,
    onAny<[](Program& p, VoSurface& surface) {
        const size_t along = p.below(2);
        surface.insert(placeOn(p, surface)[along], along ? VoSurface::kV : VoSurface::kU);
    }>,
    [](Program& p) {
        if (VoDagNode* node = p.any(&VoObject::asSurfaceNodePtr))
            VoDagNodeExt::detachMultiKnots(node, p.below(2), 0.01);
    },
    [](Program& p) {
        VoDagNode *one = p.any(&VoObject::asSurfaceNodePtr), *other = p.any(&VoObject::asSurfaceNodePtr);
        // Both draws come from the same nodes, so they can coincide; stitching needs two.
        if (!one || !other || one == other) return;
        std::list<VoDagNode*> nodes{one, other}, made;
        VoStitchExt::stitchDagList(nodes, p.below(2), p.below(2), p.below(2), false, 0.01, made);
        // The nodes handed in may be listed among the results, and the program has those already;
        // only new ones are kept.
        for (VoDagNode* node : made)
            if (node != one && node != other) p.keep(node);
    },
    [](Program& p) {
        // True for one draw in three, so most of the flags are usually off.
        const auto may = [&] { return p.below(3) == 0; };
        VoUniverseExt::cleanupGeometryModel(p.below(2) ? p.anyNode() : nullptr, may(), may(), may(), may(),
                                            may(), may(), may(), false, may(), may(), may());
    },
    [](Program& p) { VoDagNodeExt::deleteHistory(p.anyNode()); },
};
