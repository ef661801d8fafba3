// Keeps the floors of the tree apart, and its headers free of circles.
#include <gmock/gmock.h>

#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <regex>
#include <string>
#include <vector>

namespace {

namespace fs = std::filesystem;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct Floor {
    std::string name;
    std::vector<std::string> sees;
};
const std::vector<Floor> kFloors = {
    {"include", {"include"}},
    {"platform", {"platform"}},
    {"src", {"src", "platform", "include"}},
};

struct Include {
    int line;
    std::string target;  // both from the root of the tree
};
using Files = std::map<std::string, std::vector<Include>>;

std::string floorOf(const std::string& file) {
    return file.substr(0, file.find('/'));
}

/// Where an include leads: beside its file, or from any of the floors. Empty for headers from outside the
/// tree.
std::string resolve(const fs::path& root, const std::string& file, const std::string& written) {
    std::vector<fs::path> places = {fs::path(file).parent_path()};
    for (const std::string& floor :
         {floorOf(file), std::string("platform"), std::string("src"), std::string("include")})
        places.push_back(floor);
    for (const fs::path& place : places) {
        const fs::path target = (place / written).lexically_normal();
        if (fs::is_regular_file(root / target)) return target.generic_string();
    }
    return {};
}

Files readTree(const fs::path& root) {
    static const std::regex kInclude(R"(\s*#\s*include\s*["<]([^">]+)[">].*)");
    Files files;
    for (const Floor& floor : kFloors) {
        if (!fs::exists(root / floor.name)) continue;
        for (const fs::directory_entry& entry : fs::recursive_directory_iterator(root / floor.name)) {
            if (!entry.is_regular_file()) continue;
            const std::string file = fs::relative(entry.path(), root).generic_string();
            std::vector<Include>& includes = files[file];
            std::ifstream stream(entry.path());
            std::string text;
            for (int line = 1; std::getline(stream, text); ++line) {
                std::smatch match;
                if (text.find("include") == std::string::npos || !std::regex_match(text, match, kInclude))
                    continue;
                const std::string target = resolve(root, file, match[1]);
                if (!target.empty()) includes.push_back({line, target});
            }
        }
    }
    return files;
}

std::vector<std::string> wrongWays(const Files& files) {
    std::vector<std::string> found;
    for (const Floor& floor : kFloors) {
        for (const auto& [file, includes] : files) {
            if (floorOf(file) != floor.name) continue;
            for (const Include& include : includes) {
                if (std::ranges::count(floor.sees, floorOf(include.target))) continue;
                found.push_back(file + ":" + std::to_string(include.line) + " includes " + include.target +
                                ", but " + floor.name + "/ must not know " + floorOf(include.target) + "/");
            }
        }
    }
    return found;
}

/// A header of the same name on two floors hides one of them from src/, which sees both.
std::vector<std::string> hiddenHeaders(const Files& files) {
    std::vector<std::string> found;
    for (const auto& [file, includes] : files) {
        if (floorOf(file) != "platform" || !file.ends_with(".h")) continue;
        const std::string twin = "src" + file.substr(file.find('/'));
        if (files.contains(twin)) found.push_back(twin + " hides " + file + ": rename one of them");
    }
    return found;
}

/// Rooms that are too large for one folder: what a folder's headers include lies in the same or in one before it. The root
/// is "".
struct House {
    std::string folder;
    std::vector<std::string> rooms;
};
const std::vector<House> kHouses = {
    {"platform/nurbs/",
     {"numbers", "", "evaluate", "curves", "surfaces", "fitting", "closest", "faces", "meeting", "distances",
      "triangles"}},
    {"platform/shapes/",
     {"", "knots", "curves", "chains", "drawn", "reading", "regions", "offsets", "joints", "blends",
      "patchworks", "rebuild", "scans", "sweeps", "fillets", "flanks", "networks", "arrays"}},
    {"src/",
     {"events",    "options", "system",  "universe", "scene",      "geometry", "clouds", "construction",
      "bodies",    "picking", "shading", "render",   "references", "display",  "images", "commands",
      "animation", "checks",  "files",   "api",      "bridge",     "answers"}},
    {"src/scene/",
     {"", "layers", "hanging", "walks", "places", "shapes", "look", "described", "viewing", "copies",
      "symmetry", "sets"}},
};

std::vector<std::string> wrongRooms(const Files& files) {
    std::vector<std::string> found;
    for (const auto& [folder, rooms] : kHouses) {
        const auto placeOf = [&](const std::string& file) {
            const size_t end = file.find('/', folder.size());
            const std::string room =
                end == std::string::npos ? "" : file.substr(folder.size(), end - folder.size());
            return std::ranges::find(rooms, room) - rooms.begin();
        };
        for (const auto& [file, includes] : files) {
            if (!file.starts_with(folder) || !file.ends_with(".h")) continue;
            const auto place = placeOf(file);
            if (place == std::ssize(rooms))
                found.push_back(file + " lies in a room without a place in the order");
            for (const Include& include : includes)
                if (include.target.starts_with(folder) && placeOf(include.target) > place)
                    found.push_back(file + ":" + std::to_string(include.line) + " looks up to " +
                                    include.target);
        }
    }
    return found;
}

/// The linker takes one of two types with a name for the other, and their inline functions with it.
std::vector<std::string> typesDeclaredTwice(const fs::path& root) {
    static const std::regex kType(
        R"((?:struct|class|union|enum(?: class)?)\s+(?:alignas\(\w+\)\s+)?(\w+)(?: final)?(?:\s*:(?!:)[^;]*|\s*)\{.*)");
    static const std::regex kRoom(R"((?:inline )?namespace ?([\w:]*) ?\{)");
    std::map<std::string, std::string> placeOf;
    std::vector<std::string> found;
    for (const Floor& floor : kFloors) {
        if (!fs::exists(root / floor.name)) continue;
        for (const fs::directory_entry& entry : fs::recursive_directory_iterator(root / floor.name)) {
            if (!entry.is_regular_file()) continue;
            const std::string file = fs::relative(entry.path(), root).generic_string();
            std::vector<std::string> rooms;  // types stand at the margin, whatever namespace they are in
            std::ifstream stream(entry.path());
            for (std::string text, before; std::getline(stream, text); before = text) {
                std::smatch match;
                if (std::regex_match(text, match, kRoom)) rooms.push_back(match[1]);
                if (text.starts_with("}  // namespace") && !rooms.empty()) rooms.pop_back();
                if (!text.ends_with('{') && !text.ends_with("};")) continue;
                if (std::ranges::count(rooms, "") || !std::regex_match(text, match, kType)) continue;
                std::string name;
                for (const std::string& room : rooms) name += room + "::";
                const auto [first, isNew] = placeOf.emplace(name + match[1].str(), file);
                if (!isNew && first->second != file)
                    found.push_back(first->first + " is declared in " + first->second + " and " + file);
            }
        }
    }
    std::ranges::sort(found);
    return found;
}

class CircleSearch {
 public:
    explicit CircleSearch(const Files& files) : m_files(files) {
        for (const auto& [file, includes] : files) visit(file);
    }
    std::vector<std::string> found;

 private:
    void visit(const std::string& file) {
        if (const auto first = std::ranges::find(m_way, file); first != m_way.end()) {
            std::string circle;
            for (auto step = first; step != m_way.end(); ++step) circle += *step + " -> ";
            found.push_back(circle + file);
            return;
        }
        if (m_seen[file]) return;
        m_seen[file] = true;
        m_way.push_back(file);
        for (const Include& include : m_files.at(file)) visit(include.target);
        m_way.pop_back();
    }

    const Files& m_files;
    std::map<std::string, bool> m_seen;
    std::vector<std::string> m_way;
};

TEST(Floors, HeadersLookDownAndNeverRoundInCircles) {
    const Files files = readTree(VOREL_SOURCE_DIR);
    ASSERT_TRUE(files.contains("platform/base/os/tasks.h"));
    EXPECT_THAT(wrongWays(files), IsEmpty());
    EXPECT_THAT(hiddenHeaders(files), IsEmpty());
    EXPECT_THAT(wrongRooms(files), IsEmpty());
    EXPECT_THAT(typesDeclaredTwice(VOREL_SOURCE_DIR), IsEmpty());
    EXPECT_THAT(CircleSearch(files).found, IsEmpty());
}

TEST(Floors, FaultsAreFoundAndNamed) {
    const fs::path root = fs::path(testing::TempDir()) / ("vorel_floors_" + std::to_string(getpid()));
    const std::map<std::string, std::string> tree = {
        {"src/scene/node.h", "#include \"scene/layer.h\"\n#include \"events/text.h\"\n"},
        {"src/scene/layer.h", "#include <vector>\n  #  include \"node.h\"\n"},
        {"src/events/text.h",
         "struct Piece {\n};\nnamespace events {\nstruct Node {\n};\n}  // namespace events\n"},
        {"src/scene/walks/all.h", "#include \"scene/sets/sets.h\"\n#include \"scene/node.h\"\n"},
        {"src/scene/sets/sets.h", ""},
        {"src/scene/attic/old.h",
         "struct Piece : Part {\n};\nstruct Node;\nnamespace {\nstruct Node {\n};\n}  // namespace\n"},
        {"platform/events/text.h", "\n#include \"scene/layer.h\"\n"},
    };
    for (const auto& [file, text] : tree) {
        fs::create_directories((root / file).parent_path());
        std::ofstream(root / file) << text;
    }
    const Files files = readTree(root);
    const std::vector<std::string> twice = typesDeclaredTwice(root);
    fs::remove_all(root);

    EXPECT_THAT(wrongWays(files),
                ElementsAre(HasSubstr("platform/events/text.h:2 includes src/scene/layer.h")));
    EXPECT_THAT(hiddenHeaders(files),
                ElementsAre(HasSubstr("src/events/text.h hides platform/events/text.h")));
    EXPECT_THAT(wrongRooms(files), ElementsAre(HasSubstr("src/scene/attic/old.h lies in a room"),
                                               HasSubstr("src/scene/walks/all.h:1 looks up")));
    EXPECT_THAT(twice, ElementsAre(AllOf(HasSubstr("Piece is declared in"), HasSubstr("text.h"),
                                         HasSubstr("old.h"))));
    EXPECT_THAT(CircleSearch(files).found,
                ElementsAre("src/scene/layer.h -> src/scene/node.h -> src/scene/layer.h"));
}

}  // namespace
