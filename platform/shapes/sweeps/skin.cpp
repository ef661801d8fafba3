#include "shapes/sweeps/skin.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>
#include <vector>

#include "application/tolerances.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/skin.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/chains/paired_corners.h"
#include "shapes/chains/turned_alike.h"
#include "shapes/curves/segments.h"
#include "shapes/offsets/offset_surface.h"
#include "shapes/reading/pinches.h"
#include "shapes/rebuild/common_knots.h"
#include "shapes/rebuild/curve_rebuild.h"
#include "shapes/surfaces.h"

namespace {

using Sections = std::vector<ZqOwned<zq_spline>>;

/// The section beside it, drawn together in the point: with other weights or knots than that the surface would have edges.
ZqOwned<zq_spline> pointLike(const zq_spline& point, const zq_spline& beside) {
    ZqOwned<zq_spline> made(zq_bs_copy(&beside));
    const qxLinear::Point place = nurbs::controlPoint(point, 0);
    for (int i = 0; i < made->cvCount(); ++i)
        for (int c = 0; c < 3; ++c) made->cv(i)[c] = place[c] * made->weight(i);
    zq_boxdel(made.get());
    return made;
}

/// All weights times the same make the same curve, but draw a surface between it and others aside. A ring may begin in the middle of an arc,
/// where weights are smaller: the largest one is the same wherever it begins.
void takeUnitWeight(zq_spline& section) {
    if (section.rational <= 0) return;
    double most = 0;
    for (int i = 0; i < section.cvCount(); ++i) most = std::max(most, section.weight(i));
    if (!(most > 0) || most == 1) return;
    for (double& number : section.cvs) number /= most;
}

/// Corner by corner, where all have as many. Points have none, but only ends are points.
void pairCorners(std::vector<const zq_spline*>& sections, Sections& made) {
    if (sections[sections.size() / 2]->spans < 2) return;
    std::vector<zq_spline*> moving;
    for (const zq_spline*& section : sections)
        if (!MO_is_point(*section))
            section = moving.emplace_back(made.emplace_back(MC_without_rests(*section)).get());
    MC_pair_corners(moving);
}

/// Copies whose parameters go together as the options say.
Sections prepared(std::span<const zq_spline* const> sections, const SkinOptions& options) {
    Sections copies;
    for (const zq_spline* section : sections) {
        zq_spline* copy = MC_without_rests(*section);
        if (options.matchesFirst && !copies.empty())
            if (zq_spline* rebuilt = MC_rebuild_curve_match(copy, copies.front().get(), true))
                zq_delete(&copy), copy = rebuilt;
        takeUnitWeight(*copy);
        copies.emplace_back(copy);
    }
    return copies;
}

/// Gives them one degree, one domain and the same knots; empty when they can't have that. Periodic sections stay that only
/// together.
Sections compatible(Sections copies) {
    const bool arePeriodic =
        std::ranges::all_of(copies, [](const auto& each) { return each->form == ZQ_FORM_PERIODIC; });
    for (const ZqOwned<zq_spline>& copy : copies)
        if (!arePeriodic) zq_bs_mek(copy.get(), 0);
    // The first collects what the others have, and then hands it on.
    for (int round = 0; round < 2; ++round)
        for (size_t i = 1; i < copies.size(); ++i)
            if (zq_bs_compat(copies[i].get(), copies[0].get()) != 0) return {};
    return copies;
}

constexpr double kSeen = 1e-3;  // radians

/// Whether the second way goes on as the first one does.
bool goesOn(const double* in, const double* out) {
    qxLinear::Vector a(in), b(out);
    return !a.normalize() || !b.normalize() || (dot(a, b) > 0 && cross(a, b).length() < kSeen);
}
bool isSmoothRing(const zq_spline& section) {
    double ends[2][4], ways[2][4];
    zq_eval1_0tk(section.end(), &section, -1, ends[0], ways[0]);
    zq_eval1_0tk(section.start(), &section, 1, ends[1], ways[1]);
    return zq_q_dist(ends[0], ends[1], ZQ_tol_dist, 3) && goesOn(ways[0], ways[1]);
}
bool isSmooth(const zq_spline* section) {
    return nurbs::kinks(section, std::cos(kSeen)).empty();
}

/// Made anew so that places at the same share of their ways go together; rings begin where that suits them, unless corners go together.
/// Empty where that can't be done.
Sections byLength(std::span<const zq_spline* const> sections, const CommonKnots& how) {
    Sections copies;
    std::vector<zq_spline*> all;
    for (const zq_spline* section : sections)
        all.push_back(copies.emplace_back(MC_without_rests(*section)).get());
    if (std::ranges::all_of(all, [](const zq_spline* each) { return isSmoothRing(*each) && isSmooth(each); }))
        MC_begin_alike(all, RingPairs::ByLength);
    else if (!how.pairsCorners &&
             std::ranges::all_of(all, [](const zq_spline* each) { return zq_q_bs_clsd(each) != 0; }))
        MC_begin_evenly(all);
    return MC_on_common_knots(std::vector<const zq_spline*>(all.begin(), all.end()), how).curves;
}

/// Points have no way. False where that can't be done.
bool followLength(std::vector<const zq_spline*>& sections, Sections& made) {
    std::vector<const zq_spline**> places;
    std::vector<const zq_spline*> moving;
    for (const zq_spline*& section : sections)
        if (!MO_is_point(*section)) places.push_back(&section), moving.push_back(section);
    made = byLength(moving, {.keepsLeaps = true, .isMeasured = false});
    for (size_t i = 0; i < made.size(); ++i) *places[i] = made[i].get();
    return !made.empty();
}

/// Whether lines round a tube have corners. Where rings begin, it has no knot that would tell.
bool hasCorneredLines(const zq_surface& tube) {
    std::vector<std::pair<double, double>> joints{{tube.u.end(), tube.u.start()}};
    const auto end = tube.u.knots.end() - tube.u.degree;
    for (auto knot = tube.u.knots.begin() + tube.u.degree; knot < end;) {
        const auto next = std::upper_bound(knot, end, *knot);
        if (next - knot >= tube.u.degree) joints.emplace_back(*knot, *knot);
        knot = next;
    }
    const int looks = std::max(4, tube.v.spans);
    const nurbs::SurfaceView view(tube);
    return std::ranges::any_of(joints, [&](const auto& joint) {
        for (int i = 0; i < looks; ++i) {  // between sections, which are smooth
            const double v = std::lerp(tube.v.start(), tube.v.end(), (i + 0.5) / looks);
            double before[9], behind[9];
            if (nurbs::evaluate(view, joint.first, v, 1, before, nurbs::Side::Left, nurbs::Side::Right) &&
                nurbs::evaluate(view, joint.second, v, 1, behind, nurbs::Side::Right, nurbs::Side::Right) &&
                !goesOn(before + 3, behind + 3))
                return true;
        }
        return false;
    });
}

/// Shares of the parameters.
std::vector<double> cornersOf(std::span<const zq_spline* const> sections) {
    std::vector<double> corners;
    for (const zq_spline* section : sections)
        for (const double t : nurbs::kinks(section, std::cos(kSeen)))
            corners.push_back((t - section->start()) / (section->end() - section->start()));
    return corners;
}

/// Sections are smooth where their pieces meet, each by its own weights and parameters. Between them a surface wouldn't be. Empty where that is
/// no trouble.
Sections smoothedLike(const zq_surface& surface, std::span<const zq_spline* const> sections) {
    std::vector<const zq_spline*> moving;  // points are as smooth as what leads there
    std::ranges::copy_if(sections, std::back_inserter(moving),
                         [](const zq_spline* section) { return !MO_is_point(*section); });
    const bool areRings =
        std::ranges::all_of(moving, [](const zq_spline* section) { return isSmoothRing(*section); });
    const std::vector<double> creases = MS_creases(surface, false, kSeen), corners = cornersOf(moving);
    const auto isDrawn = [&](double crease) {
        const double share = (crease - surface.u.start()) / (surface.u.end() - surface.u.start());
        return std::ranges::any_of(corners, [=](double at) { return std::abs(at - share) < ZQ_tol_knot; });
    };
    if (std::ranges::all_of(creases, isDrawn) && !(creases.empty() && areRings && hasCorneredLines(surface)))
        return {};
    constexpr double kShare = 0.1;
    const CommonKnots how = {.degree = 5,
                             .tolerance = kShare * get_crv_fit_tolerance(),
                             .pairsCorners = true,
                             .paired = MC_paired_places(moving),
                             .keepsPlaces = true,
                             .keepsLeaps = true,
                             .isMeasured = false};
    Sections smooth = how.paired.empty() ? byLength(moving, how) : MC_on_common_knots(moving, how).curves;
    if (smooth.empty()) return {};
    for (size_t i = 0; i < sections.size(); ++i)
        if (MO_is_point(*sections[i]))
            smooth.insert(smooth.begin() + i,
                          pointLike(*sections[i], *smooth[i < smooth.size() ? i : i - 1]));
    return smooth;
}

}  // namespace

void MO_subdivide_skin(zq_surface& skin, int parts) {
    std::vector<double> spans = skin.v.knots;
    spans.erase(std::unique(spans.begin(), spans.end()), spans.end());
    for (size_t i = 0; i + 1 < spans.size(); ++i)
        for (int k = 1; k < parts; ++k)
            if (const double knot = std::lerp(spans[i], spans[i + 1], static_cast<double>(k) / parts);
                knot > skin.v.start() && knot < skin.v.end())
                zq_srf_add_knv(knot, 1, &skin, ZQ_tol_knot);
}

bool MO_is_point(const zq_spline& section) {
    return nurbs::isPoint(section);
}

ZqOwned<zq_surface> MO_skin_surface(std::span<const zq_spline* const> given, const SkinOptions& options) {
    if (given.size() < 2 ||
        std::ranges::any_of(given, [](const zq_spline* each) { return !each || each->spans < 1; }))
        return nullptr;
    Sections points, followed;
    std::vector<const zq_spline*> sections(given.begin(), given.end());
    if (!options.followsLength)
        pairCorners(sections, followed);
    else if (!followLength(sections, followed))
        return nullptr;
    for (size_t i = 0; i < sections.size(); ++i) {
        if (!MO_is_point(*given[i])) continue;
        const zq_spline* const beside = sections[i + 1 < sections.size() ? i + 1 : i - 1];
        if (MO_is_point(*beside)) return nullptr;
        sections[i] = points.emplace_back(pointLike(*given[i], *beside)).get();
    }
    const auto through = [&](const Sections& copies) {
        std::vector<const zq_spline*> row;
        for (const ZqOwned<zq_spline>& copy : copies) row.push_back(copy.get());
        const bool isClosed = options.isClosed && row.size() >= 3;
        ZqOwned<zq_surface> surface;
        if (options.isLinear || row.size() == 2) {
            if (isClosed) row.push_back(row.front());
            surface.reset(zq_srf_lin_cmp_bs(row));
            if (surface && !options.isLinear) zq_srf_up_mu_mv(surface.get(), surface->u.degree, 3);
            return surface;
        }
        if (options.tolerance > 0 && !isClosed)
            surface.reset(zq_srf_cub_cmp_bs_lsq(row, options.tolerance, options.isEven));
        if (!surface) surface.reset(zq_srf_cub_cmp_bs(row, isClosed, options.isEven));
        return surface;
    };
    ZqOwned<zq_surface> surface = through(compatible(prepared(sections, options)));
    if (surface)
        if (const Sections smooth = smoothedLike(*surface, sections); !smooth.empty())
            if (ZqOwned<zq_surface> its = through(smooth)) surface = std::move(its);
    if (surface && !MS_has_area(*surface)) return nullptr;
    if (surface) MO_subdivide_skin(*surface, options.subdivisions);
    return surface;
}

CalmSkin MO_calm_skin(std::span<const zq_spline* const> sections, const SkinOptions& options) {
    CalmSkin made{MO_skin_surface(sections, options)};
    made.turnsOver = made.surface && MS_is_pinched(*made.surface);
    if (!made.turnsOver || (options.followsLength && options.isEven)) return made;
    SkinOptions calm = options;
    calm.followsLength = calm.isEven = true;
    ZqOwned<zq_surface> other = MO_skin_surface(sections, calm);
    if (other && !MS_is_pinched(*other)) return {std::move(other)};
    return made;
}
