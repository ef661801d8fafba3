/*
 * Connects the numbers that packets use for objects with the objects, whichever is read first. A
 * field whose object isn't defined yet is noted in m_readHere and, when its packet closes well,
 * moved to m_waiting, where indices link it into two lists: the fields waiting for one number and
 * the fields of one owner. Closing a good packet first serves those who wait for what it defined,
 * then queues what it read; a failed one discards its definitions. openPacket comes before define
 * and fill, which stamp their entries with what it set. The used and owned flags decide in the end
 * what is freed.
 */
#include "packets/references.h"

#include <cstring>

#include "base/os/memory.h"
#include "packets/registry.h"

namespace io_detail {

/// The object seen as the type with the mark, or null.
static void* as(void* object, const Kind* kind, const char* mark) {
    if (mark == &typeMark<void>) return object;
    for (; kind; kind = kind->base) {
        if (kind->mark == mark) return object;
        // A base may lie at another address than the whole object, so the pointer is converted at
        // each step up.
        if (kind->base) object = kind->toBase(object);
    }
    return nullptr;
}

References::~References() {
    m_definitions.forEach([this](uint64_t, Definition& definition) {
        // Every field that refers to a text has a copy of its own.
        if (!m_kept || (definition.object && definition.making->kind->mark == &typeMark<char>))
            discard(definition);
    });
}

void References::keepUsed() {
    m_definitions.forEach([this](uint64_t, Definition& definition) {
        if (!definition.used) discard(definition);
    });
    // From here on the used objects are the caller's, and the destructor frees only texts.
    m_kept = true;
}

void References::discard(Definition& definition) {
    if (definition.object && !definition.owned && definition.making->discard)
        definition.making->discard(definition.object);
    // Makes a second discard harmless and hides the object from look. The definition stays, with
    // the fields that wait for its number.
    definition.object = nullptr;
}

void References::openPacket(uint32_t number, ioPacketType* type) {
    m_packet = number;
    m_type = type;
}

void References::closePacket(bool good) {
    for (uint64_t key : m_definedHere) {
        if (good) {
            resolve(key);
        } else if (Definition* definition = m_definitions.find(key)) {
            discard(*definition);
        }
    }
    // Comes after resolve, and wait looks again for the object, so a field that refers to its own
    // packet's object is filled here. Fields of a failed packet are dropped, as their objects may
    // just have been freed.
    for (const Waiting& waiting : m_readHere)
        if (good) wait(waiting);
    // A discarded owner has freed what it took.
    for (uint32_t number : m_takenHere)
        if (Definition* taken = good ? nullptr : m_definitions.find(number)) taken->object = nullptr;
    m_takenHere.clear();
    m_definedHere.clear();
    m_readHere.clear();
    m_packet = 0;
}

void References::define(uint32_t number, void* object, const Making* making) {
    if (!object) return;
    uint64_t key = number;
    // A number stands for one object. Others that claim it are only known to be freed, or to be told about.
    if (const Definition* known = number ? m_definitions.find(key) : nullptr; known && known->object) {
        if (known->object == object) return;
        // If packet 7 defines A and then B, A stays under 7 and B gets the next key from
        // m_unnumbered.
        key = 0;
    }
    if (!key) key = m_unnumbered++;
    // The entry may exist already, made by wait() for fields that came first. Its list must
    // survive, so single members are set instead of the whole.
    Definition& definition = m_definitions[key];
    definition.object = object;
    definition.making = making;
    definition.type = m_type;
    definition.owned = making->owned;
    if (m_knowsKeys) m_keys[keyOf(object)] = key;
    m_definedHere.push_back(key);
}

void* References::look(uint32_t number, const char* mark) const {
    const Definition* definition = number ? m_definitions.find(number) : nullptr;
    return definition && definition->object ? as(definition->object, definition->making->kind, mark)
                                            : nullptr;
}

void* References::find(uint32_t number, const char* mark) {
    void* const object = look(number, mark);
    if (object) markUsed(number);
    return object;
}

void* References::take(uint32_t number, const char* mark) {
    void* const object = number == m_packet ? nullptr : look(number, mark);  // nothing owns itself
    if (!object) return nullptr;
    Definition& definition = *m_definitions.find(number);
    if (definition.owned) return nullptr;
    // Owned keeps discard away from the object and refuses a second taker; used keeps it from
    // being reported as unreferenced.
    definition.owned = definition.used = true;
    m_takenHere.push_back(number);
    return object;
}

void References::markUsed(uint32_t number) {
    if (Definition* definition = number ? m_definitions.find(number) : nullptr) definition->used = true;
}

void References::assign(const Waiting& waiting, Definition& definition) {
    // Set before the type is checked: an object that is referred to as the wrong type still counts
    // as referenced. The field then keeps the null that readSlot wrote.
    definition.used = true;
    void* object = as(definition.object, definition.making->kind, waiting.mark);
    if (!object) {
        m_mistaken = true;
        return;
    }
    // A text has one owner, who frees it: every field gets its own.
    if (waiting.mark == &typeMark<char>) object = qx::copyText(static_cast<const char*>(object));
    std::memcpy(waiting.slot, &object, sizeof(object));
}

void References::fill(void* slot, uint32_t number, const char* mark, int field, bool passing) {
    if (!number) return;
    const Waiting waiting{slot, mark, m_type, number, m_packet, field};
    Definition* definition = m_definitions.find(number);
    // A known object is assigned at once, even to a local variable. Otherwise only a lasting field
    // is queued; for a passing one the type is just marked as having something unresolved.
    if (definition && definition->object)
        assign(waiting, *definition);
    else if (!passing)
        m_readHere.push_back(waiting);
    else if (m_type)
        m_type->m_unresolved = true;
}

/// Queues the field behind its object's number and with its own object, unless the object has come meanwhile.
void References::wait(const Waiting& waiting) {
    // Creates an empty definition when the number is still unknown, to hold the head of the list.
    Definition& wanted = m_definitions[waiting.number];
    if (wanted.object) return assign(waiting, wanted);

    if (m_free.empty()) {
        m_free.push_back(static_cast<int32_t>(m_waiting.size()));
        m_waiting.emplace_back();
    }
    const int32_t index = m_free.back();
    m_free.pop_back();
    Waiting& queued = m_waiting[index] = waiting;
    // New entries go to the front: if entries 4 and then 5 wait for one number, firstWaiting is 5
    // and its nextWaiting is 4.
    queued.nextWaiting = std::exchange(wanted.firstWaiting, index);
    if (!waiting.owner) return;
    Definition& owner = m_definitions[waiting.owner];
    queued.nextField = std::exchange(owner.firstField, index);
    // The owner's list is linked both ways because resolve takes single fields out of its middle.
    // The list by number needs one way only, as it is emptied as a whole.
    if (queued.nextField != kNone) m_waiting[queued.nextField].previousField = index;
}

void References::leaveOwner(int32_t index) {
    const Waiting& leaving = m_waiting[index];
    if (leaving.nextField != kNone) m_waiting[leaving.nextField].previousField = leaving.previousField;
    if (leaving.previousField != kNone)
        m_waiting[leaving.previousField].nextField = leaving.nextField;
    else if (Definition* owner = leaving.owner ? m_definitions.find(leaving.owner) : nullptr)
        owner->firstField = leaving.nextField;
}

void References::resolve(uint64_t key) {
    Definition* definition = m_definitions.find(key);
    if (!definition || !definition->object) return;
    int32_t next = std::exchange(definition->firstWaiting, kNone);
    while (next != kNone) {
        const int32_t index = next;
        next = m_waiting[index].nextWaiting;
        // An empty slot belonged to an object that forget() removed; its entry is only given back.
        if (m_waiting[index].slot) {
            assign(m_waiting[index], *definition);
            // Has to come before the entry is reset, since it reads the entry's links.
            leaveOwner(index);
        }
        m_waiting[index] = Waiting();
        m_free.push_back(index);
    }
}

void References::forget(const void* object) {
    if (!object) return;
    // The map from addresses to keys is built at the first call, so reads that never forget
    // anything don't pay for it. From then on define() keeps it up.
    if (!m_knowsKeys) {
        m_definitions.forEach([this](uint64_t key, const Definition& definition) {
            if (definition.object) m_keys[keyOf(definition.object)] = key;
        });
        m_knowsKeys = true;
    }
    const uint64_t* const known = m_keys.find(keyOf(object));
    if (!known) return;
    const uint64_t key = *known;
    m_keys.erase(keyOf(object));
    Definition* const definition = m_definitions.find(key);
    // The address may belong to a definition that was discarded since.
    if (!definition || definition->object != object) return;

    std::erase_if(m_readHere, [key](const Waiting& waiting) { return waiting.owner == key; });
    for (int32_t index = definition->firstField; index != kNone;) {
        Waiting& waiting = m_waiting[index];
        index = waiting.nextField;
        // The entry stays in the list of the number it waits for, which can't be unlinked from the
        // middle; resolve frees it later.
        waiting.slot = nullptr;
        waiting.owner = 0;
        waiting.nextField = waiting.previousField = kNone;
    }
    // m_definedHere may still hold the key; closePacket and resolve pass over keys without a
    // definition.
    m_definitions.erase(key);
}

void References::report() {
    m_definitions.forEach([](uint64_t, Definition& definition) {
        if (!definition.object || definition.used || !definition.type) return;
        // The type may vouch for an object nobody refers to. The answer lands in used, so it
        // spares the object only if this runs before keepUsed.
        definition.used = definition.type->memoryNotReferenced(definition.object);
        if (!definition.used) definition.type->m_unreferenced = true;
    });
    for (const Waiting& waiting : m_waiting) {
        if (!waiting.slot || !waiting.type) continue;
        const Definition* owner = waiting.owner ? m_definitions.find(waiting.owner) : nullptr;
        // The type is marked only when it doesn't answer for the field itself. It gets null as the
        // object when the field's packet had no number or defined no object.
        if (!waiting.type->hasUnresolvedPointer(owner ? owner->object : nullptr, waiting.field))
            waiting.type->m_unresolved = true;
    }
}

void References::forUnresolved(const ioPacketType& type,
                               const std::function<void(void*, int)>& function) const {
    for (const Waiting& waiting : m_waiting) {
        if (!waiting.slot || waiting.type != &type) continue;
        const Definition* owner = waiting.owner ? m_definitions.find(waiting.owner) : nullptr;
        function(owner ? owner->object : nullptr, waiting.field);
    }
}

}  // namespace io_detail
