// Joints whose places are met in another order.
#pragma once
#include "shapes/joints/joints.h"

/// The same joint, by other shares of it: `shareAt` leads from these to its own, `back` the other way.
Joint jointByShares(Joint joint, std::function<double(double)> shareAt,
                    const std::function<double(double)>& back);

/// A ring's, where it begins and ends: that is no break of its own.
bool hasCornerAtSeam(const Joint& joint);
