/*
 * Keeps the last error and tells installed callbacks about each new one. set() stores number, text
 * and status first and then notifies, so a callback that asks for the error already gets the new
 * one. Callbacks may remove listeners, themselves included, while a notification runs; such items
 * are set aside until no notification is under way.
 */
#include <memory>
#include <vector>

#include "api/core/error_texts.h"
#include "vorel/VoLinkItem.h"
#include "vorel/VoList.h"
#include "vorel/VoStatusHandler.h"

namespace {

constexpr int kErrorInTheHandler = 1;

class VoStatusListenerItem final : public VoLinkItem {
 public:
    explicit VoStatusListenerItem(VoStatusHandler::Callback c) : callback(c) {}
    VoStatusListenerItem* following() const { return static_cast<VoStatusListenerItem*>(next()); }

    const VoStatusHandler::Callback callback;
};

struct {
    VoList list;
    int calls = 0;  ///< notifications under way, which may stand on an item that has been removed
    // notify() still asks an item for its follower after the callback has returned, so the item
    // has to outlive that call.
    std::vector<std::unique_ptr<VoStatusListenerItem>> removed;
} listeners;

VoStatusListenerItem* firstListener() {
    return static_cast<VoStatusListenerItem*>(listeners.list.first());
}

void notify(int number, const char* text) {
    // A count and not a flag, since a callback may cause another error: the inner round goes from
    // 2 to 1 and clears nothing, the outer one reaches 0.
    ++listeners.calls;
    for (auto* item = firstListener(); item; item = item->following()) item->callback(number, text);
    if (--listeners.calls == 0) listeners.removed.clear();
}

}  // namespace

int VoStatusHandler::status_error_number = 0;
long VoStatusHandler::status = 0;
const char* VoStatusHandler::status_error_string = errorText(0);

VoStatusCode VoStatusHandler::installHandler(Callback callback) {
    if (!callback) return kInvalidArgument;
    // A callback installed twice is called twice, and removeHandler() takes off one of the two.
    listeners.list.append(new VoStatusListenerItem(callback));
    return kSuccess;
}

VoStatusCode VoStatusHandler::removeHandler(Callback callback) {
    if (!callback) return kInvalidArgument;
    auto* item = firstListener();
    while (item && item->callback != callback) item = item->following();
    if (!item) return kFailure;
    listeners.list.remove(item);
    std::unique_ptr<VoStatusListenerItem> removed(item);
    if (listeners.calls) listeners.removed.push_back(std::move(removed));
    return kSuccess;
}

int VoStatusHandler::statusErrorNumber() {
    return status_error_number;
}
const char* VoStatusHandler::statusErrorString() {
    // Looked up from the number, so it can differ from status_error_string after set() was given a
    // number without a text.
    return errorText(status_error_number);
}

void VoStatusHandler::clear() {
    status_error_number = 0;
    status_error_string = errorText(0);
}

void VoStatusHandler::set(VoStatusCode answered, int errorNumber) {
    const char* text = errorNumber > 0 ? errorText(errorNumber) : nullptr;
    // A number without a text is stored as 1; the old text and status stay, and no listener is
    // told.
    status_error_number = text ? errorNumber : kErrorInTheHandler;
    if (!text) return;
    status_error_string = text;
    status = answered;
    notify(errorNumber, text);
}
