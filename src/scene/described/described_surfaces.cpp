/*
 * Turns a profile curve about an axis into a surface and hangs a description on it.
 * MO_revolve_curve builds the surface, raises its degrees and passes it to
 * MO_describe_as_revolved, which also works for surfaces made elsewhere. The description is one
 * linked list: the record with the angles, then the axis, then the records of the profile.
 */
#include "scene/described/described_surfaces.h"

#include <algorithm>

#include "application/lists.h"
#include "nurbs/build.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surface_knots.h"
#include "scene/described/described_curves.h"
#include "shapes/surfaces.h"

namespace {

constexpr uint16_t kHidden = 0x100;

AxisAttributes* axisThrough(const double* start, const double* end) {
    auto* axis = MO_new_attribute<AxisAttributes>();
    LineFields& line = *axis;
    std::copy_n(start, 3, line.first);
    std::copy_n(end, 3, line.second);
    double middle[3];
    zq_V_aApbB(0.5, start, 0.5, end, middle, 3);
    MO_add_key_point(axis, KEY_START, false, kHidden, start);
    MO_add_key_point(axis, KEY_END, false, kHidden, end);
    MO_add_key_point(axis, KEY_MIDDLE, false, kHidden, middle);
    return axis;
}

/// What the profile was built as, or else a copy of it.
Attributes* profileOf(const zq_spline* spline) {
    const Attributes* known = MO_spline_first_attribute(const_cast<zq_spline*>(spline));
    // Known records are copied, so the list on the profile stays independent of the one on the
    // surface.
    Attributes* list = known ? MO_copy_attribute_list(known) : MO_curve_attribute_from_spline(spline, true);
    for (Attributes* record : VO_ll_items(list)) {
        auto* piece = record->kind == ATTRIBUTE_CURVE ? static_cast<CurveAttributes*>(record) : nullptr;
        // On the surface there is no such curve to fall back on, so the record gets its own copy.
        if (piece && !piece->spline) piece->spline = zq_bs_copy(spline);  // "the curve it hangs on"
        for (Keypoint* point : VO_ll_items(record->keyPoints)) point->display = kHidden;
    }
    return list;
}

}  // namespace

zq_surface* MO_revolve_curve(const double* axisStart, const double* axisEnd, double startAngle,
                             double endAngle, const zq_spline* profile) {
    double axis[3];
    if (!axisStart || !axisEnd || !profile) return nullptr;
    // The direction counts: swapping the two points reverses the sense of the rotation.
    zq_V_AmB(axisEnd, axisStart, axis, 3);
    zq_surface* surface = zq_srf_rev_seg_fit(profile, axisStart, axis, startAngle, endAngle);
    if (!surface) return nullptr;
    MS_raise_degree_U(surface, 3);
    MS_raise_degree_V(surface, 3);
    MO_describe_as_revolved(surface, axisStart, axisEnd, startAngle, endAngle, profile);
    return surface;
}

void MO_describe_as_revolved(zq_surface* surface, const double* axisStart, const double* axisEnd,
                             double startAngle, double endAngle, const zq_spline* profile) {
    auto* list = MO_new_attribute<RevolvedAttributes>();
    list->startAngle = startAngle;
    list->endAngle = endAngle;
    Attributes* first = list;
    VO_ll_append(first, static_cast<Attributes*>(axisThrough(axisStart, axisEnd)));
    Attributes* last = first->next;
    // The profile may bring several records, so its list is linked behind the axis by hand, in
    // both directions.
    last->next = profileOf(profile);
    if (last->next) last->next->prev = last;
    MO_attach_attribute(surface, list);
}
