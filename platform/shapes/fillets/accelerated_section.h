// Sections that leave one side as that runs on there, and bend away from it more and more.
#pragma once
#include "shapes/fillets/cross_section.h"

/// It leaves one end alone, of degree 5: as it runs on there, and with a curvature that grows evenly by length. In all it turns by so much,
/// in radians, more than the bend at its end would: towards the normal.
void MS_accelerated_section(const SectionEnd& from, double length, double turn, qxLinear::Point* points);
