#include "geometry/trims/replay.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <iterator>
#include <numeric>
#include <utility>

#include "commands/commands.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/cut.h"
#include "geometry/trims/divisions.h"
#include "geometry/trims/loose_ends.h"
#include "geometry/trims/stencils.h"
#include "geometry/trims/up_to_date.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/region.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/uv_domain.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/faces.h"
#include "shapes/regions/uv_clip.h"

std::vector<MO_Curve_on_Surface*> MO_trim_boundaries(const Dag_node* surface, std::optional<int> stage) {
    std::vector<MO_Curve_on_Surface*> curves;
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        if (MO_cos_is_trim_boundary(curve) && !MO_cos_is_internal(curve) &&
            (!stage || static_cast<int>(curve->trimStage) == *stage - 1))
            curves.push_back(curve);
    return curves;
}

bool MO_runs_through(const zq_spline& curve, const zq_face* faces) {
    constexpr int kPlaces = 16;
    const std::vector<CurveStretch> stretches = MO_uv_stretches_in_faces(&curve, faces);
    if (stretches.empty()) return false;
    const nurbs::UvDomain domain(*faces->surface);
    zq_mmbox around = *zq_box(&curve);
    for (const int c : {0, 1}) {
        const double room = 0.01 * (around.max[0] - around.min[0] + around.max[1] - around.min[1]);
        around.min[c] -= room, around.max[c] += room;
    }
    const auto runsOver = [&](int c) {
        return domain.closes(c) && (around.min[c] <= domain.start(c) || around.max[c] >= domain.end(c));
    };
    const bool isOverSeam = runsOver(0) || runsOver(1);
    std::vector<nurbs::Region> insides;
    zq_for_ring(faces, [&](const zq_face* face) {
        isOverSeam ? insides.emplace_back(face) : insides.emplace_back(face, around);
    });
    const double near = MO_uv_near(*faces->surface);
    const auto isActive = [&](double u, double v) {  // beyond a seam the surface goes on at its other side
        const nurbs::UvPoint at = domain.rolledUp(nurbs::UvPoint{u, v}.data());
        return std::ranges::any_of(
            insides, [&](const nurbs::Region& its) { return its.contains(at[0], at[1], near); });
    };
    const EndsOnSurface onSurface(*faces->surface);
    const auto isThrough = [&](double t, double step) {
        double at[4] = {}, next[4] = {};
        zq_eval_bs_0(t, &curve, at);
        zq_eval_bs_0(t + step, &curve, next);
        const nurbs::UvPoint aside = onSurface.aside({next[0] - at[0], next[1] - at[1]});
        return isActive(at[0] + aside[0], at[1] + aside[1]) && isActive(at[0] - aside[0], at[1] - aside[1]);
    };
    for (const CurveStretch& stretch : stretches)
        for (int i = 0; i < kPlaces; ++i)
            if (isThrough(std::lerp(stretch.from, stretch.to, (i + 0.5) / kPlaces),
                          1e-5 * (stretch.to - stretch.from)))
                return true;
    return std::ranges::any_of(MO_uv_stretches_by_edges(curve, faces), [&](const CurveStretch& part) {
        return isThrough(std::midpoint(part.from, part.to), 1e-5 * (part.to - part.from));
    });
}

/// The record for other stages: all that there are, without faces. Where no command cuts the present faces again, these are for good.
static std::unique_ptr<Trim_info> trimsToGoOnWith(Dag_node* surface) {
    const Trim_info* now = DAG_get_trim_face(surface, true);
    std::unique_ptr<Trim_info> next = MO_trim_record_clone_header(now);
    if (!now->face || MO_trim_cmd_find(surface)) return next;
    const int stage = std::max(now->currentStage, 1);
    TrimStage present = now->stages.empty() ? TrimStage() : *now->stages[stage - 1];
    present.faces = std::make_shared<const TrimFaces>(ZqOwnedFaces(TR_face_list_copy(now->face)));
    present.isForGood = true;
    present.isStencil = false;
    MO_trim_record_set_stage(next.get(), stage, std::move(present));
    return next;
}

TrimReplay::TrimReplay(Dag_node* surface) : record(trimsToGoOnWith(surface)), m_surface(surface) {
    const TrimStage* const shown =
        DAG_get_trim_face(surface)->face ? MO_trim_record_stage(record.get(), record->currentStage) : nullptr;
    m_isFollowed = shown && shown == record->stages.back().get() && shown->state != 0 &&
                   shown->state == stateOfFollower();
    if (m_isFollowed) return;
    m_courses = MO_trim_courses_by_stage(surface, record->stages.size());
    m_firstToPickAgain = MO_first_trim_to_pick_again(surface, record->stages);
    for (std::shared_ptr<const TrimStage>& stage : record->stages) {  // that may have got new parameters
        const auto isThere = [=](const trim_selector::Edge& edge) {
            return MO_is_still_there(surface, edge);
        };
        const auto areThere = [&](const trim_selector& pick) {
            return std::ranges::all_of(pick.edges, isThere);
        };
        if (!stage->asPicked || stage->asPicked->among != 0 || std::ranges::all_of(stage->picks, areThere))
            continue;
        TrimStage its = *stage;
        its.asPicked = nullptr;
        stage = std::make_shared<const TrimStage>(std::move(its));
    }
}
TrimReplay::~TrimReplay() = default;

const zq_surface* TrimReplay::surface() const {
    return DAG_get_zq_surface(m_surface);
}

bool TrimReplay::isCut(const TrimStage& stage) {
    return stage.side != TrimSide::Divided && (stage.side != TrimSide::Discard || !stage.picks.empty());
}

bool TrimReplay::isWorthKeeping(int stage) const {
    return std::ssize(record->stages) - stage <= 2 << std::countr_zero(static_cast<unsigned>(stage));
}

uint64_t TrimReplay::stateOfFollower() const {
    const MO_Command* const trim = MO_trim_cmd_find(m_surface);
    return trim && !trim->isStale() ? trim->inputState() : 0;
}

std::shared_ptr<const TrimsAhead>* TrimReplay::keptAhead() const {
    const MO_Command* const trim = MO_trim_cmd_find(m_surface);
    return trim ? &static_cast<TrimSurface&>(*trim->object).ahead : nullptr;
}

// ---- From where

void TrimReplay::start(int last) {
    const Trim_info* now = DAG_get_trim_face(m_surface);
    if (m_isFollowed && last == now->currentStage && last < m_firstReplaced) return takeShown();
    if (m_courses.empty()) m_courses = MO_trim_courses_by_stage(m_surface, record->stages.size());
    const auto* const kept = keptAhead();
    for (int stage = last; stage > 0; --stage) {
        if (kept && *kept && std::ssize((*kept)->stages) == stage && takeAhead(**kept)) return;
        const TrimStage& its = *record->stages[stage - 1];
        const bool isUpToDate = stage < std::min(m_firstReplaced, m_firstToPickAgain) &&
                                stage < std::ssize(m_courses) && its.cutAlong == m_courses[stage];
        const bool isShown = isUpToDate && stage == now->currentStage && now->face;
        if (!isShown && (its.isStencil || !its.faces || !(its.isForGood || isUpToDate))) continue;
        if (isShown) return takeShown();
        m_done = stage;
        return setFaces(ZqOwnedFaces(TR_face_list_copy(its.faces->ring.get())));
    }
    m_done = 0;
}

bool TrimReplay::takeAhead(const TrimsAhead& ahead) {
    const int stage = static_cast<int>(ahead.stages.size());
    if (stage >= std::min<int>(m_firstReplaced, m_courses.size()) || ahead.cutAlong != m_courses[stage] ||
        ahead.drawn != drawings()[stage] ||
        !std::equal(ahead.shown.begin(), ahead.shown.end(), record->stages.begin()))
        return false;
    std::ranges::copy(ahead.stages, record->stages.begin());
    setFaces(ZqOwnedFaces(TR_face_list_copy(ahead.faces->ring.get())));
    TR_setFaceSurface(m_faces->ring.get(), DAG_get_zq_surface(m_surface));
    TR_forget_space_curves(m_faces->ring.get());
    m_done = stage;
    return true;
}

void TrimReplay::keepAhead() {
    auto* const kept = keptAhead();
    if (!kept || m_areShown || !m_faces || m_done < 1 || m_done >= std::ssize(m_courses)) return;
    const auto isAsBefore = [](const CurveRole& role) {
        return role.flags == role.curve->flags && role.trimStage == role.curve->trimStage;
    };
    const auto isLabelled = [](const auto& stage) { return !stage->asPicked || stage->asPicked->among != 0; };
    const auto upToHere = [this](const Trim_info& its) {
        return TrimsAhead::Stages(its.stages.begin(), its.stages.begin() + m_done);
    };
    TrimsAhead ahead{upToHere(*DAG_get_trim_face(m_surface)), upToHere(*record), m_faces, m_courses[m_done],
                     drawings()[m_done]};
    if (std::ranges::all_of(roles, isAsBefore) && std::ranges::all_of(ahead.stages, isLabelled))
        *kept = std::make_shared<const TrimsAhead>(std::move(ahead));
}

void TrimReplay::takeShown() {
    // Most only cut them once more, and there may be thousands of holes.
    const Trim_info* const now = DAG_get_trim_face(m_surface);
    m_areShown = true;
    m_faces = {new TrimFaces{ZqOwnedFaces(now->face)}, [](TrimFaces* shown) {
                   static_cast<void>(shown->ring.release());
                   delete shown;
               }};
    m_done = now->currentStage;
    m_firstReplaced = INT_MAX;
}

std::shared_ptr<const TrimFaces> TrimReplay::share() const {
    if (!m_areShown) return m_faces;
    return std::make_shared<const TrimFaces>(ZqOwnedFaces(TR_face_list_copy(m_faces->ring.get())));
}

void TrimReplay::setFaces(ZqOwnedFaces faces) {
    m_areShown = false;
    m_faces = std::make_shared<TrimFaces>(std::move(faces));
}

void TrimReplay::replace(int stage, TrimStage value) {
    MO_trim_record_set_stage(record.get(), stage, std::move(value));
    m_firstReplaced = std::min(m_firstReplaced, stage);
}

void TrimReplay::accept(int stage, TrimStage value, ZqOwnedFaces left,
                        const std::vector<CurveRole>& itsRoles) {
    if (const TrimStage* const before = MO_trim_record_stage(record.get(), stage))
        value.divisions = before->divisions;
    replace(stage, std::move(value));
    setFaces(std::move(left));
    m_done = stage;
    divide();
    std::ranges::copy(itsRoles, std::back_inserter(roles));
}

void TrimReplay::endWith(int stage) {
    record->stages.resize(std::min<size_t>(stage, record->stages.size()));
}

/// Nothing happens where nothing would be left. False where that is all that users have kept.
bool TrimReplay::cutOut(const TrimStage& stage) {
    if (leavesNothing()) return true;
    zq_face* const stencil = stage.faces->ring.get();
    if (!faces()) return setFaces(ZqOwnedFaces(TR_face_list_copy(stencil))), true;
    const double gap = MO_trim_gap(m_surface);
    const std::span before = std::span(record->stages).first(m_done - 1);
    const bool isOfMaker = stage.owner == kTrimMadeSo;
    const auto kept = isOfMaker ? MO_kept_places(before) : std::nullopt;
    ZqOwnedFaces left = kept ? leftBesideHoles(faces(), stencil, gap, *kept) : leftBy(faces(), stencil, gap);
    const bool isHidden = !left && !kept && isOfMaker;
    if (left) setFaces(std::move(left));
    return !isHidden;
}

// ---- All of it

bool TrimReplay::cutTo(int last) {
    if (m_done < 0) start(last);
    bool isWhole = true;
    while (m_done < last) {
        isWhole = cutNext(last) && isWhole;
        divide();
        keepPresent();
    }
    return isWhole;
}

/// As users have divided what the stage leaves.
void TrimReplay::divide() {
    const std::vector<TrimDivision>& divisions = record->stages[m_done - 1]->divisions;
    if (divisions.empty() || !faces()) return;
    setFaces(ZqOwnedFaces(TR_face_list_copy(m_faces->ring.get())));
    MO_divide_trim_again(m_faces->ring.get(), divisions);
}

void TrimReplay::keepPresent() {
    if (m_done < 1 || m_done == std::ssize(record->stages) || !m_faces || !isWorthKeeping(m_done)) return;
    TrimStage its = *record->stages[m_done - 1];
    if (its.isForGood) return;
    its.faces = share();
    record->stages[m_done - 1] = std::make_shared<const TrimStage>(std::move(its));
}
