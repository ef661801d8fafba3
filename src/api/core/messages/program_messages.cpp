// Messages as programs deal with them, and the types that they make themselves.
#include <deque>
#include <string>
#include <unordered_map>

#include "api/core/guards.h"
#include "api/core/messages/handlers.h"
#include "api/core/messages/messages.h"
#include "api/core/messages/notify.h"
#include "vorel/VoMessage.h"

// One message type made by the program. Handles keep a plain pointer to it, and the locks,
// prologue and epilogue that they set are read when a message is sent or a handler added.
struct ProgramMessage {
    using Function = VoMessageTypeHandle::Function;

    // Must equal kFirstUserMessage plus the element's position in programMessages, since
    // findMessage looks it up by that sum alone.
    int type;
    HandlerList handlers;
    bool isSendLocked = false;
    bool isAddLocked = false;
    Function prologue = nullptr;
    Function epilogue = nullptr;

    // A send lock stops everything, the prologue included. Otherwise a prologue that returns
    // nonzero cancels the message, and then neither the handlers nor the epilogue run. The lock is
    // read once at the start, so a handler that sets it doesn't stop the round in progress.
    void send(void* data) {
        if (isSendLocked || (prologue && prologue(type, data) != 0)) return;
        // Handlers are stored as untyped pointers, so a function of another signature is not
        // noticed when it is added, but its call here is undefined.
        handlers.forEach([&](void* handler) { reinterpret_cast<void (*)(int, void*)>(handler)(type, data); });
        if (epilogue) epilogue(type, data);
    }
};

namespace {

// A deque leaves its elements where they are when push_back grows it; a vector could move them and
// leave the handles dangling.
std::deque<ProgramMessage> programMessages;  // handles point into it, and nothing is ever taken out
std::unordered_map<std::string, int> typesByName;

// The third type made is kFirstUserMessage + 2, so its index is 2. Numbers below kFirstUserMessage
// give a negative index and null, which sends callers on to the built-in messages.
ProgramMessage* findMessage(int type) {
    const int index = type - kFirstUserMessage;
    return index >= 0 && index < static_cast<int>(programMessages.size()) ? &programMessages[index] : nullptr;
}

}  // namespace

// ---- Handlers

VoStatusCode VoMessage::addMessageHandler(int type, void* function) {
    if (!function) return fail(34000);
    ProgramMessage* own = findMessage(type);
    if (!own && !messages::isBuiltIn(type)) return fail(34001);
    // The add lock bars new handlers only; removeMessageHandler doesn't look at it.
    if (own && own->isAddLocked) return kFailure;
    const bool isAdded = own ? own->handlers.add(function) : messages::addHandler(type, function);
    return isAdded ? kSuccess : kFailure;
}

VoStatusCode VoMessage::removeMessageHandler(int type, void* function) {
    if (!function) return fail(34002, kInvalidArgument);
    ProgramMessage* own = findMessage(type);
    if (!own && !messages::isBuiltIn(type)) return fail(34003, kInvalidArgument);
    const bool isRemoved = own ? own->handlers.remove(function) : messages::removeHandler(type, function);
    return isRemoved ? kSuccess : kFailure;
}

void* VoMessage::setPostFunction(VoMessageType type, void* function) {
    return messages::setPostFunction(type, function);
}
void VoMessage::startMessageHandlers() {
    messages::startPostFunctions();
}

// ---- The program's own types

VoMessageTypeHandle VoMessage::addMessageType(const char* name) {
    // A name can be used once: a second request gets an empty handle, not the existing type.
    if (!name || getMessageType(name) >= 0) return VoMessageTypeHandle();
    // The number has to be taken before push_back, while size() is still the index of the new
    // element.
    const int type = kFirstUserMessage + static_cast<int>(programMessages.size());
    programMessages.push_back({type, {}});
    typesByName.emplace(name, type);
    return VoMessageTypeHandle(&programMessages.back());
}

int VoMessage::getMessageType(const char* name) {
    if (!name) return -1;
    const auto known = typesByName.find(name);
    return known == typesByName.end() ? -1 : known->second;
}

// Sends only the program's own types and runs the handlers before it returns. kSuccess means that
// the type and priority were accepted, even if a lock or the prologue then stopped the message.
VoStatusCode VoMessage::sendMessage(int type, void* data, VoPriorityType priority) {
    ProgramMessage* message = findMessage(type);
    if (!message) return fail(34004);
    if (priority != kImmediate) return fail(34005);
    message->send(data);
    return kSuccess;
}

int VoMessageTypeHandle::type() const {
    return m_message ? m_message->type : -1;
}

VoStatusCode VoMessageTypeHandle::setSendLock(unsigned char locked) {
    if (!m_message) return kFailure;
    m_message->isSendLocked = locked;
    return kSuccess;
}
VoStatusCode VoMessageTypeHandle::setAddLock(unsigned char locked) {
    if (!m_message) return kFailure;
    m_message->isAddLocked = locked;
    return kSuccess;
}
VoStatusCode VoMessageTypeHandle::sendLock(unsigned char& locked) const {
    if (!m_message) return kFailure;
    locked = m_message->isSendLocked;
    return kSuccess;
}
VoStatusCode VoMessageTypeHandle::addLock(unsigned char& locked) const {
    if (!m_message) return kFailure;
    locked = m_message->isAddLocked;
    return kSuccess;
}
VoStatusCode VoMessageTypeHandle::setPrologue(Function function) {
    if (!m_message) return kFailure;
    // Null takes the prologue away, as send tests the pointer before calling it.
    m_message->prologue = function;
    return kSuccess;
}
VoStatusCode VoMessageTypeHandle::setEpilogue(Function function) {
    if (!m_message) return kFailure;
    m_message->epilogue = function;
    return kSuccess;
}

// ---- Notifiers

VoNotifyDagNode::~VoNotifyDagNode() = default;
int VoNotifyDagNode::notify(const VoDagNode*) const {
    return 1;
}

// The routine takes its data first and the node's record second. Its nonzero answer becomes
// kSuccess; zero or a null routine becomes kFailure.
int VoNotifyDagNode_UserFunc::notify(const VoDagNode* node) const {
    Dag_node* record = VoFriend::getDagNode(node);
    if (!record) return kInvalidArgument;
    return m_routine && m_routine(m_data, record) ? kSuccess : kFailure;
}
