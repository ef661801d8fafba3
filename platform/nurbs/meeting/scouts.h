// Branches that are followed as soon as a search has found a place on them, so that it need not look all along them.
//
// Where surfaces touch or nearly do, thousands of small patches lie on a branch and none can be ruled out. Once the branch
// is known, a few places tell that nothing else is near it.
#pragma once
#include "nurbs/meeting/patches.h"
#include "nurbs/meeting/surface_pair.h"
#include "nurbs/meeting/surface_seeds.h"

namespace nurbs {

class Scouts {
 public:
    explicit Scouts(const SurfacePair& pair) : m_pair(pair) {}

    /// Whether all that two patches have in common lies on branches known from these seeds. Adds a seed where it meets the
    /// other one of two branches side by side.
    bool explain(const Patch& a, const Patch& b, Seeds& seeds);

 private:
    struct Valley;

    void follow(const Seeds& seeds);
    void follow(const PairPlace& x, const Vector3* direction);
    bool isKnown(const Locus::Frame& frame) const;
    bool nearest(const Vector3& place, Valley& valley) const;

    const SurfacePair& m_pair;
    std::vector<zq_xseg> m_branches;
    int m_failures = 0;
    size_t m_crossings = 0, m_touches = 0;  ///< how many of the seeds have been followed
};

}  // namespace nurbs
