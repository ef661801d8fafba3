// Where copies stand along a curve, at even ways from each other.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "base/fields.h"
#include "base/linear/matrix.h"
#include "nurbs/fwd.h"

/// What the copies on a path have in common.
struct PathStretch {
    bool isByCount = false;  ///< else the spacing tells how many there are
    int32_t count = 10;
    double spacing = 5;
    bool isFitted = false;    ///< the spacing is changed a little, so that the last copy stands at the end
    double from = 0, to = 1;  ///< as shares of the path's parameters
};

template <class Io>
void fields(Io& io, PathStretch& stretch) {
    io("isByCount", stretch.isByCount);
    io("count", stretch.count, Range(1, 100000));
    io("spacing", stretch.spacing, AtLeast(0.01));
    io("isFitted", stretch.isFitted);
    io("from", stretch.from, Range(0, 1));
    io("to", stretch.to, Range(0, 1));
}

enum class CopyTurn : int32_t {
    None,
    WithPath,  ///< by as much as the path has turned since the first copy
    Along,     ///< x along the path, z away from what it is on, or from where it bends
};

struct PathPlaces {
    CopyTurn turn = CopyTurn::Along;
    double offset[3] = {0, 0, 0};        ///< in the copy's own frame on the path
    double rotation[3] = {0, 0, 0};      ///< about x, y and z, in degrees
    double rotationStep[3] = {0, 0, 0};  ///< more of it from copy to copy
    double endScale = 1;                 ///< of the last one; those between have their share

    /// Left and right of the path have changed places.
    PathPlaces mirrored() const;
};

template <class Io>
void fields(Io& io, PathPlaces& places) {
    io("turn", places.turn, Range(CopyTurn::None, CopyTurn::Along));
    io("offset", places.offset);
    io("rotation", places.rotation);
    io("rotationStep", places.rotationStep);
    io("endScale", places.endScale);
}

/// The parameters of all copies. On a closed stretch the last one is no nearer to the first than the spacing. None on a path without
/// length. More than 500 by their spacing become 500.
std::vector<double> MS_path_stations(const zq_spline& path, const PathStretch& stretch);

/// The surface that a path lies on somewhere.
struct PathGround {
    qxLinear::Vector normal;  ///< 0 for none
    bool isMirrored = false;  ///< since copies came to it
};
/// For an original at the origin. `groundAt` a parameter of the path; it may be empty.
std::vector<qxLinear::AffineMatrix> MS_path_places(const zq_spline& path, const std::vector<double>& stations,
                                                   const PathPlaces& places,
                                                   const std::function<PathGround(double t)>& groundAt = {});

// ---- For those who stand beside a path

/// Frames along a path by which copies turn. The path has to live as long.
class CopyFrames {
 public:
    CopyFrames(const zq_spline& path, CopyTurn turn, double first);
    ~CopyFrames();
    /// With a normal other than 0, copies along the path stand on that.
    qxLinear::AffineMatrix at(double t, const qxLinear::Vector& normal) const;

 private:
    struct Rail;
    std::unique_ptr<Rail> m_rail;
};
/// A turn about x, then y, then z.
qxLinear::AffineMatrix MS_turned(const double rotation[3], const double step[3] = nullptr, double steps = 0);
