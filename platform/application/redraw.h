// Requests for pictures: redraws and wireframes. This library draws nothing itself; rooms and programs that
// do install what answers the requests.
#pragma once
#include <cstdint>
#include <functional>

struct Dag_node;
struct VO_Window;

/// Ask for a redraw. Requests wait while redrawing is disabled; disabling counts.
void redraw_all();
void redraw_window(VO_Window* window);
void redraw_disable();
void redraw_enable();
/// Has the requests that wait answered now.
void redraw_any_pending();

/// The number of requests made so far: tells whether an operation asked for a new picture.
uint64_t redraw_request_count();

/// Called with the window to redraw, null for all of them, when pending requests are answered.
using RedrawHook = std::function<void(VO_Window* window)>;
void redraw_set_hook(RedrawHook hook);

// Wireframes of nodes ("iteration matrices") are built by the display room; until it installs itself, nothing
// is.

/// Builds the node's wireframe anew after a change. 0: none was built.
int create_itermats(Dag_node* node);
void free_branch_itermats(Dag_node* node, int below, int beside);
void rtbInit_createItermats(int (*hook)(Dag_node* node));
void rtbInit_freeBranchItermats(void (*hook)(Dag_node* node, int below, int beside));
