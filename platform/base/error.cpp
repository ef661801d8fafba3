/*
 * Makes error messages, printf-style or from the system's text for an errno.
 */
#include "base/error.h"

#include <cstdarg>
#include <system_error>

#include "base/text.h"

namespace qxUtil {

Error::Error(int code, const char* format, ...) : m_code(code) {
    va_list arguments;
    va_start(arguments, format);
    m_message = qxString::CString::vformat(format, arguments);
    va_end(arguments);
}

Error Error::ofSystem(int errorNumber) {
    // Behind "%s", a percent sign in the system's text stays plain text.
    return Error(errorNumber, "%s", std::generic_category().message(errorNumber).c_str());
}

}  // namespace qxUtil
