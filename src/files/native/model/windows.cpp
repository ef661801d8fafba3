// Modelling windows, with the layers that they lie in. They stand behind the graph, which brings their cameras.
#include "display/views/windows.h"

#include <algorithm>

#include "display/views/camera_list.h"
#include "files/native/model/hangers.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "scene/viewing/cameras.h"
#include "universe/universe.h"

namespace {

constexpr uint64_t modes(std::initializer_list<int> numbers) {
    uint64_t bits = 0;
    for (const int number : numbers) bits |= uint64_t{1} << number;
    return bits;
}
// Ways of drawing that a session has to prepare first, shading above all.
constexpr uint64_t kModesOfSession = modes({10, 12, 22, 23, 24, 25, 26, 29, 31, 32, 35, 45});
constexpr uint64_t kMatchedView = modes({35});
constexpr uint32_t kMatchedViewMark = 0x8000;

void freeWindow(VO_Window* window) {
    delete window;
}

void readWindow(hpfReadInterface& read) {
    auto* window = new VO_Window;
    read.io.defineReference<freeWindow>(window);
    const auto* camera = read.io.lookAtReference<AR_camera_info>();
    const bool isOwned = camera && (camera->eyeNode || camera->viewNode || camera->upNode);
    window->camera = isOwned ? const_cast<AR_camera_info*>(camera) : nullptr;
    read.io(*window);
    if (window->drawModes & kMatchedView) window->flags &= ~kMatchedViewMark;
    window->drawModes &= ~kModesOfSession;
    readHangers(read, window->hangers);
}
const hpfPacketKind windows("qx.ht.window", readWindow);

void readLayers(hpfReadInterface& read) {
    auto list = std::make_shared<WinlayerList>();
    while (read.io.getBool()) {
        list->layers.push_back(std::make_unique<Winlayer>());
        Winlayer& layer = *list->layers.back();
        read.io(layer);
        while (read.io.getBool()) {
            auto* window = read.io.takeReference<VO_Window>();
            auto* parent = read.io.lookAtReference<VO_Window>();
            if (!window) continue;
            window->parent = parent;
            layer.windows.emplace_back(window);
        }
        for (VO_Window*& slot : layer.slots) slot = read.io.lookAtReference<VO_Window>();
    }
    WIN_forget_strangers(*list);  // a damaged file can name windows that nobody keeps
    read.universe().windowLayers = std::move(list);
}
const hpfPacketKind layers("qx.ht.windowList", readLayers);

/// The animation of windows names cameras by their numbers.
void readCameraNumbers(hpfReadInterface& read) {
    auto list = std::make_shared<CameraList>();
    while (const int32_t number = read.io.getInt())
        if (auto* camera = const_cast<AR_camera_info*>(read.io.lookAtReference<AR_camera_info>()))
            if (camera->eyeNode || camera->viewNode || camera->upNode) list->add(number, camera);
    read.universe().cameras = std::move(list);
}
const hpfPacketKind cameraNumbers("qx.ht.cameraNumbers", readCameraNumbers);

void writeCameraNumbers(hpfWriteInterface& out, const CameraList& list) {
    out.io.startPacket(cameraNumbers.name, nullptr);
    for (const auto& [number, camera] : list.byNumber()) {
        out.io(number);
        out.io.writeReference(camera);
    }
    out.io(int32_t{0});
    out.io.endPacket();
}

void writeWindow(hpfWriteInterface& out, const VO_Window& window) {
    out.io.startPacket(windows.name, &window);
    out.io.writeReference(window.camera);
    out.io(window);
    writeHangers(out, window.hangers);
    out.io.endPacket();
}

void writeLayer(hpfWriteInterface& out, const Winlayer& layer) {
    out.io(true, layer);
    for (const auto& window : layer.windows) {
        if (!out.stores(window.get())) continue;
        out.io(true);
        out.io.writeReference(window.get());
        out.io.writeReference(window->parent);
    }
    out.io(false);
    for (const VO_Window* slot : layer.slots) out.io.writeReference(slot);
}

}  // namespace

void hpfStoreWindows(hpfWriteInterface& out, VO_Universe& universe) {
    if (universe.cameras && !universe.cameras->byNumber().empty()) writeCameraNumbers(out, *universe.cameras);
    if (!universe.windowLayers) return;
    const auto isStored = [&](const auto& layer) {
        const bool isKind = layer->number == WIN_MAIN_LAYER || layer->number >= WIN_FIRST_FLOATING_LAYER;
        return isKind && std::ranges::any_of(layer->windows,
                                             [&](const auto& window) { return out.stores(window.get()); });
    };
    std::vector<const Winlayer*> stored;
    for (const auto& layer : universe.windowLayers->layers)
        if (isStored(layer)) stored.push_back(layer.get());
    if (stored.empty()) return;

    for (const Winlayer* layer : stored)
        for (const auto& window : layer->windows)
            if (out.stores(window.get())) writeWindow(out, *window);
    out.io.startPacket(layers.name, nullptr);
    for (const Winlayer* layer : stored) writeLayer(out, *layer);
    out.io(false);
    out.io.endPacket();
}
