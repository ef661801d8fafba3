// Whether two surfaces are the same but for rounding, as after a move there and back.
#pragma once

struct zq_surface;

bool MS_is_nearly_same(const zq_surface& a, const zq_surface& b);
