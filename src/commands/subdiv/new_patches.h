// Commands that read patches of bodies go on when a cage gets other faces there.
#pragma once

namespace qxDMD {
struct PatchHeirs;
}

/// The patch is about to leave its body, and others take its place. Who reads it as one of several surfaces reads them from then on, and who
/// goes along its sides goes along theirs.
void MO_patch_gives_way(const qxDMD::PatchHeirs& its);
