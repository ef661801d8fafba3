// Memory that lies in a temporary file: for much that is read here and there. The system needs no room for what nobody reads, and the
// file is gone with the process, however that ends.
#pragma once
#include <cstddef>

namespace qx {

class FileMemory {
 public:
    FileMemory() = default;
    ~FileMemory();
    FileMemory(const FileMemory&) = delete;
    FileMemory& operator=(const FileMemory&) = delete;

    /// Once. All of it is 0. False where the disk wouldn't keep as much room besides.
    bool take(size_t bytes);
    void* data() const { return m_data; }

 private:
    void* m_data = nullptr;
    size_t m_bytes = 0;
};

}  // namespace qx
