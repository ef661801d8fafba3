#include "geometry/trims/trim_records.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <random>
#include <unordered_map>

#include "base/os/memory.h"
#include "geometry/edits/uv_remap.h"
#include "nurbs/build.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "shapes/faces.h"

Trim_info::Trim_info() = default;

Trim_info::~Trim_info() {
    zq_db_face_l(&face);
}

namespace {

std::shared_ptr<const TrimFaces> copyOf(zq_face* ring) {
    return std::make_shared<const TrimFaces>(ZqOwnedFaces(TR_face_list_copy(ring)));
}

std::shared_ptr<const TrimStage> valueOf(TrimStage stage) {
    return std::make_shared<const TrimStage>(std::move(stage));
}

}  // namespace

// ---- The face ring

void MO_face_ring_insert(Trim_info* trims, zq_face* face) {
    if (trims && face) zq_join_ring(trims->face, face);
}

void MO_face_ring_set_owner(Trim_info* trims, zq_surface* surface) {
    if (trims) TR_setFaceSurface(trims->face, surface);
}

void MO_face_ring_free(Trim_info* trims) {
    if (trims) zq_db_face_l(&trims->face);
}

void MO_trim_record_set_surface(Trim_info* trims, zq_surface* surface) {
    if (!trims) return;
    TR_setFaceSurface(trims->face, surface);
    for (const auto& stage : trims->stages)
        if (stage->faces) TR_setFaceSurface(stage->faces->ring.get(), surface);
}

void MO_trim_record_reshape(Trim_info* trims, zq_surface* surface) {
    if (!trims) return;
    MO_trim_record_set_surface(trims, surface);
    TR_forget_space_curves(trims->face);
    for (const auto& stage : trims->stages)
        if (stage->faces) TR_forget_space_curves(stage->faces->ring.get());
}

// ---- Curves that trims know

namespace {

struct Known {
    size_t count = 0;
    bool isFreed = false;
};
/// Few curves bound trims, so the others carry no count. Trims are cut on all cores.
std::mutex knownCurvesLock;
std::unordered_map<const MO_Curve_on_Surface*, Known> knownCurves;

void freeForGood(MO_Curve_on_Surface* curve) {
    zq_delete(&curve->spline);
    qx::freeRecord(curve);
}

}  // namespace

KnownCurve::KnownCurve(MO_Curve_on_Surface* curve) : m_curve(curve) {
    if (!curve) return;
    const std::scoped_lock lock(knownCurvesLock);
    ++knownCurves[curve].count;
}
KnownCurve::~KnownCurve() {
    if (!m_curve) return;
    {
        const std::scoped_lock lock(knownCurvesLock);
        const auto known = knownCurves.find(m_curve);
        if (--known->second.count > 0) return;
        const bool isFreed = known->second.isFreed;
        knownCurves.erase(known);
        if (!isFreed) return;
    }
    freeForGood(m_curve);
}
void KnownCurve::free(MO_Curve_on_Surface* curve) {
    {
        const std::scoped_lock lock(knownCurvesLock);
        if (const auto known = knownCurves.find(curve); known != knownCurves.end()) {
            known->second.isFreed = true;
            ZqOwned<zq_spline> whole(
                std::exchange(curve->spline, nullptr));  // its vertices go, which others know
            curve->spline = whole ? zq_copy(whole.get()) : nullptr;
            return;
        }
    }
    freeForGood(curve);
}

// ---- Records

std::unique_ptr<Trim_info> MO_trim_record_clone_header(const Trim_info* trims) {
    if (!trims) return nullptr;
    auto copy = std::make_unique<Trim_info>();
    copy->stages.reserve(trims->stages.size() + 1);  // mostly there is one more
    copy->stages = trims->stages;
    copy->currentStage = trims->currentStage;
    copy->flags = trims->flags;
    return copy;
}

std::unique_ptr<Trim_info> MO_trim_record_copy(
    const Trim_info* trims,
    const std::vector<std::pair<MO_Curve_on_Surface*, MO_Curve_on_Surface*>>& counterparts) {
    auto copy = MO_trim_record_clone_header(trims);
    if (!copy) return nullptr;
    MO_trim_record_edit_stages(copy.get(), [&](TrimStage& stage) {
        stage.owner = 0;
        for (trim_selector& pick : stage.picks) {
            pick.asPicked = nullptr;
            std::erase_if(pick.edges, [&](trim_selector::Edge& edge) {
                const auto its = std::ranges::find(
                    counterparts, edge.curve, &std::pair<MO_Curve_on_Surface*, MO_Curve_on_Surface*>::first);
                if (its != counterparts.end()) edge.curve = KnownCurve(its->second);
                return its == counterparts.end();
            });
        }
    });
    copy->face = TR_face_list_copy(trims->face);
    return copy;
}

bool MO_have_users_kept(const TrimStage& stage) {
    const bool isReadyMade = stage.isForGood && !stage.isStencil;
    return stage.owner == 0 && stage.side == TrimSide::Keep && !stage.picks.empty() && !isReadyMade;
}

void MO_trim_record_clear(Trim_info* trims) {
    if (!trims) return;
    MO_face_ring_free(trims);
    trims->stages.clear();
}

// ---- Stages

const TrimStage* MO_trim_record_stage(const Trim_info* trims, int stage) {
    const bool isThere = trims && stage > 0 && stage <= static_cast<int>(trims->stages.size());
    return isThere ? trims->stages[stage - 1].get() : nullptr;
}

bool MO_trims_leave_nothing(const Trim_info* trims, int stage) {
    const auto takesAll = [](const std::shared_ptr<const TrimStage>& its) {
        return its->leavesNothing() || (its->side == TrimSide::Keep && its->picks.empty() && !its->isForGood);
    };
    if (!trims) return false;
    const size_t count = std::min<size_t>(std::max(stage, 0), trims->stages.size());
    return std::any_of(trims->stages.begin(), trims->stages.begin() + count, takesAll);
}

void MO_trim_record_set_stage(Trim_info* trims, int stage, TrimStage value) {
    if (!trims || stage < 1) return;
    while (static_cast<int>(trims->stages.size()) < stage) trims->stages.push_back(valueOf({}));
    trims->stages[stage - 1] = valueOf(std::move(value));
}

void MO_trim_record_add_pick(Trim_info* trims, int stage, double u, double v, TrimSide side) {
    const TrimStage* before = MO_trim_record_stage(trims, stage);
    TrimStage its = before ? *before : TrimStage();
    its.side = side;
    its.picks.push_back({u, v, {}});
    its.asDrawn = its.amid = nullptr;
    MO_trim_record_set_stage(trims, stage, std::move(its));
}

void MO_trim_record_remove_stage(Trim_info* trims, int stage) {
    if (!MO_trim_record_stage(trims, stage)) return;
    trims->stages[stage - 1] = valueOf({});
    if (stage < static_cast<int>(trims->stages.size())) return;
    trims->stages.pop_back();
    trims->currentStage = std::min(trims->currentStage, stage - 1);
}

std::vector<std::pair<double, double>> MO_trim_record_stage_points(const Trim_info* trims, int stage) {
    std::vector<std::pair<double, double>> points;
    if (const TrimStage* its = MO_trim_record_stage(trims, stage))
        for (const trim_selector& pick : its->picks) points.emplace_back(pick.u, pick.v);
    return points;
}

std::optional<int> MO_trim_record_find_owner(const Trim_info* trims, uint64_t owner) {
    for (auto stage = trims && owner ? trims->stages.size() : 0; stage > 0; --stage)
        if (trims->stages[stage - 1]->owner == owner) return static_cast<int>(stage);
    return std::nullopt;
}

uint64_t MO_new_trim_owner() {
    static std::mt19937_64 random{std::random_device()()};
    return random() | 2;  // neither 0 nor `kTrimMadeSo`
}

void MO_trim_record_set_stage_faces(Trim_info* trims, int stage) {
    if (!trims || stage < 1) return;
    const TrimStage* before = MO_trim_record_stage(trims, stage);
    TrimStage its = before ? *before : TrimStage();
    its.faces = copyOf(trims->face);
    its.isForGood = true;
    its.isStencil = false;
    MO_trim_record_set_stage(trims, stage, std::move(its));
}

zq_face* MO_trim_record_stage_faces(const Trim_info* trims, int stage) {
    const TrimStage* its = MO_trim_record_stage(trims, stage);
    return its && its->faces && !its->isStencil ? its->faces->ring.get() : nullptr;
}

TrimStage MO_trim_stage_copy(const TrimStage& stage) {
    TrimStage copy = stage;
    copy.state = 0;
    if (!copy.faces || copy.leavesNothing()) return copy;
    copy.faces = copy.isForGood ? copyOf(copy.faces->ring.get()) : nullptr;
    return copy;
}

void MO_trim_record_distrust(Trim_info* trims) {
    if (!trims || trims->currentStage < 1 || trims->currentStage > std::ssize(trims->stages)) return;
    std::shared_ptr<const TrimStage>& present = trims->stages[trims->currentStage - 1];
    TrimStage its = *present;
    its.cutAlong = its.state = 0;
    present = std::make_shared<const TrimStage>(std::move(its));
}

void MO_trim_record_keep_less(Trim_info* waiting, const Trim_info* shown) {
    if (!waiting) return;
    for (size_t i = 0; i < waiting->stages.size(); ++i) {
        std::shared_ptr<const TrimStage>& stage = waiting->stages[i];
        if (!stage->faces || stage->isForGood || stage->leavesNothing()) continue;
        if (shown && i < shown->stages.size() && shown->stages[i]->faces == stage->faces) continue;
        TrimStage its = *stage;
        its.faces = nullptr;
        stage = std::make_shared<const TrimStage>(std::move(its));
    }
}

void MO_trim_record_forget_cos(Trim_info* trims, const MO_Curve_on_Surface* curve) {
    if (!trims) return;
    const auto isIts = [=](const trim_selector::Edge& edge) { return edge.curve == curve; };
    const auto isGone = [&](const trim_selector::Edge& edge) {
        return isIts(edge) || !edge.curve->surfaceNode;
    };
    for (std::shared_ptr<const TrimStage>& stage : trims->stages) {
        const auto knowsIt = [&](const trim_selector& pick) {
            return std::ranges::any_of(pick.edges, isIts) ||
                   (pick.asPicked && std::ranges::any_of(pick.asPicked->edges, isIts));
        };
        if (std::ranges::none_of(stage->picks, knowsIt)) continue;
        TrimStage without = *stage;
        std::vector<trim_selector> left;
        for (trim_selector& pick : std::exchange(without.picks, {})) {
            const bool knewIt = std::ranges::any_of(pick.edges, isIts);
            if (pick.sparesOthers) std::erase_if(pick.edges, isIts);
            // One that knows no side any more would mean whatever lies there.
            if (!knewIt || !std::ranges::all_of(pick.edges, isGone) || without.isForGood)
                left.push_back(std::move(pick));
        }
        without.picks = std::move(left);
        if (without.picks.empty()) without.side = TrimSide::Discard;
        stage = valueOf(std::move(without));
    }
}

/// With u in the place of v.
static TrimDivisionWay exchanged(TrimDivisionWay way) {
    return way == TrimDivisionWay::U   ? TrimDivisionWay::V
           : way == TrimDivisionWay::V ? TrimDivisionWay::U
                                       : way;
}

void MO_trim_record_transform_uv(Trim_info* trims, const double matrix[4][4]) {
    const auto move = [matrix](double& u, double& v) {
        const double before = u;
        u = before * matrix[0][0] + v * matrix[1][0] + matrix[3][0];
        v = before * matrix[0][1] + v * matrix[1][1] + matrix[3][1];
    };
    const bool isMirrored = matrix[0][0] * matrix[1][1] < matrix[0][1] * matrix[1][0];
    const auto movePick = [&](trim_selector& pick) {
        move(pick.u, pick.v);
        for (trim_selector::Edge& edge : pick.edges) {
            for (auto* end : {&edge.course.start, &edge.course.end}) move((*end)[0], (*end)[1]);
            move(edge.course.middle[0], edge.course.middle[1]);
            if (edge.course.places) {
                auto places = *edge.course.places;
                for (auto& [u, v] : places) move(u, v);
                edge.course.places = std::make_shared<const decltype(places)>(std::move(places));
            }
            if (!isMirrored) continue;
            edge.course.bulge *= -1;  // what lay to the left of the curve lies to its right
            edge.course.inside = MO_other_side(edge.course.inside);
            edge.course.wall = MO_other_wall(edge.course.wall);  // the normals are turned
            for (TrimEdgeRange& range : edge.ranges) range.increasing = !range.increasing;
        }
    };
    MO_trim_record_edit_stages(trims, [&](TrimStage& stage) {
        if (stage.faces) MO_trim_faces_remap_uv(stage.faces->ring.get(), qxLinear::AffineMatrix(matrix));
        for (trim_selector& pick : stage.picks) {
            movePick(pick);
            if (!pick.asPicked) continue;
            trim_selector first = *pick.asPicked;
            movePick(first);
            pick.asPicked = std::make_shared<const trim_selector>(std::move(first));
        }
        for (TrimDivision& division : stage.divisions) {
            move(division.u, division.v);
            if (std::abs(matrix[0][1]) > std::abs(matrix[0][0])) division.way = exchanged(division.way);
        }
        if (!stage.asPicked) return;
        TrimAsPicked moved = *stage.asPicked;
        for (auto& [u, v] : moved.points) move(u, v);
        if (moved.among != 0) moved.among = TrimAsPicked::kAmongOthers, moved.along.clear();
        stage.asPicked = std::make_shared<const TrimAsPicked>(std::move(moved));
    });
}
