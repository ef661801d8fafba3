// What the renderer makes of the user's options.
#include "render/globals.h"

#include <gtest/gtest.h>

namespace {

TEST(RenderGlobals, FollowTheUsersOptions) {
    const AR_OtherRenderOptions standard(true);
    Render_opt.resolutionX = 640, Render_opt.resolutionY = 480;
    Render_opt.fieldsMode = AR_RenderFields::Second;
    Render_opt.textures = false;
    Render_opt.quality = 2;
    Render_opt.qualities[2].maxReflections = 7;
    // Taken before the options are set, so the checks below also show that the same object is
    // filled again each time.
    const AR_RenderGlobals& globals = AR_render_globals();

    Ir_set_render_options();
    // Changed after the globals were filled, to show that they hold a copy.
    Render_opt.resolutionX = 10;
    EXPECT_EQ(globals.lastX, 639);
    EXPECT_EQ(globals.lastY, 479);
    EXPECT_EQ(globals.options.resolutionX, 640) << "as it was when the render began";
    EXPECT_TRUE(!globals.firstField && globals.secondField && !globals.evaluatesTextures);
    EXPECT_EQ(globals.quality.maxReflections, 7);

    // With true, quality 1 is used in place of the chosen 2, and textures are evaluated although
    // the option is off.
    Ir_set_render_options(true);
    EXPECT_EQ(globals.quality.maxReflections, Render_opt.qualities[1].maxReflections);
    EXPECT_TRUE(globals.evaluatesTextures);
}

}  // namespace
