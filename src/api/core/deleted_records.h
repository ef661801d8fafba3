// Wrappers of deleted records turn invalid: the interface's hooks on every kind of record that a wrapper can stand for.
#pragma once

void installDeletionHooks();
void removeDeletionHooks();
