// How far the command at work is, for who shows that, and whether the user wants it stopped.
#pragma once
#include "base/progress.h"
#include "base/signals.h"

/// Each run has one of its own, which ends with it. Null while no command runs. Engines take it, on any thread.
qxUtil::Progress* MO_cmd_progress();
/// Sent with it when a run begins to tell. Who listens keeps the pointer no longer than the run; a phase that he takes of it may outlive
/// that, and can stop it from another thread.
qxRTB::Signal<qxUtil::Progress*>& MO_signal_cmd_progress();

/// What a run answers that was stopped. It looks before it changes anything: the scene stays as it was, and inputs that change, or
/// whoever asks, make it run again.
inline constexpr int kStopped = 3;
bool MO_cmd_is_stopped();
