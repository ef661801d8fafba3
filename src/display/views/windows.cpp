/*
 * Keeps the layers of modelling windows: makes and finds them, walks their windows, moves them to
 * another universe, and switches windows to other cameras as cameras go and come back. Layers own
 * their windows; the current window, slots and parents only refer to them and must be cleared when
 * a window goes. A window holds the camera it shows and the one it lost last, while earlier losses
 * wait in absentEarlier, which all windows share.
 */
#include "display/views/windows.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>
#include <unordered_set>
#include <utility>
#include <vector>

#include "display/canvases/painted.h"
#include "display/views/camera_list.h"
#include "events/deletions.h"
#include "events/events.h"
#include "files/native/retrieve.h"
#include "files/scenes/merge.h"
#include "scene/hanging/hangers.h"
#include "scene/viewing/cameras.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"
#include "universe/windows.h"

static constinit VO_Window* currentWindow = nullptr;

VO_Window* getVorelCurrentWindow() {
    return currentWindow;
}
void setVorelCurrentWindow(VO_Window* window) {
    currentWindow = window;
}

/// Cameras that windows had before those that undo brings back first; the latest at the end.
using Absence = std::pair<VO_Window*, AR_camera_info*>;
static std::vector<Absence> absentEarlier;

// Nothing in absentEarlier or currentWindow refers to the window any more when others hear of its
// end. The hangers still exist during that notice.
VO_Window::~VO_Window() {
    std::erase_if(absentEarlier, [this](const Absence& each) { return each.first == this; });
    if (currentWindow == this) currentWindow = nullptr;
    api_notify_window_deleted(this);
    free_hanger_list(hangers);
}

namespace {

template <class Visit>
void forEachWindow(const VO_Universe* universe, Visit visit) {
    if (!universe || !universe->windowLayers) return;
    for (const auto& layer : universe->windowLayers->layers)
        for (const auto& window : layer->windows) visit(*window);
}

/// Those of all scenes, and of the one that is being read, which is in no list.
template <class Visit>
void forEachWindow(Visit visit) {
    // This universe may be in the list as well, and then its windows are visited twice. A visitor
    // has to bear that.
    forEachWindow(VO_getUniverse(), visit);
    for (const VO_Universe* each = VO_getFirstUniverse(); each; each = VO_getNextUniverse(each))
        forEachWindow(each, visit);
}

/// Behind the first one, which stays in front.
void addLayers(VO_Universe& universe, std::vector<std::unique_ptr<Winlayer>> added) {
    if (!universe.windowLayers) universe.windowLayers = std::make_shared<WinlayerList>();
    auto& layers = universe.windowLayers->layers;
    // The bool counts as 0 or 1: in an empty list the layers go to the start, otherwise to index
    // 1. Several keep their order.
    layers.insert(layers.begin() + !layers.empty(), std::make_move_iterator(added.begin()),
                  std::make_move_iterator(added.end()));
}

}  // namespace

namespace {

/// Another camera with perspective. Those are mostly listed, and found without a walk.
AR_camera_info* cameraInsteadOf(const AR_camera_info* camera) {
    const auto suits = [=](const AR_camera_info* other) {
        return other && other != camera && other->kind == AR_camera_info::Perspective;
    };
    if (AR_camera_info* listed = CAM_other_listed(camera); suits(listed)) return listed;
    for (DagWalker walk(DAG_get_next(VO_getWorld()), true); walk.notAtEnd(); walk.next())
        if (AR_camera_info* other = DAG_get_camera(walk.current()); suits(other)) return other;
    return nullptr;
}

// Searches from the end, so the camera lost last comes back first. With (A, c1), (B, c2), (A, c3)
// a call for A takes out c3, and the next one c1.
AR_camera_info* takeEarlier(const VO_Window* window) {
    const auto latest = std::find_if(absentEarlier.rbegin(), absentEarlier.rend(),
                                     [window](const Absence& each) { return each.first == window; });
    if (latest == absentEarlier.rend()) return nullptr;
    AR_camera_info* const camera = latest->second;
    absentEarlier.erase(std::next(latest).base());
    return camera;
}

}  // namespace

// Perspective windows go on with another camera. When that one goes too, each comes back in its turn.
void WIN_show_camera(AR_camera_info* camera, bool show) {
    // Filled at the first window that needs it, so the scene is searched once at most. An empty
    // optional means that nobody has searched yet.
    std::optional<AR_camera_info*> instead;  // null where there is none
    std::unordered_set<const VO_Window*> changed;
    // An example: a window shows c1, which is deleted, and goes on with c2 while c1 is absent.
    // When c2 goes too, c1 moves to absentEarlier, c2 is the absent one and c3 is shown. Bringing
    // back c2 makes c1 the absent one again, ready for its own return.
    forEachWindow([&](VO_Window& window) {
        if ((show ? window.absentCamera : window.camera) != camera) return;
        changed.insert(&window);
        if (show) {
            window.camera = camera;
            window.absentCamera = takeEarlier(&window);
            return;
        }
        if (window.absentCamera) absentEarlier.emplace_back(&window, window.absentCamera);
        window.absentCamera = camera;
        const bool isPerspective = (window.flags & (WIN_PERSPECTIVE | WIN_CHILD)) == WIN_PERSPECTIVE;
        if (isPerspective && !instead) instead = cameraInsteadOf(camera);
        window.camera = isPerspective ? *instead : nullptr;
    });
    // Now that all have one: who hears of it may delete others.
    forEachWindow([&](VO_Window& window) {
        // The erase succeeds only once for a window, so one that is visited twice still gets a
        // single message.
        if (!changed.empty() && changed.erase(&window)) MSG_send_window_camera_changed(&window);
    });
}

void WIN_forget_camera(AR_camera_info* camera) {
    // These entries go first; otherwise takeEarlier could hand a window the very camera that is
    // being freed.
    std::erase_if(absentEarlier, [camera](const Absence& each) { return each.second == camera; });
    forEachWindow([=](VO_Window& window) {
        if (window.camera == camera) window.camera = nullptr;
        if (window.absentCamera == camera) window.absentCamera = takeEarlier(&window);
    });
}

Winlayer* WIN_layer_create(int number, VO_Universe* universe, int width, int height) {
    if (!universe || WIN_find_layer(universe, number)) return nullptr;
    auto made = std::make_unique<Winlayer>();
    made->number = number;
    const int32_t sizes[] = {width / 2, height / 2, width, height};
    std::ranges::copy(sizes, made->sizes);
    Winlayer* const layer = made.get();
    std::vector<std::unique_ptr<Winlayer>> added;
    added.push_back(std::move(made));
    addLayers(*universe, std::move(added));
    MSG_send_window_layer_created(layer);
    return layer;
}

Winlayer* WIN_create_standard_layers(VO_Universe* universe) {
    constexpr int kHidden = 99;
    // Each new layer goes to index 1, so an empty universe ends up with the order 1, 99, 4, 2.
    for (const int number : {WIN_MAIN_LAYER, 2, 4}) WIN_layer_create(number, universe, 0, 0);
    Winlayer* const hidden = WIN_layer_create(kHidden, universe, 0, 0);
    // Without bit 0, WindowIterator passes the layer by. A layer 99 that was there before keeps
    // its flags.
    if (hidden) hidden->flags = 0;
    return hidden;
}

Winlayer* WIN_find_layer(const VO_Universe* universe, int number) {
    if (!universe || !universe->windowLayers) return nullptr;
    const auto& layers = universe->windowLayers->layers;
    const auto found = std::ranges::find(layers, number, &Winlayer::number);
    return found == layers.end() ? nullptr : found->get();
}

Winlayer* WIN_find_by_view_type(int number) {
    return WIN_find_layer(VO_getWindowUniverse(), number);
}

void WIN_sanitize(VO_Window& window) {
    const double usual[] = {600, 400};
    for (int axis = 0; axis < 2; ++axis) {
        double &from = window.box[axis], &to = window.box[axis + 3];
        // NaN fails the comparison, and infinite lengths fail the second test. A box from x = 5 to
        // x = 5 becomes -600 to 600; z is not looked at.
        if (from < to && std::isfinite(to - from)) continue;
        from = -usual[axis];
        to = usual[axis];
    }
    if (AR_camera_info* camera = window.camera)
        camera->orthographicMark = window.flags & WIN_PERSPECTIVE ? 0 : 1;
}

void WIN_delete_windows(VO_Universe* universe) {
    for (const int number : {WIN_MAIN_LAYER, 2}) {
        Winlayer* const layer = WIN_find_layer(universe, number);
        if (!layer) continue;
        for (const auto& window : layer->windows) MSG_send_window_deleted(window.get());
        layer->windows.clear();
        // Slots and parents may still point at the windows just freed, so they are cleared before
        // the next layer's messages go out.
        WIN_forget_strangers(*universe->windowLayers);
    }
}

void WIN_forget_strangers(WinlayerList& list) {
    std::unordered_set<const VO_Window*> known;
    for (const auto& layer : list.layers)
        for (const auto& window : layer->windows) known.insert(window.get());
    // The pointer is only compared, not followed, since its window may be freed already.
    const auto check = [&](VO_Window*& window) {
        if (!known.contains(window)) window = nullptr;
    };
    for (const auto& layer : list.layers) {
        std::ranges::for_each(layer->slots, check);
        for (const auto& window : layer->windows) check(window->parent);
    }
}

static void joinMainLayers(Winlayer& from, Winlayer& to, bool append) {
    if (from.windows.empty()) return;
    if (to.windows.empty()) return std::swap(from, to);
    if (from.words[0]) {
        std::ranges::copy(from.words, to.words);
        std::ranges::copy(from.ratios, to.ratios);
        // Windows keep their address when their unique_ptr moves, so slots that name them stay
        // right.
        std::ranges::copy(from.slots, to.slots);
    }
    to.windows.insert(append ? to.windows.end() : to.windows.begin(),
                      std::make_move_iterator(from.windows.begin()),
                      std::make_move_iterator(from.windows.end()));
}

void WIN_merge_layers(VO_Universe* source, VO_Universe* target, bool append) {
    if (!source || !source->windowLayers || !target) return;
    Winlayer* const main = WIN_find_layer(target, WIN_MAIN_LAYER);
    // The numbers in use in the target. A failed insert means that a number is taken: if the
    // target has 100 and 101, a source layer 100 tries 101 and then becomes 102.
    std::unordered_set<int32_t> taken;
    if (target->windowLayers)
        for (const auto& layer : target->windowLayers->layers) taken.insert(layer->number);
    int32_t free = WIN_FIRST_FLOATING_LAYER + 1;
    std::vector<std::unique_ptr<Winlayer>> moved;
    for (auto& layer : source->windowLayers->layers) {
        const bool isMain = layer->number == WIN_MAIN_LAYER;
        if (isMain && main) {
            joinMainLayers(*layer, *main, append);
        } else if (isMain || layer->number >= WIN_FIRST_FLOATING_LAYER) {
            while (!taken.insert(layer->number).second) layer->number = free++;
            moved.push_back(std::move(layer));
        }
    }
    addLayers(*target, std::move(moved));
    // Layers that were moved out left null pointers, which WIN_find_layer would follow. The list
    // goes, along with the layers that were not taken.
    source->windowLayers.reset();
}

int32_t window_get_type(const VO_Window* window) {
    return window ? window->kind : 0;
}
uint32_t window_get_flags(const VO_Window* window) {
    return window ? window->flags : 0;
}
bool WIN_draw_mode_test(const VO_Window* window, int mode) {
    // The range is tested before the shift, as shifting by a negative number or by 64 and more is
    // undefined.
    return window && mode >= 0 && mode < 64 && (window->drawModes >> mode & 1);
}

namespace {

constexpr uint64_t drawModes(std::initializer_list<int> modes) {
    uint64_t bits = 0;
    for (const int mode : modes) bits |= uint64_t{1} << mode;
    return bits;
}
// The modes that end when this one is switched on. A window with 3, 10 and 12 that gets 34 is left
// with 3 and 34.
uint64_t excludedBy(int mode) {
    if (mode == 10 || mode == 15) return drawModes({12, 34});
    return mode == 34 ? drawModes({10, 12}) : 0;
}

}  // namespace

void WIN_draw_mode_set(VO_Window* window, int mode, bool on) {
    if (!window || mode < 1 || mode > 63) return;
    window->drawModes &= ~drawModes({mode});
    if (on) window->drawModes = (window->drawModes & ~excludedBy(mode)) | drawModes({mode});
    // Child windows are looked for in the same layer, and theirs follow through the recursion. A
    // window that is its own parent is left out, or this would not end.
    if (Winlayer* layer = VO_findWindowLayerOf(window))
        for (const auto& each : layer->windows)
            if ((each->flags & WIN_CHILD) && each->parent == window && each.get() != window)
                WIN_draw_mode_set(each.get(), mode, on);
}
uint32_t window_pixel_point(const VO_Window* window) {
    if (!window) return 0;
    const auto part = [&](int i) {
        // By way of int64_t, because a double that doesn't fit 16 bits can't be converted
        // directly. A size of 800 by 600 with scales of 0.5 gives 300 << 16 | 400.
        return static_cast<uint16_t>(static_cast<int64_t>(window->size[i] * window->pixelScale[i]));
    };
    return static_cast<uint32_t>(part(1)) << 16 | part(0);
}

// ---- Walking them

WindowIterator::WindowIterator(bool visibleOnly) : m_visibleOnly(visibleOnly) {
    const VO_Universe* universe = VO_getWindowUniverse();
    // Only a view of the universe's own list: adding or removing layers during the walk can leave
    // it pointing at freed memory.
    if (universe && universe->windowLayers) m_layers = universe->windowLayers->layers;
    moveToShown();
}

VO_Window* WindowIterator::currentWindow() const {
    return notAtEnd() ? m_layers[m_layer]->windows[m_window].get() : nullptr;
}

void WindowIterator::next() {
    if (!notAtEnd()) return;
    ++m_window;
    moveToShown();
}

// Stays where it is if that window fits, so next() has to step on first. m_window returns to 0
// only with a change of layer.
void WindowIterator::moveToShown() {
    constexpr uint32_t kShownByNow = WIN_SHOWN | WIN_NOT_YET_SHOWN;
    for (; m_layer < m_layers.size(); ++m_layer, m_window = 0) {
        const Winlayer& layer = *m_layers[m_layer];
        if (!(layer.flags & 1)) continue;
        for (; m_window < layer.windows.size(); ++m_window)
            if (!m_visibleOnly || (layer.windows[m_window]->flags & kShownByNow) == WIN_SHOWN) return;
    }
}

bool SR_prepareWindows(SR_WireFileAttributes& file) {
    if (const Winlayer* main = WIN_find_layer(file.read, WIN_MAIN_LAYER))
        for (const auto& window : main->windows) WIN_sanitize(*window);
    return true;
}

void VO_mergeWindows(VO_Merge& merge) {
    // The windows have to be collected before WIN_merge_layers empties the source, though the
    // identifiers are looked up later. The pointers still hold then, as moved windows keep their
    // address.
    forEachWindow(&merge.source, [&](VO_Window& coming) {
        merge.afterwards.push_back([&merge, window = &coming] {  // its canvas may have another identifier
            // A window whose layer was not taken may be gone by now, so this comes before anything
            // is read from it.
            if (!VO_findWindowLayerOf(window)) return;
            const Hanger* const hanger = MO_find_hanger(window->hangers, SID_FLAT_HANGER);
            auto* const flat = hanger ? static_cast<SID_Flat*>(hanger->data) : nullptr;
            if (!flat || !qxOS::Uuid(flat->canvas).valid()) return;
            const auto now = merge.newIdentifiers.find(qxOS::Uuid(flat->canvas));
            if (now != merge.newIdentifiers.end()) flat->canvas = now->second.get();
        });
    });
    WIN_merge_layers(&merge.source, &merge.target, merge.joinsStages);
}
