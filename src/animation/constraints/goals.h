// What constraints ask of their node.
#pragma once
#include <optional>
#include <unordered_map>
#include <vector>

#include "animation/constraints/constraints.h"
#include "base/linear/matrix.h"
#include "scene/places/local_axes.h"

/// Looks at the destination anew. Where there is none, or no such place on it, the goal stays.
void CN_constraint_apply(MO_constraint_s& constraint);
/// The parameters of a place on the destination are new ones.
void CN_hold_place(MO_constraint_s& constraint);
/// The shape has changed: the place has other parameters where it got such.
void CN_follow_shape(MO_constraint_s& constraint);

/// Places and axes, each times its weight.
struct CN_Wishes {
    qxLinear::Vector place, axes[3];
    double placeWeight = 0, axesWeight = 0;
    size_t aims = 0;                    ///< how many depend on where the node is
    std::optional<MO_AimAxes> aimAxes;  ///< where nobody wants others
    CN_Wishes& operator+=(const CN_Wishes& other);
};

/// All that the constraints of a node want. Where there are very many, a change of one costs no look at the others. The sum follows
/// from what is there, to the last bit, and not from what was there before.
class CN_WishSum {
 public:
    /// The owner's list, which has to outlive this.
    explicit CN_WishSum(const CN_Constraints& constraints) : m_constraints(constraints) {}

    /// One of this number has come, gone or changed.
    void changed(int32_t number);
    /// The node is at another place, and aims lead elsewhere from there.
    void nodeMoved();
    CN_Wishes get() const;

 private:
    using Level = std::unordered_map<uint64_t, CN_Wishes>;
    CN_Wishes sumOf(size_t level, uint64_t group) const;

    const CN_Constraints& m_constraints;
    std::vector<Level>
        m_levels;  ///< sums of sixteen numbers each, then of sixteen such sums. Few constraints need none
};

/// The place that point constraints agree on. None without any that counts.
std::optional<qxLinear::Point> CN_point_goal(const CN_Wishes& wishes);
/// The frame that orientation and aim constraints agree on.
std::optional<qxLinear::AffineMatrix> CN_orientation_goal(const CN_Wishes& wishes);
/// The frame of a node that points at its destination, as far upright as that allows.
std::optional<qxLinear::AffineMatrix> CN_aim_frame(const MO_constraint_s& constraint);
