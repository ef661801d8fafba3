// The calmest surface through the curves of a face. Where nothing is drawn, as between holes, the face lies there.
#pragma once
#include <memory>
#include <span>

#include "nurbs/build.h"
#include "shapes/joints/joints.h"

namespace curvenet {

class Sheet {
 public:
    /// Places along the curves, seen from `up`. Null where there is no such surface, or its normals lean over so far that their part
    /// upwards is less than `leastUpright`.
    static std::shared_ptr<const Sheet> through(std::span<const qxLinear::Point> places,
                                                const qxLinear::Vector& up, double tolerance,
                                                double leastUpright);

    qxLinear::Point below(const qxLinear::Point& place) const;
    /// How it lies below a place of a curve. Where the curve isn't quite on it, the ground leans over to that.
    JointGround groundAt(const qxLinear::Point& place, const qxLinear::Vector& along, JointOrder order) const;
    /// The same curve, or surface, seen from above. Curves keep their ends. Null where there is none.
    ZqOwned<zq_spline> laidOn(const zq_spline& curve, double tolerance) const;
    ZqOwned<zq_surface> laidOn(const zq_surface& surface, double tolerance, int mostSpans) const;

 private:
    Sheet() = default;
    void parametersAt(const qxLinear::Point& place, double* uv) const;
    bool lay(std::span<qxLinear::Point> points) const;
    ZqOwned<zq_surface> nearlyLaid(const zq_surface& surface) const;
    double fit(std::span<const qxLinear::Point> places, int cells, double tolerance);

    qxLinear::Point m_middle, m_origin;  ///< of the places, and of its parameters
    qxLinear::Vector m_x, m_y, m_up;
    double m_size = 0, m_width = 0, m_height = 0;
    double m_cell = 0;  ///< its parameters count cells
    ZqOwned<zq_surface> m_surface;
};

}  // namespace curvenet
