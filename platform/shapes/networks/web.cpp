#include "shapes/networks/web.h"

#include <algorithm>

#include "base/os/tasks.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/networks/folds.h"

using nurbs::Polygon;

namespace curvenet {
namespace {

Matrix pointsOf(const Polygon& polygon) {
    return Eigen::Map<const Matrix>(polygon.cvs.data(), polygon.cvCount(), polygon.size);
}

void takeWoven(Graph& graph, const Cell& cell, std::shared_ptr<const zq_surface> woven) {
    Face& face = graph.faces[cell.face];
    face.sides = {cell.sides[Down], cell.sides[Right], cell.sides[Up].turned(), cell.sides[Left].turned()};
    std::vector<double> turns;
    for (int i = 0; i < 4; ++i)
        turns.push_back(face.turns[(cell.isTurned ? cell.first + 3 - i : cell.first + i) % 4]);
    face.turns = std::move(turns);
    face.paired.clear();  // its strands tell what lies beside each other
    face.woven = std::move(woven);
    face.isFloor = false;  // it runs on into the rest of the grid
}

}  // namespace

Matrix crossingsOf(const Strands& ribs, size_t lineCount) {
    const size_t rows = ribs.crossings().size() - 1;
    Matrix crossings;
    for (size_t line = 0; line < lineCount; ++line) {
        const Polygon part = ribs.between(std::min(line, rows - 1));
        const double* const places = part.cv(line < rows ? 0 : part.cvCount() - 1);
        const Eigen::Map<const Eigen::Matrix3Xd> its(places, 3, part.size / 3);
        if (line == 0) crossings.resize(static_cast<Eigen::Index>(3 * lineCount), its.cols());
        crossings.middleRows<3>(static_cast<Eigen::Index>(3 * line)) = its;
    }
    return crossings;
}

double longestOf(const Eigen::MatrixXd& vectors) {
    double longest = 0;
    for (Eigen::Index i = 0; i < vectors.cols(); i += 3)
        longest = std::max(longest, vectors.middleCols<3>(i).rowwise().norm().maxCoeff());
    return longest;
}

bool Lead::agrees(const std::vector<double>& most) const {
    return std::ranges::all_of(alone, [&](const Eigen::MatrixXd& its) {
        for (size_t line = 0; line < most.size(); ++line)
            if (longestOf(its.middleCols<3>(3 * static_cast<Eigen::Index>(line))) > most[line]) return false;
        return true;
    });
}

Web::Threads::Threads(const Strands& strands, const Shares& ofOthers) {
    for (size_t k = 0; k + 1 < strands.crossings().size(); ++k) {
        parts.push_back(strands.between(k));
        shares.push_back(pointsOf(ofOthers.between(static_cast<int>(k), parts.back())));
    }
}

Web::Web(const Graph& graph, const Grid& grid, const Strands& lines, const Strands& ribs)
    : m_lines(lines, Shares(lines, grid.isInMirror(graph, Left), grid.isInMirror(graph, Right))),
      m_ribs(ribs, Shares(ribs, grid.isInMirror(graph, Down), grid.isInMirror(graph, Up))),
      m_crossings(
          crossingsOf(ribs, lines.all().size()).leftCols(static_cast<Eigen::Index>(ribs.all().size()))) {
    for (size_t i = 0; i < m_lines.parts.size(); ++i)
        m_off.emplace_back(pointsOf(m_lines.parts[i]) - m_lines.shares[i] * m_crossings.transpose());
}

bool Web::isTold(const Graph& graph, const Grid& grid, const Lead& lead, double size) const {
    const double little = 0.003 * size;
    const auto endsAt = [&](const Side& side) {
        return std::ranges::all_of(side.parts,
                                   [&](const Part& its) { return graph.edges[its.edge].isRim(); });
    };
    return m_crossings.cols() == 2 &&
           std::ranges::all_of(grid.rows,
                               [&](const std::vector<Cell>& row) {
                                   return endsAt(row.front().sides[Left]) && endsAt(row.back().sides[Right]);
                               }) &&
           std::ranges::any_of(m_off, [=](const Eigen::MatrixXd& its) { return longestOf(its) > little; }) &&
           lead.agrees(std::vector<double>(m_crossings.rows() / 3, little));
}

std::vector<Web::Woven> Web::surfacesBetween(const Lead& lead) const {
    const size_t columns = m_lines.parts.size();
    std::vector<Woven> made(columns * m_ribs.parts.size());
    qxUtil::parallelFor(made.size(), 1,
                        [&](size_t k) { made[k] = surfaceBetween(lead, k % columns, k / columns); });
    if (std::ranges::any_of(made, [](const Woven& its) { return !its; })) made.clear();
    return made;
}

/// From a crossing's column and row to the next ones. Null where it would fold.
Web::Woven Web::surfaceBetween(const Lead& lead, size_t column, size_t row) const {
    const Polygon &u = m_lines.parts[column], &v = m_ribs.parts[row];
    const Matrix &ofRibs = m_lines.shares[column], &ofLines = m_ribs.shares[row];
    const Eigen::MatrixXd &asOne = lead.asOne[column], &alone = lead.alone[column];
    ZqOwned<zq_surface> surface(
        zq_bld_srf(3, u.degree, v.degree, u.spans, v.spans, 0, ZQ_FORM_OPEN, ZQ_FORM_OPEN));
    surface->u.knots = u.knots, surface->v.knots = v.knots;
    for (int b = 0; b < v.cvCount(); ++b) {
        const Eigen::Map<const Eigen::Matrix3Xd> places(v.cv(b), 3, v.size / 3);
        const Eigen::MatrixXd moves = lead.waysOf(places);
        for (int a = 0; a < u.cvCount(); ++a) {
            Eigen::Vector3d place =
                places.leftCols(ofRibs.cols()) * ofRibs.row(a).transpose() + moves * asOne.row(a).transpose();
            for (Eigen::Index line = 0; line < ofLines.cols(); ++line)
                place += ofLines(b, line) * alone.row(a).segment<3>(3 * line).transpose();
            std::copy_n(place.data(), 3, surface->cv(a, b));
        }
    }
    zq_srf_chv_lnu(surface.get(), 0, 1), zq_srf_chv_lnv(surface.get(), 0, 1);
    constexpr double kBeside = 0.01;
    return foldsBack(*surface, kBeside, true) ? nullptr : Woven(surface.release(), ZqDelete());
}

void giveWoven(Graph& graph, const Grid& grid, std::vector<Web::Woven> surfaces, bool isMixed) {
    auto its = surfaces.begin();
    for (const std::vector<Cell>& row : grid.rows)
        for (const Cell& cell : row) {
            takeWoven(graph, cell, std::move(*its++));
            graph.faces[cell.face].isMixed = isMixed;
        }
}

}  // namespace curvenet
