/*
 * Picks by name pattern, and unpicks what was already picked. Nodes with cameras and image planes
 * are tried first, then construction displayables, then sets; the first group that reports success
 * ends the search. Each group gathers its matches into a list before it changes the pick, since
 * picking may alter what is being walked. Names go through one matcher, whose result must be
 * compared with 1.
 */
#include "display/pick_by_name.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <string>
#include <vector>

#include "application/undo.h"
#include "display/entities/displayables.h"
#include "display/entities/shown.h"
#include "display/views/drawable.h"
#include "images/image_planes.h"
#include "picking/pick_flags.h"
#include "picking/pick_lists.h"
#include "picking/picked_sets.h"
#include "scene/edits.h"
#include "scene/flags.h"
#include "scene/layers/layers.h"
#include "scene/sets/sets.h"
#include "scene/viewing/cameras.h"
#include "scene/walks/walkers.h"
#include "system/user_messages.h"
#include "universe/universe.h"

// ---- Patterns

namespace {

// The cast matters: std::tolower is undefined for negative chars, and ranges compare as 0 to 255.
int folded(char c, bool exact) {
    const auto letter = static_cast<unsigned char>(c);
    return exact ? letter : std::tolower(letter);
}

/// Goes on to the set's closing bracket, or to the end of a pattern without one.
bool isInSet(char c, const char*& pattern, bool exact) {
    const bool isNegated = pattern[1] == '!';
    if (isNegated) ++pattern;
    const int letter = folded(c, exact);
    bool isFound = false;
    char last = 0;
    // Looks ahead before it steps, so without a closing bracket the pattern rests on its last
    // character and the caller's own step lands on the terminator, not behind it. For 'b' in
    // "[a-c]", 'a' fails and is kept as last, then '-' compares 'a' to 'c' and finds it.
    while (pattern[1] && *++pattern != ']') {
        const bool isRange = *pattern == '-' && last && pattern[1] && pattern[1] != ']';
        if (isRange) {
            ++pattern;
            isFound |= folded(last, exact) <= letter && letter <= folded(*pattern, exact);
        } else if (*pattern != '-') {
            isFound |= letter == folded(*pattern, exact);
        }
        last = *pattern;
    }
    return isFound != isNegated;
}

}  // namespace

// Gives 1 for a match, 0 for a mismatch and -1 when the text ends before the pattern. As -1 counts
// as true, callers test for 1.
int PK_match_wildcard(const char* text, const char* pattern, bool exact) {
    for (; *pattern; ++pattern, ++text) {
        if (*pattern == '*') {
            if (!pattern[1]) return 1;
            int result = 0;
            // Tries the rest of the pattern at each place in turn. With "a*c" on "abc", "c" fails
            // at "bc" and matches at "c". On "abd" it comes to the empty end and gets -1, which
            // also stops the stars further out, as a shorter text cannot help them.
            while (!result)
                result = PK_match_wildcard(text++, pattern + 1, exact);  // -1 at the text's end at last
            return result;
        }
        if (!*text) return -1;
        if (*pattern == '?') continue;
        if (*pattern == '[') {
            if (!isInSet(*text, pattern, exact)) return 0;
            continue;
        }
        // Takes the next character literally; a backslash at the very end stands for itself.
        if (*pattern == '\\' && pattern[1]) ++pattern;
        if (folded(*pattern, exact) != folded(*text, exact)) return 0;
    }
    return !*text;
}

// ---- What is met

namespace {

struct Met {
    int32_t kind;
    void* object;
    Dag_node* parent;
};

/// All are listed before the first one is picked: whoever hears of that may edit the scene.
bool toggle(const std::vector<Met>& all) {
    // Picks only where unpicking answers false, which makes this a toggle for each item by itself.
    for (const auto& [kind, object, parent] : all)
        if (!PK_unpick_item(kind, object, parent)) PK_pick_item(kind, object, parent);
    return !all.empty();
}

// Walks the nodes and lists matches without picking. The pattern is not copied and must outlive
// the search.
class NodeSearch {
 public:
    explicit NodeSearch(const char* pattern) : m_pattern(pattern) {}

    void visitFrom(Dag_node* first) {
        for (DagWalker walk(first, true); walk.notAtEnd(); walk.next())
            if (!visit(walk.current())) walk.prune();
    }
    std::vector<Met> met, metPlanes;

 private:
    bool isMet(const std::string& name) const {
        return !name.empty() && PK_match_wildcard(name.c_str(), m_pattern) == 1;
    }

    /// Answers whether to look at what lies in it.
    bool visit(Dag_node* node) {
        const bool isHidden = !DI_is_node_drawable(node) || LY_node_hidden_by_layer(node);
        // Cuts off the whole branch, whereas a node that is merely hidden is not met itself but is
        // still searched below.
        if (DAG_get_disp_invisible(node)) return false;
        if (!isHidden && isOfMask(node) && isMet(node->name)) {
            met.push_back({ITEM_NODE, node, node->parent});
            // Nothing below a met node is looked at, so a parent and its child are not both
            // listed.
            return false;
        }
        const bool isCamera = !isHidden && DAG_get_type(node) == DAG_CAMERA_EYE;
        if (AR_camera_info* camera = isCamera ? DAG_get_camera(node) : nullptr) {
            if (isMet(camera->name)) met.push_back({ITEM_CAMERA, camera, node});
            for (VW_Image* plane : IMG_of_camera(camera))
                if (isMet(plane->name)) metPlanes.push_back({ITEM_IMAGE_PLANE, plane, node});
        }
        return !node->nextInstance;  // what instances share is visited once
    }

    static bool isOfMask(const Dag_node* node) {
        constexpr uint32_t kTemplates = 0x10;
        // Templated nodes need their bit in the mask; others are met unless the mask is that bit
        // alone.
        return DAG_get_templated(node) ? DAG_pick_mask_has(kTemplates)
                                       : PK_get_pick_state().mask != kTemplates;
    }

    const char* m_pattern;
};

}  // namespace

bool PK_pick_nodes_by_name(const char* pattern) {
    const Dag_node* world = VO_getWorld();
    if (!world || !pattern) return false;
    NodeSearch search(pattern);
    search.visitFrom(world->next);
    const qxHearthBase::RecordsStay stay;
    // Image planes count only when neither a node nor a camera matched.
    return toggle(search.met.empty() ? search.metPlanes : search.met);
}

bool DISP_pick_by_name(const char* pattern) {
    std::vector<Met> met;
    if (!pattern || !*pattern) return false;
    for (VO_Displayable* each = DISP_first_shown(); each; each = DISP_next_shown(each))
        if (DISP_is_construction(each->kind()) && !DISP_is_hidden(each) &&
            PK_match_wildcard(each->name.c_str(), pattern) == 1)
            met.push_back({ITEM_DISPLAYABLE, each, DISP_ground_node(each)});
    return toggle(met);
}

bool PK_pick_sets_by_name(const char* pattern) {
    std::vector<Set*> met;
    if (!pattern || !*pattern) return false;
    for (Set* set = ST_firstSet(); set; set = ST_nextSet(set))
        if (PK_match_wildcard(set->name.c_str(), pattern) == 1) met.push_back(set);
    // Sets go one way together: if one of them is not fully picked, all are picked, and only when
    // all are picked are they released.
    const bool pick = !std::ranges::all_of(met, ST_allMembersPicked);
    bool changed = false;
    for (Set* set : met)
        changed |= ST_isSet(set) && ST_setActive(set, pick);  // who hears of one may delete others
    return changed;
}

bool PK_pick_by_name(const char* pattern) {
    constexpr size_t kLongest = 50;
    if (!pattern || !*pattern) return false;
    // Patterns of more than 50 characters are left out of the messages, which then read on without
    // them.
    const std::string told = std::strlen(pattern) <= kLongest ? " '" + std::string(pattern) + "'" : "";
    api_status_printf("Picking%s ...", told.c_str());
    if (PK_pick_nodes_by_name(pattern) || DISP_pick_by_name(pattern) || PK_pick_sets_by_name(pattern)) {
        api_prompt_printf("%s", "");
        return true;
    }
    api_error_printf("Nothing matches%s, nothing picked / unpicked.", told.c_str());
    return false;
}
