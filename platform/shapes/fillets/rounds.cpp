#include "shapes/fillets/rounds.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "base/os/tasks.h"
#include "nurbs/boxes.h"
#include "nurbs/closest/closest.h"
#include "nurbs/closest/pullback.h"
#include "nurbs/curves/conics.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/measure.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/region.h"
#include "nurbs/fitting/fit.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/primitives.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/fillets/fillet_ends.h"
#include "shapes/fillets/mitre.h"
#include "shapes/fillets/round_runs.h"
#include "shapes/regions/uv_clip.h"
#include "shapes/regions/uv_regions.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// A place of an edge on one of its faces.
struct Rim {
    Vector normal;   ///< u cross v
    Vector inwards;  ///< along the face, away from the edge
};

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
    const double E = dot(du, du), F = dot(du, dv), G = dot(dv, dv), D = E * G - F * F;
    const double a = dot(rim.inwards, du), b = dot(rim.inwards, dv);
    const double move[] = {(G * a - F * b) / D, (E * b - F * a) / D};
    const double size[] = {s.u.end() - s.u.start(), s.v.end() - s.v.start()};
    const double step = 1e-3 / std::max(std::abs(move[0]) / size[0], std::abs(move[1]) / size[1]);
    const nurbs::Region region(&face);
    const auto isOn = [&](double sign) {
        const double u = uv[0] + sign * step * move[0], v = uv[1] + sign * step * move[1];
        const auto isIn = [](double t, const zq_surface::Direction& d) {
            return d.form > ZQ_FORM_OPEN || (t >= d.start() && t <= d.end());
        };
        return isIn(u, s.u) && isIn(v, s.v) && region.contains(u, v, 0);
    };
    const bool ahead = isOn(1), behind = isOn(-1);
    if (ahead == behind) return std::nullopt;
    if (behind) rim.inwards = -rim.inwards;
    return rim;
}

/// What is left of a face behind lines that fillets leave on it, each with a place there. Null where they don't cut it.
UvRegion partBehind(const zq_face& face, std::span<const zq_spline* const> lines,
                    std::span<const std::pair<double, double>> behind, double gap) {
    if (lines.empty()) return nullptr;
    for (UvRegion& region : MO_uv_regions(&face, lines, gap))
        if (MO_uv_region_points(region, behind).size() == behind.size()) return std::move(region);
    return nullptr;
}

/// A line across a fillet, in its parameters, as an end of it. Nothing for one that stops on the way.
std::optional<FilletEnd> endAlong(const zq_surface& fillet, const zq_spline& line) {
    FilletEnd end;
    const double width = fillet.u.end() - fillet.u.start();
    for (const bool atEnd : {false, true}) {
        double uv[3], first[3], second[3];
        if (zq_eval_bs_2(atEnd ? line.end() : line.start(), &line, uv, first, second) != 0 || first[0] == 0)
            return std::nullopt;
        const bool side = uv[0] > std::midpoint(fillet.u.start(), fillet.u.end());
        if (std::abs(uv[0] - (side ? fillet.u.end() : fillet.u.start())) > 0.01 * width) return std::nullopt;
        end.at[side] = uv[1], end.slope[side] = first[1] / first[0];
        end.bend[side] = (second[1] * first[0] - first[1] * second[0]) / (first[0] * first[0] * first[0]);
    }
    return end;
}

class Rounding {
 public:
    Rounding(std::span<const zq_face* const> faces, std::span<const RoundEdge> edges,
             const FilletOptions& options)
        : m_faces(faces), m_tasks(edges), m_options(options) {}

    Rounds run() {
        m_rounds.edges.resize(m_tasks.size());
        m_ends.resize(m_tasks.size());
        m_extends.resize(m_tasks.size());
        m_caps.resize(m_tasks.size());
        for (size_t i = 0; i < m_tasks.size(); ++i) {
            m_courses.push_back(courseOf(m_tasks[i], m_rounds.edges[i].status));
            m_lead.push_back(static_cast<int>(i));
            std::ranges::copy(m_courses[i].isInside, m_rounds.edges[i].isInside);
        }
        m_runs = MS_round_runs(m_courses, reach());
        m_states.resize(m_runs.size(), State::Waiting);
        for (const zq_face* face : m_faces) zq_box(face->surface);  // kept there: threads only read it
        qxUtil::parallelFor(m_runs.size(), 1, [&](size_t i) {
            if (m_runs[i].steps[0].odd < 0) roll(i);
        });
        for (size_t i = 0; i < m_runs.size(); ++i) roll(i);  // round others
        dropThoseInTheWay();
        findCorners();
        extendIntoCorners();
        for (size_t i = 0; i < m_tasks.size(); ++i) findCaps(i);
        for (Rounds::Corner& corner : m_rounds.corners) join(corner);
        qxUtil::parallelFor(m_tasks.size(), 1, [&](size_t i) { cut(i); });
        for (const EndLine& end : m_endLines) endOnLine(end);
        for (Rounds::Edge& edge : m_rounds.edges) closeNotches(edge);
        for (const auto& [corner, mitre] : m_uneven) endWider(*corner, mitre);
        for (size_t i = 0; i < m_tasks.size(); ++i) drawCaps(i);
        qxUtil::parallelFor(m_rounds.corners.size(), 1, [&](size_t i) { fill(m_rounds.corners[i]); });
        for (Rounds::Edge& edge : m_rounds.edges)
            for (auto& contacts : edge.fillet.contacts)
                std::erase_if(contacts, [&](const FilletContact& contact) {
                    return std::ranges::find(m_faces, contact.surface, &zq_face::surface) == m_faces.end();
                });
        return std::move(m_rounds);
    }

 private:
    enum class State { Waiting, Rolling, Done };
    struct Ends {
        std::optional<FilletEnd> start, end;
    };
    /// Where a fillet ends that another one passes, in space.
    struct EndLine {
        int edge;
        bool atStart;
        ZqOwned<zq_spline> line;
    };
    struct Cap {
        const zq_face* face;
        bool atStart;
        Point corner;
    };

    double reach() const { return std::max(m_options.reach, m_options.gap); }
    SurfaceFillet& filletOf(int edge) { return m_rounds.edges[m_lead[edge]].fillet; }
    const SurfaceFillet& filletOf(int edge) const { return m_rounds.edges[m_lead[edge]].fillet; }

    /// How the edge lies between its faces. The ball is to lie between both.
    RoundCourse courseOf(const RoundEdge& task, RoundStatus& status) {
        RoundCourse course;
        std::copy_n(task.faces, 2, course.faces);
        const zq_spline& curve = *task.curve;
        status = RoundStatus::HasNoRoom;
        Point& middle = m_middles.emplace_back();
        double P[4], way[4];
        if (zq_eval_bs_1(std::midpoint(curve.start(), curve.end()), &curve, P, way) != 0) return course;
        middle = Point(P);
        const auto a = rimAt(*m_faces[task.faces[0]], middle, Vector(way)),
                   b = rimAt(*m_faces[task.faces[1]], middle, Vector(way));
        if (!a || !b) return course;
        const Vector across = cross(a->normal, b->normal);
        if (across.length() < std::max(m_options.angle, 1e-6)) {
            status = RoundStatus::IsTangent;
            return course;
        }
        status = RoundStatus::Done;
        course.isInside[0] = dot(a->normal, b->inwards) < 0;
        course.isInside[1] = dot(b->normal, a->inwards) < 0;
        for (const bool atEnd : {false, true}) {
            zq_eval_bs_0(atEnd ? curve.end() : curve.start(), &curve, P);
            course.ends[atEnd] = Point(P);
        }
        course.hasCorners = distance(course.ends[0], course.ends[1]) > reach();
        return course;
    }

    // ---- Rolling

    /// What a ball leans on all along a run.
    struct Ground {
        std::vector<SideFace> sides[2];
        std::vector<UvRegion> cut;
    };

    void roll(size_t number) {
        if (m_states[number] != State::Waiting) return;
        m_states[number] = State::Rolling;
        const RoundRun& run = m_runs[number];
        bool isWhole = true;
        for (const RoundRun::Step& step : run.steps) {
            if (step.odd < 0) continue;
            const auto isIts = [&](const RoundRun& other) {
                return std::ranges::find(other.steps, step.odd, &RoundRun::Step::edge) != other.steps.end();
            };
            roll(std::ranges::find_if(m_runs, isIts) - m_runs.begin());
            isWhole &= filletOf(step.odd).surface != nullptr;
        }
        if (run.steps.size() == 1 || !isWhole || !rollAlong(run))
            for (const RoundRun::Step& step : run.steps) rollAlong({{{step.edge, false, -1, {}}}, false});
        m_states[number] = State::Done;
    }

    bool rollAlong(const RoundRun& run, double runsOn = 0) {
        // What an inner edge's fillet adds to the face above is no part of that yet, so the ball may need all of its surface.
        return rollOn(groundOf(run, false), run, runsOn) ||
               (run.steps.size() > 1 && rollOn(groundOf(run, true), run, runsOn));
    }

    bool rollOn(const Ground& ground, const RoundRun& run, double runsOn) {
        const int lead = run.steps[0].edge;
        Rounds::Edge& edge = m_rounds.edges[lead];
        if (edge.status != RoundStatus::Done) return false;
        FilletOptions options = m_options;
        options.radius = m_tasks[lead].radius, options.law = lawOf(run);
        options.near = m_middles[lead], options.runsOn = runsOn;
        auto fillets = MS_fillet_sides(FaceSide(ground.sides[0]), FaceSide(ground.sides[1]), options);
        const auto length = [](const SurfaceFillet& fillet) {
            return fillet.surface->v.end() - fillet.surface->v.start();
        };
        const auto longest = std::ranges::max_element(fillets, {}, length);
        if (longest == fillets.end()) {
            if (run.steps.size() == 1) edge.status = RoundStatus::HasNoRoom;
            return false;
        }
        if (!passesCorners(run, *longest)) return false;
        edge.fillet = std::move(*longest);
        for (const RoundRun::Step& step : run.steps) m_lead[step.edge] = lead;
        return true;
    }

    Ground groundOf(const RoundRun& run, bool isWhole) const {
        Ground ground;
        const int lead = run.steps[0].edge;
        int at[2];
        for (const int side : {0, 1}) {
            at[side] = m_courses[lead].faces[side];
            addFace(run, lead, side, ground, side, isWhole);
        }
        for (size_t i = 0; i < run.steps.size(); ++i) {
            const RoundRun::Step& step = run.steps[i];
            if (step.odd < 0) break;
            const int next = run.steps[(i + 1) % run.steps.size()].edge;
            const int* faces = m_courses[next].faces;
            const int left = at[0] == faces[0] || at[0] == faces[1] ? 1 : 0;  // the other one goes on
            const int there = faces[0] == at[1 - left] ? 1 : 0;
            const SurfaceFillet& odd = filletOf(step.odd);
            const SideFace& wall =
                *std::ranges::find(ground.sides[left], m_faces[at[left]]->surface, &SideFace::surface);
            ground.sides[left].push_back({odd.surface.get(), nullptr, isTurnedBeside(odd, wall)});
            if (next != lead) addFace(run, next, there, ground, left, isWhole);
            at[left] = faces[there];
        }
        return ground;
    }

    /// As far as the fillets that lead on from it leave it.
    void addFace(const RoundRun& run, int edge, int which, Ground& ground, int side, bool isWhole) const {
        const zq_face* face = m_faces[m_courses[edge].faces[which]];
        if (std::ranges::find(ground.sides[side], face->surface, &SideFace::surface) !=
            ground.sides[side].end())
            return;
        std::vector<const zq_spline*> lines;
        std::vector<std::pair<double, double>> behind;
        for (const RoundRun::Step& step : run.steps) {
            if (step.odd < 0) continue;
            const SurfaceFillet& odd = filletOf(step.odd);
            for (const int i : {0, 1})
                for (const FilletContact& contact : odd.contacts[i]) {
                    if (contact.surface != face->surface) continue;
                    lines.push_back(contact.line.get());
                    if (const auto place = MS_behind_fillet(contact, *odd.surface, i))
                        behind.push_back(*place);
                }
        }
        const bool isTurned = m_courses[edge].isInside[which];
        UvRegion part = partBehind(*face, lines, behind, reach());
        if (!part) {
            ground.sides[side].push_back(
                {face->surface, isWhole && lines.empty() ? nullptr : face, isTurned});
            return;
        }
        zq_for_ring(part.get(), [&](const zq_face* left) {
            ground.sides[side].push_back({left->surface, left, isTurned});
        });
        ground.cut.push_back(std::move(part));
    }

    static bool isTurnedBeside(const SurfaceFillet& fillet, const SideFace& wall) {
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

    /// The radii of all its edges, by the share of the fillet's way. Near corners one passes over to the next.
    std::function<double(double)> lawOf(const RoundRun& run) const {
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
            return part.task->radius *
                   (part.task->law ? part.task->law(part.isReversed ? 1 - share : share) : 1);
        };
        const bool isForwards = runsAlong(run.steps[0].edge) != run.steps[0].isReversed;
        const double start = run.isClosed ? std::midpoint(parts[0].from, parts[0].to)
                             : isForwards ? 0
                                          : length;
        return [=, isClosed = run.isClosed](double share) {
            double at = start + (isForwards ? share : -share) * length;
            if (isClosed) at -= length * std::floor(at / length);
            const auto behind = [&](const Part& part) { return at <= part.to; };
            size_t i = std::ranges::find_if(parts, behind) - parts.begin();
            i = std::min(i, parts.size() - 1);
            const Part& part = parts[i];
            const bool isLate = at > std::midpoint(part.from, part.to);
            double value = within(part, at);
            const size_t other = isLate ? i + 1 : i + parts.size() - 1;
            if (parts.size() > 1 && (isClosed || (isLate ? i + 1 < parts.size() : i > 0))) {
                const Part& next = parts[other % parts.size()];
                const double joint = isLate ? part.to : part.from,
                             half = 0.25 * std::min(part.to - part.from, next.to - next.from),
                             x = std::clamp((half - std::abs(joint - at)) / (2 * half), 0., 0.5);
                value = std::lerp(value, within(next, isLate == !next.isReversed ? next.from : next.to),
                                  x * x * (3 - 2 * x));
            }
            return value / radius;
        };
    }

    /// Fillets run along the product of their sides' normals: with the edge, or against it.
    bool runsAlong(int edge) const {
        const RoundEdge& task = m_tasks[edge];
        double P[4], way[4];
        zq_eval_bs_1(std::midpoint(task.curve->start(), task.curve->end()), task.curve, P, way);
        Vector normals[2];
        for (const int i : {0, 1})
            if (const auto rim = rimAt(*m_faces[task.faces[i]], Point(P), Vector(way)))
                normals[i] = m_courses[edge].isInside[i] ? -rim->normal : rim->normal;
        return dot(cross(normals[0], normals[1]), Vector(way)) > 0;
    }

    /// The fillets round which it rolls end there. False where it doesn't get so far.
    bool passesCorners(const RoundRun& run, const SurfaceFillet& fillet) {
        std::vector<std::pair<std::optional<FilletEnd>*, FilletEnd>> found;
        std::vector<EndLine> lines;
        for (const RoundRun::Step& step : run.steps) {
            if (step.odd < 0) continue;
            const zq_surface& odd = *filletOf(step.odd).surface;
            const FilletContact* on = nullptr;
            for (const auto& contacts : fillet.contacts)
                for (const FilletContact& contact : contacts)
                    if (contact.surface == &odd) on = &contact;
            auto end = on ? endAlong(odd, *on->line) : std::nullopt;
            if (!end) return false;
            const bool atStart = MS_is_near_start(odd, step.corner);
            if (!follows(*end, odd, *on->line)) {  // as where the radius changes on the way
                const ZqOwned<zq_curve> drawn(zq_crv_fit_bs_uv(on->line.get(), &odd, m_options.gap / 4));
                if (!drawn) return false;
                lines.push_back({m_lead[step.odd], atStart, ZqOwned<zq_spline>(zq_bs_copy(drawn->first))});
                const double rest = atStart ? odd.v.start() : odd.v.end();
                end = FilletEnd::straight(odd, rest, rest);
            }
            Ends& ends = m_ends[m_lead[step.odd]];
            found.emplace_back(atStart ? &ends.start : &ends.end, *end);
        }
        for (const auto& [end, its] : found) *end = its;
        std::ranges::move(lines, std::back_inserter(m_endLines));
        return true;
    }

    bool follows(const FilletEnd& end, const zq_surface& fillet, const zq_spline& line) const {
        for (int i = 1; i < 8; ++i) {
            double uv[3], P[3], Pu[3], Pv[3];
            if (zq_eval_bs_0(std::lerp(line.start(), line.end(), i / 8.), &line, uv) != 0 ||
                zq_eval2_1(uv[0], uv[1], &fillet, P, Pu, Pv) != 0 ||
                std::abs(end.across(fillet, uv[0]) - uv[1]) * Vector(Pv).length() > m_options.gap)
                return false;
        }
        return true;
    }

    void endOnLine(const EndLine& end) {
        Rounds::Edge& edge = m_rounds.edges[end.edge];
        if (!edge.fillet.surface) return;
        const zq_surface& fillet = *edge.fillet.surface;
        zq_spline* line = nullptr;
        if (rma_pullback(&fillet, end.line.get(), end.line->start(), nullptr, nullptr, end.line->end(),
                         nullptr, nullptr, m_options.gap, 0, &line) != 0)
            return;
        const ZqOwned<zq_spline> cut(line);
        keepBehind(edge, {&line, 1}, end.atStart);
        for (const bool atEnd : {false, true}) {
            double uv[3];
            zq_eval_bs_0(atEnd ? line->end() : line->start(), line, uv);
            const bool side = uv[0] > std::midpoint(fillet.u.start(), fillet.u.end());
            MS_keep_contacts(edge.fillet.contacts[side], end.atStart ? uv[1] : fillet.v.start(),
                             end.atStart ? fillet.v.end() : uv[1]);
        }
    }

    /// What is left of a fillet behind lines across it.
    void keepBehind(Rounds::Edge& edge, std::span<const zq_spline* const> lines, bool atStart) const {
        const zq_surface& fillet = *edge.fillet.surface;
        double middle[3];
        zq_eval_bs_0(lines.back()->start(), lines.back(), middle);
        const std::pair place(std::midpoint(fillet.u.start(), fillet.u.end()),
                              std::midpoint(middle[1], atStart ? fillet.v.end() : fillet.v.start()));
        if (!edge.rest) edge.rest.reset(zq_face_srf(&fillet));
        for (UvRegion& region : MO_uv_regions(edge.rest.get(), lines, m_options.gap))
            if (!MO_uv_region_points(region, std::span(&place, 1)).empty()) {
                edge.rest = std::move(region);
                return;
            }
    }

    // ---- Faces that are too narrow

    /// What a fillet takes from a face, for places on that.
    struct Strip {
        int edge;
        const zq_surface* face;
        std::vector<Point> contact;
        ZqOwned<zq_spline> rim;
        double width;
    };

    Strip stripOf(int edge, int side) const {
        const SurfaceFillet& fillet = m_rounds.edges[edge].fillet;
        const zq_surface& s = *fillet.surface;
        Strip strip{edge, m_faces[m_tasks[edge].faces[side]]->surface, {}, nullptr, 0};
        for (const int i : {0, 1})
            for (const FilletContact& contact : fillet.contacts[i]) {
                if (contact.surface != strip.face) continue;
                const double u = i ? s.u.end() : s.u.start();
                strip.rim.reset(zq_bs_srf_u(u, &s));
                for (const double share : {0.25, 0.5, 0.75}) {
                    double P[3];
                    zq_eval_srf_0(u, std::lerp(contact.line->start(), contact.line->end(), share), &s, P);
                    strip.contact.emplace_back(P);
                }
            }
        const nurbs::CurveSearch search(m_tasks[edge].curve);
        for (const Point& point : strip.contact) {
            nurbs::CurvePoint near;
            if (search.closest(point.data(), near)) strip.width = std::max(strip.width, near.distance);
        }
        return strip;
    }

    /// The place is gone with the strip.
    bool takes(const Strip& strip, const Point& place) const {
        const zq_spline& edge = *m_tasks[strip.edge].curve;
        nurbs::CurvePoint near, across;
        double onEdge[3], onRim[3];
        if (!nurbs::CurveSearch(&edge).closest(place.data(), near, strip.width) || near.t <= edge.start() ||
            near.t >= edge.end() || zq_eval_bs_0(near.t, &edge, onEdge) != 0 ||
            !nurbs::CurveSearch(strip.rim.get()).closest(onEdge, across) ||
            zq_eval_bs_0(across.t, strip.rim.get(), onRim) != 0)
            return false;
        return near.distance < across.distance - reach() &&
               dot(place - Point(onEdge), Point(onRim) - Point(onEdge)) > 0;
    }

    /// Two fillets that lie over each other on a face: the wider one has no room, or the later one.
    void dropThoseInTheWay() {
        std::vector<Strip> strips;
        for (size_t i = 0; i < m_tasks.size(); ++i)
            for (const int side : {0, 1})
                if (m_rounds.edges[i].fillet.surface) strips.push_back(stripOf(static_cast<int>(i), side));
        const auto meet = [&](int a, int b) {
            for (const Point& end : m_courses[a].ends)
                for (const Point& other : m_courses[b].ends)
                    if (distance(end, other) < reach()) return true;
            return false;
        };
        for (const Strip& a : strips)
            for (const Strip& b : strips) {
                if (a.face != b.face || a.edge == b.edge || meet(a.edge, b.edge) ||
                    !m_rounds.edges[a.edge].fillet.surface || !m_rounds.edges[b.edge].fillet.surface ||
                    std::ranges::none_of(a.contact, [&](const Point& place) { return takes(b, place); }))
                    continue;
                const double widths[] = {m_tasks[a.edge].radius, m_tasks[b.edge].radius};
                const int drop = widths[0] != widths[1] ? (widths[0] > widths[1] ? a.edge : b.edge)
                                                        : std::max(a.edge, b.edge);
                dropFillet(drop);
            }
    }
    void dropFillet(int lead) {
        for (size_t i = 0; i < m_tasks.size(); ++i)
            if (m_lead[i] == lead) m_rounds.edges[i].status = RoundStatus::HasNoRoom;
        m_rounds.edges[lead].fillet = {};
        for (const RoundRun& run : m_runs) {  // those round which it rolled don't end there any more
            if (run.steps[0].edge != lead) continue;
            for (const RoundRun::Step& step : run.steps) {
                if (step.odd < 0 || !filletOf(step.odd).surface) continue;
                const bool atStart = MS_is_near_start(*filletOf(step.odd).surface, step.corner);
                (atStart ? m_ends[m_lead[step.odd]].start : m_ends[m_lead[step.odd]].end).reset();
                std::erase_if(m_endLines, [&](const EndLine& end) {
                    return end.edge == m_lead[step.odd] && end.atStart == atStart;
                });
            }
        }
    }

    // ---- Corners

    void findCorners() {
        std::vector<std::array<bool, 2>> isPassed(m_tasks.size());
        for (const RoundRun& run : m_runs)
            for (size_t i = 0; i < run.steps.size(); ++i) {
                const RoundRun::Step& step = run.steps[i];
                if (step.odd < 0 || m_lead[run.steps.back().edge] != run.steps[0].edge) continue;
                const RoundRun::Step& next = run.steps[(i + 1) % run.steps.size()];
                for (const int edge : {step.edge, next.edge, step.odd})
                    for (const bool atEnd : {false, true})
                        isPassed[edge][atEnd] |= distance(m_courses[edge].ends[atEnd], step.corner) < reach();
            }
        for (size_t i = 0; i < m_tasks.size(); ++i) {
            const int edge = static_cast<int>(i);
            if (m_rounds.edges[i].status != RoundStatus::Done || !m_courses[i].hasCorners ||
                filletOf(edge).isClosed)
                continue;
            for (const bool atEnd : {false, true}) {
                if (isPassed[i][atEnd]) continue;
                const Point& place = m_courses[i].ends[atEnd];
                const auto isHere = [&](const Rounds::Corner& corner) {
                    return distance(corner.at, place) < reach();
                };
                auto corner = std::ranges::find_if(m_rounds.corners, isHere);
                if (corner == m_rounds.corners.end()) {
                    m_rounds.corners.emplace_back().at = place;
                    corner = m_rounds.corners.end() - 1;
                }
                corner->edges.push_back(edge);
            }
        }
        std::erase_if(m_rounds.corners, [](const Rounds::Corner& corner) { return corner.edges.size() < 2; });
    }

    /// Along edges that touch each other smoothly.
    bool runOn(const Rounds::Corner& corner) const {
        if (corner.edges.size() != 2) return false;
        Point ends[2][2];
        for (const int i : {0, 1}) {
            const zq_surface& s = *filletOf(corner.edges[i]).surface;
            const double v = MS_is_near_start(s, corner.at) ? s.v.start() : s.v.end();
            double P[3];
            zq_eval_srf_0(s.u.start(), v, &s, P), ends[i][0] = Point(P);
            zq_eval_srf_0(s.u.end(), v, &s, P), ends[i][1] = Point(P);
        }
        const auto match = [&](int first, int second) {
            return std::max(distance(ends[0][0], ends[1][first]), distance(ends[0][1], ends[1][second])) <
                   reach();
        };
        return match(0, 1) || match(1, 0);
    }

    /// Of each corner of two edges, where their fillets meet.
    void findMitres(const std::vector<bool>& areNew) {
        m_mitres.resize(m_rounds.corners.size());
        qxUtil::parallelFor(m_mitres.size(), 1, [&](size_t i) {
            const Rounds::Corner& corner = m_rounds.corners[i];
            if (corner.edges.size() != 2 || runOn(corner)) return;
            const int a = corner.edges[0], b = corner.edges[1];
            if (areNew[m_lead[a]] || areNew[m_lead[b]])
                m_mitres[i] = MS_mitre(filletOf(a), filletOf(b), corner.at);
        });
    }

    /// Where the third edge lies inside, two fillets meet only beyond the ends of their walls. So do those of different radii.
    void extendIntoCorners() {
        findMitres(std::vector<bool>(m_tasks.size(), true));
        std::vector<bool> isWanted(m_tasks.size());
        std::vector<int> wanted;
        const auto isFree = [&](int edge) {
            return std::ranges::count(m_lead, m_lead[edge]) == 1 && !m_ends[edge].start && !m_ends[edge].end;
        };
        const auto forEachOpen = [&](auto visit) {
            for (size_t i = 0; i < m_mitres.size(); ++i) {
                const Rounds::Corner& corner = m_rounds.corners[i];
                if (corner.edges.size() == 2 && !runOn(corner) && std::ranges::all_of(corner.edges, isFree))
                    visit(corner, m_mitres[i]);
            }
        };
        forEachOpen([&](const Rounds::Corner& corner, const std::optional<Mitre>& mitre) {
            if (mitre && mitre->wider < 0) return;
            for (const int edge : corner.edges)
                if (!isWanted[edge]) isWanted[edge] = true, wanted.push_back(edge);
        });
        if (wanted.empty()) return;
        std::vector<SurfaceFillet> before(m_tasks.size());
        qxUtil::parallelFor(wanted.size(), 1, [&](size_t i) {
            const int edge = wanted[i];
            before[edge] = std::move(filletOf(edge));
            m_extends[edge] = rollAlong({{{edge, false, -1, {}}}, false}, 2 * m_tasks[edge].radius);
            if (!m_extends[edge]) filletOf(edge) = std::move(before[edge]);
            m_rounds.edges[edge].status = RoundStatus::Done;
        });
        findMitres(isWanted);

        std::vector<bool> helps(m_tasks.size());
        forEachOpen([&](const Rounds::Corner& corner, const std::optional<Mitre>& mitre) {
            for (const int edge : corner.edges) helps[edge] = helps[edge] || mitre;
        });
        std::vector<bool> isBack(m_tasks.size());
        for (const int edge : wanted)
            if (m_extends[edge] && !helps[edge])
                filletOf(edge) = std::move(before[edge]), m_extends[edge] = 0, isBack[edge] = true;
        findMitres(isBack);
    }

    // ---- Ends without others

    static Point middleOfEnd(const zq_surface& fillet, bool atStart) {
        double P[3] = {};
        zq_eval_srf_0(std::midpoint(fillet.u.start(), fillet.u.end()),
                      atStart ? fillet.v.start() : fillet.v.end(), &fillet, P);
        return Point(P);
    }

    /// Parameters of the face's place next to a point. Nothing for one that is farther away than the reach, or outside.
    std::optional<std::array<double, 2>> placeOn(const zq_face& face, const Point& point) const {
        double uv[2], P[3], Pu[3], Pv[3];
        if (zq_cls_pt_srf(face.surface, point.data(), uv) != 1 ||
            zq_eval2_1(uv[0], uv[1], face.surface, P, Pu, Pv) != 0 || distance(Point(P), point) > reach())
            return std::nullopt;
        const double slack = reach() / std::max({Vector(Pu).length(), Vector(Pv).length(), 1e-300});
        if (!nurbs::Region(&face).contains(uv[0], uv[1], slack)) return std::nullopt;
        return std::array{uv[0], uv[1]};
    }

    void findCaps(size_t number) {
        const SurfaceFillet& fillet = m_rounds.edges[number].fillet;
        if (!fillet.surface || fillet.isClosed) return;
        bool isFlush = true;
        for (const bool atStart : {true, false}) {
            if (atStart ? m_ends[number].start : m_ends[number].end) continue;
            const Point middle = middleOfEnd(*fillet.surface, atStart);
            std::optional<Point> corner;
            for (size_t i = 0; i < m_tasks.size(); ++i)
                for (const Point& end : m_courses[i].ends)
                    if (m_lead[i] == static_cast<int>(number) &&
                        (!corner || distance(end, middle) < distance(*corner, middle)))
                        corner = end;
            const auto isHere = [&](const Rounds::Corner& other) {
                return distance(other.at, *corner) < reach();
            };
            if (!corner || std::ranges::any_of(m_rounds.corners, isHere)) continue;
            std::vector<const zq_face*> caps;
            for (const zq_face* face : m_faces)
                if (!leansOn(fillet, *face) && placeOn(*face, *corner)) caps.push_back(face);
            if (caps.size() != 1) continue;
            double uv[2], P[3], Q[4], N[3], across[4], along[4];
            if (zq_cls_pt_srf(caps[0]->surface, middle.data(), uv) != 1 ||
                zq_eval2_0normal(uv[0], uv[1], caps[0]->surface, P, N) != 0 ||
                zq_eval2_1(std::midpoint(fillet.surface->u.start(), fillet.surface->u.end()),
                           atStart ? fillet.surface->v.start() : fillet.surface->v.end(),
                           fillet.surface.get(), Q, across, along) != 0)
                continue;
            constexpr double kAcross = 0.1;  // others go on from one of the fillet's own faces
            if (std::abs(dot(Vector(along), Vector(N))) < kAcross * Vector(along).length()) continue;
            m_caps[number].push_back({caps[0], atStart, *corner});
            // Beside the face, what counts is how that goes on.
            isFlush &= std::abs(dot(middle - Point(P), Vector(N))) < m_options.gap;
        }
        const bool isFree = !m_ends[number].start && !m_ends[number].end && !m_extends[number] &&
                            std::ranges::count(m_lead, static_cast<int>(number)) == 1;
        if (isFlush || !isFree) return;
        SurfaceFillet before = std::move(m_rounds.edges[number].fillet);
        if (rollAlong({{{static_cast<int>(number), false, -1, {}}}, false}, 2 * m_tasks[number].radius)) {
            m_extends[number] = true;
            return;
        }
        m_rounds.edges[number].status = RoundStatus::Done;
        m_rounds.edges[number].fillet = std::move(before);
    }

    static bool leansOn(const SurfaceFillet& fillet, const zq_face& face) {
        return std::ranges::any_of(fillet.contacts, [&](const auto& contacts) {
            return std::ranges::find(contacts, face.surface, &FilletContact::surface) != contacts.end();
        });
    }

    /// What the fillet takes from the faces that it ends on, or adds to them at edges that lie inside.
    void drawCaps(size_t number) {
        Rounds::Edge& edge = m_rounds.edges[number];
        if (!edge.fillet.surface) return;
        const zq_surface& fillet = *edge.fillet.surface;
        for (const Cap& cap : m_caps[number]) {
            const ZqOwned<zq_spline> section(
                zq_bs_srf_v(cap.atStart ? fillet.v.start() : fillet.v.end(), &fillet));
            if (placeOn(*cap.face, middleOfEnd(fillet, cap.atStart))) {
                addCap(edge, *cap.face, *section, cap.corner);
                continue;
            }
            closeEnd(edge, cap, *section);
        }
    }

    /// The fillet ends beside a face. What closes it there goes on from that, and may end inside one of those that the fillet leans on.
    void closeEnd(Rounds::Edge& edge, const Cap& cap, const zq_spline& section) {
        ZqOwned<zq_spline> ways[2];
        for (const int side : {0, 1}) {
            double P[3];
            zq_eval_bs_0(side ? section.end() : section.start(), &section, P);
            ways[side] = MS_border_between(*cap.face, cap.corner, Point(P), reach());
            const auto& contacts = edge.fillet.contacts[side];
            if (ways[side] || contacts.empty()) continue;
            const FilletContact& contact = cap.atStart ? contacts.front() : contacts.back();
            const ZqOwned<zq_spline> chord(zq_bs_line_2pt(cap.corner.data(), P));
            zq_spline* line = nullptr;
            if (rma_pullback(contact.surface, chord.get(), 0, nullptr, nullptr, 1, nullptr, nullptr,
                             m_options.gap, 0, &line) != 0)
                return;
            RoundCap end{contact.surface, ZqOwned<zq_spline>(line), {}};
            const ZqOwned<zq_curve> drawn(zq_crv_fit_bs_uv(line, contact.surface, m_options.gap / 4));
            if (drawn) ways[side].reset(zq_bs_copy(drawn->first));
            double uv[2], middle[3];
            zq_eval_bs_0(0.5, chord.get(), middle);
            const Point inside = pointOn(*edge.fillet.surface, side, cap.atStart ? 0.01 : 0.99);
            Vector away = Point(P) - inside;
            if (!away.normalize()) return;
            const Point behind = Point(middle) + 0.1 * distance(cap.corner, Point(P)) * away;
            if (zq_cls_pt_srf(contact.surface, behind.data(), uv) != 1) return;
            end.behind = {uv[0], uv[1]};
            edge.caps.push_back(std::move(end));
        }
        if (ways[0] && ways[1]) addPatch(zq_srf_4bs(&section, ways[1].get(), ways[0].get(), nullptr));
    }
    static Point pointOn(const zq_surface& fillet, int side, double share) {
        double P[3] = {};
        zq_eval_srf_0(side ? fillet.u.end() : fillet.u.start(),
                      std::lerp(fillet.v.start(), fillet.v.end(), share), &fillet, P);
        return Point(P);
    }

    /// A line in space, on the face.
    void addCap(Rounds::Edge& edge, const zq_face& face, const zq_spline& end, const Point& corner) const {
        const zq_surface& ground = *face.surface;
        zq_spline* line = nullptr;
        if (rma_pullback(&ground, &end, end.start(), nullptr, nullptr, end.end(), nullptr, nullptr,
                         m_options.gap, 0, &line) != 0)
            return;
        RoundCap cap{&ground, ZqOwned<zq_spline>(line), {}};
        double P[3], uv[2];
        zq_eval_bs_0(std::midpoint(end.start(), end.end()), &end, P);
        if (zq_cls_pt_srf(&ground, (Point(P) + 0.1 * (Point(P) - corner)).data(), uv) != 1) return;
        cap.behind = {uv[0], uv[1]};
        edge.caps.push_back(std::move(cap));
    }

    bool shareAFace(int a, int b) const {
        const int *f = m_tasks[a].faces, *g = m_tasks[b].faces;
        return f[0] == g[0] || f[0] == g[1] || f[1] == g[0] || f[1] == g[1];
    }

    void join(Rounds::Corner& corner) {
        if (runOn(corner)) return;
        std::vector<int>& edges = corner.edges;
        for (size_t i = 1; i + 1 < edges.size(); ++i)  // round the corner, neighbours lean on one face
            if (const auto next = std::find_if(edges.begin() + i, edges.end(),
                                               [&](int edge) { return shareAFace(edges[i - 1], edge); });
                next != edges.end())
                std::iter_swap(edges.begin() + i, next);
        std::vector<const SurfaceFillet*> fillets;
        for (const int edge : edges) fillets.push_back(&filletOf(edge));
        std::vector<CornerEnd> ends;
        if (edges.size() == 2) {
            if (const auto& mitre = m_mitres[&corner - m_rounds.corners.data()]) {
                ends.assign(mitre->ends.begin(), mitre->ends.end());
                if (mitre->wider >= 0) m_uneven.push_back({&corner, *mitre});
            }
        } else if (edges.size() <= 4) {
            ends = MS_corner_ends(fillets, corner.at);
        }
        if (ends.empty()) {
            for (const int edge : edges) m_rounds.edges[edge].status = RoundStatus::OpenAtCorner;
            corner.isOpen = true;
            return;
        }
        for (size_t i = 0; i < edges.size(); ++i) {
            Ends& own = m_ends[m_lead[edges[i]]];
            (ends[i].atStart ? own.start : own.end) = ends[i].line;
        }
        m_atStart.resize(m_rounds.corners.size());
        for (const CornerEnd& end : ends) m_atStart[&corner - m_rounds.corners.data()].push_back(end.atStart);
    }

    void cut(size_t number) {
        Rounds::Edge& edge = m_rounds.edges[number];
        Ends& ends = m_ends[number];
        if (edge.fillet.surface && m_extends[number])
            for (const Cap& cap : m_caps[number])
                (cap.atStart ? ends.start : ends.end) =
                    MS_end_on(edge.fillet, cap.atStart, *cap.face->surface);
        if (!edge.fillet.surface || (!ends.start && !ends.end && !m_extends[number])) return;
        const zq_surface& whole = *edge.fillet.surface;
        double from = whole.v.start(), to = whole.v.end();
        if (m_extends[number])  // the other end is where it would be without
            for (const auto& contacts : edge.fillet.contacts) {
                from = std::max(from, contacts.front().line->start());
                to = std::min(to, contacts.back().line->end());
            }
        const FilletEnd start = ends.start.value_or(FilletEnd::straight(whole, from, from)),
                        end = ends.end.value_or(FilletEnd::straight(whole, to, to));
        if (!MS_cut_fillet(edge.fillet, start, end, m_options)) {  // both corners take more than there is
            edge.status = RoundStatus::HasNoRoom;
            edge.fillet = {};
        }
    }

    /// Where radii differ at an edge that stays sharp: the wider fillet ends on the other one, and then on the face beside that.
    void endWider(Rounds::Corner& corner, const Mitre& mitre) {
        const int other = 1 - mitre.wider;
        Rounds::Edge &wider = m_rounds.edges[m_lead[corner.edges[mitre.wider]]],
                     &narrower = m_rounds.edges[m_lead[corner.edges[other]]];
        if (!wider.fillet.surface || !narrower.fillet.surface) return;
        const zq_surface &fillet = *wider.fillet.surface, &beside = *narrower.fillet.surface;
        const bool atStart = mitre.ends[mitre.wider].atStart, besideAtStart = mitre.ends[other].atStart;
        const int shared = mitre.sharedSides[mitre.wider], besideShared = mitre.sharedSides[other];
        const std::vector<FilletContact>& contacts = narrower.fillet.contacts[1 - besideShared];
        if (contacts.empty()) return;
        const FilletContact& contact = besideAtStart ? contacts.front() : contacts.back();
        const auto face = std::ranges::find(m_faces, contact.surface, &zq_face::surface);
        if (face == m_faces.end()) return;
        const auto end =
            MS_wider_end(fillet, {beside, besideAtStart}, besideShared, *contact.surface, m_options.gap);
        if (!end) return;

        double first[3], P[3];
        zq_eval_bs_0(besideShared ? end->onFillet->end() : end->onFillet->start(), end->onFillet.get(),
                     first);
        const zq_spline* const lines[] = {end->onFillet.get(), end->onFace.get()};
        keepBehind(wider, lines, atStart);
        MS_keep_contacts(wider.fillet.contacts[shared], atStart ? first[1] : fillet.v.start(),
                         atStart ? fillet.v.end() : first[1]);

        const zq_spline& line = *end->besideFace;
        zq_eval_bs_0(std::midpoint(line.start(), line.end()), &line, P);
        if (placeOn(**face, Point(P))) {
            addCap(wider, **face, line, corner.at);
            return;
        }
        const double v = besideAtStart ? contact.line->start() : contact.line->end();
        const double side = besideShared ? beside.u.start() : beside.u.end();
        zq_eval_srf_0(side, v, &beside, P);
        const Point onEdge(P);
        zq_eval_bs_0(line.end(), &line, P);
        const auto edge = MS_border_between(**face, Point(P), onEdge, reach());
        const ZqOwned<zq_spline> rim(zq_bs_srf_u(side, &beside));
        const ZqOwned<zq_spline> part(
            zq_bs_trim(besideAtStart ? rim->start() : v, besideAtStart ? v : rim->end(), rim.get()));
        if (edge && part) addPatch(zq_srf_4bs(&line, edge.get(), part.get(), nullptr));
    }

    /// Between a line and the corner of a face that it passes.
    void addPatch(const zq_face& face, const zq_spline& line, const Point& corner) {
        double ends[2][3];
        zq_eval_bs_0(line.start(), &line, ends[0]), zq_eval_bs_0(line.end(), &line, ends[1]);
        const auto before = MS_border_between(face, corner, Point(ends[0]), reach()),
                   after = MS_border_between(face, Point(ends[1]), corner, reach());
        if (before && after) addPatch(zq_srf_4bs(&line, after.get(), before.get(), nullptr));
    }
    void addPatch(zq_surface* patch) {
        if (patch) m_rounds.patches.emplace_back(patch);
    }

    /// Where a fillet passes beyond the corner of a face, that takes a patch, and its line on the face is in pieces.
    void closeNotches(Rounds::Edge& edge) {
        for (const int side : {0, 1}) {
            std::vector<FilletContact> pieces;
            for (FilletContact& contact : edge.fillet.contacts[side]) {
                const auto face = std::ranges::find(m_faces, contact.surface, &zq_face::surface);
                const auto stretches = face == m_faces.end() || !(*face)->outer
                                           ? std::vector<CurveStretch>()
                                           : MO_uv_stretches_in_face(contact.line.get(), *face);
                if (stretches.size() < 2) {
                    pieces.push_back(std::move(contact));
                    continue;
                }
                for (size_t i = 0; i < stretches.size(); ++i) {
                    const auto& [from, to] = stretches[i];
                    pieces.push_back({contact.face, contact.surface,
                                      ZqOwned<zq_spline>(zq_bs_trim(from, to, contact.line.get()))});
                    if (i > 0) closeNotch(**face, contact, stretches[i - 1].to, from);
                }
            }
            edge.fillet.contacts[side] = std::move(pieces);
        }
    }
    void closeNotch(const zq_face& face, const FilletContact& contact, double from, double to) {
        const ZqOwned<zq_spline> part(zq_bs_trim(from, to, contact.line.get()));
        const ZqOwned<zq_curve> drawn(zq_crv_fit_bs_uv(part.get(), face.surface, m_options.gap / 4));
        if (!drawn) return;
        const zq_spline& line = *drawn->first;
        double P[3];
        zq_eval_bs_0(std::midpoint(line.start(), line.end()), &line, P);
        const Point* corner = nullptr;
        for (const RoundCourse& course : m_courses)
            for (const Point& end : course.ends)
                if (!corner || distance(end, Point(P)) < distance(*corner, Point(P))) corner = &end;
        addPatch(face, line, *corner);
    }

    void fill(Rounds::Corner& corner) const {
        if (corner.edges.size() < 3 || corner.isOpen) return;
        const std::vector<bool>& atStart = m_atStart[&corner - m_rounds.corners.data()];
        std::vector<FilletEdge> ends;
        for (size_t i = 0; i < corner.edges.size(); ++i) {
            const SurfaceFillet& fillet = filletOf(corner.edges[i]);
            if (!fillet.surface) return;
            ends.push_back({*fillet.surface, atStart[i]});
        }
        CornerPatch patch = MS_corner_between(ends, m_options);
        corner.surface = std::move(patch.surface);
        for (size_t i = 0; i < ends.size(); ++i) {
            corner.left.gap = std::max(corner.left.gap, patch.joints[i].gap);
            corner.left.angle = std::max(corner.left.angle, patch.joints[i].angle);
            corner.left.curvature = std::max(corner.left.curvature, patch.joints[i].curvature);
        }
    }

    const std::span<const zq_face* const> m_faces;
    const std::span<const RoundEdge> m_tasks;
    const FilletOptions& m_options;
    Rounds m_rounds;
    std::vector<RoundCourse> m_courses;
    std::vector<Point> m_middles;
    std::vector<RoundRun> m_runs;
    std::vector<State> m_states;
    std::vector<int> m_lead;                   ///< the edge that has the fillet of each one
    std::vector<Ends> m_ends;                  ///< of each fillet, where others meet it
    std::vector<char> m_extends;               ///< of each fillet: it goes on beyond its faces
    std::vector<std::vector<Cap>> m_caps;      ///< of each fillet: what it ends on
    std::vector<std::vector<bool>> m_atStart;  ///< of each corner's edges
    std::vector<EndLine> m_endLines;
    std::vector<std::optional<Mitre>> m_mitres;  ///< of each corner
    std::vector<std::pair<Rounds::Corner*, Mitre>> m_uneven;
};

}  // namespace

Rounds MS_round_edges(std::span<const zq_face* const> faces, std::span<const RoundEdge> edges,
                      const FilletOptions& options) {
    return Rounding(faces, edges, options).run();
}
