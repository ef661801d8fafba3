/*
 * Keeps the clouds of the current scene in a ring around a head record that is no cloud, and sends
 * messages when one is created, modified or deleted. A cloud that is linked to itself is outside
 * the ring, which is how a repeated delete is recognised. Listeners may delete clouds while a
 * message is being sent, so the loops that delete start again from the head or follow each cloud
 * by its life. Merging puts the points where they are shown into a new cloud before the old ones
 * go.
 */
#include "clouds/clouds.h"

#include <algorithm>
#include <utility>

#include "base/os/tasks.h"
#include "events/deletions.h"
#include "events/events.h"
#include "files/scenes/merge.h"
#include "scene/places/transform.h"
#include "universe/universe.h"

// ---- The list

std::shared_ptr<CD_Cloud> CD_new_list() {
    // Clouds first, the head last. This sends no messages and gives no names back, unlike
    // CD_delete_cloud.
    return {new CD_Cloud, [](CD_Cloud* list) {
                while (list->next != list) delete std::exchange(list->next, list->next->next);
                delete list;
            }};
}

void CD_append(CD_Cloud& list, CD_Cloud* cloud) {
    // Read while list.previous is still the old last one. In an empty list that is the head
    // itself, so it needs no case of its own.
    cloud->next = &list, cloud->previous = list.previous;
    list.previous->next = cloud;
    list.previous = cloud;
}
static void takeOut(CD_Cloud& cloud) {
    cloud.previous->next = cloud.next;
    cloud.next->previous = cloud.previous;
    cloud.next = cloud.previous = &cloud;
}

/// One that is being deleted isn't in a list any more.
static bool isListed(const CD_Cloud& cloud) {
    return cloud.next != &cloud;
}

// The head may be passed as well, and gives the first cloud. The head of an empty list is linked
// to itself and gives null.
CD_Cloud* CD_next_cloud(const CD_Cloud* cloud) {
    return cloud && isListed(*cloud) && cloud->next != VO_getCloudList() ? cloud->next : nullptr;
}
CD_Cloud* CD_first_cloud() {
    return CD_next_cloud(VO_getCloudList());
}
size_t CD_count_clouds() {
    size_t count = 0;
    for (const CD_Cloud* each = CD_first_cloud(); each; each = CD_next_cloud(each)) ++count;
    return count;
}
CD_Cloud* CD_first_picked_cloud() {
    CD_Cloud* each = CD_first_cloud();
    while (each && !each->has(CD_Cloud::Picked)) each = CD_next_cloud(each);
    return each;
}

CD_Cloud* CD_new_cloud() {
    CD_Cloud* const list = VO_getCloudList();
    if (!list) return nullptr;
    auto* const cloud = new CD_Cloud;
    CD_set_name(*cloud, nullptr);
    CD_append(*list, cloud);
    MSG_send_cloud_created(cloud);
    return cloud;
}

void CD_set_name(CD_Cloud& cloud, const char* name) {
    const std::string wanted = name ? name : "cloud";  // it may be the cloud's own
    // Given back before a new one is sought, so that the cloud's own old name doesn't stand in its
    // way.
    if (!cloud.name.empty()) VO_removeShaderName(cloud.name.c_str());
    VO_makeUniqueShaderName(wanted.c_str(), &cloud.name);
}

void CD_delete_cloud(CD_Cloud* cloud) {
    if (!cloud || !isListed(*cloud)) return;
    // Out of the ring before anyone is told: a listener that deletes the same cloud again finds it
    // unlisted, and the call returns at once.
    takeOut(*cloud);
    VO_removeShaderName(cloud->name.c_str());
    MSG_send_cloud_deleted(cloud);
    api_notify_cloud_deleted(cloud);  // last: who has heard of it may have made wrappers
    delete cloud;
}
void CD_delete_all_clouds() {
    while (CD_Cloud* const first = CD_first_cloud()) CD_delete_cloud(first);
}

void CD_set_visible(CD_Cloud& cloud, bool on) {
    if (cloud.has(CD_Cloud::Visible) == on) return;
    cloud.flags ^= CD_Cloud::Visible;
    MSG_send_cloud_modified(&cloud);
}
void CD_set_picked(CD_Cloud& cloud, bool on) {
    cloud.flags &= ~(CD_Cloud::Picked | CD_Cloud::PartlyPicked);
    if (on) cloud.flags |= CD_Cloud::Picked;
    MSG_send_cloud_modified(&cloud);
}

void CD_listen() {
    MSG_connect_delete_all([](int, int) { CD_delete_all_clouds(); });
}

void VO_mergeClouds(VO_Merge& merge) {
    CD_Cloud* const from = merge.source.clouds.get();
    if (!from) return;
    CD_Cloud& to = *VO_getCloudList();
    while (from->next != from) {
        CD_Cloud& cloud = *from->next;
        takeOut(cloud);
        // Emptied first, or CD_set_name would give back a name that may belong to another cloud of
        // the current scene.
        const std::string wanted = std::exchange(cloud.name, {});
        CD_set_name(cloud, wanted.c_str());
        CD_append(to, &cloud);
    }
}

// ---- One for several

CD_Cloud* CD_merge(std::span<CD_Cloud* const> clouds) {
    if (clouds.size() < 2) return nullptr;
    for (size_t i = 0; i < clouds.size(); ++i)
        if (!clouds[i] || std::ranges::find(clouds.subspan(i + 1), clouds[i]) != clouds.end()) return nullptr;
    CD_Cloud* const merged = CD_new_cloud();
    if (!merged) return nullptr;

    qxLinear::Range3d box;
    std::vector<qxGeom::Float3> points;
    for (CD_Cloud* each : clouds) {
        const std::vector<qxGeom::Float3> more = CD_points(*each);
        points.insert(points.end(), more.begin(), more.end());
        // Written out even for clouds that have none, and not made unique: two clouds of two
        // points each give 0, 1, 0, 1.
        for (size_t i = 0; i < more.size(); ++i) merged->numbers.push_back(each->numberOf(i));
        if (!more.empty()) box.include(CD_box(*each));
    }
    merged->points = std::move(points);
    merged->flags = clouds[0]->flags;
    merged->transform = clouds[0]->transform;
    // The points are already where they are shown, so the basis has to undo the transform: for a
    // cloud moved by 5 along x it goes back by 5.
    const auto back = DAG_transform_to_matrix(merged->transform).inverse();
    if (back)
        merged->basis = *back;
    else
        merged->transform = {};  // a damaged file can press a cloud flat
    merged->box = box.isEmpty() ? CD_box(*clouds[0]) : box;
    CD_set_pivots(*merged, {0, 0, 0});
    // Whoever hears of that may delete others.
    const std::weak_ptr<const char> life = merged->life;
    std::vector<std::weak_ptr<const char>> lives;
    for (const CD_Cloud* each : clouds) lives.push_back(each->life);
    for (size_t i = 0; i < clouds.size(); ++i)
        if (!lives[i].expired()) CD_delete_cloud(clouds[i]);
    return life.expired() ? nullptr : merged;
}
