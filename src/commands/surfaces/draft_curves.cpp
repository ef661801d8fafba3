/*
 * Ties a draft locator to a `SurfaceLines` command by that command's guide alone: a search over
 * all commands finds it, and switching either adds and runs a new one or undoes and deletes the
 * one that is there.
 */
#include "commands/surfaces/draft_curves.h"

#include "commands/commands.h"
#include "commands/surfaces/surface_lines.h"
#include "display/measures/readings.h"

SurfaceLines* MO_draft_curves(const DISP_Draft* draft) {
    for (MO_Command* command : MO_commands())
        if (auto* lines = dynamic_cast<SurfaceLines*>(command->object.get()))
            if (draft && lines->guide && lines->guide->value == draft) return lines;
    return nullptr;
}

bool MO_keep_draft_curves(DISP_Draft* draft, bool keep) {
    SurfaceLines* const kept = MO_draft_curves(draft);
    if (!draft || keep == (kept != nullptr)) return false;
    if (!keep) {
        MO_cmd_undo(kept->command());
        MO_cmd_delete(kept->command());
        return true;
    }
    auto lines = std::make_unique<SurfaceLines>();
    for (Dag_node* surface : draft->surfaces()) lines->surfaces.emplace_back(surface);
    lines->kind = SurfaceLineKind::Parting;
    lines->guide.emplace(draft);
    MO_Command* command = MO_cmd_add(SurfaceLines::kNumber, std::move(lines));
    // True once it is installed, whatever executing it gives; else the new command is freed again.
    if (MO_cmd_install(command)) return MO_cmd_execute(command), true;
    MO_cmd_free(&command);
    return false;
}
