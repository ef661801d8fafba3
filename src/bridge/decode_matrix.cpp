#include "bridge/decode_matrix.h"

#include "scene/places/construction_plane.h"
#include "scene/places/world_matrices.h"
#include "universe/universe.h"

namespace qxVantor {

DecodeMatrix::DecodeMatrix() {
    MO_get_inverse_global_matrix(MO_cplane_is_active() ? VO_getWorld() : nullptr, rows, true);
}

}  // namespace qxVantor
