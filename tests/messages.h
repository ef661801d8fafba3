// What the library tells its user while one of these lives.
#pragma once
#include <cstdarg>
#include <string>

#include "base/text.h"
#include "system/user_messages.h"

// Text and hook are shared by all instances, so keep one at a time: a second one clears what the
// first heard and unhooks both when it goes.
class Messages {
 public:
    Messages() {
        text().clear();
        api_set_message_function(hear);
    }
    ~Messages() { api_set_message_function(nullptr); }
    Messages(const Messages&) = delete;
    Messages& operator=(const Messages&) = delete;

    bool have(const std::string& words) const { return text().find(words) != std::string::npos; }
    /// One for each line.
    static std::string& text() {
        static std::string all;
        return all;
    }

 private:
    static void hear(const char* format, ...) {
        va_list own;
        va_start(own, format);
        // The one variable argument is a pointer to the caller's va_list, not the values
        // themselves.
        text() += qxString::CString::vformat(format, *va_arg(own, va_list*)) + '\n';
        va_end(own);
    }
};
