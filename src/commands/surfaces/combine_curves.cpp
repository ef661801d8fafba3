#include "commands/surfaces/combine_curves.h"

#include "commands/registry.h"
#include "shapes/curves/two_drawings.h"

namespace {

const CommandRow row(CombineCurves::kNumber, kPlainCommand, makeCommand<CombineCurves>);

}  // namespace

int CombineCurves::run() {
    const zq_spline *a = first->xyzCurve(true), *b = second->xyzCurve(true);
    if (!a || !b || !showAll(results, MC_combine_drawings(*a, firstAxis, *b, secondAxis, tolerance)))
        return 1;
    gather(group, {results.begin(), results.end()}, "combine_group");
    return 0;
}
