/*
 * Finds where a set of faces lies opposite a line, and offers those places as a joint or as curves
 * in the faces' parameters. The work rests on two steps: nearest finds the closest place on the
 * faces, and `at` turns a share of the line into such a place with a direction in the tangent
 * plane towards the line. The constructor samples the line once to record the largest gap.
 */
#include "shapes/joints/facing.h"

#include <algorithm>
#include <cmath>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/function_fit.h"

using qxLinear::Point;
using qxLinear::Vector;

FacingFaces::FacingFaces(std::span<const zq_face* const> faces, const Joint& line, double setback)
    : m_faces(faces), m_line(line), m_setback(setback), m_gap(0) {
    constexpr int kLooks = 32;
    for (int k = 0; k <= kLooks; ++k) {
        const auto there = line.at(double(k) / kLooks, JointOrder::Position);
        const auto place = there ? nearest(there->place) : std::nullopt;
        // One look without a place makes the gap infinite, and it stays so.
        m_gap = std::max(m_gap, place ? distance(place->at, there->place) : HUGE_VAL);
    }
}

std::optional<FacingFaces::Place> FacingFaces::nearest(const Point& point) const {
    std::optional<Place> best;
    double least = HUGE_VAL;
    for (int i = 0; i < int(m_faces.size()); ++i) {
        Place place;
        place.face = i;
        if (zq_cls_pt_face(m_faces[i], point.data(), place.uv) != 1) continue;
        zq_eval_srf_0(place.uv[0], place.uv[1], m_faces[i]->surface, place.at.data());
        // The strict comparison lets the earlier face win where two are equally near, as on a
        // shared edge.
        if (const double away = distance(place.at, point); away < least) least = away, best = place;
    }
    return best;
}

std::optional<FacingFaces::Place> FacingFaces::at(double share) const {
    const auto there = m_line.at(share, JointOrder::Position);
    auto place = there ? nearest(there->place) : std::nullopt;
    if (!place) return std::nullopt;
    // The first pass finds the direction to the line, and a setback then moves the place away from
    // it. The second pass is needed because normal and direction differ at the new place.
    for (const bool isBack : {false, true}) {
        double P[3];
        Vector normal;
        if (zq_eval2_0normal(place->uv[0], place->uv[1], m_faces[place->face]->surface, P, normal.data()) !=
            0)
            return std::nullopt;
        place->towards = there->place - place->at;
        // Only the part in the tangent plane counts. With normal z, a line place at (3,0,4) from
        // the foot gives (1,0,0), and a setback of 2 searches from (-2,0,0). A line straight above
        // the place leaves no direction, and so no place.
        place->towards -= normal * dot(normal, place->towards);
        if (!place->towards.normalize()) return std::nullopt;
        if (isBack || m_setback == 0) break;
        place = nearest(place->at - place->towards * m_setback);
        if (!place) return std::nullopt;
    }
    return place;
}

Joint FacingFaces::joint() const {
    Joint joint;
    joint.breaks = m_line.breaks;
    // The function holds on to this object, so the joint must not be used after it is gone.
    joint.at = [this](double share, JointOrder order) -> std::optional<JointGround> {
        const auto place = at(share);
        auto ground = place ? groundOn(*m_faces[place->face]->surface, place->uv, order) : std::nullopt;
        if (ground) ground->beyond = place->towards;
        return ground;
    };
    return joint;
}

// Walks along the line in 64 steps and closes a stretch whenever the face changes or the line
// ends. A face that shows up only between two looks goes unnoticed.
std::vector<FacingLine> FacingFaces::lines(double tolerance) const {
    constexpr int kLooks = 64;
    std::vector<FacingLine> lines;
    const auto faceAt = [&](double share) {
        const auto place = at(share);
        return place ? place->face : -1;
    };
    double from = 0;
    int face = faceAt(0);
    for (int k = 1; k <= kLooks; ++k) {
        double share = double(k) / kLooks;
        const int next = faceAt(share);
        if (next == face && k < kLooks) continue;
        double last = share;
        if (next != face) {  // as far as it is this one
            last = (k - 1.) / kLooks;
            // Forty halvings narrow the change of face down to rounding. `last` stays on the old
            // face, while `share` is off it and starts the next stretch.
            for (int i = 0; i < 40; ++i) {
                const double middle = (last + share) / 2;
                (faceAt(middle) == face ? last : share) = middle;
            }
        }
        const auto middle = at((from + last) / 2);
        if (face >= 0 && last > from && middle && middle->face == face) {
            double P[3];
            Vector du, dv;
            zq_eval2_1(middle->uv[0], middle->uv[1], m_faces[face]->surface, P, du.data(), dv.data());
            // Where a unit of u covers 50 in space, a tolerance of 0.01 holds u to 0.0002. The
            // control points are divided by the same scales after fitting.
            const double scales[] = {du.length(), dv.length()};  // parameters are held to the gap in space
            nurbs::FittedFunction function;
            function.value = [&](double t, double* out) {
                const auto place = at(t);
                if (!place || place->face != face) return false;
                for (const int c : {0, 1}) out[c] = scales[c] * place->uv[c];
                return true;
            };
            function.from = from, function.to = last, function.size = function.dim = 2;
            auto polygon = nurbs::fitFunction(function, tolerance);
            // One failed fit gives up all lines, so callers never get an incomplete set without
            // noticing.
            if (!polygon) return {};
            FacingLine line{face, ZqOwned<zq_spline>(nurbs::asSpline(std::move(*polygon))), {}};
            for (int i = 0; i < line.line->cvCount(); ++i)
                for (const int c : {0, 1}) line.line->cv(i)[c] /= scales[c];
            // A place on the side away from the line shows which side of the curve is behind it.
            // Ten tolerances keep it clear of the curve when there is no setback.
            const auto behind = nearest(middle->at - middle->towards * std::max(m_setback, 10 * tolerance));
            if (!behind || behind->face != face) return {};
            std::copy_n(behind->uv, 2, line.behind);
            lines.push_back(std::move(line));
        }
        from = share, face = next;
    }
    return lines;
}
