// Files that travel inside a scene file: images that its objects refer to. Packets that store a file name hand it to the
// writer; whoever reads the name back asks the reader where the file lies now. Extracted files go with the process.
//
//     out.with<hpfEmbeddedWriter>().store(texture.fileName);
//     texture.fileName = read.with<hpfEmbeddedReader>().pathOf(texture.fileName);
#pragma once
#include <fstream>
#include <map>
#include <set>
#include <string>

class hpfReadInterface;
class hpfWriteInterface;

class hpfEmbeddedWriter {
 public:
    explicit hpfEmbeddedWriter(hpfWriteInterface& out) : m_out(out) {}
    /// Writes the file's bytes, once, when the store's embedding mode wants them: modes 2 and 3 embed every file, others
    /// only what came out of a scene file in this process.
    void store(const std::string& fileName);

 private:
    hpfWriteInterface& m_out;
    std::set<std::string> m_stored;
};

class hpfEmbeddedReader {
 public:
    explicit hpfEmbeddedReader(hpfReadInterface& read) : m_read(read) {}
    /// Where the file of that stored name was extracted to; the name itself when it didn't travel along.
    std::string pathOf(const std::string& storedName) const;

    void readBlock();

 private:
    bool begin(const std::string& storedName);
    void warn(const std::string& path);

    hpfReadInterface& m_read;
    std::string m_folder;  ///< of this read's files; made for the first of them
    std::ofstream m_file;  ///< the one that is being extracted
    std::map<std::string, std::string> m_paths;
};

/// The file came out of a scene file in this process.
bool isExtractedFile(const std::string& path);
