// What the shared library shows to the programs that load it.
#include <gmock/gmock.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <regex>
#include <set>
#include <string>
#include <vector>

namespace {

/// Every class, function and variable that an interface header marks.
std::set<std::string> declaredNames() {
    static const std::regex kMarked(R"(VOREL_API\s[^;({]*?\b(operator\b|\w+(?=\s*[({;:=\[]|\s+final\b)))");
    std::set<std::string> names;
    for (const auto& header : std::filesystem::directory_iterator(VOREL_SOURCE_DIR "/include/vorel")) {
        std::ifstream stream(header.path());
        const std::string text(std::istreambuf_iterator<char>(stream), {});
        for (std::sregex_iterator match(text.begin(), text.end(), kMarked), end; match != end; ++match)
            names.insert((*match)[1]);
    }
    return names;
}

std::vector<std::string> exportedSymbols() {
    const std::unique_ptr<FILE, int (*)(FILE*)> list(
        popen("nm -D --defined-only --format=posix '" VOREL_LIBRARY "'", "r"), pclose);
    std::vector<std::string> symbols;
    char symbol[4096];
    while (list && std::fscanf(list.get(), "%4095s%*[^\n]", symbol) == 1) symbols.push_back(symbol);
    return symbols;
}

/// The outermost name in a symbol: the class of a member, of its table or of its type information. The interface's own namespaces don't
/// count.
std::string ownerOf(const std::string& symbol) {
    static const std::regex kScope(
        R"(_Z(?:T[VTIS]|T[hvc][hvn0-9_]+_|GV)?Z?N?[rVKRO]*(?:8qxVantor|4qxGR|5qxSid)?(\d+))");
    static const std::regex kOperator("_Z[a-z][a-zA-Z].*");
    if (!symbol.starts_with("_Z")) return symbol;
    std::smatch match;
    if (std::regex_search(symbol, match, kScope, std::regex_constants::match_continuous))
        return match.suffix().str().substr(0, std::stoul(match[1]));
    return std::regex_match(symbol, kOperator) ? "operator" : "";
}

/// Type names and function-local objects of the standard library are shared between all libraries of a
/// process.
bool isForcedByRuntime(const std::string& symbol) {
    static const std::regex kShared(
        R"(_ZT[VTIS](N?K?S[a-z]|[^N0-9]).*|_Z(GV)?ZN?K?S[a-z].*|_ZT[VTIS]N9__gnu_cxx.*)");
    const bool reserved =
        symbol.starts_with("_") && !symbol.starts_with("_Z");  // of the compiler and the linker
    return reserved || std::regex_match(symbol, kShared);
}

TEST(Exports, TheInterfaceLeavesTheLibraryAndNothingElse) {
    const std::set<std::string> declared = declaredNames();
    std::set<std::string> seen;
    for (const std::string& symbol : exportedSymbols()) {
        const std::string owner = ownerOf(symbol);
        seen.insert(owner);
        EXPECT_TRUE(declared.contains(owner) || isForcedByRuntime(symbol))
            << symbol << " leaves the library, but no header of include/vorel/ declares it";
    }
    EXPECT_THAT(seen, testing::IsSupersetOf({"product_name", "version_str"}));

    // A function stays inside when the file that defines it doesn't include the header.
    std::vector<std::string> missing;
    std::ranges::set_difference(declared, seen, std::back_inserter(missing));
    EXPECT_THAT(missing, testing::IsSubsetOf({"__attribute__", "AnimationParameters", "HitIterator",
                                              "VoResolutionItem", "VoUserPickList"}))
        << "these have no code, or it counts as that of another class";
}

TEST(Exports, SymbolsAreTracedToTheirOwners) {
    for (const auto& [symbol, owner] : std::vector<std::pair<std::string, std::string>>{
             {"product_name", "product_name"},
             {"_ZNK7VoCurve6degreeEv", "VoCurve"},
             {"_ZTV7VoCurve", "VoCurve"},
             {"_ZThn16_N7VoCurveD1Ev", "VoCurve"},
             {"_ZZN7VoCurve4nameEvE4text", "VoCurve"},
             {"_ZNK8qxVantor14CurveContainer6degreeEv", "CurveContainer"},
             {"_Z8VoPrintfjPKcz", "VoPrintf"},
             {"_ZeqRK8VoSymbolS1_", "operator"},
             {"_ZN6qxUtil8Progress3setEd", "qxUtil"},
             {"_ZNSt6vectorIiSaIiEE9push_backEOi", ""},
         }) {
        EXPECT_EQ(ownerOf(symbol), owner) << symbol;
    }
    EXPECT_FALSE(isForcedByRuntime("_ZNSt6vectorIiSaIiEE9push_backEOi"));
    EXPECT_FALSE(isForcedByRuntime("_ZTIN6qxUtil8ProgressE"));
}

}  // namespace
