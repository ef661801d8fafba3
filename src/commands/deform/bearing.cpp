#include "commands/deform/bearing.h"

#include <algorithm>
#include <cmath>

#include "geometry/world_copies.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/places/drawn_space.h"
#include "scene/places/instance.h"

using qxLinear::Point, qxLinear::Vector, qxWarp::FlatShape;

namespace {

struct Slopes {
    Point at;
    Vector u, v;
};
std::optional<Slopes> slopesAt(const zq_surface& surface, const double* uv) {
    double d[9];
    if (!nurbs::evaluate(nurbs::SurfaceView(surface), uv[0], uv[1], 1, d)) return std::nullopt;
    return Slopes{Point(d), Vector(d + 3), Vector(d + 6)};
}

}  // namespace

DeformBearing::DeformBearing(const Grounds& grounds, const FlatShape::Bearing& inWorld) {
    double nearest = HUGE_VAL;
    for (size_t i = 0; i < grounds.size(); ++i) {
        const DagNodeInstance& each = grounds[i];
        const ZqOwned<zq_surface> surface = MO_copy_world_surface(each.node(), each.path());
        double uv[2];
        if (!surface || qxZQ::closestPoint(surface.get(), inWorld.at.data(), uv) != 0) continue;
        const auto slopes = slopesAt(*surface, uv);
        // Of two that meet there it is the first.
        constexpr double kNearer = 1e-6;
        if (!slopes || !(distance(slopes->at, inWorld.at) < nearest - kNearer)) continue;
        const Vector &a = slopes->u, &b = slopes->v, &way = inWorld.ahead;
        const double aa = dot(a, a), ab = dot(a, b), bb = dot(b, b), det = aa * bb - ab * ab;
        constexpr double kSome = 1e-9;
        if (!(det > kSome * aa * bb)) continue;
        nearest = distance(slopes->at, inWorld.at);
        ground = each.node(), number = static_cast<int32_t>(i), isInParameters = true;
        at = Point(uv[0], uv[1], 0);
        ahead = Vector(bb * dot(a, way) - ab * dot(b, way), aa * dot(b, way) - ab * dot(a, way), 0) / det;
    }
    if (ground || grounds.empty()) return;
    const auto toDrawn = MO_drawn_to_world(grounds[0]).inverse();
    if (!toDrawn) return;
    ground = grounds[0]->node();
    at = inWorld.at * *toDrawn, ahead = inWorld.ahead * *toDrawn;
}

std::optional<FlatShape::Bearing> DeformBearing::inWorld(const Grounds& grounds) const {
    const auto isIt = [this](const DagNodeInstance& each) { return each.node() == ground; };
    auto its = grounds.begin() + std::clamp<ptrdiff_t>(number, 0, std::ssize(grounds));
    if (its == grounds.end() || !isIt(*its)) its = std::ranges::find_if(grounds, isIt);
    if (!ground || its == grounds.end()) return std::nullopt;
    const DagNodeInstance& node = *its;
    FlatShape::Bearing there;
    if (isInParameters) {
        const ZqOwned<zq_surface> surface = MO_copy_world_surface(node.node(), node.path());
        const auto slopes = surface ? slopesAt(*surface, at.data()) : std::nullopt;
        if (!slopes) return std::nullopt;
        there = {slopes->at, slopes->u * ahead.x() + slopes->v * ahead.y()};
    } else {
        const qxLinear::AffineMatrix toWorld = MO_drawn_to_world(node);
        there = {at * toWorld, ahead * toWorld};
    }
    if (!there.ahead.normalize()) return std::nullopt;
    return there;
}

void DeformBearing::follow(const Dag_node* node, const NewParameters& now) {
    if (node != ground || !isInParameters) return;
    const auto from = now.place(at.x(), at.y()), to = now.place(at.x() + ahead.x(), at.y() + ahead.y());
    at = Point(from[0], from[1], 0);
    ahead = Vector(to[0] - from[0], to[1] - from[1], 0);
}
