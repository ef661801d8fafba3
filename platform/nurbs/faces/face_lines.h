// Lines of constant u and v on trimmed faces.
#pragma once
#include <span>
#include <utility>
#include <vector>

#include "nurbs/fwd.h"

namespace nurbs {

/// The stretches of a line that lie in the face, by the parameter that changes along it.
using FaceLineParts = std::vector<std::pair<double, double>>;

/// Many lines at once: of constant v, or of constant u, at each of these values. The face has a sound surface.
std::vector<FaceLineParts> lineParts(const zq_face* face, bool constantV, std::span<const double> values);

}  // namespace nurbs
