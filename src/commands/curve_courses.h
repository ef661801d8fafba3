// Where curves on a surface lie, and how far from each other: so one that is drawn anew is known again.
#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "base/linear/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/records.h"
#include "nurbs/surfaces/uv_domain.h"

/// What they are drawn on, which has to stay.
class CurveGround : public nurbs::UvDomain {
 public:
    explicit CurveGround(const zq_surface& surface)
        : UvDomain(surface), m_surface(surface), m_lengths{lengthAlong(0), lengthAlong(1)} {}
    qxLinear::Point at(const double* uv) const { return nurbs::pointAt(m_surface, uv[0], uv[1]); }
    /// By parameters, which are no lengths: round a pipe they may be angles.
    double far(const double* a, const double* b) const {
        const auto between = [&](int c) { return distance(a[c], b[c], c) * m_lengths[c] / size(c); };
        return std::hypot(between(0), between(1));
    }
    /// How far a curve may have moved, and still counts as the same.
    double slack() const { return 0.01 * std::hypot(m_lengths[0], m_lengths[1]); }

 private:
    /// Of the line through the middle.
    double lengthAlong(int c) const {
        constexpr int kSteps = 8;
        double uv[] = {start(0) + size(0) / 2, start(1) + size(1) / 2}, length = 0;
        qxLinear::Point last;
        for (int i = 0; i <= kSteps; ++i) {
            uv[c] = start(c) + size(c) * i / kSteps;
            const qxLinear::Point place = at(uv);
            if (i > 0) length += qxLinear::distance(last, place);
            last = place;
        }
        return length;
    }

    const zq_surface& m_surface;
    const double m_lengths[2];
};

/// Where a curve on a surface lies, whichever way it runs.
class CurveCourse {
 public:
    CurveCourse(const zq_spline& curve, const CurveGround& ground) {
        const double places[] = {curve.start(), std::midpoint(curve.start(), curve.end()), curve.end()};
        for (int i = 0; i < 3; ++i) {
            double uv[4] = {};
            zq_eval_bs_0(places[i], &curve, uv);
            m_parameters[i] = {uv[0], uv[1]};
            m_places[i] = ground.at(uv);
        }
    }
    /// To look for neighbours by. Sheets seldom lie across that direction.
    double alongAslant() const {
        constexpr double kWay[] = {0.48, 0.6, 0.64};
        double sum = 0;
        for (int c = 0; c < 3; ++c) sum += kWay[c] * std::midpoint(m_places[0][c], m_places[2][c]);
        return sum;
    }
    double endsFrom(const CurveCourse& other) const {
        return betweenEnds([&](int i, int j) { return distance(m_places[i], other.m_places[j]); });
    }
    const qxLinear::Point& middle() const { return m_places[1]; }
    qxLinear::Vector way() const { return m_places[2] - m_places[0]; }
    /// Of a ring its middle, also of one that is drawn in two halves.
    qxLinear::Point centre() const {
        const qxLinear::Vector ends = m_places[2] - m_places[0];
        const qxLinear::Point between = m_places[0] + ends / 2;
        return between + (m_places[1] - between) / 2;
    }
    double middleFrom(const CurveCourse& other) const { return distance(middle(), other.middle()); }
    double from(const CurveCourse& other) const { return endsFrom(other) + middleFrom(other); }
    /// Round a pole all is near, and only directions tell the parts of a line apart.
    double fromOnGround(const CurveCourse& other, const CurveGround& ground) const {
        const auto far = [&](int i, int j) {
            return ground.far(m_parameters[i].data(), other.m_parameters[j].data());
        };
        return betweenEnds(far) + far(1, 1);
    }
    CurveCourse moved(const qxLinear::Vector& by) const {
        CurveCourse course = *this;
        for (qxLinear::Point& place : course.m_places) place += by;
        return course;
    }

 private:
    /// Its own and the other's.
    template <class Far>
    static double betweenEnds(const Far& far) {
        return std::min(far(0, 0) + far(2, 2), far(0, 2) + far(2, 0));
    }
    // Of its ends, and of its middle between them
    std::array<qxLinear::Point, 3> m_places;
    std::array<nurbs::UvPoint, 3> m_parameters;
};
