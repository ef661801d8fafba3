// Which rooms hear events, and in which order: each may count on what those before it have done. A room defines a function that
// connects its handlers, and src/answers/listeners.cpp names it.
#pragma once
#include <span>

#include "base/question.h"

extern const std::span<const Question<void()>> MSG_listeners;

/// Connects them all, once. The first scene does that before it is there, so programs' own handlers come last.
void MSG_startListening();
