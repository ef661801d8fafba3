// Surfaces between curves that cross in a grid. Both directions make them: what is mixed from ribs moves as lines lead it.
#pragma once
#include <Eigen/Core>
#include <functional>
#include <vector>

#include "shapes/networks/strands.h"

namespace curvenet {

using Matrix = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

/// Three numbers for each line, a column for each rib, and one for their normals if these were asked for.
Matrix crossingsOf(const Strands& ribs, size_t lineCount);
/// The longest of vectors that stand side by side, three numbers each: the same, however the drawing is turned.
double longestOf(const Eigen::MatrixXd& vectors);

/// How lines lead what is mixed from ribs: in these ways, by so much, and what each of them adds.
struct Lead {
    std::function<Eigen::MatrixXd(const Eigen::Matrix3Xd& places)> waysOf;
    std::vector<Eigen::MatrixXd> asOne, alone;
    bool turnsWithRibs = false;  ///< what lines add alone, which else keeps its way in space

    /// `off`: by so much lines leave what is mixed.
    template <class Sections>
    static Lead by(const Sections& sections, std::vector<Eigen::MatrixXd> off) {
        Lead lead{[=](const Eigen::Matrix3Xd& places) { return Eigen::MatrixXd(sections.waysOf(places)); },
                  {},
                  std::move(off)};
        for (Eigen::MatrixXd& its : lead.alone) lead.asOne.push_back(sections.lead(its));
        return lead;
    }
    /// Whether no line adds more than that.
    bool agrees(const std::vector<double>& most) const;
};

class Web {
 public:
    /// Both are fitted.
    Web(const Graph& graph, const Grid& grid, const Strands& lines, const Strands& ribs);

    const Matrix& crossings() const { return m_crossings; }
    const std::vector<nurbs::Polygon>& ribs() const { return m_ribs.parts; }
    /// By so much lines leave what is mixed from ribs.
    const std::vector<Eigen::MatrixXd>& off() const { return m_off; }
    /// The same with every place of a line, and what is mixed from ribs there, moved elsewhere.
    using MovedTo = std::function<Eigen::Vector3d(size_t line, const Eigen::Vector3d& place)>;
    std::vector<Eigen::MatrixXd> offAs(const MovedTo& moved) const;
    /// Whether it is known what lies beside each other: rings face each other where all lines lead them alike.
    bool isTold(const Graph& graph, const Grid& grid, const Strands& ribs, const Lead& lead, double size,
                double gap) const;
    using Woven = std::shared_ptr<const zq_surface>;
    /// Of its cells, row by row. None where one would fold.
    std::vector<Woven> surfacesBetween(const Lead& lead) const;

 private:
    /// Lines that bend alike between two ribs tell it as well, unless they go on behind these. Straight ones go any way.
    bool bendAlike(const Graph& graph, const Grid& grid, const Lead& lead, double size) const;
    /// Strands between their crossings, and how much each of those that cross them counts there.
    struct Threads {
        Threads(const Strands& strands, const Shares& ofOthers);
        std::vector<nurbs::Polygon> parts;
        std::vector<Matrix> shares;
    };
    /// What each point of the ribs makes of what each line adds alone: a row for each point.
    using Added = std::vector<std::vector<Eigen::Matrix3d>>;
    Added addedTo(size_t row, bool turnsWithRibs) const;
    Woven surfaceBetween(const Lead& lead, size_t column, size_t row, const Added& added) const;

    Threads m_lines, m_ribs;
    Matrix m_crossings;
    std::vector<Eigen::MatrixXd> m_off;
};

/// `isMixed`: as its faces.
void giveWoven(Graph& graph, const Grid& grid, std::vector<Web::Woven> surfaces, bool isMixed);

}  // namespace curvenet
