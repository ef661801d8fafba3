// A modelling command: a class for each kind, which holds what the command was told and makes its results from that. It runs
// again whenever an input has changed. All there is to write for a kind stands in one file:
//
//     /// A curve that turns about an axis.
//     struct Revolve final : CommandOf<Revolve> {
//         static constexpr int kNumber = 12;
//
//         Input<MoContact> profile;
//         Output<Dag_node*> surface;
//         double angle = 360;
//
//         template <class Io>
//         void fields(Io& io) {
//             io("profile", profile);
//             io("surface", surface);
//             io("angle", angle, Range(-360., 360.));
//         }
//         int run() override { return show(surface, revolved(*profile->xyzCurve(true), angle)) ? 0 : 1; }
//     };
//     const CommandRow row(Revolve::kNumber, kMakesSurfaces, makeCommand<Revolve>);
//
// The list of fields says what the command depends on, how it is stored, copied, compared and printed, and what an undo
// brings back. docs/commands.md tells more.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/fields.h"
#include "bodies/cage_parts.h"
#include "commands/own_shape.h"
#include "commands/references.h"
#include "commands/trace.h"
#include "commands/trim/ends.h"
#include "nurbs/build.h"
#include "nurbs/faces/faces.h"
#include "packets/packets.h"
#include "shapes/regions/uv_curve.h"

struct MO_Command;
struct NewParameters;

/// Behind the field for how far a result may be from the exact shape.
inline constexpr AtLeast FitTolerance(1e-6);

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

template <class Io, class T>
requires std::derived_from<Io, ioContext>
void fields(Io& io, std::optional<Input<T>>& input) {
    bool isGiven = input.has_value();
    io(isGiven);
    if (!isGiven) return input.reset();
    if (!input) input.emplace();
    io(*input);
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

// ---- The base

class BaseCommand {
 public:
    virtual ~BaseCommand();

    /// The record that carries it, null while it stands alone.
    MO_Command* command() const { return m_command; }
    uint64_t lastUndoUse = 0;  ///< the newest undo group that changes its fields

    /// 0 when it can run.
    virtual int validate() const { return 0; }
    /// Makes the results anew, or changes them. 0 for success; any other status is kept for who asks, and so are the last
    /// results.
    virtual int run() = 0;
    /// Before a run: what it keeps of how its inputs were is out of date.
    virtual void refresh() {}
    /// Tells the record what the command reads and makes.
    virtual void declare() = 0;
    /// Takes the results away.
    virtual int undo() { return 0; }
    /// It leaves the scene, and its results stay. What it has hidden has to be seen again; an undo takes that back, too.
    virtual void onLeaving() {}

    // ---- What happens to its inputs. It is about to run again anyway. One that runs only when it is told to isn't asked.

    virtual void onDagModified(Dag_node* node) {}
    virtual void onGeometryModified(Dag_node* node) { onDagModified(node); }
    virtual void onCosModified(MO_Curve_on_Surface* curve) {}
    virtual void onDisplayableModified(VO_Displayable* displayable) {}
    /// False: it can't go on with the surface untrimmed. Only for kinds that don't run again then.
    virtual bool onUntrimmed(Dag_node* surface, int stage) { return true; }
    /// Whoever modifies a list of things asks what changes with this one: to be called with each such node.
    virtual void onListModified(int itemKind, void* item, long (*notify)(void* data, Dag_node*), void* data) {
    }
    // True: it can do without
    virtual bool onDagDeleted(Dag_node* node) { return false; }
    virtual bool onCosDeleted(MO_Curve_on_Surface* curve) { return false; }
    virtual bool onDisplayableDeleted(VO_Displayable* displayable) { return false; }

    /// Another thing takes the place of an input, wherever that is one. False when there is no such input, or it can't be that.
    virtual bool replace(const CommandThing& input, const CommandThing& replacement) { return false; }
    /// A curve or surface that it reads has other parameters. Contacts follow by themselves; other places that it holds in them are its own
    /// affair. False where there are none.
    virtual bool onNewParameters(Dag_node* node, const NewParameters& parameters) { return false; }
    /// The node's instance stands for it from now on.
    virtual void onInstanced(Dag_node* node, Dag_node* instance) {}
    /// A record that it names is being freed: nothing may point to it any more.
    virtual void forget(const void* record) {}

    // ---- Settings

    /// From a command of the same kind. False when there is nothing to take.
    virtual bool copySettings(const BaseCommand& from) { return false; }
    virtual void print(const char* prefix) const {}

    /// It tells anew after each run; others do while they read or make nothing.
    virtual bool isDescribed() const { return false; }

    // ---- Files. The scene that it names things of is written and read before it.

    virtual void write(ioWriteContext& io) const {}
    virtual void read(ioReadContext& io) {}

    // ---- For undo: what a run can change about the command itself. A clone belongs to no record; null where there is none,
    // and what the command keeps for itself stays as the last run left it.

    virtual std::unique_ptr<BaseCommand> clone() const { return nullptr; }
    virtual void exchange(BaseCommand& clone) {}

 protected:
    BaseCommand() = default;
    BaseCommand(const BaseCommand&) {}
    BaseCommand& operator=(const BaseCommand&) { return *this; }

    /// Gives the output this geometry, which lies in the world, and makes the node when there is none yet. What lies on a
    /// surface stays on it. False without geometry.
    bool show(Output<Dag_node*>& output, zq_surface* surface, const char* name = nullptr);
    bool show(Output<Dag_node*>& output, zq_spline* curve, const char* name = "curve");
    /// A trimmed surface: faces that lie on one surface. Their curves in space needn't be there. A face without a border is the
    /// whole surface.
    bool show(Output<Dag_node*>& output, ZqOwnedFaces faces, const char* name = nullptr);
    /// What the faces leave of it, or all of it without any. What users have cut off the result stays away.
    bool show(Output<Dag_node*>& output, ZqOwned<zq_surface> surface, ZqOwnedFaces faces, const char* name);
    /// One output for each; those that are too many go. Without any, false, and all stay.
    bool showAll(std::vector<Output<Dag_node*>>& outputs, std::vector<ZqOwned<zq_surface>> surfaces,
                 const char* name);
    bool showAll(std::vector<Output<Dag_node*>>& outputs, std::vector<ZqOwned<zq_spline>> curves,
                 const char* name = "curve");
    bool showAll(std::vector<Output<Dag_node*>>& outputs, std::vector<ZqOwnedFaces> faces, const char* name);
    /// The same with curves in the parameters of the node's surface, as far as the node shows it. Those that it is trimmed along lie on
    /// all of it.
    bool showOn(Dag_node* surface, std::vector<Output<MO_Curve_on_Surface*>>& outputs, UvCurves curves);
    /// The same on several surfaces. Where there are none for one, those that were drawn on it go.
    void showOnEach(std::vector<Output<MO_Curve_on_Surface*>>& outputs, CurvesByNode curves);
    /// The same where others take over from the surfaces, which end there if they are asked to. A trim goes with the curves that it
    /// follows.
    void showEnds(std::vector<Output<MO_Curve_on_Surface*>>& outputs, SurfaceEnds ends, EndTrim trim);
    /// Those behind the first ones go.
    template <class Record>
    void keepFirst(size_t count, std::vector<Output<Record*>>& outputs);
    /// Several results lie in a group that is made for them; one alone needs none. Those that have been put elsewhere stay there.
    void gather(Output<Dag_node*>& group, const std::vector<Dag_node*>& results, const char* name);
    /// Curves below a group of their own, which stays when there are none. The outputs may hold those of other groups. Whoever reads the
    /// group hears of it. False where there is neither a group nor a curve.
    bool showIn(Output<Dag_node*>& group, const char* name, std::vector<Output<Dag_node*>>& outputs,
                std::vector<ZqOwned<zq_spline>> curves, const char* curveName);
    /// A node that the kind has made itself comes into the scene: below a group, or by itself.
    void showNew(Output<Dag_node*>& output, Dag_node* node, Dag_node* below = nullptr);

 private:
    friend struct MO_Command;
    /// A result that is of another kind by now.
    void leave(Output<Dag_node*>& output);
    template <class Shape, class Show>
    bool showEach(std::vector<Output<Dag_node*>>& outputs, std::vector<Shape> shapes, Show showOne);
    MO_Command* m_command = nullptr;
};

/// After `change(revolve, &Revolve::angle, 90.)`: it may depend on other things, and runs again.
void announceChange(BaseCommand* command);

// ---- What the list of fields does for a kind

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

inline bool isThere(const void* record) {
    return record;
}
inline bool isThere(const MoContact& contact) {
    return contact.hasPlace();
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

/// Calls `visit` with each Input and Output that the field consists of. False for fields of another kind.
template <class Field, class Visit>
bool eachThing(Field& field, Visit& visit) {
    using Plain = std::remove_const_t<Field>;
    if constexpr (isThing<Plain>) {
        visit(field);
        return true;
    } else if constexpr (requires { requires isThing<typename Plain::value_type>; }) {
        if constexpr (requires { field.begin(); })
            for (auto& each : field) visit(each);
        else if (field)
            visit(*field);
        return true;
    }
    return false;
}

template <class Record, class Visit>
void eachThingOf(Record& record, Visit visit) {
    qx::eachField(record, [&](auto& field, const qx::Field&) { eachThing(field, visit); });
}

struct Things {
    std::vector<CommandThing> constructors, targets;
    template <class T>
    void operator()(const Input<T>& input) {
        constructors.push_back(input.value);
    }
    template <class T>
    void operator()(const Output<T>& output) {
        targets.push_back(output.value);
    }
    /// Who reads a cage changes it.
    void operator()(const Input<qxDMD::CageParts>& input) {
        constructors.push_back(input.value);
        targets.push_back(input.value);
    }
};

/// For kinds that read branches: what lies below their nodes, but for what they make.
void addParts(const MO_Command& command, Things& things);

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

template <class Record>
void forget(Record*& place, const void* record) {
    if (place == record) place = nullptr;
}
inline void forget(MoContact& place, const void* record) {
    if (place.node() == record || place.contact().curve == record) place = MoContact();
}
inline void forget(DagNodeInstance& place, const void* record) {
    if (place.node() == record) place = DagNodeInstance();
}
inline void forget(qxDMD::CageParts& place, const void* record) {
    if (place.body == record) place = {};
}
inline void forget(const qx::Reference<qxDMD::Point>&, const void*) {}

void remove(Dag_node* node);
void remove(MO_Curve_on_Surface* curve);
void remove(VO_Displayable* displayable);
void leaveTrimEdge(MoContact& contact);  ///< shells keep theirs

// False where the thing is of another kind.
inline bool take(Dag_node*& place, const CommandThing& thing) {
    return thing.node && (place = thing.node);
}
inline bool take(MoContact& place, const CommandThing& thing) {
    return thing.contact && (place = *thing.contact, true);
}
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

}  // namespace command_fields

/// Base of the kinds: `struct Revolve final : CommandOf<Revolve>`.
template <class Kind>
class CommandOf : public BaseCommand {
 public:
    /// All inputs are there that may not be missing.
    int validate() const override {
        bool areThere = true;
        command_fields::eachThingOf(self(), [&]<class T>(const T& thing) {
            if constexpr (command_fields::isInput<T>)
                areThere = areThere && command_fields::isThere(thing.value);
        });
        return areThere ? 0 : -1;
    }
    bool isDescribed() const override { return true; }
    void declare() override {
        command_fields::Things things;
        command_fields::eachThingOf(self(), [&](auto& thing) { things(thing); });
        command_fields::addParts(*command(), things);
        MO_cmd_set_references(command(), things.constructors, things.targets);
    }

    void refresh() override {
        command_fields::eachThingOf(self(), []<class T>(T& thing) {
            if constexpr (std::same_as<T, Input<MoContact>>) thing.value.clearCurves();
        });
    }
    bool replace(const CommandThing& input, const CommandThing& replacement) override {
        bool isDone = false;
        command_fields::eachThingOf(self(), [&]<class T>(T& thing) {
            if constexpr (command_fields::isInput<T>)
                if (CommandThing(thing.value) == input)
                    isDone |= command_fields::take(thing.value, replacement);
        });
        return isDone;
    }
    void onInstanced(Dag_node* node, Dag_node* instance) override {
        command_fields::eachThingOf(
            self(), [&](auto& thing) { command_fields::putNode(thing.value, node, instance); });
    }
    void forget(const void* record) override {
        command_fields::eachThingOf(self(),
                                    [&](auto& thing) { command_fields::forget(thing.value, record); });
    }

    /// All but what it depends on and what it makes.
    bool copySettings(const BaseCommand& from) override {
        qx::eachField(self(), [&](auto& field, const qx::Field& about) {
            const auto ignore = [](auto&) {};
            if (about.copied && !command_fields::eachThing(field, ignore))
                qx::copyValue(qx::field_detail::twin(field, self(), static_cast<const Kind&>(from)), field);
        });
        return true;
    }
    void print(const char* prefix) const override {
        std::string text;
        qx::eachField(self(), [&](auto& field, const qx::Field& about) {
            const auto ignore = [](auto&) {};
            if (!about.copied || command_fields::eachThing(field, ignore)) return;
            text += std::string(text.empty() ? "" : ", ") + about.name + ' ';
            qx::field_detail::printValue(text, field);
        });
        MO_cmd_print_settings(text, prefix);
    }

    void write(ioWriteContext& io) const override { io.walkRecord(io, self()); }
    void read(ioReadContext& io) override { io.walkRecord(io, self()); }

    std::unique_ptr<BaseCommand> clone() const override { return std::make_unique<Kind>(self()); }
    void exchange(BaseCommand& clone) override { std::swap(self(), static_cast<Kind&>(clone)); }
    /// Deletes them.
    int undo() override {
        command_fields::eachThingOf(self(), []<class T>(T& thing) {
            if constexpr (!command_fields::isInput<T>) command_fields::remove(std::exchange(thing.value, {}));
        });
        return 0;
    }

 protected:
    /// The lists of fields take no const records; whoever walks one here only looks.
    Kind& self() const { return const_cast<Kind&>(static_cast<const Kind&>(*this)); }

    /// For who trims surfaces whose edges it reads: these go with that, and what they run along stays.
    void leaveTrimEdges() {
        command_fields::eachThingOf(self(), []<class T>(T& thing) {
            if constexpr (std::same_as<T, Input<MoContact>>) command_fields::leaveTrimEdge(thing.value);
        });
    }
};
