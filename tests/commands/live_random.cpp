// Random edits around live commands: undo and redo bring back every state, to the last bit.
#include <random>
#include <sstream>

#include "application/change.h"
#include "base/undo.h"
#include "commands/construction/arrays.h"
#include "commands/construction/curve_offset_tool.h"
#include "commands/construction/profile.h"
#include "commands/construction/skin_tool.h"
#include "commands/construction/surface_offset_tool.h"
#include "commands/editors/align.h"
#include "commands/editors/align_pair.h"
#include "commands/editors/feature_modifier.h"
#include "commands/editors/fit_curves.h"
#include "commands/editors/object_symmetric.h"
#include "commands/editors/shape_editor.h"
#include "commands/surfaces/accelerated_surface.h"
#include "commands/surfaces/boundary.h"
#include "commands/surfaces/combine_curves.h"
#include "commands/surfaces/cross_sections.h"
#include "commands/surfaces/map_curves.h"
#include "commands/surfaces/meeting_points.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/rebuild_curve.h"
#include "commands/surfaces/rebuild_surface.h"
#include "commands/surfaces/set_face.h"
#include "commands/surfaces/surface_lines.h"
#include "commands/trim/curve_trim.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/flags.h"
#include "scene/shapes/surface_curves.h"
#include "scene/walks/walkers.h"
#include "with_commands.h"

using namespace scene_test;

namespace {

constexpr int kWithEditors = 1000;  ///< seeds from here on

class RandomLiveCommands : public WithCommands, public testing::WithParamInterface<int> {
 protected:
    // Every random choice in a test comes from this one generator, so a seed that fails replays
    // the same edits. An additional draw anywhere changes what the later draws give.
    std::mt19937 m_random{static_cast<unsigned>(GetParam())};
    // From 0 to count - 1; count must be positive, because the remainder by zero is undefined.
    int below(int count) { return int(m_random() % unsigned(count)); }

    static std::vector<Dag_node*> nodes() {
        std::vector<Dag_node*> all;
        // The world itself is left out, so that editOnce() can't pick it to delete or move. Nodes
        // come in the order of the walk, which state() and the random picks both depend on.
        for (DagWalker walk(VO_getWorld(), true); walk.notAtEnd(); walk.next())
            if (walk.current() != VO_getWorld()) all.push_back(walk.current());
        return all;
    }
    static std::string state() {
        std::ostringstream out;
        // 17 significant digits tell any two different finite doubles apart, so equal texts mean
        // equal numbers down to the last bit.
        out.precision(17);
        out << dumpScene();
        const auto write = [&](const std::vector<double>& values) {
            for (const double value : values) out << value << ' ';
            out << '\n';
        };
        for (const Dag_node* node : nodes()) {
            out << node->name << '\n';
            if (const zq_spline* curve = DAG_get_zq_spline(node)) write(curve->knots), write(curve->cvs);
            if (const zq_surface* surface = DAG_get_zq_surface(node)) write(surface->cvs);
            for (const auto* curve = DAG_get_curves_on_surface(node); curve; curve = curve->next)
                write(curve->spline->cvs);
        }
        return out.str();
    }
    Dag_node* surface(zq_surface* shape, const char* name) {
        Dag_node* node = DAG_new_surface_node(shape, name);
        DAG_insert_beside(VO_getWorld(), node);
        return node;
    }
    template <class Kind, class Set>
    void make(Set set) {
        // The command is filled by set before it is installed, and run only once it is. One that
        // can't be installed is freed again, and the step goes on without it.
        auto made = std::make_unique<Kind>();
        set(*made);
        MO_Command* command = MO_cmd_add(Kind::kNumber, std::move(made));
        if (MO_cmd_install(command))
            MO_cmd_execute(command);
        else
            MO_cmd_free(&command);
    }
    Dag_node* curve() {
        // Results of earlier commands are among the candidates, so that commands can come to
        // depend on one another. Without a curve the answer is null and no random number is used
        // up.
        std::vector<Dag_node*> all = nodes();
        std::erase_if(all, [](Dag_node* node) { return !DAG_get_zq_spline(node); });
        return all.empty() ? nullptr : all[m_random() % all.size()];
    }
    Dag_node* face() {
        std::vector<Dag_node*> all = nodes();
        std::erase_if(all, [](Dag_node* node) { return !DAG_get_zq_surface(node); });
        return all.empty() ? nullptr : all[m_random() % all.size()];
    }

    void begin() {
        const double corners[][3] = {{0, 0, 0}, {10, 0, 0}, {0, 10, 0}}, centre[] = {5, 5, 0};
        surface(zq_srf_pln(corners[0], corners[1], corners[2]), "sheet");
        surface(zq_srf_sph(centre, 4), "ball");
        // These four lie on the sheet's edges and close a square, though not head to tail: two
        // start at (0, 0, 0) and two at (10, 10, 0).
        line({{{0, 0, 0}}, {{10, 0, 0}}}), line({{{10, 10, 0}}, {{10, 0, 0}}});
        line({{{10, 10, 0}}, {{0, 10, 0}}}), line({{{0, 0, 0}}, {{0, 10, 0}}});
        line({{{2, 0, -4}}, {{4, 5, 0}}, {{3, 9, 6}}}), line({{{0, 8, -1}}, {{10, 2, 1}}});
    }
    void makeCommand() {
        // Drawn independently, so a and b may be the same node. Once a is found b can't be null,
        // as both come from the same scene; hence only a and on are checked. The local on hides
        // the function of that name, which is why the lambdas write this->on.
        Dag_node *const a = curve(), *const b = curve(), *const on = face();
        if (!a || !on) return;
        // below(2) is evaluated only for seeds from kWithEditors on, so lower seeds keep their
        // sequence of draws. For the others about half the commands come from makeEditor().
        if (GetParam() >= kWithEditors && below(2)) return makeEditor(a, b, on);
        // Draws 0 to 16, and default stands for 16. A new case needs a larger bound here, and that
        // changes what existing seeds do.
        switch (below(17)) {
            case 0:
                return make<RebuildCurve>(
                    [&](auto& made) { made.curve = this->on(a), made.spans = 3, made.degree = 3; });
            case 1:
                return make<RebuildSurface>([&](auto& made) { made.surface = on, made.spansU = 4; });
            case 2:
                return make<Offset>([&](auto& made) {
                    made.curves = {this->on(a), this->on(b)}, made.surfaces = {on}, made.distance = 0.3;
                });
            case 3:
                return make<SetFace>([&](auto& made) {
                    for (Dag_node* node : nodes())
                        if (DAG_get_zq_spline(node) && made.curves.size() < 4)
                            made.curves.emplace_back(this->on(node));
                });
            case 4:
                return make<Boundary>([&](auto& made) {
                    for (Dag_node* node : nodes())
                        if (DAG_get_zq_spline(node) && made.curves.size() < 4)
                            made.curves.emplace_back(this->on(node));
                });
            case 5:
                return make<SurfaceLines>([&](auto& made) { made.surfaces = {on}, made.point = {0, 0, 1}; });
            case 6:
                return make<CrossSections>([&](auto& made) {
                    made.nodes = {DagNodeInstance(on)}, made.rows = {{2, -3, 3, 1 + below(3) * 0.5}};
                });
            case 7:
                return make<MapCurves>([&](auto& made) {
                    made.curves = {this->on(a)}, made.surface = on, made.maxU = made.maxV = 12;
                });
            case 8:
                return make<CombineCurves>(
                    [&](auto& made) { made.first = this->on(a), made.second = this->on(b); });
            case 9:
                return make<CurveTrim>([&](auto& made) {
                    made.curves = {a, b}, made.cutters = {on};
                    made.dividesCurves = made.curvesCutEachOther = true;
                });
            case 10:
                return make<MeetingPoints>(
                    [&](auto& made) { made.curve = a, made.other.emplace(b), made.onBoth = true; });
            case 11:
                return make<ShapeEditor>([&](auto& made) {
                    made.node.emplace(a);
                    const zq_spline& its = *DAG_get_zq_spline(a);
                    // Two fifths of the way through the curve's own range, so the point lies
                    // inside it whatever the parameters are: 0.4 for 0 to 1, 2.8 for 2 to 4.
                    made.addPoint(std::lerp(its.start(), its.end(), 0.4)).position = {double(below(5)), 1, 2};
                });
            case 12:
                return make<SurfaceOffsetTool>([&](auto& made) {
                    made.surfaces = {DagNodeInstance(on)};
                    // The second surface is left out when chance picks the same one again, so the
                    // list holds no duplicate. face() isn't null here, since on was found.
                    if (Dag_node* const other = face(); other != on)
                        made.surfaces.push_back(DagNodeInstance(other));
                    made.distance = 0.5 * (1 + below(3)), made.bothSides = below(2),
                    made.makesWalls = below(2);
                });
            case 13:
                return make<SkinTool>([&](auto& made) {
                    made.sections = {this->on(a), this->on(b), this->on(curve())};
                });
            case 14:
                return make<Profile>([&](auto& made) {
                    made.profiles = {this->on(a)}, made.rail = {this->on(b)},
                    made.second = {this->on(curve())};
                    made.mode = below(2) ? ProfileMode::Free : ProfileMode::GrownToCurve;
                });
            case 15:
                return make<CurveOffsetTool>([&](auto& made) {
                    made.chains = {this->on(a), this->on(b)}, made.bothSides = below(2);
                });
            default:
                return make<FeatureModifier>([&](auto& made) {
                    made.entities = {DagNodeInstance(on)}, made.tolerance = 0.05;
                    made.references = {DagNodeInstance(a)}, made.replacements = {DagNodeInstance(b)};
                });
        }
    }
    /// Those that keep shapes to others, and arrays.
    void makeEditor(Dag_node* a, Dag_node* b, Dag_node* on) {
        const auto edgeOf = [](Dag_node* node) {
            // Contact at the end of the surface's v range. The node must have a surface; the
            // callers pass only what face() found.
            return MoContact(DagNodeInstance(node), MO_CmdContact::AtV, DAG_get_zq_surface(node)->v.end());
        };
        switch (below(8)) {
            case 0:
                return make<Align>([&](auto& made) {
                    made.setSlave(DagNodeInstance(a), below(2)), made.setMasters(0, {this->on(b)});
                    made.sides[0].order = JointOrder(below(3));
                });
            case 1:
                return make<Align>([&](auto& made) {
                    Dag_node* const other = face();
                    made.setSlave(DagNodeInstance(on), 2 * below(2)), made.setMasters(0, {edgeOf(other)});
                    if (below(3) == 0) made.setDirection(0, AlignSide::Way::Projected, {});
                    made.sides[0].order = JointOrder(below(2)), made.structure.isFixed = below(2);
                });
            case 2:
                return make<AlignPair>([&](auto& made) {
                    made.first = this->on(a), made.second = this->on(b);
                    made.position = 1 + below(3), made.partners[0].tangents = {2, 2};
                });
            case 3:
                return make<ObjectSymmetric>([&](auto& made) {
                    made.node = DagNodeInstance(below(2) ? a : on);
                    made.origin = {5, 0, 0}, made.normal = {1, 0, 0};
                });
            case 4:
                return make<FitCurves>([&](auto& made) { made.reference = this->on(a), made.split(0.4); });
            case 5:
                return make<GridArray>([&](auto& made) {
                    made.sources = {a, on}, made.count[0] = 2 + below(2);
                });
            case 6:
                return make<PathArray>([&](auto& made) {
                    made.sources = {on}, made.path = {this->on(a), this->on(b)};
                    made.isByCount = true, made.PathStretch::count = 3;
                });
            default:
                return make<AcceleratedSurface>([&](auto& made) {
                    made.contacts = {edgeOf(on)}, made.length = 1, made.setback = below(2);
                    made.trim = EndTrim(below(3));
                });
        }
    }
    void editOnce() {
        // Must not be empty, or the remainder below would divide by zero; the tests insert an
        // anchor before each call. The node is drawn even where a command is made instead, so this
        // draw comes first in each step.
        const std::vector<Dag_node*> all = nodes();
        Dag_node* node = all[m_random() % all.size()];
        switch (below(6)) {
            case 0:
            case 1:
                return makeCommand();
            case 2:
                if (all.size() > 8) DAG_delete_node(node);
                return;
            default:
                DagTransform transform = DAG_transform_get(node);
                // Sets one coordinate to 0 to 3.5 in steps of a half instead of adding to it, so
                // nodes don't drift further away however many steps there are.
                transform.translation[below(3)] = below(8) * 0.5;
                DAG_transform_set(node, transform);
                MSG_send_dag_modified(node);
        }
    }
};

TEST_P(RandomLiveCommands, ComeBackWithUndoAndRedo) {
    begin();
    // states[0] is the scene before any edit and states[i] the one after step i, 13 in all.
    std::vector<std::string> states{state()};
    for (int step = 0; step < 12; ++step) {
        // Anchor, edit and update go into one group, so that a single undo() takes back a whole
        // step with the results it changed. The anchor counts where editOnce() does nothing: the
        // loops below expect one group for each step.
        edit([&] {
            DAG_insert_below(VO_getWorld(), DAG_new_node("anchor"));  // no group is empty
            editOnce();
            MSG_send_update();
        });
        states.push_back(state());
    }
    // The second round undoes what has been redone, so a redo must also leave everything ready for
    // the next undo.
    for (int round = 0; round < 2; ++round) {
        // i is lowered before the body runs: with 13 states the first undo is compared with
        // states[11], the last with states[0].
        for (size_t i = states.size() - 1; i-- > 0;) {
            undo();
            MSG_send_update();
            ASSERT_EQ(state(), states[i]) << "undo to " << i;
        }
        for (size_t i = 1; i < states.size(); ++i) {
            redo();
            MSG_send_update();
            ASSERT_EQ(state(), states[i]) << "redo to " << i;
        }
    }
}
/// Whatever an animation does to the results between the steps.
TEST_P(RandomLiveCommands, KeepTheirStepsWhilePlaying) {
    begin();
    // Counted before the first step, because undoing the eight steps has to bring back exactly
    // this number.
    const size_t atFirst = nodes().size();
    constexpr int kSteps = 8;
    for (int step = 0; step < kSteps; ++step) {
        edit([&] {
            DAG_insert_below(VO_getWorld(), DAG_new_node("anchor"));
            editOnce();
            MSG_send_update();
        });
        // These moves are made outside edit(), between the recorded steps, and the loops further
        // down still expect just kSteps undos and redos.
        for (int frame = 0; frame < 6; ++frame) {
            const std::vector<Dag_node*> all = nodes();
            Dag_node* node = all[m_random() % all.size()];
            const DagTransform before = DAG_transform_get(node);
            DagTransform transform = before;
            transform.translation[below(3)] += below(9) - 4;
            // Moves the node and then puts it back, so a frame ends with the transform it began
            // with unless the node is gone. The check comes before both, as the update after the
            // first move can delete the node.
            for (const DagTransform& at : {transform, before}) {
                if (DAG_is_deleted(node)) continue;  // it was a result that isn't made there
                DAG_transform_set(node, at);
                MSG_send_dag_modified(node);
                MSG_send_update();
            }
        }
    }
    for (int round = 0; round < 2; ++round) {
        for (int i = 0; i < kSteps; ++i) {
            ASSERT_TRUE(qxUndo::getInstalledManager()->undo()) << i;
            MSG_send_update();
        }
        // Only the number of nodes is compared here, not state() as in the test above.
        ASSERT_EQ(nodes().size(), atFirst) << "nothing stays behind";
        for (int i = 0; i < kSteps; ++i) {
            ASSERT_TRUE(qxUndo::getInstalledManager()->redo()) << i;
            MSG_send_update();
        }
    }
}
// The end is excluded: seeds 0 to 29, which never reach makeEditor(). Both tests above run for
// each seed.
INSTANTIATE_TEST_SUITE_P(Seeds, RandomLiveCommands, testing::Range(0, 30));
/// Results that wait for a later undo, those that leave their group meanwhile, and inputs that are changed in place.
INSTANTIATE_TEST_SUITE_P(MadeWhilePlaying, RandomLiveCommands,
                         testing::Values(101, 230, 298, 377, 420, 1028));
// Seeds 1000 to 1027; 1028 is already in the list above.
INSTANTIATE_TEST_SUITE_P(SeedsWithEditors, RandomLiveCommands,
                         testing::Range(kWithEditors, kWithEditors + 28));

}  // namespace
