#include "commands/surfaces/curve_network.h"

#include <algorithm>
#include <array>

#include "application/tolerances.h"
#include "commands/registry.h"
#include "commands/trim/absent.h"
#include "geometry/world_copies.h"
#include "nurbs/evaluate/places.h"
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

// ---- Which patch goes on with which node when curves have come or gone

/// By u and v.
using Corners = std::array<std::array<Point, 2>, 2>;
Corners cornersOf(const zq_surface& s) {
    Corners corners;
    for (const int u : {0, 1})
        for (const int v : {0, 1})
            corners[u][v] = nurbs::pointAt(s, u ? s.u.end() : s.u.start(), v ? s.v.end() : s.v.start());
    return corners;
}
/// A surface can be turned in eight ways: each direction runs backwards, and both change places.
constexpr int kWays = 8;
Corners turned(const Corners& corners, int way) {
    Corners result;
    for (const int u : {0, 1})
        for (const int v : {0, 1}) {
            const int a = way & 4 ? v : u, b = way & 4 ? u : v;
            result[u][v] = corners[a ^ (way & 1)][b ^ (way >> 1 & 1)];
        }
    return result;
}
double offBetween(const Corners& a, const Corners& b) {
    double sum = 0;
    for (const int u : {0, 1})
        for (const int v : {0, 1}) sum += distance2(a[u][v], b[u][v]);
    return sum;
}
Point middleOf(const Corners& corners) {
    const Point& first = corners[0][0];
    return first + ((corners[0][1] - first) + (corners[1][0] - first) + (corners[1][1] - first)) / 4;
}

/// Puts what shows a face that is still there to its place, and turns all faces as those were turned: what users have made of a patch
/// stays with it. New faces take over what is left.
void keepPlaces(std::vector<Output<Dag_node*>>& surfaces, const std::vector<NetworkFace>& faces) {
    std::vector<Corners> made;
    for (const NetworkFace& face : faces) made.push_back(cornersOf(*face.surface));
    std::vector<Output<Dag_node*>> placed(faces.size()), left;
    std::array<double, kWays> off{};
    for (const Output<Dag_node*>& output : surfaces) {
        const auto shown = output.value ? MO_copy_world_surface(output.value) : nullptr;
        size_t same = faces.size();
        if (shown) {
            const Corners its = cornersOf(*shown);
            constexpr double kNear = 0.01;  // of the diagonals, squared
            const double near = kNear * (distance2(its[0][0], its[1][1]) + distance2(its[0][1], its[1][0]));
            for (size_t i = 0; i < faces.size() && same == faces.size(); ++i) {
                if (placed[i].value || distance2(middleOf(its), middleOf(made[i])) > near) continue;
                std::array<double, kWays> each;
                for (int way = 0; way < kWays; ++way) each[way] = offBetween(its, turned(made[i], way));
                if (std::ranges::min(each) > near) continue;
                same = i;
                for (int way = 0; way < kWays; ++way) off[way] += each[way];
            }
        }
        (same < faces.size() ? placed[same] : left.emplace_back()) = output;
    }
    const auto way = static_cast<int>(std::ranges::min_element(off) - off.begin());
    for (size_t i = 0; i < faces.size(); ++i) {
        const Corners to = turned(made[i], way);
        if (way != 0)
            zq_srf_match_corners(faces[i].surface.get(), to[0][0].data(), to[1][0].data(), to[1][1].data(),
                                 to[0][1].data());
    }
    size_t next = 0;
    for (Output<Dag_node*>& output : placed)
        if (!output.value && next < left.size()) output = left[next++];
    // Places that are still empty lie behind the others, as do those whom others wait for.
    surfaces = std::move(placed);
    surfaces.insert(surfaces.end(), left.begin() + static_cast<ptrdiff_t>(next), left.end());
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

    if (!surfaces.empty() && (surfaces.size() != faces.size() || std::ranges::any_of(surfaces, MO_is_absent)))
        keepPlaces(surfaces, faces);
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
