// An undo command keeps records as Touched: a plain pointer may lead to a record that was freed since.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <regex>
#include <sstream>
#include <string>
#include <vector>

namespace {

namespace fs = std::filesystem;

/// "ColourCommand: Dag_node* m_node;" for each member that names records and isn't Touched.
std::vector<std::string> plainPointers(const std::string& source) {
    static const std::regex kCommand(R"(\nclass (\w+) (final )?: public [\w:]*Command<[^{]*\{)");
    static const std::regex kPlain(
        R"(^    ((\w+::)*\w+\*+|(std::(vector|array)<)?(\w+\*|DagRun|DagPlace|LayerPlace|SetItem)[^()=]*>?) m_\w+.*;.*)");
    std::vector<std::string> found;
    for (std::sregex_iterator command(source.begin(), source.end(), kCommand), end; command != end;
         ++command) {
        const auto start = static_cast<size_t>(command->position() + command->length());
        std::istringstream members(source.substr(start, source.find("\n};", start) - start));
        for (std::string line; std::getline(members, line);)
            if (std::regex_match(line, kPlain))
                found.push_back((*command)[1].str() + ": " + line.substr(line.find_first_not_of(' ')));
    }
    return found;
}

TEST(Commands, KeepNoPlainPointersToRecords) {
    int commands = 0;
    for (const fs::directory_entry& entry :
         fs::recursive_directory_iterator(fs::path(VOREL_SOURCE_DIR) / "src")) {
        if (!entry.is_regular_file()) continue;
        std::ifstream stream(entry.path());
        const std::string text{std::istreambuf_iterator<char>(stream), {}};
        commands += text.find("ModelCommand<") != std::string::npos;
        EXPECT_THAT(plainPointers(text), testing::IsEmpty()) << entry.path();
    }
    EXPECT_GT(commands, 10);
}

TEST(Commands, PlainPointersAreNamed) {
    EXPECT_THAT(plainPointers(R"(
class TintCommand final : public ModelCommand<TintCommand> {
 public:
    bool apply() override {
        Dag_node* node = m_node;
        return node;
    }

 private:
    Touched<Dag_node> m_node;
    Dag_node* m_other = nullptr;
    std::vector<Dag_node*> m_more;
    TouchedAll<DagPlace> m_place;
    DagPlace m_oldPlace;
    void (*m_tell)(Dag_node*);
};
)"),
                testing::ElementsAre("TintCommand: Dag_node* m_other = nullptr;",
                                     "TintCommand: std::vector<Dag_node*> m_more;",
                                     "TintCommand: DagPlace m_oldPlace;"));
}

}  // namespace
