// The bridge between the records of the library and the wrappers that programs hold of them. Every wrapper class names
// VoFriend as its friend.
//
// Whoever constructs a wrapper hands it to the program, or deletes it.
#pragma once
#include <new>

#include "vorel/VoObject.h"
#include "vorel/VoStatusCode.h"

struct Aa_Action;
struct Aa_Channel;
struct AR_camera_info;
struct AR_LightInfo;
struct Attributes;
struct CD_Cloud;
struct Cl_Cluster;
struct Cl_Cluster_node;
struct Cl_Subcluster;
struct Dag_node;
struct IK_handle;
struct IR_ShaderEntry;
struct MO_Blend_Curve;
struct MO_Blend_Curve_Pt;
struct MO_Category;
struct MO_constraint_s;
struct MO_Curve_on_Surface;
struct MO_Mesh;
struct PS_Polygon;
struct PS_Polyset;
struct PS_Vertex;
struct Set;
struct Spline_surface;
struct VO_Displayable;
struct VO_Window;
struct zq_boundary;
struct zq_cnode;
struct zq_face;
struct zq_snode;
struct zq_spline;
struct zq_tedge;
class VoDictionaryIterator;

namespace qxSid {
class Canvas;
}

class VoFriend {
 public:
    VoFriend() = delete;

    // ---- Wrappers of records. Each call makes a new one; null for a null record.

#define WRAPPER(name, types, Record) static Vo##name* construct##name(Record* record);
#define PART(name, types, Record, Parent, need) \
    static Vo##name* construct##name(Record* record, Parent* parent);
#include "api/core/wrappers.def"

    /// A wrapper of any class, filed under the key. What the class's constructor wants to remember comes behind.
    template <class Wrapper, class... Remembered>
    static Wrapper* construct(const VoHashKey& key, Remembered... remembered) {
        auto* wrapper = new (std::nothrow) Wrapper(remembered...);
        if (wrapper) setHashKey(wrapper, key);
        return wrapper;
    }

    // ---- What a wrapper stands for

    /// The record behind a wrapper; null for null and for an invalid one.
    template <class Record>
    static Record* recordOf(const VoHashable* wrapper) {
        return isValid(wrapper) ? static_cast<Record*>(wrapper->m_key.getPtr1()) : nullptr;
    }
    static VoHashKey getHashKey(const VoHashable* wrapper) {
        return wrapper ? wrapper->m_key : VoHashKey();
    }
    static bool isValid(const VoHashable* wrapper) {
        return wrapper && wrapper->isValid();
    }
    static bool areEqual(const VoHashable* a, const VoHashable* b) {
        return a && b && a->m_key == b->m_key;
    }

    /// Let a wrapper stand for something else. Answer 1, or 0 when there is no universe.
    static int setHashKey(VoHashable* wrapper, const VoHashKey& key) {
        return wrapper->setData(key);
    }
    template <class... Words>
    static int setDataOf(VoHashable* wrapper, Words... words) {
        return wrapper->setData(words...);
    }

    // ---- What happens to records

    /// Calls the iterator for every wrapper of the current universe filed under the key, until it answers something
    /// else than 0. -1 without a universe.
    static int applyToAll(const VoHashKey& key, VoDictionaryIterator& iterator);
    /// The record is being deleted: all its wrappers turn invalid, those of other universes too.
    static void invalidateAll(const VoHashKey& key);

    // ---- Errors

    /// Files an error with VoStatusHandler; guards.h has the form for operations.
    static void setStatusHandler(VoStatusCode status, int errorNumber);
};
