// Pictures as textures read them.
#include "images/sampled.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

namespace {

/// Memory of the process' own, in megabytes: what lies in files isn't among it.
int ownMemory() {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("RssAnon:")) return std::atoi(line.c_str() + 8) / 1024;
    return 0;
}

/// Red grows to the right, green downwards.
DecodedImage large() {
    constexpr int kWidth = 6000, kHeight = 4000;
    DecodedImage image{.width = kWidth, .height = kHeight, .channels = 4, .pixels = {}};
    image.pixels.resize(size_t{4} * kWidth * kHeight);
    unsigned char* pixel = image.pixels.data();
    for (int row = 0; row < kHeight; ++row)
        for (int column = 0; column < kWidth; ++column, pixel += 4) {
            pixel[0] = static_cast<unsigned char>(255 * column / kWidth);
            pixel[1] = static_cast<unsigned char>(255 * row / kHeight);
            pixel[3] = 255;
        }
    return image;
}

TEST(SampledImages, LieInFilesWhenTheyAreLarge) {
    const char* const folder = std::getenv("TMPDIR");
    const std::string before = folder ? folder : "";
    for (const bool hasFolder : {true, false}) {
        if (!hasFolder) setenv("TMPDIR", "/proc", 1);  // where nobody can write
        const int memory = ownMemory();
        const SampledImage image(large());
        const int taken = ownMemory() - memory;
        if (!hasFolder) {
            EXPECT_GT(taken, 100) << "it has to be somewhere";
        }
#ifndef __SANITIZE_ADDRESS__  // it keeps what was freed for a while
        if (hasFolder) {
            EXPECT_LT(taken, 20);
        }
#endif
        for (const float blur : {0.0F, 0.01F, 0.1F})
            for (const float at : {0.2F, 0.5F, 0.8F}) {
                const std::array<float, 4> color = image.at(at, at, blur);
                EXPECT_NEAR(color[0], 255 * at, 1) << blur;
                EXPECT_NEAR(color[1], 255 * (1 - at), 1) << blur;
            }
    }
    folder ? setenv("TMPDIR", before.c_str(), 1) : unsetenv("TMPDIR");
}

}  // namespace
