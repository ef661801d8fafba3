/*
 * Turns a way, known as a function from a parameter to a face and a place on it, into splines in
 * the parameters of those faces. The way is first split into stretches on one face, at the given
 * passes or at those found by search. `addPieces` then follows each stretch without leaps through
 * `Unrolled`, fits a spline to it, and has it cut at seams by `addWithinSeams`. What fails on the
 * way clears `isWhole`, while the other stretches are still done.
 */
#include "shapes/patchworks/contact_lines.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "base/linear/points.h"
#include "nurbs/boxes.h"
#include "nurbs/curves/curves.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/function_fit.h"
#include "nurbs/surfaces/uv_domain.h"
#include "nurbs/transform.h"
#include "shapes/regions/uv_clip.h"

namespace {

using Uv = nurbs::UvPoint;
// Both the search for passes and the unrolling look this often: a visit to another face between
// two looks may go unnoticed.
constexpr int kLooks = 64;

/// How fast places run with each parameter: so these are held to the tolerance in space.
Uv speedsAt(const zq_surface& surface, const double* uv) {
    double P[3];
    qxLinear::Vector du, dv;
    if (zq_eval2_1(uv[0], uv[1], &surface, P, du.data(), dv.data()) != 0) return {1, 1};
    // Never 0, as the fitted points are divided by these speeds later, even at a point where the
    // surface has no extent in one direction.
    return {std::max(du.length(), 1e-12), std::max(dv.length(), 1e-12)};
}

struct Stretch {
    double from, to;
    int face;
};

std::vector<Stretch> knownStretches(const ContactWay& way, bool& isWhole) {
    std::vector<double> cuts{way.from};
    for (const double pass : *way.passes)
        if (pass > way.from && pass < way.to) cuts.push_back(pass);
    cuts.push_back(way.to);
    std::vector<Stretch> stretches;
    constexpr double kLeast = 1e-6;  // shorter ones are where the line began on a border
    for (size_t k = 1; k < cuts.size(); ++k) {
        // Skipped without a word: such a sliver doesn't make the lines incomplete, as a stretch
        // without a face does.
        if (!(cuts[k] - cuts[k - 1] > kLeast * (way.to - way.from))) continue;
        const auto middle = way.at(std::midpoint(cuts[k - 1], cuts[k]));
        if (middle && middle->face >= 0)
            stretches.push_back({cuts[k - 1], cuts[k], middle->face});
        else
            isWhole = false;
    }
    return stretches;
}

std::vector<Stretch> soughtStretches(const ContactWay& way, bool& isWhole) {
    constexpr int kHalvings = 40;
    const auto faceAt = [&](double t) {
        const auto place = way.at(t);
        return place ? place->face : -1;
    };
    std::vector<Stretch> stretches;
    double start = way.from;
    int face = faceAt(way.from);
    for (int k = 1; k <= kLooks; ++k) {
        double last = std::lerp(way.from, way.to, double(k - 1) / kLooks),
               next = std::lerp(way.from, way.to, double(k) / kLooks);
        const int there = faceAt(next);
        if (there == face && k < kLooks) continue;
        // At the last look with no change of face the stretch runs to the very end of the way.
        if (there == face) last = next;
        // `last` stays on the face and `next` off it. On a way from 0 to 1 with a pass at 0.3 they
        // begin at 19/64 and 20/64, and 40 halvings leave about 1e-14 between them.
        for (int i = 0; i < kHalvings && there != face; ++i) {  // as far as it is this one
            const double middle = (last + next) / 2;
            (faceAt(middle) == face ? last : next) = middle;
        }
        const auto middle = way.at(std::midpoint(start, last));
        if (face < 0 || !middle)
            isWhole = false;
        else if (last - start > 1e-9 * (way.to - way.from) && middle->face == face)
            stretches.push_back({start, last, face});
        start = next, face = there;
    }
    return stretches;
}

/// Places on one face without leaps: whoever comes over a seam goes on beyond it.
class Unrolled {
 public:
    Unrolled(const ContactWay& way, const Stretch& stretch)
        : m_way(way), m_stretch(stretch), m_domain(*way.surface(stretch.face)) {
        if (!m_domain.closesAnywhere()) return;
        for (int k = 0; k <= kLooks; ++k) {
            const auto uv = raw(std::lerp(stretch.from, stretch.to, double(k) / kLooks));
            // Each look is moved beside the one before, so turns add up. In a closed domain from 0
            // to 1, looks at 0.9, 0.98 and 0.05 become 0.9, 0.98 and 1.05. Where there is no
            // place, the last one is repeated.
            m_looks.push_back(uv                ? m_looks.empty() ? *uv : beside(m_looks.back(), *uv)
                                             : m_looks.empty() ? Uv{}
                                                : m_looks.back());
        }
    }

    std::optional<Uv> at(double t) const {
        const auto uv = raw(t);
        if (!uv || m_looks.empty()) return uv;
        const double look =
            std::clamp((t - m_stretch.from) / (m_stretch.to - m_stretch.from), 0., 1.) * kLooks;
        // At the end `look` is 64, and the last pair is 63 and 64.
        const int k = std::min(static_cast<int>(look), kLooks - 1);
        Uv near;
        for (const int c : {0, 1}) near[c] = std::lerp(m_looks[k][c], m_looks[k + 1][c], look - k);
        return beside(near, *uv);
    }

 private:
    std::optional<Uv> raw(double t) const {
        // Where a line is known to pass on, either face may have the place.
        const double inside = m_way.passes ? 1e-9 * (m_way.to - m_way.from) : 0;
        // Such a stretch has no room for the margins: the lower bound of the clamp would lie above
        // the upper one.
        const bool isShort = m_stretch.to - m_stretch.from <= 2 * inside;
        const auto place =
            m_way.at(isShort ? t : std::clamp(t, m_stretch.from + inside, m_stretch.to - inside));
        if (!place || place->face != m_stretch.face) return std::nullopt;
        return Uv{place->uv[0], place->uv[1]};
    }
    Uv beside(const Uv& near, Uv uv) const {
        m_domain.moveNear(near.data(), uv.data());
        return uv;
    }

    const ContactWay& m_way;
    const Stretch& m_stretch;
    const nurbs::UvDomain m_domain;
    std::vector<Uv> m_looks;
};

/// Curves on a surface lie within its parameters: one that runs on across a seam is two.
void addWithinSeams(const zq_surface& surface, FaceLine piece, std::vector<FaceLine>& pieces) {
    const nurbs::UvDomain domain(surface);
    const zq_mmbox& box = *zq_box(piece.line.get());
    int first[2] = {}, last[2] = {};  // the turns that it takes part in
    constexpr double kOnSeam = 1e-6;
    for (const int c : {0, 1}) {
        if (!domain.closes(c)) continue;
        // Turns are counted from the domain itself, which is 0. A line from 0.8 to 1.3 in a domain
        // from 0 to 1 has turns 0 and 1, and gives 0.8 to 1 and, moved back by 1, 0 to 0.3.
        // `kOnSeam` keeps one that merely touches a seam from getting another turn.
        first[c] = static_cast<int>(std::floor((box.min[c] - domain.start(c)) / domain.size(c) + kOnSeam));
        last[c] = std::max(
            first[c], static_cast<int>(std::ceil((box.max[c] - domain.end(c)) / domain.size(c) - kOnSeam)));
    }
    if (first[0] == 0 && last[0] == 0 && first[1] == 0 && last[1] == 0) {
        pieces.push_back(std::move(piece));
        return;
    }
    const size_t before = pieces.size();
    for (int i = first[0]; i <= last[0]; ++i)
        for (int j = first[1]; j <= last[1]; ++j) {
            const ZqOwned<zq_spline> moved(zq_bs_copy(piece.line.get()));
            const double way[] = {-i * domain.size(0), -j * domain.size(1)};
            zq_tr_bs_trn(moved.get(), way);
            for (const CurveStretch& part : MO_uv_stretches_in_domain(moved.get(), &surface))
                if (part.to - part.from > kOnSeam * (moved->end() - moved->start()))
                    pieces.push_back(
                        {piece.face, ZqOwned<zq_spline>(zq_bs_trim(part.from, part.to, moved.get()))});
        }
    // The loops go by turns, not along the line: one that runs backwards over a seam would come
    // out in the wrong order. Pieces of earlier stretches stay where they are.
    std::ranges::sort(pieces.begin() + before, pieces.end(), {},
                      [](const FaceLine& part) { return part.line->start(); });
}

bool addPieces(const ContactWay& way, const Stretch& stretch, ContactLines& lines) {
    const zq_surface& surface = *way.surface(stretch.face);
    const Unrolled places(way, stretch);
    const auto middle = places.at(std::midpoint(stretch.from, stretch.to));
    if (!middle) return false;
    const Uv speeds = speedsAt(surface, middle->data());
    nurbs::FittedFunction function;
    function.value = [&](double t, double* out) {
        const auto uv = places.at(t);
        if (!uv) return false;
        // Scaled to lengths in space, by the speeds at the middle of the stretch. With a speed of
        // 50 and a tolerance of 0.001, u may be off by 0.00002.
        for (const int c : {0, 1}) out[c] = speeds[c] * (*uv)[c];
        return true;
    };
    function.from = stretch.from, function.to = stretch.to, function.size = function.dim = 2;
    function.mayLeap = true;  // where a ball rolls over an edge inside a surface
    std::ranges::copy_if(way.joints, std::back_inserter(function.joints),
                         [&](double t) { return t > stretch.from && t < stretch.to; });
    // Feet are found to less than the last digits: now and then a line asks for more spans than there may be. A face without one isn't cut
    // at all, which is worse than one a little beside that is told.
    constexpr int kMostSpans = 4000;
    constexpr double kWidest = 4;
    auto polygon = nurbs::fitFunction(function, way.tolerance, kMostSpans);
    // Set as soon as the first fit fails, whether or not one at 2 or 4 times the tolerance
    // succeeds.
    lines.isRough |= !polygon;
    for (double wider = 2; !polygon && wider <= kWidest; wider *= 2)
        polygon = nurbs::fitFunction(function, wider * way.tolerance, kMostSpans);
    if (!polygon) return false;
    FaceLine piece{stretch.face, ZqOwned<zq_spline>(nurbs::asSpline(std::move(*polygon)))};
    const zq_mmbox& box = *zq_box(piece.line.get());
    // Compared before the speeds are taken out again, while the box still measures lengths in
    // space.
    if (std::max(box.max[0] - box.min[0], box.max[1] - box.min[1]) < way.tolerance) {
        piece.line.reset();
        lines.pieces.push_back(std::move(piece));
        return true;
    }
    for (int i = 0; i < piece.line->cvCount(); ++i)
        for (const int c : {0, 1}) piece.line->cv(i)[c] /= speeds[c];
    // The box was made from the scaled points. `addWithinSeams` asks for it again to count turns,
    // and needs that of the points as they are now.
    zq_boxdel(piece.line.get());
    addWithinSeams(surface, std::move(piece), lines.pieces);
    return true;
}

}  // namespace

std::vector<FaceLine> ContactLines::whole() && {
    // An empty answer may also mean that no piece had a line. `isRough` isn't looked at here, so
    // whoever cares must read it before.
    if (!isWhole) return {};
    std::erase_if(pieces, [](const FaceLine& piece) { return !piece.line; });
    return std::move(pieces);
}

ContactLines MS_contact_lines(const ContactWay& way) {
    ContactLines lines;
    // A list of passes that is there but empty means that the line stays on one face; nothing is
    // sought then.
    const auto stretches =
        way.passes ? knownStretches(way, lines.isWhole) : soughtStretches(way, lines.isWhole);
    // `&=` doesn't stop at the first failure, so later stretches still get their pieces.
    for (const Stretch& stretch : stretches) lines.isWhole &= addPieces(way, stretch, lines);
    return lines;
}
