#include "commands/trim/trim_surface.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "application/undo.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "commands/trim/cut.h"
#include "commands/trim/stage.h"
#include "construction/trim_records.h"
#include "geometry/curves/uv_clip.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/region.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/trim_edits.h"
#include "shapes/faces.h"

namespace {

const CommandRow row(TrimSurface::kNumber, "TrimSurface", kEndsWhenResultIsTrimmed | kIsNoHistory,
                     makeCommand<TrimSurface>);

std::vector<MO_Curve_on_Surface*> boundariesOf(const Dag_node* surface, std::optional<int> stage = {}) {
    std::vector<MO_Curve_on_Surface*> curves;
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        if (MO_cos_is_trim_boundary(curve) && !MO_cos_is_internal(curve) &&
            (!stage || static_cast<int>(curve->trimStage) == *stage - 1))
            curves.push_back(curve);
    return curves;
}

// ---- The stages once more

struct Trims {
    std::unique_ptr<Trim_info> record;
    std::vector<CurveRole> roles;
    ZqOwnedFaces faces;
    bool areWhole = true;  ///< no stage had to be left out
};

/// The last stage that was kept because nobody can make it again, or 0.
int lastKeptStage(const Trim_info& trims, int last) {
    while (last > 0 && !MO_trim_record_stage_faces(&trims, last)) --last;
    return last;
}

/// Whether some of the curve has the faces on both sides. Along their boundaries it has them on one.
bool runsThrough(const zq_spline& curve, const zq_face* faces) {
    constexpr int kPlaces = 16;
    const auto isThrough = [&](double t, double step) {
        double at[4] = {}, next[4] = {};
        zq_eval_bs_0(t, &curve, at);
        zq_eval_bs_0(t + step, &curve, next);
        const double aside[] = {at[1] - next[1], next[0] - at[0]};
        return ZQI_isParameterValueActive(faces, at[0] + aside[0], at[1] + aside[1]) != 0 &&
               ZQI_isParameterValueActive(faces, at[0] - aside[0], at[1] - aside[1]) != 0;
    };
    for (const CurveStretch& stretch : MO_uv_stretches_in_faces(&curve, faces))
        for (int i = 0; i < kPlaces; ++i)
            if (isThrough(std::lerp(stretch.from, stretch.to, (i + 0.5) / kPlaces),
                          1e-5 * (stretch.to - stretch.from)))
                return true;
    return false;
}

/// False when curves no longer cut off what was picked. That is there again then, and waits for them to come back.
bool trimAgain(const Dag_node* surface, Trims& trims, int stage) {
    std::vector<trim_selector*> selectors;
    for (const auto& selector : trims.record->selectors)
        if (selector->stage == stage - 1) selectors.push_back(selector.get());
    if (selectors.empty() || selectors[0]->side > static_cast<uint32_t>(TrimSide::Discard)) return true;

    std::vector<MO_Curve_on_Surface*> curves = boundariesOf(surface, stage);
    for (trim_selector* selector : selectors) MO_trim_follow_drawers(*selector, curves);
    // A hole that has come to lie in an older one cuts nothing, for as long as it is there.
    const auto isInFaces = [&](const MO_Curve_on_Surface* curve) {
        return !trims.faces || runsThrough(*curve->spline, trims.faces.get());
    };
    const auto idle = std::stable_partition(curves.begin(), curves.end(), isInFaces);
    std::vector<CurveRole> roles;
    for (auto curve = idle; curve != curves.end(); ++curve)
        roles.push_back({*curve, ((*curve)->flags & ~COS_TRIM_EDGE) | COS_TRIM_CURVE, uint32_t(stage - 1)});
    const bool areSomeIdle = idle != curves.end();
    curves.erase(idle, curves.end());

    TrimCut cut(surface, trims.faces.get(), std::move(curves));
    bool areAllCutting = true;
    for (auto lost = cut.lostCurves(); !lost.empty(); lost = cut.lostCurves()) {
        areAllCutting = false;
        std::erase_if(cut.curves, [&](auto* curve) { return std::ranges::find(lost, curve) != lost.end(); });
        cut = TrimCut(surface, trims.faces.get(), std::move(cut.curves));
    }
    std::vector<bool> isPicked(cut.regions.size(), false);
    std::vector<std::vector<size_t>> picked;
    bool areSomeMeant = false;  // older holes may have taken others
    const std::vector<size_t> apart = trims.faces ? cut.regionsApart() : std::vector<size_t>();
    std::optional<TrimCut> whole;
    if (!apart.empty()) whole.emplace(surface, nullptr, boundariesOf(surface, stage));
    for (const trim_selector* selector : selectors) {
        std::vector<size_t>& found = picked.emplace_back(cut.regionsOf(*selector));
        if (whole && !selector->edges.empty()) {
            const auto isOutside = [&, meant = whole->regionsOf(*selector)](size_t number) {
                return !cut.liesIn(number, *whole, meant);
            };
            std::ranges::remove_copy_if(apart, std::back_inserter(found), isOutside);
        }
        const auto isCutting = [&](const trim_selector::Edge& edge) {
            return std::ranges::find(cut.curves, edge.curve) != cut.curves.end();
        };
        const bool isWaiting = !selector->edges.empty() && std::ranges::none_of(selector->edges, isCutting);
        areSomeMeant |= !found.empty() || isWaiting;
        for (const size_t number : found) isPicked[number] = true;
    }
    if (!areSomeMeant) return false;
    const bool picksStay = selectors[0]->side == static_cast<uint32_t>(TrimSide::Keep);
    const auto staying = static_cast<size_t>(std::ranges::count(isPicked, picksStay));
    if (staying == 0 || (staying == cut.regions.size() && !areSomeIdle)) return false;

    for (size_t i = 0; i < selectors.size(); ++i)
        if (!picked[i].empty()) cut.remember(*selectors[i], picked[i]);
    std::vector<UvRegion> left;
    for (size_t i = 0; i < cut.regions.size(); ++i)
        if (isPicked[i] == picksStay) left.push_back(std::move(cut.regions[i]));
    trims.faces = MO_join_uv_regions(std::move(left));
    std::ranges::move(roles, std::back_inserter(trims.roles));
    std::ranges::move(MO_trim_roles(cut.curves, trims.faces.get(), stage), std::back_inserter(trims.roles));
    return areAllCutting;
}

/// What the surface's trims are by a stage, its curves being where they are now.
Trims trimsAgain(Dag_node* surface, int last) {
    Trims trims{MO_trims_to_go_on_with(surface), {}, {}};
    int stage = lastKeptStage(*trims.record, last);
    if (stage > 0)
        trims.faces.reset(TR_face_list_copy(MO_trim_record_stage_faces(trims.record.get(), stage)));
    while (++stage <= last) trims.areWhole &= trimAgain(surface, trims, stage);
    return trims;
}

}  // namespace

std::unique_ptr<Trim_info> MO_trims_to_go_on_with(Dag_node* surface) {
    const Trim_info* now = DAG_get_trim_face(surface, true);
    std::unique_ptr<Trim_info> next = MO_trim_record_clone_header(now);
    for (size_t i = 0; i < now->selectors.size(); ++i) {
        next->selectors[i]->edges = now->selectors[i]->edges;
        std::ranges::for_each(next->selectors[i]->edges, MO_trim_edge_follow);
    }
    for (zq_face* faces : now->stageFaces) next->stageFaces.push_back(TR_face_list_copy(faces));
    if (!now->face || MO_trim_cmd_find(surface)) return next;
    next->face = TR_face_list_copy(now->face);
    MO_trim_record_set_stage_faces(next.get(), now->currentStage);
    MO_face_ring_free(next.get());
    return next;
}

// ---- The command

int TrimSurface::validate() const {
    return surface && !MO_trim_record_selectors(DAG_get_trim_face(surface)).empty() ? 0 : -1;
}

int TrimSurface::run() {
    Trims trims = trimsAgain(surface, DAG_get_trim_face_list(surface));
    trims.record->face = trims.faces.release();
    DAG_replace_trims(surface, std::move(trims.record), std::move(trims.roles));
    findCurves();
    return trims.areWhole ? 0 : 1;
}

void TrimSurface::findCurves() {
    const std::vector<MO_Curve_on_Surface*> found = boundariesOf(surface);
    curves.assign(found.begin(), found.end());
}

/// The command that drew it may do with fewer by now.
bool TrimSurface::onCosDeleted(MO_Curve_on_Surface*) {
    if (!MO_cmd_current()) return false;
    command()->touch();  // the run looks for those that are left, and an undo brings this one back
    return true;
}

void TrimSurface::forget(const void* record) {
    CommandOf::forget(record);
    std::erase(curves, Input<MO_Curve_on_Surface*>());
}

MO_Command* MO_trim_cmd_find(const Dag_node* surface) {
    return MO_cmd_find(surface, NodeUse::Made, TrimSurface::kNumber);
}

void MO_trim_cmd_ensure(Dag_node* surface) {
    MO_Command* command = MO_trim_cmd_find(surface);
    if (!command) {
        auto made = std::make_unique<TrimSurface>();
        made->surface = surface;
        made->findCurves();
        command = MO_cmd_add(TrimSurface::kNumber, std::move(made));
        if (!MO_cmd_install(command)) MO_cmd_free(&command);
        return;
    }
    MO_cmd_edit(command, [](BaseCommand& object) {
        static_cast<TrimSurface&>(object).findCurves();
        return true;
    });
}

namespace {

struct Loops {
    int count = 0;
    double area = 0;  ///< of each, in the surface's parameters, roughly
};
Loops loopsOf(const zq_face* faces) {
    constexpr int kSteps = 16;
    Loops all;
    const auto areaBelow = [](const zq_spline* piece) {
        double area = 0, before[4] = {}, at[4] = {};
        zq_eval_bs_0(piece->start(), piece, before);
        for (int i = 1; i <= kSteps; ++i, std::ranges::copy(at, before)) {
            zq_eval_bs_0(std::lerp(piece->start(), piece->end(), 1. * i / kSteps), piece, at);
            area += (before[0] * at[1] - before[1] * at[0]) / 2;
        }
        return area;
    };
    zq_for_ring(faces, [&](const zq_face* face) {
        zq_for_ring(face->outer, [&](const zq_boundary* boundary) {
            double area = 0;
            zq_for_ring(boundary->first, [&](const zq_tedge* edge) {
                zq_for_ring(edge->pedge ? edge->pedge->first : nullptr,
                            [&](const zq_spline* piece) { area += areaBelow(piece); });
            });
            all.area += std::abs(area);
            ++all.count;
        });
    });
    return all;
}

}  // namespace

void MO_trim_cmd_follow(Dag_node* surface) {
    Trim_info* trims = DAG_get_trim_face(surface);
    if (!trims || !trims->face || trims->stageCount != 1) return;
    TrimCut cut(surface, nullptr, boundariesOf(surface));
    std::vector<nurbs::Region> present;
    zq_for_ring(trims->face, [&](const zq_face* face) { present.emplace_back(face); });
    std::vector<size_t> left;
    for (size_t i = 0; i < cut.regions.size(); ++i) {
        double u, v;
        if (zq_uv_f_act(cut.regions[i].get(), &u, &v, 100 * ZQ_tol_knot) &&
            std::ranges::any_of(present, [=](const auto& face) { return face.contains(u, v, ZQ_tol_knot); }))
            left.push_back(i);
    }
    if (left.empty() || left.size() == cut.regions.size()) return;
    auto selector = std::make_unique<trim_selector>();
    cut.remember(*selector, left);

    std::vector<UvRegion> regions;
    for (const size_t i : left) regions.push_back(std::move(cut.regions[i]));
    const Loops again = loopsOf(MO_join_uv_regions(std::move(regions)).get()), now = loopsOf(trims->face);
    if (again.count != now.count || std::abs(again.area - now.area) > 0.02 * now.area) return;
    trims->selectors.clear();
    MO_trim_record_insert_selector(trims, std::move(selector));
    const qxHearthBase::Unrecorded forGood;
    MO_trim_cmd_ensure(surface);
}

// ---- For those who draw the curves

bool MO_is_trimmed_along(const Dag_node* surface, const MO_Curve_on_Surface* curve) {
    return curve && curve->surfaceNode == surface && MO_cos_is_trim_boundary(curve) &&
           MO_trim_cmd_find(surface);
}

std::shared_ptr<const zq_face> MO_faces_to_draw_with(const Dag_node* surface,
                                                     const std::vector<Output<MO_Curve_on_Surface*>>& drawn) {
    using Faces = std::shared_ptr<const zq_face>;
    const MO_Curve_on_Surface* first = drawn.empty() ? nullptr : drawn[0].value;
    if (!MO_is_trimmed_along(surface, first)) return Faces(Faces(), DAG_get_first_trim_region(surface));
    Trims trims = trimsAgain(const_cast<Dag_node*>(surface), static_cast<int>(first->trimStage));
    return Faces(trims.faces.release(), [](zq_face* faces) { zq_db_face_l(&faces); });
}
