// One trimmed face with four sides, as a surface without trims: for tools that ask which edge came to lie where.
#pragma once
#include <vector>

#include "nurbs/build.h"

class TtrimConvert {
 public:
    void setSpans(int u, int v);    ///< to begin with; more come where the tolerance asks for them
    void setDegrees(int u, int v);  ///< 1 to 15, else 3
    void setQuarterTurn(bool quarterTurn) { m_hasQuarterTurn = quarterTurn; }

    /// 0, or 2 for a face whose outline hasn't got exactly four corners. Smooth joints are none, by the user's angle.
    int setFace(zq_face* face);
    /// 0, 1 without a face, or 2 where it has corners that no surface can have.
    int convert();

    /// The sides are numbered along the outline, from the one on which its first edge lies: 0 has v lowest, 1 u highest. After a
    /// quarter turn 0 has u lowest, and 1 v lowest.
    struct EdgeLabel {
        const zq_tedge* edge;
        int side;
    };
    const std::vector<EdgeLabel>& labels() const { return m_labels; }
    ZqOwned<zq_surface> takeResult() { return std::move(m_result); }

 private:
    ZqOwned<zq_face> m_face;  ///< a copy, without the others of its ring
    std::vector<EdgeLabel> m_labels;
    std::vector<double> m_corners;  ///< on its outline
    ZqOwned<zq_surface> m_result;
    int m_spansU = 5, m_spansV = 8, m_degreeU = 3, m_degreeV = 3;
    bool m_hasQuarterTurn = false;
};
