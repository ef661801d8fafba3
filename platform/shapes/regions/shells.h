// Shells and faces: bringing them into the state that the scene keeps them in.
#pragma once
#include "nurbs/fwd.h"

/// The surface and all edge curves become rational.
void MO_face_make_rational(zq_face* face);
void MO_shell_make_rational(zq_shell* shell);

/// A shell is closed when every edge has its twin.
void MO_shell_fix_null_twin(zq_shell* shell);

/// Turns all normals round, in the surfaces themselves.
void MO_shell_flip_normals(zq_shell* shell);

/// The face lies on a single face of the shell, as far as ten points or more inside of it can tell. False for a face too narrow
/// to find them.
bool MO_face_lies_on_shell(const zq_shell* shell, const zq_face* face);

/// Cuts the surface down to the part of its parameters that the face's boundaries take up.
void MS_shrink_to_trim_box(zq_surface* surface, const zq_face* face);

/// Deletes the boundaries that are marked for removal; true when there were any.
bool MO_face_remove_marked_loops(zq_face* face);
/// The same for all faces. A face that loses its last boundary goes with it.
void MO_shell_remove_marked_loops(zq_shell* shell);
