// Wrappers of deleted records turn invalid: the interface's hooks on every kind of record that a wrapper can stand for.
#pragma once

void installDeletionHooks();
void removeDeletionHooks();
namespace api {
/// A program has a wrapper of it.
bool isWrapped(const void* record);
}  // namespace api
/// Programs hear of a deletion while their wrappers still tell them what goes. Call it when they begin to listen to the event.
void invalidateBehindPrograms(int event);
