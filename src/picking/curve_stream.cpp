/*
 * Turns nodes and picked items into a stream of world-space curves for a sink, which also receives
 * the style, the current node and the begin and end of groups. A walk over a tree sends every node
 * it doesn't prune, and `sendNode` chooses by type between the curve itself, curves on the
 * surface, face boundaries and parameter lines. The style is shared state in m_style:
 * `setBoundary` passes it on, and the senders leave it switched to non-boundary for whatever
 * follows.
 */
#include "picking/curve_stream.h"

#include <cmath>
#include <utility>
#include <vector>

#include "construction/contacts/contact.h"
#include "geometry/world_copies.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/rings.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/layers/layers.h"
#include "scene/look/display_modes.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"
#include "scene/shapes/waiting_curves.h"
#include "scene/walks/walkers.h"
#include "shapes/regions/uv_clip.h"

namespace {

// Goes by what can be picked: an unselectable or templated node, or one on an unpickable layer, is
// left out.
bool canBeSeen(const Dag_node* node) {
    return !DU_is_unselectable(node) && !DAG_get_templated(node) && !LY_node_layer_unpickable(node);
}

// Callers take null to mean that there are no faces to clip against.
zq_face* facesOf(const Dag_node* node) {
    return DAG_get_type(node) == DAG_SHELL ? DAG_get_shell_first_face(node) : DAG_get_first_trim_region(node);
}

// The sink takes ownership of its curves, so the contact's curve is copied. No curve gives an
// empty owner, which callers test.
ZqOwned<zq_spline> curveOf(const MoContact& contact) {
    const zq_spline* curve = contact.xyzCurve(true);
    return ZqOwned<zq_spline>(curve ? zq_copy(curve) : nullptr);
}

struct Line {
    double at;
    bool isEdge;
};
/// In one direction: edges, edit points where the node shows these lines, and more between them.
std::vector<Line> linesOf(const zq_surface::Direction& across, bool showsLines, int between) {
    std::vector<Line> lines;
    for (int span = 0; span <= across.spans; ++span) {
        // The first span starts at index degree - 1. For degree 3, two spans and knots 0 0 0 1 2 2
        // 2, this reads 0, 1 and 2.
        const double at = across.knots[across.degree - 1 + span];
        const bool isEdge = span == 0 || span == across.spans;
        // A repeated knot adds nothing if a line is already there.
        if (!lines.empty() && at <= lines.back().at) continue;
        // Needs a line to start from, so the first edge gets none before it. With one line
        // between, the example yields 0, 0.5, 1, 1.5 and 2 if edit points are shown.
        for (int k = 1; k <= between && !lines.empty(); ++k)
            lines.push_back(
                {std::lerp(across.knots[across.degree - 2 + span], at, k / (between + 1.)), false});
        // Edges come even if the node hides its lines, because they outline an untrimmed surface.
        if (isEdge || showsLines) lines.push_back({at, isEdge});
    }
    return lines;
}

}  // namespace

// Sends the whole style, so a colour that `sendNode` has put into m_style reaches the sink with
// the next call.
void CurveStream::setBoundary(bool isBoundary) {
    m_style.isBoundary = isBoundary;
    m_sink.style(m_style);
}

void CurveStream::sendCurvesOnSurface(const DagNodeInstance& surface) {
    setBoundary(false);
    for (MO_Curve_on_Surface* cos = DAG_get_curves_on_surface(surface.node()); cos; cos = cos->next)
        if (!MO_cos_is_hidden(cos) && !DAG_is_curve_waiting(cos))
            if (auto curve = curveOf(MoContact(surface, cos))) m_sink.curve(std::move(curve));
}

void CurveStream::sendFaces(const DagNodeInstance& node) {
    zq_face* const faces = facesOf(node.node());
    if (!faces) return;
    setBoundary(true);
    zq_for_ring(faces, [&](zq_face* face) {
        zq_for_face_edges(face, [&](zq_tedge* edge) {
            if (auto curve = curveOf(MoContact(node, edge))) m_sink.curve(std::move(curve));
        });
    });
    // `sendLines` relies on this: for a surface with faces it sends its pieces without setting the
    // style.
    setBoundary(false);
}

void CurveStream::sendLines(const DagNodeInstance& node, const CurveStreamOptions& options) {
    const zq_surface* surface = DAG_get_zq_surface(node.node());
    if (!surface) return;
    const zq_face* const faces = facesOf(node.node());
    // A precision of 5 gives three lines between neighbouring knots, and 2 or less gives none.
    const int precision = DAG_get_patch_precision(node.node()),
              between = options.withMoreLines && precision > 2 ? precision - 2 : 0;
    for (const bool constantV : {false, true}) {
        // A line of constant v is placed along v and runs along u, so the two directions swap
        // roles.
        const auto& across = constantV ? surface->v : surface->u;
        const auto& along = constantV ? surface->u : surface->v;
        const bool showsLines =
            constantV ? DAG_get_disp_draw_iso_v(node.node()) : DAG_get_disp_draw_iso_u(node.node());
        for (const Line& line : linesOf(across, showsLines, between)) {
            ZqOwned<zq_spline> curve =
                MO_copy_world_parameter_line(node.node(), constantV, line.at, node.path());
            if (!curve) continue;
            if (!faces) {
                // Tells the sink only when the style changes, not for every line.
                if (line.isEdge != m_style.isBoundary) setBoundary(line.isEdge);
                m_sink.curve(std::move(curve));
                continue;
            }
            if (line.isEdge) continue;  // the faces' boundaries are there already
            const ZqOwned<zq_spline> uv(zq_bld_bs_kn(2, nullptr, nullptr, 0, 1, 1, 0, ZQ_FORM_OPEN, 1));
            // The straight uv line gets the parameters of the direction it runs in, so the
            // stretches found on it can trim the world curve directly.
            uv->knots = {along.start(), along.end()};
            // The bool serves as an index, 0 for u and 1 for v. A line at v = 0.5 with u from 0 to
            // 2 runs from (0, 0.5) to (2, 0.5).
            for (const int end : {0, 1})
                uv->cv(end)[constantV] = line.at, uv->cv(end)[!constantV] = end ? along.end() : along.start();
            zq_for_ring(faces, [&](const zq_face* face) {
                // One line can give several pieces in a face, for example on both sides of a hole.
                for (const CurveStretch& part : MO_uv_stretches_in_face(uv.get(), face))
                    if (zq_spline* piece = zq_bs_trim(part.from, part.to, curve.get()))
                        m_sink.curve(ZqOwned<zq_spline>(piece));
            });
        }
    }
    // The last line of an untrimmed surface is normally an edge, which would leave the boundary
    // style on for the next sender.
    if (m_style.isBoundary) setBoundary(false);
}

void CurveStream::sendNode(const DagNodeInstance& node, const CurveStreamOptions& options) {
    m_sink.node(node.node());
    // Scales bytes to 0..1, so 51 becomes 0.2. The sink hears of it with the next style.
    if (const LayerColour* colour = LY_custom_color(LY_node_layer_number(node.node())))
        m_style.red = (*colour)[0] / 255.F, m_style.green = (*colour)[1] / 255.F,
        m_style.blue = (*colour)[2] / 255.F;
    switch (DAG_get_type(node.node())) {
        case DAG_CURVE:
            // A curve gets a group of its own, which is closed even if no world copy could be
            // made.
            m_sink.begin();
            m_sink.node(node.node());
            setBoundary(false);
            if (ZqOwned<zq_spline> curve = MO_copy_world_spline(node.node(), node.path()))
                m_sink.curve(std::move(curve));
            return m_sink.end();
        case DAG_SURFACE:
        case DAG_SURFACE_WITH_CURVES:
        case DAG_SURFACE_TRIMMED:
            if (options.withCurvesOnSurface) sendCurvesOnSurface(node);
            sendFaces(node);
            return sendLines(node, options);
        case DAG_SHELL:
            // A shell has no parameter lines here, just the boundaries of its faces.
            return sendFaces(node);
        default:
            return;
    }
}

void CurveStream::send(Dag_node* top, const CurveStreamOptions& options) {
    DagWalker walker;
    qxRTB::SignalClient client;
    // The groups follow the walk: one opens when the walker enters a level and closes when it
    // leaves.
    walker.entered.connect(&client, [this] { m_sink.begin(); });
    walker.left.connect(&client, [this] { m_sink.end(); });
    for (walker.start(top, options.withSiblings); walker.notAtEnd(); walker.next())
        if (options.onlyVisible && !canBeSeen(walker.current()))
            walker.prune();
        else
            sendNode(walker.currentInstance(), options);
}

void CurveStream::send(const Pick_item* items) {
    for (const Pick_item* item = items; item; item = item->next) {
        const int kind = item->kind();
        // Whole nodes go through the tree walk with default options.
        if (kind == ITEM_NODE || kind < ITEM_CURVE_EDIT_POINT) {
            send(item->dagNode(), CurveStreamOptions());
            continue;
        }
        const MoContact contact(*item);
        if (kind == ITEM_WIRE || kind & ITEM_ISO_KINDS) {  // one alone belongs to no group
            setBoundary(false);
            if (auto curve = curveOf(contact)) m_sink.curve(std::move(curve));
            continue;
        }
        m_sink.begin();
        m_sink.node(item->dagNode());
        // Default options apply here too, whatever the caller used for other nodes.
        if (kind == ITEM_TRIM_EDGE) {  // stands for its faces
            sendFaces(contact.instance());
            sendLines(contact.instance(), CurveStreamOptions());
        } else {
            setBoundary(false);
            if (auto curve = curveOf(contact)) m_sink.curve(std::move(curve));
        }
        m_sink.end();
    }
}
