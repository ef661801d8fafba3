// Clouds of scanned points, as programs use them.
#include "vorel/VoCloud.h"

#include <cmath>
#include <filesystem>
#include <fstream>

#include "../api/wrappers.h"
#include "vorel/VoMesh.h"
#include "vorel/VoMessage.h"
#include "vorel/VoPolyset.h"
#include "vorel/VoUniverse.h"

using testing::ElementsAre;

namespace {

class CloudWrappers : public Wrappers {
 protected:
    CloudWrappers() {
        VoUniverse::initialize();
        VO_setUniverse(universe);
    }
    static std::vector<float> pointsOf(VoCloud& cloud) {
        std::vector<float> xyz(3 * static_cast<size_t>(cloud.numberOfPoints()));
        EXPECT_EQ(cloud.points(cloud.numberOfPoints(), xyz.data()),
                  xyz.empty() ? kInvalidArgument : kSuccess);
        return xyz;
    }
    static std::vector<double> boxOf(VoCloud& cloud) {
        std::vector<double> box(6);
        EXPECT_EQ(cloud.boundingBox(box[0], box[1], box[2], box[3], box[4], box[5]), kSuccess);
        return box;
    }
};

TEST_F(CloudWrappers, AreFilledOnce) {
    float xyz[] = {0, 0, 0, 2, 2, 2, 9, 9, 9, 4, 2, 0};
    VoCloud cloud;
    ASSERT_EQ(cloud.create(), kSuccess);
    EXPECT_EQ(cloud.create(), kFailure);
    EXPECT_EQ(cloud.addPoints(1, 0, 0, 0, 2, 2, 4, xyz), kInvalidArgument);
    EXPECT_EQ(cloud.addPoints(0, 0, 0, 4, 2, 2, 4, xyz), kSuccess);
    EXPECT_EQ(cloud.addPoints(0, 0, 0, 4, 2, 2, 4, xyz), kFailure);
    EXPECT_THAT(pointsOf(cloud), ElementsAre(0, 0, 0, 2, 2, 2, 4, 2, 0)) << "one was outside";
    EXPECT_THAT(boxOf(cloud), ElementsAre(0, 0, 0, 4, 2, 2));
    float two[7] = {0, 0, 0, 0, 0, 0, -1};
    EXPECT_EQ(cloud.points(2, two), kSuccess);
    EXPECT_THAT(two, ElementsAre(0, 0, 0, 2, 2, 2, -1));

    VoCloud none;
    none.create();
    EXPECT_EQ(none.addPoints(0, 0, 0, 1, 1, 1, 0, xyz), kSuccess);
    EXPECT_EQ(none.addPoints(0, 0, 0, 4, 2, 2, 4, xyz), kFailure);
}

TEST_F(CloudWrappers, AreMovedCutAndJoined) {
    float xyz[] = {0, 0, 0, 2, 2, 2, 4, 2, 0};
    VoCloud cloud;
    cloud.create();
    cloud.addPoints(0, 0, 0, 4, 2, 2, 3, xyz);
    EXPECT_EQ(cloud.setTranslation(12, 1, 1), kSuccess);  // the middle goes there
    double x = 0, y = 0, z = 0;
    cloud.translation(x, y, z);
    EXPECT_THAT((std::vector{x, y, z}), ElementsAre(10, 0, 0)) << "how far it went";
    EXPECT_THAT(boxOf(cloud), ElementsAre(10, 0, 0, 14, 2, 2));
    EXPECT_EQ(cloud.setScale(NAN, 1, 1), kInvalidArgument);

    VoCloud* others = nullptr;
    EXPECT_EQ(cloud.subset(VoCloud::kBoth, &others, 10, 0, 0, 10, 2, 2), kInvalidArgument);
    EXPECT_EQ(cloud.subset(VoCloud::kBoth, &others, 10, 0, 0, 13, 2, 2), kSuccess);
    const std::unique_ptr<VoCloud> rest(others);
    ASSERT_TRUE(rest);
    EXPECT_EQ(cloud.numberOfPoints(), 2);
    EXPECT_THAT(pointsOf(*rest), ElementsAre(14, 2, 0));
    EXPECT_EQ(VoUniverse::numberOfClouds(), 2);
    EXPECT_EQ(rest->nextCloudD(rest.get()), kFailure);

    EXPECT_EQ(cloud.merge(&cloud), kInvalidArgument);
    EXPECT_EQ(cloud.merge(rest.get()), kSuccess);
    EXPECT_FALSE(VoIsValid(rest.get()));
    EXPECT_EQ(cloud.numberOfPoints(), 3);
    EXPECT_EQ(VoUniverse::numberOfClouds(), 1);

    cloud.pick();
    EXPECT_TRUE(cloud.isPicked());
    cloud.setVisibility(0);
    EXPECT_FALSE(cloud.isPicked() || cloud.visible());
    VoPolyset* polyset = nullptr;
    EXPECT_EQ(cloud.tesselate(1, 1, polyset), kFailure);
}

VoObject* heardOf = nullptr;

TEST_F(CloudWrappers, GoWithTheirCloudsHoweverTheyWereGot) {
    const auto keep = +[](int, VoCloud* cloud) {
        EXPECT_FALSE(cloud->nextCloud()) << "it is in no list any more";
        EXPECT_EQ(cloud->deleteObject(), kSuccess);  // which is happening already
        heardOf = cloud->copyWrapper();
    };
    ASSERT_EQ(VoMessage::addMessageHandler(kCloudDeletedMessage, reinterpret_cast<void*>(keep)), kSuccess);
    VoCloud cloud;
    cloud.create();
    cloud.deleteObject();
    VoMessage::removeMessageHandler(kCloudDeletedMessage, reinterpret_cast<void*>(keep));
    const std::unique_ptr<VoObject> copy(heardOf);
    ASSERT_TRUE(copy);
    EXPECT_FALSE(VoIsValid(copy.get()) || VoIsValid(&cloud));
}

TEST_F(CloudWrappers, FromFilesBecomeMeshes) {
    const std::string path = testing::TempDir() + "sphere.txt";
    {
        std::ofstream text(path);
        for (int i = 0; i < 20'000; ++i) {  // evenly, along a spiral
            const double z = 1 - (i + 0.5) / 10'000, r = std::sqrt(1 - z * z), turn = 2.399963 * i;
            text << 5 * r * std::cos(turn) << ' ' << 5 * r * std::sin(turn) << ' ' << 5 * z << '\n';
        }
    }
    EXPECT_EQ(VoUniverse::importCloudFile(path.c_str(), 0), kInvalidArgument);
    EXPECT_EQ(VoUniverse::importCloudFile("/no/such/file", 1), kFailure);
    ASSERT_EQ(VoUniverse::importCloudFile(path.c_str(), 2), kSuccess);
    std::filesystem::remove(path);
    const std::unique_ptr<VoCloud> cloud(VoUniverse::firstCloud());
    ASSERT_TRUE(cloud);
    EXPECT_EQ(cloud->numberOfPoints(), 10'000);
    VoMesh* made = nullptr;
    EXPECT_EQ(cloud->tessellate(0, 9, 0, 0, made), kInvalidArgument);
    ASSERT_EQ(cloud->tessellate(0, 0, 0, 0, made), kSuccess);
    const std::unique_ptr<VoMesh> mesh(made);
    EXPECT_GT(mesh->numberOfTriangles(), 1000);
    EXPECT_EQ(cloud->subset(VoCloud::kOutside, nullptr, -9, -9, -9, 9, 9, 9), kSuccess);
    EXPECT_EQ(cloud->tessellate(0, 0, 0, 0, made), kFailure) << "nothing is left";
    float xyz[] = {0, 0, 0};
    EXPECT_EQ(cloud->addPoints(0, 0, 0, 1, 1, 1, 1, xyz), kFailure) << "it had its points";
}

}  // namespace
