#include "display/entities/surface_points.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <tuple>
#include <utility>

#include "base/linear/points.h"
#include "display/entities/shape_points.h"
#include "display/views/units.h"
#include "events/events.h"
#include "geometry/frames.h"
#include "geometry/transforms.h"
#include "nurbs/build.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surface_measure.h"
#include "nurbs/surfaces/surfaces.h"
#include "scene/edits.h"
#include "scene/places/drawn_space.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

using qxLinear::Vector;

namespace {

const zq_face* faceOfShell(const Dag_node* node, int number) {
    const zq_face* const first = DAG_get_shell_first_face(node);
    const zq_face* face = first;
    for (; face && number > 1; --number) face = face->next == first ? nullptr : face->next;
    return face;
}
const zq_surface* surfaceOf(const Dag_node* node, int faceNumber) {
    if (DAG_get_type(node) != DAG_SHELL) return DAG_get_zq_surface(node);
    const zq_face* face = faceOfShell(node, faceNumber);
    return face ? face->surface : nullptr;
}

class SurfacePoint final : public DISP_ShapePoint {
 public:
    SurfacePoint(Dag_node* on, int faceNumber) : m_faceNumber(faceNumber) { node = on; }
    DISP_Kind kind() const override { return DISP_SURFACE_POINT; }
    const char* kindName() const override { return "SrfPoint"; }
    const zq_surface* shape() const override { return surfaceOf(node, m_faceNumber); }
    int faceNumber() const { return m_faceNumber; }
    void moveToFace(int number, double u, double v) {
        m_faceNumber = number;
        moveTo(u, v);
    }
    bool followGeometry() override {
        findFace();
        return DISP_ShapePoint::followGeometry();
    }

    bool position(double point[3]) const override {
        double local[3];
        if (!shape() || zq_eval_srf_0(place().u(), place().v(), shape(), local) != 0) return false;
        const auto placed = qxLinear::Point(local) * instance().worldMatrix();
        std::copy_n(placed.data(), 3, point);
        return true;
    }
    bool frame(MO_Frame& frame) const override;

 private:
    /// A shell that changes may number its faces anew.
    void findFace() {
        if (DAG_get_type(node) != DAG_SHELL || place().isOn(node, shape())) return;
        int number = 1;
        while (const zq_surface* face = surfaceOf(node, number)) {
            if (place().isOn(node, face)) {
                m_faceNumber = number;
                return;
            }
            ++number;
        }
    }

    int m_faceNumber;
};

const SurfacePoint& asPoint(const VO_Displayable* displayable) {
    return *static_cast<const SurfacePoint*>(displayable);
}

void setUnit(const Vector& vector, double* out) {
    const double length = vector.length();
    std::copy_n((length > 0 ? vector / length : vector).data(), 3, out);
}

}  // namespace

std::unique_ptr<VO_Displayable> DISP_create_surface_point(Dag_node* node, double u, double v, int faceNumber,
                                                          const Dag_path* path) {
    if (!surfaceOf(node, faceNumber)) return nullptr;
    auto point = std::make_unique<SurfacePoint>(node, faceNumber);
    point->standAt(path);
    point->moveTo(u, v);
    return point;
}

int DISP_surface_point_face_number(const VO_Displayable* point) {
    return asPoint(point).faceNumber();
}
void DISP_surface_point_uv(const VO_Displayable* point, double* u, double* v) {
    *u = asPoint(point).place().u();
    *v = asPoint(point).place().v();
}
void DISP_surface_point_set_uv(VO_Displayable* point, double u, double v) {
    static_cast<SurfacePoint*>(point)->moveTo(u, v);
    DISP_changed(point);
}

void DISP_surface_point_move_to_face(VO_Displayable* point, int faceNumber, double u, double v) {
    static_cast<SurfacePoint*>(point)->moveToFace(faceNumber, u, v);
    DISP_changed(point);
}

namespace {

/// Where a side is a single point, a derivative along it is nothing but rounding: then the direction is that which it has just inside,
/// as the normal's is.
Vector tangent(const double* along, const double* change, const zq_surface::Direction& across, double at) {
    constexpr double kRounding = 1e-9;
    const double range = across.end() - across.start();
    if (Vector(along).length() > kRounding * range * Vector(change).length()) return Vector(along);
    return Vector(change) * (at < across.start() + range / 2 ? 1 : -1);
}

}  // namespace

bool DISP_surface_point_frame(const VO_Displayable* displayable, DISP_SurfaceFrame& frame) {
    const SurfacePoint& point = asPoint(displayable);
    const zq_surface* surface = point.shape();
    const double u = point.place().u(), v = point.place().v();
    double P[3], Pu[3], Pv[3], Puu[3], Puv[3], Pvv[3], N[3];
    if (!surface || zq_eval2_2(u, v, surface, P, Pu, Pv, Puu, Puv, Pvv) != 0 ||
        zq_eval2_1normal(u, v, surface, ZQ_AFTER, P, Pu, Pv, N) != 0)
        return false;
    const qxLinear::AffineMatrix toWorld = point.instance().worldMatrix();
    std::copy_n((qxLinear::Point(P) * toWorld).data(), 3, frame.position);
    setUnit(tangent(Pu, Puv, surface->v, v) * toWorld, frame.uTangent);
    setUnit(tangent(Pv, Puv, surface->u, u) * toWorld, frame.vTangent);
    // Once a mirroring is written into the geometry, the normal is on its other side.
    const double side = MO_drawn_to_own(point.node).det3x3() < 0 ? -1 : 1;
    std::copy_n((side * Vector(qxLinear::Normal(N) * toWorld.normalMatrix())).data(), 3, frame.normal);
    return true;
}

bool SurfacePoint::frame(MO_Frame& frame) const {
    DISP_SurfaceFrame found;
    if (!DISP_surface_point_frame(this, found)) return false;
    frame.x = Vector(found.uTangent), frame.z = Vector(found.normal);
    frame.y = cross(frame.z, frame.x);
    return MO_frame_is_valid(frame);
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

/// In the user's unit. What hardly bends is flat, to whichever side rounding has it bend.
double radiusOf(double curvature) {
    constexpr double kFlat = 1e-6;
    if (std::abs(curvature) < kFlat) return DBL_MAX;
    double radius = 1 / curvature;
    UNITS_to_display(0, &radius);
    return radius;
}

/// An area: large roofs bend both ways, however small the product of their curvatures is.
double gaussianRadiusOf(double minimumRadius, double maximumRadius) {
    return minimumRadius == DBL_MAX ? DBL_MAX : minimumRadius * maximumRadius;
}

}  // namespace

bool DISP_surface_point_radii(const VO_Displayable* displayable, DISP_SurfaceRadii& radii) {
    const SurfacePoint& point = asPoint(displayable);
    const zq_surface* surface = point.shape();
    if (!surface) return false;
    double matrix[4][4], a = 0, b = 0;
    point.instance().worldMatrixArray(matrix);
    zq_surface* placed = zq_srf_copy(surface);
    MO_transform_zq_surface(matrix, placed);
    const int status = zq_curva_srf(besidePoles(surface->u, point.place().u()),
                                    besidePoles(surface->v, point.place().v()), placed, &a, &b);
    zq_delete(&placed);
    if (status != 0) return false;
    // They are measured from the side that users see. In a mirrored place the copy's normal is on the other one.
    if (point.instance().isFlipped()) a = -a, b = -b;
    if (std::abs(a) > std::abs(b)) std::swap(a, b);
    const double minimum = radiusOf(a), maximum = radiusOf(b);
    radii = {radiusOf((a + b) / 2), gaussianRadiusOf(minimum, maximum), minimum, maximum};
    return true;
}

namespace {

constexpr double kExactLength = 1e-7;

/// The line of constant v, or u, through the point, as it lies in the world.
ZqOwned<zq_spline> lineThrough(const SurfacePoint& point, bool isVConstant) {
    const zq_surface* surface = point.shape();
    if (!surface) return nullptr;
    ZqOwned<zq_spline> line(isVConstant ? zq_bs_srf_v(point.place().v(), surface)
                                        : zq_bs_srf_u(point.place().u(), surface));
    double matrix[4][4];
    point.instance().worldMatrixArray(matrix);
    MO_transform_zq_spline(matrix, line.get());
    return line;
}

}  // namespace

double DISP_surface_point_iso_length(const VO_Displayable* displayable, bool v) {
    const ZqOwned<zq_spline> line = lineThrough(asPoint(displayable), v);
    int error = 0;
    const double length = line ? zq_len_bs(line.get(), kExactLength, &error) : 0;
    return error ? 0 : length;
}

bool DISP_surface_point_move_along(VO_Displayable* displayable, std::optional<double> lengthAlongU,
                                   std::optional<double> lengthAlongV) {
    const SurfacePoint& point = asPoint(displayable);
    double uv[2] = {point.place().u(), point.place().v()};
    for (const auto& [length, isVConstant] : {std::pair(lengthAlongU, true), {lengthAlongV, false}}) {
        if (!length) continue;
        const ZqOwned<zq_spline> line = lineThrough(point, isVConstant);
        if (!line || zq_crvp_fs_bs(line.get(), *length, kExactLength, nullptr, &uv[isVConstant ? 0 : 1]) != 0)
            return false;
    }
    DISP_surface_point_set_uv(displayable, uv[0], uv[1]);
    return true;
}

DISP_DrawnLine DISP_surface_point_near_line(const VO_Displayable* displayable, double distance) {
    const SurfacePoint& point = asPoint(displayable);
    const zq_surface* surface = point.shape();
    const double u = point.place().u(), v = point.place().v();
    qxLinear::Point at;
    if (!surface || !point.position(at.data())) return DISP_DrawnLine::None;
    const qxLinear::AffineMatrix toWorld = point.instance().worldMatrix();
    const auto isNear = [&](double otherU, double otherV) {
        qxLinear::Point other;
        return zq_eval_srf_0(otherU, otherV, surface, other.data()) == 0 &&
               (other * toWorld - at).length() <= distance;
    };
    const auto [startU, endU] = std::pair(surface->u.start(), surface->u.end());
    const auto [startV, endV] = std::pair(surface->v.start(), surface->v.end());
    if (isNear(startU, v)) return DISP_DrawnLine::StartOfU;
    if (isNear(endU, v)) return DISP_DrawnLine::EndOfU;
    if (isNear(u, startV)) return DISP_DrawnLine::StartOfV;
    if (isNear(u, endV)) return DISP_DrawnLine::EndOfV;

    const int between = std::max(0, DAG_get_patch_precision(point.node) - 2);
    for (const int lines : {0, between}) {
        const auto isNearOne = [&](const zq_surface::Direction& d, const auto& isNearAt) {
            for (size_t k = d.degree - 1; k + d.degree < d.knots.size(); ++k)
                for (int step = lines ? 1 : 0; step <= lines; ++step)
                    if (isNearAt(std::lerp(d.knots[k], d.knots[k + 1], step / (lines + 1.)))) return true;
            return false;
        };
        if (isNearOne(surface->u, [&](double t) { return isNear(t, v); }))
            return lines ? DISP_DrawnLine::BetweenU : DISP_DrawnLine::KnotOfU;
        if (isNearOne(surface->v, [&](double t) { return isNear(u, t); }))
            return lines ? DISP_DrawnLine::BetweenV : DISP_DrawnLine::KnotOfV;
    }
    return DISP_DrawnLine::None;
}

// ---- Edges

MoContact DISP_surface_point_edge(const VO_Displayable* displayable) {
    constexpr double kOn = 0.001;  // in the parameters
    const SurfacePoint& point = asPoint(displayable);
    const zq_surface* surface = point.shape();
    if (!surface) return {};
    const double uv[3] = {point.place().u(), point.place().v(), 0};
    const zq_face* ofShell = faceOfShell(point.node, point.faceNumber());
    if (const zq_face* faces = ofShell ? ofShell : DAG_get_first_trim_region(point.node)) {
        zq_tedge* found = nullptr;
        const auto eachEdge = [&](const auto& visit) {
            ofShell ? zq_for_face_edges(ofShell, visit) : zq_for_ring_edges(faces, visit);
        };
        eachEdge([&](zq_tedge* edge) {
            zq_for_ring(edge->pedge->first, [&](const zq_spline* piece) {
                double t, at[3] = {};
                if (!found && zq_cls_pt_bs(piece, uv, &t) && zq_eval_bs_0(t, piece, at) == 0 &&
                    std::hypot(at[0] - uv[0], at[1] - uv[1]) < kOn)
                    found = edge;
            });
        });
        return found ? MoContact(point.instance(), found) : MoContact();
    }
    for (const auto& [direction, at, type] :
         {std::tuple(&surface->u, uv[0], MO_CmdContact::AtU), {&surface->v, uv[1], MO_CmdContact::AtV}})
        for (const double end : {direction->start(), direction->end()})
            if (std::abs(at - end) < kOn) return {point.instance(), type, end};
    return {};
}
