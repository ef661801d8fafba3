#include "commands/fillets/chain_on_faces.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "commands/fillets/chain_lines.h"
#include "commands/fillets/ends_at_fillets.h"
#include "geometry/joint_neighbours.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/rings.h"
#include "shapes/curves/bends.h"

using qxLinear::Vector;

namespace {

/// Where a line runs, and which way, in the parameters of its surface.
using Course = std::array<double, 4>;

/// There is face beside the line, on its left (1) or on its right (-1): so far, as a share of the surface.
bool isBeside(const zq_face& face, const Course& line, int side, double far) {
    const auto& [atU, atV, alongU, alongV] = line;
    const zq_surface::Direction &u = face.surface->u, &v = face.surface->v;
    const double wide = u.end() - u.start(), high = v.end() - v.start(),
                 step = side * far / std::hypot(alongU / wide, alongV / high);
    const double a = atU - step * alongV / high * wide, b = atV + step * alongU / wide * high;
    return a > u.start() && a < u.end() && b > v.start() && b < v.end() &&
           ZQI_isParameterValueActive(&face, a, b) == 1;
}

/// A little beyond the end of what was picked in part. Nothing where its line ends there, or has a corner.
std::optional<Course> runsOn(const MoContact& contact, bool atEnd) {
    constexpr double kAhead = 1e-3;
    const MO_CmdContact& its = contact.contact();
    const bool isLast = atEnd != contact.isReversed();
    const double from = isLast ? its.max : its.min;
    const auto ahead = [&](double start, double end) {
        const double far = kAhead * (end - start);
        return isLast ? std::min(from + far, end) : std::max(from - far, start);
    };
    if (its.isLine()) {
        const zq_surface* const surface = contact.surface(false);
        if (!surface) return std::nullopt;
        const bool atU = its.type == MO_CmdContact::AtU;
        const zq_surface::Direction& way = atU ? surface->v : surface->u;
        const double to = ahead(way.start(), way.end());
        if (to == from) return std::nullopt;
        return atU ? Course{its.value, to, 0, 1} : Course{to, its.value, 1, 0};
    }
    const zq_spline* const curve = its.type == MO_CmdContact::CurveOnSurface ? its.curve->spline : nullptr;
    if (!curve || (its.min == 0 && its.max == 0) || (isLast ? from >= 1 : from <= 0)) return std::nullopt;
    const auto parameter = [&](double share) { return std::lerp(curve->start(), curve->end(), share); };
    constexpr double kHere = 1e-6;
    for (const double corner : MC_corners_along(*curve))
        if (std::abs(corner - parameter(from)) <= kHere * (curve->end() - curve->start()))
            return std::nullopt;
    Course course;
    if (zq_eval_bs_1(parameter(ahead(0, 1)), curve, course.data(), course.data() + 2) != 0)
        return std::nullopt;
    return course;
}

}  // namespace

std::array<bool, 2> MO_ends_in_line(const MoMultiContact& chain) {
    if (chain.empty() || chain.isClosed()) return {};
    const auto endsInLine = [](const MoContact& contact, bool atEnd) {
        const auto line = runsOn(contact, atEnd);
        if (!line) return false;
        constexpr double kBeside = 1e-5;  // so near that a border which turns off there doesn't count
        const PickedFaces faces(MO_surfaces_below({contact}));
        return std::ranges::any_of(faces.all(), [&](const zq_face* face) {
            return isBeside(*face, *line, 1, kBeside) || isBeside(*face, *line, -1, kBeside);
        });
    };
    return {endsInLine(chain[0], false), endsInLine(chain.back(), true)};
}

ChainOnFaces::ChainOnFaces(const MoMultiContact& chain)
    : m_chain(chain), m_faces(MO_surfaces_below({chain.begin(), chain.end()})) {
    double length = 0;
    for (const MoContact& contact : chain) {
        const auto range = contact.domain();
        const double before = length;
        if (range) length += std::abs(range->to - range->from);
        m_places.push_back({before, length, faceAround(contact)});
    }
    if (length > 0)
        for (Place& place : m_places) place.from /= length, place.to /= length;
}

const zq_face* ChainOnFaces::faceAround(const MoContact& contact) const {
    const zq_spline* const line = contact.uvCurve();
    Course course;
    if (!line || zq_eval_bs_1(MC_param_at_share(*line, 0.5), line, course.data(), course.data() + 2) != 0)
        return nullptr;
    constexpr double kBeside = 1e-3;
    for (size_t i = 0; i < m_faces.all().size(); ++i) {
        const zq_face* const face = m_faces.all()[i];
        if (m_faces.nodeOf(static_cast<int>(i)) == contact.node() && isBeside(*face, course, 1, kBeside) &&
            isBeside(*face, course, -1, kBeside))
            return face;
    }
    return nullptr;
}

bool ChainOnFaces::isAlongEdges() const {
    const auto isDrawn = [](const MoContact& contact) {
        return contact.contact().type == MO_CmdContact::CurveOnSurface;
    };
    return std::ranges::none_of(m_places, &Place::face) &&
           std::none_of(m_chain.begin(), m_chain.end(), isDrawn);
}

Joint ChainOnFaces::joint() const {
    Joint joint = chainAsNeighbour({m_chain.begin(), m_chain.end()});
    if (!joint || isAlongEdges()) return joint;
    joint.at = [at = std::move(joint.at), places = m_places](double share, JointOrder order) {
        auto ground = at(share, order);
        const auto place =
            std::ranges::find_if(places, [share](const Place& each) { return share <= each.to; });
        if (ground && place != places.end() && place->face) ground->beyond = {};
        return ground;
    };
    return joint;
}

/// Along the edge that the face has there beside the contact's own, else along the surface's lines. 0 where there is no surface.
Vector ChainOnFaces::borderAt(const MoContact& contact, bool atEnd) const {
    const zq_spline* const line = contact.uvCurve();
    const zq_surface* const surface = contact.surface(true);
    double uv[5], P[3];
    Vector u, v;
    if (!line || !surface || zq_eval_bs_1(atEnd ? line->end() : line->start(), line, uv, uv + 2) != 0 ||
        zq_eval2_1(uv[0], uv[1], surface, P, u.data(), v.data()) != 0)
        return {};
    const auto inSpace = [&](const double* way) { return way[0] * u + way[1] * v; };
    const Vector along = inSpace(uv + 2);
    const double wide = surface->u.end() - surface->u.start(), high = surface->v.end() - surface->v.start();
    Vector border;
    const auto look = [&](const zq_spline& edge, double t) {
        constexpr double kHere = 1e-4, kAlike = 0.1;
        double at[4];
        if (zq_eval_bs_1(t, &edge, at, at + 2) != 0 ||
            std::hypot((at[0] - uv[0]) / wide, (at[1] - uv[1]) / high) > kHere)
            return;
        const Vector way = inSpace(at + 2);
        if (cross(way, along).length() > kAlike * way.length() * along.length()) border = way;
    };
    for (size_t i = 0; i < m_faces.all().size(); ++i)
        if (m_faces.nodeOf(static_cast<int>(i)) == contact.node())
            zq_for_face_edges(m_faces.all()[i], [&](const zq_tedge* edge) {
                const zq_curve* const pieces = zq_pedge_of_te(edge);
                if (pieces)
                    zq_for_ring(pieces->first, [&](const zq_spline* piece) {
                        look(*piece, piece->start()), look(*piece, piece->end());
                    });
            });
    if (border.length() > 0) return border;
    return std::abs(uv[2]) / wide > std::abs(uv[3]) / high ? v : u;
}

std::vector<BlendLead> ChainOnFaces::leads(double from, double to, bool atStart, bool between,
                                           bool atEnd) const {
    std::vector<BlendLead> leads;
    if (m_chain.empty() || !(from < to) || (!atStart && !between && !atEnd)) return leads;
    leads.push_back({0, atStart ? borderAt(m_chain[0], false) : Vector()});
    for (size_t i = 1; between && i < m_places.size(); ++i)
        if (const double share = (m_places[i].from - from) / (to - from); share > 0 && share < 1)
            leads.push_back({share, borderAt(m_chain[i], false)});
    leads.push_back({1, atEnd ? borderAt(m_chain.back(), true) : Vector()});
    return leads;
}

void ChainOnFaces::addEnds(FilletEnds& ends, const zq_surface& made, int side, double from, double to,
                           EndTrim trim, std::array<bool, 2> stopsEarly, double begins,
                           const std::function<double(double)>& onMade) const {
    for (size_t i = 0; i < m_places.size(); ++i) {
        const Place& place = m_places[i];
        const bool isThere = m_chain[i].contact().type == MO_CmdContact::CurveOnSurface;
        if (!place.face || (isThere && trim != EndTrim::Surfaces)) continue;
        const zq_spline& line = *m_chain[i].uvCurve();
        const auto add = [&](double first, double last) {
            if (!(first < last)) return;
            const double turn = std::midpoint(first, last) < begins ? 1 : 0;
            const auto onLine = [&](double share) {
                return MC_param_at_share(line, (share - place.from) / (place.to - place.from));
            };
            const auto parameter = [&](double share) {
                const double way = share - begins + turn;
                return std::lerp(made.v.start(), made.v.end(),
                                 ((onMade ? onMade(way) : way) - from) / (to - from));
            };
            ZqOwned<zq_spline> part(zq_bs_trim(onLine(first), onLine(last), &line));
            if (!part) return;
            zq_bs_chv_ln(part.get(), parameter(first), parameter(last));
            ends.add(m_chain[i].node(), *place.face, {0, place.face->surface, std::move(part)}, made, side,
                     {stopsEarly[0] && first == from, stopsEarly[1] && last == to});
        };
        const double first = std::max(place.from, from), last = std::min(place.to, to);
        const double cut = std::clamp(begins, first, std::max(first, last));
        add(first, cut), add(cut, last);
    }
}
