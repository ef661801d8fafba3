// Construction planes: a place with two axes and a normal, given by points and vectors.
#pragma once
#include <memory>

#include "display/entities/displayables.h"
#include "display/entities/told_directions.h"

/// What gives a plane its directions. Its origin is the first support's place.
enum class DISP_PlaneBy : int32_t {
    Axes,  ///< told; they turn with the geometry below the point, where `turnsWithStart`
    /// x leads to the second one, the third lies on the side of y. In a mirror image these do so, too, and z leads to the other side of the
    /// plane: the normal is against it there.
    ThreePoints,
    PointsNormal,   ///< x leads to the second point; the normal is as near as may be to the one that was told
    VectorNormal,   ///< the vector is the normal
    VectorPoint,    ///< x is the vector, the point lies on the side of y
    PointsAndView,  ///< x was told, and stays; the second point lies on the other side of y
};

struct SID_Canvas;

class DISP_Plane final : public VO_Displayable {
 public:
    DISP_Plane(DISP_PlaneBy by, std::vector<DISP_Support> on);
    ~DISP_Plane() override;

    DISP_Kind kind() const override { return DISP_PLANE; }
    const char* kindName() const override { return "InfinitePlane"; }
    bool position(double point[3]) const override;
    bool direction(qxLinear::Vector& direction) const override;
    bool plane(qxLinear::AffineMatrix& plane) const override;
    bool frame(MO_Frame& frame) const override;
    void addTo(qxLinear::Range3d& box) const override;
    bool isSupported() const override;
    void follow() override;
    /// From now on it knows when it is a mirror image.
    void noteHand();
    /// Points: a hidden one takes their place.
    bool canDoWithout(const VO_Displayable& support) const override;
    void doWithout(VO_Displayable& support) override;
    /// On a point of its own from now on, with these directions.
    void standFree(const qxLinear::Point& origin, const qxLinear::Vector& x, const qxLinear::Vector& normal);

    template <class Io>
    void fields(Io& io) {
        io("by", by, Range(DISP_PlaneBy::Axes, DISP_PlaneBy::PointsAndView));
        io("axes", axes);
        io("size", size, AtLeast(0));
        io("turnsWithStart", turnsWithStart);
        io("toldWhere", toldWhere, ByHand);
    }

    // Whoever sets them tells of the change.
    DISP_PlaneBy by;
    qxLinear::AffineMatrix axes;  ///< as they were told; without a place
    double size[2] = {1, 1};      ///< half of what is drawn of it, along x and y
    bool turnsWithStart = false;
    DISP_ToldWhere toldWhere;

    std::unique_ptr<SID_Canvas> canvas;  ///< a painting on it

 private:
    qxLinear::AffineMatrix m_plane;
    bool m_isMirrored = false;  ///< the normal is against z
};

// Null for what has no place, and where there is no such plane. The sizes are 1.

/// The x axis is made perpendicular to the normal.
std::unique_ptr<VO_Displayable> DISP_plane_create_point_axes(VO_Displayable* point, const qxLinear::Vector& x,
                                                             const qxLinear::Vector& normal,
                                                             bool turnsWithStart = false);
std::unique_ptr<VO_Displayable> DISP_plane_create_three_points(VO_Displayable* a, VO_Displayable* b,
                                                               VO_Displayable* c);
std::unique_ptr<VO_Displayable> DISP_plane_create_two_points_normal(VO_Displayable* a, VO_Displayable* b,
                                                                    const qxLinear::Vector& normal);
/// The x axis keeps the direction of the view, and the plane is seen from its edge.
std::unique_ptr<VO_Displayable> DISP_plane_create_two_points_view(VO_Displayable* a, VO_Displayable* b,
                                                                  const qxLinear::Vector& view);
std::unique_ptr<VO_Displayable> DISP_plane_create_vector_normal(VO_Displayable* vector,
                                                                const qxLinear::Vector& x);
std::unique_ptr<VO_Displayable> DISP_plane_create_vector_point(VO_Displayable* vector, VO_Displayable* point);
/// On a point of its own that nobody sees; in the list already.
VO_Displayable* DISP_create_plane_at(const qxLinear::Point& origin, const qxLinear::Vector& x,
                                     const qxLinear::Vector& y, const double size[2]);

// ---- What follows takes planes only: others answer false

/// Moves the point that it starts at.
bool DISP_plane_set_origin(VO_Displayable* plane, const qxLinear::Point& to);
bool DISP_plane_set_size(VO_Displayable* plane, double x, double y);
/// It rests on what it was built on no longer. False also for axes that are parallel.
bool DISP_plane_put_at(VO_Displayable* plane, const qxLinear::Point& origin, const qxLinear::Vector& x,
                       const qxLinear::Vector& y, const double size[2]);
