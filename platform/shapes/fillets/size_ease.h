// How a ball that grows or shrinks on its way passes over places where a side bends otherwise all at once.
#pragma once
#include <array>
#include <functional>
#include <vector>

#include "shapes/fillets/ball_paths.h"

/// There its centre runs faster or slower all at once, and what it leaves behind would have a crease. So beside such a joint its size
/// gives way a little, until it grows as fast by its centre's way on both sides. And there the section is the circle in which the ball
/// touches what it leaves behind: that leans, as on a cone.
class SizeEase {
 public:
    SizeEase() = default;
    /// `most`: by so much radii give way.
    SizeEase(const BallTask& task, const BallPath& path, const std::vector<double>& joints, double most);

    bool isNeeded() const { return !m_joints.empty(); }
    /// The task's own, eased.
    std::function<double(double share)> law() const;
    /// By how much the ball grows along its centre's way, near joints. Away from them 0: sections there stand across the way.
    double leanAt(double way) const;

 private:
    struct Joint {
        double way = 0;
        double lean = 0;
        /// By so much the radius grows faster before it and slower behind it, in shares of itself.
        double slope = 0;
        double reach = 0;  ///< so far it gives way
        double room = 0;   ///< up to the next joint, or the end
    };
    double wayFrom(const Joint& joint, double way) const;
    void measure(const BallTask& task, const BallPath& path, double most);

    std::vector<Joint> m_joints;
    std::function<double(double share)> m_law;
    std::array<double, 2> m_ends = {};  ///< of the law, on the way
    double m_round = 0;                 ///< of a ring's way, else 0
};

/// The circle in which a ball that grows by so much along its centre's way touches what it leaves behind. False where there is none.
bool MS_leaning_section(const BallContact& contact, double lean, qxLinear::Point* points);
