// Particles come of those of the frames before.
#pragma once

/// From which frame on those of all shaders and lights have to run, for a frame to have all that are alive then. The frame itself where
/// none are, or where they come from files.
float Ir_emission_runup_start(float frame);
