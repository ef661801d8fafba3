/*
 * Writes small files by hand and checks which kind detectFileKind() gives for each. Three builders
 * lay out contents whose meaning hangs on fixed byte positions. A table pairs file names and
 * contents with the expected number, and one loop writes, asks about and deletes each file in
 * turn. Last come a null path, a path without a file, and a native model stored under another
 * format's ending, where the content has to win.
 */
#include "files/kinds.h"

#include "fixture.h"

namespace {

using Kinds = SceneFiles;

// The first line has 80 characters and a newline, so the second starts at 81 and its letter, at
// 153, stands in the same column 72.
std::string lines(char letterOfFirst, char letterOfSecond) {
    std::string text(161, ' ');
    text[72] = letterOfFirst;
    text[80] = '\n';
    text[153] = letterOfSecond;
    return text;
}

/// With as many triangles, and the number that it says it has.
std::string stl(size_t triangles, char counted) {
    // 80 bytes of header, 4 of count and 50 for each triangle: 3 triangles make 234 bytes, while a
    // count of 2 accounts for only 184.
    std::string bytes(84 + 50 * triangles, '\1');
    bytes.replace(80, 4, {counted, 0, 0, 0});
    return bytes;
}

std::string legacy(char layout, size_t place, char kind) {
    std::string bytes(300, '\0');
    bytes[3] = layout;
    bytes.replace(12, 5, "Vorel");
    bytes.replace(56, 4, "\xFF\xFF\xFF\xFF");
    bytes.replace(72, 4, "\xFF\xFF\xFF\xFF");
    // Overwrites one of the two FF runs when place is 56 or 72; the other stays. The kind is the
    // last of four bytes, high byte first.
    bytes.replace(place, 4, {0, 0, 0, kind});
    return bytes;
}

TEST_F(Kinds, AreToldByNameAndContent) {
    const std::string filler(200, '.');
    std::string lastOfIges(82, ' ');
    for (const auto& [at, letter] : {std::pair(1, 'S'), {9, 'G'}, {17, 'D'}, {25, 'P'}, {73, 'T'}})
        lastOfIges[at] = letter;
    // After 200 dots and a newline, the letters fall at 0, 8, 16, 24 and 72 of the last 81
    // characters.
    lastOfIges = filler + "\n" + lastOfIges;
    // Ends a first line of 80 characters that has a dot, not S, in column 72, so the start of the
    // file does not give the kind away.
    lastOfIges[80] = '\n';
    const struct {
        const char* name;
        std::string text;
        int32_t kind;
    } rows[] = {
        {"a.SLDPRT", "", 730},
        {"a.dlv3", "", 727},
        {"a.x", "", kFileUnreadable},
        {"a.x", "nothing", kFileUnknown},
        {"a.obj", "v 0 0 0", 400},
        {"a.obj", "ISO-10303-21;" + filler, 710},
        {"a.stp", "anything", 710},
        {"part.prt", filler, 716},
        {"a", "12UGII" + filler, 716},
        {"a", "Vorel_window_defaults_file", 500},
        {"a", "1234Vorel_save_value_file", 510},
        {"a", "Vorel V3.1", 885},
        {"a", "Vorel V2.1", 881},
        {"a", "Vorel V3.1+", kFileUnknown},
        {"a", "Vorel V2.7", 7},
        {"a", "Vorel (America)", kFileUnknown},
        {"a", "%!PS-Adobe-3.0 EPSF-3.0", 1004},
        {"a", "%!PS-Adobe-3.0 EPSF-3.0 Adobe Illustrator", 1005},
        {"a", "%!PS-Adobe-3.0", kFileUnknown},
        {"a", lines('S', 'G'), kFileIges},
        {"a", lines('S', 'D'), kFileUnknown},
        {"a", lastOfIges, kFileIges},
        {"a", "solid x\n facet normal 0 0 1", kFileStlText},
        {"a", "solid x\n color 1 0 0\n facet normal 0 0 1", 705},
        {"a", "solid", kFileUnknown},
        {"a", std::string("\xBB\xE1\x01\x00", 4), 410},
        {"a", "#Inventor V2.1 ascii", 990},
        {"a", stl(3, 3), kFileStlBinary},
        {"a", stl(3, 2), kFileUnknown},
        {"a.STL", stl(3, 2), kFileStlBinary},
        {"a.STL", stl(3, 7), kFileUnknown},
        {"a", legacy(101, 56, 0), 0},
        {"a", legacy(7, 72, 4), 4},
        {"a", legacy(7, 72, 5), kFileUnknown},
    };
    for (const auto& row : rows) {
        const std::string file = folder + "/" + row.name;
        // The temporary stream closes at the semicolon, so the bytes are written out before the
        // file is opened for detection.
        std::ofstream(file, std::ios::binary) << row.text;
        EXPECT_EQ(detectFileKind(file.c_str()), row.kind) << row.name << ": " << row.text.substr(0, 50);
        std::filesystem::remove(file);
    }
    EXPECT_EQ(detectFileKind(nullptr), kFileUnknown);
    EXPECT_EQ(detectFileKind((folder + "/none").c_str()), kFileUnreadable);

    const std::string misnamed = folder + "/scene.stp";
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(misnamed, true));
    EXPECT_EQ(detectFileKind(misnamed.c_str()), kModelFile);
}

}  // namespace
