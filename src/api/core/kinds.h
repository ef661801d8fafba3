// The kinds of records that several wrapper classes share. Where VoFriend can't see a record from here, the wrapper
// classes of that record fill in how to ask it, while the library is being loaded. Until then no record has a kind.
#pragma once

struct Aa_Action;
struct AR_LightInfo;
struct Dag_node;
struct MO_constraint_s;
struct VO_Displayable;
class VoList;

struct RecordKinds {
    /// 1 space point, 2 curve point, 3 to 5 surface point, 6 curve-on-surface point, 8 to 13 locators, 22 vector,
    /// 23 plane
    int (*ofDisplayable)(const VO_Displayable*) = [](const VO_Displayable*) { return 0; };
    /// The i-th of those that depend on a displayable, null behind the last one.
    VO_Displayable* (*dependentOf)(const VO_Displayable*, int i) =
        [](const VO_Displayable*, int) -> VO_Displayable* { return nullptr; };
    /// 0 parameter action, 1 motion action
    int (*ofAction)(const Aa_Action*) = [](const Aa_Action*) { return -1; };
    /// 1 point, 2 orientation, 3 aim
    int (*ofConstraint)(const MO_constraint_s*) = [](const MO_constraint_s*) { return 0; };
    /// The first constraint that moves a node.
    MO_constraint_s* (*constraintOf)(const Dag_node*) = [](const Dag_node*) -> MO_constraint_s* {
        return nullptr;
    };
    /// What clusters have left behind on a node, as a new list.
    VoList* (*preTransformsOf)(const Dag_node*) = [](const Dag_node*) -> VoList* { return nullptr; };
    /// The name of the light's type, null when it has none.
    const char* (*ofLight)(const AR_LightInfo*) = [](const AR_LightInfo*) -> const char* { return nullptr; };
    /// 0 box, 1 sphere, 2 cylinder, 3 cone, 4 torus
    int (*ofVolumeLight)(const AR_LightInfo*) = [](const AR_LightInfo*) { return -1; };
};
inline constinit RecordKinds recordKinds;
