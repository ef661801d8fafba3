// What lies below fillets: between where these leave both sides.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "base/linear/fwd.h"
#include "commands/fillets/way_out.h"
#include "commands/tolerances.h"
#include "commands/trim/ends.h"
#include "shapes/fillets/face_side.h"

/// What sides lose faces to.
struct FilletCover {
    const zq_surface* surface;
    std::array<bool, 2> endsFree = {true, true};  ///< else another one meets it there, or itself
    bool isCutShort = false;                      ///< somebody has cut it off, and its sides go on
};

/// How far it is from where the fillet leaves a side, which has this normal there, to the corner between both tangents. 0 for sides that
/// are nearly parallel: they have none in reach.
double MO_way_to_corner(const zq_surface& fillet, int side, double v, const qxLinear::Vector& normal);
constexpr double kBehindCorner = 1.1;  ///< of that way
/// So far below a fillet its side may go on: a little behind the corner.
double MO_reach_below(double width, double toCorner);

/// One side of fillets, seen from these.
class BelowFillets {
 public:
    /// `which`: on what side of the fillets it lies.
    BelowFillets(const FaceSide& side, std::span<const FilletCover> fillets, int which,
                 const Tolerances& tolerances)
        : m_side(side), m_fillets(fillets), m_which(which), m_tolerances(tolerances) {}

    /// What of a face lies there.
    struct Covered {
        bool isAny = false;
        std::vector<FaceUv> elsewhere;  ///< places of the rest
    };
    Covered coveredOf(const zq_face& face) const;
    /// Where fillets end over a face that goes on beyond: lines from border to border, and places of what stays, beside those that are known.
    SurfaceEnd endsOver(const zq_face& face, std::vector<FaceUv> stays) const;
    /// The same where they end at its holes: it keeps what lies between a hole and its edge.
    SurfaceEnd endsAtHoles(const zq_face& face) const;

 private:
    enum class Under { Yes, No, OnEdge };
    Under isUnder(const qxLinear::Point& place) const;
    template <class Counts>
    SurfaceEnd endsWhere(const zq_face& face, std::vector<FaceUv> stays, const Counts& counts) const;

    const FaceSide& m_side;
    const std::span<const FilletCover> m_fillets;
    const int m_which;
    const Tolerances& m_tolerances;
};
