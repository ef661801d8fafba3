/*
 * Works out which stages of a surface users have repeated on the results made from it, so that its
 * faces can be handed on without these cuts, and runs the commands concerned again when such a
 * result is cut. `stagesCutOnResults` compares the lines along each stage with those on the
 * results. `beingCut` changes its answer: on that one result all lines count that aren't internal,
 * not only users' cuts. `CutByItself` keeps it set as long as it lives, `MO_hand_trims_on_again`
 * only while it looks for the maker.
 */
#include "commands/trim/handed_trims.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "commands/history.h"
#include "commands/trim/drawers.h"
#include "commands/trim/stage_read.h"
#include "geometry/edits/followed_curves.h"
#include "geometry/trims/faces_by_stage.h"
#include "geometry/trims/replay.h"
#include "nurbs/boxes.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

namespace {

const Dag_node* beingCut = nullptr;  ///< by itself

/// Lines that users have cut along, or may.
struct Lines {
    std::unordered_map<const Dag_node*, int> byTool;      ///< how many were drawn with each thing
    std::vector<const MO_Curve_on_Surface*> withoutTool;  ///< it is gone

    void add(const MO_Curve_on_Surface* curve, CurveDrawings& drawings) {
        if (const Dag_node* const tool = drawings.sourceOf(curve))
            ++byTool[tool];
        else
            withoutTool.push_back(curve);
    }
    void addCuts(const std::vector<MO_Curve_on_Surface*>& boundaries, CurveDrawings& drawings) {
        for (const MO_Curve_on_Surface* curve : boundaries)
            if (curve->flags & COS_USERS_TRIM) add(curve, drawings);
    }
    bool isEmpty() const { return byTool.empty() && withoutTool.empty(); }
};

/// On surfaces with the same parameters: they lie next to each other.
bool lieTogether(const MO_Curve_on_Surface* one, const MO_Curve_on_Surface* other) {
    // The boxes are in parameters, and a quarter of the first one's longer side is allowed at each
    // border. If that box measures 4 by 2, borders may differ by less than 1. A box without any
    // size matches nothing.
    const zq_mmbox &a = *zq_box(one->spline), &b = *zq_box(other->spline);
    const double size = std::max(a.max[0] - a.min[0], a.max[1] - a.min[1]);
    const auto isNear = [=](double x, double y) { return std::abs(x - y) < size / 4; };
    return isNear(a.min[0], b.min[0]) && isNear(a.min[1], b.min[1]) && isNear(a.max[0], b.max[0]) &&
           isNear(a.max[1], b.max[1]);
}

/// The surface's stages whose cuts users have made on the results as well.
std::vector<int> stagesCutOnResults(const Dag_node* surface, int last,
                                    std::span<const Output<Dag_node*>> results) {
    CurveDrawings drawings;
    Lines onResults;
    std::unordered_set<uint64_t> numbers;  // results that began as copies have the surface's own curves
    // Curves numbered 0 are left out, else they would all pass for copies of each other.
    for (const auto* curve = DAG_get_curves_on_surface(surface); curve; curve = curve->next)
        if (const uint64_t number = MO_cos_number(curve)) numbers.insert(number);
    for (const Output<Dag_node*>& result : results) {
        if (!result) continue;
        if (result != beingCut) {
            std::vector<MO_Curve_on_Surface*> cuts = MO_trim_boundaries(result);
            // A cut that came along with the copy isn't one that users have made on the result,
            // and must not switch off the stage it came from.
            std::erase_if(cuts, [&](const auto* curve) { return numbers.contains(MO_cos_number(curve)); });
            onResults.addCuts(cuts, drawings);
            continue;
        }
        // Here a line counts before anybody has cut along it, or after the cut was taken back.
        for (const auto* curve = DAG_get_curves_on_surface(result); curve; curve = curve->next)
            if (!MO_cos_is_internal(curve)) onResults.add(curve, drawings);
    }
    std::vector<int> stages;
    // Stages are counted from 1. Without lines on the results no stage can match, and the loop
    // doesn't start.
    for (int stage = 1; stage <= last && !onResults.isEmpty(); ++stage) {
        Lines cuts;
        cuts.addCuts(MO_trim_boundaries(surface, stage), drawings);
        const auto isOfToolThere = [&](const auto& cut) {
            // Counts are summed over all results. A stage cut along two lines of one thing needs
            // at least two lines of it there; a single one leaves the stage in force.
            const auto its = onResults.byTool.find(cut.first);
            return its != onResults.byTool.end() && its->second >= cut.second;
        };
        const auto isThere = [&](const MO_Curve_on_Surface* cut) {
            return std::ranges::any_of(onResults.withoutTool,
                                       [=](const auto* line) { return lieTogether(cut, line); });
        };
        // Both checks hold for empty lists, so a stage without any cuts of users has to be kept
        // out first.
        if (!cuts.isEmpty() && std::ranges::all_of(cuts.byTool, isOfToolThere) &&
            std::ranges::all_of(cuts.withoutTool, isThere))
            stages.push_back(stage);
    }
    return stages;
}

}  // namespace

ZqOwnedFaces MO_copy_faces_to_hand_on(const DagNodeInstance& surface,
                                      std::span<const Output<Dag_node*>> results) {
    const int stage = MO_stage_read(surface.node());
    auto left =
        MO_copy_faces_by_stage(surface, stage, false, stagesCutOnResults(surface.node(), stage, results));
    return left ? std::move(*left) : nullptr;
}

/// Lines lie on the result that were drawn with what this surface was cut along.
static bool hasLinesOfCuts(Dag_node* result, const CommandThing& input) {
    // An input without a surface of its own has no stages to compare.
    if (!DAG_get_zq_surface(input.node)) return false;
    const Output<Dag_node*> its{result};
    return !stagesCutOnResults(input.node, DAG_get_trim_face_count(input.node), {&its, 1}).empty();
}

/// Null where no such lines lie on it.
static MO_Command* makerFromCut(Dag_node* result) {
    for (MO_Command* maker : MO_cmd_users(result, NodeUse::Made))
        for (const MO_CmdReference* input = maker->constructors; input; input = input->next)
            if (input->node != result && hasLinesOfCuts(result, *input)) return maker;
    return nullptr;
}

void MO_hand_trims_on_again(Dag_node* result) {
    // The search has to count lines that no longer bound a cut, as the one taken back doesn't.
    const Dag_node* const before = std::exchange(beingCut, result);
    MO_Command* const maker = makerFromCut(result);
    // Put back before the maker is marked as modified, so that it later reads the result by the
    // cuts that are really left.
    beingCut = before;
    if (maker) MO_cmd_modified(maker);
}

CutByItself::CutByItself(Dag_node* result) {
    // Inside another one this does nothing: `m_maker` stays null, and the destructor leaves
    // `beingCut` to the outer one.
    if (beingCut) return;
    // Has to be set before the search, which reads it, and stays set for the maker's run below.
    beingCut = result;
    m_maker = makerFromCut(result);
    if (!m_maker) {
        beingCut = nullptr;
        return;
    }
    // With `beingCut` set, stages that match any lines on the result are passed over, so it comes
    // out uncut there.
    MO_cmd_execute(m_maker);
    // They had been drawn on what was there.
    std::vector<MO_Command*> drawers;
    // Gathered before any of them runs, as running them may change the list of curves walked here.
    // A command that drew several curves runs once.
    for (const MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(result); curve; curve = curve->next)
        for (MO_Command* drawer : MO_cmd_users(curve, NodeUse::Made))
            if (std::ranges::find(drawers, drawer) == drawers.end()) drawers.push_back(drawer);
    for (MO_Command* drawer : drawers) MO_cmd_execute(drawer);
}

CutByItself::~CutByItself() {
    if (!m_maker) return;
    // Cleared first, so that this run counts only what users have really cut on the result. Stages
    // without such a cut are handed on again.
    beingCut = nullptr;
    MO_cmd_execute(m_maker);
}
