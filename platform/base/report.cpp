#include "base/report.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <mutex>
#include <vector>

#include "base/signals.h"
#include "base/text.h"

using qx::ReportKind;
using qx::ReportSink;

namespace {

class StandardError final : public ReportSink {
 public:
    void report(ReportKind, std::string_view text) override {
        std::string line(text);
        if (!line.ends_with('\n')) line += '\n';
        std::fwrite(line.data(), 1, line.size(), stderr);
    }
};

// Recursive: a sink may report in its turn.
std::recursive_mutex sinkMutex;
ReportSink* installedSink = nullptr;

/// Never destroyed: static objects report while the process ends.
ReportSink& currentSink() {
    static auto* standardError = new StandardError;
    return installedSink ? *installedSink : *standardError;
}

void report(ReportKind kind, std::string_view text) {
    std::lock_guard lock(sinkMutex);
    currentSink().report(kind, text);
}

struct DebugCodes {
    std::mutex mutex;
    std::vector<int> set;
    std::atomic<bool> any{false};  // traces stand in busy code: with no code set they cost one look here
    qxRTB::SignalVoid modified;
};

DebugCodes& debugCodes() {
    static auto* codes = new DebugCodes;
    return *codes;
}

}  // namespace

// The formatted text of a function whose last named parameter is `format`.
#define FORMATTED(text)                                              \
    va_list arguments;                                               \
    va_start(arguments, format);                                     \
    const auto text = qxString::CString::vformat(format, arguments); \
    va_end(arguments)

void rptError(const char* format, ...) {
    FORMATTED(text);
    report(ReportKind::Error, text);
}

void rptUser(const char* format, ...) {
    FORMATTED(text);
    report(ReportKind::User, text);
}

void qxUtilPrint(const char* format, ...) {
    FORMATTED(text);
    report(ReportKind::Print, text);
}

void rptDebug(int code, const char* format, ...) {
    if (!rptDebugCodeIsSet(code)) return;
    FORMATTED(text);
    report(ReportKind::Debug, text);
}

void rptVDebug(int code, const char* format, va_list arguments) {
    if (rptDebugCodeIsSet(code)) report(ReportKind::Debug, qxString::CString::vformat(format, arguments));
}

void qxOS::DebugChannel::print(const char* format, ...) const {
    if (!m_enabled) return;
    FORMATTED(text);
    report(ReportKind::Debug, text);
}

void rptConfirmOK(const char* format, ...) {
    FORMATTED(text);
    rptConfirm(1, 1, text.c_str());
}

int rptConfirm(int buttons, int preselected, const char* text) {
    std::lock_guard lock(sinkMutex);
    return currentSink().confirm(buttons, preselected, text);
}

bool rptDebugCodeIsSet(int code) {
    if (code == 0) return true;
    DebugCodes& codes = debugCodes();
    if (!codes.any.load(std::memory_order_relaxed)) return false;
    std::lock_guard lock(codes.mutex);
    return std::find(codes.set.begin(), codes.set.end(), code) != codes.set.end();
}

void rptDebugCodeSet(int code, bool on) {
    if (rptDebugCodeIsSet(code) == on) return;
    DebugCodes& codes = debugCodes();
    {
        std::lock_guard lock(codes.mutex);
        std::erase(codes.set, code);
        if (on) codes.set.push_back(code);
        codes.any = !codes.set.empty();
    }
    codes.modified.send();
}

qxRTB::Signal<>& rptDebugCodeGetModifiedSignal() {
    return debugCodes().modified;
}

namespace qx {

int ReportSink::confirm(int buttons, int preselected, std::string_view text) {
    report(ReportKind::Question, text);
    return preselected;
}

ReportSink* installReportSink(ReportSink* sink) {
    std::lock_guard lock(sinkMutex);
    return std::exchange(installedSink, sink);
}

}  // namespace qx
