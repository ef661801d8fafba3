// Scenes that are shown from now on, with those that they show in their turn.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "references/placements.h"

namespace qxDMD {

/// What placements of the data share in the current universe.
std::shared_ptr<RefSource> REF_source_of(std::shared_ptr<RefData> data);
/// Brings along what the file's data show. False for more files than there may be.
bool REF_add_nested(RefFile& file);

/// The scenes that a universe shows as they were: they have changed since their data were made.
std::vector<std::string> REF_changed_scenes(const VO_Universe& universe);
/// Makes their data anew, but for those that somebody shows now: he would lose them. False when there was nothing to make. Not
/// while another scene is being read.
bool REF_renew_data(const std::vector<std::string>& scenes);

}  // namespace qxDMD
