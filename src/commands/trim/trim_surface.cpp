#include "commands/trim/trim_surface.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>
#include <unordered_set>
#include <utility>

#include "application/undo.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "geometry/trims/cut.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/stages.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/region.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/trim_edits.h"
#include "shapes/faces.h"

namespace {

const CommandRow row(TrimSurface::kNumber, kEndsWhenResultIsTrimmed | kIsNoHistory, makeCommand<TrimSurface>);

}  // namespace

// ---- The command

int TrimSurface::validate() const {
    const Trim_info* trims = DAG_get_trim_face(surface);
    return surface && trims && !trims->stages.empty() ? 0 : -1;
}

int TrimSurface::run() {
    if (MO_are_trims_up_to_date(surface)) return command()->status;
    TrimReplay replay(surface);
    const bool isWhole = replay.cutTo(DAG_get_trim_face_count(surface));
    replay.install();
    findCurves();
    return isWhole ? 0 : 1;
}

void MO_trim_again(Dag_node* surface, ZqOwnedFaces first) {
    TrimReplay replay(surface);
    const TrimStage* before = MO_trim_record_stage(replay.record.get(), 1);
    TrimStage given = before ? *before : TrimStage();
    given.faces = std::make_shared<const TrimFaces>(std::move(first));
    given.isForGood = true;
    replay.replace(1, std::move(given));
    replay.cutTo(DAG_get_trim_face_count(surface));
    replay.install();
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

void MO_trim_cmd_ensure(Dag_node* surface, bool hasFurtherStage) {
    MO_Command* command = MO_trim_cmd_find(surface);
    if (!command) {
        auto made = std::make_unique<TrimSurface>();
        made->surface = surface;
        made->findCurves();
        command = MO_cmd_add(TrimSurface::kNumber, std::move(made));
        if (!MO_cmd_install(command)) MO_cmd_free(&command);
        return;
    }
    if (hasFurtherStage) command->comeLast();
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
    if (!trims || !trims->face || trims->stages.size() != 1) return;
    TrimCut cut(DAG_get_zq_surface(surface), nullptr, MO_trim_boundaries(surface));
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
    TrimStage stage{TrimSide::Keep, {{}}};
    cut.remember(stage.picks[0], left);

    std::vector<UvRegion> regions;
    for (const size_t i : left) regions.push_back(std::move(cut.regions[i]));
    const Loops again = loopsOf(MO_join_uv_regions(std::move(regions)).get()), now = loopsOf(trims->face);
    if (again.count != now.count || std::abs(again.area - now.area) > 0.02 * now.area) return;
    MO_trim_record_set_stage(trims, 1, std::move(stage));
    const qxHearthBase::Unrecorded forGood;
    MO_trim_cmd_ensure(surface);
}

// ---- For those who draw the curves

bool MO_is_trimmed_along(const Dag_node* surface, const MO_Curve_on_Surface* curve) {
    return curve && curve->surfaceNode == surface && MO_cos_is_trim_boundary(curve) &&
           MO_trim_cmd_find(surface);
}

/// The first stage that is trimmed along one of these curves, or along what other commands have drawn on the surface because of them.
static std::optional<uint32_t> firstStageFrom(const Dag_node* surface,
                                              const std::vector<Output<MO_Curve_on_Surface*>>& drawn) {
    std::optional<uint32_t> first;
    if (!MO_trim_cmd_find(surface)) return first;
    std::unordered_set<const MO_Command*> seen;
    std::vector<MO_Command*> next;
    const auto follow = [&](const MO_Curve_on_Surface* curve) {
        if (MO_is_trimmed_along(surface, curve))
            first = std::min(first.value_or(UINT32_MAX), curve->trimStage);
        if (curve) std::ranges::copy(MO_cmd_users(curve, NodeUse::Read), std::back_inserter(next));
    };
    for (const MO_Curve_on_Surface* curve : drawn) follow(curve);
    while (!next.empty()) {
        const MO_Command* const command = next.back();
        next.pop_back();
        if (!seen.insert(command).second) continue;
        for (const MO_CmdReference* made = command->targets; made; made = made->next) {
            if (made->curve)
                follow(made->curve);
            else if (made->node && made->node != surface)
                std::ranges::copy(MO_cmd_users(made->node, NodeUse::Read), std::back_inserter(next));
        }
    }
    return first;
}

std::shared_ptr<const zq_face> MO_faces_to_draw_with(const Dag_node* surface,
                                                     const std::vector<Output<MO_Curve_on_Surface*>>& drawn) {
    using Faces = std::shared_ptr<const zq_face>;
    const std::optional<uint32_t> stage = firstStageFrom(surface, drawn);
    if (!stage) return Faces(Faces(), DAG_get_first_trim_region(surface));
    const auto faces = trimFacesAt(surface, static_cast<int>(*stage));
    return faces ? Faces(faces, faces->ring.get()) : nullptr;
}
