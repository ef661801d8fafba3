// A scene that was read from a file stands alone at first. Here it is prepared and joins the universe it was read for.
#pragma once
#include <string>

class hearthPacketFile;
struct VO_Universe;

/// Merges a scene that a file has given into the target and frees what is left of it. Null: the read failed, and only the
/// closing steps run. A model gives the target its name when the options want a stage for each file. What went wrong is
/// reported, and stands in the file's status.
void retrieveAndMerge(hearthPacketFile& file, VO_Universe* read, VO_Universe* target,
                      const std::string& sceneName);

/// Moves everything from one universe into another. Names are made unique there; layers of the same name become one.
/// False, with the target as it was, when it can't be done.
bool mergeUniverseInto(VO_Universe* source, VO_Universe* target);
