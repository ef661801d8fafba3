#include "system/user_messages.h"

#include <cstdarg>

namespace {

api_MessageFunction messageFunction = nullptr;

void forward(const char* format, va_list* arguments) {
    if (messageFunction && format) messageFunction(format, arguments);
}

}  // namespace

void api_set_message_function(api_MessageFunction function) {
    messageFunction = function;
}

bool api_has_listener() {
    return messageFunction != nullptr;
}

#define FORWARD                  \
    va_list arguments;           \
    va_start(arguments, format); \
    forward(format, &arguments); \
    va_end(arguments)

void api_prompt_printf(const char* format, ...) {
    FORWARD;
}
void api_error_printf(const char* format, ...) {
    FORWARD;
}
void api_warning_printf(const char* format, ...) {
    FORWARD;
}
void api_status_printf(const char* format, ...) {
    FORWARD;
}
void api_typed_printf(int, const char* format, ...) {
    FORWARD;
}
void api_message_puts(const char* text) {
    if (text) api_prompt_printf("%s", text);
}
