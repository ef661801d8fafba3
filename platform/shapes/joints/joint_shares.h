// What shares of a joint tell: where it runs on evenly, and joints whose places are met in another order.
#pragma once
#include "shapes/joints/joints.h"

/// The same joint, by other shares of it: `shareAt` leads from these to its own, `back` the other way.
Joint jointByShares(Joint joint, std::function<double(double)> shareAt,
                    const std::function<double(double)>& back);
/// Evenly between places that belong together: at the shares `from`, which ascend from 0 to 1, it has its own ones `to`. `back`, if wanted,
/// leads from its own shares to these.
Joint jointLedBetween(Joint joint, std::vector<double> from, std::vector<double> to,
                      std::function<double(double)>* back = nullptr);
/// In the same direction, as fast, and bent alike. Knots don't tell: those where the arcs of a circle meet look like corners, and where
/// contacts follow each other there may be one.
bool runsOnAt(const Joint& joint, double share);
/// A ring's, where it begins and ends: that is no break of its own.
bool hasCornerAtSeam(const Joint& joint);
