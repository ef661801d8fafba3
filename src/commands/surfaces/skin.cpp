/*
 * Lays a surface through two or more curves, under two command numbers that share one type. run
 * copies the curves, turns the copies alike and hands them to MO_calm_skin with the command's own
 * options. A surface that folds over is shown nevertheless, and reported.
 */
#include "commands/surfaces/skin.h"

#include "commands/commands.h"
#include "shapes/chains/turned_alike.h"
#include "system/user_messages.h"

namespace {

const CommandRow row(Skin::kNumber, kPlainCommand, makeCommand<Skin>);
const CommandRow betweenTwo(Skin::kBetweenTwo, kPlainCommand, makeCommand<Skin>);

}  // namespace

template class CommandOf<Skin>;

int Skin::validate() const {
    // command() may be null here, and then the limit of two isn't applied.
    const bool isBetweenTwo = command() && command()->row.number == kBetweenTwo;
    if (sections.size() < 2 || (isBetweenTwo && sections.size() > 2)) return HasTooFewSections;
    return CommandOf::validate();
}

int Skin::run() {
    std::vector<ZqOwned<zq_spline>> curves;
    std::vector<zq_spline*> all;
    // `curves` owns the copies and `all` only points to them, so turning leaves the picked curves
    // as they are.
    for (const Input<MoContact>& section : sections)
        if (!all.emplace_back(curves.emplace_back(zq_bs_copy(section->xyzCurve(true))).get()))
            return NoSurface;
    MC_turn_alike(all);  // wherever they lie by now
    const char* const name = command()->row.number == kBetweenTwo ? "patch" : "skin";
    CalmSkin made = MO_calm_skin({all.begin(), all.end()}, *this);
    if (!show(surface, made.surface.release(), name)) return NoSurface;
    if (!made.turnsOver) return 0;
    api_prompt_printf("Skin: The surface folds back over itself");
    return FoldsBack;
}
