/*
 * Keeps the cameras of a scene by number and finds them by number or by address. Two maps mirror
 * each other, one from number to camera and one back, so an entry must enter and leave both
 * together. Lookups and CAM_create use the current universe's list, which CAM_create makes when it
 * is first needed. Merging moves the source's cameras into the target's list and renumbers those
 * that clash.
 */
#include "display/views/camera_list.h"

#include <algorithm>

#include "files/native/messages.h"
#include "files/scenes/merge.h"
#include "scene/viewing/cameras.h"
#include "universe/universe.h"
#include "universe/windows.h"

CameraList::Numbers::const_iterator CameraList::find(const AR_camera_info* camera) const {
    const auto number = m_numbers.find(camera);
    return number == m_numbers.end() ? m_byNumber.end() : m_byNumber.find(number->second);
}

bool CameraList::add(int32_t number, AR_camera_info* camera) {
    // The number is tested first, so that a refusal changes neither map.
    if (m_byNumber.contains(number) || !m_numbers.emplace(camera, number).second) return false;
    return m_byNumber.emplace(number, camera).second;
}

void CameraList::remove(const AR_camera_info* camera) {
    const auto entry = find(camera);
    if (entry == m_byNumber.end()) return;
    // Read before the erase, which invalidates the entry. freeNumber counts on no free number from
    // 1 up lying below this bound.
    m_lowestFree = std::min(m_lowestFree, entry->first);
    m_byNumber.erase(entry);
    m_numbers.erase(camera);
}

int32_t CameraList::freeNumber(const CameraList* other) const {
    while (m_byNumber.contains(m_lowestFree)) ++m_lowestFree;
    // The bound has moved past this list's own numbers for good. The other list's numbers are
    // skipped in a copy, since they may be free here. With 1, 2 and 4 here and 3 there, the bound
    // stays at 3 and the answer is 5. Nothing is reserved until add is called.
    int32_t number = m_lowestFree;
    while (m_byNumber.contains(number) || (other && other->m_byNumber.contains(number))) ++number;
    return number;
}

int32_t CAM_create(AR_camera_info* camera, const VO_Universe* other) {
    if (!camera || !VO_getUniverse()) return 0;
    if (const int32_t number = CAM_find_id(camera)) return number;
    if (!VO_getCameras()) VO_setCameras(std::make_shared<CameraList>());
    CameraList& list = *VO_getCameras();
    const int32_t number = list.freeNumber(other ? other->cameras.get() : nullptr);
    list.add(number, camera);
    return number;
}

int32_t CAM_find_id(const AR_camera_info* camera) {
    const CameraList* list = VO_getCameras();
    if (!list) return 0;
    const auto entry = list->find(camera);
    return entry == list->byNumber().end() ? 0 : entry->first;
}

AR_camera_info* CAM_find_by_id(int32_t number) {
    const CameraList* list = VO_getCameras();
    if (!list) return nullptr;
    const auto entry = list->byNumber().find(number);
    return entry == list->byNumber().end() ? nullptr : entry->second;
}

AR_camera_info* CAM_next_listed(const AR_camera_info* camera) {
    const CameraList* list = VO_getCameras();
    if (!list) return nullptr;
    const auto end = list->byNumber().end();
    auto entry = camera ? list->find(camera) : list->byNumber().begin();
    // An unlisted camera gives the end, which must not be advanced; the answer is then null.
    if (camera && entry != end) ++entry;
    entry = std::find_if(entry, end, [](const auto& each) { return CAM_is_in_scene(each.second); });
    return entry == end ? nullptr : entry->second;
}

AR_camera_info* CAM_other_listed(const AR_camera_info* camera) {
    const CameraList* list = VO_getCameras();
    if (!list) return nullptr;
    const auto& all = list->byNumber();
    const auto isOther = [=](AR_camera_info* each) { return each != camera && CAM_is_in_scene(each); };
    auto last = all.rbegin();
    // Both iterators take one step per round, so deleted cameras piled up at one end cost little
    // while the other end has one in the scene.
    for (auto first = all.begin(); first != all.end(); ++first, ++last) {
        if (isOther(first->second)) return first->second;
        if (isOther(last->second)) return last->second;
    }
    return nullptr;
}

void CAM_unlist(const AR_camera_info* camera) {
    for (VO_Universe* universe = VO_getFirstUniverse(); universe; universe = universe->next)
        if (universe->cameras) universe->cameras->remove(camera);
    if (CameraList* own = VO_getCameras()) own->remove(camera);  // of a scene that is being read
}

/// A camera whose number is taken gets another one, and the animation of its windows follows.
void VO_mergeCameras(VO_Merge& merge) {
    const std::shared_ptr<CameraList> coming = std::exchange(merge.source.cameras, nullptr);
    if (!coming) return;
    if (!merge.target.cameras) merge.target.cameras = std::make_shared<CameraList>();
    CameraList& list = *merge.target.cameras;
    bool keyframesFollow = false;
    for (const auto& [number, camera] : coming->byNumber()) {
        if (list.add(number, camera)) continue;
        // Avoids the source's numbers too. With 1 and 2 in the target and 1 and 3 coming, the
        // first camera gets 4, so 3 stays free for its owner and its keyframes don't mix with the
        // moved ones.
        const int32_t other = list.freeNumber(coming.get());
        list.add(other, camera);
        keyframesFollow |= VO_remapWindowKeyframes(&merge.source, number, other);
    }
    if (keyframesFollow) postStoreRetrieveMessage(SR_CAMERA_IDS_CHANGED, SR_WARNING);
}
