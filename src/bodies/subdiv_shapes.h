// Subdivision bodies made from curves, and smoothed where they are picked.
#pragma once
#include "bodies/subdiv.h"
#include "modelling/cage_shapes.h"

namespace qxDMD {

class PickItem;

/// A curve that turns about an axis. A further run gives the same body another shape.
class SubdivRevolve {
 public:
    qxDGD::CageRevolve how;

    /// False, and no change, for a curve that makes none, and without one.
    bool run(const zq_spline* curve);
    Subdiv* body() const { return m_body; }

 private:
    Subdiv* m_body = nullptr;
};

// The cage around a picked face, see modelling/cage_shapes.h. False for what is none.

bool subdivSmoothAtPick(const PickItem& pick, double amount);
bool subdivRelaxAtPick(const PickItem& pick, double amount, bool movesBorders);

}  // namespace qxDMD
