#include "bridge/script_paths.h"

#include <gtest/gtest.h>

using namespace qxVantor;

TEST(ScriptPaths, GoWithTheScene) {
    const std::string scene = "C:/work/scenes/car.wire";
    for (const auto& [path, relative] :
         std::vector<std::pair<std::string, std::string>>{{"C:/work/scripts/a.txt", "../scripts/a.txt"},
                                                          {"C:/work/scenes/b.txt", "./b.txt"},
                                                          {"C:/work/scenes/below/b.txt", "./below/b.txt"},
                                                          {"C:/c.txt", "../../c.txt"},
                                                          {"D:/other/a.txt", "D:/other/a.txt"},
                                                          {scene, scene}}) {
        EXPECT_EQ(relativeToScene(path, scene), relative);
        EXPECT_EQ(absoluteFromScene(relative, scene), path);
    }
    EXPECT_EQ(relativeToScene("/home/a/x", "/home/b/car.wire"), "../a/x");
    EXPECT_EQ(absoluteFromScene("../a/x", "/home/b/car.wire"), "/home/a/x");
    EXPECT_EQ(absoluteFromScene("../../../x", scene), "x") << "there is no more to leave";
    EXPECT_EQ(absoluteFromScene("scripts/a.txt", scene), "scripts/a.txt");
    EXPECT_EQ(relativeToScene("/a/b", ""), "/a/b") << "a scene without a file doesn't lose it";
}
