// Writing the current universe to a native file.
#pragma once

enum class StoreScope { All, Active };  ///< active objects are the picked ones

/// True when the file was stored. With nothing active there is nothing to store, and the user is told.
bool storeSceneDriver(const char* fileName, StoreScope scope, bool noBake);
