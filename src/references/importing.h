// Scenes that are shown from now on, with those that they show in their turn.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "references/placements.h"

namespace qxDMD {

/// What placements of the data share in the current universe.
std::shared_ptr<RefSource> REF_source_of(std::shared_ptr<RefData> data);
/// The same for data that aren't there.
std::shared_ptr<RefSource> REF_missing_source(const std::string& dataPath, const std::string& scene,
                                              const std::array<uint32_t, 4>& uuid,
                                              const RefLandmarks& landmarks);
/// Brings along what the file's data show. False for more files than there may be.
bool REF_add_nested(RefFile& file);

/// The scenes that a universe doesn't show as they are: they have changed since their data were made, or the data are gone or damaged;
/// with those that show them, whose data tell what they have changed there.
std::vector<std::string> REF_changed_scenes(const VO_Universe& universe);
/// Makes the data of such scenes anew, and of what they show in their turn; but for those that somebody shows now: he would lose
/// them. Not while another scene is being read.
void REF_renew_data(const std::vector<std::string>& scenes);

}  // namespace qxDMD
