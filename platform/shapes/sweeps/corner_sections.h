// Sections along a rail with corners, beside which it may be bent: there they stay in the shape that they sweep, up to where both sides
// of the corner meet.
#pragma once
#include <Eigen/Core>
#include <functional>
#include <optional>
#include <vector>

#include "shapes/curves/rail_ways.h"
#include "shapes/sweeps/place_on_section.h"
#include "shapes/sweeps/rail_corners.h"

class CornerSections {
 public:
    /// A section's control points, in the coordinates of the frame at t.
    using PointsAt = std::function<std::vector<qxLinear::Vector>(double t)>;
    /// `tolerance`: how far the surface may be off. Sections get the knots that this takes, but none for a tolerance of 0. `isHeld`:
    /// something else tells where sections are, so they can't follow a bend. What is given has to live as long.
    CornerSections(const RailCorners& corners, const zq_spline& profile, PointsAt pointsAt, double tolerance,
                   bool isHeld = false);

    /// What all sections have in common: the profile, with more knots where it needs them.
    const zq_spline& section() const { return *m_section; }
    /// The same curve, of a degree that sections can slide along.
    const zq_spline& rail() const { return *m_rail; }
    /// Writes a section's control points.
    void at(double t, double* out, const qxLinear::Vector& move = {}) const;
    /// Corners take points out of the shape that they sweep, so far that it is seen. On panels, rails leave the plane of every corner a
    /// little.
    bool isOff(double tolerance) const;

 private:
    /// How the rail goes on beyond an end: bent and turned as it was there, by length.
    struct Ahead {
        double way = 0;  ///< of the end, along the rail
        RailFrame frame;
        qxLinear::Vector bend, turn;
        RailFrame at(double by) const;
    };
    /// Between two corners.
    struct Stretch {
        bool isBent = false;     ///< points can't slide straight on at one of its corners
        bool goesRound[2] = {};  ///< at its start and its end, points may move along the section
        Ahead ahead[2];          ///< before its start, and behind its end
        std::vector<qxLinear::Vector> points[2];
    };
    /// Until both sides of a corner meet, each going on in its own way. Where the rail also leaves its plane they pass each other: then
    /// points of a smooth section move along that as well, to where one side cuts the other. Others move half the way over.
    struct Slide {
        double by = 0;          ///< along the rail
        double round = 0;       ///< along the section, by its parameter
        qxLinear::Vector over;  ///< in the frame's coordinates
    };
    /// Where a section is known.
    struct Place {
        double u;
        PlaceOnSection onProfile;
        std::vector<Slide> slides;  ///< two for each stretch: into its start, and into its end
    };
    /// A part of the rail, along which its parameter is a cubic of the way.
    struct Part {
        double way, length, t, range;
        double slopes[2];
    };

    void findBends();
    bool slidesOverSeam() const;
    double offStraightOn() const;
    bool measure();
    Ahead aheadOf(size_t stretch, bool atEnd) const;
    bool goStraightOn();
    double parameterAt(double way) const;
    RailFrame frameOn(size_t stretch, double way) const;
    const qxLinear::Vector& slidesOf(size_t stretch, bool atEnd) const;
    size_t beside(size_t stretch, bool atEnd) const;
    std::optional<Slide> slideInto(size_t stretch, bool atEnd, double u) const;
    bool slideRound(size_t stretch, bool atEnd, double u, double (&ways)[2], double& round) const;
    qxLinear::Vector pointOn(const std::vector<qxLinear::Vector>& points, double u) const;

    bool fitSection(double tolerance);
    std::optional<Place> placeAt(double u);
    bool choosePlaces();
    bool stayInOrder();
    double mostOff();
    void refine();
    double shareAt(size_t stretch, double way) const;
    RailFrame frameOf(const Place& place, size_t stretch, double way) const;
    qxLinear::Point pointOf(const Place& place, size_t stretch, double way,
                            const std::vector<qxLinear::Vector>& points) const;
    Eigen::MatrixX3d controlsAt(size_t stretch, double t, const std::vector<qxLinear::Vector>& points) const;

    const RailCorners& m_corners;
    const PointsAt m_pointsAt;
    const zq_spline& m_profile;
    const bool m_isRing;
    double m_off = 0;
    ZqOwned<zq_spline> m_section, m_rail;

    // Where there is a bend beside a corner
    std::optional<RailWays> m_ways;
    std::vector<Part> m_parts;
    std::vector<Stretch> m_stretches;
    size_t m_missed = 0;  ///< the corner where a point met nothing: twice its stretch, and 1 for its end
    std::vector<Place> m_places;  ///< as many as control points; none where all slide straight on
    Eigen::MatrixXd m_controls;   ///< from the points at those places
};
