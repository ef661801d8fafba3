// What is left of an offset where the distance is more than a curve has room for: it crosses itself there, or comes out inside
// out.
#pragma once
#include <vector>

#include "geometry/curves/offset.h"
#include "geometry/curves/uv_clip.h"
#include "nurbs/closest/closest.h"

/// Tells the places that an offset in a plane must not have.
class MC_OffsetCheck {
 public:
    /// `deviation` is how far the offset is off anyway. The curve has to outlive the check.
    MC_OffsetCheck(const zq_spline& curve, bool closed, const MC_Offset& offset, double deviation);

    /// The parts of a stretch that lie nowhere nearer to the curve than the distance; of a closed curve all or none. Open ones
    /// may be near to their other turns, as long as the offset runs the way that they do.
    std::vector<CurveStretch> standing(const zq_spline& moved, const CurveStretch& stretch) const;
    /// Smaller rings can't be told from what the deviation leaves of loops. Smaller pieces of an open curve are what its end
    /// leaves of one, but for the largest.
    double leastSize() const;
    /// How much of a stretch lies nowhere nearer to the curve than the distance, whichever way it runs; `length` is that of the
    /// whole stretch.
    double freeLength(const zq_spline& moved, const CurveStretch& stretch, double& length) const;

 private:
    bool isTooNear(const qxLinear::Vector& place) const;  ///< a place in the plane
    bool isWrongAt(const zq_spline& moved, double t) const;

    const ZqOwned<zq_spline> m_flat;
    const nurbs::CurveSearch m_search;
    const qxLinear::Vector m_normal;
    const double m_distance, m_slack;  ///< so much nearer is still right
    const bool m_isClosed;
};

/// The parts of an offset that stand, each in one piece with a corner wherever something between is gone, rounded where
/// there is a radius. None where nothing stands.
std::vector<ZqOwned<zq_spline>> MC_trim_offset(ZqOwned<zq_spline> moved, bool closed,
                                               const MC_OffsetCheck& check, double cornerRadius);
