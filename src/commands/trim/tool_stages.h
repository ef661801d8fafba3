// Surfaces that cut others, and are trimmed themselves. What is cut off them before counts. Once something was trimmed along the curves
// that they draw, later trims don't: a boss has cut its hole into a plate, and keeps it when both are halved.
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "nurbs/faces/faces.h"

struct Dag_node;

struct ToolStages {
    struct Entry {
        Dag_node* tool = nullptr;
        int32_t stages = 0;  ///< of its trims, that count
        bool operator==(const Entry&) const = default;
        template <class Io>
        void fields(Io& io) {
            io("tool", tool);
            io("stages", stages);
        }
    };
    std::vector<Entry> all;

    /// What the command at work reads of the tool. Null is all of it. `areCutAlong`: something is trimmed along what it draws with it.
    /// No more than `most` count.
    std::shared_ptr<const zq_face> facesOf(Dag_node* tool, bool areCutAlong, int most);
    /// The trims that counted when it last cut something have left some of it.
    bool isLeft(Dag_node* tool) const;
    /// See `CountsStages`.
    std::vector<int32_t*> counted(const Dag_node* tool);
    void forget(const void* record);

    bool operator==(const ToolStages&) const = default;
    template <class Io>
    void fields(Io& io) {
        io("all", all);
    }
};
