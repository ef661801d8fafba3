// VoPickList: walks through what is picked, and changes of the list as a whole.
#include <memory>

#include "api/core/guards.h"
#include "api/core/records/lent.h"
#include "api/organisation/picks.h"
#include "display/pick_by_name.h"
#include "picking/pick_lists.h"
#include "scene/flags.h"
#include "scene/item_kinds.h"
#include "shading/shader_entries.h"
#include "universe/universe.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoIterator.h"
#include "vorel/VoIteratorWithParent.h"
#include "vorel/VoPickList.h"

VoIteratorWithParent::~VoIteratorWithParent() = default;

namespace {

/// The picked objects, and then the picked entry of the shader list.
class Place {
 public:
    // With no picked object the walk starts on the shader at once. The flag only says that the
    // shader's turn has come; whether one is picked is asked later, by shader().
    void toFirst() {
        m_cursor.toFirst();
        m_isOnShader = !m_cursor.item();
    }
    void next() {
        // The shader is the last stop, so stepping on from it clears the flag and ends the walk. A
        // cursor that is not placed stays where it is, which keeps the flag from being raised a
        // second time.
        if (std::exchange(m_isOnShader, false) || !m_cursor.isPlaced()) return;
        m_cursor.next();
        m_isOnShader = !m_cursor.item();
    }
    void previous() {
        // From the shader the way back leads to the last picked object, as the cursor has already
        // run past its list.
        if (std::exchange(m_isOnShader, false))
            m_cursor.toLast();
        else
            m_cursor.previous();
    }
    void lose() {
        m_cursor.lose();
        m_isOnShader = false;
    }

    bool isThere() const { return m_cursor.item() || shader(); }
    /// There is something to go on from.
    bool isPlaced() const { return m_cursor.isPlaced() || shader(); }

    VoObject* object() const {
        constexpr int kShaderItem = 29;
        if (IR_ShaderEntry* entry = shader())
            return VoFriend::constructVorelObject(kShaderItem, entry, nullptr);
        const Pick_item* item = m_cursor.item();
        return item ? VoFriend::constructVorelObjectParentDagNode(item->kind(), item->object(), item->owner())
                    : nullptr;
    }
    // Null for the shader entry, which has no node above it. A symmetric owner is replaced by its
    // parent node.
    VoDagNode* parent() const {
        if (!m_cursor.item()) return nullptr;
        Dag_node* owner = m_cursor.item()->owner();
        return VoFriend::constructDagNode(DAG_get_symmetric(owner) ? DAG_get_parent(owner) : owner);
    }

 private:
    IR_ShaderEntry* shader() const { return m_isOnShader ? Ir_get_picked_shader() : nullptr; }

    PickCursor m_cursor;
    bool m_isOnShader = false;
};

// One place is shared by all the stepping methods below, so two loops built on firstPickItem() and
// nextPickItem() would move each other. The iterator calls avoid this, since walk() keeps a place
// of its own.
Place& programsPlace() {
    static Place place;
    return place;
}

VoStatusCode done(bool success) {
    return success ? kSuccess : kFailure;
}

// Visits the picks in order until a visit returns something other than zero, and leaves that
// number in result. The status is kSuccess even then, and with nothing to visit result keeps the
// caller's value.
template <class Visit>
VoStatusCode walk(int& result, Visit visit) {
    Place place;
    for (place.toFirst(); place.isPlaced(); place.next()) {
        const auto object = api::lend(place.object());
        // An item that no wrapper can be made for is passed over and does not end the walk.
        if (!object) continue;
        result = visit(object.get(), place);
        if (result) break;
    }
    return kSuccess;
}

}  // namespace

VoStatusCode VoPickList::applyIteratorToItems(VoIterator* iterator, int& result) {
    if (!iterator) return kInvalidArgument;
    return walk(result, [&](VoObject* object, const Place&) { return iterator->func(object); });
}
VoStatusCode VoPickList::applyIteratorToItems(VoIteratorWithParent* iterator, int& result) {
    if (!iterator) return kInvalidArgument;
    return walk(result, [&](VoObject* object, const Place& place) {
        const auto parent = api::lend(place.parent());
        return iterator->func(object, parent.get());
    });
}

// ---- The place that a program shares

VoStatusCode VoPickList::firstPickItem() {
    programsPlace().toFirst();
    return done(isValid());
}
VoStatusCode VoPickList::nextPickItem() {
    // Tells two cases apart: kInvalidWrapper means that there was no place to step from, while
    // kFailure below means that the step itself ran off the list.
    if (!programsPlace().isPlaced()) return kInvalidWrapper;
    programsPlace().next();
    return done(isValid());
}
VoStatusCode VoPickList::prevPickItem() {
    if (!programsPlace().isPlaced()) return kInvalidWrapper;
    programsPlace().previous();
    return done(isValid());
}
bool VoPickList::isValid() {
    return programsPlace().isThere();
}
VoObject* VoPickList::getObject() {
    return programsPlace().object();
}
VoDagNode* VoPickList::getParentOfObject() {
    return programsPlace().parent();
}

// ---- Changes

VoStatusCode VoPickList::clearPickList() {
    // Lost before the picks are cleared, so that the shared cursor does not stay on an item that
    // is about to go.
    programsPlace().lose();
    PK_clear_picks();
    return kSuccess;
}

VoStatusCode VoPickList::pickByName(const char* pattern) {
    if (!pattern) return kInvalidArgument;
    // A pattern that fails returns before the shared place is lost, so a walk in progress can go
    // on.
    if (!PK_pick_by_name(pattern)) return kFailure;
    programsPlace().lose();
    api::announcePicks();
    return kSuccess;
}

VoStatusCode VoPickList::pushPickList(bool copy) {
    // With copy the new list begins with the present picks, otherwise with none. The shared place
    // belonged to the earlier list and is dropped once the push has worked.
    if (!PK_push_pick_list(copy ? PickContents::Copied : PickContents::None)) return kFailure;
    programsPlace().lose();
    api::announcePicks();
    return kSuccess;
}
VoStatusCode VoPickList::popPickList() {
    PK_pop_pick_list();
    api::announcePicks();
    return kSuccess;
}

// ---- The mask. Bit i of a program's stands for entry i.

namespace {
constexpr uint32_t kKinds[] = {0x10,      0x4000000,  0x2,      0x2000000,  0x20,     0x80000,
                               0x40,      0x3000,     0x80,     0x100,      0x200000, 0x400000,
                               0x1000000, 0x20000000, 0x800000, 0x40000000, 0x800,    0xc00};
}

// An entry counts as set when any of its bits is on: either bit of 0x3000, entry 7, gives 128 in
// the result. Entries 16 and 17 share 0x800, so that bit reports both.
VoStatusCode VoPickList::getPickMask(int& mask) {
    mask = 0;
    for (size_t i = 0; i < std::size(kKinds); ++i)
        if (PK_get_pick_state().mask & kKinds[i]) mask |= 1 << i;
    return kSuccess;
}
// Bits 0 and 2, a mask of 5, become 0x10 and 0x2, together 0x12. Bits beyond the table are
// ignored.
VoStatusCode VoPickList::setPickMask(int mask) {
    PickState state = PK_get_pick_state();
    uint32_t kinds = 0;
    for (size_t i = 0; i < std::size(kKinds); ++i)
        if (mask & 1 << i) kinds |= kKinds[i];
    // A mask without a known bit leaves the present kinds in force, so 0 does not switch picking
    // off.
    if (kinds) state.mask = kinds;
    PK_set_pick_state(state);
    return kSuccess;
}

// ---- Without a screen

VoStatusCode VoPickList::pickFromScreen(short, short) {
    return kFailure;
}
VoStatusCode VoPickList::pickAreaFromScreen(short, short, short, short) {
    return kFailure;
}
VoStatusCode VoPickList::pickChainFromScreen(short, short) {
    return kFailure;
}
VoStatusCode VoPickList::pickChainAreaFromScreen(short, short, short, short) {
    return kFailure;
}
VoStatusCode VoPickList::asynchronousPick(VoUserPickList&) {
    return kFailure;
}
