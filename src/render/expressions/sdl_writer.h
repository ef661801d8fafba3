// Text of scene descriptions: how names and numbers are written, and where the text goes.
#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "base/error.h"

namespace qxOS {
class IOStream;
}

/// Collects text, and hands it on in large pieces when it has somewhere to go.
class IR_SdlWriter {
 public:
    IR_SdlWriter();  ///< the text stays in memory
    explicit IR_SdlWriter(std::unique_ptr<qxOS::IOStream> stream);
    ~IR_SdlWriter();
    IR_SdlWriter(const IR_SdlWriter&) = delete;
    IR_SdlWriter& operator=(const IR_SdlWriter&) = delete;

    void write(std::string_view text);
    /// As many tabs as the text is deep.
    void indent() { write(std::string(depth, '\t')); }
    /// Writes the rest. Only its success means that everything was written.
    qxUtil::Error close();

    const std::string& text() const { return m_text; }  ///< what hasn't been handed on yet
    size_t depth = 0;

 private:
    std::string m_text;
    std::unique_ptr<qxOS::IOStream> m_stream;
    qxUtil::Error m_error;
};

/// Null when the file can't be made; a report says so.
std::unique_ptr<IR_SdlWriter> Ir_sdl_open_file(const std::string& path);

[[gnu::format(printf, 2, 3)]] void write_sdl_printf(IR_SdlWriter& out, const char* format, ...);

/// A name as descriptions can hold it: "front view:left-1" becomes "front_view.left.1".
std::string Ir_sdl_clean_name(std::string_view name);

/// At least one digit behind the point: "2.0", "0.1". Numbers beyond single precision become its largest.
std::string Ir_sdl_number_text(double value);
