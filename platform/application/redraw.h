// Requests for pictures: redraws and wireframes. This library draws nothing itself; what draws installs
// itself here.
#pragma once
#include <functional>

struct Dag_node;
struct VO_Window;

/// Ask for a redraw. Any number of requests ends in one redraw, at the next redraw_any_pending.
void redraw_all();
void redraw_window(VO_Window* window);
void redraw_any_pending();

/// While redrawing is disabled, requests wait. Disabling counts.
void redraw_disable();
void redraw_enable();

void redraw_set_hook(std::function<void()> draw);

// Wireframes of nodes ("iteration matrices") are built by the display room; until it installs itself, nothing
// is.

/// Builds the node's wireframe anew after a change. 0: there is nothing that builds them.
int create_itermats(Dag_node* node);
/// Frees the wireframes at and below the node: those of geometry, those of the members of clusters.
void free_branch_itermats(Dag_node* node, int dropGeometry, int dropClusters);
void rtbInit_createItermats(int (*hook)(Dag_node* node));
void rtbInit_freeBranchItermats(void (*hook)(Dag_node* node, int dropGeometry, int dropClusters));
