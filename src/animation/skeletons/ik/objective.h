// Where the joints of a group are in a pose, and how far that is from what the handles want.
#pragma once
#include "animation/skeletons/ik/group.h"

class TikPose {
 public:
    explicit TikPose(const TikHandleGroup& group);

    void set(std::span<const double> pose);

    /// Where a joint turns, in the world.
    qxLinear::Point place(int joint) const;
    /// One of its axes there, of length 1.
    qxLinear::Vector axis(int joint, int axis) const;

    /// Adds what a value gains with each of the pose's numbers, when it gains `force` with the joint's place.
    void addGradient(int joint, const qxLinear::Vector& force, std::span<double> gradient) const;
    /// The same for one of its axes.
    void addAxisGradient(int joint, int axis, const qxLinear::Vector& force,
                         std::span<double> gradient) const;

 private:
    struct Link {
        qxLinear::Vector place;          ///< in the space where the joint turns
        qxLinear::Vector turnsAbout[3];  ///< there too; x and y follow the rotations behind them
        qxLinear::AffineMatrix toNext;   ///< from there to where the joint above turns
        qxLinear::AffineMatrix toWorld;
        qxLinear::AffineMatrix own;  ///< from the joint's own space to where it turns
    };
    void carry(int joint, qxLinear::Vector carried, bool isPlace, const qxLinear::Vector& force,
               std::span<double> gradient) const;

    const TikHandleGroup& m_group;
    std::vector<Link> m_links;
};

/// The largest distance between neighbours, or 1 when there is none. Other lengths are measured by it.
double IK_longest_bone(const TikHandleGroup& group);

/// The squares of how far the ends are from their goals, as the handles weigh them, with the gradient.
double IK_objective(const TikHandleGroup& group, TikPose& tried, double unit, std::span<const double> pose,
                    std::span<double> gradient);
