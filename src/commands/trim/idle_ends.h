// Whether surfaces end where a command wants them to.
#pragma once
#include <vector>

struct MO_Curve_on_Surface;
struct Tolerances;
template <class T>
struct Output;

/// One of the curves bounds no trim, though its surface goes on to both sides of it: what others take over is still there.
/// Or it ends so near an older border that only a strip without width is left between both.
bool MO_leave_uncut(const std::vector<Output<MO_Curve_on_Surface*>>& drawn, const Tolerances& tolerances);
