#include "display/surface_points.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <optional>
#include <utility>

#include "base/linear/points.h"
#include "display/units.h"
#include "events/events.h"
#include "geometry/transforms.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/numbers/vectors.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/places/instance.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"

using qxLinear::Vector;

namespace {

struct SurfacePoint final : VO_Displayable {
    DISP_Kind kind() const override { return DISP_SURFACE_POINT; }
    const char* kindName() const override { return "SrfPoint"; }

    bool position(double point[3]) const override {
        const zq_surface* surface = DAG_get_zq_surface(node);
        double local[3];
        if (!surface || zq_eval_srf_0(u, v, surface, local) != 0) return false;
        const auto placed = qxLinear::Point(local) * MO_true_global_affine(node, true);
        std::copy_n(placed.data(), 3, point);
        return true;
    }

    /// A surface whose parameters correspond has the point in the same part of them, another one where it is in space.
    void prepareReplacement(bool sameRange) override {
        double d[4], place[3];
        const zq_surface* surface = DAG_get_zq_surface(node);
        if (zq_domain(surface, d) != 0) return;
        if (sameRange)
            remembered = {{(u - d[0]) / (d[2] - d[0]), (v - d[1]) / (d[3] - d[1]), 0}, true};
        else if (zq_eval_srf_0(u, v, surface, place) == 0)
            remembered = {{place[0], place[1], place[2]}, false};
    }

    bool followGeometry() override {
        double d[4], uv[2];
        const zq_surface* surface = DAG_get_zq_surface(node);
        if (zq_domain(surface, d) != 0) return false;
        if (const auto before = std::exchange(remembered, std::nullopt)) {
            if (before->inParameters) {
                u = std::lerp(d[0], d[2], before->place[0]);
                v = std::lerp(d[1], d[3], before->place[1]);
            } else if (zq_cls_pt_srf(surface, before->place, uv) > 0) {
                u = uv[0];
                v = uv[1];
            }
        } else if (known && !std::ranges::equal(known->domain, d)) {
            constexpr double kSame = 1e-6;
            double place[3];  // where the surface is as it was, so is the point
            if (zq_cls_pt_srf(surface, known->place, uv) > 0 &&
                zq_eval_srf_0(uv[0], uv[1], surface, place) == 0 && zq_q_dist(place, known->place, kSame, 3))
                u = uv[0], v = uv[1];
        }
        remember();
        return u >= d[0] && u <= d[2] && v >= d[1] && v <= d[3];
    }

    /// Keeps in mind where the point is, for when the surface gets other parameters.
    void remember() {
        const zq_surface* surface = DAG_get_zq_surface(node);
        Known now;
        const bool isOn = zq_domain(surface, now.domain) == 0 && zq_eval_srf_0(u, v, surface, now.place) == 0;
        known = isOn ? std::optional(now) : std::nullopt;
    }

    struct Known {
        double domain[4], place[3];
    };
    struct Remembered {
        double place[3];
        bool inParameters;
    };

    double u = 0, v = 0;
    std::optional<Known> known;
    std::optional<Remembered> remembered;  ///< while the surface is being replaced
};

const SurfacePoint& asPoint(const VO_Displayable* displayable) {
    return *static_cast<const SurfacePoint*>(displayable);
}

void setUnit(const Vector& vector, double* out) {
    const double length = vector.length();
    std::copy_n((length > 0 ? vector / length : vector).data(), 3, out);
}

}  // namespace

std::unique_ptr<VO_Displayable> DISP_create_surface_point(Dag_node* node, double u, double v) {
    if (!DAG_get_zq_surface(node)) return nullptr;
    auto point = std::make_unique<SurfacePoint>();
    point->node = node;
    point->u = u;
    point->v = v;
    point->remember();
    return point;
}

void DISP_surface_point_uv(const VO_Displayable* point, double* u, double* v) {
    *u = asPoint(point).u;
    *v = asPoint(point).v;
}
void DISP_surface_point_set_uv(VO_Displayable* point, double u, double v) {
    auto* moved = static_cast<SurfacePoint*>(point);
    moved->u = u;
    moved->v = v;
    moved->remember();
    MSG_send_displayable_modified(point);
}

bool DISP_surface_point_frame(const VO_Displayable* displayable, DISP_SurfaceFrame& frame) {
    const SurfacePoint& point = asPoint(displayable);
    const zq_surface* surface = DAG_get_zq_surface(point.node);
    double P[3], Pu[3], Pv[3], N[3];
    if (!surface || zq_eval2_1normal(point.u, point.v, surface, ZQ_AFTER, P, Pu, Pv, N) != 0) return false;
    const qxLinear::AffineMatrix toWorld = MO_true_global_affine(point.node, true);
    const auto turned = [&](const double* direction) { return Vector(direction) * toWorld; };
    std::copy_n((qxLinear::Point(P) * toWorld).data(), 3, frame.position);
    setUnit(turned(Pu), frame.uTangent);
    setUnit(turned(Pv), frame.vTangent);
    std::copy_n((qxLinear::Normal(N) * toWorld.normalMatrix()).data(), 3, frame.normal);
    return true;
}

// ---- Measures

namespace {

/// Poles have no curvature: the place beside one has to do.
double besidePoles(const zq_surface::Direction& d, double t) {
    const double beside = 0.001 * (d.end() - d.start());
    if (d.pole & 1) t = std::max(t, d.start() + beside);
    if (d.pole & 2) t = std::min(t, d.end() - beside);
    return t;
}

/// Lengths are shown in the user's unit, and areas in its square.
double radiusOf(double curvature, int dimensions) {
    constexpr double kFlat = 1e-6;
    if (std::abs(curvature) < kFlat) return curvature < 0 ? -DBL_MAX : DBL_MAX;
    double radius = 1 / curvature;
    for (; dimensions > 0; --dimensions) UNITS_to_display(0, &radius);
    return radius;
}

}  // namespace

bool DISP_surface_point_radii(const VO_Displayable* displayable, DISP_SurfaceRadii& radii) {
    const SurfacePoint& point = asPoint(displayable);
    const zq_surface* surface = DAG_get_zq_surface(point.node);
    if (!surface) return false;
    double matrix[4][4], a = 0, b = 0;
    MO_get_true_global_matrix(point.node, matrix, true);
    zq_surface* placed = zq_srf_copy(surface);
    MO_transform_zq_surface(matrix, placed);
    const int status =
        zq_curva_srf(besidePoles(surface->u, point.u), besidePoles(surface->v, point.v), placed, &a, &b);
    zq_delete(&placed);
    if (status != 0) return false;
    // In a mirrored place the copy's normal is on the other side.
    if (DagNodeInstance(point.node).isMirrored()) a = -a, b = -b;
    if (std::abs(a) > std::abs(b)) std::swap(a, b);
    radii = {radiusOf((a + b) / 2, 1), radiusOf(a * b, 2), radiusOf(a, 1), radiusOf(b, 1)};
    return true;
}

double DISP_surface_point_iso_length(const VO_Displayable* displayable, bool v) {
    const SurfacePoint& point = asPoint(displayable);
    const zq_surface* surface = DAG_get_zq_surface(point.node);
    if (!surface) return 0;
    constexpr double kExact = 1e-7;
    zq_spline* line = v ? zq_bs_srf_v(point.v, surface) : zq_bs_srf_u(point.u, surface);
    double matrix[4][4];
    MO_get_true_global_matrix(point.node, matrix, true);
    MO_transform_zq_spline(matrix, line);
    int error = 0;
    const double length = line ? zq_len_bs(line, kExact, &error) : 0;
    zq_delete(&line);
    return error ? 0 : length;
}
