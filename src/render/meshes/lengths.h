// Parameters of a surface that grow evenly along it, for textures that ask for that.
#pragma once
#include <array>
#include <vector>

#include "base/linear/matrix.h"
#include "nurbs/fwd.h"

class AR_EvenParameters {
 public:
    AR_EvenParameters(const zq_surface& surface, const qxLinear::AffineMatrix& toWorld);
    /// The surface's own ones and these run from 0 to 1.
    std::array<double, 2> at(double u, double v) const;

 private:
    int m_countU, m_countV;
    /// The share of the way along u, and along v, that lies behind each place of a net.
    std::vector<std::array<float, 2>> m_behind;
};
