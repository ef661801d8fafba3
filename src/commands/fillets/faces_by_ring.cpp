#include "commands/fillets/faces_by_ring.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/groups.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/surfaces.h"

using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// The line along which a fillet leaves the side, in space.
class Rim {
 public:
    Rim(const zq_surface& fillet, int which)
        : m_fillet(fillet),
          m_which(which),
          m_line(zq_bs_srf_u(which ? fillet.u.end() : fillet.u.start(), &fillet)),
          m_search(m_line.get()) {}

    void addPlaces(std::vector<Point>& places) const {
        constexpr int kPlaces = 16;
        for (int i = 0; m_line && i <= kPlaces; ++i)
            places.push_back(
                nurbs::pointAt(*m_line, std::lerp(m_line->start(), m_line->end(), double(i) / kPlaces)));
    }
    /// How far the place lies on the fillet's side of the line; less than 0 for what stays.
    struct Look {
        double away = HUGE_VAL, taken = 0;
    };
    Look look(const FaceSide& side, const Point& place, double within) const {
        nurbs::CurvePoint near;
        if (!m_line || !m_search.closest(place.data(), near, within)) return {};
        const Point on = nurbs::pointAt(*m_line, near.t);
        const Vector off = place - on;
        Look look{off.length(), 0};
        const Point across =
            nurbs::pointAt(m_fillet, m_which ? m_fillet.u.start() : m_fillet.u.end(), near.t);
        const auto foot = side.nearest(on, distance(on, across));
        Foot leaves;
        if (!foot || !side.footAt(foot->face, foot->uv, leaves)) return look;
        const auto into = MS_way_into_fillet(m_fillet, m_which, near.t, leaves.normal);
        if (into) look.taken = dot(off, *into);
        return look;
    }

 private:
    const zq_surface& m_fillet;
    int m_which;
    ZqOwned<zq_spline> m_line;
    nurbs::CurveSearch m_search;
};

/// Around the rings.
struct Ball {
    Point middle{0., 0., 0.};
    double radius = 0;

    explicit Ball(const std::vector<Point>& places) {
        for (const Point& place : places) middle = middle + (place - Point()) / double(places.size());
        for (const Point& place : places) radius = std::max(radius, distance(place, middle));
    }
    bool contains(const Point& place) const { return distance(place, middle) <= radius; }
};

}  // namespace

std::vector<ByRing> MO_faces_by_ring(const PickedSide& side, std::span<const FilletCover> fillets, int which,
                                     const std::function<bool(int face)>& isCut, double tolerance) {
    const int count = side.faces().count();
    std::vector<char> areCut;
    for (int i = 0; i < count; ++i) areCut.push_back(isCut(i));
    if (const auto cut = std::ranges::count(areCut, true); cut == 0 || cut == count) return {};

    const auto isRing = [](const FilletCover& fillet) { return !fillet.endsFree[0] && !fillet.endsFree[1]; };
    if (!std::ranges::all_of(fillets, isRing)) return {};

    std::vector<Rim> rims;
    std::vector<Point> onRims;
    for (const FilletCover& fillet : fillets)
        if (fillet.surface) rims.emplace_back(*fillet.surface, which), rims.back().addPlaces(onRims);
    const Ball around(onRims);
    // Above 0 where the fillets take over, and 0 right on a line.
    const auto takenAt = [&](const Point& place) {
        Rim::Look nearest;
        for (const Rim& rim : rims)
            if (const Rim::Look look = rim.look(side.faces(), place, nearest.away); look.away < nearest.away)
                nearest = look;
        return nearest.away < 2 * tolerance ? 0 : nearest.taken;
    };

    qx::Groups groups{size_t(count)};
    std::vector<char> hasTaken(size_t(count), false), hasLeft(size_t(count), false);
    std::vector<std::pair<int, bool>> beside;  // of faces without lines: whether what lies there is taken
    for (const PatchJoint& joint : side.patchwork().joints) {
        const auto [a, b] = joint.faces;
        if (areCut[a] && areCut[b]) continue;
        for (const Point& place : joint.places) {
            const double taken = takenAt(place);
            if (taken == 0) continue;
            const bool isAway = !around.contains(place);
            if (!areCut[a] && !areCut[b]) groups.join(a, b);
            if (areCut[a] || areCut[b] || isAway)
                beside.emplace_back(areCut[a] ? b : a, !isAway && taken > 0);
        }
    }
    for (const auto& [face, isTaken] : beside) (isTaken ? hasTaken : hasLeft)[groups.of(face)] = true;
    std::vector<ByRing> all(size_t(count), ByRing::Unknown);
    for (int i = 0; i < count; ++i)
        if (const int group = groups.of(i); !areCut[i] && hasTaken[group] != hasLeft[group])
            all[i] = hasTaken[group] ? ByRing::Within : ByRing::Outside;
    return all;
}
