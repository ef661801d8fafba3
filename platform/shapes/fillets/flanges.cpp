#include "shapes/fillets/flanges.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "shapes/curves/builders.h"
#include "shapes/fillets/framed_line.h"
#include "shapes/sweeps/sections.h"

using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Along the line, on its own knots. What takes too many spans isn't what was asked for any more.
SectionFit fitAlong(const FramedLine& line, Sections& sections, double gap, const FlangeOptions& options) {
    const ZqOwned<zq_spline> rail = line.knots(options.from, options.to);
    sections.from = options.from, sections.to = options.to, sections.closed = options.isClosed;
    sections.rail = rail.get();
    SectionFit made = fitSections(sections, {gap, 0, 0, 0}, options.mostSpans);
    constexpr double kMost = 2;
    return made.deviation > kMost * options.gap ? SectionFit() : std::move(made);
}

/// How far the roll turns. With a direction: until the sheet has that angle to it.
std::optional<double> turnAt(const LineFrame& start, double turn, const Vector& down,
                             const std::optional<Vector>& direction) {
    if (!direction) return turn;
    // The sheet leaves along cos(t) outwards + sin(t) down.
    const double x = dot(*direction, start.outwards), y = dot(*direction, down);
    if (!(std::hypot(x, y) > 1e-6 * direction->length())) return std::nullopt;
    double left = std::atan2(y, x) - turn;
    while (left <= 0) left += 2 * std::numbers::pi;
    while (left > 2 * std::numbers::pi) left -= 2 * std::numbers::pi;
    return left;
}

}  // namespace

RolledEdge MS_roll_edge(const Joint& line, const FlangeLaw& radius, const FlangeLaw& turn,
                        const FlangeLaw& length, bool isTurned, const DirectionLaw& direction,
                        const FlangeOptions& options) {
    RolledEdge rolled;
    FramedLine way(line, options.side);
    if (!way.measure()) return rolled;
    struct Roll {
        LineFrame start;
        Vector down;
        double radius, turn;
        Vector leaving() const { return std::cos(turn) * start.outwards + std::sin(turn) * down; }
        Point end() const {
            return start.at + radius * std::sin(turn) * start.outwards + radius * (1 - std::cos(turn)) * down;
        }
    };
    const auto rollAt = [&](double share) -> std::optional<Roll> {
        const auto start = way.at(share);
        if (!start) return std::nullopt;
        const Vector down = (isTurned ? 1 : -1) * start->normal;
        const auto angle = turnAt(*start, turn(share), down,
                                  direction ? std::optional(direction(share)) : std::nullopt);
        const double r = radius(share);
        constexpr double kLeast = 1e-4;
        if (!angle || !(*angle > kLeast) || *angle > 2 * std::numbers::pi + kLeast || !(r > 0))
            return std::nullopt;
        return Roll{*start, down, r, *angle};
    };
    double most = 0, leg = HUGE_VAL;
    constexpr int kLooks = 20, kDegree = 5;
    for (int i = 0; i <= kLooks; ++i)
        if (const auto roll = rollAt(std::lerp(options.from, options.to, double(i) / kLooks)))
            most = std::max(most, roll->turn), leg = std::min(leg, roll->radius * roll->turn / kDegree);
    if (!(most > 0)) return rolled;

    // As many spans as the longest arc takes: a sixth of a turn each.
    const int spans = std::max(1, static_cast<int>(std::ceil(most / (std::numbers::pi / 3) - 1e-9)));
    const ZqOwned<zq_spline> section(
        MO_circle_bs(1, spans, 0, std::min(most, 1.99 * std::numbers::pi), kDegree));
    if (!section) return rolled;
    Sections sections{
        *section, [&](double share, double* points) {
            const auto roll = rollAt(share);
            if (!roll) return false;
            const ZqOwned<zq_spline> arc(
                MO_circle_bs(roll->radius, spans, 0, std::min(roll->turn, 1.99 * std::numbers::pi), kDegree));
            if (!arc || arc->cvCount() != section->cvCount()) return false;
            const Point centre = roll->start.at + roll->radius * roll->down;
            for (int i = 0; i < arc->cvCount();
                 ++i) {  // the arc starts on x, which leads from the centre to the edge
                const double weight = arc->weight(i), x = arc->cv(i)[0] / weight, y = arc->cv(i)[1] / weight;
                const Point place = centre - x * roll->down + y * roll->start.outwards;
                std::copy_n(place.data(), 3, points + 3 * i);
            }
            return true;
        }};
    // A row beside the edge that is off by a little turns the joint by that over its distance.
    SectionFit fit = fitAlong(way, sections, std::min(options.gap, options.angle * leg / spans), options);
    rolled.roll = std::move(fit.surface), rolled.deviation = fit.deviation;
    if (!rolled.roll || !(length(options.from) > 0)) return rolled;

    const auto straight = MS_empty_section(1);
    Sections sheet{*straight, [&](double share, double* points) {
                       const auto roll = rollAt(share);
                       if (!roll) return false;
                       const Point from = roll->end(), to = from + length(share) * roll->leaving();
                       std::copy_n(from.data(), 3, points), std::copy_n(to.data(), 3, points + 3);
                       return true;
                   }};
    rolled.sheet = fitAlong(way, sheet, options.gap, options).surface;
    return rolled;
}

bool MS_lies_behind(const Joint& line, const zq_surface& wall, int side) {
    const auto frame = FramedLine(line, side).atParameter(0.5);
    double P[3];
    Vector normal;
    const double v = std::midpoint(wall.v.start(), wall.v.end());
    return frame && zq_eval2_0normal(wall.u.start(), v, &wall, P, normal.data()) == 0 &&
           dot(normal, frame->outwards) > 0;
}

namespace {

/// Fillets run along the product of both sides' normals: here against the wall's v.
bool runsBack(const FaceSide& panel, const FaceSide& wall) {
    const zq_surface& s = *wall[0].surface;
    const double uv[] = {s.u.start(), std::midpoint(s.v.start(), s.v.end())};
    Foot onWall, onPanel;
    const auto place = wall.footAt(0, uv, onWall) ? panel.nearest(onWall.at, HUGE_VAL) : std::nullopt;
    return place && panel.footAt(place->face, place->uv, onPanel) &&
           dot(cross(onPanel.normal, onWall.normal), onWall.dv) < 0;
}

}  // namespace

std::optional<FilletedWall> MS_fillet_wall(const FaceSide& panel, const zq_surface& wall, bool isWallTurned,
                                           double gap, const FlangeLaw& length,
                                           const FilletOptions& options) {
    const SideFace face{&wall, nullptr, isWallTurned, gap};
    const FaceSide side({&face, 1});
    FilletOptions its = options;
    if (options.law && runsBack(panel, side))
        its.law = [&](double share) { return options.law(1 - share); };
    auto fillets = MS_fillet_sides(panel, side, its);
    if (fillets.empty()) return std::nullopt;
    const auto sizeOf = [](const SurfaceFillet& fillet) {
        return fillet.surface->v.end() - fillet.surface->v.start();
    };
    FilletedWall made{std::move(*std::ranges::max_element(fillets, {}, sizeOf)), nullptr};
    const std::vector<FilletContact>& contacts = made.fillet.contacts[1];  // several where it crosses a seam
    if (contacts.empty() || !(length(0) > 0)) return made;

    // From where the fillet ends, straight up the wall.
    const double start = contacts.front().line->start(), end = contacts.back().line->end();
    const auto straight = MS_empty_section(1);
    Sections sections{*straight, [&](double way, double* points) {
                          double uv[2], top[3], P[3];
                          Foot foot;
                          const auto contact = std::ranges::find_if(
                              contacts, [&](const auto& its) { return way <= its.line->end(); });
                          const zq_spline& line =
                              *(contact == contacts.end() ? contacts.back() : *contact).line;
                          if (zq_eval_bs_0(way, &line, uv) != 0 || !side.footAt(0, uv, foot)) return false;
                          zq_eval_srf_0(wall.u.end(), uv[1], &wall, top);
                          zq_eval_srf_0(uv[0], uv[1], &wall, P);
                          Vector up = Point(top) - Point(P);
                          const double share = (uv[1] - wall.v.start()) / (wall.v.end() - wall.v.start());
                          if (!up.normalize()) return false;
                          const Point high = foot.at + length(share) * up;
                          std::copy_n(foot.at.data(), 3, points), std::copy_n(high.data(), 3, points + 3);
                          return true;
                      }};
    sections.from = start, sections.to = end, sections.closed = made.fillet.isClosed;
    made.flange = fitSections(sections, {options.gap, 0, 0, 0}, options.mostSpans).surface;
    return made;
}

namespace {

/// Where the ball lies that a fillet has left behind, by the arc's ends.
struct Ball {
    Point centre;
    double radius;
    Vector up;      ///< off the panel
    Vector across;  ///< from the panel to the wall
};
std::optional<Ball> ballAt(const zq_surface& fillet, double share) {
    const double v = std::lerp(fillet.v.start(), fillet.v.end(), share);
    Point ends[2];
    Vector normals[2];
    for (const int i : {0, 1})
        if (zq_eval2_0normal(i ? fillet.u.end() : fillet.u.start(), v, &fillet, ends[i].data(),
                             normals[i].data()) != 0)
            return std::nullopt;
    const Vector chord = ends[1] - ends[0];
    if (dot(normals[0], chord) < 0) normals[0] = -normals[0], normals[1] = -normals[1];
    const double turn = (normals[0] - normals[1]).length();
    constexpr double kLeast = 1e-6;
    if (!(turn > kLeast)) return std::nullopt;
    const double radius = chord.length() / turn;
    return Ball{ends[0] + radius * normals[0], radius, normals[0], chord - dot(chord, normals[0]) * normals[0]};
}

}  // namespace

std::optional<FilletedWall> MS_lead_flange(const FaceSide& panel, const SurfaceFillet& fillet, WallTask stand,
                                           const FlangeLaw& length, const FilletOptions& options) {
    const zq_surface& arcs = *fillet.surface;
    Joint centres;
    centres.at = [&](double share, JointOrder) -> std::optional<JointGround> {
        const auto ball = ballAt(arcs, share);
        if (!ball) return std::nullopt;
        return JointGround{ball->centre, ball->up, {}, ball->across, {}};
    };
    const auto middle = ballAt(arcs, 0.5);
    if (!middle) return std::nullopt;
    stand.beside = [&](double share) {
        const auto ball = ballAt(arcs, share);
        return ball ? ball->radius : middle->radius;
    };
    // It has to reach to both sides of where the balls touch it.
    constexpr double kRoom = 4;
    stand.lowest = -1;
    stand.length = [&](double share) { return kRoom * middle->radius + length(share); };
    FlangeOptions its{options.gap, options.angle, 0, 1, options.mostSpans, fillet.isClosed};
    const ZqOwned<zq_surface> wall = MS_wall(centres, stand, its);
    if (!wall) return std::nullopt;
    Point on;
    Vector normal;
    if (zq_eval2_0normal(std::midpoint(wall->u.start(), wall->u.end()),
                         std::midpoint(wall->v.start(), wall->v.end()), wall.get(), on.data(),
                         normal.data()) != 0)
        return std::nullopt;
    return MS_fillet_wall(panel, *wall, dot(normal, middle->centre - on) < 0, 0, length, options);
}

ZqOwned<zq_surface> MS_offset_tube(const Joint& line, const FlangeLaw& radius, double aside, double above,
                                   const FlangeOptions& options) {
    FramedLine way(line, options.side);
    if (!way.measure()) return nullptr;
    constexpr int kSpans = 8, kDegree = 5;
    const ZqOwned<zq_spline> circle(MO_circle_bs(1, kSpans, 0, 2 * std::numbers::pi, kDegree));
    const auto centreAt = [&](const LineFrame& start, double r) {
        return start.at + r * (aside * start.outwards + above * start.normal);
    };
    // In a bend that is narrower than the tube, its inner side would run backwards.
    std::optional<LineFrame> before;
    std::array<Point, 4> its;
    constexpr int kLooks = 50;
    for (int i = 0; i <= kLooks; ++i) {
        const double share = std::lerp(options.from, options.to, double(i) / kLooks), r = radius(share);
        const auto start = way.at(share);
        if (!start || !(r > 0)) return nullptr;
        const Point centre = centreAt(*start, r);
        const std::array now{centre + r * start->outwards, centre + r * start->normal,
                             centre - r * start->outwards, centre - r * start->normal};
        for (size_t k = 0; before && k < now.size(); ++k)
            if (!(dot(now[k] - its[k], before->along) > 0)) return nullptr;
        before = start, its = now;
    }
    Sections sections{*circle, [&](double share, double* points) {
                          const auto start = way.at(share);
                          const double r = radius(share);
                          if (!start || !(r > 0)) return false;
                          const Point centre = centreAt(*start, r);
                          for (int i = 0; i < circle->cvCount(); ++i) {
                              const double weight = circle->weight(i), x = r * circle->cv(i)[0] / weight,
                                           y = r * circle->cv(i)[1] / weight;
                              const Point place = centre + x * start->outwards + y * start->normal;
                              std::copy_n(place.data(), 3, points + 3 * i);
                          }
                          return true;
                      }};
    return fitAlong(way, sections, options.gap, options).surface;
}
