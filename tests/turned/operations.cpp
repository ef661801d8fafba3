/*
 * Lists the operations that drawings are put through, each with a name, the kind of input it needs
 * and a function that runs it on a task. Such a function calls the library with the task's
 * operands a and b, and reports statuses, curves, surfaces and numbers to the task's answer.
 * Points, directions and distances follow the task's place, so results from different places can
 * be compared once they are moved and scaled back. Many operations change their operands, so a
 * task's drawings serve for one run.
 */
#include "operations.h"

#include <cmath>
#include <list>

#include "commands.h"
#include "nurbs/rings.h"
#include "shapes/offsets/offset.h"
#include "shapes/offsets/offset_surface.h"
#include "vorel/VoCurveExt.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoDagNodeExt.h"
#include "vorel/VoIntersect.h"
#include "vorel/VoList.h"
#include "vorel/VoNurbsPlaneIntersection.h"
#include "vorel/VoShell.h"
#include "vorel/VoShellNode.h"
#include "vorel/VoStitchExt.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoTrimRegionExt.h"
#include "vorel/VoZQSurface.h"

namespace turned {

namespace {

Point pointOf(const double (&numbers)[3]) {
    return {numbers[0], numbers[1], numbers[2]};
}
// Gives the parameter at any share of the domain, not just half way: share 0.3 of a domain from 0
// to 4 is 1.2.
double middle(const VoCurve& curve, double share) {
    double domain[2] = {};
    VoCurveExt::domain(&curve, domain);
    return std::lerp(domain[0], domain[1], share);
}

// As a template argument, the direction needs no capture, and each one yields a plain function for
// the table. The projection leaves its curves on surface b, where addCurvesOn() reads them and
// passes over those that belong to a trim.
template <Point along>
void project(Task& task) {
    if (task.answer.succeeded(task.b.surface->project(&task.a.curveNode, task.place.direction(along).data())))
        task.answer.addCurvesOn(*task.b.surface);
}
// Cuts with a plane through the drawing's origin. Both the point and the normal are put into
// place, so the cut goes through the same spot of the drawing everywhere.
template <Point normal>
void section(Task& task) {
    std::list<VoCurve*> pieces;
    if (!task.answer.succeeded(
            VoNurbsPlaneIntersection::intersect(task.a.surface.get(), task.place({0, 0, 0}).data(),
                                                task.place.direction(normal).data(), task.tolerance, pieces)))
        return;
    // Ownership of the pieces passes to take(), which deletes each one after reading it.
    for (VoCurve* piece : pieces) task.answer.take(piece);
}
/// Changes the curve, which then is the answer.
template <auto change>
void changeCurve(Task& task) {
    // Uses add(), which only reads; take() would delete a curve that the task still owns.
    if (task.answer.succeeded(change(task))) task.answer.add(*task.a.curve);
}
template <auto change>
void changeSurface(Task& task) {
    if (task.answer.succeeded(change(task))) task.answer.add(*task.a.surface);
}
// Info must be the kind of item that intersect() lists for these operands, since the cast from the
// list is unchecked. Operands keep the exact types they are passed with, so callers cast them to
// settle the overload. Items with a member named point give that one, others pointOnSurface.
template <class Info, class... Operands>
void listMeetings(Task& task, Operands... operands) {
    VoList* list = nullptr;
    if (!task.answer.succeeded(VoIntersect::intersect(operands..., list))) return;
    for (auto* item = static_cast<Info*>(list->first()); item; item = item->nextItem())
        if constexpr (requires { item->point; })
            task.answer.add(pointOf(item->point));
        else
            task.answer.add(pointOf(item->pointOnSurface));
    delete list;
}
/// All nodes behind the surface's, too: what a cut makes.
void addPieces(Task& task) {
    // Starts at the surface's own node and follows nextNode() to the end, passing over nodes
    // without a surface. nextNode() is called before reset() deletes the wrapper it is called on,
    // and each surface wrapper is freed after reading.
    for (std::unique_ptr<VoDagNode> node(task.a.surfaceNode.copyWrapper()->asDagNodePtr()); node;
         node.reset(node->nextNode()))
        if (VoSurfaceNode* shown = node->asSurfaceNodePtr())
            if (const std::unique_ptr<VoSurface> surface{shown->surface()}) task.answer.add(*surface);
}

}  // namespace

const std::vector<Operation>& operations() {
    static const std::vector<Operation> all{
        // ---- Curves
        {"measure", On::Curve,
         [](Task& t) {
             double length = 0;
             t.answer.succeeded(t.a.curve->length(length, true, t.tolerance));
             t.answer.add(length, 1);
             Point normal{};
             // A curve for which this fails reports its length only.
             if (t.a.curve->normal(normal.data()) != kSuccess) return;
             for (const Point& axis : {Point{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}) {
                 // Expresses the normal along the place's turned axes, which makes it comparable
                 // between places. direction() also scales, so at scale 1000 a unit normal along z
                 // gives 1000, which is divided back to 1.
                 const Point along = t.place.direction(axis);
                 t.answer.add((normal[0] * along[0] + normal[1] * along[1] + normal[2] * along[2]) /
                              t.place.scale);
             }
         }},
        {"point on curve", On::Curve,
         [](Task& t) {
             double at = 0;
             Point place{};
             // The point is evaluated on the curve itself, at share 0.3, so the search has
             // something to find. What gets compared is the point at the parameter found, not the
             // parameter, which may differ where a curve meets itself.
             t.a.curve->eval(middle(*t.a.curve, 0.3), true, place.data(), nullptr);
             t.answer.succeeded(VoCurveExt::isPointOnCurve(t.a.curve.get(), place.data(), &at, t.tolerance));
             t.a.curve->eval(at, true, place.data(), nullptr);
             t.answer.add(place);
         }},
        {"curvature rebuild", On::Curve, changeCurve<[](Task& t) {
             return VoCurveExt::curvatureRebuild(t.a.curve.get(), 5, 0, t.tolerance, 0, 0);
         }>,
         0.03},
        {"even rebuild", On::Curve,
         changeCurve<[](Task& t) { return VoCurveExt::uniformRebuild(t.a.curve.get(), 3, 12); }>, 0.03},
        {"high rebuild", On::Curve, changeCurve<[](Task& t) {
             return VoCurveExt::highCurvatureRebuild(t.a.curve.get(), 7, 1, 0, 0, 0, 0, t.tolerance, 0, 0);
         }>,
         0.03},
        {"without weights", On::Curve,
         [](Task& t) {
             int result = 0;
             t.answer.take(VoCurveExt::rationalToNonRational(t.a.curve.get(), t.tolerance, 10, &result));
         },
         0.03},
        {"fewer knots", On::Curve, changeCurve<[](Task& t) {
             return VoCurveExt::removeRedundantKnotsTol(t.a.curve.get(), t.tolerance);
         }>,
         0.03},
        {"pieces by length", On::Curve, changeCurve<[](Task& t) {
             return VoCurveExt::bSplineToBezierArcLength(t.a.curve.get(), t.tolerance);
         }>},
        {"raise degree", On::Curve,
         changeCurve<[](Task& t) { return VoCurveExt::raiseDegree(t.a.curve.get(), 6); }>},
        {"extend", On::Curve, changeCurve<[](Task& t) {
             // The amount is a tenth of the parameter range, 0.4 for a domain from 0 to 4, so it
             // isn't multiplied by the place's scale. What the call writes to end isn't used.
             double end[4];
             return t.a.curve->extendCurve(0.1 * (middle(*t.a.curve, 1) - middle(*t.a.curve, 0)), end);
         }>},
        {"part of a curve", On::Curve, changeCurve<[](Task& t) {
             return t.a.curve->trimCurve(middle(*t.a.curve, 0.2), middle(*t.a.curve, 0.7));
         }>},
        {"cut between points", On::Curve, changeCurve<[](Task& t) {
             Point from{}, to{};
             // Same shares as in the entry above, but given as points. They are evaluated on this
             // very curve, so they lie on it in every place.
             t.a.curve->eval(middle(*t.a.curve, 0.2), true, from.data(), nullptr);
             t.a.curve->eval(middle(*t.a.curve, 0.7), true, to.data(), nullptr);
             return VoCurveExt::trim(t.a.curve.get(), from.data(), to.data(), true);
         }>},
        {"divide a curve", On::Curve,
         [](Task& t) {
             // The part that divide() returns is a new curve to take. The task's own curve is read
             // after the cut, so the order matters.
             t.answer.take(VoCurveExt::divide(t.a.curve.get(), middle(*t.a.curve, 0.4)));
             t.answer.add(*t.a.curve);
         }},
        {"detach a curve", On::Curve,
         [](Task& t) {
             std::list<VoCurve*> pieces;
             // A failure is noted without returning, so pieces that were listed are still taken
             // and deleted.
             t.answer.succeeded(VoCurveExt::detachAtMultiKnots(t.a.curve.get(), pieces));
             for (VoCurve* piece : pieces) t.answer.take(piece);
         }},
        {"offset a curve", On::Curve,
         [](Task& t) {
             // Starts as the place's z direction, to have a value for curves without a normal of
             // their own, such as straight lines. That is why the result of normal() isn't
             // checked.
             Point up = t.place.direction({0, 0, 1});
             t.a.curve->normal(up.data());
             const MC_Offset offset{.distance = 1.5 * t.place.scale,
                                    .normal = qxLinear::Vector(up.data()),
                                    .tolerance = t.tolerance};
             const auto made = MC_offset_bs(VoCurveExt::getSplinePtr(t.a.curve.get()), offset);
             t.answer.succeeded(made ? kSuccess : kFailure);
             if (made)
                 zq_for_ring(made->first, [&](const zq_spline* piece) {
                     // The ring keeps its splines, while the constructed curve owns the one it
                     // gets, hence a copy for each piece.
                     t.answer.take(VoCurveExt::constructCurve(zq_bs_copy(piece)));
                 });
         },
         0.1},
        {"extrude", On::Curve,
         [](Task& t) {
             t.answer.take(VoSurfaceExt::createSurfaceOfLinearExtrusion(t.place.direction({0, 0, 1}).data(),
                                                                        4 * t.place.scale, t.a.curve.get()));
         }},
        {"revolve", On::Curve,
         [](Task& t) {
             // Both points of the axis lie at y = 20. The curves reach y = 14 at most, so none
             // touches the axis and the surfaces get no tip.
             t.answer.take(VoSurfaceExt::createSurfaceOfRevolution(
                 t.place({0, 20, 0}).data(), t.place({1, 20, 0}).data(), t.a.curve.get()));
         }},

        // ---- Surfaces
        {"area", On::Surface,
         [](Task& t) {
             double area = 0, around = 0;
             t.answer.succeeded(t.a.surface->area(area, true, t.tolerance));
             t.answer.succeeded(t.a.surface->circumference(around, true, t.tolerance));
             // The powers let the comparison undo the scale: at 1000 the area is divided by 1e6,
             // the circumference by 1000.
             t.answer.add(area, 2), t.answer.add(around, 1);
         }},
        {"forms", On::Surface,
         [](Task& t) {
             int u = 0, v = 0;
             VoSurfaceExt::getPoles(t.a.surface.get(), &u, &v);
             // Poles, forms and flatness are whole numbers that a place should leave alone, so
             // they are added without a power of length.
             for (const int number :
                  {u, v, int(VoSurfaceExt::getSrfForm(t.a.surface.get(), 1, t.tolerance)),
                   int(VoSurfaceExt::getSrfForm(t.a.surface.get(), 2, t.tolerance)),
                   int(VoSurfaceExt::isPlanar(t.a.surface.get(), t.tolerance, nullptr, nullptr, nullptr))})
                 t.answer.add(number);
         }},
        {"closest point", On::Surface,
         [](Task& t) {
             const std::unique_ptr<VoZQExt::VoZQSurface> kernel(
                 VoSurfaceExt::getVoZQSurfacePtr(t.a.surface.get()));
             for (const Point& from : {Point{1, 2, 3}, {9, -4, 2}, {-2, -7, -6}, {0.5, 0.25, 12}}) {
                 double uv[2];
                 Point at = t.place(from), found{};
                 // A result other than zero means failure here, so it is turned into a status.
                 t.answer.succeeded(VoZQExt::rma_clspt_srf(kernel.get(), at.data(), 0, uv) ? kFailure
                                                                                           : kSuccess);
                 t.a.surface->eval(uv[0], uv[1], true, found.data(), nullptr, nullptr, nullptr);
                 // Compares the distance and not the point found, since several points may be
                 // equally near and another of them may turn up in another place.
                 t.answer.add(std::hypot(found[0] - at[0], found[1] - at[1], found[2] - at[2]), 1);
             }
         }},
        {"section across x", On::Surface, section<Point{1, 0, 0}>},
        {"section across y", On::Surface, section<Point{0, 1, 0}>},
        {"section across z", On::Surface, section<Point{0, 0, 1}>},
        {"slanted section", On::Surface, section<Point{1, 1, 0}>},
        {"rebuild with spans", On::Surface, changeSurface<[](Task& t) {
             return VoSurfaceExt::rebuildNonRational(t.a.surface.get(), 3, 3, 1e9, 8, 8);
         }>,
         0.2},
        {"rebuild as needed", On::Surface, changeSurface<[](Task& t) {
             return VoSurfaceExt::rebuildNonRational(t.a.surface.get(), 3, 3, t.tolerance, -1, -1);
         }>,
         0.03},
        {"fewer knots of a surface", On::Surface, changeSurface<[](Task& t) {
             return VoSurfaceExt::removeRedundantKnots(t.a.surface.get(), 3, t.tolerance);
         }>,
         0.03},
        {"surface without weights", On::Surface,
         [](Task& t) { t.answer.take(VoSurfaceExt::rationalToNonRational(t.a.surface.get(), t.tolerance)); },
         0.03},
        {"parameters by length", On::Surface, changeSurface<[](Task& t) {
             return VoSurfaceExt::reparameterizeArcLength(t.a.surface.get(), t.tolerance);
         }>},
        {"offset a surface", On::Surface,
         [](Task& t) {
             OffsetSurface made =
                 MS_offset_surface_fit(*VoSurfaceExt::getSurfacePtr(t.a.surface.get()),
                                       {.distance = t.place.scale, .tolerance = t.tolerance});
             // The status is compared as a number, so an offset that fails has to fail in the same
             // way in every place. A missing surface isn't noted as a failure of its own.
             t.answer.add(made.status);
             if (made.surface) t.answer.take(VoSurfaceExt::constructSurface(made.surface.release()));
         },
         0.03},
        {"divide a surface", On::Surface,
         [](Task& t) {
             double domain[4] = {};
             VoSurfaceExt::domain(t.a.surface.get(), domain);
             // Entries 0 and 2 of the domain are the range of u, so the cut is at 30 percent of u.
             // Only the part returned is read.
             t.answer.take(VoSurfaceExt::divide(t.a.surface.get(), 1, std::lerp(domain[0], domain[2], 0.3)));
         }},
        {"cut where closed", On::Surface,
         [](Task& t) {
             // The parts become nodes in the scene, so the answer is gathered from there and not
             // from the task's surface alone.
             if (t.answer.succeeded(VoSurfaceExt::splitClosedBasis(t.a.surface.get(), t.tolerance)))
                 addPieces(t);
         }},
        {"detach a surface", On::Surface,
         [](Task& t) {
             if (t.answer.succeeded(
                     VoDagNodeExt::detachMultiKnots(const_cast<VoSurfaceNode*>(&t.a.surfaceNode), 0, 0)))
                 addPieces(t);
         }},
        {"edges", On::Surface,
         [](Task& t) {
             // An edge that gives null is noted as a failure, but the remaining ones are still
             // read.
             for (int edge = 0; edge < 4; ++edge) t.answer.take(t.a.surface->localBoundary(edge));
         }},
        {"shrink", On::Surface,
         changeSurface<[](Task& t) { return VoSurfaceExt::shrinkSrfFaces(t.a.surface.get(), false); }>},

        // ---- Two of them
        {"meetings of curves", On::Curves,
         [](Task& t) {
             listMeetings<VoIntersectCurveCurveInfo>(t, static_cast<const VoCurve*>(t.a.curve.get()),
                                                     static_cast<const VoCurve*>(t.b.curve.get()));
         },
         0.01, true},
        {"join", On::Curves,
         [](Task& t) {
             const auto error =
                 const_cast<VoCurveNode&>(t.a.curveNode).join(const_cast<VoCurveNode*>(&t.b.curveNode));
             // The reason why curves can't be joined is compared as a number. Only a success has a
             // curve to show, which is fetched anew from the node and freed by its temporary owner
             // after add().
             t.answer.add(error);
             if (error == kJoinSuccess) t.answer.add(*std::unique_ptr<VoCurve>(t.a.curveNode.curve()));
         }},
        {"curve meets surface", On::CurveAndSurface,
         [](Task& t) {
             listMeetings<VoIntersectCurveSurfInfo>(t, static_cast<const VoCurve*>(t.a.curve.get()),
                                                    static_cast<const VoSurface*>(t.b.surface.get()));
         },
         0.01},
        {"project along x", On::CurveAndSurface, project<Point{1, 0, 0}>},
        {"project along y", On::CurveAndSurface, project<Point{0, 1, 0}>},
        {"project along z", On::CurveAndSurface, project<Point{0, 0, 1}>},
        {"project aslant", On::CurveAndSurface, project<Point{1, 0, 1}>},
        {"project along normals", On::CurveAndSurface,
         [](Task& t) {
             if (t.answer.succeeded(t.b.surface->projectNormal(&t.a.curveNode)))
                 t.answer.addCurvesOn(*t.b.surface);
         }},
        {"trim with a curve", On::CurveAndSurface,
         [](Task& t) {
             // The projected curve has to be on the surface before trim() can cut along it.
             if (!t.answer.succeeded(
                     t.b.surface->project(&t.a.curveNode, t.place.direction({0, 0, 1}).data())))
                 return;
             double domain[4] = {}, area = 0;
             VoSurfaceExt::domain(t.b.surface.get(), domain);
             // The point that picks a part lies slightly off the middle. On the square from -10 to
             // 10 it is (-0.6, 0.6), which is neither on an axis nor on the diagonal. Several
             // projected curves run along those, and a point on such a curve would belong to
             // neither side.
             const double u = std::lerp(domain[0], domain[2], 0.47),
                          v = std::lerp(domain[1], domain[3], 0.53);
             if (!t.answer.succeeded(t.b.surface->trim(1, &u, &v))) return;
             t.answer.succeeded(t.b.surface->area(area, true, t.tolerance));
             // add() for surfaces samples the whole domain, trimmed or not, so here the area is
             // what tells which part is left.
             t.answer.add(area, 2);
         }},
        {"meetings of surfaces", On::Surfaces,
         [](Task& t) {
             VoIntersectSurfSurfInfo info;
             if (!t.answer.succeeded(VoIntersect::intersect(t.a.surface.get(), t.b.surface.get(), info)))
                 return;
             // take() deletes each curve it is handed, so info's pointers must not be used
             // afterwards; the points are plain numbers and are copied.
             for (int i = 0; i < info.numberIsectCurves; ++i) t.answer.take(info.isectCurves[i]);
             for (int i = 0; i < info.numberBoundaryCurves; ++i) t.answer.take(info.boundaryCurves[i]);
             for (int i = 0; i < info.numberIsectPoints; ++i) t.answer.add(pointOf(info.isectPoints[i]));
         },
         0.005, true},
        {"draw meetings", On::Surfaces,
         [](Task& t) {
             // The meetings are left as curves on the surfaces themselves, and those on a are
             // read.
             if (t.answer.succeeded(t.a.surface->intersect(t.b.surface.get())))
                 t.answer.addCurvesOn(*t.a.surface);
         },
         0.01, true},  // one that touches an edge ends near there
        {"stitch", On::Surfaces,
         [](Task& t) {
             std::list<VoDagNode*> result;
             // No status is asked of the stitching. The number of nodes and the summed
             // circumference of the shells among them stand for its result.
             VoStitchExt::stitchDagList(
                 {const_cast<VoSurfaceNode*>(&t.a.surfaceNode), const_cast<VoSurfaceNode*>(&t.b.surfaceNode)},
                 true, false, false, false, t.tolerance, result);
             double around = 0, all = 0;
             for (VoDagNode* node : result)
                 if (VoShellNode* shown = node->asShellNodePtr())
                     if (const std::unique_ptr<VoShell> shell{shown->shell()}) {
                         t.answer.succeeded(shell->circumference(around, true, t.tolerance));
                         all += around;
                     }
             t.answer.add(static_cast<double>(result.size()));
             t.answer.add(all, 1);
         },
         0.005, true},
        {"walls", On::Curve, walls, 0.02},
        {"flanges", On::Surface, flanges, 0.02, false, 1},
        {"rolls", On::Surface, rolls, 0.02, false, 1},
        {"tubes", On::Surface, tubes, 0.02},
        {"profiles", On::Curve, profiles, 0.02},
        {"lined skin", On::Curve, linedSkin, 0.02},
    };
    return all;
}

}  // namespace turned
