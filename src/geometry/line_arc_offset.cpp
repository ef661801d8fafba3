/*
 * Offsets a curve that is described by line and arc records by moving the records and building a
 * new spline from them. Each record of a copied list becomes a piece with its ends and the
 * directions to its left. Joints are moved first, as they settle the ends that lines are then
 * drawn between, while arcs change their radius. What cannot be kept as the same row of lines and
 * arcs gives null, and the list passed in stays as it was.
 */
#include "geometry/line_arc_offset.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "nurbs/build.h"
#include "scene/described/described_curves.h"

using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr double kSame = 1e-6;

// The record is borrowed from the copied list, which must outlive the piece.
struct Piece {
    Attributes* record;
    ArcAttributes* arc = nullptr;  ///< null for lines
    Point ends[2];
    Vector sides[2];  ///< the way to the left at both ends
};

/// False for other records than lines and arcs.
bool describe(Attributes* record, const Vector& normal, Piece& piece) {
    piece.record = record;
    Vector tangents[2];
    if (record->kind == ATTRIBUTE_LINE) {
        const LineFields& line = *static_cast<LineAttributes*>(record);
        piece.ends[0] = Point(line.first), piece.ends[1] = Point(line.second);
        tangents[0] = tangents[1] = piece.ends[1] - piece.ends[0];
    } else if (record->kind == ATTRIBUTE_ARC) {
        piece.arc = static_cast<ArcAttributes*>(record);
        piece.ends[0] = Point(piece.arc->start), piece.ends[1] = Point(piece.arc->end);
        // The tangent of an arc is its normal crossed with the radius to that end, so it follows
        // the arc's own sense of turning.
        for (const int end : {0, 1})
            tangents[end] = cross(Vector(piece.arc->normal), piece.ends[end] - Point(piece.arc->centre));
    } else {
        return false;
    }
    for (const int end : {0, 1}) {
        piece.sides[end] = cross(normal, tangents[end]);
        // Fails for a line without length and for a tangent along the normal, as neither has a
        // left side.
        if (!piece.sides[end].normalize()) return false;
    }
    return true;
}

/// Where two pieces meet after each has moved to its side. False for corners with an arc, and where a line turns back.
bool moveJoint(Piece& before, Piece& behind, double distance) {
    const Vector &a = before.sides[1], &b = behind.sides[0];
    const bool isCorner = (a - b).length() > kSame;
    // Refusing sums near 0 also keeps the division below away from zero.
    if ((isCorner && (before.arc || behind.arc)) || 1 + dot(a, b) < kSame) return false;
    // Moves the corner so far that both lines shift by exactly the distance. For sides (1, 0) and
    // (0, 1) that is (1, 1) times the distance, and for equal sides it is just the side.
    before.ends[1] = behind.ends[0] = behind.ends[0] + (a + b) * (distance / (1 + dot(a, b)));
    return true;
}

bool moveArc(Piece& piece, double distance, const Vector& normal, bool isAlone) {
    ArcAttributes& arc = *piece.arc;
    // An arc that turns left about the normal has its centre on the left, so a positive distance
    // shrinks it: radius 5 and distance 2 give 3, or 7 if it turns the other way.
    double radius = arc.radius + (dot(Vector(arc.normal), normal) > 0 ? -distance : distance);
    const bool isCircle = std::abs(arc.sweep - 360) <= 1e-9;
    // A full circle moved past its centre is a circle again: 5 less 8 gives -3, taken as 3. Other
    // arcs fail there.
    if (isAlone && isCircle) radius = std::abs(radius);
    if (radius <= -kSame) return false;
    radius = std::max(radius, kSame);
    const Point centre(arc.centre);
    for (double* end : {arc.start, arc.end}) {
        // Scales from the centre by new over old radius, so the record's radius may only be
        // overwritten afterwards.
        const Point moved = centre + (Point(end) - centre) * (radius / arc.radius);
        std::copy_n(moved.data(), 3, end);
    }
    arc.radius = radius;
    MO_arc_drop_planar_form(arc);
    MO_arc_update_key_points(&arc);
    return true;
}

bool moveLine(Piece& piece) {
    auto* line = static_cast<LineAttributes*>(piece.record);
    const LineFields& fields = *line;
    const Vector before = Point(fields.second) - Point(fields.first), now = piece.ends[1] - piece.ends[0];
    // A line whose corners have passed each other would run backwards. With length 4 and 3 lost at
    // both ends, -2 remains, and the offset fails.
    if (!(dot(before, now) > 0)) return false;
    LineAttributes* moved = MO_line_attribute_from_points(piece.ends[0].data(), piece.ends[1].data());
    // The record keeps its place in the list and takes only the new values. The old ones go with
    // the temporary record.
    MO_exchange_attribute_values(line, moved);
    MO_free_attribute(moved);
    return true;
}

}  // namespace

zq_spline* MC_offset_line_arc_curve(const Attributes* list, double distance, const Vector& normal,
                                    int degree) {
    struct Free {
        void operator()(Attributes* a) const { MO_free_attribute_list(a); }
    };
    const Normal up(normal);
    std::unique_ptr<Attributes, Free> moved(MO_copy_attribute_list(list));
    std::vector<Piece> pieces;
    for (Attributes* record = moved.get(); record; record = record->next)
        if (!describe(record, up, pieces.emplace_back())) return nullptr;
    if (pieces.empty()) return nullptr;

    Piece &first = pieces.front(), &last = pieces.back();
    // Found before anything moves, since the ends change below. A single piece never counts as
    // closed; moveArc deals with a full circle.
    const bool isClosed = pieces.size() > 1 && (first.ends[0] - last.ends[1]).length() < kSame;
    // Each step compares ends that haven't been moved yet, as a joint changes only the end before
    // it and the start behind it.
    for (size_t i = 1; i < pieces.size(); ++i)
        if ((pieces[i - 1].ends[1] - pieces[i].ends[0]).length() > kSame ||
            !moveJoint(pieces[i - 1], pieces[i], distance))
            return nullptr;
    if (isClosed) {
        if (!moveJoint(last, first, distance)) return nullptr;
    } else {
        first.ends[0] += first.sides[0] * distance;
        last.ends[1] += last.sides[1] * distance;
    }
    for (Piece& piece : pieces)
        if (!(piece.arc ? moveArc(piece, distance, up, pieces.size() == 1) : moveLine(piece))) return nullptr;

    zq_spline* spline = MO_spline_from_attributes(moved.get(), degree);
    // The list is let go only when the spline has taken it. Otherwise it is freed on return, and
    // the spline is returned without it.
    if (spline && MO_attach_attribute(spline, moved.get())) moved.release();
    return spline;
}
