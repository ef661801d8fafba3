#pragma once
#include <string>

/// Each program has its own. They are what it begins from when a run finds nothing learnt before.
void writeSeeds(const std::string& folder);
