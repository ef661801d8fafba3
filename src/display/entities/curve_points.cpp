#include "display/entities/curve_points.h"

#include <algorithm>

#include "application/tolerances.h"
#include "display/entities/shape_points.h"
#include "events/events.h"
#include "geometry/frames.h"
#include "geometry/on_surfaces/cos_shapes.h"
#include "geometry/transforms.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "scene/places/instance.h"
#include "scene/shapes/geometry.h"
#include "shapes/regions/curves_on_surface.h"
#include "shapes/splines.h"

namespace {

/// Both kinds answer with a curve of their own, made for the question.
class PointOnCurve : public DISP_ShapePoint {
 public:
    bool frame(MO_Frame& axes) const override {
        DISP_CurveFrame found;
        if (!frame(found)) return false;
        axes.x = qxLinear::Vector(found.tangent);
        (kind() == DISP_COS_POINT ? axes.z : axes.y) = qxLinear::Vector(found.normal1);
        if (kind() == DISP_COS_POINT)
            axes.y = cross(axes.z, axes.x);
        else
            axes.z = cross(axes.x, axes.y);
        return MO_frame_is_valid(axes);
    }
    virtual int curveNumber() const { return 1; }
    virtual bool frame(DISP_CurveFrame& frame) const = 0;
    virtual bool arcLength(double& length) const = 0;
    virtual ZqOwned<zq_spline> worldCurve() const = 0;
};

class CurvePoint final : public PointOnCurve {
 public:
    CurvePoint(Dag_node* on, int curveNumber) : m_curveNumber(curveNumber) { node = on; }
    DISP_Kind kind() const override { return DISP_CURVE_POINT; }
    const char* kindName() const override { return "CurvePoint"; }
    const zq_spline* shape() const override { return DAG_get_spline_n(node, m_curveNumber); }
    int curveNumber() const override { return m_curveNumber; }

    bool position(double point[3]) const override {
        double local[3] = {};
        if (!shape() || zq_eval_bs_0(place().u(), shape(), local) != 0) return false;
        const auto placed = qxLinear::Point(local) * instance().worldMatrix();
        std::copy_n(placed.data(), 3, point);
        return true;
    }
    bool frame(DISP_CurveFrame& frame) const override {
        const auto curve = worldCurve();
        return curve && MC_eval_frame(place().u(), curve.get(), frame.position, frame.tangent, frame.normal1,
                                      frame.normal2) == 0;
    }
    bool arcLength(double& length) const override {
        int error = -1;
        const auto curve = worldCurve();
        const double found = zq_crvd_fs_bs(curve.get(), place().u(), get_arc_len_tolerance(), &error);
        if (error == 0) length = found;
        return error == 0;
    }
    ZqOwned<zq_spline> worldCurve() const override {
        ZqOwned<zq_spline> curve(shape() ? zq_bs_copy(shape()) : nullptr);
        double matrix[4][4];
        instance().worldMatrixArray(matrix);
        if (curve) MO_transform_zq_spline(matrix, curve.get());
        return curve;
    }

 private:
    const int m_curveNumber;
};

class CosPoint final : public PointOnCurve {
 public:
    explicit CosPoint(MO_Curve_on_Surface* on) { curve = on, node = on->surfaceNode; }
    DISP_Kind kind() const override { return DISP_COS_POINT; }
    const char* kindName() const override { return "CosPoint"; }
    const zq_spline* shape() const override { return curve->spline; }
    const zq_surface* under() const override { return DAG_get_zq_surface(node); }

    bool position(double point[3]) const override {
        double uv[3] = {}, local[3];
        const zq_surface* surface = DAG_get_zq_surface(node);
        if (!surface || zq_eval_bs_0(place().u(), shape(), uv) != 0 ||
            zq_eval_srf_0(uv[0], uv[1], surface, local) != 0)
            return false;
        const auto placed = qxLinear::Point(local) * instance().worldMatrix();
        std::copy_n(placed.data(), 3, point);
        return true;
    }
    bool frame(DISP_CurveFrame& frame) const override {
        const auto surface = MO_copy_world_surface(node, instance().path());
        const auto found = surface ? MO_cos_frame_at(curve, place().u(), surface.get()) : std::nullopt;
        if (!found) return false;
        // In a mirrored place the copy's normal is on the other side.
        const double side = instance().isMirrored() ? -1 : 1;
        std::copy_n(found->origin.data(), 3, frame.position);
        std::copy_n(found->tangent.data(), 3, frame.tangent);
        std::copy_n((side * found->normal).data(), 3, frame.normal1);
        std::copy_n((side * found->across).data(), 3, frame.normal2);
        return true;
    }
    bool arcLength(double& length) const override {
        const auto surface = MO_copy_world_surface(node, instance().path());
        if (!surface) return false;
        length = MO_uv_curve_length(shape(), surface.get(), shape()->start(), place().u());
        return true;
    }
    ZqOwned<zq_spline> worldCurve() const override {
        return MO_cos_piece_3d_at_param(curve, place().u(), true, instance().path());
    }
};

const PointOnCurve& asPoint(const VO_Displayable* displayable) {
    return *static_cast<const PointOnCurve*>(displayable);
}

std::unique_ptr<VO_Displayable> putAt(std::unique_ptr<PointOnCurve> point, double t, const Dag_path* path) {
    point->standAt(path);
    point->moveTo(t);
    return point;
}

}  // namespace

std::unique_ptr<VO_Displayable> DISP_create_curve_point(Dag_node* node, double t, int curveNumber,
                                                        const Dag_path* path) {
    if (!DAG_get_spline_n(node, curveNumber)) return nullptr;
    return putAt(std::make_unique<CurvePoint>(node, curveNumber), t, path);
}
std::unique_ptr<VO_Displayable> DISP_create_cos_point(MO_Curve_on_Surface* curve, double t,
                                                      const Dag_path* path) {
    if (!curve || !curve->surfaceNode || !curve->spline) return nullptr;
    return putAt(std::make_unique<CosPoint>(curve), t, path);
}

int DISP_curve_point_number(const VO_Displayable* point) {
    return asPoint(point).curveNumber();
}
double DISP_curve_point_parameter(const VO_Displayable* point) {
    return asPoint(point).place().u();
}
void DISP_curve_point_set_parameter(VO_Displayable* point, double t) {
    static_cast<PointOnCurve*>(point)->moveTo(t);
    DISP_changed(point);
}

bool DISP_curve_point_frame(const VO_Displayable* point, DISP_CurveFrame& frame) {
    return asPoint(point).frame(frame);
}
bool DISP_curve_point_arc_length(const VO_Displayable* point, double& length) {
    return asPoint(point).arcLength(length);
}

bool DISP_curve_point_radius(const VO_Displayable* displayable, double& radius) {
    constexpr double kStraight = 1e15;
    const PointOnCurve& point = asPoint(displayable);
    const auto curve = point.worldCurve();
    double centre[3], found = kStraight;
    if (!curve || zq_cen_rad_bs(curve.get(), point.place().u(), centre, &found) < 0) return false;
    radius = found;
    return true;
}
