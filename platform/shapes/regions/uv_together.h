// Curves that were fitted to one line, one by one, are that line.
#pragma once
#include <vector>

#include "shapes/regions/uv_net.h"

namespace uvnet {

/// What runs beside the face's boundary, or beside a curve before it, by no more than `most` in space, runs along that exactly: nobody means
/// the hair between them. Such a curve becomes several ones, which keep its number and its parameters.
void runTogether(std::vector<UvCutter>& cutters, const zq_surface& surface, double most);

}  // namespace uvnet
