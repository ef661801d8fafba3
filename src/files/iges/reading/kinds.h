// Entities by what their type says they are, for those who look at all kinds alike.
#pragma once
#include <type_traits>

#include "files/iges/reading/file.h"

namespace iges {

/// Those of one type have other parameters for each form.
template <class Shape>
bool isOfKind(const Entity& entity) {
    if constexpr (std::is_same_v<Shape, Group>) return isGroup(entity);
    constexpr bool isByForm = Shape::kind.type == Family::kind.type || Shape::kind.type == Levels::kind.type;
    return entity.type == Shape::kind.type && (!isByForm || entity.form == Shape::kind.form);
}

template <class Shape, class Use>
bool useAs(const Entity& entity, Use& use) {
    if (!isOfKind<Shape>(entity)) return false;
    Shape shape;
    ParameterReader reader(entity.values);
    parameters(reader, shape);
    use(shape, reader);
    return true;
}
template <class... Shapes, class Use>
void useAsOneOf(const Entity& entity, Use& use) {
    (useAs<Shapes>(entity, use) || ...);
}

/// Calls `use` with what the parameters say, sound or not, and the reader behind them. Not for kinds that aren't read.
template <class Use>
void withParameters(const Entity& entity, Use use) {
    useAsOneOf<Point, Line, CircularArc, ConicArc, CopiousData, CompositeCurve, Transformation, SplineCurve,
               PowerCurve, OffsetCurve, SplineSurface, PowerSurface, Plane, RuledSurface, RevolvedSurface,
               ExtrudedSurface, OffsetSurfaceOf, CurveOnSurface, TrimmedSurface, Boundary, BoundedSurface,
               Group, Family, Levels, Name, UserAttribute, SubfigureDefinition, SubfigureInstance,
               RectangularArray, CircularArray>(entity, use);
}

}  // namespace iges
