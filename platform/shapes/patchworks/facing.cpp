#include "shapes/patchworks/facing.h"

#include <algorithm>
#include <cmath>

#include "nurbs/closest/closest.h"
#include "nurbs/evaluate/evaluate.h"

using qxLinear::Point;
using qxLinear::Vector;

FacingFaces::FacingFaces(std::span<const zq_face* const> faces, const Joint& line, double setback)
    : m_faces(faces), m_line(line), m_setback(setback), m_gap(0) {
    constexpr int kLooks = 32;
    for (int k = 0; k <= kLooks; ++k) {
        const auto there = line.at(double(k) / kLooks, JointOrder::Position);
        const auto place = there ? nearest(there->place) : std::nullopt;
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
        if (const double away = distance(place.at, point); away < least) least = away, best = place;
    }
    return best;
}

std::optional<FacingFaces::Place> FacingFaces::at(double share) const {
    const auto there = m_line.at(share, JointOrder::Position);
    auto place = there ? nearest(there->place) : std::nullopt;
    if (!place) return std::nullopt;
    for (const bool isBack : {false, true}) {
        double P[3];
        Vector normal;
        if (zq_eval2_0normal(place->uv[0], place->uv[1], m_faces[place->face]->surface, P, normal.data()) !=
            0)
            return std::nullopt;
        place->towards = there->place - place->at;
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
    joint.at = [this](double share, JointOrder order) -> std::optional<JointGround> {
        const auto place = at(share);
        auto ground = place ? groundOn(*m_faces[place->face]->surface, place->uv, order) : std::nullopt;
        if (ground) ground->beyond = place->towards;
        return ground;
    };
    return joint;
}

std::vector<FaceLine> FacingFaces::lines(double tolerance) const {
    const auto placeAt = [&](double share) -> std::optional<FacePlace> {
        const auto place = at(share);
        if (!place) return std::nullopt;
        return FacePlace{place->face, {place->uv[0], place->uv[1]}};
    };
    auto lines = MS_lines_on_faces(
        placeAt, 0, 1, [&](int face) { return m_faces[face]->surface; }, tolerance);
    for (FaceLine& piece : lines) {
        const auto middle = at((piece.line->start() + piece.line->end()) / 2);
        const auto behind = nearest(middle->at - middle->towards * std::max(m_setback, 10 * tolerance));
        if (!behind || behind->face != piece.face) return {};
        std::copy_n(behind->uv, 2, piece.behind);
    }
    return lines;
}
