// Scenes as IGES files.
#pragma once
#include <string>

#include "files/scenes/store.h"

/// Writes the current scene, or what is picked in it, and answers whether there is a new file. What it can't hold is left out,
/// and the user is told. The name gets the extension of the preset in use, unless it has one that such files go by.
bool igesExportMain(const std::string& fileName, StoreScope scope);
