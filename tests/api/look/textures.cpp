// Textures as programs reach them.
#include <cstdio>

#include "../../answered.h"
#include "../look.h"
#include "base/os/files.h"
#include "shading/asks.h"
#include "vorel/VoEnvironment.h"
#include "vorel/VoIterator.h"
#include "vorel/VoPixFile.h"
#include "vorel/VoRampFieldItem.h"
#include "vorel/VoTM.h"
#include "vorel/VoTextureExt.h"
#include "vorel/VoTextureNode.h"

namespace {

TEST_F(Looks, ATextureTakesThePlaceOfTheOneBefore) {
    const auto shader = made();
    const auto old = added(*shader, "color", "Checker");
    EXPECT_STREQ(old->textureType(), "Checker");
    EXPECT_STREQ(old->fieldType(), "color");
    EXPECT_TRUE(old->isParametric());
    for (const auto& [field, kind] :
         {std::pair("colour", "file"), std::pair("color", "File"), std::pair("gloss", "file"),
          std::pair<const char*, const char*>(nullptr, "file")})
        EXPECT_EQ(shader->addTexture(field, kind, nullptr), kInvalidArgument);
    EXPECT_TRUE(VoIsValid(old.get())) << "nothing has changed";
    const auto texture = added(*shader, "color", "file");
    EXPECT_FALSE(VoIsValid(old.get()));
    EXPECT_EQ(shader->removeTexture("bump"), kFailure);
    EXPECT_EQ(shader->removeTexture("color"), kSuccess);
    EXPECT_FALSE(VoIsValid(texture.get()) || shader->firstTexture());

    const std::unique_ptr<VoList> fields(shader->mappedFields());
    std::string names;
    for (auto* item = static_cast<VoMappedFieldItem*>(fields->first()); item; item = item->nextField()) {
        names += std::string(item->field()) + " ";
        added(*shader, item->field(), "Noise");
    }
    EXPECT_TRUE(names.find("color incandescence transparency bump") != std::string::npos) << names;
}

TEST_F(Looks, TurntablesGetTheirPictures) {
    const auto shader = made();
    const auto volume = added(*shader, "color", "Volume");
    ASSERT_TRUE(volume);
    const std::unique_ptr<VoTexture> image(volume->firstTexture());
    ASSERT_TRUE(image);
    EXPECT_STREQ(image->textureType(), "file");
    EXPECT_STREQ(image->fieldType(), "pix_sequence");
    VoTexture* other = nullptr;
    EXPECT_EQ(volume->addTexture("pix_sequence", "Noise", &other), kSuccess);
    EXPECT_FALSE(VoIsValid(image.get()));
    delete other;
    const std::string path = testing::TempDir() + "turntable";
    EXPECT_EQ(VoUniverse::store(path.c_str()), kSuccess);
    VoUniverse::deleteAll();
    EXPECT_EQ(VoUniverse::retrieve(path.c_str()), kSuccess);
    std::remove(path.c_str());
}

/// Each takes a few levels of packets, and those end somewhere.
TEST_F(Looks, TexturesStandOnEachOtherAsDeepAsFilesHoldThem) {
    const auto shader = made();
    auto last = added(*shader, "color", "file");
    int depth = 1;
    for (VoTexture* next = nullptr;
         depth < 1000 && last->addTexture("color_remap", "file", &next) == kSuccess; ++depth)
        last.reset(next);
    EXPECT_GT(depth, 20);
    EXPECT_LT(depth, 100);
    const std::string path = testing::TempDir() + "deep_textures";
    EXPECT_EQ(VoUniverse::store(path.c_str()), kSuccess);
    std::remove(path.c_str());
}

struct DeleteAll final : VoIterator {
    int func(VoObject* object) override {
        ++count;
        EXPECT_TRUE(VoIsValid(object));
        return next && next->deleteObject() == kSuccess ? 0 : 5;
    }
    int count = 0;
    VoTexture* next = nullptr;
};

TEST_F(Looks, TexturesAreWalkedAtTheirOwner) {
    const auto shader = made();
    const auto a = added(*shader, "color", "Stencil"), b = added(*shader, "bump", "Noise");
    const auto own = added(*a, "image_file", "file"), mask = added(*a, "mask_file", "file");
    const auto deep = added(*own, "color_remap", "Ramp");
    EXPECT_TRUE(VoAreEqual(std::unique_ptr<VoTexture>(shader->firstTexture()).get(), a.get()));
    EXPECT_TRUE(VoAreEqual(std::unique_ptr<VoTexture>(a->nextTexture(own.get())).get(), mask.get()));
    EXPECT_FALSE(a->nextTexture(b.get()));
    expectError(51002, a->nextTextureD(b.get()));
    expectError(51003, a->nextTextureD(mask.get()));
    expectError(51000, a->nextTextureD(nullptr));
    const std::unique_ptr<VoTexture> moved(static_cast<VoTexture*>(a->copyWrapper()));
    EXPECT_EQ(shader->nextTextureD(moved.get()), kSuccess);
    EXPECT_TRUE(VoAreEqual(moved.get(), b.get()));
    EXPECT_EQ(shader->nextTextureD(moved.get()), kFailure);

    for (const auto* each : {&a, &b, &own})
        EXPECT_TRUE(
            VoAreEqual(std::unique_ptr<VoShader>(VoTextureExt::getShader(each->get())).get(), shader.get()));
    EXPECT_FALSE(VoTextureExt::getShader(deep.get()));

    DeleteAll deletes;
    deletes.next = b.get();
    int result = -1;
    EXPECT_EQ(shader->applyIteratorToTextures(&deletes, result), kSuccess);
    EXPECT_TRUE(deletes.count == 1 && result == 0) << "the second was gone by then";
    EXPECT_EQ(a->deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(own.get()) || VoIsValid(deep.get()));
}

TEST_F(Looks, ObjectsHaveImagesOfTheirOwn) {
    const auto shader = made();
    const auto file = added(*shader, "color", "file"), noise = added(*shader, "bump", "Noise");
    expectError(51007, noise->setFilename("a.png"));
    expectError(51018, noise->addPerObjectPixEntry("door", "a.png"));
    expectError(51025, file->removePerObjectPixEntry("door"));
    EXPECT_EQ(file->setFilename("all.png"), kSuccess);
    EXPECT_EQ(file->addPerObjectPixEntry("door", "a.png"), kSuccess);
    EXPECT_EQ(file->addPerObjectPixEntry("roof", "b.png"), kSuccess);
    EXPECT_EQ(file->addPerObjectPixEntry("door", "c.png"), kSuccess);
    EXPECT_STREQ(file->firstPerObjectPixEntry(), "door");
    EXPECT_STREQ(file->nextPerObjectPixEntry("door"), "roof");
    EXPECT_FALSE(file->nextPerObjectPixEntry("roof"));
    EXPECT_STREQ(file->getPerObjectPixFilename("door"), "c.png");
    EXPECT_STREQ(file->getPerObjectPixFilename("wheel"), "all.png");
    expectError(51014, file->setPerObjectPixFilename("wheel", "d.png"));
    const std::unique_ptr<VoShader> copy(shader->copyObject());
    const std::unique_ptr<VoTexture> copied(copy->firstTexture());
    EXPECT_STREQ(copied->getPerObjectPixFilename("roof"), "b.png");
    EXPECT_STREQ(file->nextPerObjectPixEntry("door"), "roof") << "the copy leaves it as it is";
    EXPECT_EQ(file->removePerObjectPixEntry("wheel"), kSuccess);
    EXPECT_EQ(file->removePerObjectPixEntry("door"), kSuccess);
    EXPECT_STREQ(file->getPerObjectPixFilename("door"), "all.png");
    EXPECT_EQ(file->setFilename(nullptr), kSuccess);
    EXPECT_FALSE(file->filename());
}

TEST_F(Looks, CopiesShowTheImageOfTheirOriginal) {
    Sphere door;
    const auto shader = made();
    const auto file = added(*shader, "color", "file"), deep = added(*file, "color_remap", "file");
    ASSERT_EQ(door.surface.assignShader(shader.get()), kSuccess);
    VoGroupNode car;
    ASSERT_EQ(car.create(), kSuccess);
    car.addChildNode(&door.node);
    for (VoTexture* texture : {file.get(), deep.get()}) {
        texture->setFilename("all.png");
        texture->addPerObjectPixEntry(door.node.name(), "door.png");
    }
    const Node copy(car.copyObject());
    const Node inside(copy->asGroupNodePtr()->childNode());
    ASSERT_STRNE(inside->name(), door.node.name());
    EXPECT_STREQ(file->getPerObjectPixFilename(inside->name()), "door.png");
    EXPECT_STREQ(deep->getPerObjectPixFilename(inside->name()), "door.png");
    EXPECT_STREQ(file->getPerObjectPixFilename(copy->name()), "all.png");
}

TEST_F(Looks, KindsTellWhatTheyHave) {
    const auto shader = made();
    for (const char* kind : {"Leather", "Granite", "Mount", "Directional", "Projection", "file"})
        EXPECT_STREQ(added(*shader, "color", kind)->textureType(), kind) << "programs make others like it";
    const auto ramp = added(*shader, "color", "Ramp"), cube = added(*shader, "reflection", "Cube");
    const std::unique_ptr<VoList> colours(VoTextureExt::rampFields(ramp.get()));
    auto* second = static_cast<VoRampFieldItem*>(colours->first())->nextItem();
    float position = 0, red = 0, green = 0, blue = 0, alpha = 0;
    second->positionValue(position);
    second->rgbaValue(red, green, blue, alpha);
    EXPECT_TRUE(position == 0.5F && red == 255 && green == 0 && alpha == 1);

    std::unique_ptr<VoTexture> side(cube->firstTexture());
    ASSERT_STREQ(side->fieldType(), "right");
    side->setFilename("right.png");
    const char* images[6] = {"", "", "", "", "", ""};
    auto& [left, right, top, bottom, front, back] = images;
    EXPECT_EQ(VoTextureExt::cubePixFileParameters(cube.get(), left, right, top, bottom, front, back),
              kSuccess);
    EXPECT_STREQ(right, "right.png");
    EXPECT_FALSE(left || top || bottom || front || back);
    EXPECT_EQ(VoTextureExt::cubePixFileParameters(cube.get(), left, right, top, bottom, front, back),
              kInvalidArgument);
    EXPECT_EQ(ramp->parameterize(nullptr, 0, true, false), kInvalidArgument);
    EXPECT_EQ(ramp->parameterize(nullptr, 0, false, false), kSuccess);

    const std::unique_ptr<VoTextureNode> node(cube->textureNode());
    ASSERT_TRUE(node);
    EXPECT_FALSE(ramp->textureNode());
    EXPECT_TRUE(VoAreEqual(std::unique_ptr<VoTexture>(node->texture()).get(), cube.get()));
    node->setTranslation(1, 2, 3);
    VoTM place = VoTM::identity();
    EXPECT_TRUE(std::unique_ptr<VoTexture>(node->texture(place)));
    EXPECT_EQ(place[3][1], 2);
    EXPECT_EQ(node->deleteObject(), kSuccess);
    EXPECT_FALSE(VoIsValid(node.get()) || VoIsValid(cube.get()));
}

TEST_F(Looks, TurntablesHaveImages) {
    const auto shader = made();
    const auto turntable = added(*shader, "reflection", "Volume");
    std::unique_ptr<VoTexture> image(turntable->firstTexture());
    ASSERT_TRUE(image);
    EXPECT_STREQ(image->fieldType(), "pix_sequence");
    EXPECT_EQ(image->setFilename("car.png"), kSuccess);
    VoTexture* other = nullptr;
    ASSERT_EQ(turntable->addTexture("pix_sequence", "file", &other), kSuccess);
    EXPECT_FALSE(VoIsValid(image.get()));
    EXPECT_EQ(std::unique_ptr<VoTexture>(other)->setFilename("cart.png"), kSuccess);
}

// ---- What a renderer shows

TEST_F(Looks, SurroundingsBecomeAnImageTheRightWayUp) {
    const auto shader = made();
    const std::string path = qxOS::CreateTemporaryFileName();
    const auto convert = [&] {
        return std::unique_ptr<VoShader>(
            shader->convertEnvironmentToFileTexture(2, path.c_str(), VoPixFile::kPng, false));
    };
    added(*shader, "color", "Checker");
    added(*shader, "reflection", "Sky");
    const Answered picture(shadingAsks.pictureAround, [](AR_TextureInfo*, int, uint32_t* pixels) {
        const uint32_t lowestFirst[] = {0x010203ff, 0x040506ff, 0x070809ff, 0x0a0b0cff};
        std::copy_n(lowestFirst, 4, pixels);
        return true;
    });
    const auto converted = convert();
    ASSERT_TRUE(converted);
    EXPECT_STREQ(std::unique_ptr<VoTexture>(converted->firstTexture())->filename(), path.c_str());
    VoPixFile file;
    ASSERT_EQ(file.openForRead(path.c_str()), kSuccess);
    VoPixel row[2];
    EXPECT_EQ(file.read(row), 1);
    EXPECT_TRUE(row[0].red == 7 && row[0].green == 8 && row[0].blue == 9 && row[0].alpha == 255);
    EXPECT_EQ(file.read(row), 1);
    EXPECT_TRUE(row[1].red == 4 && row[1].green == 5 && row[1].blue == 6);
    std::remove(path.c_str());
}

/// Of the same size, and within the same second.
TEST_F(Looks, ImagesThatProgramsWriteAgainAreSeenAtOnce) {
    const auto shader = made();
    const auto texture = added(*shader, "color", "file");
    const std::string path = qxOS::CreateTemporaryFileName();
    texture->setFilename(path.c_str());
    for (const unsigned char red : {10, 20, 30}) {
        VoPixFile file;
        ASSERT_EQ(file.openForWrite(path.c_str(), 1, 1, 4, VoPixFile::kPng), kSuccess);
        const VoPixel pixel{red, 0, 0, 255};
        file.write(&pixel);
        ASSERT_EQ(file.close(), kSuccess);
        double r = 0, g = 0, b = 0, a = 0;
        EXPECT_EQ(texture->eval(0.5, 0.5, 0, 0, 0, 0, 0, 1, 0, 0, &r, &g, &b, &a, true, 0, 0, nullptr),
                  kSuccess);
        EXPECT_EQ(r, red);
    }
    std::remove(path.c_str());
}

TEST_F(Looks, SolidTexturesAreBakedInACopy) {
    const auto shader = made("stone");
    const Sphere sphere;
    auto* node = const_cast<VoSurfaceNode*>(&sphere.node);
    const auto bake = [&](int resolution) {
        return std::unique_ptr<VoShader>(shader->convertSolidToFileTexture(node, resolution, true, "stone"));
    };
    const Answered baker(shadingAsks.bakeSolidTextures,
                         [](AR_ShaderInfo*, Dag_node*, int, bool, const char*) { return true; });
    added(*shader, "color", "Checker");
    EXPECT_FALSE(bake(64)) << "nothing fills space";
    added(*shader, "color", "sMarble");
    EXPECT_FALSE(bake(7) || bake(1025));
    EXPECT_TRUE(bake(8) && bake(1024));
}

}  // namespace
