#include "files/native/embedded.h"

#include "files/native/order.h"
#include "files/native/registry.h"
#include "fixture.h"

namespace {

/// What a scene refers to in these tests: stored names, and where they are after a read.
std::vector<std::string> references, found;
/// Names that packets claim for files of theirs.
std::vector<std::string> hostile;

const hpfPacketKind names("test.fileNames", [](hpfReadInterface& read) {
    std::string name;
    read.io(name);
    found.push_back(read.with<hpfEmbeddedReader>().pathOf(name));
});
const hpfStepWriter write(hpfStep::ImagePlanes, [](hpfWriteInterface& out, VO_Universe&) {
    for (const std::string& name : hostile) {
        out.io.startPacket("qx.ht.binary_file", nullptr);
        out.io(name, std::vector<char>{'n', 'e', 'w'}, true, true);
        out.io.endPacket();
    }
    for (const std::string& name : references) {
        out.with<hpfEmbeddedWriter>().store(name);
        out.io.startPacket(names.name, nullptr);
        out.io(name);
        out.io.endPacket();
    }
});

class Embedded : public SceneFiles {
 protected:
    Embedded() { found.clear(); }
    ~Embedded() override {
        references.clear();
        hostile.clear();
    }

    void storeAndReadWith(int embedding) {
        hearthPacketFile out(embedding);
        ASSERT_TRUE(out.storeAllModel(path, true));
        found.clear();
        hearthPacketFile in;
        VO_Universe* read = in.readSceneStream(path.c_str());
        ASSERT_TRUE(read);
        VO_freeUniverse(&read, false);
    }
};

TEST_F(Embedded, FilesComeOutAsTheyWentIn) {
    const std::string whole(2 * 16384, 'x'), image = folder + "/image.png", other = folder + "/other";
    std::filesystem::create_directory(other);
    std::ofstream(image) << whole;
    std::ofstream(other + "/image.png") << "another";
    references = {image, other + "/image.png", image, folder + "/none.png"};
    storeAndReadWith(0);
    EXPECT_EQ(found, references) << "without embedding the names stay";

    storeAndReadWith(2);
    ASSERT_EQ(found.size(), 4u);
    EXPECT_NE(found[0], image);
    EXPECT_EQ(found[0], found[2]);
    EXPECT_EQ(load(found[0]), whole);
    EXPECT_EQ(load(found[1]), "another");
    EXPECT_EQ(found[3], references[3]);

    references = found;
    storeAndReadWith(0);
    EXPECT_EQ(load(found[0]), whole) << "what came out of a scene file goes on travelling";
}

TEST_F(Embedded, NamesNeverLeadOutOfTheFolder) {
    const std::string victim = folder + "/victim";
    std::ofstream(victim) << "untouched";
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
