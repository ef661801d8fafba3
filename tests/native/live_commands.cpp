// Commands on curves and surfaces that were read from a file make what those make that were never stored.
#include <algorithm>
#include <random>

#include "commands/commands.h"
#include "commands/construction/curve_offset_tool.h"
#include "commands/construction/profile.h"
#include "commands/construction/skin_tool.h"
#include "commands/construction/surface_offset_tool.h"
#include "commands/editors/feature_modifier.h"
#include "commands/editors/impact_lines.h"
#include "commands/editors/shape_editor.h"
#include "commands/fillets/draft.h"
#include "commands/surfaces/boundary.h"
#include "commands/surfaces/combine_curves.h"
#include "commands/surfaces/cross_sections.h"
#include "commands/surfaces/curve_network.h"
#include "commands/surfaces/map_curves.h"
#include "commands/surfaces/meeting_points.h"
#include "commands/surfaces/offset.h"
#include "commands/surfaces/rail.h"
#include "commands/surfaces/rebuild_curve.h"
#include "commands/surfaces/rebuild_surface.h"
#include "commands/surfaces/set_face.h"
#include "commands/surfaces/square.h"
#include "commands/surfaces/surface_lines.h"
#include "commands/trim/curve_trim.h"
#include "events/events.h"
#include "files/native/retrieve.h"
#include "fixture.h"
#include "nurbs/curves/conics.h"
#include "nurbs/surfaces/primitives.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/surface_curves.h"

namespace {

// Builds a scene full of commands in fill(), nudges their inputs with lift() and collects the
// resulting geometry with shapes(). The helpers take no scene: they work on whatever VO_getWorld()
// gives at the time, so a test has to have the right universe current before it calls them.
class LiveCommands : public SceneFiles {
 protected:
    // Returns the node it was given, so that a node can be made and inserted in the middle of
    // setting up a command. Beside the world is where lift() and shapes() look for it.
    static Dag_node* add(Dag_node* node) { return DAG_insert_beside(VO_getWorld(), node), node; }
    static Dag_node* line(const char* name, std::array<double, 3> from, std::array<double, 3> to) {
        return add(DAG_new_spline_node(zq_bs_line_2pt(from.data(), to.data()), name));
    }
    static MoContact on(Dag_node* node) { return MoContact(DagNodeInstance(node)); }
    template <class Kind, class Set>
    static void install(Set set) {
        // The settings are filled in before the object is moved into the command, since made is
        // empty afterwards. A failed ASSERT leaves only this function, so fill() still goes on to
        // its next command.
        auto made = std::make_unique<Kind>();
        set(*made);
        MO_Command* command = MO_cmd_add(Kind::kNumber, std::move(made));
        ASSERT_TRUE(MO_cmd_install(command)) << command->row.name;
        ASSERT_EQ(MO_cmd_execute(command), 0) << command->row.name;
    }
    static void lift(const char* name, double z) {
        Dag_node* found = nullptr;
        // The walk does not stop at a match, so of several nodes with one name the last is taken.
        DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
            if (node->name == name) found = node;
        });
        ASSERT_TRUE(found) << name;
        DagTransform transform = DAG_transform_get(found);
        transform.translation[2] += z;
        DAG_transform_set(found, transform);
        // Changing the transform is followed by two messages: the first names the changed node,
        // the second asks for the update. With z at 0 the node stays where it is but is still
        // reported as modified.
        MSG_send_dag_modified(found);
        MSG_send_update();
    }
    /// With one command of each kind, or more.
    static void fill();
    /// All control points of the scene, by the names of their nodes.
    static std::multimap<std::string, std::vector<double>> shapes() {
        // Several nodes can share a name, hence a multimap. Equal keys keep the order in which
        // they were added, so two scenes walked in the same order can be compared entry by entry.
        // The points are copied and outlive the scene.
        std::multimap<std::string, std::vector<double>> all;
        DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
            if (const zq_spline* curve = DAG_get_zq_spline(node)) all.emplace(node->name, curve->cvs);
            if (const zq_surface* surface = DAG_get_zq_surface(node)) all.emplace(node->name, surface->cvs);
            // Curves on a surface are a linked list under its node; the suffix keeps them apart
            // from the surface's own points.
            for (const auto* curve = DAG_get_curves_on_surface(node); curve; curve = curve->next)
                all.emplace(node->name + " on", curve->spline->cvs);
        });
        return all;
    }
};

void LiveCommands::fill() {
    const double corners[][3] = {{0, 0, 0}, {10, 0, 0}, {0, 10, 0}}, centre[] = {5, 5, 0};
    Dag_node* const sheet =
        add(DAG_new_surface_node(zq_srf_pln(corners[0], corners[1], corners[2]), "sheet"));
    Dag_node* const ball = add(DAG_new_surface_node(zq_srf_sph(centre, 4), "ball"));
    // Opposite sides run the same way, not head to tail: south and north go along x, east and west
    // along y.
    Dag_node* const sides[] = {line("south", {0, 0, 0}, {10, 0, 0}), line("east", {10, 0, 0}, {10, 10, 0}),
                               line("north", {0, 10, 0}, {10, 10, 0}), line("west", {0, 0, 0}, {0, 10, 0})};
    Dag_node* const slope = line("slope", {2, 0, 0}, {4, 0, 10});
    // Lies at y 5, halfway between south and north, and serves below as the middle section of the
    // skin.
    Dag_node* const ridge = line("ridge", {0, 5, 3}, {10, 5, 5});
    install<RebuildCurve>([&](RebuildCurve& made) {
        made.curve = on(slope), made.way = CurveRebuildWay::Uniform, made.spans = 4, made.degree = 3;
    });
    install<RebuildSurface>([&](RebuildSurface& made) {
        made.surface = ball, made.way = SurfaceRebuildWay::Plain, made.spansU = 12, made.degreeU = 3;
    });
    install<Offset>([&](Offset& made) {
        made.curves = {on(slope)}, made.surfaces = {ball};
        // The distances belong to the list entries, so they can be set only once the lists have
        // been filled.
        made.curves[0].distance = 2, made.surfaces[0].distance = 0.5;
    });
    install<SetFace>([&](SetFace& made) {
        for (Dag_node* side : sides) made.curves.emplace_back(on(side));
    });
    install<Boundary>([&](Boundary& made) {
        for (Dag_node* side : sides) made.curves.emplace_back(on(side));
    });
    install<CurveNet>([&](CurveNet& made) {
        for (Dag_node* side : {sides[0], sides[1], sides[2]}) made.curves.emplace_back(on(side));
        made.tangents = {on(sides[3])};
        // The reference points into shapeCurves and would dangle if another entry were added while
        // it is in use.
        NetworkPull& pull = made.shapeCurves.emplace_back(on(line("pull", {3, 4, 1}, {7, 6, 1})));
        pull.reach = 0.5, pull.strength.add(0, 0.5), pull.strength.add(1, 0.8);
    });
    install<Square>([&](Square& made) {
        made.sides = {on(sides[0]), on(sides[1]), on(sides[2]), on(sides[3])};
        made.picked[0] = 0.5;
    });
    install<Rail>([&](Rail& made) {
        // West begins where south begins, at (0, 0, 0), and ends where north begins, at (0, 10,
        // 0), so the profile touches both rails at their starts.
        made.profiles = {on(sides[3])}, made.rails = {on(sides[0]), on(sides[2])};
        made.mode = SweepMode::Lengths, made.fit = SweepFit::Turned, made.isCut = true;
        made.profileUses = {{.from = 0.2, .to = 0.7, .facingRows = 1}};
    });
    install<SurfaceLines>([&](SurfaceLines& made) { made.surfaces = {ball}, made.point = {0, 0, 1}; });
    install<CrossSections>([&](CrossSections& made) {
        made.nodes = {DagNodeInstance(ball)}, made.rows = {{2, -3, 3, 1}}, made.fans = {{2, {5, 5, 0}, 45}};
    });
    install<MapCurves>([&](MapCurves& made) {
        made.curves = {on(slope)}, made.surface = sheet;
        // Once lifted by 1, the slope reaches z 11, which is still below the 12 set here.
        made.axisV = 2, made.maxU = made.maxV = 12;
    });
    install<CombineCurves>([&](CombineCurves& made) {
        // Both curves cover z from 0 to 10, one in the plane x = 0 and the other in y = 0. After
        // the slope is lifted by 1 they share only z 1 to 10.
        made.first = on(line("drawing", {0, 0, 0}, {0, 5, 10}));
        made.second = on(slope);
    });
    // A plane at z 5 that the slope crosses at (3, 0, 5). With the slope lifted by 1 the crossing
    // moves to x 2.8, so the cut has to be made anew.
    const double shelf[][3] = {{0, -5, 5}, {10, -5, 5}, {0, 5, 5}};
    install<CurveTrim>([&](CurveTrim& made) {
        made.curves = {slope}, made.dividesCurves = true;
        made.cutters = {add(DAG_new_surface_node(zq_srf_pln(shelf[0], shelf[1], shelf[2]), "shelf"))};
    });
    install<ImpactLines>([&](ImpactLines& made) {
        made.label = "head";
        made.nodes = {DagNodeInstance(ball)}, made.lengths = {3}, made.spacing = 0.2;
        made.ground = {0, 0, -3};
    });
    install<FeatureModifier>([&](FeatureModifier& made) {
        made.entities = {DagNodeInstance(sheet)};
        // North stands second in both lists, so only the first entries differ: south against
        // slope.
        made.references = {DagNodeInstance(sides[0]), DagNodeInstance(sides[2])};
        made.replacements = {DagNodeInstance(slope), DagNodeInstance(sides[2])};
    });
    install<Draft>([&](Draft& made) {
        made.curves = {on(slope)}, made.height.add(0, 2);
        made.pull.places = {{0, {1, 0, 0}}, {1, {1, 1, 0}}};
    });
    // The sections go in order of y, 0, 5 and 10, and all run along x. A different order would
    // fold the skin back on itself.
    install<SkinTool>([&](SkinTool& made) { made.sections = {on(sides[0]), on(ridge), on(sides[2])}; });
    install<Profile>([&](Profile& made) {
        // The rail starts at the slope's lower end, (2, 0, 0), and the goal at its upper end, (4,
        // 0, 10); both finish at y 20.
        made.profiles = {on(slope)}, made.rail = {on(line("rail", {2, 0, 0}, {2, 20, 5}))};
        made.mode = ProfileMode::GrownToCurve, made.second = {on(line("goal", {4, 0, 10}, {9, 20, 12}))};
    });
    install<SurfaceOffsetTool>([&](SurfaceOffsetTool& made) {
        made.surfaces = {DagNodeInstance(sheet), DagNodeInstance(ball)};
        made.bothSides = made.makesWalls = true;
    });
    install<CurveOffsetTool>([&](CurveOffsetTool& made) {
        made.chains = {on(slope), on(sides[0])}, made.bothSides = true;
        made.chains[0].isFlipped = true;
    });
    // These change what they read.
    install<MeetingPoints>([&](MeetingPoints& made) {
        // The two lines cross at (5, 5, 5), the middle of each. They are made for this command
        // alone, so its changes to them do not disturb the inputs of the others.
        made.curve = line("met", {0, 5, 5}, {10, 5, 5});
        made.other.emplace(line("meets", {5, 0, 5}, {5, 10, 5}));
    });
    install<ShapeEditor>([&](ShapeEditor& made) {
        zq_spline* curve = zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 6, 0, ZQ_FORM_OPEN, 1);
        // Degree 3 with 6 spans gives 3 + 6 = 9 control points; this bound has to follow the
        // numbers in the call above.
        for (int i = 0; i < 9; ++i) curve->cv(i)[0] = i;
        made.node.emplace(add(DAG_new_spline_node(curve, "edited")));
        made.addPoint(2.5).position = {3, 1, 2};
    });
}

TEST_F(LiveCommands, MakeTheSameAfterAFile) {
    fill();
    hearthPacketFile out;
    // Stored before the first edit. Otherwise the file would already hold the lifts, and the same
    // edit after reading would raise the slope by 2 instead of 1.
    ASSERT_TRUE(out.storeAllModel(path, true));
    const auto edit = [] {
        lift("slope", 1);
        lift("ridge", 1);
        lift("ball", 0.25);
        lift("meets", 0);
        return shapes();
    };
    const auto expected = edit();
    // Two empty scenes would compare as equal, so there has to be a fair amount to compare.
    EXPECT_GT(expected.size(), 30U);

    VO_Universe* target = VO_createUniverse_nostage();
    hearthPacketFile in;
    retrieveAndMerge(in, path.c_str(), target, false);
    ASSERT_TRUE(in.isOk());
    const auto found = edit();
    // The loop below moves b along with a and checks only the end of a, so the sizes must match
    // first.
    ASSERT_EQ(found.size(), expected.size());
    for (auto a = expected.begin(), b = found.begin(); a != expected.end(); ++a, ++b) {
        EXPECT_EQ(a->first, b->first);
        ASSERT_EQ(a->second.size(), b->second.size()) << a->first;
        for (size_t i = 0; i < a->second.size(); ++i)
            ASSERT_NEAR(a->second[i], b->second[i], 1e-6) << a->first;
    }
    // Empty slots in the list pass. The message is put together only on failure, when command is
    // not null.
    for (const MO_Command* command : MO_commands())
        EXPECT_TRUE(!command || command->status == 0) << command->row.name;
    VO_freeUniverse(&target, false);
    // Makes the fixture's own scene current again, now that the one that was read has been freed.
    VO_setUniverse(scene);
}

/// Whatever the bytes say, a scene is refused or can be used.
TEST_F(LiveCommands, SurviveDamagedFiles) {
    fill();
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, false));
    const std::string whole = load(path);
    // Finds the first line holding just @ after the word and steps over its 3 characters. Damage
    // starts from there, so the text before it stays whole.
    const size_t packets = whole.find("\n@\n", whole.find("checksummed")) + 3;
    // The fixed seed damages the same bits on every run, so a failure can be repeated.
    std::mt19937 random(5);
    int read = 0;
    for (int i = 0; i < 60; ++i) {
        // Starts from the whole file each round, so that one bit is wrong at a time and damage
        // does not pile up.
        std::string damaged = whole;
        char& byte = damaged[packets + random() % (whole.size() - packets)];
        // Flips one of the 8 bits, so the byte is sure to differ: 0x41 with bit 2 flipped becomes
        // 0x45.
        byte = static_cast<char>(byte ^ (1 << random() % 8));
        std::filesystem::remove(path);
        std::ofstream(path, std::ios::binary) << damaged;
        VO_Universe* target = VO_createUniverse_nostage();
        hearthPacketFile in;
        retrieveAndMerge(in, path.c_str(), target, false);
        // A refused file is a valid outcome and is just passed over. One that was accepted must
        // also get through an edit and an update.
        if (in.isOk()) {
            ++read;
            // lift() would fail the test if a name were not found, but damage may have changed or
            // lost these names, so here whatever matches is moved.
            for (Dag_node* node = DAG_get_next(VO_getWorld()); node; node = node->next)
                if (node->name == "slope" || node->name == "ball") {
                    DagTransform transform = DAG_transform_get(node);
                    transform.translation[2] += 1;
                    DAG_transform_set(node, transform);
                    MSG_send_dag_modified(node);
                }
            MSG_send_update();
        }
        VO_freeUniverse(&target, false);
        VO_setUniverse(scene);
    }
    // If every file were refused, the editing branch would never have run and the test would show
    // nothing about it.
    EXPECT_GT(read, 0);
}

TEST_F(LiveCommands, SquaresRememberWhatTheyHaveLeft) {
    install<Square>([](Square& made) {
        const std::array<double, 3> corners[] = {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}};
        // The remainder closes the loop: the last side runs from corner 3 back to corner 0.
        for (int i = 0; i < 4; ++i)
            made.sides.emplace_back(on(line("side", corners[i], corners[(i + 1) % 4])));
    });
    const auto last = [] {
        Square* found = nullptr;
        // Each cast overwrites the one before, so the result is null unless the last command is a
        // Square.
        for (MO_Command* each : MO_commands()) found = dynamic_cast<Square*>(each->object.get());
        return found;
    };
    // Set after the command has run and without running it again, so the value has to come back
    // from the file.
    last()->left[2].gap = 0.25;
    VO_Universe* read = storeAndRead();
    ASSERT_TRUE(read);
    takeIn(read);
    // 0.25 has an exact binary form, so the comparison needs no tolerance.
    EXPECT_EQ(last()->left[2].gap, 0.25);
}

}  // namespace
