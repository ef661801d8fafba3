// Windows as the universes have them: which ones are shown, and where a window, or one that shows a camera, is.
#pragma once

struct AR_camera_info;
struct VO_Universe;
struct VO_Window;
struct Winlayer;

/// Of the universe whose windows are shown; the current one takes that role when it is free.
Winlayer* VO_getMainWindowLayer();
/// The first window of the current universe's main layer.
VO_Window* VO_getCurrentMainWindow();

// In all universes of the list. Null when there is none.

Winlayer* VO_findWindowLayerOf(const VO_Window* window);
VO_Window* VO_findWindowOfCamera(const AR_camera_info* camera);
/// Among the windows that magnify another one.
VO_Window* VO_findMarkedWindowOfCamera(const AR_camera_info* camera);
VO_Universe* VO_findUniverseOfCamera(const AR_camera_info* camera);
/// False for a layer that is gone, and for null.
bool VO_anyUniverseHasWindows(const Winlayer* layer);

/// Animated windows name the camera they show by its number. Those of the universe's first layer that named one name the
/// other; true when there were any.
bool VO_remapWindowKeyframes(VO_Universe* universe, int from, int to);
