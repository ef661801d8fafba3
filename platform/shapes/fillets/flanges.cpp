#include "shapes/fillets/flanges.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/function_fit.h"
#include "shapes/curves/builders.h"
#include "shapes/curves/even_speed.h"
#include "shapes/sweeps/sections.h"

using qxLinear::Normal;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// A place on the line, and the frame that sections start from.
struct Start {
    Point at;
    Vector normal;    ///< of the surface
    Vector along;     ///< the line, in the tangent plane
    Vector outwards;  ///< at right angles to both, off the surface where it ends
};

/// The line by its length. Sections by a surface's own parameter would take many times the control points.
class Way {
 public:
    Way(const Joint& line, double gap) : m_line(line) {
        nurbs::FittedFunction places;
        places.value = [&](double share, double* out) {
            const auto ground = line.at(share, JointOrder::Position);
            if (ground) std::copy_n(ground->place.data(), 3, out);
            return ground.has_value();
        };
        places.degree = 5;
        if (auto polygon = nurbs::fitFunction(places, 0.1 * gap)) {
            m_curve.reset(nurbs::asSpline(std::move(*polygon)));
            m_speed.emplace(*m_curve);
            // In corners a surface ends on two sides: the middle tells for all.
            const auto middle = line.at(0.5, JointOrder::Tangent);
            double P[3], way[3];
            if (middle && zq_eval_bs_1(0.5, m_curve.get(), P, way) == 0 &&
                dot(cross(Vector(way), middle->normal), middle->beyond) < 0)
                m_sign = -1;
        }
    }

    bool isUsable() const { return m_speed && m_speed->length() > 0; }
    double length() const { return m_speed->length(); }

    std::optional<Start> at(double share) const {
        const double t = std::clamp(m_speed->parameterAt(share * length()), 0., 1.);
        const auto ground = m_line.at(t, JointOrder::Tangent);
        double P[3], way[3];
        if (!ground || zq_eval_bs_1(t, m_curve.get(), P, way) != 0) return std::nullopt;
        Start start{ground->place, ground->normal, Vector(way), {}};
        start.along -= dot(start.along, start.normal) * start.normal;
        if (!start.along.normalize()) return std::nullopt;
        start.outwards = m_sign * cross(start.along, start.normal);
        return start;
    }

 private:
    const Joint& m_line;
    ZqOwned<zq_spline> m_curve;
    std::optional<EvenSpeed> m_speed;
    double m_sign = 1;
};

JointDeviation tolerancesOf(const FlangeOptions& options, bool isBent) {
    return {options.gap, isBent ? options.angle : 0, isBent ? 0.01 : 0, 0};
}

ZqOwned<zq_spline> lineSection() {
    ZqOwned<zq_spline> section(zq_bld_bs(3, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN));
    section->knots = {0, 1};
    return section;
}

/// How far the roll turns. With a direction: until the sheet has that angle to it.
std::optional<double> turnAt(const Start& start, double turn, const Vector& down,
                             const std::optional<Vector>& direction) {
    if (!direction) return turn;
    // The sheet leaves along cos(t) outwards + sin(t) down.
    const double x = dot(*direction, start.outwards), y = dot(*direction, down), size = std::hypot(x, y);
    if (!(size > 1e-6 * direction->length())) return std::nullopt;
    double left = std::atan2(y, x) - turn;
    while (left <= 0) left += 2 * std::numbers::pi;
    while (left > 2 * std::numbers::pi) left -= 2 * std::numbers::pi;
    return left;
}

}  // namespace

RolledEdge MS_roll_edge(const Joint& line, const FlangeLaw& radius, const FlangeLaw& turn,
                        const FlangeLaw& length, bool isTurned, const std::optional<Vector>& direction,
                        const FlangeOptions& options) {
    RolledEdge rolled;
    const Way way(line, options.gap);
    if (!line || !way.isUsable()) return rolled;
    struct Roll {
        Start start;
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
        const auto angle = turnAt(*start, turn(share), down, direction);
        const double r = radius(share);
        constexpr double kLeast = 1e-4;
        if (!angle || !(*angle > kLeast) || *angle > 2 * std::numbers::pi + kLeast || !(r > 0))
            return std::nullopt;
        return Roll{*start, down, r, *angle};
    };
    double most = 0;
    constexpr int kLooks = 20;
    for (int i = 0; i <= kLooks; ++i)
        if (const auto roll = rollAt(std::lerp(options.from, options.to, double(i) / kLooks)))
            most = std::max(most, roll->turn);
    if (!(most > 0)) return rolled;

    // As many spans as the longest arc takes: a sixth of a turn each.
    constexpr int kDegree = 5;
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
    sections.from = options.from, sections.to = options.to, sections.closed = options.isClosed;
    SectionFit fit = fitSections(sections, tolerancesOf(options, true), options.mostSpans);
    rolled.roll = std::move(fit.surface), rolled.deviation = fit.deviation;
    if (!rolled.roll || !(length(options.from) > 0)) return rolled;

    const auto straight = lineSection();
    Sections sheet{*straight, [&](double share, double* points) {
                       const auto roll = rollAt(share);
                       if (!roll) return false;
                       const Point from = roll->end(), to = from + length(share) * roll->leaving();
                       std::copy_n(from.data(), 3, points), std::copy_n(to.data(), 3, points + 3);
                       return true;
                   }};
    sheet.from = options.from, sheet.to = options.to, sheet.closed = options.isClosed;
    rolled.sheet = fitSections(sheet, tolerancesOf(options, false), options.mostSpans).surface;
    return rolled;
}

namespace {

/// The direction in which a wall stands upright, and the one to which it leans.
struct Stand {
    Vector up, out;
};
std::optional<Stand> standAt(const Start& start, const WallTask& task) {
    Vector up = task.pull ? *task.pull : start.normal;
    if (!task.pull && task.isTurned) up = -up;
    up -= dot(up, start.along) * start.along;  // the wall's line lies across the rail
    constexpr double kAlong = 1e-4;
    if (!(up.length() > kAlong * (task.pull ? task.pull->length() : 1)) || !up.normalize())
        return std::nullopt;
    return Stand{up, cross(start.along, up)};
}

/// Walls lean off their surface, or, where they run on from it, to the side of its normal. The middle tells for all.
double leanOf(const Way& way, const WallTask& task) {
    const auto start = way.at(0.5);
    const auto stand = start ? standAt(*start, task) : std::nullopt;
    if (!stand) return 1;
    const double off = dot(stand->out, start->outwards), over = dot(stand->out, start->normal);
    return (std::abs(off) > 0.1 ? off : over) < 0 ? -1 : 1;
}

std::optional<std::array<Point, 2>> wallAt(const Way& way, const WallTask& task, double lean, double share) {
    const auto start = way.at(share);
    if (!start) return std::nullopt;
    const auto stand = standAt(*start, task);
    if (!stand) return std::nullopt;
    const double angle = lean * task.angle(share) * (task.pull && task.isTurned ? -1 : 1);
    const Vector direction = std::cos(angle) * stand->up + std::sin(angle) * stand->out;
    if (!task.target) return std::array{start->at, start->at + task.length(share) * direction};

    // Where the line meets the target: from plane to plane.
    double reach = std::max(task.length(share), 1e-6);
    constexpr int kMostSteps = 100;
    for (int i = 0; i < kMostSteps; ++i) {
        const Point end = start->at + reach * direction;
        const auto place = task.target->nearest(end, HUGE_VAL);
        Foot foot;
        if (!place || !task.target->footAt(place->face, place->uv, foot)) return std::nullopt;
        const double steep = dot(direction, foot.normal),
                     next = dot(foot.at - start->at, foot.normal) / steep;
        if (!(std::abs(steep) > 1e-6) || !(next > 0)) return std::nullopt;
        const bool isThere = std::abs(next - reach) < 1e-10 * next;
        reach = next;
        if (isThere) {
            const Point met = start->at + reach * direction;
            return distance(met, foot.at) < 1e-6 * (1 + reach) ? std::optional(std::array{start->at, met})
                                                               : std::nullopt;
        }
    }
    return std::nullopt;
}

}  // namespace

ZqOwned<zq_surface> MS_wall(const Joint& line, const WallTask& task, const FlangeOptions& options) {
    const Way way(line, options.gap);
    if (!line || !way.isUsable()) return nullptr;
    const double lean = leanOf(way, task);
    const auto section =
        task.crown ? MS_empty_section(MS_section_degree(SectionOrder::Position)) : lineSection();
    Sections sections{*section, [&](double share, double* points) {
                          const auto ends = wallAt(way, task, lean, share);
                          if (!ends) return false;
                          if (task.crown) {
                              const auto start = way.at(share);
                              const Vector up = lean * cross(start->along, (*ends)[1] - (*ends)[0]);
                              return MS_crowned_section((*ends)[0], (*ends)[1], up / up.length(), *task.crown,
                                                        reinterpret_cast<Point*>(points));
                          }
                          std::copy_n((*ends)[0].data(), 3, points),
                              std::copy_n((*ends)[1].data(), 3, points + 3);
                          return true;
                      }};
    sections.from = options.from, sections.to = options.to, sections.closed = options.isClosed;
    return fitSections(sections, tolerancesOf(options, false), options.mostSpans).surface;
}

bool MS_mitre_walls(zq_surface& first, zq_surface& second) {
    const auto edgeOf = [](const zq_surface& wall, double v, Point& at, Vector& way) {
        double P[3], Pu[3], Pv[3];
        const bool isThere = zq_eval2_1(wall.u.end(), v, &wall, P, Pu, Pv) == 0;
        at = Point(P), way = Vector(Pv);
        return isThere && way.normalize();
    };
    Point a, b;
    Vector s, t;
    if (!edgeOf(first, first.v.end(), a, s) || !edgeOf(second, second.v.start(), b, t)) return false;
    const double cosine = dot(s, t), sine2 = 1 - cosine * cosine;
    constexpr double kSmooth = 1e-6;
    if (!(sine2 > kSmooth)) return false;
    const Vector between = b - a;  // the nearest places of both lines
    const double onFirst = (dot(between, s) - cosine * dot(between, t)) / sine2,
                 onSecond = (cosine * dot(between, s) - dot(between, t)) / sine2;
    const Point p = a + onFirst * s, q = b + onSecond * t, meeting = p + (q - p) / 2;
    const auto lean = [&](zq_surface& wall, const Vector& move, bool atEnd) {
        const int last = wall.v.cvCount() - 1, top = wall.u.cvCount() - 1;
        for (int j = 0; j <= last; ++j) {
            const double share = double(atEnd ? j : last - j) / last, weight = wall.weight(top, j);
            for (int c = 0; c < 3; ++c) wall.cv(top, j)[c] += share * weight * move[c];
        }
        zq_boxdel(&wall);
    };
    lean(first, meeting - a, true), lean(second, meeting - b, false);
    return true;
}

std::optional<std::array<Point, 2>> MS_wall_line(const Joint& line, const WallTask& task, double share) {
    const Way way(line, 1e-3);
    return line && way.isUsable() ? wallAt(way, task, leanOf(way, task), share) : std::nullopt;
}

ZqOwned<zq_surface> MS_shifted_wall(const zq_surface& wall, bool isTurned, const FlangeLaw& distance,
                                    const FlangeOptions& options) {
    const auto straight = lineSection();
    const auto& v = wall.v;
    Sections sections{*straight, [&](double at, double* points) {
                          const double far = distance((at - v.start()) / (v.end() - v.start()));
                          for (const double u : {wall.u.start(), wall.u.end()}) {
                              Vector normal;
                              if (zq_eval2_0normal(u, at, &wall, points, normal.data()) != 0) return false;
                              for (int c = 0; c < 3; ++c) points[c] += (isTurned ? -far : far) * normal[c];
                              points += 3;
                          }
                          return true;
                      }};
    sections.from = v.start(), sections.to = v.end(), sections.closed = options.isClosed;
    return fitSections(sections, tolerancesOf(options, false), options.mostSpans).surface;
}

std::optional<FilletedWall> MS_fillet_wall(const FaceSide& panel, const zq_surface& wall, bool isWallTurned,
                                           double gap, const FlangeLaw& length,
                                           const FilletOptions& options) {
    const SideFace face{&wall, nullptr, isWallTurned, gap};
    const FaceSide side({&face, 1});
    auto fillets = MS_fillet_sides(panel, side, options);
    if (fillets.empty()) return std::nullopt;
    const auto sizeOf = [](const SurfaceFillet& fillet) {
        return fillet.surface->v.end() - fillet.surface->v.start();
    };
    FilletedWall made{std::move(*std::ranges::max_element(fillets, {}, sizeOf)), nullptr};
    const std::vector<FilletContact>& contacts = made.fillet.contacts[1];  // several where it crosses a seam
    if (contacts.empty() || !(length(0) > 0)) return made;

    // From where the fillet ends, straight up the wall.
    const double start = contacts.front().line->start(), end = contacts.back().line->end();
    const auto straight = lineSection();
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
                          const double share = (way - start) / (end - start);
                          if (!up.normalize()) return false;
                          const Point high = foot.at + length(share) * up;
                          std::copy_n(foot.at.data(), 3, points), std::copy_n(high.data(), 3, points + 3);
                          return true;
                      }};
    sections.from = start, sections.to = end, sections.closed = made.fillet.isClosed;
    made.flange = fitSections(sections, {options.gap, 0, 0, 0}, options.mostSpans).surface;
    return made;
}

ZqOwned<zq_surface> MS_offset_tube(const Joint& line, const FlangeLaw& radius, double aside, double above,
                                   const FlangeOptions& options) {
    const Way way(line, options.gap);
    if (!line || !way.isUsable()) return nullptr;
    constexpr int kSpans = 8, kDegree = 5;
    const ZqOwned<zq_spline> circle(MO_circle_bs(1, kSpans, 0, 2 * std::numbers::pi, kDegree));
    const auto centreAt = [&](const Start& start, double r) {
        return start.at + r * (aside * start.outwards + above * start.normal);
    };
    // In a bend that is narrower than the tube, its inner side would run backwards.
    std::optional<Start> before;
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
    sections.from = options.from, sections.to = options.to, sections.closed = options.isClosed;
    return fitSections(sections, tolerancesOf(options, false), options.mostSpans).surface;
}
