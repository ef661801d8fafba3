// Image planes that show one frame of a sequence after the other.
#pragma once

struct VW_Image;

/// What it animates by itself, or by its mask.
enum class AI_Frames { Picture, Mask };

/// From the first frame to the last, as the plane's source has it. In place of what drove the frame before. False, with nothing changed,
/// for files without a frame's number, and steps of 0.
bool AI_animate_frames(VW_Image& plane, AI_Frames which);
/// The same with the frames that there are files of, each at its own time.
bool AI_animate_frames_on_disk(VW_Image& plane, AI_Frames which);
