/*
 * Tells which lines and trim stages of an original come from sheets that also go through its
 * copies, and cuts each copy along its own lines instead. A PartedApart is built from the original
 * and the copy; its stages can be taken out of the original's trims by MO_trims_without, and its
 * lines tell MO_part_copy which side of the copy to cut off. Stages are numbered from 1 and kept
 * in rising order, which the removal needs.
 */
#include "commands/surfaces/parted_copies.h"

#include <map>
#include <set>

#include "base/in_order.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "commands/surfaces/intersect.h"
#include "commands/trim/drawers.h"
#include "commands/trim/further_faces.h"
#include "geometry/trims/replay.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/stages.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "shapes/faces.h"

/// Whether it has drawn with a sheet that goes through both.
static bool hasSheetThrough(const MO_Command* drawer, const Dag_node* original, const Dag_node* copy) {
    return drawer && drawer->row.number == Intersect::kNumber &&
           static_cast<const Intersect&>(*drawer->object).doesPartBoth(original, copy);
}

PartedApart::PartedApart(const Dag_node* original, const Dag_node* copy) {
    // Asking a command is done once per drawer, and lines without a drawer share one entry that
    // stays false.
    std::map<const MO_Command*, bool> haveSheets;  // few have drawn many lines
    std::map<int, bool> areApart;
    for (auto* line = DAG_get_curves_on_surface(original); line; line = line->next) {
        const MO_Command* const drawer = MO_cos_drawer(line);
        const auto [sheet, isFirst] = haveSheets.try_emplace(drawer, false);
        if (isFirst) sheet->second = hasSheetThrough(drawer, original, copy);
        const bool isApart = sheet->second;
        if (isApart) lines.push_back(line);
        if (MO_cos_is_trim_boundary(line)) {
            const auto [its, isNew] = areApart.try_emplace(int(line->trimStage) + 1, isApart);
            // A stage counts as apart if all its boundaries come from such sheets. One line from
            // elsewhere makes it false for good, whatever order the lines come in.
            its->second = its->second && isApart;
        }
    }
    for (const auto& [stage, isApart] : areApart)
        if (isApart) stages.push_back(stage);
}

bool MO_is_parted_with(Dag_node* original, const Dag_node* copies) {
    bool isParted = false;
    const auto look = [&](const Dag_node* surface) {
        for (auto* line = DAG_get_curves_on_surface(surface); line && !isParted; line = line->next)
            isParted = hasSheetThrough(MO_cos_drawer(line), surface, copies);
    };
    // The original itself is looked at as well as what lies below it; once a line is found, the
    // remaining surfaces are passed over without asking.
    look(original), DAG_for_each_below(original, look);
    return isParted;
}

std::shared_ptr<const Trim_info> MO_trims_without(const Dag_node* original, const std::vector<int>& stages) {
    // This pointer shares no ownership: the trims belong to the original and may be null if it has
    // none.
    if (stages.empty()) return {std::shared_ptr<const Trim_info>(), DAG_get_trim_face(original)};
    TrimReplay replay(const_cast<Dag_node*>(original));
    for (const int stage : stages) replay.replace(stage, {});
    replay.cutTo(static_cast<int>(replay.record->stages.size()));
    // No faces can also mean that the remaining stages cut everything away. That is a result of
    // its own and is told apart from null here.
    if (!replay.faces() && !replay.leavesNothing()) return nullptr;
    auto trims = MO_trim_record_copy(replay.record.get());
    trims->face = TR_face_list_copy(replay.share()->ring.get());
    // Goes from the last stage down, as a removal shifts the numbers after it: taking 2 out before
    // 4 would turn 4 into 3.
    for (auto stage = stages.rbegin(); stage != stages.rend(); ++stage)
        MO_trim_record_remove_stage(trims.get(), *stage);
    return trims;
}

void MO_part_copy(const PartedApart& original, Dag_node* copy) {
    MapInOrder<const MO_Command*, std::vector<const MO_Curve_on_Surface*>> bySheet;
    for (const MO_Curve_on_Surface* line : original.lines) bySheet[MO_cos_drawer(line)].push_back(line);
    for (const auto& [sheet, lines] : bySheet) {
        const std::set<CutPart> parts = MO_parts_cut_off(lines);
        // The side has to be clear: a sheet whose lines have cut off nothing, or differing parts,
        // is skipped.
        if (parts.size() != 1) continue;
        std::vector<trim_selector> picks;
        bool isCut = false;
        for (auto* line = DAG_get_curves_on_surface(copy); line; line = line->next) {
            // Lines carried over from the original are not the copy's own, and those of other
            // commands are dealt with under their own sheet.
            if (line->flags & COS_OF_ORIGINAL || MO_cos_drawer(line) != sheet) continue;
            isCut |= MO_cos_is_trim_boundary(line);
            if (!DAG_is_curve_waiting(line) && MO_cos_inside(line) != CosInside::Unknown)
                picks.emplace_back().edges.push_back(MO_trim_edge_beside(line, parts.begin()->isInside));
        }
        // A copy with a cut along this sheet already is left alone, so a further call does not cut
        // it twice.
        if (!isCut && !picks.empty()) trimBeside(copy, parts.begin()->side, picks);
    }
}

bool MO_is_beyond_sheet(const Dag_node* face) {
    // A face that is still seen leaves here, before the search through the commands of its
    // parents.
    if (!DAG_get_disp_invisible(face) && !DAG_is_trimmed_away(face)) return false;
    for (const Dag_node* whole = face; whole; whole = DAG_get_parent(whole))
        for (const MO_Command* user : MO_cmd_users(whole, NodeUse::Read))
            if (user->row.number == Intersect::kNumber &&
                static_cast<const Intersect&>(*user->object).isBeyondSheet(face))
                return true;
    return false;
}
