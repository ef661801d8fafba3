// Which grounds of a row look to the other side than their neighbours.
#pragma once
#include "shapes/joints/joints.h"

/// The row runs from the end of the one to the start of the other. Where they meet at an edge, it leaves each through the other: that tells
/// at any angle. Else their normals do.
bool liesBehind(const Joint& before, const Joint& after);
