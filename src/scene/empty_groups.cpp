/*
 * Collects removable empty groups first and deletes them afterwards. A parent emptied by a
 * deletion joins the same list and gets its turn later. Each node is tested on joining and again
 * just before it goes.
 */
#include "scene/empty_groups.h"

#include <vector>

#include "application/undo.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "universe/asks.h"

namespace {

bool isNeeded(const Dag_node* node) {
    return DAG_get_joint(node) || DAG_get_disp_const_plane(node) || DAG_get_xflag_0002(node) ||
           DAG_has_hanger_140(node) || universeAsks.isAnimated(ITEM_NODE, node);
}
bool mayGo(const Dag_node* node) {
    return DAG_get_type(node) == DAG_GROUP_EMPTY && !DAG_is_deleted(node) && !isNeeded(node);
}

}  // namespace

int DU_delete_empty_groups(Dag_node* first) {
    const qxHearthBase::RecordsStay stay;
    std::vector<Dag_node*> empty;
    const auto add = [&](Dag_node* node) {
        if (mayGo(node)) empty.push_back(node);
    };
    if (first) DAG_for_each_below(first, add), DAG_for_each_behind(first, add);
    int count = 0;
    // By index, since add may grow the vector and move its storage.
    for (size_t i = 0; i < empty.size(); ++i) {
        Dag_node* node = empty[i];
        if (!mayGo(node)) continue;  // a message handler has changed it
        // Asked before the deletion, which may cut the link.
        Dag_node* group = DAG_get_parent(node);
        DAG_delete_node(node);
        ++count;
        for (Dag_node* each = DAG_get_first_instance(group); each; each = each->nextInstance) add(each);
    }
    return count;
}
