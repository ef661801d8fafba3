#include "commands/surfaces/curve_network.h"

#include <algorithm>

#include "application/tolerances.h"
#include "commands/registry.h"
#include "commands/trim/absent.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/networks/curve_network.h"
#include "shapes/networks/sculpt.h"
#include "system/user_messages.h"

using qxLinear::Point;

namespace {

const CommandRow network(CurveNet::kNumber, kMakesSurfaces, makeCommand<CurveNet>);

/// Whether the faces go through all shape curves.
bool pull(const std::vector<NetworkFace>& faces, const CurveNet& command,
          const std::vector<NetworkCurve>& net) {
    if (command.shapeCurves.empty()) return true;
    std::vector<const zq_spline*> pulling;
    for (const MoContact& contact : command.shapeCurves)
        if (const zq_spline* curve = contact.xyzCurve(true)) pulling.push_back(curve);
    std::vector<zq_surface*> moved;
    double size = 0;
    for (const NetworkFace& face : faces) {
        const zq_mmbox* box = zq_box(moved.emplace_back(face.surface.get()));
        size = std::max(size, distance(Point(box->min), Point(box->max)));
    }
    std::vector<const zq_surface*> neighbours;
    for (const NetworkCurve& curve : net)
        if (curve.neighbour) neighbours.push_back(curve.neighbour);
    const double off = MS_sculpt_patchwork(moved, pulling, command.tolerance, neighbours);
    constexpr double kExactly = 1e-6;  // of a surface: no fit is nearer
    if (pulling.size() == command.shapeCurves.size() && off >= 0 &&
        off <= std::max(command.tolerance, kExactly * size))
        return true;
    if (off < 0)
        api_prompt_printf("The surfaces can't follow the shape curves.");
    else
        api_prompt_printf("The surfaces miss the shape curves by up to %g.", off);
    return false;
}

}  // namespace

int CurveNet::validate() const {
    return curves.empty() ? -1 : CommandOf::validate();
}

int CurveNet::run() {
    std::vector<NetworkCurve> all;
    const auto add = [&](const std::vector<Input<MoContact>>& contacts, bool isCrease) {
        for (const MoContact& contact : contacts)
            if (const zq_spline* curve = contact.xyzCurve(true))
                all.push_back({curve,
                               meetsNeighbours && contact.isOnSurface() ? contact.surface(true) : nullptr,
                               isCrease});
    };
    add(curves, false), add(creases, true);
    NetworkOptions options;
    options.gap = tolerance, options.angle = get_continuity_angle_tolerance();
    double missed = 0;
    std::vector<NetworkFace> faces = MS_curve_network(all, options, &missed);
    if (missed > 0)
        api_prompt_printf("Curves miss each other by up to %g.", missed);
    else if (faces.empty())
        api_prompt_printf("The curves enclose no surface.");
    if (faces.empty()) return HasNoSurface;
    const bool isPulled = pull(faces, *this, all);

    // Patches that others go on from wait until there are as many again.
    size_t count = surfaces.size();
    while (count > faces.size() && !MO_is_built_on(surfaces[count - 1])) --count;
    keepFirst(count, surfaces);
    surfaces.resize(std::max(count, faces.size()));
    for (size_t i = 0; i < surfaces.size(); ++i) {
        if (i < faces.size()) show(surfaces[i], faces[i].surface.release(), "network");
        MO_set_absent(surfaces[i], i >= faces.size());
    }
    gather(group, {surfaces.begin(), surfaces.end()}, "CurveNetwork");
    return isPulled ? 0 : MissesShapeCurves;
}
