// Bases of construction points that lie on the geometry of nodes and follow it.
#pragma once
#include <forward_list>
#include <vector>

#include "construction/dependence.h"
#include "construction/points/points.h"
#include "scene/places/instance.h"
#include "scene/places/place_on_node.h"

struct CopiedPlaces;
struct MO_Curve_on_Surface;

namespace qxDMD {

/// Lies on what a node shows, or on a curve on its surface. Where it is in the world is found out when that changes, and its points
/// hear of it when they are elsewhere.
class GroundedPoint : public PointBase {
 public:
    ~GroundedPoint() override;

    /// Empty once its node, or a group on the way to it, was deleted for good.
    const DagNodeInstance& instance() const { return m_instance; }
    qxLinear::Point position() const final { return m_spot.position; }
    /// For who depends on the point: links with all that it lies on.
    void addLinks(std::forward_list<DependenceLink>& links, Dependent& dependent,
                  DependenceLink::Role role) const;

 protected:
    explicit GroundedPoint(const DagNodeInstance& instance, bool undoable,
                           MO_Curve_on_Surface* curve = nullptr);

    MO_Curve_on_Surface* curve() const { return m_curve; }

    struct Spot {
        qxLinear::Point position;
        qxLinear::Vector direction;  ///< the curve's, or the surface's normal
        bool operator==(const Spot&) const = default;
    };
    const Spot& spot() const { return m_spot; }
    /// In the world. Nothing where there is no such place.
    virtual std::optional<Spot> evaluate() const = 0;
    /// Finds out where it is now. Every kind calls it when it is made.
    void placeChanged() final;
    /// The node has been moved or changed, or the curve has.
    virtual void follow() { placeChanged(); }

    bool isThere() const final;
    /// Only for what `standAt` is called with.
    void startIn(const Spot& spot) { m_spot = spot; }
    /// What is away for another one is away for this one.
    void shareGround(const GroundedPoint& other);
    /// From now on it follows these, and nothing else. Nobody is told.
    void setGround(const DagNodeInstance& instance, MO_Curve_on_Surface* curve);

 private:
    friend struct GroundEvents;
    struct Ground {
        const void* record;  ///< null when it was freed
        bool isAway;
    };
    void standOn(const void* record, bool isAway);
    bool groundTurned(const void* record, bool isAway);
    void groundFreed(const void* record);
    void groundPassed(const Dag_node* from, Dag_node* to);

    DagNodeInstance m_instance;
    MO_Curve_on_Surface* m_curve;
    std::vector<Ground> m_grounds;
    Spot m_spot;
};

/// Goes by the parameters of a curve or surface.
class ShapePoint : public PlacedPoint<PlaceOnNode, GroundedPoint> {
 public:
    bool isValid() const override { return shape() != nullptr; }
    /// The copy of its node has the same parameters. Undoable.
    void goOverToCopy(const CopiedPlaces& copied);

 protected:
    ShapePoint(const ShapePlace& place, const DagNodeInstance& instance, bool undoable,
               MO_Curve_on_Surface* curve = nullptr)
        : PlacedPoint(PlaceOnNode(instance.node(), place), instance, undoable, curve) {}
    void moveTo(PlaceOnNode place) {
        m_left.clear();
        PlacedPoint::moveTo(std::move(place));
    }
    PlaceOnNode placeAt(double u, double v = 0) const {
        return {instance().node(), ShapePlace(shape(), u, v, under())};
    }
    virtual const zq_ob* shape() const = 0;
    /// Of a curve on surface: the surface.
    virtual const zq_surface* under() const { return nullptr; }
    void follow() final;

 private:
    class GoOverCommand;
    LeftPlaces m_left;
};

/// On a curve.
class DagCurvePoint final : public ShapePoint {
 public:
    explicit DagCurvePoint(const DagNodeInstance& instance, double t = 0, bool undoable = true);

    std::optional<qxLinear::Vector> tangent() const override { return spot().direction; }
    End endType() const override;
    double parameter() const { return place().u(); }
    void setParameter(double t) { moveTo(placeAt(t)); }

 private:
    const zq_ob* shape() const override;
    std::optional<Spot> evaluate() const override;
};

class SurfacePoint final : public ShapePoint {
 public:
    explicit SurfacePoint(const DagNodeInstance& instance, double u = 0, double v = 0, bool undoable = true);

    End endType() const override { return AtStart; }
    qxLinear::Point2 uv() const { return {place().u(), place().v()}; }
    void setUV(double u, double v) { moveTo(placeAt(u, v)); }
    qxLinear::Normal normal() const { return qxLinear::Normal(spot().direction); }
    const zq_surface* surface() const;

 private:
    friend class CurveOnSurfacePoint;
    const zq_ob* shape() const override;
    std::optional<Spot> evaluate() const override;
    void standAt(const qxLinear::Point& point) override;
};

/// When its curve is deleted, it stays on the surface.
class CurveOnSurfacePoint final : public ShapePoint {
 public:
    explicit CurveOnSurfacePoint(const DagNodeInstance& instance, MO_Curve_on_Surface* curve, double t = 0,
                                 bool undoable = true);

    std::optional<qxLinear::Vector> tangent() const override { return spot().direction; }
    End endType() const override;
    double parameter() const { return place().u(); }
    void setParameter(double t) { moveTo(placeAt(t)); }
    MO_Curve_on_Surface* curveOnSurface() const { return curve(); }

 private:
    const zq_spline* uvCurve() const;
    const zq_ob* shape() const override;
    const zq_surface* under() const override;
    std::optional<Spot> evaluate() const override;
    qx::Reference<PointBase> makeStandIn() const override;
};

}  // namespace qxDMD

/// Points that were put there lie on the copies from now on.
void MO_points_go_over_to_copies(const CopiedPlaces& copied);
