// How a blend curve is built from its points.
#include <algorithm>
#include <cmath>
#include <ranges>

#include "base/rounding.h"
#include "construction/blends/blend_grounds.h"
#include "construction/blends/blend_moves.h"
#include "construction/blends/blend_planes.h"
#include "construction/points/points_on_nodes.h"
#include "geometry/transforms.h"
#include "nurbs/evaluate/evaluate.h"
#include "options/global.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/places/construction_plane.h"
#include "scene/places/pivots.h"
#include "scene/shapes/geometry.h"
#include "shapes/blends/blend_curve.h"
#include "universe/universe.h"

using Pt = MO_Blend_Curve_Pt;
using Entry = MO_Blend_Geom_Point;
using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

// ---- What the engine is asked for

class Task {
 public:
    explicit Task(const MO_Blend_Curve& curve);
    MO_Blend_Geom_Curve order;

 private:
    void fill(Entry& entry, const Pt& point, const BlendGround& ground);
    void standOn(Entry& entry, const BlendGround& ground, bool alongCurve);
    void leaveAlongEdge(Entry& entry, const BlendGround& ground, const Point& neighbour);
    void keepToPlanes();

    std::vector<std::shared_ptr<const zq_spline>> m_curves;
    std::vector<BlendGround> m_grounds;
};

/// It meets a surface, and may leave in any direction of the tangent plane.
bool isFreeOnSurface(const Entry& entry) {
    return entry.constraint == Entry::Continuity && entry.surface &&
           entry.directionMode == Entry::NoDirection;
}

/// Leaves the surface within the plane, where the two aren't the same.
bool keepToPlane(Entry& entry, const Vector& planeNormal) {
    double normal[3];
    if (!(planeNormal.length() > qx::kNothing) ||
        zq_eval2_normal(entry.u, entry.v, entry.surface, ZQ_AFTER, normal) != 0)
        return false;
    const Vector n = Normal(planeNormal), direction = cross(Vector(normal), n);
    if (!(direction.length() > qx::kNothing)) return false;
    entry.direction = Normal(direction);
    entry.directionMode = Entry::Parallel;
    entry.curvatureMode = Entry::InPlane;
    entry.planeNormal = n;
    return true;
}

/// From corner to corner of a box along the matrix's axes, so that a curve keeps its shape where its group is turned.
double sizeAlong(const qxLinear::AffineMatrix& matrix, const std::vector<Entry>& points) {
    Vector extent;
    for (int c = 0; c < 3; ++c) {
        const Normal axis(matrix.axis(c));
        const auto along = [&](const Entry& entry) { return dot(entry.location - points[0].location, axis); };
        const auto [low, high] = std::ranges::minmax(points | std::views::transform(along));
        extent[c] = high - low;
    }
    return extent.length();
}

Task::Task(const MO_Blend_Curve& curve) {
    order.degree = curve.degree;
    order.isEven = curve.isEven;
    order.tension = curve.tension, order.stiffness = curve.stiffness, order.flow = curve.flow;
    BlendGrounds grounds;
    for (const auto& point : curve.points) {
        const BlendGround& ground = m_grounds.emplace_back(grounds.of(*point));
        fill(order.points.emplace_back(), *point, ground);
    }
    const size_t last = order.points.size() - 1;
    if (order.points.size() < 2) return;

    const double size = std::max(sizeAlong(DagNodeInstance(curve.node).worldMatrix(), order.points), 1e-4);
    for (Entry& entry : order.points) entry.weight *= order.isEven ? 30 : 100 / (size * size);

    if (curve.points[0]->keepsToEdge) leaveAlongEdge(order.points[0], m_grounds[0], order.points[1].location);
    if (curve.points[last]->keepsToEdge)
        leaveAlongEdge(order.points[last], m_grounds[last], order.points[last - 1].location);
    keepToPlanes();
}

void Task::fill(Entry& entry, const Pt& point, const BlendGround& ground) {
    entry.location = point.place->position();
    entry.weight = point.weight;
    for (int k = 0; k < 3; ++k) entry.derivativeShifts[k] = point.derivatives[k] - 1;
    // Forwards along the curve, which comes to a point from behind and leaves the first one ahead.
    if (&point != point.curve->points.front().get()) entry.derivativeShifts[1] *= -1;
    entry.curvatureMode = point.followsParameters ? Entry::AlongParameters : Entry::Geometric;
    entry.constraint = point.kind == Pt::Near ? Entry::Pull : Entry::Location;

    bool isSmooth = point.kind == Pt::Through;
    if (point.kind == Pt::InDirection || point.kind == Pt::OnGround) {
        constexpr double kInPlane = 1e-3;
        const MO_Frame frame = MO_blend_point_frame(&point);
        entry.direction = MO_frame_rotated_x(frame);
        entry.directionMode = point.isRay ? Entry::Ray : Entry::Parallel;
        isSmooth = point.kind == Pt::OnGround && std::abs(dot(entry.direction, frame.z)) < kInPlane;
    }
    entry.continuity = std::min(point.continuity, order.degree - 1);
    if (isSmooth && entry.continuity > 0 && ground.isThere())
        standOn(entry, ground, point.kind == Pt::OnGround && point.followsParameters);
}

void Task::standOn(Entry& entry, const BlendGround& ground, bool alongCurve) {
    entry.constraint = Entry::Continuity;
    entry.t = ground.t, entry.u = ground.u, entry.v = ground.v;
    if (alongCurve && ground.onCurve) {
        entry.curve = m_curves.emplace_back(BlendGrounds::curveInSpace(ground)).get();
        if (entry.curve) return;
    }
    entry.curve = ground.curve.get();
    entry.surface = ground.surface.get();
}

void Task::leaveAlongEdge(Entry& entry, const BlendGround& ground, const Point& neighbour) {
    if (!isFreeOnSurface(entry)) return;
    const Vector chord = entry.location - neighbour;
    const auto along = [&](const BlendEdge& edge) { return std::abs(dot(edge.direction, chord)); };
    std::vector<BlendEdge> edges = MO_blend_edges_at(ground, entry.location);
    if (edges.empty()) return;
    const BlendEdge& edge = *std::ranges::max_element(edges, {}, along);
    if (edge.curve) {
        entry.curve = m_curves.emplace_back(edge.curve).get();
        entry.t = edge.t;
        entry.surface = nullptr;
    } else {
        entry.direction = edge.direction;
        entry.directionMode = Entry::Parallel;
        entry.curvatureMode = Entry::AlongParameters;
    }
}

/// Between surfaces the curve would be free to swerve to either side.
void Task::keepToPlanes() {
    std::vector<Entry>& points = order.points;
    const auto normalOf = [](const Point& a, const Point& b, const Point& c) { return cross(b - a, c - a); };
    Entry &first = points.front(), &last = points.back();
    if (points.size() == 3 && isFreeOnSurface(first) && isFreeOnSurface(last) &&
        points[1].constraint != Entry::Continuity && points[1].directionMode == Entry::NoDirection) {
        const Vector normal = normalOf(first.location, points[1].location, last.location);
        keepToPlane(first, normal), keepToPlane(last, normal);
    }
    double up[3];
    if (points.size() == 2 && isFreeOnSurface(first) && isFreeOnSurface(last) &&
        zq_eval2_normal(first.u, first.v, first.surface, ZQ_AFTER, up) == 0) {
        const Vector normal = cross(last.location - first.location, Vector(up));
        keepToPlane(first, normal), keepToPlane(last, normal);
    }
    for (size_t i = 0; i < points.size(); ++i) {
        Entry& neighbour = points[i + 1 < points.size() ? i + 1 : i - 1];
        if (!isFreeOnSurface(points[i]) || neighbour.directionMode == Entry::NoDirection) continue;
        const Vector normal = cross(neighbour.location - points[i].location, neighbour.direction);
        if (!keepToPlane(points[i], normal) || neighbour.curvatureMode != Entry::Geometric) continue;
        neighbour.curvatureMode = Entry::InPlane;
        neighbour.planeNormal = points[i].planeNormal;
    }
}

// ---- Who lies on the curve keeps its place between the same two points of it

class Riders {
 public:
    explicit Riders(const MO_Blend_Curve& curve);
    void follow() const;

 private:
    struct Rider {
        qx::Reference<qxDMD::DagCurvePoint> base;
        size_t after;
        double share;
    };
    std::vector<const Pt*> m_points;  ///< that the curve went through already
    std::vector<Rider> m_riders;
};

Riders::Riders(const MO_Blend_Curve& curve) {
    for (const auto& point : curve.points)
        if (point->parameter >= 0 && (m_points.empty() || point->parameter > m_points.back()->parameter))
            m_points.push_back(point.get());
    if (!curve.node || m_points.size() < 2) return;
    for (Dependent* dependent : curve.graph().linkedWith(curve.node, DependenceLink::Reads)) {
        const auto* other = dynamic_cast<const MO_Blend_Curve*>(dependent);
        if (!other) continue;
        for (const auto& point : other->points) {
            const auto base = qxDMD::pointAs<qxDMD::DagCurvePoint>(point->place->base());
            if (!base || base->instance().node() != curve.node) continue;
            const auto next = std::upper_bound(m_points.begin() + 1, m_points.end() - 1, base->parameter(),
                                               [](double t, const Pt* p) { return t < p->parameter; });
            const double from = (*(next - 1))->parameter, to = (*next)->parameter;
            // Of a stretch that goes with its point, it comes to the end that is left.
            const double share = std::clamp((base->parameter() - from) / (to - from), 0., 1.);
            m_riders.push_back({base, static_cast<size_t>(next - 1 - m_points.begin()), share});
        }
    }
}

void Riders::follow() const {
    for (const auto& [base, after, share] : m_riders) {
        const double t = std::lerp(m_points[after]->parameter, m_points[after + 1]->parameter, share);
        if (t != base->parameter()) base->setParameter(t);
    }
}

// ---- The node

/// The user's options say how new ones are drawn.
void setUpDisplay(Dag_node* node) {
    const auto isOn = [](const char* option) { return tuiIntegerOption(option) == 1; };
    DAG_set_disp_draw_edit_points(node, isOn("mo_disp_crv_blend_edit"));
    DAG_set_disp_draw_blend_points(node, isOn("mo_disp_crv_blend_point"));
    DAG_set_disp_draw_cvs(node, isOn("mo_disp_crv_blend_cv"));
    DAG_set_disp_draw_hull(node, isOn("mo_disp_crv_blend_hull"));
}

/// They differ by no more than rounding errors.
bool isNear(double x, double y) {
    return std::abs(x - y) <= 1e-12 * std::max({std::abs(x), std::abs(y), 1.0});
}
bool areSame(const zq_spline& a, const zq_spline& b) {
    return a.degree == b.degree && std::ranges::equal(a.knots, b.knots, isNear) &&
           std::ranges::equal(a.cvs, b.cvs, isNear);
}

}  // namespace

void MO_Blend_Curve::run() {
    const qx::Reference<MO_Blend_Curve> stay(this);
    const qxHearthBase::RecordsStay nodeStays;
    if (points.size() < 2) return;
    for (const auto& point : std::vector(points)) point->followEnd();
    MO_blend_curve_follow_plane(*this);
    Task task(*this);
    ZqOwned<zq_spline> spline = MO_blend_crv_geom_calculate(task.order);
    if (!spline) return;  // the old curve is better than none
    MO_blend_curve_flatten(*this, *spline);

    const Riders riders(*this);
    for (size_t i = 0; i < points.size(); ++i) {
        double place[3] = {};
        double t = task.order.points[i].parameter;
        if (isNear(t, points[i]->parameter))
            t = points[i]->parameter;  // on the same side of a joint as before
        zq_eval_bs_0(t, spline.get(), place);
        change(points[i].get(), &Pt::parameter, t);
        change(points[i].get(), &Pt::onCurve, Point(place));
    }
    if (node) {
        double fromWorld[4][4];
        DagNodeInstance(node).inverseWorldMatrixArray(fromWorld);
        MO_transform_zq_spline(fromWorld, spline.get());
        DAG_prepare_zq_spline(spline.get());
        const zq_spline* current = DAG_get_zq_spline(node);
        const bool isMoved = MO_blend_go_along(*this, *spline);
        if (!current || isMoved || !areSame(*current, *spline)) DAG_replace_zq_spline(node, spline.release());
    } else {
        Dag_node* made = DAG_new_spline_node(spline.release(), "blend");
        setUpDisplay(made);
        change(this, &MO_Blend_Curve::node, made);
        DAG_insert_beside(VO_getWorld(), made);
        if (MO_cplane_is_active())
            for (const Pivot pivot : {Pivot::Rotate, Pivot::Scale})
                pivot_set_position(made, pivot, Point());  // in the plane
        for (const auto& point : std::vector(points)) point->noteInNode(), point->noteWayInNode();
        MO_blend_note_place(*this);
    }
    riders.follow();
}
