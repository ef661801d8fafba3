// The cage that a shape of the interface stands for.
#pragma once
#include "modelling/cage.h"

namespace qxVantor {

struct BodyCage {
    qxDGD::SubdivControlCage cage;
};

}  // namespace qxVantor
