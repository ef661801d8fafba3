// Clouds moved, turned and scaled further than they are, and edits of all that are picked.
#pragma once
#include <functional>

#include "clouds/clouds.h"

// What is no number changes nothing.

void CD_move_by(CD_Cloud& cloud, const qxLinear::Vector& way);
/// Adds to its angles.
void CD_turn_by(CD_Cloud& cloud, const qxLinear::Vector& degrees);
void CD_scale_by(CD_Cloud& cloud, const qxLinear::Vector& factors);
/// Adds to its factors.
void CD_grow_by(CD_Cloud& cloud, const qxLinear::Vector& added);
/// The same for the largest one. The others change in proportion.
void CD_grow_by(CD_Cloud& cloud, double added);

/// Calls the edit for each that is picked as a whole, in the order of the list. It may delete clouds.
///
///     CD_edit_picked([&](CD_Cloud& cloud) { CD_move_by(cloud, way); });
void CD_edit_picked(const std::function<void(CD_Cloud& cloud)>& edit);
