// One stage cut again, with its curves where they are now.
#include <algorithm>
#include <iterator>
#include <memory>
#include <optional>
#include <tuple>
#include <utility>
#include <vector>

#include "geometry/trims/cut.h"
#include "geometry/trims/drawings.h"
#include "geometry/trims/left_behind.h"
#include "geometry/trims/meant_regions.h"
#include "geometry/trims/places_left_alone.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/stretches_in_place.h"
#include "geometry/trims/trim_stages.h"
#include "geometry/trims/up_to_date.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

/// What the stage is cut along, and what its regions were picked among: that bounded nothing by then, and may now. While all of its own are
/// away, it cuts nothing.
TrimReplay::Curves TrimReplay::cuttersOf(int stage) const {
    Curves curves = MO_trim_boundaries(m_surface, stage);
    std::erase_if(curves, [](const MO_Curve_on_Surface* curve) {
        return DAG_is_ground_inside(curve) || MO_is_left_behind(curve);
    });
    const size_t own = curves.size();
    if (own == 0) return curves;
    for (const trim_selector& pick : record->stages[stage - 1]->picks)
        for (const trim_selector::Edge& edge : pick.edges)
            if (edge.curve->surfaceNode == m_surface && !MO_cos_is_trim_boundary(edge.curve) &&
                !MO_cos_is_internal(edge.curve) && !DAG_is_curve_waiting(edge.curve) &&
                std::ranges::find(curves.begin() + own, curves.end(), edge.curve) == curves.end())
                curves.push_back(edge.curve);
    MO_add_those_over_silhouettes(m_surface, curves, OverSilhouettes::NotTrimmedAlong);
    return curves;
}

namespace {

bool hasLeftSurface(const MO_Curve_on_Surface* curve) {
    return DAG_is_ground_inside(curve).has_value();
}

/// All of the surface lies where this was picked: the curves that told have left it.
bool isAllOfGround(const trim_selector& pick) {
    bool isKnown = false;
    for (const trim_selector::Edge& edge : pick.edges) {
        if (edge.ranges.empty() || !edge.curve->surfaceNode)
            continue;  // the line has come off the seam since
        const std::optional<bool> isInside = MO_trim_lies_within(edge),
                                  isGroundInside = DAG_is_ground_inside(edge.curve);
        if (!isGroundInside && MO_cos_is_trim_boundary(edge.curve)) return false;  // it is still cut there
        if (!isGroundInside && MO_trim_lies_inside(edge) == true) return false;    // and went with that
        if (!isGroundInside || !isInside) continue;
        if (*isInside != *isGroundInside) return false;
        isKnown = true;
    }
    return isKnown;
}

/// All that is drawn there and bounds no trim cuts, too.
TrimCut cutAlongAll(const Dag_node* surface, const zq_face* faces, const TrimCut& before) {
    std::vector<MO_Curve_on_Surface*> curves = before.curves;
    for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        if (!MO_cos_is_trim_boundary(curve) && !MO_cos_is_internal(curve) && !DAG_is_curve_waiting(curve) &&
            std::ranges::find(curves, curve) == curves.end() &&
            (!faces || MO_runs_through(*curve->spline, faces)))
            curves.push_back(curve);
    return {surface, faces, std::move(curves), before.gap};
}

/// What was left of each region, as one picture after the other tells.
using PicturesTell = std::vector<std::vector<WasLeft>>;

/// The last picture tells most, and the one that somebody picked in counts for more. That tells nothing of what curves have come past since
/// the last one, or once they have gone far: they may have gone round, as on a tube that is turned.
PicturesTell wereLeftIn(const TrimPicture* last, const TrimPicture* asDrawn, const TrimCut& cut,
                        const Dag_node* surface) {
    PicturesTell all;
    for (const TrimPicture* picture : {last, asDrawn}) {
        if (!picture) break;
        std::vector<WasLeft> wereLeft = MO_were_regions_left(cut, surface, *picture);
        if (std::ranges::all_of(wereLeft, [](WasLeft its) { return its == WasLeft::Unknown; })) break;
        for (size_t i = 0; i < wereLeft.size() && !all.empty(); ++i)
            if (all[0][i] == WasLeft::Unknown) wereLeft[i] = WasLeft::Unknown;
        all.push_back(std::move(wereLeft));
    }
    return all;
}

}  // namespace

/// Works on the stage's next value, and gives the replay what it leaves.
class TrimReplay::StageCut {
 public:
    StageCut(TrimReplay& replay, int stage, TrimStage& its)
        : m_replay(replay), m_surface(replay.m_surface), m_stage(stage), m_its(its) {}

    /// The stage cuts nothing, or takes all: that needs no regions.
    bool isDoneUncut();
    /// `last` is what the surface shows of the stage. False when it had to be left out, at least in part.
    bool cut(const TrimPicture* last);

 private:
    bool isDoneBesideCurves();
    void findCurves();
    bool cutAlongCurves(const TrimPicture* last);
    void setIdleAside();
    TrimCut cutWithoutLost() const;
    PicturesTell lookBack(TrimCut& cut, const TrimPicture* last) const;
    MeantRegions meantRegions(const TrimCut& cut, const PicturesTell& wereLeft);
    bool isBeyondLine(const TrimCut& cut) const;
    void remember(const TrimCut& cut, const MeantRegions& meant);
    void giveIdleRoles();
    void giveRoles(const TrimCut& cut);

    bool isOwn(const MO_Curve_on_Surface* curve) const {
        return MO_cos_is_trim_boundary(curve) && curve->trimStage == uint32_t(m_stage - 1);
    }
    bool isSideOnBorder(const MO_Curve_on_Surface* curve) const {
        return MO_cos_inside(curve) != CosInside::Unknown && MO_runs_along_side(*curve, *m_replay.surface());
    }

    TrimReplay& m_replay;
    const Dag_node* m_surface;
    const int m_stage;
    TrimStage& m_its;

    Curves m_curves;
    Curves m_idle;         ///< lie in older holes, and cut nothing for as long as these are there
    Curves m_pickedAlong;  ///< where all is as it was picked in: those that it was cut along by then
    bool m_isAsPicked = false;
    bool m_isPickedAgain = false;  ///< and the picked points have told which regions are meant
    /// While the pieces of a window are moved one by one, they enclose nothing together, or anything: the trim learns nothing from that.
    bool m_isOpen = false;
};

bool TrimReplay::cutAgain(int stage) {
    const std::shared_ptr<const TrimStage> before = record->stages[stage - 1];
    const Trim_info* const shown = DAG_get_trim_face(m_surface);
    const bool isLast =
        shown->face && shown->currentStage == stage && MO_shown_trim_stage(m_surface) == before.get();
    TrimStage its = *before;
    its.amid = nullptr;
    const bool isLeft = !its.isStencil || cutOut(its);
    if (!its.isStencil) its.faces = nullptr;
    StageCut next(*this, stage, its);
    const bool isWhole = next.isDoneUncut() || next.cut(isLast ? before->amid.get() : nullptr);
    record->stages[stage - 1] = std::make_shared<const TrimStage>(std::move(its));
    return isWhole && isLeft;
}

bool TrimReplay::StageCut::isDoneUncut() {
    if (m_replay.leavesNothing() || (!isCut(m_its) && !m_replay.isAsPicked(m_stage))) return true;
    const bool takesAll = m_its.side == TrimSide::Keep && m_its.picks.empty();
    if (!takesAll || m_replay.isAsPicked(m_stage)) return isDoneBesideCurves();
    if (m_its.owner != 0 && MO_trim_boundaries(m_surface, m_stage).empty())
        m_its = TrimStage{.owner = m_its.owner};  // whoever took all has let go of it
    else
        m_replay.setFaces(nullptr);
    return true;
}

/// All of the surface lies on one side of curves that have left it.
bool TrimReplay::StageCut::isDoneBesideCurves() {
    const bool isHole = m_its.side == TrimSide::Discard;
    if (isHole && !m_its.picks.empty() && std::ranges::all_of(m_its.picks, hasLeftGround)) return true;
    const Curves own = MO_trim_boundaries(m_surface, m_stage);
    if (std::ranges::none_of(own, hasLeftSurface)) return false;
    const bool isAll = std::ranges::any_of(m_its.picks, isAllOfGround);
    if (!isAll && !std::ranges::all_of(own, hasLeftSurface)) return false;
    if (isAll == isHole) m_replay.setFaces(nullptr);
    return true;
}

bool TrimReplay::StageCut::cut(const TrimPicture* last) {
    findCurves();
    m_isOpen = std::ranges::any_of(m_its.picks, MO_is_trim_window_open);
    if (!m_isOpen) return cutAlongCurves(last);
    std::vector<trim_selector> known = m_its.picks;
    const bool isWhole = cutAlongCurves(last);
    m_its.picks = std::move(known);
    return isWhole;
}

void TrimReplay::StageCut::findCurves() {
    m_isAsPicked = m_replay.isAsPicked(m_stage);
    if (m_isAsPicked)
        std::tie(m_curves, m_pickedAlong) = m_replay.cuttersAsPicked(m_stage);
    else
        m_curves = m_replay.cuttersOf(m_stage);
}

bool TrimReplay::StageCut::cutAlongCurves(const TrimPicture* last) {
    MO_trim_keep_stretches_in_place(m_its.picks, m_curves);
    MO_trim_follow(m_its.picks, m_replay.faces());
    MO_trim_follow_drawers(m_its.picks, m_curves);
    const auto isOnBorder = [this](const MO_Curve_on_Surface* curve) { return isSideOnBorder(curve); };
    if (m_its.side == TrimSide::Discard && std::ranges::all_of(m_curves, isOnBorder))
        return true;  // the window is elsewhere, and nothing is missing
    setIdleAside();

    TrimCut cut = cutWithoutLost();
    const bool areAllCutting = cut.curves.size() == m_curves.size();
    const PicturesTell wereLeft = lookBack(cut, last);
    const MeantRegions meant = meantRegions(cut, wereLeft);
    if (!meant.areSomeMeant) return false;
    const std::vector<bool> areLeft = meant.areLeft();
    std::vector<size_t> left;
    for (size_t i = 0; i < areLeft.size(); ++i)
        if (areLeft[i]) left.push_back(i);
    if (left.empty() && isBeyondLine(cut)) {
        giveIdleRoles();
        m_replay.setFaces(nullptr);
        return true;
    }
    if (left.empty() || (left.size() == cut.regions.size() && m_idle.empty())) return false;

    remember(cut, meant);
    if (!m_isOpen) {
        m_its.amid = MO_trim_picture(m_surface, cut, areLeft);
        if (wereLeft.size() < 2) m_its.asDrawn = m_its.amid;
    }
    m_replay.setFaces(cut.take(left));
    giveIdleRoles();
    giveRoles(cut);
    return areAllCutting;
}

void TrimReplay::StageCut::setIdleAside() {
    const zq_face* const faces = m_replay.faces();
    const auto isInFaces = [=](const MO_Curve_on_Surface* curve) {
        return !faces || MO_runs_through(*curve->spline, faces);
    };
    const auto firstIdle = std::stable_partition(m_curves.begin(), m_curves.end(), isInFaces);
    m_idle.assign(firstIdle, m_curves.end());
    m_curves.erase(firstIdle, m_curves.end());
}

/// Curves that have bounded the trim before may cut nothing off any more.
TrimCut TrimReplay::StageCut::cutWithoutLost() const {
    TrimCut cut(m_surface, m_replay.faces(), m_curves, m_its.gap);
    while (!m_isAsPicked) {  // else those that cut nothing off didn't then, either
        Curves lost = cut.idleCurves(), others = cut.curves;
        std::erase_if(lost, [this](const MO_Curve_on_Surface* curve) {
            return !(curve->flags & COS_TRIM_EDGE) || isSideOnBorder(curve);
        });
        if (lost.empty()) break;
        std::erase_if(others, [&](auto* curve) { return std::ranges::find(lost, curve) != lost.end(); });
        cut = TrimCut(m_surface, m_replay.faces(), std::move(others), m_its.gap);
    }
    return cut;
}

PicturesTell TrimReplay::StageCut::lookBack(TrimCut& cut, const TrimPicture* last) const {
    if (!last || m_isAsPicked || m_isOpen || m_its.picks.empty()) return {};
    PicturesTell wereLeft = wereLeftIn(last, m_its.asDrawn.get(), cut, m_surface);
    if (wereLeft.empty() || std::ranges::find(wereLeft.back(), WasLeft::Part) == wereLeft.back().end())
        return wereLeft;
    // What was left has come together with what was gone. Others may still part them.
    cut = cutAlongAll(m_surface, m_replay.faces(), cut);
    return wereLeftIn(last, m_its.asDrawn.get(), cut, m_surface);
}

MeantRegions TrimReplay::StageCut::meantRegions(const TrimCut& cut, const PicturesTell& wereLeft) {
    MeantRegions meant(cut, m_its);
    if (m_isAsPicked)
        m_isPickedAgain =
            meant.pickAgain(m_replay.faces(), m_replay.drawings()[m_stage] == m_its.asPicked->among);
    if (!m_isPickedAgain) {
        std::optional<TrimCut> whole;
        if (m_replay.faces() && !cut.regionsApart().empty())
            whole.emplace(m_surface, nullptr, m_replay.cuttersOf(m_stage), m_its.gap);
        meant.findBesideCurves(whole ? &*whole : nullptr);
    }
    if (m_its.side == TrimSide::AllClosed) meant.takeClosed();
    for (const std::vector<WasLeft>& its : wereLeft) meant.leaveAlone(its);
    meant.areSomeMeant |= !m_isOpen && meant.isAnyPicked();
    return meant;
}

/// The line of a sheet may run where earlier trims have taken all, and what they have left lies on its other side.
bool TrimReplay::StageCut::isBeyondLine(const TrimCut& cut) const {
    const auto isLine = [](const MO_Curve_on_Surface* curve) {
        return MO_cos_inside(curve) != CosInside::Unknown && !MO_trim_course(*curve).isClosed();
    };
    return m_its.side == TrimSide::Discard && cut.curves.empty() && std::ranges::all_of(m_idle, isLine);
}

void TrimReplay::StageCut::remember(const TrimCut& cut, const MeantRegions& meant) {
    std::vector<trim_selector>& picks = m_its.picks;
    for (size_t i = 0; i < picks.size(); ++i)
        if (!meant.ofPicks[i].empty() && !m_isOpen) cut.remember(picks[i], meant.ofPicks[i]);
    if (!m_isPickedAgain) return;
    const std::vector<bool> areAlike = cut.areAlikePicked(meant.arePicked);
    const bool areAllEnclosed = cut.areAllEnclosed(meant.arePicked);
    for (size_t i = 0; i < picks.size(); ++i) {
        picks[i].meansAlike = areAlike[meant.ofPicks[i][0]], picks[i].meansEnclosed = areAllEnclosed;
        cut.meanOthersWith(picks[i], meant.arePicked);
        MO_trim_pick_among(picks[i], m_idle);
        if (!picks[i].edges.empty()) picks[i].asPicked = std::make_shared<const trim_selector>(picks[i]);
    }
    // One that is idle may be all that is left for a while.
    Curves drawn;
    if (!m_idle.empty()) drawn = m_curves;
    std::ranges::copy(m_idle, std::back_inserter(drawn));
    MO_trim_follow_drawers(picks, drawn);
}

void TrimReplay::StageCut::giveIdleRoles() {
    for (MO_Curve_on_Surface* curve : m_idle)
        if (isOwn(curve))
            m_replay.roles.push_back(
                {curve, (curve->flags & ~COS_TRIM_EDGE) | COS_TRIM_CURVE, uint32_t(m_stage - 1)});
}

void TrimReplay::StageCut::giveRoles(const TrimCut& cut) {
    std::vector<const trim_selector*> picks;
    for (const trim_selector& pick : m_its.picks) picks.push_back(&pick);
    for (CurveRole& role : cut.rolesAlong(m_replay.m_faces->ring.get(), picks, m_stage)) {
        if (m_isPickedAgain && !(role.flags & COS_TRIM_EDGE)) {  // what only came to it meanwhile goes
            if (!isOwn(role.curve)) continue;
            if (std::ranges::find(m_pickedAlong, role.curve) == m_pickedAlong.end())
                role.flags &= ~COS_TRIM_CURVE;
        }
        m_replay.roles.push_back(role);
    }
}
