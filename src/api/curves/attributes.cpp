// What curves and surfaces were built as.
#include <algorithm>

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "api/curves/splines.h"
#include "application/undo.h"
#include "base/linear.h"
#include "scene/described/attribute_edits.h"
#include "scene/described/described_curves.h"
#include "vorel/VoArcAttributes.h"
#include "vorel/VoConicAttributes.h"
#include "vorel/VoCurveAttributes.h"
#include "vorel/VoLineAttributes.h"
#include "vorel/VoPlaneAttributes.h"
#include "vorel/VoRevSurfAttributes.h"
#include "vorel/VoTM.h"

// Reading a record's fields doesn't need the parent, but edits and the fallback in splineOf() work
// on it, so it is passed on to each wrapper made from this one.
VoAttributes::VoAttributes(Spline_surface* geometry) : m_parent(geometry) {}
VoAttributes::~VoAttributes() = default;

VoAttributes* VoAttributes::nextAttribute() const {
    const auto* record = recordOf<Attributes>(this);
    // The records of one curve or surface form a chain, so the next wrapper gets the same parent.
    // An invalid wrapper ends the walk with null.
    return record ? VoFriend::constructAttributes(record->next, m_parent) : nullptr;
}

// Defines type() and copyWrapper() for one class. The copy is a second wrapper with the same key
// and parent, not a second record, so an edit through one shows in the other. The class has to be
// named here because the copy is built as exactly that class.
#define ATTRIBUTE_CLASS(Class, objectType)                                                         \
    VoObjectType Class::type() const {                                                             \
        return objectType;                                                                         \
    }                                                                                              \
    VoObject* Class::copyWrapper() const {                                                         \
        return recordOf<Attributes>(this) ? VoFriend::construct<Class>(key(), m_parent) : nullptr; \
    }
ATTRIBUTE_CLASS(VoAttributes, kAttributesType)
ATTRIBUTE_CLASS(VoArcAttributes, kArcAttributesType)
ATTRIBUTE_CLASS(VoLineAttributes, kLineAttributesType)
ATTRIBUTE_CLASS(VoConicAttributes, kConicAttributesType)
ATTRIBUTE_CLASS(VoPlaneAttributes, kPlaneAttributesType)
ATTRIBUTE_CLASS(VoRevSurfAttributes, kRevSurfAttributesType)
ATTRIBUTE_CLASS(VoCurveAttributes, kCurveAttributesType)

namespace {

/// What the record keeps beyond that which all have; null when the wrapper is invalid.
template <class Fields>
const Fields* fieldsOf(const VoAttributes* wrapper) {
    // A cast of null gives null, so a wrapper without a record and one whose record is of another
    // kind look the same to the callers; the array form of read() answers kInvalidWrapper for
    // both.
    return dynamic_cast<const Fields*>(recordOf<Attributes>(wrapper));
}

/// Writes the values of an array to as many references.
template <class Fields, size_t Count, class... Out>
VoStatusCode read(const VoAttributes* wrapper, double (Fields::*field)[Count], Out&... out) {
    // Count comes from the member's type, so a call with too few or too many references doesn't
    // compile: a centre of three values needs three of them. The fold below fills them from left
    // to right, the first with the array's first value.
    static_assert(sizeof...(Out) == Count);
    const Fields* fields = fieldsOf<Fields>(wrapper);
    // Leaves before anything is written, so the caller's variables keep their values.
    if (!fields) return kInvalidWrapper;
    const double* value = fields->*field;
    ((out = *value++), ...);
    return kSuccess;
}

template <class Fields>
double read(const VoAttributes* wrapper, double Fields::*field) {
    const Fields* fields = fieldsOf<Fields>(wrapper);
    // Without such fields the answer is 0, which a caller can't tell from a stored 0.
    return fields ? fields->*field : 0;
}

/// Runs an edit of a record that is of this kind, and lets everything else follow.
template <class Record, class Edit>
VoStatusCode change(const VoAttributes* wrapper, Edit edit) {
    auto* any = recordOf<Attributes>(wrapper);
    // Tested apart from the cast, so that an edit can tell a missing record (kInvalidWrapper) from
    // one of another kind (kFailure).
    if (!any) return kInvalidWrapper;
    auto* record = dynamic_cast<Record*>(any);
    // Lives to the end of the function and so spans both the edit and the update after it.
    const qxHearthBase::RecordsStay stay;
    Spline_surface* parent = VoFriend::parentOf(wrapper);
    // The test of the record comes first, so the edit isn't called with a null one. An edit that
    // answers false ends here too, and no update follows.
    if (!record || !edit(parent, record)) return kFailure;
    bool pending = false;
    // The edit has changed the record and its curve; this lets what depends on the parent's node
    // follow. It has to come after the edit, or the others would be brought up to date with the
    // old shape.
    performGeometryUpdate(parent->node, true, pending);
    return kSuccess;
}

}  // namespace

// ---- Arcs

VoStatusCode VoArcAttributes::centerPoint(double& x, double& y, double& z) const {
    return read(this, &ArcFields::centre, x, y, z);
}
VoStatusCode VoArcAttributes::startPoint(double& x, double& y, double& z) const {
    return read(this, &ArcFields::start, x, y, z);
}
VoStatusCode VoArcAttributes::endPoint(double& x, double& y, double& z) const {
    return read(this, &ArcFields::end, x, y, z);
}
double VoArcAttributes::radius() const {
    // A member that is a single double picks the other read(), which answers 0 in place of an
    // error code.
    return read(this, &ArcFields::radius);
}
double VoArcAttributes::sweep() const {
    return read(this, &ArcFields::sweep);
}

VoStatusCode VoArcAttributes::calculateStartAndEndAngles(double& startAngle, double& endAngle,
                                                         double xAxis[3], double yAxis[3],
                                                         double zAxis[3]) const {
    const ArcFields* arc = fieldsOf<ArcFields>(this);
    if (!arc) return kInvalidWrapper;
    // The wrapper is tested first, so an invalid one is reported as such even when the axes are
    // null as well. Each axis has to have room for three doubles.
    if (!xAxis || !yAxis || !zAxis) return kInvalidArgument;
    MO_arc_start_end_angles(*arc, startAngle, endAngle, xAxis, yAxis, zAxis);
    return kSuccess;
}

namespace {

VoStatusCode moveArcEnd(const VoAttributes* arc, double x, double y, double z, MO_PieceEnd moved) {
    // The edit holds this array by reference; that works because change() runs the edit before it
    // returns and doesn't keep it.
    const double point[] = {x, y, z};
    return change<ArcAttributes>(arc, [&](Spline_surface* curve, ArcAttributes* record) {
        return MO_arc_move_end_point(curve, record, point, moved);
    });
}
// Differs from moveArcEnd() in the record that it asks for: an arc's record fails the cast in
// change() and gives kFailure, without the move being tried.
VoStatusCode moveLineEnd(const VoAttributes* line, double x, double y, double z, MO_PieceEnd moved) {
    const double point[] = {x, y, z};
    return change<LineAttributes>(line, [&](Spline_surface* curve, LineAttributes* record) {
        return MO_line_move_end_in_chain(curve, record, point, moved);
    });
}
// The sweep is handed on in degrees as it came. What MO_arc_set_sweep() refuses comes back as
// kFailure.
VoStatusCode sweepArc(const VoAttributes* arc, double degrees, MO_PieceEnd moved) {
    return change<ArcAttributes>(arc, [&](Spline_surface* curve, ArcAttributes* record) {
        return MO_arc_set_sweep(curve, record, degrees, moved);
    });
}

}  // namespace

VoStatusCode VoArcAttributes::setStartPoint(double x, double y, double z) {
    return moveArcEnd(this, x, y, z, MO_PIECE_START);
}
VoStatusCode VoArcAttributes::setEndPoint(double x, double y, double z) {
    return moveArcEnd(this, x, y, z, MO_PIECE_END);
}
VoStatusCode VoArcAttributes::setSweepFromEndPoint(double degrees) {
    // The end in the method's name is the one passed on as moved, here and in
    // setSweepFromStartPoint().
    return sweepArc(this, degrees, MO_PIECE_END);
}
VoStatusCode VoArcAttributes::setSweepFromStartPoint(double degrees) {
    return sweepArc(this, degrees, MO_PIECE_START);
}
VoStatusCode VoArcAttributes::setRadius(double radius) {
    // No end is named, unlike in the edits above. The radius isn't tested here, so a refusal can
    // only come from MO_arc_set_radius().
    return change<ArcAttributes>(this, [&](Spline_surface* curve, ArcAttributes* record) {
        return MO_arc_set_radius(curve, record, radius);
    });
}

// ---- Lines

VoStatusCode VoLineAttributes::startPoint(double& x, double& y, double& z) const {
    return read(this, &LineFields::first, x, y, z);
}
VoStatusCode VoLineAttributes::endPoint(double& x, double& y, double& z) const {
    return read(this, &LineFields::second, x, y, z);
}
VoStatusCode VoLineAttributes::setStartPoint(double x, double y, double z) {
    return moveLineEnd(this, x, y, z, MO_PIECE_START);
}
VoStatusCode VoLineAttributes::setEndPoint(double x, double y, double z) {
    return moveLineEnd(this, x, y, z, MO_PIECE_END);
}

// ---- Conics

VoConicType VoConicAttributes::form() const {
    const ConicFields* conic = fieldsOf<ConicFields>(this);
    // The record keeps a number, which is tested before it is cast. One outside the range from
    // kConicEllipse to kConicLine gives kConicUnknown, and so does an invalid wrapper.
    const bool known = conic && conic->form >= kConicEllipse && conic->form <= kConicLine;
    return known ? static_cast<VoConicType>(conic->form) : kConicUnknown;
}
VoStatusCode VoConicAttributes::coefficients(double& a, double& b, double& c, double& d, double& e,
                                             double& f) const {
    return read(this, &ConicFields::coefficients, a, b, c, d, e, f);
}
double VoConicAttributes::zDisplacement() const {
    return read(this, &ConicFields::height);
}
VoStatusCode VoConicAttributes::startPoint(double& x, double& y) const {
    // A conic's points are kept with two coordinates, unlike those of arcs and lines; the height
    // is read separately with zDisplacement().
    return read(this, &ConicFields::planarStart, x, y);
}
VoStatusCode VoConicAttributes::endPoint(double& x, double& y) const {
    return read(this, &ConicFields::planarEnd, x, y);
}
VoStatusCode VoConicAttributes::centerPoint(double& x, double& y) const {
    return read(this, &ConicFields::planarCentre, x, y);
}
VoStatusCode VoConicAttributes::transform(double matrix[4][4]) const {
    const ConicFields* conic = fieldsOf<ConicFields>(this);
    if (!conic) return kInvalidWrapper;
    if (!matrix) return kInvalidArgument;
    // Copies the four rows in one go as 16 doubles that lie one after another, so entry [1][2] is
    // the seventh of them.
    std::copy_n(conic->matrix[0], 16, matrix[0]);
    return kSuccess;
}
VoStatusCode VoConicAttributes::transform(VoTM& matrix) const {
    // Fills the matrix's own array through the overload above and so gives the same answers; for
    // an invalid wrapper the matrix stays as it was.
    return transform(VoFriend::getMatrix(matrix));
}

// ---- Surfaces

VoStatusCode VoPlaneAttributes::coefficients(double& a, double& b, double& c, double& d) const {
    return read(this, &PlaneFields::coefficients, a, b, c, d);
}
VoStatusCode VoPlaneAttributes::centerPoint(double& x, double& y, double& z) const {
    return read(this, &PlaneFields::centre, x, y, z);
}

double VoRevSurfAttributes::startAngle() const {
    // The record keeps radians: a stored half pi is answered as 90. The 0 for an invalid wrapper
    // stays 0.
    return qxLinear::toDegrees(read(this, &RevolvedFields::startAngle));
}
double VoRevSurfAttributes::endAngle() const {
    return qxLinear::toDegrees(read(this, &RevolvedFields::endAngle));
}

// ---- Free-form pieces

namespace {

/// The piece's own spline, or the curve that it describes.
zq_spline* splineOf(const VoCurveAttributes* wrapper) {
    const CurveFields* curve = fieldsOf<CurveFields>(wrapper);
    if (!curve) return nullptr;
    // A piece without a spline of its own is described by the whole curve of its parent. Null is
    // left for the callers to turn into their own answers: 0 for the degree, -1 for the counts,
    // kInvalidCurve for the form and kInvalidWrapper for the copies.
    return curve->spline ? curve->spline : DAG_ss_get_zq_spline(VoFriend::parentOf(wrapper));
}

int vertexCount(zq_spline* spline) {
    // The last CVs of a periodic curve repeat its first ones and aren't counted: a periodic cubic
    // of 8 spans has 11 with the repeats and answers 8.
    return api::formOf(spline) == kPeriodic ? spline->spans : spline->cvCount();
}

}  // namespace

int VoCurveAttributes::degree() const {
    const zq_spline* spline = splineOf(this);
    return spline ? spline->degree : 0;
}
int VoCurveAttributes::numberOfSpans() const {
    const zq_spline* spline = splineOf(this);
    return spline ? spline->spans : -1;
}
int VoCurveAttributes::numberOfKnots() const {
    const zq_spline* spline = splineOf(this);
    // Counts the knots at the ends of the spans, one more than there are spans. This has to agree
    // with what knotVector() writes, since programs size their array by it.
    return spline ? spline->spans + 1 : -1;
}
int VoCurveAttributes::numberOfCVs() const {
    zq_spline* spline = splineOf(this);
    return spline ? vertexCount(spline) : -1;
}
curveFormType VoCurveAttributes::form() const {
    zq_spline* spline = splineOf(this);
    return spline ? api::formOf(spline) : kInvalidCurve;
}
VoStatusCode VoCurveAttributes::knotVector(double knots[]) const {
    const zq_spline* spline = splineOf(this);
    if (!spline) return kInvalidWrapper;
    if (!knots) return kInvalidArgument;
    // Passes over the knots that lie before the first span. For a cubic of 4 spans it starts at
    // knots[2] and copies 5 values, up to knots[6].
    std::copy_n(spline->knots.data() + spline->degree - 1, spline->spans + 1, knots);
    return kSuccess;
}
VoStatusCode VoCurveAttributes::CVsUnaffectedPosition(double CVs[][4], int multiplicity[]) const {
    zq_spline* spline = splineOf(this);
    if (!spline) return kInvalidWrapper;
    if (!CVs || !multiplicity) return kInvalidArgument;
    // Both arrays need room for this many entries, the number that numberOfCVs() answers.
    const int count = vertexCount(spline);
    const std::vector<double*> positions =
        api::unaffectedPositions(spline, DAG_ss_get_dag_node(VoFriend::parentOf(this)));
    // Stops at count, so the repeated CVs of a periodic curve aren't written. Each row takes four
    // doubles.
    for (int i = 0; i < count; ++i) std::copy_n(positions[i], 4, CVs[i]);
    // Each CV is written out singly, so its multiplicity is 1.
    std::fill_n(multiplicity, count, 1);
    return kSuccess;
}
