// The curves of a network as it needs them: smooth ones that nearly follow these, and the exact places.
#pragma once
#include <functional>
#include <memory>

#include "shapes/networks/graph.h"

namespace curvenet {

using PlaceAt = std::function<bool(double t, double* out)>;

/// The source has to live as long.
class DrawnCurve {
 public:
    DrawnCurve(const Source& source, double tolerance, double gap);

    ZqOwned<zq_spline> quintic;
    /// What was drawn, over the parameters of the quintic.
    bool at(double t, double* out) const { return m_place(t, out); }

 private:
    PlaceAt m_place;
};

/// Of a drawn curve, between two of its crossings.
struct Piece {
    Edge edge;
    ZqOwned<zq_spline> quintic;  ///< over 0 to 1, nearly as it was drawn
    PlaceAt place;               ///< what was drawn, over the same
    size_t curve = 0;            ///< the number of that
};

/// A piece of a curve with few spans. They are the same ones whichever way it runs: so both sides of a symmetric drawing are alike,
/// wherever its curves begin. `place` tells where it lies, if that is known better than from the piece.
std::shared_ptr<const zq_spline> lightened(ZqOwned<zq_spline> piece, double tolerance,
                                           PlaceAt place = nullptr);

bool isClosed(const zq_spline& curve, double tolerance);

}  // namespace curvenet
