/*
 * Finds the free outline of a ring of faces and makes it measurable by length. The constructor
 * gathers the edges without twins, `waysThrough` links them into closed ways, and `follow` samples
 * each way and finds its corners. The longest way is kept, or the one nearest to a given point.
 * `pointAt` and `nearest` then translate between lengths along the outline and points through the
 * shared samples, which are ordered by part and by length. Both need an outline that was found.
 */
#include "shapes/regions/face_outline.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Edges end to end: each goes on with the end that is nearest, or closes the way where its own start is nearer.
struct Loose {
    Point start, end;
    bool isTaken = false;
};
// Indexes the list of loose edges, which the constructor keeps parallel to its list of parts.
struct Step {
    size_t edge;
    bool isBackwards;
};

std::vector<std::vector<Step>> waysThrough(std::vector<Loose>& edges) {
    std::vector<std::vector<Step>> ways;
    for (size_t first = 0; first < edges.size(); ++first) {
        if (std::exchange(edges[first].isTaken, true)) continue;
        std::vector<Step> way{{first, false}};
        Point end = edges[first].end;
        while (true) {
            // Closing the way competes with going on, and wins a tie. If the end is 1 away from
            // the way's own start but touches a free edge, that edge is taken first. However wide
            // a gap is, it is bridged here; `follow` judges it later.
            double least = distance2(end, edges[first].start);
            Step next{first, false};
            for (size_t i = 0; i < edges.size(); ++i) {
                if (edges[i].isTaken) continue;
                for (const bool isBackwards : {false, true}) {
                    const double away = distance2(end, isBackwards ? edges[i].end : edges[i].start);
                    if (away < least) least = away, next = {i, isBackwards};
                }
            }
            // The first edge is already taken, so finding it here can only mean that the way
            // closes.
            if (next.edge == first) break;
            edges[next.edge].isTaken = true;
            way.push_back(next);
            end = next.isBackwards ? edges[next.edge].start : edges[next.edge].end;
        }
        ways.push_back(std::move(way));
    }
    return ways;
}

}  // namespace

FaceOutline::FaceOutline(const zq_face* faces, const Point* beside) {
    std::vector<Part> free;
    std::vector<Loose> loose;
    const auto add = [&](const zq_face* face, const zq_tedge* edge, bool isInside) {
        Part part{nurbs::TrimCurve(edge->pedge, face->surface), face, edge, false, isInside};
        if (edge->twin || !part.curve) return;
        const Point start = on(part, part.curve.start()), end = on(part, part.curve.end());
        const Point middle = on(part, (part.curve.start() + part.curve.end()) / 2);
        // The middle is looked at too, because a closed edge such as a circle starts and ends at
        // one point and must stay. The negated comparison also drops edges whose start can't be
        // evaluated, as NaN is never greater.
        if (!(std::max(distance(start, end), distance(start, middle)) > ZQ_tol_dist)) return;
        free.push_back(std::move(part)), loose.push_back({start, end});
    };
    zq_for_ring(faces, [&](const zq_face* face) {
        const zq_boundary* border = face->outer;
        // A face without boundaries gets one made from its surface. `m_borders` has to keep it
        // alive, because the parts point to its edges.
        if (!border)
            m_borders.emplace_back(zq_bld_srf_bnd(face->surface, 1)), border = m_borders.back().get();
        zq_for_ring(border, [&](const zq_boundary* each) {
            zq_for_ring(each->first, [&](const zq_tedge* edge) { add(face, edge, each != border); });
        });
    });
    double least = HUGE_VAL;
    for (const std::vector<Step>& way : waysThrough(loose)) {
        // Without faces this constructor finds no ways, so it doesn't recurse further.
        FaceOutline other(nullptr);
        std::vector<Part> parts;
        for (const auto& [edge, isBackwards] : way) {
            parts.push_back(free[edge]);
            parts.back().isBackwards = isBackwards;
        }
        other.follow(std::move(parts));
        if (beside) {
            // A way that `follow` refused counts as infinitely far, which is never less than
            // `least`, so it can't be chosen.
            const double away = other ? distance(other.pointAt(other.nearest(*beside)), *beside) : HUGE_VAL;
            if (away >= least) continue;
            least = away;
        } else if (other.m_length <= m_length) {
            continue;
        }
        // The move below replaces all members. Without this swap it would free the borders that
        // the parts' edges belong to.
        std::swap(other.m_borders, m_borders);
        *this = std::move(other);
    }
}

bool FaceOutline::isWindow() const {
    // `all_of` holds for an empty list, so the outline has to be there as well.
    return *this && std::ranges::all_of(m_parts, &Part::isInside);
}

Point FaceOutline::on(const Part& part, double t) const {
    double uv[2], point[3];
    // NaN carries a failed evaluation on into the length, where `follow` notices it.
    return part.curve.at(t, uv, point) ? Point(point) : Point(NAN, NAN, NAN);
}

Vector FaceOutline::directionAt(const Part& part, double t, bool before, double* uv) const {
    // The way reaches a joint from smaller parameters on a forward part, but from larger ones on a
    // backward part. So the side to evaluate on depends on both flags.
    const bool isLeft = before != part.isBackwards;
    double point[3], along[3];
    if (!part.curve.at(t, uv, point, nullptr, along, isLeft ? nurbs::Side::Left : nurbs::Side::Right))
        return {};
    const double sign = part.isBackwards ? -1 : 1;
    if (Vector(along).length2() > 0) return sign * Vector(along);
    // It stands still there, so a short way tells.
    const double step = 1e-4 * (part.curve.end() - part.curve.start()) * (isLeft ? -1 : 1);
    // The step leads into the part. Before the joint that is back along the way, so the difference
    // is negated there.
    return (before ? -1 : 1) * (on(part, t + step) - Point(point));
}

void FaceOutline::follow(std::vector<Part> parts) {
    constexpr int kSteps = 64, kFewest = 8;
    // The other way round where the first face shows the other side, or its edge is taken backwards.
    if (parts[0].isBackwards != bool(parts[0].face->flipNormal)) {
        std::ranges::reverse(parts);
        for (Part& part : parts) part.isBackwards = !part.isBackwards;
    }
    m_parts = std::move(parts);
    struct Joint {
        double at;
        int before, behind;
        double tBefore, tBehind;
    };
    std::vector<Joint> joints;
    for (int i = 0; i < int(m_parts.size()); ++i) {
        const Part& part = m_parts[i];
        const double start = m_length;
        std::vector<double> breaks = part.curve.breaks();
        if (part.isBackwards) std::ranges::reverse(breaks);
        // Two breaks give one stretch of 32 steps, five give four of 12, and from nine on each
        // stretch gets 8. With its end, every part thus has at least nine samples, and `lengthAt`
        // needs two.
        const int steps = std::max(kFewest, kSteps / int(breaks.size()));
        for (size_t k = 0; k + 1 < breaks.size(); ++k) {
            for (int step = 0; step < steps; ++step) {
                const double t = std::lerp(breaks[k], breaks[k + 1], double(step) / steps);
                const Point point = on(part, t);
                // The first sample of a part adds no length, so gaps between parts are left out of
                // the length and recorded in `m_gap` instead.
                if (k + step > 0) m_length += distance(m_samples.back().point, point);
                if (k > 0 && step == 0) joints.push_back({m_length, i, i, t, t});
                m_samples.push_back({m_length, t, i, point});
            }
        }
        const Point end = on(part, breaks.back());
        m_length += distance(m_samples.back().point, end);
        // A part also stores its own end, so two samples of different parts share one length at
        // each joint.
        m_samples.push_back({m_length, breaks.back(), i, end});
        m_edges.push_back({part.edge, (start + m_length) / 2});
        const int next = (i + 1) % int(m_parts.size());
        const nurbs::TrimCurve& curve = m_parts[next].curve;
        const double behind = m_parts[next].isBackwards ? curve.end() : curve.start();
        joints.push_back({m_length, i, next, breaks.back(), behind});
        m_gap = std::max(m_gap, distance(end, on(m_parts[next], behind)));
    }
    // The last joint closes the way, where the full length is the same place as 0. Moving it to
    // the front keeps the corners in ascending order.
    joints.back().at = 0;
    std::ranges::rotate(joints, joints.end() - 1);
    // An outline 200 long may have gaps of up to 2. Beyond that the edges don't really form a
    // closed way.
    if (!std::isfinite(m_length) || m_gap > 0.01 * m_length) {
        m_samples.clear(), m_length = 0;
        return;
    }
    for (const Joint& joint : joints) {
        double uv[2], next[2], normal[3], other[3];
        const Part &part = m_parts[joint.before], &behind = m_parts[joint.behind];
        const Vector in = directionAt(part, joint.tBefore, true, uv),
                     out = directionAt(behind, joint.tBehind, false, next);
        double turn = angle(in, out), fold = 0;
        if (zq_eval2_normal(uv[0], uv[1], part.face, ZQ_AFTER, normal) == 0) {
            // Round walls that stand on it, as at the end of a tube, the outline turns across them: that fills neither side.
            constexpr double kClearly = 0.5;
            const Vector axis = cross(in, out);
            // The turn becomes negative only where its axis points more than 120 degrees away from
            // the normal, whose cosine is -0.5. If the normal can't be evaluated it stays
            // positive.
            if (dot(axis, Vector(normal)) < -kClearly * axis.length()) turn = -turn;
            if (part.face != behind.face &&
                zq_eval2_normal(next[0], next[1], behind.face, ZQ_AFTER, other) == 0)
                fold = angle(Vector(normal), Vector(other));
        }
        // Joints that go on smoothly are no corners, even if the faces fold there.
        if (std::abs(turn) > 1e-6) m_corners.push_back({joint.at, turn, fold});
    }
}

Point FaceOutline::pointAt(double at) const {
    // The second `fmod` brings negative lengths into range: for a length of 10, -1 becomes 9 and
    // 10 becomes 0.
    at = std::fmod(std::fmod(at, m_length) + m_length, m_length);
    const auto behind = std::ranges::upper_bound(m_samples, at, {}, &Sample::at);
    // The first sample lies at 0, so there is one before `behind`. At a joint, `upper_bound`
    // passes both samples there and `from` is the start of the next part.
    const Sample& from = *(behind - 1);
    if (behind == m_samples.end() || behind->part != from.part || !(behind->at > from.at)) return from.point;
    const double share = (at - from.at) / (behind->at - from.at);
    // The parameter is interpolated rather than the point, so the result lies on the curve and not
    // on a chord.
    return on(m_parts[from.part], std::lerp(from.t, behind->t, share));
}

double FaceOutline::nearest(const Point& point) const {
    constexpr int kBeside = 2;  // samples: next to a corner the way there may lead the wrong way
    const auto count = int(m_samples.size());
    const auto nearest =
        std::ranges::min_element(m_samples, {}, [&](const Sample& s) { return distance2(s.point, point); });
    double least = distance(nearest->point, point), found = nearest->at;
    for (int i = -kBeside; i <= kBeside; ++i) {
        // Adding the count before the remainder lets the search wrap past the start of the
        // outline. Neighbours may belong to another part, and each search runs on the curve of its
        // own.
        const Sample& start = m_samples[(int(nearest - m_samples.begin()) + i + count) % count];
        double away;
        const double t = m_parts[start.part].curve.nearestFrom(point.data(), start.t, &away);
        // Starting from the sample's own distance, a search that ends farther away can't make the
        // result worse.
        if (away < least) least = away, found = lengthAt(start.part, t);
    }
    return found;
}

double FaceOutline::lengthAt(int part, double t) const {
    const bool isBackwards = m_parts[part].isBackwards;
    // Works because `follow` adds the samples part by part, in ascending order.
    const auto [first, last] = std::ranges::equal_range(m_samples, part, {}, &Sample::part);
    auto behind = first + 1;
    while (behind + 1 != last && (isBackwards ? behind->t > t : behind->t < t)) ++behind;
    const Sample &from = behind[-1], &to = *behind;
    // Between samples with parameters 0.2 and 0.4 at lengths 3 and 5, the parameter 0.25 gives
    // 3.5.
    return to.t == from.t ? from.at : std::lerp(from.at, to.at, (t - from.t) / (to.t - from.t));
}
