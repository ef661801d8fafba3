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

    /// All that a command has drawn on one face, before it draws anew.
    void know(const Lines& drawn);
    /// And after that. Where other lines are there than before, what goes is picked anew. False, with nothing changed, where these are the
    /// same ones, or users have left some of it.
    bool cut(const Lines& drawn) const;

 private:
    struct Cut {
        int stage;
        bool isInsideGone;  ///< else what lies outside is
        std::unordered_set<const MO_Curve_on_Surface*> along;
    };
    std::unordered_map<const Dag_node*, Cut> m_cuts;
};
