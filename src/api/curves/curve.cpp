// VoCurve: its life, and the ways to make one.
#include "vorel/VoCurve.h"

#include <algorithm>
#include <cmath>

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "api/curves/numbers.h"
#include "application/lists.h"
#include "application/undo.h"
#include "base/finite.h"
#include "base/linear/points.h"
#include "commands/moved_results.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/numbers/vectors.h"
#include "scene/contents_swap.h"
#include "scene/described/described_curves.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"

// ---- Life

VoCurve::VoCurve() = default;
// With ownsRecord set, this wrapper has to free the record when it goes, unless the record has
// come to belong to a node by then.
VoCurve::VoCurve(bool ownsRecord) : m_ownsRecord(ownsRecord) {}

VoCurve::~VoCurve() {
    freeOwnRecord();
}

void VoCurve::freeOwnRecord() {
    auto* record = recordOf<Spline_surface>(this);
    // A record with a node belongs to the scene and must outlive the wrapper, so it is left alone
    // even if the flag is still set. The flag is cleared either way, which makes a second call
    // harmless.
    if (m_ownsRecord && record && !record->node) DAG_free_spline_surface(nullptr, record);
    m_ownsRecord = false;
}

VoObjectType VoCurve::type() const {
    return kCurveType;
}

VoObject* VoCurve::copyWrapper() const {
    return VoFriend::constructCurve(recordOf<Spline_surface>(this));
}

VoStatusCode VoCurve::deleteObject() {
    auto* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    if (record->node)
        DAG_delete_node(record->node);
    else
        DAG_free_spline_surface(nullptr, record);
    // The record is gone by now. Without this the destructor could try to free it again.
    m_ownsRecord = false;
    performUpdateIfPending();
    return kSuccess;
}

bool VoCurve::isFace() const {
    // False for a plain VoCurve, whose type() is kCurveType. The create methods ask this to refuse
    // open shapes where a face is wanted.
    return type() == kFaceType;
}

// Takes over the spline: it ends up in a new record or is deleted here, so callers must not touch
// it afterwards. A null spline is allowed and gives kNotCreated, which lets callers pass on a
// failed build untested.
VoStatusCode VoCurve::take(zq_spline* spline, Attributes* attributes) {
    if (!spline) return kNotCreated;
    DAG_prepare_zq_spline(spline);
    MO_attach_attribute(spline, attributes);
    if (!qx::arePlaces(spline->cvs)) {
        zq_delete(&spline);
        return kInvalidArgument;
    }
    Spline_surface* record = DAG_new_free_record(spline);
    // Has to come before setData(), which puts the new record in the place of the old one. It also
    // comes after the check of the vertices, so a spline with bad positions leaves the wrapper
    // with the curve it had.
    freeOwnRecord();
    if (setData(record)) return kSuccess;
    DAG_free_spline_surface(nullptr, record);  // there is no scene that it could belong to
    return kFailure;
}

// ---- From numbers

namespace {

constexpr api::SplineNumbers::Errors kErrors = {
    .missing = 14004,
    .spans = 14005,
    .knotCount = 14006,
    .descending = 14007,
    .emptyEnds = 14008,
    .open = 14009,
    .fewSpans = 14010,
    .highDegree = 14011,
    .form = 14012,
    .weight = 14013,
};

// Returns 0 when everything is in order, otherwise the error to report. Multiplicities are checked
// here and then take no part in building the spline.
int check(bool isFace, const api::SplineNumbers& numbers, const int* multiplicity) {
    if (isFace && numbers.form == kOpen) return 14003;
    if (const int error = numbers.check(kErrors)) return error;
    const auto isUsual = [](int m) { return m >= 1 && m <= 3; };
    // A null array is fine, as multiplicities are optional. Otherwise pointCount entries are read:
    // 1, 2, 3 passes, while a single 0 or 4 gives 14014.
    const bool sound = !multiplicity || std::all_of(multiplicity, multiplicity + numbers.pointCount, isUsual);
    return sound ? 0 : 14014;
}

int check(bool isFace, const api::FullSplineNumbers& numbers) {
    return isFace && numbers.form == kOpen ? 14015 : numbers.check();
}

}  // namespace

VoStatusCode VoCurve::create(int deg, curveFormType form, int numKnots, const double knotVector[],
                             int numControlPts, const double controlPoint[][4], const int multiplicity[]) {
    const api::SplineNumbers numbers{deg, form, numKnots, knotVector, numControlPts, controlPoint};
    if (const int error = check(isFace(), numbers, multiplicity)) return fail(error, kInvalidArgument);
    return take(numbers.make(), nullptr);
}

VoStatusCode VoCurve::create(int deg, curveFormType form, const double knotVector[], int numControlPts,
                             const double controlPoint[][4]) {
    const api::FullSplineNumbers numbers{deg, form, knotVector, numControlPts, controlPoint};
    if (const int error = check(isFace(), numbers)) return fail(error, kInvalidArgument);
    return take(numbers.make(), nullptr);
}

// Runs the same checks as create(), but hands the spline to show(), which puts it into the node
// this curve already has instead of making a free record.
VoStatusCode VoCurve::replace(int deg, curveFormType form, int numKnots, const double knotVector[],
                              int numControlPts, const double controlPoint[][4], const int multiplicity[]) {
    const api::SplineNumbers numbers{deg, form, numKnots, knotVector, numControlPts, controlPoint};
    if (const int error = check(isFace(), numbers, multiplicity)) return fail(error, kInvalidArgument);
    return show(numbers.make());
}

VoStatusCode VoCurve::replace(int deg, curveFormType form, const double knotVector[], int numControlPts,
                              const double controlPoint[][4]) {
    const api::FullSplineNumbers numbers{deg, form, knotVector, numControlPts, controlPoint};
    if (const int error = check(isFace(), numbers)) return fail(error, kInvalidArgument);
    return show(numbers.make());
}

// Takes over the spline as take() does: the node gets it, or it is deleted here.
VoStatusCode VoCurve::show(zq_spline* spline) {
    if (!spline) return kNotCreated;
    Spline_surface* record = recordOf<Spline_surface>(this);
    Dag_node* node = DAG_ss_get_dag_node(record);
    // Positions count from 1 while the list search counts from 0, so the node's first spline has
    // position 1.
    const int position = 1 + VO_ll_find_item_number(DAG_get_spline_surface(node), record);
    const qxHearthBase::RecordsStay stay;
    std::optional<qxLinear::AffineMatrix> drawnBefore;
    // Done for the node's first spline alone, and before the replacement, while the node still has
    // its old contents. A value here obliges the function to call MO_cmd_let_change_again()
    // further down.
    if (node && position == 1) drawnBefore = MO_cmd_take_along_as_drawn(node, *spline);
    // The tests run from left to right, so a missing or deleted node is never asked to take the
    // spline. Whichever test stops it, the spline is still ours and has to be deleted.
    if (!node || DAG_is_deleted(node) || !DAG_replace_zq_spline_n(node, position, spline)) zq_delete(&spline);
    if (drawnBefore) MO_cmd_let_change_again(node, *drawnBefore);
    updatePerform();
    return kSuccess;
}

// ---- Arcs and lines

VoStatusCode VoCurve::createArc(const double* center, const double* normal, const double* reference,
                                double radius, double startAngle, double endAngle, int dimension,
                                bool makeCubic) {
    if (!center || !normal || !reference) return fail(14029, kInvalidArgument);
    zq_spline* spline = zq_bs_carc_ang(center, normal, radius, reference, startAngle, endAngle, dimension);
    if (!spline) return kFailure;
    DAG_prepare_zq_spline(spline);
    ArcAttributes* arc = MO_arc_attribute_from_spline(spline);
    // The sweep is held in degrees and the call wants radians: a quarter circle of 90 passes 0 and
    // about 1.571.
    if (arc) zq_bs_chv_ln(spline, 0, qxLinear::toRadians(arc->sweep));
    if (makeCubic) zq_set_deg_bs(spline, 3);
    return take(spline, arc);
}

VoStatusCode VoCurve::createArc(const double start[3], const double end[3], const double other[3],
                                bool circle) {
    // A face needs a closed outline, so three points will do for it just when they are to give the
    // full circle.
    if (isFace() && !circle) return fail(14028, kInvalidArgument);
    if (!start || !end || !other) return fail(14029, kInvalidArgument);
    Attributes* attributes = nullptr;
    // The point in between goes second here, although it is the third parameter of this method.
    zq_spline* spline = MO_arc_3pt(start, other, end, &attributes, circle);
    return spline ? take(spline, attributes) : kFailure;
}

VoStatusCode VoCurve::createLine(const double start[3], const double end[3]) {
    if (isFace()) return kFailure;
    if (!qx::areFinite(start, 3) || !qx::areFinite(end, 3)) return kInvalidArgument;
    Attributes* attributes = nullptr;
    zq_spline* spline = MO_line_spline(start, end, &attributes);
    // No test for null is needed first, since take() answers kNotCreated for it.
    return take(spline, attributes);
}

VoStatusCode VoCurve::createPoint(const double point[3]) {
    if (!point || !std::isfinite(point[0] + point[1] + point[2])) return kInvalidArgument;
    zq_spline* spline = zq_bld_bs_kn(3, nullptr, nullptr, 0, 1, 0, 1, ZQ_FORM_OPEN, 1);
    if (!spline) return kFailure;
    std::copy_n(point, 3, spline->cv(0));
    // The vertex is written directly, coordinates first and then a weight of 1, so a box stored
    // for the spline would no longer fit it. That is why zq_boxdel() follows before take() gets
    // the spline.
    spline->cv(0)[3] = 1;
    zq_boxdel(spline);
    return take(spline, nullptr);
}

// ---- Conics

VoStatusCode VoCurve::createConic(double a, double b, double c, double d, double e, double f,
                                  const double start[2], const double end[2]) {
    if (!start || !end) return fail(14030, kInvalidArgument);
    const double coefficients[] = {a, b, c, d, e, f};
    // The coefficients are classified before anything is built, with the five further results
    // declined by null. A face can use a circle or an ellipse, as the other conics do not close.
    const int type = zq_coef_type(coefficients, 2, nullptr, nullptr, nullptr, nullptr, nullptr);
    if (isFace() && type != ZQ_CONIC_CIRCLE && type != ZQ_CONIC_ELLIPSE) return fail(14031, kInvalidArgument);
    Attributes* attributes = nullptr;
    zq_spline* spline = MO_conic_create(coefficients, start, end, &attributes);
    return spline ? take(spline, attributes) : kFailure;
}

VoStatusCode VoCurve::createEllipse(const double center[3], const double majorAxis[3],
                                    const double minorAxis[3], const double start[3], const double end[3]) {
    if (isFace()) return fail(14035);
    if (!center || !majorAxis || !minorAxis || !start || !end) return kInvalidArgument;
    Attributes* attributes = nullptr;
    zq_spline* spline = MO_ellipse_create(center, majorAxis, minorAxis, start, end, &attributes);
    return spline ? take(spline, attributes) : fail(14036);
}

VoStatusCode VoCurve::createHyperbola(const double center[3], const double majorAxis[3],
                                      const double minorAxis[3], const double start[3], const double end[3]) {
    // A face is refused with 14037 and a curve that could not be built with 14038. The ellipse and
    // the parabola keep the same two cases apart with numbers of their own.
    if (isFace()) return fail(14037);
    if (!center || !majorAxis || !minorAxis || !start || !end) return kInvalidArgument;
    Attributes* attributes = nullptr;
    zq_spline* spline = MO_hyperbola_create(center, majorAxis, minorAxis, start, end, &attributes);
    return spline ? take(spline, attributes) : fail(14038);
}

VoStatusCode VoCurve::createParabola(const double vertex[3], const double focus[3], const double start[3],
                                     const double end[3]) {
    if (isFace()) return fail(14032);
    if (!vertex || !focus || !start || !end) return kInvalidArgument;
    // The axis runs from the vertex to the focus. If the two coincide there is no direction and no
    // focal length, hence the separate error before building.
    if (zq_q_V_equal(vertex, focus, 3)) return fail(14033);
    Attributes* attributes = nullptr;
    zq_spline* spline = MO_parabola_create(vertex, focus, start, end, &attributes);
    return spline ? take(spline, attributes) : fail(14034);
}
