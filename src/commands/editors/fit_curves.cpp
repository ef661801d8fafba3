#include "commands/editors/fit_curves.h"

#include <algorithm>
#include <cmath>

#include "application/undo.h"
#include "commands/commands.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/shapes/geometry.h"
#include "shapes/curves/segments.h"
#include "shapes/rebuild/refit.h"

namespace {

const CommandRow row(FitCurves::kNumber, kPlainCommand, makeCommand<FitCurves>);

constexpr double kShortest = 0.001;  ///< of the reference: a segment is at least so long

/// The nearest curve of that kind to a stretch of another one.
ZqOwned<zq_spline> fitted(const zq_spline& reference, const FitSegment& segment) {
    const auto at = [&](double share) { return std::lerp(reference.start(), reference.end(), share); };
    const ZqOwned<zq_spline> part(zq_bs_trim(at(segment.from), at(segment.to), &reference));
    if (!part) return nullptr;
    ZqOwned<zq_spline> fit(
        zq_bld_bs_kn(3, nullptr, nullptr, 0, segment.degree, segment.spans, 0, ZQ_FORM_OPEN, 1));
    constexpr int kPasses = 5;
    return fit && MC_bs_mvls_fit_crv(part.get(), fit.get(), kPasses) >= 0 ? std::move(fit) : nullptr;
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
            segments.insert(segments.begin() + static_cast<ptrdiff_t>(i), {end, next});
            curves.insert(curves.begin() + static_cast<ptrdiff_t>(std::min(i, curves.size())), {});
            fits.insert(fits.begin() + static_cast<ptrdiff_t>(std::min(i, fits.size())), {});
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
    FitSegment second = segment;
    segment.to = second.from = share;
    const auto behind = [=](auto& list) {
        return list.begin() + std::min<ptrdiff_t>(number + 1, std::ssize(list));
    };
    segments.insert(behind(segments), second);
    curves.insert(behind(curves), Output<Dag_node*>());
    fits.insert(behind(fits), OwnShape<zq_spline>());
    return true;
}

/// Its curves keep their ends, whoever moves them.
void FitCurves::declare() {
    command_fields::Things things;
    command_fields::eachThingOf(*this, [&](auto& thing) { things(thing); });
    for (const auto& curve : curves)
        if (curve.value) things.constructors.push_back(curve.value);
    MO_cmd_set_references(command(), things.constructors, things.targets);
}

int FitCurves::run() {
    const zq_spline* along = reference->xyzCurve(true);
    if (!along) return 1;
    curves.resize(segments.size()), fits.resize(segments.size());
    int status = 0;
    for (size_t i = 0; i < segments.size(); ++i) {
        const ZqOwned<zq_spline> now = curves[i].value ? MO_copy_world_spline(curves[i]) : nullptr;
        // Who rebuilds one of them wants it so from then on.
        if (now && fits[i] && (now->degree != fits[i]->degree || now->spans != fits[i]->spans))
            segments[i].degree = now->degree, segments[i].spans = now->spans;
        ZqOwned<zq_spline> fit = fitted(*along, segments[i]);
        if (!fit) {
            status = 1;
            continue;
        }
        OwnShape<zq_spline> made(ZqOwned<zq_spline>(zq_copy(fit.get())));
        if (now && fits[i] == made && hasSameEnds(*now, *made)) continue;
        if (show(curves[i], fit.release(), "fit_curve")) fits[i] = std::move(made);
    }
    return status;
}

/// Without a curve it goes on with the others.
bool FitCurves::onDagDeleted(Dag_node* node) {
    if (VO_undo_is_active()) return true;
    return MO_cmd_edit(command(), [=](BaseCommand& object) {
        auto& fit = static_cast<FitCurves&>(object);
        const auto curve = std::ranges::find(fit.curves, node, &Output<Dag_node*>::value);
        if (curve == fit.curves.end() || fit.curves.size() < 2) return false;
        const ptrdiff_t number = curve - fit.curves.begin();
        fit.curves.erase(curve);
        fit.segments.erase(fit.segments.begin() + number), fit.fits.erase(fit.fits.begin() + number);
        return true;
    });
}
