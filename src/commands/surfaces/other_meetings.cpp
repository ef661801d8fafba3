/*
 * Finds the other commands that make a body meet something, and answers from the lines they drew
 * what users have cut, left or hidden there. A private search turns each such command round so
 * that the asked body is on one side and its counterpart on the other; a second one gathers these
 * from a face up to a group. The functions that change or rebuild trims go through a TrimReplay:
 * stages are replaced first, then cut, and then installed on the face or shared as a result.
 * Stages count from 1 but a line's trimStage from 0, hence the + 1 between them.
 */
#include "commands/surfaces/other_meetings.h"

#include <algorithm>
#include <climits>
#include <iterator>
#include <set>

#include "commands/history.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/met_surfaces.h"
#include "commands/surfaces/shapes_below.h"
#include "commands/trim/drawers.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/stages.h"
#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/places.h"
#include "scene/flags.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

namespace {

/// What a command has drawn on one of the two that it has meet.
struct DrawnOnSide {
    // These are references into the fields of the command, so a Meeting is good for the length of
    // a call and must not outlive that command.
    const std::vector<Output<MO_Curve_on_Surface*>>& lines;
    const std::vector<int32_t>& counts;
    const DrawnSources& sources;
};
struct Meeting {
    const Intersect& command;
    DrawnOnSide onBody, onOther;
    const UncutFaces& uncut;  ///< of the body
    DagNodeInstance other;
};

// The command that is running now is left out, as are those that do not draw on both sides. A
// command may also read the body in another role, so it has to be the first or the target to
// count.
std::vector<Meeting> otherMeetingsOf(const Dag_node* body) {
    std::vector<Meeting> meetings;
    for (const MO_Command* user : MO_cmd_users(body, NodeUse::Read)) {
        if (user == MO_cmd_current() || user->row.number != Intersect::kNumber) continue;
        const auto& its = static_cast<const Intersect&>(*user->object);
        if (!its.isOnBoth || (its.first != body && its.target != body)) continue;
        const DrawnOnSide onFirst{its.onFirst, its.firstCounts, its.cutFirst},
            onTarget{its.onTarget, its.targetCounts, its.cutTarget};
        // Where the body is the target the sides swap: onBody then has the lines of onTarget, and
        // other is the place of first. Callers need not ask which way round the command was given.
        meetings.push_back(its.first == body
                               ? Meeting{its, onFirst, onTarget, its.uncutFirst, its.target.place()}
                               : Meeting{its, onTarget, onFirst, its.uncutTarget, its.first.place()});
    }
    return meetings;
}

}  // namespace

std::vector<BodyCuts::Other> MO_lines_of_other_meetings(const Dag_node* body) {
    std::vector<BodyCuts::Other> lines;
    for (const Meeting& meeting : otherMeetingsOf(body))
        for (MO_Curve_on_Surface* const line : meeting.onBody.lines)
            if (line && line->surfaceNode) lines.push_back({line, meeting.command.command()->isStale()});
    // One cut line is enough to hand back the whole list, with the uncut lines in it; without any,
    // the list is dropped.
    const bool isAnyCut = std::ranges::any_of(
        lines, [](const BodyCuts::Other& its) { return MO_cos_is_trim_boundary(its.line); });
    return isAnyCut ? lines : std::vector<BodyCuts::Other>();
}

// Takes the side of the counterpart, so the lines found here lie on what the body meets and not on
// the body itself.
std::vector<const MO_Curve_on_Surface*> MO_cuts_by_other_meetings(const Dag_node* body) {
    std::vector<const MO_Curve_on_Surface*> cuts;
    for (const Meeting& meeting : otherMeetingsOf(body))
        for (const MO_Curve_on_Surface* const line : meeting.onOther.lines)
            if (line && line->surfaceNode && MO_cos_is_trim_boundary(line)) cuts.push_back(line);
    return cuts;
}

/// Of what lies below the group, and holds the face.
static std::vector<Meeting> meetingsBelow(const Dag_node* group, const Dag_node* face) {
    std::vector<Meeting> meetings;
    // The climb starts at the face itself and stops short of the group, whose own meetings do not
    // count. With a null group it goes on up to the root.
    for (const Dag_node* body = face; body && body != group; body = DAG_get_parent(body))
        std::ranges::copy(otherMeetingsOf(body), std::back_inserter(meetings));
    return meetings;
}

/// The face was made with these, as the round lid of a cylinder.
static int outlineStages(Dag_node* face) {
    const auto isDrawn = [](const MO_Curve_on_Surface* line) { return MO_cos_drawer(line) != nullptr; };
    int stage = 0;
    // Stops at the first stage that has a line with a drawer. Where stages 3 and 5 have such lines
    // the answer is 2, whatever stage 4 is bounded by.
    while (stage < DAG_get_trim_face_list(face) &&
           std::ranges::none_of(MO_trim_boundaries(face, stage + 1), isDrawn))
        ++stage;
    return stage;
}

/// It lies in a face of the other body there.
static bool isFlushAt(const Meeting& meeting, const Dag_node* face, double u, double v) {
    // The note of the command is asked first, which spares the closest point searches for faces
    // that are not flush.
    if (!meeting.uncut.isFlush(face)) return false;
    const qxLinear::Point place = nurbs::pointAt(*MO_copy_world_surface(face), u, v);
    return std::ranges::any_of(MO_surface_nodes_below(meeting.other), [&](const DagNodeInstance& other) {
        const ZqOwned<zq_surface> its = MO_copy_world_surface(other.node(), other.path());
        double at[2];
        // The nearest point has to be found and to lie closer than ten times the command's
        // tolerance: at 0.001, a place 0.008 away still counts as in the face, one at 0.02 does
        // not.
        return zq_cls_pt_srf(its.get(), place.data(), at) == 1 &&
               distance(place, nurbs::pointAt(*its, at[0], at[1])) < 10 * meeting.command.tolerance;
    });
}

/// A piece that no line of the group comes to is bounded by those from below alone. Users who cut it off for the group pick it along these,
/// on the side that they had left before. What lies in a face of the other body has gone with that, on whichever side. False where there is
/// none.
static bool leaveOutPicksForGroup(TrimReplay& replay, const Dag_node* face, int stage,
                                  const std::vector<Meeting>& below) {
    const TrimStage* const its = MO_trim_record_stage(replay.record.get(), stage);
    // Stages that keep their picks rather than discard them, and those marked isForGood, are
    // passed over untouched.
    if (!its || its->side != TrimSide::Discard || its->isForGood) return false;
    const auto isLeftBeside = [&](const trim_selector::Edge& edge) {
        const std::optional<bool> isInside = MO_trim_lies_inside(edge);
        const auto isAlong = [&](const Meeting& meeting) {
            // The pick has to lie on the side that was left: where the inside is gone, an edge
            // counts if its pick lies outside. This reads isInside unchecked, so the return below
            // has to test it before it calls isAlong.
            return meeting.uncut.isInsideGone == !*isInside &&
                   std::ranges::any_of(meeting.onBody.lines,
                                       [&](const auto& line) { return line.value == edge.curve; });
        };
        return isInside && std::ranges::any_of(below, isAlong);
    };
    // A pick without edges would pass all_of, so it is ruled out first. One edge along some other
    // line, or with an unknown side, is enough to keep the pick as it is.
    const auto isForGroup = [&](const trim_selector& pick) {
        return !pick.edges.empty() && std::ranges::all_of(pick.edges, isLeftBeside) &&
               std::ranges::none_of(below,
                                    [&](const Meeting& its) { return isFlushAt(its, face, pick.u, pick.v); });
    };
    TrimStage before{.side = its->side, .picks = its->picks, .owner = its->owner, .gap = its->gap};
    // The picks are taken out of a copy, so the stage is unchanged if nothing matches. It also
    // stays whole if all its picks match, rather than becoming a discarding stage without picks.
    if (std::erase_if(before.picks, isForGroup) == 0 || before.picks.empty()) return false;
    replay.replace(stage, std::move(before));
    return true;
}

void MO_give_back_for_group(const Dag_node* group, Dag_node* face) {
    const std::vector<Meeting> meetings = meetingsBelow(group, face);
    if (meetings.empty()) return;
    TrimReplay replay(face);
    const int last = DAG_get_trim_face_list(face);
    bool isAny = false;
    // The call stands before the || so that later stages are still gone through once one has
    // changed; the other way round it would be skipped.
    for (int stage = 1; stage <= last; ++stage)
        isAny = leaveOutPicksForGroup(replay, face, stage, meetings) || isAny;
    // Without a change the replay is dropped, and the face keeps its trims as they are.
    if (!isAny) return;
    replay.cutTo(last);
    replay.install();
}

std::shared_ptr<const TrimFaces> MO_left_below(const Dag_node* group, Dag_node* face) {
    const std::vector<Meeting> meetings = meetingsBelow(group, face);
    if (meetings.empty()) return nullptr;
    // Collects the stages to keep: the leading ones of the outline, and those that a line from
    // below the group bounds. Both go in as numbers from 1.
    std::set<int> stages;
    for (int stage = outlineStages(face); stage > 0; --stage) stages.insert(stage);
    for (const Meeting& meeting : meetings)
        for (const MO_Curve_on_Surface* const line : meeting.onBody.lines)
            if (line && line->surfaceNode == face && MO_cos_is_trim_boundary(line))
                stages.insert(int(line->trimStage) + 1);
    if (stages.empty()) return nullptr;
    TrimReplay replay(face);
    const int last = *stages.rbegin();
    // Stages in between that are not kept are emptied rather than removed, so the numbers of the
    // others hold. With an outline of one stage and a line at trimStage 2 the set is 1 and 3:
    // stage 2 is emptied and the cut runs to 3. Later stages are not reached.
    for (int stage = 1; stage < last; ++stage)
        if (!stages.contains(stage)) replay.replace(stage, {});
    for (const int stage : stages) leaveOutPicksForGroup(replay, face, stage, meetings);
    replay.cutTo(last);
    // The result is shared and not installed.
    return replay.share();
}

// The smallest trimStage found is at once the number of stages before it: for a line at trimStage
// 2, stages 1 and 2 count for the body.
int MO_stages_before_groups(const Dag_node* body, const Dag_node* face) {
    int stages = INT_MAX;
    for (const Dag_node* group = DAG_get_parent(body); group; group = DAG_get_parent(group))
        for (const Meeting& meeting : otherMeetingsOf(group))
            for (const MO_Curve_on_Surface* const line : meeting.onBody.lines)
                if (line && line->surfaceNode == face && MO_cos_is_trim_boundary(line))
                    stages = std::min(stages, int(line->trimStage));
    return stages;
}

void MO_cut_before_groups(const Dag_node* body, Dag_node* face,
                          const std::vector<MO_Curve_on_Surface*>& lines) {
    const int forGroup = MO_stages_before_groups(body, face);
    // If no line bounds a trim this stays at -1, and if no group has cut the face the other is
    // INT_MAX; either way the test below returns.
    int own = -1;
    for (const MO_Curve_on_Surface* const line : lines)
        if (MO_cos_is_trim_boundary(line)) own = std::max(own, int(line->trimStage));
    if (own <= forGroup) return;
    // Both sets are fetched before any curve moves. After the first move the two would share a
    // stage and could no longer be told apart.
    const auto ofGroup = MO_trim_boundaries(face, forGroup + 1), ofBody = MO_trim_boundaries(face, own + 1);
    for (MO_Curve_on_Surface* const line : ofGroup) DAG_move_curve_to_stage(line, uint32_t(own));
    for (MO_Curve_on_Surface* const line : ofBody) DAG_move_curve_to_stage(line, uint32_t(forGroup));
    TrimReplay replay(face);
    // Reads the record of the face, not that of the replay, so the second exchange below does not
    // depend on the first. With forGroup 1 and own 3, stages 2 and 4 change places and stage 3
    // stays where it is.
    const auto stageOf = [&](int stage) {
        const TrimStage& its = *MO_trim_record_stage(DAG_get_trim_face(face), stage + 1);
        return TrimStage{.side = its.side, .picks = its.picks, .owner = its.owner, .gap = its.gap};
    };
    replay.replace(forGroup + 1, stageOf(own)), replay.replace(own + 1, stageOf(forGroup));
    replay.cutTo(DAG_get_trim_face_list(face));
    replay.install();
}

bool MO_is_met_below(const Dag_node* group, const Dag_node* face) {
    return !meetingsBelow(group, face).empty();
}

bool MO_is_cut_as_meant(const MO_Curve_on_Surface* line) {
    const auto isOn = [=](const auto& lines) {
        return std::ranges::any_of(lines, [=](const auto& its) { return its.value == line; });
    };
    // Goes by the command that made the line, and by the side the line is on: the note for the
    // target says nothing about a line on the first.
    return std::ranges::any_of(MO_cmd_users(line, NodeUse::Made), [&](const MO_Command* drawer) {
        if (drawer->row.number != Intersect::kNumber) return false;
        const auto& its = static_cast<const Intersect&>(*drawer->object);
        return (its.uncutTarget.isInsideGone && isOn(its.onTarget)) ||
               (its.uncutFirst.isInsideGone && isOn(its.onFirst));
    });
}

void MO_let_meetings_learn(const Dag_node* group, const std::vector<MetSurface>& faces) {
    // Several faces can lead to the same command, so the set lets it learn once per call.
    std::set<MO_Command*> known;
    for (const MetSurface& face : faces)
        for (const Meeting& meeting : meetingsBelow(group, face.its.node))
            if (MO_Command* const command = meeting.command.command(); known.insert(command).second)
                static_cast<Intersect&>(*command->object).learn();
}

static bool isHiddenBelow(const Dag_node* group, const Dag_node* face) {
    // A face may be invisible for other reasons, so a command has to confirm that it is hidden
    // there on its account.
    const auto isHiddenBy = [=](const Meeting& meeting) { return meeting.command.isHiddenThere(face); };
    return DAG_get_disp_invisible(face) && std::ranges::any_of(meetingsBelow(group, face), isHiddenBy);
}

bool MO_is_hidden_by_other_meetings(const Dag_node* face) {
    return isHiddenBelow(nullptr, face);
}

bool MO_has_gone_below(const Dag_node* group, Dag_node* face) {
    if (isHiddenBelow(group, face)) return true;
    // Null means that the whole face is left, which is not gone; a result without a ring means
    // that nothing is.
    const auto left = MO_left_below(group, face);
    return left && !left->ring;
}

std::vector<std::pair<MO_Curve_on_Surface*, size_t>> MO_lines_elsewhere(const Dag_node* body,
                                                                        const DrawnSources& among) {
    std::vector<std::pair<MO_Curve_on_Surface*, size_t>> lines;
    for (const Meeting& meeting : otherMeetingsOf(body)) {
        const auto& [drawn, counts, sources] = meeting.onOther;
        SourceOfCurve known;
        // Maps the drawn lines to the sources of the other command, which are numbered its own
        // way; the search below turns them into places in among.
        MO_find_sources(drawn, counts, sources, known);
        for (MO_Curve_on_Surface* const line : drawn) {
            if (!line || !line->surfaceNode) continue;
            const auto found = known.find(line);  // a single source has them all
            const DrawnSource* const source = found != known.end()  ? found->second
                                              : sources.size() == 1 ? &sources[0]
                                                                    : nullptr;
            // Without a known source this matches nothing, so the line is left out rather than
            // given a number.
            const auto isSource = [=](const DrawnSource& each) { return source && each.isSame(*source); };
            if (const auto its = std::ranges::find_if(among, isSource); its != among.end())
                lines.emplace_back(line, size_t(its - among.begin()));
        }
    }
    return lines;
}
