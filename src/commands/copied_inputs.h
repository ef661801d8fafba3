// Appearances of nodes that become nodes of their own.
#pragma once

struct CopiedPlaces;

/// Who reads what was picked there goes over to the copies, with the same places on them. Who has drawn on what was copied ends: both have
/// what he made, and he would move that on the originals.
void MO_cmd_go_over_to_copies(const CopiedPlaces& copied);
