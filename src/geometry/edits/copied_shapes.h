// Copies that keep up with their original.
#pragma once

struct Dag_node;

/// One that knows what it has from its original. It lies in no scene yet.
Dag_node* MO_copy_to_follow(Dag_node* original);
/// Gives a copy the shapes, curves on surface and trims that the original has by now, all the way down, undoably; those that are the same
/// stay, and so does what others have drawn on the copy and cut off it. The copy's own transform and looks are its own. False where it is
/// made otherwise than the original, which changes nothing or a part: a new copy has to take its place.
bool MO_copy_follow(const Dag_node* original, Dag_node* copy);
