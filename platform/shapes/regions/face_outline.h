// The way round faces that hang together, along their free edges.
#pragma once
#include <vector>

#include "base/linear/points.h"
#include "nurbs/build.h"
#include "nurbs/faces/trim_curve.h"

/// The longest one, where there are holes too. Places on it are told by how far they are from its start. Seen from the side that
/// the first face shows, the faces lie to the left. Reads the faces, which have to stay as they are.
class FaceOutline {
 public:
    /// A ring of faces whose common edges are twins. Poles are no edges. `beside`: the way next to this point, in place of the longest one.
    explicit FaceOutline(const zq_face* faces, const qxLinear::Point* beside = nullptr);

    /// False without a way that closes.
    explicit operator bool() const { return !m_samples.empty(); }
    double length() const { return m_length; }
    double gap() const { return m_gap; }  ///< the widest between two edges
    bool isWindow() const;                ///< round holes in the middle of faces: nothing else is open

    /// Exactly on the edges. Beyond the end it goes round again.
    qxLinear::Point pointAt(double at) const;
    double nearest(const qxLinear::Point& point) const;

    /// Where the outline turns at once: ends of edges, and corners in them.
    struct Corner {
        double at;
        double
            turn;  ///< in radians; negative where the faces clearly fill more than half of the surroundings
        double fold;  ///< between the faces that meet there, which a line ends at then
    };
    const std::vector<Corner>& corners() const { return m_corners; }

    /// In their order, with a place that is on no other one.
    struct Edge {
        const zq_tedge* edge;
        double middle;
    };
    const std::vector<Edge>& edges() const { return m_edges; }

 private:
    struct Part {
        nurbs::TrimCurve curve;
        const zq_face* face;
        const zq_tedge* edge;
        bool isBackwards;
        bool isInside;  ///< of its face's outer boundary
    };
    struct Sample {
        double at, t;
        int part;
        qxLinear::Point point;
    };

    void follow(std::vector<Part> parts);
    qxLinear::Point on(const Part& part, double t) const;
    double lengthAt(int part, double t) const;
    /// Forward along the outline, just before the place or behind it.
    qxLinear::Vector directionAt(const Part& part, double t, bool before, double* uv) const;

    std::vector<ZqOwned<zq_boundary>> m_borders;  ///< of faces that have none of their own
    std::vector<Part> m_parts;
    std::vector<Sample> m_samples;
    std::vector<Corner> m_corners;
    std::vector<Edge> m_edges;
    double m_length = 0, m_gap = 0;
};
