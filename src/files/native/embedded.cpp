#include "files/native/embedded.h"

#include <array>
#include <cstdlib>
#include <filesystem>
#include <vector>

#include "base/files.h"
#include "base/report.h"
#include "files/native/packet_file.h"
#include "files/native/registry.h"
#include "system/scratch.h"

namespace {

const hpfPacketKind blocks("qx.ht.binary_file",
                           [](hpfReadInterface& read) { read.with<hpfEmbeddedReader>().readBlock(); });

/// What this process has extracted, and removes when it ends.
class Extracted {
 public:
    static Extracted& all() {
        static Extracted files;
        return files;
    }
    ~Extracted() {
        std::error_code ignored;
        for (const std::string& folder : folders) std::filesystem::remove_all(folder, ignored);
    }
    std::set<std::string> paths;
    std::set<std::string> folders;
};

/// An empty folder of its own; empty when there can be none.
std::string newFolder() {
    std::string name = processTempFolder();
    if (name.empty()) return {};
    name += "/pix.XXXXXX";
    if (!mkdtemp(name.data())) return {};
    Extracted::all().folders.insert(name);
    return name;
}

/// The last part of a path of any system. Whatever else the name says, the file lands in the folder it is meant for.
std::string baseNameOf(const std::string& storedName) {
    const std::string base = storedName.substr(storedName.find_last_of("/\\") + 1);
    const bool isName = !base.empty() && base != "." && base != ".." && base.find('\0') == std::string::npos;
    return isName ? base : "file";
}

}  // namespace

bool isExtractedFile(const std::string& path) {
    return Extracted::all().paths.contains(path);
}

// ---- Writing

void hpfEmbeddedWriter::store(const std::string& fileName) {
    const int mode = m_out.options.embedding;
    const bool isWanted = mode == 2 || mode == 3 || isExtractedFile(fileName);
    if (fileName.empty() || !isWanted || !std::filesystem::is_regular_file(fileName)) return;
    if (!m_stored.insert(fileName).second) return;
    std::ifstream file(fileName, std::ios::binary);
    if (!file) {
        rptUser("WARNING: Problem while storing embedded file reference %s\n", fileName.c_str());
        m_out.file.embeddedProblems = true;
        return;
    }
    std::vector<char> bytes;
    for (bool isFirst = true, isLast = false; !isLast; isFirst = false) {
        constexpr size_t kBlock = 16384;
        bytes.resize(kBlock);
        file.read(bytes.data(), kBlock);
        bytes.resize(static_cast<size_t>(file.gcount()));
        isLast = !file || file.peek() == std::ifstream::traits_type::eof();
        m_out.io.startPacket(blocks.name, nullptr);
        m_out.io(fileName, bytes, isFirst, isLast);
        m_out.io.endPacket();
    }
}

// ---- Reading

std::string hpfEmbeddedReader::pathOf(const std::string& storedName) const {
    const auto found = m_paths.find(storedName);
    return found == m_paths.end() ? storedName : found->second;
}

void hpfEmbeddedReader::warn(const std::string& path) {
    rptUser("WARNING: Problem extracting embedded file reference %s, temp directory maybe full\n",
            path.c_str());
    m_read.file.embeddedProblems = true;
}

bool hpfEmbeddedReader::begin(const std::string& storedName) {
    if (m_folder.empty()) m_folder = newFolder();
    if (m_folder.empty()) return warn(storedName), false;
    std::string path = qxOS::Filename::join(m_folder, baseNameOf(storedName));
    for (int i = 1; std::filesystem::exists(path); ++i)  // files of several folders can have one name
        path = qxOS::Filename::join(m_folder, std::to_string(i) + "_" + baseNameOf(storedName));
    m_file.open(path, std::ios::binary);
    if (!m_file) return warn(path), false;
    m_paths[storedName] = path;
    Extracted::all().paths.insert(path);
    return true;
}

void hpfEmbeddedReader::readBlock() {
    std::string name;
    std::vector<char> bytes;
    bool isFirst = false, isLast = false;
    m_read.io(name, bytes, isFirst, isLast);
    if (isFirst) {
        m_file = {};
        if (!begin(name)) return;
    }
    if (!m_file.is_open()) return;
    m_file.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    if (isLast) m_file.close();
    if (m_file.fail()) {
        warn(name);
        m_file = {};
    }
}
