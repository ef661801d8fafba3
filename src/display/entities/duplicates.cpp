#include "display/entities/duplicates.h"

#include <cmath>

#include "base/linear.h"
#include "display/entities/planes.h"
#include "display/entities/space_points.h"
#include "display/entities/vectors.h"
#include "scene/copies/duplicate.h"
#include "scene/places/construction_plane.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// How the directions of copy k are turned and scaled, in the frame of the construction plane.
AffineMatrix turnOf(const MO_DupOptions& options, int k) {
    const auto angle = [&](int axis) { return qxLinear::toRadians(k * double{options.rotation[axis]}); };
    AffineMatrix turn;
    turn.rotateZ(angle(2));
    turn.rotateY(angle(1));
    turn.rotateX(angle(0));
    turn.scale(std::pow(options.scale[0], k), std::pow(options.scale[1], k), std::pow(options.scale[2], k));
    AffineMatrix plane = MO_cplane_state_affine();
    plane.setTranslation({0, 0, 0});
    return plane.inverse().value_or(AffineMatrix()) * turn * plane;
}

VO_Displayable* copyOf(const VO_Displayable& original, const Point& place, const MO_DupOptions& options,
                       int k) {
    if (DISP_is_point(original.kind())) return DISP_add_to_list(DISP_create_point(place));
    if (original.kind() == DISP_VECTOR) {
        const Vector way = static_cast<const DISP_Vector&>(original).way() * turnOf(options, k);
        return DISP_vector_from_two_positions(place, place + way);
    }
    AffineMatrix plane;
    if (!original.plane(plane)) return nullptr;
    MO_DupOptions turned = options;
    for (float& factor : turned.scale) factor = 1;
    const AffineMatrix turn = turnOf(turned, k);
    const double* size = static_cast<const DISP_Plane&>(original).size;
    const double scaled[] = {size[0] * std::pow(options.scale[0], k),
                             size[1] * std::pow(options.scale[1], k)};
    return DISP_create_plane_at(place, plane.axis(0) * turn, plane.axis(1) * turn, scaled);
}

}  // namespace

std::vector<VO_Displayable*> DISP_duplicate(const VO_Displayable* displayable, const MO_DupOptions& options) {
    std::vector<VO_Displayable*> copies;
    Point place;
    const bool isHeld = displayable && displayable->kind() == DISP_POINT && !displayable->supports.empty();
    if (!displayable || isHeld || !displayable->position(place.data())) return copies;
    for (int k = 1; k <= options.numCopies; ++k) {
        place += Vector(options.translation[0], options.translation[1], options.translation[2]);
        if (VO_Displayable* copy = copyOf(*displayable, place, options, k)) copies.push_back(copy);
    }
    return copies;
}
