// Windows that magnify a part of another one.
#pragma once

struct VO_Window;

/// In front of the window, in its layer; not shown yet. It shows what the window does, with the same camera, and goes with it. Null for
/// null, for sizes below 1, and for a window that magnifies one itself.
VO_Window* WIN_magnify(VO_Window* window, int x, int y, int width, int height);
