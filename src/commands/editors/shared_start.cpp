#include "commands/editors/shared_start.h"

#include "shapes/joints/control_points.h"
#include "shapes/joints/edge_rows.h"

using qxLinear::Vector;

namespace {

int startColumn(const EdgeRows& edge, const WholePartner& its) {
    return its.beginsAtEnd ? edge.along().cvCount() - 1 : 0;
}

/// How far users have pulled it, in the world.
Vector pullOf(const WholePartner& its) {
    const zq_surface *const now = its.shape.get(), *const before = its.former.get();
    if (!now || !before || !(its.rows.edgeFollows > 0) || !haveSameKnots(*now, *before)) return {};
    if (hasWholeMoved(*before, *now)) return {};
    const EdgeRows edge(*now, its.rows.edge);
    const int corner = edge.point(0, startColumn(edge, its));
    const Eigen::Vector3d way = (placeOf(*now, corner) - placeOf(*before, corner)) / its.rows.edgeFollows;
    return Vector(way.data()) * its.toWorld;
}

/// With the legs beside it.
void moveStart(const WholePartner& its, const Vector& way) {
    const auto toOwn = its.toWorld.inverse();
    if (!its.shape || !toOwn || way.length2() == 0) return;
    ZqOwned<zq_surface> moved(zq_copy(its.shape.get()));
    const Vector own = way * *toOwn;
    const EdgeRows edge(*moved, its.rows.edge);
    for (int row = 0; row <= its.rows.ledRows; ++row) {
        const int point = edge.point(row, startColumn(edge, its));
        put(*moved, point, placeOf(*moved, point) + Eigen::Vector3d(own.data()));
    }
    zq_boxdel(moved.get());
    its.shape = std::move(moved);
}

}  // namespace

void MO_share_pulled_start(const WholePartner& first, const WholePartner& second) {
    const Vector pulls[] = {pullOf(first), pullOf(second)};
    moveStart(first, pulls[1] - (first.rows.edgeFollows - 1) * pulls[0]);
    moveStart(second, pulls[0] - (second.rows.edgeFollows - 1) * pulls[1]);
}
