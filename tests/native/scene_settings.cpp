// What a scene has beside its objects: where it is cut, and how its windows are shaded.
#include "base/report.h"
#include "construction/points/section_planes.h"
#include "display/views/bookmarks.h"
#include "display/views/hardware_shading.h"
#include "fixture.h"
#include "universe/universe.h"

namespace {

using SceneSettings = SceneFiles;

TEST_F(SceneSettings, ComeBackFromAFile) {
    XSectionData& group = MO_section_groups()->all.emplace_back("doors");
    group.axes[1] = {true, 100, false, -500, 500};
    group.arbitrary = {{{1, 2, 3}, qxLinear::Normal(1, 1, 0)}, {{4, 5, 6}, qxLinear::Normal(0, 0, 1)}};
    group.radial = {{{7, 8, 9}, qxLinear::Normal(1, 0, 0)}};
    group.radialOn = group.switches[2] = true;
    group.mode = 7;
    MO_section_groups()->all.emplace_back("empty");
    VO_Universe* unshaded = storeAndRead();
    ASSERT_TRUE(unshaded);
    EXPECT_TRUE(unshaded->hardwareShading) << "the usual options take the place of others too";
    VO_freeUniverse(&unshaded, false);
    HardwareShadeOptions& shading = *VO_getHardwareShadeOptions();
    shading.modes[3] = 55;
    shading.switches[4] = true;

    VO_Universe* read = storeAndRead();
    ASSERT_TRUE(read && read->hardwareShading);
    EXPECT_EQ(qx::printFields(*read->hardwareShading), qx::printFields(shading));
    const std::vector<XSectionData> written = MO_section_groups()->all;
    VO_setUniverse(read);
    EXPECT_TRUE(MO_section_groups()->all == written);
    VO_setUniverse(scene);
    VO_freeUniverse(&read, false);
}

TEST_F(SceneSettings, HaveViewBookmarks) {
    const auto group = VB_create_group("doors");
    group->mask = ViewBookMarkGroup::View;
    VB_create_bookmark("loose");
    const auto bookmark = VB_create_bookmark("open");
    ASSERT_TRUE(VB_assign_group_by_name(bookmark.get(), "doors"));
    bookmark->eye = {1, 2, 3};
    bookmark->categories.invisible = {"glass"};
    bookmark->nodes.visible = {{1, 2, 3, 4}, {5, 6, 7, 8}};
    bookmark->fileLayers.visible = {{{"file", {9, 8, 7, 6}}, 5}};
    bookmark->shaderChoices = {{{4, 3, 2, 1}, "red"}};
    const uint32_t pixels[] = {1, 2, 3, 4, 5, 6};
    VB_set_thumbnail(*bookmark, pixels, 3, 2);
    bookmark->diagnosticShading.evaluationType = 61;
    bookmark->diagnosticShading.text = "stripes";
    bookmark->hardwareShading = std::make_unique<HardwareShadeOptions>();
    bookmark->hardwareShading->fraction = 0.7;

    VO_Universe* read = storeAndRead();
    ASSERT_TRUE(read && read->bookmarks.size() == 2 && read->bookmarkGroups.size() == 1);
    const ViewBookMark& same = *read->bookmarks[1];
    EXPECT_EQ(same.name, "open");
    EXPECT_EQ(same.eye, bookmark->eye);
    EXPECT_EQ(same.categories.invisible, bookmark->categories.invisible);
    EXPECT_EQ(same.nodes.visible, bookmark->nodes.visible);
    EXPECT_EQ(same.fileLayers.visible, bookmark->fileLayers.visible);
    EXPECT_EQ(same.shaderChoices, bookmark->shaderChoices);
    EXPECT_EQ(same.uuid, bookmark->uuid);
    EXPECT_EQ(same.thumbnail.width, 3u);
    EXPECT_EQ(same.thumbnail.pixels, bookmark->thumbnail.pixels);
    EXPECT_EQ(qx::printFields(same.diagnosticShading), qx::printFields(bookmark->diagnosticShading));
    EXPECT_TRUE(same.hardwareShading && same.hardwareShading->fraction == 0.7);
    EXPECT_FALSE(read->bookmarks[0]->hardwareShading);
    EXPECT_EQ(same.group.lock(), read->bookmarkGroups[0]);
    EXPECT_FALSE(read->bookmarks[0]->group.lock());
    EXPECT_EQ(read->bookmarkGroups[0]->mask, group->mask);
    VO_freeUniverse(&read, false);
}

TEST_F(SceneSettings, OfShadingAreRepairedAloud) {
    const struct {
        int mode;  ///< the fourth
        double size, fraction;
        const char* told;
    } kCases[] = {{54, 10, 0.5, ""},
                  {54, 0, 0.5, "ERROR: 1 invalid parameter found in hardware shade options\n"},
                  {58, 10, 1.5, "ERROR: 2 invalid parameters found in hardware shade options\n"},
                  {-1, NAN, NAN, "ERROR: 3 invalid parameters found in hardware shade options\n"}};
    for (const auto& each : kCases) {
        HardwareShadeOptions options;
        options.modes[3] = each.mode, options.sizes[1] = each.size, options.fraction = each.fraction;
        const qx::ReportCapture told;
        options.validate();
        EXPECT_EQ(told.text(), each.told);
        EXPECT_EQ(options.sizes[1], 10);
        EXPECT_EQ(options.modes[3], *each.told && each.mode != 54 ? 52 : 54);
        EXPECT_EQ(options.validate(), 0);
    }
}

}  // namespace
