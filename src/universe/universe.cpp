/*
 * Keeps the list of universes and the three roles among them: current, window and environment.
 * Many functions here work on the current universe without being told which, so whoever deals with
 * another one makes it current first and goes back afterwards. Members that the accessors serve
 * are made when they are first asked for. A universe ends in VO_freeUniverse, which empties its
 * scene, takes it out of the list and hands the memory to a record that may outlive the call, as
 * programs can delete universes while others still work on them.
 */
#include "universe/universe.h"

#include <utility>
#include <vector>

#include "application/undo.h"
#include "commands/playback.h"
#include "display/views/windows.h"
#include "events/events.h"
#include "events/listeners.h"
#include "picking/pick_lists.h"
#include "scene/edits.h"
#include "scene/hanging/hangers.h"
#include "scene/layers/categories.h"
#include "scene/layers/table.h"
#include "scene/node.h"
#include "scene/places/construction_plane.h"
#include "scene/sets/sets.h"
#include "shading/shader_entries.h"
#include "system/nesting.h"
#include "universe/asks.h"
#include "universe/managers.h"
#include "universe/names.h"
#include "universe/stages.h"

VO_Universe::VO_Universe() : managers(std::make_unique<PerUniverseManagerBlock>()) {}
// The hangers are a plain list that no smart pointer owns. MO_delete_all sets the pointer to null
// when it frees them, so they don't go twice.
VO_Universe::~VO_Universe() {
    free_hanger_list(hangers);
}

// ---- The list, and the current universe

namespace {

// The roles don't depend on each other, and each may be null.
struct {
    VO_Universe* first = nullptr;
    VO_Universe* last = nullptr;
    VO_Universe* current = nullptr;
    VO_Universe* window = nullptr;
    VO_Universe* environment = nullptr;
} universes;

// The roles go first, as a universe that was allocated but not inserted may have one too. Such a
// universe has no `prev` and isn't the first, which is how it is told from the head of the list.
void unlink(VO_Universe* universe) {
    for (VO_Universe** role : {&universes.current, &universes.window, &universes.environment})
        if (*role == universe) *role = nullptr;
    if (!universe->prev && universes.first != universe) return;  // it never was in the list
    (universe->prev ? universe->prev->next : universes.first) = universe->next;
    (universe->next ? universe->next->prev : universes.last) = universe->prev;
}

}  // namespace

// The universe is not in the list and has no name, world or stage. VO_insertUniverse adds the
// first of these, and its callers the others.
VO_Universe* VO_allocUniverse() {
    MSG_startListening();
    return new VO_Universe;
}

namespace {

/// The record of a scene waits as those of its nodes do, until nobody looks at them any more. When a program deletes a stage in
/// answer to a change of it, that is when another one goes.
struct FreedUniverse final : qxUndo::Command {
    explicit FreedUniverse(VO_Universe* universe) : m_universe(universe) {}
    // A universe freed in answer to a program's handler is only put aside. Say A goes that way and
    // B is freed later outside of handlers: A waits in the list, B joins it, and then both are
    // destroyed.
    ~FreedUniverse() override {
        static std::vector<std::unique_ptr<VO_Universe>> waiting;
        waiting.push_back(std::move(m_universe));
        if (!m_isAnswer) waiting.clear();
    }
    bool apply() override { return true; }
    // A freed scene can't be brought back.
    bool undo() override { return false; }

 private:
    std::unique_ptr<VO_Universe> m_universe;
    // Taken when the universe is freed, and not when the record goes, which may be at a quite
    // different moment.
    const bool m_isAnswer = nesting::programHandlers > 0;
};

}  // namespace

// The record owns the universe from here on.
void VO_deallocUniverse(VO_Universe* universe) {
    const qxHearthBase::RecordsStay stay;
    qxHearthBase::RecordsStay::finish(std::make_unique<FreedUniverse>(universe));
}

VO_Universe* VO_insertUniverse() {
    VO_Universe* universe = VO_allocUniverse();
    universe->prev = universes.last;
    (universes.last ? universes.last->next : universes.first) = universe;
    universes.last = universe;
    // Only true when the list was empty. The first universe gets the window role by assignment,
    // because it has no window layers yet and VO_setWindowUniverse would refuse it. The
    // environment role is left free until somebody asks for it.
    if (universes.first == universe) {
        VO_assignWindowUniverse(universe);
        VO_setUniverse(universe);
        VO_activateCurrentUniverse();
    }
    return universe;
}

// While the scene goes its universe is current: the names of its nodes are released there.
void VO_freeUniverse(VO_Universe** universe, bool sendEvents) {
    if (!universe || !*universe) return;
    VO_Universe* freed = *universe;
    // This may be the freed universe itself. Then unlink() leaves none current.
    VO_Universe* before = VO_getUniverse();
    if (sendEvents) MSG_send_universe_pre_delete(freed);
    if (freed->world)
        VO_undo_call_unsupported("VO_freeUniverse");  // which ends in the scene that it began in
    VO_setUniverse(freed);
    if (freed->world) {
        const qxHearthBase::Unrecorded unrecorded;
        freed->shaders.reset();  // with the nodes that place textures, which no deletion of nodes takes along
        if (sendEvents) MSG_send_delete_all(1);
        // Set again after each message, since a program may have changed the current universe, and
        // the names would be released in the wrong one.
        VO_setUniverse(freed);
        // The world itself stays for now, so that programs which answer the message still find a
        // scene. What they add to it goes with the second pass below.
        DAG_delete_list(DAG_get_next(freed->world));
        VO_setUniverse(freed);
        if (sendEvents) MSG_send_delete_all(0);
        VO_setUniverse(freed);           // whatever programs did in answer,
        const nesting::Silence silence;  // and what they added goes without another word
        DAG_delete_list(DAG_get_next(freed->world));
        // The member is null before the deletion starts. MO_delete_all takes that as the sign that
        // its universe is gone.
        DAG_delete_node(std::exchange(freed->world, nullptr));
    }
    Ar_Release_Name(VO_getUniverseNameSpace(), freed->name.c_str());
    // In this order, because unlink() clears the current role if it came back to the freed
    // universe. The other way round it would point to a universe that is no longer listed.
    VO_setUniverse(before);
    unlink(freed);
    // The universe has left the list, but its memory is still there for those who hear of it.
    if (sendEvents) MSG_send_universe_deleted(freed);
    VO_deallocUniverse(freed);
    *universe = nullptr;
}

void MO_delete_all() {
    static const VO_Universe* emptied = nullptr;
    VO_Universe* universe = VO_getUniverse();
    if (!universe || universe == emptied) return;  // a program that hears of a deletion wants all to go
    // Keeps the outer call's universe. If a program goes from A to B during the deletion and
    // empties B as well, A is noted again afterwards, and a further call for A still returns at
    // once.
    const VO_Universe* outer = std::exchange(emptied, universe);
    VO_undo_call_unsupported("MO_delete_all");
    const qxHearthBase::Unrecorded unrecorded;
    // Separate steps, so that the loop below can look between them whether the universe still
    // exists and which one is current.
    static constexpr void (*steps[])(VO_Universe*) = {
        [](VO_Universe*) { MO_cplane_set_active(false), MO_cplane_reset(); },
        [](VO_Universe*) { PK_clear_picks(); },
        [](VO_Universe*) { Ir_delete_all_shaders(); },  // they have nodes in the scene
        [](VO_Universe*) { MSG_send_delete_all(1); },
        [](VO_Universe* scene) { DAG_delete_list(DAG_get_next(scene->world)); },
        WIN_delete_windows,
        [](VO_Universe*) { MSG_send_delete_all(0); },
        [](VO_Universe*) { ST_deleteAllSets(); },
        [](VO_Universe*) { MO_delete_own_categories(); },
        [](VO_Universe*) { MO_performance.evaluationsPerUpdate = 1; },
        [](VO_Universe* scene) { free_hanger_list(std::exchange(scene->hangers, nullptr)); },
    };
    // Programs hear of each, and may go to another stage, or delete this one.
    const qxHearthBase::RecordsStay stay;
    for (const auto& step : steps) {
        // A program has deleted the universe. The records that stay keep its memory, so the
        // question itself can be asked.
        if (!universe->world) break;
        const VO_Universe* const chosen = VO_getUniverse();
        VO_setUniverse(universe);
        step(universe);
        // A program that went to another universe during the step keeps its choice. If it went to
        // B, the next step finds B as `chosen`, works on the emptied universe and goes back to B,
        // provided that B is still listed.
        if (VO_getUniverse() == universe) VO_returnToUniverse(chosen);
    }
    emptied = outer;
}

VO_Universe* VO_getFirstUniverse() {
    return universes.first;
}
VO_Universe* VO_getNextUniverse(const VO_Universe* universe) {
    return universe ? universe->next : nullptr;
}
VO_Universe* VO_findUniverse(const char* name) {
    if (!name) return nullptr;
    VO_Universe* universe = universes.first;
    while (universe && universe->name != name) universe = universe->next;
    return universe;
}

VO_Universe* VO_getUniverse() {
    return universes.current;
}
// Moves the pointer and nothing else. VO_changeUniverse also clears the picks, switches the
// managers and sends the messages.
void VO_setUniverse(VO_Universe* universe) {
    universes.current = universe;
}
// The pointer is compared and not followed, so it may belong to a deleted universe, in which case
// the current one stays. Null leaves none current.
void VO_returnToUniverse(const void* universe) {
    VO_Universe* listed = VO_getFirstUniverse();
    while (listed && listed != universe) listed = listed->next;
    if (listed || !universe) VO_setUniverse(listed);
}
// Compares addresses only, so a deleted universe may be asked about. The answer means something
// only while the records stay, or a new universe could have got the same address.
bool VO_isListed(const VO_Universe* universe) {
    const VO_Universe* listed = universes.first;
    while (listed && listed != universe) listed = listed->next;
    return listed;
}

bool VO_hasSeveralUniverses() {
    return universes.first && universes.first->next;
}

VO_Universe* VO_getWindowUniverse() {
    return universes.window;
}
void VO_setWindowUniverse(VO_Universe* universe) {
    if (!WIN_find_layer(universe, WIN_MAIN_LAYER)) return;
    universes.window = universe;
    // The current window may belong to the universe that had the role before.
    setVorelCurrentWindow(nullptr);
}
// For a universe that has no window layers yet, and for null, where the role becomes free.
void VO_assignWindowUniverse(VO_Universe* universe) {
    universes.window = universe;
}

VO_Universe* VO_getEnvironmentUniverse() {
    // Asking fills a free role for good, with no word to the managers. VO_deleteUniverse calls
    // this for that effect alone.
    if (!universes.environment) universes.environment = universes.current;
    return universes.environment;
}
void VO_setEnvironmentUniverse(VO_Universe* universe) {
    // The role has moved before the managers hear of it, so one that asks for the environment
    // universe gets the new one.
    VO_Universe* before = std::exchange(universes.environment, universe);
    if (before) before->managers->environmentLost(before);
    if (universe) universe->managers->environmentGained(universe);
}

// ---- Members

Dag_node* VO_getWorld() {
    return universes.current ? universes.current->world : nullptr;
}
// The earlier world is not deleted, only no longer pointed to.
void VO_setWorld(Dag_node* world) {
    if (universes.current) universes.current->world = world;
}
LayerTable* VO_getLayerData() {
    return universes.current ? universes.current->layers.get() : nullptr;
}

namespace {

// The universe owns the member, and the pointer holds until a setter replaces it. If `make` gives
// nothing the answer is null, and the next call tries again.
template <class Member>
Member* madeWhenMissing(std::shared_ptr<Member> VO_Universe::*field,
                        const Question<std::shared_ptr<Member>()>& make) {
    if (!universes.current) return nullptr;
    std::shared_ptr<Member>& member = universes.current->*field;
    if (!member) member = make();
    return member.get();
}

}  // namespace

// Each field name stands for a member of VO_Universe and for one of newMembers, so the two must
// agree. Setting null is a way to start afresh: the next call of the getter makes a new member.
#define VO_ACCESSORS(type, field, getter, setter)                           \
    type* getter() {                                                        \
        return madeWhenMissing(&VO_Universe::field, newMembers.field);      \
    }                                                                       \
    void setter(std::shared_ptr<type> value) {                              \
        if (universes.current) universes.current->field = std::move(value); \
    }
VO_UNIVERSE_MEMBERS(VO_ACCESSORS)

MO_Blend_Lists* VO_getLazyUniverseObject(bool create) {
    if (create) return madeWhenMissing(&VO_Universe::blends, newMembers.blends);
    return universes.current ? universes.current->blends.get() : nullptr;
}
WinlayerList* VO_getWindowLayers(const VO_Universe* universe) {
    return universe ? universe->windowLayers.get() : nullptr;
}
std::vector<std::shared_ptr<ViewBookMark>>* VO_getBookmarks() {
    return universes.current ? &universes.current->bookmarks : nullptr;
}
std::vector<std::shared_ptr<ViewBookMarkGroup>>* VO_getBookmarkGroups() {
    return universes.current ? &universes.current->bookmarkGroups : nullptr;
}

// When no universe has the window role, the null passed on here means the current one.
ImagePlaneList* VO_getImagePlaneList() {
    return VO_getUniverseImagePlanes(universes.window);
}
ImagePlaneList* VO_getUniverseImagePlanes(const VO_Universe* universe) {
    if (!universe) universe = universes.current;
    return universe ? universe->imagePlanes.get() : nullptr;
}
void VO_setUniverseImagePlanes(VO_Universe* universe, std::shared_ptr<ImagePlaneList> imagePlanes) {
    if (universe) universe->imagePlanes = std::move(imagePlanes);
}

// From the universe that has the environment role, which may be another than the current one.
AR_EnvironmentInfo* VO_getEnvironment() {
    const VO_Universe* universe = VO_getEnvironmentUniverse();
    return universe && universe->shaders ? universeAsks.environmentIn(universe->shaders.get()) : nullptr;
}

namespace {

const char* textOrNull(const std::string& text) {
    return text.empty() ? nullptr : text.c_str();
}

// The mark is set even when the value is empty or the same as before. A null author is kept as an
// empty text, which the getter turns into null again.
template <class Value>
void setHeaderData(VO_Universe* universe, Value VO_Universe::*member, Value value) {
    if (!universe) return;
    universe->*member = std::move(value);
    universe->headerDataSet = true;
}

}  // namespace

void VO_setUniverseAuthor(VO_Universe* universe, const char* author) {
    setHeaderData(universe, &VO_Universe::author, std::string(author ? author : ""));
}
const char* VO_getUniverseAuthor(const VO_Universe* universe) {
    return universe ? textOrNull(universe->author) : nullptr;
}
void VO_setUniverseUsdFileName(VO_Universe* universe, const char* name) {
    setHeaderData(universe, &VO_Universe::usdFileName, std::string(name ? name : ""));
}
const char* VO_getUniverseUsdFileName(const VO_Universe* universe) {
    return universe ? textOrNull(universe->usdFileName) : nullptr;
}
void VO_setUniverseUsdUuid(VO_Universe* universe, const qxOS::Uuid& uuid) {
    setHeaderData(universe, &VO_Universe::usdUuid, uuid);
}
void VO_invalidateUniverseUsdUuid(VO_Universe* universe) {
    VO_setUniverseUsdUuid(universe, {});
}
qxOS::Uuid VO_getUniverseUsdUuid(VO_Universe* universe) {
    if (!universe) return {};
    // Made at the first question and then kept, so that later ones get the same. Unlike the
    // setter, this doesn't mark the header data as set.
    if (!universe->usdUuid.valid()) universe->usdUuid = qxOS::Uuid::generate();
    return universe->usdUuid;
}

// ---- Names

NameSpace* VO_getUniverseNameSpace() {
    static const auto space = Ar_New_Name_Space("UniverseNames");
    return space.get();
}

void VO_setUniverseName(VO_Universe* universe, const char* name) {
    if (!universe) return;
    // The stage must be found while the universe still has its old name, the only tie between
    // them.
    VO_Stage* stage = VO_Stage::find(universe->name.c_str());
    // Released before the new name is taken, so a universe that is given its own name again
    // doesn't collide with itself.
    if (!universe->name.empty()) Ar_Release_Name(VO_getUniverseNameSpace(), universe->name.c_str());
    // A copy, so `name` may point into the very string that is overwritten next.
    const std::string base = name ? fileSafeName(name) : "Stage";
    Ar_New_Name_Unique(VO_getUniverseNameSpace(), base.c_str(), &universe->name);
    if (stage) stage->setName(universe->name);
}

static std::unique_ptr<NameSpace> newShaderNameSpace() {
    std::unique_ptr<NameSpace> names = Ar_New_Name_Space("Shader");
    universeAsks.seedReservedNames(names.get());
    return names;
}

NameSpace* VO_getGlobalNameSpace() {
    static const auto space = newShaderNameSpace();
    return space.get();
}

// Every universe has its own, so shaders in two scenes may have the same name. The functions below
// all go through here, and their answers depend on which universe is current.
NameSpace* VO_getShaderNameSpace() {
    if (!universes.current) return VO_getGlobalNameSpace();
    auto& names = universes.current->shaderNames;
    if (!names) names = newShaderNameSpace();
    return names.get();
}

bool VO_makeUniqueShaderName(const char* name, std::string* unique) {
    // Undo decides which of the two takes the name. A null name answers false and leaves `unique`
    // untouched.
    const auto take = VO_undo_is_active() ? Ar_Return_Name : Ar_New_Name_Unique;
    return name && take(VO_getShaderNameSpace(), name, unique);
}
bool VO_removeShaderName(const char* name) {
    return Ar_Release_Name(VO_getShaderNameSpace(), name);
}
bool VO_lookupShaderName(const char* name) {
    return Ar_Name_In_Use(VO_getShaderNameSpace(), name);
}
void VO_seedShaderNameSpace(std::span<const std::string> names) {
    for (const std::string& name : names) Ar_Seed_Name_Space(VO_getShaderNameSpace(), name.c_str());
}
bool VO_setShaderNameSpaceOption(bool reuseNumbers) {
    return Ar_Name_Space_set_option(VO_getShaderNameSpace(), reuseNumbers);
}
