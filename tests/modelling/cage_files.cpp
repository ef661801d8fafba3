/*
 * Reads cages from OBJ texts and from the text format that writeCages makes, and holds them
 * against counts and places worked out by hand. Bad input has to cost single faces or cages, not
 * the whole text, and written cages have to come back unchanged.
 */
#include "modelling/cage_files.h"

#include <gmock/gmock.h>

#include "cages.h"

namespace {

using namespace qxDGD;

TEST(ObjFiles, ReadAsOthersWriteThem) {
    // The -1 counts back from the vertices read so far, so it means the fourth, though two more
    // follow later. The 10 scales places: (2, 1, 0) becomes (20, 10, 0).
    const ObjRead read = readObj(
        "# a comment\r\n"
        "mtllib x.mtl\n"
        "v 0 0 0\n v 1.0 0 0 \nv 1 1e0 0\nv 0 +1 0\n"
        "vn 0 0 1\nvt 0 0\n"
        "f 1/1/1 2//1 \\\r\n 3 -1\n"
        "v 2 0 0\nv 2 1 0\n"
        "f 2 5 6 3",
        10);
    EXPECT_FALSE(read.isRepaired);
    EXPECT_EQ(read.cage.vertexCount(), 6);
    ASSERT_EQ(read.cage.faceCount(), 2);
    EXPECT_EQ(read.cage.parts().size(), 1u);
    EXPECT_EQ(read.cage.vertex(5), qxLinear::Point(20, 10, 0));

    const ObjRead commas = readObj("\xEF\xBB\xBFv 0,5 0 0\nv 2,9 1,5 0,7\nv 0 1 0\nf 1 2 3");
    ASSERT_EQ(commas.cage.faceCount(), 1) << "behind a mark of UTF-8";
    EXPECT_EQ(commas.cage.vertex(1), qxLinear::Point(2.9, 1.5, 0.7));
}

TEST(ObjFiles, BadFacesAreLeftOut) {
    // The fifth vertex is faulty but keeps its number, so the one that a case adds is 6.
    const std::string square = "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\nv x 1 0\n";
    std::string huge = "f";
    for (int i = 0; i < 1'000'000; ++i) huge += ' ' + std::to_string(i % 4 + 1);
    const struct {
        const char* name;
        std::string text;
        int faces;
    } cases[] = {
        {"no such vertex", "f 1 2 9\nf 1 2 3", 1},
        {"nor that one", "f 0 1 2\nf -9 1 2\nf 99999999999999999999 1 2\nf 1 2 3", 1},
        {"no number", "f 1 2 five\nf 1 2 5", 0},
        {"two sides", "f 1 2\nf 1 1 2 2", 0},
        {"a corner twice", "f 1 2 3 4 4 1\nf 1 2 1 3", 1},
        {"a million sides", huge, 0},
        {"three along an edge", "v 0 0 1\nf 1 2 3\nf 2 1 4\nf 1 2 6", 3},
        {"turned round", "f 1 2 3\nf 1 3 4\nf 1 2 4", 3},
    };
    // Equal neighbours shrink to one corner, so 1 2 3 4 4 1 is a square, while 1 2 1 3 is dropped.
    for (const auto& [name, text, faces] : cases) {
        SCOPED_TRACE(name);
        const ObjRead read = readObj(square + text);
        EXPECT_TRUE(read.isRepaired);
        EXPECT_EQ(read.cage.faceCount(), faces);
    }
    EXPECT_EQ(readObj("").cage.faceCount(), 0);
    EXPECT_EQ(readObj("f\nf \\").cage.faceCount(), 0);
}

TEST(CageTexts, BringBackEverything) {
    SubdivControlCage first = cages::sheet(3, 2, [](int x, int y) { return x * 0.1 + y / 3.; });
    cages::crease(first, 1, 5, 2.5);
    first.editEdge(first.find(5, 6)).shape = {true, 0.25F, 1 / 3.F};
    const SubdivControlCage both[] = {first, cages::sheet(1, 1, [](int, int) { return 1e-300; })};
    // The 22 below are 16 letters of the word, a blank and 5 of the version, so no line break may
    // follow.
    const std::string text = writeCages(both, "9.0.0");
    // Others cut it behind the version's five letters.
    EXPECT_EQ(text.find("behavior-version") + 22, text.size());
    std::vector<SubdivControlCage> read;
    ASSERT_TRUE(readCages(text, read));
    ASSERT_EQ(read.size(), 2u);
    EXPECT_EQ(writeCages(read, "9.0.0"), text);
    EXPECT_EQ(read[0].edge(read[0].find(5, 6)).shape, (CreaseShape{true, 0.25F, 1 / 3.F}));

    read.clear();
    // The cage in front has one vertex, while its face asks for three.
    EXPECT_TRUE(readCages("cage\nv 0 0 0\nf 0 1 2\n" + text, read));
    EXPECT_EQ(read.size(), 2u) << "the faulty one is left out";
    for (const char* bad : {"", "v 0 0 0\nbehavior-version 9.0.0", "cage\nv 0 0 0", "solid"})
        EXPECT_FALSE(readCages(bad, read)) << bad;
}

}  // namespace
