#include "commands/editors/fit_curves.h"

#include <algorithm>
#include <cmath>

#include "application/undo.h"
#include "commands/commands.h"
#include "display/views/units.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/node.h"
#include "scene/shapes/geometry.h"
#include "shapes/curves/samples.h"
#include "shapes/curves/segments.h"
#include "shapes/rebuild/refit.h"
#include "system/user_messages.h"

namespace {

const CommandRow row(FitCurves::kNumber, kPlainCommand, makeCommand<FitCurves>);

constexpr double kShortest = 0.001;  ///< of the reference: a segment is at least so long

/// With the stretch's own parameters: it may be met exactly.
double fitByParameters(const zq_spline& part, zq_spline& fit) {
    const double start = fit.start(), end = fit.end();
    zq_bs_chv_ln(&fit, part.start(), part.end());
    zq_cpl places = MC_cpl_sample_bs(&fit, 2 * fit.degree + 1 + 10 * part.cvCount() / fit.spans);
    for (int i = 0; i < places.count(); ++i) zq_eval_bs_0(places.point(i)[3], &part, places.point(i));
    const double off = MC_bs_fit_cpl(&fit, places, true) ? MC_apart_at_most(&part, &fit) : HUGE_VAL;
    zq_bs_chv_ln(&fit, start, end);
    return off;
}

struct Fit {
    ZqOwned<zq_spline> curve;
    double off = 0;  ///< at most
};

/// The nearest curve of that kind to a stretch of another one.
Fit fitted(const zq_spline& reference, const FitSegment& segment) {
    const auto at = [&](double share) { return std::lerp(reference.start(), reference.end(), share); };
    const ZqOwned<zq_spline> part(zq_bs_trim(at(segment.from), at(segment.to), &reference));
    if (!part) return {};
    const auto even = [&] {
        return ZqOwned<zq_spline>(
            zq_bld_bs_kn(3, nullptr, nullptr, 0, segment.degree, segment.spans, 0, ZQ_FORM_OPEN, 1));
    };
    ZqOwned<zq_spline> byLength = even(), byParameters = even();
    constexpr int kPasses = 5;
    const double off = byLength ? MC_bs_mvls_fit_crv(part.get(), byLength.get(), kPasses) : -1;
    if (off < 0) return {};
    constexpr double kClearly = 0.5;  // even speed is worth something
    const double offByParameters = fitByParameters(*part, *byParameters);
    if (offByParameters < kClearly * off) return {std::move(byParameters), offByParameters};
    return {std::move(byLength), off};
}

bool hasSameEnds(const zq_spline& a, const zq_spline& b) {
    const auto apart = [&](bool atEnd) {
        double P[4], Q[4];
        zq_eval_bs_0(atEnd ? a.end() : a.start(), &a, P);
        zq_eval_bs_0(atEnd ? b.end() : b.start(), &b, Q);
        return std::hypot(P[0] - Q[0], P[1] - Q[1], P[2] - Q[2]);
    };
    return std::max(apart(false), apart(true)) < 1e-9;
}

}  // namespace

template class CommandOf<FitCurves>;

int FitCurves::locate(double share, bool fills) {
    double end = 0;  // of what is covered so far
    for (size_t i = 0; i <= segments.size(); ++i) {
        const bool isLast = i == segments.size();
        const double next = isLast ? 1 : segments[i].from;
        if (fills && share < next && share >= end && next - end > kShortest) {
            segments.insert(segments.begin() + static_cast<ptrdiff_t>(i), {.from = end, .to = next});
            return static_cast<int>(i);
        }
        if (isLast) break;
        if (share < segments[i].to) return static_cast<int>(i);
        end = segments[i].to;
    }
    return -1;
}

double FitCurves::moveEnd(int number, bool isEnd, double share) {
    FitSegment& segment = segments.at(number);
    const double before = number > 0 ? segments[number - 1].to : 0,
                 after = number + 1 < std::ssize(segments) ? segments[number + 1].from : 1;
    if (isEnd) return segment.to = std::clamp(share, std::min(segment.from + kShortest, after), after);
    return segment.from = std::clamp(share, before, std::max(before, segment.to - kShortest));
}

bool FitCurves::split(double share) {
    const int number = locate(share, false);
    if (number < 0) return false;
    FitSegment& segment = segments[number];
    if (share < segment.from + kShortest || share > segment.to - kShortest) return false;
    const FitSegment second{share, segment.to, segment.degree, segment.spans};
    segment.to = share;
    segments.insert(segments.begin() + number + 1, second);
    return true;
}

void FitCurves::declare() {
    command_fields::Things its = things();
    for (const FitSegment& segment : segments)
        if (segment.curve) its.constructors.push_back(segment.curve.value);
    MO_cmd_set_references(command(), its.constructors, its.targets);
}

int FitCurves::run() {
    const zq_spline* along = reference->xyzCurve(true);
    if (!along) return 1;
    int status = 0;
    double off = 0;
    for (FitSegment& segment : segments) {
        const ZqOwned<zq_spline> now = segment.curve ? MO_copy_world_spline(segment.curve) : nullptr;
        // Who rebuilds one of them wants it so from then on.
        if (now && segment.fit && (now->degree != segment.fit->degree || now->spans != segment.fit->spans))
            segment.degree = now->degree, segment.spans = now->spans;
        auto [fit, itsOff] = fitted(*along, segment);
        if (!fit) {
            status = 1;
            continue;
        }
        off = std::max(off, itsOff);
        OwnShape<zq_spline> made(ZqOwned<zq_spline>(zq_copy(fit.get())));
        if (now && segment.fit == made && hasSameEnds(*now, *made)) continue;
        if (show(segment.curve, fit.release(), "fit_curve")) segment.fit = std::move(made);
    }
    // Users have said how many spans there are, and see by this whether these will do.
    UNITS_to_display(0, &off);
    api_prompt_printf("Fit on %s:  Max. error %6.4f.", reference->node()->name.c_str(), off);
    return status;
}

/// Without its last curve it ends.
bool FitCurves::onDagDeleted(Dag_node* node) {
    const bool isLast = segments.size() == 1 && segments[0].curve.value == node;
    return (VO_undo_is_active() || !isLast) && CommandOf::onDagDeleted(node);
}
