// The faces of a body cut the walls of a tool together. A drill that is moved from a boss onto the plate beside it leaves one face, and
// comes to the next: its wall still ends there.
#pragma once
#include <cstdint>
#include <vector>

#include "shapes/regions/uv_curve.h"

struct MO_Curve_on_Surface;
struct SourceStep;
struct zq_surface;
template <class T>
struct Output;

/// Before a command draws on a surface anew, curve by curve of `inputs`. Those that run right across it and bound trims, while their own
/// input draws nothing there any more, go over to the one input of the same window that has come instead. Who has picked edges along one
/// goes along as much of the next input; `courses` are as in `DrawnOfInputs`.
void MO_pass_to_next_faces(const zq_surface& ground, const UvCurves& now, const std::vector<size_t>& inputs,
                           const std::vector<size_t>& windows, const std::vector<SourceStep>& courses,
                           std::vector<Output<MO_Curve_on_Surface*>>& standing, std::vector<int32_t>& counts);
