// Shells and faces: bringing them into the state that the scene keeps them in.
#pragma once
#include "nurbs/fwd.h"

/// The surface and all edge curves become rational.
void MO_face_make_rational(zq_face* face);
void MO_shell_make_rational(zq_shell* shell);

/// A shell is closed when every edge has its twin.
void MO_shell_fix_null_twin(zq_shell* shell);

/// Deletes the boundaries that are marked for removal; true when there were any.
bool MO_face_remove_marked_loops(zq_face* face);
/// The same for all faces. A face that loses its last boundary goes with it.
void MO_shell_remove_marked_loops(zq_shell* shell);
