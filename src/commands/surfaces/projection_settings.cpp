/*
 * Carries settings from one projection command to another. Within one kind the general copy does
 * it; between the two kinds just the five fields that both hold go across.
 */
#include "commands/surfaces/projection_settings.h"

#include "commands/commands.h"
#include "commands/surfaces/project.h"

// False without an edit where either command is of another kind, so the caller can try both
// directions in turn.
template <class From, class To>
static bool copyShared(const BaseCommand& from, MO_Command* to) {
    const auto* its = dynamic_cast<const From*>(&from);
    if (!its || !dynamic_cast<const To*>(to->object.get())) return false;
    return MO_cmd_edit(to, [its](BaseCommand& object) {
        To& own = static_cast<To&>(object);
        own.tolerance = its->tolerance, own.isInSpace = its->isInSpace;
        own.degree = its->degree, own.spans = its->spans, own.matchesInput = its->matchesInput;
        return true;
    });
}

bool MO_copy_projection_settings(const MO_Command* from, MO_Command* to) {
    if (!from || !to) return false;
    const int kind = from->row.number;
    if (&from->row == &to->row)
        return (kind == Project::kNumber || kind == ProjectNormal::kNumber) && MO_cmd_copy_settings(from, to);
    return copyShared<Project, ProjectNormal>(*from->object, to) ||
           copyShared<ProjectNormal, Project>(*from->object, to);
}
