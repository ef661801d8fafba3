// Members of sets, found by the node and by the thing that they are.
#pragma once
#include "scene/sets/sets.h"

/// A member that leaves its set, or goes with it, is found no more.
void ST_forgetMember(Set& set, const SetItem& member);
/// Sets are found in the order of their names: one that has members gets another name only in here.
void ST_renameWith(Set& set, const std::function<void()>& rename);
/// Programs hold on to members.
void ST_notifyMemberDeleted(Set& set, const SetItem& member);
