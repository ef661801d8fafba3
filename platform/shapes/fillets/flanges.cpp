#include "shapes/fillets/flanges.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "nurbs/curves/forms.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/surfaces/uv_domain.h"
#include "shapes/drawn/builders.h"
#include "shapes/fillets/fillet_fit.h"
#include "shapes/fillets/framed_line.h"
#include "shapes/fillets/turning_end.h"
#include "shapes/joints/edge_parts.h"
#include "shapes/offsets/calm_extension.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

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

/// What goes on straight from the last edge of a roll or fillet: on its knots both have that edge in common. `up` writes where it leaves
/// that, and answers how far it goes from there. Behind a rough one it is as rough.
ZqOwned<zq_surface> sheetBehind(const zq_surface& roll,
                                const std::function<std::optional<Vector>(double v, Point& foot)>& up,
                                double length, double gap, double angle, int mostSpans, bool isRough) {
    const auto straight = MS_empty_section(1);
    const ZqOwned<zq_spline> rail(
        zq_bld_bs(1, nullptr, nullptr, 0, roll.v.degree, roll.v.spans, 0, ZQ_FORM_OPEN));
    if (!rail) return nullptr;
    rail->knots = roll.v.knots;
    Sections sections{*straight, [&](double v, double* points) {
                          Point foot;
                          const auto way = up(v, foot);
                          if (!way) return false;
                          const Point top = foot + *way;
                          std::copy_n(foot.data(), 3, points), std::copy_n(top.data(), 3, points + 3);
                          return true;
                      }};
    sections.from = roll.v.start(), sections.to = roll.v.end(), sections.rail = rail.get();
    sections.closed = roll.v.form == ZQ_FORM_PERIODIC;
    SectionFit fit = fitSections(sections, {MS_gap_of_sheet(gap, angle, length), 0, 0, 0}, mostSpans);
    const bool isRight = fit.surface && (isRough || fit.deviation <= gap) && !MS_folds_in_bend(*fit.surface);
    return isRight ? std::move(fit.surface) : nullptr;
}

/// Its first edge runs in the tangent planes of the line's surface.
bool leavesSmoothly(const zq_surface& roll, const FramedLine& line, double angle) {
    const int looks = 4 * roll.v.spans;
    for (int i = 0; i <= looks; ++i) {
        const double share = std::lerp(roll.v.start(), roll.v.end(), double(i) / looks);
        Point foot;
        Vector across, along;
        if (zq_eval2_1(roll.u.start(), share, &roll, foot.data(), across.data(), along.data()) != 0)
            return false;
        // Sections may have slid along it.
        auto frame = line.at(share);
        if (frame) frame = line.at(share + dot(foot - frame->at, frame->along) / line.length());
        if (!frame || std::abs(dot(along, frame->normal)) > angle * along.length()) return false;
    }
    return true;
}

/// An arc that leaves its surface, across the line.
struct Roll {
    LineFrame start;
    Vector down;
    double radius, turn;

    Vector leaving() const { return std::cos(turn) * start.outwards + std::sin(turn) * down; }
    Point end() const {
        return start.at + radius * std::sin(turn) * start.outwards + radius * (1 - std::cos(turn)) * down;
    }
    ZqOwned<zq_spline> circle(int spans) const { return circle(radius, spans, turn); }
    static ZqOwned<zq_spline> circle(double radius, int spans, double turn) {
        constexpr double kMost = 2 * std::numbers::pi - 2e-5;  // a whole one would be periodic
        return ZqOwned<zq_spline>(MO_circle_bs(radius, spans, 0, std::min(turn, kMost), kDegree));
    }
    /// Writes where the control points of its circle lie, which starts on x: that leads from the centre to the edge.
    void place(const zq_spline& circle, double* points) const {
        const Point centre = start.at + radius * down;
        for (int i = 0; i < circle.cvCount(); ++i) {
            const double weight = circle.weight(i), x = circle.cv(i)[0] / weight,
                         y = circle.cv(i)[1] / weight;
            const Point place = centre - x * down + y * start.outwards;
            std::copy_n(place.data(), 3, points + 3 * i);
        }
    }
    /// One piece that begins as its surface bends, and ends flat.
    bool placeCurved(double surfaceBend, double middle, Point* points) const {
        const Vector in =
            std::cos(turn) * down - std::sin(turn) * start.outwards;  // to the centre from its end
        const SectionEnd ends[] = {{start.at, start.outwards, down, surfaceBend}, {end(), -leaving(), in}};
        return MS_curved_section(ends, middle * radius, SectionOrder::Curvature, points);
    }
    static constexpr int kDegree = 5;
};

}  // namespace

RolledEdge MS_roll_edge(const Joint& line, const FlangeLaw& radius, const FlangeLaw& turn,
                        const FlangeLaw& length, bool isTurned, const DirectionLaw& direction,
                        const FlangeOptions& options, const RollForm& form) {
    RolledEdge rolled;
    FramedLine way(line, options.side);
    if (!way.measure()) return rolled;
    const auto rollAt = [&](double share) -> std::optional<Roll> {
        const auto start = way.at(share);
        if (!start) return std::nullopt;
        const Vector down = (isTurned ? 1 : -1) * start->normal;
        const auto angle =
            turnAt(*start, turn(share), down, direction ? std::optional(direction(share)) : std::nullopt);
        const double r = radius(share);
        constexpr double kLeast = 1e-4;
        if (!angle || !(*angle > kLeast) || *angle > 2 * std::numbers::pi + kLeast || !(r > 0))
            return std::nullopt;
        return Roll{*start, down, r, *angle};
    };
    double most = 0, leg = HUGE_VAL;
    constexpr int kLooks = 20;
    for (int i = 0; i <= kLooks; ++i)
        if (const auto roll = rollAt(std::lerp(options.from, options.to, double(i) / kLooks)))
            most = std::max(most, roll->turn), leg = std::min(leg, roll->radius * roll->turn / Roll::kDegree);
    if (!(most > 0) || (form.meetsCurvatures && most > std::numbers::pi + 1e-9)) return rolled;

    // As many spans as the longest arc takes: a sixth of a turn each.
    const int spans = form.meetsCurvatures
                          ? 1
                          : std::max(1, static_cast<int>(std::ceil(most / (std::numbers::pi / 3) - 1e-9)));
    const ZqOwned<zq_spline> section =
        form.meetsCurvatures ? MS_empty_section(Roll::kDegree) : Roll::circle(1, spans, most);
    if (!section) return rolled;
    Sections sections{*section, [&](double share, double* points) {
                          const auto roll = rollAt(share);
                          if (!roll) return false;
                          if (form.meetsCurvatures) {
                              Point row[Roll::kDegree + 1];
                              const double bend = (isTurned ? 1 : -1) * way.bendAt(share);
                              if (!roll->placeCurved(bend, form.middle, row)) return false;
                              for (int i = 0; i <= Roll::kDegree; ++i)
                                  std::copy_n(row[i].data(), 3, points + 3 * i);
                              return true;
                          }
                          const ZqOwned<zq_spline> arc = roll->circle(spans);
                          if (!arc || arc->cvCount() != section->cvCount()) return false;
                          roll->place(*arc, points);
                          return true;
                      }};
    // A row beside the edge that is off by a little turns the joint by that over its distance.
    double exact = std::min(options.gap, options.angle * leg / spans);
    constexpr double kBend = 4e-3;  // the same for its curvature, within a hundredth
    if (form.meetsCurvatures) exact = std::min(exact, kBend * leg);
    // Where the side bends along its edge, a roll that is off by a little leaves it at an angle.
    FlangeOptions its = options;
    for (const double nearer : {1., 0.2, 0.04}) {
        its.gap = nearer * options.gap;
        SheetAlong fit = MS_fit_along(way, sections, std::min(exact, its.gap), its);
        if (!fit.surface) break;
        rolled = {std::move(fit.surface), nullptr, fit.deviation, fit.isRough};
        if (rolled.isRough || leavesSmoothly(*rolled.roll, way, options.angle)) break;
        its.isShownRough = false;
    }
    if (!rolled.roll || !(length(options.from) > 0)) return rolled;

    const zq_surface& made = *rolled.roll;
    rolled.sheet = sheetBehind(
        made,
        [&](double share, Point& foot) -> std::optional<Vector> {
            Vector leaving, along;
            if (zq_eval2_1(made.u.end(), share, &made, foot.data(), leaving.data(), along.data()) != 0 ||
                !leaving.normalize())
                return std::nullopt;
            return length(share) * leaving;
        },
        length(0.5), options.gap, options.angle, options.mostSpans, rolled.isRough);
    return rolled;
}

double MS_room_for_fillet(const Joint& line, const WallTask& wall, int side, double radius, double behind) {
    const FramedLine rail(line, side);
    constexpr double kRoom = 0.25, kUnknown = 5, kSharpest = 1.48;  // the latter is 85 degrees
    constexpr int kLooks = 16;
    double most = 0;
    for (int i = 0; i <= kLooks; ++i) {
        const double t = double(i) / kLooks;
        const auto its = MS_wall_line(line, wall, t, side);
        const auto ground = its ? rail.atParameter(t) : std::nullopt;
        if (!ground) continue;
        Vector up = (*its)[1] - (*its)[0];
        if (!up.normalize()) continue;
        const double lean = std::min(std::acos(std::min(1., std::abs(dot(up, ground->normal)))), kSharpest),
                     over = dot(up, ground->outwards) < 0 ? lean : -lean;  // the panel
        const auto roomFor = [](double ball, double over) {
            const double reach = std::tan(std::numbers::pi / 4 + over / 2);
            return ball * (reach + kRoom * std::max(1., reach));
        };
        most = std::max({most, roomFor(radius, over), roomFor(behind, -over)});
    }
    return most > 0 ? most : kUnknown * std::max(radius, behind);
}

bool MS_lies_behind(const Joint& line, const zq_surface& wall, int side) {
    FramedLine rail(line, side);
    const double v = std::midpoint(wall.v.start(), wall.v.end());
    const auto frame = rail.measure() ? rail.at(v) : std::nullopt;
    double P[3];
    Vector normal;
    return frame && zq_eval2_0normal(wall.u.start(), v, &wall, P, normal.data()) == 0 &&
           dot(normal, frame->outwards) > 0;
}

namespace {

/// A wall as a side of fillets. Where it bends otherwise all at once one part ends, or balls would stumble.
class WallSideOf {
 public:
    WallSideOf(const zq_surface& wall, bool isTurned, double lift) {
        std::vector<double> cuts{wall.v.start()};
        const auto& knots = wall.v.knots;
        for (size_t i = 0; i + wall.v.degree <= knots.size(); ++i)
            if (knots[i] > cuts.back() && knots[i] < wall.v.end() && knots[i + wall.v.degree - 1] == knots[i])
                cuts.push_back(knots[i]);
        cuts.push_back(wall.v.end());
        for (size_t i = 1; i < cuts.size(); ++i) {
            ZqOwned<zq_surface> part(MS_trim_to_edge_range(&wall, SurfaceEdge{}, cuts[i - 1], cuts[i]));
            m_parts.push_back(part ? std::move(part) : ZqOwned<zq_surface>(zq_copy(&wall)));
        }
        std::vector<SideFace> faces;
        for (const auto& part : m_parts) faces.push_back({part.get(), nullptr, isTurned, lift});
        m_side.emplace(faces);
    }
    const FaceSide& side() const { return *m_side; }
    const zq_surface& part(int face) const { return *m_parts[face]; }

    /// In the middle of its longest part, which is so long.
    struct Place {
        Foot foot;
        double length = 0;
    };
    std::optional<Place> longestPart(double foot) const {
        std::optional<Place> longest;
        for (int i = 0; i < m_side->count(); ++i) {
            const zq_surface& s = part(i);
            const double uv[] = {foot, std::midpoint(s.v.start(), s.v.end())};
            Place place;
            if (!m_side->footAt(i, uv, place.foot)) continue;
            place.length = place.foot.dv.length() * (s.v.end() - s.v.start());
            // Of parts that are alike the first one, however they are rounded: there fillets begin that close.
            constexpr double kLonger = 1.001;
            if (!longest || place.length > kLonger * longest->length) longest = place;
        }
        return longest;
    }

 private:
    std::vector<ZqOwned<zq_surface>> m_parts;
    std::optional<FaceSide> m_side;
};

/// With the part of the wall that the fillet passes there.
const FilletContact& contactAt(const std::vector<FilletContact>& contacts, double way) {
    const auto found =
        std::ranges::find_if(contacts, [&](const auto& its) { return way <= its.line->end(); });
    return found == contacts.end() ? contacts.back() : *found;
}

/// Where a fillet lies along its wall, by its own way, as shares of that. Beside a bent line it may reach a little beyond the wall's foot:
/// so laws run from end to end of it. If they stopped before, a flange would have a corner there.
FlangeLaw sharesOf(const zq_surface& wall, const std::vector<FilletContact>& contacts) {
    const auto placeAt = [&contacts](double way) {
        double uv[3] = {};
        zq_eval_bs_0(way, contactAt(contacts, way).line.get(), uv);
        return uv[1];
    };
    double from = wall.v.start(), to = wall.v.end();
    for (const FilletContact& contact : contacts)
        for (const double way : {contact.line->start(), contact.line->end()})
            from = std::min(from, placeAt(way)), to = std::max(to, placeAt(way));
    return [=](double way) { return (placeAt(way) - from) / (to - from); };
}

/// From where the fillet ends, straight up the wall.
ZqOwned<zq_surface> flangeBehind(const SurfaceFillet& fillet, const zq_surface& wall,
                                 const WallSideOf& stands, const FlangeLaw& length,
                                 const FilletOptions& options) {
    const std::vector<FilletContact>& contacts = fillet.contacts[1];
    const FlangeLaw shareAt = sharesOf(wall, contacts);
    const auto upAt = [&](double way, Point& foot) -> std::optional<Vector> {
        double uv[2], top[3], P[3];
        const FilletContact& contact = contactAt(contacts, way);
        const zq_surface& part = stands.part(contact.face);
        if (zq_eval_bs_0(way, contact.line.get(), uv) != 0) return std::nullopt;
        zq_eval_srf_0(fillet.surface->u.end(), way, fillet.surface.get(), foot.data());
        zq_eval_srf_0(part.u.end(), uv[1], &part, top);
        zq_eval_srf_0(uv[0], uv[1], &part, P);
        Vector up = Point(top) - Point(P);
        return up.normalize() ? std::optional(length(shareAt(way)) * up) : std::nullopt;
    };
    return sheetBehind(*fillet.surface, upAt, length(0.5), options.gap, options.angle, options.mostSpans,
                       fillet.isRough);
}

/// How far down from a place the panel lies, or the plane in which it goes on. Nothing beside one that runs the same way.
std::optional<double> depthOf(const FaceSide& panel, const Point& from, const Vector& down) {
    constexpr int kSteps = 4;
    constexpr double kLeast = 0.05;
    double depth = 0;
    for (int i = 0; i < kSteps; ++i) {
        const Point at = from + down * depth;
        const auto place = panel.nearest(at, HUGE_VAL);
        Foot there;
        if (!place || !panel.footAt(place->face, place->uv, there)) return std::nullopt;
        const double slope = dot(down, there.normal);
        if (std::abs(slope) < kLeast) return std::nullopt;
        depth += dot(there.at - at, there.normal) / slope;
    }
    return depth;
}

/// Whether the panel ends with the wall, or that little behind it. `at`: of the wall's v.
bool endsThere(const FaceSide& panel, const zq_surface& wall, double at, double little) {
    Point foot;
    Vector up, along;
    if (zq_eval2_1(wall.u.start(), at, &wall, foot.data(), up.data(), along.data()) != 0 ||
        !along.normalize())
        return false;
    const Point next = foot + (at > wall.v.start() ? little : -little) * along;
    const auto place = panel.nearest(next, HUGE_VAL);
    Foot there;
    constexpr double kOff = 0.01;
    return place && panel.footAt(place->face, place->uv, there) &&
           (cross(next - there.at, there.normal).length() > kOff * little ||
            panel.beyond(place->face, place->uv, there, along) > 0);
}

/// So many radii from the wall's foot a ball touches a panel over which the wall leans, and at least one. `off`: the wall, to the ball.
double wideness(const FaceSide& panel, const Point& foot, Vector up, const Vector& off) {
    const auto place = panel.nearest(foot, HUGE_VAL);
    Foot there;
    if (!place || !panel.footAt(place->face, place->uv, there)) return 1;
    Vector inwards = off - dot(off, there.normal) * there.normal;
    constexpr double kMost = 10;
    if (!inwards.normalize() || !up.normalize()) return 1;
    const double lean = dot(up, inwards);
    return std::clamp(std::sqrt((1 + lean) / (1 - lean)), 1., kMost);
}

/// The wall up to where a ball lies between it and a panel that is higher than its line, or rises across the gap, and down to where it lies
/// below a lower one. Where the panel ends aslant, or the wall leans along its line, it goes on beyond that, so that the panel ends the
/// fillet.
ZqOwned<zq_surface> reaching(const zq_surface& wall, const FaceSide& panel, bool isWallTurned, double gap,
                             double shifted, double radius) {
    constexpr double kBehind = 2.2;  // radii off the gap: before the ball, below its centre, and behind it
    double highest = 0, lowest = 0, length = HUGE_VAL;
    for (const double share : {0., 0.25, 0.5, 0.75, 1.}) {
        const double v = std::lerp(wall.v.start(), wall.v.end(), share);
        Point foot, end;
        Vector normal;
        if (zq_eval2_0normal(wall.u.start(), v, &wall, foot.data(), normal.data()) != 0) continue;
        zq_eval_srf_0(wall.u.end(), v, &wall, end.data());
        Vector down = end - foot;
        length = std::min(length, down.length());
        if (!down.normalize()) continue;
        for (const double far : {0., 1., kBehind}) {
            const double aside = far > 0 ? gap + far * radius : 0;
            const auto depth = depthOf(panel, foot + (isWallTurned ? -aside : aside) * normal, down);
            if (!depth) continue;
            highest = std::max(highest, -*depth), lowest = std::max(lowest, *depth);
        }
    }
    ZqOwned<zq_surface> longer(zq_copy(&wall));
    for (const bool atEnd : {false, true}) {
        const double end = atEnd ? wall.v.end() : wall.v.start();
        Point foot;
        Vector up, along;
        if (nurbs::UvDomain(wall).closes(1) || !endsThere(panel, wall, end, gap + shifted + radius) ||
            zq_eval2_1(wall.u.start(), end, &wall, foot.data(), up.data(), along.data()) != 0)
            continue;
        const double widest = wideness(panel, foot, up, (isWallTurned ? -1 : 1) * cross(up, along));
        const double reach = 2 * (gap + shifted + kBehind * widest * radius) +
                             std::abs(dot(up, along)) / along.length() * (wall.u.end() - wall.u.start());
        MS_turn_on(*longer, atEnd, end + (atEnd ? reach : -reach) / along.length());
    }
    const double scale = (wall.u.end() - wall.u.start()) / length;
    if (highest > 0) MS_extend_calmly(*longer, false, false, wall.u.start() - scale * highest);
    if (lowest > 0) MS_extend_calmly(*longer, false, true, wall.u.end() + scale * lowest);
    return longer;
}

/// It goes along all of its wall's foot, but for what a panel takes away that ends aslant. `size`: how far off that it may lie.
bool followsAll(const SurfaceFillet& fillet, const zq_surface& wall, double size) {
    if (fillet.isRing || wall.v.form == ZQ_FORM_PERIODIC) return fillet.isRing;
    const auto footAt = [&](double v, Point& foot, Vector& along) {
        Vector up;
        return zq_eval2_1(wall.u.start(), std::clamp(v, wall.v.start(), wall.v.end()), &wall, foot.data(),
                          up.data(), along.data()) == 0;
    };
    double from = HUGE_VAL, to = -HUGE_VAL, left = wall.v.end() - wall.v.start(), speed = 0;
    for (const FilletContact& contact : fillet.contacts[1]) {
        double ends[2];
        for (const int i : {0, 1}) {
            const auto& line = *contact.line;
            double uv[2];
            Point at, foot;
            Vector along;
            if (zq_eval_bs_0(i ? line.end() : line.start(), &line, uv) != 0 || !footAt(uv[1], foot, along))
                return false;
            // The wall's lines may lean along it.
            zq_eval_srf_0(uv[0], uv[1], contact.surface, at.data());
            ends[i] =
                std::clamp(uv[1], wall.v.start(), wall.v.end()) + dot(at - foot, along) / along.length2();
            speed = std::max(speed, along.length());
        }
        from = std::min({from, ends[0], ends[1]}), to = std::max({to, ends[0], ends[1]});
        left -= std::abs(ends[1] - ends[0]);
    }
    Point first, last;
    Vector along;
    if (!footAt(wall.v.start(), first, along) || !footAt(wall.v.end(), last, along)) return false;
    constexpr double kAslant = 4, kSamePlace = 0.01;
    // It may pass the place where a wall comes round to its beginning, and stop elsewhere.
    const bool comesRound = distance(first, last) < kSamePlace * size;
    return (comesRound ? left : std::max(from - wall.v.start(), wall.v.end() - to)) * speed < kAslant * size;
}

/// Fillets run along the product of both sides' normals: here against the wall's v.
bool runsBack(const FaceSide& panel, const Foot& onWall) {
    Foot onPanel;
    const auto place = panel.nearest(onWall.at, HUGE_VAL);
    return place && panel.footAt(place->face, place->uv, onPanel) &&
           dot(cross(onPanel.normal, onWall.normal), onWall.dv) < 0;
}

}  // namespace

std::optional<FilletedWall> MS_fillet_wall(const FaceSide& panel, const zq_surface& wall, bool isWallTurned,
                                           double gap, const FlangeLaw& length, const FilletOptions& options,
                                           double shifted) {
    const ZqOwned<zq_surface> longer =
        reaching(wall, panel, isWallTurned, gap, shifted, std::max(options.radius, options.width));
    const WallSideOf stands(*longer, isWallTurned, gap);
    const auto middle = stands.longestPart(wall.u.start());
    if (!middle) return std::nullopt;
    FilletOptions its = options;
    if (options.law && runsBack(panel, middle->foot))
        its.law = [&](double share) { return options.law(1 - share); };
    const auto sizeOf = [](const SurfaceFillet& fillet) {
        return fillet.surface->v.end() - fillet.surface->v.start();
    };
    // Where the edge begins to bend, a wider gap turns the fillet off its flange by more than the angle.
    its.gap /= 4;
    // It begins at the wall's foot. A search all over the panel misses rings within one patch, but finds what begins elsewhere.
    its.near = middle->foot.at;
    auto fillets = MS_fillet_sides(panel, stands.side(), its);
    // From there a law's ball comes only as far as one of its mean size does.
    if (fillets.empty() || sizeOf(fillets[0]) < 0.9 * middle->length ||
        (options.law && !fillets[0].isWhole)) {
        its.near.reset();
        for (auto& other : MS_fillet_sides(panel, stands.side(), its)) fillets.push_back(std::move(other));
    }
    // Where the wall goes on from the panel there is nothing to round.
    std::erase_if(fillets, [&](const SurfaceFillet& fillet) {
        const zq_surface& s = *fillet.surface;
        const double v = std::midpoint(s.v.start(), s.v.end());
        Point ends[2];
        for (const int i : {0, 1}) zq_eval_srf_0(i ? s.u.end() : s.u.start(), v, &s, ends[i].data());
        constexpr double kLeast = 0.01;
        return distance(ends[0], ends[1]) < kLeast * options.radius;
    });
    if (fillets.empty()) return std::nullopt;
    // Where both searches have found the same way, the fillet counts that ends as its law does.
    const auto rankOf = [&](const SurfaceFillet& fillet) {
        constexpr double kAsLong = 1.01;
        return sizeOf(fillet) * (fillet.isWhole ? kAsLong : 1);
    };
    FilletedWall made{std::move(*std::ranges::max_element(fillets, {}, rankOf)), nullptr};
    if (made.fillet.contacts[1].empty()) return made;
    if (!options.law)  // which may leave nothing in a part of the way
        made.fillet.isWhole &= !made.fillet.lacksRoom &&
                               followsAll(made.fillet, wall, gap + std::max(options.radius, options.width));
    if (!(length(0) > 0)) return made;
    made.flange = flangeBehind(made.fillet, wall, stands, length, options);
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
    return Ball{ends[0] + radius * normals[0], radius, normals[0],
                chord - dot(chord, normals[0]) * normals[0]};
}

}  // namespace

std::optional<FilletedWall> MS_lead_flange(const FaceSide& panel, const SurfaceFillet& fillet,
                                           const zq_surface& wall, WallTask stand, const FlangeLaw& length,
                                           const FilletOptions& options) {
    const zq_surface& arcs = *fillet.surface;
    Joint centres = jointOnEdge(arcs, SurfaceEdge{});
    centres.at = [&](double share, JointOrder) -> std::optional<JointGround> {
        const auto ball = ballAt(arcs, share);
        if (!ball) return std::nullopt;
        return JointGround{ball->centre, ball->up, {}, ball->across, {}};
    };
    const auto middle = ballAt(arcs, 0.5);
    if (!middle || fillet.contacts[1].empty()) return std::nullopt;
    const FlangeLaw shareAt = sharesOf(wall, fillet.contacts[1]);
    const auto alongWall = [&](double share) {
        return shareAt(std::lerp(arcs.v.start(), arcs.v.end(), share));
    };
    const auto followed = [&](const auto& law) -> std::decay_t<decltype(law)> {
        if (!law) return law;
        return [&alongWall, law](double share) { return law(alongWall(share)); };
    };
    stand.angle = followed(stand.angle), stand.pull = followed(stand.pull);
    const FlangeLaw lengths = followed(length);
    FilletOptions its = options;
    its.law = followed(options.law);
    stand.beside = [&](double share) {
        const auto ball = ballAt(arcs, share);
        return ball ? ball->radius : middle->radius;
    };
    constexpr double kRoom = 4;
    stand.length = [&](double share) { return kRoom * middle->radius + lengths(share); };
    const ZqOwned<zq_surface> other = MS_wall(centres, stand,
                                              {.gap = options.gap,
                                               .angle = options.angle,
                                               .mostSpans = options.mostSpans,
                                               .isClosed = fillet.isClosed,
                                               .leavesEndsExactly = true})
                                          .surface;
    if (!other) return std::nullopt;
    Point on;
    Vector normal;
    if (zq_eval2_0normal(std::midpoint(other->u.start(), other->u.end()),
                         std::midpoint(other->v.start(), other->v.end()), other.get(), on.data(),
                         normal.data()) != 0)
        return std::nullopt;
    return MS_fillet_wall(panel, *other, dot(normal, middle->centre - on) < 0, 0, lengths, its);
}
