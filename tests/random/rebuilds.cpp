// What random programs do to the numbers of shapes: degrees, spans, knots and weights, of curves, surfaces and all that lies on these.
#include <cmath>
#include <list>

#include "program.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoCurveExt.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoCurveOnSurfaceExt.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoShell.h"
#include "vorel/VoShellExt.h"
#include "vorel/VoShellNode.h"
#include "vorel/VoSurfaceCV.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoTrimBoundary.h"
#include "vorel/VoTrimBoundaryExt.h"
#include "vorel/VoTrimCurve.h"
#include "vorel/VoTrimCurveExt.h"
#include "vorel/VoTrimRegion.h"
#include "vorel/VoTrimRegionExt.h"

namespace {

constexpr double kTolerance = 0.01;

template <class Part, size_t count>
void changeInOneWay(Program& p, Part* part, VoStatusCode (*const (&ways)[count])(Part*)) {
    ways[p.below(count)](part);
}
template <class Part, size_t count>
void changeInOneWay(Program& p, Part* part, VoStatusCode (*const (&ways)[count])(Part*, double)) {
    ways[p.below(count)](part, kTolerance);
}

int upTo(Program& p, int most) {
    return static_cast<int>(p.below(most + 1));
}
/// Within a range, at an end now and then.
double between(Program& p, double from, double to) {
    return std::lerp(from, to, 0.05 * static_cast<double>(p.below(21)));
}

/// Curves and edges of trims are rebuilt in the same ways.
template <class Ext, class Line>
void rebuildLine(Program& p, Line* line) {
    static constexpr VoStatusCode (*ways[])(Line*) = {
        Ext::reverse,
        Ext::verifyCurve,
        Ext::fixCloseCVs,
        Ext::periodicToNonPeriodic,
        Ext::setEndKnotsForPeriodicBSpline,
        Ext::removeAllMultipleknots,
        Ext::removeMultipleKnotsHigherThanDegree,
        Ext::removeRedundantKnots,
        Ext::bSplineToBezierSpans,
        Ext::bSplineToBezierChordLength,
    };
    static constexpr VoStatusCode (*waysWithin[])(Line*, double) = {
        Ext::removeHighMultiplicityKnots, Ext::removeRedundantKnotsTol, Ext::bSplineToBezierArcLength};
    const int degree = upTo(p, 7), spans = upTo(p, 6);
    switch (p.below(12)) {
        case 0:
            return void(Ext::isCurveCorrect(line, true, kTolerance));
        case 1:
            return void(Ext::setForm(line, static_cast<curveFormType>(p.below(3))));
        case 2:
            return void(Ext::fixNegativeWeights(line, p.below(2)));
        case 3:
            return void(Ext::cleanMultipleCVsSoE(line, upTo(p, 1), 0.1));
        case 4:
            return void(Ext::raiseDegree(line, degree));
        case 5:
            return void(Ext::reparameterizeKnotVector(line, 0, p.number()));
        case 6:
            return void(Ext::curvatureRebuild(line, degree, spans, kTolerance, upTo(p, 1), upTo(p, 1)));
        case 7:
            return void(Ext::uniformRebuild(line, degree, spans));
        case 8:
            return void(Ext::uniformParameterizationRebuild(line, degree, 1, upTo(p, 1), spans));
        case 9:
            return changeInOneWay(p, line, waysWithin);
        default:
            changeInOneWay(p, line, ways);
    }
}

/// So are surfaces and regions of trimmed ones.
template <class Ext, class Sheet>
void rebuildSheet(Program& p, Sheet* sheet) {
    static constexpr VoStatusCode (*ways[])(Sheet*) = {
        Ext::bSplineToBezierPatches,
        Ext::removeMultipleKnotsHigherThanDegree,
        Ext::fixDecreasingKnots,
        Ext::verifySurface,
        Ext::verifyEndKnots,
        Ext::periodicToNonPeriodic,
        Ext::periodicToOpenU,
        Ext::periodicToOpenV,
        Ext::reparameterizeChordLength,
        Ext::dividePeriodic,
    };
    const int directions = 1 + upTo(p, 2), degree = upTo(p, 4), spans = upTo(p, 5);
    switch (p.below(14)) {
        case 0:
            return void(Ext::removeAllMultipleknots(sheet, directions));
        case 1:
            return void(Ext::removeRedundantKnots(sheet, directions, kTolerance));
        case 2:
            return void(Ext::setForm(sheet, static_cast<curveFormType>(p.below(3)), 1 + upTo(p, 1)));
        case 3:
            return void(Ext::raiseDegree(sheet, 1 + upTo(p, 1), degree + 1));
        case 4:
            return void(Ext::fixNegativeWeights(sheet, p.below(2)));
        case 5:
            return void(Ext::rebuildNonRational(sheet, degree, degree, 0.1, spans, spans));
        case 6:
            return void(Ext::convertToUniformNonRational(sheet, degree, degree, spans, spans, directions));
        case 7:
            return void(Ext::uniformParameterizationRebuild(sheet, spans, spans, degree, degree, directions,
                                                            p.below(2)));
        case 8:
            return void(Ext::reparameterizeUKnotVector(sheet, p.number(), p.number()));
        case 9:
            return void(Ext::reparameterizeArcLength(sheet, kTolerance));
        default:
            changeInOneWay(p, sheet, ways);
    }
}

std::unique_ptr<VoCurveOnSurface> anyDrawn(Program& p) {
    const std::unique_ptr<VoSurface> surface = p.anySurface();
    return std::unique_ptr<VoCurveOnSurface>(surface ? surface->firstCurveOnSurface() : nullptr);
}

}  // namespace

const std::vector<Program::Action> Program::rebuilds = {
    // ---- Curves
    [](Program& p) {
        if (const auto curve = p.anyCurve()) rebuildLine<VoCurveExt>(p, curve.get());
    },
    [](Program& p) {
        const auto curve = p.anyCurve();
        double range[2];
        if (!curve || VoCurveExt::domain(curve.get(), range) != kSuccess) return;
        const double t = between(p, range[0], range[1]);
        if (p.below(2)) return void(VoCurveExt::trim(curve.get(), t, range[p.below(2)], p.below(2)));
        if (const std::unique_ptr<VoCurve> rest{VoCurveExt::divide(curve.get(), t)}) p.show(*rest);
    },
    [](Program& p) {
        const auto curve = p.anyCurve();
        const std::unique_ptr<VoCurveCV> vertex(curve ? curve->getCV(upTo(p, 5)) : nullptr);
        if (vertex) vertex->setMultiplicity(1 + upTo(p, 2));
    },

    // ---- Surfaces
    [](Program& p) {
        if (const auto surface = p.anySurface()) rebuildSheet<VoSurfaceExt>(p, surface.get());
    },
    [](Program& p) {
        static constexpr VoStatusCode (*ways[])(VoSurface*) = {
            VoSurfaceExt::verifyPeriodic,
            VoSurfaceExt::normalizeParameters,
            VoSurfaceExt::reverseDirectionU,
            VoSurfaceExt::reverseDirectionV,
            VoSurfaceExt::convertEdgesToNonRational,
            VoSurfaceExt::addKnotsToEdgesAtSurfaceIsoParms,
            VoSurfaceExt::splitDoublePoles,
            VoSurfaceExt::dividePeriodic2,
            VoSurfaceExt::shrinkToBoundary,
        };
        static constexpr VoStatusCode (*waysWithin[])(VoSurface*, double) = {
            VoSurfaceExt::setSrfForm, VoSurfaceExt::splitClosedBasis, VoSurfaceExt::removeHandles,
            VoSurfaceExt::removeMicroPatches};
        if (const auto surface = p.anySurface())
            p.below(2) ? changeInOneWay(p, surface.get(), ways)
                       : changeInOneWay(p, surface.get(), waysWithin);
    },
    [](Program& p) {
        const auto surface = p.anySurface();
        std::vector<double> knots(surface ? std::max(surface->realuNumberOfKnots(), 0) : 0);
        if (knots.empty() || surface->realuKnotVector(knots.data()) != kSuccess) return;
        for (double& knot : knots) knot = 3 * knot - 1;
        if (p.below(2)) knots[knots.size() / 2] += 0.1 * p.number();  // they may fall then
        surface->setRealuKnotVector(knots.data());
    },
    [](Program& p) {
        const auto surface = p.anySurface();
        if (!surface) return;
        if (p.below(2)) return void(surface->unpileEndKnots(upTo(p, 15)));
        if (const std::unique_ptr<VoSurfaceCV> vertex{surface->getCV(upTo(p, 3), upTo(p, 3))})
            vertex->setMultiplicity(1 + upTo(p, 2), 1 + upTo(p, 2));
    },

    // ---- What lies on them
    [](Program& p) {
        const auto curve = anyDrawn(p);
        if (!curve) return;
        double point[] = {0, 0, 0}, axis[] = {0, 0, 1};
        // These make a new curve, which lies nowhere and is the program's own.
        const auto deleteLoose = [&] {
            if (!std::unique_ptr<VoSurface>(curve->surface())) curve->deleteObject();
        };
        switch (p.below(6)) {
            case 0:
                VoCurveOnSurfaceExt::reOrient(curve.get());
                return deleteLoose();
            case 1:
                return void(
                    VoCurveOnSurfaceExt::trim(curve.get(), between(p, 0, 1), between(p, 0, 1), p.below(2)));
            case 2:
                return void(VoCurveOnSurfaceExt::rotate(curve.get(), point, axis, p.number()));
            case 3:
                return VoCurveOnSurfaceExt::deleteConstructionHistory(curve.get());
            case 4: {
                const auto line = p.anyCurve();
                const VoCurve* lines[] = {line.get()};
                if (line) VoCurveOnSurfaceExt::createCONSFromWorldSpaceCurves(curve.get(), 1, lines);
                return deleteLoose();
            }
            default:
                if (const std::unique_ptr<VoSurface> wall{
                        VoSurfaceExt::createSurfaceOfLinearExtrusion(axis, 2, curve.get())})
                    p.show(*wall);
        }
    },
    [](Program& p) {
        const VoTrimBoundary* boundary = p.anyPart(&VoObject::asTrimBoundaryPtr);
        const std::unique_ptr<VoTrimCurve> edge(boundary ? boundary->firstCurve() : nullptr);
        if (!edge) return;
        double range[2];
        if (p.below(4)) return rebuildLine<VoTrimCurveExt, const VoTrimCurve>(p, edge.get());
        if (p.below(2)) return void(VoTrimBoundaryExt::reverseBoundary(boundary, upTo(p, 1)));
        if (VoTrimCurveExt::domain(edge.get(), range) == kSuccess)
            VoTrimCurveExt::divide(edge.get(), between(p, range[0], range[1]));
    },
    [](Program& p) {
        if (const VoTrimRegion* region = p.anyPart(&VoObject::asTrimRegionPtr))
            rebuildSheet<VoTrimRegionExt>(p, region);
    },
    [](Program& p) {
        const VoTrimRegion* region = p.anyPart(&VoObject::asTrimRegionPtr);
        if (!region) return;
        double d[4] = {};
        VoTrimRegionExt::domain(region, d);
        const int direction = upTo(p, 1);
        switch (p.below(8)) {
            case 0:
                return void(VoTrimRegionExt::shrink(region, p.below(2)));
            case 1:
                return void(VoTrimRegionExt::shrinkAndReparameterize(region, p.below(2)));
            case 2:
                return void(VoTrimRegionExt::cleanup(region));
            case 3:
                return void(VoTrimRegionExt::divide(region, 1 + direction,
                                                    between(p, d[direction], d[direction + 2])));
            case 4:
                return void(VoTrimRegionExt::divideSingleBoundaries(region));
            case 5:
                return void(VoTrimRegionExt::reparameterize(region, direction, kTolerance));
            case 6:
                return void(VoTrimRegionExt::rationalToNonRational(region, 0.1));
            default:
                if (const std::unique_ptr<VoSurface> part{p.below(2)
                                                              ? VoTrimRegionExt::getShrunkSurface(region)
                                                              : VoTrimRegionExt::getSurface(region)})
                    p.show(*part);
        }
    },

    // ---- Bodies, and breaks in whatever there is
    [](Program& p) {
        static constexpr VoStatusCode (*ways[])(VoShell*) = {
            VoShellExt::cleanup, VoShellExt::normalizeParameters,
            VoShellExt::addKnotsToEdgesAtSurfaceIsoParms, VoShellExt::convertEdgesToNonRational};
        static constexpr VoStatusCode (*waysWithin[])(VoShell*, double) = {VoShellExt::removeHandles,
                                                                           VoShellExt::removeMicroPatches};
        const auto* node = p.any(&VoObject::asShellNodePtr);
        const std::unique_ptr<VoShell> shell(node ? node->shell() : nullptr);
        if (!shell) return;
        switch (p.below(6)) {
            case 0:
                return void(VoShellExt::splitShell(shell.get()));
            case 1:
                return void(VoShellExt::splitClosedBasis(shell.get(), upTo(p, 1), kTolerance));
            case 2:
                return void(VoShellExt::splitDoublePoles(shell.get(), upTo(p, 1)));
            case 3:
                return changeInOneWay(p, shell.get(), waysWithin);
            default:
                changeInOneWay(p, shell.get(), ways);
        }
    },
    [](Program& p) {
        VoDagNodeExt::checkContinuityBreaksAndDetach(p.anyNode(), 0, 5, 1, 0.1, kTolerance, true, 1,
                                                     p.below(2), 0.1, p.below(2), 0.5, true);
    },
};
