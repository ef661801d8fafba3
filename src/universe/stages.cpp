/*
 * Keeps the stages in a singly linked list, together with the three roles that a stage may have,
 * and builds the interface's operations on them. A stage has no pointer to its universe: it looks
 * it up by name whenever it needs it, so both names have to change together, which
 * VO_setUniverseName sees to. Deleting starts at the universe. VO_deleteUniverse frees it and then
 * calls VO_Stage::remove, which finds a successor for the roles. Programs may answer a change by
 * deleting stages, so the operations note roles and names before they begin.
 */
#include "universe/stages.h"

#include <utility>
#include <vector>

#include "application/redraw.h"
#include "application/undo.h"
#include "base/os/files.h"
#include "base/signals.h"
#include "events/events.h"
#include "files/native/messages.h"
#include "files/scenes/merge.h"
#include "options/global.h"
#include "scene/flags.h"
#include "shading/shader_entries.h"
#include "system/nesting.h"
#include "system/user_messages.h"
#include "universe/asks.h"
#include "universe/names.h"
#include "universe/universe.h"

namespace {

// `top` is the head of the list, and the rest hangs on it by m_next. A role is null while nobody
// has it, and unlink() clears those of a stage that leaves, so that none points to a deleted one.
struct {
    VO_Stage* top = nullptr;
    VO_Stage* active = nullptr;
    VO_Stage* window = nullptr;
    VO_Stage* background = nullptr;
} stages;

// Null finds the last stage, since that one's next is null. The answer is null for the top stage
// and also for one that isn't in the list, so a caller who must tell these apart compares with
// `top`, as unlink() does.
VO_Stage* before(const VO_Stage* stage) {
    VO_Stage* previous = stages.top;
    while (previous && previous->next() != stage) previous = previous->next();
    return previous;
}

// A free name comes back unchanged. VO_createUniverse counts on that: it names the universe first,
// and the stage must get the very same name to find it. The substitute for a taken name comes from
// the universes' name space, because the two share their names.
std::string uniqueStageName(const char* name) {
    if (!VO_Stage::find(name)) return name;
    std::string unique;
    Ar_Suggest_Name(VO_getUniverseNameSpace(), fileSafeName(name).c_str(), &unique);
    return unique;
}

// It hides but doesn't show: for a visible stage the world keeps the flag that it has.
void hideInvisibleWorld(const VO_Stage& stage, VO_Universe* universe) {
    if (!stage.isVisible() && universe) DAG_set_disp_invisible(universe->world, true);
}

// A name that no universe has gives null, and not the current universe.
VO_Universe* universeNamed(const char* name) {
    return name ? VO_findUniverse(name) : VO_getUniverse();
}

}  // namespace

// ---- The list and the roles

constinit qxRTB::Signal<VO_Stage*> VO_Stage::sigStageCreated;
constinit qxRTB::Signal<VO_Stage*> VO_Stage::sigStageDeleted;
constinit qxRTB::Signal<VO_Stage*> VO_Stage::sigStageRenamed;

VO_Stage::VO_Stage(const char* name, const char* wireFile, bool followOption)
    : m_wireFile(wireFile ? wireFile : "") {
    // Visible is the default, and stays so when the option can't be read.
    int visible = 1;
    if (followOption && tuiGetInteger(nullptr, "StageLister_DefaultVisible", &visible))
        m_visible = visible != 0;
    if (name) m_name = uniqueStageName(name);
    // This has to be asked before the stage joins the list: the first one counts as loaded, later
    // ones wait for setLoaded().
    m_loaded = !stages.top;
    insertAfter(this, nullptr);
    setActiveStage(this);
    if (!stages.window) setWindowStage(this);
    if (!stages.background) setBackgroundStage(this);
    sigStageCreated.send(this);
}

VO_Stage::~VO_Stage() {
    sigStageDeleted.send(this);
    unlink(this);
    qxHearthBase::undoForget(this);
}

VO_Stage* VO_Stage::topStage() {
    return stages.top;
}
VO_Stage* VO_Stage::activeStage() {
    return stages.active;
}
VO_Stage* VO_Stage::windowStage() {
    return stages.window;
}
VO_Stage* VO_Stage::backgroundStage() {
    return stages.background;
}

void VO_Stage::setActiveStage(VO_Stage* stage) {
    stages.active = stage;
}

// A stage without a universe takes the role all the same, and the window universe stays as it was.
// It also stays when the new universe has no main window layer, as VO_setWindowUniverse refuses
// that one.
VO_Stage* VO_Stage::setWindowStage(VO_Stage* stage) {
    VO_Universe* universe = stage ? stage->universe() : nullptr;
    if (universe && universe != VO_getWindowUniverse()) VO_setWindowUniverse(universe);
    return std::exchange(stages.window, stage);
}

VO_Stage* VO_Stage::setBackgroundStage(VO_Stage* stage) {
    VO_Universe* universe = stage ? stage->universe() : nullptr;
    // Asking for the environment universe gives a free role to the current one. If that is this
    // stage's universe, nothing is left to change and nothing is sent.
    if (universe && universe != VO_getEnvironmentUniverse()) {
        VO_setEnvironmentUniverse(universe);
        redraw_all();
        TiteratorShaderList entry(universe->shaders.get(), false);
        while (entry.notAtEnd() && !entry.environment()) entry.next();
        // The list of shaders may end without an environment among them, and then there is no
        // current entry to report.
        if (entry.notAtEnd()) MSG_send_environment_shader_modified(entry.current());
    }
    return std::exchange(stages.background, stage);
}

VO_Stage* VO_Stage::find(const char* name) {
    if (!name) return nullptr;
    VO_Stage* stage = stages.top;
    while (stage && stage->m_name != name) stage = stage->m_next;
    return stage;
}

// The first from the top wins when several stages have the same file.
VO_Stage* VO_Stage::findByWireFile(const char* wireFile) {
    if (!wireFile) return nullptr;
    VO_Stage* stage = stages.top;
    while (stage && !qxOS::Filename(stage->m_wireFile).equalNoCase(wireFile)) stage = stage->m_next;
    return stage;
}

// The stage must not be in the list yet, or its old place would still lead to it. `link` is the
// pointer that has to change, be it the head or some stage's m_next. With A and B in the list and
// null for `after`, before(nullptr) finds B, the new stage takes over B's null, and B points to
// it. In an empty list `link` is the head.
void VO_Stage::insertAfter(VO_Stage* stage, VO_Stage* after) {
    if (!after) after = before(nullptr);
    VO_Stage*& link = after ? after->m_next : stages.top;
    stage->m_next = link;
    link = stage;
}

void VO_Stage::insertBefore(VO_Stage* stage, VO_Stage* next) {
    // Null must not reach before(), which would answer the last stage and not put the new one
    // first.
    VO_Stage* previous = next ? before(next) : nullptr;
    VO_Stage*& link = previous ? previous->m_next : stages.top;
    stage->m_next = link;
    link = stage;
}

// A stage that isn't in the list is left alone, with its roles. One that is taken out to be put
// elsewhere loses its roles, and the caller has to give them back.
void VO_Stage::unlink(VO_Stage* stage) {
    VO_Stage* previous = before(stage);
    if (!previous && stages.top != stage) return;
    (previous ? previous->m_next : stages.top) = stage->m_next;
    stage->m_next = nullptr;
    for (VO_Stage** role : {&stages.active, &stages.window, &stages.background})
        if (*role == stage) *role = nullptr;
}

bool VO_Stage::remove(VO_Stage* stage) {
    const nesting::Postponed messages;
    // Noted at the start, because the constructor of a fresh stage makes that one active and may
    // take free roles.
    const bool wasActive = stages.active == stage, gaveWindows = stages.window == stage,
               gaveBackground = stages.background == stage;
    // Of A, B and C, B hands over to A, while A, with nothing before it, hands over to B.
    VO_Stage* successor = before(stage) ? before(stage) : stage->m_next;
    const bool fresh = !successor;
    if (fresh) {
        successor = new VO_Stage("DefaultStage", nullptr, true);
        VO_Universe* universe = VO_createUniverse_nostage();
        VO_setUniverseName(universe, "DefaultStage");
        // The universe may have got another name than the one asked for, and the stage would not
        // find it without this.
        successor->setName(universe->name);
        hideInvisibleWorld(*successor, universe);
    }
    VO_Universe* universe = successor->universe();
    if (wasActive) {
        setActiveStage(successor);
        successor->setLoaded();
        VO_changeUniverse(universe);
    }
    if (gaveWindows) {
        // Assigned without the check of VO_setWindowUniverse, since the successor's universe may
        // have no window layers yet, or be null.
        VO_assignWindowUniverse(universe);
        stages.window = successor;
    }
    if (gaveBackground) {
        VO_setEnvironmentUniverse(universe);
        stages.background = successor;
    }
    // Last, as the destructor's unlink() sets to null whatever role the stage still has.
    delete stage;
    return !fresh;
}

VO_Universe* VO_Stage::universe() const {
    return m_name.empty() ? nullptr : VO_findUniverse(m_name.c_str());
}

// Neither makes the name unique nor renames the universe. VO_setUniverseName does both and then
// calls this.
void VO_Stage::setName(const std::string& name) {
    if (name == m_name) return;
    m_name = name;
    sigStageRenamed.send(this);
}

void VO_Stage::setWireFile(const char* wireFile) {
    const std::string name = wireFile ? wireFile : "";
    if (name == m_wireFile) return;
    m_wireFile = name;
    // It stays set for the life of the stage. A call with the file that the stage has already
    // doesn't count as a change.
    m_fileChanged = true;
}

void VO_Stage::setDefaultShaderFrom(const IR_ShaderEntry* entry) {
    const char* name = entry ? universeAsks.shaderName(entry) : nullptr;
    if (name && stages.active) stages.active->setDefaultShader(name);
}

// The pointer leads into the stage's own string, so it holds until the stage is renamed or
// deleted.
const char* VO_StageGetName(const VO_Stage* stage) {
    if (!stage) stage = stages.active;
    return stage ? stage->name().c_str() : nullptr;
}

void VO_StageSetWireFile(VO_Stage* stage, const char* wireFile) {
    if (!stage) stage = stages.active;
    if (stage) stage->setWireFile(wireFile);
}

// ---- The interface's operations

VO_Universe* VO_StageAPI_create(const char* name) {
    const nesting::Postponed messages;
    auto* stage = new VO_Stage(name, nullptr, true);
    VO_Universe* universe = stage->universe();
    if (!universe) {
        // The stage exists already, so the universe is made without one. Its final name goes back
        // to the stage, as making it unique or fit for a file may have changed it.
        universe = VO_createUniverse_nostage();
        VO_setUniverseName(universe, stage->name().empty() ? nullptr : stage->name().c_str());
        stage->setName(universe->name);
    }
    hideInvisibleWorld(*stage, universe);
    stage->setLoaded();
    return universe;
}

// The role moves before the universe changes, so programs that hear of the change see the new
// active stage. A stage without a universe becomes active too, but the answer is false.
bool VO_StageAPI_setActive(VO_Stage* stage) {
    if (!stage) return false;
    VO_Universe* const universe = stage->universe();
    VO_Stage::setActiveStage(stage);
    stage->setLoaded();
    VO_changeUniverse(universe);
    return universe;
}

bool VO_StageAPI_setActive(const char* name) {
    if (VO_Stage* stage = VO_Stage::find(name)) return VO_StageAPI_setActive(stage);
    return VO_findUniverse(name) != nullptr;
}

bool VO_StageAPI_delete(const char* name) {
    VO_Universe* universe = universeNamed(name);
    if (!universe) return false;
    VO_deleteUniverse(&universe);
    return true;
}

bool VO_StageAPI_deleteAll() {
    if (!VO_getUniverse()) return false;
    api_status_printf("Deleting...");
    const qxHearthBase::RecordsStay stay;
    // Collected first, since the list changes with each deletion, and the last one brings a fresh
    // stage, so a walk along the list would not end. A universe that a program has deleted
    // meanwhile is no longer listed, and VO_deleteUniverse passes over it.
    std::vector<VO_Universe*> all;  // not the fresh one, nor what programs make in answer
    for (const VO_Stage* stage = stages.top; stage; stage = stage->next()) all.push_back(stage->universe());
    for (VO_Universe* universe : all) VO_deleteUniverse(&universe);
    return true;
}

bool VO_StageAPI_merge(const char* name) {
    VO_Stage* source = VO_Stage::find(name);
    VO_Universe* target = VO_getUniverse();
    VO_Universe* merged = source ? source->universe() : nullptr;
    if (!merged || !target || merged == target || VO_isGoing(merged) || VO_isGoing(target)) return false;
    const nesting::Postponed messages;
    // Asked before the deletion, which hands the roles to a neighbour in the list. That need not
    // be the active stage, so they are set again below.
    const bool hadWindows = source == stages.window;
    const bool hadBackground = source == stages.background;
    const bool joined = mergeUniverseInto(merged, target, true);
    reportStoreRetrieveMessages(SR_WARNING | SR_ERROR);
    clearStoreRetrieveMessages();
    if (!joined) {
        api_error_printf("\nCould not merge stages.");
        return false;
    }
    VO_deleteUniverse(&merged);
    if (hadWindows) VO_Stage::setWindowStage(stages.active);
    if (hadBackground) VO_Stage::setBackgroundStage(stages.active);
    MSG_send_update();
    return true;
}

bool VO_StageAPI_mergeAll() {
    // With the roles settled beforehand, no single merge has to move them.
    VO_Stage::setWindowStage(stages.active);
    VO_Stage::setBackgroundStage(stages.active);
    // Names and not pointers, because a merge deletes its stage and programs may delete others. A
    // name that is gone is simply refused. One success among several failures is enough for true.
    std::vector<std::string> others;
    for (const VO_Stage* stage = stages.top; stage; stage = stage->next())
        if (stage != stages.active) others.push_back(stage->name());
    bool merged = false;
    for (const std::string& name : others) merged |= VO_StageAPI_merge(name.c_str());
    return merged;
}

bool VO_StageAPI_rename(const char* name, const char* newName) {
    VO_Universe* universe = universeNamed(name);
    if (!universe || !newName || !VO_Stage::find(universe->name.c_str())) return false;
    // The stage follows in there. The name may come out different from `newName`, when that is
    // taken or not fit for a file.
    VO_setUniverseName(universe, newName);
    return true;
}

bool VO_StageAPI_visibility(const char* name, bool* visible) {
    const VO_Universe* universe = universeNamed(name);
    if (!universe) return false;
    const VO_Stage* stage = VO_Stage::find(universe->name.c_str());
    *visible = stage ? stage->isVisible() : !DAG_get_disp_invisible(universe->world);
    return true;
}

namespace {

// Undo sets the opposite value, which is the earlier one only because the command is not run when
// the visibility is the same already.
class StageVisibilityCommand final : public qxHearthBase::ModelCommand<StageVisibilityCommand> {
 public:
    StageVisibilityCommand(qxUndo::Group* group, VO_Stage* stage, bool visible)
        : ModelCommand(group), m_stage(this, stage), m_visible(visible) {}
    bool apply() override { return m_stage->setVisible(m_visible), true; }
    bool undo() override { return m_stage->setVisible(!m_visible), true; }

 private:
    qxHearthBase::Touched<VO_Stage> m_stage;
    bool m_visible;
};

}  // namespace

bool VO_StageAPI_setVisibility(const char* name, bool visible) {
    const VO_Universe* universe = universeNamed(name);
    if (!universe) return false;
    VO_Stage* stage = VO_Stage::find(universe->name.c_str());
    if (stage && stage->isVisible() == visible) return true;
    if (stage) qxHearthBase::runCommand<StageVisibilityCommand>(stage, visible);
    // Also for a universe without a stage, where the world's flag is the only record of it.
    DAG_set_disp_invisible(universe->world, !visible);
    return true;
}

bool VO_StageAPI_setWindowSource(const char* name) {
    const VO_Universe* universe = universeNamed(name);
    if (universe) VO_Stage::setWindowStage(VO_Stage::find(universe->name.c_str()));
    return universe != nullptr;
}

bool VO_StageAPI_setBackgroundSource(const char* name) {
    const VO_Universe* universe = universeNamed(name);
    if (universe) VO_Stage::setBackgroundStage(VO_Stage::find(universe->name.c_str()));
    return universe != nullptr;
}

const char* VO_StageAPI_wireFile(const VO_Stage* stage) {
    return stage ? stage->wireFile() : nullptr;
}

bool VO_StageAPI_setWireFile(VO_Stage* stage, const char* wireFile) {
    if (!stage || !wireFile) return false;
    stage->setWireFile(wireFile);
    return true;
}

void VO_StageAPI_setActiveWireFile(const char* wireFile) {
    VO_StageSetWireFile(nullptr, wireFile);
}
