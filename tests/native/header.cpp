/*
 * Checks the text header that stands before the packets of a file: writing it, parsing it, and
 * changing single entries in a stored file. Nearly every case starts from one constant text, the
 * exact bytes that the example header has to produce, with one piece of it replaced. The fixture
 * puts such a text into a folder of its own and reads it back through the buffered streams, and a
 * line that looks like a header entry follows the end mark to show where reading stopped.
 * Thumbnails come from an image that is set globally, so the fixture clears it after each test.
 */
#include "files/native/header.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "base/os/files.h"
#include "files/native/icon.h"
#include "files/native/thumbnail.h"
#include "images/encode.h"
#include "packets/streams.h"

namespace {

using testing::Each;
using testing::HasSubstr;

class Header : public testing::Test {
 protected:
    Header() {
        // A file may already stand under the temporary name, and a directory can't be created over
        // it. Removing what isn't there does no harm.
        std::filesystem::remove(folder);
        std::filesystem::create_directory(folder);
    }
    ~Header() override {
        // The image outlives the test that set it; left in place it would add a thumbnail to the
        // headers of later tests, which are compared byte for byte.
        setThumbnailImage(nullptr, 0, 0);
        std::filesystem::remove_all(folder);
    }

    void store(const std::string& text, const std::string& at) const { std::ofstream(at) << text; }
    std::string load(const std::string& at) const {
        std::ifstream stream(at);
        return {std::istreambuf_iterator<char>(stream), {}};
    }
    /// The header with packets of a kind behind it: lines that could be taken for entries.
    std::string written(const hpfFileHeader& header) const {
        ioBufferedStreamOutput stream;
        stream.openFile(path);
        writeHeader(header, stream);
        stream.writeString("author packet\n@\n");
        // The stream is buffered, so the file is complete only after closing.
        stream.close();
        return load(path);
    }
    /// Whether it parses, and then leaves the stream at the packets.
    bool parse(const std::string& text, hpfFileHeader& header) const {
        store(text, path);
        ioBufferedStreamInput stream;
        stream.openFile(path);
        if (!readHeader(header, stream)) return false;
        char line[100];
        // The next line has to be the first one behind the header: a parser that reads too far, or
        // stops too early, is found out here.
        stream.readLine(line, sizeof(line));
        EXPECT_STREQ(line, "author packet\n");
        return true;
    }

    static hpfFileHeader example() {
        hpfFileHeader header;
        header.setProduct("Product");
        header.setRelease("2027");
        header.setVersion("V10.0");
        header.setCut("33.0");
        header.setAuthor("Ann @ home");
        // Null is written as an entry with an empty value, "iopFileName " with nothing behind the
        // blank.
        header.setIopFileName(nullptr);
        header.setIopUuid("1-2-3");
        header.setKind(kPresetFile);
        header.setPresetNumber(7);
        header.setWritten(-5);
        header.setScreenX(1279);
        header.setScreenY(1022);
        header.setChecksummed(true);
        return header;
    }

    const std::string folder = qxOS::CreateTemporaryFileName();
    const std::string path = folder + "/car.wire";
};

// The second line is the name from the first one spelled backwards. The lone "@" lines end the two
// parts of the header, while the "@" within the author's name must not.
constexpr char kExample[] =
    "\x8fHearthPacketFile\neliFtekcaPhtraeH\n1\npresetFile7\n@\n"
    "product Product\nrelease 2027\nversion V10.0\ncut 33.0\nwritten -5\ncoord 0\nscreenx 1279\nscreeny "
    "1022\n"
    "author Ann @ home\niopUuid 1-2-3\niopFileName \nchecksummed 1\ncompressed 0\n@\nauthor packet\n@\n";

// Replaces the first place where the piece occurs. The piece has to be there, otherwise replace
// throws std::out_of_range.
std::string changed(const std::string& from, const std::string& to) {
    std::string text = kExample;
    return text.replace(text.find(from), from.size(), to);
}

TEST_F(Header, IsWrittenAndReadBack) {
    EXPECT_EQ(written(example()), kExample);

    hpfFileHeader header;
    // Set to the opposite of what the text says, so the comparison fails if parsing leaves the old
    // value alone.
    header.setCompressed(true);
    ASSERT_TRUE(parse(kExample, header));
    EXPECT_EQ(written(header), kExample);
}

TEST_F(Header, TellsWhatItReads) {
    const std::string longPath(3000, 'p');
    // Besides the marks and kinds, these cases fix some limits: a preset needs a number that fits,
    // "cut" can't be missing, and an "experiment" entry may stand for "coord" with 10 but not with
    // 9. A path of 3000 characters is fine, a kind of 2000 is not. Cutting at 60 ends the text in
    // the product line, after "product P".
    const struct {
        std::string text;
        int kind;  // 0: no header
    } cases[] = {
        {changed("\x8f", "."), kPresetFile},
        {changed("\x8f", "x"), 0},
        {changed("ekcaP", "ekcap"), 0},
        {changed("\n1\n", "\n2\n"), 0},
        {changed("presetFile7", "modelFiles"), kModelFile},
        {changed("presetFile7", "layeredShaderFile"), kLayeredShaderFile},
        {changed("presetFile7", "unknownFile"), kUnknownFile},
        {changed("presetFile7", "presetFile"), 0},
        {changed("presetFile7", "presetFile99999999999"), 0},
        {changed("presetFile7", std::string(2000, 'x')), 0},
        {changed("cut 33.0\n", ""), 0},
        {changed("coord 0", "experiment 10"), kPresetFile},
        {changed("coord 0", "experiment 9"), 0},
        {changed("iopFileName ", "iopFileName " + longPath), kPresetFile},
        {std::string(kExample).substr(0, 60), 0},
        {"", 0},
    };
    for (const auto& [text, kind] : cases) {
        hpfFileHeader header;
        EXPECT_EQ(parse(text, header), kind != 0) << text;
        if (!kind) continue;
        EXPECT_EQ(header.getKind(), kind) << text;
        // The checksum entry stands near the end, so this shows that reading went on behind the
        // changed piece.
        EXPECT_TRUE(header.getChecksummed()) << text;
    }
    hpfFileHeader header;
    EXPECT_EQ(readHeaderOfFile(header, (folder + "/none.wire").c_str()), 0);
}

TEST_F(Header, SurvivesValuesOfSeveralLines) {
    hpfFileHeader header = example();
    // Written as it is, the second line of this value would be taken for the end of the header.
    // Only the first line may survive.
    header.setAuthor("Ann\n@\nBob");
    ASSERT_TRUE(parse(written(header), header));
    EXPECT_STREQ(header.getAuthor(), "Ann");
}

TEST_F(Header, CarriesAThumbnail) {
    // Red below, blue above; noise would do for the size, but not for telling top from bottom.
    std::vector<unsigned char> pixels(64 * 64 * 3);
    // Rows run from the bottom up: the first half of the bytes makes the lower, red rows, the
    // second half the blue ones.
    for (size_t i = 0; i < pixels.size(); i += 3) pixels[i + (i < pixels.size() / 2 ? 0 : 2)] = 255;
    setThumbnailImage(pixels.data(), 64, 64);
    const std::string text = written(example());
    EXPECT_THAT(text, HasSubstr("compressed 0\nthumbnail JPEG\nTh "));
    hpfFileHeader header;
    ASSERT_TRUE(parse(text, header));

    // Reversing all bytes turns the rows upside down but also swaps the channels of each pixel,
    // which the loop below puts right. It mirrors left and right too, which doesn't show because
    // each row has a single colour.
    std::vector<unsigned char> upright(pixels.rbegin(), pixels.rend());  // RGB became BGR
    for (size_t i = 0; i < upright.size(); i += 3) std::swap(upright[i], upright[i + 2]);
    const std::string expected = encodeJpeg(upright, 64, 64);
    std::vector<unsigned char> jpeg;
    readSceneThumbnail(path.c_str(), jpeg);
    EXPECT_GT(jpeg.size(), 100);
    EXPECT_TRUE(std::equal(jpeg.begin(), jpeg.end(), expected.begin(), expected.end(),
                           [](unsigned char a, char b) { return a == static_cast<unsigned char>(b); }));

    VO_iconData icon, other;
    icon.load(path);
    ASSERT_TRUE(icon.isLoaded());
    EXPECT_EQ(icon.width(), 64);
    // JPEG loses a little, so the blue is only required to be near 255.
    EXPECT_GT(icon.pixels()[2], 200) << "blue above";
    other.load(path + ".txt");
    EXPECT_FALSE(other.isLoaded());

    // "QUJD" decodes to "ABC", which is valid Base64 but no JPEG. The vector still holds the
    // former picture and has to be emptied.
    store(changed("compressed 0\n", "thumbnail JPEG\nTh QUJD\n"), path);
    readSceneThumbnail(path.c_str(), jpeg);
    EXPECT_TRUE(jpeg.empty());

    // The pixels are far fewer than such a width needs, so the size has to be refused before they
    // are read.
    EXPECT_EQ(encodeJpeg(pixels, 70'000, 1), "");  // wider than the format allows
}

TEST(Base64, KeepsEveryLength) {
    EXPECT_EQ(encodeBase64("Man"), "TWFu");
    EXPECT_EQ(encodeBase64("Ma"), "TWE=");
    EXPECT_EQ(encodeBase64("M"), "TQ==");
    std::string bytes;
    // Lengths 0 to 299 cover each remainder by 3, and steps of 7 run through all 256 byte values.
    for (int i = 0; i < 300; ++i) {
        EXPECT_EQ(decodeBase64(encodeBase64(bytes)), bytes);
        bytes += static_cast<char>(i * 7);
    }
}

TEST_F(Header, SingleEntriesAreReadAndRewritten) {
    store(kExample, path);
    std::vector<std::pair<const char*, std::string>> entries = {
        {"cut", ""}, {hpfHeader_getAuthorTag(), ""}, {"nothing", "kept"}};
    EXPECT_EQ(hpf_ReadHeaderInfo(path.c_str(), entries), kHeaderInfoDone);
    EXPECT_EQ(entries[0].second, "33.0");
    EXPECT_EQ(entries[1].second, "Ann @ home");
    EXPECT_EQ(entries[2].second, "kept");

    EXPECT_EQ(hpf_UpdateHeaderInfo(path.c_str(), {}), kHeaderInfoDone);
    EXPECT_EQ(load(path), kExample);

    store(changed("iopUuid 1-2-3\n", ""), path);
    // The file has no such identifier now, so the entry is added at the end of the header. Of two
    // values for one tag the first counts: "Bob", not "Cid".
    EXPECT_EQ(hpf_UpdateHeaderInfo(path.c_str(), {{hpfHeader_getUsdUuidTag(), "4-5"},
                                                  {hpfHeader_getAuthorTag(), "Bob"},
                                                  {hpfHeader_getAuthorTag(), "Cid"}}),
              kHeaderInfoDone);
    const std::string longest(60'000, 'p');  // shorter than what would make the header unreadable
    // A file with this likely temporary name already exists and must come through the updates
    // unchanged.
    const std::string link = folder + "/link.wire", others = path + ".tmp";
    store("somebody's", others);
    std::filesystem::create_symlink(path, link);
    // Updating through the link has to change the file behind it and leave the link a link.
    EXPECT_EQ(hpf_UpdateHeaderInfo(link.c_str(), {{hpfHeader_getUsdFilenameTag(), longest.c_str()}}),
              kHeaderInfoDone);
    EXPECT_EQ(hpf_UpdateHeaderInfo(path.c_str(), {{"author", (longest + longest).c_str()}}),
              kHeaderInfoRefused);
    EXPECT_TRUE(std::filesystem::is_symlink(link));
    EXPECT_EQ(load(others), "somebody's");

    std::string expected = changed("iopUuid 1-2-3\n", "");
    // "iopFileName " is 12 characters long, so the path goes right behind the blank.
    expected.insert(expected.find("iopFileName ") + 12, longest);
    expected.replace(expected.find("Ann @ home"), 10, "Bob");
    expected.insert(expected.find("@\nauthor packet"), "iopUuid 4-5\n");
    EXPECT_EQ(load(path), expected);
}

TEST_F(Header, RefusedAndFailedUpdatesLeaveTheFile) {
    store(kExample, path);
    // One entry that can't be changed refuses the whole update: the author stays as it was, too.
    EXPECT_EQ(hpf_UpdateHeaderInfo(path.c_str(), {{"author", "x"}, {"product", "x"}}), kHeaderInfoRefused);
    EXPECT_EQ(load(path), kExample);

    const std::string capital = folder + "/CAR.WIRE";
    const std::string other = folder + "/car.txt";
    const std::string cut = folder + "/cut.wire";
    store(kExample, capital);
    store(kExample, other);
    // 80 bytes end exactly behind the release line, so the marks are right but the header is
    // incomplete. That counts as failed, not as refused.
    store(std::string(kExample).substr(0, 80), cut);
    std::vector<std::pair<const char*, std::string>> entries = {{"author", ""}};
    EXPECT_EQ(hpf_ReadHeaderInfo(capital.c_str(), entries), kHeaderInfoDone);
    EXPECT_EQ(hpf_ReadHeaderInfo(other.c_str(), entries), kHeaderInfoRefused);
    EXPECT_EQ(hpf_ReadHeaderInfo((folder + "/none.wire").c_str(), entries), kHeaderInfoRefused);
    EXPECT_EQ(hpf_ReadHeaderInfo(cut.c_str(), entries), kHeaderInfoFailed);
    EXPECT_EQ(hpf_UpdateHeaderInfo(cut.c_str(), {{"author", "x"}}), kHeaderInfoFailed);
    EXPECT_EQ(load(cut).size(), 80);

    std::vector<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(folder))
        names.push_back(file.path().extension());
    // Neither outcome may leave a temporary file in the folder.
    EXPECT_THAT(names, Each(testing::Ne(".tmp")));
}

}  // namespace
