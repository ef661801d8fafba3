// A ball that touches three sides has one way to roll. All feet lie on the circle in which it touches the tube that it leaves behind:
// the arc through them is the fillet's section.
#include "shapes/fillets/bridge.h"

#include <Eigen/Dense>
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "nurbs/fitting/function_fit.h"
#include "shapes/fillets/ball_contacts.h"
#include "shapes/fillets/cross_section.h"
#include "shapes/fillets/surface_fillets.h"
#include "shapes/sweeps/sections.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr double kInside = 1e-7;

struct Contact {
    int faces[3] = {};
    double uv[3][2] = {};
    Foot feet[3];
    Point centre;
    Vector ahead;  ///< where that moves, of length 1
    double radius = 0;
};

class Rolling {
 public:
    Rolling(const FaceSide& first, const FaceSide& second, const FaceSide& bridge,
            const BridgeOptions& options)
        : m_sides{&first, &second, &bridge}, m_options(options) {}

    bool run();
    bool isClosed() const { return m_isClosed; }
    double from() const { return m_stops.front().first; }
    double to() const { return m_stops.back().first; }
    std::optional<Contact> at(double way) const;
    const std::vector<std::pair<double, Contact>>& stops() const { return m_stops; }

 private:
    double beyond(const Contact& contact, int i) const {
        return m_sides[i]->beyond(contact.faces[i], contact.uv[i], contact.feet[i], contact.ahead);
    }
    bool touch(const CrossPlane& plane, Contact& contact) const;
    bool place(const CrossPlane& plane, Contact& contact) const;
    std::optional<Contact> startOn(int face, double u, double v) const;
    std::optional<Contact> start() const;
    std::vector<std::pair<double, Contact>> half(const Contact& start, int direction);
    CrossPlane planeAt(double way) const;

    const FaceSide* const m_sides[3];
    const BridgeOptions& m_options;
    std::vector<std::pair<double, Contact>> m_stops;  ///< by the length of the centre's way
    bool m_isClosed = false;
};

/// P + r n is the same centre for all feet, and that lies in the plane: ten equations for as many numbers.
bool Rolling::touch(const CrossPlane& plane, Contact& contact) const {
    using Matrix = Eigen::Matrix<double, 10, 10>;
    using Column = Eigen::Matrix<double, 10, 1>;
    constexpr int kMostSteps = 40;
    constexpr double kExact = 1e-10, kNearly = 1e-7;  // of the radius
    double last = HUGE_VAL;
    for (int step = 0; step < kMostSteps; ++step) {
        Matrix slopes = Matrix::Zero();
        Column off = Column::Zero();
        for (int i = 0; i < 3; ++i) {
            Foot& foot = contact.feet[i];
            if (!m_sides[i]->footAt(contact.faces[i], contact.uv[i], foot)) return false;
            const Vector apart = foot.at + contact.radius * foot.normal - contact.centre;
            const Vector ways[] = {foot.du + contact.radius * foot.normalU,
                                   foot.dv + contact.radius * foot.normalV};
            for (int c = 0; c < 3; ++c) {
                off[3 * i + c] = apart[c];
                slopes(3 * i + c, 2 * i) = ways[0][c], slopes(3 * i + c, 2 * i + 1) = ways[1][c];
                slopes(3 * i + c, 6 + c) = -1, slopes(3 * i + c, 9) = foot.normal[c];
            }
        }
        off[9] = dot(contact.centre - plane.at, plane.normal);
        for (int c = 0; c < 3; ++c) slopes(9, 6 + c) = plane.normal[c];
        const Eigen::PartialPivLU<Matrix> solver(slopes);
        const double away = off.norm() / contact.radius;
        if (away < kExact || (away < kNearly && away > 0.3 * last)) {
            const Column way = solver.solve(Column::Unit(9));
            contact.ahead = Vector(way[6], way[7], way[8]);
            return contact.ahead.normalize();
        }
        last = away;
        const Column move = solver.solve(-off);
        if (!move.allFinite()) return false;
        double share = std::min(1., 0.5 * contact.radius / std::abs(move[9]));
        for (int k = 0; k < 6; ++k) {
            const FaceSide& side = *m_sides[k / 2];
            const int face = contact.faces[k / 2];
            const double size = side.domainEnd(face)[k % 2] - side.domainStart(face)[k % 2];
            if (move[k] != 0) share = std::min(share, 0.25 * size / std::abs(move[k]));
        }
        for (int k = 0; k < 6; ++k) contact.uv[k / 2][k % 2] += share * move[k];
        for (int c = 0; c < 3; ++c) contact.centre[c] += share * move[6 + c];
        contact.radius += share * move[9];
        if (!(contact.radius > 0)) return false;
    }
    return false;
}

/// Where a foot leaves its face it goes on with the nearest other one. False where a side ends.
bool Rolling::place(const CrossPlane& plane, Contact& contact) const {
    if (!touch(plane, contact)) return false;
    constexpr int kMostFaces = 6;
    for (int k = 0; k < kMostFaces; ++k) {
        int i = 0;
        double away = 0;
        for (const int side : {0, 1, 2})
            if (const double its = beyond(contact, side); its > away) away = its, i = side;
        if (away < kInside) break;
        const auto next =
            m_sides[i]->nearest(contact.feet[i].onFace, m_options.reach + 0.2 * away, contact.faces[i]);
        if (!next) return false;
        contact.faces[i] = next->face;
        std::copy_n(next->uv, 2, contact.uv[i]);
        if (!touch(plane, contact)) return false;
        if (beyond(contact, i) < m_options.reach) continue;
        return false;
    }
    return std::ranges::all_of(contact.feet,
                               [&](const Foot& foot) { return foot.hasRoomFor(contact.radius); });
}

/// The ball that touches the bridge here, and the sides as nearly as one can tell from their tangent planes.
std::optional<Contact> Rolling::startOn(int face, double u, double v) const {
    Contact contact;
    contact.faces[2] = face, contact.uv[2][0] = u, contact.uv[2][1] = v;
    Foot& under = contact.feet[2];
    if (!m_sides[2]->footAt(face, contact.uv[2], under) || beyond(contact, 2) > kInside) return std::nullopt;
    double radii[2] = {};
    for (const int i : {0, 1}) {
        constexpr int kSteps = 8;
        for (int step = 0; step < kSteps; ++step) {
            const auto foot = m_sides[i]->nearest(under.at + radii[i] * under.normal, HUGE_VAL);
            if (!foot || !m_sides[i]->footAt(foot->face, foot->uv, contact.feet[i])) return std::nullopt;
            contact.faces[i] = foot->face;
            std::copy_n(foot->uv, 2, contact.uv[i]);
            const Vector& normal = contact.feet[i].normal;
            radii[i] = dot(under.at - contact.feet[i].at, normal) / (1 - dot(under.normal, normal));
            if (!(radii[i] > 0) || !std::isfinite(radii[i])) return std::nullopt;
        }
    }
    contact.radius = (radii[0] + radii[1]) / 2;
    contact.centre = under.at + contact.radius * under.normal;
    // All feet stay as far from the centre as each other.
    Vector ahead = cross(contact.feet[0].normal - under.normal, contact.feet[1].normal - under.normal);
    if (!ahead.normalize() || !place({contact.centre, ahead}, contact)) return std::nullopt;
    return contact;
}

std::optional<Contact> Rolling::start() const {
    constexpr std::array kShares = {0.5, 0.3, 0.7, 0.1, 0.9};
    for (int face = 0; face < m_sides[2]->count(); ++face)
        for (const double u : kShares)
            for (const double v : kShares) {
                const double *from = m_sides[2]->domainStart(face), *to = m_sides[2]->domainEnd(face);
                if (const auto contact =
                        startOn(face, std::lerp(from[0], to[0], u), std::lerp(from[1], to[1], v)))
                    return contact;
            }
    return std::nullopt;
}

std::vector<std::pair<double, Contact>> Rolling::half(const Contact& start, int direction) {
    constexpr int kMostStops = 10000;
    Contact here = start;
    here.ahead = direction * start.ahead;
    std::vector<std::pair<double, Contact>> stops{{0, here}};
    double way = 0, step = 0.2 * here.radius;
    while (stops.size() < kMostStops) {
        const auto after = [&](double by) {
            Contact next = here;
            const bool isThere = place({here.centre + by * here.ahead, here.ahead}, next);
            return isThere && dot(next.ahead, here.ahead) > 0 ? std::optional(next) : std::nullopt;
        };
        auto next = after(step);
        const double turn = next ? dot(next->ahead, here.ahead) : 0;
        constexpr double kRough = 0.995, kSmooth = 0.9988;
        if (step > 0.01 * here.radius && turn < kRough) {
            step /= 2;
            continue;
        }
        if (!next) {
            double good = 0, bad = step;
            while (bad - good > 1e-10 * here.radius) {
                const double middle = (good + bad) / 2;
                const auto there = after(middle);
                (there ? good : bad) = middle;
                if (there) next = there;
            }
            if (good > 1e-6 * here.radius)
                stops.emplace_back(way + distance(here.centre, next->centre), *next);
            break;
        }
        const double left = dot(start.centre - here.centre, here.ahead);
        if (direction > 0 && way > 2 * step && left > 0 && left <= step &&
            distance(start.centre, next->centre) < 1.01 * step && dot(next->ahead, start.ahead) > 0.9) {
            stops.emplace_back(way + distance(start.centre, here.centre), start);
            m_isClosed = true;
            break;
        }
        way += distance(here.centre, next->centre);
        stops.emplace_back(way, *next);
        here = *next;
        if (turn > kSmooth) step *= 1.5;
    }
    return stops;
}

bool Rolling::run() {
    const auto first = start();
    if (!first) return false;
    const auto ahead = half(*first, 1);
    if (!m_isClosed) {
        const auto behind = half(*first, -1);
        for (size_t i = behind.size(); i-- > 1;) {
            m_stops.emplace_back(-behind[i].first, behind[i].second);
            m_stops.back().second.ahead = -behind[i].second.ahead;
        }
    }
    m_stops.insert(m_stops.end(), ahead.begin(), ahead.end());
    return m_stops.size() > 1;
}

CrossPlane Rolling::planeAt(double way) const {
    const auto after = std::upper_bound(m_stops.begin() + 1, m_stops.end() - 1, way,
                                        [](double w, const auto& stop) { return w < stop.first; });
    const Contact &a = (after - 1)->second, &b = after->second;
    const double step = after->first - (after - 1)->first;
    return planeBetween({a.centre, a.ahead}, {b.centre, b.ahead}, step, (way - (after - 1)->first) / step);
}

std::optional<Contact> Rolling::at(double way) const {
    const auto away = [way](const auto& stop) { return std::abs(stop.first - way); };
    Contact contact = std::ranges::min_element(m_stops, {}, away)->second;
    const CrossPlane plane = planeAt(way);
    // At the ends a foot may lie on the border, and within rounding beyond it.
    if (Contact there = contact; place(plane, there)) return there;
    return touch(plane, contact) ? std::optional(contact) : std::nullopt;
}

/// Two quintics: together they can go half way round and further. Their speeds agree in the middle.
constexpr int kPoints = 10;
bool sectionOf(const Contact& contact, double* out) {
    const Vector a = contact.feet[0].at - contact.centre, b = contact.feet[2].at - contact.centre,
                 c = contact.feet[1].at - contact.centre;
    Vector axis = cross(b - a, c - b);
    if (!axis.normalize()) return false;
    const Vector shift = axis * dot(axis, a);  // the circle's own middle
    const Point middle = contact.centre + shift;
    const Vector from = a - shift, to = c - shift;
    const double radius = from.length();
    double angle = std::atan2(dot(cross(from, to), axis), dot(from, to));
    if (angle < 0) angle += 2 * M_PI;
    const auto at = [&](double turn) {
        SectionEnd end;
        const Vector out = std::cos(turn) * from + std::sin(turn) * cross(axis, from);
        end.at = middle + out, end.normal = -out / radius;
        end.into = cross(axis, out) / radius;
        return end;
    };
    Point halves[2][6];
    for (const int i : {0, 1}) {
        SectionEnd ends[] = {at(i * angle / 2), at((i + 1) * angle / 2)};
        ends[1].into = -ends[1].into;
        if (!MS_round_section(ends, radius, SectionOrder::Tangent, halves[i])) return false;
    }
    for (int k = 0; k < kPoints; ++k)
        std::copy_n((k < 5 ? halves[0][k] : halves[1][k - 4]).data(), 3, out + 3 * k);
    return true;
}

ZqOwned<zq_spline> emptySection() {
    ZqOwned<zq_spline> section(zq_bld_bs(3, nullptr, nullptr, 0, 5, kPoints - 5, 0, ZQ_FORM_OPEN));
    for (size_t i = 0; i < section->knots.size(); ++i) section->knots[i] = i < 5 ? 0 : i < 9 ? 0.5 : 1;
    return section;
}

}  // namespace

TouchingFillet MS_bridge_fillet(const FaceSide& first, const FaceSide& second, const FaceSide& bridge,
                                const BridgeOptions& options) {
    TouchingFillet fillet;
    Rolling rolling(first, second, bridge, options);
    if (!rolling.run()) return fillet;
    const ZqOwned<zq_spline> section = emptySection();
    Sections sections{*section, [&](double way, double* points) {
                          const auto contact = rolling.at(way);
                          return contact && sectionOf(*contact, points);
                      }};
    sections.from = rolling.from(), sections.to = rolling.to(), sections.closed = rolling.isClosed();
    fillet.surface = fitSections(sections, {options.gap, options.angle, 0.01}, options.mostSpans).surface;
    if (!fillet.surface) return fillet;
    fillet.isClosed = rolling.isClosed();
    const auto [least, most] =
        std::ranges::minmax(rolling.stops(), {}, [](const auto& stop) { return stop.second.radius; });
    fillet.radii[0] = least.second.radius, fillet.radii[1] = most.second.radius;
    for (const int i : {0, 1}) {
        const FaceSide& side = i ? second : first;
        const auto placeAt = [&](double way) -> std::optional<FacePlace> {
            const auto contact = rolling.at(way);
            if (!contact) return std::nullopt;
            return FacePlace{contact->faces[i], {contact->uv[i][0], contact->uv[i][1]}};
        };
        fillet.contacts[i] = MS_lines_on_faces(
            placeAt, rolling.from(), rolling.to(), [&](int face) { return side[face].surface; }, options.gap);
        for (FaceLine& line : fillet.contacts[i]) {
            const auto there = rolling.at((line.line->start() + line.line->end()) / 2);
            if (!there) continue;
            const Foot& foot = there->feet[i];
            Vector into = there->feet[2].at - foot.at;
            into -= foot.normal * dot(foot.normal, into);
            into.normalize();
            const auto step = foot.along(into * (-0.05 * there->radius));
            for (const int c : {0, 1}) line.behind[c] = there->uv[i][c] + step[c];
        }
    }
    nurbs::FittedFunction line;
    line.value = [&](double way, double* out) {
        const auto contact = rolling.at(way);
        if (contact) std::copy_n(contact->feet[2].at.data(), 3, out);
        return contact.has_value();
    };
    line.from = rolling.from(), line.to = rolling.to(), line.periodic = rolling.isClosed();
    if (auto polygon = nurbs::fitFunction(line, options.gap))
        fillet.bridge.reset(nurbs::asSpline(std::move(*polygon), line.periodic));
    return fillet;
}

bool MS_faces_towards(const FaceSide& side, const Point& place) {
    Foot foot;
    const auto nearest = side.nearest(place, HUGE_VAL);
    return nearest && side.footAt(nearest->face, nearest->uv, foot) && dot(place - foot.at, foot.normal) >= 0;
}

Point MS_middle_of(const FaceSide& side) {
    Vector sum;
    for (int face = 0; face < side.count(); ++face) {
        const zq_mmbox& box = side.box(face);
        sum += (Vector(box.min) + Vector(box.max)) / (2. * side.count());
    }
    return Point(sum);
}
