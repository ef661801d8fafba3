/*
 * Gives a plugin access to one point of a blend curve: where it is, its tangent and continuity,
 * what it lies on and its neighbours. The methods that return a status first make sure the wrapper
 * still has a record and then test their arguments, so a refused call changes nothing. Edits go to
 * the MO_blend_point functions or through put() and end in updated(), whose status the caller
 * gets. The record's kind decides which settings apply, so a direction or continuity call can be
 * refused on a valid point. Attaching builds a new place from a scene node and parameters, and
 * attachedTo() turns such a place back into a wrapper and parameters.
 */
#include "vorel/VoBlendPoint.h"

#include <cmath>

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "api/scene/walks.h"
#include "construction/blends/blend_curves.h"
#include "construction/points/points_on_clouds.h"
#include "construction/points/points_on_nodes.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/records.h"
#include "scene/shapes/geometry.h"
#include "vorel/VoBlendCurve.h"
#include "vorel/VoCloud.h"
#include "vorel/VoCurve.h"
#include "vorel/VoCurveOnSurface.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoSurface.h"

using Record = MO_Blend_Curve_Pt;

namespace {

Record* of(const VoBlendPoint* point) {
    return recordOf<Record>(point);
}

/// Success also when it was so already.
template <class T>
VoStatusCode put(Record* point, T Record::*field, T value) {
    // The field comes as a pointer to member, so isRay and followsParameters share one path that
    // ends in updated().
    change(point, field, value);
    return updated();
}

void tell(const double* values, double& x, double& y, double& z) {
    x = values[0], y = values[1], z = values[2];
}

Record* neighbour(const Record* point, int step) {
    // number serves as an index into the curve's points just while isListed holds. An unlisted
    // point therefore has no neighbours, and the caller sees the same null as at either end.
    if (!point || !point->isListed) return nullptr;
    const auto& all = point->curve->points;
    // Unsigned arithmetic wraps, so one comparison covers both ends. Number 2 with step -1 wraps
    // round to 1, while number 0 with step -1 becomes the largest size_t and fails the test
    // against size().
    const size_t at = point->number + static_cast<size_t>(step);  // beyond the last one also before the first
    return at < all.size() ? all[at].get() : nullptr;
}

}  // namespace

VoBlendPoint::VoBlendPoint() = default;
VoBlendPoint::~VoBlendPoint() = default;

VoObjectType VoBlendPoint::type() const {
    return kBlendPointType;
}
VoObject* VoBlendPoint::copyWrapper() const {
    return VoFriend::constructBlendPoint(of(this));
}
VoStatusCode VoBlendPoint::deleteObject() {
    Record* point = of(this);
    if (!point) return fail(5000, kInvalidWrapper);
    MO_blend_point_delete(point);
    return updated();
}

VoBlendCurve* VoBlendPoint::blendCurve() const {
    const Record* point = of(this);
    return point ? VoFriend::constructBlendCurve(point->curve) : nullptr;
}
VoStatusCode VoBlendPoint::param(double& t) const {
    const Record* point = of(this);
    if (!point) return fail(5004, kInvalidWrapper);
    t = point->parameter;
    return kSuccess;
}
VoStatusCode VoBlendPoint::point(double& x, double& y, double& z) const {
    const Record* point = of(this);
    if (!point) return fail(5006, kInvalidWrapper);
    // The three numbers are copied within this one expression, so they stay readable even if
    // position() answers with a temporary.
    tell(point->place->position().data(), x, y, z);
    return kSuccess;
}
VoStatusCode VoBlendPoint::setPoint(double x, double y, double z) {
    Record* point = of(this);
    if (!point) return fail(5003, kInvalidWrapper);
    // One test serves for three numbers: a NaN or an infinity in any of them makes the sum not
    // finite, and opposite infinities add up to NaN. Finite values whose sum overflows, such as
    // 1e308 three times, are refused too.
    if (!std::isfinite(x + y + z)) return kInvalidArgument;
    MO_blend_point_set_position(point, {x, y, z});
    return updated();
}

// ---- Direction

VoStatusCode VoBlendPoint::interpolationDirectionType(VoInterpolationDirectionType& type) const {
    const Record* point = of(this);
    if (!point) return fail(5012, kInvalidWrapper);
    // A Near point has no interpolation direction type. For the others the type is the distance of
    // the kind from Through, so Through itself gives 0; the setter adds the same offset back, and
    // the two must change together.
    if (point->kind == Record::Near) return fail(5013);
    type = static_cast<VoInterpolationDirectionType>(point->kind - int(Record::Through));
    return kSuccess;
}
VoStatusCode VoBlendPoint::setInterpolationDirectionType(VoInterpolationDirectionType type) {
    Record* point = of(this);
    if (!point) return fail(5014, kInvalidWrapper);
    if (type < kLocation || type > kGeometry) return fail(5015);
    // Taking the direction from geometry needs geometry to lie on, so a point that is not attached
    // is refused before its kind is touched.
    if (type == kGeometry && !MO_blend_point_is_attached(point)) return kInvalidArgument;
    const auto kind = static_cast<Record::Kind>(int(type) + int(Record::Through));
    // The || is evaluated before the ?:, so a point that already has this kind skips the call and
    // still succeeds. Error 5015 then means that MO_blend_point_set_kind refused the change.
    return point->kind == kind || MO_blend_point_set_kind(point, kind) ? updated() : fail(5015);
}

VoStatusCode VoBlendPoint::tangent(double& x, double& y, double& z) const {
    const Record* point = of(this);
    if (!point) return fail(5007, kInvalidWrapper);
    const auto tangent = MO_blend_point_tangent(point);
    // Some points have no tangent to tell; x, y and z then keep what the caller had in them.
    if (!tangent) return kFailure;
    tell(tangent->data(), x, y, z);
    return kSuccess;
}
VoStatusCode VoBlendPoint::setTangent(double x, double y, double z) {
    Record* point = of(this);
    if (!point) return fail(5007, kInvalidWrapper);
    if (!std::isfinite(x + y + z)) return kInvalidArgument;
    // A zero vector has no direction, so it gets its own error, 5008. Error 5009 is left for
    // vectors that MO_blend_point_set_tangent itself turns down.
    if (x == 0 && y == 0 && z == 0) return fail(5008, kInvalidArgument);
    return MO_blend_point_set_tangent(point, {x, y, z}) ? updated() : fail(5009, kInvalidArgument);
}

VoStatusCode VoBlendPoint::directionType(VoDirectionType& type) const {
    const Record* point = of(this);
    if (!point) return fail(5016, kInvalidWrapper);
    // Ray or parallel has no meaning for a Through point. The setter refuses the same kind, so
    // what can be read can also be set.
    if (point->kind == Record::Through) return kInvalidArgument;
    type = point->isRay ? kRay : kParallel;
    return kSuccess;
}
VoStatusCode VoBlendPoint::setDirectionType(VoDirectionType type) {
    Record* point = of(this);
    if (!point) return fail(5019, kInvalidWrapper);
    if (point->kind == Record::Through) return kInvalidArgument;
    if (type != kRay && type != kParallel) return fail(5020);
    return put(point, &Record::isRay, type == kRay);
}

// ---- Continuity

VoStatusCode VoBlendPoint::constraintContinuityType(VoConstraintContinuityType& continuity) const {
    const Record* point = of(this);
    if (!point) return kInvalidWrapper;
    // Continuity applies to two kinds, Through and OnGround. Keep this condition the same as in
    // the setter below.
    if (point->kind != Record::Through && point->kind != Record::OnGround) return kInvalidArgument;
    continuity = static_cast<VoConstraintContinuityType>(point->continuity);
    return kSuccess;
}
VoStatusCode VoBlendPoint::setConstraintContinuityType(VoConstraintContinuityType continuity) {
    Record* point = of(this);
    if (!point) return fail(5010, kInvalidWrapper);
    if (point->kind != Record::Through && point->kind != Record::OnGround) return kInvalidArgument;
    if (continuity < kPosition || continuity > kThirdOrder) return fail(5011);
    MO_blend_point_set_continuity(point, continuity);
    return updated();
}

// Tells whether the choice between shape and parameters applies: an OnGround point, continuity of
// curvature or higher, and a surface beneath it. The cast gives null for a place that is not
// grounded, hence the test of ground before its instance is asked.
static bool hasCurvatureType(const Record& point) {
    const auto* ground = dynamic_cast<const qxDMD::GroundedPoint*>(point.place->base().get());
    return point.kind == Record::OnGround && point.continuity >= VoBlendPoint::kCurvature && ground &&
           ground->instance().isSurface();
}
VoStatusCode VoBlendPoint::curvatureType(VoCurvatureType& type) const {
    const Record* point = of(this);
    if (!point) return fail(5021, kInvalidWrapper);
    if (!hasCurvatureType(*point)) return kInvalidArgument;
    type = point->followsParameters ? kParameters : kShape;
    return kSuccess;
}
VoStatusCode VoBlendPoint::setCurvatureType(VoCurvatureType type) {
    Record* point = of(this);
    if (!point) return fail(5024, kInvalidWrapper);
    if (!hasCurvatureType(*point)) return kInvalidArgument;
    if (type != kShape && type != kParameters) return fail(5025);
    return put(point, &Record::followsParameters, type == kParameters);
}

// ---- What it lies on

VoStatusCode VoBlendPoint::attachConstraint(VoCurve* curve, double t) {
    Record* point = of(this);
    if (!point) return fail(5031, kInvalidWrapper);
    const zq_spline* spline = VoFriend::isValid(curve) ? VoFriend::getSplinePtr(curve) : nullptr;
    // Written as a negated range so that a NaN, which fails every comparison, is refused along
    // with values outside the curve.
    if (!spline || !(t >= spline->start() && t <= spline->end())) return kInvalidArgument;
    Dag_node* node = VoFriend::getCurveDagNode(curve);
    // The point will remember the node and t, not the spline. The node must therefore hold the
    // very spline whose range t was just checked against.
    if (!node || DAG_get_zq_spline(node) != spline) return fail(5034);
    // A point attached to its own blend curve would make the curve depend on itself.
    if (node == point->curve->node) return fail(5035);
    const bool isOn = MO_blend_point_attach(point, new qxDMD::DagCurvePoint(DagNodeInstance(node), t));
    return isOn ? updated() : fail(5034);
}

/// A curve may leave an edge, but over a seam the surface goes on.
static bool reaches(const zq_surface& surface, const double uv[2]) {
    // With an open direction running from 0 to 4, a value of 4.2 is outside; with any other form
    // it is accepted.
    const auto isIn = [](const zq_surface::Direction& along, double t) {
        return along.form != ZQ_FORM_OPEN || (t >= along.start() && t <= along.end());
    };
    return isIn(surface.u, uv[0]) && isIn(surface.v, uv[1]);
}

VoStatusCode VoBlendPoint::attachConstraint(VoCurveOnSurface* curve, double t) {
    Record* point = of(this);
    if (!point) return fail(5037, kInvalidWrapper);
    auto* record = recordOf<MO_Curve_on_Surface>(curve);
    if (!record) return kInvalidArgument;
    if (!record->spline) return fail(5041);
    double uv[3] = {};
    if (!(t >= record->spline->start() && t <= record->spline->end())) return kInvalidArgument;
    Dag_node* node = record->surfaceNode;
    const zq_surface* surface = DAG_get_zq_surface(node);
    if (!surface) return fail(5042);
    // The curve lives in the surface's parameters, so evaluating it at t gives u and v rather than
    // a place in space. Those are what reaches() has to test next, and a result other than 0 means
    // there is nothing to test.
    if (zq_eval_bs_0(t, record->spline, uv) != 0) return fail(5044);
    if (!reaches(*surface, uv)) return fail(5045);
    const bool isOn =
        MO_blend_point_attach(point, new qxDMD::CurveOnSurfacePoint(DagNodeInstance(node), record, t));
    return isOn ? updated() : fail(5041);
}

VoStatusCode VoBlendPoint::attachConstraint(VoSurface* surface, double u, double v) {
    Record* point = of(this);
    if (!point) return fail(5026, kInvalidWrapper);
    const zq_surface* shape = VoFriend::isValid(surface) ? VoFriend::getSurfacePtr(surface) : nullptr;
    // An invalid wrapper gives a null shape, which goes through the same test as u and v and ends
    // in the same kInvalidArgument.
    if (!ShapePlace(shape, u, v).isInDomain()) return kInvalidArgument;
    Dag_node* node = VoFriend::getSurfaceDagNode(surface);
    if (!node) return fail(5029);
    const bool isOn = MO_blend_point_attach(point, new qxDMD::SurfacePoint(DagNodeInstance(node), u, v));
    return isOn ? updated() : fail(5029);
}

VoStatusCode VoBlendPoint::attachedTo(VoObject*& object, double& p1, double& p2) const {
    const Record* point = of(this);
    if (!point) return fail(5047, kInvalidWrapper);
    // Cleared before the search, so a point that lies on nothing leaves null and zeros next to
    // error 5048. An invalid wrapper returns earlier and leaves the arguments as they were.
    object = nullptr;
    p1 = p2 = 0;
    const qxDMD::PointBase* base = point->place->base().get();
    // Asked before GroundedPoint, because this place is also built on a node, the surface's. The
    // caller should get the curve on the surface, with its parameter in p1, and not just the
    // surface.
    if (const auto* onBoth = dynamic_cast<const qxDMD::CurveOnSurfacePoint*>(base)) {
        object = VoFriend::constructCurveOnSurface(onBoth->curveOnSurface());
        p1 = onBoth->parameter();
    } else if (const auto* ground = dynamic_cast<const qxDMD::GroundedPoint*>(base)) {
        object = VoFriend::constructDagNode(ground->instance().node());
        // p1 is the parameter on a curve, or p1 and p2 are u and v on a surface. Any other
        // grounded place leaves both at 0.
        if (const auto* onCurve = dynamic_cast<const qxDMD::DagCurvePoint*>(base)) p1 = onCurve->parameter();
        if (const auto* onSurface = dynamic_cast<const qxDMD::SurfacePoint*>(base))
            p1 = onSurface->uv()[0], p2 = onSurface->uv()[1];
    }
    if (const auto* onCloud = dynamic_cast<const qxDMD::CloudPoint*>(base))
        object = VoFriend::constructCloud(onCloud->cloud());
    return object ? kSuccess : fail(5048);
}

VoStatusCode VoBlendPoint::disassociateConstraint() {
    Record* point = of(this);
    if (!point) return kInvalidWrapper;
    return MO_blend_point_detach(point) ? updated() : kFailure;
}

bool VoBlendPoint::isSlave() const {
    return MO_blend_point_master(of(this));
}
VoStatusCode VoBlendPoint::makeMaster() {
    Record* point = of(this);
    if (!point) return fail(5049, kInvalidWrapper);
    // A point that has no master gets 5050, which keeps it apart from 5051, where the change
    // itself failed.
    if (!isSlave()) return fail(5050);
    return MO_blend_point_make_master(point) ? updated() : fail(5051);
}

// ---- Neighbours

VoBlendPoint* VoBlendPoint::next() const {
    // Answers with another wrapper and leaves this one on its point; nextD() is the one that moves
    // this wrapper.
    return VoFriend::constructBlendPoint(neighbour(of(this), 1));
}
VoBlendPoint* VoBlendPoint::prev() const {
    return VoFriend::constructBlendPoint(neighbour(of(this), -1));
}
VoStatusCode VoBlendPoint::nextD() {
    // neighbour() gives null for an invalid wrapper just as it does past an end. Validity is
    // tested first so that the two cases get different errors.
    if (!isValid()) return fail(5052, kInvalidWrapper);
    return api::moveOn(this, neighbour(of(this), 1));
}
VoStatusCode VoBlendPoint::prevD() {
    if (!isValid()) return fail(5054, kInvalidWrapper);
    return api::moveOn(this, neighbour(of(this), -1));
}
