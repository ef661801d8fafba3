// Commands of random programs: they make shapes of others, draw on them or change them, and follow them from then on.
#include <array>

#include "api/core/friend.h"
#include "commands/construction/arrays.h"
#include "commands/construction/curve_blend.h"
#include "commands/construction/curve_fillet.h"
#include "commands/deform/deform.h"
#include "commands/fillets/draft.h"
#include "commands/surfaces/cross_sections.h"
#include "commands/surfaces/extrude.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/project.h"
#include "commands/surfaces/rebuild_curve.h"
#include "commands/surfaces/revolve.h"
#include "commands/surfaces/skin.h"
#include "program.h"
#include "scene/shapes/geometry.h"
#include "vorel/VoCurveNode.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoUndo.h"

namespace {

/// Null where there is none, or it holds nothing.
Dag_node* anyCurveNode(Program& p) {
    // A curve node can stand without a spline; such a node counts as none here, so make() gives up
    // instead of building on it.
    Dag_node* const node = VoFriend::getDagNode(p.any(&VoObject::asCurveNodePtr));
    return DAG_get_zq_spline(node) ? node : nullptr;
}
Dag_node* anySurfaceNode(Program& p) {
    Dag_node* const node = VoFriend::getDagNode(p.any(&VoObject::asSurfaceNodePtr));
    return DAG_get_zq_surface(node) ? node : nullptr;
}

/// A curve, or the edge of a surface.
MoContact on(Dag_node* node) {
    // Only a surface node yields a surface here. It is touched along the edge where v has its
    // start value; a curve is touched as a whole, with no place given.
    const zq_surface* surface = DAG_get_zq_surface(node);
    return surface ? MoContact(DagNodeInstance(node), MO_CmdContact::AtV, surface->v.start())
                   : MoContact(DagNodeInstance(node));
}

// The kind is drawn first and there is no second try: if the draw says curve and there is none,
// the result is null even when surfaces exist.
constexpr auto anyShapeNode = [](Program& p) { return p.below(2) ? anyCurveNode(p) : anySurfaceNode(p); };

/// A command of different nodes, `fill(command, nodes)`. Where there aren't enough nothing happens.
template <class Kind, auto... inputs>
void make(Program& p, auto fill) {
    // Opened before the inputs are picked and alive until the function returns, so it spans
    // install() too.
    const VoUndoStep step("made");
    // A braced list is evaluated from left to right, so the inputs draw from the program in the
    // order they are named, which keeps a run repeatable.
    const std::array<Dag_node*, sizeof...(inputs)> nodes = {inputs(p)...};
    // Looks for each node among those before it. With {A, A}, the search at i = 1 stops at the
    // first place, which isn't begin + 1, so nothing is made; with {A, B} it runs to the end of
    // the range and the loop goes on.
    for (size_t i = 0; i < nodes.size(); ++i)
        if (!nodes[i] || std::find(nodes.begin(), nodes.begin() + i, nodes[i]) != nodes.begin() + i) return;
    // The command is filled while still owned here, then handed over whole; nothing may use it
    // after the move.
    auto made = std::make_unique<Kind>();
    fill(*made, nodes);
    install(std::move(made));
}

}  // namespace

const std::vector<Program::Action> Program::builtEdits = {
    [](Program& p) {
        make<Offset, anyCurveNode>(
            p, [](Offset& made, auto nodes) { made.curves = {on(nodes[0])}, made.distance = 0.3; });
    },
    [](Program& p) {
        make<CrossSections, anySurfaceNode>(p, [](CrossSections& made, auto nodes) {
            made.nodes = {DagNodeInstance(nodes[0])}, made.rows = {{2, -3, 3, 1.5}};
        });
    },
    [](Program& p) {
        make<GridArray, anyShapeNode>(
            p, [](GridArray& made, auto nodes) { made.sources = {nodes[0]}, made.count[0] = 2; });
    },
    [](Program& p) {
        // This one captures the program because it draws while filling. That happens after the
        // curve is found, so without a curve no number is used up. The pieces come to 1, 2 or 3.
        make<Revolve, anyCurveNode>(p, [&](Revolve& made, auto nodes) {
            made.profiles.emplace_back(on(nodes[0]));
            made.pieces = 1 + static_cast<int>(p.below(3)), made.point[0] = 30;
        });
    },
    [](Program& p) {
        // The kinds are drawn apart, so a skin may run between two curves, two surface edges or
        // one of each. Sections keep the order of the draws.
        make<Skin, anyShapeNode, anyShapeNode>(p, [](Skin& made, auto nodes) {
            for (Dag_node* node : nodes) made.sections.emplace_back(on(node));
        });
    },
    [](Program& p) {
        // The order of the inputs matters: the first curve drawn is the path and the second the
        // shape moved along it.
        make<Extrude, anyCurveNode, anyCurveNode>(p, [](Extrude& made, auto nodes) {
            made.path = on(nodes[0]), made.shape = on(nodes[1]), made.form = ExtrudeForm::Flat;
        });
    },
    [](Program& p) {
        make<Draft, anyShapeNode>(p, [](Draft& made, auto nodes) {
            made.curves.emplace_back(on(nodes[0])), made.angle.add(0, 10), made.height.add(0, 5);
        });
    },
    [](Program& p) {
        make<CurveBlend, anyShapeNode, anyShapeNode>(
            p, [](CurveBlend& made, auto nodes) { made.first = on(nodes[0]), made.second = on(nodes[1]); });
    },

    // ---- On surfaces
    [](Program& p) {
        make<Project, anySurfaceNode, anyCurveNode>(
            p, [](Project& made, auto nodes) { made.surface = nodes[0], made.curves = {on(nodes[1])}; });
    },
    [](Program& p) {
        // make() turns down a node drawn twice, so a surface isn't intersected with itself.
        make<Intersect, anySurfaceNode, anySurfaceNode>(p, [](Intersect& made, auto nodes) {
            made.first = nodes[0], made.target = nodes[1], made.isOnBoth = true;
        });
    },

    // ---- In place
    [](Program& p) {
        make<CurveFillet, anyCurveNode, anyCurveNode>(p, [](CurveFillet& made, auto nodes) {
            made.first = on(nodes[0]), made.second = on(nodes[1]), made.trim = CurveFillet::Trim::InPlace;
        });
    },
    [](Program& p) {
        // An open cubic of four spans has 4 + 3 = 7 control points, whatever number the curve had
        // before.
        make<RebuildCurve, anyCurveNode>(p, [](RebuildCurve& made, auto nodes) {
            made.curve = on(nodes[0]), made.way = CurveRebuildWay::Uniform;
            made.spans = 4, made.degree = 3;
        });
    },
    [](Program& p) {
        make<Deform, anyShapeNode>(p, [](Deform& made, auto nodes) {
            made.targets.emplace_back(DagNodeInstance(nodes[0]));
            // The lattice has to exist before lattices[0] is set up below.
            made.rig = DeformRig::Lattice, made.lattices.resize(1);
            // From a corner at -50 with sides of 100, the box reaches from -50 to 50 along each
            // axis, around the origin.
            made.lattices[0].place.setFrame({-50, -50, -50}, {100, 0, 0}, {0, 100, 0}, {0, 0, 100});
            // All 64 moves are equal, 7 along z.
            made.lattices[0].moves.assign(64, {0, 0, 7});
        });
    },
};
