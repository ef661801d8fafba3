#include "vorel/VoConstructionPlane.h"

#include <algorithm>

#include "api/core/guards.h"
#include "base/finite.h"
#include "base/rounding.h"
#include "display/canvases/canvas.h"
#include "display/entities/planes.h"
#include "display/entities/space_points.h"
#include "vorel/VoCanvas.h"
#include "vorel/VoPoint.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

VoConstructionPlane::VoConstructionPlane() = default;
VoConstructionPlane::~VoConstructionPlane() = default;

VoObjectType VoConstructionPlane::type() const {
    return kConstructionPlaneType;
}
VoObject* VoConstructionPlane::copyWrapper() const {
    return VoFriend::constructConstructionPlane(recordOf<VO_Displayable>(this));
}

VoCanvas* VoConstructionPlane::canvas() const {
    return VoFriend::constructCanvas(SID_canvas_of(recordOf<VO_Displayable>(this)));
}

// ---- Making one

namespace {

/// Whether two ways span a plane.
bool leadAside(const Vector& way, const Vector& direction) {
    return cross(way, direction).length() > qx::kNothing * way.length() * direction.length();
}

}  // namespace

VoStatusCode VoConstructionPlane::create(const VoPoint* a, const VoPoint* b, const VoPoint* c) {
    if (isValid()) return kAlreadyCreated;
    VO_Displayable* const points[] = {recordOf<VO_Displayable>(a), recordOf<VO_Displayable>(b),
                                      recordOf<VO_Displayable>(c)};
    Point places[3];
    for (int i = 0; i < 3; ++i)
        if (!points[i] || !points[i]->position(places[i].data())) return kInvalidArgument;
    if (!leadAside(places[1] - places[0], places[2] - places[0])) return kInvalidArgument;
    std::unique_ptr<VO_Displayable> made = DISP_plane_create_three_points(points[0], points[1], points[2]);
    if (!made) return kInvalidArgument;
    VO_Displayable* plane = DISP_add_to_list(std::move(made));
    return plane && setData(plane) ? kSuccess : kFailure;
}

namespace {

/// Null for points that are none or the same.
std::unique_ptr<VO_Displayable> newPlane(VO_Displayable* a, VO_Displayable* b, const double* direction) {
    constexpr double kSize = 2;
    Point from, to;
    if (!a || !b || !direction || !qx::areFinite(direction, 3) || !a->position(from.data()) ||
        !b->position(to.data()) || !leadAside(to - from, Vector(direction)))
        return nullptr;
    std::unique_ptr<VO_Displayable> made = DISP_plane_create_two_points_normal(a, b, Vector(direction));
    static_cast<DISP_Plane&>(*made).toldWhere.note(a);
    DISP_plane_set_size(made.get(), kSize, kSize);
    return made;
}

}  // namespace

VoStatusCode VoConstructionPlane::create(const VoPoint* a, const VoPoint* b, const double* direction) {
    if (isValid()) return kAlreadyCreated;
    std::unique_ptr<VO_Displayable> made =
        newPlane(recordOf<VO_Displayable>(a), recordOf<VO_Displayable>(b), direction);
    if (!made) return kInvalidArgument;
    VO_Displayable* plane = DISP_add_to_list(std::move(made));
    return plane && setData(plane) ? kSuccess : kFailure;
}

VoStatusCode VoConstructionPlane::create(const double* a, const double* b, const double* direction) {
    if (isValid()) return kAlreadyCreated;
    if (!qx::areFinite(a, 3) || !qx::areFinite(b, 3) || !qx::areFinite(direction, 3) ||
        !leadAside(Point(b) - Point(a), Vector(direction)))
        return kInvalidArgument;
    VO_Displayable *from = DISP_add_helper_point(Point(a)), *to = DISP_add_helper_point(Point(b));
    std::unique_ptr<VO_Displayable> made = newPlane(from, to, direction);
    if (!made) return DISP_free(&from), DISP_free(&to), kFailure;
    for (DISP_Support& support : made->supports) support.isOwn = true;
    VO_Displayable* plane = DISP_add_to_list(std::move(made));
    return plane && setData(plane) ? kSuccess : kFailure;
}

// ---- What it is like

namespace {

VoPoint* pointOf(const VoConstructionPlane* wrapper, size_t i) {
    const auto* plane = recordOf<VO_Displayable>(wrapper);
    VO_Displayable* support = plane ? plane->support(i) : nullptr;
    return DISP_is_there(support) && DISP_is_point(support->kind()) ? VoFriend::constructPoint(support)
                                                                    : nullptr;
}

/// Runs a question on the plane as it lies in the world.
template <class Question>
VoStatusCode ask(const VoConstructionPlane* wrapper, Question question) {
    const auto* record = recordOf<VO_Displayable>(wrapper);
    AffineMatrix plane;
    if (!record || !record->plane(plane)) return kInvalidWrapper;
    question(plane);
    return kSuccess;
}

void put(const double* from, double& x, double& y, double& z) {
    x = from[0], y = from[1], z = from[2];
}

}  // namespace

VoPoint* VoConstructionPlane::first() const {
    return pointOf(this, 0);
}
VoPoint* VoConstructionPlane::second() const {
    return pointOf(this, 1);
}
VoPoint* VoConstructionPlane::third() const {
    return pointOf(this, 2);
}

VoStatusCode VoConstructionPlane::axes(double* x, double* y, double* z) const {
    if (!x || !y || !z) return kInvalidArgument;
    return ask(this, [=](const AffineMatrix& plane) {
        std::copy_n(plane[0], 3, x);
        std::copy_n(plane[1], 3, y);
        std::copy_n(plane[2], 3, z);
    });
}
VoStatusCode VoConstructionPlane::origin(double& x, double& y, double& z) const {
    return ask(this, [&](const AffineMatrix& plane) { put(plane[3], x, y, z); });
}
VoStatusCode VoConstructionPlane::normal(double& x, double& y, double& z) const {
    const auto* record = recordOf<VO_Displayable>(this);
    Vector normal;
    if (!record || !record->direction(normal)) return kInvalidWrapper;
    put(normal.data(), x, y, z);
    return kSuccess;
}
VoStatusCode VoConstructionPlane::equation(double& a, double& b, double& c, double& d) const {
    double x, y, z;
    if (origin(x, y, z) != kSuccess || normal(a, b, c) != kSuccess) return kInvalidWrapper;
    d = -(a * x + b * y + c * z);
    return kSuccess;
}
VoStatusCode VoConstructionPlane::transformationMatrix(double matrix[4][4]) const {
    if (!matrix) return kInvalidArgument;
    return ask(this, [=](const AffineMatrix& plane) { plane.get(matrix); });
}

VoStatusCode VoConstructionPlane::translate(double& x, double& y, double& z) const {
    return origin(x, y, z);
}
VoStatusCode VoConstructionPlane::rotate(double& x, double& y, double& z) const {
    return ask(this, [&](const AffineMatrix& plane) {
        Point translation;
        Vector scale, rotation, shear;
        qxLinear::hearthDecompose(plane, translation, scale, rotation, shear);
        put(rotation.data(), x, y, z);
    });
}

// ---- Changing it

VoStatusCode VoConstructionPlane::setOrigin(double x, double y, double z) {
    auto* plane = recordOf<VO_Displayable>(this);
    if (!plane) return kInvalidWrapper;
    const double to[] = {x, y, z};
    if (!qx::areFinite(to)) return kInvalidArgument;
    return DISP_plane_set_origin(plane, Point(to)) ? kSuccess : kFailure;
}
VoStatusCode VoConstructionPlane::scale(double& u, double& v) const {
    const auto* plane = static_cast<const DISP_Plane*>(recordOf<VO_Displayable>(this));
    if (!plane) return kInvalidWrapper;
    u = plane->size[0], v = plane->size[1];
    return kSuccess;
}
VoStatusCode VoConstructionPlane::setScale(double u, double v) {
    auto* plane = recordOf<VO_Displayable>(this);
    if (!plane) return kInvalidWrapper;
    return DISP_plane_set_size(plane, u, v) ? kSuccess : kInvalidArgument;
}
