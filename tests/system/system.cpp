#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "base/report.h"
#include "system/locations.h"
#include "system/processes.h"
#include "system/projects.h"
#include "system/scratch.h"

namespace fs = std::filesystem;

namespace {

/// Locations are found once per process, so each case looks them up in a process of its own, with its own home.
class Locations : public testing::Test {
 protected:
    Locations() : home(createTempApiFolder("home-" + std::to_string(getpid()))) {}
    ~Locations() override { fs::remove_all(home); }

    template <class Case>
    void inNewProcess(Case run) {
        const pid_t child = fork();
        if (child == 0) {
            setenv("HOME", home.c_str(), 1);
            for (const char* name :
                 {"XDG_CONFIG_HOME", "XDG_DOCUMENTS_DIR", "VOREL_WORKENV", "VOREL_PREFS_LOCATION"})
                unsetenv(name);
            qx::ReportCapture quiet;
            run();
            _exit(HasFailure());
        }
        int status = 0;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }

    fs::path home;
};

TEST_F(Locations, AreCreatedInTheUsersFolders) {
    inNewProcess([&] {
        EXPECT_EQ(prefsLocation(), home / ".config/Quandrel/Vorel/UserPrefs2027.0");
        EXPECT_EQ(workEnvLocation(), home / "Documents/Quandrel/Vorel");
        EXPECT_TRUE(isDirectoryPath(prefsSubfolder("Colors")));
        EXPECT_EQ(prefsSubfolder("../../../escaped"), "");
        EXPECT_FALSE(fs::exists(home / ".config/Quandrel/escaped"));
    });
}

TEST_F(Locations, AnUnusableVariableIsReportedAndReplaced) {
    std::ofstream(home / "file") << "x";
    inNewProcess([&] {
        setenv("VOREL_WORKENV", (home / "file").c_str(), 1);
        qx::ReportCapture report;
        EXPECT_EQ(workEnvLocation(), home / "Documents/Quandrel/Vorel");
        EXPECT_NE(report.text().find("Problems accessing VOREL_WORKENV"), std::string::npos);
        EXPECT_EQ(workEnvVariable(), "");
    });
}

TEST_F(Locations, AMissingHomeIsNotMadeUp) {
    inNewProcess([&] {
        setenv("HOME", (home / "missing").c_str(), 1);
        EXPECT_EQ(prefsLocation(), "");
        EXPECT_EQ(prefsFilePath("a", "b"), "");
        EXPECT_FALSE(fs::exists(home / "missing"));
    });
}

TEST_F(Locations, EarlierPreferencesWaitToBeTakenOver) {
    const fs::path product = home / ".config/Quandrel/Vorel";
    fs::create_directories(product / "UserPrefs2023.0");
    fs::create_directories(product / "UserPrefs2028.0");
    inNewProcess([&] { EXPECT_TRUE(isDirectoryPath(prefsLocation())); });
    fs::remove_all(product / "UserPrefs2027.0");
    fs::create_directories(product / "UserPrefs2026.1");
    inNewProcess([&] {
        EXPECT_EQ(prefsLocation(), product / "UserPrefs2027.0");
        EXPECT_FALSE(fs::exists(product / "UserPrefs2027.0"));
    });
}

TEST(Scratch, IsPrivateAndNeverShared) {
    const std::string mine = processTempFolder();
    EXPECT_EQ(processTempFolder(), mine);
    struct stat status;
    ASSERT_EQ(stat(mine.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 077, 0u);
    if (fork() == 0) _exit(processTempFolder() == mine);
    int result = 1;
    wait(&result);
    EXPECT_EQ(result, 0);
    EXPECT_EQ(createTempApiFolder("../outside"), "");
}

TEST(Scratch, OnlyFilesOfEarlierDaysAreCleaned) {
    const std::string folder = tempApiFolder();
    const std::string fresh = folder + "/fresh", old = folder + "/old";
    std::ofstream(fresh) << "x";
    std::ofstream(old) << "x";
    const timespec lastYear[2] = {{time(nullptr) - 365 * 24 * 3600L, 0}, {0, UTIME_OMIT}};
    utimensat(AT_FDCWD, old.c_str(), lastYear, 0);
    cleanTempApiFolder();
    EXPECT_TRUE(fs::exists(fresh));
    EXPECT_FALSE(fs::exists(old));
    fs::remove(fresh);
}

TEST(Scratch, FilesAreFoundInFoldersBelow) {
    const fs::path folder = createTempApiFolder("tree");
    fs::create_directories(folder / "a/b");
    fs::create_directory_symlink(folder, folder / "a/loop");
    std::ofstream(folder / "a/b/wanted") << "x";
    std::string found;
    EXPECT_TRUE(findFileInTree(folder, "wanted", found));
    EXPECT_EQ(found, folder / "a/b/wanted");
    EXPECT_FALSE(findFileInTree(folder, "absent", found));
    fs::remove_all(folder);
}

TEST(Processes, NoShellReadsTheCommandLine) {
    EXPECT_EQ(splitCommandLine(R"(a "b c" 'd "e' f\ g "" )"),
              (std::vector<std::string>{"a", "b c", "d \"e", "f g", ""}));
    EXPECT_FALSE(splitCommandLine("a 'b"));
    EXPECT_EQ(runCommandCaptured("echo", {"$HOME; ls", "*"}), "$HOME; ls *\n");
    EXPECT_FALSE(runCommandCaptured("/no/such/program", {}));
    EXPECT_FALSE(runProcess("x", nullptr, false, ProcessWait::UntilEnd));
    EXPECT_FALSE(runProcess(nullptr, "/no/such/program a", false, ProcessWait::UntilEnd));
    EXPECT_TRUE(runProcess(nullptr, "true", false, ProcessWait::None));
}

TEST(Projects, AFileLandsBesideTheLastOfItsKind) {
    EXPECT_EQ(resolveProjectPath(PROJECT_IMAGES, "a.pix"), "./a.pix");
    EXPECT_EQ(resolveProjectPath(PROJECT_IMAGES, "pics/a.pix"), "./pics/a.pix");
    EXPECT_EQ(resolveProjectPath(PROJECT_IMAGES, "b.pix"), "./pics/b.pix");
    EXPECT_EQ(resolveProjectPath(PROJECT_TEXTURES, "b.pix"), "./b.pix");
    setKindDirectory(PROJECT_IMAGES, "/elsewhere", false);
    EXPECT_EQ(resolveProjectPath(PROJECT_IMAGES, "c.pix"), "/elsewhere/c.pix");
    EXPECT_THROW(resolveProjectPath(17, "x"), std::out_of_range);
}

TEST(Paths, AreTakenApartByTheirText) {
    EXPECT_STREQ(fileBaseName("a/b\\c"), "c");
    EXPECT_STREQ(fileBaseName("a/b"), "b");
    EXPECT_STREQ(fileBaseName("abc"), "abc");
    EXPECT_TRUE(isImageFileName("x/Photo.JPG"));
    EXPECT_FALSE(isImageFileName("jpg"));
    EXPECT_EQ(prefsVersionFromPath("/a/UserPrefs2025.1/b"), 2025);
}

}  // namespace
