// Bent panels on which outlines lie.
#pragma once
#include <array>
#include <optional>
#include <span>

#include "base/linear/points.h"

namespace curvenet {

/// A ball, a cylinder or what bends like these.
class Panel {
 public:
    struct Corner {
        qxLinear::Point at;
        qxLinear::Vector up;
    };
    /// As a side of an outline and its corners tell.
    Panel(std::span<const qxLinear::Point> side, const std::array<Corner, 2>& corners);
    /// As two outlines tell that lie at different heights over it. `up`: about how it lies.
    Panel(std::span<const qxLinear::Point> below, std::span<const qxLinear::Point> above,
          const qxLinear::Vector& up);

    /// The same panel, but what stands on it does so upright in space, not square to it.
    Panel standing(const qxLinear::Vector& upright) const;

    qxLinear::Vector upAt(const qxLinear::Point& place) const;
    /// Out of the panel once it is laid flat.
    qxLinear::Vector up() const;
    /// The same place there: as high, above what is seen below it.
    std::optional<qxLinear::Point> laidFlat(const qxLinear::Point& place) const;
    /// And back. Neither has a place where the panel doesn't reach so far.
    std::optional<qxLinear::Point> laidOn(const qxLinear::Point& place) const;
    /// By how much what told of it leaves it at most, as a share of its size.
    double off() const { return m_off; }

 private:
    struct Told;
    void fit(const Told& told);
    qxLinear::Vector turnAlong(const qxLinear::Vector& way) const;
    qxLinear::Vector acrossAt(const qxLinear::Vector& foot) const;
    /// How high a place is over it, that way. Not a number where the panel doesn't reach so far.
    double heightOf(const qxLinear::Vector& place, const qxLinear::Vector& across) const;

    qxLinear::Vector m_middle;
    std::array<qxLinear::Vector, 3> m_turns;  ///< of its normal, with each coordinate
    qxLinear::Vector m_up;                    ///< at the middle
    std::optional<qxLinear::Vector> m_upright;
    double m_off = 0;
};

/// Across two outlines, one of which lies above the other. On a bent panel these lean apart.
struct Upside {
    qxLinear::Vector below, above;
};

/// A way over a panel, from one outline to the other. Where that is bent, what stands upright on it leans apart, and its ground bows. Places are
/// seen from where it begins.
class OverPanel {
 public:
    OverPanel(const Upside& upside, const qxLinear::Vector& way);

    /// The mean of both ends.
    const qxLinear::Vector& up() const { return m_up; }
    const Upside& upside() const { return m_upside; }
    bool isBent() const;
    double height() const { return m_height; }
    /// What is left of the way without its height.
    const qxLinear::Vector& level() const { return m_level; }
    qxLinear::Vector placeOver(const qxLinear::Vector& level, double height) const;
    /// The same place over a flat panel.
    qxLinear::Vector flattened(const qxLinear::Vector& place) const;

 private:
    double shareOf(const qxLinear::Vector& level) const;
    double groundAt(const qxLinear::Vector& level) const;
    qxLinear::Vector leanAt(const qxLinear::Vector& level, double height) const;

    Upside m_upside;
    qxLinear::Vector m_up, m_turn;
    double m_height;
    qxLinear::Vector m_level;
};

}  // namespace curvenet
