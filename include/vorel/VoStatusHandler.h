// The errors of the interface in words. An operation that fails for a reason of its own files a number here, which nothing
// else has, with a text, before it answers a status. The plain reasons have none: VoStatusCode.h tells what those statuses mean.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VOREL_API VoStatusHandler {
 public:
    using Callback = void (*)(int errorNumber, const char* errorText);

    /// From then on the callback hears of every error, on the thread and at the moment it happens. Installed twice, it
    /// is called twice. kInvalidArgument for null.
    static VoStatusCode installHandler(Callback callback);
    /// Ends one installation; the first one, if there are several. kInvalidArgument for null, kFailure when the callback
    /// isn't installed. When a callback removes itself, those installed after it don't hear of the error under way.
    static VoStatusCode removeHandler(Callback callback);

    /// The last error. It stays until the next one or until clear(): operations that succeed don't reset it.
    static int statusErrorNumber();
    static const char* statusErrorString();
    /// Back to 0, which stands for no error.
    static void clear();

 protected:
    /// Files an error and calls the callbacks. A number that no error has is filed as 1, and nobody is called.
    static void set(VoStatusCode status, int errorNumber);

    static int status_error_number;
    static long status;  ///< what was answered together with the last error
    static const char* status_error_string;

 private:
    friend class VoFriend;
};
