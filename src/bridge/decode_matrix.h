// The way from the world, in which graph runners work, to the scene's own space.
#pragma once

namespace qxVantor {

struct DecodeMatrix {
    DecodeMatrix();
    double rows[4][4];
};

}  // namespace qxVantor
