// Results that go for a while come back with all that users have said of them.
#include <set>

#include "application/change.h"
#include "commands/construction/arrays.h"
#include "commands/construction/curve_offset_tool.h"
#include "commands/construction/surface_offset_tool.h"
#include "commands/fillets/flange.h"
#include "commands/fillets/surface_fillet.h"
#include "commands/history.h"
#include "commands/surfaces/cross_sections.h"
#include "commands/surfaces/curve_network.h"
#include "commands/surfaces/project.h"
#include "edited_inputs.h"
#include "geometry/edits/parameter_edits.h"
#include "geometry/world_copies.h"
#include "nurbs/boxes.h"
#include "nurbs/evaluate/places.h"
#include "scene/described/attribute_edits.h"
#include "scene/flags.h"
#include "scene/hanging/metadata.h"
#include "scene/layers/assignment.h"
#include "scene/layers/layers.h"
#include "scene/look/colour.h"
#include "scene/look/render_info.h"
#include "scene/sets/sets.h"
#include "shading/assignment.h"
#include "shading/render_info.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"
#include "with_bodies.h"

using namespace scene_test;
using qxLinear::Point;

namespace {

// One command and a way to make some of its results vanish and return. The functions are plain
// pointers, so they can't hold nodes; what they need later is found by name or through the
// command.
struct Case {
    const char* name;
    // The number in the command's row, by which command() finds it. Cases share a scene only if
    // their kinds differ.
    int kind;
    void (*make)();
    /// Takes some of the results away, or all of them, and gives them back.
    void (*set)(BaseCommand& its, bool areThere);
    // Must be exact, as the number of results left is compared with the total less this.
    int count = 0;  ///< results that go
};

// Cases are made, dressed as a user might do it, and then switched with set(). looks() writes down
// what can be seen of the results, so a comparison of two sets of strings tells whether anything
// was lost on the way.
struct FormerResultsOf : WithBodies {
    static const Case kCases[];

    // Panels with successive numbers adjoin in x, each 20 wide, and reach from y = -20 to 20. With
    // z and rise they can go up and down and still meet, as in the FilletSrf case.
    static Dag_node* panel(int number, double z = 0, double rise = 0) {
        return sheet({20. * number, -20, z}, {20, 0, rise}, {0, 40, 0});
    }
    // Changes an input instead of the command, so the command has to learn of it by the message. A
    // shift of 300 takes the curve clear of the others, which are 80 long.
    static void moveAside(bool isThere) {
        Dag_node* const node = commands_test::findNamed("moved");
        DagTransform transform = DAG_transform_get(node);
        transform.translation[1] = isThere ? 0 : 300;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
    }

    static const Case& caseOf(int kind);
    // Searched anew at each call, so that no pointer is kept over an undo or the reading of a
    // file. It gives the first command of the kind, and throws if there is none.
    static MO_Command* command(const Case& its) {
        for (MO_Command* each : MO_commands())
            if (each->row.number == its.kind) return each;
        throw std::logic_error(std::string(its.name) + ": the command has gone");
    }
    static void set(const Case& its, bool areThere) {
        // Change and update lie in one edit, so that one undo takes back both. The counts of undo
        // steps below depend on this.
        edit([&] {
            MO_cmd_edit(command(its), [&](BaseCommand& object) { return its.set(object, areThere), true; });
            MSG_send_update();
        });
    }
    static std::vector<Dag_node*> results(const Case& its) {
        std::vector<Dag_node*> all;
        // Goes from the last target to the first. References to curves on surfaces are left out,
        // and so are nodes with neither surface nor spline, such as groups.
        for (const MO_CmdReference* made = VO_ll_last(command(its)->targets); made; made = made->prev)
            if (!made->curve && (DAG_get_zq_surface(made->node) || DAG_get_zq_spline(made->node)))
                all.push_back(made->node);
        return all;
    }

    static AR_ShaderInfo* paint() {
        AR_ShaderInfo* const made = Ir_new_shader(nullptr);
        made->name = "paint";
        Ir_new_shader_entry(made);
        return made;
    }
    /// What a user may do with them. The last one lies in a group of the user's own, between others, with the group that it was made in.
    static void dress(const std::vector<Dag_node*>& results) {
        AR_ShaderInfo* const shader = paint();
        const int layer = LY_create(false);
        LY_set_name(layer, "trim parts");
        Set* const picked = ST_findOrCreateSet("picked", true);
        Dag_node* const own = make("own");
        make("first", own);
        // The number is raised while the name is made, so the first result is mine1 and the lines
        // below use the same number. The remainders keep red below 1 and the precision between 3
        // and 12, however many results there are.
        for (int i = 0; Dag_node * result : results) {
            DAG_set_name(result, ("mine" + std::to_string(++i)).c_str());
            DAG_set_colour_rgba(result, 0.1F * float(i % 10), 0, 1, 1);
            layer_assign_node(result, layer);
            if (DAG_get_zq_surface(result)) {
                Ir_assign_shader_to_node(result, shader);
                DAG_set_patch_precision(result, 3 + i % 10);
            }
            DAG_set_disp_dashed(result, true);
            // Turns the parameters as well as the visible side, since a command that makes its
            // result afresh would give it in the original direction.
            if (DAG_get_zq_surface(result))
                mo_srf_node_reverse_dir(result, UvChange::Swap), DAG_show_other_side(result);
            else
                MO_reverse_curve(DAG_get_spline_surface(result));
            qxDMD::DagNodeMetadata::getOrCreate(result, "notes")->add("part", std::to_string(i));
            ST_addMembersUndoable(picked, {{nullptr, result, ST_NODE}});
        }
        Dag_node* top = results.back();
        while (Dag_node* const group = DAG_get_parent(top)) DAG_set_name(top = group, "mineTogether");
        DAG_group_general(own, top, true, true);
        // Made after the grouping, so that the result has a neighbour on either side and its place
        // among them can be checked.
        make("last", own);
    }
    // Puts names for layer, shader and groups into the text instead of pointers or numbers, since
    // those may differ after a file was read. What is missing becomes a dash.
    static std::string look(Dag_node* node) {
        const auto text = [](const char* its) { return std::string(its ? its : "-"); };
        float colour[4];
        DAG_get_colour_rgba(node, &colour[0], &colour[1], &colour[2], &colour[3]);
        const AR_ObjectInfo* const info = DAG_get_render_info(node, false);
        const qxDMD::DagNodeMetadata* const notes = qxDMD::DagNodeMetadata::find(node);
        const Dag_node* const before = DAG_get_prev(node);  // at the top level others come, too
        std::string all = node->name;
        for (const std::string& its :
             {std::to_string(colour[0]), text(LY_node_layer_name(node)),
              text(info ? IR_getShaderName(info) : nullptr), std::to_string(DAG_get_patch_precision(node)),
              std::to_string(DAG_get_disp_dashed(node)), notes ? notes->itemValue(0) : "-",
              std::to_string(ST_setsWithNode(node).size()), text(DAG_get_name(DAG_get_parent(node))),
              text(DAG_get_parent(node) ? DAG_get_name(before) : nullptr)})
            all += " " + its;
        return all;
    }
    /// By where they lie.
    static std::set<std::string> looks(const Case& its) {
        std::set<std::string> all;
        for (Dag_node* result : results(its)) {
            const zq_surface* const surface = DAG_get_zq_surface(result);
            const zq_mmbox& box = surface ? *zq_box(surface) : *zq_box(DAG_get_zq_spline(result));
            std::string text = look(result) + " at";
            if (surface) text += " turned " + std::to_string(DAG_get_surface_orientation(result));
            const qxLinear::AffineMatrix toWorld = DagNodeInstance(result).worldMatrix();
            // Places are in world space, so a result that came back in another group but at the
            // same place differs by its parent's name alone. Rounding to whole units hides tiny
            // differences between two calculations.
            for (const Point& corner : {Point(box.min) * toWorld, Point(box.max) * toWorld})
                for (int c = 0; c < 3; ++c) text += " " + std::to_string(std::lround(corner[c]));
            const ZqOwned<zq_surface> shown = MO_copy_world_surface(result);
            const ZqOwned<zq_spline> curve = MO_copy_world_spline(result);
            // The corner at the start of u and the end of v is taken because it moves when the two
            // directions are swapped. The one at both starts would stay where it is and hide the
            // loss.
            const Point start = shown ? nurbs::pointAt(*shown, shown->u.start(), shown->v.end())
                                      : nurbs::pointAt(*curve, curve->start());
            for (int c = 0; c < 3; ++c) text += " " + std::to_string(std::lround(start[c]));
            all.insert(text);
        }
        return all;
    }
};

const Case FormerResultsOf::kCases[] = {
    {"Round without room", Round::kNumber,
     [] {
         auto made = std::make_unique<Round>();
         const std::pair<Place, Place> walls[] = {
             {{0, 0, 0}, {100, 0, 0}}, {{100, 0, 0}, {0, 60, 0}}, {{100, 60, 0}, {-100, 0, 0}}};
         for (const auto& [from, along] : walls) made->surfaces.push_back(sheet(from, along, {0, 0, 40}));
         for (const Place& foot : {Place{100, 0, 0}, {100, 60, 0}})
             made->addEdge(on(add(lineBetween(foot, {foot[0], foot[1], 40}))), 5);
         made->trim = EndTrim::Surfaces;
         install(std::move(made));
     },
     [](BaseCommand& its, bool areThere) {
         // At a right angle a radius of 300 would need 300 of each wall, and they are 100 and 60
         // long, so this edge gets no fillet. The other edge keeps its own.
         MO_ValueLaw& radius = static_cast<Round&>(its).edges[0].radius;
         radius.clear(), radius.add(0, areThere ? 5 : 300);
     },
     1},
    {"FilletSrf with a panel less", FilletSrf::kNumber,
     [] {
         auto made = std::make_unique<FilletSrf>();
         // The third panel starts at the height of 8 where the second ends, and comes down again.
         // It is named so that it can be put back into the list after it was taken out.
         made->first = {panel(0), panel(1, 0, 8), panel(2, 8, -8)};
         DAG_set_name(made->first[2], "moved");
         made->second = {sheet({-5, 0, -20}, {80, 0, 0}, {0, 0, 40})}, made->settings.radius = 2;
         install(std::move(made));
     },
     [](BaseCommand& its, bool areThere) {
         auto& panels = static_cast<FilletSrf&>(its).first;
         areThere ? panels.push_back(commands_test::findNamed("moved")) : panels.pop_back();
     },
     1},
    {"CurveNet whose curves miss each other", CurveNet::kNumber,
     [] {
         auto made = std::make_unique<CurveNet>();
         for (const double x : {0., 40., 80.}) {
             made->curves.push_back(on(line({{x, 0, 0}, {x, 80, 0}})));
             made->curves.push_back(on(line({{0, x, 0}, {80, x, 0}})));
         }
         // Both directions take turns in the list, so index 4 is the curve at x = 80. Without it
         // two of the 2 * 2 patches have no border on that side.
         DAG_set_name(made->curves[4]->node(), "moved");
         install(std::move(made));
     },
     [](BaseCommand&, bool areThere) { moveAside(areThere); }, 2},
    {"SurfaceOffsetTool on both sides", SurfaceOffsetTool::kNumber,
     [] {
         auto made = std::make_unique<SurfaceOffsetTool>();
         // Panels 0 and 2 don't touch, so each has an offset of its own on either side, and two of
         // the four go.
         for (const int i : {0, 2}) made->surfaces.emplace_back(DagNodeInstance(panel(i)));
         made->distance = 5, made->bothSides = true;
         install(std::move(made));
     },
     [](BaseCommand& its, bool areThere) { static_cast<SurfaceOffsetTool&>(its).bothSides = areThere; }, 2},
    {"CurveOffsetTool on both sides", CurveOffsetTool::kNumber,
     [] {
         auto made = std::make_unique<CurveOffsetTool>();
         made->chains.emplace_back(on(line({{0, 0, 0}, {50, 0, 0}}))), made->distance = 10;
         made->bothSides = true;
         install(std::move(made));
     },
     [](BaseCommand& its, bool areThere) { static_cast<CurveOffsetTool&>(its).bothSides = areThere; }, 1},
    {"GridArray with fewer copies", GridArray::kNumber,
     [] {
         auto made = std::make_unique<GridArray>();
         made->sources = {panel(0)}, made->count[0] = 4, made->count[1] = 3;
         install(std::move(made));
     },
     [](BaseCommand& its, bool areThere) { static_cast<GridArray&>(its).count[0] = areThere ? 4 : 2; }, 6},
    {"CrossSections without some planes", CrossSections::kNumber,
     [] {
         auto made = std::make_unique<CrossSections>();
         made->nodes.emplace_back(DagNodeInstance(panel(0)));
         // Planes across y from -15 to 15 in steps of 5 are seven. Ending at 0 leaves four of
         // them, and three go.
         made->rows = {{1, -15, 15, 5}};
         install(std::move(made));
     },
     [](BaseCommand& its, bool areThere) {
         static_cast<CrossSections&>(its).rows = {{1, -15, areThere ? 15. : 0., 5}};
     },
     3},
    {"Project in space", Project::kNumber,
     [] {
         auto made = std::make_unique<Project>();
         made->surface = panel(0), made->isInSpace = true;
         for (const double y : {-9., 0., 9.}) made->curves.push_back(on(line({{2, y, 9}, {18, y, 9}})));
         install(std::move(made));
     },
     [](BaseCommand& its, bool areThere) { static_cast<Project&>(its).isInSpace = areThere; }, 3},
    {"TubeFlange without its sheet", TubeFlange::kNumber,
     [] {
         auto made = std::make_unique<TubeFlange>();
         made->edges = {commands_test::on(panel(0))};
         made->radius.add(0, 3), made->angle.add(0, 90), made->length.add(0, 5);
         install(std::move(made));
     },
     [](BaseCommand& its, bool areThere) { static_cast<TubeFlange&>(its).makesSheet = areThere; }, 1},
};

// The kind must be in the table, as the result of the search is used without a check.
const Case& FormerResultsOf::caseOf(int kind) {
    return *std::ranges::find(kCases, kind, &Case::kind);
}

/// With undo in between, and from a file that was written while they were away.
TEST_F(FormerResultsOf, ComeBackAsUsersHaveLeftThem) {
    for (const Case& its : kCases) {
        SCOPED_TRACE(its.name);
        its.make();
        MSG_send_update();
        const size_t count = results(its).size();
        ASSERT_GE(count, size_t(its.count));
        edit([&] { dress(results(its)); });
        const auto before = looks(its);
        // Two results that looked alike would be one entry, and the comparisons below could miss
        // the loss of one.
        ASSERT_EQ(before.size(), count);
        const auto goAndReturn = [&] {
            set(its, false);
            EXPECT_EQ(results(its).size(), count - its.count);
            set(its, true);
            EXPECT_EQ(looks(its), before);
        };
        // Twice, so that what came back once is shown to be kept for the next time, and to leave
        // four edits for the undo steps below.
        goAndReturn();
        goAndReturn();
        for (const int steps : {1, 2, 4}) {
            for (int i = 0; i < steps; ++i) undo();
            // The last four edits were away, back, away, back. One undo leaves the results away,
            // two or four leave them there. Each round redoes as many steps, so the next one
            // starts from the end again.
            EXPECT_EQ(results(its).size(), steps == 1 ? count - its.count : count);
            if (steps != 1) {
                EXPECT_EQ(looks(its), before);
            }
            for (int i = 0; i < steps; ++i) redo();
            EXPECT_EQ(looks(its), before) << steps;
        }
        // Here all results go, and not just those of the case. Executing the command must match
        // each of them with its former self.
        edit([&] { MO_cmd_undo(command(its)); });
        EXPECT_EQ(results(its).size(), 0U);
        edit([&] { MO_cmd_execute(command(its)); });
        EXPECT_EQ(looks(its), before) << "taken back, and made again";
        // Takes back the execution, the removal and the last return, so the results are away once
        // more, and the next call has to work from a state that undo restored.
        undo(), undo(), undo();
        set(its, true);
        EXPECT_EQ(looks(its), before) << "after an undo";

        set(its, false);
        // Each pass moves the first child out of the world node, so the loop ends when it has none
        // left.
        while (Dag_node* const first = DAG_get_first_child(VO_getWorld()))
            DAG_insert_beside(VO_getWorld(), first);  // files have no others
        VO_Universe* read = nullptr;
        commands_test::readBack(read);
        EXPECT_EQ(results(its).size(), count - its.count);
        set(its, true);
        EXPECT_EQ(looks(its), before) << "from a file";
        // The history has to go before the universe that was read, since its latest steps concern
        // nodes in there. Then the fixture's own universe is put back, and a fresh scene is set up
        // for the next case.
        qxUndo::getInstalledManager()->clear();
        VO_freeUniverse(&read, false);
        VO_setUniverse(m_universe);
        TearDown(), SetUp();
    }
}

/// What they had may be gone by then, or another's.
TEST_F(FormerResultsOf, TakeWhatIsLeftForThem) {
    const Case& its = caseOf(Round::kNumber);
    its.make();
    edit([&] { dress(results(its)); });
    set(its, false);
    edit([] {
        LY_delete_layer_of(LY_find_by_name("trim parts"));
        // Takes the name while its owner is away, so the returning result has to be content with
        // mine1#2. This counts on the missing fillet being the one that was called mine1.
        make("mine1");
    });
    // Made after the deletion, so a result that remembered a mere number could end up in this
    // layer. It should be in layer 0 instead, while its dashed display, which depends on nothing
    // deleted, is kept.
    const int other = LY_create(false);  // it may have the number of the former one
    ST_deleteSet(ST_findSet("picked"));
    set(its, true);
    Dag_node* const back = commands_test::findNamed("mine1#2");
    ASSERT_TRUE(back);
    EXPECT_EQ(LY_node_layer_number(back), 0);
    EXPECT_NE(LY_node_layer_number(back), other);
    EXPECT_TRUE(DAG_get_disp_dashed(back));
}

/// New ones aren't taken for those that are away.
TEST_F(FormerResultsOf, AreNoOthers) {
    const auto hasFormerLook = [](const Dag_node* result) { return result->name.starts_with("mine"); };
    const Case &round = caseOf(Round::kNumber), &sections = caseOf(CrossSections::kNumber);
    // Both commands stay in one scene, so former results of one could also be mistaken for those
    // of the other. Names from the second dressing may get a suffix, but they still begin with
    // mine.
    for (const Case* its : {&round, &sections}) {
        its->make();
        edit([&] { dress(results(*its)); });
        set(*its, false);
    }
    MO_cmd_edit(command(round), [](BaseCommand& object) {
        auto& edges = static_cast<Round&>(object).edges;
        // Copied before the erasure, as a reference into the vector wouldn't outlive it. The same
        // curve then comes back as a new edge with a radius that fits, and its fillet must not
        // take over the look of the old one.
        const MoContact curve = edges[0].edge;
        edges.erase(edges.begin());
        return static_cast<Round&>(object).addEdge(curve, 5), true;
    });
    MO_cmd_edit(command(sections), [](BaseCommand& object) {
        // From 7 to 8 in steps of 5 there is one plane, at y = 7, where none was before.
        return static_cast<CrossSections&>(object).rows.push_back({1, 7, 8, 5}), true;
    });
    MSG_send_update();
    for (const Case* its : {&round, &sections}) {
        const std::vector<Dag_node*> all = results(*its);
        // Each command has one new result without the former look: one of two for the fillets, one
        // of five for the sections. A higher count would mean that a new one had taken the place
        // of one that is away.
        EXPECT_EQ(std::ranges::count_if(all, hasFormerLook), std::ssize(all) - 1) << its->name;
    }
}

}  // namespace
