// What dependents are linked with, and what numbers they have. For those that go through the links.
#pragma once
#include "construction/dependence.h"

/// Whatever somebody reads or makes. It is there while it has links.
struct DependenceLink::Thing {
    Thing(Dependence& graph, const void* object, Kind kind) : graph(&graph), object(object), kind(kind) {}

    Dependence* const graph;
    const void* const object;
    const Kind kind;
    DependenceLink* first[kRoleCount] = {};  ///< by role; the newest first
    DependenceMark mark;
    uint64_t sleepers = 0;        ///< the graph's number when its makers were last woken
    uint64_t changedForGood = 0;  ///< when it last changed past the history, in the numbers of ages
};

/// Ages, states and searches count up together. It is another one whenever a dependent has run, was touched, comes, goes, or is linked anew:
/// what was found out about any of them holds until then.
inline constinit uint64_t lastDependenceNumber = 0;
inline uint64_t nextDependenceNumber() {
    return ++lastDependenceNumber;
}

inline bool isElder(const Dependent* a, const Dependent* b) {
    return a->age() < b->age();
}
