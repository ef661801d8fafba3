/*
 * Checks where the program puts its files: preferences, working folder, scratch space, project
 * paths and pictures. The location tests build a home folder in the parent process, then fork, so
 * that each lookup begins with nothing remembered, and the child reports through its exit status.
 * What a child creates on disk stays for the parent and for the next child, and some tests build
 * on that. The remaining tests run in the test process itself and work in its temporary folder.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <png.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "base/os/system.h"
#include "base/report.h"
#include "options/global.h"
#include "system/locations.h"
#include "system/pictures.h"
#include "system/projects.h"
#include "system/scratch.h"
#include "system/user_messages.h"

namespace fs = std::filesystem;

namespace {

/// Locations are found once per process, so each case looks them up in a process of its own, with its own home.
class Locations : public testing::Test {
 protected:
    // The process id keeps test programs that run at the same time out of each other's home. The
    // folder is made before any fork, so parent and children agree on it.
    Locations() : home(createTempApiFolder("home-" + std::to_string(getpid()))) {}
    ~Locations() override { fs::remove_all(home); }

    // May be called several times in one test. Each child starts from the parent's memory as it is
    // then, but from the disk as the last child left it.
    template <class Case>
    void inNewProcess(Case run) {
        const pid_t child = fork();
        if (child == 0) {
            setenv("HOME", home.c_str(), 1);
            // Variables from the environment of whoever runs the tests would otherwise decide the
            // result.
            for (const char* name : {"XDG_CONFIG_HOME", "XDG_DOCUMENTS_DIR", "XDG_PICTURES_DIR",
                                     "VOREL_WORKENV", "VOREL_PREFS_LOCATION"})
                unsetenv(name);
            qx::ReportCapture quiet;
            run();
            // Failed expectations in the child are unknown to the parent, so they travel as exit
            // status 1. Leaving by _exit also skips the fixture's destructor, which would delete
            // the home while the parent still needs it.
            _exit(HasFailure());
        }
        int status = 0;
        waitpid(child, &status, 0);
        // The raw status is compared, so a child that was killed by a signal fails the test too.
        EXPECT_EQ(status, 0);
    }

    fs::path home;
};

TEST_F(Locations, AreCreatedInTheUsersFolders) {
    inNewProcess([&] {
        EXPECT_EQ(prefsLocation(), home / ".config/Quandrel/Vorel/UserPrefs2027.0");
        EXPECT_EQ(workEnvLocation(), home / "Documents/Quandrel/Vorel");
        EXPECT_TRUE(isDirectoryPath(prefsSubfolder("Colors")));
        // Names that climb out of the preferences folder give an empty path or a null file.
        EXPECT_EQ(prefsSubfolder("../../../escaped"), "");
        EXPECT_EQ(prefsFilePath("Colors", "../../escaped"), "");
        EXPECT_EQ(openPrefsFile("Colors", "../../escaped", "w"), nullptr);
        EXPECT_FALSE(fs::exists(home / ".config/Quandrel/escaped"));
    });
}

TEST_F(Locations, FollowTheNamesOfTheUsersLanguage) {
    fs::create_directories(home / ".config");
    fs::create_directory(home / "Dokumente");
    // The file has the form that desktop systems use for translated folder names. $HOME is
    // replaced, the comment is skipped, and an absolute path is taken as it stands.
    std::ofstream(home / ".config/user-dirs.dirs") << "# comment\nXDG_DOCUMENTS_DIR=\"$HOME/Dokumente\"\n"
                                                      "XDG_PICTURES_DIR=\"/all/pictures\"\n";
    inNewProcess([&] {
        EXPECT_EQ(workEnvLocation(), home / "Dokumente/Quandrel/Vorel");
        EXPECT_EQ(picturesFolder(), "/all/pictures");
    });
}

TEST_F(Locations, VariablesChooseThem) {
    fs::create_directory(home / "chosen");
    inNewProcess([&] {
        // The doubled slash and the dot must be gone from the result, which is compared as plain
        // home/chosen/Vorel.
        setenv("VOREL_PREFS_LOCATION", (home / "chosen//.").c_str(), 1);
        // The next variable holds a relative path, which is resolved against the current folder.
        fs::current_path(home);
        setenv("VOREL_WORKENV", "chosen", 1);
        EXPECT_EQ(prefsLocation(), home / "chosen/Vorel/UserPrefs2027.0");
        EXPECT_EQ(workEnvLocation(), home / "chosen/Vorel");
        // With both variables set, the usual folders must not even be created.
        EXPECT_FALSE(fs::exists(home / ".config"));
        EXPECT_FALSE(fs::exists(home / "Documents"));
    });
}

TEST_F(Locations, SharedPreferencesNeedTheirOptionAndAFolder) {
    fs::create_directory(home / "shared");
    for (const char* variable : {"shared", "missing"})
        inNewProcess([&] {
            const bool isThere = std::string(variable) == "shared";
            // The leading space has to be dropped, or the folder would not be found.
            setenv("VOREL_SHARED_PREFS_LOCATION", (" " + (home / variable).string()).c_str(), 1);
            EXPECT_EQ(sharedPrefsLocation(), "");
            // The option only switches the shared folder on. Its own value is not used: the path
            // still comes from the variable.
            tuiSetString(nullptr, "conf_common_prefs_location", "/elsewhere");
            // A folder that does not exist gives an empty path, and the flag checked next stays 0.
            EXPECT_EQ(sharedPrefsLocation(), isThere ? home / "shared" : "");
            EXPECT_EQ(tuiGetIntegerValue("conf_common_prefs_location_EnvSet"), isThere);
        });
}

TEST_F(Locations, AnUnusableVariableIsReportedAndReplaced) {
    std::ofstream(home / "file") << "x";
    inNewProcess([&] {
        setenv("VOREL_WORKENV", (home / "file").c_str(), 1);
        qx::ReportCapture report;
        // The variable names a plain file, so the usual folder takes its place, and the variable
        // then reads as empty.
        EXPECT_EQ(workEnvLocation(), home / "Documents/Quandrel/Vorel");
        EXPECT_NE(report.text().find("Problems accessing VOREL_WORKENV"), std::string::npos);
        EXPECT_EQ(workEnvVariable(), "");
    });
}

// Stands in for the message shown to the user. The count lives in the child's copy of memory, so
// each child starts again at 0.
int prompts = 0;
void countPrompt(const char*, ...) {
    ++prompts;
}

TEST_F(Locations, AreEmptyAndCreateNothingInAHomeThatCannotHoldThem) {
    std::ofstream(home / "file") << "x";
    // Three homes that cannot take a folder: one that is missing, one that is a plain file, and
    // /proc, where nothing can be created.
    for (const fs::path& unusable : {home / "missing", home / "file", fs::path("/proc")})
        inNewProcess([&] {
            setenv("HOME", unusable.c_str(), 1);
            qx::ReportCapture report;
            api_set_message_function(countPrompt);
            EXPECT_EQ(prefsLocation(), "");
            // Later lookups return empty paths too, but by this point the user has been told
            // exactly once.
            EXPECT_EQ(prompts, 1);
            EXPECT_NE(report.text().find("Failed to open " + (unusable / ".config").string()),
                      std::string::npos);
            EXPECT_EQ(workEnvLocation(), "");
            EXPECT_EQ(prefsFilePath("a", "b"), "");
            EXPECT_EQ(openPrefsFile("a", "b", "w"), nullptr);
            EXPECT_FALSE(fs::exists(home / "missing"));
        });
}

TEST_F(Locations, APreferenceFileHidesTheProductsOwn) {
    inNewProcess([&] {
        setVorelLocation(home);
        const fs::path resources = qxOS::AppMain::getInstance().getResourcesDirectory();
        fs::create_directories(resources / "Vorel");
        std::ofstream(resources / "Vorel/table") << "x";
        // Sets the folder directly, so no lookup through the home or the variables takes place.
        setPrefsLocationCache(home);
        // The product's own files lie directly in its folder: the name Colors counts only among
        // the preferences.
        EXPECT_EQ(findPrefsOrResourceFile("Colors", "table"), resources / "Vorel/table");
        std::ofstream(prefsFilePath("Colors", "table")) << "x";
        EXPECT_EQ(findPrefsOrResourceFile("Colors", "table"), home / "Colors/table");
        EXPECT_EQ(findPrefsOrResourceFile("Colors", "absent"), "");
    });
}

TEST_F(Locations, FilesAreFoundInAListOfFolders) {
    const fs::path first = home / "first", second = home / "second";
    for (const fs::path& folder : {first, second}) fs::create_directories(folder);
    std::ofstream(second / "table") << "x";
    // The empty entry between the two semicolons must do no harm to the search.
    const std::string folders = first.string() + ";;" + second.string();
    EXPECT_EQ(locateFileWithPath("table", folders), second / "table");
    // An absolute path is found even with no folders to search.
    EXPECT_EQ(locateFileWithPath(second / "table", ""), second / "table");
    // Upper and lower case are told apart, so Table does not find table.
    EXPECT_EQ(locateFileWithPath("Table", folders), "");
    EXPECT_EQ(locateFileWithPath("table", ""), "");
}

TEST_F(Locations, EarlierPreferencesWaitToBeTakenOver) {
    const fs::path product = home / ".config/Quandrel/Vorel";
    fs::create_directories(product / "UserPrefs2023.0");
    fs::create_directories(product / "UserPrefs2028.0");
    // Version 2023.0 is too old and 2028.0 too new to be taken over, so nothing holds up the new
    // folder and it is created at once.
    inNewProcess([&] { EXPECT_TRUE(isDirectoryPath(prefsLocation())); });
    // The first child has created this folder on disk. It must go, or the second child would find
    // its preferences already there.
    fs::remove_all(product / "UserPrefs2027.0");
    fs::create_directories(product / "UserPrefs2026.1");
    inNewProcess([&] {
        EXPECT_EQ(prefsLocation(), product / "UserPrefs2027.0");
        // With 2026.1 at hand the location is named but not created, which leaves room to take the
        // earlier preferences over. Asking for a subfolder then creates it after all.
        EXPECT_FALSE(fs::exists(product / "UserPrefs2027.0"));
        EXPECT_TRUE(
            isDirectoryPath(prefsSubfolder("Colors")));  // who goes on without them has preferences too
    });
}

// The places are searched in a fixed order, and the first that holds an earlier version wins, even
// if a later place has a newer one. The test removes one place after another to show which comes
// next.
TEST_F(Locations, TheNearestEarlierPreferencesAreFound) {
    const fs::path product = home / "product", chosen = home / "chosen/Vorel",
                   old = home / ".config/Vorel/Vorel";
    for (const fs::path& folder :
         {old / "UserPrefs2024.0", chosen / "UserPrefs2025.0", home / "work/UserPrefs2026.0",
          product / "UserPrefs2024.0", product / "UserPrefs2024.5", product / "UserPrefs"})
        fs::create_directories(folder);
    inNewProcess([&] {
        const auto find = [&](bool searchOlder) {
            return fs::path(prefsPredecessor(searchOlder, product / "UserPrefs2027.0", product));
        };
        setenv("VOREL_WORKENV", (home / "work").c_str(), 1);
        setenv("VOREL_PREFS_LOCATION", (home / "chosen").c_str(), 1);
        // Within one folder the highest earlier version is taken, 2024.5 before 2024.0, and a name
        // without a version is passed over. The 2026.0 in the working folder does not count yet.
        EXPECT_EQ(find(true), product / "UserPrefs2024.5");
        fs::remove_all(product);
        EXPECT_EQ(find(true), home / "work/UserPrefs2026.0");
        unsetenv("VOREL_WORKENV");
        // The chosen preferences folder still holds 2025.0, but it is looked at only when older
        // places are asked for, as the next line does.
        EXPECT_EQ(find(false), "");
        EXPECT_EQ(find(true), chosen / "UserPrefs2025.0");
        unsetenv("VOREL_PREFS_LOCATION");
        EXPECT_EQ(find(true), old / "UserPrefs2024.0");
        fs::create_directories(product / "UserPrefs2027.0");
        // Once the current version has its folder, there is nothing to take over, though an older
        // one still exists.
        EXPECT_EQ(find(true), "");
    });
}

TEST(Scratch, IsPrivateAndNeverShared) {
    const std::string mine = processTempFolder();
    EXPECT_EQ(processTempFolder(), mine);
    struct stat status;
    ASSERT_EQ(stat(mine.c_str(), &status), 0);
    // No permission may be left for the group or for others.
    EXPECT_EQ(status.st_mode & 077, 0u);
    // The child exits with 1 if it is given its parent's folder and with 0 if it gets one of its
    // own.
    if (fork() == 0) _exit(processTempFolder() == mine);
    // Starting at 1 makes the test fail if the wait itself does not succeed.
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
    const timespec lastYear = {time(nullptr) - 365 * 24 * 3600L, 0};
    // UTIME_OMIT leaves the time of the last change alone. The fresh file was therefore read a
    // year ago but written just now, while the old one has both times a year back.
    const timespec notRead[] = {lastYear, {0, UTIME_OMIT}}, notTouched[] = {lastYear, lastYear};
    utimensat(AT_FDCWD, fresh.c_str(), notRead, 0);
    utimensat(AT_FDCWD, old.c_str(), notTouched, 0);
    cleanTempApiFolder();
    EXPECT_TRUE(fs::exists(fresh));
    EXPECT_FALSE(fs::exists(old));
    fs::remove(fresh);
}

TEST(Scratch, FilesAreFoundInFoldersBelow) {
    const fs::path folder = createTempApiFolder("tree");
    fs::create_directories(folder / "a/b");
    // The link leads back to the top, so a search that kept following it would go round in
    // circles.
    fs::create_directory_symlink(folder, folder / "a/loop");
    std::ofstream(folder / "a/b/wanted") << "x";
    std::string found;
    EXPECT_TRUE(findFileInTree(folder, "wanted", found));
    EXPECT_EQ(found, folder / "a/b/wanted");
    EXPECT_FALSE(findFileInTree(folder, "absent", found));
    fs::remove_all(folder);
}

TEST(Scratch, NamesLeadNowhereElse) {
    const std::string folder = tempApiFolder();
    EXPECT_EQ(tempNativeFileName(folder, "../x"), "");
    EXPECT_EQ(tempNativeFileName(folder + "/missing", "x"), "");
    const fs::path name = tempNativeFileName(folder, "scene");
    EXPECT_EQ(name.parent_path(), folder);
    EXPECT_EQ(name.extension(), ".vor");
}

TEST(Projects, AFileLandsBesideTheLastOfItsKind) {
    struct {
        int kind;
        const char *name, *path;
    } requests[] = {
        {PROJECT_IMAGES, "a.pix", "./a.pix"},           {PROJECT_IMAGES, "pics/a.pix", "./pics/a.pix"},
        {PROJECT_IMAGES, "b.pix", "./pics/b.pix"},      {PROJECT_TEXTURES, "b.pix", "./b.pix"},
        {PROJECT_IMAGES, "new/c.pix", "./new/c.pix"},   {PROJECT_IMAGES, "", "./new/"},
        {PROJECT_IMAGES, "/elsewhere/", "/elsewhere/"}, {PROJECT_IMAGES, "d.pix", "/elsewhere/d.pix"},
        {PROJECT_IMAGES, "./d.pix", "./d.pix"}};
    for (auto& r : requests) EXPECT_EQ(resolveProjectPath(r.kind, r.name), r.path) << r.name;
    setKindDirectory(PROJECT_SHADERS, "s", false);
    EXPECT_EQ(projectPathForTag("<SHADERS>", "x").directoryPath(), "./s/");
    // With true the path names a file, so its last part is dropped and t remains. With false
    // above, the whole path is the folder.
    setKindDirectory(PROJECT_SHADERS, "t/file", true);
    EXPECT_EQ(resolveProjectPath(PROJECT_SHADERS, "x"), "./t/x");
    for (int unknown : {-1, 17}) EXPECT_THROW(resolveProjectPath(unknown, "x"), std::out_of_range);
}

TEST(Pictures, AreWrittenWholeOrNotAtAll) {
    // Four bytes per pixel; the last two pixels of the second row are not given and so are zero.
    // The fourth byte is left out of the comparison below.
    const unsigned char pixels[2][3][4] = {{{255, 0, 0, 9}, {0, 255, 0, 9}, {0, 0, 255, 9}}, {{1, 2, 3, 9}}};
    const fs::path folder = createTempApiFolder("pictures");
    const std::string exact = folder / "exact", small = folder / "small";
    ASSERT_EQ(writeImageFile("file://" + exact, 3, 2, pixels[0][0], true), 1);
    ASSERT_EQ(writeImageFile(small, 3, 2, pixels[0][0], false), 1);

    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    ASSERT_TRUE(png_image_begin_read_from_file(&image, exact.c_str()));
    // The simplified libpng interface needs the format set between these two calls, as it decides
    // the layout of the rows that are read.
    image.format = PNG_FORMAT_RGB;
    unsigned char rgb[2][3][3];
    ASSERT_TRUE(png_image_finish_read(&image, nullptr, rgb, 0, nullptr));
    for (int y = 0; y < 2; ++y)
        for (int x = 0; x < 3; ++x) EXPECT_TRUE(std::equal(rgb[y][x], rgb[y][x] + 3, pixels[y][x]));

    // Through a link, it is the file behind it that changes.
    fs::create_symlink("small", folder / "link");
    // The link's target was written with the other setting of the last argument, so a change in
    // its size shows that the new picture reached it.
    const auto sizeOfSmall = fs::file_size(small);
    ASSERT_EQ(writeImageFile(folder / "link", 3, 2, pixels[0][0], true), 1);
    EXPECT_TRUE(fs::is_symlink(folder / "link"));
    EXPECT_NE(fs::file_size(small), sizeOfSmall);

    qx::ReportCapture report;
    const auto sizeBefore = fs::file_size(small);
    EXPECT_EQ(writeImageFile(small, 3, 2, nullptr, true), 0);
    // The buffer holds four bytes for each of the 100,000 pixels, so it is the picture that is
    // refused, not a lack of data. The file that was there before must survive both failures.
    EXPECT_EQ(writeImageFile(small, 100'000, 1, std::vector<unsigned char>(400'000).data(), false), 0);
    EXPECT_EQ(fs::file_size(small), sizeBefore);
    for (const std::string& path : {(folder / "missing/x").string(), std::string("ftp://host/x")}) {
        EXPECT_EQ(writeImageFile(path, 3, 2, pixels[0][0], true), 0);
        EXPECT_NE(report.text().find("couldn't open image " + path + " for writing <>\n"), std::string::npos);
    }
    fs::remove_all(folder);
}

TEST(Paths, AreTakenApartByTheirText) {
    EXPECT_STREQ(fileBaseName("a/b\\c"), "c");
    EXPECT_STREQ(fileBaseName("a/b"), "b");
    EXPECT_STREQ(fileBaseName("abc"), "abc");
    EXPECT_TRUE(isImageFileName("x/Photo.JPG"));
    // The ending counts only after a dot, though in any case of letters.
    EXPECT_FALSE(isImageFileName("jpg"));
    // Only the whole number of the version is kept, so 2025.1 gives 2025.
    EXPECT_EQ(prefsVersionFromPath("/a/UserPrefs2025.1/b"), 2025);
    // Two names of 130 characters and a slash make a path of 261.
    const std::string tooLong = std::string(130, 'x') + "/" + std::string(130, 'x');
    EXPECT_EQ(openFileForWrite(tooLong, "w"), nullptr);
}

}  // namespace
