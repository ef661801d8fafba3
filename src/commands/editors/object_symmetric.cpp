#include "commands/editors/object_symmetric.h"

#include <algorithm>
#include <cmath>

#include "bodies/subdiv.h"
#include "commands/commands.h"
#include "commands/new_parameters.h"
#include "construction/blends/blend_curves.h"
#include "geometry/edits/reshape.h"
#include "scene/layers/layers.h"
#include "scene/shapes/geometry.h"
#include "shapes/joints/joined_rows.h"

using qxLinear::Plane;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

const CommandRow row(ObjectSymmetric::kNumber, kPlainCommand, makeCommand<ObjectSymmetric>);

bool planeOfLayer(const Dag_node* node, Plane& plane) {
    double origin[3], normal[3];
    if (!LY_get_symmetry_plane(LY_node_layer_number(node), origin, normal)) return false;
    plane = Plane(Point(origin), qxLinear::Normal(normal));
    return true;
}

std::vector<Point> placesOf(const MO_Blend_Curve& blend) {
    std::vector<Point> places;
    for (const auto& point : blend.points) places.push_back(point->place->position());
    return places;
}

/// Which half has been edited alone: 1 the upper one, -1 the lower one, 0 for both or none.
template <class HasMoved, class Half>
int editedHalf(int count, HasMoved hasMoved, Half half) {
    bool lower = false, upper = false;
    for (int i = 0; i < count; ++i)
        if (const int side = half(i); side != 0 && hasMoved(i)) (side > 0 ? upper : lower) = true;
    return upper - lower;
}

}  // namespace

template class CommandOf<ObjectSymmetric>;

void ObjectSymmetric::setNode(const DagNodeInstance& instance) {
    node = instance;
    Plane plane;
    if (!planeOfLayer(instance.node(), plane)) return;
    const qxLinear::AffineMatrix toNode = instance.inverseWorldMatrix();
    const Plane own = plane * toNode;
    origin = own.point(), normal = own.normal();
}

Plane ObjectSymmetric::plane(bool inWorld) const {
    const Plane own(origin, qxLinear::Normal(normal));
    return inWorld ? own * node->worldMatrix() : own;
}

bool ObjectSymmetric::liesInPlaneOfLayer() const {
    Plane now;
    const Plane own = plane(true);
    return planeOfLayer(node->node(), now) &&
           qxLinear::equivalent(Vector(now.normal()), Vector(own.normal()), qxLinear::epsilonTol) &&
           std::abs(now.constant() - own.constant()) < qxLinear::epsilonTol;
}

int ObjectSymmetric::validate() const {
    if (!(normal.length2() > 0) || qxDMD::Subdiv::get(node->node()))
        return -1;  // bodies have commands of their own
    if (const MO_Blend_Curve* blend = MO_blend_curve_of_node(node->node()))
        for (const auto& point : blend->points)
            if (MO_blend_point_is_attached(point.get())) return -1;
    return CommandOf::validate();
}

/// It changes what it reads.
void ObjectSymmetric::declare() {
    command_fields::Things things;
    command_fields::eachThingOf(*this, [&](auto& thing) { things(thing); });
    things.targets.push_back(node->node());
    MO_cmd_set_references(command(), things.constructors, things.targets);
}

ZqOwned<zq_surface> ObjectSymmetric::shapeNow() const {
    if (node->isSurface()) return ZqOwned<zq_surface>(zq_srf_copy(DAG_get_zq_surface(node->node())));
    const zq_spline* curve = DAG_get_zq_spline(node->node());
    return curve && curve->spans > 0 ? sheetOf(*curve) : nullptr;
}

void ObjectSymmetric::setShape(const zq_surface& shape) {
    if (node->isSurface()) {
        const ZqOwned<zq_surface> copy(zq_srf_copy(&shape));
        MO_reshape_surface(node->node(), *copy);
    } else if (const ZqOwned<zq_spline> curve = curveOf(shape)) {
        MO_reshape_curve(node->node(), 1, *curve);
    }
}

int ObjectSymmetric::run() {
    if (MO_blend_curve_of_node(node->node())) return runOnBlend();
    const ZqOwned<zq_surface> now = shapeNow();
    if (!now) return kNotSymmetric;
    if (!original) original = OwnShape<zq_surface>(ZqOwned<zq_surface>(zq_srf_copy(now.get())));

    const bool isCurve = !node->isSurface();
    const bool isKnown = mirrored && now->u.degree == mirrored->u.degree &&
                         now->v.degree == mirrored->v.degree && now->cvs.size() == mirrored->cvs.size() &&
                         now->u.spans == mirrored->u.spans && how.fits(*now);
    if (!isKnown) {
        const auto found = findSelfMirror(*now, plane(false), isCurve);
        if (!found) return kNotSymmetric;
        how = *found;
    } else {
        const int columns = now->u.cvCount();
        const int edited = editedHalf(
            static_cast<int>(now->cvs.size()) / now->stride(),
            [&](int i) {
                const auto first = now->cvs.begin() + i * now->stride();
                return !std::equal(first, first + now->stride(), mirrored->cvs.begin() + i * now->stride());
            },
            [&](int i) { return how.half((how.alongV ? i / columns : i % columns) % how.count); });
        if (edited != 0) upperLeads = edited > 0;
    }
    // On a ring the user may have moved the copy of a row.
    for (int i = how.count; isKnown && how.isRing && i < (how.alongV ? now->v : now->u).cvCount(); ++i)
        for (int row = 0; row < (how.alongV ? now->u : now->v).cvCount(); ++row) {
            const auto number = [&](int k) {
                return static_cast<size_t>(how.alongV ? k * now->u.cvCount() + row
                                                      : row * now->u.cvCount() + k) *
                       now->stride();
            };
            const size_t copy = number(i), first = number(i - how.count);
            if (!std::equal(&now->cvs[copy], &now->cvs[copy] + now->stride(), &mirrored->cvs[copy]))
                std::copy_n(&now->cvs[copy], now->stride(), &now->cvs[first]);
        }
    mirrorHalf(*now, how, plane(false), upperLeads);
    setShape(*now);
    mirrored = OwnShape<zq_surface>(shapeNow());
    return 0;
}

/// Its points come in pairs, from both ends inwards.
int ObjectSymmetric::runOnBlend() {
    const MO_Blend_Curve& blend = *MO_blend_curve_of_node(node->node());
    const int count = static_cast<int>(blend.points.size());
    if (count < 2) return kNotSymmetric;
    const std::vector<Point> now = placesOf(blend);
    if (originalPoints.empty()) originalPoints = now;
    if (static_cast<int>(points.size()) == count) {
        const int edited = editedHalf(
            count, [&](int i) { return !qxLinear::equivalent(now[i], points[i], 1e-9); },
            [&](int i) { return 2 * i > count - 1   ? 1
                                : 2 * i < count - 1 ? -1
                                                    : 0; });
        if (edited != 0) upperLeads = edited > 0;
    }
    const Plane mirror = plane(true);
    const Vector up(mirror.normal());
    for (int i = 0; 2 * i < count; ++i) {
        const int from = upperLeads ? count - 1 - i : i, to = count - 1 - from;
        MO_Blend_Curve_Pt *source = blend.points[from].get(), *goal = blend.points[to].get();
        const Point place = now[from];
        MO_blend_point_set_position(goal, place - up * ((from == to ? 1 : 2) * mirror.eval(place)));
        if (from == to || source->kind != MO_Blend_Curve_Pt::InDirection) continue;
        const auto direction = MO_blend_point_tangent(source);
        MO_blend_point_set_kind(goal, MO_Blend_Curve_Pt::InDirection);
        // Reflected, and turned round, since the curve runs through it the other way
        if (direction)
            MO_blend_point_set_tangent(goal, up * (2 * dot(Vector(*direction), up)) - Vector(*direction));
    }
    points = placesOf(blend);
    return 0;
}

void ObjectSymmetric::flip() {
    MO_cmd_edit(command(), [](BaseCommand& object) {
        auto& symmetric = static_cast<ObjectSymmetric&>(object);
        symmetric.upperLeads = !symmetric.upperLeads;
        return true;
    });
    undo();
    MO_cmd_edit(command(), [](BaseCommand& object) {
        auto& symmetric = static_cast<ObjectSymmetric&>(object);
        symmetric.mirrored = {}, symmetric.points.clear();
        return true;
    });
}

/// The shape that it was given comes back.
int ObjectSymmetric::undo() {
    if (MO_Blend_Curve* blend = MO_blend_curve_of_node(node->node())) {
        for (size_t i = 0; i < blend->points.size() && i < originalPoints.size(); ++i)
            MO_blend_point_set_position(blend->points[i].get(), originalPoints[i]);
    } else if (original) {
        setShape(*original);
    }
    return 0;
}

/// It is as symmetric as it was, but has to be looked at anew.
bool ObjectSymmetric::onNewParameters(Dag_node* changed, const NewParameters& parameters) {
    if (node->node() != changed) return false;
    if (parameters.isReversed(how.alongV)) upperLeads = !upperLeads;
    if (node->isSurface())
        original = parameters.shape(original);
    else if (original)
        original = sheetOf(*parameters.shape(OwnShape<zq_spline>(curveOf(*original))));
    mirrored = {};
    return true;
}
