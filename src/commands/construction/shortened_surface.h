// A surface that a command shortens, and can give back: `Changed<ShortenedSurface>`. Several may do so to one surface, each at an end of
// its own: who finds its end gone cuts it again.
#pragma once
#include "commands/command.h"
#include "shapes/fillets/corner.h"

/// It goes on beyond both of its ends by a share of its length.
void MO_lengthen_surface(zq_surface& surface, bool inV, double share);

class ShortenedSurface {
 public:
    Dag_node* whose = nullptr;

    /// Before each run. A surface that somebody else has given another end is a whole one from then on.
    void takeOver();
    /// All of it, in one of its appearances.
    ZqOwned<zq_surface> inWorld(const DagNodeInstance& instance) const;
    /// False, and no change, where nothing would be left. One that ends before the cut grows up to there, by a share of its length at most.
    bool shorten(const CornerCut& cut, const JointDeviation& tolerances, double growth = 0);
    /// It gets the end back that was cut off.
    void restore();
    bool isChanged() const { return static_cast<bool>(m_trimmed); }
    void follow(const NewParameters& now);

    template <class Io>
    void fields(Io& io) {
        io("whole", m_whole);
        io("trimmed", m_trimmed);
        io("line", m_line);
        io("edge", m_edge);
    }
    bool operator==(const ShortenedSurface&) const = default;

 private:
    OwnShape<zq_surface> m_whole;    ///< in the node's space
    OwnShape<zq_surface> m_trimmed;  ///< as the last run left it
    OwnShape<zq_spline> m_line;      ///< along which, in its parameters
    int32_t m_edge = 0;              ///< where that lies now, by the number of the surface's edge
};
