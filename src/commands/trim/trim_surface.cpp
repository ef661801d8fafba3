#include "commands/trim/trim_surface.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "application/undo.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "commands/trim/cut.h"
#include "commands/trim/replay.h"
#include "geometry/trims/trim_records.h"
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

const CommandRow row(TrimSurface::kNumber, kEndsWhenResultIsTrimmed | kIsNoHistory, makeCommand<TrimSurface>);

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

/// False when a stage had to be left out.
static bool trimAnew(Dag_node* surface, ZqOwnedFaces first = nullptr) {
    TrimsAgain trims = MO_trims_again(surface, DAG_get_trim_face_list(surface), std::move(first));
    trims.record->face = trims.faces.release();
    DAG_replace_trims(surface, std::move(trims.record), std::move(trims.roles));
    return trims.areWhole;
}

int TrimSurface::run() {
    const bool areWhole = trimAnew(surface);
    findCurves();
    return areWhole ? 0 : 1;
}

void MO_trim_again(Dag_node* surface, ZqOwnedFaces first) {
    trimAnew(surface, std::move(first));
    MO_trim_cmd_ensure(surface);
}

void TrimSurface::findCurves() {
    const std::vector<MO_Curve_on_Surface*> found = MO_trim_boundaries(surface);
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
    TrimCut cut(surface, nullptr, MO_trim_boundaries(surface));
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
    const auto bound = std::ranges::find_if(
        drawn, [=](const MO_Curve_on_Surface* curve) { return MO_is_trimmed_along(surface, curve); });
    if (bound == drawn.end()) return Faces(Faces(), DAG_get_first_trim_region(surface));
    TrimsAgain trims =
        MO_trims_again(const_cast<Dag_node*>(surface), static_cast<int>(bound->value->trimStage));
    return Faces(trims.faces.release(), [](zq_face* faces) { zq_db_face_l(&faces); });
}
