/*
 * Stores a scene with references to other data, opens or merges it again, and checks that the
 * user's changes to them are still there. The fixture builds a car that shows further parts,
 * writes the current scene to `path`, and reads it back into a new or the present scene. Each
 * retrieval points `car` at the first file of the scene's own fileset, so file pointers taken
 * before `reopen()` must not be used after it. Many tests change the files on disk between storing
 * and reading, so the order of these steps is what they test. Whole scenes are compared as text,
 * by printing all that is collected for storing.
 */
#include "references/stored.h"

#include "../messages.h"
#include "../scene/scene.h"
#include "display/views/bookmarks.h"
#include "files/native/retrieve.h"
#include "fixture.h"
#include "picking/pick_lists.h"
#include "references/edits.h"
#include "references/looks.h"
#include "references/packing.h"
#include "scene/reference_kinds.h"
#include "shading/assignment.h"
#include "shading/records.h"
#include "system/nesting.h"

namespace {

using namespace qxDMD;

// Goes through the same collected records that storing relies on, so two scenes with equal text
// would bring back the same references. The universe must have its RefUniverse, as the result of
// `find` is dereferenced.
std::string describe(const VO_Universe* universe) {
    return qx::printFields(REF_collect(*RefUniverse::find(universe)));
}

class StoredReferences : public DataFiles {
 protected:
    /// Its head tells the second in which it was written.
    static std::string withoutTime(std::string bytes) {
        // The leading newline ties the match to the start of a line. What is erased runs from that
        // newline up to the next one, which stays: "a\nwritten 12\nb" becomes "a\nb".
        const size_t at = bytes.find("\nwritten ");
        EXPECT_NE(at, std::string::npos);
        return bytes.erase(at, bytes.find('\n', at + 1) - at);
    }
    /// A car with an axle, which has a wheel; the user has changed all of them, and shows another car at night.
    void showCar() {
        // `makeData` fills in the ids, so the parts have to be made before the data that name
        // them: wheel, then axle, then car.
        std::array<uint32_t, 4> wheel, axle;
        makeData("wheel.wref", {}, &wheel);
        makeData("axle.wref", {nested("wheel", wheel)}, &axle);
        car = REF_import(makeData("car.wref", {nested("axle", axle), nested("wheel", wheel, 0)}));
        ASSERT_TRUE(car && car->firstChild && car->firstChild->firstChild);
        // The negative scale mirrors the car, and x is stretched unlike y and z, so a placement
        // that lost its sign or its separate factors would show in the comparison.
        change(car, &RefPlacement::transform, {{.translation = {10, 0, 0}, .scale = {-2, 1, 1}}});
        change(car->firstChild, &RefPlacement::colour, {true, {1, 2, 3, 4}});
        RefFile* shown = car->firstChild->firstChild;
        // `REF_change_layer` takes a full set of settings. Starting from those in force leaves all
        // but the name and the visibility as they were.
        RefLayerSettings layer = shown->layerOfNumber(3)->settings();
        layer.name = "mine";
        layer.isVisible = false;
        REF_change_layer(*shown->layerOfNumber(3), layer);
        paint(*shown->object(0));
        REF_remove_object(*car->object(0));
        // The axle is hidden in the instance alone, after it was made, so the two filesets differ
        // and a mix-up between them would be noticed.
        RefFileset* night = REF_new_alternative("Night");
        change(REF_put_instance(*car, *night)->firstChild, &RefPlacement::isVisible, false);
        RefUniverse::current()->isVisible = false;
    }
    // The shader reaches the object by way of the pick list. Clearing it first keeps other picked
    // items from being painted too, and clearing it afterwards leaves no pick behind for the rest
    // of the test.
    static void paint(RefObject& object) {
        AR_ShaderInfo* paint = Ir_new_shader(nullptr);
        paint->name = "paint";
        Ir_new_shader_entry(paint);
        PK_clear_picks();
        PK_pick_item(ITEM_REF_OBJECT, &object, nullptr);
        Ir_assign_shader(paint);
        PK_clear_picks();
    }
    // Gives the name of the first shader worn, or an empty string if there is none, so that a test
    // can also check that an object was left unpainted.
    static std::string wornBy(RefObject& object) {
        const auto worn = REF_worn_shaders(object);
        return worn.empty() ? "" : Ir_get_entry_name(worn[0]);
    }
    // Writes to whatever `path` says at the time; some tests set it to another file first. A
    // failed ASSERT leaves this function but not the test that called it.
    void store() const {
        hearthPacketFile out;
        ASSERT_TRUE(out.storeAllModel(path, true)) << out.getStatus();
    }
    /// Into a scene of its own, which is current from then on.
    void reopen() {
        const nesting::Silence silence;
        // The old scene goes before the new one is made, and `scene` has to follow, since
        // `retrieve()` merges into it and the tests go on using it.
        VO_freeUniverse(&scene, false);
        VO_createUniverse_nostage();
        scene = VO_getUniverse();
        retrieve();
    }
    // Merges into `scene` without emptying it. In a new scene `car` becomes the file that was
    // read; in one that has files already it stays the first of those, and what was read comes
    // after it.
    void retrieve() const {
        hearthPacketFile in;
        retrieveAndMerge(in, path.c_str(), scene, true);
        ASSERT_EQ(in.getStatus(), hpfGood);
        car = RefUniverse::current()->original().first;
    }
    std::string path = References::path;
    // Mutable because `retrieve()` is const and sets it. It belongs to the scene, and is null if
    // the scene's own fileset is empty.
    mutable RefFile* car = nullptr;
};

TEST_F(StoredReferences, ComeBackAsTheyWere) {
    showCar();
    const std::string before = describe(scene);
    store();
    const std::string bytes = withoutTime(load(path));
    // Storing twice must give the same bytes but for the time: storing may neither change the
    // scene nor depend on something that differs from one run to the next.
    store();
    EXPECT_EQ(withoutTime(load(path)), bytes);
    reopen();
    EXPECT_EQ(describe(scene), before);
    // The scene's own fileset comes first, so "Night" is at 1. Its files must be tied to the new
    // `car`, not merely look like it: removing the car has to empty this fileset as well.
    RefFileset& night = *RefUniverse::current()->filesets.at(1);
    EXPECT_EQ(night.first->original, car);
    EXPECT_EQ(night.first->firstChild->source, car->firstChild->source);
    REF_remove_file(*car);
    EXPECT_FALSE(night.first);
}

TEST_F(StoredReferences, JoinThoseThatAreThere) {
    showCar();
    const auto bookmark = VB_create_bookmark("night");
    bookmark->fileSets.visible = {"Night"};
    store();
    // With its own eye and uuid, the bookmark here is a different one from that in the stored
    // file, and both are expected after the merge.
    bookmark->eye = {1, 2, 3};  // another view than the one that comes
    bookmark->uuid = qxOS::Uuid::generate().get();
    // Done after storing, so the fileset in memory is moved by 1 in z while the stored one is not.
    // The file that joins it must still end up at z = 0 in the world; taking over its placement
    // unchanged would put it at 1.
    change(car->fileset, &RefFilesetSettings::transform, {{.translation = {0, 0, 1}}});
    const qxLinear::AffineMatrix own = car->worldMatrix();
    retrieve();
    RefFile* const other = car->next;
    ASSERT_TRUE(other && !other->next);
    EXPECT_EQ(other->source, car->source);
    EXPECT_EQ(car->worldMatrix(), own);
    EXPECT_NEAR(other->worldMatrix().translation()[2], 0,
                1e-9);  // not the fileset's of the scene that it joins
    const auto& all = RefUniverse::current()->filesets;
    // Three, not four: the files of the incoming own fileset join the one that is there, while the
    // second "Night" stays apart under another name. The bookmark that came with it has to follow
    // that new name.
    ASSERT_EQ(all.size(), 3);
    EXPECT_EQ(all[1]->name, "Night");
    EXPECT_NE(all[2]->name, "Night");
    EXPECT_EQ(all[2]->first->original, other);
    ASSERT_EQ(scene->bookmarks.size(), 2);
    EXPECT_EQ(scene->bookmarks[0]->fileSets.visible, std::vector<std::string>{"Night"});
    EXPECT_EQ(scene->bookmarks[1]->fileSets.visible, std::vector{all[2]->name});
    // Each instance hangs on its own original, so removing the file that came empties the renamed
    // fileset and leaves the first "Night" alone.
    REF_remove_file(*other);
    EXPECT_FALSE(all[2]->first);
    EXPECT_TRUE(all[1]->first);
}

TEST_F(StoredReferences, KeepWhatWasSetWhileTheirDataAreGone) {
    showCar();
    const std::string before = describe(scene);
    store();
    for (const char* name : {"car", "axle", "wheel"})
        std::filesystem::rename(folder + "/" + name + ".wref", folder + "/" + name + ".away");
    reopen();
    EXPECT_FALSE(car->contents() || car->firstChild->contents());
    EXPECT_EQ(describe(scene), before);
    // Stored while no data can be read. The removed object, the layer's settings and the paint
    // must be carried over from what was read before, as there are no contents to work them out
    // from.
    store();
    for (const char* name : {"car", "axle", "wheel"})
        std::filesystem::rename(folder + "/" + name + ".away", folder + "/" + name + ".wref");
    reopen();
    // Once the data are back, the kept changes must take effect again: object 0, which `showCar()`
    // removed, is still gone.
    EXPECT_TRUE(car->contents() && car->isObjectGone(0));
    EXPECT_EQ(describe(scene), before);
}

/// A tyre in a wheel in a car, each in a folder of its own. Data files are often left out of what is copied.
TEST_F(StoredReferences, FindPartsOfPartsAfterAMove) {
    namespace fs = std::filesystem;
    const fs::path before = folder + "/before", after = folder + "/after";
    // Stores the current scene and puts an empty one in its place, so that the next file starts
    // with nothing from the one before.
    const auto storeAndLeave = [&](const fs::path& file) {
        hearthPacketFile out;
        ASSERT_TRUE(out.storeAllModel(file, true)) << out.getStatus();
        const nesting::Silence silence;
        VO_freeUniverse(&scene, false);
        VO_createUniverse_nostage();
        scene = VO_getUniverse();
    };
    const auto read = [&](const char* name) {
        hearthPacketFile in;
        retrieveAndMerge(in, (after / name).c_str(), scene, true);
        return RefUniverse::current()->original().first;
    };
    // The files removed in each round: none, then the wheel's data, then those of the tyre as
    // well. The scenes themselves stay, so the missing data have to come from them.
    const std::vector<const char*> missing[] = {
        {}, {"wheels/wheel.wire.wref"}, {"wheels/wheel.wire.wref", "tyres/tyre.wire.wref"}};
    for (const auto& files : missing) {
        SCOPED_TRACE(files.size());
        // The former round left a full folder here, and a rename onto that would fail. `before`
        // went away with the same rename, so its folders are made again.
        fs::remove_all(after);
        fs::create_directories(before / "tyres");
        fs::create_directories(before / "wheels");
        // The plate is the one object in all three scenes. The wheel's scene holds just the tyre's
        // reference, and the car's just the wheel's.
        show(DAG_new_surface_node(newPlate(), "tyre"));
        storeAndLeave(before / "tyres/tyre.wire");
        ASSERT_TRUE(REF_import(before / "tyres/tyre.wire"));
        storeAndLeave(before / "wheels/wheel.wire");
        ASSERT_TRUE(REF_import(before / "wheels/wheel.wire"));
        storeAndLeave(before / "car.wire");
        fs::rename(before, after);
        for (const char* const file : files) fs::remove(after / file);
        for (const char* const name : {"wheels/wheel.wire", "car.wire"}) {
            const RefFile* shown = read(name);
            ASSERT_TRUE(shown);
            // The wheel's scene shows the tyre directly, but in the car's scene the first file is
            // the wheel and the tyre is its child. Either way `shown` ends at the tyre, whose
            // single object is the plate.
            if (name[0] == 'c') shown = shown->firstChild;
            ASSERT_TRUE(shown && shown->contents()) << name;
            EXPECT_EQ(shown->contents()->numObjects(), 1);
            // Leaves an empty scene, so that the first file found by the next `read` is the one it
            // has read.
            storeAndLeave(folder + "/left.wire");
        }
    }
    // Now the tyre is gone altogether, scene and data, and the wheel's data are missing too.
    // Nothing is left to make the tyre from, and the user has to be told. `told` must exist before
    // the reading starts.
    fs::remove_all(after / "tyres");
    fs::remove(after / "wheels/wheel.wire.wref");
    const Messages told;
    read("car.wire");
    EXPECT_TRUE(told.have("Could not find reference file"));
}

/// As many objects and layers as there are names, each object on the layer of the same place.
auto named(std::vector<std::string> layers, std::vector<std::string> objects) {
    // Captures by value, as the function returned is called after the parameters of `named` have
    // gone.
    return [=](RefContents& contents) {
        contents.layers.assign(layers.size(), {});
        for (size_t i = 0; i < layers.size(); ++i) {
            contents.layers[i].name = layers[i];
            // Numbers start at 1 while places start at 0, so the first name belongs to
            // `layerOfNumber(1)`.
            contents.layers[i].number = static_cast<int32_t>(i + 1);
        }
        const size_t count = objects.size();
        // These arrays run in parallel, with one entry for each object, and must be as long as
        // `objects`.
        contents.kinds.assign(count, 3);
        contents.layerOf.assign(count, 0);
        contents.groupOf.assign(count, -1);
        contents.lookOf.assign(count, -1);
        contents.boxes.assign(count, {0, 0, 0, 1, 1, 0});
        contents.nameEnds.clear();
        contents.names.clear();
        for (const std::string& name : objects) {
            // Names lie one after the other, each with its closing zero, and `nameEnds` holds the
            // place just behind that zero. For "door", "wheel", "wheel" the ends are 5, 11 and 17.
            contents.names.insert(contents.names.end(), name.c_str(), name.c_str() + name.size() + 1);
            contents.nameEnds.push_back(static_cast<uint32_t>(contents.names.size()));
        }
    };
}

TEST_F(StoredReferences, FindLayersAndObjectsOfDataThatWereMadeAnew) {
    std::array<uint32_t, 4> uuid;
    const std::string file =
        makeData("a.wref", {}, &uuid, named({"paint", "glass"}, {"door", "wheel", "wheel"}));
    car = REF_import(file);
    for (const int number : {1, 2}) {
        RefLayerSettings layer = car->layerOfNumber(number)->settings();
        layer.name = "mine " + std::to_string(number);
        REF_change_layer(*car->layerOfNumber(number), layer);
    }
    REF_remove_object(*car->object(2));
    paint(*car->object(0));
    const auto bookmark = VB_create_bookmark("view");
    bookmark->files.visible = {{"Reference Files", uuid}};
    bookmark->fileLayers.visible = {{{"Reference Files", uuid}, 1}, {{"Reference Files", uuid}, 2}};
    store();
    // Same path, other contents: "paint" moves from layer 1 to 3, "glass" is gone, and the door
    // moves from object 0 to 3. What the user set has to be matched by name, not by number.
    makeData("a.wref", {}, &uuid, named({"new", "more", "paint"}, {"wheel", "roof", "wheel", "door"}));
    reopen();
    EXPECT_EQ(car->source->uuid, uuid);
    // The settings of "glass" have no layer to go to and are dropped. Those of "paint" are now at
    // number 3, and the bookmark's layers below go the same way: 1 becomes 3, and 2 disappears.
    ASSERT_EQ(car->layers.size(), 1);
    EXPECT_EQ(car->layerOfNumber(3)->name(), "mine 1");
    // One bit for each object: 4 is 1 << 2, so object 2 is gone. It is the second "wheel" in the
    // new list as in the old; objects with the same name are told apart by their order.
    EXPECT_EQ(car->goneObjects, std::vector<uint64_t>{4});
    EXPECT_EQ(wornBy(*car->object(3)), "paint");
    EXPECT_EQ(wornBy(*car->object(0)), "");
    const auto& now = VO_getUniverse()->bookmarks.at(0);
    EXPECT_EQ(now->files.visible.at(0).second, uuid);
    EXPECT_EQ(now->fileLayers.visible,
              (std::vector<ViewBookMark::FileLayer>{{{"Reference Files", uuid}, 3}}));
}

TEST_F(StoredReferences, FindDataThatAreImportedAgain) {
    car = REF_import(makeData("a.wref", {}, nullptr, named({"paint", "glass"}, {"door", "wheel", "wheel"})));
    RefLayerSettings glass = car->layerOfNumber(2)->settings();
    glass.isVisible = false;
    REF_change_layer(*car->layerOfNumber(2), glass);
    REF_remove_object(*car->object(2));
    paint(*car->object(0));
    store();
    // With the data gone, the reopened file has nothing but what was stored. Importing the same
    // path later must fill that file and return it, rather than put a second one beside it.
    std::filesystem::remove(folder + "/a.wref");
    reopen();
    EXPECT_FALSE(car->contents());
    int32_t status = -1;
    EXPECT_EQ(
        REF_import(makeData("a.wref", {}, nullptr, named({"glass", "paint"}, {"wheel", "door", "wheel"})),
                   &status),
        car);
    EXPECT_EQ(status, hpfGood);
    ASSERT_TRUE(car->contents());
    EXPECT_FALSE(car->next);
    // The hidden "glass" was layer 2 and is now 1, the door went from object 0 to 1, and the
    // second "wheel" is still object 2, hence the 4.
    EXPECT_FALSE(car->layerOfNumber(1)->isVisible());
    EXPECT_TRUE(car->layerOfNumber(2)->isVisible());
    EXPECT_EQ(car->goneObjects, std::vector<uint64_t>{4});
    EXPECT_EQ(wornBy(*car->object(1)), "paint");
}

TEST_F(StoredReferences, FollowWhatTheirScenesShowNow) {
    std::array<uint32_t, 4> a, b, c;
    makeData("a.wref", {}, &a), makeData("b.wref", {}, &b), makeData("c.wref", {}, &c);
    car = REF_import(makeData("car.wref", {nested("a", a), nested("b", b), nested("b", b)}));
    RefFile* own = REF_import(makeData("own.wref", {}));
    // Puts a file of the user's own below the car. It isn't in the car's data, so it must stay
    // when the children are matched with newer data.
    REF_put_file(*own, *car->fileset, car);
    // The children are a, b, b, own, so this is the second b. The two have the same source and can
    // be told apart by their order alone.
    RefFile* const second = car->firstChild->next->next;
    change(second, &RefPlacement::transform, {{.translation = {7, 0, 0}}});
    change(second->prev, &RefPlacement::isVisible, false);
    // Made after the changes above, so its copy starts with the first b hidden and the second at x
    // = 7. Then the first b is moved here only.
    RefFileset* night = REF_new_alternative("Night");
    REF_put_instance(*car, *night);
    change(night->first->firstChild->next, &RefPlacement::transform, {{.translation = {0, 7, 0}}});
    store();

    // One has gone, one is new, and all that stay have moved.
    std::vector<RefNested> shown = {nested("c", c), nested("b", b), nested("b", b)};
    for (RefNested& each : shown) each.shown.transform.translation[2] = 5;
    makeData("car.wref", shown);
    reopen();
    const auto places = [](const RefFile* file) {
        std::string text;
        for (file = file->firstChild; file; file = file->next) {
            const auto& at = file->transform.translation;
            text += std::filesystem::path(file->source->dataPath).stem().string();
            for (int k = 0; k < 3; ++k) text += ' ' + std::to_string(int(at[k]));
            text += file->isVisible ? "; " : " hidden; ";
        }
        return text;
    };
    // The first b was merely hidden, so it follows the new data to z = 5. The second was moved by
    // the user and stays at x = 7. The new c stands first, as in the data.
    EXPECT_EQ(places(car), "c 0 0 5; b 0 0 5 hidden; b 7 0 0; own 0 0 0; ");
    night = RefUniverse::current()->filesets.at(1);
    // Here both b keep their places, since each had one of its own, and the new c is added at the
    // end. It must be tied to the c in the scene's own fileset.
    EXPECT_EQ(places(night->first), "b 0 7 0 hidden; b 7 0 0; own 0 0 0; c 0 0 5; ");
    EXPECT_EQ(night->first->lastChild->original, car->firstChild);

    // It shows itself.
    makeData("car.wref", {nested("car", {1})});
    reopen();
    EXPECT_EQ(places(car), "car 0 0 0; own 0 0 0; ");
    EXPECT_FALSE(car->firstChild->firstChild);
}

/// The lorry shows its trailer, and that the lorry: the circle ends there, and would be seen twice if that one showed anything.
TEST_F(StoredReferences, EndACircleWithNothing) {
    makeData("trailer.wref", {nested("lorry", {1})});
    car = REF_import(makeData("lorry.wref", {nested("trailer", {1})}));
    REF_put_instance(*car, *REF_new_alternative("Night"));
    const auto expectOneOfEach = [&](const char* when) {
        SCOPED_TRACE(when);
        for (const RefFileset* fileset : RefUniverse::current()->filesets) {
            // One object from the lorry and one from the trailer. The inner lorry is there as a
            // file but adds nothing.
            EXPECT_EQ(countObjects(*fileset->first), 2);
            RefFile* const last = fileset->first->firstChild->firstChild;
            ASSERT_TRUE(last);
            EXPECT_FALSE(last->firstChild);
            EXPECT_EQ(last->status(), RefStatus::Unknown);
        }
    };
    expectOneOfEach("imported");
    store();
    reopen();
    expectOneOfEach("read");
}

TEST_F(StoredReferences, ShowAChangedSceneAsItIsNow) {
    // Builds the wheel in a scene of its own, which has to be current while nodes are added and
    // stored. The test's scene is made current again before the other is freed.
    const auto storeWheel = [&](const std::vector<const char*>& names) {
        VO_Universe* other = VO_createUniverse_nostage();
        VO_setUniverse(other);
        for (const char* name : names) show(DAG_new_spline_node(newOutline(1, 2), name));
        hearthPacketFile out;
        EXPECT_TRUE(out.storeAllModel(folder + "/wheel.wire", true));
        VO_setUniverse(scene);
        VO_freeUniverse(&other, false);
    };
    storeWheel({"tyre"});
    car = REF_import(folder + "/wheel.wire");
    ASSERT_TRUE(car);
    change(car, &RefPlacement::transform, {{.translation = {7, 0, 0}}});
    store();
    // The scene was stored when the wheel had one object. It must come back with the two there are
    // now, and still at x = 7.
    storeWheel({"tyre", "rim"});
    reopen();
    ASSERT_TRUE(car && car->contents());
    EXPECT_EQ(car->contents()->numObjects(), 2);
    EXPECT_EQ(car->status(), RefStatus::UpToDate);
    EXPECT_EQ(car->transform.translation[0], 7);

    // What was moved away and comes back unchanged is taken up.
    store();
    const auto move = [&](const std::string& from, const std::string& to) {
        // The scene and its data move together, so what comes back is just what was known before.
        for (const char* suffix : {"", ".wref"})
            std::filesystem::rename(folder + from + suffix, folder + to + suffix);
    };
    move("/wheel.wire", "/away");
    reopen();
    ASSERT_FALSE(car->contents());
    move("/away", "/wheel.wire");
    EXPECT_EQ(REF_import(folder + "/wheel.wire"), car);
    EXPECT_TRUE(car->contents());
}

/// A garage that is shown has moved the wheel of its car.
TEST_F(StoredReferences, KeepWhatAnotherSceneChangedInAPartThatIsStoredAgain) {
    const auto storeScene = [&](const std::string& name, const std::function<void()>& fill) {
        VO_Universe* other = VO_createUniverse_nostage();
        VO_setUniverse(other);
        fill();
        hearthPacketFile out;
        EXPECT_TRUE(out.storeAllModel(folder + name, true));
        VO_setUniverse(scene);
        VO_freeUniverse(&other, false);
    };
    const auto addLine = [] { show(DAG_new_spline_node(newOutline(1, 2), "line")); };
    const auto fillCar = [&] { addLine(), REF_import(folder + "/wheel.wire"); };
    storeScene("/wheel.wire", addLine);
    storeScene("/car.wire", fillCar);
    storeScene("/garage.wire", [&] {
        // The 9 is a change made in the garage's scene. Neither the car's nor the wheel's scene
        // knows of it, so it can be lost when either of them is read anew.
        change(REF_import(folder + "/car.wire")->firstChild, &RefPlacement::transform,
               {{.translation = {0, 0, 9}}});
    });
    RefFile* const garage = REF_import(folder + "/garage.wire");
    ASSERT_TRUE(garage);
    store();
    const auto expectMoved = [&](const char* when) {
        // Reads the same stored scene each time, while the changes on disk add up from one call to
        // the next.
        reopen();
        // `car` is the garage here, its child the car, and the child of that the wheel.
        const RefFile* const wheel = car->firstChild->firstChild;  // `car` is the first file
        ASSERT_TRUE(wheel);
        EXPECT_EQ(wheel->transform.translation[2], 9) << when;
    };
    storeScene("/car.wire", [&] { fillCar(), addLine(); });
    expectMoved("another car");
    storeScene("/wheel.wire", [&] { addLine(), addLine(); });
    expectMoved("another wheel");
    // The car's data have to be made again from its scene, and the garage's change must survive
    // that too.
    std::filesystem::remove(folder + "/car.wire.wref");
    expectMoved("the car's data are gone");
}

/// Files that have gone or moved since a scene was stored that shows a car, which has a wheel.
TEST_F(StoredReferences, FindTheirDataWhereverTheirScenesAre) {
    namespace fs = std::filesystem;
    const std::string old = folder + "/old", now = folder + "/now";
    // Each case is one change on disk. Where `imported` is null, the scene has to find its data
    // unaided; otherwise the car stays empty until the user imports it from its new place.
    const struct {
        const char* what;
        std::function<void()> change;
        std::string in;        ///< where it is found
        const char* imported;  ///< by hand, before that
    } kCases[] = {
        {"data gone", [&] { fs::remove(old + "/car.wire.wref"); }, old, nullptr},
        {"data of the wheel gone", [&] { fs::remove(old + "/wheel.wire.wref"); }, old, nullptr},
        {"data cut off", [&] { fs::resize_file(old + "/car.wire.wref", 500); }, old, nullptr},
        {"all moved", [&] { fs::rename(old, now); }, now, nullptr},
        {"all moved, without data",
         [&] {
             // The scene that shows the car moves along with it, so the old paths lead nowhere and
             // the files lie beside the scene as before.
             fs::rename(old, now);
             for (const char* name : {"/car.wire.wref", "/wheel.wire.wref"}) fs::remove(now + name);
         },
         now, nullptr},
        {"the car moved",
         [&] {
             // Just the car moves. The wheel stays in the old folder and must still be found from
             // there, as two objects are expected below.
             fs::create_directory(now);
             for (const char* name : {"/car.wire", "/car.wire.wref"}) fs::rename(old + name, now + name);
         },
         now, "/car.wire"},
        {"the car moved, without data",
         [&] {
             fs::create_directory(now);
             fs::rename(old + "/car.wire", now + "/car.wire");
             fs::remove(old + "/car.wire.wref");
         },
         now, "/car.wire"},
    };
    const auto start = [&] {
        const nesting::Silence silence;
        VO_freeUniverse(&scene, false);
        VO_createUniverse_nostage();
        scene = VO_getUniverse();
    };
    for (const auto& each : kCases) {
        SCOPED_TRACE(each.what);
        for (const std::string& gone : {old, now}) fs::remove_all(gone);
        fs::create_directory(old);
        // In this order because each scene imports the one before it. The last, own.wire, is the
        // one that is opened again.
        for (const char* name : {"/wheel.wire", "/car.wire", "/own.wire"}) {
            start();
            show(DAG_new_spline_node(newOutline(1, 2), "line"));
            // Compared as a std::string, since `==` on two char pointers would compare addresses.
            if (name == std::string("/car.wire")) {
                ASSERT_TRUE(REF_import(old + "/wheel.wire"));
            }
            if (name == std::string("/own.wire")) {
                car = REF_import(old + "/car.wire");
                ASSERT_TRUE(car && car->firstChild);
                change(car, &RefPlacement::transform, {{.translation = {7, 0, 0}}});
            }
            path = old + name;
            store();
        }
        each.change();
        // own.wire has moved if the whole folder was renamed and stayed if only the car was, so
        // look where it is.
        path = (fs::exists(old + "/own.wire") ? old : now) + "/own.wire";
        reopen();
        if (each.imported) {
            EXPECT_FALSE(car->contents());
            EXPECT_EQ(REF_import(now + each.imported), car);
        }
        ASSERT_TRUE(car);
        EXPECT_FALSE(car->next);
        EXPECT_EQ(car->status(), RefStatus::UpToDate);
        EXPECT_EQ(car->source->dataPath, each.in + "/car.wire.wref");
        EXPECT_EQ(car->transform.translation[0], 7);
        // One line from the car and one from the wheel. The line in own.wire belongs to the scene
        // itself and isn't counted.
        EXPECT_EQ(countObjects(*car), 2);
        EXPECT_TRUE(car->picture(0));
    }
}

/// As scenes were stored whose own fileset had been deleted, or came back beside another one.
TEST_F(StoredReferences, ComeBackWhateverFilesetsAreTheScenesOwn) {
    showCar();
    const RefStored whole = REF_collect(*RefUniverse::current());
    // The first leaves the records as they are and sets what is expected. The second leaves the
    // scene without a fileset of its own, and the third gives it two. Files name their fileset by
    // index, so with one put in front all of them go up by 1.
    void (*const changes[])(RefStored&) = {
        [](RefStored&) {},
        [](RefStored& s) { s.filesets[0].isAlternative = true; },
        [](RefStored& s) {
            s.filesets.insert(s.filesets.begin(), s.filesets[0]);
            for (RefStoredFile& file : s.files) ++file.fileset;
        },
    };
    std::string expected;
    for (const auto& change : changes) {
        VO_Universe* other = VO_createUniverse_nostage();
        RefStored stored = whole;
        change(stored);
        REF_bring_back(stored, "");
        if (expected.empty()) expected = describe(other);
        EXPECT_TRUE(describe(other) == expected) << "number " << &change - changes;
        VO_freeUniverse(&other, false);
        VO_setUniverse(scene);
    }
}

TEST_F(StoredReferences, DamagedRecordsBringNothing) {
    showCar();
    const RefStored whole = REF_collect(*RefUniverse::current());
    // Each breaks one rule that the records keep: a source or fileset that doesn't exist, a file
    // that is its own parent, a parent listed after its child, a child in another fileset than its
    // parent, or an original that doesn't fit the file's fileset.
    void (*const spoils[])(RefStored&) = {
        [](RefStored& s) { s.files[0].source = 99; },      [](RefStored& s) { s.files[0].fileset = -1; },
        [](RefStored& s) { s.files[0].parent = 0; },       [](RefStored& s) { s.files[1].parent = 2; },
        [](RefStored& s) { s.files[1].fileset = 1; },      [](RefStored& s) { s.files[1].original = 0; },
        [](RefStored& s) { s.files.back().original = 3; },
    };
    for (const auto& spoil : spoils) {
        VO_Universe* other = VO_createUniverse_nostage();
        RefStored stored = whole;
        spoil(stored);
        REF_bring_back(stored, "");
        // One bad record rejects the whole set, with a single problem noted, instead of bringing
        // back a part of it.
        EXPECT_TRUE(RefUniverse::current()->filesets.empty()) << "number " << &spoil - spoils;
        EXPECT_EQ(RefUniverse::current()->problems.size(), 1);
        VO_freeUniverse(&other, false);
        VO_setUniverse(scene);
    }
}

TEST_F(StoredReferences, ArePackedAndOpenElsewhere) {
    showCar();
    std::filesystem::create_directory(folder + "/other");
    // A second car.wref from another folder. Both go into one folder when packed, so one of them
    // has to get another name, car-1.wref.
    ASSERT_TRUE(REF_import(makeData("other/car.wref", {})));
    const std::string pack = folder + "/pack.v1";
    {
        // Holds until the end of the block. `REF_pack` returns true when it fails, and a failed
        // pack must not leave its folder behind.
        const FullDisk disk(2000);
        EXPECT_TRUE(REF_pack(pack));
    }
    EXPECT_FALSE(std::filesystem::exists(pack));
    const std::string before = describe(scene);
    ASSERT_FALSE(REF_pack(pack + "/"));
    EXPECT_EQ(describe(scene), before);
    ASSERT_FALSE(REF_pack(pack));  // in place of the former

    const std::string moved = folder + "/moved";
    std::filesystem::rename(pack, moved);
    // With the original data gone, what is shown after reopening can only come from the pack.
    for (const char* name : {"car.wref", "axle.wref", "wheel.wref", "other"})
        std::filesystem::remove_all(folder + "/" + name);
    path = moved + "/pack.wire";
    reopen();
    // Car, axle and wheel have one object each, and `showCar()` removed the car's, which leaves 2.
    EXPECT_EQ(countObjects(*car), 2);
    EXPECT_EQ(car->source->dataPath, moved + "/car.wref");
    EXPECT_EQ(car->next->source->dataPath, moved + "/car-1.wref");
    // The scene, two cars, the axle and the wheel.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(moved), {}), 5);

    // Packed again where its files lie, but for one that is gone.
    const std::string bytes = load(path);
    std::filesystem::remove(moved + "/axle.wref");
    // It must fail as the axle can't be copied, and the scene already in the folder has to stay as
    // it was, byte for byte.
    EXPECT_TRUE(REF_pack(moved));
    EXPECT_EQ(load(path), bytes);
}

TEST_F(StoredReferences, AreStoredWithOtherPaths) {
    EXPECT_EQ(REF_paths(), "");
    std::array<uint32_t, 4> a, b;
    REF_import(makeData("a.wref", {}, &a));
    REF_import(makeData("b.wref", {}, &b));
    const std::string first = qxOS::Uuid(a).asString(), second = qxOS::Uuid(b).asString();
    // Pairs of id and path, all joined by commas, in the order in which the files were imported.
    const std::string before = first + ',' + folder + "/a.wref," + second + ',' + folder + "/b.wref";
    EXPECT_EQ(REF_paths(), before);
    std::filesystem::create_directory(folder + "/data");
    std::filesystem::copy_file(folder + "/b.wref", folder + "/data/b.wref");
    std::string changed;
    // Returns false when it succeeds. An id that isn't in the scene is passed over, so `changed`
    // lists b alone.
    ASSERT_FALSE(REF_store_with_paths(path, {{second, "data/b.wref"}, {"none", "c"}}, changed));
    EXPECT_EQ(changed, second + ",data/b.wref");
    // The other path goes into the stored file alone; the open scene keeps its own until it is
    // read again. The relative path then comes back as a full one.
    EXPECT_EQ(REF_paths(), before);
    reopen();
    EXPECT_EQ(REF_paths(), first + ',' + folder + "/a.wref," + second + ',' + folder + "/data/b.wref");
    EXPECT_TRUE(REF_store_with_paths(folder + "/none/a.wire", {}, changed));
}

}  // namespace
