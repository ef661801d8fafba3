// Folders of layers. They have no pictures, and lie where their layers do; an empty one lies on top of the folder around it.
#pragma once
#include "paint/layers.h"

/// Empty, and in no other. Its handle.
PntHandle PNT_add_folder(LayerStack& stack, std::string name);
PaintFolder* PNT_find_folder(LayerStack& stack, const PntHandle& handle);
/// Takes a layer, or a folder with all that lies in it, to the top of a folder; with the invalid handle to the top of the painting. False
/// where one of them isn't there, and for a folder that would lie in itself.
bool PNT_put_into(LayerStack& stack, const PntHandle& item, const PntHandle& folder);
