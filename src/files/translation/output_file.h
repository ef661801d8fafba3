// A text file for another program, which takes the place of the one before when all of it is on the disk. Until then, and after a
// failure, that stays as it was.
#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <string_view>

#include "base/os/files.h"

class SaveTempFile;

class DT_OutputFile {
 public:
    /// The user is told when there can't be such a file.
    explicit DT_OutputFile(std::string path);
    ~DT_OutputFile();
    DT_OutputFile(const DT_OutputFile&) = delete;
    DT_OutputFile& operator=(const DT_OutputFile&) = delete;

    bool isOpen() const { return m_file.isOpen(); }
    void write(std::string_view text);
    /// The same at a place of its own. Many can write at once.
    void writeAt(int64_t position, std::string_view text);
    /// False, and the user is told, when something couldn't be written.
    bool close();

 private:
    void flush();

    const std::string m_path;
    std::unique_ptr<SaveTempFile> m_unfinished;
    qxOS::File m_file;
    std::string m_buffer;
    std::atomic<bool> m_isGood = true;
};
