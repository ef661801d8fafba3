// What hangs together with a surface of the scene.
#pragma once
#include <vector>

#include "scene/places/instance.h"

/// The appearance itself, then the surfaces that are seen and join it along an edge, then those that join them, and so on. Of symmetric
/// ones only those on its own side. None for what is no surface.
std::vector<DagNodeInstance> MO_surfaces_joined_to(const DagNodeInstance& seed, double tolerance);
