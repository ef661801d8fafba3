// Faces laid flat, so that a cage can be drawn over them: on a square, or on a polygon with a star in its middle.
#pragma once
#include <array>
#include <numbers>
#include <span>
#include <vector>

#include "base/box_tree.h"
#include "meshes/flat.h"
#include "modelling/panel_layout.h"
#include "shapes/rebuild/face_net.h"
#include "shapes/regions/face_outline.h"

namespace qxDGA {

inline qxGeom::FlatPoint mix(const qxGeom::FlatPoint& a, const qxGeom::FlatPoint& b, double share) {
    return {a[0] + share * (b[0] - a[0]), a[1] + share * (b[1] - a[1])};
}

/// Faces that meet at so large an angle are folded there: it is more than joints have that are meant to be smooth.
constexpr double kFolded = 10 * std::numbers::pi / 180;
constexpr double kSlightly = std::numbers::pi / 180;  ///< flat ones are folded there already

constexpr size_t kMostCageCorners = 8;
constexpr double kLeastTurn = 15 * std::numbers::pi / 180;  ///< of an outline, at its corners
/// Places on the outline: near these, or the few where it turns most. Empty where they make no sense.
std::vector<double> cageCorners(const FaceOutline& outline, std::span<const qxLinear::Point> wanted,
                                size_t most = kMostCageCorners);

/// The outline, laid flat. Side k starts at corner k. Lines along which the faces are folded end where edges of the cage can run: opposite
/// each other on a square, else in the middle of sides.
class OutlinePolygon {
 public:
    /// The outline has to live as long.
    OutlinePolygon(const FaceOutline& outline, std::vector<double> corners);
    /// Each side lies on a panel of its own.
    OutlinePolygon(const FaceOutline& outline, std::vector<double> corners,
                   std::vector<std::array<qxGeom::FlatPoint, 2>> sides);

    const FaceOutline& outline() const { return m_outline; }
    int count() const { return int(m_corners.size()); }
    double length(int side) const;
    double longest() const;
    /// Of a side from its start to this share of the flat one.
    double lengthTo(int side, double share) const;
    /// Where folds end on a side: shares of the flat one.
    std::vector<double> folds(int side) const;
    /// The same for all sides, as places on the outline.
    std::vector<double> foldEnds() const;
    /// Where folds that come from every side meet.
    qxGeom::FlatPoint middle() const;
    qxLinear::Point corner(int k) const { return m_outline.pointAt(m_corners[wrapped(k)]); }
    qxGeom::FlatPoint at(int side, double share) const {
        return mix(m_sides[wrapped(side)][0], m_sides[wrapped(side)][1], share);
    }
    qxGeom::FlatPoint flatCorner(int k) const { return m_sides[wrapped(k)][0]; }

    qxGeom::FlatPoint flatAt(double onOutline) const;
    /// The way back, for places on the sides. It may go on from there as far as the side does.
    struct OnSide {
        double at, from, to;
        double away;  ///< on the flat one
    };
    OnSide onSide(const qxGeom::FlatPoint& flat) const;

 private:
    int wrapped(int k) const { return (k + count()) % count(); }
    int next(int k) const { return wrapped(k + 1); }
    void findFolds();

    /// A place on a side, as a share of its length and of the flat one.
    struct Fold {
        double at, flat;
    };
    int sideAt(double onOutline) const;
    double shareAt(int side, double onOutline) const;
    double across(int side, double share, double Fold::*from, double Fold::*to) const;

    const FaceOutline& m_outline;
    const std::vector<double> m_corners;
    std::vector<std::array<qxGeom::FlatPoint, 2>> m_sides;
    std::vector<std::vector<Fold>> m_folds;  ///< of each side, between its start and its end
};

/// The faces, spread over the polygon, or each over its own panel.
class FlatFaces {
 public:
    FlatFaces(const zq_face* faces, const FaceOutline& outline, const OutlinePolygon& polygon);
    FlatFaces(const FaceNet& net, const PanelLayout& layout);
    explicit operator bool() const { return !m_flat.empty(); }

    /// In a hole between several faces there is none.
    GroundPlace at(const qxGeom::FlatPoint& flat) const;
    qxGeom::FlatPoint nearest(const qxLinear::Point& point) const;

 private:
    void spread(const std::vector<std::pair<int, qxGeom::FlatPoint>>& held);

    FaceNet m_net;
    std::vector<qxGeom::FlatPoint> m_flat;
    qx::BoxTree m_tree;
};

}  // namespace qxDGA
