// How windows lie on the screen: their titles, their layers, and what covers them.
#pragma once
#include <string>

struct VO_Window;
struct Winlayer;

/// A layer beside the main one, of the universe whose windows are shown. Null when none is.
Winlayer* WIN_new_layer(int width, int height);
/// With its windows. Of the standard layers only these go.
void WIN_layer_free(Winlayer* layer);

/// What stands above the window: its kind, in capitals for a child window.
std::string WIN_title(const VO_Window* window);
/// Moves the window until its edges can be reached on a screen of 1180 by 800 pixels.
void WIN_clamp_position(VO_Window* window);
/// What a drag of the window's corner changes its width and height by, in pixels: in the window's drag ratio where it has one, and at least
/// 64 both ways. The ratio follows one of both; `Either` takes the one that asks for less.
enum class WIN_Leads { Either, Width, Height };
void WIN_constrain_drag(const VO_Window* window, int& width, int& height, WIN_Leads leads);
/// It is shown, and no window in front of it covers all of it.
bool WIN_is_unobscured(const VO_Window* window);
