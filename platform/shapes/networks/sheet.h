// The calmest surface through the curves of a face. Where nothing is drawn, as between holes, the face lies there.
#pragma once
#include <memory>
#include <span>

#include "nurbs/build.h"
#include "shapes/joints/joints.h"
#include "shapes/networks/half_ball.h"

namespace curvenet {

class Sheet {
 public:
    /// Places along the curves, seen from `up`. Null where there is no such surface, or its normals lean over so far that their part
    /// upwards is less than `leastUpright`.
    static std::shared_ptr<const Sheet> through(std::span<const qxLinear::Point> places,
                                                const qxLinear::Vector& up, double tolerance,
                                                double leastUpright);
    /// The same over a ball near the places, which they may follow down to its rim. It changes as little round the ball as they let it.
    static std::shared_ptr<const Sheet> over(const HalfBall& ball, std::span<const qxLinear::Point> places,
                                             double tolerance);

    bool isDome() const { return m_ball.has_value(); }
    qxLinear::Point below(const qxLinear::Point& place) const;
    /// How it lies below a place of a curve. Where the curve isn't quite on it, the ground leans over to that.
    JointGround groundAt(const qxLinear::Point& place, const qxLinear::Vector& along, JointOrder order) const;
    /// The same curve, seen from above; over a dome the straight one between its ends. It keeps these. Null where there is none.
    ZqOwned<zq_spline> laidOn(const zq_spline& curve, double tolerance) const;
    /// A face between its sides, which go round it. Null where there is none.
    ZqOwned<zq_surface> between(const ZqOwned<zq_spline> (&sides)[4], double tolerance, int mostSpans) const;

 private:
    Sheet() = default;
    static std::shared_ptr<Sheet> lying(std::span<const qxLinear::Point> seen, const qxLinear::Vector& up,
                                        double tolerance, const std::optional<HalfBall>& ball = {});
    void bend();
    void parametersAt(const qxLinear::Point& seen, double* uv) const;
    qxLinear::Point seen(const qxLinear::Point& place) const {
        return m_ball ? m_ball->spread(place) : place;
    }
    bool lay(std::span<qxLinear::Point> points) const;
    bool laySeen(std::span<qxLinear::Point> points) const;
    ZqOwned<zq_surface> sumSeen(const ZqOwned<zq_spline> (&sides)[4]) const;
    ZqOwned<zq_surface> nearlyLaid(const zq_surface& surface) const;
    double fit(std::span<const qxLinear::Point> places, int cells, double tolerance);

    qxLinear::Point m_middle, m_origin;  ///< of the places, and of its parameters
    qxLinear::Vector m_x, m_y, m_up;
    double m_size = 0, m_width = 0, m_height = 0;
    double m_cell = 0;               ///< its parameters count cells
    std::optional<HalfBall> m_ball;  ///< it lies over that, which is seen spread out flat
    ZqOwned<zq_surface> m_surface;
};

}  // namespace curvenet
