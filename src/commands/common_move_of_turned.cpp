#include "commands/common_move_of_turned.h"

#include <algorithm>
#include <utility>

#include "commands/commands.h"

using Places = std::vector<ThingPlace>;

std::optional<qxLinear::AffineMatrix> MO_follow_turned(const MO_Command& command,
                                                       FormerArrangements<ThingPlace>& former,
                                                       const Places& before, const Places& now) {
    const auto areStill = [](const Places& a, const Places& b) {
        return std::ranges::equal(a, b, {}, &ThingPlace::matrix, &ThingPlace::matrix);
    };
    if (!command.hasTurnedInputs || !areStill(before, now)) return former.follow(before, now, MO_common_move);
    FormerArrangements<ThingPlace> known = former;  // stays as it is where this is no move
    const auto step = known.follow(before, now, [&](const Places& from, const Places& to) {
        return areStill(from, to) ? std::nullopt : MO_common_move(from, to);
    });
    if (step) former = std::move(known);
    return step;
}
