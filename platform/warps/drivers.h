// Space that follows moving places, and lies as calmly as it can between them.
#pragma once
#include <memory>
#include <span>
#include <vector>

#include "base/linear.h"

namespace qxWarp {

/// What space does far away from all places: it goes on as it does beside them, or rests from twice their own size on.
enum class FarAway { GoesOn, Rests };

/// Places at rest. What is worked out for one set of goals saves time with the next.
class Drivers {
 public:
    /// Goals are met within the tolerance.
    Drivers(const std::vector<qxLinear::Point>& rest, double tolerance, FarAway farAway = FarAway::GoesOn);
    ~Drivers();
    Drivers(Drivers&&) noexcept;
    Drivers& operator=(Drivers&&) noexcept;

    /// A goal for each place. False for numbers that make no sense, and where goals contradict each other: places that lie
    /// together are to go apart.
    bool setGoals(std::span<const qxLinear::Point> goals);

    /// Calls may run side by side.
    void move(std::span<qxLinear::Point> points) const;
    /// By how much space is stretched or squeezed there, as a share of its length: 0 where it only turns.
    double strainAt(const qxLinear::Point& point) const;

    /// How many places say what the others follow from.
    int used() const;

 private:
    struct Data;
    std::unique_ptr<Data> m_data;
};

/// The turn and shift that bring places nearest to their goals.
qxLinear::AffineMatrix nearestRigid(std::span<const qxLinear::Point> rest,
                                    std::span<const qxLinear::Point> goals);

}  // namespace qxWarp
