// Bases of construction points that lie on no node: free ones, and those on lines, curves and surfaces that they hold themselves.
#pragma once
#include "base/linear/shapes.h"
#include "construction/points/points.h"
#include "nurbs/shared.h"

namespace qxDMD {

class SpacePoint final : public PlacedPoint<qxLinear::Point> {
 public:
    explicit SpacePoint(const qxLinear::Point& position = {}, bool undoable = true)
        : PlacedPoint(position, undoable) {}
    /// A point of its own on a new base.
    static qx::Reference<Point> createPoint(const qxLinear::Point& position = {}) {
        return new Point(new SpacePoint(position));
    }

    bool isValid() const override { return true; }
    qxLinear::Point position() const override { return place(); }
    void setPosition(const qxLinear::Point& position) { moveTo(position); }

 private:
    void standAt(const qxLinear::Point& point) override { startAt(point); }
};

/// Where a line starts. Its line isn't changed undoably.
template <class AnyLine>
class PointOnLine final : public PlacedPoint<AnyLine> {
 public:
    explicit PointOnLine(const AnyLine& line, bool undoable = true) : PlacedPoint<AnyLine>(line, undoable) {}

    bool isValid() const override { return true; }
    qxLinear::Point position() const override { return line().point(); }
    std::optional<qxLinear::Vector> tangent() const override {
        return qxLinear::Normal(qxLinear::ParamLine(line()).vector());
    }
    const AnyLine& line() const { return this->place(); }
    void setLine(const AnyLine& line) {
        this->startAt(line);
        this->notifyClients();
    }
};
using LinePoint = PointOnLine<qxLinear::Line>;
using ParamLinePoint = PointOnLine<qxLinear::ParamLine>;

/// What a point on a curve goes by; in a surface's parameters when there is one.
struct CurvePlace {
    qxZQ::ZQSharedHandle<zq_spline> curve;
    qxZQ::ZQSharedHandle<zq_surface> surface;
    double parameter = 0;
};

/// What the next two have in common. They begin where their curve starts. Only the parameter is changed undoably; who gives them
/// another curve tells nobody.
class SharedCurvePoint : public PlacedPoint<CurvePlace> {
 public:
    bool isValid() const override { return static_cast<bool>(curve()); }
    qxLinear::Point position() const override;
    std::optional<qxLinear::Vector> tangent() const override;
    End endType() const override { return endOf(curve().getZQ(), parameter()); }

    const qxZQ::ZQSharedHandle<zq_spline>& curve() const { return place().curve; }
    double parameter() const { return place().parameter; }
    void setParameter(double t) { moveTo({curve(), place().surface, t}); }

 protected:
    SharedCurvePoint(qxZQ::ZQSharedHandle<zq_spline> curve, qxZQ::ZQSharedHandle<zq_surface> surface,
                     bool undoable);
};

class CurvePoint final : public SharedCurvePoint {
 public:
    explicit CurvePoint(qxZQ::ZQSharedHandle<zq_spline> curve = {}, bool undoable = true)
        : SharedCurvePoint(std::move(curve), {}, undoable) {}
    void setCurve(qxZQ::ZQSharedHandle<zq_spline> curve) { startAt({std::move(curve), {}, parameter()}); }
};

/// On a curve in a surface's parameters.
class SurfaceCurvePoint final : public SharedCurvePoint {
 public:
    explicit SurfaceCurvePoint(qxZQ::ZQSharedHandle<zq_spline> curve = {},
                               qxZQ::ZQSharedHandle<zq_surface> surface = {}, bool undoable = true)
        : SharedCurvePoint(std::move(curve), std::move(surface), undoable) {}
    bool isValid() const override { return curve() && surface(); }
    const qxZQ::ZQSharedHandle<zq_surface>& surface() const { return place().surface; }
    void setCurveAndSurface(qxZQ::ZQSharedHandle<zq_spline> curve, qxZQ::ZQSharedHandle<zq_surface> surface) {
        startAt({std::move(curve), std::move(surface), parameter()});
    }
};

}  // namespace qxDMD
