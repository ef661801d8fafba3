#include "shapes/networks/carried_sections.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "shapes/networks/web.h"

using qxLinear::Vector;

namespace curvenet {

CarriedSections::CarriedSections(const Eigen::MatrixXd& crossings, StandsBy by, double size)
    : m_by(by), m_size(size), m_ofNormals(size / crossings.col(crossings.cols() - 1).head<3>().norm()) {
    for (Eigen::Index line = 0; line < crossings.rows(); line += 3) {
        const Eigen::MatrixXd its = waysOf(crossings.middleRows<3>(line));
        if (line == 0) m_ways.resize(crossings.rows(), its.cols());
        m_ways.middleRows<3>(line) = its;
    }
    constexpr double kAgree = 0.02;  // what lines hardly tell stays as ribs have it
    Eigen::JacobiSVD<Eigen::MatrixXd> solver(m_ways, Eigen::ComputeThinU | Eigen::ComputeThinV);
    solver.setThreshold(kAgree);
    m_byOff = solver.solve(Eigen::MatrixXd::Identity(m_ways.rows(), m_ways.rows())).transpose();
}

Eigen::MatrixXd CarriedSections::lead(Eigen::MatrixXd& off) const {
    Eigen::MatrixXd led = off * m_byOff;
    off -= led * m_ways.transpose();
    return led;
}

Eigen::MatrixXd CarriedSections::waysOf(const Eigen::Matrix3Xd& places) const {
    const Eigen::Index across = places.cols() - 2;
    Eigen::MatrixXd ways(3, across + (m_by == StandsBy::Normals ? 1 : m_by == StandsBy::Space ? 3 : 0));
    ways.leftCols(across) = places.middleCols(1, across).colwise() - places.col(0);
    if (m_by == StandsBy::Normals) ways.col(across) = m_ofNormals * places.col(across + 1);
    if (m_by == StandsBy::Space) ways.rightCols<3>() = m_size * Eigen::Matrix3d::Identity();
    return ways;
}

namespace {

/// Places of all lines that lie beside each other.
struct Pairs {
    std::vector<std::vector<double>> ways;  ///< of each line
    double apart = 0;                       ///< by so much they leave their section at most
};

/// By how much places of all lines leave the section that these have in common.
Eigen::MatrixXd apartAt(const std::vector<Strand>& lines, const CarriedSections& sections,
                        const Eigen::VectorXd& ways) {
    Eigen::MatrixXd off(1, 3 * ways.size());
    for (Eigen::Index i = 0; i < ways.size(); ++i) {
        Eigen::RowVector3d place, start;
        lines[i].placeAt(ways[i], place.data()), lines[i].placeAt(0, start.data());
        off.middleCols<3>(3 * i) = place - start;
    }
    sections.lead(off);
    return off;
}

/// Sections that lean are longer on one side than on the other. So each place goes along its line to where the section has it.
Pairs pairLines(const std::vector<Strand>& lines, const CarriedSections& sections) {
    constexpr int kPlaces = 24, kRounds = 8;
    constexpr double kLeast = 0.2;  // of an even step
    const auto count = static_cast<Eigen::Index>(lines.size());
    Pairs pairs;
    pairs.ways.assign(lines.size(), {0});
    for (size_t piece = 0; piece + 1 < lines[0].ways.size(); ++piece) {
        Eigen::MatrixXd at(count, kPlaces + 1);
        for (Eigen::Index i = 0; i < count; ++i)
            for (int k = 0; k <= kPlaces; ++k)
                at(i, k) = std::lerp(lines[i].ways[piece], lines[i].ways[piece + 1], double(k) / kPlaces);
        for (int round = 0; round < kRounds; ++round)
            for (int k = 1; k < kPlaces; ++k) {
                const Eigen::MatrixXd apart = apartAt(lines, sections, at.col(k));
                for (Eigen::Index i = 0; i < count; ++i) {
                    const Vector way = lines[i].directionOn(at(i, k)), off(apart.data() + 3 * i);
                    const double before = at(i, k - 1), step = (at(i, kPlaces) - before) / (kPlaces + 1 - k);
                    at(i, k) = std::clamp(at(i, k) - dot(off, way), before + kLeast * step,
                                          at(i, kPlaces) - kLeast * step);
                }
            }
        for (int k = 1; k <= kPlaces; ++k) {
            pairs.apart = std::max(pairs.apart, longestOf(apartAt(lines, sections, at.col(k))));
            for (Eigen::Index i = 0; i < count; ++i) pairs.ways[i].push_back(at(i, k));
        }
    }
    return pairs;
}

/// As on a panel, however that is bent. Elsewhere the surface leans otherwise from place to place, and sections don't stand on it.
bool areEvenlyApart(const Strands& ribs) {
    constexpr double kEven = 1.5;
    const auto last = static_cast<Eigen::Index>(ribs.all().size()) - 1;
    double least = HUGE_VAL, most = 0;
    for (size_t row = 0; row + 1 < ribs.crossings().size(); ++row) {
        const nurbs::Polygon part = ribs.between(row);
        for (int k = 0; k + 1 < part.cvCount(); ++k) {
            const Eigen::Map<const Eigen::Matrix3Xd> here(part.cv(k), 3, last + 1),
                next(part.cv(k + 1), 3, last + 1);
            const Eigen::Vector3d way = (next - here).rowwise().sum().normalized();
            const double width = (here.col(last) - here.col(0)).cross(way).norm();
            least = std::min(least, width), most = std::max(most, width);
        }
    }
    return most <= kEven * least;
}

/// What is wider may bend along its lines, too.
bool areSlender(const Strands& lines, const Strands& ribs) {
    constexpr double kSlender = 4;
    return std::ranges::all_of(
        lines.all(), [&](const Strand& line) { return kSlender * line.ways.back() < ribs.shortest(); });
}

/// All in parallel planes.
bool areLevel(const Strands& ribs) {
    constexpr double kLevel = 1e-5;
    Eigen::Matrix3d spread = Eigen::Matrix3d::Zero();
    for (const Strand& rib : ribs.all()) spread += rib.spread();
    const Eigen::Vector3d wide = Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d>(spread).eigenvalues();
    return wide[0] <= kLevel * wide[1];
}

struct Stand {
    CarriedSections sections;
    Pairs pairs;
};
/// The plainest way on which lines agree, unless they do so much better on another one. Nothing without any.
std::optional<Stand> standOf(const Strands& lines, const Strands& ribs, double size) {
    const bool isAlone = lines.all().size() == 1;
    std::vector<StandsBy> ways{StandsBy::Ribs};
    if (areEvenlyApart(ribs)) ways.push_back(StandsBy::Normals);
    if (!isAlone) ways.insert(areLevel(ribs) ? ways.begin() + 1 : ways.end(), StandsBy::Space);
    const Matrix crossings = crossingsOf(ribs, lines.all().size());
    std::optional<Stand> best;
    for (const StandsBy by : ways) {
        constexpr double kAgree = 0.006, kSame = 1e-4, kBetter = 0.3;
        const CarriedSections sections(crossings, by, size);
        Pairs pairs = pairLines(lines.all(), sections);
        const bool isSure = isAlone && by == StandsBy::Normals;  // there is nobody to contradict
        if (!isSure && pairs.apart > kAgree * size) continue;
        if (!best || pairs.apart + kSame * size < kBetter * best->pairs.apart)
            best.emplace(sections, std::move(pairs));
    }
    return best;
}

}  // namespace

bool carrySections(Graph& graph, const Grid& grid, double gap) {
    if (grid.isClosed[0]) return false;
    Strands lines(graph, grid, false), ribs(graph, grid, true);
    if (!lines.isUsable() || !ribs.isUsable() || lines.hasTip() || ribs.hasTip()) return false;
    const double size = std::min(lines.shortest(), ribs.shortest()), tolerance = exactGap(gap, size) / 10;
    // A single section, or those of a piece between mitres, tell enough of a moulding only.
    const bool isMoulding = lines.all().size() == 1 || !grid.isClosed[1];
    if (isMoulding && !areSlender(lines, ribs)) return false;
    if (!ribs.fitWithNormals(tolerance)) return false;
    if (isMoulding && !areEvenlyApart(ribs)) return false;
    const std::optional<Stand> stand = standOf(lines, ribs, size);
    if (!stand || !lines.fitOver(stand->pairs.ways, tolerance)) return false;
    const Web web(graph, grid, lines, ribs);
    const Lead lead = Lead::by(stand->sections, web.off());
    return web.giveTo(graph, grid, lead, !ribs.pairArcs() && !web.isTold(graph, grid, lead, size));
}

}  // namespace curvenet
