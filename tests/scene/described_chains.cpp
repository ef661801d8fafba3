// Curves of lines, arcs and free-form pieces keep together whatever a piece is told to become.
#include <cmath>
#include <sstream>

#include "base/linear.h"
#include "geometry/edits/node_transforms.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/knots.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "options/global.h"
#include "scene.h"
#include "scene/described/attribute_edits.h"
#include "scene/described/curve_pieces.h"
#include "scene/described/cut_ends.h"
#include "scene/described/described_curves.h"
#include "scene/described/ellipse_edits.h"
#include "scene/edits.h"
#include "scene/places/pivots.h"
#include "scene/places/world_matrices.h"
#include "scene/shapes/geometry.h"
#include "shapes/rebuild/unweighted.h"
#include "shapes/weights.h"
#include "universe/universe.h"

using namespace scene_test;
using qxLinear::AffineMatrix;
using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::toRadians;
using qxLinear::Vector;

namespace {

/// Every number of a curve and of what it was built as.
std::string stateOf(const Dag_node* node) {
    std::ostringstream out;
    // Hexadecimal output loses no digits, so equal strings mean equal numbers down to the last
    // bit. The tests rely on that to show that undo restores a curve and that a refused edit
    // hasn't touched it.
    out << std::hexfloat;
    const auto write = [&](const double* numbers, size_t count) {
        for (size_t i = 0; i < count; ++i) out << numbers[i] << ' ';
        out << '\n';
    };
    const auto writeSpline = [&](const zq_spline* spline) {
        if (!spline) return;
        out << spline->degree << ' ' << spline->spans << ' ' << spline->rational << ' ' << spline->form
            << '\n';
        write(spline->knots.data(), spline->knots.size());
        write(spline->cvs.data(), spline->cvs.size());
    };
    writeSpline(DAG_get_zq_spline(node));
    for (const Attributes* record = MO_get_curve_attributes(node); record; record = record->next) {
        out << record->kind << ' ' << record->second << ' ' << record->word << '\n';
        // The fields of an arc are read as one row of numbers. This needs `planeHeight` to remain
        // the first member and ArcFields to hold nothing but doubles.
        if (const ArcFields* arc = dynamic_cast<const ArcAttributes*>(record))
            write(&arc->planeHeight, sizeof(ArcFields) / sizeof(double));
        // Six numbers cover `first` and the `second` point that lies directly behind it.
        if (const LineFields* line = dynamic_cast<const LineAttributes*>(record)) write(line->first, 6);
        if (const CurveFields* curve = dynamic_cast<const CurveAttributes*>(record))
            writeSpline(curve->spline);
        for (const Keypoint* key = record->keyPoints; key; key = key->next) {
            out << key->id << ' ' << key->flags << ' ' << key->display << ' ';
            write(key->position, 3);
        }
    }
    return out.str();
}

Point pointOf(const double* numbers) {
    return Point(numbers);
}
// Only for key points that the record has. Lines, arcs and free-form pieces are asked for their
// start and end throughout these tests.
Point keyOf(const Attributes& record, KeypointId id) {
    return pointOf(MO_find_key_point(&record, id)->position);
}

/// The unit direction at an end, from what the record says and nothing else.
Vector directionAt(const Attributes& record, bool atEnd) {
    // A line has the same direction at both ends, so `atEnd` plays no part here.
    if (const LineFields* line = dynamic_cast<const LineAttributes*>(&record))
        return Vector(Normal(pointOf(line->second) - pointOf(line->first)));
    // The normal crossed with the spoke gives the direction of travel. With the centre at the
    // origin, the start at (1, 0, 0) and the normal along z, the arc sets off along (0, 1, 0).
    if (const ArcFields* arc = dynamic_cast<const ArcAttributes*>(&record))
        return Vector(Normal(
            cross(Vector(arc->normal), pointOf(atEnd ? arc->end : arc->start) - pointOf(arc->centre))));
    // Whatever is neither line nor arc is taken for a free-form piece, so conics must not be
    // passed in. The tangent is taken from the inner side, from below at the end and from above at
    // the start.
    const zq_spline& spline = *static_cast<const CurveAttributes&>(record).spline;
    double place[3], tangent[3];
    zq_eval1_0tk(atEnd ? spline.end() : spline.start(), &spline, atEnd ? -1 : 1, place, tangent);
    return Vector(Normal(tangent));
}

struct Joint {
    // From the end of a record to the start of the next. The last record is paired with the first,
    // so an open curve shows the distance between its two ends here: about 7.81 for the rounded
    // corner from (0, 0, 0) to (5, 6, 0).
    double gap;
    double turn;  ///< 0 where it is smooth, pi in a cusp
    bool isFree;  ///< between lines, or beside one that has given all its length to a fillet
};
std::vector<Joint> jointsOf(const Dag_node* node) {
    // There are as many joints as records, in the same order, so the joints before and after an
    // edit can be compared by index. A lone record is paired with itself.
    std::vector<Joint> joints;
    const Attributes* first = MO_get_curve_attributes(node);
    for (const Attributes* record = first; record; record = record->next) {
        const Attributes& next = record->next ? *record->next : *first;
        // A record without length is counted as free because no direction can be relied on there,
        // whatever stands beside it.
        joints.push_back({distance(keyOf(*record, KEY_END), keyOf(next, KEY_START)),
                          angle(directionAt(*record, true), directionAt(next, false)),
                          (record->kind == ATTRIBUTE_LINE && next.kind == ATTRIBUTE_LINE) ||
                              !MO_attribute_is_valid(record) || !MO_attribute_is_valid(&next)});
    }
    return joints;
}

/// How far the curve is from where a record has it, for a part of the piece from 0 to 1.
double deviation(const Attributes& record, double part, const Point& place) {
    if (const LineFields* line = dynamic_cast<const LineAttributes*>(&record))
        return distance(place, pointOf(line->first) + part * (pointOf(line->second) - pointOf(line->first)));
    if (const ArcFields* arc = dynamic_cast<const ArcAttributes*>(&record)) {
        // An arc ignores `part`, since a spline need not run along it at an even pace. Instead the
        // place must be at the radius, in the plane and within the sweep.
        const Vector spoke = place - pointOf(arc->centre), first = pointOf(arc->start) - pointOf(arc->centre);
        const double angle = MO_angle_about_axis(first.data(), spoke.data(), arc->normal);
        // A place a hair before the start has an angle just under a full turn, which is accepted
        // as well. One outside the sweep adds 1 to the result: for a sweep of 90 degrees, a point
        // on the circle at 100 degrees deviates by 1.
        const bool isWithin = angle <= toRadians(arc->sweep) + 1e-6 || angle > 2 * M_PI - 1e-6;
        return std::abs(spoke.length() - arc->radius) + std::abs(dot(spoke, Vector(arc->normal))) + !isWithin;
    }
    const zq_spline& spline = *static_cast<const CurveAttributes&>(record).spline;
    double own[3];
    zq_eval1_0(spline.start() + part * (spline.end() - spline.start()), &spline, own);
    return distance(place, Point(own));
}

// Each piece takes a stretch of the joined spline's domain: 1 for a line, the sweep in radians for
// an arc, its own domain for a free-form piece. The rounded corner thus runs from 0 to 1 + pi/2 +
// 1, about 3.57.
double lengthOfDomain(const Attributes& record) {
    if (const ArcFields* arc = dynamic_cast<const ArcAttributes*>(&record)) return toRadians(arc->sweep);
    const auto* curve = dynamic_cast<const CurveAttributes*>(&record);
    return curve ? curve->spline->end() - curve->spline->start() : 1;
}

void expectCurveWhereRecordsSay(const Dag_node* node) {
    const zq_spline* spline = DAG_get_zq_spline(node);
    // `from` is where the current record begins in the domain of the whole spline. It moves on by
    // each record's length and has to arrive at the end of the spline.
    double from = spline->start();
    for (const Attributes* record = MO_get_curve_attributes(node); record; record = record->next) {
        // A piece that has shrunk to nothing has no stretch in the spline, so `from` mustn't move
        // for it.
        if (!MO_attribute_is_valid(record)) continue;
        const double length = lengthOfDomain(*record);
        for (const double part : {0.0, 0.2, 0.5, 0.9, 1.0}) {
            double place[3];
            zq_eval1_0(from + part * length, spline, place);
            const double size = 1 + Vector(place).length();
            // The tolerance grows with the distance from the origin. A failure ends only this
            // function, so a caller that must stop as well wraps the call in
            // ASSERT_NO_FATAL_FAILURE.
            ASSERT_LT(deviation(*record, part, Point(place)), 1e-6 * size) << record->kind << " at " << part;
        }
        from += length;
    }
    EXPECT_NEAR(from, spline->end(), 1e-9 * from);
}

class DescribedChains : public Scene {
 protected:
    double number(double from, double to) { return std::uniform_real_distribution(from, to)(m_random); }
    int below(int count) { return static_cast<int>(m_random() % static_cast<unsigned>(count)); }
    // Of unit length, which `piece` counts on when it turns directions into distances. In a flat
    // chain z stays 0. A vector too short to normalise is replaced by the x axis.
    Vector direction() {
        Vector v(number(-1, 1), number(-1, 1), m_isFlat ? 0 : number(-1, 1));
        return v.normalize() ? v : Vector::xAxis;
    }

    /// Goes on from a place in a direction.
    Attributes* piece(const Point& from, const Vector& along) {
        const int kind = below(3);
        if (kind == 0)
            return MO_line_attribute_from_points(from.data(), (from + number(1, 5) * along).data());
        // A direction at right angles to `along`: a quarter turn to the left within the plane, or
        // the cross product with some other direction in space. Half the time it is flipped, so
        // pieces bend both ways.
        Vector side = m_isFlat ? Vector(-along.y(), along.x(), 0) : cross(along, direction());
        if (below(2)) side = -side;
        side.normalize();
        if (kind == 1) {
            // The centre lies one radius to the side, so `at(0)` is `from` and the arc leaves it
            // along `along`. With `from` at the origin, `along` x, `side` y, radius 2 and a turn
            // of pi/2, the centre is (0, 2, 0) and the arc ends at (2, 2, 0). Turns stay below a
            // full circle.
            const double radius = number(0.5, 3), turn = number(0.3, 4.5);
            const Point centre = from + radius * side;
            const auto at = [&](double angle) {
                return centre + radius * (std::sin(angle) * along - std::cos(angle) * side);
            };
            Attributes* arc = nullptr;
            zq_spline* spline = MO_arc_3pt(from.data(), at(turn / 2).data(), at(turn).data(), &arc, false);
            zq_delete(&spline);
            return arc;
        }
        // The second point lies straight ahead of the first, which makes the piece start in the
        // direction `along`, just as the arcs and lines do.
        const Point points[] = {from, from + along, from + 2 * along + side, from + 3 * along + 2 * side,
                                from + 3 * along + 3.5 * side};
        const double knots[] = {0, 1, 3};
        double cvs[5][4];
        for (int i = 0; i < 5; ++i) {
            const double weight = m_isWeighted ? 1 + 0.2 * i : 1;
            // The coordinates are stored multiplied by their weight, with the weight itself as the
            // fourth number. Dividing by it gives the point back, so the weights pull on the curve
            // without moving its control points.
            for (int c = 0; c < 3; ++c) cvs[i][c] = weight * points[i][c];
            cvs[i][3] = weight;
        }
        zq_spline* spline = zq_bs_data(3, 3, 2, 1, knots, cvs[0]);
        Attributes* curve = MO_curve_attribute_from_spline(spline, true);
        // The record is used after this line, so it needs a copy of the spline and not the spline
        // itself.
        zq_delete(&spline);
        return curve;
    }

    Dag_node* chain(int count) {
        // Settled once for the whole chain, because `direction` and `piece` read both for every
        // piece.
        m_isFlat = below(2), m_isWeighted = below(2);
        Attributes* list = nullptr;
        Point from(number(-5, 5), number(-5, 5), 0);
        Vector along = direction();
        for (int i = 0; i < count; ++i) {
            Attributes* record = VO_ll_append(list, piece(from, along));
            from = keyOf(*record, KEY_END);
            // Two times in three the next piece goes on in the direction of the last, and one in
            // six of those is turned back into a cusp. Otherwise it sets off anywhere. That gives
            // 5/9 smooth joints, 1/9 cusps and 1/3 others.
            along = below(3) ? (below(6) ? 1 : -1) * directionAt(*record, true) : direction();
        }
        // One chain in three is closed by a line back to its start, but never a chain of a single
        // piece. The curve can then have one piece more than `count`.
        if (list->next && below(3) == 0)
            VO_ll_append(list, static_cast<Attributes*>(MO_line_attribute_from_points(
                                   from.data(), keyOf(*list, KEY_START).data())));
        Dag_node* node = DAG_new_spline_node(MO_spline_from_attributes(list));
        DAG_insert_below(VO_getWorld(), node);
        MO_node_attach_attribute(node, list, list->kind);
        return node;
    }

    /// Something that a user might do to one piece. `isDone` then tells whether the piece is what it was told to be.
    bool reshape(Dag_node* node, std::function<bool()>& isDone) {
        Spline_surface* curve = DAG_get_spline_surface(node);
        Attributes* record = MO_get_curve_attributes(node);
        // Walks a random number of steps, at most up to the last record, so every piece of the
        // chain can be chosen.
        for (int i = below(VO_ll_length(record)); i > 0; --i) record = record->next;
        const MO_PieceEnd moved = below(2) ? MO_PIECE_END : MO_PIECE_START;
        const KeypointId key = moved == MO_PIECE_END ? KEY_END : KEY_START;
        const Point target = keyOf(*record, key) + number(0.01, 0.5) * direction();
        // The lambda copies what it needs, because it is called after this function has returned.
        // It reads the record again at that time, so the record must survive the edit. This
        // version serves for moved ends; the changes of sweep and radius below put their own in
        // its place.
        isDone = [=] { return distance(keyOf(*record, key), target) < 1e-9; };
        if (auto* line = dynamic_cast<LineAttributes*>(record))
            return MO_line_move_end_in_chain(curve, line, target.data(), moved);
        if (auto* piece = dynamic_cast<CurveAttributes*>(record))
            return MO_curve_piece_move_end_in_chain(curve, piece, target.data(), moved);
        // `chain` makes only lines, arcs and free-form pieces, so what is left must be an arc.
        auto* arc = static_cast<ArcAttributes*>(record);
        const int what = below(4);
        if (what == 0) return MO_arc_move_end_point(curve, arc, target.data(), moved);
        if (what == 1) {
            // Sweeps are in degrees. Edits build upon each other, so repeated growth by up to 1.3
            // could otherwise pass a full circle; 350 keeps the arc open.
            const double sweep = std::min(arc->sweep * number(0.7, 1.3), 350.0);
            isDone = [=] { return std::abs(arc->sweep - sweep) < 1e-9; };
            return MO_arc_set_sweep(curve, arc, sweep, moved);
        }
        // Between two lines the room may end before.
        const double radius = arc->radius * number(1, 1.5);
        // With neighbours on both sides any resulting radius is accepted here. The joints and the
        // spline are still checked by the caller.
        isDone = [=] { return std::abs(arc->radius - radius) < 1e-9 || (arc->next && arc->prev); };
        return what == 2 ? MO_arc_set_radius(curve, arc, radius)
                         : MO_arc_set_radius_keep_point(curve, arc, radius, key);
    }

    // The fixed seed gives every run of a test the same curves and edits, so a failure can be
    // repeated by its round and edit number. Each test has a fixture of its own and begins anew.
    std::mt19937 m_random{7};
    bool m_isFlat = true, m_isWeighted = false;
};

TEST_F(DescribedChains, StayJoinedAndSmooth) {
    int done = 0, refused = 0;
    for (int round = 0; round < 400; ++round) {
        Dag_node* node = chain(1 + below(7));
        for (int i = 0; i < 5; ++i) {
            SCOPED_TRACE(testing::Message() << "curve " << round << ", edit " << i);
            // Taken before the edit, as the joints afterwards are judged by what they were.
            const std::vector<Joint> former = jointsOf(node);
            const std::string before = stateOf(node);
            std::function<bool()> isAsTold;
            bool isDone = false;
            edit([&] { isDone = reshape(node, isAsTold); });
            const std::string after = stateOf(node);
            // A refusal has to be complete: not a single number may differ. There is nothing to
            // undo then, so the round goes on with its next edit.
            if (!isDone) {
                ++refused;
                ASSERT_EQ(after, before) << "a refused edit";
                continue;
            }
            ++done;
            EXPECT_TRUE(isAsTold());
            const std::vector<Joint> joints = jointsOf(node);
            for (size_t j = 0; j < joints.size(); ++j) {
                if (former[j].gap > 1e-6) continue;  // an open curve's ends
                ASSERT_LT(joints[j].gap, 1e-7) << "joint " << j;
                // Both smooth joints and cusps count as tangent, with a turn near 0 or near pi.
                // Each must stay what it was: comparing with the former turn keeps a cusp from
                // becoming smooth. Other corners may change their angle.
                const bool wasTangent = std::min(former[j].turn, M_PI - former[j].turn) < 1e-5;
                if (!former[j].isFree && !joints[j].isFree && wasTangent) {
                    ASSERT_NEAR(joints[j].turn, former[j].turn, 1e-5) << "joint " << j;
                }
            }
            ASSERT_NO_FATAL_FAILURE(expectCurveWhereRecordsSay(node));
            // The redo leaves the edit in place, so up to five edits add up on one curve, and
            // later ones meet the shapes that earlier ones made.
            undo();
            ASSERT_EQ(stateOf(node), before);
            redo();
            ASSERT_EQ(stateOf(node), after);
        }
    }
    // Guards against edits that are refused so often that little is tested. Of 2000 edits at most
    // 94 may be refused, since 94 is below 1906 / 20 = 95.
    EXPECT_LT(refused, done / 20);
}

/// A line to the east, a rounded corner and a line to the north
class RoundedCorner : public DescribedChains {
 protected:
    void SetUp() override {
        DescribedChains::SetUp();
        const double a[] = {0, 0, 0}, b[] = {4, 0, 0}, c[] = {5, 1, 0}, d[] = {5, 6, 0};
        // The corner's arc has its centre at (4, 1, 0) and radius 1. This point is on it at 45
        // degrees, halfway between `b` and `c`.
        const double middle[] = {4 + std::sqrt(0.5), 1 - std::sqrt(0.5), 0};
        Attributes *list = nullptr, *rounding = nullptr;
        zq_spline* spline = MO_arc_3pt(b, middle, c, &rounding, false);
        zq_delete(&spline);
        for (Attributes* record : {static_cast<Attributes*>(MO_line_attribute_from_points(a, b)), rounding,
                                   static_cast<Attributes*>(MO_line_attribute_from_points(c, d))})
            VO_ll_append(list, record);
        node = DAG_new_spline_node(MO_spline_from_attributes(list));
        DAG_insert_below(VO_getWorld(), node);
        MO_node_attach_attribute(node, list, list->kind);
        curve = DAG_get_spline_surface(node);
        // These pointers lead into the list that now hangs on the node. They serve as long as an
        // edit changes the records in place.
        arc = static_cast<ArcAttributes*>(rounding);
        east = static_cast<LineAttributes*>(list), north = static_cast<LineAttributes*>(arc->next);
    }
    // The lines would meet at (5, 0, 0), so an arc of radius r touches them at (5 - r, 0, 0) and
    // (5, r, 0). What remains of the lines is 5 - r and 6 - r long, and the quarter circle adds
    // pi/2 * r: about 10.571 in all for r = 1 and 11 for r = 0.
    void expectCorner(double radius) {
        SCOPED_TRACE(radius);
        EXPECT_NEAR(arc->radius, radius, 1e-9);
        EXPECT_LT(distance(pointOf(arc->start), Point(5 - radius, 0, 0)), 1e-9);
        EXPECT_LT(distance(pointOf(arc->end), Point(5, radius, 0)), 1e-9);
        const double length = 11 - 2 * radius + M_PI / 2 * radius;
        // Without weights it is nearly an arc.
        EXPECT_NEAR(zq_len_bs(DAG_get_zq_spline(node), 1e-9), length, 1e-5);
        // The third joint is left out, because it pairs the two ends of an open curve.
        for (const int i : {0, 1}) EXPECT_LT(jointsOf(node)[i].gap, 1e-9) << i;
    }

    Dag_node* node = nullptr;
    Spline_surface* curve = nullptr;
    ArcAttributes* arc = nullptr;
    LineAttributes *east = nullptr, *north = nullptr;
};

TEST_F(RoundedCorner, LosesBothEndsWithItsPivots) {
    const std::string before = stateOf(node);
    ASSERT_EQ(MO_get_world_rotate_pivot(node), Point(0, 0, 0)) << "where the line begins";
    edit([&] {
        // The east line takes the domain from 0 to 1 and the arc the next pi/2. The first cut is
        // therefore at (2, 0, 0), halfway along the line. The second still counts in the same
        // parameters, so cutting the start mustn't make the domain begin at 0 again.
        EXPECT_TRUE(MO_cut_curve_end(node, 0.5, MO_PIECE_START));
        EXPECT_TRUE(MO_cut_curve_end(node, 1 + M_PI / 4, MO_PIECE_END));  // in the middle of the arc
    });
    EXPECT_LT(distance(MO_get_world_rotate_pivot(node), Point(2, 0, 0)), 1e-9);
    const Attributes* const list = MO_get_curve_attributes(node);
    // Half the line and half the arc are left. The arc keeps its radius and loses half of its 90
    // degrees, and the line to the north is gone.
    ASSERT_EQ(VO_ll_length(list), 2);
    EXPECT_LT(distance(keyOf(*list, KEY_START), Point(2, 0, 0)), 1e-9);
    const auto* const rounding = dynamic_cast<const ArcAttributes*>(list->next);
    ASSERT_TRUE(rounding);
    EXPECT_NEAR(rounding->radius, 1, 1e-9);
    EXPECT_NEAR(rounding->sweep, 45, 1e-6);
    undo();
    EXPECT_EQ(stateOf(node), before);
    EXPECT_EQ(MO_get_world_rotate_pivot(node), Point(0, 0, 0));
}

/// Nothing joins it: what was straight stays straight, and as simple as it was.
TEST_F(DescribedChains, LoneCurvesFollowTheirEnds) {
    for (const int degree : {1, 3}) {
        const double from[] = {0, 0, 0}, to[] = {9, 0, 0}, target[] = {9, 6, 0};
        zq_spline* spline = zq_bs_line_2pt(from, to);
        zq_set_deg_bs(spline, degree);
        // The record gets a copy here as well, since the spline itself goes to the node.
        CurveAttributes* const piece = MO_curve_attribute_from_spline(spline, true);
        Dag_node* const node = DAG_new_spline_node(spline);
        DAG_insert_below(VO_getWorld(), node);
        MO_node_attach_attribute(node, piece, piece->kind);
        ASSERT_TRUE(
            MO_curve_piece_move_end_in_chain(DAG_get_spline_surface(node), piece, target, MO_PIECE_END));
        // The control points must be spread evenly along the new line. For degree 3 they are at
        // (0, 0, 0), (3, 2, 0), (6, 4, 0) and (9, 6, 0), whereas moving only the last one would
        // bend the curve.
        const zq_spline& now = *DAG_get_zq_spline(node);
        EXPECT_EQ(now.degree, degree);
        for (int i = 0; i <= degree; ++i)
            EXPECT_LT(distance(Point(now.cv(i)), Point(9. * i / degree, 6. * i / degree, 0)), 1e-9);
    }
}

TEST_F(RoundedCorner, SlidesAlongItsLines) {
    const struct {
        double asked, expected;
    } rows[] = {{2, 2}, {100, 5}, {1, 1}, {0, 0}, {3, 3}, {5, 5}, {0, 0}, {1, 1}};
    for (const auto& [asked, expected] : rows) {
        ASSERT_TRUE(MO_arc_set_radius(curve, arc, asked)) << asked;
        expectCorner(expected);
    }
    // Key points of what has no length are hidden, but for one.
    MO_arc_set_radius(curve, arc, 0);
    EXPECT_TRUE(MO_find_key_point(arc, KEY_CENTRE)->display);
    MO_arc_set_radius(curve, arc, 1);
    EXPECT_FALSE(MO_find_key_point(arc, KEY_CENTRE)->display);
}

TEST_F(RoundedCorner, MayHaveBeenJoinedWithinATolerance) {
    LineFields& line = *north;
    // Moves the start of the north line off the end of the arc by 5e-5, far more than rounding
    // would. The edits that follow must still take the pieces as joined.
    line.first[0] += 5e-5;
    ASSERT_TRUE(MO_line_move_end_in_chain(curve, east, Point(-1, 0, 0).data(), MO_PIECE_START));
    ASSERT_TRUE(MO_arc_set_radius(curve, arc, 2));
    // A target that isn't a number has to be refused.
    EXPECT_FALSE(MO_line_move_end_in_chain(curve, east, Point(NAN, 0, 0).data(), MO_PIECE_START));
}

TEST_F(RoundedCorner, TakesThePivotsOfItsNodeAlong) {
    // Both pivots are put on the centre of the arc. With radius 2 the centre moves from (4, 1, 0)
    // to (3, 2, 0), and pivots that lie on it have to go with it.
    for (const Pivot pivot : {Pivot::Rotate, Pivot::Scale}) pivot_set_position(node, pivot, Point(4, 1, 0));
    edit([&] { MO_arc_set_radius(curve, arc, 2); });
    EXPECT_LT(distance(MO_get_world_rotate_pivot(node), Point(3, 2, 0)), 1e-9);
    undo();
    EXPECT_LT(distance(MO_get_world_scale_pivot(node), Point(4, 1, 0)), 1e-9);
}

TEST_F(RoundedCorner, StaysWhatItIsUnderAMatrix) {
    // Arcs can't be stretched: they become free-form pieces, and lines stay lines.
    const double wider[4][4] = {{2, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
    const std::string before = stateOf(node);
    edit([&] { MO_transform_dag_geometry(AffineMatrix(wider), node); });
    // The list is fetched anew, because the arc's place has been taken by a record of another kind
    // and the fixture's `arc` no longer stands for the second piece.
    const Attributes* list = MO_get_curve_attributes(node);
    ASSERT_EQ(VO_ll_length(list), 3);
    EXPECT_EQ(list->next->kind, ATTRIBUTE_CURVE);
    EXPECT_EQ(list->next->next->kind, ATTRIBUTE_LINE);
    expectCurveWhereRecordsSay(node);
    undo();
    EXPECT_EQ(stateOf(node), before);
}

TEST_F(DescribedChains, AreCutAtTheirKeyPoints) {
    int cuts = 0;
    for (int round = 0; round < 60; ++round) {
        SCOPED_TRACE(round);
        Dag_node* node = chain(1 + below(5));
        const double length = zq_len_bs(DAG_get_zq_spline(node), 1e-9);
        // Every key point of every piece is a candidate, including centres, which needn't lie on
        // the curve, and the outer ends, where there is nothing to cut off.
        std::vector<const Keypoint*> keys;
        for (const Attributes* record = MO_get_curve_attributes(node); record; record = record->next)
            for (const Keypoint* key = record->keyPoints; key; key = key->next) keys.push_back(key);
        const Keypoint* key = keys[below(keys.size())];
        // The place is copied before the cut, since the key point belongs to a record that the cut
        // may change.
        const Point place(key->position);
        const std::string before = stateOf(node);
        Dag_node* rest = nullptr;
        edit([&] { rest = MO_split_attributes_at_key_point(node, key); });
        if (!rest) {
            EXPECT_EQ(stateOf(node), before);
            continue;
        }
        ++cuts;
        double meeting[2][3];
        const zq_spline *first = DAG_get_zq_spline(node), *second = DAG_get_zq_spline(rest);
        // The first part must end and the rest begin where the key point was.
        zq_eval1_0(first->end(), first, meeting[0]);
        zq_eval1_0(second->start(), second, meeting[1]);
        for (const double* end : meeting) EXPECT_LT(distance(Point(end), place), 1e-6);
        double sum = 0;
        // Lengths are compared in two ways: each part's spline with the one built from its
        // records, and both parts together with the whole. A cut that changed only the splines
        // would fail the first.
        for (const Dag_node* part : {node, rest}) {
            sum += zq_len_bs(DAG_get_zq_spline(part), 1e-9);
            zq_spline* described = MO_spline_from_attributes(MO_get_curve_attributes(part));
            EXPECT_NEAR(zq_len_bs(described, 1e-9), zq_len_bs(DAG_get_zq_spline(part), 1e-9), 1e-6);
            zq_delete(&described);
        }
        EXPECT_NEAR(sum, length, 1e-6);
        undo();
        EXPECT_EQ(stateOf(node), before);
    }
    EXPECT_GT(cuts, 25) << "the others were ends and centres";
}

TEST_F(DescribedChains, LoseAnEndAndKeepTheRest) {
    for (int round = 0; round < 100; ++round) {
        SCOPED_TRACE(round);
        Dag_node* node = chain(1 + below(5));
        const std::vector<Joint> joints = jointsOf(node);
        // A turn above 3 is nearly pi, a cusp. Curves that have one are left out altogether.
        if (std::ranges::any_of(joints, [](const Joint& joint) { return joint.turn > 3; }))
            continue;  // nobody draws back over a line
        const zq_spline& curve = *DAG_get_zq_spline(node);
        const MO_PieceEnd gone = below(2) ? MO_PIECE_END : MO_PIECE_START;
        // Two times in three the cut is somewhere within the domain, otherwise at a knot. A knot
        // can be where pieces meet, or an end of the domain, where the cut must be refused and
        // change nothing.
        const double t = below(3) ? std::lerp(curve.start(), curve.end(), number(0.01, 0.99))
                                  : curve.knots[curve.degree + below(curve.spans)];
        const bool isInside = t > curve.start() && t < curve.end();
        double left[2][3];
        // What is to remain is measured before the cut, because `curve` refers to the node's
        // spline, which the cut alters. If the start goes at t = 1.2 in a domain from 0 to 3, the
        // ends left are the points at 1.2 and 3, and the length is taken between them.
        zq_eval_bs_0(gone == MO_PIECE_START ? t : curve.start(), &curve, left[0]);
        zq_eval_bs_0(gone == MO_PIECE_END ? t : curve.end(), &curve, left[1]);
        const double length = gone == MO_PIECE_START ? zq_len_seg_Rom(&curve, t, curve.end(), 1e-9)
                                                     : zq_len_seg_Rom(&curve, curve.start(), t, 1e-9);
        const std::string before = stateOf(node);
        edit([&] { EXPECT_EQ(MO_cut_curve_end(node, t, gone), isInside); });
        const std::string after = stateOf(node);
        if (!isInside) {
            EXPECT_EQ(after, before);
            continue;
        }
        const Attributes* const list = MO_get_curve_attributes(node);
        ASSERT_TRUE(list);
        EXPECT_LT(distance(keyOf(*list, KEY_START), Point(left[0])), 1e-6);
        EXPECT_LT(distance(keyOf(*VO_ll_last(list), KEY_END), Point(left[1])), 1e-6);
        const ZqOwned<zq_spline> described(MO_spline_from_attributes(list));
        // Records and spline are measured separately, so neither can have been cut without the
        // other.
        EXPECT_NEAR(zq_len_bs(described.get(), 1e-9), length, 1e-5);
        EXPECT_NEAR(zq_len_bs(DAG_get_zq_spline(node), 1e-9), length, 1e-5);
        undo();
        EXPECT_EQ(stateOf(node), before);
        redo();
        EXPECT_EQ(stateOf(node), after);
    }
}

class Ellipses : public Scene {
 protected:
    /// From 30 to 200 degrees, in a tilted plane
    void SetUp() override {
        Scene::SetUp();
        Attributes* record = nullptr;
        // The ends are given as points, here at 30 and 200 degrees. The angle is the ellipse's
        // parameter: at 0 it gives the end of `a`, at pi/2 the end of `b`.
        const Point start = at(centre, a, b, kFrom), end = at(centre, a, b, kTo);
        zq_spline* spline =
            MO_ellipse_create(centre.data(), a.data(), b.data(), start.data(), end.data(), &record);
        node = DAG_new_spline_node(spline);
        DAG_insert_below(VO_getWorld(), node);
        MO_node_attach_attribute(node, record, record->kind);
        curve = DAG_get_spline_surface(node);
        ellipse = static_cast<ConicAttributes*>(record);
    }
    static Point at(const Point& centre, const Vector& a, const Vector& b, double t) {
        return centre + std::cos(t) * a + std::sin(t) * b;
    }
    void expectEllipse(const Point& c, const Vector& u, const Vector& v) {
        const zq_spline* spline = DAG_get_zq_spline(node);
        for (const double part : {0.0, 0.3, 0.8, 1.0}) {
            double place[3];
            zq_eval1_0(spline->start() + part * (spline->end() - spline->start()), spline, place);
            const Vector spoke = Point(place) - c;
            // `u` and `v` must be at right angles. Then x and y are the shares of each in the
            // spoke, which are the cosine and sine of the parameter on the ellipse, so their
            // squares add up to 1. What the two shares leave over is the distance from the plane.
            const double x = dot(spoke, u) / u.length2(), y = dot(spoke, v) / v.length2();
            EXPECT_NEAR(x * x + y * y, 1, 1e-9);
            EXPECT_LT((spoke - x * u - y * v).length(), 1e-9) << "out of the plane";
            // Only the ends are compared with exact places. In between, the spline may run at
            // another pace than the angle, so being on the ellipse is enough.
            if (part == 0 || part == 1) {
                EXPECT_LT(distance(Point(place), at(c, u, v, part ? kTo : kFrom)), 1e-9);
            }
        }
        EXPECT_LT(distance(keyOf(*ellipse, KEY_CENTRE), c), 1e-9);
        EXPECT_LT(distance(keyOf(*ellipse, KEY_END), at(c, u, v, kTo)), 1e-9);
    }

    static constexpr double kFrom = M_PI / 6, kTo = M_PI * 10 / 9;
    const Point centre{1, 2, 3};
    // At right angles to each other, with half lengths 5 and 2, so the whole axes measure 10 and
    // 4.
    const Vector a{3, 0, 4}, b{0, 2, 0};
    Dag_node* node = nullptr;
    Spline_surface* curve = nullptr;
    ConicAttributes* ellipse = nullptr;
};

TEST_F(Ellipses, AreReshapedByTheirAxes) {
    expectEllipse(centre, a, b);
    const std::string before = stateOf(node);
    // The length asked for is that of the whole axis: 20 instead of 10 doubles `a`, and 6 instead
    // of 4 further down makes `b` half as long again.
    edit([&] { ASSERT_TRUE(MO_ellipse_set_axis_length(curve, ellipse, 20, true)); });
    expectEllipse(centre, 2 * a, b);
    undo();
    EXPECT_EQ(stateOf(node), before);

    ASSERT_TRUE(MO_ellipse_set_axis_length(curve, ellipse, 6, false));
    expectEllipse(centre, a, 1.5 * b);
    ASSERT_TRUE(MO_ellipse_move_centre(curve, ellipse, Point(0, 0, 0).data()));
    expectEllipse(Point(0, 0, 0), a, 1.5 * b);
    // The other end stays, and the other axis keeps its proportion.
    const Point target = Point(0, 0, 0) + 2 * a;
    ASSERT_TRUE(MO_ellipse_move_axis_point(curve, ellipse, target.data(), MO_MAJOR_END, {false, false}));
    // The major axis ran from -a to a. With one end moved to 2a and the other staying, its middle
    // is 0.5a and its half 1.5a. The minor axis grows by the same 1.5, from 1.5b to 2.25b.
    expectEllipse(Point(0, 0, 0) + 0.5 * a, 1.5 * a, 2.25 * b);

    const std::string last = stateOf(node);
    EXPECT_FALSE(MO_ellipse_set_axis_length(curve, ellipse, 0, true));
    // The target is the present centre, which would leave the axis without length, so this is
    // refused like the length 0 above.
    EXPECT_FALSE(MO_ellipse_move_axis_point(curve, ellipse, (Point(0, 0, 0) + 0.5 * a).data(), MO_MAJOR_END));
    EXPECT_EQ(stateOf(node), last);
}

/// What is exact stays so. A curve without weights gets none where the user wants none.
TEST_F(Ellipses, GetWeightsOnlyWhereTheUserAllowsThem) {
    constexpr const char* kOption = "mo_allow_rat_curves_surfaces";
    // The option outlives this test, so its value is put back at the end. The checks use EXPECT,
    // which doesn't leave the function before that.
    const int before = tuiIntegerOption(kOption);
    // The lengths passed in alternate between 20 and 10, so every call changes the ellipse and
    // rebuilds its curve. The domain must still end at the angle `kTo`.
    const auto hasWeightsAfterEdit = [&](double length) {
        EXPECT_TRUE(MO_ellipse_set_axis_length(curve, ellipse, length, true));
        EXPECT_NEAR(DAG_get_zq_spline(node)->end(), kTo, 1e-9);
        return MC_is_rational(DAG_get_zq_spline(node), 0);
    };
    tuiSetIntegerOption(kOption, 0);
    // The curve is exact to begin with and keeps its weights although the option is off. Once they
    // are removed it stays without them, until the option is switched on.
    EXPECT_TRUE(hasWeightsAfterEdit(20));
    MO_make_curve_nonrational(DAG_get_zq_spline(node), 1e-3);
    EXPECT_FALSE(hasWeightsAfterEdit(10));
    tuiSetIntegerOption(kOption, 1);
    EXPECT_TRUE(hasWeightsAfterEdit(20));
    tuiSetIntegerOption(kOption, before);
}

TEST_F(Ellipses, AreCutInQuarters) {
    // This key point lies at 180 degrees, within the piece from 30 to 200, so there is something
    // left on both sides.
    Dag_node* rest = MO_split_attributes_at_key_point(node, MO_find_key_point(ellipse, KEY_HALF));
    ASSERT_NE(rest, nullptr);
    const auto* second = static_cast<const ConicAttributes*>(MO_get_curve_attributes(rest));
    EXPECT_LT(distance(Point(second->majorEnd), centre - a), 1e-9);
    // The rest goes from 180 to 200 degrees, about 0.349. A conic's sweep is in radians, unlike
    // that of an arc.
    EXPECT_NEAR(second->sweep, kTo - M_PI, 1e-9);
    zq_spline* described = MO_spline_from_attributes(second);
    EXPECT_NEAR(zq_len_bs(described, 1e-9), zq_len_bs(DAG_get_zq_spline(rest), 1e-9), 1e-7);
    zq_delete(&described);
}

}  // namespace
