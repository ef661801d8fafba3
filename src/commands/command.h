// A modelling command: a class for each kind, which holds what the command was told and makes its results from that. It runs
// again whenever an input has changed. All there is to write for a kind:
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
//     const CommandRow row(Revolve::kNumber, kPlainCommand, makeCommand<Revolve>);
//
// The list of fields says what the command depends on, how it is stored, copied, compared and printed, and what an undo
// brings back. docs/commands.md tells more.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/fields.h"
#include "commands/changed.h"
#include "commands/following.h"
#include "commands/input_walks.h"
#include "commands/own_shape.h"
#include "commands/replacing.h"
#include "commands/trace.h"
#include "commands/trim/ends.h"
#include "nurbs/build.h"
#include "nurbs/faces/faces.h"
#include "shapes/regions/uv_curve.h"

struct MO_Command;

/// A kind whose list of fields is another one than files have had once. `readFormerList(io, kind)` stands beside it, and in former.cpp.
template <class Kind>
concept FormerList = requires(ioReadContext& io, Kind& kind) {
    readFormerList(io, kind);
};
/// It has had two. `readSecondList(io, kind)` stands there as well.
template <class Kind>
concept SecondList = requires(ioReadContext& io, Kind& kind) {
    readSecondList(io, kind);
};

/// Behind the field for how far a result may be from the exact shape.
inline constexpr AtLeast FitTolerance(1e-6);

// ---- The base

struct DrawnOfInputs;

class BaseCommand;
bool MO_go_along_hidden_sides(BaseCommand& object);  // see fillets/meant_sides.h

class BaseCommand {
 public:
    /// Takes things out that it can do without, and notes them. False when there are none.
    using LetGo = std::function<bool(BaseCommand&, command_fields::TakenOut&)>;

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
    /// It makes the same wherever its inputs lie. Where they and its results were moved as one, nothing is to do but for what it has noted
    /// in the world, which goes along in `goAlong`. False: it has to run all the same.
    virtual bool isSameAnywhere() const { return false; }
    virtual bool goAlong(const qxLinear::AffineMatrix& move) { return true; }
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
    /// A surface is about to go, and others lie where it did, as patches do once somebody has cut a row of faces into a cage. Each list of
    /// surfaces goes on with all of them. False when it stands in none.
    virtual bool handOn(Dag_node* surface, std::span<Dag_node* const> heirs) { return false; }
    /// What it has let go of is there again.
    virtual void putBack(const command_fields::TakenOut& taken) {}
    /// An input goes with its record, where the list of fields says that it may. False when there is no such input.
    virtual bool takeOut(const CommandThing& input) { return false; }
    /// Results that an edit has taken out with their inputs are deleted.
    virtual bool hasResultsOfInputs() const { return false; }
    /// What it has changed in place, and doesn't read any more, gets its shape back. False where there is nothing of the kind.
    virtual bool hasFormer() const { return false; }
    virtual void leaveFormer() {}
    /// A curve or surface that it reads has other parameters: what the list of fields knows of them follows. False where that is nothing.
    virtual bool followParameters(Dag_node* node, const NewParameters& parameters) { return false; }
    /// The same for what can't be said there. False where there is nothing.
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
    /// The nodes that it reads in another appearance than the first one. `input`: among all inputs that are nodes, in the list's order.
    struct PickedPlace {
        int32_t input;
        DagNodeInstance place;
    };
    virtual std::vector<PickedPlace> pickedPlaces() const { return {}; }
    virtual void pickAgain(const std::vector<PickedPlace>& places) {}
    /// So many other lists of fields it has had: see former.cpp.
    virtual int formerLists() const { return 0; }
    virtual void readFormer(ioReadContext& io, int list) {}

    // ---- For undo: what a run can change about the command itself. A clone belongs to no record; null where there is none,
    // and what the command keeps for itself stays as the last run left it.

    virtual std::unique_ptr<BaseCommand> clone() const { return nullptr; }
    virtual void exchange(BaseCommand& clone) {}
    /// Its fields are those of the clone, but for what it keeps by hand.
    virtual bool isLike(const BaseCommand& clone) const { return false; }
    /// More than what spares it work.
    virtual bool keepsByHand() const { return true; }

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
    /// One output for each; those that are too many go, or wait. Without any, false, and all stay.
    bool showAll(std::vector<Output<Dag_node*>>& outputs, std::vector<ZqOwned<zq_surface>> surfaces,
                 const char* name);
    bool showAll(std::vector<Output<Dag_node*>>& outputs, std::vector<ZqOwned<zq_spline>> curves,
                 const char* name = "curve");
    bool showAll(std::vector<Output<Dag_node*>>& outputs, std::vector<ZqOwnedFaces> faces, const char* name);
    /// The same with curves in the parameters of the node's surface, as far as the node shows it. Those that it is trimmed along lie on
    /// all of it.
    /// With `ofInputs` each curve goes on as what its own input made before, wherever that lay.
    bool showOn(Dag_node* surface, std::vector<Output<MO_Curve_on_Surface*>>& outputs, UvCurves curves,
                DrawnOfInputs* ofInputs = nullptr);
    /// The same on several surfaces. Where there are none for one, those go that nothing is made from.
    void showOnEach(std::vector<Output<MO_Curve_on_Surface*>>& outputs, CurvesByNode curves);
    /// The same where others take over from the surfaces, which end there if they are asked to. A trim goes with the curves that it
    /// follows.
    void showEnds(std::vector<Output<MO_Curve_on_Surface*>>& outputs, SurfaceEnds ends, EndTrim trim);
    /// Those behind the first ones go.
    template <class Record>
    void keepFirst(size_t count, std::vector<Output<Record*>>& outputs);
    /// So many results are made by now, and each has an output. The others go, or wait behind these where they are built on.
    void keepMade(size_t count, std::vector<Output<Dag_node*>>& surfaces);
    /// Several results lie in a group that is made for them; one alone needs none. Those that have been put elsewhere stay there.
    void gather(Output<Dag_node*>& group, const std::vector<Dag_node*>& results, const char* name,
                size_t least = 2);
    /// Curves below a group of their own, which stays when there are none. The outputs may hold those of other groups. Whoever reads the
    /// group hears of it. False where there is neither a group nor a curve.
    bool showIn(Output<Dag_node*>& group, const char* name, std::vector<Output<Dag_node*>>& outputs,
                std::vector<ZqOwned<zq_spline>> curves, const char* curveName);
    /// A node that the kind has made itself comes into the scene: below a group, or by itself.
    void showNew(Output<Dag_node*>& output, Dag_node* node, Dag_node* below = nullptr);

    /// For who hears that a thing is being deleted. False where that has ended the command.
    bool goOnWithout(const LetGo& letGo);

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

/// Base of the kinds: `struct Revolve final : CommandOf<Revolve>`.
template <class Kind>
class CommandOf : public BaseCommand {
 public:
    /// All inputs are there that may not be missing.
    int validate() const override {
        bool areThere = true;
        eachInput([&](const auto& input) { areThere = areThere && command_fields::isThere(input.value); });
        return areThere ? 0 : -1;
    }
    bool isDescribed() const override { return true; }
    void declare() override {
        command_fields::Things things = this->things();
        command_fields::addParts(*command(), things);
        MO_cmd_set_references(command(), things.constructors, things.targets);
    }

    void refresh() override {
        eachInput([]<class T>(Input<T>& input) {
            if constexpr (std::same_as<T, MoContact>) input.value.clearCurves();
        });
    }
    bool replace(const CommandThing& input, const CommandThing& replacement) override {
        command_fields::Replacing all(input, replacement);
        all.record(self());
        return all.isDone;
    }
    bool handOn(Dag_node* surface, std::span<Dag_node* const> heirs) override {
        const CommandThing former = surface;
        command_fields::Replacing all(former, heirs);
        all.record(self());
        return all.isDone;
    }
    void onInstanced(Dag_node* node, Dag_node* instance) override {
        eachThing([&](auto& thing) { command_fields::putNodeInto(thing, node, instance); });
        eachChanged([&](auto& changed) { changed.putNode(node, instance); });
    }
    void forget(const void* record) override {
        eachThing([&](auto& thing) {
            if (command_fields::names(command_fields::namedBy(thing), record)) thing = {};
        });
        eachChanged([&](auto& changed) { changed.forget(record); });
    }

    bool takeOut(const CommandThing& input) override {
        return command_fields::letGo(self(), [&]<class T>(const T& thing) {
            if constexpr (command_fields::isInput<T>)
                return CommandThing(command_fields::namedBy(thing)) == input;
            return false;
        });
    }
    void putBack(const command_fields::TakenOut& taken) override {
        command_fields::PuttingBack all(taken);
        qx::walkFields(all, self());
    }
    bool hasResultsOfInputs() const override { return command_fields::haveResults(self()); }
    bool onDagDeleted(Dag_node* node) override { return goOnWithout(node); }
    bool onCosDeleted(MO_Curve_on_Surface* curve) override { return goOnWithout(curve); }
    bool onDisplayableDeleted(VO_Displayable* displayable) override { return goOnWithout(displayable); }

    bool hasFormer() const override {
        bool isAny = false;
        eachChanged([&](const auto& changed) {
            changed.eachChanged([&](const auto& whose) { isAny |= !reads(CommandThing(whose)); });
        });
        return isAny;
    }
    void leaveFormer() override {
        eachChanged([&](auto& changed) {
            changed.giveBackUnless([&](const CommandThing& thing) { return reads(thing); });
        });
    }
    bool followParameters(Dag_node* node, const NewParameters& parameters) override {
        command_fields::Follow all(node, parameters);
        all.record(self());
        return all.hasChanged;
    }

    /// All but what it depends on and what it makes.
    bool copySettings(const BaseCommand& from) override {
        eachSetting([&](auto& field, const char*) {
            qx::copyValue(qx::field_detail::twin(field, self(), static_cast<const Kind&>(from)), field);
        });
        return true;
    }
    void print(const char* prefix) const override {
        std::string text;
        eachSetting([&](auto& field, const char* name) {
            text += std::string(text.empty() ? "" : ", ") + name + ' ';
            qx::field_detail::printValue(text, field);
        });
        MO_cmd_print_settings(text, prefix);
    }

    std::vector<PickedPlace> pickedPlaces() const override {
        std::vector<PickedPlace> places;
        int32_t number = 0;
        eachInput([&]<class T>(const Input<T>& input) {
            if constexpr (std::same_as<T, Dag_node*>) {
                if (input.path()) places.push_back({number, input.place()});
                ++number;
            }
        });
        return places;
    }
    void pickAgain(const std::vector<PickedPlace>& places) override {
        int32_t number = 0;
        auto next = places.begin();
        eachInput([&]<class T>(Input<T>& input) {
            if constexpr (std::same_as<T, Dag_node*>) {
                if (next == places.end() || next->input != number++) return;
                if (next->place.node() == input.value) input = Input<T>(next->place);
                ++next;
            }
        });
    }
    void write(ioWriteContext& io) const override { io.walkRecord(io, self()); }
    void read(ioReadContext& io) override { io.walkRecord(io, self()); }
    int formerLists() const override { return FormerList<Kind> + SecondList<Kind>; }
    void readFormer(ioReadContext& io, int list) override {
        if constexpr (FormerList<Kind>)
            if (list == 0) readFormerList(io, self());
        if constexpr (SecondList<Kind>)
            if (list == 1) readSecondList(io, self());
        qx::repairFields(self());
    }

    std::unique_ptr<BaseCommand> clone() const override { return std::make_unique<Kind>(self()); }
    void exchange(BaseCommand& clone) override { std::swap(self(), static_cast<Kind&>(clone)); }
    bool isLike(const BaseCommand& clone) const override {
        return command_fields::isAlike(self(), static_cast<const Kind&>(clone));
    }
    bool keepsByHand() const override {
        command_fields::KeepingByHand all;
        qx::walkFields(all, self());
        return all.isAny;
    }
    /// Deletes them, and gives back what it has changed.
    int undo() override {
        eachChanged([](auto& changed) { changed.giveBackUnless([](const CommandThing&) { return false; }); });
        eachThing([]<class T>(T& thing) {
            if constexpr (!command_fields::isInput<T>) command_fields::remove(std::exchange(thing.value, {}));
        });
        return 0;
    }

 protected:
    /// The lists of fields take no const records; whoever walks one here only looks.
    Kind& self() const { return const_cast<Kind&>(static_cast<const Kind&>(*this)); }

    command_fields::Things things() const {
        command_fields::Things things;
        size_t count = 0;  // there may be thousands
        eachThing([&](auto&) { ++count; });
        things.constructors.reserve(count), things.targets.reserve(count);
        eachThing([&](auto& thing) { things(thing); });
        eachChanged([&](const auto& changed) {
            changed.eachChanged([&](const auto& whose) { things.changes(whose); });
        });
        return things;
    }

    /// For who trims surfaces whose edges it reads: these go with that, and what they run along stays.
    void leaveTrimEdges() {
        bool areAny = false;
        eachInput([&]<class T>(Input<T>& input) {
            if constexpr (std::same_as<T, MoContact>) areAny |= command_fields::leaveTrimEdge(input.value);
        });
        if (areAny) MO_go_along_hidden_sides(*this);
    }

 private:
    template <class Visit>
    void eachThing(Visit visit) const {
        command_fields::eachThingOf(self(), visit);
    }
    template <class Visit>
    void eachInput(Visit visit) const {
        eachThing([&]<class T>(T& thing) {
            if constexpr (command_fields::isInput<T>) visit(thing);
        });
    }
    template <class Visit>
    void eachChanged(Visit visit) const {
        qx::eachField(self(), [&]<class T>(T& field, const qx::Field&) {
            if constexpr (command_fields::isChanged<T>) visit(field);
        });
    }
    template <class Visit>
    void eachSetting(Visit visit) const {
        qx::eachField(self(), [&]<class T>(T& field, const qx::Field& about) {
            if constexpr (!command_fields::isChanged<T>)
                if (about.copied && !command_fields::holdsThings<T>()) visit(field, about.name);
        });
    }
    bool reads(const CommandThing& thing) const {
        bool isRead = false;
        eachInput([&](const auto& input) {
            isRead = isRead || CommandThing(command_fields::namedBy(input)) == thing;
        });
        return isRead;
    }
    template <class Record>
    bool goOnWithout(const Record* gone) {
        if (!command_fields::mayLetGo(self())) return false;
        return BaseCommand::goOnWithout([=](BaseCommand& object, command_fields::TakenOut& taken) {
            const auto isGone = [=](const auto& thing) {
                return command_fields::names(command_fields::namedBy(thing), gone);
            };
            return command_fields::letGo(static_cast<Kind&>(object), isGone, &taken);
        });
    }
};
