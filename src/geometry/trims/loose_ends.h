// Whether curves on a surface close something together: then each ends where another one does, or on a border.
#pragma once
#include <array>
#include <span>

#include "nurbs/surfaces/uv_domain.h"

using UvEnds = std::array<nurbs::UvPoint, 2>;  ///< where a curve starts and ends
UvEnds MO_uv_ends_of(const zq_spline& uvCurve);

class EndsOnSurface {
 public:
    explicit EndsOnSurface(const zq_surface& surface);

    /// Parameters may be angles one way and lengths the other: both as lengths, as they are in the middle of the surface.
    nurbs::UvPoint inLengths(const nurbs::UvPoint& uv) const {
        return {uv[0] * m_lengths[0], uv[1] * m_lengths[1]};
    }
    /// As long as this step, and leads to its left.
    nurbs::UvPoint aside(const nurbs::UvPoint& step) const {
        return {-step[1] * m_lengths[1] / m_lengths[0], step[0] * m_lengths[0] / m_lengths[1]};
    }
    /// What leads a place, in lengths, round the surface to where it lies nearest to another one. Nothing unless that closes.
    nurbs::UvPoint roundTo(const nurbs::UvPoint& near, const nurbs::UvPoint& place) const;
    /// In lengths, all the way round. 0 where the surface doesn't close.
    double round(int direction) const {
        return m_domain.closes(direction) ? m_domain.size(direction) * m_lengths[direction] : 0;
    }
    double lengthOf(const UvEnds& ends) const { return distance(ends[0], ends[1]); }
    /// Also where it goes round the surface, and over its seam.
    bool isRing(const UvEnds& ends) const { return lengthOf(ends) <= crumb(); }
    /// One of both ends is the other's.
    bool doMeet(const UvEnds& a, const UvEnds& b) const;
    /// The same, but for places of the border: two windows may end there side by side.
    bool doMeetWithin(const UvEnds& a, const UvEnds& b) const;
    /// The end, of these two, is also one of the other curve.
    bool isMet(const nurbs::UvPoint& end, const UvEnds& own, const UvEnds& other) const;
    bool isOnBorder(const nurbs::UvPoint& end) const;
    /// An end of one of these lies on no border, and meets none of the others.
    bool isLoose(std::span<const UvEnds> all, size_t curve, size_t end) const;

 private:
    double distance(const nurbs::UvPoint& a, const nurbs::UvPoint& b) const;
    double crumb() const;
    const nurbs::UvDomain m_domain;
    nurbs::UvPoint m_lengths{};  ///< of a parameter's unit
};
