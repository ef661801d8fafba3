// What users cut off and hide tells some commands what they mean: see `MeansHidden`.
#pragma once

struct MO_Command;

/// They have done so to something that the command draws on. It runs again where that tells it more.
void MO_users_have_told(MO_Command& command);
