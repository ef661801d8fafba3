// Scenes that are shown from now on, with those that they show in their turn.
#pragma once
#include <memory>

#include "references/placements.h"

namespace qxDMD {

/// What placements of the data share in the current universe.
std::shared_ptr<RefSource> REF_source_of(std::shared_ptr<RefData> data);
/// Brings along what the file's data show. False for more files than there may be.
bool REF_add_nested(RefFile& file);

}  // namespace qxDMD
