/*
 * Copies wanted faces and two rings around them into plain arrays, then adapts these for mirrors
 * and shaped creases. The constructor fixes the numbering: one point per vertex in cage order,
 * then extra points for vertices whose faces fall into separate fans. reflect appends mirrored
 * faces behind the real ones, while shapeCrease drops creases and moves points instead. reflect
 * copies the points as they stand, so whatever shapeCrease moves afterwards doesn't reach the
 * copies.
 */
#include "modelling/cage_part.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/linear/shapes.h"

namespace qxDGA {

using qxDGD::SubdivControlCage;
using qxGeom::kNone;
using qxLinear::Point;

namespace {

/// The edge that goes on where one ends, or comes before where it starts, through a vertex with four faces. kNone for others.
int32_t straightOn(const SubdivControlCage& cage, int32_t e, bool forward) {
    // With four faces, crossing the edge beside the line and taking the next one leads to the edge
    // opposite e. With other counts the same steps would end on an edge that isn't opposite.
    int faces = 0;
    cage.eachFrom(forward ? cage.to(e) : cage.from(e), [&](int32_t) { ++faces; });
    const int32_t across = cage.twin(forward ? cage.next(e) : cage.previous(e));
    if (across == kNone || faces != 4) return kNone;
    return forward ? cage.next(across) : cage.previous(across);
}

/// With a face on either side: one may have been deleted.
bool isShapedCrease(const SubdivControlCage& cage, int32_t e) {
    return cage.edge(e).shape.isGiven && cage.twin(e) != kNone;
}

}  // namespace

std::vector<int32_t> shapedCreasesAt(const SubdivControlCage& cage, int32_t face) {
    std::vector<int32_t> found;
    cage.eachSide(face, [&](int32_t e) {
        if (isShapedCrease(cage, e)) found.push_back(e);
    });
    return found;
}

PartMaker::PartMaker(const SubdivControlCage& cage, std::span<const int32_t> wanted)
    : m_cage(cage), m_faces(2 * wanted.size() + 50), m_vertices(2 * wanted.size() + 50) {
    for (const int32_t f : wanted) m_faces.add(f);
    size_t from = 0, corners = 0;
    // Each pass takes only what the last one added: vertices of the new faces, then faces at the
    // new vertices. The third pass stops after the vertices, so both rings of faces have all their
    // corners.
    for (int ring = 0; ring < 3; ++ring) {
        const size_t end = m_faces.all().size();
        for (; from < end; ++from)
            cage.eachSide(m_faces.all()[from], [&](int32_t e) { m_vertices.add(cage.from(e)); });
        if (ring == 2) break;
        for (const size_t known = m_vertices.all().size(); corners < known; ++corners)
            cage.eachFrom(m_vertices.all()[corners], [&](int32_t e) { m_faces.add(cage.faceOf(e)); });
    }
    // Places are valid only after sorting. The points follow in that order, so a vertex's place is
    // its index in `part.points`. partFans appends behind them and must run before addFace, which
    // asks pointAt.
    m_faces.sort();
    m_vertices.sort();
    for (const int32_t v : m_vertices.all()) part.points.push_back(cage.vertex(v));
    for (const int32_t v : m_vertices.all()) partFans(v);
    part.isWanted.assign(m_faces.all().size(), 0);
    for (const int32_t f : m_faces.all()) addFace(f);
    for (const int32_t f : wanted) part.isWanted[place(f)] = 1;
}

void PartMaker::reflect(const CageMirror& mirror) {
    const int count = int(part.points.size());
    // For each point the number of its mirrored copy. Ends of border edges on the plane are their
    // own images, which joins the two halves there.
    std::vector<int> image(count, kNone);
    for (const int32_t f : m_faces.all())
        m_cage.eachSide(f, [&](int32_t e) {
            if (m_cage.twin(e) != kNone || !endsOn(mirror, m_cage.from(e)) || !endsOn(mirror, m_cage.to(e)))
                return;
            for (const int v : {pointAt(e), pointAt(m_cage.next(e))}) image[v] = v;
        });
    if (std::all_of(image.begin(), image.end(), [](int i) { return i == kNone; })) return;
    for (int i = 0; i < count; ++i) {
        if (image[i] != kNone) continue;
        image[i] = int(part.points.size());
        const Point& p = part.points[i];
        part.points.push_back(p - 2 * mirror.plane.eval(p) * qxLinear::Vector(mirror.plane.normal()));
    }
    const size_t faces = part.sides.size(), creases = part.creases.size();
    for (size_t f = 0, first = 0; f < faces; first += part.sides[f++]) {
        part.sides.push_back(part.sides[f]);
        part.isWanted.push_back(0);
        // Reflection turns a face's sense round, so its corners are copied backwards: 0, 1, 2, 3
        // gives the images of 3, 2, 1, 0.
        for (int i = part.sides[f]; i-- > 0;) part.corners.push_back(image[part.corners[first + i]]);
    }
    for (size_t i = 0; i < creases; ++i) {
        const CagePart::Crease c = part.creases[i];
        if (image[c.from] != c.from || image[c.to] != c.to)
            part.creases.push_back({image[c.from], image[c.to], c.sharpness});
    }
}

void PartMaker::shapeCrease(int32_t beside) {
    if (std::ranges::count(m_shaped, beside) || std::ranges::count(m_shaped, m_cage.twin(beside))) return;
    // The face's surface depends on one more both ways. In a small ring others would come round to its far side.
    std::vector<int32_t> chain = {beside};
    for (const bool forward : {false, true}) {
        const int32_t e = straightOn(m_cage, beside, forward);
        if (e != kNone && (isShapedCrease(m_cage, e) || isPlainCrease(beside, e, forward)) &&
            !std::ranges::count(chain, e))
            chain.push_back(e);
    }
    m_shaped.insert(m_shaped.end(), chain.begin(), chain.end());
    std::vector<std::pair<int32_t, qxLinear::Vector>> moved;
    const auto move = [&](int32_t v, int32_t left, int32_t right, const qxDGD::CreaseShape& shape) {
        const Point &u = m_cage.vertex(left), &w = m_cage.vertex(right), &p = m_cage.vertex(v);
        // The step that takes the right-hand neighbour to its new place. For a plain crease, with
        // second 1 and first 0, it lands at 2p - u, the left one mirrored through v: with u at 0,
        // p at 1 and w at 5 the step is 1 - 4 = -3, and w comes to 2.
        moved.push_back({right, double(shape.second) * ((p - u) + (p - w)) + double(shape.first) * (u - w)});
    };
    const auto shapeOf = [&](int32_t e) {
        const qxDGD::CreaseShape& shape = m_cage.edge(e).shape;
        return shape.isGiven ? shape : qxDGD::CreaseShape{true, 1, 0};
    };
    for (const int32_t e : chain) {
        const int32_t twin = m_cage.twin(e);
        const int a = pointAt(e), b = pointAt(m_cage.next(e));
        std::erase_if(part.creases, [&](const CagePart::Crease& c) {
            return (c.from == a && c.to == b) || (c.from == b && c.to == a);
        });
        move(m_cage.from(e), m_cage.from(m_cage.previous(e)), m_cage.to(m_cage.next(twin)), shapeOf(e));
        // Seen from the other end, left and right have changed places.
        qxDGD::CreaseShape end = shapeOf(twin);
        end.first = -end.first;
        move(m_cage.to(e), m_cage.to(m_cage.next(e)), m_cage.from(m_cage.previous(twin)), end);
    }
    // Others may have moved them as well, where creases end beside each other.
    const std::vector<Point> before = part.points;
    // Within one call a vertex listed twice takes its last step alone, since each starts from
    // `before`. Steps of separate calls add up.
    for (const auto& [v, way] : moved)
        if (const int at = m_vertices[v]; at != kNone) part.points[at] = before[at] + way;
}

/// Faces that touch in a vertex alone know nothing of each other: each fan has a point of its own.
void PartMaker::partFans(int32_t v) {
    int all = 0, first = 0;
    m_cage.eachFrom(v, [&](int32_t) { ++all; });
    m_cage.eachInFan(m_cage.anyFrom(v), [&](int32_t) { ++first; });
    // Both counts agree when the faces form one fan. Otherwise the first fan in the list keeps the
    // vertex's own point, and each of the others gets a copy, which pointAt finds by half-edge.
    if (first == all) return;
    const std::vector<int32_t> fans = m_cage.fans(v);
    for (size_t i = 1; i < fans.size(); ++i) {
        m_cage.eachInFan(fans[i], [&](int32_t e) { m_parted[e] = int(part.points.size()); });
        part.points.push_back(m_cage.vertex(v));
    }
}

/// Where a half-edge starts.
int PartMaker::pointAt(int32_t e) const {
    const auto parted = m_parted.empty() ? m_parted.end() : m_parted.find(e);
    return parted == m_parted.end() ? m_vertices[m_cage.from(e)] : parted->second;
}

bool PartMaker::isOn(const CageMirror& mirror, int32_t v) const {
    return std::abs(mirror.plane.eval(m_cage.vertex(v))) <= mirror.tolerance;
}

/// Where the cage goes on beyond the plane there is no room for its reflection.
bool PartMaker::endsOn(const CageMirror& mirror, int32_t v) const {
    bool ends = isOn(mirror, v);
    if (ends)
        m_cage.eachFrom(v, [&](int32_t e) {
            if (m_cage.twin(e) != kNone && isOn(mirror, m_cage.to(e))) ends = false;
        });
    return ends;
}

/// A sharp crease that the line runs on into, with none beside it there.
bool PartMaker::isPlainCrease(int32_t before, int32_t e, bool forward) const {
    const auto isSharp = [&](int32_t x) {
        return m_cage.twin(x) != kNone && m_cage.edge(x) >= qxDGD::kSharp;
    };
    int creases = 0;
    // Taken at the vertex that both share. Each crease there counts once, through the half-edge
    // that leaves it, so 2 means these and no third.
    m_cage.eachFrom(forward ? m_cage.from(e) : m_cage.from(before),
                    [&](int32_t x) { creases += m_cage.edge(x) > 0; });
    return isSharp(e) && isSharp(before) && creases == 2;
}

void PartMaker::addFace(int32_t f) {
    int sides = 0;
    m_cage.eachSide(f, [&](int32_t e) {
        ++sides;
        part.corners.push_back(pointAt(e));
        const int32_t twin = m_cage.twin(e);
        // An edge between two faces of the part is listed by its lower half-edge alone. One whose
        // other face isn't in the part is listed from this side, whichever is lower.
        const bool isFirst = twin == kNone || twin > e || m_faces[m_cage.faceOf(twin)] == kNone;
        if (isFirst && m_cage.edge(e) > 0)
            part.creases.push_back(
                {pointAt(e), pointAt(m_cage.next(e)), std::min(m_cage.edge(e).sharpness, qxDGD::kSharp)});
    });
    part.sides.push_back(sides);
}

}  // namespace qxDGA
