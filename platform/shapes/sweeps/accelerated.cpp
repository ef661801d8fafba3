/*
 * Builds surfaces that leave a ground along a curve given in the ground's parameters. At a place
 * on the curve the normal, the direction along and the direction away make up a frame, and a
 * section is laid out in it. A single surface is fitted through such sections and then measured
 * against the line it should leave, with a narrower gap asked for while it leans too far. A row
 * first makes its surfaces one by one and notes which neighbours meet in a corner. Runs of such
 * neighbours are then made again together as walls, and these replace the single surfaces where
 * they succeed.
 */
#include "shapes/sweeps/accelerated.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/standstills.h"
#include "shapes/fillets/accelerated_section.h"
#include "shapes/fillets/accelerated_walls.h"
#include "shapes/joints/joints.h"
#include "shapes/sweeps/sections.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

// `way` is square to the normal and to `along`, so it lies in the ground's tangent plane. With a
// normal of (0, 0, 1) and `along` (1, 0, 0) it is (0, 1, 0) on the left and (0, -1, 0) on the
// right.
struct Leaving {
    JointGround ground;
    Vector along, way;  ///< of length 1
};
std::optional<Leaving> leavingAt(const zq_surface& ground, const zq_spline& uvCurve, bool isLeft, double t) {
    double uv[4];
    if (zq_eval_bs_0(t, &uvCurve, uv) != 0) return std::nullopt;
    const auto there = groundOn(ground, uv, JointOrder::Curvature);
    if (!there) return std::nullopt;
    Vector along = nurbs::directionOn(ground, uvCurve, t), way = cross(there->normal, along);
    if (!along.normalize() || !way.normalize()) return std::nullopt;
    return Leaving{*there, along, isLeft ? way : -way};
}

Joint lineOf(const zq_surface& ground, const zq_spline& uvCurve) {
    return jointOn(ground, [&](double share, double* uv) {
        double place[4] = {};
        zq_eval_bs_0(std::lerp(uvCurve.start(), uvCurve.end(), share), &uvCurve, place);
        std::copy_n(place, 2, uv);
    });
}

/// One line ends where the other one begins, and both don't run on into each other.
bool isCorner(const AcceleratedStart& before, const AcceleratedStart& behind, double apart) {
    constexpr double kSmooth = std::numbers::pi / 180;
    const auto end = leavingAt(*before.ground, *before.uvCurve, before.isLeft, before.uvCurve->end()),
               start = leavingAt(*behind.ground, *behind.uvCurve, behind.isLeft, behind.uvCurve->start());
    // Either direction may make the corner: lines can run straight on while their grounds tilt or
    // the side changes, and then only `way` turns. An end without a normal makes no corner.
    return end && start && distance(end->ground.place, start->ground.place) <= apart &&
           (angle(end->along, start->along) > kSmooth || angle(end->way, start->way) > kSmooth);
}

}  // namespace

ZqOwned<zq_surface> MO_accelerated_surface(const zq_surface& ground, const zq_spline& uvCurve,
                                           const AcceleratedOptions& options) {
    // Written as a negation, so that a length that is not a number is turned away too.
    if (!nurbs::isSound(&uvCurve) || !(options.length > 0) || !std::isfinite(options.turn)) return nullptr;
    const auto section = [&](double t, double* out) {
        const auto leaving = leavingAt(ground, uvCurve, options.isLeft, t);
        if (!leaving) return false;
        const auto& [there, along, way] = *leaving;
        Point points[MS_section_degree(SectionOrder::Position) + 1];
        MS_accelerated_section({there.place, way, there.normal, dot(there.height.second(way), way)},
                               options.length, options.turn, points);
        for (const Point& point : points) out = std::copy_n(point.data(), 3, out);
        return true;
    };
    const auto start = leavingAt(ground, uvCurve, options.isLeft, uvCurve.start()),
               end = leavingAt(ground, uvCurve, options.isLeft, uvCurve.end());
    if (!start || !end) return nullptr;
    // Coming back to the same place isn't enough: with another `way` or normal there, the sections
    // would not fit each other across the seam.
    const bool isClosed = distance(start->ground.place, end->ground.place) <= options.gap &&
                          angle(start->way, end->way) <= options.angle &&
                          angle(start->ground.normal, end->ground.normal) <= options.angle;
    const ZqOwned<zq_spline> quintic(zq_bld_bs_kn(3, nullptr, nullptr, 0, 5, 1, 0, ZQ_FORM_OPEN, 1));
    const Sections sections{
        .section = *quintic, .at = section, .from = uvCurve.start(), .to = uvCurve.end(), .closed = isClosed};
    const Joint line = lineOf(ground, uvCurve);
    // An edge that winds about the line within the gap still leans to both sides.
    constexpr int kRounds = 4;
    JointDeviation asked{options.gap, options.angle, options.curvature};
    // Only the gap gets narrower. From 0.27 the rounds ask for 0.27, 0.09, 0.03 and 0.01, and what
    // the last one makes is returned unmeasured.
    for (int round = 1;; ++round, asked.gap /= 3) {
        ZqOwned<zq_surface> made = fitSections(sections, asked).surface;
        if (!made || round == kRounds) return made;
        const double off = measureJoint(*made, {false, false}, line).angle;
        if (std::min(off, std::numbers::pi - off) <= options.angle)
            return made;  // it may go back over the ground
    }
}

AcceleratedRow MO_accelerated_row(std::span<const AcceleratedStart> starts, AcceleratedOptions options,
                                  double apart) {
    AcceleratedRow row;
    const size_t count = starts.size();
    std::vector<char> endsInCorner;
    for (size_t i = 0; i < count; ++i) {
        options.turn = starts[i].turn, options.isLeft = starts[i].isLeft;
        row.surfaces.push_back(MO_accelerated_surface(*starts[i].ground, *starts[i].uvCurve, options));
        // The last one is compared with the first, so corners are found around a ring as well; a
        // lone start is compared with itself.
        endsInCorner.push_back(isCorner(starts[i], starts[(i + 1) % count], apart));
    }
    // From one that begins without a corner to the next one that ends without.
    size_t first = 0;
    while (first < count && endsInCorner[(first + count - 1) % count]) ++first;
    const bool isRing = first == count;
    // Runs may pass the end of the list: with corners behind the starts 2 and 3 of four, `first`
    // is 1 and the runs are {1} and {2, 3, 0}. The maximum keeps an empty row from a division by
    // zero.
    for (size_t next = first %= std::max<size_t>(count, 1), end = first + count; next < end;) {
        std::vector<WallSide> sides;
        std::vector<size_t> places;
        std::vector<double> turns;
        do {
            const AcceleratedStart& start = starts[places.emplace_back(next % count)];
            WallSide& side = sides.emplace_back(WallSide{lineOf(*start.ground, *start.uvCurve), {}, {}});
            side.task.length = MS_even_law(options.length), turns.push_back(start.turn);
            side.options.gap = options.gap, side.options.angle = options.angle;
            side.options.side = start.isLeft ? -1 : 1;
        } while (endsInCorner[next++ % count] && next < end);
        // It has no corner, so the surface made above stays.
        if (sides.size() == 1 && !isRing) continue;
        std::vector<SheetAlong> sheets = MS_accelerated_walls(sides, turns, isRing);
        for (size_t i = 0; i < sheets.size(); ++i) {
            // Without a sheet the single surface keeps its place in the row, and the row counts as
            // open.
            row.isOpen |= sheets[i].isOpen || !sheets[i].surface;
            if (sheets[i].surface) row.surfaces[places[i]] = std::move(sheets[i].surface);
        }
    }
    return row;
}
