#include "files/native/embedded.h"

#include <algorithm>
#include <filesystem>
#include <vector>

#include "base/os/files.h"
#include "base/os/system.h"
#include "base/report.h"
#include "files/native/extracted.h"
#include "files/native/packet_file.h"
#include "files/native/registry.h"
#include "files/native/sub_packets.h"
#include "shading/textures/image_names.h"

namespace {

const hpfPacketKind blocks("qx.ht.binary_file",
                           [](hpfReadInterface& read) { read.with<hpfEmbeddedReadInterface>().readBlock(); });

std::string resources() {
    return qxOS::AppMain::getInstance().getResourcesDirectory();
}

/// The embedding mode in which names are written as the paths that they stand for.
constexpr int kResolveNames = 1;

/// The folders and the name below the product's resources; none for a file that lies elsewhere.
std::vector<std::string> placeInResources(const std::string& fileName) {
    const std::filesystem::path folder(resources()), file(qxOS::Filename::canonicalize(fileName));
    const auto isSame = [](const auto& a, const auto& b) {
        return qxOS::Filename(a.string()).equalNoCase(qxOS::Filename(b.string()));
    };
    const auto [rest, at] = std::ranges::mismatch(folder, file, isSame);
    if (folder.empty() || rest != folder.end()) return {};
    std::vector<std::string> place;
    for (auto part = at; part != file.end(); ++part) place.push_back(part->string());
    return place;
}

/// The last part of a path of any system. Whatever else the name says, the file lands in the folder it is meant for.
std::string baseNameOf(const std::string& storedName) {
    const std::string base = storedName.substr(storedName.find_last_of("/\\") + 1);
    const bool isName = !base.empty() && base != "." && base != ".." && base.find('\0') == std::string::npos;
    return isName ? base : "file";
}

}  // namespace

// ---- Names

void writeFileName(hpfWriteInterface& out, const std::string& looseName) {
    const std::string found =
        out.options.embedding == kResolveNames ? AR_expand_image_name(looseName) : std::string();
    const std::string& fileName = found.empty() ? looseName : found;
    out.with<hpfEmbeddedWriteInterface>().store(fileName);
    writeSubPacket(out, fileName, placeInResources(fileName));
}

std::string readFileName(hpfReadInterface& read) {
    std::string name;
    std::vector<std::string> place;
    readSubPacket(read, name, place);
    if (std::string path = read.with<hpfEmbeddedReadInterface>().lookupExtractedPath(name); !path.empty()) {
        noteReferencedFile(path);
        return path;
    }
    if (place.empty()) return name;
    std::string path = resources();  // of this installation
    for (const std::string& part : place) path = qxOS::Filename::join(path, part);
    return path;
}

// ---- Writing

void hpfEmbeddedWriteInterface::store(const std::string& fileName) {
    const int mode = m_out.options.embedding;
    const bool isWanted =
        mode == 2 || (mode == 3 && placeInResources(fileName).empty()) || isExtractedFile(fileName);
    const std::string path = isWanted ? AR_expand_image_name(fileName) : std::string();
    if (!std::filesystem::is_regular_file(path) || !m_stored.insert(fileName).second) return;
    std::ifstream file(path, std::ios::binary);
    if (!file) {
        rptUser("WARNING: Problem while storing embedded file reference %s\n", path.c_str());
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

hpfEmbeddedReadInterface::~hpfEmbeddedReadInterface() {
    if (m_read.file.isOk() || m_folder.empty()) return;
    m_file = {};
    for (const auto& [name, path] : m_paths)
        if (path.starts_with(m_folder)) forgetExtractedFile(path);
    removeExtractionFolder(m_folder);
}

std::string hpfEmbeddedReadInterface::lookupExtractedPath(const std::string& storedName) const {
    const auto found = m_paths.find(storedName);
    const bool isWhole = found != m_paths.end() && !(m_file.is_open() && storedName == m_name);
    return isWhole ? found->second : std::string();
}

void hpfEmbeddedReadInterface::warn(const std::string& path) {
    rptUser("WARNING: Problem extracting embedded file reference %s, temp directory maybe full\n",
            path.c_str());
    m_read.file.embeddedProblems = true;
}

bool hpfEmbeddedReadInterface::begin(const std::string& storedName) {
    if (m_folder.empty()) m_folder = makeExtractionFolder();
    if (m_folder.empty()) return warn(storedName), false;
    std::string path = qxOS::Filename::join(m_folder, baseNameOf(storedName));
    while (std::filesystem::exists(path))  // files of several folders can have one name
        path = qxOS::Filename::join(m_folder, std::to_string(++m_renamed) + "_" + baseNameOf(storedName));
    m_file.open(path, std::ios::binary);
    if (!m_file) return warn(path), false;
    m_name = storedName;
    m_paths[storedName] = path;
    recordExtractedFile(path);
    return true;
}

/// A part of a file is none: references keep the stored name.
void hpfEmbeddedReadInterface::drop() {
    m_file = {};
    const auto found = m_paths.find(m_name);
    if (found == m_paths.end()) return;
    std::error_code ignored;
    std::filesystem::remove(found->second, ignored);
    forgetExtractedFile(found->second);
    m_paths.erase(found);
}

/// Shaders that show one picture are the same, wherever it lies.
void hpfEmbeddedReadInterface::useTwin() {
    const std::string twin = findExtractedTwin(m_paths[m_name]);
    if (twin.empty()) return;
    drop();
    m_paths[m_name] = twin;
}

void hpfEmbeddedReadInterface::readBlock() {
    std::string name;
    std::vector<char> bytes;
    bool isFirst = false, isLast = false;
    m_read.io(name, bytes, isFirst, isLast);
    if (isFirst) {
        if (m_file.is_open()) drop();
        if (!begin(name)) return;
    }
    if (!m_file.is_open()) return;
    m_file.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    if (isLast) m_file.close();
    if (m_file.fail()) {
        warn(name);
        drop();
    } else if (isLast) {
        useTwin();
    }
}
