// Units and construction tolerances as options, which users and programs set by name.
#pragma once

/// What the options say counts from now on. Missing ones leave theirs as it is, and so do units that there aren't.
void MO_take_construction_options();
/// The options say what counts, as when a scene has brought its own.
void MO_publish_construction_options();
