// Messages: programs are called back when the model changes, and can send messages of their own.
#pragma once
#include "vorel/VoMessageType.h"
#include "vorel/VoMessageTypeHandle.h"
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VOREL_API VoMessage {
 public:
    enum VoPriorityType { kImmediate };

    /// Calls the function for every message of the type from then on. VoMessageType tells what it gets; the functions of
    /// a program's own type get (int type, void* data). kFailure when it is there already, when the type is locked, and
    /// (with an error) for null and for types that there aren't.
    static VoStatusCode addMessageHandler(int type, void* function);
    /// kFailure when it isn't there; kInvalidArgument, with an error, for null and for types that there aren't. A handler
    /// may remove itself and others while it runs.
    static VoStatusCode removeMessageHandler(int type, void* function);

    /// A type of the program's own, for as long as the library is loaded. The handle is invalid for null and for a name
    /// that is taken.
    static VoMessageTypeHandle addMessageType(const char* name);
    /// The type of that name, -1 when there is none.
    static int getMessageType(const char* name);
    /// Calls the handlers of a type of the program's own before it returns. Success says that there is such a type, not
    /// that the message got past its lock and prologue.
    static VoStatusCode sendMessage(int type, void* data, VoPriorityType priority = kImmediate);

 protected:
    /// A function of the interface itself, which gets the records of the event after all handlers. Answers the one before.
    static void* setPostFunction(VoMessageType type, void* function);
    /// From then on types with such a function listen to their events without a handler too.
    static void startMessageHandlers();

 private:
    friend class VoFriend;
};
