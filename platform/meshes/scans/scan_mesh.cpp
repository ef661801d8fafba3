/*
 * Turns the points of a scan into a triangle mesh. The cell size is given or estimated: up to 400
 * places are examined by fitting a curved sheet to the points around each, and the wide gaps and
 * the usual noise decide. The points are then added up in cells, the cells get normals, and a Skin
 * made from them is built, relaxed and trimmed. That order matters, since each step reads what the
 * earlier ones left in the cells or the skin. Being cancelled or finding no surface ends in an
 * empty mesh.
 */
#include "meshes/scans/scan_mesh.h"

#include <Eigen/Dense>
#include <cmath>
#include <optional>

#include "base/progress.h"
#include "meshes/scans/scan_tree.h"
#include "meshes/scans/skin.h"

namespace qxGeom {

bool ScanMeshing::isSound() const {
    const auto isWithin = [](double value, double least, double most) {
        return value >= least && value <= most;
    };
    // NaN fails these comparisons too. The upper bound is 3, less than the width of a block,
    // because a block knows only the neighbours right beside it.
    return std::isfinite(cell) && cell >= 0 && isWithin(reach, 1, scans::kSide - 1) &&
           isWithin(hole, 1, scans::kSide - 1) && fewest >= 0;
}

// ---- Settings

namespace {

struct Surroundings {
    double noise;              ///< what a smooth piece of surface leaves over
    std::vector<double> gaps;  ///< from places between the points to the nearest one
};

/// Nothing where the points lie on no surface.
std::optional<Surroundings> examine(const ScanTree& tree, std::span<const Float3> points,
                                    const qxLinear::Point& place) {
    constexpr size_t kFew = 48, kMany = 1536;
    Eigen::MatrixX3d offsets;
    Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> axes;
    // Tries 48 points, then 96 and so on up to 1536, until they form a sheet: noise looks thick up
    // close and flat over a wider area.
    for (size_t count = kFew;; count *= 2) {
        const std::vector<int32_t> near = tree.nearest(place, count);
        // The fit below has 6 unknowns, and the noise is divided by the number of points beyond
        // these.
        if (near.size() < 12) return std::nullopt;
        offsets.resize(Eigen::Index(near.size()), 3);
        for (size_t i = 0; i < near.size(); ++i)
            for (int k = 0; k < 3; ++k) offsets(Eigen::Index(i), k) = points[near[i]][k] - place[k];
        const Eigen::RowVector3d middle = offsets.colwise().mean();
        offsets.rowwise() -= middle;
        axes.compute(offsets.transpose() * offsets / double(near.size()));
        const Eigen::Vector3d& spread = axes.eigenvalues();
        const bool isRow = spread[1]<0.05 * spread[2], isThick = spread[0]> 0.05 * spread[1];
        if (!isRow && !isThick) break;
        if (count >= kMany || near.size() < count) return std::nullopt;
    }

    const Eigen::MatrixX3d local =
        offsets * axes.eigenvectors();  // height, then two directions along the surface
    const Eigen::ArrayXd u = local.col(2).array(), v = local.col(1).array();
    Eigen::MatrixXd terms(local.rows(), 6);
    // Curvature goes into the squared terms, so it doesn't count as noise.
    terms << Eigen::VectorXd::Ones(local.rows()), u, v, u * u, u * v, v * v;
    const Eigen::VectorXd height = local.col(0);
    const Eigen::VectorXd left = height - terms * terms.colPivHouseholderQr().solve(height);
    Surroundings found{std::sqrt(left.squaredNorm() / double(local.rows() - 6)), {}};

    // Places on a grid well within the points
    const double radius = 0.6 * std::sqrt((u * u + v * v).maxCoeff());
    constexpr int kSteps = 4;
    for (int i = -kSteps; i <= kSteps; ++i)
        for (int j = -kSteps; j <= kSteps; ++j) {
            if (i * i + j * j > kSteps * kSteps) continue;
            // Stays within about 0.65 of the distance to the outermost point, so the border of the
            // patch isn't taken for a gap.
            const double atU = radius * (i + 0.31) / kSteps, atV = radius * (j + 0.17) / kSteps;
            found.gaps.push_back(std::sqrt(((u - atU).square() + (v - atV).square()).minCoeff()));
        }
    return found;
}

// Reorders the values, of which there must be at least one. A share of 0.5 among 401 values picks
// number 200 in ascending order, counted from 0.
double valueAt(std::vector<double>& values, double share) {
    const auto at = values.begin() + std::ptrdiff_t(share * double(values.size() - 1));
    std::nth_element(values.begin(), at, values.end());
    return *at;
}

}  // namespace

ScanMeshing estimateScanMeshing(const ScanTree& tree) {
    constexpr size_t kPlaces = 400;
    ScanMeshing settings;
    const std::vector<Float3>& points = tree.points();
    if (points.empty()) return settings;
    std::vector<std::optional<Surroundings>> found(std::min(kPlaces, points.size()));
    qxUtil::parallelFor(found.size(), 4, [&](size_t i) {
        // Neighbours lie side by side in the tree's array, so even steps spread the places over
        // the scan: with 1000 points, every second one up to 798.
        const Float3& at = points[i * (points.size() / found.size())];
        found[i] = examine(tree, points, qxLinear::Point(at.data()));
    });
    std::vector<double> noise, gaps;
    for (const auto& each : found) {
        if (!each) continue;
        noise.push_back(each->noise);
        gaps.insert(gaps.end(), each->gaps.begin(), each->gaps.end());
    }
    if (noise.empty()) return settings;
    // A cell has to span nearly all gaps and also rise above the noise: gaps of 0.4 and a noise of
    // 0.5 give max(1, 1.5) = 1.5.
    settings.cell = std::max(2.5 * valueAt(gaps, 0.95), 3 * valueAt(noise, 0.5));
    return settings;
}

// ---- The mesh

CompactMesh meshOfScan(const ScanTree& tree, const ScanMeshing& settings, qxUtil::Progress* progress) {
    constexpr size_t kFewestTriangles = 30;
    if (!settings.isSound()) return {};
    const double size = settings.cell > 0 ? settings.cell : estimateScanMeshing(tree).cell;
    // Written this way round, it stops NaN as well as the 0 of an estimate that found no surface.
    if (!(size > 0)) return {};
    const auto isCancelled = [&](double done) {
        if (progress) progress->set(done);
        return progress && progress->cancelled();
    };

    scans::Cells cells(tree.points(), size);
    if (cells.cells.empty() || isCancelled(0.2)) return {};
    scans::findNormals(cells, settings.fewest);
    if (isCancelled(0.5)) return {};
    scans::Skin skin(cells, float(settings.reach), float(settings.hole));
    skin.takeOutStrays();
    if (isCancelled(0.6)) return {};
    skin.build();
    if (isCancelled(0.85)) return {};
    skin.relax(3);
    skin.trim(kFewestTriangles);
    if (isCancelled(1)) return {};
    return std::move(skin.mesh);
}

}  // namespace qxGeom
