// One of the two that meet in a run of `Intersect`, and how the other one's lines come onto it.
#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "commands/drawn_sources.h"
#include "commands/surfaces/drawn_on_each.h"
#include "commands/surfaces/enclosing_sheets.h"
#include "commands/surfaces/meant_parts.h"
#include "commands/surfaces/met_surfaces.h"
#include "commands/trim/body_cuts.h"
#include "commands/trim/uncut_faces.h"

/// What the command keeps of it from one run to the next, and what a run finds out.
struct MeetingSide {
    const Dag_node* whole;  ///< null for a plane
    EnclosingSheets& sheets;
    DrawnCurves& drawn;
    std::vector<int32_t>& counts;
    DrawnSources& sources;  ///< the other's surfaces
    UncutFaces& uncut;
    std::vector<BodyCuts::Other> others = {};  ///< what other commands have drawn on it
    std::vector<MetSurface> surfaces = {};
    std::optional<CutPart> meant = {};  ///< to go, where nothing was cut off it
    bool hasCome = false;               ///< it has taken another one's place since the last run
    bool hasGone = false;               ///< two bodies don't meet any more, and it is what they had in common
    bool isPartedThere = false;         ///< the sheet lies in a gap between its pieces

    MeetingBody meeting() { return {whole, drawn, uncut, meant}; }
    bool isGroup() const { return !surfaces.empty() && surfaces[0].its.node != whole; }
    bool doesEnclose() const {
        const std::vector<size_t> windows = sheets.windowsOf(surfaces, surfaces.size());
        return std::ranges::find(windows, DrawnOnEach::kNoWindow) == windows.end();
    }
};
/// How both meet in this run.
struct MeetingKind {
    bool areBodies;
    bool isNew;  ///< users haven't cut anything along the lines yet
    double tolerance;

    /// What users take for joined.
    double together() const { return 100 * tolerance; }
};

/// False where the other one meets nothing of it, and all stays as it is.
bool MO_draw_on_side(MeetingSide& side, const MeetingSide& other, const MeetingKind& kind,
                     const DrawingOfCommand& drawing);
/// Lines are drawn on the body alone, but for copies that end elsewhere on it than their original. False where these lack what only that
/// has lost.
bool MO_follow_on_copies(MeetingSide& copies, const MeetingSide& body, double tolerance,
                         const DrawingOfCommand& drawing);
