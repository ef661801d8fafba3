// A small scene with one of everything that files carry.
#pragma once
#include <array>
#include <cstring>
#include <string>

#include "base/os/memory.h"
#include "construction/blends/blend_curves.h"
#include "construction/points/points_on_nodes.h"
#include "display/entities/curve_points.h"
#include "display/entities/shown.h"
#include "display/entities/surface_points.h"
#include "display/measures/surface_continuity.h"
#include "display/views/windows.h"
#include "geometry/meshes/meshes.h"
#include "geometry/trims/trim_records.h"
#include "meshes/polyset.h"
#include "motion.h"
#include "nurbs/build.h"
#include "nurbs/curves/conics.h"
#include "nurbs/faces/faces.h"
#include "scene/described/curve_attributes.h"
#include "scene/edits.h"
#include "scene/hanging/hangers.h"
#include "scene/hanging/metadata.h"
#include "scene/hanging/program_data.h"
#include "scene/layers/categories.h"
#include "scene/layers/table.h"
#include "scene/look/render_info.h"
#include "scene/node.h"
#include "scene/places/transform.h"
#include "scene/sets/sets.h"
#include "scene/shapes/geometry.h"
#include "scene/shapes/polysets.h"
#include "scene/shapes/surface_curves.h"
#include "scene/viewing/cameras.h"
#include "scene/viewing/lights.h"
#include "shading/assignment.h"
#include "shading/records.h"
#include "shading/render_info.h"
#include "universe/environment.h"
#include "universe/universe.h"

// Puts the node directly behind the world node, so the scene lists its nodes in reverse order of
// their making: what is shown last comes first when a walk starts at world->next. Returning the
// node lets it be made, shown and kept in one expression.
inline Dag_node* show(Dag_node* node) {
    DAG_insert_beside(VO_getWorld(), node);
    return node;
}

// Flat and of degree one both ways, 4 by 3 in the plane z = 0, with both parameters running from 0
// to 1. The caller owns it: most hand it on to a new node, while showShell releases its own.
inline zq_surface* newPlate() {
    zq_surface* plate = zq_bld_srf(3, 1, 1, 1, 1, 1, ZQ_FORM_OPEN, ZQ_FORM_OPEN);
    plate->u.knots = plate->v.knots = {0, 1};
    const double corners[4][4] = {{0, 0, 0, 1}, {4, 0, 0, 1}, {0, 3, 0, 1}, {4, 3, 0, 1}};
    // Copies 4 points of 4 numbers each, so cvs must already hold 16 doubles from zq_bld_srf.
    std::memcpy(plate->cvs.data(), corners, sizeof corners);
    return plate;
}

// A closed square with straight sides: five points, the first repeated at the end, at the knots 0
// to 4. Each corner thus lies at a whole parameter, and 1.5 is the middle of the second side; for
// newOutline(1, 2) that is the place (2, 1.5).
inline zq_spline* newOutline(double from, double to) {
    const double knots[] = {0, 1, 2, 3, 4};
    const double points[5][4] = {
        {from, from, 0, 1}, {to, from, 0, 1}, {to, to, 0, 1}, {from, to, 0, 1}, {from, from, 0, 1}};
    return zq_bs_data(3, 1, 4, 1, knots, points[0]);
}

/// A plate that is trimmed in two stages, with a curve on it.
inline Dag_node* showTrimmedPlate() {
    Dag_node* node = show(DAG_new_surface_node(newPlate(), "trimmed"));
    // Drawn before the trims are made, because an edge of the second stage refers to it further
    // down.
    MO_Curve_on_Surface* drawn = DAG_create_curve_on_surface(node, newOutline(0.2, 0.4));
    // 0.1 has no exact binary form, so a coordinate that loses digits on its way through a file
    // comes back as a different number.
    drawn->points[1][2] = 0.1;
    drawn->uvPoint[1] = 0.3;
    MO_cos_set_pid(drawn, 1);
    // The first loop follows the border of the plate's parameter square, the second is a smaller
    // square from 0.5 to 0.7 within it.
    zq_curve* loops[] = {zq_crv_bs(newOutline(0, 1)), zq_crv_bs(newOutline(0.5, 0.7))};
    zq_face* face = zq_face_crv_uv_arr_t(DAG_get_zq_surface(node), 2, loops, 1e-6, nullptr);
    DAG_add_zq_face(node, face);
    MO_trim_region_set_pid(face, 2);
    Trim_info* trims = DAG_get_trim_face(node);
    trims->currentStage = 2;
    MO_trim_record_set_stage_faces(trims, 2);  // there are none of the first one
    MO_trim_region_set_pid(MO_trim_record_stage_faces(trims, 2), 3);
    MO_trim_record_add_pick(trims, 2, 0.1, 0.9, TrimSide::Discard);
    // Stages count from 1 in the calls but from 0 in the vector, so stages[1] is stage 2. It is
    // changed as a copy and handed back through the setter. picks[0] exists only because a pick
    // was added just before.
    TrimStage second = *trims->stages[1];
    second.picks[0].edges.push_back({KnownCurve(drawn), {{0.25, 0.75, false}}});
    second.owner = 7;
    MO_trim_record_set_stage(trims, 2, std::move(second));
    return node;
}

/// Bytes of a program's.
inline void hangBytes(Hanger*& list, const char* text) {
    // Counts the closing zero too, so what is stored is a complete C string: "on a window" has 11
    // characters and takes 12 bytes.
    const auto size = static_cast<int32_t>(std::strlen(text) + 1);
    // The list is passed by reference because insert_hanger returns the list to go on with;
    // without the assignment the caller would keep the old head.
    list = insert_hanger(list, HL_BLIND_DATA, 6,
                         MO_copy_data_block({HL_BLIND_DATA, size, const_cast<char*>(text)}));
}

/// With an attribute and bytes on its control nodes.
inline Dag_node* showLine() {
    Dag_node* line = show(DAG_new_spline_node(newOutline(1, 2), "line"));
    auto* record = static_cast<LineAttributes*>(MO_alloc_attribute(ATTRIBUTE_LINE, 3));
    // A third can't be written exactly in binary either, so this field shows whether doubles keep
    // all their digits.
    record->LineFields::second[2] = 1 / 3.0;
    const double middle[] = {1, 2, 3};
    MO_add_key_point(record, KEY_MIDDLE, true, 0x100, middle);
    // keyPoints is set only once a key point was added, so this has to stay behind
    // MO_add_key_point.
    record->keyPoints->flags = 0x11;
    MO_attach_attribute(DAG_get_zq_spline(line), record);
    hangBytes(zq_cv_node(DAG_get_zq_spline(line), 3)->hangers, "on a control node");
    return line;
}

/// Of one face, which has an identifier.
inline Dag_node* showShell() {
    zq_surface* plate = newPlate();
    zq_shell* shell = zq_sh_srf(plate);
    // The plate is released as soon as the shell is made, so from here on only the shell may be
    // used.
    zq_db_srf(&plate);
    MO_trim_region_set_pid(shell->first, 4);
    return show(DAG_new_shell_node(shell, "shell"));
}

/// A window with that camera, one that magnifies it, and one that floats.
inline void showWindows(AR_camera_info* camera) {
    VO_Universe* const universe = VO_getUniverse();
    Winlayer* const main = WIN_find_layer(universe, WIN_MAIN_LAYER);
    Winlayer* const floating = WIN_layer_create(WIN_FIRST_FLOATING_LAYER + 1, universe, 300, 200);
    // The main layer stands in the list twice and so gets two windows, the floating one gets a
    // single window. All are added before references to them are taken.
    for (Winlayer* layer : {main, main, floating}) layer->windows.push_back(std::make_unique<VO_Window>());
    // Indices 0 and 1 are the windows just added only while the main layer had none before, so
    // this is to be called once for a universe.
    VO_Window &front = *main->windows[0], &magnifier = *main->windows[1];
    front.camera = camera;
    front.flags |= WIN_PERSPECTIVE;
    // Bit 43 lies beyond 32 bits, so modes that were cut to 32 would lose it. The shifted one has
    // to be a uint64_t, since an int can't be shifted that far.
    front.drawModes = uint64_t{1} << 5 | uint64_t{1} << 43;
    front.box[3] = 1 / 3.0;
    front.size[1] = 480;
    magnifier.parent = &front;
    magnifier.flags |= WIN_CHILD;
    // The slot only points at the magnifier; the layer's list of windows owns it.
    main->slots[4] = &magnifier;
    for (const char* text : {"on a window", "as well", "and again"}) hangBytes(front.hangers, text);
}

/// A shader with a texture in space and an image, and others made of it. The plate wears them, and one polygon.
inline void showLooks(Dag_node* plate, Dag_node* polygons, AR_LightInfo* light) {
    AR_ShaderInfo* standard = Ir_get_default_shader();
    standard->density = 2;
    // The environment is the first entry of the shader list, which is why the head's record can be
    // cast to it.
    static_cast<AR_EnvironmentInfo*>(VO_getShaderList()->record)->intensity = 3;
    AR_ShaderInfo* paint = Ir_new_shader(standard);
    paint->name = "paint";
    paint->density = 7;
    IR_ShaderEntry* entry = Ir_new_shader_entry(paint);
    hangBytes(entry->hangers, "on a shader");
    IR_ShaderEntry* wood = Ir_map_texture(entry, "color", Ir_CreateTexture("sWood"));
    hangBytes(wood->hangers, "on a texture");
    // The wood is a texture in space, so its entry's record has a node, and its place is kept
    // there. Readers recognise it by the 3 along z.
    DAG_transform_set(static_cast<AR_TextureInfo*>(wood->record)->node, {.translation = {1, 2, 3}});
    Ir_map_texture(entry, "bump", Ir_CreateTexture("file"));
    // The file texture is reached through the shader's bump channel, which is filled only by the
    // mapping in the line above.
    paint->bump.texture->data.as<AR_FileTexture>()->image = "dents.tif";

    AR_LayeredShaderInfo* layered = Ir_new_layeredshader(nullptr);
    AR_SwitchShaderInfo* switched = Ir_new_switchshader(nullptr);
    for (AR_ShaderInfo* shader : {paint, standard}) Ir_add_shader_to_layeredshader(layered, shader);
    Ir_add_shader_to_switchshader(switched, paint);
    // Only paint was added to the switch by hand; the default shader is then made the one that it
    // shows.
    Ir_switchshader_activate_shader_by_info_without_reorder(switched, standard);
    Ir_new_shader_entry(layered);
    Ir_new_shader_entry(switched);
    Ir_assign_layered_shader(plate, layered);
    // Only polygon 0 gets the paint, so the polyset has a look for a part beside the one for the
    // whole.
    Ir_assign_polygon_shader(polygons, std::array{0}, paint);
    // With true the plate gets render info if it has none; with false the result may be null.
    IR_link_object_light(DAG_get_render_info(plate, true), light);
    Ir_light_look(light)->type = AR_LightType::Spot;
    Ir_get_shader_entry_for_light(light);
    (*AR_plugin_data())["renderer"] = "of the scene";
}

/// One of each kind that there is.
inline void showDisplayables(Dag_node* plate, Dag_node* line) {
    Dag_node* piece = show(DAG_new_surface_node(newPlate(), "piece"));
    DAG_create_curve_on_surface(piece, newOutline(0.2, 0.4));
    DISP_add_to_list(DISP_create_continuity_check(MoContact(DagNodeInstance(plate), MO_CmdContact::AtU, 1),
                                                  MoContact(DagNodeInstance(piece), MO_CmdContact::AtU, 1)));
    DISP_add_to_list(DISP_create_surface_point(plate, 0.25, 0.75));
    DISP_add_to_list(DISP_create_curve_point(line, 2.5));
    // Needs the curve that showTrimmedPlate drew on the plate. DISP_add_to_list returns what it
    // was given, so this one can be hidden at once, and the list holds both shown and hidden
    // entries.
    DISP_hide(DISP_add_to_list(DISP_create_cos_point(DAG_get_curves_on_surface(plate), 1.5)));
}

/// From a curve to a surface.
inline void showBlend(Dag_node* curve, Dag_node* surface) {
    MO_Blend_Curve* blend = MO_blend_curve_create();
    MO_Blend_Curve_Pt* from = MO_blend_curve_append(blend, {0, 0, 2});
    MO_Blend_Curve_Pt* to = MO_blend_curve_append(blend, {1, 1, 0});
    MO_blend_point_attach(from, new qxDMD::DagCurvePoint(DagNodeInstance(curve), 1.5));
    MO_blend_point_attach(to, new qxDMD::SurfacePoint(DagNodeInstance(surface), 0.2, 0.3));
    MO_blend_point_set_kind(to, MO_Blend_Curve_Pt::OnGround);
    // Runs only after both ends are attached, so that the blend is computed from the curve and the
    // surface and not from the loose places given above.
    blend->runNow();
}

/// Into the current universe.
inline void showEverything() {
    LayerTable& table = *VO_getUniverse()->layers;
    // Numbers are kept instead of pointers, and each use looks the layer up again. In a fresh
    // table they come out as 1 for the folder, 2 and 3 for the layers in it.
    const int folder = layer_table_create_folder(table), first = layer_table_create_layer(table),
              second = layer_table_create_layer(table);
    for (const int number : {first, second})
        layer_table_move_under(table, layer_table_find(table, folder), layer_table_find(table, number));
    MO_Layer& layer = *layer_table_find(table, first);
    layer_set_name(table, layer, "chrome");
    const LayerColour colour = {10, 20, 30, 40};
    layer_set_colour(table, layer, &colour);
    layer.symmetryPlane = {.origin = {0, 0.1, 0}, .normal = {1, 0, 0}};
    layer_set_pickable(table, *layer_table_find(table, second), false);
    // Nodes made from here on land on the second layer, so this must come before the first of
    // them. The line is moved to the first layer by hand, to have nodes on both.
    layer_table_set_creation_layer(table, second);
    MO_Category* category = MO_category_new("shiny");
    MO_category_add_member(category, folder);
    category->colour = colour;

    Dag_node* plate = showTrimmedPlate();
    showShell();
    Dag_node* line = showLine();
    line->layer = first;
    showDisplayables(plate, line);
    Dag_node* group = show(DAG_new_node("group"));
    DAG_insert_below(group, DAG_new_node("part"));
    DAG_insert_instance(group, DAG_new_node("copy"));
    MO_node_set_pid(group, 3);
    auto* metadata = qxDMD::DagNodeMetadata::getOrCreate(group, "paint");
    metadata->add("maker", "studio");
    metadata->addKeyed({"weight", "1.5 kg", "weight", 1.5});
    metadata->addKeyed({"steps", "two", "steps", std::vector<double>{1, 2 / 3.0}});

    const float corners[] = {0, 0, 0, 1, 0, 0, 0, 1, 0.1f};
    const int32_t triangle[] = {0, 1, 2};
    MO_Mesh* mesh = MO_meshCreateFromArrays(3, corners, 1, triangle);
    MO_meshEnsureNormals(mesh);
    show(DAG_new_mesh(mesh, "mesh"));
    auto* polyset = new PS_Polyset(mesh->mesh);
    Dag_node* polygons = show(DAG_new_polyset(polyset, "polyset"));
    AR_camera_info* camera = DAG_new_camera_record();
    // Three nodes share the one camera record, so a file has to store it once and join all of them
    // to it again.
    for (Dag_node* node :
         {DAG_new_camera_up(camera), DAG_new_camera_view(camera), DAG_new_camera_eye(camera)})
        show(node);
    showWindows(camera);
    auto* light = qx::newRecord<AR_LightInfo>();
    const double point[] = {1, 2, 3};
    show(DAG_new_light_handle("spotup", light, point));
    show(DAG_new_light_handle("spotview", light, point));
    show(DAG_new_light_node(light, "light"));
    hangBytes(camera->hangers, "on a camera");
    hangBytes(light->hangers, "on a light");
    // A float, not a double: printed with 17 digits it reads 0.69999998807907104.
    VO_getEnvironmentSettings()->offset[1] = 0.7F;
    showLooks(plate, polygons, light);

    // Sets come last, since their items point at records of the nodes made above. An item inside a
    // node names that node as well; the line, which is itself a node, gives null.
    ST_addItem(ST_findOrCreateSet("corner", true), ST_SURFACE_CV, zq_cv_node(DAG_get_zq_surface(plate), 1, 0),
               plate);
    ST_addItem(ST_findOrCreateSet("drawn", true), ST_CURVE_ON_SURFACE, DAG_get_curves_on_surface(plate),
               plate);
    ST_addItem(ST_findOrCreateSet("vertex", true), ST_MESH_VERTEX, polyset->vertexRecord(2), polygons);
    ST_addItem(ST_findOrCreateSet("shown", true), ST_CAMERA, camera, camera->eyeNode);
    ST_addItem(ST_findOrCreateSet("lit", true), ST_LIGHT, light, light->node);
    Set* chosen = ST_findOrCreateSet("chosen", true);
    ST_addItem(chosen, ST_NODE, line, nullptr);
    ST_setExclusive(chosen, true);
    showMotion();
    showBlend(line, plate);
}
