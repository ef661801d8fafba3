#include "commands/replaced_by_copy.h"

#include "geometry/transforms.h"
#include "geometry/world_copies.h"
#include "scene/places/drawn_space.h"
#include "scene/places/instance.h"

using qxLinear::AffineMatrix;

namespace {

template <class Shape>
std::optional<Turns> turnsInPlace(const ZqOwned<Shape>& shape, const ZqOwned<Shape>& other) {
    return shape && other ? MO_turns_in_place(*shape, *other) : std::nullopt;
}

}  // namespace

std::optional<CopyElsewhere> MO_copy_elsewhere(const DagNodeInstance& input, const DagNodeInstance& other) {
    const AffineMatrix from = MO_drawn_to_world(input), to = MO_drawn_to_world(other);
    const auto back = from.inverse();
    if (from == to || !back) return {};
    const AffineMatrix move = *back * to;
    const auto surface = MO_copy_world_surface(input.node(), input.path()),
               otherSurface = MO_copy_world_surface(other.node(), other.path());
    const auto curve = MO_copy_world_spline(input.node(), input.path()),
               otherCurve = MO_copy_world_spline(other.node(), other.path());
    if (turnsInPlace(surface, otherSurface) || turnsInPlace(curve, otherCurve)) return {};
    if (surface) MO_transform_zq_surface(move, surface.get());
    if (curve) MO_transform_zq_spline(move, curve.get());
    auto turns = turnsInPlace(surface, otherSurface);
    if (!turns) turns = turnsInPlace(curve, otherCurve);
    return turns ? std::optional(CopyElsewhere{move, *turns}) : std::nullopt;
}
