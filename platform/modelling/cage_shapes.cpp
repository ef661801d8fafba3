/*
 * Builds a cage by turning a curve about an axis, places or mirrors cages, and evens out the
 * vertices around a face. revolvedCage measures the curve in stretches between its corners,
 * spreads rows over them, turns each row into a line of vertices, joins these by faces, marks
 * creases and at last hands the wanted places to moveLimitPoints. smoothCage and relaxCage share
 * moveAround, which gathers the steps before it moves anything; they differ in the step they give
 * each vertex.
 */
#include "modelling/cage_shapes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numeric>

#include "base/linear/matrix.h"
#include "modelling/limit_surface.h"
#include "nurbs/curves/forms.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/chains/paired_corners.h"

namespace qxDGD {

using qxGeom::kNone;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Without a corner inside.
class Stretch {
 public:
    // Sums the lengths of the chords and the angles between directions at 401 evenly spaced
    // parameters, so that addPlaces can look up how far along each sample lies.
    Stretch(const zq_spline& curve, double from, double to) : m_curve(curve), m_from(from), m_to(to) {
        Point before, place;
        Vector last, way;
        for (int i = 0; i <= kSamples; ++i) {
            zq_eval_bs_1(at(i), &curve, place.data(), way.data());
            if (i > 0) {
                m_lengths[i] = m_lengths[i - 1] + distance(place, before);
                m_turns[i] = m_turns[i - 1] + angle(last, way);
            }
            before = place, last = way;
        }
    }
    double length() const { return m_lengths.back(); }
    double turn() const { return m_turns.back(); }

    /// So many steps, without the last place. Each has as much of its length and its bending, by these weights, as the others.
    void addPlaces(int steps, double byLength, double byTurn, std::vector<Point>& places) const {
        const auto wayTo = [&](size_t i) { return byLength * m_lengths[i] + byTurn * m_turns[i]; };
        // Ways only grow from step to step, so the search goes on where it stopped. It finds the
        // first sample not short of the way and interpolates between it and the one before.
        size_t i = 1;
        for (int k = 0; k < steps; ++k) {
            const double way = wayTo(kSamples) * k / steps;
            while (i < kSamples && wayTo(i) < way) ++i;
            const double step = wayTo(i) - wayTo(i - 1), share = step > 0 ? (way - wayTo(i - 1)) / step : 1;
            zq_eval_bs_0(at(double(i) - 1 + share), &m_curve, places.emplace_back().data());
        }
    }

 private:
    static constexpr int kSamples = 400;
    double at(double sample) const { return std::lerp(m_from, m_to, sample / kSamples); }

    const zq_spline& m_curve;
    double m_from, m_to;
    std::array<double, kSamples + 1> m_lengths{}, m_turns{};
};

/// Where rows of vertices lie along a curve.
struct Profile {
    std::vector<Point> places;
    std::vector<size_t> corners;  ///< those in which it turns sharply
};

/// About so many steps, and at least one between two corners.
Profile profileOf(const zq_spline& curve, int steps, double byBending) {
    static const double kCorner = std::cos(qxLinear::toRadians(1));
    std::vector<double> ends = nurbs::kinks(&curve, kCorner);
    ends.push_back(curve.end());
    std::vector<Stretch> stretches;
    double from = curve.start(), length = 0, turn = 0;
    for (const double end : ends) {
        // Behind a corner the curve has another direction already.
        const double justBefore = end == curve.end() ? end : end - 1e-9 * (end - from);
        stretches.emplace_back(curve, from, justBefore);
        length += stretches.back().length(), turn += stretches.back().turn();
        from = end;
    }
    if (!(length > 0)) return {};
    // A nearly straight curve has too little bending to divide by, so its rows go by length alone.
    const double share = turn > 1e-3 ? std::clamp(byBending, 0.0, 1.0) : 0;
    // The weights make the parts of all stretches add up to 1. With length 10, turn 2 and
    // byBending 0.5 they are 0.05 and 0.25; a stretch of length 4 and turn 1.5 has part 0.575, so
    // of 8 steps it gets 5 (4.6 rounded).
    const double byLength = (1 - share) / length, byTurn = share > 0 ? share / turn : 0;
    Profile profile;
    for (const Stretch& stretch : stretches) {
        const double part = byLength * stretch.length() + byTurn * stretch.turn();
        if (!profile.places.empty()) profile.corners.push_back(profile.places.size());
        stretch.addPlaces(std::max(1, int(std::lround(steps * part))), byLength, byTurn, profile.places);
    }
    // addPlaces leaves out each stretch's last place. The next stretch supplies it, an open curve
    // needs it added here, and in a closed one it is the first place again.
    if (zq_q_bs_clsd(&curve) != 1)
        zq_eval_bs_0(curve.end(), &curve, profile.places.emplace_back().data());
    else if (MC_begins_at_corner(curve, kCorner))
        profile.corners.push_back(0);
    return profile;
}

}  // namespace

namespace {

/// A closed one whose faces show their inner sides.
bool isInsideOut(const SubdivControlCage& cage) {
    // Each triangle adds six times the signed volume of the tetrahedron it forms with vertex 0.
    // The sum's sign tells the facing only for a closed cage; for an open one it depends on the
    // reference point.
    const auto from = [&](int32_t e) { return cage.vertex(cage.from(e)) - cage.vertex(0); };
    bool isClosed = true;
    double volume = 0;
    cage.eachFace([&](int32_t f) {
        const Vector first = from(cage.firstEdge(f));
        cage.eachSide(f, [&](int32_t e) {
            isClosed &= cage.twin(e) != kNone;
            volume += dot(first, cross(from(e), from(cage.next(e))));
        });
    });
    return isClosed && volume < 0;
}

}  // namespace

SubdivControlCage revolvedCage(const zq_spline& curve, const CageRevolve& how) {
    const double turn = std::clamp(how.to - how.from, -360.0, 360.0);
    const bool isRound = std::abs(turn) == 360, isRing = zq_q_bs_clsd(&curve) == 1;
    const int around = std::clamp(how.facesAround, isRound ? 3 : 1, 10'000),
              along = std::clamp(how.facesAlong, isRing ? 3 : 1, 10'000);
    const auto [profile, corners] = profileOf(curve, along, how.byBending);
    if (profile.empty() || !(std::abs(turn) > 0)) return {};

    // A full round ends in its first column again: 4 faces take 4 columns there, but 5 on a
    // partial turn.
    const int columns = isRound ? around : around + 1, rows = int(profile.size());
    const double size = distance(profile[0], profile[rows / 2]) + distance(profile[0], profile.back());
    SubdivControlCage cage;
    std::vector<std::vector<int32_t>> net;
    std::vector<Point> places;
    for (int row = 0; row < rows; ++row) {
        const Vector away = profile[row] - how.axis.point();
        const Vector out = away - how.axis.direction() * dot(away, how.axis.direction());
        std::vector<int32_t>& line = net.emplace_back();
        const bool isPole = out.length() <= 1e-6 * size;
        // A row on the axis shrinks to one vertex, which can only close the end of an open
        // profile. Elsewhere the result is an empty cage.
        if (isPole && (isRing || (row > 0 && row + 1 < rows))) return {};
        for (int column = 0; column < columns; ++column) {
            if (isPole && column > 0) {
                line.push_back(line[0]);
                continue;
            }
            qxLinear::AffineMatrix place;
            place.rotate(how.axis.direction(), qxLinear::toRadians(how.from + turn * column / around));
            // Places and vertices are added in pairs, a pole's once, so place i belongs to vertex
            // i when both go to moveLimitPoints.
            places.push_back(how.axis.point() + away * place);
            line.push_back(cage.addVertex(places.back()));
        }
    }
    for (int row = 0; row < (isRing ? rows : rows - 1); ++row)
        for (int column = 0; column < around; ++column) {
            const std::vector<int32_t>&low = net[row], &high = net[(row + 1) % rows];
            const int next = (column + 1) % columns;
            std::vector<int32_t> face = {low[column], low[next], high[next], high[column]};
            // At a pole two neighbouring corners are the same vertex, and the square becomes a
            // triangle: p, p, b, a gives p, b, a.
            face.erase(std::unique(face.begin(), face.end()), face.end());
            if (face.front() == face.back()) face.pop_back();
            if (turn < 0) std::ranges::reverse(face);
            if (cage.addFace(face) == kNone) return {};
        }
    for (const size_t row : corners)
        for (int column = 0; column < around; ++column) {
            const int32_t a = net[row][column], b = net[row][(column + 1) % columns];
            for (const int32_t e : {cage.find(a, b), cage.find(b, a)})
                if (e != kNone) cage.editEdge(e) = kSharp;
        }
    if (isInsideOut(cage)) cage.turnRound();
    std::vector<int32_t> all(places.size());
    std::iota(all.begin(), all.end(), 0);
    qxDGA::moveLimitPoints(cage, all, places);
    return cage;
}

void turnCageRound(SubdivControlCage& cage) {
    cage.turnRound();
    // A half-edge starts where its twin did, and has its own face on the other side of the line.
    const auto turned = [](CreaseShape shape) { return shape.first = -shape.first, shape; };
    for (int32_t e = 0; e < cage.edgeEnd(); ++e) {
        const int32_t twin = cage.hasEdge(e) ? cage.twin(e) : kNone;
        // Each pair is handled once, from its lower half-edge. A second exchange would undo the
        // first.
        if (twin < e || !(cage.edge(e).shape.isGiven || cage.edge(twin).shape.isGiven)) continue;
        const CreaseShape shape = cage.edge(e).shape;
        cage.editEdge(e).shape = turned(cage.edge(twin).shape);
        cage.editEdge(twin).shape = turned(shape);
    }
}

bool placeCage(SubdivControlCage& cage, const qxLinear::AffineMatrix& matrix) {
    cage.eachVertex([&](int32_t v) { cage.editVertex(v) = cage.vertex(v) * matrix; });
    // A negative determinant means that the matrix mirrors, as scaling x by -1 does, and the faces
    // would show their inner sides. The result tells the caller that the cage was turned round.
    if (matrix.det3x3() >= 0) return false;
    turnCageRound(cage);
    return true;
}

namespace {

/// What a vertex is drawn to.
struct Surroundings {
    Point middle;  ///< of its neighbours; on a border or a crease, of those along it
    Vector along;  ///< that border or crease, of length 1; 0 inside
    bool isOnBorder = false;
    bool stays = false;  ///< where several creases meet, and at the corners of a sheet
};
Surroundings around(const SubdivControlCage& cage, int32_t v) {
    Surroundings found;
    std::vector<int32_t> all, onLine;
    int faces = 0;
    cage.eachFrom(v, [&](int32_t e) {
        const int32_t before = cage.previous(e);
        const bool endsHere = cage.twin(before) == kNone;
        ++faces;
        found.isOnBorder |= endsHere;
        all.push_back(cage.to(e));
        if (cage.twin(e) == kNone || cage.edge(e) > 0) onLine.push_back(cage.to(e));
        // No half-edge leaves v along a border that ends here, so that neighbour is taken from the
        // incoming one.
        if (endsHere) all.push_back(cage.from(before)), onLine.push_back(cage.from(before));
    });
    found.stays = all.empty() || onLine.size() > 2 || (found.isOnBorder && faces == 1);
    if (found.stays) return found;
    // A line needs two neighbours. Where a crease just ends there is one, and v is treated as if
    // inside, drawn by all its neighbours.
    const bool isOnLine = onLine.size() == 2;
    if (isOnLine) found.along = cage.vertex(onLine[1]) - cage.vertex(onLine[0]);
    found.along.normalize();
    Vector sum;
    for (const int32_t neighbour : isOnLine ? onLine : all) sum += Vector(cage.vertex(neighbour));
    found.middle = Point(sum / double(isOnLine ? 2 : all.size()));
    return found;
}

Vector normalAt(const SubdivControlCage& cage, int32_t v) {
    Vector sum;
    cage.eachFrom(v, [&](int32_t e) {
        // The cross product grows with the size of the face's corner, so large faces sway the
        // normal more than small ones.
        sum += cross(cage.vertex(cage.to(e)) - cage.vertex(v),
                     cage.vertex(cage.from(cage.previous(e))) - cage.vertex(v));
    });
    sum.normalize();
    return sum;
}

/// Moves the face's vertices by the whole amount, and those next to them by half. All from where they were.
template <class StepOf>
void moveAround(SubdivControlCage& cage, int32_t face, double amount, const StepOf& stepOf) {
    if (!cage.hasFace(face)) return;
    std::map<int32_t, double> shares;
    const std::vector<int32_t> corners = cage.corners(face);
    for (const int32_t corner : corners) {
        // Assigned outright, as an earlier corner may have entered this one at 0.5; try_emplace in
        // turn never lowers a 1.
        shares[corner] = 1;
        cage.eachFrom(corner, [&](int32_t e) {
            cage.eachSide(cage.faceOf(e), [&](int32_t side) { shares.try_emplace(cage.from(side), 0.5); });
        });
    }
    std::map<int32_t, Vector> steps;
    for (const auto& [v, share] : shares) steps[v] = stepOf(v) * (share * std::clamp(amount, 0.0, 1.0));
    for (const auto& [v, step] : steps)
        if (step.length2() > 0) cage.editVertex(v) += step;
}

}  // namespace

void smoothCage(SubdivControlCage& cage, int32_t face, double amount) {
    moveAround(cage, face, amount, [&](int32_t v) {
        const Surroundings its = around(cage, v);
        return its.stays ? Vector() : its.middle - cage.vertex(v);
    });
}

void relaxCage(SubdivControlCage& cage, int32_t face, double amount, bool movesBorders) {
    moveAround(cage, face, amount, [&](int32_t v) {
        const Surroundings its = around(cage, v);
        if (its.stays || (its.isOnBorder && !movesBorders)) return Vector();
        const Vector step = its.middle - cage.vertex(v);
        // On a line only the part of the step along it is kept: step (2, 1, 0) along (1, 0, 0)
        // gives (2, 0, 0). Inside, the part along the normal is taken away instead, so the vertex
        // slides within its tangent plane.
        if (its.along.length2() > 0) return its.along * dot(step, its.along);
        const Vector normal = normalAt(cage, v);
        return step - normal * dot(step, normal);
    });
}

}  // namespace qxDGD
