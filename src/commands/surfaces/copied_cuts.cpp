#include "commands/surfaces/copied_cuts.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "commands/commands.h"
#include "commands/trim/drawers.h"
#include "commands/trim/further_faces.h"
#include "geometry/edits/followed_curves.h"
#include "geometry/trims/pick_insides.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/evaluate/standstills.h"
#include "nurbs/meeting/intersect.h"
#include "nurbs/rings.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/regions/uv_clip.h"
#include "shapes/regions/uv_meetings.h"

using qxLinear::Point;
using qxLinear::Vector;

bool MO_tell_cut_copies(const std::vector<const MO_Curve_on_Surface*>& cuts,
                        std::vector<MetSurface>& surfaces) {
    std::unordered_map<uint64_t, bool> areInsidesGone;  // by the numbers that copied lines have
    for (const MO_Curve_on_Surface* cut : cuts)
        if (const uint64_t number = MO_cos_number(cut))
            if (const std::set<CutPart> parts = MO_parts_cut_off({cut}); parts.size() == 1)
                areInsidesGone.emplace(number, parts.begin()->isInsideGone());
    if (areInsidesGone.empty()) return false;
    std::unordered_map<const Dag_node*, bool> ofBodies;
    for (const MetSurface& surface : surfaces)
        for (auto* line = DAG_get_curves_on_surface(surface.its.node); line; line = line->next)
            if (line->flags & COS_OF_ORIGINAL)
                if (const auto its = areInsidesGone.find(MO_cos_number(line)); its != areInsidesGone.end())
                    ofBodies.emplace(DAG_get_parent(surface.its.node), its->second);
    for (MetSurface& surface : surfaces)  // also the floors of pockets, which nothing has cut
        if (const auto its = ofBodies.find(DAG_get_parent(surface.its.node)); its != ofBodies.end())
            surface.isInsideGone = its->second;
    return !ofBodies.empty();
}

namespace {

/// The rim of a copy's hole, or a part of it.
struct Rim {
    const zq_spline* line;
    const Dag_node* body;  ///< null for the original
};

/// Rims that only touch, as of slots next to each other, do so at their ends, or run along each other.
bool doCross(const zq_spline& a, const zq_spline& b, double near) {
    const auto flat = [](const zq_spline& its) {
        zq_spline* const copy = zq_copy(&its);
        if (copy->dim > 2) zq_bs_dim_down(copy);
        return ZqOwned<zq_curve>(zq_crv_bs(copy));
    };
    const ZqOwned<zq_curve> one = flat(a), other = flat(b);
    const auto search = zq_bld_ccxh_eps(one.get(), other.get(), near);
    if (!search || zq_x_crv_crv_eps(search.get()) != 0) return false;
    const auto isWithin = [](const zq_spline& its, double t) {
        constexpr double kEnd = 1e-4;
        const double share = (t - its.start()) / (its.end() - its.start());
        return share > kEnd && share < 1 - kEnd;
    };
    return std::ranges::any_of(search->hits, [&](const zq_ccxd& hit) {
        constexpr double kSlant = 0.01;
        const Vector along = nurbs::directionAt(a, hit.t1), others = nurbs::directionAt(b, hit.t2);
        return !hit.overlap && (isWithin(a, hit.t1) || isWithin(b, hit.t2)) &&
               cross(along, others).length() > kSlant;
    });
}

/// In a long row few lie side by side along it.
int axisToSweep(const std::vector<Rim>& rims) {
    const auto crowdAlong = [&](int axis) {
        double low = HUGE_VAL, high = -HUGE_VAL, lengths = 0;
        for (const Rim& rim : rims) {
            const zq_mmbox& box = *zq_box(rim.line);
            low = std::min(low, box.min[axis]), high = std::max(high, box.max[axis]);
            lengths += box.max[axis] - box.min[axis];
        }
        return lengths / (high - low);
    };
    return crowdAlong(0) < crowdAlong(1) ? 0 : 1;
}

bool doAnyCross(std::vector<Rim> rims, const zq_surface& ground, double tolerance) {
    const int axis = axisToSweep(rims);
    const auto startOf = [=](const Rim& rim) { return zq_box(rim.line)->min[axis]; };
    std::ranges::sort(rims, {}, startOf);
    const auto doMeet = [&](const zq_spline& a, const zq_spline& b) {
        const Point at = nurbs::pointAt(a, a.start());
        return zq_box_box_meet(zq_box(&a), zq_box(&b), 2) &&
               doCross(a, b, uvnet::reachAt({at[0], at[1]}, &ground, tolerance));
    };
    for (auto its = rims.begin(); its != rims.end(); ++its) {
        const double end = zq_box(its->line)->max[axis];
        for (auto other = its + 1; other != rims.end() && startOf(*other) <= end; ++other)
            if (its->body != other->body && doMeet(*its->line, *other->line)) return true;
    }
    return false;
}

}  // namespace

bool MO_do_copies_overlap(const std::vector<const MO_Curve_on_Surface*>& cuts,
                          const std::vector<MetSurface>& copies, const std::vector<MetSurface>& plate,
                          double tolerance) {
    std::unordered_set<uint64_t> numbers;
    for (const MetSurface& copy : copies)
        for (auto* line = DAG_get_curves_on_surface(copy.its.node); line; line = line->next)
            if (line->flags & COS_OF_ORIGINAL) numbers.insert(MO_cos_number(line));
    std::unordered_set<const MO_Command*> drawers;  // of the original's rims
    for (const MO_Curve_on_Surface* cut : cuts)
        if (const MO_Command* drawer = MO_cos_drawer(cut);
            drawer && !drawer->isStale() && numbers.contains(MO_cos_number(cut)))
            drawers.insert(drawer);
    return std::ranges::any_of(plate, [&](const MetSurface& face) {
        std::vector<Rim> rims;
        for (const MetLine& line : face.lines)
            if (const MetSurface& copy = copies[line.cutter]; copy.isCopy())
                rims.push_back({line.curve.spline.get(), DAG_get_parent(copy.its.node)});
        for (auto* line = DAG_get_curves_on_surface(face.its.node); line; line = line->next)
            if (!DAG_is_curve_waiting(line) && drawers.contains(MO_cos_drawer(line)))
                rims.push_back({line->spline, nullptr});
        return doAnyCross(std::move(rims), *face.its.surface, tolerance);
    });
}

bool MO_leave_further_lines(MetSurface& copy, double tolerance) {
    bool isAllThere = true;
    for (const MetLine& whole : std::exchange(copy.lines, {})) {
        const zq_spline& line = *whole.curve.spline;
        if (MO_runs_along_edges(line, copy, tolerance)) continue;
        double length = 0;
        for (const CurveStretch& part : MO_meeting_within_faces(copy.faces.get(), line, nullptr, line)) {
            length += part.to - part.from;
            if (ZqOwned<zq_spline> its{zq_bs_trim(part.from, part.to, &line)})
                copy.lines.push_back(
                    {{std::move(its), whole.curve.sides, whole.curve.met}, whole.cutter, whole.doTouch});
        }
        isAllThere = isAllThere && length > 0.999 * (line.end() - line.start());
    }
    return isAllThere && (copy.lines.empty() || !DAG_get_disp_invisible(copy.its.node));
}

void MO_cut_copies(const std::vector<MetSurface>& copies, const DrawnCurves& drawn) {
    for (const MetSurface& copy : copies) {
        if (!copy.isCopy()) continue;
        std::vector<MO_Curve_on_Surface*> lines;
        bool isCut = false;
        for (MO_Curve_on_Surface* line : drawn)
            if (line && line->surfaceNode == copy.its.node) {
                isCut |= MO_cos_is_trim_boundary(line);
                if (!DAG_is_curve_waiting(line)) lines.push_back(line);
            }
        if (isCut || lines.empty()) continue;
        MO_cmd_current()->object->declare();  // picks ask who draws the curves
        trimAgainBeside(copy.its.node, DAG_get_trim_face_list(copy.its.node) + 1, lines, *copy.isInsideGone);
    }
}
