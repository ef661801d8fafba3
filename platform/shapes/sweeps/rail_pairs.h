// Which places of two rails belong to one section.
#pragma once
#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "shapes/curves/bends.h"
#include "shapes/curves/rail_ways.h"
#include "shapes/curves/value_law.h"
#include "shapes/sweeps/facing_corners.h"
#include "shapes/sweeps/facing_rounds.h"
#include "shapes/sweeps/followed_root.h"
#include "shapes/sweeps/paired_ways.h"
#include "shapes/sweeps/rail_way.h"
#include "shapes/sweeps/sweep.h"

class RailPairs {
 public:
    /// The pairs ascend on both rails, which have to live as long. Sections through the places between them lean as these do. `staysUpright`:
    /// what a direction leads doesn't turn round corners with both. `isEven`: it makes no difference to that which rail is the first.
    RailPairs(const zq_spline& first, const zq_spline& second, std::vector<RailPair> pairs,
              const SweepOptions& options, const zq_spline* spine, bool staysUpright = false,
              bool isEven = false);
    RailPairs(const RailPairs&) = delete;

    /// What tells in the end which places belong together.
    SweepMode mode() const { return m_mode; }
    /// The second rail's parameter for one of the first.
    double secondAt(double t) const;
    /// The other way round. Nothing for places without a partner.
    std::optional<double> firstAt(double second) const;
    /// How far a section is on the way from one to another one, along both rails.
    double shareBetween(const RailPair& from, const RailPair& to, const RailPair& at) const;
    /// The part of the first rail that has partners. Nothing where they don't go together.
    struct Stretch {
        double from, to;
    };
    std::optional<Stretch> stretch() const { return m_stretch; }
    /// Where a line becomes an arc, sections pass the second rail at another speed all at once.
    bool goByBends() const { return (isLed() || !m_bends.empty()) && !m_isEased; }
    /// Whether they stand across both rails there, and these run alike: then a flat section has no crease on its way, whatever its speed.
    /// Heights may let it lean between round corners (rail_mitres.h).
    bool areAcrossAtBends(bool mayLean) const;
    /// Round corners that belong together, but for those that end in a sharp one.
    const std::vector<FacingRounds>& rounds() const { return m_rounds; }
    /// The sharp ones. Nothing where a rail has one alone.
    std::optional<std::vector<RailPair>> sharedCorners() const;
    /// Others pass there at an even speed.
    void easeBends();

 private:
    void pairByWays();
    void addEnds(std::vector<RailPair>& pairs) const;
    void addRounds(std::vector<RailPair>& pairs);
    void buildLaws(std::vector<RailPair> pairs);
    double pairedWith(double way) const;
    bool beginInCorners() const;
    static void goRound(std::vector<RailPair>& pairs);
    void followLead();
    std::vector<RailPair> followedPairs() const;
    bool agreesWithOther() const;
    bool standBetween();
    bool isAcross(const RailPair& pair, double most) const;
    bool areAcross(double most) const;
    void standAcrossOffset();
    bool isLed() const { return m_isOffset || m_mode == SweepMode::Direction || m_mode == SweepMode::Spine; }
    qxLinear::Vector leadAt(double t, const qxLinear::Point& at) const;
    std::optional<double> leanOf(const RailPair& pair) const;
    std::array<double, 2> offAt(const qxLinear::Point& from, const qxLinear::Vector& lead, double lean,
                                double second) const;
    double slopeAt(const RailPair& pair) const;
    std::optional<double> solve(double t, double guess) const;
    /// Beside a bend, on one side of it, where they pass both rails at another rate than further on.
    struct Easing {
        double from, to;  ///< ways along the first rail
        double second;    ///< the way along the second one that belongs to that
        double sooner;    ///< from -1 to 1: 0 at the same rate, 1 where the first rail would stand still
        double at(double way) const;
    };
    double plainSecondAt(double t) const;
    std::vector<CurveBend> bendsOf(const zq_spline& rail) const;

    const zq_spline &m_first, &m_second;
    SweepMode m_mode;
    const RailWays m_ways[2];
    const qxLinear::Vector m_direction;
    const zq_spline& m_leader;  ///< the spine, or the first rail
    std::optional<RailWay> m_lead;
    const RailPair m_known;          ///< where the first profile meets both
    std::vector<RailPair> m_given;   ///< with the ends, where these belong together
    std::vector<PairedWays> m_laws;  ///< from corner to corner; or by parameters
    MO_ValueLaw m_leans;             ///< where sections are led by something: by the first rail's way
    std::vector<double> m_bends;     ///< of the first rail, among its pairs
    std::vector<FacingRounds> m_rounds;
    bool m_isEased = false;
    std::vector<Easing> m_easings;
    bool m_isOffset = false;  ///< the second rail is one of the first, which leads
    FollowedRoot m_partners;  ///< where sections are led by something
    std::optional<Stretch> m_stretch;
    std::unique_ptr<RailPairs> m_other;  ///< led by the second rail, where neither is to lead alone
};
