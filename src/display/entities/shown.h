// How construction entities are called, and where they are shown.
#pragma once

struct DAG_DisplayablesOnLayer;
struct VO_Displayable;
struct VO_Universe;
struct VO_Window;

/// Takes a free name like this one. False for null and for the name that it has.
bool DISP_set_name(VO_Displayable* displayable, const char* name);
/// Undoable. False when there is no such layer.
bool DISP_set_layer(VO_Displayable* displayable, int layer);
void DISP_hide(VO_Displayable* displayable);
void DISP_show(VO_Displayable* displayable);
/// By itself, with its layer, or with something that it rests on. Points on a hidden layer hide nothing but themselves.
bool DISP_is_hidden(const VO_Displayable* displayable);

/// Windows can hide all that measures, or all that one builds by; and each entity can be hidden in some kinds of windows.
bool DISP_is_shown_in(const VO_Window* window, const VO_Displayable* displayable);
/// The windows of the current one's kind alone show it. Without a current one, only those that look at the scene from a kind of
/// their own do.
void DISP_show_in_current_view_alone(VO_Displayable* displayable);
void DISP_show_in_all_views(VO_Displayable* displayable);

/// Gives a point, or a vector that no other point leads, the size of so many pixels of the window, and from then on the same one in the
/// world. False for others, and where nothing would be left of it.
bool DISP_size_from_window(const VO_Window* window, VO_Displayable* displayable, double pixels);

DAG_DisplayablesOnLayer DISP_kinds_on_layer(int layer, const VO_Universe* universe);
/// Those of a layer that is being deleted go to the default one. Undoable.
void DISP_leave_layer(int layer);

/// Those that can be picked, in the order of the list. Null behind the last one.
VO_Displayable* DISP_first_shown();
VO_Displayable* DISP_next_shown(const VO_Displayable* displayable);
