// Image planes: where they lie in windows, what is seen of them, and what becomes of them in files.
#include "images/image_planes.h"

#include "../native/fixture.h"
#include "animation/channels.h"
#include "animation/frame_sequences.h"
#include "display/canvases/canvas.h"
#include "display/canvases/picture_files.h"
#include "display/entities/planes.h"
#include "display/entities/shown.h"
#include "display/pick_by_name.h"
#include "display/views/camera_view.h"
#include "display/views/drawable.h"
#include "display/views/views.h"
#include "files/native/retrieve.h"
#include "files/scenes/merge.h"
#include "images/frames.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "scene/viewing/aim.h"
#include "scene/viewing/cameras.h"
#include "system/pictures.h"

namespace {

using qxLinear::Point;

constexpr PaintPixel kBlue{0, 0, 255, 255}, kRed{200, 0, 0, 255};

TEST(Frames, AreReadFromNames) {
    const struct {
        const char* name;
        int frame;  // -1: none
        // The same name with frame 100 put in. The number keeps at least its old length, so 0012
        // becomes 0100, while 7 grows to 100. Eleven nines are too many for an int and give no
        // frame, yet they are still replaced, by as many digits.
        const char* hundredth;
    } cases[] = {{"sky.0012", 12, "sky.0100"},
                 {"sky.0012.tif", 12, "sky.0100.tif"},
                 {"scan.7.Z", 7, "scan.100.Z"},
                 {"sky.00001", 1, "sky.00100"},
                 {"dir.5/photo", -1, "dir.5/photo"},
                 {"my.photo.Z", -1, "my.photo.Z"},
                 {"tree.2nd.png", -1, "tree.2nd.png"},
                 {".5", -1, ".5"},
                 {"a/.5", -1, "a/.5"},
                 {"x.99999999999", -1, "x.00000000100"},
                 {"", -1, ""}};
    for (const auto& [name, frame, hundredth] : cases) {
        EXPECT_EQ(IMG_frame(name).value_or(-1), frame) << name;
        EXPECT_EQ(IMG_with_frame(name, 100), hundredth);
    }
}

class ImagePlanes : public SceneFiles {
 protected:
    ImagePlanes() {
        VO_assignWindowUniverse(scene);
        WIN_create_standard_layers(scene);
    }
    // Runs before the base class's destructor, so the windows have let go of the scene by then.
    ~ImagePlanes() override { VO_assignWindowUniverse(nullptr); }

    VO_Window* open(int kind) const {
        return WIN_create(WIN_find_layer(scene, WIN_MAIN_LAYER), kind, 0, 0, 400, 200);
    }
    /// Red, with a blue pixel in its upper left corner.
    std::string save(const std::string& name, int width = 100, int height = 50) const {
        PaintPicture picture(width, height, kRed);
        // Rows count from the bottom, so the upper left pixel of the usual 100 by 50 picture is
        // (0, 49).
        picture.setPixel(0, height - 1, kBlue);
        const std::string file = folder + "/" + name;
        EXPECT_TRUE(saveWhole(file, SID_encode_picture(picture, ImageFormat::Png)));
        return file;
    }
};

TEST_F(ImagePlanes, LieInViewsAndFollowWindows) {
    VO_Window* const top = open(4);
    VW_Image& plane = *IMG_create(top->camera, top, save("paper.png"));
    EXPECT_EQ(plane.name, "paperpng");
    // The picture is twice as wide as it is high, like the window, so fitting it fills the window
    // exactly.
    const IMG_Rectangle fitted = IMG_in_window(plane, top);
    EXPECT_NEAR(fitted.height, 200, 1e-9);
    EXPECT_NEAR(fitted.width, 400, 1e-9);
    EXPECT_NEAR(fitted.x, 0, 1e-9);

    // The plane starts 100 left of the window and is 200 wide, so only its right half is drawn, in
    // window pixels 0 to 100. Its 100 picture columns cover 200 window pixels, so that half begins
    // at column 50. Upwards it fits, so all 50 rows are drawn.
    ASSERT_TRUE(IMG_put_in_window(plane, top, {-100, 50, 200, 100}));
    const auto [window, source] = IMG_drawn(plane, top);
    EXPECT_NEAR(window.x, 0, 1e-9);
    EXPECT_NEAR(window.width, 100, 1e-9);
    EXPECT_NEAR(source.x, 50, 1e-9);
    EXPECT_NEAR(source.width, 50, 1e-9);
    EXPECT_NEAR(source.height, 50, 1e-9);
    const IMG_Rectangle before = plane.place;
    // Scaled about its own lower left corner, the plane keeps its x at -100 while its height goes
    // from 100 to 300.
    ASSERT_TRUE(IMG_scale(plane, before.x, before.y, 2, 3));
    EXPECT_NEAR(IMG_in_window(plane, top).x, -100, 1e-9);
    EXPECT_NEAR(IMG_in_window(plane, top).height, 300, 1e-9);
    for (const double size : {0.0, -5.0, std::nan("")}) {
        EXPECT_FALSE(IMG_put_in_window(plane, top, {0, 0, size, 10}));
        EXPECT_FALSE(IMG_scale(plane, 0, 0, size, 1));
    }
    ASSERT_TRUE(IMG_put_in_window(plane, top, {500, 0, 10, 10}));
    EXPECT_EQ(IMG_drawn(plane, top).window.width, 0);
}

TEST_F(ImagePlanes, ShowWhatIsLeftOfTheirPictures) {
    VO_Window* const top = open(4);
    VW_Image& plane = *IMG_create(top->camera, top, save("a.png"));
    EXPECT_EQ(IMG_shown(plane).pixel(0, 49), kBlue) << "upright";
    plane.cut = IMG_Cut::Key;
    plane.gain[0] = 0.5;
    plane.offset[1] = 0.2F;
    PaintPicture seen = IMG_shown(plane);
    EXPECT_EQ(seen.pixel(0, 49), PaintPixel());
    // Red is halved from 200 to 100, and green gets 0.2 of 255, which is 51. Blue has neither gain
    // nor offset here, so it stays 0.
    EXPECT_EQ(seen.pixel(1, 49), (PaintPixel{100, 51, 0, 255}));
    plane.showsKey = true;
    EXPECT_EQ(IMG_shown(plane).pixel(1, 49), PaintPixel());
    plane.cut = IMG_Cut::None;
    // Keeps the 20 leftmost columns of the top ten rows, from row 40 on, so the blue pixel moves
    // from row 49 to row 9.
    plane.crop = {0, 40, 20, 10};
    seen = IMG_shown(plane);
    EXPECT_EQ(seen.width(), 20);
    EXPECT_EQ(seen.pixel(0, 9)[2], 255);

    // Black on the left and white on the right. Stretched over the 100 columns of the picture, it
    // hides columns 0 to 49 and shows 50 to 99.
    PaintPicture half(2, 1, PaintPixel{255, 255, 255, 255});
    half.setPixel(0, 0, PaintPixel{0, 0, 0, 255});
    plane.crop = {};
    plane.cut = IMG_Cut::Mask;
    plane.mask.file = folder + "/mask.png";
    ASSERT_TRUE(saveWhole(plane.mask.file, SID_encode_picture(half, ImageFormat::Png)));
    seen = IMG_shown(plane);
    EXPECT_EQ(seen.pixel(49, 3)[3], 0);
    EXPECT_EQ(seen.pixel(50, 3)[3], 255);

    EXPECT_FALSE(IMG_set_file(plane, folder + "/nothing.png"));
    EXPECT_TRUE(IMG_shown(plane).isEmpty());
    // Painting gives the plane a picture in memory. Saving writes it to picture.file, and from
    // then on the file is what is shown, so a second save has nothing to write.
    IMG_paint(plane, PaintPicture(3, 3, kBlue));
    plane.picture.file = folder + "/new.png";
    plane.cut = IMG_Cut::None;
    EXPECT_TRUE(IMG_save(plane, ImageFormat::Png));
    EXPECT_EQ(IMG_shown(plane).width(), 3) << "from its file by now";
    EXPECT_FALSE(IMG_save(plane, ImageFormat::Png)) << "nothing was painted";
}

TEST_F(ImagePlanes, GoWithTheirCameras) {
    VO_Window *const top = open(4), *const front = open(WIN_FRONT);
    VW_Image* const back = IMG_create(top->camera, top, save("a.png"));
    VW_Image* const near = IMG_create(top->camera, top, "");
    VW_Image* const other = IMG_create(front->camera, front, save("a.png"));
    EXPECT_NE(back->name, other->name);
    // Planes are listed by rising depth: near comes after back at 2 and before it at -2, since the
    // depth of back lies in between.
    near->depth = 2;
    EXPECT_EQ(IMG_of_camera(top->camera), (std::vector{back, near}));
    near->depth = -2;
    EXPECT_EQ(IMG_of_camera(top->camera), (std::vector{near, back}));
    AR_camera_info* const camera = top->camera;
    // A copy, because the plane goes away with its camera and takes its name along.
    const std::string name = near->name;
    DAG_delete_camera(camera);
    EXPECT_TRUE(IMG_of_camera(camera).empty());
    EXPECT_FALSE(VO_lookupShaderName(name.c_str()));
    EXPECT_EQ(IMG_of_camera(front->camera), std::vector{other});
    // Without perspective a camera shows itself by its eye, while there is something in its view.
    EXPECT_TRUE(DI_is_node_drawable(front->camera->eyeNode));
    EXPECT_FALSE(DI_is_node_drawable(front->camera->viewNode));
    IMG_delete(other);
    EXPECT_FALSE(DI_is_node_drawable(front->camera->eyeNode));
    EXPECT_TRUE(scene->imagePlanes->all.empty());
    EXPECT_FALSE(IMG_create(nullptr, front, "a"));
}

TEST_F(ImagePlanes, ArePickedByNameWhereNoNodeIs) {
    VO_Window *const top = open(4), *const front = open(WIN_PERSP);
    VW_Image* const sketch = IMG_create(top->camera, top, save("sketch1.png"));
    VW_Image* const photo = IMG_create(front->camera, front, save("sketch2.png"));
    const auto picked = [] {
        std::vector<void*> planes;
        for (const Pick_item* item = PK_active_list(); item; item = item->next)
            if (item->kind() == ITEM_IMAGE_PLANE) planes.push_back(item->object());
        return planes;
    };
    ASSERT_TRUE(PK_pick_by_name("sketch*"));
    EXPECT_EQ(picked(), (std::vector<void*>{sketch, photo}));
    // Picking by name toggles: sketch was picked already, so it drops out and photo stays.
    EXPECT_TRUE(PK_pick_by_name("sketch1*"));
    EXPECT_EQ(picked(), std::vector<void*>{photo});
    IMG_delete(photo);
    EXPECT_FALSE(PK_active_list());
    // Now a node matches the pattern, so planes with such names are no longer picked.
    DAG_insert_beside(VO_getWorld(), DAG_new_node("sketch of a node"));
    ASSERT_TRUE(PK_pick_by_name("sketch*"));
    EXPECT_TRUE(picked().empty());
    PK_clear_picks();
}

TEST_F(ImagePlanes, CanBeAnimatedInAllFields) {
    VO_Window* const top = open(4);
    VW_Image& plane = *IMG_create(top->camera, top, save("a.png"));
    const AI_Item item{ITEM_IMAGE_PLANE, &plane};
    // AI_write puts what the plane kept back into value, which is why the reading is compared with
    // value.value and not with wanted.
    const auto write = [&](int32_t field, double wanted) {
        AI_Value value{item, field, wanted};
        AI_write(item, {&value, 1});
        double read = -1;
        EXPECT_TRUE(AI_read(item, field, read));
        EXPECT_EQ(read, value.value) << field;
        return read;
    };
    // The rows work on one plane, in order. A value that a field can't take leaves what an earlier
    // row wrote: 0 after 0.5 in field 11, 0.4 after 200 in field 7, not-a-number after 2 in field
    // 12. Others are fitted: 10.7 becomes 10, 3 becomes 1 and 0.2 becomes 0.
    const struct {
        int32_t field;
        double wanted, kept;
    } cases[] = {
        {9, 0.25, 0.25}, {10, -0.5, -0.5}, {11, 0.5, 0.5},   {11, 0, 0.5},          {12, 2, 2},
        {5, -20, -20},   {6, 10.7, 10},    {7, 200, 200},    {7, 0.4, 200},         {8, 20, 20},
        {15, 3, 1},      {16, 0.2, 0},     {30, 0.75, 0.75}, {12, std::nan(""), 2},
    };
    for (const auto& [field, wanted, kept] : cases) EXPECT_NEAR(write(field, wanted), kept, 1e-12) << field;
    // Fields 9 to 12 count in widths and heights of the window: 0.25 * 400 = 100, -0.5 * 200 =
    // -100, 0.5 * 400 = 200 and 2 * 200 = 400.
    const IMG_Rectangle there = IMG_in_window(plane, top);
    EXPECT_NEAR(there.x, 100, 1e-9);
    EXPECT_NEAR(there.y, -100, 1e-9);
    EXPECT_NEAR(there.width, 200, 1e-9);
    EXPECT_NEAR(there.height, 400, 1e-9);

    // Its upper left pixel is blue: once in each picture across
    write(6, 40), write(8, 15);
    const PaintPicture seen = IMG_shown(plane);
    ASSERT_TRUE(seen.width() == 200 && seen.height() == 15);
    // Field 5 is -20, so column x shows picture column x - 20, and as the 100 columns repeat,
    // column 0 turns up at 20 and at 120. Field 6 is 40, which brings row 49 down to row 9.
    for (int x = 0; x < 200; ++x) ASSERT_EQ(seen.pixel(x, 9), x == 20 || x == 120 ? kBlue : kRed) << x;
    EXPECT_EQ(seen.pixel(20, 10), PaintPixel()) << "it doesn't repeat upwards";
}

TEST_F(ImagePlanes, StepThroughFrames) {
    VO_Window* const top = open(4);
    for (const char* name : {"s.0003.png", "s.0007.png", "s.0011.png", "t.0004.png", "s.0005.tif"})
        save(name);
    VW_Image& plane = *IMG_create(top->camera, top, folder + "/s.0003.png");
    EXPECT_EQ(IMG_frames_on_disk(plane.picture.file), (std::vector{3, 7, 11}));
    // Evaluates the first action of the channel on field 0; -1 means that there is no channel or
    // that it gave no value.
    const auto frameAt = [&](float time) {
        double frame = -1;
        const Aa_Channel* channel = AI_find_channel_for_field({ITEM_IMAGE_PLANE, &plane}, 0);
        return channel && Aa_channel_first_action(channel)->evaluate(time, 1, frame) ? frame : -1;
    };
    ASSERT_TRUE(AI_animate_frames(plane, AI_Frames::Picture));
    EXPECT_NEAR(frameAt(1), 1, 1e-6);
    EXPECT_NEAR(frameAt(15.5), 15.5, 1e-3);
    // A frame on disk is held until the next one is due: with 3, 7 and 11 there, time 6.9 still
    // gives 3, and 7 gives 7.
    ASSERT_TRUE(AI_animate_frames_on_disk(plane, AI_Frames::Picture));
    EXPECT_NEAR(frameAt(6.9F), 3, 1e-6);
    EXPECT_NEAR(frameAt(7), 7, 1e-6);
    AI_Value value{{ITEM_IMAGE_PLANE, &plane}, 0, 7};
    AI_write(value.item, {&value, 1});
    EXPECT_EQ(plane.picture.file, folder + "/s.0007.png");
    plane.picture.step = 0;
    EXPECT_FALSE(AI_animate_frames(plane, AI_Frames::Picture));
    EXPECT_FALSE(AI_animate_frames(plane, AI_Frames::Mask)) << "it has no file";
    IMG_delete(&plane);
}

TEST_F(ImagePlanes, JoinOtherScenes) {
    VO_Window* const top = open(4);
    const std::string name = IMG_create(top->camera, top, save("a.png"))->name;
    AR_camera_info* const camera = top->camera;
    VO_Universe* const other = VO_createUniverse_nostage();
    AR_camera_info* const spare = DAG_new_camera_record();
    const std::string taken = IMG_create(spare, nullptr, save("a.png"))->name;
    // Names are kept apart within one scene only, so both planes may share one until the merge,
    // which renames the plane that comes in.
    EXPECT_EQ(taken, name);
    ASSERT_TRUE(mergeUniverseInto(scene, other, true));
    ASSERT_EQ(IMG_of_camera(camera).size(), 1U);
    EXPECT_NE(IMG_of_camera(camera)[0]->name, name);
    DAG_delete_camera(spare);
    // The fixture goes on with the merged scene, since the one it had is freed here.
    VO_freeUniverse(&scene, false);
    scene = other;
}

/// Files bring canvases in their place, which look the same through the camera.
TEST_F(ImagePlanes, AreCanvasesOnceReadFromFiles) {
    VO_Window *const top = open(4), *const perspective = open(WIN_PERSP);
    std::vector<Point> corners;  // lower left, as the cameras see them
    for (VO_Window* const window : {top, perspective}) {
        VW_Image& plane = *IMG_create(window->camera, window, save("a.png"));
        ASSERT_TRUE(IMG_put_in_window(plane, window, {100, 20, 200, 100}));
        corners.emplace_back(plane.place.x, plane.place.y, 0);
    }
    // Hidden and without a file, it still has to come back, as the third canvas.
    IMG_create(top->camera, top, folder + "/gone.png")->hidings = 1;
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, true));
    const AR_camera_info* const cameras[] = {top->camera, perspective->camera};
    hearthPacketFile in;
    retrieveAndMerge(in, path.c_str(), scene, false);
    ASSERT_TRUE(in.isOk());
    const SID_Canvas* canvas = SID_first();
    for (int i = 0; i < 2; ++i, canvas = SID_next(canvas)) {
        ASSERT_TRUE(canvas);
        EXPECT_EQ(canvas->painting.layers[0].picture.pixel(0, 49), kBlue);
        // Points are row vectors, so the corner of the canvas, placed in the world, is taken into
        // the camera's own space by the inverse of the camera's frame on its right.
        Point seen = canvas->toWorld().translation() * *CAM_get_frame(cameras[i]).inverse();
        // The perspective camera looks along its negative z, so dividing by -z gives the place at
        // distance 1, which is how the plane's own place is measured.
        if (i == 1) seen = Point(seen[0] / -seen[2], seen[1] / -seen[2], 0);
        EXPECT_NEAR(seen[0], corners[size_t(i)][0], 1e-6) << i;
        EXPECT_NEAR(seen[1], corners[size_t(i)][1], 1e-6) << i;
    }
    ASSERT_TRUE(canvas) << "a missing file leaves an empty picture";
    EXPECT_TRUE(DISP_is_hidden(canvas->plane));
    EXPECT_FALSE(SID_next(canvas));
    EXPECT_EQ(scene->imagePlanes->all.size(), 3U) << "those that were there";
}

TEST_F(ImagePlanes, GoAlongWithPickedCameras) {
    VO_Window *const top = open(4), *const perspective = open(WIN_PERSP);
    IMG_create(top->camera, top, save("left.png"));
    IMG_create(perspective->camera, perspective, save("along.png"));
    // Only this camera is picked, so of the two planes just along.png has to be in the file.
    PK_pick_item(ITEM_NODE, perspective->camera->eyeNode, perspective->camera->eyeNode->parent);
    hearthPacketFile out;
    ASSERT_TRUE(out.storeActiveModel(path, true, false)) << out.getStatus();
    PK_clear_picks();
    hearthPacketFile in;
    retrieveAndMerge(in, path.c_str(), scene, false);
    ASSERT_TRUE(in.isOk());
    const SID_Canvas* const canvas = SID_first();
    ASSERT_TRUE(canvas);
    EXPECT_EQ(canvas->painting.layers[0].sourceFile, folder + "/along.png");
    EXPECT_FALSE(SID_next(canvas));
}

}  // namespace
