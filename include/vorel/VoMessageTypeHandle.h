// A message type of the program's own. Copies stand for the same type.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

struct ProgramMessage;

class VOREL_API VoMessageTypeHandle {
 public:
    using Function = int (*)(int type, void* data);

    /// Stands for no type: the operations below answer kFailure.
    VoMessageTypeHandle() = default;

    bool isValid() const { return m_message; }
    /// What VoMessage goes by; -1 for none.
    int type() const;

    /// While the send lock is set, messages of the type are dropped; while the add lock is, no handler can be added.
    VoStatusCode setSendLock(unsigned char locked);
    VoStatusCode setAddLock(unsigned char locked);
    VoStatusCode sendLock(unsigned char& locked) const;
    VoStatusCode addLock(unsigned char& locked) const;

    /// Called before the handlers. An answer other than 0 drops the message. Null takes the function away.
    VoStatusCode setPrologue(Function function);
    /// Called after the handlers.
    VoStatusCode setEpilogue(Function function);

 private:
    friend class VoMessage;
    explicit VoMessageTypeHandle(ProgramMessage* message) : m_message(message) {}

    ProgramMessage* m_message = nullptr;
};
