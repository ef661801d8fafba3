/*
 * Runs the functions in MSG_listeners in order, on the first call only.
 */
#include "events/listeners.h"

void MSG_startListening() {
    [[maybe_unused]] static const bool isDone = [] {
        for (const Question<void()>& listen : MSG_listeners) listen();
        return true;
    }();
}
