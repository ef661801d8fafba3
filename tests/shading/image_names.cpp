#include "shading/textures/image_names.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "system/scratch.h"

namespace {

/// Services have no home folder, and so no folder of projects. In a process of its own: locations are found once.
TEST(ImageNames, AreFoundOnTheSearchPathWithoutAHome) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto find = [] {
        const std::filesystem::path folder = createTempApiFolder("images");
        std::ofstream(folder / "wood.png") << "x";
        unsetenv("VOREL_WORKENV");
        setenv("HOME", "/proc", 1);
        setenv("VOREL_PIX_SEARCHPATH", ("pix;" + folder.string()).c_str(), 1);
        const bool isFound = AR_expand_image_name("D:\\work\\wood.png") == folder / "wood.png";
        std::filesystem::remove_all(folder);
        std::exit(isFound ? 0 : 1);
    };
    EXPECT_EXIT(find(), testing::ExitedWithCode(0), "");
}

}  // namespace
