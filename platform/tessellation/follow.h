// Polylines that follow curves, whatever the curves are made of.
#pragma once
#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "base/linear/points.h"

namespace qxTess {

class Follower {
 public:
    Follower(double tolerance, std::vector<qxLinear::Point>& points)
        : m_tolerance(kShare * tolerance), m_points(points) {}

    /// Adds the places behind `from` up to `to`, where the curve has no corner in between. `at` tells the point at a parameter;
    /// that at `from` is the last one that there is. A curve of a high degree is looked at in more parts.
    template <class At>
    void follow(const At& at, double from, double to, int degree = 3) {
        const qxLinear::Point start = m_points.back(), end = at(to);
        const qxLinear::Point middle = at(std::midpoint(from, to));
        constexpr double kFinest = 1e-7;
        m_limit2 = std::max(m_tolerance, kFinest * (distance(start, middle) + distance(middle, end)));
        m_limit2 *= m_limit2;
        if (isNear(middle, start, end) && isStraight(at, from, start, to, end) &&
            (degree <= 3 || sixthsAreNear(at, from, start, to, end))) {
            m_points.push_back(end);
            return;
        }
        m_left = kMostParts;
        const int parts = std::max(2, (degree + 1) / 2);
        qxLinear::Point low = start;
        for (int i = 0; i < parts; ++i) {
            const double a = std::lerp(from, to, double(i) / parts),
                         b = std::lerp(from, to, double(i + 1) / parts);
            const qxLinear::Point high = i + 1 == parts ? end : at(b);
            followPart(at, a, low, b, high);
            low = high;
        }
    }

    /// The same in so many parts at least, where it bends at all.
    template <class At>
    void followIn(int parts, const At& at, double from, double to, int degree = 3) {
        if (parts > 1 && !bends(at, from, to)) parts = 1;
        for (int i = 0; i < parts; ++i)
            follow(at, std::lerp(from, to, double(i) / parts), std::lerp(from, to, double(i + 1) / parts),
                   degree);
    }

 private:
    using Point = qxLinear::Point;
    static constexpr double kShare =
        0.85;  ///< of the tolerance: pieces may be furthest off beside the middle
    static constexpr int kMostParts = 20000;  ///< a curve that runs to infinity would take any number

    /// The square of the way from a point to a chord.
    static double apart2(const Point& p, const Point& a, const Point& b) {
        const qxLinear::Vector chord = b - a, away = p - a;
        const double along = dot(away, chord), length2 = chord.length2();
        if (!(along > 0)) return away.length2();
        if (along >= length2) return distance2(p, b);
        return (away - chord * (along / length2)).length2();
    }
    bool isNear(const Point& p, const Point& a, const Point& b) const {
        return !(apart2(p, a, b) > m_limit2);
    }

    /// Beside the middle: an S crosses its chord there. A hairpin begins or ends against its chord.
    template <class At>
    bool isStraight(const At& at, double from, const Point& start, double to, const Point& end) const {
        if (!isNear(at(std::lerp(from, to, 1.0 / 3)), start, end) ||
            !isNear(at(std::lerp(from, to, 2.0 / 3)), start, end))
            return false;
        constexpr double kNextToEnd = 1.0 / 64;
        const qxLinear::Vector chord = end - start;
        return !(dot(at(std::lerp(from, to, kNextToEnd)) - start, chord) < 0) &&
               !(dot(end - at(std::lerp(to, from, kNextToEnd)), chord) < 0);
    }
    /// By more than a line that was meant to be straight.
    template <class At>
    bool bends(const At& at, double from, double to) const {
        constexpr int kPlaces = 5;
        constexpr double kStraight = 1e-4;
        const Point start = m_points.back(), end = at(to);
        for (int i = 1; i < kPlaces; ++i)
            if (apart2(at(std::lerp(from, to, double(i) / kPlaces)), start, end) >
                kStraight * kStraight * distance2(start, end))
                return true;
        return false;
    }
    template <class At>
    bool sixthsAreNear(const At& at, double from, const Point& start, double to, const Point& end) const {
        return isNear(at(std::lerp(from, to, 1.0 / 6)), start, end) &&
               isNear(at(std::lerp(from, to, 5.0 / 6)), start, end);
    }

    /// A piece whose middle lies near the chord, but not near its middle, may turn sharply beside it.
    template <class At>
    bool isOnCourse(const At& at, double from, const Point& start, double to, const Point& end) const {
        constexpr double kEven = 0.1;
        const Point middle = at(std::midpoint(from, to));
        if (!isNear(middle, start, end)) return false;
        const qxLinear::Vector chord = end - start, aside = middle - (start + chord * 0.5);
        return std::abs(dot(aside, chord)) <= kEven * chord.length2() || isStraight(at, from, start, to, end);
    }

    /// As many pieces as the bow asks for. Where the curve bends more than in its middle they fail, and are parts themselves.
    template <class At>
    void followPart(const At& at, double from, const Point& start, double to, const Point& end) {
        constexpr double kMostPieces = 1000, kReserve = 1.2;
        const double bow2 = apart2(at(std::midpoint(from, to)), start, end);
        const double wanted = kReserve * std::sqrt(std::sqrt(bow2 / m_limit2));
        int pieces = wanted > 1 ? static_cast<int>(std::ceil(std::min(wanted, kMostPieces))) : 1;
        if (pieces == 1 && !isStraight(at, from, start, to, end)) pieces = 2;
        if ((m_left -= pieces) < 0) pieces = 1;
        Point low = start;
        double a = from;
        for (int i = 1; i <= pieces; ++i) {
            const double b = i == pieces ? to : std::lerp(from, to, double(i) / pieces);
            const Point high = i == pieces ? end : at(b);
            if (pieces > 1 && !isOnCourse(at, a, low, b, high))
                followPart(at, a, low, b, high);
            else
                m_points.push_back(high);
            low = high, a = b;
        }
    }

    const double m_tolerance;
    double m_limit2 = 0;
    int m_left = 0;  ///< pieces that may still come
    std::vector<Point>& m_points;
};

}  // namespace qxTess
