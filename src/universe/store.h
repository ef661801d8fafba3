// Writing the current universe to a native file.
#pragma once
#include <vector>

struct Dag_node;

/// What operations on active objects work on: the picked nodes, in the order they were picked.
std::vector<Dag_node*>& VO_activeNodes();

enum class StoreScope { All, Active };

/// True when the file was stored. With nothing active there is nothing to store, and the user is told.
bool storeSceneDriver(const char* fileName, StoreScope scope, bool noBake);
