// Frames along a curve that turn about it as little as they can: what a section is led by, and what bends along.
#pragma once
#include <vector>

#include "base/linear/points.h"
#include "nurbs/evaluate/evaluate.h"

struct RailFrame {
    qxLinear::Point origin;
    qxLinear::Vector along, x, y;  ///< at right angles, of length 1, right-handed
};

class RailFrames {
 public:
    /// The rail has to be sound and to live as long. Where it is closed, the frame comes back as it started: what it would be
    /// turned by is spread over the way along it. Where it turns right back, the frame doesn't, and runs backwards from there.
    explicit RailFrames(const zq_spline& rail);

    /// Nothing depends on where the rail has its knots. At a corner it is the frame behind it, or the one before.
    RailFrame at(double t, nurbs::Side side = nurbs::Side::Right) const;
    double wayTo(double t) const;  ///< along the rail, in space

    double length() const { return m_stations.back().way; }

 private:
    struct Station {
        double t = 0, way = 0;
        RailFrame frame;  ///< as it is carried along, before a closed rail turns it
    };
    const Station& stationBefore(double t, nurbs::Side side) const;
    RailFrame carried(const RailFrame& from, double t, nurbs::Side side) const;

    const nurbs::SplineView m_rail;
    std::vector<Station> m_stations;
    double m_turn = 0;  ///< over the whole way
};
