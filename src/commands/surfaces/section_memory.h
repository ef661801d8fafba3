// What planes have cut out of nodes in the last run: nodes that are as they were aren't cut again.
#pragma once
#include <memory>
#include <unordered_map>

#include "construction/section_cutting.h"

class SectionMemory {
 public:
    using Sections = std::shared_ptr<const std::vector<NodeSection>>;

    /// Calls MO_cut_with_planes where it has to.
    Sections cut(const DagNodeInstance& node, std::span<const qxLinear::Plane> planes, double tolerance);
    /// Forgets what wasn't asked for since the last time.
    void endRun();

    bool operator==(const SectionMemory&) const { return true; }  // no two records differ by it

 private:
    std::unordered_map<uint64_t, Sections> m_known, m_now;
};
