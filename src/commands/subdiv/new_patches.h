// Commands that read patches of bodies go on when a cage gets other faces there.
#pragma once
#include <span>

struct Dag_node;
namespace qxDMD {
struct PatchHeirs;
}

/// The patch is about to leave its body, and others take its place. Who reads it as one of several surfaces reads them from then on, and
/// who goes along its sides goes along theirs.
void MO_patch_gives_way(const qxDMD::PatchHeirs& its);

/// Others go along edges or curves that were drawn on the patch, as round a window, and would end with it. Flanges and walls go on while
/// they have an edge on a patch that stays.
bool MO_is_followed_on_patch(const Dag_node* patch, std::span<const Dag_node* const> leaving);
/// The patch has left its body, and is still there: what was drawn on it is drawn on the others now, and those go over to that.
void MO_draw_beside_patch(const Dag_node* patch);
