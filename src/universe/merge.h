// Scenes become one: a stage joins the current one, a scene that was read from a file joins the one it was read for.
#pragma once

struct VO_Universe;

/// Moves everything from one universe into another. Names are made unique there; layers of the same name become one.
/// False, with the target as it was, when it can't be done.
bool mergeUniverseInto(VO_Universe* source, VO_Universe* target);
