// Parameters of a surface that grow evenly along it, for textures that ask for that.
#pragma once
#include <array>
#include <vector>

#include "base/linear/matrix.h"
#include "nurbs/fwd.h"

struct AR_ObjectInfo;
struct AR_TextureInfo;

class AR_EvenParameters {
 public:
    AR_EvenParameters(const zq_surface& surface, const qxLinear::AffineMatrix& toWorld);
    /// The surface's own ones and these run from 0 to 1.
    std::array<double, 2> at(double u, double v) const;
    /// The way there, see AR_Spot.
    std::array<float, 2> from(float u, float v) const {
        const std::array<double, 2> even = at(double{u}, double{v});
        return {float(even[0] - double{u}), float(even[1] - double{v})};
    }

 private:
    int m_countU, m_countV;
    /// The share of the way along u, and along v, that lies behind each place of a net.
    std::vector<std::array<float, 2>> m_behind;
};

/// The texture, or one in it, asks for them.
bool AR_goes_by_length(AR_TextureInfo& texture);
/// One that the object wears does.
bool AR_goes_by_length(const AR_ObjectInfo& object);
