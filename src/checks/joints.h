// What hangs together, and how well.
#pragma once
#include <array>
#include <unordered_map>
#include <vector>

#include "checks/findings.h"
#include "display/measures/joint_limits.h"

class McheckJoints {
 public:
    /// Finds what hangs together, and numbers it in the shapes.
    McheckJoints(std::vector<McheckShape>& shapes, const McheckSettings& settings);

    int topologies() const { return m_topologies; }
    /// Faces that show another side than most of those that they hang together with.
    McheckColumn turned(bool asSeen) const;
    /// One for G0, G1 and G2 each. What gapes isn't asked for more. Shown in the scene where locators are kept.
    std::array<McheckColumn, 3> discontinuities() const;

 private:
    struct Joint {
        size_t shapes[2];
        // Of faces
        const McheckEdge* edges[2] = {};
        bool runsAgainst = false;
        bool isSlit = false;      ///< the edges meet in places only
        double from = 0, to = 0;  ///< the part of the first edge
        bool holds(const qxLinear::Point& place) const;
    };
    /// How much of an edge runs along others, as a share.
    using Joined = std::unordered_map<const McheckEdge*, double>;
    Joined joinFaces();
    void joinSeams();
    void joinSlits(Joined joined);
    void joinCurves();
    void number();
    bool isDoubled(const Joint& joint) const;
    std::vector<int> sides(bool asSeen) const;
    DISP_JointLimits limits() const;
    class Faults;
    struct Measured;
    std::vector<Measured> measureFaces(const Faults& by) const;
    void checkCurves(Faults& found) const;

    std::vector<McheckShape>& m_shapes;
    const McheckSettings& m_settings;
    double m_reach;  ///< what is farther apart isn't meant to meet
    std::vector<Joint> m_joints;
    std::vector<Joint> m_others;  ///< measured as well: a third face at a joint, and where a surface closes
    int m_topologies = 0;
};
