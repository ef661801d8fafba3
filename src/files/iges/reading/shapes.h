// Entities as kernel objects, in the scene's lengths. Any number of threads can ask at once.
#pragma once
#include <atomic>
#include <vector>

#include "files/iges/reading/file.h"
#include "nurbs/build.h"
#include "shapes/offsets/offset_pieces.h"

namespace iges {

using Spline = ZqOwned<zq_spline>;
using Splines = std::vector<Spline>;

/// Rows are points, and the translation stands in the last one.
struct Matrix {
    double rows[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};
};

class Shapes {
 public:
    struct Settings {
        double scale = 1;           ///< from the file's lengths to the scene's
        bool hasLines = false;      ///< points of copious data are joined by lines, not by a smooth curve
        bool smoothPowers = false;  ///< pieces of powers lose the knots that their shape doesn't need
        bool thinsTrims = false;    ///< so do splines in the parameters of a surface
    };
    Shapes(const File& file, const Settings& settings);

    const File& file() const { return m_file; }
    double scale() const { return m_settings.scale; }

    /// The pieces of a curve in its order, each where the file has it. None where it can't be had.
    Splines curve(Ref ref) const { return pieces(ref, m_settings.scale, 0); }
    /// The same of one in the parameters of a surface.
    Splines curveInParameters(Ref ref) const { return pieces(ref, 1, 0); }
    /// In one piece.
    Spline wholeCurve(Ref ref) const { return joined(curve(ref)); }

    /// An offset lies on the side of `trim` (may be null), which some files tell wrong otherwise.
    ZqOwned<zq_surface> surface(Ref ref, const zq_spline* trim = nullptr) const {
        return surfaceAt(ref, trim, 0);
    }

    /// Of a surface that comes apart at its creases, or is trimmed by `faces` (may be null). None where a part can't be made.
    std::vector<SurfacePiece> offsetPieces(const Entity& entity, const zq_surface& base,
                                           zq_face* faces) const;

    /// Where an entity's own matrices put it. Nothing where one of them is missing or flattens all, or they name
    /// each other in a circle.
    std::optional<Matrix> placeOf(const Entity& entity, double scale) const;

    /// Entities can use others again and again. False once that comes to more than any sound file holds.
    bool isWithinReason() const { return m_work >= 0; }

 private:
    static constexpr int kDeepest = 16;
    static Spline joined(Splines pieces);
    Splines pieces(Ref ref, double scale, int depth) const;
    Spline piece(const Entity& entity, double scale) const;
    Splines offsetCurve(const Entity& entity, double scale, int depth) const;
    ZqOwned<zq_surface> surfaceAt(Ref ref, const zq_spline* trim, int depth) const;
    ZqOwned<zq_surface> untransformed(const Entity& entity, const zq_spline* trim, int depth) const;
    ZqOwned<zq_surface> ruled(const Entity& entity) const;
    ZqOwned<zq_surface> revolved(const Entity& entity) const;
    ZqOwned<zq_surface> extruded(const Entity& entity) const;
    ZqOwned<zq_surface> offset(const Entity& entity, const zq_spline* trim, int depth) const;
    ZqOwned<zq_surface> plane(const Entity& entity) const;
    bool canSpend(const Entity& entity) const;

    const File& m_file;
    const Settings m_settings;
    const bool m_hasUniformPowers;
    mutable std::atomic<int64_t> m_work;  ///< numbers that may still be read
};

/// A record's knots, out of those that files have. Those that differ by rounding alone are one. False where they fall back.
bool takeKnots(Numbers from, std::vector<double>& knots);

/// Some systems call splines polynomial that aren't: then weights that differ count all the same.
bool countWeights(bool isPolynomial, Numbers weights);

/// The breaks between pieces of powers, without those pieces that take up nothing: the others are told by their numbers. None for
/// breaks that fall back by more than rounding.
std::vector<int> takeBreaks(Numbers from, std::vector<double>& breaks);

/// A plane's square as it is shown.
ZqOwned<zq_surface> planeSurface(const double* coefficients, const double* place, double size);

}  // namespace iges
