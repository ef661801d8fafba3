// A scene becomes a data file, which others can show.
#pragma once
#include <cstdint>
#include <string>

namespace qxDMD {

/// Reads a scene file, or an IGES file, and writes its data file, which is replaced as a whole or not at all. Answers an `hpfStatus`. What the user
/// has hidden in the scene is left out; what lies on hidden layers comes along, hidden.
int32_t makeDataFile(const std::string& scene, const std::string& target);

}  // namespace qxDMD
