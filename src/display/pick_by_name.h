// Picking what has a name like a pattern. What is picked already is unpicked, so that the same pattern given again brings back
// what there was. Whoever calls this sends the notices of picking/pick_flags.h.
#pragma once

/// Nodes and cameras; where none is met, image planes, then construction entities, then sets. The user is told of it. False when
/// nothing was picked or unpicked.
bool PK_pick_by_name(const char* pattern);
/// Nodes that are shown, and cameras; where none is met, image planes. What lies below a node that is met isn't looked at. While the
/// pick mask holds templates alone, only they are met. False when nothing was met, here and below.
bool PK_pick_nodes_by_name(const char* pattern);
/// Construction entities and locators.
bool DISP_pick_by_name(const char* pattern);
/// Sets as a whole: all that are met are picked, or unpicked when all of them were.
bool PK_pick_sets_by_name(const char* pattern);

/// In patterns "*" stands for any text, "?" for any character, "[a-z_]" for one of these and "[!a-z]" for any other one; a
/// backslash takes the character behind it as it is. 1 for a text like the pattern, 0 for another one, and -1 when the text is
/// too short: what is left of it then fits no better. Unless `exact`, capitals count as small letters.
int PK_match_wildcard(const char* text, const char* pattern, bool exact = true);
