#include "scene/described/attribute_edits.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "base/linear.h"
#include "geometry/transforms.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/forms.h"
#include "nurbs/numbers/vectors.h"
#include "scene/described/described_curves.h"
#include "scene/places/pivots.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/spline_edits.h"

using qxLinear::AffineMatrix;
using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::toDegrees;
using qxLinear::toRadians;
using qxLinear::Vector;

namespace {

constexpr double kNothing = 1e-9;

void setPoint(double* place, const Point& point) {
    std::copy_n(point.data(), 3, place);
}

/// Moves one end of a line with its key points.
void moveLineEnd(LineAttributes& line, const Point& point, MO_PieceEnd moved) {
    LineFields& fields = line;
    setPoint(moved == MO_PIECE_END ? fields.second : fields.first, point);
    const Point first(fields.first), second(fields.second);
    for (Keypoint* key = line.keyPoints; key; key = key->next) {
        if (key->id == KEY_START) setPoint(key->position, first);
        if (key->id == KEY_END) setPoint(key->position, second);
        if (key->id == KEY_MIDDLE) setPoint(key->position, first + 0.5 * (second - first));
    }
}

/// The piece that meets this end, if any, comes along.
bool neighbourFollows(Attributes* record, const Point& point, MO_PieceEnd moved) {
    Attributes* neighbour = moved == MO_PIECE_END ? record->next : record->prev;
    if (!neighbour) return true;
    if (neighbour->kind != ATTRIBUTE_LINE) return false;
    moveLineEnd(static_cast<LineAttributes&>(*neighbour), point,
                moved == MO_PIECE_END ? MO_PIECE_START : MO_PIECE_END);
    return true;
}

bool isArc(const Attributes* record) {
    return record && record->kind == ATTRIBUTE_ARC;
}
bool isWhole(const ArcFields& arc) {
    return std::abs(std::abs(arc.sweep) - 360) <= kNothing;
}

/// Where the arc is after a part of its sweep, from 0 to 1.
Point pointOf(const ArcFields& arc, double fraction) {
    const Point centre(arc.centre);
    return centre + rotate(Point(arc.start) - centre, Normal(arc.normal), fraction * toRadians(arc.sweep));
}

/// The arc between two points of a circle, counted about the normal.
bool setArc(ArcAttributes& arc, const Point& centre, const Vector& normal, const Point& start,
            const Point& end) {
    const Vector first = start - centre, last = end - centre;
    const double sweep = MO_angle_about_axis(first.data(), last.data(), normal.data());
    if (!(first.length() > kNothing) || sweep <= kNothing) return false;
    arc.radius = first.length();
    arc.sweep = toDegrees(sweep);
    setPoint(arc.centre, centre);
    setPoint(arc.normal, Point(Vector(Normal(normal))));
    setPoint(arc.start, start);
    setPoint(arc.end, end);
    return true;
}

bool finish(ArcAttributes& arc) {
    MO_arc_drop_planar_form(arc);
    MO_arc_update_key_points(&arc);
    return true;
}

double inNodeSpace(const Spline_surface* ss, const ArcFields& arc, double worldLength) {
    const Vector spoke = Point(arc.start) - Point(arc.centre);
    const double length = spoke.length();
    const double inWorld = (spoke * MO_true_global_affine(ss->node, true)).length();
    return length > kNothing && inWorld > kNothing ? worldLength * length / inWorld : worldLength;
}

}  // namespace

bool MO_arc_set_radius(Spline_surface* ss, ArcAttributes* arc, double radius) {
    if (!ss || !isArc(arc)) return false;
    const double wanted = inNodeSpace(ss, *arc, radius);
    if (!(wanted > kNothing) || !std::isfinite(wanted)) return false;
    return DAG_edit_attributes(ss, [&](Attributes*) {
        const Point centre(arc->centre), start(arc->start), end(arc->end);
        if (isWhole(*arc)) {
            setPoint(arc->start, centre + wanted * Vector(Normal(start - centre)));
            std::copy_n(arc->start, 3, arc->end);
            arc->radius = wanted;
            return finish(*arc);
        }
        const Vector half = 0.5 * (end - start);
        const double rest = wanted * wanted - half.length2();
        if (rest < -kNothing) return false;  // no such circle passes both ends
        // Up to a half circle, the centre lies on the left of the way from start to end.
        const Vector normal(arc->normal);
        const Vector left(Normal(cross(normal, half)));
        const double away = std::sqrt(std::max(rest, 0.0)) * (arc->sweep <= 180 + kNothing ? 1 : -1);
        return setArc(*arc, start + half + away * left, normal, start, end) && finish(*arc);
    });
}

bool MO_arc_set_sweep(Spline_surface* ss, ArcAttributes* arc, double degrees, MO_PieceEnd moved) {
    if (!ss || !isArc(arc) || !(degrees > kNothing) || degrees > 360 + kNothing) return false;
    return DAG_edit_attributes(ss, [&](Attributes*) {
        const double fraction = degrees / arc->sweep;
        const Point end = pointOf(*arc, moved == MO_PIECE_END ? fraction : 1);
        const Point start = pointOf(*arc, moved == MO_PIECE_END ? 0 : 1 - fraction);
        setPoint(arc->start, start);
        setPoint(arc->end, end);
        arc->sweep = degrees;
        return neighbourFollows(arc, moved == MO_PIECE_END ? end : start, moved) && finish(*arc);
    });
}

namespace {

/// The arc from a point along a direction to another point. False when it would be a straight line.
bool setTangentArc(ArcAttributes& arc, const Point& from, const Vector& direction, const Point& to,
                   bool backwards) {
    const Vector chord = to - from;
    const Vector normal = cross(direction, chord);
    if (!(normal.length() > kNothing * chord.length())) return false;
    const Vector towardsCentre(Normal(cross(normal, direction)));
    const double radius = chord.length2() / (2 * dot(chord, towardsCentre));
    const Point centre = from + radius * towardsCentre;
    return backwards ? setArc(arc, centre, -normal, to, from) : setArc(arc, centre, normal, from, to);
}

bool setArcThrough(ArcAttributes& arc, const Point& start, const Point& middle, const Point& end) {
    double centre[3], normal[3], radius;
    if (!nurbs::circleThrough(start.data(), middle.data(), end.data(), centre, normal, &radius)) return false;
    Vector axis(normal);
    if (dot(axis, cross(middle - start, end - middle)) < 0) axis = -axis;
    return setArc(arc, Point(centre), axis, start, end);
}

}  // namespace

bool MO_arc_move_end_point(Spline_surface* ss, ArcAttributes* arc, const double* point, MO_PieceEnd moved) {
    if (!ss || !isArc(arc) || !point) return false;
    const Point target(point), start(arc->start), end(arc->end);
    if (distance(target, moved == MO_PIECE_END ? end : start) <= kNothing) return true;
    return DAG_edit_attributes(ss, [&](Attributes*) {
        const bool alone = !arc->next && !arc->prev;
        const Point middle = pointOf(*arc, 0.5), centre(arc->centre);
        const Vector normal(arc->normal);
        bool done;
        if (moved == MO_PIECE_END)
            done = alone ? setArcThrough(*arc, start, middle, target)
                         : setTangentArc(*arc, start, cross(normal, start - centre), target, false);
        else
            done = alone ? setArcThrough(*arc, target, middle, end)
                         : setTangentArc(*arc, end, -cross(normal, end - centre), target, true);
        return done && neighbourFollows(arc, target, moved) && finish(*arc);
    });
}

bool MO_line_move_end_in_chain(Spline_surface* ss, LineAttributes* line, const double* point,
                               MO_PieceEnd moved) {
    if (!ss || !line || line->kind != ATTRIBUTE_LINE || !point) return false;
    return DAG_edit_attributes(ss, [&](Attributes*) {
        moveLineEnd(*line, Point(point), moved);
        return neighbourFollows(line, Point(point), moved);
    });
}

// ---- Joining

namespace {

/// A copy of what is known of a curve, for a spline that it is part of: free-form pieces keep their own.
Attributes* attributesForPart(zq_spline* spline) {
    const Attributes* known = MO_spline_first_attribute(spline);
    const bool tellsMore = known && (known->next || known->kind != ATTRIBUTE_CURVE);
    return tellsMore ? MO_copy_attribute_list(known) : MO_curve_attribute_from_spline(spline, true);
}

bool scalesEvenly(const qxLinear::AffineMatrix& matrix) {
    constexpr double kSame = 1e-6;
    Point translation;
    Vector scale, rotation, shear;
    if (!hearthDecompose(matrix, translation, scale, rotation, shear)) return false;
    return std::abs(std::abs(scale.x()) - std::abs(scale.y())) <= kSame &&
           std::abs(std::abs(scale.x()) - std::abs(scale.z())) <= kSame && shear.length() <= kSame;
}

}  // namespace

bool MO_join_node_attributes(Dag_node* first, Dag_node* second) {
    zq_spline *spline = DAG_get_zq_spline(first), *other = DAG_get_zq_spline(second);
    if (!spline || !other) return false;
    const auto matrix = MO_global_affine(second, true) * MO_inverse_global_affine(first, true);
    double m[4][4];
    matrix.get(m);

    constexpr double kMeet = 1e-4;
    double end[3], start[3];
    if (zq_set_pt_soe_bs(spline, 1, end) != 0 || zq_set_pt_soe_bs(other, 0, start) != 0) return false;
    if (distance(Point(end), Point(start) * matrix) > kMeet) return false;

    // What the other curve was built as doesn't survive an uneven scale: it counts as free-form then.
    zq_spline* added = zq_bs_copy(other);
    if (scalesEvenly(matrix)) MO_copy_spline_attributes(other, added);
    MO_transform_zq_spline(m, added);
    Attributes* list = attributesForPart(spline);
    for (Attributes* record : VO_ll_items(attributesForPart(added))) VO_ll_append(list, record);
    const bool done = DAG_edit_zq_spline(
        DAG_get_spline_surface(first), Vertices::Keep,
        [&](zq_spline* whole) { return zq_bs_merge(whole, &added) == 0; }, list);
    zq_delete(&added);
    return done;
}

// ---- Turning a curve round

namespace {

/// The pivots of a line stay on its start.
void moveLinePivots(Dag_node* node, const Attributes* description) {
    const LineFields* line = dynamic_cast<const LineAttributes*>(description);
    if (!node || !line || description->next) return;
    const AffineMatrix toWorld = MO_global_affine(node, true);
    const Point end = Point(line->second) * toWorld;
    if (distance(MO_get_world_rotate_pivot(node), end) > kNothing ||
        distance(MO_get_world_scale_pivot(node), end) > kNothing)
        return;
    for (const Pivot pivot : {Pivot::Rotate, Pivot::Scale})
        pivot_set_position(node, pivot, Point(line->first) * toWorld);
}

}  // namespace

bool MO_reverse_curve(Spline_surface* ss) {
    zq_spline* spline = DAG_ss_get_zq_spline(ss);
    Attributes* description = MO_copy_attribute_list(MO_spline_first_attribute(spline));
    if (!MO_reverse_attribute_list(&description)) MO_free_attribute_list(std::exchange(description, nullptr));
    if (!DAG_edit_zq_spline(
            ss, Vertices::Reverse, [](zq_spline* spline) { return zq_bs_dir_rev(spline) == 0; }, description))
        return false;
    moveLinePivots(ss->node, description);
    return true;
}
