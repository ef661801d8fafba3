#include "commands/surfaces/accelerated_surface.h"

#include <algorithm>

#include "commands/fillets/chain_lines.h"
#include "commands/fillets/ends_at_fillets.h"
#include "commands/registry.h"
#include "commands/trim/idle_ends.h"
#include "commands/trim/trim_surface.h"
#include "geometry/joint_neighbours.h"
#include "nurbs/closest/closest.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/queries.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/fitting/fit.h"
#include "shapes/patchworks/lines_in_corners.h"
#include "shapes/sweeps/accelerated.h"
#include "shapes/sweeps/skin.h"

namespace {

const CommandRow row(AcceleratedSurface::kNumber, kDrawsOnSurfaces, makeCommand<AcceleratedSurface>);

/// A smooth part of a contact, and how its surface's own normals lie: all of a chain leave and bend to one side.
struct Edge {
    Dag_node* node;
    const zq_surface* ground;
    ZqOwned<zq_spline> line;
    bool isBehind;  ///< the normals are on the side that isn't shown
    bool isLeft;    ///< the new surface leaves to the left, by these normals

    bool isFollowedBy(const Edge& next, double apart) const {
        return distance(at(line->end()).place, next.at(next.line->start()).place) <= apart;
    }
    qxLinear::Point middle() const { return nurbs::pointAt(*line, MC_param_at_share(*line, 0.5)); }
    /// Smoothly, and on another surface.
    bool runsOnInto(const Edge& next, double most, double apart) const {
        const InSpace end = at(line->end()), start = next.at(next.line->start());
        return node != next.node && distance(end.place, start.place) <= apart &&
               angle(end.along, start.along) <= most;
    }
    /// In the ground's tangent plane, by its normals.
    qxLinear::Vector leftAt(double t) const {
        const InSpace its = at(t);
        return cross(its.normal, its.along);
    }

 private:
    struct InSpace {
        qxLinear::Point place;
        qxLinear::Vector along, normal;
    };
    InSpace at(double t) const {
        const qxLinear::Point uv = nurbs::pointAt(*line, t);
        const qxLinear::Vector along = nurbs::wayAt(*line, t);
        double P[3];
        qxLinear::Vector u, v;
        zq_eval2_1(uv.x(), uv.y(), ground, P, u.data(), v.data());
        return {qxLinear::Point(P), u * along.x() + v * along.y(), cross(u, v)};
    }
};

/// Parameters of its curve on the surface. That may run straight on where the surface has a crease.
std::vector<double> cornersOf(const MoContact& contact, bool countsCreases) {
    constexpr double kSmooth = 0.99985;  // the cosine of a degree
    const zq_spline &line = *contact.uvCurve(), &inSpace = *contact.xyzCurve(true);
    std::vector<double> corners = nurbs::kinks(&line, kSmooth);
    if (!countsCreases || MO_is_point(inSpace)) return corners;
    for (const double t : nurbs::kinks(&inSpace, kSmooth)) {
        const double share = (t - inSpace.start()) / (inSpace.end() - inSpace.start()),
                     there = std::lerp(line.start(), line.end(), share),
                     same = 1e-6 * (line.end() - line.start());
        if (std::ranges::none_of(corners, [=](double its) { return std::abs(its - there) < same; }))
            corners.push_back(there);
    }
    std::ranges::sort(corners);
    return corners;
}

/// `isSetBack`: lines that go back from it don't follow creases.
std::vector<Edge> edgesOf(const ChainLines& lines, bool leavesRight, bool isTurned, bool isSetBack) {
    const int side = lines.side();  // off a surface that ends there
    const bool isLeft = (side == 0 ? !leavesRight : side < 0) != isTurned;
    std::vector<Edge> edges;
    for (size_t i = 0; i < lines.chain().count(); ++i) {
        const MoContact& contact = lines.chain()[i];
        const zq_surface* const ground = contact.surface(true);
        const zq_spline* const line = contact.uvCurve();
        const auto shown = lines.part(i) ? lines.part(i).at(0.5, JointOrder::Tangent) : std::nullopt;
        if (!ground || !line || !shown) return {};
        const qxLinear::Point uv = nurbs::pointAt(*line, MC_param_at_share(*line, 0.5));
        const bool isBehind = dot(nurbs::normalAt(*ground, uv.x(), uv.y()), shown->normal) < 0;
        std::vector<double> ends = cornersOf(contact, !isSetBack);
        ends.push_back(line->end());
        // At a crease the surface lies as it does behind that.
        const double inside = 1e-9 * (line->end() - line->start());
        for (double from = line->start(); const double to : ends) {
            edges.push_back({contact.node(), ground,
                             ZqOwned<zq_spline>(zq_bs_trim(from, to == line->end() ? to : to - inside, line)),
                             isBehind, (isLeft != isBehind) != lines.areMirrored()});
            if (!edges.back().line) return {};
            from = to;
        }
    }
    return edges;
}

/// Sections cross on their way, and end in the opposite order.
bool folds(const zq_surface& made) {
    constexpr int kPlaces = 16;
    constexpr double kBeside = 1e-3;  // at its ends it may stand still, as the line does
    for (int i = 0; i <= kPlaces; ++i) {
        const double v =
            std::lerp(made.v.start(), made.v.end(), std::clamp(double(i) / kPlaces, kBeside, 1 - kBeside));
        double P[3];
        qxLinear::Vector across, along[2];
        for (const int atEnd : {0, 1})
            zq_eval2_1(atEnd ? made.u.end() : made.u.start(), v, &made, P, across.data(),
                       along[atEnd].data());
        if (dot(along[0], along[1]) < 0) return true;
    }
    return false;
}

/// The new surfaces, and where the old ones end for them.
struct Made {
    explicit Made(const Tolerances& tolerances) : ends(tolerances) {}

    std::vector<ZqOwned<zq_surface>> surfaces;
    FilletEnds ends;
    int status = 0;
    bool hasOpenCorner = false;
};

/// The lines in which surfaces leave the parts of a chain between its corners. Where one has come nearer to a part across from
/// its own than the setback, they have passed each other. So they have where it has come out behind that part.
class LinesAcross {
 public:
    LinesAcross(double setback, double gap) : m_setback(setback), m_gap(gap) {}

    void addPart(std::span<const Edge> edges) {
        auto& part = m_parts.emplace_back();
        for (const Edge& edge : edges)
            if (ZqOwned<zq_curve> curve{zq_crv_fit_bs_uv(edge.line.get(), edge.ground, m_gap)}) {
                nurbs::CurveSearch search(curve->first);
                part.edges.push_back({edge, std::move(curve), std::move(search)});
            }
    }
    /// Of the last part.
    void addLine(const zq_surface& ground, const zq_spline& line) {
        constexpr int kPlaces = 16;
        for (int i = 0; i < kPlaces; ++i) {
            const qxLinear::Point uv =
                nurbs::pointAt(line, std::lerp(line.start(), line.end(), (i + 0.5) / kPlaces));
            m_parts.back().line.push_back(nurbs::pointAt(ground, uv.x(), uv.y()));
        }
    }
    bool havePassed() const {
        return std::ranges::any_of(m_parts, [this](const Part& part) {
            return !part.line.empty() && std::ranges::all_of(part.line, [&](const qxLinear::Point& place) {
                return std::ranges::any_of(m_parts, [&](const Part& other) {
                    return &other != &part && isTaken(place, part, other);
                });
            });
        });
    }

 private:
    /// To a place from the nearest one on a part.
    struct Way {
        qxLinear::Vector way;
        bool leadsBehind;  ///< to the side that the setback leads away from
    };
    struct Part {
        struct InSpace {
            const Edge& edge;
            ZqOwned<zq_curve> curve;  ///< with the edge's parameters
            nurbs::CurveSearch search;
        };
        std::vector<InSpace> edges;
        std::vector<qxLinear::Point> line;

        /// Nothing where its edges are farther away.
        std::optional<Way> wayTo(const qxLinear::Point& place, double within) const {
            constexpr double kBehind = 0.3;  // what lies beside an edge's end isn't
            std::optional<Way> found;
            nurbs::CurvePoint near;
            for (const auto& [edge, curve, search] : edges)
                if (search.closest(place.data(), near, within)) {
                    const qxLinear::Vector way = place - nurbs::pointAt(*curve->first, near.t);
                    const qxLinear::Vector back = edge.leftAt(near.t) * (edge.isLeft ? 1 : -1);
                    found = {way, dot(way, back) >= kBehind * way.length() * back.length()};
                    within = near.distance;
                }
            return found;
        }
    };
    bool isTaken(const qxLinear::Point& place, const Part& own, const Part& other) const {
        constexpr double kAcross = -0.3;  // neighbours at a right angle aren't
        const auto here = own.wayTo(place, HUGE_VAL), there = other.wayTo(place, m_setback + m_gap);
        if (!here || !there) return false;
        const double far = here->way.length(), near = there->way.length();
        return dot(here->way, there->way) < kAcross * far * near ||
               (there->leadsBehind && near < far - m_gap);
    }

    double m_setback, m_gap;
    std::vector<Part> m_parts;
};

void leaveAlong(std::span<const AcceleratedStart> starts, const AcceleratedOptions& options,
                const Tolerances& tolerances, Made& made) {
    AcceleratedRow row = MO_accelerated_row(starts, options, tolerances.apart);
    made.surfaces = std::move(row.surfaces), made.hasOpenCorner |= row.isOpen;
    if (!std::ranges::all_of(made.surfaces, [](const auto& surface) { return bool(surface); }))
        made.status = AcceleratedSurface::NoSurface;
}

Made leaveAt(const std::vector<Edge>& edges, const AcceleratedOptions& options,
             const Tolerances& tolerances) {
    Made made(tolerances);
    std::vector<AcceleratedStart> starts;
    for (const Edge& edge : edges)
        starts.push_back(
            {edge.ground, edge.line.get(), edge.isBehind ? -options.turn : options.turn, edge.isLeft});
    leaveAlong(starts, options, tolerances, made);
    return made;
}

/// The faces that a stretch of the chain may leave, with their numbers among all.
struct Grounds {
    std::vector<const zq_face*> faces;
    std::vector<int> numbers;

    int faceBelow(const PickedFaces& all, const Edge& edge) const {
        const qxLinear::Point uv = edge.middle();
        int found = 0;
        for (int i = static_cast<int>(faces.size()); i-- > 0;)
            if (all.nodeOf(numbers[i]) == edge.node) {
                found = i;
                if (ZQI_isParameterValueActive(faces[i], uv.x(), uv.y()) == 1) break;
            }
        return found;
    }
};

/// Where a stretch of the chain is left, on one of its faces.
struct LeftLine {
    BesideLine line;
    Dag_node* node;
    const zq_face* face;
    double turn;
};

/// Stretches that follow each other in a corner are left in lines that do so, too. False where these don't meet.
bool meetInCorner(std::vector<LeftLine>& before, std::vector<LeftLine>& behind, double setback,
                  double apart) {
    constexpr double kReach = 8;  // times the setback: sharper corners stay open
    if (before.empty() || behind.empty()) return true;
    LeftLine &last = before.back(), &first = behind.front();
    const auto endOf = [](const LeftLine& its, bool atEnd) {
        const qxLinear::Point uv =
            nurbs::pointAt(*its.line.line, atEnd ? its.line.line->end() : its.line.line->start());
        return nurbs::pointAt(*its.face->surface, uv.x(), uv.y());
    };
    const double off = distance(endOf(last, true), endOf(first, false));
    if (off <= apart) return true;
    constexpr double kSlight = 0.02;  // of the setback: panels that turn off by a degree count as smooth
    if (last.face != first.face) return off <= kSlight * setback;
    return &last != &first && MS_meet_in_corner(*last.face->surface, last.line, first.line, kReach * setback);
}

Made leaveBefore(const std::vector<Edge>& edges, const PickedFaces& all,
                 const std::vector<Input<Dag_node*>>& others, double setback, AcceleratedOptions options,
                 const Tolerances& tolerances) {
    Made made(tolerances);
    const double gap = std::max(tolerances.together, options.gap);
    LinesAcross across(setback, gap);
    std::vector<std::vector<LeftLine>> left;  // by stretches
    std::vector<char> endsInCorner;
    for (size_t first = 0, next; first < edges.size(); first = next) {
        for (next = first + 1;
             next < edges.size() && edges[next - 1].runsOnInto(edges[next], options.angle, tolerances.apart);)
            ++next;
        const std::span stretch(edges.begin() + first, edges.begin() + next);
        Grounds grounds;
        for (int i = 0; i < static_cast<int>(all.all().size()); ++i)
            if (std::ranges::find(stretch, all.nodeOf(i), &Edge::node) != stretch.end() ||
                std::ranges::find(others, all.nodeOf(i), &Input<Dag_node*>::value) != others.end())
                grounds.faces.push_back(all.all()[i]), grounds.numbers.push_back(i);

        if (grounds.faces.empty()) {  // edges of shells have a surface, but nothing there can be trimmed
            made.status = AcceleratedSurface::NoSurface;
            return made;
        }
        std::vector<StartLine> starts;
        for (const Edge& edge : stretch)
            starts.push_back({grounds.faceBelow(all, edge), edge.line.get(), !edge.isLeft});
        LinesBeside lines = MS_lines_beside(grounds.faces, starts, setback, gap);
        across.addPart(stretch);
        if (lines.lines.empty())
            made.status =
                lines.hasTooManySpans ? AcceleratedSurface::HasTooManySpans : AcceleratedSurface::NoRoom;
        const auto nodeOf = [&](int face) { return all.nodeOf(grounds.numbers[face]); };
        std::vector<LeftLine>& its = left.emplace_back();
        for (BesideLine& line : lines.lines) {
            const zq_face* const face = grounds.faces[line.face];
            across.addLine(*face->surface, *line.line);
            const bool isBehind = stretch[0].isBehind != line.isTurned;
            its.push_back(
                {std::move(line), nodeOf(line.face), face, isBehind ? -options.turn : options.turn});
        }
        for (const int face : lines.passed) made.ends.addGone(nodeOf(face), *grounds.faces[face]);
        endsInCorner.push_back(edges[next - 1].isFollowedBy(edges[next % edges.size()], tolerances.apart));
    }
    if (made.status == 0 && across.havePassed()) made.status = AcceleratedSurface::NoRoom;
    if (made.status != 0) return made;

    for (size_t i = 0; i < left.size(); ++i)
        if (endsInCorner[i] && !meetInCorner(left[i], left[(i + 1) % left.size()], setback, tolerances.apart))
            made.hasOpenCorner = true;
    std::vector<AcceleratedStart> starts;
    for (const std::vector<LeftLine>& stretch : left)
        for (const LeftLine& its : stretch)
            starts.push_back({its.face->surface, its.line.line.get(), its.turn, its.line.startsToLeft});
    leaveAlong(starts, options, tolerances, made);
    for (std::vector<LeftLine>& stretch : left)
        for (auto& [line, node, face, turn] : stretch) {
            if (line.endsFace)
                made.ends.addGone(node, *face);
            else
                made.ends.add(node, *face, std::move(line.line), {line.behind[0], line.behind[1]},
                              2 * tolerances.lines, setback);
        }
    return made;
}

}  // namespace

template class CommandOf<AcceleratedSurface>;

int AcceleratedSurface::run() {
    const auto isThere = [](const auto& curve) { return curve.value != nullptr; };
    const auto isTrimmed = [this] {
        return std::ranges::any_of(starts, [](const auto& curve) {
            return curve.value && MO_is_trimmed_along(curve->surfaceNode, curve);
        });
    };
    // Where the curves have gone as well, all of it was taken back.
    if (hasTrimmed && trim == EndTrim::Surfaces && !isTrimmed() && std::ranges::any_of(starts, isThere))
        trim = EndTrim::Curves;

    if (surfaces.empty()) MO_run_one_way(contacts);
    const ChainLines lines(along.inOrder(contacts), {.isAsSeen = areSidesAsSeen()});
    if (!lines.chain().isComplete()) return NoCurves;
    const std::vector<Edge> edges = edgesOf(lines, leavesRight, isTurned, setback > 0);
    if (edges.empty()) return NoCurves;
    AcceleratedOptions options;
    options.length = length, options.turn = qxLinear::toRadians(turn);
    options.gap = tolerances.gap, options.angle = tolerances.angle, options.curvature = tolerances.curvature;

    std::vector<Input<Dag_node*>> grounds = MO_surfaces_below(contacts);
    for (const Input<Dag_node*>& other : others)
        if (std::ranges::find(grounds, other.value, &Input<Dag_node*>::value) == grounds.end())
            grounds.push_back(other);
    const PickedFaces faces(grounds);
    Made made = setback == 0 ? leaveAt(edges, options, tolerances)
                             : leaveBefore(edges, faces, others, setback, options, tolerances);
    if (made.status != 0) return made.status;
    const bool isFolded =
        std::ranges::any_of(made.surfaces, [](const auto& surface) { return folds(*surface); });
    showAll(surfaces, std::move(made.surfaces), "accelerated");
    gather(group, {surfaces.begin(), surfaces.end()}, "Accelerated_Group", 1);
    showEnds(starts, made.ends.take(trim), setback == 0 ? EndTrim::None : trim);
    hasTrimmed = isTrimmed();
    if (isFolded || made.hasOpenCorner) return Folds;
    return setback > 0 && trim == EndTrim::Surfaces && MO_leave_uncut(starts, tolerances) ? IsNotTrimmed : 0;
}
