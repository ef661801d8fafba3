#include "files/translation/output_file.h"

#include <utility>

#include "files/native/packet_file.h"
#include "files/native/safe_save.h"
#include "system/user_messages.h"

DT_OutputFile::DT_OutputFile(std::string path) : m_path(std::move(path)), m_file("") {
    const std::string target = findSaveTarget(m_path);
    if (!target.empty()) m_unfinished = std::make_unique<SaveTempFile>(target);
    if (m_unfinished && m_unfinished->status() == hpfGood) {
        m_file = qxOS::File(m_unfinished->path());
        if (!m_file.open(qxOS::File::Write)) return;
    }
    api_error_printf("Error: can't open file %s.", m_path.c_str());
}
DT_OutputFile::~DT_OutputFile() = default;

void DT_OutputFile::write(std::string_view text) {
    constexpr size_t kPiece = 1 << 20;  // for the disk
    m_buffer += text;
    if (m_buffer.size() >= kPiece) flush();
}

void DT_OutputFile::writeAt(int64_t position, std::string_view text) {
    if (m_file.writeAt(position, text.data(), text.size())) m_isGood = false;
}

void DT_OutputFile::flush() {
    size_t done = 0;
    if (m_file.write(m_buffer.data(), m_buffer.size(), done)) m_isGood = false;
    m_buffer.clear();
}

bool DT_OutputFile::close() {
    if (!isOpen()) return false;
    flush();
    m_isGood = m_isGood && !m_file.sync();
    m_isGood = !m_file.close() && m_isGood && m_unfinished->swap() == hpfGood;
    if (!m_isGood)
        api_error_printf(
            "WARNING: The file \n%s\ndid NOT store successfully.\nNO FILE STORED.\nThe file system may be "
            "full.",
            m_path.c_str());
    return m_isGood;
}
