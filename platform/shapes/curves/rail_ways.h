// The way along a curve by its parameter, and back: smooth to the last digits, so that what is built on it is.
#pragma once
#include <vector>

#include "nurbs/evaluate/evaluate.h"

class RailWays {
 public:
    /// The curve has to be sound and to live as long.
    explicit RailWays(const zq_spline& rail);

    double length() const { return m_stations.back().way; }
    double wayTo(double t) const;
    /// Within the curve.
    double parameterAt(double way) const;

    double shareAt(double t) const { return length() > 0 ? wayTo(t) / length() : 0; }

 private:
    struct Station {
        double t, way, speed;
        bool isEven = false;  ///< up to the next one the curve runs straight on at this speed
    };
    static bool isSteady(const Station& from, const Station& to);
    static double guessBetween(const Station& from, const Station& to, double way);
    /// From there to a place before the next one.
    double behind(const Station& from, double t) const;

    const nurbs::SplineView m_rail;
    std::vector<Station> m_stations;
};
