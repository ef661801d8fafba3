// What measures by contacts: places on nodes, which it follows.
#pragma once
#include <array>
#include <vector>

#include "construction/contacts/contact.h"
#include "display/entities/displayables.h"

struct CopiedPlaces;

class DISP_ContactMeasure : public VO_Displayable {
 public:
    bool position(double[3]) const override { return false; }
    bool followGeometry() override;
    void followTo(const Dag_node* from, Dag_node* to) override;
    /// Undoable.
    void goOverToCopies(const CopiedPlaces& copied);

    const std::vector<MoContact>& contacts() const { return m_contacts; }

 protected:
    /// Invalid ones stand for something else. Trim edges are left for what they run along.
    explicit DISP_ContactMeasure(std::vector<MoContact> contacts);
    /// Before it comes into the list.
    void addContact(MoContact contact);
    /// Another place on the same node.
    void setContact(size_t i, const MoContact& contact);
    /// All that they touch is there.
    bool areThere() const;
    /// The curves are drawn anew when they are asked for next: nodes have moved or changed.
    void clearCurves();

 private:
    class GoOverCommand;
    std::vector<MoContact> m_contacts;
    /// Of a surface, so that lines of constant u or v follow it.
    struct Ground {
        std::array<double, 4> domain{};
        qxLinear::Point middle;  ///< of the line, in the node's own space
    };
    static Ground groundOf(const MoContact& contact);
    std::vector<Ground> m_grounds;
};

/// The contact as measures keep it: with what a trim edge runs along, for edges go with the next trim. Those of shells are all that there
/// is.
MoContact DISP_lasting_contact(MoContact contact);

/// Measures that went by places there go by those on the copies from now on.
void DISP_measures_go_over_to_copies(const CopiedPlaces& copied);
