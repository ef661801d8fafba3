// Which numbers are none. A tolerance of its own says something else than these, and says what. What users may set stands in
// application/tolerances.h, and what only searches need in nurbs/numbers/rounding.h.
#pragma once

namespace qx {

/// Lengths, angles and their sines, and shares of a size that are smaller are none: nobody draws as finely, and even long chains of
/// operations round off less.
inline constexpr double kNothing = 1e-9;
/// The same for what has passed few operations.
inline constexpr double kNoise = 1e-12;

}  // namespace qx
