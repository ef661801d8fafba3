// The kinds of records that several wrapper classes share. The answers stand in
// src/answers/interface.cpp.
#pragma once
#include "base/question.h"

struct Aa_Action;
struct AR_LightInfo;
struct Dag_node;
struct MO_constraint_s;
struct VO_Displayable;
class VoList;

struct RecordKinds {
    /// 1 space point, 2 curve point, 3 to 5 surface point, 6 curve-on-surface point, 8 to 13 locators, 22 vector,
    /// 23 plane
    Question<int(const VO_Displayable*)> ofDisplayable;
    /// The i-th of those that depend on a displayable, null behind the last one.
    Question<VO_Displayable*(const VO_Displayable*, int i)> dependentOf;
    /// 0 parameter action, 1 motion action
    Question<int(const Aa_Action*)> ofAction;
    /// 1 point, 2 orientation, 3 aim
    Question<int(const MO_constraint_s*)> ofConstraint;
    /// The first constraint that moves a node.
    Question<MO_constraint_s*(const Dag_node*)> constraintOf;
    /// What clusters have left behind on a node, as a new list.
    Question<VoList*(const Dag_node*)> preTransformsOf;
    /// The name of the light's type, null when it has none.
    Question<const char*(const AR_LightInfo*)> ofLight;
    /// 0 box, 1 sphere, 2 cylinder, 3 cone, 4 torus
    Question<int(const AR_LightInfo*)> ofVolumeLight;
};
extern const RecordKinds recordKinds;
