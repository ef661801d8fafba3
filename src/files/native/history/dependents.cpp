// Commands and blend curves are stored in the order of their age. Each gets its age when it is read, and where they depend on each
// other in a circle, as a trim and what it is drawn with, the eldest runs first and doesn't follow the others.
#include "files/native/history/dependents.h"

#include <cstdint>
#include <functional>
#include <map>

#include "commands/commands.h"
#include "construction/blends/blend_curves.h"
#include "universe/universe.h"

void hpfStoreHistory(hpfWriteInterface& out, VO_Universe& universe) {
    std::map<uint64_t, std::function<void()>> byAge;
    for (MO_Command* command : MO_commands())
        byAge[command->age()] = [&out, command] { hpfStoreCommand(out, *command); };
    if (universe.blends)
        for (const auto& [age, curve] : universe.blends->curves)
            byAge[age] = [&out, its = curve.get()] { hpfStoreBlendCurve(out, *its); };
    for (const auto& [age, store] : byAge) store();
}
