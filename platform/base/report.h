// Reports: printf-style lines for the console, a log or whoever installs a sink, and questions to the user.
#pragma once
#include <cstdarg>
#include <string>
#include <string_view>

namespace qxRTB {
template <class... Args>
class Signal;
}

[[gnu::format(printf, 1, 2)]] void rptError(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void rptUser(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void qxUtilPrint(const char* format, ...);

/// Traces appear only while their debug code is set. Code 0 always is.
[[gnu::format(printf, 2, 3)]] void rptDebug(int code, const char* format, ...);
[[gnu::format(printf, 2, 0)]] void rptVDebug(int code, const char* format, va_list arguments);
bool rptDebugCodeIsSet(int code);
void rptDebugCodeSet(int code, bool on);
qxRTB::Signal<>& rptDebugCodeGetModifiedSignal();

/// Asks the user to press one of the buttons (one bit each) and answers its bit. Without anybody to ask, the
/// preselected button is the answer.
int rptConfirm(int buttons, int preselected, const char* text);
[[gnu::format(printf, 1, 2)]] void rptConfirmOK(const char* format, ...);

namespace qx {

enum class ReportKind { Error, User, Print, Debug, Question };

/// Receives every report of the process, one at a time, on the thread that reports.
class ReportSink {
 public:
    virtual ~ReportSink() = default;
    virtual void report(ReportKind kind, std::string_view text) = 0;
    virtual int confirm(int buttons, int preselected, std::string_view text);
};

/// Answers the sink that was installed before. Null stands for the standard error stream.
ReportSink* installReportSink(ReportSink* sink);

/// Collects what is reported while it lives.
class ReportCapture final : public ReportSink {
 public:
    ReportCapture() : m_previous(installReportSink(this)) {}
    ~ReportCapture() override { installReportSink(m_previous); }
    ReportCapture(const ReportCapture&) = delete;
    ReportCapture& operator=(const ReportCapture&) = delete;

    void report(ReportKind, std::string_view text) override { m_text += text; }
    const std::string& text() const { return m_text; }

 private:
    ReportSink* m_previous;
    std::string m_text;
};

}  // namespace qx

namespace qxOS {

/// A named family of traces that is switched on and off as a whole.
class DebugChannel {
 public:
    void enable(bool on) { m_enabled = on; }
    bool isEnabled() const { return m_enabled; }
    [[gnu::format(printf, 2, 3)]] void print(const char* format, ...) const;

 private:
    bool m_enabled = false;
};

}  // namespace qxOS
