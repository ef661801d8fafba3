#include "commands/fillets/faces_without_lines.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "base/groups.h"
#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/surfaces/surfaces.h"
#include "shapes/fillets/surface_fillets.h"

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
        Vector into = {};     ///< the fillet, of length 1; 0 where that isn't known
        double toCorner = 0;  ///< of both sides, from the line
    };
    /// Past that end, by more than a line may run on. It doesn't where the side ends sooner below the fillet: there it turns off.
    bool isSideBeyond(const FaceSide& side, bool atEnd) const {
        constexpr double kWidths = 1.5, kNear = 0.25, kNearer = 0.9;
        constexpr int kSteps = 16;
        if (!m_line) return true;
        const double t = atEnd ? m_line->end() : m_line->start();
        Point end;
        Vector ahead;
        if (zq_eval_bs_1(t, m_line.get(), end.data(), ahead.data()) != 0 || !ahead.normalize()) return true;
        const double width = distance(end, acrossFrom(t));
        const auto isThere = [&](const Vector& way) {
            return side.neighbour(-1, end + way, kNear * width).has_value();
        };
        const std::optional<Vector> below = wayBelow(side, end, t);
        for (int i = 1; i <= kSteps; ++i) {
            const double far = kWidths * width * i / kSteps;
            if (!isThere((atEnd ? far : -far) * ahead)) return false;
            if (below && !isThere(far / kNearer * *below)) return true;
        }
        return true;
    }
    Look look(const FaceSide& side, const Point& place, double within) const {
        nurbs::CurvePoint near;
        if (!m_line || !m_search.closest(place.data(), near, within)) return {};
        const Point on = nurbs::pointAt(*m_line, near.t);
        const Vector off = place - on;
        Look look{off.length(), 0};
        const Vector across = acrossFrom(near.t) - on;
        const auto into = wayBelow(side, on, near.t);
        if (!into) return look;
        look.taken = dot(off, *into), look.into = *into, look.into.normalize();
        look.toCorner = across.length2() / (2 * std::abs(dot(across, look.into)));
        return look;
    }

 private:
    /// From a place of the line.
    std::optional<Vector> wayBelow(const FaceSide& side, const Point& on, double t) const {
        const auto foot = side.nearest(on, distance(on, acrossFrom(t)));
        Foot leaves;
        if (!foot || !side.footAt(foot->face, foot->uv, leaves)) return std::nullopt;
        return MS_way_into_fillet(m_fillet, m_which, t, leaves.normal);
    }
    Point acrossFrom(double t) const {
        return nurbs::pointAt(m_fillet, m_which ? m_fillet.u.start() : m_fillet.u.end(), t);
    }

    const zq_surface& m_fillet;
    int m_which;
    ZqOwned<zq_spline> m_line;
    nurbs::CurveSearch m_search;
};

/// All lines along which fillets leave the side.
class Rims {
 public:
    Rims(const FaceSide& side, std::span<const FilletCover> fillets, int which, double tolerance)
        : m_side(side), m_tolerance(tolerance) {
        std::vector<Point> places;
        for (const FilletCover& fillet : fillets) {
            if (!fillet.surface) continue;
            const Rim& rim = m_rims.emplace_back(*fillet.surface, which);
            rim.addPlaces(places);
            for (const bool atEnd : {false, true})
                m_endInside |= fillet.endsFree[atEnd] && rim.isSideBeyond(side, atEnd);
        }
        for (const Point& place : places) m_middle = m_middle + (place - Point()) / double(places.size());
        for (const Point& place : places) m_radius = std::max(m_radius, distance(place, m_middle));
    }
    /// Rings do, and lines from border to border.
    bool partSide() const { return !m_endInside; }
    bool areAround(const Point& place) const { return distance(place, m_middle) <= m_radius; }
    /// Right on a line nothing is taken or left, but for a face beside a joint that the line runs along.
    Rim::Look look(const Point& place, std::optional<int> beside) const {
        Rim::Look look = nearest(place);
        if (look.away >= 2 * m_tolerance) return look;
        look.taken = 0;
        const double step = 10 * m_tolerance;
        for (const double way : {step, -step}) {
            const auto there =
                beside ? m_side.neighbour(-1, place + way * look.into, step / 2) : std::nullopt;
            if (there && there->face == beside) look.taken = way;
        }
        return look;
    }

 private:
    Rim::Look nearest(const Point& place) const {
        Rim::Look nearest;
        for (const Rim& rim : m_rims)
            if (const Rim::Look look = rim.look(m_side, place, nearest.away); look.away < nearest.away)
                nearest = look;
        return nearest;
    }

    const FaceSide& m_side;
    double m_tolerance;
    std::vector<Rim> m_rims;
    bool m_endInside = false;
    Point m_middle{0., 0., 0.};
    double m_radius = 0;
};

}  // namespace

std::vector<FaceLies> MO_faces_without_lines(const PickedSide& side, std::span<const FilletCover> fillets,
                                             int which, const std::function<bool(int face)>& isCut,
                                             double tolerance) {
    const int count = side.faces().count();
    std::vector<char> areCut;
    for (int i = 0; i < count; ++i) areCut.push_back(isCut(i));
    if (const auto cut = std::ranges::count(areCut, true); cut == 0 || cut == count) return {};

    const auto isRing = [](const FilletCover& fillet) { return !fillet.endsFree[0] && !fillet.endsFree[1]; };
    const bool areRings = std::ranges::all_of(fillets, isRing);
    if (!areRings && std::ranges::any_of(fillets, &FilletCover::isCutShort)) return {};
    const Rims rims(side.faces(), fillets, which, tolerance);

    struct Seen {
        bool isTaken = false, isLeft = false, isBehindWall = false;
        void add(const Seen& more) {
            isTaken |= more.isTaken, isLeft |= more.isLeft, isBehindWall |= more.isBehindWall;
        }
        bool isGone() const { return isTaken && !isLeft; }
    };
    constexpr double kBehindCorner = 1.1;  // of the way to it
    qx::Groups groups{size_t(count)};
    std::vector<Seen> beside(static_cast<size_t>(count));  // faces without lines: what becomes of the others
    for (const PatchJoint& joint : side.patchwork().joints) {
        const auto [a, b] = joint.faces;
        if (areCut[a] && areCut[b]) continue;
        const bool isAtCut = areCut[a] || areCut[b];
        const int face = areCut[a] ? b : a;
        for (const Point& place : joint.places) {
            const Rim::Look look = rims.look(place, isAtCut ? std::optional(face) : std::nullopt);
            if (look.taken == 0) continue;
            const bool isAway = areRings && !rims.areAround(place), isTaken = !isAway && look.taken > 0;
            if (!isAtCut) groups.join(a, b);
            if (isAtCut || isAway)
                beside[face].add({isTaken, !isTaken, look.taken > kBehindCorner * look.toCorner});
        }
    }
    std::vector<Seen> together(static_cast<size_t>(count));
    for (int i = 0; i < count; ++i) together[groups.of(i)].add(beside[i]);
    std::vector<FaceLies> all(size_t(count), FaceLies::Unknown);
    for (int i = 0; i < count; ++i) {
        const Seen& its = together[groups.of(i)];
        if (areCut[i]) continue;
        if (areRings && its.isTaken != its.isLeft)
            all[i] = its.isTaken ? FaceLies::Within : FaceLies::Outside;
        else if (!areRings && its.isGone() && rims.partSide())
            all[i] = FaceLies::Behind;
        else if (!areRings && beside[i].isGone() && beside[i].isBehindWall)
            all[i] = FaceLies::AllRound;
    }
    return all;
}
