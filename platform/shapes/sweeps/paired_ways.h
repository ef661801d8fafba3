// Ways along two rails that belong together, between pairs that are known.
#pragma once
#include "shapes/curves/value_law.h"
#include "shapes/sweeps/facing_corners.h"

/// Both go by their sum, so it makes no difference which rail was picked first.
class PairedWays {
 public:
    /// Ways in place of parameters. They ascend on both rails.
    void add(const RailPair& pair);
    void build();
    /// As smoothly as places that lie close together on an even way.
    void buildSmoothly();

    /// The last one on the first rail.
    double end() const { return m_end; }
    double secondAt(double first) const;
    /// When both have come so far together.
    double firstAtSum(double sum) const;
    double endSum() const { return m_splines[0]->end(); }

 private:
    MO_ValueLaw m_first, m_second;
    ZqOwned<zq_spline> m_splines[2];
    double m_end = 0;
};
