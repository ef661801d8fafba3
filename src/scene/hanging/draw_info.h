// Display switches of what has no flag word of its own: the hull and the control vertices of subdivision bodies, whose
// group nodes carry them as an attribute.
#pragma once
#include <cstdint>

#include "scene/node_object.h"

namespace qxDMD {

class DrawInfoAttribute : public DagNodeAttribute {
 public:
    static constexpr uint16_t kHull = 0x2;
    static constexpr uint16_t kControlVertices = 0x4;

    DrawInfoAttribute* clone(DagNode& to) const override;

    static DrawInfoAttribute* find(const Dag_node* node);
    static bool exists(const Dag_node* node) { return find(node); }

    uint16_t flags() const { return m_flags; }
    void setFlags(uint16_t flags) { m_flags = flags; }
    bool testFlag(uint16_t mask) const { return m_flags & mask; }
    void setFlag(uint16_t mask) { m_flags |= mask; }
    void clearFlag(uint16_t mask) { m_flags &= static_cast<uint16_t>(~mask); }

    /// Files keep what is shown; other flags last as long as the session.
    template <class Io>
    void fields(Io& io) {
        for (const uint16_t mask : {kHull, kControlVertices}) {
            bool shown = testFlag(mask);
            io(shown);
            shown ? setFlag(mask) : clearFlag(mask);
        }
    }

 private:
    uint16_t m_flags = 0;
};

}  // namespace qxDMD

// False for nodes without such an attribute, which the setters leave alone. These are undoable.
bool DAG_has_draw_info(const Dag_node* node);
bool DAG_test_subdiv_draw_flags(const Dag_node* node, uint32_t mask);
bool DAG_get_disp_draw_subdiv_hull(const Dag_node* node);
bool DAG_get_disp_draw_subdiv_cvs(const Dag_node* node);
void DAG_set_disp_draw_subdiv_hull(Dag_node* node, bool value);
void DAG_set_disp_draw_subdiv_cvs(Dag_node* node, bool value);
