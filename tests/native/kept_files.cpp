// Files outlive the versions that wrote them. Those in `data` were stored once and are never written again.
#include <algorithm>
#include <iomanip>
#include <iostream>
#include <map>
#include <numeric>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "base/linear.h"
#include "bridge/graph_command.h"
#include "commands/commands.h"
#include "commands/construction/corner_blend.h"
#include "commands/construction/scans.h"
#include "commands/editors/feature_modifier.h"
#include "commands/editors/shape_editor.h"
#include "commands/fillets/blend_surface.h"
#include "commands/fillets/round.h"
#include "commands/fillets/surface_blend.h"
#include "commands/subdiv/reform.h"
#include "commands/surfaces/revolve.h"
#include "commands/trim/curve_trim.h"
#include "commands/trim/divided_piece.h"
#include "commands/trim/trim_patchwork.h"
#include "display/canvases/shapes.h"
#include "display/entities/displayables.h"
#include "display/views/windows.h"
#include "events/events.h"
#include "files/native/retrieve.h"
#include "fixture.h"
#include "geometry/meshes/meshes.h"
#include "geometry/trims/trim_records.h"
#include "geometry/world_copies.h"
#include "looks.h"
#include "meshes/polyset.h"
#include "nurbs/evaluate/places.h"
#include "nurbs/records.h"
#include "nurbs/rings.h"
#include "nurbs/surfaces/surface_measure.h"
#include "scene/hanging/hangers.h"
#include "scene/hanging/metadata.h"
#include "scene/layers/table.h"
#include "scene/look/render_info.h"
#include "scene/places/transform.h"
#include "scene/sets/sets.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lights.h"
#include "scene/walks/walkers.h"
#include "shading/assignment.h"
#include "shading/records.h"
#include "shading/render_info.h"
#include "universe/environment.h"

namespace {

// The length of the list; a null pointer is an empty list and gives 0.
int count(const Hanger* hangers) {
    int number = 0;
    for (; hangers; hangers = hangers->next) ++number;
    return number;
}

// One line for each node. A part is added only if the node has it, so the text also shows what is
// absent: a group has no points, and a node without hangers doesn't mention them.
void describe(std::ostream& text, const Dag_node* node) {
    text << node->name << ": type " << DAG_get_type(node) << ", layer " << node->layer;
    if (node->hangers) text << ", hangers " << count(node->hangers);
    // Prints the first coordinate of the first point after the count: the line made by
    // newOutline(1, 2) gives "points 5 to 1".
    if (const zq_spline* spline = DAG_get_zq_spline(node))
        text << ", points " << spline->cvCount() << " to " << spline->cvs[0];
    if (const zq_surface* surface = DAG_get_zq_surface(node))
        text << ", points " << surface->u.cvCount() << " by " << surface->v.cvCount();
    // Looks at the first curve on the surface only, and of it at the coordinate that
    // showTrimmedPlate sets to 0.1.
    if (const MO_Curve_on_Surface* curve = DAG_get_curves_on_surface(node))
        text << ", curve " << curve->points[1][2] << ' ' << count(curve->hangers);
    // A surface can have a trim record without stages; it then reads "trim stages 0, selectors 0",
    // as the piece does.
    if (const Trim_info* trims = DAG_get_trim_face(node)) {
        size_t picks = 0;
        for (const auto& stage : trims->stages) picks += stage->picks.size();
        text << ", trim stages " << trims->stages.size() << ", selectors " << picks;
    }
    if (const MO_Mesh* mesh = DAG_get_mesh(node)) text << ", triangles " << mesh->mesh.triangles.size();
    if (const PS_Polyset* polyset = DAG_get_polyset(node)) text << ", polygons " << polyset->numPolygons();
    if (const AR_camera_info* camera = DAG_get_camera(node)) text << ", clips at " << camera->farClip;
    if (DAG_light_has_handles(node)) text << ", has handles";
    // Metadata is looked up only for a node that has an object.
    if (const auto* metadata = node->object ? qxDMD::DagNodeMetadata::find(node) : nullptr)
        text << ", knows " << metadata->numItems();
    text << '\n';
}

std::string describe(const VO_Universe& scene) {
    std::ostringstream text;
    // 17 digits tell any two doubles apart, so a value that changed in its last bit changes the
    // text. This is why 0.1 reads 0.10000000000000001.
    text << std::setprecision(17);
    // Starts behind the world, which isn't described itself, and skips further instances, so that
    // shared nodes appear once.
    for (DagEachNodeOnceWalker walker(scene.world->next, true); walker.notAtEnd(); walker.nextSkipInstances())
        describe(text, walker.current());
    // The table is indexed by number and can have gaps, which are null. A layer without a parent
    // is shown "in 0". The colour is cast to int so that it prints as a number and not as a
    // character.
    for (const MO_Layer* layer : scene.layers->byNumber)
        if (layer)
            text << "layer " << layer->number << ' ' << layer->name << " in "
                 << (layer->parent ? layer->parent->number : 0) << ", " << int(layer->colour[2]) << '\n';
    for (const auto& set : scene.sets->sets) text << "set " << set->name << ' ' << set->items.size() << '\n';
    // Windows are listed in the order of their layers, two in the main one and one in the floating
    // one. The hangers counted here are those that showWindows hung on the front window.
    for (const auto& layer : scene.windowLayers->layers)
        for (const auto& window : layer->windows)
            text << "window in " << layer->number << ", " << window->box[3] << ' ' << count(window->hangers)
                 << '\n';
    text << "environment " << scene.environmentSettings->offset[1] << '\n';
    return text.str();
}

// What everything.wire holds, which is read as it was stored and not made anew: a change of
// showEverything must not change this text. Nodes come in reverse order of their making, from the
// light back to the trimmed plate.
constexpr const char* kEverything = R"(light: type 5, layer 3, has handles
handle#2: type 28, layer 3, has handles
handle: type 28, layer 3, has handles
eye: type 14, layer 3, clips at 10000
view: type 15, layer 3, clips at 10000
up: type 16, layer 3, clips at 10000
polyset: type 30, layer 3, polygons 1
mesh: type 30, layer 3, triangles 1
group: type 1, layer 3, hangers 1, knows 3
part: type 0, layer 3
copy: type 1, layer 3
line: type 2, layer 2, points 5 to 1
shell: type 31, layer 3
piece: type 12, layer 3, points 2 by 2, curve 0 0, trim stages 0, selectors 0
trimmed: type 12, layer 3, points 2 by 2, curve 0.10000000000000001 1, trim stages 2, selectors 1
layer 0  in 0, 0
layer 1 F1 in 0, 0
layer 2 chrome in 1, 30
layer 3 L3 in 1, 0
set chosen 1
set corner 1
set drawn 1
set lit 1
set shown 1
set vertex 1
window in 1, 0.33333333333333331 3
window in 1, 0 0
window in 101, 0 0
environment 0.69999998807907104
)";

// What looks.wire holds. The number in front is the kind of the entry, and indented lines are
// entries that belong to another one, such as the two textures under "paint". The entry of the
// light has no name, hence the blank before the comma.
constexpr const char* kLooks = R"(3 Environment
1 DefaultShader, density 1
1 paint, hangers 1, density 7
  2 sWood, hangers 1, sWood at 3
  2 File, file of dents.tif
5 LayeredShader, members 2
6 SwitchShader, shows DefaultShader
4 , spot
polyset wears DefaultShader, lights 0, a polygon paint
trimmed wears LayeredShader, lights 1
)";

using KeptFiles = SceneFiles;

// The scene that is read stays apart from the fixture's and isn't made current, so the test has to
// free it itself.
TEST_F(KeptFiles, AreReadByEveryLaterVersion) {
    hearthPacketFile in;
    VO_Universe* read = in.readSceneStream(VOREL_TEST_DATA "/everything.wire");
    ASSERT_TRUE(read) << in.getStatus();
    EXPECT_EQ(describe(*read), kEverything);
    VO_freeUniverse(&read, false);
}

/// The list of shaders, and what the nodes wear.
std::string listLooks(const VO_Universe& scene) {
    std::ostringstream text;
    // The accessors for shader, light, texture and the others give null unless the entry is of
    // that kind, so each line gets only the parts that fit it.
    for (TiteratorShaderList each(scene.shaders.get(), true); each.notAtEnd(); each.next()) {
        text << (each.current()->parent ? "  " : "") << static_cast<int>(each.current()->kind) << ' '
             << Ir_get_entry_name(each.current());
        if (each.current()->hangers) text << ", hangers " << count(each.current()->hangers);
        if (each.shader()) text << ", density " << each.shader()->density;
        if (each.light()) text << ", " << Ir_light_type_name(each.light()->look->type);
        if (const AR_TextureInfo* texture = each.texture()) {
            text << ", " << texture->kind().name;
            // Only a texture with a place in space has a node. For the wood, whose translation is
            // (1, 2, 3), this prints 3.
            if (texture->node) text << " at " << DAG_transform_get(texture->node).translation[2];
            if (const auto* file = texture->data.as<AR_FileTexture>()) text << " of " << file->image;
        }
        if (each.layeredShader()) text << ", members " << each.layeredShader()->members.size();
        if (each.switchShader())
            text << ", shows " << Ir_switchshader_get_active_shader(each.switchShader())->name;
        text << '\n';
    }
    // Goes along the nodes beside the world without descending, so nodes below a group aren't
    // listed.
    for (Dag_node* node = scene.world->next; node; node = node->next) {
        // False keeps the call from making render info, since listing must not change the scene;
        // nodes without any are left out.
        const AR_ObjectInfo* object = DAG_get_render_info(node, false);
        if (!object) continue;
        text << node->name << " wears " << IR_getShaderName(object) << ", lights " << object->lights.size();
        // Only polygon 0 is asked, which is the one that showLooks paints.
        if (!object->parts.empty())
            text << ", a polygon " << IR_getShaderName(Ir_polygon_render_info(node, 0));
        text << '\n';
    }
    return text.str();
}

TEST_F(KeptFiles, HaveLooks) {
    hearthPacketFile in;
    VO_Universe* read = in.readSceneStream(VOREL_TEST_DATA "/looks.wire");
    ASSERT_TRUE(read) << in.getStatus();
    EXPECT_EQ(listLooks(*read), kLooks);
    VO_freeUniverse(&read, false);
}

/// The text holds all that the file did when it was stored. Later versions have more fields among those.
TEST_F(KeptFiles, HaveEveryFieldOfTheirTime) {
    hearthPacketFile in;
    VO_Universe* read = in.readSceneStream(VOREL_TEST_DATA "/every_look.wire");
    ASSERT_TRUE(read) << in.getStatus();
    // describeLooks takes no scene and describes the current one, so the scene read takes that
    // place for the call. The fixture's is put back before the first assertion that could leave
    // the test, because the destructor relies on it.
    VO_setUniverse(read);
    std::istringstream now(describeLooks());
    VO_setUniverse(scene);
    std::ifstream kept(VOREL_TEST_DATA "/every_look.txt");
    int number = 0;
    for (std::string wanted, line; std::getline(kept, wanted);) {
        ++number;
        // Goes forward to the wanted line and passes over newer ones. If the file kept A and C,
        // and now there are A, B and C, then B is skipped. A line that is missing or out of order
        // uses up the rest, and the assertion below stops with its number.
        while (std::getline(now, line) && line != wanted) {
        }
        ASSERT_EQ(line, wanted) << "line " << number;
    }
    // Without this, a kept text that is empty or can't be opened would pass with nothing compared.
    EXPECT_GT(number, 1000);
    VO_freeUniverse(&read, false);
}

/// A line for each command, with its settings.
std::vector<std::string> listCommands() {
    // Commands print their settings to the standard error stream when tracing is on, so that
    // stream is captured. Tracing is switched off again before the text is taken.
    testing::internal::CaptureStderr();
    MO_cmd_set_trace(true);
    for (const MO_Command* command : MO_commands()) {
        // Marks where the output of each command begins, for the splitting below.
        std::cerr << "Command " << command->row.number << '\n';
        command->object->print("");
    }
    MO_cmd_set_trace(false);
    std::string listed = testing::internal::GetCapturedStderr();
    // Commas go, so that a number counts as the same word with or without one behind it.
    std::erase(listed, ',');
    std::istringstream text(listed);
    std::vector<std::string> commands;
    // A line that starts with "Command " opens a new entry, and others are joined to the last one.
    // So the first line captured must be such a mark: before it there is no last entry to add to.
    // The cast to void gives both branches the same type.
    for (std::string line; std::getline(text, line);)
        line.starts_with("Command ") ? commands.push_back(line) : void(commands.back() += ' ' + line);
    return commands;
}

/// Without the brackets of records, which may have more fields by now.
std::istringstream wordsOf(std::string text) {
    // Takes its own copy of the text and turns brackets into blanks, so "(1 2)" gives the words
    // "1" and "2".
    std::ranges::replace_if(
        text, [](char c) { return c == '(' || c == ')'; }, ' ');
    return std::istringstream(text);
}

/// One of each kind that there was. Later versions have more settings among those of the text: one that doesn't say since when it is
/// there takes the values of those behind it.
TEST_F(KeptFiles, HaveCommandsWithTheSettingsOfTheirTime) {
    hearthPacketFile in;
    retrieveAndMerge(in, VOREL_TEST_DATA "/commands.wire", scene, false);
    ASSERT_TRUE(in.isOk());
    const std::vector<std::string> commands = listCommands();
    std::ifstream kept(VOREL_TEST_DATA "/commands.txt");
    size_t number = 0;
    for (std::string wanted; std::getline(kept, wanted); ++number) {
        // Checked before the index is used below: fewer commands than kept lines end the test
        // here.
        ASSERT_LT(number, commands.size());
        std::istringstream words = wordsOf(wanted), now = wordsOf(commands[number]);
        // The same search as for the looks, but word by word within one command: kept "3 0.5" is
        // found in "3 1 0.5" by passing over the 1. When a word doesn't come, the stream runs out,
        // and its failed state is what the assertion sees.
        for (std::string word, next; words >> word;) {
            while (now >> next && next != word) {
            }
            ASSERT_TRUE(now) << word << " of " << wanted << "\nnow " << commands[number];
        }
    }
    // Both lists have to end together, so a command that appeared in addition is noticed as well.
    EXPECT_EQ(number, commands.size());
    EXPECT_GT(number, 80U);
}

/// Users chose their shapes by what they saw.
TEST_F(KeptFiles, HaveBlendsThatGoTheirFormerWay) {
    hearthPacketFile in;
    retrieveAndMerge(in, VOREL_TEST_DATA "/commands.wire", scene, false);
    std::vector<bool> stay;
    // Takes a pointer to any of the three classes. The casts give null for other commands, and
    // those are passed over.
    const auto add = [&](const auto* blend) {
        if (blend) stay.push_back(blend->staysInWedge);
    };
    for (const MO_Command* command : MO_commands()) {
        add(dynamic_cast<const BlendSurface*>(command->object.get()));
        add(dynamic_cast<const FreeformBlend*>(command->object.get()));
        add(dynamic_cast<const ProfileBlend*>(command->object.get()));
    }
    // Checks the number along with the values: exactly three such blends, each with the setting
    // off, as files without it have to be read.
    EXPECT_EQ(stay, std::vector<bool>(3, false));
}

// Moves all nodes of that name up by z and reports each of them; the update follows once, after
// the walk. A name that isn't in the scene does nothing, so a test notices a wrong name only by
// its results.
void lift(const std::string& name, double z) {
    DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
        if (node->name != name) return;
        DagTransform transform = DAG_transform_get(node);
        transform.translation[2] += z;
        DAG_transform_set(node, transform);
        MSG_send_dag_modified(node);
    });
    MSG_send_update();
}

/// Editors and chains of curves, from before their inputs stood in records. Beside them stands what they made when their inputs moved.
TEST_F(KeptFiles, HaveEditorsThatGoOn) {
    hearthPacketFile in;
    retrieveAndMerge(in, VOREL_TEST_DATA "/editors.wire", scene, false);
    ASSERT_TRUE(in.isOk());
    for (const char* name :
         {"ground", "other", "pairedSecond", "symmetric", "upright", "fitted", "high", "railway"})
        lift(name, 1);
    // Each lift has sent its update by now, so a command that couldn't follow its input shows it
    // in its status.
    for (const MO_Command* command : MO_commands()) EXPECT_EQ(command->status, 0) << command->row.name;

    // Sorted by name, and equal names keep the order in which they were found. The kept text has
    // to list its shapes in that same order, because both are gone through side by side.
    std::multimap<std::string, std::vector<double>> found;
    DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
        if (const zq_spline* curve = DAG_get_zq_spline(node)) found.emplace(node->name, curve->cvs);
        if (const zq_surface* surface = DAG_get_zq_surface(node)) found.emplace(node->name, surface->cvs);
        // Here all curves on a surface count, under the surface's name with " on" behind it.
        for (const auto* curve = DAG_get_curves_on_surface(node); curve; curve = curve->next)
            found.emplace(node->name + " on", curve->spline->cvs);
    });
    std::ifstream kept(VOREL_TEST_DATA "/editors.txt");
    auto shape = found.begin();
    std::string name;
    // Names are quoted in the text since they can contain blanks. The number behind a name says
    // how many values follow.
    for (size_t count = 0; kept >> std::quoted(name) >> count; ++shape) {
        ASSERT_NE(shape, found.end()) << name;
        ASSERT_EQ(shape->first, name);
        ASSERT_EQ(shape->second.size(), count) << name;
        for (const double value : shape->second) {
            double wanted = 0;
            kept >> wanted;
            EXPECT_NEAR(value, wanted, 1e-6) << name;
        }
    }
    // Nothing may be left over: a shape that the text doesn't know fails here.
    EXPECT_EQ(shape, found.end());
    EXPECT_GT(found.size(), 15U);
}

/// One and two profiles, whole and in halves, from before each had results of its own.
TEST_F(KeptFiles, HaveRevolvedProfilesThatKeepTheirSurfaces) {
    hearthPacketFile in;
    retrieveAndMerge(in, VOREL_TEST_DATA "/revolves.wire", scene, false);
    ASSERT_TRUE(in.isOk());
    const auto surfaces = [] {
        std::set<Dag_node*> all;
        DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) {
            if (DAG_get_zq_surface(node)) all.insert(node);
        });
        return all;
    };
    const std::set<Dag_node*> before = surfaces();
    // Profiles times pieces, for the four revolves: 1 by 1, 1 by 2, 2 by 1 and 2 by 2 give 1 + 2 +
    // 2 + 4 = 9 surfaces.
    EXPECT_EQ(before.size(), 1U + 2 + 2 + 4);
    for (const char* name : {"profile11a", "profile12b", "profile21a", "profile22b"}) lift(name, 1);
    // Compares the nodes themselves and not their names: a surface that was deleted and made anew
    // would be another node.
    EXPECT_EQ(surfaces(), before);
    for (const MO_Command* command : MO_commands()) {
        EXPECT_EQ(command->status, 0);
        // The cast isn't checked, so revolves.wire may hold no other kind of command.
        const auto& revolve = static_cast<const Revolve&>(*command->object);
        const size_t count = revolve.profiles.size();
        // Groups exist only where there is something to group: one around the profiles if there
        // are several, and one for each profile if it is turned in several pieces.
        EXPECT_EQ(revolve.group.value != nullptr, count > 1);
        for (const ProfileToTurn& profile : revolve.profiles) {
            EXPECT_EQ(profile.surfaces.size(), size_t(revolve.pieces));
            EXPECT_EQ(profile.group.value != nullptr, revolve.pieces > 1);
            // A surface lies in the innermost group there is. Two profiles in halves have it under
            // the profile's group, two whole ones under that of the revolve, and a single whole
            // one has no parent, as both groups are null.
            for (Dag_node* surface : profile.surfaces)
                EXPECT_EQ(DAG_get_parent(surface), profile.group ? profile.group.value : revolve.group.value);
        }
    }
}

/// Places all over the surfaces that commands have made, in the world.
std::vector<qxLinear::Point> placesOfResults() {
    // Nine places for a surface and one for a curve, in the order of the commands and their
    // targets. Two lists can be compared index by index only while that order stays the same.
    std::vector<qxLinear::Point> places;
    for (const MO_Command* command : MO_commands())
        for (const MO_CmdReference* made = command->targets; made; made = made->next) {
            // Targets that are curves on a surface are left out. The copy is in world coordinates,
            // so places include the transforms of the nodes and of their parents.
            const auto shape = made->curve ? nullptr : MO_copy_world_surface(made->node);
            for (const double u : {0.1, 0.5, 1.})
                for (const double v : {0.1, 0.5, 1.})
                    if (shape)
                        places.push_back(nurbs::pointAt(*shape,
                                                        std::lerp(shape->u.start(), shape->u.end(), u),
                                                        std::lerp(shape->v.start(), shape->v.end(), v)));
            // A curve gives only the middle of its parameter range.
            if (const auto curve = made->curve ? nullptr : MO_copy_world_spline(made->node))
                places.push_back(nurbs::pointAt(*curve, std::midpoint(curve->start(), curve->end())));
        }
    return places;
}

/// Walls, flanges, tubes and fillets along lines inside mirrored panels, and in part: from before sides were mirrored with the panel.
TEST_F(KeptFiles, HaveResultsOnTheirSidesOfMirroredPanels) {
    hearthPacketFile in;
    retrieveAndMerge(in, VOREL_TEST_DATA "/mirrored.wire", scene, false);
    ASSERT_TRUE(in.isOk());
    const std::vector<qxLinear::Point> before = placesOfResults();
    EXPECT_GT(before.size(), 90U);
    // Expects the results where they were, moved by the given matrix. With the default matrix no
    // input has moved, so each command is executed anew first; otherwise nothing would have been
    // computed.
    const auto expectAt = [&](const qxLinear::AffineMatrix& move) {
        for (MO_Command* command : MO_commands()) {
            if (move == qxLinear::AffineMatrix()) MO_cmd_execute(command);
            EXPECT_EQ(command->status, 0) << command->row.name;
        }
        const std::vector<qxLinear::Point> now = placesOfResults();
        // Ends the check before the loop below could index beyond the shorter list.
        ASSERT_EQ(now.size(), before.size());
        for (size_t i = 0; i < now.size(); ++i) EXPECT_LT(distance(before[i] * move, now[i]), 1e-3) << i;
    };
    expectAt({});
    // The second round runs on a scene that was stored and read by the present code, so the sides
    // must survive in the new form as well as in the old one.
    reopen();
    expectAt({});
}

/// Scans, features, a corner and an end on the symmetry plane, from before inputs had results of their own, and were known by their places.
TEST_F(KeptFiles, HaveResultsThatStayWithTheirInputs) {
    hearthPacketFile in;
    retrieveAndMerge(in, VOREL_TEST_DATA "/scans.wire", scene, false);
    ASSERT_TRUE(in.isOk());
    const auto nodes = [] {
        // Holds each node with its name, so the comparison after the lifts notices nodes that were
        // added, replaced or renamed.
        std::map<Dag_node*, std::string> all;
        DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) { all.emplace(node, node->name); });
        return all;
    };
    const auto before = nodes();
    for (const char* name : {"floor", "left", "scan", "reference", "feature1", "upright"}) lift(name, 1);
    EXPECT_EQ(nodes(), before) << "each goes on in its own node";
    for (const MO_Command* command : MO_commands()) {
        EXPECT_EQ(command->status, 0) << command->row.name;
        if (const auto* fit = dynamic_cast<const FitScan*>(command->object.get())) {
            // Both ends and the curve between the corners must have found their nodes. Using at
            // makes a list that is too short throw instead of reading beyond its end.
            EXPECT_TRUE(fit->starts.at(0).result && fit->starts.at(1).result && fit->betweenCorners);
        } else if (const auto* refit = dynamic_cast<const RefitSurfaces*>(command->object.get())) {
            EXPECT_TRUE(refit->surfaces.at(0).copy && refit->surfaces.at(1).copy);
            EXPECT_EQ(refit->hidden.size(), 2U);
        } else if (const auto* modifier = dynamic_cast<const FeatureModifier*>(command->object.get())) {
            for (const Dag_node* result : modifier->results()) EXPECT_TRUE(result);
        } else if (const auto* corner = dynamic_cast<const CornerBlend*>(command->object.get())) {
            EXPECT_EQ(corner->blends.size(), 3U);
            EXPECT_TRUE(corner->patch);
        }
    }
}

/// A pane that was kept of a panel's offset lies below a window that was cut later, and is a little smaller. From before it knew that.
TEST_F(KeptFiles, HavePanesThatStayBelowTheirWindows) {
    hearthPacketFile in;
    retrieveAndMerge(in, VOREL_TEST_DATA "/panes.wire", scene, false);
    ASSERT_TRUE(in.isOk());
    std::map<std::string, Dag_node*> named;
    // The last of several nodes with one name wins. Asking for a name that isn't there gives null,
    // which the assertion below catches.
    DAG_for_each_behind(VO_getWorld(), [&](Dag_node* node) { named[node->name] = node; });
    Dag_node *const pane = named["off"], *const window = named["hole"];
    ASSERT_TRUE(pane && window);
    constexpr double kRadius = 3;
    // The window is resized twice, and after each update the pane has to have the same area, 9 pi
    // or about 28.27.
    for (const double smaller : {2.7, 2.}) {
        DagTransform transform = DAG_transform_get(window);
        transform.scale[0] = transform.scale[1] = smaller;
        DAG_transform_set(window, transform);
        MSG_send_dag_modified(window), MSG_send_update();
        double area = 0;
        // A trimmed surface can have several regions in a ring, so the areas of all are added up.
        zq_for_ring(DAG_get_first_trim_region(pane),
                    [&](const zq_face* face) { area += zq_mp_area_fac(face, 1e-9); });
        EXPECT_NEAR(area, M_PI * kRadius * kRadius, 0.01) << smaller;
    }
}

/// From before picks, radii, guides and copies stood with what they belong to.
TEST_F(KeptFiles, HaveAllThatBelongsToEachInput) {
    hearthPacketFile in;
    retrieveAndMerge(in, VOREL_TEST_DATA "/records.wire", scene, false);
    ASSERT_TRUE(in.isOk());
    const auto countNodes = [] {
        int count = 0;
        DAG_for_each_behind(VO_getWorld(), [&](Dag_node*) { ++count; });
        return count;
    };
    const int before = countNodes();
    // Counts the commands that one of the branches below recognised; without it a command that
    // became another class would be passed over in silence.
    int known = 0;
    for (MO_Command* command : MO_commands()) {
        // Executed before it is looked at, so the checks see what the present code makes of the
        // old inputs.
        EXPECT_EQ(MO_cmd_execute(command), 0) << command->row.name;
        const BaseCommand* const object = command->object.get();
        if (const auto* trim = dynamic_cast<const CurveTrim*>(object)) {
            ASSERT_EQ(trim->curves.size(), 2U);
            ++known;
            for (const size_t i : {0U, 1U}) {
                // The first curve has two picks and two pieces, the second one of each.
                EXPECT_EQ(trim->curves[i].picks.size(), 2 - i);
                ASSERT_EQ(trim->curves[i].pieces.size(), 2 - i);
            }
            // The first piece has to run from x = 2 to x = 6, which shows that the picks were
            // joined to the right curve and not merely counted.
            const zq_spline& first = *DAG_get_zq_spline(trim->curves[0].pieces[0].node);
            EXPECT_NEAR(first.cv(0)[0], 2, 1e-6);
            EXPECT_NEAR(first.cv(first.cvCount() - 1)[0], 6, 1e-6);
        } else if (const auto* round = dynamic_cast<const Round*>(object)) {
            ASSERT_EQ(round->edges.size(), 2U);
            ++known;
            // Different radii show that each edge kept its own.
            EXPECT_EQ(round->edges[0].radius.maxValue(), 3);
            EXPECT_EQ(round->edges[1].radius.maxValue(), 5);
        } else if (const auto* editor = dynamic_cast<const ShapeEditor*>(object)) {
            ASSERT_EQ(editor->points.size(), 1U);
            ++known;
            ASSERT_TRUE(editor->points[0].positionGuide && !editor->points[0].directionGuide);
            // The guide writes its place into this array; 7 along x tells it from the other guide
            // in the scene.
            double place[3] = {};
            (*editor->points[0].positionGuide)->position(place);
            EXPECT_EQ(place[0], 7) << "the second one";
        } else if (const auto* reform = dynamic_cast<const Reform*>(object)) {
            ASSERT_TRUE(reform->guides.size() == 2 && reform->toolCurves.size() == 2);
            ++known;
            EXPECT_EQ(reform->guides[1].setting, 2);
            EXPECT_TRUE(reform->toolCurves[0].followed && !reform->toolCurves[1].followed);
        } else if (const auto* divided = dynamic_cast<const TrimPatchwork*>(object)) {
            EXPECT_EQ(divided->pieces.size(), 2U);
            ++known;
            EXPECT_EQ(divided->patches.size(), 6U);
            EXPECT_GT(divided->drawn.size(), 0U);
        } else if (const auto* piece = dynamic_cast<const DividedPiece*>(object)) {
            EXPECT_EQ(piece->curves.size(), 1U);
            ++known;
        }
    }
    // Six commands in all have to pass through the branches, one for each kind.
    EXPECT_EQ(known, 6);
    EXPECT_EQ(countNodes(), before) << "each goes on in its own node";
}

TEST_F(KeptFiles, HaveGraphs) {
    using qxVantor::GraphCommand;
    hearthPacketFile in;
    retrieveAndMerge(in, VOREL_TEST_DATA "/graphs.wire", scene, false);
    ASSERT_TRUE(in.isOk());
    std::vector<const GraphCommand*> graphs;
    // An unchecked cast again: the file may hold nothing but graph commands.
    for (const MO_Command* command : MO_commands())
        graphs.push_back(static_cast<const GraphCommand*>(command->object.get()));
    ASSERT_EQ(graphs.size(), 2U);
    // One class serves two commands, which differ only in their number, so both numbers have to
    // come back.
    EXPECT_EQ(graphs[0]->command()->row.number, GraphCommand::kNumber);
    EXPECT_EQ(graphs[1]->command()->row.number, GraphCommand::kPlayerNumber);
    EXPECT_EQ(graphs[0]->session, (qxVantor::Uuid{1, 2, 3, 4}));
    // Only the last part of the path is compared, so the folder before it doesn't matter.
    EXPECT_EQ(std::filesystem::path(graphs[0]->script).filename(), "else");
    ASSERT_EQ(graphs[0]->inputs.size(), 4U);
    const auto& objects = graphs[0]->inputs[0].objects;
    ASSERT_EQ(objects.size(), 5U);
    // Each object refers to something in the scene, and the reference has to be found again after
    // the merge. The kind is printed to tell which one was lost.
    for (const auto& object : objects) EXPECT_TRUE(object.isThere()) << static_cast<int>(object.kind);
    EXPECT_EQ(objects[4].numbers[0], 1);
    EXPECT_EQ(graphs[0]->inputs[1].text, "a:1,b:2");
    // The array is compared as a whole, so the order of the four numbers counts too.
    EXPECT_EQ(graphs[0]->inputs[2].numbers, (std::array{2.5, 0., 10., 0.5}));
    ASSERT_EQ(graphs[0]->results.size(), 1U);
    EXPECT_EQ(graphs[0]->results[0].shapes.size(), 5U);
    EXPECT_EQ(graphs[0]->results[0].hidden.size(), 3U);
}

/// From before they had folders, masks cut other layers, and shapes had strokes.
TEST_F(KeptFiles, HaveCanvases) {
    hearthPacketFile in;
    retrieveAndMerge(in, VOREL_TEST_DATA "/canvas.wire", scene, false);
    ASSERT_TRUE(in.isOk());
    const SID_Canvas* const canvas = SID_first();
    // The sizes are checked first because the lines below index the layers; the pointer comes
    // before them, as a scene without a canvas gives null.
    ASSERT_TRUE(canvas && canvas->painting.layers.size() == 3 && canvas->texts.size() == 1);
    EXPECT_EQ(canvas->painting.layers[2].mode, PaintMode::Mask);
    EXPECT_TRUE(canvas->painting.folders.empty());
    // The layers are put together into one picture, so the pixels show that the mask still has its
    // former effect. They are compared exactly: even 127 becoming 128 in one channel is a failure.
    const PaintPicture seen = SID_seen(*canvas);
    EXPECT_EQ(seen.pixel(5, 5), (PaintPixel{255, 255, 255, 255}));
    EXPECT_EQ(seen.pixel(120, 20), (PaintPixel{128, 128, 255, 255}));
    EXPECT_EQ(seen.pixel(40, 40), (PaintPixel{255, 127, 127, 255}));
}

/// Files once knew lights by their nodes alone.
TEST_F(KeptFiles, LightsWithoutALookAreWhatTheirHandlesAreFor) {
    hearthPacketFile in;
    retrieveAndMerge(in, VOREL_TEST_DATA "/everything.wire", scene, false);
    ASSERT_TRUE(in.isOk());
    int lights = 0;
    for (TiteratorShaderList each(false); each.notAtEnd(); each.next()) {
        if (!each.light()) continue;
        // The type has to be found from the handles that the light has in the scene, since the
        // file doesn't give it.
        EXPECT_EQ(each.light()->look->type, AR_LightType::Spot);
        ++lights;
    }
    // The loop would pass without any light, so their number is checked too.
    EXPECT_EQ(lights, 1);
}

}  // namespace
