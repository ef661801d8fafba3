// File names in packets. The files themselves, images above all, travel along where the store wants it; the reader finds
// out where they lie now.
#pragma once
#include <fstream>
#include <map>
#include <set>
#include <string>

class hpfReadInterface;
class hpfWriteInterface;

/// To be called at the same place of a packet's fields on both ways.
void writeFileName(hpfWriteInterface& out, const std::string& fileName);
std::string readFileName(hpfReadInterface& read);

class hpfEmbeddedWriteInterface {
 public:
    explicit hpfEmbeddedWriteInterface(hpfWriteInterface& out) : m_out(out) {}
    /// Writes the file's bytes, once, when the store's embedding mode wants them. Modes 2 and 3 embed every file, but only
    /// mode 2 those that are installed with the product; others only what came out of a scene file in this process.
    void store(const std::string& fileName);

 private:
    hpfWriteInterface& m_out;
    std::set<std::string> m_stored;
};

class hpfEmbeddedReadInterface {
 public:
    explicit hpfEmbeddedReadInterface(hpfReadInterface& read) : m_read(read) {}
    /// What came with a scene that is refused goes with it.
    ~hpfEmbeddedReadInterface();
    hpfEmbeddedReadInterface(const hpfEmbeddedReadInterface&) = delete;
    hpfEmbeddedReadInterface& operator=(const hpfEmbeddedReadInterface&) = delete;
    /// Where the file of that stored name was extracted to; empty when it didn't travel along.
    std::string lookupExtractedPath(const std::string& storedName) const;

    void readBlock();

 private:
    bool begin(const std::string& storedName);
    void drop();
    void useTwin();
    void warn(const std::string& path);

    hpfReadInterface& m_read;
    std::string m_folder;  ///< of this read's files; made for the first of them
    std::ofstream m_file;  ///< the one that is being extracted
    std::string m_name;    ///< its stored name
    std::map<std::string, std::string> m_paths;
    int m_renamed = 0;  ///< files whose own names were taken
};
