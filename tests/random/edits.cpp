// What random programs do that undo takes back.
#include <algorithm>
#include <cmath>

#include "api/core/friend.h"
#include "commands/editors/align.h"
#include "program.h"
#include "scene/shapes/geometry.h"
#include "vorel/VoArcAttributes.h"
#include "vorel/VoBlendCurve.h"
#include "vorel/VoBlendPoint.h"
#include "vorel/VoCluster.h"
#include "vorel/VoClusterNode.h"
#include "vorel/VoCurveCV.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoGroupNode.h"
#include "vorel/VoLayer.h"
#include "vorel/VoLineAttributes.h"
#include "vorel/VoMeshNode.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoPolysetNode.h"
#include "vorel/VoSurfaceCV.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoTM.h"
#include "vorel/VoTesselate.h"
#include "vorel/VoUniverse.h"

namespace {

// Views the points as the rows of four doubles that the library takes, without copying. The result
// is good only as long as the vector is: a temporary passed in the same call lasts until that call
// returns.
const double (*rows(const std::vector<std::array<double, 4>>& points))[4] {
    return reinterpret_cast<const double(*)[4]>(points.data());
}

/// One of the curve's, an end now and then, or a little outside.
double parameter(Program& p, const VoCurve& curve) {
    // At least one element, so that front() and back() exist even for a curve without knots; the
    // parameter is then 0.
    std::vector<double> knots(std::max(curve.numberOfKnots(), 1));
    curve.knotVector(knots.data());
    // Tenths of the range from 0 to 1.1. With knots from 0 to 4, a draw of 5 gives 2, 10 gives the
    // end, and 11 gives 4.4, just outside.
    return std::lerp(knots.front(), knots.back(), 0.1 * static_cast<double>(p.below(12)));
}

/// After operations that don't, so that what depends on the node is the same as after an undo.
void bringUpdates(VoDagNode& node) {
    // Writes back the translation just read: the node stays where it is, and only the act of
    // setting it counts. Call it last, after the changes that others should see.
    double x, y, z;
    node.translation(x, y, z);
    node.setTranslation(x, y, z);
}

// The index runs from 0 to 3 whatever the number of points, and blends start with two to four, so
// it can lie past the last. Callers have to check for null, which also stands for no blend curve
// at all.
std::unique_ptr<VoBlendPoint> anyBlendPoint(Program& p) {
    const auto* blend = p.anyPart(&VoObject::asBlendCurvePtr);
    return std::unique_ptr<VoBlendPoint>(blend ? blend->getPoint(static_cast<int>(p.below(4))) : nullptr);
}

}  // namespace

// Curves and surfaces built on the stack go to show(), nodes to keep(), and wrappers of things
// that aren't nodes to keepPart(). Actions check what they draw, because a program may not hold
// such an object yet.
const std::vector<Program::Action> Program::edits = {
    // ---- Making
    [](Program& p) {
        auto group = std::make_unique<VoGroupNode>();
        // Released only once creation has worked; otherwise the unique_ptr deletes the group.
        if (group->create() == kSuccess) p.keep(group.release());
    },
    [](Program& p) {
        VoCurve curve;
        // The points are temporaries that last until the whole call is over, so their data() is
        // good throughout it.
        if (curve.createLine(p.point().data(), p.point().data()) == kSuccess) p.show(curve);
    },
    [](Program& p) {
        VoCurve curve;
        if (curve.createArc(p.point().data(), p.point().data(), p.point().data(), p.below(2)) == kSuccess)
            p.show(curve);
    },
    [](Program& p) {
        const int degree = 1 + static_cast<int>(p.below(5)), spans = 1 + static_cast<int>(p.below(6));
        std::vector<double> knots(spans + 1);
        // Uneven but rising knots: three spans give 0, 1.3, 2, 3.3.
        for (int i = 0; i <= spans; ++i) knots[i] = i + (i % 2) * 0.3;
        // An open curve takes one knot more than it has spans, and as many points as spans and
        // degree together: degree 3 with four spans means 5 knots and 7 points.
        const auto points = p.points(spans + degree);
        VoCurve curve;
        if (curve.create(degree, kOpen, spans + 1, knots.data(), spans + degree, rows(points)) == kSuccess)
            p.show(curve);
    },
    [](Program& p) {
        VoSurface surface;
        // At least 0.5, whatever the sign of the number.
        const double radius = 0.5 + std::abs(p.number());
        const VoStatusCode made = p.below(2)
                                      ? surface.createSphere(p.point().data(), radius)
                                      : surface.createCylinder(p.point().data(), p.point().data(), radius);
        if (made == kSuccess) p.show(surface);
    },
    [](Program& p) {
        if (const std::unique_ptr<VoCurve> profile = p.anyCurve()) {
            VoSurface surface;
            const VoStatusCode made =
                p.below(2)
                    ? surface.createLinearExtrusionSurface(p.point().data(), 1 + p.number(), profile.get())
                    : surface.createRevolvedSurface(p.point().data(), p.point().data(), profile.get());
            if (made == kSuccess) p.show(surface);
        }
    },
    [](Program& p) {
        VoPolyset polyset;
        polyset.create(3 + static_cast<int>(p.below(5)), 2);
        p.keep(polyset.polysetNode());
    },
    [](Program& p) {
        // Stays null if there is no surface. keep() is called regardless, so it has to accept
        // null.
        VoDagNode* made = nullptr;
        if (const VoDagNode* node = p.any(&VoObject::asSurfaceNodePtr))
            VoTesselate::chordHeightDeviationFast(made, node, 1);
        p.keep(made);
    },

    // ---- Changing
    [](Program& p) {
        if (VoDagNode* node = p.anyNode()) node->setTranslation(p.number(), p.number(), p.number());
    },
    [](Program& p) {
        if (VoDagNode* node = p.anyNode()) node->setRotation(9 * p.number(), 9 * p.number(), 9 * p.number());
    },
    [](Program& p) {
        // The factor in x is -1.5, -0.5 or 0.5: two of three draws mirror the node, and none
        // flattens it to zero.
        if (VoDagNode* node = p.anyNode()) node->setScale(p.below(3) - 1.5, 1 + p.below(2), 0.5);
    },
    [](Program& p) {
        if (VoDagNode* node = p.anyNode()) node->setRotatePivot(p.number(), p.number(), p.number());
    },
    [](Program& p) {
        // Names with and without a number, to bring about clashes and renumbering. 2147483647 is
        // the greatest signed 32-bit integer, so the number after it no longer fits in one.
        static constexpr const char* names[] = {"door", "door#7", "", "a b", "roof", "door#2147483647"};
        if (VoDagNode* node = p.anyNode()) node->setName(names[p.below(std::size(names))]);
    },
    [](Program& p) {
        // Declared out here because setLayer() below may take its address. It is created only if
        // no standing layer was drawn or found.
        VoLayer layer;
        const std::unique_ptr<VoLayer> standing(p.below(4) ? VoUniverse::layerByNumber(1 + p.below(5))
                                                           : nullptr);
        if (!standing) layer.create("trim");
        if (VoDagNode* node = p.anyNode()) node->setLayer(standing ? standing.get() : &layer);
    },
    [](Program& p) {
        // Nothing here keeps the child from being the group itself or a node above it.
        if (auto* group = p.any(&VoObject::asGroupNodePtr)) group->addChildNode(p.anyNode());
    },
    [](Program& p) {
        VoDagNode::VoCopyOptions options;
        options.setInstanceCopy(p.below(2));
        options.setNumCopies(1 + p.below(2));
        options.setTranslation(p.number(), 0, 0);
        // Only the node that copyObject() returns is handed to keep(), also when two copies are
        // asked for.
        if (VoDagNode* node = p.anyNode()) p.keep(node->copyObject(&options));
    },
    [](Program& p) {
        if (const std::unique_ptr<VoCurve> curve = p.anyCurve()) {
            // The number of points has to match the curve's count with multiples included. The
            // lower bound of 0 keeps a negative count from becoming a huge size.
            curve->setCVsUnaffectedPositionInclMultiples(
                rows(p.points(std::max(curve->numberOfCVsInclMultiples(), 0))));
        }
    },
    [](Program& p) {
        if (const std::unique_ptr<VoCurve> curve = p.anyCurve()) curve->reverseCurve();
    },
    [](Program& p) {
        if (auto* node = p.any(&VoObject::asPolysetNodePtr)) p.keep(node->convertToMesh());
    },
    [](Program& p) {
        // Only a draw of 0 deletes; the other two of three leave everything standing, so a program
        // doesn't lose its nodes as fast as it makes them.
        if (VoDagNode* node = p.below(3) ? nullptr : p.anyNode()) node->deleteObject();
    },

    // ---- Changing nodes further
    [](Program& p) {
        if (VoDagNode* node = p.anyNode()) node->addSiblingNode(p.anyNode());
    },
    [](Program& p) {
        if (VoDagNode* node = p.anyNode()) node->setScalePivot(p.number(), p.number(), p.number());
    },
    [](Program& p) {
        if (VoDagNode* node = p.anyNode()) node->setWorldTranslation(p.number(), p.number(), p.number());
    },
    [](Program& p) {
        if (VoDagNode* node = p.anyNode()) node->copyTransform(p.anyNode());
    },
    [](Program& p) {
        if (VoDagNode* node = p.anyNode())
            p.below(2) ? node->localRotateBy(9 * p.number(), p.number(), 0)
                       : node->localTranslateBy(p.number(), p.number(), 0);
    },
    [](Program& p) { VoDagNodeExt::expandInstances(p.any(&VoObject::asGroupNodePtr)); },
    [](Program& p) {
        // Two nodes are drawn either way, but the count passed is 1 or 2, so the second may go
        // unused.
        VoDagNode* nodes[] = {p.anyNode(), p.anyNode()};
        VoDagNodeExt::zeroTransformDagNode(1 + static_cast<int>(p.below(2)), nodes);
    },
    [](Program& p) {
        if (VoDagNode* node = p.anyNode()) p.below(2) ? node->addJoint() : node->removeJoint();
    },
    [](Program& p) {
        static constexpr VoDisplayModeType modes[] = {kDisplayBoundingBox, kDisplayInvisible,
                                                      kDisplayTemplate, kDisplayDashed};
        if (VoDagNode* node = p.anyNode()) node->setDisplayMode(modes[p.below(std::size(modes))], p.below(2));
    },

    // ---- Changing what nodes carry
    [](Program& p) {
        // Drawn into names before the node is looked for, so this takes the same draws whether or
        // not there is one.
        const auto at = p.point(), by = p.point();
        // x is scaled by 0.5 or 1.5, and z is mirrored.
        const double scale[] = {0.5 + p.below(2), 1, -1};
        if (VoDagNode* node = p.anyNode()) {
            VoDagNodeExt::setTransformation(node, at.data(), by.data(), scale);
            // Comes after the transformation, so it reads and rewrites the new translation rather
            // than the old one.
            bringUpdates(*node);
        }
    },
    [](Program& p) {
        if (VoDagNode* node = p.anyNode()) {
            VoDagNodeExt::setLocalRotatePivotIn(node, p.number(), 0, 1);
            VoDagNodeExt::setLocalScalePivotOut(node, 0, p.number(), 1);
            bringUpdates(*node);
        }
    },
    [](Program& p) {
        // Rotation and translation don't commute: swapping the factors would give another plane.
        const VoTM matrix = VoTM::rotateX(p.number()) * VoTM::translate(p.number(), 1, 2);
        p.keep(VoDagNodeExt::createConstructionPlane(matrix));
    },
    [](Program& p) {
        VoDagNode* made = nullptr;
        // made is used only on success.
        if (VoDagNode* node = p.anyNode(); node && node->createSymmetricGeometry(made) == kSuccess)
            p.keep(made);
    },
    [](Program& p) {
        const std::array<double, 3> zero{}, scale{1, 1, 1};
        const int types[] = {7};
        // These options aren't passed to copyObject(); they are set beforehand and serve both
        // copies in the loop, until the cleanup after it.
        VoDagNodeExt::setCopyOptionFlags(false, p.below(2), true, true, 1 + static_cast<int>(p.below(2)),
                                         kAllParameters, kHierarchyBoth, 0, p.point().data(), zero.data(),
                                         scale.data(), p.below(2), 1, types);
        // Each pass draws its own node. The first copy is kept by then, so the second pass may
        // copy that copy.
        for (int i = 0; i < 2; ++i)
            if (VoDagNode* copy = VoDagNodeExt::copyObject(p.anyNode(), p.below(2))) {
                p.keep(copy);
                bringUpdates(*copy);  // the copy of a node that follows others does so, too
            }
        // Stands outside the loop so that both copies are made under the options set above, and
        // runs even if neither could be made.
        VoDagNodeExt::copyObjectCleanup();
    },

    // ---- Blend curves
    [](Program& p) {
        // The create() call below draws with a literal 5, the length of this list; a degree added
        // here has to raise it there.
        static constexpr int degrees[] = {1, 2, 3, 5, 7};
        // Two to four points, which may be fewer than the degree would suggest, as with two points
        // and degree 7.
        std::vector<std::array<double, 3>> points(2 + p.below(3));
        for (auto& point : points) point = p.point();
        // On the heap, unlike the plain curves, because the program keeps the blend itself for
        // later actions on its points.
        auto blend = std::make_unique<VoBlendCurve>();
        const auto spacing = static_cast<VoBlendCurve::VoKnotSpacingType>(p.below(2));
        if (blend->create(degrees[p.below(5)], spacing, static_cast<int>(points.size()),
                          reinterpret_cast<const double(*)[3]>(points.data())) == kSuccess) {
            // The node has to be asked for first: after release() the pointer is null.
            p.keep(blend->curveNode());
            p.keepPart(blend.release());
        }
    },
    [](Program& p) {
        if (auto* blend = p.anyPart(&VoObject::asBlendCurvePtr)) {
            const auto [x, y, z] = p.point();
            // The place to insert at is 0 to 3, whatever the number of points.
            p.below(2) ? blend->append(x, y, z) : blend->insert(static_cast<int>(p.below(4)), x, y, z);
        }
    },
    [](Program& p) {
        const std::unique_ptr<VoBlendPoint> point = anyBlendPoint(p);
        const std::unique_ptr<VoCurve> curve = p.anyCurve();
        // The parameter may lie a tenth of the range past the curve's end.
        if (point && curve) point->attachConstraint(curve.get(), parameter(p, *curve));
    },
    [](Program& p) {
        const std::unique_ptr<VoBlendPoint> point = anyBlendPoint(p);
        const std::unique_ptr<VoSurface> surface = p.anySurface();
        if (!point || !surface) return;
        const std::unique_ptr<VoCurveOnSurface> drawn(surface->firstCurveOnSurface());
        // Half of the draws tie the point to the curve on the surface, if there is one. The rest,
        // and surfaces with nothing drawn on them, go on to a place on the surface itself.
        if (drawn && p.below(2)) {
            point->attachConstraint(drawn.get(), 0.5 * static_cast<double>(p.below(4)));
            return;
        }
        // At least one element each, for the same reason as in parameter().
        std::vector<double> u(std::max(surface->uNumberOfKnots(), 1)),
            v(std::max(surface->vNumberOfKnots(), 1));
        surface->uKnotVector(u.data()), surface->vKnotVector(v.data());
        // Quarters of the knot range, both ends included: for knots from 0 to 8, a draw of 3 gives
        // 6. Unlike parameter(), this doesn't go past the end.
        point->attachConstraint(surface.get(), std::lerp(u.front(), u.back(), 0.25 * double(p.below(5))),
                                std::lerp(v.front(), v.back(), 0.25 * double(p.below(5))));
    },
    [](Program& p) {
        if (const std::unique_ptr<VoBlendPoint> point = anyBlendPoint(p)) {
            using P = VoBlendPoint;
            // Here and below, draws are cast to the enums as bare numbers counted from 0, so the
            // bounds 3, 4, 2 and 2 have to follow if an enum changes.
            point->setInterpolationDirectionType(static_cast<P::VoInterpolationDirectionType>(p.below(3)));
            point->setConstraintContinuityType(static_cast<P::VoConstraintContinuityType>(p.below(4)));
            point->setTangent(p.number(), p.number(), 1);
            point->setDirectionType(static_cast<P::VoDirectionType>(p.below(2)));
            point->setCurvatureType(static_cast<P::VoCurvatureType>(p.below(2)));
        }
    },
    [](Program& p) {
        const std::unique_ptr<VoBlendPoint> point = anyBlendPoint(p);
        if (!point) return;
        // Draws of 3 and 4 both end in the default, so moving the point comes up twice as often as
        // each of the others.
        switch (p.below(5)) {
            case 0:
                point->deleteObject();
                break;
            case 1:
                point->disassociateConstraint();
                break;
            case 2:
                point->makeMaster();
                break;
            default:
                point->setPoint(p.number(), p.number(), p.number());
        }
    },

    // ---- Clusters
    [](Program& p) {
        VoCluster cluster;
        if (cluster.create() != kSuccess) return;
        // The cluster object lives on the stack and goes with the action; its node is what the
        // program follows.
        p.keep(cluster.clusterNode());
        // Exclusive for one draw in five, otherwise a vertex or node may belong to several
        // clusters.
        cluster.setClusterRestrict(p.below(5) ? kMultiCluster : kExclusiveCluster);
    },
    [](Program& p) {
        auto* node = p.any(&VoObject::asClusterNodePtr);
        const std::unique_ptr<VoCluster> cluster(node ? node->cluster() : nullptr);
        const std::unique_ptr<VoCurve> curve = p.anyCurve();
        // The bound is at least 1, so below() isn't asked for a number below 0.
        const std::unique_ptr<VoCurveCV> vertex(
            curve ? curve->getCV(static_cast<int>(p.below(std::max(curve->numberOfCVs(), 1)))) : nullptr);
        // Points into vertex without owning it, so vertex has to outlive the calls below.
        VoClusterable* member = vertex.get();
        // Half of the draws put a node in place of the vertex. If there is no node, member becomes
        // null and the action ends, even though a vertex was found.
        if (p.below(2)) member = p.anyNode();
        if (!member) return;
        // Three draws in four add the member, with a weight of 0 to 1.25 in quarters, so above 1
        // now and then.
        p.below(4) ? member->addToCluster(cluster.get(), 0.25 * static_cast<double>(p.below(6)))
                   : member->removeFromCluster(cluster.get());
        if (node) bringUpdates(*node);
    },

    // ---- More curves and surfaces
    [](Program& p) {
        VoCurve curve;
        const auto start = p.point(), end = p.point();
        // Counts as failed until a case says otherwise, so show() doesn't get a curve that wasn't
        // built.
        VoStatusCode made = kFailure;
        // The bound and the cases belong together: a new kind of curve needs a higher bound, too.
        switch (p.below(5)) {
            case 0:
                made = curve.createEllipse(p.point().data(), p.point().data(), p.point().data(), start.data(),
                                           end.data());
                break;
            case 1:
                made = curve.createHyperbola(p.point().data(), p.point().data(), p.point().data(),
                                             start.data(), end.data());
                break;
            case 2:
                made = curve.createParabola(p.point().data(), p.point().data(), start.data(), end.data());
                break;
            case 3:
                made = curve.createConic(p.number(), p.number(), p.number(), p.number(), p.number(),
                                         p.number(), start.data(), end.data());
                break;
            case 4:
                made = curve.createPoint(start.data());
                break;
        }
        if (made == kSuccess) p.show(curve);
    },
    [](Program& p) {
        // At least one point more than the degree, and up to four more.
        const int degree = 1 + static_cast<int>(p.below(4)),
                  count = degree + 1 + static_cast<int>(p.below(4));
        // A closed curve has as many spans as points, since the last span leads back to the start:
        // five points take 6 knots, at any degree. The open curve above has fewer spans than
        // points.
        std::vector<double> knots(count + 1);
        for (int i = 0; i <= count; ++i) knots[i] = i;
        const auto points = p.points(count);
        VoCurve curve;
        if (curve.create(degree, kPeriodic, count + 1, knots.data(), count, rows(points)) == kSuccess)
            p.show(curve);
    },
    [](Program& p) {
        const std::unique_ptr<VoCurve> curve = p.anyCurve();
        // Without a curve the list is empty, so the return below also guards the use of curve.
        std::vector<double> knots(curve ? std::max(curve->numberOfKnots(), 0) : 0);
        if (knots.empty()) return;
        // Adds up steps of 0, 0.5, 1 or 1.5, so the knots don't decrease but may repeat. From 2,
        // draws of 1, 0 and 3 give 2.5, 2.5 and 4.
        for (double at = p.number(); double& knot : knots) knot = at += 0.5 * p.below(4);
        curve->setKnotVector(knots.data());
    },
    [](Program& p) {
        VoSurface surface;
        const double radius = 0.5 + std::abs(p.number());
        const VoStatusCode made =
            p.below(2) ? surface.createCone(p.point().data(), radius, p.point().data(), std::abs(p.number()))
                       : surface.createTorus(p.point().data(), p.point().data(), radius + 1, radius / 2,
                                             p.point().data(), 0, p.number(), p.number(), p.number());
        if (made == kSuccess) p.show(surface);
    },
    [](Program& p) {
        const std::unique_ptr<VoCurve> curve = p.anyCurve();
        if (!curve) return;
        const std::unique_ptr<VoSurface> plane{VoSurfaceExt::createPlane(
            p.point().data(), p.point().data(), p.point().data(), p.below(2), curve.get())};
        if (plane) p.show(*plane);
    },

    // ---- Changing curves and surfaces
    [](Program& p) {
        if (const auto curve = p.anyCurve()) {
            // A copy of the point, as the vector it comes from is gone after this line.
            const auto to = p.points(1)[0];
            curve->append(to.data(), p.below(2) ? kCV : kEditPoint);
            // curveNode() returns a wrapper that is deleted here; the node itself stays.
            if (const std::unique_ptr<VoCurveNode> node{curve->curveNode()}) bringUpdates(*node);
        }
    },
    [](Program& p) {
        if (const auto curve = p.anyCurve()) curve->insert(parameter(p, *curve));
    },
    [](Program& p) {
        double end[4];
        // end only takes what extendCurve() reports; nothing reads it.
        if (const auto curve = p.anyCurve())
            p.below(2) ? curve->extendCurve(p.number(), end) : curve->adjustEndSpan(p.number());
    },
    [](Program& p) {
        // Without a bound, repeated draws would raise the same curve again and again.
        if (const auto curve = p.anyCurve(); curve && curve->degree() < 7) curve->incrementDegree();
    },
    [](Program& p) {
        // The two parameters are drawn apart, so they may come in either order, coincide, or lie a
        // little outside.
        if (const auto curve = p.anyCurve()) curve->trimCurve(parameter(p, *curve), parameter(p, *curve));
    },
    [](Program& p) {
        const std::unique_ptr<VoCurve> curve = p.anyCurve();
        const std::unique_ptr<VoCurveCV> vertex(
            curve ? curve->getCV(static_cast<int>(p.below(std::max(curve->numberOfCVs(), 1)))) : nullptr);
        if (!vertex) return;
        // The last number of setUnaffectedPosition() is 0.5 or 1.5, not zero.
        p.below(2) ? vertex->setWorldPosition(p.number(), p.number(), p.number(), p.below(2))
                   : vertex->setUnaffectedPosition(p.number(), p.number(), p.number(), 0.5 + p.below(2));
    },
    [](Program& p) {
        const std::unique_ptr<VoSurface> surface = p.anySurface();
        // Indices from 0 to 3 in both directions, without asking the surface how many it has,
        // hence the check before use.
        const std::unique_ptr<VoSurfaceCV> vertex(
            surface ? surface->getCV(static_cast<int>(p.below(4)), static_cast<int>(p.below(4))) : nullptr);
        if (vertex) vertex->setWorldPosition(p.number(), p.number(), p.number(), p.below(2));
    },
    [](Program& p) {
        const std::unique_ptr<VoSurface> surface = p.anySurface();
        // Both lists repeat their end knots, and their lengths follow from points + degree + 1: 4
        // + 2 + 1 = 7 and 2 + 1 + 1 = 4. The middle knot is 0.5, 1.5 or 2.5 and so stays between 0
        // and 4.
        const double knots[] = {0, 0, 0, 0.5 + p.below(3), 4, 4, 4}, other[] = {0, 0, 1, 1};
        // The eight points are the 4 by 2 grid of the new surface.
        if (surface) surface->replace(2, 1, kOpen, kOpen, knots, other, 4, 2, rows(p.points(8)));
    },
    [](Program& p) {
        auto* node = p.any(&VoObject::asCurveNodePtr);
        if (node) node->join(p.any(&VoObject::asCurveNodePtr));
    },
    [](Program& p) {
        const std::unique_ptr<VoCurve> curve = p.anyCurve();
        // Tells how the curve was built. Only arcs and lines are changed through it; a curve with
        // other attributes, or none, is left alone.
        const std::unique_ptr<VoAttributes> built(curve ? curve->firstAttribute() : nullptr);
        if (!built) return;
        if (VoArcAttributes* arc = built->asArcAttributesPtr()) {
            // The radius is at least 0.1, so the arc doesn't shrink to a point.
            p.below(2) ? arc->setRadius(0.1 + std::abs(p.number()))
                       : arc->setSweepFromEndPoint(36 * p.number());
        } else if (VoLineAttributes* line = built->asLineAttributesPtr()) {
            line->setEndPoint(p.number(), p.number(), p.number());
        }
    },
    [](Program& p) {
        const std::unique_ptr<VoSurface> surface = p.anySurface();
        if (!surface) return;
        // Five draws for at most four sides, so an index that names no side comes up as well; edge
        // is checked for that.
        const std::unique_ptr<VoCurve> edge(p.below(2) ? surface->localBoundary(static_cast<int>(p.below(5)))
                                                       : surface->getModelSpaceSurfaceBoundary());
        if (edge) p.keep(edge->curveNode());
    },
    [](Program& p) {
        Dag_node* const curve = VoFriend::getDagNode(p.any(&VoObject::asCurveNodePtr));
        Dag_node* const other = VoFriend::getDagNode(p.any(&VoObject::asCurveNodePtr));
        // The same demands as make() with two curves has: both need a spline, and a curve can't be
        // aligned to itself.
        if (!DAG_get_zq_spline(curve) || !DAG_get_zq_spline(other) || curve == other) return;
        auto made = std::make_unique<Align>();
        // The first curve is the one that moves, and the other the one it follows.
        made->setSlave(DagNodeInstance(curve), p.below(2));
        made->setMasters(0, {MoContact(DagNodeInstance(other))});
        install(std::move(made));
    },
};
