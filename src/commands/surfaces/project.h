// Curves that are thrown onto a surface and stay there while it or they change.
#pragma once
#include <algorithm>
#include <optional>
#include <span>
#include <vector>

#include "commands/command.h"
#include "commands/drawn_sources.h"
#include "commands/group_moves.h"
#include "commands/remembered.h"
#include "shapes/regions/insides.h"
#include "shapes/regions/project.h"

/// What one of them comes to on one surface, where that can be told.
struct ThrownCurve {
    UvCurves parts;
    bool isKnown = true;
};

/// One of its parts in space, and how far that is off where it has the spans that were asked for.
struct ThrownInSpace {
    ZqOwned<zq_spline> curve;
    double deviation = 0;
};

/// What both ways to throw them have in common.
template <class Kind>
struct ProjectionOf : CommandOf<Kind>, DrawsFromSources {
    enum Status : int {
        NotAllKnown = 1,
        StaysOff =
            2,  ///< in space by more than the tolerance, as the spans don't suffice; the curves are shown all the same
    };

    std::vector<Input<MoContact>> curves;
    std::vector<Input<Dag_node*>> groups;  ///< all curves below them, as those of an array
    Input<Dag_node*> surface;  ///< or a group, a patchwork or a subdivision body: all surfaces of it
    std::vector<Output<MO_Curve_on_Surface*>> results;
    double tolerance = 0.01;

    bool isInSpace = false;  ///< curves of their own are made, in place of such on the surface
    std::vector<Output<Dag_node*>> curvesInSpace;
    Output<Dag_node*> group;  ///< of several such curves
    int32_t degree = 3;
    int32_t spans = 0;                ///< so many even ones; 0: as many as the tolerance asks for, and cubic
    bool matchesInput = false;        ///< degree and spans are those of the first curve
    DrawnSources drawnFrom;           ///< the curves, and what lies below the groups
    std::vector<int32_t> partCounts;  ///< so many of the results come from each of these, surface by surface
    Remembered<ThrownCurve> thrownBefore;
    Remembered<ThrownInSpace> drawnBefore;

    template <class Io>
    void fields(Io& io) {
        io("curves", curves);
        io("surface", surface);
        io("results", results);
        io("tolerance", tolerance, FitTolerance);
        io("isInSpace", isInSpace);
        io("curvesInSpace", curvesInSpace);
        io("degree", degree, Range(1, 9));
        io("spans", spans, Range(0, 10000));
        io("matchesInput", matchesInput);
        io("thrownBefore", thrownBefore, ByHand);
        io("drawnBefore", drawnBefore, ByHand);
    }
    int validate() const override {
        return curves.empty() && groups.empty() ? -2 : CommandOf<Kind>::validate();
    }
    int run() override;
    void read(ioReadContext& io) override;
    SourceOfCurve sourcesOfCurves() const override;
    std::vector<std::vector<const DrawnSource*>> ringsOfSources() const override;
    SourceCourse courseAlong(const MO_Curve_on_Surface* curve) const override {
        return MO_course_along(curve, results, partCounts, drawnFrom);
    }
    bool movesStretches() const override {
        return std::ranges::any_of(drawnFrom, [](const DrawnSource& its) { return its.end > its.start; });
    }

 private:
    /// In the world, with their sources' numbers
    struct Drawn {
        std::vector<const zq_spline*> splines;
        std::vector<size_t> sources;
        std::vector<ZqOwned<zq_spline>> owned;
    };
    Drawn drawn() const;
    DrawnSources sourcesNow() const;
};

/// Along a direction that stays as it is in the world, unless a construction vector leads it, or curves and surface are moved as one.
struct Project final : LedByGroups<ProjectionOf<Project>> {
    static constexpr int kNumber = 3;

    double direction[3] = {0, 0, -1};  ///< that of the vector, where there is one
    std::optional<Input<VO_Displayable*>> vector;
    ProjectionReach reach;

    template <class Io>
    void fields(Io& io) {
        ProjectionOf::fields(io);
        io("direction", direction);
        io("vector", vector, Since(2));
        io("moves", groupMoves, NotCopied, Since(3));
        io("partCounts", partCounts, NotCopied, Since(4));
        io("groups", groups, Since(5));
        io("reachAlong", reach.along, Since(5));
        io("reachAgainst", reach.against, Since(5));
        io("group", group, Since(6));
        io("drawnFrom", drawnFrom, NotCopied, Since(7));
    }
    int validate() const override;
    bool isSameAnywhere() const override { return true; }
    bool goAlong(const qxLinear::AffineMatrix& move) override;
    int run() override;
    /// It goes on in the last direction.
    bool onDisplayableDeleted(VO_Displayable* displayable) override;
    ThrownCurve thrown(const zq_spline& curve, const zq_surface& onto) const;
    /// Where what the ring encloses lies beside the image of one of its pieces.
    CosInside insideOf(const zq_spline& ring, const zq_surface& onto, const zq_spline& image) const;
    std::vector<RingInPieces> ringsOf(std::span<const zq_spline* const> curves) const;
    /// Of what else that depends on.
    uint64_t way() const;
    qxLinear::Vector wayThrough() const { return qxLinear::Vector(direction); }

 private:
    void followMoves();
};
extern template class CommandOf<Project>;

/// Along the surface's normals.
struct ProjectNormal final : ProjectionOf<ProjectNormal> {
    static constexpr int kNumber = 5;

    template <class Io>
    void fields(Io& io) {
        ProjectionOf::fields(io);
        io("partCounts", partCounts, NotCopied, Since(2));
        io("groups", groups, Since(3));
        io("group", group, Since(4));
        io("drawnFrom", drawnFrom, NotCopied, Since(5));
    }
    bool isSameAnywhere() const override { return true; }
    ThrownCurve thrown(const zq_spline& curve, const zq_surface& onto) const;
    CosInside insideOf(const zq_spline& ring, const zq_surface& onto, const zq_spline& image) const;
    std::vector<RingInPieces> ringsOf(std::span<const zq_spline* const> curves) const;
    uint64_t way() const { return 0; }
    qxLinear::Vector wayThrough() const { return {}; }  ///< it is another one in each place
};
extern template class CommandOf<ProjectNormal>;

/// Whether tools may tell of their projections on the status line; at first they may. Answers what was set before.
bool mo_set_project_status_info(bool show);
bool mo_project_status_info();
