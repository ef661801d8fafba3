#include "commands/changed.h"

#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "shapes/same.h"

namespace {

template <class Shape>
const Shape* shapeOf(Dag_node* node) {
    if constexpr (std::same_as<Shape, zq_surface>)
        return DAG_get_zq_surface(node);
    else
        return DAG_get_zq_spline(node);
}
template <class Shape>
const Shape* shapeOf(MO_Curve_on_Surface* curve) {
    return DAG_cos_get_spline(curve);
}

void replace(Dag_node* node, zq_spline* shape) {
    DAG_replace_zq_spline(node, shape);
}
void replace(Dag_node* node, zq_surface* shape) {
    DAG_replace_zq_surface(node, shape);
}
void replace(MO_Curve_on_Surface* curve, zq_spline* shape) {
    DAG_replace_curve_on_surface(curve, shape);
}

}  // namespace

template <class Shape, class Whose>
const Shape* Reshaped<Shape, Whose>::takeOver() {
    const Shape* now = shapeOf<Shape>(whose);
    if (!now) return nullptr;
    if (!before || !after || !MO_is_same_shape(*now, *after)) before = ZqOwned<Shape>(zq_copy(now));
    return before.get();
}

template <class Shape, class Whose>
void Reshaped<Shape, Whose>::put(ZqOwned<Shape> made) {
    replace(whose, made.release());
    after = ZqOwned<Shape>(zq_copy(shapeOf<Shape>(whose)));
}

template <class Shape, class Whose>
void Reshaped<Shape, Whose>::restore() {
    const Shape* now = shapeOf<Shape>(whose);
    if (now && before && after && MO_is_same_shape(*now, *after)) replace(whose, zq_copy(before.get()));
    before = after = {};
}

template struct Reshaped<zq_spline>;
template struct Reshaped<zq_surface>;
template struct Reshaped<zq_spline, MO_Curve_on_Surface*>;
