/*
 * Rounds edges by rolling a ball between the faces beside them, then cuts the fillets that come of
 * it, joins them at corners and tells which faces are left untouched. An edge becomes a course,
 * courses are strung into runs, and the fillet of a run is stored at its leading edge, which
 * m_lead gives for the others. A run that crosses the fillet of an odd edge needs that one first,
 * so rolling recurses. The steps of the main sequence share the members of Rounding and depend on
 * their order: ends and corners are settled before the cut, caps, patches and corner fills come
 * after it. If some edges can't be cut, the outer loop starts anew without them.
 */
#include "shapes/fillets/rounding.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <unordered_set>
#include <utility>

#include "base/os/tasks.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/faces/region.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/rings.h"
#include "shapes/reading/pinches.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

// In radians, yet compared with lengths of cross products of unit normals, which are sines. At one
// degree both are about 0.01745, so the difference doesn't matter.
constexpr double kAlmostTangent = qxLinear::toRadians(1);  // a fillet would be no more than a sliver

/// A place of an edge on one of its faces.
struct Rim {
    // Of unit length, like the vector below. It comes from the surface alone and doesn't tell on
    // which side of the face the ball lies; courseOf works that out.
    Vector normal;   ///< u cross v
    Vector inwards;  ///< along the face, away from the edge
};

// Projects the place onto the surface, takes the normal from the derivatives there, and finds the
// way into the face by testing a small step to either side. Gives nothing if the projection or the
// evaluation fails, if the parameters degenerate there, or if both sides look alike for all three
// step sizes.
std::optional<Rim> rimAt(const zq_face& face, const Point& place, const Vector& along) {
    const zq_surface& s = *face.surface;
    double uv[2], P[3], Pu[3], Pv[3];
    if (zq_cls_pt_srf(&s, place.data(), uv) != 1 || zq_eval2_1(uv[0], uv[1], &s, P, Pu, Pv) != 0)
        return std::nullopt;
    Rim rim{cross(Vector(Pu), Vector(Pv)), {}};
    if (!rim.normal.normalize()) return std::nullopt;
    rim.inwards = cross(rim.normal, along);
    if (!rim.inwards.normalize()) return std::nullopt;
    // A step to either side tells where the face is.
    const Vector du(Pu), dv(Pv);
    // E, F, G and D turn a way in space into one in parameters, such that move[0] * Pu + move[1] *
    // Pv gives rim.inwards. With Pu = (2, 0, 0), Pv = (0, 4, 0) and inwards = (0, 1, 0), D is 64
    // and b is 4, so move is {0, 4 * 4 / 64} = {0, 0.25}.
    const double E = dot(du, du), F = dot(du, dv), G = dot(dv, dv), D = E * G - F * F;
    const double a = dot(rim.inwards, du), b = dot(rim.inwards, dv);
    const double move[] = {(G * a - F * b) / D, (E * b - F * a) / D};
    const double size[] = {s.u.end() - s.u.start(), s.v.end() - s.v.start()};
    // Squares of how far the surface would reach each way at the speed it has here. The limit
    // below is therefore 1e-4 in terms of lengths.
    const double wide = size[0] * size[0] * E, high = size[1] * size[1] * G;
    constexpr double kFlat = 1e-8;  // at poles, and where two borders touch, there is no telling how it lies
    // D / (E * G) is the squared sine of the angle between both derivatives. Written with a
    // negation, so that a D that is zero or not a number leaves here too; the divisions above have
    // no meaning then.
    if (!(D > kFlat * E * G) || std::min(wide, high) <= kFlat * std::max(wide, high)) return std::nullopt;
    // The step that crosses the full parameter range in the direction that gets there first. With
    // move {0, 0.25} and sizes {1, 2} it is 8, as 8 * 0.25 = 2. The shares tried below are thus
    // relative to the size of the surface.
    const double whole = 1 / std::max(std::abs(move[0]) / size[0], std::abs(move[1]) / size[1]),
                 onSeam = 1e-6 * std::min(size[0], size[1]);  // the face doesn't end there
    const nurbs::Region region(&face);
    const auto isOn = [&](double step) {
        // Changes t in place, so that the region is asked about the wrapped value. With a period
        // from 0 to 1, t = -0.2 becomes 0.8. In an open direction a place beyond the border is
        // simply outside.
        const auto isIn = [](double& t, const zq_surface::Direction& d) {
            const double period = d.end() - d.start();
            if (d.form == ZQ_FORM_OPEN) return t >= d.start() && t <= d.end();
            t -= period * std::floor((t - d.start()) / period);  // beyond a seam the surface goes on
            return true;
        };
        double u = uv[0] + step * move[0], v = uv[1] + step * move[1];
        return isIn(u, s.u) && isIn(v, s.v) && region.contains(u, v, onSeam);
    };
    for (const double share : {1e-3, 1e-4, 1e-5}) {  // the face may be narrow there
        // If both steps land on the face or both miss it, this size tells nothing and a smaller
        // one is tried. The shares go from large to small because a longer step is less disturbed
        // by an inexact place.
        const bool ahead = isOn(share * whole), behind = isOn(-share * whole);
        if (ahead == behind) continue;
        if (behind) rim.inwards = -rim.inwards;
        return rim;
    }
    return std::nullopt;
}

/// The way on which both faces go on together. A line that was drawn along them may leave its end a little aside.
Vector wayBetween(const zq_face& first, const zq_face& second, const Point& place, const Vector& drawn) {
    // The surfaces meet along the cross product of their normals. It gets short as they become
    // tangent, and its direction can't be relied on then, so the drawn way is kept. The result
    // isn't normalized; courseOf does that.
    Vector normals[2];
    for (const int i : {0, 1}) {
        const zq_surface& surface = *(i ? second : first).surface;
        double uv[2], P[3];
        if (zq_cls_pt_srf(&surface, place.data(), uv) != 1 ||
            zq_eval2_0normal(uv[0], uv[1], &surface, P, normals[i].data()) != 0)
            return drawn;
    }
    const Vector way = cross(normals[0], normals[1]);
    if (way.length() <= kAlmostTangent) return drawn;
    // Swapping the faces would flip the cross product, so its sign is taken from the drawn way.
    return dot(way, drawn) < 0 ? -way : way;
}

/// It comes back smoothly to where it began.
bool isSmoothRing(const zq_spline& curve, const Point& middle) {
    // The ends count as one place if they are closer to each other than the start is to the
    // middle, which needs no absolute tolerance. The tangents must agree as well. If one of them
    // vanishes, both sides of the last comparison are zero and the answer is false.
    double start[4], end[4], first[4], last[4];
    if (zq_eval_bs_1(curve.start(), &curve, start, first) != 0 ||
        zq_eval_bs_1(curve.end(), &curve, end, last) != 0 ||
        distance(Point(start), Point(end)) > distance(Point(start), middle))
        return false;
    const Vector a(first), b(last);
    return dot(a, b) > (1 - qxLinear::degreeTol) * a.length() * b.length();
}

// Borrows the contact and the fillet's surface, so the fillet must stay in place while the lines
// are in use. The side says which of the fillet's two borders the contact belongs to.
struct LineOnFace {
    const FilletContact* contact;
    const zq_surface* fillet;
    int side;
};
/// Both ways on straight ahead from a line's ends, up to the surface's borders.
void addWaysOn(const zq_surface& surface, const zq_spline& line, std::vector<ZqOwned<zq_spline>>& further) {
    const double low[] = {surface.u.start(), surface.v.start()}, high[] = {surface.u.end(), surface.v.end()};
    for (const bool atEnd : {false, true}) {
        // Room is how many times the end's derivative fits in before the first border. From (0.2,
        // 0.5) along (0.4, -0.1) in a unit square it is min(2, 5) = 2, and the line goes on to (1,
        // 0.3).
        double uv[3], way[3], to[2], room = HUGE_VAL;
        if (zq_eval_bs_1(atEnd ? line.end() : line.start(), &line, uv, way) != 0) continue;
        for (const int c : {0, 1}) {
            // The derivative at the start points into the line, so it is turned round to lead away
            // from it.
            if (!atEnd) way[c] = -way[c];
            if (way[c] != 0) room = std::min(room, ((way[c] > 0 ? high : low)[c] - uv[c]) / way[c]);
        }
        // No room means that the end lies on a border or past it; HUGE_VAL is left where the
        // derivative is zero in both directions. Neither gets a line.
        if (!(room > 0) || room == HUGE_VAL) continue;
        for (const int c : {0, 1}) to[c] = uv[c] + room * way[c];
        further.emplace_back(zq_bs_line_2pt(uv, to, 2));
    }
}

/// What fillets have left of a face behind their lines. False where nothing is; null where they don't cut it. With `goesOn` they lead on to
/// the surface's borders.
bool partBehind(const zq_face& face, std::span<const LineOnFace> lines, double gap, UvRegion& part,
                bool goesOn = false) {
    // Nothing cuts the face, so part stays null and addFace takes the face as it is.
    if (lines.empty()) return true;
    std::vector<const zq_spline*> curves;
    std::vector<ZqOwned<zq_spline>> further;
    for (const LineOnFace& line : lines) {
        curves.push_back(line.contact->line.get());
        if (goesOn) addWaysOn(*face.surface, *line.contact->line, further);
    }
    for (const auto& line : further) curves.push_back(line.get());
    std::vector<UvRegion> regions = MO_uv_regions(&face, curves, gap);
    if (regions.size() < 2) return true;
    // Looks for a place beside each line on the far side of its fillet, closer with each round,
    // and keeps the region that holds all places found. In a narrow strip the far places may lie
    // beyond the next line, while the nearer ones still hit.
    for (const double near : {1., 0.1, 0.01}) {  // two lines may leave a strip between them
        std::vector<std::pair<double, double>> behind;
        for (const LineOnFace& line : lines)
            if (const auto place = MS_behind_fillet(*line.contact, *line.fillet, line.side, near))
                behind.push_back(*place);
        for (UvRegion& region : regions)
            if (MO_uv_region_points(region, behind).size() == behind.size()) {
                part = std::move(region);
                return true;
            }
    }
    return false;
}

/// A line across a fillet, in its parameters, as an end of it. Nothing for one that stops on the way.
std::optional<FilletEnd> endAlong(const zq_surface& fillet, const zq_spline& line) {
    // Reads where the line meets both u borders of the fillet, along with the first and second
    // derivative of v by u there. That needs a line which moves in u at its ends, hence the
    // refusal where first[0] is zero.
    FilletEnd end;
    const double width = fillet.u.end() - fillet.u.start();
    for (const bool atEnd : {false, true}) {
        double uv[3], first[3], second[3];
        if (zq_eval_bs_2(atEnd ? line.end() : line.start(), &line, uv, first, second) != 0 || first[0] == 0)
            return std::nullopt;
        const bool side = uv[0] > std::midpoint(fillet.u.start(), fillet.u.end());
        // An end may miss the border by up to a hundredth of the width; further off, the line
        // stops on the way.
        if (std::abs(uv[0] - (side ? fillet.u.end() : fillet.u.start())) > 0.01 * width) return std::nullopt;
        end.at[side] = uv[1], end.slope[side] = first[1] / first[0];
        // The second derivative of v by u for a line given by a parameter. For u = 2t, v = t * t
        // at t = 1 it is (2 * 2 - 2 * 0) / 8 = 0.5 with a slope of 1, as v = u * u / 4 has at u =
        // 2.
        end.bend[side] = (second[1] * first[0] - first[1] * second[0]) / (first[0] * first[0] * first[0]);
    }
    return end;
}

/// The same law where a fillet runs on beyond both ends of its edge, by this share of it. It goes on as it did there.
std::function<double(double)> lawBeyond(const std::function<double(double)>& law, double beyond) {
    // Captures the law by value. rollOn assigns the result to the very variable it passes in, so a
    // reference would end up calling itself.
    return [=](double share) {
        constexpr double kStep = 1e-3;
        // Stretches the share over the longer way. With beyond = 0.25, a share of 0 becomes -0.25,
        // 0.5 stays 0.5 and 1 becomes 1.25.
        const double at = share * (1 + 2 * beyond) - beyond, end = std::clamp(at, 0., 1.);
        if (at == end) return law(at);
        // For law(x) = 1 + x the slope is 1 at the end and -1 at the start, so 1.25 gives 2.25 and
        // -0.25 gives 0.75. The limit at zero below keeps a shrinking radius from turning
        // negative.
        const double slope = (law(end) - law(end > 0 ? 1 - kStep : kStep)) / kStep;  // on the way out
        return std::max(0., law(end) + slope * std::abs(at - end));
    };
}

}  // namespace

// The tables below share the index of m_tasks and get their size before anything rolls, so the
// parallel loops can write to their own slots without resizing. The result is moved out at the
// end, so this is to be called once for an object.
Rounds Rounding::run() {
    m_rounds.edges.resize(m_tasks.size());
    m_ends.resize(m_tasks.size());
    m_extends.resize(m_tasks.size());
    m_arePassed.resize(m_tasks.size());
    m_beyond.resize(m_tasks.size());
    m_wholes.resize(m_tasks.size());
    m_caps.resize(m_tasks.size());
    m_openEnds.resize(m_tasks.size());
    m_freeEnds.resize(m_tasks.size());
    for (size_t i = 0; i < m_tasks.size(); ++i) {
        m_courses.push_back(courseOf(m_tasks[i], m_rounds.edges[i].status, m_middles.emplace_back()));
        // The edge keeps its place in the tables. Its status makes rollOn refuse to start a fillet
        // from it, and without corners endsBeforeCrossing passes over it.
        if (m_leftOut[i]) m_rounds.edges[i].status = RoundStatus::HasNoRoom, m_courses[i].hasCorners = false;
        // At first an edge leads itself; rollOn changes that once several edges share a fillet.
        m_lead.push_back(static_cast<int>(i));
        std::ranges::copy(m_courses[i].isInside, m_rounds.edges[i].isInside);
    }
    findGrounds();
    m_runs = MS_round_runs(m_courses, reach());
    m_states.resize(m_runs.size(), State::Waiting);
    std::vector<qx::Box> boxes;
    for (const zq_face* face : m_faces) {
        const zq_mmbox& box = *zq_box(face->surface);  // kept there: threads only read it
        boxes.emplace_back(Point(box.min), Point(box.max));
    }
    m_boxes = qx::BoxTree(boxes);
    // Runs without odd steps need no fillet of another run, so roll() doesn't recurse for them and
    // they can be spread over threads. The others read finished fillets and follow one by one.
    qxUtil::parallelFor(m_runs.size(), 1, [&](size_t i) {
        const auto isRound = [](const RoundRun::Step& step) { return step.odd >= 0; };
        if (std::ranges::none_of(m_runs[i].steps, isRound)) roll(i);
    });
    // Runs that were rolled above are marked as done and return at once.
    for (size_t i = 0; i < m_runs.size(); ++i) roll(i);  // round others
    findRestingBalls();
    rollOverJoints();
    dropThoseInTheWay();
    findCorners();
    findLedges();
    extendIntoCorners();
    std::vector<bool> areNew(m_tasks.size());
    for (size_t i = 0; i < m_tasks.size(); ++i) areNew[i] = findCaps(i);
    findMitres(areNew);
    for (Rounds::Corner& corner : m_rounds.corners) join(corner);
    endOnLedges();
    // Taken before the cut: the faces that the uncut fillets lean on. What is missing from the
    // same list at the end has been used up by the rounding and goes into goneFaces.
    std::vector<int> leanedOn = facesUnderFillets();
    leanedOn.insert(leanedOn.end(), m_rolledOver.begin(), m_rolledOver.end());
    for (const Rounds::Edge& edge : m_rounds.edges)
        for (const auto& points : edge.fillet.points)
            for (const FilletContact& point : points)
                if (const auto its = std::ranges::find(m_faces, point.surface, &zq_face::surface);
                    its != m_faces.end())  // else it is another fillet
                    leanedOn.push_back(static_cast<int>(its - m_faces.begin()));
    // set_difference below needs both lists in ascending order; facesUnderFillets gives the other
    // one that way.
    std::ranges::sort(leanedOn);
    leanedOn.erase(std::ranges::unique(leanedOn).begin(), leanedOn.end());
    // The original goes to m_wholes and the edge gets a copy to be cut. Contacts of neighbouring
    // fillets name this surface by its address, and that has to go on meaning the uncut one.
    for (size_t i = 0; i < m_tasks.size(); ++i)
        if (ZqOwned<zq_surface>& fillet = m_rounds.edges[i].fillet.surface)
            m_wholes[i] = std::exchange(fillet, ZqOwned<zq_surface>(zq_copy(fillet.get())));
    // Not a vector of bool: that packs neighbours into one word, and threads writing to them would
    // race.
    std::vector<char> isCut(m_tasks.size());
    // The comma makes this two steps: the result of cut() is stored first, then closeTips() runs
    // whatever it was.
    qxUtil::parallelFor(m_tasks.size(), 1, [&](size_t i) { isCut[i] = cut(i), closeTips(i); });
    for (const int lead : withoutRoom()) isCut[lead] = false;
    // An edge is judged by its leading edge, so those that share a fillet fail together.
    for (size_t i = 0; i < m_tasks.size(); ++i)
        if (!isCut[m_lead[i]]) m_failed.push_back(static_cast<int>(i));
    // The caller reads the list of failures and starts again, so the steps below can count on all
    // fillets being cut.
    if (!m_failed.empty()) return {};
    for (const EndLine& end : m_endLines) endOnLine(end);
    for (Rounds::Edge& edge : m_rounds.edges) closeNotches(edge);
    findTails();
    // m_mitres goes by the index of the corners, so these mustn't be reordered once the mitres are
    // found.
    for (size_t i = 0; i < m_mitres.size(); ++i)
        if (m_mitres[i] && m_mitres[i]->wider >= 0) endWider(m_rounds.corners[i], *m_mitres[i]);
    for (size_t i = 0; i < m_tasks.size(); ++i) drawCaps(i);
    closeLedges();
    cutPatches();
    qxUtil::parallelFor(m_rounds.corners.size(), 1, [&](size_t i) { fill(m_rounds.corners[i]); });
    for (Rounds::Corner& corner : m_rounds.corners) tellIfOpen(corner);
    // The count is kept at the leading edge, and edges that share its fillet take over the status
    // from there.
    for (size_t i = 0; i < m_tasks.size(); ++i)
        if (m_openEnds[m_lead[i]] > 0) m_rounds.edges[i].status = RoundStatus::OpenAtCorner;
    tellOfGaps();
    for (size_t i = 0; i < m_tasks.size(); ++i) goBeyond(i);
    // A surface that belongs to none of the given faces is another fillet. Lines on those served
    // to end and join the fillets, but aren't handed out for the edges.
    const auto isOnFillet = [&](const auto& line) {
        return std::ranges::find(m_faces, line.surface, &zq_face::surface) == m_faces.end();
    };
    for (Rounds::Edge& edge : m_rounds.edges) {
        for (auto& contacts : edge.fillet.contacts) std::erase_if(contacts, isOnFillet);
        std::erase_if(edge.caps, isOnFillet);
    }
    const std::vector<int> left = facesUnderFillets();
    std::ranges::set_difference(leanedOn, left, std::back_inserter(m_rounds.goneFaces));
    return std::move(m_rounds);
}

// Goes by the address of the surface, so where two faces share one, a contact with it reports
// both. The indices come out in ascending order without repeats.
std::vector<int> Rounding::facesUnderFillets() const {
    std::unordered_set<const zq_surface*> surfaces;
    for (const Rounds::Edge& edge : m_rounds.edges) {
        for (const RoundCap& cap : edge.caps) surfaces.insert(cap.surface);
        for (const auto& contacts : edge.fillet.contacts)
            for (const FilletContact& contact : contacts) surfaces.insert(contact.surface);
    }
    for (const Rounds::Corner& corner : m_rounds.corners)
        for (const auto& contacts : corner.ridge.contacts)
            for (const FilletContact& contact : contacts) surfaces.insert(contact.surface);
    std::vector<int> under;
    for (size_t i = 0; i < m_faces.size(); ++i)
        if (surfaces.contains(m_faces[i]->surface)) under.push_back(static_cast<int>(i));
    return under;
}

// Finds out how both faces lie beside the edge, where its ends are and which way it leaves them.
// The status is HasNoRoom until both rims are known, so an early return reports that; middle is
// set to the sharpest place found.
RoundCourse Rounding::courseOf(const RoundEdge& task, RoundStatus& status, Point& middle) const {
    RoundCourse course;
    std::copy_n(task.faces, 2, course.faces);
    // With a law there is no single size, so the course carries zero. isCrumb then finds the edge
    // long enough at whatever length.
    course.radius = task.law ? 0 : task.radius;
    const zq_spline& curve = *task.curve;
    status = RoundStatus::HasNoRoom;
    double P[4], way[4];
    std::optional<Rim> a, b;
    // Where the faces run on into each other in the middle, the sharpest place tells what the edge is.
    double sharpest = -1;
    for (const double share : {0.5, 0., 0.125, 0.25, 0.375, 0.625, 0.75, 0.875, 1.}) {
        if (zq_eval_bs_1(std::lerp(curve.start(), curve.end(), share), &curve, P, way) != 0) return course;
        const auto first = rimAt(*m_faces[task.faces[0]], Point(P), Vector(way)),
                   second = rimAt(*m_faces[task.faces[1]], Point(P), Vector(way));
        const double bend = first && second ? cross(first->normal, second->normal).length() : -1;
        if (bend > sharpest) sharpest = bend, middle = Point(P), a = first, b = second;
        // The middle comes first and mostly settles it: a sine of 0.5 is far above the limit, so
        // no other place is looked at. A failure there also ends the search. The rest is sampled
        // if the faces are nearly tangent in the middle.
        if (share == 0.5 && (bend < 0 || bend > kAlmostTangent)) break;
    }
    if (!a || !b) return course;
    if (sharpest <= kAlmostTangent) {
        status = RoundStatus::IsTangent;
        return course;
    }
    status = RoundStatus::Done;
    // True where the normal points away from the other face, so that the ball lies against the
    // normal. On the top of a box the normal is (0, 0, 1) and the side face goes down along (0, 0,
    // -1), which gives -1; between a floor and a wall that rises from it, it gives 1.
    course.isInside[0] = dot(a->normal, b->inwards) < 0;
    course.isInside[1] = dot(b->normal, a->inwards) < 0;
    for (const bool atEnd : {false, true}) {
        zq_eval_bs_1(atEnd ? curve.end() : curve.start(), &curve, P, way);
        course.ends[atEnd] = Point(P);
        constexpr double kBeside = 1e-4;  // a face may bend otherwise right at the corner
        const Point beside = nurbs::pointAt(curve, std::lerp(atEnd ? curve.end() : curve.start(),
                                                             atEnd ? curve.start() : curve.end(), kBeside));
        const Vector along =
            wayBetween(*m_faces[task.faces[0]], *m_faces[task.faces[1]], beside, Vector(way));
        // Points out of the edge at both ends. The curve's own direction leads into the edge at
        // its start, hence the sign.
        course.out[atEnd] = atEnd ? along : -along;
        course.out[atEnd].normalize();
    }
    // An edge whose ends are within reach of each other is closed and has no corners.
    course.hasCorners = distance(course.ends[0], course.ends[1]) > reach();
    // There its fillet begins, and with that its law.
    if (!course.hasCorners && isSmoothRing(curve, middle)) middle = course.ends[0];
    return course;
}

// Finishes the fillets of the odd edges first, then rolls this run. The state is set before the
// recursion, so a run that is reached again through its own odd edges returns here instead of
// going round forever.
void Rounding::roll(size_t number) {
    if (m_states[number] != State::Waiting) return;
    m_states[number] = State::Rolling;
    const RoundRun& run = m_runs[number];
    bool isWhole = true;
    for (const RoundRun::Step& step : run.steps) {
        if (step.odd < 0) continue;
        const auto isIts = [&](const RoundRun& other) {
            return std::ranges::find(other.steps, step.odd, &RoundRun::Step::edge) != other.steps.end();
        };
        // Some run must hold the odd edge, as the index found isn't checked.
        roll(std::ranges::find_if(m_runs, isIts) - m_runs.begin());
        isWhole &= filletOf(step.odd).surface != nullptr;
    }
    // A single edge goes straight to the loop. A longer run gets there if an odd fillet is missing
    // or if the ball doesn't come along all of it; its edges are then rolled separately.
    if (run.steps.size() == 1 || !isWhole || !rollAlong(run))
        for (const RoundRun::Step& step : run.steps) {
            rollAlong({{{step.edge, false, -1, {}}}, false});
            const auto leadsOn = [&](const RoundRun& other) {
                return std::ranges::find(other.steps, step.edge, &RoundRun::Step::odd) != other.steps.end();
            };
            // Others roll on over all of it, up to where both faces end.
            if (std::ranges::any_of(m_runs, leadsOn) &&
                (endsEarly(step.edge) || endsAskew(step.edge) || endsBeforeCrossing(step.edge)))
                m_extends[step.edge] = rollFurther(step.edge);
        }
    m_states[number] = State::Done;
}

// Goes a little further than the end of the contact line, straight on in parameters, and asks
// whether the face is still there. A line on another fillet, or a failed evaluation, counts as not
// early.
bool Rounding::endsEarly(const SurfaceFillet& fillet, int side, bool atEnd) const {
    const auto& contacts = fillet.contacts[side];
    if (contacts.empty() || fillet.isClosed) return false;
    const FilletContact& contact = atEnd ? contacts.back() : contacts.front();
    const auto face = std::ranges::find(m_faces, contact.surface, &zq_face::surface);
    double uv[3], way[3], P[3], Pu[3], Pv[3];
    if (face == m_faces.end() ||
        zq_eval_bs_1(atEnd ? contact.line->end() : contact.line->start(), contact.line.get(), uv, way) != 0 ||
        zq_eval2_1(uv[0], uv[1], contact.surface, P, Pu, Pv) != 0)
        return false;
    // Turns twice the reach into a step of the line's parameter. At a speed of 4 and a reach of
    // 0.01 it is 0.005, and 0.005 * 4 = 0.02.
    const double speed = (way[0] * Vector(Pu) + way[1] * Vector(Pv)).length(),
                 step = (atEnd ? 2 : -2) * reach() / speed;
    const auto &u = contact.surface->u, &v = contact.surface->v;
    const double further[] = {uv[0] + step * way[0], uv[1] + step * way[1]};
    return further[0] > u.start() && further[0] < u.end() && further[1] > v.start() && further[1] < v.end() &&
           nurbs::Region(*face).contains(further[0], further[1], 0);
}

bool Rounding::endsEarly(int edge) const {
    for (const int side : {0, 1})
        for (const bool atEnd : {false, true})
            if (endsEarly(filletOf(edge), side, atEnd)) return true;
    return false;
}

// Compares the middle of the fillet's end with the corner of the edge. An end square to the edge
// lies beside the corner; an offset along the fillet of more than the gap means that it stops
// before or after it.
bool Rounding::endsAskew(int edge) const {
    const SurfaceFillet& fillet = filletOf(edge);
    if (!fillet.surface || fillet.isClosed) return false;
    const zq_surface& s = *fillet.surface;
    return std::ranges::any_of(m_courses[edge].ends, [&](const Point& end) {
        double P[3];
        Vector across, along;
        return zq_eval2_1(std::midpoint(s.u.start(), s.u.end()),
                          MS_is_near_start(s, end) ? s.v.start() : s.v.end(), &s, P, across.data(),
                          along.data()) == 0 &&
               along.normalize() && std::abs(dot(Point(P) - end, along)) > m_options.gap;
    });
}

bool Rounding::endsBeforeCrossing(int edge) const {
    if (!filletOf(edge).surface) return false;
    const RoundCourse& own = m_courses[edge];
    for (int i = 0; i < static_cast<int>(m_tasks.size()); ++i) {
        if (!shareAFace(edge, i) || i == edge || !m_courses[i].hasCorners) continue;
        for (const int end : {0, 1})
            for (const int other : {0, 1}) {
                if (distance(own.ends[end], m_courses[i].ends[other]) >= reach()) continue;
                // Lines beside both edges cross so far from the corner, but for the sine of the angle there.
                const double away =
                    m_courses[i].radius + own.radius * dot(own.out[end], m_courses[i].out[other]);
                if (away < 0.1 * own.radius) return true;
            }
    }
    return false;
}

// A run counts if its last edge is led by the one asked for, which shows that it was rolled as a
// whole. Where it fell apart into separate edges, the edge stands for itself.
RoundRun Rounding::runOf(int edge) const {
    const auto isLed = [&](const RoundRun& run) {
        return run.steps[0].edge == edge && m_lead[run.steps.back().edge] == edge;
    };
    const auto found = std::ranges::find_if(m_runs, isLed);
    return found != m_runs.end() ? *found : RoundRun{{{edge, false, -1, {}}}, false};
}

bool Rounding::rollFurther(int edge) {
    const RoundRun run = runOf(edge);
    const double way = wayBeyond(edge);
    // A successful roll overwrites the fillet, so the present one is set aside. If the longer one
    // fails, it comes back along with the status, which the attempt may have changed to HasNoRoom.
    SurfaceFillet before = std::move(filletOf(edge));
    if (!rollAlong(run, way)) {
        filletOf(edge) = std::move(before);
        m_rounds.edges[edge].status = RoundStatus::Done;
        return false;
    }
    return true;
}

// Tries faces with their borders first. With odd steps it then frees the faces that no odd fillet
// touches from their borders, and at last cuts the full surfaces instead of the touched faces. The
// first ground that works wins, as rollOn stores the fillet itself.
bool Rounding::rollAlong(const RoundRun& run, double runsOn) {
    const auto isRound = [](const RoundRun::Step& step) { return step.odd >= 0; };
    // What an inner edge's fillet adds to the face above is no part of that yet, so the ball may need all of its surface.
    return rollOn(groundOf(run, Ground::Faces::AsTheyAre), run, runsOn) ||
           (std::ranges::any_of(run.steps, isRound) &&
            (rollOn(groundOf(run, Ground::Faces::WholeOrCut), run, runsOn) ||
             rollOn(groundOf(run, Ground::Faces::Whole), run, runsOn)));
}

bool Rounding::rollOn(const Ground& ground, const RoundRun& run, double runsOn) {
    const int lead = run.steps[0].edge;
    Rounds::Edge& edge = m_rounds.edges[lead];
    if (edge.status != RoundStatus::Done) return false;
    FilletOptions options = m_options;
    options.radius = m_tasks[lead].radius, options.law = lawOf(run);
    // The ball starts at the first edge that is more than a crumb, since on a very short one at
    // the end it might find no footing.
    const auto leadsBall = [&](const RoundRun::Step& step) { return !isCrumb(run, step); };
    const auto nearest = std::ranges::find_if(run.steps, leadsBall);
    options.near = m_middles[nearest != run.steps.end() ? nearest->edge : lead], options.runsOn = runsOn;
    options.mostSpans *= static_cast<int>(run.steps.size());  // for each edge
    const RoundCourse& course = m_courses[lead];
    // For a smooth ring courseOf copies the start into the middle, so the distance is exactly
    // zero.
    const bool isSmoothRing =
        !course.hasCorners && run.steps.size() == 1 && distance(m_middles[lead], course.ends[0]) == 0;
    options.isShownRough = isSmoothRing;  // nothing else meets it
    if (options.law && runsOn > 0) {
        double length = 0;
        for (const RoundRun::Step& step : run.steps)
            length += zq_crvd_fs_bs(m_tasks[step.edge].curve, m_tasks[step.edge].curve->end(), m_options.gap);
        // The law wants the extra way as a share of the run: 3 beyond a length of 12 is 0.25.
        options.law = lawBeyond(options.law, runsOn / length);
    }
    auto fillets = MS_fillet_sides(FaceSide(ground.sides[0]), FaceSide(ground.sides[1]), options);
    const auto length = [](const SurfaceFillet& fillet) {
        return fillet.surface->v.end() - fillet.surface->v.start();
    };
    // Equals the end if no fillet was found, hence the checks below. The second attempt comes with
    // a positive runsOn and so doesn't start a third.
    const auto longest = std::ranges::max_element(fillets, {}, length);
    // Where faces end askew, a ball that changes its size comes there before or after the one that leads it.
    if (longest != fillets.end() && !longest->isWhole && options.law && !(runsOn > 0) &&
        rollOn(ground, run, 2 * m_tasks[lead].radius)) {
        m_extends[lead] = true;
        return true;
    }
    // All round a boss beside its plate's border, a part of the fillet would lie in the air.
    if (longest == fillets.end() || !longest->isWhole || (isSmoothRing && !longest->isRing)) {
        // A run of several edges keeps the status Done, so that another ground or its single edges
        // can still be tried; rollOn refuses anything else at its top.
        if (run.steps.size() == 1) edge.status = RoundStatus::HasNoRoom;
        return false;
    }
    // Beside a bore a ball comes from one side of that to the other one, and not all round the rim.
    const bool isPlainRing =
        run.isClosed && run.steps.size() > 1 &&
        std::ranges::all_of(run.steps, [](const RoundRun::Step& step) { return step.odd < 0; });
    if (isPlainRing && !longest->isRing) {
        // Marking all edges of the ring also stops roll() from rounding them one by one
        // afterwards.
        for (const RoundRun::Step& step : run.steps)
            m_rounds.edges[step.edge].status = RoundStatus::HasNoRoom;
        return false;
    }
    // The order matters: passesCorners writes new ends for the odd fillets when it succeeds, so it
    // comes after the other checks.
    if (!goesAlongAll(run, *longest->surface) || !passesCorners(run, *longest)) return false;
    edge.fillet = std::move(*longest);
    // Where one face leads on into the next, the way may bend more narrowly than the ball.
    if (run.steps.size() > 1) edge.fillet.isRough |= MS_is_pinched(*edge.fillet.surface);
    for (const RoundRun::Step& step : run.steps) m_lead[step.edge] = lead;
    return true;
}

bool Rounding::isCrumb(const RoundRun& run, const RoundRun::Step& step) const {
    const RoundCourse& course = m_courses[step.edge];
    // Compares addresses, so the step passed in must be the element of run.steps itself and not a
    // copy.
    const bool isAtEnd = !run.isClosed && (&step == &run.steps.front() || &step == &run.steps.back());
    return isAtEnd && distance(course.ends[0], course.ends[1]) < 2 * course.radius;
}

// Checks that the fillet passes beside the middle of each edge. If it stops short of one, the
// nearest place is on its border and the offset along the fillet is large.
bool Rounding::goesAlongAll(const RoundRun& run, const zq_surface& fillet) const {
    const auto &u = fillet.u, &v = fillet.v;
    return run.steps.size() == 1 || std::ranges::all_of(run.steps, [&](const RoundRun::Step& step) {
               const Point& middle = m_middles[step.edge];
               double uv[2];
               Point P;
               Vector across, along;
               if (zq_cls_pt_srf(&fillet, middle.data(), uv) != 1 ||
                   zq_eval2_1(std::clamp(uv[0], u.start(), u.end()), std::clamp(uv[1], v.start(), v.end()),
                              &fillet, P.data(), across.data(), along.data()) != 0)
                   return false;
               // Sideways distance is normal, as the fillet lies off the edge. With the middle 5
               // away from it, an offset along it of up to 0.5 is accepted; a crumb may be missed
               // by its radius.
               const double near = isCrumb(run, step) ? m_courses[step.edge].radius
                                                      : std::max(reach(), 0.1 * distance(middle, P));
               return !along.normalize() || std::abs(dot(middle - P, along)) < near;
           });
}

Rounding::Ground Rounding::groundOf(const RoundRun& run, Ground::Faces which) const {
    Ground ground;
    const int lead = run.steps[0].edge;
    // The faces on which the ball rests at the moment, one for each side, followed from step to
    // step.
    int at[2];
    for (const int side : {0, 1}) {
        at[side] = m_courses[lead].faces[side];
        addFace(run, lead, side, ground, side, which);
    }
    for (size_t i = 0; i < run.steps.size(); ++i) {
        const RoundRun::Step& step = run.steps[i];
        const int next = run.steps[(i + 1) % run.steps.size()].edge;
        const int* faces = m_courses[next].faces;
        if (step.odd < 0) {
            if (i + 1 == run.steps.size() && !run.isClosed) break;
            const RoundCourse &here = m_courses[step.edge], &there = m_courses[next];
            for (const int side : {0, 1}) {
                // The next edge may list its faces the other way round, so its ground is compared
                // with that of the face the ball is on.
                const int on = there.grounds[1] == here.grounds[here.faces[1] == at[side]];
                addFace(run, next, on, ground, side, which);
                at[side] = faces[on];
            }
            continue;
        }
        // One face is shared with the next edge, and on the other side the odd fillet leads over
        // to a new face. With at = {7, 3} and next faces {9, 7}, face 7 goes on, left is 1, there
        // is 0, and side 1 moves from 3 over the fillet to 9.
        const int left = at[0] == faces[0] || at[0] == faces[1] ? 1 : 0;  // the other one goes on
        const int there = faces[0] == at[1 - left] ? 1 : 0;
        const SurfaceFillet& odd = filletOf(step.odd);
        const RoundCourse& here = m_courses[step.edge];
        const SideFace wall{m_faces[at[left]]->surface, nullptr, here.isInside[here.faces[1] == at[left]]};
        ground.sides[left].push_back({odd.surface.get(), nullptr, isTurnedBeside(odd, wall)});
        if (next != lead) addFace(run, next, there, ground, left, which);
        at[left] = faces[there];
    }
    return ground;
}

void Rounding::addFace(const RoundRun& run, int edge, int which, Ground& ground, int side,
                       Ground::Faces faces) const {
    const zq_face* face = m_faces[m_courses[edge].faces[which]];
    if (std::ranges::find(ground.sides[side], face->surface, &SideFace::surface) != ground.sides[side].end())
        return;
    // The lines that the odd fillets of this run leave on the face. What lies between them and the
    // old edges is gone, so the ball may rest on the rest alone.
    std::vector<LineOnFace> lines;
    for (const RoundRun::Step& step : run.steps) {
        if (step.odd < 0) continue;
        const SurfaceFillet& odd = filletOf(step.odd);
        for (const int i : {0, 1})
            for (const FilletContact& contact : odd.contacts[i])
                if (contact.surface == face->surface) lines.push_back({&contact, odd.surface.get(), i});
    }
    const bool isTurned = m_courses[edge].isInside[which];
    UvRegion part;
    const bool isWhole = faces == Ground::Faces::Whole && !lines.empty();
    const ZqOwnedFaces whole(isWhole ? zq_face_srf(face->surface) : nullptr);
    if (!partBehind(isWhole ? *whole : *face, lines, reach(), part, isWhole)) return;
    if (!part) {
        const bool isFree = faces != Ground::Faces::AsTheyAre && lines.empty();
        ground.sides[side].push_back({face->surface, isFree ? nullptr : face, isTurned});
        return;
    }
    zq_for_ring(part.get(), [&](const zq_face* left) {
        ground.sides[side].push_back({left->surface, left, isTurned});
    });
    // The sides point at faces inside this part, so the ground has to own it for as long as they
    // are used.
    ground.cut.push_back(std::move(part));
}

// Takes the turn over from the wall by comparing both normals on their common line: if they agree,
// the fillet is turned as the wall is, else the other way. The line's parameter serves as the
// fillet's v as well.
bool Rounding::isTurnedBeside(const SurfaceFillet& fillet, const SideFace& wall) {
    for (const int side : {0, 1})
        for (const FilletContact& contact : fillet.contacts[side]) {
            const zq_surface& s = *fillet.surface;
            const double t = std::midpoint(contact.line->start(), contact.line->end());
            double uv[3], P[3], own[3], its[3];
            if (contact.surface == wall.surface && zq_eval_bs_0(t, contact.line.get(), uv) == 0 &&
                zq_eval2_0normal(uv[0], uv[1], wall.surface, P, its) == 0 &&
                zq_eval2_0normal(side ? s.u.end() : s.u.start(), t, &s, P, own) == 0)
                return (dot(Vector(own), Vector(its)) < 0) != wall.isTurned;
        }
    return false;
}

// Gives the radius along the run as a multiple of the leading edge's radius, or nothing if it is
// the same throughout. The parts point into m_tasks, so the function mustn't outlive them.
std::function<double(double)> Rounding::lawOf(const RoundRun& run) const {
    struct Part {
        const RoundEdge* task;
        bool isReversed;
        double from, to;
    };
    std::vector<Part> parts;
    double length = 0;
    const double radius = m_tasks[run.steps[0].edge].radius;
    bool isEven = true;
    for (const RoundRun::Step& step : run.steps) {
        const RoundEdge& task = m_tasks[step.edge];
        const double end = length + zq_crvd_fs_bs(task.curve, task.curve->end(), m_options.gap);
        parts.push_back({&task, step.isReversed, length, end});
        length = end;
        isEven &= !task.law && std::abs(task.radius - radius) <= 1e-9 * radius;
    }
    if (isEven || !(length > 0)) return {};
    const auto within = [](const Part& part, double at) {
        const double share = std::clamp((at - part.from) / (part.to - part.from), 0., 1.);
        return part.task->radius * (part.task->law ? part.task->law(part.isReversed ? 1 - share : share) : 1);
    };
    // The law's share follows the fillet, not the order of the steps. A leading edge that the run
    // takes in reverse flips the answer of runsAlong.
    const bool isForwards = runsAlong(run.steps[0].edge) != run.steps[0].isReversed;
    const double start = run.isClosed ? std::midpoint(parts[0].from, parts[0].to) : isForwards ? 0 : length;
    return [=, isClosed = run.isClosed](double share) {
        double at = start + (isForwards ? share : -share) * length;
        // Wraps round a closed run. With a length of 10 and a start at 2, a share of 0.9 leads to
        // 11 and so to 1.
        if (isClosed) at -= length * std::floor(at / length);
        const auto behind = [&](const Part& part) { return at <= part.to; };
        size_t i = std::ranges::find_if(parts, behind) - parts.begin();
        i = std::min(i, parts.size() - 1);
        const Part& part = parts[i];
        const bool isLate = at > std::midpoint(part.from, part.to);
        double value = within(part, at);
        // Adds the size before subtracting one, as the index is unsigned and would underflow at
        // the first part.
        const size_t other = isLate ? i + 1 : i + parts.size() - 1;
        if (parts.size() > 1 && (isClosed || (isLate ? i + 1 < parts.size() : i > 0))) {
            const Part& next = parts[other % parts.size()];
            // The change is spread over a quarter of the shorter part on either side of the joint.
            // Between parts 0 to 8 with radius 1 and 8 to 20 with radius 2, half is 2: at 6 the
            // weight is 0, at 7 x is 0.25 and the radius 1.15625, at 8 it is 1.5.
            const double joint = isLate ? part.to : part.from,
                         half = 0.25 * std::min(part.to - part.from, next.to - next.from),
                         x = std::clamp((half - std::abs(joint - at)) / (2 * half), 0., 0.5);
            value = std::lerp(value, within(next, isLate == !next.isReversed ? next.from : next.to),
                              x * x * (3 - 2 * x));
        }
        return value / radius;
    };
}

// The cross product of the normals, turned to the ball's side, gives a direction that depends on
// the order of the faces. True if the curve runs the same way in its middle.
bool Rounding::runsAlong(int edge) const {
    const RoundEdge& task = m_tasks[edge];
    double P[4], way[4];
    zq_eval_bs_1(std::midpoint(task.curve->start(), task.curve->end()), task.curve, P, way);
    Vector normals[2];
    for (const int i : {0, 1})
        if (const auto rim = rimAt(*m_faces[task.faces[i]], Point(P), Vector(way)))
            normals[i] = m_courses[edge].isInside[i] ? -rim->normal : rim->normal;
    return dot(cross(normals[0], normals[1]), Vector(way)) > 0;
}

bool Rounding::passesCorners(const RoundRun& run, const SurfaceFillet& fillet) {
    // The new ends are held back until all odd steps have one, so a refusal leaves m_ends and
    // m_endLines as they were.
    std::vector<std::pair<std::optional<FilletEnd>*, FilletEnd>> found;
    std::vector<EndLine> lines;
    for (const RoundRun::Step& step : run.steps) {
        if (step.odd < 0) continue;
        const zq_surface& odd = *filletOf(step.odd).surface;
        const FilletContact* on = nullptr;  // it may come by both ends of that one
        double least = HUGE_VAL;
        for (const auto& contacts : fillet.contacts)
            for (const FilletContact& contact : contacts) {
                double uv[3], P[3];
                if (contact.surface != &odd ||
                    zq_eval_bs_0(std::midpoint(contact.line->start(), contact.line->end()),
                                 contact.line.get(), uv) != 0 ||
                    zq_eval2_0(uv[0], uv[1], &odd, P) != 0)
                    continue;
                if (const double away = distance(Point(P), step.corner); away < least)
                    least = away, on = &contact;
            }
        auto end = on ? endAlong(odd, *on->line) : std::nullopt;
        if (!end) return false;
        const bool atStart = MS_is_near_start(odd, step.corner);
        // A simple end can't copy such a line. It is kept for endOnLine instead, and the odd
        // fillet gets a straight end at its own border, so it isn't shortened before that.
        if (!follows(*end, odd, *on->line)) {  // as where the radius changes on the way
            const ZqOwned<zq_curve> drawn(zq_crv_fit_bs_uv(on->line.get(), &odd, m_options.gap / 4));
            if (!drawn) return false;
            // Copied, because the fitted curve is freed at the end of this block.
            lines.push_back({m_lead[step.odd], atStart, ZqOwned<zq_spline>(zq_bs_copy(drawn->first))});
            const double rest = atStart ? odd.v.start() : odd.v.end();
            end = FilletEnd::straight(odd, rest, rest);
        }
        m_arePassed[m_lead[step.odd]] = true;
        Ends& ends = m_ends[m_lead[step.odd]];
        found.emplace_back(atStart ? &ends.start : &ends.end, *end);
    }
    for (const auto& [end, its] : found) *end = its;
    for (const RoundRun::Step& step : run.steps)  // they may have ended on an earlier one
        if (step.odd >= 0) {
            const bool atStart = MS_is_near_start(*filletOf(step.odd).surface, step.corner);
            std::erase_if(m_endLines, [&](const EndLine& end) {
                return end.edge == m_lead[step.odd] && end.atStart == atStart;
            });
        }
    // Comes after the old lines are erased, else the new ones for the same ends would go with
    // them.
    std::ranges::move(lines, std::back_inserter(m_endLines));
    return true;
}

// Compares the line with the end at seven inner places. The difference in v times the speed there
// is a distance in space: 0.002 at a speed of 5 is 0.01, which is held against the gap.
bool Rounding::follows(const FilletEnd& end, const zq_surface& fillet, const zq_spline& line) const {
    for (int i = 1; i < 8; ++i) {
        double uv[3], P[3], Pu[3], Pv[3];
        if (zq_eval_bs_0(std::lerp(line.start(), line.end(), i / 8.), &line, uv) != 0 ||
            zq_eval2_1(uv[0], uv[1], &fillet, P, Pu, Pv) != 0 ||
            std::abs(end.across(fillet, uv[0]) - uv[1]) * Vector(Pv).length() > m_options.gap)
            return false;
    }
    return true;
}

// Repeats the full rounding, leaving out what failed so far. Corners, ends and runs depend on the
// neighbours, so a failed edge can't just be struck from a finished result. The flags go by the
// index of the edges.
Rounds MS_round_edges(std::span<const zq_face* const> faces, std::span<const RoundEdge> edges,
                      const FilletOptions& options) {
    std::vector<char> leftOut(edges.size());
    while (true) {
        Rounding rounding(faces, edges, options, leftOut);
        Rounds rounds = rounding.run();
        if (rounding.failed().empty()) return rounds;
        for (const int edge : rounding.failed()) leftOut[edge] = true;
    }
}
