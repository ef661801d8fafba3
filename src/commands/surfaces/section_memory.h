// What planes have cut out of nodes in the last run: surfaces that are as they were aren't cut again.
#pragma once
#include "commands/remembered.h"
#include "construction/section_cutting.h"

class SectionMemory {
 public:
    using Sections = Remembered<std::vector<NodeSection>>::Kept;

    /// Calls MO_cut_with_planes where it has to.
    Sections cut(const DagNodeInstance& node, std::span<const qxLinear::Plane> planes, double tolerance);
    void endRun() { m_cut.endRun(); }

    bool operator==(const SectionMemory&) const { return true; }

 private:
    Remembered<std::vector<NodeSection>> m_cut;
};
