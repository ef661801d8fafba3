#include "commands/trim/drawers.h"

#include <algorithm>
#include <vector>

#include "commands/history.h"
#include "commands/trim/divided_piece.h"
#include "commands/trim/trim_patchwork.h"

namespace {

const MO_Curve_on_Surface* originalIn(const std::vector<Input<MO_Curve_on_Surface*>>& originals,
                                      const std::vector<Output<MO_Curve_on_Surface*>>& copies,
                                      const MO_Curve_on_Surface* copy) {
    const size_t number =
        std::ranges::find(copies, copy, &Output<MO_Curve_on_Surface*>::value) - copies.begin();
    return number < std::min(originals.size(), copies.size()) ? originals[number].value : nullptr;
}

}  // namespace

const MO_Command* MO_cos_drawer(const MO_Curve_on_Surface* curve) {
    const MO_Curve_on_Surface* original = nullptr;
    for (const MO_Command* maker : MO_cmd_users(curve, NodeUse::Made))
        if (const auto* patchwork = dynamic_cast<const TrimPatchwork*>(maker->object.get()))
            original = originalIn(patchwork->drawn, patchwork->drawnCopies, curve);
        else if (const auto* piece = dynamic_cast<const DividedPiece*>(maker->object.get()))
            original = originalIn(piece->curves, piece->counterparts, curve);
        else
            return maker;
    return original ? MO_cos_drawer(original) : nullptr;
}
