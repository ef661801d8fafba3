// In which directions the sections of a blend leave the two lines between which it closes the gap.
#pragma once
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "shapes/curves/value_law.h"
#include "shapes/joints/joints.h"

struct BlendOptions;

/// Where one of the lines bends otherwise all at once, as shares of the blend.
std::vector<double> MS_leaps_along(std::span<const Joint* const> lines, const BlendOptions& options);

/// What is added to a value so that it runs on where it would change at another speed all at once: 0 in all of these places, and at the
/// ends of what is no ring.
struct Easing {
    struct Stop {
        double share, before = 0, behind = 0;  ///< how fast it changes on both sides
    };
    std::vector<Stop> stops;
    bool isRing = false;

    Easing() = default;
    Easing(const std::vector<double>& leaps, bool isRing);
    double at(double share) const;
};

class BlendWays {
 public:
    /// All of them have to live as long.
    BlendWays(const Joint& first, const Joint& second, const BlendOptions& options, bool isRing);

    using Grounds = std::array<JointGround, 2>;
    /// What a section lies on at its ends, by its share of the lines.
    std::optional<Grounds> groundsAt(double share) const;
    /// In the side's tangent plane, of length 1.
    std::optional<qxLinear::Vector> from(int side, double share, const Grounds& grounds) const;
    /// The same without leads.
    std::optional<qxLinear::Vector> plainWay(int side, const Grounds& grounds) const;

 private:
    bool hasTangent(int side) const;
    qxLinear::Vector rightOf(int side, double at, const JointGround& ground) const;
    void chooseSide(int side);
    double leanNeeded(int side) const;
    void followLeads(int side);
    void easeLeaps(int side, const std::vector<double>& leaps, bool isRing);
    struct Turning {
        qxLinear::Vector along;  ///< the line, of length 1
        double speed, turn;      ///< of the line, and how much the ways off it turn by its length
    };
    std::optional<Turning> turningBeside(int side, double share, int direction) const;

    /// How far sections turn about a side's normal, up to a corner or the end.
    struct Stretch {
        double end;
        MO_ValueLaw turn;
    };
    const Joint* const m_joints[2];
    const BlendOptions& m_options;
    double m_sides[2] = {0, 0};  ///< of a line inside a face: 1 to the right of it, -1 to the left
    /// How much of the way over to the other line sections turn at once: 0 for those that leave straight ahead.
    double m_leans[2];
    std::vector<Stretch> m_turns[2];
    Easing m_easings[2];  ///< of how far they turn
};
