/*
 * Turns boundaries of surfaces into pairs of curves, one for the places and one for unit vectors,
 * fitted over the same parameter. Each usable side becomes a Part; join turns and flips parts into
 * a Chain, closeGaps then shifts their ends together, and fit approximates what the parts evaluate
 * to. Gaps can be closed only once a chain is complete, since the shifts depend on how its parts
 * are turned. A strip from a contact skips the chaining, and joining a list of strips works on
 * copies of their curves.
 */
#include "shapes/joints/strips.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <numbers>

#include "base/join.h"
#include "base/linear.h"
#include "nurbs/curves/curves.h"
#include "nurbs/curves/knots.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/numbers/polygon.h"
#include "shapes/regions/curves_on_surface.h"

using qxLinear::Vector;

namespace {

constexpr double kTolerance = 0.005;
constexpr double kVectorTolerance = 0.5 * std::numbers::pi / 180;  // half a degree, on unit vectors

// The tangent is a derivative and not of unit length. In toNeighbour a frame holds differences to
// be added, not a place.
struct Frame {
    Vector point, normal, tangent;
};

/// A side as part of a chain. Shares of its parameters run from 0 to 1 in the chain's direction.
struct Part {
    StripSide side;
    bool isReversed = false, isFlipped = false;
    double length = 0;
    /// What brings both ends to where the neighbours' are.
    Frame toNeighbour[2] = {};

    // False if the curve or the surface can't be evaluated; the frame may be partly filled by
    // then.
    bool frameAt(double share, Frame& frame) const {
        const zq_spline& curve = *side.uvCurve;
        const double t = std::lerp(curve.start(), curve.end(), isReversed ? 1 - share : share);
        double uv[3], step[3];
        Vector u, v;
        if (zq_eval_bs_1(t, &curve, uv, step) != 0 ||
            zq_eval2_1normal(uv[0], uv[1], side.surface, ZQ_AFTER, frame.point.data(), u.data(), v.data(),
                             frame.normal.data()) != 0)
            return false;
        // By the chain rule, the steps in u and v weigh the surface's derivatives. A reversed part
        // runs against its curve, so the sign changes.
        frame.tangent = (step[0] * u + step[1] * v) * (isReversed ? -1.0 : 1.0);
        if (isFlipped) frame.normal = frame.normal * -1.0;
        return true;
    }
    // Doesn't look at the result, because partOf has evaluated both ends before a part gets into a
    // chain.
    Frame end(bool last) const {
        Frame frame;
        frameAt(last, frame);
        return frame;
    }
};
using Chain = std::deque<Part>;

std::optional<Part> partOf(const StripSide& side) {
    Part part{side};
    Frame frame;
    // The buffers in frameAt hold three numbers, hence the limit on the curve's dimension.
    if (!side.surface || side.surface->dim != 3 || !nurbs::isSound(side.uvCurve) || side.uvCurve->dim > 3 ||
        !part.frameAt(0, frame) || !part.frameAt(1, frame))
        return {};
    part.length = MO_uv_curve_length(side.uvCurve, side.surface, side.uvCurve->start(), side.uvCurve->end());
    // Also refuses NaN. Lengths above zero keep fit from dividing by zero.
    if (!(part.length > 0)) return {};
    return part;
}

/// Puts a part before or behind a chain, turned so that it runs on. False when it meets neither end.
bool join(Chain& chain, Part part, double distance, double angle) {
    for (const bool atEnd : {false, true}) {
        const Frame end = atEnd ? chain.back().end(true) : chain.front().end(false);
        for (const bool isReversed : {false, true}) {
            part.isReversed = isReversed;
            const Frame other = part.end(!atEnd);
            if ((other.point - end.point).length() > distance) continue;
            const double between =
                std::atan2(cross(end.normal, other.normal).length(), dot(end.normal, other.normal));
            // With an angle of 0.1, normals 0.05 apart match as they are, and ones 3.1 apart match
            // flipped, since that is about 0.04 short of pi. Anything between fits neither way.
            if (between >= angle && std::numbers::pi - between >= angle) continue;
            part.isFlipped = between >= angle;
            atEnd ? chain.push_back(part) : chain.push_front(part);
            return true;
        }
    }
    return false;
}

/// Neighbours' ends come together in their middle.
void closeGaps(Chain& chain) {
    // Each of two neighbours goes half the way, in opposite directions. The outer ends of the
    // chain keep their zero shifts.
    for (size_t i = 1; i < chain.size(); ++i) {
        const Frame a = chain[i - 1].end(true), b = chain[i].end(false);
        const Vector point = (b.point - a.point) * 0.5, normal = (b.normal - a.normal) * 0.5;
        chain[i - 1].toNeighbour[1] = {point, normal, {}};
        chain[i].toNeighbour[0] = {point * -1.0, normal * -1.0, {}};
    }
}

using Carried = Vector (*)(const Frame&);

ZqOwned<zq_spline> fit(std::span<const Part* const> parts, Carried carried, double tolerance) {
    std::vector<double> starts{0};
    for (const Part* part : parts) starts.push_back(starts.back() + part->length);
    for (double& start : starts) start /= starts.back();

    nurbs::FittedFunction function;
    function.value = [&](double t, double* out) {
        // A joint belongs to the part that begins there. At t = 1 the search runs past the end,
        // and the clamp brings it back to the last part.
        const size_t i =
            std::clamp<size_t>(std::upper_bound(starts.begin(), starts.end(), t) - starts.begin(), 1,
                               parts.size()) -
            1;
        const double share = (t - starts[i]) / (starts[i + 1] - starts[i]);
        Frame frame;
        if (!parts[i]->frameAt(share, frame)) return false;
        const auto& gaps = parts[i]->toNeighbour;
        // Each shift is full at its own end and fades to nothing at the other one, so a gap leaves
        // no jump.
        frame.point = frame.point + gaps[0].point * (1 - share) + gaps[1].point * share;
        frame.normal = frame.normal + gaps[0].normal * (1 - share) + gaps[1].normal * share;
        std::copy_n(carried(frame).data(), 3, out);
        return true;
    };
    for (size_t i = 0; i < parts.size(); ++i) {
        const zq_spline& curve = *parts[i]->side.uvCurve;
        if (i > 0) function.joints.push_back(starts[i]);
        // These are the knots inside the domain, without its ends. The function may be less smooth
        // there, so they become joints like the starts of the parts.
        std::vector<double> knots(curve.knots.begin() + curve.degree,
                                  curve.knots.begin() + curve.degree + curve.spans - 1);
        // Reversed parts turn shares into 1 - share, so the order is turned as well to keep the
        // joints rising.
        if (parts[i]->isReversed) std::ranges::reverse(knots);
        for (const double knot : knots) {
            const double share = (knot - curve.start()) / (curve.end() - curve.start());
            function.joints.push_back(
                std::lerp(starts[i], starts[i + 1], parts[i]->isReversed ? 1 - share : share));
        }
    }
    auto polygon = nurbs::fitFunction(function, tolerance);
    if (!polygon) return nullptr;
    ZqOwned<zq_spline> made(zq_bld_bs(3, nullptr, nullptr, 0, 3, polygon->spans, 0, ZQ_FORM_OPEN));
    nurbs::setPolygon(*made, std::move(*polygon));
    return made;
}

// The two curves share the parameter but are fitted separately, so their knots may differ. If
// either can't be fitted, there is no strip.
std::optional<MO_Strip> stripOf(std::span<const Part* const> parts, Carried carried) {
    MO_Strip strip{fit(
                       parts, [](const Frame& f) { return f.point; }, kTolerance),
                   fit(parts, carried, kVectorTolerance)};
    if (!strip.along || !strip.vectors) return {};
    return strip;
}

Vector unitOf(const Vector& v) {
    const double length = v.length();
    // A zero vector comes back as it is instead of being divided by zero.
    return length > 0 ? v / length : v;
}

}  // namespace

std::vector<MO_Strip> MO_build_strips(std::span<const StripSide> sides, double distance, double angle,
                                      bool each) {
    std::vector<MO_Strip> strips;
    Chain chain;
    const auto finish = [&] {
        // Comes before the chain is divided, so that with `each` the single strips still meet.
        closeGaps(chain);
        std::vector<const Part*> parts;
        for (const Part& part : chain) parts.push_back(&part);
        // This is 0 for an empty chain, but then the loop doesn't start. That makes the first
        // finish, before any side was chained, harmless.
        const size_t size = each ? 1 : parts.size();
        for (size_t i = 0; i < parts.size(); i += size)
            if (auto strip = stripOf(std::span(parts).subspan(i, size),
                                     [](const Frame& f) { return unitOf(f.normal); }))
                strips.push_back(std::move(*strip));
        chain.clear();
    };
    for (const StripSide& side : sides) {
        const std::optional<Part> part = partOf(side);
        // An unusable side doesn't end the chain, so the next one may still join it.
        if (!part || (!chain.empty() && join(chain, *part, distance, angle))) continue;
        finish();
        chain.push_back(*part);
    }
    finish();
    return strips;
}

std::optional<MO_Strip> MO_strip_from_contact(const StripSide& side) {
    const std::optional<Part> part = partOf(side);
    if (!part) return {};
    const Part* const parts[] = {&*part};
    // With the normal up along z and the tangent along x, the product points along y, to the left.
    return stripOf(parts, [](const Frame& f) { return unitOf(cross(f.normal, f.tangent)); });
}

ZqOwned<zq_spline> MO_strip_list_join(std::span<const MO_Strip> strips, bool vectors) {
    std::vector<ZqOwned<zq_spline>> pieces;
    for (const MO_Strip& strip : strips)
        pieces.emplace_back(zq_bs_copy(vectors ? strip.vectors.get() : strip.along.get()));
    if (pieces.empty()) return nullptr;
    auto joined = joinNeighbours(std::span(pieces), [](ZqOwned<zq_spline>& a, ZqOwned<zq_spline>& b) {
        // The merge gets the bare pointer and may change it, so b lets go first and afterwards
        // owns whatever is left there.
        zq_spline* added = b.release();
        const bool isOne = zq_bs_merge(a.get(), &added) == 0;
        b.reset(added);
        return isOne;
    });
    // Strips that don't all merge into one curve give null as well.
    return joined.size() == 1 ? std::move(joined.front()) : nullptr;
}
