/*
 * Checks how files that a scene refers to by name travel inside its scene file and where they are
 * after a read. A packet kind made for these tests stands in for objects with file names: a store
 * writes each name in references, and a read appends to found what the name has become. The
 * handlers and the tests share these lists, so a test fills references before it stores and looks
 * at found after reading. The number given to hearthPacketFile chooses what is embedded; with 0
 * ordinary names stay as they are.
 */
#include "files/native/embedded.h"

#include <algorithm>

#include "base/os/system.h"
#include "files/native/asks.h"
#include "files/native/extracted.h"
#include "files/native/order.h"
#include "files/native/registry.h"
#include "files/native/retrieve.h"
#include "fixture.h"

namespace {

/// What a scene refers to in these tests: stored names, and where they are after a read.
std::vector<std::string> references, found;
/// Names that packets claim for files of theirs.
std::vector<std::string> hostile;

// Packets are read in the order they were written, so found[i] belongs to references[i],
// duplicates included.
const hpfPacketKind names("test.fileNames",
                          [](hpfReadInterface& read) { found.push_back(readFileName(read)); });
// Runs with each store and writes nothing while both lists are empty. The packets that carry files
// go ahead of the names, so that a name being read can already be matched with its file.
const Answered write(storeStep(hpfStep::ImagePlanes), [](hpfWriteInterface& out, VO_Universe&) {
    for (const std::string& name : hostile) {
        out.io.startPacket("qx.ht.binary_file", nullptr);
        out.io(name, std::vector<char>{'n', 'e', 'w'}, true, true);
        out.io.endPacket();
    }
    for (const std::string& name : references) {
        out.io.startPacket(names.name, nullptr);
        writeFileName(out, name);
        out.io.endPacket();
    }
});
// Does what an object would when its file moves: each occurrence of the old name is replaced, so
// two references to one file stay equal.
const Answered renamed(fileAsks.fileMoved, [](const std::string& from, const std::string& to) {
    std::ranges::replace(found, from, to);
});
// Tells which names are in use right now. A name dropped from found no longer counts as used, and
// one that occurs twice counts once.
const Answered named(fileAsks.fileNames, [] { return std::set<std::string>(found.begin(), found.end()); });

// The lists outlive a test, so the fixture empties them around each one. It also puts the
// installation's location back, which a test may have changed.
class Embedded : public SceneFiles {
 protected:
    Embedded() { found.clear(); }
    ~Embedded() override {
        references.clear();
        hostile.clear();
        setVorelLocation();
    }

    void storeAndReadWith(int embedding) {
        hearthPacketFile out(embedding);
        ASSERT_TRUE(out.storeAllModel(path, true));
        // Cleared between storing and reading, so found holds the names of this read alone. It
        // outlives the universe, and the tests still load the files after that is freed.
        found.clear();
        hearthPacketFile in;
        VO_Universe* read = in.readSceneStream(path.c_str());
        ASSERT_TRUE(read);
        VO_freeUniverse(&read, false);
    }

    // The name may contain folders, which are made as needed. The stream is a temporary that
    // closes at the end of its statement, so the bytes are on disk when the path is returned.
    std::string makeFile(const std::string& name, const std::string& bytes) const {
        const std::string file = folder + "/" + name;
        std::filesystem::create_directories(std::filesystem::path(file).parent_path());
        std::ofstream(file) << bytes;
        return file;
    }
};

TEST_F(Embedded, FilesComeOutAsTheyWentIn) {
    const std::string whole(2 * 16384, 'x'), image = makeFile("image.png", whole);
    // Covers one file named twice, a different file of the same base name, and a file that doesn't
    // exist. The first must come out once, the second must not replace it, and the third can only
    // keep its name.
    references = {image, makeFile("other/image.png", "another"), image, folder + "/none.png"};
    storeAndReadWith(0);
    EXPECT_EQ(found, references) << "without embedding the names stay";

    storeAndReadWith(2);
    ASSERT_EQ(found.size(), 4u);
    EXPECT_NE(found[0], image);
    EXPECT_EQ(found[0], found[2]);
    EXPECT_EQ(load(found[0]), whole);
    EXPECT_EQ(load(found[1]), "another");
    EXPECT_EQ(found[3], references[3]);

    // The second round refers to the extracted files themselves. They are embedded again even with
    // 0, which leaves files from the disk outside.
    references = found;
    storeAndReadWith(0);
    EXPECT_EQ(load(found[0]), whole) << "what came out of a scene file goes on travelling";
}

TEST_F(Embedded, InstalledFilesAreFoundInEachInstallation) {
    const std::string own = qxOS::Filename::join(folder, "here"),
                      other = qxOS::Filename::join(folder, "there");
    setVorelLocation(own);
    const std::string resources = qxOS::AppMain::getInstance().getResourcesDirectory();
    ASSERT_TRUE(resources.starts_with(own));
    // makeFile puts the folder in front, so it is cut off here together with its slash. The check
    // above makes sure that the resources lie below it.
    const std::string image = makeFile(resources.substr(folder.size() + 1) + "/wood/oak.png", "oak");
    // This folder's path begins with the same characters as the resource directory but isn't
    // inside it, so comparing bare prefixes would take its file for an installed one.
    const std::string neighbour = makeFile(resources.substr(folder.size() + 1) + "-old/oak.png", "old");
    references = {image, neighbour};
    for (const int embedding : {0, 3, 2}) {
        // Each round ends at the other location, so it has to be set back before storing.
        setVorelLocation(own);
        hearthPacketFile out(embedding);
        ASSERT_TRUE(out.storeAllModel(path, true));
        setVorelLocation(other);
        found.clear();
        hearthPacketFile in;
        VO_Universe* read = in.readSceneStream(path.c_str());
        ASSERT_TRUE(read);
        VO_freeUniverse(&read, false);
        ASSERT_EQ(found.size(), 2u);
        // With 2 the installed file itself is embedded. With 0 and 3 only its place below the
        // resources is kept, and the name points into the reader's installation, even though no
        // file was made there.
        if (embedding == 2)
            EXPECT_EQ(load(found[0]), "oak") << "it travelled along";
        else
            EXPECT_EQ(found[0], qxOS::AppMain::getInstance().getResourcesDirectory() + "/wood/oak.png");
        EXPECT_EQ(found[1] == neighbour, embedding == 0);
    }
}

TEST_F(Embedded, ExtractedForGoodTheyStayWithTheUser) {
    // The third name is the first again, written out so that the file isn't made twice.
    references = {makeFile("image.png", "one"), makeFile("other/image.png", "two"), folder + "/image.png",
                  makeFile("replaced.png", "old")};
    hearthPacketFile out(3);
    ASSERT_TRUE(out.storeAllModel(path, true));
    found.clear();
    hearthPacketFile in;
    retrieveAndMerge(in, path.c_str(), scene, false);
    ASSERT_TRUE(in.isOk());
    ASSERT_TRUE(scene->embeddedFiles);
    EXPECT_EQ(scene->embeddedFiles->paths, found) << "the target knows what its objects refer to";

    const std::string target = folder + "/extracted";
    // The user's file already has the name that an extracted one would like, and it must survive.
    // Making it also creates the target folder.
    const std::string usersOwn = makeFile("extracted/image.png", "a file of the user's");
    found.pop_back();  // the user has taken another image since
    EXPECT_FALSE(extractFileReference(target + "/own.png", references[0])) << "it came from the disk";
    // This folder doesn't exist, so nothing is extracted, and the files must still be there for
    // the next call.
    EXPECT_EQ(extractFileReferences(target + "/none"), 0);
    EXPECT_TRUE(hasEmbeddedFiles());
    // Three names are still in use, but two of them are the same file.
    EXPECT_EQ(extractFileReferences(target), 2);
    EXPECT_FALSE(hasEmbeddedFiles());
    EXPECT_EQ(scene->embeddedFiles->paths.size(), 1u) << "an undo can bring it back";
    EXPECT_FALSE(isEmbeddedFile(found[0])) << "it is the user's own now";
    EXPECT_EQ(load(usersOwn), "a file of the user's");
    for (const std::string& file : found) EXPECT_TRUE(file.starts_with(target)) << file;
    EXPECT_EQ(load(found[0]), "one");
    EXPECT_EQ(load(found[1]), "two");
    EXPECT_EQ(found[2], found[0]);
}

// An extracted file is used again as long as it is unchanged. Once somebody has written to it, the
// next read must leave it alone and put the stored bytes under another name.
TEST_F(Embedded, ReadAgainTheyAreTheSame) {
    references = {makeFile("image.png", "one")};
    hearthPacketFile out(3);
    ASSERT_TRUE(out.storeAllModel(path, true));
    const auto read = [&] {
        found.clear();
        hearthPacketFile in;
        VO_Universe* read = in.readSceneStream(path.c_str());
        EXPECT_TRUE(read);
        VO_freeUniverse(&read, false);
        return found.at(0);
    };
    const std::string first = read();
    EXPECT_EQ(read(), first);
    std::ofstream(first) << "changed";
    const std::string second = read();
    EXPECT_NE(second, first);
    EXPECT_EQ(load(second), "one");
}

TEST_F(Embedded, LooseNamesAreFoundAlongTheSearchPath) {
    const std::string frame = makeFile("frames/run.0007.tif", "seventh"),
                      packed = makeFile("pix/deep/wood.tif.Z", "packed");
    setenv("VOREL_PIX_SEARCHPATH", ("/none;" + folder + "/frames;" + folder + "/pix").c_str(), 1);
    // The first name loses its foreign folders, and its 7 finds the frame numbered 0007. The
    // second keeps its subfolder and is found with .Z added. The third is nowhere and the last is
    // complete already.
    references = {"C:\\project\\run.7.tif", "deep/wood.tif", "nowhere.tif", frame};
    storeAndReadWith(1);
    EXPECT_EQ(found, (std::vector<std::string>{frame, packed, "nowhere.tif", frame}));
    storeAndReadWith(0);
    EXPECT_EQ(found, references);
    storeAndReadWith(3);
    ASSERT_EQ(found.size(), 4u);
    EXPECT_EQ(load(found[0]), "seventh") << "it travels under the name that objects know";
    unsetenv("VOREL_PIX_SEARCHPATH");
}

TEST_F(Embedded, FilesThatFindNoRoomKeepTheirNames) {
    references = {makeFile("large.png", std::string(50'000, 'x')), makeFile("small.png", "small")};
    hearthPacketFile out(3);
    ASSERT_TRUE(out.storeAllModel(path, true));
    hearthPacketFile in;
    VO_Universe* read = nullptr;
    {
        // Room is short only during the read: the scene was stored before, and the block ends
        // ahead of the checks.
        const FullDisk full;
        read = in.readSceneStream(path.c_str());
    }
    ASSERT_TRUE(read) << "the scene is whole";
    VO_freeUniverse(&read, false);
    EXPECT_TRUE(in.embeddedProblems);
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[0], references[0]);
    EXPECT_EQ(load(found[1]), "small");
}

TEST_F(Embedded, NamesNeverLeadOutOfTheFolder) {
    const std::string victim = folder + "/victim";
    std::ofstream(victim) << "untouched";
    // An absolute path, ways up with both kinds of slashes, a bare parent, an empty name and one
    // with a zero byte, whose length is given because the literal would otherwise end there. Each
    // must become a plain file holding the packet's bytes, all in one folder.
    hostile = {victim, "../../../../../../.." + victim, "..\\..\\victim", "..", "", std::string("a\0b", 3)};
    references = hostile;
    storeAndReadWith(0);
    ASSERT_EQ(found.size(), hostile.size());
    EXPECT_EQ(load(victim), "untouched");
    const std::filesystem::path target = std::filesystem::path(found[0]).parent_path();
    for (const std::string& path : found) {
        EXPECT_EQ(std::filesystem::path(path).parent_path(), target) << path;
        EXPECT_EQ(load(path), "new");
    }
}

}  // namespace
