#include "picking/shown_axes.h"

#include "picking/pick_lists.h"
#include "scene/places/local_axes.h"
#include "scene/walks/walkers.h"
#include "universe/universe.h"

void mo_lcl_axes_show_active() {
    for (Dag_node* node : PK_active_nodes()) {
        if (mo_lcl_axes_get_or_create(node)->shown) continue;
        mo_lcl_axes_set_display(node, true);
    }
}

void mo_lcl_axes_hide_all() {
    for (DagEachNodeOnceWalker walk(VO_getWorld(), true); walk.notAtEnd(); walk.next())
        if (const MO_LocalAxes* axes = mo_lcl_axes_get(walk.current()); axes && axes->shown)
            mo_lcl_axes_set_display(walk.current(), false);
}
