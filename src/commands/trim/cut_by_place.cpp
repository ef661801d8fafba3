/*
 * Decides which regions of a face go by whether they lie inside the other body, and recuts a stage
 * only when its present result differs. The face as it was before the stage is cut along the
 * lines, the caller's test places each region, and the outcome is compared with what the stages
 * have left. Where the lines do part the face, the stage is replaced by one that discards the
 * places found. Where all or none of it goes, the lines are kept with a remembered side instead.
 */
#include "commands/trim/cut_by_place.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <utility>

#include "commands/history.h"
#include "commands/trim/trim_surface.h"
#include "geometry/trims/cut.h"
#include "geometry/trims/region_shapes.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/stages.h"
#include "nurbs/rings.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

namespace {

using Lines = std::vector<MO_Curve_on_Surface*>;

/// The lines part nothing by now, and wait until they do.
void cutWhole(Dag_node* face, int stage, const Lines& lines, const Lines& ofOthers, bool isInside,
              bool isInsideGone) {
    TrimReplay replay(face);
    // Lines of others lose both trim flags but keep their stage number.
    for (MO_Curve_on_Surface* const line : ofOthers)
        replay.roles.push_back({line, line->flags & ~(COS_TRIM_EDGE | COS_TRIM_CURVE), line->trimStage});
    trim_selector pick;
    for (MO_Curve_on_Surface* const line : lines) {
        DAG_let_curve_join_trim(line, uint32_t(stage - 1));
        DAG_let_curve_lie_beside(line, isInside);
        line->flags |= COS_USERS_TRIM;
        // The pick takes the side that goes, whichever side the face is on now, so it also fits
        // once the lines part the face again.
        pick.edges.push_back(MO_trim_edge_beside(line, isInsideGone));
    }
    replay.replace(stage, {TrimSide::Discard, {std::move(pick)}});
    // Later stages are replayed too, and a stage beyond the last one is reached as well.
    replay.cutTo(std::max(stage, DAG_get_trim_face_list(face)));
    replay.install();
    MO_trim_cmd_ensure(face, true);
}

/// Where each of the lines has a stage of its own, as on a face that has taken another one's place, they tell together what is left.
int lastStageAlong(const Dag_node* face, int stage, const Lines& own) {
    const auto isOwn = [&](const auto* line) { return std::ranges::find(own, line) != own.end(); };
    // From stage 2, if 3 and 4 are bounded by these lines alone and 5 also by another, the result
    // is 4.
    while (stage < DAG_get_trim_face_list(face)) {
        const Lines next = MO_trim_boundaries(face, stage + 1);
        if (next.empty() || !std::ranges::all_of(next, isOwn)) break;
        ++stage;
    }
    return stage;
}

/// Users may have cut some of them later on, together with other lines.
int lastStageWith(int stage, const Lines& own) {
    // A line's own stage number counts from 0, hence the added 1.
    for (const MO_Curve_on_Surface* const line : own)
        if (MO_cos_is_trim_boundary(line)) stage = std::max(stage, int(line->trimStage) + 1);
    return stage;
}

/// What a stage has left of the face.
class LeftByStage {
 public:
    LeftByStage(Dag_node* face, int stage) : m_faces(trimFacesAt(face, stage)) {
        if (m_faces && m_faces->ring)
            zq_for_ring(m_faces->ring.get(), [&](const zq_face* its) { m_regions.emplace_back(its); });
    }
    bool holds(double u, double v) const {
        // Without a record nothing has been cut and every place is held. A record without a ring
        // has nothing left and holds none.
        return !m_faces || std::ranges::any_of(
                               m_regions, [=](const nurbs::Region& its) { return its.contains(u, v, 0); });
    }

 private:
    std::shared_ptr<const TrimFaces> m_faces;
    std::vector<nurbs::Region> m_regions;
};

}  // namespace

void MO_cut_by_ground(Dag_node* face, int stage, const Lines& waiting, bool isInsideGone, bool isInside) {
    const TrimStage* const its = MO_trim_record_stage(DAG_get_trim_face(face), stage);
    // A piece that only borders and earlier cuts bounded knows none of the lines, and wouldn't follow them.
    const auto isAsMeant = [=](const trim_selector& pick) {
        return !pick.edges.empty() && std::ranges::all_of(pick.edges, [=](const trim_selector::Edge& edge) {
            return MO_trim_lies_inside(edge) == isInsideGone;
        });
    };
    // Leaves the stage alone if it exists, is bounded by all the lines and, where it discards, has
    // picks that all lie on the side that goes.
    if (!its || !std::ranges::all_of(waiting, MO_cos_is_trim_boundary) ||
        (its->side == TrimSide::Discard && !std::ranges::all_of(its->picks, isAsMeant)))
        cutWhole(face, stage, waiting, {}, isInside, isInsideGone);
}

bool MO_cut_by_place(Dag_node* face, int stage, const Lines& own, bool isInsideGone,
                     const IsInside& isPartInside) {
    const int last = lastStageAlong(face, stage, own);
    const auto before = trimFacesAt(face, stage - 1);
    if (before && !before->ring) return true;
    Lines lines, ofOthers = MO_trim_boundaries(face, stage);
    // Waiting lines don't cut, but still count as own, so they aren't taken for lines of others.
    std::ranges::remove_copy_if(own, std::back_inserter(lines), DAG_is_curve_waiting);
    std::erase_if(ofOthers, [&](const auto* line) { return std::ranges::find(own, line) != own.end(); });

    const TrimCut cut(face, before ? before->ring.get() : nullptr, lines);
    const LeftByStage left(face, last), leftByAll(face, lastStageWith(last, own));
    TrimWish wish{TrimSide::Discard, {}};
    size_t known = 0;
    bool isCutSo = ofOthers.empty();
    for (const UvRegion& region : cut.regions) {
        double u, v;
        if (!region_shapes::findInside(region.get(), u, v)) continue;
        const std::optional<bool> isInside = isPartInside(region, u, v);
        if (!isInside) return true;  // it lies in a face of the other one, and users tell
        ++known;
        const bool isMeant = *isInside == isInsideGone;
        if (isMeant) wish.points.emplace_back(u, v);
        // What should go may have gone at any stage up to the last that these lines bound. What
        // should stay is checked right after their own stages, since later ones may rightly have
        // taken it.
        isCutSo = isCutSo && (isMeant ? !leftByAll.holds(u, v) : left.holds(u, v));
    }
    if (isCutSo) return true;
    // One stage is to do the work of all: with stage 2 and last 4, two stages from 3 on are
    // removed.
    if (last > stage) replaceTrimStages(face, stage + 1, last - stage, {});

    for (const MO_Curve_on_Surface* const line : ofOthers)
        for (MO_Command* const drawer : MO_cmd_users(line, NodeUse::Made)) drawer->touch();
    if (wish.points.empty() || wish.points.size() == known) {
        // If nothing goes while the inside would, the face lies outside: true != true gives false.
        // If all of it goes, it lies inside.
        cutWhole(face, stage, lines, ofOthers, wish.points.empty() != isInsideGone, isInsideGone);
        return true;
    }
    const auto isOfStage = [=](const MO_Curve_on_Surface* line) {
        return MO_cos_is_trim_boundary(line) && int(line->trimStage) + 1 == stage;
    };
    // Without lines of others, only those that don't bound the stage yet are handed over.
    // Otherwise the full list is, which leaves the others out.
    if (ofOthers.empty())
        std::ranges::remove_copy_if(lines, std::back_inserter(wish.further), isOfStage);
    else
        wish.curves = lines;
    // Counted after the removal above. A stage that isn't there yet replaces none.
    const bool isThere = stage <= DAG_get_trim_face_list(face);
    if (replaceTrimStages(face, stage, isThere ? 1 : 0, {&wish, 1}) != TrimStatus::Done) return false;
    for (MO_Curve_on_Surface* const line : lines)
        if (MO_cos_is_trim_boundary(line)) line->flags |= COS_USERS_TRIM;
    return true;
}
