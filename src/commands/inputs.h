// What a command reads and what it makes, as fields of its class, or of records that its class has:
//
//     struct OffsetSurface {
//         Input<Dag_node*> surface;
//         bool isFlipped = false;
//         std::vector<Output<Dag_node*>> results;
//         ...
//     };
//     std::vector<OffsetSurface> surfaces;
//     io("surfaces", surfaces, MayGo);
//
// All that belongs to an input stands in its record, and goes with it.
#pragma once
#include <concepts>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/fields.h"
#include "bodies/cage_parts.h"
#include "commands/references.h"
#include "geometry/world_copies.h"
#include "packets/packets.h"

bool MO_is_absent(const Dag_node* result);  // see trim/absent.h

// In files, a contact is written as the place that it is, not as what was drawn of it. See files/native/history/contacts.cpp.
void fields(ioWriteContext& io, MoContact& contact);
void fields(ioReadContext& io, MoContact& contact);
void fields(ioWriteContext& io, DagNodeInstance& instance);
void fields(ioReadContext& io, DagNodeInstance& instance);

/// One that lies on a surface: others of a damaged file have no owner.
MO_Curve_on_Surface* readOwnedCurve(ioReadContext& io);

// ---- What a command depends on, and what it makes

namespace command_fields {

template <class Io, class T>
void pass(Io& io, T& thing) {
    if constexpr (Io::isReading && std::same_as<T, MO_Curve_on_Surface*>)
        thing = readOwnedCurve(io);
    else
        io(thing);
}

}  // namespace command_fields

/// T is a pointer to a record of the scene, a MoContact, a qx::Reference<qxDMD::Point>, or a DagNodeInstance where it matters
/// which appearance of the node was picked. In a std::optional the input may be missing, in a std::vector there can be any
/// number.
template <class T>
struct Input {
    T value{};

    Input() = default;
    Input(T v) : value(std::move(v)) {}
    template <class Io>
    requires std::derived_from<Io, ioContext>
    void fields(Io& io) { command_fields::pass(io, value); }
    operator const T&() const { return value; }
    const T& operator*() const { return value; }
    auto operator->() const {
        if constexpr (std::is_pointer_v<T>)
            return value;
        else
            return &value;
    }
    bool operator==(const Input&) const = default;
};

/// Also of a record that holds inputs.
template <class Io, class T>
requires std::derived_from<Io, ioContext>
void fields(Io& io, std::optional<T>& input) {
    bool isGiven = input.has_value();
    io(isGiven);
    if (!isGiven) return input.reset();
    if (!input) input.emplace();
    io(*input);
}

/// A node, and which of its appearances was picked where it lies below instanced groups. Who asks for the node alone takes the input for a
/// pointer to it; who asks where it stands gets the picked place, as from the functions below. Files have the way there beside the list of
/// fields: see files/native/history/commands.cpp.
template <>
struct Input<Dag_node*> {
    Dag_node* value = nullptr;

    Input() = default;
    Input(Dag_node* node) : value(node) {}
    explicit Input(const DagNodeInstance& picked) : value(picked.node()) {
        if (!MO_dag_path_is_empty(picked.path())) m_path = MO_dag_path_copy(picked.path());
    }
    template <class Io>
    requires std::derived_from<Io, ioContext>
    void fields(Io& io) { command_fields::pass(io, value); }

    /// Null for the first appearance.
    const Dag_path* path() const { return m_path.get(); }
    DagNodeInstance place() const { return DagNodeInstance(value, path()); }
    operator DagNodeInstance() const { return place(); }
    operator Dag_node* const&() const { return value; }
    Dag_node* const& operator*() const { return value; }
    Dag_node* operator->() const { return value; }
    bool operator==(const Input& other) const {
        return value == other.value && MO_dag_path_equal(path(), other.path());
    }

 private:
    std::shared_ptr<const Dag_path> m_path;  ///< never changed, only replaced
};

inline ZqOwned<zq_spline> MO_copy_world_spline(const Input<Dag_node*>& node) {
    return MO_copy_world_spline(node.value, node.path());
}
inline ZqOwned<zq_surface> MO_copy_world_surface(const Input<Dag_node*>& node) {
    return MO_copy_world_surface(node.value, node.path());
}
inline ZqOwnedFaces MO_copy_world_node_geometry(const Input<Dag_node*>& node, bool withSurface = true) {
    return MO_copy_world_node_geometry(node.value, withSurface, true, node.path());
}

/// A record that the command has made. Null until then.
template <class T>
struct Output {
    T value{};

    Output() = default;
    Output(T v) : value(v) {}
    template <class Io>
    requires std::derived_from<Io, ioContext>
    void fields(Io& io) { command_fields::pass(io, value); }
    operator T() const { return value; }
    T operator->() const { return value; }
    bool operator==(const Output&) const = default;
};

// ---- How lists of fields are gone through

namespace command_fields {

template <class T>
inline constexpr bool isThing = false;
template <class T>
inline constexpr bool isThing<Input<T>> = true;
template <class T>
inline constexpr bool isThing<Output<T>> = true;
template <class T>
inline constexpr bool isInput = false;
template <class T>
inline constexpr bool isInput<Input<T>> = true;
template <class T>
inline constexpr bool isChanged = false;  ///< see changed.h

inline Dag_node* nodeOf(Dag_node* node) {
    return node;
}
inline Dag_node* nodeOf(const MoContact& contact) {
    return contact.node();
}
inline Dag_node* nodeOf(const DagNodeInstance& instance) {
    return instance.node();
}
Dag_node* nodeOf(MO_Curve_on_Surface* curve);  ///< its surface
template <class Other>
Dag_node* nodeOf(const Other&) {
    return nullptr;
}

bool isInScene(const Dag_node* node);
template <class Thing>
bool isInScene(const Thing& thing) {
    return isInScene(static_cast<const Dag_node*>(nodeOf(thing)));
}

inline bool isThere(const void* record) {
    return record;
}
/// Also a curve that waits: it has its place, and isn't drawn there for now.
inline bool isThere(const MoContact& contact) {
    return contact.hasPlace() || (contact.isFreeCurve() && MO_is_absent(contact.node()));
}
inline bool isThere(const DagNodeInstance& instance) {
    return instance.isValid();
}
inline bool isThere(const qxDMD::CageParts& parts) {
    return parts.cage();
}
inline bool isThere(const qx::Reference<qxDMD::Point>& point) {
    return point && point->isValid();
}

inline void putNode(Dag_node*& place, const Dag_node* node, Dag_node* replacement) {
    if (place == node) place = replacement;
}
inline void putNode(MoContact& place, const Dag_node* node, Dag_node* replacement) {
    place.replaceNode(node, replacement);
}
inline void putNode(DagNodeInstance& place, const Dag_node* node, Dag_node* replacement) {
    place.replaceNode(node, replacement);
}
inline void putNode(const void*, const Dag_node*, Dag_node*) {}
inline void putNode(const qxDMD::CageParts&, const Dag_node*, Dag_node*) {}
inline void putNode(const qx::Reference<qxDMD::Point>&, const Dag_node*, Dag_node*) {
}  // it follows by itself

/// The thing is this record, or lies on it, or below it where that was said.
template <class Record>
bool names(Record* const& place, const void* record) {
    return place && place == record;
}
bool names(const DagNodeInstance& place, const void* record);
bool names(const MoContact& place, const void* record);
inline bool names(const qxDMD::CageParts& place, const void* record) {
    return place.body && place.body == record;
}
inline bool names(const qx::Reference<qxDMD::Point>&, const void*) {
    return false;
}

void remove(Dag_node* node);
void remove(MO_Curve_on_Surface* curve);
void remove(VO_Displayable* displayable);
bool leaveTrimEdge(MoContact& contact);  ///< shells keep theirs

// False where the thing is of another kind.
inline bool take(Dag_node*& place, const CommandThing& thing) {
    return thing.node && (place = thing.node);
}
/// What lies between the same ends runs as the former one did.
bool take(MoContact& place, const CommandThing& thing);
inline bool take(DagNodeInstance& place, const CommandThing& thing) {
    return thing.node && (place = DagNodeInstance(thing.node, thing.path()), true);
}
inline bool take(qxDMD::CageParts&, const CommandThing&) {
    return false;  // another cage has other vertices
}
inline bool take(MO_Curve_on_Surface*& place, const CommandThing& thing) {
    return thing.curve && (place = thing.curve);
}
inline bool take(VO_Displayable*& place, const CommandThing& thing) {
    return thing.displayable && (place = thing.displayable);
}
inline bool take(CD_Cloud*& place, const CommandThing& thing) {
    return thing.cloud && (place = thing.cloud);
}
inline bool take(qx::Reference<qxDMD::Point>& place, const CommandThing& thing) {
    return thing.point && (place = thing.point, true);
}

// ---- What an input or a result names

/// All of it: for a node also which of its appearances.
template <template <class> class Thing, class T>
const T& namedBy(const Thing<T>& thing) {
    return thing.value;
}
inline DagNodeInstance namedBy(const Input<Dag_node*>& input) {
    return input.place();
}
template <class Thing>
void putNodeInto(Thing& thing, const Dag_node* node, Dag_node* replacement) {
    putNode(thing.value, node, replacement);
}
inline void putNodeInto(Input<Dag_node*>& input, const Dag_node* node, Dag_node* replacement) {
    DagNodeInstance place = input.place();
    place.replaceNode(node, replacement);
    input = Input<Dag_node*>(place);
}
template <class T>
bool takeInto(Input<T>& input, const CommandThing& thing) {
    return take(input.value, thing);
}
inline bool takeInto(Input<Dag_node*>& input, const CommandThing& thing) {
    if (!thing.node) return false;
    input = Input<Dag_node*>(DagNodeInstance(thing.node, thing.path()));
    return true;
}

}  // namespace command_fields
