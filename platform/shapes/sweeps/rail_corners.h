// How sections stand along a rail that may have corners: upright to it, and at a corner as a bar is cut there.
#pragma once
#include <array>
#include <functional>
#include <optional>
#include <vector>

#include "nurbs/build.h"
#include "shapes/curves/rail_frames.h"
#include "shapes/sweeps/rail_way.h"

/// Takes coordinates in a frame to their place.
struct SectionFrame {
    qxLinear::Point origin;
    qxLinear::Vector x, y, along;

    qxLinear::Point operator()(const qxLinear::Vector& v) const {
        return origin + x * v.x() + y * v.y() + along * v.z();
    }
};

/// At a corner, points slide along the rail into the plane that halves its angle. That changes nothing where the rail is straight,
/// and they slide back little by little up to the next corner, or to where the straight part ends: at once, the inner side would lie in
/// folds. Where the rail is bent beside a corner, `CornerSections` takes them along the bend.
class RailCorners {
 public:
    /// Which way a section faces at t; at corners there is one on each side.
    using Frames = std::function<RailFrame(double t, nurbs::Side side)>;
    /// `reach`: so far sections reach from the rail. `upright`: places where they don't slide, as that would take a profile from where it
    /// was drawn on a bent rail. Only where the corners beside leave enough room for that reach. `turns`: how frames pass bends. What turns
    /// evenly there also begins to slide so.
    RailCorners(const zq_spline& rail, Frames frames, double reach, const std::vector<double>& upright = {},
                RailWay::Turns turns = RailWay::AsDrawn);

    /// The same curve, with knots that let a surface have its corners.
    const zq_spline& rail() const { return *m_rail; }
    /// It runs smoothly on into its own start.
    bool isEndless() const { return m_isEndless; }

    SectionFrame at(double t) const;
    /// Points of a profile that was drawn there, seen from its contact, in the coordinates of that frame. At a corner it may stand across
    /// either side, or between them: it slides into the plane that halves the angle.
    std::vector<qxLinear::Vector> seenFrom(double t, std::vector<qxLinear::Vector> points) const;
    /// Such points stand at a corner, and across neither of its sides.
    bool standBetween(double t, const std::vector<qxLinear::Vector>& points, double tolerance) const;

    /// Between two corners. A point slides along the rail by so much for each of its coordinates.
    struct Stretch {
        double from, to;
        qxLinear::Vector atStart = {}, atEnd = {};
        qxLinear::Point start = {};  ///< where it is straight, with the way to its end
        qxLinear::Vector way = {};
        bool isEven = false;  ///< sections begin to slide little by little
        static bool isSeen(const qxLinear::Vector& slides) { return slides.length2() > 1e-6; }
        /// At a share of its way, how much of what slides at its start, and at its end, does so there.
        std::array<double, 2> slidAt(double share) const {
            const double rest = 1 - share;
            return isEven ? std::array{rest * rest, share * share} : std::array{rest, share};
        }
        bool isSmooth() const { return !isSeen(atStart) && !isSeen(atEnd); }  ///< but for what nobody sees
    };
    const std::vector<Stretch>& stretches() const { return m_stretches; }
    bool isStraight(const Stretch& stretch) const;
    RailFrame frameAt(const Stretch& stretch, double t) const;

 private:
    const Stretch& stretchAt(double t) const;
    double shareAt(const Stretch& stretch, double t, const qxLinear::Point& at) const;
    static double depthOf(const RailFrame& frame, const std::vector<qxLinear::Vector>& points);
    std::optional<RailFrame> frameInCorner(double t, const std::vector<qxLinear::Vector>& points) const;
    bool hasRoom(const qxLinear::Point& at, const Stretch& before, const Stretch& behind, double reach) const;
    void slideOverSeam(double reach);
    void standUpright(double place, double reach);
    void standUprightAtJoints(double reach);
    void slideEvenly(double reach);

    ZqOwned<zq_spline> m_rail;
    Frames m_frames;
    bool m_isEndless = false;
    std::vector<Stretch> m_stretches;
};
