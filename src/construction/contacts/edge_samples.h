// How well two boundaries agree, place by place: what a designer is shown where they don't.
#pragma once
#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "base/linear/points.h"
#include "construction/contacts/contact.h"
#include "shapes/chains/continuity.h"

namespace nurbs {
class CurveSearch;
}

/// A place on a surface's boundary, in the world.
struct MS_EdgeSample {
    double t = 0;  ///< of the contact's curve
    qxLinear::Point point;
    qxLinear::Vector normal;   ///< of length 1, or 0 where the surface has none
    qxLinear::Vector tangent;  ///< along the boundary
    double uv[2] = {0, 0};
};

/// A contact as it is now, to be asked often. Copies share what they search in.
class EdgeSampler {
 public:
    /// The contact needs a curve.
    explicit EdgeSampler(const MoContact& contact);

    double start() const;
    double end() const;
    /// So many within every span of the curve and of the surface under it, and those where spans meet.
    std::vector<double> places(int inSpan) const;
    /// At equal lengths from the start, and from the end.
    std::vector<double> placesInSteps(double step) const;
    MS_EdgeSample at(double t) const;
    /// The place next to a point. Beyond an end it goes on by the curve's speed there, so that it never stands still.
    double nearest(const qxLinear::Point& point, double* distance = nullptr) const;
    /// Of the surface's section along a direction. Positive where it bends towards the side of u cross v.
    std::optional<MO_JointBend> bend(const MS_EdgeSample& sample, const qxLinear::Vector& direction) const;

 private:
    MoContact m_contact;
    std::shared_ptr<const nurbs::CurveSearch> m_search;
};

/// Two places that face each other, and how far they are from what was asked.
struct MO_MeasurePair {
    MS_EdgeSample first, second;
    double value = 0;
    bool isMeasured = false;  ///< false where a surface has no normal
};
using MO_MeasureList = std::vector<MO_MeasurePair>;

/// Takes away what was measured and lies within the limit.
void MO_measure_list_prune(MO_MeasureList& list, double limit);
/// Of what was measured: 0 when nothing was.
double MO_measure_list_average(const MO_MeasureList& list);
/// The first one of the largest, or least, values. Null when nothing was measured.
const MO_MeasurePair* MO_measure_list_max(const MO_MeasureList& list);
const MO_MeasurePair* MO_measure_list_min(const MO_MeasureList& list);

struct PairQuestion {
    std::optional<double> angle;      ///< between tangent planes, in radians: asked for with this tolerance
    std::optional<double> curvature;  ///< across the joint: see `MO_G2_deviation`
    int perSpan = 5;
    /// At which angle the surfaces are meant to meet, at the first one's start and end.
    std::array<double, 2> meetAt = {0, 0};
};
/// The places that are beyond the tolerances, along the first contact.
struct PairAnswer {
    MO_MeasureList angles, curvatures;
    double gap = 0;  ///< the largest one
};
/// Looks at all places of the first contact, and at those that the second one's spans add. Nothing unless both lie on surfaces.
std::optional<PairAnswer> MS_measure_contact_pair(const MoContact& first, const MoContact& second,
                                                  const PairQuestion& question);
