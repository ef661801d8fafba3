// Two surfaces where they meet: along curves on which they cross, and along ridges on which they touch.
#pragma once
#include "nurbs/meeting/locus.h"
#include "nurbs/meeting/surroundings.h"

namespace nurbs {

/// The curves on which two surfaces cross.
class SurfacePair : public Locus {
 public:
    SurfacePair(const zq_surface& first, const zq_surface& second, double tolerance);

    Frame frameAt(const PairPlace& x) const override;
    double join(PairPlace& x, const PairPlace& from, const PairPlace& to, const Vector3* plane = nullptr,
                const Vector3& across = {}) const override;
    PairPlace along(const PairPlace& x, const Vector3& direction) const override;
    double off(const PairPlace& x, const Vector3& place) const override;
    /// The same for a place midway between the surfaces, which can't be nearer than half of their gap.
    double offMiddle(const PairPlace& x, const Vector3& place) const;

    /// How the surfaces part from a place where they are parallel: two directions across each other, and the second
    /// derivative of the gap along them. Nothing parts them faster than the first one.
    struct Parting {
        Vector3 directions[2];
        double rates[2];
    };
    Parting partingAt(const PairPlace& x) const;
    /// Whether one of the surfaces runs to a tip there, as a cone does: a place with many normals, and so with none.
    bool isTip(const PairPlace& x) const;

    /// The foot of a point on one of the surfaces, downhill from (u, v) and a little way beyond its edges, or only beyond
    /// its seams.
    enum class Reach { OverEdges, OverSeams };
    SurfacePoint foot(int i, const Vector3& point, double u, double v, Reach reach = Reach::OverEdges) const;

    /// Whether the surfaces keep within the tolerance of each other between two places, without reaching over their ends.
    bool keepsTogether(const Frame& a, const Frame& b) const;

    const SurfaceView& surface(int i) const { return m_surfaces[i]; }

    Surroundings localAt(int i, const PairPlace& x) const {
        return surroundingsOf(m_surfaces[i], m_domains[i], x[2 * i], x[2 * i + 1]);
    }

 private:
    Parting bendsAt(const PairPlace& x) const;  ///< as the surfaces bend in the place itself
    bool evaluateAt(int i, const PairPlace& x, int order, double* out) const;

    SurfaceView m_surfaces[2];
    Window m_domains[2];
};

/// The curves on which two surfaces come nearest to each other, or press deepest into each other: across them both are
/// parallel. Where surfaces touch, this is well defined to the last digits, and their crossing isn't.
class Ridge : public Locus {
 public:
    explicit Ridge(const SurfacePair& pair);

    Frame frameAt(const PairPlace& x) const override;
    double join(PairPlace& x, const PairPlace& from, const PairPlace& to, const Vector3* plane = nullptr,
                const Vector3& across = {}) const override;
    PairPlace along(const PairPlace& x, const Vector3& direction) const override {
        return m_pair.along(x, direction);
    }
    double off(const PairPlace& x, const Vector3& place) const override { return m_pair.offMiddle(x, place); }
    bool endsWhereItParts() const override { return true; }

    /// Moves a place to where the surfaces are parallel in every direction. Answers the distance left between them.
    double climb(PairPlace& x) const { return climb(x, m_from, m_to); }
    double climb(PairPlace& x, const PairPlace& from, const PairPlace& to) const;

 private:
    /// Joins where the surfaces are parallel along some directions.
    double joinParallel(PairPlace& x, const PairPlace& from, const PairPlace& to, const Vector3* plane,
                        const Vector3& across, const Vector3& along, bool isTop) const;

    const SurfacePair& m_pair;
};

/// An edge of one surface that lies on the other one. They may be one surface beyond it, where neither crossings nor ridges
/// say anything.
class SharedEdge : public Locus {
 public:
    /// Where parameter i has its first or last value.
    SharedEdge(const SurfacePair& pair, int i, bool isLast);

    Frame frameAt(const PairPlace& x) const override;
    double join(PairPlace& x, const PairPlace& from, const PairPlace& to, const Vector3* plane = nullptr,
                const Vector3& across = {}) const override {
        return m_pair.join(x, from, to, plane, across);
    }
    PairPlace along(const PairPlace& x, const Vector3& direction) const override;
    double off(const PairPlace& x, const Vector3& place) const override { return m_pair.offMiddle(x, place); }

 private:
    const SurfacePair& m_pair;
    const int m_fixed;
};

}  // namespace nurbs
