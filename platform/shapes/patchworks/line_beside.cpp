/*
 * Builds lines at a given distance from a chain of start lines, by walking straight over the faces
 * from places of the chain. `Beside` joins the start lines into one parameter t, finds a place and
 * a direction for a t, and lets `Walk` carry it along a geodesic, across gaps from face to face.
 * `MS_lines_beside` first settles the range of t, then passes `at` to the fitting as a function of
 * t, and last walks again at the middle of a fitted piece to learn its sides. Both classes borrow
 * the faces and start lines, which must outlive them.
 */
#include "shapes/patchworks/line_beside.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>
#include <set>

#include "base/linear/points.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/region.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

// The place is held in the face's own parameters but `way` is a direction in space, tangent to the
// face, so a change of face has to set both anew.
struct Walker {
    int face;
    double uv[2];
    Vector way;  ///< of length 1
    bool isTurned = false;
    bool isInside = true;  ///< the face is there, not only its surface
};

class Walk {
 public:
    Walk(std::span<const zq_face* const> faces, double distance, double gap)
        : m_faces(faces), m_distance(distance), m_gap(gap) {
        for (const zq_face* face : faces) m_regions.emplace_back(face);
    }

    /// From a place of its border or of its inside, unless `comesFromOutside`. Notes the faces that it crosses.
    std::optional<Walker> operator()(Walker walker, bool comesFromOutside, double distance,
                                     std::set<int>* crossed = nullptr) const {
        // With an `m_distance` of 8 the steps are 1 long, and going further adds steps instead of
        // stretching them. After 64 borders the walk stays on its surface, so faces that hand it
        // to and fro can't hold it forever.
        constexpr int kSteps = 8, kHalvings = 40, kMostCrossings = 64;
        constexpr double kNothing = 1e-8;  // what ends at a border stays on this side of it
        const double step = m_distance / kSteps;
        // The search for a border needs a step from inside to outside, so a walk that begins
        // outside doesn't set it off before it has entered the face.
        walker.isInside = !comesFromOutside;
        if (crossed) crossed->insert(walker.face);
        for (int crossings = 0; distance > 0;) {
            const double length = std::min(step, distance);
            auto next = moved(walker, length);
            if (!next) return std::nullopt;
            // The step is tried again from the same walker with halved lengths until `inside` and
            // `outside` close in on the border. A middle that can't be evaluated counts as
            // outside.
            if (walker.isInside && !next->isInside && crossings++ < kMostCrossings) {
                double inside = 0, outside = length;
                for (int i = 0; i < kHalvings; ++i) {
                    const double middle = std::midpoint(inside, outside);
                    const auto there = moved(walker, middle);
                    (there && there->isInside ? inside : outside) = middle;
                }
                next = moved(walker, inside);
                // With a distance of 10, less than 1e-7 left means that the walk ends here, so
                // that rounding doesn't choose the neighbour.
                if (distance - inside < kNothing * m_distance) return next;
                if (const auto neighbour = next ? across(*next, distance - inside) : std::nullopt) {
                    walker = *neighbour, distance -= inside;
                    if (crossed) crossed->insert(walker.face);
                    continue;
                }
                // Without a neighbour the full step is taken on the same surface, and `isInside`
                // is false from there on. The walk may come back into the face later, as beyond a
                // notch or a hole.
                next = moved(walker, length);
            }
            walker = *next, distance -= length;
        }
        return walker;
    }

 private:
    // The tolerance grows with the longer parameter range, to 1e-9 for a range of 1000, so that
    // places on the border itself don't fall out by rounding.
    bool contains(int face, const double* uv) const {
        const zq_surface& s = *m_faces[face]->surface;
        constexpr double kRounding = 1e-12;
        const double size = std::max(s.u.end() - s.u.start(), s.v.end() - s.v.start());
        return m_regions[face].contains(uv[0], uv[1], kRounding * size);
    }

    /// How a place and a way change along a straightest line.
    using Change = std::array<double, 5>;
    // Solves way = du * u + dv * v, then lets the way turn by just that part of the second
    // derivative that lies along the normal, which makes the path a geodesic. With E = 4, F = 0, G
    // = 1 and a way along u, a is 2 and du = 2 * 1 / 4 = 0.5 for a unit of length.
    std::optional<Change> changeAt(const Walker& walker) const {
        Point P;
        Vector u, v, uu, uv, vv;
        if (zq_eval2_2(walker.uv[0], walker.uv[1], m_faces[walker.face]->surface, P.data(), u.data(),
                       v.data(), uu.data(), uv.data(), vv.data()) != 0)
            return std::nullopt;
        const double E = dot(u, u), F = dot(u, v), G = dot(v, v), area = E * G - F * F;
        // `area` is the squared length of u x v, so the squared sine of the angle between u and v
        // must exceed 1e-18. The negated form also refuses NaN and derivatives of length zero,
        // ahead of the divisions.
        if (!(area > 1e-18 * E * G)) return std::nullopt;
        const double a = dot(u, walker.way), b = dot(v, walker.way);
        const double du = (a * G - b * F) / area, dv = (b * E - a * F) / area;
        const Vector normal = cross(u, v), bend = uu * (du * du) + uv * (2 * du * dv) + vv * (dv * dv);
        // `normal` isn't of length 1; `area` is its squared length and makes up for that.
        const Vector turn = normal * (dot(bend, normal) / area);
        return Change{du, dv, turn.x(), turn.y(), turn.z()};
    }
    static Walker changed(Walker walker, const Change& by, double length) {
        for (const int c : {0, 1}) walker.uv[c] += length * by[c];
        walker.way += Vector(by.data() + 2) * length;
        return walker;
    }
    // A Runge-Kutta step of fourth order, with slopes at the start, twice at the middle and at the
    // end. An empty slope is passed down, so one failure fails the step. The way is normalized
    // since the sum leaves it slightly off length 1, which `changeAt` would take for another
    // speed.
    std::optional<Walker> moved(const Walker& walker, double length) const {
        const auto first = changeAt(walker);
        const auto second = first ? changeAt(changed(walker, *first, length / 2)) : first;
        const auto third = second ? changeAt(changed(walker, *second, length / 2)) : second;
        const auto fourth = third ? changeAt(changed(walker, *third, length)) : third;
        if (!fourth) return std::nullopt;
        Change all;
        for (size_t i = 0; i < all.size(); ++i)
            all[i] = ((*first)[i] + 2 * (*second)[i] + 2 * (*third)[i] + (*fourth)[i]) / 6;
        Walker next = changed(walker, all, length);
        if (!next.way.normalize()) return std::nullopt;
        next.isInside = contains(next.face, next.uv);
        return next;
    }

    /// On the face that goes on where this one ends, with so far still to go.
    std::optional<Walker> across(const Walker& walker, double left) const {
        const zq_surface& own = *m_faces[walker.face]->surface;
        const Point place = nurbs::pointAt(own, walker.uv[0], walker.uv[1]);
        const Vector normal = nurbs::normalAt(own, walker.uv[0], walker.uv[1]);
        std::optional<Walker> best;
        double nearest = m_gap;
        // The nearest face within `m_gap` wins, by the closest place on it. What is returned still
        // stands at the border; the trial step ahead is thrown away.
        for (int i = 0; i < static_cast<int>(m_faces.size()); ++i) {
            Walker next = walker;
            next.face = i;
            if (i == walker.face || zq_cls_pt_face(m_faces[i], place.data(), next.uv) != 1) continue;
            const zq_surface& its = *m_faces[i]->surface;
            const double gap = distance(nurbs::pointAt(its, next.uv[0], next.uv[1]), place);
            if (gap > nearest) continue;
            const Vector up = nurbs::normalAt(its, next.uv[0], next.uv[1]);
            // Lays the way flat into the tangent plane of the new face; one that stood upright on
            // it has no direction left and fails to normalize.
            next.way -= up * dot(up, next.way);
            // Two crossings with opposed normals cancel out: true and opposed gives false again.
            next.isTurned = walker.isTurned != (dot(up, normal) < 0);
            constexpr double kHair = 1e-7;  // even next to a corner, some of the face lies ahead
            const double hair = std::min(kHair * m_distance, left / 2);
            const auto further = next.way.normalize() ? moved(next, hair) : std::nullopt;
            // A face that touches the place but lies behind the border or to the side is refused
            // here.
            if (further && further->isInside) best = next, nearest = gap;
        }
        return best;
    }

    const std::span<const zq_face* const> m_faces;
    std::vector<nurbs::Region> m_regions;
    const double m_distance, m_gap;
};

// Holds one entry in `m_ends`, `m_paces` and `m_isTurned` for a start line. The constructor works
// out an entry from the one before, so they have to be filled in order.
class Beside {
    static constexpr double kSmooth = 0.9999;  // a cosine

 public:
    Beside(std::span<const zq_face* const> faces, std::span<const StartLine> starts, double distance,
           double gap)
        : m_faces(faces), m_starts(starts), m_distance(distance), m_gap(gap), m_walk(faces, distance, gap) {
        for (size_t i = 0; i < starts.size(); ++i) {
            // Keeps the speed in t the same across a joint. If the first line, from 0 to 1, ends
            // at speed 10 and the second, from 0 to 2, begins at speed 5, the second gets the pace
            // 0.5, and the ends are 1 and 1 + 2 * 0.5 = 2.
            const double before = i > 0 ? speedOf(i - 1, true) / m_paces[i - 1] : 0;
            m_paces.push_back(before > 0 ? speedOf(i, false) / before : 1);
            const double domain = starts[i].uvCurve->end() - starts[i].uvCurve->start();
            m_ends.push_back((i > 0 ? m_ends[i - 1] : 0) + domain * m_paces[i]);
        }
        // Which way the first face's normal is, seen from the others.
        for (size_t i = 0; i < starts.size(); ++i)
            m_isTurned.push_back(i > 0 &&
                                 m_isTurned[i - 1] != (dot(normalAt(i - 1, true), normalAt(i, false)) < 0));
    }

    // Needs at least one start line, which `MS_lines_beside` checks before it makes this object.
    double length() const { return m_ends.back(); }
    /// Where one start line follows another.
    std::vector<double> joints() const { return {m_ends.begin(), m_ends.end() - 1}; }

    // Empty means that an evaluation failed; a walker with `isInside` false is a result too, off
    // the faces. For a t beyond the chain the start may lie off its face, so the walk is told that
    // it comes from outside.
    std::optional<Walker> at(double t, double further = 0, std::set<int>* crossed = nullptr) const {
        const bool isBeyond = t < 0 || t > length();
        const auto from = startAt(t);
        return from ? m_walk(*from, isBeyond, m_distance + further, crossed) : std::nullopt;
    }

    /// Where what it starts from bends more narrowly than the distance, or there is less room than that, the line comes out on the other
    /// side.
    bool runsBack(double from, double to) const {
        // Compares a small step of the line with the same step of what it starts from. On a plane,
        // an arc of radius 2 with a distance of 3 towards its centre gives an arc of radius 1 that
        // runs the other way, so the product is negative.
        std::vector<double> places{from, to};
        constexpr int kLooks = 4;  // in each span
        for (size_t i = 0; i < m_starts.size(); ++i) {
            const zq_spline& curve = *m_starts[i].uvCurve;
            for (size_t k = 1; k < curve.knots.size(); ++k)
                for (int look = 0; look < kLooks && curve.knots[k] > curve.knots[k - 1]; ++look)
                    places.push_back(
                        m_ends[i] +
                        (std::lerp(curve.knots[k - 1], curve.knots[k], (look + 0.5) / kLooks) - curve.end()) *
                            m_paces[i]);
        }
        const double step = 1e-4 * (to - from);
        return std::ranges::any_of(places, [&](double t) {
            if (t < from || t > to) return false;
            // Near `to` the second place is taken behind the first. Both differences then change
            // sign, and their product keeps its own.
            const double next = t + step > to ? t - step : t + step;
            const auto a = at(t), b = at(next), start = startAt(t), ahead = startAt(next);
            // Over a gap between faces it may step back a little.
            return a && b && start && ahead && a->face == b->face &&
                   dot(placeOf(*b) - placeOf(*a), placeOf(*ahead) - placeOf(*start)) < 0;
        });
    }

    /// What it starts from comes back to where it began.
    bool isClosed() const {
        // The ways have to agree within about 0.8 degrees, so a chain that returns to its
        // beginning in a corner isn't closed.
        const auto start = startAt(0), end = startAt(length());
        if (!start || !end) return false;
        return distance(placeOf(*start), placeOf(*end)) <= m_gap && dot(start->way, end->way) > kSmooth;
    }
    /// Where the line ends, next to an end of what it starts from.
    std::optional<double> endOf(bool atEnd) const {
        // If the line is there at the end but a border stops the start line, the search goes
        // outwards, else inwards as far as half the chain. Looks find the first change, halvings
        // narrow it down, and the side on which the line is there is returned.
        constexpr int kLooks = 64, kHalvings = 40;
        constexpr double kFarthest = 4;  // of the distance: borders that slant more aren't reached
        const double end = atEnd ? length() : 0, outwards = atEnd ? 1 : -1;
        const auto isThere = [&](double t) {
            const auto walker = at(t);
            return walker && walker->isInside;
        };
        const bool grows = isThere(end);
        if (grows && !isAtBorder(atEnd)) return end;
        // A distance of 2 at speed 5 gives a reach of 4 * 2 / 5 = 1.6 in t, with looks 0.025
        // apart. The negative reach turns `outwards` round, at either end.
        const double reach = grows ? kFarthest * m_distance / speedAt(atEnd) : -length() / 2;
        double last = end;
        for (int i = 1; i <= kLooks; ++i) {
            double next = end + outwards * reach * i / kLooks;
            if (isThere(next) == grows) {
                last = next;
                continue;
            }
            for (int k = 0; k < kHalvings; ++k) {
                const double middle = std::midpoint(last, next);
                (isThere(middle) == grows ? last : next) = middle;
            }
            if (std::abs(last - end) < 1e-6 * length()) return end;
            return grows ? last : next;
        }
        // No change was found: a line that is there stops level with the chain, and one that is
        // missing all along has no end.
        return grows ? std::optional(end) : std::nullopt;
    }

 private:
    Point placeOf(const Walker& walker) const {
        return nurbs::pointAt(*m_faces[walker.face]->surface, walker.uv[0], walker.uv[1]);
    }
    // A joint belongs to the part after it: with ends 1 and 2, t = 1 gives part 1. From the last
    // end on it stays with the last part, and below 0 with the first.
    size_t partAt(double t) const {
        return std::min<size_t>(std::ranges::upper_bound(m_ends, t) - m_ends.begin(), m_ends.size() - 1);
    }
    Vector normalAt(size_t part, bool atEnd) const {
        const zq_spline& curve = *m_starts[part].uvCurve;
        const Point uv = nurbs::pointAt(curve, atEnd ? curve.end() : curve.start());
        return nurbs::normalAt(*m_faces[m_starts[part].face]->surface, uv.x(), uv.y());
    }
    /// Beyond its ends a line goes on as it bends there.
    std::optional<Walker> startAt(double t) const {
        // Counts t back from the end of its part into the curve's own parameter. `away` is what
        // lies past the curve's ends, and is zero within them.
        const size_t part = partAt(t);
        const zq_spline& curve = *m_starts[part].uvCurve;
        const double own = (t - m_ends[part]) / m_paces[part] + curve.end();
        const double near = std::clamp(own, curve.start(), curve.end()), away = own - near;
        double uv[4] = {}, first[4] = {}, second[4] = {};
        if (zq_eval_bs_2(near, &curve, uv, first, second) != 0) return std::nullopt;
        Walker walker{m_starts[part].face, {}, {}, m_isTurned[part] != 0};
        for (const int c : {0, 1}) {
            // The place needs the slope at the curve's end, so the slope may be moved on only
            // afterwards.
            walker.uv[c] = uv[c] + away * first[c] + away * away / 2 * second[c];
            first[c] += away * second[c];
        }
        Point P;
        Vector u, v;
        if (zq_eval2_1(walker.uv[0], walker.uv[1], m_faces[walker.face]->surface, P.data(), u.data(),
                       v.data()) != 0)
            return std::nullopt;
        // Normal x tangent points to the left of the curve, within the surface.
        walker.way = cross(cross(u, v), u * first[0] + v * first[1]);
        if (!m_starts[part].goesLeft) walker.way = -walker.way;
        return walker.way.normalize() ? std::optional(walker) : std::nullopt;
    }
    // Length in space for a unit of the curve's own parameter, by the chain rule. Failure gives 0,
    // and if that is the line before a joint, the constructor falls back to a pace of 1.
    double speedOf(size_t part, bool atEnd) const {
        const zq_spline& curve = *m_starts[part].uvCurve;
        double uv[4], along[4], P[3];
        Vector u, v;
        if (zq_eval_bs_1(atEnd ? curve.end() : curve.start(), &curve, uv, along) != 0 ||
            zq_eval2_1(uv[0], uv[1], m_faces[m_starts[part].face]->surface, P, u.data(), v.data()) != 0)
            return 0;
        return (u * along[0] + v * along[1]).length();
    }
    double speedAt(bool atEnd) const {
        const size_t part = atEnd ? m_starts.size() - 1 : 0;
        return speedOf(part, atEnd) / m_paces[part];
    }
    /// Next to the line, nothing of its face is beyond its end.
    bool isAtBorder(bool atEnd) const {
        // Looks a thousandth of the distance past the end, and a little aside, since the start
        // line may itself be a border, where rounding decides what is inside. A start line that
        // stops in mid-face finds more face there.
        const double hair = 1e-3 * m_distance / speedAt(atEnd);
        const auto beyond = startAt(atEnd ? length() + hair : -hair);
        const auto aside = beyond ? m_walk(*beyond, true, 1e-5 * m_distance) : std::nullopt;
        return aside && !aside->isInside;
    }

    const std::span<const zq_face* const> m_faces;
    const std::span<const StartLine> m_starts;
    std::vector<double> m_ends;   ///< of each start line, so that all are passed at one speed
    std::vector<double> m_paces;  ///< times its own parameters
    std::vector<char> m_isTurned;
    const double m_distance, m_gap;
    const Walk m_walk;
};

}  // namespace

LinesBeside MS_lines_beside(std::span<const zq_face* const> faces, std::span<const StartLine> starts,
                            double distance, double tolerance) {
    if (starts.empty() || !(distance > 0)) return {};
    const Beside beside(faces, starts, distance, tolerance);
    const bool isClosed = beside.isClosed();
    const auto from = isClosed ? 0 : beside.endOf(false),
               to = isClosed ? beside.length() : beside.endOf(true);
    // This comes after both ends are known, since `runsBack` looks at places between them.
    if (!from || !to || !(*from < *to) || beside.runsBack(*from, *to)) return {};
    const auto placeAt = [&](double t) -> std::optional<FacePlace> {
        const auto walker = beside.at(t);
        if (!walker) return std::nullopt;
        return FacePlace{walker->face, {walker->uv[0], walker->uv[1]}};
    };
    constexpr double kCalm = 1e-3;  // surfaces that begin there go by how the line bends
    LinesBeside made;
    // Walks to the middles of the pieces fill this, so it also holds faces with lines of their own
    // until these are erased below.
    std::set<int> passed;
    const ContactWay way{
        placeAt,        [&](int face) { return faces[face]->surface; }, *from, *to, kCalm * tolerance,
        beside.joints()};
    ContactLines found = MS_contact_lines(way);
    // Rough ones that are there lie well within the tolerance: they were to be calm.
    made.hasTooManySpans = found.isRough && !found.isWhole;
    for (FaceLine& piece : std::move(found).whole()) {
        const double middle = std::midpoint(piece.line->start(), piece.line->end());
        const auto there = beside.at(middle, 0, &passed);
        // The middle speaks for its piece. If the walk ends off the faces or on another face than
        // the fitted piece names, the whole result is dropped.
        if (!there || !there->isInside || there->face != piece.face) return {};
        BesideLine line{std::move(piece), there->isTurned, false, true};
        const zq_surface& ground = *faces[line.face]->surface;
        double uv[3], along[3], P[3];
        Vector u, v;
        zq_eval_bs_1(middle, line.line.get(), uv, along);
        zq_eval2_1(uv[0], uv[1], &ground, P, u.data(), v.data());
        // The walk leads away from the start, so where it goes to the right of the line, the start
        // is to the left.
        line.startsToLeft = dot(cross(cross(u, v), u * along[0] + v * along[1]), there->way) < 0;
        // Seeks a place just behind the line on the same face, nearer each time. With a distance
        // of 10 and a tolerance of 0.01 it tries 0.1, 0.05 and so on down to about 0.0016; if none
        // is inside, `endsFace` stays true.
        for (double further = std::max(0.01 * distance, tolerance); further > tolerance / 8 && line.endsFace;
             further /= 2) {
            const auto behind = beside.at(middle, further);
            if (!behind || !behind->isInside || behind->face != line.face) continue;
            std::copy_n(behind->uv, 2, line.behind);
            line.endsFace = false;
        }
        made.lines.push_back(std::move(line));
    }
    for (const BesideLine& line : made.lines) passed.erase(line.face);
    made.passed.assign(passed.begin(), passed.end());
    return made;
}
