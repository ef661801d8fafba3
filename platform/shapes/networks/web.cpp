#include "shapes/networks/web.h"

#include <Eigen/Dense>
#include <algorithm>
#include <numeric>

#include "base/os/tasks.h"
#include "nurbs/numbers/basis.h"
#include "nurbs/numbers/span_search.h"
#include "nurbs/surfaces/surface_knots.h"
#include "shapes/networks/folds.h"

using nurbs::Polygon;

namespace curvenet {
namespace {

Matrix pointsOf(const Polygon& polygon) {
    return Eigen::Map<const Matrix>(polygon.cvs.data(), polygon.cvCount(), polygon.size);
}

/// What points have to be for a spline to have values at as many places as there are: a row for each point. Two lie at each end, as what follows
/// has to go on smoothly there.
Eigen::MatrixXd pointsByPlaces(const Polygon& polygon, std::vector<double>& places) {
    constexpr double kBeside = 1e-4;
    const int count = polygon.cvCount(), degree = polygon.degree;
    Eigen::MatrixXd basis = Eigen::MatrixXd::Zero(count, count);
    for (int i = 0; i < count; ++i) {
        const auto first = polygon.knots.begin() + i;
        double at = std::accumulate(first, first + degree, 0.) / degree;
        if (i == 1) at = std::lerp(polygon.start(), at, kBeside);
        if (i == count - 2) at = std::lerp(polygon.end(), at, kBeside);
        places.push_back(at);
        const int span = nurbs::findSpan(polygon.knots.data(), degree, polygon.spans, at);
        double values[nurbs::kMaxDegree + 1];
        nurbs::basisValues(polygon.knots.data(), degree, span, at, values);
        for (int k = 0; k <= degree; ++k) basis(i, span + k) = values[k];
    }
    return basis.inverse();
}

/// Along the ribs, out of the surface, and across both.
Eigen::Matrix3d frameAt(const Polygon& ribs, double at) {
    constexpr double kStep = 1e-6;
    const double step = kStep * (ribs.end() - ribs.start());
    Eigen::Matrix3Xd before(3, ribs.size / 3), behind = before;
    nurbs::evaluatePolygon(ribs, std::max(ribs.start(), at - step), before.data());
    nurbs::evaluatePolygon(ribs, std::min(ribs.end(), at + step), behind.data());
    const Eigen::Vector3d along = (behind - before).leftCols(before.cols() - 1).rowwise().sum().normalized(),
                          normal = before.rightCols<1>(),
                          up = (normal - along.dot(normal) * along).normalized();
    return (Eigen::Matrix3d() << along, up, along.cross(up)).finished();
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

std::vector<Eigen::MatrixXd> Web::offAs(const MovedTo& moved) const {
    Eigen::MatrixXd crossings = m_crossings;
    const auto move = [&](auto&& places) {
        for (Eigen::Index line = 0; 3 * line < places.size(); ++line)
            places.template segment<3>(3 * line) = moved(line, places.template segment<3>(3 * line));
    };
    for (Eigen::Index rib = 0; rib < crossings.cols(); ++rib) move(crossings.col(rib));
    std::vector<Eigen::MatrixXd> off;
    for (size_t i = 0; i < m_lines.parts.size(); ++i) {
        const Polygon& part = m_lines.parts[i];
        std::vector<double> places;
        const Eigen::MatrixXd byPlaces = pointsByPlaces(part, places);
        Matrix its(part.cvCount(), part.size);
        for (Eigen::Index k = 0; k < its.rows(); ++k) {
            nurbs::evaluatePolygon(part, places[k], its.row(k).data());
            Eigen::VectorXd at = its.row(k);
            move(at);
            its.row(k) = at;
        }
        off.emplace_back(byPlaces * its - m_lines.shares[i] * crossings.transpose());
    }
    return off;
}

bool Web::isTold(const Graph& graph, const Grid& grid, const Strands& ribs, const Lead& lead, double size,
                 double gap) const {
    return (ribs.areFacing() && lead.agrees(std::vector<double>(m_crossings.rows() / 3, gap))) ||
           bendAlike(graph, grid, lead, size);
}

bool Web::bendAlike(const Graph& graph, const Grid& grid, const Lead& lead, double size) const {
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
    std::vector<Added> added;
    for (size_t row = 0; row < m_ribs.parts.size(); ++row) added.push_back(addedTo(row, lead.turnsWithRibs));
    std::vector<Woven> made(columns * m_ribs.parts.size());
    qxUtil::parallelFor(made.size(), 1, [&](size_t k) {
        made[k] = surfaceBetween(lead, k % columns, k / columns, added[k / columns]);
    });
    if (std::ranges::any_of(made, [](const Woven& its) { return !its; })) made.clear();
    return made;
}

Web::Added Web::addedTo(size_t row, bool turnsWithRibs) const {
    const Polygon& ribs = m_ribs.parts[row];
    const Matrix& shares = m_ribs.shares[row];
    Added added(shares.rows(), std::vector<Eigen::Matrix3d>(shares.cols(), Eigen::Matrix3d::Zero()));
    if (!turnsWithRibs) {
        for (Eigen::Index b = 0; b < shares.rows(); ++b)
            for (Eigen::Index line = 0; line < shares.cols(); ++line)
                added[b][line].diagonal().setConstant(shares(b, line));
        return added;
    }
    std::vector<double> places;
    const Eigen::MatrixXd byPlaces = pointsByPlaces(ribs, places);
    Matrix sharesAt = byPlaces.inverse() * shares;
    // Halfway between two mitres the section stands as it is seen. What each adds goes over evenly where they differ, and else fades out.
    if (shares.cols() == 2)
        for (Eigen::Index k = 0; k < shares.rows(); ++k) {
            const double x = (places[k] - ribs.start()) / (ribs.end() - ribs.start());
            sharesAt.row(k) << (1 - x) * (1 - 2 * x), x * (2 * x - 1);
        }
    for (Eigen::Index line = 0; line < shares.cols(); ++line) {
        const size_t own = std::min<size_t>(line, m_ribs.parts.size() - 1);
        const Polygon& beside = m_ribs.parts[own];
        const Eigen::Matrix3d back =
            frameAt(beside, own == static_cast<size_t>(line) ? beside.start() : beside.end()).transpose();
        for (Eigen::Index k = 0; k < shares.rows(); ++k) {
            const Eigen::Matrix3d its = sharesAt(k, line) * frameAt(ribs, places[k]) * back;
            for (Eigen::Index b = 0; b < shares.rows(); ++b) added[b][line] += byPlaces(b, k) * its;
        }
    }
    return added;
}

/// From a crossing's column and row to the next ones. Null where it would fold.
Web::Woven Web::surfaceBetween(const Lead& lead, size_t column, size_t row, const Added& added) const {
    const Polygon &u = m_lines.parts[column], &v = m_ribs.parts[row];
    const Matrix& ofRibs = m_lines.shares[column];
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
            for (size_t line = 0; line < added[b].size(); ++line)
                place +=
                    added[b][line] * alone.row(a).segment<3>(3 * static_cast<Eigen::Index>(line)).transpose();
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
