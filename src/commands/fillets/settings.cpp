/*
 * Turns the settings of fillets and sheets into options for the engine, and brings the surfaces
 * that come back into the shape asked for. The options settle radius, form, continuity and
 * tolerances first. Afterwards surfaces can be clipped or run on along v, rebuilt with given
 * degrees and spans, and cut at their knots. Surfaces are passed by ownership and replaced on the
 * way, even where the result misses the tolerances; the boolean answers only report that.
 */
#include "commands/fillets/settings.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <numeric>
#include <utility>

#include "base/linear/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/fillets/fillet_ends.h"
#include "shapes/joints/edge_parts.h"
#include "shapes/offsets/calm_extension.h"
#include "shapes/reading/pinches.h"
#include "shapes/surfaces.h"

/// Exactly so many spans may come only so near.
static bool isAsAsked(const SheetInForm& made, const JointDeviation& tolerances) {
    // With a gap of 0.001, a deviation of up to 0.002 still passes, provided the rebuilding itself
    // reports success.
    constexpr double kMost = 2;  // gaps
    return made.isAsAsked && made.deviation <= kMost * tolerances.gap;
}

bool SheetControl::form(ZqOwned<zq_surface>& sheet, const JointDeviation& tolerances) const {
    if (!isExplicit || !sheet) return true;
    // The degree across is never lowered: a sheet of degree 3 stays at 3 when 2 is asked for.
    const SheetForm asked{std::max(degreeAcross, sheet->u.degree), degreeAlong, evenSpans};
    SheetInForm made = MS_sheet_in_form(std::move(sheet), asked, tolerances, mostSpans);
    sheet = std::move(made.surface);
    return isAsAsked(made, tolerances);
}

std::vector<ZqOwned<zq_surface>> SheetControl::parts(ZqOwned<zq_surface> sheet) const {
    if (isExplicit && isInSpans) return MO_in_spans(std::move(sheet));
    std::vector<ZqOwned<zq_surface>> whole;
    if (sheet) whole.push_back(std::move(sheet));
    return whole;
}

int FilletSettings::spanLimit() const {
    return hasExplicitControl ? mostSpans : tolerances.mostSpans;
}

SectionCrown FilletSettings::crownOf() const {
    // Share and height exclude each other, so one of the first two values is 0. A share of 0.2
    // that is flipped gives -0.2.
    const double sign = flipsCrown ? -1 : 1;
    if (crown == ProportionalCrown) return {sign * crownShare, 0, crownShape, crownBias};
    if (crown == AbsoluteCrown) return {0, sign * crownHeight, crownShape, crownBias};
    return {};
}

FilletOptions FilletSettings::options(bool changesOfCurvature) const {
    FilletOptions options;
    options.radius = radius;
    options.form = formFactor;
    // Two of radius, centre radius and form factor count.
    if (parameterType == 1) options.radius = centreRadius / formFactor;
    // With centre radius 2 and radius 4 the form is 0.5. For type 1 it goes the other way: centre
    // radius 2 and form 0.5 give radius 4.
    if (parameterType == 2) options.form = centreRadius / radius;
    // The first balls are sought with the radius, of which nobody has thought then.
    if (method == ByChord || method == ByWidth || method == ByWidthAcross)
        options.width = chord, options.radius = chord / 2;
    // A chord of 6 gives width 6 and a first radius of 3. The least radius has a meaning only
    // where a width drives the radius.
    if (usesMinimumRadius && options.width > 0) options.leastRadius = minimumRadius;

    const bool isCurved = section == Curvature || section == 4 || section == 5;
    if (isCurved)
        options.order = changesOfCurvature ? SectionOrder::CurvatureChange : SectionOrder::Curvature;
    if (section == Knee || section == SoftKnee) {
        // A knee runs on into the sides' curvature, and bends the more in its middle.
        options.order = SectionOrder::Curvature;
        // A form of 0.6 with a knee ratio of 0.5 becomes 0.4. The limit for curvature below
        // applies to knees as well.
        options.form /= 1 + kneeRatio;
    }
    if (section == Ruled) {
        options.order = SectionOrder::Position;
        options.crown = crownOf();
    }
    // More than this, and a section that meets curvatures has two humps.
    if (options.order == SectionOrder::Curvature) options.form = std::min(options.form, 0.78);
    // The limits come after all steps that change the form. Centre radius 9 with radius 10 gives
    // 0.9, which is then cut to 0.78 or 0.7.
    if (options.order == SectionOrder::CurvatureChange) options.form = std::min(options.form, 0.7);

    options.bias = bias;

    options.gap = tolerances.gap;
    options.angle = tolerances.angle;
    // The setting can only tighten the engine's own curvature tolerance. The reach, in turn, is
    // never smaller than the gap.
    options.curvature = std::min(options.curvature, tolerances.curvature);
    options.reach = std::max(tolerances.together, options.gap);
    options.slants[0] = isAlongEdges(startFlow), options.slants[1] = isAlongEdges(endFlow);
    options.mostSpans = spanLimit(), options.evenSpans = hasExplicitControl ? evenSpans : 0;
    return options;
}

bool FilletSettings::form(ZqOwned<zq_surface>& fillet) const {
    if (!fillet) return true;
    SheetForm asked;
    // Without explicit control a ruled section with no crown is asked for as degree 1 across with
    // a single span at most; others go by the default form and the common limit.
    int most = spanLimit();
    if (hasExplicitControl)
        asked = {degreeAcross, degreeAlong, evenSpans};
    else if (section == Ruled && crown == NoCrown)
        asked.degreeAcross = 1, most = 1;
    SheetInForm made = MS_sheet_in_form(std::move(fillet), asked, tolerances.joint(), most);
    fillet = std::move(made.surface);
    // Missing the tolerances counts as a failure only if the user has set degrees and spans
    // explicitly.
    return isAsAsked(made, tolerances.joint()) || !hasExplicitControl;
}

ZqOwned<zq_surface> FilletSettings::clipped(ZqOwned<zq_surface> fillet) const {
    constexpr double kRunsOn = 0.25;
    // An end with the sides stops at its clip value, or at 0 or 1 when clipping is off. Ends along
    // edges stop at 0 or 1 too, and the others run on by a quarter, from -0.25 to 1.25.
    const auto end = [&](int flow, double clip, double side, double beyond) {
        return flow == EndsWithSides ? (isClipped ? clip : side) : isAlongEdges(flow) ? side : beyond;
    };
    const double from = end(startFlow, clipStart, 0, -kRunsOn), to = end(endFlow, clipEnd, 1, 1 + kRunsOn);
    // Comparing exactly is fine, since an unclipped end gets 0 or 1 as a constant. The fillet then
    // passes through untouched.
    return from == 0 && to == 1 ? std::move(fillet) : MO_part_of_fillet(std::move(fillet), from, to);
}

void FilletSettings::clip(SurfaceFillet& fillet, const FaceSide* first, const FaceSide* second) const {
    // The old range has to be read before the surface is replaced; the flags and the lengthening
    // of contacts both compare with it.
    const double before[] = {fillet.surface->v.start(), fillet.surface->v.end()};
    FilletSettings its = *this;
    // An end at a corner must stay where the corner piece joins it, so it is neither clipped nor
    // run on. This is done on a copy of the settings.
    if (fillet.isAtCorner[0]) its.startFlow = EndsWithSides, its.clipStart = 0;
    if (fillet.isAtCorner[1]) its.endFlow = EndsWithSides, its.clipEnd = 1;
    fillet.surface = its.clipped(std::move(fillet.surface));
    const zq_surface::Direction& way = fillet.surface->v;
    for (auto& contacts : fillet.contacts) MS_keep_contacts(contacts, way.start(), way.end());
    // A range of 0 to 8 clipped to 2 to 8 now stops early at its start. An end that has not moved
    // keeps its flag, and one that runs on loses it.
    fillet.stopsEarly[0] = way.start() > before[0] || (way.start() == before[0] && fillet.stopsEarly[0]);
    fillet.stopsEarly[1] = way.end() < before[1] || (way.end() == before[1] && fillet.stopsEarly[1]);
    const FaceSide* const sides[] = {first, second};
    for (const int i : {0, 1})
        if (sides[i]) MS_lengthen_contacts(fillet, i, *sides[i], before, 2 * tolerances.gap);
}

FilletSettings FilletSettings::reversed() const {
    FilletSettings turned = *this;
    // Shares are mirrored and change ends: clips at 0.1 and 0.7 become 0.3 and 0.9.
    turned.clipStart = 1 - clipEnd, turned.clipEnd = 1 - clipStart;
    std::swap(turned.startFlow, turned.endFlow);
    return turned;
}

std::vector<ZqOwned<zq_surface>> MO_in_spans(ZqOwned<zq_surface> sheet) {
    std::vector<ZqOwned<zq_surface>> parts;
    if (!sheet) return parts;
    std::vector<double> knots(sheet->v.knots);
    // Knots may lie outside the range of the surface, as on periodic ones, and must not become
    // cuts.
    std::erase_if(knots, [&](double t) { return t < sheet->v.start() || t > sheet->v.end(); });
    const auto repeated = std::ranges::unique(knots);
    knots.erase(repeated.begin(), repeated.end());
    // Knots 0 0 0 0 1 2 2 2 2 leave 0, 1 and 2, which makes two parts. With only two different
    // knots there is nothing to cut, and the sheet itself is passed on below.
    for (size_t i = 1; i < knots.size() && knots.size() > 2; ++i)
        parts.emplace_back(MS_trim_to_edge_range(sheet.get(), SurfaceEdge{}, knots[i - 1], knots[i]));
    if (parts.empty()) parts.push_back(std::move(sheet));
    return parts;
}

FilletSettings::Finished FilletSettings::finished(std::vector<ZqOwned<zq_surface>> surfaces) const {
    Finished done;
    for (ZqOwned<zq_surface>& surface : surfaces) {
        // Every surface is formed, even after one has failed, and a single failure makes the whole
        // answer false.
        done.areAsAsked &= form(surface);
        if (isInSpans)
            std::ranges::move(MO_in_spans(std::move(surface)), std::back_inserter(done.surfaces));
        else
            done.surfaces.push_back(std::move(surface));
    }
    return done;
}

FilletSettings SectionForm::in(FilletSettings settings) const {
    settings.section = section, settings.parameterType = parameterType;
    settings.formFactor = formFactor, settings.centreRadius = centreRadius;
    return settings;
}

namespace {

/// One of its edges comes back beside the other one.
bool turnsBack(const zq_surface& added) {
    // Compares the directions along v at the two ends of each side. A negative product means that
    // they differ by more than a right angle.
    const auto wayAt = [&](double u, double v) {
        double P[4];
        qxLinear::Vector across, along;
        zq_eval2_1(u, v, &added, P, across.data(), along.data());
        return along;
    };
    return std::ranges::any_of(std::array{added.u.start(), added.u.end()}, [&](double u) {
        return dot(wayAt(u, added.v.start()), wayAt(u, added.v.end())) < 0;
    });
}

/// On a bent way sections may cross before that: then it runs on less far.
void runOn(ZqOwned<zq_surface>& fillet, bool atEnd, double t) {
    constexpr int kHalves = 4;
    const double end = atEnd ? fillet->v.end() : fillet->v.start();
    // Each failure halves the distance: from an end at 8 towards 10 it tries 10, 9, 8.5 and 8.25.
    // If none of them works, the fillet keeps its length.
    for (int i = 0; i < kHalves; ++i, t = std::midpoint(end, t)) {
        // Extending changes the surface in place, so each attempt works on a fresh copy.
        ZqOwned<zq_surface> longer(zq_copy(fillet.get()));
        MS_extend_calmly(*longer, true, atEnd, t);
        // Only the added strip is tested. At the start t lies below the end, hence the sorted
        // bounds.
        const ZqOwned<zq_surface> added(
            MS_trim_to_edge_range(longer.get(), SurfaceEdge{}, std::min(end, t), std::max(end, t)));
        if (!added || turnsBack(*added) || MS_is_pinched(*added)) continue;
        fillet = std::move(longer);
        return;
    }
}

}  // namespace

ZqOwned<zq_surface> MO_part_of_fillet(ZqOwned<zq_surface> fillet, double from, double to) {
    if (!(from < to)) return fillet;
    // Shares refer to the range before anything is run on: from 0 to 8, shares -0.25 and 1.25 mean
    // -2 and 10.
    const double start = fillet->v.start(), end = fillet->v.end();
    const double first = std::lerp(start, end, from), last = std::lerp(start, end, to);
    if (fillet->v.form == ZQ_FORM_OPEN) {
        if (from < 0) runOn(fillet, false, first);
        if (to > 1) runOn(fillet, true, last);
    }
    // The fillet may have run on less far than asked, or not at all if it is closed along v, so
    // the bounds are held within what is there.
    ZqOwned<zq_surface> part(MS_trim_to_edge_range(
        fillet.get(), SurfaceEdge{}, std::max(first, fillet->v.start()), std::min(last, fillet->v.end())));
    return part ? std::move(part) : std::move(fillet);
}
