/*
 * Fills attribute records from planar numbers and turns records back into planar forms. On the way
 * in, arcs and radii near zero are refused, key points are set, and the finished record or list
 * can be hung on a node. On the way out, a shape is first found in space, then a frame is laid
 * through its centre; points are measured along the frame's axes, and its matrix leads back to
 * space. A conic that its matrix stretches unevenly is refused there, unless it is recorded as an
 * ellipse.
 */
#include "scene/described/exchanged.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "base/linear.h"
#include "base/rounding.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "scene/described/described_curves.h"

using qxLinear::AffineMatrix;
using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

using qx::kNothing;
// Absolute tolerance, for differences between scale factors and for the length of the shear.
constexpr double kEven = 1e-6;

/// A plane through a centre, with the axes that a shape is measured along.
class Frame {
 public:
    Frame(const Point& origin, const Vector& x, const Vector& y, const Vector& z)
        : m_origin(origin), m_x(x), m_y(y), m_z(z) {}

    // Drops the distance from the plane, so the points have to lie in it. The axes must have
    // length 1, or the dot products would scale the result.
    void place(const double* point, double* planar) const {
        const Vector v = Point(point) - m_origin;
        planar[0] = dot(v, m_x);
        planar[1] = dot(v, m_y);
    }
    void get(double (*matrix)[4]) const {
        AffineMatrix m;
        m.setFrame(m_origin, m_x, m_y, m_z);
        m.get(matrix);
    }

 private:
    Point m_origin;
    Vector m_x, m_y, m_z;
};

// The height isn't written and stays 0: the origin lies in the plane itself, so the matrix carries
// the whole offset.
void set(MO_PlanarForm& form, const Frame& frame, const double* centre, const double* start,
         const double* end) {
    frame.place(centre, form.centre);
    frame.place(start, form.start);
    frame.place(end, form.end);
    frame.get(form.matrix);
}

/// A conic in space, measured from its centre or vertex along its half axes.
struct ConicShape {
    int form;
    Point centre;
    Vector a, b;
    Point start, end;
};

enum { kEllipse = 1, kHyperbola = 2, kParabola = 3 };

/// Ellipses keep the points that they were made of. Of others the equation tells.
std::optional<ConicShape> shapeOf(const ConicAttributes& conic) {
    const Point middle(conic.centre);
    if (conic.form == kEllipse)
        return ConicShape{kEllipse,
                          middle,
                          Point(conic.majorEnd) - middle,
                          Point(conic.minorEnd) - middle,
                          Point(conic.start),
                          Point(conic.end)};
    double centre[3] = {}, u[3] = {}, v[3] = {}, a = 0, b = 1;
    const int type = zq_coef_type(conic.coefficients, 2, centre, u, v, &a, &b);
    if (type < ZQ_CONIC_PARABOLA) return {};
    const int form = type == ZQ_CONIC_PARABOLA    ? kParabola
                     : type == ZQ_CONIC_HYPERBOLA ? kHyperbola
                                                  : kEllipse;
    // A parabola has one length, a. The second axis gets length 1 so that it still helps to span
    // the plane and passes the caller's check for zero length.
    if (form == kParabola) b = 1;
    // With u = (1, 0) and v = (0, -1) the products are -1 and 0, so side is -1 and the second axis
    // becomes (0, b). Without the flip the cross product of the axes, and so the plane's normal,
    // would be reversed.
    const double side = u[0] * v[1] < u[1] * v[0] ? -1 : 1;  // the way round is counter-clockwise
    const AffineMatrix matrix(conic.matrix);
    const auto place = [&](const double* planar) {
        return Point(planar[0], planar[1], conic.height) * matrix;
    };
    return ConicShape{form,
                      place(centre),
                      Vector(a * u[0], a * u[1], 0) * matrix,
                      Vector(side * b * v[0], side * b * v[1], 0) * matrix,
                      place(conic.planarStart),
                      place(conic.planarEnd)};
}

}  // namespace

// ---- From files

ArcAttributes* MO_arc_attribute_from_planar(double height, const double* centre, const double* start,
                                            const double* end) {
    const Vector from(start[0] - centre[0], start[1] - centre[1], 0);
    const Vector to(end[0] - centre[0], end[1] - centre[1], 0);
    // Written as a negation so that NaN is refused too. The radius comes from the start alone; the
    // end gives the angle.
    if (!(from.length() > kNothing)) return nullptr;
    auto* arc = MO_new_attribute<ArcAttributes>();
    arc->planeHeight = height;
    std::copy_n(centre, 2, arc->planarCentre);
    std::copy_n(start, 2, arc->planarStart);
    std::copy_n(end, 2, arc->planarEnd);
    for (int i = 0; i < 4; ++i) arc->planarMatrix[i][i] = 1;

    arc->radius = from.length();
    arc->normal[2] = 1;
    // The normal must be set by now, as the angle is counted about it. From (1, 0) to (0, 1)
    // around (0, 0) makes 90 degrees; where start and end agree the angle is 0, which becomes 360.
    const double sweep = MO_angle_about_axis(from.data(), to.data(), arc->normal);
    arc->sweep = sweep > kNothing ? qxLinear::toDegrees(sweep) : 360;
    for (const auto& [planar, point] :
         {std::pair(centre, arc->centre), std::pair(start, arc->start), std::pair(end, arc->end)}) {
        std::copy_n(planar, 2, point);
        point[2] = height;
    }
    MO_arc_update_key_points(arc);
    return arc;
}

ConicAttributes* MO_conic_attribute_make(const double* coefficients, double height, const double* start,
                                         const double* end) {
    Attributes* made = nullptr;
    // The spline is a by-product: null tells that no conic came of the numbers, and otherwise just
    // the record made along with it is kept.
    zq_spline* spline = MO_conic_create(coefficients, start, end, &made);
    if (!spline) return nullptr;
    zq_delete(&spline);
    auto* conic = static_cast<ConicAttributes*>(made);
    // Record, points and key points must agree on the height: shapeOf reads an ellipse from its
    // points, but other conics from their planar data and this height.
    conic->height = height;
    for (double* point : {conic->centre, conic->majorEnd, conic->minorEnd, conic->oppositeMajor,
                          conic->oppositeMinor, conic->start, conic->end})
        point[2] = height;
    for (Keypoint* key = conic->keyPoints; key; key = key->next) key->position[2] = height;
    return conic;
}

PlaneAttributes* MO_plane_attribute_make(const double* coefficients, const double* place, double length,
                                         uint16_t word) {
    auto* plane = MO_new_attribute<PlaneAttributes>();
    std::copy_n(coefficients, 4, plane->coefficients);
    std::copy_n(place, 3, plane->centre);
    plane->length = length;
    plane->word2 = word;
    constexpr uint16_t kHidden = 0x100;
    MO_add_key_point(plane, KEY_CENTRE, false, kHidden, place);
    return plane;
}

CentreRadiusAttributes* MO_centre_radius_attribute_make(const double* centre, double radius) {
    // A negative radius passes and keeps its sign; NaN is refused along with values near zero.
    if (!(std::abs(radius) >= kNothing)) return nullptr;
    auto* record = MO_new_attribute<CentreRadiusAttributes>();
    record->radius = radius;
    std::copy_n(centre, 3, record->centre);
    MO_add_key_point(record, KEY_CENTRE, false, 0, centre);
    return record;
}

RevolvedAttributes* MO_revsurf_attribute_make(AxisAttributes* axis, Attributes* profile, double startAngle,
                                              double endAngle) {
    if (!axis || !profile) return nullptr;
    auto* revolved = MO_new_attribute<RevolvedAttributes>();
    revolved->startAngle = startAngle;
    revolved->endAngle = endAngle;
    revolved->next = axis;
    axis->prev = revolved;
    // Overwrites the axis's link, so the axis has to come alone. The profile may bring followers,
    // whose key points are hidden too.
    axis->next = profile;
    profile->prev = axis;
    for (Attributes* each = axis; each; each = each->next) MO_hide_key_points_except(each, nullptr);
    return revolved;
}

// Owns the record from the call on: after false the whole list that it heads is gone, and the
// caller must not touch it.
bool MO_node_attach_new_attribute(Dag_node* node, Attributes* record) {
    if (record && MO_node_attach_attribute(node, record, record->kind)) return true;
    MO_free_attribute_list(record);
    return false;
}

// ---- To files

MO_PlanarForm MO_arc_attribute_iges_data(const ArcFields& arc) {
    double from, to, x[3], y[3], z[3];
    // Called for the axes; the two angles go unused.
    MO_arc_start_end_angles(arc, from, to, x, y, z);
    MO_PlanarForm planar;
    set(planar, Frame(Point(arc.centre), Vector(x), Vector(y), Vector(z)), arc.centre, arc.start, arc.end);
    return planar;
}

std::optional<MO_PlanarConic> MO_conic_attribute_iges_data(const ConicAttributes& conic) {
    // Other conics get their half axes by carrying the planar ones through the matrix, and after
    // uneven stretching these would no longer be the axes of the curve. Recorded ellipses don't
    // use the matrix.
    if (conic.form != kEllipse && MO_attribute_needs_conversion(&conic, conic.matrix)) return {};
    const std::optional<ConicShape> shape = shapeOf(conic);
    // Has to come before the normals, which need axes with a length.
    if (!shape || !(shape->a.length() > kNothing) || !(shape->b.length() > kNothing)) return {};

    // For centre (5, 0, 0), a = (0, 2, 0) and b = (-1, 0, 0), x is (0, 1, 0), z is (0, 0, 1) and
    // their cross product gives y = (-1, 0, 0). A start at (5, 2, 0) then lands on (2, 0).
    const Normal x(shape->a), z(cross(shape->a, shape->b));
    MO_PlanarConic planar;
    set(planar, Frame(shape->centre, Vector(x), cross(Vector(z), Vector(x)), Vector(z)), shape->centre.data(),
        shape->start.data(), shape->end.data());
    planar.form = shape->form;
    // The equation is written in the frame's own coordinates, with the centre at zero and the half
    // axes along x and y.
    const double centre[2] = {}, u[] = {1, 0}, v[] = {0, 1};
    const double a = shape->a.length(), b = shape->b.length();
    if (planar.form == kParabola)
        zq_coef_parab(u, centre, a, 2, planar.coefficients);
    else
        zq_coef_ell_hyp(centre, u, a, v, b, planar.form == kHyperbola, 2, planar.coefficients);
    return planar;
}

int MO_curve_attribute_iges_form(const CurveFields& curve) {
    // Indexed by the record's form: a hyperbola, 2, becomes 5. Forms beyond the table give 0.
    constexpr int kForms[] = {0, 3, 5, 4, 2, 1};
    return curve.form < std::size(kForms) ? kForms[curve.form] : 0;
}

std::optional<MO_RevolvedParts> MO_revsurf_attribute_parts(const RevolvedAttributes& revolved) {
    // Relies on the order that MO_revsurf_attribute_make links. The parts still belong to the
    // list.
    const auto* axis = dynamic_cast<const AxisAttributes*>(revolved.next);
    if (!axis || !axis->next) return {};
    return MO_RevolvedParts{axis, axis->next};
}

bool MO_attribute_needs_conversion(const Attributes* record, const double (*matrix)[4]) {
    constexpr int32_t kRigid[] = {ATTRIBUTE_ARC, ATTRIBUTE_CONIC, ATTRIBUTE_PLANE, ATTRIBUTE_REVOLVED};
    if (!record || std::ranges::find(kRigid, record->kind) == std::end(kRigid)) return false;
    Point translation;
    Vector scale, rotation, shear;
    // A matrix that can't be taken apart counts as one the record can't follow.
    if (!hearthDecompose(AffineMatrix(matrix), translation, scale, rotation, shear)) return true;
    // Signs are ignored, so mirroring passes: scales of 2, -2, 2 are even, while 1, 1, 2 are not.
    const auto differ = [](double a, double b) { return std::abs(std::abs(a) - std::abs(b)) > kEven; };
    return differ(scale[0], scale[1]) || differ(scale[0], scale[2]) || !(shear.length() <= kEven);
}
