// Scene files without checksums: whatever their bytes say, they are refused or read, and what was read can be used.
#include <unistd.h>

#include <array>
#include <filesystem>
#include <fstream>

#include "application/undo.h"
#include "base/os/files.h"
#include "commands/commands.h"
#include "commands/surfaces/extrude.h"
#include "commands/surfaces/intersect.h"
#include "commands/surfaces/project.h"
#include "commands/surfaces/revolve.h"
#include "commands/surfaces/skin.h"
#include "construction/points/points_in_space.h"
#include "construction/points/points_on_nodes.h"
#include "events/events.h"
#include "files/native/interfaces.h"
#include "files/native/packet_file.h"
#include "files/native/retrieve.h"
#include "native/full_scene.h"
#include "seeds.h"

namespace {

// The name is chosen at the first call and stays for the whole run, so writing, both readings and
// the removal mean the same file.
const std::string& scenePath() {
    static const std::string path = qxOS::CreateTemporaryFileName() + ".wire";
    return path;
}

template <class Kind>
Kind& install(std::unique_ptr<Kind> made) {
    // Taken before the pointer is given away below. Moving a unique_ptr leaves the object where it
    // is, so the reference still holds afterwards.
    Kind& kind = *made;
    // Adding comes first, as it hands the object over; then the command is run, so callers can use
    // its results right away, as showCurvesOnSurfaces does with the extruded surface.
    MO_cmd_install(MO_cmd_add(Kind::kNumber, std::move(made)));
    MO_cmd_execute(kind.command());
    return kind;
}

// The line runs from (x,1,-1) to (x,2,1) and so passes through the plane z = 0 halfway, at
// (x,1.5,0).
Dag_node* showUpright(double x) {
    const double from[] = {x, 1, -1}, to[] = {x, 2, 1};
    return show(DAG_new_spline_node(zq_bs_line_2pt(from, to), "upright"));
}

/// A surface between two curves, and one around an axis that rests on them.
void showSurfacesOfCurves() {
    Dag_node *left = showUpright(1), *right = showUpright(2);
    auto skin = std::make_unique<Skin>();
    skin->sections = {MoContact{DagNodeInstance(left)}, MoContact{DagNodeInstance(right)}};
    install(std::move(skin));
    auto revolve = std::make_unique<Revolve>();
    revolve->profiles = {MoContact{DagNodeInstance(right)}};
    // The axis starts at a point that sits on the left curve and goes to one that is free in
    // space. Since the skin uses both curves as well, the two commands in this seed share what
    // they are built from.
    revolve->points = {qx::Reference(new qxDMD::Point(new qxDMD::DagCurvePoint(DagNodeInstance(left)))),
                       qxDMD::SpacePoint::createPoint({1, 0, 9})};
    install(std::move(revolve));
}

/// A wall through a plate, and what it and a curve leave there.
void showCurvesOnSurfaces() {
    Dag_node *left = showUpright(1), *plate = show(DAG_new_surface_node(newPlate(), "plate"));
    const double from[] = {1, 1, 0}, to[] = {2, 2, 0};
    auto extrude = std::make_unique<Extrude>();
    extrude->shape = MoContact{DagNodeInstance(show(DAG_new_spline_node(zq_bs_line_2pt(from, to), "line")))};
    extrude->path = MoContact{DagNodeInstance(left)};
    auto intersect = std::make_unique<Intersect>();
    // The extrusion has to run before the intersection is filled in, because the wall is its
    // result.
    Dag_node* wall = install(std::move(extrude)).surface;
    intersect->first = wall, intersect->target = plate;
    install(std::move(intersect));
    auto project = std::make_unique<Project>();
    project->curves = {MoContact{DagNodeInstance(left)}}, project->surface = plate;
    install(std::move(project));
}

}  // namespace

/// Small scenes, each with things of its own: changes to them meet something more often than in a large one.
void writeSeeds(const std::string& folder) {
    // None of these lambdas captures anything, so they turn into the plain function pointers that
    // the array below holds.
    static constexpr auto showCamera = [] {
        AR_camera_info* camera = DAG_new_camera_record();
        // The three nodes are made from one camera record, and the windows then get that same
        // record.
        for (Dag_node* node :
             {DAG_new_camera_up(camera), DAG_new_camera_view(camera), DAG_new_camera_eye(camera)})
            show(node);
        showWindows(camera);
    };
    static constexpr auto showInstances = [] {
        Dag_node* group = show(DAG_new_node("group"));
        DAG_insert_below(group, DAG_new_node("part"));
        DAG_insert_instance(group, DAG_new_node("copy"));
    };
    static constexpr auto showShaders = [] {
        Dag_node* plate = show(DAG_new_surface_node(newPlate(), "plate"));
        const float corners[] = {0, 0, 0, 1, 0, 0, 0, 1, 0};
        const int32_t triangle[] = {0, 1, 2};
        MO_Mesh* mesh = MO_meshCreateFromArrays(3, corners, 1, triangle);
        Dag_node* polygons = show(DAG_new_polyset(new PS_Polyset(mesh->mesh), "polygons"));
        MO_meshFree(mesh);
        showLooks(plate, polygons, make_light(AR_LightType::Spot, 1, 2, 3));
    };
    static constexpr auto showBlendCurve = [] { showBlend(showLine(), showTrimmedPlate()); };
    // The size must match the list: with fewer entries the rest would be null pointers, and the
    // loop calls them all. The small lambdas around functions such as showLine drop the node that
    // these return, since the pointers are to functions returning nothing.
    constexpr std::array<void (*)(), 13> scenes = {showEverything,       [] { showTrimmedPlate(); },
                                                   [] { showLine(); },   [] { showShell(); },
                                                   showCamera,           showInstances,
                                                   showShaders,          showSkeletons,
                                                   showClusters,         showAnimation,
                                                   showSurfacesOfCurves, showCurvesOnSurfaces,
                                                   showBlendCurve};
    for (size_t i = 0; i < scenes.size(); ++i) {
        // A new universe for each seed keeps the things of one scene out of the next file.
        VO_Universe* scene = VO_createUniverse_nostage();
        scenes[i]();
        hearthPacketFile file;
        file.storeAllModel(folder + "/seed" + std::to_string(i) + ".wire", false);
        VO_freeUniverse(&scene, false);
    }
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    std::ofstream(scenePath(), std::ios::binary)
        << std::string_view(reinterpret_cast<const char*>(bytes), size);
    VO_Universe* scene = VO_createUniverse_nostage();

    hearthPacketFile whole;
    retrieveAndMerge(whole, scenePath().c_str(), scene, false);
    // A refused file goes straight to the clean-up. Only what was read has its commands run,
    // followed by one update for all of them.
    if (whole.isOk()) {
        for (MO_Command* command : MO_commands()) MO_cmd_execute(command);
        MSG_send_update();
        // Once more, beside the same names and without what can be left out.
        const hpfRetrieveOptions options = hpf_retrieveOptions;
        hpf_retrieveOptions.cameras = hpf_retrieveOptions.lights = hpf_retrieveOptions.windows = false;
        hpf_retrieveOptions.layers = false;
        hearthPacketFile part;
        // The same file is read again into the scene that the first reading filled. Whether this
        // works is not asked: the scene has to be storable either way.
        retrieveAndMerge(part, scenePath().c_str(), scene, false);
        hpf_retrieveOptions = options;
        hearthPacketFile again;
        // Storing replaces the input file, so it must come after the second reading.
        again.storeAllModel(scenePath(), false);
    }
    VO_freeUniverse(&scene, false);
    std::filesystem::remove(scenePath());
    return 0;
}
