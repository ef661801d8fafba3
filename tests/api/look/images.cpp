// Image files and pixels as programs handle them.
#include <gtest/gtest.h>
#include <png.h>
#include <unistd.h>

#include <array>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <vector>

#include "vorel/VoImageUtilityExt.h"
#include "vorel/VoPixFile.h"
#include "vorel/VoShaderExt.h"

namespace {

struct Picture {
    int width = 0, height = 0, channels = 0;
    std::vector<VoPixel> pixels;

    const VoPixel& at(int x, int y) const { return pixels[size_t(y * width + x)]; }
};

std::string folder;  ///< of the test that runs

class Images : public testing::Test {
 protected:
    Images() { folder = mkdtemp(std::string(testing::TempDir() + "images.XXXXXX").data()); }
    ~Images() override { std::filesystem::remove_all(folder); }
};

std::string path(const char* name) {
    return folder + "/" + name;
}

void write(const Picture& picture, const std::string& to, VoPixFile::Format format) {
    VoPixFile file;
    ASSERT_EQ(file.openForWrite(to.c_str(), picture.width, picture.height, picture.channels, format),
              kSuccess);
    for (int y = 0; y < picture.height; ++y) EXPECT_EQ(file.write(&picture.at(0, y)), 1);
    EXPECT_EQ(file.write(picture.pixels.data()), -1) << "one row too many";
    EXPECT_EQ(file.close(), kSuccess);
}

Picture read(const std::string& from) {
    VoPixFile file;
    Picture picture;
    if (file.openForRead(from.c_str()) != kSuccess) return picture;
    picture = {file.width(), file.height(), file.numChannels(), {}};
    picture.pixels.resize(size_t(picture.width) * size_t(picture.height));
    for (int y = 0; y < picture.height; ++y)
        EXPECT_EQ(file.read(&picture.pixels[size_t(y * picture.width)]), 1);
    VoPixel more[256];
    EXPECT_EQ(file.read(more), -1);
    return picture;
}

/// Red grows to the right, green downwards, blue is in one corner alone, and the left half is partly transparent.
Picture sample(int width = 64, int height = 32, int channels = 4) {
    Picture picture{width, height, channels, {}};
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            picture.pixels.push_back({static_cast<unsigned char>(x * 255 / width),
                                      static_cast<unsigned char>(y * 255 / height),
                                      static_cast<unsigned char>(x < width / 2 && y < height / 2 ? 200 : 0),
                                      static_cast<unsigned char>(x < width / 2 && channels == 4 ? 90 : 255)});
    return picture;
}

int difference(const VoPixel& a, const VoPixel& b) {
    return std::max({std::abs(a.red - b.red), std::abs(a.green - b.green), std::abs(a.blue - b.blue),
                     std::abs(a.alpha - b.alpha)});
}

TEST_F(Images, KeepTheirColoursWhereTheyAre) {
    const std::string to = path("image");
    for (const VoPixFile::Format format : {VoPixFile::kPng, VoPixFile::kTiff, VoPixFile::kJpeg})
        for (const int channels : {3, 4}) {
            const bool isExact = format != VoPixFile::kJpeg;
            const Picture before = sample(64, 32, channels);
            write(before, to, format);
            const Picture after = read(to);
            ASSERT_TRUE(after.width == 64 && after.height == 32);
            EXPECT_EQ(after.channels, isExact ? channels : 3);
            int most = 0;
            for (size_t i = 0; i < before.pixels.size(); ++i) {
                VoPixel wanted = before.pixels[i];
                if (!isExact) wanted.alpha = 255;
                const bool isAtEdge =
                    !isExact && (std::abs(int(i % 64) - 32) < 16 || std::abs(int(i / 64) - 16) < 16);
                if (!isAtEdge) most = std::max(most, difference(wanted, after.pixels[i]));
            }
            EXPECT_LE(most, isExact ? 0 : 12) << format << " " << channels;
            VoPixFile file;
            VoPixFile::Format found{};
            file.openForRead(to.c_str());
            EXPECT_EQ(file.fileFormat(found), kSuccess);
            EXPECT_EQ(found, format);
        }
}

TEST_F(Images, GreyOnesStayGrey) {
    const std::string to = path("image");
    for (const VoPixFile::Format format : {VoPixFile::kPng, VoPixFile::kTiff, VoPixFile::kJpeg})
        for (const int channels : {1, 2}) {
            const Picture before = sample(64, 32, channels);
            write(before, to, format);
            const Picture after = read(to);
            EXPECT_EQ(after.channels, format == VoPixFile::kJpeg ? 1 : channels) << "JPEG has no alpha";
            const VoPixel grey = after.at(40, 8), wanted = before.at(40, 8);
            EXPECT_TRUE(grey.red == grey.green && grey.green == grey.blue);
            EXPECT_NEAR(grey.red, wanted.red, 3) << "taken from red";
        }
}

Picture scaled(const Picture& picture, float factor) {
    void* data = const_cast<VoPixel*>(picture.pixels.data());
    void* result = nullptr;
    Picture to;
    if (VoImageUtilityExt::ScaleImage(data, picture.width, picture.height, result, to.width, to.height,
                                      factor))
        return {};
    const auto* pixels = static_cast<const VoPixel*>(result);
    to.pixels.assign(pixels, pixels + to.width * to.height);
    operator delete(result);
    return to;
}

TEST_F(Images, ScaledOnesLookTheSame) {
    const Picture before = sample();
    for (const float factor : {0.25F, 0.7F, 1.0F, 3.0F}) {
        const Picture after = scaled(before, factor);
        ASSERT_EQ(after.width, std::lround(64 * factor));
        ASSERT_EQ(after.height, std::lround(32 * factor));
        // In the middle of the four quarters
        for (const double u : {0.25, 0.75})
            for (const double v : {0.25, 0.75})
                EXPECT_LE(difference(before.at(int(64 * u), int(32 * v)),
                                     after.at(int(after.width * u), int(after.height * v))),
                          16)
                    << factor << ": " << u << ", " << v;
    }
    for (const float factor : {0.0F, -1.0F, NAN, INFINITY, 1e6F})
        EXPECT_TRUE(scaled(before, factor).pixels.empty()) << factor;
    EXPECT_EQ(scaled(before, 1e-6F).pixels.size(), 1) << "never nothing";
    // A grid of black and white points is grey from afar.
    Picture grid{64, 64, 4, {}};
    for (int i = 0; i < 64 * 64; ++i) {
        const auto value = static_cast<unsigned char>((i + i / 64) % 2 ? 255 : 0);
        grid.pixels.push_back({value, value, value, 255});
    }
    EXPECT_NEAR(scaled(grid, 0.125F).at(4, 4).red, 128, 3);
}

std::string bytesOf(const std::string& from) {
    std::ifstream in(from, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}
bool isImage(const std::string& bytes) {
    const std::string to = path("damaged");
    std::ofstream(to, std::ios::binary) << bytes;
    return !read(to).pixels.empty();
}

TEST_F(Images, DamagedFilesAreRefused) {
    for (const VoPixFile::Format format : {VoPixFile::kPng, VoPixFile::kTiff, VoPixFile::kJpeg}) {
        write(sample(), path("whole"), format);
        const std::string whole = bytesOf(path("whole"));
        ASSERT_TRUE(isImage(whole));
        for (size_t size = 0; size < whole.size() * 9 / 10; size += std::max<size_t>(1, whole.size() / 40))
            EXPECT_FALSE(isImage(whole.substr(0, size))) << format << " cut at " << size;
        // Any byte may be wrong: the picture is another one, or there is none.
        for (size_t place = 0; place < whole.size(); place += whole.size() / 60 + 1)
            for (const char wrong : {'\0', '\xff'}) {
                std::string bytes = whole;
                bytes[place] = wrong;
                isImage(bytes);
            }
    }
    EXPECT_FALSE(isImage("") || isImage("no image") || isImage("II*") || isImage("\xff\xd8\xff"));
}

/// Grey rows, each brighter than the one above it.
std::string deepPng(bool isInterlaced) {
    constexpr int kSize = 64;
    std::vector<png_byte> samples;
    for (int i = 0; i < kSize * kSize; ++i) samples.insert(samples.end(), 2, png_byte(4 * (i / kSize)));
    std::vector<png_byte*> rows;
    for (int y = 0; y < kSize; ++y) rows.push_back(&samples[size_t{2} * kSize * y]);
    std::string bytes;
    png_structp writer = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop about = png_create_info_struct(writer);
    png_set_write_fn(
        writer, &bytes,
        [](png_structp state, png_bytep data, size_t count) {
            static_cast<std::string*>(png_get_io_ptr(state))->append(reinterpret_cast<char*>(data), count);
        },
        nullptr);
    png_set_IHDR(writer, about, kSize, kSize, 16, PNG_COLOR_TYPE_GRAY,
                 isInterlaced ? PNG_INTERLACE_ADAM7 : PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT,
                 PNG_FILTER_TYPE_DEFAULT);
    png_set_gAMA(writer, about, 1);  // the samples are as bright as they say
    png_set_rows(writer, about, rows.data());
    png_write_png(writer, about, PNG_TRANSFORM_IDENTITY, nullptr);
    png_destroy_write_struct(&writer, &about);
    return bytes;
}

TEST_F(Images, DeepOnesAreReadInWhateverOrderTheirRowsCome) {
    const std::string bytes = deepPng(true);
    for (const bool isInterlaced : {false, true})
        std::ofstream(path(isInterlaced ? "interlaced" : "plain")) << deepPng(isInterlaced);
    const Picture plain = read(path("plain")), interlaced = read(path("interlaced"));
    ASSERT_EQ(plain.pixels.size(), 64U * 64);
    ASSERT_EQ(interlaced.pixels.size(), plain.pixels.size());
    EXPECT_GT(plain.at(5, 32).green, 160) << "the file's gamma counts";
    for (size_t i = 0; i < plain.pixels.size(); ++i)
        ASSERT_EQ(difference(plain.pixels[i], interlaced.pixels[i]), 0) << i;
    for (const size_t size : {bytes.size() / 3, bytes.size() / 2})
        EXPECT_FALSE(isImage(bytes.substr(0, size)));
}

TEST_F(Images, ClaimsAreNotBelieved) {
    // 60,000 pixels each way, in files of a few hundred bytes
    write(sample(8, 8), path("claims"), VoPixFile::kJpeg);
    std::string jpeg = bytesOf(path("claims"));
    const size_t frame = jpeg.find("\xff\xc0");
    ASSERT_NE(frame, std::string::npos);
    jpeg.replace(frame + 5, 4, "\xea\x60\xea\x60");
    EXPECT_FALSE(isImage(jpeg));

    write(sample(8, 8), path("claims"), VoPixFile::kTiff);
    std::string tiff = bytesOf(path("claims"));
    for (const char tag : {'\0', '\1'}) {  // width and height: 0x0100 and 0x0101, one 16-bit or 32-bit number
        const size_t entry = tiff.find(std::string{tag, '\1'} + std::string(tag ? "\3" : "\3", 1));
        const size_t other = tiff.find(std::string{tag, '\1', '\4', '\0'});
        const size_t place = entry != std::string::npos ? entry : other;
        ASSERT_NE(place, std::string::npos);
        tiff.replace(place + 8, 2, "\x60\xea");
    }
    EXPECT_FALSE(isImage(tiff));
    VoPixFile file;
    EXPECT_EQ(file.openForWrite(path("x").c_str(), 1 << 20, 1 << 20, 3, VoPixFile::kPng), kInvalidArgument);
}

TEST_F(Images, AreThereAsAWholeOrNotAtAll) {
    VoPixFile file;
    VoPixFile::Format format{};
    const std::string to = path("half.png");
    std::remove(to.c_str());
    EXPECT_EQ(file.close(), kInvalidArgument);
    EXPECT_EQ(file.fileFormat(format), kFailure);
    EXPECT_EQ(file.openForRead(to.c_str()), kFailure);
    EXPECT_EQ(file.openForWrite(path("nowhere/a.png").c_str(), 2, 2, 3, VoPixFile::kPng), kFailure);
    EXPECT_EQ(file.openForWrite(to.c_str(), 2, 2, 3, static_cast<VoPixFile::Format>(3)), kInvalidArgument);
    ASSERT_EQ(file.openForWrite(to.c_str(), 2, 2, 3, VoPixFile::kPng), kSuccess);
    EXPECT_EQ(file.openForRead(to.c_str()), kAlreadyCreated);
    VoPixel row[2] = {};
    file.write(row);
    EXPECT_EQ(file.read(row), -1);
    EXPECT_EQ(file.close(), kFailure);
    EXPECT_FALSE(std::ifstream(to).is_open());
    EXPECT_EQ(file.width(), -1);
}

TEST_F(Images, IconsHaveNoAlpha) {
    write(sample(), path("source"), VoPixFile::kTiff);
    VoShaderExt::storeShaderIcon(path("source").c_str(), path("icon").c_str());
    const Picture icon = read(path("icon"));
    EXPECT_EQ(icon.channels, 3);
    EXPECT_EQ(icon.at(63, 31).red, sample().at(63, 31).red);
    VoShaderExt::storeShaderIcon(nullptr, nullptr);
}

}  // namespace
