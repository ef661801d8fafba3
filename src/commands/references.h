// What commands read and what they make: their constructors and their targets.
#pragma once
#include <cstdint>
#include <forward_list>
#include <memory>
#include <optional>
#include <vector>

#include "application/lists.h"
#include "construction/contacts/contact.h"
#include "construction/dependence.h"
#include "construction/points/points.h"
#include "display/entities/ground_links.h"

struct CD_Cloud;
struct MO_Command;
struct VO_Displayable;
namespace qxDMD {
struct CageParts;
class PickItem;
class RefObject;
}  // namespace qxDMD

/// A thing of the scene, as commands name it. A value; it owns none of the records, only its share of a point.
struct CommandThing {
    CommandThing() = default;
    // Implicit: wherever a thing is asked for, these are one.
    CommandThing(Dag_node* n) : node(n) {}
    CommandThing(MO_Curve_on_Surface* c) : curve(c) {}
    CommandThing(VO_Displayable* d) : displayable(d) {}
    CommandThing(CD_Cloud* c) : cloud(c) {}
    CommandThing(qxDMD::RefObject* r) : referenceGeometry(r) {}
    CommandThing(qx::Reference<qxDMD::Point> p) : point(std::move(p)) {}
    CommandThing(const MoContact& c);
    CommandThing(const DagNodeInstance& i);
    CommandThing(const qxDMD::CageParts& parts);
    /// What was picked, as a contact where it is one.
    explicit CommandThing(const qxDMD::PickItem& item);

    Dag_node* node = nullptr;  ///< also that of a contact
    MO_Curve_on_Surface* curve = nullptr;
    VO_Displayable* displayable = nullptr;
    CD_Cloud* cloud = nullptr;
    qxDMD::RefObject* referenceGeometry = nullptr;
    qx::Reference<qxDMD::Point> point;
    const void* cage = nullptr;                ///< of the node, a subdivision body: its surfaces don't count
    std::shared_ptr<const MoContact> contact;  ///< where on the node; never changed, only replaced
    std::shared_ptr<const DagNodeInstance>
        instance;                    ///< which of the node's appearances, where that was said; the same
    bool needsTessellation = false;  ///< a change of the node's triangles counts too
    bool isPart = false;             ///< read with a group that it lies in: it may go
    bool isSameInput = false;        ///< of a replacement: the input itself, at other parameters

    /// False for null pointers: nothing is named.
    explicit operator bool() const {
        return node || curve || displayable || cloud || referenceGeometry || point || contact;
    }
    /// The way to the appearance that is meant. Null for the first one.
    const Dag_path* path() const;
    /// The same thing, and the same place on it. A curve's contact is the curve, and a node without a word about which of its
    /// appearances is any of them.
    bool operator==(const CommandThing& other) const;
    /// Another node takes the place of this one, also as a group on the way to it.
    void replaceNode(const Dag_node* from, Dag_node* to);
    /// It, or a group that it lies in, is on the pick list.
    bool isPicked() const;
};

/// An entry of a command's list, which owns it. The newest stands first.
struct MO_CmdReference : VO_ll_links<MO_CmdReference>, CommandThing {
    MO_CmdReference(MO_Command& command, DependenceLink::Role role, CommandThing thing);

    MO_Command& command;
    const DependenceLink::Role role;

    std::optional<DISP_GroundLinks> displayableGrounds;

 private:
    void followPoint();

    std::forward_list<DependenceLink> m_links, m_grounds;
    std::shared_ptr<const DependenceLink>
        m_surface;  ///< that the curve lies on; entries beside each other share it
    qxRTB::SignalClient m_client;
};

// ---- Lists. Each entry is announced when it comes and before it goes.

enum class Unique : bool { No, Yes };
/// Null for nothing, and with Unique where the list has the thing. Then it still learns that triangles count.
MO_CmdReference* MO_cmd_add_constructor(MO_Command* command, CommandThing thing, Unique unique = Unique::Yes);
MO_CmdReference* MO_cmd_add_target(MO_Command* command, CommandThing thing);
/// Takes the first entry for the node, curve ... away.
void MO_cmd_remove_constructor(MO_Command* command, const CommandThing& thing);
void MO_cmd_remove_target(MO_Command* command, const CommandThing& thing);
/// All entries that name the record in any way, which is being freed, and what the command itself knows of it.
void MO_cmd_forget(MO_Command* command, const void* record);
void MO_cmd_clear_references(MO_Command* command);
/// For a node that has come into a group that the command reads: with all that lies below it, but for what the command makes.
void MO_cmd_add_parts(MO_Command* command, Dag_node* node);
/// What is named stays; the rest comes and goes.
void MO_cmd_set_references(MO_Command* command, const std::vector<CommandThing>& constructors,
                           const std::vector<CommandThing>& targets);

// ---- Questions. False for null.

/// It reads the node, a curve on it, or what it reads was picked below this group.
bool MO_cmd_is_constructor(const MO_Command* command, const Dag_node* node);
bool MO_cmd_is_constructor(const MO_Command* command, const MO_Curve_on_Surface* curve);
bool MO_cmd_is_constructor(const MO_Command* command, const VO_Displayable* displayable);
/// With `throughCurves`, also who makes a curve on the node.
bool MO_cmd_is_target(const MO_Command* command, const Dag_node* node, bool throughCurves);
bool MO_cmd_is_target(const MO_Command* command, const MO_Curve_on_Surface* curve);
bool MO_cmd_is_target(const MO_Command* command, const VO_Displayable* displayable);
