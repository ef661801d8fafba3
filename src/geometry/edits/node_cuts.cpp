#include "geometry/edits/node_cuts.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>
#include <utility>

#include "application/lists.h"
#include "commands/history.h"
#include "commands/trim/divided_piece.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/edits/surface_legacy.h"
#include "geometry/trims/trim_curves.h"
#include "geometry/trims/trim_records.h"
#include "nurbs/build.h"
#include "nurbs/faces/face_edit.h"
#include "nurbs/faces/faces.h"
#include "nurbs/faces/region.h"
#include "nurbs/numbers/tolerances.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_forms.h"
#include "nurbs/surfaces/surface_knots.h"
#include "nurbs/surfaces/surfaces.h"
#include "nurbs/surfaces/uv_domain.h"
#include "nurbs/transform.h"
#include "scene/asks.h"
#include "scene/contents_swap.h"
#include "scene/copies/copies.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/graph.h"
#include "scene/look/render_info.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/undo.h"
#include "shapes/joints/boundary_rows.h"
#include "shapes/regions/face_split.h"
#include "shapes/regions/uv_clip.h"
#include "system/nesting.h"
#include "system/user_messages.h"

namespace {

using Direction = zq_surface::Direction;

const Direction& directionOf(const Dag_node* node, bool v) {
    return nurbs::directionOf(*DAG_get_zq_surface(node), v);
}

std::vector<double> innerLines(const Direction& d, std::span<const double> all) {
    std::vector<double> lines;
    const auto meets = [](double a, double b) { return std::abs(a - b) <= ZQ_tol_knot; };
    for (const double t : all) {
        if (meets(t, d.start()) || meets(t, d.end())) {
            if (d.form == ZQ_FORM_PERIODIC) lines.push_back(d.start());  // a seam is a line like any other
        } else if (t > d.start() && t < d.end()) {
            lines.push_back(t);
        }
    }
    std::ranges::sort(lines);
    const auto same = [](double a, double b) { return b - a <= ZQ_tol_knot; };
    lines.erase(std::unique(lines.begin(), lines.end(), same), lines.end());
    return lines;
}

/// Works on copies that nobody sees yet, so nothing of it needs to be recorded.
class Cutter {
 public:
    explicit Cutter(Dag_node* surface) : m_whole{copy(surface), {}, {}} {
        // Earlier stages would need every cut as well. What is there counts as the first one.
        if (Trim_info* trims = DAG_get_trim_face(m_whole.node)) {
            zq_face* faces = std::exchange(trims->face, nullptr);
            MO_trim_record_clear(trims);
            trims->face = faces;
            trims->currentStage = 0;
        }
    }

    std::vector<NodePiece> cut(std::vector<double> lines[2]) {
        for (const bool v : {false, true}) {
            const Direction& d = directionOf(m_whole.node, v);
            m_isUnit[v] = d.spans == 1 && d.start() == 0 && d.end() == 1;
            m_isCut[v] = !lines[v].empty();
            if (m_isCut[v] && d.form == ZQ_FORM_PERIODIC) {
                nurbs::partIn(*DAG_get_zq_surface(m_whole.node), v, lines[v].front(),
                              lines[v].front() + d.end() - d.start());
                lines[v].erase(lines[v].begin());
            }
            if (m_isCut[v]) bringIntoRange(v);
            m_whole.from[v] = directionOf(m_whole.node, v).start();
            m_whole.to[v] = directionOf(m_whole.node, v).end();
        }
        std::vector<NodePiece> strips, pieces;
        divide(m_whole, false, lines[0], strips);
        for (const NodePiece& strip : strips) divide(strip, true, lines[1], pieces);
        for (const NodePiece& piece : pieces) finish(piece);
        return pieces;
    }

    /// The curve of the surface that one on a piece is a part of.
    MO_Curve_on_Surface* originOf(MO_Curve_on_Surface* curve) const {
        const auto origin = m_origins.find(curve);
        return origin == m_origins.end() ? nullptr : origin->second;
    }

 private:
    Dag_node* copy(Dag_node* from) {
        Dag_node* to = DAG_copy_node(from);
        MO_Curve_on_Surface* its = DAG_get_curves_on_surface(to);
        for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(from); curve && its;
             curve = curve->next) {
            if (MO_cos_is_internal(curve)) continue;  // not copied
            MO_Curve_on_Surface* origin = originOf(curve);
            m_origins[its] = origin ? origin : curve;
            its = its->next;
        }
        return to;
    }

    /// Halves the piece again and again: what lies on it is copied a few times only, however many lines there are.
    void divide(const NodePiece& piece, bool v, std::span<const double> lines,
                std::vector<NodePiece>& pieces) {
        if (lines.empty()) return pieces.push_back(piece);
        const size_t middle = lines.size() / 2;
        splitFaces(piece.node, v, lines[middle]);
        NodePiece below = piece, above = piece;
        above.node = copy(piece.node);
        below.to[v] = above.from[v] = lines[middle];
        if (keepPart(below, v)) divide(below, v, lines.first(middle), pieces);
        if (keepPart(above, v)) divide(above, v, lines.subspan(middle + 1), pieces);
    }

    static void splitFaces(Dag_node* node, bool v, double t) {
        Trim_info* trims = DAG_get_trim_face(node);
        if (!trims) return;
        for (zq_face* face : zq_ring_members(trims->face)) {
            if (MO_face_split_along_line(face, v ? 2 : 1, t) > 0) continue;
            api_error_printf("Cannot split trim region.    Surface will be untrimmed.");
            return MO_face_ring_free(trims);
        }
    }

    /// False when the trims have left nothing there. The node is gone then.
    bool keepPart(const NodePiece& piece, bool v) {
        if (Trim_info* trims = DAG_get_trim_face(piece.node); trims && trims->face) {
            zq_face* faces = std::exchange(trims->face, nullptr);
            zq_empty_ring(faces, [&](zq_face* face) {
                const nurbs::Region region(face);
                const double middle = (region.min()[v] + region.max()[v]) / 2;
                if (middle > piece.from[v] && middle < piece.to[v])
                    MO_face_ring_insert(trims, face);
                else
                    zq_delete(&face);
            });
            if (!trims->face) return DAG_delete_node(piece.node), false;
        }
        zq_surface* surface = DAG_get_zq_surface(piece.node);
        nurbs::partIn(*surface, v, piece.from[v], piece.to[v]);
        zq_set_poleuv(surface);
        clipCurves(piece.node, v, 0);
        return true;
    }

    /// What lies on a closed surface may run on across its seam: it is cut there and moved by whole periods.
    void bringIntoRange(bool v) {
        const nurbs::UvDomain domain(*DAG_get_zq_surface(m_whole.node));
        if (!domain.closes(v)) return;
        if (const Trim_info* trims = DAG_get_trim_face(m_whole.node))
            for (zq_face* face : zq_ring_members(trims->face)) MO_face_detach_periodic(face);
        clipCurves(m_whole.node, v, domain.size(v));
    }

    /// Leaves of each curve what lies in the direction's range, in as many curves as there are parts.
    void clipCurves(Dag_node* node, bool v, double period) {
        Spline_surface* record = DAG_get_spline_surface(node);
        MO_Curve_on_Surface *last = nullptr, *curves = std::exchange(record->curvesOnSurface, nullptr);
        const auto add = [&](MO_Curve_on_Surface* curve) {
            curve->surfaceNode = node;
            VO_ll_append(last ? last : record->curvesOnSurface, curve);
            last = curve;
        };
        for (MO_Curve_on_Surface* curve : VO_ll_items(curves)) {
            VO_ll_remove(curves, curve);
            curve->surfaceNode = nullptr;
            for (const ZqOwned<zq_spline>& part : partsIn(directionOf(node, v), curve->spline, v, period)) {
                MO_Curve_on_Surface* its = MO_cos_copy(curve);
                MO_cos_set_spline(its, part.get());
                m_origins[its] = originOf(curve);
                add(its);
            }
            m_origins.erase(curve);
            MO_cos_free(&curve);
        }
    }

    /// With a period, also those that lie there after some turns.
    static std::vector<ZqOwned<zq_spline>> partsIn(const Direction& d, const zq_spline* curve, bool v,
                                                   double period) {
        std::vector<ZqOwned<zq_spline>> parts;
        zq_mmbox box;
        if (!curve || zq_box_get(curve, &box) != 0) return parts;
        double first = 0, last = 0;
        if (period > 0) {
            first = std::ceil((d.start() - box.max[v]) / period);
            last = std::floor((d.end() - box.min[v]) / period);
        }
        const ZqOwned<zq_surface> strip = stripOf(d, v, box);
        for (double turn = first; turn <= last; ++turn) {
            ZqOwned<zq_spline> moved(zq_copy(curve));
            double step[3] = {};
            step[v] = turn * period;
            if (turn != 0) zq_translate(moved.get(), step);
            if (moved->spans == 0) {  // a point
                const double t = box.min[v] + step[v];
                if (t >= d.start() && t <= d.end()) parts.push_back(std::move(moved));
            } else if (const ZqOwned<zq_curve> inside =
                           MO_clip_uv_curve_to_domain(moved.get(), strip.get())) {
                zq_for_ring(inside->first, [&](const zq_spline* part) { parts.emplace_back(zq_copy(part)); });
            }
        }
        return parts;
    }

    /// As long as the range in one direction, and as wide as anything on it in the other, where nothing is cut.
    static ZqOwned<zq_surface> stripOf(const Direction& d, bool v, const zq_mmbox& box) {
        ZqOwned<zq_surface> strip(zq_bld_srf(3, 1, 1, 1, 1, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
        nurbs::directionOf(*strip, v).knots = {d.start(), d.end()};
        nurbs::directionOf(*strip, !v).knots = {box.min[!v] - 1, box.max[!v] + 1};
        for (const int j : {0, 1})
            for (const int i : {0, 1})
                strip->cv(i, j)[0] = strip->u.knots[i], strip->cv(i, j)[1] = strip->v.knots[j];
        return strip;
    }

    void finish(const NodePiece& piece) {
        Trim_info* trims = DAG_get_trim_face(piece.node);
        const zq_face* face = trims ? trims->face : nullptr;
        const bool isWhole = face && face->next == face && face->outer && face->outer->next == face->outer &&
                             zq_q_bnd_nat(face->outer);
        if (isWhole || !face) {
            if (trims) MO_trim_record_clear(trims);
            for (MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(piece.node); curve;
                 curve = curve->next)
                curve->trimStage = 0;
        }
        MO_record_trim_selectors_from_faces(piece.node);
        DAG_update_trim_info(piece.node);
        for (const bool v : {false, true})
            if (m_isCut[v])
                MO_reparam_surface_node(piece.node, !v, 0, m_isUnit[v] ? 1 : piece.to[v] - piece.from[v]);
    }

    std::unordered_map<MO_Curve_on_Surface*, MO_Curve_on_Surface*> m_origins;
    NodePiece m_whole;
    bool m_isCut[2] = {}, m_isUnit[2] = {};
};

/// The node takes over what a copy holds, which goes.
void passContents(Dag_node* copy, Dag_node* node) {
    const uint32_t type = DAG_get_type(copy);
    void* contents = copy->down;
    {
        const nesting::Silence silence;  // the copy was never in the scene
        const qxHearthBase::Unrecorded unrecorded;
        DAG_put_contents(copy, DAG_GROUP_EMPTY, nullptr);
        DAG_delete_node(copy);
    }
    DAG_swap_contents(node, type, contents);
    if (AR_ObjectInfo* info = DAG_get_render_info(node, false)) sceneAsks.renderInfoBelongsTo(info, node);
}

/// Pieces that are in no scene yet.
void discard(std::span<const NodePiece> pieces) {
    const nesting::Silence silence;
    const qxHearthBase::Unrecorded unrecorded;
    for (const NodePiece& piece : pieces) DAG_delete_node(piece.node);
}

size_t countMultiKnots(const zq_face* face, double tolerance) {
    const MultiKnots lines = MS_multi_knots(*face->surface, tolerance);
    return lines.u.size() + lines.v.size();
}

/// Parts come behind their face in its ring, each on a surface that ends there too. False when that changes nothing.
bool divideAtMultiKnots(zq_face* face, double tolerance) {
    if (!face->surface) return false;
    const MultiKnots lines = MS_multi_knots(*face->surface, tolerance);
    if (lines.u.empty() && lines.v.empty()) return false;
    int count = 1;
    for (const bool v : {false, true})
        for (const double t : v ? lines.v : lines.u) {
            zq_face* part = face;
            for (int left = count; left > 0; --left) {
                const int parts = std::max(MO_face_split_along_line(part, v ? 2 : 1, t), 1);
                count += parts - 1;
                for (int i = 0; i < parts; ++i) part = part->next;
            }
        }
    bool isChanged = count > 1;
    for (zq_face* part = face; count > 0; --count, part = part->next) {
        MO_face_own_surface(part);
        isChanged |= countMultiKnots(part, tolerance) < lines.u.size() + lines.v.size();
    }
    return isChanged;
}

bool divideShellAtMultiKnots(Dag_node* shell, double tolerance) {
    Dag_node* copy = nullptr;
    bool isDivided = false;
    {
        const nesting::Silence silence;
        const qxHearthBase::Unrecorded unrecorded;
        copy = DAG_copy_node(shell);
        for (zq_face* face : zq_ring_members(DAG_get_shell_first_face(copy)))
            isDivided |= divideAtMultiKnots(face, tolerance);
        if (isDivided)
            ZQI_updateNull3dBoundaries(DAG_get_shell_first_face(copy));
        else
            DAG_delete_node(copy);
    }
    if (!isDivided) return false;
    MO_cmd_delete_history_of(shell, true);
    passContents(copy, shell);
    return true;
}

}  // namespace

bool MO_detach_at_multi_knots(Dag_node* node, double tolerance) {
    if (DAG_get_zq_shell(node)) return divideShellAtMultiKnots(node, tolerance);
    const zq_surface* surface = DAG_get_zq_surface(node);
    if (!nurbs::isSound(surface)) return false;
    const MultiKnots lines = MS_multi_knots(*surface, tolerance);
    return MO_detach_surface_at_knots(node, lines.u, lines.v);
}

bool MO_detach_surface_at_knots(Dag_node* surface, std::span<const double> u, std::span<const double> v,
                                std::vector<Dag_node*>* newNodes) {
    if (!nurbs::isSound(DAG_get_zq_surface(surface))) return false;
    std::vector<double> lines[2] = {innerLines(directionOf(surface, false), u),
                                    innerLines(directionOf(surface, true), v)};
    if (lines[0].empty() && lines[1].empty()) return false;
    const nesting::Postponed messages;
    MO_cmd_delete_history_of(surface, true);
    MO_leave_pieces(surface);

    std::optional<Cutter> cutter;
    std::vector<NodePiece> pieces;
    {
        const nesting::Silence silence;
        const qxHearthBase::Unrecorded unrecorded;
        cutter.emplace(surface);
        pieces = cutter->cut(lines);
    }
    if (pieces.empty()) return false;
    const qxHearthBase::RecordsStay stay;
    const SurfaceLegacy passOn = MO_legacy_of_surface(surface);
    passContents(std::exchange(pieces[0].node, surface), surface);
    if (DAG_is_deleted(surface)) {  // by a program that has heard of that
        discard(std::span(pieces).subspan(1));
        return false;
    }
    for (size_t i = 1; i < pieces.size(); ++i) {
        DAG_record_new_branch({pieces[i].node});
        DAG_insert_beside(pieces[i - 1].node, pieces[i].node);
        if (newNodes) newNodes->push_back(pieces[i].node);
    }
    passOn(pieces, [&](MO_Curve_on_Surface* curve) { return cutter->originOf(curve); });
    return true;
}
