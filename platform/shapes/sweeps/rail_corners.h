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

/// How far sections reach from their rail.
struct SectionReach {
    double most = 0;  ///< in any direction
    std::vector<qxLinear::Vector> outline =
        {};  ///< what they are made of in the rail's frames, where that is known

    /// How far any of it comes ahead where sections slide by so much for each of their coordinates.
    double ahead(const qxLinear::Vector& slides) const;
};

/// At a corner, points slide along the rail into the plane that halves its angle. That changes nothing where the rail is straight,
/// and they slide back little by little up to the next corner, or to where the straight part ends: at once, the inner side would lie in
/// folds. Where the rail is bent beside a corner, `CornerSections` takes them along the bend.
class RailCorners {
 public:
    /// Which way a section faces at t; at corners there is one on each side.
    using Frames = std::function<RailFrame(double t, nurbs::Side side)>;
    /// `upright`: places where sections don't slide, as that would take a profile from where it was drawn. Only where the corners beside
    /// leave enough room for their reach. `turns`: how frames pass bends. What turns evenly there also begins to slide so.
    RailCorners(const zq_spline& rail, Frames frames, const SectionReach& reach,
                const std::vector<double>& upright = {}, RailWay::Turns turns = RailWay::AsDrawn);

    /// The same curve, with knots that let a surface have its corners.
    const zq_spline& rail() const { return *m_rail; }
    /// It runs smoothly on into its own start.
    bool isEndless() const { return m_isEndless; }
    /// Those that were to be upright, but stand in a corner, or too close to one.
    const std::vector<double>& crowded() const { return m_crowded; }

    SectionFrame at(double t) const;
    bool isCorner(double t) const { return cornerAt(t).has_value(); }
    /// Points of a profile that was drawn there, seen from its contact, in the coordinates of that frame. At a corner it may stand across
    /// either side, or between them: then each point has those of the section that passes through it.
    std::vector<qxLinear::Vector> seenFrom(double t, std::vector<qxLinear::Vector> points) const;
    /// Such points stand at a corner, and across neither of its sides.
    bool standBetween(double t, const std::vector<qxLinear::Vector>& points, double tolerance) const;

    /// Between two corners. A point slides along the rail by so much for each of its coordinates.
    struct Stretch {
        double from, to;
        qxLinear::Vector atStart = {}, atEnd = {};
        qxLinear::Point start = {};  ///< where it is straight, with the way to its end
        qxLinear::Vector way = {};
        double easing = 0;  ///< on this share of the way sections begin to slide little by little
        static bool isSeen(const qxLinear::Vector& slides) { return slides.length2() > 1e-6; }
        /// At a share of its way, how much of what slides at its start, and at its end, does so there.
        std::array<double, 2> slidAt(double share) const { return {eased(1 - share), eased(share)}; }
        bool isSmooth() const { return !isSeen(atStart) && !isSeen(atEnd); }  ///< but for what nobody sees

     private:
        double eased(double share) const {
            return (share < easing ? share * share / easing : 2 * share - easing) / (2 - easing);
        }
    };
    const std::vector<Stretch>& stretches() const { return m_stretches; }
    bool isStraight(const Stretch& stretch) const;
    RailFrame frameAt(const Stretch& stretch, double t) const;

 private:
    const Stretch& stretchAt(double t) const;
    double shareAt(const Stretch& stretch, double t, const qxLinear::Point& at) const;
    qxLinear::Vector slidesAt(const Stretch& stretch, double t, const qxLinear::Point& at) const;
    static double depthOf(const RailFrame& frame, const std::vector<qxLinear::Vector>& points);
    struct CornerSide {
        const Stretch* stretch;
        bool atEnd;  ///< of the stretch
        RailFrame frame;
    };
    std::optional<std::array<CornerSide, 2>> cornerAt(double t) const;
    qxLinear::Vector seenBeside(const CornerSide& side, const qxLinear::Vector& point) const;
    bool hasRoom(const qxLinear::Point& at, const Stretch& before, const Stretch& behind,
                 const SectionReach& reach) const;
    void slideOverSeam(const SectionReach& reach);
    bool standUpright(double place, const SectionReach& reach);
    void standUprightAtJoints(const SectionReach& reach);
    void slideEvenly(const SectionReach& reach);

    ZqOwned<zq_spline> m_rail;
    Frames m_frames;
    bool m_isEndless = false;
    std::vector<Stretch> m_stretches;
    std::vector<double> m_crowded;
};
