// What a camera's film sees: how the film lies in a rectangle of pixels, and how lens, angle and frustum follow from each other.
#pragma once
#include <array>
#include <optional>

#include "base/linear/matrix.h"

struct AR_camera_info;
struct VO_Window;

/// The sides of a rectangle; in world units where nothing else is said.
struct CAM_Extent {
    double left = 0, right = 0, bottom = 0, top = 0;
};

/// The part of the near clipping plane that a rectangle of pixels shows: all of the film's width or all of its height, as the camera's
/// fit code has it, without a code as much as covers the rectangle. `widen` stretches it sideways about its middle. The camera keeps the
/// pixels as its screen window. Nothing without a film, a lens or a rectangle; cameras without perspective have to be asked for.
std::optional<CAM_Extent> CAM_fit_film(AR_camera_info* camera, const CAM_Extent& pixels, double widen = 1,
                                       bool anyKind = false);
/// Part of the camera for the renderer, which makes it anew for each picture: no undo.
void CAM_set_screen_window(AR_camera_info* camera, const CAM_Extent& pixels);

/// The lens with which a picture of this aspect is as high as the camera's angle of view.
void CAM_fit_focal_length(AR_camera_info* camera, double aspect);
/// How wide, in degrees, the film sees with a lens that shows an angle from the bottom to the top of a picture of this aspect. 0 without
/// a film.
double CAM_horizontal_angle(const AR_camera_info* camera, double angle, double aspect);

// ---- Projections
//
// They take points of the camera's own space (`CAM_get_frame`) whose z counts ahead, and give x and y from -1 to 1 in the picture, and a
// depth from 0 to 1 between the clipping planes. The first three make the camera one with perspective. All are the identity where
// nothing can be seen.

/// As the lens throws its picture on the film. A film that lies askew is widened until the lens is above its middle.
qxLinear::ProjMatrix CAM_lens_projection(AR_camera_info* camera);
/// The same for a part of the near clipping plane that a window of this size shows. The camera's screen window follows.
qxLinear::ProjMatrix CAM_frustum_projection(AR_camera_info* camera, const CAM_Extent& near, int width,
                                            int height);
/// Gives a projection the camera's clipping planes.
void CAM_set_clip_projection(AR_camera_info* camera, double nearClip, double farClip,
                             qxLinear::ProjMatrix& projection);
/// The angle in degrees that a projection shows from side to side.
double CAM_projected_angle(const qxLinear::ProjMatrix& projection);

// ---- Pictures of four by three in windows. Without a window, in one of 645 by 486 pixels.

/// Width, height, x and y of the picture, where 12 stands for its full size.
std::array<int, 4> CAM_viewport(const VO_Window* window, double zoom);
int CAM_zoom_for_height(int height, const VO_Window* window);
