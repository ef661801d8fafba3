/*
 * Writes, reads and edits the text header of scene files: a marker and magic, a version line, a
 * kind line, then `key value` entries between two lines that begin with @. Tables tie keys to
 * getters and setters, so writing and full parsing follow the same lists. Full parsing checks the
 * magic and demands the producer entries, while hpf_ReadHeaderInfo and hpf_UpdateHeaderInfo just
 * walk the lines, without an hpfFileHeader. An update saves the whole file anew, packets included.
 */
#include "files/native/header.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <map>
#include <set>
#include <span>

#include "base/os/files.h"
#include "base/text.h"
#include "files/native/header_lines.h"
#include "files/native/packet_file.h"
#include "files/native/safe_save.h"
#include "files/native/thumbnail.h"
#include "packets/streams.h"

namespace {

constexpr char kAuthor[] = "author";
constexpr char kIopFileName[] = "iopFileName";
constexpr char kIopUuid[] = "iopUuid";

constexpr char kMarker = '\x8f';
// The second line is the first spelled backwards; together they are 34 characters, which
// parseHeaderText reads along with the marker as 35 bytes.
constexpr char kMagic[] = "HearthPacketFile\neliFtekcaPhtraeH\n";
constexpr int kHeaderVersion = 1;
/// What an entry "experiment" has to say for the file to be read.
constexpr int kExperiment = 10;

struct KindWord {
    int32_t kind;
    std::string_view word;
};
// parseKind takes the first word that the line begins with, so no word may be the beginning of a
// later one.
constexpr KindWord kKindWords[] = {{kModelFile, "modelFile"},
                                   {kShaderFile, "shaderFile"},
                                   {kTextureFile, "textureFile"},
                                   {kLightFile, "lightFile"},
                                   {kEnvironmentFile, "environmentFile"},
                                   {kLayeredShaderFile, "layeredShaderFile"},
                                   {kVisualStateFile, "visualStateFile"},
                                   {kSwitchShaderFile, "switchShaderFile"},
                                   {kVariantsFile, "variantsFile"},
                                   {kPresetFile, "presetFile"}};

struct TextEntry {
    const char* key;
    const char* (hpfFileHeader::*get)() const;
    void (hpfFileHeader::*set)(const char*);
};
constexpr TextEntry kProducer[] = {
    {"product", &hpfFileHeader::getProduct, &hpfFileHeader::setProduct},
    {"release", &hpfFileHeader::getRelease, &hpfFileHeader::setRelease},
    {"version", &hpfFileHeader::getVersion, &hpfFileHeader::setVersion},
    {"cut", &hpfFileHeader::getCut, &hpfFileHeader::setCut},
};
constexpr TextEntry kOrigin[] = {
    {kAuthor, &hpfFileHeader::getAuthor, &hpfFileHeader::setAuthor},
    {kIopUuid, &hpfFileHeader::getIopUuid, &hpfFileHeader::setIopUuid},
    {kIopFileName, &hpfFileHeader::getIopFileName, &hpfFileHeader::setIopFileName},
};

// Null members make an entry that is written as 0 and ignored when read.
struct NumberEntry {
    const char* key;
    int32_t (hpfFileHeader::*get)() const;
    void (hpfFileHeader::*set)(int32_t);
};
constexpr NumberEntry kNumbers[] = {
    {"written", &hpfFileHeader::getWritten, &hpfFileHeader::setWritten},
    {"coord", nullptr, nullptr},  // always 0, for readers that expect it
    {"screenx", &hpfFileHeader::getScreenX, &hpfFileHeader::setScreenX},
    {"screeny", &hpfFileHeader::getScreenY, &hpfFileHeader::setScreenY},
};

struct FlagEntry {
    const char* key;
    bool (hpfFileHeader::*get)() const;
    void (hpfFileHeader::*set)(bool);
};
constexpr FlagEntry kFlags[] = {
    {"checksummed", &hpfFileHeader::getChecksummed, &hpfFileHeader::setChecksummed},
    {"compressed", &hpfFileHeader::getCompressed, &hpfFileHeader::setCompressed},
};

const std::set<std::string_view> hpfHeaderAllowedUpdateKeys = {kAuthor, kIopUuid, kIopFileName};

/// Leaves room for the key in a line that readers take.
constexpr size_t kLongestValue = kLongestHeaderLine - 100;

void writeEntry(ioBufferedStreamOutput& stream, const char* key, const char* value) {
    // A second line would end the entries, one that is too long the header: the file could never be read again.
    const std::string_view text = value ? value : "";
    // Without a newline, find gives npos and min picks the limit. A null value leaves the key and
    // a space, and a value of two lines keeps its first.
    const std::string line(text.substr(0, std::min(text.find('\n'), kLongestValue)));
    stream.printf("%s %s\n", key, line.c_str());
}

/// The number a text begins with. False when there is none, or one that 32 bits can't hold.
bool leadingNumber(std::string_view text, int32_t& number) {
    // from_chars stops at the first other character, so "12abc" gives 12, but it skips no leading
    // blank and takes no plus sign.
    return std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc();
}
// Turns a missing number into 0, which makes a flag false and fails the checks for version 1 and
// experiment 10.
int32_t leadingNumber(std::string_view text) {
    int32_t number = 0;
    return leadingNumber(text, number) ? number : 0;
}

/// False for a preset file that doesn't say whose preset it is.
bool parseKind(hpfFileHeader& header, std::string_view line) {
    // Set first, so that a word not in the table leaves an unknown kind; such a line is still
    // accepted.
    header.setKind(kUnknownFile);
    header.setPresetNumber(-1);
    for (const KindWord& known : kKindWords) {
        if (!line.starts_with(known.word)) continue;
        header.setKind(known.kind);
        if (known.kind != kPresetFile) return true;
        int32_t number = 0;
        // The number follows the word directly: "presetFile12" gives 12, a bare "presetFile" is
        // refused.
        if (!leadingNumber(line.substr(known.word.size()), number)) return false;
        header.setPresetNumber(number);
        return true;
    }
    return true;
}

/// False for an entry that forbids reading the file.
bool storeEntry(hpfFileHeader& header, const HeaderEntry& entry) {
    // Keys that no table knows are passed over, and a repeated key leaves its last value. The
    // setters need a final zero, which a string_view needn't have, hence the string.
    for (const auto& table : {std::span<const TextEntry>(kProducer), std::span<const TextEntry>(kOrigin)})
        for (const TextEntry& text : table)
            if (entry.key == text.key) (header.*text.set)(std::string(entry.value).c_str());
    for (const NumberEntry& number : kNumbers)
        if (number.set && entry.key == number.key) (header.*number.set)(leadingNumber(entry.value));
    for (const FlagEntry& flag : kFlags)
        if (entry.key == flag.key) (header.*flag.set)(leadingNumber(entry.value) > 0);
    return entry.key != "experiment" || leadingNumber(entry.value) == kExperiment;
}

bool isSceneFile(const char* fileName) {
    const qxOS::Filename name(fileName);
    return qxString::CString(name.baseSuffix()).compareNoCase("wire") == 0 && qxOS::doesFileExist(name);
}

}  // namespace

void hpfFileHeader::clearTexts() {
    for (Text* text : {&m_author, &m_iopFileName, &m_iopUuid, &m_product, &m_release, &m_version, &m_cut})
        text->reset();
}

void writeHeaderText(const hpfFileHeader& header, ioBufferedStreamOutput& stream,
                     const std::function<void(ioBufferedStreamOutput&)>& extraContent) {
    stream.writeChar(kMarker);
    stream.writeString(kMagic);
    stream.printf("%d\n", kHeaderVersion);

    // This word isn't in the table, so parseKind reads it back as kUnknownFile.
    std::string kind = "unknownFile";
    for (const KindWord& known : kKindWords)
        if (known.kind == header.getKind()) kind = known.word;
    if (header.getKind() == kPresetFile) kind += std::to_string(header.getPresetNumber());
    stream.printf("%s\n@\n", kind.c_str());

    for (const TextEntry& text : kProducer) writeEntry(stream, text.key, (header.*text.get)());
    for (const NumberEntry& number : kNumbers)
        stream.printf("%s %d\n", number.key, number.get ? (header.*number.get)() : 0);
    for (const TextEntry& text : kOrigin) writeEntry(stream, text.key, (header.*text.get)());
    for (const FlagEntry& flag : kFlags) stream.printf("%s %d\n", flag.key, (header.*flag.get)());
    // Must come after the entries: hpf_ReadHeaderInfo and copyWithEntries stop looking at a line
    // that begins with "thumbnail".
    extraContent(stream);
    stream.writeString("@\n");
}

void writeHeader(const hpfFileHeader& header, ioBufferedStreamOutput& stream) {
    writeHeaderText(header, stream, writeThumbnailBlock);
}

bool parseHeaderText(hpfFileHeader& header, ioBufferedStreamInput& stream) {
    if (!stream.isGood()) return false;
    // Old texts must go first, or the check at the end could pass on what another file had set.
    header.clearTexts();

    char magic[sizeof(kMagic)];  // the marker takes the place of the final zero
    if (stream.readData(magic, sizeof(magic)) != sizeof(magic)) return false;
    if (magic[0] != kMarker && magic[0] != '.') return false;
    if (std::memcmp(magic + 1, kMagic, sizeof(kMagic) - 1) != 0) return false;

    std::string line;
    if (!readHeaderLine(stream, line) || leadingNumber(line) != kHeaderVersion) return false;
    if (!readHeaderLine(stream, line) || line.size() > 1024 || !parseKind(header, line)) return false;

    // Skips whatever stands between the kind and the @, and then one more character, the end of
    // that line.
    int character = 0;
    while (character != '@')
        if ((character = stream.readChar()) < 0) return false;
    stream.readChar();

    while (readHeaderLine(stream, line) && line[0] != '@') {
        const HeaderEntry entry(line);
        if (entry.key.data() == nullptr) break;
        if (!storeEntry(header, entry)) return false;
    }
    // An empty text counts as present; only an entry that never came is null.
    return header.getProduct() && header.getRelease() && header.getVersion() && header.getCut();
}

bool readHeader(hpfFileHeader& header, ioBufferedStreamInput& stream) {
    return stream.isGood() && parseHeaderText(header, stream);
}

int readHeaderOfFile(hpfFileHeader& header, const char* fileName) {
    ioBufferedStreamInput stream;
    return fileName && stream.openFile(fileName) && readHeader(header, stream);
}

const char* hpfHeader_getAuthorTag() {
    return kAuthor;
}
const char* hpfHeader_getUsdFilenameTag() {
    return kIopFileName;
}
const char* hpfHeader_getUsdUuidTag() {
    return kIopUuid;
}

// Fills in the values of keys it finds and leaves the others as they were, which still counts as
// done. A file that ends too soon is a failure, though values found by then are already set.
HeaderUpdateResult hpf_ReadHeaderInfo(const char* fileName,
                                      std::vector<std::pair<const char*, std::string>>& pairs) {
    if (!isSceneFile(fileName)) return kHeaderInfoRefused;
    ioBufferedStreamInput stream;
    if (!stream.openFile(fileName)) return kHeaderInfoFailed;

    // Points into `pairs`, which mustn't grow meanwhile. Null keys are left out, and of equal keys
    // the first gets the value.
    std::map<std::string_view, std::string*> wanted;
    for (auto& [key, value] : pairs)
        if (key) wanted.emplace(key, &value);

    bool inEntries = false;
    std::string line;
    while (!wanted.empty()) {
        if (!readHeaderLine(stream, line)) return kHeaderInfoFailed;
        if (inEntries && (line[0] == '@' || line.starts_with("thumbnail"))) break;
        if (!inEntries) {
            inEntries = line[0] == '@';
            continue;
        }
        const HeaderEntry entry(line);
        const auto found = wanted.find(entry.key);
        if (found == wanted.end()) continue;
        *found->second = entry.value;
        wanted.erase(found);
    }
    return kHeaderInfoDone;
}

/// Copies a scene with other entries. False when not all of it could be read.
static bool copyWithEntries(ioBufferedStreamInput& from, ioBufferedStreamOutput& to,
                            std::map<std::string_view, const char*> entries) {
    // Goes line by line just until the last entry is placed; the rest is copied in blocks, packets
    // and all. An entry that exists is replaced where it stands, and one that doesn't is added at
    // the end.
    bool inEntries = false;
    std::string line;
    while (!entries.empty()) {
        if (!readHeaderLine(from, line)) return false;
        const bool last = inEntries && (line[0] == '@' || line.starts_with("thumbnail"));
        if (last) {
            // What wasn't found goes in front of the closing @ or the thumbnail. With the map
            // empty, the line itself is then copied below and the loop ends.
            for (const auto& [key, value] : entries) writeEntry(to, std::string(key).c_str(), value);
            entries.clear();
        }
        const auto found = inEntries ? entries.find(HeaderEntry(line).key) : entries.end();
        if (found == entries.end()) {
            to.writeData(line.data(), static_cast<int64_t>(line.size()));
        } else {
            writeEntry(to, std::string(found->first).c_str(), found->second);
            entries.erase(found);
        }
        // Only now, so that the opening @ isn't taken for the closing one.
        inEntries = inEntries || line[0] == '@';
    }

    char block[64 * 1024];
    for (int64_t size = 0; (size = from.readData(block, sizeof(block))) > 0;) to.writeData(block, size);
    // readData stops giving bytes at an error too; the status tells that from the real end.
    return from.getStatus() == ioStreamEnd;
}

HeaderUpdateResult hpf_UpdateHeaderInfo(const char* fileName,
                                        const std::vector<std::pair<const char*, const char*>>& pairs) {
    if (!isSceneFile(fileName)) return kHeaderInfoRefused;
    std::map<std::string_view, const char*> entries;
    // Checks all pairs before the file is opened, so one bad key or value changes nothing. A null
    // value empties the entry; of equal keys the first counts.
    for (const auto& [key, value] : pairs) {
        if (!key || !hpfHeaderAllowedUpdateKeys.contains(key)) return kHeaderInfoRefused;
        if (value && std::strlen(value) > kLongestValue) return kHeaderInfoRefused;
        entries.emplace(key, value);
    }

    ioBufferedStreamInput from;
    if (!from.openFile(fileName)) return kHeaderInfoFailed;
    // The map is moved away and the input read to its end, so this function can serve one call
    // only.
    const int32_t status = saveSafely(fileName, false, [&](ioBufferedStreamOutput& to) {
        return copyWithEntries(from, to, std::move(entries)) ? hpfGood : hpfUnreadable;
    });
    return status == hpfGood ? kHeaderInfoDone : kHeaderInfoFailed;
}
