// Curves cut where other shapes cross them. Pieces are known by the cuts that bound them, and are found again when the shapes have
// moved.
#pragma once
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "base/fields.h"
#include "base/linear/shapes.h"
#include "nurbs/build.h"
#include "shapes/curves/segments.h"

/// One of them: a curve, a surface, or what faces leave of it, a plane.
struct CurveCutter {
    const zq_spline* curve = nullptr;
    const zq_surface* surface = nullptr;
    const zq_face* faces = nullptr;
    std::optional<qxLinear::Plane> plane = std::nullopt;
};

/// An open curve's start, its end, or where a cutter crosses it for the n-th time, counted along the curve from 0.
struct CurveCut {
    static constexpr int kStart = -1, kEnd = -2;
    int cutter = kStart, number = 0;
    bool operator==(const CurveCut&) const = default;

    template <class Io>
    void fields(Io& io) {
        io("cutter", cutter);
        io("number", number);
    }
};
struct CurvePiece {
    CurveCut from, to{CurveCut::kEnd};
    /// On a closed curve, the shares of its parameters where they were: cuts are counted anew when one passes its start. Below 0: unknown.
    std::array<double, 2> places = {-1, -1};
    /// What cuts a closed curve may miss it for a while: how many cuts there were at most, and the places among these.
    int mostCuts = 0;
    std::array<double, 2> placesAtMost = {-1, -1};
    std::array<double, 2> firstPlaces = {-1, -1};  ///< when cuts are back there, it is what it was at first

    /// Of a closed curve with a single cut.
    bool isAll() const { return places[0] >= 0 && from == to && mostCuts < 2; }
    bool operator==(const CurvePiece& other) const {
        return from == other.from && to == other.to && places == other.places;
    }

    template <class Io>
    void fields(Io& io) {
        io("from", from);
        io("to", to);
        io("places", places, Since(2));
        io("mostCuts", mostCuts, Since(3));
        io("placesAtMost", placesAtMost, Since(3));
        io("firstPlaces", firstPlaces, Since(4));
    }
};

class CurveCuts {
 public:
    /// With a direction, curves cut each other where they cross when they are looked at along it. What an empty cutter would cut stays.
    CurveCuts(const zq_spline& curve, std::span<const CurveCutter> cutters, const qxLinear::Vector* view,
              double tolerance);

    /// Something crosses or touches it.
    bool isCut() const;
    /// All pieces, in the order of the curve. A closed one goes on over its start.
    const std::vector<CurvePiece>& pieces() const { return m_pieces; }
    /// The one that holds this share of the curve's parameters.
    CurvePiece pieceAt(double share) const;
    /// A piece of an earlier run, as it is called now.
    CurvePiece now(const CurvePiece& piece) const;
    /// Where it is. Nothing when a cut that bounds it is gone, or they have changed places.
    std::optional<CurveStretch> find(const CurvePiece& piece) const;
    /// After which way a closed curve comes back to the same place. 0 for an open one.
    double period() const { return m_period; }

 private:
    double parameterOf(const CurveCut& cut) const;
    int cutsBy(int cutter) const;
    void place(CurvePiece& piece) const;
    double wayTo(double t, double from) const;

    double m_start, m_end, m_period, m_least;
    std::vector<std::vector<double>> m_cuts;  ///< of each cutter, ascending
    std::vector<CurvePiece> m_pieces;
};

/// Of pieces that users have picked, what exactly one of them covers: two of the same are one, and what two share is left out.
std::vector<std::optional<CurveStretch>> MC_without_overlaps(
    std::vector<std::optional<CurveStretch>> stretches, double period = 0);
