// Bodies that are united, or cut out of each other. Who has cut off all of a face that lies in the other body, or all that lies outside of
// it, means that wherever both are: also along faces of the other one that come to it later.
#pragma once
#include <unordered_map>
#include <unordered_set>
#include <vector>

struct Dag_node;
struct MO_Curve_on_Surface;

class BodyCuts {
 public:
    using Lines = std::vector<MO_Curve_on_Surface*>;

    /// A line on the same body that another command draws, as where there is one for each plate that a drill comes to.
    struct Other {
        MO_Curve_on_Surface* line;
        bool isToMove;  ///< its command is still going to run
    };
    explicit BodyCuts(const std::vector<Other>& others);
    /// All that a command has drawn on one face, before it draws anew.
    void know(const Dag_node* face, const Lines& drawn);
    /// What others draw there has cut it.
    bool isCutWithOthers(const Dag_node* face) const;
    /// And after that. Where other lines are there than before, what goes is picked anew. False, with nothing changed, where these are the
    /// same ones, or users have left some of it.
    bool cut(Dag_node* face, const Lines& drawn) const;

 private:
    struct Cut {
        int stage;
        bool isInsideGone;          ///< else what lies outside is
        std::vector<Other> others;  ///< that it is cut along as well
        std::unordered_set<const MO_Curve_on_Surface*> along;
    };
    std::unordered_map<const Dag_node*, std::vector<Other>> m_others, m_rings;
    std::unordered_map<const Dag_node*, Cut> m_cuts;
};
