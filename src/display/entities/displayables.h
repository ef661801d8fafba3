// Construction entities: what a user puts onto the scene to measure and build by. They aren't nodes. Each rests on a node, or on
// a curve on its surface, follows it and goes with it; when that comes back by an undo, so do they. Nothing here is recorded for
// undo.
#pragma once
#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "base/uuid.h"

struct DAG_DisplayablesOnLayer;
struct Dag_node;
struct MO_Curve_on_Surface;
struct VO_Universe;

/// The numbers that picked items and files know the kinds by.
enum DISP_Kind : int {
    DISP_CURVE_POINT = 2,
    DISP_SURFACE_POINT = 3,
    DISP_COS_POINT = 6,
    DISP_CONTINUITY_CHECK = 21,  ///< the only one that nobody can pick
};
/// Others measure, or mark a direction or a plane.
inline bool DISP_is_point(DISP_Kind kind) {
    return kind == DISP_CURVE_POINT || kind == DISP_SURFACE_POINT || kind == DISP_COS_POINT;
}

enum DISP_Flags : uint32_t {
    DISP_INVISIBLE = 0x20,
    DISP_HISTORY_INPUT = 0x40000,               ///< a command reads it
    DISP_INVISIBLE_FOR_DELETE_UNDO = 0x100000,  ///< what it rests on is gone, until it is brought back
};

struct VO_Displayable;
/// Those of a scene, in the order in which they came.
struct DisplayableList {
    std::list<std::unique_ptr<VO_Displayable>> all;
};

struct VO_Displayable {
    VO_Displayable() = default;
    VO_Displayable(const VO_Displayable&) = delete;
    VO_Displayable& operator=(const VO_Displayable&) = delete;
    virtual ~VO_Displayable();

    virtual DISP_Kind kind() const = 0;
    virtual const char* kindName() const = 0;
    /// Where it is in the world. False when there is no such place.
    virtual bool position(double point[3]) const = 0;

    // The geometry is about to be replaced, by some whose parameters correspond or not; and it has changed. False when there is
    // no place for this one any more.
    virtual void prepareReplacement(bool sameRange) {}
    virtual bool followGeometry() { return true; }

    /// Another node holds now what this one did.
    virtual void followTo(const Dag_node* from, Dag_node* to) {
        if (node == from) node = to;
        if (otherNode == from) otherNode = to;
    }

    // Set before it comes into the list
    Dag_node* node = nullptr;
    MO_Curve_on_Surface* curve = nullptr;  ///< on the node's surface, when it rests on one
    // The other end of what lies between two.
    Dag_node* otherNode = nullptr;
    MO_Curve_on_Surface* otherCurve = nullptr;

    DisplayableList* list = nullptr;  ///< the scene's, which owns it
    decltype(DisplayableList::all)::iterator place;
    uint64_t number = 0;  ///< ascends along the list
    int32_t layer = 0;
    uint32_t flags = 0;
    std::string name;
    qxOS::Uuid uuid;
};

/// Adds it to the current scene, with a name and on the layer of new objects. Null, and it is gone, without a scene.
VO_Displayable* DISP_add_to_list(std::unique_ptr<VO_Displayable> displayable);
/// Adds it as it was in a file. Its name is taken when the scene of the file joins another one.
void DISP_add_stored(std::unique_ptr<VO_Displayable> displayable);
/// Deletes it and clears the pointer.
void DISP_free(VO_Displayable** displayable);
/// All of the current scene.
void DISP_free_all();

/// Takes a free name like this one. False for null and for the name that it has.
bool DISP_set_name(VO_Displayable* displayable, const char* name);
/// False when there is no such layer.
bool DISP_set_layer(VO_Displayable* displayable, int layer);
void DISP_hide(VO_Displayable* displayable);
void DISP_show(VO_Displayable* displayable);
/// By itself, or with its layer.
bool DISP_is_hidden(const VO_Displayable* displayable);

/// Those that rest on a node and are there, in the order of the list.
std::vector<VO_Displayable*> DISP_resting_on(const Dag_node* node);

DAG_DisplayablesOnLayer DISP_kinds_on_layer(int layer, const VO_Universe* universe);
/// Those of a layer that is being deleted go to the default one.
void DISP_leave_layer(int layer);

/// Those that can be picked, in the order of the list. Null behind the last one.
VO_Displayable* DISP_first_shown();
VO_Displayable* DISP_next_shown(const VO_Displayable* displayable);
