// Scene files without checksums: whatever their bytes say, they are refused or read, and what was read can be used.
#include <unistd.h>

#include <array>
#include <filesystem>
#include <fstream>

#include "application/undo.h"
#include "base/files.h"
#include "files/native/interfaces.h"
#include "files/native/packet_file.h"
#include "files/native/retrieve.h"
#include "native/full_scene.h"

namespace {

const std::string& scenePath() {
    static const std::string path = qxOS::CreateTemporaryFileName() + ".wire";
    return path;
}

/// Small scenes, each with things of its own: changes to them meet something more often than in a large one.
void writeSeeds(const std::string& folder) {
    static constexpr auto showCamera = [] {
        AR_camera_info* camera = DAG_new_camera_record();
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
    constexpr std::array<void (*)(), 10> scenes = {showEverything,     [] { showTrimmedPlate(); },
                                                   [] { showLine(); }, [] { showShell(); },
                                                   showCamera,         showInstances,
                                                   showShaders,        showSkeletons,
                                                   showClusters,       showAnimation};
    for (size_t i = 0; i < scenes.size(); ++i) {
        VO_Universe* scene = VO_createUniverse_nostage();
        scenes[i]();
        hearthPacketFile file;
        file.storeAllModel(folder + "/seed" + std::to_string(i) + ".wire", false);
        VO_freeUniverse(&scene, false);
    }
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
    for (int i = 1; i < *count; ++i) {
        const std::string folder = (*arguments)[i];
        if (std::filesystem::is_directory(folder) && std::filesystem::is_empty(folder)) {
            writeSeeds(folder);
            break;
        }
    }
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    std::ofstream(scenePath(), std::ios::binary)
        << std::string_view(reinterpret_cast<const char*>(bytes), size);
    VO_Universe* scene = VO_createUniverse_nostage();

    hearthPacketFile whole;
    retrieveAndMerge(whole, scenePath().c_str(), scene, false);
    if (whole.isOk()) {  // once more, beside the same names and without what can be left out
        const hpfRetrieveOptions options = hpf_retrieveOptions;
        hpf_retrieveOptions.cameras = hpf_retrieveOptions.lights = hpf_retrieveOptions.windows = false;
        hpf_retrieveOptions.layers = false;
        hearthPacketFile part;
        retrieveAndMerge(part, scenePath().c_str(), scene, false);
        hpf_retrieveOptions = options;
        hearthPacketFile again;
        again.storeAllModel(scenePath(), false);
    }
    VO_freeUniverse(&scene, false);
    std::filesystem::remove(scenePath());
    return 0;
}
