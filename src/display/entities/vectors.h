// Construction vectors: arrows that start at a point, and lead to another one or in a direction.
#pragma once
#include <memory>

#include "base/linear/shapes.h"
#include "display/entities/displayables.h"
#include "display/entities/told_directions.h"

class DISP_Vector final : public VO_Displayable {
 public:
    explicit DISP_Vector(DISP_Support start) { supports = {start}; }

    DISP_Kind kind() const override { return DISP_VECTOR; }
    const char* kindName() const override { return "Vector"; }
    /// The start's.
    bool position(double point[3]) const override;
    bool direction(qxLinear::Vector& direction) const override;
    /// The start's.
    bool frame(MO_Frame& frame) const override;
    void addTo(qxLinear::Range3d& box) const override;
    bool isSupported() const override;
    void follow() override;

    VO_Displayable* start() const { return support(0); }
    VO_Displayable* end() const { return support(1); }  ///< null where a direction leads it
    const qxLinear::Vector& way() const;                ///< from the start to where the arrow ends

    template <class Io>
    void fields(Io& io) {
        io("told", told);
        io("length", length, AtLeast(0));
        io("turnsWithStart", turnsWithStart);
        io("keepsLength", keepsLength);
        io("toldWhere", toldWhere, ByHand);
    }

    // Whoever sets them tells of the change.
    qxLinear::Vector told{0, 0, 1};  ///< its direction, 1 long; without an end
    double length = 1;               ///< 0 is 1
    bool turnsWithStart = false;     ///< the direction is meant in the frame of what the start rests on
    bool keepsLength = false;        ///< also where its end is moved
    DISP_ToldWhere toldWhere;

 private:
    qxLinear::Vector m_way{0, 0, 1};
};

/// Null for points without a place.
std::unique_ptr<VO_Displayable> DISP_create_vector(VO_Displayable* start, VO_Displayable* end);
/// As long as the direction. Null for one that is 0.
std::unique_ptr<VO_Displayable> DISP_create_vector_from_direction(VO_Displayable* start,
                                                                  const qxLinear::Vector& direction,
                                                                  bool turnsWithStart = false);
/// Between points of its own that nobody sees; in the list already.
VO_Displayable* DISP_vector_from_two_positions(const qxLinear::Point& a, const qxLinear::Point& b);

// ---- What follows takes vectors only: others answer false

/// The parameter is 0 at its start and 1 at its end.
bool DISP_vector_line(const VO_Displayable* vector, qxLinear::ParamLine& line);
/// It keeps its length. An end that is its own moves; any other one is left for one of its own.
bool DISP_vector_set_direction(VO_Displayable* vector, const qxLinear::Vector& direction);
