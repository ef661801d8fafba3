/*
 * Gathers redraw requests in one flag and answers them together when redraw_any_pending runs the
 * drawing hook. The wireframe calls go straight to their own hooks.
 */
#include "application/redraw.h"

#include <utility>

namespace {

struct {
    std::function<void()> draw;
    int disabled = 0;
    bool pending = false;
} requests;

int (*createItermats)(Dag_node*) = nullptr;
void (*freeBranchItermats)(Dag_node*, int, int) = nullptr;

}  // namespace

void redraw_all() {
    requests.pending = true;
}

void redraw_window(VO_Window* window) {
    if (window) redraw_all();
}

void redraw_any_pending() {
    // The order of the tests counts: while disabled, the flag stays set for later; without a hook
    // it is cleared and the request is dropped. Clearing before drawing keeps a request made
    // during the drawing for the next call.
    if (requests.disabled || !std::exchange(requests.pending, false) || !requests.draw) return;
    const auto draw = requests.draw;  // drawing may install another one
    draw();
}

void redraw_disable() {
    ++requests.disabled;
}

void redraw_enable() {
    // A surplus enable is ignored, so the count stays at 0 or above.
    if (requests.disabled) --requests.disabled;
}

void redraw_set_hook(std::function<void()> draw) {
    requests.draw = std::move(draw);
}

int create_itermats(Dag_node* node) {
    return createItermats ? createItermats(node) : 0;
}

void free_branch_itermats(Dag_node* node, int dropGeometry, int dropClusters) {
    if (freeBranchItermats) freeBranchItermats(node, dropGeometry, dropClusters);
}

void rtbInit_createItermats(int (*hook)(Dag_node*)) {
    createItermats = hook;
}
void rtbInit_freeBranchItermats(void (*hook)(Dag_node*, int, int)) {
    freeBranchItermats = hook;
}
