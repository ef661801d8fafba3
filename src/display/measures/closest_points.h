// Points that are put onto a shape where it is nearest to a place, and the measure to such a place.
//
// With a direction, what counts is how near things look along it: the nearest to the ray through the place.
#pragma once
#include <optional>

#include "construction/contacts/pick_item.h"
#include "display/measures/labels.h"

/// On a curve, a surface, what trims leave of one, or a curve on a surface. Not in the list yet. Null, and users are told, for all else.
std::unique_ptr<VO_Displayable> DISP_create_point_on(const qxDMD::PickItem& item,
                                                     const qxLinear::Point& place,
                                                     const std::optional<qxLinear::Vector>& along = {});
/// On what it lies on already. False, and it stays, where there is no such place.
bool DISP_move_point_towards(VO_Displayable* point, const qxLinear::Point& place,
                             const std::optional<qxLinear::Vector>& along = {});

/// From a point to the nearest place of a curve or surface, wherever both go.
class DISP_ClosestPoint final : public VO_Displayable {
 public:
    DISP_Kind kind() const override { return DISP_CLOSEST_POINT; }
    const char* kindName() const override { return "Closest Pt Measure"; }
    bool position(double point[3]) const override;  ///< on the shape
    void follow() override;
    bool isSupported() const override;

    /// False where there is no such place.
    bool way(qxLinear::Vector& way) const;

    DISP_LabelOffset offset;
    bool isTrue = true;          ///< shown as long as it is, not as it looks in the window
    qxLinear::Vector direction;  ///< to look along; 0 for none

    template <class Io>
    void fields(Io& io) {
        io("offset", offset);
        io("isTrue", isTrue);
        io("direction", direction);
    }

 private:
    std::optional<qxLinear::Point> m_from, m_to;
};
/// Not in the list yet. Null, and users are told, for points that are nowhere. What isn't shown in its true length needs a direction.
std::unique_ptr<DISP_ClosestPoint> DISP_create_closest_point(
    VO_Displayable* point, Dag_node* shape, bool isTrue, const std::optional<qxLinear::Vector>& along = {});
