/*
 * Finds up to three mirrors in which a network of curves is its own image within a tolerance,
 * makes it exactly even, and fits curves so that images get mirrored copies. For each mirror a
 * Drawing samples the pieces, then takeMean replaces their place functions and moves the vertices,
 * so the next search sees the evened drawing. Only after the last one does fitAlike fit one piece
 * of each group and reflect its curve to the others. The mirrors refer to pieces by index, so the
 * order of the pieces has to stay the same throughout.
 */
#include "shapes/networks/halves.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>

#include "base/linear/matrix.h"
#include "base/linear/shapes.h"
#include "base/os/tasks.h"
#include "nurbs/curves/curves.h"
#include "nurbs/transform.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

namespace curvenet {
namespace {

/// A piece that is another one's mirror image.
struct Image {
    // The entry at i tells where piece i goes. If it is backwards, share s of the one falls on 1 -
    // s of the other.
    size_t piece;
    bool isBackwards;
};

/// In which a drawing is its own image.
struct Mirror {
    Vector normal;
    AffineMatrix reflection{};
    std::vector<Image> images{};  ///< of each piece

    Mirror(const Point& place, const Vector& across) : normal(across) {
        reflection.mirror({place, qxLinear::Normal(across)});
    }
};

// Holds nine places of each piece as they were when it was built, so it has to be built anew once
// pieces or vertices have moved. It needs at least one piece: without crossings there is no middle
// and no farthest one.
class Drawing {
 public:
    Drawing(std::span<const Piece> pieces, const std::vector<Vertex>& vertices, double tolerance)
        : m_tolerance(tolerance) {
        for (const Piece& piece : pieces) {
            Places& places = m_pieces.emplace_back();
            for (int k = 0; k <= kSteps; ++k) piece.place(double(k) / kSteps, places[k].data());
            for (const int v : piece.edge.vertices) m_crossings.push_back(vertices[v].at);
        }
        // A crossing counts once for each piece end there. A mirror leads pieces to pieces and so
        // keeps this mean, which is why the mirrors are sought only through it.
        Vector sum;
        for (const Point& at : m_crossings) sum += Vector(at);
        m_middle = Point(sum / static_cast<double>(m_crossings.size()));
        for (size_t i = 0; i < m_pieces.size(); ++i) m_byDistance.push_back({distanceOf(m_pieces[i]), i});
        std::ranges::sort(m_byDistance);
    }

    /// The first one that stands upright on those found before.
    std::optional<Mirror> findMirror(const std::vector<Mirror>& before) const {
        for (const Vector& normal : candidates()) {
            constexpr double kUpright = 1e-3;
            // Normals have length 1, so this allows about 0.06 degrees off a right angle. Mirrors
            // at right angles can follow each other in either order, so evening out for one
            // doesn't undo another.
            if (std::ranges::any_of(
                    before, [&](const Mirror& its) { return std::abs(dot(its.normal, normal)) > kUpright; }))
                continue;
            // Two crossings tell it less exactly than all pieces.
            constexpr double kRoughly = 10;
            const auto rough = mirrorAcross(normal, kRoughly * m_tolerance);
            if (!rough || liesIn(*rough)) continue;
            if (auto exact = mirrorAcross(settledNormal(*rough), m_tolerance)) return exact;
        }
        return {};
    }

 private:
    static constexpr int kSteps = 8;
    using Places = std::array<Point, kSteps + 1>;

    /// A mirror leads two crossings to others, or goes through both.
    std::vector<Vector> candidates() const {
        const auto farthest = [&](auto&& far) { return *std::ranges::max_element(m_crossings, {}, far); };
        const Point one = farthest([&](const Point& at) { return distance(at, m_middle); });
        const Vector way = one - m_middle;
        const Point other = farthest([&](const Point& at) { return cross(at - m_middle, way).length(); });
        std::vector<Vector> normals;
        const auto add = [&](Vector normal) {
            if (normal.length() > m_tolerance && normal.normalize()) normals.push_back(normal);
        };
        // A mirror keeps distances from the middle, so only crossings equally far out can be
        // images. For the corners (2, 1), (-2, 1), (2, -1) and (-2, -1), the first leads to
        // normals along (-4, 0), (0, -2) and (-4, -2), and mirrorAcross sorts out the diagonal
        // one. If both stay where they are, the plane holds them and the middle, which the cross
        // product below covers.
        for (const Point& from : {one, other})
            for (const Point& to : m_crossings)
                if (std::abs(distance(to, m_middle) - distance(from, m_middle)) < m_tolerance) add(to - from);
        add(cross(way, other - m_middle));
        return normals;
    }

    std::optional<Mirror> mirrorAcross(const Vector& normal, double tolerance) const {
        Mirror mirror(m_middle, normal);
        for (const Places& its : m_pieces) {
            Places reflected;
            std::ranges::transform(its, reflected.begin(),
                                   [&](const Point& at) { return at * mirror.reflection; });
            const auto image = imageAt(reflected, tolerance);
            if (!image) return {};
            mirror.images.push_back(*image);
        }
        return mirror;
    }
    std::optional<Image> imageAt(const Places& places, double tolerance) const {
        const double near = distanceOf(places);
        // Reflection leaves the distance to the middle as it is, and an image within the tolerance
        // can differ in it by no more than that. So only this stretch of the sorted list needs
        // comparing place by place.
        auto next = std::ranges::lower_bound(m_byDistance, std::pair(near - tolerance, size_t{}));
        for (; next != m_byDistance.end() && next->first <= near + tolerance; ++next)
            for (const bool isBackwards : {false, true}) {
                const Places& its = m_pieces[next->second];
                bool isThere = true;
                for (int k = 0; k <= kSteps && isThere; ++k)
                    isThere = distance(places[k], its[isBackwards ? kSteps - k : k]) <= tolerance;
                if (isThere) return Image{next->second, isBackwards};
            }
        return {};
    }
    /// Of a piece's middle, which mirrors keep.
    double distanceOf(const Places& places) const { return distance(places[kSteps / 2], m_middle); }

    /// A flat drawing, which that doesn't make more even.
    static bool liesIn(const Mirror& mirror) {
        size_t i = 0;
        return std::ranges::all_of(mirror.images,
                                   [&](const Image& its) { return its.piece == i++ && !its.isBackwards; });
    }

    Vector settledNormal(const Mirror& mirror) const {
        Vector sum;
        for (size_t i = 0; i < m_pieces.size(); ++i)
            for (int k = 0; k <= kSteps; ++k) {
                const auto& [image, isBackwards] = mirror.images[i];
                const Vector across = m_pieces[i][k] - m_pieces[image][isBackwards ? kSteps - k : k];
                // Places on both sides of the mirror give opposite ways, which would cancel out.
                // Turned alike they add up, and those far from the mirror, which tell its
                // direction best, weigh most.
                sum += dot(across, mirror.normal) < 0 ? -across : across;
            }
        sum.normalize();
        return sum;
    }

    const double m_tolerance;
    std::vector<Places> m_pieces;
    std::vector<Point> m_crossings;  ///< at both ends of each piece
    Point m_middle;
    std::vector<std::pair<double, size_t>> m_byDistance;  ///< from the middle: the pieces
};

void takeMean(const Mirror& mirror, std::span<Piece> pieces, std::vector<Vertex>& vertices) {
    std::vector<PlaceAt> before;
    // An image may come earlier in the list, and its place would already be a mean by then, so all
    // are kept first.
    for (const Piece& piece : pieces) before.push_back(piece.place);
    for (size_t i = 0; i < pieces.size(); ++i) {
        const auto& [image, isBackwards] = mirror.images[i];
        pieces[i].place = [reflection = mirror.reflection, own = before[i], other = before[image],
                           isBackwards](double share, double* out) {
            Point at, across;
            if (!own(share, at.data()) || !other(isBackwards ? 1 - share : share, across.data()))
                return false;
            // With the mirror at x = 0, places at 2.9 and -3.1 become 3 and -3 if the two pieces
            // are each other's images.
            const Point mean = at + (across * reflection - at) / 2;
            std::copy_n(mean.data(), 3, out);
            return true;
        };
    }
    // The next Drawing takes its crossings and middle from the vertices, so they have to follow
    // the pieces.
    for (const Piece& piece : pieces)
        for (const int end : {0, 1}) piece.place(end, vertices[piece.edge.vertices[end]].at.data());
}

/// A piece's curve as the mirror image of another one's.
struct Copy {
    size_t piece, of;
    const Mirror* mirror;
    bool isBackwards;
};
std::shared_ptr<const zq_spline> reflected(const zq_spline& curve, const Copy& copy) {
    ZqOwned<zq_spline> image(zq_bs_copy(&curve));
    double matrix[4][4];
    copy.mirror->reflection.get(matrix);
    zq_transform(image.get(), matrix);
    if (copy.isBackwards) zq_bs_dir_rev(image.get());
    return std::shared_ptr<const zq_spline>(image.release(), ZqDelete());
}

/// Fits one piece of each group of images, and copies it to the others.
void fitAlike(std::span<Piece> pieces, const std::vector<Mirror>& mirrors, const FitPiece& fit) {
    std::vector<size_t> fitted;
    std::vector<Copy> copies;
    std::vector<char> isKnown(pieces.size());
    for (size_t first = 0; first < pieces.size(); ++first) {
        if (std::exchange(isKnown[first], true)) continue;
        fitted.push_back(first);
        std::vector<size_t> alike{first};
        // The list grows while it is walked, so images of images join the group. With two mirrors,
        // piece 0 may lead to 1 and 2, and 1 to 3: one fit and three copies. A piece that is its
        // own image is known already and adds none.
        for (size_t k = 0; k < alike.size(); ++k)
            for (const Mirror& mirror : mirrors) {
                const auto& [image, isBackwards] = mirror.images[alike[k]];
                if (std::exchange(isKnown[image], true)) continue;
                copies.push_back({image, alike[k], &mirror, isBackwards});
                alike.push_back(image);
            }
    }
    qxUtil::parallelFor(fitted.size(), 1, [&](size_t i) { fit(pieces[fitted[i]]); });
    // Copies stand in the order they were found, so the curve each one reads is there before it,
    // be it fitted or itself a copy. This has to wait until all fits are done.
    for (const Copy& copy : copies)
        pieces[copy.piece].edge.curve = reflected(*pieces[copy.of].edge.curve, copy);
}

}  // namespace

void fitHalvesAlike(std::span<Piece> pieces, std::vector<Vertex>& vertices, double tolerance,
                    const FitPiece& fit) {
    constexpr size_t kMost = 3;
    std::vector<Mirror> mirrors;
    // No more than three planes can stand upright on each other. If none is found, each piece is a
    // group of its own and simply gets fitted.
    while (!pieces.empty() && mirrors.size() < kMost) {
        auto mirror = Drawing(pieces, vertices, tolerance).findMirror(mirrors);
        if (!mirror) break;
        takeMean(*mirror, pieces, vertices);
        mirrors.push_back(std::move(*mirror));
    }
    fitAlike(pieces, mirrors, fit);
}

}  // namespace curvenet
