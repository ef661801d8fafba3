// Surfaces that continue each other, such as one that was cut up, become one again.
#pragma once
#include <vector>

#include "nurbs/build.h"

/// What becomes of those that meet at an angle.
enum class JoinedEdges : bool { StayApart, AreKept };

/// Joins surfaces that share a whole side and run on into each other there, in rows and then the rows, until none fits beside another: none
/// of their points moves by more than the tolerance. What remains has the ways of the first of them, and stands in its place. The others
/// stay as they are. `deviation` (may be null) tells how far any point moved, and `partOf` (the same) for each of those given which one it is
/// in now.
std::vector<ZqOwned<zq_surface>> MS_join_continuing(std::vector<ZqOwned<zq_surface>> surfaces,
                                                    double tolerance,
                                                    JoinedEdges edges = JoinedEdges::StayApart,
                                                    double* deviation = nullptr,
                                                    std::vector<size_t>* partOf = nullptr);
