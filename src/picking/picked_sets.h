// Sets that are picked as one.
#pragma once

struct Set;

/// Every member is picked, and there is one.
bool ST_allMembersPicked(const Set* set);

/// Picks all members or, when one of them can't be picked, none, and tells the user why. Answers whether anything was picked or
/// unpicked.
bool ST_setActive(Set* set, bool active);
