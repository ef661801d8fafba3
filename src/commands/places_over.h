// Places all over a curve or surface: they tell whether another one is the same shape, where it has gone since, and which way it runs.
#pragma once
#include <array>
#include <cstdint>
#include <optional>

#include "base/linear/matrix.h"
#include "base/linear/points.h"
#include "geometry/edits/uv_remap.h"

struct zq_spline;
struct zq_surface;

/// Another way to run, as 0 or 1: u and v are exchanged first, then turned round. Curves have no v.
struct Turns {
    int32_t reverseU = 0, reverseV = 0, swap = 0;
    bool operator==(const Turns&) const = default;
    void add(UvChange change);
};

class PlacesOver {
 public:
    enum Which { All, Some };  ///< some are enough for `agreement`
    PlacesOver() = default;
    explicit PlacesOver(const zq_surface& surface, Which which = All);
    explicit PlacesOver(const zq_spline& curve, Which which = All);

    /// The same places of a shape that runs another way.
    void turn(UvChange change);
    /// What makes this shape run as the other one does. None where that isn't clear. With a step, that has led this one to where the other
    /// is; without, they may lie anywhere.
    Turns turnsTo(const PlacesOver& other, const qxLinear::AffineMatrix* step) const;
    /// How much the ways between places lead where they did before the step: 1 where they do, but for their lengths.
    double agreement(const qxLinear::AffineMatrix& step, const PlacesOver& now) const;
    /// The same for a shape of the same form that may lie elsewhere and have another size. Nothing where it has another form.
    std::optional<Turns> turnsToSameForm(const PlacesOver& other) const;
    /// How far the other one's places are from where the step has led these.
    double farFrom(const PlacesOver& now, const qxLinear::AffineMatrix& step) const {
        return offTurned({}, now, &step);
    }

    template <class Io>
    void fields(Io& io) {
        io("isCurve", m_isCurve);
        for (auto& alongV : m_at)
            for (qxLinear::Point& place : alongV) io("place", place);
    }

 private:
    qxLinear::Point middle() const;
    double reachFrom(const qxLinear::Point& middle) const;
    double offTurned(const Turns& turns, const PlacesOver& other, const qxLinear::AffineMatrix* step) const;

    static constexpr int kCount = 6;
    int32_t m_isCurve = false;
    std::array<std::array<qxLinear::Point, kCount>, kCount> m_at;  ///< along u, then along v
};

/// Of what was drawn anew in its place: what makes the former shape run as the one that stands there now. Nothing where they lie apart.
std::optional<Turns> MO_turns_in_place(const zq_spline& before, const zq_spline& now);
std::optional<Turns> MO_turns_in_place(const zq_surface& before, const zq_surface& now);
/// How many corners are where they were, if the former shape was turned so.
int MO_corners_left(const zq_surface& before, const zq_surface& now, const Turns& turns);
/// What `MO_turns_in_place` tells, where it may also have got another size, or lie beside.
std::optional<Turns> MO_turns_drawn_anew(const zq_spline& before, const zq_spline& now);
std::optional<Turns> MO_turns_drawn_anew(const zq_surface& before, const zq_surface& now);
/// The same of rings, and of walls that stand round something: both run round it, whatever shape they have, and wherever they begin. Nothing
/// for others.
std::optional<Turns> MO_turns_of_rings(const zq_spline& before, const zq_spline& now);
std::optional<Turns> MO_turns_of_rings(const zq_surface& before, const zq_surface& now);
