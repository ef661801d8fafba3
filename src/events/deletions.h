// How a room tells those who hold on to its records from outside that one is going. Unlike events, which can be switched
// off, these calls always arrive: whoever takes a record out of the scene or frees it makes one just before.
//
//     api_notify_cloud_deleted(cloud);
//
// Two can listen for each kind: the interface, whose answer is the call's, and before it the pick lists. Without them the
// call costs nothing and answers 0.
#pragma once

struct Aa_Action;
struct Aa_Channel;
struct Aa_Keys;
struct AR_camera_info;
struct AR_LightInfo;
struct CD_Cloud;
struct Cl_Cluster;
struct Cl_Cluster_node;
struct Dag_node;
struct IK_handle;
struct IR_ShaderEntry;
struct MO_Blend_Curve;
struct MO_Blend_Curve_Pt;
struct MO_Category;
struct MO_CmdReference;
struct MO_Command;
struct MO_constraint_s;
class MoContact;
struct PS_Polygon;
struct PS_Polyset;
struct PS_Vertex;
struct Set;
struct SID_Canvas;
struct Spline_surface;
struct VO_Displayable;
struct VO_Window;
class VW_Image;
struct zq_cnode;
struct zq_ob;
struct zq_snode;

namespace deletions {
template <class Function>
using Hook = Function*;
#define DELETION(kind, arguments, names) inline constinit Hook<int arguments> kind = nullptr;
#include "events/deletions.def"
namespace picks {
#define DELETION(kind, arguments, names) inline constinit Hook<int arguments> kind = nullptr;
#include "events/deletions.def"
}  // namespace picks
}  // namespace deletions

// Setting null takes the hook away.
#define DELETION(kind, arguments, names)                                             \
    inline void api_set_##kind##_deleted_hook(deletions::Hook<int arguments> hook) { \
        deletions::kind = hook;                                                      \
    }                                                                                \
    inline int api_notify_##kind##_deleted arguments {                               \
        if (deletions::picks::kind) deletions::picks::kind names;                    \
        return deletions::kind ? deletions::kind names : 0;                          \
    }
#include "events/deletions.def"
