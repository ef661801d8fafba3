// One stage of a trim as geometry: the curves of a surface cut faces into regions, and picked points say which are meant. A region
// is known again when the curves have moved: by the sides of the curves that it lies on.
#pragma once
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <unordered_map>
#include <vector>

#include "geometry/trims/trim_records.h"
#include "nurbs/faces/region.h"
#include "scene/shapes/trim_edits.h"
#include "shapes/regions/uv_regions.h"

class CurveDrawings;
struct CurveDrawing;

struct TrimCut {
    /// Without faces the whole surface is cut. For the gap see `TrimStage`.
    TrimCut(const Dag_node* surface, const zq_face* faces, std::vector<MO_Curve_on_Surface*> cuttingCurves,
            double allowedGap = 0);

    /// Sides count as inside.
    bool holds(size_t number, double u, double v, double tolerance) const;
    /// The region that a point lies in, by its number. Nothing on a cut, and beside all of them.
    std::optional<size_t> regionAt(double u, double v) const;
    bool isOnCut(double u, double v) const;
    /// Which of the curves bound it, by their numbers.
    std::set<size_t> boundsOf(size_t number) const;
    /// In the parameters.
    double areaOf(size_t number) const;
    /// By their numbers, whether closed curves enclose them: but for what others enclose in there, and so on.
    std::vector<bool> closedRegions() const;
    /// Those that cut nothing off.
    std::vector<MO_Curve_on_Surface*> idleCurves() const;
    /// The regions that lie on the sides of the curves that the selector remembers, by their numbers. There are several where curves
    /// cross now that didn't then, and none where they no longer cut anything off.
    std::vector<size_t> regionsOf(const trim_selector& selector) const;
    /// Where the picks were all that their curves enclosed, these are all that they enclose now: windows may overlap that didn't. Else
    /// none.
    std::vector<size_t> regionsEnclosedWith(const std::vector<trim_selector>& picks) const;
    /// What curves enclose that nobody picked beside may have come to lie within regions that were. These take it along.
    void takeSparedWithin(const std::vector<trim_selector>& picks,
                          std::vector<std::vector<size_t>>& picked) const;
    /// Whether each region is meant by its sides of what encloses something. What these don't tell stays as it was found. Nothing where the
    /// picks lay beside other curves, too, or something has left the surface.
    std::optional<std::vector<bool>> regionsOnSidesOf(const std::vector<trim_selector>& picks,
                                                      std::vector<bool> areFound) const;
    /// Where somebody has picked all that was enclosed, and nothing else: what those things enclose by now, and others that their commands
    /// draw. Nothing where he meant something else, or none of them meets another one, and each tells its own.
    std::optional<std::vector<bool>> regionsEnclosedLike(const std::vector<trim_selector>& picks) const;
    /// These are all regions that something encloses, and no others.
    bool areAllEnclosed(const std::vector<bool>& these) const;
    /// Of each picked region, whether all others were that lie on the same sides.
    std::vector<bool> areAlikePicked(const std::vector<bool>& arePicked) const;
    /// These lie along all of a line, where the selector had only a part of it: what ended that on both sides is no longer drawn.
    bool areEndless(const trim_selector& selector, const std::vector<size_t>& numbers) const;
    /// Those that lie along a curve, by its number, and in what it encloses.
    std::vector<size_t> regionsInside(size_t curve) const;
    /// The curves that have some of these regions on one side, and some of the others on the other.
    std::vector<MO_Curve_on_Surface*> curvesBetween(const std::vector<bool>& these,
                                                    const std::vector<bool>& others) const;
    /// Those that the curves don't bound: older trims alone do.
    std::vector<size_t> regionsApart() const;
    /// The region is a part of these, which the curves cut out of the whole surface.
    bool liesIn(size_t number, const TrimCut& whole, const std::vector<size_t>& numbers) const;
    /// What these leave, as one ring of faces. They are gone from here then.
    ZqOwnedFaces take(const std::vector<size_t>& numbers);
    /// The selector stands for these from now on, and its point lies there.
    void remember(trim_selector& selector, const std::vector<size_t>& numbers) const;
    /// The same for one that older trims alone bound. They may have left nothing beside a line that still parts it from others.
    void rememberAcrossGaps(trim_selector& selector, size_t number) const;
    /// All regions that were picked with it are known. Who picks everything that curves enclose means what they will enclose, too, and
    /// leaves it to each pick to know its own curves: there may be thousands.
    void meanOthersWith(trim_selector& selector, const std::vector<bool>& arePicked) const;
    /// What the curves do once that was taken: they bound what the stage has left, or would if these came there again. Of those that run along
    /// each other, the ones do that the picks know. Clears the edges' marks.
    std::vector<CurveRole> rolesAlong(zq_face* left, const std::vector<const trim_selector*>& picks,
                                      int stage) const;

    std::vector<MO_Curve_on_Surface*> curves;
    std::vector<UvRegion> regions;
    double gap;  ///< that was allowed

 private:
    /// On which side of a curve, by its number, a region lies.
    struct Side {
        size_t curve;
        bool isInside;  ///< in what it encloses
    };
    struct Stretch {
        size_t region;
        TrimEdgeRange range;
        std::vector<Side> others;  ///< run along there as well, as the sides of two windows may
    };
    /// All curves that run along an edge.
    std::vector<std::pair<size_t, TrimEdgeRange>> curvesAlong(const zq_tedge* edge) const;
    void findStretches(size_t region);
    bool liesInside(size_t curve, const TrimEdgeRange& range) const;
    /// What has drawn the curves, each once.
    std::vector<CurveDrawing> cutters() const;
    /// Of each region, whether it lies in any of that. Empty where nobody can tell.
    std::vector<bool> regionsEnclosed() const;
    /// There may be hundreds, and none meets another one.
    bool areRingsApart() const;
    using Insides = std::vector<nurbs::Region>;  ///< of the faces that a region consists of
    const Insides& insidesOf(size_t number) const;
    /// Nothing for a curve that doesn't cut here.
    std::optional<size_t> numberOf(const MO_Curve_on_Surface* curve) const;
    using Edges = std::vector<trim_selector::Edge>;
    std::vector<size_t> regionsBeside(const Edges& edges) const;
    std::vector<Edges> ringsOf(const Edges& edges) const;
    /// All that enclosed it cuts nothing here by now. What it lay beside, such as a window that shares a side with it, doesn't tell then.
    bool hasLeftWithRing(const trim_selector& selector) const;
    class Memory;
    /// Others than these lie there, on that side of the curve.
    bool liesBesideOthers(size_t curve, const TrimEdgeRange& stretch, const std::vector<bool>& these) const;
    using Sides = std::vector<bool>;  ///< for each of some cutters, whether a region lies in what it encloses
    /// Of each region. None where others cut, too.
    std::vector<Sides> sidesOf(const std::vector<CurveDrawing>& cutters) const;
    bool liesWithin(size_t number, const CurveDrawing& drawing) const;
    /// It closes, alone or with those that begin where it ends.
    bool isInRing(const MO_Curve_on_Surface* part) const;
    /// A window's side that bounds nothing for now, as along a border. The others tell where the window is.
    bool isIdleSide(size_t curve) const;
    /// The region lies on the ring's side that the edges tell, whether it comes to it or not. Nothing where the ring encloses nothing.
    std::optional<bool> liesBeside(size_t number, const Edges& ring) const;
    /// Some of what was drawn with its curves encloses something else than these regions.
    bool sparesOthers(const trim_selector& selector, const std::vector<bool>& areMeant) const;

    const Dag_node* m_surface;
    double m_near;  ///< in the parameters

    std::unordered_multimap<size_t, UvOverlap> m_overlaps;  ///< by the first curve's number
    std::vector<UvRegion> m_slivers;  ///< beside the regions: what lies around them tells whether they stay
    std::vector<std::vector<Stretch>> m_stretches;  ///< of each curve, that bound something
    std::vector<size_t> m_simplestFirst;
    std::unordered_map<const MO_Curve_on_Surface*, size_t> m_numbers;  ///< of the curves
    std::shared_ptr<CurveDrawings> m_drawings;
    mutable TrimCourses m_courses;
    mutable std::vector<Insides> m_insides;  ///< of the regions that somebody has asked about
};

/// Parameters that lie no farther apart are one place, also on a surface whose own have a tiny range.
double MO_uv_near(const zq_surface& surface);
/// How far curves on the surface may end from what they are to meet, in its own space.
double MO_trim_gap(const Dag_node* surface);
