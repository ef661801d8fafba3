// What the modelling core asks of the application around it: messages to the user, debug switches, the
// product's names and the update-pending mark. There is no screen here: messages go to the report.
#pragma once
#include <functional>
#include <string>
#include <vector>

/// Pass its address where an operation wants a status word that nobody reads.
extern int Vo_err_ignore;

namespace qxHearthBase {

struct VorelWarningParams {
    std::vector<std::string> lines;
    std::vector<std::string> buttons;
    int defaultButton = 0;
};

}  // namespace qxHearthBase

/// Reports the warning and answers the number of the default button.
int VO_warning(const qxHearthBase::VorelWarningParams& params);

/// The mark that work is waiting for the next update cycle.
bool qxHearthBase_get_update_pending();
void qxHearthBase_set_update_pending();
void qxHearthBase_clear_update_pending();

/// A program may change the model from any thread, one at a time. The library's own workers never do: they free what they have made for
/// themselves, of which nobody can have heard.
bool VO_isModelThread();

/// What the product is called.
class VorelBehaviour {
 public:
    static VorelBehaviour* get();

    const std::string& displayName() const { return m_displayName; }
    const std::string& resourceFolderName() const { return m_resourceFolderName; }
    double modelingWindowScale() const { return 1.0; }

 private:
    std::string m_displayName = "Vorel";
    std::string m_resourceFolderName = "Vorel";
};

/// Whoever uses the matrix module holds one of these: it is set up with the first and torn down with the last.
class RWMATXInit {
 public:
    RWMATXInit() { ++s_users; }
    ~RWMATXInit() { --s_users; }
    RWMATXInit(const RWMATXInit&) = delete;
    RWMATXInit& operator=(const RWMATXInit&) = delete;

    static bool isSetUp() { return s_users > 0; }

 private:
    static inline constinit int s_users = 0;
};

/// On when the environment variable VOREL_DEBUG is set.
bool VorelDebugEnabled();
/// Reports a line on one of the trace channels; only in debug mode.
[[gnu::format(printf, 2, 3)]] void VorelTrace(int channel, const char* format, ...);
/// On when the environment variable VOREL_QA is set.
bool VorelQAEnabled();
/// Reports a failed internal check by its number while quality checks are on. Returns the condition.
bool VorelQAAssert(int number, bool condition);

/// Debug commands: a name, and a handler that gets the text behind it.
void TdbgCbRegister(const char* name, std::function<void(const char* text)> handler);
/// Runs a debug command; false when there is none of that name.
bool TdbgCbRun(const char* name, const char* text);
