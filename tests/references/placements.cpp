/*
 * Tests how reference files live in a scene: import and reuse of their data, placement, colour and
 * visibility passed down from above, picking, shaders, nested files, and undo and redo. The tests
 * write small data files with makeData or store whole scenes, import them with REF_import, change
 * them through the editing functions and look at the outcome. The filesets and files hang on the
 * current RefUniverse, which describe turns into a text, so that states before an edit, after undo
 * and after redo can be compared as strings. Where a test replaces its scene, pointers to the
 * former files must be fetched again before use.
 */
#include <functional>
#include <random>
#include <sstream>

#include "../scene/scene.h"
#include "application/undo.h"
#include "base/signals.h"
#include "events/events.h"
#include "files/translation/dt_options.h"
#include "fixture.h"
#include "packets/streams.h"
#include "picking/pick_flags.h"
#include "references/edits.h"
#include "references/looks.h"
#include "scene/places/box_manager.h"
#include "scene/places/transform.h"
#include "scene/reference_kinds.h"
#include "shading/assignment.h"
#include "shading/records.h"
#include "shading/usage.h"

namespace {

using namespace qxDMD;
using qxLinear::Range3d;
using scene_test::edit;
using scene_test::redo;
using scene_test::undo;

using Placements = DataFiles;

// Writes down the filesets and their files, and checks on the way that the links between files
// agree in both directions. The addresses of files and parents are part of the text, so equal
// texts after an undo mean that the very same objects are back, not copies of them.
std::string describe() {
    std::ostringstream text;
    for (const RefFileset* fileset : RefUniverse::current()->filesets) {
        text << qx::printFields<RefFilesetSettings>(*fileset) << '\n';
        for (const RefFile* file = fileset->first; file; file = nextFile(file)) {
            EXPECT_EQ(file->fileset, fileset);
            EXPECT_TRUE(!file->next || file->next->prev == file);
            EXPECT_TRUE(!file->firstChild || file->firstChild->parent == file);
            text << file << ' ' << file->parent << ' ' << qx::printFields<RefPlacement>(*file) << '\n';
        }
    }
    return text.str();
}

TEST_F(Placements, ScenesAreImportedOnceAndTheirDataUsedAgain) {
    showShapes();
    hearthPacketFile out;
    ASSERT_TRUE(out.storeAllModel(path, true));
    int32_t status = -1;
    RefFile* file = REF_import(path, &status);
    ASSERT_TRUE(file) << status;
    EXPECT_EQ(file->name(), "scene.wire");
    // Null together with hpfGood means that the file is there already. A caller can tell this from
    // a failure by the status alone.
    EXPECT_FALSE(REF_import(path, &status));
    EXPECT_EQ(status, hpfGood);
    // Also when it has changed since: what is shown would have no data any more.
    std::filesystem::last_write_time(path,
                                     std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
    EXPECT_FALSE(REF_import(path, &status));
    EXPECT_EQ(status, hpfGood);
    EXPECT_EQ(file->status(), RefStatus::SceneModified);
    eachObject(*file, false, [](const RefObject& object) { EXPECT_TRUE(object.picture()); });
    REF_remove_file(*file);
    // Once the file is removed, importing takes up the changed scene, so the status is up to date
    // again.
    ASSERT_TRUE(file = REF_import(path));
    EXPECT_EQ(file->status(), RefStatus::UpToDate);
    // Copied, as the file is removed before the comparison. The same identifier after another
    // import shows that the data were used again and not made anew.
    const auto uuid = file->source->uuid;
    REF_remove_file(*file);
    EXPECT_TRUE(RefUniverse::current()->isEmpty());
    file = REF_import(path);
    ASSERT_TRUE(file);
    EXPECT_EQ(file->source->uuid, uuid);
    EXPECT_FALSE(REF_import(folder + "/none.wire", &status));
    EXPECT_EQ(status, hpfNotOpened);
}

TEST_F(Placements, LieWhereAllAboveThemPutThem) {
    RefFile* outer = REF_import(makeData("outer.wref", {}));
    RefFile* inner = REF_import(makeData("inner.wref", {}));
    ASSERT_TRUE(outer && inner);
    ASSERT_TRUE(REF_put_file(*inner, *outer->fileset, outer));
    // Refused, since outer is already above inner and the two would form a circle.
    EXPECT_FALSE(REF_put_file(*outer, *outer->fileset, inner));
    change(outer, &RefPlacement::transform, {{.translation = {10, 0, 0}, .scale = {-2, 1, 1}}});
    change(inner, &RefPlacement::transform, {{.translation = {0, 5, 0}, .rotation = {0, 0, 90}}});
    change(outer->fileset, &RefFilesetSettings::transform, {{.translation = {0, 0, 1}}});

    // The layer shows both sides: its plane is y = 0.
    const Range3d range = REF_object_range(*inner->object(0), true);
    EXPECT_LT((range.min() - qxLinear::Point(8, 5, 1)).length(), 1e-9)
        << range.min()[0] << ' ' << range.min()[1];
    EXPECT_LT((range.max() - qxLinear::Point(12, 6, 1)).length(), 1e-9)
        << range.max()[0] << ' ' << range.max()[1];
    // The file has one object, on layer 3, so object, file and layer must have the same range.
    EXPECT_EQ(REF_file_range(*inner, true), range);
    EXPECT_EQ(REF_layer_range(*inner->layerOfNumber(3), true), range);
    BBmgr& boxes = *BBmgr::instance();
    // This comes from inner: the object of outer itself, 0 to 1 in x, ends up at 8 to 10.
    EXPECT_EQ(boxes.sceneBox().max[0], 12);

    // What is changed counts at once.
    RefLayerSettings both = inner->layerOfNumber(3)->settings();
    both.symmetry = RefSymmetry::ReflectionOnly;
    REF_change_layer(*inner->layerOfNumber(3), both);
    // With the reflection alone y runs from -1 to 0, which the turn makes x from 0 to 1, the scale
    // -2 to 0 and the move 8 to 10.
    EXPECT_NEAR(REF_file_range(*inner, true).min()[0], 8, 1e-9);
    EXPECT_NEAR(REF_file_range(*inner, true).max()[0], 10, 1e-9);
    REF_remove_object(*inner->object(0));
    EXPECT_TRUE(REF_file_range(*inner, true).isEmpty());
    EXPECT_EQ(boxes.sceneBox().max[0], 10);
    // Inner lies below outer and goes with it, so nothing is left to give the scene a box.
    REF_remove_file(*outer);
    EXPECT_EQ(boxes.sceneBox().max[0], 0);
}

TEST_F(Placements, MarksFollowFromWhatIsPicked) {
    RefFile* file = REF_import(makeData("a.wref", {}));
    // The marks are looked at after the change of the pick list has been sent and flushed; reading
    // them straight after PK_pick_item could show the former state. Picks add up, as nothing is
    // cleared here.
    const auto pick = [](int32_t kind, void* thing) {
        EXPECT_TRUE(PK_pick_item(kind, thing, nullptr));
        dag_send_pick_flags_modified();
        DAG_flush_pick_list_modified();
    };
    pick(ITEM_REF_OBJECT, file->object(0));
    EXPECT_TRUE(file->object(0)->isPicked());
    // Picking an object marks neither the file nor the layer that it belongs to.
    EXPECT_FALSE(file->isPicked || file->layer(0)->isPicked());
    pick(ITEM_REF_FILE, file);
    pick(ITEM_REF_LAYER, file->layer(1));
    EXPECT_TRUE(file->isPicked && file->layer(1)->isPicked());
    edit([&] { REF_remove_file(*file); });
    EXPECT_FALSE(PK_active_list());
    undo();
    DAG_flush_pick_list_modified();
    // Undo brings back the file at the same address, but not as picked: its marks must agree with
    // the pick list, which the removal emptied.
    EXPECT_FALSE(file->isPicked || file->object(0)->isPicked());
}

TEST_F(Placements, MayBeDeletedByWhoHearsThatTheyGo) {
    struct Listener : qxRTB::SignalClient {
    } listener;
    RefFile* const outer = REF_import(makeData("outer.wref", {}));
    RefFile* const inner = REF_import(makeData("inner.wref", {}));
    RefFileset* const alternative = REF_new_alternative("other");
    // The instance stands for inner, so removing inner reaches into the alternative as well, and
    // the three removals below overlap.
    REF_put_instance(*inner, *alternative);
    const std::string before = describe();
    // Called in the middle of a removal, this removes things that may be on their way out already,
    // and its own removals can call it again. A second removal of the same thing must therefore do
    // no harm.
    MSG_signal_ref_file_removed().connect(&listener, [=](int, RefFile&) {
        // While undo is at work it puts files back and takes them out by itself; further edits
        // from here would disturb the recorded steps.
        if (VO_undo_is_active()) return;
        REF_remove_file(*inner);
        REF_remove_fileset(*alternative);
    });
    for (const auto& removal : std::vector<std::function<void()>>{
             [=] { REF_remove_file(*outer); },
             [=] { REF_remove_file(*inner); },
             [=] { REF_remove_fileset(*alternative); },
         }) {
        edit(removal);
        const std::string after = describe();
        undo();
        EXPECT_EQ(describe(), before);
        redo();
        EXPECT_EQ(describe(), after);
        // Back to the first state for the next removal. The captured pointers stay usable because
        // undo restores the same objects.
        undo();
    }
}

TEST_F(Placements, LeaveThePickListWithTheirScene) {
    RefFile* file = REF_import(makeData("a.wref", {}));
    EXPECT_TRUE(PK_pick_item(ITEM_REF_FILESET, file->fileset, nullptr));
    EXPECT_TRUE(PK_pick_item(ITEM_REF_FILE, file, nullptr));
    EXPECT_TRUE(PK_pick_item(ITEM_REF_LAYER, file->layer(1), nullptr));
    EXPECT_TRUE(PK_pick_item(ITEM_REF_OBJECT, file->object(0), nullptr));
    VO_freeUniverse(&scene, false);  // without a word
    // The four items belonged to the freed scene. One left in a list would be a pointer into freed
    // memory.
    EXPECT_TRUE(PK_lists_empty());
}

TEST(Conversions, BringTheirOptionsBack) {
    VoRetrieveOptions options = dt_options.retrieve;
    options.step_xqf_retrieve_curves = false;
    options.nx_xqf_retrieve_selectedLayers = "3-5";
    ASSERT_TRUE(setRetrieveSettings(options));
    // Both conversions are taken while the options have the values set above, and must keep them
    // when the options change below.
    const RefConversion step = REF_conversion("step"), nx = REF_conversion("nx");
    EXPECT_EQ(step.names.size(), 10);
    EXPECT_EQ(nx.texts, std::vector<std::string>{"3-5"});
    // Now the opposite of what was kept, so that the expectations below can only hold if the
    // conversions really bring their values back.
    options.step_xqf_retrieve_curves = options.step_xqf_retrieve_want_log = true;
    options.nx_xqf_retrieve_selectedLayers = nullptr;
    setRetrieveSettings(options);
    REF_apply_conversion(step);
    REF_apply_conversion(nx);
    EXPECT_FALSE(dt_options.retrieve.step_xqf_retrieve_curves);
    // Applying a conversion leaves this option as it was last set, though the curves option of the
    // same format is put back.
    EXPECT_TRUE(dt_options.retrieve.step_xqf_retrieve_want_log);
    EXPECT_STREQ(dt_options.retrieve.nx_xqf_retrieve_selectedLayers, "3-5");
    EXPECT_TRUE(REF_conversion("").names.empty());
}

TEST_F(Placements, CanShowIgesFiles) {
    // A line from (10, 20, 30) to (20, 20, 30) millimetres.
    const auto write = [&](const char* end) {
        // Builds one line of 80 columns as IGES wants it: 72 of text, the letter of the section,
        // and the number within it, right-aligned in 7.
        const auto record = [](std::string text, char section, int number) {
            text.resize(72, ' ');
            const std::string digits = std::to_string(number);
            return text + section + std::string(7 - digits.size(), ' ') + digits + '\n';
        };
        // Texts carry their length in front, as in 2HMM, and the last record counts the lines of
        // the sections: 1 S, 2 G, 2 D, 1 P. Whoever changes a text or adds a record must keep both
        // in step. The stream is a temporary, so the file is closed before it is imported.
        std::ofstream(folder + "/line.igs")
            << record("", 'S', 1)
            << record("1H,,1H;,1Ha,1Hb,1Hc,1Hd,32,38,6,308,15,1He,1.,2,2HMM,1,0.1,", 'G', 1)
            << record("15H20260101.000000,0.001,100.,1Hf,1Hg,11,0;", 'G', 2)
            << record("     110       1       0       0       0       0       0       000000000", 'D', 1)
            << record("     110       0       0       1       0                                0", 'D', 2)
            << record("110,10.,20.,30.," + std::string(end) + ",20.,30.;", 'P', 1).replace(64, 8, "       1")
            << record("S      1G      2D      2P      1", 'T', 1);
    };
    // A box holds its least corner in places 0 to 2 and its greatest in 3 to 5. The line runs
    // along x, so this difference is its length.
    const auto length = [](const RefFile& file) {
        const auto& box = file.contents()->boxes.at(0);
        return box[3] - box[0];
    };
    write("20.");
    setRetrieveSettings({.iges_retrieve_scale = 3});
    RefFile* file = REF_import(folder + "/line.igs");
    ASSERT_TRUE(file);
    EXPECT_FALSE(DAG_get_next(VO_getWorld())) << "nothing comes into this scene";
    ASSERT_EQ(file->contents()->numObjects(), 1);
    // From 10 to 20 millimetres is 1 centimetre, times the scale of 3.
    EXPECT_NEAR(length(*file), 3, 1e-6);
    EXPECT_EQ(file->status(), RefStatus::UpToDate);

    REF_remove_file(*file);
    // Records are padded to 72 columns, so the longer number leaves the size of the file
    // unchanged, and size cannot tell that it is another line.
    write("200.");  // as long as before, and within a second
    setRetrieveSettings({});
    file = REF_import(folder + "/line.igs");
    ASSERT_TRUE(file);
    // From 10 to 200 millimetres is 19 centimetres. With the scale of 3 from the first import that
    // makes 57; the options set just now would give 19.
    EXPECT_NEAR(length(*file), 57, 1e-4) << "as it was read before";
    // The earlier options serve for the reading alone and must not stay behind in the current
    // ones.
    EXPECT_EQ(dt_options.retrieve.iges_retrieve_scale, 1);
}

TEST_F(Placements, HiddenAndColouredByWhatIsAboveThem) {
    RefFile* outer = REF_import(makeData("outer.wref", {}));
    RefFile* inner = REF_import(makeData("inner.wref", {}));
    ASSERT_TRUE(REF_put_file(*inner, *outer->fileset, outer));
    RefLayer& layer = *inner->layerOfNumber(3);
    EXPECT_TRUE(layer.isShown());
    // Without a colour set above it, the layer reports none at all.
    EXPECT_FALSE(layer.shownColour());
    change(inner, &RefPlacement::colour, {true, {1, 2, 3, 4}});
    EXPECT_EQ(layer.shownColour(), (LayerColour{1, 2, 3, 4}));
    // The outermost colour wins: the fileset lies above inner and overrides the colour that inner
    // set for itself.
    change(outer->fileset, &RefFilesetSettings::colour, {true, {9, 2, 3, 4}});
    EXPECT_EQ(layer.shownColour(), (LayerColour{9, 2, 3, 4}));
    change(outer, &RefPlacement::isVisible, false);
    EXPECT_FALSE(layer.isShown());
    // Hiding outer was enough, though inner, its layer and its object are still visible by their
    // own settings.
    EXPECT_FALSE(inner->object(0)->isShown());
}

TEST_F(Placements, ShowWhatTheirScenesShow) {
    std::array<uint32_t, 4> wheel, axle;
    makeData("wheel.wref", {}, &wheel);
    makeData("axle.wref", {nested("wheel", wheel), nested("wheel", wheel)}, &axle);
    // The nested files form one flat list in which parent is an index into it, -1 for the top. The
    // wheel names 0, the axle. The car thus lists the axle with one wheel, though the axle's own
    // data have two.
    RefNested first = nested("axle", axle), second = nested("wheel", wheel, 0);
    second.shown.isVisible = false;
    const std::string car = makeData("car.wref", {first, second, nested("gone", {1, 2, 3, 4})});
    RefFile* file = REF_import(car);
    ASSERT_TRUE(file);
    RefFile* const carried = file->firstChild;
    ASSERT_TRUE(carried && carried->firstChild && carried->next);
    EXPECT_FALSE(carried->firstChild->next);  // as the car's scene had it
    EXPECT_FALSE(carried->firstChild->isVisible);
    // No data file exists for this one. It still gets its place among the children, but without
    // contents.
    EXPECT_FALSE(carried->next->contents());
    // One triangle each for the car, the axle and its one wheel; the hidden wheel counts, too.
    EXPECT_EQ(countObjects(*file), 3);

    // The axle has got another wheel since: that counts for the car, too.
    REF_remove_file(*file);
    makeData("axle.wref", {nested("wheel", wheel), nested("wheel", wheel)});
    file = REF_import(car);
    ASSERT_TRUE(file);
    // The car still names the axle by its former identifier, so what lies below the axle is now
    // taken from the axle itself: car, axle and two wheels.
    EXPECT_EQ(countObjects(*file), 4);
    // Both wheels are placements of the same data, which are held once.
    EXPECT_EQ(file->firstChild->firstChild->source, file->firstChild->firstChild->next->source);
}

TEST_F(Placements, AreShownByAThirdSceneAsTheSecondHasThem) {
    const std::string wheel = makeData("wheel.wref", {});
    RefFile* file = REF_import(wheel);
    RefLayerSettings layer = file->layerOfNumber(3)->settings();
    layer.isVisible = false;
    REF_change_layer(*file->layerOfNumber(3), layer);
    REF_remove_object(*file->object(0));
    change(file->fileset, &RefFilesetSettings::transform, {{.translation = {0, 0, 7}}});
    Ir_new_shader_entry([] {
        AR_ShaderInfo* gold = Ir_new_shader(nullptr);
        gold->name = "gold";
        return gold;
    }());
    PK_clear_picks();
    PK_pick_item(ITEM_REF_FILE, file, nullptr);
    Ir_assign_shader(Ir_find_shader_by_name("gold"));  // of what is there: nothing

    RefFile* other = REF_import(makeData("other.wref", {}));
    // Nothing clears the picks in between, so the wheel, whose one object is gone, is still picked
    // along with this file.
    PK_pick_item(ITEM_REF_FILE, other, nullptr);
    int told = 0;
    qxRTB::SignalClient client;
    MSG_signal_ref_file_modified().connect(&client, [&](int, RefFile&, const RefFileModification& notice) {
        // Counts notices that tell of shading and of nothing else.
        told += notice.changes == RefFileModification::Shading;
    });
    Ir_assign_shader(Ir_find_shader_by_name("gold"));
    // Two files are picked, but the wheel has nothing left to shade and must send no notice.
    EXPECT_EQ(told, 1);
    const auto wornBy = [](const RefFile* each) {
        const auto worn = REF_worn_shaders(*const_cast<RefFile*>(each)->object(0));
        return worn.empty() ? std::string() : Ir_get_entry_name(worn[0]);
    };
    EXPECT_EQ(wornBy(other), "gold");
    hearthPacketFile out;
    std::string stored = path;
    ASSERT_TRUE(out.storeAllModel(stored, true));

    // A third scene, and a fourth one that shows that.
    for (const char* next : {"third.wire", "fourth.wire"}) {
        SCOPED_TRACE(next);
        VO_Universe* empty = VO_createUniverse_nostage();
        VO_freeUniverse(&scene, false);
        VO_setUniverse(scene = empty);
        RefFile* shown = REF_import(stored);
        // In the fourth scene there is one more file in between, so the walk below goes down until
        // it meets a first child with a sibling: the wheel and the other file.
        ASSERT_TRUE(shown && shown->firstChild);
        while (!shown->firstChild->next) shown = shown->firstChild;
        // Both pointers led into the scene that was freed above and must be set anew in each
        // round.
        file = shown->firstChild, other = file->next;
        // The object keeps its number and is marked as gone, so the numbers of others would not
        // shift.
        EXPECT_TRUE(file->isObjectGone(0));
        EXPECT_FALSE(file->layerOfNumber(3)->isVisible());
        // The move was made on the fileset of the first scene. Here it must arrive through the
        // files above.
        EXPECT_EQ(file->worldMatrix().translation()[2], 7);
        EXPECT_EQ(wornBy(other), "gold");
        stored = folder + "/" + next;
        ASSERT_TRUE(out.storeAllModel(stored, true));
    }

    // The wheel has got other numbers since; the shaders of its own scene go when they are replaced here.
    makeData("other.wref", {}, nullptr, [](RefContents& contents) {
        // A new object comes in front, so the one that was number 0 is now number 1. What is kept
        // per object must grow alike: kinds, layers, groups, looks, boxes and name ends each get a
        // second entry.
        contents.kinds.insert(contents.kinds.begin(), 3);
        contents.layerOf.push_back(0), contents.groupOf.push_back(-1), contents.lookOf.push_back(-1);
        contents.boxes.push_back(contents.boxes[0]);
        contents.names = {'n', 0, 0}, contents.nameEnds = {2, 3};
    });
    VO_Universe* empty = VO_createUniverse_nostage();
    VO_freeUniverse(&scene, false);
    VO_setUniverse(scene = empty);
    RefFile* shown = REF_import(stored);
    ASSERT_TRUE(shown);
    while (!shown->firstChild->next) shown = shown->firstChild;
    other = shown->firstChild->next;
    ASSERT_EQ(other->contents()->numObjects(), 2);
    EXPECT_TRUE(REF_worn_shaders(*other->object(0)).empty());
    // The shader has stayed with its object, now number 1, and has not gone to the newcomer that
    // took over number 0.
    EXPECT_EQ(REF_worn_shaders(*other->object(1)).size(), 1);
}

TEST_F(Placements, LoseShadersThatAreDeleted) {
    RefFile* file = REF_import(makeData("a.wref", {}));
    const auto newShader = [](const char* name) {
        AR_ShaderInfo* shader = Ir_new_shader(nullptr);
        shader->name = name;
        return Ir_new_shader_entry(shader);
    };
    IR_ShaderEntry *const red = newShader("red"), *const blue = newShader("blue");
    PK_clear_picks();
    PK_pick_item(ITEM_REF_OBJECT, file->object(0), nullptr);
    const auto worn = [&] { return REF_worn_shaders(*file->object(0)); };
    Ir_assign_shader(static_cast<AR_ShaderInfo*>(red->record));
    Ir_layer_shader_on_picked(static_cast<AR_ShaderInfo*>(blue->record));
    // The uppermost shader comes first: blue was laid over red.
    EXPECT_EQ(worn(), (std::vector{blue, red}));
    // A shader worn by a reference counts as used, even with another one on top and no node of the
    // scene wearing it.
    EXPECT_TRUE(Ir_shader_entry_is_used(red));
    Ir_delete_shader_entry(blue);
    EXPECT_EQ(worn(), std::vector{red});
    Ir_delete_shader_entry(red);
    // When the last assigned shader goes, the object falls back on the default one and is not left
    // without.
    EXPECT_EQ(worn(), std::vector{Ir_get_default_shader()->entry});
}

TEST_F(Placements, CirclesEndAndFloodsAreRefused) {
    // Files of the same name that name each other by identifiers of former days: each is looked into anew.
    const RefNested toB = nested("b", {7}), toA = nested("a", {8});
    // This names a file that is not written yet. That does no harm, as nested files are looked up
    // at import.
    makeData("b.wref", {toA});
    RefFile* file = REF_import(makeData("a.wref", {toB}));
    ASSERT_TRUE(file);
    RefFile* const again = file->firstChild->firstChild;
    // The chain is a, b, a: the second a is still made, sharing the data of the first, and the
    // circle ends there because it gets no children.
    ASSERT_TRUE(again);
    EXPECT_EQ(again->source, file->source);
    EXPECT_FALSE(again->firstChild);

    std::string top;
    // Each file shows the one before it twice: f0 stands for 1 file, f1 for 3, f2 for 7, and f29
    // for 2^30 - 1, over a billion. Such an import has to be given up, not carried out.
    for (int i = 0; i < 30; ++i) {
        const RefNested next = nested("f" + std::to_string(i - 1), {9, unsigned(i)});
        top = makeData(("f" + std::to_string(i) + ".wref").c_str(),
                       i ? std::vector<RefNested>{next, next} : std::vector<RefNested>());
    }
    const std::string before = describe();
    int32_t status = hpfGood;
    EXPECT_FALSE(REF_import(top, &status));
    EXPECT_NE(status, hpfGood);
    // The refused import must leave nothing half made behind.
    EXPECT_EQ(describe(), before);
}

TEST_F(Placements, GoWithTheFileThatTheyStandFor) {
    RefFile* file = REF_import(makeData("a.wref", {}));
    RefFile* inner = REF_import(makeData("b.wref", {}));
    REF_put_file(*inner, *file->fileset, file);
    RefFileset* night = REF_new_alternative("Night");
    // The instance brings instances of the nested files along, and each points to the file that it
    // stands for.
    RefFile* instance = REF_put_instance(*file, *night);
    EXPECT_EQ(instance->firstChild->original, inner);
    const std::string before = describe();
    // The nested instance goes with inner, and one undo has to bring back both.
    edit([&] { REF_remove_file(*inner); });
    EXPECT_FALSE(instance->firstChild);
    undo();
    EXPECT_EQ(describe(), before);
    edit([&] { REF_remove_fileset(*file->fileset); });
    // The alternative itself stays, but is empty once the originals of its instances are gone.
    EXPECT_FALSE(night->first);
    undo();
    EXPECT_EQ(describe(), before);
    change(night, &RefFilesetSettings::colour, {true, {9, 8, 7, 6}});
    for (const char* name : {"Copy of Night", "Copy (2) of Night"}) {
        RefFileset* const copy = REF_copy_alternative(*night);
        EXPECT_EQ(copy->name, name);
        EXPECT_EQ(copy->colour, night->colour);
        // A copy refers to the original file, not to the instance in the alternative that it was
        // copied from.
        EXPECT_EQ(copy->first->firstChild->original, inner);
        // The first copy stays until after the loop, so that its name is taken when the second is
        // made. With the second removed again, the first is the last fileset in the list.
        if (copy->name.starts_with("Copy (")) REF_remove_fileset(*copy);
    }
    // Copying works for alternatives alone; the fileset with the original files gives null.
    EXPECT_FALSE(REF_copy_alternative(*file->fileset));
    REF_remove_fileset(*RefUniverse::current()->filesets.back());
    REF_remove_fileset(*night);
    EXPECT_EQ(RefUniverse::current()->filesets.size(), 1);
    for (const char* name : {"Alternative", "Alternative #2"}) EXPECT_EQ(REF_new_alternative("")->name, name);
    // The former Night has been removed, so its name is free and comes without a number.
    EXPECT_EQ(REF_new_alternative("Night")->name, "Night");
}

TEST_F(Placements, ComeBackAfterRandomEdits) {
    for (const char* name : {"a.wref", "b.wref", "c.wref"}) ASSERT_TRUE(REF_import(makeData(name, {})));
    REF_new_alternative("");
    // The fixed seed gives the same edits in each run, so a round that fails can be repeated.
    std::mt19937 random(5);
    // The count must be above 0, as it is a divisor; the two functions below look for an empty
    // list first.
    const auto below = [&](size_t count) { return random() % count; };
    const auto anyFileset = [&]() -> RefFileset& {
        auto& all = RefUniverse::current()->filesets;
        return all.empty() ? RefUniverse::current()->original() : *all[below(all.size())];
    };
    const auto anyFile = [&](RefFileset& fileset) -> RefFile* {
        std::vector<RefFile*> all;
        for (RefFile* file = fileset.first; file; file = nextFile(file)) all.push_back(file);
        return all.empty() ? nullptr : all[below(all.size())];
    };
    const auto editOnce = [&] {
        RefFileset &fileset = anyFileset(), &own = RefUniverse::current()->original();
        RefFile *const file = anyFile(fileset), *const ownFile = anyFile(own);
        // Draws 0 to 10, of which 10 goes to the default. A new case needs a higher count here, or
        // it takes the place of the default.
        switch (below(11)) {
            case 0:
                if (below(4) == 0 && file) REF_remove_file(*file);
                break;
            case 1:
                if (ownFile && fileset.isAlternative) REF_put_instance(*ownFile, fileset);
                break;
            case 2:
                // The parent drawn may be the file itself or one below it. The result is ignored,
                // since a refusal is as good an outcome as a move.
                if (ownFile) REF_put_file(*ownFile, own, anyFile(own));
                break;
            case 3:
                if (file) change(file, &RefPlacement::isVisible, !file->isVisible);
                break;
            case 4:
                if (file) change(file, &RefPlacement::transform, {{.translation = {double(below(9)), 0, 0}}});
                break;
            case 5:
                if (file && file->layer(1)) {
                    RefLayerSettings settings = file->layer(1)->settings();
                    settings.isVisible = !settings.isVisible;
                    REF_change_layer(*file->layer(1), settings);
                }
                break;
            case 6:
                if (file && file->object(0)) REF_remove_object(*file->object(0));
                break;
            case 7:
                REF_new_alternative("Night");
                break;
            case 8:
                if (below(3) == 0 && fileset.isAlternative) REF_remove_fileset(fileset);
                break;
            case 9:
                REF_set_name(fileset, below(2) ? "Night" : "Day");
                break;
            default:
                change(&fileset, &RefFilesetSettings::colour, {true, {uint8_t(below(9)), 0, 0, 0}});
        }
    };
    for (int round = 0; round < 300; ++round) {
        // Holds the state before the first step and after each of the four, five in all.
        std::vector<std::string> states = {describe()};
        for (int step = 0; step < 4; ++step) {
            // The four changes inside make up one step of undo, which is why one undo below has to
            // lead back a whole state.
            edit([&] {
                // So that there is a step, whatever the others come to.
                RefFileset& own = RefUniverse::current()->original();
                change(&own, &RefFilesetSettings::transform,
                       {{.translation = {0, 0, own.transform.translation[2] + 1}}});
                for (int i = 0; i < 3; ++i) editOnce();
            });
            states.push_back(describe());
        }
        // Starts at 4 and counts down before the body, so states 3, 2, 1 and 0 are compared; the
        // last state is where undo begins.
        for (size_t i = states.size() - 1; i-- > 0;) {
            undo();
            ASSERT_EQ(describe(), states[i]) << "round " << round;
        }
        for (size_t i = 1; i < states.size(); ++i) {
            redo();
            ASSERT_EQ(describe(), states[i]) << "round " << round;
        }
        // An edit outside of a step in each third round: the next round must cope with it and
        // takes its first state after it.
        if (round % 3 == 0) editOnce();
    }
}

}  // namespace
