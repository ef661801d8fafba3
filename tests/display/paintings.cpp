// Paintings of many layers: what is seen of them, and what files and undo keep.
#include <numbers>
#include <sstream>

#include "../native/fixture.h"
#include "../scene/scene.h"
#include "base/os/memory.h"
#include "base/undo.h"
#include "display/canvases/repaint.h"
#include "display/canvases/shapes.h"
#include "display/entities/planes.h"
#include "events/events.h"
#include "files/native/retrieve.h"
#include "paint/brush.h"
#include "paint/folders.h"

namespace {

constexpr PaintPixel kNone{}, kRed{255, 0, 0, 255}, kBlue{0, 0, 255, 255}, kGreen{0, 255, 0, 255};

// Copies the whole picture out, so that two pictures can be compared pixel by pixel with one
// EXPECT_EQ.
std::vector<PaintPixel> pixelsOf(const PaintPicture& picture) {
    std::vector<PaintPixel> pixels(static_cast<size_t>(picture.width()) *
                                   static_cast<size_t>(picture.height()));
    picture.copyTo(pixels.data());
    return pixels;
}
// The reference leads into the stack, so use it at once. Where more layers follow, the callers
// keep the handle instead, which still finds its layer after others are added or moved.
PaintLayer& add(LayerStack& stack, const char* name, PaintPicture picture,
                PaintMode mode = PaintMode::Image) {
    PaintLayer& layer = *PNT_find_layer(stack, PNT_add_layer(stack, name, std::move(picture)));
    layer.mode = mode;
    return layer;
}

// ---- What is seen

/// Paper with a picture on it, whose left half lies below a mask or a stencil.
struct Cut {
    // The cover is 200 wide and shifted by -50, so it lies over columns 0 to 149 of 300. It acts
    // only on the layers in its owners, here the red picture and not the blue paper.
    explicit Cut(PaintMode mode) {
        stack.background = kGreen;
        add(stack, "paper", PaintPicture(300, 10, kBlue));
        const PntHandle picture = add(stack, "picture", PaintPicture(300, 10, kRed)).handle;
        PaintLayer& cover = add(stack, "cover", PaintPicture(200, 10, kBlue), mode);
        cover.offset[0] = -50;
        cover.owners = {picture};
    }
    PaintLayer& cover() { return stack.layers[2]; }
    // Reads the two pixels on either side of the cover's edge: 149 is the last column below it,
    // 150 the first beside it. An edge that is off by one column shows up here.
    std::pair<PaintPixel, PaintPixel> seen() const {
        const PaintPicture all = PNT_composite(stack);
        return {all.pixel(149, 5), all.pixel(150, 5)};
    }
    LayerStack stack{300, 10};
};

TEST(Paintings, AreCutByMasksAndStencils) {
    // A mask keeps its owner where it covers it, so red stays on the left and the paper shows on
    // the right. A stencil does the reverse.
    EXPECT_EQ(Cut(PaintMode::Mask).seen(), std::pair(kRed, kBlue));
    EXPECT_EQ(Cut(PaintMode::Stencil).seen(), std::pair(kBlue, kRed));
    const struct {
        const char* what;
        void (*change)(Cut&);
        std::pair<PaintPixel, PaintPixel> seen;  // with a stencil
    } rows[] = {
        {"takes half", [](Cut& cut) { cut.cover().opacity = 0.5F; }, {{128, 0, 127, 255}, kRed}},
        {"isn't seen, and cuts", [](Cut& cut) { cut.cover().isVisible = false; }, {kBlue, kRed}},
        {"counts no more", [](Cut& cut) { cut.cover().isActive = false; }, {kRed, kRed}},
        {"nor do others of its mode", [](Cut& cut) { cut.stack.activeModes[2] = false; }, {kRed, kRed}},
        {"nor do pictures", [](Cut& cut) { cut.stack.activeModes[0] = false; }, {kGreen, kGreen}},
        {"lies in a folder that counts no more",
         [](Cut& cut) {
             const PntHandle outer = PNT_add_folder(cut.stack, "outer");
             const PntHandle inner = PNT_add_folder(cut.stack, "inner");
             EXPECT_TRUE(PNT_put_into(cut.stack, cut.cover().handle, inner));
             EXPECT_TRUE(PNT_put_into(cut.stack, inner, outer));
             // Only the outermost folder is turned off, while the cover lies in the inner one. The
             // row therefore holds only if the state of all enclosing folders counts, not just
             // that of the nearest.
             PNT_find_folder(cut.stack, outer)->isActive = false;
         },
         {kRed, kRed}},
        {"cuts the paper, too",
         [](Cut& cut) { cut.cover().owners.push_back(cut.stack.layers[0].handle); },
         {kGreen, kRed}},
        {"belongs to none", [](Cut& cut) { cut.cover().owners.clear(); }, {kRed, kRed}},
    };
    for (const auto& row : rows) {
        // Each row gets a stack of its own, so that no change carries over into the next row.
        Cut cut(PaintMode::Stencil);
        row.change(cut);
        EXPECT_EQ(cut.seen(), row.seen) << row.what;
    }
}

/// From below, folders with what lies in them.
std::string orderOf(const LayerStack& stack) {
    std::string order;
    for (const PaintLayer& layer : stack.layers) {
        std::string path = layer.name;
        for (PntHandle at = layer.folder; at != kInvalidPaintHandle;) {
            // PNT_find_folder takes a stack that isn't const; the folder is only read here.
            const PaintFolder& folder = *PNT_find_folder(const_cast<LayerStack&>(stack), at);
            path = folder.name + '/' + path;
            at = folder.folder;
        }
        order += (order.empty() ? "" : " ") + path;
    }
    return order;
}

TEST(Paintings, HaveFoldersThatStayTogether) {
    LayerStack stack(10, 10);
    // The empty name stands for the outermost level, which is a valid target. The name "nobody"
    // has a handle that belongs to no layer or folder, so moving it or moving into it must be
    // refused.
    std::map<std::string, PntHandle> all{{"", kInvalidPaintHandle}, {"nobody", kDetachedPaintHandle}};
    for (const char* name : {"a", "b", "c", "d"}) all[name] = add(stack, name, PaintPicture(1, 1)).handle;
    for (const char* name : {"F", "G", "H"}) all[name] = PNT_add_folder(stack, name);
    // The steps build on each other in one stack, so their order matters. An item that moves goes
    // on top of what its new folder holds, and a folder takes its contents along. Putting G into F
    // is refused because F already lies in G, and a refused step leaves the order as it was. H is
    // empty when it goes into F, so that step succeeds without a visible change; the next one,
    // with d, shows where H is.
    const struct {
        const char *item, *folder;
        bool isMoved;
        const char* order;
    } steps[] = {
        {"a", "F", true, "b c d F/a"},
        {"c", "F", true, "b d F/a F/c"},
        {"F", "G", true, "b d G/F/a G/F/c"},
        {"G", "F", false, "b d G/F/a G/F/c"},
        {"G", "G", false, "b d G/F/a G/F/c"},
        {"b", "G", true, "d G/F/a G/F/c G/b"},
        {"H", "F", true, "d G/F/a G/F/c G/b"},
        {"d", "H", true, "G/F/a G/F/c G/F/H/d G/b"},
        {"H", "", true, "G/F/a G/F/c G/b H/d"},
        {"a", "nobody", false, "G/F/a G/F/c G/b H/d"},
        {"nobody", "F", false, "G/F/a G/F/c G/b H/d"},
        {"G", "H", true, "H/d H/G/F/a H/G/F/c H/G/b"},
        {"a", "", true, "H/d H/G/F/c H/G/b a"},
    };
    for (const auto& step : steps) {
        EXPECT_EQ(PNT_put_into(stack, all[step.item], all[step.folder]), step.isMoved) << step.order;
        EXPECT_EQ(orderOf(stack), step.order) << step.item << " into " << step.folder;
    }
}

double areaOf(const PaintPicture& picture) {
    double area = 0;
    for (const PaintPixel& pixel : pixelsOf(picture)) area += pixel[3] / 255.0;
    return area;
}

TEST(Paintings, HaveStrokesAsWideAsTheyShall) {
    // The lines are 250, 200 and 200 long: one slanted, one level, one upright through the middle
    // of a pixel column. Even at width 60 they stay within the 300 by 300 picture, because
    // anything cut off would be missing from the measured area.
    const PaintLine lines[] = {{{30, 40}, {230, 190}}, {{30, 190}, {230, 190}}, {{130.5, 40}, {130.5, 240}}};
    const auto half = [](double, double) { return PaintPixel{255, 0, 0, 128}; };
    for (const PaintLine& line : lines)
        for (const double width : {0.5, 1.0, 7.0, 60.0}) {
            PaintPicture picture(300, 300);
            PNT_stroke(picture, {line}, width, half);
            const double length = distance(line.from, line.to), r = width / 2;
            // A stroke is a rectangle plus two round ends, which together make one disc. For
            // length 250 and width 60 that is 15000 + 2827 = 17827, and at alpha 128 about 8949.
            const double wanted = (length * width + std::numbers::pi * r * r) * 128 / 255;
            // The fixed 0.3 matters for thin strokes: at length 200 and width 0.5 only about 50 is
            // wanted, so one percent alone would allow just 0.5.
            EXPECT_NEAR(areaOf(picture), wanted, 0.01 * wanted + 0.3) << length << " " << width;
        }
    PaintPicture cross(300, 300);
    // Three lines in one call meet at the centre, the last of them without any length. Their union
    // is painted once; painted one after the other, two half-opaque layers would already reach an
    // alpha of about 192.
    PNT_stroke(cross, {{{50, 150}, {250, 150}}, {{150, 50}, {150, 250}}, {{150, 150}, {150, 150}}}, 20, half);
    EXPECT_EQ(cross.pixel(150, 150), half(0, 0)) << "painted once";
    EXPECT_EQ(cross.pixel(150, 241), half(0, 0));
    // This pixel lies in the corner between the arms, more than the radius of 10 away from both.
    EXPECT_EQ(cross.pixel(161, 161), kNone);
    PNT_stroke(cross, {{{-1e9, 5}, {1e9, 5}}}, 1e9, half);  // reaches beyond all sides
    // A width that isn't a number only has to come back without harm, leaving the corner painted
    // by the stroke before it.
    PNT_stroke(cross, {{{5, 5}, {9, 9}}}, std::nan(""), half);
    EXPECT_NE(cross.pixel(299, 299), kNone);
}

TEST(Paintings, ArePaintedOnWithinTheirSelection) {
    LayerStack stack(100, 100);
    const auto red = [](double, double) { return kRed; };
    const std::vector<PaintLine> line{{{0, 50}, {100, 50}}};
    // Without a picture in the stack there is nothing to paint on, and the call says so.
    EXPECT_FALSE(PNT_paint(stack, line, 10, red));
    add(stack, "mask", PaintPicture(100, 100), PaintMode::Mask);
    add(stack, "low", PaintPicture(100, 100));
    add(stack, "high", PaintPicture(50, 50)).offset[0] = 30;
    // No current layer has been chosen yet, so the lowest picture is taken. The mask below it, at
    // index 0, is passed over.
    EXPECT_EQ(PNT_current_layer(stack), &stack.layers[1]) << "the lowest picture";
    stack.current = stack.layers[2].handle;
    // The layer now covers columns 30 to 79 and rows 20 to 69. The line is given in the
    // coordinates of the stack, so it must be shifted into those of the layer to appear at row 50.
    stack.layers[2].offset[1] = 20;
    PaintLayer& selection = add(stack, "selection", PaintPicture(20, 100, {0, 0, 0, 128}), PaintMode::Mask);
    selection.offset[0] = 40;
    stack.selection = selection.handle;
    EXPECT_TRUE(PNT_paint(stack, line, 10, red));
    const PaintPicture seen = PNT_composite(stack);
    EXPECT_EQ(seen.pixel(39, 50), kNone);
    // The selection covers columns 40 to 59 with alpha 128, and the red is weakened by just that.
    // Columns 39 and 60 lie beside it, and row 56 lies outside the stroke, which spans rows 45 to
    // 54.
    EXPECT_EQ(seen.pixel(40, 50), (PaintPixel{255, 0, 0, 128}));
    EXPECT_EQ(seen.pixel(59, 54), (PaintPixel{255, 0, 0, 128}));
    EXPECT_EQ(seen.pixel(59, 56), kNone);
    EXPECT_EQ(seen.pixel(60, 50), kNone);
}

// ---- What is kept

class KeptPaintings : public SceneFiles {
 protected:
    /// Of 100 by 100 pixels.
    static LayerStack manyLayers() {
        LayerStack painting(100, 100);
        painting.background = {9, 8, 7, 255};
        painting.activeModes[2] = false;
        const PntHandle outer = PNT_add_folder(painting, "outer"), inner = PNT_add_folder(painting, "inner");
        PNT_add_folder(painting, "empty");
        const PntHandle paper = add(painting, "paper", PaintPicture(100, 100, kBlue)).handle;
        const PntHandle picture = add(painting, "picture", PaintPicture(60, 60, kRed)).handle;
        add(painting, "mask", PaintPicture(50, 100, kRed), PaintMode::Mask).owners = {paper, picture};
        // Index 2 is right only until the moves into folders below, which change the order of the
        // layers. Afterwards the mask is at index 3.
        const PntHandle mask = painting.layers[2].handle;
        add(painting, "stencil", PaintPicture(9, 9, kRed), PaintMode::Stencil).isActive = false;
        PNT_put_into(painting, inner, outer);
        PNT_put_into(painting, picture, inner);
        PNT_put_into(painting, mask, outer);
        // This hides the red picture, so the canvas shows the blue paper wherever the mask lets it
        // through.
        PNT_find_folder(painting, inner)->isActive = false;
        painting.groups = {{paper, picture}, {}, {mask}};
        painting.current = picture;
        painting.selection = mask;
        return painting;
    }
    SID_Canvas* show() const {
        SID_Canvas* const canvas =
            SID_create("sketch", PaintPicture(100, 100), {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {10, 10}});
        canvas->painting = manyLayers();
        return canvas;
    }
    // The corners run along from, across and back, so the side that an open stroke leaves out is
    // the one at x = from.
    static SID_Shape* square(SID_Canvas* canvas, double from, double to) {
        return SID_add_shape(canvas, "", {{from, from, 0}, {to, from, 0}, {to, to, 0}, {from, to, 0}});
    }

    // Writes names in place of handles, so that stacks can be compared as text. Pixels, offsets
    // and opacity are left out, which is why the tests compare what is seen as well.
    static std::string describe(const LayerStack& painting) {
        std::map<qxOS::Uuid, std::string> names{{PntHandle::kInvalid, "none"}};
        for (const PaintFolder& folder : painting.folders) names[folder.handle.item] = folder.name;
        for (const PaintLayer& layer : painting.layers) names[layer.handle.item] = layer.name;
        std::ostringstream text;
        const auto name = [&](const PntHandle& handle) -> std::ostream& {
            // A handle also carries the id of its stack. One that names another stack is written
            // as "a stranger", so links that lost their stack on the way through a file or undo
            // are noticed even if the item matches.
            const bool isWhole = handle == kInvalidPaintHandle || handle.stack == painting.id;
            return text << ' ' << (isWhole ? names[handle.item] : "a stranger");
        };
        text << "background " << int{painting.background[0]} << ", modes";
        for (const bool isActive : painting.activeModes) text << ' ' << isActive;
        // The shift operators bind before the commas, so these are three expressions that run from
        // left to right, each writing to the same stream.
        text << ", current", name(painting.current) << ", selection", name(painting.selection) << '\n';
        for (const PaintFolder& folder : painting.folders)
            text << folder.name << ' ' << folder.isActive << " in", name(folder.folder) << '\n';
        for (const PaintLayer& layer : painting.layers) {
            text << layer.name << ' ' << layer.isActive << " in", name(layer.folder) << " cuts";
            for (const PntHandle& owner : layer.owners) name(owner);
            text << '\n';
        }
        for (const auto& group : painting.groups) {
            text << "group";
            for (const PntHandle& layer : group) name(layer);
            text << '\n';
        }
        return text.str();
    }
    // What describe() gives for manyLayers(). The orders differ from those in which things were
    // added, because moving into a folder puts layers and folders behind the ones that stayed.
    static constexpr const char* kManyLayers = R"(background 9, modes 1 1 0, current picture, selection mask
outer 1 in none
empty 1 in none
inner 0 in outer
paper 1 in none cuts
stencil 0 in none cuts
picture 1 in inner cuts
mask 1 in outer cuts paper picture
group paper picture
group
group mask
)";
};

TEST_F(KeptPaintings, ComeBackWholeFromFiles) {
    SID_Canvas* const canvas = show();
    const auto& mask = canvas->painting.layers[3].handle;
    SID_Shape* const hole = square(canvas, 20, 80);
    hole->layer = mask.item.get();
    // The inverse shape adds to the mask everything outside its square from 20 to 80. Column 70 at
    // row 60 lies inside the square and beyond the 50 columns of the mask, so only there the
    // background is seen.
    hole->isInverse = true;
    SID_Shape* const frame = square(canvas, 10, 40);
    frame->opacity = 0;
    frame->strokeWidth = 6;
    frame->strokeColor = kGreen;
    frame->strokeIsOpen = true;
    const PaintPicture before = SID_seen(*canvas);
    EXPECT_EQ(before.pixel(40, 60), kBlue) << "below the mask";
    EXPECT_EQ(before.pixel(90, 60), kBlue) << "below the shape on the mask";
    EXPECT_EQ(before.pixel(70, 60), canvas->painting.background) << "below neither";
    EXPECT_EQ(before.pixel(25, 12), kGreen);
    // The left side would run from the last corner back to the first, and the open stroke leaves
    // it out.
    EXPECT_EQ(before.pixel(10, 25), kBlue) << "nothing closes the frame";
    EXPECT_EQ(before.pixel(25, 25), kBlue) << "nothing fills it";

    reopen();
    // The canvas is looked up again after reopening; the picture to compare with was made before.
    const SID_Canvas* const read = SID_first();
    ASSERT_TRUE(read);
    EXPECT_EQ(describe(read->painting), kManyLayers);
    EXPECT_EQ(pixelsOf(SID_seen(*read)), pixelsOf(before));
}

TEST_F(KeptPaintings, ComeBackWholeFromUndo) {
    SID_Canvas* const canvas = show();
    const std::vector<PaintPixel> before = pixelsOf(SID_seen(*canvas));
    LayerStack painting = canvas->painting;
    // The layers still hold handles of folders that are now gone, and the repaint has to cope with
    // that.
    painting.folders.clear();
    painting.current = painting.layers[0].handle;
    painting.selection = {};
    PNT_paint(painting, {{{0, 0}, {99, 99}}}, 30, [](double, double) { return kGreen; });
    scene_test::edit([&] { EXPECT_TRUE(SID_repaint(canvas, painting)); });
    // The canvas must not depend on the caller's stack after the repaint, so the stack is emptied
    // before anything is compared.
    painting.layers.clear();
    const std::vector<PaintPixel> after = pixelsOf(SID_seen(*canvas));
    EXPECT_NE(after, before);
    scene_test::edit([&] { DISP_delete(canvas->plane); });
    // The first undo brings back the deleted canvas, the second the old painting, and two redos
    // repeat both edits. The second round shows that undoing and redoing doesn't use up what was
    // kept.
    for (int i = 0; i < 2; ++i) {
        scene_test::undo();
        EXPECT_EQ(pixelsOf(SID_seen(*canvas)), after);
        scene_test::undo();
        EXPECT_EQ(describe(canvas->painting), kManyLayers);
        EXPECT_EQ(pixelsOf(SID_seen(*canvas)), before);
        scene_test::redo(), scene_test::redo();
        EXPECT_FALSE(SID_first());
    }
    // Brings the canvas back, so that the first refusal is due to the stack without width and not
    // to a deleted canvas.
    scene_test::undo();
    EXPECT_FALSE(SID_repaint(canvas, LayerStack(0, 5)) || SID_repaint(nullptr, manyLayers()));
    qxUndo::getInstalledManager()->clear();
}

TEST_F(KeptPaintings, BeginWithAPictureAndNoFolderInItself) {
    LayerStack& painting = show()->painting;
    // Index 2 is "inner", which lies in "outer" at index 0, so the two now enclose each other.
    // Reading has to break this ring, since a walk outwards would never end; the expected text has
    // "outer" in none again.
    painting.folders[0].folder = painting.folders[2].handle;  // which lies in it
    // Makes the mask the current layer, which can't be painted on, and keeps the old handle to put
    // back later.
    const PntHandle picture = std::exchange(painting.current, painting.selection);
    reopen();
    LayerStack& read = SID_first()->painting;
    EXPECT_EQ(PNT_current_layer(read), &read.layers[0]);
    // The handle from before reopening still fits, because the ids of the stack and its layers are
    // kept in the file. With it restored, the whole description must match.
    read.current = picture;
    EXPECT_EQ(describe(read), kManyLayers);
    EXPECT_TRUE(PNT_put_into(read, read.layers[0].handle, read.folders[2].handle));
}

TEST_F(KeptPaintings, DoNoHarmWhenTheyAreDamaged) {
    show();
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, false));
    const std::string whole = load(path);
    const size_t from = whole.find("qx.paint.planeCanvas");  // and all behind it
    // If the name isn't found, find() gives npos, which is larger than any size, so this stops the
    // test too.
    ASSERT_LT(from, whole.size());
    int read = 0, refused = 0;
    // Writes the bytes as a file, reads it and counts the outcome. What could be read is then
    // used: composited, and moved through every folder, so that bad links or sizes come to light
    // there and not only while reading.
    const auto readBytes = [&](const std::string& bytes) {
        std::filesystem::remove(path);
        std::ofstream(path, std::ios::binary) << bytes;
        hearthPacketFile in;
        VO_Universe* scenes = in.readSceneStream(path.c_str());
        ++(scenes ? read : refused);
        if (!scenes) return;
        VO_setUniverse(scenes);
        for (SID_Canvas* canvas = SID_first(); canvas; canvas = SID_next(canvas)) {
            PNT_composite(canvas->painting);
            LayerStack& painting = canvas->painting;
            for (size_t i = 0; i < painting.folders.size() && !painting.layers.empty(); ++i)
                PNT_put_into(painting, painting.layers.front().handle, painting.folders[i].handle);
        }
        // The test's own scene goes back in place first, because the one that was read is freed
        // next and must not be the installed one by then.
        VO_setUniverse(scene);
        VO_freeUniverse(&scenes, false);
    };
    // One undamaged read comes before the measurement, so that whatever is set up once and kept
    // doesn't count as a leak.
    readBytes(whole);
    const qx::LiveMemory before = qx::liveMemory();
    // Each run changes a single byte, in one low bit or in all eight, so lengths, counts and
    // handles are hit by small and large errors alike.
    for (const unsigned char change : {0x01, 0x02, 0xFF})
        for (size_t at = from; at < whole.size(); ++at) {
            std::string damaged = whole;
            damaged[at] = static_cast<char>(damaged[at] ^ change);
            readBytes(damaged);
        }
    // Both counts must be high, or the loop would have tried only one of the two ways: using
    // damaged paintings, or cleaning up after a refusal.
    EXPECT_GT(read, 100);
    EXPECT_GT(refused, 100);
    EXPECT_EQ(qx::liveMemory(), before);
}

}  // namespace
