#include "commands/surfaces/skin.h"

#include <algorithm>

#include "commands/commands.h"
#include "nurbs/curves/forms.h"
#include "shapes/chains/turned_alike.h"
#include "system/user_messages.h"

namespace {

const CommandRow row(Skin::kNumber, kPlainCommand, makeCommand<Skin>);
const CommandRow betweenTwo(Skin::kBetweenTwo, kPlainCommand, makeCommand<Skin>);

}  // namespace

template class CommandOf<Skin>;

int Skin::validate() const {
    const bool isBetweenTwo = command() && command()->row.number == kBetweenTwo;
    if (sections.size() < 2 || (isBetweenTwo && sections.size() > 2)) return HasTooFewSections;
    return CommandOf::validate();
}

int Skin::run() {
    if (!surface) align();  // later on they run as they did, wherever they have gone
    std::vector<const zq_spline*> curves;
    for (const Input<MoContact>& section : sections) curves.push_back(section->xyzCurve(true));
    std::vector<ZqOwned<zq_spline>> rings;
    if (std::ranges::all_of(curves,
                            [](const zq_spline* curve) { return curve && zq_q_bs_clsd(curve) != 0; })) {
        std::vector<zq_spline*> all;
        for (const zq_spline*& curve : curves)
            curve = all.emplace_back(rings.emplace_back(zq_bs_copy(curve)).get());
        MC_turn_alike(all);  // wherever they begin
    }
    const char* const name = command()->row.number == kBetweenTwo ? "patch" : "skin";
    CalmSkin made = MO_calm_skin(curves, *this);
    if (!show(surface, made.surface.release(), name)) return NoSurface;
    if (!made.turnsOver) return 0;
    api_prompt_printf("Skin: The surface folds back over itself");
    return FoldsBack;
}

bool Skin::replace(const CommandThing& input, const CommandThing& replacement) {
    const bool isReplaced = CommandOf::replace(input, replacement);
    if (isReplaced && !replacement.isSameInput) align();  // one that stays runs as it did
    return isReplaced;
}

void Skin::align() {
    for (size_t i = 1; i < sections.size(); ++i) {
        const zq_spline* before = sections[i - 1]->xyzCurve(true);
        const zq_spline* curve = sections[i]->xyzCurve(true);
        if (before && curve && MC_sections_run_opposite(*before, *curve)) sections[i].value.reverse();
    }
}
