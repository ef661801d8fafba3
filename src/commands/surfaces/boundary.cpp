#include "commands/surfaces/boundary.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "application/tolerances.h"
#include "commands/history.h"
#include "commands/registry.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/curves/even_speed.h"
#include "shapes/curves/segments.h"
#include "shapes/curves/smooth_joints.h"
#include "shapes/networks/square.h"
#include "system/user_messages.h"

namespace {

const CommandRow row(Boundary::kNumber, kPlainCommand, makeCommand<Boundary>);

}  // namespace

template class CommandOf<Boundary>;

int Boundary::validate() const {
    return curves.size() < 3 || curves.size() > 4 ? HasWrongCount : CommandOf::validate();
}

/// Of three that close, the first and the third end in a point across from the second.
static std::vector<const zq_spline*> inOrder(std::vector<const zq_spline*> sides, int second) {
    if (sides.size() == 3) std::ranges::rotate(sides, sides.begin() + (second + 2) % 3);
    sides.resize(4);
    return sides;
}

/// Lines on its edges, curves and trims go by its parameters.
static bool isBuiltOn(const Dag_node* surface) {
    const Spline_surface* const record = surface ? DAG_get_spline_surface(surface) : nullptr;
    return record &&
           (record->curvesOnSurface || record->trimInfo || !MO_cmd_users(surface, NodeUse::Read).empty());
}

/// The point is the corner whose sides are most alike in length: what was drawn evenly gets an even surface. On a ball all are alike, and
/// it is the highest one, but stays across from the `former` side while all is turned. Where the surface would fold back, it is the next one.
static int acrossFromPoint(const std::vector<const zq_spline*>& sides, int former) {
    constexpr double kHeight = 1e-6, kStays = 1e-5;
    double lengths[3], unlike[3], all = 0;
    for (int i = 0; i < 3; ++i) all += lengths[i] = zq_len_bs(sides[i], ZQ_tol_dist10);
    const qxLinear::Vector up(0.01, 0.1, 1);  // a little aslant: no two corners of a drawing are as high
    for (int i = 0; i < 3; ++i) {
        const qxLinear::Point corner = nurbs::pointAt(*sides[i], sides[i]->start());
        unlike[i] = std::abs(std::log(lengths[i] / lengths[(i + 2) % 3])) -
                    kHeight * dot(corner - qxLinear::Point(), up) / all;
        if (former == (i + 1) % 3) unlike[i] -= kStays;
    }
    std::array corners = {0, 1, 2};
    std::ranges::sort(corners, {}, [&](int corner) { return unlike[corner]; });
    const auto calm = std::ranges::find_if(corners, [&](int corner) {
        const std::vector<const zq_spline*> its = inOrder(sides, (corner + 1) % 3);
        // Weights and all: where that folds, a surface that doesn't is under strain.
        const ZqOwned<zq_surface> made(zq_srf_4bs(its[0], its[1], its[2], its[3]));
        return made && !MS_square_folds(*made);
    });
    return ((calm == corners.end() ? corners[0] : *calm) + 1) % 3;
}

int Boundary::findAcross(const MoMultiContact& chain, const std::vector<const zq_spline*>& sides) {
    const auto placeOf = [&](int curve) {
        return static_cast<int>(chain.indexOf(curves[curve]).value_or(1));
    };
    const int former = across < 0 ? -1 : placeOf(across);
    const bool stays = isBuiltOn(surface);
    if (stays && former >= 0) return former;
    const int second = across == AsPicked ? 1 : acrossFromPoint(sides, former);
    for (int i = 0; i < 3 && (stays || across != AsPicked); ++i)
        if (placeOf(i) == second) across = i;
    return second;
}

int Boundary::run() {
    const MoMultiContact chain(curves, {});
    if (!chain.isContinuous() || (chain.count() == 4 && !chain.isClosed())) return NotMade;
    std::vector<const zq_spline*> sides;
    for (const MoContact& contact : chain) sides.push_back(contact.xyzCurve(true));
    if (std::ranges::find(sides, nullptr) != sides.end()) return NotMade;
    std::vector<ZqOwned<zq_spline>> moving;  // opposite sides go together by their parameters
    for (const zq_spline*& side : sides) {
        side = moving.emplace_back(MC_without_rests(*side)).get();
        MC_join_pieces(*moving.back());
        if (ZqOwned<zq_spline> steady = MC_steady_curve(*side, get_cfit_tolerance()))
            side = moving.emplace_back(std::move(steady)).get();
    }
    const int second = sides.size() == 3 && chain.isClosed() ? findAcross(chain, sides) : 1;
    sides = inOrder(std::move(sides), second);
    ZqOwned<zq_surface> made = MS_surface_between(sides.data());
    const bool isFolded = made && MS_square_folds(*made);
    // Corners and joints may still lie beside others than in a square.
    if (made && !isFolded)
        if (auto even = MS_square(sides.data(), {}).surface; even && !MS_square_folds(*even))
            made = std::move(even);
    if (!show(surface, made.release(), "boundary")) return NotMade;
    if (!isFolded) return 0;
    api_prompt_printf("Boundary: The surface folds back over itself");
    return FoldsBack;
}
