#include "scene/described/chain.h"

#include <algorithm>
#include <cmath>

#include "base/linear.h"
#include "base/rounding.h"
#include "scene/described/curve_pieces.h"
#include "scene/described/described_curves.h"

using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::toRadians;
using qxLinear::Vector;

namespace {

using qx::kNothing;
/// Lengths and angles that come from the same place by different ways
constexpr double kSame = 1e-6;

MO_Passage ellipseEnd(const ConicFields& conic, MO_PieceEnd end) {
    const Point place(end == MO_PIECE_END ? conic.end : conic.start), centre(conic.centre);
    const Vector a = Point(conic.majorEnd) - centre, b = Point(conic.minorEnd) - centre;
    const double cosine = dot(place - centre, a) / a.length2(), sine = dot(place - centre, b) / b.length2();
    return {place, Vector(Normal(cosine * b - sine * a))};
}

}  // namespace

MO_Passage MO_piece_end(const Attributes& record, MO_PieceEnd end) {
    const bool isEnd = end == MO_PIECE_END;
    if (const ArcFields* arc = dynamic_cast<const ArcAttributes*>(&record)) {
        const Point place(isEnd ? arc->end : arc->start);
        const Vector along = cross(Vector(arc->normal), place - Point(arc->centre));
        return {place, Vector(Normal(along))};
    }
    if (const LineFields* line = dynamic_cast<const LineAttributes*>(&record)) {
        const Point first(line->first), second(line->second);
        // One that has given its length to a fillet is left with rounding, which points anywhere.
        if (distance(first, second) <= kNothing) return {isEnd ? second : first};
        return {isEnd ? second : first, Vector(Normal(second - first))};
    }
    if (auto* curve = dynamic_cast<const CurveAttributes*>(&record)) return MO_curve_piece_end(*curve, end);
    const ConicFields* conic = dynamic_cast<const ConicAttributes*>(&record);
    if (conic && conic->form == 1) return ellipseEnd(*conic, end);
    const Keypoint* key = MO_find_key_point(&record, isEnd ? KEY_END : KEY_START);
    return {key ? Point(key->position) : Point()};
}

int MO_piece_tangency(const Attributes& before, const Attributes& after) {
    constexpr double kTangent = 1.5e-3;
    if (before.kind == ATTRIBUTE_LINE && after.kind == ATTRIBUTE_LINE) return 0;
    const MO_Passage arriving = MO_piece_end(before, MO_PIECE_END),
                     leaving = MO_piece_end(after, MO_PIECE_START);
    const bool isTangent = arriving.hasDirection() && leaving.hasDirection() &&
                           cross(arriving.direction, leaving.direction).length() <= kTangent;
    return !isTangent ? 0 : dot(arriving.direction, leaving.direction) > 0 ? 1 : -1;
}

// ---- How the pieces meet

MO_Chain::MO_Chain(Attributes* list) {
    for (Attributes* record = list; record; record = record->next)
        m_pieces.push_back({record, MO_piece_end(*record, MO_PIECE_START),
                            MO_piece_end(*record, MO_PIECE_END), MO_attribute_is_valid(record)});
    const size_t count = m_pieces.size();
    m_isClosed = count > 1 && distance(m_pieces.front().start.place, m_pieces.back().end.place) <= kSame;

    // From the last piece that has a length, across those without, to the next one that has
    std::vector<size_t> whole;
    for (size_t i = 0; i < count; ++i)
        if (m_pieces[i].hadLength) whole.push_back(i);
    for (size_t k = 0; k + !m_isClosed < whole.size(); ++k) {
        const size_t from = whole[k], to = whole[(k + 1) % whole.size()];
        const int tangency = MO_piece_tangency(*m_pieces[from].record, *m_pieces[to].record);
        for (size_t i = from; i != to; i = (i + 1) % count) m_pieces[i].joint = tangency;
    }
}

size_t MO_Chain::indexOf(const Attributes& record) const {
    return std::ranges::find(m_pieces, &record, &Piece::record) - m_pieces.begin();
}

std::optional<size_t> MO_Chain::beside(size_t i, MO_PieceEnd end) const {
    const size_t count = m_pieces.size();
    if (!m_isClosed && i == (end == MO_PIECE_END ? count - 1 : 0)) return {};
    return (i + (end == MO_PIECE_END ? 1 : count - 1)) % count;
}

Attributes* MO_Chain::neighbour(const Attributes& record, MO_PieceEnd end) const {
    const std::optional<size_t> i = beside(indexOf(record), end);
    return i ? m_pieces[*i].record : nullptr;
}

int MO_Chain::tangencyAt(size_t i, MO_PieceEnd end) const {
    const std::optional<size_t> other = beside(i, end);
    return !other ? 0 : m_pieces[end == MO_PIECE_END ? i : *other].joint;
}
int MO_Chain::tangency(const Attributes& record, MO_PieceEnd end) const {
    return tangencyAt(indexOf(record), end);
}

// ---- Following

namespace {

void setLine(LineFields& line, MO_PieceEnd end, const Point& place) {
    std::copy_n(place.data(), 3, end == MO_PIECE_END ? line.second : line.first);
}

void fitLine(LineFields& line, MO_PieceEnd end, const MO_Passage& passage) {
    const Point first(line.first), second(line.second), other = end == MO_PIECE_END ? first : second;
    setLine(line, end, passage.place);
    if (!passage.hasDirection()) return;
    const Vector away = end == MO_PIECE_START ? passage.direction : -passage.direction;
    const Vector rest = other - passage.place;
    const double ahead = dot(rest, away);
    if (rest.length() <= kNothing || (ahead > 0 && cross(rest, away).length() <= kSame * ahead)) return;
    setLine(line, MO_opposite(end), passage.place + distance(first, second) * away);
}

/// A line that had given all its length to a fillet gets some back.
bool growsAgain(Attributes& record, MO_PieceEnd end, const MO_Passage& passage) {
    LineFields* line = dynamic_cast<LineAttributes*>(&record);
    if (!line || !passage.hasDirection()) return false;
    const Vector away = end == MO_PIECE_START ? passage.direction : -passage.direction;
    const Vector rest = Point(line->first) - passage.place;
    if (!(dot(rest, away) > kSame) || cross(rest, away).length() > kSame * rest.length()) return false;
    setLine(*line, end, passage.place);
    return true;
}

/// What has no length goes where its neighbours meet.
void shrinkTo(Attributes& record, const Point& place) {
    if (LineFields* line = dynamic_cast<LineAttributes*>(&record))
        for (const MO_PieceEnd end : {MO_PIECE_START, MO_PIECE_END}) setLine(*line, end, place);
    if (ArcFields* arc = dynamic_cast<ArcAttributes*>(&record)) MO_arc_scale(*arc, place, 0);
}

}  // namespace

/// The arc goes on to the line behind it, as a fillet does, and that line stays where it is.
bool MO_Chain::slide(ArcFields& arc, size_t behind, MO_PieceEnd end, const MO_Passage& passage) const {
    const Attributes& line = *m_pieces[behind].record;
    if (line.kind != ATTRIBUTE_LINE || !MO_attribute_is_valid(&line)) return false;
    const bool forwards = end == MO_PIECE_START;
    const MO_Passage from = forwards ? passage : passage.reversed();
    const MO_Passage near = MO_piece_end(line, end);
    const Vector along = forwards ? near.direction : -near.direction;
    // Both tangents of an arc reach equally far to where they meet; beyond a half circle they meet behind it.
    const Vector way = near.place - from.place, normal = cross(from.direction, along);
    if (!(normal.length() > kSame) || std::abs(dot(way, Vector(Normal(normal)))) > kSame) return false;
    const double reach = dot(cross(way, along), normal) / normal.length2();
    const double corner = dot(cross(way, from.direction), normal) / normal.length2();
    if (std::abs(reach) <= kSame || (reach > 0) != (arc.sweep < 180)) return false;
    const Point touch = near.place + (corner + reach) * along;
    if (dot(MO_piece_end(line, MO_opposite(end)).place - touch, along) <= kSame) return false;
    return forwards ? MO_arc_set_leaving(arc, passage, touch) : MO_arc_set_arriving(arc, touch, passage);
}

bool MO_Chain::fit(Attributes& record, MO_PieceEnd end, const MO_Passage& passage) {
    return fitAt(indexOf(record), end, passage);
}

bool MO_Chain::fitAt(size_t i, MO_PieceEnd end, const MO_Passage& passage) {
    Attributes& record = *m_pieces[i].record;
    const MO_PieceEnd other = MO_opposite(end);
    if (auto* curve = dynamic_cast<CurveAttributes*>(&record)) {
        const bool isAlone = m_pieces.size() == 1 && !passage.hasDirection();
        return isAlone ? MO_curve_piece_drag_end(*curve, end, passage.place)
                       : MO_curve_piece_move_end(*curve, end, passage);
    }
    if (auto* line = dynamic_cast<LineAttributes*>(&record)) {
        fitLine(*line, end, passage);
        return true;
    }
    auto* arc = dynamic_cast<ArcAttributes*>(&record);
    if (!arc) return false;
    const MO_Passage stays = MO_piece_end(record, other);
    const auto between = [&](const MO_Passage& directed, MO_PieceEnd at, const Point& to) {
        return at == MO_PIECE_START ? MO_arc_set_leaving(*arc, directed, to)
                                    : MO_arc_set_arriving(*arc, to, directed);
    };
    if (!passage.hasDirection()) return between(stays, other, passage.place);
    if (tangencyAt(i, other) == 1 && slide(*arc, *beside(i, other), end, passage)) return true;
    return between(passage, end, stays.place);
}

bool MO_Chain::spread(size_t changed, MO_PieceEnd side) {
    const MO_PieceEnd near = MO_opposite(side);
    const Piece& first = m_pieces[changed];
    MO_Passage was = side == MO_PIECE_END ? first.end : first.start, now = MO_piece_end(*first.record, side);
    if (!now.hasDirection()) now.direction = was.direction;  // a corner between lines that stay as they are
    for (std::optional<size_t> i = beside(changed, side); i; i = beside(*i, side)) {
        const int tangency = tangencyAt(*i, near);
        const bool hasTurned = tangency && (now.direction - was.direction).length() > kNothing;
        if (distance(now.place, was.place) <= kNothing && !hasTurned) return true;
        if (*i == changed) return false;  // all round a closed curve, and nobody could give way
        Attributes& record = *m_pieces[*i].record;
        m_pieces[*i].hasChanged = true;
        if (!MO_attribute_is_valid(&record)) {
            if (growsAgain(record, near, now)) return true;
            shrinkTo(record, now.place);
            continue;
        }
        was = MO_piece_end(record, side);
        if (!fitAt(*i, near, {now.place, tangency * now.direction})) return false;
        now = MO_piece_end(record, side);
    }
    return true;
}

/// What came from both sides may disagree where it meets.
bool MO_Chain::holdsBehind(size_t i) const {
    const std::optional<size_t> next = beside(i, MO_PIECE_END);
    if (!next || !(m_pieces[i].hasChanged || m_pieces[*next].hasChanged)) return true;
    const Attributes &before = *m_pieces[i].record, &after = *m_pieces[*next].record;
    const MO_Passage arriving = MO_piece_end(before, MO_PIECE_END),
                     leaving = MO_piece_end(after, MO_PIECE_START);
    // Curves are joined within a tolerance.
    const double former = distance(m_pieces[i].end.place, m_pieces[*next].start.place);
    if (!(distance(arriving.place, leaving.place) <= former + kSame)) return false;
    const bool areWhole = MO_attribute_is_valid(&before) && MO_attribute_is_valid(&after);
    const int joint = m_pieces[i].joint;
    return !areWhole || !joint || MO_piece_tangency(before, after) == joint;
}

namespace {

void placeKeyPoints(Attributes& record) {
    if (auto* arc = dynamic_cast<ArcAttributes*>(&record)) {
        MO_arc_drop_planar_form(*arc);
        return MO_arc_update_key_points(arc);
    }
    if (record.kind == ATTRIBUTE_CONIC) return;  // has them already
    const Point start = MO_piece_end(record, MO_PIECE_START).place,
                end = MO_piece_end(record, MO_PIECE_END).place;
    for (Keypoint* key = record.keyPoints; key; key = key->next) {
        const Point place = key->id == KEY_START ? start
                            : key->id == KEY_END ? end
                                                 : start + 0.5 * (end - start);
        std::copy_n(place.data(), 3, key->position);
    }
}

}  // namespace

bool MO_Chain::follow(const Attributes& changed) {
    const size_t first = indexOf(changed);
    m_pieces[first].hasChanged = true;
    if (!spread(first, MO_PIECE_END) || !spread(first, MO_PIECE_START)) return false;
    for (size_t i = 0; i < m_pieces.size(); ++i)
        if (!holdsBehind(i)) return false;
    for (const Piece& piece : m_pieces) {
        if (!piece.hasChanged) continue;
        placeKeyPoints(*piece.record);
        const bool hasLength = MO_attribute_is_valid(piece.record);
        if (hasLength && !piece.hadLength) MO_show_key_points(piece.record);
        if (!hasLength) MO_hide_key_points_except(piece.record, MO_find_key_point(piece.record, KEY_START));
    }
    return true;
}

// ---- Arcs next to lines

namespace {

/// Both ends slide. The corner, where the lines would meet, stays.
bool setFillet(ArcFields& arc, const LineAttributes& before, const LineAttributes& after, double radius) {
    const MO_Passage from = MO_piece_end(before, MO_PIECE_END), to = MO_piece_end(after, MO_PIECE_START);
    MO_Passage start = MO_arc_at(arc, 0), end = MO_arc_at(arc, 1);
    const bool isCorner = !(arc.radius > kSame);
    if (from.hasDirection()) start.direction = from.direction;
    if (to.hasDirection()) end.direction = to.direction;
    if (isCorner && !(from.hasDirection() && to.hasDirection())) return false;
    if (isCorner) start.place = from.place;

    const Vector normal = isCorner ? cross(start.direction, end.direction) : Vector(arc.normal);
    const double turn = isCorner ? angle(start.direction, end.direction) : toRadians(arc.sweep);
    const double slope = std::tan(turn / 2);  // how far the tangents reach for each unit of the radius
    constexpr double kSteepest = 1e6;         // of half circles they don't meet
    if (!(std::abs(slope) > kSame) || std::abs(slope) > kSteepest) return false;
    const Point corner = start.place + (isCorner ? 0 : arc.radius * slope) * start.direction;
    const double room =
        std::min(dot(corner - Point(static_cast<const LineFields&>(before).first), start.direction),
                 dot(Point(static_cast<const LineFields&>(after).second) - corner, end.direction));
    const double reach = std::min(radius * slope, room);

    arc.radius = reach / slope;
    if (!(arc.radius > kSame)) {
        MO_arc_scale(arc, corner, 0);
        return true;
    }
    const Vector inwards(Normal(cross(normal, start.direction)));
    const Point touch = corner - reach * start.direction;
    return MO_arc_set(arc, touch + arc.radius * inwards, normal, touch, corner + reach * end.direction);
}

/// One end slides, as seen from the line that it is on.
bool setBesideLine(ArcFields& arc, const Point& lineEnd, double radius) {
    const MO_Passage start = MO_arc_at(arc, 0);
    const Vector inwards = cross(Vector(arc.normal), start.direction), chord = Point(arc.end) - start.place;
    const double along = dot(chord, start.direction), across = dot(chord, inwards);
    const double rest = across * (2 * radius - across);
    if (rest < -kNothing) return false;
    const double fromCentre = std::sqrt(std::max(rest, 0.0)) * (arc.sweep <= 180 + kNothing ? 1 : -1);
    const Point touch = start.place + (along - fromCentre) * start.direction;
    if (dot(touch - lineEnd, start.direction) < kSame) return false;
    return MO_arc_set_leaving(arc, {touch, start.direction}, Point(arc.end));
}

}  // namespace

bool MO_arc_set_radius_between(ArcAttributes& arc, const LineAttributes* before, const LineAttributes* after,
                               double radius) {
    if (before && after) return setFillet(arc, *before, *after, radius);
    if (before) return setBesideLine(arc, Point(static_cast<const LineFields*>(before)->first), radius);
    if (!after) return MO_arc_set_radius_keep_chord(arc, radius);
    ArcFields reversed = arc;
    MO_arc_reverse(reversed);
    if (!setBesideLine(reversed, Point(static_cast<const LineFields*>(after)->second), radius)) return false;
    MO_arc_reverse(reversed);
    static_cast<ArcFields&>(arc) = reversed;
    return true;
}
