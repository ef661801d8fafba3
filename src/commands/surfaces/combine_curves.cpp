#include "commands/surfaces/combine_curves.h"

#include "commands/registry.h"
#include "shapes/drawn/two_drawings.h"
#include "shapes/sweeps/construction_messages.h"
#include "system/user_messages.h"

namespace {

const CommandRow row(CombineCurves::kNumber, kPlainCommand, makeCommand<CombineCurves>);

}  // namespace

template class CommandOf<CombineCurves>;

int CombineCurves::run() {
    const zq_spline *a = first->xyzCurve(true), *b = second->xyzCurve(true);
    if (!a || !b ||
        !showAll(results, MC_combine_drawings(*a, firstAxis, *b, secondAxis, tolerance), "combine")) {
        constexpr uint32_t kNothingInCommon = 181;
        api_prompt_printf("%s", MO_construction_text(kNothingInCommon));
        return 1;
    }
    gather(group, {results.begin(), results.end()}, "combine_group", 1);
    return 0;
}
