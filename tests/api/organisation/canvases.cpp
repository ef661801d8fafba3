// Programs lay pictures into the scene, and find them again.
#include "../wrappers.h"
#include "images/encode.h"
#include "options/global.h"
#include "system/pictures.h"
#include "vorel/VoCanvas.h"
#include "vorel/VoConstructionPlane.h"
#include "vorel/VoSidCanvasExt.h"
#include "vorel/VoUniverse.h"

namespace {

struct SketchCanvases : Wrappers {
    SketchCanvases() { VoUniverse::initialize(); }

    static constexpr int kSize[2] = {100, 50};
    static constexpr double kOrigin[3] = {1, 2, 3}, kScale[2] = {1, 1};
    static constexpr double kX[3] = {0, 2, 0}, kY[3] = {0, 0, 1}, kZ[3] = {-1, 0, 0};
    std::vector<unsigned char> pixels = std::vector<unsigned char>(100 * 50 * 4, 200);
    bool make(const char* name) const {
        return VoSidCanvasExt::create(name, kOrigin, kScale, kX, kY, kZ, kSize, pixels.data());
    }
};

TEST_F(SketchCanvases, AreReadBack) {
    pixels[4] = 1;  // beside the corner where rows begin
    const std::vector<unsigned char> original = pixels;
    ASSERT_TRUE(make("sketch"));
    pixels.assign(pixels.size(), 0);  // they were copied
    TiteratorSidCanvas at;
    ASSERT_TRUE(at.valid() && at.visible());
    char* name = nullptr;
    at.getName(&name);
    EXPECT_STREQ(name, "sketch");
    free(name);
    double u = 0, v = 0, origin[3], x[3], y[3], z[3];
    at.getScale(u, v);
    EXPECT_DOUBLE_EQ(u, 5);
    EXPECT_DOUBLE_EQ(v, 2.5);
    at.getOrigin(origin), at.getWorldXaxis(x), at.getWorldYaxis(y), at.getWorldZaxis(z);
    for (int i = 0; i < 3; ++i) {
        EXPECT_DOUBLE_EQ(origin[i], kOrigin[i]);
        EXPECT_NEAR(x[i], kX[i] / 2, 1e-12);
        EXPECT_NEAR(y[i], kY[i], 1e-12);
        EXPECT_NEAR(z[i], -kZ[i], 1e-12) << "x and y say how the picture lies";
    }
    unsigned char* seen = nullptr;
    int width = 0, height = 0;
    at.getCompositeImage(&seen, width, height);
    ASSERT_TRUE(seen && width == 100 && height == 50);
    EXPECT_EQ(std::vector<unsigned char>(seen, seen + original.size()), original);
    free(seen);
    at.next();
    EXPECT_FALSE(at.valid());
}

TEST_F(SketchCanvases, AreFoundFromWhatMadeThemAndFromTheirPlane) {
    qxSid::Canvas* const made =
        VoSidCanvasExt::createSidCanvas("sketch", kOrigin, kScale, kX, kY, kZ, kSize, pixels.data());
    const std::unique_ptr<VoCanvas> canvas(VoSidCanvasExt::canvas(made));
    ASSERT_TRUE(canvas);
    EXPECT_STREQ(canvas->name(), "sketch");
    const std::unique_ptr<VoConstructionPlane> plane(canvas->plane());
    EXPECT_TRUE(VoAreEqual(std::unique_ptr<VoCanvas>(plane->canvas()).get(), canvas.get()));
    canvas->deleteObject();
    EXPECT_EQ(VoSidCanvasExt::canvas(made), nullptr);
}

TEST_F(SketchCanvases, ShowImageFilesUpright) {
    pixels[0] = 7;  // of the file's upper left corner
    const std::string file = testing::TempDir() + "vorel_canvas.png";
    ASSERT_TRUE(saveWhole(file, encodeImage(ImageFormat::Png, pixels.data(), kSize[0], kSize[1], 4)));
    EXPECT_TRUE(VoSidCanvasExt::create("photo", kOrigin, kScale, kX, kY, kZ, file.c_str()));
    TiteratorSidCanvas at;
    ASSERT_TRUE(at.valid());
    double halfWidth = 0, halfHeight = 0;
    at.getScale(halfWidth, halfHeight);
    EXPECT_DOUBLE_EQ(halfWidth, 5);
    EXPECT_DOUBLE_EQ(halfHeight, 2.5);
    unsigned char* seen = nullptr;
    int width = 0, height = 0;
    at.getCompositeImage(&seen, width, height);
    ASSERT_TRUE(seen && width == 100 && height == 50);
    EXPECT_EQ(seen[0], 200);
    EXPECT_EQ(seen[49 * 100 * 4], 7) << "the top lies at the end of the y axis";
    free(seen);
    ASSERT_TRUE(saveWhole(file, "no picture"));
    for (const char* wrong : {file.c_str(), "/nowhere/at_all.png", "", static_cast<const char*>(nullptr)})
        EXPECT_FALSE(VoSidCanvasExt::create("", kOrigin, kScale, kX, kY, kZ, wrong));
    std::remove(file.c_str());
}

TEST_F(SketchCanvases, GoWithTheirPlanes) {
    ASSERT_TRUE(make("a") && make("b"));
    std::unique_ptr<VoCanvas> first(VoUniverse::firstCanvas());
    ASSERT_TRUE(first);
    std::unique_ptr<VoCanvas> second(VoUniverse::nextCanvas(first.get()));
    ASSERT_TRUE(second);
    EXPECT_STREQ(second->name(), "b");
    EXPECT_EQ(first->setName("c"), kSuccess);
    EXPECT_STREQ(std::unique_ptr<VoConstructionPlane>(first->plane())->name(), "c");
    EXPECT_EQ(first->pick(true), kSuccess);
    EXPECT_TRUE(first->isPicked() && !second->isPicked());
    VoCanvas::CanvasInfo info;
    VoCanvas::CanvasLocation location;
    EXPECT_EQ(first->create(info, location), kAlreadyCreated);
    EXPECT_EQ(VoCanvas().create(info, location), kFailure);

    TiteratorSidCanvas at;
    EXPECT_EQ(first->deleteObject(), kSuccess);
    EXPECT_FALSE(first->name() || at.valid());
    at.reset();
    EXPECT_TRUE(at.valid());
    EXPECT_EQ(std::unique_ptr<VoConstructionPlane>(second->plane())->deleteObject(), kSuccess);
    EXPECT_FALSE(second->name());
}

TEST_F(SketchCanvases, RefuseWhatIsNoPicture) {
    constexpr int kNone[2] = {0, 50}, kBelow[2] = {-100, -50}, kHuge[2] = {1 << 30, 1 << 30};
    for (const int* size : {kNone, kBelow, kHuge, static_cast<const int*>(nullptr)})
        EXPECT_FALSE(VoSidCanvasExt::create("", kOrigin, kScale, kX, kY, kZ, size, pixels.data()));
    EXPECT_FALSE(VoSidCanvasExt::create("", kOrigin, kScale, kX, kX, kZ, kSize, pixels.data()));
    EXPECT_FALSE(VoSidCanvasExt::create("", kOrigin, kScale, kX, kY, kZ, kSize, static_cast<void*>(nullptr)));
    EXPECT_FALSE(TiteratorSidCanvas().valid());
    EXPECT_TRUE(VoSidCanvasExt::create(nullptr, 0, kOrigin, kScale, kX, kY, kZ, kSize, pixels.data()));
}

}  // namespace
