// Soft modifications: some control vertices of bodies, curves and surfaces are moved, and those around them follow. This is what is known
// of each vertex, object by object; how far they follow is the algorithm's.
#pragma once
#include <array>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <unordered_map>
#include <vector>

#include "base/signals.h"
#include "construction/adjacent_groups.h"
#include "construction/points/points_on_nodes.h"

namespace qxDMD {

/// Bodies whose vertices are numbered as if they were those of one, body by body.
class AdjacentSubdivGroup {
 public:
    /// False for one that is a member already, or no body.
    bool add(const DagNodeInstance& body);
    bool containsNode(const Dag_node* node) const;
    const std::vector<DagNodeInstance>& members() const { return m_members; }
    int numVertices() const;
    /// From 0, without gaps. Nothing for a vertex that isn't there.
    std::optional<int> vertexNumber(const DagNodeInstance& body, int32_t vertex) const;

    void write(ioWriteContext& io) const;
    void read(ioReadContext& io);

 private:
    std::vector<DagNodeInstance> m_members;
};

}  // namespace qxDMD

namespace qxDMA::SoftMod {
struct SlideDescription;
struct NUVDescription;
}  // namespace qxDMA::SoftMod

namespace qxDMD::SoftMod {

using Kind = AdjacentObjectGroup::Kind;
/// What the node can be for a soft modification. Nothing for other nodes.
std::optional<Kind> kindOf(const Dag_node* node);

/// Names a control vertex.
struct CVKey {
    Dag_node* node = nullptr;
    int32_t u = 0, v = 0;  ///< its place in a curve or surface. Of a body's cage, u is the number
    auto operator<=>(const CVKey&) const = default;

    bool isValid() const { return position().has_value(); }
    /// In the object's own space, where it is now. Not divided by a weight.
    std::optional<qxLinear::Point> position() const;
};

/// What the algorithm notes down for a vertex.
struct WorkState {
    int32_t index = -1;
    bool firstFlag = false, secondFlag = false;
    std::vector<qxLinear::Vector> vectors;
};
struct CVData {
    qxLinear::Point base;     ///< where it was when the modification began
    qxLinear::Point current;  ///< where that puts it
    WorkState work;
};
/// The user has selected it.
struct ActiveData : CVData {};
/// It follows.
struct PassiveData : CVData {
    std::optional<double> firstDistance, secondDistance;
};
/// It has followed once, and gets its place back if it does so again.
struct FormerData : CVData {
    qxLinear::Point retired;  ///< where it was when it ceased to
};

struct Target {
    Target() = default;
    explicit Target(const DagNodeInstance& object);

    DagNodeInstance instance;
    std::optional<Kind> kind;
    bool isClosedU = false, isClosedV = false;  ///< periodic ones aren't
    std::array<int, 2> counts = {};             ///< of a curve's or surface's vertices, each way
    qxLinear::AffineMatrix toWorld, toObject;

    std::set<CVKey> selected;
    std::map<CVKey, ActiveData> active;
    std::map<CVKey, PassiveData> passive;
    std::map<CVKey, FormerData> former;

    /// These are selected as well.
    void select(std::span<const CVKey> keys);
    /// These follow, unless they are selected. False when the object is another one, or nothing follows.
    bool follow(const DagNodeInstance& object, std::span<const CVKey> keys);
    /// None follows any more.
    void retire();
    /// The modification begins anew from where the vertices are.
    void rebase();
    /// The curve or surface has got no other vertices since, and none has gone.
    bool hasItsVertices() const;
};

struct Description {
    std::vector<std::shared_ptr<AdjacentSurfaceGroup>> surfaceGroups;
    std::vector<std::shared_ptr<AdjacentCurveGroup>> curveGroups;
    std::vector<std::shared_ptr<AdjacentSubdivGroup>> subdivGroups;
    qxLinear::Vector vector{0., 0., 0.};
    std::shared_ptr<qxDMA::SoftMod::SlideDescription> slide;
    std::shared_ptr<qxDMA::SoftMod::NUVDescription> nuv;
    bool flag = true;

    std::unordered_map<Dag_node*, std::shared_ptr<Target>> targets;
    qxRTB::SignalVoid changed;  ///< there are other targets
    /// A node keeps the one that it has.
    void addTarget(std::shared_ptr<Target> target);
    void clearTargets();
    size_t selectedCount() const;
    size_t passiveCount() const;
};

}  // namespace qxDMD::SoftMod

namespace qxDMD {

/// A construction point on a control vertex.
class SoftModPoint final : public GroundedPoint {
 public:
    SoftModPoint(const DagNodeInstance& object, const SoftMod::CVKey& key);
    /// Null for a point that stands on something else.
    static SoftModPoint* of(const Point& point);

    bool isValid() const override { return isThere() && m_key.isValid(); }
    const SoftMod::CVKey& key() const { return m_key; }

 private:
    std::optional<Spot> evaluate() const override;
    SoftMod::CVKey m_key;
    qxRTB::SignalClient m_client;
};

}  // namespace qxDMD
