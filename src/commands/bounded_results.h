// Results whose edges are drawn by what their command reads, as those of flat faces are. Who goes along such an edge belongs to the inputs
// that have drawn it: `trimmed_results.h` sees to that.
#pragma once
#include <cstdint>
#include <vector>

#include "nurbs/build.h"
#include "nurbs/fwd.h"

struct Dag_node;
struct MO_Command;
struct MO_Curve_on_Surface;

/// A closed line that bounds faces.
struct ResultBound {
    struct Piece {
        ZqOwned<zq_spline> line;  ///< in the world
        uint64_t
            number;  ///< of its input: the same wherever that stands in the list. Those that came later have higher ones
    };
    std::vector<Piece> pieces;  ///< one behind the other, as they were given to the engine
    double gap;                 ///< that may be between two of them
};

/// A kind that makes such results.
class DrawsBounds {
 public:
    /// None for others that it makes.
    virtual std::vector<ResultBound> boundsOf(const Dag_node* result) const = 0;

 protected:
    ~DrawsBounds() = default;
};

/// The bounds of a flat result as curves in its parameters, for as long as this lives. They aren't among those that lie on it. Each
/// keeps its number (`MO_cos_number`), and its course, whichever way its inputs run.
class BoundCurves {
 public:
    BoundCurves(const MO_Command& maker, Dag_node* result);
    ~BoundCurves();
    BoundCurves(const BoundCurves&) = delete;
    BoundCurves& operator=(const BoundCurves&) = delete;
    const std::vector<MO_Curve_on_Surface*>& all() const { return m_curves; }

 private:
    std::vector<MO_Curve_on_Surface*> m_curves;
};
