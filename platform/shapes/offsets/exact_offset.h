// Where the offset of a smooth curve lies, place by place.
#pragma once
#include <optional>
#include <vector>

#include "nurbs/evaluate/evaluate.h"
#include "shapes/offsets/offset.h"

class ExactOffset {
 public:
    /// The curve has to outlive it.
    ExactOffset(const zq_spline& curve, const MC_Offset& offset);

    bool isUsable() const { return m_isUsable && m_normal.length2() > 0; }
    /// `span` is where the last place was found: the next one mostly lies there, too.
    bool at(double t, double* out, int& span) const;
    /// Its derivative, where that can be told.
    bool slopeAt(double t, double* out) const;

 private:
    struct Place {
        qxLinear::Vector point, tangent;
    };
    struct Frame {
        double t;
        Place place;
        qxLinear::Vector side;
    };

    nurbs::SplineView viewAt(double t, int& span) const;
    bool inPlane(double t, double* out, int& span) const;
    std::optional<Place> placeAt(double t) const;
    static qxLinear::Vector turned(const Frame& from, const Place& to);
    bool transport();

    const zq_spline& m_curve;
    const nurbs::SplineView m_view;
    const double m_distance;
    const qxLinear::Vector m_normal;
    std::vector<Frame> m_frames;
    double m_twist;
    bool m_isUsable = true;
};
