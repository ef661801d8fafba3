// Reflections on symmetric layers, made objects of their own.
#pragma once

/// All that lies on the picked symmetric layers, and on those in picked folders. The layers aren't symmetric any more
/// afterwards. A copy comes into the group of its original, or into one of its own beside that where a command makes the
/// group. All but the layers' setting can be undone. Answers how many copies there are.
int MO_symm_make_real_all();
