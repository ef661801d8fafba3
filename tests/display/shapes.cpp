// Shapes painted on canvases follow the curves that they were made from.
#include "display/canvases/shapes.h"

#include <gmock/gmock.h>

#include <numbers>

#include "../native/fixture.h"
#include "../scene/scene.h"
#include "base/undo.h"
#include "display/canvases/picture_files.h"
#include "display/entities/planes.h"
#include "display/entities/shown.h"
#include "events/events.h"
#include "files/native/extracted.h"
#include "files/native/retrieve.h"
#include "nurbs/curves/conics.h"
#include "scene/edits.h"
#include "scene/places/transform.h"
#include "scene/shapes/geometry.h"
#include "shading/textures/textures.h"
#include "system/pictures.h"

namespace {

using qxLinear::Point;

constexpr PaintPixel kWhite{255, 255, 255, 255};

/// A canvas of 200 by 200 pixels, ten of which are a unit; the origin is its middle.
class Shapes : public SceneFiles {
 protected:
    SID_Canvas* const canvas =
        SID_create("sketch", PaintPicture(200, 200, kWhite), {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {10, 10}});

    static Dag_node* show(zq_spline* spline) {
        Dag_node* const node = DAG_new_spline_node(spline, "curve");
        DAG_insert_beside(VO_getWorld(), node);
        return node;
    }
    static Dag_node* line(Point from, Point to) { return show(zq_bs_line_2pt(from.data(), to.data())); }
    static Dag_node* circle(Point centre, double radius) {
        const double normal[] = {0, 0, 1};
        return show(zq_bs_cir_CrN(centre.data(), radius, normal));
    }
    static MoContact on(Dag_node* curve) { return MoContact(DagNodeInstance(curve)); }
    static double areaOf(const SID_Shape& shape) {
        PaintPicture picture(200, 200);
        PNT_fill(picture, shape.outline(), [](double, double) { return kWhite; });
        double area = 0;
        for (int y = 0; y < 200; ++y)
            for (int x = 0; x < 200; ++x) area += picture.pixel(x, y)[3] / 255.0;
        return area / 100;  // in units
    }
};

TEST_F(Shapes, FollowTheirCurves) {
    Dag_node* const curve = circle({2, 0, 7}, 5);
    SID_Shape* const shape = SID_add_shape(canvas, "disc", {on(curve)}, {0});
    ASSERT_TRUE(shape);
    shape->fill = AR_ColorMap(255, 0, 0);
    EXPECT_NEAR(areaOf(*shape), 25 * std::numbers::pi, 0.05);
    EXPECT_EQ(SID_seen(*canvas).pixel(160, 100), (PaintPixel{255, 0, 0, 255}));
    EXPECT_EQ(SID_seen(*canvas).pixel(40, 100), kWhite);

    DagTransform moved = DAG_transform_get(curve);
    moved.translation[0] = -4;
    DAG_transform_set(curve, moved);
    MSG_send_dag_modified(curve);
    MSG_send_update();
    EXPECT_EQ(SID_seen(*canvas).pixel(160, 100), kWhite);
    EXPECT_EQ(SID_seen(*canvas).pixel(40, 100), (PaintPixel{255, 0, 0, 255}));

    DISP_plane_set_origin(canvas->plane, {-2, 0, 3});
    EXPECT_EQ(SID_seen(*canvas).pixel(100, 100), (PaintPixel{255, 0, 0, 255}));
    DISP_hide(shape);
    EXPECT_EQ(SID_seen(*canvas).pixel(100, 100), kWhite);
    DISP_show(shape);
    scene_test::edit([=] { DAG_delete_node(curve); });
    EXPECT_TRUE(SID_shapes(*canvas).empty());
    qxUndo::getInstalledManager()->undo();
    EXPECT_EQ(SID_shapes(*canvas), std::vector{shape});
    EXPECT_EQ(SID_seen(*canvas).pixel(100, 100), (PaintPixel{255, 0, 0, 255}));
    qxUndo::getInstalledManager()->clear();
}

TEST_F(Shapes, LieBetweenCurvesThatCutEachOther) {
    // A frame of four lines that overshoot: the square between them is 6 by 4
    std::vector<MoContact> curves;
    for (const double x : {-3.0, 3.0}) curves.push_back(on(line({x, -9, 0}, {x, 9, 0})));
    for (const double y : {-2.0, 2.0}) curves.push_back(on(line({-9, y, 0}, {9, y, 0})));
    const SID_Shape* frame = SID_add_shape(canvas, "frame", curves, {0.5, 0.5, 0.5, 0.5});
    EXPECT_NEAR(areaOf(*frame), 24, 0.05);
    // Two lines that don't meet are closed at their ends
    const SID_Shape* loose = SID_add_shape(
        canvas, "", {on(line({0, 1, 0}, {6, 1, 0})), on(line({0, 0, 0}, {6, 0, 0}))}, {0.5, 0.5});
    EXPECT_NEAR(areaOf(*loose), 6, 0.05);
    EXPECT_EQ(SID_shapes(*canvas).size(), 2U);
}

TEST_F(Shapes, LieOnTheirLayers) {
    PNT_add_layer(canvas->painting, "glass", PaintPicture(200, 200, {0, 0, 255, 255}));
    canvas->painting.layers[1].opacity = 0.5F;
    const auto square = [&](double from) {
        SID_Shape* const shape = SID_add_shape(
            canvas, "",
            {{from, from, 0}, {from + 50, from, 0}, {from + 50, from + 50, 0}, {from, from + 50, 0}});
        shape->fill = AR_ColorMap(255, 0, 0);
        return shape;
    };
    square(10)->layer = canvas->painting.layers[0].handle.item.get();
    square(100);
    EXPECT_EQ(SID_seen(*canvas).pixel(30, 30), (PaintPixel{128, 0, 128, 255}));
    EXPECT_EQ(SID_seen(*canvas).pixel(120, 120), (PaintPixel{255, 0, 0, 255}));
}

TEST_F(Shapes, AreNotMadeOfNonsense) {
    EXPECT_FALSE(SID_add_shape(nullptr, "", {on(circle({}, 1))}, {0}));
    EXPECT_FALSE(SID_add_shape(canvas, "", std::vector<MoContact>(), {}));
    EXPECT_FALSE(SID_add_shape(canvas, "", {MoContact()}, {0}));
    EXPECT_FALSE(SID_add_shape(canvas, "", {{0, 0, 0}, {5, 0, 0}}));
    EXPECT_FALSE(SID_add_shape(canvas, "", {{0, 0, 0}, {5, 0, 0}, {std::nan(""), 1, 0}}));
}

TEST_F(Shapes, ComeBackFromFiles) {
    const std::string image = folder + "/two.png";
    PaintPicture two(2, 1, kWhite);
    two.setPixel(0, 0, {0, 0, 255, 255});
    ASSERT_TRUE(saveWhole(image, SID_encode_picture(two, ImageFormat::Png)));
    SID_Shape* const drawn =
        SID_add_shape(canvas, "drawn", {{20, 20, 0}, {60, 20, 0}, {60, 60, 0}, {20, 60, 0}});
    AR_TextureInfo* const texture = Ir_CreateTexture("file");
    ASSERT_TRUE(texture);
    texture->data.as<AR_FileTexture>()->image = image;
    drawn->fill.texture = AR_OwnedTexture(texture);
    SID_add_shape(canvas, "disc", {on(circle({5, 5, 0}, 3))}, {0})->fill = AR_ColorMap(0, 255, 0);
    canvas->texts.push_back({.text = "Gr\u00fc\u00dfe", .x = 3, .font = "Sans"});
    const PaintPicture before = SID_seen(*canvas);
    EXPECT_GT(before.pixel(25, 40)[2], before.pixel(25, 40)[0]);
    EXPECT_EQ(before.pixel(150, 150), (PaintPixel{0, 255, 0, 255}));

    constexpr int kWithAllFiles = 2;
    hearthPacketFile out(kWithAllFiles);
    ASSERT_TRUE(out.storeAllModel(path, true));
    hearthPacketFile in;
    retrieveAndMerge(in, path.c_str(), scene, false);
    ASSERT_TRUE(in.isOk());
    const SID_Canvas* read = SID_next(canvas);
    ASSERT_TRUE(read);
    EXPECT_EQ(SID_shapes(*read).size(), 2U);
    const PaintPicture after = SID_seen(*read);
    for (int y = 0; y < 200; ++y)
        for (int x = 0; x < 200; ++x) ASSERT_EQ(after.pixel(x, y), before.pixel(x, y)) << x << " " << y;
    ASSERT_EQ(read->texts.size(), 1U);
    EXPECT_EQ(read->texts[0].text, canvas->texts[0].text);

    // The image has come along, and the user can keep it.
    const std::string kept = folder + "/kept";
    std::filesystem::create_directory(kept);
    EXPECT_EQ(extractFileReferences(kept), 1);
    EXPECT_FALSE(hasEmbeddedFiles());
    EXPECT_EQ(SID_shapes(*read)[0]->fill.texture->data.as<AR_FileTexture>()->image, kept + "/two.png");
}

}  // namespace
