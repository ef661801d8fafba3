// Control vertices of curves and surfaces. Their places are those that clusters start from.
#include <algorithm>

#include "animation/item_life.h"
#include "animation/kinds/kinds.h"
#include "events/events.h"
#include "geometry/asks.h"
#include "nurbs/curves/forms.h"
#include "scene/asks.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"
#include "scene/shapes/vertices.h"

namespace {

constexpr int32_t kWeight = 3;
constexpr AI_Field kFields[] = {
    {0, "X Position", "Position XYZ", AI_Type::Double, 3, true},
    {1, "Y Position", "", AI_Type::Double, 4, true},
    {2, "Z Position", "", AI_Type::Double, 5, true},
    {kWeight, "Weight", "", AI_Type::Double},
};

// ---- What curves and surfaces differ in

/// A vertex by its numbers.
struct Place {
    int i, j;
};

struct Curve {
    using Shape = zq_spline;
    static constexpr int32_t kKind = ITEM_CURVE_CV;

    static zq_cnode* cv(const AI_Item& item) { return static_cast<zq_cnode*>(item.record); }
    static Shape* shapeOf(const AI_Item& item) { return cv(item)->spline; }
    static bool find(const AI_Item& item, Place& place) {
        place = {AI_is_vertex_away(item.record) ? -1 : zq_cv_index(cv(item)), 0};
        return place.i >= 0;
    }
    static double* numbers(Shape& curve, Place place) { return curve.cv(place.i); }
    template <class Visit>
    static void forEachRepeated(Shape& curve, const Dag_node* node, Place place, Visit visit) {
        for (const int i : DAG_same_curve_cvs(curve, node, place.i)) visit(curve.cv(i));
    }
    template <class Edit>
    static void edit(Spline_surface* ss, Edit edit) {
        DAG_edit_zq_spline(ss, Vertices::Keep, [&](Shape* curve) { return edit(*curve); });
    }
    static std::string nameOf(Dag_node* node, const AI_Item& item, Place place) {
        const std::string number =
            DAG_count_splines(node) > 1 ? "c" + std::to_string(DAG_spline_index_of_cv(node, cv(item))) : "";
        return number + "u" + std::to_string(place.i);
    }
};

struct Surface {
    using Shape = zq_surface;
    static constexpr int32_t kKind = ITEM_SURFACE_CV;

    static zq_snode* cv(const AI_Item& item) { return static_cast<zq_snode*>(item.record); }
    static Shape* shapeOf(const AI_Item& item) { return cv(item)->surface; }
    static bool find(const AI_Item& item, Place& place) {
        return !AI_is_vertex_away(item.record) && zq_cv_place(cv(item), place.i, place.j);
    }
    static double* numbers(Shape& surface, Place place) { return surface.cv(place.i, place.j); }
    template <class Visit>
    static void forEachRepeated(Shape& surface, const Dag_node*, Place place, Visit visit) {
        nurbs::forSamePoints(surface.v, place.j, [&](int j) {
            nurbs::forSamePoints(surface.u, place.i, [&](int i) { visit(surface.cv(i, j)); });
        });
    }
    template <class Edit>
    static void edit(Spline_surface* ss, Edit edit) {
        DAG_edit_zq_surface(ss, {Vertices::Keep, Vertices::Keep}, edit);
    }
    static std::string nameOf(Dag_node*, const AI_Item&, Place place) {
        return "u" + std::to_string(place.i) + "v" + std::to_string(place.j);
    }
};

// ---- What they have in common

/// Vertices are stored with their places multiplied by their weights.
void setField(double* numbers, int32_t field, double value) {
    const double weight = numbers[3] != 0 ? numbers[3] : 1;
    if (field != kWeight) {
        numbers[field] = value * weight;
        return;
    }
    for (int i = 0; i < 3; ++i) numbers[i] *= value / weight;
    numbers[3] = value;
}

template <class Kind>
Dag_node* nodeOf(const AI_Item& item) {
    Place place;
    return Kind::find(item, place) ? MO_get_item_dag_node(Kind::kKind, item.record) : nullptr;
}

template <class Kind>
bool read(const AI_Item& item, int32_t field, double& value) {
    Place place;
    if (!Kind::find(item, place)) return false;
    const double* numbers = geometryAsks.unmovedPosition(Kind::kKind, item.record);
    if (!numbers) numbers = Kind::numbers(*Kind::shapeOf(item), place);
    value = field == kWeight || numbers[3] == 0 ? numbers[field] : numbers[field] / numbers[3];
    return true;
}

/// One edit of the shape, however many of its vertices move.
template <class Kind>
void write(const AI_Item& item, std::span<AI_Value> values) {
    const typename Kind::Shape* const shape = Kind::shapeOf(item);
    Dag_node* const node = nodeOf<Kind>(item);
    Spline_surface* ss = DAG_get_spline_surface(node);
    while (ss && ss->geometry != shape) ss = ss->next;
    if (!ss) return;

    std::vector<std::pair<Place, const AI_Value*>> moved;
    for (AI_Value& each : values) {
        if (each.field == kWeight) each.value = std::clamp(each.value, 0.001, 10000.0);
        Place place;
        if (double* unmoved = geometryAsks.unmovedPosition(Kind::kKind, each.item.record))
            setField(unmoved, each.field, each.value);
        else if (Kind::find(each.item, place))
            moved.emplace_back(place, &each);
    }
    if (!moved.empty())
        Kind::edit(ss, [&](typename Kind::Shape& changed) {
            for (const auto& [place, value] : moved)
                Kind::forEachRepeated(changed, node, place, [&](double* numbers) {
                    setField(numbers, value->field, value->value);
                });
            return true;
        });
    MSG_send_dag_modified_geometry(node);
}

template <class Kind>
std::string nameOf(const AI_Item& item) {
    Place place;
    Dag_node* const node = nodeOf<Kind>(item);
    if (!node || !Kind::find(item, place)) return {};
    return (node->name.empty() ? "Dag Node" : node->name) + "." + Kind::nameOf(node, item, place);
}

template <class Kind>
constexpr AI_Kind rowOf(const char* name) {
    return {
        .kind = Kind::kKind,
        .name = name,
        .fields = kFields,
        .read = read<Kind>,
        .write = write<Kind>,
        .wholeOf = [](const AI_Item& item) -> const void* { return Kind::shapeOf(item); },
        .nodeOf = nodeOf<Kind>,
        .nameOf = nameOf<Kind>,
        .setName = nullptr,
        // What a command builds anew can't follow anything else.
        .canBeAnimated =
            [](const AI_Item& item) {
                const Dag_node* node = nodeOf<Kind>(item);
                return node && !sceneAsks.hasHistory(node);
            },
        .shown = nullptr,
        .walk =
            [](const AI_Item& item, AI_Way way) {
                Dag_node* const node = way == AI_Way::Up ? nodeOf<Kind>(item) : nullptr;
                return node ? AI_Item{ITEM_NODE, node} : AI_Item();
            },
    };
}

}  // namespace

constinit const AI_Kind AI_curveVertices = rowOf<Curve>("Curve CV");
constinit const AI_Kind AI_surfaceVertices = rowOf<Surface>("Surface CV");
