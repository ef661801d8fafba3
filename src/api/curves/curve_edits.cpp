// VoCurve: changing a curve.
#include <algorithm>
#include <cmath>

#include "api/core/guards.h"
#include "api/core/messages/updates.h"
#include "api/curves/numbers.h"
#include "api/curves/splines.h"
#include "application/undo.h"
#include "base/rounding.h"
#include "events/events.h"
#include "geometry/unmoved_places.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/standstills.h"
#include "scene/described/attribute_edits.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/spline_edits.h"
#include "shapes/drawn/growing.h"
#include "shapes/weights.h"
#include "vorel/VoCurve.h"

void VoCurve::updatePerform() {
    // Updates the node and not the record. The edits below call this after the change is complete.
    performGeometryUpdate(VoFriend::getCurveDagNode(this), m_immediate, m_pending);
}

/// Runs an edit that answers false when it fails, with an error of its own or none.
template <class Report, class Edit>
VoStatusCode VoCurve::change(Report vertices, Edit edit, int error) {
    // A failed edit returns before the update. An error of 0 stands for no number of its own and
    // gives plain kFailure.
    if (!DAG_edit_zq_spline(recordOf<Spline_surface>(this), vertices, edit))
        return error ? fail(error) : kFailure;
    updatePerform();
    return kSuccess;
}

VoStatusCode VoCurve::doUpdates(bool on) {
    if (!recordOf<Spline_surface>(this)) return kInvalidWrapper;
    setGeometryDoUpdates(m_immediate, m_pending, on);
    return kSuccess;
}

// ---- Knots and vertices

VoStatusCode VoCurve::setKnotVector(const double knots[]) {
    Spline_surface* record = recordOf<Spline_surface>(this);
    const int count = numberOfKnots();
    if (!record || count < 2) return kInvalidWrapper;
    if (!knots) return fail(14000, kInvalidArgument);
    if (!api::areAscending(knots, count)) return fail(14001, kInvalidArgument);
    if (!api::haveOpenEnds(knots, count)) return fail(14002, kInvalidArgument);
    DAG_edit_zq_spline(record, Vertices::Keep, [&](zq_spline* spline) {
        const bool periodic = zq_get_form_bs(spline) == ZQ_FORM_PERIODIC;
        // The caller gives just the knots that numberOfKnots() counts. allKnots() works out the
        // full list from them, and needs the degree, the spans and whether the curve is periodic
        // to do so.
        spline->knots = api::allKnots(knots, spline->degree, spline->spans, periodic);
        return true;
    });
    updatePerform();
    return kSuccess;
}

VoStatusCode VoCurve::setRealKnotVector(const double knots[]) {
    Spline_surface* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    // Here the caller gives the complete list, so the check runs over realNumberOfKnots() values
    // and nothing is filled in.
    if (!knots || !api::areAscending(knots, realNumberOfKnots())) return kInvalidArgument;
    DAG_edit_zq_spline(record, Vertices::Keep, [&](zq_spline* spline) {
        std::copy_n(knots, spline->knots.size(), spline->knots.begin());
        // Knots set one by one need not repeat across a seam, so the curve can no longer count as
        // closed or periodic.
        spline->form = ZQ_FORM_OPEN;
        return true;
    });
    updatePerform();
    return kSuccess;
}

VoStatusCode VoCurve::setCVsUnaffectedPosition(const double CVs[][4]) {
    Spline_surface* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    if (!CVs) return kInvalidArgument;
    if (!record->node) return kFailure;
    // One entry is read for each vertex, and all are checked before the first is written, so a bad
    // one leaves the curve untouched.
    if (!api::areSound({CVs, static_cast<size_t>(api::vertexCount(record))})) return kInvalidArgument;
    // Pointers to where the positions are stored, one per vertex. The edit writes through them.
    const std::vector<double*> positions =
        api::unaffectedPositions(DAG_ss_get_zq_spline(record), record->node);
    {
        // The inner block ends this object's life before updatePerform(), so the change is
        // complete when the update runs.
        const UnmovedPlacesEdit recorded(record->node);
        DAG_edit_zq_spline(record, Vertices::Keep, [&](zq_spline*) {
            const int count = api::vertexCount(record);
            // Where two entries belong to the same vertex, both are written to it and the one with
            // the higher index stays.
            for (int i = 0; i < count; ++i)
                api::forSameVertices(record, i, [&](int same) { std::copy_n(CVs[i], 4, positions[same]); });
            return true;
        });
    }
    updatePerform();
    return kSuccess;
}

VoStatusCode VoCurve::setCVsUnaffectedPositionInclMultiples(const double CVs[][4]) {
    return setCVsUnaffectedPosition(CVs);
}

// ---- Growing

VoStatusCode VoCurve::append(const double position[4], VoPointType type) {
    Spline_surface* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    if (!position) return fail(14045, kInvalidArgument);
    if (type != kCV && type != kEditPoint) return fail(14046, kInvalidArgument);
    // A periodic curve has no end to grow from.
    if (!record->node || form() == kPeriodic) return kFailure;
    if (!api::isSound(position)) return kInvalidArgument;

    double matrix[4][4], point[4];
    // The position is given in world space, while the vertices are kept in the node's own, hence
    // the inverse.
    MO_get_inverse_global_matrix(record->node, matrix, true);
    api::transformed(position, matrix, point);
    const auto appendPoint = type == kCV ? MC_append_cv : MC_append_edit_point;
    const qxHearthBase::RecordsStay stay;
    const bool grown =
        DAG_edit_zq_spline(record, Vertices::Keep, [&](zq_spline* s) { return appendPoint(s, point); });
    if (grown) performGeometryUpdate(record->node, m_immediate, m_pending);
    return kSuccess;
}

VoStatusCode VoCurve::insert(double t) {
    Spline_surface* record = recordOf<Spline_surface>(this);
    const zq_spline* spline = DAG_ss_get_zq_spline(record);
    if (!spline) return kInvalidWrapper;
    if (!record->node) return fail(14043);
    // The negated range also refuses a NaN.
    if (!(t >= spline->start() && t <= spline->end())) return kInvalidArgument;
    // A new knot shifts the vertices after it and recomputes some near t, so the edit runs with
    // Vertices::Follow, unlike append(), which adds at the end and uses Keep.
    if (!DAG_edit_zq_spline(record, Vertices::Follow,
                            [t](zq_spline* s) { return MC_insert_edit_point(s, t); }))
        return fail(14044);
    updatePerform();
    return kSuccess;
}

VoStatusCode VoCurve::extendCurve(double distance, double endCV[4]) {
    Spline_surface* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    if (numberOfSpans() < 1) return fail(14049);
    if (api::vertexCount(record) < 4) return fail(14050);
    // A curve outside the scene may be changed just by the wrapper that owns it. The other edits
    // that allow such curves use the same test.
    if (!record->node && !m_ownsRecord) return fail(14051);
    // Refuses zero, negative distances and a NaN in one comparison.
    if (!(distance > 0)) return kFailure;
    return change(Vertices::Keep, [&](zq_spline* spline) {
        // Remembered before the extension, because the old end is needed as a knot afterwards.
        // With an end of 4 and a distance of 1.5 the curve runs to 5.5 and gets a knot at 4, which
        // makes the new piece a span of its own.
        const double end = spline->end();
        if (nurbs::onwardAt(*spline, end).order < 3) return false;  // it rests there, and would turn back
        if (zq_bs_xtd_right(spline, end + distance) != 0 || zq_bs_add_kn(end, 1, spline) < 0) return false;
        if (!MC_all_weights_positive(spline)) return false;  // it would run through infinity
        // endCV is optional and is filled after the last check, so a failed extension leaves it
        // unwritten.
        if (endCV) std::copy_n(spline->cv(spline->cvCount() - 1), 4, endCV);
        return true;
    });
}

VoStatusCode VoCurve::adjustEndSpan(double distance) {
    Spline_surface* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    if (numberOfSpans() < 1) return fail(14055);
    if (!record->node && !m_ownsRecord) return fail(14056);
    if (!(distance > 0)) return kFailure;
    return change(Vertices::Keep, [&](zq_spline* spline) {
        double last[4];
        // Extending moves the last vertex, so it is saved here and put back below. The curve then
        // still ends where it did, with a last span of the new length.
        std::copy_n(spline->cv(spline->cvCount() - 1), 4, last);
        // The knot where the last span begins. For degree 3 and 4 spans with knots 0 0 0 1 2 3 4 4
        // 4 the index is 5 and the knot 3, so a distance of 0.5 gives an end of 3.5 and a distance
        // of 2 an end of 5.
        const double start = spline->knots[spline->degree + spline->spans - 2];
        if (zq_bs_xtd_right(spline, start + distance) != 0) return false;
        std::copy_n(last, 4, spline->cv(spline->cvCount() - 1));
        // Putting the old vertex back is not enough by itself: the edit counts as failed unless
        // the weights are still positive.
        return MC_all_weights_positive(spline);
    });
}

// ---- Other shapes of the same curve

VoStatusCode VoCurve::incrementDegree() {
    Spline_surface* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    if (numberOfSpans() < 1) return fail(14052);
    if (!record->node && !m_ownsRecord) return fail(14053);
    return change(
        Vertices::Follow,
        [](zq_spline* spline) {
            // The raised curve is a new spline, and its contents are then transferred into the one
            // the record holds, so the record keeps its spline. A null result or a failed transfer
            // both end in 14054.
            zq_spline* higher = zq_bs_deg_up(spline);
            return higher && zq_bs_transfer(&higher, spline) == 0;
        },
        14054);
}

VoStatusCode VoCurve::reverseCurve() {
    Spline_surface* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    if (!record->node && !m_ownsRecord) return fail(14047);
    // Works on the record and not through change(), so the update has to be called here.
    if (!MO_reverse_curve(record)) return fail(14048);
    updatePerform();
    return kSuccess;
}

VoStatusCode VoCurve::trimCurve(double t0, double t1) {
    Spline_surface* record = recordOf<Spline_surface>(this);
    if (!record) return kInvalidWrapper;
    // t1 must lie beyond t0 by more than kNothing. Equal or swapped parameters and a NaN all fail
    // this test.
    if (!(t1 - t0 > qx::kNothing)) return kInvalidArgument;
    if (!record->node && !m_ownsRecord) return fail(14057);
    return change(
        Vertices::Follow,
        [&](zq_spline* spline) {
            // Parameters outside the curve are not tested here; if no piece comes back, the edit
            // fails with 14058.
            zq_spline* piece = zq_bs_trim(t0, t1, spline);
            return piece && zq_bs_transfer(&piece, spline) == 0;
        },
        14058);
}

VoStatusCode VoCurve::periodicToNonPeriodic() const {
    Spline_surface* record = recordOf<Spline_surface>(this);
    if (!record) return fail(14039);
    // Limited to curves outside the scene, which is why the spline is edited directly below and no
    // update follows.
    if (record->node) return fail(14040);
    zq_spline* spline = DAG_ss_get_zq_spline(record);
    // Merely closed curves are refused along with open ones, since the conversion has something to
    // undo on a periodic curve alone.
    if (!spline || zq_get_form_bs(spline) != ZQ_FORM_PERIODIC) return fail(14041);
    const bool done =
        nurbs::editVertices(*spline, Vertices::Follow, [&] { return zq_bs_mek(spline, 0) == 0; });
    return done ? kSuccess : fail(14042);
}
