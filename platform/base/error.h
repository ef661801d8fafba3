// The outcome of an operation that can fail for reasons the user should read.
#pragma once
#include <exception>
#include <string>

namespace qxUtil {

/// Code 0 and an empty message are success. Returned by value, or thrown where a result has no room for it.
class Error : public std::exception {
 public:
    Error() = default;
    [[gnu::format(printf, 3, 4)]] Error(int code, const char* format, ...);
    /// An error of the operating system, in its own words (`errno`).
    static Error ofSystem(int errorNumber);

    int code() const { return m_code; }
    const std::string& message() const { return m_message; }
    const char* what() const noexcept override { return m_message.c_str(); }

    /// True when something went wrong: `if (Error error = file.open(File::Read)) return error;`
    explicit operator bool() const { return m_code != 0; }

 private:
    int m_code = 0;
    std::string m_message;
};

}  // namespace qxUtil
