#include "commands/surfaces/combine_curves.h"

#include <array>
#include <utility>

#include "commands/registry.h"
#include "geometry/transforms.h"
#include "shapes/drawn/two_drawings.h"
#include "shapes/sweeps/construction_messages.h"
#include "system/user_messages.h"

namespace {

const CommandRow row(CombineCurves::kNumber, kPlainCommand, makeCommand<CombineCurves>);

}  // namespace

template class CommandOf<CombineCurves>;

int CombineCurves::run() {
    groupMoves.leadThrow(axes, {firstAxis, secondAxis}, std::array{first->instance(), second->instance()});
    const auto toAxes = axes.now.inverse();
    const ZqOwned<zq_spline> a(zq_copy(first->xyzCurve(true))), b(zq_copy(second->xyzCurve(true)));
    std::vector<ZqOwned<zq_spline>> combined;
    if (a && b && toAxes) {
        for (const auto& drawing : {a.get(), b.get()}) MO_transform_zq_spline(*toAxes, drawing);
        combined = MC_combine_drawings(*a, firstAxis, *b, secondAxis, tolerance);
        for (const auto& curve : combined) MO_transform_zq_spline(axes.now, curve.get());
    }
    if (!showAll(results, std::move(combined), "combine")) {
        constexpr uint32_t kNothingInCommon = 181;
        api_prompt_printf("%s", MO_construction_text(kNothingInCommon));
        return 1;
    }
    gather(group, {results.begin(), results.end()}, "combine_group", 1);
    return 0;
}
