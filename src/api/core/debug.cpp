#include "system/user_messages.h"
#include "vorel/VoDebug.h"

VoStatusCode VoDebug::setErrorReportingFunction(ErrorReportingFunction function) {
    api_set_message_function(function);
    return kSuccess;
}
