// Small fits by least squares.
#pragma once
#include <span>
#include <utility>

/// The factors a and b that bring a x + b y nearest to z, over all samples together. Where x and y say the same one of them is
/// 0; both are where they say nothing. The lists are equally long.
std::pair<double, double> MO_least_squares_2(std::span<const double> x, std::span<const double> y,
                                             std::span<const double> z);
