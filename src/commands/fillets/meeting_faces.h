// Which of the picked faces meet along which edges, now: edges that users picked may have become longer, shorter or several since.
#pragma once
#include <vector>

#include "base/box_tree.h"
#include "commands/fillets/picked_side.h"
#include "nurbs/faces/edges_together.h"
#include "shapes/curves/segments.h"

namespace nurbs {
class CurveSearch;
}

/// It ends where it began, and isn't as short as that.
bool MO_comes_back(const zq_spline& curve, double reach);

class MeetingFaces {
 public:
    /// A part of a curve that has the same two faces beside it all along.
    struct Stretch : CurveStretch {
        int faces[2];
        int meeting;  ///< its number; -1 for several in a row
    };

    /// Faces meet where they come as near as the reach.
    MeetingFaces(const PickedFaces& faces, double reach);

    /// In their order; none where no two faces meet along the curve.
    std::vector<Stretch> along(const zq_spline& curve);
    /// Faces may have grown since the edge was picked, as when a fillet that it ends at gets a smaller radius: all of the edge there is
    /// now, in the curve's direction. Null where that is no longer.
    ZqOwned<zq_spline> grown(const zq_spline& curve, const Stretch& picked) const;

 private:
    struct Meeting {
        nurbs::EdgeJoint joint;
        int faces[2];
        qxLinear::Point places[3];  ///< start, middle, end
        ZqOwned<zq_curve> line;
    };
    bool isRing(const Meeting& meeting, const zq_spline& curve) const;
    std::vector<CurveStretch> inCommon(const zq_spline& curve, const nurbs::CurveSearch& search,
                                       Meeting& meeting) const;

    double m_reach;
    std::vector<ZqOwnedFaces> m_copies;
    std::vector<Meeting> m_meetings;
    qx::BoxTree m_middles;  ///< of the meetings
};
