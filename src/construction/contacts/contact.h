// A contact: the place where a construction touches what it is built on. That is a line of constant u or v on a surface, a
// curve that lies on one, a trim edge, or a curve in space. Its curve is drawn when somebody first asks for it, and again
// after a change of what it depends on.
#pragma once
#include <array>
#include <memory>
#include <optional>

#include "nurbs/fwd.h"
#include "scene/places/instance.h"

struct MO_Curve_on_Surface;
class XSection;
namespace qxDMD {
class PickItem;
}

/// What on its node a contact means.
struct MO_CmdContact {
    enum Type : uint32_t {
        Invalid = 0,
        AtU = 1,  ///< a line of constant u, running along v
        AtV = 2,
        CurveOnSurface = 3,
        TrimEdge = 4,
        FreeCurve = 5,
        CrossSection = 6,
    };

    Type type = Invalid;
    MO_Curve_on_Surface* curve = nullptr;
    zq_tedge* edge = nullptr;
    XSection* section = nullptr;
    int32_t curveNumber = 0;  ///< of a node's splines, from 1; of a cross-section's curves, from 0
    double value = 0;         ///< the constant parameter
    /// The part of the line, in the other parameter; of a curve on surface in shares of its length, the whole curve where
    /// both are 0. They may lie beyond 0 and 1, where not all is drawn that was picked.
    double min = 0, max = 0;

    bool isLine() const { return type == AtU || type == AtV; }
    /// The same place: what its type doesn't ask for doesn't count.
    bool operator==(const MO_CmdContact& other) const;
};

/// A contact as commands keep it.
struct PickRecord {
    MO_CmdContact contact;
    DagNodeInstance node;
    bool reversed = false;
};

/// A value: copies share nothing that can change. It owns neither the node nor what lies on it.
class MoContact {
 public:
    MoContact() = default;
    /// A curve in space. Face nodes have several.
    explicit MoContact(const DagNodeInstance& curve, int curveNumber = 1);
    MoContact(const DagNodeInstance& surface, MO_Curve_on_Surface* curve);
    MoContact(const DagNodeInstance& surface, zq_tedge* edge);
    /// A line of constant u or v, along all of the surface or a part. Invalid where it would leave the surface.
    MoContact(const DagNodeInstance& surface, MO_CmdContact::Type atUOrV, double value);
    MoContact(const DagNodeInstance& surface, MO_CmdContact::Type atUOrV, double value,
              const std::array<double, 2>& part);
    /// On a surface in the world that no node shows, as while a construction is being worked out.
    MoContact(std::shared_ptr<const zq_surface> surface, MO_CmdContact::Type atUOrV, double value);
    MoContact(std::shared_ptr<const zq_surface> surface, MO_Curve_on_Surface* curve);
    MoContact(XSection* section, int curveNumber);
    /// Invalid for what is no curve. Trim edges go when the surface is trimmed again: with `lasting`, the contact is with
    /// what the edge runs along.
    explicit MoContact(const qxDMD::PickItem& item, bool lasting = false);
    /// Of a surface as it is, or as it was after an earlier trim stage.
    explicit MoContact(const PickRecord& record, std::optional<int> lastStage = {}, bool update = true);

    Dag_node* node() const { return m_node.node(); }
    const DagNodeInstance& instance() const { return m_node; }
    const MO_CmdContact& contact() const { return m_contact; }

    // ---- Its geometry, in the world or in the node's own space. Null where there is none; it stays the contact's, until
    // that changes or is asked for the other space.

    const zq_spline* uvCurve() const;  ///< in the surface's parameters
    const zq_spline* xyzCurve(bool inWorld) const;
    const zq_surface* surface(bool inWorld) const;
    /// With another contact on the same node, which lends its copy of the surface.
    void drawWith(const MoContact& other) const;
    /// Which of the two was asked for last; the world at first.
    bool isDrawnInWorld() const;
    void clearCurves() { m_drawn.reset(); }

    // ---- Questions

    bool isValid() const { return m_contact.type != MO_CmdContact::Invalid; }
    bool isFreeCurve() const { return m_contact.type == MO_CmdContact::FreeCurve; }
    bool isOnSurface() const {
        return m_contact.type >= MO_CmdContact::AtU && m_contact.type <= MO_CmdContact::TrimEdge;
    }
    /// What it touches is there: the node shows such a curve or surface, and the curve on it has not left.
    bool hasPlace() const;
    /// A line of constant u or v lies on the surface as it is now. Other contacts follow theirs.
    bool isInDomain() const;
    /// It runs along an edge of the surface as it was made or trimmed.
    bool isBoundary() const;
    /// It is a whole side of the untrimmed surface.
    bool isFullIsoparam() const;
    /// The same, and it runs clockwise round the parameters, with u to the right and v up.
    bool isClockwiseBoundary() const;
    bool isReversed() const { return m_reversed; }
    /// It was joined to its neighbour in a chain.
    bool isChained() const { return m_chained; }
    /// How many trim stages the surface had when the contact was taken, and whether it still has them.
    int trimStage() const { return m_trimStage; }
    bool hasStage() const;

    /// The same place on the same node, whichever way it runs.
    bool sameRecord(const MoContact* other) const;
    bool operator==(const MoContact& other) const;

    // ---- Along its curve, in the world. Parameters are those of the curve on the surface, or of the line or curve in space.
    // Nothing where there is no curve. See contact_geometry.cpp.

    struct Range {
        double from, to;
    };
    std::optional<Range> domain() const;
    struct Derivatives {
        qxLinear::Point point;
        qxLinear::Vector first, second;
    };
    std::optional<Derivatives> evaluateDerivatives(double t) const;
    enum End { Start, Last };
    struct EndPoint {
        qxLinear::Point point;
        qxLinear::Vector tangent;    ///< of length 1, along the parameter
        qxLinear::Vector curvature;  ///< towards the centre of curvature
    };
    std::optional<EndPoint> evaluateEnd(End end) const;
    std::optional<qxLinear::Point> middlePoint() const;
    /// The surface's.
    std::optional<qxLinear::Normal> evaluateNormal(double t) const;
    /// The parameter that lies as far along the domain as the one at this share of it lies along the curve's length.
    std::optional<double> arcLengthParameter(double share, double tolerance) const;
    bool isNear(const qxLinear::Point& point, double tolerance) const;

    /// What else has to agree where two contacts meet.
    struct Continuity {
        bool tangents = false, normals = false;
    };
    struct Joint {
        End of;        ///< the end of the other contact
        double ratio;  ///< how much faster than this one it runs there
    };
    /// Whether an end meets one of another contact, or any of its ends.
    std::optional<Joint> joinsAt(End end, const MoContact& other, End otherEnd, Continuity wanted) const;
    std::optional<Joint> connects(End end, const MoContact& other, Continuity wanted) const;

    // ---- Changes

    /// Another node takes the place of the contact's, also as a group on the way to it.
    void replaceNode(const Dag_node* node, Dag_node* replacement);
    /// The surface's parameters had another range before (from u and v, to u and v): a line of constant u or v keeps its share.
    /// Where they fell, they have been turned round since. False when nothing changes.
    bool followRange(const std::array<double, 4>& before);
    /// The surface's u and v have changed places.
    void followExchange();
    /// Lets go of what was drawn from the node. False when the contact isn't there.
    bool releaseCurvesOf(const Dag_node* node);
    void reverse();
    /// Cuts the curves to a part of their parameters.
    void setLimits(double min, double max);
    /// Stretches the parameters, from their start on. Factors next to 1 change nothing.
    void scaleParameter(double factor);
    void resetScale();
    /// From a trim edge to the curve on surface, or the line of constant u or v, that it runs along. Surfaces get such curves
    /// when they have none yet. False, and no change, when there is nothing of the kind.
    bool leaveTrimEdge();
    void setJoined(bool chained) { m_chained = chained; }
    /// Whether its curve is the part that lies in the surface as it was trimmed when the contact was taken; at first, it is.
    void setUpdate(bool update) { m_update = update; }

    /// Reports what it is and where it runs.
    void dump() const;

 private:
    void setLine(MO_CmdContact::Type atUOrV, double value, const std::array<double, 2>& part);
    const zq_surface* ownSurface() const;  ///< the one that it lies on, as that is kept
    bool coversLine() const;               ///< of constant u or v, from side to side
    struct Drawn;
    const Drawn* draw(bool inWorld, std::shared_ptr<const zq_surface> surface = nullptr) const;
    template <class Change>
    void changeDrawn(Change change);

    DagNodeInstance m_node;
    std::shared_ptr<const zq_surface> m_loose;  ///< instead of a node's
    MO_CmdContact m_contact;
    bool m_reversed = false;
    bool m_chained = false;
    bool m_limited = false;
    bool m_update = true;
    double m_limits[2] = {0, 0};
    double m_scale = 1;
    int m_trimStage = 0;
    mutable std::shared_ptr<const Drawn> m_drawn;
};

/// The four sides of a surface that no node shows: at the highest v, the highest u, the lowest v and the lowest u.
std::array<MoContact, 4> MO_contacts_around(const std::shared_ptr<const zq_surface>& surface);
