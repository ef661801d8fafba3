/*
 * Gathers description text in a buffer and passes it to a stream in pieces, or keeps it in memory
 * when there is no stream. The first stream error is remembered and stops further output, so
 * callers learn of it from closing. The helpers below format names and numbers for that text.
 */
#include "render/expressions/sdl_writer.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdio>
#include <limits>

#include "base/os/streams.h"
#include "base/report.h"

IR_SdlWriter::IR_SdlWriter() = default;
IR_SdlWriter::IR_SdlWriter(std::unique_ptr<qxOS::IOStream> stream) : m_stream(std::move(stream)) {}

IR_SdlWriter::~IR_SdlWriter() {
    close();
}

void IR_SdlWriter::write(std::string_view text) {
    constexpr size_t kPiece = 64 * 1024;
    m_text += text;
    if (!m_stream || m_text.size() < kPiece) return;
    size_t done = 0;
    // After an error nothing more is sent, but the buffer is still emptied below, so it can't grow
    // without end.
    if (!m_error) m_error = m_stream->write(m_text.data(), m_text.size(), done);
    m_text.clear();
}

qxUtil::Error IR_SdlWriter::close() {
    if (!m_stream) return m_error;
    size_t done = 0;
    if (!m_error) m_error = m_stream->write(m_text.data(), m_text.size(), done);
    if (!m_error) m_error = m_stream->flush();
    m_text.clear();
    // Without its stream, a second call, such as the destructor's, just returns the remembered
    // result.
    m_stream.reset();
    return m_error;
}

std::unique_ptr<IR_SdlWriter> Ir_sdl_open_file(const std::string& path) {
    auto file = std::make_unique<qxOS::FileIOStream>();
    if (file->open(path, qxOS::File::Mode::Write)) {
        rptError("Cannot create specified file. Check that the project exists and is writable.\n");
        return nullptr;
    }
    return std::make_unique<IR_SdlWriter>(std::move(file));
}

void write_sdl_printf(IR_SdlWriter& out, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char* text = nullptr;
    const int length = vasprintf(&text, format, arguments);
    va_end(arguments);
    if (length < 0) return;
    out.write({text, static_cast<size_t>(length)});
    std::free(text);
}

std::string Ir_sdl_clean_name(std::string_view name) {
    std::string clean(name);
    for (char& c : clean) {
        if (c == ' ' || c == '\t') c = '_';
        if (c == '-' || c == ':') c = '.';
    }
    return clean;
}

std::string Ir_sdl_number_text(double value) {
    constexpr double kLargest = std::numeric_limits<float>::max();
    char text[64];
    // Clamping comes first because converting a double beyond float's range is undefined.
    const auto rounded = static_cast<float>(std::clamp(value, -kLargest, kLargest));
    // Six decimals, then zeros are cut down to one: 2 gives "2.000000", then "2.0". The largest
    // float has 39 digits before the point, so the buffer suffices.
    std::string number(text, std::to_chars(text, std::end(text), rounded, std::chars_format::fixed, 6).ptr);
    while (number.ends_with('0') && !number.ends_with(".0")) number.pop_back();
    return number;
}
