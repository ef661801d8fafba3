/*
 * Checks the handling of paths, files, addresses, environment variables and resource folders. The
 * path tests work on text alone and cover the separators of both Unix and Windows. The file tests
 * work in a real folder that the fixture creates and removes. Operations on files answer an error
 * object that is true when something went wrong, so EXPECT_FALSE means success there.
 */
#include "base/os/files.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "base/os/system.h"

namespace {

using qxOS::File;
using qxOS::Filename;

/// A folder of its own for each test, gone afterwards.
struct Files : testing::Test {
    // The temporary name already belongs to a file, as NewNamesAreFree shows, so the folder needs
    // a free variant of it.
    Files() : folder(qxOS::createNewFilenameVariant(qxOS::CreateTemporaryFileName(), "folder")) {
        std::filesystem::create_directory(folder);
    }
    ~Files() override { std::filesystem::remove_all(folder); }

    std::string path(const char* name) const { return Filename::join(folder, name); }
    // The stream is closed at the end of the statement, so the text is in the file when this
    // returns.
    static void put(const std::string& path, const std::string& text) { std::ofstream(path) << text; }
    static std::string textOf(const std::string& path) {
        std::stringstream text;
        // An empty file makes this output fail, but the result is still the empty text that is
        // wanted.
        text << std::ifstream(path).rdbuf();
        return text.str();
    }

    std::string folder;
};

TEST(Filename, TakesPathsOfBothSystemsApart) {
    // Whether a backslash separates depends on how the path begins: it does after a drive, a
    // server or a plain name, but in a path that starts with a slash it is part of the name. The
    // suffix follows the last dot. A name that begins with its only dot keeps it in the trunk and
    // still has a suffix.
    struct {
        const char *path, *directory, *name, *trunk, *suffix;
        bool absolute;
    } const cases[] = {
        {"/work/scenes/car.v2.wire", "/work/scenes", "car.v2.wire", "car.v2", "wire", true},
        {"car", "", "car", "car", "", false},
        {"/car.wire", "/", "car.wire", "car", "wire", true},
        {"packs/car.pack//", "packs", "car.pack", "car", "pack", false},
        {".hidden", "", ".hidden", ".hidden", "hidden", false},
        {"a.b/c", "a.b", "c", "c", "", false},
        {"C:\\tex\\wood.tif", "C:\\tex", "wood.tif", "wood", "tif", true},
        {"C:/wood.tif", "C:/", "wood.tif", "wood", "tif", true},
        {"tex\\wood.tif", "tex", "wood.tif", "wood", "tif", false},
        {"\\\\server\\tex/wood.tif", "\\\\server\\tex", "wood.tif", "wood", "tif", true},
        {"/tmp/back\\slash.tif", "/tmp", "back\\slash.tif", "back\\slash", "tif", true},
        {"/", "/", "", "", "", true},
        {"", "", "", "", "", false},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.path);
        const Filename name(each.path);
        EXPECT_EQ(name.dirname(), each.directory);
        EXPECT_EQ(name.basename(), each.name);
        EXPECT_EQ(name.baseTrunk(), each.trunk);
        EXPECT_EQ(name.baseSuffix(), each.suffix);
        EXPECT_EQ(name.isAbsolute(), each.absolute);
    }
}

TEST(Filename, JoinPutsOneSeparatorBetween) {
    for (const char* directory : {"/a", "/a/", "/a//"})
        for (const char* name : {"b", "/b"}) EXPECT_EQ(Filename::join(directory, name), "/a/b");
    EXPECT_EQ(Filename::join("", "b"), "b");
    EXPECT_EQ(Filename::join("/", "b"), "/b");
    // An empty name adds no separator, just as an empty directory above adds none in front.
    EXPECT_EQ(Filename::join("/a", ""), "/a");
}

TEST(Filename, CanonicalFormKeepsWhereAPathBegins) {
    // A leading "./" survives unless ".." follows, and a leading ".." stays because there is
    // nothing to take it back from. Nothing leads above a drive: "C:/../car" is "C:/car". The
    // double slash before a server is kept, while others shrink to one.
    const char* const cases[][2] = {
        {"/a//b/./c/../d/", "/a/b/d"},
        {"./b.txt", "./b.txt"},
        {"../x/b.txt", "../x/b.txt"},
        {"./../b.txt", "../b.txt"},
        {"a/..", "."},
        {"C:\\work\\.\\car.wire", "C:/work/car.wire"},
        {"C:/../car", "C:/car"},
        {"\\\\server\\share\\x", "//server/share/x"},
        {"/", "/"},
        {"", ""},
    };
    for (const auto& [path, canonical] : cases) EXPECT_EQ(Filename::canonicalize(path), canonical) << path;
    // The second argument chooses the separator of the result.
    EXPECT_EQ(Filename::canonicalize("C:/work//car", '\\'), "C:\\work\\car");
    // Both sides are brought into canonical form first, so the "./" makes no difference.
    EXPECT_TRUE(Filename("/Work/./Car.WIRE").equalNoCase("/work/car.wire"));
}

TEST_F(Files, QueryTellsMissingFromUnreachable) {
    qxOS::FileStatus status;
    // A missing file is an answer and not an error. It shows in exists alone.
    EXPECT_FALSE(File(path("none")).query(status));
    EXPECT_FALSE(status.exists);

    put(path("file"), "12345");
    EXPECT_FALSE(File(path("file")).query(status));
    EXPECT_TRUE(status.exists && status.isReadable && status.isWritable && !status.isDirectory);
    EXPECT_EQ(status.size, 5);
    EXPECT_FALSE(File(folder).query(status));
    EXPECT_TRUE(status.isDirectory);

    EXPECT_TRUE(File(std::string(5000, 'x')).query(status)) << "a name that is too long is an error";
    // The same status said true before, so a failed query must reset it as well.
    EXPECT_FALSE(status.exists);
}

TEST_F(Files, FoldersAreMadeOneLevelAtATime) {
    EXPECT_FALSE(File(path("new")).makeDirectory());
    EXPECT_FALSE(File(path("new")).makeDirectory()) << "there already";
    // The parent is missing too, and parents aren't created along the way.
    EXPECT_EQ(File(path("no/new")).makeDirectory().message(), "No such file or directory");
    put(path("file"), "");
    EXPECT_TRUE(File(path("file")).makeDirectory()) << "a file is in the way";
}

TEST_F(Files, CopyReplacesTheTargetOrLeavesIt) {
    // Longer than its replacement, so a copy written over it without cutting it short would leave
    // a tail.
    put(path("old"), "old text, longer");
    put(path("new"), "new");
    // A failed copy must not touch the target, so its text is read again below.
    EXPECT_TRUE(qxOS::CopyFileTo(path("missing"), path("old")));
    EXPECT_EQ(textOf(path("old")), "old text, longer");
    EXPECT_FALSE(qxOS::CopyFileTo(path("new"), path("old")));
    EXPECT_EQ(textOf(path("old")), "new");
    EXPECT_TRUE(qxOS::CopyFileTo(path("new"), path("no/where")));
    // Just "old" and "new" are left, after one copy that worked and two that failed.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 2)
        << "no half copies stay behind";
}

TEST_F(Files, NewNamesAreFree) {
    const std::string first = qxOS::createNewFilenameVariant(path("run"), "pix");
    // The name is only proposed and not reserved. Until a file has it, the next call could answer
    // the same one.
    put(first, "");
    const std::string second = qxOS::createNewFilenameVariant(path("run"), "pix");
    EXPECT_NE(first, second);
    EXPECT_FALSE(qxOS::doesFileExist(second));

    const std::string temporary = qxOS::CreateTemporaryFileName();
    struct stat status;
    ASSERT_EQ(stat(temporary.c_str(), &status), 0);
    // The mask drops the bits for the kind of file. What remains lets the owner read and write and
    // nobody else do anything.
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    std::filesystem::remove(temporary);
}

TEST(Url, LocalFilesArePathsAndFileAddresses) {
    EXPECT_TRUE(qxOS::URL("/a/b.tif").isLocalFile());
    // The drive letter with its colon must not be taken for a scheme such as "https:".
    EXPECT_TRUE(qxOS::URL("C:\\a\\b.tif").isLocalFile());
    EXPECT_FALSE(qxOS::URL("https://host/b.tif").isLocalFile());
    EXPECT_EQ(qxOS::URL("file:///a/b.tif").getDirname(), "/a");
}

TEST(Environment, NumbersFallBackWhenTheyAreNone) {
    int number = 0;
    double real = 0;
    EXPECT_FALSE(qxOS::GetEnv("VOREL_TEST_VALUE", number, 7));
    EXPECT_EQ(number, 7);
    // Empty, no number, a number with something behind it, and one too large for an int. Each
    // gives the fallback 7 and the answer false.
    for (const char* text : {"", "many", "12x", "99999999999999"}) {
        setenv("VOREL_TEST_VALUE", text, 1);
        EXPECT_FALSE(qxOS::GetEnv("VOREL_TEST_VALUE", number, 7)) << text;
        EXPECT_EQ(number, 7);
        // Without a number to fill, the question is whether the variable is set, and an empty one
        // is.
        EXPECT_TRUE(qxOS::GetEnv("VOREL_TEST_VALUE"));
    }
    // Blanks around the number are allowed.
    setenv("VOREL_TEST_VALUE", " -12 ", 1);
    EXPECT_TRUE(qxOS::GetEnv("VOREL_TEST_VALUE", number, 7));
    EXPECT_EQ(number, -12);
    setenv("VOREL_TEST_VALUE", "5e-3", 1);
    EXPECT_TRUE(qxOS::GetEnv("VOREL_TEST_VALUE", real, 1.0));
    EXPECT_EQ(real, 0.005);

    // The environment belongs to the whole process, so later tests must not find the variable.
    qxOS::UnsetEnv("VOREL_TEST_VALUE");
    EXPECT_FALSE(qxOS::GetEnv("VOREL_TEST_VALUE"));
}

TEST(Product, ResourcesLieInTheRecordedFolder) {
    setVorelLocation("/opt/vorel");
    EXPECT_EQ(qxOS::AppMain::getInstance().getResourcePath("IGES.config", "a.txt"),
              "/opt/vorel/share/vorel/IGES.config/a.txt");
    // Without an argument the location given above no longer holds, and later tests don't inherit
    // it.
    setVorelLocation();
    EXPECT_TRUE(Filename(qxOS::AppMain::getInstance().getResourcesDirectory()).isAbsolute());
}

}  // namespace
