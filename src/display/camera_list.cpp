#include "display/camera_list.h"

#include <algorithm>

#include "scene/viewing/cameras.h"
#include "universe/merge.h"
#include "universe/universe.h"
#include "universe/windows.h"

namespace {

int32_t freeNumber(const CameraList& list, const CameraList* other) {
    int32_t number = 1;
    while (list.byNumber.contains(number) || (other && other->byNumber.contains(number))) ++number;
    return number;
}

auto find(CameraList& list, const AR_camera_info* camera) {
    return std::ranges::find(list.byNumber, camera, [](const auto& entry) { return entry.second; });
}

}  // namespace

int32_t CAM_create(AR_camera_info* camera, const VO_Universe* other) {
    if (!camera || !VO_getUniverse()) return 0;
    if (const int32_t number = CAM_find_id(camera)) return number;
    if (!VO_getCameras()) VO_setCameras(std::make_shared<CameraList>());
    CameraList& list = *VO_getCameras();
    const int32_t number = freeNumber(list, other ? other->cameras.get() : nullptr);
    list.byNumber.emplace(number, camera);
    return number;
}

int32_t CAM_find_id(const AR_camera_info* camera) {
    CameraList* list = VO_getCameras();
    if (!list || !camera) return 0;
    const auto entry = find(*list, camera);
    return entry == list->byNumber.end() ? 0 : entry->first;
}

AR_camera_info* CAM_find_by_id(int32_t number) {
    const CameraList* list = VO_getCameras();
    const auto entry = list ? list->byNumber.find(number) : decltype(list->byNumber.end())();
    return list && entry != list->byNumber.end() ? entry->second : nullptr;
}

AR_camera_info* CAM_next_listed(const AR_camera_info* camera) {
    CameraList* list = VO_getCameras();
    if (!list) return nullptr;
    auto entry = camera ? find(*list, camera) : list->byNumber.begin();
    if (camera && entry != list->byNumber.end()) ++entry;
    entry = std::find_if(entry, list->byNumber.end(), [](const auto& each) { return each.second->eyeNode; });
    return entry == list->byNumber.end() ? nullptr : entry->second;
}

void CAM_unlist(const AR_camera_info* camera) {
    for (VO_Universe* universe = VO_getFirstUniverse(); universe; universe = universe->next)
        if (universe->cameras)
            std::erase_if(universe->cameras->byNumber,
                          [=](const auto& entry) { return entry.second == camera; });
}

/// A camera whose number is taken gets another one, and the animation of its windows follows.
void VO_mergeCameras(VO_Merge& merge) {
    const std::shared_ptr<CameraList> coming = std::exchange(merge.source.cameras, nullptr);
    if (!coming) return;
    if (!merge.target.cameras) merge.target.cameras = std::make_shared<CameraList>();
    CameraList& list = *merge.target.cameras;
    for (const auto& [number, camera] : coming->byNumber) {
        if (list.byNumber.emplace(number, camera).second) continue;
        const int32_t other = freeNumber(list, coming.get());
        list.byNumber.emplace(other, camera);
        VO_remapWindowKeyframes(&merge.source, number, other);
    }
}
