/*
 * Answers the core's questions from state held for the whole process. Warnings, traces and failed
 * checks become report lines; the debug switches come from the environment; debug commands sit in
 * a map from name to handler. Nothing here takes a lock, so the pending mark and the command map
 * count on callers to keep threads apart.
 */
#include "application/application.h"

#include <cstdarg>
#include <map>
#include <string_view>
#include <utility>

#include "base/os/system.h"
#include "base/os/threads.h"
#include "base/report.h"
#include "base/text.h"

int Vo_err_ignore = 0;

namespace {

bool updatePending = false;

// Built on the first call, so static initialisers elsewhere can register commands whatever the
// order in which files are initialised.
std::map<std::string, std::function<void(const char*)>, std::less<>>& debugCommands() {
    static std::map<std::string, std::function<void(const char*)>, std::less<>> commands;
    return commands;
}

}  // namespace

int VO_warning(const qxHearthBase::VorelWarningParams& params) {
    for (const std::string& line : params.lines) rptError("%s\n", line.c_str());
    return params.defaultButton;
}

bool VO_isModelThread() {
    return !qxThread::isWorker();
}

bool qxHearthBase_get_update_pending() {
    return updatePending;
}
void qxHearthBase_set_update_pending() {
    updatePending = true;
}
void qxHearthBase_clear_update_pending() {
    updatePending = false;
}

VorelBehaviour* VorelBehaviour::get() {
    static VorelBehaviour behaviour;
    return &behaviour;
}

bool VorelDebugEnabled() {
    // Read once, at the first call: a later change of the variable goes unnoticed.
    static const bool enabled = qxOS::GetEnv("VOREL_DEBUG");
    return enabled;
}

void VorelTrace(int channel, const char* format, ...) {
    if (!VorelDebugEnabled()) return;
    va_list arguments;
    va_start(arguments, format);
    const auto text = qxString::CString::vformat(format, arguments);
    va_end(arguments);
    rptError("[%d] %s\n", channel, text.asChar());
}

bool VorelQAEnabled() {
    static const bool enabled = qxOS::GetEnv("VOREL_QA");
    return enabled;
}

bool VorelQAAssert(int number, bool condition) {
    if (!condition && VorelQAEnabled()) rptError("VOREL_QA: check %d failed\n", number);
    return condition;
}

void TdbgCbRegister(const char* name, std::function<void(const char*)> handler) {
    // Registering a name again replaces its handler.
    debugCommands()[name] = std::move(handler);
}

bool TdbgCbRun(const char* name, const char* text) {
    const auto command = debugCommands().find(std::string_view(name));
    if (command == debugCommands().end()) return false;
    command->second(text);
    return true;
}
