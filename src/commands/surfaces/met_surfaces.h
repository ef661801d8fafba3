// Surfaces that meet others: what is drawn on each, how it went through these, and where those lie that nothing meets.
#pragma once
#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "base/linear/points.h"
#include "commands/inputs.h"
#include "commands/surfaces/shapes_below.h"
#include "commands/trim/tool_stages.h"
#include "commands/trim/uncut_faces.h"
#include "nurbs/build.h"
#include "nurbs/closest/face_search.h"
#include "nurbs/faces/faces.h"

struct CurveStretch;

using DrawnCurves = std::vector<Output<MO_Curve_on_Surface*>>;

/// Some of it lies in a face of the other body.
struct FlushFace {
    double tolerance;
    /// Its own body counts as a hair larger than the other one, or smaller. Nothing where users have to tell, or have done so.
    std::optional<bool> isLarger = {};
    /// Bodies that stand on each other count as one that is joined there, as users unite them. Else there is a hair between them.
    bool areUnited = true;
};

/// It is going to be drawn on a surface, where another one meets that.
struct MetLine {
    UvCurve curve;
    size_t cutter;         ///< the other one's number
    bool doTouch = false;  ///< both have one tangent plane all along it
};

struct MetSurface {
    const SurfaceInWorld& its;
    std::shared_ptr<const zq_face> faces;
    bool isTurned;  ///< the side that counts as the one behind it is that of its normals
    bool isAlone = true;
    std::vector<MetLine> lines = {};
    std::vector<qxLinear::Vector> normals = {};  ///< where others have met it
    std::optional<FlushFace> flush = {};
    /// Of a copy: users have cut off all of its original that lies in the other body, or all that lies outside. See `MO_tell_cut_copies`.
    std::optional<bool> isInsideGone = {};
    /// What is left of it outside of the other bodies in its group, where it comes into one of these: null is nothing.
    std::optional<std::shared_ptr<const zq_face>> outside = {};

    bool isCopy() const { return isInsideGone.has_value(); }
    /// What it cuts others with; null is all of it, unless that is nothing.
    const zq_face* cutting() const { return outside ? outside->get() : faces.get(); }
    bool cutsNothing() const { return outside && !*outside; }
};
/// `areCutAlong`: something was trimmed along what they draw on the others.
std::vector<MetSurface> MO_surfaces_to_meet(const Dag_node* whole,
                                            const std::vector<SurfaceInWorld>& surfaces, bool areTurned,
                                            bool areSidesAsSeen, ToolStages& stages, bool areCutAlong);
/// Behind one that closes by itself lies what it encloses, whichever way its normals point.
void MO_let_bodies_enclose(std::vector<MetSurface>& surfaces);
/// Null is all of the surface.
std::vector<ZqOwnedFaces> MO_faces_in_world(const MetSurface& surface, const zq_face* faces);
/// All of the line runs along edges that trims have left of it.
bool MO_runs_along_edges(const zq_spline& line, const MetSurface& ground, double tolerance);
/// Trims have left no more of it than up to there.
bool MO_is_at_edge(const MetSurface& surface, double u, double v, double near);
/// Of a line on the ground this is all that comes into its faces, and only because what is fitted to a tolerance goes over an edge that it
/// touches, as that of a round lid that comes up to a wall.
bool MO_only_touches_edge(const zq_spline& line, const CurveStretch& stretch, const MetSurface& ground,
                          double tolerance);

/// As far from a line as it takes to see whether a surface comes through the one that it has a tangent plane with: a round wall leaves that
/// little by little.
double MO_look_aside(const zq_surface& surface, double tolerance);

/// Another one has met it there.
void MO_note_normals(MetSurface& cutter, const zq_spline& line, const CurveStretch& stretch);

/// Tells where surfaces lie that aren't cut. Many may ask: thousands of drills have lids.
class AmongCutters {
 public:
    struct Place {
        /// All that there is of it. Nothing where some of it is, or it lies in a cutter. One that is flush counts as that of the larger
        /// body unless it is known which one is.
        std::optional<bool> isBehind;
        size_t cutter = 0;  ///< the next one
    };

    /// `doEnclose`: what is behind them lies between them. Edges between them are trimmed to the tolerance.
    AmongCutters(const std::vector<MetSurface>& cutters, bool doEnclose, double tolerance);
    Place operator()(const MetSurface& surface);
    /// A place on it. Nothing for one that lies in a cutter, unless it is known which one is larger.
    std::optional<bool> isBehind(const MetSurface& surface, const qxLinear::Point& place) {
        return isBehind(surface, place, surface.flush ? surface.flush->isLarger : std::nullopt, m_next);
    }
    /// A part of it that no cutter meets, by a place there. Beyond the open end of a pipe its wall looks as if it went on: then one of the
    /// further places tells, if the wall itself lies next to that.
    std::optional<bool> isPartBehind(const MetSurface& surface, const qxLinear::Point& place,
                                     const std::function<std::vector<qxLinear::Point>()>& further);

 private:
    std::optional<bool> isBehind(const MetSurface& surface, const qxLinear::Point& place,
                                 std::optional<bool> isLarger, size_t& next);
    struct Height {
        double above;
        double facing;  ///< 1 where the cutter lies squarely below the place, and less beyond its edges
    };
    Height heightOf(const qxLinear::Point& place, size_t& next);
    /// From 1, where the cutter looks the same way there, to -1. At an edge of several, the one that the surface lies in tells.
    double alongCutterAt(const qxLinear::Point& place, const qxLinear::Vector& outwards, double near);
    bool closestOn(size_t number, const qxLinear::Point& place, double* at);

    struct WorldFace {
        ZqOwnedFaces its;
        nurbs::FaceSearch search;
    };

    const std::vector<MetSurface>& m_cutters;
    double m_sameEdge;  ///< two faces are equally near to a place beyond it
    size_t m_next = 0;
    zq_mmbox m_around;                            ///< none where there may be something behind them anywhere
    std::vector<std::vector<WorldFace>> m_faces;  ///< of those that somebody has asked about
};

/// A face that has gone with the others of its body, or may do so, isn't met by what only touches it. `areHalved`: a sheet goes through the
/// body, and all of its faces may do so.
void MO_leave_out_touched(std::vector<MetSurface>& surfaces, const UncutFaces& uncut,
                          const DrawnCurves& drawn, bool areHalved);
/// It is a copy there, or a part of one.
bool MO_is_in_array(const Dag_node* node);
/// Patchworks are trimmed as one, and see to that themselves.
std::vector<FaceOfBody> MO_faces_of_body(const Dag_node* body, const std::vector<MetSurface>& surfaces,
                                         AmongCutters& amongCutters, const DrawnCurves& drawn,
                                         double tolerance);
/// For each surface the first of those that it hangs together with.
std::vector<size_t> MO_bodies_among(const std::vector<MetSurface>& surfaces, double together);
