/*
 * Lets programs create, read, edit, delete and walk blend curves through wrappers of
 * MO_Blend_Curve records. A new wrapper is empty until create() gives it a record, and create()
 * refuses one that has a record already. The methods look the record up again on each call, so a
 * wrapper whose record is gone gets an error, null or -1. Edits test their arguments before they
 * touch the record and answer through updated() once the change is made.
 */
#include "vorel/VoBlendCurve.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <memory>

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "api/scene/walks.h"
#include "base/finite.h"
#include "construction/blends/blend_curves.h"
#include "vorel/VoBlendPoint.h"
#include "vorel/VoCurveNode.h"

namespace {

MO_Blend_Curve* of(const VoBlendCurve* curve) {
    return recordOf<MO_Blend_Curve>(curve);
}

// Degrees 4 and 6 are refused, as is what lies outside 1 to 7.
bool isDegree(int degree) {
    constexpr int kDegrees[] = {1, 2, 3, 5, 7};
    return std::ranges::find(kDegrees, degree) != std::end(kDegrees);
}
bool isSpacing(int spacing) {
    return spacing == VoBlendCurve::kByDistance || spacing == VoBlendCurve::kEven;
}

// Compares each point with the one before it only, so a curve may come back to an earlier place.
// Two points count as the same when all three coordinates differ by less than 0.01: (0, 0, 0) and
// (0.005, 0, 0) are refused, (0, 0, 0) and (0.02, 0, 0) pass. A count of 0 passes without a look
// at the array.
bool areApart(int count, const double points[][3]) {
    constexpr double kSame = 0.01;
    for (int i = 0; i < count; ++i) {
        // Has to come before the comparison, where a NaN would make two points look apart.
        if (!qx::areFinite(points[i])) return false;
        if (i > 0 && std::ranges::equal(points[i], points[i - 1],
                                        [](double a, double b) { return std::abs(a - b) < kSame; }))
            return false;
    }
    return true;
}

}  // namespace

VoBlendCurve::VoBlendCurve() = default;
VoBlendCurve::~VoBlendCurve() = default;

VoObjectType VoBlendCurve::type() const {
    return kBlendCurveType;
}
VoObject* VoBlendCurve::copyWrapper() const {
    return VoFriend::constructBlendCurve(of(this));
}

VoStatusCode VoBlendCurve::create(int degree, VoKnotSpacingType spacing) {
    // Tested here as well as in the other create(), so that each form reports its own error
    // number.
    if (isValid()) return fail(4002);
    if (!isDegree(degree)) return kInvalidArgument;
    if (!isSpacing(spacing)) return fail(4004);
    return create(degree, spacing, 0, nullptr);
}

VoStatusCode VoBlendCurve::create(int degree, VoKnotSpacingType spacing, int count,
                                  const double points[][3]) {
    if (isValid()) return fail(4005);
    // The order matters: areApart() reads the array only after the count and the pointer have been
    // found usable.
    if (!isDegree(degree) || count < 0 || (count > 0 && !points) || !areApart(count, points))
        return kInvalidArgument;
    if (!isSpacing(spacing)) return fail(4004);
    // Spans the appends and the test of isListed, which still reads the curve after a program may
    // have deleted its node.
    const qxHearthBase::RecordsStay stay;
    MO_Blend_Curve* curve = MO_blend_curve_create();
    if (!curve) return fail(4003);
    // Degree and spacing go in first, so the curve already has them when its first point arrives.
    change(curve, &MO_Blend_Curve::degree, degree);
    change(curve, &MO_Blend_Curve::isEven, spacing == kEven);
    for (int i = 0; i < count; ++i) MO_blend_curve_append(curve, qxLinear::Point(points[i]));
    if (!curve->isListed || !setData(curve)) return fail(4003);  // programs may have deleted its node
    return updated();
}

VoStatusCode VoBlendCurve::deleteObject() {
    MO_Blend_Curve* curve = of(this);
    if (!curve) return fail(4000, kInvalidWrapper);
    MO_blend_curve_delete(curve);
    return updated();
}

// ---- Points

VoStatusCode VoBlendCurve::append(double x, double y, double z) {
    MO_Blend_Curve* curve = of(this);
    if (!curve) return fail(4023, kInvalidWrapper);
    // One NaN or infinity makes the whole sum unusable, so a single test covers all three. It also
    // refuses finite values whose sum overflows, such as 1e308 twice.
    if (!std::isfinite(x + y + z)) return kInvalidArgument;
    return MO_blend_curve_append(curve, {x, y, z}) ? updated() : fail(4024);
}
VoStatusCode VoBlendCurve::insert(int before, double x, double y, double z) {
    MO_Blend_Curve* curve = of(this);
    if (!curve) return fail(4019, kInvalidWrapper);
    // The place has to be that of an existing point: with 3 points 0 to 2 will do. An empty curve
    // takes no insert, and a point at the end needs append().
    if (before < 0 || before >= std::ssize(curve->points) || !std::isfinite(x + y + z))
        return kInvalidArgument;
    return MO_blend_curve_insert(curve, before, {x, y, z}) ? updated() : fail(4022);
}

int VoBlendCurve::numberOfPoints() const {
    const MO_Blend_Curve* curve = of(this);
    return curve ? static_cast<int>(curve->points.size()) : -1;
}
VoBlendPoint* VoBlendCurve::getPoint(int number) const {
    const MO_Blend_Curve* curve = of(this);
    if (!curve || number < 0 || number >= std::ssize(curve->points)) return nullptr;
    // The curve goes on holding the point; the wrapper only gets its address.
    return VoFriend::constructBlendPoint(curve->points[static_cast<size_t>(number)].get());
}
VoStatusCode VoBlendCurve::param(int number, double& t) const {
    const MO_Blend_Curve* curve = of(this);
    if (!curve) return fail(4012, kInvalidWrapper);
    if (number < 0 || number >= std::ssize(curve->points)) return fail(4014);
    t = curve->points[static_cast<size_t>(number)]->parameter;
    return kSuccess;
}
VoStatusCode VoBlendCurve::points(int count, double places[]) const {
    const MO_Blend_Curve* curve = of(this);
    if (!curve) return fail(4015, kInvalidWrapper);
    if (count < 1 || !places) return kInvalidArgument;
    if (curve->points.empty()) return fail(4016);
    // Asked for 5 places when there are 3 points, it writes 9 doubles, leaves the other 6 alone
    // and fails with 4017. The places written are usable even then.
    const int known = std::min(count, static_cast<int>(curve->points.size()));
    for (int i = 0; i < known; ++i)
        std::copy_n(curve->points[static_cast<size_t>(i)]->place->position().data(), 3, places + 3 * i);
    return known == count ? kSuccess : fail(4017);
}

// ---- The curve

int VoBlendCurve::degree() const {
    const MO_Blend_Curve* curve = of(this);
    return curve ? curve->degree : -1;
}
VoStatusCode VoBlendCurve::setDegree(int degree) {
    MO_Blend_Curve* curve = of(this);
    if (!curve) return kInvalidWrapper;
    if (!isDegree(degree)) return kInvalidArgument;
    change(curve, &MO_Blend_Curve::degree, degree);
    return updated();
}
VoStatusCode VoBlendCurve::knotSpacingType(VoKnotSpacingType& spacing) const {
    const MO_Blend_Curve* curve = of(this);
    if (!curve) return kInvalidWrapper;
    // One flag is enough, because isSpacing() lets just these two kinds in.
    spacing = curve->isEven ? kEven : kByDistance;
    return kSuccess;
}
VoStatusCode VoBlendCurve::setKnotSpacingType(VoKnotSpacingType spacing) {
    MO_Blend_Curve* curve = of(this);
    if (!curve) return fail(4010, kInvalidWrapper);
    if (!isSpacing(spacing)) return fail(4011);
    change(curve, &MO_Blend_Curve::isEven, spacing == kEven);
    return updated();
}

VoCurveNode* VoBlendCurve::curveNode() const {
    const MO_Blend_Curve* curve = of(this);
    return curve && curve->node ? VoFriend::constructCurveNode(curve->node) : nullptr;
}
bool VoBlendCurve::isPicked() const {
    // curveNode() makes a new wrapper on each call, which has to be deleted here; the node itself
    // stays.
    const std::unique_ptr<VoCurveNode> node(curveNode());
    return node && node->isPicked();
}

// ---- Neighbours

VoBlendCurve* VoBlendCurve::next() const {
    // Makes another wrapper and leaves this one where it is, whereas nextD() moves this one on.
    return VoFriend::constructBlendCurve(MO_blend_curve_next(of(this)));
}
VoBlendCurve* VoBlendCurve::prev() const {
    return VoFriend::constructBlendCurve(MO_blend_curve_prev(of(this)));
}
VoStatusCode VoBlendCurve::nextD() {
    // Tested before the move, so that an invalid wrapper gets its own error instead of what
    // moveOn() would answer.
    if (!isValid()) return fail(4025, kInvalidWrapper);
    return api::moveOn(this, MO_blend_curve_next(of(this)));
}
VoStatusCode VoBlendCurve::prevD() {
    if (!isValid()) return fail(4027, kInvalidWrapper);
    return api::moveOn(this, MO_blend_curve_prev(of(this)));
}
