#include "files/kinds.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <span>
#include <string>
#include <string_view>

#include "files/native/entry.h"
#include "files/native/header.h"

namespace {

constexpr size_t kStart = 512;

std::string readStart(const char* fileName, size_t size) {
    std::ifstream file(fileName, std::ios::binary);
    std::string start(size, 0);
    file.read(start.data(), static_cast<std::streamsize>(size));
    start.resize(static_cast<size_t>(file.gcount()));
    return start;
}

// ---- By name

struct NamedKind {
    std::string_view suffix;
    int32_t kind;
    size_t leastName = 0;  ///< how long the whole name is at least
};

/// Whatever is in them.
constexpr NamedKind kCertain[] = {{".sldprt", 730}, {".sldasm", 730}, {".x_t", 735},   {".usd", 736},
                                  {".usda", 736},   {".usdc", 736},   {".usdz", 736},  {".kvp", 988},
                                  {".kva", 987},    {".mdl", 723},    {".model", 723}, {".session", 724},
                                  {".exp", 726},    {".dlv", 727},    {".dlv3", 727},  {".dlv4", 727}};
constexpr NamedKind kJt[] = {{".jt", 1006, 4}};
constexpr NamedKind kStepOrCai[] = {{".stp", 710}, {".step", 710}, {".cai", 715}};
constexpr NamedKind kNxPart[] = {{".prt", 716}};
constexpr NamedKind kDrawing[] = {{".dxf", kFileDxf, 5}};
/// Where the content says nothing, or is too short to say anything.
constexpr NamedKind kLikely[] = {{".obj", 400, 5},      {".mod", 402, 5},         {".edf", 403, 5},
                                 {".kmx", 404, 5},      {".sat", 405, 5},         {".qrt", 405, 5},
                                 {".sab", 405, 5},      {".qrb", 405, 5},         {".cgr", 728, 9},
                                 {".catpart", 721, 9},  {".catproduct", 722, 11}, {".3dxml", 737, 8},
                                 {".plz", kFilePlz, 5}, {".igs", kFileIges, 5},   {".iges", kFileIges, 6}};

int32_t byName(std::string_view name, std::span<const NamedKind> kinds) {
    const std::string_view suffix = name.substr(std::min(name.rfind('.'), name.size()));
    const auto isSuffix = [&](std::string_view other) {
        return std::ranges::equal(suffix, other, {}, [](unsigned char c) { return std::tolower(c); });
    };
    for (const NamedKind& known : kinds)
        if (name.size() >= known.leastName && isSuffix(known.suffix)) return known.kind;
    return kFileUnknown;
}

// ---- By content

/// At some offset of the file's beginning.
struct Beginning {
    size_t at;
    std::string_view text;
    int32_t kind;
};
constexpr Beginning kOwn[] = {{0, "Vorel_window_defaults_file", 500},
                              {4, "Vorel_save_value_file", 510},
                              {0, "; Vorel_save_value_file", 510},
                              {0, "VOREL FLIPBOOK", 1050}};
constexpr Beginning kStep[] = {
    {0, "ISO-10303-21", 710}, {0, "#UGC:2 PART", 725}, {0, "#UGC:2 ASSEMBLY", 725}, {2, "UGII", 716}};
constexpr Beginning kSlices[] = {{0, "-SLCVER", 708}};
constexpr Beginning kBinary[] = {{0, std::string_view("\xBB\xE1\x01\x00", 4), 410},
                                 {0, std::string_view("\xBA\xE1\x01\x00", 4), 415}};

bool standsAt(std::string_view start, size_t at, std::string_view text) {
    return start.size() >= at && start.substr(at).starts_with(text);
}

int32_t byBeginning(std::string_view start, std::span<const Beginning> kinds) {
    for (const Beginning& known : kinds)
        if (standsAt(start, known.at, known.text)) return known.kind;
    return kFileUnknown;
}

/// "Vorel", with the version from the eighth character on.
int32_t versionedText(std::string_view start) {
    if (!start.starts_with("Vorel") || start.starts_with("Vorel (America)")) return kFileUnknown;
    const auto at = [&](size_t i) { return i < start.size() ? start[i] : '\0'; };
    const bool isThird = at(7) == '3';
    switch (at(9)) {
        case '0':
            return isThird ? 884 : 880;
        case '1':
            return !isThird ? 881 : at(10) == '+' ? int32_t(kFileUnknown) : 885;
        case '3':
            return 882;
        case '4':
            return 883;
        default:
            return at(9) & 15;
    }
}

int32_t postScript(std::string_view start) {
    const size_t begin = start.find("%!PS-Adobe");
    if (begin == start.npos) return kFileUnknown;
    if (start.find("Illustrator", begin) != start.npos) return 1005;
    return start.find("EPSF", begin) != start.npos ? 1004 : int32_t(kFileUnknown);
}

/// Records of 80 columns, each with its section's letter in column 73: the start comes first, and the last one counts the
/// records of all sections.
int32_t iges(const char* fileName, std::string_view start) {
    constexpr size_t kColumns = 80, kLetter = 72;
    const auto isEnd = [&](size_t i) { return i < start.size() && (start[i] == '\r' || start[i] == '\n'); };
    const size_t lineEnd = !isEnd(kColumns)                                                ? 0
                           : isEnd(kColumns + 1) && start[kColumns] != start[kColumns + 1] ? 2
                                                                                           : 1;
    const size_t second = kColumns + lineEnd + kLetter;
    if (start.size() > second && start[kLetter] == 'S' && std::strchr("STG", start[second]) && start[second])
        return kFileIges;

    char last[kColumns + 2] = {};
    std::ifstream file(fileName, std::ios::binary);
    file.seekg(-static_cast<std::streamoff>(sizeof(last)), std::ios::end);
    if (!file.read(last, sizeof(last))) return kFileUnknown;
    const char* const record = last + 2 - lineEnd;
    const bool counts =
        record[0] == 'S' && record[8] == 'G' && record[16] == 'D' && record[24] == 'P' && record[72] == 'T';
    return counts ? kFileIges : kFileUnknown;
}

/// Text with colours is a dialect of its own.
int32_t stlText(std::string_view start) {
    if (!start.starts_with("solid")) return kFileUnknown;
    const size_t facet = start.find("facet normal");
    const size_t other = std::min(start.find("color"), start.find("endsolid"));
    if (facet == other) return kFileUnknown;  // neither is there
    return facet < other ? int32_t(kFileStlText) : 705;
}

/// A header of 80 bytes, the number of triangles, and 50 bytes for each.
int32_t stlBinary(const char* fileName, std::string_view start) {
    constexpr uint64_t kHeader = 84, kTriangle = 50;
    std::error_code failed;
    const uint64_t size = std::filesystem::file_size(fileName, failed);
    if (failed || start.size() <= kHeader || (size - kHeader) % kTriangle) return kFileUnknown;
    const uint64_t triangles = (size - kHeader) / kTriangle;
    uint32_t counted = 0;
    std::memcpy(&counted, start.data() + 80, sizeof(counted));
    // Some writers count wrong: then the name has to say it too.
    constexpr NamedKind kStl[] = {{".stl", kFileStlBinary}};
    const bool isNear = triangles < uint64_t{2} * counted && 2 * triangles > counted;
    if (triangles == counted) return kFileStlBinary;
    return isNear ? byName(fileName, kStl) : int32_t(kFileUnknown);
}

int32_t inventor(std::string_view start) {
    const bool isInventor =
        start.starts_with("#Inventor V") && (standsAt(start, 15, "binary") || standsAt(start, 15, "ascii"));
    return isInventor ? 990 : int32_t(kFileUnknown);
}

/// The first answer that isn't "unknown".
template <class... Test>
int32_t firstOf(const Test&... tests) {
    int32_t kind = kFileUnknown;
    (void)(((kind = tests()) != kFileUnknown) || ...);
    return kind;
}

}  // namespace

int32_t detectFileKind(const char* fileName) {
    if (!fileName) return kFileUnknown;
    if (const int32_t kind = byName(fileName, kCertain); kind != kFileUnknown) return kind;
    if (const int32_t kind = legacyWireKind(fileName); kind >= 0) return kind;
    const std::string start = readStart(fileName, kStart);
    if (start.empty()) return kFileUnreadable;
    if (const int32_t kind = HPF_queryFileType(fileName); kind > 0) return kind;

    constexpr size_t kTooShort = 80;
    const auto likely = [&] {
        return firstOf([&] { return byName(fileName, kLikely); }, [&] { return inventor(start); });
    };
    return firstOf([&] { return start.size() < kTooShort ? likely() : int32_t(kFileUnknown); },
                   [&] { return byName(fileName, kJt); },         //
                   [&] { return byBeginning(start, kOwn); },      //
                   [&] { return versionedText(start); },          //
                   [&] { return byName(fileName, kStepOrCai); },  //
                   [&] { return byBeginning(start, kStep); },     //
                   [&] { return byName(fileName, kNxPart); },     //
                   [&] { return byBeginning(start, kSlices); },   //
                   [&] { return postScript(start); },             //
                   [&] { return iges(fileName, start); },         //
                   [&] { return stlText(start); },                //
                   [&] { return byName(fileName, kDrawing); },    //
                   [&] { return byBeginning(start, kBinary); },   //
                   likely,                                        //
                   [&] { return stlBinary(fileName, start); });
}

// ---- Scenes of the old format

int32_t legacyWireKind(const char* fileName) {
    constexpr size_t kHeader = 300;
    const std::string header = fileName ? readStart(fileName, kHeader) : std::string();
    if (header.size() < kHeader || !standsAt(header, 12, "Vorel")) return -1;
    const auto wordAt = [&](size_t at) {  // the highest byte first
        uint32_t word = 0;
        for (size_t i = at; i < at + 4; ++i) word = word << 8 | static_cast<unsigned char>(header[i]);
        return word;
    };
    const uint32_t layout = wordAt(0);
    const uint32_t kind = wordAt(layout == 101 || layout == 339 ? 56 : 72);
    return kind <= kFileLastLegacy ? static_cast<int32_t>(kind) : -1;
}

const char* legacyKindName(int32_t kind) {
    constexpr const char* kNames[] = {"WIRE", "SHADER", "TEXTURE", "LIGHT", "ENVIRONMENT"};
    return kind >= 0 && kind < static_cast<int32_t>(std::size(kNames)) ? kNames[kind] : "";
}
