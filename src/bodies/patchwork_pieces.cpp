/*
 * Finds which parts of a patchwork hang together across its joints, so that painting one place
 * paints the whole piece around it, as far as curves let it through. For each patch that is asked
 * for, the state before its next trim is fetched once and cut into regions, with a record of where
 * these reach the four sides. `flood` then goes from region to region over the joints and gives
 * them the number of their piece. The `paint` methods only choose where a flood starts; the
 * queries after them read the numbers it left in the patches.
 */
#include "bodies/patchwork_pieces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <numeric>

#include "bodies/patchworks.h"
#include "commands/commands.h"
#include "commands/history.h"
#include "commands/trim/trim_patchwork.h"
#include "geometry/tolerance_record.h"
#include "geometry/trims/cut.h"
#include "geometry/trims/selectors.h"
#include "geometry/trims/stages.h"
#include "geometry/trims/trim_stages.h"
#include "nurbs/build.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/faces/faces.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"

using qxDMD::MsfSideNeighbour;
using qxDMD::MultiSurface;

// A curve also waits when a command that made it has a status other than 0. The patchwork trim
// itself is left out of that, so its own failure doesn't take the curves away from it.
bool MSF_is_waiting(const MO_Curve_on_Surface& curve) {
    if (DAG_is_curve_waiting(&curve)) return true;
    const std::vector<MO_Command*> drawers = MO_cmd_users(&curve, NodeUse::Made);
    const auto hasFailed = [](const MO_Command* drawer) {
        return drawer->row.number != TrimPatchwork::kNumber && drawer->status != 0;
    };
    return std::ranges::any_of(drawers, hasFailed);
}

// Curves are those active one stage after the patch's current trim, less the waiting ones, and the
// faces are those of the current stage. If neither source has faces for that stage, `faces` stays
// empty and `isGone` keeps its default.
MsfUncutPatch MSF_before_next_trim(Dag_node* patch) {
    const int last = DAG_get_trim_face_list(patch);
    MsfUncutPatch uncut;
    uncut.curves = MO_curves_active_at_stage(patch, last + 1);
    std::erase_if(uncut.curves, [](const MO_Curve_on_Surface* curve) { return MSF_is_waiting(*curve); });
    if (DAG_get_trim_face_count(patch) == last) {
        // An empty owner makes the pointer below a borrowed one: nothing is freed with it, and
        // it's good only as long as the patch keeps that region.
        const std::shared_ptr<void> notOurs;
        uncut.faces = {notOurs, DAG_get_first_trim_region(patch)};
        uncut.isGone = DAG_is_trimmed_away(patch);
    } else if (const auto faces = trimFacesAt(patch, last)) {
        // Here the pointer shares ownership of the whole stage, so the ring lives as long as
        // `uncut` or a copy of it does. A stage without a ring means that nothing of the patch is
        // left.
        uncut.faces = {faces, faces->ring.get()};
        uncut.isGone = !faces->ring;
    }
    return uncut;
}

// ---- Stretches of a side, in shares of its length

namespace {

// Also the least width of a joint, which `eachBehind` divides by.
constexpr double kLeast = 1e-4;  ///< what is shorter joins nothing

struct Stretch {
    double from, to;
    double length() const { return to - from; }
};
// Stretches that don't meet give a negative length: 0 to 0.3 and 0.5 to 1 become 0.5 to 0.3.
// Callers therefore compare the length with `kLeast` before they use the result.
Stretch common(const Stretch& a, const Stretch& b) {
    return {std::max(a.from, b.from), std::min(a.to, b.to)};
}

/// What is left of a stretch between others.
std::vector<Stretch> without(const Stretch& stretch, const std::vector<Stretch>& others) {
    // Every other stretch splits each piece into what lies before it and what lies after it. From
    // 0 to 1 without 0.4 to 0.5 leaves 0 to 0.4 and 0.5 to 1. If the other lies wholly beyond the
    // piece, one half is the piece itself and the other has a negative length and is erased. This
    // needs others whose `from` isn't above their `to`.
    std::vector<Stretch> left{stretch};
    for (const Stretch& other : others) {
        std::vector<Stretch> next;
        for (const Stretch& piece : left) {
            next.push_back({piece.from, std::min(piece.to, other.from)});
            next.push_back({std::max(piece.from, other.to), piece.to});
        }
        std::erase_if(next, [](const Stretch& piece) { return piece.length() <= kLeast; });
        left = std::move(next);
    }
    return left;
}

/// The sides of a surface, numbered as patchworks do.
struct Domain {
    // `d` holds the least u and v, then the greatest u and v. Sides 0 and 2 run along u at the
    // least and greatest v, sides 1 and 3 along v at the greatest and least u.
    explicit Domain(const Dag_node* node) {
        const zq_surface* const surface = DAG_get_zq_surface(node);
        zq_domain(surface, d.data());
        const auto middleOf = [&](int side) {
            const auto [u, v] = at(side, 0.5);
            double place[4] = {};
            zq_eval_srf_0(u, v, surface, place);
            return qxLinear::Point(place);
        };
        for (const int side : {0, 1}) {
            constexpr double kLeastNear = 1e-4, kMostNear = 0.01;
            const double across = (middleOf(side) - middleOf(side + 2)).length();
            // Turns the fit tolerance, a length in space, into a share of the way across the
            // surface: 0.01 on a surface 10 across gives 0.001. The limits keep it usable where
            // the surface is very wide or very narrow. One value serves both opposite sides.
            near[side] = std::clamp(MO_trim_crv_fit_tolerance(node) / across, kLeastNear, kMostNear);
        }
    }
    double start(int side) const { return side % 2 ? d[1] : d[0]; }
    double width(int side) const { return side % 2 ? d[3] - d[1] : d[2] - d[0]; }
    /// How far along a side, and how far from it.
    double along(int side, double u, double v) const {
        return ((side % 2 ? v : u) - start(side)) / width(side);
    }
    // A share of the other direction's width, hence `side + 1`; only whether that is odd matters,
    // so 4 is fine for side 3.
    double beside(int side, double u, double v) const {
        const double edges[] = {d[1], d[2], d[3], d[0]};
        return std::abs((side % 2 ? u : v) - edges[side]) / width(side + 1);
    }
    /// A curve there lies on the side, as far as it was fitted.
    bool isOn(int side, double u, double v) const { return beside(side, u, v) <= near[side % 2]; }
    std::pair<double, double> at(int side, double share) const {
        const double along = start(side) + share * width(side);
        const double edges[] = {d[1], d[2], d[3], d[0]};
        return side % 2 ? std::pair(edges[side], along) : std::pair(along, edges[side]);
    }
    std::array<double, 4> d{};
    std::array<double, 2> near{};
};

/// Curves meet a joint from both sides only as nearly in the same place as they were drawn, and regions end there. Between two ends that
/// belong together it is closed. Where a curve passes the end of the joint as nearly, nothing of it may be drawn on the other side: then it
/// is closed up to there. All in shares of one side, which this surface has.
std::vector<Stretch> gapsBetween(const std::vector<double>& here, const std::vector<double>& there,
                                 const Stretch& joint, int side, const Dag_node* surface,
                                 const Domain& domain) {
    // Dereferences the least element, so `ends` mustn't be empty; the callers below check that
    // first.
    const auto nearest = [](const std::vector<double>& ends, double to) {
        return *std::ranges::min_element(ends, {}, [=](double end) { return std::abs(end - to); });
    };
    // Ends carried over from the other patch can lie a little or far outside 0 to 1, so shares are
    // clamped before the surface is evaluated.
    const auto place = [&](double share) {
        const auto [u, v] = domain.at(side, std::clamp(share, 0., 1.));
        double at[4] = {};
        zq_eval_srf_0(u, v, DAG_get_zq_surface(surface), at);
        return qxLinear::Point(at);
    };
    // Nearness is measured in space, since the same difference in shares is a different length on
    // another surface.
    const auto areNear = [&](double a, double b) {
        return distance(place(a), place(b)) <= MO_trim_gap(surface);
    };
    std::vector<Stretch> gaps;
    const auto close = [&](double a, double b) { gaps.push_back({std::min(a, b), std::max(a, b)}); };
    for (const double end : here) {
        const double other = there.empty() ? end : nearest(there, end);
        // Only ends that are each other's nearest belong together. With 0.30 and 0.32 here and
        // 0.305 there, 0.30 and 0.305 close a gap, while 0.32 finds 0.305 taken by 0.30. The exact
        // comparison works because `nearest` returns a value out of the list itself.
        if (other != end && nearest(here, other) == end && areNear(end, other)) close(end, other);
    }
    // Both directions are tried, as the curve that passes the joint's end may be on either side.
    // An end that has a partner nearby was dealt with as a pair and isn't closed up to the joint.
    for (const auto& [ends, others] : {std::pair(&here, &there), std::pair(&there, &here)})
        for (const double end : *ends)
            for (const double last : {joint.from, joint.to})
                if (areNear(end, last) && (others->empty() || !areNear(end, nearest(*others, end))))
                    close(end, last);
    return gaps;
}

/// Where a curve runs along a side of its surface, even if it only keeps to it within a fit's tolerance.
void addStretchesAlong(const zq_spline& curve, int side, const Domain& domain, std::vector<Stretch>& found) {
    // Samples the curve evenly, eight steps to a span, and narrows down each change between on and
    // off by halving. Thirty halvings bring a step down to about a billionth of itself.
    constexpr int kPlacesPerSpan = 8, kHalvings = 30;
    const auto at = [&](double t, double& along) {
        double uv[4] = {};
        zq_eval_bs_0(t, &curve, uv);
        along = domain.along(side, uv[0], uv[1]);
        return domain.isOn(side, uv[0], uv[1]);
    };
    const int steps = kPlacesPerSpan * curve.spans;
    const auto parameter = [&](int step) {
        return std::lerp(curve.start(), curve.end(), static_cast<double>(step) / steps);
    };
    // Keeps `inside` on the side and `outside` off it while they approach each other, and returns
    // the share at the last parameter that was still on. The order of the arguments matters, not
    // which of them is greater.
    const auto endOfRun = [&](double inside, double outside) {
        double along = 0, last = 0;
        at(inside, last);
        for (int i = 0; i < kHalvings; ++i) {
            const double middle = (inside + outside) / 2;
            at(middle, along) ? (inside = middle, last = along) : outside = middle;
        }
        return last;
    };
    double from = 0, along = 0;
    bool isRunning = false;
    for (int step = 0; step <= steps; ++step) {
        const bool isOn = at(parameter(step), along);
        // A curve that is on the side from its very start has no earlier sample to search back to,
        // so its first place is taken as it is.
        if (isOn && !isRunning) from = step ? endOfRun(parameter(step), parameter(step - 1)) : along;
        if (isRunning && (!isOn || step == steps)) {
            // Either the curve ends while still on the side, or it left between the last two
            // samples and the place is searched for there.
            const double to = isOn ? along : endOfRun(parameter(step - 1), parameter(step));
            found.push_back({std::min(from, to), std::max(from, to)});
        }
        isRunning = isOn;
    }
}

// Gives one place that stands for the region: the first face in its ring that yields one ends the
// search.
std::pair<double, double> insideOf(const UvRegion& region) {
    std::pair<double, double> place;
    zq_find_in_ring(region.get(), [&](const zq_face* face) {
        return zq_uv_f_act(face, &place.first, &place.second, 100 * ZQ_tol_knot) != 0;
    });
    return place;
}

// A curve that merely crosses a side is also within tolerance of it for a short way. Stretches up
// to 0.02 of the side are taken for such crossings.
bool runsAlongSide(const MO_Curve_on_Surface& curve, const Domain& domain) {
    std::vector<Stretch> found;
    for (int side = 0; side < 4; ++side) addStretchesAlong(*curve.spline, side, domain, found);
    constexpr double kNoCrossing = 0.02;  // whatever meets a side keeps near it for a while
    return std::ranges::any_of(found, [](const Stretch& stretch) { return stretch.length() > kNoCrossing; });
}

/// Beside the middle of a curve, in what it encloses. Nothing where it encloses nothing, and beyond the surface.
std::optional<std::pair<double, double>> placeInside(const MO_Curve_on_Surface& curve,
                                                     const std::array<double, 4>& domain) {
    constexpr double kAside = 1e-3;
    const CosInside inside = MO_cos_inside(&curve);
    if (inside == CosInside::Unknown) return std::nullopt;
    double at[4] = {}, along[4] = {};
    zq_eval_bs_1(std::midpoint(curve.spline->start(), curve.spline->end()), curve.spline, at, along);
    // The step goes at right angles to the curve, left for a positive value. Over a domain of 0 to
    // 1 both ways, a curve that runs towards greater u and encloses its left gets a place 0.001
    // higher in v. Dividing by the length of the derivative makes the step independent of how fast
    // the curve runs.
    const double aside = (inside == CosInside::Left ? kAside : -kAside) / std::hypot(along[0], along[1]);
    const double u = at[0] - aside * along[1] * (domain[2] - domain[0]),
                 v = at[1] + aside * along[0] * (domain[3] - domain[1]);
    // Written as a negation so that it also refuses places that aren't numbers, which come about
    // where the derivative is zero.
    if (!(u > domain[0] && u < domain[2] && v > domain[1] && v < domain[3])) return std::nullopt;
    return std::pair(u, v);
}

}  // namespace

// Picks curves that run along a side of their patch where `isThere` holds on one side of the joint
// and not on the other. It compares a place just inside the patch with its mirror image across the
// edge, both in the world, so it needs no neighbouring patch.
std::vector<MO_Curve_on_Surface*> MSF_curves_along_joints(
    const DagNodeInstance& whole, const std::function<bool(const qxLinear::Point&)>& isThere) {
    constexpr double kAside = 1e-3;
    constexpr int kPlacesPerSpan = 8;
    std::vector<MO_Curve_on_Surface*> between;
    for (Dag_node* patch : MultiSurface::find(whole.node())->getPatchNodes()) {
        if (!DAG_get_curves_on_surface(patch)) continue;
        const Domain domain(patch);
        const qxLinear::AffineMatrix toWorld = DagNodeInstance(patch).worldMatrix();
        const auto placeAt = [&](double u, double v) {
            double at[4] = {};
            zq_eval_srf_0(u, v, DAG_get_zq_surface(patch), at);
            return qxLinear::Point(at) * toWorld;
        };
        const auto partsAt = [&](const zq_spline& curve, double t) {
            double uv[4] = {};
            zq_eval_bs_0(t, &curve, uv);
            for (int side = 0; side < 4; ++side) {
                if (!domain.isOn(side, uv[0], uv[1])) continue;
                // Inwards is towards greater v from side 0 and greater u from side 3, and towards
                // lesser values from the two others.
                const double aside = (side == 0 || side == 3 ? kAside : -kAside) * domain.width(side + 1);
                const qxLinear::Point at = placeAt(uv[0], uv[1]),
                                      inside = side % 2 ? placeAt(uv[0] + aside, uv[1])
                                                        : placeAt(uv[0], uv[1] + aside);
                if (isThere(inside) != isThere(at + (at - inside))) return true;
            }
            return false;
        };
        for (MO_Curve_on_Surface* curve :
             MO_curves_active_at_stage(patch, DAG_get_trim_face_list(patch) + 1)) {
            const zq_spline& its = *curve->spline;
            const int places = kPlacesPerSpan * its.spans;
            // `between.back()` ends the loop as soon as this curve is in, so it's added once at
            // most. Samples lie in the middle of their steps and so avoid the curve's ends: with
            // two spans there are 16, the first at 1/32.
            if (!MSF_is_waiting(*curve) && runsAlongSide(*curve, domain))
                for (int i = 0; i < places && (between.empty() || between.back() != curve); ++i)
                    if (partsAt(its, std::lerp(its.start(), its.end(), (i + 0.5) / places)))
                        between.push_back(curve);
        }
    }
    return between;
}

// ---- A patch that a piece has come to

struct MsfPaintRegions::Patch {
    struct Reach {
        size_t region;
        Stretch stretch;
    };

    // There are three cases. A patch that is gone has no regions at all, which the queries rely
    // on. One without curves and faces is a single region that reaches all four sides in full.
    // Anything else is cut, and its regions' edges tell where they reach a side.
    Patch(Dag_node* node, const MsfUncutPatch& uncut) : node(node), before(uncut), domain(node) {
        if (before.isGone) return;
        if (before.curves.empty() && !before.faces) {
            for (auto& side : sides) side.push_back({0, {0, 1}});
            pieceOf.resize(1, kNone);
            return;
        }
        cut.emplace(node, before.faces.get(), before.curves);
        pieceOf.resize(cut->regions.size(), kNone);
        for (size_t i = 0; i < cut->regions.size(); ++i)
            zq_for_ring_edges(cut->regions[i].get(), [&](const zq_tedge* edge) {
                // Marked edges, and those that aren't on a side of the surface, lead to no
                // neighbour.
                const int side = edge->mark ? -1 : zq_te_on_srf_e(edge);
                const zq_mmbox* box = side < 0 ? nullptr : zq_box(edge);
                if (!box) return;
                const Stretch reach{domain.along(side, box->min[0], box->min[1]),
                                    domain.along(side, box->max[0], box->max[1])};
                sides[side].push_back({i, reach});
                // Corners of the patch are no ends of a region in this sense: only what stops in
                // between can miss its partner across the joint.
                for (const double end : {reach.from, reach.to})
                    if (end > kLeast && end < 1 - kLeast) ends[side].push_back(end);
            });
        for (const MO_Curve_on_Surface* curve : before.curves)
            for (int side = 0; side < 4; ++side)
                addStretchesAlong(*curve->spline, side, domain, closed[side]);
    }

    // An uncut patch answers 0 for any place, its only region.
    std::optional<size_t> regionAt(double u, double v) const {
        if (before.isGone) return std::nullopt;
        return cut ? cut->regionAt(u, v) : 0;
    }
    std::pair<double, double> inside(size_t region) const {
        if (cut) return insideOf(cut->regions[region]);
        return {(domain.d[0] + domain.d[2]) / 2, (domain.d[1] + domain.d[3]) / 2};
    }

    static constexpr size_t kNone = SIZE_MAX;
    Dag_node* node;
    // Refers to the entry in `m_uncut`, which has to stay where it is for as long as this patch is
    // used.
    const MsfUncutPatch& before;
    const Domain domain;
    std::optional<TrimCut> cut;  ///< none: all of it is one region
    // The piece for each region, `kNone` until a flood gets there; empty for a patch that is gone.
    std::vector<size_t> pieceOf;
    std::array<std::vector<Reach>, 4> sides;
    std::array<std::vector<Stretch>, 4> closed;  ///< by curves that run along there
    std::array<std::vector<double>, 4> ends;     ///< of regions
};

MsfPaintRegions::MsfPaintRegions(const DagNodeInstance& whole, MsfBefore before)
    : m_whole(whole), m_before(std::move(before)) {}
// Defined here, where `Patch` is complete, as the owning pointers in `m_patches` need that to
// delete it.
MsfPaintRegions::~MsfPaintRegions() = default;

// Each patch is asked for once and remembered, so later trims don't change what this object works
// with. `m_before`, if given, replaces the patch's own state.
const MsfUncutPatch& MsfPaintRegions::uncut(Dag_node* node) {
    const auto [at, isNew] = m_uncut.try_emplace(node);
    if (isNew) at->second = m_before ? m_before(node) : MSF_before_next_trim(node);
    return at->second;
}
// Patches are made on first use and held by pointer. References to them therefore survive when
// others are added, which `eachBehind` and `flood` depend on.
MsfPaintRegions::Patch& MsfPaintRegions::patchAt(Dag_node* node) {
    std::unique_ptr<Patch>& patch = m_patches[node];
    if (!patch) patch = std::make_unique<Patch>(node, uncut(node));
    return *patch;
}

// ---- Pieces

/// Calls it with the regions on the other side of the joints that this one reaches.
template <class Visit>
void MsfPaintRegions::eachBehind(const Region& from, Visit visit) {
    Patch& patch = patchAt(from.first);
    const auto& topology = MultiSurface::find(m_whole.node())->getTopology();
    for (int side = 0; side < 4; ++side) {
        const auto& reaches = patch.sides[side];
        const auto isOurs = [&](const Patch::Reach& reach) { return reach.region == from.second; };
        if (std::ranges::none_of(reaches, isOurs)) continue;
        for (const MsfSideNeighbour& joint : topology.sideNeighbours(patch.node, side)) {
            Patch& other = patchAt(joint.patch);
            if (other.before.isGone) continue;
            // Joints are given in the parameters of each patch, but stretches are kept in shares
            // of a side, so both ranges are converted first.
            const auto share = [](const Patch& its, int boundary, double t) {
                return (t - its.domain.start(boundary)) / its.domain.width(boundary);
            };
            const double a = share(patch, side, joint.start), b = share(patch, side, joint.end);
            const double c = share(other, joint.itsBoundary, joint.itsStart),
                         d = share(other, joint.itsBoundary, joint.itsEnd);
            if (!(std::abs(b - a) > kLeast)) continue;
            // Carries a share of our side over to the neighbour's. With a = 0, b = 0.5, c = 1 and
            // d = 0, our 0.25 becomes 0.5 there. Where the neighbour runs the other way, c is
            // greater than d, hence the sorting by `min` and `max` below.
            const auto across = [&](double t) { return c + (t - a) * (d - c) / (b - a); };
            std::vector<double> ends;
            for (const double end : patch.ends[side]) ends.push_back(across(end));
            // From here on `closed` is in shares of the neighbour's side. What our own curves
            // close is in ours and is taken off separately, before going across.
            std::vector<Stretch> closed =
                gapsBetween(ends, other.ends[joint.itsBoundary], {std::min(c, d), std::max(c, d)},
                            joint.itsBoundary, other.node, other.domain);
            std::ranges::copy(other.closed[joint.itsBoundary], std::back_inserter(closed));
            for (const Patch::Reach& reach : reaches) {
                if (!isOurs(reach)) continue;
                const Stretch shared = common(reach.stretch, {std::min(a, b), std::max(a, b)});
                if (shared.length() <= kLeast) continue;
                for (const Stretch& open : without(shared, patch.closed[side])) {
                    const double first = across(open.from), last = across(open.to);
                    for (const Stretch& there :
                         without({std::min(first, last), std::max(first, last)}, closed))
                        for (const Patch::Reach& its : other.sides[joint.itsBoundary])
                            if (common(its.stretch, there).length() > kLeast)
                                visit(Region(joint.patch, its.region));
                }
            }
        }
    }
}

// A region that has a piece already returns its number and nothing is painted again. New pieces
// are numbered from 0 in the order of their floods.
size_t MsfPaintRegions::flood(Dag_node* patch, size_t region) {
    const size_t known = patchAt(patch).pieceOf[region];
    if (known != Patch::kNone) return known;
    const size_t piece = m_pieces++;
    std::vector<Region> open;
    const auto reach = [&](const Region& next) {
        std::vector<size_t>& pieces = patchAt(next.first).pieceOf;
        if (pieces[next.second] != Patch::kNone) return;
        // Has to be asked before the region gets its number: a patch goes into `m_reached` once,
        // with the first of its regions.
        if (std::ranges::all_of(pieces, [](size_t its) { return its == Patch::kNone; }))
            m_reached.push_back(next.first);
        // Marked when it's put on the stack and not when it's taken off, so no region gets there
        // twice and the loop ends.
        pieces[next.second] = piece;
        open.push_back(next);
    };
    reach({patch, region});
    while (!open.empty()) {
        const Region next = open.back();
        open.pop_back();
        eachBehind(next, reach);
    }
    return piece;
}

// The search is made at the first call and kept. With states from `m_before` it ignores the trims,
// and `regionAt` decides by those states whether anything is there. Nothing is returned if no
// place is found or it lies in no region.
std::optional<size_t> MsfPaintRegions::paint(const qxLinear::Point& point) {
    if (!m_search)
        m_search.emplace(m_whole,
                         m_before ? MsfClosestPoint::Trims::AreIgnored : MsfClosestPoint::Trims::Count);
    const std::optional<MsfPlace> place = m_search->find(point);
    if (!place) return std::nullopt;
    const auto region = patchAt(place->patch.node()).regionAt(place->u, place->v);
    return region ? std::optional(flood(place->patch.node(), *region)) : std::nullopt;
}

// Does nothing on a patch without a cut. The selector is followed to the present curves before
// it's asked for regions, and that happens on this function's own parameter.
void MsfPaintRegions::paint(Dag_node* node, trim_selector selector) {
    const Patch& patch = patchAt(node);
    if (patch.before.isGone || !patch.cut || selector.edges.empty()) return;
    MO_trim_follow({&selector, 1});
    MO_trim_follow_drawers({&selector, 1}, patch.cut->curves);
    for (const size_t region : patch.cut->regionsOf(selector)) flood(node, region);
}

void MsfPaintRegions::paintEnclosed(Dag_node* node) {
    const Patch& patch = patchAt(node);
    if (patch.before.isGone || !patch.cut) return;
    for (size_t i = 0; i < patch.cut->curves.size(); ++i) {
        const std::vector<size_t> inside = patch.cut->regionsInside(i);
        for (const size_t region : inside) flood(node, region);
        // The index of a curve in `cut->curves` is the one that `regionsInside` takes, so both
        // loops speak of the same curve.
        if (!inside.empty()) continue;
        // Along a joint it has all of the patch on one side.
        if (const auto place = placeInside(*patch.cut->curves[i], patch.domain.d))
            paint(node, place->first, place->second);
    }
}

std::optional<size_t> MsfPaintRegions::paint(Dag_node* node, double u, double v) {
    const auto region = patchAt(node).regionAt(u, v);
    return region ? std::optional(flood(node, *region)) : std::nullopt;
}

// Patches come in the order in which they were reached, and `points` and `pieces` match by index.
// A single unpainted region is enough to make a patch not whole.
std::vector<MsfPaintRegions::Painted> MsfPaintRegions::painted() const {
    std::vector<Painted> all;
    for (Dag_node* node : m_reached) {
        const Patch& patch = *m_patches.at(node);
        Painted its{node, {}, {}, true};
        for (size_t i = 0; i < patch.pieceOf.size(); ++i) {
            if (patch.pieceOf[i] == Patch::kNone) {
                its.isWhole = false;
                continue;
            }
            its.points.push_back(patch.inside(i));
            its.pieces.push_back(patch.pieceOf[i]);
        }
        all.push_back(std::move(its));
    }
    return all;
}

bool MsfPaintRegions::isAllPainted() {
    const MultiSurface* whole = MultiSurface::find(m_whole.node());
    return whole && std::ranges::all_of(whole->getPatchNodes(), [this](Dag_node* node) {
               const auto patch = m_patches.find(node);
               // A patch that was never looked at counts only if it's gone. One that was looked at
               // and is gone has an empty `pieceOf`, in which no `kNone` is found, so it counts
               // too.
               if (patch == m_patches.end()) return isGone(node);
               return std::ranges::find(patch->second->pieceOf, Patch::kNone) == patch->second->pieceOf.end();
           });
}

// Doesn't make the patch, unlike the version with u and v: one that was never looked at simply
// isn't painted.
bool MsfPaintRegions::isPainted(const Dag_node* patch) const {
    const auto found = m_patches.find(patch);
    return found != m_patches.end() &&
           std::ranges::any_of(found->second->pieceOf, [](size_t piece) { return piece != Patch::kNone; });
}

bool MsfPaintRegions::isPainted(Dag_node* node, double u, double v) {
    const Patch& patch = patchAt(node);
    const auto region = patch.regionAt(u, v);
    return region && patch.pieceOf[*region] != Patch::kNone;
}

// The region's share of the patch in parameter space, not in the world: an area of 2.5 in a domain
// of 2 by 5 gives 0.25. An uncut patch gives 1, a place in no region 0.
double MsfPaintRegions::areaAt(Dag_node* node, double u, double v) {
    const Patch& patch = patchAt(node);
    const auto region = patch.regionAt(u, v);
    if (!region || !patch.cut) return region ? 1 : 0;
    return patch.cut->areaOf(*region) / (patch.domain.width(0) * patch.domain.width(1));
}

// One place for each region, painted or not, in the order of the regions; none for a patch that is
// gone.
std::vector<std::pair<double, double>> MsfPaintRegions::places(Dag_node* node) {
    const Patch& patch = patchAt(node);
    std::vector<std::pair<double, double>> all;
    for (size_t i = 0; i < patch.pieceOf.size(); ++i) all.push_back(patch.inside(i));
    return all;
}

std::vector<MO_Curve_on_Surface*> MsfPaintRegions::curvesAround(const AtPlace& isOther) const {
    std::vector<MO_Curve_on_Surface*> around;
    for (Dag_node* node : m_reached) {
        const Patch& patch = *m_patches.at(node);
        if (!patch.cut) continue;
        std::vector<bool> arePainted, areOthers;
        for (size_t i = 0; i < patch.pieceOf.size(); ++i) {
            const auto [u, v] = patch.inside(i);
            arePainted.push_back(patch.pieceOf[i] != Patch::kNone);
            // `isOther` is asked only about unpainted regions. Those it refuses are in neither
            // list, so a curve between them and a painted region isn't asked for.
            areOthers.push_back(!arePainted[i] && isOther(node, u, v));
        }
        std::ranges::copy(patch.cut->curvesBetween(arePainted, areOthers), std::back_inserter(around));
    }
    return around;
}
