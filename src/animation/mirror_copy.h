// Mirror copies: a branch made once more as its mirror image, like a car's right door from the left one. All of it is
// reflected: shapes, places and pivots, what animates them, joints with their handles, and what constraints lead to.
#pragma once
#include <cstdint>

struct Dag_node;

/// The plane through the origin of the scene or, while one is active, of the construction plane.
enum class MO_MirrorPlane : uint32_t { YZ = 0, XZ = 1, XY = 2 };

/// What becomes of the parameters of surfaces. They show the reflected side in any case.
enum class MO_MirrorSurfaces : uint32_t { Keep = 0, ReverseU = 1, ReverseV = 2, Swap = 3 };

struct MO_MirrorRequest {
    MO_MirrorPlane plane = MO_MirrorPlane::YZ;
    MO_MirrorSurfaces surfaces = MO_MirrorSurfaces::Keep;
    Dag_node* source = nullptr;
    Dag_node* copy = nullptr;  ///< the new branch, beside its source
};

/// Nodes outside of the branch that constraints in it lead to get mirror copies of their own. False without a source, for a
/// request that has its copy, and for what can't be copied. Undoable.
bool MO_mirror_copy(MO_MirrorRequest& request);

/// Brings a copy that was made so up to date: its nodes stay, and become the mirror images of what their originals are by now. So do those
/// outside of the branch that it follows. Looks and layers are the copy's own. False, with nothing changed, where one of both has nodes that
/// the other hasn't. Undoable.
bool MO_mirror_refresh(const MO_MirrorRequest& request);
