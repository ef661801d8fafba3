// What fillets take of a side in many patches: also those that none of their lines cross, as in the middle of a post.
#pragma once
#include <functional>
#include <span>
#include <vector>

#include "commands/fillets/below_fillets.h"
#include "commands/fillets/picked_side.h"

/// Where a face lies that no line crosses, as far as that can be told from what it hangs together with.
enum class FaceLies : char {
    Unknown,
    Within,
    Outside,
    Behind,   ///< a line from border to border, as the rest of a floor does behind a wall
    AllRound  ///< the same where the side goes on round the end of a line, too
};

/// For each face of the side. `isCut`: of which faces lines tell what stays. `which`: on what side of the fillets they lie.
std::vector<FaceLies> MO_faces_without_lines(const PickedSide& side, std::span<const FilletCover> fillets,
                                             int which, const std::function<bool(int face)>& isCut,
                                             double tolerance);
