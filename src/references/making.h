// A scene becomes a data file, which others can show.
#pragma once
#include <cstdint>
#include <string>

namespace qxDMD {

struct RefContents;

/// Reads a scene file, or an IGES file, and writes its data file, which is replaced as a whole or not at all. Answers an `hpfStatus`. What
/// the user has hidden in the scene is left out; what lies on hidden layers comes along, hidden.
int32_t makeDataFile(const std::string& scene, const std::string& target);
/// The same where there was one before. An IGES file is read with the options of then, whatever the user has chosen for others since.
/// Where the scene hasn't changed, the file keeps its identifier: who has opened the one before can read on.
int32_t makeDataFileAgain(const std::string& scene, const std::string& target, const RefContents& before);

}  // namespace qxDMD
