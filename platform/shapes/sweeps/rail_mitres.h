// How high sections stand between two rails that turn their corners together: as a bar is cut there, whichever rail lies higher.
#pragma once
#include <algorithm>
#include <array>
#include <span>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/sweeps/rail_pairs.h"
#include "shapes/sweeps/rail_way.h"

/// On each side of a corner, a section's height stands upright to the way and to what leads from rail to rail. Both meet once they slide
/// along their ways, into the plane that halves the corner. Away from it they slide back little by little, and stand upright where a
/// profile was drawn and where a straight part ends.
///
/// Between round corners sections may lean as well, as in a frame with equal radii. Heights turn with the rails there, and stay as high as they
/// were drawn. They lean along with the sections where one rail has a sharp corner, or the bend no room.
class RailMitres {
 public:
    /// What a profile keeps. Its shape: heights grow with the distance between the rails. That is counted across their way, however far
    /// sections lean beside a corner. Its size: it turns, and is as wide as it was.
    enum class Profile { Shape, Height, Size };

    /// `profiles`: where these were drawn on the first rail. `heights`: the lowest one and the highest. The rails, their ways and partners
    /// have to live as long.
    RailMitres(const zq_spline& first, const zq_spline& second, std::span<const RailWay> ways,
               const RailPairs& partners, const std::vector<double>& profiles,
               const std::array<double, 2>& heights, Profile keeps);

    /// Both rails have corners, and all sharp ones in the same sections, or end where they had one.
    bool areThere() const { return !m_stretches.empty(); }
    /// Where sections don't stand across a round corner, heights that turn with it may begin and end to do so all at once.
    bool leaveCreases() const;

 private:
    /// Of a sharp corner both places are the same.
    struct Corner {
        RailPair from, to;
        std::array<qxLinear::Vector, 2> across;  ///< from rail to rail, before and behind it
        qxLinear::Vector before[2], behind[2];   ///< ways of both rails
        qxLinear::Vector axis = {};              ///< that a round one turns about
        double turning = 0;                      ///< how much heights turn in a round one. The rest leans

        bool isRound() const { return to.first > from.first; }
    };
    /// Between two corners.
    struct Stretch {
        RailPair from, to;
        int corners[2];       ///< at its ends; -1 for none
        RailPair upright[2];  ///< next to these, from where on heights don't slide
    };

 public:
    /// What stays the same for all of a section.
    struct Place {
        const Corner* round;     ///< that it lies in
        const Stretch* stretch;  ///< or else this
        double shares[2];  ///< that the stretch's corners have in it, or how far ahead it is in the round one
        qxLinear::Vector span, across, ways[2];
        bool slides = true;  ///< heights do, along the way

        /// As profiles are drawn beside a corner. What slides there takes them along.
        void standUpright() {
            constexpr double kInCorner = 1 - 1e-6;
            slides = round || std::max(shares[0], shares[1]) >= kInCorner;
        }
    };
    /// `x`: of length 1, from rail to rail.
    Place placeAt(double t, double second, const qxLinear::Vector& x, double width) const;
    /// Where a height of 1 leads, for what lies at this share of the way from the first rail to the second.
    qxLinear::Vector heightAt(const Place& place, double across) const;
    /// How far the rails are apart, seen along their way. Where they aren't as far on both sides of a corner, it changes little by little.
    double widthAt(const Place& place) const;

 private:
    struct Lean {
        double along = 0;       ///< the way
        qxLinear::Vector rest;  ///< what both sides differ by then
    };
    qxLinear::Vector wayOn(int rail, double t, nurbs::Side side) const;
    qxLinear::Vector upright(const qxLinear::Vector& across, const qxLinear::Vector (&ways)[2],
                             double share) const;
    Corner cornerOf(const RailPair& from, const RailPair& to) const;
    bool mayLean(const Corner& round) const;
    double turningIn(const Corner& round) const;
    bool findCorners();
    bool endsInMitre(const RailPair& end) const;
    std::vector<RailPair> uprightPlaces(const std::vector<double>& profiles) const;
    double slideAt(const Corner& round, bool isBehind, double across) const;
    Lean leanAt(int corner, bool isBehind, double across) const;
    /// From 0 where it begins to 1 where it ends, slowly at both.
    double aheadIn(const Corner& round, const RailPair& at) const;
    /// `here`: from rail to rail, so far ahead in the round corner.
    qxLinear::Vector leaningHeight(const Corner& round, const qxLinear::Vector& here, double ahead,
                                   double across) const;
    qxLinear::Vector turnedHeight(const Corner& round, const Place& place, double across) const;

    const zq_spline &m_first, &m_second;
    const std::span<const RailWay> m_ways;
    const RailPairs& m_partners;
    const std::array<double, 2> m_heights;
    const Profile m_keeps;
    std::vector<Corner> m_corners;
    std::vector<Stretch> m_stretches;
};
