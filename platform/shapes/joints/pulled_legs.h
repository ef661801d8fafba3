// Legs that users pull beside a joint.
#pragma once
#include <span>

#include "shapes/joints/joined_rows.h"

/// What users have done to the legs of a joined shape, one by one. Nothing where they haven't pulled any.
struct PulledLegs {
    /// Each leg where it was seen when they began to pull it, leaning as others were pulled by then
    ZqOwned<zq_surface> begun;
    ZqOwned<zq_surface> before;  ///< the shape until then
    ZqOwned<zq_surface> put;     ///< with each leg that they have pulled where they have put it
    /// As far as they have pulled it, though the joint has let it go only a part of the way
    ZqOwned<zq_surface> summed;
};

/// `now` is a `joined` shape of which users have pulled some legs, or a whole row alike. These come to lie as near to where they were put
/// as the joints let them, and the others of their rows follow. That depends on nothing but where they are: so what is put back takes the
/// others back with it, in however many steps. Rows that were drawn anew stay as they are, and so does what others have joined before:
/// `elders`. Where the joints are met as it is, `isMet`, nobody has to follow. All shapes lie where the joints do. False where no leg was
/// pulled.
bool followPulledLegs(zq_surface& now, const zq_surface& joined, PulledLegs& legs,
                      std::span<const JointTask> tasks, const JointDeviation& tolerances,
                      std::span<const JoinedRows> elders, bool isMet);

/// Whether the legs of two shapes lie alike beside their edges.
bool haveSameLegs(const zq_surface& a, const zq_surface& b, std::span<const JoinedRows> joints,
                  double tolerance);
