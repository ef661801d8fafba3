// What a trim of a patchwork is about. Its curves cut each patch into regions, and a region that reaches a joint goes on behind it,
// unless a curve runs along there: all of that together is a piece. Only those patches are cut that a piece comes to.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/linear/points.h"
#include "bodies/patchwork_search.h"
#include "nurbs/fwd.h"
#include "scene/places/instance.h"

struct MO_Curve_on_Surface;
struct trim_selector;

/// A patch before the trim.
struct MsfUncutPatch {
    std::shared_ptr<const zq_face> faces;  ///< null: all of it
    bool isGone = false;
    std::vector<MO_Curve_on_Surface*> curves;  ///< that cut it
};
using MsfBefore = std::function<MsfUncutPatch(Dag_node*)>;
/// What its last trim has left, and all curves that could trim it next.
MsfUncutPatch MSF_before_next_trim(Dag_node* patch);
/// The curve has stayed where its command last found a place for it: it has left the patch, and cuts nothing until it comes back.
bool MSF_is_waiting(const MO_Curve_on_Surface& curve);
/// Curves that could trim it next, and run along joints where this holds on one side alone, for places in the world.
std::vector<MO_Curve_on_Surface*> MSF_curves_along_joints(
    const DagNodeInstance& whole, const std::function<bool(const qxLinear::Point&)>& isThere);

/// For one operation, or for a tool until something changes. Nothing in the scene does.
class MsfPaintRegions {
 public:
    /// Without `before`, for the next trim.
    explicit MsfPaintRegions(const DagNodeInstance& whole, MsfBefore before = {});
    ~MsfPaintRegions();

    /// Picks the piece under a place in the world, and answers its number; the same one whenever it is picked. Nothing for nodes that are
    /// no patchwork, on a cut, and where there is nothing.
    std::optional<size_t> paint(const qxLinear::Point& point);
    /// The pieces on the sides of the curves that the selector remembers.
    void paint(Dag_node* patch, trim_selector selector);
    /// All pieces that lie in what curves on the patch enclose.
    void paintEnclosed(Dag_node* patch);
    /// The piece that holds a place on the patch.
    std::optional<size_t> paint(Dag_node* patch, double u, double v);

    struct Painted {
        Dag_node* patch;
        std::vector<std::pair<double, double>> points;  ///< one in each region
        std::vector<size_t> pieces;                     ///< that these belong to
        bool isWhole;                                   ///< there are no others on this patch
    };
    /// In the order in which they were reached.
    std::vector<Painted> painted() const;
    bool isPainted(const Dag_node* patch) const;
    bool isPainted(Dag_node* patch, double u, double v);
    /// How large the region is there, as a share of the patch.
    double areaAt(Dag_node* patch, double u, double v);
    /// One in each region of the patch.
    std::vector<std::pair<double, double>> places(Dag_node* patch);
    /// The curves that have something painted on one side, and on the other something else where this holds for a place in it.
    using AtPlace = std::function<bool(Dag_node*, double, double)>;
    std::vector<MO_Curve_on_Surface*> curvesAround(const AtPlace& isOther) const;
    /// Nothing else is left.
    bool isAllPainted();
    bool isGone(Dag_node* patch) { return uncut(patch).isGone; }
    const std::vector<MO_Curve_on_Surface*>& curvesOf(Dag_node* patch) { return uncut(patch).curves; }

 private:
    struct Patch;
    using Region = std::pair<Dag_node*, size_t>;
    const MsfUncutPatch& uncut(Dag_node* node);
    Patch& patchAt(Dag_node* node);
    size_t flood(Dag_node* patch, size_t region);
    template <class Visit>
    void eachBehind(const Region& from, Visit visit);

    DagNodeInstance m_whole;
    MsfBefore m_before;
    std::optional<MsfClosestPoint> m_search;
    std::unordered_map<const Dag_node*, MsfUncutPatch> m_uncut;
    std::unordered_map<const Dag_node*, std::unique_ptr<Patch>> m_patches;
    std::vector<Dag_node*> m_reached;
    size_t m_pieces = 0;
};
