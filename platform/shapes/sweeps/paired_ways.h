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

    /// The last one on the first rail.
    double end() const { return m_end; }
    double secondAt(double first) const;

 private:
    MO_ValueLaw m_first, m_second;
    double m_end = 0;
};
