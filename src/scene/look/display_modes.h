// Switching how nodes are shown: with all that it concerns, and so that others hear of it. All of it can be undone.
#pragma once

struct Dag_node;

/// By the numbers that commands and programs know them by.
enum DU_DisplayType : int {
    DU_BOUNDING_BOX = 0x2,
    DU_INVISIBLE = 0x4,
    DU_MOTION_PIPS = 0x40,
    DU_SKELETON = 0x1000,  ///< the bones of all joints from the node down
    DU_TEMPLATE = 0x40000000,
};

/// Action 1 switches the mode on, 0 off, any other one to what it isn't. Templates take along what lies below them; so do
/// bounding boxes that go. False, with nothing changed, for what there is nothing to draw a box around, for null, and for
/// modes that there aren't.
bool DU_set_dagnode_display_type(Dag_node* node, int mode, int action);

/// As new geometry is shown: with all that can be drawn of it, and coarsely. For a group, everything below.
void pk_reset_display_toggles(Dag_node* node);
/// What is drawn of the geometry from the node down, switched at all that has it. False when nothing changed.
enum DU_Drawn : int {
    DU_HULL = 2,
    DU_CVS = 4,
    DU_EDIT_POINTS = 32,
    DU_KEY_POINTS = 64,
    DU_ISO_U = 256,
    DU_ISO_V = 512,
    DU_BLEND_POINTS = 1024,
};
bool DU_set_drawn(Dag_node* node, DU_Drawn part, bool on);
/// Shows one branch like another: children like the children in their places, as far as both have them.
void DU_copy_display_tree(const Dag_node* from, Dag_node* to);
/// How many lines the patches of shown surfaces have from the node down, or how many more. False when nothing changed.
bool DU_set_patch_precision(Dag_node* node, int lines);
bool DU_change_patch_precision(Dag_node* node, int more);
/// The shape alone: neither its control and edit points nor its hull.
void DU_hide_control_points(Dag_node* node);

/// The node itself is invisible, its layer is, or trims have left nothing of it: it is neither seen nor picked.
bool DU_is_unselectable(const Dag_node* node);
/// Neither the node nor a group that it lies in is so. False for null.
bool DU_is_selectable(const Dag_node* node);
/// Wherever it appears, a user has hidden it, a group that it lies in, or a layer of theirs. What trims take away may come back by itself.
bool DU_is_hidden(const Dag_node* node);

/// These tell of what is seen or not from then on. False when nothing changes.
bool DU_hide_node(Dag_node* node);
bool DU_show_node(Dag_node* node);
